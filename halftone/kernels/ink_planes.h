// The ink planes of one line pair: separation writes them, halftoning reads them. Also the small routines
// that both sides share: row addresses, packing, the noise seed. One buffer serves one engine instance and
// thread.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

namespace qxhr {

inline constexpr int kMaxPlanes = 32;
inline constexpr uint32_t kFullAmount = 65280;  // of an ink

// Owns the samples. Row r (0 or 1) of plane p starts at sample (2p + r) * row_length.
struct InkPlaneBuffer {
  int32_t plane_count = 0;
  int32_t row_length = 0;   // samples; always longer than the widest span
  int32_t ink_element = 1;  // bytes per sample: 1 or 2
  uint8_t* plane_data = nullptr;
  uint8_t* intent_rows = nullptr;  // two rows of samples behind the planes; null without an intent plane
  int32_t ratio_interpolate = 0;   // 1: half-width kernels mix two inks by amount, 0: by value
  int32_t span_first = 0;          // output samples written by the last separation: first, end (excluded)
  int32_t span_end = 0;
  int32_t shared_row = 0;  // 1: both lines of the pair are one; row 1 stands for row 0
  std::array<std::array<int32_t, 2>, kMaxPlanes> row_valid{};
  std::array<int32_t, kMaxPlanes> plane_off{};  // not 0: device-ink kernels write zeros
  int32_t blank_plane = -1;                     // plane of kBlankInk, -1: none
  int32_t image_normalize = 0;                  // 1: 16-bit input v counts as v - (v >> 8)

  std::vector<uint16_t> storage;

  InkPlaneBuffer() = default;
  InkPlaneBuffer(InkPlaneBuffer&&) = default;
  InkPlaneBuffer& operator=(InkPlaneBuffer&&) = default;
};

struct PlaneBufferSetup {
  int32_t plane_count = 0;  // 1 to kMaxPlanes
  int64_t width = 0;        // widest output line in samples
  int32_t ink_element = 1;
  bool has_intent = false;
  std::array<int32_t, kMaxPlanes> plane_off{};
  int32_t blank_plane = -1;
  int32_t image_normalize = 0;
};

// False when a value is out of range; throws std::bad_alloc.
bool OZR_CreatePlaneBuffer(const PlaneBufferSetup& setup, InkPlaneBuffer* buffer);

// Null when there is no such row, it is not valid, or the samples have the other width.
uint8_t* GetPlaneRow8(const InkPlaneBuffer* buffer, int32_t plane, int32_t row);
uint16_t* GetPlaneRow16(const InkPlaneBuffer* buffer, int32_t plane, int32_t row);

// The same for the rows of object types.
uint8_t* GetIntentRow8(const InkPlaneBuffer* buffer, int32_t row);
uint16_t* GetIntentRow(const InkPlaneBuffer* buffer, int32_t row);

// Notes the output samples that a conversion writes. False when they do not lie inside the rows: the
// conversion then writes nothing.
bool SetOutputSpan(InkPlaneBuffer* buffer, int64_t first, int64_t end);

// Marks the rows that have input: pointers[r * plane_count + p] is null or not. Returns 0, or 1 for bad
// arguments.
int32_t SetPlaneRowsValid(InkPlaneBuffer* buffer, const uint8_t* const* pointers, int32_t lines);

// The mean of two ink values by their amounts: values through axes[0] and axes[1], back through `curve`.
// -1 when a pointer is null.
int32_t InterpolateAxisCurve(const int32_t* pair, const int32_t* const* axes, const int32_t* curve);

// The ink value (0 to 255) of an amount, read from an inverse gradation (see SepLut). More than full ink
// counts as full.
inline uint32_t ReadAxisCurve(uint32_t amount, const int32_t* curve) {
  amount = std::min(amount, kFullAmount);
  const uint32_t low = static_cast<uint32_t>(curve[amount >> 8]);
  const uint32_t high = static_cast<uint32_t>(curve[(amount >> 8) + 1]);
  return (low + (((high - low) * (amount & 0xFF)) >> 8) + 16) >> 5;
}

// The byte that holds an ink of a packed 8-bit node.
constexpr int QuadByte(int ink) {
  constexpr int kByte[4] = {0, 2, 1, 3};
  return (ink & ~3) | kByte[ink & 3];
}

// Four 8-bit inks a word, each in its QuadByte. Returns the word count.
int32_t PackQuads8(uint32_t* words, const int32_t* values, int32_t count);

// The noise seed of line pair n; the record keeps the four words it comes from. 0 for a null record.
using SeedRecord = std::array<uint32_t, 4>;
uint32_t GetLineSeed(SeedRecord* state, uint32_t n);

// The noise generator that every kernel steps through.
constexpr uint32_t NextNoise(uint32_t x) { return x * 69069 + 62003; }

}  // namespace qxhr
