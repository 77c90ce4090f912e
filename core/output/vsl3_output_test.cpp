/*
 * Checks Vsl3PageOutput through the calls that reach a fake host: how lines are gathered into
 * blocks, the bytes of the commands, the place of pages on a banner, and what follows a refusal.
 * Printer sets up the parameters and makes bands, and its Page turns the recorded calls into short
 * text. Taken empties the record, so each look shows what came since the last one.
 */
#include "core/output/vsl3_output.h"

#include <gtest/gtest.h>

#include "core/output/line_compressor.h"
#include "core/output/output_test_bench.h"

namespace qxhr {
namespace {

uint32_t BigEndian(const std::string& bytes, size_t at) {
  uint32_t value = 0;
  // Through uint8_t, as a char may be negative and would set the upper bits.
  for (size_t i = 0; i < 4; ++i) value = value << 8 | static_cast<uint8_t>(bytes[at + i]);
  return value;
}

// A printer on whose paper only pixels of 4 bytes arrive.
struct Printer : OutputTestBench {
  // Width and height have a different value in each byte and the template is filled with 0xEE, so
  // a field in the wrong place or byte order shows. The left margin is left out, so its default
  // applies.
  Printer()
      : OutputTestBench({IntParam(kParamPrintableWidth, 0), IntParam(kParamPrintableHeight, 0),
                         IntParam(kParamRightMargin, 10), IntParam(kParamBottomMargin, 20),
                         IntParam(kParamTopMargin, 5), IntParam(kParamPrintWidth, 0x01020304),
                         IntParam(kParamPrintHeight, 0x05060708),
                         BytesParam(kParamPageTemplate1, std::vector<uint8_t>(16, 0xEE)),
                         BytesParam(kParamPageTemplate2, {9}), BytesParam(kParamPageCommand1),
                         BytesParam(kParamPageCommand2)}) {
    store.SetNumber(kParamPaperWidth, 1000);
    store.SetNumber(kParamPaperHeight, 2000);
  }
  Vsl3PageOutput& Open() { return static_cast<Vsl3PageOutput&>(OutputTestBench::Open(QXHR_SPOOL_VSL3)); }

  RasterBand Band(int32_t top, int32_t lines, int32_t width = 64) {
    // Room for 1000 lines of 64 pixels. The size is the same at each call, so the buffer stays
    // where it is and earlier bands remain valid.
    pixels.resize(size_t{4} * 64 * 1000);
    const size_t stride = size_t{4} * static_cast<size_t>(width);
    return {{kRasterRgb, width, lines, stride, pixels.data() + stride * static_cast<size_t>(top)},
            false,
            720,
            0,
            top};
  }

  // Printer commands by their text; raster blocks by first line and number of lines, with the bytes of the
  // host's calls between them.
  std::string Page() {
    std::string text;
    for (const Block& block : Taken()) {
      if (block.bytes.starts_with("c")) text += block.bytes + " ";
      if (block.bytes.starts_with("\x1bo"))
        text += std::to_string(BigEndian(block.bytes, 24)) + "+" +
                std::to_string(BigEndian(block.bytes, 36)) + " ";
    }
    return text;
  }

  std::vector<uint8_t> pixels;
};

// With small bands the third makes 90 lines, of which 64 go out; the other 26 and the last 10
// follow at the page's end. After a gap the ten waiting lines can't be continued, so they go out
// as a short block.
TEST(Vsl3Output, FillsBlocksOfAsManyLinesAsThereAre) {
  const struct {
    const char* name;
    std::vector<std::pair<int32_t, int32_t>> bands;  // top, lines
    const char* during;
    const char* at_end;
  } kCases[] = {
      {"small bands", {{0, 30}, {30, 30}, {60, 30}, {90, 10}}, "0+64 ", "64+36 "},
      {"a large one", {{0, 130}}, "0+64 64+64 ", "128+2 "},
      {"the rest goes with the next", {{0, 70}, {70, 200}}, "0+64 64+64 128+64 192+64 ", "256+14 "},
      {"a gap", {{0, 10}, {20, 10}}, "0+10 ", "20+10 "},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    Printer printer;
    Vsl3PageOutput& output = printer.Open();
    output.StartJob();
    printer.StartPage();
    printer.Taken();
    for (const auto& [top, lines] : c.bands)
      EXPECT_EQ(output.OutputRasterBand(printer.Band(top, lines), top + lines), 0u);
    EXPECT_EQ(printer.Page(), c.during);
    output.EndPage(1);
    EXPECT_EQ(printer.Page(), std::string(c.at_end) + "c7 c8 ");
  }
}

// The three bands lie directly below each other. The second is narrower, the third starts one
// pixel further right, and either change sends the lines that wait.
TEST(Vsl3Output, LinesThatDifferDoNotShareABlock) {
  Printer printer;
  Vsl3PageOutput& output = printer.Open();
  output.StartJob();
  printer.StartPage();
  printer.Taken();
  RasterBand band = printer.Band(0, 8);
  output.OutputRasterBand(band, 8);
  output.OutputRasterBand(printer.Band(8, 8, 32), 16);
  band = printer.Band(16, 8, 32);
  band.left = 1;
  output.OutputRasterBand(band, 24);
  output.EndPage(1);
  EXPECT_EQ(printer.Page(), "0+8 8+8 16+8 c7 c8 ");
}

// Every block: its head, "proc", a head and data for each group of 8 lines, and an empty last one.
TEST(Vsl3Output, SendsWholeCommands) {
  Printer printer;
  Vsl3PageOutput& output = printer.Open();
  output.StartJob();
  printer.StartPage();
  printer.Taken();
  output.OutputRasterBand(printer.Band(3, 20), 23);
  output.EndPage(1);
  const std::vector<OutputTestBench::Block> blocks = printer.Taken();
  // 20 lines make groups of 8, 8 and 4: two calls open the block, each group takes two, one ends
  // it, and c7 and c8 follow.
  ASSERT_EQ(blocks.size(), 2u + 2 * 3 + 1 + 2);
  using namespace std::string_literals;
  // The s suffix keeps the zero bytes, at which a plain literal would end. 0x2d0 is the resolution
  // of 720, 0x40 the width and 0x14 the number of lines.
  EXPECT_EQ(
      blocks[0].bytes,
      "\x1bo\0\x2cmkim#:\0\0D:\x02\xd0X:\0\0\0\0Y:\0\0\0\x03W:\0\0\0\x40H:\0\0\0\x14L:\x01I:\0J:\0\0\0\x03"s);
  EXPECT_EQ(blocks[1].bytes, "\x1bp\0\0proc"s);
  for (size_t group = 0; group < 3; ++group) {
    const std::string& head = blocks[2 + 2 * group].bytes;
    EXPECT_EQ(head.substr(0, 18), "\x1b\x64\0\x0e\x64snd#:\0\0S:\0\0+:"s);
    EXPECT_EQ(BigEndian(head, 18), blocks[3 + 2 * group].bytes.size());
  }
  EXPECT_EQ(blocks[8].bytes, "\x1b\x64\0\x0e\x64snd#:\0\0S:\0\x01+:\0\0\0\0"s);
}

TEST(Vsl3Output, PagesOnABannerGoOnBelowTheLastOne) {
  Printer printer;
  Vsl3PageOutput& output = printer.Open();
  const auto print = [&](int32_t paper_mode, int32_t dpi) {
    printer.store.SetNumber(kParamBannerMode, paper_mode);
    printer.page.images[0].image_res_y = dpi;
    EXPECT_EQ(printer.StartPage(), 0u);
    output.OutputRasterBand(printer.Band(0, 10), 33);  // 33 lines, of which ten were left by the clip
    EXPECT_EQ(output.EndPage(1), 0u);
    return printer.Page();
  };
  output.StartJob();
  printer.Taken();
  EXPECT_EQ(print(kBanner, 720), "c3 c4 0+10 ");
  EXPECT_EQ(print(kBanner, 720), "33+10 ");
  EXPECT_EQ(print(kBanner, 360), "33+10 ");
  EXPECT_EQ(print(kCutPaper, 360), "c7 c8 c4 0+10 c7 c8 ");
  EXPECT_EQ(print(kBanner, 360), "0+10 ");
  output.EndJob();
  output.StartJob();
  printer.Taken();
  EXPECT_EQ(print(kBanner, 360), "c3 c4 0+10 ");
}

// A sheet that the host refuses leaves the banner as it was, unless it has taken the banner's end.
TEST(Vsl3Output, ABannerGoesOnBehindARefusedSheet) {
  const std::pair<const char*, const char*> kCases[] = {
      {"c7", "10+10 "}, {"c8", "c8 0+10 "}, {"c4", "0+10 "}};
  for (const auto& [refused, next_page] : kCases) {
    SCOPED_TRACE(refused);
    Printer printer;
    Vsl3PageOutput& output = printer.Open();
    printer.store.SetNumber(kParamBannerMode, kBanner);
    output.StartJob();
    for (const int32_t page : {0, 1}) {
      EXPECT_EQ(printer.StartPage(), 0u);
      EXPECT_EQ(output.OutputRasterBand(printer.Band(0, 10), 10), 0u);
      EXPECT_EQ(output.EndPage(1), 0u);
      if (page == 1) break;
      printer.refuse = refused;
      printer.store.SetNumber(kParamBannerMode, kCutPaper);
      EXPECT_EQ(printer.StartPage(), static_cast<Result>(QXHR_ERR_OUTPUT));
      printer.store.SetNumber(kParamBannerMode, kBanner);
      printer.refuse.clear();
      printer.Taken();
    }
    EXPECT_EQ(printer.Page(), next_page);
  }
}

TEST(Vsl3Output, TellsThePrinterThePagesSize) {
  Printer printer;
  printer.Open().StartJob();
  EXPECT_EQ(printer.StartPage(), 0u);
  EXPECT_EQ(printer.store.Int(kParamPrintableWidth), 1000 - 10 - 71);  // no left margin: 71
  EXPECT_EQ(printer.store.Int(kParamPrintableHeight), 2000 - 20 - 5);
  // 720 is 0x02D0; the 0xEE bytes between the fields stay as the template has them.
  EXPECT_EQ(printer.store.Ints(kParamPageCommand1),
            (std::vector<int32_t>{0xEE, 0xEE, 0x02, 0xD0, 0xEE, 0xEE, 1, 2, 3, 4, 0xEE, 0xEE, 5, 6, 7, 8}));
  EXPECT_EQ(printer.store.Ints(kParamPageCommand2), std::vector<int32_t>{9});

  // Without a height both commands are emptied, but the page still starts.
  printer.store.SetNumber(kParamPrintHeight, 0);
  EXPECT_EQ(printer.StartPage(), 0u);
  EXPECT_TRUE(printer.store.Ints(kParamPageCommand1).empty());

  OutputTestBench without_margins;
  without_margins.Open(QXHR_SPOOL_VSL3).StartJob();
  EXPECT_EQ(without_margins.StartPage(), static_cast<Result>(QXHR_ERR_INTERNAL));
}

// The printer would print it once more.
TEST(Vsl3Output, SendsNoBlockAgainThatTheHostRefused) {
  // The block's head, or the head of a group in it. The ten lines wait until EndPage, so the
  // refusal is met there.
  for (const char* refused : {"\x1bo", "\x1b\x64"}) {
    Printer printer;
    Vsl3PageOutput& output = printer.Open();
    output.StartJob();
    printer.StartPage();
    output.OutputRasterBand(printer.Band(0, 10), 10);
    printer.Taken();
    printer.refuse = refused;
    EXPECT_EQ(output.EndPage(1), static_cast<Result>(QXHR_ERR_OUTPUT));
    printer.refuse.clear();
    printer.Taken();
    // The refused lines are no longer kept, so this call sends just c7 and c8.
    EXPECT_EQ(output.EndPage(1), 0u);
    EXPECT_EQ(printer.Page(), "c7 c8 ");
  }
}

}  // namespace
}  // namespace qxhr
