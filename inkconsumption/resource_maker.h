// Writes ink-consumption resources, for the sample printer and the tests; no part of the module.
//
//   InkModel model = SmallestInkModel(0, {201, 202});
//   model.push_back({VLIDS32_TB_CHANNEL_DOT_FACTOR, Doubles{1.0, 0.5}});
//   WriteWholeFile("ink.bin", InkResource(model));
#pragma once

#include <bit>
#include <cstdint>
#include <vector>

#include "inkconsumption/param_dict.h"
#include "inkconsumption/table_ids.h"
#include "qxhr/vl.h"

namespace velora {

struct InkModelValue {
  uint32_t id;
  ParamDict::Value value;  // at most 255 elements; int64 has no form in the file
};

// In file order. Of several values with one id the last one counts, so a model is changed by adding to it.
using InkModel = std::vector<InkModelValue>;

// What a job of a kind of printer (CalculatorType) cannot do without: dots of the sizes 1, 2 and 3 take 1, 2
// and 4 thousandths of a unit of any ink, and nothing but the page's dots takes ink.
InkModel SmallestInkModel(int32_t calculator_type, const std::vector<int32_t>& channel_codes);

std::vector<uint8_t> InkResource(const InkModel& model, std::endian order = std::endian::little);

}  // namespace velora
