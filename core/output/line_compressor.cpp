/*
 * Codes a group of pixel lines as a head, a table of lengths and, except for grey, one bit stream
 * for each line of each byte plane. CompressLines copies a plane's line into the LineCoder, whose
 * Encode picks runs, single literals or chains of literals and sends their codes through the
 * BitWriter. Which code comes next depends on the last two values, the noted run lengths and the
 * mode, and a reader has to follow them in the same steps. All of them start anew with each line.
 */
#include "core/output/line_compressor.h"

#include <emmintrin.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>
#include <utility>

#include "common/byte_writer.h"

namespace qxhr {
namespace {

// --- the codes

// Bits as the stream has them, the first one lowest.
struct Code {
  uint16_t bits = 0;
  uint16_t length = 0;
};

constexpr Code Bits(std::string_view stream) {
  Code code;
  for (const char bit : stream) code.bits = static_cast<uint16_t>(code.bits | (bit == '1') << code.length++);
  return code;
}

constexpr int kEnds = -128;  // alone: a run to the line's end; behind a full part of a run's length: no more

// How many bits the value has, then all of them but the highest one, then its sign.
constexpr Code SignedCode(int value) {
  constexpr std::string_view kWidths[] = {"101", "00", "01", "100", "110", "1110", "11110", "111110"};
  // A magnitude of 128 has eight bits, more than kWidths covers, so -128 has a code of its own, as
  // kEnds and as a difference alike.
  if (value == kEnds) return Bits("1111110");
  const unsigned magnitude = static_cast<unsigned>(value < 0 ? -value : value);
  const int width = std::bit_width(magnitude);
  Code code = Bits(kWidths[width]);
  if (value == 0) return code;
  // The width implies the highest bit. A negative value's other bits are inverted: 5 is 100, 10
  // and the sign 1, while -5 is 100, 01 and 0.
  const unsigned rest = (value > 0 ? magnitude : ~magnitude) & ((1u << (width - 1)) - 1);
  const unsigned sign = value > 0;
  code.bits = static_cast<uint16_t>(code.bits | (rest | sign << (width - 1)) << code.length);
  code.length = static_cast<uint16_t>(code.length + width);
  return code;
}

constexpr std::array<Code, 256> kSigned = [] {  // by the value's byte
  std::array<Code, 256> codes;
  for (int value = -128; value < 128; ++value) codes[static_cast<uint8_t>(value)] = SignedCode(value);
  return codes;
}();

constexpr Code kLiteralsEnd = Bits("1111111");

// What comes next in a line, and how that is said behind what came before.
enum Event { kRunOfLast, kRunOfSecond, kLiteral, kLiterals, kEvents };
enum Mode { kBegin, kBehindLiterals, kBehindLiteral, kModes };
// No code of a row begins with another one of it, nor with kLiteralAsBefore where that may come,
// so a reader needs no separators.
constexpr Code kPrefixes[kModes][kEvents] = {
    {Bits("110"), Bits("10"), Bits("1110"), Bits("11110")},
    {Bits("1110"), Bits("11110"), Bits("10"), Bits("0")},
    {Bits("1110"), Bits("11110"), Bits("10"), Bits("111110")},
};
constexpr Code kLiteralAsBefore = Bits("0");  // behind a literal: as many repeats as the last two runs had

constexpr int kNearby = 8;         // closer to the last value, the second one is no run
constexpr int kLongestPart = 255;  // of a run's length

// --- one line

class BitWriter {
 public:
  void Begin(uint8_t* to) { to_ = to, bits_ = 0, count_ = 0; }
  // At most 56 bits; writes up to 8 bytes ahead.
  void Put(uint64_t bits, unsigned length) {
    bits_ |= bits << count_;
    count_ += length;
    // Only full bytes are kept: to_ moves past them and the next call writes over the rest. The
    // first bit must land in the first byte, so this needs little-endian memory.
    std::memcpy(to_, &bits_, sizeof(bits_));
    to_ += count_ / 8;
    bits_ >>= count_ / 8 * 8;
    count_ %= 8;
  }
  void Put(Code code) { Put(code.bits, code.length); }
  const uint8_t* End() const { return to_ + (count_ > 0); }

 private:
  uint8_t* to_ = nullptr;
  uint64_t bits_ = 0;
  unsigned count_ = 0;
};

class LineCoder {
 public:
  // A difference has at most 13 bits (6 for the width, 6 for the rest, 1 for the sign), so two
  // bytes hold it; the 64 are for prefixes and what Put writes ahead.
  explicit LineCoder(size_t width) : width_(width), line_(width + 2 * kMargin), code_(2 * width + 64) {}

  uint8_t* line() { return line_.data() + kMargin; }  // to be filled before each Encode
  // Valid until the next call.
  std::span<const uint8_t> Encode();

 private:
  // The searches load 16 bytes at a time, beyond the line's end too, and the zero in front is what
  // the first value is subtracted from.
  static constexpr size_t kMargin = 16;  // zeros around the line

  size_t EndOfRun(size_t at);
  size_t EndOfLiterals(size_t at);
  uint8_t Difference(size_t at) { return static_cast<uint8_t>(line()[at] - line()[at - 1]); }
  void PutPrefix(Event event) { out_.Put(kPrefixes[mode_][event]); }
  void PutRun(size_t length, bool ends_line);
  size_t PutLiteral(size_t at);
  size_t PutLiterals(size_t at);
  void Meet(uint8_t value) { second_ = std::exchange(last_, value); }

  const size_t width_;
  std::vector<uint8_t> line_;
  std::vector<uint8_t> code_;
  BitWriter out_;
  Mode mode_ = kBegin;
  uint8_t last_ = 0, second_ = 0;
  std::array<size_t, 2> runs_{};  // the last run's length; the last one that came twice
};

std::span<const uint8_t> LineCoder::Encode() {
  const uint8_t* const values = line();
  out_.Begin(code_.data());
  mode_ = kBegin;
  // With these two values known from the start, a line of only 255 or only 0 needs no literal: ten
  // times 255 is 110 and 1111110, the bytes FB 01.
  last_ = 255;
  second_ = 0;
  runs_ = {1, 1};
  for (size_t at = 0; at < width_;) {
    const uint8_t value = values[at];
    const bool is_second = value == second_ && std::abs(value - last_) >= kNearby;
    if (value == last_ || is_second) {
      PutPrefix(value == last_ ? kRunOfLast : kRunOfSecond);
      // Only a line's first value can still equal last_, as each branch goes on to the end of its
      // run; mode_ is kBegin then.
      if (value != last_) {
        Meet(value);
        mode_ = kBegin;
      }
      const size_t end = EndOfRun(at);
      PutRun(end - at, end == width_);
      at = end;
    } else if (at + 1 == width_ || values[at + 1] == value) {
      at = PutLiteral(at);
    } else {
      at = PutLiterals(at);
    }
  }
  return {code_.data(), out_.End()};
}

void LineCoder::PutRun(size_t length, bool ends_line) {
  // A length equal to the one before goes to runs_[1], any other to runs_[0]. This comes first
  // because the loop below uses the length up.
  runs_[length == runs_[0]] = length;
  int value = kEnds;
  if (!ends_line) {
    for (; length >= kLongestPart; length -= kLongestPart) out_.Put(kSigned[127]);
    const int rest = static_cast<int>(length);
    // Odd lengths count up from 0, even ones down from -1: 1, 2, 3 and 254 become 0, -1, 1 and
    // -127. So 127 stays free for a full part, and a length of just 255 closes with kEnds.
    if (rest > 0) value = rest % 2 ? rest / 2 : -rest / 2;
  }
  out_.Put(kSigned[static_cast<uint8_t>(value)]);
}

// One value and its repeats.
size_t LineCoder::PutLiteral(size_t at) {
  const Code code = kSigned[Difference(at)];
  Meet(line()[at]);
  const size_t end = EndOfRun(at), repeats = end - at - 1;
  // A reader knows runs_[1] as well, so the length is left out. Zero repeats never match, since no
  // noted run is shorter than 1.
  if (mode_ == kBehindLiteral && repeats == runs_[1]) {
    out_.Put(kLiteralAsBefore);
    out_.Put(code);
    runs_[0] = repeats;
  } else {
    PutPrefix(kLiteral);
    out_.Put(code);
    if (repeats > 0) PutRun(repeats, end == width_);
  }
  mode_ = kBehindLiteral;
  return end;
}

// Values that differ, up to the first one that comes three times.
size_t LineCoder::PutLiterals(size_t at) {
  const uint8_t* const values = line();
  PutPrefix(kLiterals);
  mode_ = kBehindLiterals;
  const size_t end = EndOfLiterals(at + 2);
  for (; at + 4 <= end; at += 4) {  // together they fit one Put
    const Code first = kSigned[Difference(at)], second = kSigned[Difference(at + 1)];
    const Code third = kSigned[Difference(at + 2)], fourth = kSigned[Difference(at + 3)];
    const uint32_t front = first.bits | uint32_t{second.bits} << first.length;
    const uint32_t back = third.bits | uint32_t{fourth.bits} << third.length;
    const unsigned front_length = first.length + second.length;
    out_.Put(front | uint64_t{back} << front_length, front_length + third.length + fourth.length);
  }
  for (; at < end; ++at) out_.Put(kSigned[Difference(at)]);

  last_ = values[end - 1];
  // The nearest value that differs becomes the second one: behind 1, 2, 2 it is 1. The loop ends
  // at the chain's first value at the latest, as that one differs from the next.
  size_t other = end - 2;
  while (values[other] == last_) --other;
  second_ = values[other];
  if (end == width_) return end;
  out_.Put(kLiteralsEnd);
  // The first of the equal values went out as a literal and the run counts the others: 1, 2, 3, 3,
  // 3, 3 is three literals and a run of 3.
  const size_t run_end = EndOfRun(end);
  PutRun(run_end - end, run_end == width_);
  return run_end;
}

size_t LineCoder::EndOfRun(size_t at) {
  const uint8_t* const values = line();
  const __m128i value = _mm_set1_epi8(static_cast<char>(values[at]));
  for (; at < width_; at += 16) {
    const __m128i next = _mm_loadu_si128(reinterpret_cast<const __m128i*>(values + at));
    const auto equal = static_cast<uint16_t>(_mm_movemask_epi8(_mm_cmpeq_epi8(next, value)));
    if (equal != 0xFFFF) return std::min(at + std::countr_one(equal), width_);
  }
  return width_;
}

// The first value from `at` on that equals both its neighbours.
size_t LineCoder::EndOfLiterals(size_t at) {
  const uint8_t* const values = line();
  const auto load = [&](size_t from) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(values + from));
  };
  for (; at + 1 < width_; at += 16) {
    const __m128i here = load(at);
    const __m128i both =
        _mm_and_si128(_mm_cmpeq_epi8(load(at - 1), here), _mm_cmpeq_epi8(here, load(at + 1)));
    if (const int mask = _mm_movemask_epi8(both)) {
      at += std::countr_zero(static_cast<unsigned>(mask));
      // The margin's zeros make the last value of a line that ends in 0, 0 look like a hit; it is
      // none.
      return at + 1 < width_ ? at : width_;
    }
  }
  return width_;
}

// --- a group of lines

struct Head {
  uint8_t type;
  uint8_t flags;
};

std::optional<Head> HeadOf(int32_t format, bool merged) {
  switch (format) {
    case kRasterCmyk:
      return Head{0, 0};
    case kRasterRgb:
      return Head{1, 0};
    case kRasterGrey:
      return Head{33, 0};
    default:
      if (format <= kRasterInks || format >= 200) return std::nullopt;
      return Head{static_cast<uint8_t>(merged ? 3 : 2), 0x80};
  }
}

// One byte of each pixel.
template <int kPixelBytes>
void TakePlane(const uint8_t* from, size_t width, uint8_t* to) {
  for (size_t x = 0; x < width; ++x) to[x] = from[x * kPixelBytes];
}
void TakePlane(const uint8_t* from, size_t width, int32_t pixel_bytes, uint8_t* to) {
  if (pixel_bytes == 4) return TakePlane<4>(from, width, to);
  for (size_t x = 0; x < width; ++x, from += pixel_bytes) to[x] = *from;
}

}  // namespace

Result CompressLines(const ImageView& lines, bool merged, std::vector<uint8_t>& group) {
  constexpr int32_t kChunk = 4;  // bytes of a pixel that are coded together
  constexpr size_t kHeadBytes = 8, kLengthBytes = 4;
  constexpr uint8_t kPlain = 0x7F;
  const auto head = HeadOf(lines.format(), merged);
  if (!head || lines.rows() <= 0 || lines.width() <= 0) return QXHR_ERR_PARAM;

  const size_t width = static_cast<size_t>(lines.width());
  const int32_t pixel = lines.pixel_bytes(), chunks = (pixel + kChunk - 1) / kChunk;
  // 6 bytes give 2 chunks and 8 planes, the last two zero; 2 bytes give 1 chunk and just 2 planes,
  // though the head says 4.
  const int32_t planes = chunks > 1 ? kChunk : pixel;  // behind the pixel's last byte they are zero
  const size_t begin = group.size();
  // An index rather than a pointer, as the group may move when it grows. The lengths' places are
  // reserved now and filled behind each line, in the order of the codes.
  size_t length_at = begin + kHeadBytes;
  group.resize(length_at + kLengthBytes * static_cast<size_t>(lines.rows() * planes * chunks));
  group[begin] = 0xFF;
  group[begin + 1] = head->type;
  group[begin + 2] = static_cast<uint8_t>(kChunk * chunks);
  group[begin + 3] = head->flags;
  PutNumber(std::span(group).subspan(begin + 4, 4), lines.rows(), std::endian::big);

  LineCoder coder(width);
  for (int32_t chunk = 0; chunk < chunks; ++chunk) {
    for (int32_t row = 0; row < lines.rows(); ++row) {
      for (int32_t byte = kChunk * chunk; byte < kChunk * chunk + planes; ++byte) {
        const size_t line_at = group.size();
        uint8_t* const line = coder.line();
        if (byte < pixel)
          TakePlane(lines.Row(row) + byte, width, pixel, line);
        else
          std::fill_n(line, width, uint8_t{0});
        const bool is_coded = lines.format() != kRasterGrey;
        const auto code = is_coded ? coder.Encode() : std::span<const uint8_t>(line, width);
        // A code as long as the line still goes in. A longer one gives way to the mark and the
        // plain values, width + 1 bytes, a length that no code has. Grey fits exactly and gets no
        // mark.
        if (code.size() <= width) {
          group.insert(group.end(), code.begin(), code.end());
        } else {
          group.push_back(kPlain);
          group.insert(group.end(), line, line + width);
        }
        PutNumber(std::span(group).subspan(length_at, kLengthBytes),
                  static_cast<int64_t>(group.size() - line_at), std::endian::big);
        length_at += kLengthBytes;
      }
    }
  }
  return 0;
}

}  // namespace qxhr
