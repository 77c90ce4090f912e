// Whole pages through the engine: from resources to dots, on flat colours whose dots can be counted by hand.
#include <gtest/gtest.h>

#include "common/platform.h"
#include "halftone/engine/engine.h"
#include "halftone/engine/flat_pages.h"
#include "halftone/engine/grid.h"
#include "halftone/engine/resource_maker.h"

namespace qxhr {
namespace {

using Colour = std::vector<uint8_t>;  // RGB or CMYK
using Codes = std::vector<uint8_t>;   // dot size by pixel, in rows

struct JobSpec {
  int32_t ht_type = 3;
  int32_t bits = 1;
  DutyValues duty = FullDuty();
  int32_t band_lines = 2;  // lines of one call: 1 or 2
};

// Three channels make an RGB job and any other count a CMYK one. A failure is reported but doesn't
// stop the test.
InstancePointer Create(const ResourceMap& resources, const JobSpec& spec, int32_t channels, int32_t width) {
  const OZR_CPR_IMAGE image{
      .input_type = channels == 3 ? kInputRgb : kInputCmyk, .pixel_offset = channels, .h_size_max = width};
  const OZR_CPR_HALFTONE halftone{.output_type = 1,
                                  .intent_type = channels == 3 ? 1 : 2,
                                  .ht_type = spec.ht_type,
                                  .h_resolution = 600,
                                  .v_resolution = 600,
                                  .bit_per_color = spec.bits};
  const OZR_CPR_OPTION option{.multi_duty = spec.duty};
  const OZR_CPR_HOST_FUNC host = HostWith(resources);
  OZR_CPR_INSTANCE* instance = nullptr;
  EXPECT_EQ(OZR_CPR_CreateInstanceEx(&instance, &image, &halftone, &option, &host, kModeHalftone), 0);
  return InstancePointer(instance);
}

int32_t Start(OZR_CPR_INSTANCE* instance) {
  OZR_CPR_JOB_SETTING setting;
  return OZR_CPR_StartJob(instance, &setting);
}

// The inks 1 2 3 0 of a square page of one colour.
std::vector<Codes> PrintFlat(const ResourceMap& resources, const JobSpec& spec, const Colour& colour,
                             int32_t size) {
  const auto side = static_cast<size_t>(size);
  const auto channels = static_cast<int32_t>(colour.size());
  const InstancePointer instance = Create(resources, spec, channels, size);
  std::vector<Codes> inks(4, Codes(side * side));
  const int32_t started = Start(instance.get());
  EXPECT_EQ(started, 0);
  // An EXPECT doesn't end the function, so a failed start returns here. The four blank inks keep
  // the callers' indexes valid.
  if (started != 0) return inks;

  std::vector<uint8_t> line;
  for (size_t x = 0; x < side; ++x) line.insert(line.end(), colour.begin(), colour.end());
  const std::array lines = {line, line};  // equal lines are told apart by their address
  std::vector<const uint8_t*> input;
  // Pointers go line by line and channel by channel: for RGB, entries 0 to 2 are the first line's
  // channels and 3 to 5 the second's.
  for (const auto& pixels : lines)
    for (size_t c = 0; c < colour.size(); ++c) input.push_back(pixels.data() + c);

  // Comes out even only if the side times the bits is a multiple of 8; the sides used here, 16 to
  // 512, all fit.
  const size_t row_bytes = side * static_cast<size_t>(spec.bits) / 8;
  // Four inks by two lines, which is why a band can't have more than two lines. The same buffer
  // serves each call, so the dots are read out before the next one.
  std::vector<uint8_t> rows(8 * row_bytes);
  std::vector<uint8_t*> output;
  for (size_t i = 0; i < 8; ++i) output.push_back(&rows[i * row_bytes]);

  EXPECT_EQ(OZR_CPR_StartPage(instance.get()), 0);
  for (int32_t y = 0; y < size; y += spec.band_lines) {
    const ConvertCall call{
        .input_buffer = input.data(), .h_size = size, .v_size = spec.band_lines, .v_position = y};
    EXPECT_EQ(OZR_CPR_Halftone(instance.get(), output.data(), nullptr, call), 0);
    for (size_t row = 0; row < static_cast<size_t>(4 * spec.band_lines); ++row)
      for (size_t x = 0; x < side; ++x) {
        const size_t bit = x * static_cast<size_t>(spec.bits);
        // The leftmost pixel sits in the highest bits. With 2 bits, pixel 5 starts at bit 10, so
        // byte 1 is shifted right by 8 - 2 - 2 = 4; the mask then drops its left neighbour.
        const int code = output[row][bit / 8] >> (8 - spec.bits - static_cast<int>(bit % 8));
        inks[row % 4][(static_cast<size_t>(y) + row / 4) * side + x] =
            static_cast<uint8_t>(code & ((1 << spec.bits) - 1));
      }
  }
  return inks;
}

// Dots of each size (1 to 3) in the whole page.
std::array<size_t, 3> Dots(const Codes& codes) {
  // Code 0 is no dot, so size 1 is counted at index 0. Codes must not exceed 3, which holds for up
  // to 2 bits.
  std::array<size_t, 3> dots{};
  for (uint8_t code : codes)
    if (code > 0) ++dots[code - 1];
  return dots;
}

TEST(Page, ScreensFlatColoursToTheExactDot) {
  const ResourceMap resources = MakeHalftoneSet();
  for (const FlatPage& page : kFlatPages) {
    SCOPED_TRACE(std::string(page.name) + ", bits: " + std::to_string(page.bits));
    const auto inks = PrintFlat(resources, {.bits = page.bits}, page.colour, 32);
    // The expected counts are for 256 pixels; a page of 32 by 32 has 1024, hence the factor 4.
    for (size_t ink = 0; ink < 4; ++ink)
      for (size_t size = 0; size < 3; ++size)
        EXPECT_EQ(Dots(inks[ink])[size], 4 * page.dots[ink][size])
            << "ink " << ink << ", dot size " << size + 1;
  }
}

// Error diffusion has no fixed count per tile, so the share of dots on a large page is compared
// instead. An expected 128 of 256 passes between 0.48 and 0.52.
TEST(Page, ErrorDiffusionPrintsTheSameAmounts) {
  const ResourceMap resources = MakeHalftoneSet();
  for (const FlatPage& page : kFlatPages)
    for (int32_t ht_type : {5, 6}) {
      SCOPED_TRACE(std::string(page.name) + ", bits: " + std::to_string(page.bits) +
                   ", type: " + std::to_string(ht_type));
      const JobSpec spec{.ht_type = ht_type, .bits = page.bits};
      const auto inks = PrintFlat(resources, spec, page.colour, 512);
      // A second run with a new instance must place every dot alike, not just print similar
      // amounts.
      EXPECT_EQ(inks, PrintFlat(resources, spec, page.colour, 512));
      for (size_t ink = 0; ink < 4; ++ink)
        for (size_t size = 0; size < 3; ++size)
          EXPECT_NEAR(static_cast<double>(Dots(inks[ink])[size]) / (512 * 512),
                      static_cast<double>(page.dots[ink][size]) / 256, 0.02)
              << "ink " << ink << ", dot size " << size + 1;
    }
}

// Lines fed one at a time or in pairs must give the same dots, so nothing may depend on where a
// band ends. One screened type and one error diffusion type are tried.
TEST(Page, SinglesAndPairsOfLinesGiveOneImage) {
  const ResourceMap resources = MakeHalftoneSet();
  for (int32_t ht_type : {3, 6}) {
    const Colour colour = {130, 90, 200};
    EXPECT_EQ(PrintFlat(resources, {.ht_type = ht_type, .band_lines = 1}, colour, 64),
              PrintFlat(resources, {.ht_type = ht_type, .band_lines = 2}, colour, 64));
  }
}

// Instances of several threads share their tables.
TEST(Page, ThreadsPrintTheSameDots) {
  const ResourceMap resources = MakeHalftoneSet();
  const Colour colour = {129, 30, 77, 61};
  const auto alone = PrintFlat(resources, {}, colour, 32);
  // Each task prints with its own instance but the same resources, and returns 1 if its dots
  // differ from the page printed beforehand.
  EXPECT_EQ(Workers().Run(4, [&](int) { return PrintFlat(resources, {}, colour, 32) == alone ? 0 : 1; }), 0u);
}

TEST(Page, HalfTheDutyGivesHalfTheDots) {
  JobSpec spec;
  // Only the first ink is halved; the last stays at full duty as a control. By hand, 129 / 255 / 2
  // * 256 is 64.8, close to the 65 expected, and 61 / 255 * 256 is 61.2, close to 62.
  spec.duty[0] = kFullDuty / 2;
  const auto inks = PrintFlat(MakeHalftoneSet(), spec, {129, 0, 0, 61}, 16);
  EXPECT_EQ(Dots(inks[0])[0], 65u);
  EXPECT_EQ(Dots(inks[3])[0], 62u);
}

// Compares each form with the plain one, so it shows sameness and not correctness; the exact
// counts are tested above. The RGB and the CMYK colour are both needed, as each has its own grid
// positions.
TEST(Page, EveryFormOfTheResourcesPrintsTheSame) {
  HalftoneSetSpec lists{.as_lists = true,
                        .rgb_positions = InitGridAxisTable(3, 64, 1),
                        .cmyk_positions = InitGridAxisTable(4, 32, 1)};
  for (const HalftoneSetSpec& form :
       {lists, HalftoneSetSpec{.packed_screen = true}, HalftoneSetSpec{.compressed_tables = true}})
    for (const Colour& colour : {Colour{130, 90, 200}, Colour{129, 0, 77, 61}})
      for (int32_t bits : {1, 2})
        EXPECT_EQ(PrintFlat(MakeHalftoneSet(form), {.bits = bits}, colour, 32),
                  PrintFlat(MakeHalftoneSet(), {.bits = bits}, colour, 32));
}

}  // namespace
}  // namespace qxhr
