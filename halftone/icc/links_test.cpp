// Device links from memory at quality 2, the way calibrated colour tables go: samples in, samples out, to the
// bit.
#include <gtest/gtest.h>

#include "halftone/icc/device_link_maker.h"
#include "halftone/icc/translate_samples.h"

namespace qxhr::icc {
namespace {

Samples TranslateLink(const DeviceLink& link, Translation how, const Samples& in) {
  const std::vector<uint8_t> bytes = MakeDeviceLink(link);
  // `how` is a copy, so setting the options here leaves the case's own unchanged. The link is
  // passed on by address, so `bytes` must outlast the call to Translate.
  how.options = CMM_OPTION_BLACK;
  return Translate({{CMM_SOURCE_MEMORY, bytes.data(), static_cast<int32_t>(bytes.size())}}, how, in);
}

using Colour16 = DeviceLink::Colour;
Colour16 Halve(Colour16 colour) {
  // The division cuts: 65535 becomes 32767.
  for (uint16_t& value : colour) value /= 2;
  return colour;
}

TEST(Links, TranslateToTheBit) {
  const DeviceLink exchanged{.node = [](Colour16 c) { return Colour16{c[1], c[0], c[2]}; }};
  const DeviceLink halved{.node = Halve}, inverted{.input_curve = {65535, 0}};
  const DeviceLink inks{.from = "CMYK", .to = "CMYK", .inputs = 4, .outputs = 4, .node = Halve};
  // One grey feeds three different channels, so outputs that change places would show: 64 is
  // expected as 64, 32 and 192.
  const DeviceLink grey{
      .from = "GRAY", .inputs = 1, .node = [](Colour16 c) {
        return Colour16{c[0], static_cast<uint16_t>(c[0] / 2), static_cast<uint16_t>(65535 - c[0])};
      }};
  const Translation words{kRgbWords, kRgbWords};
  struct Case {
    const char* name;
    const DeviceLink& link;
    Translation how;
    Samples in, out;
  };
  // The numbers include the rounding of tables and reads, so they aren't the ideal results: three
  // equal samples of 170 come back as 169, and half of 85 as 43. A change of rounding on the way
  // can break them.
  for (const Case& c : {
           Case{"exchanged", exchanged, {}, {0, 85, 170, 170, 170, 170}, {85, 0, 170, 169, 169, 169}},
           Case{"exchanged",
                exchanged,
                words,
                {0, 21845, 43690, 43690, 43690, 43690},
                {21845, 0, 43689, 43434, 43434, 43434}},
           Case{"halved", halved, {}, {0, 85, 170, 255, 255, 255}, {0, 43, 85, 127, 127, 127}},
           Case{"halved", halved, words, {65535, 65535, 65535}, {32512, 32512, 32512}},
           Case{"inverted", inverted, {}, {0, 85, 170, 10, 20, 250}, {255, 171, 86, 246, 236, 5}},
           Case{"inverted", inverted, words, {0, 21845, 43690}, {65535, 43690, 21846}},
           Case{"four inks", inks, {kCmykBytes, kCmykBytes}, {0, 85, 170, 255}, {0, 43, 85, 128}},
           Case{"four inks",
                inks,
                {kCmykWords, kCmykWords},
                {0, 21845, 43690, 65535},
                {0, 10923, 21844, 32767}},
           Case{"grey",
                grey,
                {kGreyBytes, kRgbBytes},
                {64, 200, 255},
                {64, 32, 192, 200, 100, 56, 255, 128, 0}},
       }) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(TranslateLink(c.link, c.how, c.in), c.out);
  }
}

// Sampled nodes beside the grey axis are cut to 8 bits, which costs light greys one step; exact rows keep
// all.
TEST(Links, GreysComeBack) {
  Samples greys(3 * 256);
  // Three equal samples a pixel, for the greys 0 to 255.
  for (size_t i = 0; i < greys.size(); ++i) greys[i] = static_cast<uint16_t>(i / 3);
  EXPECT_EQ(TranslateLink({}, {.quality = 3}, greys), greys);
  const Samples sampled = TranslateLink({}, {}, greys);
  for (size_t i = 0; i < greys.size(); ++i) {
    const int grey = greys[i];
    // Grey 200 comes back as 199 and 253 as 254, while those up to 135, 243 to 251 and 255 are
    // exact.
    EXPECT_EQ(sampled[i] - grey, grey >= 136 && grey <= 242   ? -1
                                 : grey >= 252 && grey <= 254 ? 1
                                                              : 0)
        << grey;
  }
}

TEST(Links, NoiseAlternatesBetweenPixelsAndRows) {
  // 0x8080 is 128.5 in units of a byte, so the noise decides between 128 and 129.
  const DeviceLink even{.node = [](Colour16) { return Colour16{0x8080, 0x8080, 0x8080}; }};
  const Samples out =
      TranslateLink(even, {.quality = 1, .pixel_flags = CMM_PIXEL_NOISE, .rows = 2}, Samples(2 * 3 * 6));
  // A row has 6 pixels, or 18 samples. As 6 is even, the pixel's number alone would give both rows
  // the same pattern; adding the row's number makes sample 18 expect 129 where sample 0 expects
  // 128.
  for (size_t i = 0; i < out.size(); ++i) EXPECT_EQ(out[i], 128 + (i / 3 + i / 18) % 2) << i;
}

}  // namespace
}  // namespace qxhr::icc
