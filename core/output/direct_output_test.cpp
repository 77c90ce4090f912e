// Spool types 6 and 7: what the host gets of every line and ink, whatever the page and the host do.
#include "core/output/direct_output.h"

#include <gtest/gtest.h>

#include "core/output/output_test_bench.h"

namespace qxhr {
namespace {

// A page of 6 lines and 40 dots a line. The host wants yellow and black, in this order.
class RowBench : public OutputTestBench {
 public:
  using Params = std::vector<std::pair<int32_t, int32_t>>;

  // The test's parameters are set before the output is opened and its job started. A test that
  // changes them later does so through the store.
  explicit RowBench(int32_t spool_type, const Params& params = {}, const std::vector<ParamIDInfo>& more = {})
      : OutputTestBench(Definitions(more)) {
    page.images[0].image_size_x = 40;
    page.images[0].image_size_y = 6;
    for (const auto& [id, value] : params) store.SetNumber(id, value);
    line_bytes = 5;
    output = &Open(spool_type);
    EXPECT_EQ(output->StartJob(), 0u);
  }

  Result StartPage() {
    output->PreparePage(page);
    const Result result = OutputTestBench::StartPage();
    // Drops what was sent to start the page, so tests count blocks from the first row on.
    taken.clear();
    return result;
  }

  // Black's row, or one of each layer.
  Result SendLine(int32_t line, std::vector<std::string> rows) {
    // The rows are taken by value because a record needs writable data, which has to live until
    // OutputBand returns. The band names black alone, so yellow's row comes out blank.
    BandBufferList band;
    band.first_line = line;
    band.line_count = 1;
    band.ResizeGroupBuffers(1, 1, rows.size());
    for (size_t i = 0; i < rows.size(); ++i) {
      HTIF_DO_OUTPUT& record = band.layers[i].groups[0];
      record.outputData = reinterpret_cast<uint8_t*>(rows[i].data());
      record.inkNum = record.outputLineNum = 1;
      // There is one line and one ink, so the distance between inks is simply the row's size.
      record.outputLineSize = record.inkOffset = static_cast<int32_t>(rows[i].size());
    }
    return output->OutputBand(band, std::vector<int32_t>{kBlack});
  }

  // "." for a blank row of type 7, "Y" and "K" for a row's first record of type 6, "#" for dots.
  std::string Rows() {
    std::string rows;
    // Empties the list as well: the next call tells only what was sent since.
    for (const Block& block : std::exchange(taken, {})) {
      if (block.bytes.starts_with("c")) continue;  // printer commands
      // This is the tag 0x101 with its lowest byte first. The length is given because the text
      // contains a zero byte.
      const bool is_ink = block.bytes.starts_with(std::string("\x01\x01\0", 3));
      // Byte 8 lies behind the tag and the size and is the low byte of the ink's id. Plane records
      // of type 6 always show as "#", since their tag isn't zero.
      rows += is_ink ? block.bytes[8] : block.bytes.find_first_not_of('\0') == std::string::npos ? '.' : '#';
    }
    return rows;
  }

  static constexpr int32_t kBlack = 200, kYellow = 203;
  OutputCtrl* output;

 private:
  static std::vector<ParamIDInfo> Definitions(std::vector<ParamIDInfo> params) {
    // The ids are letters so that Rows can print them as they are. Yellow comes first although its
    // code is the higher one, which shows that the rows follow this list and not the codes.
    const std::vector<int32_t> inks = {kYellow, kBlack}, ids = {'Y', 'K'};
    // The defaults go in front of the test's own definitions, so a parameter given by both is in
    // the list twice, the test's one last.
    params.insert(params.begin(), {IntsParam(kParamCandidateInks, inks), IntsParam(kParamInkIds, ids),
                                   BytesParam(kParamJobNameUtf16), TextParam(kParamJobName),
                                   IntsParam(kParamSpecialInkCodes, {217})});
    for (const int32_t id :
         {kParamPageHeightDots, kParamOutputInkCount, kParamRowBytes, kParamPageDataSize, kParamJobNameLength,
          kParamInkFilterMode, kParamPageUsesColor, kParamPageUsesInk217, kParamOutputResX, kParamOutputResY})
      params.insert(params.begin(), IntParam(id, id == kParamPageHeightDots ? 6 : 0));
    return params;
  }
};

TEST(DirectOutput, SendsEveryLineOnce) {
  struct Case {
    const char* name;
    std::vector<std::pair<int32_t, int32_t>> bands;  // first line, lines
    const char *type_6, *type_7;
    int32_t more_lines = 0;  // than the host's page has: the print mode makes it taller
  };
  const Case cases[] = {
      {"no band", {}, "YKYKYKYKYKYK", "............"},
      {"a gap", {{1, 1}, {3, 2}}, "YKY#K#YKY#K#Y#K#YK", "..##..####.."},
      {"rows behind the page", {{4, 4}}, "YKYKYKYKY#K#Y#K#Y#K#Y#K#", "........####"},
      {"a taller page", {{6, 2}}, "YKYKYKYKYKYKY#K#Y#K#", "............####", 2},
      {"the same line twice", {{0, 3}, {2, 1}}, "Y#K#Y#K#Y#K#YKYKYK", "######......"},
  };
  for (const int32_t type : {QXHR_SPOOL_DIRECT_6, QXHR_SPOOL_DIRECT_7}) {
    RowBench bench(type);
    for (const Case& c : cases) {  // in one job: nothing is left of the page before
      SCOPED_TRACE(c.name);
      // Type 7 writes the height of a taller page into the store, so it has to be set back for the
      // next case.
      bench.store.SetNumber(kParamPageHeightDots, 6);
      bench.page.images[0].image_size_y = 6 + c.more_lines;
      bench.page.band_offset = c.more_lines;
      ASSERT_EQ(bench.StartPage(), 0u);
      for (const auto& [first, lines] : c.bands) EXPECT_EQ(bench.SendBand(first, lines), 0u);
      EXPECT_EQ(bench.output->EndPage(1), 0u);
      EXPECT_EQ(bench.Rows(), type == QXHR_SPOOL_DIRECT_6 ? c.type_6 : c.type_7);
    }
    ASSERT_EQ(bench.StartPage(), 0u);
    EXPECT_EQ(bench.SendBand(0, 1), 0u);
    EXPECT_EQ(bench.output->EndPage(0), 0u);
    EXPECT_EQ(bench.Rows(), type == QXHR_SPOOL_DIRECT_6 ? "Y#K#YKYKYKYKYK" : "##") << "an early end";
  }
}

// A row too many, or too few, would shift everything behind it.
TEST(DirectOutput, GoesOnBehindARefusedLine) {
  RowBench bench(QXHR_SPOOL_DIRECT_7);
  ASSERT_EQ(bench.StartPage(), 0u);
  EXPECT_EQ(bench.SendBand(0, 2), 0u);
  bench.refuse = "\x11";
  EXPECT_EQ(bench.SendBand(2, 2), Result{QXHR_ERR_OUTPUT});
  bench.refuse = std::string(1, '\0');
  EXPECT_EQ(bench.output->EndPage(1), Result{QXHR_ERR_OUTPUT});
  bench.refuse.clear();
  EXPECT_EQ(bench.output->EndPage(1), 0u);
  EXPECT_EQ(bench.Rows(),
            "####"
            "....");
}

TEST(DirectOutput, PacksTheLeftmostDotIntoBit0) {
  struct Case {
    int32_t bits;
    std::string row;
    std::vector<std::string> records;
  };
  using namespace std::string_literals;
  // The first row has dots 0 and 39: bit 0 of the first word and bit 7 of the second. In the
  // second row, dot 0 has both bits and dot 31 the high one only, so the high plane is 0x80000001
  // and the low plane 1. In the last, four dots have just the low bit, and no record is sent for
  // the high plane.
  const Case cases[] = {
      {1, "\x80\0\0\0\x01"s, {"\x01\x02\0\0\x02\0\0\0\x01\0\0\0\x80\0\0\0"s}},
      {2,
       "\xC0\0\0\0\0\0\0\x02"s,
       {"\x01\x04\0\0\x01\0\0\0\x01\0\0\x80"s, "\x02\x04\0\0\x01\0\0\0\x01\0\0\0"s}},
      {2, "\x55"s, {"\x02\x04\0\0\x01\0\0\0\x0F\0\0\0"s}},
  };
  for (const Case& c : cases) {
    RowBench bench(QXHR_SPOOL_DIRECT_6, {{kParamHalftoneBitsPerColor, c.bits}});
    ASSERT_EQ(bench.StartPage(), 0u);
    EXPECT_EQ(bench.SendLine(0, {c.row}), 0u);
    ASSERT_EQ(bench.taken.size(), 2 + c.records.size());  // behind the records of both inks
    for (size_t i = 0; i < c.records.size(); ++i) EXPECT_EQ(bench.taken[2 + i].bytes, c.records[i]);
  }
}

TEST(DirectOutput, PutsLayersTogether) {
  RowBench bench(QXHR_SPOOL_DIRECT_6, {{kParamStackedLayerCount, 2},
                                       {kParamPrintResX, 300},
                                       {kParamPrintResY, 300},
                                       {kParamOutputResX, 300},
                                       {kParamOutputResY, 600}});
  bench.page.images[0] = {300, 300, 32, 6, QXHR_DATA_RGB, 1, nullptr, 3};
  ASSERT_EQ(bench.StartPage(), 0u);
  // One line of each layer makes two lines of the page, 10 and 11. Layer 0 has its leftmost dot
  // set and layer 1 its rightmost.
  EXPECT_EQ(bench.SendLine(5, {{"\x80\0\0\0", 4}, {"\0\0\0\x01", 4}}), 0u);
  // Ten blank lines of two ink records each come first, then two lines with a plane record behind
  // black's.
  ASSERT_EQ(bench.taken.size(), 10u * 2 + 2 * 3);
  // The first 8 bytes are the tag and the number of words.
  EXPECT_EQ(bench.taken[10 * 2 + 2].bytes.substr(8), std::string("\x01\0\0\0", 4));
  EXPECT_EQ(bench.taken[11 * 2 + 3].bytes.substr(8), std::string("\0\0\0\x80", 4));
  EXPECT_EQ(bench.output->EndPage(1), 0u);

  // Three layers can't fill 1 x 2 ways, so the page is refused at its start.
  bench.store.SetNumber(kParamStackedLayerCount, 3);
  EXPECT_EQ(bench.StartPage(), Result{QXHR_ERR_PARAM});
}

// What can't be sent can be counted all the same.
TEST(DirectOutput, CountsTheDotsOfAnyLayers) {
  constexpr int32_t kLayers = 3, kOnlyCount = 2;
  for (const int32_t type : {QXHR_SPOOL_DIRECT_6, QXHR_SPOOL_DIRECT_7}) {
    RowBench bench(type, {{kParamStackedLayerCount, kLayers}, {kParamDotCountMode, kOnlyCount}});
    bench.layers = kLayers;
    ASSERT_EQ(bench.StartPage(), 0u) << "type " << type;
    EXPECT_EQ(bench.SendBand(0, 1, 0x11), 0u);  // two dots a byte
    EXPECT_EQ(bench.output->EndPage(1), 0u);
    // The sum is written at the page's end, so it is read after EndPage. It is 3 layers x 2 dots x
    // 5 bytes = 30 for the first ink, which fits into the lowest byte of the 64-bit count.
    EXPECT_EQ(bench.store.Reader().Bytes(kParamJobDotCountValue)[0], kLayers * 2 * bench.line_bytes);
    EXPECT_EQ(bench.Rows(), "");
  }
}

// The layers of an upright page are split otherwise than those of one that is finer across than down.
TEST(DirectOutput, TurnsTheResolutionForOnePage) {
  // Upright, 600 x 1200 over 300 x 300 gives 2 x 4 ways; turned, it gives 4 x 2. Both need 8
  // layers, but each has its own split.
  RowBench bench(QXHR_SPOOL_DIRECT_6, {{kParamStackedLayerCount, 8},
                                       {kParamPrintResX, 300},
                                       {kParamPrintResY, 300},
                                       {kParamOutputResX, 600},
                                       {kParamOutputResY, 1200}});
  const auto resolution = [&] { return bench.store.Int(kParamOutputResX); };
  bench.page.images[0].image_res_x = 1200;
  bench.page.images[0].image_res_y = 600;
  ASSERT_EQ(bench.StartPage(), 0u);
  EXPECT_EQ(resolution(), 1200);
  EXPECT_EQ(bench.output->EndPage(1), 0u);
  EXPECT_EQ(resolution(), 600);
  // Two layers can't fill 4 x 2 ways. This fails after the resolution has been turned, so
  // StartPage itself has to turn it back.
  bench.store.SetNumber(kParamStackedLayerCount, 2);
  EXPECT_EQ(bench.StartPage(), Result{QXHR_ERR_PARAM});
  EXPECT_EQ(resolution(), 600) << "also when the page can't start";
}

TEST(DirectOutput, SendsOnlyTheInksThatAPageUses) {
  constexpr int32_t kOnlyUsed = 21847;
  struct Case {
    const char* name;
    std::vector<int32_t> candidates, conversion;
    int32_t data_type;
    std::vector<int32_t> channels;
    int32_t rows;  // a line
  };
  // In "ink 217 beside them" ink 201 is sent although the conversion lacks it, because colours are
  // kept together. Ink 217 counts for the RGB image since the bench lists it as a special code. In
  // the last case the conversion names ink 200, but the image has no such channel, so ink 217
  // alone is left.
  const Case cases[] = {
      {"colours", {200, 201, 217}, {200, 201}, QXHR_DATA_RGB, {}, 2},
      {"ink 217 beside them", {200, 201, 217}, {200, 217}, QXHR_DATA_RGB, {}, 3},
      {"ink 217 alone", {200, 201, 217}, {217}, QXHR_DATA_INKS, {217}, 1},
      {"an ink without its plane", {200, 201, 217}, {200, 217}, QXHR_DATA_INKS, {217}, 1},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    RowBench bench(QXHR_SPOOL_DIRECT_7, {{kParamInkFilterMode, kOnlyUsed}});
    bench.store.SetNumbers(kParamCandidateInks,
                           std::vector<int64_t>(c.candidates.begin(), c.candidates.end()));
    HSCtrl& page = bench.page;
    page.images[0].data_type = c.data_type;
    // Clears the bench's own codes first, so that the case alone decides which inks the page uses.
    page.image_codes[0] = page.conversion_codes[0] = page.group_codes[0] = {};
    for (const int32_t code : c.channels) page.image_codes[0].Append(code);
    for (const int32_t ink : c.conversion)
      page.conversion_codes[0].Append(ink), page.group_codes[0].Append(ink);
    page.groups[0].use_conv_num = 1;
    page.AimPointers();
    ASSERT_EQ(bench.StartPage(), 0u);
    EXPECT_EQ(bench.output->EndPage(1), 0u);
    // The page gets no band, so all rows are blank, and their number tells how many inks a line
    // has.
    EXPECT_EQ(bench.Rows(), std::string(static_cast<size_t>(6 * c.rows), '.'));
    EXPECT_EQ(bench.store.Int(kParamOutputInkCount), c.rows);
  }
}

TEST(DirectOutput, RefusesPagesThatItCantDescribe) {
  struct Case {
    int32_t type, param;
    std::vector<int64_t> value;
    Result result;
  };
  // One ink id is too few for two inks. A bit depth of 0 is refused before the spool type is
  // asked. With the filter on, the bench's page uses none of the inks, which leaves nothing to
  // send.
  const Case cases[] = {
      {6, kParamCandidateInks, {}, QXHR_ERR_INTERNAL},
      {6, kParamHalftoneBitsPerColor, {0}, QXHR_ERR_INTERNAL},
      {6, kParamInkIds, {'Y'}, QXHR_ERR_INTERNAL},
      {7, kParamCandidateInks, {}, QXHR_ERR_INTERNAL},
      {7, kParamPrintResX, {0}, QXHR_ERR_INTERNAL},
      {7, kParamPageHeightDots, {0}, QXHR_ERR_INTERNAL},
      {7, kParamPageHeightDots, {INT32_MAX}, QXHR_ERR_FILE_DATA},  // more bytes than 2364 can tell
      {7, kParamInkFilterMode, {21847}, QXHR_ERR_PARAM},
      {7, kParamStackedLayerCount, {2}, QXHR_ERR_PARAM_NOT_SUPPORT}};
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << "type " << c.type << ", parameter " << c.param);
    RowBench bench(c.type);
    // The same page goes through once before the parameter changes, so a later refusal can come
    // only from that change.
    ASSERT_EQ(bench.StartPage(), 0u);
    EXPECT_EQ(bench.output->EndPage(1), 0u);
    bench.store.SetNumbers(c.param, c.value);
    EXPECT_EQ(bench.StartPage(), c.result);
  }
}

// Print-mode files give the name a list of bytes or of 16-bit numbers.
TEST(DirectOutput, TellsTheJobNameInUtf16) {
  ParamIDInfo numbers = BytesParam(kParamJobNameUtf16);
  numbers.type = kParamSint16Array;
  for (const ParamIDInfo& name : {BytesParam(kParamJobNameUtf16), numbers}) {
    RowBench bench(QXHR_SPOOL_DIRECT_6, {}, {name});
    const auto start_job = [&](const char* text) {
      bench.store.SetText(kParamJobName, text);
      EXPECT_EQ(bench.output->StartJob(), 0u);
      const auto bytes = bench.store.Reader().Bytes(kParamJobNameUtf16);
      return std::string(bytes.begin(), bytes.end());
    };
    // The second character lies above 0x7FFF and is negative as a signed 16-bit number; its bytes
    // must come back unchanged from either kind of list.
    EXPECT_EQ(start_job("ß\u9999"), std::string("\xDF\0\x99\x99", 4));
    EXPECT_EQ(bench.store.Int(kParamJobNameLength), 2);
    EXPECT_EQ(start_job(""), "") << "not the last job's";
  }
}

}  // namespace
}  // namespace qxhr
