// The inner loop of error diffusion for processors with AVX2; CMakeLists.txt compiles this file for them.
#include "halftone/kernels/ed_loop_body.h"

namespace qxhr {
const EdLoops kEdLoopsAvx2 = kLoops;
}
