// Installed profiles and what they are known to make of a colour: the roads that tables of a few nodes don't
// show.
#include <cmath>
#include <vector>

#include "halftone/icc/translate_samples.h"

namespace {

using namespace qxhr::icc;

constexpr CMM_PROFILE_SOURCE kNtsc{CMM_SOURCE_FILE, "/usr/share/color/icc/colord/NTSC-RGB.icc", 0};
constexpr CMM_PROFILE_SOURCE kRgb{CMM_SOURCE_FILE, "/usr/share/color/icc/ghostscript/default_rgb.icc", 0};
constexpr CMM_PROFILE_SOURCE kCmyk{CMM_SOURCE_FILE, "/usr/share/color/icc/ghostscript/default_cmyk.icc", 0};
constexpr CMM_PROFILE_SOURCE kPlainCmyk{CMM_SOURCE_FILE, "/usr/share/color/icc/ghostscript/ps_cmyk.icc", 0};

TEST(KnownColours, ComeOutAsEver) {
  const Translation to_lab{
      .in = kRgbWords, .out = kLabWords, .quality = 3, .options = CMM_OPTION_TO_PCS | CMM_OPTION_LAB};
  // Only the quality differs from the other Lab case. White's second and third values are 32896
  // there and 32768 here, much further apart than the tolerance of 2, so the pair also tells which
  // road was taken.
  Translation coarse_to_lab = to_lab;
  coarse_to_lab.quality = 1;
  const Translation inks{.in = kCmykBytes, .out = kCmykBytes, .quality = 1};
  Translation keep_black = inks, keep_cyan = inks;
  keep_black.options = CMM_OPTION_BLACK;
  keep_cyan.options = CMM_OPTION_PURE_CYAN;
  const Translation separate{.out = kCmykBytes}, proof{.in = kCmykBytes};
  struct Case {
    const char* name;
    std::vector<CMM_PROFILE_SOURCE> profiles;
    // Held by reference, so the translations have to outlive the cases.
    const Translation& how;
    Samples in, out;
    // Counted in steps of the output format: one step is 1/255 of a byte sample but 1/65535 of a
    // word.
    int tolerance = 1;
  };
  for (const Case& c : {
           Case{"Lab",
                {kNtsc},
                to_lab,
                {65535, 65535, 65535, 65535, 0, 0},
                {65535, 32896, 32896, 41016, 57602, 61203},
                2},
           Case{"Lab by matrix", {kNtsc}, coarse_to_lab, {65535, 65535, 65535}, {65534, 32768, 32768}, 2},
           Case{"black becomes four inks", {kCmyk, kCmyk}, inks, {0, 0, 0, 128}, {115, 92, 90, 3}},
           Case{"black stays", {kCmyk, kCmyk}, keep_black, {0, 0, 0, 128}, {0, 0, 0, 127}},
           Case{"cyan gets some yellow", {kPlainCmyk, kCmyk}, inks, {255, 0, 0, 0}, {231, 0, 52, 0}},
           Case{"cyan stays", {kPlainCmyk, kCmyk}, keep_cyan, {255, 0, 0, 0}, {254, 0, 0, 0}},
       }) {
    SCOPED_TRACE(c.name);
    const Samples out = Translate(c.profiles, c.how, c.in);
    // Stops the case on a wrong size, as the loop below indexes both lists by the length of one.
    ASSERT_EQ(out.size(), c.out.size());
    for (size_t i = 0; i < out.size(); ++i) EXPECT_NEAR(out[i], c.out[i], c.tolerance);
  }

  // To a printer and back: greys stay, black is as dark as ink, blue turns duller.
  const Samples colours = {75, 75, 75, 0, 0, 0, 0, 0, 255}, printed = {76, 76, 76, 41, 41, 41, 61, 89, 166};
  // The inner call separates RGB into inks, the outer one turns those inks back into RGB. Black
  // returns as 41 because the paper's darkest ink is not 0.
  const Samples back = Translate({kCmyk, kRgb}, proof, Translate({kRgb, kCmyk}, separate, colours));
  for (size_t i = 0; i < back.size(); ++i) EXPECT_NEAR(back[i], printed[i], 1);
}

// Different ink mixtures can look alike, so the inks found needn't equal those put in. They are
// printed again, and the Lab colours are compared instead.
TEST(KnownColours, InksFoundForALabColourPrintIt) {
  Samples inks;
  // Runs through 192 mixtures: four levels each of cyan, magenta and yellow, and three of black.
  // Number 77 gives 24000, 56000, 8000 and 25000.
  for (int i = 0; i < 4 * 4 * 4 * 3; ++i) {
    for (const int ink : {i % 4, i / 4 % 4, i / 16 % 4})
      inks.push_back(static_cast<uint16_t>(8000 + 16000 * ink));
    inks.push_back(static_cast<uint16_t>(25000 * (i / 64)));
  }
  for (const int32_t quality : {1, 2, 3, 4}) {
    const Translation print{.in = kCmykWords, .out = kLabWords, .quality = quality};
    const Translation search{
        .in = kLabWords, .out = kCmykWords, .quality = quality, .pixel_flags = CMM_PIXEL_BACKWARDS};
    const Samples lab = Translate({kCmyk}, print, inks), found = Translate({kCmyk}, search, lab),
                  printed = Translate({kCmyk}, print, found);
    for (size_t i = 0; i < lab.size(); i += 3) {
      // Brings the words back to Lab units, 652.8 to one of lightness and 256 to one of a or b, so
      // that the limit of 0.5 is a colour difference.
      const double distance = std::hypot((lab[i] - printed[i]) / 652.8, (lab[i + 1] - printed[i + 1]) / 256.0,
                                         (lab[i + 2] - printed[i + 2]) / 256.0);
      EXPECT_LT(distance, 0.5) << "quality " << quality << ", colour " << i / 3;
      // Lab has three samples a pixel and the inks four: for i = 6, pixel 2, the black is sample
      // 11. Less black than before is allowed, more only up to 4096.
      EXPECT_LE(found[i / 3 * 4 + 3], inks[i / 3 * 4 + 3] + 4096) << "more black than it takes";
    }
  }
}

TEST(KnownColours, GamutCheckFindsWhatInksCannotPrint) {
  for (const int32_t intent : {CMM_INTENT_RELATIVE, CMM_INTENT_ABSOLUTE}) {
    const Translation check{.out = kGreyBytes, .intent = intent, .options = CMM_OPTION_GAMUT_CHECK};
    // The output has one byte for each pixel. The grey can be printed and gives 0; the pure green
    // lies far outside what the inks reach.
    const Samples distance = Translate({kNtsc, kCmyk}, check, {128, 128, 128, 0, 255, 0});
    EXPECT_EQ(distance[0], 0);
    EXPECT_GT(distance[1], 90);
  }
}

}  // namespace
