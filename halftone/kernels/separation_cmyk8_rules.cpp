// The kernels for CMYK and 8-bit planes with a light-ink threshold, the blank rule or both.
#include "halftone/kernels/separation_core.h"

namespace qxhr {

using namespace separation;

const SeparationKernelTable SepTableCmyk8Blank = kTable<Space<4, 8>, kBlank, 4, 5, 6, 7, 8, 9, 10, 11, 12>;
const SeparationKernelTable SepTableCmyk8BlankDirect =
    kTable<Space<4, 8>, kBlank | kDirectStage, 4, 5, 6, 7, 8, 9, 10, 11, 12>;
const SeparationKernelTable SepTableCmyk8Thresh =
    kTable<Space<4, 8>, kThreshold, 4, 5, 6, 7, 8, 9, 10, 11, 12>;
const SeparationKernelTable SepTableCmyk8ThreshDirect =
    kTable<Space<4, 8>, kThreshold | kDirectStage, 4, 5, 6, 7, 8, 9, 10, 11, 12>;
const SeparationKernelTable SepTableCmyk8ThreshBlank =
    kTable<Space<4, 8>, kThreshold | kBlank, 4, 5, 6, 7, 8, 9, 10, 11, 12>;
const SeparationKernelTable SepTableCmyk8ThreshBlankDirect =
    kTable<Space<4, 8>, kThreshold | kBlank | kDirectStage, 4, 5, 6, 7, 8, 9, 10, 11, 12>;

}  // namespace qxhr
