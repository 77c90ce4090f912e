// Stand-in for the halftone module; stand_in.h says what it does.
#include <cmath>

#include "common/param_reader.h"
#include "qxhr/htif.h"
#include "tests/support/stand_in_log.h"

namespace qxhr {
namespace {

constexpr int kPair = 2;  // lines that are processed together

// Lines pass through lines_: Gather or TakeConverted fills it, Emit writes it out, moves position_
// past it and empties it. lines_[0] belongs to output line position_, so the two must change
// together. Gather stops at a pair, so a taller band takes several calls.
class Halftone {
 public:
  // Also runs on a live object, when HTIF_Initialize gets an existing handle: kept lines are
  // dropped, but position_ stays as it was.
  void Initialize(const HTIF_INIT_PARAM& init) {
    lines_.clear();
    const ParamReader params(init.m_getValueParam, init.m_getValueFunc);
    const CONV_INFO& conversion = init.p_conv_info[init.ht_conv_index];
    image_ = init.p_image_info[conversion.image_index];
    inks_.assign(conversion.p_out_ink_code, conversion.p_out_ink_code + conversion.out_ink_num);
    order_.resize(std::max<size_t>(params.Get(kParamHalftoneOutInksetAll).count, inks_.size()));
    for (size_t i = 0; i < order_.size(); ++i) order_[i] = static_cast<uint8_t>(i);
    stacked_ = init.stacked_mode == 1;
    const bool amounts = init.ht_mode == kHtModeInkAmounts || init.ht_mode == kHtModeConversionInks;
    // Conversion for layers puts out the planes that the parameter lists; Emit leaves those blank
    // that this conversion has no ink for.
    planes_ = stacked_ && amounts ? params.Ints(kParamHalftoneInInksetAll) : inks_;
    image_inks_.assign(image_.p_data_ch_code, image_.p_data_ch_code + image_.data_ch_num);
    // Level 0 starts at 128, level 2 at 192. At level 4 it is 256, more than a byte holds, so no
    // dot is set.
    least_ = stacked_ && !amounts ? 128 + 32 * init.layer_level : 128;
    bits_ = amounts ? 8 : params.IntOr(kParamHalftoneBitsPerColor, 1);
    const int64_t resolution =
        amounts ? image_.image_res_x : params.IntOr(kParamHalftoneResX, image_.image_res_x);
    // Rounds up, so a partial column gets a sample: 101 columns at 600 dpi make 51 at 300.
    width_ = static_cast<int32_t>((image_.image_size_x * resolution + image_.image_res_x - 1) /
                                  image_.image_res_x);
  }

  // Without layers, each call writes what it gathered, even a single line. With layers, an odd
  // line waits for its partner unless stackedFlag asks for it now. keptLines is set before Emit
  // empties lines_, so it still tells how many lines were written; DoHalftone reads that field
  // when it prints a layer.
  uint32_t ConvertColor(HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) {
    output->outputLineNum = output->outputLineSize = 0;
    Gather(*band);
    band->keptLines = kept();
    const bool ready = !stacked_ || kept() == kPair || band->stackedFlag;
    return ready ? Emit(output, 8, stacked_ ? kPair : output->bufferHeight) : 0;
  }

  uint32_t DoHalftone(HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) {
    output->outputLineNum = output->outputLineSize = 0;
    if (band->bpl == 0) return 0;
    // When the next band is too far away, the kept line goes out alone and this call takes nothing
    // from the band. With position_ 10 at 100 percent, a band from 13 does this (12 < 13), one
    // from 12 doesn't.
    if (kept() > 0 && position_ + kPair < band->clipRect.top * Expand(*band) / 100) return Flush(output);
    if (stacked_ && band->keptLines > 0) {
      TakeConverted(*band);
      return Flush(output);
    }
    Gather(*band);
    // An odd line stays in lines_ until a later band completes the pair or HTIF_RemaindNormal
    // flushes it.
    return kept() == kPair ? Flush(output) : 0;
  }

  uint32_t Flush(HTIF_DO_OUTPUT* output) { return Emit(output, bits_, output->bufferHeight); }

  int32_t kept() const { return static_cast<int32_t>(lines_.size()); }
  int32_t LineBytes() const { return (width_ * bits_ + 7) / 8; }
  int32_t image_width() const { return image_.image_size_x; }
  int32_t InkCount(int32_t wanted) const { return wanted < 1 ? static_cast<int32_t>(order_.size()) : wanted; }
  std::vector<uint8_t>& order() { return order_; }
  int32_t position_ = 0;

 private:
  using Line = std::vector<std::vector<uint8_t>>;  // amounts by ink and column

  // Percent in the normal module, a factor in the stacked one.
  int64_t Expand(const HTIF_DO_PARAM& band) const { return int64_t{band.yExpand} * (stacked_ ? 100 : 1); }

  void Gather(const HTIF_DO_PARAM& band) {
    const int64_t expand = Expand(band);
    const auto scaled = [&](int64_t line) { return static_cast<int32_t>((line * expand + 99) / 100); };
    // Never moves back, so lines already written aren't gathered again. It waits for an empty
    // lines_, since position_ names the first kept line.
    if (lines_.empty()) position_ = std::max(position_, scaled(band.clipRect.top));
    const int32_t end = std::min(scaled(band.clipRect.bottom), position_ + kPair);
    for (int32_t i = position_ + kept(); i < end; ++i) {
      const int64_t row = std::max<int64_t>(0, i * 100 / expand - band.yOffset);
      Line line(inks_.size(), std::vector<uint8_t>(static_cast<size_t>(width_)));
      for (size_t ink = 0; ink < line.size(); ++ink) ReadRow(band, row, ink, line[ink]);
      lines_.push_back(std::move(line));
    }
  }

  void ReadRow(const HTIF_DO_PARAM& band, int64_t row, size_t ink, std::vector<uint8_t>& amounts) const {
    // Inks beyond the last channel share it: four inks from three channels read 0, 1, 2 and 2. A
    // null plane, like columns outside clipRect, leaves amounts of 0.
    const int32_t channel = std::min(static_cast<int32_t>(ink), band.inputChNum - 1);
    if (channel < 0 || !band.inputData[channel]) return;
    const uint8_t* samples = band.inputData[channel] + row * band.bpl;
    const bool ink_planes = std::abs(image_.data_type) == QXHR_DATA_INKS;
    for (int32_t x = 0; x < width_; ++x) {
      const int64_t column = int64_t{x} * image_.image_size_x / width_;
      if (column < band.clipRect.left || column >= band.clipRect.right) continue;
      const uint8_t sample = samples[(column - band.xOffset) * image_.bytes_for_next_pixel];
      amounts[x] = ink_planes ? sample : static_cast<uint8_t>(255 - sample);
    }
  }

  // What a conversion left in the band's line pointers for the layers, a plane for each ink of the image.
  void TakeConverted(const HTIF_DO_PARAM& band) {
    position_ = std::max(position_, static_cast<int32_t>(band.clipRect.top * Expand(band) / 100));
    lines_.assign(static_cast<size_t>(band.keptLines), Line(inks_.size(), std::vector<uint8_t>(width_)));
    for (int32_t l = 0; l < band.keptLines; ++l) {
      for (size_t ink = 0; ink < inks_.size(); ++ink) {
        // Matched by ink code, as the image may order its planes otherwise than the conversion. An
        // ink whose plane isn't below inputChNum keeps amounts of 0.
        const auto plane =
            std::find(image_inks_.begin(), image_inks_.end(), inks_[ink]) - image_inks_.begin();
        if (plane >= band.inputChNum) continue;
        const uint8_t* samples = band.inputLines[l * band.inputChNum + plane];
        for (int32_t x = 0; x < width_; ++x)
          lines_[l][ink][x] = samples[int64_t{x} * image_.image_size_x / width_];
      }
    }
  }

  uint32_t Emit(HTIF_DO_OUTPUT* output, int bits, int32_t rows) {
    if (output->bufferHeight == 0) output->bufferHeight = kPair;
    rows = std::max(rows, kPair);
    const int32_t bytes = (width_ * bits + 7) / 8;
    output->outputLineNum = kept();
    output->outputHeadNum = 1;
    output->inkNum = static_cast<int32_t>(planes_.size());
    output->outputLineSize = bytes * output->inkNum;
    output->inkOffset = output->bufferHeight * bytes;
    output->vPos = position_;
    std::copy(planes_.begin(), planes_.end(), output->inkCode);
    const std::vector<uint8_t> blank(static_cast<size_t>(width_));
    for (size_t l = 0; l < lines_.size(); ++l) {
      for (size_t plane = 0; plane < planes_.size(); ++plane) {
        const auto ink = std::find(inks_.begin(), inks_.end(), planes_[plane]) - inks_.begin();
        const std::vector<uint8_t>& amounts = ink < std::ssize(inks_) ? lines_[l][ink] : blank;
        WriteRow(amounts, bits, output->outputData + (plane * rows + l) * bytes);
      }
    }
    position_ += kept();
    lines_.clear();
    return 0;
  }

  void WriteRow(const std::vector<uint8_t>& amounts, int bits, uint8_t* row) const {
    if (bits == 8) {
      std::copy(amounts.begin(), amounts.end(), row);
      return;
    }
    std::fill_n(row, (amounts.size() * bits + 7) / 8, uint8_t{0});
    const int dot = (1 << bits) - 1;
    for (size_t x = 0; x < amounts.size(); ++x) {
      // Packs from the high bit down: at 2 bits, sample 5 starts at bit 10, so its dot 3 is
      // shifted by 4 into byte 1, as 0x30. Below 8, bits must be 1, 2 or 4, or dots would cross
      // byte borders.
      const size_t bit = x * bits;
      if (amounts[x] >= least_) row[bit / 8] |= static_cast<uint8_t>(dot << (8 - bits - bit % 8));
    }
  }

  IMAGE_INFO image_ = {};
  std::vector<int32_t> inks_;        // of the conversion
  std::vector<int32_t> planes_;      // that come out
  std::vector<int32_t> image_inks_;  // that a layer gets
  int least_ = 128;                  // amount that gives a dot
  std::vector<uint8_t> order_;
  std::vector<Line> lines_;  // kept for the next call
  bool stacked_ = false;
  int bits_ = 1;
  int32_t width_ = 0;  // of an output line, in samples
};

// Notes the call, and stops with the test's answer or without a handle.
template <class Work>
uint32_t Call(const char* function, void* handle, Work&& work, std::array<int64_t, 4> values = {}) {
  // Noted before the handle is checked, so a call with a null handle is in the log too.
  const uint32_t answer = g_log.Note(function, handle, values);
  if (answer) return answer;
  if (!handle) return QXHR_ERR_PARAM;
  work(*static_cast<Halftone*>(handle));
  return 0;
}

// The same for a band: what it wrote is known afterwards.
template <class Work>
uint32_t Band(const char* function, void* handle, const HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output,
              Work&& work) {
  // A forced answer skips the work. The note below reads output in either case, so it can't be
  // null.
  if (handle && !g_log.AnswerOf(function)) work(*static_cast<Halftone*>(handle));
  return g_log.Note(function, handle,
                    {band ? band->yOffset : 0, band ? band->height : 0, output->outputLineNum, output->vPos});
}

}  // namespace
}  // namespace qxhr

using qxhr::Band;
using qxhr::Call;
using qxhr::g_log;
using qxhr::Halftone;

uint32_t HTIF_Initialize(void** handle, HTIF_INIT_PARAM* init) {
  // The handle is noted as it came in, null for a first call. A forced answer returns before
  // anything is created or changed.
  const uint32_t answer =
      g_log.Note("HTIF_Initialize", *handle,
                 {init->ht_conv_index, init->ht_mode, init->layer_level, init->cmm_subtype_proper});
  if (answer) return answer;
  if (!*handle) *handle = new Halftone;
  static_cast<Halftone*>(*handle)->Initialize(*init);
  return 0;
}

uint32_t HTIF_Terminate(void* handle) {
  const uint32_t answer = g_log.Note("HTIF_Terminate", handle);
  // A forced answer keeps the object, so the handle can still be terminated later.
  if (!answer) delete static_cast<Halftone*>(handle);
  return answer;
}

uint32_t HTIF_StartPage(void* handle, HTIF_SWITCH_POS*) {
  return Call("HTIF_StartPage", handle, [](Halftone&) {});
}

uint32_t HTIF_EndPage(void* handle) {
  return Call("HTIF_EndPage", handle, [](Halftone&) {});
}

uint32_t HTIF_GetInkBufferSize(void* handle, uint32_t* size, int32_t line, int32_t useInkNum) {
  // Whole pairs, at least one: 3 lines of 100 pixels for 4 inks take 4 * 100 * 4 = 1600 bytes.
  return Call("HTIF_GetInkBufferSize", handle, [&](Halftone& h) {
    *size = static_cast<uint32_t>((std::max(line, 1) + 1) / 2 * 2 * h.image_width() * h.InkCount(useInkNum));
  });
}

uint32_t HTIF_GetOutputBufferSize(void* handle, uint32_t* size, int32_t line, int32_t useInkNum) {
  return Call("HTIF_GetOutputBufferSize", handle, [&](Halftone& h) {
    *size = static_cast<uint32_t>((line < 1 ? 2 : line) * h.LineBytes() * h.InkCount(useInkNum));
  });
}

uint32_t HTIF_GetVPosition(void* handle, int32_t* vPosition) {
  return Call("HTIF_GetVPosition", handle, [&](Halftone& h) { *vPosition = h.position_; });
}

// The one way to move position_ back; bands and output only move it on.
uint32_t HTIF_SetVPosition(void* handle, int32_t vPosition) {
  return Call("HTIF_SetVPosition", handle, [&](Halftone& h) { h.position_ = vPosition; }, {vPosition});
}

uint32_t HTIF_GetUnprocessedLineNum(void* handle, uint32_t* num) {
  return Call("HTIF_GetUnprocessedLineNum", handle,
              [&](Halftone& h) { *num = static_cast<uint32_t>(h.kept()); });
}

uint32_t HTIF_DoConvertColor(void* handle, HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) {
  return Band("HTIF_DoConvertColor", handle, band, output,
              [&](Halftone& h) { h.ConvertColor(band, output); });
}

uint32_t HTIF_DoHalftone(void* handle, HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) {
  return Band("HTIF_DoHalftone", handle, band, output, [&](Halftone& h) { h.DoHalftone(band, output); });
}

uint32_t HTIF_RemaindNormal(void* handle, HTIF_DO_OUTPUT* output) {
  return Band("HTIF_RemaindNormal", handle, nullptr, output, [&](Halftone& h) { h.Flush(output); });
}

// In stacked mode a last odd line comes out only if the band's stackedFlag is set, as ConvertColor
// holds it back otherwise.
uint32_t HTIF_RemaindStacked(void* handle, HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) {
  return Band("HTIF_RemaindStacked", handle, band, output,
              [&](Halftone& h) { h.ConvertColor(band, output); });
}

uint32_t HTIF_ReInitCheck(void* handle, HTIF_INIT_PARAM*, uint32_t* need) {
  return Call("HTIF_ReInitCheck", handle, [&](Halftone&) { *need = 0; });
}

uint32_t HTIF_GetOutBufSizeInHtBuf(void* handle, uint32_t* size, uint32_t* lines) {
  return Call("HTIF_GetOutBufSizeInHtBuf", handle, [&](Halftone& h) {
    *size = static_cast<uint32_t>(qxhr::kPair * h.LineBytes() * h.InkCount(0));
    *lines = qxhr::kPair;
  });
}

uint32_t HTIF_GetDoubleGamma(void* handle, int32_t count, int32_t* pDblg0, int32_t* pDblg255) {
  return Call("HTIF_GetDoubleGamma", handle, [&](Halftone&) {
    std::fill_n(pDblg0, count, 100);
    std::fill_n(pDblg255, count, 100);
  });
}

uint32_t HTIF_GetDoubleGammaOrg(void* handle, int32_t* dgLut0, int32_t* dgLut255, int32_t* pDblg0,
                                int32_t* pDblg255, int32_t count) {
  return Call("HTIF_GetDoubleGammaOrg", handle, [&](Halftone&) {
    *dgLut0 = *dgLut255 = 100;
    std::fill_n(pDblg0, count, 100);
    std::fill_n(pDblg255, count, 100);
  });
}

uint32_t HTIF_GetProcessLine(void* handle, uint32_t* lineNum) {
  return Call("HTIF_GetProcessLine", handle, [&](Halftone&) { *lineNum = qxhr::kPair; });
}

// The pointer leads into the object: the next HTIF_Initialize may move the list, and
// HTIF_Terminate frees it.
uint32_t HTIF_GetInkOrder(void* handle, uint32_t* inkNum, uint8_t** inkOrder) {
  return Call("HTIF_GetInkOrder", handle, [&](Halftone& h) {
    *inkNum = static_cast<uint32_t>(h.order().size());
    *inkOrder = h.order().data();
  });
}

uint32_t HTIF_GetMsshtInfo(void* handle, uint32_t* mssht, uint32_t* headNum) {
  return Call("HTIF_GetMsshtInfo", handle, [&](Halftone&) {
    *mssht = 0;
    *headNum = 1;
  });
}

uint32_t HTIF_GetInputBufferSize(void* handle, uint32_t* size, uint32_t line) {
  return Call("HTIF_GetInputBufferSize", handle, [&](Halftone& h) {
    *size = (line + 1) / 2 * 2 * static_cast<uint32_t>(h.image_width() * h.InkCount(0));
  });
}

uint32_t HTIF_GetIntentBufferSize(void* handle, uint32_t* size, uint32_t line) {
  return Call("HTIF_GetIntentBufferSize", handle,
              [&](Halftone& h) { *size = (line + 1) / 2 * 2 * static_cast<uint32_t>(h.image_width()); });
}

// Four bytes a pixel over whole pairs: 3 lines count as 4, so 16 bytes for each column.
uint32_t HTIF_GetCCCBufferSize(void* handle, uint32_t* size, uint32_t line) {
  return Call("HTIF_GetCCCBufferSize", handle,
              [&](Halftone& h) { *size = (line + 1) / 2 * 8 * static_cast<uint32_t>(h.image_width()); });
}

uint32_t HTIF_GetInputBufferExpansion(void* handle, uint32_t* expansion) {
  return Call("HTIF_GetInputBufferExpansion", handle, [&](Halftone&) { *expansion = 1; });
}

uint32_t HTIF_GetSlut(void* handle, uint32_t* size, void** slut) {
  return Call("HTIF_GetSlut", handle, [&](Halftone&) {
    *size = 0;
    *slut = nullptr;
  });
}

uint32_t HTIF_GetColorConvertData(void* handle, uint8_t*, void*) {
  return Call("HTIF_GetColorConvertData", handle, [](Halftone&) {});
}
