/*
 * Checks the byte tables from three sides: against what the engine itself computes for the same
 * resources, against exact sizes and checksums for the various forms of job, and by jobs that must
 * be refused. The first side starts real instances through the public calls, once for the tables
 * and once for halftoning. The others mostly build from a hand-made job, changed before its
 * resources are built.
 */
#include "halftone/engine/plane_tables.h"

#include <gtest/gtest.h>

#include <cstring>

#include "common/crc32.h"
#include "halftone/engine/grid.h"
#include "halftone/engine/hand_made_job.h"
#include "halftone/engine/instance.h"
#include "halftone/engine/resource_maker.h"

namespace qxhr {
namespace {

// Six inks whose planes have another order, or some with no plane at all.
ResourceMap Resources(const std::vector<uint8_t>& inks, const std::vector<uint8_t>& planes) {
  ResourceMap resources = MakeHalftoneSet({.nodes = 3});
  const size_t count = planes.size();
  // Each plane gets its own share of a colour, so that a mixed-up order shows: for an input of 255
  // the six planes hold 255, 127, 85, 63, 51 and 42.
  resources[kRgbTable] = MakeColorTable({.nodes = 3, .ink_codes = planes, .inks = [=](auto* rgb, auto* out) {
                                           for (size_t i = 0; i < count; ++i)
                                             out[i] = static_cast<uint8_t>(rgb[i % 3] / (i + 1));
                                         }});
  DotModelSpec dots = OneDotSize();
  dots.ink_codes = inks;
  resources[kOneDotSize] = MakeDotModels(dots);
  resources[kPhases] = MakePhases(std::vector<std::array<uint8_t, 6>>(inks.size(), {0, 1, 5, 0, 1, 6}));
  return resources;
}

// Creates an instance, sets an input curve and starts the job. The curve is accepted only in the
// mode for plane tables; elsewhere the call must return 50020. The checks are EXPECT because
// ASSERT cannot stand in a function that returns a value.
InstancePointer Start(const ResourceMap& resources, int32_t output_type, int32_t mode, int32_t result = 0) {
  const OZR_CPR_IMAGE image{.input_type = kInputRgb, .pixel_offset = 3, .h_size_max = 16};
  const OZR_CPR_HALFTONE halftone{.output_type = output_type,
                                  .intent_type = 1,
                                  .ht_type = 3,
                                  .h_resolution = 600,
                                  .v_resolution = 600,
                                  .bit_per_color = 1};
  OZR_CPR_OPTION option;
  option.multi_duty.fill(-1);
  // The 16 characters fill the first four entries and the factor follows in the fifth. 2048
  // doubles the amounts.
  std::memcpy(option.multi_duty.data(), "DUTY_FACTOR_MODE", 16);
  option.multi_duty[4] = 2048;
  const OZR_CPR_HOST_FUNC host = HostWith(resources);
  OZR_CPR_INSTANCE* instance = nullptr;
  EXPECT_EQ(OZR_CPR_CreateInstanceEx(&instance, &image, &halftone, &option, &host, mode), 0);
  const std::array<uint8_t, 3> curve = {0, 100, 200};
  const OzrPreTableValue pre_table{curve.size(), 1, curve.data()};
  EXPECT_EQ(OZR_CPR_SetValue(instance, OZR_PRE_TABLE, &pre_table), mode == kModePlaneTables ? 0 : 50020);
  OZR_CPR_JOB_SETTING setting;
  EXPECT_EQ(OZR_CPR_StartJob(instance, &setting), result);
  return InstancePointer(instance);
}

TEST(PlaneTables, HoldTheEnginesTablesInInkOrder) {
  const ResourceMap resources = Resources({1, 2, 3, 0, 4, 5}, {1, 4, 2, 5, 3, 0});
  const InstancePointer owner = Start(resources, 3, kModePlaneTables),
                        engine = Start(resources, 3, kModeHalftone);
  const PlaneTableSet& tables = *owner->plane_tables;
  // Takes input values that lie on nodes of the working grid, so the engine's answer can be
  // compared with a stored node directly.
  const std::vector<int32_t> positions = InitGridAxisTable(3, 64, 1);
  const std::array<uint8_t, 3> pixel = {static_cast<uint8_t>(positions[10]),
                                        static_cast<uint8_t>(positions[5]),
                                        static_cast<uint8_t>(positions[63])};
  std::array<uint8_t, 6> inks;
  ASSERT_EQ(OZR_CPR_ConvertSample(engine.get(), pixel.data(), inks.data()), 0);
  // The first colour moves slowest and the last fastest. A row has 8 bytes, six inks and two of
  // padding.
  const uint8_t* node = &tables.nodes[((10 * 64 + 5) * 64 + 63) * 8];
  EXPECT_EQ(std::vector<uint8_t>(node, node + 6), std::vector<uint8_t>(inks.begin(), inks.end()));
  // Node 26 is the last of 3 * 3 * 3. Doubled and capped, its planes hold 255, 254, 170, 126, 102
  // and 84. Ink 2 is in the third plane and so comes second with 170, while ink 4 is in the second
  // and comes fifth with 254.
  const uint8_t* last = &tables.resource_nodes[26 * 8];  // twice the inks, by the job's factor
  EXPECT_EQ(std::vector<uint8_t>(last, last + 8), (std::vector<uint8_t>{255, 170, 102, 84, 254, 126, 0, 0}));
  EXPECT_TRUE(tables.direct.empty());
  // 64 nodes of 4 bytes each. The last place is node 2, the end of a resource axis with three
  // nodes, and the 2 stands in its second byte.
  EXPECT_EQ(tables.places.size(), 256u);
  EXPECT_EQ(tables.places[255], 0);  // the last node
  EXPECT_EQ(tables.places[253], 2);
  // Doubled as well: 100 becomes 200, and 200 would be 400 but stops at 255.
  EXPECT_EQ(tables.pre_table, (TableBytes{0, 200, 255}));

  EXPECT_EQ(tables.screens.index, std::vector<size_t>(6));
  EXPECT_EQ(tables.screens.offsets[4].y, 6);
  // All six inks have equal dots, so one table serves them and each index is 0.
  ASSERT_EQ(tables.levels.size(), 1u);
  EXPECT_EQ(tables.level_index[0], std::vector<int32_t>(6));
  EXPECT_EQ(tables.levels[0].amounts.size(), 3 * 512u);  // the lone size three times a level
  // Level 200, third column of a table ordered by rows, at two bytes an entry.
  EXPECT_EQ(ByteReader(tables.levels[0].amounts).U16(2 * (3 * 200 + 2)), 3200);
  // The sixth ink's curve, after five of 512 bytes. Level 100 stands at 100 * 16.
  EXPECT_EQ(ByteReader(tables.level_curves[0]).U16(512 * 5 + 2 * 100), 1600);
}

TEST(PlaneTables, RefuseInksWithoutAPlane) {
  // Inks 4 and 5 have dots but no plane, so the tables have nowhere to take their values from, and
  // starting the job must fail.
  Start(Resources({1, 2, 3, 0, 4, 5, 17}, {1, 2, 3, 0, 17}), 25, kModePlaneTables, 60008);
}

// Everything in a row, numbers as 32 bits.
ResourceBytes AllOf(const PlaneTableSet& tables) {
  ByteWriter all;
  const auto number = [&](int64_t value) { all.U32(static_cast<uint32_t>(value)); };
  const auto bytes = [&](const TableBytes& table) {
    // The length goes in front, so a byte that moves from one table to the next changes the
    // checksum. The order of the fields below counts too: changing it changes the expected values.
    number(static_cast<int64_t>(table.size()));
    for (const uint8_t byte : table) all.U8(byte);
  };
  for (const int32_t value : {tables.dimensions, tables.node_grid, tables.resource_grid}) number(value);
  for (const TableBytes* table :
       {&tables.nodes, &tables.resource_nodes, &tables.direct, &tables.places, &tables.gradation,
        &tables.inverse_gradation, &tables.axis_map, &tables.pre_table, &tables.identity_ramp})
    bytes(*table);
  for (const PrinterScreen& screen : tables.screens.tables)
    for (const uint16_t entry : screen.entries) number(entry);
  for (const size_t index : tables.screens.index) number(static_cast<int64_t>(index));
  for (const DitherOffset& offset : tables.screens.offsets) number(offset.x), number(offset.y);
  for (const PlaneLevelTable& level : tables.levels) {
    bytes(level.amounts);
    for (const DoubleGamma& gamma : {level.dec, level.sml}) number(gamma.at_0), number(gamma.at_255);
  }
  for (const auto& index : tables.level_index)
    for (const int32_t table : index) number(table);
  for (const TableBytes& curves : tables.level_curves) bytes(curves);
  for (const int32_t size : tables.diffused_size) number(size);
  return all.Take();
}

// Checksums of the tables that a plain model makes.
TEST(PlaneTables, EveryFormHasItsExactBytes) {
  // Each case changes a fresh job. The size is checked beside the checksum, which tells a table of
  // another length from one with other values.
  struct Case {
    const char* name;
    int32_t output_type, bits;
    std::function<void(HandMadeJob&, OZR_CPR_JOB_SETTING&)> change;
    size_t size;
    uint32_t checksum;
  };
  const Case cases[] = {
      {"16 bits, with a direct table, a curve for the inputs and places for all of them", 2, 1,
       [](auto& job, auto& setting) {
         // Assigning the whole setting puts every field not named here back to its default. The
         // one-byte input curve meets two-byte inks, so its values must be widened.
         setting = {.InkElement = 2, .GridTableType = 256};
         job.AddDirectTable();
         job.job.params.pre_table = {1, {0, 10, 200}};
       },
       6282, 0x438CCAC9},
      {"8 bits, with duty, amounts by size and other dots in black lines", 3, 2,
       [](auto& job, auto& setting) {
         // Order type 0 puts all levels of one size together, and calibration 0 keeps the dots
         // from counting as finished.
         setting.SmlOrderType = setting.SmlDirectCalib = 0;
         job.AddDirectTable();
         job.job.params.multi_duty = {512, 700, 1100, 4096, 0, 1};
         // The black model starts as a copy, and only ink 2 gets other weights, so both shared and
         // new level tables come up.
         job.context.black_dot_models = job.context.dot_models;
         job.context.black_dot_models->inks[2].size_weight = {2, 4, 6};
       },
       12014, 0x6CDF29CF},
      {"error diffusion in two layers", 11, 0x22,
       [](auto& job, auto&) {
         job.kind = 0;
         job.job.halftone.ht_type = 5;
         std::fill_n(job.amounts[2].begin(), 512, uint8_t{0});  // its smallest size
         // An ink without any amounts is to reach the 0 of SmallestSize.
         job.amounts[3].assign(job.amounts[3].size(), 0);
       },
       8512, 0x82B9C1A8},
      {"error diffusion with one size that never prints", 1, 1,
       [](auto& job, auto&) {
         job.kind = 0;
         job.job.halftone.ht_type = 6;
         // A lone size counts as size 1 even when no level prints it, unlike the empty ink of the
         // case before.
         job.amounts[2].assign(job.amounts[2].size(), 0);
       },
       5360, 0x5E1C4F4D},
      {"grey inks for a caller that bends the dots", 3, 1,
       [](auto& job, auto& setting) {
         job.MakeGrey();
         // SmlExtra brings the direct grey table and the axis map, and leaves the dots unbent.
         setting.SmlExtra = setting.DitherOrderType = 1;
         setting.InkElement = 2;
         setting.SmlDirectCalib = 0;
       },
       8684, 0xF5EAC5E7},
      {"bent by the grey inks", 1, 2,
       [](auto& job, auto& setting) {
         job.MakeGrey();
         setting.SmlDirectCalib = 0;
         job.job.params.multi_duty[0] = 512;
       },
       8712, 0xEF94678E},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    HandMadeJob job(c.output_type, c.bits);
    job.job.mode = kModePlaneTables;
    // The middle node lies off the centre, so the places between nodes are not evenly spaced. It
    // is set before the change, which may replace it.
    job.context.lut.node_positions = {0, 100, 255};
    c.change(job, job.job.setting);
    const OzrResourceSet set = job.Build();
    const ResourceBytes all = AllOf(BuildPlaneTables(job.job, job.context, set));
    EXPECT_EQ(all.size(), c.size);
    EXPECT_EQ(Crc32(all), c.checksum);
  }
}

TEST(PlaneTables, RefuseScreensAndInputCurvesOfOtherSizes) {
  HandMadeJob job(1);
  job.job.mode = kModePlaneTables;
  // Two-byte inks leave room for a two-byte input curve, so the refusal below comes from its width
  // differing from the job's input.
  job.job.setting.InkElement = 2;
  job.context.lut.node_positions = {0, 255};
  const auto build = [&] { BuildPlaneTables(job.job, job.context, job.Build()); };
  // Shows that the job is accepted as it stands, so each throw below is due to the one change
  // before it.
  EXPECT_NO_THROW(build());
  job.job.params.pre_table = {2, {0, 0}};
  EXPECT_THROW(build(), BadResource);
  // The curve must go first, or it would cause the next throw before the screens are compared.
  job.job.params.pre_table = {};
  job.tiles.resize(2, job.tiles[0]);
  job.tiles[1].height = 3;
  EXPECT_THROW(build(), BadResource);
}

}  // namespace
}  // namespace qxhr
