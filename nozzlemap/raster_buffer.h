// The core job's window of raster lines: as many as the head spans, each in the form in which the passes
// print it. Where passes share the dots of a line, every dot goes into the slice of its pass.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "nozzlemap/resource.h"

namespace qxhr {

class NmRasterBuffer {
 public:
  struct Setup {
    int32_t input_bytes;  // of one line of one ink
    int inks;
    int planes_per_ink;
    int32_t lines;                 // that are kept
    bool blank_lines_too = false;  // count as printed ones
  };
  struct Line {
    const uint8_t* data;  // line_bytes() of them
    int32_t first_data, trailing_zeros;
  };

  NmRasterBuffer(const NmResource& resource, const Setup& setup);

  int32_t line_bytes() const { return line_bytes_; }
  int inks() const { return setup_.inks; }
  int group_bytes() const { return group_; }    // input bytes that make one output byte
  int period_bytes() const { return period_; }  // input bytes; where the data of a block may begin

  // `inputs` has a pointer for every plane, null for a plane without data. Answers whether there was a dot.
  bool AddLine(int64_t line, std::span<const uint8_t* const> inputs, int32_t bytes);
  void AddBlankLine(int64_t line);
  // Null data when the plane has none in this line.
  Line Find(int64_t line, int ink, int plane_group, int slice) const;

 private:
  struct Extent {
    int32_t first_data, trailing_zeros;
  };
  struct Plane {
    std::vector<uint8_t> data;    // [line][slice], as many lines as have come
    std::vector<Extent> extents;  // the same
    std::vector<bool> present;    // by line
  };
  using Expander = void (*)(const uint64_t* shares, std::span<const uint8_t> input, int32_t stride,
                            uint8_t* output);

  template <int kGroup, int kSlices>
  static void Expand(const uint64_t* shares, std::span<const uint8_t> input, int32_t stride, uint8_t* output);
  static Expander ExpanderOf(int group, int slices);
  void BuildShares(int bits);
  void Store(Plane& plane, size_t slot, const uint8_t* input, int32_t bytes);

  Setup setup_;
  int slices_, group_, period_ = 0;
  int32_t line_bytes_ = 0;
  Expander expander_ = nullptr;
  std::vector<uint64_t> shares_;  // [byte of the group][its value]: its dots, in a byte for each slice
  std::vector<Plane> planes_;
};

}  // namespace qxhr
