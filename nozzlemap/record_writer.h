// The command writer for hosts that move the paper themselves: no printer commands, but raster lines copied
// into buffers that the host binds, and a record for each move, pass and band. Contract (kNmRecords), though
// no page of this module's reaches it.
#pragma once

#include "nozzlemap/commands.h"

namespace qxhr {

// What the host's raster-out function receives, as the bytes of this record.
struct NmHostRecord {
  int32_t kind;
  const void* data;
  int32_t zero;
};
enum NmHostRecordKind : int32_t {
  kNmMoveRecord = 16,  // int32: lines that the paper moves
  kNmPassRecord = 17,  // NmPassInfo
  kNmBandRecord = 18   // uint8: 1 for the page's last move. The buffers' slots are full
};

struct NmPassInfo {
  int16_t group, sub_row;
  int32_t position;  // dots from the left
  int32_t small_dots, medium_dots, large_dots;
  uint8_t plane_code, colour;
  uint8_t zero[2];
};
static_assert(sizeof(NmPassInfo) == 24);

// kNmBindBuffers: a buffer for every [colour][group][sub-row], each with a slot for every pass of a band.
struct NmHostBuffers {
  uint8_t* const* buffers;
  int64_t offset;  // of the data in a slot
  uint32_t slot_size, unused, slot_count, stride;
};

class NmRecordWriter : public NmCommandWriter {
 public:
  struct Grid {
    int groups, colours, sub_rows, lines;  // lines: the most in a slot
    int32_t line_bytes;
  };
  NmRecordWriter(const NmEnvironment& environment, const NmCommandInfo& info, const Grid& grid);

  void BindBuffers(const NmHostBuffers& buffers);

  void StartPage(int64_t position, bool start) override;
  void SetStartPosition(int64_t) override {}
  void MoveToScan(int64_t) override {}  // the job has told the host when the scan before was complete
  void MoveVertical(int64_t target, bool last) override;
  void AdvancePass(bool last) override;
  void MoveHorizontal(int32_t x) override { pass_.position = x; }
  void EndPass() override;
  void WriteVslK(uint8_t) override {}
  void KeepPlaneCode(uint8_t code) override { pass_.plane_code = code; }
  void RasterHeaderHead(int colour_index, int group, int sub_row, uint8_t colour, int64_t bytes,
                        int64_t total, int64_t lines, bool compress) override;
  void SendLine(std::span<const uint8_t> data, int line, bool blank) override;

 private:
  void SendRecord(NmHostRecordKind kind, const void* data, int error);
  void Move(int64_t distance, bool last, int error);

  Grid grid_;
  NmHostBuffers host_{};
  std::vector<uint8_t*> buffers_;
  uint32_t moves_ = 0;  // since the last band record
  int colour_index_ = 0;
  NmPassInfo pass_{};
};

}  // namespace qxhr
