// What separation writes: ink values as vectors, and the rows they go to.
#pragma once

#include <type_traits>

#include "halftone/kernels/pixel_reader.h"

namespace qxhr::separation {

// What a job adds to the separation of a colour space.
enum Rules : unsigned { kPlain = 0, kThreshold = 1, kBlank = 2, kBlackGeneration = 4, kDirectStage = 8 };

// The ink values of a node in the node's own order, with room above each for sums.
template <class S, int N>
struct InkVector {
  using Lane = std::conditional_t<S::kDepth == 8, uint16_t, uint32_t>;
  static constexpr int kLanes = N <= 8 ? 8 : 16;
  typedef Lane Type __attribute__((vector_size(kLanes * sizeof(Lane))));

  static constexpr int Position(int ink) { return S::kDepth == 8 ? QuadByte(ink) : ink; }
};

// Rows of a colour space's sample width; null when they are missing.
template <class S>
typename S::Sample* PlaneRow(const InkPlaneBuffer& planes, int32_t plane, int32_t row) {
  if constexpr (S::kDepth == 8)
    return GetPlaneRow8(&planes, plane, row);
  else
    return GetPlaneRow16(&planes, plane, row);
}
template <class S>
typename S::Sample* IntentRow(const InkPlaneBuffer& planes, int32_t row) {
  if constexpr (S::kDepth == 8)
    return GetIntentRow8(&planes, row);
  else
    return GetIntentRow(&planes, row);
}

// The plane and intent rows of one call; missing planes are left out.
template <class S, int N, unsigned R>
class PlaneWriter {
 public:
  using Sample = typename S::Sample;
  using Vector = InkVector<S, N>;
  using Inks = typename Vector::Type;

  explicit PlaneWriter(const SeparationCall& call) : row_length_(call.planes->row_length) {
    for (int row = 0; row < 2; ++row) {
      for (int i = 0; i < N; ++i) rows_[row][i] = PlaneRow<S>(*call.planes, i, row);
      intents_[row] = IntentRow<S>(*call.planes, row);
    }
    if constexpr (R & kBlackGeneration) {
      const BlackGenParams& params = *call.black_generation;
      for (int i = 0; i < N; ++i)
        if (params.gen_mode != 2 && (i == params.gen_plane) != (params.gen_mode == 0)) rows_off_ |= 1u << i;
    }
  }

  // Two columns of a row with the same inks; the second is left out behind the row's end.
  void WritePair(int row, int32_t column, const Inks& inks) { Write(row, column, inks, inks); }

  void Write(int row, int32_t column, const Inks& left, const Inks& right) {
    const bool both = column + 1 < row_length_;
#pragma GCC unroll 16
    for (int i = 0; i < N; ++i) {
      Sample* to = rows_[row][i];
      if (!to) continue;
      to[column] = Value(i, left);
      if (both) to[column + 1] = Value(i, right);
    }
  }
  void WriteOne(int row, int32_t column, const Inks& inks) {
    for (int i = 0; i < N; ++i)
      if (Sample* to = rows_[row][i]) to[column] = Value(i, inks);
  }

  void WriteIntents(int row, int32_t column, uint32_t left, uint32_t right) {
    if (!intents_[row]) return;
    intents_[row][column] = static_cast<Sample>(left);
    if (column + 1 < row_length_) intents_[row][column + 1] = static_cast<Sample>(right);
  }
  void WriteIntent(int row, int32_t column, uint32_t intent) {
    if (intents_[row]) intents_[row][column] = static_cast<Sample>(intent);
  }

 private:
  Sample Value(int ink, const Inks& inks) const {
    if constexpr (R & kBlackGeneration)
      if (rows_off_ >> ink & 1) return 0;
    return static_cast<Sample>(inks[Vector::Position(ink)]);
  }

  Sample* rows_[2][N];
  Sample* intents_[2];
  const int32_t row_length_;
  uint32_t rows_off_ = 0;  // planes that the black-generation mode leaves empty
};

}  // namespace qxhr::separation
