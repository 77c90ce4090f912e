// Job start of the halftone engine on one core: the first instance builds the tables, the instances of the
// other threads share them. A table block should take no longer than a halftoning job with RGB input, and at
// most three times as long with CMYK.
#include <benchmark/benchmark.h>

#include "halftone/engine/resource_maker.h"

namespace qxhr {
namespace {

struct Job {
  int32_t input_type = kInputRgb;
  int32_t ht_type = 3;
  EngineMode mode = kModeHalftone;
  int32_t nodes = 17;  // per axis of the resource's colour table
  bool compressed = false;
  bool shared = false;  // another instance holds the tables already
};

InstancePointer StartJob(const ResourceMap& resources, const Job& job) {
  const bool rgb = job.input_type == kInputRgb;
  const OZR_CPR_IMAGE image{.input_type = job.input_type, .pixel_offset = rgb ? 3 : 4, .h_size_max = 4800};
  const OZR_CPR_HALFTONE halftone{.output_type = 1,
                                  .intent_type = rgb ? 1 : 2,
                                  .ht_type = job.ht_type,
                                  .h_resolution = 600,
                                  .v_resolution = 600,
                                  .bit_per_color = 2};
  const OZR_CPR_HOST_FUNC host = HostWith(resources);
  OZR_CPR_INSTANCE* instance = nullptr;
  OZR_CPR_CreateInstanceEx(&instance, &image, &halftone, nullptr, &host, job.mode);
  InstancePointer owner(instance);
  OZR_CPR_JOB_SETTING setting{.InkElement = job.mode == kModeSlut ? 2 : 1};
  return OZR_CPR_StartJob(instance, &setting) == 0 ? std::move(owner) : nullptr;
}

void JobStart(benchmark::State& state, const Job& job) {
  const ResourceMap resources = MakeHalftoneSet({.nodes = job.nodes, .compressed_tables = job.compressed});
  const InstancePointer other = job.shared ? StartJob(resources, job) : nullptr;
  for (auto _ : state)
    if (!StartJob(resources, job)) state.SkipWithError("the job does not start");
}

BENCHMARK_CAPTURE(JobStart, rgb, Job{})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(JobStart, rgb_error_diffusion, Job{.ht_type = 6})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(JobStart, cmyk, Job{.input_type = kInputCmyk})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(JobStart, cmyk_compressed, Job{.input_type = kInputCmyk, .compressed = true})
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(JobStart, cmyk_next_thread, Job{.input_type = kInputCmyk, .shared = true})
    ->Unit(benchmark::kMillisecond);

// The largest tables of a resource, for dots and as a table block.
BENCHMARK_CAPTURE(JobStart, rgb_32_nodes, Job{.nodes = 32})->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(JobStart, rgb_32_nodes_table_block, Job{.mode = kModeSlut, .nodes = 32})
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(JobStart, cmyk_32_nodes, Job{.input_type = kInputCmyk, .nodes = 32})
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(JobStart, cmyk_32_nodes_table_block,
                  Job{.input_type = kInputCmyk, .mode = kModeSlut, .nodes = 32})
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace qxhr
