// The three kinds of printers: how long a print is, how many passes it takes and how many scan events happen
// meanwhile.
#include <cmath>

#include "inkconsumption/calculator.h"
#include "inkconsumption/to_int.h"

namespace velora {
namespace {

// Guards the divisions by the pass height: a zero, negative, infinite or NaN height leads to 0
// passes.
bool IsPassHeight(double height) { return std::isfinite(height) && height > 0; }

// Direct to film.
class C1Calculator_DTF : public Calculator {
 public:
  using Calculator::Calculator;

 private:
  int64_t GetScanCount() const override;
  int32_t GetPassCount() const;
  double GetPassesOfLine() const;
  double GetPassTime() const;
};

// Large format.
class C1Calculator_LFP : public Calculator {
 public:
  using Calculator::Calculator;

 protected:
  // Garment printers override this count but inherit GetPassCount, and with it the print length.
  int64_t GetScanCount() const override;
  int32_t GetPassCount() const;

 private:
  double GetPrintLength() const;
};

// Direct to garment.
class C1Calculator_DTG : public C1Calculator_LFP {
 public:
  using C1Calculator_LFP::C1Calculator_LFP;

 private:
  int64_t GetScanCount() const override;
  int32_t GetScanDivisor() const;
};

// Divides the passes by the number of whole passes that fit into the scan interval. Interval 100
// and pass time 8 give floor(12.5) = 12; 60 passes printed one way count as 120 and make 10
// events.
int64_t C1Calculator_DTF::GetScanCount() const {
  const double passes_between = std::floor(model_.ValueOr(VLIDS32_TB_SCAN_INTERVAL, 0.0) / GetPassTime());
  // Also false for NaN. It keeps zero and values too large for the cast out of the division; the
  // divisor is then 1, as it is when the interval is missing.
  const bool in_range = passes_between >= 1 && passes_between <= INT32_MAX;
  // Widened before doubling, because twice an int32 count may not fit.
  const int64_t passes = int64_t{GetPassCount()} * (model_.IsBidirectional() ? 1 : 2);
  return passes / (in_range ? static_cast<int64_t>(passes_between) : 1);
}

int32_t C1Calculator_DTF::GetPassCount() const {
  const double passes_of_line = GetPassesOfLine();
  const double height = model_.GetPassHeightMm();
  const double length = model_.GetImageLengthMm();
  // Length 100 and pass height 30 take 4 steps; with 8 passes for a line that makes 4 + 8 - 1 = 11
  // passes.
  return IsPassHeight(height) ? ToInt<int32_t>(std::ceil(length / height) + passes_of_line - 1) : 0;
}

// Without a usable table the one of whole passes counts; the log tells what was wrong.
double C1Calculator_DTF::GetPassesOfLine() const {
  // Only the first lookup is covered; when the second one fails too, its exception reaches the
  // caller.
  try {
    return model_.GetUnitValue<double>(VLIDS32_TB_UNIT_PASSES);
  } catch (const Except&) {
    return model_.GetUnitValue<int32_t>(VLIDS32_TB_UNIT_PASSES_INT);
  }
}

double C1Calculator_DTF::GetPassTime() const {
  const int32_t group = model_.GetUnitValue<int32_t>(VLIDS32_TB_UNIT_GROUP);
  const Ints& groups = model_.Get<int32_t>(VLIDS32_TB_UNIT_GROUPS);
  const Ints& rates = model_.Get<int32_t>(VLIDS32_TB_CRS_RATES);
  const Ints& modes = model_.Get<int32_t>(VLIDS32_TB_SPECIAL_MODES);
  // A missing rate is looked up as 100 and a missing mode, below, as 0.
  const size_t rate = PositionOf(rates, model_.ValueOr<int32_t>(VLIDS32_VL_CRS_RATE, 100));
  const size_t mode = PositionOf(modes, model_.ValueOr<int32_t>(VLIDS32_VL_SPECIAL_PRINT_MODE, 0));

  const Doubles& times = model_.Required<double>(VLIDS32_TB_PASS_TIME);
  // Reports a short table as a bad resource, naming the four identifiers; at() alone would end in
  // the general code -1.
  if (times.size() < modes.size() * rates.size() * groups.size())
    throw InvalidResource("size mismatch between {0}, {1}, {2} and {3}.", uint32_t{VLIDS32_TB_PASS_TIME},
                          uint32_t{VLIDS32_TB_UNIT_GROUPS}, uint32_t{VLIDS32_TB_CRS_RATES},
                          uint32_t{VLIDS32_TB_SPECIAL_MODES});
  // The rate runs fastest, then the group, then the mode. With 2 groups and 3 rates, mode 1, group
  // 1 and rate 2 lead to (1 * 2 + 1) * 3 + 2 = 11.
  return times.at((mode * groups.size() + PositionOf(groups, group)) * rates.size() + rate);
}

// Divides the time of all passes by the scan interval: 30 passes printed both ways, a width of
// 1000 with the extra, speed 500 and interval 20 give 30 * 2 / 20 = 3. Printing one way doubles
// the passes.
int64_t C1Calculator_LFP::GetScanCount() const {
  const double width = model_.GetImageWidthMm() + model_.ValueOr(VLIDS32_TB_SCAN_EXTRA, 0.0);
  const double speed = model_.GetDsmDouble(VLIDS32_TB_DSM_SPEED);
  const double passes = GetPassCount() * (model_.IsBidirectional() ? 1.0 : 2.0);
  const double interval = model_.ValueOr(VLIDS32_TB_SCAN_INTERVAL, 0.0);
  // Without speed or interval there are no events, whereas film without an interval counts every
  // pass.
  return speed == 0 || interval == 0 ? 0 : ToInt<int64_t>(passes * (width / speed) / interval);
}

int32_t C1Calculator_LFP::GetPassCount() const {
  const double height = model_.GetPassHeightMm();
  const double length = GetPrintLength();
  return IsPassHeight(height) ? ToInt<int32_t>(std::ceil(length / height)) : 0;
}

double C1Calculator_LFP::GetPrintLength() const {
  const Doubles& step = model_.Get<double>(VLIDS32_TB_LENGTH_STEP);
  const Ints& repeat = model_.Get<int32_t>(VLIDS32_TB_LENGTH_REPEAT);
  // 5 repeats with step 20 add 80 to the image length. If either table is missing, nothing is
  // added. Subtracting 1.0 keeps the arithmetic in double, where it cannot overflow.
  const double extra = step.empty() || repeat.empty() ? 0.0 : (repeat[0] - 1.0) * step[0];
  return extra + model_.GetImageLengthMm();
}

int64_t C1Calculator_DTG::GetScanCount() const {
  // At least 1, so that the division below never meets a zero.
  const int64_t divisor = std::max(GetScanDivisor(), 1);
  // 41 passes both ways with divisor 3 give 41 / 6 + 1 = 7. The last 1 charges an event even to a
  // page without passes.
  return GetPassCount() / (model_.IsBidirectional() ? 2 * divisor : divisor) + 1;
}

// Passes from one scan event to the next.
int32_t C1Calculator_DTG::GetScanDivisor() const {
  const double time_b = model_.GetDsmDouble(VLIDS32_TB_DSM_TIME_B);
  double time = model_.GetDsmDouble(VLIDS32_TB_DSM_TIME_A) + time_b;  // milliseconds at the ends of a scan
  // A unit time, where the table exists, replaces the sum; it is scaled to milliseconds because
  // the formula below divides by 1000.
  if (!model_.Get<double>(VLIDS32_TB_UNIT_TIME).empty())
    time = model_.GetUnitValue<double>(VLIDS32_TB_UNIT_TIME) * 1000;
  const double interval = model_.ValueOr(VLIDS32_TB_SCAN_INTERVAL, 0.0);
  const double speed = model_.GetDsmDouble(VLIDS32_TB_DSM_SPEED);
  const double width = model_.GetImageWidthMm();
  const double margin = model_.ValueOr(VLIDS32_TB_SCAN_MARGIN, 0.0);
  const double extra = model_.ValueOr(VLIDS32_TB_SCAN_EXTRA, 0.0);

  // Speed 500, interval 10, width 400, margin 20, extra 30 and 200 ms give 5360 here and 2 * (100
  // + 430) = 1060 for a scan, so the result is about 6.06 before its conversion.
  const double way_between = speed * interval + width - margin * 2;
  const double way_of_scan = 2 * (time / 1000 * speed + (extra + width));
  return ToInt<int32_t>(way_between / way_of_scan + 1);
}

}  // namespace

std::unique_ptr<Calculator> CreateCalculator(const ParamDict& dictionary) {
  // Only a missing type falls back to film; an unknown number is a bad resource.
  const int32_t type = ModelValues(dictionary).ValueOr<int32_t>(VLIDS32_VL_CALCULATOR_TYPE, kDirectToFilm);
  switch (type) {
    case kDirectToFilm:
      return std::make_unique<C1Calculator_DTF>(dictionary);
    case kLargeFormat:
      return std::make_unique<C1Calculator_LFP>(dictionary);
    case kDirectToGarment:
      return std::make_unique<C1Calculator_DTG>(dictionary);
    default:
      throw InvalidResource("{0} is not support calculator type.", type);
  }
}

}  // namespace velora
