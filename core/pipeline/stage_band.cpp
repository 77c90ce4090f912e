// How the halftone stage takes one band: buffers, the threads' shares, and their rows put together.
#include <algorithm>
#include <functional>

#include "common/file_io.h"
#include "core/output/failure.h"
#include "core/output/plane_copier.h"
#include "core/page/api_trace.h"
#include "core/pipeline/halftone_stage.h"
#include "core/pipeline/output_groups.h"

namespace qxhr {
namespace {

constexpr int64_t kFewestSharedRows = 16;  // below, threads cost more than they bring

}  // namespace

Result HalftoneStage::Halftone(const BandRecords& band) {
  rows_.line_count = 0;
  const QxhrRect& rect = band.areas[0].band_rect;
  const QxhrRect& clip = band.areas[0].clip_rect;
  const int64_t resolution = page_->extent().res_y;
  int64_t rows = rect.bottom - rect.top;
  if (!ink_amounts_) rows = (rows * resolution_y_ + resolution - 1) / resolution;
  if (Result r = SizeBuffers(rows)) return r;
  PlaceMasks(band);

  KeptRows kept;
  if (Result r = FindKeptRows(kept)) return r;
  const LineShares shares({clip.bottom - clip.top, Percent(), process_rows_,
                           rows < kFewestSharedRows ? 1 : thread_count_, kept.thread, kept.count,
                           in_layers_ ? 2 : 1});
  const auto halftone = [&](int i) {
    return HalftoneShare(band, shares[static_cast<size_t>(i)], shares_[static_cast<size_t>(i)]);
  };
  const Result result = workers_.Run(static_cast<int>(shares.size()), std::ref(halftone));
  if (result) return LogFailure(trace_, result | kFromHalftone, "Halftone process error\n");
  page_bottom_ = std::max(page_bottom_, rect.bottom);
  PublishRows(std::span(shares_).first(shares.size()));
  return 0;
}

Result HalftoneStage::Flush() {
  rows_.line_count = 0;
  KeptRows kept;
  if (Result r = FindKeptRows(kept)) return r;
  if (kept.count == 0) return 0;
  if (Result r = SizeBuffers(kept.count)) return r;

  ShareRows& share = shares_[0];
  share.Begin(kept.thread, 0);
  for (size_t c = 0; c < Conversions().size(); ++c)
    if (Result r = FlushLines(c, share)) return r | kFromHalftone;
  GatherGroups(share);
  PublishRows(std::span(&share, 1));
  return 0;
}

// Only one thread's modules can keep rows: every share but the last ends with a whole group. They all keep as
// many, but those whose images have no lines.
Result HalftoneStage::FindKeptRows(KeptRows& kept) {
  for (size_t t = 0; t < InstanceThreads(); ++t) {
    for (const Conversion& conversion : Conversions()) {
      uint32_t count = 0;
      void* instance = conversion.threads[t].conversion.handle;
      if (Result r = module_->GetUnprocessedLineNum(instance, &count)) return r | kFromHalftone;
      if (count == 0) continue;
      kept = {static_cast<int32_t>(t), static_cast<int32_t>(count)};
      return 0;
    }
  }
  return 0;
}

// Output rows for 100 image lines, cut to a whole number as the module takes it.
int32_t HalftoneStage::Percent() const {
  if (ink_amounts_) return 100;
  return static_cast<int32_t>(static_cast<double>(resolution_y_) / page_->extent().res_y * 100.0);
}

// Zeroed buffers for a band that gives `rows` rows; they only ever grow.
Result HalftoneStage::SizeBuffers(int64_t rows) {
  const auto fail = [&](const char* text) { return LogFailure(trace_, QXHR_ERR_MEMORY, text); };
  rows = (rows + process_rows_ - 1) / process_rows_ * process_rows_;
  if (rows > INT32_MAX) return fail("new fail(Alloc Halftone Buffer)\n");
  band_rows_ = static_cast<int32_t>(rows);

  const uint64_t layers = layer_count_;
  const auto get_size = ink_amounts_ ? module_->GetInkBufferSize : module_->GetOutputBufferSize;
  for (size_t c = 0; c < Conversions().size(); ++c) {
    Conversion& conversion = conversions_[c];
    const CONV_INFO& info = page_->conversions[c];
    uint32_t size = 0;
    if (Result r = get_size(conversion.threads[0].dots(), &size, band_rows_, info.out_ink_num))
      return LogFailure(trace_, r, "fail GetBufferSize()\n");
    // The size for ink amounts has room behind the rows, which stand side by side all the same.
    conversion.row_bytes = ink_amounts_ ? images_->images[static_cast<size_t>(info.image_index)].image_size_x
                                        : static_cast<int32_t>(size / rows / std::max(info.out_ink_num, 1));
    conversion.layer_bytes = size;
    if (size * layers > conversion.rows.max_size()) return fail("new fail(Alloc Halftone Buffer)\n");
    conversion.rows.assign(size * layer_count_, 0);
  }
  const uint64_t group_bytes = static_cast<uint64_t>(rows) * conversions_[0].row_bytes * inks().size();
  const uint64_t bytes = group_bytes * static_cast<uint64_t>(group_count_) * layers;
  if (bytes > group_rows_.max_size()) return fail("new fail(nozzle split ht buf)\n");
  group_rows_.assign(static_cast<size_t>(bytes), 0);
  return 0;
}

// --- one share, on a worker thread

Result HalftoneStage::HalftoneShare(const BandRecords& band, const LineShare& lines, ShareRows& share) {
  share.Begin(lines.thread, lines.first_row);
  for (size_t c = 0; c < Conversions().size(); ++c) {
    HTIF_DO_PARAM record = DescribeShare(band, c, lines);
    const bool is_halftoned = ImageOf(c).data_type == QXHR_DATA_HALFTONED;
    const auto copy = [&](HTIF_DO_OUTPUT& rows) { return CopyHalftoned(record, c, rows); };
    if (Result r = is_halftoned ? Collect(c, 0, share, copy) : HalftoneLines(c, record, share)) return r;
  }
  GatherGroups(share);
  return 0;
}

// Positions are lines on the paper: of the page, or in banner mode of all pages so far.
HTIF_DO_PARAM HalftoneStage::DescribeShare(const BandRecords& band, size_t conversion,
                                           const LineShare& share) {
  HTIF_DO_PARAM lines{};
  const BandBitmap* bitmap = band.BitmapOf(page_->conversions[conversion].image_index);
  if (!bitmap) return lines;
  const IMAGE_INFO& image = ImageOf(conversion);
  const AREA_INFO& area = band.AreaOf(*bitmap);
  const int32_t first = area.clip_rect.top + share.top;
  const int64_t skipped = first - area.band_rect.top;  // lines of the band above the share

  lines.inputChNum = image.data_ch_num;
  lines.bpl = bitmap->bytes_for_next_line;
  lines.h_data_size = lines.width = area.band_rect.right - area.band_rect.left;
  lines.height = share.bottom - share.top;
  lines.xOffset = area.band_rect.left;
  lines.yOffset = page_top_ + first;
  lines.yExpand = Percent();
  lines.clipRect = {area.clip_rect.left, lines.yOffset, area.clip_rect.right, lines.yOffset + lines.height};

  // The plane of object types: one of the image's channels, or an image of its own.
  const auto set_intent = [&](uint8_t* plane, const BandBitmap& source) {
    lines.intentData = plane;
    lines.intentBpl = static_cast<uint32_t>(source.bytes_for_next_line);
    lines.intentPixelBytes = source.bytes_for_next_pixel;
  };
  for (int32_t c = 0; c < image.data_ch_num; ++c) {
    lines.inputData[c] = bitmap->At(static_cast<size_t>(c), 0, skipped);
    if (image.p_data_ch_code[c] == kObjectTypeChannel) set_intent(lines.inputData[c], *bitmap);
  }
  for (int32_t i = images_->count - 1; i >= 0; --i) {
    const BandBitmap* source = band.BitmapOf(i);
    if (source && HasObjectTypes(images_->images[static_cast<size_t>(i)]))
      set_intent(band.SampleAt(*source, area.band_rect.left, first), *source);
  }

  Masks& masks = masks_[conversion];
  lines.cccNum = static_cast<int32_t>(page_->ccc.size());
  lines.cccSource = masks.bitmaps.data();
  lines.switchSourceNum = page_->marked_images.count;
  lines.switchSource = masks.bitmaps.data() + lines.cccNum;
  lines.ccc_yOffset = lines.switch_yOffset = page_top_ + area.clip_rect.top;
  return lines;
}

// The module knows one place for them all: where the conversion's own image is printed.
void HalftoneStage::PlaceMasks(const BandRecords& band) {
  std::vector<int32_t> images;
  for (const CCC& channel : page_->ccc) images.push_back(channel.image_index);
  for (const int32_t image : page_->marked_images.list()) images.push_back(image);
  for (size_t c = 0; c < Conversions().size(); ++c) {
    const BandBitmap* printed = band.BitmapOf(page_->conversions[c].image_index);
    Masks& masks = masks_[c];
    masks.bitmaps.assign(images.size(), {});
    masks.planes.assign(images.size(), nullptr);
    for (size_t i = 0; printed && i < images.size(); ++i) {
      const BandBitmap* mask = band.BitmapOf(images[i]);
      if (!mask) continue;
      const AREA_INFO& area = band.AreaOf(*printed);
      masks.planes[i] = band.SampleAt(*mask, area.band_rect.left, area.clip_rect.top);
      masks.bitmaps[i] = {&masks.planes[i], mask->bytes_for_next_line, mask->area_info_index};
    }
  }
}

// Lines that the host halftoned itself, at the rows' resolution.
Result HalftoneStage::CopyHalftoned(const HTIF_DO_PARAM& share, size_t conversion,
                                    HTIF_DO_OUTPUT& rows) const {
  const IMAGE_INFO& image = ImageOf(conversion);
  const CodeList& codes = page_->conversion_codes[conversion];
  PlaneRange range;
  range.source = {share.inputData, static_cast<size_t>(share.inputChNum)};
  range.source_inks = {image.p_data_ch_code, static_cast<size_t>(image.data_ch_num)};
  range.source_offset = share.xOffset;
  range.source_pitch = share.bpl;
  range.destination = rows.outputData;
  range.inks = codes.list();
  range.pitch = conversions_[conversion].row_bytes;
  range.plane_stride = range.pitch * band_rows_;
  range.rect = {share.clipRect.left, 0, share.clipRect.right, share.height};
  if (Result r = PlaneRangeCopier(bits_).Copy(range)) return r;

  rows.outputLineNum = share.height;
  rows.outputHeadNum = 1;
  rows.outputLineSize = codes.count * range.pitch;
  rows.vPos = share.yOffset;
  rows.inkNum = codes.count;
  std::copy(codes.codes.begin(), codes.codes.end(), rows.inkCode);
  rows.inkOffset = range.plane_stride;
  return 0;
}

// Behind those that are done.
HTIF_DO_OUTPUT HalftoneStage::NextRows(size_t conversion, size_t layer, const ShareRows& share) {
  Conversion& buffer = conversions_[conversion];
  const int64_t row = share.first_row + share.layers[layer][conversion].outputLineNum;
  HTIF_DO_OUTPUT rows{};
  rows.outputData = buffer.rows.data() + layer * buffer.layer_bytes + row * buffer.row_bytes;
  rows.bufferHeight = band_rows_;
  return rows;
}

Result HalftoneStage::AddRows(size_t conversion, const HTIF_DO_OUTPUT& rows, int32_t first_row,
                              HTIF_DO_OUTPUT& done) {
  if (rows.outputLineNum <= 0) return 0;
  if (rows.inkNum <= 0) return LogFailure(trace_, QXHR_ERR_INTERNAL, "Internal Error: output ink num = 0\n");
  if (rows.inkNum > kMaxCodes || rows.outputLineSize != rows.inkNum * conversions_[conversion].row_bytes ||
      rows.outputLineNum > band_rows_ - first_row - done.outputLineNum)
    return QXHR_ERR_INTERNAL;
  if (done.outputLineNum == 0) {
    done = rows;
  } else {
    done.outputLineNum += rows.outputLineNum;
  }
  return 0;
}

// --- the shares' rows together

void HalftoneStage::GatherGroups(const ShareRows& share) {
  const int64_t plane_bytes = int64_t{band_rows_} * conversions_[0].row_bytes;
  const int64_t group_bytes = plane_bytes * static_cast<int64_t>(inks().size());
  uint8_t* rows = group_rows_.data() + int64_t{share.first_row} * conversions_[0].row_bytes;
  for (const ConversionRows& layer : share.layers) {
    for (int32_t group = group_count_ - 1; group >= 0; --group) {  // as the band's records name them
      GatherGroup(*page_, static_cast<size_t>(group), layer, {rows, plane_bytes});
      rows += group_bytes;
    }
  }
}

void HalftoneStage::PublishRows(std::span<const ShareRows> shares) {
  const auto first =
      std::ranges::find_if(shares, [](const ShareRows& s) { return s.Lines().outputLineNum > 0; });
  if (first == shares.end()) return;
  const HTIF_DO_OUTPUT& lines = first->Lines();
  rows_.first_line = lines.vPos;
  for (const ShareRows& share : shares) rows_.line_count += share.Lines().outputLineNum;

  const auto publish = [&](HTIF_DO_OUTPUT& record, uint8_t* data) {
    record.outputData = data;
    record.outputLineNum = rows_.line_count;
    record.vPos = rows_.first_line;
  };
  uint8_t* group_rows = group_rows_.data();
  const size_t group_bytes =
      group_rows_.size() / (layer_count_ * static_cast<size_t>(std::max(group_count_, 1)));
  for (size_t layer = 0; layer < layer_count_; ++layer) {
    BandGroupEntry& entry = rows_.entries[layer];
    for (size_t c = 0; c < entry.conversions.size(); ++c) {
      entry.conversions[c] = first->layers[layer][c];
      publish(entry.conversions[c], conversions_[c].rows.data() + layer * conversions_[c].layer_bytes);
    }
    for (HTIF_DO_OUTPUT& record : entry.groups) {
      record = lines;
      publish(record, group_rows);
      group_rows += group_bytes;
      record.inkNum = static_cast<int32_t>(inks().size());
      record.outputLineSize = record.inkNum * conversions_[0].row_bytes;
      std::copy(inks().begin(), inks().end(), record.inkCode);
    }
  }
}

}  // namespace qxhr
