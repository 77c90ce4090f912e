// Gathers what the table block holds beside the colour table; slut_writer.cpp lays out the bytes.
#include "halftone/engine/slut.h"

#include "halftone/engine/duty.h"
#include "halftone/engine/error.h"

namespace qxhr {

namespace {

// Turns a job, its halftone context and its loaded resources into the tables that the serializer
// lays out. OZR_CreateSlut first turns down a factor that the block cannot express, then describes
// the inks one by one in output order and adds the screens. An ink's dots and level positions come
// from the dot levels, its corrections from the context, which may lack them.
constexpr int32_t kFactorOnOwnGrid = 1110001;  // why a job is refused
// A flat line: the correction is 128 at measured value 0 and still 128 at 255.
constexpr std::array<int32_t, 4> kNoCorrection = {0, 128, 255, 128};

// Gives one entry per dot size, in step with the ink's weights. A size without a segment gets the
// flat line, whereas a missing table or level block leaves the whole list empty.
std::vector<SizeCorrection> DescribeCorrections(const EngineJob& job, const HalftoneContext& context,
                                                int32_t ink_code, int first_size, size_t size_count) {
  if (!context.levels || !context.corrections.table) return {};
  const auto block = context.levels->FindBlock(job.halftone.output_type, job.halftone.bit_per_color,
                                               context.selection.micro, context.selection.ink_set);
  if (!block) return {};
  std::vector<SizeCorrection> corrections;
  for (int size = first_size; corrections.size() < size_count; ++size)
    corrections.push_back({context.levels->Values(*block, ink_code, size, job.ink_set),
                           context.corrections.table->Segment(ink_code, size).value_or(kNoCorrection)});
  return corrections;
}

SlutInk DescribeInk(const EngineJob& job, const HalftoneContext& context, const OzrResourceSet& set,
                    size_t position) {
  // The two orders run in parallel: the code from halftone_order finds the resources, the one at
  // the same position of output_order names the ink in the block.
  const int32_t code = job.ink_set.halftone_order[position];
  const DotLevelRecord& record = set.levels.inks[static_cast<size_t>(job.ink_set.InkIndex(code))];
  const bool finished = job.setting.SmlDirectCalib == 1;  // else the printer bends the amounts

  SlutInk ink;
  ink.code = job.ink_set.output_order[position];
  ink.dots = DotsForPrinter(job, set.levels, code, finished && set.grey ? &*set.grey : nullptr, finished);
  ink.level_positions = LevelPositions(record);
  ink.corrections = DescribeCorrections(job, context, record.ink_code,
                                        FirstDotSize(job, code, record.size_count), ink.dots.weights.size());
  ink.dec = record.dec;
  ink.duty = record.duty;
  return ink;
}

}  // namespace

Slut OZR_CreateSlut(const EngineJob& job, const HalftoneContext& context, const OzrResourceSet& set) {
  // A CMYK table takes the factor into its inputs, and so only on the working grid.
  if (set.colors && set.colors->grid.dimensions == 4 && job.setting.SlutTableType == 0 &&
      CheckDutyFactorMode(job.option_duty) == DutyForm::kFactor && DutyFactor(job.option_duty) != kFullDuty)
    Refuse(kFactorOnOwnGrid);

  SlutTables tables;
  for (size_t i = 0; i < job.ink_set.output_order.size(); ++i)
    tables.inks.push_back(DescribeInk(job, context, set, i));
  if (context.levels) tables.place_size = context.levels->value_size();
  tables.cumulative = set.levels.cumulative;
  tables.screens = BuildPrinterScreens(job, context.screens);
  return OZR_SerializeSlut(job, set, tables);
}

}  // namespace qxhr
