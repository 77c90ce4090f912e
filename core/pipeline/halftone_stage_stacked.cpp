/*
 * Makes layered rows in two steps: a conversion instance turns the host's lines into ink amounts,
 * two lines at a time, and one instance for each layer makes dots of those same amounts. StartPage
 * sizes the buffers for this, a lane for each conversion and thread and one buffer of amounts for
 * each thread. HalftoneLines and FlushLines both run through HalftonePairs, which hands each pair
 * to HalftoneLayers. A lane also keeps the record of its last share, because an odd line may wait
 * in the module for the next share or the flush.
 */
#include "core/pipeline/halftone_stage_stacked.h"

#include <algorithm>
#include <string>

#include "common/file_io.h"
#include "core/output/failure.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

constexpr int32_t kMostLayers = 17;
constexpr int32_t kPair = 2;                  // lines that the module takes together
constexpr uint32_t kHalfExpansion = 0x20001;  // no factor: one output pixel for two

}  // namespace

// --- page start

Result HalftoneStageStacked::StartPage(HSCtrl& page, const PaperPlace& top) {
  const int32_t layers = store_.IntOr(kParamStackedLayerCount, 0);
  // Runs before the base class takes over the page, so it must use its argument and not page_,
  // which may still be the last page.
  if (Result r = CheckPage(page, layers)) return r;
  // The conversion instance was told the old number and there is one instance for each layer, so a
  // new number needs new instances. They end while the list still has all their handles.
  if (static_cast<size_t>(layers) != layer_count_)
    if (Result r = EndInstances()) return r | kFromHalftone;
  layer_count_ = static_cast<size_t>(layers);
  // True if the width isn't scaled by a whole number: 600 dpi from 400 leaves 200, from 300
  // nothing.
  resamples_ = store_.IntOr(kParamHalftoneResX, 0) % page.extent().res_x != 0;
  if (Result r = HalftoneStage::StartPage(page, top)) return r;
  return LendBuffers();
}

Result HalftoneStageStacked::CheckPage(const HSCtrl& page, int32_t layers) const {
  const auto refuse = [&](const std::string& text) {
    return LogFailure(trace_, QXHR_ERR_PARAM_OUTRANGE, text);
  };
  if (layers < 1 || layers > kMostLayers)
    return refuse(MessageText("%d layers: a page has 1 to %d\n", layers, kMostLayers));
  if (!halftones_) return 0;  // any resolution will do
  const int32_t res_x = store_.IntOr(kParamHalftoneResX, 0), res_y = store_.IntOr(kParamHalftoneResY, 0);
  const PageExtent extent = page.extent();
  // Rows need a whole multiple of the lines, while across the page it is enough that dots aren't
  // coarser than pixels. So 600 dpi from 400 passes for the width and is refused for the height.
  if (res_y % extent.res_y != 0)
    return refuse(
        MessageText("In layers, rows of %d dpi can't be made of lines of %d dpi\n", res_y, extent.res_y));
  if (extent.res_x > res_x)
    return refuse(
        MessageText("In layers, dots of %d dpi can't be made of pixels of %d dpi\n", res_x, extent.res_x));
  return 0;
}

// The conversion's image is the host's; the layers' image has the ink amounts that come out of it.
Result HalftoneStageStacked::Initialize(Instances& instances, HTIF_INIT_PARAM init) {
  init.stacked_mode = init.halftone_engine_enable = 1;
  init.ht_mode = kHtModeConversionInks;
  // The conversion instance gets the number of layers here; the layer instances below get their
  // own index.
  init.layer_level = init.layer_level_min = static_cast<int32_t>(layer_count_);
  if (Result r = module_->Initialize(&instances.conversion.handle, &init)) return r;

  // A copy, since images_ must go on describing the host's image for the conversion. It and the
  // codes live only until this method returns.
  std::array<IMAGE_INFO, kMaxImages> images = images_;
  IMAGE_INFO& image = images[static_cast<size_t>(init.p_conv_info[init.ht_conv_index].image_index)];
  std::vector<int32_t> codes(page_->ht_in_inks.list().begin(), page_->ht_in_inks.list().end());
  // An image that is halftoned already keeps its description.
  if (image.data_type != QXHR_DATA_HALFTONED) {
    const std::span<const int32_t> channels(image.p_data_ch_code, static_cast<size_t>(image.data_ch_num));
    // The object types travel beside the inks, so 4 inks then make 5 channels. This comes before
    // the codes' address is taken, because push_back may move them.
    if (Contains(channels, QXHR_CH_OBJECT_TYPES)) codes.push_back(QXHR_CH_OBJECT_TYPES);
    image.data_type = QXHR_DATA_INKS;
    image.data_ch_num = static_cast<int32_t>(codes.size());
    image.p_data_ch_code = codes.data();
    image.bytes_for_next_pixel = 1;
  }
  init.p_image_info = images.data();
  init.ht_mode = kHtModeHalftone;
  init.layer_level = 0;
  // Shrinking the list would lose live handles, which is why StartPage and SetHalftoning end the
  // instances first. With halftoning off there are no layers and dots() falls back to the
  // conversion.
  instances.layers.resize(halftones_ ? layer_count_ : 0);
  for (Instance& layer : instances.layers) {
    if (Result r = module_->Initialize(&layer.handle, &init)) return r;
    // Level and subtype rise together: three layers from subtype 5 get 0 and 5, 1 and 6, 2 and 7.
    ++init.layer_level;
    ++init.cmm_subtype_proper;
  }
  return 0;
}

Result HalftoneStageStacked::LendBuffers() {
  const int32_t inks = page_->ht_in_inks.count;
  for (size_t t = 0; t < InstanceThreads(); ++t) {
    // One buffer serves all conversions of a thread, so it grows to the largest need: 8000 and
    // 12000 bytes give 12000.
    amounts_[t].clear();
    for (size_t c = 0; c < Conversions().size(); ++c) {
      const Instances& instances = conversions_[c].threads[t];
      if (Result r = SizeLane(lanes_[c][t], instances)) return r;
      uint32_t size = 0;
      if (Result r = module_->GetInkBufferSize(instances.conversion.handle, &size, kPair, inks))
        return LogFailure(trace_, r | kFromHalftone, "HT Getfunc wrong\n");
      // HandOver computes addresses up to this size, whatever the module reports. Two lines of 4
      // inks and 5000 pixels need 40000 bytes.
      if (size < int64_t{kPair} * inks * ImageOf(c).image_size_x) return QXHR_ERR_INTERNAL;
      if (size > amounts_[t].size()) amounts_[t].resize(size);
    }
  }
  return 0;
}

Result HalftoneStageStacked::SizeLane(Lane& lane, const Instances& instances) {
  const auto fail = [&](Result r) { return LogFailure(trace_, r | kFromHalftone, "HT Getfunc wrong\n"); };
  void* conversion = instances.conversion.handle;
  uint32_t expansion = 1, layer_expansion = 1;
  if (Result r = module_->GetInputBufferExpansion(conversion, &expansion)) return fail(r);
  if (Result r = module_->GetInputBufferExpansion(instances.dots(), &layer_expansion)) return fail(r);

  // The first three buffers go to the conversion instance, the last to the layers, whose expansion
  // may differ.
  const struct {
    const char* name;
    std::vector<uint8_t>& buffer;
    decltype(HalftoneFunctions::GetInputBufferSize) get_size;
    void* instance;
    uint64_t times;
  } kBuffers[] = {
      {"input", lane.input, module_->GetInputBufferSize, conversion, expansion},
      {"intent", lane.object_types, module_->GetIntentBufferSize, conversion, expansion},
      {"CCC", lane.channels, module_->GetCCCBufferSize, conversion, ChannelPlanes()},
      {"input", lane.layer_input, module_->GetInputBufferSize, instances.dots(), layer_expansion},
  };
  for (const auto& row : kBuffers) {
    uint32_t size = 0;
    if (Result r = row.get_size(row.instance, &size, kPair)) return fail(r);
    // The special value would multiply by 131073 if taken as a number, so it counts as 1. The
    // product is made in 64 bits and then held to INT32_MAX, because the records carry sizes as
    // int32_t.
    const uint64_t bytes = size * (row.times == kHalfExpansion ? 1 : row.times);
    if (bytes > INT32_MAX)
      return LogFailure(trace_, QXHR_ERR_MEMORY, MessageText("StartPage: %s memory alloc error\n", row.name));
    row.buffer.assign(static_cast<size_t>(bytes), 0);
  }

  // Forgets the last page's record, or its waiting line would be counted into this page's first
  // pair.
  lane.lines = {};
  return 0;
}

// --- bands

void HalftoneStageStacked::Lane::Lend(HTIF_DO_PARAM& band) {
  // The addresses are lent anew for each share, as SizeLane may have moved the buffers at a page
  // start.
  band.inputBuffer = input.data();
  band.inputBufferSize = static_cast<int32_t>(input.size());
  band.intentBuffer = object_types.data();
  band.intentBufferSize = static_cast<int32_t>(object_types.size());
  band.cccBuffer = channels.data();
  band.cccBufferSize = static_cast<int32_t>(channels.size());
}

Result HalftoneStageStacked::HalftoneLines(size_t conversion, HTIF_DO_PARAM& lines, ShareRows& share) {
  if (lines.bpl == 0) return 0;  // of an image that the band doesn't have
  // A yExpand of 200 becomes 2. The division would cut 150 to 1, but CheckPage refuses rows that
  // aren't a whole multiple of the lines. It changes the caller's record, so it may happen only
  // once for a share.
  lines.yExpand /= 100;          // a factor in the layered module
  return HalftonePairs(module_->DoConvertColor, conversion, lines, share);
}

// Of the last share, which no line is left of but the one that waits.
Result HalftoneStageStacked::FlushLines(size_t conversion, ShareRows& share) {
  // The kept record went through HalftoneLines, so its yExpand is a factor already and isn't
  // divided again.
  HTIF_DO_PARAM lines = LaneOf(conversion, share).lines;
  if (lines.keptLines <= 0) return 0;
  lines.bpl = 0;
  lines.stackedFlag = 1;
  return HalftonePairs(module_->RemaindStacked, conversion, lines, share);
}

// The conversion gives two lines at a time, until none is left or an odd one waits in it.
Result HalftoneStageStacked::HalftonePairs(Convert convert, size_t conversion, HTIF_DO_PARAM& lines,
                                           ShareRows& share) {
  Lane& lane = LaneOf(conversion, share);
  lane.Lend(lines);
  // The first pair may hold a line of the last share, with another clip.
  QxhrRect first = lane.lines.keptLines > 0 ? lane.lines.clipRect : lines.clipRect;
  // From the second pair on, both lines belong to this share and have its clip.
  for (;; first = lines.clipRect) {
    HTIF_DO_OUTPUT amounts{};
    amounts.outputData = amounts_[static_cast<size_t>(share.thread)].data();
    amounts.bufferHeight = kPair;
    if (Result r = convert(InstancesOf(conversion, share).conversion.handle, &lines, &amounts)) return r;
    if (amounts.outputLineNum <= 0) break;
    const auto halftone = [&](const QxhrRect& clip, int32_t line, int32_t count) {
      HTIF_DO_PARAM input = HandOver(lines, amounts, conversion, line);
      input.keptLines = count;
      // Top and bottom are the lines' own: at vPos 10, the second line alone gets 11 to 12.
      input.clipRect = {clip.left, amounts.vPos + line, clip.right, amounts.vPos + line + count};
      return HalftoneLayers(conversion, input, share);
    };
    const QxhrRect& last = lines.clipRect;
    if (resamples_ && (first.left != last.left || first.right != last.right)) {
      // Dots that lie across a clip's edge have their colour from within it: each line keeps its own clip.
      if (Result r = halftone(first, 0, 1)) return r;
      if (Result r = halftone(last, 1, 1)) return r;
    } else {
      // Without resampling one call does for both lines, with a clip wide enough for each: 0 to
      // 100 and 50 to 200 give 0 to 200.
      const QxhrRect both{std::min(first.left, last.left), 0, std::max(first.right, last.right), 0};
      if (Result r = halftone(both, 0, amounts.outputLineNum)) return r;
    }
  }
  // Keeps the clip and the number of waiting lines for the next share or the flush.
  lane.lines = lines;
  return 0;
}

Result HalftoneStageStacked::HalftoneLayers(size_t conversion, HTIF_DO_PARAM& input, ShareRows& share) {
  // The layers of a lane run one after the other, so they can share this buffer. It replaces the
  // conversion's input buffer that the record still named.
  std::vector<uint8_t>& buffer = LaneOf(conversion, share).layer_input;
  input.inputBuffer = buffer.data();
  input.inputBufferSize = static_cast<int32_t>(buffer.size());
  for (size_t layer = 0; layer < layer_count_; ++layer) {
    if (!Prints(layer, conversion)) continue;
    void* instance = InstancesOf(conversion, share).layers[layer].handle;
    if (Result r = rows_.Collect(conversion, layer, share, [&](HTIF_DO_OUTPUT& rows) {
          return module_->DoHalftone(instance, &input, &rows);
        }))
      return r;
  }
  return 0;
}

// The ink amounts of two lines, or of the second alone, as the layers' input: they read it where it lies.
HTIF_DO_PARAM HalftoneStageStacked::HandOver(const HTIF_DO_PARAM& lines, const HTIF_DO_OUTPUT& amounts,
                                             size_t conversion, int32_t first) const {
  const int32_t inks = page_->ht_in_inks.count, width = ImageOf(conversion).image_size_x;
  HTIF_DO_PARAM pair = lines;
  pair.inputChNum = inks;
  // The amounts have one byte for each pixel, so a line is as long as the image is wide.
  pair.bpl = width;
  pair.yExpand = 1;
  // With `first` at 1 the loop runs once and puts the second line in the first place, where the
  // layers look for it.
  for (int32_t from = first, line = 0; from < kPair; ++from, ++line) {
    // The amounts lie ink by ink with two lines each: the second line of ink 1 at width 5000
    // begins at (2 * 1 + 1) * 5000 = 15000. Only addresses are passed, so the layers must be done
    // before the next conversion call overwrites the amounts.
    for (int32_t ink = 0; ink < inks; ++ink)
      pair.inputLines[line * inks + ink] = amounts.outputData + int64_t{kPair * ink + from} * width;
    pair.intentLines[line] = lines.intentLines[from];
    for (size_t plane = 0; plane < ChannelPlanes(); ++plane)
      pair.cccLines[kPair * plane + static_cast<size_t>(line)] =
          lines.cccLines[kPair * plane + static_cast<size_t>(from)];
  }
  return pair;
}

// On pages made of single inks the images take turns. Layers go by the images' numbers, masks included.
bool HalftoneStageStacked::Prints(size_t layer, size_t conversion) const {
  const auto images = std::span(images_).first(static_cast<size_t>(page_->image_count));
  const auto picture = std::ranges::find_if(images, IsPicture);
  // The first picture decides for the whole page; if there is none, the first image does.
  const int32_t type = (picture == images.end() ? images.begin() : picture)->data_type;
  const bool take_turns = layer_count_ > 1 && (type == QXHR_DATA_INKS || type == QXHR_DATA_MONO);
  const auto image = static_cast<size_t>(page_->conversions[conversion].image_index);
  // With 4 layers, image 0 prints in layers 0 and 2 and image 1 in layers 1 and 3. A single layer
  // takes all images.
  return !take_turns || layer % 2 == image % 2;
}

}  // namespace qxhr
