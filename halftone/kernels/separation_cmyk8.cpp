// The kernels for CMYK and 8-bit planes that every page runs through.
#include "halftone/kernels/separation_rounds.h"

namespace qxhr {

using namespace separation;

const SeparationKernelTable SepTableCmyk8 =
    kFastTable<Space<4, 8>, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>;
const SeparationKernelTable SepTableCmyk8Direct =
    kTable<Space<4, 8>, kDirectStage, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>;

}  // namespace qxhr
