/*
 * Copies raster lines into buffers of the host and reports paper moves, passes and bands as small
 * records. BindBuffers must come before the first SendLine. During a pass the header and position
 * calls fill pass_, SendLine adds its dot counts, and EndPass sends and clears it. moves_ ties
 * both sides together: it picks the slot for the lines and tells when a band is complete.
 */
#include "nozzlemap/record_writer.h"

#include <algorithm>
#include <cstring>

namespace qxhr {

NmRecordWriter::NmRecordWriter(const NmEnvironment& environment, const NmCommandInfo& info, const Grid& grid)
    : NmCommandWriter(environment, info), grid_(grid) {
  NmCheck(grid.groups > 0 && grid.colours > 0 && grid.sub_rows > 0, 40801);
  info_.compression = 0;
  info_.flags = kNmHeadedBlocks;  // the headers tell where in the buffers the lines belong
}

void NmRecordWriter::BindBuffers(const NmHostBuffers& host) {
  const size_t cells = size_t(grid_.groups) * grid_.colours * grid_.sub_rows;
  NmCheck(host.buffers && host.offset >= 0 && host.slot_count > 0 &&
              host.stride >= uint32_t(grid_.line_bytes) &&
              host.slot_size >= uint64_t{host.stride} * grid_.lines + uint64_t(host.offset),
          40109);
  NmCheck(std::find(host.buffers, host.buffers + cells, nullptr) == host.buffers + cells, 40109);
  host_ = host;
  buffers_.assign(host.buffers, host.buffers + cells);
}

void NmRecordWriter::SendRecord(NmHostRecordKind kind, const void* data, int error) {
  NmHostRecord record;
  // The host receives the raw bytes, so any padding is cleared along with the last field.
  std::memset(&record, 0, sizeof(record));
  record.kind = kind;
  record.data = data;
  Send({reinterpret_cast<const uint8_t*>(&record), sizeof(record)}, error, 0);
}

void NmRecordWriter::StartPage(int64_t position, bool) {
  vertical_position = position;
  pending_move = 0;
}

void NmRecordWriter::Move(int64_t distance, bool last, int error) {
  const int32_t lines = int32_t(distance);
  SendRecord(kNmMoveRecord, &lines, error);
  // A move of zero lines uses up a slot too. The band record follows once all slots are used or at
  // the last move.
  if (++moves_ != host_.slot_count && !last) return;
  moves_ = 0;
  const uint8_t is_last = last;
  SendRecord(kNmBandRecord, &is_last, error);
}

void NmRecordWriter::MoveVertical(int64_t target, bool last) {
  // A pending move replaces the computed distance, yet the position still becomes the target.
  const int64_t distance = pending_move ? pending_move : target - vertical_position;
  pending_move = 0;
  if (distance == 0) return;
  Move(distance, last, 40605);
  vertical_position = target;
}

void NmRecordWriter::AdvancePass(bool last) { Move(0, last, 40616); }

void NmRecordWriter::EndPass() {
  SendRecord(kNmPassRecord, &pass_, 40609);
  pass_ = {};
  colour_index_ = 0;
}

void NmRecordWriter::RasterHeaderHead(int colour_index, int group, int sub_row, uint8_t colour, int64_t,
                                      int64_t, int64_t, bool) {
  colour_index_ = colour_index;
  pass_.group = int16_t(group);
  pass_.sub_row = int16_t(sub_row);
  pass_.colour = colour;
}

void NmRecordWriter::SendLine(std::span<const uint8_t> data, int line, bool blank) {
  // With 2 groups and 3 sub-rows, colour 1, group 1, sub-row 2 is cell (2 * 1 + 1) * 3 + 2 = 11.
  const size_t cell = (size_t(grid_.groups) * colour_index_ + pass_.group) * grid_.sub_rows + pass_.sub_row;
  // This also fails while no buffers are bound, so the modulo below never meets a slot count of 0.
  NmCheck(cell < buffers_.size() && line < grid_.lines && data.size() <= host_.stride, 40802);
  uint8_t* out = buffers_[cell] + host_.offset + size_t{moves_ % host_.slot_count} * host_.slot_size +
                 size_t(line) * host_.stride;
  std::memcpy(out, data.data(), data.size());
  std::memset(out + data.size(), 0, host_.stride - data.size());
  if (blank) return;
  int32_t* const counts[] = {&pass_.small_dots, &pass_.medium_dots, &pass_.large_dots};
  for (const uint8_t byte : data) {
    for (int shift = 0; byte && shift < 8; shift += info_.bits) {
      const int dot = byte >> shift & ((1 << info_.bits) - 1);
      // One-bit dots count as large. With two bits, 0x1B gives 3, 2, 1, 0 from its low end: one
      // large, one medium, one small.
      if (dot) ++*counts[info_.bits == 1 ? 2 : dot - 1];
    }
  }
}

}  // namespace qxhr
