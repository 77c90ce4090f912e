/*
 * Checks InkLayerManager in two ways: single pixels against results worked out by hand, and whole
 * rows against a second model that follows the formulas in doubles. PlainModel turns the levels of
 * one ink into amounts and back; the row test does the limit and the layer with it, on a copy
 * taken before Apply rewrites the row in place. Each case gets a new manager, since the largest
 * sum is kept from call to call.
 */
#include "common/ink_layers.h"

#include <gtest/gtest.h>

#include <random>

namespace qxhr {
namespace {

using Pixel = std::vector<uint8_t>;

std::vector<LayerInk> Inks(const std::vector<int32_t>& codes) {
  std::vector<LayerInk> inks;
  for (const int32_t code : codes) inks.push_back({code, 1024, {}});
  return inks;
}

// Each sample is a plane of its own. The pointers into `pixel` hold because it does not grow after
// they are taken.
Pixel ApplyTo(InkLayerManager& manager, Pixel pixel) {
  std::vector<uint8_t*> planes;
  for (uint8_t& level : pixel) planes.push_back(&level);
  manager.Apply(planes, 1, 1);
  return pixel;
}

TEST(InkLayers, PixelsByHand) {
  struct Case {
    const char* name;
    InkLayerSettings settings;
    Pixel pixel, expected;
    int32_t largest_sum;
  };
  const std::vector<int32_t> colours = {201, 202, 203};
  // In the first case 3 x 65,280 is 195,840, and the limit of 163,840 is 837/1000 of it, so 255
  // falls to 213. The sum is then 3 x 213 x 256 = 163,584, or 2,496 thousandths. Black gets 10 %
  // of 163,840, which is level 64.
  for (const Case& c : {
           Case{"three full inks under 250 %, black from 10 % of them",
                {250, colours, {{1, 10, 0, 200}}},
                {255, 255, 255, 0},
                {213, 213, 213, 64},
                2496},
           Case{"below the limit",
                {250, colours, {{1, 10, 0, 200}}},
                {128, 128, 128, 0},
                {128, 128, 128, 38},
                1500},
           Case{"half of the sum", {-1, colours, {{6, 50, 0, 200}}}, {128, 64, 0, 9}, {128, 64, 0, 96}, 0},
           Case{"no ink: the level", {-1, colours, {{6, 50, 7, 200}}}, {0, 0, 0, 9}, {0, 0, 0, 7}, 0},
           Case{"a constant", {-1, colours, {{3, -30, 7, 200}}}, {1, 0, 0, 9}, {1, 0, 0, 30}, 0},
           Case{"no ink at all under 0 %", {0, colours, {}}, {9, 255, 0, 77}, {0, 0, 0, 77}, 0},
           Case{"the first layer of a type; unknown inks and lists that lack a plane",
                {-1, {201, 299}, {{1, 50, 0, 299}, {1, 100, 0, 200}, {1, 50, 0, 202}}},
                {100, 5, 0, 0},
                {100, 5, 0, 100},
                0},
           Case{"layers never see each other",
                {-1, colours, {{1, 100, 0, 201}, {10003, 50, 10, 200}}},
                {100, 20, 0, 0},
                {120, 20, 0, 25},
                0},
       }) {
    SCOPED_TRACE(c.name);
    InkLayerManager manager(Inks({201, 202, 203, 200}), c.settings);
    EXPECT_EQ(ApplyTo(manager, c.pixel), c.expected);
    EXPECT_EQ(manager.largest_sum(), c.largest_sum);
  }
}

// What one pixel becomes, from the model's formulas alone.
class PlainModel {
 public:
  explicit PlainModel(const LayerInk& ink) : model_{ink.gamma}, duty_(ink.duty) {
    inverse_[257] = 4;
    int x = 0;
    // x only moves forward, since j grows and the curve rises. Curve(0) is 0, so x is at least 1
    // below and x - 1 stays in range.
    for (int j = 1; j <= 256; ++j) {
      while (Curve(x) < j && x < 255) ++x;
      inverse_[static_cast<size_t>(j)] =
          x == 255 ? 255 : (x - 1) + (j - Curve(x - 1)) / (Curve(x) - Curve(x - 1));
    }
  }
  int Forward(int level) const { return static_cast<int>(std::min(256 * Curve(level), 65535.0) + 0.5); }
  int Amount(int level) const {
    return static_cast<int>(duty_ * std::min(256 * Curve(level), 65535.0) / 1024 + 0.5);
  }
  // Works from the nearest entry, so c - low runs from -0.5 to 0.5. Without dot gain, 9,830 / 256
  // is 38.4, and entries 38 and 39 give level 38. Amounts near 65,535 need entry 257.
  int Inverse(int amount) const {
    const double c = amount / 256.0;
    const int low = static_cast<int>(c + 0.5), high = static_cast<int>(c + 1.5);
    return static_cast<int>(std::min((c - low) * inverse_[static_cast<size_t>(high)] +
                                         (low + 1 - c) * inverse_[static_cast<size_t>(low)] + 0.5,
                                     255.0));
  }

 private:
  double Curve(int x) const {
    const double a = model_.a, b = model_.b;
    // At level 255 this is about 25,500 / b, so 283 for b = 90; Forward and Amount therefore cap
    // it.
    return a == b ? x : 6502500.0 * x / ((a - b) * (255 - x) * (255 - x) + 65025 * b + 1);
  }
  ToneCurveModel model_;
  int duty_;
  std::array<double, 258> inverse_{};
};

// Inks with dot gain and duties, planes side by side in a pixel, more pixels than one block has, a missing
// plane.
TEST(InkLayers, RowsEqualThePlainModel) {
  std::mt19937 random(7);
  const std::vector<LayerInk> inks = {
      {201, 1024, {130, 90}}, {202, 700, {100, 100}}, {200, 1100, {80, 160}}, {5, 1024, {}}};
  const std::vector<PlainModel> models(inks.begin(), inks.end());
  constexpr int kPixels = 700, kStep = 5, kLimit = 140, kAmount = kLimit * kFullInk / 100;
  for (const bool has_black : {true, false}) {
    SCOPED_TRACE(has_black);
    InkLayerManager manager(inks, {kLimit, {201, 202, 200}, {{4, 35, 3, 5}}});
    std::vector<uint8_t> row(kPixels * kStep);
    for (uint8_t& level : row) level = static_cast<uint8_t>(random() % 3 ? random() : 0);
    std::vector<uint8_t> expected = row;
    int64_t largest = 0;
    for (int x = 0; x < kPixels; ++x) {
      uint8_t* pixel = &expected[static_cast<size_t>(x * kStep)];
      int total = 0, reduced = 0;
      const size_t counted = has_black ? 3 : 2;
      for (size_t k = 0; k < counted; ++k) total += models[k].Amount(pixel[k]);
      reduced = total;
      if (total > kAmount) {
        // In whole thousandths: a sum just above the limit gives 1000. The levels then stay, but
        // their sum is still taken anew, without the duties.
        const int factor = static_cast<int>(kAmount * 1000.0 / total + 0.5);
        reduced = 0;
        for (size_t k = 0; k < counted; ++k) {
          if (factor != 1000)
            pixel[k] = static_cast<uint8_t>(
                models[k].Inverse(static_cast<int>(models[k].Forward(pixel[k]) * factor / 1000.0 + 0.5)));
          reduced += models[k].Forward(pixel[k]);
        }
      }
      largest = std::max<int64_t>(largest, reduced);
      // The layer goes by the sum from before the inks were lowered, cut at the limit, not by
      // `reduced`.
      const int share = static_cast<int>(35.0 * std::min(total, kAmount) / 100 + 0.5);
      pixel[3] =
          static_cast<uint8_t>(share == 0 ? 3 : std::max(1, models[3].Inverse(std::min(share, 65535))));
    }
    uint8_t* const planes[] = {&row[0], &row[1], has_black ? &row[2] : nullptr, &row[3]};
    manager.Apply(planes, kStep, kPixels);
    EXPECT_EQ(row, expected);
    EXPECT_EQ(manager.largest_sum(), largest * 1000 / kFullInk);
  }
}

}  // namespace
}  // namespace qxhr
