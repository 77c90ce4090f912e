/*
 * Turns one compressed raster group into lines of whole pixels. UnpackRaster finds how many planes
 * the group holds, cuts it into one code for each line of each plane and interleaves the results.
 * UnpackLine copies a plain line and hands the others to LineReader, which pulls bits from Bits
 * and writes runs and differences until the line is full. Its events share the write position, two
 * values, two run lengths and a mode that changes what the next prefix means.
 */
#include "examples/printed_page/raster_code.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <optional>
#include <utility>

namespace qxhr {
namespace {

// Reads the lowest bit of every byte first; behind the last one come zeros.
class Bits {
 public:
  explicit Bits(std::span<const uint8_t> bytes) : bytes_(bytes) {}
  int Next() {
    const size_t at = next_++;
    return at / 8 < bytes_.size() ? bytes_[at / 8] >> at % 8 & 1 : 0;
  }
  int Next(int count) {
    int value = 0;
    for (int i = 0; i < count; ++i) value |= Next() << i;
    return value;
  }
  // Ones before the next zero, which is read, too.
  int Ones(int most) {
    int ones = 0;
    while (ones < most && Next()) ++ones;
    return ones;
  }
  // False when bits behind the end were read, so a code cut short is caught although Next goes on
  // giving zeros. Up to 7 unused bits pass: 17 bits read need exactly 3 bytes.
  bool AreReadUp() const { return (next_ + 7) / 8 == bytes_.size(); }

 private:
  std::span<const uint8_t> bytes_;
  size_t next_ = 0;
};

// One line of one plane.
class LineReader {
 public:
  LineReader(std::span<const uint8_t> code, size_t width) : bits_(code), line_(width) {}

  std::vector<uint8_t> Run() {
    while (at_ < line_.size()) ReadEvent();
    if (!bits_.AreReadUp()) throw BadResource("a raster line is shorter than its code");
    return std::move(line_);
  }

 private:
  enum Mode { kStart, kAfterLiterals, kAfterLiteral };
  static constexpr int kEndOfLine = -128;

  void ReadEvent() {
    const int ones = bits_.Ones(6);
    if (mode_ == kStart) {
      // 10 second, 110 last, 1110 literal, 11110 literals
      if (ones == 1) return RepeatSecond();
      if (ones == 2) return Fill(ReadRun());
      if (ones == 3) return ReadLiteral(false);
      if (ones == 4) return ReadLiterals();
    } else {
      // 10 literal, 1110 last, 11110 second; 0 and 111110 depend on what came before
      if (ones == 0) return mode_ == kAfterLiterals ? ReadLiterals() : ReadLiteral(true);
      if (ones == 1) return ReadLiteral(false);
      if (ones == 3) return Fill(ReadRun());
      if (ones == 4) return RepeatSecond();
      if (ones == 5 && mode_ == kAfterLiteral) return ReadLiterals();
    }
    throw BadResource("unknown code in a raster line");
  }

  // Nothing for the mark that ends a row of literals.
  std::optional<int> ReadSigned() {
    int width = 0;
    if (!bits_.Next()) {
      width = bits_.Next() ? 2 : 1;
    } else if (!bits_.Next()) {
      width = bits_.Next() ? 0 : 3;
    } else {
      const int ones = bits_.Ones(5);
      if (ones == 5) return std::nullopt;
      if (ones == 4) return kEndOfLine;
      width = 4 + ones;
    }
    if (width == 0) return 0;
    // With width 3 and rest 1, a final one gives 4 + 1 = 5 and a zero -(4 + 3 - 1) = -6. Widths up
    // to 7 reach 127 either way, which leaves -128 free for kEndOfLine.
    const int rest = bits_.Next(width - 1), highest = 1 << (width - 1);
    return bits_.Next() ? highest + rest : -(highest + (highest - 1 - rest));
  }
  int ReadValue() {
    const auto value = ReadSigned();
    if (!value) throw BadResource("no value in a raster line");
    return *value;
  }

  size_t ReadRun() {
    size_t length = 0;
    int part = ReadValue();
    if (part == kEndOfLine) {
      length = line_.size() - at_;
    } else {
      // A 127 adds 255 and asks for another part: 127 and -3 make 255 + 6 = 261. The end mark
      // stops at exactly 255, and a lone 0 means 1.
      for (; part == 127; part = ReadValue()) length += 255;
      if (part != kEndOfLine) length += static_cast<size_t>(part < 0 ? -2 * part : 2 * part + 1);
    }
    // A length equal to the last one goes to runs_[1], another to runs_[0], so ReadLiteral(true)
    // can take up the length that came twice in a row.
    runs_[length == runs_[0]] = length;
    return length;
  }

  void Fill(size_t count) {
    if (count > line_.size() - at_) throw BadResource("a run passes the end of its raster line");
    std::fill_n(line_.begin() + static_cast<ptrdiff_t>(at_), count, last_);
    at_ += count;
  }
  void Put(int difference) {
    // The difference is to the left pixel, or to 0 at the start of the line, and wraps at 256: 250
    // + 10 gives 4. second_ changes only with a new value, so it stays unlike last_.
    const auto value = static_cast<uint8_t>((at_ ? line_[at_ - 1] : 0) + difference);
    if (value != last_) second_ = std::exchange(last_, value);
    line_[at_++] = value;
  }

  void RepeatSecond() {
    std::swap(last_, second_);
    mode_ = kStart;
    Fill(ReadRun());
  }
  void ReadLiteral(bool as_before) {
    Put(ReadValue());
    if (as_before)
      Fill(runs_[0] = runs_[1]);
    else if (at_ < line_.size())
      Fill(ReadRun());
    mode_ = kAfterLiteral;
  }
  void ReadLiterals() {
    mode_ = kAfterLiterals;
    while (at_ < line_.size()) {
      const auto difference = ReadSigned();
      if (!difference) return Fill(ReadRun());
      Put(*difference);
    }
  }

  Bits bits_;
  std::vector<uint8_t> line_;
  size_t at_ = 0;
  Mode mode_ = kStart;
  uint8_t last_ = 255, second_ = 0;
  std::array<size_t, 2> runs_{1, 1};  // the last run's length; the last one that came twice
};

std::vector<uint8_t> UnpackLine(std::span<const uint8_t> code, size_t width, bool is_plain) {
  // Read as bits, 0x7F begins with six ones, which ReadEvent refuses, so the mark can't be
  // mistaken for compressed code. In a grey group, where lines are plain anyway, such a first byte
  // stays a pixel.
  constexpr uint8_t kPlain = 0x7F;
  const bool is_marked = !code.empty() && code[0] == kPlain;
  if (!is_plain && !is_marked) return LineReader(code, width).Run();
  if (is_marked && !is_plain) code = code.subspan(1);
  if (code.size() != width) throw BadResource("a plain raster line has another length");
  return {code.begin(), code.end()};
}

}  // namespace

RasterGroup UnpackRaster(const ByteReader& bytes, size_t width) {
  const ByteReader group(bytes.Bytes(0, bytes.size()), std::endian::big);
  constexpr size_t kHead = 8;
  const uint64_t chunks = group.U8(2) / 4, rows = group.U32(4);
  const auto lengths_of = [&](size_t planes) {
    std::vector<uint32_t> lengths;
    for (const ByteReader& length : group.Records(kHead, chunks * rows * planes, 4))
      lengths.push_back(length.U32(0));
    return lengths;
  };
  // Only the lengths tell how many bytes a small pixel has.
  for (size_t planes = group.U8(1) == RasterGroup::kGrey ? 1 : 4; planes > 0; --planes) {
    if (!group.Holds(kHead, chunks * rows * planes, 4)) continue;
    const std::vector<uint32_t> lengths = lengths_of(planes);
    size_t at = kHead + 4 * lengths.size();
    if (std::accumulate(lengths.begin(), lengths.end(), uint64_t{at}) != group.size()) continue;
    RasterGroup raster{group.U8(1), static_cast<size_t>(planes * chunks), {}};
    raster.lines.assign(rows, std::vector<uint8_t>(width * raster.pixel_bytes));
    for (size_t i = 0; i < lengths.size(); at += lengths[i++]) {
      // The plane changes fastest, then the row, then the chunk. With 4 planes and 2 rows, length
      // 9 is chunk 1, row 0, plane 1, so it fills byte 5 of each pixel.
      const size_t chunk = i / planes / rows, row = i / planes % rows;
      const auto plane = UnpackLine(group.Bytes(at, lengths[i]), width, raster.kind == RasterGroup::kGrey);
      for (size_t x = 0; x < width; ++x)
        raster.lines[row][x * raster.pixel_bytes + planes * chunk + i % planes] = plane[x];
    }
    return raster;
  }
  throw BadResource("the lengths of a raster group don't meet");
}

}  // namespace qxhr
