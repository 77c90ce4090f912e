// Damaged resources, and a short page printed with whatever is accepted: no crash, no endless loop, no memory
// that the file's size doesn't justify.
#include "nozzlemap/nozzle_map_host.h"

namespace qxhr {
namespace {

// Resources that print, of every kind: a few changed bytes lead far into the module.
std::vector<std::vector<uint8_t>> Items() {
  const std::vector<NmInkModel> inks = {{0, 0x4B, 0}, {1, 0x43, 7}};
  std::vector<std::vector<uint8_t>> items = {SimpleTransformItem(4, 3, inks), SlicedModel(inks).Item(),
                                             TwoSegmentModel(inks[0]).Item()};
  NmCoreModel model = SharedLinesModel(inks);
  model.masks = {{0x1, {0, 0}, -1, 0, 0, 0, {}}};
  model.base_patterns = {1, 2};
  model.phase_offsets = {0};
  items.push_back(model.Item());
  // Every stage at once, in each kind of mode.
  for (const int code : {6, 7, 8, 9, 10, 11, 12, 13, 14, 20, 21, 22, 23, 25, 26}) {
    NmRuleModel rule = model.modes[0].rules[code < 20 ? 3 : 4];
    rule.code = code;
    model.modes[0].rules.push_back(rule);
  }
  model.modes[0].tail = {{5, 0, 0, 0}};
  model.modes[0].exit = {{5, 0, 0}};
  for (const uint32_t flags : {0x0u, 0x33u, 0x61u, 0x100u, 0x200u, 0xC010u, 0x40010u}) {
    model.modes[0].flags = flags;
    items.push_back(model.Item());
  }
  // The optional parts of a unit.
  const struct {
    uint32_t flags;
    std::vector<uint8_t> block;
  } units[] = {{1 << 5, {3}},
               {1 << 6, {2, 0, 2, 0, 0x4B, 0x4B, 0x4B, 0x43, 0, 0, 5, 0}},
               {1 << 8, {208, 2, 1, 0, 0, 0}},
               {1 << 9, {0, 1, 0, 1, 2}},
               {1 << 13, {1, 0, 1, 0, 1, 0, 0, 0}},
               {1 << 16, {2, 0, 0, 0, 5, 0, 0, 0, 5, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 1, 9, 9, 0x4B, 0x43}}};
  for (const auto& unit : units) {
    NmCoreModel head = SharedLinesModel(inks);
    head.flags = unit.flags;
    head.blocks = {unit.block};
    items.push_back(head.Item());
  }
  return items;
}

}  // namespace
}  // namespace qxhr

// Input: which resource, the page's lines, then changes of {offset, value}.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const std::vector<std::vector<uint8_t>> items = qxhr::Items();
  if (size < 2) return 0;
  const size_t index = data[0] % items.size();
  std::vector<uint8_t> item = items[index];
  for (size_t i = 2; i + 2 < size; i += 3) item[(data[i] | data[i + 1] << 8) % item.size()] = data[i + 2];
  const int inks = index == 2 ? 1 : 2;
  qxhr::NozzleMapHost host({{index == 0 ? qxhr::kSimpleTransformItem : 256, item}}, index != 0);
  qxhr::DotPage page = qxhr::DotPage::Random(5, data[1] % 64 + 1, inks, 1);
  std::vector<uint8_t> codes = {0, 1};
  codes.resize(inks);
  for (int copies = 0; copies < 2; ++copies) {
    if (host.StartPage(40, page.lines, codes)) return 0;
    host.Band(page, 0, page.lines);
    host.EndPage();
  }
  return 0;
}
