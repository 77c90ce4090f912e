// Damaged resources at job start: they end in a code, in a job that prints or in whole tables. The input
// chooses the job, then one resource, how much of it is left, and bytes to change in it.
#include <algorithm>
#include <array>

#include "halftone/engine/grid.h"
#include "halftone/engine/resource_maker.h"
#include "halftone/engine/slut_reader.h"

using namespace qxhr;

// As lists, the set can name the nodes of the working grid: few of them make quick jobs, where the mode lets
// it.
enum SetForm { kPlainSet, kListedSet, kListedFewNodes };

// The sets are built once, on first use, and handed out as const. Whoever wants to damage one must
// copy it first.
static const ResourceMap& WholeSet(SetForm form) {
  static const std::array<ResourceMap, 3> sets = [] {
    HalftoneSetSpec listed{.nodes = 2, .as_lists = true};
    listed.packed_screen = true;
    listed.rgb_positions = InitGridAxisTable(3, 64, 1);
    listed.cmyk_positions = InitGridAxisTable(4, 32, 1);
    HalftoneSetSpec few = listed;
    few.rgb_positions = {0, 100, 255};
    return std::array{MakeHalftoneSet({.nodes = 2}), MakeHalftoneSet(listed), MakeHalftoneSet(few)};
  }();
  return sets[form];
}

static InstancePointer Start(const ResourceMap& resources, int32_t ht_type, int32_t bits,
                             EngineMode mode = kModeHalftone, const OZR_CPR_JOB_SETTING& wanted = {}) {
  const OZR_CPR_IMAGE image{.input_type = kInputRgb, .pixel_offset = 3, .h_size_max = 40};
  const OZR_CPR_HALFTONE halftone{.output_type = 1,
                                  .intent_type = 1,
                                  .ht_type = ht_type,
                                  .h_resolution = 600,
                                  .v_resolution = 600,
                                  .bit_per_color = bits};
  const OZR_CPR_HOST_FUNC host = HostWith(resources);
  OZR_CPR_INSTANCE* instance = nullptr;
  OZR_CPR_CreateInstanceEx(&instance, &image, &halftone, nullptr, &host, mode);
  // Takes ownership before the start, so an instance whose start fails is deleted on return. If
  // creation failed, the pointer is null and the start refuses it.
  InstancePointer owner(instance);
  OZR_CPR_JOB_SETTING setting = wanted;
  return OZR_CPR_StartJob(instance, &setting) == 0 ? std::move(owner) : nullptr;
}

static void PrintTwoLines(OZR_CPR_INSTANCE* instance) {
  std::array<uint8_t, 120> line;
  for (size_t i = 0; i < line.size(); ++i) line[i] = static_cast<uint8_t>(i * 2);
  // Three pointers for each line; the second line reads the channels in reverse. With 39 pixels, 3
  // bytes apart, the last byte read is 2 + 38 * 3 = 116, within the 120.
  const std::array<const uint8_t*, 6> input = {&line[0], &line[1], &line[2], &line[2], &line[1], &line[0]};
  std::array<std::array<uint8_t, 16>, 8> rows;
  std::array<uint8_t*, 8> output;
  std::transform(rows.begin(), rows.end(), output.begin(), [](auto& row) { return row.data(); });
  // Each call covers two lines, so 2 continues from 0, while 1001 leaves a gap and exercises the
  // restart of diffused inks.
  for (int32_t y : {0, 2, 1001}) {
    const ConvertCall call{.input_buffer = input.data(), .h_size = 39, .v_size = 2, .v_position = y};
    OZR_CPR_Halftone(instance, output.data(), nullptr, call);
  }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const InstancePointer keeps_the_colour_table = Start(WholeSet(kPlainSet), 3, 1);
  if (size < 4) return 0;
  // The first byte is taken apart by division, so one byte sets several choices. A 50 gives 50 /
  // 12 % 3 = 1, the table block, with type 3, two bits and 16-bit planes.
  const EngineMode mode = std::array{kModeHalftone, kModeSlut, kModePlaneTables}[data[0] / 12 % 3];
  ResourceMap resources = WholeSet(mode != kModeHalftone ? kListedFewNodes
                                   : data[0] & 1         ? kListedSet
                                                         : kPlainSet);
  ResourceBytes& damaged = std::next(resources.begin(), data[1] % static_cast<int>(resources.size()))->second;
  // Each group of three bytes is a little-endian position and a new value. The position wraps at
  // the resource's size; an incomplete group at the end is ignored.
  for (size_t i = 4; i + 2 < size; i += 3)
    damaged[(data[i] | data[i + 1] << 8) % damaged.size()] = data[i + 2];
  // Zero keeps the full length. Otherwise the remainder is kept, always shorter than before: 250
  // on a resource of 100 bytes leaves 50.
  const size_t cut = data[2] | data[3] << 8;
  if (cut != 0) damaged.resize(cut % damaged.size());

  const int32_t ht_type = std::array{3, 5, 6}[data[0] / 4 % 3];
  const int32_t bits = data[0] & 2 ? 2 : 1;
  OZR_CPR_JOB_SETTING setting;
  if (mode != kModeHalftone) {
    setting.InkElement = 1 + data[0] / 36 % 2;
    setting.SlutTableType = data[0] / 72 % 2;
    setting.SmlDirectCalib = data[0] / 144 % 2;
  }
  const InstancePointer instance = Start(resources, ht_type, bits, mode, setting);
  if (instance && mode == kModeHalftone) PrintTwoLines(instance.get());
  // A start that succeeds on damaged input must still give a block whose last chunk has tag 0. The
  // abort is what makes the fuzzer report it.
  if (instance && mode == kModeSlut && ReadChunks(OZR_CPR_GetSlut(instance.get())).back().tag != 0) abort();
  return 0;
}
