/*
 * Turns dot models into tables that tell how much of each dot size an ink prints at each level.
 * BuildDotLevelSet makes a record for each ink, with the amounts in rows by level and `base`, the
 * total ink of each row. Corrections move the `target` curve and leave the amounts alone;
 * ResampleDotLevels later looks up where `base` reaches each target total and blends the rows
 * there. Code that changes a record's amounts must therefore rebuild `base`, or these positions no
 * longer fit. FinishDotLevels and DotsForPrinter then shape the result for the kernels and the
 * printer.
 */
#include "halftone/engine/dot_levels.h"

#include <algorithm>

#include "halftone/engine/error.h"

namespace qxhr {

namespace {

enum DotLevelError : int32_t {
  kBadRecords = 810002,
  kNoPlane = 810003,
  kBadCurves = 810004,
  kBadCorrections = 810005,
};

constexpr int kLast = kLevels - 1;
constexpr int32_t kNoCorrection = 0x10000;
constexpr int32_t kMaxTotal = 0x3FFFFF;

// Eight times the rise per level at the curve's end, taken before a flat end; at least 1.
int64_t EndSlope(const LevelCurve& curve) {
  int last = kLast;
  while (last > 0 && curve[last - 1] == curve[last]) --last;
  // The factors cancel for a flat curve and add up to 96 for each unit of rise: a straight end
  // that climbs 10 per level gives 960 / 12 = 80, eight times 10. Near level 0 the samples are
  // held at the first entry. The minimum of 1 lets InvertCurve divide by the result.
  const auto back = [&](int levels) { return int64_t{curve[std::max(last - levels, 0)]}; };
  return std::max<int64_t>((39 * back(0) - 6 * back(4) - 32 * back(2) - back(8)) / 12, 1);
}

// Total ink of a row, each size with a factor in 1/256.
int32_t Total(const DotLevelRecord& record, const int32_t* row,
              const std::array<int32_t, kMaxDotSizes>& factor) {
  int64_t sum = 128;
  for (int k = 0; k < record.size_count; ++k) sum += int64_t{row[k]} * record.weight[k] * factor[k];
  return static_cast<int32_t>(std::clamp<int64_t>(sum >> 8, INT32_MIN, INT32_MAX));
}

// 256 stands for 1. The six entries must keep up with kMaxDotSizes, since a size left out would
// get the factor 0 and lose its ink.
constexpr std::array<int32_t, kMaxDotSizes> kPlain = {256, 256, 256, 256, 256, 256};

LevelCurve Totals(const DotLevelRecord& record, const std::array<int32_t, kMaxDotSizes>& factor = kPlain) {
  LevelCurve curve;
  for (int level = 0; level < kLevels; ++level)
    curve[level] = Total(record, &record.amounts[level * record.size_count], factor);
  return curve;
}

void BuildDotLevelCurves(DotLevelRecord& record) {
  // InvertCurve walks along `base` and relies on it not falling, so a model whose totals fall is
  // refused here.
  record.base = record.target = Totals(record);
  if (!std::is_sorted(record.base.begin(), record.base.end()) || record.base[kLast] > kMaxTotal)
    Refuse(kBadCurves);
}

DotLevelRecord BuildRecord(const DotModelInk& model, int32_t level_max) {
  DotLevelRecord record;
  record.ink_code = model.ink_code;
  record.size_count = static_cast<int32_t>(model.size_weight.size());
  if (model.level_count != kLevels || model.full_amount != kFullCoverage || record.size_count == 0 ||
      record.size_count > kMaxDotSizes || record.size_count != level_max)
    Refuse(kBadRecords);
  int32_t heaviest = INT32_MIN;
  for (int k = 0; k < record.size_count; ++k) {
    record.weight[k] = model.size_weight[k];
    // Sizes of weight 0 stand outside the order of the weights: 1, 0, 2 passes, 2, 0, 1 doesn't.
    // They must not carry any amount, which the loop below checks, because the totals would miss
    // it.
    if (record.weight[k] == 0) continue;
    if (record.weight[k] < heaviest) Refuse(kBadRecords);
    heaviest = record.weight[k];
  }
  for (int level = 0; level < kLevels; ++level) {
    int32_t sum = 0;
    for (int k = 0; k < record.size_count; ++k) {
      // The model stores all levels of one dot size together; the loops turn this into rows of one
      // level with all its sizes, which the code below indexes as level x size_count + size.
      const int32_t amount = model.amounts.U16(uint64_t{static_cast<uint32_t>(model.amount_stride)} *
                                               static_cast<uint32_t>(level + kLevels * k));
      if (amount != 0 && record.weight[k] == 0) Refuse(kBadRecords);
      record.amounts.push_back(amount);
      sum += amount;
    }
    if (sum > kFullCoverage) Refuse(kBadRecords);
  }
  record.dec = record.sml = model.double_gamma;
  return record;
}

// Row `position` (1/256 levels) of the amounts; `beyond` follows the last level.
void AppendRow(const DotLevelRecord& record, int64_t position, const int32_t* beyond,
               std::vector<int32_t>* out) {
  const int64_t level = position >> 8, fraction = position & 255;
  // `beyond` stands in for the rows past the last, so a position a full level or more past it
  // gives `beyond` itself. Position 640 is level 2 with fraction 128, halfway between rows 2 and
  // 3.
  const auto row = [&](int64_t at) {
    return at <= kLast ? &record.amounts[static_cast<size_t>(at) * record.size_count] : beyond;
  };
  const int32_t *low = row(level), *high = row(level + 1);
  for (int k = 0; k < record.size_count; ++k)
    out->push_back(static_cast<int32_t>((128 + (256 - fraction) * low[k] + fraction * high[k]) >> 8));
}

// Where the base curve reaches each total of `target`, in 1/256 levels.
std::array<int64_t, kLevels> Positions(const DotLevelRecord& record, const LevelCurve& target) {
  std::array<int64_t, kLevels> positions;
  int64_t last = 0;
  for (int level = 0; level < kLevels; ++level)
    positions[level] = last = InvertCurve(record.base, target[level], last >> 8);
  return positions;
}

std::vector<int32_t> Resample(const DotLevelRecord& record, const LevelCurve& target, const int32_t* beyond) {
  std::vector<int32_t> amounts;
  amounts.reserve(record.amounts.size());
  for (const int64_t position : Positions(record, target)) AppendRow(record, position, beyond, &amounts);
  return amounts;
}

// 16-bit planes of an 8-bit colour table carry amounts, not levels: the largest dot size then grows evenly.
void LinearizeDotLevels(DotLevelRecord& record) {
  if (record.dec == DoubleGamma{100, 100}) return;
  int largest = -1;
  for (size_t i = 0; i < record.amounts.size(); ++i)
    if (record.amounts[i] != 0) largest = std::max(largest, static_cast<int>(i) % record.size_count);
  if (largest >= 0) {
    LevelCurve even;
    // The totals rise evenly to full coverage by the largest size alone: level 51 gets 51 / 255 of
    // it, a fifth. Where `base` ends lower, Resample blends from the last row towards `full`.
    for (int level = 0; level < kLevels; ++level)
      even[level] = static_cast<int32_t>(int64_t{level} * record.weight[largest] * kFullCoverage / kLast);
    std::array<int32_t, kMaxDotSizes> full{};
    full[largest] = kFullCoverage;
    record.amounts = Resample(record, even, full.data());
    record.base = record.target = Totals(record);
  }
  record.dec = {100, 100};
}

// ---- Corrections of the target curve

// Curves by ink code that map input levels (4 fraction bits) to levels of the base curve.
void ApplyCalibration(const std::vector<uint8_t>& block, std::vector<DotLevelRecord>& inks) {
  const ByteReader table{std::span(block)};
  const int32_t count = table.I32(24);
  if (table.I16(8) != 400 || table.I32(16) != kLevels || table.I32(20) != 12 || count < 1 || count > 12 ||
      table.size() < 128 + 512 * static_cast<size_t>(count))
    Refuse(kBadCorrections);
  for (DotLevelRecord& ink : inks) {
    for (const ByteReader entry : table.Records(32, static_cast<uint32_t>(count), 8)) {
      if (entry.I32(4) != ink.ink_code) continue;
      const ByteReader curve = table.Slice(entry.U32(0), 2 * kLevels);
      for (int level = 0; level < kLevels; ++level) {
        const int32_t position = curve.I16(2 * static_cast<uint64_t>(level));
        if (position < 0 || position > 4095) Refuse(kBadCorrections);
        // The shift by 4 turns 4 fraction bits into the 8 that EvaluateCurve takes: 2056 is level
        // 128.5 and becomes 32896. Inks without an entry keep their target.
        ink.target[level] = static_cast<int32_t>(EvaluateCurve(ink.base, position << 4));
      }
      break;
    }
  }
}

// The measured values behind the block's head: 0x20 with a one-byte length, 0x30 with a two-byte one.
ByteReader IdentificationData(const std::vector<uint8_t>& printer_id) {
  const ByteReader block{std::span(printer_id)};
  const bool wide = block.U8(0) == 0x30;
  const uint32_t length = wide ? block.U16(1) : block.U8(1);
  if (length < 2) Refuse(kBadCorrections);
  // The length counts one more byte ahead of the values, which is skipped: after 0x20 and the
  // length 5, four values start at byte 3.
  return block.Slice(wide ? 4 : 3, length - 1);
}

// Scales every dot size by what was measured of this printer's nozzles.
void ApplyIdentification(const EngineJob& job, const HalftoneContext& context,
                         std::vector<DotLevelRecord>& inks) {
  const auto block = context.levels->FindBlock(job.halftone.output_type, job.halftone.bit_per_color,
                                               context.selection.micro, context.selection.ink_set);
  if (!block) return;
  const ByteReader data = IdentificationData(job.printer_id);
  if (data.size() > 254 && context.levels->value_size() == 1) Refuse(kBadCorrections);
  const auto bytes = data.Bytes(0, data.size());
  if (std::all_of(bytes.begin(), bytes.end(), [](uint8_t byte) { return byte == 0; })) return;
  for (DotLevelRecord& ink : inks) {
    std::array<int32_t, kMaxDotSizes> factor = kPlain;
    for (int size = 0; size < ink.size_count; ++size) {
      const std::vector<int32_t> places = context.levels->Values(*block, ink.ink_code, size, job.ink_set);
      if (places.empty()) Refuse(kBadCorrections);
      int32_t sum = 0;
      for (const int32_t place : places) sum += data.U8(static_cast<uint32_t>(place));
      // The mean drops its fraction, so 60 and 65 give 62. It then goes through the line of this
      // ink and size, whose range makes the factor 128 to 383, about half to one and a half times
      // the ink.
      const int32_t mean = sum / static_cast<int32_t>(places.size());
      factor[size] =
          context.corrections.table->Correction(ink.ink_code, size, mean).value_or(kNoCorrection) / 256;
    }
    ink.target = Totals(ink, factor);
  }
}

void ApplyLevelCorrections(const EngineJob& job, const HalftoneContext& context, bool apply_duty,
                           std::vector<DotLevelRecord>& inks) {
  const InkCorrections& corrections = context.corrections;
  // Calibration comes first; identification gets its turn when there is no calibration table or
  // calibration is switched off. Duty then scales whatever target this left.
  if (!job.calib_table.empty() && corrections.calibrate) {
    ApplyCalibration(job.calib_table, inks);
  } else if (!job.printer_id.empty() && corrections.identify && context.levels && corrections.table) {
    ApplyIdentification(job, context, inks);
  }
  if (!apply_duty) return;
  for (size_t i = 0; i < inks.size(); ++i) {
    // A duty of 1024 leaves a total as it is. With 896 a total of 100 becomes (128 x 100 / 256 + 3
    // x 100 + 2) >> 2 = 88, which is 87.5 rounded.
    const int64_t duty = inks[i].duty = job.params.multi_duty[i];  // quarters of 256
    for (int32_t& total : inks[i].target)
      total = static_cast<int32_t>((duty % 256 * total / 256 + (duty >> 8) * total + 2) >> 2);
  }
}

// ---- Finishing for the kernels

// a + (b - a) x step / 256, rounded to the nearest, halves away from a.
int32_t RoundedStep(int32_t a, int32_t b, int32_t step) {
  const int32_t rise = step * (b - a);
  return a + (b > a ? rise + 128 : rise - 128) / 256;
}

std::vector<int32_t> BendByGrey(const std::vector<int32_t>& amounts, int sizes, const GreyLut& grey,
                                size_t plane) {
  std::vector<int32_t> bent;
  bent.reserve(amounts.size());
  for (size_t level = 0; level < kLevels; ++level) {
    // The high byte of the grey table's value is the row and the low byte the way to the next:
    // 0x4080 is halfway between rows 64 and 65. The last row has none behind it and is taken as it
    // is.
    const int32_t ink = std::clamp<int32_t>(grey.rows[level * grey.inks + plane], 0, kFullAmount);
    const int32_t* row = &amounts[static_cast<size_t>(ink >> 8) * sizes];
    for (int k = 0; k < sizes; ++k)
      bent.push_back(ink >> 8 == kLast ? row[k] : RoundedStep(row[k], row[k + sizes], ink & 255));
  }
  return bent;
}

// 256 steps per level. The rows behind 65280, full ink, stay 0: no colour table reaches them.
std::vector<int32_t> WidenLevels(const std::vector<int32_t>& amounts, int sizes, bool round_steps) {
  std::vector<int32_t> wide(static_cast<size_t>(65536) * sizes);
  int32_t* out = wide.data();
  for (int level = 0; level < kLast; ++level)
    for (int32_t step = 0; step < 256; ++step)
      for (int k = 0; k < sizes; ++k) {
        // Without rounding the shift goes down to the next whole number: halfway from 10 to 13 is
        // 13 + (-384 >> 8) = 11, where RoundedStep gives 12.
        const int32_t low = amounts[level * sizes + k], high = amounts[(level + 1) * sizes + k];
        *out++ = round_steps ? RoundedStep(low, high, step) : high + ((-(256 - step) * (high - low)) >> 8);
      }
  for (int k = 0; k < sizes; ++k) out[k] = round_steps ? out[k - sizes] : amounts[kLast * sizes + k];
  return wide;
}

// Three sizes of every row, those behind the last one without ink.
std::vector<int32_t> TakeLayer(const std::vector<int32_t>& amounts, int sizes, int first_size) {
  std::vector<int32_t> layer;
  for (size_t row = 0; row < amounts.size(); row += sizes)
    for (int size = first_size; size < first_size + 3; ++size)
      layer.push_back(size < sizes ? amounts[row + size] : 0);
  return layer;
}

}  // namespace

int64_t EvaluateCurve(const LevelCurve& curve, int64_t position) {
  const int64_t level = position >> 8, fraction = position & 255;
  if (level < kLast)
    return curve[level] + ((128 + fraction * (int64_t{curve[level + 1]} - curve[level])) >> 8);
  // The slope is eight times the rise, hence a shift of 3 for whole levels and 11 for the
  // fraction: with slope 80, 2.5 levels past the end add 20 + 5.
  const int64_t slope = EndSlope(curve);
  return curve[kLast] + ((level - kLast) * slope >> 3) + (fraction * slope >> 11);
}

int64_t InvertCurve(const LevelCurve& curve, int64_t value, int64_t hint) {
  int64_t level = std::clamp<int64_t>(hint, 0, kLast);
  // This reverses EvaluateCurve past the end, and is reached when the hint is already the last
  // level. From a lower hint the climb below stops at the last level exactly, without extending
  // the curve, so the hint affects the result there.
  if (level == kLast && value >= curve[kLast]) {
    const int64_t slope = EndSlope(curve), beyond = (value - curve[kLast]) * 8;
    return ((kLast + beyond / slope) << 8) + (beyond % slope << 8) / slope;
  }
  while (curve[level] < value)
    if (++level == kLast) return int64_t{kLast} << 8;
  while (level > 0 && curve[level - 1] >= value) --level;
  if (level == 0) return 0;
  // Here `level` is the lowest whose entry reaches the value, so the entry before it is smaller
  // and the divisor is above 0. From 100 at level 4 to 110 at level 5, the value 104 gives 1280 -
  // 1536 / 10 = 1127, about 4.4 levels.
  return (level << 8) - ((curve[level] - value) << 8) / (int64_t{curve[level]} - curve[level - 1]);
}

DotLevelSet BuildDotLevelSet(const EngineJob& job, const HalftoneContext& context, const DotModelSet& model,
                             const ColorLutRecord& lut, bool apply_duty) {
  DotLevelSet set;
  set.cumulative = model.cumulative != -1 ? model.cumulative == 1 : job.mode != kModeSlut;
  const bool wide_planes = job.setting.InkElement == 2;
  // Records keep the order of ink_list, because FinishDotLevels finds them by InkIndex and the
  // duties are taken by the same index.
  for (size_t i = 0; i < job.ink_set.ink_list.size(); ++i) {
    const DotModelInk* ink = model.Find(job.ink_set.ink_list[i]);
    if (!ink) Refuse(kBadRecords);
    DotLevelRecord record = BuildRecord(*ink, job.ink_set.level_max[i]);
    if (wide_planes && lut.format == 2 && record.sml != DoubleGamma{100, 100}) Refuse(kBadRecords);
    BuildDotLevelCurves(record);
    if (wide_planes && lut.format == 1) LinearizeDotLevels(record);
    set.inks.push_back(std::move(record));
  }
  ApplyLevelCorrections(job, context, apply_duty, set.inks);
  return set;
}

std::vector<int32_t> LevelPositions(const DotLevelRecord& record) {
  std::vector<int32_t> positions;
  for (const int64_t position : Positions(record, record.target))
    positions.push_back(static_cast<int32_t>(std::min<int64_t>(position, kLast << 8)));
  return positions;
}

std::vector<int32_t> ResampleDotLevels(const DotLevelRecord& record) {
  // The last row doubles as what follows it, so a target past the end of `base` gets the last
  // amounts and no more.
  return Resample(record, record.target, &record.amounts[static_cast<size_t>(kLast) * record.size_count]);
}

int32_t MapLevelThroughTables(const DotLevelRecord& record, int32_t level) {
  const std::vector<int32_t> bent = ResampleDotLevels(record);
  int32_t nearest = 0;
  int64_t least = INT64_MAX;
  for (int32_t i = 0; i < kLevels; ++i) {
    const int64_t total = Total(record, &bent[i * record.size_count], kPlain);
    const int64_t difference = std::llabs(total - record.base[level]);
    if (difference < least) least = difference, nearest = i;
  }
  return nearest;
}

std::vector<int32_t> FinishDotLevels(const EngineJob& job, const DotLevelSet& set, int32_t halftone_code,
                                     int32_t sample_size, bool round_steps, const GreyLut* grey, bool bend) {
  const DotLevelRecord& record = set.inks[static_cast<size_t>(job.ink_set.InkIndex(halftone_code))];
  const int sizes = record.size_count;
  std::vector<int32_t> amounts = bend ? ResampleDotLevels(record) : record.amounts;
  if (grey) {
    const int32_t plane = job.ink_set.PlaneIndex(halftone_code);
    if (plane < 0) Refuse(kNoPlane);  // some sets hold inks that no plane carries
    amounts = BendByGrey(amounts, sizes, *grey, static_cast<size_t>(plane));
  }
  if (sample_size == 2) amounts = WidenLevels(amounts, sizes, round_steps);
  // Adding from the back gives each size the sum of itself and the sizes behind it: 5, 3, 2
  // becomes 10, 5, 2. This has to precede TakeLayer, which drops sizes that belong in the sums.
  if (set.cumulative)
    for (size_t row = 0; row < amounts.size(); row += sizes)
      for (int k = sizes - 2; k >= 0; --k) amounts[row + k] += amounts[row + k + 1];
  if (sizes > 3) amounts = TakeLayer(amounts, sizes, FirstDotSize(job, halftone_code, sizes));
  return amounts;
}

PrinterDots DotsForPrinter(const EngineJob& job, const DotLevelSet& set, int32_t halftone_code,
                           const GreyLut* grey, bool bend) {
  const DotLevelRecord& record = set.inks[static_cast<size_t>(job.ink_set.InkIndex(halftone_code))];
  PrinterDots dots;
  dots.amounts = FinishDotLevels(job, set, halftone_code, 1, false, grey, bend);
  const int32_t* weight = &record.weight[FirstDotSize(job, halftone_code, record.size_count)];
  // Sample size 1 leaves one row per level, so this quotient is the number of sizes kept in a row.
  dots.weights.assign(weight, weight + dots.amounts.size() / kLevels);
  return dots;
}

}  // namespace qxhr
