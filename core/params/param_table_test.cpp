#include "core/params/param_table.h"

#include <gtest/gtest.h>

#include <cmath>

namespace qxhr {
namespace {

constexpr int32_t kId = 768;
constexpr Result kRange = QXHR_ERR_PARAM_OUTRANGE, kNull = QXHR_ERR_PARAM_NOT_SUPPORT;

struct OneParam : ParamTable {
  explicit OneParam(int32_t type, ParamLimits limits = {}) {
    Reset();
    ParamEntry* entry = GetItem(kId);
    entry->id = kId;
    entry->type = type;
    entry->limits = std::move(limits);
    ResetValue(kId);
  }
};

ParamLimits Ranges(std::vector<IntRange> ranges) {
  return {kCheckRanges, std::move(ranges), {}, 0, {}, false};
}

TEST(ParamTable, KnowsItsIdentifiers) {
  ParamTable table;
  table.Reset();
  for (const int32_t id : {256, 316, 532, 869, 1670, 2058, 2364}) EXPECT_TRUE(table.GetItem(id)) << id;
  for (const int32_t id : {-1, 0, 255, 317, 533, 2365, 2366, 1 << 30}) EXPECT_FALSE(table.GetItem(id)) << id;
  const struct {
    int32_t id, public_id;
  } kPublic[] = {{258, 102}, {520, 208}, {796, 322}, {1570, 622}, {2058, 810}, {260, -1}, {786, -1}};
  for (const auto& pair : kPublic) EXPECT_EQ(BuiltInPublicId(pair.id), pair.public_id) << pair.id;
}

TEST(ParamTable, ChecksScalars) {
  OneParam table(kParamSint32, Ranges({{0, 5}, {8, 9}}));
  const int32_t five[] = {5, 5}, six = 6;
  EXPECT_EQ(table.SetValue(kId, five, 1, true), 0u);
  EXPECT_EQ(table.SetValue(kId, &six, 1, true), kRange);
  EXPECT_EQ(table.SetValue(kId, five, 2, true), kRange);
  EXPECT_EQ(table.SetValue(kId, nullptr, 1, true), kNull);
  int32_t value = 0, count = 1;
  EXPECT_EQ(table.CopyValue(kId, &value, &count, true), 0u);
  EXPECT_EQ(value, 5);

  OneParam number(kParamDouble, Ranges({{0, 10}}));
  const struct {
    double value;
    Result expected;
  } kDoubles[] = {{10.0, 0}, {10.5, kRange}, {std::nan(""), kRange}};
  for (const auto& c : kDoubles) EXPECT_EQ(number.SetValue(kId, &c.value, 1, true), c.expected) << c.value;
}

TEST(ParamTable, ShowsBoolAsOneByteToModules) {
  OneParam table(kParamBool);
  const int32_t given = 256;
  ASSERT_EQ(table.SetValue(kId, &given, 1, true), 0u);
  void* value = nullptr;
  int32_t size = 0, type = 0;
  EXPECT_EQ(ParamCallback_GetValue(&table, kId, &value, &size, &type), 1);
  EXPECT_EQ(size, 1);
  EXPECT_EQ(*static_cast<uint8_t*>(value), 1);
}

TEST(ParamTable, ChecksTextsAndCounts) {
  ParamLimits limits;
  limits.count_check = 1;
  limits.count_ranges = {{2, 5}};
  OneParam table(kParamString, limits);
  EXPECT_EQ(table.SetValue(kId, "abcde", 5, false), kRange) << "no terminator";
  EXPECT_EQ(table.SetValue(kId, "abcd", 5, false), 0u);
  EXPECT_EQ(table.SetValue(kId, "abcde", 6, false), kRange) << "too long";
  EXPECT_EQ(table.SetValue(kId, nullptr, 0, false), kRange) << "must not be empty";
  table.GetItem(kId)->limits.empty_allowed = true;
  EXPECT_EQ(table.SetValue(kId, nullptr, 0, false), 0u);
  int32_t count = 9;
  EXPECT_EQ(table.CopyValue(kId, nullptr, &count, false), 0u);
  EXPECT_EQ(count, 0);
}

TEST(ParamTable, HidesByAccess) {
  OneParam table(kParamSint32);
  const int32_t value = 1;
  const struct {
    int32_t access;
    Result read, write;
  } kCases[] = {{0, 0, 0}, {1, 0, kRange}, {2, kRange, 0}, {3, kRange, kRange}};
  for (const auto& c : kCases) {
    table.GetItem(kId)->access = c.access;
    int32_t out = 0, count = 1;
    EXPECT_EQ(table.CopyValue(kId, &out, &count, true), c.read) << c.access;
    EXPECT_EQ(table.SetValue(kId, &value, 1, true), c.write) << c.access;
    EXPECT_EQ(table.SetValue(kId, &value, 1, false), 0u) << c.access;
  }
}

// Modules keep pointers into the storage for a whole job.
TEST(ParamTable, KeepsOldValuesReadable) {
  OneParam table(kParamSint32Array);
  const std::vector<int32_t> ten(10, 7);
  uint8_t *first = nullptr, *later = nullptr;
  ASSERT_EQ(table.SetValue(kId, ten.data(), 10, false), 0u);
  table.GetValueAddress(kId, &first, false);
  const int32_t four[] = {1, 2, 3, 4};
  ASSERT_EQ(table.SetValue(kId, four, 4, false), 0u);
  ASSERT_EQ(table.SetValue(kId, first + 4, 3, false), 0u) << "from its own buffer";
  table.GetValueAddress(kId, &later, false);
  EXPECT_EQ(later, first);
  EXPECT_EQ(reinterpret_cast<int32_t*>(first)[0], 2);

  const std::vector<int32_t> twenty(20, 8);
  ASSERT_EQ(table.SetValue(kId, twenty.data(), 20, false), 0u);
  table.Reset();
  EXPECT_EQ(reinterpret_cast<int32_t*>(first)[9], 7) << "the address sanitizer looks, too";
  table.ReleaseOldValues();
}

TEST(ParamTable, ConvertsWhatDoesNotComeFromTheHost) {
  const struct {
    int32_t type;
    TdffValue stored;
    Result expected;
    size_t bytes;
  } kCases[] = {
      {kParamSint64Array, TdffIntsOf(0, {1, -2}), 0, 16},
      {kParamDouble, TdffIntsOf(0, {3}), 0, 8},
      {kParamUint08Array, TdffIntsOf(0, {1, 255}), 0, 2},
      {kParamUint08Array, TdffIntsOf(0, {256}), QXHR_ERR_FILE_DATA, 0},
      {kParamSint16, TdffArrayOf<uint16_t>(0, kTdffUint16, {0xFFFF}), 0, 2},
      {kParamSint16, TdffIntsOf(0, {40000}), QXHR_ERR_FILE_DATA, 0},
      {kParamString, TdffIntsOf(0, {65}), QXHR_ERR_FILE_DATA, 0},
      {kParamString, TdffTextOf(0, "A"), 0, 2},
      {kParamSint32, TdffTextOf(0, "A"), QXHR_ERR_FILE_DATA, 0},
      {kParamSint32, TdffArrayOf<double>(0, kTdffDouble, {1.0}), QXHR_ERR_FILE_DATA, 0},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << c.type << " from " << c.stored.type);
    std::vector<uint8_t> elements;
    EXPECT_EQ(OneParam(c.type).ToElements(kId, c.stored, elements), c.expected);
    if (c.expected == 0) {
      EXPECT_EQ(elements.size(), c.bytes);
    }
  }
}

}  // namespace
}  // namespace qxhr
