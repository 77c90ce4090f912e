/*
 * Checks how blocks are joined, without a halftone module: they are built by hand from chunks that
 * repeat one byte, so that a chunk in the wrong place shows. One test compares whole results, the
 * other passes blocks that must be refused.
 */
#include "core/pipeline/table_block.h"

#include <gtest/gtest.h>

#include "common/byte_reader.h"
#include "common/byte_writer.h"
#include "common/crc32.h"

namespace qxhr {
namespace {

using Bytes = std::vector<uint8_t>;

Bytes Chunk(uint32_t tag, size_t length, uint8_t fill) {
  return ByteWriter().U32(tag).U32(length).Bytes(Bytes(length, fill)).Take();
}

Bytes Join(const std::vector<Bytes>& chunks) {
  Bytes block;
  for (const Bytes& chunk : chunks) block.insert(block.end(), chunk.begin(), chunk.end());
  return block;
}

// For blocks that start with an RGB or CMYK table; the four bytes at 20 count as 0 in the sum.
Bytes WithChecksum(Bytes block) {
  const std::span<uint8_t> checksum = std::span(block).subspan(20, 4);
  PutNumber(checksum, 0);
  PutNumber(checksum, Crc32(block));
  return block;
}

constexpr uint32_t kRgb = 0x1010, kCmyk = 0x1030, kDots = 0x10001, kCount = 0x40000, kScreen = 0x40010,
                   kIndex = 0x40111;

TEST(TableBlock, PutsTheModulesTablesInTheirPlaces) {
  const Bytes dots = Chunk(kDots, 5, 1), count = Chunk(kCount, 8, 1), end = Chunk(0, 0, 0);
  const Bytes behind = Join({Chunk(kIndex, 8, 3), end});
  const Bytes rgb = Join({Chunk(kRgb, 30, 4), dots, count, Chunk(kScreen, 6, 5), behind});
  const Bytes cmyk = Join({Chunk(kCmyk, 40, 6), dots, count, Chunk(kScreen, 6, 5), behind});
  const Bytes inks = Join({dots, count, Chunk(kScreen, 6, 5), behind});
  const Bytes layers[] = {Join({dots, Chunk(kScreen, 7, 7), end}), Join({dots, Chunk(kScreen, 8, 8), end})};
  Bytes two = count, second_cmyk = Chunk(kCmyk, 40, 6);
  // Byte 12 is the fifth behind the 8 of tag and length. The next line makes tag 0x1030 into
  // 0x103A, as the lowest byte stands first.
  two[12] = 2;
  second_cmyk[0] = 0x3A;
  const Bytes two_screens = Join({Chunk(kScreen, 7, 7), Chunk(kScreen + 1, 8, 8)});

  // The first case keeps its filler where a checksum would stand, as nothing is joined. The inks'
  // block starts with dots and gets no checksum.
  const struct {
    const char* name;
    ModuleTables tables;
    Bytes joined;
  } kCases[] = {
      {"one layer", {rgb, {}, {}}, rgb},
      {"two layers",
       {rgb, {}, {layers[0], layers[1]}},
       WithChecksum(Join({Chunk(kRgb, 30, 4), dots, two, two_screens, behind}))},
      {"inks alone", {inks, {}, {layers[0], layers[1]}}, Join({dots, two, two_screens, behind})},
      {"colours for inks beside the page's own",
       {cmyk, cmyk, {}},
       WithChecksum(Join({Chunk(kCmyk, 40, 6), second_cmyk, dots, count, Chunk(kScreen, 6, 5), behind}))},
      {"and alone",
       {cmyk, {}, {}, true},
       WithChecksum(Join({second_cmyk, dots, count, Chunk(kScreen, 6, 5), behind}))},
  };
  for (const auto& c : kCases) EXPECT_EQ(JoinTables(c.tables), c.joined) << c.name;
}

TEST(TableBlock, RefusesBlocksThatAreNotWhole) {
  const Bytes end = Chunk(0, 0, 0), screen = Chunk(kScreen, 6, 5);
  const Bytes whole = Join({Chunk(kDots, 5, 1), screen, end});
  const Bytes screens_by_ink = Join({screen, Chunk(kScreen + 1, 6, 5), end});
  const Bytes without_screen = Join({Chunk(kDots, 5, 1), end});
  // Takes the closing chunk's 8 bytes and the screen's last one, while its length still says 6.
  const Bytes cut(whole.begin(), whole.end() - 9);
  EXPECT_EQ(JoinTables({screens_by_ink, {}, {}}), screens_by_ink);
  // In turn: a screen cut short, no screen, a second block without colours in front, several
  // screens beside layers, a layer with two screens and a layer with none.
  for (const ModuleTables& tables : {ModuleTables{cut, {}, {}},
                                     {without_screen, {}, {}},
                                     {whole, whole, {}},
                                     {screens_by_ink, {}, {whole, whole}},
                                     {whole, {}, {whole, screens_by_ink}},
                                     {whole, {}, {whole, without_screen}}})
    EXPECT_THROW(JoinTables(tables), BadResource);
}

}  // namespace
}  // namespace qxhr
