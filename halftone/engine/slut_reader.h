// Reads a table block as a printer does: for tests, and for readers of printed pages. Knows nothing of the
// engine that wrote it. Throws BadResource where bytes are missing.
//
//   for (const BlockChunk& chunk : ReadChunks(block))
//     if (chunk.tag == kTableDots + slot) inks.push_back(ReadBlockDots(chunk.body));
#pragma once

#include <array>
#include <vector>

#include "common/byte_reader.h"
#include "qxhr/table_block.h"

namespace qxhr {

struct BlockChunk {
  uint32_t tag;  // the last one's is 0
  ByteReader body;
};

inline std::vector<BlockChunk> ReadChunks(std::span<const uint8_t> block) {
  std::vector<BlockChunk> chunks;
  for (ByteReader rest(block); rest.size() != 0; rest = rest.From(8 + chunks.back().body.size()))
    chunks.push_back({rest.U32(0), rest.Slice(8, rest.U32(4))});
  return chunks;
}

// `count` numbers of 1, 2 or 4 bytes.
inline std::vector<uint32_t> ReadNumbers(const ByteReader& from, uint64_t offset, uint64_t count, int size) {
  std::vector<uint32_t> numbers;
  for (const ByteReader& number : from.Records(offset, count, static_cast<uint64_t>(size)))
    numbers.push_back(size == 1 ? number.U8(0) : size == 2 ? number.U16(0) : number.U32(0));
  return numbers;
}

// Colour tables and grids begin with 16 bytes of their own; then comes a list of tables, each behind its
// number.
inline ByteReader FirstTable(const ByteReader& body) { return body.From(body.U32(20) + uint64_t{4}); }

// kTableRgb and kTableCmyk.
struct BlockColours {
  uint32_t inks, element_size, nodes;  // values of a node, bytes of a value, nodes per axis
  std::vector<uint32_t> values;        // the last input fastest; 65280 (with one byte 255) = full ink
};
inline BlockColours ReadBlockColours(const BlockChunk& chunk) {
  BlockColours colours{chunk.body.U8(4), chunk.body.U8(5), chunk.body.U16(10), {}};
  uint64_t count = colours.inks;
  for (int i = 0; i < (chunk.tag == kTableRgb ? 3 : 4); ++i) count *= colours.nodes;
  colours.values = ReadNumbers(FirstTable(chunk.body), 0, count, static_cast<int>(colours.element_size));
  return colours;
}

// kTablePlaces, input value to place on the working grid, and kTableGridPlaces, node of this grid to place
// among the colour table's nodes. A place is a node and, below it, a fraction.
struct BlockPlace {
  uint32_t node;
  double fraction;  // of the way to the next node
};
inline std::vector<BlockPlace> ReadBlockPlaces(const BlockChunk& chunk) {
  const int size = chunk.body.U8(4);
  // With two bytes the fraction has one of its own: of 256, or among the colour table's nodes of 128.
  const double whole = size == 4 ? 65536 : chunk.tag == kTablePlaces ? 256 : 128;
  std::vector<BlockPlace> places;
  for (const uint32_t place : ReadNumbers(FirstTable(chunk.body), 0, chunk.body.U16(5), size))
    places.push_back(size == 4 ? BlockPlace{place >> 16, (place & 0xFFFF) / whole}
                               : BlockPlace{place >> 8, (place & 0xFF) / whole});
  return places;
}

// kTableDots.
struct BlockDots {
  size_t sizes;
  std::vector<uint32_t> amounts;  // 256 rows, an amount per size: 4080 = every dot
  bool sums;                      // each amount holds those of the larger sizes, too

  // Dots of the level under a threshold: the number is the dot's size, 0 for none.
  int Dot(uint32_t level, uint32_t threshold) const {
    uint32_t sum = 0;
    int size = 0;
    for (size_t k = sizes; k-- > 0;) {
      sum = amounts[level * sizes + k] + (sums ? 0 : sum);
      size += sum > threshold;
    }
    return size;
  }
};
inline BlockDots ReadBlockDots(const ByteReader& body) {
  const bool short_form = body.U32(0) == 2;
  const size_t sizes = body.U8(4);
  const uint32_t levels = body.U16(short_form ? 10 : 26), place = body.U32(short_form ? 12 : 28);
  BlockDots dots{sizes, ReadNumbers(body, place, levels * sizes, 2), !short_form && body.U8(9) == 1};
  if (short_form || body.U8(7) == 1) return dots;
  const std::vector<uint32_t> columns = dots.amounts;
  for (size_t i = 0; i < columns.size(); ++i) dots.amounts[i % levels * sizes + i / levels] = columns[i];
  return dots;
}

// kTableScreen. A tile's neighbours may lie shifted, which this leaves out.
struct BlockScreen {
  uint32_t width, height;
  std::vector<uint32_t> thresholds;
  uint32_t At(uint32_t x, uint32_t y) const { return thresholds[y % height * width + x % width]; }
};
inline BlockScreen ReadBlockScreen(const ByteReader& body) {
  const uint32_t width = body.U16(4), height = body.U16(6);
  return {width, height, ReadNumbers(body, 16, uint64_t{width} * height, 2)};
}

}  // namespace qxhr
