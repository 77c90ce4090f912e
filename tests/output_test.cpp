// The same page by every way out of the engine, and what it says of the ink.
#include <gtest/gtest.h>

#include "tests/sample_host.h"

namespace qxhr {
namespace {

Image Picture() {
  return Image(333, 250, 3,
               [](int x, int y, int i) { return y % 50 < 10 ? 255 : (x * (i + 1) + y * 3) / 4; });
}

TEST(Output, HalftonedRowsEqualThePrintedPage) {
  for (const SampleMode& mode : {SampleMode{}, kMixedInkLists}) {
    SCOPED_TRACE(mode.number());
    const PrintedPage page = SampleHost({.mode = mode, .threads = 2}).Print(Picture());
    SampleHost rows({.mode = mode, .threads = 2, .spool_type = QXHR_SPOOL_HALFTONE});
    rows.Print(Picture());
    ASSERT_EQ(rows.rows.size(), 4u);
    for (const auto& [ink, lines] : rows.rows) {
      ASSERT_EQ(lines.size(), 250u);
      for (size_t y = 0; y < lines.size(); ++y)
        ASSERT_EQ(page.Line(kSampleColours[static_cast<size_t>(ink - kSampleBlack)], static_cast<int>(y),
                            static_cast<int>(lines[y].size()), mode.bits),
                  lines[y])
            << "ink " << ink << ", line " << y;
    }
  }
}

TEST(Output, PixelsOfThreeAndFourBytesPrintAlike) {
  Image wide(333, 250, 4, [picture = Picture()](int x, int y, int i) mutable {
    return i == 3 ? 0 : picture.Line(y)[x * 3 + i];
  });
  wide.data_type = QXHR_DATA_RGB;
  for (const SampleMode& mode : {SampleMode{}, kMixedInkLists}) {
    SampleHost three({.mode = mode}), four({.mode = mode});
    three.Print(Picture());
    four.Print(wide);
    EXPECT_TRUE(three.commands == four.commands) << "mode " << mode.number();
  }
}

TEST(Output, RingBufferAndStagesChangeNoByte) {
  SampleHost plain({.mode = kMixedInkLists});
  plain.Print(Picture());
  for (const HostSetup& setup :
       {HostSetup{.mode = kMixedInkLists, .ring_megabytes = 1},
        HostSetup{.mode = kMixedInkLists, .spool_type = QXHR_SPOOL_STAGED},
        HostSetup{.mode = kMixedInkLists, .ring_megabytes = 2, .spool_type = QXHR_SPOOL_STAGED}}) {
    SampleHost host(setup);
    host.Print(Picture());
    EXPECT_TRUE(host.commands == plain.commands) << setup.ring_megabytes << " MB, type " << setup.spool_type;
  }
}

TEST(Output, InkEstimateFitsTheDotsOnThePaper) {
  for (const SampleMode& mode : {SampleMode{}, SampleMode{SampleMode::kDiffusion, 2, 0}, kMixedInkLists}) {
    SCOPED_TRACE(mode.number());
    SampleHost host({.mode = mode, .threads = 2});
    host.Set(SampleHost::kEstimateInk, 1);
    const PrintedPage page = host.Print(Picture());
    const std::vector<int32_t> inks = host.Get(SampleHost::kInkOrder),
                               amounts = host.Get(SampleHost::kInkAmounts);
    ASSERT_EQ(inks.size(), 4u);
    ASSERT_EQ(amounts.size(), 4u);
    for (size_t i = 0; i < inks.size(); ++i) {
      const uint8_t colour = kSampleColours[static_cast<size_t>(inks[i] - kSampleBlack)];
      double picolitres = 0;  // 12 for the largest dot
      for (int32_t y = 0; y < page.height(); ++y)
        for (int32_t x = 0; x < page.width(); ++x)
          picolitres += 12.0 * page.Dot(colour, x, y) / ((1 << mode.bits) - 1);
      EXPECT_GT(amounts[i], 0);
      EXPECT_NEAR(amounts[i], picolitres / 1e4, 1) << "ink " << inks[i];  // hundredths of a microlitre
    }
  }
}

}  // namespace
}  // namespace qxhr
