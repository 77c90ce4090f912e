// What a pixel's inks may come to: a limit for their sum, and inks that are made from the others ("layers").
// For pages made of single inks and for the nodes of colour tables. Knows no images and keeps no parameters:
// callers hand in planes and write the largest sum where hosts find it.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "common/param_reader.h"

namespace qxhr {

// An ink amount of 65,536 is one full ink; the largest level, 255, is 65,280.
inline constexpr int32_t kFullInk = 65536;

// Dot gain of one ink in percent, at level 0 and at level 255; none when both are equal.
struct ToneCurveModel {
  int32_t a = 100;
  int32_t b = 100;
  double operator()(double level) const;
  bool operator==(const ToneCurveModel&) const = default;
};

struct ToneTable {
  std::array<int32_t, 256> forward16i;   // printed amount of a level
  std::array<int32_t, 256> amount;       // the same times the ink's duty
  std::array<uint8_t, 65536> inverse16;  // level that prints an amount
};

struct LayerInk {
  int32_t code;
  int32_t duty = 1024;  // 1024: all that the level asks for
  ToneCurveModel gamma;
};

struct InkLayerSettings {
  struct Layer {
    int32_t type;
    int32_t percent;  // of the other inks' sum; negative: the layer's constant value
    int32_t level;    // the value where no ink is; types from 10003 on: percent taken off
    int32_t ink;
    bool operator==(const Layer&) const = default;
  };
  int32_t limit = -1;                // percent of one full ink; negative: none
  std::vector<int32_t> colour_inks;  // codes that count for the sum
  std::vector<Layer> layers;
  bool operator==(const InkLayerSettings&) const = default;
};

// From the core's parameters. Throws QxhrException when none says which inks count.
InkLayerSettings ReadInkLayerSettings(const ParamReader& params);

class InkLayerManager {
 public:
  // `inks` in the order of the planes that Apply gets.
  InkLayerManager(std::span<const LayerInk> inks, const InkLayerSettings& settings);

  // Lowers the inks of each pixel to the limit, then makes the layers' inks. Samples of a plane stand `step`
  // bytes apart. A null plane has no ink and takes none.
  void Apply(std::span<uint8_t* const> planes, ptrdiff_t step, int32_t pixels);
  // The same for a node of a colour table, one level an ink. Where duties make the sum larger than all inks
  // together, a node's layers stay empty.
  void ApplyToNode(std::span<uint8_t> levels);
  std::vector<size_t> ChangedPlanes() const;  // in ascending order

  // Of all pixels so far, behind the limit, in 1/1000 of a full ink.
  int32_t largest_sum() const { return static_cast<int32_t>(largest_sum_ * 1000 / kFullInk); }

 private:
  static constexpr size_t kMaxInks = 20;
  static constexpr int32_t kChunk = 256;
  using Sums = std::array<int32_t, kChunk>;
  struct Layer {
    size_t plane;
    int32_t percent;
    uint8_t level;
    std::shared_ptr<const ToneTable> tone;
    bool from_channel;
    std::array<uint8_t, 256> values;  // by the source's level
    void Make(std::span<const int32_t> sums, int32_t largest, uint8_t* made) const;
  };

  void AddLayer(std::span<const LayerInk> inks, const InkLayerSettings::Layer& layer);
  void Limit(std::span<uint8_t* const> planes, ptrdiff_t step, std::span<int32_t> sums);
  void MakeLayers(std::span<uint8_t* const> planes, ptrdiff_t step, std::span<const int32_t> sums) const;

  std::vector<std::shared_ptr<const ToneTable>> tones_;  // one a plane
  std::vector<size_t> counted_;                          // planes of the colour inks
  std::vector<Layer> layers_;
  size_t source_plane_ = 0;  // of layers that follow one ink
  int32_t limit_;            // an amount; negative: none
  int32_t largest_layer_sum_;
  int64_t largest_sum_ = 0;
};

}  // namespace qxhr
