/*
 * Builds small resource files in memory with InkResource, reads them back with ReadResource and
 * compares the typed lists or the text of the refusal. Tests that damage a file go through
 * MessageOf, where an empty string stands for acceptance. A test that aims at one field signs the
 * altered bytes again with Signed, so that the digest does not get in the way.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "common/byte_writer.h"
#include "inkconsumption/except.h"
#include "inkconsumption/md5.h"
#include "inkconsumption/resource_maker.h"
#include "inkconsumption/resource_reader.h"

namespace velora {
namespace {

using ::testing::ElementsAre;

// The type byte here is 1, yet the tests also store doubles, floats and chars next to it: a list's
// own type counts, not the identifier's.
constexpr uint32_t kId = 0x2010042;

// Catches InvalidResource alone; another exception passes through and fails the test.
std::string MessageOf(const std::vector<uint8_t>& file) {
  try {
    ReadResource(file);
  } catch (const InvalidResource& e) {
    return e.what();
  }
  return "";
}

// The digest again, after a change of the bytes before it.
std::vector<uint8_t> Signed(std::vector<uint8_t> file) {
  // The digest is the last 16 bytes and covers what precedes them, so the file must have at least
  // 16.
  const auto digest = Md5(std::span(file).first(file.size() - 16));
  std::copy(digest.begin(), digest.end(), file.end() - 16);
  return file;
}

// 55 letters are the most that fit one 64-byte block with the padding byte and the 8-byte length
// (55 + 1 + 8); 56 need a second block.
TEST(Md5, FitsKnownDigestsAroundTheBlockSize) {
  const std::pair<std::string, const char*> cases[] = {
      {"", "d41d8cd98f00b204e9800998ecf8427e"},
      {"abc", "900150983cd24fb0d6963f7d28e17f72"},
      {std::string(55, 'a'), "ef1772b6dff9a122358552954ad0df65"},
      {std::string(56, 'a'), "3b0c8ac703f828b04c6c197006d17218"},
      {std::string(64, 'a'), "014842d480b571495a4a0363793f7367"},
  };
  for (const auto& [text, expected] : cases) {
    std::string digest;
    for (const uint8_t byte : Md5({reinterpret_cast<const uint8_t*>(text.data()), text.size()}))
      digest += fmt::format("{:02x}", byte);
    EXPECT_EQ(digest, expected) << text;
  }
}

TEST(Resource, HoldsTheSameValuesInBothByteOrders) {
  const InkModel model = {{kId, Ints{-5, 0x01020304}},
                          {kId + 1, Doubles{1.0 / 3, -2e300}},
                          {kId + 2, std::vector<float>{0.1f}},
                          {kId + 3, std::vector<char>{'Q', 'X'}},
                          {kId + 4, Ints{1}},
                          {kId + 4, Doubles{2}},  // replaces the one before
                          {kId + 5, Ints{1}},
                          {kId + 5, Doubles{}}};  // removes it
  for (const std::endian order : {std::endian::little, std::endian::big}) {
    SCOPED_TRACE(order == std::endian::big ? "big-endian" : "little-endian");
    const ParamDict values = ReadResource(InkResource(model, order));
    EXPECT_THAT(values.Get<int32_t>(kId), ElementsAre(-5, 0x01020304));
    EXPECT_THAT(values.Get<double>(kId + 1), ElementsAre(1.0 / 3, -2e300));
    EXPECT_THAT(values.Get<float>(kId + 2), ElementsAre(0.1f));
    EXPECT_THAT(values.Get<char>(kId + 3), ElementsAre('Q', 'X'));
    // The later list of doubles took the identifier over, so asking for its integers gives an
    // empty list.
    EXPECT_THAT(values.Get<int32_t>(kId + 4), ElementsAre());
    EXPECT_THAT(values.Get<double>(kId + 4), ElementsAre(2));
    EXPECT_THAT(values.Get<int32_t>(kId + 5), ElementsAre());
  }
}

TEST(Resource, IsRefusedWithAnyByteChangedOrMissing) {
  const std::vector<uint8_t> file = InkResource({{kId, Ints{1, 2}}, {kId + 1, Doubles{0.5}}});
  // Without this, a file refused for some other reason would pass the loop below.
  ASSERT_EQ(MessageOf(file), "");
  for (size_t i = 0; i < file.size(); ++i) {
    std::vector<uint8_t> changed = file;
    changed[i] ^= 0x10;
    EXPECT_NE(MessageOf(changed), "") << "byte " << i;
    EXPECT_NE(MessageOf({file.begin(), file.begin() + i}), "") << "cut to " << i;
  }
}

TEST(Resource, SaysWhatIsWrong) {
  const std::vector<uint8_t> good = InkResource({{kId, Ints{1}}});
  const size_t pairs = 64, entries = 80;
  struct Case {
    const char* message;
    size_t at;
    uint32_t value;
  };
  for (const Case& c : {
           // The signature names 12 bytes and the remaining four are zero, so a 1 written at
           // offset 12 breaks it.
           Case{"File signature mismatch.", 12, 1},
           Case{"Resource checksum is mismuch.", 20, UINT32_MAX},             // length
           Case{"Resource checksum is mismuch.", 28, UINT32_MAX - 4},         // place of the index
           Case{"Resource checksum is mismuch.", pairs, UINT32_MAX},          // number of entries
           Case{"Resource checksum is mismuch.", entries + 4, 0xFF00},        // number of elements
           Case{"resource conteins uknown data type.", entries + 4, 0x0106},  // type 6
       }) {
    std::vector<uint8_t> file = good;
    qxhr::PutNumber(std::span(file).subspan(c.at, 4), c.value);
    EXPECT_EQ(MessageOf(Signed(file)), c.message) << c.at;
  }
}

TEST(Resource, IsRefusedWhenItAsksForALaterModule) {
  const auto message = [](const InkModel& model) { return MessageOf(InkResource(model)); };
  EXPECT_EQ(message({{VLIDS32_VL_LOWEST_VERSION, Ints{10301}}}), "");
  // The later entry of 1 does not rescue the file, though it would replace the first.
  EXPECT_EQ(message({{VLIDS32_VL_LOWEST_VERSION, Ints{10302}}, {VLIDS32_VL_LOWEST_VERSION, Ints{1}}}),
            "Resource lowest versionn is 10302, but SDK vesion is 10301.");
}

}  // namespace
}  // namespace velora
