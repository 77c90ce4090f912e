#include "core/pipeline/band_rows.h"

#include <algorithm>
#include <cstring>

#include "core/output/failure.h"

namespace qxhr {
namespace {

void Unite(const uint8_t* from, uint8_t* to, size_t bytes) {
  for (size_t i = 0; i < bytes; ++i) to[i] |= from[i];
}

}  // namespace

const HTIF_DO_OUTPUT& ShareRows::Lines() const {
  for (size_t conversion = 0; conversion < kMaxConversions; ++conversion)
    for (const Layer& layer : layers)
      if (layer[conversion].outputLineNum > 0) return layer[conversion];
  return layers[0][0];
}

void BandRows::StartPage(const HSCtrl& page, size_t conversions, size_t groups, size_t layers) {
  page_ = &page;
  group_count_ = groups;
  layer_count_ = layers;
  list_ = {};
  list_.ResizeGroupBuffers(conversions, groups, layers);
}

Result BandRows::Resize(int32_t height, int32_t row_bytes, std::span<const uint32_t> layer_bytes) {
  height_ = height;
  row_bytes_ = row_bytes;
  for (size_t c = 0; c < layer_bytes.size(); ++c) {
    layer_bytes_[c] = layer_bytes[c];
    if (Result r = Blank(conversions_[c], uint64_t{layer_bytes[c]} * layer_count_,
                         "new fail(Alloc Halftone Buffer)\n"))
      return r;
  }
  const uint64_t group_bytes = static_cast<uint64_t>(height) * static_cast<uint64_t>(row_bytes) *
                               static_cast<uint64_t>(page_->ht_out_inks.count);
  return Blank(groups_, group_bytes * group_count_ * layer_count_, "new fail(nozzle split ht buf)\n");
}

Result BandRows::Blank(std::vector<uint8_t>& bytes, uint64_t size, const char* failure) {
  if (size > bytes.max_size()) return LogFailure(trace_, QXHR_ERR_MEMORY, failure);
  bytes.assign(static_cast<size_t>(size), 0);
  return 0;
}

ShareRows& BandRows::Begin(size_t share, int32_t thread, int32_t first_row) {
  ShareRows& rows = shares_[share];
  rows.thread = thread;
  rows.first_row = first_row;
  rows.layers.assign(layer_count_, {});
  return rows;
}

Result BandRows::Add(const HTIF_DO_OUTPUT& rows, int32_t first_row, HTIF_DO_OUTPUT& done) {
  if (rows.outputLineNum <= 0) return 0;
  if (rows.inkNum <= 0) return LogFailure(trace_, QXHR_ERR_INTERNAL, "Internal Error: output ink num = 0\n");
  if (rows.inkNum > kMaxCodes || rows.outputLineSize != rows.inkNum * row_bytes_ ||
      rows.outputLineNum > height_ - first_row - done.outputLineNum)
    return QXHR_ERR_INTERNAL;
  if (done.outputLineNum == 0) {
    done = rows;
  } else {
    done.outputLineNum += rows.outputLineNum;
  }
  return 0;
}

void BandRows::GatherGroups(const ShareRows& share) {
  uint8_t* rows = groups_.data() + int64_t{share.first_row} * row_bytes_;
  for (const ShareRows::Layer& layer : share.layers) {
    for (size_t group = group_count_; group-- > 0;) {  // as the list's records name them
      GatherGroup(group, layer, rows);
      rows += int64_t{height_} * row_bytes_ * page_->ht_out_inks.count;
    }
  }
}

// What the conversions bring of the group's inks; where several bring the same one, their dots unite.
void BandRows::GatherGroup(size_t group, const ShareRows::Layer& layer, uint8_t* rows) const {
  const OUTGROUP& record = page_->groups[group];
  for (int32_t i = 0; i < record.use_conv_num; ++i) {
    const HTIF_DO_OUTPUT& from = layer[static_cast<size_t>(record.p_use_conv_index[i])];
    if (from.outputLineNum <= 0) continue;
    const size_t bytes = static_cast<size_t>(row_bytes_) * static_cast<size_t>(from.outputLineNum);
    for (int32_t ink = 0; ink < from.inkNum; ++ink) {
      const int32_t plane = page_->ht_out_inks.Find(from.inkCode[ink]);
      if (plane < 0 || !page_->group_ink_flags[group][static_cast<size_t>(plane)]) continue;
      const uint8_t* source = from.outputData + int64_t{ink} * from.inkOffset;
      uint8_t* target = rows + int64_t{plane} * height_ * row_bytes_;
      if (i == 0) {
        std::memcpy(target, source, bytes);
      } else {
        Unite(source, target, bytes);
      }
    }
  }
}

void BandRows::Publish(size_t shares) {
  Clear();
  const auto has_lines = [](const ShareRows& share) { return share.Lines().outputLineNum > 0; };
  const auto all = std::span(shares_).first(shares);
  const auto first = std::ranges::find_if(all, has_lines);
  if (first == all.end()) return;
  const HTIF_DO_OUTPUT& lines = first->Lines();
  list_.first_line = lines.vPos;
  for (const ShareRows& share : all) list_.line_count += share.Lines().outputLineNum;

  const auto publish = [&](HTIF_DO_OUTPUT& record, uint8_t* data) {
    record.outputData = data;
    record.outputLineNum = list_.line_count;
    record.vPos = list_.first_line;
  };
  const std::span<const int32_t> inks = page_->ht_out_inks.list();
  uint8_t* group_rows = groups_.data();
  for (size_t layer = 0; layer < layer_count_; ++layer) {
    BandLayer& published = list_.layers[layer];
    for (size_t c = 0; c < published.conversions.size(); ++c) {
      published.conversions[c] = first->layers[layer][c];
      publish(published.conversions[c], RowsOf(c, layer));
    }
    for (HTIF_DO_OUTPUT& record : published.groups) {
      record = lines;
      publish(record, group_rows);
      record.inkNum = static_cast<int32_t>(inks.size());
      record.outputLineSize = record.inkNum * row_bytes_;
      std::ranges::copy(inks, record.inkCode);
      group_rows += int64_t{height_} * record.outputLineSize;
    }
  }
}

}  // namespace qxhr
