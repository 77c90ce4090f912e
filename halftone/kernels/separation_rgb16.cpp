// The kernels for RGB and 16-bit planes.
#include "halftone/kernels/separation_core.h"

namespace qxhr {

using namespace separation;

const SeparationKernelTable SepTableRgb16 =
    kTable<Space<3, 16>, kPlain, 1, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>;
const SeparationKernelTable SepTableRgb16Direct =
    kTable<Space<3, 16>, kDirectStage, 1, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16>;

}  // namespace qxhr
