// Job start of the halftone engine on one core: the first instance builds the tables, the instances of the
// other threads share them.
#include <benchmark/benchmark.h>

#include "halftone/engine/resource_maker.h"

namespace qxhr {
namespace {

enum Input { kRgb, kCmyk };

InstancePointer StartJob(const ResourceMap& resources, Input input, int32_t ht_type) {
  const OZR_CPR_IMAGE image{.input_type = input == kRgb ? kInputRgb : kInputCmyk,
                            .pixel_offset = input == kRgb ? 3 : 4,
                            .h_size_max = 4800};
  const OZR_CPR_HALFTONE halftone{.output_type = 1,
                                  .intent_type = input == kRgb ? 1 : 2,
                                  .ht_type = ht_type,
                                  .h_resolution = 600,
                                  .v_resolution = 600,
                                  .bit_per_color = 2};
  const OZR_CPR_HOST_FUNC host = HostWith(resources);
  OZR_CPR_INSTANCE* instance = nullptr;
  OZR_CPR_CreateInstanceEx(&instance, &image, &halftone, nullptr, &host, kModeHalftone);
  InstancePointer owner(instance);
  OZR_CPR_JOB_SETTING setting;
  return OZR_CPR_StartJob(instance, &setting) == 0 ? std::move(owner) : nullptr;
}

void JobStart(benchmark::State& state, Input input, int32_t ht_type, bool compressed, bool shared) {
  const ResourceMap resources = MakeHalftoneSet({.compressed_tables = compressed});
  const InstancePointer other = shared ? StartJob(resources, input, ht_type) : nullptr;
  for (auto _ : state)
    if (!StartJob(resources, input, ht_type)) state.SkipWithError("the job does not start");
}

BENCHMARK_CAPTURE(JobStart, rgb, kRgb, 3, false, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(JobStart, rgb_error_diffusion, kRgb, 6, false, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(JobStart, cmyk, kCmyk, 3, false, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(JobStart, cmyk_compressed, kCmyk, 3, true, false)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(JobStart, cmyk_next_thread, kCmyk, 3, false, true)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace qxhr
