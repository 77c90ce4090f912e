// Speed of colour transforms through a CMYK device link, one thread; items are pixels, or nodes of the
// sampled table. Creating a transform at quality 2 runs the link's stages as often as an exact translation of
// 83,521 pixels does, and must take at most 1.3 times as long; rows must be twice as fast as the plain one.
#include <benchmark/benchmark.h>

#include <memory>
#include <random>
#include <vector>

#include "halftone/icc/device_link_maker.h"
#include "halftone/icc/pixel_transform.h"
#include "halftone/icc/reference_rows.h"

namespace qxhr::icc {
namespace {

constexpr int32_t kPixels = 17 * 17 * 17 * 17;

// Four inks, each a little stronger the less there is of the next.
std::unique_ptr<CMM_PROFILE> CmykLink() {
  DeviceLink link{.from = "CMYK", .to = "CMYK", .inputs = 4, .outputs = 4, .grid = 17};
  link.node = [](DeviceLink::Colour colour) {
    DeviceLink::Colour result;
    for (int k = 0; k < 4; ++k) {
      result[k] = static_cast<uint16_t>(colour[k] - colour[k] / 8 * (colour[(k + 1) % 4] / 65535.0));
    }
    return result;
  };
  return std::make_unique<CMM_PROFILE>(MakeDeviceLink(link));
}

std::unique_ptr<Transform> Create(CMM_PROFILE* link, int32_t quality) {
  CMM_PROFILE_REF ref{link, CMM_INTENT_RELATIVE};
  CMM_TRANSFORM_OPTIONS options{};
  options.flags = CMM_OPTION_BLACK;
  return BuildTransform({&ref, 1}, quality, options);
}

std::vector<uint16_t> RandomSamples() {
  std::mt19937 random(1);
  std::vector<uint16_t> samples(kPixels * 4);
  for (uint16_t& sample : samples) sample = static_cast<uint16_t>(random());
  return samples;
}

void CreateTransform(benchmark::State& state) {
  const auto link = CmykLink();
  for (auto _ : state) benchmark::DoNotOptimize(Create(link.get(), 2));
  state.SetItemsProcessed(state.iterations() * kPixels);
}
BENCHMARK(CreateTransform)->Unit(benchmark::kMillisecond);

// Through the row's template, or step by step.
enum class By { kRow, kPlainRow };

void Translate(benchmark::State& state, int32_t quality, int32_t bits, By by) {
  const auto link = CmykLink();
  const auto transform = Create(link.get(), quality);
  Step step;
  step.pixels = kPixels;
  step.in =
      step.out = {.bits = bits, .model = kModelCmyk, .samples = 4, .variant = bits == 8 ? kBytes : kWords};
  PrepareStep(*transform, transform->steps[0], step);
  const RowFunction row = FindRow(step);
  const std::vector<uint16_t> in = RandomSamples();
  std::vector<uint16_t> out(in.size());
  for (auto _ : state) {
    if (by == By::kRow) {
      row(step, in.data(), out.data());
    } else {
      ReferenceRow(step).Translate(in.data(), out.data());
    }
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * kPixels);
}
BENCHMARK_CAPTURE(Translate, exact, 3, 16, By::kRow)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Translate, bytes, 2, 8, By::kRow)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Translate, bytes_plain, 2, 8, By::kPlainRow)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Translate, words, 2, 16, By::kRow)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Translate, words_plain, 2, 16, By::kPlainRow)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace qxhr::icc
