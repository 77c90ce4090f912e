/*
 * Checks which profiles can be opened, with which error codes, and how tags behave afterwards.
 * Profiles are made in memory by MakeProfile, then cut or altered byte by byte, and opened through
 * the public CMM_OpenProfile. The Open helper also checks with each call that a profile comes back
 * exactly when the code is 0, and closes it unless the test asks for it.
 */
#include "halftone/icc/profile.h"

#include <gtest/gtest.h>

#include "halftone/icc/device_link_maker.h"

namespace qxhr::icc {
namespace {

int32_t Open(const CMM_PROFILE_SOURCE& source, CMM_PROFILE** profile = nullptr) {
  // Starts as a pointer that is neither null nor valid, so a failing open has to clear it to pass
  // the check below.
  CMM_PROFILE_REF ref{reinterpret_cast<CMM_PROFILE*>(1), 0};
  const int32_t code = CMM_OpenProfile(&source, &ref);
  EXPECT_EQ(ref.profile == nullptr, code != 0);
  if (profile) {
    *profile = ref.profile;
  } else if (ref.profile) {
    EXPECT_EQ(CMM_CloseProfile(ref.profile), 0);
  }
  return code;
}

// Only points at the bytes, so the vector must outlive the opening.
CMM_PROFILE_SOURCE Memory(const std::vector<uint8_t>& bytes) {
  return {CMM_SOURCE_MEMORY, bytes.data(), static_cast<int32_t>(bytes.size())};
}

TEST(Profile, RefusesWhatItCannotUse) {
  struct Case {
    const char* name;
    ProfileContent content;
    size_t cut;   // bytes that are left, 0: all
    size_t poke;  // a byte that becomes 0xFF
    int32_t code;
  };
  // 131 bytes leave three of the tag count's four; 127 fall one short of the header. A poke at 36
  // spoils the first letter of "acsp", and one at 131 raises the lowest byte of the tag count to
  // 255, more entries than the file holds.
  for (const Case& c : {
           Case{"device link", {}, 0, 0, 0},
           {"display", {.device_class = "mntr", .pcs = "XYZ ", .tags = {}}, 0, 0, 0},
           {"without its tag count", {}, 131, 0, CMM_ERR_FILE},
           {"without its header", {}, 127, 0, CMM_ERR_PROFILE},
           {"another signature", {}, 0, 36, CMM_ERR_PROFILE},
           {"more tags than bytes", {}, 0, 131, CMM_ERR_FILE},
           {"named colours", {.device_class = "nmcl", .tags = {}}, 0, 0, CMM_ERR_CLASS},
           {"unknown class", {.device_class = "what", .tags = {}}, 0, 0, CMM_ERR_PROFILE},
           {"XYZ as a device", {.data_space = "XYZ ", .tags = {}}, 0, 0, CMM_ERR_CLASS},
           {"unusual device space", {.data_space = "HSV ", .tags = {}}, 0, 0, CMM_ERR_CLASS},
           {"fifteen inks", {.data_space = "FCLR", .tags = {}}, 0, 0, 0},
           {"ten inks as a link's end", {.pcs = "ACLR", .tags = {}}, 0, 0, CMM_ERR_CLASS},
       }) {
    SCOPED_TRACE(c.name);
    std::vector<uint8_t> bytes = MakeProfile(c.content);
    if (c.poke) bytes[c.poke] = 0xFF;
    if (c.cut) bytes.resize(c.cut);
    EXPECT_EQ(Open(Memory(bytes)), c.code);
  }
}

TEST(Profile, SourcesThatAreNone) {
  const uint8_t byte = 0;
  struct Case {
    const char* name;
    CMM_PROFILE_SOURCE source;
    int32_t code;
  };
  for (const Case& c : {
           Case{"missing file", {CMM_SOURCE_FILE, "/nowhere/none.icc", 0}, CMM_ERR_FILE},
           {"folder", {CMM_SOURCE_FILE, "/tmp", 0}, CMM_ERR_FILE},
           {"no path", {CMM_SOURCE_FILE, nullptr, 0}, CMM_ERR_PARAM},
           {"no memory", {CMM_SOURCE_MEMORY, nullptr, 9}, CMM_ERR_PARAM},
           {"empty memory", {CMM_SOURCE_MEMORY, &byte, 0}, CMM_ERR_PARAM},
           {"unknown kind", {2, &byte, 1}, CMM_ERR_PARAM},
       }) {
    SCOPED_TRACE(c.name);
    EXPECT_EQ(Open(c.source), c.code);
  }
  EXPECT_EQ(CMM_OpenProfile(nullptr, nullptr), CMM_ERR_PARAM);
  EXPECT_EQ(CMM_CloseProfile(nullptr), CMM_ERR_PARAM);
}

TEST(Profile, TagsOutsideTheFileAreUnreadableTheOthersStay) {
  const std::vector<uint8_t> xyz = BigEndianBytes().Text("XYZ ").U32(0).Fixed(0.5).Fixed(1).Fixed(2);
  std::vector<uint8_t> bytes = MakeProfile({.tags = {{Signature("wtpt"), xyz}, {Signature("rXYZ"), xyz}}});
  // Entries begin at 132, behind the header and the count; 12 skips the first entry and 4 the
  // second one's signature. The offset's highest byte becomes 0x7F, far past the end.
  bytes[132 + 12 + 4] = 0x7F;  // offset of the second tag
  CMM_PROFILE* profile = nullptr;
  ASSERT_EQ(Open(Memory(bytes), &profile), 0);
  std::ranges::fill(bytes, 0);  // the profile has its own copy

  const auto white = profile->Find(Signature("wtpt"), {Signature("XYZ ")});
  ASSERT_TRUE(white);
  // The values are 16.16 fixed-point numbers, so 0.5 is 0x8000.
  EXPECT_EQ(white->numbers, (std::vector<int64_t>{0x8000, 0x10000, 0x20000}));
  EXPECT_FALSE(profile->Find(Signature("wtpt"), {Signature("curv")}));
  // Has looks at the directory alone and so still finds the tag that Find can't read.
  EXPECT_TRUE(profile->Has(Signature("rXYZ")));
  EXPECT_FALSE(profile->Find(Signature("rXYZ"), {Signature("XYZ ")}));
  CMM_CloseProfile(profile);
}

}  // namespace
}  // namespace qxhr::icc
