// Damaged resource files, and jobs with models of any numbers and list lengths.
#include <cstring>

#include "inkconsumption/calculator.h"
#include "inkconsumption/resource_maker.h"
#include "inkconsumption/resource_reader.h"

namespace {

using velora::ParamDict;

// Takes list after list from the bytes: which value of the model, how many elements, the elements.
ParamDict ChangedModel(std::span<const uint8_t> bytes) {
  ParamDict values;
  // Reads the first byte, so the input must not be empty; the caller sees to that.
  for (const auto& [id, value] : velora::SmallestInkModel(bytes[0] % 3, {201, 202})) values.Set(id, value);
  // The reverse of the order above, so that an ink's position differs from its channel.
  values.Set(VLIDS32_VL_INK_ORDER, velora::Ints{202, 201});
  for (const uint32_t id : {VLIDS32_VL_SOURCE_RESOLUTION_X, VLIDS32_VL_SOURCE_RESOLUTION_Y,
                            VLIDS32_VL_IMAGE_SIZE_X, VLIDS32_VL_IMAGE_SIZE_Y})
    values.Set(id, velora::Ints{300});
  // Each list has two leading bytes: flags with a five-bit index, then a length in bytes, capped
  // at what is left. The bytes 0x42 and 9 give 9 / 4 = 2 integers for VLIDS32_VL_INK_ORDER; the
  // ninth byte begins the next list.
  for (bytes = bytes.subspan(1); bytes.size() > 2;) {
    const bool is_double = bytes[0] & 0x80;
    const uint32_t table = (is_double ? 0x2060000 : 0x2010000) + (bytes[0] & 0x1F);
    const uint32_t id = bytes[0] & 0x40 ? VLIDS32_VL_VERSION + (bytes[0] & 0x1F) : table;
    const size_t count = std::min(bytes.size() - 2, size_t{bytes[1]}) / (is_double ? 8 : 4);
    const auto take = [&](auto list) {
      if (count) std::memcpy(list.data(), bytes.data() + 2, count * sizeof(list[0]));
      // Moves on by at least two bytes even for an empty list, so the loop ends.
      bytes = bytes.subspan(2 + count * sizeof(list[0]));
      values.Set(id, std::move(list));
    };
    if (is_double)
      take(velora::Doubles(count));
    else
      take(velora::Ints(count));
  }
  return values;
}

// Swallows only standard exceptions; anything else still stops the run.
template <class Work>
void Try(Work&& work) {
  try {
    work();
  } catch (const std::exception&) {
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  Try([&] { velora::ReadResource({data, size}); });
  if (size == 0) return 0;
  const ParamDict values = ChangedModel({data, size});
  Try([&] {
    const auto calculator = velora::CreateCalculator(values);
    // The largest count drives the amounts far beyond the int32 range.
    const VL_DOT_COUNT dots[] = {{{1, 2, UINT64_MAX}}, {{3, 4, 5}}};
    // Each step has its own Try, so the later ones also run after a failure.
    Try([&] { calculator->AddDotCount(dots); });
    Try([&] { calculator->EndPage(); });
    Try([&] { calculator->EndJob(); });
  });
  return 0;
}
