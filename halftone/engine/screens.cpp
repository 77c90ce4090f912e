// Reads threshold screens, plain or coded in cells, the maps that give every ink its own, and the phases.
#include "halftone/engine/screens.h"

#include <algorithm>

#include "halftone/engine/error.h"

namespace qxhr {
namespace {

constexpr uint32_t kMatrix = 0x472EF9CF;
constexpr uint32_t kCells = 0x1E0DCBE7;
constexpr uint32_t kInkMap = 0xB82EF9FC;
constexpr uint32_t kDitherList = 0xA22EF9FC;
constexpr uint32_t kPhases = 0xFF0DCBE7;
constexpr uint32_t kPhaseList = 0xA10DCBE7;

constexpr int32_t kMaxLevel = 4080;

// The parsers rely on this not returning when the rule is broken: later lines divide by values
// that earlier ones have checked.
void Require(bool rule, int32_t error) {
  if (!rule) Refuse(error);
}

ThresholdScreen ParseMatrix(const ByteReader& screen) {
  ThresholdScreen matrix;
  Require(screen.U8(8) == 3 && screen.U8(9) == 3, 490052);
  matrix.width = screen.U16(12);
  matrix.height = screen.U16(14);
  Require(matrix.width > 0 && matrix.height > 0, 490054);
  Require(screen.I32(16) == kMaxLevel, 490053);
  // Whole bytes, then single bits: 2 and 0 make 16, 1 and 4 make 12.
  matrix.entry_bits = 8 * screen.U8(22) + screen.U8(23);
  Require(matrix.entry_bits == 16 || matrix.entry_bits == 12, 490056);
  // One shift is stored, and the direction says whether it applies to x or y.
  const uint8_t direction = screen.U8(26);
  Require(direction <= 1, 490055);
  (direction == 1 ? matrix.x_shift : matrix.y_shift) = screen.U16(24);
  Require(screen.U8(27) == 0, 490057);
  // The data offset is a 16-bit value at byte 10; bytes 12 to 15, where Body() would look, hold
  // the size here.
  matrix.data = screen.From(screen.U16(10));
  return matrix;
}

ThresholdScreen ParseCells(const ByteReader& screen) {
  ThresholdScreen cells;
  Require(screen.I32(8) == 2, 490052);
  const uint32_t entries = screen.U32(16);
  const uint32_t width = screen.U32(20), height = screen.U32(24);
  Require(entries == 8 || entries == 16, 490084);
  // Leaves 4 x 2, 2 x 4 and 4 x 4. No side can be 0, which the remainders below depend on.
  Require(width <= 4 && height <= 4 && width * height == entries, 490083);
  cells.cell_width = static_cast<int32_t>(width);
  cells.cell_height = static_cast<int32_t>(height);

  cells.width = screen.I32(32);
  cells.height = screen.I32(36);
  Require(cells.width > 0 && cells.height > 0, 490082);
  Require(cells.width % cells.cell_width == 0, 490085);
  Require(cells.height % cells.cell_height == 0, 490086);
  // Multiplied in 64 bits, as two 32-bit sizes can overflow. Since the stored cell count has 32
  // bits, this also keeps the number of thresholds below 2^36.
  Require(
      screen.U32(28) == static_cast<uint64_t>(cells.width) * static_cast<uint64_t>(cells.height) / entries,
      490087);
  Require(screen.I32(40) == kMaxLevel, 490081);

  cells.x_shift = screen.I32(52);
  cells.y_shift = screen.I32(56);
  Require(cells.x_shift == 0 || cells.y_shift == 0, 490088);
  // A shift moves whole cells: with cells 4 wide, 4 and 8 pass, 3 does not.
  Require(cells.x_shift >= 0 && cells.x_shift % cells.cell_width == 0, 490089);
  Require(cells.y_shift >= 0 && cells.y_shift % cells.cell_height == 0, 490090);
  Require(screen.I32(60) == 0, 490091);
  Require(screen.U32(12) == uint64_t{72} + screen.U32(68), 490080);
  cells.data = Body(screen);
  return cells;
}

ThresholdScreen ParseScreen(const ByteReader& screen) {
  if (Signature(screen) == kMatrix) return ParseMatrix(screen);
  Require(Signature(screen) == kCells, 490051);
  return ParseCells(screen);
}

// The member of a list of screens, or the resource itself.
int32_t DitherMember(EngineResourceCache& cache, int32_t list_id) {
  // Other signatures pass unchecked here; ScreensBySlot and ParseScreen sort them out. Fetching
  // the id again there reads the cache's copy.
  const ByteReader list = cache.Get(list_id, ResourceKind::kDitherList);
  return Signature(list) == kDitherList ? FirstEntry(list).I16(0) : list_id;
}

int32_t PhaseMember(EngineResourceCache& cache, int32_t list_id) {
  const ByteReader list = cache.Get(list_id, ResourceKind::kPhaseList);
  if (Signature(list) == kPhases) return list_id;
  Require(Signature(list) == kPhaseList, 490051);
  return FirstEntry(list).I16(0);
}

// The screen of every slot: that of a map's entry, or the member itself.
std::vector<int32_t> ScreensBySlot(EngineResourceCache& cache, int32_t member_id, size_t ink_count) {
  const ByteReader member = cache.Get(member_id, ResourceKind::kDitherMember);
  // Without a map all slots name one id and so share one screen.
  if (Signature(member) != kInkMap) return std::vector<int32_t>(ink_count, member_id);

  const uint8_t form = member.U8(8), count = member.U8(9);
  Require(form == 1 || form == 2, 510052);
  Require(count <= 32, 510055);
  // Form 2 stores the offset of its entries at byte 16, where the entries of form 1 begin.
  Require(form == 1 || member.U8(10) == 1, 510056);
  // A map may have more entries than the set has inks, and the surplus is ignored; fewer would
  // leave an ink without a screen.
  Require(ink_count <= count, 510053);
  std::vector<int32_t> ids;
  for (const ByteReader& entry : member.Records(form == 1 ? 16 : member.U32(16), ink_count, 2))
    ids.push_back(entry.U16(0));
  return ids;
}

PhaseTable ParsePhases(const ByteReader& phases, int32_t set_kind) {
  Require(Signature(phases) == kPhases, 500051);
  const int32_t mode = Form(phases);
  Require(mode == 1 || mode == 2, 500052);
  if (mode != set_kind) throw BadResource("phases of another kind of ink set");
  // The slot count is only stored here; Phase() checks each slot against it.
  return PhaseTable(Body(phases), phases.I32(16));
}

uint16_t PackedEntry(const ByteReader& data, uint64_t index) {
  // Two entries share three bytes. From 21 43 65, entry 0 reads 0x4321 at byte 0 and keeps 0x321;
  // entry 1 reads 0x6543 at byte 1 and keeps 0x654.
  const uint16_t pair = data.U16(index * 3 / 2);
  return (index % 2 ? pair >> 4 : pair) & 0xFFF;
}

}  // namespace

// Resolves both lists, then parses each distinct screen once. The screens refer to bytes of the
// cache, so it has to outlive any call of Thresholds().
ScreenSet OZR_LoadScreenSet(EngineResourceCache& cache, int32_t dither_list_id, int32_t phase_list_id,
                            const InkSetDefinition& ink_set) {
  ScreenSet set;
  std::map<int32_t, std::shared_ptr<const ThresholdScreen>> screens;  // by id
  size_t slot = 0;
  for (const int32_t id :
       ScreensBySlot(cache, DitherMember(cache, dither_list_id), ink_set.ink_list.size())) {
    // Empty when the id is new; slots with the same id receive the same object.
    auto& screen = screens[id];
    if (!screen)
      screen = std::make_shared<const ThresholdScreen>(ParseScreen(cache.Get(id, ResourceKind::kScreen)));
    set.screens[slot++] = screen;
  }
  set.phases =
      ParsePhases(cache.Get(PhaseMember(cache, phase_list_id), ResourceKind::kPhaseTable), ink_set.set_kind);
  return set;
}

std::vector<uint16_t> ThresholdScreen::Thresholds() const {
  const auto columns = static_cast<uint64_t>(width), rows = static_cast<uint64_t>(height);
  const uint64_t count = columns * rows;
  // Tested before the vector is allocated, so a size that the data cannot back costs no memory. 16
  // x 16 entries of 12 bits need 384 bytes.
  if (!data.Holds(0, (count * static_cast<uint64_t>(entry_bits) + 7) / 8))
    throw BadResource("screen ends early");

  std::vector<uint16_t> thresholds(count);
  if (cell_width == 0) {
    for (uint64_t i = 0; i < count; ++i)
      thresholds[i] = entry_bits == 12 ? PackedEntry(data, i) : data.U16(2 * i);
  } else {
    // The upper four bits of a position name the entry of its cell that holds the threshold.
    const auto across = static_cast<uint64_t>(cell_width), down = static_cast<uint64_t>(cell_height);
    for (uint64_t i = 0; i < count; ++i) {
      const uint64_t x = i % columns, y = i / columns;
      // With 8 columns and cells of 4 x 2, position (5, 1) lies in the cell that starts at 8 and
      // is its entry 1 x 4 + 1 = 5, stored at 13.
      const uint64_t cell = (y / down * (columns / across) + x / across) * across * down;
      const uint64_t entry = data.U16(2 * (cell + y % down * across + x % across)) >> 12;
      // Four bits reach 15, so this can only happen in cells of 8 entries.
      if (entry >= across * down) throw BadResource("bad cell of a screen");
      thresholds[i] = data.U16(2 * (cell + entry)) & 0xFFF;
    }
  }
  // Only plain 16-bit entries can fail this, as the others are masked to twelve bits.
  if (std::any_of(thresholds.begin(), thresholds.end(), [](uint16_t t) { return t > 4095; }))
    throw BadResource("threshold out of range");
  return thresholds;
}

int32_t PhaseTable::Phase(int32_t slot, int32_t size, int32_t part) const {
  Require(slot >= 0 && slot < count_, 500053);
  // A slot has six bytes, three for x and then three for y; `part` is the offset of the wanted
  // three.
  const ByteReader entry = entries_.Slice(static_cast<uint64_t>(slot) * 6 + static_cast<uint64_t>(part), 3);
  Require(entry.U8(1) != 0, 500054);
  // The product needs 64 bits, and the division drops the fraction before the addend: size 7 with
  // 1, 2, 3 gives 3 + 3 = 6.
  return static_cast<int32_t>(int64_t{size} * entry.U8(0) / entry.U8(1)) + entry.U8(2);
}

}  // namespace qxhr
