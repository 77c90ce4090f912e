/*
 * Builds a small but complete model and packs a model into bytes that ReadResource accepts.
 * InkResource lets PutEntry write the entries into a buffer first, because the header holds the
 * total length. Header, index, pairs and entries then follow each other, and the digest over all
 * of them closes the file.
 */
#include "inkconsumption/resource_maker.h"

#include <array>
#include <stdexcept>

#include "common/byte_reader.h"
#include "common/byte_writer.h"
#include "inkconsumption/md5.h"
#include "inkconsumption/resource_reader.h"

namespace velora {
namespace {

using qxhr::ByteWriter;

constexpr size_t kHeaderSize = 48;
constexpr size_t kIndexSize = 16;
constexpr size_t kDigestSize = 16;

// By the alternatives of ParamDict::Value.
constexpr uint8_t kEntryTypes[] = {0, 2, 3, 4, 5};

// The count is one byte, hence 255 elements at most. An int64 list has index 5, past the five
// entry types, and is refused as well.
void PutEntry(ByteWriter& w, const InkModelValue& entry, std::endian order) {
  const auto put_list = [&]<class T>(const std::vector<T>& list) {
    if (entry.value.index() >= std::size(kEntryTypes) || list.size() > 255)
      throw std::invalid_argument("no entry can hold this value");
    w.U32(entry.id).U8(kEntryTypes[entry.value.index()]).U8(list.size()).U16(0);
    for (const T element : list)
      w.Bytes(std::bit_cast<std::array<uint8_t, sizeof(T)>>(qxhr::FromOrder(element, order)));
  };
  std::visit(put_list, entry.value);
}

}  // namespace

InkModel SmallestInkModel(int32_t calculator_type, const Ints& channel_codes) {
  const size_t channels = channel_codes.size();
  Doubles dot_amounts;
  // Rows are dot sizes, columns channels: two channels give 1e6, 1e6, 2e6, 2e6, 4e6, 4e6.
  for (const double amount : {1e6, 2e6, 4e6}) dot_amounts.insert(dot_amounts.end(), channels, amount);
  return {
      {VLIDS32_VL_CALCULATOR_TYPE, Ints{calculator_type}},
      {VLIDS32_TB_CHANNEL_CODES, channel_codes},
      {VLIDS32_TB_CHANNEL_FACTOR_DEFAULT, Ints{1}},
      {VLIDS32_TB_DSM_VALUES, Ints{1}},
      {VLIDS32_TB_DOT_CODES, Ints{0x101, 0x102, 0x103}},
      {VLIDS32_TB_DOT_AMOUNT, dot_amounts},
      {VLIDS32_TB_AMOUNT_DIVISOR, Doubles(channels, 1.0)},
      {VLIDS32_TB_FIXED_DOT_CODES, Ints{0x101}},
      // Passes of an inch, one for each line; a scan event every 10 seconds.
      {VLIDS32_TB_PASS_DOTS, Ints{300}},
      {VLIDS32_TB_PASS_RES, Ints{300}},
      {VLIDS32_TB_UNIT_PASSES, Doubles{1.0}},
      {VLIDS32_TB_UNIT_GROUP, Ints{1}},
      {VLIDS32_TB_PASS_TIME, Doubles{1.0}},
      {VLIDS32_TB_SCAN_INTERVAL, Doubles{10.0}},
      {VLIDS32_TB_DSM_SPEED, Doubles{500.0}},
      {VLIDS32_TB_DSM_TIME_A, Doubles{100.0}},
      {VLIDS32_TB_DSM_TIME_B, Doubles{100.0}},
  };
}

std::vector<uint8_t> InkResource(const InkModel& model, std::endian order) {
  constexpr size_t kPairs = kHeaderSize + kIndexSize;
  // The pairs' block is a count, four zero bytes and 8 bytes a pair: two entries give 64 + 8 + 16
  // = 88.
  const size_t count = model.size(), entries_at = kPairs + 8 + 8 * count;
  ByteWriter entries(order);
  for (const InkModelValue& entry : model) PutEntry(entries, entry, order);

  ByteWriter w(order);
  w.Bytes(kResourceSignature).Text(order == std::endian::big ? "MM" : "II").U16(0);
  // The length lands at offset 20 and the index's offset at 28, where ReadEntries looks for them.
  w.U32(entries_at + entries.size() + kDigestSize).U32(0).U32(kHeaderSize).Zeros(16);
  w.U32(0).U32(kPairs).U32(entries_at).U32(0);
  w.U32(count).U32(0);
  for (size_t i = 0; i < count; ++i) w.U32(model[i].id).U32(i);  // a key and a value, which nobody reads
  w.Bytes(entries.bytes());
  return w.Bytes(Md5(w.bytes())).Take();
}

}  // namespace velora
