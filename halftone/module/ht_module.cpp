/*
 * Turns the input lines of a conversion into dots or ink amounts and lays them out in the host's
 * output record. Initialize reads the job, keeps or restarts the two engines and chooses the inks;
 * StartPage opens the line buffer and the masks. A band call then goes through Prepare, Gather,
 * LayOut, the engine, Finish and the masks, in that order. Halftoning waits for a full pair of
 * lines, so a call may take a line in and put none out until the next one or Flush. The size
 * queries rest on the records of the last Initialize.
 */
#include "halftone/module/ht_module.h"

#include <algorithm>
#include <limits>

namespace qxhr {
namespace {

// A size as the core's 32-bit numbers hold it.
Result StoreSize(uint32_t* size, std::initializer_list<int64_t> factors) {
  constexpr int64_t kMost = std::numeric_limits<int32_t>::max();
  if (!size) return QXHR_ERR_PARAM;
  *size = 0;
  int64_t product = 1;
  // Capping each factor at 2^31 keeps the 64-bit product from overflowing, as the product so far
  // is at most 2^31 - 1. Factors 1048576 and 2048 give 2147483648, one too many: the call fails
  // and the size stays 0.
  for (const int64_t factor : factors)
    if ((product *= std::min(factor, kMost + 1)) > kMost) return QXHR_ERR_MEMORY;
  *size = static_cast<uint32_t>(product);
  return 0;
}

// Rounds up to an even count, 3 to 4 while 4 stays 4. Zero lines still get the room of
// LinePair::kLines.
int64_t WholePairs(int64_t lines) { return std::max<int64_t>((lines + 1) / 2 * 2, LinePair::kLines); }

}  // namespace

HtModule::~HtModule() {
  if (has_edited_) EmptyEditTables(core_);
}

Result HtModule::Initialize(const HTIF_INIT_PARAM& init) {
  const JobInput job(init);
  inks_ = ReadInkSets(job);
  records_ = BuildJobRecords(job, inks_, records_.halftone);
  dot_rules_ = ReadDotRules(job);
  core_ = ParamWriter(init);
  SelectInks();
  lines_.EndPage();  // its lines had the format of the last job
  // Stays set through later jobs without edits, because the destructor must still empty what an
  // earlier job left with the core.
  has_edited_ |= records_.edit.wanted();

  if (records_.has_engine && !engine_.Fits(records_)) engine_.Start(records_, init);
  if (records_.has_table_engine && !table_engine_.Fits(records_)) table_engine_.Start(records_, init);
  // A halftoned image may have started an engine just above, if its inputs were new: Start tells
  // the core the ink order, which outlives Release. The engine itself goes here, and Fits accepts
  // the next such page without one.
  if (records_.is_halftoned() || !records_.has_engine) engine_.Release();
  if (records_.is_halftoned() || !records_.has_table_engine) table_engine_.Release();
  StartInkLayers();
  records_.edit.calibration = {};  // may be large; the engines have it
  return 0;
}

void HtModule::Release() {
  engine_.Release();
  table_engine_.Release();
}

bool HtModule::HasEnginesFor(const JobRecords& job) const {
  return (!job.has_engine || engine_.Fits(job)) && (!job.has_table_engine || table_engine_.Fits(job));
}

void HtModule::StartInkLayers() {
  std::optional<InkLayerManager> layers;  // the last page's go afterwards: they may share their tables
  if (engine_ && records_.ink_layers) layers.emplace(engine_.PlaneInks(inks_.planes), *records_.ink_layers);
  ink_layers_ = std::move(layers);

  const auto has_limit = [](const std::optional<InkLayerSettings>& inks) { return inks && inks->limit >= 0; };
  constexpr int32_t kNothingYet = 0;
  // Resets the figure that EndPage reports to. Without a limit of 0 or more the core's value is
  // left alone.
  if (engine_ && (has_limit(records_.ink_layers) || has_limit(records_.edit.inks)))
    core_.Write<int32_t>(kParamInkLimitPeak, {&kNothingYet, 1});
}

bool HtModule::NeedsInitialize(const HTIF_INIT_PARAM& init) const {
  try {
    const JobInput job(init);
    const InkSets inks = ReadInkSets(job);
    const JobRecords records = BuildJobRecords(job, inks, records_.halftone);
    // The records are not compared as a whole: Initialize has emptied the calibration in records_,
    // while the engines compare with their own copy of the inputs.
    return !HasEnginesFor(records) || inks != inks_ || records.lines != records_.lines ||
           records.mode != records_.mode || records.data_type != records_.data_type ||
           ReadDotRules(job) != dot_rules_;
  } catch (const QxhrException&) {
    return true;  // Initialize tells why
  }
}

void HtModule::SelectInks() {
  dots_.clear();
  for (const int32_t code : inks_.made) {
    // The row is the ink's place in the output set, not in the conversion. With output inks 5, 7,
    // 9 and made inks 9, 5, the entries are 9 with row 2 and 5 with row 0.
    dots_.push_back({code, CodeIndex(inks_.output, code)});
    if (dots_.back().row < 0) throw QxhrException(QXHR_ERR_PARAM, "");
  }
  amounts_.clear();
  for (int32_t plane = 0; plane < static_cast<int32_t>(inks_.planes.size()); ++plane) {
    const int32_t code = inks_.planes[static_cast<size_t>(plane)];
    const bool is_first = CodeIndex(inks_.planes, code) == plane;  // the host's buffer has each ink once
    const bool is_made = is_first && CodeIndex(inks_.made, code) >= 0;
    // In layers, a plane whose ink is not made or comes a second time gets an entry as well, with
    // row -1: LayOut then gives the host a row for it and the engine none. Planes 1, 2, 1 with
    // only ink 1 made give rows 0, -1, -1.
    if (is_made || (lines_.in_layers() && code >= 0)) amounts_.push_back({code, is_made ? plane : -1});
  }
}

// ---- Pages and bands

Result HtModule::StartPage() {
  if (table_engine_) CheckEngine(table_engine_->StartPage());
  if (!engine_) return 0;
  CheckEngine(engine_->StartPage());
  try {
    lines_.StartPage(records_.lines, dot_rules_.planes);
    // Must follow the call above, since the mark ratio is read from the opened lines.
    masks_.StartPage(dot_rules_, records_.lines, lines_.mark_ratio());
  } catch (const std::bad_alloc&) {
    lines_.EndPage();
    throw QxhrException(QXHR_ERR_MEMORY, "HT: memory alloc error");
  }
  return 0;
}

Result HtModule::EndPage() {
  lines_.EndPage();
  if (ink_layers_) core_.Raise(kParamInkLimitPeak, ink_layers_->largest_sum());
  core_.Raise(kParamInkLimitPeak, ColourEngine().largest_sum());
  // The code is held back so that the table engine ends its page too. If both fail, the table
  // engine's code is the one thrown.
  const int32_t code = engine_ ? engine_->EndPage() : 0;
  if (table_engine_) CheckEngine(table_engine_->EndPage());
  CheckEngine(code);
  return 0;
}

Result HtModule::Halftone(HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) {
  if (!engine_) return 0;
  if (!band) throw QxhrException(QXHR_ERR_PARAM, "HT: halftone parameter error");
  if (output && band->bpl == 0) {
    output->outputLineNum = output->outputLineSize = 0;
    return 0;
  }
  // The core hands the band in again after lines that could not wait for it.
  if (lines_.kept() > 0 && lines_.EndsBefore(*band)) return Flush(output);
  // Runs before Gather, so that a refused output buffer throws before the band is taken in. It
  // also sets the line count to 0, which is the answer if the pair is not full yet.
  Prepare(output, LinePair::kLines, dots_.size(), OutputRowBytes());
  lines_.Gather(*band, false, ink_layers());
  return lines_.kept() == LinePair::kLines ? HalftoneKept(*output) : 0;
}

Result HtModule::Flush(HTIF_DO_OUTPUT* output) {
  if (!engine_) return 0;
  if (output && lines_.kept() == 0) {
    output->outputLineNum = output->outputLineSize = 0;
    return 0;
  }
  Prepare(output, lines_.kept(), dots_.size(), OutputRowBytes());
  return HalftoneKept(*output);
}

Result HtModule::HalftoneKept(HTIF_DO_OUTPUT& output) {
  const Rows rows = LayOut(output, dots_, static_cast<int32_t>(ink_order().size()));
  Finish(output, dots_, "halftone error", engine_->Halftone(rows.data(), lines_.Call()));
  // Reached only when the engine succeeded, as Finish throws otherwise.
  masks_.Apply(lines_, output, records_.output_bits);
  return 0;
}

Result HtModule::ConvertColor(HTIF_DO_PARAM* band, HTIF_DO_OUTPUT* output) {
  if (!engine_) return 0;
  if (!band) throw QxhrException(QXHR_ERR_PARAM, "HT: halftone parameter error");
  const size_t inks = records_.mode == kHtModeConversionInks ? dots_.size() : inks_.output.size();
  Prepare(output, LinePair::kLines, inks, InkRowBytes());
  if (band->bpl != 0) lines_.Gather(*band, true, nullptr);
  // Unlike Halftone, this does not wait for a full pair: a single kept line is converted at once.
  // An empty band still converts what was kept before.
  if (lines_.kept() == 0) return 0;

  const Rows rows = LayOut(*output, amounts_, records_.plane_count);
  Finish(*output, amounts_, "convertcolor error", MakeAmounts(rows));
  masks_.Apply(lines_, *output, 8);
  return 0;
}

// Of the kept lines; answers the engine's code. Ink planes have their amounts already.
int32_t HtModule::MakeAmounts(const Rows& rows) {
  const ConvertCall call = lines_.Call();
  if (!records_.has_ink_planes()) return engine_->ConvertColor(rows.data(), call);
  const ptrdiff_t step = records_.lines.pixel_step, end = call.h_offset + call.h_size;
  for (int32_t i = 0; i < call.v_size * records_.plane_count; ++i) {
    const uint8_t* from = call.input_buffer[i];
    uint8_t* to = rows[static_cast<size_t>(i)];
    if (!to) continue;
    // Only the input is spaced by the pixel step; the output is packed. With step 4, offset 2 and
    // size 3, bytes 8, 12 and 16 go to 2, 3 and 4.
    if (step == 1)
      std::copy(from + call.h_offset, from + end, to + call.h_offset);
    else
      for (ptrdiff_t x = call.h_offset; x < end; ++x) to[x] = from[x * step];
  }
  return 0;
}

// ---- Output records: ink by ink, `bufferHeight` rows each

// Describes the rows to come and refuses a buffer that cannot take them.
void HtModule::Prepare(HTIF_DO_OUTPUT* output, int32_t lines, size_t ink_count, int32_t row_bytes) const {
  if (output && output->bufferHeight == 0) output->bufferHeight = LinePair::kLines;
  // The division keeps inkOffset, height times row bytes, within 32 bits; `row_bytes` must not be
  // 0.
  if (!output || !output->outputData || !lines_.is_open() || output->bufferHeight < lines ||
      output->bufferHeight > std::numeric_limits<int32_t>::max() / row_bytes)
    throw QxhrException(QXHR_ERR_PARAM, "HT: halftone parameter error");
  output->outputLineNum = output->outputLineSize = 0;
  output->inkNum = static_cast<int32_t>(ink_count);
  output->inkOffset = output->bufferHeight * row_bytes;
}

HtModule::Rows HtModule::LayOut(HTIF_DO_OUTPUT& output, const std::vector<OutputInk>& inks,
                                int32_t engine_rows) const {
  Rows rows{};
  for (int32_t line = 0; line < lines_.kept(); ++line)
    for (size_t i = 0; i < inks.size(); ++i) {
      uint8_t* row = OutputRow(output, i, line);
      output.outputRow[static_cast<size_t>(line * output.inkNum) + i] = row;
      if (inks[i].row >= 0 && inks[i].row < engine_rows)
        rows[static_cast<size_t>(line * engine_rows + inks[i].row)] = row;
    }
  return rows;
}

// Lines of a failed call are not produced again.
void HtModule::Finish(HTIF_DO_OUTPUT& output, const std::vector<OutputInk>& inks, const char* failure,
                      int32_t code) {
  if (code != 0) lines_.Drop();
  CheckEngine(code, failure);
  output.outputLineNum = lines_.kept();
  output.outputHeadNum = 1;
  // inkOffset over height gives back the row bytes that Prepare was called with. A height of 2 and
  // an offset of 2000 mean rows of 1000 bytes, so 4 inks make 4000.
  output.outputLineSize = output.inkOffset / output.bufferHeight * output.inkNum;
  output.vPos = lines_.position;
  std::fill(std::begin(output.inkCode), std::end(output.inkCode), -1);
  std::transform(inks.begin(), inks.end(), output.inkCode, [](const OutputInk& ink) { return ink.code; });
  lines_.Advance();
}

Result HtModule::SetPosition(int32_t position) {
  // Leaves room to move on by a whole pair without overflowing.
  if (position < 0 || position > std::numeric_limits<int32_t>::max() - LinePair::kLines)
    return QXHR_ERR_PARAM;
  lines_.position = position;
  return 0;
}

// ---- Sizes

int32_t HtModule::OutputRowBytes() const {
  // Below 8 bits a dot, rows are padded to 4 bytes: 1001 dots of 2 bits need 251 bytes and take
  // 252. At 8 bits, 1001 dots take 1001 bytes.
  const int64_t bytes = (int64_t{records_.lines.dots()} * records_.output_bits + 7) / 8;
  return static_cast<int32_t>(records_.output_bits < 8 ? (bytes + 3) / 4 * 4 : bytes);
}

int32_t HtModule::InkRowBytes() const { return records_.lines.line_width() * records_.lines.expansion; }

Result HtModule::InkBufferSize(uint32_t* size, int32_t lines, int32_t inks) const {
  return StoreSize(size, {WholePairs(lines), InkRowBytes(), inks < 1 ? int64_t(inks_.output.size()) : inks});
}

Result HtModule::OutputBufferSize(uint32_t* size, int32_t lines, int32_t inks) const {
  // The line count is taken as given, not rounded to pairs as in the other sizes.
  return StoreSize(size, {lines < 1 ? LinePair::kLines : lines, OutputRowBytes(),
                          inks < 1 ? int64_t(inks_.output.size()) : inks});
}

Result HtModule::InputBufferSize(uint32_t* size, uint32_t lines) const {
  const LineFormat& format = records_.lines;
  const int64_t object_types = format.intent_step > 0 ? format.line_width() : 0;  // resampled beside the inks
  return StoreSize(size, {WholePairs(lines), format.line_bytes() + object_types});
}

Result HtModule::IntentBufferSize(uint32_t* size, uint32_t lines) const {
  return StoreSize(size, {WholePairs(lines), records_.lines.line_width()});
}

Result HtModule::MarkBufferSize(uint32_t* size, uint32_t lines) const {
  return StoreSize(size, {WholePairs(lines), records_.lines.width});
}

// ---- Inks

Result HtModule::GetDoubleGamma(int32_t count, int32_t* lut_0, int32_t* lut_255, int32_t* inks_0,
                                int32_t* inks_255) {
  if (count != static_cast<int32_t>(ink_order().size())) return QXHR_ERR_PARAM_OUTRANGE;
  const JobEngine& engine = ColourEngine();
  if (!engine || !lut_0 || !lut_255 || !inks_0 || !inks_255) return QXHR_ERR_PARAM;
  DoubleGammaValues values;
  const Result result = engine.GetDoubleGamma(values);
  *lut_0 = values.lut_0;
  *lut_255 = values.lut_255;
  // Copied even when the result is a failure, so the caller has to look at the result first.
  std::copy(values.sml_0.begin(), values.sml_0.end(), inks_0);
  std::copy(values.sml_255.begin(), values.sml_255.end(), inks_255);
  return result;
}

Result HtModule::GetSlut(uint32_t* size, void** slut) {
  const JobEngine& engine = ColourEngine();
  return engine ? static_cast<Result>(engine->GetSlut(size, slut)) : 0;
}

// Values stand where the source set has their inks, not counting the ones that the printer lacks.
Result HtModule::GetColorConvertData(uint8_t* ink_values, const uint8_t* sample) {
  const JobEngine& engine = ColourEngine();
  if (!engine) return 0;
  std::array<uint8_t, kMaxPlanes> inks{};
  if (!ink_values || engine->ConvertSample(sample, inks.data()) != 0) return QXHR_ERR_INTERNAL;
  for (const int32_t code : inks_.source) {
    if (code < 0) continue;
    const int32_t row = CodeIndex(inks_.output, code);
    // An ink without a halftoned row leaves its entry untouched but still takes up a place. With
    // source 3, -1, 8 and output 8, 3, inks[1] goes to the first entry and inks[0] to the second.
    if (row >= 0 && row < static_cast<int32_t>(ink_order().size())) *ink_values = inks[row];
    ++ink_values;
  }
  return 0;
}

}  // namespace qxhr
