// What the core's output adds to a page beside halftoning: counting dots and splitting rows among heads.
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "core/output/dot_counter.h"
#include "core/output/pixel_split.h"

namespace {

// Measures dot counting and row splitting on random bytes, which a fixed seed makes the same on
// every run. Both benchmarks fill their buffers before the timing loop and report speed in input
// bytes.
std::vector<uint8_t> Rows(size_t length) {
  std::mt19937 random(1);
  std::vector<uint8_t> rows(length);
  for (uint8_t& byte : rows) byte = static_cast<uint8_t>(random());
  return rows;
}

void CountDots(benchmark::State& state) {
  const std::vector<uint8_t> rows = Rows(64 * 1440);  // a band of one ink
  for (auto _ : state) benchmark::DoNotOptimize(qxhr::CountDots(static_cast<int>(state.range(0)), rows));
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * rows.size()));
}
BENCHMARK(CountDots)->ArgName("bits")->Arg(1)->Arg(2);

void SplitPixels(benchmark::State& state) {
  const std::vector<uint8_t> row = Rows(2880);
  // Room for a whole row per output, more than the half that the largest share takes.
  std::vector<uint8_t> out(4 * row.size());
  uint8_t* const outputs[] = {out.data(), out.data() + row.size(), out.data() + 2 * row.size(),
                              out.data() + 3 * row.size()};
  const int ways = static_cast<int>(state.range(1));
  for (auto _ : state) {
    // The last length is the share of one output: 1440, 960 or 720 bytes for 2, 3 or 4 ways. 2880
    // divides evenly by each, so no byte of the row is left over.
    qxhr::SplitPixels(static_cast<int>(state.range(0)), ways, row, row.size() / static_cast<size_t>(ways),
                      outputs);
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * row.size()));
}
BENCHMARK(SplitPixels)->ArgNames({"bits", "ways"})->ArgsProduct({{1, 2}, {2, 3, 4}});

}  // namespace
