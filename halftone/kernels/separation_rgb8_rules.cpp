// The kernels for RGB and 8-bit planes with a light-ink threshold or black generation.
#include "halftone/kernels/separation_core.h"

namespace qxhr {

using namespace separation;

const SeparationKernelTable SepTableRgb8Thresh =
    kTable<Space<3, 8>, kThreshold, 1, 4, 5, 6, 7, 8, 9, 10, 11, 12>;
const SeparationKernelTable SepTableRgb8ThreshDirect =
    kTable<Space<3, 8>, kThreshold | kDirectStage, 1, 4, 5, 6, 7, 8, 9, 10, 11, 12>;
const SeparationKernelTable SepTableRgb8BlackGen =
    kTable<Space<3, 8>, kBlackGeneration, 1, 4, 5, 6, 7, 8, 9, 10, 11, 12>;

}  // namespace qxhr
