// The table block, read as a printer reads it.
#include "halftone/engine/slut.h"

#include <gtest/gtest.h>

#include "common/crc32.h"
#include "halftone/engine/grid.h"
#include "halftone/engine/hand_made_job.h"
#include "halftone/engine/ink_sets.h"
#include "halftone/engine/resource_maker.h"
#include "halftone/engine/slut_reader.h"

namespace qxhr {
namespace {

// Checks the table block against the engine that would otherwise print the job. Several tests
// start one job that builds a block and another, from the same resources, that halftones or
// converts; they decode the block with the plain reader and compare dots or mixed inks. Others pin
// sizes, offsets and refusals, or hand small tables straight to the serializer. The last compares
// whole blocks by size and checksum. JobSpec defaults to a one-bit RGB job that builds a block, so
// a test names only what differs.
struct JobSpec {
  int32_t input_type = kInputRgb;
  int32_t output_type = 1;
  int32_t bits = 1;
  OZR_CPR_JOB_SETTING setting = {};
  OZR_CPR_OPTION option = {};
  int32_t mode = kModeSlut;
};

// Creation must succeed even where the job is to be refused; only StartJob's answer is compared
// with `result`. The instance is handed to its owner in either case.
InstancePointer Start(const ResourceMap& resources, JobSpec job, int32_t result = 0) {
  const OZR_CPR_IMAGE image{.input_type = job.input_type, .pixel_offset = 1, .h_size_max = 256};
  const OZR_CPR_HALFTONE halftone{.output_type = job.output_type,
                                  .intent_type = job.input_type == kInputCmyk ? 2 : 1,
                                  .ht_type = 3,
                                  .h_resolution = 600,
                                  .v_resolution = 600,
                                  .bit_per_color = job.bits};
  const OZR_CPR_HOST_FUNC host = HostWith(resources);
  OZR_CPR_INSTANCE* instance = nullptr;
  EXPECT_EQ(OZR_CPR_CreateInstanceEx(&instance, &image, &halftone, &job.option, &host, job.mode), 0);
  EXPECT_EQ(OZR_CPR_StartJob(instance, &job.setting), result);
  return InstancePointer(instance);
}

// The tag must be present, since the result of the search is dereferenced as it is. The reference
// points into `chunks` and is good only as long as that list.
const BlockChunk& Find(const std::vector<BlockChunk>& chunks, uint32_t tag) {
  return *std::find_if(chunks.begin(), chunks.end(),
                       [=](const BlockChunk& chunk) { return chunk.tag == tag; });
}

// As lists, whose dot models say that their amounts are to be summed.
HalftoneSetSpec Lists(std::vector<int32_t> bits) {
  return {.bits = std::move(bits),
          .nodes = 5,
          .as_lists = true,
          .rgb_positions = InitGridAxisTable(3, 64, 1),
          .cmyk_positions = InitGridAxisTable(4, 32, 1)};
}

// Inks 1 and 2 in two layers.
ResourceMap LayeredSet() {
  ResourceMap resources = MakeHalftoneSet(Lists({0x22}));
  DotModelSpec layered = ThreeDotSizes(), plain = ThreeDotSizes();
  layered.ink_codes = {1, 2};
  layered.weights = {1, 2, 3, 4, 5};
  // Halving comes before the copies are appended, so the two added rows are halved as well: five
  // rows for the five weights.
  for (auto& amounts : layered.amounts)
    for (uint16_t& amount : amounts) amount /= 2;
  layered.amounts.insert(layered.amounts.end(), {layered.amounts[1], layered.amounts[2]});
  plain.ink_codes = {3, 0};
  resources[kThreeDotSizes] = MakeDotModels({layered, plain});
  return resources;
}

// Every level of every ink, printed by the engine and by the block.
TEST(Slut, APrinterMakesTheEnginesDots) {
  struct Case {
    const char* name;
    ResourceMap resources;
    JobSpec job;
  };
  ResourceMap own_screens = MakeHalftoneSet();
  own_screens[kPhases] =
      MakePhases({{0, 1, 0, 0, 1, 0}, {0, 1, 3, 0, 1, 1}, {1, 2, 0, 0, 1, 5}, {0, 1, 7, 1, 4, 2}});
  ScreenSpec other = DispersedScreen();
  std::reverse(other.thresholds.begin(), other.thresholds.end());
  own_screens[7] = MakeScreen(other);
  // The set's own screen has to be copied to 8 before the map takes its place under kScreen. The
  // map ends in 8, 7, 8, 7, so the inks go by turns to the original screen and the reversed one.
  own_screens[8] = own_screens[kScreen];
  ByteWriter map;
  own_screens[kScreen] = map.Zeros(4).U32(0xB82EF9FC).U8(1).U8(4).Zeros(6).U16(8).U16(7).U16(8).U16(7).Take();
  JobSpec duty{.bits = 2};
  duty.option.multi_duty = {512, 1024, 700, 900};
  const Case cases[] = {
      {"one size", MakeHalftoneSet(), {}},
      {"three sizes by columns, with duty", MakeHalftoneSet(), duty},
      {"screens by ink", own_screens, {.setting = {.SmlFormat = 2}}},
      {"sums", MakeHalftoneSet(Lists({2})), {.bits = 2, .setting = {.SmlOrderType = 0}}},
      {"two layers", LayeredSet(), {.output_type = 11, .bits = 0x22}},
  };
  for (Case c : cases) {
    SCOPED_TRACE(c.name);
    // With this input type the planes hold ink amounts, so column x asks for level x and one call
    // covers all 256 levels.
    c.job.input_type = 104;
    const InstancePointer block_owner = Start(c.resources, c.job);
    c.job.mode = kModeHalftone;
    const InstancePointer engine = Start(c.resources, c.job);
    const auto chunks = ReadChunks(OZR_CPR_GetSlut(block_owner.get()));

    std::array<uint8_t, 256> levels;
    for (size_t i = 0; i < 256; ++i) levels[i] = static_cast<uint8_t>(i);
    const std::array<const uint8_t*, 4> input = {levels.data(), levels.data(), levels.data(), levels.data()};
    // The low four bits give the depth of a dot, so 0x22 gives 2. A row's 64 bytes hold 256 dots
    // at two bits each.
    const size_t inks = OZR_CPR_GetOutputColorOrder(engine.get()).size(), bits = c.job.bits & 15;
    std::vector<std::array<uint8_t, 64>> rows(inks);
    std::vector<uint8_t*> output;
    for (auto& row : rows) output.push_back(row.data());
    size_t wrong = 0;
    for (int32_t y = 0; y < 32; ++y) {
      const ConvertCall call{.input_buffer = input.data(), .h_size = 256, .v_position = y};
      ASSERT_EQ(OZR_CPR_Halftone(engine.get(), output.data(), nullptr, call), 0);
      for (uint32_t ink = 0; ink < inks; ++ink) {
        // Slots count from 1: ink 0 has its offset at 0x50001, its dots at 0x10001 and, at
        // 0x40111, the number of its screen. That number is added to 0x40010 to find the screen
        // itself, so inks can share one.
        const uint32_t slot = ink + 1;
        const ByteReader& offset = Find(chunks, 0x50000 + slot).body;
        const BlockDots dots = ReadBlockDots(Find(chunks, 0x10000 + slot).body);
        const BlockScreen screen =
            ReadBlockScreen(Find(chunks, 0x40010 + Find(chunks, 0x40101 + 16 * slot).body.U8(4)).body);
        for (uint32_t x = 0; x < 256; ++x) {
          // The leftmost dot is in the highest bits. At two bits, x = 5 starts at bit 10, two bits
          // into byte 1, so the byte is shifted right by 8 - 2 - 2 = 4 and masked with 3.
          const int code = rows[ink][x * bits / 8] >> (8 - bits - x * bits % 8) & ((1 << bits) - 1);
          wrong +=
              code != dots.Dot(x, screen.At(x + offset.U16(4), static_cast<uint32_t>(y) + offset.U16(6)));
        }
      }
    }
    EXPECT_EQ(wrong, 0u);
  }
}

// The inks of a pixel, mixed from the nodes around it.
std::vector<double> MixBlock(const std::vector<BlockChunk>& chunks, bool own_nodes,
                             const std::vector<uint8_t>& pixel) {
  // The tables are taken by position, not by tag: the block must begin with the colours, then the
  // input places, then the grid places.
  const BlockColours colours = ReadBlockColours(chunks[0]);
  const auto inputs = ReadBlockPlaces(chunks[1]), grid = ReadBlockPlaces(chunks[2]);
  std::vector<double> at;
  for (const uint8_t value : pixel) {
    const auto node = [&](size_t i) { return grid[i].node + grid[i].fraction; };
    // A place counts in nodes of the working grid. When the table keeps the resource's own nodes,
    // it is carried over by interpolating between the positions of two neighbouring grid nodes:
    // halfway between nodes at 1.0 and 1.5 is 1.25. The last grid node has no neighbour and uses
    // itself.
    const BlockPlace place = inputs[value];
    const size_t next = std::min<size_t>(place.node + 1, grid.size() - 1);
    at.push_back(own_nodes ? node(place.node) * (1 - place.fraction) + node(next) * place.fraction
                           : place.node + place.fraction);
  }
  std::vector<double> mixed(colours.inks);
  // One pass for each corner of the cell around the pixel, 8 for RGB and 16 for CMYK; bit `axis`
  // of `corner` picks the upper node on that axis. The corners' weights add up to 1.
  for (uint32_t corner = 0; corner < 1u << pixel.size(); ++corner) {
    double weight = 1;
    size_t node = 0;
    for (size_t axis = 0; axis < pixel.size(); ++axis) {
      const auto low = static_cast<uint32_t>(at[axis]);
      const uint32_t up = corner >> axis & 1;
      weight *= up ? at[axis] - low : 1 - (at[axis] - low);
      // The last input runs fastest: with 9 nodes per axis, nodes 1, 2, 3 give (1 * 9 + 2) * 9 + 3
      // = 102. On the last node the upper neighbour has weight 0, but its index must still stay
      // inside the table, hence the limit.
      node = node * colours.nodes + std::min(low + up, colours.nodes - 1);
    }
    // Two-byte values are brought to the engine's scale: 65280 / 256 = 255.
    for (size_t i = 0; i < mixed.size(); ++i)
      mixed[i] += weight * colours.values[node * colours.inks + i] / (colours.element_size == 2 ? 256 : 1);
  }
  return mixed;
}

// Output type 3: six inks, whose planes have another order than the rest of the block.
ResourceMap SixInks() {
  ResourceMap resources = MakeHalftoneSet({.nodes = 9});
  const auto inks_of = [](const uint8_t* rgb, uint8_t* inks) {
    // Each ink weighs the inputs differently, so planes in the wrong order show up as wrong
    // amounts. The largest sum, for i = 5 with all inputs at 255, gives 255 * 7 / 8 = 223 and fits
    // a byte.
    for (int i = 0; i < 6; ++i) inks[i] = static_cast<uint8_t>((rgb[i % 3] * (i + 1) + rgb[(i + 1) % 3]) / 8);
  };
  resources[kRgbTable] = MakeColorTable({.nodes = 9, .ink_codes = {1, 4, 2, 5, 3, 0}, .inks = inks_of});
  DotModelSpec dots = OneDotSize();
  dots.ink_codes = {1, 2, 3, 0, 4, 5};
  resources[kOneDotSize] = MakeDotModels(dots);
  resources[kPhases] = MakePhases(std::vector<std::array<uint8_t, 6>>(6, {0, 1, 0, 0, 1, 0}));
  return resources;
}

TEST(Slut, ColoursAreThoseOfTheEngine) {
  struct Case {
    ResourceMap resources;
    int32_t input_type, output_type;
    std::vector<std::vector<uint8_t>> pixels;
  };
  const Case cases[] = {
      {SixInks(), kInputRgb, 3, {{0, 0, 0}, {255, 255, 255}, {130, 9, 200}, {64, 65, 66}, {254, 1, 33}}},
      {MakeHalftoneSet({.nodes = 9}), kInputCmyk, 1, {{0, 0, 0, 0}, {255, 255, 255, 255}, {1, 254, 77, 130}}},
  };
  for (const Case& c : cases)
    for (const int32_t table_type : {0, 1})
      for (const int32_t element : {1, 2}) {
        SCOPED_TRACE(testing::Message() << c.input_type << " " << table_type << " " << element);
        const JobSpec job{.input_type = c.input_type,
                          .output_type = c.output_type,
                          .setting = {.InkElement = element, .SlutTableType = table_type}};
        const InstancePointer owner = Start(c.resources, job);
        const auto chunks = ReadChunks(OZR_CPR_GetSlut(owner.get()));
        // The engine's job keeps the default settings, so the same reference serves both table
        // types and both element sizes.
        const InstancePointer engine = Start(
            c.resources, {.input_type = c.input_type, .output_type = c.output_type, .mode = kModeHalftone});
        const auto order = OZR_CPR_GetOutputColorOrder(engine.get());
        const std::vector<int32_t> planes = OZR_LookupInkSet(c.output_type, 1, 0)->plane_list;
        for (const std::vector<uint8_t>& pixel : c.pixels) {
          std::array<uint8_t, 6> inks;
          ASSERT_EQ(OZR_CPR_ConvertSample(engine.get(), pixel.data(), inks.data()), 0);
          const std::vector<double> mixed = MixBlock(chunks, table_type == 0, pixel);
          for (size_t plane = 0; plane < planes.size(); ++plane) {
            // The block's planes follow plane_list while the engine answers in output order, so
            // planes are matched by ink code. The mix keeps fractions where the engine gives whole
            // bytes, which the tolerance allows for.
            const auto ink = std::find(order.begin(), order.end(), planes[plane]) - order.begin();
            EXPECT_NEAR(mixed[plane], inks[static_cast<size_t>(ink)], 1.5) << plane;
          }
        }
      }
}

TEST(Slut, IsWholeAndTellsItsSizes) {
  const InstancePointer owner = Start(MakeHalftoneSet({.nodes = 3}), {.setting = {.InkElement = 2}});
  const auto block = OZR_CPR_GetSlut(owner.get());
  std::vector<std::pair<uint32_t, size_t>> sizes;
  for (const BlockChunk& chunk : ReadChunks(block)) sizes.emplace_back(chunk.tag, chunk.body.size());
  // The sizes follow from the content. Three nodes on three axes make 27 nodes of 4 inks at 2
  // bytes, behind 28 bytes of heads; 256 input places of 4 bytes make 28 + 1024 = 1052; 256
  // thresholds of 2 bytes make 16 + 512 = 528.
  const std::vector<std::pair<uint32_t, size_t>> expected = {
      {0x1010, 28 + 27 * 8}, {0x30001, 1052}, {0x30002, 284}, {0x20001, 156}, {0x10001, 560},
      {0x10002, 560},        {0x10003, 560},  {0x10004, 560}, {0x40000, 8},   {0x40010, 528},
      {0x40111, 8},          {0x40121, 8},    {0x40131, 8},   {0x40141, 8},   {0x50001, 8},
      {0x50002, 8},          {0x50003, 8},    {0x50004, 8},   {0, 0}};
  EXPECT_EQ(sizes, expected);
  std::vector<uint8_t> copy(block.begin(), block.end());
  // The checksum in bytes 20 to 23 is taken over the whole block with these four bytes at 0, so
  // they are cleared in a copy first.
  for (size_t i = 20; i < 24; ++i) copy.at(i) = 0;
  EXPECT_EQ(Crc32(copy), ByteReader(block).U32(20));
  const char digits[] = "123456789";
  EXPECT_EQ(Crc32({reinterpret_cast<const uint8_t*>(digits), 9}), 0xCBF43926);

  OZR_CPR_SLUT_GENERAL_VALUE summary;
  ASSERT_EQ(OZR_CPR_GetSlutGeneralValue(owner.get(), summary), 0);
  EXPECT_EQ(summary.SlutTotalSize, block.size());
  EXPECT_EQ(summary.LutSize, 28 + 27 * 8);
  // One ink's share: 27 values of 2 bytes make 54, which is rounded up to 56.
  EXPECT_EQ(summary.LutSizePerColor, 28 + 56);
  EXPECT_EQ(summary.LutGridOffset, 8);
  EXPECT_EQ(summary.SmlSizePerColor[3], 560);
  EXPECT_EQ(summary.DitherSize, std::vector<int32_t>{528});

  const InstancePointer engine = Start(MakeHalftoneSet({.nodes = 3}), {.mode = kModeHalftone});
  EXPECT_EQ(OZR_CPR_GetSlutGeneralValue(engine.get(), summary), 1150001);
  EXPECT_TRUE(OZR_CPR_GetSlut(engine.get()).empty());
}

TEST(Slut, ColourTablesAreNotSharedWithJobsThatNeedOtherPartsOfThem) {
  const ResourceMap resources = MakeHalftoneSet({.nodes = 3});
  // The block job starts first and stays alive, so a colour table found again by its resource
  // alone would reach the other two without nodes. The third job builds a block as well, but on
  // the working grid, and can still convert.
  const InstancePointer block = Start(resources, {}), engine = Start(resources, {.mode = kModeHalftone}),
                        on_nodes = Start(resources, {.setting = {.SlutTableType = 1}});
  const uint8_t grey[] = {9, 9, 9};
  std::array<uint8_t, 4> inks;
  EXPECT_NE(OZR_CPR_ConvertSample(block.get(), grey, inks.data()), 0);  // it has no nodes to read
  EXPECT_EQ(OZR_CPR_ConvertSample(engine.get(), grey, inks.data()), 0);
  EXPECT_EQ(OZR_CPR_ConvertSample(on_nodes.get(), grey, inks.data()), 0);
  uint8_t* const output[8] = {};
  EXPECT_NE(OZR_CPR_Halftone(on_nodes.get(), output, nullptr, {}), 0);
}

TEST(Slut, RefusesWhatABlockCannotHold) {
  const ResourceMap resources = MakeHalftoneSet({.nodes = 2});
  JobSpec factor{.input_type = kInputCmyk};
  factor.option.multi_duty.fill(-1);
  // The 16 characters go in without an end mark, and the factor follows in entry 4. Below, the
  // same factor passes once the table lies on the working grid, and the resource's own nodes pass
  // once the factor is full duty.
  std::memcpy(factor.option.multi_duty.data(), "DUTY_FACTOR_MODE", 16);
  factor.option.multi_duty[4] = 512;
  Start(resources, factor,
        60007);  // the factor belongs to the inputs, which the resource's own nodes precede
  factor.setting.SlutTableType = 1;
  Start(resources, factor);
  factor.option.multi_duty[4] = kFullDuty;
  factor.setting.SlutTableType = 0;
  Start(resources, factor);

  ResourceMap odd = resources;
  // A screen 5 wide passes in the default order and is refused with DitherOrderType 1.
  odd[kScreen] = MakeScreen({.width = 5, .height = 4, .thresholds = std::vector<uint16_t>(20)});
  Start(odd, {});
  Start(odd, {.setting = {.DitherOrderType = 1}}, 60007);
  odd[kScreen].resize(40);
  Start(odd, {}, 60007);

  ResourceMap white = resources;  // with ink code 17, which no printer knows
  white[kRgbTable] = MakeColorTable({.nodes = 2, .ink_codes = {1, 2, 3, 0, 17}, .inks = [](auto*, auto*) {}});
  DotModelSpec dots = OneDotSize();
  dots.ink_codes.push_back(17);
  white[kOneDotSize] = MakeDotModels(dots);
  white[kPhases] = MakePhases(std::vector<std::array<uint8_t, 6>>(5, {0, 1, 0, 0, 1, 0}));
  // The engine accepts these resources, which ties the refusal on the next line to the block.
  Start(white, {.output_type = 24, .mode = kModeHalftone});
  Start(white, {.output_type = 24}, 60007);
}

// ---- Blocks of hand-made tables

struct OneInk {
  EngineJob job;
  SlutTables tables;
  // One ink with one dot size: weight 7, amount 9 at all 256 levels, evenly spaced level positions
  // and one 2 by 2 screen. A test changes fields and calls Body, which serializes anew each time.
  OneInk() {
    job.halftone.output_type = 0;
    job.ink_set = *OZR_LookupInkSet(0, 1, 0);
    tables.inks.resize(1);
    tables.inks[0].dots = {{7}, std::vector<int32_t>(256, 9)};
    for (int32_t level = 0; level < 256; ++level) tables.inks[0].level_positions.push_back(level * 256);
    tables.screens = {{{2, 2, 0, 0, {1, 2, 3, 4}}}, {0}, {{0, 0}}};
  }
  std::vector<uint8_t> Body(uint32_t tag, const OzrResourceSet& set = {}) {
    const Slut slut = OZR_SerializeSlut(job, set, tables);
    // The reader is copied out of the chunk list, which ends with this statement. The bytes belong
    // to `slut`, so they are copied in turn before the method returns.
    const auto bytes = Find(ReadChunks(slut.block), tag).body;
    const auto all = bytes.Bytes(0, bytes.size());
    return {all.begin(), all.end()};
  }
};

TEST(Slut, APrinterThatCorrectsItsDotsGetsItsPlacesAndCurves) {
  OneInk ink;
  ink.job.setting.SmlDirectCalib = 0;
  ink.tables.inks[0].corrections = {{{5, 6}, {0, 128, 255, 64}}};
  ink.tables.inks[0].level_positions[3] = 700;
  const std::vector<uint8_t> body = ink.Body(0x10004);
  const ByteReader reader(body);
  EXPECT_EQ(reader.U16(44), 70);             // the weight
  EXPECT_EQ(reader.U32(28), 46u);            // amounts
  EXPECT_EQ(reader.U32(32), 46u + 512);      // places of the measured values
  EXPECT_EQ(reader.U32(36), 46u + 512 + 4);  // lines
  EXPECT_EQ(reader.U32(40), 46u + 512 + 14);
  // The places 5 and 6 stand behind two bytes of their own, the line's four numbers behind a 1.
  // The line's numbers take two bytes, low byte first, so 128, 0 is 128.
  const auto blocks = reader.Bytes(558, 14);
  EXPECT_EQ(std::vector<uint8_t>(blocks.begin(), blocks.end()),
            (std::vector<uint8_t>{2, 1, 5, 6, 1, 0, 0, 0, 128, 0, 255, 0, 64, 0}));
  EXPECT_EQ(reader.U32(572), 0x00100100u);
  EXPECT_EQ(reader.U16(576 + 6), 700);
  EXPECT_EQ(body.size(), 576u + 512);

  // With SmlDirectCalib at 1 the long form leaves out corrections and level positions although the
  // tables hold them: 46 + 512 = 558, filled up to 560. The short form carries them regardless,
  // behind a head of 28 bytes.
  ink.job.setting.SmlDirectCalib = 1;
  EXPECT_EQ(ink.Body(0x10004).size(), 560u);
  ink.job.setting.SmlFormat = 2;
  EXPECT_EQ(ink.Body(0x10004).size(), 28u + 2 + 512 + 4 + 10 + 516);
}

TEST(Slut, GreyTablesStandInTheBlockOrInTheDots) {
  struct Case {
    int32_t form, direct;
    size_t size, crc_at;
  };
  for (const Case& c : {Case{1, 1, 16 + 512, 8}, Case{2, 0, 28 + 512, 12}, Case{2, 1, 28 + 256, 12}}) {
    SCOPED_TRACE(testing::Message() << c.form << " " << c.direct);
    OneInk ink;
    ink.job.setting.SlutGreyForm = c.form;
    ink.job.setting.SmlDirectCalib = c.direct;
    OzrResourceSet set;
    // 70000 is more than two bytes hold, so it has to be limited. Cut to its low 16 bits it would
    // be 4464, with 17 as the high byte, and the check for 255 at the end of the body would fail
    // in the forms with two-byte amounts.
    set.grey = GreyLut{std::vector<int32_t>(256, 70000), 1};
    std::vector<uint8_t> body = ink.Body(0x20, set);
    EXPECT_EQ(body.size(), c.size);
    EXPECT_NE(ByteReader(body).U32(c.crc_at), 0u);
    EXPECT_EQ(body.back(), 255);  // the last level, or full ink
    EXPECT_EQ(ink.Body(0x20001, set).size(), 284u);
  }
}

// ---- The bytes themselves: sizes and checksums of the blocks that a plain model of the format makes

TEST(Slut, EveryFormHasItsExactBytes) {
  struct Case {
    const char* name;
    int32_t output_type, bits;
    std::function<void(HandMadeJob&, OZR_CPR_JOB_SETTING&)> change;
    size_t size;
    uint32_t checksum;
  };
  const auto device_inks = [](HandMadeJob& job, auto&) { job.kind = 0; };
  const Case cases[] = {
      {"colours on the resource's nodes", 1, 1, [](auto& job, auto&) { job.nodes[50] = 7; }, 3436,
       0x539A8603},
      {"colours on the working grid, all inputs, short form with corrections", 2, 1,
       [](auto& job, auto& setting) {
         // This replaces the whole setting, so fields not named here go back to their defaults.
         setting = {.InkElement = 2, .SlutTableType = 1, .SmlFormat = 2, .GridTableType = 256};
         job.context.lut.node_positions = {0, 60, 255};
         job.AddCorrections();
         job.job.params.multi_duty = {512, 700, 1100};
       },
       5778, 0xB5310735},
      {"device inks with duty and double gamma", 1010, 1,
       [](auto& job, auto&) {
         job.kind = 0;
         job.job.params.multi_duty[3] = 900;
         job.context.dot_models.inks[1].double_gamma = {120, 110};
       },
       6080, 0x7EE142D4},
      {"two layers that the printer corrects, by columns and as sums", 55, 0x22,
       [](auto& job, auto& setting) {
         job.kind = 0;
         setting.SmlDirectCalib = setting.SmlOrderType = 0;
         job.context.dot_models.cumulative = 1;
         job.AddCorrections(2);
         job.job.params.multi_duty = {512, 700, 1100, 1024, 1024, 4096};
       },
       16520, 0x790215FE},
      {"a size alone that the printer corrects", 0, 1,
       [](auto& job, auto& setting) {
         job.kind = 0;
         setting.SmlDirectCalib = 0;
         job.AddCorrections();
         job.levels.back() = 255;
       },
       692, 0xF5818B17},
      {"grey table of the first form", 1, 1,
       [](auto& job, auto& setting) {
         job.MakeGrey();
         setting.SlutGreyForm = 1;
       },
       4844, 0x1F7D3439},
      {"grey table in the dots", 2, 2, [](auto& job, auto&) { job.MakeGrey(); }, 5548, 0xAC5E9C34},
      {"grey table beside the dots", 2, 2,
       [](auto& job, auto& setting) {
         job.MakeGrey();
         setting.SmlDirectCalib = 0;
       },
       6828, 0x8E4F932A},
      {"shifted screens in pairs of rows", 1, 1,
       [](auto& job, auto& setting) {
         job.kind = 0;
         setting.DitherOrderType = 1;
         // Four copies of one tile: the first stays unshifted, the others are shifted across, down
         // and both ways.
         job.tiles.resize(4, job.tiles[0]);
         job.tiles[1].x_shift = 1;
         job.tiles[2].y_shift = 2;
         job.tiles[3].x_shift = job.tiles[3].y_shift = 3;
         job.phases[2] = 9, job.phases[5] = 8;
       },
       2648, 0x07413967},
      {"inks 4 to 23", 50, 1, device_inks, 7280, 0x64C44D48},
      {"inks 24 and 25", 53, 1, device_inks, 3680, 0x7E7481D7},
      {"inks 8 and 21", 58, 1, device_inks, 6080, 0xF4356EEA},
      {"inks 12 and 13", 54, 1, device_inks, 3680, 0x2147D010},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    HandMadeJob job(c.output_type, c.bits);
    job.job.mode = kModeSlut;
    // The change comes before Build, so that the resource set and the job agree. A wrong size
    // points to another layout, a wrong checksum at the right size to other bytes within it.
    c.change(job, job.job.setting);
    const OzrResourceSet set = job.Build();
    const std::vector<uint8_t> block = OZR_CreateSlut(job.job, job.context, set).block;
    EXPECT_EQ(block.size(), c.size);
    EXPECT_EQ(Crc32(block), c.checksum);
  }
}

}  // namespace
}  // namespace qxhr
