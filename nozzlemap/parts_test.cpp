// Exact values of the engine's parts, where a page alone wouldn't show which of them is wrong.
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

#include "nozzlemap/commands.h"
#include "nozzlemap/logic.h"
#include "nozzlemap/masks.h"
#include "nozzlemap/raster_buffer.h"
#include "nozzlemap/resource_maker.h"
#include "nozzlemap/tables.h"

namespace qxhr {
namespace {

using Bytes = std::vector<uint8_t>;

// The code as it is defined, byte by byte.
Bytes PackPlainly(const Bytes& line, int mode) {
  // The size of `mode` is the shortest run worth coding, from 1 to 128; its sign chooses how a
  // literal begins. An empty line gives no code.
  const size_t shortest = std::abs(mode);
  Bytes code;
  size_t at = 0;
  const auto run_at = [&](size_t from) {
    size_t run = 1;
    while (run < 128 && from + run < line.size() && line[from + run] == line[from]) ++run;
    return run;
  };
  const auto add_literal = [&](size_t length) {
    code.push_back(uint8_t(length - 1));
    code.insert(code.end(), line.begin() + at, line.begin() + at + length);
    at += length;
  };
  while (at < line.size() && line.size() - at >= shortest) {
    if (const size_t run = run_at(at); run >= shortest) {
      // A run is one byte, 1 minus its length, and then the value: 5 gives 0xFC and the longest,
      // 128, gives 0x81. run_at stops at 128 to stay within that.
      code.insert(code.end(), {uint8_t(1 - int(run)), line[at]});
      at += run;
      continue;
    }
    // A positive mode takes the first `shortest` bytes unseen, a negative one a whole short run;
    // then both go on to the next codable run. For 0 0 1 1 1 1 2, mode 3 takes 0 0 1 and leaves
    // three ones, while mode -3 takes 0 0 and leaves four.
    size_t literal = mode > 0 ? shortest : run_at(at);
    while (literal < 127 && at + literal < line.size() && run_at(at + literal) < shortest) ++literal;
    add_literal(literal);
  }
  if (at < line.size()) add_literal(line.size() - at);
  return code;
}

TEST(RunLengthCode, EqualsThePlainCoderOnAnyLine) {
  std::mt19937 random(1);
  for (int i = 0; i < 20000; ++i) {
    // Few values and a chance of stays / 8 to repeat the last byte make both long runs and dense
    // literals; lines of up to 399 bytes go well past the limits of 127 and 128.
    const int values = 1 + random() % 3, stays = random() % 8;
    Bytes line(random() % 400), code;
    for (size_t x = 1; x < line.size(); ++x)
      line[x] = int(random() % 8) < stays ? line[x - 1] : uint8_t(random() % values);
    const int mode = i % 4 ? 3 - int(random() % 7) : int(random() % 256) - 128;
    if (mode == 0) continue;
    NmPackBits(line, mode, code);
    ASSERT_EQ(code, PackPlainly(line, mode)) << "mode " << mode << ", line " << i;
  }
}

TEST(RunLengthCode, CodesRunsAndLiterals) {
  const struct {
    Bytes line;
    int mode;
    Bytes code;
  } cases[] = {{{0, 0, 1, 1, 1, 1, 2}, 3, {2, 0, 0, 1, 0xFE, 1, 0, 2}},
               {{0, 0, 1, 1, 1, 1, 2}, -3, {1, 0, 0, 0xFD, 1, 0, 2}},
               {{5, 5, 5, 5, 5, 6, 7, 7, 7, 7, 7, 7, 8}, 3, {0xFC, 5, 2, 6, 7, 7, 0xFD, 7, 0, 8}},
               {{5, 5, 5, 5, 5, 6, 7, 7, 7, 7, 7, 7, 8}, -3, {0xFC, 5, 0, 6, 0xFB, 7, 0, 8}}};
  for (const auto& c : cases) {
    Bytes code;
    NmPackBits(c.line, c.mode, code);
    EXPECT_EQ(code, c.code) << c.mode;
  }
  // A blank line has the same code whichever way it is made.
  for (const int length : {1, 2, 3, 127, 128, 129, 130, 131, 500}) {
    // A run ends at 128: lengths 129 and 130 leave one or two zeros for a literal, 131 leaves
    // three, which is a run again.
    Bytes packed, blank;
    NmPackBits(Bytes(length), 3, packed);
    NmPackBlank(length, 3, blank);
    EXPECT_EQ(packed, blank) << length;
  }
}

TEST(CommandWriter, WritesVslK) {
  Bytes sent;
  NmEnvironment environment;
  environment.raster_out_param = &sent;
  environment.raster_out = [](void* bytes, const uint8_t* data, int32_t length, uint8_t) -> int32_t {
    static_cast<Bytes*>(bytes)->insert(static_cast<Bytes*>(bytes)->end(), data, data + length);
    return 1;
  };
  // After ESC and two letters come the length 2, low byte first, and two bytes that end in the
  // argument. The writer is a temporary, gone before `sent` is compared.
  NmCommandWriter(environment, {}).WriteVslK(2);
  EXPECT_EQ(sent, (Bytes{0x1B, '(', 'K', 2, 0, 0, 2}));
}

TEST(RasterBuffer, SharesTheDotsOfALineAmongSlices) {
  // Dot d goes to slice d % slices. 0x1B holds the two-bit dots 0, 1, 2, 3: slice 0 gets 0 and 2
  // as 0x08, slice 1 gets 1 and 3 as 0x4C, with a gap after each since a group of one is narrower
  // than two slices. With group and slices equal the dots close up, so 0xAA, 0x55 give 0xF0, 0x0F.
  const struct {
    int group, slices, bits;
    Bytes input, expected;  // the first byte of each slice
  } cases[] = {{2, 2, 1, {0xAA, 0x55}, {0xF0, 0x0F}},
               {2, 2, 1, {0xFF, 0xFF}, {0xFF, 0xFF}},
               {1, 2, 1, {0xFF}, {0xAA, 0xAA}},
               {1, 2, 2, {0x1B}, {0x08, 0x4C}},
               {3, 3, 1, {0xFF, 0, 0}, {0xE0, 0xE0, 0xC0}}};
  for (const auto& c : cases) {
    NmResource resource;
    resource.resolution_x = c.group;
    resource.fire_resolution = 1;
    resource.slices = c.slices;
    resource.bits = c.bits;
    NmRasterBuffer buffer(resource, {int32_t(c.input.size()), 1, 1, 4});
    const uint8_t* input = c.input.data();
    EXPECT_TRUE(buffer.AddLine(5, {&input, 1}, int32_t(c.input.size())));
    for (int slice = 0; slice < c.slices; ++slice)
      EXPECT_EQ(*buffer.Find(5, 0, 0, slice).data, c.expected[slice]);
    buffer.AddBlankLine(5);
    EXPECT_EQ(buffer.Find(5, 0, 0, 0).data, nullptr);
  }
  NmResource odd;
  odd.resolution_x = 5;
  odd.fire_resolution = 1;
  EXPECT_THROW(NmRasterBuffer(odd, {4, 1, 1, 4}), NmError);
}

// The sequences decide which dots of a line go first; a printer's masks are made for them.
TEST(Masks, TurnTheirPatternsByTheirSequences) {
  NmResource resource;
  // One dot in 64, so each turn shows as a single bit.
  resource.base_patterns = {0x80000000, 0};
  resource.phase_offsets = {0};
  resource.masks.resize(2);
  resource.masks[0].flags = kNmMaskRotating63;
  resource.masks[1].flags = kNmMaskRotating31;
  for (NmMaskDefinition& mask : resource.masks) {
    mask.rows = 1;
    mask.values = {0};
  }
  NmMasks masks(resource);
  const std::vector<int> sequences[] = {{58, 57, 44, 3, 46}, {26, 25, 12, 3, 14}};
  for (int m = 0; m < 2; ++m) {
    const NmMaskRow row = masks.Pattern(resource.masks[m], 0)->Row(1, 0, 0, 0);
    int dot = 0;
    for (int i = 0; i < 5; ++i) {
      // Turns add up modulo 64, by the sequence's number in the first mask and by twice that in
      // the second. For the first: 58, then 58 + 57 - 64 = 51, which is bit 3 from the left in
      // byte 6 of the second pattern, byte 14 of the row.
      dot = (dot + sequences[m][i] * (m + 1)) % 64;
      EXPECT_EQ(row.bytes[8 * i + dot / 8], 0x80 >> dot % 8) << "mask " << m << ", pattern " << i;
    }
  }
}

TEST(Tables, FindStepsShiftsAndGroups) {
  NmTblNozzleMask ink_steps;
  ink_steps.enabled = true;
  ink_steps.steps = 3;
  // A row lists where each step starts. Nozzles before the first start belong to step 0, as nozzle
  // 0 in the second row does, and the last step has no end.
  ink_steps.rows = {{{0, 10, 20}, {}, {}}, {{3, 10, 20}, {}, {}}};
  for (const int row : {0, 1}) {
    const std::pair<int, int> expected[] = {{0, 0}, {9, 0}, {10, 1}, {19, 1}, {20, 2}, {24, 2}};
    for (const auto& [nozzle, step] : expected)
      EXPECT_EQ(ink_steps.StepOfNozzle(row, nozzle), step) << nozzle;
  }
  NmTblInkShift shift;
  shift.enabled = true;
  shift.scale = 100;
  shift.source_rows = {0, 1};
  shift.inks = {4, 9};
  // Each pair is a numerator and a denominator: 100 * 3 / 4 = 75.
  shift.Compute({{{3}, {4}}, {{-3}, {4}}});
  EXPECT_EQ(shift.Lookup(4, 0), 75);
  EXPECT_EQ(shift.Lookup(9, 0), -75);
  EXPECT_EQ(shift.Lookup(1, 0), 75) << "inks that are not listed are like the first";
  NmTblGroupSwitch groups;
  groups.enabled = true;
  groups.groups = 4;
  groups.kinds = {1, 1};
  groups.inks = {4, 9};
  const int16_t used[] = {0, 2};
  groups.SetKindOffsets(1, used);
  EXPECT_EQ(groups.ValueByInk(9), 1);
}

// What the host doesn't set leaves all steps; a list leaves those that it names, in the rows of kind 2.
TEST(Tables, FilterSteps) {
  // `selected` counts the lists from 1, so 1 keeps steps 0 and 2, and 2 keeps step 1. Both 0 and
  // 3, which is past the last list, drop nothing.
  NmTblMaskFilter filter{true, {1, 2}, {4, 9}, {{0, 2}, {1}}, 0};
  const auto dropped = [&](uint8_t ink) {
    std::vector<int> steps;
    for (const int step : {0, 1, 2})
      if (filter.Drops(ink, step)) steps.push_back(step);
    return steps;
  };
  EXPECT_EQ(dropped(9), std::vector<int>{});
  filter.selected = 1;
  EXPECT_EQ(dropped(9), std::vector<int>{1});
  EXPECT_EQ(dropped(4), std::vector<int>{});
  filter.selected = 2;
  EXPECT_EQ(dropped(9), (std::vector<int>{0, 2}));
  filter.selected = 3;
  EXPECT_EQ(dropped(9), std::vector<int>{});
}

// A page can change to the unit's other modes, and to one for its bottom.
TEST(Logic, PlansOtherModesFromTheirSlots) {
  NmCoreModel model = InterleavedModel({{0, 7, 0}}, 5, 2);
  model.modes.resize(4, model.modes[0]);
  for (int slot = 0; slot < 4; ++slot) model.modes[slot].key = slot + 1;
  model.modes[1].rules[0].feeds = {3};
  NmModeModel& bottom_mode = model.modes[3];
  bottom_mode.rules.resize(3, bottom_mode.rules[0]);
  bottom_mode.rules[0].end = 15;
  bottom_mode.rules[1].code = 2;
  bottom_mode.rules[1].start = 20;
  bottom_mode.rules[2].code = 5;
  const NmResource resource = NmReadResource(model.Item(), 0, 0);
  NmLogicEngine logic(resource, 0);
  const uint8_t ink = 7;
  int64_t position = 0;
  logic.StartPage(100, {&ink, 1});
  EXPECT_EQ(logic.FirstScan(), -4);
  const NmLogicEngine::Bottom bottom = logic.BottomStart();
  // Scans lie at -4 + 5n. The last nozzle, 8 lines down, reaches 99 from the scan at 91 and 104
  // from the one at 96.
  EXPECT_EQ(bottom.position, 96) << "the first scan whose last nozzle leaves the page";
  EXPECT_EQ(bottom.position + bottom.distance, 100 + 20);

  EXPECT_EQ(logic.Replan(1, 10), 6);
  ASSERT_TRUE(logic.NextScan(position));
  // 6 + 3, the feed given to slot 1 above.
  EXPECT_EQ(position, 9);
  EXPECT_EQ(logic.Replan(0, 0), -4) << "from the first scan again";
  ASSERT_TRUE(logic.NextScan(position));
  EXPECT_EQ(logic.Replan(3, 0), 1) << "from the current scan on";
  EXPECT_EQ(logic.plan().reach.length, 120);
  EXPECT_THROW(logic.Replan(4, 0), NmError);
}

// The lines of groups that the host doesn't use are none of the head's.
TEST(Logic, CountsTheHeadAsTheModeTells) {
  NmCoreModel model = TwoSegmentModel({0, 7, 0});
  model.modes[0].shift_range = 30;
  for (const uint32_t flag : {0u, 1u << 16}) {
    model.modes[0].flags = flag;
    const NmResource resource = NmReadResource(model.Item(), 0, 0);
    NmLogicEngine logic(resource, 0);
    EXPECT_EQ(logic.ModeHeadLines(), flag ? 30 : 0);
    // Of two groups just the first is used, so with the flag the head loses the lines of the
    // other: nozzles less the overlap, times the pitch.
    logic.group_switch = {true, 2, {1}, {7}, {}, 0};
    const int16_t first_group = 0;
    logic.group_switch.SetKindOffsets(1, {&first_group, 1});
    const int lines = flag ? (model.group_nozzles[0] - model.group_overlaps[0]) * model.modes[0].pitch : 0;
    EXPECT_EQ(logic.ModeHeadLines(), flag ? 30 - lines : 0);
    EXPECT_EQ(logic.ExtraHeadLines(), -lines);
  }
}

TEST(Resource, KeepsTheNozzleList) {
  NmCoreModel model = InterleavedModel({{0, 7, 0}}, 5, 2);
  model.flags = 1 << 17;
  // Two bytes a number, low byte first: the value 9, the count 2, then nozzles 3 and 4.
  model.blocks = {{9, 0, 2, 0, 3, 0, 4, 0}};
  const NmResource resource = NmReadResource(model.Item(), 0, 0);
  EXPECT_EQ(resource.nozzle_list.value, 9);
  EXPECT_EQ(resource.nozzle_list.nozzles, (std::vector<int>{3, 4}));
}

TEST(Resource, RefusesNumbersThatNothingCanBeDoneWith) {
  // Reads a good model with one number spoilt and returns the error's code, or 0 when nothing is
  // thrown. Other kinds of exception pass through and fail the test.
  const auto code_of = [](auto spoil) {
    NmCoreModel model = InterleavedModel({{0, 7, 0}}, 5, 2);
    spoil(model);
    try {
      NmReadResource(model.Item(), 0, 0);
      return 0;
    } catch (const NmError& error) {
      return error.code();
    }
  };
  EXPECT_EQ(code_of([](NmCoreModel&) {}), 0);
  EXPECT_EQ(code_of([](NmCoreModel& m) { m.resolution_y = 0; }), 20809);
  EXPECT_EQ(code_of([](NmCoreModel& m) { m.fire_resolution = 0; }), 20809);
  EXPECT_EQ(code_of([](NmCoreModel& m) { m.bits = 3; }), 20809);
  // This resource and the next don't fit the unit and the paper source asked for, both 0 here, and
  // each has a code of its own.
  EXPECT_EQ(code_of([](NmCoreModel& m) { m.unit = 1; }), 20101);
  EXPECT_EQ(code_of([](NmCoreModel& m) { m.paper_sources = 2; }), 20102);
  EXPECT_EQ(code_of([](NmCoreModel& m) { m.group_nozzles = {}; }), 20809);
}

}  // namespace
}  // namespace qxhr
