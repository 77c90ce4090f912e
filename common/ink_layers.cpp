/*
 * Keeps the summed ink of each pixel within a limit and fills layer planes from that sum or from
 * one source ink. ReadInkLayerSettings gathers the parameters; the InkLayerManager constructor
 * turns ink codes into plane numbers and gets a ToneTable for each ink. Apply handles rows of
 * pixels in chunks and ApplyToNode one set of levels, both in the order sum, Limit, MakeLayers.
 * Limit updates largest_sum_, so both change the object, and threads that run at once need one
 * each.
 */
#include "common/ink_layers.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <set>

#include "common/file_io.h"
#include "common/result.h"
#include "common/shared_tables.h"

namespace qxhr {
namespace {

constexpr int32_t kSourceInk = 231;  // its levels make the layers that follow one ink
constexpr int32_t kFirstChannelType = 10003;

struct LayerKind {
  int32_t type;
  int32_t percent_id;
  int32_t level_id;
};
constexpr LayerKind kLayerKinds[] = {
    {1, kParamLayer1Percent, kParamLayer1Level},     {2, kParamLayer1Percent, kParamLayer1Level},
    {3, kParamLayer3Percent, kParamLayer3Level},     {4, kParamLayer4Percent, kParamLayer4Level},
    {5, kParamLayer5Percent, kParamLayer5Level},     {6, kParamLayer6Percent, kParamLayer6Level},
    {10003, kParamLayer3Percent, kParamLayer3Level}, {10004, kParamLayer4Percent, kParamLayer4Level},
};

using InverseCurve = std::array<double, 258>;

// The level that prints as level 0 to 256 would without dot gain.
InverseCurve InvertToneCurve(const ToneCurveModel& model) {
  InverseCurve inverse{};
  // x only moves forward, since the model rises with the level. model(0) is 0, so x is at least 1
  // from the first j on and model(x - 1) is never asked below level 0.
  int32_t x = 0;
  for (int32_t j = 1; j <= 256; ++j) {
    while (model(x) < j && x < 255) ++x;
    const double below = model(x - 1);
    // Linear between the two levels around j. Where the curve does not reach j before level 255,
    // the answer is 255.
    inverse[static_cast<size_t>(j)] = x == 255 ? 255 : x - 1 + (j - below) / (model(x) - below);
  }
  inverse[257] = 4;  // no level, yet the largest amounts are mixed with it
  return inverse;
}

// With equal gammas and a duty of 1024, level 100 gives 25600 both as forward16i and as amount,
// and inverse16[25600] leads back to 100. The duty scales only `amount`, which feeds the sums;
// forward16i and inverse16 depend on the curve alone.
ToneTable BuildInverseToneCurve(const ToneCurveModel& model, int32_t duty) {
  ToneTable table;
  for (size_t level = 0; level < 256; ++level) {
    const double forward16 = std::min(256 * model(static_cast<double>(level)), 65535.0);
    const double amount = std::abs(static_cast<double>(duty)) * forward16 / 1024 + 0.5;
    table.forward16i[level] = static_cast<int32_t>(forward16 + 0.5);
    table.amount[level] = static_cast<int32_t>(std::min(amount, 1e8));  // so that sums of 20 inks stay whole
  }
  const InverseCurve inverse = InvertToneCurve(model);
  for (size_t amount = 0; amount < table.inverse16.size(); ++amount) {
    const double place = static_cast<double>(amount) / 256;
    // Rounds to the nearest point, so `beyond` runs from -0.5 to just below 0.5. For 384, or 1.5,
    // low is 2 and the line through points 2 and 3 is extended backwards by half a step.
    const auto low = static_cast<size_t>(place + 0.5);
    const double beyond = place - static_cast<double>(low);
    const double level = beyond * inverse[low + 1] + (1 - beyond) * inverse[low] + 0.5;
    // The clamp is needed at the upper end: amount 65408 has low 256 and beyond -0.5, which makes
    // -2 + 382.5 + 0.5 = 381 when inverse[256] is 255.
    table.inverse16[amount] = static_cast<uint8_t>(std::clamp(level, 0.0, 255.0));
  }
  return table;
}

std::shared_ptr<const ToneTable> SharedToneTable(const LayerInk& ink) {
  // All that BuildInverseToneCurve depends on. A new input to the curve must join this key, or
  // inks that differ in it could get the same table.
  struct Inputs {
    ToneCurveModel model;
    int32_t duty;
    bool operator==(const Inputs&) const = default;
  };
  static SharedTables<ToneTable, Inputs> tables;
  const auto known = [](int32_t gamma) { return gamma < 1 ? 100 : gamma; };  // 0: the resource has none
  const Inputs inputs = {{known(ink.gamma.a), known(ink.gamma.b)}, ink.duty};
  return tables.Get(inputs, {}, [&] {
    return std::make_shared<ToneTable>(BuildInverseToneCurve(inputs.model, inputs.duty));
  });
}

// The position in `inks` is the plane number everywhere here: it indexes tones_ and the planes
// alike.
std::optional<size_t> PlaneOf(std::span<const LayerInk> inks, int32_t code) {
  const auto found =
      std::find_if(inks.begin(), inks.end(), [code](const LayerInk& ink) { return ink.code == code; });
  if (found == inks.end()) return std::nullopt;
  return static_cast<size_t>(found - inks.begin());
}

// A percentage of -200 means the fixed level 200. Going through int64_t keeps the negation of the
// smallest int32_t defined.
constexpr uint8_t Constant(int32_t percent) { return static_cast<uint8_t>(-int64_t{percent}); }

// A layer prints at least a little where the others ask for it.
uint8_t LayerLevel(const ToneTable& tone, int64_t amount) {
  return std::max<uint8_t>(1, tone.inverse16[static_cast<size_t>(std::min<int64_t>(amount, 65535))]);
}

}  // namespace

// Near level 0 the result is about 100 * level / a, and at 255 about 25500 / b, so a shapes the
// light end and b the dark one. With positive a and b the divisor stays above 0. SharedToneTable
// makes sure of that by replacing values below 1.
double ToneCurveModel::operator()(double level) const {
  if (a == b) return level;
  return 6502500 * level / ((a - b) * (255 - level) * (255 - level) + 65025.0 * b + 1);
}

InkLayerSettings ReadInkLayerSettings(const ParamReader& params) {
  InkLayerSettings settings;
  settings.limit = params.IntOr(kParamInkLimitPercent, -1);
  settings.colour_inks = params.Ints(kParamLayerInkCodes);
  if (settings.colour_inks.empty()) settings.colour_inks = params.Ints(kParamSourceInksetColor);
  // Needed even when there is neither a limit nor a layer.
  if (settings.colour_inks.empty())
    throw QxhrException(QXHR_ERR_INTERNAL, "No parameter says which inks count for ink limits and layers");

  const std::vector<int32_t> inks = params.Ints(kParamLayerInks), types = params.Ints(kParamLayerTypes);
  // The two lists belong together entry by entry; when their lengths differ, no layer is made.
  if (inks.size() != types.size()) return settings;
  for (size_t i = 0; i < inks.size(); ++i)
    for (const LayerKind& kind : kLayerKinds) {
      if (kind.type != types[i]) continue;
      const auto percent = params.Int(kind.percent_id), level = params.Int(kind.level_id);
      if (percent && level) settings.layers.push_back({kind.type, *percent, *level, inks[i]});
    }
  return settings;
}

InkLayerManager::InkLayerManager(std::span<const LayerInk> inks, const InkLayerSettings& settings)
    : limit_(settings.limit < 0 ? -1
                                : static_cast<int32_t>(std::min<int64_t>(
                                      int64_t{settings.limit} * kFullInk / 100, INT32_MAX))),
      largest_layer_sum_(static_cast<int32_t>(inks.size()) * kFullInk - 1) {
  if (inks.size() > kMaxInks)
    throw QxhrException(QXHR_ERR_PARAM, MessageText("Ink layers: %d inks", static_cast<int>(inks.size())));
  // Must come before AddLayer, which takes the layer's table from tones_.
  for (const LayerInk& ink : inks) tones_.push_back(SharedToneTable(ink));
  // An ink that is named twice must not count twice in the sums.
  for (const int32_t code : settings.colour_inks)
    if (const auto plane = PlaneOf(inks, code);
        plane && std::count(counted_.begin(), counted_.end(), *plane) == 0)
      counted_.push_back(*plane);
  source_plane_ = PlaneOf(inks, kSourceInk).value_or(0);
  std::vector<int32_t> types;  // the first layer of a type counts
  for (const InkLayerSettings::Layer& layer : settings.layers) {
    // A layer whose ink is missing does not use up its type, so a later one of the same type can
    // still count.
    if (std::count(types.begin(), types.end(), layer.type) != 0 || !PlaneOf(inks, layer.ink)) continue;
    types.push_back(layer.type);
    AddLayer(inks, layer);
  }
}

void InkLayerManager::AddLayer(std::span<const LayerInk> inks, const InkLayerSettings::Layer& layer) {
  const size_t plane = *PlaneOf(inks, layer.ink);
  Layer made{
      plane, layer.percent, static_cast<uint8_t>(layer.level), tones_[plane], layer.type >= kFirstChannelType,
      {}};
  if (made.from_channel)
    for (int32_t level = 1; level < 256; ++level) {
      // Here `level` is a percentage of 255 that is taken off first, unlike in Make, where it is
      // the value written for no ink. With percent 100 and level 20, source level 51 gives share
      // 0, and 151 gives (15100 - 5100 + 50) / 100 = 100.
      const int64_t share = (int64_t{made.percent} * level - 255 * made.level + 50) / 100;
      made.values[static_cast<size_t>(level)] = made.percent < 0 ? Constant(made.percent)
                                                : share <= 0     ? 0
                                                                 : LayerLevel(*made.tone, 256 * share);
    }
  layers_.push_back(std::move(made));
}

void InkLayerManager::Layer::Make(std::span<const int32_t> sums, int32_t largest, uint8_t* made) const {
  const uint8_t without = level, constant = Constant(percent);
  if (percent < 0) {
    for (const int32_t sum : sums) *made++ = sum == 0 ? without : constant;
    return;
  }
  // A larger share than a full ink changes nothing more, so that all fits 32 bits.
  constexpr uint32_t kFull = 65535;
  const uint32_t factor = static_cast<uint32_t>(percent);
  // Adding `factor` before the division makes the capped sum still reach a full share. With 50
  // percent the cap is 131071, and (50 * 131071 + 50) / 100 is 65536, which is then cut to 65535.
  // The sums must not be negative, or the cast below would make them huge.
  const auto most = static_cast<int32_t>(
      std::min<int64_t>(largest, (int64_t{100} * kFull + factor) / std::max<uint32_t>(factor, 1)));
  const uint8_t* inverse = tone->inverse16.data();
  for (const int32_t sum : sums) {
    const uint32_t share = (factor * static_cast<uint32_t>(std::min(sum, most)) + 50) / 100;
    const uint8_t printed = inverse[std::min(share, kFull)];
    *made++ = share == 0 ? without : std::max<uint8_t>(printed, 1);
  }
}

// `step` is the distance between neighbouring samples of a plane. `planes` needs an entry for each
// ink in the constructor's order; a null entry is neither summed nor written. The sums are taken
// before Limit changes the samples.
void InkLayerManager::Apply(std::span<uint8_t* const> planes, ptrdiff_t step, int32_t pixels) {
  std::array<uint8_t*, kMaxInks> starts;
  const std::span<uint8_t* const> chunk(starts.data(), tones_.size());
  for (int32_t first = 0; first < pixels; first += kChunk) {
    for (size_t plane = 0; plane < chunk.size(); ++plane)
      starts[plane] = planes[plane] ? planes[plane] + first * step : nullptr;
    Sums sums{};
    const std::span<int32_t> used(sums.data(), static_cast<size_t>(std::min(pixels - first, kChunk)));
    for (const size_t plane : counted_)
      if (const uint8_t* samples = chunk[plane])
        for (size_t pixel = 0; pixel < used.size(); ++pixel)
          used[pixel] += tones_[plane]->amount[samples[static_cast<ptrdiff_t>(pixel) * step]];
    Limit(chunk, step, used);
    MakeLayers(chunk, step, used);
  }
}

// The same steps as Apply for a single pixel with one level per ink, so `levels` must hold at
// least as many entries as there are inks.
void InkLayerManager::ApplyToNode(std::span<uint8_t> levels) {
  std::array<uint8_t*, kMaxInks> planes;
  for (size_t plane = 0; plane < tones_.size(); ++plane) planes[plane] = &levels[plane];
  const std::span<uint8_t* const> used(planes.data(), tones_.size());
  int32_t sum = 0;
  for (const size_t plane : counted_) sum += tones_[plane]->amount[levels[plane]];
  Limit(used, 1, {&sum, 1});
  MakeLayers(used, 1, {&sum, 1});
  // Tested on what Limit has left of the sum. Apply has no such step: there Make treats a larger
  // sum as the largest one.
  if (sum > largest_layer_sum_)
    for (const Layer& layer : layers_)
      if (!layer.from_channel) levels[layer.plane] = 0;
}

// The planes that Apply may write, ascending and each once. The counted inks belong to them only
// when a limit is set.
std::vector<size_t> InkLayerManager::ChangedPlanes() const {
  std::set<size_t> planes;
  if (limit_ >= 0) planes.insert(counted_.begin(), counted_.end());
  for (const Layer& layer : layers_) planes.insert(layer.plane);
  return {planes.begin(), planes.end()};
}

// Leaves what each pixel's sum has become.
void InkLayerManager::Limit(std::span<uint8_t* const> planes, ptrdiff_t step, std::span<int32_t> sums) {
  if (limit_ < 0) return;
  // Most pixels change neither themselves nor the largest sum.
  const auto known = static_cast<int32_t>(std::min<int64_t>(limit_, largest_sum_));
  int32_t above = 0;  // negative when any sum is
  for (const int32_t sum : sums) above |= known - sum;
  if (above >= 0) return;
  // For a limit of 30000 and a sum of 40000 the factor is 750. A sum barely above the limit, such
  // as 10001 for 10000, rounds to 1000: its samples stay as they are and only the sum is set to
  // the limit.
  for (size_t pixel = 0; pixel < sums.size(); ++pixel) {
    int32_t& sum = sums[pixel];
    if (sum <= limit_) {
      largest_sum_ = std::max<int64_t>(largest_sum_, sum);
      continue;
    }
    // Of 1000. Doubles hold these whole numbers and divide faster.
    const auto factor = static_cast<uint32_t>((2000.0 * limit_ + sum) / (2.0 * sum));
    int64_t reduced = 0;
    for (const size_t plane : counted_) {
      if (!planes[plane]) continue;
      uint8_t& sample = planes[plane][static_cast<ptrdiff_t>(pixel) * step];
      // The factor applies to the tone value, not to the level, because the two are not
      // proportional when the gammas differ; inverse16 then finds the level for the smaller value.
      const ToneTable& tone = *tones_[plane];
      uint8_t level = sample;
      if (factor < 1000)
        level = tone.inverse16[(static_cast<uint32_t>(tone.forward16i[level]) * factor + 500) / 1000];
      sample = level;
      reduced += tone.forward16i[level];
    }
    largest_sum_ = std::max(largest_sum_, reduced);
    // MakeLayers derives its layers from this value, not from the sum before the reduction.
    sum = limit_;
  }
}

// All layers see the other inks as the limit left them, never what another layer has written.
void InkLayerManager::MakeLayers(std::span<uint8_t* const> planes, ptrdiff_t step,
                                 std::span<const int32_t> sums) const {
  // Has room for one layer of each kind. That suffices because the constructor keeps one layer per
  // type and ReadInkLayerSettings accepts only types from kLayerKinds; settings filled in another
  // way must keep to these types.
  std::array<std::array<uint8_t, kChunk>, std::size(kLayerKinds)> made;
  for (size_t i = 0; i < layers_.size(); ++i) {
    const Layer& layer = layers_[i];
    // Already limited if the source ink is among the counted ones. Without a source plane each
    // pixel gets the entry for level 0, which is 0.
    const uint8_t* source = planes[source_plane_];
    if (!layer.from_channel)
      layer.Make(sums, largest_layer_sum_, made[i].data());
    else
      for (size_t pixel = 0; pixel < sums.size(); ++pixel)
        made[i][pixel] = layer.values[source ? source[static_cast<ptrdiff_t>(pixel) * step] : 0];
  }
  // Written only after all layers are computed, since a layer's plane may also be the source
  // plane. When two layers share a plane, the later one stays.
  for (size_t i = 0; i < layers_.size(); ++i)
    if (uint8_t* target = planes[layers_[i].plane])
      for (size_t pixel = 0; pixel < sums.size(); ++pixel)
        target[static_cast<ptrdiff_t>(pixel) * step] = made[i][pixel];
}

}  // namespace qxhr
