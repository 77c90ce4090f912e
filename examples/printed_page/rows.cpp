// What hosts of spool types 6 and 7 get between the printer commands: the page's own rows. Lines count from
// the page's first one, wherever the head has its nozzles.
#include "common/byte_reader.h"
#include "examples/printed_page/printed_page.h"

namespace qxhr {

// ESC ( r, uint16 length, uint32 bytes of a row, uint32 lines, uint8 bits a dot; behind the command the rows.
size_t PrintedPage::PrintRows(const ByteReader& command) {
  const size_t row_bytes = command.U32(5), per_byte = 8 / command.U8(13);
  const int bits = command.U8(13), mask = (1 << bits) - 1;
  size_t at = 5 + size_t{command.U16(3)};
  for (int64_t line = 0; line < command.U32(9); ++line)
    for (const uint8_t ink : head_.line_inks) {
      const auto row = command.Bytes(at, row_bytes);
      at += row_bytes;
      for (size_t x = 0; x < row.size() * per_byte; ++x) {
        const int size = row[x / per_byte] >> (8 - bits * static_cast<int>(x % per_byte + 1)) & mask;
        if (size) Place(ink, static_cast<int64_t>(x), line, static_cast<uint8_t>(size));
      }
    }
  return at;
}

// uint32 tag and count, then the ink of the rows behind it, or words of one bit a dot.
size_t PrintedPage::PrintRecord(const ByteReader& record) {
  enum : uint32_t { kInk = 0x101, kDots = 0x201, kHighBits = 0x401, kLowBits = 0x402 };
  const uint32_t tag = record.U32(0), count = record.U32(4);
  if (tag == kInk) {
    record_ink_ = record.U8(8);
    if (record_ink_ == head_.line_inks[0]) ++record_line_;
    return 8 + size_t{count};
  }
  if (tag != kDots && tag != kHighBits && tag != kLowBits) throw BadResource("unknown record");
  const uint8_t bit = tag == kHighBits ? 2 : 1;
  for (size_t x = 0; x < size_t{count} * 32; ++x) {
    if (!(record.U32(8 + x / 32 * 4) >> x % 32 & 1)) continue;
    uint8_t size = bit;
    if (tag == kLowBits && Dot(record_ink_, static_cast<int>(x), record_line_) == 2) {
      dots_[record_ink_][static_cast<size_t>(record_line_)][x] = 0;  // the dot's high bit came before
      size = 3;
    }
    Place(record_ink_, static_cast<int64_t>(x), record_line_, size);
  }
  return 8 + size_t{count} * 4;
}

}  // namespace qxhr
