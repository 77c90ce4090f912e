// The printed picture has the tones of the picture that went in.
#include <gtest/gtest.h>

#include <array>

#include "tests/sample_host.h"

namespace qxhr {
namespace {

struct Area {
  int32_t left, top, right, bottom;
};

// Share of the paper that an ink covers, 0 to 1; larger dots cover more.
double Coverage(const PrintedPage& page, uint8_t ink, int32_t bits, const Area& area) {
  int64_t sum = 0;
  for (int32_t y = area.top; y < area.bottom; ++y)
    for (int32_t x = area.left; x < area.right; ++x) sum += page.Dot(ink, x, y);
  const double places = double(area.right - area.left) * (area.bottom - area.top);
  return double(sum) / ((1 << bits) - 1) / places;
}

// What the paper reflects of red, green and blue light, 0 to 1.
std::array<double, 3> Colour(const PrintedPage& page, int32_t bits, const Area& area) {
  const double largest = (1 << bits) - 1;
  std::array<double, 3> sum{};
  for (int32_t y = area.top; y < area.bottom; ++y)
    for (int32_t x = area.left; x < area.right; ++x)
      for (size_t i = 0; i < 3; ++i)
        sum[i] += (1 - page.Dot("CMY"[i], x, y) / largest) * (1 - page.Dot('K', x, y) / largest);
  for (double& part : sum) part /= double(area.right - area.left) * (area.bottom - area.top);
  return sum;
}

// Modes with dots of their own, and those of a printer that halftones by itself.
std::vector<HostSetup> Hosts(int32_t threads) {
  std::vector<HostSetup> hosts;
  for (const SampleMode& mode : SampleModes())
    if (!mode.interleaved || mode == kMixedInkLists) hosts.push_back({.mode = mode, .threads = threads});
  for (const int32_t bits : {1, 2})
    hosts.push_back(
        {.mode = {SampleMode::kScreening, bits}, .threads = threads, .spool_type = QXHR_SPOOL_VSL3});
  return hosts;
}

TEST(Tones, FlatColoursKeepTheirTones) {
  constexpr int32_t kSize = 128;
  const Area all{0, 0, kSize, kSize};
  for (const HostSetup& setup : Hosts(2)) {
    const SampleMode& mode = setup.mode;
    SCOPED_TRACE(testing::Message() << "mode " << mode.number() << ", spool type " << setup.spool_type);
    SampleHost host(setup);
    using Rgb = std::array<int, 3>;
    for (const Rgb& rgb :
         {Rgb{255, 255, 255}, {128, 128, 128}, {230, 240, 225}, {200, 60, 30}, {20, 40, 200}, {0, 0, 0}}) {
      const PrintedPage page =
          host.Print(Image(kSize, kSize, 3, [&](int, int, int i) { return rgb[static_cast<size_t>(i)]; }));
      const auto colour = Colour(page, mode.bits, all);
      for (size_t i = 0; i < 3; ++i)
        EXPECT_NEAR(colour[i], rgb[i] / 255.0, 0.02) << rgb[0] << " " << rgb[1] << " " << rgb[2];
    }
    const std::array<int, 4> cmyk = {129, 0, 20, 61};
    const PrintedPage page =
        host.Print(Image(kSize, kSize, 4, [&](int, int, int i) { return cmyk[static_cast<size_t>(i)]; }));
    for (size_t i = 0; i < 4; ++i)
      EXPECT_NEAR(Coverage(page, "CMYK"[i], mode.bits, all), cmyk[i] / 255.0, 0.01) << "ink " << i;
  }
}

// Ink planes come in the order of the source ink list, 16-bit samples with their low byte first.
TEST(Tones, InksAndLongSamplesPrintLikeTheOthers) {
  constexpr int32_t kSize = 128;
  const std::array<uint8_t, 4> cmyk = {129, 0, 20, 61}, kcmy = {61, 129, 0, 20};
  struct Case {
    int32_t data_type, pixel_bytes;
    std::array<uint8_t, 4> levels;
  };
  for (const int32_t spool_type : {QXHR_SPOOL_COMMANDS, QXHR_SPOOL_VSL3})
    for (const Case& c :
         {Case{-QXHR_DATA_CMYK, 8, cmyk}, Case{QXHR_DATA_INKS, 4, kcmy}, Case{-QXHR_DATA_INKS, 8, kcmy}}) {
      Image image(kSize, kSize, c.pixel_bytes, [&](int, int, int i) {
        return c.data_type > 0 ? c.levels[static_cast<size_t>(i)]
                               : i % 2 * c.levels[static_cast<size_t>(i / 2)];
      });
      image.data_type = c.data_type;
      const PrintedPage page = SampleHost({.spool_type = spool_type}).Print(image);
      for (size_t i = 0; i < 4; ++i)
        EXPECT_NEAR(Coverage(page, "CMYK" [i], 1, { 0, 0, kSize, kSize }), cmyk[i] / 255.0, 0.01)
            << "type " << c.data_type << ", ink " << i << ", spool type " << spool_type;
    }
}

TEST(Tones, InkValuesChangeTheirInkAlone) {
  constexpr int32_t kSize = 128;
  for (const HostSetup& setup :
       {HostSetup{}, HostSetup{.mode = kMixedInkLists}, HostSetup{.spool_type = QXHR_SPOOL_VSL3}}) {
    const SampleMode& mode = setup.mode;
    SCOPED_TRACE(testing::Message() << "mode " << mode.number() << ", spool type " << setup.spool_type);
    SampleHost host(setup);
    const std::vector<int32_t> inks = host.Get(SampleHost::kInks);
    for (size_t less = 0; less < inks.size(); ++less) {
      std::vector<int32_t> values(inks.size(), 1024);
      values[less] = 512;
      host.Must(QXHR_SetValue(host.instance, SampleHost::kInkValues, values.data(), 4));
      const PrintedPage page = host.Print(Image(kSize, kSize, 4, [](int, int, int) { return 128; }));
      for (size_t i = 0; i < inks.size(); ++i)
        EXPECT_NEAR(Coverage(page, SampleLetter(inks[i]), mode.bits, {0, 0, kSize, kSize}),
                    i == less ? 0.25 : 0.5, 0.01)
            << "ink " << inks[i] << ", less of " << inks[less];
    }
  }
}

// Every few lines of a gradient have the tone of the picture there: no step, and no lost or doubled line
// where one worker thread's lines meet the next one's.
TEST(Tones, GradientsHaveNoSteps) {
  constexpr int32_t kWidth = 256, kHeight = 400, kStrip = 4;
  const Image gradient(kWidth, kHeight, 3, [](int, int y, int) { return 255 - y * 255 / kHeight; });
  for (const HostSetup& setup : Hosts(8)) {
    const SampleMode& mode = setup.mode;
    SCOPED_TRACE(testing::Message() << "mode " << mode.number() << ", spool type " << setup.spool_type);
    SampleHost host(setup);
    const PrintedPage page = host.Print(gradient, {200});
    for (int32_t y = 0; y < kHeight; y += kStrip) {
      const double tone = 1 - (y + kStrip / 2.0) / kHeight;
      EXPECT_NEAR(Colour(page, mode.bits, {0, y, kWidth, y + kStrip})[1], tone, mode.bits == 1 ? 0.1 : 0.03)
          << y;
    }
  }
}

// A sky by error diffusion has no dark line where a worker thread's lines begin, nor where a roll's next page
// does: every line has the tone that one thread gives it on one long page.
TEST(Tones, DiffusedLinesLookAlikeWhoeverPrintsThem) {
  constexpr int32_t kWidth = 512, kHeight = 128;
  const auto sky = [](int, int, int) { return 240; };
  for (const int32_t halftone : {SampleMode::kDiffusion, SampleMode::kFineDiffusion})
    for (const int32_t bits : {1, 2}) {
      const SampleMode mode{halftone, bits};
      const PrintedPage expected =
          SampleHost({.mode = mode}).Print(Image(kWidth, 2 * kHeight, 3, sky), {2 * kHeight});
      SampleHost host({.mode = mode, .threads = 8});
      host.Set(SampleHost::kBannerMode, 1);
      host.Set(SampleHost::kPaperSource, 3);  // a roll
      Image page(kWidth, kHeight, 3, sky);
      host.Must(QXHR_StartJob(host.instance));
      for (const int32_t lines : {kHeight, 16}) host.PrintPage(page, {lines});
      host.Must(QXHR_EndJob(host.instance));
      const PrintedPage roll = host.Paper();
      for (int32_t y = 1; y < 2 * kHeight; ++y) {
        const Area line{0, y, kWidth, y + 1};
        EXPECT_NEAR(Colour(roll, bits, line)[1], Colour(expected, bits, line)[1], 0.05)
            << "mode " << mode.number() << ", line " << y;
      }
    }
}

}  // namespace
}  // namespace qxhr
