/*
 * Checks the sharing of rows among heads on two levels. SplitPixels is compared with a plain loop
 * that moves one pixel at a time. PassReorder is run as a round trip: its blocks go through
 * MergeLayers, and the result must equal the page that went in. Two further tests feed it lines
 * with gaps and formats that it has to refuse.
 */
#include "core/output/pass_reorder.h"

#include <gtest/gtest.h>

#include <random>

#include "core/output/merge_layers.h"
#include "core/output/pixel_split.h"

namespace qxhr {
namespace {

std::vector<uint8_t> RandomBytes(size_t length) {
  // Static with a fixed seed: every call goes on in the same sequence, so rows differ from each
  // other but a run can be repeated.
  static std::mt19937 random(3);
  std::vector<uint8_t> bytes(length);
  for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
  return bytes;
}

TEST(SplitPixels, DealsPixelByPixel) {
  for (const int bits : {1, 2}) {
    for (int ways = 1; ways <= 4; ++ways) {
      for (size_t length = 1; length < 40; ++length) {
        const std::vector<uint8_t> row = RandomBytes(length);
        // The rounded-up share of a way plus one byte, so that the zeros behind the row's end are
        // checked too: 5 bytes among 2 ways give 3 + 1 = 4.
        const size_t out_bytes = (length + static_cast<size_t>(ways) - 1) / static_cast<size_t>(ways) + 1;
        // Filled with 0xAA so that a byte which SplitPixels fails to write shows up. The plain
        // outputs start at 0 because their pixels are ORed in.
        std::vector<std::vector<uint8_t>> fast(4, std::vector<uint8_t>(out_bytes, 0xAA));
        std::vector<std::vector<uint8_t>> plain(4, std::vector<uint8_t>(out_bytes, 0));
        uint8_t* const outputs[] = {fast[0].data(), fast[1].data(), fast[2].data(), fast[3].data()};
        SplitPixels(bits, ways, row, out_bytes, outputs);
        const size_t per_byte = 8 / static_cast<size_t>(bits);
        for (size_t x = 0; x < length * per_byte; ++x) {
          // Brings pixel x to the top of a byte and cuts off the ones left of it. With 2 bits,
          // pixel 2 of 0x1B is 0x1B << 4 & 0xFF = 0xB0, and the shift by 6 below makes it 2.
          const int value = row[x / per_byte] << (x % per_byte * static_cast<size_t>(bits)) & 0xFF;
          const size_t to = x / static_cast<size_t>(ways);
          plain[x % static_cast<size_t>(ways)][to / per_byte] |= static_cast<uint8_t>(
              value >> (8 - bits) << ((per_byte - 1 - to % per_byte) * static_cast<size_t>(bits)));
        }
        for (size_t way = 0; way < static_cast<size_t>(ways); ++way)
          ASSERT_EQ(fast[way], plain[way]) << bits << " bits, " << ways << " ways, " << length << " bytes";
      }
    }
  }
}

// Splitting and merging a page gives the page, for every resolution, however it is cut into bands.
TEST(PassReorder, KeepsEveryPixelOfAPage) {
  struct Resolution {
    int bits;
    int32_t x, y;
  };
  // 75 pixels end inside a byte at both depths, and 150 lines are no multiple of 16, so the last
  // block of every resolution is a partial one.
  constexpr int32_t kWidth = 75, kInks = 2, kLines = 150;
  for (const Resolution& r : {Resolution{2, 300, 600}, Resolution{2, 300, 1200}, Resolution{2, 600, 600},
                              Resolution{2, 600, 1200}, Resolution{2, 900, 600}, Resolution{2, 900, 1200},
                              Resolution{2, 1200, 600}, Resolution{2, 1200, 1200}, Resolution{1, 1200, 1200},
                              Resolution{1, 1800, 1200}, Resolution{1, 2400, 1200}}) {
    SCOPED_TRACE(std::to_string(r.bits) + " bits, " + std::to_string(r.x) + " x " + std::to_string(r.y));
    const int32_t used_bytes = (kWidth * r.bits + 7) / 8;
    const int32_t line_bytes = (used_bytes + 3) / 4 * 4;
    std::vector<uint8_t> page = RandomBytes(static_cast<size_t>(kInks * kLines * line_bytes));
    for (size_t i = 0; i < page.size(); ++i) {  // blank behind the width, as halftoned rows are
      const int32_t at = static_cast<int32_t>(i) % line_bytes;
      // Keeps only the used bits of the last byte. At 2 bits there are 150 of them, so the shift
      // is 149 % 8 + 1 = 6 and the mask 0xFC, which leaves three pixels; a full last byte would
      // keep all 8 bits.
      if (at == used_bytes - 1) page[i] &= static_cast<uint8_t>(0xFF00 >> ((kWidth * r.bits - 1) % 8 + 1));
      if (at >= used_bytes) page[i] = 0;
    }

    const PassSplit* split = FindPassSplit(r.bits, r.x, r.y);
    ASSERT_NE(split, nullptr);
    Workers workers;
    workers.SetCount(8);
    PassReorder reorder(workers);
    ASSERT_EQ(reorder.SetUp({r.bits, r.x, r.y, kWidth, kInks, line_bytes, split->heads()}), 0u);
    std::vector<uint8_t> merged(page.size(), 0);
    const auto take_block = [&] {
      const InkRows block = reorder.TakeBlock();
      // Each head's planes follow those of the head before, kInks planes apiece, so the layers are
      // pointers into the block and must be merged before the next Add.
      std::vector<const uint8_t*> layers;
      for (int32_t head = 0; head < split->heads(); ++head)
        layers.push_back(block.data + head * kInks * block.plane_bytes);
      // Rounded up, as the first pixels of a turn get one more when the width doesn't divide
      // evenly: 75 pixels among 2 ways need 38.
      const int32_t width = (kWidth + split->ways_x - 1) / split->ways_x;
      const QxhrRect rect{0, block.first_line, width, block.first_line + block.line_count};
      MergedRows rows;
      ASSERT_EQ(MergeLayers({layers, rect, split->ways_x, split->ways_y, kInks, r.bits, block.line_bytes,
                             static_cast<int32_t>(block.plane_bytes)},
                            rows),
                0u);
      // The merged block may reach below the page, since its height is a multiple of ways_y and
      // 150 is none of 4; those lines are not compared.
      for (int32_t ink = 0; ink < kInks; ++ink)
        for (int32_t line = rows.rect.top; line < std::min(rows.rect.bottom, kLines); ++line)
          std::copy_n(rows.bytes.data() + static_cast<size_t>(ink) * rows.ink_bytes +
                          (line - rows.rect.top) * rows.line_bytes,
                      used_bytes, merged.data() + (ink * kLines + line) * line_bytes);
    };

    for (int32_t line = 0; line < kLines;) {
      const int32_t band = std::min(line % 3 ? 7 : 100, kLines - line);
      InkRows rows{page.data() + line * line_bytes, line, band, line_bytes, kLines * line_bytes, kInks};
      ASSERT_EQ(reorder.Add(rows), 0u);
      line = rows.first_line;
      if (reorder.IsFull()) take_block();
    }
    if (reorder.HasRows()) take_block();
    EXPECT_EQ(merged, page);
  }
}

TEST(PassReorder, KeepsTheHeadsOfEveryLineBehindAGap) {
  Workers workers;
  PassReorder reorder(workers);
  ASSERT_EQ(reorder.SetUp({2, 600, 600, 4, 1, 4, 4}), 0u);
  // The four pixels 0, 1, 2 and 3, so that each can be recognised in the heads' output.
  uint8_t row[] = {0x1B, 0, 0, 0};
  const auto left_of = [&](int32_t line) {  // of that one row
    InkRows rows{row, line, 1, 4, 4, 1};
    EXPECT_EQ(reorder.Add(rows), 0u);
    return rows.line_count;
  };
  EXPECT_EQ(left_of(101), 0);
  const InkRows block = reorder.TakeBlock();
  EXPECT_EQ(block.first_line, 50);
  EXPECT_EQ(block.line_count, 1);
  std::vector<uint8_t> heads;
  for (size_t head = 0; head < 4; ++head)
    heads.push_back(block.data[static_cast<int64_t>(head) * block.plane_bytes]);
  // Heads 0 and 1 print the even lines and stay blank. Head 2 gets pixels 1 and 3, which are 01 11
  // and so 0x70; head 3 gets pixels 0 and 2, which are 00 10 and so 0x20.
  EXPECT_EQ(heads, (std::vector<uint8_t>{0, 0, 0x70, 0x20}));  // line 101 is an odd one

  // A short gap stays in the block; one that fills it lets it go first.
  EXPECT_EQ(left_of(0), 0);
  EXPECT_EQ(left_of(3), 0);
  EXPECT_EQ(left_of(40), 1);
  EXPECT_TRUE(reorder.IsFull());
}

TEST(PassReorder, RefusesWhatItCannotSplit) {
  Workers workers;
  PassReorder reorder(workers);
  // In turn: a resolution of 600 x 300 dpi, 8 heads where 600 x 600 dpi is shared by 4, and a
  // width of 0.
  for (const PassReorder::Format& format :
       {PassReorder::Format{2, 600, 300, 8, 1, 4, 4}, PassReorder::Format{2, 600, 600, 8, 1, 4, 8},
        PassReorder::Format{2, 600, 600, 0, 1, 4, 4}})
    EXPECT_EQ(reorder.SetUp(format), static_cast<Result>(QXHR_ERR_PARAM));
}

}  // namespace
}  // namespace qxhr
