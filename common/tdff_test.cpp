/*
 * Checks containers from their exact bytes up to editing and saving. One small example, written
 * out by hand in both byte orders, is the base: tests compare the writer's output with it, read it
 * back in both modes, and overwrite single fields of it to see which error comes back. Further
 * tests build images whose entries share data, cut and flip bytes, and change a tree step by step.
 * Offsets in the tests refer to the layout of that example, so a change to it means recomputing
 * them.
 */
#include "common/tdff.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>
#include <string>

#include "common/byte_writer.h"
#include "tests/support/read_everything.h"
#include "tests/support/temp_folder.h"

namespace qxhr {
namespace {

using Bytes = std::vector<uint8_t>;

// Covers the ways a value can lie: a text that just fills the four inline bytes with its NUL, an
// inline number, three int16 that need an offset, and a nested chunk. In the image the root chunk
// starts at 28, its entries at 32, 48, 64 and 80, the int16 at 96 and the nested chunk at 102; the
// end is at 122. Stored offsets count from 28, hence 68 and 74.
const std::vector<TdffValue> kExample = {TdffTextOf(1, "ABC"), TdffIntsOf(2, {258}),
                                         TdffArrayOf<uint16_t>(3, kTdffInt16, {1, 2, 3}),
                                         TdffChunkOf(4, {TdffArrayOf<int32_t>(5, kTdffInt32, {7})})};

// clang-format off
const Bytes kLittle = {
    'T', 'D', 'F', 'F', 0, 0, 0, 1, 28, 0, 0, 0,  0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
    4, 0, 0, 0,
    1, 0, 0, 0, 51, 0, 0, 0,  4, 0, 0, 0, 0xBE, 0xBD, 0xBC, 0,
    2, 0, 0, 0,  6, 0, 0, 0,  1, 0, 0, 0,    2,    1,    0, 0,
    3, 0, 0, 0,  3, 0, 0, 0,  3, 0, 0, 0,   68,    0,    0, 0,
    4, 0, 0, 0, 71, 0, 0, 0, 20, 0, 0, 0,   74,    0,    0, 0,
    1, 0, 2, 0, 3, 0,
    1, 0, 0, 0,
    5, 0, 0, 0,  5, 0, 0, 0,  1, 0, 0, 0,    7,    0,    0, 0};
// The layout is the same; only the numbers are turned. 258 is stored as 0, 0, 1, 2 here and as 2,
// 1, 0, 0 above, while text bytes keep their order.
const Bytes kBig = {
    'T', 'D', 'F', 'F', 0x11, 0x11, 1, 0, 0, 0, 0, 28,  0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
    0, 0, 0, 4,
    0, 0, 0, 1, 0, 0, 0, 51, 0, 0, 0,  4, 0xBE, 0xBD, 0xBC,  0,
    0, 0, 0, 2, 0, 0, 0,  6, 0, 0, 0,  1,    0,    0,    1,  2,
    0, 0, 0, 3, 0, 0, 0,  3, 0, 0, 0,  3,    0,    0,    0, 68,
    0, 0, 0, 4, 0, 0, 0, 71, 0, 0, 0, 20,    0,    0,    0, 74,
    0, 1, 0, 2, 0, 3,
    0, 0, 0, 1,
    0, 0, 0, 5, 0, 0, 0,  5, 0, 0, 0,  1,    0,    0,    0,  7};
// clang-format on

void Put32(Bytes& bytes, size_t at, uint32_t number) { PutNumber(std::span(bytes).subspan(at, 4), number); }

// Reads the whole tree after opening, because in mode kRead a damaged item is noticed only when it
// is read.
uint32_t Load(const Bytes& image) {
  TdffFile file;
  TdffValue all;
  const uint32_t error = file.OpenMemory(image);
  return error ? error : file.root().GetValue({}, all);
}

TEST(Tdff, BytesAreThoseOfTheFormatInBothOrders) {
  EXPECT_EQ(TdffImage(kExample), kLittle);
  EXPECT_EQ(TdffImage(kExample, kTdffBigEndian), kBig);
  for (const Bytes& image : {kLittle, kBig})
    for (const TdffMode mode : {TdffMode::kRead, TdffMode::kEdit}) {
      TdffFile file;
      ASSERT_EQ(file.OpenMemory(image, mode), 0u);
      TdffValue value;
      ASSERT_EQ(file.root().GetValue({}, value), 0u);
      EXPECT_EQ(value.items, kExample);
      ASSERT_EQ(file.root().GetValue({4, 5}, value), 0u);
      EXPECT_EQ(value.Int(), 7);
      TdffItemInfo info;
      ASSERT_EQ(file.root().GetItemInfo({}, 3, info), 0u);
      EXPECT_EQ(info.tag, 4);
      // A direct read takes the 20 from the entry, a tree computes it as 4 + 16.
      EXPECT_EQ(info.count, 20u);
    }
}

TEST(Tdff, EveryTypeSurvivesBothOrders) {
  const std::vector<TdffValue> items = {
      TdffArrayOf<int64_t>(1, kTdffInt64, {-2, 1LL << 40}),
      TdffArrayOf<double>(2, kTdffDouble, {0.1, -INFINITY}),
      TdffArrayOf<int32_t>(3, kTdffPair, {1, 2, 3, 4}),
      TdffArrayOf<uint16_t>(4, kTdffSixWords, {1, 2, 3, 4, 5, 6}),
      TdffBytesOf(5, {1, 2, 3, 4, 5}),
      TdffIntsOf(6, {}),
      TdffChunkOf(7, {}),
      TdffTextOf(8, "longer than a field"),
  };
  // 7 is not the big-endian word, so it has to behave as little-endian.
  for (const uint16_t order : {kTdffLittleEndian, kTdffBigEndian, uint16_t{7}}) {
    TdffFile file;
    TdffValue value;
    ASSERT_EQ(file.OpenMemory(TdffImage(items, order)), 0u);
    ASSERT_EQ(file.root().GetValue({}, value), 0u);
    EXPECT_EQ(value.items, items);
  }
  // Twelve words are two elements of this type, and a value may hold only one.
  EXPECT_THROW(TdffImage({TdffArrayOf<uint16_t>(4, kTdffSixWords, std::vector<uint16_t>(12))}),
               TdffException);
  EXPECT_THROW(TdffImage({TdffIntsOf(-1, {1})}), TdffException);
}

TEST(Tdff, ValuesAreReadAsWhatTheyAreStoredAs) {
  // Small integers are not sign-extended, so 0xFF reads as 255 even from a signed type.
  EXPECT_EQ(TdffArrayOf<uint8_t>(0, kTdffInt8, {0xFF, 1}).Ints(), (std::vector<int32_t>{255, 1}));
  EXPECT_EQ(TdffIntsOf(0, {1, 2}).Int(), std::nullopt);
  EXPECT_EQ(TdffIntsOf(0, {0x41}).Text(), std::nullopt);
  EXPECT_EQ(TdffTextOf(0, "A").Ints(), std::nullopt);
  EXPECT_EQ(TdffBytesOf(0, {'A', 'B'}).Text(), "AB");
  EXPECT_EQ(TdffBytesOf(0, {'A', 0, 'B'}).Text(), "A");
}

TEST(Tdff, LookupsTellWhatIsWrong) {
  // Both kinds of node have to give the same answers, so that callers need not know the mode.
  for (const TdffMode mode : {TdffMode::kRead, TdffMode::kEdit}) {
    TdffFile file;
    TdffValue value;
    TdffItemInfo info;
    uint32_t count = 0;
    EXPECT_EQ(file.root().GetValue({1}, value), TDFF_ERR_NOTSUPPORT);
    ASSERT_EQ(file.OpenMemory(kLittle, mode), 0u);
    EXPECT_EQ(file.root().GetValue({9}, value), TDFF_ERR_NOTSUPPORT);
    EXPECT_EQ(file.root().GetValue({4, 9}, value), TDFF_ERR_NOTSUPPORT);
    // Item 1 is a text, so the path cannot go on below it; that is a different error from a tag
    // that is absent.
    EXPECT_EQ(file.root().GetValue({1, 5}, value), TDFF_ERR_PARAM);
    EXPECT_EQ(file.root().GetItemCount({1}, count), TDFF_ERR_PARAM);
    // The root has four items, so 4 is the first index past the end.
    EXPECT_EQ(file.root().GetItemInfo({}, 4, info), TDFF_ERR_NOTSUPPORT);
    EXPECT_EQ(file.root().GetItemCount({4}, count), 0u);
    EXPECT_EQ(count, 1u);
  }
}

TEST(Tdff, DamagedFieldsAreRefused) {
  struct Case {
    const char* name;
    // Byte offset in kLittle of the field that is overwritten with `number`.
    size_t at;
    uint32_t number;
    uint32_t error;
  };
  // A root at 122 passes as an offset, but its count can no longer be read. 0x10000000 entries of
  // 16 bytes and 0x40000001 elements of 4 would wrap to 0 and 4 in 32 bits. With offset 0 at 92,
  // item 4 is the root chunk again: each round costs 64 bytes of entries and 6 of int16, so the
  // budget of 1952 ends in the 28th round, before the depth limit.
  for (const Case& c : {
           Case{"magic", 0, 0, TDFF_ERR_FILE_READ},
           Case{"root past the end", 8, 123, TDFF_ERR_UNKNOWN},
           Case{"root at the end", 8, 122, TDFF_ERR_MEMORY_ACCESS},
           Case{"more entries than bytes", 28, 0x10000000, TDFF_ERR_MEMORY_ACCESS},
           Case{"count that wraps to four bytes", 56, 0x40000001, TDFF_ERR_MEMORY_ACCESS},
           Case{"value past the end", 92 - 16, 0xFFFFFFFF, TDFF_ERR_MEMORY_ACCESS},
           Case{"unknown type", 52, 60, TDFF_ERR_PARAM},
           Case{"chunk that holds itself", 92, 0, TDFF_ERR_PARAM},
       }) {
    SCOPED_TRACE(c.name);
    Bytes image = kLittle;
    Put32(image, c.at, c.number);
    EXPECT_EQ(Load(image), c.error);
  }
}

// A text whose end is damaged must still end.
TEST(Tdff, TextsEndWithTheirLastByte) {
  Bytes image = kLittle;
  // Byte 47 is the stored NUL of "ABC", the last byte of the first entry.
  image[47] = 'x';
  TdffFile file;
  TdffValue value;
  ASSERT_EQ(file.OpenMemory(image), 0u);
  ASSERT_EQ(file.root().GetValue({1}, value), 0u);
  EXPECT_EQ(value.data.back(), 0);
}

// Writers exist that leave out the unused bytes of the last field.
TEST(Tdff, OnlyTheUnusedEndOfTheLastFieldMayBeMissing) {
  Bytes image = TdffImage({TdffBytesOf(1, {1, 2})});
  // The image has 48 bytes and the value uses 44 and 45, so cutting to 46 loses nothing. At 45 the
  // table check still passes, but the value's second byte is gone.
  image.resize(image.size() - 2);
  EXPECT_EQ(Load(image), 0u);
  image.pop_back();
  EXPECT_EQ(Load(image), TDFF_ERR_MEMORY_ACCESS);
}

// Small files whose entries share chunks or values, so that they unfold without end.
TEST(Tdff, UnfoldingIsBounded) {
  constexpr uint32_t kChunk = 4 + 2 * 16;
  Bytes image = TdffImage({});
  // Thirty chunks of two entries each, then four zero bytes: the count of an empty chunk that ends
  // the chain.
  image.resize(28 + 30 * kChunk + 4);
  for (uint32_t level = 0; level < 30; ++level) {
    const size_t chunk = 28 + level * kChunk;
    Put32(image, chunk, 2);
    for (uint32_t entry = 0; entry < 2; ++entry) {
      Put32(image, chunk + 4 + entry * 16, entry);
      Put32(image, chunk + 8 + entry * 16, kTdffChunk);
      // Both entries lead to the next chunk, so each level doubles the work, up to 2^30 paths from
      // 1112 bytes. The nesting stays within the depth limit, so it is the budget that has to stop
      // this.
      Put32(image, chunk + 16 + entry * 16, kChunk);
    }
  }
  EXPECT_EQ(Load(image), TDFF_ERR_PARAM);

  std::vector<TdffValue> items(1000, TdffBytesOf(1, Bytes(5)));
  items.push_back(TdffBytesOf(2, Bytes(100000)));
  image = TdffImage(items);
  // Points the thousand small entries at the first byte after the table and gives each a count of
  // 100000. Every one lies inside the image, yet together they would unfold to a hundred million
  // bytes.
  for (size_t entry = 32; entry < 32 + 1000 * 16; entry += 16) {
    Put32(image, entry + 8, 100000);
    Put32(image, entry + 12, 4 + 1001 * 16);
  }
  EXPECT_EQ(Load(image), TDFF_ERR_PARAM);
}

TEST(Tdff, NoTruncationAndNoFlippedByteDoesHarm) {
  for (const Bytes& image : {kLittle, kBig, OneOfEverything()}) {
    for (size_t size = 0; size < image.size(); ++size) {
      const Bytes cut(image.begin(), image.begin() + static_cast<ptrdiff_t>(size));
      // Any cut must be noticed: the last field of kLittle and kBig is full, so even one byte less
      // loses part of a value.
      EXPECT_NE(Load(cut), 0u) << size;
      ReadEverything(cut);
    }
    for (size_t at = 0; at < image.size(); ++at)
      for (const uint8_t flip : {0x01, 0x80, 0xFF}) {
        Bytes damaged = image;
        damaged[at] ^= flip;
        // No error is expected here, since a flipped byte inside a value still leaves a readable
        // container. What counts is that reading ends in good order.
        ReadEverything(damaged);
      }
  }
}

TEST(Tdff, TreesCanBeChanged) {
  TdffFile file;
  file.Create();
  TdffNode& root = file.root();
  ASSERT_EQ(root.SetValue({1, 2}, TdffIntsOf(0, {5})), 0u);
  ASSERT_EQ(root.SetValue({1, 3}, TdffTextOf(0, "x")), 0u);
  // Merged into chunk 1 item by item: 2 gets new numbers and 3 stays, as the comparison below
  // shows.
  ASSERT_EQ(root.PutItem({}, TdffChunkOf(1, {TdffIntsOf(2, {6, 7})})), 0u);
  EXPECT_EQ(root.SetValue({1, 2}, TdffTextOf(0, "other type")), TDFF_ERR_PARAM);
  EXPECT_EQ(root.SetValue({1, 2, 3}, TdffIntsOf(0, {1})), TDFF_ERR_PARAM);
  // Doubles cannot be edited. The chunk 4 that the path would have made must not remain in the
  // tree either.
  EXPECT_EQ(root.SetValue({4, 5}, TdffArrayOf<double>(0, kTdffDouble, {1})), TDFF_ERR_ALLOC_MEM);
  TdffValue all;
  ASSERT_EQ(root.GetValue({}, all), 0u);
  EXPECT_EQ(all.items, (std::vector{TdffChunkOf(1, {TdffIntsOf(2, {6, 7}), TdffTextOf(3, "x")})}));

  const auto order = [&] {
    std::string tags;
    root.GetValue({}, all);
    for (const TdffValue& item : all.items) tags += std::to_string(item.tag);
    return tags;
  };
  for (const int32_t tag : {5, 3, 4}) ASSERT_EQ(root.SetValue({tag}, TdffIntsOf(0, {1})), 0u);
  EXPECT_EQ(order(), "1534");
  EXPECT_EQ(root.MoveItem({}, 0, 2), 0u);
  EXPECT_EQ(order(), "5314");
  // The last item moves to the front and the others shift back by one.
  EXPECT_EQ(root.MoveItem({}, 3, 0), 0u);
  EXPECT_EQ(order(), "4531");
  // With four items 3 is the last position, so 4 is refused.
  EXPECT_EQ(root.MoveItem({}, 0, 4), TDFF_ERR_PARAM);
  EXPECT_EQ(root.SortItems({}, true), 0u);
  EXPECT_EQ(order(), "5431");
  EXPECT_EQ(root.SortItems({}, false), 0u);
  EXPECT_EQ(root.RemoveItem({4}), 0u);
  EXPECT_EQ(root.RemoveItem({4}), TDFF_ERR_NOTSUPPORT);
  EXPECT_EQ(order(), "135");
}

TEST(Tdff, OnlyTreesAreSavedAndKeepTheirVersion) {
  const TempFolder folder;
  const std::string path = folder.path() + "container";
  TdffFile file;
  Bytes image = kLittle;
  image[7] = 2;  // version 2.0
  EXPECT_EQ(file.OpenFile(path), TDFF_ERR_FILE_OPEN);
  EXPECT_EQ(file.OpenFile(folder.path()), TDFF_ERR_FILE_OPEN);
  ASSERT_EQ(file.OpenMemory(image), 0u);
  EXPECT_EQ(file.SaveFile(path), TDFF_ERR_NOTSUPPORT);
  EXPECT_EQ(file.root().RemoveItem({1}), TDFF_ERR_NOTSUPPORT);
  ASSERT_EQ(file.OpenMemory(image, TdffMode::kEdit), 0u);
  // Saved big-endian, loaded and saved little-endian again, the bytes must equal the first image,
  // version included.
  ASSERT_EQ(file.SaveFile(path, kTdffBigEndian), 0u);
  ASSERT_EQ(file.OpenFile(path, TdffMode::kEdit), 0u);
  Bytes saved;
  ASSERT_EQ(file.SaveMemory(saved), 0u);
  EXPECT_EQ(saved, image);
  // At 100 bytes the root's table, which ends at 96, is whole, but the int16 up to 102 are cut.
  // Mode kEdit loads everything, so opening already fails.
  ASSERT_EQ(truncate(path.c_str(), 100), 0);
  EXPECT_EQ(file.OpenFile(path, TdffMode::kEdit), TDFF_ERR_FILE_READ);
  ASSERT_EQ(truncate(path.c_str(), 0), 0);
  EXPECT_EQ(file.OpenFile(path), TDFF_ERR_FILE_READ);
  // The container itself is valid, but a tree cannot take a double, so loading it for editing
  // fails.
  EXPECT_EQ(file.OpenMemory(TdffImage({TdffArrayOf<double>(1, kTdffDouble, {1})}), TdffMode::kEdit),
            TDFF_ERR_ALLOC_MEM);
}

}  // namespace
}  // namespace qxhr
