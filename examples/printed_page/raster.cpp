/*
 * Plays the printer that receives colour values and makes the dots itself. Take handles one
 * command a call: 't' replaces the tables, 'o' opens a raster block and 'd' brings lines for it or
 * closes it. New lines are stored by AddLines and go at once through Halftone, which gets ink
 * levels from Levels and Mix, compares them with the screens and calls place for each dot. Tables
 * must therefore arrive before the lines that need them.
 */
#include "examples/printed_page/raster.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "qxhr/table_block.h"

namespace qxhr {
namespace {

constexpr int64_t kPrinterResolution = 600;
constexpr std::array<uint8_t, 5> kInkNames = {0, 'C', 'M', 'Y', 'K'};  // by slot, in the colour tables' order
constexpr uint32_t kDotTables = 0x10000;                               // tags, one a slot

}  // namespace

size_t VslRaster::Take(const ByteReader& bytes, const PlaceDot& place) {
  // Only the command's head is read as big-endian through this reader; tables and raster data are
  // cut from bytes, which keeps its own byte order.
  const ByteReader command(bytes.Bytes(0, bytes.size()), std::endian::big);
  constexpr size_t kHead = 8;
  const size_t length = kHead + command.U16(2);
  switch (command.U8(1)) {
    case 't':
      // The tables follow the command and are not part of its 16-bit length, so both lengths are
      // added to find the next command. Raster data after 'd' works the same way.
      table_bytes_ = command.U32(10);
      ReadTables(bytes.Slice(length, table_bytes_));
      return length + table_bytes_;
    case 'o':
      if (missing_ > 0) throw BadResource("a raster block is not whole");
      resolution_ = command.U16(14);
      left_ = command.I32(18);
      next_line_ = command.I32(24);
      width_ = command.U32(30);
      missing_ = command.I32(36);
      return length;
    case 'd': {
      const size_t data = command.U32(18);
      const bool is_last = command.U16(14) == 1;
      // missing_ counts the lines still due. The closing command must come exactly when it is 0
      // and carry no data; data after the last line is refused too.
      if (is_last != (missing_ == 0) || (is_last && data > 0))
        throw BadResource("a raster block is not whole");
      if (is_last) return length;
      // AddLines moves next_line_ on, so the old value marks where the new lines begin.
      const int32_t first = next_line_;
      AddLines(UnpackRaster(bytes.Slice(length, data), width_));
      for (int32_t y = first; y < next_line_; ++y) Halftone(y, lines_.at(y), place);
      return length + data;
    }
    default:
      return length;
  }
}

void VslRaster::AddLines(const RasterGroup& group) {
  for (const std::vector<uint8_t>& pixels : group.lines) {
    const Line line{RasterGroup::Kind{group.kind}, resolution_, left_, group.pixel_bytes, pixels};
    if (!lines_.emplace(next_line_++, line).second) throw BadResource("a raster line came twice");
    if (--missing_ < 0) throw BadResource("a raster block has too many lines");
  }
}

// --- the table block

void VslRaster::ReadTables(const ByteReader& block) {
  const std::vector<BlockChunk> chunks = ReadChunks(block.Bytes(0, block.size()));
  const auto find = [&](uint32_t tag) -> const BlockChunk& {
    const auto chunk = std::ranges::find(chunks, tag, &BlockChunk::tag);
    if (chunk == chunks.end()) throw BadResource("a table is missing in the table block");
    return *chunk;
  };
  inks_.clear();
  screens_.clear();
  colours_.clear();
  for (const BlockChunk& chunk : chunks) {
    // A tag below kTableDots wraps round to a large unsigned number, which the range test further
    // down turns away.
    const uint32_t slot = chunk.tag - kTableDots;
    if (chunk.tag == kTableRgb || chunk.tag == kTableCmyk || chunk.tag == kTableSecondCmyk) {
      // Both CMYK tags fill the same entry, so the later one in the block wins.
      Colours& colours = colours_[chunk.tag == kTableRgb ? RasterGroup::kRgb : RasterGroup::kCmyk];
      colours.nodes = ReadBlockColours({chunk.tag == kTableRgb ? kTableRgb : kTableCmyk, chunk.body});
      const auto inputs = ReadBlockPlaces(find(kTablePlaces)), grid = ReadBlockPlaces(find(kTableGridPlaces));
      const auto node = [&](size_t i) {
        // The caller also asks for the node after an input's own, which does not exist behind the
        // last one; the index stops there.
        const BlockPlace& at = grid.at(std::min(i, grid.size() - 1));
        return at.node + at.fraction;
      };
      // Chains two tables in advance, so that Mix needs one lookup an input. An input at node 4
      // with fraction 0.5, between grid places 2.0 and 2.5, ends at 2.25.
      for (size_t i = 0; i < 256; ++i)
        colours.places[i] =
            std::lerp(node(inputs.at(i).node), node(inputs.at(i).node + 1), inputs[i].fraction);
    } else if (slot > 0 && slot < kDotTables) {
      if (slot >= kInkNames.size()) throw BadResource("the table block has an ink that this printer lacks");
      const ByteReader& offset = find(kTableScreenOffset + slot).body;
      // The order of the dot tables in the block becomes the order of inks_, and level i of a
      // pixel belongs to inks_[i].
      inks_.push_back({kInkNames[slot], ReadBlockDots(chunk.body),
                       find(kTableScreenIndex + 16 * slot).body.U8(4), offset.U16(4), offset.U16(6)});
    }
  }
  layers_ = find(kTableScreenCount).body.U8(4);
  for (uint32_t i = 0; i < layers_; ++i) screens_.push_back(ReadBlockScreen(find(kTableScreen + i).body));
}

// --- dots

void VslRaster::Halftone(int32_t y, const Line& line, const PlaceDot& place) const {
  const std::vector<uint8_t> levels = Levels(line);
  if (levels.empty()) return;
  const auto first_dot = [&](int64_t pixel) {
    // Rounds up to the first dot that is not before the pixel. At 300 dpi pixel 5 covers dots 10
    // and 11; at 1200 dpi it covers none and pixel 6 gets dot 3. Using one formula for a pixel's
    // start and its neighbour's end leaves no gap and no overlap.
    return (pixel * kPrinterResolution + line.resolution - 1) / line.resolution;
  };
  const auto width = static_cast<int32_t>(line.pixels.size() / line.pixel_bytes);
  for (int64_t v = first_dot(y); v < first_dot(int64_t{y} + 1); ++v)
    for (int64_t u = first_dot(line.left); u < first_dot(int64_t{line.left} + width); ++u) {
      const auto pixel = static_cast<size_t>(u * line.resolution / kPrinterResolution - line.left);
      for (size_t i = 0; i < inks_.size(); ++i)
        for (uint32_t layer = 0; layer < layers_; ++layer) {
          const Ink& ink = inks_[i];
          // An ink's layers use consecutive screens. Each layer tests the same level against its
          // own threshold and may place its own dot.
          const BlockScreen& screen = screens_.at(ink.screen + layer);
          const uint32_t threshold =
              screen.At(static_cast<uint32_t>(u) + ink.right, static_cast<uint32_t>(v) + ink.down);
          if (const int size = ink.dots.Dot(levels[pixel * inks_.size() + i], threshold))
            place(ink.name, u, v, static_cast<uint8_t>(size));
        }
    }
}

// Of all inks, pixel by pixel; empty when there are no tables for such pixels.
std::vector<uint8_t> VslRaster::Levels(const Line& line) const {
  const size_t width = line.pixels.size() / line.pixel_bytes;
  std::vector<uint8_t> levels;
  // Ink levels need no colour table, but there must be one byte for each ink.
  if (line.kind == RasterGroup::kInks && line.pixel_bytes == inks_.size()) return line.pixels;
  const auto colours = colours_.find(line.kind);
  if (colours == colours_.end()) return levels;
  levels.resize(width * inks_.size());
  const size_t inputs = line.kind == RasterGroup::kRgb ? 3 : 4;
  for (size_t x = 0; x < width; ++x) {
    const uint8_t* pixel = line.pixels.data() + x * line.pixel_bytes;
    uint8_t* const to = levels.data() + x * inks_.size();
    // In flat areas the left neighbour's levels are copied, which saves the mixing. Only the input
    // bytes are compared, not others that a pixel may have.
    if (x > 0 && std::equal(pixel, pixel + inputs, pixel - line.pixel_bytes))
      std::copy_n(to - inks_.size(), inks_.size(), to);
    else
      Mix(colours->second, pixel, inputs, to);
  }
  return levels;
}

// Mixes the nodes on a way from the one below the pixel to the one above it, first along the axis on which
// the pixel lies furthest up. So greys are made of greys alone.
void VslRaster::Mix(const Colours& colours, const uint8_t* pixel, size_t inputs, uint8_t* levels) const {
  const BlockColours& table = colours.nodes;
  std::vector<std::pair<double, size_t>> axes;  // how far, and how many nodes the next one lies behind
  size_t node = 0;
  for (size_t axis = 0; axis < inputs; ++axis) {
    const double place = colours.places[pixel[axis]];
    const auto low = static_cast<size_t>(place);
    // Each further axis makes the earlier ones step wider: three inputs with, say, 17 nodes an
    // axis end with steps of 289, 17 and 1.
    for (auto& [far, step] : axes) step *= table.nodes;
    axes.emplace_back(place - static_cast<double>(low), 1);
    node = node * table.nodes + low;
  }
  std::ranges::sort(axes, std::greater());
  // Closes the way: a distance of 0 gives the last node all the weight that is left.
  axes.emplace_back(0, 0);

  std::vector<double> mixed(inks_.size());
  double left = 1;
  // Distances of 0.7 and 0.2 give the three nodes on the way weights of 0.3, 0.5 and 0.2, which
  // add up to 1. A pixel on the last node of an axis has distance 0 there; the test left > far
  // then keeps the node behind it, outside the table, from being read.
  for (const auto& [far, step] : axes) {
    for (size_t i = 0; left > far && i < mixed.size(); ++i)
      mixed[i] += (left - far) * table.values.at(node * table.inks + i);
    left = far;
    node += step;
  }
  const double unit = table.element_size == 2 ? 256 : 1;
  for (size_t i = 0; i < mixed.size(); ++i) levels[i] = static_cast<uint8_t>(std::lround(mixed[i] / unit));
}

}  // namespace qxhr
