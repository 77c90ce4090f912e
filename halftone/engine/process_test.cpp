// What the band calls do beside plain halftoning; whole pages are in page_test.cpp.
#include "halftone/engine/process.h"

#include <gtest/gtest.h>

#include <bit>

#include "halftone/engine/resource_maker.h"

namespace qxhr {
namespace {

// A multiple of 8, so that rows fill whole bytes: 8 at one bit a dot, 16 at two.
constexpr int32_t kWidth = 64;

// Each test changes the settings and resources it cares about, then calls Create and Start. The
// defaults describe an RGB job at 600 x 600 with one-bit dots.
class BandTest : public testing::Test {
 protected:
  BandTest() {
    image_.input_type = kInputRgb;
    image_.pixel_offset = 3;
    image_.h_size_max = kWidth;
    halftone_.output_type = 1;
    halftone_.intent_type = 1;
    halftone_.ht_type = 3;
    halftone_.h_resolution = halftone_.v_resolution = 600;
    halftone_.bit_per_color = 1;
  }
  // The instance goes before the members do, and with it the last use of resources_ by the host
  // functions. Tests that delete it themselves leave null here.
  ~BandTest() override { OZR_CPR_DeleteInstance(instance_); }

  void Create() {
    const OZR_CPR_HOST_FUNC host = HostWith(resources_);
    ASSERT_EQ(OZR_CPR_CreateInstanceEx(&instance_, &image_, &halftone_, &option_, &host, kModeHalftone), 0);
  }
  // The code is returned rather than asserted, because some tests expect a refusal.
  int32_t Start() {
    OZR_CPR_JOB_SETTING setting;
    return OZR_CPR_StartJob(instance_, &setting);
  }
  // One line of the pixels in line_, as the bytes of all four inks.
  std::vector<std::vector<uint8_t>> Halftone(int32_t line) {
    // The rows have room for two-bit dots; a one-bit job uses the first 8 of the 16 bytes.
    std::vector<std::vector<uint8_t>> inks(4, std::vector<uint8_t>(kWidth / 4));
    uint8_t* const output[] = {inks[0].data(), inks[1].data(), inks[2].data(), inks[3].data()};
    int32_t flag = 0;
    EXPECT_EQ(OZR_CPR_Halftone(instance_, output, &flag, Line(line)), 0);
    EXPECT_EQ(flag, -1);
    return inks;
  }
  // The call holds pointers into input_ and intent_line_, so these are members and a second call
  // to Line reuses them. The three channels start one byte apart in the same interleaved line.
  ConvertCall Line(int32_t line) {
    input_ = {line_.data(), line_.data() + 1, line_.data() + 2};
    intent_line_ = intent_.data();
    ConvertCall call;
    call.input_buffer = input_.data();
    call.intent_data = &intent_line_;
    call.h_size = kWidth;
    call.v_position = line;
    return call;
  }

  // The host functions read this map through a pointer, so it must outlive the instance.
  ResourceMap resources_ = MakeHalftoneSet();
  OZR_CPR_IMAGE image_;
  OZR_CPR_HALFTONE halftone_;
  OZR_CPR_OPTION option_;
  OZR_CPR_INSTANCE* instance_ = nullptr;
  std::vector<uint8_t> line_ = std::vector<uint8_t>(3 * kWidth, 130);
  std::vector<uint8_t> intent_ = std::vector<uint8_t>(kWidth);
  std::array<const uint8_t*, 3> input_{};
  const uint8_t* intent_line_ = nullptr;
};

TEST_F(BandTest, DiffusedLinesOfAnEvenToneComeOutAlikeInAnyOrder) {
  halftone_.ht_type = 6;
  Create();
  ASSERT_EQ(Start(), 0);
  std::fill(line_.begin(), line_.end(), 200);
  const auto dots = [this](int32_t line) {
    int count = 0;
    for (const auto& ink : Halftone(line))
      for (const uint8_t byte : ink) count += std::popcount(byte);
    return count;
  };
  std::vector<int> in_order;
  for (int32_t line = 0; line < 40; ++line) in_order.push_back(dots(line));
  // The list repeats a line, skips ahead and goes back. Diffused error depends on the lines
  // before, so the counts need not be equal: 8 dots of the 256 that four inks have in a line may
  // differ.
  for (const int32_t line : {30, 31, 10, 20, 20, 39, 4})
    EXPECT_NEAR(dots(line), in_order[static_cast<size_t>(line)], 8) << line;
}

TEST_F(BandTest, ErrorsDiffuseOnFourShapesOfDots) {
  HalftoneSetSpec spec;
  // The set has rows for all five, so the refusal of 1440 x 1080 comes from its shape and not from
  // a missing resource. The others have ratios of 1:1, 2:1, 4:1 and 1:2.
  spec.resolutions = {{720, 720}, {1440, 720}, {2880, 720}, {720, 1440}, {1440, 1080}};
  resources_ = MakeHalftoneSet(spec);
  halftone_.ht_type = 5;
  for (const auto& [across, down] : spec.resolutions) {
    halftone_.h_resolution = across;
    halftone_.v_resolution = down;
    Create();
    EXPECT_EQ(Start(), down == 1080 ? 60006 : 0) << across << " x " << down;
    // Deleting and clearing the instance lets the next round create a new one and keeps the
    // fixture from deleting this one twice.
    OZR_CPR_DeleteInstance(instance_);
    instance_ = nullptr;
  }
}

TEST_F(BandTest, InkAmountsAndSamplesComeOutAsTheTableHoldsThem) {
  Create();
  ASSERT_EQ(Start(), 0);
  std::vector<std::vector<uint8_t>> planes(4, std::vector<uint8_t>(kWidth + 8));
  uint8_t* const output[] = {planes[0].data(), planes[1].data(), planes[2].data(), planes[3].data()};
  int32_t start = -1, size = 0;
  ASSERT_EQ(OZR_CPR_ConvertColor(instance_, output, &start, &size, Line(0)), 0);
  EXPECT_EQ(start, 0);
  EXPECT_EQ(size, kWidth);
  const uint8_t grey[] = {130, 130, 130};
  std::array<uint8_t, 4> inks;
  ASSERT_EQ(OZR_CPR_ConvertSample(instance_, grey, inks.data()), 0);
  // GreyReplacement explains the numbers: 255 - 130 = 125 is common to the three colours, black
  // takes 125 * 125 / 255 = 61, and 64 remains for each colour. Black is last in this order.
  EXPECT_EQ(inks, (std::array<uint8_t, 4>{64, 64, 64, 61}));
  for (size_t i = 0; i < 4; ++i) EXPECT_EQ(planes[i][kWidth / 2], inks[i]);

  DoubleGammaValues gamma;
  ASSERT_EQ(OZR_CPR_GetDoubleGamma(instance_, gamma), 0);
  EXPECT_EQ(gamma.lut_0, 100);
  EXPECT_EQ(gamma.sml_255, std::vector<int32_t>(4, 100));

  // A negative offset must be refused by both calls before they touch the rows.
  ConvertCall outside = Line(0);
  outside.h_offset = -1;
  EXPECT_NE(OZR_CPR_ConvertColor(instance_, output, &start, &size, outside), 0);
  EXPECT_NE(OZR_CPR_Halftone(instance_, output, nullptr, outside), 0);
}

// Inks 1 and 2 print in two layers, which leave the engine as codes of their own behind the others.
TEST_F(BandTest, ASecondLayerHasTheValuesOfItsInk) {
  halftone_.output_type = 11;
  halftone_.bit_per_color = 0x22;
  resources_ = MakeHalftoneSet({.bits = {0x22}});
  DotModelSpec layered = OneDotSize(), plain = ThreeDotSizes();
  layered.ink_codes = {1, 2};
  layered.weights = {1, 2, 3, 4, 5};
  // There must be one list of amounts for each weight. The four added lists are all zero.
  layered.amounts.resize(5);
  plain.ink_codes = {3, 0};
  resources_[kThreeDotSizes] = MakeDotModels({layered, plain});
  Create();
  ASSERT_EQ(Start(), 0);

  const uint8_t colour[] = {0, 102, 255};
  std::array<uint8_t, 6> inks;
  ASSERT_EQ(OZR_CPR_ConvertSample(instance_, colour, inks.data()), 0);
  // The colour has no common part, so black is 0 and the others are 255 - 0, 255 - 102 and 255 -
  // 255. The last two values repeat inks 1 and 2 for their second layers.
  EXPECT_EQ(inks, (std::array<uint8_t, 6>{255, 153, 0, 0, 255, 153}));
  DoubleGammaValues gamma;
  ASSERT_EQ(OZR_CPR_GetDoubleGamma(instance_, gamma), 0);
  EXPECT_EQ(gamma.sml_0, std::vector<int32_t>(6, 100));
}

TEST_F(BandTest, BlackBesideWhiteAtHalfWidthPrintsOneMiddleBlackDot) {
  halftone_.h_expansion = kHalfExpansion;
  halftone_.bit_per_color = 2;
  Create();
  const int32_t mode = 3;
  ASSERT_EQ(OZR_CPR_SetValue(instance_, OZR_POST_MODE, &mode), 0);
  ASSERT_EQ(Start(), 0);
  std::fill(line_.begin(), line_.end(), 255);
  std::fill_n(line_.begin() + 3 * 4, 3, 0);      // pixels 4 and 5: black, white
  std::fill_n(line_.begin() + 3 * 9, 2 * 3, 0);  // 9 and 10: the black halves of two pairs
  const auto inks = Halftone(0);
  // Pixels 4 and 5 are dot 2 of byte 0, at shift 2. Pixels 9 and 10 belong to the pairs 8, 9 and
  // 10, 11, thus to dots 4 and 5, the first two of byte 1.
  EXPECT_EQ(inks[3][0], 2 << 2);
  EXPECT_EQ(inks[3][1], 2 << 6 | 2 << 4);
  for (int ink = 0; ink < 3; ++ink) EXPECT_EQ(inks[ink], std::vector<uint8_t>(kWidth / 4));
}

TEST_F(BandTest, DeviceInksGoStraightToTheirPlanes) {
  image_.input_type = 104;
  image_.pixel_offset = 1;
  Create();
  ASSERT_EQ(Start(), 0);
  const std::vector<uint8_t> full(kWidth, 255), none(kWidth);
  const uint8_t* const input[] = {none.data(), full.data(), nullptr, none.data()};
  // The filler is neither empty nor full, so a row that the engine skips can be told from one that
  // it wrote.
  std::vector<std::vector<uint8_t>> inks(4, std::vector<uint8_t>(kWidth / 8, 0x55));
  uint8_t* const output[] = {inks[0].data(), inks[1].data(), inks[2].data(), inks[3].data()};
  ConvertCall call;
  call.input_buffer = input;
  call.h_size = kWidth;
  ASSERT_EQ(OZR_CPR_Halftone(instance_, output, nullptr, call), 0);
  EXPECT_EQ(inks[0], std::vector<uint8_t>(kWidth / 8));
  EXPECT_EQ(inks[1], std::vector<uint8_t>(kWidth / 8, 0xFF));
  EXPECT_EQ(inks[2], std::vector<uint8_t>(kWidth / 8, 0x55));  // without input the row is left alone
  int32_t start, size;
  EXPECT_NE(OZR_CPR_ConvertColor(instance_, output, &start, &size, call), 0);
}

TEST_F(BandTest, PixelsWithADirectIntentTakeTheHostsInks) {
  image_.intent_offset = 1;
  // Four inks, 8 bits, 131 entries; the last one, of blue 130, is full ink 2.
  std::vector<uint8_t> colours = {4, 1, 131, 0};
  colours.resize(4 + 131 * 4);
  // Entry 130 starts at byte 4 + 520; the 1 picks its second sample.
  colours[4 + 130 * 4 + 1] = 255;
  option_.user_spec_color = colours;
  Create();
  ASSERT_EQ(Start(), 0);
  // Sixteen pixels are the first two bytes of a row. The bytes after them are halftoned from the
  // colour table as usual, which does not fill them.
  std::fill_n(intent_.begin(), 16, uint8_t{4});
  const auto inks = Halftone(0);
  EXPECT_EQ(inks[1][0] & inks[1][1], 0xFF);
  EXPECT_EQ(inks[0][0] | inks[0][1], 0);
  EXPECT_NE(inks[1][2] & inks[1][3] & inks[1][4], 0xFF);
}

TEST_F(BandTest, RefusesHostInksThatDoNotFitThePlanes) {
  image_.intent_offset = 1;
  // The blocks fail in turn for three inks against four planes, two-byte samples against one-byte
  // planes, and no entries. The second has all 8 bytes of its entry, so its length is not the
  // cause.
  for (const std::vector<uint8_t>& colours :
       {std::vector<uint8_t>{3, 1, 1, 0, 9, 9, 9}, {4, 2, 1, 0, 9, 9, 9, 9, 9, 9, 9, 9}, {4, 1, 0, 0}}) {
    option_.user_spec_color = colours;
    Create();
    EXPECT_EQ(Start(), 60006);
    OZR_CPR_DeleteInstance(instance_);
    instance_ = nullptr;
  }
}

}  // namespace
}  // namespace qxhr
