// Row addresses, packing and noise seeds of the ink planes.
#include "halftone/kernels/ink_planes.h"

#include <algorithm>

namespace qxhr {
namespace {

// Halftoning reads whole groups of samples, so up to 8 behind the last row.
constexpr size_t kSpareSamples = 8;

// Sample number of a row among the plane rows; -1 when the row must not be touched.
int64_t RowStart(const InkPlaneBuffer* buffer, int32_t plane, int32_t row, int32_t ink_element) {
  if (!buffer || plane < 0 || plane >= buffer->plane_count || row < 0 || row > 1) return -1;
  // Comes before the flag is read, so in a shared pair row 1 goes by the flag of row 0.
  if (buffer->shared_row == 1) row = 0;
  if (buffer->ink_element != ink_element || buffer->row_valid[plane][row] != 1) return -1;
  // Plane 3, row 1 with 640 samples a row starts at (6 + 1) * 640 = 4480. The 64-bit factor comes
  // first to keep the product from overflowing.
  return (int64_t{2} * plane + row) * buffer->row_length;
}

int32_t IntentStart(const InkPlaneBuffer* buffer, int32_t row, int32_t ink_element) {
  if (!buffer || !buffer->intent_rows || row < 0 || row > 1 || buffer->ink_element != ink_element) return -1;
  return buffer->shared_row == 1 ? 0 : row * buffer->row_length;
}

}  // namespace

bool OZR_CreatePlaneBuffer(const PlaneBufferSetup& setup, InkPlaneBuffer* buffer) {
  const int64_t group = setup.ink_element == 1 ? 8 : 4;
  // Rounds up past the width even when it is a multiple already: in groups of 8, 639 gives 640 but
  // 640 gives 648.
  const int64_t row_length = (setup.width + group) / group * group;
  if (setup.plane_count < 1 || setup.plane_count > kMaxPlanes || setup.width < 0 || row_length > INT32_MAX ||
      (setup.ink_element != 1 && setup.ink_element != 2))
    return false;

  const int64_t rows = int64_t{2} * (setup.plane_count + (setup.has_intent ? 1 : 0));
  const int64_t bytes = (rows * row_length + int64_t{kSpareSamples}) * setup.ink_element;
  if (static_cast<uint64_t>(bytes) > SIZE_MAX / 2) return false;

  // Filled aside and moved at the end, so *buffer keeps its old state when the allocation throws.
  // Moving a vector keeps the address of its elements, so plane_data and intent_rows still point
  // to the right place.
  InkPlaneBuffer made;
  made.plane_count = setup.plane_count;
  made.row_length = static_cast<int32_t>(row_length);
  made.ink_element = setup.ink_element;
  // Units of 16 bits align the rows for either sample size. resize also sets the samples to 0.
  made.storage.resize(static_cast<size_t>(bytes + 1) / 2);
  made.plane_data = reinterpret_cast<uint8_t*>(made.storage.data());
  if (setup.has_intent)
    made.intent_rows = made.plane_data +
                       static_cast<size_t>(int64_t{2} * setup.plane_count * row_length * setup.ink_element);
  std::fill_n(made.row_valid.begin(), setup.plane_count, std::array<int32_t, 2>{1, 1});
  std::copy_n(setup.plane_off.begin(), setup.plane_count, made.plane_off.begin());
  made.blank_plane = setup.blank_plane;
  made.image_normalize = setup.image_normalize;
  *buffer = std::move(made);
  return true;
}

uint8_t* GetPlaneRow8(const InkPlaneBuffer* buffer, int32_t plane, int32_t row) {
  const int64_t start = RowStart(buffer, plane, row, 1);
  return start < 0 ? nullptr : buffer->plane_data + start;
}

uint16_t* GetPlaneRow16(const InkPlaneBuffer* buffer, int32_t plane, int32_t row) {
  const int64_t start = RowStart(buffer, plane, row, 2);
  return start < 0 ? nullptr : reinterpret_cast<uint16_t*>(buffer->plane_data) + start;
}

uint8_t* GetIntentRow8(const InkPlaneBuffer* buffer, int32_t row) {
  const int32_t start = IntentStart(buffer, row, 1);
  return start < 0 ? nullptr : buffer->intent_rows + start;
}

uint16_t* GetIntentRow(const InkPlaneBuffer* buffer, int32_t row) {
  const int32_t start = IntentStart(buffer, row, 2);
  return start < 0 ? nullptr : reinterpret_cast<uint16_t*>(buffer->intent_rows) + start;
}

// The bounds are compared in 64 bits before they are narrowed, so a far-off span can't wrap into
// the row. An empty span passes; a refused one leaves the old span in place.
bool SetOutputSpan(InkPlaneBuffer* buffer, int64_t first, int64_t end) {
  if (first < 0 || first > end || end > buffer->row_length) return false;
  buffer->span_first = static_cast<int32_t>(first);
  buffer->span_end = static_cast<int32_t>(end);
  return true;
}

int32_t SetPlaneRowsValid(InkPlaneBuffer* buffer, const uint8_t* const* pointers, int32_t lines) {
  if (!buffer || !pointers || lines < 1 || lines > 2) return 1;
  // With one line, the pointers of a second are not read and row 1 is marked invalid. With 4
  // planes, pointers[6] is plane 2 of the second line.
  for (int32_t row = 0; row < 2; ++row)
    for (int32_t plane = 0; plane < buffer->plane_count; ++plane)
      buffer->row_valid[plane][row] = row < lines && pointers[row * buffer->plane_count + plane] ? 1 : 0;
  return 0;
}

int32_t InterpolateAxisCurve(const int32_t* pair, const int32_t* const* axes, const int32_t* curve) {
  if (!pair || !axes || !axes[0] || !axes[1] || !curve) return -1;
  // Amounts 1000 and 2001 give 1500, rounded down; the curve is then read 220/256 of the way from
  // entry 5 to entry 6.
  const uint32_t sum = static_cast<uint32_t>(axes[0][pair[0]]) + static_cast<uint32_t>(axes[1][pair[1]]);
  return static_cast<int32_t>(ReadAxisCurve((sum >> 1) & 0xFFFFFF, curve));
}

int32_t PackQuads8(uint32_t* words, const int32_t* values, int32_t count) {
  // Cleared first because the inks are ORed in. A value outside 0 to 255 would spill into other
  // bytes; 1, 2, 3, 4 become 0x04020301.
  std::fill_n(words, (count + 3) / 4, 0);
  for (int32_t i = 0; i < count; ++i)
    words[i / 4] |= static_cast<uint32_t>(values[i]) << 8 * (QuadByte(i) % 4);
  return (count + 3) / 4;
}

uint32_t GetLineSeed(SeedRecord* state, uint32_t n) {
  if (!state) return 0;
  // The products wrap at 32 bits. The record is only written, never read, so a seed depends on n
  // alone and line pairs can come in any order. For n = 9, a is 13 and b is 5.
  const uint32_t a = n + n / 3 + 1;
  const uint32_t b = n / 3 + n / 9 + 1;
  const uint32_t s0 = a * 0xC02BB292;
  const uint32_t s1 = a * 0x18372D95;
  const uint32_t s2 = (n + 1) * 0x3A439ADF;
  const uint32_t seed = (b * 0xD8417564 | s0 >> 31) ^ (s2 >> 31 | s1 << 1);
  *state = {s0, s1, s2, seed};
  return seed;
}

}  // namespace qxhr
