/*
 * Keeps the latest raster lines of each ink plane, split into slices that are read one by one.
 * AddLine and AddBlankLine give a line the slot of its number modulo `lines` and so replace the
 * line that held it. Store spreads the input bytes over the slices and notes where their data
 * begins and ends, and Find hands out one slice of a line. The table that Store works with is made
 * once, in the constructor, unless there is a single slice.
 */
#include "nozzlemap/raster_buffer.h"

#include <algorithm>
#include <cstring>

#include "nozzlemap/zero_bytes.h"

namespace qxhr {
namespace {

constexpr int Words(int slices) { return (slices + 7) / 8; }

}  // namespace

// Each group of input bytes makes one output byte for every slice: the shares of its bytes are
// ORed together, and slice s is then byte s % 8 of word s / 8.
template <int kGroup, int kSlices>
void NmRasterBuffer::Expand(const uint64_t* shares, std::span<const uint8_t> input, int32_t stride,
                            uint8_t* output) {
  if constexpr (kSlices == 1) {
    std::memcpy(output, input.data(), input.size());
  } else {
    constexpr int kWords = Words(kSlices);
    const auto expand = [&](const uint8_t* group, int bytes, uint8_t* out) {
      uint64_t words[kWords] = {};
      for (int k = 0; k < bytes; ++k)
        for (int w = 0; w < kWords; ++w) words[w] |= shares[(k * 256 + group[k]) * kWords + w];
      for (int s = 0; s < kSlices; ++s) out[size_t(s) * stride] = uint8_t(words[s / 8] >> (s % 8 * 8));
    };
    const size_t groups = input.size() / kGroup;
    for (size_t g = 0; g < groups; ++g) expand(input.data() + g * kGroup, kGroup, output + g);
    // The missing bytes of a short last group count as zero, and nothing beyond the input is read.
    if (const int rest = int(input.size() % kGroup))
      expand(input.data() + groups * kGroup, rest, output + groups);
  }
}

NmRasterBuffer::Expander NmRasterBuffer::ExpanderOf(int group, int slices) {
  constexpr struct {
    int group, slices;
    Expander expander;
  } kExpanders[] = {{1, 1, &Expand<1, 1>},    {1, 2, &Expand<1, 2>}, {1, 4, &Expand<1, 4>},
                    {2, 2, &Expand<2, 2>},    {2, 4, &Expand<2, 4>}, {2, 8, &Expand<2, 8>},
                    {3, 3, &Expand<3, 3>},    {4, 4, &Expand<4, 4>}, {8, 8, &Expand<8, 8>},
                    {16, 16, &Expand<16, 16>}};
  for (const auto& row : kExpanders)
    if (row.group == group && row.slices == slices) return row.expander;
  throw NmError(60801);
}

NmRasterBuffer::NmRasterBuffer(const NmResource& resource, const Setup& setup)
    : setup_(setup), slices_(resource.slices), group_(resource.resolution_x / resource.fire_resolution) {
  const int bits = resource.bits;
  expander_ = ExpanderOf(group_, slices_);
  period_ = bits * group_ * bits;
  // Leaves room for zero bytes behind the data: 1 bit, groups of 2 and 100 input bytes give 53
  // bytes, 50 of them data.
  line_bytes_ = (period_ + int64_t{setup.input_bytes} + group_ - 2) / group_ + 2;
  const uint64_t planes = uint64_t(setup.inks) * setup.planes_per_ink;
  NmSize(uint64_t(slices_) * setup.lines * line_bytes_);
  NmSize(planes * slices_ * setup.lines);  // their product stays below 2^64 now
  NmSize(planes * slices_ * setup.lines * line_bytes_);
  planes_.resize(planes);
  if (slices_ > 1) BuildShares(bits);
}

// Deals the dots out to the slices in turn, from the top bit on. With 1 bit, 2 slices and groups
// of 2, the hexadecimal bytes A5 and 0F give slice 0 the even places, C3, and slice 1 the odd
// ones, 33.
void NmRasterBuffer::BuildShares(int bits) {
  const int words = Words(slices_);
  shares_.assign(size_t(group_) * 256 * words, 0);
  const int step = bits * slices_, output_step = step / group_;
  for (int slice = 0; slice < slices_; ++slice) {
    int from = bits * slice, to = 0;  // bit positions within the group and within the output byte
    for (int k = 0; k < group_; ++k) {
      for (; from / 8 == k; from += step, to += output_step) {
        for (int value = 0; value < 256; ++value) {
          const int dot = value >> (8 - bits - from % 8) & ((1 << bits) - 1);
          const uint64_t moved = uint64_t(dot) << (8 - bits - to);
          shares_[(k * 256 + value) * words + slice / 8] |= moved << (slice % 8 * 8);
        }
      }
    }
  }
}

void NmRasterBuffer::Store(Plane& plane, size_t slot, const uint8_t* input, int32_t bytes) {
  if (plane.present.size() <= slot) {
    // Memory grows as slots are first used. This may move the data, so pointers from Find must not
    // be kept across a call that adds a line.
    plane.data.resize((slot + 1) * slices_ * line_bytes_);
    plane.extents.resize((slot + 1) * slices_);
    plane.present.resize(slot + 1);
  }
  const int32_t first = input ? LeadingZeroBytes({input, size_t(bytes)}) : bytes;
  plane.present[slot] = setup_.blank_lines_too || first < bytes;
  // The slot's old bytes stay, but Find no longer returns them.
  if (!plane.present[slot]) return;

  uint8_t* lines = plane.data.data() + slot * slices_ * line_bytes_;
  const int32_t groups = input ? (bytes + group_ - 1) / group_ : 0;
  if (input) expander_(shares_.data(), {input, size_t(bytes)}, line_bytes_, lines);
  for (int s = 0; s < slices_; ++s) {
    uint8_t* line = lines + size_t(s) * line_bytes_;
    std::memset(line + groups, 0, line_bytes_ - groups);
    Extent& extent = plane.extents[slot * slices_ + s];
    if (setup_.blank_lines_too) {
      extent = {0, line_bytes_ - (setup_.input_bytes + group_ - 1) / group_};
    } else {
      // A group of zeros is zero in each slice, too: with groups of 2 and 7 leading zero bytes the
      // search can start at byte 3.
      const int32_t skipped = first / group_;
      extent = {skipped + LeadingZeroBytes({line + skipped, size_t(line_bytes_ - skipped)}),
                TrailingZeroBytes({line, size_t(line_bytes_)})};
    }
  }
}

bool NmRasterBuffer::AddLine(int64_t line, std::span<const uint8_t* const> inputs, int32_t bytes) {
  const size_t slot = line % setup_.lines;
  bool data = false;
  for (size_t i = 0; i < planes_.size(); ++i) {
    // Runs for every plane, even once data was found: a slot passed over would still show an older
    // line.
    Store(planes_[i], slot, inputs[i], std::clamp(bytes, 0, setup_.input_bytes));
    data |= planes_[i].present[slot];
  }
  return data;
}

void NmRasterBuffer::AddBlankLine(int64_t line) {
  for (Plane& plane : planes_) Store(plane, line % setup_.lines, nullptr, 0);
}

NmRasterBuffer::Line NmRasterBuffer::Find(int64_t line, int ink, int plane_group, int slice) const {
  if (line < 0 || ink < 0 || ink >= setup_.inks || plane_group < 0 || plane_group >= setup_.planes_per_ink ||
      slice < 0 || slice >= slices_)
    return {};
  const Plane& plane = planes_[ink + size_t(plane_group) * setup_.inks];
  // The slot does not tell which line it holds, so `line` must be among the last `lines` ones
  // added.
  const size_t slot = line % setup_.lines;
  if (slot >= plane.present.size() || !plane.present[slot]) return {};
  const Extent& extent = plane.extents[slot * slices_ + slice];
  return {plane.data.data() + (slot * slices_ + slice) * line_bytes_, extent.first_data,
          extent.trailing_zeros};
}

}  // namespace qxhr
