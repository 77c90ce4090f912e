// Page descriptions through the holder alone: what is refused and why, and what the copies hold.
#include "core/page/page_description.h"

#include <functional>

#include "common/file_io.h"
#include "core/api/instance_fixture.h"

namespace qxhr {
namespace {

constexpr Result kRange = QXHR_ERR_PARAM_OUTRANGE, kUnsupported = QXHR_ERR_PARAM_NOT_SUPPORT;
using Ints = std::vector<int32_t>;

Ints ToInts(const CodeList& list) { return {list.list().begin(), list.list().end()}; }

PrintModeFile PageModes() {
  PrintModeFile file = TestModes();
  file.Define(IntParam(kParamConvChannelInfoMax, 2));
  // 210 is listed so that the case "channel twice" can fail for the repeat and not for an
  // unsupported code.
  file.Define(
      IntsParam(kParamSupportedChannelCodes,
                {QXHR_CH_CONVERSION, QXHR_CH_RGB, QXHR_CH_CMYK_EXTRA_BLACK, QXHR_INKS_ALL, 200, 201, 210}));
  file.Define(IntsParam(kParamSupportedDataTypes, {1, -1, 2, 3, 4, 8}));
  file.Define(IntParam(kParamAllSourceInksPresent, 0));
  file.Define(IntParam(kParamDotCountMode, 0));
  ParamIDInfo percents = IntsParam(kParamInkAdjustPercents, {});
  // The public id is what a host writes into QXHR_CUSTOM_PARAM. With the range below, 200 is the
  // last percentage accepted, and 201 serves as the faulty one.
  percents.public_id = 624;
  percents.value_check = kCheckRanges;
  percents.value_ranges = {{0, 200}};
  file.Define(percents);
  // Starts afresh, so 625 does not inherit the ranges set for 624.
  percents = IntParam(kParamColorInksPercent, 0);
  percents.public_id = 625;
  file.Define(percents);
  ParamIDInfo text = TextParam(kParamMakerName);
  text.public_id = 613;
  file.Define(text);
  return file;
}

// The store of an instance, and the holder of its own.
class PageTest : public testing::Test {
 protected:
  PageTest() { page_.store = &instance_->store(); }
  Result Describe(HostPage& host) {
    return page_.SetPageInfo(&host.base, static_cast<int32_t>(host.images.size()), host.images.data(),
                             static_cast<int32_t>(host.conversions.size()), host.conversions.data());
  }
  // A failed ASSERT leaves only this helper; the calling test goes on.
  void Set(int32_t id, const std::vector<int64_t>& values) {
    ASSERT_EQ(instance_->store().SetNumbers(id, values), 0u) << id;
  }

  // Declared before page_, so it is destroyed after it: page_ holds a bare pointer into this
  // instance's store.
  TestInstance instance_{PageModes()};
  HSCtrl page_;
};

TEST_F(PageTest, NamesTheFirstFault) {
  // Static, because the lambdas below capture nothing and the host records keep pointing at these
  // arrays after a lambda has returned.
  static int32_t wrong_inks[] = {999}, repeated[] = {210, 200, 210}, percents[21] = {50}, channel[] = {17};
  static int32_t conversions[] = {0}, values[] = {256};
  static QXHR_CUSTOM_PARAM custom;
  static OUTGROUP groups[2];
  static CCC ccc;
  // Each case spoils one thing in a good page. "no images" reserves room after emptying the
  // vector, so that data() is not null and the count is refused rather than the pointer.
  const struct {
    const char* name;
    std::function<void(HostPage&)> change;
    Result expected;
    std::string message;
  } kCases[] = {
      {"resolution", [](HostPage& p) { p.images[0].image_res_x = p.images[0].image_res_y = 300; }, kRange,
       "Resolution of IMAGE_INFO[0] (300x300) is not supported\n"},
      {"no images", [](HostPage& p) { p.images.resize(0), p.images.reserve(1); }, kRange,
       "image_info_num(0) >= 1\n"},
      {"too many images", [](HostPage& p) { p.images.resize(11, p.images[0]); }, kRange,
       "image_info_num (11) > support_image_index_max (6)\n"},
      {"widths differ",
       [](HostPage& p) {
         p.images.push_back(p.images[0]);
         p.images[1].image_size_x = 99;
       },
       kRange, "IMAGE_INFO[0].image_size_x (100) != IMAGE_INFO[1].image_size_x (99)\n"},
      {"channel twice", [](HostPage& p) { p.images[0] = {360, 360, 9, 9, QXHR_DATA_INKS, 3, repeated, 3}; },
       kUnsupported, "IMAGE_INFO[0] p_data_ch_code (210). The same value is set.\n"},
      {"RGB by ink", [](HostPage& p) { p.channels[0] = 200; }, kUnsupported,
       "(Not support) RGB IMAGE_INFO[0] data_ch_num (1), p_data_ch_code (200)\n"},
      {"only a conversion channel",
       [](HostPage& p) { p.images[0] = {360, 360, 9, 9, QXHR_DATA_MONO, 1, channel, 1}; }, kUnsupported,
       "(not support)image_info_num = 1, ccc only\n"},
      {"no inks", [](HostPage& p) { p.conversions[0].out_ink_num = 0; }, kRange,
       "CONV_INFO out_ink_num (0)  (not support)\n"},
      {"ink code", [](HostPage& p) { p.conversions[0].p_out_ink_code = wrong_inks; }, kRange,
       "CONV_INFO[0] out_ink_code (999)\n"},
      {"custom value",
       [](HostPage& p) {
         // Just above the range of 0 to 200 that PageModes sets.
         percents[0] = 201;
         custom = {624, 1, percents};
         p.conversions[0].custom_param_num = 1;
         p.conversions[0].p_custom_param = &custom;
       },
       kRange, "CONV_INFO[0] p_custom_param[0] is invalid \n"},
      {"custom values for more inks than there can be",
       [](HostPage& p) {
         // Undoes the 201 of the case before, so that only the count is wrong: 21 values where a
         // list holds at most 20.
         percents[0] = 50;
         custom = {624, 21, percents};
         p.conversions[0].custom_param_num = 1;
         p.conversions[0].p_custom_param = &custom;
       },
       kRange, "CONV_INFO[0] p_custom_param[0] is invalid \n"},
      {"more custom values than the parameter takes, or the host has",
       [](HostPage& p) {
         // The array has 21 entries, so the count has to be refused before any value beyond them
         // is read.
         custom = {625, 1 << 30, percents};
         p.conversions[0].custom_param_num = 1;
         p.conversions[0].p_custom_param = &custom;
       },
       kRange, "CONV_INFO[0] p_custom_param[0] is invalid \n"},
      {"paper", [](HostPage& p) { p.base.paper_size_x = 0; }, kRange, "BASE_INFO paper_size_x(0) < 1\n"},
      {"two groups for one head",
       [](HostPage& p) {
         p.base.out_group_info_num = 2;
         p.base.p_out_group_info = groups;
       },
       kRange, "OUTGROUP num(2) != head split num(1)\n"},
      {"group without a list",
       [](HostPage& p) {
         // A group may not leave out its list, even with a count of 0. Only a host that names no
         // group at all gets all inks by default.
         groups[0] = {0, nullptr, 1, conversions};
         p.base.out_group_info_num = 1;
         p.base.p_out_group_info = groups;
       },
       kUnsupported, "OUTGROUP[0] p_out_ink_code = QX_NULL\n"},
      {"conversion channel value",
       [](HostPage& p) {
         // Adds an image with the conversion channel in the size of the first, so that the record
         // has a channel to refer to and only its value of 256 is wrong.
         p.images.push_back({360, 360, 100, 50, QXHR_DATA_MONO, 1, channel, 1});
         ccc = {1, 1, conversions, values};
         p.base.color_conv_ch_info_num = 1;
         p.base.p_color_conv_ch_info = &ccc;
       },
       kRange, "CCC[0] p_color_conv_ch_value > 255\n"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    // The host page is new for each case, but page_ is the same throughout, so anything left over
    // from a failed call would show up in the next.
    HostPage host;
    c.change(host);
    EXPECT_EQ(Describe(host), c.expected);
    EXPECT_EQ(page_.message(), c.message);
  }
  HostPage good;
  EXPECT_EQ(Describe(good), 0u);
  EXPECT_EQ(page_.message(), "") << "an old message would hide a new one";
}

TEST_F(PageTest, ExpandsImagesAndInks) {
  HostPage host;
  ASSERT_EQ(Describe(host), 0u) << page_.message();
  EXPECT_EQ(ToInts(page_.image_codes[0]), (Ints{0, 1, 2, 3}));
  // The host named no group, so this is the one made up for it, with all four inks.
  EXPECT_EQ(ToInts(page_.group_codes[0]), (Ints{200, 201, 202, 203}));
  EXPECT_EQ(page_.base.out_group_info_num, 1);
  // The host's own paper stays: the image needs only 100 + 2 * 71 = 242 dots.
  EXPECT_EQ(page_.base.paper_size_x, 1000);

  int32_t channels[] = {QXHR_INKS_ALL, 200};
  // Two codes that resolve to five channels: the group gives four inks, and 200 follows once more
  // by itself.
  host.images[0] = {360, 360, 1000, 50, QXHR_DATA_INKS, 2, channels, 5};
  ASSERT_EQ(Describe(host), 0u) << page_.message();
  EXPECT_EQ(ToInts(page_.image_codes[0]), (Ints{200, 201, 202, 203, 200})) << "images keep repeats";
  EXPECT_EQ(page_.images[0].data_ch_num, 5);
  EXPECT_EQ(page_.base.paper_size_x, 1000 + 2 * 71) << "the image with its margins";
  // Naming the group is enough to raise the flag.
  EXPECT_EQ(instance_->store().Int(kParamAllSourceInksPresent), 1);
}

TEST_F(PageTest, CopiesWhatTheHostMayFree) {
  HostPage host;
  char maker[] = "abcde";
  int32_t units[] = {50, 100}, colour[] = {25}, channel[] = {17}, index[] = {0}, value[] = {9};
  // The text stands between the two percent parameters to show that records keep their places
  // while the percentages are merged. Its count of 6 includes the closing zero of "abcde".
  QXHR_CUSTOM_PARAM custom[] = {
      {624, 2, units}, {613, 6, reinterpret_cast<int32_t*>(maker)}, {625, 1, colour}};
  CCC ccc{1, 1, index, value};
  host.conversions[0].custom_param_num = 3;
  host.conversions[0].p_custom_param = custom;
  host.images.push_back({360, 360, 100, 50, QXHR_DATA_MONO, 1, channel, 1});
  host.base.color_conv_ch_info_num = 1;
  host.base.p_color_conv_ch_info = &ccc;
  ASSERT_EQ(Describe(host), 0u) << page_.message();
  const HSCtrl copy = page_;
  // The original is emptied and the host's values are overwritten, so the expected results can
  // come only from lists that `copy` owns.
  page_ = HSCtrl();
  units[0] = maker[0] = value[0] = 0;

  const QXHR_CUSTOM_PARAM* copied = copy.conversions[0].p_custom_param;
  EXPECT_EQ(copied[0].id, 619);
  // 624 brought two values, but 625 applies to all inks of the printer and widens the list to
  // four.
  EXPECT_EQ(copied[0].num, 4) << "all records carry the list that the last one completes";
  // 25 percent is 256 units and replaces the 512 and 1024 that 624 had set, as all four inks are
  // colour inks.
  EXPECT_EQ(Ints(copied[0].the_value, copied[0].the_value + 4), (Ints{256, 256, 256, 256}));
  EXPECT_STREQ(reinterpret_cast<const char*>(copied[1].the_value), "abcde");
  EXPECT_EQ(copy.base.p_color_conv_ch_info[0].p_color_conv_ch_value[0], 9);
  // Compares addresses: the pointer has to lead into the copy's own list, not into the one it was
  // copied from.
  EXPECT_EQ(copy.images[0].p_data_ch_code, copy.image_codes[0].codes.data());
}

// The host gives bytes where the file says so. The modules and the trace must not read more than there is.
TEST(Page, TakesAHostsValuesInTheFilesType) {
  PrintModeFile file = PageModes();
  const auto define = [&](ParamIDInfo info, int32_t public_id) {
    info.public_id = public_id;
    file.Define(info);
  };
  // Redefines three parameters with other types than the hosts of the tests above use: the two ink
  // parameters as bytes, 613 as integers.
  define(BytesParam(kParamInkValues, {255}), 619);
  define(BytesParam(kParamInkAdjustPercents, {100}), 624);
  define(IntsParam(kParamMakerName, {}), 613);
  TestInstance instance(file, {{"LogLevel", "1"}});
  HostPage host;
  // Exactly as many bytes as the records announce. Read as int32_t, four values would need 16
  // bytes where there are 4.
  std::vector<uint8_t> units = {10, 20, 30, 250}, percents = {50, 100};
  std::vector<int32_t> block = {0x20, 7};
  const auto ints = [](std::vector<uint8_t>& bytes) { return reinterpret_cast<int32_t*>(bytes.data()); };
  QXHR_CUSTOM_PARAM custom[] = {{619, 4, ints(units)}, {613, 2, block.data()}, {624, 2, ints(percents)}};
  host.conversions[0].custom_param_num = 3;
  host.conversions[0].p_custom_param = custom;
  ASSERT_EQ(QXHR_StartJob(instance), 0u);
  ASSERT_EQ(host.Start(instance), 0u) << instance.ErrorText();

  const auto copied = [&](int32_t index) {
    const QXHR_CUSTOM_PARAM& param = instance->page().conversions[0].p_custom_param[index];
    // For 613 the copied record counts bytes: the two integers come back with a count of 8, hence
    // the division.
    return Ints(param.the_value, param.the_value + (param.id == 613 ? param.num / 4 : param.num));
  };
  // 619 is an ordinary parameter here, so its values are widened from bytes but not scaled. The
  // percentages of 624 are: 50 becomes 512, 100 becomes 1024.
  EXPECT_EQ(copied(0), (Ints{10, 20, 30, 250}));
  EXPECT_EQ(copied(1), block);
  EXPECT_EQ(copied(2), (Ints{512, 1024}));
  std::vector<uint8_t> log;
  ReadWholeFile(std::string(instance->trace().logger()->file_prefix) + "API.log", log);
  // The trace prints one number for each byte; four bytes taken as one integer would give a single
  // large number.
  EXPECT_NE(std::string(log.begin(), log.end()).find("the_value = 10 20 30 250 \n"), std::string::npos);
}

TEST_F(PageTest, LeavesOutSkippedPixels) {
  Set(kParamJobInkAmountCalcMode, {2});
  HostPage host;
  host.images[0].image_size_x = 1001;
  // A skip of 1 keeps one pixel of two: 1001 / 2 rounds up to 501, and the step doubles from 4 to
  // 8 bytes. At -1 and 0 nothing is left out.
  const struct { int32_t skip, width, pixel; } kCases[] = {{-1, 1001, 4}, {0, 1001, 4}, {1, 501, 8}};
  for (const auto& c : kCases) {
    Set(kParamJobInkAmountSkipPixel, {c.skip});
    ASSERT_EQ(Describe(host), 0u) << page_.message();
    EXPECT_EQ(page_.images[0].image_size_x, c.width);
    EXPECT_EQ(page_.images[0].bytes_for_next_pixel, c.pixel);
    // The host's own step stays 4 whatever is skipped, since the thinning is divided out again.
    EXPECT_EQ(page_.HostPixelBytes(page_.images[0]), 4);
  }
}

TEST(Page, MovesBandsDownOnTallerPages) {
  PrintModeFile file = TestModes();
  file.Define(IntParam(kParamBandOffsetOn, 1));
  file.Define(IntParam(kParamBandOffsetMode, 2));
  file.Define(IntParam(kParamBandOffsetRes, 360));
  file.Define(IntParam(kParamBandOffsetHeight, 1000));
  TestInstance instance(file);
  HostPage host;
  // The page has 1500 lines at 720 dpi. The mode asks for 1000 units of 1/360 inch, or 2000 lines,
  // so bands move down by 500.
  host.images[0].image_res_y = 720;
  host.images[0].image_size_y = 1500;
  ASSERT_EQ(QXHR_StartJob(instance), 0u);
  ASSERT_EQ(host.Start(instance), 0u) << instance.ErrorText();
  // Ten lines of 100 pixels at 4 bytes each, which matches the 400 bytes per line given to the
  // band.
  uint8_t pixels[4000];
  AREA_INFO area{{0, 0, 100, 10}, {0, 0, 100, 10}};
  BANDBMP_INFO band{pixels, 400, 0};
  ASSERT_EQ(QXHR_BandOut(instance, 1, &area, 1, &band), 0u) << instance.ErrorText();
  EXPECT_EQ(instance.job().areas[0].band_rect.top, 500);
  EXPECT_EQ(instance.job().areas[0].band_rect.bottom, 510);
  EXPECT_EQ(instance.job().areas[0].clip_rect.bottom, 10) << "relative to the band";
  EXPECT_EQ(instance->page().images[0].image_size_y, 2000);
}

TEST_F(PageTest, AddsExtraInksInTheOrderOfHalftoning) {
  PrintModeFile file = PageModes();
  file.Define(IntsParam(kParamLayerInks, {239, 240}));
  // Deliberately not in ascending order, so that the expected lists show whose order is kept.
  file.Define(IntsParam(kParamHalftoneOutInksetAll, {240, 203, 239, 201, 200, 202}));
  TestInstance instance(file);
  // The fixture's own instance lacks the extra inks, so the holder is turned to the store of this
  // one.
  page_.store = &instance->store();
  HostPage host;
  ASSERT_EQ(Describe(host), 0u) << page_.message();
  EXPECT_EQ(ToInts(page_.conversion_codes[0]), (Ints{240, 203, 239, 201, 200, 202}));
  // With a single ink named, 240 stays out, because it joins only lists that ask for all inks.
  host.inks[0] = 201;
  ASSERT_EQ(Describe(host), 0u) << page_.message();
  EXPECT_EQ(ToInts(page_.conversion_codes[0]), (Ints{239, 201})) << "239 goes with every list";
}

}  // namespace
}  // namespace qxhr
