/*
 * Builds resource sets from hand-made jobs and checks them from the kernels' side, by unpacking
 * nodes on the grey axis. The first tests cover values: the one-ink curve, the choice of inks,
 * double gamma and 16-bit planes. Then come refusals, each made by damaging one good job, and the
 * sharing of tables. The last test carries a grey table on to printed dots.
 */
#include "halftone/engine/colour_setup.h"

#include <gtest/gtest.h>

#include "halftone/engine/hand_made_job.h"
#include "halftone/engine/planes.h"

namespace qxhr {
namespace {

// Ink `ink` of the kernels' node (i, i, i) of a table with 8-bit planes.
int GreyNode(const OzrResourceSet& set, size_t inks, size_t i, size_t ink) {
  // Planes 1 and 2 change places within a word, so the shifts do not rise with the ink.
  constexpr int shift[] = {0, 16, 8, 24};
  // 64 nodes per axis make the factor 4161; node 63 lands on 262143, the last of 64 * 64 * 64.
  const size_t node = i * (64 * 64 + 64 + 1);
  // A node takes one word for up to four inks and two for seven. Ink 6 of seven is in the second
  // word, at shift 8.
  return static_cast<int>(set.lut.node_table[node * ((inks + 3) / 4) + ink / 4] >> shift[ink % 4] & 255);
}

// LoadCurve fills only nodes with three equal inputs, so the diagonal is where the curve can be
// read back.
TEST(ColourSetup, OneInkTakesItsCurveFromTheGreyAxis) {
  const OzrResourceSet set = HandMadeJob(0).Build();
  EXPECT_EQ(GreyNode(set, 1, 0, 0), 255);
  EXPECT_EQ(GreyNode(set, 1, 63, 0), 0);
  EXPECT_EQ(GreyNode(set, 1, 31, 0), 95);  // position 134
}

TEST(ColourSetup, WhitePrintChoosesTheInks) {
  // Set 12 has the blank ink, code 10, as its last plane; -1 leaves it out only at the paper's white.
  struct Case {
    int32_t output_type;
    std::array<int, 2> colour, blank;  // at nodes 62 and 63, where the table says 253 and 255
  };
  for (const Case& c :
       {Case{0, {253, 255}, {253, 255}}, Case{1, {253, 255}, {0, 0}}, Case{3, {253, 255}, {253, 0}},
        Case{4, {0, 0}, {253, 255}}, Case{5, {0, 0}, {253, 0}}}) {
    SCOPED_TRACE(c.output_type);
    HandMadeJob job(12);
    job.job.params.w_print_output = c.output_type;
    const OzrResourceSet set = job.Build();
    for (size_t i = 0; i < 2; ++i) {
      EXPECT_EQ(GreyNode(set, 7, 62 + i, 0), c.colour[i]);
      // Plane 6 is the blank ink, the last of the seven.
      EXPECT_EQ(GreyNode(set, 7, 62 + i, 6), c.blank[i]);
    }
  }
}

// The 252 follows from the curve: with 99 at both ends the divisor is 8078, so the amount reaches
// 65280 at x = 8078, and 8078 / 32 is 252.
TEST(ColourSetup, FullInkStaysFullAtEveryDoubleGamma) {
  struct Case {
    DoubleGamma gamma;
    int full;  // below 100, an ink reaches its full amount before its last level
  };
  for (const Case& c :
       {Case{{100, 100}, 255}, Case{{300, 100}, 255}, Case{{50, 300}, 255}, Case{{99, 99}, 252}}) {
    SCOPED_TRACE(std::to_string(c.gamma.at_0) + " " + std::to_string(c.gamma.at_255));
    HandMadeJob job(1);
    job.context.lut.colour_gamma = c.gamma;
    const OzrResourceSet set = job.Build();
    EXPECT_NEAR(GreyNode(set, 4, 63, 0), c.full, 1);
    // BuildInkCurves searches forward only, so its inverse is right only for a gradation that
    // never falls.
    EXPECT_TRUE(std::is_sorted(set.lut.gradation.begin(), set.lut.gradation.end()));
    EXPECT_TRUE(std::is_sorted(set.lut.inverse_gradation.begin(), set.lut.inverse_gradation.end()));
  }
}

TEST(ColourSetup, SixteenBitPlanesHoldTheSameColours) {
  HandMadeJob narrow(1), wide(1);
  wide.job.setting.InkElement = 2;
  const OzrResourceSet bytes = narrow.Build(), words = wide.Build();
  for (size_t i = 0; i < 64; ++i) {
    // Four 16-bit inks fill two words per node, hence the factor 2; plane 0 is the low half of the
    // first.
    const uint32_t ink = words.lut.node_table[i * (64 * 64 + 64 + 1) * 2] & 0xFFFF;
    // An amount is 256 to the level, and rounding may differ by one level between the widths.
    EXPECT_NEAR(GreyNode(bytes, 4, i, 0), ink / 256.0, 1) << i;
  }
  // The highest input falls on the last node with no fraction.
  EXPECT_EQ(words.lut.axis_map[255], 63 << 16);
}

TEST(ColourSetup, RefusesTablesThatTheKernelsWouldLeave) {
  struct Case {
    const char* name;
    std::function<void(HandMadeJob&)> damage;
  };
  // Lists 64 even positions from 0 to 255 and then replaces one of them.
  const auto list = [](HandMadeJob& job, size_t at, int32_t value) {
    for (int i = 0; i < 64; ++i) job.context.lut.node_positions.push_back(i * 255 / 63);
    job.context.lut.node_positions[at] = value;
  };
  // Puts back the 0 that is already there. It shows that the list itself is accepted, so the cases
  // below fail by their changed entry.
  EXPECT_NO_THROW(({
    HandMadeJob good(1);
    list(good, 0, 0);
    good.Build();
  }));
  for (const Case& c : {
           Case{"nodes end early", [](HandMadeJob& j) { j.nodes.pop_back(); }},
           Case{"list starts late", [&](HandMadeJob& j) { list(j, 0, 1); }},
           Case{"list falls", [&](HandMadeJob& j) { list(j, 30, 5); }},
           Case{"list ends early", [&](HandMadeJob& j) { list(j, 63, 254); }},
           Case{"list passes the end", [&](HandMadeJob& j) { list(j, 62, 256); }},
           Case{"list leaves the numbers below", [&](HandMadeJob& j) { list(j, 30, INT32_MIN); }},
           Case{"list leaves the numbers above",
                [&](HandMadeJob& j) {
                  // Wider planes scale the listed positions, so this value has to be refused
                  // before it is multiplied.
                  list(j, 30, INT32_MAX);
                  j.job.setting.InkElement = 2;
                }},
           Case{"short list",
                [&](HandMadeJob& j) {
                  // Both ends are right here; only the number of nodes is wrong.
                  j.context.lut.node_positions = {0, 255};
                }},
           Case{"other inks", [](HandMadeJob& j) { j.context.lut.grid->ink_codes[0] = 5; }},
           Case{"no double gamma", [](HandMadeJob& j) { j.context.lut.colour_gamma.at_255 = 0; }},
           Case{"CMYK input", [](HandMadeJob& j) { j.kind = 4, j.grid_size = 32; }},
           Case{"duty above four times", [](HandMadeJob& j) { j.job.params.multi_duty[0] = 4097; }},
       }) {
    SCOPED_TRACE(c.name);
    HandMadeJob job(1);
    c.damage(job);
    EXPECT_THROW(job.Build(), BadResource);
  }
}

TEST(ColourSetup, EqualJobsShareTheirTable) {
  HandMadeJob one(1), same(1), other(1);
  other.job.color_adj.contrast = 10;
  // Kept until the end, so that a table built later cannot have the same address and pass for a
  // shared one.
  const OzrResourceSet set = one.Build();
  EXPECT_EQ(same.Build().colors, set.colors);
  EXPECT_NE(other.Build().colors, set.colors);
}

TEST(ColourSetup, GreyJobsPrintTheInksOfTheMonoToneTable) {
  HandMadeJob job(1);
  job.MakeGrey();
  job.grey_rows[1] = 255;  // black takes ink, and is level 0 all the same
  const OzrResourceSet set = job.Build();
  // Row 200, ink 0 of four: the rows are packed without gaps.
  EXPECT_EQ(set.grey->rows[200 * 4], 200 * 256);

  // A grey line of level 128 is read from plane 0 for every ink.
  job.job.halftone.ht_type = 3;
  HalftonePlanes planes(job.job, ConverterKind::kGrey, 1);
  InkPlaneBuffer buffer;
  ASSERT_TRUE(OZR_CreatePlaneBuffer({.plane_count = 4, .width = 16}, &buffer));
  std::fill_n(GetPlaneRow8(&buffer, 0, 0), 16, uint8_t{128});
  buffer.span_end = 16;
  planes.Bind(job.job, set, buffer.row_length);
  std::array<std::array<uint8_t, 2>, 4> dots{};
  uint8_t* const output[] = {dots[0].data(), dots[1].data(), dots[2].data(), dots[3].data()};
  ASSERT_TRUE(planes.HalftoneLines(buffer, output, 1, 0));
  EXPECT_EQ(dots[0], (std::array<uint8_t, 2>{0xCC, 0xCC}));  // thresholds 0, 1024, 2048, 3072 against 2048
  // Half of 2048 is 1024, which passes threshold 0 but not 1024. That sets one dot in four, 0x8 in
  // each half byte, where ink 0 sets two and gives 0xC.
  EXPECT_EQ(dots[1], (std::array<uint8_t, 2>{0x88, 0x88}));  // half the ink

  std::fill_n(GetPlaneRow8(&buffer, 0, 0), 16, uint8_t{0});
  ASSERT_TRUE(planes.HalftoneLines(buffer, output, 1, 0));
  EXPECT_EQ(dots[0], (std::array<uint8_t, 2>{0xFF, 0xFF}));  // not taken for blank

  // One row short of the levels 0 to 255, which BuildGreyLut refuses.
  job.context.lut.mono_tone->rows = 255;
  EXPECT_THROW(job.Build(), BadResource);
}

}  // namespace
}  // namespace qxhr
