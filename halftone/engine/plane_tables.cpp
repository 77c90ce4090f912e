/*
 * Flattens a job's resources into byte arrays: first the colour tables or a grey ramp, then the
 * printer's screens, then the dot levels, once for each dot model. Values that the resources hold
 * by plane are moved into the order of the ink list on the way. The passes over the dot models
 * share a list of the dots seen so far, whose indexes are also those of the finished level tables,
 * so the two must grow together. A job that does not fit ends in Refuse, before any result is
 * returned.
 */
#include "halftone/engine/plane_tables.h"

#include <algorithm>

#include "common/byte_writer.h"
#include "halftone/engine/duty.h"
#include "halftone/engine/error.h"

namespace qxhr {

namespace {

enum PlaneTableError : int32_t {
  kScreensDiffer = 1210008,
  kInkWithoutPlane = 1220011,
  kBadPreTable = 1220032,
  kBadDotSizes = 1230009
};

constexpr size_t kGreyPhases = 4;  // of the grey direct table

// Packs the values without gaps. Rows that must end on four bytes go through ByInk instead.
template <class Values>
TableBytes Bytes(const Values& values, size_t size) {
  ByteWriter bytes;
  bytes.Reserve(values.size() * size);
  for (const auto value : values) bytes.Number(value, size);
  return bytes.Take();
}

// ---- Colour tables

std::vector<size_t> PlanesOfInks(const InkSetDefinition& ink_set) {
  std::vector<size_t> planes;
  for (const int32_t code : ink_set.ink_list) {
    // Entry i of the result is the plane of ink i, which is how ByInk reads it. A negative plane
    // is refused before the cast, which would turn it into a huge index.
    const int32_t plane = ink_set.PlaneIndex(code);
    if (plane < 0) Refuse(kInkWithoutPlane);
    planes.push_back(static_cast<size_t>(plane));
  }
  return planes;
}

// Rows of a value per plane, as bytes in ink order.
template <class Value>
TableBytes ByInk(const std::vector<Value>& rows, const std::vector<size_t>& planes, int32_t element) {
  const auto size = static_cast<size_t>(element);
  // Rounds a row up to four bytes: six inks of one byte take (6 + 3) / 4 * 4 = 8. The vector
  // starts as zeros, so the padding stays 0. The next line divides by the number of inks, so the
  // list must not be empty.
  const size_t row_bytes = (planes.size() * size + 3) / 4 * 4;
  TableBytes bytes(rows.size() / planes.size() * row_bytes);
  uint8_t* out = bytes.data();
  for (size_t row = 0; row < rows.size(); row += planes.size(), out += row_bytes)
    for (size_t ink = 0; ink < planes.size(); ++ink)
      PutNumber({out + ink * size, size}, rows[row + planes[ink]]);
  return bytes;
}

// Gives the caller's input curve in the width of the ink values, or nothing when there is none.
// The curve must have the width of the job's input, be no wider than an ink value and hold no half
// entry.
TableBytes ScaledPreTable(const EngineJob& job, int32_t format) {
  const PreTable& source = job.params.pre_table;
  if (source.data.empty()) return {};
  const int32_t element = job.setting.InkElement;
  if (source.element_size != format || source.element_size > element ||
      source.data.size() % static_cast<size_t>(source.element_size) != 0)
    Refuse(kBadPreTable);
  const int64_t factor = CheckDutyFactorMode(job.params.multi_duty) == DutyForm::kFactor
                             ? DutyFactor(job.params.multi_duty)
                             : kFullDuty;
  const ByteReader reader{std::span(source.data)};
  std::vector<int64_t> values;
  // Steps in source bytes, while the values are collected in the target width: a one-byte 200
  // becomes 200 * 256 = 51200 for two-byte inks.
  for (size_t at = 0; at < source.data.size(); at += static_cast<size_t>(source.element_size)) {
    const int64_t value =
        source.element_size == 2 ? reader.U16(at) : reader.U8(at) * (element == 2 ? 256 : 1);
    // The factor counts in 1024ths and the 512 rounds: with 2048, 100 becomes (204800 + 512) >> 10
    // = 200, while 200 would be 400 and stops at 255 for one-byte inks. At full duty the value
    // passes unchanged, without the limit.
    values.push_back(factor == kFullDuty
                         ? value
                         : std::min<int64_t>((factor * value + 512) >> 10, element == 2 ? kFullAmount : 255));
  }
  return Bytes(values, static_cast<size_t>(element));
}

void AddColours(const EngineJob& job, const SharedSepLut& table, int32_t format, PlaneTableSet& out) {
  const std::vector<size_t> planes = PlanesOfInks(job.ink_set);
  const int32_t element = job.setting.InkElement;
  // Nodes come out in plane order; ByInk below puts them and the resource's own nodes into ink
  // order.
  const std::vector<uint16_t> nodes = UnpackNodes(table, planes.size(), element);
  out.dimensions = table.grid.dimensions;
  out.node_grid = static_cast<int32_t>(table.positions.size());
  out.resource_grid = table.grid.nodes;
  out.nodes = ByInk(nodes, planes, element);
  out.resource_nodes = ByInk(table.grid.values, planes, element);
  if (table.has_direct) {
    // Node (i, i, i) of a grid with three axes has the index i * (n * n + n + 1): for n = 3 these
    // are 0, 13 and 26. The rows are copied from out.nodes, so that must be filled first, and they
    // bring its ink order and padding along.
    const size_t n = table.positions.size(), row_bytes = out.nodes.size() / (n * n * n);
    for (size_t i = 0; i < n; ++i) {
      const auto node = out.nodes.begin() + static_cast<ptrdiff_t>(i * (n * n + n + 1) * row_bytes);
      out.direct.insert(out.direct.end(), node, node + static_cast<ptrdiff_t>(row_bytes));
    }
  }

  if (element == 1) {
    out.gradation = Bytes(table.lut.gradation, 2);
    out.inverse_gradation = Bytes(table.lut.inverse_gradation, 2);
  }
  out.places = Bytes(PlacesOnResourceGrid(table, job.setting), 4);
  out.axis_map = Bytes(table.lut.axis_map, 4);
  out.pre_table = ScaledPreTable(job, format);
}

void AddGrey(const EngineJob& job, const GreyLut& grey, PlaneTableSet& out) {
  const int32_t element = job.setting.InkElement;
  out.dimensions = 1;
  out.node_grid = out.resource_grid = kLevels;
  std::vector<int32_t> ramp;
  for (int32_t level = 0; level < kLevels; ++level) ramp.push_back(element == 1 ? level : level * 256);
  out.identity_ramp = Bytes(ramp, static_cast<size_t>(element));
  // With SmlExtra at 0 AddLevels has the grey inks bend the dots instead, so the caller gets only
  // the ramp, with no direct table or axis map.
  if (job.setting.SmlExtra == 0) return;

  const std::vector<size_t> planes = PlanesOfInks(job.ink_set);
  // Rows are grouped by the level's remainder modulo 4: first levels 0, 4, 8 and so on, then 1, 5,
  // 9. Level 9 thus lands in row 64 + 2 = 66. ByInk steps by the length of the ink list, so
  // grey.inks must equal it.
  std::vector<int32_t> rows;
  for (size_t phase = 0; phase < kGreyPhases; ++phase)
    for (size_t level = phase; level < kLevels; level += kGreyPhases)
      rows.insert(rows.end(), &grey.rows[level * grey.inks], &grey.rows[level * grey.inks] + grey.inks);
  out.direct = ByInk(rows, planes, 2);
  // One entry for each of the 64 rows of a phase, with 16 fraction bits.
  std::vector<int32_t> axis;
  for (int32_t i = 0; i < 64; ++i) axis.push_back(i << 16);
  out.axis_map = Bytes(axis, 4);
}

// ---- Screens and dots

void AddScreens(const EngineJob& job, const ScreenSet& screens, PlaneTableSet& out) {
  out.screens = BuildPrinterScreens(job, screens);
  // The caller gets one size and shift for all inks, so every screen is compared with the first.
  // Once they agree, checking the limits on the first is enough.
  const PrinterScreen& first = out.screens.tables.front();
  const bool alike =
      std::all_of(out.screens.tables.begin(), out.screens.tables.end(), [&](const auto& screen) {
        return screen.width == first.width && screen.height == first.height &&
               screen.x_shift == first.x_shift && screen.y_shift == first.y_shift;
      });
  if (!alike || first.width > 1200 || first.height > 8192) Refuse(kScreensDiffer);
}

// The smallest dot size that any level prints, 0 without one. A lone size always counts.
int32_t SmallestSize(const PrinterDots& dots, bool cumulative) {
  const size_t sizes = dots.weights.size();
  if (sizes == 1) return 1;
  // Sizes are the outer loop, so the first hit is the smallest. Cumulative amounts include the
  // larger sizes, so a size prints by itself only where it differs from the next: 10, 10, 4 gives
  // size 2. The last size, and any size in plain amounts, is compared with 0.
  for (size_t size = 0; size < sizes; ++size)
    for (size_t row = 0; row < dots.amounts.size(); row += sizes)
      if (dots.amounts[row + size] != (cumulative && size + 1 < sizes ? dots.amounts[row + size + 1] : 0))
        return static_cast<int32_t>(size) + 1;
  return 0;
}

// A lone size stands for all three where the job asks for three.
TableBytes LevelAmounts(const EngineJob& job, const PrinterDots& dots) {
  const size_t sizes = dots.weights.size(), columns = static_cast<size_t>(job.setting.SmlOutdot);
  if (sizes != 1 && (sizes != 3 || columns != 3)) Refuse(kBadDotSizes);
  std::vector<int32_t> amounts;
  // By rows, the sizes of a level stand together; otherwise all levels of one size come first.
  // With three columns, entry 602 is level 200, column 2 in the first order and level 90, column 2
  // in the second.
  for (size_t i = 0; i < kLevels * columns; ++i) {
    const bool by_rows = job.setting.SmlOrderType == 1;
    const size_t level = by_rows ? i / columns : i % kLevels, column = by_rows ? i % columns : i / kLevels;
    amounts.push_back(dots.amounts[level * sizes + (sizes == 1 ? 0 : column)]);
  }
  return Bytes(amounts, 2);
}

// `known` holds the dots that the tables so far were made of.
void AddLevels(const EngineJob& job, const DotLevelSet& levels, const GreyLut* grey, size_t model,
               std::vector<PrinterDots>& known, PlaneTableSet& out) {
  const bool finished = job.setting.SmlDirectCalib == 1;
  const GreyLut* bend_by = job.setting.SmlExtra == 0 ? grey : nullptr;
  for (size_t position = 0; position < job.ink_set.halftone_order.size(); ++position) {
    const int32_t code = job.ink_set.halftone_order[position];
    PrinterDots dots = DotsForPrinter(job, levels, code, bend_by, finished);
    if (IsDiffused(job.halftone.ht_type)) {
      // resize fills only new entries, so the pass for the second dot model keeps the sizes of the
      // first and can only lower them: 2, then 1, leaves 1.
      out.diffused_size.resize(job.ink_set.halftone_order.size(), 3);
      int32_t& size = out.diffused_size[position];
      size = std::min(size, SmallestSize(dots, levels.cumulative));
    }
    // For dots not seen before, the distance to end() is the index that the table pushed below
    // will get. Inks with equal dots share a table, across both models too.
    const auto equal = std::find(known.begin(), known.end(), dots);
    out.level_index[model].push_back(static_cast<int32_t>(equal - known.begin()));
    if (equal != known.end()) continue;
    const DotLevelRecord& record = levels.inks[static_cast<size_t>(job.ink_set.InkIndex(code))];
    out.levels.push_back({LevelAmounts(job, dots), record.dec, record.sml});
    known.push_back(std::move(dots));
  }

  const bool straight = finished || (IsGreyIntent(job.halftone.intent_type) && job.setting.SmlExtra == 0);
  std::vector<int32_t> curves;  // 12 bits are left of the 16
  // Curves follow the order of the ink records, not the halftone order of level_index. Both
  // branches use the same scale: level 100 gives 1600, and so does a 16-bit position of 25600.
  for (const DotLevelRecord& record : levels.inks) {
    const std::vector<int32_t> positions = LevelPositions(record);
    for (int32_t level = 0; level < kLevels; ++level)
      curves.push_back(straight ? level * 16 : (positions[static_cast<size_t>(level)] + 8) >> 4);
  }
  // Fills up to an even number of inks with zeros: five inks get room for six curves.
  curves.resize((levels.inks.size() + 1) / 2 * 2 * kLevels);
  out.level_curves[model] = Bytes(curves, 2);
}

}  // namespace

PlaneTableSet BuildPlaneTables(const EngineJob& job, const HalftoneContext& context,
                               const OzrResourceSet& set) {
  PlaneTableSet out;
  if (set.colors) AddColours(job, *set.colors, context.lut.format, out);
  if (set.grey) AddGrey(job, *set.grey, out);
  AddScreens(job, context.screens, out);
  const GreyLut* grey = set.grey ? &*set.grey : nullptr;
  // Lives across both calls, so the black model can reuse tables of the first. Without a black
  // model, the second index and curves stay empty.
  std::vector<PrinterDots> known;
  AddLevels(job, set.levels, grey, 0, known, out);
  if (set.black_levels) AddLevels(job, *set.black_levels, grey, 1, known, out);
  return out;
}

}  // namespace qxhr
