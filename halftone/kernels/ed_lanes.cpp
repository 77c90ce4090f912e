// The frame around the inner loop of fast error diffusion: it makes pixels ready in blocks, begins and ends
// the lines, and does the steps that the loop leaves.
#include "halftone/kernels/ed_lanes.h"

#include <algorithm>
#include <functional>
#include <numeric>

#include "halftone/kernels/dot_packing.h"
#include "halftone/kernels/ed_core.h"

namespace qxhr {

namespace {

constexpr int32_t kSecondTable = 1024;
constexpr uint16_t kIdlePlace = 3 * 256;  // an entry that stays idle
constexpr int32_t kAlways = INT16_MIN;

int32_t Flags(int32_t amount) {
  const int32_t distance = FromEvenTone(amount);
  if (distance == 0) return kEdFlat;
  if (distance > kNearTone) return 0;
  return amount >= kHalfTone ? kEdNear | kEdDark : kEdNear;
}

}  // namespace

bool EdLaneTables::Build(const EdPlaneTables& from, int32_t* entries) {
  tile = from.tile;
  tile_offset = from.tile_offset;
  bits = from.kernel->bits;
  dot_code = from.kernel->smallest_level + 1;
  ratio = from.kernel->ratio;
  tiles = {};
  flat = near = {};
  std::fill(entries, entries + kEdEntries, kEdIdle);

  const int32_t sizes = bits == 1 ? 1 : 3;
  const int tables = from.level_tables[0] == from.level_tables[1] ? 1 : 2;
  for (int table = 0; table < tables; ++table) {
    const int32_t* levels = from.level_tables[table];
    for (int32_t size = dot_code - 1; size < sizes; ++size) {
      auto bytes = MakeByteTile(*tile, levels + size, sizes);
      if (!bytes) return false;
      tiles[table].push_back(std::move(*bytes));
    }
    for (int32_t v = 0; v < 256; ++v) {
      const int32_t* row = levels + v * sizes;
      const int32_t amount = EdAmount(row[dot_code - 1]);
      if (!std::is_sorted(row, row + sizes, std::greater()) || amount > kFullDot) return false;
      for (int32_t asked = 0; asked < 3; ++asked) {
        const int32_t threshold = from.threshold_tables[256 * std::min(asked, 1) + ((amount + 32) >> 6)];
        const int32_t limit = asked == 2 ? kAlways : (threshold - amount) / 4;
        if (threshold % 4 != 0 || limit < kAlways || limit > INT16_MAX) return false;
        entries[table * kSecondTable + 256 * asked + v] = limit * 65536 | Flags(amount) | amount / 4;
      }
      flat[v + 1] |= (Flags(amount) & kEdFlat) != 0;
      near[v + 1] |= (Flags(amount) & kEdNear) != 0;
    }
  }
  for (auto* counts : {&flat, &near}) std::partial_sum(counts->begin(), counts->end(), counts->begin());
  return true;
}

namespace {

// One call. Step n is pixel n of the first line and pixel n - lag_ of the second.
class GroupRun {
 public:
  GroupRun(const EdGroupCall& call, const EdLoops& loops)
      : call_(call), first_(call.lines->first), end_(call.lines->first + call.lines->count) {
    int32_t bits = 1;
    for (const EdLaneTables* plane : call.planes)
      if (plane) {
        ratio_ = plane->ratio;
        bits = plane->bits;
      }
    for (int flat = 0; flat < 2; ++flat)
      for (int near = 0; near < 2; ++near) loops_[flat][near] = loops.loop[ratio_][flat][near];
    lag_ = ratio_ == kRatio21 || ratio_ == kRatio41 ? 32 : 16;  // beyond the reach of an error, both ways
    start_ = first_ & ~15;
    walk_start_ = first_ & (bits == 1 ? ~7 : ~3);
    for (int lane = 0; lane < kEdLanes; ++lane)
      if (const EdLaneTables* plane = PlaneOf(lane))
        walks_[lane] = {*plane->tile, plane->tile_offset, walk_start_, call.lines->line + LineOf(lane)};
    for (auto& lane : places_)  // idle for good in lanes without a plane or line
      std::fill(std::begin(lane), std::end(lane), kIdlePlace);
  }

  void Run() {
    const int32_t last = end_ + (call_.lines->lines - 1) * lag_;
    for (block_ = start_; block_ < last; block_ += kBlock) {
      steps_ = std::min(kBlock, last - block_);
      has_flat_ = has_near_ = false;
      for (int lane = 0; lane < kEdLanes; ++lane)
        if (PlaneOf(lane)) MakeReady(lane);
      RunBlock();
      for (int lane = 0; lane < kEdLanes; ++lane)
        if (PlaneOf(lane)) WriteDots(lane);
    }
    BeginOrEndLines(last);
  }

 private:
  static constexpr int32_t kBlock = TileBlock::kPixels;
  static_assert(kEdPlaces >= kBlock + 15);  // they are written by sixteens

  static int LineOf(int lane) { return lane / kEdGroup; }
  const EdLaneTables* PlaneOf(int lane) const {
    return LineOf(lane) < call_.lines->lines ? call_.planes[lane % kEdGroup] : nullptr;
  }

  // Finds the entries of a lane's pixels in the block. Those outside the span are idle.
  void MakeReady(int lane) {
    const int line = LineOf(lane);
    const int32_t shift = line * lag_;
    const int32_t from = std::max(block_ - shift, walk_start_);
    const int32_t to = std::min(block_ - shift + kBlock, end_);
    uint16_t* const places = places_[lane];
    if (from >= to) {
      std::fill(places, places + steps_, kIdlePlace);
      return;
    }
    const int32_t before = from + shift - block_;  // steps ahead of the first pixel
    Locate(lane, from, to - from, places + before, codes_[lane] + before);
    std::fill(places, places + std::max(from, first_) + shift - block_, kIdlePlace);
    std::fill(places + to + shift - block_, places + steps_, kIdlePlace);
  }

  // Where the entries of `count` pixels stand, and with two bits the codes that their dots would have.
  void Locate(int lane, int32_t from, int32_t count, uint16_t* places, uint8_t* codes) {
    const EdLaneTables& plane = *PlaneOf(lane);
    const uint8_t* intents = call_.lines->intent_rows[LineOf(lane)];
    pixels_.Read(plane.tiles, walks_[lane], call_.rows[lane % kEdGroup].row[LineOf(lane)] + from,
                 intents ? intents + from : nullptr, count);
    const int32_t sizes = static_cast<int32_t>(plane.tiles[0].size());
    __m128i least = _mm_set1_epi8(-1), least_left = least;  // of the values and of 255 less them
    for (int32_t i = 0; i < count; i += 16) {
      // NoDot is -1 where the tile does not ask for the size.
      __m128i asked = _mm_add_epi8(_mm_set1_epi8(1), pixels_.NoDot(0, i));
      __m128i code = _mm_set1_epi8(static_cast<char>(plane.dot_code));
      for (int32_t size = 1; size < sizes; ++size) {
        const __m128i larger = _mm_add_epi8(_mm_set1_epi8(1), pixels_.NoDot(size, i));
        if (size == 1) asked = _mm_add_epi8(asked, larger);
        code = _mm_add_epi8(code, larger);
      }
      const __m128i values = pixels_.Values(i);
      const __m128i upper = _mm_or_si128(asked, pixels_.SecondTable(i));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(places + i), _mm_unpacklo_epi8(values, upper));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(places + i + 8), _mm_unpackhi_epi8(values, upper));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(codes + i), code);
      least = _mm_min_epu8(least, values);
      least_left = _mm_min_epu8(least_left, _mm_xor_si128(values, _mm_set1_epi8(-1)));
    }
    const int32_t lowest = Smallest(least), above = 256 - Smallest(least_left);
    has_flat_ |= plane.flat[above] != plane.flat[lowest];
    has_near_ |= plane.near[above] != plane.near[lowest];
  }
  static int32_t Smallest(__m128i bytes) {
    bytes = _mm_min_epu8(bytes, _mm_srli_si128(bytes, 8));
    bytes = _mm_min_epu8(bytes, _mm_srli_si128(bytes, 4));
    bytes = _mm_min_epu8(bytes, _mm_srli_si128(bytes, 2));
    bytes = _mm_min_epu8(bytes, _mm_srli_si128(bytes, 1));
    return _mm_cvtsi128_si32(bytes) & 0xFF;
  }

  void RunBlock() {
    const EdLoop loop = loops_[has_flat_][has_near_];
    std::fill(dots_ + steps_, dots_ + (steps_ + 15) / 16 * 16, 0);
    for (int32_t step = 0; step < steps_;) {
      BeginOrEndLines(block_ + step);
      if (!IsLastOfLine(block_ + step)) {
        const int32_t stop = std::min(steps_, NextEvent(block_ + step) - block_);
        step += loop(sums_, StepsAt(step, stop - step));
        if (step < stop) StepWithRareEvents(loop, step++);
      } else {
        StepAlone(step++);
      }
    }
  }

  EdSteps StepsAt(int32_t step, int32_t count) {
    return {call_.entries, places_[0] + step, {Cell(0, step), Cell(1, step)}, dots_ + step, count};
  }
  int32_t Entry(int lane, int32_t step) const {
    return call_.entries[lane % kEdGroup * kEdEntries + places_[lane][step]];
  }

  int32_t PixelOf(int line, int32_t n) const { return n - line * lag_; }

  // One of a line's last two pixels, whose errors partly end with the span.
  bool IsLastOfLine(int32_t n) const {
    for (int line = 0; line < call_.lines->lines; ++line)
      if (PixelOf(line, n) >= std::max(end_ - 2, first_) && PixelOf(line, n) < end_) return true;
    return false;
  }
  // The next step behind n that the loop must not run through.
  int32_t NextEvent(int32_t n) const {
    int32_t next = INT32_MAX;
    for (int line = 0; line < call_.lines->lines; ++line)
      for (const int32_t pixel : {first_, end_ - 2, end_})
        if (pixel + line * lag_ > n) next = std::min(next, pixel + line * lag_);
    return next;
  }

  // The cells of a line that has not begun or is over are a scratch row that stays zero.
  int32_t* Cell(int line, int32_t step) {
    const int32_t pixel = PixelOf(line, block_ + step);
    const bool running = line < call_.lines->lines && pixel >= first_ && pixel < end_;
    return running ? call_.cells + static_cast<ptrdiff_t>(pixel) * kEdGroup : idle_cells_ + kIdleMargin;
  }

  void BeginOrEndLines(int32_t n) {
    for (int line = 0; line < call_.lines->lines; ++line) {
      const int32_t pixel = PixelOf(line, n);
      if (pixel != first_ && pixel != end_) continue;
      int32_t* cell = call_.cells + static_cast<ptrdiff_t>(pixel) * kEdGroup;
      for (int plane = 0; plane < kEdGroup; ++plane, ++cell) {
        const int lane = line * kEdGroup + plane;
        if (pixel == first_) {
          sums_.below[0][lane] = cell[-4 * kEdGroup];
          continue;
        }
        for (int i = 0; i < 4; ++i) {
          cell[(i - 4) * kEdGroup] = sums_.below[i][lane];
          cell[i * kEdGroup] += sums_.ahead[i][lane];
        }
        sums_.next_pixel[lane] = 0;
        for (auto& ahead : sums_.ahead) ahead[lane] = 0;
        for (auto& below : sums_.below) below[lane] = 0;
      }
    }
  }

  // A rare dot or gap spreads wide. The loop does the other lanes, for which these are idle.
  void StepWithRareEvents(EdLoop loop, int32_t step) {
    struct Event {
      int lane;
      int32_t error;
      EdTone tone;
    } events[kEdLanes];
    int count = 0;
    int dots = 0;
    int32_t* const cells[2] = {Cell(0, step), Cell(1, step)};
    for (int lane = 0; lane < kEdLanes; ++lane) {
      const int32_t entry = Entry(lane, step);
      if (!(entry & kEdNear)) continue;
      const int32_t before = cells[LineOf(lane)][lane % kEdGroup] + sums_.ahead[0][lane];
      const int32_t carried = before + sums_.next_pixel[lane];
      const bool dot = carried > (entry >> 16) * 4;
      if (dot == ((entry & kEdDark) != 0)) continue;
      const int32_t amount = (entry & 0xFFF) * 4;
      events[count++] = {lane, carried + amount - (dot ? kFullDot : 0), ToneOf(amount, dot)};
      dots |= dot << lane;
      places_[lane][step] = kIdlePlace;
      sums_.next_pixel[lane] = -before;  // nothing is carried
    }
    loop(sums_, StepsAt(step, 1));
    dots_[step] |= static_cast<uint8_t>(dots);
    for (int i = 0; i < count; ++i)
      Spread(events[i].error, events[i].tone, events[i].lane,
             cells[LineOf(events[i].lane)] + events[i].lane % kEdGroup, INT32_MAX);
  }

  // Any step, lane by lane.
  void StepAlone(int32_t step) {
    dots_[step] = 0;
    for (int lane = 0; lane < kEdLanes; ++lane) {
      const int line = LineOf(lane);
      const int32_t entry = Entry(lane, step);
      int32_t* cell = Cell(line, step) + lane % kEdGroup;
      const int32_t amount = (entry & 0xFFF) * 4;
      const int32_t carried = *cell + sums_.ahead[0][lane] + sums_.next_pixel[lane];
      const bool dot = carried > (entry >> 16) * 4;
      dots_[step] |= dot << lane;

      cell[-4 * kEdGroup] = sums_.below[0][lane];
      for (int i = 0; i < 4; ++i) sums_.below[i][lane] = sums_.below[i + 1][lane];
      for (int i = 0; i < 3; ++i) sums_.ahead[i][lane] = sums_.ahead[i + 1][lane];
      sums_.next_pixel[lane] = sums_.ahead[3][lane] = sums_.below[4][lane] = 0;
      if (entry == kEdIdle) continue;
      Spread(carried + amount - (dot ? kFullDot : 0), ToneOf(amount, dot), lane, cell,
             end_ - 1 - PixelOf(line, block_ + step));
    }
  }

  // Adds a pixel's shares to the sums, which stand at the next pixel already, and to the cells beyond them.
  // `left` pixels follow on the line; what the last two have for the two behind the span is dropped unless it
  // goes further than two pixels.
  void Spread(int32_t error, EdTone tone, int lane, int32_t* cell, int32_t left) {
    const ToneSpread& spread = kEdSpreads[ratio_][tone];
    for (int i = 0; i < static_cast<int>(spread.next.size()) && spread.next[i] != 0; ++i) {
      const int at = spread.next_from + i;
      (at < -3 ? cell[at * kEdGroup] : sums_.below[at + 3][lane]) += Share(error, spread.next[i]);
    }
    for (int at = 1; at <= static_cast<int>(spread.cur.size()) && spread.cur[at - 1] != 0; ++at) {
      if (at <= 2 && at > left) continue;
      (at > 4 ? cell[at * kEdGroup] : sums_.ahead[at - 1][lane]) += Share(error, spread.cur[at - 1]);
    }
  }

  void WriteDots(int lane) {
    const EdLaneTables& plane = *PlaneOf(lane);
    const int32_t per_byte = 8 / plane.bits;
    uint8_t packed[kBlock / 4];
    const __m128i lift = _mm_cvtsi32_si128(7 - lane);  // the lane's bit becomes the sign
    for (int32_t i = 0; i < steps_; i += 16) {
      const __m128i dots = _mm_sll_epi16(_mm_load_si128(reinterpret_cast<const __m128i*>(dots_ + i)), lift);
      if (plane.bits == 1) {
        PackDots(dots, packed + i / per_byte);
      } else {
        const __m128i codes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(codes_[lane] + i));
        PackCodes(_mm_and_si128(_mm_cmpgt_epi8(_mm_setzero_si128(), dots), codes), packed + i / per_byte);
      }
    }
    const int32_t pixel = PixelOf(LineOf(lane), block_);
    const int32_t from = std::max(pixel, first_) / per_byte;
    const int32_t to = (std::min(pixel + steps_, end_) + per_byte - 1) / per_byte;
    if (from < to)
      std::copy(packed + (from - pixel / per_byte), packed + (to - pixel / per_byte),
                call_.rows[lane % kEdGroup].out[LineOf(lane)] + from);
  }

  static constexpr int32_t kIdleMargin = 15 * kEdGroup;

  const EdGroupCall& call_;
  const int32_t first_, end_;  // the span
  int32_t ratio_ = 0;
  int32_t lag_;
  int32_t start_;       // first step, a multiple of 16
  int32_t walk_start_;  // the span's first output byte, where the tile is entered
  EdLoop loops_[2][2];
  std::array<TileWalk, kEdLanes> walks_;

  int32_t block_ = 0;  // first step of the block
  int32_t steps_ = 0;
  bool has_flat_ = false, has_near_ = false;  // what its pixels may be
  TileBlock pixels_;
  EdSums sums_{};
  alignas(16) uint16_t places_[kEdLanes][kEdPlaces];  // by step, where the pixel's entry stands
  alignas(16) uint8_t dots_[kBlock];                  // bit: lane
  alignas(16) uint8_t codes_[kEdLanes][kBlock + 16];
  alignas(16) int32_t idle_cells_[(kBlock + 1) * kEdGroup + 2 * kIdleMargin] = {};
};

}  // namespace

void DiffuseGroup(const EdGroupCall& call, const EdLoops& loops) { GroupRun(call, loops).Run(); }

}  // namespace qxhr
