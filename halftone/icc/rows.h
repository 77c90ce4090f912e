// The inner loops of every pixel transform: one row of pixels through one prepared step.
#pragma once

#include "halftone/icc/step.h"

namespace qxhr::icc {

// Both rows hold samples in the machine's order and may be the same when their samples are equally wide.
using RowFunction = void (*)(Step& step, const void* in, void* out);

// The row made for the step's method, channels and samples; null when there is none.
RowFunction FindRow(const Step& step);

}  // namespace qxhr::icc
