// The printer-command writer: paper and carriage moves, raster headers and raster lines, run-length coded
// where the resource asks for it. Which blocks there are and where is the jobs' business.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "nozzlemap/engine.h"

namespace qxhr {

// What a resource says about its printer's commands.
struct NmCommandInfo {
  int bits = 1;  // a dot
  int vsl_e = 0;
  int32_t vsl_m = 0;
  std::vector<uint8_t> vsl_f;
  // 0: none. Else the shortest run that is coded as one; a positive value starts every literal stretch with
  // as many bytes, a negative one with the bytes before the next run.
  int compression = 0;
  int base_unit = 0;  // of lengths in the commands, per inch
  int resolution_x = 0, resolution_y = 0;
  int flags = 0;                                   // NmCommandFlag
  std::vector<uint8_t> remap_inks, remap_colours;  // pairs; the last one of an ink holds
};

enum NmCommandFlag { kNmRemapColours = 1, kNmHeadedBlocks = 4, kNmShortVslM = 8 };

// Appends the run-length code of a line. `mode`: NmCommandInfo::compression, not 0.
void NmPackBits(std::span<const uint8_t> line, int mode, std::vector<uint8_t>& code);
// The same for a line of `bytes` zeros.
void NmPackBlank(int64_t bytes, int mode, std::vector<uint8_t>& code);

class NmCommandWriter {
 public:
  NmCommandWriter(const NmEnvironment& environment, const NmCommandInfo& info)
      : environment_(environment), info_(info) {}
  virtual ~NmCommandWriter() = default;

  const NmCommandInfo& info() const { return info_; }

  int32_t suppress = 0;  // NmWriterFlags::suppress
  bool keep_blank_lines = false;
  int64_t vertical_position = 0;  // where the paper stands, in raster lines
  int64_t pending_move = 0;       // when not 0, what the next paper move sends instead of the difference

  virtual void StartPage(int64_t position, bool start);
  virtual void SetStartPosition(int64_t position);
  virtual void MoveToScan(int64_t position) { MoveVertical(position, false); }  // before its blocks
  virtual void MoveVertical(int64_t target, bool last);
  virtual void AdvancePass(bool last);  // a pass without dots
  virtual void MoveHorizontal(int32_t x);
  virtual void EndPass();
  virtual void WriteVslK(uint8_t value);
  virtual void KeepPlaneCode(uint8_t) {}  // of the plane that the last lines came from

  // Raster headers. A line of the block then has `bytes` bytes.
  void RasterHeader(uint8_t colour, int64_t bytes, int64_t lines, bool compress);
  virtual void RasterHeaderHead(int colour_index, int group, int sub_row, uint8_t colour, int64_t bytes,
                                int64_t total, int64_t lines, bool compress);
  void RasterHeaderBlock(uint8_t head, uint8_t colour, int64_t bytes, int64_t total, int64_t lines,
                         bool compress, int bits, bool long_form);

  // A line as it is, or coded already; `line` counts from the start of the block.
  virtual void SendLine(std::span<const uint8_t> data, int line, bool blank);
  void SendCode(std::span<const uint8_t> code) { Send(code, line_error_, 0); }

 protected:
  void Send(std::span<const uint8_t> bytes, int error, uint8_t flag);

  NmEnvironment environment_;
  NmCommandInfo info_;

 private:
  uint8_t MapColour(uint8_t colour, int& bits) const;
  void SendMove(int64_t distance, int error);

  int line_error_ = 40608;  // of the lines that follow the last raster header
};

}  // namespace qxhr
