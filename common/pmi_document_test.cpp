/*
 * Opens small print-mode images from memory and checks what PmiDocument answers about them.
 * Well-formed images come from the file makers; incomplete and damaged ones are put together item
 * by item, or get one byte of a finished image overwritten. Opening has to succeed even for the
 * damaged ones, since the error belongs to the question that meets the damage. The last test goes
 * the whole way round: edit, save, open again and read.
 */
#include "common/pmi_document.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "common/instance_file_maker.h"
#include "qxhr/params.h"

namespace qxhr {
namespace {

// Asks for each index below the count, so a count that is too high fails here as well. The
// document must have a table of print modes, because a count of -1 would turn into a huge size.
std::vector<int32_t> VisibleModes(PmiDocument& document) {
  std::vector<int32_t> modes(static_cast<size_t>(document.CountPrintModes()));
  for (size_t i = 0; i < modes.size(); ++i)
    EXPECT_EQ(document.GetPrintModeByIndex(static_cast<int32_t>(i), modes[i]), 0u);
  return modes;
}

TEST(PmiDocument, TheSelectorHidesPrintModes) {
  PrintModeFile file;
  file.modes = {{.number = 7, .mask = 1}, {.number = 5, .mask = 2}, {.number = 6}};
  struct Case {
    std::optional<int32_t> selector;
    std::vector<int32_t> visible;
  };
  // Selector 2 shares no bit with mask 1 and hides print mode 7. Selector 4 shares none with 1 or
  // 2, which leaves 6, the one without a mask here.
  for (const Case& c : {Case{std::nullopt, {7, 5, 6}}, Case{2, {5, 6}}, Case{4, {6}}}) {
    file.selector = c.selector;
    PmiDocument document;
    ASSERT_EQ(document.OpenMemory(file.Image()), 0u);
    EXPECT_EQ(VisibleModes(document), c.visible);
    int32_t mode = 0;
    EXPECT_EQ(document.GetPrintModeByIndex(3, mode), TDFF_ERR_PARAM);
  }
  // With 6 gone, selector 4 hides both that are left. The table still exists, so the count is 0
  // and not the -1 of a document that was never opened.
  file.modes.pop_back();
  PmiDocument document;
  EXPECT_EQ(document.CountPrintModes(), -1);
  ASSERT_EQ(document.OpenMemory(file.Image()), 0u);
  int32_t mode = 0;
  EXPECT_EQ(document.CountPrintModes(), 0);
  EXPECT_EQ(document.GetPrintModeByIndex(0, mode), TDFF_ERR_UNKNOWN);
}

TEST(PmiDocument, ADamagedValueHidesNoPrintMode) {
  PrintModeFile file;
  file.modes = {{.number = 7, .values = {TdffIntsOf(0x5A5A5A5A, {1})}}, {.number = 8}};
  std::vector<uint8_t> image = file.Image();
  // Four equal bytes are found whatever the byte order of the image. tag[4] is then the first byte
  // behind the tag.
  const auto tag = std::search_n(image.begin(), image.end(), 4, 0x5A);
  ASSERT_NE(tag, image.end());
  tag[4] = 200;  // no type of value
  PmiDocument document;
  ASSERT_EQ(document.OpenMemory(image), 0u);
  EXPECT_EQ(VisibleModes(document), (std::vector<int32_t>{7, 8}));
}

TEST(PmiDocument, ValuesComeFromTheModeThenItsCommonThenItsVariantGroup) {
  PrintModeFile file;
  // Parameter 10 stands in the print mode and its common group, 11 in both groups and 12 in the
  // variant group alone, so each level has one parameter that it must answer.
  file.modes = {{.number = 1, .common_group = 4, .variant_group = 5, .values = {TdffIntsOf(10, {1})}},
                {.number = 2, .variant_group = 5}};
  file.common_groups = {TdffChunkOf(4, {TdffIntsOf(10, {2}), TdffIntsOf(11, {3}), TdffIntsOf(1570, {9})})};
  file.variant_groups = {TdffChunkOf(5, {TdffIntsOf(11, {4}), TdffIntsOf(12, {5})})};
  PmiDocument document;
  ASSERT_EQ(document.OpenMemory(file.Image()), 0u);
  // -1 stands for a failed look-up and -2 for a value that is no number, so neither passes for the
  // other.
  const auto value = [&](int32_t mode, int32_t id) {
    TdffValue found;
    return document.GetPrintModeValue(mode, id, found) ? -1 : found.Int().value_or(-2);
  };
  EXPECT_EQ(value(1, 10), 1);
  EXPECT_EQ(value(1, 11), 3);
  EXPECT_EQ(value(1, 12), 5);
  EXPECT_EQ(value(1, 13), -1);
  // Print mode 2 names no common group: 10 is not found, and 11 gives the 4 of the variant group
  // instead of the 3 that print mode 1 gets.
  EXPECT_EQ(value(2, 10), -1);
  EXPECT_EQ(value(2, 11), 4);
  EXPECT_EQ(value(3, 11), -1);
  TdffValue colours;
  EXPECT_EQ(document.GetCommonGroupParam1570(1, colours), 0u);
  EXPECT_EQ(document.GetCommonGroupParam1570(2, colours), TDFF_ERR_NOTSUPPORT);
}

TEST(PmiDocument, StepTablesAnswerTheFirstLimitReached) {
  PrintModeFile file;
  file.modes = {{.number = 1, .step_table = 3}, {.number = 2}};
  // The limits fall from row to row. The last row is stored as a pair and has to read like the two
  // numbers of the others.
  file.step_tables = {TdffChunkOf(3, {TdffChunkOf(8, {TdffIntsOf(1, {300, 1}), TdffIntsOf(2, {150, 2}),
                                                      TdffArrayOf<int32_t>(3, kTdffPair, {50, 3})})})};
  PmiDocument document;
  ASSERT_EQ(document.OpenMemory(file.Image()), 0u);
  int32_t value = 0;
  // `value` is carried from case to case, so their order matters: 49 reaches no limit and must
  // leave the 1 of the case before.
  for (const auto& [threshold, expected] : {std::pair{200u, 2}, {100u, 3}, {0xFFFFFFFFu, 1}, {49u, 1}}) {
    EXPECT_EQ(document.LookupStepTable(1, 8, threshold, value), 0u);
    EXPECT_EQ(value, expected) << threshold;  // below all limits: as it was
  }
  EXPECT_EQ(document.LookupStepTable(2, 8, 0, value), TDFF_ERR_NOTSUPPORT);
}

TEST(PmiDocument, DefinitionsAndRulesComeBackAsWritten) {
  ParamIDInfo full = IntsParam(1555, {1024, 1024});
  full.public_id = 619;
  full.access = 1;
  full.value_check = 1;
  full.value_ranges = {{-5, 0}, {10, 20}};
  // The check uses the ranges alone, but the list has to survive being stored as well.
  full.value_list = {1, 2, 3};
  full.count_check = 1;
  full.count_ranges = {{2, 20}};
  full.name = "INKS";
  PmValueInfo change;
  change.id = 1555;
  change.has_count_check = true;
  change.count_check = 1;
  change.count_ranges = {{4, 4}};

  PrintModeFile file;
  file.definitions = {IntParam(258, 3), full};
  file.modes = {{.number = 3, .definitions = {change}}, {.number = 4}};
  // Group 0 has one full rule and one without conditions or actions, group 1 has no rules; the
  // empty ones must come back too.
  file.rule_groups = {{{{{1, {2, 3}}}, {{4, {5}}}}, {}}, {}};
  PmiDocument document;
  ASSERT_EQ(document.OpenMemory(file.Image()), 0u);

  std::vector<ParamIDInfo> infos;
  ASSERT_EQ(document.EnumParamIDInfo(infos), 0u);
  ASSERT_EQ(infos.size(), 2u);
  EXPECT_EQ(infos[0].default_value.Int(), 3);
  EXPECT_FALSE(infos[0].empty_allowed);
  // ParamIDInfo has no operator==, so both sides are compared as the items they would be stored
  // as.
  EXPECT_EQ(TdffItemOf(infos[1]), TdffItemOf(full));
  EXPECT_EQ(infos[1].name, "INKS");
  ParamIDInfo one;
  EXPECT_EQ(document.GetParamIDInfo(259, one), TDFF_ERR_NOTSUPPORT);

  std::vector<PmValueInfo> changes;
  ASSERT_EQ(document.EnumPmValueInfo(3, changes), 0u);
  ASSERT_EQ(changes.size(), 1u);
  EXPECT_EQ(TdffItemOf(changes[0]), TdffItemOf(change));
  EXPECT_FALSE(changes[0].has_value || changes[0].has_value_check);
  EXPECT_EQ(document.EnumPmValueInfo(4, changes), TDFF_ERR_NOTSUPPORT);

  std::vector<std::vector<TdffRule>> rules;
  ASSERT_EQ(document.GetRules(rules), 0u);
  EXPECT_EQ(rules, file.rule_groups);
}

// Stored files leave fields out; what they do tell must be of the right kind.
TEST(PmiDocument, IncompleteDefinitionsAreTakenAsFarAsTheyGo) {
  struct Case {
    const char* name;
    std::vector<TdffValue> fields;
    uint32_t error;
    bool empty_allowed;
    size_t ranges;
  };
  // None of the cases stores a count check, so empty_allowed follows from the type; a type that is
  // missing or empty reads as 0 and gives false.
  for (const Case& c : {
           Case{"array", {TdffIntsOf(kPmiFieldType, {kParamSint32Array})}, 0, true, 0},
           Case{"scalar", {TdffIntsOf(kPmiFieldType, {kParamSint32})}, 0, false, 0},
           Case{"range without its end", {TdffIntsOf(kPmiFieldValueRanges, {1, 2, 3})}, 0, false, 1},
           Case{"type without a number", {TdffIntsOf(kPmiFieldType, {})}, 0, false, 0},
           Case{"two types", {TdffIntsOf(kPmiFieldType, {1, 2})}, TDFF_ERR_INSUFFICENT_BUFFER, false, 0},
           Case{"text for a number", {TdffTextOf(kPmiFieldType, "")}, TDFF_ERR_PARAM, false, 0},
       }) {
    SCOPED_TRACE(c.name);
    PmiDocument document;
    ASSERT_EQ(document.OpenMemory(TdffImage({TdffChunkOf(
                  kPmiDefinitions, {TdffChunkOf(kPmiParamDefinitions, {TdffChunkOf(9, c.fields)})})})),
              0u);
    ParamIDInfo info;
    EXPECT_EQ(document.GetParamIDInfo(9, info), c.error);
    // After an error `info` may be half filled, so its fields tell nothing.
    if (c.error) continue;
    EXPECT_EQ(info.public_id, kNoPublicId);
    EXPECT_EQ(info.empty_allowed, c.empty_allowed);
    EXPECT_EQ(info.value_ranges.size(), c.ranges);
  }
}

// Read as an empty chunk, a damaged one would switch off what it holds.
TEST(PmiDocument, NumbersInPlaceOfAChunkAreAnError) {
  const auto with = [](TdffValue table, int32_t tag) {
    return TdffImage({TdffChunkOf(tag, {std::move(table)})});
  };
  PmiDocument document;
  std::vector<ParamIDInfo> infos;
  // The first table is itself numbers; the second is a proper chunk whose definition 9 is numbers.
  // Both levels have to be checked.
  for (const TdffValue& table :
       {TdffIntsOf(kPmiParamDefinitions, {1}), TdffChunkOf(kPmiParamDefinitions, {TdffIntsOf(9, {1})})}) {
    ASSERT_EQ(document.OpenMemory(with(table, kPmiDefinitions)), 0u);
    EXPECT_EQ(document.EnumParamIDInfo(infos), TDFF_ERR_PARAM);
  }
  std::vector<std::vector<TdffRule>> rules;
  ASSERT_EQ(document.OpenMemory(with(TdffIntsOf(0, {1}), kPmiRuleGroups)), 0u);
  EXPECT_EQ(document.GetRules(rules), TDFF_ERR_PARAM);
  ASSERT_EQ(document.OpenMemory(with(TdffIntsOf(kPmiModes, {1}), kPmiModeTables)), 0u);
  EXPECT_EQ(document.CountPrintModes(), -1);
}

TEST(PmiDocument, ARuleWithoutReadableConditionsIsNoRule) {
  // The actions are a proper chunk, though empty, so the conditions alone can cause the error.
  const TdffValue damaged =
      TdffChunkOf(0, {TdffIntsOf(kPmiRuleConditions, {1}), TdffChunkOf(kPmiRuleActions, {})});
  PmiDocument document;
  ASSERT_EQ(document.OpenMemory(TdffImage({TdffChunkOf(kPmiRuleGroups, {TdffChunkOf(0, {damaged})})})), 0u);
  std::vector<std::vector<TdffRule>> rules;
  EXPECT_EQ(document.GetRules(rules), TDFF_ERR_PARAM) << "it would always apply";
}

TEST(PmiDocument, DefinitionsCanBeChangedInATree) {
  const std::vector<uint8_t> image = SmallestPrintModeFile().Image();
  PmiDocument document;
  ASSERT_EQ(document.OpenMemory(image), 0u);
  // Opened for reading only, the document refuses the change; the same image opened with kEdit
  // takes it.
  EXPECT_EQ(document.SetParamIDInfo(IntParam(258, 9)), TDFF_ERR_NOTSUPPORT);
  ASSERT_EQ(document.OpenMemory(image, TdffMode::kEdit), 0u);
  ASSERT_EQ(document.SetParamIDInfo(IntParam(258, 9)), 0u);
  PmValueInfo change;
  change.id = 300;
  change.has_value = true;
  // The tag 0 is of no account, as the value is stored under kPmiFieldValue.
  change.value = TdffIntsOf(0, {4});
  ASSERT_EQ(document.SetPmValueInfo(1, change), 0u);
  std::vector<uint8_t> saved, big_endian;
  ASSERT_EQ(document.SaveMemory(saved), 0u);
  ASSERT_EQ(document.SaveMemory(big_endian, kTdffBigEndian), 0u);
  EXPECT_NE(saved, big_endian);
  // OpenMemory is not told the byte order, so it has to find it in the image.
  ASSERT_EQ(document.OpenMemory(std::move(big_endian)), 0u);
  ParamIDInfo info;
  ASSERT_EQ(document.GetParamIDInfo(258, info), 0u);
  EXPECT_EQ(info.default_value.Int(), 9);
  ASSERT_EQ(document.GetPmValueInfo(1, 300, change), 0u);
  EXPECT_EQ(change.value.Int(), 4);
}

}  // namespace
}  // namespace qxhr
