// Pages for printers that halftone by themselves, through the exported functions on the stand-in modules.
#include "core/pipeline/job_ctrl_vsl3.h"

#include <gtest/gtest.h>

#include "common/crc32.h"
#include "core/pipeline/core_host.h"
#include "examples/printed_page/printed_page.h"

namespace qxhr {
namespace {

constexpr int32_t kBlack = 200, kCyan = 201, kMagenta = 202, kYellow = 203, kExtra1 = 227, kExtra2 = 228;

// One colour all over.
struct FlatImage {
  int32_t data_type;
  // One code may stand for a group of channels, as QXHR_CH_RGB does for three, so the bytes of a
  // pixel are taken from the size of `pixel`.
  std::vector<int32_t> codes;
  std::vector<uint8_t> pixel;  // as the host's planes have it
};

class Vsl3Host : public CoreHost {
 public:
  explicit Vsl3Host(std::vector<std::pair<int32_t, int32_t>> params = {},
                    int32_t spool_type = QXHR_SPOOL_VSL3)
      : CoreHost({.params = Params(std::move(params)), .spool_type = spool_type}) {
    // Stops at a failed creation, before the settings below use the instance.
    Must(created);
    Set(kParamSupportedDataTypes, {QXHR_DATA_RGB, -QXHR_DATA_RGB, QXHR_DATA_CMYK, QXHR_DATA_INKS,
                                   -QXHR_DATA_INKS, QXHR_DATA_MONO, QXHR_DATA_HALFTONED});
    Set(kParamSupportedChannelCodes,
        {QXHR_CH_RGB, QXHR_CH_CMYK, QXHR_CH_CMYK_EXTRA_BLACK, QXHR_INKS_ALL, QXHR_INKS_COLOUR, kBlack, kCyan,
         kMagenta, kYellow, kExtra1, kExtra2, QXHR_CH_MARKED_MONO, QXHR_CH_OBJECT_TYPES});
    // Black comes last here, while the host's pixels of all inks have it first. The case "all
    // inks" below shows the bytes change places.
    Set(kParamHalftoneInInksetAll, {kCyan, kMagenta, kYellow, kBlack});
    Set(kParamSourceInksetColor, {kCyan, kMagenta, kYellow});
  }

  void Set(int32_t id, std::vector<int32_t> values) {
    Must(QXHR_PrvSetValue(*this, id, values.data(), static_cast<int32_t>(values.size())));
  }

  // Takes the images by reference because the page's image list points at their codes. A copy
  // would be gone when this returns, while the bands are still to come. The page is 4 pixels wide
  // and 2 lines high.
  uint32_t Start(std::vector<FlatImage>& flat) {
    images.clear();
    for (FlatImage& image : flat)
      images.push_back({720, 720, 4, 2, image.data_type, static_cast<int32_t>(image.codes.size()),
                        image.codes.data(), static_cast<int32_t>(image.pixel.size())});
    commands.clear();
    return StartPage();
  }

  // The first pixel that the printer gets of such a page.
  std::vector<uint8_t> FirstPixel(std::vector<FlatImage> flat, RasterGroup::Kind kind) {
    Must(Start(flat));
    // Has its full size from the start, since the bitmaps keep pointers into it until the band is
    // printed.
    std::vector<std::vector<uint8_t>> pixels(flat.size());
    std::vector<BANDBMP_INFO> bitmaps;
    for (size_t i = 0; i < flat.size(); ++i) {
      // Eight pixels are the whole page, 4 by 2.
      for (int pixel = 0; pixel < 8; ++pixel)
        pixels[i].insert(pixels[i].end(), flat[i].pixel.begin(), flat[i].pixel.end());
      bitmaps.push_back({pixels[i].data(), static_cast<int32_t>(4 * flat[i].pixel.size()), 0});
    }
    AREA_INFO area{{0, 0, 4, 2}, {-1, -1, -1, -1}};
    Must(QXHR_BandOut(*this, 1, &area, static_cast<int32_t>(bitmaps.size()), bitmaps.data()));
    Must(QXHR_EndPage(*this, 1));
    const VslRaster::Line line = Printed().lines().at(1);
    EXPECT_EQ(line.kind, kind);
    // Cuts the line after one pixel: 4 bytes for most kinds, 8 for kMixed.
    return {line.pixels.begin(), line.pixels.begin() + static_cast<ptrdiff_t>(line.pixel_bytes)};
  }

  // Reads back the commands gathered since they were last cleared, so a test sees the pixels as
  // sent and not the engine's own buffers.
  VslRaster Printed() const {
    PrintedPage page;
    page.Print(commands);
    return page.raster();
  }

 private:
  static std::vector<std::pair<int32_t, int32_t>> Params(std::vector<std::pair<int32_t, int32_t>> params) {
    // These are off for all tests of this class. A test that needs one switches it on with Set
    // after the host is made.
    for (const int32_t id : {kParamPrintableWidth, kParamPrintableHeight, kParamRightMargin,
                             kParamBottomMargin, kParamSpotColorMode, kParamDotCountMode})
      params.emplace_back(id, 0);
    return params;
  }
};

TEST(Vsl3, EveryChannelHasItsByteInThePixel) {
  using enum RasterGroup::Kind;
  const std::vector<int32_t> all = {QXHR_INKS_ALL}, colour = {QXHR_INKS_COLOUR}, cmyk = {QXHR_CH_CMYK};
  // Where a channel lands depends on the mode. Three colour inks fill the pixel from its first
  // byte, giving 1 2 3 0, but go by their place among the printer's inks when images may be mixed,
  // giving 0 1 2 3. The fourth byte of RGB takes object types only from the image itself, not from
  // one beside it. The 16-bit sample has two equal bytes, so the result does not hang on their
  // order.
  const struct {
    const char* name;
    int32_t mixes;
    std::vector<FlatImage> images;
    RasterGroup::Kind kind;
    std::vector<uint8_t> pixel;
  } kCases[] = {
      {"RGB", 0, {{QXHR_DATA_RGB, {QXHR_CH_RGB}, {1, 2, 3}}}, kRgb, {1, 2, 3, 0}},
      {"RGB with object types", 1, {{QXHR_DATA_RGB, {QXHR_CH_RGB}, {1, 2, 3, 9}}}, kRgb, {1, 2, 3, 9}},
      {"16 bits", 0, {{-QXHR_DATA_RGB, {QXHR_CH_RGB}, {0, 0, 255, 255, 0, 0}}}, kRgb, {0, 255, 0, 0}},
      {"CMYK", 0, {{QXHR_DATA_CMYK, {QXHR_CH_CMYK_EXTRA_BLACK}, {1, 2, 3, 4, 9}}}, kCmyk, {1, 2, 3, 4}},
      {"all inks", 0, {{QXHR_DATA_INKS, all, {4, 1, 2, 3}}}, kInks, {1, 2, 3, 4}},
      {"some inks", 0, {{QXHR_DATA_INKS, colour, {1, 2, 3}}}, kInks, {1, 2, 3, 0}},
      {"some inks by position", 1, {{QXHR_DATA_INKS, colour, {1, 2, 3}}}, kInks, {0, 1, 2, 3}},
      {"object types beside",
       1,
       {{QXHR_DATA_RGB, {QXHR_CH_RGB}, {1, 2, 3}}, {QXHR_DATA_MONO, {QXHR_CH_OBJECT_TYPES}, {9}}},
       kRgb,
       {1, 2, 3, 0}},
      {"CMYK alone, mixed", 1, {{QXHR_DATA_CMYK, cmyk, {1, 2, 3, 4}}}, kMixed, {1, 2, 3, 4, 0, 0, 0, 0}},
      {"CMYK and a layer",
       1,
       {{QXHR_DATA_CMYK, cmyk, {1, 2, 3, 4}}, {QXHR_DATA_INKS, {kExtra2}, {6}}},
       kMixed,
       {1, 2, 3, 4, 0, 6, 0, 0}},
      {"inks and a layer; the later one stays",
       1,
       {{QXHR_DATA_INKS, all, {4, 1, 2, 3, 5, 6}}, {QXHR_DATA_INKS, {kExtra1}, {8}}},
       kMixed,
       {4, 1, 2, 3, 8, 6, 0, 0}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    Vsl3Host host;
    host.Set(kParamSpotColorMode, {c.mixes});
    if (c.images.size() > 1) {
      // A layer of a single ink is accepted only if it is among the page's colour inks, so the
      // extra inks have to be listed. Their places in this list are their bytes in the mixed
      // pixel: kExtra1 is byte 4, kExtra2 byte 5. That is why the layer's 8 replaces the 5 of the
      // first image.
      host.Set(kParamSourceInksetAll, {kBlack, kCyan, kMagenta, kYellow, kExtra1, kExtra2});
      host.Set(kParamSourceInksetColor, {kCyan, kMagenta, kYellow, kExtra1, kExtra2});
    }
    EXPECT_EQ(host.FirstPixel(c.images, c.kind), c.pixel);
  }
}

// Bytes of each raster block, and the checksum of all.
struct Blocks {
  std::vector<size_t> sizes;
  uint32_t checksum;
  bool operator==(const Blocks&) const = default;
};

TEST(Vsl3, BlocksAreTheSameForAnyBandsAndThreads) {
  for (const int32_t threads : {1, 3, 8}) {
    Vsl3Host host({{kParamThreadCount, threads}, {kParamHalftoneResX, 600}, {kParamHalftoneResY, 600}});
    // Keeps the channel code of the host's own image. Twenty pixels of 3 bytes by 150 lines are
    // enough for three blocks.
    host.images[0] = {600, 600, 20, 150, QXHR_DATA_RGB, 1, host.images[0].p_data_ch_code, 3};
    // Here x counts bytes: byte 7 is the green of pixel 2. Red grows with both directions, green
    // with the pixel and blue with the line, so a line or pixel in the wrong place changes the
    // checksum.
    host.byte_at = [](int32_t x, int32_t y) {
      return static_cast<uint8_t>(x % 3 == 0 ? x / 3 + y : x % 3 == 1 ? x / 3 : y);
    };
    for (const std::vector<int32_t>& bands : {std::vector{150}, {64}, {1}, {70, 3, 9}}) {
      // Only the page that follows is measured, not what the last cut sent.
      host.commands.clear();
      host.PrintPage(bands);
      const std::string all(host.commands.begin(), host.commands.end());
      Blocks blocks{{}, Crc32(host.commands)};
      for (size_t at = 0, next; at < all.size(); at = next) {
        // A block begins 4 bytes before its "mkim". The search starts 10 bytes in, to step over
        // the block's own mark. When no further mark is found, the minimum makes the last block
        // run to the end of the data.
        next = std::min(all.find("mkim", at + 10), all.size() + 4) - 4;
        blocks.sizes.push_back(next - at);
      }
      // Three blocks, 6779 bytes in all, however the host cuts the page: the blocks follow the
      // raster and not the bands. The numbers are fixed, so whatever alters the bytes sent has to
      // alter them too.
      EXPECT_EQ(blocks, (Blocks{{2846, 2882, 1051}, 0xA9F96739})) << threads << " " << bands[0];
    }
  }
}

TEST(Vsl3, RefusesPagesWithoutAPlaceInThePixel) {
  const std::vector<int32_t> rgb = {QXHR_CH_RGB}, cmyk = {QXHR_CH_CMYK};
  // The first cases are refused by CheckImages, whose texts have no line end. Those that end in
  // one come from laying out the pixel: a colour ink is accepted as an image, but finds no place
  // without an image that it can be a layer of, and neither does RGB beside it.
  const struct {
    int32_t mixes;
    std::vector<FlatImage> images;
    uint32_t result;
    const char* text;
  } kCases[] = {
      {0,
       {{QXHR_DATA_INKS, {kBlack, kCyan}, {1, 2}}},
       QXHR_ERR_PARAM_OUTRANGE,
       "p_image_info->data_ch_num is not spupport for VSL3"},
      {1,
       {{QXHR_DATA_INKS, {kBlack}, {1}}},
       QXHR_ERR_PARAM_OUTRANGE,
       "p_image_info->p_data_ch_code is not spupport for VSL3 spot color"},
      {1,
       {{QXHR_DATA_RGB, rgb, {1, 2, 3}}, {QXHR_DATA_CMYK, cmyk, {1, 2, 3, 4}}},
       QXHR_ERR_PARAM_OUTRANGE,
       "multiple CMYK or RGB image is not spupport for VSL3"},
      {0,
       {{QXHR_DATA_RGB, rgb, {1, 2, 3}}, {QXHR_DATA_MONO, {QXHR_CH_OBJECT_TYPES}, {1}}},
       QXHR_ERR_PARAM_OUTRANGE,
       "multiple image is not spupport for VSL3(no spot color mode)"},
      {1,
       {{QXHR_DATA_RGB, rgb, {1, 2, 3}}, {QXHR_DATA_INKS, {kCyan}, {1}}},
       QXHR_ERR_PARAM_OUTRANGE,
       "VSL3: image [0] has no place in the raster\n"},
      {1,
       {{QXHR_DATA_INKS, {kCyan}, {1}}},
       QXHR_ERR_PARAM_OUTRANGE,
       "VSL3: image [0] has no place in the raster\n"},
      {0, {{QXHR_DATA_MONO, {QXHR_CH_OBJECT_TYPES}, {1}}}, QXHR_ERR_PARAM, "VSL3: no image to send\n"},
  };
  // A copy, because Start takes the images by reference to non-const.
  for (auto c : kCases) {
    SCOPED_TRACE(c.text);
    Vsl3Host host;
    host.Set(kParamSpotColorMode, {c.mixes});
    EXPECT_EQ(host.Start(c.images), c.result);
    EXPECT_EQ(host.ErrorText(), c.text);
  }
}

// Whatever the host clips or leaves out, each pixel stands where it stood on the page, and none comes twice.
TEST(Vsl3, ClippedPixelsKeepTheirPlace) {
  Vsl3Host host({{kParamThreadCount, 4}});
  ASSERT_EQ(host.StartPage(), 0u);
  host.commands.clear();
  // The clip counts from the band, which begins at pixel 2: 3 to 20 becomes 5 to 22 on the page.
  ASSERT_EQ(host.Band({2, 0, 30, 40}, {3, 1, 20, 33}), 0u) << host.ErrorText();  // lines 1 to 32
  ASSERT_EQ(host.Band({2, 20, 30, 60}, {3, 0, 20, 40}), 0u);                     // 33 to 59
  ASSERT_EQ(host.Band({0, 70, 30, 129}), 0u);
  ASSERT_EQ(QXHR_EndPage(host, 1), 0u);
  const VslRaster raster = host.Printed();
  int32_t lines = 0;
  for (const auto& [y, line] : raster.lines()) {
    // Below the gap the band has no clip and begins at 0, so its lines are the full 30 pixels
    // wide.
    const int32_t left = y < 70 ? 5 : 0, right = y < 70 ? 22 : 30;
    ASSERT_EQ(line.left, left);
    ASSERT_EQ(line.pixels.size(), 4u * static_cast<size_t>(right - left));
    // byte_at counts bytes from the page's left edge, at 4 a pixel, so the first byte of a clipped
    // line is number 20.
    for (int32_t i = 0; i < 4 * (right - left); ++i)
      ASSERT_EQ(line.pixels[static_cast<size_t>(i)], host.byte_at(4 * left + i, y)) << y << " " << i;
    ++lines;
  }
  EXPECT_EQ(lines, 59 + 59);
}

TEST(Vsl3, RefusesBandsThatCannotBeRead) {
  const struct {
    const char* text;
    // Each case breaks one rule: a clip 3 pixels wide beside one of 4, lines of 15 bytes for 4
    // pixels of 4, or a missing third plane.
    QxhrRect clip;  // of the second image
    int32_t line_bytes;
    bool lacks_plane;
  } kCases[] = {{"VSL3: the band's images have different clips\n", {0, 0, 3, 2}, 16, false},
                {"VSL3: the lines of image [0] are shorter than their pixels\n", {0, 0, 4, 2}, 15, false},
                {"VSL3: image [0] lacks a colour plane\n", {0, 0, 4, 2}, 16, true}};
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.text);
    Vsl3Host host({}, QXHR_SPOOL_VSL3);
    host.Set(kParamSpotColorMode, {1});
    std::vector<FlatImage> images = {{QXHR_DATA_CMYK, {QXHR_CH_CMYK}, {1, 2, 3, 4}},
                                     {QXHR_DATA_INKS, {kCyan}, {1}}};
    ASSERT_EQ(host.Start(images), 0u) << host.ErrorText();
    // Two lines of 16 bytes. The single ink reads from the same buffer, with 4 bytes a line.
    std::array<uint8_t, 32> pixels{};
    uint8_t* cmyk[] = {pixels.data(), pixels.data() + 1, c.lacks_plane ? nullptr : pixels.data() + 2,
                       pixels.data() + 3};
    uint8_t* cyan[] = {pixels.data()};
    AREA_INFO areas[] = {{{0, 0, 4, 2}, {0, 0, 4, 2}}, {{0, 0, 4, 2}, c.clip}};
    BANDBMP_INFO2 bitmaps[] = {{cmyk, c.line_bytes, 0}, {cyan, 4, 1}};
    // Sent twice, since the second try must not pass for a success either.
    for (int again = 0; again < 2; ++again)
      EXPECT_EQ(QXHR_BandOut2(host, 2, areas, 2, bitmaps, 0), static_cast<uint32_t>(QXHR_ERR_PARAM));
    // The page can still be ended after its band was refused.
    EXPECT_EQ(QXHR_EndPage(host, 1), 0u);
  }
}

// For the ink estimate the engine halftones what a printer would.
TEST(Vsl3, CountsTheDotsOfTheSamePagePrintedOtherwise) {
  // Prints the same clipped page by the given spool type and returns the raw dots of its four
  // inks.
  const auto count = [](int32_t spool_type, int32_t data_type, int32_t clip_left) {
    Vsl3Host host({{kParamThreadCount, 2}, {kParamNozzleMapEngine, 0}}, spool_type);
    host.Set(kParamDotCountMode, {1});
    host.Set(kParamHalftoneInInksetAll, {kBlack, kCyan, kMagenta, kYellow});  // the stand-in goes by position
    std::vector<int32_t> codes = {data_type == QXHR_DATA_RGB ? QXHR_CH_RGB : QXHR_INKS_ALL};
    host.images[0].data_type = data_type;
    host.images[0].p_data_ch_code = codes.data();
    host.Must(host.StartPage());
    // The clip leaves out the first 2 lines of each band, which makes a gap between bands, and the
    // pixels right of it. Dots counted outside the clip would make the two spool types differ.
    for (int32_t top = 0; top < 120; top += 24)
      host.Must(host.Band({1, top, 30, top + 24}, {clip_left, 2, 25, 24}));
    host.Must(QXHR_EndPage(host, 1));
    std::vector<uint64_t> dots(4);
    // Four counters of 8 bytes each. The size is given in bytes, not in values.
    int32_t bytes = 32;
    host.Must(QXHR_PrvGetValue(host, kParamJobRawDotCount, dots.data(), &bytes));
    return dots;
  };
  // RGB is halftoned from the host's pixels, inks from the packed raster, so the two types take
  // different ways through CountDots. A clip that begins at 3 checks that the planes are moved
  // along with the area.
  for (const int32_t data_type : {QXHR_DATA_RGB, QXHR_DATA_INKS})
    for (const int32_t clip_left : {0, 3}) {
      const std::vector<uint64_t> dots = count(QXHR_SPOOL_VSL3, data_type, clip_left);
      // Without this, two counts of nothing would pass as equal.
      EXPECT_GT(dots[0], 0u);
      EXPECT_EQ(dots, count(QXHR_SPOOL_COMMANDS, data_type, clip_left)) << data_type << " " << clip_left;
    }
}

}  // namespace
}  // namespace qxhr
