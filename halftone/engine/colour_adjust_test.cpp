#include "halftone/engine/colour_adjust.h"

#include <gtest/gtest.h>

#include <numeric>

#include "halftone/engine/ink_sets.h"

namespace qxhr {
namespace {

EngineJob FourInkJob() {
  EngineJob job;
  job.halftone.output_type = 1;
  job.ink_set = *OZR_LookupInkSet(1, 1, 0);
  return job;
}

// The first three inks are the inputs, so that the table shows what became of its colours.
template <class Sample>
LutWorkTable<Sample> InputsAsInks(std::vector<int32_t> positions) {
  LutWorkTable<Sample> table;
  table.positions = std::move(positions);
  table.dimensions = 3;
  table.ink_codes = {1, 2, 3, 0};
  table.gamma = 180;
  for (const int32_t r : table.positions)
    for (const int32_t g : table.positions)
      for (const int32_t b : table.positions)
        for (const int32_t value : {r, g, b, 0}) table.nodes.push_back(static_cast<Sample>(value));
  return table;
}

std::vector<int32_t> Positions(int32_t step) {
  std::vector<int32_t> positions;
  for (int i = 0; i < 17; ++i) positions.push_back((i * 255 + 8) / 16 * step);
  return positions;
}

TEST(ColourAdjust, NeutralSettingsLeaveATableAlone) {
  const EngineJob job = FourInkJob();
  for (std::vector<int32_t> positions : {Positions(1), {0, 0, 7, 100, 255, 255}}) {
    auto table = InputsAsInks<uint8_t>(positions);
    const auto before = table.nodes;
    DirectLutWork direct = {{0, 0, 0, 0, 9, 9, 9, 9, 200, 200, 200, 200}, {0, 77, 255}, 180};
    const auto rows = direct.rows;
    AdjustLutWork(job, true, table, &direct);
    EXPECT_EQ(table.nodes, before);
    EXPECT_EQ(direct.rows, rows);
  }
  auto wide = InputsAsInks<uint16_t>(Positions(256));
  const auto before = wide.nodes;
  AdjustLutWork<uint16_t>(job, true, wide, nullptr);
  EXPECT_EQ(wide.nodes, before);
}

TEST(ColourAdjust, EverySettingMovesColoursItsWay) {
  struct Case {
    const char* name;
    OZR_CPR_COLOR_ADJ adjust;
    bool applies;
    std::array<int32_t, 3> colour;  // of the node 64 128 191, 8 bits
  };
  for (const Case& c : {
           Case{"brighter", {.brightness = 50}, true, {128, 218, 251}},
           Case{"switched off", {.brightness = 50}, false, {64, 128, 191}},
           Case{"harder", {.contrast = 50}, true, {18, 128, 236}},
           Case{"softer", {.contrast = -50}, true, {96, 128, 159}},
           Case{"grey", {.saturation = -50}, true, {64, 96, 127}},
           Case{"red", {.r_strength = 20}, true, {84, 128, 191}},
           Case{"same gamma", {.gamma = 180}, true, {64, 128, 191}},
           Case{"gamma", {.gamma = 90}, true, {128, 181, 221}},
       }) {
    SCOPED_TRACE(c.name);
    EngineJob job = FourInkJob();
    job.color_adj = c.adjust;
    auto table = InputsAsInks<uint8_t>(Positions(1));
    auto wide = InputsAsInks<uint16_t>(Positions(256));
    AdjustLutWork<uint8_t>(job, c.applies, table, nullptr);
    AdjustLutWork<uint16_t>(job, c.applies, wide, nullptr);
    const size_t node = ((4 * 17 + 8) * 17 + 12) * 4;
    for (size_t i = 0; i < 3; ++i) {
      EXPECT_NEAR(table.nodes[node + i], c.colour[i], 2);
      EXPECT_NEAR(wide.nodes[node + i] / 256, c.colour[i], 2);
    }
  }
}

TEST(ColourAdjust, StrongBrightnessAndContrastStayInRange) {
  EngineJob job = FourInkJob();
  for (const int32_t brightness : {-50, -45, -1, 1, 45, 50})
    for (const int32_t contrast : {-50, 1, 45, 50}) {
      job.color_adj.brightness = brightness, job.color_adj.contrast = contrast;
      auto table = InputsAsInks<uint8_t>(Positions(1));
      auto wide = InputsAsInks<uint16_t>(Positions(256));
      AdjustLutWork<uint8_t>(job, true, table, nullptr);
      AdjustLutWork<uint16_t>(job, true, wide, nullptr);
      // Both widths follow one curve, apart from where its pieces meet.
      for (size_t i = 0; i < 17; ++i)
        EXPECT_NEAR(table.nodes[i * 307 * 4], wide.nodes[i * 307 * 4] / 256.0, 16)
            << brightness << " " << contrast << " node " << i;
    }
}

TEST(ColourAdjust, RefusesWhatTheFormulasCannotTake) {
  for (const OZR_CPR_COLOR_ADJ& adjust :
       {OZR_CPR_COLOR_ADJ{.brightness = 51}, OZR_CPR_COLOR_ADJ{.gamma = 49}}) {
    EngineJob job = FourInkJob();
    job.color_adj = adjust;
    auto table = InputsAsInks<uint8_t>(Positions(1));
    EXPECT_THROW(AdjustLutWork<uint8_t>(job, true, table, nullptr), BadResource);
  }
}

TEST(ColourAdjust, DutyFactorScalesRgbInksAndCmykInputs) {
  EngineJob job = FourInkJob();
  job.option_duty.fill(-1);
  std::memcpy(job.option_duty.data(), "DUTY_FACTOR_MODE", 16);
  job.option_duty[4] = 2048;
  auto table = InputsAsInks<uint8_t>({0, 100, 255});
  ApplyDutyFactor<uint8_t>(job, table, nullptr);
  EXPECT_EQ(table.nodes[13 * 4], 200);
  EXPECT_EQ(table.nodes[26 * 4], 255);
  table.dimensions = 4;
  const auto before = table.nodes;
  ApplyDutyFactor<uint8_t>(job, table, nullptr);
  EXPECT_EQ(table.nodes, before);
  EXPECT_EQ(table.duty_factor, 2048);
  job.option_duty[4] = 100;
  EXPECT_THROW(ApplyDutyFactor<uint8_t>(job, table, nullptr), BadResource);
}

TEST(ColourAdjust, GammaLevelKeepsTheEnds) {
  for (const int32_t ratio : {166, 1000, 6000}) {
    EXPECT_EQ(GammaLevel(0, ratio), 0);
    EXPECT_EQ(GammaLevel(255, ratio), 255);
  }
  EXPECT_EQ(GammaLevel(128, 1000), 128);
  EXPECT_NEAR(GammaLevel(128, 2000), 64, 1);
}

// ---- Monochrome photos

struct Photo {
  EngineJob job = FourInkJob();
  MonoToneTable source;
  GreyLut table;
  Photo() {
    source.ink_codes = {1, 2, 3, 0};
    source.gamma = 220;
    table.inks = 4;
    for (int level = 0; level < 256; ++level)
      for (const int share : {3, 2, 1, 0}) table.rows.push_back(level * 64 * share);
  }
  int64_t Most() const {
    int64_t most = 0;
    for (size_t row = 0; row < table.rows.size(); row += 4)
      most = std::max(most, std::accumulate(&table.rows[row], &table.rows[row] + 4, int64_t{0}));
    return most;
  }
};

TEST(MonoPhoto, ToneTintAndInkLimit) {
  Photo neutral;
  const auto before = neutral.table.rows;
  neutral.source.ink_limit = 500;  // above every row
  AdjustMonoPhoto(neutral.job, neutral.source, neutral.table);
  EXPECT_EQ(neutral.table.rows, before);

  Photo limited;
  limited.source.ink_limit = 200;
  AdjustMonoPhoto(limited.job, limited.source, limited.table);
  EXPECT_LE(limited.Most(), 200 * 256);
  EXPECT_GE(limited.Most(), 195 * 256);

  Photo lighter;
  lighter.job.mtnd_adj = {.mono_gamma = 220, .mono_brightness = 25};
  AdjustMonoPhoto(lighter.job, lighter.source, lighter.table);
  EXPECT_GT(lighter.table.rows[128 * 4], before[128 * 4]);

  Photo tinted;
  tinted.job.mtnd_adj.circle_x = 75;
  EXPECT_THROW(AdjustMonoPhoto(tinted.job, tinted.source, tinted.table),
               BadResource);  // no toning in the table
  const std::array<int32_t, 6> inputs = {75, -75, 0, 25, -25, 50}, outputs = {50, -50, 0, 10, -10, 30};
  tinted.source.toning = ToningLists{1, {inputs, inputs, inputs}, {outputs, outputs, outputs}};
  AdjustMonoPhoto(tinted.job, tinted.source, tinted.table);
  // The tint direction of ink 1 is |75 sqrt 3 - 150| / 2 - 75 = -64.95: its factor is 0.58.
  EXPECT_NEAR(tinted.table.rows[255 * 4], before[255 * 4] * 0.5804, 5);
}

}  // namespace
}  // namespace qxhr
