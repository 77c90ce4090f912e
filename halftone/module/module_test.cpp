// Whole pages through the exported functions: what is printed, however the host cuts and stores its lines.
#include <gtest/gtest.h>

#include "common/platform.h"
#include "halftone/engine/flat_pages.h"
#include "halftone/module/halftone_host.h"
#include "halftone/module/line_pair.h"

namespace qxhr {
namespace {

TEST(HalftoneModule, FlatColoursComeOutToTheExactDot) {
  for (const FlatPage& flat : kFlatPages) {
    SCOPED_TRACE(std::string(flat.name) + ", bits: " + std::to_string(flat.bits));
    HalftoneHost host(16, 16);
    if (flat.colour.size() == 4) host.UseCmyk();
    host.Set(kParamHalftoneBitsPerColor, flat.bits);
    const InkPage& page = host.Print(Flat(16, 16, flat.colour), {16});
    ASSERT_EQ(page.lines(), 16);
    // Dots of size 1, 2 and 3 are counted apart, with size 1 at index 0, so a page with the right
    // amount of ink in dots of the wrong size fails.
    for (size_t ink = 0; ink < 4; ++ink)
      for (size_t size = 0; size < 3; ++size)
        EXPECT_EQ(static_cast<size_t>(page.Count(ink, static_cast<int32_t>(size) + 1)), flat.dots[ink][size]);
  }
}

// How the host stores a pixel. One byte per pixel stands for separate planes, one behind the
// other. null_channel is the channel that is handed over without data, -1 for none.
struct PixelForm {
  const char* name;
  int32_t bytes_per_pixel;
  int32_t channels;
  int32_t null_channel;
};

// The pixels of a 24-bit image in another form.
std::vector<uint8_t> Convert(const std::vector<uint8_t>& rgb, const PixelForm& form) {
  const size_t pixels = rgb.size() / 3, step = static_cast<size_t>(form.bytes_per_pixel);
  // Three planes need 3 bytes a pixel as well, and with 4 bytes a pixel the fourth stays 0. In an
  // image of two pixels, byte 4 is channel 1 of pixel 1: it goes to 1 * 2 + 1 = 3 in planes and to
  // 1 * 4 + 1 = 5 in 32 bits.
  std::vector<uint8_t> converted(std::max<size_t>(step, 3) * pixels);
  for (size_t i = 0; i < rgb.size(); ++i)
    converted[step == 1 ? i % 3 * pixels + i / 3 : i / 3 * step + i % 3] = rgb[i];
  return converted;
}

TEST(HalftoneModule, NeitherCutsNorPixelFormsChangeADot) {
  struct Scale {
    int32_t resolution;  // printed at 600
    int32_t halftone_type;
    std::vector<std::vector<int32_t>> cuts;
  };
  const Scale scales[] = {
      {600, 3, {{30}, {5, 10, 30}, {1, 2, 3, 30}, {2, 18, 30}}},
      {600, 6, {{30}, {5, 10, 30}, {1, 2, 3, 30}}},
      {300, 3, {{30}, {5, 10, 30}, {1, 2, 3, 30}}},
      {400, 3, {{30}, {2, 18, 30}, {10, 30}}},
      {1200, 3, {{30}, {2, 18, 30}, {6, 30}}},
  };
  const PixelForm forms[] = {{"24 bits", 3, 3, -1},
                             {"24 bits, no object types", 3, 4, 3},
                             {"32 bits", 4, 4, -1},
                             {"planes", 1, 3, -1}};
  for (const int32_t width : {24, 25})
    for (const Scale& scale : scales) {
      const auto rgb = Noise(width, 30, 3);
      InkPage expected;
      for (const PixelForm& form : forms) {
        // One host prints all the cuts of a form, so a page that left a line or a position behind
        // would spoil the next.
        HalftoneHost host(width, 30);
        host.Set(kParamHalftoneType, scale.halftone_type);
        host.image.image_res_x = host.image.image_res_y = scale.resolution;
        host.image.data_ch_num = form.channels;
        host.image.bytes_for_next_pixel = form.bytes_per_pixel;
        host.null_channel = form.null_channel;
        for (const auto& cut : scale.cuts) {
          SCOPED_TRACE(std::string(form.name) + ", width " + std::to_string(width) + ", resolution " +
                       std::to_string(scale.resolution) + ", type " + std::to_string(scale.halftone_type) +
                       ", bands " + std::to_string(cut.size()));
          const InkPage& page = host.Print(Convert(rgb, form), cut);
          // The first form and cut set the page that the others have to equal. It is taken anew
          // for each width and scale, as these may change the dots.
          if (expected.inks.empty()) expected = page;
          EXPECT_EQ(page.lines(), 30 * 600 / scale.resolution);
          EXPECT_TRUE(page == expected);
        }
      }
    }
}

TEST(HalftoneModule, ScaledPixelsLandWhereTheyBelong) {
  constexpr int32_t kSide = 30;
  std::vector<uint8_t> pixels = Noise(kSide, kSide, 1);
  const auto is_black = [&](int32_t x, int32_t y) {
    return pixels[static_cast<size_t>(y * kSide + x)] < 128;
  };
  std::vector<uint8_t> rgb;
  // Pure black and pure white leave no tones between, so a dot shows which pixel it was taken
  // from.
  for (const uint8_t value : pixels) rgb.insert(rgb.end(), 3, value < 128 ? 0 : 255);
  for (const int32_t resolution : {600, 400, 300, 150}) {
    HalftoneHost host(kSide, kSide);
    host.image.image_res_x = host.image.image_res_y = resolution;
    const InkPage& page = host.Print(rgb, {7, kSide});
    int32_t wrong = 0;
    // A dot belongs to the pixel at its scaled position: at 400, column 4 of the page shows pixel
    // 4 * 400 / 600 = 2. Mismatches are summed, so a shift gives one failure for a resolution and
    // not one for each dot.
    for (int32_t y = 0; y < page.lines(); ++y)
      for (int32_t x = 0; x < page.width; ++x)
        wrong += page.At(3, y, x) != is_black(x * resolution / 600, y * resolution / 600);
    EXPECT_EQ(wrong, 0) << resolution;
  }
}

TEST(HalftoneModule, BlackAloneKeepsTheTonesOfGreys) {
  constexpr int32_t kTones = 16, kSide = 16;
  HalftoneHost host(kTones * kSide, kSide, MakeHalftoneSet({.output_type = 0}));
  host.Set(kParamOutputType, 0);
  host.inks = {200};
  host.conversion.p_out_ink_code = host.inks.data();
  host.conversion.out_ink_num = 1;
  for (const int32_t id : {kParamSourceInksetAll, kParamPrintInksetAll}) host.SetList(id, host.inks);
  // Sixteen squares side by side, in steps of 17 from 0 to 255. A row has 256 pixels, which are 16
  // runs of 16, so pixel 256 starts the second row with tone 16 % 16 = 0 again.
  std::vector<uint8_t> ramp;
  for (int32_t i = 0; i < kTones * kSide * kSide; ++i)
    ramp.insert(ramp.end(), 3, static_cast<uint8_t>(i / kSide % kTones * 17));
  const InkPage& page = host.Print(ramp, {kSide});
  // A square has 256 places, and dots get fewer as the grey gets lighter: tone 0 fills all of
  // them, tone 5 expects 256 - 85 = 171, and tone 15 none. One dot either way is allowed.
  for (int32_t tone = 0; tone < kTones; ++tone)
    EXPECT_NEAR(page.Count(0, {tone * kSide, 0, (tone + 1) * kSide, kSide}), 256 - tone * 256 / 15, 1)
        << tone;
}

TEST(HalftoneModule, LinesComeInPairsAndAnOddOneWaits) {
  HalftoneHost host(16, 10);
  const auto black = Flat(16, 10, {0, 0, 0});
  host.OpenPage(16);
  const auto take = [&](int32_t top, int32_t bottom) {
    HTIF_DO_PARAM band = host.Band(black, top, bottom);
    std::vector<int32_t> lines;
    // Collects what each call gave, up to and including the first that gives no line.
    do lines.push_back(host.Halftone(band));
    while (lines.back() > 0);
    return lines;
  };
  uint32_t kept = 0;
  // Five lines make two pairs, and the fifth waits. The next band has five lines too, but together
  // with the waiting one they make three pairs, so the flush finds nothing.
  EXPECT_EQ(take(0, 5), (std::vector<int32_t>{2, 2, 0}));
  EXPECT_EQ(HTIF_GetUnprocessedLineNum(host.handle, &kept), 0u);
  EXPECT_EQ(kept, 1u);
  EXPECT_EQ(take(5, 10), (std::vector<int32_t>{2, 2, 2, 0}));
  EXPECT_EQ(host.Flush(), 0);

  host.OpenPage(16);
  EXPECT_EQ(take(0, 5), (std::vector<int32_t>{2, 2, 0}));
  // No band follows this time, so the flush prints the waiting line by itself.
  EXPECT_EQ(host.Flush(), 1);
  EXPECT_EQ(host.page.lines(), 5);
  EXPECT_EQ(host.page.Count(3), 5 * 16);

  // A line before a gap goes out alone, then the band is taken from its first line on.
  host.OpenPage(16);
  EXPECT_EQ(take(0, 1), (std::vector<int32_t>{0}));
  HTIF_DO_PARAM later = host.Band(black, 6, 10);
  EXPECT_EQ(host.Halftone(later), 1);
  std::vector<uint8_t> rows(2 * 4 * 4);
  HTIF_DO_OUTPUT output{};
  output.outputData = rows.data();
  EXPECT_EQ(HTIF_DoHalftone(host.handle, &later, &output), 0u);
  EXPECT_EQ(output.vPos, 6);
  EXPECT_EQ(output.outputLineNum, 2);
}

TEST(HalftoneModule, OnlyTheClipIsPrinted) {
  const auto black = Flat(60, 4, {0, 0, 0});
  struct Case {
    // `first` and `end` are what is left of the clip after it is cut to the page's 60 columns and
    // to x_offset, where the rows begin. For 7 to 50 with rows from column 10 on, that is 10 to
    // 50; rows that begin at column 70 leave nothing.
    int32_t left, right, x_offset, first, end;  // columns with dots
  };
  for (const Case& c : {Case{10, 50, 0, 10, 50},
                        {-5, 70, 0, 0, 60},
                        {7, 50, 10, 10, 50},
                        {70, 90, 0, 0, 0},
                        {7, 50, 70, 0, 0}})
    for (const int32_t resolution : {600, 300, 400, 1200}) {
      SCOPED_TRACE(std::to_string(c.left) + " to " + std::to_string(c.right) + " at " +
                   std::to_string(resolution));
      HalftoneHost host(60, 4);
      // Only the columns are scaled, so the first call gives two lines at each of the resolutions.
      host.image.image_res_x = resolution;
      host.OpenPage(60 * 600 / resolution);
      HTIF_DO_PARAM band = host.Band(black, 0, 4);
      band.clipRect.left = c.left;
      band.clipRect.right = c.right;
      band.xOffset = c.x_offset;
      EXPECT_EQ(host.Halftone(band), 2);
      const int32_t first = c.first * 600 / resolution, end = c.end * 600 / resolution;
      // The first count shows that the clip is filled, the second that no dot lies outside it. At
      // 400, columns 10 to 50 become dots 15 to 75, so both have to be 2 * 60 = 120.
      EXPECT_EQ(host.page.Count(3, {first, 0, end, 2}), 2 * (end - first));
      EXPECT_EQ(host.page.Count(3), 2 * (end - first));
    }
}

TEST(HalftoneModule, ALineThatWaitsKeepsItsOwnClip) {
  const auto black = Flat(40, 4, {0, 0, 0});
  HalftoneHost host(40, 4);
  host.OpenPage(40);
  HTIF_DO_PARAM wide = host.Band(black, 0, 1), narrow = host.Band(black, 1, 2);
  narrow.clipRect.left = 10;
  narrow.clipRect.right = 20;
  EXPECT_EQ(host.Halftone(wide), 0);
  // The pair is converted over columns 0 to 40, which cover both clips, so the narrow line must
  // hold paper beside its own 10 to 20 and not the host's black pixels.
  EXPECT_EQ(host.Halftone(narrow), 2);
  EXPECT_EQ(host.page.Count(3, {0, 0, 40, 1}), 40);
  EXPECT_EQ(host.page.Count(3, {0, 1, 40, 2}), 10);
}

TEST(LinePair, KeepsALineInTheBuffersOfTheBand) {
  LineFormat format;
  format.width = format.pixel_step = format.host_step = 3;
  format.intent_step = 1;
  format.channel_count = 1;
  format.positions = {0};
  // Two lines of three columns take 2 * 3 * 3 = 18 bytes for colours and 2 * 3 * 1 = 6 for object
  // types. A buffer that is a single byte short has to be refused.
  uint8_t pixels[] = {1, 0, 0, 2, 0, 0, 3, 0, 0}, types[] = {4, 5, 6}, colours[18] = {}, intents[6] = {};
  HTIF_DO_PARAM band{};
  band.inputData[0] = pixels;
  band.inputChNum = 1;
  band.intentData = types;
  band.intentBpl = 3;
  band.yExpand = 1;
  band.clipRect = {0, 0, 3, 1};
  band.inputBuffer = colours;
  band.inputBufferSize = sizeof(colours);
  band.intentBuffer = intents;
  band.intentBufferSize = sizeof(intents) - 1;
  LinePair lines(true);
  lines.StartPage(format, {});
  EXPECT_THROW(lines.Borrow(band), QxhrException);
  band.intentBufferSize = sizeof(intents);
  // Borrow comes after StartPage, whose format gives the sizes, and before Gather, which copies
  // here since one line can't complete the pair. At 3 bytes a pixel, the third pixel lands at byte
  // 6.
  lines.Borrow(band);
  lines.Gather(band, false, nullptr);
  EXPECT_EQ(lines.kept(), 1);
  EXPECT_EQ(lines.Call().input_buffer[0], colours);
  EXPECT_EQ(colours[6], 3);
  EXPECT_EQ(lines.Call().intent_data[0], intents);
  EXPECT_EQ(intents[2], 6);
}

// Three dots for two pixels.
LineFormat FourColumnsForSixDots() {
  LineFormat format;
  format.width = 4;
  // The six dots read the pixels 0, 0, 1, 2, 2 and 3.
  format.ratio = 150;
  format.intent_step = format.channel_count = 1;
  format.positions = {0};
  return format;
}

// The second dot has the colour of the first pixel, which lies before the clip. An image of object types may
// have no memory there.
TEST(LinePair, ReadsObjectTypesOfTheClipAlone) {
  uint8_t colours[] = {1, 2, 3, 4}, types[] = {5, 6, 7, 8};
  // Dot 1 falls to pixel 0, left of a clip that begins at column 1, and the colours do read it
  // there. Types in a plane of their own take pixel 1 instead, which is 6, but the same plane as
  // the colours gives 1 for both.
  for (uint8_t* plane : {types, colours}) {  // the second time they are a channel of the picture
    HTIF_DO_PARAM band{};
    band.inputData[0] = colours;
    band.inputChNum = 1;
    band.intentData = plane;
    band.intentBpl = 4;
    // Outside layers this is in percent, so 100 keeps the lines as they are; in layers it would be
    // a factor.
    band.yExpand = 100;
    band.clipRect = {1, 0, 4, 1};
    LinePair lines;
    lines.StartPage(FourColumnsForSixDots(), {});
    lines.Gather(band, false, nullptr);
    EXPECT_EQ(lines.Call().input_buffer[0][1], 1);
    EXPECT_EQ(lines.Call().intent_data[0][1], plane == types ? 6 : 1);
  }
}

// In layers nothing at all is before the span, and the second dot looks for its mark there.
TEST(LinePair, TakesOverTheSpanAlone) {
  struct Case {
    QxhrRect span;
    std::vector<uint8_t> colours, types, marks;  // by dot; by column
  };
  // Columns 1 to 3 are dots 1 to 4. Dot 1 would fall to column 0, before the span, so it takes
  // column 1 as dot 2 does, and dot 3 takes column 2: 2, 2, 3 with paper around them. The mark
  // before the span, 9, is overwritten with its neighbour 10. The second span is empty, so its
  // marks stay as they were.
  for (const Case& c : {Case{{1, 0, 3, 2}, {0, 2, 2, 3, 0, 0}, {0, 6, 6, 7, 0, 0}, {10, 10, 11, 12}},
                        Case{{4, 0, 4, 2}, {0, 0, 0, 0, 0, 0}, {0, 0, 0, 0, 0, 0}, {9, 10, 11, 12}}}) {
    SCOPED_TRACE(c.span.left);
    uint8_t colours[] = {1, 2, 3, 4}, types[] = {5, 6, 7, 8}, marks[] = {9, 10, 11, 12};
    // Two lines of colours and two of types, at six dots each, are 24 bytes. The byte behind them
    // is left out of the size that the band gives and has to keep its 77.
    std::vector<uint8_t> copies(2 * 2 * 6 + 1, 77);
    HTIF_DO_PARAM band{};
    band.inputChNum = band.yExpand = 1;
    band.clipRect = c.span;
    band.inputBuffer = copies.data();
    band.inputBufferSize = static_cast<int32_t>(copies.size()) - 1;
    band.keptLines = 2;
    for (const size_t line : {0, 1}) {
      band.inputLines[line] = colours;
      band.intentLines[line] = types;
      band.cccLines[line] = marks;
    }
    LinePair lines(true);
    lines.StartPage(FourColumnsForSixDots(), {{MarkPlane{.pixel_step = 1}}});
    lines.TakeOver(band);
    for (const size_t line : {0, 1}) {
      EXPECT_TRUE(std::ranges::equal(std::span(lines.Call().input_buffer[line], 6), c.colours));
      EXPECT_TRUE(std::ranges::equal(std::span(lines.Call().intent_data[line], 6), c.types));
    }
    EXPECT_TRUE(std::ranges::equal(marks, c.marks));
    EXPECT_EQ(copies.back(), 77);
  }
}

TEST(HalftoneModule, ObjectTypesChooseFixedInks) {
  HalftoneHost host(16, 2);
  host.image.data_ch_num = host.image.bytes_for_next_pixel = 4;
  // Four inks, one byte each, two entries: ink 0 alone, ink 1 alone.
  host.SetBytes(kParamSpotColorTable, {4, 1, 2, 0, 255, 0, 0, 0, 0, 255, 0, 0});
  std::vector<uint8_t> pixels = Flat(16, 2, {0, 0, 0, 0});
  // Eight pixels have 0xFF in the fourth byte, and three of these have a 1 in the third, which
  // chooses the second entry. So ink 1 gets 3 dots, ink 0 the other 5, and the 24 remaining black
  // pixels go to ink 3.
  for (size_t i = 0; i < 8; ++i) pixels[4 * i + 3] = 0xFF;  // the last colour byte chooses the entry
  for (size_t i = 0; i < 3; ++i) pixels[4 * i + 2] = 1;
  const InkPage& page = host.Print(pixels, {1, 2});
  EXPECT_EQ(page.Count(0), 5);
  EXPECT_EQ(page.Count(1), 3);
  EXPECT_EQ(page.Count(3), 24);
}

TEST(HalftoneModule, InkPlanesPrintAsTheyAre) {
  HalftoneHost host(16, 16);
  host.UseInkPlanes();
  host.image.bytes_for_next_pixel = 1;
  std::vector<uint8_t> planes;
  // Each plane is 16 * 16 = 256 bytes of one amount; 129 gives 130 dots and 61 gives 62. The plane
  // of 255 is the one withheld, so any dot of ink 1 would show that it had been read.
  for (const uint8_t amount : {129, 255, 0, 61}) planes.insert(planes.end(), 256, amount);
  host.null_channel = 1;
  const InkPage& page = host.Print(planes, {5, 16});
  EXPECT_EQ(page.Count(0), 130);
  EXPECT_EQ(page.Count(1), 0);  // the host gave no plane
  EXPECT_EQ(page.Count(3), 62);
}

TEST(HalftoneModule, ThreadsWithObjectsOfTheirOwnMakeOnePage) {
  // A share is an even number of lines and begins on an even line, so its pairs fall as they do on
  // the whole page and no thread ends with a line that waits.
  constexpr int32_t kThreads = 8, kShare = 8;
  const auto pixels = Noise(100, kThreads * kShare, 3);
  HalftoneHost whole(100, kThreads * kShare);
  const InkPage& expected = whole.Print(pixels, {kThreads * kShare});
  std::vector<std::unique_ptr<HalftoneHost>> hosts;
  for (int32_t t = 0; t < kThreads; ++t) {
    hosts.push_back(std::make_unique<HalftoneHost>(100, kThreads * kShare));
    hosts[t]->OpenPage(100);
  }
  EXPECT_EQ(Workers().Run(kThreads,
                          [&](int t) -> Result {
                            HalftoneHost& host = *hosts[t];
                            HTIF_DO_PARAM band = host.Band(pixels, t * kShare, (t + 1) * kShare);
                            host.first_line = t * kShare;
                            while (host.Halftone(band) > 0) {
                            }
                            return host.result;
                          }),
            0u);
  for (int32_t t = 0; t < kThreads; ++t)
    for (size_t ink = 0; ink < 4; ++ink) {
      // A thread's page begins with its own first line, so it is compared with the whole page from
      // line t * 8 on: for thread 2 that is 16 lines of 100 columns, entry 1600.
      const auto first = expected.inks[ink].begin() + t * kShare * 100;
      EXPECT_TRUE(std::equal(first, first + kShare * 100, hosts[t]->page.inks[ink].begin())) << t;
    }
}

TEST(HalftoneModule, InkAmountsComeInTheOrderOfThePlanes) {
  const auto pixels = Flat(6, 3, {0, 129, 0, 61});
  for (const auto use : {&HalftoneHost::UseCmyk, &HalftoneHost::UseInkPlanes}) {
    HalftoneHost host(6, 3);
    (host.*use)();
    host.inks = {203, 201};  // the conversion makes two of the inks
    host.conversion.p_out_ink_code = host.inks.data();
    host.conversion.out_ink_num = 2;
    // The amounts come in the order of this list, less the inks that the conversion doesn't make:
    // 200 drops out, the double counts once, and 201 precedes 203 though the conversion names them
    // the other way round.
    host.SetList(kParamHalftoneInInksetAll, {200, 201, 201, 203});  // a double is no ink more
    host.init.ht_mode = kHtModeConversionInks;
    host.OpenPage(6);
    HTIF_DO_PARAM band = host.Band(pixels, 0, 3);
    EXPECT_EQ(host.Take(HTIF_DoConvertColor, &band), 2);
    EXPECT_EQ(host.Take(HTIF_DoConvertColor, &band), 1);  // a last line does not wait
    EXPECT_EQ(host.Take(HTIF_DoConvertColor, &band), 0);
    EXPECT_EQ(host.codes, (std::vector<int32_t>{201, 203}));
    EXPECT_EQ(host.page.inks[0], std::vector<uint8_t>(18, 129));
    EXPECT_EQ(host.page.inks[1], std::vector<uint8_t>(18, 61));
  }
}

TEST(HalftoneModule, InkPlanesAreConvertedWhereTheEngineTakesColours) {
  HalftoneHost host(6, 2);
  host.UseInkPlanes();
  host.Set(kParamInputTypeInks, kInputRgb);
  host.conversion.color_reproduction = 1;
  host.init.ht_mode = kHtModeConversionInks;
  host.OpenPage(6);
  const auto black = Flat(6, 2, {0, 0, 0, 255});
  HTIF_DO_PARAM band = host.Band(black, 0, 2);
  EXPECT_EQ(host.Take(HTIF_DoConvertColor, &band), 2);
  // Full black in the fourth plane has to come back as 255 in all 6 * 2 pixels, although the input
  // type for inks is set to RGB.
  EXPECT_EQ(host.page.inks[3], std::vector<uint8_t>(12, 255));
}

TEST(HalftoneModule, InkValuesLowerTheirInkAlone) {
  struct Case {
    const char* name;
    void (*prepare)(HalftoneHost& host);
    // Left alone, the two amounts give 130 and 62 dots. A value of 512 out of 1024, or 50 percent,
    // halves these to 65 and 31.
    int32_t dots[2];  // of 256, first and last ink
  };
  const Case cases[] = {
      {"half",
       [](HalftoneHost& host) {
         host.SetList(kParamInkValues, {512, 1024, 1024, 1024});
       },
       {65, 62}},
      {"the conversion's own",
       [](HalftoneHost& host) {
         // Static, because the host's conversion keeps pointers to both, and the page is printed
         // after this function has returned.
         static int32_t values[] = {512, 1024, 1024, 1024};
         static QXHR_CUSTOM_PARAM custom = {619, 4, values};
         host.conversion.custom_param_num = 1;
         host.conversion.p_custom_param = &custom;
       },
       {65, 62}},
      {"percent",
       [](HalftoneHost& host) {
         host.SetList(kParamInkAdjustPercents, {50, 100, 100, 100});
       },
       {65, 62}},
      {"percent, with a value for the first ink alone",
       [](HalftoneHost& host) {
         // Values and percentages combine: 1024 leaves the first ink whole, and then 50 percent
         // halves it. The last ink has no value in this list but is halved all the same.
         host.SetList(kParamInkValues, {1024});
         host.SetList(kParamInkAdjustPercents, {50, 50, 50, 50});
       },
       {65, 31}},
      {"percent, without the second ink",
       [](HalftoneHost& host) {
         host.SetList(kParamPrintInksetAll, {200, -1, 202, 203});
         host.SetList(kParamHalftoneOutInksetAll, {200, 201, 202, 203});
         host.SetList(kParamInkValues, {1024, 1024, 1024});
         host.SetList(kParamInkAdjustPercents, {50, 50, 50, 50});
       },
       {65, 31}},
      {"sets in different orders",
       [](HalftoneHost& host) {
         host.SetList(kParamHalftoneOutInksetAll, {200, 201, 202, 203});
         host.SetList(kParamPrintInksetAll, {203, 202, 201, 200});
         // Values follow the order of the printer's set, so 0 belongs to ink 203 and 512 to ink
         // 200.
         host.SetList(kParamInkValues, {0, 1024, 1024, 512});
       },
       {65, 0}},
      {"an ink that the printer lacks",
       [](HalftoneHost& host) {
         host.SetList(kParamPrintInksetAll, {200, -1, 202, 203});
         host.SetList(kParamHalftoneOutInksetAll, {200, 201, 202, 203});
         // The -1 in the printer's set uses up no value, so the third one, 0, belongs to ink 203
         // and removes its dots.
         host.SetList(kParamInkValues, {1024, 1024, 0});
       },
       {130, 0}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    HalftoneHost host(16, 16);
    host.UseCmyk();
    c.prepare(host);
    const InkPage& page = host.Print(Flat(16, 16, {129, 0, 0, 61}), {16});
    EXPECT_EQ(page.Count(0), c.dots[0]);
    EXPECT_EQ(page.Count(3), c.dots[1]);
  }
}

}  // namespace
}  // namespace qxhr
