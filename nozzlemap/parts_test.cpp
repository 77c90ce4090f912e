// Exact values of the engine's parts, where a page alone wouldn't show which of them is wrong.
#include <gtest/gtest.h>

#include "nozzlemap/commands.h"
#include "nozzlemap/masks.h"
#include "nozzlemap/raster_buffer.h"
#include "nozzlemap/resource_maker.h"
#include "nozzlemap/tables.h"

namespace qxhr {
namespace {

using Bytes = std::vector<uint8_t>;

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
    Bytes packed, blank;
    NmPackBits(Bytes(length), 3, packed);
    NmPackBlank(length, 3, blank);
    EXPECT_EQ(packed, blank) << length;
  }
}

TEST(RasterBuffer, SharesTheDotsOfALineAmongSlices) {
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
      dot = (dot + sequences[m][i] * (m + 1)) % 64;
      EXPECT_EQ(row.bytes[8 * i + dot / 8], 0x80 >> dot % 8) << "mask " << m << ", pattern " << i;
    }
  }
}

TEST(Tables, FindStepsShiftsAndGroups) {
  NmTblNozzleMask mask;
  mask.enabled = true;
  mask.steps = 3;
  mask.rows = {{{0, 10, 20}, {5, 6, 7}, {}, {}}, {{3, 10, 20}, {5, 6, 7}, {}, {}}};
  mask.Expand(25);
  for (const auto& row : mask.rows) {
    const std::pair<int, int> expected[] = {{0, 5}, {9, 5}, {10, 6}, {19, 6}, {20, 7}, {24, 7}};
    for (const auto& [nozzle, value] : expected) EXPECT_EQ(row.value_of_nozzle[nozzle], value) << nozzle;
  }
  NmTblInkShift shift;
  shift.enabled = true;
  shift.scale = 100;
  shift.source_rows = {0, 1};
  shift.inks = {4, 9};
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

TEST(Resource, RefusesNumbersThatNothingCanBeDoneWith) {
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
  EXPECT_EQ(code_of([](NmCoreModel& m) { m.unit = 1; }), 20101);
  EXPECT_EQ(code_of([](NmCoreModel& m) { m.paper_sources = 2; }), 20102);
  EXPECT_EQ(code_of([](NmCoreModel& m) { m.group_nozzles = {}; }), 20809);
}

}  // namespace
}  // namespace qxhr
