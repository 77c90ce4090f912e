// The halftone engine's face: an instance is created from the job's records, takes extra values, starts its
// job once and then serves pages and bands. The halftone module is its only caller. One instance belongs to
// one thread at a time; instances run side by side. Every operation answers 0 or a decimal code. The module
// needs a part of it; the other modes and kinds of values are contract all the same.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "halftone/engine/pool.h"
#include "halftone/kernels/converter.h"
#include "halftone/kernels/records.h"

namespace qxhr {

// What a started job is good for: dots and ink amounts, the table block of a printer that makes its dots
// itself (OZR_CPR_GetSlut), or the same tables by ink.
enum EngineMode : int32_t { kModeHalftone = 1, kModeSlut = 2, kModePlaneTables = 4 };

// Services of the host. A resource stays valid until it is released.
struct OZR_CPR_HOST_FUNC {
  PoolAllocFunc allocate = nullptr;  // zero-filled memory
  PoolReleaseFunc release = nullptr;
  const uint8_t* (*get_resource)(void* user, uint32_t* size, int32_t id, int32_t kind) = nullptr;
  void (*release_resource)(void* user, const uint8_t* data) = nullptr;
  void* user = nullptr;
};

// Everything a job's tables and kernels are chosen and built from.
struct EngineJob {
  OZR_CPR_IMAGE image;
  OZR_CPR_HALFTONE halftone;
  OZR_CPR_COLOR_ADJ color_adj;
  OZR_CPR_MTND_ADJ mtnd_adj;
  DutyValues option_duty = FullDuty();  // as created; OzrJobParams holds what SetValue made of it
  std::vector<uint8_t> printer_id;      // the option's blocks, empty when not given
  std::vector<uint8_t> calib_table;
  std::vector<uint8_t> user_spec_color;
  OzrJobParams params;
  OZR_CPR_JOB_SETTING setting;
  InkSetDefinition ink_set;
  int32_t mode = kModeHalftone;
};

struct OZR_CPR_INSTANCE;

// Kinds of OZR_CPR_SetValue.
enum OzrValueKind : int32_t {
  OZR_CALIB_MDF = 0x300,                         // 32 int32: duty by ink
  OZR_CALIB_OTHER_MDF_1 = 0x301,                 // refused
  OZR_LUT_ADJUST_W_PRINT_OUTPUT = 0x400,         // int32
  OZR_LUT_ADJUST_W_PRINT_CALC_W = 0x401,         // refused
  OZR_LUT_ADJUST_W_PRINT_REDUCTION_INK = 0x402,  // refused
  OZR_PRE_TABLE = 0x500,                         // OzrPreTableValue
  OZR_BLACK_GEN_MODE = 0x1000,                   // int32: 0 to 2
  OZR_REDUCTION_RATES = 0x1010,                  // OzrReductionRates
  OZR_REDUCTION_INK = 0x1020,                    // OzrReductionInk
  OZR_LIGHT_INK_THRESHOLDS = 0x1100,             // 32 int32
  OZR_BLANK = 0x1200,                            // int32: 0 or 1
  OZR_RATIO_INTERPOLATE = 0x1300,                // int32: 0 or 1
  OZR_POST_MODE = 0x1400,                        // int32: 0 or 3
};

struct OzrPreTableValue {
  int32_t size;  // bytes
  int32_t element_size;
  const void* data;
};

struct OzrReductionRates {
  DutyValues reduction_rate;   // up to 0x8000
  DutyValues reduction_w_min;  // up to 0xFF000
  int32_t w_max;
  int32_t w_min;
  int32_t rate;  // up to 16
  bool operator==(const OzrReductionRates&) const = default;
};

struct OzrReductionInk {
  int32_t dimension;  // 3
  int32_t target_color[4];
  int32_t range_color[4];
  int32_t reduction_color_idx;  // rows of the table
  int32_t reduction_white_idx;
  const uint8_t* reduction_table;  // rows, 256 (16-bit), 2, 12, then the rows' 16-bit values
  bool operator==(const OzrReductionInk&) const = default;
};

int32_t OZR_CPR_GetDefaultValue(OZR_CPR_OPTION& option);

// Ink codes in output order; none when the set does not exist.
std::vector<uint8_t> OZR_CPR_GetOutputColorOrderRough(int32_t output_type);

// A null option stands for the defaults.
int32_t OZR_CPR_CreateInstanceEx(OZR_CPR_INSTANCE** out, const OZR_CPR_IMAGE* image,
                                 const OZR_CPR_HALFTONE* halftone, const OZR_CPR_OPTION* option,
                                 const OZR_CPR_HOST_FUNC* host, int32_t mode);
void OZR_CPR_DeleteInstance(OZR_CPR_INSTANCE* instance);

// Owns an instance.
struct InstanceDeleter {
  void operator()(OZR_CPR_INSTANCE* instance) const { OZR_CPR_DeleteInstance(instance); }
};
using InstancePointer = std::unique_ptr<OZR_CPR_INSTANCE, InstanceDeleter>;

int32_t OZR_CPR_SetValue(OZR_CPR_INSTANCE* instance, int32_t kind, const void* value);

// 60002: the setting or the values do not fit together; 60003: resources are missing, broken or ambiguous;
// 60004: no conversion for this input; 60005: tables cannot be built from the resources; 60006, 60007, 60008:
// they do not fit the halftoning, the table block, the tables by ink.
int32_t OZR_CPR_StartJob(OZR_CPR_INSTANCE* instance, OZR_CPR_JOB_SETTING* setting);

int32_t OZR_CPR_StartPage(OZR_CPR_INSTANCE* instance);
// Nothing is left to do at the end of either: the caller learns whether there was an instance.
int32_t OZR_CPR_EndPage(const OZR_CPR_INSTANCE* instance);
int32_t OZR_CPR_EndJob(const OZR_CPR_INSTANCE* instance);

// Dots into output[line x inks of the halftone order + ink]; a null row is skipped.
int32_t OZR_CPR_Halftone(OZR_CPR_INSTANCE* instance, uint8_t* const* output, int32_t* generate_flag,
                         const ConvertCall& lines);

// Ink amounts into output[line x planes + plane], from byte `start` on, `size` samples each.
int32_t OZR_CPR_ConvertColor(OZR_CPR_INSTANCE* instance, uint8_t* const* output, int32_t* start,
                             int32_t* size, const ConvertCall& lines);

// The table block of a started kModeSlut job, in the instance's memory; empty when there is none.
std::span<const uint8_t> OZR_CPR_GetSlut(const OZR_CPR_INSTANCE* instance);

// What the block holds. Sizes are those of the chunks' bodies, in bytes.
struct OZR_CPR_SLUT_GENERAL_VALUE {
  uint32_t SlutTotalSize = 0;  // of the whole block
  uint8_t Dimension = 0;  // inputs of the colour table, 1 for grey; 0 for device inks, like the next ones
  uint8_t LutKind = 3;    // 0 the resource's own nodes, 1 the working grid, 2 grey, 3 no colour table
  uint16_t LutGrid = 0;   // nodes per axis
  uint16_t LutGridOffset = 0;  // bytes of a node
  int32_t LutElementSize = 0;  // bytes of a value
  int32_t LutSize = 0;
  int32_t LutSizePerColor = 0;  // of a table with one ink
  int32_t GridInformationSize = 0;
  int32_t GridTableSize = 0;
  int32_t PreTableSize = 0;
  std::array<int32_t, 32> SmlSizePerColor{};  // the dots of each ink, in output order
  std::vector<int32_t> DitherSize;            // of each screen
  int32_t DitherOffsetSizePerColor = 0;
  int32_t DitherIndexSizePerColor = 0;
};
int32_t OZR_CPR_GetSlutGeneralValue(const OZR_CPR_INSTANCE* instance, OZR_CPR_SLUT_GENERAL_VALUE& values);

// Double gamma of the colour table and, in output order, of the dot models. A second layer has its ink's.
struct DoubleGammaValues {
  int32_t lut_0 = -1;
  int32_t lut_255 = -1;
  std::vector<int32_t> sml_0, sml_255;
  std::vector<int32_t> dec_0, dec_255;
};
int32_t OZR_CPR_GetDoubleGamma(OZR_CPR_INSTANCE* instance, DoubleGammaValues& values);

// One 8-bit sample (3 or 4 bytes) through the colour table: a byte per ink of the output order. A second
// layer has its ink's.
int32_t OZR_CPR_ConvertSample(OZR_CPR_INSTANCE* instance, const uint8_t* sample, uint8_t* inks);

// The started job's ink codes in output order; empty before the job starts.
std::vector<uint8_t> OZR_CPR_GetOutputColorOrder(const OZR_CPR_INSTANCE* instance);

// Bytes of the started job's widest row: of dots, for each ink of the output order, and of amounts of one
// ink.
int32_t OZR_CPR_GetOutputBufferSize(const OZR_CPR_INSTANCE* instance, int32_t* sizes);
int32_t OZR_CPR_GetInkBufferSize(const OZR_CPR_INSTANCE* instance, int32_t* size);

// Screening takes no functions from its caller. Of a started job it accepts that there are none.
using OzrScreenFunction = void (*)();
struct OzrShiftFunctions {
  OzrScreenFunction functions[2];  // one of them does nothing without the other
  void* user;
};
int32_t OZR_CPR_SetBRSFunc(OZR_CPR_INSTANCE* instance, OzrScreenFunction function);
int32_t OZR_CPR_SetDataShiftFunc(OZR_CPR_INSTANCE* instance, const OzrShiftFunctions& shift);

}  // namespace qxhr
