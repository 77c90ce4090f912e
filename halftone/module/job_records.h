// What the engine is created with and how lines reach it, built from the core's parameters, the page's image
// and its conversion.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <optional>
#include <string>
#include <vector>

#include "common/ink_layers.h"
#include "halftone/engine/engine.h"
#include "halftone/module/colour_edit.h"
#include "halftone/module/job_input.h"
#include "halftone/module/line_pair.h"

namespace qxhr {

struct LutAdjustment {
  int32_t output_type = 1;  // OZR_LUT_ADJUST_W_PRINT_OUTPUT
  bool wanted = false;
  std::optional<OzrReductionRates> rates;
  std::optional<OzrReductionInk> ink;  // the table is a resource
  bool operator==(const LutAdjustment&) const = default;
};

// Ink codes as the core lists them: positions are the engine's, negative codes stand for inks that the
// printer lacks.
struct InkSets {
  std::vector<int32_t> source;   // of the page
  std::vector<int32_t> printer;  // of the printer
  std::vector<int32_t> output;   // of the halftoned rows
  std::vector<int32_t> planes;   // of ink amounts
  std::vector<int32_t> input;    // of the image's channels
  std::vector<int32_t> made;     // by the conversion, in its own order
  bool operator==(const InkSets&) const = default;
};

// All that an engine is made from, its resources and their edits included. An engine goes on to the next page
// while this stays equal.
struct EngineInputs {
  OZR_CPR_IMAGE image;
  OZR_CPR_HALFTONE halftone;
  OZR_CPR_COLOR_ADJ color_adj;
  DutyValues multi_duty = FullDuty();
  std::vector<uint8_t> printer_id;
  std::vector<uint8_t> calib_table;
  std::vector<uint8_t> user_colors;
  int16_t color_controls[2] = {-1, 0};  // only compared
  LutAdjustment lut;
  ColourEditSettings edit;
  std::optional<InkLayerSettings> ink_layers;  // of pixels

  int32_t resource_set = 0;
  std::string resource_file;
  std::string resource_folder;

  int32_t plane_count = 0;    // its ink planes; 0: it lacks the output type
  int32_t table_element = 1;  // bytes of an amount in a table block
  bool operator==(const EngineInputs&) const = default;

  int32_t channel_count() const {  // that it reads
    return image.input_type == kInputRgb ? 3 : image.input_type == kInputCmyk ? 4 : plane_count;
  }
};

struct JobRecords : EngineInputs {
  bool has_engine = true;  // else bands are passed over
  bool has_table_engine = false;
  int32_t mode = kHtModeHalftone;
  int32_t data_type = 0;    // of the image
  int32_t output_bits = 1;  // of a sample in the output rows
  LineFormat lines;

  bool is_halftoned() const { return data_type == QXHR_DATA_HALFTONED; }
  bool takes_inks() const {  // the engine does, in place of colours
    return image.input_type > kInputCmyk && !is_halftoned();
  }
  // The image has the engine's ink planes: their amounts need no conversion.
  bool has_ink_planes() const {
    return std::abs(data_type) == QXHR_DATA_INKS && lines.channel_count == plane_count;
  }

  bool complete = false;  // every parameter that selects resources is there
};

// Both throw QxhrException; its text may have several lines. `last` has the values that an absent output or
// media type keeps.
InkSets ReadInkSets(const JobInput& job);
JobRecords BuildJobRecords(const JobInput& job, const InkSets& inks, const OZR_CPR_HALFTONE& last);

}  // namespace qxhr
