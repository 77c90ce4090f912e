// The module as a host uses it: through its exports, with a resource file.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <climits>
#include <filesystem>
#include <fstream>
#include <map>

#include "common/instance_file_maker.h"
#include "inkconsumption/except.h"
#include "inkconsumption/resource_maker.h"
#include "tests/support/temp_folder.h"

namespace velora {
namespace {

using ::testing::ElementsAre;
using ::testing::MatchesRegex;

// An instance with its resource file. Values for the model are added to it, those for the host are set.
class Host {
 public:
  // Appends `more` to the model, so its values override those with the same identifier. The result
  // is kept and not asserted, because a test may expect creation to fail.
  explicit Host(const InkModel& model, const InkModel& more = {}) {
    InkModel all = model;
    all.insert(all.end(), more.begin(), more.end());
    WriteResource(all);
    created_ = VlCreateInstance(&handle_, resource().c_str());
  }
  ~Host() { VlDeleteInstance(handle_); }

  std::string resource() const { return folder_.path() + "ink.bin"; }
  void WriteResource(const InkModel& model) const {
    ASSERT_TRUE(qxhr::WriteWholeFile(resource(), InkResource(model)));
  }
  int32_t created() const { return created_; }
  void* handle() const { return handle_; }

  int32_t Set(uint32_t id, const Ints& values) {
    return VlSetValue(handle_, id, values.data(), static_cast<int32_t>(values.size()));
  }
  // Asks twice: with no room, to learn the number of elements, then with room for all.
  // VLIDS32_VL_VERSION can't be read this way, as it answers 0 to a count of 0.
  Ints Get(uint32_t id) {
    int32_t count = 0;
    EXPECT_EQ(VlGetValue(handle_, id, nullptr, &count), 0);
    Ints values(static_cast<size_t>(count));
    EXPECT_EQ(VlGetValue(handle_, id, values.data(), &count), 0);
    return values;
  }

  // A page of 254 mm x `length` mm.
  void SetPage(const Ints& ink_order, int32_t bidirectional = 0, int32_t length = 254) {
    Set(VLIDS32_VL_INK_ORDER, ink_order);
    Set(VLIDS32_VL_PRINT_UNIT, {1});
    Set(VLIDS32_VL_PRINT_DSM, {1});
    Set(VLIDS32_VL_PRINT_BI_DIRECTION, {bidirectional});
    // Across, 3000 dots at 300 are 10 inches, 254 mm. Along, 254 dots to the inch make ten dots a
    // millimetre, so `length` * 10 dots are `length` mm.
    Set(VLIDS32_VL_SOURCE_RESOLUTION_X, {300});
    Set(VLIDS32_VL_SOURCE_RESOLUTION_Y, {254});
    Set(VLIDS32_VL_IMAGE_SIZE_X, {3000});
    Set(VLIDS32_VL_IMAGE_SIZE_Y, {length * 10});
  }
  int32_t PrintPage(const std::vector<VL_DOT_COUNT>& dots) {
    EXPECT_EQ(VlStartPage(handle_), 0);
    // The page is ended even if its dots were refused, so that the job can go on; the first
    // failure is the one returned.
    const int32_t added = VlAddDotCount(handle_, static_cast<int32_t>(dots.size()), dots.data());
    const int32_t ended = VlEndPage(handle_);
    return added ? added : ended;
  }
  // The amounts of a job with one page.
  Ints PrintJob(const std::vector<VL_DOT_COUNT>& dots) {
    EXPECT_EQ(VlStartJob(handle_), 0);
    EXPECT_EQ(PrintPage(dots), 0);
    EXPECT_EQ(VlEndJob(handle_), 0);
    return Get(VLIDS32_VL_INK_AMOUNT);
  }

 private:
  const qxhr::TempFolder folder_;
  void* handle_ = nullptr;
  int32_t created_;
};

TEST(InkModule, AddsPageDotsAndScanEventsInTheHostsInkOrder) {
  Host host(SmallestInkModel(0, {201, 202}), {{VLIDS32_TB_AMOUNT_DIVISOR, Doubles{1, 2}},
                                              {VLIDS32_TB_SCAN_DOTS, Ints{100, 200}},
                                              {VLIDS32_TB_UNIT_PASSES, Doubles{2}},
                                              {VLIDS32_TB_SCAN_INTERVAL, Doubles{5}},
                                              {VLIDS32_TB_PASS_TIME, Doubles{2}}});
  ASSERT_EQ(host.created(), 0);
  const std::vector<VL_DOT_COUNT> dots = {{{1000, 200, 20}}, {{0, 0, 5000}}};
  host.SetPage({202, 201});
  EXPECT_THAT(host.PrintJob(dots), ElementsAre(331, 610));
  EXPECT_THAT(host.PrintJob(dots), ElementsAre(331, 610)) << "a second job begins at 0";
  // Both ways there are 5 events instead of 11, so each ink loses 0.6 units: 6 * 0.2 / 2 for ink
  // 202 and 6 * 0.1 for ink 201.
  host.SetPage({202, 201}, 1);
  EXPECT_THAT(host.PrintJob(dots), ElementsAre(271, 550));
}

// Prints pages without dots, so that the amount comes from scan events alone. A case's model
// overrides the smallest one.
TEST(InkModule, CountsScanEventsByPrinterKindAndDirection) {
  // One scan event takes one unit, which is reported as 100.
  const InkModel dtf = {{VLIDS32_TB_UNIT_PASSES, Doubles{2}},
                        {VLIDS32_TB_SCAN_INTERVAL, Doubles{5}},
                        {VLIDS32_TB_PASS_TIME, Doubles{2}}};
  const InkModel dtf_int = {{VLIDS32_TB_UNIT_PASSES, Doubles{}},
                            {VLIDS32_TB_UNIT_PASSES_INT, Ints{2}},
                            {VLIDS32_TB_SCAN_INTERVAL, Doubles{5}},
                            {VLIDS32_TB_PASS_TIME, Doubles{2}}};
  // [special modes][unit groups][CRS rates]
  const InkModel dtf_times = {
      {VLIDS32_TB_PRINT_UNITS, Ints{7, 1}},     {VLIDS32_TB_UNIT_GROUP, Ints{1, 2}},
      {VLIDS32_TB_UNIT_PASSES, Doubles{1, 1}},  {VLIDS32_TB_PASS_DOTS, Ints{1, 300}},
      {VLIDS32_TB_PASS_RES, Ints{1, 300}},      {VLIDS32_TB_UNIT_GROUPS, Ints{1, 2}},
      {VLIDS32_TB_CRS_RATES, Ints{50, 100}},    {VLIDS32_TB_SPECIAL_MODES, Ints{0, 4}},
      {VLIDS32_VL_SPECIAL_PRINT_MODE, Ints{4}}, {VLIDS32_TB_PASS_TIME, Doubles{1, 1, 1, 1, 1, 1, 1, 5}}};
  const InkModel longer = {{VLIDS32_TB_LENGTH_REPEAT, Ints{3}}, {VLIDS32_TB_LENGTH_STEP, Doubles{127}}};
  struct Case {
    const char* name;
    int32_t type;
    InkModel model;
    int32_t length;
    int32_t one_way, both_ways;
  };
  // In the case by mode, group and rate, mode 4, group 2 (that of unit 1) and rate 100 are each
  // second in their lists, so the pass time is entry 1 * 4 + 1 * 2 + 1 = 7, the 5. A PASS_RES_ALT
  // of 600 halves the pass height to 12.7 mm. An extra 246 widens a 254 mm scan to 500, about
  // twice as much, and the counts double. Without an interval DTF still counts events, while LFP
  // counts none.
  for (const Case& c : {
           Case{"DTF", 0, dtf, 254, 11, 5},
           Case{"DTF, whole passes", 0, dtf_int, 254, 11, 5},
           Case{"DTF, pass time by mode, group and rate", 0, dtf_times, 254, 10, 5},
           Case{"DTF, lower passes", 0, {{VLIDS32_TB_PASS_RES_ALT, Ints{600}}}, 254, 4, 2},
           Case{"DTF, no interval", 0, {{VLIDS32_TB_SCAN_INTERVAL, Doubles{}}}, 254, 20, 10},
           Case{"DTF, no pass time", 0, {{VLIDS32_TB_PASS_TIME, Doubles{0}}}, 254, 20, 10},
           Case{"DTF, no pass height", 0, {{VLIDS32_TB_PASS_RES, Ints{0}}}, 254, 0, 0},
           Case{"LFP", 1, {}, 508, 2, 1},
           Case{"LFP, longer than the image", 1, longer, 254, 2, 1},
           Case{"LFP, wider scans", 1, {{VLIDS32_TB_SCAN_EXTRA, Doubles{246}}}, 508, 4, 2},
           Case{"LFP, no interval", 1, {{VLIDS32_TB_SCAN_INTERVAL, Doubles{}}}, 508, 0, 0},
           Case{"LFP, no speed", 1, {{VLIDS32_TB_DSM_SPEED, Doubles{0}}}, 508, 0, 0},
           Case{"DTG", 2, {}, 508, 3, 2},
           Case{"DTG, time by unit",
                2,
                {{VLIDS32_TB_UNIT_TIME, Doubles{0.2}}, {VLIDS32_TB_DSM_TIME_A, Doubles{9e9}}},
                508,
                3,
                2},
           Case{"DTG, margin above all", 2, {{VLIDS32_TB_SCAN_MARGIN, Doubles{1e9}}}, 508, 21, 11},
       }) {
    SCOPED_TRACE(c.name);
    Host host(SmallestInkModel(c.type, {201}), c.model);
    // 1000 dots of size 1 at 0.001 are the one unit of an event. The smallest model has no scan
    // dots, so without this line the amounts would be 0.
    ASSERT_EQ(host.Set(VLIDS32_TB_SCAN_DOTS, {1000}), 0);
    host.SetPage({201}, 0, c.length);
    EXPECT_THAT(host.PrintJob({}), ElementsAre(c.one_way * 100));
    host.SetPage({201}, 1, c.length);
    EXPECT_THAT(host.PrintJob({}), ElementsAre(c.both_ways * 100));
  }
}

// Prints two equal pages in one job, 7 units a page and ink, so 14 units or 1400 is the amount
// without any weight.
TEST(InkModule, WeighsDotsByModeAndChannel) {
  // 1000 small, 1000 middle and 1000 large dots are 1 + 2 + 4 units.
  const std::vector<VL_DOT_COUNT> dots = {{{1000, 1000, 1000}}, {{1000, 1000, 1000}}};
  // Mode 4 is the second row: 1 * 10 + 2 * 100 + 4 * 1000 = 4210 units a page, 842000 for two
  // pages.
  const InkModel modes = {{VLIDS32_TB_SPECIAL_MODES, Ints{0, 4}},
                          {VLIDS32_TB_MODE_DOT_FACTOR, Doubles{1, 1, 1, 10, 100, 1000}},
                          {VLIDS32_VL_SPECIAL_PRINT_MODE, Ints{4}}};
  // The host's DSM is 1.
  const InkModel other_dsm = {{VLIDS32_TB_DSM_VALUES, Ints{2}},
                              {VLIDS32_TB_DOT_CODES, Ints{0x201, 0x202, 0x203}}};
  const InkModel unit_dsm = {{VLIDS32_TB_DSM_VALUES, Ints{1, 2}},
                             {VLIDS32_TB_DOT_CODES, Ints{0x201, 0x202, 0x203}},
                             {VLIDS32_TB_UNIT_DSM, Ints{2}}};
  // Fixed dots are of size 1, and the channel factors 1 and 3 weigh them. Ink 201: 14 + 1 + 10 =
  // 25 units; ink 202: 14 + 3 * (1 + 100) = 317. For kind 2, A counts on both pages: 26 and 14 + 3
  // * (2 + 100) = 320.
  const InkModel fixed = {{VLIDS32_TB_FIXED_DOTS_A, Ints{1000, 1000}}, {VLIDS32_TB_FIXED_TIMES_A, Ints{1}},
                          {VLIDS32_TB_FIXED_DOTS_B, Ints{1000, 0}},    {VLIDS32_TB_FIXED_TIMES_B, Ints{10}},
                          {VLIDS32_TB_FIXED_DOTS_C, Ints{0, 1000}},    {VLIDS32_TB_FIXED_TIMES_C, Ints{100}},
                          {VLIDS32_TB_CHANNEL_FACTORS, Ints{1, 3}}};
  struct Case {
    const char* name;
    int32_t type;
    InkModel model;
    Ints amounts;  // of two pages
  };
  for (const Case& c : {
           Case{"plain", 0, {}, {1400, 1400}},
           Case{"channel dot factors", 0, {{VLIDS32_TB_CHANNEL_DOT_FACTOR, Doubles{1, 0.5}}}, {1400, 700}},
           Case{"channel factors weigh no page dots",
                0,
                {{VLIDS32_TB_CHANNEL_FACTORS, Ints{0, 0}}},
                {1400, 1400}},
           Case{"special mode", 0, modes, {842000, 842000}},
           Case{"the unit's DSM", 0, unit_dsm, {1400, 1400}},
           Case{"an accepted DSM for one that is not", 0, other_dsm, {1400, 1400}},
           Case{"fixed dots once a job", 0, fixed, {2500, 31700}},
           Case{"fixed dots A on every page", 2, fixed, {2600, 32000}},
       }) {
    SCOPED_TRACE(c.name);
    Host host(SmallestInkModel(c.type, {201, 202}), c.model);
    host.SetPage({201, 202});
    ASSERT_EQ(VlStartJob(host.handle()), 0);
    EXPECT_EQ(host.PrintPage(dots), 0);
    EXPECT_EQ(host.PrintPage(dots), 0);
    ASSERT_EQ(VlEndJob(host.handle()), 0);
    EXPECT_EQ(host.Get(VLIDS32_VL_INK_AMOUNT), c.amounts);
  }
}

// One dot of size 1 takes `units`, since table amounts are billionths of a unit. 0.125 is exact in
// binary, so 12.5 hundredths are a true half and become 13; 0.4 becomes 0. Amounts beyond int32
// stop at its limits.
TEST(InkModule, RoundsHalvesAwayFromZeroAndSaturates) {
  const std::pair<double, int32_t> cases[] = {
      {0.125, 13}, {-0.125, -13}, {0.004, 0}, {1e30, INT_MAX}, {-1e30, INT_MIN}};
  for (const auto& [units, reported] : cases) {
    Host host(SmallestInkModel(0, {201}), {{VLIDS32_TB_DOT_AMOUNT, Doubles{units * 1e9, 0, 0}}});
    host.SetPage({201});
    EXPECT_THAT(host.PrintJob({{{0, 0, 1}}}), ElementsAre(reported)) << units;
  }
}

// Removes or shortens one value and watches whether the page or the end of the job notices. The
// first case touches an unrelated identifier and must succeed. Divisors matter only at the job's
// end, so that page still passes; a missing resolution gives 2, the code of the InvalidArgument
// from GetImageSizeMm.
TEST(InkModule, ReportsWhatTheModelOrTheHostLeftOut) {
  struct Case {
    const char* name;
    uint32_t id;
    ParamDict::Value value;
    int32_t page, job;  // results
  };
  for (const Case& c : {
           Case{"nothing", 0x2010099, Ints{}, 0, 0},
           Case{"no channels", VLIDS32_TB_CHANNEL_CODES, Ints{}, 1, 1},
           Case{"no accepted DSM", VLIDS32_TB_DSM_VALUES, Ints{}, 1, 0},
           Case{"no dot codes", VLIDS32_TB_DOT_CODES, Ints{}, -1, 0},
           Case{"a channel without amounts", VLIDS32_TB_DOT_AMOUNT, Doubles{1, 1, 1, 1, 1}, -1, 0},
           Case{"a channel without fixed dots", VLIDS32_TB_SCAN_DOTS, Ints{1}, -1, 0},
           Case{"a channel without factor", VLIDS32_TB_CHANNEL_FACTORS, Ints{1}, -1, -1},
           Case{"no unit group", VLIDS32_TB_UNIT_GROUP, Ints{}, 1, 0},
           Case{"a channel without divisor", VLIDS32_TB_AMOUNT_DIVISOR, Doubles{1}, 0, 1},
           Case{"no resolution", VLIDS32_VL_SOURCE_RESOLUTION_Y, Ints{}, 2, 0},
           Case{"no ink order", VLIDS32_VL_INK_ORDER, Ints{}, 1, 1},
           Case{"an ink that the model lacks", VLIDS32_VL_INK_ORDER, Ints{201, 9}, 1, 0},
       }) {
    SCOPED_TRACE(c.name);
    Host host(SmallestInkModel(0, {201, 202}));
    host.SetPage({201, 202});
    std::visit(
        [&](const auto& list) {
          EXPECT_EQ(VlSetValue(host.handle(), c.id, list.data(), static_cast<int32_t>(list.size())), 0);
        },
        c.value);
    ASSERT_EQ(VlStartJob(host.handle()), 0);
    EXPECT_EQ(host.PrintPage({{{1, 1, 1}}, {{1, 1, 1}}}), c.page);
    EXPECT_EQ(VlEndJob(host.handle()), c.job);
  }
}

// A resolution of 0 makes the page fail, yet its 1000 dots stay: their 1 unit and the 2 of the
// next page give 300. The next VlStartPage succeeds, so a failed page counts as ended.
TEST(InkModule, CountsDotsOfAFailedPageIntoTheNext) {
  Host host(SmallestInkModel(0, {201}));
  host.SetPage({201});
  ASSERT_EQ(VlStartJob(host.handle()), 0);
  host.Set(VLIDS32_VL_SOURCE_RESOLUTION_Y, {0});
  EXPECT_EQ(host.PrintPage({{{0, 0, 1000}}}), 2);
  host.Set(VLIDS32_VL_SOURCE_RESOLUTION_Y, {300});
  EXPECT_EQ(host.PrintPage({{{0, 0, 2000}}}), 0);
  ASSERT_EQ(VlEndJob(host.handle()), 0);
  EXPECT_THAT(host.Get(VLIDS32_VL_INK_AMOUNT), ElementsAre(300));
}

// The good page's 1 unit and the failed page's 0.5 must both be gone after VlEndJob fails, so the
// second job reports only its own 2 units. The failed call has to close the job all the same, or
// PrintJob could not start another.
TEST(InkModule, KeepsPagesOfAFailedJobOutOfTheNext) {
  Host host(SmallestInkModel(0, {201}));
  host.SetPage({201});
  ASSERT_EQ(VlStartJob(host.handle()), 0);
  EXPECT_EQ(host.PrintPage({{{0, 0, 1000}}}), 0);
  host.Set(VLIDS32_VL_SOURCE_RESOLUTION_Y, {0});
  EXPECT_EQ(host.PrintPage({{{0, 0, 500}}}), 2);
  host.Set(VLIDS32_VL_SOURCE_RESOLUTION_Y, {300});
  host.Set(VLIDS32_TB_CHANNEL_CODES, {});
  EXPECT_EQ(VlEndJob(host.handle()), 1);
  host.Set(VLIDS32_TB_CHANNEL_CODES, {201});
  EXPECT_THAT(host.PrintJob({{{0, 0, 2000}}}), ElementsAre(200));
}

// `before` is a run of accepted calls, `allowed` the letters that may follow; the others must give
// 4. After JR, for instance, a page may start or the repeat mode may end, but the job can't end
// until r.
TEST(InkModule, RefusesCallsOutOfOrder) {
  using Call = int32_t (*)(void*);
  const std::map<char, Call> calls = {{'J', VlStartJob},
                                      {'j', VlEndJob},
                                      {'P', VlStartPage},
                                      {'p', VlEndPage},
                                      {'R', VlStartRepeatMode},
                                      {'r', VlEndRepeatMode},
                                      {'d', [](void* handle) { return VlAddDotCount(handle, 0, nullptr); }}};
  struct Case {
    std::string before, allowed;
  };
  for (const Case& c :
       {Case{"", "J"}, Case{"J", "jPR"}, Case{"JP", "pd"}, Case{"JPp", "jPR"}, Case{"JR", "Pr"},
        Case{"JRP", "pd"}, Case{"JRPp", "Pr"}, Case{"JRr", "jPR"}, Case{"Jj", "J"}}) {
    for (const auto& [letter, call] : calls) {
      SCOPED_TRACE(c.before + " " + letter);
      // A new host for each pair, as an accepted call moves the state on.
      Host host(SmallestInkModel(0, {201}));
      host.SetPage({201});
      for (const char earlier : c.before) ASSERT_EQ(calls.at(earlier)(host.handle()), 0);
      EXPECT_EQ(call(host.handle()), c.allowed.find(letter) == std::string::npos ? 4 : 0);
    }
  }
}

// The bits from 16 up in an identifier tell the type of its elements: type 1 makes 0x2000042 into
// 0x2010042. Types 0 and 8 are refused with 2 and leave the count alone.
TEST(InkModule, KeepsValuesByTheTypeOfTheirIdentifier) {
  Host host(SmallestInkModel(0, {201}));
  constexpr uint32_t kId = 0x2000042;
  struct Case {
    uint32_t type;
    int32_t size;  // of an element; 0: no such type
  };
  for (const Case& c : {Case{0, 0}, Case{1, 4}, Case{2, 4}, Case{3, 4}, Case{4, 1}, Case{5, 4}, Case{6, 8},
                        Case{7, 8}, Case{8, 0}}) {
    SCOPED_TRACE(c.type);
    const uint32_t id = kId | c.type << 16;
    const std::string bytes = "0123456789abcdefghijklmnopqrstuvwxyzABCD";
    EXPECT_EQ(VlSetValue(host.handle(), id, bytes.data(), 5), c.size ? 0 : 2);
    std::string read(40, '.');
    // Room for 2 of the 5 elements: the count comes back as 5 while 2 are copied, 8 bytes for a
    // size of 4. The dots behind them must survive.
    int32_t count = 2;
    EXPECT_EQ(VlGetValue(host.handle(), id, read.data(), &count), c.size ? 0 : 2);
    EXPECT_EQ(count, c.size ? 5 : 2);
    const size_t copied = 2 * static_cast<size_t>(c.size);
    EXPECT_EQ(read, bytes.substr(0, copied) + std::string(40 - copied, '.'));
  }

  // The five elements that the loop stored under type 1 are still here, which the count of 5 below
  // relies on.
  const uint32_t id = kId | 1 << 16;
  int32_t values[2] = {7, 7}, count = -1;
  EXPECT_EQ(VlSetValue(host.handle(), id, values, -1), -1);
  EXPECT_EQ(VlGetValue(host.handle(), id, &values, &count), 0);
  EXPECT_EQ(count, 5) << "a refused value changes nothing, and a negative room holds nothing";
  EXPECT_EQ(VlGetValue(host.handle(), id, values, nullptr), 2);
  EXPECT_EQ(VlSetValue(host.handle(), id, nullptr, 3), 0);
  EXPECT_THAT(host.Get(id), ElementsAre()) << "removed";

  // The version differs from stored values: the count returned is the number copied, 0 without
  // room and 1 with room for 2. The second 7 stays untouched.
  count = 0;
  EXPECT_EQ(VlGetValue(host.handle(), VLIDS32_VL_VERSION, values, &count), 0);
  EXPECT_EQ(count, 0);
  count = 2;
  EXPECT_EQ(VlGetValue(host.handle(), VLIDS32_VL_VERSION, values, &count), 0);
  EXPECT_EQ(count, 1);
  EXPECT_THAT(values, ElementsAre(10301, 7));
}

TEST(InkModule, ReloadsItsResource) {
  Host host(SmallestInkModel(0, {201}));
  host.SetPage({201});
  host.WriteResource(SmallestInkModel(0, {5, 6}));
  EXPECT_EQ(host.Set(VLIDS32_VL_PARAM_RESET, {}), 0);
  EXPECT_THAT(host.Get(VLIDS32_TB_CHANNEL_CODES), ElementsAre(5, 6));
  EXPECT_THAT(host.Get(VLIDS32_VL_INK_ORDER), ElementsAre()) << "the host's settings are gone";

  // The temporary stream is closed at the end of the statement, so the text is in the file before
  // the reset. A failed reload leaves no old values behind.
  std::ofstream(host.resource()) << "damaged";
  EXPECT_EQ(host.Set(VLIDS32_VL_PARAM_RESET, {}), 1);
  EXPECT_THAT(host.Get(VLIDS32_TB_CHANNEL_CODES), ElementsAre());
}

TEST(InkModule, RefusesWhatItCannotUse) {
  Host unknown_kind(SmallestInkModel(3, {201}));
  EXPECT_EQ(unknown_kind.created(), 1);
  EXPECT_EQ(unknown_kind.handle(), nullptr);

  Host host(SmallestInkModel(0, {201}));
  const std::string folder = std::filesystem::path(host.resource()).parent_path();
  // A value that isn't null, so that the last check can see that no failed call touched the
  // handle.
  void* handle = &host;
  // Braces in the path must pass through the error message as text, not as format fields.
  EXPECT_EQ(VlCreateInstance(&handle, (folder + "/none{0}{}").c_str()), 2);
  EXPECT_EQ(VlCreateInstance(&handle, folder.c_str()), 2);
  EXPECT_EQ(VlCreateInstance(&handle, nullptr), 2);
  EXPECT_EQ(VlCreateInstance(nullptr, host.resource().c_str()), 2);
  EXPECT_EQ(handle, &host);

  host.SetPage({201});
  ASSERT_EQ(VlStartJob(host.handle()), 0);
  ASSERT_EQ(VlStartPage(host.handle()), 0);
  EXPECT_EQ(VlAddDotCount(host.handle(), 1, nullptr), 2);
  EXPECT_EQ(VlAddDotCount(host.handle(), -1, nullptr), 0);

  EXPECT_EQ(VlStartJob(nullptr), 2);
  EXPECT_EQ(VlSetValue(nullptr, VLIDS32_VL_PRINT_UNIT, nullptr, 0), 2);
  EXPECT_EQ(VlDeleteInstance(nullptr), 0);
}

TEST(InkLog, HoldsAWarningOrErrorALineInAFolderOfItsUser) {
  const qxhr::TempFolder folder;
  const auto files = [&] {
    std::vector<std::string> paths;
    for (const auto& entry : std::filesystem::directory_iterator(folder.path()))
      paths.push_back(entry.path());
    return paths;
  };
  std::filesystem::permissions(folder.path(), std::filesystem::perms::all);
  StartLogger(folder.path());
  EXPECT_THAT(files(), ElementsAre()) << "others can write there";

  std::filesystem::permissions(folder.path(), std::filesystem::perms::owner_all);
  StartLogger(folder.path());
  Log(LogLevel::kDebug, "not written");
  // Building the exception is enough to write its line; it needn't be thrown.
  InvalidArgument("Not exists resource file({0}).", "/a{0}{}");
  Log(LogLevel::kWarn, "{} is not set. consider as 0.", 16842757);
  ASSERT_EQ(files().size(), 1u);
  EXPECT_THAT(files()[0], MatchesRegex(".*/velora_log_[0-9]{8}_[0-9]{6}\\.log"));

  std::ifstream log(files()[0]);
  const std::string text(std::istreambuf_iterator<char>(log), {});
  EXPECT_THAT(text, MatchesRegex("\\[[0-9]{4}-[0-9]{2}-[0-9]{2} [0-9]{2}:[0-9]{2}:[0-9]{2}\\] \\[error\\] "
                                 "Error Code:2, What:Not exists resource file\\(/a\\{0\\}\\{\\}\\)\\.\n"
                                 "\\[.*\\] \\[warn\\] 16842757 is not set\\. consider as 0\\.\n"));
}

}  // namespace
}  // namespace velora
