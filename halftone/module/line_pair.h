// The two input lines that the engine takes at once. They are the host's own rows where those can be used as
// they are, else copies at the engine's resolution. A single line at the end of a band is copied and waits
// for the next band. Belongs to one module object.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "halftone/kernels/converter.h"
#include "qxhr/htif.h"

namespace qxhr {

struct Span {
  int32_t first = 0;
  int32_t end = 0;  // exclusive
  bool operator==(const Span&) const = default;
};

// Columns are the image's; "scaled" ones are those that the engine gets.
struct LineFormat {
  int32_t width = 0;
  int32_t ratio = 100;             // percent, scaled to image columns; the engine may expand them further
  bool half = false;               // the engine makes one dot of two columns
  int32_t pixel_step = 1;          // bytes from pixel to pixel
  int32_t intent_step = 0;         // the same in the plane of object types, 0: there is none
  int32_t channel_count = 0;       // that the engine reads
  std::vector<int32_t> positions;  // by channel of the image: its position for the engine, -1: not read
  uint8_t blank = 0;               // paper

  bool interleaved() const { return pixel_step >= channel_count; }  // the channels share their pixels
  int32_t Scaled(int32_t column) const { return static_cast<int32_t>(int64_t{column} * ratio / 100); }
  int32_t line_width() const { return half ? (width + 1) / 2 * 2 : Scaled(width); }
  bool operator==(const LineFormat&) const = default;
};

class LinePair {
 public:
  static constexpr int32_t kLines = 2;

  void StartPage(const LineFormat& format);  // allocates; drops a kept line
  void EndPage();
  bool is_open() const { return !colours_.blank_row.empty(); }

  // Copies lines into the band's work buffers from now on; they have to be the same ones until the page ends.
  // Throws QxhrException for a missing or short one.
  void Borrow(const HTIF_DO_PARAM& band);

  int32_t position = 0;  // page line of the first line
  int32_t kept() const { return kept_; }

  // True when the band begins so far below the kept line that no pair joins them.
  bool EndsBefore(const HTIF_DO_PARAM& band) const;

  // Takes lines of the band until the pair is complete or the band ends. With `whole_width`, columns outside
  // the clip are converted too, as paper. Throws QxhrException for an impossible band.
  void Gather(const HTIF_DO_PARAM& band, bool whole_width);

  ConvertCall Call() const;  // valid until the band call ends
  void Drop() { kept_ = 0; }
  void Advance() {
    position += kept_;
    kept_ = 0;
  }

 private:
  // How a band's rows are read: the columns to take, the page column where rows begin, and whether the engine
  // may read the host's memory.
  struct Source {
    Span clip;
    int32_t x_offset;
    bool direct;
  };

  // Both lines of planes that are read alike: every row is blank, the host's own or a copy.
  struct Planes {
    LineFormat format;
    std::vector<int32_t> columns;  // image column of every scaled one; empty at 100 %
    std::vector<uint8_t> blank_row;
    std::unique_ptr<uint8_t[]> own_memory;
    uint8_t* memory = nullptr;                               // for copies; most bands touch one line of it
    std::array<const uint8_t*, kLines * kMaxPlanes> rows{};  // of line 0, then of line 1

    void Open(const LineFormat& planes);
    size_t line_bytes() const;  // of the copies
    void Clear(int32_t line);
    void Take(int32_t line, int32_t plane, const uint8_t* row, int32_t row_step, const Source& source);
  };
  void TakeLine(const HTIF_DO_PARAM& band, int64_t row, const Source& source);
  Span Converted() const;

  Planes colours_;
  Planes intents_;  // the plane of object types

  int32_t kept_ = 0;
  Span span_;  // columns that any kept line has
};

}  // namespace qxhr
