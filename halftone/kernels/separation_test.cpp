// Separation by hand-worked numbers, and what a kernel must leave untouched.
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <span>

#include "halftone/kernels/converter.h"

namespace qxhr {
namespace {

constexpr int kInks = 4;
// A filler that is none of the inks expected here, so a byte that still holds 165 shows that
// nothing was written there.
constexpr uint8_t kUntouched = 0xA5;

// The grid positions of a job whose colour table brings none.
constexpr int kRgbNodes[] = {0,   5,   10,  15,  20,  24,  28,  32,  37,  41,  45,  49,  54,  58,  62,  66,
                             71,  75,  79,  83,  88,  92,  96,  100, 105, 109, 113, 117, 122, 126, 130, 134,
                             139, 143, 147, 151, 156, 160, 164, 168, 173, 177, 181, 185, 190, 194, 198, 202,
                             207, 211, 215, 219, 223, 227, 231, 234, 237, 240, 243, 246, 249, 251, 253, 255};
constexpr int kCmykNodes[] = {0,   4,   9,   15,  21,  28,  36,  44,  53,  61,  70,  78,  87,  95,  104, 112,
                              121, 129, 138, 146, 155, 164, 173, 182, 191, 200, 209, 218, 227, 236, 245, 255};

// A colour table whose ink k is `factor` x the node index on axis k, on the default grid.
class AxisLut {
 public:
  // The nodes must rise strictly from 0 to 255, or the search for the axis map runs past them. The
  // largest ink is factor x (n - 1), 4 x 63 = 252 and 8 x 31 = 248 for the two tables below, so
  // both fit in a byte.
  AxisLut(std::span<const int> nodes, int axes, int factor) {
    const int n = static_cast<int>(nodes.size());
    size_t count = 1;
    for (int i = 0; i < axes; ++i) count *= n;
    words_.resize(count);
    for (size_t node = 0; node < count; ++node) {
      int32_t inks[kInks] = {};
      // The last axis varies fastest. On 64 nodes a step on axis 0 is 4096 words, which the
      // half-width test relies on. Inks without an axis stay 0.
      size_t rest = node;
      for (int axis = axes - 1; axis >= 0; --axis, rest /= n)
        inks[axis] = static_cast<int32_t>(rest % n) * factor;
      PackQuads8(&words_[node], inks, kInks);
    }
    lut_.node_table = words_.data();
    for (int v = 0, b = 0; v < 256; ++v) {
      while (nodes[b] < v) ++b;
      // Node index in 256ths, b being the first node at or above v. RGB value 128 lies between
      // nodes 29 (126) and 30 (130): 30 x 256 - 256 x 2 / 4 = 7552, or 29.5 nodes. Value 0 is node
      // 0 itself, so nodes[b - 1] is not read there.
      lut_.axis_map[v] = b * 256 - (nodes[b] == v ? 0 : 256 * (nodes[b] - v) / (nodes[b] - nodes[b - 1]));
      lut_.gradation[v] = v * 256;
      lut_.inverse_gradation[v] = lut_.inverse_gradation[std::min(v + 1, 256)] = v * 32;
    }
  }
  const SepLut& get() const { return lut_; }

 private:
  std::vector<uint32_t> words_;
  SepLut lut_;
};

// A job of one colour table, converted line pair by line pair.
struct Job {
  OZR_CPR_IMAGE image = {.input_type = kInputRgb};
  OZR_CPR_HALFTONE halftone;
  OzrJobParams params;
  InkPlaneBuffer planes;
  std::vector<uint8_t> intents[2];

  // Lines of interleaved pixels. False when the converter refuses the call.
  bool Convert(const SepLut& lut, const std::vector<uint8_t>& line0, const std::vector<uint8_t>& line1,
               int32_t v_position = 0) {
    const int channels = image.input_type;
    image.pixel_offset = channels;
    image.h_size_max = static_cast<int32_t>(line0.size()) / channels;
    image.intent_offset = intents[0].empty() ? 0 : 1;
    InkSetDefinition inks;
    inks.ink_list = inks.plane_list = {1, 2, 3, 0};
    uint32_t error;
    auto converter = OZR_CreateColorConverter(image, halftone, params, {}, inks, &error);
    if (!converter) return false;
    SepLutSet luts{};
    luts[0] = &lut;
    OZR_SetupColorConverter(&*converter, luts, nullptr);
    OZR_CreatePlaneBuffer({.plane_count = kInks, .width = 8, .has_intent = !intents[0].empty()}, &planes);
    // Filled afresh on every call, so a Job can convert again and the checks still see which bytes
    // the new call wrote.
    std::fill_n(planes.plane_data, 2 * kInks * planes.row_length, kUntouched);
    planes.ratio_interpolate = params.ratio_interpolate == 1;

    std::vector<const uint8_t*> lines;
    for (const auto* line : {&line0, &line1})
      for (int c = 0; c < channels; ++c) lines.push_back(line->data() + c);
    const uint8_t* intent_lines[2] = {intents[0].data(), intents[1].data()};
    SeedRecord seed;
    return OZR_ConvertLines(&*converter, &planes, &seed,
                            {lines.data(), intent_lines, image.h_size_max, 0, 2, v_position}) == 0;
  }
  std::vector<int> Row(int plane, int row, int count) const {
    const uint8_t* from = GetPlaneRow8(&planes, plane, row);
    return {from, from + count};
  }
};

std::vector<uint8_t> Repeat(std::vector<uint8_t> pixel, int count) {
  std::vector<uint8_t> line;
  for (int i = 0; i < count; ++i) line.insert(line.end(), pixel.begin(), pixel.end());
  return line;
}
std::vector<int> Same(int value, int count) { return std::vector<int>(count, value); }

const SepLut& RgbLut() {
  static const AxisLut lut(kRgbNodes, 3, 4);
  return lut.get();
}
const SepLut& CmykLut() {
  static const AxisLut lut(kCmykNodes, 4, 8);
  return lut.get();
}

TEST(LineSeed, DrivesTheNoiseOfEachLinePair) {
  SeedRecord seed;
  EXPECT_EQ(GetLineSeed(&seed, 0), 0xE82F2E4F);
  EXPECT_EQ(GetLineSeed(&seed, 1), 0xB89DC331);
  EXPECT_EQ(GetLineSeed(&seed, 9), 0x4CDDEBD7);
  EXPECT_EQ(GetLineSeed(&seed, 100), 0x5A421568);
}

TEST(Separation, FlatColourOnANodeKeepsTheNodesInks) {
  for (const int32_t expansion : {1, 2, 3, 4, kHalfExpansion})
    for (const int32_t line : {0, 18, 200}) {
      SCOPED_TRACE(testing::Message() << "expansion " << expansion << " line " << line);
      const int out = expansion == kHalfExpansion ? 1 : 2 * expansion;
      Job rgb;
      rgb.halftone.h_expansion = expansion;
      // 128 sits at 29.5 nodes on each axis, and 29.5 x 4 = 118. The line number changes, yet the
      // ink must not. Plane 3 is 0 because the table has no fourth axis.
      ASSERT_TRUE(rgb.Convert(RgbLut(), Repeat({128, 128, 128}, 2), Repeat({128, 128, 128}, 2), line));
      for (int row = 0; row < 2; ++row)
        for (int plane = 0; plane < kInks; ++plane)
          EXPECT_EQ(rgb.Row(plane, row, out), Same(plane == 3 ? 0 : 118, out));

      Job cmyk;
      cmyk.image.input_type = kInputCmyk;
      cmyk.halftone.h_expansion = expansion;
      // 129 is node 17 exactly: 17 x 8 = 136, and here all four axes carry ink.
      ASSERT_TRUE(
          cmyk.Convert(CmykLut(), Repeat({129, 129, 129, 129}, 2), Repeat({129, 129, 129, 129}, 2), line));
      for (int plane = 0; plane < kInks; ++plane) EXPECT_EQ(cmyk.Row(plane, 1, out), Same(136, out));
    }
}

TEST(Separation, OneLookUpServesABlockUntilItsPixelsDifferByMoreThan25) {
  const std::vector<uint8_t> black = Repeat({0, 0, 0}, 6);
  Job job;
  // The block of 0 and 25 over black differs by 25 at most, so its four pixels share one result
  // and even the black row gets ink. Alone, 25 would be 5.25 nodes, ink 21. Blocks of equal pixels
  // still come out as 6, 5 and 5, as the result also depends on the position.
  ASSERT_TRUE(job.Convert(RgbLut(), Repeat({0, 0, 0, 25, 0, 0}, 3), black));
  EXPECT_EQ(job.Row(0, 0, 6), (std::vector<int>{6, 6, 5, 5, 5, 5}));
  EXPECT_EQ(job.Row(0, 1, 6), (std::vector<int>{6, 6, 5, 5, 5, 5}));

  // At 26 each pixel is looked up by itself. It lies halfway between nodes 5 (24) and 6 (28),
  // whose inks are 20 and 24, and the expected values are just those two; the black row stays 0.
  ASSERT_TRUE(job.Convert(RgbLut(), Repeat({0, 0, 0, 26, 0, 0}, 3), black));
  EXPECT_EQ(job.Row(0, 0, 6), (std::vector<int>{0, 24, 0, 20, 0, 20}));
  EXPECT_EQ(job.Row(0, 1, 6), Same(0, 6));
}

TEST(Separation, OddSpanRepeatsItsLastColumnAndWritesNoFurther) {
  Job job;
  ASSERT_TRUE(job.Convert(RgbLut(), Repeat({128, 10, 10}, 5), Repeat({128, 10, 20}, 5)));
  EXPECT_EQ(job.planes.row_length, 16);
  EXPECT_EQ(job.planes.span_first, 0);
  EXPECT_EQ(job.planes.span_end, 5);
  // Five pixels make two pairs and a half. Column 5 is written as a copy of column 4 though
  // span_end stays 5, and of the 16 bytes the ten from column 6 on keep the filler.
  const std::vector<int> row = job.Row(0, 1, 16);
  EXPECT_EQ(row[5], row[4]);
  EXPECT_EQ(std::vector<int>(row.begin() + 6, row.end()), Same(kUntouched, 10));
}

TEST(Separation, HalfWidthMixesTwoInksByValueOrByAmount) {
  // The channel's node 0 and 1 hold these inks; the pixels differ too much for one look-up.
  static std::vector<uint32_t> words(64 * 64 * 64, 10);
  // 32 x 4096 is the first word with axis 0 at node 32, so red 0 reads ink 10 and red 255, node
  // 63, reads 13. Their mean is 11.5, and the two ways of mixing have to land on either side of
  // it, 11 and 12.
  std::fill(words.begin() + 32 * 4096, words.end(), 13);
  SepLut lut = RgbLut();
  lut.node_table = words.data();
  for (const auto& [interpolate, ink] : {std::pair{0, 11}, std::pair{1, 12}}) {
    Job job;
    job.halftone.h_expansion = kHalfExpansion;
    job.params.ratio_interpolate = interpolate;
    const std::vector<uint8_t> line = {0, 0, 0, 255, 0, 0};
    ASSERT_TRUE(job.Convert(lut, line, std::vector<uint8_t>(line)));
    EXPECT_EQ(job.Row(0, 0, 1), Same(ink, 1));
  }
}

TEST(Separation, DirectMarkChangesNothingWithoutDirectInks) {
  const auto line = Repeat({90, 91, 93}, 6);
  Job plain, marked;
  // Zero intents instead of none: both jobs then carry an intent row, and the marks in columns 1
  // and 4 are the only difference.
  plain.intents[0] = plain.intents[1] = {0, 0, 0, 0, 0, 0};
  marked.intents[0] = {0, 4, 0, 0, 4, 0};
  marked.intents[1] = {0, 0, 0, 0, 0, 0};
  ASSERT_TRUE(plain.Convert(RgbLut(), line, std::vector<uint8_t>(line)));
  ASSERT_TRUE(marked.Convert(RgbLut(), line, std::vector<uint8_t>(line)));
  for (int plane = 0; plane < kInks; ++plane) EXPECT_EQ(plain.Row(plane, 0, 6), marked.Row(plane, 0, 6));
  // The mark has to arrive in the intent row, or equal inks would prove nothing.
  EXPECT_EQ(GetIntentRow8(&marked.planes, 0)[1], 4);
}

TEST(Separation, LeavesARowAloneThatIsTooShortOrMissing) {
  InkPlaneBuffer planes;
  ASSERT_TRUE(OZR_CreatePlaneBuffer({.plane_count = kInks, .width = 8}, &planes));
  std::fill_n(planes.plane_data, 2 * kInks * planes.row_length, kUntouched);
  // Plane 2 has neither row; the kernel has to skip it and still serve the planes before it.
  planes.row_valid[2] = {0, 0};
  SepLutSet luts{};
  luts[0] = luts[1] = &RgbLut();
  const std::vector<uint8_t> line(64);
  const uint8_t* lines[6] = {line.data(), line.data(), line.data(), line.data(), line.data(), line.data()};
  SeparationCall call;
  call.luts = &luts;
  call.planes = &planes;
  // One zero line serves as every channel, so written ink is 0 and differs from the filler. It has
  // 64 samples, enough for an end of 17, which is one more than the 16 bytes of a row.
  call.input = {
      .pixel_offset = 1, .channel_lines = lines, .intent_lines = {line.data(), line.data()}, .end = 17};
  const SeparationKernelRow* row = SepTableRgb8;
  while (row->ink_count != kInks) ++row;

  row->general_kernel(call);
  const uint8_t* data = planes.plane_data;
  const auto is_untouched = [](uint8_t v) { return v == kUntouched; };
  EXPECT_TRUE(std::all_of(data, data + 2 * kInks * planes.row_length, is_untouched));
  EXPECT_EQ(planes.span_end, 0);

  call.input.end = 15;  // the last pair's second column lies inside the row
  row->general_kernel(call);
  // Rows of 16 bytes, two for each plane: the first four belong to planes 0 and 1, the next two to
  // the missing plane 2.
  EXPECT_TRUE(std::all_of(data, data + 4 * 16, [](uint8_t v) { return v == 0; }));
  EXPECT_TRUE(std::all_of(data + 4 * 16, data + 6 * 16, is_untouched));
}

TEST(Converter, RefusesJobsThatItsKernelsCannotConvert) {
  // A change is applied to a plain RGB job with four inks. An error of 0 with is_made false is a
  // refusal without a code, so a caller has to test the returned value as well.
  struct Case {
    const char* name;
    std::function<void(OZR_CPR_IMAGE&, OZR_CPR_HALFTONE&, OzrJobParams&, InkSetDefinition&)> change;
    uint32_t error;
    bool is_made;
  };
  const Case cases[] = {
      {"plain job", [](auto&, auto&, auto&, auto&) {}, 0, true},
      {"three samples a byte", [](auto& image, auto&, auto&, auto&) { image.element_size = 3; },
       kBadImageRecord, false},
      {"grey from CMYK",
       [](auto& image, auto& ht, auto&, auto&) {
         image.input_type = 4;
         ht.intent_type = 24;
       },
       kBadInputType, false},
      {"grey from RGB", [](auto&, auto& ht, auto&, auto&) { ht.intent_type = 24; }, 0, true},
      {"another ratio than half", [](auto&, auto& ht, auto&, auto&) { ht.h_expansion = 0x30002; }, 0, false},
      {"no expansion", [](auto&, auto& ht, auto&, auto&) { ht.h_expansion = 0; }, 0, false},
      {"half width in grey",
       [](auto&, auto& ht, auto&, auto&) {
         ht.h_expansion = kHalfExpansion;
         ht.intent_type = 7;
       },
       0, false},
      {"threshold with one ink",
       [](auto&, auto&, auto& params, auto& inks) {
         params.threshold[0] = 128;
         inks.ink_list = {0};
       },
       0, false},
      {"black generation without ink code 16",
       [](auto&, auto&, auto& params, auto&) { params.black_gen.gen_mode = 1; }, 0, false},
      {"two inks",
       [](auto&, auto&, auto&, auto& inks) {
         inks.ink_list = {1, 2};
       },
       0, false},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    OZR_CPR_IMAGE image = {.input_type = kInputRgb};
    OZR_CPR_HALFTONE halftone;
    OzrJobParams params;
    InkSetDefinition inks;
    inks.ink_list = inks.plane_list = {1, 2, 3, 0};
    c.change(image, halftone, params, inks);
    // Starts off as 1, so an expected 0 shows that the function sets it even when it refuses.
    uint32_t error = 1;
    EXPECT_EQ(OZR_CreateColorConverter(image, halftone, params, {}, inks, &error).has_value(), c.is_made);
    EXPECT_EQ(error, c.error);
  }
}

TEST(GreyLines, WeighTheChannels) {
  Job job;
  job.halftone.intent_type = 7;
  const std::vector<uint8_t> line = {255, 0, 0, 0, 255, 0, 0, 0, 255, 255, 255, 255};
  ASSERT_TRUE(job.Convert(RgbLut(), line, std::vector<uint8_t>(line)));
  // 76 + 150 + 28 is 254 while white gives 255: the weighted channels have to be summed before
  // they are cut to a byte. The fifth value shows that the row ends after four pixels.
  EXPECT_EQ(job.Row(0, 0, 5), (std::vector<int>{76, 150, 28, 255, kUntouched}));
  EXPECT_EQ(job.Row(0, 1, 4), (std::vector<int>{76, 150, 28, 255}));
  EXPECT_EQ(job.Row(1, 0, 4), Same(kUntouched, 4));
}

}  // namespace
}  // namespace qxhr
