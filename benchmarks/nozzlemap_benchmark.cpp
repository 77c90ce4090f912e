// Dot rows a second through each engine job, on one thread: 4 inks, 8,000 dots wide, text-like coverage.
#include <benchmark/benchmark.h>

#include <random>

#include "nozzlemap/engine.h"
#include "nozzlemap/resource_maker.h"

namespace qxhr {
namespace {

// Measures whole pages through a nozzle map job, from StartPage to EndPage, with the job itself
// started once outside the timing. The job gets its resource from the item's bytes, and its output
// goes to a callback that only adds up lengths. The benchmarks are registered while the program's
// globals are set up, one for each item.
constexpr int kRowBytes = 1000, kLines = 4000, kInks = 4;
// Must stay above kRegistered, whose initialiser reads it: globals of a file are set up in the
// order of their definition.
const std::vector<NmInkModel> kInkModels = {{0, 1, 0}, {1, 2, 0}, {2, 3, 0}, {3, 4, 0}};

struct Item {
  const char* name;
  int32_t instruction;
  std::vector<uint8_t> bytes;
};

void PrintPages(benchmark::State& state, const Item& item) {
  std::vector<uint8_t> dots(size_t(kRowBytes) * kLines * kInks);
  std::mt19937 random(1);
  // Bytes 0 to 40 and 950 to 999 of a row stay blank. Combining two random numbers with "and" sets
  // about a quarter of the dots in between.
  for (size_t i = 0; i < dots.size(); ++i)
    if (i % kRowBytes > 40 && i % kRowBytes < 950) dots[i] = uint8_t(random() & random());
  std::vector<const uint8_t*> rows;
  // Points at the rows of the first ink only. The inks lie one after the other in dots, so the
  // same row of the next ink follows kRowBytes * kLines = 4,000,000 bytes later, a distance that
  // the band below carries.
  for (int i = 0; i < kLines; ++i) rows.push_back(dots.data() + size_t(i) * kRowBytes);

  int64_t sent = 0;
  NmEnvironment environment;
  environment.raster_out_param = &sent;
  // A plain function pointer can't capture, so the total comes in through raster_out_param.
  environment.raster_out = [](void* bytes, const uint8_t*, int32_t length, uint8_t) -> int32_t {
    *static_cast<int64_t*>(bytes) += length;
    return 1;
  };
  environment.resource = [&](int32_t) { return item.bytes; };
  const int8_t shifts[kInks] = {};
  const uint8_t codes[kInks] = {0, 1, 2, 3};
  const NM_IDENTIFIER identifier{0, 0, 1, 7, 0};
  const NM_PRINTDATA_INFO data{kRowBytes, kLines, kInks};
  const NM_OPTION option{0, shifts, item.instruction, 0, nullptr};
  NM_VALUE value{};
  std::unique_ptr<NmJob> job;
  int code = NM_StartJob(job, &identifier, &data, &option, &value, environment);
  const int32_t bits = 1;
  if (!code && item.instruction) code = NM_SetValue(job.get(), kNmBitLength, &bits);
  const NM_RASTERDATA band{rows.data(), kRowBytes * kLines, kLines, 0, kRowBytes};
  for (auto _ : state) {
    // The first code that isn't 0, even one from starting the job, skips the calls after it and
    // ends the benchmark with that code as its message.
    if (!code) code = NM_StartPage(job.get(), codes);
    if (!code) code = NM_DrawData(job.get(), &band);
    if (!code) code = NM_EndPage(job.get());
    if (code) return state.SkipWithError(std::to_string(code).c_str());
  }
  state.SetBytesProcessed(int64_t(state.iterations()) * int64_t(dots.size()));
  // Bytes sent per byte of dots: 4 million sent for a page of 16 million would show as 0.25.
  state.counters["sent"] = double(sent) / double(state.iterations() * dots.size());
}

const int kRegistered = [] {
  NmCoreModel masked = SharedLinesModel(kInkModels), packed = InterleavedModel(kInkModels, 180, 7);
  packed.compression = 3;
  // The lambda copies its item, because this list is gone by the time the benchmarks run.
  for (const Item& item :
       {Item{"simple transform", kNmSimpleTransform, SimpleTransformItem(64, 0, kInkModels)},
        Item{"simple transform, compressed", kNmSimpleTransform, SimpleTransformItem(64, 3, kInkModels)},
        Item{"core job", 0, InterleavedModel(kInkModels, 180, 7).Item()},
        Item{"core job, compressed", 0, packed.Item()}, Item{"core job, masks", 0, masked.Item()},
        Item{"core job, two slices", 0, SlicedModel(kInkModels).Item()}})
    benchmark::RegisterBenchmark(item.name, [item](benchmark::State& state) {
      PrintPages(state, item);
    })->Unit(benchmark::kMillisecond);
  return 0;
}();

}  // namespace
}  // namespace qxhr
