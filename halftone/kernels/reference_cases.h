// Random jobs for the comparison of the kernels with the plain rules: colour tables, input lines, tiles and
// levels, shaped so that every limit of the rules is met from both sides.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <initializer_list>
#include <limits>
#include <random>
#include <vector>

#include "common/byte_writer.h"
#include "halftone/kernels/diffusion.h"
#include "halftone/kernels/separation.h"

namespace qxhr::reference {

// Builds inputs that look random but repeat exactly for a given seed. The builders draw from the
// Random passed to them, so the order of calls and of draws inside them decides the case, and one
// more draw changes what follows it. The words of the colour tables are the exception: they come
// from a fixed heap, and only the curves around them are drawn. ColourTables, Image and RandomTile
// own memory that their public records point into, so they must outlive the use of those records.
class Random {
 public:
  explicit Random(uint32_t seed) : source_(seed) {}
  uint32_t Word() { return static_cast<uint32_t>(source_()); }
  // `end` must be above 0, as the remainder by 0 is undefined. The result runs from 0 to end - 1.
  int32_t Below(int32_t end) { return static_cast<int32_t>(Word() % static_cast<uint32_t>(end)); }
  bool OneIn(int32_t n) { return Below(n) == 0; }
  // A value listed several times is drawn that much more often; the list must not be empty.
  int32_t Of(std::initializer_list<int32_t> values) {
    return values.begin()[Below(static_cast<int32_t>(values.size()))];
  }

 private:
  std::mt19937 source_;
};

// Two colour tables, their curves and the direct inks, cut from one heap of random words. Tables end where
// the heap ends, so that a read behind one is seen by the sanitizer.
class ColourTables {
 public:
  ColourTables(Random& random, int channels, int sample_size, int inks) {
    // Each node takes whole 32-bit words: 6 inks need 2 words with 8-bit samples and 3 with 16-bit
    // ones.
    const size_t words = sample_size == 1 ? (inks + 3) / 4 : (inks + 1) / 2;
    const size_t nodes = channels == 3 ? 64 * 64 * 64 : 32 * 32 * 32 * 32;
    const std::vector<uint32_t>& heap = Heap();
    direct_inks = heap.data() + heap.size() - 256 * words;
    luts_[0].node_table = heap.data() + heap.size() - nodes * words;
    luts_[1].node_table = heap.data();

    const int32_t cell = sample_size == 1 ? 256 : 65536, last_node = channels == 3 ? 63 : 31;
    for (SepLut& lut : luts_) {
      for (int32_t& at : lut.axis_map) at = random.Below(last_node * cell + 1);
      // Taking off the remainder moves a value down to its node: with cells of 256, 700 becomes
      // 512.
      for (int32_t& at : lut.axis_map) at -= random.OneIn(3) ? at % cell : 0;  // some values lie on a node
      lut.axis_map[0] = 0;
      lut.axis_map[255] = last_node * cell;
      for (int32_t& amount : lut.gradation) amount = random.Below(70000);
      for (int32_t& ink : lut.inverse_gradation) ink = random.Below(8161);
      // 8160 is also the largest value drawn above, so after sorting the last two entries still
      // hold it. In the same way the ends set in axis_map survive its sort.
      lut.inverse_gradation[255] = lut.inverse_gradation[256] = 8160;
      std::sort(lut.axis_map.begin(), lut.axis_map.end());
      std::sort(lut.gradation.begin(), lut.gradation.end());
      std::sort(lut.inverse_gradation.begin(), lut.inverse_gradation.end());
      for (int32_t& threshold : lut.threshold_levels) threshold = random.Of({0, 100, 255, -1});
    }
    set.fill(&luts_[0]);
    set[1] = &luts_[1];
  }
  // `set` points into luts_, so a copied object would still refer to the tables of the first.
  ColourTables(const ColourTables&) = delete;

  SepLutSet set{};
  DirectInkTable direct_inks = nullptr;

 private:
  static const std::vector<uint32_t>& Heap() {
    static const std::vector<uint32_t> heap = [] {
      // Room for the largest table, 32^4 nodes of 8 words. The 4097 words on top shift the table
      // at the end against the one at the start, so that equal nodes differ even at that size. The
      // heap is built once and never resized, which keeps pointers into it valid.
      std::vector<uint32_t> words((32 * 32 * 32 * 32) * 8 + 4097);
      uint64_t state = 1;
      for (uint32_t& word : words) {
        state = state * 6364136223846793005u + 1442695040888963407u;
        // The low bits of such a generator repeat after short periods, so the high half is taken.
        word = static_cast<uint32_t>(state >> 32);
      }
      return words;
    }();
    return heap;
  }

  std::array<SepLut, 2> luts_;
};

inline BlackGenParams MakeBlackGeneration(Random& random, int inks) {
  constexpr int32_t kFull = 0xFF00000;
  BlackGenParams p;
  // PlaneWriter leaves every plane but gen_plane empty in mode 0, empties only gen_plane in mode 1
  // and none in mode 2.
  p.gen_mode = random.Below(3);
  p.gen_flags = random.Below(4);
  p.gen_plane = random.Below(inks);
  for (int i = 0; i < inks; ++i) {
    // The generated ink gets rate 0 and minimum 0 in its own plane; only the other inks have drawn
    // reductions.
    p.reduction_rate[i] = i == p.gen_plane ? 0 : random.Of({0, 1000, 4096, 0x8000});
    p.reduction_w_min[i] = i == p.gen_plane ? 0 : random.Below(kFull + 1);
  }
  p.w_max = random.Below(kFull + 1);
  // Drawn up to w_max, so w_min never exceeds it, and the limits below keep that order.
  p.w_min = random.Below(p.w_max + 1);
  p.rate = random.Below(17);
  // The product can reach 16 * 0xFF00000, about 4.3 billion, which int32_t cannot hold; it is cut
  // to kFull before narrowing.
  p.w_max_limit = static_cast<int32_t>(std::min<int64_t>(int64_t{p.w_max} * p.rate, kFull));
  p.w_min_limit = static_cast<int32_t>(std::min<int64_t>(int64_t{p.w_min} * p.rate, kFull));
  p.range_max = random.Of({0, 35, 128, 255});
  const int32_t factors = random.Of({4096, 65536});  // above 4096: more than the full ink
  for (std::vector<int32_t>* curve : {&p.reduction_color_row, &p.reduction_white_row}) {
    for (int i = 0; i < 256; ++i) curve->push_back(random.Below(factors));
  }
  return p;
}

// One or two input lines: runs of one colour, slopes and edges.
class Image {
 public:
  struct Shape {
    int channels;
    int width;
    int element_size;
    int intent_size;  // 0: no intents
    bool one_line;
  };

  Image(Random& random, const Shape& shape) : shape_(shape) {
    const int lines = shape.one_line ? 1 : 2;
    const bool interleaved = random.OneIn(2);
    // The intents of 32-bit pixels are their fourth byte.
    intents_inside_ = interleaved && shape.intent_size == 1 && shape.element_size == 1 && random.OneIn(2);
    const int pixel_size = shape.channels + intents_inside_;
    const int intent_step = shape.intent_size == 0 ? 0 : intents_inside_ ? pixel_size : 1 + random.Below(2);
    samples_.resize(size_t{1} * lines * pixel_size * shape.width * shape.element_size);
    // Without intents the step is 0 and every read lands on the first sample, so a few zero bytes
    // must exist even then.
    intents_.resize(std::max(size_t{4}, size_t{1} * lines * shape.width * intent_step * shape.intent_size));

    input.element_size = shape.element_size;
    input.pixel_offset = interleaved ? pixel_size : 1;
    input.intent_offset = intent_step;
    for (int i = 0; i < 2 * shape.channels; ++i) {
      const int line = i / shape.channels % lines, channel = i % shape.channels;
      const int start = line * pixel_size * shape.width + channel * (interleaved ? 1 : shape.width);
      pointers_.push_back(samples_.data() + start * shape.element_size);
    }
    for (int i = 0; i < 2; ++i) {
      const int start = i % lines * shape.width * intent_step * shape.intent_size;
      input.intent_lines[i] =
          intents_inside_ ? samples_.data() + start + shape.channels : intents_.data() + start;
    }
    // Paint finds its places through pointers_ and `input`, so it has to run after both are
    // filled.
    Paint(random, lines);
  }
  Image(const Image&) = delete;

  // Channels of line 0, then of line 1.
  std::vector<const uint8_t*>& pointers() { return pointers_; }
  // channel_lines is not set here; the channel pointers are handed out by pointers().
  LinePairInput input;

 private:
  using Colour = std::vector<int32_t>;

  void Paint(Random& random, int lines) {
    std::array<Colour, 2> colours = {Colour(shape_.channels), Colour(shape_.channels)};
    std::array<int32_t, 2> intents{};
    const bool blank_intents = random.OneIn(4);
    std::vector<uint8_t>& intent_bytes = intents_inside_ ? samples_ : intents_;
    for (int pixel = 0; pixel < shape_.width;) {
      Change(random, colours[0]);
      colours[1] = colours[0];
      if (random.OneIn(2)) Change(random, colours[1]);
      if (random.OneIn(4)) intents[0] = Intent(random);
      intents[1] = random.OneIn(8) ? Intent(random) : intents[0];
      // Half of the short runs are single pixels, which puts edges inside output pairs as well as
      // between them.
      const int run = random.OneIn(30) ? 1200 : random.Of({1, 1, 1, 2, 3, 9});
      for (const int end = std::min(shape_.width, pixel + run); pixel < end; ++pixel) {
        for (int line = 0; line < lines; ++line) {
          for (int c = 0; c < shape_.channels; ++c) {
            const size_t at = pointers_[line * shape_.channels + c] - samples_.data();
            Put(samples_, at + pixel * input.pixel_offset * shape_.element_size, shape_.element_size,
                colours[line][c]);
          }
          if (shape_.intent_size == 0 || blank_intents) continue;
          const size_t at = input.intent_lines[line] - intent_bytes.data();
          Put(intent_bytes, at + pixel * input.intent_offset * shape_.intent_size, shape_.intent_size,
              intents[line]);
        }
      }
    }
  }

  void Change(Random& random, Colour& colour) const {
    const int32_t unit = shape_.element_size == 1 ? 1 : 256, highest = 256 * unit - 1;
    // Kinds 0 to 3 set or move all channels; 4 to 7 move just the channel `only`.
    const int kind = random.Below(8);
    const int only = random.Below(shape_.channels);
    for (int c = 0; c < shape_.channels; ++c) {
      if (kind < 2) {  // black or white
        colour[c] = kind * highest;
      } else if (kind == 2) {
        colour[c] = random.Below(highest + 1);
      } else if (kind == 3 || c == only) {
        // The steps lie around the limits of the kernels. Space::kBlockLimit is 25 steps, so 25 is
        // still within a block and 26 is not. For 16-bit input, 25 * 256 = 6400 also varies by one
        // to 6399 or 6401.
        int32_t step = random.Of({0, 1, 2, 8, 9, 20, 21, 25, 26}) * unit;
        if (unit != 1) step += random.Below(3) - 1;
        colour[c] = std::clamp(colour[c] + (random.OneIn(2) ? step : -step), 0, highest);
      }
    }
  }

  static int32_t Intent(Random& random) {
    // Pixel::Class looks at the low two bits: 1, 5, 0x11, 0x41 and 0x101 give class 1, the others
    // class 0.
    return random.Of({0, 0, 0, 0, 1, 1, 2, 3, 4, 5, 0x10, 0x11, 0x14, 0x40, 0x41, 0x101});
  }

  static void Put(std::vector<uint8_t>& bytes, size_t at, int size, int32_t value) {
    PutNumber(std::span(bytes).subspan(at, size), value);
  }

  const Shape shape_;
  bool intents_inside_ = false;
  std::vector<uint8_t> samples_;
  std::vector<uint8_t> intents_;
  std::vector<const uint8_t*> pointers_;
};

struct RandomTile {
  explicit RandomTile(Random& random) {
    tile.width = 4 + random.Below(60);
    tile.height = 1 + random.Below(20);
    tile.x_shift = random.Below(tile.width);
    tile.y_shift = random.Below(tile.height);
    // At least three entries follow the width, so four entries read from the last column on stay
    // in the row. They are drawn like the rest and do not repeat the row's start.
    tile.stride = tile.width + 3 + random.Below(2);
    offset = {random.Below(tile.width), random.Below(tile.height)};
    const int32_t bias = random.Of({0, 8192});
    for (int32_t i = 0; i < tile.height * tile.stride; ++i) {
      entries.push_back(static_cast<uint16_t>(bias + random.Below(4096)));
    }
    // Taken after the loop, because push_back may move the entries.
    tile.entries = entries.data();
  }
  RandomTile(const RandomTile&) = delete;

  std::vector<uint16_t> entries;
  DitherTile tile;
  DitherOffset offset;
};

// Dot levels of `rows` input values: `usual` ones rise from 0 as in a job, from dot size `smallest` on;
// others start above 0 or know no order.
inline std::vector<int32_t> MakeLevels(Random& random, int32_t rows, int columns, int smallest, bool usual) {
  std::vector<int32_t> levels(size_t{1} * rows * columns);
  const bool ordered = usual || random.OneIn(2);
  const int32_t lowest = usual ? 0 : random.Below(100);
  for (int32_t row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      // With 256 rows and lowest 0, column 2 starts at row 128, has 4080 * 63 / 127 = 2023 at row
      // 191 and reaches 4080 at row 255. Earlier rows give a negative rise, which is cut to 0. The
      // start must not equal rows - 1, or the next line divides by zero.
      const int32_t start = rows * column / 4;  // larger dots begin in darker tones
      const int32_t rise = static_cast<int32_t>(int64_t{4080 - lowest} * (row - start) / (rows - 1 - start));
      const int32_t rising = column < smallest ? 0 : lowest + std::max(0, rise);
      levels[size_t{1} * row * columns + column] = ordered ? rising : random.Below(4084);
    }
  }
  return levels;
}

// A row of ink values with blank, light, dark and mixed pieces, and the spare samples that ink planes have.
template <class Sample>
std::vector<Sample> MakeInkRow(Random& random, int32_t length) {
  std::vector<Sample> row(length + 8);
  constexpr int32_t kTop = std::numeric_limits<Sample>::max();
  for (int32_t x = 0; x < length;) {
    const int32_t low = random.Of({0, 0, 0, kTop / 2, kTop, kTop - kTop / 16});
    const int32_t range = random.Of({1, 2, kTop / 16, kTop + 1});
    for (int32_t end = std::min(length, x + random.Of({1, 4, 20, 300})); x < end; ++x) {
      // Cutting at kTop turns part of a piece solid: with 8 bits, low 127 and range 256, about
      // half the samples become 255. Range 1 gives a flat piece.
      row[x] = static_cast<Sample>(std::min(low + random.Below(range), kTop));
    }
  }
  return row;
}

template <class Sample>
std::vector<Sample> MakeIntentRow(Random& random, int32_t length) {
  std::vector<Sample> row(length + 8);
  // Half of the rows hold only zeros; in the others the intent is drawn anew for each sample,
  // without runs.
  const bool plain = random.OneIn(2);
  for (int32_t x = 0; x < length; ++x) row[x] = plain ? 0 : random.Of({0, 0, 0x40, 0x41, 5});
  return row;
}

}  // namespace qxhr::reference
