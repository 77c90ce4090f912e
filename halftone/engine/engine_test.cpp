// Creating instances, setting their values and what a job start refuses.
#include "halftone/engine/engine.h"

#include <gtest/gtest.h>

#include "halftone/engine/error.h"
#include "halftone/engine/ink_sets.h"
#include "halftone/engine/instance.h"
#include "halftone/engine/resource_maker.h"

namespace qxhr {
namespace {

// Global because the host's functions are plain pointers: the lambdas below can capture nothing.
int live_blocks = 0;

// Counts what the engine takes from the host and does not give back.
OZR_CPR_HOST_FUNC CountingHost() {
  static const ResourceMap no_resources;
  OZR_CPR_HOST_FUNC host = HostWith(no_resources);
  // Counts before calling calloc, so a request that reached the host and failed would also show up
  // as a block not given back.
  host.allocate = [](uint32_t count, uint32_t size) { return ++live_blocks, std::calloc(count, size); };
  host.release = [](void* block) { --live_blocks, std::free(block); };
  return host;
}

// A job that the sets of the resource maker can start. Tests change only the fields they are
// about.
struct JobRecords {
  OZR_CPR_IMAGE image{.input_type = kInputRgb, .pixel_offset = 3, .h_size_max = 16};
  OZR_CPR_HALFTONE halftone{.output_type = 1,
                            .intent_type = 1,
                            .ht_type = 3,
                            .h_resolution = 600,
                            .v_resolution = 600,
                            .bit_per_color = 1};
  OZR_CPR_OPTION option;
  int32_t mode = kModeHalftone;
};

TEST(Pool, ReturnsEveryBlockOnceAndOnlyItsOwn) {
  live_blocks = 0;
  const OZR_CPR_HOST_FUNC host = CountingHost();
  OzrPool* pool = OZR_PoolCreate(host.allocate, host.release);
  void* blocks[] = {OZR_PoolAlloc(pool, 8), OZR_PoolAlloc(pool, 0), OZR_PoolAlloc(pool, 8),
                    OZR_PoolAlloc(pool, 8)};
  auto counter = std::make_shared<int>();
  PoolMake<std::shared_ptr<int>>(pool, counter);
  // The pool itself, four blocks, one of them with size 0, and the shared pointer's object.
  EXPECT_EQ(live_blocks, 6);

  // Each position is a case of its own for the pool's bookkeeping, and the repeated call shows
  // that a freed block is forgotten. The third block is left for the pool's destruction.
  EXPECT_EQ(OZR_PoolFree(pool, blocks[1]), 0);  // a middle one, the first, the last
  EXPECT_EQ(OZR_PoolFree(pool, blocks[1]), kNotInPool);
  EXPECT_EQ(OZR_PoolFree(pool, blocks[0]), 0);
  EXPECT_EQ(OZR_PoolFree(pool, blocks[3]), 0);
  EXPECT_EQ(OZR_PoolFree(nullptr, blocks[2]), kNoPool);
  EXPECT_EQ(OZR_PoolAlloc(pool, UINT32_MAX), nullptr);
  // One reference is the local one, the other lies in the pool. Its return to 1 shows that
  // destruction runs destructors and does not just release memory.
  EXPECT_EQ(counter.use_count(), 2);
  EXPECT_EQ(OZR_PoolDestroy(pool), 0);
  EXPECT_EQ(counter.use_count(), 1);
  EXPECT_EQ(live_blocks, 0);
}

TEST(InkSets, KnowTheirOrdersAndLevels) {
  const auto set = OZR_LookupInkSet(1, 1, 12);
  ASSERT_TRUE(set);
  EXPECT_EQ(set->dither_index, (std::vector<int32_t>{1, 2, 3, 0}));
  // The third argument of the lookup, 12, takes the last place in the output order.
  EXPECT_EQ(set->output_order, (std::vector<int32_t>{1, 2, 3, 12}));

  const auto layered = OZR_LookupInkSet(11, 0x22, 0);
  ASSERT_TRUE(layered);
  EXPECT_EQ(layered->level_max, (std::vector<int32_t>{5, 5, 3, 3}));
  // Four inks have six outputs, since some are printed in two layers. Code 257 is 256 + 1, the
  // second layer of ink 1: its index is 0 and its layer 1. A code that the set lacks has layer -1.
  EXPECT_EQ(layered->output_order.size(), 6u);
  EXPECT_EQ(layered->InkIndex(257), 0);
  EXPECT_EQ(layered->HalftoneLayer(257), 1);
  EXPECT_EQ(layered->HalftoneLayer(1), 0);
  EXPECT_EQ(layered->HalftoneLayer(4), -1);

  EXPECT_EQ(OZR_LookupInkSet(3, 1, 0)->PlaneIndex(5), 3);
  EXPECT_EQ(OZR_LookupInkSet(2, 2, 0)->dither_index, (std::vector<int32_t>{0, 1, 2}));
  EXPECT_EQ(OZR_LookupInkSet(1012, 2, 0)->ink_list.size(), 12u);

  struct Refused {
    int32_t id, bits, substitute;
  };
  // Some of these sets exist, but not in this form: 11 is found above with layered dots and 3 with
  // one bit, and each is refused the other way round.
  for (const auto& [id, bits, substitute] :
       {Refused{11, 1, 0}, {3, 0x22, 0}, {11, 0x42, 0}, {21, 1, 0}, {1012, 1, 5}})
    EXPECT_FALSE(OZR_LookupInkSet(id, bits, substitute)) << id;
}

TEST(Instance, CreationCopiesItsBlocksOrLeavesNothing) {
  // The options in the table below only refer to these buffers, so they must live as long as the
  // cases do.
  std::vector<uint8_t> long_id(275), colours(604), table(40);
  long_id[0] = 0x30, long_id[1] = 0x10, long_id[2] = 0x01;
  colours[0] = 3, colours[1] = 2, colours[2] = 100;
  table[0] = 40;
  // Only the first byte decides between the two: 0x20 is accepted, 0x21 is not.
  const uint8_t short_id[] = {0x20, 0}, bad_id[] = {0x21, 0};

  struct Case {
    const char* name;
    int32_t output_type;
    int32_t intent_type;
    OZR_CPR_OPTION option;
    int32_t result;
    size_t printer_id, colours, table;  // bytes kept
  };
  const Case cases[] = {
      {"defaults", 1, 1, {}, 0, 0, 0, 0},
      {"short id", 1, 1, {.printer_id = short_id}, 0, 2, 0, 0},
      {"all blocks",
       1,
       1,
       {.printer_id = long_id, .calib_table = table, .user_spec_color = colours},
       0,
       275,
       604,
       40},
      {"unknown id", 1, 1, {.printer_id = bad_id}, 20005, 0, 0, 0},
      {"device inks, grey", 1010, 7, {}, 20005, 0, 0, 0},
      {"device inks, calibrated", 1010, 1, {.calib_table = table}, 20005, 0, 0, 0},
      {"no such ink set", 21, 1, {}, 20008, 0, 0, 0},
  };
  const OZR_CPR_HOST_FUNC host = CountingHost();
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    live_blocks = 0;
    JobRecords setup;
    setup.halftone.output_type = c.output_type;
    setup.halftone.intent_type = c.intent_type;
    OZR_CPR_INSTANCE* instance = nullptr;
    EXPECT_EQ(
        OZR_CPR_CreateInstanceEx(&instance, &setup.image, &setup.halftone, &c.option, &host, kModeHalftone),
        c.result);
    // A failed creation must leave the pointer null, not merely return a code.
    EXPECT_EQ(instance != nullptr, c.result == 0);
    if (instance) {
      EXPECT_EQ(instance->job.printer_id.size(), c.printer_id);
      EXPECT_EQ(instance->job.user_spec_color.size(), c.colours);
      EXPECT_EQ(instance->job.calib_table.size(), c.table);
    }
    // Also called with null after a failure. The count must be zero either way, which shows that
    // creation cleans up after itself.
    OZR_CPR_DeleteInstance(instance);
    EXPECT_EQ(live_blocks, 0);
  }
  EXPECT_EQ(OZR_CPR_GetOutputColorOrderRough(44), (std::vector<uint8_t>{1, 2, 3, 0, 4, 5, 8, 7}));
  EXPECT_TRUE(OZR_CPR_GetOutputColorOrderRough(21).empty());
}

OZR_CPR_OPTION FactorOption(int32_t factor) {
  OZR_CPR_OPTION option;
  option.multi_duty.fill(-1);
  // Sixteen characters without the terminator fill the first four int32 exactly, so the factor
  // follows in the fifth. The remaining entries stay -1.
  std::memcpy(option.multi_duty.data(), "DUTY_FACTOR_MODE", 16);
  option.multi_duty[4] = factor;
  return option;
}

class Values : public testing::Test {
 protected:
  // Runs before the members are destroyed, so the resources are still there while the instance
  // goes.
  ~Values() override { OZR_CPR_DeleteInstance(instance_); }

  // Deletes the previous instance first, so a reference returned by an earlier call is no longer
  // valid after this one.
  OzrJobParams& Create(const JobRecords& setup) {
    OZR_CPR_DeleteInstance(instance_);
    const OZR_CPR_HOST_FUNC host = HostWith(resources_);
    EXPECT_EQ(
        OZR_CPR_CreateInstanceEx(&instance_, &setup.image, &setup.halftone, &setup.option, &host, setup.mode),
        0);
    return instance_->job.params;
  }
  template <class T>
  int32_t Set(int32_t kind, const T& value) {
    // The type is lost on the way through the void pointer: the value must have the layout that
    // its kind asks for.
    return OZR_CPR_SetValue(instance_, kind, &value);
  }
  // Takes the setting by value, so a corrected dot size does not reach the test's own record.
  int32_t Start(OZR_CPR_JOB_SETTING setting = {}) { return OZR_CPR_StartJob(instance_, &setting); }

  ResourceMap resources_ = MakeHalftoneSet({.nodes = 2});
  OZR_CPR_INSTANCE* instance_ = nullptr;
};

TEST_F(Values, PlainOnesAreCheckedAgainstTheJob) {
  JobRecords rgb, cmyk, half, device, white;
  cmyk.image.input_type = kInputCmyk;
  half.halftone.h_expansion = kHalfExpansion;
  half.halftone.bit_per_color = 2;
  device.halftone.output_type = 1010;
  white.halftone.output_type = 7;
  struct Case {
    // Refers to the records above, which several cases share.
    const JobRecords& setup;
    int32_t kind, value, result;
  };
  const Case cases[] = {
      {white, OZR_LUT_ADJUST_W_PRINT_OUTPUT, 2, 0},
      {rgb, OZR_LUT_ADJUST_W_PRINT_OUTPUT, 0, 0},
      {rgb, OZR_LUT_ADJUST_W_PRINT_OUTPUT, 1, 50031},
      {device, OZR_LUT_ADJUST_W_PRINT_OUTPUT, 0, 50006},
      {rgb, OZR_LUT_ADJUST_W_PRINT_CALC_W, 0, 50005},
      {rgb, OZR_BLACK_GEN_MODE, 2, 0},
      {rgb, OZR_BLACK_GEN_MODE, 3, 50008},
      {rgb, OZR_BLACK_GEN_MODE, -1, 50008},
      {cmyk, OZR_BLANK, 1, 0},
      {rgb, OZR_BLANK, 1, 50018},
      {half, OZR_RATIO_INTERPOLATE, 1, 0},
      {rgb, OZR_RATIO_INTERPOLATE, 1, 50019},
      {half, OZR_POST_MODE, 3, 0},
      {rgb, OZR_POST_MODE, 3, 50020},
  };
  for (const Case& c : cases) {
    // A fresh instance for each case, so that no value set earlier influences the next result.
    Create(c.setup);
    EXPECT_EQ(Set(c.kind, c.value), c.result) << std::hex << c.kind << " = " << c.value;
  }
}

TEST_F(Values, DutyFactorExcludesDutyByInkAndAllowsAPreTable) {
  const uint8_t curve[] = {1, 2, 3, 4};
  const OzrPreTableValue pre_table{sizeof curve, 1, curve};
  JobRecords setup;
  Create(setup);
  EXPECT_EQ(Set(OZR_CALIB_MDF, FullDuty()), 0);
  // Without a duty factor the table is refused in both modes, but with different codes: 50020 for
  // halftoning and 50022 for tables by ink.
  EXPECT_EQ(Set(OZR_PRE_TABLE, pre_table), 50020);

  setup.mode = kModePlaneTables;
  Create(setup);
  EXPECT_EQ(Set(OZR_PRE_TABLE, pre_table), 50022);
  setup.option = FactorOption(1024);
  const OzrJobParams& params = Create(setup);
  // The option's factor and a duty by ink exclude each other, whichever values the duty has.
  EXPECT_EQ(Set(OZR_CALIB_MDF, FullDuty()), 50010);
  // An element size of 3 is refused; the same bytes with size 1 are accepted next.
  EXPECT_EQ(Set(OZR_PRE_TABLE, OzrPreTableValue{4, 3, curve}), 50023);
  EXPECT_EQ(Set(OZR_PRE_TABLE, pre_table), 0);
  EXPECT_EQ(params.pre_table.data, std::vector<uint8_t>(curve, curve + 4));
}

TEST_F(Values, InkReductionIsScaledAndBounded) {
  const BlackGenParams& params = Create({}).black_gen;
  OzrReductionRates rates{
      .reduction_rate = {0x8000}, .reduction_w_min = {5}, .w_max = 0xFF000, .w_min = 3, .rate = 16};
  EXPECT_EQ(Set(OZR_REDUCTION_RATES, rates), 0);
  // Limits are stored times 256, so 5 becomes 1280. The lower limit is multiplied by the rate as
  // well, 3 * 256 * 16 = 12288, while the upper one is not.
  EXPECT_EQ(params.reduction_w_min[0], 5 * 256);
  EXPECT_EQ(params.w_max_limit, 0xFF00000);
  EXPECT_EQ(params.w_min_limit, 3 * 256 * 16);
  // One above the highest value allowed; the next case is one below zero.
  rates.w_min = 0xFF001;
  EXPECT_EQ(Set(OZR_REDUCTION_RATES, rates), 50011);
  rates.w_min = -1;
  EXPECT_EQ(Set(OZR_REDUCTION_RATES, rates), 50011);

  // Five header bytes, then two rows of 256 values of 2 bytes. In the header 2 is the number of
  // rows, and 0, 1 is 256 in little-endian order.
  std::vector<uint8_t> table(5 + 2 * 512);
  std::copy_n(std::array<uint8_t, 5>{2, 0, 1, 2, 12}.begin(), 5, table.begin());
  // The low byte of the last value in row 1, which the colour index selects. The white index
  // selects row 0, so its last value stays 0.
  table[5 + 512 + 2 * 255] = 7;
  OzrReductionInk ink{3, {10, 20, 30, 0}, {1, 9, 4, 99}, 1, 0, table.data()};
  EXPECT_EQ(Set(OZR_REDUCTION_INK, ink), 0);
  // The largest of the first three ranges. The 99 lies beyond the three dimensions and must not
  // count.
  EXPECT_EQ(params.range_max, 9);
  EXPECT_EQ(params.reduction_color_row.at(255), 7);
  EXPECT_EQ(params.reduction_white_row.at(255), 0);
  // The table has rows 0 and 1, so 2 is the first index past its end.
  ink.reduction_white_idx = 2;
  EXPECT_EQ(Set(OZR_REDUCTION_INK, ink), 50013);
}

TEST_F(Values, LightInkThresholdsBelongToTheFirstTwoInks) {
  const OzrJobParams& params = Create({});
  EXPECT_EQ(Set(OZR_LIGHT_INK_THRESHOLDS, DutyValues{255, 128}), 0);
  EXPECT_EQ(Set(OZR_LIGHT_INK_THRESHOLDS, DutyValues{1, 1, 1}), 50016);
  EXPECT_EQ(Set(OZR_LIGHT_INK_THRESHOLDS, DutyValues{256}), 50016);
  // Still the value from the first call: the two refused ones changed nothing.
  EXPECT_EQ(params.threshold[1], 128);
}

TEST_F(Values, JobStartRefusesSettingsThatDoNotFit) {
  struct Case {
    const char* name;
    int32_t mode, black_generation;
    bool rates;
    OZR_CPR_JOB_SETTING setting;
    int32_t result;
  };
  const Case cases[] = {
      {"halftone", kModeHalftone, -1, false, {}, 0},
      {"a setting that halftoning does not read", kModeHalftone, -1, false, {.DitherOutbit = 8}, 0},
      {"bad planes", kModeHalftone, -1, false, {.InkElement = 3}, 60002},
      {"dither bits of a table", kModeSlut, -1, false, {.DitherOutbit = 8}, 60002},
      {"black alone without rates", kModeHalftone, 0, false, {}, 60002},
      {"16-bit planes with black generation", kModeHalftone, 1, true, {.InkElement = 2}, 60002},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    JobRecords setup;
    setup.mode = c.mode;
    Create(setup);
    // A negative mode means that none is set, as SetValue would refuse -1. The job then keeps its
    // default.
    EXPECT_TRUE(c.black_generation < 0 || Set(OZR_BLACK_GEN_MODE, c.black_generation) == 0);
    // Rates of zero are enough to count as given. In the last case they satisfy black generation,
    // so the refusal comes from the 16-bit planes.
    EXPECT_TRUE(!c.rates || Set(OZR_REDUCTION_RATES, OzrReductionRates{}) == 0);
    EXPECT_EQ(Start(c.setting), c.result);
  }
  // Stays at its defaults: without a process the call is refused before the lines are looked at.
  ConvertCall call;
  uint8_t* rows[8] = {};
  EXPECT_EQ(OZR_CPR_Halftone(instance_, rows, nullptr, call), 90002);  // the last case did not start
}

}  // namespace
}  // namespace qxhr
