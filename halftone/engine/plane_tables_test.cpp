#include "halftone/engine/plane_tables.h"

#include <gtest/gtest.h>

#include <cstring>

#include "halftone/engine/grid.h"
#include "halftone/engine/instance.h"
#include "halftone/engine/resource_maker.h"

namespace qxhr {
namespace {

// Six inks whose planes have another order, or some with no plane at all.
ResourceMap Resources(const std::vector<uint8_t>& inks, const std::vector<uint8_t>& planes) {
  ResourceMap resources = MakeHalftoneSet({.nodes = 3});
  const size_t count = planes.size();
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
  const std::vector<int32_t> positions = InitGridAxisTable(3, 64, 1);
  const std::array<uint8_t, 3> pixel = {static_cast<uint8_t>(positions[10]),
                                        static_cast<uint8_t>(positions[5]),
                                        static_cast<uint8_t>(positions[63])};
  std::array<uint8_t, 6> inks;
  ASSERT_EQ(OZR_CPR_ConvertSample(engine.get(), pixel.data(), inks.data()), 0);
  const uint8_t* node = &tables.nodes[((10 * 64 + 5) * 64 + 63) * 8];
  EXPECT_EQ(std::vector<uint8_t>(node, node + 6), std::vector<uint8_t>(inks.begin(), inks.end()));
  const uint8_t* last = &tables.resource_nodes[26 * 8];  // twice the inks, by the job's factor
  EXPECT_EQ(std::vector<uint8_t>(last, last + 8), (std::vector<uint8_t>{255, 170, 102, 84, 254, 126, 0, 0}));
  EXPECT_TRUE(tables.direct.empty());
  EXPECT_EQ(tables.places.size(), 256u);
  EXPECT_EQ(tables.places[255], 0);  // the last node
  EXPECT_EQ(tables.places[253], 2);
  EXPECT_EQ(tables.pre_table, (TableBytes{0, 200, 255}));

  EXPECT_EQ(tables.screens.index, std::vector<size_t>(6));
  EXPECT_EQ(tables.screens.offsets[4].y, 6);
  ASSERT_EQ(tables.levels.size(), 1u);
  EXPECT_EQ(tables.level_index[0], std::vector<int32_t>(6));
  EXPECT_EQ(tables.levels[0].amounts.size(), 3 * 512u);  // the lone size three times a level
  EXPECT_EQ(ByteReader(tables.levels[0].amounts).U16(2 * (3 * 200 + 2)), 3200);
  EXPECT_EQ(ByteReader(tables.level_curves[0]).U16(512 * 5 + 2 * 100), 1600);
}

TEST(PlaneTables, RefuseInksWithoutAPlane) {
  Start(Resources({1, 2, 3, 0, 4, 5, 17}, {1, 2, 3, 0, 17}), 25, kModePlaneTables, 60008);
}

}  // namespace
}  // namespace qxhr
