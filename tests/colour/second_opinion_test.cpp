// Translates the same colours with the engine and with liblcms2, and measures how far apart they look. This
// finds swapped tags, wrong encodings, stages out of order; exact results stand in the room's own tests.
#include <lcms2.h>

#include <array>
#include <cmath>
#include <memory>
#include <random>
#include <vector>

#include "halftone/icc/translate_samples.h"

namespace {

using namespace qxhr::icc;

// A colour space as each engine takes it. `full` is the double that equals the word 65535:
// liblcms2 counts inks in percent, hence 100 for CMYK, while grey and RGB run to 1. For Lab it
// isn't used, since Lab appears only between calls to liblcms2.
struct Side {
  SampleFormat ours;
  uint32_t theirs;  // doubles
  double full = 1;
};
constexpr Side kGrey{kGreyWords, TYPE_GRAY_DBL}, kRgb{kRgbWords, TYPE_RGB_DBL};
constexpr Side kCmyk{kCmykWords, TYPE_CMYK_DBL, 100}, kLab{kLabWords, TYPE_Lab_DBL};

struct Profile {
  const char* path;
  const Side& side;
};
const Profile kNtsc{"/usr/share/color/icc/colord/NTSC-RGB.icc", kRgb},
    kSrgb{"/usr/share/color/icc/sRGB.icc", kRgb};
const Profile kDefaultRgb{"/usr/share/color/icc/ghostscript/default_rgb.icc", kRgb};
const Profile kDefaultGrey{"/usr/share/color/icc/ghostscript/default_gray.icc", kGrey};
const Profile kLightness{"/usr/share/color/icc/Gray-CIE_L.icc", kGrey};  // its connection space is Lab
const Profile kDefaultCmyk{"/usr/share/color/icc/ghostscript/default_cmyk.icc", kCmyk};
const Profile kPlainCmyk{"/usr/share/color/icc/ghostscript/ps_cmyk.icc", kCmyk};

struct Use {
  int32_t intent = CMM_INTENT_RELATIVE, options = 0, pixel_flags = 0;
};
constexpr int32_t kCurves = CMM_OPTION_INPUT_CURVES | CMM_OPTION_OUTPUT_CURVES;
constexpr Use kRelative{}, kAbsolute{CMM_INTENT_ABSOLUTE}, kBlackPoints{.options = CMM_OPTION_BLACK_POINT},
    kCurvesInRows{.options = kCurves, .pixel_flags = kCurves};

struct Difference {
  double mean, most;  // delta E of 1976
};
// A pair of profiles and the differences to expect between the engines. All uses of a road share
// the same figures, so these have to fit the worst of its uses.
struct Road {
  const Profile &from, &to;
  std::array<Difference, 3> usual;  // at quality 1, 2 and 3: the engines' arithmetic differs
  std::vector<Use> uses = {kRelative};
  int nodes = 0;  // on each axis, to compare there alone
};

// Gives the corners of the colour space, 256 steps with all channels equal, and 1000 random
// colours: 1264 pixels for RGB, 1272 for CMYK. With `nodes` set there is only the grid, 625 pixels
// for 5 nodes and four inks. The fixed seed keeps the colours, and so the usual differences, the
// same from run to run.
Samples Colours(const Road& road) {
  const int samples = road.from.side.ours.samples;
  std::mt19937 random(1976);
  Samples colours;
  const auto add_grid = [&](int nodes) {
    for (int i = 0; i < std::pow(nodes, samples); ++i) {
      for (int k = 0, rest = i; k < samples; ++k, rest /= nodes) {
        // Takes the channels from the digits of i in base `nodes`. With 5 nodes the levels are 0,
        // 16383, 32767, 49151 and 65535.
        colours.push_back(static_cast<uint16_t>(65535 * (rest % nodes) / (nodes - 1)));
      }
    }
  };
  if (road.nodes) {
    add_grid(road.nodes);
    return colours;
  }
  add_grid(2);
  for (int grey = 0; grey < 256; ++grey)
    colours.insert(colours.end(), samples, static_cast<uint16_t>(grey * 257));
  // The cast keeps the low 16 bits of each random number.
  for (int i = 0; i < 1000 * samples; ++i) colours.push_back(static_cast<uint16_t>(random()));
  return colours;
}

Samples Ours(const Road& road, const Use& use, int quality, const Samples& in) {
  const Translation how{.in = road.from.side.ours,
                        .out = road.to.side.ours,
                        .quality = quality,
                        .intent = use.intent,
                        .options = use.options,
                        .pixel_flags = use.pixel_flags};
  return Translate({{CMM_SOURCE_FILE, road.from.path, 0}, {CMM_SOURCE_FILE, road.to.path, 0}}, how, in);
}

std::vector<double> Doubles(const Samples& samples, const Side& side) {
  std::vector<double> doubles;
  for (const uint16_t sample : samples) doubles.push_back(sample / 65535.0 * side.full);
  return doubles;
}

struct End {
  cmsHPROFILE profile;
  const Side& side;
};
// Both sides are doubles, and liblcms2 is told not to optimise, so that it calculates through the
// profiles' own stages instead of a condensed table that would add errors to the reference.
std::vector<double> TranslateTheirs(const End& from, const End& to, int32_t intent, uint32_t flags,
                                    const std::vector<double>& in) {
  const std::unique_ptr<void, decltype(&cmsDeleteTransform)> transform(
      cmsCreateTransform(from.profile, from.side.theirs, to.profile, to.side.theirs, intent,
                         flags | cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE),
      cmsDeleteTransform);
  // liblcms2 counts pixels, not samples, and the two sides may differ in channels: 4000 CMYK
  // samples are 1000 pixels and give 3000 RGB samples.
  const size_t pixels = in.size() / from.side.ours.samples;
  std::vector<double> out(pixels * to.side.ours.samples);
  cmsDoTransform(transform.get(), in.data(), out.data(), static_cast<uint32_t>(pixels));
  return out;
}

using Handle = std::unique_ptr<void, decltype(&cmsCloseProfile)>;
Handle Open(const Profile& profile) { return {cmsOpenProfileFromFile(profile.path, "r"), cmsCloseProfile}; }

std::vector<double> Theirs(const Road& road, const Use& use, const Samples& in) {
  // Of the options only black point compensation is passed on. The curve options change our road
  // alone, and the colours must still match the same reference.
  const uint32_t flags = use.options & CMM_OPTION_BLACK_POINT ? cmsFLAGS_BLACKPOINTCOMPENSATION : 0;
  const Handle from = Open(road.from), to = Open(road.to);
  return TranslateTheirs({from.get(), road.from.side}, {to.get(), road.to.side}, use.intent, flags,
                         Doubles(in, road.from.side));
}

// Device values say little about how colours look, so both results go through one and the same
// liblcms2 transform from the target profile to Lab. What that step adds applies to both sides
// alike, and the rest is the difference between the engines.
Difference Compare(const Profile& profile, const std::vector<double>& ours,
                   const std::vector<double>& theirs) {
  const Handle device = Open(profile), lab(cmsCreateLab4Profile(nullptr), cmsCloseProfile);
  const auto look = [&](const std::vector<double>& colours) {
    return TranslateTheirs({device.get(), profile.side}, {lab.get(), kLab}, CMM_INTENT_RELATIVE, 0, colours);
  };
  const std::vector<double> a = look(ours), b = look(theirs);
  double sum = 0, most = 0;
  for (size_t i = 0; i < a.size(); i += 3) {
    const double distance = std::hypot(a[i] - b[i], a[i + 1] - b[i + 1], a[i + 2] - b[i + 2]);
    sum += distance;
    most = std::max(most, distance);
  }
  // Three doubles make a pixel, so the mean is taken over pixels. There must be at least one,
  // which Colours provides.
  return {sum / static_cast<double>(a.size() / 3), most};
}

TEST(SecondOpinion, ColoursLookTheSame) {
  for (const Road& road : {
           Road{kNtsc, kDefaultRgb, {{{0.06, 0.2}, {0.06, 0.2}, {0.07, 0.2}}}},
           Road{kNtsc,
                kDefaultCmyk,
                {{{0.7, 3.5}, {0.6, 2.6}, {0.5, 1.8}}},
                {kRelative, kAbsolute, kBlackPoints}},
           Road{kDefaultCmyk,
                kDefaultRgb,
                {{{0.25, 2.4}, {0.14, 1.2}, {0.09, 0.4}}},
                {kRelative, kCurvesInRows}},
           Road{kDefaultRgb, kDefaultGrey, {{{0.13, 0.3}, {0.15, 0.4}, {0.12, 0.2}}}},
           Road{kDefaultRgb, kLightness, {{{0.07, 0.3}, {0.09, 0.4}, {0.06, 0.2}}}},
           Road{kPlainCmyk, kSrgb, {{{0.04, 0.2}, {0.04, 0.2}, {0.04, 0.2}}}, {kRelative}, 5},
       }) {
    const Samples colours = Colours(road);
    for (const Use& use : road.uses) {
      // Quality is a setting of our engine alone, so one reference serves all three rounds.
      const std::vector<double> theirs = Theirs(road, use, colours);
      for (int quality = 1; quality <= 3; ++quality) {
        SCOPED_TRACE(testing::Message() << road.from.path << " to " << road.to.path << ", quality " << quality
                                        << ", intent " << use.intent << ", options " << use.options);
        const Difference difference =
            Compare(road.to, Doubles(Ours(road, use, quality, colours), road.to.side), theirs);
        const Difference usual = road.usual[quality - 1];
        // The usual figures leave room for small changes in arithmetic. For NTSC to CMYK at
        // quality 1 the mean may reach 1.05 and the largest difference 7. Coming closer than usual
        // passes, too.
        EXPECT_LE(difference.mean, 1.5 * usual.mean);
        EXPECT_LE(difference.most, 2 * usual.most);
      }
    }
  }
}

}  // namespace
