// What the module's own functions don't reach: the engine's job API with its queries and settings, the
// records for hosts that move the paper themselves, and the parts of a head that only some printers have.
#include "nozzlemap/engine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>

#include "common/byte_reader.h"
#include "nozzlemap/api_log.h"
#include "nozzlemap/core_job.h"
#include "nozzlemap/nozzle_map_host.h"
#include "nozzlemap/record_writer.h"
#include "nozzlemap/resource_maker.h"

namespace qxhr {
namespace {

// A job on one resource, and the commands that it sends.
struct Job {
  std::unique_ptr<NmJob> job;
  std::vector<uint8_t> commands;
  std::function<void(const uint8_t*)> on_record;  // takes what is sent in place of `commands`
  NM_VALUE value{};

  // The environment keeps a pointer to this Job, so the Job must stay where it is for as long as
  // its engine job may send something.
  NmEnvironment Environment(const std::vector<uint8_t>& item) {
    NmEnvironment environment;
    environment.raster_out_param = this;
    // The lambda captures nothing and finds its Job through `self`, which is the raster_out_param
    // set above.
    environment.raster_out = [](void* self, const uint8_t* data, int32_t length, uint8_t) -> int32_t {
      Job& receiver = *static_cast<Job*>(self);
      if (receiver.on_record)
        receiver.on_record(data);
      else
        receiver.commands.insert(receiver.commands.end(), data, data + length);
      return 1;
    };
    // The item is captured by copy, because callers pass temporaries such as model.Item() that are
    // gone before a later request could come. Any key but 256 gets the simple transform's item,
    // which knows the ink codes 0, 5 and 0x85.
    environment.resource = [item](int32_t key) {
      return key == 256 ? item : SimpleTransformItem(4, 0, {{0, 7, 0}, {5, 8, 0}, {0x85, 9, 0}});
    };
    return environment;
  }
  // Starts a job of interface version 1.`minor` with lines of 4 bytes per ink. Correction and
  // shifts are zero because the simple transform refuses other values. The settings are passed as
  // the caller's own array, so a test can read each status afterwards.
  int Start(const std::vector<uint8_t>& item, int inks, int32_t lines, int32_t instruction = 0, int minor = 7,
            int32_t paper_source = 0, std::span<NM_EXPARAM> exparams = {}) {
    static const int8_t shifts[32] = {};
    const NM_IDENTIFIER identifier{0, paper_source, 1, uint16_t(minor), 0};
    const NM_PRINTDATA_INFO data{4, lines, int16_t(inks)};
    const NM_OPTION option{0, shifts, instruction, int32_t(exparams.size()), exparams.data()};
    return NM_StartJob(job, &identifier, &data, &option, &value, Environment(item));
  }
  int Draw(DotPage& page) {
    std::vector<const uint8_t*> rows;
    for (int i = 0; i < page.lines; ++i) rows.push_back(page.Row(0, i));
    const NM_RASTERDATA band{rows.data(), page.lines * page.bytes, page.lines, 0, page.bytes};
    return NM_DrawData(job.get(), &band);
  }
  // The engine casts the bare pointer by `kind`, so Record has to be the type that belongs to the
  // kind unless the call is refused before the record is used.
  template <class Record>
  int Get(int32_t kind, Record& record) {
    return NM_GetValue(job.get(), kind, &record);
  }
  template <class Record>
  int Set(int32_t kind, const Record& record) {
    return NM_SetValue(job.get(), kind, &record);
  }
};

const uint8_t kCodes[] = {0, 1, 2, 3};
// The second ink has a nozzle offset of 3, so in one pass its nozzles stand on other lines than
// those of the first. An engine that treated both inks alike would print the second on the wrong
// lines.
const std::vector<NmInkModel> kTwoInks = {{0, 0x4B, 0}, {1, 0x43, 3}};

TEST(Engine, ChecksTheInterfaceVersionFirst) {
  const auto item = InterleavedModel({{0, 7, 0}}, 5, 2).Item();
  // Both ends of the accepted range and the first version past it: 1.8 is 0x10008, one above
  // kNmVersion17.
  const std::pair<int, int> cases[] = {{0, 0}, {7, 0}, {8, 10130}};
  for (const auto& [minor, code] : cases) EXPECT_EQ(Job().Start(item, 1, 10, 0, minor), code) << minor;
  Job job;
  EXPECT_EQ(job.Start(item, 0, 10), 10111);
  EXPECT_EQ(job.Start(item, 1, 0), 10111);
  // Without a job each call answers a code of its own, so the host can tell which call was made
  // too early.
  EXPECT_EQ(NM_StartPage(nullptr, kCodes), 10102);
  EXPECT_EQ(NM_EndPage(nullptr), 10103);
  EXPECT_EQ(NM_DrawData(nullptr, nullptr), 10104);
}

TEST(Engine, RefusesCallsOutOfOrder) {
  DotPage page = DotPage::Random(4, 6, 1, 1);
  int32_t number = 1;
  {
    Job core;
    ASSERT_EQ(core.Start(InterleavedModel({{0, 7, 0}}, 5, 2).Item(), 1, 6), 0);
    EXPECT_EQ(core.Draw(page), 10503);
    EXPECT_EQ(NM_EndPage(core.job.get()), 10502);
    // An int32 is smaller than the record of this kind. That does no harm here, because the
    // missing page is noticed before the record is written.
    EXPECT_EQ(core.Get(kNmSwitchingPosition, number), 10504);
    EXPECT_EQ(core.Get(99, number), 10105);
    EXPECT_EQ(core.Set(99, number), 10106);
    // Refusing the null codes also fails the job, which is why the same call with good codes is
    // then answered differently.
    EXPECT_EQ(NM_StartPage(core.job.get(), nullptr), 10114);
    EXPECT_EQ(NM_StartPage(core.job.get(), kCodes), 10501) << "a failed job starts no page";
  }
  Job simple;
  ASSERT_EQ(simple.Start({}, 1, 6, kNmSimpleTransform), 0);
  EXPECT_EQ(simple.Draw(page), 90502);
  // Unlike the core job, the simple transform accepts one end without a page, even after a refused
  // band. The second end is out of order.
  EXPECT_EQ(NM_EndPage(simple.job.get()), 0);
  EXPECT_EQ(NM_EndPage(simple.job.get()), 90505);
  Job unset;
  ASSERT_EQ(unset.Start({}, 1, 6, kNmSimpleTransform), 0);
  // kNmBitLength was not set. The second attempt answers 90504 instead of 90103, so the job
  // remembers that it failed and doesn't look at the dot size again.
  EXPECT_EQ(NM_StartPage(unset.job.get(), kCodes), 90103) << "no dot size";
  EXPECT_EQ(NM_StartPage(unset.job.get(), kCodes), 90504);
}

TEST(Engine, NamesTheInkCodesOfLayers) {
  Job job;
  ASSERT_EQ(job.Start({}, 1, 6, kNmSimpleTransform), 0);
  uint8_t out[4] = {};
  const uint8_t five = 5, six = 6, large = 32;
  // Two layers of one base ink make two codes, so in_layers_ink_num has to be 2 × 1 = 2.
  NmLayersInkCode layers{2, 1, &five, 2, out};
  EXPECT_EQ(job.Get(kNmLayersInkCode, layers), 0);
  EXPECT_EQ(out[0], 5);
  EXPECT_EQ(out[1], 0x85);
  // Each record breaks one rule. Five layers come with five output codes, so that the number of
  // layers is what fails and not the product. Ink 6 breaks no rule of the record but isn't in the
  // resource's item, hence a code from another module.
  for (const auto& [record, code] : {std::pair{NmLayersInkCode{5, 1, &five, 5, out}, 90111},
                                     {NmLayersInkCode{2, 1, &five, 3, out}, 90112},
                                     {NmLayersInkCode{1, 1, nullptr, 1, out}, 90113},
                                     {NmLayersInkCode{1, 1, &large, 1, out}, 90114},
                                     {NmLayersInkCode{1, 1, &six, 1, out}, 100101}}) {
    // The elements of an initializer list are const, while Get() needs a record that can be
    // written.
    NmLayersInkCode copy = record;
    EXPECT_EQ(job.Get(kNmLayersInkCode, copy), code);
  }
}

// Both jobs answer alike; the simple transform needs the head's resource for it.
TEST(Engine, AnswersQuestionsAboutAPage) {
  NmCoreModel model = SharedLinesModel({{0, 7, 0}});
  // With -1 the questions about a start position are answered; with 0 they would be refused with
  // 61, as the end of this test shows.
  model.modes[0].query_word = -1;
  model.minimum_length = 30;
  for (const int32_t instruction : {0, kNmSimpleTransform | kNmWithResource}) {
    SCOPED_TRACE(instruction);
    Job job;
    ASSERT_EQ(job.Start(model.Item(), 1, 100, instruction), 0);
    NmStartPosition start{};
    EXPECT_EQ(job.Get(kNmZeroStartJob, start), 0);
    EXPECT_EQ(start.upper, 1);
    EXPECT_EQ(start.lower, 1);
    EXPECT_EQ(start.auto_lower, 0);
    NmUseHead heads{};
    EXPECT_EQ(job.Get(kNmUseHead, heads), 0);
    EXPECT_EQ(heads.num, 1);
    // The simple transform starts no page before it knows its dot size. The core job has no such
    // setting and would answer 10106.
    if (instruction) {
      const int32_t bits = 1;
      ASSERT_EQ(job.Set(kNmBitLength, bits), 0);
    }
    // The simple transform knows the head's rows by their colour codes.
    ASSERT_EQ(NM_StartPage(job.job.get(), kCodes), 0);
    int32_t minimum = 0;
    EXPECT_EQ(job.Get(kNmMinimumLength, minimum), 0);
    EXPECT_EQ(minimum, 30);
    NmSwitchingPosition switching{};
    EXPECT_EQ(job.Get(kNmSwitchingPosition, switching), 0);
    EXPECT_EQ(switching.num, 2);
    EXPECT_EQ(switching.p_switching_position[1], INT32_MAX);
    EXPECT_EQ(job.Get(kNmZeroStartPage, start), 0);
    EXPECT_EQ(start.correct_lower_position, INT32_MAX);
    // 20 lines are fewer than the minimum of 30. The refusal must not harm the page, since 60
    // lines are accepted right after it.
    int32_t length = 20;
    EXPECT_EQ(job.Set(kNmPageLength, length), 10127);
    length = 60;
    EXPECT_EQ(job.Set(kNmPageLength, length), 0);
  }
  // A unit that prints pages twice has no start position, and a mode that starts anywhere needs none.
  model.flags = kNmUnitRescan;
  // With query word 0 both reasons apply, and 61 is expected because the mode is looked at before
  // the rescan flag. With -1 only the flag is left, which gives 62.
  for (const auto& [query_word, code] : {std::pair{0, 61}, {-1, 62}}) {
    model.modes[0].query_word = query_word;
    Job job;
    NmStartPosition start{};
    ASSERT_EQ(job.Start(model.Item(), 1, 100), 0);
    EXPECT_EQ(job.Get(kNmZeroStartJob, start), code);
    ASSERT_EQ(NM_StartPage(job.job.get(), kCodes), 0);
    EXPECT_EQ(job.Get(kNmZeroStartPage, start), code);
  }
}

TEST(Engine, PrintsWithinTheHostsMargins) {
  NmCoreModel model = InterleavedModel(kTwoInks, 5, 2);
  DotPage page = DotPage::Random(4, 50, 2, 3);
  Job job;
  ASSERT_EQ(job.Start(model.Item(), 2, 50), 0);
  // 30 and 25 are more than the 50 lines of the page and leave -5. The refused margins change
  // nothing, and the next pair is accepted.
  EXPECT_EQ(job.Set(kNmMargins, NmMargins{30, 25}), 10106);
  ASSERT_EQ(job.Set(kNmMargins, NmMargins{10, 5}), 0);
  ASSERT_EQ(NM_StartPage(job.job.get(), kCodes), 0);
  // The band still has all 50 lines. It is up to the job to leave out the 10 at the top and the 5
  // at the bottom.
  ASSERT_EQ(job.Draw(page), 0);
  ASSERT_EQ(NM_EndPage(job.job.get()), 0);
  DotPage window(4, 35, 2);
  for (int ink = 0; ink < 2; ++ink) std::copy_n(page.Row(ink, 10), 35 * 4, window.Row(ink, 0));
  ExpectPrinted(window, job.commands, model.Head(), {0x4B, 0x43});
}

TEST(Engine, EndsAShortPageEarly) {
  NmCoreModel model = InterleavedModel(kTwoInks, 5, 2);
  model.minimum_length = 100;
  DotPage page = DotPage::Random(4, 40, 2, 3);
  Job job;
  // The job is announced with 100000 lines but gets 40, fewer even than the minimum length of 100.
  // Ending the page must still bring out all lines that came, without waiting for the rest.
  ASSERT_EQ(job.Start(model.Item(), 2, 100000), 0);
  ASSERT_EQ(NM_StartPage(job.job.get(), kCodes), 0);
  ASSERT_EQ(job.Draw(page), 0);
  ASSERT_EQ(NM_EndPage(job.job.get()), 0);
  ExpectPrinted(page, job.commands, model.Head(), {0x4B, 0x43});
}

// The host gets the same rows as a printer would, in its buffers, and a record for each paper move.
TEST(Engine, FillsTheHostsBuffersInsteadOfSendingCommands) {
  // Each ink has one buffer of 5 rows of 32 bytes, 160 bytes in all. That can't hold the page's 23
  // lines at once, so the callback has to take the dots out while it runs, before a later pass
  // fills the buffer again.
  constexpr int kStride = 32, kNozzles = 5, kLines = 23;
  DotPage page = DotPage::Random(4, kLines, 2, 3), printed(4, kLines, 2);
  std::vector<uint8_t> cells[2] = {std::vector<uint8_t>(kNozzles * kStride),
                                   std::vector<uint8_t>(kNozzles * kStride)};
  // The page line below nozzle 0. With the nozzles 2 lines apart they begin on lines -4, -2, 0, 2
  // and 4, the first two of them above the page.
  int64_t position = -4;
  int32_t dots = 0, last_bands = 0;
  Job job;
  job.on_record = [&](const uint8_t* data) {
    NmHostRecord record;
    // Copied out, since a byte pointer doesn't promise the alignment of a record.
    std::memcpy(&record, data, sizeof(record));
    // Moves are relative, so they are added up. A pass record is placed by the moves that came
    // before it, which makes the order of the records matter.
    if (record.kind == kNmMoveRecord) position += *static_cast<const int32_t*>(record.data);
    if (record.kind == kNmBandRecord) last_bands += *static_cast<const uint8_t*>(record.data);
    if (record.kind != kNmPassRecord) return;
    const auto& pass = *static_cast<const NmPassInfo*>(record.data);
    const int ink = pass.plane_code;
    EXPECT_EQ(pass.colour, kTwoInks[ink].colour);
    dots += pass.large_dots;
    for (int nozzle = 0; nozzle < kNozzles; ++nozzle) {
      const int64_t line = position + 2 * nozzle - kTwoInks[ink].nozzle_offset;
      const uint8_t* row = cells[ink].data() + nozzle * kStride;
      // A row in the buffer begins at pass.position, counted in dots, so the page byte to start
      // with is position / 8. Lines above or below the page are skipped, and so are bytes past the
      // page's 4.
      for (int i = pass.position / 8; line >= 0 && line < kLines && i < 4; ++i)
        printed.Row(ink, int(line))[i] |= *row++;
    }
  };
  ASSERT_EQ(job.Start(InterleavedModel(kTwoInks, kNozzles, 2).Item(), 2, kLines, kNmRecords), 0);
  uint8_t* const buffers[2] = {cells[0].data(), cells[1].data()};
  // One byte less than the 5 × 32 that the rows need. The job must refuse the slot but take the
  // corrected one afterwards.
  NmHostBuffers host{buffers, 0, kNozzles * kStride - 1, 0, 1, kStride};
  EXPECT_EQ(job.Set(kNmBindBuffers, host), 40109) << "a slot that is too small";
  ++host.slot_size;
  ASSERT_EQ(job.Set(kNmBindBuffers, host), 0);
  ASSERT_EQ(NM_StartPage(job.job.get(), kCodes), 0);
  ASSERT_EQ(job.Draw(page), 0);
  ASSERT_EQ(NM_EndPage(job.job.get()), 0);
  EXPECT_EQ(printed.dots, page.dots);
  // With one bit per dot, the dots reported over all passes must equal the bits set in the page.
  // This would also catch a dot counted twice, which the OR in the callback hides.
  int32_t expected = 0;
  for (const uint8_t byte : page.dots) expected += std::popcount(byte);
  EXPECT_EQ(dots, expected);
  EXPECT_EQ(last_bands, 1);
}

TEST(Engine, AppliesOnlyTheSettingsOfItsVersion) {
  const int16_t factors[] = {3, 4};
  const NmInkShifts shifts{1, 1, factors, factors + 1};
  // Each status starts as 0, so a 10131 found afterwards was written by the job. Settings that are
  // not applied, and even one without a value, don't stop the job from starting.
  NM_EXPARAM params[] = {{611, &shifts, 0}, {611, nullptr, 0}, {613, factors, 0}, {500, factors, 0}};
  const auto item = InterleavedModel({{0, 7, 0}}, 5, 2).Item();
  Job job;
  ASSERT_EQ(job.Start(item, 1, 10, 0, 6, 0, params), 0);
  EXPECT_EQ(params[0].status, 0);
  EXPECT_EQ(params[1].status, 10132);
  EXPECT_EQ(params[2].status, 10131);
  EXPECT_EQ(params[3].status, 10131);
}

// Someone else's tools read these lines.
TEST(Engine, TracesTheAnswersThatItGives) {
  const TempFolder folder;
  QxhrLogger log{};
  std::strcpy(log.file_prefix, folder.path().c_str());
  log.flags = kLogModuleApi;
  CNmApiLog trace;
  trace.Open(&log);
  const int32_t number = 5, positions[] = {6, 7};
  const uint8_t heads[] = {1, 0};
  // All six values differ, so two fields written in the wrong order would show.
  const NmStartPosition start{1, 2, 3, 4, 5, 6};
  const NmSwitchingPosition switching{2, positions};
  const NmUseHead use{2, heads};
  const std::pair<int, const void*> values[] = {{kNmZeroStartJob, &start},
                                                {kNmZeroStartPage, &start},
                                                {kNmMinimumLength, &number},
                                                {kNmSwitchingPosition, &switching},
                                                {kNmUseHead, &use}};
  for (const auto& [kind, record] : values) {
    trace.EnterGetValue(kind, record);
    trace.Leave(0);
  }
  for (const int kind : {0, 6}) {
    trace.EnterSetValue(kind, &number);
    trace.Leave(0);
  }
  // Without a logger the trace is off: the Enter() below must leave nothing in the file that is
  // read at the end.
  trace.Open(nullptr);
  trace.Enter("nothing");

  const std::string end = "\t return_code = 0\n\n",
                    get = "[NM_GetValue]\n\t kind = ", set = "[NM_SetValue]\n\t kind = ";
  const std::string record =
      "\t CorrectLowerPosition = 1\n\t StartRaster = 2\n\t PositioningGap = 3\n\t Upper = 4\n\t Lower = 5\n"
      "\t AutoLower = 6\n";
  // The comparison covers every blank, including the one after the last number of a list and the
  // double one before some equals signs.
  EXPECT_EQ(folder.Read("API_NM1.log"),
            get + "ZERO_STARTJOB\n" + record + end + get + "ZERO_STARTPAGE\n" + record + end + get +
                "MINIMUM_LENGTH\n\t Minimum Length = 5\n" + end + get +
                "SWITCHING_POSITION\n\t num = 2\n\t p_switching_position = 6 7 \n" + end + get +
                "USE_HEAD\n\t num = 2\n\t p_enable = 01 00 \n" + end + set +
                "UNITRASTER\n\t Unit Raster  = 5\n" + end + set + "MINIMUM_LENGTH\n\t Length  = 5\n" + end);
}

// --- Heads that not every printer has ---

std::vector<uint8_t> Words(std::initializer_list<int> values) {
  // Writes 16-bit words with the low byte first: 720 becomes D0 02.
  std::vector<uint8_t> bytes;
  for (const int value : values) bytes.insert(bytes.end(), {uint8_t(value), uint8_t(value >> 8)});
  return bytes;
}

// Uses EXPECT throughout, because ASSERT can't leave a function that returns a value. If the start
// fails the job is null, and the calls after it answer error codes instead of crashing.
std::vector<uint8_t> PrintOn(const NmCoreModel& model, DotPage& page) {
  Job job;
  EXPECT_EQ(job.Start(model.Item(), page.inks, page.lines), 0);
  EXPECT_EQ(NM_StartPage(job.job.get(), kCodes), 0);
  EXPECT_EQ(job.Draw(page), 0);
  EXPECT_EQ(NM_EndPage(job.job.get()), 0);
  return job.commands;
}

TEST(Heads, ShareANozzleRowBetweenInks) {
  // Ten nozzles: ink 0 prints with the first five, ink 1 with the others.
  NmCoreModel model = InterleavedModel({{0, 7, 0}, {1, 8, 0}}, 5, 2);
  model.group_nozzles = {10};
  // Ten nozzles 2 lines apart reach over 9 × 2 + 1 = 19 lines.
  model.head_span = 19;
  // The second ink's first nozzle is number 5, which is 10 lines below nozzle 0. To bring it to
  // line -4, where a head of five nozzles begins, the head has to begin at -14.
  model.modes[0].top_offset = 14;
  model.top_offset = -14;
  DotPage page(4, 40, 2), both(4, 40, 1);
  const DotPage random = DotPage::Random(4, 40, 2, 9);
  // The first 160 bytes, 40 lines of 4 bytes, belong to ink 0. It keeps the left half of each byte
  // and ink 1 the right half, so the inks never share a dot and a dot taken from the wrong ink
  // shows up.
  for (size_t i = 0; i < page.dots.size(); ++i) page.dots[i] = random.dots[i] & (i < 160 ? 0xF0 : 0x0F);
  // On paper both inks come from one row, so the expected page is their union: B0 and 0C make BC.
  for (size_t i = 0; i < both.dots.size(); ++i) both.dots[i] = page.dots[i] | page.dots[i + 160];

  NmCoreModel positions = model;
  positions.flags = 1 << 6;
  positions.blocks = {Words({2, 2}), {7, 7}, {7, 8}, Words({0, 5})};
  // One colour is expected although the inks have the codes 7 and 8, because the row they share
  // prints as 7.
  ExpectPrinted(both, PrintOn(positions, page), positions.Head(), {7});
  // Ink steps that name rows for the inks, too, don't count then.
  positions.flags |= 1 << 16;
  for (const auto& block : {Words({1}), Words({0, 0}), Words({0, 0}), {0, 1}, {7, 8}})
    positions.blocks.push_back(block);
  ExpectPrinted(both, PrintOn(positions, page), positions.Head(), {7});

  // The same by ink steps: one row, two steps, an ink for each.
  NmCoreModel steps = model;
  steps.inks = {{0, 7, 0}, {1, 8, 0}};
  steps.modes[0].rules[0].nozzles = {{0, 10}};
  steps.flags = 1 << 16;
  steps.blocks = {Words({2}), Words({0, 5, 0, 5}), Words({0, 1, 0, 1}), {0, 1}, {9, 9, 7, 8}};
  ExpectPrinted(both, PrintOn(steps, page), steps.Head(), {7});
}

TEST(Heads, SplitARowIntoSubRows) {
  // Two sub-rows of three nozzles, each with a colour code of its own.
  NmCoreModel model = InterleavedModel({{0, 7, 0}}, 6, 1);
  // The model's six nozzles, one line apart, become two sub-rows of three.
  model.group_nozzles = {3};
  model.flags = 1 << 9;
  model.blocks = {{0}, Words({2}), {0x21, 0x22}};
  PrintHead head = model.Head();
  head.pitch = 2;
  head.rows = {{0x21, {7, 0}}, {0x22, {7, 1}}};
  DotPage page = DotPage::Random(4, 31, 1, 4);
  ExpectPrinted(page, PrintOn(model, page), head, {7});
}

// Settings that no version of the interface lets a host use yet: a job of a later version takes them.
std::vector<uint8_t> PrintWith(NM_EXPARAM setting, const NmCoreModel& model, DotPage& page) {
  Job job;
  job.job = std::make_unique<NmCoreJob>(NmJobSetup{0,
                                                   0,
                                                   UINT32_MAX,
                                                   page.bytes,
                                                   page.lines,
                                                   page.inks,
                                                   0,
                                                   {},
                                                   0,
                                                   {&setting, 1},
                                                   job.Environment(model.Item())});
  EXPECT_EQ(setting.status, 0);
  EXPECT_EQ(NM_StartPage(job.job.get(), kCodes), 0);
  EXPECT_EQ(job.Draw(page), 0);
  EXPECT_EQ(NM_EndPage(job.job.get()), 0);
  return job.commands;
}

TEST(Heads, MoveTheirRowsByASetting) {
  NmCoreModel model = InterleavedModel(kTwoInks, 5, 2);
  DotPage page = DotPage::Random(4, 40, 2, 9);
  const uint8_t code = 0x43;
  // At 720 lines per inch, 1/100 inch is 7.2 lines, of which 7 whole ones are expected.
  const int32_t distance = 1, unit = 100;  // 7.2 lines
  const NmRowShifts shifts{1, &code, &distance, &unit};
  const auto commands = PrintWith({kNmRowShifts, &shifts, 0}, model, page);
  // Changed after printing, so the engine worked with the old offset of 3 and only the expectation
  // has 3 + 7 = 10. The ink with code 0x4B isn't named in the setting and stays where it was.
  model.inks[1].nozzle_offset += 7;
  ExpectPrinted(page, commands, model.Head(), {0x4B, 0x43});
}

TEST(Heads, LeaveOutNozzlesByASetting) {
  // Each line has two of the ten nozzles; the filter leaves those of the first step.
  NmCoreModel model = InterleavedModel({{0, 7, 0}}, 5, 2);
  // Ten nozzles with the paper feed of five pass over each line twice. With half of them left out,
  // the rest must still print the complete page.
  model.group_nozzles = {10};
  model.head_span = 19;
  model.modes[0].rules[0].nozzles = {{0, 10}};
  model.row_kinds = {2};
  model.flags = 1 << 16 | 1 << 18;
  model.blocks = {Words({2, 0, 5, 0, 0}), {0, 0}, Words({1, 1, 0})};
  DotPage page = DotPage::Random(4, 40, 1, 9);
  const int16_t list = 1;
  ExpectPrinted(page, PrintWith({kNmStepFilter, &list, 0}, model, page), model.Head(), {7});
}

TEST(Heads, CountPaperMovesInTheirOwnUnits) {
  NmCoreModel model = InterleavedModel({{0, 7, 0}}, 5, 2);
  DotPage page = DotPage::Random(4, 31, 1, 4);
  // Captures the model by reference, so the second call prints with the flags and blocks set in
  // between.
  const auto moves = [&] {
    std::vector<int32_t> lines;
    const std::vector<uint8_t> commands = PrintOn(model, page);
    const ByteReader r(commands);
    // The command has 3 bytes of name, 2 of length and 4 of distance, so the distance begins at i
    // + 5 and nine bytes must be left.
    for (size_t i = 0; i + 9 <= commands.size(); ++i)
      if (commands[i] == 0x1B && commands[i + 1] == '(' && commands[i + 2] == 'v')
        lines.push_back(r.I32(i + 5));
    return lines;
  };
  std::vector<int32_t> expected = moves();
  // Two empty lists would compare equal and prove nothing.
  ASSERT_FALSE(expected.empty());
  for (int32_t& lines : expected) lines *= 3;
  model.flags = 1 << 8;
  // 3 × 720 = 2160 units per inch against 720 lines per inch make each move three times as large:
  // 5 lines become 15.
  model.blocks = {Words({3 * 720, 2, 0, 0})};
  EXPECT_EQ(moves(), expected);
}

TEST(Heads, TellWhereTheirPageBegins) {
  NmCoreModel model = InterleavedModel({{0, 7, 0}}, 5, 2);
  model.flags = 1 << 2;
  DotPage page(4, 30, 1);
  page.Row(0, 20)[0] = 1;
  const std::vector<uint8_t> commands = PrintOn(model, page);
  // The scan that waits for its lines when the first dots come begins 20 lines below where the head stands.
  const std::vector<uint8_t> start = {0x1B, '(', 'v', 4, 0, 20, 0, 0, 0, 0x1B, '(', 'd', 1, 0, 0, 0x1B, 'i'};
  EXPECT_NE(std::search(commands.begin(), commands.end(), start.begin(), start.end()), commands.end());
}

TEST(Heads, ShiftTheirScansInTurn) {
  // Every other scan begins 8 dots further right, and the printer takes that back.
  NmCoreModel model = InterleavedModel({{0, 7, 0}}, 8, 1);
  model.flags = 1 << 13;
  model.blocks = {Words({720, 2, 1, 1, 0, 8})};
  DotPage page(4, 16, 1);
  // 0x81 sets the first and the last dot of each byte, so in an unshifted scan column 0 has a dot.
  std::fill(page.dots.begin(), page.dots.end(), 0x81);
  PrintedPage paper(model.Head());
  paper.Print(PrintOn(model, page));
  EXPECT_EQ(paper.Dot(7, 0, 7), 1);
  EXPECT_EQ(paper.Dot(7, 0, 8), 0);
  EXPECT_EQ(paper.Dot(7, 8, 8), 1);
}

}  // namespace
}  // namespace qxhr
