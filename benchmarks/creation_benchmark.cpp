// What a new instance waits for: reading a print-mode file of 300 modes and filling the parameter table.
#include <benchmark/benchmark.h>

#include "core/params/param_store.h"
#include "core/params/pmi_resource.h"
#include "tests/support/instance_folder.h"

namespace {

using namespace qxhr;

// Times the start of an instance whose file holds 300 modes, each with values of its own.
// ManyModes builds the file in memory and CreateStore hands it to a folder before timing starts;
// each iteration then loads it and initialises a store from nothing.
PrintModeFile ManyModes() {
  PrintModeFile file = SmallestPrintModeFile();
  // A copy, because the loop adds values to modes[0] and push_back may move the modes.
  const PrintModeFile::Mode first = file.modes[0];
  for (int32_t id = 1280; id < 1320; ++id) file.Define(IntsParam(id, {1, 2, 3}));
  for (int32_t id = 1290; id < 1320; ++id) file.value_ids.push_back(id);
  for (int32_t mode = 1; mode <= 300; ++mode) {
    if (mode > 1) file.modes.push_back(first);
    file.modes.back().number = mode;
    for (const int32_t id : file.value_ids) file.modes.back().values.push_back(TdffIntsOf(id, {mode, mode}));
  }
  return file;
}

void CreateStore(benchmark::State& state) {
  const InstanceFolder folder(ManyModes());
  const std::string path = folder.path() + "modes.pmi";
  for (auto _ : state) {
    // Fresh objects in each iteration, so none starts with what the one before loaded; their
    // destruction is timed too.
    ParamTable table;
    PmiResource pmi;
    CPRTInfoSet store;
    store.Connect(&table, &pmi);
    if (pmi.Load(&path, nullptr) || store.Initialize(nullptr, {})) state.SkipWithError("not created");
  }
}
BENCHMARK(CreateStore)->Unit(benchmark::kMillisecond);

}  // namespace
