// Sends a page's pixels as VSL3 raster commands: in blocks of 64 lines, whose code is made on several
// threads. Lines that fill no block wait for the next band. The page output owns it and calls it on the
// host's thread.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "common/platform.h"
#include "common/result.h"
#include "core/output/image_view.h"
#include "core/output/spooler.h"

namespace qxhr {

// Pixels of a page, and where they lie on the paper.
struct RasterBand {
  ImageView pixels;
  bool merged = false;     // they hold the channels of several images
  int32_t resolution = 0;  // across
  int32_t left = 0;
  int32_t top = 0;
};

class Vsl3RasterWriter {
 public:
  Vsl3RasterWriter(Spooler& spooler, Workers& workers) : spooler_(spooler), workers_(workers) {}

  // What fails is lost: the printer must not get it twice.
  Result WriteBand(const RasterBand& band);
  Result Flush();  // the lines that wait, as a shorter block

 private:
  static constexpr int32_t kBlockLines = 64;
  static constexpr int32_t kGroupLines = 8;

  bool GoesOn(const RasterBand& band) const;
  void Keep(const RasterBand& band);
  Result SendBlocks(const RasterBand& lines);  // all of them, in as many blocks as it takes
  Result Compress(const ImageView& pixels, bool merged);
  Result SendBlock(const RasterBand& block, std::span<const std::vector<uint8_t>> groups);
  Result Send(std::span<const uint8_t> bytes) { return spooler_.SendRaw(bytes) ? 0 : QXHR_ERR_OUTPUT; }

  Spooler& spooler_;
  Workers& workers_;
  RasterBand kept_;  // its pixels lie in kept_bytes_
  std::vector<uint8_t> kept_bytes_;
  std::vector<std::vector<uint8_t>> groups_;  // the code of the lines that go out now, group by group
};

}  // namespace qxhr
