// Writes the core job's scans: which raster lines the nozzles print in the current scan, masked where two
// scans share them, as raster blocks of the printer commands.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "nozzlemap/commands.h"
#include "nozzlemap/logic.h"
#include "nozzlemap/masks.h"
#include "nozzlemap/raster_buffer.h"

namespace qxhr {

// Where the lines of an ink come from.
struct NmInkPlane {
  int plane;  // of the raster buffer
  uint8_t code;
};

class NmScanOutput {
 public:
  NmScanOutput(const NmResource& resource, const NmLogicEngine& logic, const NmRasterBuffer& buffer,
               NmMasks& masks, NmCommandWriter& writer, bool blank_rows_too);

  void StartPage(std::vector<NmInkPlane> planes);
  void WriteScan();
  void NextScan();  // counts the scans that shift in turn

 private:
  // One output row of the current block.
  struct Nozzle {
    const uint8_t* data = nullptr;  // null: blank
    int view = 0, index = 0;        // of the printing nozzles in that view
    int ink = 0;
  };
  struct Block {
    int row, group;      // nozzle row and head group
    int32_t first_byte;  // of the lines, in output bytes
    int32_t bytes;       // of each line, an even number
    int32_t position;    // dots
  };
  struct Masks {
    NmMaskRow first, second;
    void Add(NmMaskRow mask) {
      if (mask.bytes) (first.bytes ? second : first) = mask;
    }
  };
  // Which row of a pattern a nozzle prints through.
  struct MaskPlace {
    int offset;      // rows
    int index, run;  // of the nozzle among those that share lines, and how many these are
    int64_t scan;    // that the pattern's phase counts by
  };

  bool CollectNozzles(int row, int group, Block& block);
  int32_t HorizontalPosition(int slice, int64_t first_byte) const;
  void WriteBlock(const Block& block);
  void WriteSubRow(const Block& block, int sub_row, uint8_t colour, bool headed, bool compress);
  void WritePacked(const Block& block, int sub_row, uint8_t colour);
  bool PackRows(const Block& block);
  std::span<const uint8_t> Row(const Block& block, const Nozzle& nozzle, int sub_row);
  Masks SelectMasks(const Block& block, const Nozzle& nozzle, int sub_row);
  int RowOffset(const NmMaskDefinition& mask, const NmNozzle& mark) const;
  NmMaskRow PatternRow(const Block& block, const Nozzle& nozzle, const NmMaskDefinition& mask, int side,
                       const MaskPlace& place, int sub_row);

  const NmResource& resource_;
  const NmLogicEngine& logic_;
  const NmRasterBuffer& buffer_;
  NmMasks& masks_;
  NmCommandWriter& writer_;
  const bool blank_rows_too_;
  std::vector<NmInkPlane> planes_;  // by ink of the logic engine
  size_t cycle_index_ = 0;
  int cycle_count_ = 0;
  // Of the block that is being written.
  std::vector<NmGroupView> views_;
  std::vector<Nozzle> nozzles_;
  std::vector<uint8_t> masked_, blank_, masked_code_;
  std::vector<uint8_t> code_;      // of the unmasked rows, one after another
  std::vector<size_t> code_ends_;  // where each row's code begins, and the end of the last
};

}  // namespace qxhr
