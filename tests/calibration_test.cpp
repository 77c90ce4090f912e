// Colours are calibrated for a paper of the host's, and keep to its ink limit.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <numeric>

#include "qxhr/params.h"
#include "tests/sample_host.h"

namespace qxhr {
namespace {

enum Param : int32_t {  // public numbers
  kInkValues = 619,
  kCalibration = 676,
  kPaperProfile = 686,
  kCalibrationMatches = 687,
  kInkLimit = 692,
  kInkLimitPeak = 729
};
constexpr int32_t kTile = 64;  // of the sample printer's screen: every tone has its exact share of it
constexpr int32_t kNoLimit = -1;

using Bytes = std::vector<uint8_t>;
using Inks = std::array<double, 4>;  // covered shares of the paper, C M Y K

uint32_t SetBytes(SampleHost& host, int32_t param, Bytes bytes) {
  return QXHR_SetValue(host.instance, param, bytes.data(), static_cast<int32_t>(bytes.size()));
}

void Calibrate(SampleHost& host, const Bytes& calibration = SampleCalibration()) {
  host.Must(SetBytes(host, kPaperProfile, SamplePaperProfile()));
  host.Must(SetBytes(host, kCalibration, calibration));
}

// Every pixel is the same, and the length of the colour sets the bytes per pixel: three for RGB,
// four for CMYK. The image is one screen tile in size, so its coverage can be compared with exact
// shares.
Image Flat(const Bytes& colour) {
  return Image(kTile, kTile, static_cast<int32_t>(colour.size()),
               [&](int, int, int i) { return colour[static_cast<size_t>(i)]; });
}

// Adds up the dots of one tile, each weighing 1/4096, so an ink that covers the whole tile comes
// to 1. The offsets pick one patch out of a larger page.
Inks CoverageOf(const PrintedPage& page, int32_t left = 0, int32_t top = 0) {
  Inks inks{};
  for (size_t ink = 0; ink < inks.size(); ++ink)
    for (int32_t i = 0; i < kTile * kTile; ++i)
      inks[ink] += page.Dot("CMYK"[ink], left + i % kTile, top + i / kTile) / double(kTile * kTile);
  return inks;
}

void ExpectNear(const Inks& actual, const Inks& expected) {
  for (size_t i = 0; i < actual.size(); ++i) EXPECT_NEAR(actual[i], expected[i], 0.01) << "CMYK"[i];
}

// One host prints each colour four times, and the settings carry over from print to print. The
// order is plain, limited, both, calibrated, which differs from the order of the columns. The
// limited shares of blue show the rule: .753 twice, or .584 + .584 + .118 + .22, come to about
// 1.5. The grey needs only .971 plain and 1.173 calibrated, so the limit leaves it alone.
TEST(Calibration, AndInkLimitChangeFlatColoursTogether) {
  const struct {
    Bytes colour;
    Inks plain, calibrated, limited, both;
  } kCases[] = {
      {{255, 255, 255}, {}, {}, {}, {}},
      {{0, 0, 255}, {1, 1, 0, 0}, {1, 1, .2, .371}, {.753, .753, 0, 0}, {.584, .584, .118, .22}},
      {{0, 0, 128}, {1, 1, .2, .371}, {1, 1, .158, .699}, {.586, .586, .118, .218}, {.528, .528, .084, .371}},
      {{128, 128, 128}, {.2, .2, .2, .371}, {.2, .2, .402, .371}, {.2, .2, .2, .371}, {.2, .2, .402, .371}},
      {{0, 0, 0}, {0, 0, 0, 1}, {0, 0, 0, 1}, {0, 0, 0, 1}, {0, 0, 0, 1}},
  };
  SampleHost host({.threads = 8});
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::PrintToString(c.colour));
    ExpectNear(CoverageOf(host.Print(Flat(c.colour))), c.plain);
    host.Set(kInkLimit, 150);
    ExpectNear(CoverageOf(host.Print(Flat(c.colour))), c.limited);
    EXPECT_EQ(host.Get(kInkLimitPeak), std::vector{1503}) << "of the table, not of the picture";
    Calibrate(host);
    ExpectNear(CoverageOf(host.Print(Flat(c.colour))), c.both);
    host.Set(kInkLimit, kNoLimit);
    ExpectNear(CoverageOf(host.Print(Flat(c.colour))), c.calibrated);
    // Empty bytes take the calibration away. The limit is already off, so the next colour starts
    // plain again.
    SetBytes(host, kCalibration, {});
  }
}

// The limit applies to the sum of the four inks after their ink values. Full inks under 150 % get
// about 1.5 / 4 each. At value 512 the inks cover half each, 2.0 together, which just meets 200 %;
// a limit that ignored the values would cut them to a quarter. A limit of 0 prints nothing, unlike
// kNoLimit.
TEST(InkLimit, CountsInkAsItIsPrinted) {
  const struct {
    int32_t limit, ink_value, spool_type;
    double share;
  } kCases[] = {{150, 1024, QXHR_SPOOL_COMMANDS, .377},
                {200, 1024, QXHR_SPOOL_VSL3, .502},  // by the tables that the printer gets
                {200, 512, QXHR_SPOOL_COMMANDS, .5},
                {0, 1024, QXHR_SPOOL_COMMANDS, 0}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(testing::Message() << c.limit << " %, " << c.ink_value);
    SampleHost host({.spool_type = c.spool_type});
    std::vector<int32_t> values(4, c.ink_value);
    host.Must(QXHR_SetValue(host.instance, kInkValues, values.data(), 4));
    host.Set(kInkLimit, c.limit);
    ExpectNear(CoverageOf(host.Print(Flat({255, 255, 255, 255}))), {c.share, c.share, c.share, c.share});
  }
}

// Every patch of the page has a colour of its own.
TEST(InkLimit, HoldsForAllColours) {
  constexpr int32_t kPatches = 12, kSteps[] = {0, 20, 90, 128, 200, 255};
  const auto level = [&](int x, int y, int i) {
    const int patch = y / kTile * kPatches + x / kTile;
    // The patch number is read in base 6, one digit for each channel. Patch 100 is 4 + 4 * 6 + 2 *
    // 36 and gets the levels 200, 200 and 90. With 144 patches the third digit ends at 3, so the
    // third channel goes no higher than 128.
    return kSteps[patch / (i == 0 ? 1 : i == 1 ? 6 : 36) % 6];
  };
  for (const auto& [pixel_bytes, limit] : {std::pair(3, 120), std::pair(4, 250)}) {
    SampleHost host({.threads = 3});
    host.Set(kInkLimit, limit);
    const PrintedPage page =
        host.Print(Image(kPatches * kTile, kPatches * kTile, pixel_bytes,
                         [&](int x, int y, int i) { return i == 3 ? 150 : level(x, y, i); }));
    double most = 0;
    for (int32_t patch = 0; patch < kPatches * kPatches; ++patch) {
      const Inks inks = CoverageOf(page, patch % kPatches * kTile, patch / kPatches * kTile);
      most = std::max(most, std::accumulate(inks.begin(), inks.end(), 0.0));
    }
    // The check works both ways: no patch may exceed the limit by more than the tolerance, and the
    // heaviest must come close to it, so a limit that cuts too deep fails as well.
    EXPECT_NEAR(most, limit / 100.0, 0.03) << pixel_bytes << " bytes a pixel";
  }
}

// Two conversions of one page, whose ink values make one table into two. Then all parameters begin anew.
TEST(InkLimit, CountsTheInkOfEachConversion) {
  // Unlimited, this blue is full cyan and full magenta. At full values the two add up to 2 and at
  // half values to 1, and either sum has to come down to .8, so both conversions end at .4 for
  // their ink. If the second used the first one's table, its magenta would be halved again, to .2.
  SampleHost host({.threads = 8});
  host.Set(kInkLimit, 80);
  host.Must(QXHR_StartJob(host.instance));
  Image image = Flat({0, 0, 255});
  int32_t rgb = QXHR_CH_RGB, cyan = kSampleCyan, magenta = kSampleMagenta, halves[] = {512, 512, 512, 512};
  QXHR_CUSTOM_PARAM values{kInkValues, 4, halves};
  BASE_INFO base{};
  base.paper_size_id = 1;
  IMAGE_INFO info{kSampleResolution, kSampleResolution, kTile, kTile, QXHR_DATA_RGB, 1, &rgb, 3};
  CONV_INFO conversions[] = {{0, 1, &cyan, kSampleFromRgb, 0, nullptr},
                             {0, 1, &magenta, kSampleFromRgb, 1, &values}};
  host.Must(QXHR_StartPage(host.instance, &base, 1, &info, 2, conversions));
  host.Must(host.Band(image, 0, kTile));
  host.Must(QXHR_EndPage(host.instance, 1));
  ExpectNear(CoverageOf(host.Paper()), {.4, .4, 0, 0});

  // Paper() is to show the next page alone, so the commands of the first are dropped.
  host.commands.clear();
  int32_t yes = 1;
  host.Must(QXHR_PrvSetValue(host.instance, kParamReinitialise, &yes, 1));
  // The mode is chosen anew after the parameters were reset. The full inks below prove that the
  // limit is gone.
  host.Select({});
  host.PrintPage(image);
  ExpectNear(CoverageOf(host.Paper()), {1, 1, 0, 0});
}

TEST(Calibration, HoldsForItsPaperAlone) {
  const Bytes white = {255, 255, 255};
  SampleHost host;
  Calibrate(host);
  Bytes yellow_paper = SampleCalibration(), other_paper = SamplePaperProfile();
  const size_t last_node = yellow_paper.size() - 3 * 4 - 2;  // in front of the output curves
  // Changes what the calibration makes of white, so that a blank page shows by its yellow whether
  // the calibration was applied.
  yellow_paper[last_node] = 0xE0;
  ++other_paper[25];  // its date

  host.Must(QXHR_StartJob(host.instance));
  // Prints a white page within the running job and returns its yellow, the third of C M Y K. Each
  // call therefore sees the settings made since the page before.
  const auto yellow = [&] {
    host.commands.clear();
    Image image = Flat(white);
    host.PrintPage(image);
    return CoverageOf(host.Paper())[2];
  };
  EXPECT_EQ(yellow(), 0);
  host.Must(SetBytes(host, kCalibration, yellow_paper));
  EXPECT_NEAR(yellow(), .12, .01);
  host.Must(SetBytes(host, kPaperProfile, other_paper));
  EXPECT_EQ(host.Get(kCalibrationMatches), std::vector{0});
  EXPECT_EQ(yellow(), 0);
  // The calibration isn't set again here: a paper that doesn't match only suspends it, and the
  // return of the right profile brings it back.
  host.Must(SetBytes(host, kPaperProfile, SamplePaperProfile()));
  EXPECT_NEAR(yellow(), .12, .01);
  host.Must(QXHR_EndJob(host.instance));
}

// No page goes out without the calibration that the host has asked for.
TEST(Calibration, ThatCantBeAppliedStopsItsPage) {
  SampleHost host({.threads = 2, .settings = {{"OR", "./log"}}});
  Calibrate(host);  // for RGB
  host.Must(QXHR_StartJob(host.instance));
  // Four bytes a pixel make this a CMYK page, which the calibration for RGB doesn't fit, so the
  // page fails at its start.
  Image image = Flat({0, 0, 0, 255});
  EXPECT_EQ(host.StartPage(image), uint32_t{QXHR_ERR_INTERNAL});
  EXPECT_EQ(host.ErrorText(), "HT: colour table edit error(102:C000000h)");
  int32_t origin = 0, detail = 0;
  char* text = nullptr;
  QXHR_GetErrDetails(host.instance, &origin, &detail, &text);
  EXPECT_EQ(detail, 60003);
  // The failed page leaves the job open. Once the calibration is taken away, the same picture
  // prints in that job.
  host.Must(SetBytes(host, kCalibration, {}));
  host.commands.clear();
  host.PrintPage(image);
  host.Must(QXHR_EndJob(host.instance));
  ExpectNear(CoverageOf(host.Paper()), {0, 0, 0, 1});
}

}  // namespace
}  // namespace qxhr
