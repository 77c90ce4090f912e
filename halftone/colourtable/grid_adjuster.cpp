/*
 * Checks a grid, lists the position of every node, sends that list through the colour engine as
 * one row of pixels, and interpolates the old amounts at the places that come back. The old
 * amounts stay in a vector of their own, because a node's new amount may draw on nodes already
 * done. Only the last step changes the table, so each earlier return leaves it alone.
 */
#include "halftone/colourtable/grid_adjuster.h"

#include <memory>

#include "halftone/colourtable/grid_interpolator.h"
#include "halftone/icc/cmm.h"

namespace qxhr {
namespace {

constexpr int32_t kHighQuality = 2;
constexpr int32_t kAdjustmentOptions = CMM_OPTION_BLACK;
constexpr size_t kMostSamples = INT32_MAX / sizeof(uint16_t);  // the engine counts a row's bytes in 32 bits

template <auto Release>
struct Releaser {
  void operator()(auto* object) const { Release(object); }
};
using Profile = std::unique_ptr<CMM_PROFILE, Releaser<CMM_CloseProfile>>;
using Transform = std::unique_ptr<CMM_TRANSFORM, Releaser<CMM_DeleteTransform>>;
using PixelTransform = std::unique_ptr<CMM_PIXEL_TRANSFORM, Releaser<CMM_DeletePixelTransform>>;

// The positions of all nodes, one an axis.
std::vector<int32_t> PlacesOfNodes(std::span<const GridAxis> axes, size_t nodes) {
  // Nodes are numbered with the last axis fastest, so the remainders come off from the back. With
  // sizes 2, 3 and 2, node 7 gives 7 % 2 = 1, then 3 % 3 = 0, then 1: indices 1, 0, 1.
  std::vector<int32_t> places(nodes * axes.size());
  for (size_t node = 0; node < nodes; ++node) {
    size_t rest = node;
    for (size_t axis = axes.size(); axis-- > 0; rest /= axes[axis].size())
      places[node * axes.size() + axis] = axes[axis][rest % axes[axis].size()];
  }
  return places;
}

// Through the profile, as samples of the table's own width.
template <class Sample>
bool Translate(std::span<const uint8_t> profile, size_t inputs, std::vector<int32_t>& places) {
  const CMM_PROFILE_SOURCE source{CMM_SOURCE_MEMORY, profile.data(), static_cast<int32_t>(profile.size())};
  CMM_PROFILE_REF ref{nullptr, CMM_INTENT_RELATIVE};
  if (CMM_OpenProfile(&source, &ref)) return false;
  // The owners are destroyed in reverse order: the pixel transform first, the profile last.
  const Profile opened(ref.profile);

  CMM_TRANSFORM_OPTIONS options{};
  options.flags = kAdjustmentOptions;
  CMM_TRANSFORM* made = nullptr;
  if (CMM_CreateTransform(&ref, 1, kHighQuality, &options, &made)) return false;
  const Transform transform(made);

  constexpr int32_t kFormats[2][2] = {{0, 9}, {4, 11}};  // [bytes a sample - 1][inputs - 3]
  // Run admits only 3 or 4 inputs, which keeps the second index at 0 or 1.
  const int32_t format = kFormats[sizeof(Sample) - 1][inputs - 3];
  const auto samples = static_cast<int32_t>(inputs);
  const auto stride = static_cast<int32_t>(places.size() * sizeof(Sample));
  // One pixel a node, laid out alike on both sides, so the engine can write over its own input. 12
  // nodes of three inputs make 36 samples, a stride of 36 in bytes or 72 in words.
  const CMM_BUFFER_FORMAT row{
      static_cast<int32_t>(places.size() / inputs), 1, stride, stride, format, samples, format, samples};
  CMM_PIXEL_TRANSFORM* pixels = nullptr;
  if (CMM_CreatePixelTransform(transform.get(), &row, 0, &pixels)) return false;
  const PixelTransform owner(pixels);

  std::vector<Sample> buffer(places.begin(), places.end());
  if (CMM_TranslateBuffers(pixels, 1, buffer.data(), buffer.data())) return false;
  places.assign(buffer.begin(), buffer.end());
  return true;
}

template <class Interpolator>
std::vector<int32_t> Resample(const Interpolator& table, GridValues grid, size_t inputs,
                              std::span<const int32_t> places) {
  std::vector<int32_t> values(grid.values.size());
  std::vector<double> inks(grid.inks);
  for (size_t node = 0; node * grid.inks < values.size(); ++node) {
    table.Evaluate(&places[node * inputs], inks);
    // Adding a half before the cut rounds to the nearest, as amounts aren't negative: 127.5 gives
    // 128.
    for (size_t ink = 0; ink < grid.inks; ++ink)
      values[node * grid.inks + ink] = static_cast<int32_t>(inks[ink] + 0.5);
  }
  return values;
}

}  // namespace

LutGridAdjuster::Code LutGridAdjuster::Run(CColorTableLut& lut) const {
  const size_t inputs = lut.GetInputChannelCount();
  if (inputs != 3 && inputs != 4) return kInputs;
  std::vector<GridAxis> axes;
  for (size_t i = 0; i < inputs; ++i) axes.emplace_back(lut.GetAxis(i));
  if (!std::ranges::all_of(axes, &GridAxis::IsUsable)) return kNoGrid;

  const std::vector<int32_t> values = lut.GetNodeData();
  const GridValues grid{values, lut.GetOutputChannelCount()};
  const size_t nodes = values.size() / grid.inks;
  // Dividing the limit avoids an overflow in the check itself, and the stride in Translate then
  // fits its 32 bits.
  if (nodes > kMostSamples / inputs) return kNoGrid;
  std::vector<int32_t> places = PlacesOfNodes(axes, nodes);
  const bool moved = lut.type() == CColorTableLut::kBytes ? Translate<uint8_t>(profile_, inputs, places)
                                                          : Translate<uint16_t>(profile_, inputs, places);
  if (!moved) return kNoProfile;
  // The interpolators hold views of `axes` and `values`, so both must outlive them.
  lut.SetNodeData(inputs == 3 ? Resample(TetraInterpolator(axes, grid), grid, inputs, places)
                              : Resample(SlicedInterpolator4(axes, grid), grid, inputs, places));
  return kDone;
}

}  // namespace qxhr
