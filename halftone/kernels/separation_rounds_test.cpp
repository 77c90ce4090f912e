// The fast separation kernels against the plain rule, byte for byte, over random calls.
#include "halftone/kernels/separation_rounds.h"

#include <gtest/gtest.h>

#include <random>

namespace qxhr {
namespace {

using namespace separation;

// Random lines whose blocks are of every kind: alike, a little apart, and mixed; with and without classes.
struct RandomCall {
  std::vector<uint8_t> lines[2], intents[2];
  std::vector<const uint8_t*> pointers;
  SeparationCall call;
  InkPlaneBuffer planes;

  RandomCall(std::mt19937& random, int channels, int inks, const SepLutSet& luts) {
    const auto below = [&](int limit) { return static_cast<int32_t>(random() % limit); };
    LinePairInput& in = call.input;
    in.element_size = 1 + below(2);
    in.pixel_offset = channels + below(2);
    in.h_expansion = std::array{1, 1, 2, 3, 4}[below(5)];
    in.first = below(40);
    in.end = in.first + below(below(4) == 0 ? 900 : 60);
    const int32_t grain = std::array{1, 6, 40, 256}[below(4)];
    for (int line = 0; line < 2; ++line) {
      lines[line].resize((in.end + 1) * in.pixel_offset * in.element_size);
      int32_t value = below(256);
      for (uint8_t& sample : lines[line]) {
        if (below(50) == 0) value = below(256);
        sample = static_cast<uint8_t>(std::clamp(value + below(grain), 0, 255));
      }
      intents[line].resize(in.end + 1);
      for (uint8_t& intent : intents[line]) intent = below(20) == 0 ? static_cast<uint8_t>(random()) : 0;
    }
    if (below(4) == 0) lines[1] = lines[0];
    for (const auto& line : lines)
      for (int c = 0; c < channels; ++c) pointers.push_back(line.data() + c * in.element_size);
    in.channel_lines = pointers.data();
    in.intent_lines = {intents[0].data(), intents[1].data()};
    in.intent_offset = below(2);
    if (in.intent_offset == 0) intents[0][0] = intents[1][0] = 0;
    OZR_CreatePlaneBuffer(
        {.plane_count = inks, .width = in.end * in.h_expansion, .has_intent = in.intent_offset != 0},
        &planes);
    if (below(8) == 0) planes.row_valid[below(inks)] = {0, 0};
    call.luts = &luts;
    call.planes = &planes;
    call.seed = random();
  }
  std::vector<uint16_t> Run(SeparationKernel kernel) {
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
    if (in.h_expansion % 2 != 0) continue;
    ASSERT_EQ(random_call.Run(SeparateRounds<S, N, true>),
              random_call.Run(SeparatePairs<S, N, kPlain, true>));
  }
}

template <class S, int... Inks>
void ExpectFamilyEqual(std::integer_sequence<int, Inks...>) {
  std::mt19937 random(42);
  std::vector<uint32_t> words[2];
  SepLut lut[2];
  for (int k = 0; k < 2; ++k) {
    words[k].resize(4 << S::kGridBits * S::kChannels);
    for (uint32_t& word : words[k]) word = random();
    lut[k].node_table = words[k].data();
    for (int v = 0; v < 256; ++v) lut[k].axis_map[v] = v * (256 * ((1 << S::kGridBits) - 1)) / 255;
  }
  SepLutSet luts{};
  luts[0] = &lut[0];
  luts[1] = &lut[1];
  (ExpectEqual<S, Inks>(random, luts), ...);
}

TEST(FastSeparation, EqualsThePlainRuleForRgb) {
  ExpectFamilyEqual<Space<3, 8>>(std::integer_sequence<int, 1, 4, 5, 8, 9, 12, 16>());
}
TEST(FastSeparation, EqualsThePlainRuleForCmyk) {
  ExpectFamilyEqual<Space<4, 8>>(std::integer_sequence<int, 4, 6, 8, 11, 12, 16>());
}

}  // namespace
}  // namespace qxhr
