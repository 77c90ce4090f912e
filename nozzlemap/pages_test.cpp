// Whatever goes in comes out: every page, printed through the module and read back from its commands, shows
// the dot rows that went in, each dot once. Which pass prints which dot, checksums of the commands tell.
#include "common/crc32.h"
#include "nozzlemap/nozzle_map_host.h"

namespace qxhr {
namespace {

const std::vector<NmInkModel> kInks = {{0, 0x4B, 0}, {1, 0x43, 0}, {2, 0x4D, 0}, {3, 0x59, 0}};
const std::vector<uint8_t> kCodes = {0, 1, 2, 3}, kColours = {0x4B, 0x43, 0x4D, 0x59};

TEST(Pages, SimpleTransformPrintsEveryDot) {
  for (const int compression : {0, 3, -2}) {
    for (const int bits : {1, 2}) {
      NozzleMapHost host({{kSimpleTransformItem, SimpleTransformItem(16, compression, kInks)}}, false);
      // The item is built for 16, so these lengths fall one short of it, on it and one past it,
      // and the bands of 7 lines straddle its multiples.
      for (const int lines : {1, 15, 16, 17, 100}) {
        SCOPED_TRACE(testing::Message()
                     << "compression " << compression << ", " << bits << " bits, " << lines);
        DotPage page = DotPage::Random(33, lines, 4, lines);
        host.commands.clear();
        host.Print(page, kCodes, 7, bits);
        ExpectPrinted(page, host.commands, {}, kColours, bits);
      }
    }
  }
}

struct Case {
  std::string name;
  NmCoreModel model;
  int shortest;
  uint32_t checksum = 0;  // of the commands
};

// Prints pages of many lengths, cut in different ways. Answers the checksum of all commands, which goes on
// from `checksum`.
uint32_t PrintAll(const Case& c, uint32_t checksum = 0) {
  NozzleMapHost host({{256, c.model.Item()}}, true);
  std::vector<uint8_t> codes, colours;
  for (const NmInkModel& ink : c.model.inks) {
    codes.push_back(ink.code);
    colours.push_back(ink.colour);
  }
  // Ten lengths in a row let the page end at each phase of the short feeds; 60 and 201 add longer
  // runs of the body. Multiples of 3 go in bands of 7 lines, the others as one band, since none
  // reaches 1000 lines.
  for (const int extra : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 60, 201}) {
    SCOPED_TRACE(testing::Message() << c.name << ", " << c.shortest + extra << " lines");
    // `extra` is also the seed, so two models with equally many inks and the same shortest length
    // print the same pages, and their checksums can be compared.
    DotPage page = DotPage::Random(22, c.shortest + extra, int(codes.size()), extra);
    host.commands.clear();
    host.Print(page, codes, extra % 3 ? 1000 : 7, c.model.bits);
    ExpectPrinted(page, host.commands, c.model.Head(), colours, c.model.bits);
    // The failure flag belongs to the whole test, so after one broken page the later cases also
    // stop at their first length and miss their checksums. The first message is the one to follow.
    if (testing::Test::HasFatalFailure()) break;
    checksum = checksum * 31 + Crc32(host.commands);
  }
  return checksum;
}

TEST(Pages, CoreJobPrintsEveryDot) {
  const std::vector<NmInkModel> apart = {{0, 0x4B, 0}, {1, 0x43, 3}, {2, 0x4D, 1}, {3, 0x59, 2}};
  // The largest distance, 500, exceeds the 202 lines of the longest page here (1 + 201).
  const std::vector<NmInkModel> far_apart = {{0, 0x4B, 40}, {1, 0x43, 0}, {2, 0x4D, 81}, {3, 0x59, 500}};
  NmCoreModel compressed = InterleavedModel(kInks, 5, 2);
  compressed.compression = 3;
  NmCoreModel headed = InterleavedModel(kInks, 5, 2);
  headed.compression = -2;
  headed.command_flags = 4;
  NmCoreModel bottom_start = InterleavedModel(kInks, 5, 2);  // which the shortest pages don't have
  // Must change no command here: its checksum below is that of the plain interleaved case.
  bottom_start.flags = 1 << 1;
  NmCoreModel counted_back = InterleavedModel(far_apart, 16, 5);
  counted_back.modes[0].rules[0].end = -1;  // the last line, as 0 is
  // "end counted back" must send exactly what "rows far apart" sends, so the two carry one
  // checksum.
  for (const Case& c : {Case{"single pass", InterleavedModel(kInks, 8, 1), 1, 0x650F469A},
                        {"interleaved", InterleavedModel(kInks, 5, 2), 1, 0x949A530A},
                        {"more passes", InterleavedModel(kInks, 16, 5, 2), 1, 0xB4485EF5},
                        {"rows apart", InterleavedModel(apart, 5, 2), 1, 0x0A10D843},
                        {"rows far apart", InterleavedModel(far_apart, 16, 5), 1, 0x1C962174},
                        {"end counted back", counted_back, 1, 0x1C962174},
                        {"compressed", compressed, 1, 0x19DA846E},
                        {"headed blocks", headed, 1, 0xEFEBF435},
                        {"bottom start", bottom_start, 1, 0x949A530A},
                        {"shared lines", SharedLinesModel(kInks), 1, 0xC74CD6DE},
                        {"segments", TwoSegmentModel(kInks[0]), 1, 0x74AD20CB},
                        {"slices", SlicedModel(kInks), 1, 0x0BD0F9FC}})
    EXPECT_EQ(PrintAll(c), c.checksum) << c.name;
}

NmRuleModel Rule(int code, int start, int end, std::vector<int> feeds, std::array<int, 2> nozzles,
                 bool masked = false) {
  NmRuleModel rule{code, start, end, feeds, {}, {1}, {1}, {}, {}};
  rule.nozzles.assign(feeds.size(), nozzles);
  if (masked) rule.mask_ids.assign(feeds.size(), 0);
  return rule;
}

// Older resources store the same head in other widths.
TEST(Pages, EveryFormatVersionPrintsAlike) {
  NmCoreModel model = SharedLinesModel({{0, 0x4B, 0}});
  DotPage page = DotPage::Random(22, 60, 1, 1);
  std::vector<uint8_t> newest;
  // Starts with the newest version, whose commands become the measure for the ten older ones; the
  // paper itself is checked once, after the loop.
  for (model.minor = 10; model.minor >= 0; --model.minor) {
    NozzleMapHost host({{256, model.Item()}}, true);
    host.Print(page, {0}, 60);
    if (newest.empty()) newest = host.commands;
    EXPECT_EQ(host.commands, newest) << "version 1." << model.minor;
  }
  ExpectPrinted(page, newest, model.Head(), {0x4B});
}

// Every stage of a page, and the flags that change how the feeds meet its end.
TEST(Pages, EveryStagePrintsItsLines) {
  const std::vector<NmInkModel> inks = {{0, 0x4B, 0}, {1, 0x43, 7}};
  const std::array<int, 2> all = {0, 5};
  NmCoreModel plain = InterleavedModel(inks, 5, 2);
  plain.modes[0].bottom = {{5, 0, 0, 0, 0}};
  const auto with = [&](uint32_t flags, std::vector<NmRuleModel> rules) {
    NmCoreModel model = plain;
    model.modes[0].flags = flags;
    model.modes[0].rules = std::move(rules);
    return model;
  };
  // The ranges meet without a gap: on 60 lines the body ends at 49 and the lead-out starts at 50.
  // An end of 0 is the last line.
  const NmRuleModel body = Rule(1, 0, -11, {5}, all), lead_out = Rule(2, -10, 0, {5}, all),
                    sub_rule = Rule(5, 0, 0, {5}, all);

  NmCoreModel exit = with(0, {body, Rule(6, -10, 0, {5}, all)});
  exit.modes[0].exit = {{5, 0, 0}};
  NmCoreModel tail = with(0, {Rule(1, 0, -21, {5}, all), Rule(10, -20, -11, {5}, all), lead_out, sub_rule});
  tail.modes[0].tail = {{5, 0, 0, 0}};
  // The tail's table is higher than the lead-out's, which repeats within it.
  NmCoreModel long_tail = tail;
  long_tail.modes[0].flags = 0x20;
  long_tail.modes[0].rules[1] = Rule(10, -20, -11, std::vector<int>(8, 5), all);
  // Together with the row taken over from `tail` this makes eight, one for each of the rule's
  // eight feeds, numbered 0 to 7 in the last field.
  for (int step = 1; step < 8; ++step) long_tail.modes[0].tail.push_back({5, 0, 0, step});
  // The lead-out takes over the body's feeds of 3 and 7 lines from wherever the page ends.
  NmCoreModel uneven =
      with(0x40, {Rule(1, 0, -10, {3, 7}, all), Rule(2, -10, 0, {5, 5}, all), Rule(5, 0, 0, {3, 7}, all)});
  // Feeds of 3 and 7 make 10 lines in two steps, as much as two of 5, so five nozzles still fill
  // the page. The bottom table has one row for each of the two feeds.
  uneven.modes[0].feed_base = 5;
  uneven.modes[0].bottom = {{3, 0, 3, 0, 0}, {7, 0, 7, 0, 0}};
  // The lines after a scan's last one are those of a scan further up.
  NmCoreModel steps = InterleavedModel(inks, 4, 1);
  steps.top_offset = -9;
  steps.modes[0].top_offset = 9;
  steps.modes[0].bottom = {{3, 0, 0, 0, 0}};
  steps.modes[0].rules = {Rule(1, 0, -3, {1, 2}, {2, 4}), Rule(2, -2, 0, {2}, {0, 4}),
                          Rule(5, 0, 0, {1, 2}, {2, 4})};
  // The body's two steps feed 1 + 2 = 3 lines and print with two nozzles and then one, 3 in all,
  // so the nozzles keep up with the paper. Places 0 and 2 hold codes 1 and 5, which must agree;
  // the lead-out keeps its full range.
  for (const int rule : {0, 2}) steps.modes[0].rules[rule].nozzles[1] = {0, 1};
  // The head stays on the page; the nozzles that print move along it instead.
  NmCoreModel folded = with(0x100, {Rule(0, 4, 9, {1, 5}, all), Rule(1, 10, -11, {5}, all), lead_out});
  folded.top_offset = 0;
  for (const Case& c : {Case{"exit", exit, 12, 0x1682D37B},
                        {"tail", tail, 22, 0x50EDC080},
                        {"long tail", long_tail, 60, 0xB7DE6BF3},
                        {"uneven feeds", uneven, 22, 0xDA8957BC},
                        {"nozzles by step", steps, 1, 0x8EA2CABA},
                        {"folded", folded, 28, 0x3D173A5A}})
    EXPECT_EQ(PrintAll(c), c.checksum) << c.name;
}

// Two scans share every line through a mask: together they print it once, whatever the mask.
TEST(Pages, MasksShareLinesWithoutALostDot) {
  struct Family {
    std::string name;
    uint32_t checksum;
    NmMaskModel mask;
    int bits = 1;
  };
  const std::array<int, 3> levels = {0, 1, 3};
  for (const Family& f : {Family{"word", 0x57D0B2CF, {0x20, {0x5A}}},
                          {"word by turns", 0xC5DB390B, {0x10, {0x33}}},
                          {"rotating", 0xC0F17C2D, {0x1, {0, 1, 2, 1, 0}}},
                          {"rotating, two bits", 0x77B16CEC, {0x2, {2, 1, 0, 1, 2}}, 2},
                          {"rotating by level", 0x8F94F270, {0x4001, {}, 5, 0, 0, 0, levels}},
                          {"rotating with phases", 0x0EB3710A, {0x8001, {0, 1, 2, 1, 0}}},
                          {"spread", 0x41E6E9F5, {0x4, {}, 5}},
                          {"spread, two bits", 0x0C3A9ACA, {0x8, {}, 5}, 2},
                          {"thresholds", 0xF597AC15, {0x40, {90, 10, 250, 128, 30}, -1, 12, 0, 1}},
                          {"stored", 0x34DAEE20, {0x200, {}, 5, 6, 0}},
                          {"stored, two bits", 0x6F8F7942, {0x200, {}, 5, 6, 0}, 2}}) {
    // Ten nozzles fed by 5 pass each line twice: a scan at line p reaches p + 5 to p + 9 with
    // nozzles 5 to 9, and the scan at p + 5 reaches them again with 0 to 4. Codes 3 and 4 mask
    // those halves, so their patterns must complement each other.
    NmCoreModel windows = InterleavedModel({{0, 0x4B, 0}, {1, 0x43, 2}}, 10, 1, f.bits);
    windows.modes[0].flags = 0x200;
    windows.modes[0].top_offset = 5;
    windows.top_offset = -5;
    windows.modes[0].rules = {Rule(1, 0, 0, {5}, {0, 10}), Rule(3, 0, 0, {5}, {0, 5}, true),
                              Rule(4, 0, 0, {5}, {5, 10}, true)};
    NmCoreModel shared = SharedLinesModel({{0, 0x4B, 0}, {1, 0x43, 11}});
    shared.bits = f.bits;
    // Both models get all the tables, whichever the family's mask reads, so that families differ
    // in their masks and bits and not in the data behind them.
    for (NmCoreModel* model : {&windows, &shared}) {
      model->masks = {f.mask};
      model->base_patterns = {0xF0F03CC3, 0x0F0FC003, 0xCCCCCCCC, 0x33333333, 0xFF00FF00, 0x030F3F0C};
      model->spread_63 = model->spread_31 = {0xCC33C33C, 0x3C0F0FF0};
      model->phase_offsets = {0, 5};
      model->phase_table = {3, 9};
      model->thresholds = {{3, 2, {10, 200, 100, 50, 150, 240}}};
      NmMatrixModel stored{2, 10, {}};
      // The second ten bytes are the complement of the first ten, so each dot is set in exactly
      // one of the two halves: byte 0 is 0x0B and byte 10 is 0xF4. The first ten must be there
      // before the others read them back.
      for (int i = 0; i < 20; ++i)
        stored.bytes.push_back(uint8_t(i < 10 ? 37 * i + 11 : ~stored.bytes[i - 10]));
      model->stored_masks = {stored};
    }
    // Changed in the copy that `shared` owns, after the loop, so `windows` keeps the rows of the
    // family.
    if (f.mask.flags == 0x200) shared.masks[0].rows = 2;  // longer ones are cut to fit each side
    // One number covers both models: the second run goes on from the first one's checksum, so a
    // change in the windows also shows up in the result for the shared lines.
    const uint32_t checksum = PrintAll({f.name + ", windows", windows, 6});
    EXPECT_EQ(PrintAll({f.name + ", shared lines", shared, 1}, checksum), f.checksum) << f.name;
  }
}

// The rules of every stage agree about the lines that two scans or two head segments share: who prints which
// side of the mask, and where the mask begins.
TEST(Pages, EveryRuleSharesItsLines) {
  // Ranges leave out their second number. `upper`, `middle` and `lower` split the seven nozzles
  // into 0 to 1, 2 to 4 and 5 to 6; `whole` is `upper` and `middle` together.
  const std::array<int, 2> all = {0, 7}, upper = {0, 2}, middle = {2, 5}, lower = {5, 7}, whole = {0, 5};
  const auto rule = [](int code, int start, int end, std::array<int, 2> nozzles, int feed = 5) {
    // Rules for a stage's own nozzles go unmasked; the others get mask 0. The remainder lets 200
    // to 202 count like 0 to 2, while 215 to 219 give 15 to 19 and stay masked.
    const bool own = code % 200 < 3 || code == 5 || code == 6 || code == 9 || code == 10;
    NmRuleModel made = Rule(code, start, end, {feed}, nozzles, !own);
    if (code == 6 || code == 7) made.table_b = {2};  // other scans than the body's
    return made;
  };
  const auto with = [](NmCoreModel model, int top, std::vector<NmRuleModel> rules) {
    model.modes[0].top_offset = top;
    model.top_offset = -top;
    model.modes[0].rules = std::move(rules);
    // Holds as long as all rules of a case feed alike, 5 or 9 lines: the first one then gives the
    // height for the three tables, which are filled whether or not the case has such a stage.
    const int height = model.modes[0].rules[0].feeds[0];
    model.modes[0].bottom = {{height, 0, 0, 0, 0}};
    model.modes[0].tail = {{height, 0, 0, 0}};
    model.modes[0].exit = {{height, 0, 0}};
    return model;
  };
  // A line of nozzle 0 or 1 is one of nozzle 5 or 6 two scans before.
  const NmCoreModel shared = SharedLinesModel({{0, 0x4B, 0}, {1, 0x43, 11}});
  NmCoreModel wider = shared;
  wider.group_nozzles = {8};
  // Nozzles 0 and 5 meet after two feeds of 5 lines, so nozzles are 2 lines apart and the eighth
  // adds 2 to the span.
  wider.head_span += 2;
  NmCoreModel windows = InterleavedModel({{0, 0x4B, 0}, {1, 0x43, 2}}, 10, 1);
  windows.modes[0].flags = 0x200;
  const NmCoreModel segments = TwoSegmentModel({0, 0x4B, 0});
  const std::array<int, 2> ten = {0, 10}, first_five = {0, 5}, last_five = {5, 10}, nine = {0, 9},
                           both = {3, 5};

  // Neighbouring stages must agree on where one stops. In "tail" on 60 lines the body runs from 10
  // to 29, the tail from 30 to 49 and the lead-out from 50 to 59. Codes 3 and 4, where a case has
  // them, repeat the range of code 1 for the nozzles that the body shares.
  std::vector<Case> cases = {
      {"sides of lead-in and lead-out",
       with(shared, 10,
            {rule(0, 0, 16, all), rule(1, 20, -11, middle), rule(2, -10, 0, whole), rule(3, 20, -11, upper),
             rule(4, 20, -11, lower), rule(5, 20, 0, whole), rule(20, 0, 16, upper), rule(21, 0, 16, lower),
             rule(22, -10, 0, upper), rule(23, -10, 0, lower)}),
       25, 0x4D06C368},
      {"entry",
       with(
           shared, 4,
           {rule(0, 0, 6, all), rule(9, 10, 16, {2, 7}), rule(11, 10, 16, upper), rule(1, 20, -11, middle),
            rule(2, -10, 0, whole), rule(3, 20, -11, upper), rule(4, 20, -11, lower), rule(5, 20, 0, whole)}),
       60, 0x19B01407},
      {"entry and a short body",
       with(SharedLinesModel({{0, 0x4B, 0}, {1, 0x43, 3}}), 4,
            {rule(0, 0, 6, all), rule(9, 10, 16, {2, 7}), rule(11, 10, 16, upper), rule(1, 20, 0, middle),
             rule(3, 20, 0, upper), rule(4, 20, 0, lower)}),
       16, 0xA028FAA0},
      {"exit",
       with(shared, 4,
            {rule(0, 0, 6, all), rule(1, 10, -11, middle), rule(3, 10, -11, upper), rule(4, 10, -11, lower),
             rule(6, -10, 0, whole), rule(7, -10, 0, upper)}),
       60, 0xFC2B724F},
      {"exit that shares one nozzle",
       with(shared, 4,
            {rule(0, 0, 6, {0, 6}), rule(1, 10, -11, {1, 5}), rule(3, 10, -11, {0, 1}),
             rule(4, 10, -11, {5, 6}), rule(6, -10, 0, whole), rule(7, -10, 0, {0, 1})}),
       60, 0x36F19A6D},
      {"tail",
       with(shared, 4,
            {rule(0, 0, 6, all), rule(1, 10, -31, middle), rule(2, -10, 0, whole), rule(10, -30, -11, all),
             rule(12, -30, -11, lower), rule(3, 10, -31, upper), rule(4, 10, -31, lower),
             rule(5, 10, 0, whole)}),
       60, 0x3BF7106E},
      {"more lines at the body's ends",
       with(wider, 4,
            {rule(0, 0, 6, {0, 8}), rule(1, 10, -11, middle), rule(2, -10, 0, whole), rule(3, 10, -11, upper),
             rule(4, 10, -11, lower), rule(5, 10, 0, whole), rule(13, 10, 16, {0, 3}),
             rule(14, 10, 16, {5, 8})}),
       60, 0x1EF1CF3A},
      {"windows",
       with(windows, 5,
            {rule(0, 0, 5, ten), rule(1, 10, -11, ten), rule(2, -10, 0, ten), rule(3, 10, -11, first_five),
             rule(4, 10, -11, last_five), rule(20, 0, 5, first_five), rule(21, 0, 5, last_five),
             rule(22, -10, 0, first_five), rule(23, -10, 0, last_five), rule(25, -10, 0, first_five),
             rule(26, -10, 0, last_five)}),
       60, 0x996872EB},
      {"segments, lead-in and lead-out",
       with(segments, 8,
            {rule(0, 0, 9, nine, 9), rule(215, 0, 9, both, 9), rule(1, 18, -19, nine, 9),
             rule(216, 18, -19, both, 9), rule(2, -18, 0, nine, 9), rule(217, -18, 0, both, 9),
             rule(5, 18, 0, nine, 9)}),
       60, 0xF93DDBC6},
      {"segments, entry and tail",
       with(segments, 8,
            {rule(9, 0, 9, nine, 9), rule(218, 0, 9, both, 9), rule(1, 18, -37, nine, 9),
             rule(216, 18, -37, both, 9), rule(10, -36, -19, nine, 9), rule(219, -36, -19, both, 9),
             rule(2, -18, 0, nine, 9), rule(217, -18, 0, both, 9), rule(5, 18, 0, nine, 9)}),
       60, 0x975A6F00}};
  for (Case& c : cases) {
    uint32_t checksum = 0;
    // Each case runs with two masks, the ones called "word by turns" and "rotating with phases"
    // above, and its checksum runs on over both.
    for (const NmMaskModel& mask : {NmMaskModel{0x10, {0x33}}, {0x8001, {0, 1, 2, 1, 0}}}) {
      c.model.masks = {mask};
      c.model.base_patterns = {0xF0F03CC3, 0x0F0FC003, 0xCCCCCCCC, 0x33333333, 0xFF00FF00, 0x030F3F0C};
      c.model.phase_offsets = {0, 5};
      checksum = PrintAll(c, checksum);
    }
    EXPECT_EQ(checksum, c.checksum) << c.name;
  }
}

// Scans are written before the module knows where the page ends: lines that they share with the rules at its
// end must not be lost when it ends later or earlier.
TEST(Pages, EndWhereTheHostEndsThem) {
  const NmCoreModel lead_out = SharedLinesModel({{0, 0x4B, 0}});
  NmCoreModel exit = lead_out;
  exit.modes[0].rules = {Rule(0, 0, 6, {5}, {0, 7}),          Rule(1, 10, -11, {5}, {2, 5}),
                         Rule(3, 10, -11, {5}, {0, 2}, true), Rule(4, 10, -11, {5}, {5, 7}, true),
                         Rule(6, -10, 0, {5}, {0, 5}),        Rule(7, -10, 0, {5}, {0, 2}, true)};
  // These are places in the list, not codes: they hold the rules with codes 6 and 7.
  for (const int rule : {4, 5}) exit.modes[0].rules[rule].table_b = {2};
  exit.modes[0].exit = {{5, 0, 0}};
  for (const bool roll : {true, false}) {
    for (NmCoreModel model : {lead_out, exit, InterleavedModel({{0, 0x4B, 0}}, 1, 1)}) {
      // Bits 0 and 3; bit 3 goes with the source kind that the roll pages set below.
      model.paper_sources = 1 | 1 << 3;
      NozzleMapHost host({{256, model.Item()}}, true);
      if (roll) host.Set(kParamPaperSourceKind, 3);
      for (int length = 60; length < 70; ++length) {
        SCOPED_TRACE(testing::Message() << (roll ? "roll, " : "sheet, ") << length << " lines");
        // A roll page goes on to 203 lines though it is announced as 60 to 69; a sheet stops 20
        // lines short, at 40 to 49. Five bytes are the 40 dots given to StartPage.
        DotPage page = DotPage::Random(5, roll ? 203 : length - 20, 1, length);
        host.commands.clear();
        ASSERT_EQ(host.StartPage(40, length, {0}), 0u);
        // Single lines keep the module from seeing how much follows when it writes a scan.
        for (int line = 0; line < page.lines; ++line) ASSERT_EQ(host.Band(page, line, 1), 0u);
        ASSERT_EQ(host.EndPage(), 0u);
        ExpectPrinted(page, host.commands, model.Head(), {0x4B});
      }
    }
  }
}

// A damaged resource can name nozzles above the head, also for lead-out scans that repeat lines.
TEST(Pages, LeaveOutNozzlesThatTheHeadHasNot) {
  NmCoreModel model = InterleavedModel({{0, 0x4B, 0}}, 5, 2);
  model.flags = 1 << 5;
  model.blocks = {{3}};
  model.modes[0].bottom = {{5, 0, 0, 0, 0}};
  model.modes[0].rules = {Rule(1, 0, -21, {5}, {0, 5}), Rule(2, -20, 0, {5, 5, 5}, {0, 0}),
                          Rule(5, 0, 0, {5}, {0, 5})};
  // The first two feeds print with no nozzle. This range begins five above the head, so of its ten
  // nozzles just 0 to 4 exist.
  model.modes[0].rules[1].nozzles[2] = {-5, 5};
  NozzleMapHost host({{256, model.Item()}}, true);
  DotPage page = DotPage::Random(22, 60, 1, 1);
  // No paper is compared here: the checks inside Print, that the calls answer 0, are the test.
  host.Print(page, {0}, 60);
}

}  // namespace
}  // namespace qxhr
