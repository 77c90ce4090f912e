/*
 * Builds the printer's escape commands in a small buffer and hands them to the environment's
 * raster_out callback, where a refused call ends in the error number of that command. A page start
 * sends the settings, then come paper and carriage moves, and each raster header is followed by
 * its lines. The writer remembers where the paper stands, to send moves as differences, and which
 * error number the lines after the last header report. The two packing functions append run-length
 * code to a caller's buffer and send nothing themselves.
 */
#include "nozzlemap/commands.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <initializer_list>

namespace qxhr {
namespace {

// A count byte of n below 128 announces n + 1 literal bytes; a run of n bytes has the count 1 - n,
// so 128 equal bytes give 0x81. With these limits 0x80 does not occur as a count.
constexpr size_t kLongestRun = 128, kLongestLiteral = 127;

// A command's bytes, least significant first.
class Bytes {
 public:
  Bytes(std::initializer_list<uint8_t> start) { Add(start); }
  Bytes& Add(std::initializer_list<uint8_t> bytes) {
    for (const uint8_t byte : bytes) bytes_[size_++] = byte;
    return *this;
  }
  Bytes& Add16(int64_t value) { return Add({uint8_t(value), uint8_t(value >> 8)}); }
  Bytes& Add32(int64_t value) { return Add16(value).Add16(value >> 16); }
  // The span points into this object, so it must be used before the object goes; a temporary lasts
  // until the end of the Send call it is built in.
  operator std::span<const uint8_t>() const { return {bytes_, size_}; }

 private:
  // Add does not check for room. The longest command here, a raster header with group and total,
  // takes 14 bytes; longer data has to be sent separately, as StartPage does with vsl_f.
  uint8_t bytes_[16];
  size_t size_ = 0;
};

// Bytes equal to the first one, itself included; `bytes` is not empty.
size_t RunLength(std::span<const uint8_t> bytes) {
  const size_t limit = std::min(bytes.size(), kLongestRun);
  const uint64_t same = 0x0101010101010101u * bytes[0];
  size_t run = 1;
  for (uint64_t word; run + sizeof(word) <= limit; run += sizeof(word)) {
    std::memcpy(&word, bytes.data() + run, sizeof(word));
    // The lowest set bit of the difference lies in the first byte that differs, because the word
    // is loaded least significant byte first. Bit 26, for example, means three more equal bytes.
    if (word != same) return run + static_cast<size_t>(std::countr_zero(word ^ same)) / 8;
  }
  while (run < limit && bytes[run] == bytes[0]) ++run;
  return run;
}

// Where in line[from, to) the first run of `shortest` bytes begins; `to` when there is none.
size_t FindRun(std::span<const uint8_t> line, size_t from, size_t to, size_t shortest) {
  const auto load = [&](size_t at) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(line.data() + at));
  };
  // Tests 16 starting places at once: a byte stays set when the next `shortest` - 1 bytes equal
  // it. The last load ends at from + 14 + `shortest`, which the condition keeps inside the line. A
  // run must begin before `to` but may go on beyond it.
  for (; from < to && from + 15 + shortest <= line.size(); from += 16) {
    const __m128i bytes = load(from);
    __m128i equal = _mm_cmpeq_epi8(bytes, bytes);
    for (size_t i = 1; i < shortest; ++i) equal = _mm_and_si128(equal, _mm_cmpeq_epi8(bytes, load(from + i)));
    if (const int found = _mm_movemask_epi8(equal))
      return std::min(from + static_cast<size_t>(std::countr_zero(static_cast<unsigned>(found))), to);
  }
  for (; from < to; ++from)
    if (RunLength(line.subspan(from)) >= shortest) return from;
  return to;
}

uint8_t* WriteLiteral(std::span<const uint8_t> bytes, uint8_t* to) {
  *to++ = uint8_t(bytes.size() - 1);
  std::memcpy(to, bytes.data(), bytes.size());
  return to + bytes.size();
}

void CheckRaster(int64_t bytes, int64_t lines, int error) {
  NmCheck(bytes >= 0 && bytes <= 0xFFFF && lines >= 0 && lines <= 0xFFFF, error);
}

}  // namespace

void NmPackBits(std::span<const uint8_t> line, int mode, std::vector<uint8_t>& code) {
  const size_t shortest = std::abs(mode);
  const size_t size = code.size();
  // Room for the worst case is made first, since the code is written through a bare pointer; the
  // final resize cuts off the rest. What the vector held before stays in front.
  code.resize(size + 2 * line.size() + 1);  // never more
  uint8_t* to = code.data() + size;
  while (line.size() >= shortest && !line.empty()) {
    const size_t most = std::min(line.size(), kLongestLiteral);
    size_t literal = FindRun(line, 0, most, shortest);
    // One of the two coders overlooks a run that begins in a literal's first bytes.
    if (mode > 0 && literal > 0 && literal < shortest) literal = FindRun(line, shortest, most, shortest);
    if (literal > 0) {
      to = WriteLiteral(line.first(literal), to);
      line = line.subspan(literal);
      if (literal == most) continue;
    }
    const size_t run = RunLength(line);
    *to++ = uint8_t(1 - int(run));
    *to++ = line[0];
    line = line.subspan(run);
  }
  // Fewer bytes than the shortest run are left, so they go out as one literal.
  if (!line.empty()) to = WriteLiteral(line, to);
  code.resize(static_cast<size_t>(to - code.data()));
}

void NmPackBlank(int64_t bytes, int mode, std::vector<uint8_t>& code) {
  // With mode 3, 300 zeros give two full runs and a run of 44; 130 give one full run and a literal
  // of two zeros.
  for (; bytes >= int64_t(kLongestRun); bytes -= kLongestRun) code.insert(code.end(), {0x81, 0});
  if (bytes >= std::abs(mode) && bytes > 0) {
    code.insert(code.end(), {uint8_t(1 - bytes), 0});
  } else if (bytes > 0) {
    code.push_back(uint8_t(bytes - 1));
    code.insert(code.end(), bytes, 0);
  }
}

void NmCommandWriter::Send(std::span<const uint8_t> bytes, int error, uint8_t flag) {
  NmCheck(environment_.raster_out(environment_.raster_out_param, bytes.data(), int32_t(bytes.size()), flag),
          error);
}

void NmCommandWriter::StartPage(int64_t position, bool start) {
  // How many base units a dot has; a printer's resolutions divide them.
  Send(Bytes{0x1B, '(', 'D', 4, 0}
           .Add16(info_.base_unit)
           .Add({uint8_t(info_.base_unit / info_.resolution_y),
                 uint8_t(info_.base_unit / info_.resolution_x)}),
       40601, 0);
  if (!(suppress & 2)) {
    if (info_.flags & kNmShortVslM)
      Send(Bytes{0x1B, '(', 'm', 1, 0, uint8_t(info_.vsl_m)}, 40602, 0);
    else
      Send(Bytes{0x1B, '(', 'm', 4, 0}.Add32(info_.vsl_m), 40602, 0);
  }
  if (!info_.vsl_f.empty()) {
    // The length counts the byte 1 sent here as well as the data, so nothing may come between this
    // call and the next.
    Send(Bytes{0x1B, '(', 'f'}.Add16(info_.vsl_f.size() + 1).Add({1}), 40603, 0);
    Send(info_.vsl_f, 40604, 0);
  }
  if (!(suppress & 4)) Send(Bytes{0x1B, '(', 'e', 2, 0, 0, uint8_t(info_.vsl_e)}, 40611, 0);
  if (start) SetStartPosition(position);
}

void NmCommandWriter::SetStartPosition(int64_t position) {
  MoveVertical(position, false);
  Send(Bytes{0x1B, '(', 'd', 1, 0, 0}, 40612, 1);
}

void NmCommandWriter::SendMove(int64_t distance, int error) {
  if (!(suppress & 1)) Send(Bytes{0x1B, '(', 'v', 4, 0}.Add32(distance), error, 0);
}

void NmCommandWriter::MoveVertical(int64_t target, bool) {
  // A pending move replaces the difference once, even when the paper already stands at the target.
  // From 100 to 140 with 36 pending, 36 is sent and the position still becomes 140. The position
  // also moves on when `suppress` holds the command back.
  const int64_t distance = pending_move ? pending_move : target - vertical_position;
  pending_move = 0;
  if (distance == 0) return;
  SendMove(distance, 40605);
  vertical_position = target;
}

// Sends a move of 0, which MoveVertical would leave out.
void NmCommandWriter::AdvancePass(bool) { SendMove(0, 40616); }

void NmCommandWriter::MoveHorizontal(int32_t x) {
  NmCheck(x >= 0, 40101);
  if (x > 0) Send(Bytes{0x1B, '(', '$', 4, 0}.Add32(x), 40606, 0);
}

void NmCommandWriter::EndPass() { Send(Bytes{0x0D}, 40609, 1); }

void NmCommandWriter::WriteVslK(uint8_t value) { Send(Bytes{0x1B, '(', 'K', 2, 0, 0, value}, 40613, 0); }

uint8_t NmCommandWriter::MapColour(uint8_t colour, int& bits) const {
  bits = info_.bits;
  if (!(info_.flags & kNmRemapColours)) return colour;
  // Compared with the ink as it came, so a mapped colour is not mapped a second time: with pairs 1
  // to 2 and 2 to 5, ink 1 becomes 2.
  const uint8_t ink = colour;
  for (size_t i = 0; i < info_.remap_inks.size(); ++i) {
    if (info_.remap_inks[i] != ink) continue;
    colour = info_.remap_colours[i];
    bits = 3;
  }
  return colour;
}

void NmCommandWriter::RasterHeader(uint8_t colour, int64_t bytes, int64_t lines, bool compress) {
  // The counts go out as 16 bits, so anything above 65535 would lose its upper part.
  CheckRaster(bytes, lines, 40102);
  int bits;
  const uint8_t code = MapColour(colour, bits);
  const uint8_t form = compress && info_.compression ? 1 : 0;
  Send(Bytes{0x1B, 'i', code, form, uint8_t(bits)}.Add16(bytes).Add16(lines), 40607, 0);
  // Set only after the header has gone out; SendLine and SendCode then report a failure under this
  // number.
  line_error_ = 40608;
}

void NmCommandWriter::RasterHeaderHead(int, int group, int, uint8_t colour, int64_t bytes, int64_t total,
                                       int64_t lines, bool compress) {
  CheckRaster(bytes, lines, 40103);
  int bits;
  const uint8_t code = MapColour(colour, bits);
  const uint8_t form = compress && info_.compression ? 5 : 4;
  Send(Bytes{0x1B, 'i', code, form, uint8_t(bits)}
           .Add16(bytes)
           .Add16(lines)
           .Add({uint8_t(group + 1)})
           .Add32(total),
       40614, 0);
  line_error_ = 40615;
}

void NmCommandWriter::RasterHeaderBlock(uint8_t head, uint8_t colour, int64_t bytes, int64_t total,
                                        int64_t lines, bool compress, int bits, bool long_form) {
  CheckRaster(bytes, lines, 40103);
  // Adds up to the forms of the other two headers: 0 or 1 for the short one, 4 or 5 with head and
  // total. Unlike there, colour, head and bits are sent as given, without the remapping.
  const uint8_t form = (compress && info_.compression ? 1 : 0) + (long_form ? 4 : 0);
  Bytes header{0x1B, 'i', colour, form, uint8_t(bits)};
  header.Add16(bytes).Add16(lines);
  if (long_form) header.Add({head}).Add32(total);
  Send(header, 40614, 0);
  line_error_ = 40615;
}

void NmCommandWriter::SendLine(std::span<const uint8_t> data, int, bool) { Send(data, line_error_, 0); }

}  // namespace qxhr
