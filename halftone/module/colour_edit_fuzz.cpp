// Damaged calibrations and colour tables: an edit ends with a table or a text, and leaves nothing behind. The
// input chooses the inputs and an ink limit, then bytes to change in both; or it is the calibration.
#include <cstdlib>
#include <cstring>

#include "core/params/param_table.h"
#include "halftone/engine/resource_maker.h"
#include "halftone/icc/device_link_maker.h"
#include "halftone/module/colour_edit.h"

using namespace qxhr;

// A device link of three or four inputs behind a heading of 768 bytes. The heading notes 760; with
// the four letters and the length itself, eight bytes, that makes 768, where the link begins. At
// 284 stands the end, here the size of the file. Members are initialized in their order, so
// `outputs` may read `link.inputs`.
static std::vector<uint8_t> CalibrationFor(bool cmyk) {
  icc::DeviceLink link{.inputs = cmyk ? 4 : 3, .outputs = link.inputs};
  if (cmyk) std::strcpy(link.from, "CMYK"), std::strcpy(link.to, "CMYK");
  std::vector<uint8_t> file(768);
  const std::vector<uint8_t> bytes = icc::MakeDeviceLink(link);
  file.insert(file.end(), bytes.begin(), bytes.end());
  const int32_t heading = 760, size = static_cast<int32_t>(file.size());
  std::memcpy(&file[0], "QECC", 4);
  std::memcpy(&file[4], &heading, 4);
  std::memcpy(&file[284], &size, 4);
  return file;
}

// One table for the whole process: what an edit left in the record would meet the next input.
static ParamTable& Core() {
  static ParamTable table;
  if (table.IsReady()) return table;
  table.Reset();
  ParamEntry& record = *table.GetItem(kParamEditRecord);
  record.id = kParamEditRecord;
  record.type = kParamUint08Array;
  record.limits.empty_allowed = true;
  return table;
}

// The first byte's lowest bits choose four inputs, a calibration given whole, and a limit, whose
// value is the upper five bits: 0x15 means four inputs and a limit of 2.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size < 1) return 0;
  const bool cmyk = data[0] & 1, is_file = data[0] & 2;
  HTIF_INIT_PARAM init{};
  init.m_getValueParam = init.m_setValueParam = &Core();
  init.m_getValueFunc = ParamCallback_GetValue;
  init.m_setValueFunc = ParamCallback_SetValue;
  const ParamWriter core(init);

  std::vector<uint8_t> table = MakeColorTable(
      {.inputs = cmyk ? 4 : 3, .nodes = 3, .inks = [](auto*, auto* inks) { std::memset(inks, 255, 4); }});
  ColourEditSettings settings;
  settings.tables = {kRgbTable};
  settings.calibration = CalibrationFor(cmyk);
  if (is_file) settings.calibration.assign(data + 1, data + size);
  // Three bytes make one change: 15 bits of position, one bit for the table, the new value. 05 81
  // FF puts 255 at position 261 of the table, and the remainder keeps positions inside a shorter
  // vector.
  for (size_t i = 1; !is_file && i + 2 < size; i += 3) {
    std::vector<uint8_t>& damaged = data[i + 1] & 0x80 ? table : settings.calibration;
    damaged[(data[i] | (data[i + 1] & 0x7F) << 8) % damaged.size()] = data[i + 2];
  }
  std::vector<LayerInk> inks(4);
  for (int32_t i = 0; i < 4; ++i) inks[static_cast<size_t>(i)].code = 200 + i;
  if (data[0] & 4) settings.inks = {.limit = data[0] >> 3, .colour_inks = {200, 201, 202, 203}, .layers = {}};

  CResourceEdit edit(settings, core);
  edit.SetInks(inks, std::vector<uint8_t>{1, 2, 3, 0});
  // Result and text must agree: false comes with a text, true without one.
  if (edit.Apply(kRgbTable, table) != edit.failure().empty()) abort();
  EmptyEditTables(core);
  return 0;
}
