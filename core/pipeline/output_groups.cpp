#include "core/pipeline/output_groups.h"

#include <cstring>

namespace qxhr {
namespace {

void Unite(const uint8_t* from, uint8_t* to, size_t bytes) {
  for (size_t i = 0; i < bytes; ++i) to[i] |= from[i];
}

}  // namespace

void GatherGroup(const HSCtrl& page, size_t group, std::span<const HTIF_DO_OUTPUT> conversions,
                 const GroupRows& rows) {
  const OUTGROUP& record = page.groups[group];
  for (int32_t i = 0; i < record.use_conv_num; ++i) {
    const HTIF_DO_OUTPUT& from = conversions[static_cast<size_t>(record.p_use_conv_index[i])];
    if (from.outputLineNum <= 0) continue;
    const size_t bytes = static_cast<size_t>(RowBytes(from)) * static_cast<size_t>(from.outputLineNum);
    for (int32_t ink = 0; ink < from.inkNum; ++ink) {
      const int32_t plane = page.ht_out_inks.Find(from.inkCode[ink]);
      if (plane < 0 || !page.group_ink_flags[group][static_cast<size_t>(plane)]) continue;
      const uint8_t* source = from.outputData + int64_t{ink} * from.inkOffset;
      uint8_t* target = rows.data + plane * rows.plane_bytes;
      if (i == 0) {
        std::memcpy(target, source, bytes);
      } else {
        Unite(source, target, bytes);
      }
    }
  }
}

}  // namespace qxhr
