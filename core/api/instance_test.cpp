// The exported functions as a host meets them: creation, call order, bands, details of failures.
#include <gmock/gmock.h>

#include <limits>

#include "common/file_io.h"
#include "core/api/instance_fixture.h"

namespace qxhr {
namespace {

// The odd start value makes a read that wrote nothing stand out in the comparison that follows.
int32_t Get(QxhrInstance* instance, int32_t id) {
  int32_t value = -12345, count = 1;
  EXPECT_EQ(QXHR_PrvGetValue(instance, id, &value, &count), 0u) << id;
  return value;
}

TEST(Creation, AnswersWhatIsWrongWithTheSettings) {
  InstanceFolder good(TestModes());
  const std::string folder = good.path();
  good.Write("no_modes.ini", std::string("HT=x\n"));
  good.Write("wrong_type.pmi", TdffImage({TdffTextOf(kPmiType, "QXMI")}));
  good.Write("wrong_type.ini", "PM=" + folder + "wrong_type.pmi\n");
  good.Write("empty.pmi", std::string());
  good.Write("empty.ini", std::string("PM=.\\empty.pmi\n"));
  // Each row differs from the good one in what its name tells. Where the expected code is combined
  // with an origin, the bits above the detail must name the file that failed; the other rows
  // expect the bare code.
  const struct {
    const char* name;
    std::string settings;
    int32_t spool_type;
    bool function;
    Result expected;
  } kCases[] = {
      {"good", good.settings(), -1, true, 0},
      {"no file", folder + "none.ini", -1, true, QXHR_ERR_FILE_OPEN | Result{kFromSettings}},
      {"no PM key", folder + "no_modes.ini", -1, true, QXHR_ERR_FILE_OPEN},
      {"type string", folder + "wrong_type.ini", -1, true, QXHR_ERR_FILE_TYPE | Result{kFromPrintModes}},
      {"empty file", folder + "empty.ini", -1, true, QXHR_ERR_FILE_TYPE},
      {"spool type 4", good.settings(), 4, true, QXHR_ERR_PARAM_OUTRANGE},
      {"no function", good.settings(), 1, false, QXHR_ERR_PARAM_NOT_SUPPORT},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    QxhrInstance instance(NotingJobCtrl::Make);
    EXPECT_EQ(
        instance.Initialize(c.settings.c_str(), c.spool_type, c.function ? &instance : nullptr, nullptr),
        c.expected);
  }
  // The address 1 is never followed, only compared: a creation that fails must leave the host's
  // handle as it was. The exported function also answers the bare code, while Initialize above
  // gives the same missing file with its origin.
  QxhrInstance* untouched = reinterpret_cast<QxhrInstance*>(1);
  EXPECT_EQ(QXHR_CreateInstance(&untouched, (folder + "none.ini").c_str(), &good, nullptr),
            Result{QXHR_ERR_FILE_OPEN});
  EXPECT_EQ(untouched, reinterpret_cast<QxhrInstance*>(1));
}

TEST(Creation, ListsTheModesOfItsSpoolType) {
  PrintModeFile file = TestModes();
  // The first mode is for spool types 2 and 3 only, and the instance is created with type 0, so
  // this mode must be missing from the list. The third mode copies the second one's values and
  // must appear.
  file.modes[0].values[0] = TdffIntsOf(kParamModeSpoolTypes, {2, 3});
  file.modes.push_back({.number = 3, .values = file.modes[1].values});
  file.info_ids = {kParamPageResX, kParamModeSpoolTypes};
  TestInstance instance(file, {{"DefSpoolType", "0"}});
  ASSERT_EQ(instance.created(), 0u);
  EXPECT_EQ(Get(instance, kParamPrintModeCount), 2);
  int32_t count = 0;
  // Asking with a null buffer fails but fills in the count, which then sizes the vector. That
  // vector also serves as the buffer for the two identifiers below.
  EXPECT_EQ(QXHR_EnumPmIndex(instance, nullptr, &count), Result{QXHR_ERR_BUFFER_SHORT});
  std::vector<int32_t> modes(static_cast<size_t>(count));
  EXPECT_EQ(QXHR_EnumPmIndex(instance, modes.data(), &count), 0u);
  EXPECT_EQ(modes, (std::vector<int32_t>{2, 3}));
  EXPECT_EQ(QXHR_EnumPmInfoID(instance, modes.data(), &count), 0u);
  EXPECT_EQ(modes, (std::vector<int32_t>{200, 0})) << "only print modes know the second one";
  // The count still holds 2 from the call before, so the 0 checked next shows that the failing
  // call reset it.
  EXPECT_NE(QXHR_GetPmInfoValue(instance, 99, 200, modes.data(), &count), 0u) << "no such print mode";
  EXPECT_EQ(count, 0);
}

TEST(Reinitialising, KeepsWhatTheInstanceKnows) {
  PrintModeFile file = TestModes();
  // No mode fits the file's own default, so the count of 2 after the rebuild can come only from
  // the instance's spool type being written back.
  for (PrintModeFile::Mode& mode : file.modes)
    mode.values[0] = TdffIntsOf(kParamModeSpoolTypes, {QXHR_SPOOL_HALFTONE});  // the file's default is 0
  file.modes[0].values[2] = TdffIntsOf(kParamPageResX, {1440});
  ParamIDInfo rebuild = IntParam(kParamReinitialise, 0);
  rebuild.type = kParamSint16;
  file.Define(rebuild);
  TestInstance instance(file, {}, QXHR_SPOOL_HALFTONE);
  ASSERT_EQ(instance.created(), 0u);
  int32_t value = 7;
  EXPECT_EQ(QXHR_PrvSetValue(instance, kParamCoreVersionNumber, &value, 1), 0u);
  // The low 16 bits of 0x10000 are 0, so the store sees the switch as off. The 7 written just
  // before would be lost if a rebuild took place.
  EXPECT_EQ(QXHR_PrvSetValue(instance, kParamReinitialise, &(value = 0x10000), 1), 0u);
  EXPECT_EQ(Get(instance, kParamCoreVersionNumber), 7) << "0 in 16 bits: nothing changes";
  EXPECT_EQ(QXHR_PrvSetValue(instance, kParamReinitialise, &(value = 1), 1), 0u);
  EXPECT_EQ(Get(instance, kParamCoreVersionNumber), 300);
  EXPECT_EQ(Get(instance, kParamPrintModeCount), 2);
  EXPECT_EQ(Get(instance, kParamPageResX), 1440) << "the print mode is in force";

  ASSERT_EQ(QXHR_StartJob(instance), 0u);
  ASSERT_EQ(QXHR_StartRepeatMode(instance), 0u);
  // Set past the host's interface, so that the rebuild meets a counter in the middle of a job. The
  // value written next is still the 1 from above.
  instance->store().SetNumber(kParamLayerCounter, 3);
  EXPECT_EQ(QXHR_PrvSetValue(instance, kParamReinitialise, &value, 1), 0u);
  EXPECT_EQ(Get(instance, kParamFirstLayerDone), 1) << "its command has gone out";
  EXPECT_EQ(Get(instance, kParamLayerCounter), 3);
}

// The handle is checked before anything behind it is touched. The two IDF functions answer an
// internal error, unlike the others in this list.
TEST(Exports, RefuseNullHandles) {
  const Result kRefused = QXHR_ERR_PARAM_NOT_SUPPORT;
  int32_t number = 0;
  AREA_INFO area{};
  BANDBMP_INFO band{};
  BANDBMP_INFO2 band2{};
  EXPECT_EQ(QXHR_CreateInstance(nullptr, "", nullptr, nullptr), kRefused);
  EXPECT_EQ(QXHR_DeleteInstance(nullptr), kRefused);
  EXPECT_EQ(QXHR_StartJob(nullptr), kRefused);
  EXPECT_EQ(QXHR_StartPage(nullptr, nullptr, 0, nullptr, 0, nullptr), kRefused);
  EXPECT_EQ(QXHR_BandOut(nullptr, 1, &area, 1, &band), kRefused);
  EXPECT_EQ(QXHR_BandOut2(nullptr, 1, &area, 1, &band2, 0), kRefused);
  EXPECT_EQ(QXHR_HtBandOutIA(nullptr, 1, &area, 1, &band2, 0), kRefused);
  EXPECT_EQ(QXHR_GetValue(nullptr, 102, &number, &number), kRefused);
  EXPECT_EQ(QXHR_PrvSetValue(nullptr, 102, &number, 1), kRefused);
  EXPECT_EQ(QXHR_EnumPmIndex(nullptr, nullptr, &number), kRefused);
  EXPECT_EQ(QXHR_GetErrDetails(nullptr, &number, &number, nullptr), kRefused);
  EXPECT_EQ(QXHR_PrvReqResourece(nullptr, 0, nullptr, nullptr), kRefused);
  EXPECT_EQ(QXHR_GetNozzleNoIA(nullptr, 1, &number, &number, &area), kRefused);
  EXPECT_EQ(QXHR_PrvGetIDFData1(nullptr, nullptr, nullptr), Result{QXHR_ERR_INTERNAL});
  EXPECT_EQ(QXHR_PrvGetIDFData2(nullptr, nullptr, nullptr, nullptr, nullptr), Result{QXHR_ERR_INTERNAL});
}

TEST(CallOrder, HoldsThroughAJobWithRepeats) {
  TestInstance instance;
  ASSERT_EQ(instance.created(), 0u);
  HostPage page;
  const Result kOrder = QXHR_ERR_CALL_ORDER;
  // Ten lines of 400 bytes, 4 bytes for each of the 100 pixels, fill the buffer exactly.
  const auto band = [&] {
    AREA_INFO area{{0, 0, 100, 10}, {-1, -1, -1, -1}};
    uint8_t pixels[4000];
    BANDBMP_INFO bitmap{pixels, 400, 0};
    return QXHR_BandOut(instance, 1, &area, 1, &bitmap);
  };
  int32_t mode = 1, count = 1;

  // Before StartJob nothing that belongs to a job is accepted, and once it is open a second
  // StartJob is refused as well. A band needs an open page besides.
  EXPECT_EQ(QXHR_EndJob(instance), kOrder);
  EXPECT_EQ(page.Start(instance), kOrder);
  EXPECT_EQ(QXHR_StartRepeatMode(instance), kOrder);
  EXPECT_EQ(QXHR_StartJob(instance), 0u);
  EXPECT_EQ(QXHR_StartJob(instance), kOrder);
  EXPECT_EQ(band(), kOrder);

  // The value 99 is out of range. Had the refused call moved the state on, the start with 7 below
  // would answer a call order error.
  page.conversions[0].color_reproduction = 99;  // a refused page leaves the job as it was
  EXPECT_EQ(page.Start(instance), Result{QXHR_ERR_PARAM_OUTRANGE});
  page.conversions[0].color_reproduction = 7;
  EXPECT_EQ(page.Start(instance), 0u) << instance.ErrorText();
  // The text of the refusal must be gone after a call that succeeded.
  EXPECT_EQ(instance.ErrorText(), "");
  EXPECT_EQ(Get(instance, kParamColorReproduction), 7);
  EXPECT_EQ(band(), 0u) << instance.ErrorText();
  // Within a page parameters can be read but not written, and the job cannot be ended before the
  // page is.
  EXPECT_EQ(QXHR_SetValue(instance, 102, &mode, 1), kOrder);
  EXPECT_EQ(QXHR_GetValue(instance, 102, &mode, &count), 0u);
  EXPECT_EQ(QXHR_EndJob(instance), kOrder);
  EXPECT_EQ(QXHR_EndPage(instance, 1), 0u);

  // While repeat mode is on, EndJob is refused even between pages. After the first page a further
  // one is accepted only once DoRepeat was called, and EndRepeatMode has to come before EndJob.
  EXPECT_EQ(QXHR_StartRepeatMode(instance), 0u);
  EXPECT_EQ(QXHR_EndJob(instance), kOrder);
  EXPECT_EQ(page.Start(instance), 0u);
  EXPECT_EQ(QXHR_EndPage(instance, 1), 0u);
  EXPECT_EQ(page.Start(instance), kOrder);
  EXPECT_EQ(QXHR_DoRepeat(instance), 0u);
  EXPECT_EQ(page.Start(instance), 0u);
  EXPECT_EQ(QXHR_EndPage(instance, 1), 0u);
  EXPECT_EQ(QXHR_EndRepeatMode(instance), 0u);
  EXPECT_EQ(QXHR_EndJob(instance), 0u);
}

TEST(Failures, KeepTheirDetailsAndTheState) {
  TestInstance instance;
  int32_t origin = 0, detail = 0;
  // Makes the job controller answer the given code to StartJob, then fetches the details at once,
  // because the next call on the instance may replace them.
  const auto fail = [&](Result code) {
    instance.job().answer = code;
    const Result host = QXHR_StartJob(instance);
    QXHR_GetErrDetails(instance, &origin, &detail, nullptr);
    return host;
  };
  // The code falls into three parts: 0x0C000000 is what the host gets, 0x00100000 is the origin
  // and 0x1234 the detail.
  EXPECT_EQ(fail(0x0C101234), Result{QXHR_ERR_RESOURCE});
  EXPECT_EQ(origin, 0x00100000);
  EXPECT_EQ(detail, 0x1234);
  // With the main code taken alone, 0x00201200 would give 0 and look like success, so the host
  // must get an internal error while the detail 0x1200 is kept.
  EXPECT_EQ(fail(0x00201200), Result{QXHR_ERR_INTERNAL}) << "a code without a main code is no success";
  EXPECT_EQ(detail, 0x1200);
  EXPECT_EQ(fail(0), 0u) << "the failed calls left the job closed";

  instance.job().answer = QXHR_ERR_OUTPUT;
  // The job controller's error reaches the caller, yet the controller is gone afterwards. The
  // calls below therefore find none and answer an internal error, however often they are repeated.
  EXPECT_EQ(instance->DeleteInstance(), Result{QXHR_ERR_OUTPUT});
  for (int i = 0; i < 2; ++i) EXPECT_EQ(QXHR_DeleteInstance(instance), Result{QXHR_ERR_INTERNAL});
  EXPECT_EQ(QXHR_EndJob(instance), Result{QXHR_ERR_INTERNAL});
  EXPECT_EQ(instance.ErrorText(), "JobCtrl is QX_NULL (Job Controler)\n");
}

TEST(Bands, PlanesBeginAtTheChannelsOfTheFirstPixel) {
  TestInstance instance;
  std::vector<uint8_t> pixels(100 * 8 * 10);
  uint8_t* const p = pixels.data();
  // BandOut gets one buffer and must work out where each channel begins: one byte further for each
  // channel, so p to p + 3 with object types and p to p + 2 without. BandOut2 gets the pointers
  // ready made and must arrive at the same list.
  const struct {
    const char* name;
    int32_t data_type, pixel_bytes;
    std::vector<uint8_t*> planes;
  } kCases[] = {
      {"RGB with object types", QXHR_DATA_RGB, 4, {p, p + 1, p + 2, p + 3}},
      {"RGB alone", QXHR_DATA_RGB, 3, {p, p + 1, p + 2}},
  };
  ASSERT_EQ(QXHR_StartJob(instance), 0u);
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    HostPage page;
    page.images[0].data_type = c.data_type;
    page.images[0].bytes_for_next_pixel = c.pixel_bytes;
    ASSERT_EQ(page.Start(instance), 0u) << instance.ErrorText();
    AREA_INFO area{{0, 0, 100, 10}, {-1, -1, -1, -1}};
    BANDBMP_INFO band{p, 100 * c.pixel_bytes, 0};
    EXPECT_EQ(QXHR_BandOut(instance, 1, &area, 1, &band), 0u) << instance.ErrorText();
    EXPECT_EQ(instance.job().planes.at(0), c.planes);
    // Of exactly three elements, so that reading a fourth would run past its end. The case with
    // object types passes its own four pointers instead.
    uint8_t* given[3] = {p, p + 1, p + 2};  // no fourth pointer is read when there is no such plane
    BANDBMP_INFO2 band2{c.pixel_bytes == 3 ? given : const_cast<uint8_t**>(c.planes.data()), 300, 0};
    EXPECT_EQ(QXHR_BandOut2(instance, 1, &area, 1, &band2, 0), 0u) << instance.ErrorText();
    EXPECT_EQ(instance.job().planes.at(0), c.planes);
    EXPECT_EQ(QXHR_EndPage(instance, 1), 0u);
  }
}

// Where the channels lie side by side; planes may be as far apart as they like.
TEST(Bands, HaveRoomForAllChannelsInAPixel) {
  PrintModeFile file = TestModes();
  // The negative data type stands for the same channels with 16 bits each, and the print modes
  // must list it or the page would not be usable.
  file.Define(IntsParam(kParamSupportedDataTypes, {QXHR_DATA_RGB, -QXHR_DATA_RGB}));
  TestInstance instance(file);
  ASSERT_EQ(QXHR_StartJob(instance), 0u);
  // Three channels of 16 bits need 6 bytes, so 6 passes and 3 does not; three of 8 bits need 3, so
  // 2 is too few. An empty text marks the case that must succeed.
  const struct {
    int32_t data_type, pixel_bytes;
    const char* text;
  } kCases[] = {
      {-QXHR_DATA_RGB, 6, ""},
      {-QXHR_DATA_RGB, 3, "IMAGE_INFO[0] bytes_for_next_pixel (3): too few for the channels\n"},
      {QXHR_DATA_RGB, 2, "IMAGE_INFO[0] bytes_for_next_pixel (2): too few for the channels\n"},
  };
  for (const auto& c : kCases) {
    HostPage page;
    page.images[0].data_type = c.data_type;
    page.images[0].bytes_for_next_pixel = c.pixel_bytes;
    // The page itself starts in each case. A pixel that is too small is noticed only by BandOut,
    // since a host that sends planes through BandOut2 may use the same description.
    ASSERT_EQ(page.Start(instance), 0u) << instance.ErrorText();
    uint8_t pixels[6000];
    // The fourth plane is null and BandOut2 must still accept the band.
    uint8_t* planes[4] = {pixels, pixels, pixels, nullptr};
    AREA_INFO area{{0, 0, 100, 10}, {-1, -1, -1, -1}};
    BANDBMP_INFO band{pixels, 100 * c.pixel_bytes, 0};
    BANDBMP_INFO2 band2{planes, 100 * c.pixel_bytes, 0};
    EXPECT_EQ(QXHR_BandOut(instance, 1, &area, 1, &band), *c.text ? uint32_t{QXHR_ERR_PARAM_OUTRANGE} : 0u);
    EXPECT_EQ(instance.ErrorText(), c.text);
    EXPECT_EQ(QXHR_BandOut2(instance, 1, &area, 1, &band2, 0), 0u) << instance.ErrorText();
    EXPECT_EQ(QXHR_EndPage(instance, 1), 0u);
  }
}

TEST(Bands, AreRefusedBeforeAnythingIsRead) {
  TestInstance instance;
  HostPage page;
  ASSERT_EQ(QXHR_StartJob(instance), 0u);
  ASSERT_EQ(page.Start(instance), 0u) << instance.ErrorText();
  AREA_INFO area{{0, 0, 100, 10}, {-1, -1, -1, -1}};
  uint8_t pixels[4000];
  uint8_t* planes[4] = {pixels, pixels, pixels, pixels};
  BANDBMP_INFO2 bands[2] = {{planes, 400, 0}, {planes, 400, 0}};
  const Result kRange = QXHR_ERR_PARAM_OUTRANGE, kNull = QXHR_ERR_PARAM_NOT_SUPPORT;

  // Each call breaks one rule, and the text shows which check answered. There is only one area and
  // two bands in memory, so a count of 17 has to be refused before the array is walked.
  EXPECT_EQ(QXHR_BandOut2(instance, 0, &area, 1, bands, 0), kRange);
  EXPECT_EQ(QXHR_BandOut2(instance, 17, &area, 1, bands, 0), kRange);
  EXPECT_EQ(instance.ErrorText(), "area_info num(17) <= 16\n");
  // The page has one image, so two bands do not match it, although both are valid. HtBandOutIA has
  // its own limit of one band and words it differently.
  EXPECT_EQ(QXHR_BandOut2(instance, 1, &area, 2, bands, 0), kRange);
  EXPECT_EQ(instance.ErrorText(), "image_info_num(1) != bandbmp_info_num(2)\n");
  EXPECT_EQ(QXHR_HtBandOutIA(instance, 1, &area, 2, bands, 0), kRange);
  EXPECT_EQ(instance.ErrorText(), "bandbmp_info num(2) <= 1\n");
  bands[0].bytes_for_next_line = 0;
  EXPECT_EQ(QXHR_BandOut2(instance, 1, &area, 1, bands, 0), kRange);
  EXPECT_EQ(instance.ErrorText(), "bandbmp_info[0].bytes_for_next_line(0) >= 1]\n");
  // The line length is made valid again, so the null pointer is the only thing left to complain
  // about. Null gives another code than a number out of range.
  bands[0] = {nullptr, 400, 0};
  EXPECT_EQ(QXHR_BandOut2(instance, 1, &area, 1, bands, 0), kNull);
  BANDBMP_INFO band{nullptr, 400, 0};
  EXPECT_EQ(QXHR_BandOut(instance, 1, &area, 1, &band), kNull);
  EXPECT_EQ(QXHR_BandOut(instance, 1, nullptr, 1, &band), kNull);
}

// The job controller answers the first byte that it gets of each.
TEST(ColourSamples, AreAsLongAsTheirChannels) {
  PrintModeFile file = TestModes();
  file.Define(IntsParam(kParamSupportedDataTypes,
                        {QXHR_DATA_RGB, -QXHR_DATA_RGB, QXHR_DATA_MONO, QXHR_DATA_HALFTONED}));
  file.Define(IntsParam(kParamSupportedChannelCodes, {QXHR_CH_RGB, QXHR_CH_MARKED_MONO, 200}));
  TestInstance instance(file);
  // The samples count upwards, so an answer tells at which byte a pixel was taken to begin. The
  // output has room for four pixels of four inks.
  uint8_t samples[12] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, inks[16];
  const auto convert = [&](int32_t size) {
    // 99 marks bytes that were not written; it is no value among the samples, and the loop that
    // collects the answers stops at it.
    std::fill(std::begin(inks), std::end(inks), uint8_t{99});
    void* output = inks;
    QXHR_IDF_INPUT input{samples, size};
    return QXHR_PrvGetIDFData1(instance, &output, &input);
  };
  ASSERT_EQ(QXHR_StartJob(instance), 0u);
  // With a job but no page there is no image to tell the size of a pixel.
  EXPECT_EQ(convert(9), Result{QXHR_ERR_CALL_ORDER});
  // Twelve bytes at a step of 4 give three pixels beginning at 1, 5 and 9; at a step of 3 they
  // give four. With 16 bits the step is 6: the bytes 1 and 2 form 0x0201 = 513, and 513 / 257 is
  // nearest to 2; the bytes 7 and 8 give 8 likewise.
  const struct {
    const char* name;
    int32_t data_type, pixel_bytes;
    std::vector<uint8_t> answers;
    bool behind_mask = false;
  } kCases[] = {
      {"pixels with object types", QXHR_DATA_RGB, 4, {1, 5, 9}},
      {"planes", QXHR_DATA_RGB, 1, {1, 4, 7, 10}},
      {"16 bits, as the nearest of 8", -QXHR_DATA_RGB, 6, {2, 8}},
      {"planes of 16 bits", -QXHR_DATA_RGB, 2, {2, 8}},
      {"of a picture behind a mask", QXHR_DATA_RGB, 3, {1, 4, 7, 10}, true},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    HostPage page;
    int32_t mask = QXHR_CH_MARKED_MONO;
    page.images[0].data_type = c.data_type;
    page.images[0].bytes_for_next_pixel = c.pixel_bytes;
    // The mask goes in front and moves the picture to index 1, which the conversion is then
    // pointed at. Reading the first image instead would take the mask's single channel and give
    // other steps.
    if (c.behind_mask)
      page.images.insert(page.images.begin(), {360, 360, 100, 50, QXHR_DATA_MONO, 1, &mask, 1});
    page.conversions[0].image_index = c.behind_mask;
    ASSERT_EQ(page.Start(instance), 0u) << instance.ErrorText();
    EXPECT_EQ(convert(12), 0u);
    std::vector<uint8_t> answers;
    // Each pixel fills four inks, so every fourth byte is the first of its pixel.
    for (size_t i = 0; i < std::size(inks) && inks[i] != 99; i += 4) answers.push_back(inks[i]);
    EXPECT_EQ(answers, c.answers);
    EXPECT_EQ(QXHR_EndPage(instance, 1), 0u);
  }

  HostPage page;
  page.channels[0] = 200;  // halftoned pixels have no size in bytes
  page.images[0] = {720, 720, 100, 50, QXHR_DATA_HALFTONED, 1, page.channels.data(), -1};
  ASSERT_EQ(page.Start(instance), 0u) << instance.ErrorText();
  // The size would be refused for any other use, but for halftoned data the call returns before it
  // looks at it.
  EXPECT_EQ(convert(std::numeric_limits<int32_t>::min()), 0u);
}

TEST(Trace, WritesCallsAndDumpsOnlyBandsOnThePage) {
  TestInstance instance(TestModes(), {{"LogLevel", "2"}});  // 2: band images
  ASSERT_EQ(QXHR_StartJob(instance), 0u);
  HostPage page;
  ASSERT_EQ(page.Start(instance), 0u) << instance.ErrorText();
  // 410 * 9 + 400 = 4090 bytes. A dump that took ten full lines of 410 would read 10 bytes past
  // the end.
  std::vector<uint8_t> pixels(410 * 9 + 400, 7);  // the last line without the gap behind it
  BANDBMP_INFO band{pixels.data(), 410, 0};
  for (const int32_t top : {0, 10, 45}) {  // the last one leaves the page
    AREA_INFO area{{0, top, 100, top + 10}, {-1, -1, -1, -1}};
    QXHR_BandOut(instance, 1, &area, 1, &band);
  }
  {
    // Stands for a host that calls back from within its own function. While the object lives, the
    // band must be refused and must not reach the dump; the block ends its life before the files
    // are checked.
    const HostCall from_within(instance->store(), HostCall::kHosts);
    AREA_INFO area{{0, 0, 100, 10}, {-1, -1, -1, -1}};
    uint8_t* planes[] = {pixels.data(), pixels.data(), pixels.data(), pixels.data()};
    BANDBMP_INFO2 refused{planes, 410, 0};
    EXPECT_EQ(QXHR_BandOut2(instance, 1, &area, 1, &refused, 0), uint32_t{QXHR_ERR_CALL_ORDER});
  }
  const std::string prefix = instance->trace().logger()->file_prefix;
  ASSERT_NE(prefix, "");
  // Two bands of ten lines with 410 bytes each. The band that leaves the page and the refused one
  // have added nothing.
  EXPECT_EQ(std::filesystem::file_size(prefix + "IMG_p1_i0.dat"), 410u * 20);
  EXPECT_TRUE(std::filesystem::exists(prefix + "API.log"));
  EXPECT_TRUE(std::filesystem::exists(prefix + "TableInfo.log"));
}

TEST(Trace, TellsWhatTheHostAskedFor) {
  TestInstance instance;
  int32_t mode = 0, count = 1;
  // Either pointer may be null. Without a count the values cannot be written out, so the first of
  // the two null-count cases expects no line for them at all.
  const struct {
    void* values;
    int32_t* count;
    const char* lines;
  } kCases[] = {
      {&mode, &count, "\t p_value_num = 1\n\t p_value = 1 \n"},
      {nullptr, &count, "\t p_value_num = 1\n\t p_value = NULL\n"},
      {&mode, nullptr, "\t p_value_num = NULL\n"},
      {nullptr, nullptr, "\t p_value_num = NULL\n\t p_value = NULL\n"},
  };
  for (const auto& c : kCases) QXHR_GetValue(instance, 102, c.values, c.count);
  std::vector<uint8_t> log;
  ReadWholeFile(instance->trace().logger()->file_prefix + std::string("API.log"), log);
  // Each expected text runs on to the return code, so a line too many between them would be found
  // as well as one missing.
  for (const auto& c : kCases)
    EXPECT_THAT(std::string(log.begin(), log.end()),
                testing::HasSubstr(" (102)\n" + std::string(c.lines) + "\t return_code"));
}

}  // namespace
}  // namespace qxhr
