// The halftone module alone: lines of a large page through the exported functions, and what the start of a
// page costs with one and with several worker threads (each has a module object of its own).
#include <benchmark/benchmark.h>

#include "halftone/module/test_host.h"

namespace qxhr {
namespace {

constexpr int32_t kWidth = 8000;

// A picture of soft gradients, 32 bits a pixel, as the core hands it in.
std::vector<uint8_t> Picture(int32_t width, int32_t height) {
  std::vector<uint8_t> pixels;
  for (int32_t y = 0; y < height; ++y)
    for (int32_t x = 0; x < width; ++x)
      for (const int32_t value : {x / 32, (x + y) / 40, 255 - y, 0})
        pixels.push_back(static_cast<uint8_t>(value));
  return pixels;
}

// range 0: the image's resolution (printed at 600), range 1: halftone type
void HalftoneBand(benchmark::State& state) {
  constexpr int32_t kLines = 128;
  const auto resolution = static_cast<int32_t>(state.range(0));
  const int32_t width = kWidth * resolution / 600;
  TestHost host(width, kLines);
  host.Set(kParamHalftoneType, static_cast<int32_t>(state.range(1)));
  host.image.image_res_x = host.image.image_res_y = resolution;
  host.image.data_ch_num = host.image.bytes_for_next_pixel = 4;
  const auto pixels = Picture(width, kLines);
  HTIF_DO_PARAM band = host.Band(pixels, 0, kLines);
  Must(host.StartPage() == 0);
  std::vector<uint8_t> rows(8 * 2 * kWidth / 8 * 4);
  int64_t lines = 0;
  for (auto _ : state) {
    HTIF_SetVPosition(host.handle, 0);
    HTIF_DO_OUTPUT output{};
    output.outputData = rows.data();
    do Must(HTIF_DoHalftone(host.handle, &band, &output) == 0);
    while (lines += output.outputLineNum, output.outputLineNum > 0);
  }
  state.SetItemsProcessed(lines * kWidth);
}
BENCHMARK(HalftoneBand)
    ->ArgNames({"image_dpi", "type"})
    ->Args({600, 3})
    ->Args({600, 6})
    ->Args({300, 3})
    ->Args({400, 3})
    ->Args({1200, 3})
    ->Unit(benchmark::kMillisecond);

// range 0: worker threads, range 1: input channels
void StartPage(benchmark::State& state) {
  for (auto _ : state) {
    state.PauseTiming();
    std::vector<std::unique_ptr<TestHost>> hosts;
    for (int64_t i = 0; i < state.range(0); ++i) {
      hosts.push_back(std::make_unique<TestHost>(kWidth, 16));
      if (state.range(1) == 4) hosts.back()->UseCmyk();
    }
    state.ResumeTiming();
    for (const auto& host : hosts) Must(host->StartPage() == 0);
    state.PauseTiming();
    hosts.clear();
    state.ResumeTiming();
  }
}
BENCHMARK(StartPage)
    ->ArgNames({"threads", "channels"})
    ->ArgsProduct({{1, 8, 16}, {3, 4}})
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace qxhr
