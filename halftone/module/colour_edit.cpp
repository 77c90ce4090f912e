/*
 * Edits colour tables for a job's calibration and ink layers, and keeps the results so that later
 * objects needn't edit them again. ReadColourEdit decides from the parameters what is wanted;
 * Apply then takes each listed table either from the record or through an adjust session. The
 * record lies as raw bytes in a parameter of the core, and its pointers lead to heap blocks that
 * FreeEditTableRecord releases. SetInks must come before Apply, since kept tables are used only if
 * they were made for the same inks.
 */
#include "halftone/module/colour_edit.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "common/byte_reader.h"
#include "common/byte_writer.h"
#include "common/calibration_file.h"
#include "common/guard.h"
#include "halftone/colourtable/adjust_session.h"

namespace qxhr {
namespace {

// The device link in a calibration, packed or plain; none behind other first bytes.
std::span<const uint8_t> DeviceLinkIn(std::span<const uint8_t> calibration) {
  const CalibrationForm form = FormOfCalibration(calibration);
  // A packed table is handed on whole. Only the headed form has a link to cut out.
  if (form == CalibrationForm::kPackedTable) return calibration;
  if (form != CalibrationForm::kHeaded) return {};
  const ByteReader file(calibration);
  // 64 bits keep the sum from overflowing for damaged files. The field at byte 4 counts from byte
  // 8, the one at 284 from the start of the file: 292 and 1300 give the bytes from 300 up to 1300.
  const int64_t start = int64_t{file.I32(4)} + 8, end = file.I32(284);
  // A start below 8 means that the field was negative. Checking both here also keeps the length
  // below from becoming negative before it is cast.
  if (start < 8 || start >= end) throw BadResource("calibration without a device link");
  return file.Bytes(static_cast<uint64_t>(start), static_cast<uint64_t>(end - start));
}

// Behind each table that is kept stands its largest ink sum, for the objects that find it there.
constexpr size_t kSumBytes = 4;

// For the record, which releases it with free.
template <class T>
T* CopyToHeap(const std::vector<T>& values) {
  const size_t size = values.size() * sizeof(T);
  void* copy = std::malloc(size);
  // An empty vector may end here too, as malloc may return null for 0 bytes. Callers therefore
  // pass at least one element.
  if (!copy) throw std::bad_alloc();
  return static_cast<T*>(std::memcpy(copy, values.data(), size));
}

std::span<const uint8_t> BytesOf(const EditRecord& record) {
  return {reinterpret_cast<const uint8_t*>(&record), sizeof(record)};
}

EditRecord* FindRecordOf(const ParamWriter& core) {
  const ParamReader::Raw value = core.params().Get(kParamEditRecord);
  // An emptied parameter or one of another size counts as no record, so the cast below only sees
  // bytes of the right length.
  if (value.bytes() != sizeof(EditRecord)) return nullptr;
  return reinterpret_cast<EditRecord*>(const_cast<uint8_t*>(value.data));
}

}  // namespace

ColourEditSettings ReadColourEdit(const JobInput& job) {
  ColourEditSettings settings;
  if (!job.has_colours()) return settings;
  const ParamReader& params = job.params();
  // The calibration is copied only if the host says that it matches; otherwise the settings stay
  // as if there were none.
  if (params.IntOr(kParamCalibrationMatches, 0) != 0) {
    const std::span<const uint8_t> calibration = params.Bytes(kParamCalibration);
    settings.calibration.assign(calibration.begin(), calibration.end());
  }
  if (job.has_ink_layers() && params.IntOr(kParamGeometric, 0) < 1) {
    const std::vector<int32_t> made = params.Ints(kParamLayerInks);
    // Ink layers matter if there is a limit, where 0 counts as one, or if at least one layer is
    // made from the colours themselves. An empty list without a limit asks for nothing.
    if (params.IntOr(kParamInkLimitPercent, -1) >= 0 ||
        std::ranges::any_of(made, [](int32_t ink) { return ink != kInkMadeAfterwards; }))
      settings.inks = ReadInkLayerSettings(params);
  }
  if (!settings.wanted()) return settings;
  for (const int32_t id : {kParamEditTables1, kParamEditTables2, kParamEditTables3}) {
    const std::vector<int32_t> tables = params.Ints(id);
    settings.tables.insert(settings.tables.end(), tables.begin(), tables.end());
  }
  settings.calibration_kind = params.IntOr(kParamCalibrationKind, 0);
  settings.first_table = params.IntOr(kParamEditTables1, 0);
  settings.ink_kind = params.IntOr(kParamEditInkKind, 0);
  return settings;
}

void EmptyEditTables(const ParamWriter& core) {
  EditRecord* record = FindRecordOf(core);
  if (!record) return;
  FreeEditTableRecord(record);  // first: a core that refuses the write keeps no pointers to nothing
  // The empty value has length 0, so FindRecordOf finds no record from here on.
  core.Write<uint8_t>(kParamEditRecord, {});
}

// Call it once for each object: codes are replaced, but duties and gammas are appended. All four
// lists must stay equally long, because the record has one count for them. Without ink settings
// nothing is noted and the record has no inks.
void CResourceEdit::SetInks(std::span<const LayerInk> inks, std::span<const uint8_t> codes) {
  if (!settings_.inks) return;
  layers_.emplace(inks, *settings_.inks);
  ink_codes_.assign(codes.begin(), codes.end());
  inks_.codes.assign(codes.begin(), codes.end());
  for (const LayerInk& ink : inks) {
    inks_.duty.push_back(ink.duty);
    inks_.gamma_0.push_back(ink.gamma.a);
    inks_.gamma_255.push_back(ink.gamma.b);
  }
}

// Replaces the table by its edited form. Tables that the job doesn't list stay as they are and
// count as success. Exceptions end here as a result, with the text in failure_.
bool CResourceEdit::Apply(int32_t id, std::vector<uint8_t>& table) {
  if (std::ranges::count(settings_.tables, id) == 0) return true;
  const Result result = CatchAll([&]() -> Result {
    EditRecord& record = PrepareRecord();
    const auto entries = std::span(record.tables).first(static_cast<size_t>(record.table_count));
    const auto known = std::ranges::find(entries, static_cast<uint32_t>(id), &EditRecord::Table::resource_id);
    if (known != entries.end()) {
      table.assign(known->data, known->data + known->size);
      // The block is 4 bytes longer than its noted size: for a table of 100 bytes the sum stands
      // at bytes 100 to 103. Reading it keeps largest_sum_ right without editing anew.
      largest_sum_ =
          std::max(largest_sum_, ByteReader({known->data, known->size + kSumBytes}).I32(known->size));
      return 0;
    }
    table = Edit(table);
    if (layers_) largest_sum_ = std::max(largest_sum_, layers_->largest_sum());
    // With all places taken, this job still gets its edited table; only a later object has to edit
    // it again.
    if (entries.size() == std::size(record.tables)) return 0;  // it isn't kept, then
    record.tables[entries.size()] = {static_cast<uint32_t>(id), static_cast<uint32_t>(table.size()),
                                     CopyToHeap(ByteWriter().Bytes(table).U32(largest_sum_).Take())};
    ++record.table_count;
    // Comes last, because the write may move the storage and leave the references to the record
    // and its entries dangling.
    core_.Write<uint8_t>(kParamEditRecord, BytesOf(record));
    return 0;
  });
  if (result) failure_ = MessageText("HT: colour table edit error(%d:%Xh)", id, result);
  return result == 0;
}

// Lies in the core's own storage, which moves when parameters are written: nobody keeps its address.
EditRecord& CResourceEdit::PrepareRecord() {
  EditRecord* record = FindRecordOf(core_);
  if (record && HasThisJobsInks(*record)) return *record;
  if (record) {
    FreeEditTableRecord(record);  // its tables know other inks
  } else {
    core_.Write<uint8_t>(kParamEditRecord, BytesOf(EditRecord{}));
    // Looked up again after the write, as only the core knows where the bytes lie now. A write
    // that didn't take shows as null.
    record = FindRecordOf(core_);
    if (!record) throw QxhrException(QXHR_ERR_INTERNAL, "");  // the print-mode file lacks the parameter
  }
  NoteJob(*record);
  return *record;
}

bool CResourceEdit::HasThisJobsInks(const EditRecord& record) const {
  const EditRecord::Inks& inks = record.inks;
  const auto equal = [&](const std::vector<int32_t>& values, const int32_t* noted) {
    return std::equal(values.begin(), values.end(), noted);
  };
  // The count is compared first, so the noted arrays are never read past their end. With no inks
  // on both sides their pointers aren't read at all.
  return static_cast<size_t>(inks.ink_count) == inks_.codes.size() && equal(inks_.codes, inks.ink_codes) &&
         equal(inks_.duty, inks.multi_duty) && equal(inks_.gamma_0, inks.double_gamma_0) &&
         equal(inks_.gamma_255, inks.double_gamma_255);
}

void CResourceEdit::NoteJob(EditRecord& record) const {
  record.ink_limit = settings_.inks ? settings_.inks->limit : -1;
  record.calibration_kind = settings_.calibration_kind;
  record.inks.edit_table = settings_.first_table;
  record.inks.ink_kind = settings_.ink_kind;
  if (!settings_.calibration.empty()) {
    // Taken from the core's parameter and not from settings_, whose copy goes away with this
    // object. The record only borrows these bytes, unlike the heap copies below.
    const std::span<const uint8_t> link = DeviceLinkIn(core_.params().Bytes(kParamCalibration));
    record.calibration = const_cast<uint8_t*>(link.data());  // for others to see; the host may write it anew
    record.calibration_size = static_cast<int32_t>(link.size());
  }
  // Leaves the count and pointers alone for a job without ink settings, as CopyToHeap can't be
  // relied on for empty lists.
  if (inks_.codes.empty()) return;
  record.inks.ink_codes = CopyToHeap(inks_.codes);
  record.inks.multi_duty = CopyToHeap(inks_.duty);
  record.inks.double_gamma_0 = CopyToHeap(inks_.gamma_0);
  record.inks.double_gamma_255 = CopyToHeap(inks_.gamma_255);
  record.inks.ink_count = record.inks.multi_duty_count = static_cast<int32_t>(inks_.codes.size());
}

std::vector<uint8_t> CResourceEdit::Edit(std::span<const uint8_t> table) {
  const std::span<const uint8_t> link = DeviceLinkIn(settings_.calibration);
  const bool changes_inks = layers_ && !layers_->ChangedPlanes().empty();
  // With neither a link nor a changed plane there is nothing to compute, so the table comes back
  // as an equal copy and no session is made.
  if (link.empty() && !changes_inks) return {table.begin(), table.end()};
  CLutAdjustSession session;
  session.SetAdjustData(link);
  if (changes_inks) session.SetInkLayers(&*layers_, ink_codes_);
  std::vector<uint8_t> edited;
  if (const Result r = session.GetResult(table, edited)) throw QxhrException(r, "");
  return edited;
}

}  // namespace qxhr
