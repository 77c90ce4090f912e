// Rows through the output and the real nozzle-mapping module onto paper: every dot where it belongs, with one
// head and with several, however the page is cut into bands and whatever lines the host leaves out.
#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "core/output/output_test_bench.h"
#include "core/output/pass_reorder.h"
#include "examples/printed_page/printed_page.h"
#include "nozzlemap/resource_maker.h"

namespace qxhr {
namespace {

constexpr int32_t kLines = 400;
// 64 pixels at 1 bit or 32 at 2 bits.
constexpr int32_t kRowBytes = 8;
constexpr uint8_t kColour = 0x4B;
constexpr int32_t kInterleavingItem = 256;
using Rows = std::vector<uint8_t>;  // kLines of them
using Bands = std::vector<std::pair<int32_t, int32_t>>;

// Everything but kParamNozzleMapForm starts at 0; a test that needs another value sets it in the
// store before Open.
std::vector<ParamIDInfo> ModuleParams() {
  std::vector<ParamIDInfo> params = {IntParam(kParamNozzleMapForm, 1)};
  for (const int32_t id :
       {kParamTopMargin, kParamBottomMargin, kParamPrintBidirectional, kParamNozzleMapEngine, kParamDotRatioX,
        kParamDotRatioY, kParamUnidirectional, kParamCommandZero, kParamCommandByte, kParamCommandUnitPage,
        kParamCommandUnitX, kParamCommandUnitY, kParamCommandTop, kParamCommandBottom,
        kParamCommandPaperWidth, kParamCommandPaperHeight, kParamCommandPageLength, kParamBaseResolution})
    params.push_back(IntParam(id, 0));
  return params;
}

// Output bench with the real module and a resource file that has two items for the same colour.
// The constructor only fills the store and leaves Open to Print or to the test, so parameters and
// page can still be changed in between.
struct PaperBench : OutputTestBench {
  PaperBench() : OutputTestBench(ModuleParams()) {
    const std::string resource = folder().path() + "heads.nmr";
    WriteNozzleContainer(resource, {{kSimpleTransformItem, SimpleTransformItem(16, 0, {{0, kColour, 0}})},
                                    {kInterleavingItem, InterleavedModel({{0, kColour, 0}}, 5, 3).Item()}});
    store.SetText(kParamNozzleMapResource, resource);
    // The module's file name carries the pointer width: 8-byte pointers give QXHR64_NM39.so.
    store.SetText(kParamNozzleMapModule,
                  QXHR_LIB_DIR "/QXHR" + std::to_string(sizeof(void*) * 8) + "_NM39.so");
    store.SetNumber(kParamThreadCount, 4);
    inks = {200};
    planes = {0};
  }

  // Entry i of every band shows rows[i]. Head i prints kLines x i lines further down. In a banner job every
  // few bands are a page of their own.
  PrintedPage Print(const std::vector<Rows>& rows, const Bands& bands, int32_t heads, int32_t banner = 0) {
    constexpr size_t kBandsOfPage = 3;
    store.SetNumber(kParamBannerMode, banner);
    OutputCtrl& output = Open(QXHR_SPOOL_COMMANDS);
    EXPECT_EQ(open_result, 0u) << trace.logger()->last_error;
    EXPECT_EQ(output.StartJob(), 0u);
    EXPECT_EQ(StartPage(), 0u) << trace.logger()->last_error;
    for (size_t sent = 0; sent < bands.size(); ++sent) {
      const auto& [top, bottom] = bands[sent];
      // Breaks the page before bands 3, 6, 9 and so on; band 0 is left out because its page is
      // already open. With several heads, the breaks before bands 6, 12 and so on also change the
      // image height. Line numbers run on across a break, so the dots are expected in the same
      // places as without banner mode.
      if (banner && sent > 0 && sent % kBandsOfPage == 0) {
        EXPECT_EQ(output.EndPage(1), 0u);
        if (heads > 1 && sent % 2 == 0) ++page.images[0].image_size_y;  // begins a new job in the module
        EXPECT_EQ(StartPage(), 0u) << trace.logger()->last_error;
      }
      BandBufferList band;
      band.first_line = top;
      band.line_count = bottom - top;
      band.ResizeGroupBuffers(0, 1, rows.size());
      // One layer per entry, each with a single record of one ink. The records point into the
      // caller's rows, which therefore have to outlive OutputBand; nothing is copied here.
      for (size_t i = 0; i < rows.size(); ++i) {
        HTIF_DO_OUTPUT& record = band.layers[i].groups[0];
        record.outputData = const_cast<uint8_t*>(rows[i].data()) + top * kRowBytes;
        record.outputLineNum = band.line_count;
        record.outputLineSize = record.inkOffset = kRowBytes;
        record.inkNum = 1;
      }
      EXPECT_EQ(output.OutputBand(band, inks), 0u);
    }
    EXPECT_EQ(output.EndPage(1), 0u);
    EXPECT_EQ(output.EndJob(), 0u);

    std::vector<uint8_t> commands;
    // The bench's own printer commands are short texts such as "c14". What is left is joined in
    // the order in which it was taken and is what the paper prints.
    for (const Block& block : taken)
      if (block.bytes.size() > 3 || !block.bytes.starts_with('c'))  // no printer command of the bench
        commands.insert(commands.end(), block.bytes.begin(), block.bytes.end());
    PrintHead head;
    for (int i = 0; i < heads; ++i) head.head_lines.push_back(i * kLines);
    PrintedPage paper(head);
    paper.Print(commands);
    return paper;
  }
};

Rows RandomRows(std::mt19937& random) {
  Rows rows(kLines * kRowBytes);
  for (uint8_t& byte : rows) byte = static_cast<uint8_t>(random());
  return rows;
}

// Bands of any height, some of them behind a gap.
Bands RandomBands(std::mt19937& random) {
  Bands bands;
  // About every third band follows a gap of up to 3 or up to 49 lines, and a band has 1 to 60
  // lines. When a gap runs past the end, `bottom` is kLines and not above `line`, so no band is
  // added and the loop ends.
  for (int32_t line = 0; line < kLines;) {
    if (random() % 3 == 0) line += static_cast<int32_t>(random() % (random() % 2 ? 4 : 50));
    const int32_t bottom = std::min(line + 1 + static_cast<int32_t>(random() % 60), kLines);
    if (line < bottom) bands.emplace_back(line, bottom);
    line = bottom;
  }
  return bands;
}

// Without the lines that no band has.
Rows Sent(const Rows& rows, const Bands& bands) {
  // Starts out as zeros, so lines that fell into a gap are expected blank on the paper.
  Rows sent(rows.size());
  for (const auto& [top, bottom] : bands)
    std::copy(rows.begin() + top * kRowBytes, rows.begin() + bottom * kRowBytes,
              sent.begin() + top * kRowBytes);
  return sent;
}

TEST(PrintedRows, LieWhereTheyBelong) {
  std::mt19937 random(5);
  for (const int32_t heads : {1, 2, 5}) {
    for (int cut = 0; cut < 6; ++cut) {
      SCOPED_TRACE(std::to_string(heads) + " heads, cut " + std::to_string(cut));
      std::vector<Rows> rows;
      for (int32_t head = 0; head < heads; ++head) rows.push_back(RandomRows(random));
      const Bands bands = RandomBands(random);
      PaperBench bench;
      // A single head is tested with a count of 0, as a job without stacked layers.
      bench.store.SetNumber(kParamStackedLayerCount, heads > 1 ? heads : 0);
      // Odd cuts print in banner mode, so every head count is tried both ways with three sets of
      // bands each.
      const PrintedPage paper = bench.Print(rows, bands, heads, cut % 2);
      for (int32_t head = 0; head < heads; ++head) {
        const Rows sent = Sent(rows[static_cast<size_t>(head)], bands);
        for (int32_t line = 0; line < kLines; ++line)
          ASSERT_EQ(paper.Line(kColour, head * kLines + line, kRowBytes),
                    Rows(sent.begin() + line * kRowBytes, sent.begin() + (line + 1) * kRowBytes))
              << "head " << head << ", line " << line;
      }
    }
  }
}

// The same for rows of 300 x 1200 and 600 x 600 dpi that several heads share.
TEST(PrintedRows, OfFineResolutionsLieWhereTheyBelong) {
  std::mt19937 random(6);
  // Four heads in both cases, but shared differently: 1 x 4 ways, where a head gets whole lines,
  // and 2 x 2 ways, where lines are split as well.
  for (const auto& [res_x, res_y] : {std::pair{300, 1200}, std::pair{600, 600}}) {
    for (int cut = 0; cut < 6; ++cut) {
      SCOPED_TRACE(std::to_string(res_x) + " x " + std::to_string(res_y) + ", cut " + std::to_string(cut));
      const PassSplit& split = *FindPassSplit(2, res_x, res_y);
      const Rows rows = RandomRows(random);
      const Bands bands = RandomBands(random);
      PaperBench bench;
      // The halftone has the fine resolution while the print resolution stays at 300 dpi, and the
      // head count has to match the split.
      for (const auto& [id, value] : {std::pair<int32_t, int32_t>{kParamHeadCount, split.heads()},
                                      {kParamHalftoneBitsPerColor, 2},
                                      {kParamHalftoneResX, res_x},
                                      {kParamHalftoneResY, res_y},
                                      {kParamPrintResX, 300},
                                      {kParamPrintResY, 300}})
        bench.store.SetNumber(id, value);
      IMAGE_INFO& image = bench.page.images[0];
      image.image_res_x = res_x;
      image.image_res_y = res_y;
      image.image_size_x = kRowBytes * 4;
      // Just one set of rows goes in for all the heads; dealing the pixels out is left to the
      // output under test.
      const PrintedPage paper = bench.Print({rows}, bands, split.heads(), cut % 2);

      const Rows sent = Sent(rows, bands);
      for (int32_t line = 0; line < kLines; ++line) {
        for (int32_t x = 0; x < image.image_size_x; ++x) {
          const int head =
              split.order[static_cast<size_t>(line % split.ways_y)][static_cast<size_t>(x % split.ways_x)];
          // Four pixels to a byte, the leftmost in the highest bits: pixel 3 is shifted by 6 - 3 x
          // 2 = 0, pixel 4 is in the next byte and shifted by 6.
          const int pixel = sent[static_cast<size_t>(line * kRowBytes + x / 4)] >> (6 - x % 4 * 2) & 3;
          ASSERT_EQ(paper.Dot(kColour, x / split.ways_x, head * kLines + line / split.ways_y), pixel)
              << "line " << line << ", pixel " << x;
        }
      }
    }
  }
}

// An interleaving head is set up when its page starts. The printer must know of the page by then, and hears
// of the head once, also when the host refused the first try. On a roll, a refused set-up costs the paper.
TEST(PrintedRows, ComeBehindThePagesCommands) {
  // `refused` is what the bench turns down at the first try, where an empty text means that there
  // is no such try; `commands` is what has to come before the head's set-up in the try that
  // succeeds. The undisturbed case must stay first, because the others are compared with its
  // set-up.
  const struct {
    std::string refused, commands;
  } kCases[] = {{"", "c3c4c14"}, {"c14", "c3c4c14"}, {"\x1b", "c7c8c14"}};
  std::string set_up;
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.refused);
    PaperBench bench;
    // The other tests leave this at 0.
    bench.store.SetNumber(kParamNozzleMapEngine, 1);
    bench.store.SetNumber(kParamBannerMode, 1);
    bench.Open().StartJob();
    if (!c.refused.empty()) {
      bench.refuse = c.refused;
      EXPECT_EQ(bench.StartPage(), static_cast<Result>(QXHR_ERR_OUTPUT));
      bench.refuse.clear();
    }
    // Forgets what the failed try had already sent, so that only the second StartPage is judged.
    bench.taken.clear();
    EXPECT_EQ(bench.StartPage(), 0u) << bench.trace.logger()->last_error;
    std::string sent;
    for (const PaperBench::Block& block : bench.taken) sent += block.bytes;
    // Taken from the first case as everything behind its commands. Later cases must send the same
    // bytes exactly once, since the whole text is compared.
    if (set_up.empty()) set_up = sent.substr(c.commands.size());
    EXPECT_EQ(sent, c.commands + set_up);
  }
  // Without any set-up bytes the comparisons above would hold for the commands alone and prove
  // nothing about the head.
  EXPECT_FALSE(set_up.empty());
}

}  // namespace
}  // namespace qxhr
