// The page's output groups: which conversion's rows, and which of their inks, each of them prints.
#pragma once

#include <cstdint>
#include <span>

#include "core/output/band_buffer.h"
#include "core/page/page_description.h"

namespace qxhr {

// Rows of the page's output inks, one plane each.
struct GroupRows {
  uint8_t* data;
  int64_t plane_bytes;
};

// Puts the conversions' rows into a group's zeroed ones; where several bring the same ink, their dots unite.
// `conversions`: one record a conversion of the page, all with the same lines.
void GatherGroup(const HSCtrl& page, size_t group, std::span<const HTIF_DO_OUTPUT> conversions,
                 const GroupRows& rows);

}  // namespace qxhr
