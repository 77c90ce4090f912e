#include "common/table_codec.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <string>

#include "common/packed_stream.h"

namespace qxhr {
namespace {

using Bytes = std::vector<uint8_t>;

Bytes Text(const std::string& text) { return {text.begin(), text.end()}; }

// A gradient with some noise: literals, near and far matches, and several rebuilds of the code.
Bytes TableLike(size_t size, int noise) {
  std::mt19937 random(7);
  Bytes bytes(size);
  for (size_t i = 0; i < size; ++i) {
    bytes[i] = static_cast<uint8_t>(i / 40 % 251 + random() % static_cast<uint32_t>(noise));
  }
  return bytes;
}

// The smallest containers with a grid of 2 x 3 x 2 nodes and two inks.
Bytes Container(bool older) {
  Bytes bytes(older ? 76 + 7 : 24 + 8 + 7 + 3 + 2 + 7, 1);
  auto put = [&](size_t at, const std::string& text) {
    std::copy(text.begin(), text.end(), bytes.begin() + at);
  };
  put(0, "QX");
  if (older) {
    put(14, " 3");
    put(72, {2, 3, 2, 2});
  } else {
    put(14, "355100");
    put(24, "clut");
    put(28, {32, 0, 0, 0});
    put(32, "clut");
    put(36, {3, 2, 0, 2, 3, 2});
  }
  for (int i = 0; i < 24; ++i) bytes.push_back(static_cast<uint8_t>(i % 2 ? 200 + i / 6 : i / 6));
  return bytes;
}

TEST(TableCodec, TablesComeBackAsTheyWere) {
  struct Case {
    const char* name;
    Bytes table;
    uint8_t mark;  // last byte of the magic, 0 for a table stored plainly
  };
  for (const Case& c : {
           Case{"one byte repeated", Bytes(100000, 0x55), 0xB9},
           Case{"gradient", TableLike(200000, 3), 0xB9},
           Case{"noise", TableLike(5000, 256), 0},
           Case{"text with an end of two literals", Text("abcabcabcabcabcabcabcabcabcabcabcabcabcabcxy"),
                0xB9},
       }) {
    SCOPED_TRACE(c.name);
    Bytes blob, table;
    ASSERT_EQ(LutCodec_EncodeBlob(c.table, &blob), 0);
    EXPECT_EQ(c.mark == 0, blob == c.table);
    if (c.mark) {
      EXPECT_EQ(blob[7], c.mark);
    }
    ASSERT_EQ(LutCodec_DecodeBlob(blob, &table), 0);
    EXPECT_EQ(table, c.table);
  }
}

TEST(TableCodec, ContainersArePackedInkByInk) {
  for (const bool older : {false, true}) {
    SCOPED_TRACE(older);
    Bytes container = Container(older), blob, table;
    container.resize(container.size() + 200);  // else packing does not pay
    ASSERT_EQ(LutCodec_EncodeBlob(container, &blob), 0);
    EXPECT_EQ(blob[7], 0xBA);
    ASSERT_EQ(LutCodec_Decode(blob, &table), 0);
    EXPECT_EQ(table, container);
    blob[7] = 0xB9;  // without the mark the node data stays ink by ink
    ASSERT_EQ(LutCodec_Decode(blob, &table), 0);
    const size_t nodes = container.size() - 200 - 24;
    EXPECT_EQ(Bytes(table.begin() + nodes, table.begin() + nodes + 12),
              (Bytes{0, 0, 0, 1, 1, 1, 2, 2, 2, 3, 3, 3}));
  }
  Bytes blob, no_grid = Text("QX............355100");
  no_grid.resize(300);
  EXPECT_EQ(LutCodec_EncodeBlob(no_grid, &blob), kLutErrorData);
  EXPECT_TRUE(blob.empty());
}

// Bytes worked out by hand from the first code: 8 bits for the symbols up to 119, 9 bits for the others.
TEST(TableCodec, StreamStartsWithTheAgreedCode) {
  Bytes output(5);
  // literal 1, symbol 257 (distance and length of "the match before": 1 and 1), then literal 120
  const Bytes stream = {0x01, 0xBC, 0xBC, 0x00};
  ASSERT_EQ(UnpackStream(stream, output), StreamEnd::kComplete);
  EXPECT_EQ(output, (Bytes{1, 1, 1, 1, 120}));
}

TEST(TableCodec, DamagedTablesAreRefused) {
  Bytes blob;
  ASSERT_EQ(LutCodec_EncodeBlob(TableLike(3000, 3), &blob), 0);
  for (size_t size = 8; size < blob.size(); ++size) {
    Bytes cut(blob.begin(), blob.begin() + size), table;
    EXPECT_EQ(LutCodec_Decode(cut, &table), kLutBadBlob) << size;
  }
  Bytes short_stream = blob, table;
  short_stream[8] -= 2;
  EXPECT_EQ(LutCodec_Decode(short_stream, &table), kLutBadBlob);
  Bytes huge = blob;
  huge[15] = 0xFF;  // 4 GB from a few hundred bytes
  EXPECT_EQ(LutCodec_Decode(huge, &table), kLutBadBlob);
  Bytes no_container = blob;
  no_container[7] = 0xBA;
  EXPECT_EQ(LutCodec_Decode(no_container, &table), kLutBadContainer);
  EXPECT_EQ(LutCodec_DecodeBlob({}, &table), kLutErrorEmpty);
  EXPECT_EQ(LutCodec_EncodeBlob(Bytes(8), &table), kLutErrorEmpty);
}

TEST(TableCodec, NozzleResources) {
  Bytes resource = {1, 10, 0, 0, 0, 0, 0, 0, 0, 0xAB, 0xB0, 0xA0};
  for (int i = 0; i < 70000; ++i) resource.push_back(static_cast<uint8_t>(i / 9));
  const Bytes packed = PackNozzleResource(resource);
  // 70003 = 0x00011173, its bytes in the order b7 b5 b8 b6
  EXPECT_EQ(Bytes(packed.begin() + 4, packed.begin() + 9), (Bytes{1, 0x01, 0x73, 0x00, 0x11}));
  uint64_t size = 0;
  EXPECT_EQ(UnpackedNozzleSize(packed, &size), 0);
  EXPECT_EQ(size, resource.size());
  EXPECT_EQ(UnpackedNozzleSize(resource, &size), kNozzlePlain);
  Bytes unpacked;
  ASSERT_EQ(UnpackNozzleResource(packed, &unpacked), 0);
  EXPECT_EQ(Bytes(unpacked.begin() + 9, unpacked.end()), Bytes(resource.begin() + 9, resource.end()));
  EXPECT_EQ(unpacked[4], 0);

  struct Case {
    const char* name;
    size_t size, at;
    uint8_t value;
    int32_t code;
  };
  for (const Case& c : {
           Case{"header alone", 9, 0, 1, kNozzleTooShort},
           Case{"plain", packed.size(), 4, 0, kNozzleNotPacked},
           Case{"far too large", packed.size(), 7, 0xFF, kNozzleBadSize},
           Case{"cut", packed.size() - 3, 0, 1, kNozzleWrongLength},
           Case{"other first byte", packed.size(), 9, 0, kNozzleNoMarker},
       }) {
    Bytes damaged(packed.begin(), packed.begin() + c.size);
    damaged[c.at] = c.value;
    EXPECT_EQ(UnpackNozzleResource(damaged, &unpacked), c.code) << c.name;
  }
}

// The streams are long enough for what they announce, but a 32-bit process can't hold that much.
TEST(TableCodec, HugeTablesAreRefusedBeforeMemoryIsTaken) {
  Bytes blob = {0x7A, 0xCF, 0x86, 0x5C, 0x7D, 0x90, 0x3C, 0xB9, 0, 0, 0x21, 0}, packed = {1, 10, 0, 0, 1};
  blob.resize(12 + 0x210000);
  packed.resize(9 + 0x210000);
  for (const uint32_t size : {0x80000000u, 0xFFFFFFF7u}) {
    Bytes table;
    for (int i = 0; i < 4; ++i) {
      blob[12 + i] = static_cast<uint8_t>(size >> 8 * i);
      packed[std::array{6, 8, 5, 7}[i]] = blob[12 + i];
    }
    EXPECT_EQ(LutCodec_DecodeBlob(blob, &table), kLutErrorMemory) << size;
    EXPECT_EQ(UnpackNozzleResource(packed, &table), kNozzleBadSize) << size;
  }
}

}  // namespace
}  // namespace qxhr
