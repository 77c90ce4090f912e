// Whole pages through the exported functions: every line arrives once and in order, whatever the host does.
#include "core/pipeline/job_ctrl.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "common/file_io.h"
#include "core/pipeline/core_host.h"
#include "tests/support/threads_before.h"

namespace qxhr {
namespace {

// A module that can't be opened and one that lacks HTIF_GetSlut fail when the instance is created,
// with different codes. HTIF_GetInkOrder is not asked for at that point: without it the instance
// comes up and prints a whole page, and a missing ink order shows only when a page start needs it,
// as in the next test.
TEST(Instance, NeedsAWholeHalftoneModule) {
  const struct {
    const char* module;
    InstanceFolder::Keys keys;
    uint32_t result;
  } kCases[] = {{"halftone", {{"HT", "no such module"}}, QXHR_ERR_FILE_OPEN},
                {"halftone_without_HTIF_GetSlut", {}, QXHR_ERR_FILE_TYPE},
                {"halftone_without_HTIF_GetInkOrder", {}, QXHR_OK}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.module);
    CoreHost host({.keys = c.keys, .halftone_module = c.module});
    EXPECT_EQ(MainCode(host.created), c.result);
    if (c.result == QXHR_OK) host.PrintPage({129});
  }
}

// Printer commands would name one ink for all planes.
TEST(PageStart, NeedsTheModulesInkOrderForCommands) {
  // Creation accepts this module, so the refusal has to come from the page start.
  CoreHost host({.spool_type = QXHR_SPOOL_COMMANDS, .halftone_module = "halftone_without_HTIF_GetInkOrder"});
  EXPECT_EQ(host.StartPage(), uint32_t{QXHR_ERR_FILE_TYPE});
  int32_t origin = 0;
  // The origin is kept apart from the code. It is the value that a failure inside the halftone
  // module gives; a refusal by the host gives 0x00200000.
  QXHR_GetErrDetails(host, &origin, nullptr, nullptr);
  EXPECT_EQ(origin, 0x00100000);
}

// The stand-in looks at each line alone, so its rows depend on nothing else.
TEST(Page, IsTheSameHoweverItIsCut) {
  // Heights of the bands in which the host hands over the page. They need not add up to its 129
  // lines: {7} still has to give a whole page.
  const std::vector<int32_t> kCuts[] = {{129}, {64}, {65, 10}, {33}, {7}, {3, 1, 1}, {1}};
  for (const int32_t spool_type : {QXHR_SPOOL_HALFTONE, QXHR_SPOOL_INK_AMOUNTS}) {
    for (const int32_t resolution : {360, 720, 1080}) {  // of the rows: 50, 100 and 150 %
      // Filled by the first print, with one thread and a single band, and kept over the thread
      // loop. The other cuts and thread counts of this type and resolution are all compared with
      // that print.
      CoreHost::Rows whole;
      for (const int32_t threads : {1, 4, 16}) {
        CoreHost host({.params = {{kParamThreadCount, threads},
                                  {kParamHalftoneResX, resolution},
                                  {kParamHalftoneResY, resolution}},
                       .spool_type = spool_type});
        for (const std::vector<int32_t>& cut : kCuts) {
          SCOPED_TRACE(testing::Message() << "type " << spool_type << ", " << resolution << " dpi, "
                                          << threads << " threads, bands of " << cut[0]);
          host.PrintPage(cut);
          if (whole.empty()) whole = host.rows;
          // Halftoned rows follow the halftone resolution and are rounded up: 129 lines of 720 dpi
          // give 65 rows at 360, 129 at 720 and 194 at 1080 (193.5 before rounding). Ink amounts
          // stay at one row a line.
          const int32_t height = spool_type == QXHR_SPOOL_HALFTONE ? (129 * resolution + 719) / 720 : 129;
          ASSERT_EQ(whole.size(), static_cast<size_t>(height));
          // The rows are keyed by their line, so this finds a row in the wrong place as well as a
          // wrong byte.
          ASSERT_EQ(host.rows, whole);
        }
      }
    }
  }
}

// One thread's module carries what it does from line to line over the bands. With several, the shares decide
// which module takes a line, but no line is lost.
TEST(Page, IsTheSameHoweverItIsCutWithTheRealModule) {
  constexpr int32_t kScreening = 3, kErrorDiffusion = 5;
  for (const int32_t spool_type : {QXHR_SPOOL_HALFTONE, QXHR_SPOOL_INK_AMOUNTS}) {
    for (const int32_t type : {kScreening, kErrorDiffusion}) {
      for (const int32_t resolution : {600, 300}) {  // of the image
        for (const int32_t threads : {1, 4}) {
          CoreHost host({.params = {{kParamThreadCount, threads}, {kParamHalftoneType, type}},
                         .spool_type = spool_type,
                         .real_halftone = true});
          host.images[0].image_res_x = host.images[0].image_res_y = resolution;
          host.PrintPage({129});
          // Taken anew for each thread count, unlike in the test above, because rows of this
          // module may differ between one thread and four.
          const CoreHost::Rows whole = host.rows;
          // Rows are made at 600 dpi, so an image of 300 dpi needs two for each line: 129 * 600 /
          // 300 = 258. Ink amounts keep the 129 lines.
          const size_t height = spool_type == QXHR_SPOOL_HALFTONE ? 129 * 600 / resolution : 129;
          ASSERT_EQ(whole.size(), height);
          for (const std::vector<int32_t>& cut : {std::vector{64}, {65, 10}, {7}, {1}}) {
            SCOPED_TRACE(testing::Message() << "type " << spool_type << ", " << type << ", " << resolution
                                            << " dpi, " << threads << " threads, bands of " << cut[0]);
            host.PrintPage(cut);
            ASSERT_EQ(host.rows.size(), height);
            // Ink amounts of a band's odd last line are converted at once, not with the next line.
            const bool same_pairs = spool_type == QXHR_SPOOL_HALFTONE || cut[0] % 2 == 0;
            // The bytes are compared for one thread only, and for ink amounts only with the cut
            // {64}, the one that begins with an even height. In the remaining cases the row count
            // above is what is checked.
            ASSERT_TRUE(threads > 1 || !same_pairs || host.rows == whole);
          }
        }
      }
    }
  }
}

TEST(Page, GoesOnWhereTheLastOneEndedInBannerMode) {
  CoreHost host({.params = {{kParamThreadCount, 4}}});
  host.PrintPage({65});
  int32_t banner = 1;
  host.Must(QXHR_PrvSetValue(host, kParamBannerMode, &banner, 1));
  host.PrintPage({65});
  EXPECT_EQ(host.received, (std::vector<int32_t>{64, 64, 1}));
  CoreHost::Rows moved;
  for (const auto& [line, bytes] : host.rows) moved[line + 129] = bytes;
  host.PrintPage({65});
  EXPECT_EQ(host.rows, moved);
  // At half the resolution the same 129 lines take 258 rows.
  host.images[0].image_res_x = host.images[0].image_res_y = 360;
  host.PrintPage({65});
  // The start is 258 because two banner pages of 129 rows lie above. That the page is also 258
  // rows long is a coincidence of the numbers.
  EXPECT_EQ(host.rows.begin()->first, 258);
  EXPECT_EQ(host.rows.size(), 258u);
  // Banner mode stays on here, so it is the new job that takes the place on the paper back to 0.
  ASSERT_EQ(QXHR_EndJob(host), 0u);
  ASSERT_EQ(QXHR_StartJob(host), 0u);
  host.PrintPage({129});
  EXPECT_EQ(host.rows.begin()->first, 0) << "a new job begins at the top";
}

TEST(Page, LosesNoRowBehindAPageOfAnotherResolution) {
  const struct {
    int32_t spool_type;
    // At 400 dpi the first page is 129 * 400 / 360 = 143.3 rows long, rounded up to 144. The
    // second adds 71.7 and ends at exactly 215, so 215 - 144 = 71 rows are left for it. Rounded by
    // itself it would get 72, one too many. Ink amounts have a row a line and need no rounding.
    size_t rows[2];  // of a page in 360 dpi, and of the next one in 720
  } kCases[] = {{QXHR_SPOOL_HALFTONE, {144, 71}}, {QXHR_SPOOL_INK_AMOUNTS, {129, 129}}};
  for (const auto& c : kCases) {
    CoreHost host(
        {.params = {{kParamHalftoneResX, 400}, {kParamHalftoneResY, 400}}, .spool_type = c.spool_type});
    int32_t banner = 1;
    host.Must(QXHR_PrvSetValue(host, kParamBannerMode, &banner, 1));
    for (const int32_t page : {0, 1}) {
      host.images[0].image_res_x = host.images[0].image_res_y = 360 * (page + 1);
      host.PrintPage({65});
      EXPECT_EQ(host.rows.size(), c.rows[page]) << c.spool_type << " " << page;
    }
    // The second page begins at the row right behind the first, with neither a gap nor an overlap.
    EXPECT_EQ(host.rows.begin()->first, static_cast<int32_t>(c.rows[0]));
  }
}

// Notes what the controller asks of it.
class NotingOutput : public OutputCtrl {
 public:
  // Static because the controller owns the output object and the test has no pointer to it. Tests
  // have to clear the list before they use it.
  inline static std::vector<std::string> calls;
  static std::unique_ptr<JobController> Make(int32_t type, CPRTInfoSet& store, ApiTrace& trace,
                                             Workers& workers, HSCtrl& page) {
    return std::make_unique<JobCtrl>(store, trace, workers,
                                     std::make_unique<NotingOutput>(type, store, trace, workers, page));
  }
  using OutputCtrl::OutputCtrl;
  // Does not call the base class, so the rows end here; only the order and size of the calls are
  // kept.
  Result OutputBand(const BandBufferList& band, std::span<const int32_t>) override {
    calls.push_back(MessageText("band %d+%d", band.first_line, band.line_count));
    return 0;
  }
};

TEST(Page, PrintsKeptLinesBeforeAGap) {
  CoreHost host({.make_job_ctrl = NotingOutput::Make});
  host.images[0].image_size_y = 300;
  // Prints one page of the given bands, top and bottom line each, and returns the calls of that
  // page alone. The page is ended before the list is read, since a kept line may go out only then.
  const auto calls_of = [&](const std::vector<std::pair<int32_t, int32_t>>& bands) {
    NotingOutput::calls.clear();
    EXPECT_EQ(host.StartPage(), 0u) << host.ErrorText();
    for (const auto& [top, bottom] : bands) EXPECT_EQ(host.Band(top, bottom), 0u);
    EXPECT_EQ(QXHR_EndPage(host, 1), 0u);
    return NotingOutput::calls;
  };
  using Calls = std::vector<std::string>;
  EXPECT_EQ(calls_of({{0, 64}, {64, 128}, {200, 264}}), (Calls{"band 0+64", "band 64+64", "band 200+64"}));
  EXPECT_EQ(calls_of({{32, 65}, {100, 102}}), (Calls{"band 32+32", "band 64+1", "band 100+2"}));
}

TEST(Page, SendsNoLineTwice) {
  CoreHost host({.params = {{kParamThreadCount, 4}}});
  host.PrintPage({129});
  const CoreHost::Rows whole = host.rows;
  ASSERT_EQ(host.StartPage(), 0u);
  for (const auto& [top, bottom] : {std::pair{0, 65}, {40, 90}, {10, 80}, {89, 129}})
    EXPECT_EQ(host.Band(top, bottom), 0u) << host.ErrorText();
  EXPECT_EQ(QXHR_EndPage(host, 1), 0u);
  EXPECT_EQ(host.rows, whole);
}

TEST(Page, LeavesOutSkippedPixels) {
  CoreHost whole({.spool_type = QXHR_SPOOL_INK_AMOUNTS});
  whole.PrintPage({129});
  CoreHost host({.params = {{kParamJobInkAmountCalcMode, 2}, {kParamJobInkAmountSkipPixel, 1}},
                 .spool_type = QXHR_SPOOL_INK_AMOUNTS});
  ASSERT_EQ(host.StartPage(), 0u) << host.ErrorText();
  for (const auto& [top, bottom] : {std::pair{0, 3}, {3, 4}, {4, 129}})
    ASSERT_EQ(host.Band({1, top, 30, bottom}), 0u) << host.ErrorText();
  ASSERT_EQ(QXHR_EndPage(host, 1), 0u);
  ASSERT_EQ(host.rows.size(), 65u);
  // A row has 15 bytes an ink instead of 30, for the even pixels: ink 1, x 3 is byte 18 here and
  // byte 36 of the full row. The loop begins at x 1 because pixel 0 lies left of the band, which
  // begins at 1.
  for (const auto& [line, bytes] : host.rows)
    for (size_t ink = 0; ink < 4; ++ink)
      for (size_t x = 1; x < 15; ++x)
        ASSERT_EQ(bytes[ink * 15 + x], whole.rows.at(line * 2)[ink * 30 + x * 2])
            << line << " " << ink << " " << x;
}

TEST(Band, IsRefusedBeforeItChangesAnything) {
  CoreHost host;
  host.PrintPage({129});
  const CoreHost::Rows whole = host.rows;
  ASSERT_EQ(host.StartPage(), 0u);
  ASSERT_EQ(host.Band(0, 5), 0u);
  const struct {
    QxhrRect rect, clip;
    const char* text;
  } kCases[] = {
      {{0, 5, 0, 9}, {-1, -1, -1, -1}, "p_area_info[0].band_rect.right(0) < 1\n"},
      {{0, 5, 31, 9}, {-1, -1, -1, -1}, "p_area_info[0]: image_size_x(30) < band_rect.right(31)\n"},
      {{0, 125, 30, 130}, {-1, -1, -1, -1}, "p_area_info[0]: image_size_y(129) < band_rect.bottom(130)\n"},
      {{0, 5, 30, 9}, {0, 0, 30, 5}, "p_area_info[0]: band_height(4) < clip_rect.bottom(5)\n"},
      {{0, 5, 30, 9}, {9, 0, 9, 4}, "p_area_info[0].clip_rect.left(9) > clip_rect.right(9)\n"},
      {{0, 5, 30, 9}, {INT32_MIN, 0, INT32_MAX, 4}, "p_area_info[0].clip_rect.left(-2147483648) < 0\n"},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(host.Band(c.rect, c.clip), uint32_t{QXHR_ERR_PARAM_OUTRANGE});
    EXPECT_EQ(host.ErrorText(), c.text);
  }
  EXPECT_EQ(host.Band(5, 129), 0u);
  EXPECT_EQ(QXHR_EndPage(host, 1), 0u);
  EXPECT_EQ(host.rows, whole);
}

TEST(Band, HasTheSameLinesOfAllImages) {
  CoreHost host;
  host.images.push_back(host.images[0]);
  host.conversions.push_back(host.conversions[0]);
  // Ties the copied conversion to the second image; both images now take part in the page.
  host.conversions[1].image_index = 1;
  ASSERT_EQ(host.StartPage(), 0u) << host.ErrorText();
  constexpr QxhrRect kNoClip = {-1, -1, -1, -1};
  const struct {
    AREA_INFO areas[2];
    // Both areas are checked, not just the first: the clip down to 9999 stands in the second.
    // Equal heights are not enough either, as the last case shows, where 64 lines begin at 4
    // instead of 0.
    const char* text;
  } kCases[] = {
      {{{{0, 0, 30, 64}, kNoClip}, {{0, 0, 30, 32}, kNoClip}},
       "p_area_info[0].band_height(64) != p_area_info[1].band_height(32)\n"},
      {{{{0, 0, 30, 64}, kNoClip}, {{0, 0, 30, 64}, {0, 0, 30, 9999}}},
       "p_area_info[1]: band_height(64) < clip_rect.bottom(9999)\n"},
      {{{{0, 0, 30, 64}, kNoClip}, {{0, 0, 30, 64}, {0, 0, 30, 9}}},
       "p_area_info[0].clip_height(64) != p_area_info[1].clip_height(9)\n"},
      {{{{0, 0, 30, 64}, kNoClip}, {{0, 4, 30, 68}, kNoClip}},
       "p_area_info[1]: image [1] begins at line 4, others at 0\n"},
  };
  std::vector<uint8_t> pixels(30 * 4 * 64);
  BANDBMP_INFO bitmaps[] = {{pixels.data(), 120, 0}, {pixels.data(), 120, 1}};
  // The cases share one page. Each gets its own text, so a refused band does not break the page
  // off.
  for (const auto& c : kCases) {
    AREA_INFO areas[] = {c.areas[0], c.areas[1]};
    EXPECT_EQ(QXHR_BandOut(host, 2, areas, 2, bitmaps), uint32_t{QXHR_ERR_PARAM_OUTRANGE});
    EXPECT_EQ(host.ErrorText(), c.text);
  }
}

TEST(Band, ThatFailsEndsThePageAndNothingElse) {
  CoreHost host({.params = {{kParamThreadCount, 4}}});
  host.PrintPage({129});
  const CoreHost::Rows whole = host.rows;
  int32_t origin = 0;
  for (const bool by_host : {true, false}) {
    SCOPED_TRACE(by_host ? "refused by the host" : "failed in the module");
    // The second round starts a new page on the instance whose last page broke off.
    ASSERT_EQ(host.StartPage(), 0u);
    ASSERT_EQ(host.Band(0, 33), 0u);
    host.refuse = by_host;
    if (!by_host) host.halftone.Answer("HTIF_DoHalftone", QXHR_ERR_MEMORY);
    const uint32_t code = by_host ? QXHR_ERR_OUTPUT : QXHR_ERR_MEMORY;
    EXPECT_EQ(host.Band(33, 66), code);
    QXHR_GetErrDetails(host, &origin, nullptr, nullptr);
    EXPECT_EQ(origin, by_host ? 0x00200000 : 0x00100000);
    host.refuse = false;
    host.halftone.Clear();
    // The cause is gone by now, but the page keeps the code that broke it off and returns it for
    // later bands.
    EXPECT_EQ(host.Band(33, 66), code) << "the lines are lost: no success";
    EXPECT_EQ(QXHR_EndPage(host, 0), 0u);
    // The next page has to be whole and equal to the one before the failure, so nothing of the
    // broken page is left over.
    host.PrintPage({65});
    EXPECT_EQ(host.rows, whole);
  }
}

TEST(PageEnd, GoesOnBehindTheStepThatFailed) {
  CoreHost host({.params = {{kParamThreadCount, 4}}});
  for (const char* function : {"HTIF_GetUnprocessedLineNum", "HTIF_RemaindNormal", "HTIF_EndPage"}) {
    SCOPED_TRACE(function);
    ASSERT_EQ(host.StartPage(), 0u) << host.ErrorText();
    // With four threads 65 lines leave one behind, so the page end has lines to print and not just
    // things to close.
    ASSERT_EQ(host.Band(0, 65), 0u);
    host.halftone.Answer(function, QXHR_ERR_MEMORY);
    EXPECT_EQ(QXHR_EndPage(host, 1), uint32_t{QXHR_ERR_MEMORY});
    EXPECT_EQ(host.Band(65, 129), uint32_t{QXHR_ERR_CALL_ORDER}) << "its lines would be lost: no success";
    // The module would still fail, as its answer is cleared only below. The second call returns 0,
    // so it does not repeat the step that failed.
    EXPECT_EQ(QXHR_EndPage(host, 1), 0u);
    host.halftone.Clear();
  }
}

TEST(PageStart, CanBeRepeatedAfterAFailure) {
  CoreHost host({.params = {{kParamThreadCount, 4}}});
  for (const char* function : {"HTIF_Initialize", "HTIF_StartPage", "HTIF_GetProcessLine"}) {
    SCOPED_TRACE(function);
    host.halftone.Answer(function, QXHR_ERR_RESOURCE);
    EXPECT_EQ(host.StartPage(), uint32_t{QXHR_ERR_RESOURCE});
    host.halftone.Clear();
    // No EndPage lies between: a start that failed leaves no page open, and the next start begins
    // afresh.
    host.PrintPage({129});
    EXPECT_EQ(host.rows.size(), 129u);
  }
}

// Also in a repeat mode, which counts the layers over its pages.
TEST(PageStart, ThatIsRefusedLeavesTheNextOneAsItWas) {
  CoreHost host({.params = {{kParamRepeatSupported, 1},
                            {kParamLayerCounter, 0},
                            {kParamGeometricAllowed, 1},
                            {kParamGeometric, 0}}});
  const auto get = [&](int32_t id) {
    int32_t value = -1, count = 1;
    host.Must(QXHR_PrvGetValue(host, id, &value, &count));
    return value;
  };
  host.Must(QXHR_StartRepeatMode(host));
  host.PrintPage({129});
  host.Must(QXHR_DoRepeat(host));
  int32_t on = 1;
  // Set for the page that is about to be refused. That page must not use it up.
  host.Must(QXHR_PrvSetValue(host, kParamGeometric, &on, 1));
  host.halftone.Answer("HTIF_StartPage", QXHR_ERR_RESOURCE);
  EXPECT_EQ(host.StartPage(), uint32_t{QXHR_ERR_RESOURCE});
  // The counter began at 0 and one layer was printed. The refused page may not count as a second
  // one.
  EXPECT_EQ(get(kParamLayerCounter), 1);
  EXPECT_EQ(get(kParamGeometric), 1);
}

TEST(PageStart, NeedsAnInkForEveryConversion) {
  CoreHost host({.params = {{kParamLayerInks, 200}}});  // lets lists lose what halftoning lacks
  int32_t inks[] = {200, 201, 202}, yellow = 203;
  host.Must(QXHR_PrvSetValue(host, kParamHalftoneOutInksetAll, inks, 3));
  // Ink 203 is not among the three set above and is the only ink of this conversion, which leaves
  // it empty. The text counts conversions from 0, so it is [1] that is named.
  host.conversions.push_back({0, 1, &yellow, 0, 0, nullptr});
  EXPECT_EQ(host.StartPage(), uint32_t{QXHR_ERR_PARAM});
  EXPECT_EQ(host.ErrorText(), "CONV_INFO[1]: the printer has none of its inks\n");
}

TEST(PageStart, NeedsAThread) {
  CoreHost host({.params = {{kParamThreadCount, 0}}});
  EXPECT_EQ(host.StartPage(), uint32_t{QXHR_ERR_PARAM});
  EXPECT_EQ(host.ErrorText(), " Thread num <= 0\n");
}

TEST(Instance, CanBeDeletedInTheMiddleOfAPage) {
  // Has to stand before the host, whose four threads must not count as already there.
  const ThreadsBefore threads;
  // Declared outside the inner block, so the list of called functions can still be read after the
  // instance is gone.
  StandIn module("halftone");
  {
    CoreHost host({.params = {{kParamThreadCount, 4}}});
    ASSERT_EQ(host.StartPage(), 0u);
    ASSERT_EQ(host.Band(0, 65), 0u);
  }
  // One HTIF_Terminate for each of the four threads, though the page was never ended.
  EXPECT_EQ(std::ranges::count(module.Functions(), "HTIF_Terminate"), 4);
  EXPECT_TRUE(threads.AreAllThatStay());
}

}  // namespace
}  // namespace qxhr
