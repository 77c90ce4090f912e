// The fast separation kernels against the plain rule, byte for byte, over random calls.
#include "halftone/kernels/separation_rounds.h"

#include <gtest/gtest.h>

#include <random>

namespace qxhr {
namespace {

using namespace separation;

// Random lines whose blocks are of every kind: alike, a little apart, and mixed; with and without classes.
struct RandomCall {
  // The call points into these vectors and at planes, so a RandomCall has to stay where it was
  // built.
  std::vector<uint8_t> lines[2], intents[2];
  std::vector<const uint8_t*> pointers;
  SeparationCall call;
  InkPlaneBuffer planes;

  RandomCall(std::mt19937& random, int channels, int inks, const SepLutSet& luts, int32_t ink_element = 1) {
    const auto below = [&](int limit) { return static_cast<int32_t>(random() % limit); };
    LinePairInput& in = call.input;
    // With elements of two bytes ReadPixels takes the last byte of each. A pixel has one element
    // per channel or one to spare, which brings up both packed widths, 3 and 4, and the column by
    // column path.
    in.element_size = 1 + below(2);
    in.pixel_offset = channels + below(2);
    in.h_expansion = std::array{1, 1, 2, 3, 4}[below(5)];
    in.first = below(40);
    // May equal first, which gives an empty span. A third of the calls draw up to 1499 pixels,
    // enough to run over several rounds of 512 columns and carry the smoothing from one to the
    // next.
    in.end = in.first + below(below(3) == 0 ? 1500 : 60);
    // 1 adds nothing to the value and leaves flat runs, while 256 makes neighbours differ by
    // anything and so mixes the blocks.
    const int32_t grain = std::array{1, 6, 40, 256}[below(4)];
    for (int line = 0; line < 2; ++line) {
      // One pixel more than the span needs, so that even with end at 0 the vectors have a first
      // element.
      lines[line].resize((in.end + 1) * in.pixel_offset * in.element_size);
      int32_t value = below(256);
      for (uint8_t& sample : lines[line]) {
        if (below(50) == 0) value = below(256);
        sample = static_cast<uint8_t>(std::clamp(value + below(grain), 0, 255));
      }
      intents[line].resize(2 * (in.end + 1));  // 16-bit planes read samples
      for (uint8_t& intent : intents[line]) intent = below(20) == 0 ? static_cast<uint8_t>(random()) : 0;
    }
    if (below(3) == 0) {  // the rest of both lines is blank
      // On the axis maps of RandomLuts 0 and 255 fall on a grid node, where a flat round can be
      // filled at once. 30 does not: for RGB it maps to 1897, which is 105 past a node.
      const size_t from = below(100), value = std::array{0, 255, 30}[below(3)];
      for (auto& line : lines) std::fill(line.begin() + std::min(from, line.size()), line.end(), value);
    }
    if (below(4) == 0) lines[1] = lines[0];
    for (const auto& line : lines)
      for (int c = 0; c < channels; ++c) pointers.push_back(line.data() + c * in.element_size);
    in.channel_lines = pointers.data();
    in.intent_lines = {intents[0].data(), intents[1].data()};
    in.intent_offset = below(2);
    // At offset 0 all pixels read this one byte, so clearing it gives a call without intents.
    if (in.intent_offset == 0) intents[0][0] = intents[1][0] = 0;
    OZR_CreatePlaneBuffer({.plane_count = inks,
                           .width = in.end * in.h_expansion,
                           .ink_element = ink_element,
                           .has_intent = in.intent_offset != 0},
                          &planes);
    if (below(8) == 0) planes.row_valid[below(inks)] = {0, 0};
    call.luts = &luts;
    call.planes = &planes;
    call.seed = random();
  }
  std::vector<uint16_t> Run(SeparationKernel kernel) {
    // Both kernels start from the same pattern, so a byte that just one of them writes shows up as
    // a difference. The result is returned as a copy, which the next run cannot overwrite.
    std::fill(planes.storage.begin(), planes.storage.end(), 0xA5A5);
    kernel(call);
    return planes.storage;
  }
};

template <class S, int N>
void ExpectEqual(std::mt19937& random, const SepLutSet& luts) {
  for (int i = 0; i < 150; ++i) {
    RandomCall random_call(random, S::kChannels, N, luts);
    const LinePairInput& in = random_call.call.input;
    SCOPED_TRACE(testing::Message() << N << " inks, call " << i << ", expansion " << in.h_expansion
                                    << ", pixels " << in.first << " to " << in.end);
    ASSERT_EQ(random_call.Run(SeparateRounds<S, N, false>),
              random_call.Run(SeparatePairs<S, N, kPlain, false>));
    // With an even expansion both columns of a step come from one pixel. With 3, columns 2 and 3
    // come from pixels 0 and 1.
    if (in.h_expansion % 2 != 0) continue;
    ASSERT_EQ(random_call.Run(SeparateRounds<S, N, true>),
              random_call.Run(SeparatePairs<S, N, kPlain, true>));
  }
}

// Two colour tables of random inks.
class RandomLuts {
 public:
  RandomLuts(std::mt19937& random, int channels, int32_t ink_element) {
    const int grid_bits = channels == 3 ? 6 : 5;
    for (int k = 0; k < 2; ++k) {
      // Four words a node hold 16 inks of one byte. For RGB that is 4 << 18 words, 64 nodes along
      // each of three axes.
      words_[k].resize(4 * ink_element << grid_bits * channels);
      for (uint32_t& word : words_[k]) word = random();
      luts_[k].node_table = words_[k].data();
      // The last node's coordinate, 63 * 256 = 16128 for 8-bit RGB. The offset within a cell adds
      // at most 255, and 16383 >> 8 is still 63, so no look-up passes the table's end.
      const int32_t last = ((1 << grid_bits) - 1) * (ink_element == 1 ? 256 : 65536);
      for (int v = 0; v < 256; ++v) {
        luts_[k].axis_map[v] = static_cast<int32_t>(int64_t{v} * last / 255);
        luts_[k].gradation[v] = v * 256;
        // Each turn overwrites the entry the one before set ahead; only entry 256 keeps its copy
        // of entry 255.
        luts_[k].inverse_gradation[v] = luts_[k].inverse_gradation[v + 1] = v * 32;
      }
      luts_[k].threshold_levels[0] = 90;
      luts_[k].threshold_levels[2] = 150 - 100 * k;
      set_[k] = &luts_[k];
    }
  }
  // A copy's set_ would still point at the luts_ of the source.
  RandomLuts(const RandomLuts&) = delete;
  const SepLutSet& get() const { return set_; }

 private:
  std::vector<uint32_t> words_[2];
  SepLut luts_[2];
  SepLutSet set_{};
};

template <class S, int... Inks>
void ExpectFamilyEqual(std::integer_sequence<int, Inks...>) {
  // One generator runs through all ink counts in turn, so changing the list changes the calls of
  // the counts behind it.
  std::mt19937 random(42);
  const RandomLuts luts(random, S::kChannels, 1);
  (ExpectEqual<S, Inks>(random, luts.get()), ...);
}

TEST(FastSeparation, EqualsThePlainRuleForRgb) {
  // These counts reach each stored node size: 4, 8, 12 and 16 bytes.
  ExpectFamilyEqual<Space<3, 8>>(std::integer_sequence<int, 1, 4, 5, 8, 9, 12, 16>());
}
TEST(FastSeparation, EqualsThePlainRuleForCmyk) {
  ExpectFamilyEqual<Space<4, 8>>(std::integer_sequence<int, 4, 6, 8, 11, 12, 16>());
}

TEST(Separation, IdenticalLinesGetTheSameInksFromEitherKernel) {
  struct Case {
    const char* name;
    SeparationKernelTable table;
    int channels;
    int32_t ink_element;
  };
  const Case cases[] = {
      {"threshold", SepTableRgb8Thresh, 3, 1},       {"black generation", SepTableRgb8BlackGen, 3, 1},
      {"16-bit RGB", SepTableRgb16, 3, 2},           {"blank", SepTableCmyk8Blank, 4, 1},
      {"CMYK threshold", SepTableCmyk8Thresh, 4, 1}, {"threshold and blank", SepTableCmyk8ThreshBlank, 4, 1},
      {"16-bit CMYK", SepTableCmyk16, 4, 2},
  };
  std::mt19937 random(6);
  BlackGenParams black;
  black.gen_mode = 2;
  black.gen_flags = 1;
  black.gen_plane = 0;
  black.reduction_rate.fill(4096);
  black.reduction_w_min.fill(0xFF00000);
  black.reduction_rate[0] = black.reduction_w_min[0] = 0;
  black.w_max = black.w_max_limit = 0x9600000;
  black.w_min = black.w_min_limit = 0;
  black.rate = 1;
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    const RandomLuts luts(random, c.channels, c.ink_element);
    for (const SeparationKernelRow* row = c.table; row->ink_count != -1; ++row) {
      if (!row->general_kernel) continue;
      for (int i = 0; i < 10; ++i) {
        RandomCall random_call(random, c.channels, row->ink_count, luts.get(), c.ink_element);
        LinePairInput& in = random_call.call.input;
        // Two of the five expansions drawn are even, so about four of the ten calls are compared.
        if (in.h_expansion % 2 != 0) continue;
        in.intent_lines[1] = in.intent_lines[0];
        // Overwrites the second line's pointers in place, since channel_lines already points at
        // this vector. Both lines then read the same memory.
        std::copy_n(random_call.pointers.begin(), c.channels, random_call.pointers.begin() + c.channels);
        random_call.planes.shared_row = 1;
        random_call.planes.blank_plane = 2;
        random_call.call.black_generation = &black;
        ASSERT_EQ(random_call.Run(row->same_line_kernel), random_call.Run(row->general_kernel))
            << row->ink_count;
      }
    }
  }
}

}  // namespace
}  // namespace qxhr
