/*
 * Builds the masks by which two scans share the dots of one line, and applies them. The NmMasks
 * constructor prepares the number sequences, the word mask and the patterns of fixed length that
 * the rules use; StartPage then maps the page's inks to places, without which Definition finds
 * nothing. From a definition, Pattern hands out a cached NmMaskPattern or has Make build one,
 * whose Row gives the bytes for one row and phase. The two functions at the end lay such rows over
 * a line.
 */
#include "nozzlemap/masks.h"

#include <algorithm>
#include <numeric>

namespace qxhr {
namespace {

constexpr int kPatternBytes = 64;  // a row of the 64-bit families: eight patterns
constexpr int kLeastPeriod = 64;   // short rows are stored repeated, so that masking runs in long steps

// The generator's values in the order in which it visits them from the largest one on.
std::vector<uint8_t> Sequence(const std::vector<uint8_t>& stored, int modulus, bool with_zero) {
  // A stored sequence wins. Otherwise modulus 64 starts at 63 and yields 58 first; the 64 steps
  // visit every number once, so leaving out zero gives 63 values.
  if (!stored.empty()) return stored;
  std::vector<uint8_t> sequence;
  int x = modulus - 1;
  for (int i = 0; i < modulus; ++i) {
    x = (13 * x + 7) % modulus;
    if (x || with_zero) sequence.push_back(uint8_t(x));
  }
  return sequence;
}

void PutPattern(uint64_t pattern, uint8_t* bytes) {
  for (int i = 0; i < 8; ++i) bytes[i] = uint8_t(pattern >> (56 - 8 * i));
}

// An unknown code gets place 0, the same as the first code.
int PlaceOf(std::span<const uint8_t> codes, uint8_t code) {
  const auto found = std::find(codes.begin(), codes.end(), code);
  return found == codes.end() ? 0 : int(found - codes.begin());
}

}  // namespace

NmMaskPattern::NmMaskPattern(int rows, int blocks, int width) : rows_(rows), blocks_(blocks), width_(width) {
  constexpr int64_t kMostBytes = 1 << 28;  // a real head's masks take well below a megabyte
  NmCheck(rows >= 1 && blocks >= 1 && width >= 1, 10304);
  // Rounds the period up to a multiple of width that is at least 64: width 3 gives 66, width 64
  // gives 64, width 100 gives 100.
  period_ = width * ((kLeastPeriod + width - 1) / width);
  NmCheck(int64_t{rows} * blocks <= kMostBytes / (2 * period_), 10304);
  // Every row is held for two periods, so that a full period can be read from any phase below
  // width.
  for (auto& side : sides_) side.resize(size_t(rows) * blocks * 2 * period_);
}

// Accepts positions outside the pattern: the block is clamped, the row wraps and so does the
// phase, with -4 becoming 60 at width 64. The row must not be negative, and side is 1 or 2.
NmMaskRow NmMaskPattern::Row(int side, int block, int64_t row, int64_t phase) const {
  const size_t at = (size_t(std::clamp(block, 0, blocks_ - 1)) * rows_ + size_t(row % rows_)) * 2 * period_;
  return {sides_[side - 1].data() + at + (phase % width_ + width_) % width_, period_};
}

void NmMaskPattern::SetSide(int side, int block, int row, std::span<const uint8_t> bytes) {
  uint8_t* out = sides_[side - 1].data() + (size_t(block) * rows_ + row) * 2 * period_;
  for (int i = 0; i < 2 * period_; ++i) out[i] = bytes[i % width_];
}

// Side 2 is the complement, so the two sides together let each dot through exactly once.
void NmMaskPattern::SetRow(int block, int row, std::span<const uint8_t> bytes) {
  SetSide(1, block, row, bytes);
  std::vector<uint8_t> others(bytes.begin(), bytes.end());
  for (uint8_t& byte : others) byte = ~byte;
  SetSide(2, block, row, others);
}

NmMasks::NmMasks(const NmResource& resource)
    : resource_(resource),
      sequence_63_(Sequence(resource.sequence_63, 64, false)),
      sequence_31_(Sequence(resource.sequence_31, 32, false)),
      phase_sequence_(Sequence(resource.phase_sequence, 32, true)) {
  for (const NmMaskDefinition& mask : resource.masks) {
    // The first word mask fills both sides and later ones are passed over; one without rows ends
    // the search and leaves them empty.
    if (!(mask.flags & (kNmMaskWordByParity | kNmMaskWord)) || !word_[0].empty()) continue;
    NmCheck(mask.rows <= 1, 10804);
    if (mask.rows < 1) break;
    const uint32_t value = uint32_t(int32_t{mask.values.empty() ? int16_t{0} : mask.values[0]});
    const uint32_t word = value | value << 8 | value << 16 | value << 24;
    for (int i = 0; i < 2 * kLeastPeriod; ++i) {
      word_[0].push_back(uint8_t(word >> (i % 4 * 8)));
      word_[1].push_back(uint8_t(~word >> (i % 4 * 8)));
    }
  }
  if (resource.has(kNmUnitInkMasks))
    mask_codes_ = resource.has(kNmUnitRescan) ? resource.positions.inks.size() : resource.ink_positions;

  // What the rules use is made now, and a resource that lacks it is refused before the page.
  for (const NmMode& mode : resource.modes)
    for (const NmRule& rule : mode.rules)
      for (const int16_t id : rule.mask_ids)
        for (size_t code = 0; id >= 0 && code < mask_codes_; ++code) {
          // The list holds one entry per ink code for each mask id: id 2 with 4 codes and code 1
          // is entry 9. Entries that lead nowhere are skipped, not refused.
          const size_t entry = code + size_t(id) * mask_codes_;
          if (entry >= resource.mask_list.size() ||
              size_t(resource.mask_list[entry]) >= resource.masks.size())
            continue;
          // A mask without a length of its own is left for later, as its pattern depends on the
          // run.
          const NmMaskDefinition& mask = resource.masks[resource.mask_list[entry]];
          if (mask.flags & kNmMaskPattern && mask.rows > 0) Pattern(mask, 0);
        }
}

// Has to run before Definition or Phase is asked about the page's inks, since both go by the ink's
// index in ink_codes.
void NmMasks::StartPage(std::span<const uint8_t> ink_codes) {
  const auto rows = std::span(resource_.row_codes).first(resource_.ink_positions);
  const auto masks = resource_.has(kNmUnitRescan) ? std::span<const uint8_t>(resource_.positions.inks) : rows;
  ink_places_.clear();
  phase_places_.clear();
  for (const uint8_t code : ink_codes) {
    ink_places_.push_back(resource_.has(kNmUnitInkMasks) ? PlaceOf(masks, code) : 0);
    phase_places_.push_back(PlaceOf(rows, code));
  }
}

const NmMaskDefinition* NmMasks::Definition(int mask_id, int ink) const {
  if (mask_id < 0 || mask_id >= resource_.mask_ids || ink < 0 || size_t(ink) >= ink_places_.size())
    return nullptr;
  const size_t entry = ink_places_[ink] + size_t(mask_id) * mask_codes_;
  const int index = entry < resource_.mask_list.size() ? resource_.mask_list[entry] : -1;
  return index < 0 || size_t(index) >= resource_.masks.size() ? nullptr : &resource_.masks[index];
}

const NmMaskPattern* NmMasks::Pattern(const NmMaskDefinition& definition, int run) {
  const NmMaskDefinition* mask = &definition;
  // A definition without rows takes the length of the run, so it can have several patterns in the
  // cache, one for each length.
  const int rows = definition.rows > 0 ? definition.rows : run;
  if (rows < 1) return nullptr;
  if (definition.rows <= 0) {
    // Another definition of the same kind may say what this one looks like at that length.
    const auto same =
        std::find_if(resource_.masks.begin(), resource_.masks.end(), [&](const NmMaskDefinition& other) {
          return other.rows == rows && other.flags == mask->flags && other.low == mask->low &&
                 other.high == mask->high && other.table == mask->table && other.step == mask->step &&
                 other.stored_width == mask->stored_width && other.stored_table == mask->stored_table;
        });
    if (same != resource_.masks.end()) mask = &*same;
  }
  // The key holds the address of a definition, so resource_.masks must stay in place while the
  // cache is used.
  const auto key = std::make_pair(mask, rows);
  auto found = patterns_.find(key);
  if (found == patterns_.end())
    found = patterns_.emplace(key, NmAllocating(10304, [&] { return Make(*mask, rows); })).first;
  return &found->second;
}

NmMaskRow NmMasks::Word(int side) const {
  const auto& word = word_[side - 1];
  return word.empty() ? NmMaskRow{} : NmMaskRow{word.data(), kLeastPeriod};
}

int NmMasks::Phase(int64_t scan, int group, int ink) const {
  const int64_t steps = int64_t(phase_sequence_.size());
  const auto& table = resource_.phase_table;
  int offset = 0;
  if (!table.empty() && resource_.ink_positions > 0 && size_t(ink) < phase_places_.size()) {
    const int groups = int(table.size()) / resource_.ink_positions;
    // Groups past the table's last use that last one. Ink place 2 in group 1 with 4 ink positions
    // is entry 6.
    const size_t at =
        phase_places_[ink] + size_t(std::max(std::min(group, groups - 1), 0)) * resource_.ink_positions;
    if (at < table.size()) offset = table[at];
  }
  // Brings a negative scan to zero or above without changing its place in the cycle: with 32
  // steps, -40 becomes 24.
  if (scan < 0) scan += (1 - scan / steps) * steps;
  return 4 * phase_sequence_[(scan + offset) % steps];
}

NmMaskPattern NmMasks::Make(const NmMaskDefinition& mask, int rows) const {
  if (mask.flags & (kNmMaskRotating63 | kNmMaskRotating31)) return Rotating(mask, rows);
  if (mask.flags & (kNmMaskSpread63 | kNmMaskSpread31)) return Spread(mask, rows);
  if (mask.flags & kNmMaskThreshold) return Thresholds(mask, rows);
  return Stored(mask, rows);
}

const std::vector<uint8_t>& NmMasks::SequenceOf(const NmMaskDefinition& mask) const {
  return mask.flags & (kNmMaskRotating63 | kNmMaskSpread63) ? sequence_63_ : sequence_31_;
}

// A row's value, or its share of the range of levels.
int NmMasks::Level(const NmMaskDefinition& mask, int row, int rows) const {
  if (size_t(row) < mask.values.size()) return mask.values[row];
  // Low 1, high 32 and 64 rows give 1 for row 0 and 17 for row 31; the last row comes to 33 and is
  // cut to high.
  return int(std::min<int64_t>(mask.low + int64_t{mask.high - mask.low + 1} * (row + 1) / rows, mask.high));
}

NmMaskPattern NmMasks::Rotating(const NmMaskDefinition& mask, int rows) const {
  const int bits = mask.flags & kNmMaskRotating63 ? 1 : 2;
  const auto& sequence = SequenceOf(mask);
  NmMaskPattern result(rows, int(resource_.phase_offsets.size()), kPatternBytes);
  for (int block = 0; block < result.blocks(); ++block) {
    // The place in the sequence runs on from row to row, while each row starts again from its base
    // pattern: row 0 uses the first eight entries, row 1 the next eight.
    size_t at = 0;
    for (int row = 0; row < rows; ++row) {
      // Computed levels are lowered by one to index the base patterns from 0; stored values are
      // taken as indexes directly.
      const int base = mask.values.empty() ? std::max(Level(mask, row, rows) - 1, 0) : Level(mask, row, rows);
      NmCheck(base >= 0 && size_t(base) < resource_.base_patterns.size() / 2, 10129);
      uint64_t pattern =
          uint64_t{resource_.base_patterns[2 * base]} << 32 | resource_.base_patterns[2 * base + 1];
      uint8_t bytes[kPatternBytes];
      for (int i = 0; i < kPatternBytes; i += 8) {
        pattern = std::rotr(pattern, (sequence[at] + resource_.phase_offsets[block]) * bits % 64);
        PutPattern(pattern, bytes + i);
        at = (at + 1) % sequence.size();
      }
      result.SetRow(block, row, bytes);
    }
  }
  return result;
}

NmMaskPattern NmMasks::Spread(const NmMaskDefinition& mask, int rows) const {
  constexpr int kRowsApart = 180;  // between the patterns that stand side by side in a row
  const int bits = mask.flags & kNmMaskSpread63 ? 1 : 2, period = 64 / bits;
  const auto& base = mask.flags & kNmMaskSpread63 ? resource_.spread_63 : resource_.spread_31;
  const auto& sequence = SequenceOf(mask);
  NmCheck(base.size() >= 2, 10129);
  // The rows repeat when all turns together are whole ones.
  const int turn = std::accumulate(sequence.begin(), sequence.end(), 0) % period;
  // The generated sequence of 63 values adds up to 2016, which leaves 32 of 64, so two rounds
  // close the circle and 126 rows suffice.
  const int repeats = turn ? period / std::gcd(period, turn) : 1;
  NmMaskPattern result(std::min(int(sequence.size()) * repeats, rows), 1, kPatternBytes);

  std::vector<uint64_t> patterns;
  uint64_t pattern = uint64_t{base[0]} << 32 | base[1];
  // A row takes eight patterns 180 apart, the last of them 1260 further on, so that many more are
  // made than there are rows.
  for (int step = 0; step < result.rows() + 7 * kRowsApart; ++step) {
    pattern = std::rotr(pattern, bits * sequence[step % sequence.size()] % 64);
    patterns.push_back(pattern);
  }
  for (int row = 0; row < result.rows(); ++row) {
    uint8_t bytes[kPatternBytes];
    for (int i = 0; i < 8; ++i) PutPattern(patterns[row + kRowsApart * i], bytes + 8 * i);
    result.SetRow(0, row, bytes);
  }
  return result;
}

NmMaskPattern NmMasks::Thresholds(const NmMaskDefinition& mask, int rows) const {
  NmCheck(size_t(mask.table) < resource_.thresholds.size() && mask.width >= 1, 10129);
  const NmByteTable& table = resource_.thresholds[mask.table];
  NmCheck(table.width >= 1 && table.height >= 1, 10129);
  const int bits = resource_.bits, per_byte = 8 / bits, dot = (1 << bits) - 1;
  NmMaskPattern result(rows, 1, mask.width);
  for (int i = 0; i < rows; ++i) {
    int level = mask.values.empty() ? std::max(Level(mask, i, rows), 1) : Level(mask, i, rows) & 0xFF;
    // The second half of the rows mirrors the first, with the other dots.
    const bool mirrored = i > rows / 2;
    // With 8 rows, row 5 starts from table row 8 - 5 = 3, takes 255 minus its level and swaps dots
    // and gaps; row 4 is still plain.
    if (mirrored) level = 255 - level;
    int table_row = (mirrored ? rows - i : i) % table.height, column = 0;
    std::vector<uint8_t> bytes(mask.width);
    for (int x = 0; x < mask.width * per_byte; ++x) {
      const bool below = table.Row(table_row)[column] < level;
      // Dots fill a byte from the left: with 2 bits, dot 1 is shifted by 4 and sets 0x30.
      if (below != mirrored) bytes[x / per_byte] |= dot << (8 - bits * (x % per_byte + 1));
      if (++column < table.width) continue;
      column = 0;
      table_row = (table_row + mask.step) % table.height;
    }
    result.SetRow(0, i, bytes);
  }
  return result;
}

NmMaskPattern NmMasks::Stored(const NmMaskDefinition& mask, int rows) const {
  NmCheck(mask.stored_table >= 0 && size_t(mask.stored_table) < resource_.stored_masks.size(), 10129);
  const NmByteTable& table = resource_.stored_masks[mask.stored_table];
  // Both sides come from the table, side 2 from its lower half, so it needs two rows for each one
  // of the mask.
  NmCheck(table.height >= 2 * rows && table.width >= 1 && mask.stored_width >= 1, 10129);
  NmMaskPattern result(rows, 1, mask.stored_width);
  std::vector<uint8_t> bytes(mask.stored_width);
  for (int side = 1; side <= 2; ++side) {
    for (int i = 0; i < rows; ++i) {
      const auto row = table.Row(i + (side == 2 ? table.height / 2 : 0));
      for (int x = 0; x < mask.stored_width; ++x) {
        if (resource_.bits == 1) {
          bytes[x] = row[x % table.width];
          continue;
        }
        // Even bytes take the high half of a table byte, odd ones the low half: 1010 becomes
        // 11001100.
        const int half = row[x / 2 % table.width] >> (x % 2 ? 0 : 4) & 0xF;  // every bit becomes two
        bytes[x] = uint8_t((half & 8) * 24 | (half & 4) * 12 | (half & 2) * 6 | (half & 1) * 3);
      }
      result.SetSide(side, 0, i, bytes);
    }
  }
  return result;
}

// The mask starts anew after each period, which must be above zero or the loop does not advance.
// masked needs room for the whole line and may be line itself.
void NmMask_AndOne(std::span<const uint8_t> line, NmMaskRow mask, uint8_t* masked) {
  for (size_t i = 0; i < line.size(); i += mask.period) {
    const size_t count = std::min<size_t>(mask.period, line.size() - i);
    for (size_t j = 0; j < count; ++j) masked[i + j] = line[i + j] & mask.bytes[j];
  }
}

// The second mask works in place on the first result, so a dot stays only where both masks have
// it.
void NmMask_AndTwo(std::span<const uint8_t> line, NmMaskRow first, NmMaskRow second, uint8_t* masked) {
  NmMask_AndOne(line, first, masked);
  NmMask_AndOne({masked, line.size()}, second, masked);
}

}  // namespace qxhr
