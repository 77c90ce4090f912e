// Pages in layers: every layer's rows, whatever the host and the worker threads do.
#include "core/pipeline/halftone_stage_stacked.h"

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "common/file_io.h"
#include "core/pipeline/core_host.h"
#include "core/pipeline/job_ctrl.h"

namespace qxhr {
namespace {

// Keeps the rows of every layer and output group.
class KeepingOutput : public OutputCtrl {
 public:
  inline static std::vector<std::string> bands;
  inline static std::map<std::pair<size_t, size_t>, CoreHost::Rows> rows;  // by layer and group

  static std::unique_ptr<JobController> Make(int32_t type, CPRTInfoSet& store, ApiTrace& trace,
                                             Workers& workers, HSCtrl& page) {
    return std::make_unique<JobCtrl>(store, trace, workers,
                                     std::make_unique<KeepingOutput>(type, store, trace, workers, page));
  }
  using OutputCtrl::OutputCtrl;

  Result StartPage(HSCtrl& page, std::span<const int32_t> inks, std::span<const uint8_t> planes) override {
    bands.clear();
    rows.clear();
    return OutputCtrl::StartPage(page, inks, planes);
  }
  Result OutputBand(const BandBufferList& band, std::span<const int32_t> inks) override {
    bands.push_back(MessageText("%d+%d", band.first_line, band.line_count));
    for (size_t layer = 0; layer < band.layers.size(); ++layer) {
      const std::vector<HTIF_DO_OUTPUT>& groups = band.layers[layer].groups;
      for (size_t group = 0; group < groups.size(); ++group)
        Keep(groups[groups.size() - 1 - group], band, inks, rows[{layer, group}]);
    }
    return 0;
  }

 private:
  static void Keep(const HTIF_DO_OUTPUT& record, const BandBufferList& band, std::span<const int32_t> inks,
                   CoreHost::Rows& kept) {
    EXPECT_EQ(std::vector(record.inkCode, record.inkCode + record.inkNum),
              std::vector(inks.begin(), inks.end()));
    EXPECT_EQ(record.vPos, band.first_line);
    EXPECT_EQ(record.outputLineNum, band.line_count);
    for (int32_t line = 0; line < record.outputLineNum; ++line) {
      std::string bytes;
      for (int32_t ink = 0; ink < record.inkNum; ++ink)
        bytes.append(
            reinterpret_cast<char*>(record.outputData) + ink * record.inkOffset + line * RowBytes(record),
            static_cast<size_t>(RowBytes(record)));
      EXPECT_TRUE(kept.emplace(band.first_line + line, std::move(bytes)).second) << "line " << line;
    }
  }
};

CoreHostSetup Layered(int32_t layers, std::vector<std::pair<int32_t, int32_t>> params = {}) {
  params.insert(params.begin(), {kParamStackedLayerCount, layers});
  return {.params = std::move(params), .make_job_ctrl = KeepingOutput::Make};
}

// Four inks into and out of halftoning in one order, and a conversion that names them in another.
TEST(Layers, BandsHoldWholePairsAndTheInksOfThePage) {
  for (const int32_t threads : {1, 2, 16}) {
    SCOPED_TRACE(threads);
    CoreHost host(Layered(2, {{kParamThreadCount, threads}}));
    std::vector<int32_t> page_inks = {201, 202, 203, 200};
    std::vector<int32_t> its_inks = {200, 201, 202, 203};
    for (const int32_t id : {kParamHalftoneInInksetAll, kParamHalftoneOutInksetAll})
      host.Must(QXHR_PrvSetValue(host, id, page_inks.data(), 4));
    host.images[0].image_size_x = 20;
    host.images[0].image_size_y = 35;
    host.conversions[0].out_ink_num = 4;
    host.conversions[0].p_out_ink_code = its_inks.data();
    // Channel i of the image makes ink i of the conversion; what layer 1 leaves out, layer 0 prints.
    host.byte_at = [](int32_t x, int32_t y) { return static_cast<uint8_t>(((x + y) * 32) ^ 0xFF); };
    host.PrintPage({17, 18});
    EXPECT_EQ(KeepingOutput::bands, (std::vector<std::string>{"0+16", "16+18", "34+1"}));
    for (const size_t layer : {0, 1}) {
      const CoreHost::Rows& rows = KeepingOutput::rows.at({layer, 0});
      ASSERT_EQ(rows.size(), 35u);
      for (const auto& [line, bytes] : rows)
        for (int32_t ink = 0; ink < 4; ++ink)
          for (int32_t x = 0; x < 20; ++x) {
            const int32_t channel = (ink + 1) % 4;
            const uint8_t amount = static_cast<uint8_t>((x * 4 + channel + line) * 32);
            const bool dot = bytes[static_cast<size_t>(ink * 3 + x / 8)] >> (7 - x % 8) & 1;
            ASSERT_EQ(dot, amount >= (layer ? 160 : 128)) << layer << " " << line << " " << ink << " " << x;
          }
    }
  }
}

TEST(Layers, HaveAScreenEach) {
  CoreHost host(Layered(2, {{kParamLayerSubtypeBase, 5}}));
  host.Must(host.StartPage());
  std::vector<std::vector<int64_t>> made;
  for (const StandInCall& call : host.halftone.Calls())
    if (call.function == std::string("HTIF_Initialize"))
      made.emplace_back(std::begin(call.values), std::end(call.values));
  EXPECT_EQ(made,
            (std::vector<std::vector<int64_t>>{
                {0, kHtModeConversionInks, 2, 5}, {0, kHtModeHalftone, 0, 5}, {0, kHtModeHalftone, 1, 6}}));
}

// Layer 0 of the stand-in prints what a page without layers does.
TEST(Layers, PrintEveryLineOnceHoweverThePageIsCut) {
  for (const int32_t resolution : {720, 1440}) {
    std::map<std::pair<size_t, size_t>, CoreHost::Rows> whole;
    for (const int32_t threads : {1, 4, 16}) {
      CoreHost host(Layered(0, {{kParamThreadCount, threads},
                                {kParamHalftoneResX, resolution},
                                {kParamHalftoneResY, resolution}}));
      for (const std::vector<int32_t>& cut : {std::vector{129}, {64}, {65, 10}, {33}, {7}, {3, 1, 1}, {1}}) {
        SCOPED_TRACE(testing::Message()
                     << resolution << " dpi, " << threads << " threads, bands of " << cut[0]);
        for (int32_t layers : {0, 3}) {  // in one job
          host.Must(QXHR_PrvSetValue(host, kParamStackedLayerCount, &layers, 1));
          host.PrintPage(cut);
          if (whole.size() < 2) whole = KeepingOutput::rows;
          ASSERT_EQ(KeepingOutput::rows.size(), layers ? 3u : 1u);
          for (const auto& [layer_and_group, rows] : KeepingOutput::rows) {
            ASSERT_EQ(rows.size(), static_cast<size_t>(129 * resolution / 720));
            ASSERT_EQ(rows, whole.at(layer_and_group)) << layer_and_group.first;
          }
        }
      }
    }
    EXPECT_NE(whole.at({0, 0}), whole.at({2, 0}));
  }
}

TEST(Layers, KeepTheWaitingLineBeforeAGap) {
  CoreHost host(Layered(2, {{kParamThreadCount, 4}}));
  host.PrintPage({129});
  const CoreHost::Rows whole = KeepingOutput::rows.at({1, 0});
  host.Must(host.StartPage());
  for (const auto& [top, bottom] : {std::pair{0, 33}, {50, 51}, {51, 101}}) host.Must(host.Band(top, bottom));
  host.Must(QXHR_EndPage(host, 1));
  EXPECT_EQ(KeepingOutput::bands, (std::vector<std::string>{"0+32", "32+1", "50+50", "100+1"}));
  for (const auto& [line, row] : KeepingOutput::rows.at({1, 0})) EXPECT_EQ(row, whole.at(line)) << line;
}

// Images of single inks: the first one in the layers 0 and 2, the second one in layer 1.
TEST(Layers, TakeTurnsWithInkImages) {
  CoreHost host(Layered(3));
  int32_t cyan = 201, yellow = 203;
  host.images = {{720, 720, 30, 20, QXHR_DATA_INKS, 1, &cyan, 1},
                 {720, 720, 30, 20, QXHR_DATA_INKS, 1, &yellow, 1}};
  host.conversions = {{0, 1, &cyan, 0, 0, nullptr}, {1, 1, &yellow, 0, 0, nullptr}};
  host.byte_at = [](int32_t, int32_t) { return uint8_t{255}; };
  host.PrintPage({20});
  const std::string blank(4, '\0'), full = "\xFF\xFF\xFF\xFC";
  for (const size_t layer : {0, 1, 2})
    for (const auto& [line, row] : KeepingOutput::rows.at({layer, 0}))
      ASSERT_EQ(row, layer == 1 ? blank + blank + blank + full : blank + full + blank + blank) << layer;
}

TEST(Layers, AreRefusedWhereTheyWouldBeLost) {
  const struct {
    std::vector<std::pair<int32_t, int32_t>> params;
    const char* text;
  } kCases[] = {
      {{{kParamStackedLayerCount, 18}}, "18 layers: a page has 1 to 17\n"},
      {{{kParamHalftoneResX, 1080}, {kParamHalftoneResY, 1080}},
       "In layers, rows of 1080 dpi can't be made of lines of 720 dpi\n"},
      {{{kParamHalftoneResX, 360}}, "In layers, dots of 360 dpi can't be made of pixels of 720 dpi\n"},
  };
  for (const auto& c : kCases) {
    CoreHost host(Layered(2, c.params));
    EXPECT_EQ(host.StartPage(), uint32_t{QXHR_ERR_PARAM_OUTRANGE});
    EXPECT_EQ(host.ErrorText(), c.text);
    EXPECT_TRUE(host.halftone.Functions().empty());
  }
}

}  // namespace
}  // namespace qxhr
