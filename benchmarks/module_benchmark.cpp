// The halftone module alone: lines of a large page through the exported functions, and what the start of a
// page costs with one and with several worker threads (each has a module object of its own).
#include <benchmark/benchmark.h>

#include "halftone/icc/device_link_maker.h"
#include "halftone/module/layered_host.h"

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

// A plane beside the colours that leaves every second column to the conversion or to its first ink.
enum Plane { kNoPlane, kChannel, kSwitches };
void AddPlane(HalftoneHost& host, int64_t plane) {
  std::vector<uint8_t> bytes(static_cast<size_t>(host.image.image_size_x * host.image.image_size_y));
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = i % 2;
  if (plane == kChannel) host.AddChannel(bytes, 1);
  if (plane != kSwitches) return;
  host.AddSwitches(bytes);
  host.SetSwitches({{1, 0, 200, 1}});
}

void HalftoneOverAndOver(benchmark::State& state, HalftoneHost& host, HTIF_DO_PARAM band) {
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

// range 0: the image's resolution (printed at 600), range 1: halftone type, range 2: plane
void HalftoneBand(benchmark::State& state) {
  constexpr int32_t kLines = 128;
  const auto resolution = static_cast<int32_t>(state.range(0));
  const int32_t width = kWidth * resolution / 600;
  HalftoneHost host(width, kLines);
  host.Set(kParamHalftoneType, static_cast<int32_t>(state.range(1)));
  host.image.image_res_x = host.image.image_res_y = resolution;
  host.image.data_ch_num = host.image.bytes_for_next_pixel = 4;
  AddPlane(host, state.range(2));
  const auto pixels = Picture(width, kLines);
  Must(host.StartPage() == 0);
  HalftoneOverAndOver(state, host, host.Band(pixels, 0, kLines));
}
BENCHMARK(HalftoneBand)
    ->ArgNames({"image_dpi", "type", "plane"})
    ->ArgsProduct({{600, 300}, {3, 6}, {kNoPlane, kChannel, kSwitches}})
    ->ArgsProduct({{400, 1200}, {3}, {kNoPlane, kChannel}})
    ->Unit(benchmark::kMillisecond);

// The same page in layers: one object makes ink amounts, as many others as there are layers halftone them.
// range 0: the image's resolution, range 1: layers, range 2: plane
void LayeredBand(benchmark::State& state) {
  constexpr int32_t kLines = 128, kInks = 4;
  const auto resolution = static_cast<int32_t>(state.range(0));
  const int32_t width = kWidth * resolution / 600;
  HalftoneHost host(width, kLines);
  host.image.image_res_x = host.image.image_res_y = resolution;
  host.image.data_ch_num = host.image.bytes_for_next_pixel = 4;
  AddPlane(host, state.range(2));
  LayeredHost layered(host, static_cast<int32_t>(state.range(1)));
  const auto pixels = Picture(width, kLines);
  HTIF_DO_PARAM band = host.Band(pixels, 0, kLines);
  std::vector<uint8_t> rows(8 * 2 * kWidth / 8 * kInks);
  int64_t lines = 0;
  Must(layered.OpenPage() == 0);
  for (auto _ : state) {
    HTIF_SetVPosition(layered.conversion, 0);
    for (const auto& layer : layered.layers) HTIF_SetVPosition(layer.handle, 0);
    Must(layered.ForEachPair(band, false, [&](HTIF_DO_PARAM& pair) {
      for (const auto& layer : layered.layers) {
        HTIF_DO_OUTPUT output{};
        output.outputData = rows.data();
        Must(HTIF_DoHalftone(layer.handle, &pair, &output) == 0);
        lines += output.outputLineNum;
      }
    }) == 0);
  }
  state.SetItemsProcessed(lines * kWidth / state.range(1));
}
BENCHMARK(LayeredBand)
    ->ArgNames({"image_dpi", "layers", "plane"})
    ->ArgsProduct({{600}, {1, 2, 4}, {kNoPlane, kChannel, kSwitches}})
    ->Args({300, 2, kNoPlane})
    ->Unit(benchmark::kMillisecond);

// Pages made of single inks. range 0: none, a limit that no pixel exceeds, one that all do; both with a
// layer.
void InkBand(benchmark::State& state) {
  constexpr int32_t kLines = 128;
  HalftoneHost host(kWidth, kLines);
  host.UseInkPlanes();
  if (state.range(0) > 0) {
    host.SetList(kParamSourceInksetColor, {200, 201, 202});
    host.Set(kParamInkLimitPercent, state.range(0) == 1 ? 300 : 1);
    host.SetList(kParamLayerInks, {203});
    host.SetList(kParamLayerTypes, {1});
    host.Set(kParamLayer1Percent, 10);
    host.Set(kParamLayer1Level, 0);
  }
  host.image.bytes_for_next_pixel = static_cast<int32_t>(state.range(1));
  const auto pixels = Picture(kWidth, kLines);
  Must(host.StartPage() == 0);
  HalftoneOverAndOver(state, host, host.Band(pixels, 0, kLines));
}
BENCHMARK(InkBand)
    ->ArgNames({"limit", "step"})
    ->ArgsProduct({{0, 1, 2}, {1, 4}})
    ->Unit(benchmark::kMillisecond);

// Calibrated tables take at most three times as long as plain ones, limited ones too; eight threads at most
// twice as long as one. range 0: worker threads, range 1: input channels, range 2: how tables are edited
enum Edit { kNoEdit, kCalibrated, kLimited, kCalibratedAndLimited };
void StartPage(benchmark::State& state) {
  HalftoneHost host(kWidth, 16);
  if (state.range(1) == 4) host.UseCmyk();
  host.SetList(kParamEditTables1, {kRgbTable, kCmykTable});
  host.SetList(kParamSourceInksetColor, host.inks);
  if (state.range(2) & kCalibrated) {
    icc::DeviceLink link{.inputs = static_cast<int>(state.range(1)), .outputs = link.inputs};
    if (link.inputs == 4) std::strcpy(link.from, "CMYK"), std::strcpy(link.to, "CMYK");
    link.node = [](icc::DeviceLink::Colour colour) { return colour[2] /= 2, colour; };
    std::vector<uint8_t> calibration(768);
    const std::vector<uint8_t> bytes = icc::MakeDeviceLink(link);
    calibration.insert(calibration.end(), bytes.begin(), bytes.end());
    const int32_t heading = 760, size = static_cast<int32_t>(calibration.size());
    std::memcpy(&calibration[0], "QECC", 4);
    std::memcpy(&calibration[4], &heading, 4);
    std::memcpy(&calibration[284], &size, 4);
    host.SetBytes(kParamCalibration, calibration);
    host.Set(kParamCalibrationMatches, 1);
  }
  if (state.range(2) & kLimited) host.Set(kParamInkLimitPercent, 200);
  int32_t first_of_page = 0;
  host.init.p_layer_table_flag = &first_of_page;
  std::vector<void*> objects(static_cast<size_t>(state.range(0)));
  for (auto _ : state) {
    first_of_page = 1;
    for (void*& object : objects)
      Must(HTIF_Initialize(&object, &host.init) == 0 && HTIF_StartPage(object, nullptr) == 0);
    state.PauseTiming();
    for (void*& object : objects) HTIF_Terminate(std::exchange(object, nullptr));
    state.ResumeTiming();
  }
}
BENCHMARK(StartPage)
    ->ArgNames({"threads", "channels", "edit"})
    ->ArgsProduct({{1, 8}, {3, 4}, {kNoEdit, kCalibrated, kLimited, kCalibratedAndLimited}})
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace qxhr
