// The readers of the engine's resource formats, and what a damaged resource does to a job start.
#include <gtest/gtest.h>

#include <set>

#include "common/table_codec.h"
#include "halftone/colourtable/container.h"
#include "halftone/engine/context.h"
#include "halftone/engine/error.h"
#include "halftone/engine/grid.h"
#include "halftone/engine/ink_sets.h"
#include "halftone/engine/resource_maker.h"

namespace qxhr {
namespace {

// The reader is a view of the bytes, so they have to outlive it and whatever is parsed with it.
ByteReader Reader(const ResourceBytes& bytes) { return ByteReader(bytes); }

// ---- Job start with damaged resources

const OZR_CPR_HALFTONE kScreening{.output_type = 1,
                                  .intent_type = 1,
                                  .ht_type = 3,
                                  .h_resolution = 600,
                                  .v_resolution = 600,
                                  .bit_per_color = 1};

// Runs one job start on an RGB image up to 16 pixels wide and answers its result. The instance
// ends with this call unless the caller takes it through `started`; then `resources` has to
// outlive it, because the host only borrows the map.
int32_t StartJob(const ResourceMap& resources, InstancePointer* started = nullptr) {
  const OZR_CPR_IMAGE image{.input_type = kInputRgb, .pixel_offset = 3, .h_size_max = 16};
  const OZR_CPR_HOST_FUNC host = HostWith(resources);
  OZR_CPR_INSTANCE* instance = nullptr;
  EXPECT_EQ(OZR_CPR_CreateInstanceEx(&instance, &image, &kScreening, nullptr, &host, kModeHalftone), 0);
  InstancePointer owner(instance);
  OZR_CPR_JOB_SETTING setting;
  // Cleared so that a code left by an earlier start cannot pass for one of this start.
  first_engine_error = 0;
  const int32_t result = OZR_CPR_StartJob(instance, &setting);
  if (started) *started = std::move(owner);
  return result;
}

TEST(DamagedResources, CutToHalfEndTheJobStartWithItsCode) {
  const ResourceMap whole = MakeHalftoneSet();
  ASSERT_EQ(StartJob(whole), 0);
  struct Case {
    const char* name;
    int32_t id;
    int32_t result;
  };
  // Half a text already fails when ids are selected. Half of a binary resource keeps its head and
  // fails later, hence the other code.
  for (const Case& c : {Case{"named ids", kNamedIds, 60003}, Case{"colour nodes", kRgbTable, 60005},
                        Case{"dot amounts", kOneDotSize, 60005}, Case{"thresholds", kScreen, 60005},
                        Case{"phases", kPhases, 60005}}) {
    SCOPED_TRACE(c.name);
    // A fresh copy for each case, so that just one resource is damaged at a time.
    ResourceMap cut = whole;
    cut[c.id].resize(cut[c.id].size() / 2);
    EXPECT_EQ(StartJob(cut), c.result);
    // Seven bytes cut through the signature that most formats carry in bytes 4 to 7; the result is
    // the same as for a resource that the host lacks.
    cut[c.id].resize(7);
    EXPECT_EQ(StartJob(cut), 60003);
    cut.erase(c.id);
    EXPECT_EQ(StartJob(cut), 60003);
  }
}

// Whatever one byte says, the job starts or does not; sanitizers see the rest.
TEST(DamagedResources, AnyAlteredByteIsSurvived) {
  // Two nodes per axis keep the set small, as the loops below start a job for every altered byte:
  // up to 100 in each of eight resources, the four named ones and their lists.
  const ResourceMap whole =
      MakeHalftoneSet({.nodes = 2, .as_lists = true, .rgb_positions = InitGridAxisTable(3, 64, 1)});
  // Held to the end of the test, so the altered jobs start while an instance with the intact set
  // still exists. It is declared after `whole`, which it borrows, and so is destroyed before it.
  InstancePointer keeps_the_colour_table;
  ASSERT_EQ(StartJob(whole, &keeps_the_colour_table), 0);
  std::set<int32_t> results;
  for (int32_t resource : {kRgbTable, kOneDotSize, kScreen, kPhases})
    for (int32_t id : {resource, resource + kLists})
      for (size_t at = 0; at < std::min<size_t>(whole.at(id).size(), 100); ++at) {
        ResourceMap altered = whole;
        // Even offsets change by one bit, which gives near misses in counts and offsets; odd ones
        // are inverted, which gives values far off. A byte of 0x01 becomes 0x00 at offset 8 and
        // 0xFE at offset 9.
        altered[id][at] ^= at % 2 ? 0xFF : 0x01;
        results.insert(StartJob(altered));
      }
  // The set holds each distinct result once, so a failure prints the unexpected code and not every
  // byte that led to it.
  for (int32_t result : results) EXPECT_TRUE(result == 0 || (result >= 60003 && result <= 60006)) << result;
}

TEST(ResourceCache, AsksTheHostOnceAndGivesEveryBufferBack) {
  // Static because the two callbacks are plain function pointers and cannot capture. They are set
  // to zero separately, or a repeated run in one process would go on counting from the last.
  static int fetched, released;
  fetched = released = 0;
  ResourceMap resources = {{5, {1, 2, 3}}, {6, {0x7A, 0xCF, 0x86, 0x5C, 0x7D, 0x90, 0x3C, 0xB9, 9, 9}}};
  OZR_CPR_HOST_FUNC host = HostWith(resources);
  // Relies on HostWith passing the map as `user`. Only ids 5 and 6 may be asked for here, as at()
  // throws for others.
  host.get_resource = [](void* user, uint32_t* size, int32_t id, int32_t) -> const uint8_t* {
    ResourceBytes& bytes = static_cast<ResourceMap*>(user)->at(id);
    ++fetched;
    *size = static_cast<uint32_t>(bytes.size());
    return bytes.data();
  };
  host.release_resource = [](void*, const uint8_t*) { ++released; };
  EngineResourceCache cache(host);
  // The fourth byte of this number is the first of the zeros added behind the three stored bytes:
  // 01 02 03 00 reads as 0x00030201.
  EXPECT_EQ(cache.Get(5, ResourceKind::kScreen).U32(0), 0x30201u);
  // Another kind for the same id is answered from the stored copy, without a second fetch.
  EXPECT_EQ(cache.Get(5, ResourceKind::kDitherMember).size(), 3u + 24);
  EXPECT_FALSE(cache.Find(6, ResourceKind::kColorTable));  // packed, but broken
  EXPECT_EQ(fetched, 2);
  // The buffer of resource 6 is given back too, although its unpacking failed.
  EXPECT_EQ(released, 2);
}

// ---- The named-id text

struct NamedIds : testing::Test {
  // Names stand for numbers by their position: glossy is media type 1, photo intent type 1 and
  // dither halftone type 3. With the values of kScreening the one row therefore fits media type 1
  // alone, and 12 is its answer for colour output.
  NamedIdText text{.columns = {"SMB-ID", "mSMB-ID", "ink_set", "media", "DocType", "subType", "Halftone",
                               "H-RES", "V-RES", "OUT_BIT", "INK-ID", "CorrectExe-ID"},
                   .rows = {{"12", "13", "0", "glossy", "photo", "0", "dither", "600", "600", "1", "-", "-"}},
                   .halftone_names = {"none", "a", "b", "dither"},
                   .media_names = {"plain", "glossy"},
                   .document_types = {"text", "photo"}};

  // The row for this media type; the code when there is none.
  int32_t Select(int32_t media_type) { return SelectIn(MakeNamedIdText(text), media_type); }
  int32_t SelectIn(const ResourceBytes& bytes, int32_t media_type, int32_t output_type = 1) {
    OZR_CPR_HALFTONE halftone = kScreening;
    halftone.media_type = media_type;
    halftone.output_type = output_type;
    // Without this a refusal that sets no code would answer that of an earlier call; with it such
    // a refusal answers 0.
    first_engine_error = 0;
    try {
      return SelectNamedIds(Reader(bytes), halftone).dot_models;
    } catch (const BadResource&) {
      return first_engine_error;
    }
  }
};

TEST_F(NamedIds, MediaNamesMayStartWithTheirFirstNumber) {
  EXPECT_EQ(Select(1), 12);
  // Plain is a known name, but no row is for it.
  EXPECT_EQ(Select(0), 410051);
  text.media_names = {"5", "plain", "glossy"};
  // The leading 5 numbers the names after it: plain is 5 and glossy 6.
  EXPECT_EQ(Select(6), 12);
  text.media_names = {"0", "glossy"};
  // A leading 0 is not taken as a first number but as a name at position 0, so glossy stays at 1.
  EXPECT_EQ(Select(1), 12);
}

TEST_F(NamedIds, ListsGoOnInTheNextLine) {
  // The mark may stand apart or be glued to the last name, and blanks may follow it. A line with
  // nothing but the mark adds no name: glossy is 1 in all three forms.
  for (const char* names : {"plain @\r\nglossy", "plain@\r\nglossy", "plain@ \r\n@\r\nglossy"}) {
    text.media_names = {names};
    EXPECT_EQ(Select(1), 12) << names;
  }
  text.halftone_names = {"none", "a", "b", "dither@"};  // one line, in which a glued mark is a name
  // The row is still found, so dither keeps position 3 in spite of the mark.
  EXPECT_EQ(Select(1), 12);
}

TEST_F(NamedIds, RefusesAmbiguousAndUnreadableTables) {
  // Two equal rows fit the same job, and neither is preferred.
  text.rows.push_back(text.rows[0]);
  EXPECT_EQ(Select(1), 410052);
  // A row may fill one of the last two columns, not both. This code comes out although the two
  // rows still fit the same job.
  text.rows[1][10] = text.rows[1][11] = "7";
  EXPECT_EQ(Select(1), 420055);
  text.rows.resize(1);
  // A row of 64 cells is too wide for the reader; cutting it back to 12 restores the original row
  // for the next case.
  text.rows[0].resize(64, "x");
  EXPECT_EQ(Select(1), 420052);
  text.rows[0].resize(12);
  text.columns[0] = "";  // the column is missing: the one for colour output, too
  EXPECT_EQ(Select(1), 410051);

  const std::string bad_lines = "//1\r\n\r\na\n";
  EXPECT_EQ(SelectIn({bad_lines.begin(), bad_lines.end()}, 0), 0);
  std::string long_text;
  // Empty lines count as well: 513 of them are refused by their number alone.
  for (int i = 0; i < 513; ++i) long_text += "\r\n";
  EXPECT_EQ(SelectIn({long_text.begin(), long_text.end()}, 0), 420051);
}

// ---- Colour tables

TEST(ColorTables, HoldOneWidthOrMonochromePhotosAlone) {
  // Builds a container with the given tags, writes it out and parses it again, so each case passes
  // through the real byte format. Each tag gets the smallest content that parses: two nodes per
  // axis for grids, two values for curves.
  const auto record = [](std::initializer_list<const char*> tags, const char* version = "5100") {
    CColorTableProfile table;
    std::copy_n(version, 4, table.GetHeader().begin() + 16);
    for (const std::string tag : tags) {
      uint32_t signature = 0;
      // The signature is the tag's four characters in memory order, not a number composed from
      // them.
      std::memcpy(&signature, tag.data(), 4);
      CProfileRecord& part = *table.AddTag(signature);
      // Tags that begin with w hold wide values, whose top is 255 x 256 = 0xFF00.
      const uint32_t top = tag[0] == 'w' ? 0xFF00 : 255;
      if (tag == "clut" || tag == "wlut") {
        part.SetValues(1, {3});
        part.SetValues(2, {2});
        part.SetValues(4, {2, 2, 2});
        part.SetValues(5, {1, 255});
        part.SetValues(6, {0, top, 0, top, 0, top});
      } else if (tag == "mlut" || tag == "wmlt") {
        part.SetValues(4, {2});
        part.SetValues(5, {0, top});
      } else if (tag == "mtnd") {
        part.SetValues(1, {1});
        part.SetValues(2, {2});
        part.SetValues(4, {3});
        part.SetValues(5, {180});
        part.SetValues(7, {3});
        part.SetValues(9, {0, 5});
        part.SetValues(10, {0, 128, 255});
      }
    }
    const ResourceBytes bytes = table.Serialize();
    // What is parsed refers to `bytes`, which end with this call. The checks below may only use
    // what was copied out of them.
    ColorLutRecord parsed = ParseColorTable(Reader(bytes));
    parsed.container = {};  // the bytes go
    return parsed;
  };
  EXPECT_EQ(record({"clut"}).format, 1);
  // Of the ink codes 1 and 255 written above only 1 remains; 255 marks a place without an ink.
  EXPECT_EQ(record({"clut"}).grid->ink_codes, std::vector<int32_t>{1});
  EXPECT_TRUE(record({"clut", "mlut"}).curve);
  EXPECT_EQ(record({"wlut", "wmlt"}).format, 2);
  EXPECT_EQ(record({"wlut"}).grid->axis, (std::vector<int32_t>{0, 0xFF00}));
  const ColorLutRecord photo = record({"mtnd"});
  EXPECT_EQ(photo.mono_tone->rows, 3);
  EXPECT_EQ(photo.mono_tone->gamma, 180);
  // 255 x 256, the same top as that of the wide grids.
  EXPECT_EQ(photo.mono_tone->value_max, 65280);
  // Refused in turn: grids of both widths, a grid with the curve of the other width, a grid beside
  // a monochrome photo, a curve without its grid, and another version.
  EXPECT_THROW(record({"clut", "wlut"}), BadResource);
  EXPECT_THROW(record({"clut", "wmlt"}), BadResource);
  EXPECT_THROW(record({"clut", "mtnd"}), BadResource);
  EXPECT_THROW(record({"mlut"}), BadResource);
  EXPECT_THROW(record({"clut"}, "5000"), BadResource);
}

// ---- Screens

// 8 x 2 thresholds in two cells of 4 x 2; every entry names its right neighbour as the holder of its value.
ResourceBytes CellScreen(int32_t x_shift, int32_t y_shift) {
  // The head takes 72 bytes, which is also the offset of the data. The second line gives 8 entries
  // per cell, the cell's 4 x 2, the 2 cells, the screen's 8 x 2 and the top level.
  ByteWriter writer;
  writer.Zeros(4).U32(0x1E0DCBE7).U32(2).U32(72);
  writer.U32(8).U32(4).U32(2).U32(2).U32(8).U32(2).U32(4080).Zeros(8);
  writer.U32(static_cast<uint32_t>(x_shift)).U32(static_cast<uint32_t>(y_shift)).Zeros(12);
  // The upper four bits name an entry of the same cell, the lower twelve hold a value. Entry 3 is
  // 4 << 12 | 3 = 0x4003 and entry 15 is 0x000F: the last of a cell names its first.
  for (uint32_t i = 0; i < 16; ++i) writer.U16((i + 1) % 8 << 12 | i);
  return writer.Take();
}

TEST(Screens, CellsHoldTheirThresholdsElsewhere) {
  const InkSetDefinition inks = *OZR_LookupInkSet(1, 1, 0);
  ResourceMap resources = {{1, CellScreen(4, 0)}, {2, MakePhases({{1, 2, 3, 1, 1, 0}, {1, 0, 0, 1, 0, 0}})}};
  const auto load = [&] {
    // A new cache for each load, as one that lived on would keep the first screen and miss the
    // changes below. It must last until the thresholds are read, because the screen's data lies in
    // it.
    EngineResourceCache cache(HostWith(resources));
    const ScreenSet set = OZR_LoadScreenSet(cache, 1, 2, inks);
    EXPECT_EQ(set.screens[0], set.screens[3]);
    // 64 x 1 / 2 + 3.
    EXPECT_EQ(set.phases.X(0, 64), 35);
    EXPECT_THROW(set.phases.X(1, 64), BadResource);  // divides by 0
    // Only slots 0 and 1 exist.
    EXPECT_THROW(set.phases.X(2, 64), BadResource);
    return set.screens[0]->Thresholds();
  };
  // Cells are stored one after the other, the result is in rows. The fifth value of the first row
  // comes from entry 8, the first of the second cell; it names entry 1 there, which holds 9. The
  // last value of the second row comes from entry 15, which names entry 0 and so yields 8.
  EXPECT_EQ(load(), (std::vector<uint16_t>{1, 2, 3, 4, 9, 10, 11, 12, 5, 6, 7, 0, 13, 14, 15, 8}));
  // Refused in turn: shifts on both axes, a negative shift, and one that is no multiple of the
  // cell width 4.
  for (const auto& [x_shift, y_shift] : {std::pair{4, 2}, std::pair{-4, 0}, std::pair{3, 0}}) {
    resources[1] = CellScreen(x_shift, y_shift);
    EXPECT_THROW(load(), BadResource) << x_shift << ", " << y_shift;
  }
}

TEST(Screens, AMapGivesEveryInkItsOwn) {
  const auto map = [](uint32_t count) {
    ByteWriter writer;
    writer.Zeros(4).U32(0xB82EF9FC).U8(1).U8(count).Zeros(6);
    // Even inks get screen 3, odd ones screen 4.
    for (uint32_t i = 0; i < count; ++i) writer.U16(i % 2 + 3);
    return writer.Take();
  };
  ResourceMap resources = {
      {1, map(4)}, {2, MakePhases({})}, {3, CellScreen(0, 0)}, {4, MakeScreen(DispersedScreen())}};
  const auto load = [&](int32_t ink_set) {
    EngineResourceCache cache(HostWith(resources));
    // The cache ends here while the screens live on. Their sizes and identity may still be
    // compared, but their data may no longer be read.
    return OZR_LoadScreenSet(cache, 1, 2, *OZR_LookupInkSet(ink_set, 1, 0)).screens;
  };
  const auto screens = load(1);
  EXPECT_EQ(screens[0]->width, 8);
  EXPECT_EQ(screens[1]->width, 16);
  EXPECT_EQ(screens[0], screens[2]);
  // The ink set has four inks, so the fifth place stays empty.
  EXPECT_FALSE(screens[4]);
  EXPECT_THROW(load(3), BadResource);  // six inks
}

// ---- Corrections and the level table

// One ink of code 3 with a line from (0, `y1`) to (`x2`, 255) for its first dot size.
ResourceBytes Correction(uint32_t y1, uint32_t x2) {
  // The head takes 32 bytes and the ink's entry eight, so 40 is the offset of the line's four
  // values. The offset 0 behind it leaves the second dot size without a line.
  ByteWriter writer;
  writer.U32(0x275581A9).U32(0x4A35AA40).U16(1).Zeros(8).U8(1).U8(2).U8(1).Zeros(11);
  writer.U16(3).U16(40).U16(0).Zeros(2);
  return writer.U16(0).U16(y1).U16(x2).U16(255).Take();
}

TEST(Corrections, FollowTheSegmentOfInkAndSize) {
  const ResourceBytes rising = Correction(0, 255), broken = Correction(0, 0);
  const InkCorrectionTable table(Reader(rising));
  // The line from (0, 0) to (255, 255) gives 255 x 256 = 65280 on top of the 0x8000 that level 0
  // gets.
  EXPECT_EQ(table.Correction(3, 0, 255), 0x8000 + 65280);
  EXPECT_EQ(table.Correction(3, 0, 0), 0x8000);
  // Size 1 has no line, size 2 is not in the table, and neither is ink 4.
  EXPECT_FALSE(table.Correction(3, 1, 0));
  EXPECT_FALSE(table.Correction(3, 2, 0));
  EXPECT_FALSE(table.Correction(4, 0, 0));
  // This line starts and ends at 0, so it has no slope to follow.
  EXPECT_FALSE(InkCorrectionTable(Reader(broken)).Correction(3, 0, 0));
}

TEST(Corrections, ASelectionSwitchesThemForTheFirstClass) {
  ByteWriter selection;
  selection.Zeros(4).U32(0xA3E27DC3).U32(1).U32(16);
  selection.U32(3).U32(32).U32(44).U32(56);
  // Three groups of one flag per class, at the offsets 32, 44 and 56. The first class has the
  // flags 1, 0 and 1, one from each group: adjust, do not calibrate, use the table. Its table is
  // 7; the host has no resource 9, which the other classes name.
  for (uint32_t flag : {1, 1, 0, 0, 1, 1, 1, 0, 1}) selection.U32(flag);
  ResourceMap resources = {{7, Correction(0, 255)}, {8, selection.U16(7).U16(9).U16(9).Take()}};
  const auto load = [&] {
    EngineResourceCache cache(HostWith(resources));
    const InkCorrections corrections = LoadInkCorrections(cache, 8, -1);
    EXPECT_TRUE(corrections.adjust);
    EXPECT_FALSE(corrections.calibrate);
    return corrections.table.has_value();
  };
  EXPECT_TRUE(load());
  // Byte 56 is the low byte of the first class's flag in the third group. 0 leaves the table out,
  // and 2 is neither of the two permitted values.
  resources[8][56] = 0;
  EXPECT_FALSE(load());
  resources[8][56] = 2;
  EXPECT_THROW(load(), BadResource);
}

TEST(LevelTable, FindsBlocksByNameAndValuesByInkAndLevel) {
  ByteWriter writer;
  writer.Text("HL<c").Zeros(4).U16(2).Zeros(6).U32(28).U32(36).U32(37).U8(2);
  writer.U8(2).Text("mi").U8(5).U8(0).U8(6).Zeros(1);  // "mi..." is 5, anything else 6
  writer.U8(0);
  // Two entries of four keys and a block offset. The first, with name number 5, leads to the block
  // at 54; the second, with 255 for any name, to that at 56.
  writer.U8(2).U8(1).U8(2).U8(5).U8(255).U32(54).U8(1).U8(2).U8(255).U8(255).U32(56);
  writer.U8(0).U8(9);
  writer.U8(12).U8(4).Zeros(4 * 4);  // 12 rows of four values, for the dark ink's three levels first
  writer.U8(255).U8(40).U8(255).U8(80).Zeros(4 * 7);
  const ResourceBytes bytes = writer.Take();
  const LevelTable table(Reader(bytes));
  EXPECT_EQ(table.FindBlock(1, 2, "micro", "")->U8(1), 9);
  const ByteReader block = *table.FindBlock(1, 2, "other", "");
  // No entry has 1 as its second key.
  EXPECT_FALSE(table.FindBlock(1, 1, "micro", ""));

  const InkSetDefinition inks = *OZR_LookupInkSet(1, 2, 0);  // slots 1 2 3 0, three levels each
  // Rows go by ink code and then level: ink 1 at level 1 is row 1 x 3 + 1 = 4, the one written as
  // 255, 40, 255, 80. The 255s are left out of the answer.
  EXPECT_EQ(table.Values(block, 1, 1, inks), (std::vector<int32_t>{40, 80}));
  EXPECT_EQ(table.Values(block, 0, 0, inks), (std::vector<int32_t>(4, 0)));
  // Level 3 lies beyond the three levels and ink 9 outside the set: both answer an empty list
  // instead of throwing.
  EXPECT_TRUE(table.Values(block, 1, 3, inks).empty());
  EXPECT_TRUE(table.Values(block, 9, 0, inks).empty());
}

}  // namespace
}  // namespace qxhr
