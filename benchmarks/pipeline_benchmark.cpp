// A large page through the core with the real halftone module, up to the rows that the host gets: what more
// threads bring, and what smaller bands and layers cost.
#include <benchmark/benchmark.h>

#include "core/pipeline/core_host.h"

namespace qxhr {
namespace {

constexpr int32_t kWidth = 4800, kHeight = 2048;  // at 600 dpi

// Soft gradients; the fourth byte of a pixel is 0.
std::vector<uint8_t> Picture(int32_t sample_bytes) {
  std::vector<uint8_t> bytes;
  for (int32_t y = 0; y < kHeight; ++y)
    for (int32_t x = 0; x < kWidth; ++x)
      for (const int32_t value : {x / 19, (x + y) / 27, 255 - y / 8, 0})
        for (int32_t i = 0; i < sample_bytes; ++i) bytes.push_back(static_cast<uint8_t>(value));
  return bytes;
}

void Page(benchmark::State& state) {
  const auto threads = static_cast<int32_t>(state.range(0)), lines = static_cast<int32_t>(state.range(1));
  const auto sample_bytes = static_cast<int32_t>(state.range(2)) / 8;
  const auto layers = static_cast<int32_t>(state.range(3));
  CoreHost host(
      {.params = {{kParamThreadCount, threads}, {kParamStackedLayerCount, layers}}, .real_halftone = true});
  host.keep_rows = false;
  IMAGE_INFO& image = host.images[0];
  image = {600,
           600,
           kWidth,
           kHeight,
           sample_bytes == 1 ? QXHR_DATA_RGB : -QXHR_DATA_RGB,
           1,
           image.p_data_ch_code,
           4 * sample_bytes};
  std::vector<uint8_t> pixels = Picture(sample_bytes);
  const int32_t pitch = kWidth * image.bytes_for_next_pixel;
  for (auto _ : state) {
    state.PauseTiming();
    host.Must(host.StartPage());
    state.ResumeTiming();
    for (int32_t top = 0; top < kHeight; top += lines) {
      AREA_INFO area{{0, top, kWidth, top + lines}, {-1, -1, -1, -1}};
      BANDBMP_INFO bitmap{pixels.data() + int64_t{top} * pitch, pitch, 0};
      host.Must(QXHR_BandOut(host, 1, &area, 1, &bitmap));
    }
    host.Must(QXHR_EndPage(host, 1));
  }
  state.SetItemsProcessed(state.iterations() * int64_t{kWidth} * kHeight);
}
BENCHMARK(Page)
    ->ArgNames({"threads", "band", "bits", "layers"})
    ->ArgsProduct({{1, 2, 4, 8}, {64, kHeight}, {8}, {0}})
    ->ArgsProduct({{1, 8}, {64}, {16}, {0}})
    ->ArgsProduct({{1}, {64}, {8}, {1, 2, 4}})
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace qxhr
