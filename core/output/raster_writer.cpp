/*
 * Turns bands of pixels into commands for blocks of up to kBlockLines lines. WriteBand first fills
 * up the block that waits, sends further whole blocks straight from the band and keeps a copy of
 * the rest. SendBlocks has the workers compress all groups of lines and then sends the blocks one
 * by one in page order. Lines that still wait after the last band go out only with Flush.
 */
#include "core/output/raster_writer.h"

#include <algorithm>
#include <atomic>
#include <string_view>
#include <utility>

#include "common/byte_writer.h"
#include "core/output/line_compressor.h"

namespace qxhr {
namespace {

RasterBand SubBand(const RasterBand& band, int32_t first, int32_t count) {
  RasterBand part = band;
  part.pixels = band.pixels.SubRows(first, count);
  part.top += first;
  return part;
}

// ESC, a letter, and the length of what stands behind the command's name. Numbers are big-endian.
std::vector<uint8_t> Command(char letter, std::string_view name, const ByteWriter& fields) {
  ByteWriter command(std::endian::big);
  command.U8(0x1B).U8(letter).U16(static_cast<int64_t>(fields.size())).Text(name).Bytes(fields.bytes());
  return command.Take();
}

// The height is that of this block, so one that Flush sends early is simply shorter and not
// padded.
std::vector<uint8_t> BlockHead(const RasterBand& block) {
  ByteWriter fields(std::endian::big);
  fields.Text("#:").U16(0).Text("D:").U16(block.resolution);
  fields.Text("X:").U32(block.left).Text("Y:").U32(block.top);
  fields.Text("W:").U32(block.pixels.width()).Text("H:").U32(block.pixels.rows());
  fields.Text("L:").U8(1).Text("I:").U8(0).Text("J:").U32(block.top);
  return Command('o', "mkim", fields);
}

// The command's own length counts just these fields, 4 + 4 + 6 = 14 bytes. The size of the
// compressed data that follows stands behind "+:".
std::vector<uint8_t> DataHead(bool is_last, size_t length) {
  ByteWriter fields(std::endian::big);
  fields.Text("#:").U16(0).Text("S:").U16(is_last).Text("+:").U32(static_cast<int64_t>(length));
  return Command('d', "dsnd", fields);
}

}  // namespace

Result Vsl3RasterWriter::WriteBand(const RasterBand& band) {
  // A band that doesn't continue the waiting lines ends their block early. When nothing waits,
  // Flush sends nothing and returns 0.
  if (!GoesOn(band))
    if (Result r = Flush()) return r;

  const int32_t lines = band.pixels.rows();
  int32_t done = 0;
  if (const int32_t waiting = kept_.pixels.rows(); waiting > 0) {
    // Takes no more than the block lacks: if 10 lines are missing and the band has 25, 10 are kept
    // here and 15 are left for the steps below.
    done = std::min(kBlockLines - waiting, lines);
    Keep(SubBand(band, 0, done));
    if (waiting + done == kBlockLines)
      if (Result r = Flush()) return r;
  }
  // Rounded down to whole blocks, which need no copy because they are sent before WriteBand
  // returns.
  if (const int32_t whole = (lines - done) / kBlockLines * kBlockLines; whole > 0) {
    if (Result r = SendBlocks(SubBand(band, done, whole))) return r;
    done += whole;
  }
  // Nothing waits any more at this point: lines are left over only if the waiting block was filled
  // and flushed. So this starts a new block.
  if (done < lines) Keep(SubBand(band, done, lines - done));
  return 0;
}

Result Vsl3RasterWriter::Flush() {
  // Emptied before sending, so lines whose sending fails are not sent a second time. The view in
  // `block` stays valid, as its bytes remain in kept_bytes_ until the next Keep.
  const RasterBand block = std::exchange(kept_, {});
  return block.pixels.rows() > 0 ? SendBlocks(block) : 0;
}

// Right below the lines that wait, and like them.
bool Vsl3RasterWriter::GoesOn(const RasterBand& band) const {
  const auto place = [](const RasterBand& b, int32_t line) {
    return std::tuple(b.pixels.format(), b.pixels.width(), b.merged, b.resolution, b.left, line);
  };
  return place(kept_, kept_.top + kept_.pixels.rows()) == place(band, band.top);
}

void Vsl3RasterWriter::Keep(const RasterBand& band) {
  const ImageView& pixels = band.pixels;
  const size_t row_bytes = static_cast<size_t>(pixels.width()) * static_cast<size_t>(pixels.pixel_bytes());
  const int32_t waiting = kept_.pixels.rows();
  // The first lines set the block's place and format; later ones only add rows, which is right
  // because GoesOn has found them alike.
  if (waiting == 0) kept_ = band;
  kept_bytes_.resize(row_bytes * kBlockLines);
  for (int32_t row = 0; row < pixels.rows(); ++row)
    std::copy_n(pixels.Row(row), row_bytes, kept_bytes_.data() + (waiting + row) * row_bytes);
  // Set after the resize, which may move the bytes. Rows are stored without padding, so row_bytes
  // is also the distance between them.
  kept_.pixels = {pixels.format(), pixels.width(), waiting + pixels.rows(), row_bytes, kept_bytes_.data()};
}

Result Vsl3RasterWriter::SendBlocks(const RasterBand& lines) {
  if (Result r = Compress(lines.pixels, lines.merged)) return r;
  std::span<const std::vector<uint8_t>> groups = groups_;
  // Hands each block its share of the groups. They were cut from the first line on without regard
  // to blocks, so kBlockLines has to be a multiple of kGroupLines; otherwise a group would reach
  // into the next block.
  for (int32_t first = 0, count; first < lines.pixels.rows(); first += count) {
    count = std::min(kBlockLines, lines.pixels.rows() - first);
    const auto group_count = static_cast<size_t>((count + kGroupLines - 1) / kGroupLines);
    if (Result r = SendBlock(SubBand(lines, first, count), groups.first(group_count))) return r;
    groups = groups.subspan(group_count);
  }
  return 0;
}

Result Vsl3RasterWriter::Compress(const ImageView& pixels, bool merged) {
  const int32_t groups = (pixels.rows() + kGroupLines - 1) / kGroupLines;
  // Only ever grows, so the buffers are used again for later bands. Entries behind `groups` may
  // hold old data, which is why SendBlocks counts the groups itself.
  if (groups_.size() < static_cast<size_t>(groups)) groups_.resize(static_cast<size_t>(groups));
  std::atomic<int32_t> next = 0;
  return workers_.Run(std::min(groups, workers_.count()), [&](int) -> Result {
    // The shared counter gives each group to one worker, which writes to that group's vector
    // alone, so no lock is needed. The index keeps page order, whichever worker finishes first.
    for (int32_t i = next++; i < groups; i = next++) {
      const int32_t first = i * kGroupLines;
      std::vector<uint8_t>& group = groups_[static_cast<size_t>(i)];
      group.clear();
      const ImageView lines = pixels.SubRows(first, std::min(kGroupLines, pixels.rows() - first));
      if (Result r = CompressLines(lines, merged, group)) return r;
    }
    return 0;
  });
}

Result Vsl3RasterWriter::SendBlock(const RasterBand& block, std::span<const std::vector<uint8_t>> groups) {
  // All commands are there before the first one goes out: the next page would begin within half a block.
  const std::vector<uint8_t> head = BlockHead(block);
  const std::vector<uint8_t> start = Command('p', "proc", ByteWriter());
  std::vector<std::vector<uint8_t>> group_heads;
  for (const std::vector<uint8_t>& group : groups) group_heads.push_back(DataHead(false, group.size()));
  // Every group's head says that more follows; this one, with no data, closes the block.
  const std::vector<uint8_t> end = DataHead(true, 0);

  // An early end of the page drops whole blocks alone.
  if (!spooler_.WriteMarker()) return QXHR_ERR_OUTPUT;
  if (Result r = Send(head)) return r;
  if (Result r = Send(start)) return r;
  // Each head announces the size of the data right behind it, so the two must stay together and in
  // this order.
  for (size_t i = 0; i < groups.size(); ++i) {
    if (Result r = Send(group_heads[i])) return r;
    if (Result r = Send(groups[i])) return r;
  }
  return Send(end);
}

}  // namespace qxhr
