// The whole way through cmm.h in one call, for tests: opens profiles, translates samples, releases
// everything.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "halftone/icc/cmm.h"

namespace qxhr::icc {

struct SampleFormat {
  int32_t code, samples, bytes;
};
constexpr SampleFormat kRgbBytes{0, 3, 1}, kRgbWords{4, 3, 2}, kCmykBytes{9, 4, 1}, kCmykWords{11, 4, 2};
constexpr SampleFormat kGreyBytes{15, 1, 1}, kGreyWords{21, 1, 2}, kLabWords{14, 3, 2};

// One intent serves all the profiles. `rows` is a divisor in Translate and must not be 0.
struct Translation {
  SampleFormat in = kRgbBytes, out = kRgbBytes;
  int32_t quality = 2, intent = CMM_INTENT_RELATIVE, options = 0, threshold = -1;
  int32_t pixel_flags = 0, rows = 1;
};

using Samples = std::vector<uint16_t>;  // also for formats of bytes

inline Samples Translate(const std::vector<CMM_PROFILE_SOURCE>& profiles, const Translation& how,
                         const Samples& in) {
  std::vector<CMM_PROFILE_REF> refs;
  for (const CMM_PROFILE_SOURCE& source : profiles) {
    refs.push_back({nullptr, how.intent});
    EXPECT_EQ(CMM_OpenProfile(&source, &refs.back()), 0);
  }
  CMM_TRANSFORM_OPTIONS options{};
  options.flags = how.options;
  options.threshold = how.threshold;
  CMM_TRANSFORM* transform = nullptr;
  EXPECT_EQ(
      CMM_CreateTransform(refs.data(), static_cast<int32_t>(refs.size()), how.quality, &options, &transform),
      0);

  // Pixels in a row: 24 RGB samples in two rows make 24 / 3 / 2 = 4. A remainder is dropped, so
  // `in` has to hold whole rows.
  const auto pixels = static_cast<int32_t>(in.size()) / how.in.samples / how.rows;
  // Rows lie without padding: 4 RGB pixels of words take 4 * 3 * 2 = 24 bytes.
  const auto stride = [&](const SampleFormat& side) { return pixels * side.samples * side.bytes; };
  const CMM_BUFFER_FORMAT format{pixels,      how.rows,       stride(how.in), stride(how.out),
                                 how.in.code, how.in.samples, how.out.code,   how.out.samples};
  CMM_PIXEL_TRANSFORM* translator = nullptr;
  EXPECT_EQ(CMM_CreatePixelTransform(transform, &format, how.pixel_flags, &translator), 0);

  // Made for word formats too, where it goes unused. For bytes, a sample above 255 would keep only
  // its low eight bits.
  const std::vector<uint8_t> in_bytes(in.begin(), in.end());
  Samples out(static_cast<size_t>(pixels) * how.rows * how.out.samples);
  std::vector<uint8_t> out_bytes(out.size());
  const void* from = how.in.bytes == 1 ? static_cast<const void*>(in_bytes.data()) : in.data();
  void* to = how.out.bytes == 1 ? static_cast<void*>(out_bytes.data()) : out.data();
  EXPECT_EQ(CMM_TranslateBuffers(translator, how.rows, from, to), 0);
  // Widens without scaling: a byte of 200 comes back as 200, not on the 16-bit scale.
  if (how.out.bytes == 1) out.assign(out_bytes.begin(), out_bytes.end());

  EXPECT_EQ(CMM_DeletePixelTransform(translator), 0);
  for (CMM_TRANSFORM** part :
       {&transform->outputToPcs, &transform->exactOutputToPcs, &transform->exactLink}) {
    // Parts that this transform lacks are null, and deleting null has to report CMM_ERR_PARAM.
    EXPECT_EQ(CMM_DeleteTransform(*part), *part ? 0 : CMM_ERR_PARAM);
  }
  CMM_FreeCurveSet(transform->inputCurves);
  CMM_FreeCurveSet(transform->outputCurves);
  // Comes after its parts and curve sets, since the pointers to them are read from it.
  EXPECT_EQ(CMM_DeleteTransform(transform), 0);
  for (const CMM_PROFILE_REF& ref : refs) CMM_CloseProfile(ref.profile);
  return out;
}

}  // namespace qxhr::icc
