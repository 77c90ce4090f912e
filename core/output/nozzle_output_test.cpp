#include "core/output/nozzle_output.h"

#include <gtest/gtest.h>

#include "core/output/output_test_bench.h"

namespace qxhr {
namespace {

// What the stand-in module sends for a band: see tests/support/stand_in.h.
std::string Data(int head, int inks, int first_line, int lines, const std::string& rows) {
  std::string bytes = "\x1bi";
  for (const int value : {head, inks, first_line & 255, first_line >> 8, lines})
    bytes.push_back(static_cast<char>(value));
  return bytes + rows;
}

std::string Move(int lines) {
  return std::string("\x1b\x28\x76\x04\0", 5) + static_cast<char>(lines) + std::string(3, '\0');
}

std::vector<std::string> BytesOf(std::vector<OutputTestBench::Block>& taken) {
  std::vector<std::string> bytes;
  for (auto& block : std::exchange(taken, {})) bytes.push_back(std::move(block.bytes));
  return bytes;
}

struct TwoHeads : OutputTestBench {
  TwoHeads() {
    store.SetNumber(kParamStackedLayerCount, 2);
    store.SetNumber(kParamThreadCount, 8);
    layers = 3;
    output = &Open(QXHR_SPOOL_COMMANDS);
    output->StartJob();
    EXPECT_EQ(StartPage(), 0u);
    taken.clear();
  }
  OutputCtrl* output;
};

TEST(NozzleMapOutput, SeveralHeadsSendOneBlockPerBandUnit) {
  TwoHeads bench;
  EXPECT_EQ(bench.SendBand(0, 8, 'a'), 0u);
  EXPECT_TRUE(bench.taken.empty());
  EXPECT_EQ(bench.SendBand(8, 8, 'b'), 0u);
  const std::string a(32, 'a');
  const std::string b(32, 'b');
  EXPECT_EQ(BytesOf(bench.taken),
            (std::vector<std::string>{Data(1, 4, 0, 8, a) + Data(1, 4, 8, 8, b) + Data(2, 4, 0, 8, a) +
                                      Data(2, 4, 8, 8, b) + Move(16)}));

  // A long band is handed on unit by unit; what is left goes out at the page's end, head by head.
  EXPECT_EQ(bench.SendBand(16, 20, 'c'), 0u);
  EXPECT_EQ(bench.output->EndPage(1), 0u);
  const std::string c(64, 'c');
  const std::string rest(16, 'c');
  EXPECT_EQ(BytesOf(bench.taken),
            (std::vector<std::string>{Data(1, 4, 16, 16, c) + Data(2, 4, 16, 16, c) + Move(16),
                                      Data(1, 4, 32, 4, rest), Data(2, 4, 32, 4, rest), "c7", "c8"}));
}

TEST(NozzleMapOutput, MovesThePaperOverGapsInWholeBandUnits) {
  struct Case {
    int32_t next_band;
    int moved;
  };
  for (const Case& c : {Case{100, 96}, Case{20, 16}, Case{12, 0}}) {
    TwoHeads bench;
    bench.SendBand(0, 10, 'a');
    EXPECT_EQ(bench.SendBand(c.next_band, 1, 'b'), 0u);
    const std::string rows(40, 'a');
    std::vector<std::string> expected;
    if (c.moved) expected = {Data(1, 4, 0, 10, rows), Data(2, 4, 0, 10, rows), Move(c.moved)};
    EXPECT_EQ(BytesOf(bench.taken), expected);
  }
}

TEST(NozzleMapOutput, RefusesWhatItsHeadsCannotPrint) {
  const struct {
    std::vector<std::pair<int32_t, int32_t>> params;
    int32_t groups;
    const char* text;
    Result result = QXHR_ERR_PARAM_OUTRANGE;
  } kCases[] = {
      {{{kParamHeadCount, 17}}, 1, "17 print heads: 1 to 16 can print\n"},
      {{{kParamHeadCount, -1}}, 1, "-1 print heads: 1 to 16 can print\n"},
      {{{kParamStackedLayerCount, 17}}, 1, "17 print heads: 1 to 16 can print\n"},
      {{{kParamStackedLayerCount, 2}, {kParamHeadCount, 4}},
       1,
       "Rows are printed in 2 layers or shared by 4 heads, not both\n"},
      {{{kParamStackedLayerCount, 2}, {kParamNozzleMapEngine, 1}},
       1,
       "An interleaving print mode prints with one head, not 2\n"},
      {{{kParamStackedLayerCount, 2}}, 2, "This print mode prints one output group, not 2\n"},
      {{{kParamHeadCount, 4}, {kParamHalftoneBitsPerColor, 2}},
       1,
       "Rows of 720 x 720 dpi can't be split among this print mode's heads\n"},
      {{{kParamHeadCount, 4}, {kParamHalftoneBitsPerColor, 4}}, 1, "", QXHR_ERR_MEMORY},
  };
  for (const auto& c : kCases) {
    OutputTestBench bench({IntParam(kParamNozzleMapEngine, 0)});
    for (const auto& [id, value] : c.params) bench.store.SetNumber(id, value);
    bench.page.group_count = c.groups;
    bench.Open().StartJob();
    bench.taken.clear();
    EXPECT_EQ(bench.StartPage(), c.result);
    EXPECT_STREQ(bench.trace.logger()->last_error, c.text);
    EXPECT_TRUE(bench.taken.empty());
  }
}

// A printer command may say whether the page has sent data yet.
TEST(NozzleMapOutput, ASheetBeginsWithoutTheDataOfTheRollBefore) {
  TwoHeads bench;
  bench.store.SetNumber(kParamBannerMode, 1);
  EXPECT_EQ(bench.output->EndPage(1), 0u);
  EXPECT_EQ(bench.StartPage(), 0u);
  EXPECT_EQ(bench.SendBand(0, 8), 0u);
  EXPECT_EQ(bench.output->EndPage(1), 0u);
  bench.taken.clear();
  bench.store.SetNumber(kParamBannerMode, 0);
  EXPECT_EQ(bench.StartPage(), 0u);
  EXPECT_EQ(bench.Taken().front().bytes, "data");
  EXPECT_EQ(bench.store.Int(kParamDataSent), 0);
}

// They would count its lines anew.
TEST(NozzleMapOutput, ContinuousPaperKeepsItsHeads) {
  OutputTestBench bench;
  OutputCtrl& output = bench.Open();
  output.StartJob();
  for (const int32_t mode : {1, 0}) {
    bench.store.SetNumber(kParamStackedLayerCount, 0);
    bench.store.SetNumber(kParamBannerMode, 1);
    EXPECT_EQ(bench.StartPage(), 0u);
    output.EndPage(1);
    bench.store.SetNumber(kParamStackedLayerCount, 2);
    bench.store.SetNumber(kParamBannerMode, mode);
    EXPECT_EQ(bench.StartPage(), mode ? static_cast<Result>(QXHR_ERR_PARAM_OUTRANGE) : 0u);
    if (mode == 0) output.EndPage(1);
  }
}

// They print lines of their own, which the next page's rows must lie behind.
TEST(NozzleMapOutput, ContinuousPaperTakesNoFinerHeadLines) {
  struct Rows {
    int32_t resolution, head_resolution;
  };
  const struct {
    Rows before, after;
    bool fit;
  } kCases[] = {{{300, 300}, {600, 600}, false},
                {{600, 300}, {300, 300}, false},
                {{600, 600}, {300, 300}, true},
                {{300, 300}, {600, 300}, true}};
  for (const auto& c : kCases) {
    TwoHeads bench;
    bench.store.SetNumber(kParamBannerMode, 1);
    const auto start_page = [&](const Rows& rows) {
      bench.output->EndPage(1);
      bench.store.SetNumber(kParamHalftoneResY, rows.resolution);
      bench.store.SetNumber(kParamPrintResY, rows.head_resolution);
      return bench.StartPage();
    };
    EXPECT_EQ(start_page(c.before), 0u);
    EXPECT_EQ(start_page(c.after), c.fit ? 0u : static_cast<Result>(QXHR_ERR_PARAM_OUTRANGE));
  }
}

// A page start that failed leaves no open page in the module and nothing held back, so it can be tried again.
TEST(NozzleMapOutput, AFailedPageStartCanBeRepeated) {
  OutputTestBench bench;
  OutputCtrl& output = bench.Open();
  output.StartJob();
  bench.refuse = "c4";
  EXPECT_EQ(bench.StartPage(), static_cast<Result>(QXHR_ERR_OUTPUT));
  EXPECT_EQ(bench.nozzle_map().Functions(),
            (std::vector<std::string>{"NMIF_Initialize", "NMIF_DoNozzleMap", "NMIF_Terminate"}));
  EXPECT_EQ(bench.nozzle_map().Calls()[1].values[2], 1);  // the page's end

  bench.refuse.clear();
  bench.Taken();
  EXPECT_EQ(bench.StartPage(), 0u);
  EXPECT_EQ(bench.SendBand(0, 8), 0u);
  EXPECT_EQ(bench.Taken(),
            (std::vector<OutputTestBench::Block>{{210, "c3"}, {220, "c4"}, {220, "c14"}, {221, "data"}}));
}

TEST(NozzleMapOutput, ContinuousPagesGoOnOverThePagesOfTheHost) {
  OutputTestBench bench;
  bench.store.SetNumber(kParamBannerMode, 1);
  OutputCtrl& output = bench.Open();
  output.StartJob();
  for (int page = 0; page < 2; ++page) {
    bench.StartPage();
    output.EndPage(1);
  }
  EXPECT_EQ(bench.nozzle_map().Functions(),
            (std::vector<std::string>{"NMIF_Initialize",                    // the first page's
                                      "NMIF_Initialize", "NMIF_Terminate",  // can the second one start?
                                      "NMIF_Initialize"}));
  bench.nozzle_map().Clear();
  bench.store.SetNumber(kParamDotCountMode, 2);  // no more printing; the pages so far still come out
  output.EndJob();
  EXPECT_EQ(bench.nozzle_map().Functions(), (std::vector<std::string>{"NMIF_DoNozzleMap", "NMIF_Terminate"}));
}

// The module may hold lines of the page before until it has got a band unit of this one, wherever that began.
TEST(NozzleMapOutput, APageThatIsBrokenOffKeepsItsFirstBandUnit) {
  OutputTestBench bench;
  bench.store.SetNumber(kParamBannerMode, 1);
  bench.store.SetNumber(kParamSpoolBufferSize, 1);
  OutputCtrl& output = bench.Open();
  output.StartJob();
  EXPECT_EQ(bench.StartPage(), 0u);
  EXPECT_EQ(bench.SendBand(0, 10), 0u);
  EXPECT_EQ(output.EndPage(1), 0u);
  EXPECT_EQ(bench.StartPage(), 0u);
  bench.taken.clear();
  bench.delay = std::chrono::milliseconds(20);  // so the second band still waits when the page ends
  EXPECT_EQ(bench.SendBand(10, 6), 0u);
  EXPECT_EQ(bench.SendBand(16, 10), 0u);
  EXPECT_EQ(output.EndPage(0), 0u);
  EXPECT_EQ(bench.Taken(), (std::vector<OutputTestBench::Block>{
                               {221, "data"}, {221, "data"}, {220, "c6"}}));  // an early end
}

// 600 x 600 dpi at two bits on four heads: every head gets half the pixels of half the lines.
struct SharedRows : OutputTestBench {
  SharedRows() {
    for (const auto& [id, value] : {std::pair{kParamHeadCount, 4},
                                    {kParamHalftoneBitsPerColor, 2},
                                    {kParamHalftoneResX, 600},
                                    {kParamHalftoneResY, 600},
                                    {kParamPrintResX, 300},
                                    {kParamPrintResY, 300},
                                    {kParamThreadCount, 4}})
      store.SetNumber(id, value);
    page.images[0].image_res_x = page.images[0].image_res_y = 600;
    page.images[0].image_size_x = 16;
    line_bytes = 4;
    inks = {200};
    planes = {0};
  }
  // A job on a roll whose first page ends within a head line.
  OutputCtrl& PrintOddRows() {
    store.SetNumber(kParamBannerMode, 1);
    OutputCtrl& output = Open(QXHR_SPOOL_COMMANDS);
    output.StartJob();
    EXPECT_EQ(StartPage(), 0u);
    EXPECT_EQ(SendBand(0, 31), 0u);
    EXPECT_EQ(output.EndPage(1), 0u);
    return output;
  }
};

// The last rows go out with the page's end.
TEST(NozzleMapOutput, SplitsFineRowsAmongTheHeads) {
  SharedRows bench;
  OutputCtrl& output = bench.Open(QXHR_SPOOL_COMMANDS);
  output.StartJob();
  EXPECT_EQ(bench.StartPage(), 0u);
  bench.taken.clear();
  for (int32_t line = 0; line < 36; line += 6) EXPECT_EQ(bench.SendBand(line, 6, 0x1B), 0u);
  EXPECT_EQ(output.EndPage(1), 0u);

  // 0x1B holds the pixels 0 1 2 3: 0 2 0 2 to one head, 1 3 1 3 to its neighbour.
  const auto rows = [](uint8_t byte, int lines) {
    std::string text;
    for (int i = 0; i < lines; ++i) text += std::string(2, static_cast<char>(byte)) + std::string(2, '\0');
    return text;
  };
  const uint8_t bytes[] = {0x22, 0x77, 0x77, 0x22};
  std::string unit;
  std::vector<std::string> expected(1);
  for (int head = 0; head < 4; ++head) {
    expected[0] += Data(head + 1, 1, 0, 16, rows(bytes[head], 16));
    expected.push_back(Data(head + 1, 1, 16, 2, rows(bytes[head], 2)));
  }
  expected[0] += Move(16);
  expected.insert(expected.end(), {"c7", "c8"});
  EXPECT_EQ(BytesOf(bench.taken), expected);
}

// A banner's page ends within a head line, the last of its band unit. The paper moves on once that line is
// sent, so rows that can't share it begin below.
TEST(NozzleMapOutput, SendsNoHeadLineTwiceInABanner) {
  struct Case {
    const char* name;
    int32_t next_width;
    bool repeat;
    int32_t first_row;   // of the next page, on the banner
    int32_t first_line;  // that the heads get then
  };
  for (const Case& c : {Case{"same rows", 16, false, 31, 0}, Case{"other width", 12, false, 31, 16},
                        Case{"a repeated page is cut paper", 16, true, 0, 0}}) {
    SCOPED_TRACE(c.name);
    SharedRows bench;
    OutputCtrl& output = bench.PrintOddRows();
    if (c.repeat) output.StartRepeatMode();
    bench.page.images[0].image_size_x = c.next_width;
    EXPECT_EQ(bench.StartPage(), 0u);
    bench.nozzle_map().Clear();
    EXPECT_EQ(bench.SendBand(c.first_row, 32), 0u);
    const auto calls = bench.nozzle_map().Calls();
    ASSERT_FALSE(calls.empty());
    EXPECT_EQ(calls[0].values[0], c.first_line);
    EXPECT_EQ(calls[0].values[1], 16);
  }
}

// One of the paper's moves may be among it.
TEST(NozzleMapOutput, ARollWhoseLastRowsTheHostRefusesEnds) {
  SharedRows bench;
  bench.PrintOddRows();
  bench.page.images[0].image_size_x = 12;  // other rows: the last ones go out before the page begins
  bench.refuse = "\x1bi";
  EXPECT_EQ(bench.StartPage(), static_cast<Result>(QXHR_ERR_OUTPUT));
  bench.refuse.clear();
  bench.taken.clear();
  bench.nozzle_map().Clear();
  EXPECT_EQ(bench.StartPage(), 0u);
  EXPECT_EQ(BytesOf(bench.taken), (std::vector<std::string>{"c7", "c8", "c14"}));
  EXPECT_EQ(bench.SendBand(0, 32), 0u);
  EXPECT_EQ(bench.nozzle_map().Calls().back().values[0], 0);
}

// The next page stands below the last one, unless nobody knows where that ended.
TEST(NozzleMapOutput, ARollGoesOnUntilTheHostRefusesItsData) {
  const struct {
    const char* refused;
    std::vector<std::string> next_start;
  } kCases[] = {{"c14", {"c14"}}, {"\x1bi", {"c7", "c8", "c14"}}};
  for (const auto& c : kCases) {
    OutputTestBench bench;
    bench.store.SetNumber(kParamBannerMode, 1);
    OutputCtrl& output = bench.Open();
    output.StartJob();
    const auto print = [&] {
      if (Result r = bench.StartPage()) return r;
      const Result band = bench.SendBand(0, 8);
      EXPECT_EQ(output.EndPage(1), 0u);
      return band;
    };
    EXPECT_EQ(print(), 0u);
    bench.refuse = c.refused;
    EXPECT_EQ(print(), static_cast<Result>(QXHR_ERR_OUTPUT));
    bench.refuse.clear();
    bench.taken.clear();
    EXPECT_EQ(bench.StartPage(), 0u);
    EXPECT_EQ(BytesOf(bench.taken), c.next_start);
  }
}

// The last row of the page before has waited for this one's.
TEST(NozzleMapOutput, APageThatIsBrokenOffKeepsTheRowsThatItShares) {
  SharedRows bench;
  bench.store.SetNumber(kParamSpoolBufferSize, 1);
  OutputCtrl& output = bench.PrintOddRows();
  EXPECT_EQ(bench.StartPage(), 0u);
  bench.taken.clear();
  bench.delay = std::chrono::milliseconds(20);  // so the second unit still waits when the page ends
  EXPECT_EQ(bench.SendBand(31, 33), 0u);
  EXPECT_EQ(output.EndPage(0), 0u);
  const auto is_data = [](const OutputTestBench::Block& block) { return block.bytes == "data"; };
  EXPECT_EQ(std::ranges::count_if(bench.Taken(), is_data), 2);
}

TEST(NozzleMapOutput, HandsHalftonedRowsToTheHostsBandFunction) {
  OutputTestBench bench;
  HSCtrl& page = bench.page;
  page.group_count = 2;
  page.group_codes[0].count = page.group_codes[1].count = 0;
  for (const int32_t ink : {203, 200}) page.group_codes[0].Append(ink);
  page.group_codes[1].Append(201);
  page.AimPointers();

  OutputCtrl& output = bench.Open(QXHR_SPOOL_HALFTONE);
  output.StartJob();
  EXPECT_EQ(bench.StartPage(), 0u);
  // One line of four inks; the groups stand in reverse.
  uint8_t group_1[] = {10, 11, 12, 13};
  uint8_t group_0[] = {0, 1, 2, 3};
  BandBufferList band;
  band.first_line = 0;
  band.line_count = 1;
  band.ResizeGroupBuffers(0, 2, 1);
  for (HTIF_DO_OUTPUT& record : band.layers[0].groups)
    record.inkNum = record.outputLineSize = 4, record.inkOffset = 1;
  band.layers[0].groups[0].outputData = group_1;
  band.layers[0].groups[1].outputData = group_0;

  EXPECT_EQ(output.OutputBand(band, bench.inks), 0u);
  using Block = OutputTestBench::Block;
  EXPECT_EQ(bench.taken, (std::vector<Block>{{0, std::string("\3\0", 2)}, {1, "\13"}}));

  bench.refuse = "\3";
  bench.taken.clear();
  EXPECT_EQ(output.OutputBand(band, bench.inks), static_cast<Result>(QXHR_ERR_OUTPUT));
  EXPECT_TRUE(bench.taken.empty());  // no further layer
}

}  // namespace
}  // namespace qxhr
