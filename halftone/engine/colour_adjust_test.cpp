/*
 * Compares the adjustment of colour tables, the duty factor and the toning of monochrome photos
 * with exact numbers. InputsAsInks and EvenInks build tables whose amounts follow from a node's
 * position or level, so an output shows directly where a node was moved to. Adjust runs one
 * setting on an RGB table and a direct table together, and returns one readable colour along with
 * a checksum over all amounts. A change to any rounding in the formulas is likely to show in these
 * numbers.
 */
#include "halftone/engine/colour_adjust.h"

#include <gtest/gtest.h>

#include "common/crc32.h"
#include "halftone/engine/ink_sets.h"
#include "halftone/engine/resource_maker.h"

namespace qxhr {
namespace {

SepLutInputs FourInks() {
  SepLutInputs inputs = {};
  inputs.output_type = 1;
  inputs.adjusts = true;
  return inputs;
}

EngineJob FourInkJob() {
  EngineJob job;
  job.halftone.output_type = 1;
  job.ink_set = *OZR_LookupInkSet(1, 1, 0);
  return job;
}

// The first three inks are the inputs, so that the table shows what became of its colours; the last one's
// course is not straight.
template <class Sample>
LutWorkTable<Sample> InputsAsInks(std::vector<int32_t> positions) {
  LutWorkTable<Sample> table;
  table.positions = std::move(positions);
  table.dimensions = 3;
  table.ink_codes = {1, 2, 3, 0};
  table.gamma = 180;
  // The fourth ink is the product of the three inputs. Straight inks alone would come out alike
  // from whichever tetrahedron is used; this one also depends on the choice of corners. Red runs
  // slowest and blue fastest, the order in which ResampleLut3D reads.
  const int64_t top = Width<Sample>::kTop;
  for (const int32_t r : table.positions)
    for (const int32_t g : table.positions)
      for (const int32_t b : table.positions)
        for (const int64_t value : {int64_t{r}, int64_t{g}, int64_t{b}, r * int64_t{g} / top * b / top})
          table.nodes.push_back(static_cast<Sample>(value));
  return table;
}

std::vector<int32_t> Positions(int32_t step) {
  // Positions 4, 8 and 12 are 64, 128 and 191, the last one is 255. A step of 256 gives the 16-bit
  // scale, which ends at 65280.
  std::vector<int32_t> positions;
  for (int i = 0; i < 17; ++i) positions.push_back((i * 255 + 8) / 16 * step);
  return positions;
}

TEST(ColourAdjust, NeutralSettingsLeaveATableAlone) {
  const SepLutInputs inputs = FourInks();
  // The second axis has its first and last position twice. Those cells have no width, and the
  // search for a node's interval must pass over them rather than divide by 0.
  for (std::vector<int32_t> positions : {Positions(1), {0, 0, 7, 100, 255, 255}}) {
    auto table = InputsAsInks<uint8_t>(positions);
    const auto before = table.nodes;
    DirectLutWork direct = {{0, 0, 0, 0, 9, 9, 9, 9, 200, 200, 200, 200}, {0, 77, 255}, 180};
    const auto rows = direct.rows;
    AdjustLutWork(inputs, table, &direct);
    EXPECT_EQ(table.nodes, before);
    EXPECT_EQ(direct.rows, rows);
  }
  auto wide = InputsAsInks<uint16_t>(Positions(256));
  const auto before = wide.nodes;
  AdjustLutWork<uint16_t>(inputs, wide, nullptr);
  EXPECT_EQ(wide.nodes, before);
}

// A node's colour and the CRC-32 of everything: all inks of all nodes, then the direct table's rows.
struct Adjusted {
  std::array<int32_t, 3> colour;
  uint32_t all;
  bool operator==(const Adjusted&) const = default;
};
// GoogleTest finds this function by its name and argument type. The checksum is printed in the
// notation of the cases below, and the stream is set back to decimal afterwards.
void PrintTo(const Adjusted& a, std::ostream* out) {
  *out << testing::PrintToString(a.colour) << " 0x" << std::hex << std::uppercase << a.all << std::dec;
}

template <class Sample>
Adjusted Adjust(const OZR_CPR_COLOR_ADJ& adjust, bool applies, int32_t intervals,
                const std::array<size_t, 3>& node) {
  SepLutInputs inputs = FourInks();
  inputs.color_adj = adjust;
  inputs.adjusts = applies;
  std::vector<int32_t> positions;
  constexpr int32_t top = Width<Sample>::kTop;
  // 65280 isn't divisible by 13, so the 16-bit cells are 5021 or 5022 wide; 16 intervals of 255
  // are uneven as well. This tests the conversion of fractions to the width of the first axis'
  // cell.
  for (int32_t i = 0; i <= intervals; ++i)
    positions.push_back(sizeof(Sample) == 1 ? (i * top + 8) / intervals : i * top / intervals);
  auto table = InputsAsInks<Sample>(positions);
  DirectLutWork direct;
  // Differs from the RGB table's 180: a wanted gamma of 90 is a ratio of 500 there but 750 here,
  // so a mix-up changes the checksum.
  direct.gamma = 120;
  for (int32_t i = 0; i <= 8; ++i) {
    direct.positions.push_back(i * top / 8);
    for (int32_t ink = 1; ink <= 4; ++ink) direct.rows.push_back(i * i * top / 64 / ink);
  }
  AdjustLutWork<Sample>(inputs, table, &direct);

  ByteWriter all;
  for (const Sample ink : table.nodes) sizeof(Sample) == 1 ? all.U8(ink) : all.U16(ink);
  for (const int32_t ink : direct.rows) all.U32(static_cast<uint32_t>(ink));
  const size_t n = positions.size();
  const Sample* inks = &table.nodes[((node[0] * n + node[1]) * n + node[2]) * 4];
  return {{inks[0], inks[1], inks[2]}, Crc32(all.Take())};
}

// The values come from a plain model of the formulas, which shares nothing with the engine.
TEST(ColourAdjust, EverySettingHasItsExactColours) {
  struct Case {
    const char* name;
    OZR_CPR_COLOR_ADJ adjust;
    bool applies;
    Adjusted bytes, words;  // 64 128 191 with 8 bits, 15064 35150 50215 with 16
  };
  // Some rows can be followed by hand. The strengths 20, -30 and 50 turn 64 128 191 into 84 98
  // 241, and with 16 bits they count 256 times as much, less a little rounding. Saturation leaves
  // the smallest channel alone, so red stays 64. The last row must equal "lighter gamma", checksum
  // included, because without `adjusts` the gamma alone counts.
  for (const Case& c : {
           Case{"brighter",
                {.brightness = 30},
                true,
                {{90, 181, 246}, 0x4C5730C0},
                {{21374, 49898, 63364}, 0xB2B9CE02}},
           Case{"darker",
                {.brightness = -30},
                true,
                {{9, 73, 163}, 0xA1F04795},
                {{1888, 22474, 43862}, 0x74720ED7}},
           Case{"harder",
                {.contrast = 30},
                true,
                {{36, 127, 216}, 0x901DAD91},
                {{7661, 36186, 57580}, 0xF71BFA1E}},
           Case{"softer",
                {.contrast = -30},
                true,
                {{82, 127, 171}, 0x2A231572},
                {{20327, 34381, 44934}, 0xFA36975F}},
           Case{"lighter gamma",
                {.gamma = 90},
                true,
                {{127, 181, 221}, 0xD56E09A1},
                {{31174, 47947, 57125}, 0x694B803E}},
           Case{"darker gamma",
                {.gamma = 300},
                true,
                {{25, 81, 157}, 0x59296E84},
                {{5589, 23116, 42060}, 0x30538573}},
           Case{"more colour",
                {.saturation = 40},
                true,
                {{64, 153, 241}, 0xFC381CD8},
                {{15063, 43182, 64274}, 0x9E08455D}},
           Case{"less colour",
                {.saturation = -40},
                true,
                {{64, 102, 139}, 0x51BE6434},
                {{15063, 27113, 36151}, 0x7901CA1E}},
           Case{"strengths",
                {.r_strength = 20, .g_strength = -30, .b_strength = 50},
                true,
                {{84, 98, 241}, 0x15A69F86},
                {{20182, 27468, 63013}, 0x3A2D6A77}},
           Case{"the largest values",
                {.gamma = 150,
                .brightness = -50,
                .contrast = 50,
                .saturation = 50,
                .r_strength = -50,
                .g_strength = 10,
                .b_strength = 1},
                true,
                {{0, 26, 254}, 0x203A584D},
                {{0, 5375, 65279}, 0xB8238208}},
           Case{"the smallest",
                {.brightness = 1, .contrast = 1},
                true,
                {{62, 128, 191}, 0x2EF9ECBD},
                {{15015, 35484, 50870}, 0x35F6C61D}},
           Case{"the smallest below 0",
                {.brightness = -1, .contrast = -1},
                true,
                {{61, 125, 188}, 0xC79520AC},
                {{14711, 34797, 49862}, 0x2BF81DC9}},
           Case{"all but the gamma switched off",
                {.gamma = 90, .brightness = 30, .contrast = 10, .saturation = 9, .r_strength = 9},
                false,
                {{127, 181, 221}, 0xD56E09A1},
                {{31174, 47947, 57125}, 0x694B803E}},
       }) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(Adjust<uint8_t>(c.adjust, c.applies, 16, {4, 8, 12}), c.bytes);
    EXPECT_EQ(Adjust<uint16_t>(c.adjust, c.applies, 13, {3, 7, 10}), c.words);
  }
}

TEST(ColourAdjust, RefusesWhatTheFormulasCannotTake) {
  // Each value lies one step outside its range, -50 to 50 and 50 to 300.
  for (const OZR_CPR_COLOR_ADJ& adjust :
       {OZR_CPR_COLOR_ADJ{.brightness = 51}, OZR_CPR_COLOR_ADJ{.gamma = 49}}) {
    SepLutInputs inputs = FourInks();
    inputs.color_adj = adjust;
    auto table = InputsAsInks<uint8_t>(Positions(1));
    EXPECT_THROW(AdjustLutWork<uint8_t>(inputs, table, nullptr), BadResource);
  }
}

TEST(ColourAdjust, DutyFactorScalesRgbInksAndCmykInputs) {
  SepLutInputs inputs = FourInks();
  inputs.duty.fill(-1);
  // The 16 letters, copied without their end, fill the first four numbers; the factor follows as
  // the fifth.
  std::memcpy(inputs.duty.data(), "DUTY_FACTOR_MODE", 16);
  inputs.duty[4] = 1400;
  auto table = InputsAsInks<uint8_t>({0, 100, 255});
  ApplyDutyFactor<uint8_t>(inputs, table, nullptr);
  // Node 13 of 27 is the middle one, 100 on each axis: (1400 x 100 + 512) >> 10 is 137. The last
  // node would reach 348 and is held at 255.
  EXPECT_EQ(table.nodes[13 * 4], 137);
  EXPECT_EQ(table.nodes[26 * 4], 255);
  // With four dimensions the inks must stay and the factor is noted in the table instead.
  table.dimensions = 4;
  const auto before = table.nodes;
  ApplyDutyFactor<uint8_t>(inputs, table, nullptr);
  EXPECT_EQ(table.nodes, before);
  EXPECT_EQ(table.duty_factor, 1400);
  // A factor that is out of range is refused before the dimensions are looked at, so the CMYK
  // table throws as well.
  inputs.duty[4] = 100;
  EXPECT_THROW(ApplyDutyFactor<uint8_t>(inputs, table, nullptr), BadResource);
}

TEST(ColourAdjust, GammaLevelFollowsThePrintersLogarithms) {
  struct Case {
    int32_t ratio;
    std::array<int32_t, 5> levels;  // of 0, 10, 128, 250 and 255
  };
  // Ratio 166 is what a wanted gamma of 50 makes of a table's 300, and 6000 the reverse. Ratio
  // 1000 must return each level itself, so the whole-number logarithms may not drift by a step.
  // Level 10 at 2000 would be 0.4 and becomes 0.
  for (const Case& c : {Case{166, {0, 149, 228, 255, 255}}, Case{1000, {0, 10, 128, 250, 255}},
                        Case{2000, {0, 0, 64, 245, 255}}, Case{6000, {0, 0, 4, 227, 255}}}) {
    std::array<int32_t, 5> levels = {0, 10, 128, 250, 255};
    for (int32_t& level : levels) level = GammaLevel(level, c.ratio);
    EXPECT_EQ(levels, c.levels) << c.ratio;
  }
}

// ---- Monochrome photos, with values from such a model, too

// Inks grow with the level; the first one has the most.
GreyLut EvenInks(size_t inks, int32_t step) {
  GreyLut table;
  table.inks = inks;
  // The first of four inks with step 48 is 192 x level, for example 3840 at level 20, which is the
  // neutral row below.
  for (int32_t level = 0; level < 256; ++level)
    for (size_t i = 0; i < inks; ++i) table.rows.push_back(level * step * static_cast<int32_t>(inks - i));
  return table;
}

TEST(MonoPhoto, EveryToneSettingHasItsExactInks) {
  struct Case {
    const char* name;
    OZR_CPR_MTND_ADJ adjust;
    std::array<int32_t, 5> inks;  // the first one's, at levels 20, 100, 160, 220 and 245
  };
  // The levels are picked so that each setting shows where it acts: the shadow settings move just
  // level 20, the highlight ones just 220 and 245. A gamma of 0 must equal neutral. The last case
  // fills its fields by position and so depends on their order in OZR_CPR_MTND_ADJ.
  for (const Case& c : {
           Case{"neutral", {}, {3840, 19200, 30720, 42240, 47040}},
           Case{"lighter", {.mono_brightness = 25}, {7386, 34710, 45655, 48449, 48818}},
           Case{"darker", {.mono_brightness = -20}, {1003, 6791, 18771, 37272, 45617}},
           Case{"harder", {.mono_contrast = 25}, {491, 12957, 37589, 47712, 48766}},
           Case{"softer", {.mono_contrast = -20}, {10035, 21351, 28263, 35744, 41909}},
           Case{"lighter shadows", {.shadow_tonality = 25}, {5316, 19200, 30720, 42240, 47040}},
           Case{"darker shadows", {.shadow_tonality = -20}, {2649, 19200, 30720, 42240, 47040}},
           Case{"lighter lights", {.highlight_tonality = 25}, {3840, 19200, 30720, 44425, 48771}},
           Case{"darker lights", {.highlight_tonality = -20}, {3840, 19200, 30720, 40535, 45692}},
           Case{"less density", {.max_od = -50}, {35621, 38224, 41685, 46090, 48128}},
           Case{"no white", {.highlight_point = 1}, {3689, 18447, 29515, 40584, 45196}},
           Case{"gamma", {.mono_gamma = 150}, {8631, 25861, 35630, 44271, 47642}},
           Case{"the table's own gamma", {.mono_gamma = 0}, {3840, 19200, 30720, 42240, 47040}},
           Case{"all", {0, 0, 150, 10, 10, 10, 10, -10, 1}, {16548, 33198, 42418, 46568, 47352}},
       }) {
    SCOPED_TRACE(c.name);
    EngineJob job = FourInkJob();
    job.mtnd_adj = c.adjust;
    MonoToneTable source;
    source.ink_codes = {1, 2, 3, 0};
    source.gamma = 220;
    // Made anew for each case, because AdjustMonoPhoto changes the table in place.
    GreyLut table = EvenInks(4, 48);
    AdjustMonoPhoto(job, source, table);
    std::array<int32_t, 5> inks;
    size_t next = 0;
    for (const size_t level : {20, 100, 160, 220, 245}) inks[next++] = table.rows[level * 4];
    EXPECT_EQ(inks, c.inks);
  }
}

TEST(MonoPhoto, TintAndInkLimitScaleEveryRow) {
  constexpr int32_t kNone = 0;
  struct Case {
    std::vector<int32_t> codes;
    int32_t circle_x, circle_y, limit;
    std::vector<int32_t> darkest, middle;  // all inks of levels 255 and 100
  };
  const std::vector<int32_t> four = {1, 2, 3, 0}, six = {1, 4, 2, 5, 3, 0};
  // The first case has a limit above its total and no tint, so its rows stay 32 x level x 4, 3, 2
  // and 1. A limit of 200 cuts the darkest total from 81600 to 51199, and level 100 shrinks by the
  // same shares: 19611 / 32640 and 7690 / 12800 are both about 0.601. The last ink, code 0, keeps
  // its amount in every case.
  for (const Case& c : {
           Case{four, 0, 0, 500, {32640, 24480, 16320, 8160}, {12800, 9600, 6400, 3200}},
           Case{four, 40, -30, kNone, {30075, 29358, 14231, 8160}, {11794, 11513, 5580, 3200}},
           Case{four, 0, 0, 200, {19611, 11451, 11977, 8160}, {7690, 4490, 4696, 3200}},
           Case{six,
                40,
                -30,
                660,
                {42726, 35605, 36492, 27369, 13568, 8160},
                {16755, 13962, 14310, 10733, 5320, 3200}},
       }) {
    SCOPED_TRACE(testing::Message() << c.codes.size() << " inks, " << c.circle_x << ", " << c.limit);
    EngineJob job = FourInkJob();
    job.mtnd_adj.circle_x = c.circle_x, job.mtnd_adj.circle_y = c.circle_y;
    MonoToneTable source;
    source.ink_codes = c.codes;
    source.gamma = 220;
    if (c.limit != kNone) source.ink_limit = c.limit;
    GreyLut table = EvenInks(c.codes.size(), 32);
    // The same table goes into the second call, which expects exact amounts, so a refusal must
    // leave the rows as they were. Without a tint the missing lists do no harm.
    if (c.circle_x != 0) {
      EXPECT_THROW(AdjustMonoPhoto(job, source, table), BadResource);  // the table lacks toning lists
    }
    // The list isn't in order and holds neither 40 nor -30: they fall between 25 and 50, and
    // between -75 and -25.
    const std::array<int32_t, 6> inputs = {75, -75, 0, 25, -25, 50};
    source.toning =
        ToningLists{1,
                    {inputs, inputs, inputs},
                    {{{50, -50, 0, 10, -10, 30}, {40, -60, 5, 15, -15, 20}, {30, -20, 0, 10, -12, 18}}}};
    AdjustMonoPhoto(job, source, table);
    const auto row = [&](size_t level) {
      const int32_t* first = &table.rows[level * table.inks];
      return std::vector<int32_t>(first, first + table.inks);
    };
    EXPECT_EQ(row(255), c.darkest);
    EXPECT_EQ(row(100), c.middle);
  }
}

}  // namespace
}  // namespace qxhr
