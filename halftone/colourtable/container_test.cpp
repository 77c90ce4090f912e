/*
 * Builds small colour tables, writes them out and compares exact bytes, sizes and values. Several
 * cases share one sample grid with an ink table, whose bytes they edit and load again. The offsets
 * in those edits follow from the layout that the first case pins down: a header of 24 bytes,
 * directory entries of 8 each, then the bodies.
 */
#include "halftone/colourtable/container.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <numeric>

#include "common/table_codec.h"
#include "tests/support/temp_folder.h"

namespace qxhr {
namespace {

using Bytes = std::vector<uint8_t>;

std::vector<uint32_t> Rising(size_t count) {
  std::vector<uint32_t> values(count);
  std::iota(values.begin(), values.end(), 0);
  return values;
}

// A grid of 2 x 3 x 2 nodes and two inks, and an ink table behind it.
CColorTableProfile SmallTable(const char (&grid_type)[5]) {
  CColorTableProfile table;
  CProfileRecord* grid = table.AddTag(TagSignature(grid_type));
  // Each count is set before what it sizes: 3 inputs make field 4 three long, its sizes give 2 + 3
  // + 2 = 7 axis positions in field 6, and 2 * 3 * 2 = 12 nodes of two inks need 24 values in
  // field 7.
  grid->SetValues(1, {3});
  grid->SetValues(2, {2});
  grid->SetValues(4, {2, 3, 2});
  grid->SetValues(5, {0, 7});
  grid->SetValues(6, {0, 255, 0, 128, 255, 0, 255});
  grid->SetValues(7, Rising(24));
  CProfileRecord* inks = table.AddTag(TagSignature("inkd"));
  inks->SetValues(2, {2});
  inks->SetValues(3, {0, 7});
  inks->SetValues(4, {1000, 2000});
  return table;
}

TEST(ColorTableContainer, WrittenByteForByte) {
  CColorTableProfile table;
  EXPECT_EQ(table.Serialize().size(), 24u);
  table.AddTag(TagSignature("rstp"))->SetValues(1, {9});
  // The number of tags stands at byte 20. The one entry, at 24, holds a name and the offset 32,
  // where its body begins.
  const Bytes expected = {'Q', 'X', 0,   0,   0,   0,   0,   0,   0, 0, 0,   0,   0,   0,
                          '3', '5', '5', '1', '0', '0', 1,   0,   0, 0, 'r', 's', 't', 'p',
                          32,  0,   0,   0,   'r', 's', 't', 'p', 9, 0, 0,   0};
  EXPECT_EQ(table.Serialize(), expected);
}

TEST(ColorTableContainer, ReadsWhatItWrites) {
  for (const bool wide : {false, true}) {
    SCOPED_TRACE(wide);
    const CColorTableProfile table = wide ? SmallTable("wlut") : SmallTable("clut");
    const Bytes bytes = table.Serialize();
    // Header, two directory entries, the grid's body, and 12 for the ink table: 6 when empty and 3
    // more for each ink's code and amount.
    EXPECT_EQ(bytes.size(), 24u + 16 + (wide ? 76 : 44) + 12);
    CColorTableProfile loaded;
    ASSERT_TRUE(loaded.LoadMemory(bytes));
    EXPECT_EQ(loaded.Serialize(), bytes);
    EXPECT_EQ(loaded.FindTag(TagSignature(wide ? "wlut" : "clut"))->Values(7), Rising(24));
    EXPECT_EQ(loaded.FindTag(TagSignature("inkd"))->Values(4), (std::vector<uint32_t>{1000, 2000}));
  }
  const TempFolder folder;
  const std::string path = folder.path() + "colour_table";
  ASSERT_TRUE(SmallTable("clut").SaveFile(path));
  CColorTableProfile loaded;
  EXPECT_TRUE(loaded.LoadFile(path));
  EXPECT_EQ(loaded.Serialize(), SmallTable("clut").Serialize());
  std::remove(path.c_str());
  EXPECT_FALSE(loaded.LoadFile(path));
  EXPECT_FALSE(loaded.SaveFile(folder.path() + "no/such/folder"));
}

// Sizes of bodies whose variable fields are empty or small: a wrong layout shifts everything behind it.
TEST(ColorTableContainer, BodySizes) {
  struct Case {
    const char* type;
    size_t size;
  };
  for (const Case& c :
       {Case{"mdia", 6},      Case{"csin", 22}, Case{"mdbg", 8},  Case{"modl", 8},  Case{"chcn", 5},
        Case{"dncn", 11},     Case{"hucn", 7},  Case{"reso", 8},  Case{"encd", 12}, Case{"gmcn", 262},
        Case{"wgcn", 131078}, Case{"cgry", 7},  Case{"wgry", 7},  Case{"egry", 13}, Case{"mtnd", 13},
        Case{"mlut", 8},      Case{"wmlt", 8},  Case{"ctcn", 20}, Case{"inkd", 6},  Case{"????", 4}}) {
    // TagSignature takes only an array of five characters, so its loop is repeated for a pointer.
    uint32_t type = 0;
    for (int i = 3; i >= 0; --i) type = type << 8 | static_cast<uint8_t>(c.type[i]);
    EXPECT_EQ(CProfileRecord(type, 5100).GetSize(), c.size) << c.type;
  }
  EXPECT_EQ(CProfileRecord(TagSignature("inkd"), 5000).GetSize(), 42u);

  CProfileRecord curve(TagSignature("wmlt"), 5100);
  curve.SetValues(1, {2});
  curve.SetValues(2, {3});
  curve.SetValues(4, {9});
  // Two axes of 9 positions make 18; their 9 * 9 = 81 nodes of three values make 243.
  EXPECT_EQ(curve.ElemCount(5), 18u);
  EXPECT_EQ(curve.ElemCount(6), 243u);
  CProfileRecord tone(TagSignature("mtnd"), 5100);
  tone.SetValues(1, {1});
  tone.SetValues(2, {4});
  tone.SetValues(4, {300});
  // One axis of 300 positions has 300 nodes, and four values for each make 1200.
  EXPECT_EQ(tone.ElemCount(10), 300u);
  EXPECT_EQ(tone.ElemCount(11), 1200u);
}

TEST(ColorTableContainer, TagsOfOneName) {
  CColorTableProfile table = SmallTable("clut");
  Bytes bytes = table.Serialize();
  std::copy_n(bytes.begin() + 24, 8, bytes.begin() + 32);  // the directory names the grid twice
  ASSERT_TRUE(table.LoadMemory(bytes));
  EXPECT_EQ(table.GetTagCount(), 2u);
  // The result is how many entries of that name are left, or -1 when there was none to remove.
  EXPECT_EQ(table.RemoveTag(TagSignature("clut")), 1);
  EXPECT_EQ(table.FindTag(TagSignature("clut"))->Values(7), Rising(24));
  EXPECT_EQ(table.RemoveTag(TagSignature("clut")), 0);
  EXPECT_EQ(table.RemoveTag(TagSignature("clut")), -1);
  // The table is empty by now, so 64 new names fill it. One more is refused, while a name already
  // present is still accepted.
  for (uint32_t i = 0; i < 64; ++i) EXPECT_NE(table.AddTag(i, TagSignature("rstp")), nullptr);
  EXPECT_EQ(table.AddTag(64, TagSignature("rstp")), nullptr);
  EXPECT_NE(table.AddTag(63, TagSignature("mdia")), nullptr);
}

TEST(ColorTableContainer, DamagedOnesAreRefused) {
  const Bytes bytes = SmallTable("clut").Serialize();
  CColorTableProfile table;
  // Each shorter prefix of the 96 bytes must fail, the empty one included.
  for (size_t size = 0; size < bytes.size(); ++size) {
    EXPECT_FALSE(table.LoadMemory(std::span(bytes).first(size))) << size;
  }
  for (size_t at = 0; at < bytes.size(); ++at) {
    Bytes damaged = bytes;
    damaged[at] ^= 0xFF;
    // A flipped byte may still load, for instance in an amount. A changed count or offset must
    // then not blow the layout up.
    if (table.LoadMemory(damaged)) {
      EXPECT_LE(table.ComputeLayout(), 2 * bytes.size());
    }
  }
  ASSERT_TRUE(table.LoadMemory(bytes));
  Bytes other = bytes;
  other[15] = '2';
  EXPECT_FALSE(table.LoadMemory(other));
  EXPECT_EQ(table.Serialize(), bytes);  // not ours: nothing was touched
}

TEST(ColorTableContainer, PacksAndUnpacks) {
  const Bytes bytes = SmallTable("clut").Serialize();
  Bytes packed, unpacked;
  ASSERT_EQ(LutCodec_EncodeBlob(bytes, &packed), 0);
  ASSERT_EQ(LutCodec_Decode(packed, &unpacked), 0);
  EXPECT_EQ(unpacked, bytes);
}

}  // namespace
}  // namespace qxhr
