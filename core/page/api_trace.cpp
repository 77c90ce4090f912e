#include "core/page/api_trace.h"

#include <algorithm>
#include <cstring>

#include "common/logger.h"
#include "common/trace_text.h"
#include "core/page/page_description.h"
#include "core/params/param_store.h"
#include "qxhr/params.h"

namespace qxhr {
namespace {

// The traces run before anything is checked, so they never follow more of the host's records than these.
constexpr int32_t kTracedRecords = 10;

unsigned Low32(const void* pointer) { return static_cast<unsigned>(reinterpret_cast<uintptr_t>(pointer)); }

int32_t Shown(int32_t count) { return std::clamp(count, 0, kTracedRecords); }

std::string ElementText(int32_t type, const uint8_t* values, int32_t index) {
  const auto at = [&](auto element) {
    std::memcpy(&element, values + static_cast<size_t>(index) * sizeof(element), sizeof(element));
    return element;
  };
  switch (type) {
    case kParamUint08Array:
      return MessageText("%02X ", at(uint8_t{}));
    case kParamSint64:
    case kParamSint64Array:
      return MessageText("%lld ", static_cast<long long>(at(int64_t{})));
    case kParamDouble:
    case kParamDoubleArray:
      return MessageText("%f ", at(double{}));
    case kParamSint16:
    case kParamSint16Array:
      return MessageText("%d ", at(int16_t{}));
    default:
      return MessageText("%d ", at(int32_t{}));
  }
}

std::string ValuesText(int32_t type, const void* values, int32_t count) {
  if (!values) return "\t p_value = NULL\n";
  if (type == kParamString) {
    const char* text = static_cast<const char*>(values);
    const std::string shown(text, strnlen(text, static_cast<size_t>(std::max(count, 0))));
    return MessageText("\t p_value = %s\n", shown.c_str());
  }
  const auto element = [&](int32_t i) { return ElementText(type, static_cast<const uint8_t*>(values), i); };
  return "\t p_value = " + RowsText(count, "\t\t\t ", element);
}

std::string IdText(const ApiTrace::Value& value) {
  if (value.name.empty()) return MessageText("\t param_id = %d\n", value.id);
  const std::string name =
      value.name.size() > 2 ? value.name.substr(2) : std::string();  // without its prefix
  return MessageText("\t param_id = QX%s (%d)\n", name.c_str(), value.id);
}

std::string AreasText(int32_t count, const AREA_INFO* areas) {
  if (!areas) return "\t p_area_info == NULL\n";
  std::string text;
  const auto rect = [&](const char* name, int32_t i, const QxhrRect& r) {
    text += MessageText("\t\t %s%d = {(%d,%d),(%d,%d)}\n", name, i, r.left, r.top, r.right, r.bottom);
  };
  for (int32_t i = 0; i < Shown(count); ++i) {
    text += MessageText("\t p_area_info[%d]\n", i);
    rect("band_rect", i, areas[i].band_rect);
    rect("clip_rect", i, areas[i].clip_rect);
  }
  return text;
}

// `planes(i)`: the lines on the pointers of bitmap i.
template <class Info, class Planes>
std::string BandsText(int32_t count, const Info* bands, Planes&& planes) {
  if (!bands) return "\t p_bandbmp_info == NULL\n";
  std::string text = "\t p_bandbmp_info\n";
  for (int32_t i = 0; i < Shown(count); ++i) {
    text += MessageText("\t\t [%d]\n", i) + planes(i);
    text += MessageText("\t\t\t bytes_for_next_line%d = %d\n", i, bands[i].bytes_for_next_line);
    text += MessageText("\t\t\t area_info_index%d = %d\n", i, bands[i].area_info_index);
  }
  return text;
}

// The last row may end with its first `used` bytes; the file has zeros there.
void AppendRows(const std::string& path, const uint8_t* rows, int32_t count, int32_t pitch, int64_t used) {
  FileIO file(path, kFileAppend);
  if (!rows || count < 1 || pitch < 1 || !file.Open()) return;
  for (int32_t row = 0; row < count - 1; ++row)
    file.Write(rows + static_cast<ptrdiff_t>(row) * pitch, static_cast<size_t>(pitch));
  const uint8_t* last = rows + static_cast<ptrdiff_t>(count - 1) * pitch;
  std::vector<uint8_t> padded(last, last + std::min<int64_t>(used, pitch));
  padded.resize(static_cast<size_t>(pitch));
  file.Write(padded.data(), padded.size());
}

// A band's part of an image. Bands are dumped before all their checks: empty when it is not on the image.
struct DumpSize {
  int32_t rows = 0;
  int64_t row_bytes = 0;
};
DumpSize SizeToDump(std::span<const AREA_INFO> areas, int32_t area, const HSCtrl& page, size_t image) {
  if (area < 0 || static_cast<size_t>(area) >= areas.size()) return {};
  const QxhrRect& band = areas[static_cast<size_t>(area)].band_rect;
  const IMAGE_INFO& info = page.images[image];
  if (band.left < 0 || band.right <= band.left || band.right > int64_t{info.image_size_x} * page.thinning ||
      band.top < 0 || band.bottom <= band.top || band.bottom > int64_t{info.image_size_y} * page.thinning)
    return {};
  const int64_t pixel = page.HostPixelBytes(info);  // below 0: bits
  const int64_t bits = (band.right - band.left) * (pixel < 0 ? -pixel : pixel * 8);
  return {band.bottom - band.top, (bits + 7) / 8};
}

}  // namespace

bool ApiTrace::Open(const std::string& root) {
  if (!CreateLogPrefix(&logger_, root.c_str())) return false;
  logger_.enabled = 1;
  const std::string prefix = logger_.file_prefix;
  FormatText(logger_.error_log_path, sizeof(logger_.error_log_path), "%sErrStrInfo.log", prefix.c_str());
  api_log_ = prefix + "API.log";
  halftone_log_ = prefix + "HTO.log";
  ink_amount_log_ = prefix + "IKO.log";
  table_log_ = prefix + "TableInfo.log";
  image_dump_ = prefix + "IMG";
  callback_dump_ = prefix + "HTO";
  return true;
}

void ApiTrace::SetErrorText(std::string_view text) {
  Quietly([&] { qxhr::SetErrorText(&logger_, std::string(text).c_str()); });
}

void ApiTrace::Call(uint32_t flag, const std::string& text) const {
  if (Has(flag)) AppendToFile(api_log_, text);
}

void ApiTrace::ReturnCode(uint32_t flag, uint32_t result) const {
  Call(flag, MessageText("\t return_code = %Xh(%d)\n\n", result, static_cast<int32_t>(result)));
}

void ApiTrace::StartPage(const BASE_INFO* base, int32_t image_num, const IMAGE_INFO* images, int32_t conv_num,
                         const CONV_INFO* conversions, const CPRTInfoSet& store) {
  if (!base || !images || !conversions) return;
  if (!in_repeat_) ++page_;
  if (!Has(kLogApi)) return;
  Call(kLogApi, "[QXHR_StartPage]\n" + BaseInfoText(base) + ImageInfoText(image_num, images) +
                    ConvInfoText(conv_num, conversions,
                                 [&](int32_t public_id) { return store.TakesBytes(public_id); }));
}

void ApiTrace::BandOut(int32_t area_num, const AREA_INFO* areas, int32_t band_num,
                       const BANDBMP_INFO* bands) const {
  if (!Has(kLogApi) || !logger_.enabled) return;
  const auto planes = [&](int32_t i) {
    return bands[i].p_bits ? MessageText("\t\t\t p_bits = %X\n", Low32(bands[i].p_bits))
                           : std::string("\t\t\t p_bits = NULL\n");
  };
  Call(kLogApi, "[QXHR_BandOut]\n" + AreasText(area_num, areas) + BandsText(band_num, bands, planes));
}

void ApiTrace::BandOut2(int32_t area_num, const AREA_INFO* areas, int32_t band_num,
                        const BANDBMP_INFO2* bands, const HSCtrl& page) const {
  if (!Has(kLogApi) || !logger_.enabled) return;
  const auto planes = [&](int32_t i) -> std::string {
    uint8_t* const* planes_i = bands[i].pp_bits;
    if (!planes_i) return "\t\t\t pp_bits = NULL\n";
    if (i >= page.image_count) return MessageText("\t\t\t pp_bits[0] = %X\n", Low32(planes_i[0]));
    std::string text = "\t\t\t pp_bits\n";
    const int32_t count = page.HostPlaneCount(page.images[static_cast<size_t>(i)]);
    for (int32_t c = 0; c < count; ++c) text += MessageText("\t\t\t\t [%d] = %X\n", c, Low32(planes_i[c]));
    return text;
  };
  Call(kLogApi, "[QXHR_BandOut2]\n" + AreasText(area_num, areas) + BandsText(band_num, bands, planes));
}

void ApiTrace::SetValue(uint32_t flag, const char* header, const Value& value) const {
  if (!Has(flag)) return;
  std::string text = header + IdText(value) + MessageText("\t value_num = %d\n", *value.count);
  if (!value.name.empty()) text += ValuesText(value.type, value.values, *value.count);
  Call(flag, text);
}

void ApiTrace::GetValue(uint32_t flag, const char* header, const Value& value, uint32_t result) const {
  if (!Has(flag)) return;
  std::string text = header + IdText(value);
  if (!value.count)
    text += "\t p_value_num = NULL\n";
  else
    text += MessageText("\t p_value_num = %d\n", *value.count);
  if (!value.values || (value.count && result == 0))
    text += ValuesText(value.type, value.values, value.count ? *value.count : 0);
  Call(flag, text);
}

std::string ApiTrace::DumpName(const std::string& prefix, const std::string& suffix) const {
  std::string name = prefix + "_p" + std::to_string(page_);
  if (repeat_ > 0) name += "_r" + std::to_string(repeat_);
  return name + suffix + ".dat";
}

void ApiTrace::DumpBand(std::span<const AREA_INFO> areas, std::span<const BANDBMP_INFO> bands,
                        const HSCtrl& page) const noexcept try {
  if (!Has(kLogInputImage) || image_dump_.empty()) return;
  for (size_t i = 0; i < bands.size(); ++i) {
    const DumpSize size = SizeToDump(areas, bands[i].area_info_index, page, i);
    AppendRows(DumpName(image_dump_, "_i" + std::to_string(i)), bands[i].p_bits, size.rows,
               bands[i].bytes_for_next_line, size.row_bytes);
  }
} catch (...) {
}

void ApiTrace::DumpBand(std::span<const AREA_INFO> areas, std::span<const BANDBMP_INFO2> bands,
                        const HSCtrl& page) const noexcept try {
  if (!Has(kLogInputImage) || image_dump_.empty() || bands.size() != static_cast<size_t>(page.image_count))
    return;
  for (size_t i = 0; i < bands.size(); ++i) {
    if (!bands[i].pp_bits) continue;
    const IMAGE_INFO& image = page.images[i];
    const int32_t planes = page.HostPlaneCount(image);
    const bool interleaved = page.HostPixelBytes(image) >= planes * page.HostSampleBytes(image);
    const std::string name = "_i" + std::to_string(i);
    const DumpSize size = SizeToDump(areas, bands[i].area_info_index, page, i);
    for (int32_t c = 0; c < (interleaved ? 1 : planes); ++c)
      AppendRows(DumpName(image_dump_, interleaved ? name : name + "_c" + std::to_string(c)),
                 bands[i].pp_bits[c], size.rows, bands[i].bytes_for_next_line, size.row_bytes);
  }
} catch (...) {
}

struct ApiTrace::HostCallback {
  const char* header;
  const std::string& log;
  uint32_t trace_flag, dump_flag;
  uint8_t* const* pp_data;
  int32_t ink_num;
  const int32_t* p_ink_order;
  const QxhrRect* rect;
  int32_t bit_per_pixel, bytes_for_next_line, layer_number;
};

void ApiTrace::TraceCallback(const HostCallback& call) const noexcept try {
  if (Has(call.trace_flag) && !call.log.empty()) {
    std::string text = call.header;
    for (int32_t i = 0; i < call.ink_num; ++i)
      text += MessageText("\t pp_data[%d] = %X\n", i, Low32(call.pp_data[i]));
    text += MessageText("\t ink_num = %d\n\t p_ink_order = ", call.ink_num);
    for (int32_t i = 0; i < call.ink_num; ++i) text += std::to_string(call.p_ink_order[i]) + ' ';
    text += MessageText("\n\t p_data_rect = {left = %d, top = %d, right = %d, bottom = %d}\n",
                        call.rect->left, call.rect->top, call.rect->right, call.rect->bottom);
    text += MessageText("\t bit_per_pixel = %d\n\t bytes_for_next_line = %d\n\t layer_number = %d\n\n",
                        call.bit_per_pixel, call.bytes_for_next_line, call.layer_number);
    AppendToFile(call.log, text);
  }
  if (!Has(call.dump_flag) || callback_dump_.empty()) return;
  for (int32_t i = 0; i < call.ink_num; ++i)
    AppendRows(DumpName(callback_dump_, MessageText("_g%d_c%d", call.layer_number, i)), call.pp_data[i],
               call.rect->bottom - call.rect->top, call.bytes_for_next_line, call.bytes_for_next_line);
} catch (...) {
}

void ApiTrace::TraceHalftoneCallback(uint8_t* const* pp_data, int32_t ink_num, const int32_t* p_ink_order,
                                     const QxhrRect* p_data_rect, int32_t bit_per_pixel,
                                     int32_t bytes_for_next_line, int32_t layer_number) const {
  TraceCallback({"CallBack_Halftone\n", halftone_log_, kLogApi, kLogInputImage, pp_data, ink_num, p_ink_order,
                 p_data_rect, bit_per_pixel, bytes_for_next_line, layer_number});
}

void ApiTrace::TraceInkAmountCallback(uint8_t* const* pp_data, int32_t ink_num, const int32_t* p_ink_order,
                                      const QxhrRect* p_data_rect, int32_t bit_per_pixel,
                                      int32_t bytes_for_next_line, int32_t layer_number) const {
  TraceCallback({"CallBack_InkAmount\n", ink_amount_log_, kLogPrivateApi, kLogPrivateApi, pp_data, ink_num,
                 p_ink_order, p_data_rect, bit_per_pixel, bytes_for_next_line, layer_number});
}

}  // namespace qxhr
