// The same page by every way out of the engine, and what it says of the ink.
#include <gtest/gtest.h>

#include "nozzlemap/resource_maker.h"
#include "qxhr/params.h"
#include "tests/sample_host.h"

namespace qxhr {
namespace {

// The first 10 of every 50 lines are white, so blank stretches lie between the printed ones. A
// width of 333 dots ends within a byte at one bit a dot: 41 bytes and 5 dots.
Image Picture() {
  return Image(333, 250, 3,
               [](int x, int y, int i) { return y % 50 < 10 ? 255 : (x * (i + 1) + y * 3) / 4; });
}

// One host prints commands, from which the paper is read back; the other gets the halftoned rows
// by ink. Both must hold the same dots.
TEST(Output, HalftonedRowsEqualThePrintedPage) {
  for (const SampleMode& mode : {SampleMode{}, kMixedInkLists}) {
    SCOPED_TRACE(mode.number());
    const PrintedPage page = SampleHost({.mode = mode, .threads = 2}).Print(Picture());
    SampleHost rows({.mode = mode, .threads = 2, .spool_type = QXHR_SPOOL_HALFTONE});
    rows.Print(Picture());
    // Blank lines count too: each of the four inks has to deliver all 250 lines. The page's line
    // is read to the length of the host's row, so the bytes at its end are compared as well.
    ASSERT_EQ(rows.rows.size(), 4u);
    for (const auto& [ink, lines] : rows.rows) {
      ASSERT_EQ(lines.size(), 250u);
      for (size_t y = 0; y < lines.size(); ++y)
        ASSERT_EQ(
            page.Line(SampleLetter(ink), static_cast<int>(y), static_cast<int>(lines[y].size()), mode.bits),
            lines[y])
            << "ink " << ink << ", line " << y;
    }
  }
}

TEST(Output, PixelsOfThreeAndFourBytesPrintAlike) {
  Image wide(333, 250, 4, [picture = Picture()](int x, int y, int i) mutable {
    return i == 3 ? 0 : picture.Line(y)[x * 3 + i];
  });
  // Marks the pixels as RGB, so that the fourth byte is only filling and its 0 must have no effect
  // on the inks.
  wide.data_type = QXHR_DATA_RGB;
  for (const SampleMode& mode : {SampleMode{}, kMixedInkLists}) {
    SampleHost three({.mode = mode}), four({.mode = mode});
    three.Print(Picture());
    four.Print(wide);
    EXPECT_TRUE(three.commands == four.commands) << "mode " << mode.number();
  }
}

// The ring buffer and the staged spool type change how the bytes reach the host, not what they
// are, so a plain run serves as the measure for all three setups.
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
      const uint8_t colour = SampleLetter(inks[i]);
      // Dots of several bits count in proportion to their value: at 2 bits the values 1, 2 and 3
      // stand for 4, 8 and 12 picolitres, at 1 bit each dot counts 12.
      double picolitres = 0;  // 12 for the largest dot
      for (int32_t y = 0; y < page.height(); ++y)
        for (int32_t x = 0; x < page.width(); ++x)
          picolitres += 12.0 * page.Dot(colour, x, y) / ((1 << mode.bits) - 1);
      EXPECT_GT(amounts[i], 0);
      // 10,000 picolitres make one unit of the estimate: 2,500 of the largest dots are 30,000
      // picolitres, so 3 units. The estimate may be off by one unit, which leaves room for
      // rounding.
      EXPECT_NEAR(amounts[i], picolitres / 1e4, 1) << "ink " << inks[i];  // hundredths of a microlitre
    }
  }
}

// Two pictures, an output group for each. A printer that takes every ink a second time prints one over the
// other; others print them as one group or not at all.
TEST(Output, GroupsPrintOneOverTheOtherOrAreRefused) {
  constexpr int32_t kWidth = 100, kHeight = 70;
  constexpr uint8_t kSecondTime = 0x80;
  std::vector<NmInkModel> inks;
  // Lists eight inks: 0 to 3 with their plain letters, then the same four with the bit 0x80 set in
  // both number and letter, so ink 1 comes again as 0x81.
  for (const uint8_t layer : {uint8_t{0}, kSecondTime})
    for (uint8_t i = 0; i < 4; ++i)
      inks.push_back({uint8_t(i | layer), uint8_t(kSampleInks[i].letter | layer), 0});
  WriteNozzleContainer(SampleFolder() + "layers.tdf",
                       {{kSimpleTransformItem, SimpleTransformItem(16, 3, inks)}});
  // The two pictures overlap in some places and stand alone in others, so a lost or swapped group
  // shows. At (10, 9) both are black, at (10, 14) only the stripes, at (0, 7) only the lines.
  Image stripes(kWidth, kHeight, 3, [](int x, int y, int) { return x / 9 % 2 && y > 8 ? 0 : 255; }),
      lines(kWidth, kHeight, 3, [](int x, int y, int) { return x < 80 && y / 7 % 2 ? 0 : 255; });

  struct Case {
    const char* name;
    int32_t interleaved, heads, merged;
    uint32_t result;
  };
  // Two groups printed apart are refused with several heads or with interleaving. Once merged they
  // are one group, and interleaving is accepted.
  for (const Case& c : {Case{"one head", 0, 0, 0, QXHR_OK}, Case{"merged", 0, 0, 1, QXHR_OK},
                        Case{"merged, interleaving", 1, 0, 1, QXHR_OK},
                        Case{"several heads", 0, 2, 0, QXHR_ERR_PARAM_OUTRANGE},
                        Case{"interleaving", 1, 0, 0, QXHR_ERR_PARAM_OUTRANGE}}) {
    SCOPED_TRACE(c.name);
    PrintModeFile modes = SamplePrintModes();
    modes.Define(IntParam(kParamOutGroupCount, 2));
    modes.Define(IntParam(kParamMergeOutputGroups, c.merged));
    modes.Define(IntParam(kParamHeadCount, c.heads));
    WriteWholeFile(SampleFolder() + "groups.pmi", modes.Image());
    SampleHost host(
        {.mode = {SampleMode::kScreening, 1, c.interleaved},
         .threads = 2,
         .settings = {
             {"PM", "./groups.pmi"}, {"MR", c.merged ? "./nozzles.tdf" : "./layers.tdf"}, {"OR", "./log"}}});

    int32_t rgb = QXHR_CH_RGB, all = QXHR_INKS_ALL, conversions[] = {0, 1};
    // Each group takes all inks from one conversion, 0 or 1, and each conversion in info belongs
    // to one of the two images.
    OUTGROUP groups[] = {{1, &all, 1, &conversions[0]}, {1, &all, 1, &conversions[1]}};
    BASE_INFO base{};
    base.paper_size_id = 1;
    base.out_group_info_num = 2;
    base.p_out_group_info = groups;
    IMAGE_INFO image{kSampleResolution, kSampleResolution, kWidth, kHeight, QXHR_DATA_RGB, 1, &rgb, 3};
    IMAGE_INFO images[] = {image, image};
    CONV_INFO info[] = {{0, 1, &all, kSampleFromRgb, 0, nullptr}, {1, 1, &all, kSampleFromRgb, 0, nullptr}};
    host.Must(QXHR_StartJob(host.instance));
    // Taken after the job's start, so that what a refused page sends can be told from what the job
    // itself had sent before.
    const size_t sent = host.commands.size();
    ASSERT_EQ(QXHR_StartPage(host.instance, &base, 2, images, 2, info), c.result) << host.ErrorText();
    if (c.result) {
      EXPECT_NE(host.ErrorText(), "");
      EXPECT_EQ(host.commands.size(), sent);
      continue;
    }
    AREA_INFO area{{0, 0, kWidth, kHeight}, {-1, -1, -1, -1}};
    // Both bands cover the same area, one for each image in the order given at the page start.
    BANDBMP_INFO bands[] = {{stripes.Line(0), 3 * kWidth, 0}, {lines.Line(0), 3 * kWidth, 0}};
    host.Must(QXHR_BandOut(host.instance, 1, &area, 2, bands));
    host.Must(QXHR_EndPage(host.instance, 1));

    const PrintedPage page = host.Paper();
    EXPECT_EQ(page.doubled(), 0);
    for (int32_t y = 0; y < kHeight; ++y) {
      for (int32_t x = 0; x < kWidth; ++x) {
        const bool first = stripes.Line(y)[3 * x] == 0, last = lines.Line(y)[3 * x] == 0;
        // Unmerged, the second picture takes the plain black and the first one the black with
        // 0x80. Merged, both land in the plain black and the other stays empty. So the dot at (10,
        // 14), black in the stripes alone, is on 'K' if merged and on 'K' | 0x80 if not.
        ASSERT_EQ(page.Dot('K', x, y) != 0, last || (c.merged && first)) << x << ", " << y;
        ASSERT_EQ(page.Dot('K' | kSecondTime, x, y) != 0, first && !c.merged) << x << ", " << y;
      }
    }
  }
}

}  // namespace
}  // namespace qxhr
