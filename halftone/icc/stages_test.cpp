/*
 * Checks how BuildStages turns ICC profiles and intents into a chain of stages, down to the
 * numbers in curves, matrices and scales. The profiles are put together byte by byte: small
 * builders make the tags, Maker adds device class and spaces, and Make yields the CMM_PROFILE that
 * a Plan points to. Tests of structure compare the text from Describe, which gives kinds and
 * spaces and leaves out contents. The refusal tests look at the exception, and the last test opens
 * the stages themselves. A Plan holds the profile's address, so the profile has to live until
 * BuildStages has returned.
 */
#include "halftone/icc/stages.h"

#include <gtest/gtest.h>

#include "halftone/icc/device_link_maker.h"
#include "halftone/icc/error.h"

namespace qxhr::icc {
namespace {

using Content = decltype(ProfileContent::tags);

// The eight bytes that start a tag: its type and four zero bytes. The array of five takes four
// letters and their NUL.
BigEndianBytes Of(const char (&type)[5]) { return BigEndianBytes().Text(type).U32(0); }
std::vector<uint8_t> Xyz(double x, double y, double z) { return Of("XYZ ").Fixed(x).Fixed(y).Fixed(z); }
// A curve with a single entry is a gamma in 256ths: 0x0200 stands for 2.0.
std::vector<uint8_t> Gamma(uint16_t value) { return Of("curv").U32(1).U16(value); }
// A curve without entries changes nothing. Elements counts on 12 bytes for one of these when it
// works out its offsets.
std::vector<uint8_t> Identity() { return Of("curv").U32(0).U32(0).Fill(12); }

// "mft1" with two nodes an input; a matrix that is no identity doubles.
std::vector<uint8_t> SimpleLut(int inputs, int outputs, bool matrix = false) {
  BigEndianBytes lut = Of("mft1").U8(inputs).U8(outputs).U8(2).U8(0);
  // Entries 0, 4 and 8 are the diagonal. `matrix` counts as 0 or 1, so they become 1 or 2.
  for (int i = 0; i < 9; ++i) lut.Fixed(i % 4 == 0 ? 1 + matrix : 0);
  // Room for 256 bytes an input and output table and for the nodes: three inputs and three outputs
  // need 48 + 1536 + 8 * 3 = 1608 bytes.
  return lut.Fill(lut.size() + 256 * (inputs + outputs) + (size_t{1} << inputs) * outputs);
}

// A LUT of elements, three to three channels: curves, matrix, curves, two nodes an input, curves.
std::vector<uint8_t> Elements(const char (&type)[5], bool changing, int precision = 1) {
  BigEndianBytes lut = Of(type).U8(3).U8(3).U16(0);
  // Offsets count from the start of the tag, whose header takes 32 bytes. With changing curves of
  // 16 bytes, the matrix starts at 80, the second curves at 128 and the nodes at 176.
  const size_t curves = 3 * (changing ? 16 : 12), matrix = 32 + curves, table = matrix + 48 + curves;
  // An offset of 0 marks a part as absent. Without `changing` the first curves alone are
  // announced, though the bytes of the other parts still follow. The last offset, for the curves
  // on the device side, is 0 in both cases.
  lut.U32(32).U32(changing ? matrix : 0).U32(changing ? matrix + 48 : 0).U32(changing ? table : 0).U32(0);
  const auto add_curves = [&] {
    for (int i = 0; i < 3; ++i) {
      lut.Append(changing ? std::vector<uint8_t>(Of("curv").U32(1).U16(0x200).U16(0)) : Identity());
    }
  };
  add_curves();
  // Nine matrix entries with 0.5 on the diagonal, then three zero offsets to add: 48 bytes, as
  // `table` assumes.
  for (int i = 0; i < 12; ++i) lut.Fixed(i % 4 == 0 ? 0.5 : 0);
  add_curves();
  // Sixteen bytes of grid counts come first, three of them used, then the precision and three pad
  // bytes. The last 24 bytes are 2 * 2 * 2 nodes with three values of one byte. With a precision
  // other than 1 or 2 the reader leaves the nodes empty.
  return lut.U8(2).U8(2).U8(2).Fill(table + 16).U8(precision).Fill(table + 20 + 24);
}

// The order matters: tests take the first three tags as colorants without curves, the first four
// as colorants with one curve, and replace entry 5, the blue curve. The three curves differ in
// form on purpose: a gamma, a table of two entries and an identity.
const Content kMatrixTags = {{Signature("rXYZ"), Xyz(0.5, 0.25, 0)},
                             {Signature("gXYZ"), Xyz(0.25, 0.5, 0)},
                             {Signature("bXYZ"), Xyz(0.25, 0.25, 1)},
                             {Signature("rTRC"), Gamma(0x0233)},
                             {Signature("gTRC"), Of("curv").U32(2).U16(0).U16(65535)},
                             {Signature("bTRC"), Identity()},
                             {Signature("wtpt"), Xyz(0.5, 1, 0.25)}};

struct Maker {
  char device_class[5], data_space[5], pcs[5];
  Content tags;

  CMM_PROFILE Make() const {
    ProfileContent content{.tags = tags};
    std::copy_n(device_class, 5, content.device_class);
    std::copy_n(data_space, 5, content.data_space);
    std::copy_n(pcs, 5, content.pcs);
    return CMM_PROFILE(MakeProfile(content));
  }
};

// "curves 1>1, matrix 1>3": kinds, and spaces by number.
std::string Describe(const StageList& list) {
  // Indexed by the alternative that `work` holds, so the names must keep the order of that
  // variant.
  constexpr const char* kKinds[] = {"matrix", "table", "curves", "scale", "black"};
  std::string text;
  for (const CmmStage& stage : list.stages) {
    text += text.empty() ? "" : ", ";
    // In the expected texts 0 is grey, 1 RGB, 2 Lab, 3 XYZ and 4 CMYK.
    text += std::string(kKinds[stage.work.index()]) + " " + std::to_string(stage.in) + ">" +
            std::to_string(stage.out);
  }
  return text;
}

TEST(Stages, EveryTagMakesItsStagesInOrder) {
  constexpr auto kTo = Direction::kToPcs, kFrom = Direction::kFromPcs;
  struct Case {
    const char* name;
    Maker profile;
    std::vector<std::pair<int32_t, Direction>> plans;  // intent, direction
    const char* stages;
    uint32_t options = 0;
  };
  const Maker display{"mntr", "RGB ", "XYZ ", kMatrixTags};
  // Makes a profile with a table for both directions. The letters are copied in afterwards,
  // because a char array can't be initialised from a reference to another. Cases that go to the
  // connection space alone may pass an empty B2A0.
  const auto lut = [](const char(&data)[5], const char(&pcs)[5], std::vector<uint8_t> a2b,
                      std::vector<uint8_t> b2a) {
    Maker maker{"prtr", "", "", {{Signature("A2B0"), a2b}, {Signature("B2A0"), b2a}}};
    std::copy_n(data, 5, maker.data_space);
    std::copy_n(pcs, 5, maker.pcs);
    return maker;
  };
  // An absolute intent adds a scale on the XYZ side, unless two absolute plans in a row share one
  // white. The gamut check's last way back ends without the scale that the plain absolute case
  // has. Matrices show up where they change something and the space allows it: the one in the
  // elements vanishes when they lead to Lab. Identity curves that also change the space remain as
  // one stage, "curves 1>2".
  for (const Case& c : {
           Case{"display", display, {{1, kTo}}, "curves 1>1, matrix 1>3"},
           {"display and back",
            display,
            {{1, kTo}, {1, kFrom}},
            "curves 1>1, matrix 1>3, matrix 3>1, curves 1>1"},
           {"absolute", display, {{3, kTo}}, "curves 1>1, matrix 1>3, scale 3>3"},
           {"absolute, backwards", display, {{3, kFrom}}, "scale 3>3, matrix 3>1, curves 1>1"},
           {"absolute on one white",
            display,
            {{3, kTo}, {3, kFrom}},
            "curves 1>1, matrix 1>3, matrix 3>1, curves 1>1"},
           {"absolute to relative",
            display,
            {{3, kTo}, {1, kFrom}},
            "curves 1>1, matrix 1>3, scale 3>3, matrix 3>1, curves 1>1"},
           {"a gamut check's way back keeps its white",
            display,
            {{1, kTo}, {3, kFrom}, {3, kTo}},
            "curves 1>1, matrix 1>3, scale 3>3, matrix 3>1, curves 1>1, curves 1>1, matrix 1>3",
            CMM_OPTION_GAMUT_CHECK},
           {"colorants alone",
            {"mntr", "RGB ", "XYZ ", {kMatrixTags.begin(), kMatrixTags.begin() + 3}},
            {{1, kTo}},
            "matrix 1>3"},
           {"grey",
            {"mntr", "GRAY", "Lab ", {{Signature("kTRC"), Gamma(0x200)}}},
            {{1, kTo}, {1, kFrom}},
            "curves 0>2, curves 2>0"},
           {"tables",
            lut("RGB ", "Lab ", SimpleLut(3, 3), SimpleLut(3, 3)),
            {{1, kTo}},
            "curves 1>1, table 1>2, curves 2>2"},
           {"matrix before three inputs",
            lut("RGB ", "Lab ", SimpleLut(3, 3, true), SimpleLut(3, 3)),
            {{1, kTo}},
            "matrix 3>3, curves 1>1, table 1>2, curves 2>2"},
           {"matrix before four inputs",
            lut("CMYK", "Lab ", SimpleLut(4, 3, true), SimpleLut(3, 4)),
            {{1, kTo}},
            "matrix 4>4, curves 4>4, table 4>2, curves 2>2"},
           {"a table of greys",
            lut("GRAY", "Lab ", SimpleLut(1, 3), SimpleLut(3, 1)),
            {{1, kTo}, {1, kFrom}},
            "curves 0>0, table 0>2, curves 2>2, curves 2>2, table 2>0, curves 0>0"},
           {"elements",
            lut("RGB ", "XYZ ", Elements("mAB ", true), Elements("mBA ", true)),
            {{1, kTo}, {1, kFrom}},
            "table 1>3, curves 3>3, matrix 3>3, curves 3>3, curves 3>3, matrix 3>3, curves 3>3, table 3>1"},
           {"elements to Lab have no matrix",
            lut("RGB ", "Lab ", Elements("mAB ", true), {}),
            {{1, kTo}},
            "table 1>2, curves 2>2, curves 2>2"},
           {"table of unknown precision",
            lut("RGB ", "Lab ", Elements("mAB ", true, 3), {}),
            {{1, kTo}},
            "curves 2>2, curves 2>2"},
           {"elements that change nothing",
            lut("RGB ", "Lab ", Elements("mAB ", false), {}),
            {{1, kTo}},
            "curves 1>2"},
       }) {
    SCOPED_TRACE(c.name);
    const CMM_PROFILE profile = c.profile.Make();
    std::vector<Plan> plans;
    // The plans borrow `profile`, which lives as long as this turn of the loop.
    for (const auto& [intent, direction] : c.plans) plans.push_back({&profile, intent, direction});
    EXPECT_EQ(Describe(BuildStages(plans, c.options)), c.stages);
  }
}

TEST(Stages, TheIntentsTableComesBeforeTheFirstOne) {
  // The two tables differ by the matrix, which tells in the text which one was taken. The extra
  // "curves 1>1" at the front comes from the "grdi" tag, a curve with the entries 0 and 255.
  const Maker maker{"prtr",
                    "RGB ",
                    "Lab ",
                    {{Signature("A2B0"), SimpleLut(3, 3)},
                     {Signature("A2B2"), SimpleLut(3, 3, true)},
                     {Signature("grdi"), Of("grdi").U32(0).U16(2).U16(0).U16(255)}}};
  const CMM_PROFILE profile = maker.Make();
  const char* const first = "curves 1>1, curves 1>1, table 1>2, curves 2>2";
  const char* const saturation = "curves 1>1, matrix 3>3, curves 1>1, table 1>2, curves 2>2";
  // There is no A2B1, so intent 1 falls back on A2B0 just as intent 0 uses it; intent 2 finds its
  // own tag.
  for (int32_t intent : {0, 1, 2}) {
    const Plan plan{&profile, intent, Direction::kToPcs};
    EXPECT_EQ(Describe(BuildStages({&plan, 1})), intent == 2 ? saturation : first) << intent;
  }
}

TEST(Stages, RefuseProfilesThatContradictThemselves) {
  struct Case {
    const char* name;
    Maker profile;
    int32_t code;
  };
  const auto with = [](std::vector<uint8_t> lut) { return Content{{Signature("A2B0"), std::move(lut)}}; };
  // The tag with 240 nodes an input really has its 240 * 240 * 240 * 3 = 41472000 bytes of nodes,
  // so it isn't refused as cut short and the expected code is the one for memory. Function type 5
  // lies past the last known type, 4.
  for (const Case& c : {
           Case{"no tags", {"mntr", "RGB ", "XYZ ", {}}, CMM_ERR_PROFILE},
           {"a single tone curve",
            {"mntr", "RGB ", "XYZ ", {kMatrixTags.begin(), kMatrixTags.begin() + 4}},
            CMM_ERR_PROFILE},
           {"a curve as a table", {"prtr", "RGB ", "Lab ", with(Gamma(0x200))}, CMM_ERR_PROFILE},
           {"three inputs for four inks", {"prtr", "CMYK", "Lab ", with(SimpleLut(3, 3))}, CMM_ERR_PROFILE},
           {"four outputs into Lab", {"prtr", "RGB ", "Lab ", with(SimpleLut(3, 4))}, CMM_ERR_PROFILE},
           {"a grey curve for colours",
            {"mntr", "RGB ", "XYZ ", {{Signature("kTRC"), Gamma(0x200)}}},
            CMM_ERR_PROFILE},
           {"no table from grey to Lab",
            {"prtr", "GRAY", "Lab ", with(Of("mAB ").U8(1).U8(3).Fill(32))},
            CMM_ERR_PROFILE},
           {"unknown function",
            {"mntr", "GRAY", "XYZ ", {{Signature("kTRC"), Of("para").U16(5).Fill(40)}}},
            CMM_ERR_CURVE},
           {"unknown function in a table",
            {"prtr", "RGB ", "Lab ",
             with(Of("mAB ").U8(3).U8(3).U16(0).U32(32).Fill(32).Text("para").U32(0).U16(5).Fill(120))},
            CMM_ERR_CURVE},
           {"more nodes than the engine makes",
            {"prtr", "RGB ", "Lab ",
             with(Of("mft1").U8(3).U8(3).U8(240).Fill(48 + 6 * 256 + 240 * 240 * 240 * 3))},
            CMM_ERR_MEMORY},
       }) {
    SCOPED_TRACE(c.name);
    // Built outside the try block: an exception from here must not pass for a refusal by
    // BuildStages.
    const CMM_PROFILE profile = c.profile.Make();
    const Plan plan{&profile, CMM_INTENT_RELATIVE, Direction::kToPcs};
    // Stays 0 if nothing is thrown, which then fails the comparison.
    int32_t code = 0;
    try {
      BuildStages({&plan, 1});
    } catch (const CmmError& e) {
      code = e.code();
    } catch (const std::bad_alloc&) {
      code = CMM_ERR_MEMORY;
    } catch (const BadResource&) {
      code = CMM_ERR_PROFILE;
    }
    EXPECT_EQ(code, c.code);
  }
}

TEST(Stages, ProfilesMeetInOneSpace) {
  const CMM_PROFILE link = Maker{"link", "RGB ", "RGB ", {{Signature("A2B0"), SimpleLut(3, 3)}}}.Make();
  const CMM_PROFILE display = Maker{"mntr", "RGB ", "XYZ ", kMatrixTags}.Make();
  // The link ends in RGB, while the display on its way back starts from XYZ, so the two can't be
  // joined.
  const Plan plans[] = {{&link, 0, Direction::kToPcs}, {&display, 1, Direction::kFromPcs}};
  EXPECT_THROW(BuildStages(plans), BadResource);
}

TEST(Stages, CurvesMatricesAndWhitesInNumbers) {
  BigEndianBytes ramp = Of("curv").U32(256);
  // A straight line over the full range, since 257 * 255 = 65535. As a table of 256 entries it
  // still has to be inverted like one.
  for (int i = 0; i < 256; ++i) ramp.U16(257 * i);
  Content tags = kMatrixTags;
  tags[5].second = ramp;
  const CMM_PROFILE profile = Maker{"mntr", "RGB ", "XYZ ", tags}.Make();

  const Plan to{&profile, 3, Direction::kToPcs}, from{&profile, 3, Direction::kFromPcs};
  // Built one by one, since two absolute plans on one white in a single chain would lose their
  // scales.
  const StageList there = BuildStages({&to, 1}), back = BuildStages({&from, 1});
  const Curves& curves = *there.stages[0].As<Curves>();
  // This is 144179 / 65536, the nearest step below 2.2, and not 0x0233 / 256 = 2.19921875.
  EXPECT_EQ(curves[0].function.g, 2.1999969482421875);
  EXPECT_EQ(curves[1].table, (std::vector<int32_t>{0, 65535}));
  EXPECT_EQ(there.stages[0].TableCurves(), nullptr);
  // The colorants are the columns: the first row holds the X of red, green and blue.
  EXPECT_EQ(there.stages[1].As<Matrix>()->rows, (Matrix3{{{0.5, 0.25, 0.25}, {0.25, 0.5, 0.25}, {0, 0, 1}}}));
  // From half the X and a quarter of the Z of white to D50, and back.
  EXPECT_EQ(there.stages[2].As<Scale>()->factors, (std::array{33985 / 65536.0, 1.0, 19862 / 65536.0}));
  // D50 has X = 63190 / 65536 and Z = 54061 / 65536. Dividing by the white's 0.5 and 0.25 gives
  // these factors exactly, while the other direction is rounded: 0.5 / 0.9642 is 33984.55 steps,
  // hence 33985.
  EXPECT_EQ(back.stages[0].As<Scale>()->factors, (std::array{2 * 63190 / 65536.0, 1.0, 4 * 54061 / 65536.0}));

  const Curves& inverse = *back.stages[2].As<Curves>();
  EXPECT_TRUE(inverse[0].function.inverse);
  EXPECT_EQ(inverse[1].table, (std::vector<int32_t>{0, 65535}));
  // The inverse gets about a fifth more entries than the 256 of the ramp, whereas the table of two
  // entries above keeps its size.
  EXPECT_EQ(inverse[2].table.size(), 307u);
  EXPECT_EQ(inverse[2].table[0], 0);
  EXPECT_EQ(inverse[2].table[153], 32895);  // half way, one entry up
  const Matrix3& matrix = back.stages[1].As<Matrix>()->rows;
  // The exact row is 8/3, -4/3, -1/3, rounded to steps of 2^-16.
  EXPECT_EQ(matrix[0], (std::array{174763 / 65536.0, -87381 / 65536.0, -21845 / 65536.0}));
}

}  // namespace
}  // namespace qxhr::icc
