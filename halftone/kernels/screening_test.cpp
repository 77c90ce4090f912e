// Screening: hand-worked dots, the edges of a span, and the byte form against the plain kernels.
#include "halftone/kernels/screening.h"

#include <gtest/gtest.h>

#include "halftone/kernels/halftoning_fixture.h"

namespace qxhr {
namespace {

TEST(Screening, PrintsADotWhereTheLevelLiesAboveTheTile) {
  std::mt19937 random(5);
  // 65536 rows serve both sample sizes. Every input value has the same level, so the tile alone
  // decides the dots.
  std::vector<int32_t> levels(65536, 2040);
  const std::vector<uint8_t> row8(16, 7);
  const std::vector<uint16_t> row16(16, 7);
  for (const int32_t bias : {0, 8192})
    for (const int32_t sample_size : {1, 2}) {
      SCOPED_TRACE(testing::Message() << "bias " << bias << ", " << sample_size << " bytes a sample");
      const TestTile tile(16, 16, 0, 0, bias, MixedThresholds(random));
      ScreenPlane plane;
      plane.Set(FindScreenKernel(ScreenTableNoSkip, 1), sample_size, {levels.data(), levels.data()},
                &tile.get(), {});
      const void* row = sample_size == 1 ? static_cast<const void*>(row8.data()) : row16.data();
      int dots = 0;
      for (int32_t line = 0; line < 16; ++line) {
        uint8_t out[2];
        plane.Halftone(out, row, nullptr, 0, 16, line);
        dots += __builtin_popcount(out[0]) + __builtin_popcount(out[1]);
      }
      // The 16 lines of 16 pixels meet each of the 256 tile entries once, so half of the
      // thresholds have to lie below 2040.
      EXPECT_EQ(dots, 128);
    }
}

// A fast form of other dots must not take its place.
TEST(Screening, RunsTheKernelThatItsRowNames) {
  // This row has no byte form, so Set has to leave fast_ null and Halftone has to call the lambda.
  const ScreenKernelRow row = {1, [](const ScreenCall& call) { *call.out = 0x5A; }, nullptr, nullptr};
  const TestTile tile(4, 1, 0, 0, 0, {100, 100, 100, 100});
  // Levels of 0 make no dots against thresholds of 100: real screening would give 0, not 0x5A.
  const std::vector<int32_t> levels(256, 0);
  const std::vector<uint8_t> pixels(8, 1);
  ScreenPlane plane;
  plane.Set(&row, 1, {levels.data(), levels.data()}, &tile.get(), {});
  uint8_t out = 0;
  plane.Halftone(&out, pixels.data(), nullptr, 0, 8, 0);
  EXPECT_EQ(out, 0x5A);
}

TEST(Screening, KeepsTheCodesBeforeASpanAndClearsThoseBehind) {
  // Bits, span and the two expected bytes, from a start of 0xAA. For one bit and 6 pixels from 5,
  // byte 0 keeps 10101 and gets 111, while byte 1 gets 111 and has its other five bits cleared. A
  // count of 0 changes nothing.
  struct Case {
    int32_t bits, first, count;
    std::vector<uint8_t> out;
  };
  // Every pixel of the span gets its largest dot.
  const Case cases[] = {
      {1, 3, 2, {0b10111000, 0xAA}},          {1, 0, 8, {0xFF, 0xAA}}, {1, 5, 6, {0b10101111, 0b11100000}},
      {2, 1, 2, {0b10111100, 0xAA}},          {2, 4, 4, {0xAA, 0xFF}}, {2, 3, 0, {0xAA, 0xAA}},
      {0x22, 2, 3, {0b10101111, 0b11000000}},
  };
  const TestTile tile(4, 1, 0, 0, 8192, {100, 100, 100, 100});
  std::vector<int32_t> levels(768, 4080);
  std::fill_n(levels.begin(), 3, 0);
  // The spans end at pixel 11 at the latest, but the kernels work on whole bytes, which takes 16
  // samples at one bit.
  const std::vector<uint8_t> row(16, 200);
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << c.bits << " bits, " << c.count << " pixels from " << c.first);
    ScreenPlane plane;
    plane.Set(FindScreenKernel(ScreenTable, c.bits), 1, {levels.data(), levels.data()}, &tile.get(), {});
    std::vector<uint8_t> out(2, 0xAA);
    plane.Halftone(out.data(), row.data(), nullptr, c.first, c.count, 0);
    EXPECT_EQ(out, c.out);
  }
}

TEST(Screening, BlankGroupStaysBlankUnlessTheJobIsGrey) {
  const TestTile tile(4, 1, 0, 0, 8192, {100, 100, 100, 100});
  // No input value is without a dot, so a ByteTile would have no value to hold and the plain
  // kernels must run.
  const std::vector<int32_t> levels(256, 4080);  // even for input 0
  // Skipping goes by groups of four: the first group is blank, while the 1 at the end makes its
  // three blank neighbours print too, hence 0x0F.
  const std::vector<uint8_t> row = {0, 0, 0, 0, 0, 0, 0, 1};
  using Case = std::pair<const ScreenKernelRow*, int>;
  for (const auto& [table, dots] : {Case{ScreenTable, 0x0F}, Case{ScreenTableNoSkip, 0xFF}}) {
    ScreenPlane plane;
    plane.Set(FindScreenKernel(table, 1), 1, {levels.data(), levels.data()}, &tile.get(), {});
    uint8_t out = 0;
    plane.Halftone(&out, row.data(), nullptr, 0, 8, 0);
    EXPECT_EQ(out, dots);
  }
}

TEST(Screening, ByteFormEqualsThePlainKernels) {
  std::mt19937 random(9);
  const auto below = [&](int limit) { return static_cast<int32_t>(random() % limit); };
  for (int i = 0; i < 400; ++i) {
    const int32_t bits = 1 + below(2), sizes = bits == 1 ? 1 : 3;
    const int32_t width = 4 + below(40), height = 1 + below(9);
    std::vector<int32_t> thresholds(width * height), levels[2];
    for (int32_t& threshold : thresholds) threshold = below(4080);
    const TestTile tile(width, height, below(width), below(height), 8192 * below(2), thresholds);
    for (auto& table : levels) {
      table.resize(256 * sizes);
      // Row 0 stays 0 and later rows never fall, so that one input value can mark where the dots
      // begin.
      for (int32_t v = 1; v < 256; ++v)
        for (int32_t size = 0; size < sizes; ++size)
          table[v * sizes + size] = std::min(4080, table[(v - 1) * sizes + size] + below(40));
    }
    const int32_t first = below(40), count = below(700), line = below(1000);
    // Eight spare samples, since a one-bit kernel may read up to 7 behind the span.
    std::vector<uint8_t> row(first + count + 8), intents(row.size());
    // With a third of zeros about one group in 80 is wholly blank, so the skip of the plain kernel
    // is compared as well.
    for (uint8_t& value : row) value = below(3) == 0 ? 0 : static_cast<uint8_t>(random());
    for (uint8_t& intent : intents) intent = static_cast<uint8_t>(random());

    const ScreenKernelRow* kernel = FindScreenKernel(ScreenTable, bits);
    // Sized for two bits a pixel. The equal fill lets the comparison also catch writes outside the
    // span.
    std::vector<uint8_t> fast(row.size() / 4 + 1, 0x5A), plain = fast;
    const void* intent_row = below(2) ? intents.data() : nullptr;
    const DitherOffset offset = {below(50), below(50)};
    ScreenPlane plane;
    plane.Set(kernel, 1, {levels[0].data(), levels[1].data()}, &tile.get(), offset);
    plane.Halftone(fast.data(), row.data(), intent_row, first, count, line);
    // Called directly, past the choice that Set made.
    kernel->kernel8({plain.data(),
                     row.data(),
                     intent_row,
                     {levels[0].data(), levels[1].data()},
                     &tile.get(),
                     offset,
                     first,
                     count,
                     line});
    ASSERT_EQ(fast, plain) << "call " << i << ", " << bits << " bits, " << count << " pixels from " << first;
  }
}

}  // namespace
}  // namespace qxhr
