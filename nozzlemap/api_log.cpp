/*
 * Writes the calls of the interface and their records as text. An entry method builds its lines
 * through chained Line, Number, Pointer and Bytes and closes with Call; Leave or LeaveEndJob then
 * goes Back and ends the entry. These methods write nothing while the log is off, and
 * shows_records() decides whether the records of NMIF_Initialize and NMIF_DoNozzleMap follow the
 * call's name. The number of inks from EnterStartJob is kept for EnterStartPage, so the job's
 * start must be logged first.
 */
#include "nozzlemap/api_log.h"

#include <algorithm>

#include "common/file_io.h"
#include "common/trace_text.h"

namespace qxhr {

CNmApiLog& CNmApiLog::Line(const std::string& text) {
  Add(text + "\n");
  return *this;
}

CNmApiLog& CNmApiLog::Number(const char* name, int64_t value) {
  return Line(std::string(name) + " = " + std::to_string(value));
}

// Widened to 64 bits so that one format fits pointers of either size.
CNmApiLog& CNmApiLog::Pointer(const char* name, const void* value) {
  return Line(MessageText("%s = %llxh", name, static_cast<unsigned long long>(uintptr_t(value))));
}

CNmApiLog& CNmApiLog::Bytes(const char* name, const uint8_t* values, int count) {
  return Line(std::string(name) + " = " + BytesText(values, count));
}

// A null array is written as NULL whatever the count, and is not read. The values 3 and 7 come out
// as "3 7 ", each with a space after it.
CNmApiLog& CNmApiLog::Numbers(const char* name, const int32_t* values, int count) {
  std::string text = std::string(name) + " = ";
  if (!values) text += "NULL";
  for (int i = 0; values && i < count; ++i) text += std::to_string(values[i]) + " ";
  return Line(text);
}

void CNmApiLog::Enter(const char* call) {
  if (on()) Line(std::string("[") + call + "]").Call();
}

// The handler around the whole body swallows failures such as a lack of memory for the text. An
// exception that got out of a noexcept function would end the host's process, and a log line is
// not worth that.
void CNmApiLog::Leave(uint32_t result) noexcept try {
  if (!on()) return;
  Back();
  End(MessageText("\t return_code = %X\n\n", result));
} catch (...) {
}

void CNmApiLog::LeaveEndJob() noexcept try {
  if (!on()) return;
  Back();
  End("\t return\n\n");
} catch (...) {
}

void CNmApiLog::EnterInitialize(const NMIF_INIT_PARAM& init) {
  if (!on()) return;
  Line("[NMIF_Initialize]");
  if (!shows_records()) return Call();
  // inkNum is the length of both ink code arrays, so each must hold that many entries.
  Line("\t initParam")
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
  // These texts go in through Add, as Line would put one more line break after each.
  Add(BaseInfoText(init.p_base_info), 1);
  Add(ImageInfoText(init.ht_image_info_num, init.p_image_info), 1);
  Add(ConvInfoText(init.ht_conv_info_num, init.p_conv_info), 1);
  Pointer("\t\t log", init.log).Call();
}

void CNmApiLog::EnterDoNozzleMap(const NMIF_DO_PARAM* band) {
  if (!on()) return;
  Line("[NMIF_DoNozzleMap]");
  if (!shows_records()) return Call();
  // A null band is logged as such and not read.
  if (!band) return Line("\t pDoParam == NULL").Call();
  Line("\t pDoParam")
      .Number("\t\t inkNum", band->inkNum)
      .Number("\t\t inkOffset", band->inkOffset)
      .Pointer("\t\t data", band->data)
      .Number("\t\t size", band->size)
      .Number("\t\t htLineNum", band->htLineNum)
      .Number("\t\t bPageEnd", band->bPageEnd)
      .Call();
}

void CNmApiLog::EnterStartJob(const NM_IDENTIFIER& identifier, const NM_PRINTDATA_INFO& data,
                              const NM_OPTION& option) {
  // Set before the check of on(), so it is right whatever the log's state. It is the length of
  // p_shift here and of the ink codes in EnterStartPage, neither of which brings a count of its
  // own.
  ink_num_ = data.ink_num;
  if (!on()) return;
  Line("[NM_StartJob]")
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
      .Number("\t\t exparams_num", option.exparams_num)
      .Call();
}

// Runs between EnterStartJob and Leave. It opens with a Back for the former's Call and closes with
// a Call for the latter's Back, so the two stay paired.
void CNmApiLog::StartedJob(const NM_VALUE& value) {
  if (!on()) return;
  Back();
  Line("\t p_value(out)")
      .Number("\t\t offarea_top", value.offarea_top)
      .Number("\t\t offarea_bottom", value.offarea_bottom)
      .Number("\t\t offarea_top32", value.offarea_top32)
      .Number("\t\t offarea_bottom32", value.offarea_bottom32)
      .Call();
}

void CNmApiLog::EnterStartPage(const uint8_t* ink_codes) {
  if (!on()) return;
  // The method gets no left offset, so the log shows a fixed 0.
  Line("[NM_StartPage]").Number("\t leftoffset", 0).Bytes("\t p_ink", ink_codes, ink_num_).Call();
}

void CNmApiLog::EnterDrawData(const NM_RASTERDATA& band) {
  if (!on()) return;
  Line("[NM_DrawData]").Line("\t p_rasterdata");
  if (!band.p_buffers) Line("\t\t p_buffers = NULL");
  // Logs the addresses of the v_size buffers, not their contents; a v_size of 3 gives p_buffers[0]
  // to p_buffers[2].
  for (int i = 0; band.p_buffers && i < band.v_size; ++i)
    Pointer(MessageText("\t\t p_buffers[%d]", i).c_str(), band.p_buffers[i]);
  Number("\t\t next_ink_offset", band.next_ink_offset)
      .Number("\t\t v_size", band.v_size)
      .Number("\t\t v_position", band.v_position)
      .Call();
}

// The kind alone decides what the record is cast to, so for a known kind it must point to just
// that structure. For an unknown kind the number is logged and the record left unread.
void CNmApiLog::EnterGetValue(int32_t kind, const void* record) {
  if (!on()) return;
  Line("[NM_GetValue]");
  switch (kind) {
    case kNmZeroStartJob:
    case kNmZeroStartPage: {
      // Both start kinds share one record layout and differ only in the name logged.
      const auto& start = *static_cast<const NmStartPosition*>(record);
      Line(kind == kNmZeroStartJob ? "\t kind = ZERO_STARTJOB" : "\t kind = ZERO_STARTPAGE")
          .Number("\t CorrectLowerPosition", start.correct_lower_position)
          .Number("\t StartRaster", start.start_raster)
          .Number("\t PositioningGap", start.positioning_gap)
          .Number("\t Upper", start.upper)
          .Number("\t Lower", start.lower)
          .Number("\t AutoLower", start.auto_lower);
      break;
    }
    case kNmMinimumLength:
      Line("\t kind = MINIMUM_LENGTH").Number("\t Minimum Length", *static_cast<const int32_t*>(record));
      break;
    case kNmSwitchingPosition: {
      const auto& positions = *static_cast<const NmSwitchingPosition*>(record);
      Line("\t kind = SWITCHING_POSITION")
          .Number("\t num", positions.num)
          .Numbers("\t p_switching_position", positions.p_switching_position, positions.num);
      break;
    }
    case kNmUseHead: {
      const auto& heads = *static_cast<const NmUseHead*>(record);
      Line("\t kind = USE_HEAD").Number("\t num", heads.num).Bytes("\t p_enable", heads.p_enable, heads.num);
      break;
    }
    case kNmLayersInkCode: {
      // The two arrays have separate counts: in_base_ink_num for the base inks, in_layers_ink_num
      // for those of the layers.
      const auto& codes = *static_cast<const NmLayersInkCode*>(record);
      Line("\t kind = LAYERS_INK_CODE")
          .Number("\t in_layer_num", codes.in_layer_num)
          .Number("\t in_base_ink_num", codes.in_base_ink_num)
          .Bytes("\t p_in_base_ink", codes.p_in_base_ink, codes.in_base_ink_num)
          .Number("\t in_layers_ink_num", codes.in_layers_ink_num)
          .Bytes("\t p_out_layers_ink", codes.p_out_layers_ink, codes.in_layers_ink_num);
      break;
    }
    default:
      Number("\t kind", kind);
  }
  Call();
}

// The table gives each known kind its log names and the width of its record. is_byte matters:
// reading 32 bits from a one-byte record would run past its end.
void CNmApiLog::EnterSetValue(int32_t kind, const void* record) {
  constexpr struct {
    int32_t kind;
    const char *name, *value;
    bool is_byte;
  } kKinds[] = {{kNmUnitRaster, "UNITRASTER", "Unit Raster", false},
                {kNmMinimumLength, "MINIMUM_LENGTH", "Length", false},
                {kNmBitLength, "BITLEN", "Bit Length", false},
                {kNmRasterForm, "VSLi_FORM", "VSL i Form", true},
                {kNmHeadNumber, "VSLi_HEADNO", "VSL i HeadNo", true}};
  if (!on()) return;
  Line("[NM_SetValue]");
  const auto known = std::ranges::find(kKinds, kind, [](const auto& k) { return k.kind; });
  // The width of an unknown kind's record is not known either, so its value is not read.
  if (known == std::end(kKinds)) return Number("\t kind", kind).Call();
  const int32_t value =
      known->is_byte ? *static_cast<const uint8_t*>(record) : *static_cast<const int32_t*>(record);
  // One Line call writes two lines, as the text has a break inside: a minimum length of 300 gives
  // the kind's name, then "Length  = 300".
  Line(MessageText("\t kind = %s\n\t %s  = %d", known->name, known->value, value)).Call();
}

// Logs where the packed bytes lie and both sizes, without reading the bytes.
void CNmApiLog::EnterResourceSize(std::span<const uint8_t> packed, uint64_t size) {
  if (!on()) return;
  Line("[NM_GetResourceDataSize]")
      .Pointer("\t p_src", packed.data())
      .Number("\t src_size", int64_t(packed.size()))
      .Number("\t dest_size", int64_t(size))
      .Call();
}

void CNmApiLog::EnterUnpack(std::span<const uint8_t> packed, const void* destination, uint64_t size) {
  if (!on()) return;
  // No ID code reaches this method, so a null pointer stands in its line, which reads 0h.
  Line("[NM_DecompressResource]")
      .Pointer("\t p_src", packed.data())
      .Number("\t src_size", int64_t(packed.size()))
      .Pointer("\t p_dest", destination)
      .Number("\t dest_size", int64_t(size))
      .Pointer("\t p_IDCode", nullptr)
      .Call();
}

}  // namespace qxhr
