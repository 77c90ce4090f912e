// Pages in layers, ink layers, and images that choose conversions or switch inks off, on the sample printer.
#include <gtest/gtest.h>

#include <array>

#include "qxhr/params.h"
#include "tests/sample_host.h"

namespace qxhr {
namespace {

constexpr int32_t kSize = 128;
constexpr SampleMode kPlain{SampleMode::kScreening, 1, 0};

// Squares of kSize pixels a side, one byte a channel.
struct Plane {
  int32_t data_type;
  std::vector<int32_t> channels;
  // One value a pixel, which Print repeats for each byte of it.
  std::function<int(int x, int y)> byte_at;
};

// A page of several images and conversions: each names an image and its inks.
PrintedPage Print(SampleHost& host, std::vector<Plane> planes,
                  std::vector<std::pair<int32_t, std::vector<int32_t>>> conversions = {{0, {QXHR_INKS_ALL}}},
                  std::vector<CCC> channels = {}, int pages = 1) {
  std::vector<IMAGE_INFO> images;
  std::vector<std::vector<uint8_t>> bytes;
  for (Plane& plane : planes) {
    // RGB is a single channel code but three bytes, so the count of codes won't do there. Three
    // ink channels give 3 by their count.
    const int32_t step = plane.data_type == QXHR_DATA_RGB ? 3 : static_cast<int32_t>(plane.channels.size());
    // The record points into the plane's own channel list. It stays valid because the loop runs
    // over references to `planes`, which lives until the function ends.
    images.push_back({kSampleResolution, kSampleResolution, kSize, kSize, plane.data_type,
                      static_cast<int32_t>(plane.channels.size()), plane.channels.data(), step});
    std::vector<uint8_t>& pixels = bytes.emplace_back();
    for (int y = 0; y < kSize; ++y)
      for (int x = 0; x < kSize; ++x)
        pixels.insert(pixels.end(), static_cast<size_t>(step), static_cast<uint8_t>(plane.byte_at(x, y)));
    pixels.resize(pixels.size() * 2);  // behind the picture: no band brings it
  }
  std::vector<CONV_INFO> records;
  // By reference for the same reason: the records keep pointers to the inks, and those of a copy
  // would dangle after each round.
  for (auto& [image, inks] : conversions)
    records.push_back({image, static_cast<int32_t>(inks.size()), inks.data(), kSampleFromRgb, 0, nullptr});

  BASE_INFO base{};
  base.paper_size_id = 1;
  base.color_conv_ch_info_num = static_cast<int32_t>(channels.size());
  base.p_color_conv_ch_info = channels.data();
  // Cleared once, before the job, so that the paper returned shows all pages and not just the
  // last.
  host.commands.clear();
  host.Must(QXHR_StartJob(host.instance));
  for (int page = 0; page < pages; ++page) {
    host.Must(QXHR_StartPage(host.instance, &base, static_cast<int32_t>(images.size()), images.data(),
                             static_cast<int32_t>(records.size()), records.data()));
    // Bands of 43 lines don't divide 128 evenly: they cover 0 to 43, 43 to 86 and 86 to 128, the
    // last one a line shorter.
    for (int32_t top = 0; top < kSize; top += 43) {
      const int32_t bottom = std::min(top + 43, kSize);
      AREA_INFO area{{0, top, kSize, bottom}, {-1, -1, -1, -1}};
      std::vector<BANDBMP_INFO> bitmaps;
      for (size_t i = 0; i < images.size(); ++i) {
        // Each bitmap starts at the band's first line. A grey line has 3 * 128 = 384 bytes, so the
        // second band begins at byte 43 * 384 = 16512.
        const int32_t pitch = kSize * images[i].bytes_for_next_pixel;
        bitmaps.push_back({bytes[i].data() + top * pitch, pitch, 0});
      }
      host.Must(QXHR_BandOut(host.instance, 1, &area, static_cast<int32_t>(bitmaps.size()), bitmaps.data()));
    }
    host.Must(QXHR_EndPage(host.instance, 1));
  }
  host.Must(QXHR_EndJob(host.instance));
  return host.Paper();
}

Plane Grey(int level) {
  return {QXHR_DATA_RGB, {QXHR_CH_RGB}, [=](int, int) { return level; }};
}

using Dots = std::array<int64_t, 4>;  // C, M, Y, K
// Counts places and not drops: a dot of any size is one. The area's right and bottom edges are
// excluded, and the letters stand in the order of Dots.
Dots CountDots(const PrintedPage& page, const QxhrRect& area = {0, 0, kSize, kSize}) {
  Dots dots{};
  for (size_t ink = 0; ink < dots.size(); ++ink)
    for (int32_t y = area.top; y < area.bottom; ++y)
      for (int32_t x = area.left; x < area.right; ++x) dots[ink] += page.Dot("CMYK"[ink], x, y) != 0;
  return dots;
}

// Each head prints half of the ink, and never where the other one does.
TEST(Layers, ShareTheInk) {
  // Full black covers 128 * 128 = 16384 places, 8192 for each head.
  const struct {
    int grey;
    Dots heads[2];
  } kCases[] = {{0, {{0, 0, 0, 8192}, {0, 0, 0, 8192}}},
                {128, {{1640, 1640, 1640, 3037}, {1640, 1640, 1640, 3040}}}};
  for (const auto& c : kCases) {
    SampleHost host({.mode = kTwoLayers, .threads = 3});
    EXPECT_EQ(Print(host, {Grey(c.grey)}).doubled(), 0);
    PrintHead apart;
    apart.head_lines = {0, kSize};  // one head's dots below the other's
    PrintedPage heads(apart);
    heads.Print(host.commands);
    for (int32_t head = 0; head < 2; ++head)
      EXPECT_EQ(CountDots(heads, {0, head * kSize, kSize, (head + 1) * kSize}), c.heads[head]) << head;
  }
}

// The module separates once and halftones for every layer; a single layer is the page that it would be
// without.
TEST(Layers, ASingleOnePrintsLikeNone) {
  const Image picture(230, 170, 3, [](int x, int y, int i) { return (x + i * 40) * (y + 50) / 200; });
  for (const SampleMode& mode : SampleModes()) {
    // Modes that have layers of their own have no page without them to compare with.
    if (mode.layers > 0) continue;
    for (const int32_t threads : {1, 3}) {
      SCOPED_TRACE(testing::Message() << "mode " << mode.number() << ", threads " << threads);
      SampleHost host({.mode = mode, .threads = threads});
      for (const std::vector<int32_t>& bands : {std::vector{170}, {17, 50, 1, 2}}) {
        // The mode is chosen anew before each reference page, because the round before has set the
        // layer count.
        host.Select(mode);
        host.Print(picture, bands);
        const std::vector<uint8_t> without = host.commands;
        int32_t layers = 1;
        host.Must(QXHR_PrvSetValue(host.instance, kParamStackedLayerCount, &layers, 1));
        host.Print(picture, bands);
        EXPECT_TRUE(host.commands == without) << bands[0];
      }
    }
  }
}

TEST(Layers, LeaveNothingBehindForTheNextPage) {
  SampleHost host({.mode = kPlain, .threads = 3});
  Image picture(230, 170, 3, [](int x, int y, int i) { return (x + i * 40) * (y + 50) / 200; });
  std::vector<std::vector<uint8_t>> pages;
  host.Must(QXHR_StartJob(host.instance));
  // Two plain pages, one in two layers and a plain one again, all in one job. Page 3 is compared
  // with page 1, as page 0 alone follows the start of the job.
  for (const SampleMode& mode : {kPlain, kPlain, kTwoLayers, kPlain}) {
    host.Select(mode);
    host.commands.clear();
    host.PrintPage(picture, {33});
    pages.push_back(host.commands);
  }
  host.Must(QXHR_EndJob(host.instance));
  EXPECT_TRUE(pages[3] == pages[1]);
  // Without a difference here, the equality above would prove nothing about the change of mode.
  EXPECT_FALSE(pages[2] == pages[1]);
}

TEST(InkLayers, LimitInksAndMakeOneOfTheOthers) {
  constexpr int32_t kPeak = 729;
  // Three ink channels go in, yet black is expected as well: 4116 dots at level 255. Even there a
  // colour gets 13688 of the 16384 places, not all of them.
  const struct {
    int level;
    Dots dots;
    int32_t peak;
  } kCases[] = {{255, {13688, 13688, 13688, 4116}, 2496}, {128, {8228, 8228, 8228, 2444}, 1500}};
  for (const auto& c : kCases) {
    SampleHost host({.mode = kInkLayers, .threads = 3});
    const auto level = [&](int, int) { return c.level; };
    EXPECT_EQ(CountDots(Print(host, {{QXHR_DATA_INKS, {201, 202, 203}, level}})), c.dots) << c.level;
    // Read after the page has been printed, since the expected value changes with the picture:
    // 2496 for level 255, 1500 for 128.
    EXPECT_EQ(host.Get(kPeak), std::vector{c.peak});
  }
}

// Dots lie across pixels, and the pictures' seam moves with every line. A channel leaves the first one white.
TEST(Layers, LeaveNoWhiteWherePicturesMeet) {
  // 20 pixels at 400 to the inch are 30 dots at 600, so each pixel is one and a half dots wide.
  // Lines match one to one.
  constexpr int32_t kWidth = 20, kHeight = 4, kDots = 30;
  SampleHost host({.mode = kPlain});
  int32_t resolutions[] = {400, 600}, layers = 1;
  host.Must(QXHR_PrvSetValue(host.instance, kParamSupportedResolutions, resolutions, 2));
  host.Must(QXHR_PrvSetValue(host.instance, kParamStackedLayerCount, &layers, 1));

  int32_t rgb = QXHR_CH_RGB, channel = QXHR_CH_CONVERSION, all = QXHR_INKS_ALL, cyan = kSampleCyan;
  const IMAGE_INFO picture{400, 600, kWidth, kHeight, QXHR_DATA_RGB, 1, &rgb, 3};
  IMAGE_INFO images[] = {picture, picture, {400, 600, kWidth, kHeight, QXHR_DATA_MONO, 1, &channel, 1}};
  CONV_INFO conversions[] = {{0, 1, &all, kSampleFromRgb, 0, nullptr},
                             {1, 1, &all, kSampleFromRgb, 0, nullptr},
                             {0, 1, &cyan, kSampleFromRgb, 0, nullptr},
                             {1, 1, &cyan, kSampleFromRgb, 0, nullptr}};
  // Value 0 in the channel picks conversions 0 and 1, which use all inks, and value 1 picks 2 and
  // 3, which use cyan alone. There is one of each for both pictures.
  int32_t chosen[] = {0, 1, 2, 3}, values[] = {0, 0, 1, 1};
  CCC marks{2, 4, chosen, values};
  BASE_INFO base{1, 0, 0, 0, nullptr, 1, &marks};
  host.Must(QXHR_StartJob(host.instance));
  host.Must(QXHR_StartPage(host.instance, &base, 3, images, 4, conversions));
  std::vector<uint8_t> black(kWidth * 3);
  for (int32_t y = 0; y < kHeight; ++y) {
    // The channel's byte is 1 across the first line and 0 on the others.
    std::vector<uint8_t> marked(kWidth, y == 0);
    // Both seams fall inside a dot: pixel 3 begins at 4.5 dots and pixel 7 at 10.5. Dots 4 and 10
    // therefore get half their width from each picture.
    const int32_t seam = y % 2 ? 7 : 3;
    const QxhrRect line{0, y, kWidth, y + 1};
    // Both areas name the whole line on the page, but each picture fills only its own side of the
    // seam.
    AREA_INFO areas[] = {{line, {0, 0, seam, 1}}, {line, {seam, 0, kWidth, 1}}};
    BANDBMP_INFO bitmaps[] = {
        {black.data(), kWidth * 3, 0}, {black.data(), kWidth * 3, 1}, {marked.data(), kWidth, 0}};
    host.Must(QXHR_BandOut(host.instance, 2, areas, 3, bitmaps));
  }
  host.Must(QXHR_EndPage(host.instance, 1));
  host.Must(QXHR_EndJob(host.instance));
  // Black is counted alone: none on the first line, where only cyan is chosen, and all 30 dots on
  // the others, those across the seam included.
  for (int32_t y = 0; y < kHeight; ++y)
    EXPECT_EQ(CountDots(host.Paper(), {0, y, kDots, y + 1})[3], y == 0 ? 0 : kDots) << y;
}

// Masks are no pictures: single inks would take turns.
TEST(Layers, AllPrintAPictureBehindMasks) {
  const auto mark = [](int, int) { return 1; };
  for (const int32_t code : {int32_t{QXHR_CH_CONVERSION}, int32_t{QXHR_CH_MARKED_MONO}}) {
    SampleHost host({.mode = kTwoLayers, .threads = 3});
    // Both heads of ShareTheInk's grey 128 added up: 1640 + 1640 = 3280 for a colour, 3037 + 3040
    // = 6077 for black. A mask that counted as a picture would change the share.
    EXPECT_EQ(CountDots(Print(host, {{QXHR_DATA_MONO, {code}, mark}, Grey(128)}, {{1, {QXHR_INKS_ALL}}})),
              (Dots{3280, 3280, 3280, 6077}))
        << code;
  }
}

TEST(ConversionChannels, ChoosePixelByPixel) {
  int32_t conversions[] = {0, 1}, values[] = {0, 1};
  SampleHost host({.mode = kPlain, .threads = 3});
  host.Set(SampleHost::kBannerMode, 1);
  host.Set(SampleHost::kPaperSource, 3);  // a roll
  // The channel is 1 from x = 64 on, which picks the second conversion, black alone. Both
  // conversions use the same grey image, and the two pages lie one below the other on the paper.
  const PrintedPage page = Print(
      host, {Grey(128), {QXHR_DATA_MONO, {QXHR_CH_CONVERSION}, [](int x, int) { return x >= kSize / 2; }}},
      {{0, {QXHR_INKS_ALL}}, {0, {kSampleBlack}}}, {{1, 2, conversions, values}}, 2);
  // Covers the first page only. Colours have 1640 dots, half of the 3280 that this grey has over
  // the full square.
  EXPECT_EQ(CountDots(page), (Dots{1640, 1640, 1640, 6072}));
  EXPECT_EQ(CountDots(page, {0, 0, kSize / 2, kSize})[0], 1640) << "colours on the left alone";
  EXPECT_EQ(CountDots(page, {0, kSize, kSize, 2 * kSize})[0], 1640) << "also on the page below";
}

TEST(SwitchingImages, TurnInksOff) {
  SampleHost host({.mode = kPlain, .threads = 3});
  int32_t positions[] = {1, 0, 201, 1};
  host.Must(QXHR_SetValue(host.instance, 719, positions, 4));
  // The upper half is marked 1 and the lower half 2; the counts below show that only the lower one
  // loses its cyan.
  const PrintedPage page = Print(
      host,
      {Grey(128), {QXHR_DATA_MONO, {QXHR_CH_MARKED_MONO}, [](int, int y) { return y < kSize / 2 ? 1 : 2; }}});
  // Cyan drops to half of 3280, while magenta and yellow keep all their dots: switching one ink
  // off must not touch the others.
  EXPECT_EQ(CountDots(page), (Dots{1640, 3280, 3280, 6072}));
  EXPECT_EQ(CountDots(page, {0, 0, kSize, kSize / 2})[0], 1640) << "cyan above alone";
}

}  // namespace
}  // namespace qxhr
