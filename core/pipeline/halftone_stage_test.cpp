// What becomes of the page's images: conversions and output groups, halftoned and 16-bit data, dumps.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "core/output/output_ctrl.h"
#include "core/pipeline/core_host.h"
#include "core/pipeline/halftone_stage_normal.h"
#include "core/pipeline/layer_subtypes.h"
#include "core/pipeline/page_images.h"

namespace qxhr {
namespace {

constexpr size_t kRowBytes = 4;  // of 30 dots

std::string Ink(const std::string& row, size_t ink) { return row.substr(ink * kRowBytes, kRowBytes); }

std::string Both(std::string a, const std::string& b) {
  for (size_t i = 0; i < a.size(); ++i) a[i] = static_cast<char>(a[i] | b[i]);
  return a;
}

TEST(OutputGroups, PrintTheirInksOfTheirConversions) {
  CoreHost host({.params = {{kParamThreadCount, 4}, {kParamOutGroupCount, 2}}});
  host.PrintPage({65});
  const CoreHost::Rows channels = host.rows;  // ink i comes from channel i

  std::vector<int32_t> first = {200, 201}, second = {201, 202}, both = {0, 1}, one = {1};
  host.images.push_back(host.images[0]);
  host.conversions = {{0, 2, first.data(), 0, 0, nullptr}, {1, 2, second.data(), 0, 0, nullptr}};
  std::vector<OUTGROUP> groups = {{2, first.data(), 2, both.data()}, {1, second.data() + 1, 1, one.data()}};
  host.base.out_group_info_num = 2;
  host.base.p_out_group_info = groups.data();
  host.PrintPage({65});
  ASSERT_EQ(host.groups[0].size(), 129u);
  for (const auto& [line, row] : channels) {
    const std::string c0 = Ink(row, 0), c1 = Ink(row, 1);
    ASSERT_EQ(host.groups[0][line], c0 + Both(c1, c0)) << line;
    ASSERT_EQ(host.groups[1][line], c1) << line;
  }
}

// The printer may know kinds of images that bands don't bring.
TEST(Conversions, PrintBesideOneWithoutABitmap) {
  for (const int32_t layers : {0, 2}) {
    SCOPED_TRACE(layers);
    CoreHost host({.params = {{kParamThreadCount, 4}, {kParamStackedLayerCount, layers}}});
    host.PrintPage({65});
    const CoreHost::Rows alone = host.rows;

    int32_t types[] = {QXHR_DATA_RGB, QXHR_DATA_INKS}, cyan = 201;
    host.Must(QXHR_PrvSetValue(host, kParamSupportedDataTypes, &types[0], 1));
    host.Must(QXHR_PrvSetValue(host, kParamSupportedDataTypes2, &types[1], 1));
    host.images.push_back({720, 720, 30, 129, QXHR_DATA_INKS, 1, &cyan, 1});
    host.conversions.insert(host.conversions.begin(), {1, 1, &cyan, 0, 0, nullptr});
    host.Must(host.StartPage());
    for (const auto& [top, bottom] : {std::pair{0, 65}, {65, 129}}) {
      std::vector<uint8_t> pixels;
      for (int32_t y = top; y < bottom; ++y)
        for (int32_t x = 0; x < 120; ++x) pixels.push_back(host.byte_at(x, y));
      uint8_t* planes[] = {&pixels[0], &pixels[1], &pixels[2], &pixels[3]};
      AREA_INFO area{{0, top, 30, bottom}, {-1, -1, -1, -1}};
      BANDBMP_INFO2 bitmap{planes, 120, 0};
      host.Must(QXHR_BandOut2(host, 1, &area, 1, &bitmap, 0));
    }
    host.Must(QXHR_EndPage(host, 1));
    EXPECT_EQ(host.rows, alone);
  }
}

// A black picture and a plane that says where it prints, which inks, or what objects there are.
class MaskedPage : public CoreHost {
 public:
  MaskedPage(int32_t code, const CoreHostSetup& job) : CoreHost(job), code_(code) {
    Set(kParamSupportedDataTypes, {QXHR_DATA_RGB, QXHR_DATA_INKS, QXHR_DATA_MONO});
    Set(kParamSupportedChannelCodes, {QXHR_CH_RGB, QXHR_INKS_ALL, code});
    int32_t switches[] = {1, 0, 203, 1};  // image, conversion, ink, value
    Must(QXHR_PrvSetValue(*this, kParamSwitchPositions, switches, 4));
    uint8_t object_inks[] = {4, 1, 1, 0, 0, 0, 255, 0};
    if (code == QXHR_CH_OBJECT_TYPES) Must(QXHR_PrvSetValue(*this, kParamSpotColorTable, object_inks, 8));
    images[0] = {600, 600, 32, 20, QXHR_DATA_RGB, 1, images[0].p_data_ch_code, 3};
    images.push_back({600, 600, 32, 20, QXHR_DATA_MONO, 1, &code_, 1});
    if (code != QXHR_CH_CONVERSION) return;
    base.color_conv_ch_info_num = 1;
    base.p_color_conv_ch_info = &channel_;
  }

  // The picture's lines 4 to 10 between the columns 8 and 24.
  uint32_t Band(const QxhrRect& mask_area) {
    AREA_INFO areas[] = {{{8, 2, 24, 12}, {0, 2, 16, 8}}, {mask_area, {0, 0, 1, 6}}};
    const int32_t pitch = 16 * images[0].bytes_for_next_pixel;
    const uint8_t black = images[0].data_type == QXHR_DATA_RGB ? 0 : 255;
    std::vector<uint8_t> picture(static_cast<size_t>(pitch) * 10, black), mask;  // what the areas have
    mask.reserve(1);
    for (int32_t y = mask_area.top; y < mask_area.bottom; ++y)
      for (int32_t x = mask_area.left; x < mask_area.right; ++x)
        mask.push_back((x * 3 + y * 5) % 7 < 3 ? (code_ == QXHR_CH_OBJECT_TYPES ? 0xFF : 1) : 0);
    BANDBMP_INFO bitmaps[] = {{picture.data(), pitch, 0}, {mask.data(), mask_area.right - mask_area.left, 1}};
    return QXHR_BandOut(*this, 2, areas, 2, bitmaps);
  }

 private:
  void Set(int32_t id, std::vector<int32_t> values) {
    Must(QXHR_PrvSetValue(*this, id, values.data(), static_cast<int32_t>(values.size())));
  }

  int32_t code_, conversion_ = 0, value_ = 1;
  CCC channel_{1, 1, &conversion_, &value_};
};

TEST(Masks, LieWhereTheirOwnAreaSays) {
  for (const int32_t code : {QXHR_CH_CONVERSION, QXHR_CH_MARKED_MONO, QXHR_CH_OBJECT_TYPES}) {
    SCOPED_TRACE(code);
    MaskedPage host(code, {.params = {{kParamThreadCount, 2}}, .real_halftone = true});
    CoreHost::Rows rows;
    for (const QxhrRect& area : {QxhrRect{8, 2, 24, 12}, {0, 0, 32, 10}, {8, 4, 24, 14}, {3, 1, 24, 11}}) {
      host.Must(host.StartPage());
      for (const QxhrRect& beside : {QxhrRect{9, 2, 24, 12}, {8, 2, 23, 12}, {8, 5, 24, 15}}) {
        EXPECT_EQ(host.Band(beside), uint32_t{QXHR_ERR_PARAM_OUTRANGE});
        EXPECT_EQ(host.ErrorText(), "p_area_info[1]: image [1] lies beside a part of image [0]\n");
      }
      host.Must(host.Band(area));
      host.Must(QXHR_EndPage(host, 1));
      if (rows.empty()) rows = host.rows;
      EXPECT_EQ(host.rows, rows) << area.left << " " << area.top;
    }
    ASSERT_EQ(rows.size(), 6u);
    EXPECT_NE(rows.at(4), rows.at(5)) << "the mask counts";
  }
}

TEST(Masks, TakeNoLineFromThePictureBehindThem) {
  MaskedPage host(QXHR_CH_MARKED_MONO, {.params = {{kParamThreadCount, 2}}, .real_halftone = true});
  std::swap(host.images[0], host.images[1]);
  host.conversions[0].image_index = 1;
  host.Must(host.StartPage());
  std::vector<uint8_t> pixels(32 * 10 * 3);
  BANDBMP_INFO bitmaps[] = {{pixels.data(), 32, 0}, {pixels.data(), 96, 1}};
  AREA_INFO bands[][2] = {{{{0, 2, 32, 12}, {0, 2, 32, 10}}, {{0, 0, 32, 10}, {0, 2, 32, 10}}},
                          {{{0, 10, 32, 20}, {0, 0, 32, 10}}, {{0, 10, 32, 20}, {0, 0, 32, 10}}}};
  for (auto& areas : bands) host.Must(QXHR_BandOut(host, 2, areas, 2, bitmaps));
  host.Must(QXHR_EndPage(host, 1));
  EXPECT_EQ(host.rows.size(), 18u);
}

// There the picture's dots are counted in its clip, which has become its area.
TEST(Masks, LieThereAlsoForTheInkEstimateOfPixels) {
  MaskedPage host(QXHR_CH_CONVERSION, {.params = {{kParamPrintableWidth, 0},
                                                  {kParamPrintableHeight, 0},
                                                  {kParamRightMargin, 0},
                                                  {kParamBottomMargin, 0},
                                                  {kParamSpotColorMode, 1},
                                                  {kParamDotCountMode, 1}},
                                       .spool_type = QXHR_SPOOL_VSL3,
                                       .real_halftone = true});
  int32_t all = QXHR_INKS_ALL;
  host.images[0] = {600, 600, 32, 20, QXHR_DATA_INKS, 1, &all, 4};
  for (const QxhrRect& area : {QxhrRect{8, 2, 24, 12}, {0, 0, 32, 10}}) {
    host.Must(host.StartPage());
    host.Must(host.Band(area));
    host.Must(QXHR_EndPage(host, 1));
    std::vector<uint64_t> dots(4);
    int32_t bytes = 32;
    host.Must(QXHR_PrvGetValue(host, kParamJobRawDotCount, dots.data(), &bytes));
    EXPECT_EQ(dots, std::vector<uint64_t>(4, 41)) << area.left;
  }
}

TEST(HalftonedImages, PassBitByBit) {
  CoreHost host({.params = {{kParamThreadCount, 4}}});
  int32_t all = QXHR_INKS_ALL;
  host.images[0] = {720, 720, 30, 129, QXHR_DATA_HALFTONED, 1, &all, -1};
  std::vector<uint8_t> page(4 * 129 * kRowBytes);  // four planes
  for (size_t i = 0; i < page.size(); ++i) page[i] = static_cast<uint8_t>(i * i / 3);
  ASSERT_EQ(host.StartPage(), 0u) << host.ErrorText();
  for (const auto& [top, bottom] : {std::pair{0, 65}, {65, 129}}) {
    uint8_t* planes[4];
    for (int p = 0; p < 4; ++p) planes[p] = page.data() + (p * 129 + top) * kRowBytes;
    AREA_INFO area{{0, top, 30, bottom}, {8, 0, 24, bottom - top}};
    BANDBMP_INFO2 bitmap{planes, kRowBytes, 0};
    ASSERT_EQ(QXHR_BandOut2(host, 1, &area, 1, &bitmap, 0), 0u) << host.ErrorText();
  }
  ASSERT_EQ(QXHR_EndPage(host, 1), 0u);
  ASSERT_EQ(host.rows.size(), 129u);
  for (const auto& [line, row] : host.rows)
    for (size_t p = 0; p < 4; ++p) {
      const uint8_t* from = page.data() + (p * 129 + static_cast<size_t>(line)) * kRowBytes;
      const std::string clipped = {0, static_cast<char>(from[1]), static_cast<char>(from[2]), 0};
      ASSERT_EQ(Ink(row, p), clipped) << line << " " << p;
    }
}

// Ink amounts are 255 - sample here.
TEST(Images16Bit, AreReducedTheSameInEveryCut) {
  CoreHost host({.params = {{kParamThreadCount, 4}}, .spool_type = QXHR_SPOOL_INK_AMOUNTS});
  host.images[0].data_type = -QXHR_DATA_RGB;
  host.images[0].bytes_for_next_pixel = 8;
  host.byte_at = [](int32_t x, int32_t) { return static_cast<uint8_t>(x % 2 ? 0x80 : 0); };
  host.PrintPage({129});
  const CoreHost::Rows whole = host.rows;
  std::vector<int> samples;
  for (size_t x = 0; x < 10; ++x) samples.push_back(255 - static_cast<uint8_t>(whole.at(0)[x]));
  EXPECT_EQ(samples, (std::vector<int>{127, 127, 128, 127, 127, 128, 127, 127, 127, 128}));
  for (const std::vector<int32_t>& cut : {std::vector{64}, {65, 10}, {1}}) {
    host.PrintPage(cut);
    EXPECT_EQ(host.rows, whole) << cut[0];
  }

  ASSERT_EQ(host.StartPage(), 0u);
  ASSERT_EQ(host.Band({0, 0, 30, 65}, {0, 0, 30, 40}), 0u) << host.ErrorText();
  ASSERT_EQ(host.Band({0, 40, 30, 129}), 0u) << host.ErrorText();
  ASSERT_EQ(QXHR_EndPage(host, 1), 0u);
  EXPECT_EQ(host.rows, whole) << "lines outside the clip come again";

  host.images[0].bytes_for_next_pixel = 6;  // without the plane of object types
  host.PrintPage({64});
  for (const auto& [line, row] : host.rows) ASSERT_EQ(row.substr(0, 90), whole.at(line).substr(0, 90));
  host.images[0].bytes_for_next_pixel = 8;

  ASSERT_EQ(host.StartPage(), 0u);  // the noise belongs to the place on the page
  ASSERT_EQ(host.Band({9, 70, 20, 80}), 0u);
  ASSERT_EQ(QXHR_EndPage(host, 1), 0u);
  for (const auto& [line, row] : host.rows) ASSERT_EQ(row.substr(9, 11), whole.at(line).substr(9, 11));
}

TEST(ColourSamples, StayInTheHostsRoom) {
  CoreHost host({.real_halftone = true});
  int32_t cyan = 200;
  host.images[0].image_res_x = host.images[0].image_res_y = 600;
  host.images[0].bytes_for_next_pixel = 4;
  host.conversions[0].p_out_ink_code = &cyan;
  ASSERT_EQ(host.StartPage(), 0u) << host.ErrorText();
  uint8_t samples[] = {0, 255, 255, 0, 0, 0, 0, 0}, inks[] = {9, 9, 9, 9, 9, 9};
  void* output = inks;
  QXHR_IDF_INPUT input{samples, 8};
  EXPECT_EQ(QXHR_PrvGetIDFData1(host, &output, &input), 0u);
  EXPECT_EQ(std::vector<uint8_t>(inks, inks + 6), (std::vector<uint8_t>{255, 0, 9, 9, 9, 9}));
}

// The last file of the log folder whose name ends so.
std::string ReadDump(const CoreHost& host, const std::string& end) {
  std::string dumped;
  for (const auto& file : std::filesystem::directory_iterator(host.folder().path() + "log"))
    if (file.path().string().ends_with(end)) {
      std::ifstream raw(file.path(), std::ios::binary);
      dumped.assign(std::istreambuf_iterator<char>(raw), {});
    }
  return dumped;
}

TEST(Dumps, HoldTheRowsThatWentOut) {
  const struct {
    int32_t spool_type;
    const char* raw_end;
    int32_t layers = 0;  // the host gets the first one
    int ink = -1;        // -1: all
    int32_t paper_mode = kCutPaper;
  } kCases[] = {{QXHR_SPOOL_HALFTONE, "HT[0]30x129_1bit_4c_0h_2p.RAW"},
                {QXHR_SPOOL_HALFTONE, "HT[0]30x129_1bit_4c_0h_2p.RAW", 0, -1, kBanner},
                {QXHR_SPOOL_INK_AMOUNTS, "INK[0]30x129_8bit_4c_0_2p.RAW"},
                {QXHR_SPOOL_HALFTONE, "OutLayer_g0_s0_ch230x129_1bit_1c_0h_2p.RAW", 2, 2}};
  for (auto c : kCases) {
    SCOPED_TRACE(c.raw_end);
    CoreHost host({.params = {{kParamStackedLayerCount, c.layers}},
                   .keys = {{"IB", ".\\log"}},
                   .spool_type = c.spool_type});
    host.Must(QXHR_PrvSetValue(host, kParamBannerMode, &c.paper_mode, 1));
    host.PrintPage({65});
    host.PrintPage({65});
    std::string expected;
    for (const auto& [line, row] : host.rows)
      expected += c.ink < 0 ? row : Ink(row, static_cast<size_t>(c.ink));
    EXPECT_EQ(ReadDump(host, c.raw_end), expected);
  }
}

// The text lists the inks as the conversion does; the module's planes have an order of their own.
TEST(Dumps, HaveEachInkWhereTheTextNamesIt) {
  CoreHost host({.keys = {{"IB", ".\\log"}}, .spool_type = QXHR_SPOOL_INK_AMOUNTS, .real_halftone = true});
  int32_t inks[] = {202, 203, 200, 201};  // the second one is black
  host.images[0] = {600, 600, 2, 1, QXHR_DATA_RGB, 1, host.images[0].p_data_ch_code, 3};
  host.conversions[0].out_ink_num = 4;
  host.conversions[0].p_out_ink_code = inks;
  host.byte_at = [](int32_t, int32_t) { return uint8_t{0}; };
  host.PrintPage({1});
  EXPECT_NE(ReadDump(host, "INK[0]2x1_8bit_4c.ini").find("ink_code[1]=203\n"), std::string::npos);
  EXPECT_EQ(ReadDump(host, "INK[0]2x1_8bit_4c_0_1p.RAW"), std::string("\0\0\xFF\xFF\0\0\0\0", 8));
}

TEST(LayerSubtypes, GiveEveryLayerItsOwn) {
  constexpr int32_t kNone = 0x100;  // the base value
  using Groups = std::vector<std::vector<int32_t>>;
  const struct {
    const char* name;
    Groups groups;
    int32_t counter, reversed, cycle;
    std::vector<int32_t> subtypes;
    int32_t next;
  } kCases[] = {
      {"one group with two conversions", {{0, 1}}, 5, 0, 100, {5, 5, -1}, 6},
      {"two groups", {{0}, {1}}, 0, 0, 100, {0, 1, -1}, 2},
      {"two groups, the last one first", {{0}, {1}}, 4, 1, 100, {5, 4, -1}, 6},
      {"a shared conversion belongs to the group that has only this one",
       {{0, 1}, {0}},
       0,
       0,
       100,
       {1, 0},
       2},
      {"numbers begin anew after a cycle", {{0}, {1}, {2}}, 1, 0, 3, {1, 2, 0}, 4},
      {"no cycle", {{0}, {1}}, 3, 0, 1, {-1, -1}, 5},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    PrintModeFile modes = SmallestPrintModeFile();
    modes.Define(IntParam(kParamLayerSubtypeBase, kNone));
    modes.Define(IntParam(kParamLayerSubtypeShift, 2));
    modes.Define(IntParam(kParamLayerSubtypeCycle, c.cycle));
    modes.Define(IntParam(kParamLayerCounter, c.counter));
    modes.Define(IntParam(kParamLayerOrder, c.reversed));
    modes.Define(IntParam(kParamOutGroupCount, static_cast<int32_t>(c.groups.size())));
    const InstanceFolder folder(modes);
    const std::string path = folder.path() + "modes.pmi";
    PmiResource pmi;
    ParamTable table;
    CPRTInfoSet store;
    pmi.Load(&path, nullptr);
    store.Connect(&table, &pmi);
    ASSERT_EQ(store.Initialize(nullptr, {}), 0u);

    HSCtrl page;
    page.group_count = static_cast<int32_t>(c.groups.size());
    for (size_t g = 0; g < c.groups.size(); ++g) {
      page.groups[g].use_conv_num = static_cast<int32_t>(c.groups[g].size());
      std::copy(c.groups[g].begin(), c.groups[g].end(), page.group_conversions[g].begin());
    }
    page.AimPointers();
    std::array<int32_t, kMaxConversions> subtypes;
    ASSERT_EQ(AssignLayerSubtypes(page, store, subtypes), 0u);
    for (size_t i = 0; i < c.subtypes.size(); ++i)
      EXPECT_EQ(subtypes[i], c.subtypes[i] < 0 ? kNone : kNone | c.subtypes[i] << 2) << i;
    EXPECT_EQ(store.IntOr(kParamLayerCounter, -1), c.next);
  }
}

}  // namespace
}  // namespace qxhr
