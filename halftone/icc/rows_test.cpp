/*
 * Draws random steps for the listed shapes and compares what FindRow's row writes with what
 * ReferenceRow writes, along with the noise state that each leaves. RandomStep fills the Step and
 * puts its table into a Transform, RandomRow makes the pixels, and the rows run on them, once more
 * in place where the widths agree. One Random goes through the whole comparison, so an added draw
 * changes the cases after it. A second test holds shapes for which FindRow must return null.
 */
#include "halftone/icc/rows.h"

#include <gtest/gtest.h>

#include <random>

#include "halftone/icc/reference_rows.h"
#include "halftone/icc/transform.h"

namespace qxhr::icc {
namespace {

class Random {
 public:
  // The fixed seed repeats the cases on each run. `end` must be above 0, as it divides.
  int Below(int end) { return static_cast<int>(source_() % static_cast<uint32_t>(end)); }
  bool Maybe() { return Below(2) != 0; }

 private:
  std::mt19937 source_{17};
};

// Six of them, without any order.
ChannelCurves RandomCurves(Random& random, int bits) {
  // Six, as no member has more outputs, and an entry for each value of the width, so that any
  // sample can be an index.
  ChannelCurves curves(6, std::vector<uint16_t>(1 << bits));
  for (auto& curve : curves) {
    for (uint16_t& entry : curve) entry = static_cast<uint16_t>(random.Below(1 << bits));
  }
  return curves;
}

// A grid with nodes anywhere, and values that pass the ends of their range now and then.
SampledTable RandomTable(Random& random, int inputs, int outputs) {
  SampledTable table;
  table.outputs = outputs;
  table.in_space = kRgb;
  size_t values = outputs;
  for (int k = 0; k < inputs; ++k) {
    const int nodes = 2 + random.Below(5);
    table.grid.push_back(nodes);
    values *= nodes;
    std::vector<int32_t> positions(nodes);
    // Each node falls in its own span of 0x2000, and the last of at most six stays below 0xC000,
    // so they still rise once the ends are moved to 0 and 0xFFFF.
    for (int j = 0; j < nodes; ++j) positions[j] = (j * 0x2000 + random.Below(0x2000)) & ~0xFF;
    positions.front() = 0;
    positions.back() = 0xFFFF;
    table.positions.push_back(positions);
  }
  if (random.Maybe()) table.positions.clear();
  // From -300 to 65835, so that the rows have to clamp.
  for (size_t i = 0; i < values; ++i) table.values.push_back(random.Below(0x10000 + 600) - 300);
  return table;
}

struct Member {
  Method method;
  int inputs, outputs;
  std::vector<std::pair<int, int>> bits = {{8, 8}, {8, 16}, {16, 8}, {16, 16}};
};

struct Curved {
  ChannelCurves bytes, words;
};

Model ModelOf(Random& random, int channels) {
  if (channels == 3) return static_cast<Model>(random.Below(kModelCmyk));  // RGB in any order, or Lab
  return channels == 1 ? kModelGrey : channels == 4 ? kModelCmyk : static_cast<Model>(channels + 8);
}

// Everything that a row looks at, drawn anew; `transform` owns the table.
Step RandomStep(Random& random, const Curved& curves, const Member& member, int in_bits, int out_bits,
                Transform& transform) {
  Step step;
  step.pixels = 40;
  step.in = {in_bits, ModelOf(random, member.inputs), 0, kBytes};
  step.out = {out_bits, ModelOf(random, member.outputs), 0, kBytes};
  // Sometimes one sample more than the layout has, as padding that the rows must step over.
  step.in.samples = LayoutOf(step.in.model).samples + random.Below(2);
  step.out.samples = LayoutOf(step.out.model).samples + random.Below(2);

  if (member.method == Method::kMatrix) {
    step.matrix.in_curves = step.matrix.out_curves = curves.words;
    for (auto& row : step.matrix.rows) {
      // Factors from -1.5 to just below 2.5 drive the sums past both ends.
      for (double& x : row) x = (random.Below(0x10000) - 0x6000) / 16384.0;
    }
    step.matrix.lab_in = random.Below(4) == 0;
    step.matrix.lab_out = random.Below(4) == 0;
  } else if (member.method == Method::kExact) {
    const CmmStage stage{kRgb, kCmyk, 2, Clut(RandomTable(random, 3, 4))};
    // Stored in the transform before PrepareStep runs, so that the prepared step can refer to
    // something that outlives this function.
    transform.steps.push_back({.kind = StepKind::kExact, .table = {}, .ink_max = {}, .stages = {stage}});
    PrepareStep(transform, transform.steps[0], step);
  } else {
    TransformStep source;
    source.table = RandomTable(random, member.inputs, member.outputs);
    if (member.method == Method::kDirect) {
      source.table.grid = {1 << in_bits};
      source.table.positions.clear();
      // Direct needs a node for each sample value. The random values stay in front and filler
      // follows: 768 values for bytes and 3 outputs.
      source.table.values.resize(size_t{1} * member.outputs << in_bits, 0x1234);
    }
    transform.quality = member.method == Method::kNearest ? 0 : member.method == Method::kTetrahedral ? 1 : 2;
    transform.steps.push_back(std::move(source));
    PrepareStep(transform, transform.steps[0], step);
    if (random.Maybe()) step.in_curves = in_bits == 8 ? curves.bytes : curves.words;
    // Output curves take the 16-bit value from before the narrowing, so byte outputs need the long
    // ones too.
    if (random.Maybe()) step.out_curves = curves.words;
  }
  // Set after PrepareStep, so that the case's own values stand whatever it wrote.
  step.method = member.method;
  step.inputs = member.inputs;
  step.outputs = member.outputs;
  step.flags = random.Maybe() * kDither | random.Maybe() * kThreshold;
  // From -1, which switches the threshold off, to 255.
  step.threshold = random.Below(257) - 1;
  step.lab_encoding = 2 + 2 * random.Maybe();
  step.noise = random.Below(1 << 30);
  step.row = random.Below(2);
  return step;
}

size_t PixelSize(const BufferSide& side) { return size_t{1} * side.samples * ((side.bits + 7) / 8); }

// Samples with runs of equal pixels, and with the ends of the range among them.
std::vector<uint8_t> RandomRow(Random& random, const BufferSide& side, int pixels) {
  const size_t pixel = PixelSize(side);
  std::vector<uint8_t> row(pixels * pixel);
  for (size_t i = 0; i < row.size(); ++i) {
    const int kind = random.Below(8);
    row[i] = static_cast<uint8_t>(kind == 0 ? 0 : kind == 1 ? 255 : random.Below(256));
  }
  for (size_t i = pixel; i < row.size(); i += pixel) {
    // About a third of the pixels repeat the one before, which leads the row into its shortcut for
    // runs.
    if (random.Below(3) == 0) std::copy_n(&row[i - pixel], pixel, &row[i]);
  }
  return row;
}

TEST(Rows, EveryMemberEqualsThePlainRow) {
  Random random;
  const Curved curves{RandomCurves(random, 8), RandomCurves(random, 16)};
  std::vector<Member> members = {
      {Method::kMatrix, 3, 3},
      {Method::kExact, 3, 4, {{8, 8}, {8, 16}, {16, 8}, {16, 16}, {5, 12}, {12, 7}}}};
  for (int outputs : {1, 3, 4}) {
    members.push_back({Method::kNearest, 3, outputs});
    members.push_back({Method::kNearest, 4, outputs});
    members.push_back({Method::kTetrahedral, 3, outputs});
  }
  // Six outputs match no fixed count and so reach the kAny rows.
  for (int outputs : {1, 3, 4, 6}) {
    members.push_back({Method::kDirect, 1, outputs});
    for (int inputs : {1, 3, 4}) members.push_back({Method::kLinear, inputs, outputs});
  }
  for (const Member& member : members) {
    for (const auto& [in_bits, out_bits] : member.bits) {
      for (int round = 0; round < 24; ++round) {
        SCOPED_TRACE(testing::Message() << "method " << static_cast<int>(member.method) << ", "
                                        << member.inputs << " to " << member.outputs << " channels, "
                                        << in_bits << " to " << out_bits << " bits, round " << round);
        Transform transform{};
        Step step = RandomStep(random, curves, member, in_bits, out_bits, transform);
        const RowFunction row = FindRow(step);
        ASSERT_TRUE(row);
        const std::vector<uint8_t> in = RandomRow(random, step.in, step.pixels);
        // Both buffers start with the same filler, so a write into the padding by just one of the
        // rows shows up.
        std::vector<uint8_t> expected(step.pixels * PixelSize(step.out), 0x5A);
        std::vector<uint8_t> out = expected;

        const uint32_t noise = step.noise;
        ReferenceRow(step).Translate(in.data(), expected.data());
        // Keeps the state that the reference left and puts the first one back, so that both start
        // from the same noise.
        const uint32_t noise_after = std::exchange(step.noise, noise);
        row(step, in.data(), out.data());
        ASSERT_EQ(out, expected);
        ASSERT_EQ(step.noise, noise_after);

        if (in_bits != out_bits) continue;  // in place
        std::vector<uint8_t> both = in;
        both.resize(std::max(in.size(), out.size()));
        step.noise = noise;
        row(step, both.data(), both.data());
        const ModelLayout& layout = LayoutOf(step.out.model);
        // In place the padding still holds input and not the filler, so the comparison stops at
        // the layout's samples.
        const size_t width = out_bits / 8, written = layout.samples * width, pixel = PixelSize(step.out);
        for (size_t i = 0; i < out.size(); i += pixel) {
          ASSERT_TRUE(std::equal(&out[i], &out[i] + written, &both[i])) << "in place, byte " << i;
        }
      }
    }
  }
}

TEST(Rows, RefusesWhatNoMemberTranslates) {
  struct Case {
    Method method;
    int inputs, bits;
  };
  // The first three fail on their inputs and the last on 12 bits, which only exact rows take, so
  // step.outputs needs no value.
  for (const Case& c : {Case{Method::kTetrahedral, 4, 8},
                        {Method::kLinear, 2, 8},
                        {Method::kLinear, 5, 8},
                        {Method::kLinear, 3, 12}}) {
    Step step;
    step.method = c.method;
    step.inputs = c.inputs;
    step.in.bits = step.out.bits = c.bits;
    EXPECT_FALSE(FindRow(step));
  }
}

}  // namespace
}  // namespace qxhr::icc
