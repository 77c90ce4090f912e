// All error-diffused planes of a job: their tables, their errors, and the choice between the fast and the
// plain way.
#include <algorithm>
#include <vector>

#include "halftone/kernels/ed_lanes.h"

namespace qxhr {
namespace {

// Needed because errors go past the ends of a line: at pixel 0 the fast loop already writes the
// cell of pixel -4.
constexpr int32_t kMargin = 48;  // cells on either side of a line

const EdLoops& Loops() {
  // The processor is asked once, at the first call.
  static const EdLoops& loops = __builtin_cpu_supports("avx2") ? kEdLoopsAvx2 : kEdLoopsAnywhere;
  return loops;
}

struct Plane {
  // Kept beside `lanes`, since the plain way needs them whenever the group cannot go the fast way.
  EdPlaneTables tables;
  EdLaneTables lanes;
  bool is_fast = false;
};

// Four planes that can run side by side. Their cells are interleaved by pixel, their entries stand
// plane after plane, idle until SetPlane fills them.
struct Group {
  std::vector<int32_t> cells;
  std::vector<int32_t> entries = std::vector<int32_t>(kEdGroup * kEdEntries, kEdIdle);
};

// The fast way does not look for null rows, so each line of the call must have both.
bool HasAllRows(const EdPlaneRows& rows, int32_t lines) {
  return std::all_of(rows.row.begin(), rows.row.begin() + lines, [](const uint8_t* row) { return row; }) &&
         std::all_of(rows.out.begin(), rows.out.begin() + lines, [](const uint8_t* out) { return out; });
}

}  // namespace

struct EdPlaneSet::Impl {
  std::vector<Plane> planes;
  std::vector<Group> groups;

  int32_t* Cell(int32_t plane, int32_t x) {
    // For plane 6 and x = 10 this is group 1, index 58 * 4 + 2 = 234. A plane's next pixel is
    // kEdGroup values further.
    return &groups[plane / kEdGroup].cells[static_cast<size_t>(x + kMargin) * kEdGroup + plane % kEdGroup];
  }

  // True when the planes from `first` on go the fast way together.
  bool HalftoneGroup(const EdLines& lines, std::span<const EdPlaneRows> rows, int32_t first) {
    EdGroupCall call;
    call.lines = &lines;
    call.cells = Cell(first, 0);
    call.entries = groups[first / kEdGroup].entries.data();
    const EdLaneTables* other = nullptr;
    for (size_t i = 0; i < rows.size(); ++i) {
      const Plane& plane = planes[first + i];
      if (!plane.tables.kernel) continue;
      // One unfit plane sends the whole group the plain way. Nothing has been diffused yet, so the
      // cells are still untouched.
      if (!plane.is_fast || !HasAllRows(rows[i], lines.lines) ||
          (other && (other->ratio != plane.lanes.ratio || other->bits != plane.lanes.bits)))
        return false;
      call.planes[i] = other = &plane.lanes;
      call.rows[i] = rows[i];
    }
    // A group without planes has nothing to do.
    if (!other) return true;
    DiffuseGroup(call, Loops());
    return true;
  }

  void HalftonePlane(const EdLines& lines, const EdPlaneRows& rows, int32_t plane) {
    const EdPlaneTables& tables = planes[plane].tables;
    // The lines must go in order, as both use the same cells: the first leaves there the errors
    // that the second takes up.
    for (int32_t line = 0; line < lines.lines; ++line) {
      if (!tables.kernel || !rows.row[line] || !rows.out[line]) continue;
      EdCall call;
      call.out = rows.out[line];
      call.row = rows.row[line];
      call.intent_row = lines.intent_rows[line];
      call.error_row = Cell(plane, 0);
      call.error_step = kEdGroup;
      call.level_tables = tables.level_tables;
      call.tile = tables.tile;
      call.tile_offset = tables.tile_offset;
      call.threshold_tables = tables.threshold_tables;
      call.first = lines.first;
      call.count = lines.count;
      call.line = lines.line + line;
      tables.kernel->kernel(call);
    }
  }
};

EdPlaneSet::EdPlaneSet(int32_t plane_count, int32_t row_length) : impl_(std::make_unique<Impl>()) {
  impl_->planes.resize(plane_count);
  // Rounded up, so that 6 planes make 2 groups. The cells start at zero.
  impl_->groups.resize((plane_count + kEdGroup - 1) / kEdGroup);
  for (Group& group : impl_->groups)
    group.cells.resize(static_cast<size_t>(row_length + 2 * kMargin) * kEdGroup);
}
EdPlaneSet::~EdPlaneSet() = default;
EdPlaneSet::EdPlaneSet(EdPlaneSet&&) noexcept = default;
EdPlaneSet& EdPlaneSet::operator=(EdPlaneSet&&) noexcept = default;

// Needs a kernel, which Build reads from. The tile is kept by pointer and must outlive its use
// here. The plane's errors stay as they are.
void EdPlaneSet::SetPlane(int32_t plane, const EdPlaneTables& tables) {
  Plane& to = impl_->planes[plane];
  to.tables = tables;
  to.is_fast = to.lanes.Build(
      tables, &impl_->groups[plane / kEdGroup].entries[static_cast<size_t>(plane % kEdGroup) * kEdEntries]);
}

// The cell of pixel 0. Neighbouring pixels are kEdGroup values apart, with other planes between
// them.
int32_t* EdPlaneSet::Errors(int32_t plane) { return impl_->Cell(plane, 0); }

void EdPlaneSet::Halftone(const EdLines& lines, std::span<const EdPlaneRows> rows) {
  if (lines.count <= 0) return;
  // Rows belong to planes by index. Steps of kEdGroup keep each batch within one Group, and each
  // batch chooses its way by itself.
  for (size_t first = 0; first < rows.size(); first += kEdGroup) {
    const auto group = rows.subspan(first, std::min<size_t>(kEdGroup, rows.size() - first));
    if (impl_->HalftoneGroup(lines, group, static_cast<int32_t>(first))) continue;
    for (size_t i = 0; i < group.size(); ++i)
      impl_->HalftonePlane(lines, group[i], static_cast<int32_t>(first + i));
  }
}

}  // namespace qxhr
