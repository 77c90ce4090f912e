// Error diffusion: even tones come out as told, and the fast way equals the plain kernels in every dot and
// error.
#include <gtest/gtest.h>

#include "halftone/kernels/ed_lanes.h"
#include "halftone/kernels/halftoning_fixture.h"

namespace qxhr {
namespace {

// Runs an even tone through 320 * 200 = 64000 pixels and counts the printed ones. The amounts are
// shares of 4080, so 1020 should give about 16000 dots, and the tolerance of one point allows 640
// either way.
TEST(ErrorDiffusion, PrintsTheShareOfDotsThatAnAmountAsksFor) {
  std::mt19937 random(3);
  const TestTile tile(16, 16, 0, 0, 8192, MixedThresholds(random));
  const std::vector<int32_t> thresholds = EdThresholds();
  constexpr int32_t kWidth = 320, kLines = 200;
  for (const int32_t ht_type : {5, 6})
    for (const auto& [amount, percent] : {std::pair{1020, 25}, std::pair{2040, 50}, std::pair{3060, 75}}) {
      SCOPED_TRACE(testing::Message() << "type " << ht_type << ", " << percent << " %");
      // All 256 values have the same amount and both level tables are this one, so the row's value
      // of 100 has no influence on the result.
      const std::vector<int32_t> levels(256, amount);
      EdPlaneSet planes(1, kWidth);
      planes.SetPlane(0, {FindEdKernel(1, ht_type, 0, 1),
                          {levels.data(), levels.data()},
                          &tile.get(),
                          {},
                          thresholds.data()});
      const std::vector<uint8_t> row(kWidth, 100);
      std::vector<uint8_t> out[2] = {std::vector<uint8_t>(kWidth / 8), std::vector<uint8_t>(kWidth / 8)};
      int dots = 0;
      // Lines go in pairs through one EdPlaneSet, which carries the errors on. The next pair
      // overwrites the output, so its dots are counted inside the loop.
      for (int32_t line = 0; line < kLines; line += 2) {
        EdLines lines;
        lines.count = kWidth;
        lines.lines = 2;
        lines.line = line;
        planes.Halftone(lines,
                        std::vector<EdPlaneRows>{{{row.data(), row.data()}, {out[0].data(), out[1].data()}}});
        for (const auto& bytes : out)
          for (const uint8_t byte : bytes) dots += __builtin_popcount(byte);
      }
      EXPECT_NEAR(dots * 100.0 / (kWidth * kLines), percent, 1.0);
    }
}

// Planes and lines of every tone, with spans, intents and dot sizes as they come.
class RandomGroup {
 public:
  // Draws everything that both ways will be given, so that the two runs differ in nothing but the
  // code. Planes may be fewer than kEdGroup, which also tries groups with idle places.
  RandomGroup(std::mt19937& random, int32_t bits, int32_t ht_type, int32_t aspect_code) : random_(random) {
    const int32_t sizes = bits == 1 ? 1 : 3;
    lines_.first = Below(70);
    // Two spans in three have at most 60 samples, so starts and ends inside a byte come up often;
    // the others reach 900.
    lines_.count = 1 + Below(Below(3) == 0 ? 900 : 60);
    lines_.lines = 1 + Below(2);
    lines_.line = Below(100);
    const int32_t width = lines_.first + lines_.count;
    plane_count_ = 1 + Below(kEdGroup);
    const int32_t tile_width = 4 + Below(30);
    std::vector<int32_t> thresholds(tile_width * 7);
    for (int32_t& threshold : thresholds) threshold = 1 + Below(4079);
    tile_ = std::make_unique<TestTile>(tile_width, 7, Below(5), Below(7), 8192 * Below(2), thresholds);

    for (int32_t p = 0; p < plane_count_; ++p) {
      for (auto& levels : levels_[p]) {
        levels.resize(256 * sizes);
        const int32_t top = 2000 + Below(2081);
        for (int32_t v = 0; v < 256; ++v)
          for (int32_t size = 0; size < sizes; ++size)
            levels[v * sizes + size] = std::clamp(top * (v * sizes - 255 * size) / 255, 0, 4080);
      }
      tables_[p] = {FindEdKernel(bits, ht_type, Below(sizes), aspect_code),
                    {levels_[p][0].data(), levels_[p][1].data()},
                    &tile_->get(),
                    {Below(9), Below(9)},
                    thresholds_.data()};
      // Each plane builds into its own stretch of `entries_`; the stretches of unused planes keep
      // kEdIdle.
      EXPECT_TRUE(lanes_[p].Build(tables_[p], &entries_[p * kEdEntries]));
      for (auto& row : rows_[p]) {
        row.resize(width);
        int32_t tone = Below(256);
        for (uint8_t& value : row) {
          // A tone holds for about 30 samples on average before another draw. The list favours
          // both ends of the range, so flat stretches, near-empty and near-full tones and sudden
          // jumps all occur.
          if (Below(30) == 0) tone = std::array{0, 2, 12, 128, 246, 255, Below(256)}[Below(7)];
          value = static_cast<uint8_t>(tone);
        }
      }
    }
    for (int line = 0; line < 2; ++line) {
      intents_[line].resize(width);
      for (uint8_t& intent : intents_[line]) intent = static_cast<uint8_t>(random_());
      // About half of the lines go without an intent row, so both the null case and mixed pairs
      // are tried.
      if (Below(2)) lines_.intent_rows[line] = intents_[line].data();
    }
    cells_.resize((width + 2 * kMargin) * kEdGroup);
    // Cells of the planes lie interleaved. Those of unused planes stay 0, and since the plain run
    // leaves them alone, the comparison also shows whether the fast way changes them.
    for (size_t i = 0; i < cells_.size(); ++i)
      if (static_cast<int32_t>(i % kEdGroup) < plane_count_) cells_[i] = Below(2000) - 1000;
  }

  // All output bytes, then all errors, after some line pairs.
  std::vector<int32_t> RunPlain() {
    return Run([&](std::vector<int32_t>& cells, std::vector<uint8_t>(&out)[kEdGroup][2]) {
      for (int32_t p = 0; p < plane_count_; ++p)
        for (int32_t line = 0; line < lines_.lines; ++line) {
          const EdPlaneTables& tables = tables_[p];
          tables.kernel->kernel({out[p][line].data(), rows_[p][line].data(), lines_.intent_rows[line],
                                 &cells[kMargin * kEdGroup + p], kEdGroup, tables.level_tables, tables.tile,
                                 tables.tile_offset, tables.threshold_tables, lines_.first, lines_.count,
                                 lines_.line + line});
        }
    });
  }
  std::vector<int32_t> RunFast(const EdLoops& loops) {
    return Run([&](std::vector<int32_t>& cells, std::vector<uint8_t>(&out)[kEdGroup][2]) {
      EdGroupCall call;
      for (int32_t p = 0; p < plane_count_; ++p) {
        call.planes[p] = &lanes_[p];
        // Both lines are filled in even for a single-line call; `lines_.lines` carries the real
        // count.
        for (int line = 0; line < 2; ++line) {
          call.rows[p].row[line] = rows_[p][line].data();
          call.rows[p].out[line] = out[p][line].data();
        }
      }
      call.lines = &lines_;
      call.cells = &cells[kMargin * kEdGroup];
      call.entries = entries_.data();
      DiffuseGroup(call, loops);
    });
  }
  const EdLines& lines() const { return lines_; }

 private:
  static constexpr int32_t kMargin = 48;

  // Gives 0 to limit - 1; the limit must be above 0.
  int32_t Below(int32_t limit) { return static_cast<int32_t>(random_() % limit); }

  template <class Work>
  std::vector<int32_t> Run(Work&& work) {
    // Works on a copy, so each run starts from the same errors and the runs can come in any order.
    std::vector<int32_t> cells = cells_;
    std::vector<uint8_t> out[kEdGroup][2];
    // The size is rounded up for two bits a pixel, so one-bit output leaves bytes over. The fill
    // value stays wherever nothing is written, and a stray write to a spare byte or an unused line
    // shows up in the comparison.
    for (auto& plane : out)
      for (auto& line : plane) line.assign((lines_.first + lines_.count + 3) / 4, 0xA5);
    std::vector<int32_t> result;
    // Three rounds on the same cells let the errors of one feed the next, so a small difference in
    // an error can also show in later dots.
    for (int pair = 0; pair < 3; ++pair) {
      work(cells, out);
      for (const auto& plane : out)
        for (const auto& line : plane) result.insert(result.end(), line.begin(), line.end());
    }
    result.insert(result.end(), cells.begin(), cells.end());
    return result;
  }

  // One generator is shared by all groups of the test: each group continues the sequence, and the
  // fixed seed makes a failure repeatable.
  std::mt19937& random_;
  EdLines lines_;
  int32_t plane_count_;
  std::unique_ptr<TestTile> tile_;
  std::vector<int32_t> levels_[kEdGroup][2];
  std::vector<int32_t> thresholds_ = EdThresholds();
  // These hold pointers into `tile_`, `levels_` and `thresholds_`, which therefore must not be
  // resized once the constructor has filled them.
  EdPlaneTables tables_[kEdGroup];
  EdLaneTables lanes_[kEdGroup];
  std::vector<int32_t> entries_ = std::vector<int32_t>(kEdGroup * kEdEntries, kEdIdle);
  std::vector<uint8_t> rows_[kEdGroup][2];
  std::vector<uint8_t> intents_[2];
  std::vector<int32_t> cells_;
};

// Tries 2 * 2 * 4 * 60 = 960 random groups. The plain result is computed once per group and serves
// as the measure for each set of loops.
TEST(ErrorDiffusion, FastWayEqualsThePlainKernels) {
  std::mt19937 random(11);
  for (const int32_t bits : {1, 2})
    for (const int32_t ht_type : {5, 6})
      for (const int32_t aspect_code : {1, 2, 3, 4})
        for (int i = 0; i < 60; ++i) {
          RandomGroup group(random, bits, ht_type, aspect_code);
          SCOPED_TRACE(testing::Message() << bits << " bits, type " << ht_type << ", aspect " << aspect_code
                                          << ", call " << i << ", first " << group.lines().first << ", count "
                                          << group.lines().count << ", lines " << group.lines().lines);
          const std::vector<int32_t> plain = group.RunPlain();
          ASSERT_EQ(group.RunFast(kEdLoopsAnywhere), plain);
          // The AVX2 loops would stop the program on a processor without those instructions, so
          // they are run only where it reports them.
          if (__builtin_cpu_supports("avx2")) {
            ASSERT_EQ(group.RunFast(kEdLoopsAvx2), plain);
          }
        }
}

}  // namespace
}  // namespace qxhr
