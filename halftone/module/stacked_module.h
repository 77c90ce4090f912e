// A module object for pages that are printed in layers. One makes ink amounts of the host's lines, two at a
// time; others, one a layer, halftone them. They share lines through the band's record and own no memory for
// them. HTIF_Initialize makes it.
#pragma once

#include "halftone/module/ht_module.h"

namespace qxhr {

class StackedModule : public HtModule {
 public:
  StackedModule() : HtModule(LinePair(true)) {}

  // Takes lines that a conversion has left in the band's record, else the host's.
  Result Halftone(HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) override;

  // An odd line waits, unless the band's stacked flag calls for it. Every ink of the planes has its rows, two
  // each; those of inks that the conversion lacks stay empty.
  Result ConvertColor(HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) override;

  Result InputExpansion(uint32_t* expansion) const override;

 private:
  void ClearPaper(const HTIF_DO_OUTPUT& output) const;
  void MakeInkLayers(const Rows& rows);
};

}  // namespace qxhr
