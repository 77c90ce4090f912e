// The kernels for CMYK and 16-bit planes.
#include "halftone/kernels/separation_core.h"

namespace qxhr {

using namespace separation;

const SeparationKernelTable SepTableCmyk16 =
    kTable<Space<4, 16>, kPlain, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>;
const SeparationKernelTable SepTableCmyk16Direct =
    kTable<Space<4, 16>, kDirectStage, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>;

}  // namespace qxhr
