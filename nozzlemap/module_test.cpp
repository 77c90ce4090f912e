// The module's five functions as the core calls them: exact commands of small pages, page after page on one
// handle, and everything that is refused.
#include <filesystem>
#include <memory>
#include <thread>

#include "common/table_codec.h"
#include "nozzlemap/nozzle_map_host.h"

namespace qxhr {
namespace {

using Bytes = std::vector<uint8_t>;

// Engine errors are this base or'ed with a decimal number. The numbers used here fit in the low 20
// bits (90109 is 0x15FFD), so masking a result with 0xFFF00000 leaves the base alone.
constexpr uint32_t kEngine = 0x7F200000;
// The first value is the ink code that StartPage gets, the second the byte that follows 1B 69 in
// the raster commands.
const std::vector<NmInkModel> kOneInk = {{0, 0x4B, 0}};

// Each byte is two hex digits and one separator, hence the step of 3. The separator after the last
// byte may be missing, but strings that are joined before the call must end with a space, or the
// digits of the second one are read out of step. Anything that isn't a number makes stoi throw.
std::vector<uint8_t> Hex(const std::string& text) {
  std::vector<uint8_t> bytes;
  for (size_t i = 0; i + 1 < text.size(); i += 3)
    bytes.push_back(uint8_t(std::stoi(text.substr(i, 2), nullptr, 16)));
  return bytes;
}

// The host gets a resource with this one item and runs without the core job, so a band of
// band_lines lines is what goes out as one raster block.
NozzleMapHost SimpleHost(const std::vector<NmInkModel>& inks = kOneInk, int band_lines = 4) {
  return NozzleMapHost({{kSimpleTransformItem, SimpleTransformItem(band_lines, 0, inks)}}, false);
}

// A scan of this head takes five lines, two apart. With the offset -4 the first scan covers lines
// -4, -2, 0, 2 and 4; the paper then moves five lines, and the second covers 1, 3, 5, 7 and 9.
// Together they fill the page without printing a line twice.
NmCoreModel SmallHead(int top_offset = -4) {
  NmCoreModel model = InterleavedModel({{0, 7, 0}}, 5, 2);
  model.top_offset = top_offset;
  return model;
}

// Makes a page of one ink plane. The first line sets the width in bytes, so there must be at least
// one line and none may be longer than the first.
DotPage PageOf(const std::vector<std::vector<uint8_t>>& lines) {
  DotPage page(int(lines[0].size()), int(lines.size()), 1);
  for (size_t i = 0; i < lines.size(); ++i) std::copy(lines[i].begin(), lines[i].end(), page.Row(0, int(i)));
  return page;
}

TEST(Module, SimpleTransformSendsItsBandsAsTheyAre) {
  DotPage page = PageOf({{0x80, 1}, {0, 0}, {0, 0x10}, {0, 0}});
  NozzleMapHost host = SimpleHost();
  ASSERT_EQ(host.StartPage(16, 4, {0}), 0u);
  EXPECT_EQ(host.band_height, 4);
  ASSERT_EQ(host.Band(page, 0, 4), 0u);
  // After 1B 69 and the ink byte 4B come the row length of 2 bytes and the height of 4 lines, both
  // low byte first, then the 2 * 4 = 8 data bytes in page order and a closing 0D.
  const auto block = Hex("1B 69 4B 00 01 02 00 04 00 80 01 00 00 00 10 00 00 0D ");
  EXPECT_EQ(host.commands, block);
  ASSERT_EQ(host.EndPage(), 0u);
  EXPECT_EQ(host.commands, block) << "a full band has nothing left for the page's end";

  // The long form names the head, and inks can be on others.
  for (const auto& [offsets, header] :
       {std::pair{std::vector<int32_t>{}, "1B 69 4B 04 01 02 00 04 00 02 08 00 00 00 "},
        {{3}, "1B 69 4B 04 01 02 00 04 00 05 08 00 00 00 "}}) {
    // The head number 2 given to StartPage shows up as the byte after the height. An offset of 3
    // for the ink makes it 2 + 3 = 5. The four bytes behind it hold the data length, 2 * 4 = 8.
    NozzleMapHost headed = SimpleHost();
    headed.Set(kParamNozzleMapForm, 1);
    headed.SetList(kParamHeadOffsets, offsets);
    ASSERT_EQ(headed.StartPage(16, 4, {0}, 2), 0u);
    ASSERT_EQ(headed.Band(page, 0, 4), 0u);
    // Only the header differs between the two cases, so the raster data behind its 14 bytes is cut
    // off before the comparison.
    headed.commands.resize(14);
    EXPECT_EQ(headed.commands, Hex(header));
  }
}

// A blank band sends nothing; its lines are only counted, and the paper moves when a later band
// has dots. Lines that the caller skips count as blank. Bands may therefore leap forward, while
// going back is refused.
TEST(Module, SimpleTransformStepsOverBlankBands) {
  DotPage page = PageOf({{0, 0}, {0, 0}, {0, 0}, {0, 0}, {0, 0}, {1, 0}});
  NozzleMapHost host = SimpleHost();
  ASSERT_EQ(host.StartPage(16, 6, {0}), 0u);
  ASSERT_EQ(host.Band(page, 0, 4), 0u);
  ASSERT_EQ(host.Band(page, 5, 1), 0u);  // line 4 is left out
  EXPECT_TRUE(host.commands.empty());
  ASSERT_EQ(host.EndPage(), 0u);
  EXPECT_EQ(host.commands, Hex("1B 28 76 04 00 04 00 00 00 1B 69 4B 00 01 01 00 02 00 00 01 0D "));
}

TEST(Module, CoreJobWritesAScanAsSoonAsItsLinesAreThere) {
  DotPage page = PageOf({{0x80}, {0x40}, {0x20}});
  const std::string set_up =
      "1B 28 44 04 00 A0 05 02 02 1B 28 6D 04 00 06 00 00 00 1B 28 66 03 00 01 11 22 1B 28 65 02 00 00 05 ";
  const std::string scans =
      "1B 69 07 00 01 02 00 05 00 00 00 00 00 80 00 20 00 00 00 0D 1B 28 76 04 00 05 00 00 00 "
      "1B 69 07 00 01 02 00 05 00 40 00 00 00 00 00 00 00 00 00 0D ";
  NozzleMapHost host({{256, SmallHead().Item()}}, true);
  host.Print(page, {0}, 1);
  EXPECT_EQ(host.commands, Hex(set_up + scans));

  // The head waits 96 lines above where the first scan begins.
  NozzleMapHost far({{256, SmallHead(-100).Item()}}, true);
  // -100 + 96 = -4, so after this one extra move (0x60 lines) the head stands where SmallHead()
  // starts by default, and the same scans must follow.
  far.Print(page, {0}, 1);
  EXPECT_EQ(far.commands, Hex(set_up + "1B 28 76 04 00 60 00 00 00 " + scans));
}

// Every disturbance below is followed by the same page, whose commands must equal those of the
// first print byte for byte. State left behind in the handle by another width, other settings, an
// error or an abandoned page would show up there.
TEST(Module, PagesOnOneHandlePrintLikeTheFirst) {
  for (const bool core : {false, true}) {
    SCOPED_TRACE(core ? "core job" : "simple transform");
    const auto item = core ? SmallHead().Item() : SimpleTransformItem(4, 0, kOneInk);
    NozzleMapHost host({{core ? 256 : kSimpleTransformItem, item}}, core);
    DotPage page = DotPage::Random(5, 30, 1, 1), wide = DotPage::Random(9, 41, 1, 2);
    host.Print(page, {0}, 100);
    const auto first = host.commands;
    // Clears what the disturbance wrote before it compares. The page is printed with 3 instead of
    // 100 as the last argument of Print, which must not show in the commands either.
    const auto prints_again = [&] {
      host.commands.clear();
      host.Print(page, {0}, 3);
      return host.commands == first;
    };
    EXPECT_TRUE(prints_again());
    host.Print(wide, {0}, 100);  // a job of its own
    EXPECT_TRUE(prints_again());
    // With 1 the commands must differ from the first ones, which proves that an existing handle
    // takes up changed settings. The 0 has to come last: it puts the settings back for all the
    // checks that follow.
    for (const int other : {1, 0}) {  // the form of raster headers, and whether there are several heads
      host.Set(kParamNozzleMapForm, other);
      host.Set(kParamHeadCount, 1 + other);
      EXPECT_EQ(prints_again(), !other);
    }

    // After a refused band the page is lost, not the ones behind it.
    ASSERT_EQ(host.StartPage(40, 30, {0}), 0u);
    ASSERT_EQ(host.Band(page, 0, 10), 0u);
    EXPECT_EQ(host.Band(page, 5, 1), kEngine | (core ? 10117 : 90109));
    EXPECT_EQ(host.EndPage(), 0u);
    EXPECT_TRUE(prints_again());

    // A host that refuses data, and one that never ends its page.
    host.refuse = true;
    // The refusal may already hit StartPage if that has something to write, so only a page that
    // did open must fail in its band. The result of EndPage is left open.
    if (host.StartPage(40, 30, {0}) == 0) {
      EXPECT_NE(host.Band(page, 0, 30), 0u);
      host.EndPage();
    }
    host.refuse = false;
    EXPECT_TRUE(prints_again());
    ASSERT_EQ(host.StartPage(40, 30, {0}), 0u);
    ASSERT_EQ(host.Band(page, 0, 2), 0u);
    // The page above got 2 of its 30 lines and no EndPage. Starting another page must drop it
    // without carrying its lines over.
    host.Print(wide, {0}, 100);
    EXPECT_TRUE(prints_again());

    // Flush ends a page and opens the next.
    host.commands.clear();
    ASSERT_EQ(host.StartPage(40, 30, {0}), 0u);
    ASSERT_EQ(host.Band(page, 0, 30), 0u);
    ASSERT_EQ(NMIF_Flush(host.handle), 0u);
    ASSERT_EQ(host.Band(page, 0, 30), 0u);
    ASSERT_EQ(host.EndPage(), 0u);
    auto twice = first;
    twice.insert(twice.end(), first.begin(), first.end());
    EXPECT_EQ(host.commands, twice);
  }
}

// Whether the host's output groups are merged, the page says; a band with other inks is none of its.
TEST(Module, TakesAsManyInksAsThePageHas) {
  const NmCoreModel model = InterleavedModel({{0, 7, 0}, {1, 9, 0}}, 5, 2);
  const auto simple = SimpleTransformItem(16, 0, {{0, 7, 0}, {1, 9, 0}, {0x80, 9, 0}});
  DotPage page = DotPage::Random(3, 40, 2, 5), other(3, 40, 3);
  // The last case names one ink code for a page of two groups and still expects both planes,
  // printed as 7 and 9.
  const struct {
    bool core;
    int groups;
    Bytes codes;
  } cases[] = {{true, 1, {0, 1}}, {false, 1, {0, 1}}, {false, 2, {0}}};
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << (c.core ? "core job, " : "simple transform, ") << c.groups);
    NozzleMapHost host({{256, model.Item()}, {kSimpleTransformItem, simple}}, c.core);
    host.Set(kParamOutGroupCount, 2);  // what the print mode allows
    host.groups = c.groups;
    host.Print(page, c.codes, 7);
    ExpectPrinted(page, host.commands, c.core ? model.Head() : PrintHead{}, {7, 9});
    ASSERT_EQ(host.StartPage(24, 40, c.codes), 0u);
    // The band has three planes where the page has two. It is refused with the same numbers as a
    // band that steps back.
    EXPECT_EQ(host.Band(other, 0, 40), kEngine | (c.core ? 10117 : 90109));
  }
}

// Pages on continuous paper print one below the other, whatever changes between them.
TEST(Module, ContinuousPaperGoesOnFromPageToPage) {
  // An item of 257 chooses the model with 9 instead of 5 and, through item - 256, the other form
  // of raster headers, so the mode changes in the middle of the paper.
  struct Page {
    int width, lines;  // dots
    int item = 256;    // of the resource: the print mode
    uint8_t ink = 0;
    int lower =
        0;  // lines, in the core job: the paper never moves back to where the mode's first scan begins
  };
  const std::vector<NmInkModel> inks = {{0, 7, 0}, {1, 9, 0}};
  NmCoreModel model = InterleavedModel(inks, 5, 2), longer = InterleavedModel(inks, 9, 2);
  model.paper_sources = longer.paper_sources = 0x9;
  constexpr int kLines = 250, kBytes = 5, kMargin = 3;
  model.top_margin = longer.top_margin = kMargin;  // of the sheet, not of each page
  model.minimum_length = longer.minimum_length = kMargin + 1;
  for (const bool core : {true, false}) {
    for (const std::vector<Page>& pages : {std::vector<Page>{{24, 60}, {24, 50}},
                                           {{8, 60}, {24, 50}, {16, 33}},
                                           {{24, 63}, {40, 50}},  // wider than the paper
                                           {{24, 63}, {24, 50, 256, 1}, {24, 50}},
                                           {{24, 68}, {24, 50, 257, 0, 4}, {24, 41}, {24, 41, 257, 1, 3}}}) {
      NozzleMapHost host({{256, model.Item()},
                          {257, longer.Item()},
                          {kSimpleTransformItem, SimpleTransformItem(16, 0, inks)}},
                         core);
      host.Set(kParamBannerMode, 1);
      host.Set(kParamPaperSourceKind, 3);
      host.paper_width = 24;
      DotPage page = DotPage::Random(kBytes, kLines, 1, 5);
      DotPage expected(kBytes, kLines, 2);
      // The dot is in the first byte because the narrowest page is only 8 dots wide and would cut
      // off any other.
      for (int line = 0; line < kLines; ++line) page.Row(0, line)[0] |= 1;  // no scan is left out
      int first = 0, lower = core ? -kMargin : 0;
      for (const Page& p : pages) {
        SCOPED_TRACE(testing::Message() << (core ? "core job, " : "simple transform, ") << pages.size()
                                        << " pages, line " << first);
        host.Set(kParamNozzleMapResourceId, p.item);
        host.Set(kParamNozzleMapForm, p.item - 256);
        // No EndPage comes between the pages. Starting the next one while the last is still open
        // is what lets the paper go on; the single EndPage after the loop finishes them all.
        ASSERT_EQ(host.StartPage(p.width, p.lines, {p.ink}), 0u) << host.error;
        EXPECT_EQ(host.band_height, core ? 0 : 16);
        EXPECT_EQ(host.Get(kParamCommandBottom),
                  p.lines - (core ? kMargin : 0));  // the page's bottom for the printer commands
        ASSERT_EQ(host.Band(page, first, p.lines), 0u);
        lower += core ? p.lower : 0;
        // On the first page of the core job -lower is 3, which skips the lines that would fall on
        // negative rows. Later pages begin beyond that, so first decides.
        for (int line = std::max(first, -lower); line < first + p.lines; ++line)
          std::copy_n(page.Row(0, line), p.width / 8, expected.Row(p.ink, line + lower));
        first += p.lines;
      }
      ASSERT_EQ(host.EndPage(), 0u);
      ExpectPrinted(expected, host.commands, core ? model.Head() : PrintHead{}, {7, 9});
      // With no page open there is nothing to go on with.
      host.commands.clear();
      ASSERT_EQ(host.StartPage(24, 60, {0}), 0u);
      ASSERT_EQ(host.Band(page, 0, 60), 0u);
      ASSERT_EQ(host.EndPage(), 0u);
      EXPECT_FALSE(host.commands.empty());
    }
  }
}

TEST(Module, WritesTheGeometryForTheCommands) {
  NozzleMapHost host = SimpleHost();
  host.Set(kParamDotBaseUnit, 0);
  host.Set(kParamPrintResX, 720);
  host.Set(kParamPrintResY, 1200);
  host.Set(kParamPrintBidirectional, 0);
  ASSERT_EQ(host.StartPage(16, 4, {0}), 0u);
  // The base is the least common multiple of 720 and 1200, 3600. The dot ratios are 3600 / 720 = 5
  // across and 3600 / 1200 = 3 down. The command units hold the same two quotients the other way
  // round: 3 for X and 5 for Y.
  const std::pair<int, int> expected[] = {{kParamBaseResolution, 3600}, {kParamCommandUnitX, 3},
                                          {kParamCommandUnitY, 5},      {kParamCommandUnitPage, 5},
                                          {kParamDotRatioX, 5},         {kParamDotRatioY, 3},
                                          {kParamUnidirectional, 1}};
  for (const auto& [id, value] : expected) EXPECT_EQ(host.Get(id), value) << id;
  EXPECT_EQ(host.SetFlag(kParamBaseResolution), 1);
  EXPECT_EQ(host.SetFlag(kParamDotRatioX), 0);

  NozzleMapHost core({{256, SmallHead().Item()}}, true);
  core.Set(kParamTopMargin, 30);
  core.Set(kParamBottomMargin, 50);
  ASSERT_EQ(core.StartPage(16, 400, {0}), 0u);
  const std::pair<int, int> page[] = {{kParamBaseResolution, 720},   {kParamCommandPageLength, 400},
                                      {kParamCommandTop, 141},       {kParamCommandBottom, 450},
                                      {kParamCommandPaperWidth, 16}, {kParamCommandPaperHeight, 400},
                                      {kParamDotRatioX, 20}};
  for (const auto& [id, value] : page) EXPECT_EQ(core.Get(id), value) << id;

  // The printer counts both sides of the paper in units of the resolution down.
  NmCoreModel wide_dots = SmallHead();
  // Twice as many dots across as down. The paper width must come back as the 5950 that the host
  // gave, not scaled by that factor of 2.
  wide_dots.resolution_x = wide_dots.fire_resolution = 1440;
  NozzleMapHost unequal({{256, wide_dots.Item()}}, true);
  unequal.paper_width = 5950;
  ASSERT_EQ(unequal.StartPage(16, 400, {0}), 0u);
  EXPECT_EQ(unequal.Get(kParamCommandPaperWidth), 5950);
  EXPECT_EQ(unequal.Get(kParamCommandPaperHeight), 400);
}

// The results fall into three groups: 0x0A000000 for a missing argument or resource name,
// 0x7F000000 for a parameter or value that can't be used, and kEngine with a number for what the
// engine refuses. The text names the parameter or repeats that number.
TEST(Module, RefusesWhatItCannotPrintAndSaysWhy) {
  const TempFolder folder;
  struct Case {
    const char* name;
    void (*spoil)(NozzleMapHost&);
    uint32_t result;
    const char* reason;
  };
  for (const Case& c :
       {Case{"no resource file named", [](NozzleMapHost& h) { h.Remove(kParamNozzleMapResource); },
             0x0A000000, "settings file: no nozzle-mapping resource"},
        {"no resolution", [](NozzleMapHost& h) { h.Remove(kParamPrintResY); }, 0x7F000000,
         "print-mode file: no usable value of parameter 771"},
        {"resolution 0", [](NozzleMapHost& h) { h.Set(kParamPrintResX, 0); }, 0x7F000000,
         "print-mode file: no usable value of parameter 770"},
        {"no page resolution", [](NozzleMapHost& h) { h.Set(kParamPageResY, 0); }, 0x7F000000,
         "print-mode file: no usable value of parameter 513"},
        {"no dot size", [](NozzleMapHost& h) { h.Remove(kParamHalftoneBitsPerColor); }, 0x7F000000,
         "print-mode file: no usable value of parameter 1568"},
        {"no top margin", [](NozzleMapHost& h) { h.Remove(kParamTopMargin); }, 0x7F000000,
         "print-mode file: no usable value of parameter 515"},
        {"rows too long", [](NozzleMapHost& h) { h.Set(kParamHalftoneBitsPerColor, INT32_MAX); }, 0x7F000000,
         "page too large"},
        {"too many inks", [](NozzleMapHost& h) { h.groups = 33; }, kEngine | 10111, "Unknown Error(10111)"},
        {"no such file", [](NozzleMapHost& h) { h.SetText(kParamNozzleMapResource, "/nowhere/x"); },
         kEngine | 20801, "Unknown Error(20801)"},
        {"no such item", [](NozzleMapHost& h) { h.Set(kParamNozzleMapResourceId, 5); }, kEngine | 20801,
         "Unknown Error(20801)"},
        {"no such unit", [](NozzleMapHost& h) { h.Set(kParamPrintUnit, 9); }, kEngine | 20101,
         "Unknown Error(20101)"},
        {"no such paper", [](NozzleMapHost& h) { h.Set(kParamPaperSource, 1); }, kEngine | 20102,
         "Unknown Error(20102)"}}) {
    // Each case gets a new host that would print, so the one thing that spoil changes is the only
    // reason for the failure.
    NozzleMapHost host({{256, SmallHead().Item()}}, true);
    c.spoil(host);
    // The old text is there to show that a new error replaces it; an error that was appended, or
    // not written, would fail the comparison below.
    std::strcpy(host.error, "an earlier failure's");
    std::strcpy(host.log.error_log_path, (folder.path() + "errors.log").c_str());
    EXPECT_EQ(host.StartPage(16, 4, {0}), c.result) << c.name;
    EXPECT_EQ(host.handle, nullptr) << c.name;
    EXPECT_EQ(host.error, "NM : " + std::string(c.reason) + "\n") << c.name;
    EXPECT_STREQ(host.log.last_error, host.error) << c.name;
  }
  NozzleMapHost host({{256, SmallHead().Item()}}, true);
  EXPECT_EQ(host.StartPage(16, 4, {9}), kEngine | 10121) << "an ink that the printer hasn't got";
  // The same host must open a page right after the refused ink. The next two calls need its
  // handle, to show that a valid handle doesn't excuse bad arguments.
  ASSERT_EQ(host.StartPage(16, 4, {0}), 0u);
  EXPECT_EQ(NMIF_MoveDown(host.handle, 3, 0), 0x7F000000u);
  EXPECT_EQ(NMIF_DoNozzleMap(host.handle, nullptr), 0x0A000000u);
  for (const uint32_t result : {NMIF_Initialize(nullptr, nullptr), NMIF_DoNozzleMap(nullptr, nullptr),
                                NMIF_MoveDown(nullptr, 0, 0), NMIF_Terminate(nullptr), NMIF_Flush(nullptr)})
    EXPECT_EQ(result, 0x0A000000u);
}

TEST(Module, RefusesResourcesThatEndEarly) {
  const auto core = SharedLinesModel({{0, 7, 0}}).Item(), simple = SimpleTransformItem(4, 0, kOneInk);
  // True only if StartPage fails and leaves no handle behind, so an error that still hands out a
  // half-made job counts as a failure.
  const auto refuses = [](int32_t id, const std::vector<uint8_t>& item, size_t length) {
    NozzleMapHost host({{id, {item.begin(), item.begin() + length}}}, id == 256);
    return host.StartPage(16, 30, {0}) != 0 && !host.handle;
  };
  // Every shorter length is tried, from the empty item to one byte less than the whole. This holds
  // only as long as the item's last byte is needed: padding at the end of the format would break
  // the test.
  for (size_t length = 0; length < core.size(); ++length) ASSERT_TRUE(refuses(256, core, length)) << length;
  for (size_t length = 0; length < simple.size(); ++length)
    ASSERT_TRUE(refuses(kSimpleTransformItem, simple, length)) << length;
}

// The three bytes at 9 to 11 are replaced before packing, so they are part of the packed data.
// They have no effect on the dots: the page printed from this item is checked against the plain
// SmallHead().
Bytes PackedHead() {
  Bytes item = SmallHead().Item();
  std::copy_n(std::initializer_list<uint8_t>{0xAB, 0xB0, 0xA0}.begin(), 3, item.begin() + 9);
  return PackNozzleResource(item);
}

TEST(Module, UnpacksAPackedResource) {
  const Bytes packed = PackedHead();
  DotPage page = DotPage::Random(3, 40, 1, 5);
  NozzleMapHost host({{300, packed}}, true);
  host.Set(kParamNozzleMapResourceId, 300);
  host.Print(page, {0}, 100);
  ExpectPrinted(page, host.commands, SmallHead().Head(), {7});

  std::vector<uint8_t> damaged = packed;
  damaged.resize(packed.size() / 2);
  NozzleMapHost spoiled({{256, damaged}}, true);
  // Where unpacking notices the damage decides the error number, so only the engine's base is
  // compared.
  EXPECT_EQ(spoiled.StartPage(16, 4, {0}) & 0xFFF00000, kEngine);
  EXPECT_EQ(spoiled.handle, nullptr);
}

// The core drives each head from a thread of its own; they share nothing but the log, which takes their
// errors.
TEST(Module, HeadsPrintSideBySide) {
  const std::vector<uint8_t> item = SmallHead().Item();
  DotPage page = DotPage::Random(5, 300, 1, 1);
  NozzleMapHost first({{256, item}}, true);
  first.Print(page, {0}, 100);
  QxhrLogger log{};
  const TempFolder folder;
  std::strcpy(log.error_log_path, (folder.path() + "errors.log").c_str());
  std::vector<std::unique_ptr<NozzleMapHost>> hosts;
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i)
    hosts.push_back(std::make_unique<NozzleMapHost>(std::map<int32_t, Bytes>{{256, item}}, true));
  // All hosts exist before the first thread starts. Each thread works on its own host and its own
  // copy of the page and shares just the log. The page with ink 9 is refused on purpose, so that
  // eight threads report errors to that log at about the same time.
  for (auto& host : hosts) {
    threads.emplace_back([&, h = host.get()] {
      DotPage own = page;
      h->logger = &log;
      h->Print(own, {0}, 10);
      h->StartPage(40, 4, {9});
    });
  }
  // The threads refer to the page and the log on this stack, and the checks read what the threads
  // write, so all must have ended first.
  for (std::thread& thread : threads) thread.join();
  for (auto& host : hosts) EXPECT_EQ(host->commands, first.commands);
  EXPECT_NE(std::string(log.last_error).find("10121"), std::string::npos);
}

TEST(Module, WritesItsTraceOnlyWhenAsked) {
  const TempFolder folder;
  DotPage page = PageOf({{1, 2}}), wide = PageOf({{1, 2, 3}});
  {
    NozzleMapHost host({{256, PackedHead()}, {300, PackedHead()}}, true);
    std::strcpy(host.log.file_prefix, (folder.path() + "x_").c_str());
    host.Print(page, {0}, 1);
    EXPECT_FALSE(std::filesystem::exists(folder.path() + "x_API_NM1.log"));
    host.log.flags = kLogModuleApi;
    host.log.enabled = 1;
    // Item 300 has the same content as 256, but the new id makes the module load and unpack a
    // resource again, now with the trace on. The first lines expected below come from that.
    host.Set(kParamNozzleMapResourceId, 300);
    host.Print(page, {0}, 1);
    // Without a logger the job must still print, although the trace was on a moment ago.
    host.logger = nullptr;
    host.Print(wide, {0}, 1);
    host.logger = &host.log;
    host.Print(page, {0}, 1);
    // This is the last call before the block ends. The host goes away with the block, and only
    // that brings the lines of NMIF_Terminate, so the file is read after it.
    EXPECT_EQ(NMIF_DoNozzleMap(host.handle, nullptr), 0x0A000000u);
  }
  const std::string text = folder.Read("x_API_NM1.log");
  size_t at = 0;
  for (const char* line :
       {"[NMIF_Initialize]\n", "\n\t\t p_base_info\n", "\t[NM_GetResourceDataSize]\n",
        "\t\t dest_size = ", "\t\t return_code = 0\n", "\t[NM_DecompressResource]\n", "\t\t p_dest = ",
        "\t\t dest_size = ", "\t\t p_IDCode = 0h\n", "\t[NM_StartPage]\n", "\t\t return_code = 0\n",
        "[NMIF_DoNozzleMap]\n", "\t[NM_DrawData]\n", "\t[NM_EndPage]\n", "\t pDoParam == NULL\n",
        "[NMIF_Terminate]\n", "\t[NM_EndJob]\n", "\t\t return\n\n", "\t return_code = 0\n"}) {
    // The lines must appear in this order, with anything between them. The search resumes at the
    // start of the last match, not behind it, so two neighbours may share a line break.
    at = text.find(line, at);
    ASSERT_NE(at, std::string::npos) << line << "in\n" << text;
  }
}

}  // namespace
}  // namespace qxhr
