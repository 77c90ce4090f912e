/*
 * Fills a job's context in the order of its dependencies: the selection comes first because the
 * later loads take their ids from it, except for the level table with its fixed id, and the ink
 * set precedes the screens that are read with it.
 */
#include "halftone/engine/context.h"

#include "halftone/engine/error.h"
#include "halftone/engine/ink_sets.h"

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

  context.lut = OZR_LoadColorLutRecord(cache, selection.color_luts);
  // A grey intent needs a table of monochrome photos and another intent must not have one, so a
  // mismatch either way throws.
  if (context.lut.mono_tone.has_value() != IsGreyIntent(halftone.intent_type))
    throw BadResource("colour table for another kind of output");

  context.dot_models = OZR_LoadDotModelSet(cache, selection.dot_models);
  if (selection.black_dot_models != -1)
    context.black_dot_models = OZR_LoadDotModelSet(cache, selection.black_dot_models);
  context.corrections = LoadInkCorrections(cache, selection.correction_selection, selection.ink_correction);
  context.screens = OZR_LoadScreenSet(cache, selection.dither_list, selection.phase_list, context.ink_set);
  // A missing level table is no error: `levels` stays empty and ApplyLevelCorrections skips the
  // identification.
  if (const auto levels = cache.Find(kLevelTableId, ResourceKind::kLevelTable))
    context.levels.emplace(*levels);
  return context;
}

}  // namespace qxhr
