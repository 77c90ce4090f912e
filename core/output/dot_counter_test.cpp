/*
 * Checks bit counting and scaling as plain functions, then the ink amounts through a whole output.
 * InkPage switches the estimate on in the test bench's store; its tests open the output, send a
 * page and read the amounts back from that store. Without a module path the amounts come from
 * droplet sizes; with one, the calls recorded for the module show what it was told.
 */
#include "core/output/dot_counter.h"

#include <gtest/gtest.h>

#include <random>

#include "core/output/output_test_bench.h"

namespace qxhr {
namespace {

TEST(DotCounter, CountsEveryPixelOfAnyLength) {
  EXPECT_EQ(CountDots(1, std::vector<uint8_t>{0xFF}), (DotSizes{8, 0, 0}));
  // 0xE4 is 11 10 01 00 in bits, so the pixels are 3, 2, 1 and 0: one of each size, and the 0
  // isn't counted.
  EXPECT_EQ(CountDots(2, std::vector<uint8_t>{0xE4}), (DotSizes{1, 1, 1}));

  // The fixed seed gives the same bytes in every run. Lengths 0 to 39 take in the empty row and
  // those that are no multiple of 4, 8 or 16 bytes.
  std::mt19937 random(1);
  for (size_t length = 0; length < 40; ++length) {
    std::vector<uint8_t> rows(length);
    for (uint8_t& byte : rows) byte = static_cast<uint8_t>(random());
    DotSizes ones{};
    DotSizes pairs{};
    for (const uint8_t byte : rows) {
      for (int shift = 0; shift < 8; ++shift) ones[0] += byte >> shift & 1;
      for (int shift = 0; shift < 8; shift += 2)
        if (const int value = byte >> shift & 3) ++pairs[static_cast<size_t>(value) - 1];
    }
    EXPECT_EQ(CountDots(1, rows), ones);
    EXPECT_EQ(CountDots(2, rows), pairs);
  }
}

TEST(DotCounter, ScalesCountsToWhatIsPrinted) {
  const auto scaled = [](uint64_t dots, int64_t ratio, int32_t divisor, double scale) {
    DotCountAdjust adjust;
    adjust.divisor = divisor;
    adjust.scale_x = adjust.scale_y = scale;
    return ScaleDots(dots, ratio, adjust);
  };
  // 5 x 3 / 2 is 7.5, and the half is rounded up.
  EXPECT_EQ(scaled(5, 3, 2, 1), 8u);
  EXPECT_EQ(scaled(5, 2, 2, 2), 20u);
  // Dots times ratio doesn't fit 64 bits here, yet the result must not wrap.
  EXPECT_EQ(scaled(UINT64_MAX, 3, 3, 1), UINT64_MAX);
  EXPECT_EQ(scaled(5, -3, 2, 1), 0u);  // a print mode's nonsense counts nothing
}

struct InkPage : OutputTestBench {
  explicit InkPage(int bits) {
    store.SetNumber(kParamHalftoneBitsPerColor, bits);
    store.SetNumber(kParamDotCountMode, 1);
    // Setting the mode of the calculation sets the one above, too.
    store.SetNumber(kParamJobInkAmountCalcMode, 1);
  }
  std::vector<int32_t> Amounts() const { return store.Ints(kParamJobInkAmountData); }
};

TEST(InkEstimate, WeighsDotsByDropletSize) {
  struct Case {
    const char* name;
    int bits;
    uint8_t rows;
    // Four inks with one size each at one bit, three each at two; AddDroplets fails when the
    // length differs from that of the counts.
    std::vector<int64_t> droplets;
    int32_t thinning;
    int32_t amount;
  };
  // 400 lines of one byte: 3,200 dots at one bit, 1,600 of one size at two.
  const Case cases[] = {
      {"40,000,000 / 3,200 x 50", 1, 0xFF, {625000, 1, 1, 1}, 1, 20},
      {"the smallest dot takes one", 1, 0xFF, {1, 1, 1, 1}, 1, 1},
      {"no dots take none", 1, 0x00, {625000, 1, 1, 1}, 1, 0},
      {"value 1 is the third size", 2, 0x55, {0, 0, 625000, 1, 1, 1, 1, 1, 1, 1, 1, 1}, 1, 10},
      {"value 3 is the first size", 2, 0xFF, {625000, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1, 1}, 1, 10},
      {"every second pixel stands for four", 1, 0xFF, {625000, 1, 1, 1}, 2, 80},
  };
  // In the first case 3,200 dots x 625,000 are 2,000,000,000 units, or 200 tenths, which make 20.
  // A thinning of 2 counts each dot 2 x 2 times, hence 80.
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    InkPage bench(c.bits);
    bench.store.SetNumbers(kParamPrintInkDropletSize, c.droplets);
    bench.page.thinning = c.thinning;
    OutputCtrl& output = bench.Open();
    output.StartJob();
    EXPECT_EQ(bench.StartPage(), 0u);
    EXPECT_EQ(bench.SendBand(0, 400, c.rows), 0u);
    EXPECT_EQ(output.EndPage(1), 0u);
    ASSERT_EQ(bench.Amounts().size(), 4u);
    EXPECT_EQ(bench.Amounts()[0], c.amount);
  }
}

// The module is told an ink order of its own, else the printer's; every ink's dots must arrive under their
// own name.
TEST(InkEstimate, HandsTheModuleEachInksOwnDots) {
  // 16 lines of one full byte are 128 dots of ink 203. In the job's order that ink is first, so
  // the first record holds 128. kParamHalftoneOutInksetAll doesn't change the module's order:
  // there 203 stays last and the first record is 0.
  const struct {
    int32_t order;  // parameter
    int64_t first_dots;
    std::vector<int32_t> amounts;
  } kCases[] = {{kParamJobInkOrder, 128, {100, 0, 0, 0}}, {kParamHalftoneOutInksetAll, 0, {0, 0, 0, 100}}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.order);
    InkPage bench(1);
    bench.store.SetNumbers(c.order, std::vector<int64_t>{203, 202, 201, 200});
    bench.store.SetText(kParamInkModule, bench.ink().path());
    bench.store.SetText(kParamInkResource, bench.folder().settings());
    OutputCtrl& output = bench.Open();
    EXPECT_EQ(bench.open_result, 0u);
    EXPECT_EQ(output.StartJob(), 0u);
    bench.inks = {203};  // the page prints with one ink
    bench.planes = {0};
    EXPECT_EQ(bench.StartPage(), 0u);
    EXPECT_EQ(bench.SendBand(0, 16, 0xFF), 0u);
    EXPECT_EQ(output.EndPage(1), 0u);
    const auto calls = bench.ink().Calls();
    const auto counts = std::find_if(calls.begin(), calls.end(), [](const StandInCall& call) {
      return std::string(call.function) == "VlAddDotCount";
    });
    ASSERT_NE(counts, calls.end());
    // The module gets a record for each of the four inks in its order, though the page prints with
    // one.
    EXPECT_EQ(counts->values[0], 4);
    EXPECT_EQ(counts->values[1], c.first_dots);

    EXPECT_EQ(output.EndJob(), 0u);
    EXPECT_EQ(bench.Amounts(), c.amounts);

    // The next job starts anew, even when the host switched the estimate off before this one ended.
    EXPECT_EQ(output.StartJob(), 0u);
    bench.store.SetNumber(kParamJobInkAmountCalcMode, 0);
    EXPECT_EQ(output.EndJob(), 0u);
    bench.store.SetNumber(kParamJobInkAmountCalcMode, 1);
    EXPECT_EQ(output.StartJob(), 0u);
    EXPECT_EQ(bench.ink().Functions().back(), "VlStartJob");
    EXPECT_EQ(output.Terminate(), 0u);
    EXPECT_EQ(bench.ink().Functions().back(), "VlDeleteInstance");
  }
}

// Hosts read the amounts in the ink order of the print mode that is chosen by then.
TEST(InkEstimate, GoesByThePrintModeAtTheJobsEnd) {
  InkPage bench(1);
  bench.store.SetText(kParamInkModule, bench.ink().path());
  bench.store.SetText(kParamInkResource, bench.folder().settings());
  OutputCtrl& output = bench.Open();
  output.StartJob();
  EXPECT_EQ(bench.StartPage(), 0u);
  EXPECT_EQ(output.EndPage(1), 0u);
  bench.store.SetNumbers(kParamJobInkOrder, std::vector<int64_t>{203, 202, 201, 200, 204});
  // With the earlier calls dropped, the first one recorded comes from EndJob, which must tell the
  // order before it ends the module's job.
  bench.ink().Clear();
  EXPECT_EQ(output.EndJob(), 0u);
  EXPECT_EQ(bench.Amounts().size(), 5u);
  const StandInCall told = bench.ink().Calls().at(0);
  EXPECT_EQ(told.values[0], VLIDS32_VL_INK_ORDER);
  EXPECT_EQ(told.values[2], 203);
}

}  // namespace
}  // namespace qxhr
