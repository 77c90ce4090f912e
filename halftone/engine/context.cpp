#include "halftone/engine/context.h"

#include <algorithm>

#include "halftone/engine/error.h"
#include "halftone/engine/ink_sets.h"
#include "halftone/engine/parsers.h"

namespace qxhr {

HalftoneContext CreateHalftoneContext(const OZR_CPR_HALFTONE& halftone, const OZR_CPR_HOST_FUNC& host) {
  HalftoneContext context(host);
  EngineResourceCache& cache = context.cache;
  context.selection = SelectNamedIds(cache.Get(kNamedIdsId, ResourceKind::kNamedIds), halftone);
  const NamedIdSelection& selection = context.selection;

  if (selection.ink_set_number == -1) throw BadResource("no ink set for this job");
  const auto ink_set =
      OZR_LookupInkSet(halftone.output_type, halftone.bit_per_color, selection.ink_set_number);
  if (!ink_set) Refuse(2020002);
  context.ink_set = *ink_set;

  context.luts = OZR_LoadColorLutRecords(cache, selection.color_luts);
  const ColorLutRecord& first = *context.luts.front();
  if (first.mono_tone.has_value() != IsGreyIntent(halftone.intent_type))
    throw BadResource("colour table for another kind of output");
  for (const auto& lut : context.luts)
    if (lut->colour_gamma != first.colour_gamma || lut->mono_gamma != first.mono_gamma ||
        lut->format != first.format)
      throw BadResource("the classes' colour tables do not fit together");

  context.dot_models = OZR_LoadDotModelSets(cache, selection.dot_models);
  if (selection.black_dot_models != -1)
    context.black_dot_models = OZR_LoadDotModelSets(cache, selection.black_dot_models);
  LoadCorrections(context);
  context.screens = OZR_LoadScreenSets(cache, selection.dither_list, selection.phase_list, context.ink_set);
  if (const auto levels = cache.Find(kLevelTableId, ResourceKind::kLevelTable))
    context.levels.emplace(*levels);
  return context;
}

}  // namespace qxhr
