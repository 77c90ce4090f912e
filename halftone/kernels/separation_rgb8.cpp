// The kernels for RGB and 8-bit planes that every page runs through.
#include "halftone/kernels/separation_rounds.h"

namespace qxhr {

using namespace separation;

const SeparationKernelTable SepTableRgb8 =
    kFastTable<Space<3, 8>, 1, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>;
const SeparationKernelTable SepTableRgb8Direct =
    kTable<Space<3, 8>, kDirectStage, 1, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>;

}  // namespace qxhr
