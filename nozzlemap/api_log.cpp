#include "nozzlemap/api_log.h"

#include <algorithm>

#include "common/logger.h"

namespace qxhr {

// The lines of one entry. The file is open only while they are written.
class CNmApiLog::Block {
 public:
  Block(const CNmApiLog& log, int depth) : log_(log), tabs_(size_t(std::max(depth, 0)), '\t') {}
  ~Block() { Flush(); }

  Block& Line(const std::string& text) {
    text_ += tabs_ + text + "\n";
    return *this;
  }
  Block& Number(const char* name, int64_t value) {
    return Line(std::string(name) + " = " + std::to_string(value));
  }
  Block& Pointer(const char* name, const void* value) {
    return Line(MessageText("%s = %llxh", name, static_cast<unsigned long long>(uintptr_t(value))));
  }
  Block& Bytes(const char* name, const uint8_t* values, int count) {
    constexpr int kShown = 32;
    std::string text = std::string(name) + " = ";
    if (!values) text += "NULL";
    for (int i = 0; values && i < std::min(count, kShown); ++i) text += MessageText("%02x ", values[i]);
    if (values && count > kShown) text += MessageText("... more data exist* [%d]", count);
    return Line(text);
  }
  Block& Numbers(const char* name, const int32_t* values, int count) {
    std::string text = std::string(name) + " = ";
    if (!values) text += "NULL";
    for (int i = 0; values && i < count; ++i) text += std::to_string(values[i]) + " ";
    return Line(text);
  }
  // For what writes the file itself.
  const char* Flush() {
    if (!text_.empty())
      if (const auto file = OpenLogFile(log_.path_.c_str())) file->Write(text_.data(), text_.size());
    text_.clear();
    return log_.path_.c_str();
  }

 private:
  const CNmApiLog& log_;
  std::string tabs_, text_;
};

void CNmApiLog::Open(QxhrLogger* log) {
  constexpr int kLastNumber = 99998;
  log_ = log;
  if (!log || !log->file_prefix[0] || !path_.empty()) return;
  for (int n = 1; n <= kLastNumber; ++n) {
    path_ = MessageText("%sAPI_NM%d.log", log->file_prefix, n);
    if (!IsFileExist(path_.c_str())) return;
  }
}

void CNmApiLog::Enter(const char* call) {
  if (on()) Block(*this, depth_++).Line(std::string("[") + call + "]");
}

void CNmApiLog::Leave(uint32_t result) {
  if (on()) Block(*this, --depth_).Line(MessageText("\t return_code = %X\n", result));
}

void CNmApiLog::LeaveEndJob() {
  if (on()) Block(*this, --depth_).Line("\t return\n");
}

void CNmApiLog::EnterInitialize(const NMIF_INIT_PARAM& init) {
  if (!on()) return;
  Block block(*this, depth_++);
  block.Line("[NMIF_Initialize]");
  if (!log_->enabled) return;
  block.Line("\t initParam")
      .Pointer("\t\t m_getValueParam", init.m_getValueParam)
      .Pointer("\t\t m_getValueFunc", reinterpret_cast<void*>(init.m_getValueFunc))
      .Number("\t\t leftMargin", init.leftMargin)
      .Number("\t\t inkNum", init.inkNum)
      .Numbers("\t\t hr_inkCode", init.hr_inkCode, init.inkNum)
      .Bytes("\t\t ht_inkCode", init.ht_inkCode, init.inkNum)
      .Pointer("\t\t rasterOut", reinterpret_cast<void*>(init.rasterOut))
      .Pointer("\t\t rasterOutParam", init.rasterOutParam)
      .Number("\t\t m_repeatModeFlg", init.m_repeatModeFlg)
      .Number("\t\t ht_image_info_num", init.ht_image_info_num)
      .Number("\t\t ht_conv_info_num", init.ht_conv_info_num);
  const char* path = block.Flush();
  DumpBaseInfo(path, init.p_base_info, depth_);
  DumpImageInfo(path, init.ht_image_info_num, init.p_image_info, depth_);
  DumpConvInfo(path, init.ht_conv_info_num, init.p_conv_info, depth_);
  block.Pointer("\t\t log", init.log);
}

void CNmApiLog::EnterDoNozzleMap(const NMIF_DO_PARAM& band) {
  if (!on()) return;
  Block block(*this, depth_++);
  block.Line("[NMIF_DoNozzleMap]");
  if (!log_->enabled) return;
  block.Line("\t pDoParam")
      .Number("\t\t inkNum", band.inkNum)
      .Number("\t\t inkOffset", band.inkOffset)
      .Pointer("\t\t data", band.data)
      .Number("\t\t size", band.size)
      .Number("\t\t htLineNum", band.htLineNum)
      .Number("\t\t bPageEnd", band.bPageEnd);
}

void CNmApiLog::EnterStartJob(const NM_IDENTIFIER& identifier, const NM_PRINTDATA_INFO& data,
                              const NM_OPTION& option) {
  ink_num_ = data.ink_num;
  if (!on()) return;
  Block(*this, depth_++)
      .Line("[NM_StartJob]")
      .Line("\t p_identifier")
      .Line(MessageText("\t\t unit_no = %02xh", identifier.unit_no))
      .Line(MessageText("\t\t unit_expanded_no = %02xh", identifier.unit_expanded_no))
      .Number("\t\t paper_source", identifier.paper_source)
      .Number("\t\t major_version", identifier.major_version)
      .Number("\t\t minor_version", identifier.minor_version)
      .Line("\t p_printdata_info")
      .Number("\t\t h_size", data.h_size)
      .Number("\t\t length", data.length)
      .Number("\t\t ink num", data.ink_num)
      .Line("\t p_option")
      .Number("\t\t correction", option.correction)
      .Bytes("\t\t p_shift", reinterpret_cast<const uint8_t*>(option.p_shift), ink_num_)
      .Number("\t\t instruction", option.instruction)
      .Number("\t\t exparams_num", option.exparams_num);
}

void CNmApiLog::StartedJob(const NM_VALUE& value) {
  if (!on()) return;
  Block(*this, depth_ - 1)
      .Line("\t p_value(out)")
      .Number("\t\t offarea_top", value.offarea_top)
      .Number("\t\t offarea_bottom", value.offarea_bottom)
      .Number("\t\t offarea_top32", value.offarea_top32)
      .Number("\t\t offarea_bottom32", value.offarea_bottom32);
}

void CNmApiLog::EnterStartPage(const uint8_t* ink_codes) {
  if (!on()) return;
  Block(*this, depth_++)
      .Line("[NM_StartPage]")
      .Number("\t leftoffset", 0)
      .Bytes("\t p_ink", ink_codes, ink_num_);
}

void CNmApiLog::EnterDrawData(const NM_RASTERDATA& band) {
  if (!on()) return;
  Block block(*this, depth_++);
  block.Line("[NM_DrawData]").Line("\t p_rasterdata");
  if (!band.p_buffers) block.Line("\t\t p_buffers = NULL");
  for (int i = 0; band.p_buffers && i < band.v_size; ++i)
    block.Pointer(MessageText("\t\t p_buffers[%d]", i).c_str(), band.p_buffers[i]);
  block.Number("\t\t next_ink_offset", band.next_ink_offset)
      .Number("\t\t v_size", band.v_size)
      .Number("\t\t v_position", band.v_position);
}

void CNmApiLog::EnterGetValue(int32_t kind, const void* record) {
  if (!on()) return;
  Block block(*this, depth_++);
  block.Line("[NM_GetValue]");
  switch (kind) {
    case kNmZeroStartJob:
    case kNmZeroStartPage: {
      const auto& start = *static_cast<const NmStartPosition*>(record);
      block.Line(kind == kNmZeroStartJob ? "\t kind = ZERO_STARTJOB" : "\t kind = ZERO_STARTPAGE")
          .Number("\t CorrectLowerPosition", start.correct_lower_position)
          .Number("\t StartRaster", start.start_raster)
          .Number("\t PositioningGap", start.positioning_gap)
          .Number("\t Upper", start.upper)
          .Number("\t Lower", start.lower)
          .Number("\t AutoLower", start.auto_lower);
      break;
    }
    case kNmMinimumLength:
      block.Line("\t kind = MINIMUM_LENGTH")
          .Number("\t Minimum Length", *static_cast<const int32_t*>(record));
      break;
    case kNmSwitchingPosition: {
      const auto& positions = *static_cast<const NmSwitchingPosition*>(record);
      block.Line("\t kind = SWITCHING_POSITION")
          .Number("\t num", positions.num)
          .Numbers("\t p_switching_position", positions.p_switching_position, positions.num);
      break;
    }
    case kNmUseHead: {
      const auto& heads = *static_cast<const NmUseHead*>(record);
      block.Line("\t kind = USE_HEAD")
          .Number("\t num", heads.num)
          .Bytes("\t p_enable", heads.p_enable, heads.num);
      break;
    }
    case kNmLayersInkCode: {
      const auto& codes = *static_cast<const NmLayersInkCode*>(record);
      block.Line("\t kind = LAYERS_INK_CODE")
          .Number("\t in_layer_num", codes.in_layer_num)
          .Number("\t in_base_ink_num", codes.in_base_ink_num)
          .Bytes("\t p_in_base_ink", codes.p_in_base_ink, codes.in_base_ink_num)
          .Number("\t in_layers_ink_num", codes.in_layers_ink_num)
          .Bytes("\t p_out_layers_ink", codes.p_out_layers_ink, codes.in_layers_ink_num);
      break;
    }
    default:
      block.Number("\t kind", kind);
  }
}

void CNmApiLog::EnterSetValue(int32_t kind, const void* record) {
  if (!on()) return;
  Block block(*this, depth_++);
  block.Line("[NM_SetValue]");
  switch (kind) {
    case kNmUnitRaster:
      block.Line("\t kind = UNITRASTER").Number("\t Unit Raster ", *static_cast<const int32_t*>(record));
      break;
    case kNmMinimumLength:
      block.Line("\t kind = MINIMUM_LENGTH").Number("\t Length ", *static_cast<const int32_t*>(record));
      break;
    case kNmBitLength:
      block.Line("\t kind = BITLEN").Number("\t Bit Length ", *static_cast<const int32_t*>(record));
      break;
    case kNmRasterForm:
      block.Line("\t kind = VSLi_FORM").Number("\t VSL i Form ", *static_cast<const uint8_t*>(record));
      break;
    case kNmHeadNumber:
      block.Line("\t kind = VSLi_HEADNO").Number("\t VSL i HeadNo ", *static_cast<const uint8_t*>(record));
      break;
    default:
      block.Number("\t kind", kind);
  }
}

void CNmApiLog::EnterResourceSize(std::span<const uint8_t> packed, uint64_t size) {
  if (!on()) return;
  Block(*this, depth_++)
      .Line("[NM_GetResourceDataSize]")
      .Pointer("\t p_src", packed.data())
      .Number("\t src_size", int64_t(packed.size()))
      .Number("\t dest_size", int64_t(size));
}

void CNmApiLog::EnterUnpack(std::span<const uint8_t> packed, const void* destination, uint64_t size) {
  if (!on()) return;
  Block(*this, depth_++)
      .Line("[NM_DecompressResource]")
      .Pointer("\t p_src", packed.data())
      .Number("\t src_size", int64_t(packed.size()))
      .Pointer("\t p_dest", destination)
      .Number("\t dest_size", int64_t(size))
      .Pointer("\t p_IDCode", nullptr);
}

}  // namespace qxhr
