// The nine functions: what their arguments must be, and the frame that turns what is thrown into a code.
#include "halftone/icc/cmm.h"

#include <memory>
#include <new>
#include <span>
#include <string>
#include <vector>

#include "common/file_io.h"
#include "halftone/icc/error.h"
#include "halftone/icc/pixel_transform.h"
#include "halftone/icc/profile.h"
#include "halftone/icc/transform.h"

namespace qxhr::icc {
namespace {

constexpr int32_t kMostProfiles = 5;
constexpr int32_t kHighestQuality = 4;

// Runs one function's body and turns what leaves it into a code. The last handler takes whatever
// the others don't name, so nothing crosses the C interface or meets noexcept, which would end the
// process.
template <class Work>
int32_t Answer(Work&& work) noexcept {
  try {
    work();
    return 0;
  } catch (const CmmError& e) {
    return e.code();
  } catch (const BadResource&) {
    return CMM_ERR_PROFILE;
  } catch (const std::bad_alloc&) {
    return CMM_ERR_MEMORY;
  } catch (...) {
    return CMM_ERR_OTHER;
  }
}

void Require(bool valid) {
  if (!valid) throw CmmError(CMM_ERR_PARAM);
}

// Both kinds come back as a copy, so the caller may free its memory once the profile is open.
// `size` counts for memory alone and is ignored for a path.
std::vector<uint8_t> ReadSource(const CMM_PROFILE_SOURCE& source) {
  Require(source.pointer && (source.kind == CMM_SOURCE_FILE || source.kind == CMM_SOURCE_MEMORY));
  if (source.kind == CMM_SOURCE_MEMORY) {
    Require(source.size > 0);
    const auto* bytes = static_cast<const uint8_t*>(source.pointer);
    return {bytes, bytes + source.size};
  }
  std::vector<uint8_t> bytes;
  if (ReadWholeFile(static_cast<const char*>(source.pointer), bytes) != ReadOutcome::kWhole) {
    throw CmmError(CMM_ERR_FILE);
  }
  return bytes;
}

void CheckProfiles(std::span<const CMM_PROFILE_REF> refs, int32_t flags) {
  const bool gamut_check = flags & CMM_OPTION_GAMUT_CHECK;
  Require(refs.size() <= (flags & CMM_OPTION_ONE_SIDED ? 1u : gamut_check ? 2u : kMostProfiles));
  for (const CMM_PROFILE_REF& ref : refs) {
    Require(ref.profile && ref.intent >= CMM_INTENT_PERCEPTUAL && ref.intent <= CMM_INTENT_ABSOLUTE);
    Require(!gamut_check || ref.intent == CMM_INTENT_RELATIVE || ref.intent == CMM_INTENT_ABSOLUTE);
  }
}

// Changes its argument: a gamut check drops the other flags, so 0x107 comes back as 0x100, even
// when the threshold is then refused.
void CheckOptions(CMM_TRANSFORM_OPTIONS& options) {
  constexpr int32_t kKnown = CMM_OPTION_BLACK_POINT | CMM_OPTION_FOUR_INK | CMM_OPTION_INK_LIMIT |
                             CMM_OPTION_KEEP_GREYS | CMM_OPTION_INPUT_CURVES | CMM_OPTION_OUTPUT_CURVES |
                             CMM_OPTION_ONE_SIDED;
  int32_t& flags = options.flags;
  if (flags == 0) return;
  if (flags & CMM_OPTION_GAMUT_CHECK) {
    Require(!(flags & CMM_OPTION_ONE_SIDED));
    flags = CMM_OPTION_GAMUT_CHECK;
    Require(options.threshold >= -1 && options.threshold <= 255);
    return;
  }
  // Each group counts once, however many of its bits are set: 0x30 is one use, while 0x1000002 is
  // two and is refused.
  const int uses =
      !!(flags & CMM_OPTION_TO_PCS) + !!(flags & CMM_OPTION_FROM_PCS) + !!(flags & CMM_OPTION_FOUR_INK);
  // One known bit is enough, and unknown ones beside it pass: 0x801 is accepted for its 0x1, but
  // 0x1000 alone is not.
  Require(uses <= 1 && (flags & kKnown));
}

// What correcting two joined CMYK profiles takes: the second one to the connection space, sampled and exact,
// and both of them exact.
FourInkExtras BuildExtras(std::span<const CMM_PROFILE_REF> refs, int32_t flags) {
  CMM_TRANSFORM_OPTIONS options{};
  options.flags = flags & CMM_OPTION_BLACK_POINT;
  // `copy` is taken by value because building from a single profile can rewrite intent 3 to 1; the
  // caller's references, and the later builds here, must still see 3.
  const auto build = [&](std::vector<CMM_PROFILE_REF> copy, int32_t quality) {
    return BuildTransform(copy, quality, options);
  };
  return {build({refs[1]}, 2), build({refs[1]}, 3), build({refs[0], refs[1]}, 3)};
}

}  // namespace
}  // namespace qxhr::icc

using namespace qxhr::icc;

int32_t CMM_OpenProfile(const CMM_PROFILE_SOURCE* source, CMM_PROFILE_REF* ref) {
  return Answer([&] {
    Require(source && ref);
    ref->profile = nullptr;
    ref->profile = std::make_unique<CMM_PROFILE>(ReadSource(*source)).release();
  });
}

int32_t CMM_CloseProfile(CMM_PROFILE* profile) {
  const std::unique_ptr<CMM_PROFILE> owned(profile);
  return owned ? 0 : CMM_ERR_PARAM;
}

int32_t CMM_CheckTransformOptions(CMM_TRANSFORM_OPTIONS* options) {
  return Answer([&] {
    Require(options);
    CheckOptions(*options);
  });
}

int32_t CMM_CreateTransform(CMM_PROFILE_REF* refs, int32_t count, int32_t quality,
                            CMM_TRANSFORM_OPTIONS* options, CMM_TRANSFORM** out) {
  return Answer([&] {
    Require(out);
    *out = nullptr;
    Require(refs && count > 0 && options);
    const std::span profiles(refs, count);
    // Profiles and quality are checked before the options, so a call refused for them leaves the
    // caller's flags as they were.
    CheckProfiles(profiles, options->flags);
    Require(quality >= 0 && quality <= kHighestQuality);
    CheckOptions(*options);

    // Read after CheckOptions: a gamut check has dropped the four-ink bits by then and doesn't
    // join.
    const bool join = count == 2 && (options->flags & CMM_OPTION_FOUR_INK) &&
                      refs[0].profile->data_space() == kCmyk && refs[1].profile->data_space() == kCmyk;
    // A join builds its main transform at quality 1, whatever the caller asked for. It goes into
    // `out` before the join, so an exception there doesn't lose it.
    Transform* transform = BuildTransform(profiles, join ? 1 : quality, *options).release();
    *out = transform;
    if (join) JoinFourInk(*transform, BuildExtras(profiles, options->flags));
  });
}

int32_t CMM_CreatePixelTransform(CMM_TRANSFORM* transform, const CMM_BUFFER_FORMAT* format, int32_t flags,
                                 CMM_PIXEL_TRANSFORM** out) {
  constexpr int32_t kKnown = CMM_PIXEL_NOISE | CMM_PIXEL_RESERVED | CMM_PIXEL_INPUT_CURVES |
                             CMM_PIXEL_OUTPUT_CURVES | CMM_PIXEL_BACKWARDS;
  return Answer([&] {
    Require(out);
    *out = nullptr;
    Require(transform && format && format->pixels > 0 && format->rows > 0 && format->inputStride > 0 &&
            format->outputStride > 0 && format->inputSamples > 0 && format->outputSamples > 0);
    Require(!(flags & ~kKnown));
    *out =
        std::make_unique<CMM_PIXEL_TRANSFORM>(static_cast<Transform&>(*transform), *format, flags).release();
  });
}

int32_t CMM_TranslateBuffers(CMM_PIXEL_TRANSFORM* pixels, int32_t rows, const void* input, void* output) {
  return Answer([&] {
    Require(pixels);
    // Comes before the look at the buffers, so zero or negative rows answer 0 even with null
    // pointers.
    if (rows <= 0) return;
    Require(input && output);
    pixels->Translate(rows, input, output);
  });
}

int32_t CMM_DeletePixelTransform(CMM_PIXEL_TRANSFORM* pixels) {
  // Null is accepted here, so a caller may delete what a failed creation left.
  const std::unique_ptr<CMM_PIXEL_TRANSFORM> owned(pixels);
  return 0;
}

int32_t CMM_DeleteTransform(CMM_TRANSFORM* transform) {
  // Cast back first: CMM_TRANSFORM has no virtual destructor, so deleting the object through that
  // type would be undefined.
  const std::unique_ptr<Transform> owned(static_cast<Transform*>(transform));
  return owned ? 0 : CMM_ERR_PARAM;
}

int32_t CMM_FreeCurveSet(CMM_CURVE_SET* curves) {
  const std::unique_ptr<CMM_CURVE_SET> owned(curves);
  return 0;
}
