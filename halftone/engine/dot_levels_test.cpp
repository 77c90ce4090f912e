/*
 * Checks the dot-level tables against numbers that can be worked out by hand. A small fixture
 * makes a job of one black ink whose amounts rise in a straight line, so an expected entry is the
 * level times a constant, changed by duty, calibration, printer identification or a grey table.
 * The tests alter one part of the fixture, build the level set and compare the finished table or
 * expect BadResource. Building reads the fixture's current state, so a change has to come before
 * the build that should show it.
 */
#include "halftone/engine/dot_levels.h"

#include <gtest/gtest.h>

#include <numeric>

#include "common/byte_writer.h"
#include "halftone/engine/ink_sets.h"

namespace qxhr {
namespace {

// Grows the buffer with zeros when the number ends behind it and never shortens it, so callers can
// set fields in any order and leave gaps that read as 0.
void Put(std::vector<uint8_t>& bytes, size_t at, uint32_t value, int size) {
  if (bytes.size() < at + size) bytes.resize(at + size);
  PutNumber(std::span(bytes).subspan(at, size), value);
}

// A job of one black ink whose dots of size k weigh k + 1 and hold `amounts[k]` x level.
struct OneInk {
  EngineJob job;
  HalftoneContext context;
  DotModelSet model;
  ColorLutRecord lut;
  std::vector<uint8_t> amounts;

  // The amounts lie size after size, 256 levels each and two bytes per amount. With {16} level 255
  // holds 4080, exactly full coverage, so a larger factor would make a model that is refused.
  explicit OneInk(std::vector<int32_t> per_level, int32_t bits = 1) {
    job.halftone.output_type = 0;
    job.halftone.bit_per_color = bits;
    job.ink_set = *OZR_LookupInkSet(0, bits, 0);
    for (uint32_t size = 0; size < per_level.size(); ++size)
      for (uint32_t level = 0; level < 256; ++level)
        Put(amounts, 2 * (level + 256 * size), level * per_level[size], 2);
    lut.format = 1;
    DotModelInk ink;
    ink.level_count = 256;
    ink.full_amount = 4080;
    ink.amount_stride = 2;
    ink.double_gamma = {100, 100};
    model.inks = {ink};
    model.inks[0].size_weight.resize(per_level.size());
    std::iota(model.inks[0].size_weight.begin(), model.inks[0].size_weight.end(), 1);
  }
  DotLevelSet Build(bool apply_duty = true) {
    // The reader is made anew for each build because tests change `amounts`, and a vector that
    // grows or shrinks no longer matches an older reader.
    model.inks[0].amounts = ByteReader(amounts);
    return BuildDotLevelSet(job, context, model, lut, apply_duty);
  }
};

TEST(DotLevels, CurvesGoOnBehindTheirEnd) {
  LevelCurve straight, flat_end, flat{};
  for (int i = 0; i < 256; ++i) straight[i] = 16 * i, flat_end[i] = 16 * std::min(i, 5);
  // Five levels behind the last one: 255 x 16 + 5 x 16 = 4160.
  EXPECT_EQ(EvaluateCurve(straight, 260 << 8), 260 * 16);
  // Half way between levels 10 and 11, so between 160 and 176.
  EXPECT_EQ(EvaluateCurve(straight, (10 << 8) + 128), 168);
  EXPECT_EQ(InvertCurve(straight, 168, 0), (10 << 8) + 128);
  EXPECT_EQ(InvertCurve(straight, 260 * 16, 255), 260 << 8);
  // The last rise may lie before the levels that the slope is taken from, or there is none.
  EXPECT_GE(EvaluateCurve(flat_end, 256 << 8), 80);
  // A flat curve never reaches 5 and has no slope to divide by; all that is asked for is a place
  // at or behind the last level.
  EXPECT_GE(InvertCurve(flat, 5, 255), 255 << 8);
}

TEST(DotLevels, RefusesModelsThatCannotBePrinted) {
  struct Case {
    const char* name;
    std::function<void(OneInk&)> damage;
  };
  for (const Case& c : {
           Case{"more than full coverage", [](OneInk& i) { Put(i.amounts, 2 * 200, 4081, 2); }},
           Case{"amounts end early", [](OneInk& i) { i.amounts.pop_back(); }},
           Case{"total falls", [](OneInk& i) { Put(i.amounts, 2 * 200, 0, 2); }},
           Case{"other level count", [](OneInk& i) { i.model.inks[0].level_count = 255; }},
           Case{"two sizes for one bit",
                [](OneInk& i) {
                  // One bit per pixel has a single value besides blank, so it cannot tell two dot
                  // sizes apart.
                  i.model.inks[0].size_weight = {1, 2};
                }},
           Case{"weightless dots", [](OneInk& i) { i.model.inks[0].size_weight = {0}; }},
       }) {
    SCOPED_TRACE(c.name);
    OneInk ink({16});
    // The undamaged model has to build first; only then does the throw below prove that the damage
    // caused it.
    EXPECT_NO_THROW(ink.Build());
    c.damage(ink);
    EXPECT_THROW(ink.Build(), BadResource);
  }
}

TEST(DotLevels, DutyBendsTheTarget) {
  OneInk ink({16});
  // The full duty is 1024 here, so 512 halves the target: level 255 falls from 4080 to 2040, level
  // 100 from 1600 to 800.
  ink.job.params.multi_duty[0] = 512;
  const auto half = FinishDotLevels(ink.job, ink.Build(), 0, 1, false, nullptr);
  EXPECT_NEAR(half[255], 2040, 1);
  EXPECT_NEAR(half[100], 800, 1);
  // Without `apply_duty` the same value must not touch the target.
  EXPECT_EQ(FinishDotLevels(ink.job, ink.Build(false), 0, 1, false, nullptr)[255], 4080);
}

TEST(DotLevels, CalibrationReplacesTheTargetOrRefusesTheBlock) {
  OneInk ink({16});
  std::vector<uint8_t>& block = ink.job.calib_table;
  // The block's length: 128 bytes in front and 256 amounts of two bytes, 640 in all.
  Put(block, 0, 128 + 512, 4);
  Put(block, 8, 400, 2);
  Put(block, 16, 256, 4);
  Put(block, 20, 12, 4);
  Put(block, 24, 1, 4);
  Put(block, 32, 128, 4);  // curve of ink code 0
  for (uint32_t level = 0; level < 256; ++level) Put(block, 128 + 2 * level, level * 8, 2);  // half the level
  const auto half = FinishDotLevels(ink.job, ink.Build(), 0, 1, false, nullptr);
  EXPECT_NEAR(half[200], 1600, 2);

  ink.context.corrections.calibrate = false;
  EXPECT_EQ(FinishDotLevels(ink.job, ink.Build(), 0, 1, false, nullptr)[200], 3200);

  ink.context.corrections.calibrate = true;
  // 130 + 512 = 642 passes the 640 bytes of the block by two.
  Put(block, 32, 130, 4);  // the curve would end behind the block
  EXPECT_THROW(ink.Build(), BadResource);
  // The place is put right again, so that the next throw can only come from the amount. That one
  // sits at level 255, and 4096 is more than full coverage.
  Put(block, 32, 128, 4);
  Put(block, 128 + 510, 4096, 2);
  EXPECT_THROW(ink.Build(), BadResource);
}

TEST(DotLevels, PrinterIdentificationScalesEachSize) {
  OneInk ink({16});
  std::vector<uint8_t> table = {'H', 'L', '<', 'c'};
  Put(table, 8, 2, 2);
  Put(table, 16, 28, 4);  // two name lists without names: any name will do
  Put(table, 20, 28, 4);
  Put(table, 24, 29, 4);
  for (const uint8_t byte : {0, 1, 0, 1, 255, 255, 38, 0, 0, 0, 1, 2, 0, 2}) table.push_back(byte);
  std::vector<uint8_t> correction = {0xA9, 0x81, 0x55, 0x27, 0x40, 0xAA, 0x35, 0x4A, 1, 0};
  Put(correction, 18, 0x010101, 4);  // one row, one column
  Put(correction, 32, 0, 2);         // ink code 0
  Put(correction, 34, 36, 2);
  for (const uint32_t value : {0, 0, 255, 255}) Put(correction, correction.size(), value, 2);
  ink.context.levels.emplace(ByteReader(table));
  ink.context.corrections.table.emplace(ByteReader(correction));

  // The data bytes 0 and 2 are averaged; 128 leaves the amounts alone, 0 halves them.
  struct Case {
    std::vector<uint8_t> data;
    int32_t amount;
  };
  // The averages are 128, 1 and 0. An average of 1 gives a factor just above one half: 1600 x (0.5
  // + 0.5 / 128) is about 806. Data of zeros only is an exception and leaves the amounts alone
  // instead of halving them.
  for (const Case& c : {Case{{100, 9, 156}, 1600}, Case{{2, 9, 0}, 806}, Case{{0, 0, 0}, 1600}}) {
    // The second byte counts the bytes behind it: one 0 and three data bytes make 4.
    ink.job.printer_id = {0x20, 4, 0};
    ink.job.printer_id.insert(ink.job.printer_id.end(), c.data.begin(), c.data.end());
    EXPECT_NEAR(FinishDotLevels(ink.job, ink.Build(), 0, 1, false, nullptr)[100], c.amount, 2);
  }
  // There is a single data byte, but the table averages bytes 0 and 2.
  ink.job.printer_id = {0x20, 2, 0, 1};  // data that the table's places pass
  EXPECT_THROW(ink.Build(), BadResource);
}

TEST(DotLevels, FinishedTablesAreWhatTheKernelsRead) {
  // Three sizes, summed from the largest one down unless the model says otherwise.
  OneInk three({5, 4, 3}, 2);
  // Rows hold three sizes, so entry 30 is the first size of level 10. Its amounts are 50, 40 and
  // 30: summed they give 120, and 50 when the model's flag is 0.
  EXPECT_EQ(FinishDotLevels(three.job, three.Build(), 0, 1, false, nullptr)[30], 120);
  three.model.cumulative = 0;
  EXPECT_EQ(FinishDotLevels(three.job, three.Build(), 0, 1, false, nullptr)[30], 50);

  OneInk one({16});
  const DotLevelSet set = one.Build();
  for (const bool round_steps : {false, true}) {
    const auto wide = FinishDotLevels(one.job, set, 0, 2, round_steps, nullptr);
    ASSERT_EQ(wide.size(), 65536u);
    // 0x1080 is level 16 and a half in 1/256 levels: 16.5 x 16 = 264.
    EXPECT_EQ(wide[0x1080], 264);
    EXPECT_NEAR(wide[65280], 4080, 1);
    EXPECT_EQ(wide[65535], 0);
  }

  GreyLut dark;  // every grey level prints half the ink
  dark.inks = 1;
  for (int level = 0; level < 256; ++level) dark.rows.push_back(level * 128);
  // More than the 65280 of full ink; the result must stop at 4080.
  dark.rows[9] = 70000;
  const auto bent = FinishDotLevels(one.job, set, 0, 1, true, &dark);
  // Grey level 101 asks for 101 x 128 = 12928, which is level 50.5 of the ink, and 50.5 x 16 =
  // 808.
  EXPECT_EQ(bent[101], 808);
  EXPECT_EQ(bent[9], 4080);
}

TEST(DotLevels, TwoLayersShareFiveSizes) {
  OneInk ink({1, 1, 1, 1, 1}, 2);
  ink.job.ink_set = *OZR_LookupInkSet(11, 0x22, 0);  // codes 1 and 257 are layers of ink 1
  ink.model.cumulative = 0;
  for (int i = 0; i < 3; ++i) ink.model.inks.push_back(ink.model.inks[0]);
  for (int i = 0; i < 4; ++i) {
    ink.model.inks[i].ink_code = ink.job.ink_set.ink_list[i];
    // Dropping sizes from the end needs no new amounts, since each size has its own run of 256
    // levels and the shorter model reads only the first runs.
    ink.model.inks[i].size_weight.resize(ink.job.ink_set.level_max[i]);
    ink.model.inks[i].amounts = ByteReader(ink.amounts);
  }
  // Called directly because the fixture's own build renews the reader of the first ink only.
  const DotLevelSet set = BuildDotLevelSet(ink.job, ink.context, ink.model, ink.lut, true);
  const auto upper = FinishDotLevels(ink.job, set, 1, 1, false, nullptr);
  const auto lower = FinishDotLevels(ink.job, set, 257, 1, false, nullptr);
  // The upper layer prints sizes 4 and 5, which leaves its third column empty; the lower one
  // prints sizes 1 to 3.
  EXPECT_EQ((std::vector<int32_t>{upper.end() - 3, upper.end()}), (std::vector<int32_t>{255, 255, 0}));
  EXPECT_EQ((std::vector<int32_t>{lower.end() - 3, lower.end()}), (std::vector<int32_t>{255, 255, 255}));
}

TEST(DotLevels, LightInkThresholdsFollowTheBentLevels) {
  OneInk ink({16});
  ink.job.params.multi_duty[0] = 2048;
  const DotLevelSet set = ink.Build();
  // Twice the duty puts the 1600 that the record holds at level 100 at level 50 of the bent table.
  EXPECT_NEAR(MapLevelThroughTables(set.inks[0], 100), 50, 1);
}

}  // namespace
}  // namespace qxhr
