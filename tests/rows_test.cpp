// Hosts that take the page's rows themselves (spool types 6 and 7), and pages whose edges are softened first.
#include <gtest/gtest.h>

#include <array>
#include <filesystem>
#include <optional>

#include "common/file_io.h"
#include "qxhr/logger.h"
#include "qxhr/params.h"
#include "tests/sample_host.h"

namespace qxhr {
namespace {

const SampleMode kDiffusion{SampleMode::kDiffusion, 1, 0};

void SetParam(SampleHost& host, int32_t id, int32_t value) {
  host.Must(QXHR_PrvSetValue(host.instance, id, &value, 1));
}
// The value starts at -1, so a call that reports success without filling it in doesn't pass for a
// 0 or 1.
int32_t GetParam(SampleHost& host, int32_t id) {
  int32_t value = -1, count = 1;
  host.Must(QXHR_PrvGetValue(host.instance, id, &value, &count));
  return value;
}

// Lists of inks, an output group each.
using Groups = std::vector<std::vector<int32_t>>;
// The groups are taken by value because the records point into their lists, which have to live
// until the call returns. All groups share the one conversion 0. An empty list makes a page
// without output groups.
void StartPage(SampleHost& host, const Image& image, Groups groups) {
  int32_t rgb = QXHR_CH_RGB, all = QXHR_INKS_ALL, conversion = 0;
  std::vector<OUTGROUP> records;
  for (std::vector<int32_t>& inks : groups)
    records.push_back({static_cast<int32_t>(inks.size()), inks.data(), 1, &conversion});
  BASE_INFO base{1, 0, 0, static_cast<int32_t>(records.size()), records.data(), 0, nullptr};
  IMAGE_INFO info{image.dpi, image.dpi, image.width, image.height, QXHR_DATA_RGB, 1, &rgb, 3};
  CONV_INFO inks{0, 1, &all, kSampleFromRgb, 0, nullptr};
  host.Must(QXHR_StartPage(host.instance, &base, 1, &info, 1, &inks));
}

TEST(Rows, AreAllThereHoweverThePageComes) {
  Image image(64, 20, 3, [](int x, int y, int) { return x >= 16 && x < 48 && y >= 2 && y < 6 ? 0 : 255; });
  const std::vector<uint8_t> blank(8), stroke = {0, 0, 255, 255, 255, 255, 0, 0};
  std::vector<uint8_t> expected;
  // The rows come line by line, with all four inks of a line before the next line. Black is the
  // first of them, so only ink 0 has the stroke. In all that makes 20 * 4 * 8 = 640 bytes.
  for (int y = 0; y < 20; ++y)
    for (int ink = 0; ink < 4; ++ink) {
      const auto& row = ink == 0 && y >= 2 && y < 6 ? stroke : blank;
      expected.insert(expected.end(), row.begin(), row.end());
    }

  struct Case {
    const char* name;
    int32_t top, bottom;  // of the only band
    int32_t banner;
    Groups groups{};
  };
  // The same 640 bytes are expected in each case. With a band from 2 to 8 the other lines are
  // never sent, yet their rows must come. The order of the inks stays the same even where black is
  // in the second group.
  for (const Case& c :
       {Case{"in one band", 0, 20, 0}, Case{"blank lines left out", 2, 8, 0},
        Case{"on paper that goes on", 2, 8, 1},
        Case{"in two groups", 0, 20, 0, {{kSampleCyan, kSampleMagenta, kSampleYellow}, {kSampleBlack}}}}) {
    SCOPED_TRACE(c.name);
    SampleHost host({.mode = kDiffusion, .threads = 2, .spool_type = QXHR_SPOOL_DIRECT_7});
    host.Set(SampleHost::kBannerMode, c.banner);
    host.Must(QXHR_StartJob(host.instance));
    for (const bool is_first : {true, false}) {
      // Emptied for each page, which also drops the bytes of the job's start, so that the offsets
      // below count from the page's own beginning.
      host.commands.clear();
      StartPage(host, image, c.groups);
      // The same for all cases and both pages: the 640 bytes of the rows and 72 more.
      EXPECT_EQ(GetParam(host, kParamPageDataSize), 712);
      host.Must(host.Band(image, c.top, c.bottom));
      host.Must(QXHR_EndPage(host.instance, 1));
      constexpr size_t kStartPage = 18, kEjectPage = 1;  // bytes of the commands around the rows
      std::span<const uint8_t> rows = host.commands;
      // A sheet has 18 bytes before the rows and 1 behind them. On paper that goes on only the
      // first page has the 18, and neither has the 1, so the second page is nothing but rows.
      if (is_first || !c.banner) rows = rows.subspan(kStartPage);
      if (!c.banner) rows = rows.first(rows.size() - kEjectPage);
      EXPECT_TRUE(std::ranges::equal(rows, expected)) << (is_first ? "first page" : "second page");
    }
  }
}

// 5 lines at 400 dpi make 7 1/2 rows. The host counts rows, so it gets as many as it was told.
TEST(Rows, AreAsManyAsThePageStartSays) {
  Image black(33, 5, 3, [](int, int, int) { return 0; });
  black.dpi = 400;
  SampleHost rows({.mode = kDiffusion, .spool_type = QXHR_SPOOL_DIRECT_7});
  // The half row is dropped for type 7 but kept for type 6, which gives 8 rows.
  EXPECT_EQ(rows.Print(black).height(), 7);
  // 7 rows of 4 inks with 8 bytes each are 224 bytes, and 72 more as on the page above; an eighth
  // row would make it 328.
  EXPECT_EQ(GetParam(rows, kParamPageDataSize), 296);
  SampleHost records({.mode = kDiffusion, .spool_type = QXHR_SPOOL_DIRECT_6});
  EXPECT_EQ(records.Print(black).height(), 8);
}

// Each layer of a black page has half of its dots, never where the other one has them.
TEST(Rows, PutTheLayersOfAPageTogether) {
  Image black(64, 35, 3, [](int, int, int) { return 0; });
  // This host gets the halftoned rows of the first layer by themselves, as the measure for the
  // even lines below.
  SampleHost first_layer({.mode = kTwoLayers, .threads = 2, .spool_type = QXHR_SPOOL_HALFTONE});
  first_layer.Print(black, {16});
  SampleHost host({.mode = kTwoLayers, .threads = 2, .spool_type = QXHR_SPOOL_DIRECT_6});
  SetParam(host, kParamOutputResX, 600);
  // Twice the resolution down the page gives each of the 35 lines two rows, one for each layer,
  // hence a height of 70.
  SetParam(host, kParamOutputResY, 1200);
  const PrintedPage page = host.Print(black, {16});
  EXPECT_EQ(page.height(), 70);
  for (int32_t y = 0; y < 35; ++y) {
    ASSERT_EQ(page.Line('K', 2 * y, 8), first_layer.rows[kSampleBlack].at(static_cast<size_t>(y))) << y;
    // A sum of 1 means that exactly one of the two rows has the dot: none is missing and none is
    // printed twice.
    for (int32_t x = 0; x < 64; ++x) ASSERT_EQ(page.Dot('K', x, 2 * y) + page.Dot('K', x, 2 * y + 1), 1) << x;
  }
}

// Fields of pure colours, which become the same inks in every pixel.
Image Drawing(int32_t scale) {
  // A chequered pattern of fields 7 wide and 9 high, every other one white. The coloured ones are
  // red for x below 14, then green to 27, blue to 41 and black from there. At scale 2 the pixel
  // (20, 0) becomes (10, 0), which is red: 255, 0, 0.
  return Image(60 * scale, 71 * scale, 3, [=](int x, int y, int i) {
    x /= scale, y /= scale;
    return x / 7 % 2 == y / 9 % 2 || x / 14 == i ? 255 : 0;
  });
}

TEST(SoftEdges, AreAsWideInAnyResolution) {
  SampleHost host({.mode = kSoftEdges, .spool_type = QXHR_SPOOL_DIRECT_6});
  Image small = Drawing(1);
  // 60 pixels at 300 dpi are as wide on paper as the 120 pixels of Drawing(2), so both pages must
  // give the same bytes.
  small.dpi = 300;
  host.Print(small);
  const std::vector<uint8_t> commands = host.commands;
  host.Print(Drawing(2));
  EXPECT_TRUE(host.commands == commands);
  // Without soft edges the same drawing must differ, which proves that the comparison above was of
  // softened pages.
  host.Select(kDiffusion);
  host.Print(Drawing(2));
  EXPECT_FALSE(host.commands == commands);
}

TEST(SoftEdges, CanBeSeenInTheLogFolder) {
  SampleHost host({.mode = kSoftEdges,
                   .spool_type = QXHR_SPOOL_DIRECT_6,
                   .settings = {{"OR", "./log"}, {"LogLevel", std::to_string(kLogGeometry)}}});
  SetParam(host, kParamGeometricBlurSize, 3);
  SetParam(host, kParamGeometricBlurSigma, 1);
  // A stroke two pixels wide, which becomes the dots 2 to 5 of a line of 8 once the image is
  // enlarged from 300 to 600 dpi.
  Image stroke(4, 3, 3, [](int x, int, int) { return x == 1 || x == 2 ? 0 : 255; });
  stroke.dpi = 300;
  host.Print(stroke);

  std::vector<uint8_t> pixels;
  // Only the end of the file's name is known here, so the folder is searched for it. If there is
  // no such file, pixels stays empty and the size check fails.
  for (const auto& file : std::filesystem::directory_iterator(SampleFolder() + "log"))
    if (file.path().string().ends_with("GEO_MERGE_IMG.raw")) ReadWholeFile(file.path(), pixels);
  // 8 by 6 dots with one byte for each of the four inks.
  ASSERT_EQ(pixels.size(), 8u * 6 * 4);
  std::vector<int> black;
  // Takes every fourth byte, the black, of the first two lines.
  for (size_t i = 0; i < 16; ++i) black.push_back(pixels[4 * i]);
  // Where x + y is even the stroke keeps its 255. Where it is odd, the outer dots get 70 and the
  // inner ones 185. These fit a Gaussian of size 3 and sigma 1, with weights of about 0.274, 0.452
  // and 0.274: 255 * 0.274 is 70, and 255 * 0.726 is 185. The paper beside the stroke stays at 0.
  EXPECT_EQ(black, (std::vector{0, 0, 255, 185, 255, 70, 0, 0, 0, 0, 70, 255, 185, 255, 0, 0}));
}

TEST(SoftEdges, ComeOnlyToPagesThatFit) {
  // Returns the page's bytes together with the value that kParamGeometric has after printing, so a
  // page is only equal to another if both agree.
  const auto print = [](const SampleMode& mode, const std::vector<std::pair<int32_t, int32_t>>& params) {
    SampleHost host({.mode = mode, .spool_type = QXHR_SPOOL_DIRECT_6});
    for (const auto& [id, value] : params) SetParam(host, id, value);
    host.Print(Drawing(1));
    return std::pair(host.commands, GetParam(host, kParamGeometric));
  };
  const auto plain = print(kDiffusion, {}), soft = print(kSoftEdges, {});
  EXPECT_EQ(plain.second, 0);
  EXPECT_EQ(soft.second, 1);
  // A target resolution that differs from the page's in just one direction is enough to leave the
  // edges sharp. The page prints like a plain one, and the parameter reads 0.
  EXPECT_EQ(print(kSoftEdges, {{kParamGeometricTargetResX, 400}}), plain);
  EXPECT_EQ(print(kSoftEdges, {{kParamGeometricTargetResY, 1200}}), plain);
}

// An estimate that skips pixels would look at other edges.
TEST(SoftEdges, CountEveryPixel) {
  const auto estimate = [](int32_t skipped) {
    SampleHost host({.mode = kSoftEdges, .spool_type = QXHR_SPOOL_DIRECT_6});
    SetParam(host, kParamJobInkAmountSkipPixel, skipped);
    // At 2 the page is only counted, so the amounts are all that comes of it.
    host.Set(SampleHost::kEstimateInk, 2);
    host.Print(Drawing(9));
    return host.Get(SampleHost::kInkAmounts);
  };
  // Rules out that the two estimates below are equal merely because both are 0.
  EXPECT_GT(estimate(0).at(0), 0);
  EXPECT_EQ(estimate(1), estimate(0));
}

TEST(SoftEdges, LeaveThePagesAroundThemAlone) {
  SampleHost host({.mode = kDiffusion, .threads = 3, .spool_type = QXHR_SPOOL_DIRECT_6});
  Image image = Drawing(2);
  host.Must(QXHR_StartJob(host.instance));
  // Prints one page within the running job and returns that page's bytes alone.
  const auto print = [&](const SampleMode& mode) {
    host.Select(mode);
    host.commands.clear();
    host.PrintPage(image, {20});
    return host.commands;
  };
  // The job's first page isn't used as the measure, so each page compared below has another one
  // before it.
  print(kDiffusion);
  const std::vector<uint8_t> plain = print(kDiffusion), soft = print(kSoftEdges);
  EXPECT_NE(soft, plain);
  EXPECT_EQ(print(kDiffusion), plain);

  host.Select(kSoftEdges);
  host.Must(host.StartPage(image));
  host.Must(host.Band(image, 0, 142));
  // The host refuses the output while the page ends. The error is reported, but the page stays
  // open, and a second EndPage can finish it once the host accepts again.
  host.refuse = true;
  EXPECT_EQ(QXHR_EndPage(host.instance, 1), uint32_t{QXHR_ERR_OUTPUT});
  host.refuse = false;
  host.Must(QXHR_EndPage(host.instance, 1));
  // Neither the failed end nor its repetition may change the next pages, soft or plain.
  EXPECT_EQ(print(kSoftEdges), soft);
  EXPECT_EQ(print(kDiffusion), plain);

  host.Select(kSoftEdges);
  host.Must(host.StartPage(image));
  host.Must(host.Band(image, 0, 20));
}  // and the instance is deleted in the middle of a page

TEST(SoftEdges, HaveALayerOfTheirOwn) {
  // Both runs print the layers at 600 by 1200 dpi and differ only in whether the edges are soft.
  const auto print = [](int32_t soft) {
    SampleHost host({.mode = kTwoLayers, .threads = 2, .spool_type = QXHR_SPOOL_DIRECT_6});
    for (const auto& [id, value] : {std::pair<int32_t, int32_t>{kParamOutputResX, 600},
                                    {kParamOutputResY, 1200},
                                    {kParamGeometricAllowed, soft},
                                    {kParamGeometric, soft}})
      SetParam(host, id, value);
    Image image = Drawing(2);
    host.Must(QXHR_StartJob(host.instance));
    StartPage(host, image, {{QXHR_INKS_ALL}});
    host.Must(host.Band(image, 0, image.height));
    host.Must(QXHR_EndPage(host.instance, 1));
    const PrintedPage page = host.Paper();
    std::array<std::vector<uint8_t>, 2> layers;
    // The lines alternate between the layers, so even lines go to the first and odd ones to the
    // second. Each is 120 dots wide, which is 15 bytes.
    for (int32_t y = 0; y < 2 * 142; ++y) {
      const std::vector<uint8_t> line = page.Line('K', y, 15);
      layers[y % 2].insert(layers[y % 2].end(), line.begin(), line.end());
    }
    return layers;
  };
  const auto sharp = print(0), soft = print(1);
  // Softening touches the second layer alone. That layer must differ from the sharp one and still
  // contain dots, as an empty one would differ too.
  EXPECT_EQ(soft[0], sharp[0]);
  EXPECT_NE(soft[1], sharp[1]);
  EXPECT_NE(soft[1], std::vector<uint8_t>(soft[1].size()));
}

TEST(SoftEdges, KeepTheColoursAndTheLayersCount) {
  SampleHost host({.mode = kSoftEdges, .spool_type = QXHR_SPOOL_DIRECT_6});
  Image image = Drawing(1);
  host.Must(QXHR_StartJob(host.instance));
  host.Must(host.StartPage(image));
  // Asked in the middle of a page, the conversion still starts from the host's RGB: red gives no
  // black, no cyan, and full magenta and yellow.
  uint8_t red[] = {255, 0, 0}, inks[4] = {};
  void* output = inks;
  QXHR_IDF_INPUT input{red, 3};
  host.Must(QXHR_PrvGetIDFData1(host.instance, &output, &input));
  EXPECT_EQ(std::vector<uint8_t>(inks, inks + 4), (std::vector<uint8_t>{0, 0, 255, 255}));
  // The page ends well although no band was sent to it.
  host.Must(QXHR_EndPage(host.instance, 1));

  host.Must(QXHR_StartRepeatMode(host.instance));
  for (const int32_t layer : {1, 2, 3}) {
    // The first layer needs no repeat call, the later ones need one before their page, so the
    // counter reads 1, 2 and 3.
    if (layer > 1) host.Must(QXHR_DoRepeat(host.instance));
    host.PrintPage(image);
    EXPECT_EQ(GetParam(host, kParamLayerCounter), layer);
  }
}

// The printer's page is the filtered one, whose bands have more planes than the host's.
TEST(SoftEdges, TakeNoBandBehindAPageEndThatFailed) {
  SampleHost host({.mode = kSoftEdges, .spool_type = QXHR_SPOOL_DIRECT_6});
  Image image = Drawing(1);
  host.Print(image);
  // What an undisturbed job sends, used below to find the point of failure and to compare the
  // final bytes.
  const std::vector<uint8_t> whole = host.commands;

  host.commands.clear();
  host.Must(QXHR_StartJob(host.instance));
  host.Must(host.StartPage(image));
  host.Must(host.Band(image, 0, image.height));
  constexpr size_t kEnd = 3;  // bytes that end the page and the job
  // The host starts to refuse when all but the last 3 bytes have arrived, so the failure hits the
  // page's end after all its rows were taken.
  host.meanwhile = [&] { host.refuse = host.commands.size() + kEnd >= whole.size(); };
  EXPECT_EQ(QXHR_EndPage(host.instance, 1), uint32_t{QXHR_ERR_OUTPUT});
  host.meanwhile = {};
  host.refuse = false;

  // Three planes, as fits the host's RGB page. The call must be refused for its order before the
  // pointers are used for a page with more planes.
  std::vector<uint8_t*> planes = {image.Line(0), image.Line(0) + 1, image.Line(0) + 2};
  AREA_INFO area{{0, 0, image.width, image.height}, {-1, -1, -1, -1}};
  BANDBMP_INFO2 bitmap{planes.data(), image.width * 3, 0};
  EXPECT_EQ(QXHR_BandOut2(host.instance, 1, &area, 1, &bitmap, 0), uint32_t{QXHR_ERR_CALL_ORDER});
  // The second attempt sends only what is still missing: together with the first it must give the
  // undisturbed bytes, with nothing lost or sent twice.
  host.Must(QXHR_EndPage(host.instance, 1));
  host.Must(QXHR_EndJob(host.instance));
  EXPECT_TRUE(host.commands == whole);
}

TEST(SoftEdges, AreRefusedWithAText) {
  struct Case {
    int32_t param;
    std::optional<ParamIDInfo> definition;  // none: the print-mode file lacks it
    uint32_t result;
    const char* text;
  };
  // The three cases are a parameter that is missing, one whose value is too large, and a list of
  // data types with RGB alone. The host's own image is RGB, so in the last case it is the filtered
  // page that doesn't fit the list.
  const Case cases[] = {
      {kParamGeometricBlurSigma,
       {},
       QXHR_ERR_INTERNAL,
       "PMI Resource error: NOT found IDS32_E_GEOMETRIC_BLUR_SIZE or IDS32_E_GEOMETRIC_BLUR_SIGMA\n"},
      {kParamGeometricBlurSize, IntParam(kParamGeometricBlurSize, 256), QXHR_ERR_INTERNAL,
       "Geometric edge processing error(2)\n"},
      {kParamSupportedDataTypes, IntsParam(kParamSupportedDataTypes, {QXHR_DATA_RGB}),
       QXHR_ERR_PARAM_NOT_SUPPORT, "IMAGE_INFO[0] data_type (Not found support value)\n"},
  };
  for (const Case& c : cases) {
    PrintModeFile modes = SamplePrintModes();
    if (c.definition)
      modes.Define(*c.definition);
    else
      std::erase_if(modes.definitions, [&](const ParamIDInfo& info) { return info.id == c.param; });
    // Written before the host is created, whose settings name this file.
    WriteWholeFile(SampleFolder() + "soft.pmi", modes.Image());
    SampleHost host({.mode = kSoftEdges,
                     .spool_type = QXHR_SPOOL_DIRECT_6,
                     .settings = {{"PM", "./soft.pmi"}, {"OR", "./log"}}});
    host.Must(QXHR_StartJob(host.instance));
    Image image = Drawing(1);
    EXPECT_EQ(host.StartPage(image), c.result);
    EXPECT_EQ(host.ErrorText(), c.text);
    // The refusal leaves the job usable: a page without soft edges prints in it with the same
    // file.
    host.Select(kDiffusion);
    host.PrintPage(image);
  }
}

}  // namespace
}  // namespace qxhr
