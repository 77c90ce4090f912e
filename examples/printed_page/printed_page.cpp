/*
 * Reads the printer commands of a page and records the dots by ink, line and column. Print walks
 * the bytes; each branch must advance by the exact length of its command, as the next one is
 * expected right behind it. Raster blocks pass through PrintLine, or through the VslRaster when
 * the printer halftones by itself, and end in Place, which grows the page. Dot and Line read the
 * result back. Positions, dots and counters outlast a call of Print, so a second call prints onto
 * the same page.
 */
#include "examples/printed_page/printed_page.h"

#include <algorithm>

#include "common/byte_reader.h"

namespace qxhr {
namespace {

constexpr uint8_t kEscape = 0x1B;
constexpr uint8_t kFormFeed = 0x0C;
constexpr uint8_t kCarriageReturn = 0x0D;
constexpr uint8_t kRecord1 = 0x01, kRecord2 = 0x02;  // of spool type 6

// Undoes the run-length code of one line; answers the code's length.
size_t Unpack(const ByteReader& code, std::vector<uint8_t>& line) {
  size_t at = 0;
  for (size_t done = 0; done < line.size();) {
    // A head of -3 repeats the next byte four times; a head of 2 is followed by three bytes to
    // copy as they are.
    const int8_t head = code.Get<int8_t>(at++);
    const size_t count = head < 0 ? 1 - head : head + 1;
    // Tested before anything is written, so a damaged count cannot run past the buffer. A run may
    // not go on into the next raster line.
    if (count > line.size() - done) throw BadResource("a run passes the end of its raster line");
    if (head < 0) {
      std::fill_n(line.begin() + done, count, code.U8(at++));
    } else {
      const auto bytes = code.Bytes(at, count);
      std::copy(bytes.begin(), bytes.end(), line.begin() + done);
      at += count;
    }
    done += count;
  }
  return at;
}

}  // namespace

struct PrintedPage::Raster {
  uint8_t ink;
  int64_t line;  // on the page, of the block's first raster line
  int bits;
};

size_t PrintedPage::Print(std::span<const uint8_t> commands) {
  const ByteReader all(commands);
  size_t at = 0;
  while (at < commands.size()) {
    const uint8_t first = all.U8(at);
    if (first == kFormFeed) return at + 1;
    if (first == kCarriageReturn) {
      x_ = 0;
      ++at;
      continue;
    }
    if (first == kRecord1 || first == kRecord2) {
      at += PrintRecord(all.From(at));
      continue;
    }
    if (first != kEscape) throw BadResource("no printer command at byte " + std::to_string(at));
    const ByteReader command = all.From(at);
    switch (command.U8(1)) {
      case '@':
        at += 2;
        break;
      case '(': {
        if (command.U8(2) == 'r') {
          at += PrintRows(command);
          break;
        }
        // 'v' moves the paper on from where it stands, while '$' sets the carriage to an absolute
        // place. Others are stepped over by their length.
        if (command.U8(2) == 'v') y_ += command.I32(5);
        if (command.U8(2) == '$') x_ = command.I32(5);
        const size_t length = 5 + size_t{command.U16(3)};
        command.Bytes(0, length);
        at += length;
        break;
      }
      case 'i': {
        const uint8_t colour = command.U8(2), form = command.U8(3);
        const int lines = command.U16(7);
        std::vector<uint8_t> line(command.U16(5));
        size_t data = 9;
        Raster raster{colour, y_, command.U8(4) == 1 ? 1 : 2};
        // This bit adds five bytes to the block's head, the first being a head number counted from
        // 1. A number without an entry in head_lines shifts nothing.
        if (form & 4) {
          const size_t head = command.U8(9);
          if (head >= 1 && head <= head_.head_lines.size()) raster.line += head_.head_lines[head - 1];
          data = 14;
        }
        if (const auto row = head_.rows.find(colour); row != head_.rows.end()) {
          raster.ink = row->second.ink;
          raster.line += row->second.line;
        }
        for (int i = 0; i < lines; ++i) {
          if (form & 1) {
            data += Unpack(command.From(data), line);
            PrintLine(raster, i, line);
          } else {
            PrintLine(raster, i, command.Bytes(data, line.size()));
            data += line.size();
          }
        }
        ++blocks_;
        at += data;
        break;
      }
      case 't':
      case 'o':
      case 'p':
      case 'd':
        // raster_ keeps tables and unfinished blocks between these commands, so they must reach it
        // in the order in which they were sent.
        at += raster_.Take(
            command, [this](uint8_t ink, int64_t x, int64_t y, uint8_t size) { Place(ink, x, y, size); });
        break;
      default:
        throw BadResource("unknown printer command at byte " + std::to_string(at));
    }
  }
  return at;
}

void PrintedPage::PrintLine(const Raster& raster, int line, std::span<const uint8_t> data) {
  const int per_byte = 8 / raster.bits, mask = (1 << raster.bits) - 1;
  const int64_t y = raster.line + int64_t{line} * head_.pitch;
  for (size_t byte = 0; byte < data.size(); ++byte) {
    if (!data[byte]) continue;
    for (int i = 0; i < per_byte; ++i) {
      // The leftmost dot is in the highest bits: at two bits a dot, 0x1B holds the sizes 0, 1, 2
      // and 3.
      const int size = data[byte] >> (8 - raster.bits * (i + 1)) & mask;
      if (size) Place(raster.ink, x_ + int64_t(byte * per_byte + i) * head_.dot_step, y, size);
    }
  }
}

void PrintedPage::Place(uint8_t ink, int64_t x, int64_t y, uint8_t size) {
  constexpr int64_t kLargest = 1 << 20;  // dots a side; more is a damaged command, not paper
  // The upper bound also keeps a damaged position from asking for a huge resize below.
  if (x < 0 || y < 0 || x >= kLargest || y >= kLargest) {
    ++lost_;
    return;
  }
  auto& lines = dots_[ink];
  if (lines.size() <= size_t(y)) lines.resize(y + 1);
  auto& line = lines[y];
  // Lines grow only when a dot needs them and so differ in length; readers must check each index,
  // as Dot does.
  if (line.size() <= size_t(x)) line.resize(std::max<size_t>(x + 1, width_));
  if (line[x]) ++doubled_;
  // Of two dots on one place the larger stays.
  line[x] = std::max(line[x], size);
  width_ = std::max(width_, int(x) + 1);
  height_ = std::max(height_, int(y) + 1);
}

std::vector<uint8_t> PrintedPage::inks() const {
  std::vector<uint8_t> inks;
  for (const auto& [ink, lines] : dots_) inks.push_back(ink);
  return inks;
}

int PrintedPage::Dot(uint8_t ink, int x, int y) const {
  const auto lines = dots_.find(ink);
  if (lines == dots_.end() || x < 0 || y < 0 || size_t(y) >= lines->second.size()) return 0;
  const auto& line = lines->second[y];
  return size_t(x) < line.size() ? line[x] : 0;
}

std::vector<uint8_t> PrintedPage::Line(uint8_t ink, int y, int bytes, int bits) const {
  std::vector<uint8_t> line(bytes);
  const int per_byte = 8 / bits;
  // Packs dots the way PrintLine takes them apart. Sizes are not masked, so bits must be enough
  // for the largest size on the page.
  for (int x = 0; x < bytes * per_byte; ++x)
    line[x / per_byte] |= Dot(ink, x, y) << (8 - bits * (x % per_byte + 1));
  return line;
}

}  // namespace qxhr
