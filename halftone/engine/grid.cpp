/*
 * Resamples a colour table at each combination of new node positions and packs the result for the
 * kernels; ConvertSample8 reads one sample back through such a packed table. The regridder locates
 * the new positions once, the same for all axes, then mixes node after node in a scratch row of
 * inks and packs it. With three inputs, a direct table may then overwrite the nodes on the grey
 * diagonal, so it must be laid after the mixing. With four inputs, the duty factor scales the
 * positions, and inputs pushed past the grid's end deepen the inks instead.
 */
#include "halftone/engine/grid.h"

#include "common/byte_reader.h"

namespace qxhr {

namespace {

// Nodes lie 9 apart through the middle and close up to 3 at 255, so light colours get the finer
// grid.
constexpr int32_t kRgb32[] = {0,   8,   17,  26,  35,  44,  53,  62,  71,  80,  89,  98,  107, 116, 125, 134,
                              143, 152, 161, 170, 179, 188, 197, 206, 215, 224, 233, 239, 244, 248, 252, 255};
constexpr int32_t kRgb64[] = {0,   5,   10,  15,  20,  24,  28,  32,  37,  41,  45,  49,  54,  58,  62,  66,
                              71,  75,  79,  83,  88,  92,  96,  100, 105, 109, 113, 117, 122, 126, 130, 134,
                              139, 143, 147, 151, 156, 160, 164, 168, 173, 177, 181, 185, 190, 194, 198, 202,
                              207, 211, 215, 219, 223, 227, 231, 234, 237, 240, 243, 246, 249, 251, 253, 255};
// Here the crowding is at 0, the paper's end for ink inputs: steps of 4 and 5 there, 10 at the
// top.
constexpr int32_t kCmyk32[] = {0,   4,   9,   15,  21,  28,  36,  44,  53,  61,  70,
                               78,  87,  95,  104, 112, 121, 129, 138, 146, 155, 164,
                               173, 182, 191, 200, 209, 218, 227, 236, 245, 255};

// Keeps a reference to the table and a pointer to the curves, so both must outlive it. width_ is
// declared before mixer_ because the mixer is built from it.
template <class Sample>
class Regridder {
 public:
  Regridder(const LutWorkTable<Sample>& table, const InkCurves& curves, const AxisMap& source_map,
            std::span<const int32_t> positions)
      : table_(table),
        width_{&curves},
        mixer_(table.nodes.data(), table.positions.size(), table.inks(), width_),
        words_(Width<Sample>::WordsPerNode(table.inks())),
        count_(positions.size()) {
    for (const int32_t position : positions) {
      // Rounded to nearest, with 1024 as one: at 2000, position 255 becomes (510000 + 512) >> 10 =
      // 498.
      const int64_t value = table.dimensions == 4 && table.duty_factor != kFullDuty
                                ? (int64_t{table.duty_factor} * position + 512) >> 10
                                : position;
      // The part past the end is cut off before the lookup, as the axis map has no entries there,
      // and kept as a square for Run4: 498 - 255 = 243 in an 8-bit table.
      const int64_t above = std::max<int64_t>(value - Width<Sample>::kTop, 0);
      excess_squares_.push_back(static_cast<uint64_t>(above * above));
      places_.push_back(LocateOnAxis<Sample>(source_map, static_cast<uint32_t>(value - above),
                                             static_cast<uint32_t>(table.positions.size())));
    }
  }

  // The loops run with the last input fastest, the node order that LayDirect's index relies on.
  // The last node has all inputs at their top, which for RGB is white.
  std::vector<uint32_t> Run3() {
    std::vector<uint32_t> nodes(count_ * count_ * count_ * words_);
    uint32_t* out = nodes.data();
    for (const GridPlace a : places_)
      for (const GridPlace b : places_)
        for (const GridPlace c : places_) {
          mixer_.Mix3({a, b, c}, inks_.data());
          out += Pack(out, out + words_ == nodes.data() + nodes.size());
        }
    return nodes;
  }

  // The three outer inputs are mixed once into a row along the fourth, which the inner loop then
  // reuses. White is the first node here, where no input asks for ink.
  std::vector<uint32_t> Run4() {
    std::vector<uint32_t> nodes(count_ * count_ * count_ * count_ * words_);
    std::vector<uint32_t> row(table_.positions.size() * table_.inks());
    uint32_t* out = nodes.data();
    for (size_t a = 0; a < count_; ++a)
      for (size_t b = 0; b < count_; ++b)
        for (size_t c = 0; c < count_; ++c) {
          mixer_.MixRow({places_[a], places_[b], places_[c]}, row.data());
          // Excesses of several inputs combine as a distance, not a sum: two of 243 give 343, not
          // 486.
          const uint64_t squares = excess_squares_[a] + excess_squares_[b] + excess_squares_[c];
          for (size_t d = 0; d < count_; ++d) {
            mixer_.Mix4(row.data(), places_[d], inks_.data());
            if (squares + excess_squares_[d] != 0) Raise(SquareRoot(squares + excess_squares_[d]));
            out += Pack(out, out == nodes.data());
          }
        }
    return nodes;
  }

  // The unscaled positions must be those the regridder was built with, and the direct table's must
  // not fall, as they are searched by bisection.
  void LayDirect(const DirectLutWork& direct, std::span<const int32_t> positions,
                 std::vector<uint32_t>& nodes) {
    const size_t inks = table_.inks();
    for (size_t i = 0; i < count_; ++i) {
      const int32_t at = positions[i];
      const auto found = std::lower_bound(direct.positions.begin(), direct.positions.end(), at);
      if (found == direct.positions.end()) throw BadResource("direct table too short");
      // The first row at or after the position. Its predecessor lies strictly before the position,
      // so the divisor below can't be zero.
      const int32_t* row = &direct.rows[static_cast<size_t>(found - direct.positions.begin()) * inks];
      if (*found == at) {
        std::copy_n(row, inks, inks_.begin());
      } else {
        // Without a row before the position, found[-1] would read ahead of the table.
        if (found == direct.positions.begin()) throw BadResource("direct table starts late");
        // Each row is weighted by the distance to the other one. For 51 between rows at 0 and 255,
        // the weights are 204 and 51, so inks of 10 and 110 give 30 on a straight curve.
        const auto before = static_cast<uint32_t>(at - found[-1]),
                   behind = static_cast<uint32_t>(*found - at);
        for (size_t k = 0; k < inks; ++k)
          inks_[k] = static_cast<int32_t>(width_.FromAmount(
              (uint64_t{before} * width_.Amount(row[k]) + uint64_t{behind} * width_.Amount(row[k - inks])) /
              (before + behind)));
      }
      // Equal indices on all three axes lie n * n + n + 1 nodes apart; with 6 nodes per axis
      // that's every 43rd.
      Pack(&nodes[i * (count_ * count_ + count_ + 1) * words_], i == count_ - 1);
    }
  }

 private:
  // Blanks the ink in the scratch row itself, then returns the words written so that the callers
  // can step on.
  size_t Pack(uint32_t* out, bool paper_white) {
    if (paper_white && table_.paper_off >= 0) inks_[table_.paper_off] = 0;
    Width<Sample>::Pack(out, inks_.data(), table_.inks());
    return words_;
  }
  // Inputs beyond the grid's end deepen the inks with codes 0 to 3.
  void Raise(uint32_t excess) {
    // An 8-bit ink of 100 with an excess of 243 becomes 100 * 498 / 255 = 195; anything above the
    // top is held there. The cast in the loop turns negative codes into large ones, which are
    // skipped too.
    constexpr uint32_t top = Width<Sample>::kTop;
    for (size_t i = 0; i < table_.inks(); ++i) {
      if (static_cast<uint32_t>(table_.ink_codes[i]) > 3) continue;
      const uint64_t ink = static_cast<uint32_t>(inks_[i]);
      inks_[i] = static_cast<int32_t>(std::min<uint64_t>(top, ink * (top + excess) / top));
    }
  }

  const LutWorkTable<Sample>& table_;
  Width<Sample> width_;
  GridMixer<Sample> mixer_;
  size_t words_;
  size_t count_;
  std::vector<GridPlace> places_;
  std::vector<uint64_t> excess_squares_;  // of how far each position lies beyond the grid
  // Scratch for one node: mixed, perhaps raised or blanked, then packed.
  std::array<int32_t, kMaxPlanes> inks_{};
};

}  // namespace

std::vector<int32_t> InitGridAxisTable(int dimensions, int count, int32_t step) {
  std::vector<int32_t> positions;
  if (dimensions == 3 && count == 32) positions.assign(std::begin(kRgb32), std::end(kRgb32));
  if (dimensions == 3 && count == 64) positions.assign(std::begin(kRgb64), std::end(kRgb64));
  if (dimensions == 4 && count == 32) positions.assign(std::begin(kCmyk32), std::end(kCmyk32));
  // One list serves both widths: a step of 256 turns the last position, 255, into 65280.
  for (int32_t& position : positions) position *= step;
  return positions;
}

template <class Sample>
std::vector<uint32_t> RegridLut(const LutWorkTable<Sample>& table, const DirectLutWork* direct,
                                const InkCurves& curves, const AxisMap& source_map,
                                std::span<const int32_t> positions) {
  Regridder<Sample> regridder(table, curves, source_map, positions);
  // A direct table is ignored for four inputs.
  if (table.dimensions == 4) return regridder.Run4();
  std::vector<uint32_t> nodes = regridder.Run3();
  if (direct) regridder.LayDirect(*direct, positions, nodes);
  return nodes;
}

// The template's body is in this source file, so other sources can link only the widths
// instantiated here.
template std::vector<uint32_t> RegridLut(const LutWorkTable<uint8_t>&, const DirectLutWork*, const InkCurves&,
                                         const AxisMap&, std::span<const int32_t>);
template std::vector<uint32_t> RegridLut(const LutWorkTable<uint16_t>&, const DirectLutWork*,
                                         const InkCurves&, const AxisMap&, std::span<const int32_t>);

// The positions must be those the nodes were packed on, and the curves should be the ones used for
// packing, since the mixing goes through ink amounts again.
void ConvertSample8(std::span<const uint8_t> sample, const uint32_t* nodes,
                    std::span<const int32_t> positions, const InkCurves& curves, std::span<uint8_t> inks) {
  const AxisMap map = BuildAxisCoordTable<uint8_t>(positions);
  // Packed nodes fill whole words, so the stride is a multiple of four bytes: 5 inks take 8
  // channels, and the padding is mixed along.
  const size_t channels = (inks.size() + 3) / 4 * 4;
  const GridMixer<uint8_t> mixer(reinterpret_cast<const uint8_t*>(nodes), positions.size(), channels,
                                 {&curves});
  std::array<GridPlace, 4> at{};
  for (size_t i = 0; i < sample.size(); ++i)
    at[i] = LocateOnAxis<uint8_t>(map, sample[i], static_cast<uint32_t>(positions.size()));
  std::array<int32_t, kMaxPlanes> mixed{};
  if (sample.size() == 4) {
    std::vector<uint32_t> row(positions.size() * channels);
    mixer.MixRow({at[0], at[1], at[2]}, row.data());
    mixer.Mix4(row.data(), at[3], mixed.data());
  } else {
    mixer.Mix3({at[0], at[1], at[2]}, mixed.data());
  }
  // The mixer saw the bytes in packed order; QuadByte finds where each ink landed.
  for (size_t i = 0; i < inks.size(); ++i)
    inks[i] = static_cast<uint8_t>(mixed[QuadByte(static_cast<int>(i))]);
}

}  // namespace qxhr
