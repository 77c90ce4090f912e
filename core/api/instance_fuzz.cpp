// Any bytes as a settings file; then a good print-mode file, damaged as the bytes say: codes, never a crash.
#include <cstring>

#include "common/ini_file.h"
#include "common/instance_file_maker.h"
#include "core/params/param_store.h"
#include "core/params/pmi_resource.h"

namespace {

using namespace qxhr;

// Feeds arbitrary bytes to two readers: whole to IniFile, and then as patches on a well-formed
// print-mode image that Use loads and works with. GoodFile builds that image with a value range, a
// value of the mode's own and a rule group, so that damage can reach their handling as well. When
// loading reports an error, Use simply returns.
std::vector<uint8_t> GoodFile() {
  PrintModeFile file = SmallestPrintModeFile();
  PmValueInfo tighter;
  tighter.id = kParamThreadCount;
  tighter.has_value_check = tighter.has_value = true;
  tighter.value_check = kCheckRanges;
  tighter.value_ranges = {{1, 4}};
  tighter.value = TdffIntsOf(0, {2});
  file.modes[0].definitions = {tighter};
  file.modes[0].values.push_back(TdffIntsOf(kParamPrintResX, {360}));
  file.value_ids = {kParamPrintResX};
  file.rule_groups = {{{{{kParamPrintResX, {-1}}}, {{kParamThreadCount, {3}}}}}};
  return file.Image();
}

void Use(std::vector<uint8_t> image) {
  ParamTable table;
  PmiResource pmi;
  CPRTInfoSet store;
  store.Connect(&table, &pmi);
  if (pmi.main().OpenMemory(std::move(image)) || store.Initialize(nullptr, {})) return;
  int32_t modes[4], count = 4;
  store.EnumPmIndex(modes, &count);
  for (int32_t mode = 0; mode < 3; ++mode) store.SetNumber(kParamPrintModeIndex, mode);
  store.ApplyDependentParams();
  store.CheckPmListValue(0);
  table.Dump();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  IniFile file;
  file.Parse({reinterpret_cast<const char*>(data), size});
  file.Path("PM", "/folder/");
  file.Int("LogLevel", -1);

  struct {
    uint16_t offset;
    uint8_t bytes[4];
  } damage;
  static const std::vector<uint8_t> kGood = GoodFile();
  std::vector<uint8_t> image = kGood;
  // Each patch takes 6 bytes, 2 of offset and 4 of content: 13 bytes of input make two, and the
  // last byte goes unused.
  for (; size >= sizeof(damage); data += sizeof(damage), size -= sizeof(damage)) {
    std::memcpy(&damage, data, sizeof(damage));
    // Taking the offset modulo the size less 4 keeps all four bytes inside the image.
    std::memcpy(&image[damage.offset % (image.size() - 4)], damage.bytes, sizeof(damage.bytes));
  }
  Use(std::move(image));
  return 0;
}
