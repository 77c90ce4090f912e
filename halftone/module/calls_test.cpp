// The exported functions around the page: refusals and their messages, sizes, when an engine may stay, files.
#include <gtest/gtest.h>

#include "common/tdff.h"
#include "halftone/engine/resource_maker.h"
#include "halftone/module/halftone_host.h"
#include "halftone/module/ht_engine.h"

namespace qxhr {
namespace {

// Every call gets a null handle, yet the answers differ: ending a page reports QXHR_ERR_MEMORY,
// and terminating nothing succeeds with 0. The other three report QXHR_ERR_PARAM.
TEST(HalftoneCalls, NullHandlesAreRefused) {
  uint32_t number = 0;
  EXPECT_EQ(HTIF_EndPage(nullptr), QXHR_ERR_MEMORY);
  EXPECT_EQ(HTIF_Terminate(nullptr), 0u);
  EXPECT_EQ(HTIF_StartPage(nullptr, nullptr), QXHR_ERR_PARAM);
  EXPECT_EQ(HTIF_GetProcessLine(nullptr, &number), QXHR_ERR_PARAM);
  EXPECT_EQ(HTIF_Initialize(nullptr, nullptr), QXHR_ERR_PARAM);
}

// Each case starts a job that works, changes the host and starts again, so the refusal meets an
// object that already exists. The table holds the expected result and the exact last message; an
// empty string means that the refusal leaves no text.
TEST(HalftoneCalls, JobsThatCannotBePrintedAreRefused) {
  struct Case {
    // For refusals by the halftone engine, the low 16 bits of the result are its own code, which
    // the message shows in decimal: 0x7F10EA63 ends in EA63h, 60003, and 0x7F104E28 ends in 4E28h,
    // 20008.
    const char* name;
    void (*prepare)(HalftoneHost& host);
    uint32_t result;
    const char* message;
  };
  // Both are static because the cases are plain function pointers: their lambdas can't capture,
  // but may name static variables. The host also keeps a pointer to the parameter after prepare
  // has returned.
  static int32_t custom_value = 1;
  static QXHR_CUSTOM_PARAM custom = {624, 1, &custom_value};
  const Case cases[] = {
      {"no source inks", [](HalftoneHost& h) { h.Remove(kParamSourceInksetAll); }, 0x05000000,
       "HT: GetValue(INKSET_ALL(src)) inkcode can't get"},
      {"no printer inks", [](HalftoneHost& h) { h.Remove(kParamPrintInksetAll); }, 0x05000000,
       "HT: GetValue(INKSET_ALL(prt)) inkcode can't get"},
      {"no input inks", [](HalftoneHost& h) { h.Remove(kParamInksetRgb); }, 0x05000000,
       "HT: GetValue(RGBSET_ALL) inkcode can't get"},
      {"no resource set", [](HalftoneHost& h) { h.Remove(kParamPrintModeIndex); }, 0x0A000000, ""},
      {"no brightness", [](HalftoneHost& h) { h.Remove(kParamBrightness); }, 0x03000000,
       "HT: color control parameter error"},
      {"no resource file",
       [](HalftoneHost& h) { h.SetText(kParamHalftoneResource, h.folder.path() + "none"); }, 0x7F10EA63,
       "HT: Halftone Module StartJob Error(60003:0)"},
      {"no such output type", [](HalftoneHost& h) { h.Set(kParamOutputType, 21); }, 0x7F104E28,
       "HT: Halftone Module Initialize Error(20008:0)"},
      {"adjustment for white ink", [](HalftoneHost& h) { h.Set(kParamLutAdjust, 1); }, 0x7F10C36F, ""},
      {"other reductions of white ink than the last job's",
       [](HalftoneHost& h) {
         // This case needs a job of its own first. The start in the middle must succeed with
         // adjustment and output type set; the rates change only afterwards, so the start at the
         // end of the loop differs from the last job in them alone.
         h.Set(kParamLutAdjust, 1);
         h.Set(kParamLutOutputType, 1);
         ASSERT_EQ(h.Initialize(), 0u);
         // Sets each parameter from the first id to the last, so it relies on these ids being
         // consecutive. A new id placed between them would be set to 1 as well.
         for (int32_t id = kParamLutReductionRate; id <= kParamLutRate; ++id) h.Set(id, 1);
       },
       0x7F10C355, ""},
      {"ink order wider than bytes",
       [](HalftoneHost& h) {
         // The order is read as bytes elsewhere, and SetList stores wider elements. The message
         // names the parameter by its number, 1626.
         h.SetList(kParamInkOrder, {0});
         h.Set(kParamGamma, 100);  // needs a new engine
       },
       0x05000000, "HT: parameter 1626 has too wide elements"},
      {"added resources without a folder", [](HalftoneHost& h) { h.Set(kParamPrintModeIndex, 100000001); },
       0x0A000000, "HT: resource initialize error"},
      {"added resources without their file",
       [](HalftoneHost& h) {
         // The same index as in the case above, now with a folder that exists but holds no file
         // for this set. The message stays the same and only the result tells the two apart:
         // 0x0A000000 without a folder, 0x0C000000 without the file.
         h.Set(kParamPrintModeIndex, 100000001);
         h.SetText(kParamSecondPrintModeFolder, h.folder.path());
       },
       0x0C000000, "HT: resource initialize error"},
      {"odd scale", [](HalftoneHost& h) { h.Set(kParamHalftoneResX, 420); }, 0x03000000,
       "HT: input resolution error"},
      {"five colour channels", [](HalftoneHost& h) { h.image.data_ch_num = 5; }, 0x04000000,
       "HT: input type error"},
      {"unknown custom parameter",
       [](HalftoneHost& h) {
         h.conversion.custom_param_num = 1;
         h.conversion.p_custom_param = &custom;
       },
       0x03000000, "HT: CUSTOM_PARAM ID error"},
      {"image index outside the list", [](HalftoneHost& h) { h.conversion.image_index = 1; }, 0x7F000000, ""},
      {"output ink outside the set", [](HalftoneHost& h) { h.inks[2] = 299; }, 0x0A000000, ""},
      {"image without width", [](HalftoneHost& h) { h.image.image_size_x = 0; }, 0x0A000000, ""},
      {"enormous width", [](HalftoneHost& h) { h.image.image_size_x = INT32_MAX; }, 0x0A000000, ""},
      {"printer id longer than its parameter",
       [](HalftoneHost& h) {
         h.SetBytes(kParamPrinterIdBlock, {0x20, 9, 1});
       },
       0x03000000, "HT: color control parameter error"},
      {"calibration table longer than its parameter",
       [](HalftoneHost& h) {
         h.SetBytes(kParamCalibrationTable, {200, 0, 0, 0, 1});
       },
       0x03000000, "HT: color control parameter error"},
      {"calibration table shorter than its length field",
       [](HalftoneHost& h) {
         h.SetBytes(kParamCalibrationTable, {3, 0, 0, 0, 1});
       },
       0x03000000, "HT: color control parameter error"},
      {"colours longer than their parameter",
       [](HalftoneHost& h) {
         h.SetBytes(kParamSpotColorTable, {4, 1, 255, 0, 1});
       },
       0x03000000, "HT: spot color table error"},
      {"the same for a table block",
       [](HalftoneHost& h) {
         // The bytes are those of the case above. With both switches on, the message ends in SLUT,
         // which shows that the colours were refused on the way to the table block and not on the
         // usual one.
         h.init.stacked_mode = h.init.slut_engine_enable = 1;
         h.SetBytes(kParamSpotColorTable, {4, 1, 255, 0, 1});
       },
       0x03000000, "HT: spot color table error SLUT"},
      {"ink limit without a list of the inks that count",
       [](HalftoneHost& h) {
         // The limit alone is enough for the refusal: with ink planes, a limit of 200 needs a
         // parameter that says which inks it adds up.
         h.UseInkPlanes();
         h.Set(kParamInkLimitPercent, 200);
       },
       0x7F000000, "No parameter says which inks count for ink limits and layers"},
      {"more channels than a record takes", [](HalftoneHost& h) { h.init.color_conv_ch_info_num = 11; },
       0x0A000000, "HT: more than 10 conversion channels and switching images"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // A fresh host for each case keeps the changes of one case out of the next.
    HalftoneHost host(16, 16);
    // No trace flag is set, and the last message is noted all the same, as the comparison at the
    // end of the loop shows.
    host.TurnLogOn(0);
    EXPECT_EQ(host.Initialize(), 0u);
    c.prepare(host);
    uint32_t need = 0;
    // The check succeeds even for jobs that the start then refuses: it answers whether a new start
    // is needed, not whether that start will work. The value of need is left open here.
    EXPECT_EQ(HTIF_ReInitCheck(host.handle, &host.init, &need), 0u);
    EXPECT_EQ(host.Initialize(), c.result);
    // A refused start also ends the object of the job before, so the host is left with a null
    // handle and not with the old engine.
    EXPECT_EQ(host.handle, nullptr);
    EXPECT_STREQ(host.log.last_error, c.message);
  }
}

// Checks the sizes against rows worked out by hand. The expected bytes fit output at 600 dots per
// inch, rounded up to 4 bytes. An image of 100 pixels at 600 with 1 bit takes 100 bits, 13 bytes,
// so 16. At 400 it becomes 150 dots, 19 bytes, so 20; at 1200 it becomes 50 dots, 7 bytes, so 8.
TEST(HalftoneCalls, BuffersHoldWhatACallWrites) {
  struct Case {
    int32_t image_resolution, bits, row_bytes;
  };
  for (const Case& c : {Case{600, 1, 16}, {600, 2, 28}, {300, 1, 28}, {400, 1, 20}, {1200, 1, 8}}) {
    HalftoneHost host(100, 10);
    host.image.image_res_x = c.image_resolution;
    host.Set(kParamHalftoneBitsPerColor, c.bits);
    ASSERT_EQ(host.Initialize(), 0u);
    uint32_t size = 0, lines = 0;
    // Zero for both counts asks for the usual amount, 2 rows of 4 inks. For 16 bytes a row that is
    // 2 * 4 * 16 = 128. The call below gives its own counts, 5 and 3, which makes 240.
    EXPECT_EQ(HTIF_GetOutputBufferSize(host.handle, &size, 0, 0), 0u);
    EXPECT_EQ(size, static_cast<uint32_t>(2 * 4 * c.row_bytes));
    EXPECT_EQ(HTIF_GetOutputBufferSize(host.handle, &size, 5, 3), 0u);
    EXPECT_EQ(size, static_cast<uint32_t>(5 * 3 * c.row_bytes));
    EXPECT_EQ(HTIF_GetOutBufSizeInHtBuf(host.handle, &size, &lines), 0u);
    EXPECT_EQ(size, static_cast<uint32_t>(2 * 4 * c.row_bytes));
    EXPECT_EQ(lines, 2u);
  }
  HalftoneHost host(100, 10);
  ASSERT_EQ(host.Initialize(), 0u);
  uint32_t size = 7;
  EXPECT_EQ(HTIF_GetInkBufferSize(host.handle, &size, 3, 0), 0u);
  EXPECT_EQ(size, 1600u);
  // The two counts alone multiply to 2^28 * 16 = 2^32, which is 0 in 32 bits. The call must notice
  // that instead of returning a small size that wrapped around.
  EXPECT_EQ(HTIF_GetOutputBufferSize(host.handle, &size, 1 << 28, 16), QXHR_ERR_MEMORY);
  // The size was 1600 before. It is cleared on failure, so a host that overlooks the result
  // doesn't allocate by an old value.
  EXPECT_EQ(size, 0u);
  EXPECT_EQ(HTIF_GetOutputBufferSize(host.handle, nullptr, 1, 1), QXHR_ERR_PARAM);
}

// Starts a job, changes one thing and asks whether the running engine may stay: 0 means it may, 1
// means a new start is needed. Whatever the answer, the changed job must still print all its
// lines.
TEST(HalftoneCalls, ChangedJobsNeedANewStart) {
  struct Case {
    const char* name;
    void (*change)(HalftoneHost& host);
    uint32_t need;
  };
  const Case cases[] = {
      {"nothing", [](HalftoneHost&) {}, 0},
      {"bits", [](HalftoneHost& h) { h.Set(kParamHalftoneBitsPerColor, 2); }, 1},
      {"gamma", [](HalftoneHost& h) { h.Set(kParamGamma, 150); }, 1},
      {"resource set", [](HalftoneHost& h) { h.Set(kParamPrintModeIndex, 2); }, 1},
      {"object types", [](HalftoneHost& h) { h.image.data_ch_num = h.image.bytes_for_next_pixel = 4; }, 1},
      {"other colours for object types",
       [](HalftoneHost& h) {
         h.SetBytes(kParamSpotColorTable, {4, 1, 1, 0, 9, 9, 9, 9});
       },
       1},
      {"media type missing", [](HalftoneHost& h) { h.Remove(kParamMediaType); }, 1},
      {"fewer output inks", [](HalftoneHost& h) { h.conversion.out_ink_num = 2; }, 1},
      {"a conversion channel", [](HalftoneHost& h) { h.AddChannel(std::vector<uint8_t>(64), 0); }, 1},
      {"ink planes in another order",
       [](HalftoneHost& h) {
         // The change to ink planes would itself need a new start, so that job is started first.
         // What the check then sees is only the swap of two channels.
         h.UseInkPlanes();
         ASSERT_EQ(h.Initialize(), 0u);
         std::swap(h.channels[0], h.channels[1]);
       },
       1},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    HalftoneHost host(16, 4);
    ASSERT_EQ(host.Initialize(), 0u);
    c.change(host);
    // Begins with 9, which is neither answer, so a check that returns 0 without writing its answer
    // fails the test.
    uint32_t need = 9;
    EXPECT_EQ(HTIF_ReInitCheck(host.handle, &host.init, &need), 0u);
    EXPECT_EQ(need, c.need);
    // Four values a pixel suit the case with four channels. The other cases print the same data,
    // since only the number of lines counts here.
    EXPECT_EQ(host.Print(Flat(16, 4, {0, 0, 0, 0}), {4}).lines(), 4);
  }
}

// Follows bands through the states of an object: before a page, in a page, after its end, and
// after a new start while a page was open. The order of the calls matters, as each expectation
// rests on the state that the calls above it left.
TEST(HalftoneCalls, BandsOutsideAPageAreRefused) {
  HalftoneHost host(16, 4);
  const auto black = Flat(16, 4, {0, 0, 0});
  host.TurnLogOn(0);
  ASSERT_EQ(host.Initialize(), 0u);
  // Three copies of a good band, each of which gets one field changed below, so a refusal can only
  // come from that field.
  HTIF_DO_PARAM band = host.Band(black, 0, 1), empty = band, flat = band, outside = band;
  empty.bpl = 0;
  flat.yExpand = 0;
  outside.xOffset = -1;
  EXPECT_EQ(host.Halftone(band), -1);
  EXPECT_EQ(host.result, QXHR_ERR_PARAM);
  EXPECT_STREQ(host.log.last_error, "HT: halftone parameter error");
  // A band without bytes in its lines is no error even before a page is open, while the good band
  // above is refused there.
  EXPECT_EQ(host.Halftone(empty), 0);
  host.OpenPage(16);
  EXPECT_EQ(host.Halftone(flat), -1);
  EXPECT_EQ(host.Halftone(outside), -1);
  EXPECT_EQ(host.Halftone(band), 0);  // kept
  EXPECT_EQ(HTIF_EndPage(host.handle), 0u);
  // The row kept above doesn't outlive its page: once EndPage has been called, flushing yields no
  // more rows.
  EXPECT_EQ(host.Flush(), 0);
  // An output without any room is refused just as a null output is, even though the band itself is
  // good and a page is open.
  HTIF_DO_OUTPUT no_rows{};
  host.OpenPage(16);
  EXPECT_EQ(HTIF_DoHalftone(host.handle, &band, &no_rows), QXHR_ERR_PARAM);
  EXPECT_EQ(HTIF_DoHalftone(host.handle, &band, nullptr), QXHR_ERR_PARAM);
  // The new start succeeds although a page is still open. A host must open a page again after it,
  // even if the change was as small as this width.
  host.image.image_size_x = 8;
  ASSERT_EQ(host.Initialize(), 0u);
  EXPECT_EQ(host.Halftone(band), -1);  // the open page was the last job's

  int32_t position = 0;
  EXPECT_EQ(HTIF_SetVPosition(host.handle, 7), 0u);
  // Neither a negative position nor INT32_MAX is taken, and a refused value leaves the position as
  // it was: 7 is read back below.
  EXPECT_EQ(HTIF_SetVPosition(host.handle, -1), QXHR_ERR_PARAM);
  EXPECT_EQ(HTIF_SetVPosition(host.handle, INT32_MAX), QXHR_ERR_PARAM);
  EXPECT_EQ(HTIF_GetVPosition(host.handle, &position), 0u);
  EXPECT_EQ(position, 7);
}

// An image that is halftoned already passes through without a band and without a change to the
// output. The same host then prints ink planes, which do need an engine, so nothing of the first
// page may stand in the way of making one.
TEST(HalftoneCalls, HalftonedImagesNeedNoEngineAfterwards) {
  HalftoneHost host(16, 4);
  host.UseInkPlanes();
  host.image.data_type = QXHR_DATA_HALFTONED;
  host.image.bytes_for_next_pixel = -1;
  host.OpenPage(16);
  HTIF_DO_OUTPUT output{};
  // Any value other than 0 would do: it shows that the call leaves the caller's line count alone.
  output.outputLineNum = 5;
  EXPECT_EQ(HTIF_DoHalftone(host.handle, nullptr, &output), 0u);
  EXPECT_EQ(output.outputLineNum, 5);
  EXPECT_EQ(HTIF_EndPage(host.handle), 0u);

  // The next page has ink planes and is alike otherwise.
  host.image.data_type = QXHR_DATA_INKS;
  host.image.bytes_for_next_pixel = 1;
  // All planes are full, so each dot of the plane at index 3 must be set: 16 * 4 = 64.
  EXPECT_EQ(host.Print(Flat(16, 4, {255, 255, 255, 255}), {4}).Count(3), 64);
}

// The start writes the ink order back to the host's parameters, and HTIF_GetInkOrder must tell the
// same bytes.
TEST(HalftoneCalls, InksAreKnownAfterTheStart) {
  HalftoneHost host(16, 4);
  ASSERT_EQ(host.Initialize(), 0u);
  const auto told = host.params().Bytes(kParamInkOrder);
  EXPECT_EQ(std::vector<uint8_t>(told.begin(), told.end()), (std::vector<uint8_t>{1, 2, 3, 0}));
  uint32_t count = 0;
  uint8_t* order = nullptr;
  EXPECT_EQ(HTIF_GetInkOrder(host.handle, &count, &order), 0u);
  EXPECT_TRUE(std::equal(order, order + count, told.begin(), told.end()));

  int32_t at_0[4] = {}, at_255[4] = {};
  // Room for 3 inks is too little for a job with 4, and the call refuses instead of filling a
  // part.
  EXPECT_EQ(HTIF_GetDoubleGamma(host.handle, 3, at_0, at_255), QXHR_ERR_PARAM_OUTRANGE);
  EXPECT_EQ(HTIF_GetDoubleGamma(host.handle, 4, at_0, at_255), 0u);
  EXPECT_EQ(at_255[3], 100);

  // The source set may name the inks in another order, with gaps.
  host.SetList(kParamSourceInksetAll, {203, -1, 200, 201, 202});
  ASSERT_EQ(host.Initialize(), 0u);
  uint8_t black[] = {0, 0, 0}, values[4] = {};
  EXPECT_EQ(HTIF_GetColorConvertData(host.handle, values, black), 0u);
  // Ink 203 is named first in the changed set, and the full value for black comes first too. Four
  // values are expected for the five entries, since the -1 is no ink.
  EXPECT_EQ(std::vector<uint8_t>(values, values + 4), (std::vector<uint8_t>{255, 0, 0, 0}));
}

// This set has rows for two more layers between its inks.
TEST(HalftoneCalls, InkValuesFindTheirInkBehindALayer) {
  HalftoneHost host(16, 4);
  host.Set(kParamOutputType, 44);
  host.Set(kParamHalftoneBitsPerColor, 0x22);
  host.SetList(kParamPrintInksetAll, {200, 201, 202, 203, 204, 205, 206, 207});
  host.SetList(kParamInkValues, {100, 101, 102, 103, 104, 105, 106, 107});
  // Builds the records straight from the parameters without starting an engine, so only the
  // assignment of values to inks is tested.
  const JobInput job(host.init);
  const DutyValues duty = BuildJobRecords(job, ReadInkSets(job), {}).multi_duty;
  // Values 104 and 105 of the list are left out, and 106 and 107 follow directly after 103. The
  // seventh entry gets no value from the list and stands at kFullDuty.
  EXPECT_EQ(std::vector<int32_t>(duty.begin(), duty.begin() + 7),
            (std::vector<int32_t>{100, 101, 102, 103, 106, 107, kFullDuty}));
}

TEST(HalftoneCalls, ASetsOwnFileReplacesSingleResources) {
  // One resource is damaged in the common file and whole in the set's own one.
  const ResourceMap all = MakeHalftoneSet();
  int used = 0;
  HalftoneHost whole(16, 16);
  const auto grey = Flat(16, 16, {130, 130, 130});
  const InkPage expected = whole.Print(grey, {16});
  for (const auto& [replaced, bytes] : all) {
    ResourceMap damaged = all;
    // Half the bytes are enough to make the resource unreadable while its entry stays in the file.
    // A start that still succeeds therefore never read it.
    damaged[replaced].resize(bytes.size() / 2);
    HalftoneHost host(16, 16, damaged);
    const uint32_t result = host.Initialize();
    if (result == 0) continue;  // not used by this page
    ++used;
    // The low 16 bits are the engine codes 60003 and 60005. Which one comes depends on the
    // resource.
    EXPECT_TRUE(result == 0x7F10EA63 || result == 0x7F10EA65) << replaced;
    host.Set(kParamPrintModeIndex, 100000001);
    host.SetText(kParamSecondPrintModeFolder, host.folder.path() + ".");
    // The file name carries the index set above, and the file holds just the one resource. The
    // rest must still come from the common file, or the page couldn't equal the expected one.
    host.WriteFile("qxmc_rsp100000001.tdf", MakeHalftoneFile({{replaced, bytes}}));
    EXPECT_TRUE(host.Print(grey, {16}) == expected) << replaced;
  }
  // Without this count the test would pass even if the loop skipped each resource as unused.
  EXPECT_EQ(used, 5);
}

// Such an object halftones nothing itself.
TEST(HalftoneCalls, AnObjectMakesTablesForAPrinterThatHalftones) {
  HalftoneHost host(16, 16);
  uint32_t size = 0;
  void* tables = nullptr;
  // Copies the bytes out, because the pointer belongs to the object and the next start of a page
  // may replace what it points to.
  const auto block = [&] {
    EXPECT_EQ(HTIF_GetSlut(host.handle, &size, &tables), 0u);
    const auto* bytes = static_cast<const uint8_t*>(tables);
    return std::vector<uint8_t>(bytes, bytes + size);
  };
  host.init.stacked_mode = host.init.slut_engine_enable = 1;
  host.init.ht_mode = kHtModeConversionInks;
  ASSERT_EQ(host.StartPage(), 0u);
  const std::vector<uint8_t> rgb = block();
  constexpr size_t kElement = 13;  // bytes of an amount
  EXPECT_EQ(rgb[kElement], 2);
  HTIF_DO_PARAM band{};
  HTIF_DO_OUTPUT output{};
  // Band and output are all zeros: in this mode the call answers with success and needs no image.
  EXPECT_EQ(HTIF_DoConvertColor(host.handle, &band, &output), 0u);
  EXPECT_EQ(host.StartPage(), 0u);
  // A second page of the same job must give the same block, byte for byte, even though the first
  // page wasn't ended.
  EXPECT_EQ(block(), rgb);
  uint32_t count = 0;
  uint8_t* order = nullptr;
  EXPECT_EQ(HTIF_GetInkOrder(host.handle, &count, &order), 0u);
  EXPECT_EQ(std::vector<uint8_t>(order, order + count), (std::vector<uint8_t>{1, 2, 3, 0}));
  EXPECT_EQ(HTIF_EndPage(host.handle), 0u);

  HalftoneHost plain(16, 16);
  ASSERT_EQ(plain.StartPage(), 0u);
  // An object without the two switches has no tables to give. This code arrives as it is, not
  // packed into a 0x7F10 result as the start errors are.
  EXPECT_EQ(HTIF_GetSlut(plain.handle, &size, &tables), 1160001u);
}

// Prints once without trace flags, which must leave no file, then again with them, and looks for
// typical pieces of the trace. Each piece is searched for on its own, so their order isn't tested.
TEST(HalftoneCalls, TheTraceTellsEveryCallAndItsResult) {
  HalftoneHost host(16, 4);
  host.TurnLogOn(0);
  host.Print(Flat(16, 4, {0, 0, 0}), {3, 4});
  EXPECT_EQ(host.folder.Read("log_API_HT1.log"), "");
  host.log.flags = kLogModuleApi;
  host.Set(kParamGamma, 100);  // needs a new engine
  // The bands end at rows 3 and 4. Two rows are halftoned at a time, so the first band leaves its
  // third row waiting. The second band completes the pair, hence v_size = 2 at v_position = 2 in
  // the expected text.
  host.Print(Flat(16, 4, {0, 0, 0}), {3, 4});
  host.Set(kParamLutAdjust, 1);
  host.Initialize();
  // The missing inks give 0x05000000, which the trace shows in both forms, 5000000h and 83886080.
  // This start makes a new object, so its trace goes to the second file.
  host.Remove(kParamSourceInksetAll);
  host.Initialize();
  // The failure before ended the first object.
  const std::string trace = host.folder.Read("log_API_HT1.log") + host.folder.Read("log_API_HT2.log");
  for (const char* line :
       {"[HTIF_Initialize]\n", "\t[OZR_CPR_Halftone]\n", "\t return_code = 0h(0)\n\n",
        "\t[OZR_CPR_GetDefaultValue]\n\t\t return_code = 0h(0)\n\n",
        "\n\t\t\t mode = 1\n\t\t\t area_num = 1\n",
        "\n\t\t generate_flag = NULL, h_size = 16, h_offset = 0, v_size = 2, v_position = 2\n",
        "\t[OZR_CPR_EndJob]\n\t\t return_code = 0h(0)\n\n\t[OZR_CPR_DeleteInstance]\n",
        "\n\t\t buffer = { 1, 2, 3, 0 }\n",
        "\t\t kind = OZR_LUT_ADJUST_W_PRINT_OUTPUT\n\t\t value\n\t\t\t type = 1\n",
        "\t return_code = 5000000h(83886080)\n\n"})
    EXPECT_NE(trace.find(line), std::string::npos) << line;
}

// A host may make any call at any time: each tells whether there is an instance, and a started job.
TEST(HalftoneCalls, EveryEngineCallAnswers) {
  static const OzrScreenFunction none = nullptr, some = [] {};
  static const OzrShiftFunctions one_shift{{some, none}, nullptr}, two_shifts{{some, some}, nullptr};
  // The output sizes go to the first four places and the ink size to the fifth, so one comparison
  // at the end sees both. The arrays are static for the lambdas, which can't capture.
  static int32_t sizes[32], dots[3];
  static int64_t dots64[3];
  struct Case {
    const char* name;
    int32_t (*call)(HtEngine& engine);
    int32_t no_instance, created, started;
  };
  const Case cases[] = {
      {"EndPage", [](HtEngine& e) { return e.EndPage(); }, 81001, 0, 0},
      {"output size", [](HtEngine& e) { return e.GetOutputBufferSize(sizes); }, 91001, 91002, 0},
      {"output size, no place", [](HtEngine& e) { return e.GetOutputBufferSize(nullptr); }, 91001, 91001,
       91001},
      {"ink size", [](HtEngine& e) { return e.GetInkBufferSize(&sizes[4]); }, 91501, 91502, 0},
      {"BRS", [](HtEngine& e) { return e.SetBRSFunc(&none); }, 3000001, 3000002, 0},
      {"BRS function", [](HtEngine& e) { return e.SetBRSFunc(&some); }, 3000001, 3000002, 3000002},
      {"BRS, null", [](HtEngine& e) { return e.SetBRSFunc(nullptr); }, -1, -1, -1},
      {"shift", [](HtEngine& e) { return e.SetDataShiftFunc(&one_shift); }, 3010001, 3010002, 0},
      {"both shifts", [](HtEngine& e) { return e.SetDataShiftFunc(&two_shifts); }, 3010001, 3010002, 3010002},
      {"shift, null", [](HtEngine& e) { return e.SetDataShiftFunc(nullptr); }, -1, -1, -1},
      {"ABR", [](HtEngine& e) { return e.SetABRFunc(nullptr); }, -1, -1, -1},
      {"switching", [](HtEngine& e) { return e.ResetSwitchingPos(nullptr); }, -1, -1, -1},
      {"dots", [](HtEngine& e) { return e.GetDotCount(dots, 1, 1); }, 92003, 92003, 92003},
      {"dots, 64 bits", [](HtEngine& e) { return e.GetDotCount64(dots64, 1); }, 92003, 92003, 92003},
      {"error detail", [](HtEngine& e) { return e.GetErrorDetail(nullptr); }, 0, 0, 0}};

  const ResourceMap resources = MakeHalftoneSet({.nodes = 2});
  JobRecords records;
  records.image = {.input_type = kInputRgb, .pixel_offset = 3, .h_size_max = 17};
  records.halftone = {.output_type = 1,
                      .intent_type = 1,
                      .ht_type = 3,
                      .h_resolution = 600,
                      .v_resolution = 600,
                      .bit_per_color = 2};
  ApiLog log;
  HtEngine engine(log, kModeHalftone);
  // The member pointer picks the column of the table for the present state, so the calls are
  // written down only once.
  const auto check = [&](int32_t Case::*expected) {
    for (const Case& c : cases) EXPECT_EQ(c.call(engine), c.*expected) << c.name;
  };
  check(&Case::no_instance);
  ASSERT_EQ(engine.Create(records, HostWith(resources)), 0);
  check(&Case::created);
  ASSERT_EQ(engine.StartJob(), 0);
  // The dot count is refused with 92003 even in a started job, yet it clears the array first: this
  // 7 must be 0 afterwards.
  dots[2] = 7;
  check(&Case::started);
  EXPECT_EQ(std::vector<int32_t>(sizes, sizes + 5), (std::vector<int32_t>{6, 6, 6, 6, 24}));
  EXPECT_EQ(dots[2], 0);
  EXPECT_EQ(engine.GetOutputColorOrderRough(1), engine.InkOrder());
  EXPECT_EQ(OZR_CPR_EndJob(nullptr), 70001);
}

}  // namespace
}  // namespace qxhr
