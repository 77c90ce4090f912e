// Choosing a separation kernel by ink count and expansion.
#include "halftone/kernels/separation.h"

namespace qxhr {

// Fills rows without a half-width form; being non-null, it lets FindKernelPair succeed.
void SepKernelNoop(const SeparationCall&) {}

int32_t FindKernelPair(SeparationKernelPair* pair, int32_t ink_count, int32_t h_expansion,
                       SeparationKernelTable table) {
  *pair = {};
  const SeparationKernelRow* row = table;
  while (row->ink_count != -1 && row->ink_count != ink_count) ++row;
  if (row->ink_count == -1) return 1;

  // With an odd expansion a step of two columns can straddle two pixels (3: columns 2 and 3),
  // which the same-line kernel would average without testing that they are alike.
  if (h_expansion > 0x10000)
    *pair = {row->ratio_kernel, row->ratio_kernel};
  else if (h_expansion % 2 != 0)
    *pair = {row->general_kernel, row->general_kernel};
  else
    *pair = {row->general_kernel, row->same_line_kernel};
  return pair->different_lines && pair->same_lines ? 0 : 1;
}

}  // namespace qxhr
