// Calibrated and limited colour tables: what is printed with them, and how long the core keeps them.
#include "halftone/module/colour_edit.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "halftone/colourtable/container.h"
#include "halftone/icc/device_link_maker.h"
#include "halftone/module/halftone_host.h"

namespace qxhr {
namespace {

using Bytes = std::vector<uint8_t>;

// No red reaches the colour table.
Bytes LinkWithoutRed() {
  // The comma hands on the colour with its first component at 0. White then prints the first ink
  // on every dot, by which a test sees that the calibration was used.
  return icc::MakeDeviceLink({.node = [](icc::DeviceLink::Colour c) { return c[0] = 0, c; }});
}

// The heading's two lengths may be wrong.
Bytes CalibrationWith(const Bytes& link, int32_t header_length = 760, int32_t missing = 0) {
  // With the defaults the lengths fit: 8 + 760 is 768, where the link begins, and the end is the
  // file's size. A negative `missing` puts the end behind the file.
  Bytes file(768);
  file.insert(file.end(), link.begin(), link.end());
  const auto end = static_cast<int32_t>(file.size()) - missing;
  std::memcpy(&file[0], "QECC", 4);
  std::memcpy(&file[4], &header_length, 4);
  std::memcpy(&file[284], &end, 4);
  return file;
}

// Names one table for RGB and one for CMYK as those to edit. `init` keeps the address of
// `first_of_page`, so a host must stay where it was made.
class EditingHost : public HalftoneHost {
 public:
  explicit EditingHost(const ResourceMap& resources = MakeHalftoneSet()) : HalftoneHost(16, 16, resources) {
    SetList(kParamEditTables1, {kRgbTable});
    SetList(kParamEditTables2, {kCmykTable});
    SetList(kParamSourceInksetColor, {200, 201, 202, 203});
    Set(kParamInkLimitPeak, 0);
    init.p_layer_table_flag = &first_of_page;
  }
  // The bytes alone change nothing: tests switch the calibration off again by setting the second
  // parameter to 0.
  void Calibrate(const Bytes& calibration = CalibrationWith(LinkWithoutRed())) {
    SetBytes(kParamCalibration, calibration);
    Set(kParamCalibrationMatches, 1);
  }
  // Null while the record is empty, since only the full size counts. The pointer leads into the
  // parameter's own bytes, so the tests ask anew after each call to the engine.
  const EditRecord* Record() {
    const std::span<const uint8_t> bytes = params().Bytes(kParamEditRecord);
    return bytes.size() == sizeof(EditRecord) ? reinterpret_cast<const EditRecord*>(bytes.data()) : nullptr;
  }
  // Without the flag an object joins the page that is under way, as the second ones do in the
  // tests below.
  uint32_t StartPage(void*& object) {
    first_of_page = 1;
    return HTIF_Initialize(&object, &init);
  }
  int32_t first_of_page = 1;
};

// The address of the table's data tells whether an edit was made again: it stays the same for the
// second object and over the next page, and the record goes with the object that edited.
TEST(ColourEdit, OneObjectEditsForAllOfAPage) {
  EditingHost host;
  host.Calibrate();
  void *first = nullptr, *second = nullptr;
  ASSERT_EQ(host.StartPage(first), 0u);
  ASSERT_NE(host.Record(), nullptr);
  EXPECT_EQ(host.Record()->table_count, 1);
  EXPECT_EQ(host.Record()->tables[0].resource_id, uint32_t{kRgbTable});
  const uint8_t* table = host.Record()->tables[0].data;
  ASSERT_EQ(HTIF_Initialize(&second, &host.init), 0u);
  EXPECT_EQ(host.Record()->table_count, 1);
  EXPECT_EQ(host.Record()->tables[0].data, table);

  // The next page goes on with both.
  host.first_of_page = 1;
  // `object` is a copy of the handle, so a renewed start has to go on with the object it is given;
  // `first` and `second` are used again below.
  for (void* object : {first, second}) ASSERT_EQ(HTIF_Initialize(&object, &host.init), 0u);
  EXPECT_EQ(host.Record()->tables[0].data, table);
  HTIF_Terminate(first);
  EXPECT_EQ(host.Record(), nullptr);
  // The remaining object prints from what it holds itself, now that the record is empty. All 256
  // dots of the first ink on white show that its table is still the calibrated one.
  std::swap(host.handle, second);
  EXPECT_EQ(host.Print(Flat(16, 16, {255, 255, 255}), {16}).Count(0), 256);
}

// Also those that found it edited: they may print the next page without the one that did it.
TEST(ColourEdit, AllObjectsTellTheLargestSumOfTheirTable) {
  // The peak counts tenths of a percent: a limit of 250 percent gives 2500, give or take one
  // percent.
  EditingHost host;
  host.UseCmyk();
  host.Set(kParamInkLimitPercent, 250);
  void *first = nullptr, *second = nullptr;
  ASSERT_EQ(host.StartPage(first), 0u);
  ASSERT_EQ(HTIF_Initialize(&second, &host.init), 0u);
  for (void* object : {first, second}) {
    // Set back each time, so that the value can only come from this object. The first is gone
    // before the second starts its page.
    host.Set(kParamInkLimitPeak, 0);
    EXPECT_EQ(HTIF_StartPage(object, nullptr), 0u);
    EXPECT_EQ(HTIF_EndPage(object), 0u);
    EXPECT_NEAR(*host.params().Int(kParamInkLimitPeak), 2500, 10);
    HTIF_Terminate(object);
  }
}

// Conversions may have ink values of their own, and so other tables under a limit.
TEST(ColourEdit, TablesServeOnlyTheirInks) {
  // The second object has half the ink values of the first and must not take over its table. The
  // count stays 1 because the old table is dropped before the new one is noted.
  EditingHost host;
  host.UseCmyk();
  host.Set(kParamInkLimitPercent, 200);
  void *full = nullptr, *half = nullptr;
  ASSERT_EQ(host.StartPage(full), 0u);
  EXPECT_EQ(host.Record()->inks.multi_duty[0], 1024);
  int32_t halves[] = {512, 512, 512, 512};
  QXHR_CUSTOM_PARAM own_values{619, 4, halves};
  host.conversion.custom_param_num = 1;
  host.conversion.p_custom_param = &own_values;
  ASSERT_EQ(HTIF_Initialize(&half, &host.init), 0u);
  EXPECT_EQ(host.Record()->table_count, 1);
  EXPECT_EQ(host.Record()->inks.multi_duty[0], 512);
  HTIF_Terminate(full);
  std::swap(host.handle, half);
  // Four inks at half make 200 percent, just the limit, so nothing is taken away: 128 of 256 dots
  // each. A table limited for full inks would halve them once more, to about 64.
  const InkPage& page = host.Print(Flat(16, 16, {255, 255, 255, 255}), {16});
  for (size_t ink = 0; ink < 4; ++ink) EXPECT_EQ(page.Count(ink), 128);  // as they are without a limit
}

TEST(ColourEdit, BeginsAnewWhenWhatItNeedsChanges) {
  // The first answer holds for a job with a calibration that applies, the second for one without.
  // There only the limit matters, for the tables are not edited for anything else.
  struct Case {
    const char* name;
    void (*change)(EditingHost& host);
    bool matters, matters_uncalibrated;
  };
  const Case cases[] = {
      {"nothing", [](EditingHost&) {}, false, false},
      {"the device link",
       [](EditingHost& h) {
         // One byte of the link differs while the length stays, so the contents have to be
         // compared.
         Bytes calibration = CalibrationWith(LinkWithoutRed());
         ++calibration.back();
         h.SetBytes(kParamCalibration, calibration);
       },
       true, false},
      {"the tables", [](EditingHost& h) { h.SetList(kParamEditTables3, {7}); }, true, false},
      {"the paper", [](EditingHost& h) { h.Set(kParamCalibrationMatches, 0); }, true, false},
      {"a limit", [](EditingHost& h) { h.Set(kParamInkLimitPercent, 300); }, true, true},
  };
  for (const Case& c : cases)
    for (const bool calibrated : {true, false}) {
      SCOPED_TRACE(std::string(c.name) + (calibrated ? ", calibrated" : ""));
      EditingHost host;
      host.Calibrate();
      // The bytes stay in the parameters, so a change to them is still made in this case, but must
      // not count.
      if (!calibrated) host.Set(kParamCalibrationMatches, 0);
      ASSERT_EQ(host.Initialize(), 0u);
      c.change(host);
      // Neither of the two answers, so a check that writes nothing is noticed.
      uint32_t need = 2;
      EXPECT_EQ(HTIF_ReInitCheck(host.handle, &host.init, &need), 0u);
      EXPECT_EQ(need, calibrated ? c.matters : c.matters_uncalibrated);
    }
}

// Four full inks share the limit equally: 300, 100 and 200 percent leave 192, 64 and 128 of 256
// dots. The limit rises again at the end because a table cut down from the one before, instead of
// from the resource, would stay at 64.
TEST(ColourEdit, EveryPageKeepsToItsOwnLimit) {
  for (const bool made_of_inks : {false, true}) {  // limited pixel by pixel
    SCOPED_TRACE(made_of_inks);
    EditingHost host;
    made_of_inks ? host.UseInkPlanes() : host.UseCmyk();
    for (const int32_t percent : {300, 100, 200}) {
      SCOPED_TRACE(percent);
      host.Set(kParamInkLimitPercent, percent);
      uint32_t need = 1;
      // Asked before the page is printed, while the object still has the old limit. The first page
      // has no object to ask, and `need` keeps its 1.
      if (host.handle) HTIF_ReInitCheck(host.handle, &host.init, &need);
      EXPECT_EQ(need, 1u);
      host.first_of_page = 1;
      const InkPage& page = host.Print(Flat(16, 16, {255, 255, 255, 255}), {16});
      for (size_t ink = 0; ink < 4; ++ink) EXPECT_NEAR(page.Count(ink), 256 * percent / 400, 1) << ink;
    }
  }
}

// Planes, rows and printer inks of this set stand in three orders.
TEST(ColourEdit, TheLimitLeavesInksThatDontCount) {
  // Five inks count and share 250 percent, which leaves 50 percent or 128 dots each; black does
  // not count and keeps all 256. Taking one order of inks for another would spare a different ink.
  DotModelSpec dots = OneDotSize();
  dots.ink_codes = {1, 2, 3, 0, 8, 7};
  ResourceMap resources = MakeHalftoneSet();
  resources[kOneDotSize] = MakeDotModels(dots);
  resources[kPhases] = MakePhases(std::vector<std::array<uint8_t, 6>>(6, {0, 1, 0, 0, 1, 0}));
  // Full ink in all six channels at each node, so the limit alone decides what is printed.
  resources[kRgbTable] =
      MakeColorTable({.nodes = 2, .ink_codes = {1, 8, 2, 7, 3, 0}, .inks = [](const uint8_t*, uint8_t* inks) {
                        std::fill_n(inks, 6, 255);
                      }});
  EditingHost host(resources);
  host.inks = {201, 208, 202, 207, 203, 200};  // as the engine's planes
  host.conversion.p_out_ink_code = host.inks.data();
  host.conversion.out_ink_num = 6;
  host.Set(kParamOutputType, 43);
  host.SetList(kParamHalftoneInInksetAll, host.inks);
  host.SetList(kParamHalftoneOutInksetAll, {201, 202, 203, 200, 208, 207});
  host.SetList(kParamSourceInksetAll, host.inks);
  host.SetList(kParamPrintInksetAll, {200, 201, 202, 203, 207, 208});
  host.SetList(kParamLayerInkCodes, {201, 202, 203, 207, 208});  // all but black
  host.Set(kParamInkLimitPercent, 250);
  for (int page = 0; page < 2; ++page) {
    const InkPage& printed = host.Print(Flat(16, 16, {0, 0, 0}), {16});
    for (size_t ink = 0; ink < 6; ++ink)
      EXPECT_NEAR(printed.Count(ink), host.inks[ink] == 200 ? 256 : 128, 1) << host.inks[ink];
    EXPECT_NEAR(*host.params().Int(kParamInkLimitPeak), 2500, 10);
  }
}

// Also while somebody goes on with what they held before.
TEST(ColourEdit, ALimitCountsByTheFilesThatAreThereNow) {
  // The dot gain marks the version of the file: it comes back in the record as `double_gamma_0`,
  // 100 from the old file and 150 from the new.
  const auto file_with = [](uint16_t dot_gain) {
    DotModelSpec dots = OneDotSize();
    dots.double_gamma = dot_gain;
    ResourceMap resources = MakeHalftoneSet();
    resources[kOneDotSize] = MakeDotModels(dots);
    return MakeHalftoneFile(resources);
  };
  // The set's number decides which file is read: 1 takes the one named by the resource parameter,
  // 100000001 one from the second folder.
  struct Case {
    int32_t resource_set;
    const char* file;
    bool in_place;
  };
  for (const Case& c : {Case{1, "halftone.tdff", false}, Case{1, "halftone.tdff", true},
                        Case{100000001, "qxmc_rsp100000001.tdf", false}}) {
    SCOPED_TRACE(std::string(c.file) + (c.in_place ? ", written anew" : ", replaced"));
    EditingHost first, second;
    // Both hosts read from the folder of the first, so they share the file.
    const std::string folder = first.folder.path(), path = folder + c.file;
    first.WriteFile(c.file, file_with(100));
    for (EditingHost* host : {&first, &second}) {
      host->UseCmyk();
      host->Set(kParamInkLimitPercent, 200);
      host->Set(kParamPrintModeIndex, c.resource_set);
      host->SetText(kParamHalftoneResource, folder + "halftone.tdff");
      host->SetText(kParamSecondPrintModeFolder, folder);
    }
    ASSERT_EQ(first.Initialize(), 0u);
    EXPECT_EQ(first.Record()->inks.double_gamma_0[0], 100);

    const auto time = std::filesystem::last_write_time(path);
    // The file system's clock may be coarse, so the file is written until its time has changed.
    if (c.in_place) {
      while (std::filesystem::last_write_time(path) == time) first.WriteFile(c.file, file_with(150));
    } else {
      first.WriteFile("new", file_with(150));
      // With the old time on the new file, the time alone cannot tell that it was replaced.
      std::filesystem::last_write_time(folder + "new", time);  // as packages do
      std::filesystem::rename(folder + "new", path);
    }
    // The first host still has its object, made from the old file, while the second must read the
    // new one.
    ASSERT_EQ(second.Initialize(), 0u);
    EXPECT_EQ(second.Record()->inks.double_gamma_0[0], 150);
  }
}

// Two codes appear: 7F000000h when the calibration's lengths do not fit its file or the record is
// missing, C000000h when the link is damaged or does not suit the table, or the table lacks its
// tag.
TEST(ColourEdit, AFailureTellsTheTableAndKeepsNothing) {
  ResourceMap untagged = MakeHalftoneSet();
  CColorTableProfile table;
  ASSERT_TRUE(table.LoadMemory(untagged[kRgbTable]));
  table.RemoveTag(TagSignature("rstp"));
  untagged[kRgbTable] = table.Serialize();
  icc::DeviceLink cmyk{.inputs = 4, .outputs = 4};
  std::strcpy(cmyk.from, "CMYK"), std::strcpy(cmyk.to, "CMYK");
  const Bytes link = LinkWithoutRed();
  constexpr auto kNothing = [](EditingHost&) {};
  struct Case {
    const char* name;
    Bytes calibration;
    const char* message;
    void (*prepare)(EditingHost& host) = kNothing;
    ResourceMap resources = MakeHalftoneSet();
  };
  // A length of -9 puts the start at 8 - 9 = -1. The cut link has lengths that fit, since they are
  // taken from the shortened file, so only reading the link itself finds the damage.
  const Case cases[] = {
      {"negative start", CalibrationWith(link, -9), "HT: colour table edit error(101:7F000000h)"},
      {"start behind the end", CalibrationWith(link, 1 << 30), "HT: colour table edit error(101:7F000000h)"},
      {"end behind the file", CalibrationWith(link, 760, -1), "HT: colour table edit error(101:7F000000h)"},
      {"cut link", CalibrationWith({link.begin(), link.begin() + 200}),
       "HT: colour table edit error(101:C000000h)"},
      {"link of other inputs", CalibrationWith(icc::MakeDeviceLink(cmyk)),
       "HT: colour table edit error(101:C000000h)"},
      {"table that may not be edited", CalibrationWith(link), "HT: colour table edit error(101:C000000h)",
       kNothing, untagged},
      {"no place for the tables", CalibrationWith(link), "HT: colour table edit error(101:7F000000h)",
       [](EditingHost& h) { h.Remove(kParamEditRecord); }},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    EditingHost host(c.resources);
    // No kind of log is turned on, and the error must still reach errors.log.
    host.TurnLogOn(0);
    host.Calibrate(c.calibration);
    c.prepare(host);
    EXPECT_EQ(host.Initialize(), 0x7F10EA63u);
    EXPECT_EQ(host.handle, nullptr);
    EXPECT_STREQ(host.log.last_error, c.message);
    EXPECT_NE(host.folder.Read("errors.log").find("HT: Halftone Module StartJob Error(60003:0)"),
              std::string::npos);
    EXPECT_EQ(host.Record(), nullptr);
    // A failure must not stick to the parameters: without the calibration the same host starts,
    // even where the record was removed, for then nothing is edited.
    host.Set(kParamCalibrationMatches, 0);
    EXPECT_EQ(host.Initialize(), 0u);
  }
}

// For a limit the inks must be known before the tables are edited, which shows as a first pass in
// the trace. Where the page is limited afterwards, the tables are only calibrated: no first pass,
// and no inks in the record.
TEST(ColourEdit, ALimitTakesAFirstPassOverTheTables) {
  struct Case {
    int32_t softened_edges;
    int32_t inks;  // that the tables were made for
    const char* trace;
  };
  for (const Case& c :
       {Case{0, 4, "OZR Dual Initialize Check : 1\n|Pre-CreateInstance()\n|CreateInstance()\n|"},
        Case{1, 0, "OZR Dual Initialize Check : 0\n|CreateInstance()\n|"}}) {
    EditingHost host;
    host.Calibrate();
    host.Set(kParamInkLimitPercent, 200);
    host.Set(kParamGeometric, c.softened_edges);  // these pages are limited afterwards
    host.TurnLogOn(kLogModuleApi);
    ASSERT_EQ(host.Initialize(), 0u);
    EXPECT_EQ(host.Record()->inks.ink_count, c.inks);
    const std::string trace = host.folder.Read("log_API_HT1.log");
    EXPECT_NE(trace.find("LOG:CResourceEdit was created\n"), std::string::npos);
    std::string notes;
    // Takes the text behind each "LOG:" up to and including the line's end: with a mark at 0 and
    // the end at 6, three characters from 4 on. Only the two kinds of line that show the passes
    // are kept.
    for (size_t at = 0; (at = trace.find("LOG:", at)) != std::string::npos; ++at)
      if (const std::string line = trace.substr(at + 4, trace.find('\n', at) - at - 3);
          line.find("Initialize Check") != std::string::npos ||
          line.find("CreateInstance") != std::string::npos)
        notes += line + '|';
    EXPECT_EQ(notes, c.trace);
  }
}

}  // namespace
}  // namespace qxhr
