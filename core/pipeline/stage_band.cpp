// How the halftone stage takes one band: as shares of its lines, one a thread.
#include <algorithm>
#include <functional>

#include "core/output/failure.h"
#include "core/output/plane_copier.h"
#include "core/pipeline/halftone_stage.h"

namespace qxhr {
namespace {

constexpr int64_t kFewestSharedRows = 16;  // below, threads cost more than they bring

}  // namespace

Result HalftoneStage::Halftone(const BandRecords& band) {
  rows_.Clear();
  const QxhrRect& rect = band.printed().band_rect;
  const QxhrRect& clip = band.printed().clip_rect;
  const int64_t resolution = page_->extent().res_y;
  int64_t rows = rect.bottom - rect.top;
  if (!ink_amounts_) rows = (rows * resolution_y_ + resolution - 1) / resolution;
  if (Result r = MakeRoom(rows)) return r;
  PlaceMasks(band);

  KeptRows kept;
  if (Result r = FindKeptRows(kept)) return r;
  const LineShares shares({clip.bottom - clip.top, Percent(), process_rows_,
                           rows < kFewestSharedRows ? 1 : thread_count_, kept.thread, kept.count,
                           in_layers_ ? 2 : 1});
  const auto halftone = [&](int i) {
    const LineShare& lines = shares[static_cast<size_t>(i)];
    return HalftoneShare(band, lines, rows_.Begin(static_cast<size_t>(i), lines.thread, lines.first_row));
  };
  const Result result = workers_.Run(static_cast<int>(shares.size()), std::ref(halftone));
  if (result) return LogFailure(trace_, result | kFromHalftone, "Halftone process error\n");
  page_bottom_ = std::max(page_bottom_, rect.bottom);
  rows_.Publish(shares.size());
  return 0;
}

Result HalftoneStage::Flush() {
  rows_.Clear();
  KeptRows kept;
  if (Result r = FindKeptRows(kept)) return r;
  if (kept.count == 0) return 0;
  if (Result r = MakeRoom(kept.count)) return r;

  ShareRows& share = rows_.Begin(0, kept.thread, 0);
  for (size_t c = 0; c < Conversions().size(); ++c)
    if (Result r = FlushLines(c, share)) return r | kFromHalftone;
  rows_.GatherGroups(share);
  rows_.Publish(1);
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

// For a band that gives `rows` rows.
Result HalftoneStage::MakeRoom(int64_t rows) {
  rows = (rows + process_rows_ - 1) / process_rows_ * process_rows_;
  if (rows > INT32_MAX) return LogFailure(trace_, QXHR_ERR_MEMORY, "new fail(Alloc Halftone Buffer)\n");

  const int32_t height = static_cast<int32_t>(rows);
  const auto get_size = ink_amounts_ ? module_->GetInkBufferSize : module_->GetOutputBufferSize;
  std::vector<uint32_t> bytes;  // of each conversion
  for (size_t c = 0; c < Conversions().size(); ++c)
    if (Result r = get_size(conversions_[c].threads[0].dots(), &bytes.emplace_back(), height,
                            page_->conversions[c].out_ink_num))
      return LogFailure(trace_, r, "fail GetBufferSize()\n");
  // The size for ink amounts has room behind the rows, which stand side by side all the same.
  const int32_t row_bytes =
      ink_amounts_ ? page_->extent().width
                   : static_cast<int32_t>(bytes[0] / rows / std::max(page_->conversions[0].out_ink_num, 1));
  return rows_.Resize(height, row_bytes, bytes);
}

// --- one share, on a worker thread

Result HalftoneStage::HalftoneShare(const BandRecords& band, const LineShare& lines, ShareRows& share) {
  for (size_t c = 0; c < Conversions().size(); ++c) {
    HTIF_DO_PARAM record = DescribeShare(band, c, lines);
    const bool is_halftoned = ImageOf(c).data_type == QXHR_DATA_HALFTONED;
    const auto copy = [&](HTIF_DO_OUTPUT& rows) { return CopyHalftoned(record, c, rows); };
    if (Result r = is_halftoned ? rows_.Collect(c, 0, share, copy) : HalftoneLines(c, record, share))
      return r;
  }
  rows_.GatherGroups(share);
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
    if (image.p_data_ch_code[c] == QXHR_CH_OBJECT_TYPES) set_intent(lines.inputData[c], *bitmap);
  }
  for (int32_t i = page_->image_count - 1; i >= 0; --i) {
    const BandBitmap* source = band.BitmapOf(i);
    if (source && HasObjectTypes(images_[static_cast<size_t>(i)]))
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
  range.pitch = rows_.row_bytes();
  range.plane_stride = range.pitch * rows.bufferHeight;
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

}  // namespace qxhr
