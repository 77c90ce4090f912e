// Pages in layers through the exported functions, and what the core's record holds on the way.
#include <gtest/gtest.h>

#include "halftone/module/layered_host.h"

namespace qxhr {
namespace {

// The same noise goes through a conversion and one layer, cut into bands, and through a plain
// object as a single band. The last of the 21 lines has no partner and must still be printed.
TEST(StackedModule, OneLayerPrintsWhatAPageWithoutLayersPrints) {
  struct Case {
    const char* name;
    void (*prepare)(HalftoneHost& host);
    int32_t resolution = 600;
  };
  const auto object_types = [](HalftoneHost& h) { h.image.data_ch_num = h.image.bytes_for_next_pixel = 4; };
  const auto inks = [](HalftoneHost& h) { h.UseInkPlanes(); };
  const Case cases[] = {
      {"24 bits", [](HalftoneHost&) {}},
      {"object types", object_types},
      {"CMYK, two bits",
       [](HalftoneHost& h) {
         h.UseCmyk();
         h.Set(kParamHalftoneBitsPerColor, 2);
       }},
      {"error diffusion", [](HalftoneHost& h) { h.Set(kParamHalftoneType, 6); }},
      {"inks", inks},
      {"inks, doubled", inks, 300},
      {"inks, resampled", inks, 400},
  };
  for (const Case& c : cases)
    for (const auto& cut : std::vector<std::vector<int32_t>>{{21}, {5, 10, 21}, {1, 2, 3, 4, 21}}) {
      SCOPED_TRACE(c.name);
      HalftoneHost host(25, 21);
      host.image.image_res_x = c.resolution;
      c.prepare(host);
      const auto pixels = Noise(25, 21, host.image.bytes_for_next_pixel);
      LayeredHost layered(host, 1);
      layered.Print(pixels, cut);
      host.Print(pixels, {21});
      EXPECT_TRUE(layered.layers[0].page == host.page);
    }
}

// The conversion has inks 203 and 201 only, in that order, yet the amounts must stand by plane: 4
// inks of 2 lines of 3 columns. The second plane's bytes land at 6 to 11, the fourth's at 18 to
// 23, and the others stay 0.
TEST(StackedModule, AmountsStandInTheOrderOfThePlanes) {
  HalftoneHost host(3, 3);
  host.UseInkPlanes();
  host.inks = {203, 201};  // of the conversion, in its order
  host.conversion.out_ink_num = 2;
  // Pixel 7, the middle of the last line, has channel 4 instead of 5, which is why the second pair
  // has 0 between 6 and 8 and between 16 and 18.
  host.AddChannel({5, 5, 5, 5, 5, 5, 5, 4, 5}, 5);  // one pixel belongs to another conversion
  host.SetSwitches({{host.AddSwitches(std::vector<uint8_t>(9)), 0, 201, 1}});  // for dots alone
  LayeredHost layered(host, 1);
  ASSERT_EQ(layered.OpenPage(), 0u);
  std::vector<uint8_t> pixels;
  for (uint8_t i = 0; i < 9; ++i) pixels.insert(pixels.end(), {100, i, 200, static_cast<uint8_t>(10 + i)});
  int32_t pairs = 0;
  const auto take = [&](HTIF_DO_PARAM& pair) {
    const std::vector<uint8_t> expected[] = {
        {0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 0, 0, 0, 0, 0, 0, 10, 11, 12, 13, 14, 15},
        {0, 0, 0, 0, 0, 0, 6, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 16, 0, 18, 0, 0, 0}};
    EXPECT_EQ(layered.amounts, expected[pairs]);
    EXPECT_EQ(pair.keptLines, 2 - pairs);
    EXPECT_EQ(pair.clipRect.top, 2 * pairs);
    EXPECT_EQ(pair.intentLines[0], nullptr);
    ++pairs;
  };
  HTIF_DO_PARAM band = host.Band(pixels, 0, 3);
  EXPECT_EQ(layered.ForEachPair(band, false, take), 0u);
  EXPECT_EQ(pairs, 1);  // the last line waits
  EXPECT_EQ(layered.ForEachPair(band, true, take), 0u);
  EXPECT_EQ(pairs, 2);
}

// Two bands of one line each make up one pair, but their clips differ: the first covers all 40
// columns, the second 10 to 19. Each line must be printed within the clip it came with.
TEST(StackedModule, ALineThatWaitsKeepsItsOwnClip) {
  const auto black = Flat(40, 4, {0, 0, 0});
  HalftoneHost host(40, 4);
  LayeredHost layered(host, 2);
  ASSERT_EQ(layered.OpenPage(), 0u);
  HTIF_DO_PARAM wide = host.Band(black, 0, 1), narrow = host.Band(black, 1, 2);
  narrow.clipRect.left = 10;
  narrow.clipRect.right = 20;
  layered.Halftone(wide);
  layered.Halftone(narrow);
  for (const auto& layer : layered.layers) {
    EXPECT_EQ(layer.page.Count(3, {0, 0, 40, 1}), 40);
    EXPECT_EQ(layer.page.Count(3, {0, 1, 40, 2}), 10);
    EXPECT_EQ(layer.page.Count(3, {10, 1, 20, 2}), 10);
  }
}

// The whole page is the same grey, but only columns 0 to 31 belong to the channel. Error carried
// from column 31 to its right-hand neighbours must not set dots there.
TEST(StackedModule, ChannelsHoldBackWhatErrorDiffusionCarriesOver) {
  HalftoneHost host(64, 32);
  host.Set(kParamHalftoneType, 6);
  std::vector<uint8_t> left_half(64 * 32);
  for (size_t i = 0; i < left_half.size(); ++i) left_half[i] = i % 64 < 32;
  host.AddChannel(left_half, 1);
  LayeredHost layered(host, 2);
  layered.Print(Flat(64, 32, {90, 90, 90}), {32});
  for (const auto& layer : layered.layers)
    for (size_t ink = 0; ink < 4; ++ink) {
      EXPECT_GT(layer.page.Count(ink, {0, 0, 32, 32}), 200);
      EXPECT_EQ(layer.page.Count(ink, {32, 0, 64, 32}), 0);
    }
}

// It may leave pairs out: its lines stay where they belong.
TEST(StackedModule, AHalftoningObjectTakesTheLinesOfAConversion) {
  const auto pixels = Noise(25, 4, 3);
  HalftoneHost host(25, 4);
  LayeredHost layered(host, 1);
  ASSERT_EQ(layered.OpenPage(), 0u);
  host.init.stacked_mode = host.init.halftone_engine_enable = 1;
  host.OpenPage(25);
  host.first_line = 2;
  const auto take = [&](HTIF_DO_PARAM& pair) {
    HTIF_DO_PARAM same = layered.lines;
    same.clipRect = pair.clipRect;
    if (pair.clipRect.top == 0) return;
    EXPECT_EQ(host.Halftone(same), 2);
  };
  EXPECT_EQ(layered.ForEachPair(host.Band(pixels, 0, 4), false, take), 0u);
  HalftoneHost plain(25, 4);
  const InkPage& page = plain.Print(pixels, {4});
  for (size_t ink = 0; ink < 4; ++ink)
    EXPECT_TRUE(
        std::equal(host.page.inks[ink].begin(), host.page.inks[ink].end(), page.inks[ink].begin() + 50));
}

// Each case spoils one field of a fresh record, and the conversion must refuse it with the same
// code and message.
TEST(StackedModule, BadRecordsAreRefused) {
  struct Case {
    const char* name;
    void (*spoil)(HTIF_DO_PARAM& band);
  };
  const Case cases[] = {
      {"three kept lines", [](HTIF_DO_PARAM& b) { b.keptLines = 3; }},
      {"minus one kept line", [](HTIF_DO_PARAM& b) { b.keptLines = -1; }},
      {"no expansion", [](HTIF_DO_PARAM& b) { b.yExpand = 0; }},
      {"no input buffer", [](HTIF_DO_PARAM& b) { b.inputBuffer = nullptr; }},
      {"short input buffer", [](HTIF_DO_PARAM& b) { b.inputBufferSize /= 2; }},
      {"short buffer for object types", [](HTIF_DO_PARAM& b) { --b.intentBufferSize; }},
      {"short buffer for channels", [](HTIF_DO_PARAM& b) { --b.cccBufferSize; }},
  };
  HalftoneHost host(16, 2);
  // With object types and a channel the page needs all three work buffers, and a single byte too
  // few in the last two must be noticed.
  host.image.data_ch_num = host.image.bytes_for_next_pixel = 4;
  host.AddChannel(std::vector<uint8_t>(32), 0);
  host.TurnLogOn(0);
  LayeredHost layered(host, 1);
  ASSERT_EQ(layered.OpenPage(), 0u);
  const auto black = Flat(16, 2, {0, 0, 0, 0});
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // Emptied each time, or the message of the case before would pass for this one's.
    host.log.last_error[0] = 0;
    HTIF_DO_PARAM band = layered.Lines(host.Band(black, 0, 2));
    c.spoil(band);
    std::vector<uint8_t> rows(layered.amounts.size());
    HTIF_DO_OUTPUT output{};
    output.outputData = rows.data();
    EXPECT_EQ(HTIF_DoConvertColor(layered.conversion, &band, &output), QXHR_ERR_PARAM);
    EXPECT_STREQ(host.log.last_error, "HT: halftone parameter error");
  }
}

// stacked_mode is set but halftone_engine_enable is not, so the object has no engine. Both calls
// then report 0 lines, and result 0 shows that this is no error.
TEST(StackedModule, WithoutAnEngineBandsArePassedOver) {
  HalftoneHost host(16, 2);
  host.init.stacked_mode = 1;
  host.OpenPage(16);
  const auto black = Flat(16, 2, {0, 0, 0});
  HTIF_DO_PARAM band = host.Band(black, 0, 2);
  EXPECT_EQ(host.Halftone(band), 0);
  EXPECT_EQ(host.Take(HTIF_DoConvertColor, &band), 0);
  EXPECT_EQ(host.result, 0u);
}

// ---- Ink limits and layers

void MakeBlackOfTheOthers(HalftoneHost& host) {
  host.SetList(kParamSourceInksetColor, {200, 201, 202});
  host.Set(kParamInkLimitPercent, 250);
  host.SetList(kParamLayerInks, {203});
  host.SetList(kParamLayerTypes, {1});
  host.Set(kParamLayer1Percent, 10);
  host.Set(kParamLayer1Level, 0);
  host.Set(kParamInkLimitPeak, 9999);  // of the page before
}

// Three colours of 255 add up to 765 and the limit is 250 percent of 256 = 640, so each becomes
// 255 * 640 / 765 = 213. Black is a tenth of 3 * 213 = 639, rounded to 64, and the peak is 1000 *
// 639 / 256 = 2496, without black. At 128 the sum of 384 is below the limit: black 38, peak 1500.
TEST(InkLayers, PagesOfSingleInksPrintWhatTheLimitLeaves) {
  struct Case {
    uint8_t colours, limited, black;
    int32_t peak;
  };
  for (const Case& c : {Case{255, 213, 64, 2496}, {128, 128, 38, 1500}, {0, 0, 0, 0}})
    for (const int32_t pixel_step : {4, 1})
      for (const int32_t layers : {0, 2}) {
        SCOPED_TRACE(std::to_string(c.colours) + ", step " + std::to_string(pixel_step) + ", layers " +
                     std::to_string(layers));
        HalftoneHost plain(32, 5), host(32, 5);
        plain.UseInkPlanes();
        const InkPage& expected = plain.Print(Flat(32, 5, {c.limited, c.limited, c.limited, c.black}), {5});
        host.UseInkPlanes();
        MakeBlackOfTheOthers(host);
        host.null_channel = 3;  // the host has no black at all
        host.image.bytes_for_next_pixel = pixel_step;
        // A step of 1 means planes of 32 * 5 = 160 bytes one after the other, a step of 4
        // interleaved pixels. The 77 in black must leave no trace.
        const auto pixels = pixel_step == 1 ? std::vector<uint8_t>(4 * 160, c.colours)
                                            : Flat(32, 5, {c.colours, c.colours, c.colours, 77});
        if (layers == 0) {
          EXPECT_TRUE(host.Print(pixels, {2, 3, 5}) == expected);
        } else {
          LayeredHost layered(host, layers);
          layered.Print(pixels, {2, 3, 5});
          for (const auto& layer : layered.layers) EXPECT_TRUE(layer.page == expected);
        }
        EXPECT_EQ(host.params().Int(kParamInkLimitPeak), c.peak);
      }
}

// The fourth ink is half the sum of the three before it: (128 + 64 + 0) / 2 = 96. In the second
// case 129 and 61 are odd, so halving each and rounding up would give 65 + 31 = 96 instead of 190
// / 2 = 95. The pixel's own 7 is replaced, not added to.
TEST(InkLayers, OneInkIsMadeOfTheOthersAfterAConversion) {
  struct Case {
    void (HalftoneHost::*use)();
    std::vector<uint8_t> pixel;
    uint8_t made;
  };
  for (const Case& c : {Case{&HalftoneHost::UseInkPlanes, {128, 64, 0, 7}, 96},
                        {&HalftoneHost::UseCmyk, {129, 61, 0, 7}, 95}}) {
    HalftoneHost host(4, 2);
    host.inks = {200, 201, 202, 239};
    for (const int32_t set : {kParamSourceInksetAll, kParamPrintInksetAll}) host.SetList(set, host.inks);
    (host.*c.use)();
    host.SetList(kParamLayerInkCodes, {200, 201, 202});
    host.SetList(kParamLayerInks, {239});
    host.SetList(kParamLayerTypes, {6});
    host.Set(kParamLayer6Percent, 50);
    host.Set(kParamLayer6Level, 0);
    LayeredHost layered(host, 1);
    ASSERT_EQ(layered.OpenPage(), 0u);
    const auto pixels = Flat(4, 2, c.pixel);
    EXPECT_EQ(layered.ForEachPair(host.Band(pixels, 0, 2), false, [](HTIF_DO_PARAM&) {}), 0u);
    EXPECT_EQ(std::vector<uint8_t>(layered.amounts.end() - 8, layered.amounts.end()),
              std::vector<uint8_t>(8, c.made));
  }
}

// Planes, printer inks and rows of this set stand in three orders.
TEST(InkLayers, EveryPlaneHasTheDutyOfItsInk) {
  DotModelSpec dots = OneDotSize();
  dots.ink_codes = {1, 2, 3, 0, 8, 7};
  ResourceMap resources = MakeHalftoneSet();
  resources[kOneDotSize] = MakeDotModels(dots);
  resources[kPhases] = MakePhases(std::vector<std::array<uint8_t, 6>>(6, {0, 1, 0, 0, 1, 0}));
  HalftoneHost host(4, 2, resources);
  host.inks = {201, 208, 202, 207, 203, 200};  // as the engine's planes
  host.UseInkPlanes();
  host.conversion.p_out_ink_code = host.inks.data();
  host.conversion.out_ink_num = 6;
  host.image.p_data_ch_code = host.channels.data();
  host.image.data_ch_num = host.image.bytes_for_next_pixel = 6;
  host.Set(kParamOutputType, 43);
  host.Set(kParamInputTypeInks, 106);
  host.SetList(kParamHalftoneInInksetAll, host.inks);
  host.SetList(kParamHalftoneOutInksetAll, {201, 202, 203, 200, 208, 207});
  host.SetList(kParamSourceInksetAll, host.inks);
  host.SetList(kParamPrintInksetAll, {200, 201, 202, 203, 207, 208});
  // These follow kParamPrintInksetAll: 64 belongs to ink 200, 128 to 201 and 2048 to 208.
  host.SetList(kParamInkValues, {64, 128, 256, 512, 1024, 2048});
  host.SetList(kParamSourceInksetColor, host.inks);
  host.Set(kParamInkLimitPercent, 1000);
  host.Set(kParamInkLimitPeak, 0);
  for (size_t ink = 0; ink < 6; ++ink) {
    std::vector<uint8_t> pixel(6);
    pixel[ink] = 64;  // a quarter
    host.Print(Flat(4, 2, pixel), {2});
    // The same values in the order of host.inks. Ink 208 is plane 1 and must give 1000 * 2048 /
    // 4096 = 500; the next, 202, gives 62, so the peak of one page must not last into the next.
    const int32_t quarter_of_duty[] = {128, 2048, 256, 1024, 512, 64};
    EXPECT_EQ(host.params().Int(kParamInkLimitPeak), 1000 * quarter_of_duty[ink] / 4096) << host.inks[ink];
  }
}

}  // namespace
}  // namespace qxhr
