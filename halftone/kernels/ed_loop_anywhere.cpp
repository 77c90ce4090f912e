// The inner loop of error diffusion for every processor.
#include "halftone/kernels/ed_loop_body.h"

namespace qxhr {
const EdLoops kEdLoopsAnywhere = kLoops;
}
