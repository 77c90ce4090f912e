/*
 * Turns separated rows into dots by one of two ways, screening or error diffusion, picked once
 * from the job's halftone type. The constructor refuses methods and depths that have no kernel,
 * and Bind then prepares the tables of every ink in halftone order. After that, each page begins
 * with StartPage, and its lines go through HalftoneLines. Screening treats each row by itself,
 * while diffusion takes all rows of a call together.
 */
#include "halftone/engine/planes.h"

#include "halftone/engine/error.h"
#include "halftone/engine/process.h"

namespace qxhr {

// Null: the engine lacks the method or the dot depth. Diffused jobs have the same depths.
static const ScreenKernelRow* ChooseScreenKernel(const OZR_CPR_HALFTONE& halftone, bool round_steps) {
  const auto find = [&](const ScreenKernelRow* inks, const ScreenKernelRow* greys) {
    return FindScreenKernel(round_steps ? greys : inks, halftone.bit_per_color);
  };
  // Diffused jobs look up a screen kernel only to have their depth checked. A type not listed here
  // falls through to null, which the constructor refuses.
  switch (static_cast<HalftoneType>(halftone.ht_type)) {
    case kHalftoneScreen:
    case kHalftoneDiffusion5:
    case kHalftoneDiffusion6:
      return find(ScreenTable, ScreenTableNoSkip);
  }
  return nullptr;
}

// Members are set in the order of their declaration, and screen_ reads round_steps_, which reads
// grey_. Keep that order in the class.
HalftonePlanes::HalftonePlanes(const EngineJob& job, ConverterKind converter, int32_t sample_size)
    : diffuses_(IsDiffused(job.halftone.ht_type)),
      grey_(converter == ConverterKind::kGrey),
      round_steps_(grey_ || converter == ConverterKind::kMonoInk),
      sample_size_(sample_size),
      screen_(ChooseScreenKernel(job.halftone, round_steps_)) {
  if (!screen_) Refuse(kProcessFailed);
  // Layered dots have a kernel row but are only screened, and only in colour jobs.
  if (job.halftone.bit_per_color == kLayeredDots && (diffuses_ || round_steps_)) Refuse(kProcessFailed);
}

// Call it once for an object: inks_ is only added to. Black levels must match the normal ones ink
// by ink, which is checked before anything is bound.
void HalftonePlanes::Bind(const EngineJob& job, const OzrResourceSet& set, int32_t row_length) {
  const InkSetDefinition& ink_set = job.ink_set;
  if (set.black_levels)
    for (size_t i = 0; i < set.levels.inks.size(); ++i)
      if (!set.levels.inks[i].SameShape(set.black_levels->inks[i])) Refuse(kHalftoneProcessFailed);

  complete_ = !ink_set.halftone_order.empty();
  for (const int32_t code : ink_set.halftone_order) {
    const int32_t ink = ink_set.InkIndex(code), plane = ink_set.PlaneIndex(code);
    // Some ink sets hold inks that no plane carries. RGB and CMYK jobs fail before this; others start, but
    // cannot halftone.
    if (ink < 0 || plane < 0 || ink >= static_cast<int32_t>(ink_set.plane_list.size())) {
      // The job stays bound but incomplete, and HalftoneLines then returns false for every call.
      complete_ = false;
      break;
    }
    // Grey jobs have a single separated plane, so all their inks read plane 0 and differ only in
    // their level tables.
    inks_.push_back(
        {code, grey_ ? 0 : plane,
         FinishDotLevels(job, set.levels, code, sample_size_, round_steps_, set.grey ? &*set.grey : nullptr),
         set.dither.tiles[ink], set.dither.offsets[ink]});
  }
  if (!diffuses_) {
    // Runs once inks_ is full, because each screen is given pointers into its ink's entry, which
    // must not move afterwards.
    screens_.resize(inks_.size());
    for (size_t k = 0; k < inks_.size(); ++k)
      screens_[k].Set(screen_, sample_size_, {inks_[k].levels.data(), inks_[k].levels.data()},
                      &inks_[k].tile->tile, inks_[k].offset);
    return;
  }
  if (round_steps_) Refuse(kHalftoneProcessFailed);  // grey jobs are only screened
  diffusion_.emplace(job, set, inks_, row_length);
  // Sized once here; Diffuse only overwrites the row pointers.
  diffusion_rows_.resize(inks_.size());
}

void HalftonePlanes::StartPage() {
  // Does nothing for screened jobs, which keep no state between lines.
  if (diffusion_) diffusion_->StartPage();
}

// The rows that the separation left for one line pair.
struct HalftonePlanes::SourceRows {
  const InkPlaneBuffer& buffer;
  int32_t sample_size;

  const void* Plane(int32_t plane, int32_t row) const {
    if (sample_size == 1) return GetPlaneRow8(&buffer, plane, row);
    return GetPlaneRow16(&buffer, plane, row);
  }
  const void* Intent(int32_t row) const {
    if (sample_size == 1) return GetIntentRow8(&buffer, row);
    return GetIntentRow(&buffer, row);
  }
  int32_t first() const { return buffer.span_first; }
  int32_t count() const { return buffer.span_end - buffer.span_first; }
};

bool HalftonePlanes::HalftoneLines(const InkPlaneBuffer& buffer, uint8_t* const* output, int32_t lines,
                                   int32_t line) {
  // complete_ becomes true only in Bind, so this also stops a call made before it.
  if (!complete_ || !output) return false;
  const SourceRows source{buffer, sample_size_};
  return diffuses_ ? Diffuse(source, output, lines, line) : Screen(source, output, lines, line);
}

bool HalftonePlanes::Screen(const SourceRows& source, uint8_t* const* output, int32_t lines,
                            int32_t line) const {
  for (int32_t i = 0; i < lines; ++i)
    for (size_t k = 0; k < inks_.size(); ++k)
      screens_[k].Halftone(*output++, source.Plane(inks_[k].plane, i), source.Intent(i), source.first(),
                           source.count(), line + i);
  return true;
}

bool HalftonePlanes::Diffuse(const SourceRows& source, uint8_t* const* output, int32_t lines, int32_t line) {
  EdLines call;
  call.first = source.first();
  call.count = source.count();
  call.lines = lines;
  call.line = line;
  // Gathers the rows of all lines and inks first, since the diffusion gets them in one call. The
  // row arrays have a fixed length, so lines must not exceed it.
  for (int32_t i = 0; i < lines; ++i) {
    call.intent_rows[i] = static_cast<const uint8_t*>(source.Intent(i));
    for (size_t k = 0; k < inks_.size(); ++k) {
      diffusion_rows_[k].row[i] = static_cast<const uint8_t*>(source.Plane(inks_[k].plane, i));
      diffusion_rows_[k].out[i] = output[i * inks_.size() + k];
    }
  }
  return diffusion_->Halftone(call, diffusion_rows_);
}

}  // namespace qxhr
