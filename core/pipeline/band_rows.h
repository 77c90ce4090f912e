// The rows that a band's lines become. Worker threads fill them, each its own share; then the page's output
// groups get theirs, and the output is shown all. The halftone stage owns the buffers, which grow with the
// band and never with the page.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "common/platform.h"
#include "common/result.h"
#include "core/output/band_buffer.h"
#include "core/page/page_description.h"

namespace qxhr {

class ApiTrace;

// What comes out of one thread's share of the lines.
struct ShareRows {
  using Layer = std::array<HTIF_DO_OUTPUT, kMaxConversions>;

  int32_t thread = 0;
  int32_t first_row = 0;  // in the buffers
  std::vector<Layer> layers;

  // The rows of the first conversion that has any: the others then have as many, or none.
  const HTIF_DO_OUTPUT& Lines() const;
};

class BandRows {
 public:
  explicit BandRows(ApiTrace& trace) : trace_(trace) {}

  // `groups`: output groups; none where a filter takes the conversions' rows. `layers`: so many times each
  // row is printed.
  void StartPage(const HSCtrl& page, size_t conversions, size_t groups, size_t layers);
  // Blank room for a band. `layer_bytes`: of each conversion, with all its inks.
  Result Resize(int32_t height, int32_t row_bytes, std::span<const uint32_t> layer_bytes);
  ShareRows& Begin(size_t share, int32_t thread, int32_t first_row);

  int32_t row_bytes() const { return row_bytes_; }  // of one ink; all conversions have the same

  // One call for more rows of a conversion in a layer, added to those that are done.
  template <class Call>
  Result Collect(size_t conversion, size_t layer, ShareRows& share, Call&& call) {
    HTIF_DO_OUTPUT& done = share.layers[layer][conversion];
    HTIF_DO_OUTPUT rows{};  // behind those that are done
    rows.outputData = RowsOf(conversion, layer) + int64_t{share.first_row + done.outputLineNum} * row_bytes_;
    rows.bufferHeight = height_;
    if (Result r = call(rows)) return r;
    return Add(rows, share.first_row, done);
  }
  void GatherGroups(const ShareRows& share);

  void Clear() { list_.line_count = 0; }
  void Publish(size_t shares);  // the first ones together, in list()
  const BandBufferList& list() const { return list_; }

 private:
  uint8_t* RowsOf(size_t conversion, size_t layer) {
    return conversions_[conversion].data() + layer * layer_bytes_[conversion];
  }
  Result Blank(std::vector<uint8_t>& bytes, uint64_t size, const char* failure);
  Result Add(const HTIF_DO_OUTPUT& rows, int32_t first_row, HTIF_DO_OUTPUT& done);
  void GatherGroup(size_t group, const ShareRows::Layer& layer, uint8_t* rows) const;

  ApiTrace& trace_;
  const HSCtrl* page_ = nullptr;
  size_t group_count_ = 1;
  size_t layer_count_ = 1;
  int32_t height_ = 0;  // rows that there is room for
  int32_t row_bytes_ = 0;
  std::array<std::vector<uint8_t>, kMaxConversions> conversions_;  // in each layer a plane for each ink
  std::array<size_t, kMaxConversions> layer_bytes_{};
  std::vector<uint8_t> groups_;  // laid out alike, for every layer and output group
  std::array<ShareRows, kMaxThreads> shares_;
  BandBufferList list_;
};

}  // namespace qxhr
