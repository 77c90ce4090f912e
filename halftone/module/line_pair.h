// The two input lines that the engine takes at once. They are the host's own rows where those can be used as
// they are, else copies at the engine's resolution. A single line at the end of a band is copied and waits
// for the next band. Belongs to one module object.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common/ink_layers.h"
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
  int32_t expansion = 1;           // dots that the engine makes of a column
  bool half = false;               // or one dot of two columns
  int32_t pixel_step = 1;          // bytes from pixel to pixel, as the engine reads them
  int32_t host_step = 1;           // the same in the host's rows
  int32_t intent_step = 0;         // in the plane of object types, 0: there is none
  int32_t channel_count = 0;       // that the engine reads
  std::vector<int32_t> positions;  // by channel of the image: its position for the engine, -1: not read
  uint8_t blank = 0;               // paper
  bool changes_inks = false;       // every channel has a line of its own, which ink layers may write

  bool interleaved() const { return pixel_step >= channel_count; }  // the channels share their pixels
  int32_t Scaled(int32_t column) const { return static_cast<int32_t>(int64_t{column} * ratio / 100); }
  int32_t line_width() const { return half ? (width + 1) / 2 * 2 : Scaled(width); }
  int32_t dots() const { return half ? (width + 1) / 2 : Scaled(width) * expansion; }
  int64_t line_bytes() const {  // of a copy
    return int64_t{line_width()} * pixel_step * (interleaved() ? 1 : channel_count);
  }
  bool operator==(const LineFormat&) const = default;
};

// A plane of the page that the engine never sees. Its lines are always copied, a byte for every scaled
// column, in layers for every column of the image.
struct MarkPlane {
  bool switches = false;   // one of the band's switching images, else of its conversion channels
  int32_t number = 0;      // among these
  int32_t pixel_step = 0;  // bytes from pixel to pixel in the host's rows; 0: nobody asks for this plane
  uint8_t blank = 0;       // outside the clip
  int32_t pixels = 1;      // so many of its pixels lie beside ...
  int32_t columns = 1;     // ... so many columns of the image
  bool operator==(const MarkPlane&) const = default;

  const BANDBMP_INFO2* In(const HTIF_DO_PARAM& band) const;  // null: the band lacks it, or nobody asks
};

class LinePair {
 public:
  static constexpr int32_t kLines = 2;

  // In layers, bands lend the memory for copies and give their expansion as a factor, not in percent.
  explicit LinePair(bool in_layers = false) : in_layers_(in_layers) {}
  bool in_layers() const { return in_layers_; }

  void StartPage(const LineFormat& format, std::span<const MarkPlane> marks);  // allocates; drops a kept line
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
  // the clip are converted too, as paper. `layers` change the inks of the lines taken, where the format lets
  // them; null: none. Throws QxhrException for an impossible band.
  void Gather(const HTIF_DO_PARAM& band, bool whole_width, InkLayerManager* layers);

  // Through the band's record, lines go from the object that gathered them to those that halftone them, which
  // read them where they lie. In lines of marks these may write the column before the clip.
  void HandOver(HTIF_DO_PARAM& band) const;
  void TakeOver(const HTIF_DO_PARAM& band);

  ConvertCall Call() const;  // valid until the band call ends
  int32_t mark_ratio() const { return in_layers_ ? 100 : colours_.format.ratio; }  // as LineFormat::ratio
  // A line of a plane that the engine never sees; null when the band lacks the plane.
  const uint8_t* Mark(size_t plane, int32_t line) const {
    return mark_lines_[plane].rows[static_cast<size_t>(line)];
  }

  void Drop() { kept_ = 0; }
  void Advance() {
    position += kept_;
    kept_ = 0;
  }

 private:
  // How a band's rows are read: the columns to take, the page column where rows begin, whether the engine may
  // read the host's memory, and whether the clip's first dot may come from the pixel before the clip.
  struct Source {
    Span clip;
    int32_t x_offset;
    bool direct;
    bool before_clip = true;
  };

  // Both lines of planes that are read alike: every row is blank, the host's own or a copy.
  struct Planes {
    LineFormat format;
    std::vector<int32_t> columns;  // column of the host's row for every one here; empty: the same
    std::vector<uint8_t> blank_row;
    std::unique_ptr<uint8_t[]> own_memory;
    uint8_t* memory = nullptr;                               // for copies; most bands touch one line of it
    std::array<const uint8_t*, kLines * kMaxPlanes> rows{};  // of line 0, then of line 1

    // The host's rows have `pixels` for so many columns of the image.
    void Open(const LineFormat& planes, bool allocates, int32_t pixels = 1, int32_t per_columns = 1);
    int64_t pair_bytes() const { return kLines * format.line_bytes(); }
    void Lend(uint8_t* lent, int64_t bytes);
    uint8_t* Copy(int32_t line, int32_t plane) const;
    void Clear(int32_t line);
    void Take(int32_t line, int32_t plane, const uint8_t* row, int32_t row_step, const Source& source);
  };

  int64_t Percent(const HTIF_DO_PARAM& band) const { return int64_t{band.yExpand} * (in_layers_ ? 100 : 1); }
  void TakeLine(const HTIF_DO_PARAM& band, int64_t line, const Source& source, InkLayerManager* layers);
  Span Converted() const;

  bool in_layers_;
  Planes colours_;
  Planes intents_;  // the plane of object types
  std::vector<MarkPlane> marks_;
  std::vector<Planes> mark_lines_;  // one of each

  int32_t kept_ = 0;
  Span span_;  // columns that any kept line has
};

}  // namespace qxhr
