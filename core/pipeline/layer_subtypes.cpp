#include "core/pipeline/layer_subtypes.h"

#include <algorithm>
#include <optional>
#include <span>

#include "core/params/param_store.h"

namespace qxhr {
namespace {

// The layer that each conversion prints, counted from the page's first one.
class Layers {
 public:
  explicit Layers(const HSCtrl& page) : page_(page) {
    AssignSharedConversions();
    AssignGroups();
  }
  std::optional<int32_t> Of(size_t conversion) const { return layers_[conversion]; }
  int32_t count() const { return count_; }

 private:
  std::span<const int32_t> ConversionsOf(int32_t group) const {
    const OUTGROUP& record = page_.groups[static_cast<size_t>(group)];
    return {record.p_use_conv_index, static_cast<size_t>(record.use_conv_num)};
  }

  void Assign(int32_t conversion, int32_t layer) {
    layers_[static_cast<size_t>(conversion)] = layer;
    count_ = std::max(count_, layer + 1);
  }

  // A group's only conversion that an earlier group uses among others belongs to the later group's layer.
  void AssignSharedConversions() {
    for (int32_t j = 0; j < page_.group_count; ++j) {
      const auto several = ConversionsOf(j);
      if (several.size() < 2) continue;
      for (int32_t k = j + 1; k < page_.group_count; ++k) {
        if (ConversionsOf(k).size() != 1) continue;
        const int32_t shared = ConversionsOf(k)[0];
        if (layers_[static_cast<size_t>(shared)]) continue;
        const auto first = several.size() > 2 ? several : several.first(1);
        if (std::ranges::count(first, shared) > 0) Assign(shared, k);
      }
    }
  }

  // Each group gives its layer to its first free conversion, and to the others when no group has them first.
  void AssignGroups() {
    std::array<std::optional<int32_t>, kMaxConversions> otherwise;
    for (int32_t group = 0; group < page_.group_count; ++group) {
      bool given = false;
      for (const int32_t conversion : ConversionsOf(group)) {
        if (!given && !layers_[static_cast<size_t>(conversion)]) {
          Assign(conversion, group);
          given = true;
        } else {
          otherwise[static_cast<size_t>(conversion)] = group;
        }
      }
    }
    for (size_t i = 0; i < layers_.size(); ++i)
      if (!layers_[i] && otherwise[i]) Assign(static_cast<int32_t>(i), *otherwise[i]);
  }

  const HSCtrl& page_;
  std::array<std::optional<int32_t>, kMaxConversions> layers_;
  int32_t count_ = 0;
};

}  // namespace

Result AssignLayerSubtypes(const HSCtrl& page, CPRTInfoSet& store,
                           std::array<int32_t, kMaxConversions>& subtypes) {
  const int32_t base = store.IntOr(kParamLayerSubtypeBase, 0);
  const int32_t cycle = store.IntOr(kParamLayerSubtypeCycle, 0);
  const int32_t counter = store.IntOr(kParamLayerCounter, 0);
  int32_t shift = store.IntOr(kParamLayerSubtypeShift, 0);
  if (shift < 0 || shift > 30) shift = 0;
  const int32_t groups = store.IntOr(kParamOutGroupCount, 1);
  if (groups < 1) return QXHR_ERR_PARAM;
  const bool reversed = groups > 1 && store.IntOr(kParamLayerOrder, 0) != 0;

  const Layers layers(page);
  for (size_t i = 0; i < subtypes.size(); ++i) {
    subtypes[i] = base;
    const std::optional<int32_t> layer = layers.Of(i);
    if (!layer || cycle < 2) continue;
    const int64_t number = int64_t{counter} + (reversed ? layers.count() - 1 - *layer : *layer);
    subtypes[i] = static_cast<int32_t>(base | (number % cycle) << shift);
  }
  return store.SetNumber(kParamLayerCounter, int64_t{counter} + layers.count());
}

}  // namespace qxhr
