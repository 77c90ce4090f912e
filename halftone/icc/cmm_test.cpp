/*
 * Checks the engine through its C interface, with profiles made up in memory rather than read from
 * disk. The helpers write tags and whole profiles, Opened keeps one open for a scope, and Build
 * turns a request into a short text that a table of cases can compare. For that text Build looks
 * past the interface and reads the first step of the transform behind the handle. Other tests
 * cover what a caller must release and compare translated samples between two ways of getting
 * them.
 */
#include "halftone/icc/cmm.h"

#include <gtest/gtest.h>

#include "halftone/icc/device_link_maker.h"
#include "halftone/icc/transform.h"
#include "halftone/icc/translate_samples.h"

namespace qxhr::icc {
namespace {

// A tag's data begins with its four-letter type and four reserved zero bytes.
BigEndianBytes Of(const char (&type)[5]) { return BigEndianBytes().Text(type).U32(0); }

// Opened for one test.
struct Opened {
  explicit Opened(const ProfileContent& content) : Opened(MakeProfile(content)) {}
  // The bytes need to live only until this returns, as opening copies them, so the other
  // constructor can pass a temporary. If opening fails, `profile` is null and closing it merely
  // answers a code.
  explicit Opened(const std::vector<uint8_t>& bytes) {
    const CMM_PROFILE_SOURCE source{CMM_SOURCE_MEMORY, bytes.data(), static_cast<int32_t>(bytes.size())};
    CMM_PROFILE_REF ref{};
    EXPECT_EQ(CMM_OpenProfile(&source, &ref), 0);
    profile = ref.profile;
  }
  Opened(const Opened&) = delete;
  ~Opened() { CMM_CloseProfile(profile); }

  CMM_PROFILE* profile;
};

// "mft1" of evenly rising tables and equal nodes; `grid` nodes an input.
std::vector<uint8_t> Lut(int inputs, int outputs, int grid = 2) {
  BigEndianBytes lut = Of("mft1").U8(inputs).U8(outputs).U8(grid).U8(0);
  // Ones at 0, 4 and 8 make the identity matrix.
  for (int i = 0; i < 9; ++i) lut.Fixed(i % 4 == 0);
  // Outputs times grid to the power of inputs: four inputs, three outputs and 9 nodes give 3 *
  // 6561 = 19683 bytes.
  size_t nodes = outputs;
  for (int i = 0; i < inputs; ++i) nodes *= grid;
  const auto ramps = [&](int channels) {
    for (int i = 0; i < 256 * channels; ++i) lut.U8(i);
  };
  ramps(inputs);
  for (size_t i = 0; i < nodes; ++i) lut.U8(0x40);
  ramps(outputs);
  return lut;
}

// A table each way between the device and Lab. There is one pair for all intents, so requests for
// intent 1 are served from A2B0 and B2A0 too.
ProfileContent Printer(const char (&space)[5], int inks, int grid = 2) {
  ProfileContent content{"prtr", "", "Lab ", 2, {}};
  std::copy_n(space, 5, content.data_space);
  content.tags = {{Signature("A2B0"), Lut(inks, 3, grid)}, {Signature("B2A0"), Lut(3, inks, grid)}};
  return content;
}

// Colorants and curves without tables, so that a matrix can be built. The white differs from D50
// (0.9642, 1, 0.8249), which gives an absolute intent something to scale.
ProfileContent Display() {
  const auto xyz = [](double x, double y, double z) -> std::vector<uint8_t> {
    return Of("XYZ ").Fixed(x).Fixed(y).Fixed(z);
  };
  // A single entry is a gamma in 8.8 fixed point: 0x200 / 256 = 2.
  const std::vector<uint8_t> curve = Of("curv").U32(1).U16(0x200);
  return {"mntr",
          "RGB ",
          "XYZ ",
          2,
          {{Signature("rXYZ"), xyz(0.44, 0.22, 0.01)},
           {Signature("gXYZ"), xyz(0.38, 0.72, 0.1)},
           {Signature("bXYZ"), xyz(0.14, 0.06, 0.71)},
           {Signature("rTRC"), curve},
           {Signature("gTRC"), curve},
           {Signature("bTRC"), curve},
           {Signature("wtpt"), xyz(0.9, 1, 0.8)}}};
}

ProfileContent Grey() { return {"mntr", "GRAY", "XYZ ", 2, {{Signature("kTRC"), Of("curv").U32(0)}}}; }

TEST(Cmm, OptionsThatExcludeEachOther) {
  struct Case {
    int32_t flags, threshold, code, left;
  };
  // `left` is checked after refusals as well. 256 is one past the highest threshold, and -1 is the
  // lowest. The Lab bit is refused alone but passes in 0x2001000, beside a one-sided bit.
  for (const Case& c : {
           Case{0, 0, 0, 0},
           {0x2, 0, 0, 0x2},
           {0x1000, 0, CMM_ERR_PARAM, 0x1000},
           {0x801, 0, 0, 0x801},
           {0x1000002, 0, CMM_ERR_PARAM, 0x1000002},
           {0x3000000, 0, CMM_ERR_PARAM, 0x3000000},
           {0x2001000, 0, 0, 0x2001000},
           {0x107, 255, 0, 0x100},
           {0x100, 256, CMM_ERR_PARAM, 0x100},
           {0x100, -1, 0, 0x100},
           {0x1000100, 0, CMM_ERR_PARAM, 0x1000100},
       }) {
    SCOPED_TRACE(c.flags);
    CMM_TRANSFORM_OPTIONS options{};
    options.flags = c.flags;
    options.threshold = c.threshold;
    EXPECT_EQ(CMM_CheckTransformOptions(&options), c.code);
    EXPECT_EQ(options.flags, c.left);
  }
  EXPECT_EQ(CMM_CheckTransformOptions(nullptr), CMM_ERR_PARAM);
}

struct Request {
  std::vector<const ProfileContent*> profiles;
  // The cases below fill these by position: in {{&cmyk, &rgb}, 1, 2} the 1 is the intent and the 2
  // the quality.
  int32_t intent = 1, quality = 1, flags = 0;
};

// The built transform as text: "table 17", "matrix", ...; or the code.
std::string Build(const Request& request) {
  // Held by pointer since Opened can't be copied or moved. The profiles must stay open while the
  // transform is built.
  std::vector<std::unique_ptr<Opened>> opened;
  std::vector<CMM_PROFILE_REF> refs;
  for (const ProfileContent* content : request.profiles) {
    opened.push_back(std::make_unique<Opened>(*content));
    refs.push_back({opened.back()->profile, request.intent});
  }
  CMM_TRANSFORM_OPTIONS options{};
  options.flags = request.flags;
  CMM_TRANSFORM* built = nullptr;
  const int32_t code =
      CMM_CreateTransform(refs.data(), static_cast<int32_t>(refs.size()), request.quality, &options, &built);
  // Holds because no request here joins two CMYK profiles, where a failure can leave a transform.
  EXPECT_EQ(code != 0, built == nullptr);
  if (code) return std::to_string(code);
  const TransformStep& step = static_cast<Transform*>(built)->steps.front();
  // Indexed by StepKind, so the order must follow its enumerators.
  constexpr const char* kKinds[] = {"table", "matrix", "grey", "exact"};
  std::string text = kKinds[static_cast<int>(step.kind)];
  if (step.kind == StepKind::kTable) text += " " + std::to_string(step.table.grid[0]);
  if (step.kind == StepKind::kTable && step.table.values.empty()) text += " unsampled";
  EXPECT_EQ(CMM_DeleteTransform(built), 0);
  return text;
}

TEST(Cmm, ProfilesQualityAndOptionsDecideTheStep) {
  const ProfileContent display = Display(), grey = Grey(), rgb = Printer("RGB ", 3),
                       fine = Printer("RGB ", 3, 20), cmyk = Printer("CMYK", 4), six = Printer("6CLR", 6);
  ProfileContent link = Printer("RGB ", 3), abstract = Printer("Lab ", 3);
  std::copy_n("link", 5, link.device_class);
  std::copy_n("abst", 5, abstract.device_class);
  struct Case {
    Request request;
    const char* built;
  };
  // Profiles of 2 and 20 nodes show where a grid's size comes from: at quality 4 two of 2 nodes
  // give 17, while one of 20 gives 20. Four inputs get 9 nodes at quality 1 and 17 at 2. Intent 4,
  // quality 5, a sixth profile, and a perceptual intent or exact quality with a gamut check answer
  // -2400; a device link after another profile or with that check answers -1200.
  for (const Case& c : {
           Case{{{&display, &display}}, "matrix"},
           {{{&display, &display}, 1, 3}, "exact"},
           {{{&display, &display}, 3}, "matrix"},  // on one white
           {{{&display, &rgb}}, "table 17"},
           {{{&display, &display, &display}, 1, 0}, "table 17"},
           {{{&display}, 3}, "matrix"},
           {{{&display}, 3, 1, 0x1000000}, "table 17"},  // a white to scale
           {{{&grey, &display}}, "grey"},
           {{{&display, &grey}}, "table 17"},
           {{{&grey}, 1, 1, 0x2000000}, "table 17"},
           {{{&rgb, &rgb}, 1, 0}, "table 33"},
           {{{&rgb, &fine}, 1, 2}, "table 20"},
           {{{&rgb, &fine}, 1, 4}, "table 20"},
           {{{&rgb, &rgb}, 1, 4}, "table 17"},
           {{{&cmyk, &rgb}}, "table 9"},
           {{{&cmyk, &rgb}, 1, 2}, "table 17"},
           {{{&six, &rgb}}, "table 17 unsampled"},
           {{{&six, &rgb}, 1, 3}, "exact"},
           {{{&display, &rgb}, 1, 1, 0x100}, "table 33"},
           {{{&display, &rgb}, 1, 3, 0x100}, "-2400"},
           {{{&display, &rgb}, 0, 1, 0x100}, "-2400"},
           {{{&link}, 1, 2, 0x2}, "table 17"},
           {{{&display, &link}}, "-1200"},
           {{{&link}, 1, 1, 0x100}, "-1200"},
           {{{&display, &abstract, &rgb}}, "table 17"},
           {{{&display}, 4}, "-2400"},
           {{{&display}, 1, 5}, "-2400"},
           {{{&display, &display}, 1, 1, 0x1000000}, "-2400"},
           {{{&display, &display, &display, &display, &display, &display}}, "-2400"},
       }) {
    SCOPED_TRACE(testing::Message() << c.request.profiles.size() << " profiles, quality " << c.request.quality
                                    << ", options " << c.request.flags << ", wanted " << c.built);
    EXPECT_EQ(Build(c.request), c.built);
  }
}

TEST(Cmm, ASingleProfilesAbsoluteIntentBecomesRelativeForItsCaller) {
  const Opened first(Display()), second(Printer("CMYK", 4));
  struct Case {
    int32_t flags, left;
  };
  // One profile's absolute intent becomes relative, but stays when the transform goes to the
  // connection space, where the white is still to be scaled.
  for (const Case& c : {Case{0, 1}, {0x1000000, 3}}) {
    CMM_PROFILE_REF ref{first.profile, 3};
    CMM_TRANSFORM_OPTIONS options{};
    options.flags = c.flags;
    CMM_TRANSFORM* transform = nullptr;
    ASSERT_EQ(CMM_CreateTransform(&ref, 1, 1, &options, &transform), 0);
    EXPECT_EQ(ref.intent, c.left);
    CMM_DeleteTransform(transform);
  }
}

// The caller's fields: curve sets on request, and what joining two CMYK profiles left behind.
TEST(Cmm, ATransformShowsWhatItsCallerReleases) {
  const Opened cmyk(Printer("CMYK", 4, 9)), display(Display());
  struct Case {
    const char* name;
    CMM_PROFILE* profile;
    int32_t flags;
    bool first_extra, exact_extras, curves;
  };
  // Rebuilding black leaves all three extras with the caller, a pure ink just the first. 0x600
  // asks for both curve sets, which a matrix must supply too.
  for (const Case& c : {
           Case{"black", cmyk.profile, 0x2, true, true, false},
           {"pure cyan", cmyk.profile, 0x10, true, false, false},
           {"curves", cmyk.profile, 0x600, false, false, true},
           {"curves of a matrix", display.profile, 0x600, false, false, true},
       }) {
    SCOPED_TRACE(c.name);
    CMM_PROFILE_REF refs[] = {{c.profile, 3}, {c.profile, 3}};
    CMM_TRANSFORM_OPTIONS options{};
    options.flags = c.flags;
    options.combineMode = 1;
    CMM_TRANSFORM* transform = nullptr;
    ASSERT_EQ(CMM_CreateTransform(refs, 2, 2, &options, &transform), 0);
    // Joining also builds from the second profile alone, which can rewrite an absolute intent;
    // that must happen to a copy.
    EXPECT_EQ(refs[1].intent, 3);
    EXPECT_EQ(transform->outputToPcs != nullptr, c.first_extra);
    EXPECT_EQ(transform->exactOutputToPcs != nullptr, c.exact_extras);
    EXPECT_EQ(transform->exactLink != nullptr, c.exact_extras);
    EXPECT_EQ(transform->inputCurves != nullptr, c.curves);
    EXPECT_EQ(transform->outputCurves != nullptr, c.curves);
    for (CMM_TRANSFORM* extra : {transform->outputToPcs, transform->exactOutputToPcs, transform->exactLink}) {
      // Extras that weren't made are null, for which deleting answers CMM_ERR_PARAM; freeing a
      // null curve set answers 0.
      EXPECT_EQ(CMM_DeleteTransform(extra), extra ? 0 : CMM_ERR_PARAM);
    }
    EXPECT_EQ(CMM_FreeCurveSet(transform->inputCurves), 0);
    EXPECT_EQ(CMM_FreeCurveSet(transform->outputCurves), 0);
    EXPECT_EQ(CMM_DeleteTransform(transform), 0);
  }
  EXPECT_EQ(CMM_DeleteTransform(nullptr), CMM_ERR_PARAM);
}

// A single stage of curves at both ends of its list, and one whose only curve takes three samples.
TEST(Cmm, RowsApplyCurvesOnceAndOnlyWhereTheyFit) {
  // Squares, so that applying the curve twice shows: 0x8000 lies halfway between entries 127 and
  // 128 and gives about 16256, a second pass about 4000, far outside the tolerance of 1000. The
  // last entry, 65025, still fits in 16 bits.
  BigEndianBytes ramp = Of("curv").U32(256);
  for (int i = 0; i < 256; ++i) ramp.U16(i * i);
  // The first curves start at offset 32, just behind the header; offsets of 0 mean that the
  // matrix, the table and the other curves are absent. Each ramp takes 8 + 4 + 512 = 524 bytes, a
  // multiple of four, so the next follows without padding.
  BigEndianBytes elements = Of("mAB ").U8(3).U8(3).U16(0).U32(32).Fill(32);
  for (int i = 0; i < 3; ++i) elements.Append(ramp);
  const std::vector<uint8_t> link = MakeProfile({.tags = {{Signature("A2B0"), elements}}});
  const std::vector<uint8_t> grey = MakeProfile({"mntr", "GRAY", "Lab ", 2, {{Signature("kTRC"), ramp}}});
  struct Case {
    const char* name;
    const std::vector<uint8_t>& profile;
    Translation how;
    Samples in;
  };
  for (const Case& c : {
           Case{"curves alone", link, {kRgbWords, kRgbWords}, {0x1000, 0x8000, 0xF000}},
           Case{"grey", grey, {kLabWords, kGreyWords, 2, 1, CMM_OPTION_FROM_PCS}, {0x7000, 0x8000, 0x8000}},
       }) {
    const CMM_PROFILE_SOURCE source{CMM_SOURCE_MEMORY, c.profile.data(),
                                    static_cast<int32_t>(c.profile.size())};
    const Samples in_table = Translate({source}, c.how, c.in);
    for (const int32_t curves : {0x200, 0x400, 0x600}) {
      SCOPED_TRACE(testing::Message() << c.name << ", options " << curves);
      Translation how = c.how;
      // The same bits serve twice: as options they make the transform give out its curve sets, as
      // pixel flags they have the rows apply them.
      how.options |= curves;
      how.pixel_flags = curves;
      const Samples in_rows = Translate({source}, how, c.in);
      for (size_t i = 0; i < in_table.size(); ++i) EXPECT_NEAR(in_rows[i], in_table[i], 1000);
    }
  }
}

// Also alone, where XYZ has half the scale of a device.
TEST(Cmm, AMatrixWithoutCurvesIsOneWithStraightCurves) {
  constexpr SampleFormat kXyzWords{30, 3, 2};
  ProfileContent straight = Display(), bare = Display();
  const auto is_curve = [](const auto& tag) {
    // Drops the first letter, so one comparison finds rTRC, gTRC and bTRC.
    return (tag.first & 0xFFFFFF) == (Signature("rTRC") & 0xFFFFFF);
  };
  for (auto& tag : straight.tags)
    if (is_curve(tag)) tag.second = Of("curv").U32(2).U16(0).U16(0xFFFF);
  std::erase_if(bare.tags, is_curve);
  const auto translate = [](const ProfileContent& content, const Translation& how) {
    const std::vector<uint8_t> profile = MakeProfile(content);
    const CMM_PROFILE_SOURCE source{CMM_SOURCE_MEMORY, profile.data(), static_cast<int32_t>(profile.size())};
    // Two pixels of three samples. As bytes the second is full scale; as words even 255 is below
    // half a percent of it.
    return Translate({source}, how, {10, 100, 200, 255, 255, 255});
  };
  for (const SampleFormat& device : {kRgbBytes, kRgbWords}) {
    const Translation to_xyz{device, kXyzWords}, from_xyz{kXyzWords, device, 2, 1, CMM_OPTION_FROM_PCS};
    for (const Translation& how : {to_xyz, from_xyz})
      EXPECT_EQ(translate(bare, how), translate(straight, how));
  }
}

TEST(Cmm, ArgumentsOfPixelTransforms) {
  const Opened link(MakeDeviceLink({}));
  CMM_PROFILE_REF ref{link.profile, 1};
  CMM_TRANSFORM_OPTIONS options{};
  CMM_TRANSFORM* transform = nullptr;
  ASSERT_EQ(CMM_CreateTransform(&ref, 1, 1, &options, &transform), 0);
  struct Case {
    const char* name;
    CMM_BUFFER_FORMAT format;
    int32_t flags, code;
  };
  // A format lists pixels, rows, both strides, then code and samples of input and of output. 0x603
  // is every known flag but the backwards one, accepted although this transform was built without
  // curve sets. The CMM_ERR_FORMAT cases pass the argument checks and are refused while the pixel
  // transform is constructed.
  for (const Case& c : {
           Case{"bytes", {1, 1, 3, 3, 0, 3, 0, 3}, 0x603, 0},
           {"no pixels", {0, 1, 3, 3, 0, 3, 0, 3}, 0, CMM_ERR_PARAM},
           {"negative stride", {1, 1, -3, 3, 0, 3, 0, 3}, 0, CMM_ERR_PARAM},
           {"unknown flag", {1, 1, 3, 3, 0, 3, 0, 3}, 0x4, CMM_ERR_PARAM},
           {"Lab buffer", {1, 1, 3, 3, 12, 3, 0, 3}, 0, CMM_ERR_FORMAT},
           {"backwards", {1, 1, 3, 4, 12, 3, 9, 4}, CMM_PIXEL_BACKWARDS, CMM_ERR_FORMAT},
       }) {
    SCOPED_TRACE(c.name);
    CMM_PIXEL_TRANSFORM* pixels = nullptr;
    EXPECT_EQ(CMM_CreatePixelTransform(transform, &c.format, c.flags, &pixels), c.code);
    EXPECT_EQ(pixels == nullptr, c.code != 0);
    if (pixels) {
      uint8_t pixel[3] = {1, 2, 3};
      EXPECT_EQ(CMM_TranslateBuffers(pixels, 0, nullptr, nullptr), 0);
      EXPECT_EQ(CMM_TranslateBuffers(pixels, 1, nullptr, pixel), CMM_ERR_PARAM);
      EXPECT_EQ(CMM_TranslateBuffers(pixels, 1, pixel, pixel), 0);
    }
    // Also reached with null, after a refused creation, and must answer 0 then too.
    EXPECT_EQ(CMM_DeletePixelTransform(pixels), 0);
  }
  EXPECT_EQ(CMM_TranslateBuffers(nullptr, 1, nullptr, nullptr), CMM_ERR_PARAM);
  CMM_DeleteTransform(transform);
}

}  // namespace
}  // namespace qxhr::icc
