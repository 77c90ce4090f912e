// What the store does beyond keeping values: print modes, rules, texts, ink amounts, calibration.
#include "core/params/param_store.h"

#include <cstring>

#include "common/edit_record.h"
#include "core/api/instance_fixture.h"

namespace qxhr {
namespace {

constexpr Result kRange = QXHR_ERR_PARAM_OUTRANGE;
using Ints = std::vector<int32_t>;

// Writes as the core does, special behaviour included. The int32 elements are handed over
// unconverted, so this suits parameters whose own elements are int32.
Result Set(CPRTInfoSet& store, int32_t id, const Ints& values) {
  return store.SetValue(id, values.data(), static_cast<int32_t>(values.size()), false);
}

// A store on its own, from a print-mode file.
class Store : public CPRTInfoSet {
 public:
  // Connect has to come first, as Initialize fails without a table. The outcome is kept in
  // `created` rather than asserted, because some tests want the initialisation to fail.
  explicit Store(const PrintModeFile& modes, const std::vector<IntSetting>& settings = {}) {
    Connect(&table_, &pmi_);
    EXPECT_EQ(pmi_.main().OpenMemory(modes.Image()), 0u);
    created = Initialize(nullptr, settings);
  }
  Result created;

 private:
  // The base class holds pointers to these two under the same names. A copy of a Store would still
  // point into the first one, so the tests build each in place.
  ParamTable table_;
  PmiResource pmi_;
};

// Each case puts one bad definition into an otherwise usable file. The 9 outside 0 to 5 is
// accepted as default and refused as value, hence the "Set value" message. The scalar without
// default has no message, because DefineParam passes codes other than out of range on without one
// when it stores the value. The edit record has the right size, so it is refused for being filled
// at all and not for its length.
TEST(ParamStore, RefusesUnusableDefinitions) {
  ParamIDInfo scalar = IntParam(kParamPrintResX, 1);
  scalar.default_value.data.clear();
  ParamIDInfo out_of_range = IntParam(kParamPrintResX, 9);
  out_of_range.value_check = kCheckRanges;
  out_of_range.value_ranges = {{0, 5}};
  const struct {
    const char* name;
    ParamIDInfo info;
    Result expected;
    std::string message;
  } kCases[] = {
      {"unknown id", IntParam(2365, 1), kRange,
       "Initialize ParameterID Error! : Not found parameter id information in PMI resource. (id = 2365) \n"},
      {"default out of range", out_of_range, QXHR_ERR_FILE_DATA,
       "Initialize ParameterID Error! : Set value(id = 770) failed.\n"},
      {"scalar without default", scalar, QXHR_ERR_PARAM_NOT_SUPPORT, ""},
      {"pointers from a file", BytesParam(kParamEditRecord, std::vector<uint8_t>(sizeof(EditRecord), 1)),
       QXHR_ERR_FILE_DATA, "Initialize ParameterID Error! : Set default value(id = 1627) failed.\n"},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    PrintModeFile file = TestModes();
    file.Define(c.info);
    const Store store(file);
    EXPECT_EQ(store.created, c.expected);
    EXPECT_EQ(store.message(), c.message);
  }
}

// Cut anywhere, or with a count or offset that lies: a code, in no time.
TEST(ParamStore, SurvivesDamagedFiles) {
  const std::vector<uint8_t> image = TestModes().Image();
  // True means that the file was refused. Initialize runs only if OpenMemory has accepted the
  // bytes.
  const auto open = [](std::vector<uint8_t> bytes) {
    ParamTable table;
    PmiResource pmi;
    CPRTInfoSet store;
    store.Connect(&table, &pmi);
    return pmi.main().OpenMemory(std::move(bytes)) || store.Initialize(nullptr, {});
  };
  // The undamaged image must load, or the refusals below would prove nothing about the damage.
  ASSERT_FALSE(open(image));
  // Steps of 7 bytes, which share no factor with 4, put the cuts at all four positions within a
  // 4-byte word, starting with an empty file.
  for (size_t size = 0; size < image.size(); size += 7)
    EXPECT_TRUE(open({image.begin(), image.begin() + static_cast<ptrdiff_t>(size)})) << size;
  for (size_t at = 0; at + 4 <= image.size(); at += 4 * 5) {
    // The first is -1 when read as signed. The second times 4 is 4 in 32-bit arithmetic, so a size
    // computed that way would look small. The third is small enough to pass for a real count or
    // offset.
    for (const uint32_t lie : {0xFFFFFFFFu, 0x40000001u, 28u}) {
      std::vector<uint8_t> damaged = image;
      std::memcpy(damaged.data() + at, &lie, sizeof(lie));
      // The result isn't checked, since the lie may land where the file remains usable; what
      // counts is that the call comes back.
      open(std::move(damaged));
    }
  }
}

TEST(ParamStore, ReadsCodeListsWithoutFreeEntries) {
  PrintModeFile file = TestModes();
  file.Define(IntsParam(kParamPrintInksetAll, {3, -1, 5}));
  const Store store(file);
  int32_t id = 0, codes[3], count = 1;
  ASSERT_EQ(store.ConvertParamID(528, &id), 0u);
  // Two codes remain without the -1 but there is room for one. The call puts the needed 2 into
  // count, which then serves as the room for the second try.
  EXPECT_EQ(store.GetValue(id, codes, &count, true), Result{QXHR_ERR_BUFFER_SHORT});
  EXPECT_EQ(count, 2);
  ASSERT_EQ(store.GetValue(id, codes, &count, true), 0u);
  EXPECT_EQ(Ints(codes, codes + count), (Ints{3, 5}));
  // The core's own count includes the free entry.
  EXPECT_EQ(store.GetValueNum(id, &count, false), 0u);
  EXPECT_EQ(count, 3);
}

TEST(ParamStore, SelectsPrintModes) {
  PrintModeFile file = TestModes();
  // A definition that limits the thread count to 1 to 4 while its mode is selected. Thread counts
  // of 8 and 9 below show whether it is in force.
  PmValueInfo tighter;
  tighter.id = kParamThreadCount;
  tighter.has_value_check = true;
  tighter.value_check = kCheckRanges;
  tighter.value_ranges = {{1, 4}};
  file.modes[1].definitions = {tighter};
  // Mode 3 is mode 1 with a text in place of a number, so selecting it fails. It carries the
  // tighter limits too, which must not outlast the failure.
  file.modes.push_back(file.modes[0]);
  file.modes[2].number = 3;
  file.modes[2].values[2] = TdffTextOf(kParamPageResX, "text");  // not usable
  file.modes[2].definitions = {tighter};
  Store store(file);
  ASSERT_EQ(store.created, 0u);
  EXPECT_EQ(store.Int(kParamPageResX), 360);

  EXPECT_EQ(Set(store, kParamPrintModeIndex, {-1}), kRange);
  EXPECT_EQ(Set(store, kParamPrintModeIndex, {2}), 0u);
  EXPECT_EQ(store.Int(kParamPageResX), 720);
  // Refused by mode 2, whose range ends at 4.
  EXPECT_EQ(Set(store, kParamThreadCount, {8}), kRange);

  EXPECT_EQ(Set(store, kParamPrintModeIndex, {1}), 0u);
  EXPECT_EQ(Set(store, kParamThreadCount, {8}), 0u) << "the other mode's checks have gone";
  EXPECT_EQ(Set(store, kParamPrintModeIndex, {3}), Result{QXHR_ERR_FILE_DATA});
  EXPECT_EQ(store.message(), "PMI Error! : Set value(id = 512) failed.\n");
  // The failed selection has gone back to mode 1 completely: its index is stored, and the 9 below
  // passes although mode 3 would allow no more than 4.
  EXPECT_EQ(store.Int(kParamPrintModeIndex), 1);
  EXPECT_EQ(Set(store, kParamThreadCount, {9}), 0u) << "mode 1 is in force again";

  file.value_ids.push_back(kParamDsm);  // the file doesn't define it
  for (PrintModeFile::Mode& mode : file.modes) mode.values.push_back(TdffIntsOf(kParamDsm, {1}));
  // Initialize ends by selecting a mode, so a mode value without a definition already makes the
  // creation fail.
  const Store none(file);
  EXPECT_EQ(none.created, Result{QXHR_ERR_INTERNAL});
  EXPECT_EQ(none.message(), "PMI Error! : Set value(id = 939h) failed.\n");
}

TEST(ParamStore, TakesOverASecondPrintModeFile) {
  PrintModeFile file = TestModes();
  file.Define(TextParam(kParamSecondPrintModeFolder));
  PrintModeFile second;
  second.type = "QXMI";
  // The mode of the second file carries one value of its own, a vertical resolution of 1440, and
  // takes the rest from mode 2 of the main file.
  second.modes = {{.number = 100000001, .base_mode = 2, .values = {TdffIntsOf(kParamPageResY, {1440})}}};
  const InstanceFolder folder(file);
  folder.Write("qxmc_pmi.tdf", second.Image());
  Store store(file);
  const auto set_folder = [&](const std::string& text) {
    return store.SetText(kParamSecondPrintModeFolder, text);
  };
  EXPECT_EQ(set_folder("no separator"), Result{QXHR_ERR_FILE_OPEN});
  // The path without its last character, the separator, must work as well.
  EXPECT_EQ(set_folder(folder.path().substr(0, folder.path().size() - 1)), 0u);
  // Two modes of the main file and one of the second.
  EXPECT_EQ(store.Int(kParamPrintModeCount), 3);
  EXPECT_EQ(Set(store, kParamPrintModeIndex, {100000001}), 0u);
  EXPECT_EQ(store.Int(kParamPageResX), 720) << "from its base mode";
  EXPECT_EQ(store.Int(kParamPageResY), 1440);

  second.code = 2;
  folder.Write("qxmc_pmi.tdf", second.Image());
  EXPECT_EQ(MainCode(set_folder(folder.path())), Result{QXHR_ERR_FILE_DATA}) << "belongs to another printer";
  // The new file was refused before it could replace the earlier one, so the mode of the earlier
  // one can still be selected.
  EXPECT_EQ(Set(store, kParamPrintModeIndex, {100000001}), 0u) << "the file before it is still there";
}

TEST(ParamStore, AppliesTheFirstRuleThatMatches) {
  PrintModeFile file = TestModes();
  file.Define(IntsParam(kParamPrintInksetTintedWhite, {1, 2}));
  // A rule with one condition, whose effect shows in the thread count. An expected 1 below means
  // that no rule fired.
  const auto rule = [](int32_t id, Ints when, int32_t then) {
    return TdffRule{{{id, std::move(when)}}, {{kParamThreadCount, {then}}}};
  };
  // Builds a new store for each set of rules, so no result depends on the one before.
  const auto result = [&](std::vector<TdffRule> rules) {
    file.rule_groups = {std::move(rules)};
    Store store(file);
    EXPECT_EQ(store.ApplyDependentParams(), 0u);
    return store.Int(kParamThreadCount);
  };
  // Both rules match, as -1 accepts whatever value is stored; the first one decides.
  EXPECT_EQ(result({rule(kParamPrintResX, {720}, 2), rule(kParamPrintResX, {-1}, 3)}), 2);
  // The first rule doesn't match, so the search goes on to the second.
  EXPECT_EQ(result({rule(kParamPrintResX, {-3}, 2), rule(kParamPrintResX, {-2}, 3)}), 3);
  // -1 stands for one element: it covers the 2 in {1, 2}, while the 1 must be equal.
  EXPECT_EQ(result({rule(kParamPrintInksetTintedWhite, {1, -1}, 2)}), 2);
  EXPECT_EQ(result({rule(kParamPrintInksetTintedWhite, {1}, 2)}), 1) << "more elements than the rule lists";
  // Even -1 needs a stored value to match.
  EXPECT_EQ(result({rule(kParamPaperSource, {-1}, 2)}), 1) << "not defined";

  // Paper sizes in 1/360 inch, only where the host left them open.
  file.rule_groups = {
      {{{{kParamPaperSizeId, {5}}}, {{kParamPaperWidth, {100}}, {kParamPaperHeight, {100}}}}}};
  Store store(file);
  // Mode 2 has a resolution of 720, so the rule's width of 100 becomes 100 * 720 / 360 = 200. The
  // height of 50, set before the rules run, stays.
  Set(store, kParamPrintModeIndex, {2});
  Set(store, kParamPaperSizeId, {5});
  Set(store, kParamPaperHeight, {50});
  EXPECT_EQ(store.ApplyDependentParams(), 0u);
  EXPECT_EQ(store.Int(kParamPaperWidth), 200);
  EXPECT_EQ(store.Int(kParamPaperHeight), 50);
}

TEST(ParamStore, FillsTablesFromFiles) {
  PrintModeFile file = TestModes();
  for (const int32_t id : {kParamCalibrationTable, kParamCalibrationTableData}) file.Define(BytesParam(id));
  file.Define(TextParam(kParamCalibrationTableFile));
  const InstanceFolder folder(file);
  folder.Write("table", std::string("abc"));
  folder.Write("empty", std::string());
  Store store(file);
  // Sets the path alone; the table is filled when the dependent parameters are applied.
  store.SetText(kParamCalibrationTableFile, folder.path() + "table");
  EXPECT_EQ(store.ApplyDependentParams(), 0u);
  // The address is kept for comparison: applying the rules again with the same path must not move
  // the table's bytes.
  const uint8_t* const at = store.Reader().Get(kParamCalibrationTable).data;
  ASSERT_TRUE(at);
  EXPECT_EQ(store.Reader().Text(kParamCalibrationTable), "abc");
  EXPECT_EQ(store.ApplyDependentParams(), 0u);
  EXPECT_EQ(store.Reader().Get(kParamCalibrationTable).data, at) << "modules hold it from page to page";
  // An empty file is refused, and the table read before it stays.
  store.SetText(kParamCalibrationTableFile, folder.path() + "empty");
  EXPECT_EQ(store.ApplyDependentParams(), Result{QXHR_ERR_FILE_TYPE});
  EXPECT_EQ(store.Reader().Text(kParamCalibrationTable), "abc");
}

TEST(ParamStore, CutsTextsAndUnwrapsBytes) {
  PrintModeFile file = TestModes();
  ParamIDInfo name = TextParam(kParamJobName);
  name.count_check = 1;
  // Room for 8 elements with the NUL, so "a long name" is cut to the 7 characters "a long ". The
  // length stored beside it leaves out the NUL.
  name.count_ranges = {{1, 8}};
  file.Define(name);
  name.id = kParamMakerName;
  name.access = 1;  // hosts write it all the same
  file.Define(name);
  file.Define(IntParam(kParamJobNameLength, 0));
  file.Define(BytesParam(kParamPrinterIdBlock));
  Store store(file);
  EXPECT_EQ(store.SetText(kParamJobName, "a long name"), 0u);
  EXPECT_EQ(store.Reader().Text(kParamJobName), "a long ");
  EXPECT_EQ(store.Int(kParamJobNameLength), 7);
  EXPECT_EQ(store.SetValue(kParamMakerName, "maker", 6, true), 0u);
  EXPECT_EQ(store.Reader().Text(kParamMakerName), "maker");

  // Two nested blocks, each led by 0x20 and a length that counts these two bytes as well: 7 for
  // the whole, 5 for the inner one. The outer two bytes are removed and the inner block is stored
  // with its own.
  const uint8_t wrapped[] = {0x20, 7, 0x20, 5, 1, 9, 9};
  EXPECT_EQ(store.SetValue(kParamPrinterIdBlock, wrapped, 7, true), 0u);
  EXPECT_EQ(store.Ints(kParamPrinterIdBlock), (Ints{0x20, 5, 1, 9, 9}));
}

// Nothing is read beyond a text when the file declares its parameter as numbers.
TEST(ParamStore, PutsNoBytesIntoWiderElements) {
  PrintModeFile file = TestModes();
  ParamIDInfo text = IntsParam(kParamJobTextFirst, {});
  text.count_ranges = {{0, 2}};
  file.Define(text);
  for (const int32_t id : {kParamJobName, kParamSwitchPositions}) file.Define(IntsParam(id, {}));
  Store store(file);
  ASSERT_EQ(store.created, 0u);
  EXPECT_EQ(store.SetText(kParamJobName, "name"), Result{QXHR_ERR_FILE_DATA});
  EXPECT_EQ(Set(store, kParamSwitchPositions, {1, 2}), kRange);
  // Numbers are not cut like a text: all three stay although the count range ends at 2.
  EXPECT_EQ(Set(store, kParamJobTextFirst, {1, 2, 3}), 0u);
  EXPECT_EQ(store.Ints(kParamJobTextFirst), (Ints{1, 2, 3}));

  file.Define(IntsParam(kParamSettingsFolder, {}));
  // Creating an instance writes this folder as a text, which int32 elements can't take, so the
  // creation fails.
  EXPECT_EQ(TestInstance(file).created(), Result{QXHR_ERR_FILE_DATA});
}

TEST(ParamStore, KeepsInkAmountsInStep) {
  PrintModeFile file = TestModes();
  for (const int32_t id : {kParamPrintInksetAll, kParamPrintInksetColor})
    file.Define(IntsParam(id, {0, 1, 218}));
  file.Define(IntsParam(kParamPrintInksetColor, {0, 1}));
  for (const int32_t id : {kParamInkValues, kParamInkPercents, kParamFixedInks})
    file.Define(IntsParam(id, {}));
  for (const int32_t id : {kParamColorInksPercent, kParamInk218Percent, kParamInk219Percent})
    file.Define(IntParam(id, 100));
  file.Define(IntParam(kParamInk218Percent, 100));
  Store store(file);

  // 700 / 1024 is 68.36 percent, stored as 68. Writing one list updates the other.
  EXPECT_EQ(Set(store, kParamInkValues, {700}), 0u);
  EXPECT_EQ(store.Ints(kParamInkPercents), (Ints{68}));
  EXPECT_EQ(Set(store, kParamInkPercents, {40, 61, 50}), 0u);
  // 40 percent is 409.6 units and 61 percent is 624.64, both rounded up; 50 percent is exactly
  // 512.
  EXPECT_EQ(store.Ints(kParamInkValues), (Ints{410, 625, 512}));
  // The mean of the colour inks 0 and 1 is (40 + 61) / 2 = 50.5, and halves go up. Ink 218 is not
  // in the colour set, so its 50 goes to its own parameter instead.
  EXPECT_EQ(store.Int(kParamColorInksPercent), 51);
  EXPECT_EQ(store.Int(kParamInk218Percent), 50);
  // The way back: the single percentage goes to the position of 218 in the ink set, the third.
  EXPECT_EQ(Set(store, kParamInk218Percent, {80}), 0u);
  EXPECT_EQ(store.Ints(kParamInkPercents), (Ints{40, 61, 80}));
  EXPECT_EQ(Set(store, kParamInk219Percent, {20}), 0u) << "an ink that the printer lacks";
  EXPECT_EQ(store.Ints(kParamInkPercents), (Ints{40, 61, 80}));

  // Ink 1 is now fixed and goes to 100 percent whatever is asked for, so the 30 reaches ink 0
  // alone. Ink 218 keeps its 80, as it is no colour ink.
  Set(store, kParamFixedInks, {1});
  EXPECT_EQ(Set(store, kParamColorInksPercent, {30}), 0u);
  EXPECT_EQ(store.Ints(kParamInkPercents), (Ints{30, 100, 80}));
  EXPECT_EQ(store.Ints(kParamInkValues), (Ints{307, 1024, 819}));

  // With no colour inks there is nothing to divide by, so the summary keeps the 30 from before.
  Set(store, kParamPrintInksetColor, {});
  EXPECT_EQ(Set(store, kParamInkPercents, {10, 20, 30}), 0u) << "no mean of nothing";
  EXPECT_EQ(store.Int(kParamColorInksPercent), 30);
}

class Calibration : public testing::Test {
 protected:
  // Builds a matching pair. The profile's numbers are big-endian, highest byte first: a size of
  // 170, one tag, and that tag's 26 bytes at 144, which end exactly at 170. The calibration
  // carries the profile's first 128 bytes at 292 and the paper name right behind them, at 420. The
  // copy has to follow the writes to the profile's header, or it would hold zeros.
  Calibration() : store_(Modes()) {
    Put(profile_, 0, {0, 0, 0, 170});
    Put(profile_, 12, "prtrRGB ");
    Put(profile_, 24, {7, 234, 0, 1, 0, 2, 0, 3, 0, 4, 0, 5});
    Put(profile_, 131, {1});  // one tag, at 144
    Put(profile_, 132, "desc");
    Put(profile_, 136, {0, 0, 0, 144, 0, 0, 0, 26});
    Put(profile_, 155, {6});
    Put(profile_, 156, "Paper");
    Put(calibration_, 0, "QECC");
    std::copy_n(profile_.begin(), 128, calibration_.begin() + 292);
    Put(calibration_, 420, "Paper");
  }
  static PrintModeFile Modes() {
    PrintModeFile file = TestModes();
    for (const int32_t id : {kParamCalibration, kParamMediaProfile}) file.Define(BytesParam(id));
    file.Define(IntParam(kParamCalibrationMatches, 0));
    file.Define(IntsParam(kParamSupportedDataTypes, {1}));
    return file;
  }
  template <class Bytes>
  static void Put(std::vector<uint8_t>& to, size_t at, const Bytes& bytes) {
    std::copy(std::begin(bytes), std::end(bytes), to.begin() + static_cast<ptrdiff_t>(at));
  }
  // Taken for string literals in preference to the template, which would copy the closing NUL as
  // well.
  static void Put(std::vector<uint8_t>& to, size_t at, const char* text) { Put(to, at, std::string(text)); }
  // Needed for braced lists, from which the template can't deduce a type.
  static void Put(std::vector<uint8_t>& to, size_t at, std::initializer_list<uint8_t> bytes) {
    std::copy(bytes.begin(), bytes.end(), to.begin() + static_cast<ptrdiff_t>(at));
  }
  // Writes as a host does, with is_public set.
  Result Write(int32_t id, const std::vector<uint8_t>& bytes) {
    return store_.SetValue(id, bytes.data(), static_cast<int32_t>(bytes.size()), true);
  }

  Store store_;
  std::vector<uint8_t> profile_ = std::vector<uint8_t>(170), calibration_ = std::vector<uint8_t>(769);
};

TEST_F(Calibration, MatchesTheProfileItWasMadeFor) {
  // A calibration without a profile is accepted but matches nothing; writing the profile
  // afterwards triggers the comparison.
  EXPECT_EQ(Write(kParamCalibration, calibration_), 0u);
  EXPECT_EQ(store_.Int(kParamCalibrationMatches), 0);
  EXPECT_EQ(Write(kParamMediaProfile, profile_), 0u);
  EXPECT_EQ(store_.Int(kParamCalibrationMatches), 1) << store_.message();

  const struct {
    size_t byte;
    const char* what;
  } kDifferences[] = {{16, "Color Space"}, {3, "File size"}, {35, "Create date"}, {157, "File name"}};
  for (const auto& difference : kDifferences) {
    std::vector<uint8_t> other = profile_;
    // Flips one bit in a new copy, so the two differ in one field at a time. The write still
    // succeeds; only the match goes to 0, and the message names the field.
    other[difference.byte] ^= 1;
    EXPECT_EQ(Write(kParamMediaProfile, other), 0u);
    EXPECT_EQ(store_.Int(kParamCalibrationMatches), 0);
    EXPECT_NE(store_.message().find(difference.what), std::string::npos) << store_.message();
  }
  calibration_[292 + 12] = 'm';  // made for a display
  // Puts the unchanged profile back first, so the device class in the calibration is the one
  // difference left.
  EXPECT_EQ(Write(kParamMediaProfile, profile_), 0u);
  EXPECT_EQ(Write(kParamCalibration, calibration_), 0u);
  EXPECT_EQ(store_.Int(kParamCalibrationMatches), 0);

  std::vector<uint8_t> wild = profile_;  // a tag outside the profile, and a count of tags that it can't hold
  Put(wild, 128, {255, 255, 255, 255});
  // An offset of 0xFFFFFFFA plus the size of 26 wraps to 20 in 32 bits and would look as if it lay
  // inside the profile. The write must succeed without following it.
  Put(wild, 136, {255, 255, 255, 250});
  EXPECT_EQ(Write(kParamMediaProfile, wild), 0u);
}

TEST_F(Calibration, RefusesTheWrongFileAtOnce) {
  // One byte short of the 769 that the parameter takes. The missing message shows that the content
  // wasn't looked at.
  calibration_.pop_back();
  EXPECT_EQ(Write(kParamCalibration, calibration_), kRange);
  EXPECT_EQ(store_.message(), "");
  // The byte added is 0, as the removed one was, so the changed first letter is the only thing
  // wrong next.
  calibration_.resize(769);
  calibration_[0] = 'X';
  EXPECT_EQ(Write(kParamCalibration, calibration_), kRange);
  EXPECT_EQ(store_.message(), "CALIB:Calib Resource is illegal data.!\n");
  Put(profile_, 16, "CMYK");
  EXPECT_EQ(Write(kParamMediaProfile, profile_), kRange) << "the printer takes RGB only";
  Put(profile_, 12, "mntr");
  EXPECT_EQ(Write(kParamMediaProfile, profile_), kRange);
  EXPECT_EQ(store_.message(), "CALIB:Media Profile is illegal data.!\n");
}

// The halftone module's record holds pointers: the core frees them when it drops the record, and only then.
TEST(EditRecordParam, IsFreedWithTheTableAndOnlyWrittenByTheModule) {
  PrintModeFile file = TestModes();
  file.Define(BytesParam(kParamEditRecord));
  PmValueInfo pointers;
  pointers.id = kParamEditRecord;
  pointers.has_value = true;
  pointers.value = TdffBytesOf(kParamEditRecord, {1});
  // Mode 2 now tries to supply the record from the file, which is refused.
  file.modes[1].definitions = {pointers};
  TestInstance instance(file);
  ASSERT_EQ(instance.created(), 0u);
  EditRecord record{};
  record.table_count = 1;
  record.tables[0] = {5, 16, static_cast<uint8_t*>(std::malloc(16))};  // leaks unless the core frees it
  ParamTable* table = instance->store().table();
  // A host's write is refused, whereas the module's callback below may store the same bytes; it
  // returns the number of elements written.
  EXPECT_EQ(QXHR_PrvSetValue(instance, kParamEditRecord, &record, sizeof(record)), kRange);
  ASSERT_EQ(ParamCallback_SetValue(table, kParamEditRecord, &record, sizeof(record)), int{sizeof(record)});
  EXPECT_EQ(Set(instance->store(), kParamPrintModeIndex, {2}), Result{QXHR_ERR_FILE_DATA});
  // Selecting mode 2 failed before the old record was released, so its pointers are still valid.
  EXPECT_EQ(instance->store().Reader().Get(kParamEditRecord).count, int{sizeof(record)}) << "not lost";
  // Writing nothing drops the record and frees its buffer, so the next record needs a new one.
  EXPECT_EQ(instance->store().SetValue(kParamEditRecord, nullptr, 0, false), 0u);
  EXPECT_EQ(instance->store().Reader().Get(kParamEditRecord).count, 0);
  record.tables[0].data = static_cast<uint8_t*>(std::malloc(16));
  ASSERT_EQ(ParamCallback_SetValue(table, kParamEditRecord, &record, sizeof(record)), int{sizeof(record)});
  int32_t on = 1;
  // Building the table again must also release the record, before the table forgets it.
  EXPECT_EQ(QXHR_PrvSetValue(instance, kParamReinitialise, &on, 1), 0u);
  EXPECT_EQ(instance->store().Reader().Get(kParamEditRecord).count, 0);
  EXPECT_EQ(instance->store().Reader().Text(kParamCoreVersion), "1.0.0") << "written again by the instance";
}

}  // namespace
}  // namespace qxhr
