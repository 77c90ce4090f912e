#include "inkconsumption/resource_maker.h"

#include <array>
#include <stdexcept>
#include <string_view>

#include "inkconsumption/md5.h"
#include "inkconsumption/resource_reader.h"

namespace velora {
namespace {

constexpr size_t kHeaderSize = 48;
constexpr size_t kIndexSize = 16;
constexpr size_t kDigestSize = 16;

class Writer {
 public:
  explicit Writer(std::endian order) : order_(order) {}

  template <class T>
  void Put(T value) {
    const auto bytes = std::bit_cast<std::array<uint8_t, sizeof(T)>>(value);
    if (order_ == std::endian::native)
      bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    else
      bytes_.insert(bytes_.end(), bytes.rbegin(), bytes.rend());
  }
  template <class Bytes>
  void PutBytes(const Bytes& bytes) {
    bytes_.insert(bytes_.end(), std::begin(bytes), std::end(bytes));
  }
  std::vector<uint8_t>& bytes() { return bytes_; }

 private:
  std::endian order_;
  std::vector<uint8_t> bytes_;
};

// By the alternatives of ParamDict::Value.
constexpr uint8_t kEntryTypes[] = {0, 2, 3, 4, 5};

void PutEntry(Writer& w, const InkModelValue& entry) {
  const auto put_list = [&](const auto& list) {
    if (entry.value.index() >= std::size(kEntryTypes) || list.size() > 255)
      throw std::invalid_argument("no entry can hold this value");
    w.Put(entry.id);
    w.Put(kEntryTypes[entry.value.index()]);
    w.Put(static_cast<uint8_t>(list.size()));
    w.Put(uint16_t{0});
    for (const auto element : list) w.Put(element);
  };
  std::visit(put_list, entry.value);
}

}  // namespace

InkModel SmallestInkModel(int32_t calculator_type, const Ints& channel_codes) {
  const size_t channels = channel_codes.size();
  Doubles dot_amounts;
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
  constexpr uint32_t kPairs = kHeaderSize + kIndexSize;
  const uint32_t count = static_cast<uint32_t>(model.size());
  const uint32_t entries_at = kPairs + 8 + 8 * count;
  Writer entries(order);
  for (const InkModelValue& entry : model) PutEntry(entries, entry);

  Writer w(order);
  w.PutBytes(kResourceSignature);
  w.PutBytes(std::string_view(order == std::endian::big ? "MM" : "II"));
  w.Put(uint16_t{0});
  w.Put(static_cast<uint32_t>(entries_at + entries.bytes().size() + kDigestSize));
  w.Put(uint32_t{0});
  w.Put(uint32_t{kHeaderSize});
  w.Put(uint64_t{0});
  w.Put(uint64_t{0});

  for (const uint32_t field : {0u, kPairs, entries_at, 0u}) w.Put(field);

  w.Put(count);
  w.Put(uint32_t{0});
  for (uint32_t i = 0; i < count; ++i) {  // a key and a value for each entry, which nobody reads
    w.Put(model[i].id);
    w.Put(i);
  }
  w.PutBytes(entries.bytes());
  w.PutBytes(Md5(w.bytes()));
  return std::move(w.bytes());
}

}  // namespace velora
