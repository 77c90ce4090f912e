// What a printer that halftones by itself makes its dots with: blocks of tables from the halftone module, put
// together into kParamScreenTable, which the page's commands send. The halftone stage owns it.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "common/result.h"
#include "core/output/module_loader.h"

namespace qxhr {

class CPRTInfoSet;
class HSCtrl;

// The module's blocks for one page.
struct ModuleTables {
  std::span<const uint8_t> conversion;
  std::span<const uint8_t> second;               // its colour table alone counts; may be empty
  std::vector<std::span<const uint8_t>> layers;  // a screen of each; none: the conversion's own screens
  bool only_second = false;                      // the conversion's colour table is the second one
};
// Throws BadResource for blocks that are not whole or have screens for single inks beside layers.
std::vector<uint8_t> JoinTables(const ModuleTables& tables);

class TableBlock {
 public:
  explicit TableBlock(const HalftoneModuleLoader& module) : module_(module) {}
  ~TableBlock() { EndInstances(); }
  TableBlock(const TableBlock&) = delete;
  TableBlock& operator=(const TableBlock&) = delete;

  // `init` describes the page's first conversion. Without layers, or where the print mode has no such
  // parameter, there is none.
  Result Publish(const HTIF_INIT_PARAM& init, const HSCtrl& page, CPRTInfoSet& store);
  Result EndInstances();  // with the job: the next page finds their tables ready

 private:
  enum Instance : size_t { kConversion, kSecondConversion, kFirstLayer };

  Result Read(size_t instance, HTIF_INIT_PARAM init, IMAGE_INFO* image, std::span<const uint8_t>& block);

  const HalftoneModuleLoader& module_;
  std::vector<void*> instances_;
};

}  // namespace qxhr
