/*
 * Turns an ink set number, the bits per colour and a substitute code into a filled
 * `InkSetDefinition`. Numbers in the device range are built by counting; other numbers are
 * searched in a constexpr table, whose rows leave out lists that match the ink list. The lists are
 * copied out with those gaps filled, and the top levels come from the row or from the dot bits.
 * Unknown numbers and unsuitable bits give an empty optional. Nothing is kept between calls.
 */
#include "halftone/engine/ink_sets.h"

#include <algorithm>
#include <initializer_list>
#include <numeric>

namespace qxhr {
namespace {

// A list with room for 12 codes that can live in a constexpr table, where a vector could not.
// `count` tells used entries from the zero padding, which matters because 0 is itself an ink code.
struct Codes {
  std::array<int16_t, 12> codes{};
  size_t count = 0;

  // More than 12 codes would write past the array; in the constexpr table that stops the build.
  constexpr Codes(std::initializer_list<int16_t> list = {}) : count(list.size()) {
    std::copy(list.begin(), list.end(), codes.begin());
  }
  std::vector<int32_t> List() const { return {codes.begin(), codes.begin() + count}; }
  std::vector<int32_t> ListOr(const Codes& other) const { return count ? List() : other.List(); }
};

// Empty orders equal the ink list. A set with its own output order also has its own levels, and needs a job
// with the level flags.
struct InkSetRow {
  int32_t id;
  Codes inks;
  // May leave out inks as well as reorder them: set 26 has ink 18 but no plane for it.
  Codes planes = {};
  Codes output = {};
  // In the rows that fill it, this runs in step with `output`, with 257 and 258 where that has 4
  // and 5.
  Codes halftone = {};
  // One top level per entry of `inks`, in the same order: set 11 gives 5, 5, 3, 3 to inks 1, 2, 3,
  // 0.
  Codes levels = {};
};

constexpr int32_t kLevelFlags = 0xF0;  // of bit_per_color

// The numbers have gaps, such as 21 to 23, so a row's position is not its id. An empty `{}` holds
// the place of a list when a later one follows, as in set 11.
constexpr InkSetRow kInkSets[] = {
    {0, {0}},
    {1, {1, 2, 3, 0}},
    {2, {1, 2, 3}},
    {3, {1, 2, 3, 0, 4, 5}, {1, 4, 2, 5, 3, 0}},
    {4, {1, 2, 3, 0, 4, 5, 6}, {1, 4, 2, 5, 3, 0, 6}},
    {5, {1, 2, 3, 0}},
    {6, {1, 2, 3, 0, 4, 5, 7}, {1, 4, 2, 5, 3, 0, 7}},
    {7, {1, 2, 3, 0, 8, 9, 10}, {1, 8, 2, 9, 3, 0, 10}},
    {8, {1, 2, 3, 0, 8, 9}, {1, 8, 2, 9, 3, 0}},
    {9, {1, 2, 3, 0, 4, 5, 7, 11}, {1, 4, 2, 5, 3, 0, 7, 11}},
    {10, {1, 2, 3, 12, 8, 9, 10, 13}, {1, 8, 2, 9, 3, 12, 10, 13}},
    {11, {1, 2, 3, 0}, {}, {1, 2, 3, 0, 4, 5}, {1, 2, 3, 0, 257, 258}, {5, 5, 3, 3}},
    {12, {1, 2, 3, 0, 8, 14, 10}, {1, 8, 2, 14, 3, 0, 10}},
    {13, {1, 2, 3, 0, 8, 14}, {1, 8, 2, 14, 3, 0}},
    {14, {1, 2, 3, 12, 8, 14, 10, 13}, {1, 8, 2, 14, 3, 12, 10, 13}},
    {15, {1, 2, 3, 0, 4, 5, 14, 15}, {1, 4, 2, 5, 3, 0, 14, 15}},
    {16, {1, 2, 3, 0, 4, 5, 7, 11, 14, 15}, {1, 4, 2, 5, 3, 0, 7, 11, 14, 15}},
    {17, {1, 2, 3, 0, 15, 14, 10}, {1, 15, 2, 14, 3, 0, 10}},
    {18, {1, 2, 3, 12, 13}},
    {19, {1, 2, 3, 12, 15, 14, 10, 13}, {1, 15, 2, 14, 3, 12, 10, 13}},
    {20, {1, 2, 3, 0, 4, 5, 14, 15, 16}, {1, 4, 2, 5, 3, 0, 14, 15, 16}},
    {24, {1, 2, 3, 0, 17}},
    {25, {1, 2, 3, 0, 4, 5, 17}, {1, 2, 3, 0, 17}},
    {26, {1, 2, 3, 0, 18}, {1, 2, 3, 0}},
    {27, {1, 2, 3, 0, 8, 14, 9, 10}, {1, 8, 2, 14, 3, 0, 9, 10}},
    {28, {1, 2, 3, 12, 4, 5, 13}, {1, 2, 3, 12, 13}},
    {29, {1, 2, 3, 0, 4, 5, 14, 7}, {1, 4, 2, 5, 3, 0, 14, 7}},
    {30, {1, 2, 3, 0, 4, 5, 14, 7, 19}, {1, 4, 2, 5, 3, 0, 14, 7, 19}},
    {31, {1, 2, 3, 0, 4, 5, 14, 7, 16, 19}, {1, 4, 2, 5, 3, 0, 14, 7, 16, 19}},
    {33, {1, 2, 3, 0, 15, 14, 10, 16}, {1, 15, 2, 14, 3, 0, 10, 16}},
    {34, {1, 2, 3, 0, 16}},
    {35, {1, 2, 3, 0, 16, 10}},
    {36, {1, 2, 3, 0, 16, 20, 10}},
    {37, {1, 2, 3, 12, 4, 5, 7, 13}, {1, 4, 2, 5, 3, 12, 7, 13}},
    {38, {1, 2, 3, 12, 4, 5, 7, 11, 14, 15, 9, 13}, {1, 4, 2, 5, 3, 12, 7, 11, 14, 15, 9, 13}},
    {39, {1, 2, 3, 0, 4, 5, 7, 16}, {1, 4, 2, 5, 3, 0, 7, 16}},
    {40, {1, 2, 3, 12, 4, 5, 7, 11, 13}, {1, 4, 2, 5, 3, 12, 7, 11, 13}},
    {41, {1, 2, 3, 12, 4, 5, 14, 15, 9, 13}, {1, 4, 2, 5, 3, 12, 14, 15, 9, 13}},
    {42, {1, 2, 3, 12, 4, 5, 7, 21, 11, 13}, {1, 4, 2, 5, 3, 12, 7, 21, 11, 13}},
    {43, {1, 2, 3, 0, 8, 7}, {1, 8, 2, 7, 3, 0}},
    {44,
     {1, 2, 3, 0, 8, 7},
     {1, 8, 2, 7, 3, 0},
     {1, 2, 3, 0, 4, 5, 8, 7},
     {1, 2, 3, 0, 257, 258, 8, 7},
     {5, 5, 3, 3, 3, 3}},
    {45, {1, 2, 3, 0, 8, 14, 9, 7}, {1, 8, 2, 14, 3, 0, 9, 7}},
    {46, {1, 2, 3, 0, 14, 15}, {1, 14, 2, 15, 3, 0}},
    {47, {1, 2, 3, 0, 8, 15, 16}, {1, 8, 2, 15, 3, 0, 16}},
    {48, {1, 2, 3, 0, 4, 5, 7, 14, 8, 16}, {1, 4, 2, 5, 3, 0, 7, 14, 8, 16}},
    {49, {1, 2, 3, 0, 4, 5, 22}, {1, 4, 2, 5, 3, 0, 22}},
    {50, {1, 2, 3, 0, 4, 5, 7, 11, 14, 15, 9, 23}, {1, 4, 2, 5, 3, 0, 7, 11, 14, 15, 9, 23}},
    {51, {1, 2, 3, 12, 4, 5, 7, 11, 9, 13, 23}, {1, 4, 2, 5, 3, 12, 7, 11, 9, 13, 23}},
    {52, {1, 2, 3, 12, 21, 13}},
    {53, {1, 2, 3, 0, 24, 25}},
    {54, {1, 2, 3, 12, 7, 13}},
    {55,
     {1, 2, 3, 12, 7, 13},
     {},
     {1, 2, 3, 12, 4, 5, 7, 13},
     {1, 2, 3, 12, 257, 258, 7, 13},
     {5, 5, 3, 3, 3, 3}},
    {56, {1, 2, 3, 0, 4, 5, 7, 8, 16, 10}, {1, 4, 2, 5, 3, 0, 7, 8, 16, 10}},
    {57, {1, 2, 3, 0, 14, 16}},
    {58, {1, 2, 3, 0, 4, 5, 7, 21, 11, 8}, {1, 4, 2, 5, 3, 0, 7, 21, 11, 8}},
    {59, {1, 2, 3, 0, 4, 5, 7, 8, 16, 10, 26}, {1, 4, 2, 5, 3, 0, 7, 8, 16, 10, 26}},
    {60, {1, 2, 3, 0, 16, 10, 26}},
    {61, {1, 2, 3, 0, 14, 15, 16, 10, 22, 27}},
    {62, {1, 2, 3, 0, 4, 5, 7, 10, 22, 27}, {1, 4, 2, 5, 3, 0, 7, 10, 22, 27}},
};

constexpr int32_t kFirstDeviceSet = 1008, kLastDeviceSet = 1016;  // 1000 + ink count

// Codes count from 1, so there is no code 0 to replace and a nonzero substitute is refused. Number
// 1008 gives inks 1 to 8 with dither indexes 0 to 7.
std::optional<InkSetDefinition> DeviceInkSet(int32_t ink_count, int32_t bit_per_color, int32_t substitute) {
  if (substitute != 0 || bit_per_color == kLayeredDots) return std::nullopt;
  InkSetDefinition set;
  set.ink_list.resize(static_cast<size_t>(ink_count));
  std::iota(set.ink_list.begin(), set.ink_list.end(), 1);
  set.dither_index.resize(set.ink_list.size());
  std::iota(set.dither_index.begin(), set.dither_index.end(), 0);
  // With 2 dot bits the top level is (1 << 2) - 1 = 3.
  set.level_max.assign(set.ink_list.size(), (1 << DotBits(bit_per_color)) - 1);
  set.plane_list = set.output_order = set.halftone_order = set.ink_list;
  set.set_kind = InkSetDefinition::kDeviceSet;
  return set;
}

}  // namespace

std::optional<InkSetDefinition> OZR_LookupInkSet(int32_t id, int32_t bit_per_color, int32_t substitute) {
  if (id >= kFirstDeviceSet && id <= kLastDeviceSet)
    return DeviceInkSet(id - 1000, bit_per_color, substitute);

  const auto row =
      std::find_if(std::begin(kInkSets), std::end(kInkSets), [=](auto& r) { return r.id == id; });
  if (row == std::end(kInkSets)) return std::nullopt;
  const bool level_flags = (bit_per_color & kLevelFlags) != 0;
  // Level flags and own levels must come together: set 11 without flags and set 1 with flags both
  // give nothing.
  if (level_flags != (row->levels.count > 0)) return std::nullopt;
  if (level_flags && bit_per_color != kLayeredDots) return std::nullopt;

  InkSetDefinition set;
  set.ink_list = row->inks.List();
  set.plane_list = row->planes.ListOr(row->inks);
  set.halftone_order = row->halftone.ListOr(row->inks);
  set.output_order = row->output.ListOr(row->inks);
  // Done on the copy, so the other lists keep their 0: set 1 with substitute 12 is output as 1, 2,
  // 3, 12.
  std::replace(set.output_order.begin(), set.output_order.end(), 0, substitute);
  set.level_max = row->levels.List();
  if (!level_flags) set.level_max.assign(set.ink_list.size(), (1 << DotBits(bit_per_color)) - 1);

  set.dither_index.resize(set.ink_list.size());
  std::iota(set.dither_index.begin(), set.dither_index.end(), 0);
  // Six inks get 1, 2, 3, 0, 4, 5. With three or fewer there is no fourth place to write, and the
  // plain count stays.
  if (set.ink_list.size() > 3)
    std::copy_n(std::begin({1, 2, 3, 0}), 4, set.dither_index.begin());  // black first
  return set;
}

}  // namespace qxhr
