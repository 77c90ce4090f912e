// Prints a HalftoneHost's page in layers, the way the core does: one module object makes ink amounts of the
// host's lines, two at a time, and one object a layer halftones them.
#pragma once

#include <utility>

#include "halftone/module/halftone_host.h"

namespace qxhr {

// Use it in the order OpenPage, Halftone for each band, Halftone once more with `flush`,
// ClosePage; Print does all of it. The conversion hands out pairs of lines, and each pair goes
// through all layers before the next is made, so one buffer of amounts is enough.
class LayeredHost {
 public:
  struct Layer {
    // Owned, and ended by the destructor. During Halftone it changes places with the host's
    // handle.
    void* handle = nullptr;
    InkPage page;
  };

  // The page is `host`'s; its own module object stays unused.
  LayeredHost(HalftoneHost& host, int32_t layer_count)
      : layers(static_cast<size_t>(layer_count)), host_(host) {
    // The layers' image is of ink planes, and the module refuses such an image without this
    // parameter. A value set by the host is kept.
    if (!host.params().Int(kParamInputTypeInks)) host.Set(kParamInputTypeInks, 104);
  }
  ~LayeredHost() {
    HTIF_Terminate(conversion);
    for (Layer& layer : layers) HTIF_Terminate(layer.handle);
  }
  LayeredHost(const LayeredHost&) = delete;
  LayeredHost& operator=(const LayeredHost&) = delete;

  // Answers the first failing result of an initialisation. Objects opened until then stay with
  // their handles for the destructor.
  uint32_t OpenPage() {
    HTIF_INIT_PARAM init = host_.init;
    init.stacked_mode = init.halftone_engine_enable = 1;
    init.ht_mode = kHtModeConversionInks;
    init.layer_level = init.layer_level_min = static_cast<int32_t>(layers.size());
    if (const uint32_t r = HTIF_Initialize(&conversion, &init)) return r;

    // The layers' image has the inks of the planes; object types stay beside them.
    codes_ = host_.params().Ints(kParamHalftoneInInksetAll);
    if (codes_.empty()) codes_ = host_.params().Ints(kParamSourceInksetAll);
    // Negative codes stand for inks without a plane.
    std::erase_if(codes_, [](int32_t code) { return code < 0; });
    // Counted before object types join the list, so it is the number of ink planes only.
    ink_count = static_cast<int32_t>(codes_.size());
    std::vector<IMAGE_INFO> images(host_.init.p_image_info,
                                   host_.init.p_image_info + host_.init.ht_image_info_num);
    IMAGE_INFO& image = images[static_cast<size_t>(host_.conversion.image_index)];
    // Reads the image's old codes, so it has to run before the image is pointed at codes_.
    for (int32_t i = 0; i < image.data_ch_num; ++i)
      if (image.p_data_ch_code[i] == 3) codes_.push_back(3);
    image.data_type = QXHR_DATA_INKS;
    image.data_ch_num = static_cast<int32_t>(codes_.size());
    // Points into a member vector, which must not grow after this.
    image.p_data_ch_code = codes_.data();
    image.bytes_for_next_pixel = 1;
    init.p_image_info = images.data();
    init.ht_mode = kHtModeHalftone;
    // Raised after each layer, so the layers get levels 0, 1, 2 and so on.
    init.layer_level = 0;
    const int32_t width = host_.output_width();
    for (Layer& layer : layers) {
      if (const uint32_t r = HTIF_Initialize(&layer.handle, &init)) return r;
      Must(HTIF_StartPage(layer.handle, nullptr) == 0 && HTIF_SetVPosition(layer.handle, 0) == 0);
      layer.page = {width, std::vector<std::vector<uint8_t>>(host_.inks.size())};
      ++init.layer_level;
    }
    Must(HTIF_StartPage(conversion, nullptr) == 0 && HTIF_SetVPosition(conversion, 0) == 0);
    // Comes last, since the sizes are asked of the opened objects.
    LendBuffers();
    return 0;
  }

  // The band's record for a conversion.
  HTIF_DO_PARAM Lines(const HTIF_DO_PARAM& band) {
    HTIF_DO_PARAM record = band;
    // From percent to a whole factor of at least 1: 250 becomes 2 and 50 becomes 1.
    record.yExpand = std::max(band.yExpand / 100, 1);
    Lend(record, input_);
    return record;
  }

  // All pairs that the band completes, or with `flush` the line that waits. `take` halftones a pair. Answers
  // the conversion's result.
  template <class Take>
  uint32_t ForEachPair(const HTIF_DO_PARAM& band, bool flush, Take&& take) {
    // Kept as a member because the conversion updates the record between calls: the loop reads its
    // clipRect and keptLines again.
    lines = Lines(band);
    lines.stackedFlag = flush;
    if (flush) lines.bpl = 0;
    QxhrRect clip = lines.clipRect;
    // The first pair may begin with a line left from the band before, so its clip has to span
    // both: 0 to 50 and 20 to 80 give 0 to 80. Later pairs use the record's own clip.
    if (waits_) {
      clip.left = std::min(clip.left, last_clip_.left);
      clip.right = std::max(clip.right, last_clip_.right);
    }
    const int32_t width = host_.image.image_size_x;
    for (;; clip = lines.clipRect) {
      HTIF_DO_OUTPUT output{};
      output.outputData = amounts.data();
      output.bufferHeight = 2;
      const uint32_t r = (flush ? HTIF_RemaindStacked : HTIF_DoConvertColor)(conversion, &lines, &output);
      if (r) return r;
      // No lines means that the band is used up, or that too little is left for a pair.
      if (output.outputLineNum == 0) break;
      Must(output.inkNum == ink_count && output.inkOffset == 2 * width);
      HTIF_DO_PARAM pair = lines;
      // The layers get an input buffer of their own, so they don't overwrite the one that the
      // conversion still works with.
      Lend(pair, layer_input_);
      pair.inputChNum = ink_count;
      pair.bpl = width;
      pair.yExpand = 1;
      // Rows come from the output, not from the band: a vPos of 6 with two lines gives 6 to 8.
      pair.clipRect = {clip.left, output.vPos, clip.right, output.vPos + output.outputLineNum};
      // Line pointers go line by line, while the amounts lie ink by ink: the second line of the
      // second ink starts at 3 * width.
      for (int32_t line = 0; line < 2; ++line)
        for (int32_t ink = 0; ink < ink_count; ++ink)
          pair.inputLines[line * ink_count + ink] = amounts.data() + (2 * ink + line) * width;
      take(pair);
    }
    // Remembered for the next call, where the waiting line widens the clip.
    waits_ = lines.keptLines > 0;
    last_clip_ = lines.clipRect;
    return 0;
  }
  void Halftone(const HTIF_DO_PARAM& band, bool flush = false) {
    Must(ForEachPair(band, flush, [&](HTIF_DO_PARAM& pair) {
           for (Layer& layer : layers) {
             // The host halftones with its current handle and page, so lending it a layer's makes
             // the same code serve every layer. Both are swapped back before the result is
             // checked.
             std::swap(host_.handle, layer.handle);
             std::swap(host_.page, layer.page);
             const int32_t made = host_.Halftone(pair);
             std::swap(host_.handle, layer.handle);
             std::swap(host_.page, layer.page);
             Must(made == pair.keptLines);
           }
         }) == 0);
  }
  void ClosePage() {
    Must(HTIF_EndPage(conversion) == 0);
    for (Layer& layer : layers) Must(HTIF_EndPage(layer.handle) == 0);
  }

  // The whole image in bands that end at these lines.
  void Print(const std::vector<uint8_t>& pixels, const std::vector<int32_t>& ends) {
    Must(OpenPage() == 0);
    int32_t top = 0;
    HTIF_DO_PARAM band{};
    // The ends have to rise: 3, 8 gives the bands 0 to 3 and 3 to 8.
    for (const int32_t bottom : ends) {
      const std::vector<uint8_t> own = pixels;  // gone after the band
      band = host_.Band(own, top, bottom);
      Halftone(band);
      top = bottom;
    }
    // The last band's record serves again, though its pixels are gone; the flush sets its line
    // length to 0.
    Halftone(band, true);
    ClosePage();
  }

  void* conversion = nullptr;
  HTIF_DO_PARAM lines{};  // the last record that it got
  std::vector<Layer> layers;
  int32_t ink_count = 0;         // of the planes
  std::vector<uint8_t> amounts;  // of the last pair: two lines of the first ink, of the second, ...

 private:
  static void Size(std::vector<uint8_t>& buffer, uint32_t (*get_size)(void*, uint32_t*, uint32_t),
                   void* handle, uint32_t times = 1) {
    uint32_t size = 0;
    Must(get_size(handle, &size, 2) == 0);
    // The filling isn't 0, so bytes that were never written don't look like empty amounts.
    buffer.assign(size * times, 0xAA);
  }
  void LendBuffers() {
    waits_ = false;
    uint32_t planes = static_cast<uint32_t>(host_.init.color_conv_ch_info_num + host_.init.switch_image_max);
    Size(input_, HTIF_GetInputBufferSize, conversion);
    Size(object_types_, HTIF_GetIntentBufferSize, conversion);
    Size(marks_, HTIF_GetCCCBufferSize, conversion, planes);
    // Asks the first layer for all of them, so there has to be at least one.
    Size(layer_input_, HTIF_GetInputBufferSize, layers[0].handle);
    uint32_t size = 0;
    Must(HTIF_GetInkBufferSize(conversion, &size, 2, ink_count) == 0);
    amounts.assign(size, 0xAA);
  }
  // Object types and marks share one buffer each between conversion and layers; only the input
  // buffer differs by caller.
  void Lend(HTIF_DO_PARAM& band, std::vector<uint8_t>& input) {
    band.inputBuffer = input.data();
    band.inputBufferSize = static_cast<int32_t>(input.size());
    band.intentBuffer = object_types_.data();
    band.intentBufferSize = static_cast<int32_t>(object_types_.size());
    band.cccBuffer = marks_.data();
    band.cccBufferSize = static_cast<int32_t>(marks_.size());
  }

  // Borrowed, so the host has to outlive this object.
  HalftoneHost& host_;
  std::vector<int32_t> codes_;
  std::vector<uint8_t> input_, object_types_, marks_, layer_input_;
  bool waits_ = false;
  QxhrRect last_clip_{};
};

}  // namespace qxhr
