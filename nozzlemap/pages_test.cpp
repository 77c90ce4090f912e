// Whatever goes in comes out: every page, printed through the module and read back from its commands, shows
// the dot rows that went in, each dot once.
#include "nozzlemap/test_host.h"

namespace qxhr {
namespace {

const std::vector<NmInkModel> kInks = {{0, 0x4B, 0}, {1, 0x43, 0}, {2, 0x4D, 0}, {3, 0x59, 0}};
const std::vector<uint8_t> kCodes = {0, 1, 2, 3}, kColours = {0x4B, 0x43, 0x4D, 0x59};

TEST(Pages, SimpleTransformPrintsEveryDot) {
  for (const int compression : {0, 3, -2}) {
    for (const int bits : {1, 2}) {
      TestHost host({{kSimpleTransformItem, SimpleTransformItem(16, compression, kInks)}}, false);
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
  int shortest, bits = 1;
};

// Prints pages of many lengths, cut in different ways.
void PrintAll(const Case& c) {
  TestHost host({{256, c.model.Item()}}, true);
  std::vector<uint8_t> codes, colours;
  for (const NmInkModel& ink : c.model.inks) {
    codes.push_back(ink.code);
    colours.push_back(ink.colour);
  }
  for (const int extra : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 60, 201}) {
    SCOPED_TRACE(testing::Message() << c.name << ", " << c.shortest + extra << " lines");
    DotPage page = DotPage::Random(22, c.shortest + extra, int(codes.size()), extra);
    host.commands.clear();
    host.Print(page, codes, extra % 3 ? 1000 : 7, c.bits);
    ExpectPrinted(page, host.commands, c.model.Head(), colours, c.bits);
    if (testing::Test::HasFailure()) return;
  }
}

TEST(Pages, CoreJobPrintsEveryDot) {
  const std::vector<NmInkModel> apart = {{0, 0x4B, 0}, {1, 0x43, 3}, {2, 0x4D, 1}, {3, 0x59, 2}};
  const std::vector<NmInkModel> far_apart = {{0, 0x4B, 40}, {1, 0x43, 0}, {2, 0x4D, 81}, {3, 0x59, 500}};
  NmCoreModel compressed = InterleavedModel(kInks, 5, 2);
  compressed.compression = 3;
  NmCoreModel headed = InterleavedModel(kInks, 5, 2);
  headed.compression = -2;
  headed.command_flags = 4;
  for (const Case& c : {Case{"single pass", InterleavedModel(kInks, 8, 1), 1},
                        {"interleaved", InterleavedModel(kInks, 5, 2), 1},
                        {"more passes", InterleavedModel(kInks, 16, 5, 2), 1, 2},
                        {"rows apart", InterleavedModel(apart, 5, 2), 1},
                        {"rows far apart", InterleavedModel(far_apart, 16, 5), 33},
                        {"compressed", compressed, 1},
                        {"headed blocks", headed, 1},
                        {"shared lines", SharedLinesModel(kInks), 26},
                        {"segments", TwoSegmentModel(kInks[0]), 1},
                        {"slices", SlicedModel(kInks), 1}})
    PrintAll(c);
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
  for (model.minor = 10; model.minor >= 0; --model.minor) {
    TestHost host({{256, model.Item()}}, true);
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
  const NmRuleModel body = Rule(1, 0, -11, {5}, all), lead_out = Rule(2, -10, 0, {5}, all),
                    sub_rule = Rule(5, 0, 0, {5}, all);

  NmCoreModel exit = with(0, {body, Rule(6, -10, 0, {5}, all)});
  exit.modes[0].exit = {{5, 0, 0}};
  NmCoreModel tail = with(0, {Rule(1, 0, -21, {5}, all), Rule(10, -20, -11, {5}, all), lead_out, sub_rule});
  tail.modes[0].tail = {{5, 0, 0, 0}};
  // The lead-out takes over the body's feeds of 3 and 7 lines from wherever the page ends.
  NmCoreModel uneven =
      with(0x40, {Rule(1, 0, -10, {3, 7}, all), Rule(2, -10, 0, {5, 5}, all), Rule(5, 0, 0, {3, 7}, all)});
  uneven.modes[0].feed_base = 5;
  uneven.modes[0].bottom = {{3, 0, 3, 0, 0}, {7, 0, 7, 0, 0}};
  // The head stays on the page; the nozzles that print move along it instead.
  NmCoreModel folded = with(0x100, {Rule(0, 4, 9, {1, 5}, all), Rule(1, 10, -11, {5}, all), lead_out});
  folded.top_offset = 0;
  for (const Case& c :
       {Case{"exit", exit, 12}, {"tail", tail, 22}, {"uneven feeds", uneven, 22}, {"folded", folded, 28}})
    PrintAll(c);
}

// Two scans share every line through a mask: together they print it once, whatever the mask.
TEST(Pages, MasksShareLinesWithoutALostDot) {
  struct Family {
    const char* name;
    NmMaskModel mask;
    int bits = 1;
  };
  const std::array<int, 3> levels = {0, 1, 3};
  for (const Family& f : {Family{"word", {0x20, {0x5A}}},
                          {"word by turns", {0x10, {0x33}}},
                          {"rotating", {0x1, {0, 1, 2, 1, 0}}},
                          {"rotating, two bits", {0x2, {2, 1, 0, 1, 2}}, 2},
                          {"rotating by level", {0x4001, {}, 5, 0, 0, 0, levels}},
                          {"rotating with phases", {0x8001, {0, 1, 2, 1, 0}}},
                          {"spread", {0x4, {}, 5}},
                          {"spread, two bits", {0x8, {}, 5}, 2},
                          {"thresholds", {0x40, {90, 10, 250, 128, 30}, -1, 12, 0, 1}},
                          {"stored", {0x200, {}, 5, 6, 0}},
                          {"stored, two bits", {0x200, {}, 5, 6, 0}, 2}}) {
    NmCoreModel windows = InterleavedModel({{0, 0x4B, 0}, {1, 0x43, 2}}, 10, 1, f.bits);
    windows.modes[0].flags = 0x200;
    windows.modes[0].top_offset = 5;
    windows.top_offset = -5;
    windows.modes[0].rules = {Rule(1, 0, 0, {5}, {0, 10}), Rule(3, 0, 0, {5}, {0, 5}, true),
                              Rule(4, 0, 0, {5}, {5, 10}, true)};
    NmCoreModel shared = SharedLinesModel({{0, 0x4B, 0}, {1, 0x43, 11}});
    shared.bits = f.bits;
    for (NmCoreModel* model : {&windows, &shared}) {
      model->masks = {f.mask};
      model->base_patterns = {0xF0F03CC3, 0x0F0FC003, 0xCCCCCCCC, 0x33333333, 0xFF00FF00, 0x030F3F0C};
      model->spread_63 = model->spread_31 = {0xCC33C33C, 0x3C0F0FF0};
      model->phase_offsets = {0, 5};
      model->phase_table = {3, 9};
      model->thresholds = {{3, 2, {10, 200, 100, 50, 150, 240}}};
      NmMatrixModel stored{2, 10, {}};
      for (int i = 0; i < 20; ++i)
        stored.bytes.push_back(uint8_t(i < 10 ? 37 * i + 11 : ~stored.bytes[i - 10]));
      model->stored_masks = {stored};
    }
    if (f.mask.flags == 0x200) shared.masks[0].rows = 2;  // longer ones are cut to fit each side
    PrintAll({f.name + std::string(", windows"), windows, 6, f.bits});
    PrintAll({f.name + std::string(", shared lines"), shared, 26, f.bits});
  }
}

}  // namespace
}  // namespace qxhr
