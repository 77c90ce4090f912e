/*
 * Checks the editing of colour tables through the C functions, through a session of its own, and
 * at the interpolator beneath. MakeTable builds a small serialized table, Handle carries it
 * through create, set, process and result, and NodesOf parses what comes out into node values to
 * compare. The interpolator is held against MixByVolumes, a slow search written out here, and must
 * agree with it in the last bit.
 */
#include "halftone/colourtable/lut_adjust.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "common/table_codec.h"
#include "halftone/colourtable/adjust_session.h"
#include "halftone/colourtable/grid_interpolator.h"
#include "halftone/colourtable/lut.h"
#include "halftone/icc/device_link_maker.h"

namespace qxhr {
namespace {

using Bytes = std::vector<uint8_t>;

struct TableSpec {
  size_t inputs = 3;
  std::vector<uint32_t> axis = {0, 85, 255};
  std::vector<uint32_t> inks = {1, 4, 2, 5};
  const char (&tag)[5] = "clut";
  std::vector<const char*> more = {"rstp"};
  uint32_t amount = 0;  // of all nodes; 0: each value differs
};

Bytes MakeTable(const TableSpec& spec) {
  CColorTableProfile container;
  for (const char* tag : spec.more) container.AddTag(TagSignature({tag[0], tag[1], tag[2], tag[3], '\0'}));
  CProfileRecord& grid = *container.AddTag(TagSignature(spec.tag));
  grid.SetValues(1, {static_cast<uint32_t>(spec.inputs)});
  grid.SetValues(2, {static_cast<uint32_t>(spec.inks.size())});
  grid.SetValues(4, std::vector<uint32_t>(spec.inputs, static_cast<uint32_t>(spec.axis.size())));
  grid.SetValues(5, spec.inks);
  std::vector<uint32_t> axes;
  for (size_t i = 0; i < spec.inputs; ++i) axes.insert(axes.end(), spec.axis.begin(), spec.axis.end());
  grid.SetValues(6, axes);
  std::vector<uint32_t> nodes(grid.ElemCount(7), spec.amount);
  // 251 is prime, so the pattern repeats only after 251 values, and each of them fits a byte as
  // well as a word. A wrong node or ink thus shows in a comparison.
  if (spec.amount == 0)
    for (size_t i = 0; i < nodes.size(); ++i) nodes[i] = static_cast<uint32_t>(i * 37 % 251);
  grid.SetValues(7, nodes);
  return container.Serialize();
}

std::vector<int32_t> NodesOf(const Bytes& table) {
  CColorTableLut lut;
  EXPECT_TRUE(lut.Parse(table));
  return lut.GetNodeData();
}

class Handle {
 public:
  explicit Handle(const Bytes& table) {
    created = LutAdj_Create(&handle_, static_cast<int32_t>(table.size()), table.data(), this);
  }
  ~Handle() { LutAdj_Destroy(&handle_); }
  int32_t Set(int32_t id, const void* value, size_t size, int32_t key = 0) {
    return LutAdj_SetProperty(handle_, id, key, static_cast<int32_t>(size), value);
  }
  int32_t Process(int32_t flags) { return LutAdj_Process(handle_, flags); }
  // Empty while there is no result. The first call, with a null buffer, yields the exact size that
  // the second one must name. No test here switches raw output on, so the result comes packed and
  // is decoded.
  Bytes Result() {
    int32_t size = 0;
    if (LutAdj_GetProperty(handle_, LUTADJ_PROP_RESULT, &size, nullptr)) return {};
    Bytes result(static_cast<size_t>(size));
    EXPECT_EQ(LutAdj_GetProperty(handle_, LUTADJ_PROP_RESULT, &size, result.data()), 0);
    Bytes plain;
    EXPECT_EQ(LutCodec_DecodeBlob(result, &plain), 0);
    return plain;
  }
  int32_t created;

 private:
  CLutAdjust* handle_ = nullptr;
};

// A link that exchanges the first two inputs: every node gets its mirror node's inks.
TEST(LutAdjust, MovesNodesThroughAProfile) {
  for (const size_t inputs : {3u, 4u})
    for (const bool packed : {false, true}) {
      SCOPED_TRACE(inputs);
      icc::DeviceLink link{.inputs = static_cast<int>(inputs), .outputs = static_cast<int>(inputs)};
      if (inputs == 4) std::strcpy(link.from, "CMYK"), std::strcpy(link.to, "CMYK");
      link.node = [](icc::DeviceLink::Colour c) { return std::swap(c[0], c[1]), c; };
      Bytes profile = icc::MakeDeviceLink(link), table = MakeTable({.inputs = inputs});
      const std::vector<int32_t> before = NodesOf(table);
      if (packed) {
        const Bytes plain_profile = profile, plain_table = table;
        ASSERT_EQ(LutCodec_EncodeBlob(plain_profile, &profile), 0);
        ASSERT_EQ(LutCodec_EncodeBlob(plain_table, &table), 0);
      }
      Handle handle(table);
      ASSERT_EQ(handle.Set(LUTADJ_PROP_ADJUST_DATA, profile.data(), profile.size()), 0);
      ASSERT_EQ(handle.Process(LUTADJ_APPLY_PROFILE), 0);
      const std::vector<int32_t> after = NodesOf(handle.Result());
      const size_t rest = before.size() / 9;
      // With three inputs `rest` is 12, so for i = 0 and j = 2 the values 24 to 35 must be the old
      // 72 to 83. Equality can be exact because an exchanged node lands on a node again.
      for (size_t i = 0; i < 3; ++i)
        for (size_t j = 0; j < 3; ++j)
          for (size_t k = 0; k < rest; ++k)
            ASSERT_EQ(after[(i * 3 + j) * rest + k], before[(j * 3 + i) * rest + k]);
    }
}

int32_t AddOne(uint8_t ink, uint8_t channels, const uint8_t* codes, const int32_t* amounts, int32_t* out,
               void*) {
  *out = amounts[std::find(codes, codes + channels, ink) - codes] + 1;
  return 0;
}

// Ink 4 is the second of the four, so the others must keep their amounts. The answer isn't capped:
// 255 + 1 ends up as 0 in a byte, while a word takes 65281, above the full 65280.
TEST(LutAdjust, AsksForTheInksThatItIsTold) {
  for (const auto& [tag, full, wrapped] : {std::tuple("clut", 255u, 0), std::tuple("wlut", 65280u, 65281)}) {
    const Bytes table =
        tag == std::string("clut") ? MakeTable({.amount = full}) : MakeTable({.tag = "wlut", .amount = full});
    Handle handle(table);
    EXPECT_EQ(handle.Set(LUTADJ_PROP_NODE_CALLBACK, reinterpret_cast<void*>(AddOne), 8, 4), 0);
    EXPECT_EQ(handle.Process(LUTADJ_ASK_NODES), 0);
    const std::vector<int32_t> nodes = NodesOf(handle.Result());
    const auto amount = static_cast<int32_t>(full);
    EXPECT_EQ(std::vector(nodes.begin(), nodes.begin() + 4),
              (std::vector<int32_t>{amount, wrapped, amount, amount}));
  }
}

TEST(LutAdjust, AnswersWhatIsWrong) {
  for (const TableSpec& bad : {TableSpec{.more = {}}, TableSpec{.more = {"rstp", "wlut"}},
                               TableSpec{.more = {"rstp", "wgcn"}}, TableSpec{.inks = {}}}) {
    EXPECT_EQ(Handle(MakeTable(bad)).created, LUTADJ_ERR_DATA);
  }
  EXPECT_EQ(Handle(Bytes()).created, LUTADJ_ERR_DATA);

  // Creation accepts two inputs; processing refuses them, even with no flag set.
  Handle two_inputs(MakeTable({.inputs = 2}));
  EXPECT_EQ(two_inputs.created, 0);
  EXPECT_EQ(two_inputs.Process(0), LUTADJ_ERR_DATA);

  Handle handle(MakeTable({}));
  const uint8_t two = 2;
  const Bytes other_inks = MakeTable({.inks = {1, 4, 2, 6}});
  EXPECT_EQ(handle.Result(), Bytes());
  EXPECT_EQ(handle.Process(LUTADJ_APPLY_PROFILE), LUTADJ_ERR_EMPTY);
  EXPECT_EQ(handle.Process(LUTADJ_ASK_NODES), LUTADJ_ERR_EMPTY);
  EXPECT_EQ(handle.Process(4), LUTADJ_ERR_PROPERTY);
  EXPECT_EQ(handle.Set(LUTADJ_PROP_RAW_OUTPUT, &two, 1), LUTADJ_ERR_FLAG);
  EXPECT_EQ(handle.Set(LUTADJ_PROP_NODE_CALLBACK, nullptr, 8, 9), LUTADJ_ERR_NO_CHANNEL);
  EXPECT_EQ(handle.Set(LUTADJ_PROP_NODE_CALLBACK, nullptr, 4, 1), LUTADJ_ERR_SIZE);
  EXPECT_EQ(handle.Set(LUTADJ_PROP_INPUT, other_inks.data(), other_inks.size()), LUTADJ_ERR_DATA);
  // Profile data isn't judged when it is set; the single byte fails once the profile is applied.
  EXPECT_EQ(handle.Set(LUTADJ_PROP_ADJUST_DATA, &two, 1), 0);
  EXPECT_EQ(handle.Process(LUTADJ_APPLY_PROFILE), LUTADJ_ERR_ADJUST);
  // An axis that falls from 200 to 100 is refused when a profile is applied, with the same code as
  // an unreadable profile.
  Handle falling(MakeTable({.axis = {0, 200, 100}}));
  const Bytes link = icc::MakeDeviceLink({});
  EXPECT_EQ(falling.Set(LUTADJ_PROP_ADJUST_DATA, link.data(), link.size()), 0);
  EXPECT_EQ(falling.Process(LUTADJ_APPLY_PROFILE), LUTADJ_ERR_ADJUST);
}

// Four full inks come down to half, 255 to 128 and 65280 to 32768. The amount 32767 lies just
// below that and must come through unchanged: a node within the limit isn't scaled.
TEST(LutAdjustSession, KeepsEveryNodeUnderTheInkLimit) {
  std::vector<LayerInk> inks;
  for (const int32_t code : {201, 202, 203, 200}) inks.push_back({code, 1024, {}});
  InkLayerManager layers(inks, {200, {200, 201, 202, 203}, {}});
  const Bytes codes = {1, 4, 2, 5};
  struct Case {
    Bytes table;
    int32_t amount;
  };
  for (const Case& c :
       {Case{MakeTable({.amount = 255}), 128}, Case{MakeTable({.tag = "wlut", .amount = 65280}), 32768},
        Case{MakeTable({.tag = "wlut", .amount = 32767}), 32767}}) {
    CLutAdjustSession session;
    session.SetInkLayers(&layers, codes);
    Bytes result;
    ASSERT_EQ(session.GetResult(c.table, result), 0u);
    EXPECT_EQ(NodesOf(result), std::vector<int32_t>(108, c.amount));
  }
  // The same inks in another order than the table's are refused.
  CLutAdjustSession session;
  const Bytes other = {1, 4, 5, 2};
  session.SetInkLayers(&layers, other);
  Bytes result;
  EXPECT_EQ(session.GetResult(MakeTable({}), result), Result{QXHR_ERR_PARAM});
}

// The cell's tetrahedra tried one after the other, by the volumes that a place spans with their faces. Places
// behind an axis' end count as that end; a cell has a width.
double MixByVolumes(const std::vector<std::vector<int32_t>>& axes, const std::vector<int32_t>& values,
                    std::array<int32_t, 3> place) {
  using Point = std::array<double, 3>;
  // The upper node of the cell on each axis. Cells of no width are passed over: on {0, 0, 90}
  // place 0 yields node 2, not 1. The walk ends because the place was cut to the last position
  // before.
  size_t cell[3];
  for (size_t a = 0; a < 3; ++a) {
    place[a] = std::min(place[a], axes[a].back());
    cell[a] = 1;
    while (axes[a][cell[a]] < place[a] || axes[a][cell[a]] == axes[a][cell[a] - 1]) ++cell[a];
  }
  // A corner is three bits, the first axis highest: 5 is the upper node on the first and third
  // axis. The six tetrahedra share the diagonal from 0 to 7 and fill the cell. Their corner orders
  // give them one orientation, on which the sign test below rests.
  constexpr int kTetrahedra[6][4] = {{0, 4, 5, 7}, {0, 6, 4, 7}, {0, 2, 6, 7},
                                     {0, 5, 1, 7}, {0, 1, 3, 7}, {0, 3, 2, 7}};
  // Six times the signed volume between the origin and three points. Corners are taken relative to
  // the place, which makes the place that origin. The results are whole numbers small enough for a
  // double to hold exactly.
  const auto det = [](const Point& a, const Point& b, const Point& c) {
    return a[0] * (b[1] * c[2] - b[2] * c[1]) - b[0] * (a[1] * c[2] - a[2] * c[1]) +
           c[0] * (a[1] * b[2] - a[2] * b[1]);
  };
  for (const auto& tetrahedron : kTetrahedra) {
    Point corner[4];
    double value[4];
    for (int v = 0; v < 4; ++v) {
      size_t index = 0;
      for (size_t a = 0; a < 3; ++a) {
        const size_t node = cell[a] - 1 + (tetrahedron[v] >> (2 - a) & 1);
        corner[v][a] = axes[a][node] - place[a];
        index = index * axes[a].size() + node;
      }
      value[v] = values[index];
    }
    // Each corner weighs as much as the volume that the place spans with the other three. The
    // argument orders keep the four signs equal for a place inside.
    const double weight[4] = {det(corner[1], corner[2], corner[3]), det(corner[0], corner[3], corner[2]),
                              det(corner[0], corner[1], corner[3]), det(corner[0], corner[2], corner[1])};
    // Zero passes: a place on a shared face goes to the first tetrahedron found, and the corner
    // off that face weighs nothing.
    if (*std::max_element(weight, weight + 4) > 0)
      continue;  // outside: all volumes of a place inside are negative
    // Dividing before multiplying settles the rounding, which counts in a comparison of every bit.
    double whole = 0, sum = 0;
    for (const double w : weight) whole += std::abs(w);
    for (int v = 0; v < 4; ++v) sum += std::abs(weight[v]) / whole * value[v];
    return sum;
  }
  return 0;
}

TEST(GridInterpolator, EqualsThePlainSearchInEveryBit) {
  std::mt19937 random(3);
  for (int table = 0; table < 50; ++table) {
    std::vector<std::vector<int32_t>> positions(3);
    std::vector<GridAxis> axes;
    size_t nodes = 1;
    for (auto& axis : positions) {
      axis.assign(1 + random() % 2, 0);  // the first position may stand there twice
      // Steps of 1 to 90 that end at 240 precisely, so that places from 241 to 255 lie behind the
      // axis.
      while (axis.back() < 240)
        axis.push_back(std::min<int32_t>(240, axis.back() + 1 + static_cast<int32_t>(random() % 90)));
      axes.emplace_back(axis);
      nodes *= axis.size();
    }
    std::vector<int32_t> values(nodes);
    for (int32_t& value : values) value = static_cast<int32_t>(random() % 256);
    const TetraInterpolator fast(axes, {values, 1});
    for (int i = 0; i < 300; ++i) {
      // Every third place has one value on all axes. The others put the first axis exactly on a
      // node and draw the second or third anew, which tries the borders between cells.
      const int32_t same = static_cast<int32_t>(random() % 256);
      std::array<int32_t, 3> place = {same, same, same};
      if (i % 3) {
        place[static_cast<size_t>(i % 3)] = static_cast<int32_t>(random() % 256);
        place[0] = positions[0][random() % positions[0].size()];
      }
      double value = 0;
      fast.Evaluate(place.data(), {&value, 1});
      ASSERT_EQ(value, MixByVolumes(positions, values, place))
          << place[0] << " " << place[1] << " " << place[2];
    }
  }
}

}  // namespace
}  // namespace qxhr
