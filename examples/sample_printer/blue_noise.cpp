/*
 * Ranks the places of a tile so that dots stay evenly spread at every step. Tile keeps a crowd
 * value for each place, which Turn updates around the dot it flips. BlueNoiseOrder scatters dots
 * over a tenth of the tile, evens them out, then ranks these by taking them away from a copy and
 * the rest by filling the largest voids.
 */
#include "examples/sample_printer/blue_noise.h"

#include <cmath>
#include <random>

namespace qxhr {
namespace {

// Knows for every place how crowded it is.
class Tile {
 public:
  explicit Tile(int32_t size) : size_(size), dots_(Area()), crowd_(Area()) {
    // Whole numbers, so that every machine makes the same screen.
    for (int32_t y = -kReach; y <= kReach; ++y)
      for (int32_t x = -kReach; x <= kReach; ++x)
        weights_.push_back(std::lround(1e6 * std::exp(-(x * x + y * y) / (2 * 1.5 * 1.5))));
  }

  size_t Area() const { return static_cast<size_t>(size_) * static_cast<size_t>(size_); }
  bool HasDot(size_t place) const { return dots_[place]; }

  void Turn(size_t place) {
    dots_[place] = !dots_[place];
    const int32_t x = static_cast<int32_t>(place) % size_, y = static_cast<int32_t>(place) / size_;
    const int64_t* weight = weights_.data();
    for (int32_t dy = -kReach; dy <= kReach; ++dy)
      for (int32_t dx = -kReach; dx <= kReach; ++dx) {
        // Wraps round the edges so that tiles join. Adding size_ once keeps the remainder from
        // going negative, which needs a size of at least kReach.
        const int32_t at = (y + dy + size_) % size_ * size_ + (x + dx + size_) % size_;
        crowd_[static_cast<size_t>(at)] += dots_[place] ? *weight : -*weight;
        ++weight;
      }
  }

  size_t MostCrowdedDot() const { return Extreme(true); }
  size_t LargestVoid() const { return Extreme(false); }

 private:
  static constexpr int32_t kReach = 7;

  size_t Extreme(bool dot) const {
    size_t best = Area();
    for (size_t i = 0; i < Area(); ++i) {
      if (dots_[i] != dot) continue;
      if (best == Area() || (dot ? crowd_[i] > crowd_[best] : crowd_[i] < crowd_[best])) best = i;
    }
    return best;
  }

  int32_t size_;
  std::vector<bool> dots_;
  std::vector<int64_t> crowd_;
  std::vector<int64_t> weights_;
};

}  // namespace

std::vector<int32_t> BlueNoiseOrder(int32_t size) {
  Tile start(size);
  // With its default seed the generator gives the same numbers in each run, so the screen is
  // repeatable.
  std::mt19937 random;
  const size_t first = start.Area() / 10;
  for (size_t dots = 0; dots < first;) {
    const size_t place = random() % start.Area();
    if (start.HasDot(place)) continue;
    start.Turn(place);
    ++dots;
  }
  // Dots move out of the crowd until the one that moved last would go back.
  for (size_t from = start.Area(), to = 0; from != to;) {
    from = start.MostCrowdedDot();
    start.Turn(from);
    to = start.LargestVoid();
    start.Turn(to);
  }

  std::vector<int32_t> order(start.Area());
  Tile emptying = start;
  // Ranks go down as the most crowded dot leaves. A tile of 64 x 64 has first = 409: ranks 408 to
  // 0 come from here, 409 to 4095 from the loop below.
  for (size_t rank = first; rank-- > 0;) {
    const size_t place = emptying.MostCrowdedDot();
    emptying.Turn(place);
    order[place] = static_cast<int32_t>(rank);
  }
  for (size_t rank = first; rank < start.Area(); ++rank) {
    const size_t place = start.LargestVoid();
    start.Turn(place);
    order[place] = static_cast<int32_t>(rank);
  }
  return order;
}

}  // namespace qxhr
