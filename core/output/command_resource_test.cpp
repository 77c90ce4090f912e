/*
 * Checks the way from items to bytes and from a file to items. Build runs a group against the
 * fixed parameters of GetParameter and gives its bytes as hex text, which the first test compares
 * case by case. The second test writes commands with the maker and reads them back in each
 * version; the third checks how LoadFile sorts good, damaged and foreign files.
 */
#include "core/output/command_resource.h"

#include <gtest/gtest.h>

#include <cstring>

#include "common/byte_reader.h"
#include "common/file_io.h"
#include "core/output/command_resource_maker.h"
#include "core/output/output_test_bench.h"

namespace qxhr {
namespace {

using command::Computed;
using command::Literal;
using command::Optional;
using command::Padded;
using command::Parameter;
using command::Repeated;

// Ids start at 1 and follow the order of `rows`, so a new parameter goes into both, ahead of
// kAbsent.
enum : int32_t { kText = 1, kNumber, kReal, kBytes, kShort, kAbsent };

int32_t GetParameter(void*, int32_t id, void** value, int32_t* element_size, int32_t* type) {
  // Static, because the pointers handed out are used after the return.
  static char text[] = "ab";
  static int32_t number = -2;
  static double real = 1.5;
  static uint8_t bytes[] = {1, 0};
  static int16_t small = 3;
  struct Row {
    void* value;
    int32_t element_size, type, count;
  };
  // The text counts 3 elements, its NUL included, which the builder has to leave out.
  const Row rows[] = {{text, 1, kParamString, 3},
                      {&number, 4, kParamSint32, 1},
                      {&real, 8, kParamDouble, 1},
                      {bytes, 1, kParamUint08Array, 2},
                      {&small, 2, kParamSint16, 1}};
  // Has to come before the lookup, since kAbsent has no row.
  if (id == kAbsent) return 0;
  const Row& row = rows[id - 1];
  *value = row.value;
  *element_size = row.element_size;
  *type = row.type;
  return row.count;
}

std::string Build(const CommandGroup& group) {
  const auto bytes = BuildCommandGroup(group, ParamReader(nullptr, GetParameter));
  // Kept apart from the empty text that a group of missing optional items gives.
  if (!bytes) return "not built";
  std::string text;
  for (const uint8_t byte : *bytes) text += (text.empty() ? "" : " ") + MessageText("%02X", byte);
  return text;
}

TEST(CommandResource, BuildsGroupsFromTheirItems) {
  constexpr auto kLength = CommandItem::kLength;
  constexpr auto kSum = CommandItem::kByteSum;
  // `pad` stays 0, so the length of 1 only cuts.
  CommandItem capped = Parameter(kText, kFormatBytes);
  capped.fixed_length = 1;
  struct Case {
    const char* name;
    CommandGroup group;
    const char* bytes;
  };
  // The byte sum covers the text, six blanks and the length 00 08: 97 + 98 + 192 + 8 = 395, or
  // 0x18B, written in one byte as 8B. The range up to item 99 is cut at the group's end. A real
  // written as Int8 gives 00, since its integer stays 0.
  const Case cases[] = {
      {"literal and repeated", {Literal("A"), Repeated("BC", 2)}, "41 42 43 42 43"},
      {"text without its NUL", {Parameter(kText, kFormatBytes)}, "61 62"},
      {"fixed length fills up", {Padded(kText, 8, 0x20)}, "61 62 20 20 20 20 20 20"},
      {"fixed length only cuts", {capped}, "61"},
      {"bytes keep their last 0", {Parameter(kBytes, kFormatBytes)}, "01 00"},
      {"numbers",
       {Parameter(kNumber, kFormatInt16), Parameter(kNumber, kFormatInt64, true)},
       "FE FF FF FF FF FF FF FF FF FE"},
      {"a double is written as one",
       {Parameter(kReal, kFormatDouble, true), Parameter(kReal, kFormatInt8)},
       "3F F8 00 00 00 00 00 00 00"},
      {"a length before what it measures",
       {Computed(kLength, kFormatInt16, 1, 99, true), Padded(kText, 8, 0x20)},
       "00 08 61 62 20 20 20 20 20 20"},
      {"a sum over text and length",
       {Padded(kText, 8, 0x20), Computed(kLength, kFormatInt16, 0, 0, true),
        Computed(kSum, kFormatInt8, 0, 1)},
       "61 62 20 20 20 20 20 20 00 08 8B"},
      {"sums that cover each other",
       {Computed(kSum, kFormatInt8, 0, 1), Computed(kSum, kFormatInt8, 0, 1)},
       "not built"},
      {"a value that is not there", {Literal("A"), Parameter(kAbsent, kFormatInt8)}, "not built"},
      {"but may be missing", {Literal("A"), Optional(Parameter(kAbsent, kFormatInt8))}, "41"},
      {"or is filled up", {Optional(Padded(kAbsent, 2, 0x20))}, "20 20"},
      {"a type that cannot be sent", {Parameter(kShort, kFormatInt16)}, "not built"},
      {"more than 128 MB", {Repeated("AB", 0x80000001)}, "not built"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(Build(c.group), c.bytes);
  }
}

TEST(CommandResource, ReadsWhatTheMakerWritesAndNothingShorter) {
  const std::vector<PrinterCommand> commands = {{2,
                                                 {{Literal("AB"), Optional(Padded(kText, 4, 0))},
                                                  {Computed(CommandItem::kByteSum, kFormatInt8, 0, 0)}}},
                                                {7, {{Repeated("X", 3)}}}};
  for (const int version : {100, 101, 110}) {
    const std::vector<uint8_t> file = WriteCommandResource(commands, version);
    // Skips the 7 characters of the signature and the 3 of the version, which LoadFile checks
    // itself.
    const std::span<const uint8_t> body = std::span(file).subspan(10);
    const std::vector<PrinterCommand> read = ReadCommands(body, version);
    ASSERT_EQ(read.size(), 2u);
    EXPECT_EQ(read[0].groups[0][1].fixed_length, 4u);
    EXPECT_EQ(read[0].groups[0][1].optional, version == 100 ? 0u : 1u);
    EXPECT_EQ(Build(read[1].groups[0]), "58 58 58");
    // The last item ends with the body, so each shorter piece cuts into a field and has to throw
    // instead of giving fewer commands.
    for (size_t length = 0; length < body.size(); ++length)
      EXPECT_THROW(ReadCommands(body.first(length), version), BadResource);
  }
}

TEST(CommandResource, TellsAWrongFileFromAnUnreadableOne) {
  const InstanceFolder folder;
  const std::string path = folder.path() + "file";
  struct Case {
    std::string contents;
    CommandResource::Load result;
  };
  using enum CommandResource::Load;
  // The length 14 is spelled out because a plain literal would end at its first NUL and become the
  // second case, which lacks the command count. "-10" parses to -10 and "1a0" to 1, neither a
  // known version.
  for (const Case& c : {Case{std::string("COMRES_100\0\0\0\0", 14), kOk}, Case{"COMRES_100", kUnreadable},
                        Case{"COMRES_-10    ", kWrongFile}, Case{"COMRES_1a0    ", kWrongFile},
                        Case{"COMMAND100    ", kWrongFile}, Case{"", kWrongFile}}) {
    folder.Write("file", c.contents);
    EXPECT_EQ(CommandResource().LoadFile(path), c.result) << c.contents;
  }
}

}  // namespace
}  // namespace qxhr
