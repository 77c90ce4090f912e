/*
 * Collects the dots of a page, turns each ended page into an amount per channel and sums the pages
 * when the job ends. AddDotCount fills dots_, EndPage weighs them with the model's tables, adds
 * the terms for scan events and fixed dots and stores the result in pages_, and EndJob empties
 * pages_ and answers in the host's ink order. In between, everything runs by channel, so ink codes
 * are looked up once on the way in and once on the way out.
 */
#include "inkconsumption/calculator.h"

#include <cmath>
#include <utility>

#include "inkconsumption/to_int.h"

namespace velora {
namespace {

constexpr double kAmountUnit = 1e9;  // of VLIDS32_TB_DOT_AMOUNT
// Dot codes with this bit keep factor 1 in GetModeFactor, whatever the special print mode is.
constexpr int32_t kNoModeFactor = 0x8000;

// The length of sum decides; a shorter term makes at() throw.
void Add(Doubles& sum, const Doubles& term) {
  for (size_t i = 0; i < sum.size(); ++i) sum[i] += term.at(i);
}

}  // namespace

void Calculator::AddDotCount(std::span<const VL_DOT_COUNT> records) {
  const uint32_t dsm = static_cast<uint32_t>(model_.GetDsm());
  const Ints& dot_codes = model_.Get<int32_t>(VLIDS32_TB_DOT_CODES);
  const size_t channels = model_.GetChannelCount();
  // With droplet-size mode 2, count[0] belongs to code 0x203, count[1] to 0x202 and count[2] to
  // 0x201. If 0x203 is at position 4 and there are 6 channels, its row in dots_ begins at 24.
  size_t rows[3];  // of the counts in a record, which begins with dot size 3
  for (uint32_t i = 0; i < 3; ++i)
    rows[i] = PositionOf(dot_codes, static_cast<int32_t>(dsm << 8 | (3 - i))) * channels;
  // Only grows, and new entries are zero, so several calls for one page add up.
  if (dots_.size() < channels * dot_codes.size()) dots_.resize(channels * dot_codes.size());

  const Ints& inks = model_.RequiredPerChannel<int32_t>(VLIDS32_VL_INK_ORDER);
  const Ints& codes = model_.Get<int32_t>(VLIDS32_TB_CHANNEL_CODES);
  // Records beyond the channel count are ignored; with fewer records the remaining inks get
  // nothing added.
  for (size_t i = 0; i < std::min(records.size(), channels); ++i) {
    const auto channel = std::find(codes.begin(), codes.end(), inks[i]);
    if (channel == codes.end()) throw InvalidResource("");
    for (size_t size = 0; size < 3; ++size)
      dots_.at(rows[size] + (channel - codes.begin())) += static_cast<double>(records[i].count[size]);
  }
}

void Calculator::EndPage() {
  Doubles page(model_.GetChannelCount());
  Add(page, CalcDotTerm());
  Add(page, CalcRepeatedDots(VLIDS32_TB_SCAN_DOTS, [this] { return static_cast<double>(GetScanCount()); }));
  if (HasTermAOnPages()) Add(page, CalcFixedTerm(VLIDS32_TB_FIXED_DOTS_A, VLIDS32_TB_FIXED_TIMES_A));
  pages_.push_back(std::move(page));
  // Has to come last: the terms above may throw, and the dots must still be there then.
  dots_.clear();
}

Ints Calculator::EndJob() {
  // Taking the pages out before anything can throw keeps them from leaking into the next job.
  const std::vector<Doubles> pages = std::exchange(pages_, {});
  dots_.clear();  // of a last page whose end failed
  Doubles total(model_.GetChannelCount());
  for (const Doubles& page : pages) Add(total, page);
  // Charged once for the job here, unless EndPage has already charged it for every page.
  if (!HasTermAOnPages()) Add(total, CalcFixedTerm(VLIDS32_TB_FIXED_DOTS_A, VLIDS32_TB_FIXED_TIMES_A));
  Add(total, CalcFixedTerm(VLIDS32_TB_FIXED_DOTS_B, VLIDS32_TB_FIXED_TIMES_B));
  Add(total, CalcFixedTerm(VLIDS32_TB_FIXED_DOTS_C, VLIDS32_TB_FIXED_TIMES_C));

  const Doubles& divisors = model_.RequiredPerChannel<double>(VLIDS32_TB_AMOUNT_DIVISOR);
  const Ints& codes = model_.Get<int32_t>(VLIDS32_TB_CHANNEL_CODES);
  Ints amounts;
  for (const int32_t ink : model_.RequiredPerChannel<int32_t>(VLIDS32_VL_INK_ORDER)) {
    const size_t channel = std::find(codes.begin(), codes.end(), ink) - codes.begin();
    // An ink that the model does not know gets amount 0 here, while AddDotCount throws for it.
    const bool known = channel < codes.size();
    const double amount = known ? total[channel] / kAmountUnit / divisors[channel] : 0.0;
    // A total of 5e9 with divisor 2 is 2.5 units and is handed over as 250.
    amounts.push_back(ToInt<int32_t>(std::round(amount * 100)));
  }
  return amounts;
}

// A missing type counts as film, as it does in CreateCalculator; the two defaults have to agree.
bool Calculator::HasTermAOnPages() const {
  return model_.ValueOr<int32_t>(VLIDS32_VL_CALCULATOR_TYPE, kDirectToFilm) == kDirectToGarment;
}

// How much larger or smaller dots get in the special print mode.
double Calculator::GetModeFactor(int32_t dot_code) const {
  const Doubles& factors = model_.Get<double>(VLIDS32_TB_MODE_DOT_FACTOR);
  if (factors.empty() || (dot_code & kNoModeFactor)) return 1.0;
  const size_t dot_size = dot_code & 0xFF;
  if (dot_size == 0) {
    Log(LogLevel::kError, "Not support dotSize {}", dot_code);
    return 1.0;
  }
  const size_t mode = PositionOf(model_.Get<int32_t>(VLIDS32_TB_SPECIAL_MODES),
                                 model_.ValueOr<int32_t>(VLIDS32_VL_SPECIAL_PRINT_MODE, 0));
  // Three factors for each mode: size 2 in the mode at position 1 has index 3 * 1 + 2 - 1 = 4. An
  // index beyond the table gives factor 1.
  const size_t index = 3 * mode + dot_size - 1;
  return index < factors.size() ? factors[index] : 1.0;
}

Doubles Calculator::CalcDotTerm() const {
  const size_t channels = model_.GetChannelCount();
  const Ints& codes = model_.Required<int32_t>(VLIDS32_TB_DOT_CODES);
  const Doubles& dot_amounts = model_.Required<double>(VLIDS32_TB_DOT_AMOUNT);
  const Doubles& factors = model_.Get<double>(VLIDS32_TB_CHANNEL_DOT_FACTOR);
  const size_t size = channels * codes.size();
  // A page without dot counts has an empty dots_ and is calculated with zeros.
  const Doubles dots = dots_.size() < size ? Doubles(size) : dots_;

  Doubles term(channels);
  for (size_t channel = 0; channel < channels; ++channel) {
    const double factor = factors.empty() ? 1.0 : factors.at(channel);
    for (size_t row = 0; row < codes.size(); ++row) {
      const size_t index = row * channels + channel;
      term[channel] += dot_amounts.at(index) * dots.at(index) * GetModeFactor(codes[row]) * factor;
    }
  }
  return term;
}

Doubles Calculator::CalcFixedTerm(uint32_t dots_table, uint32_t times_table) const {
  // A missing times table means zero times, yet the dot tables are still looked up and must exist.
  return CalcRepeatedDots(dots_table, [&] { return model_.ValueOr<int32_t>(times_table, 0); });
}

// Ink of the dots that a table fixes, printed `count_times()` times. Missing tables are found before that
// fails.
Doubles Calculator::CalcRepeatedDots(uint32_t dots_table, const std::function<double()>& count_times) const {
  const size_t channels = model_.GetChannelCount();
  // Without factors by channel, the first default value serves all channels.
  Ints factors = model_.Get<int32_t>(VLIDS32_TB_CHANNEL_FACTORS);
  if (factors.empty())
    factors.assign(channels, model_.Required<int32_t>(VLIDS32_TB_CHANNEL_FACTOR_DEFAULT)[0]);

  const Ints& codes = model_.Required<int32_t>(VLIDS32_TB_FIXED_DOT_CODES);
  const double times = count_times();
  Doubles term(channels);
  for (const int32_t code : codes) {
    const Doubles dots = model_.GetChannelRow<int32_t>(dots_table, VLIDS32_TB_FIXED_DOT_CODES, code);
    const Doubles amounts = model_.GetChannelRow<double>(VLIDS32_TB_DOT_AMOUNT, VLIDS32_TB_DOT_CODES, code);
    // An amount of 10, 100 dots, factor 2 and 3 times add 6000.
    for (size_t i = 0; i < channels; ++i) term[i] += amounts[i] * dots[i] * factors.at(i) * times;
  }
  return term;
}

}  // namespace velora
