// Printers that halftone by themselves: pixels and tables reach them so that they print what the engine
// would.
#include <gtest/gtest.h>

#include <array>

#include "halftone/engine/slut_reader.h"
#include "qxhr/params.h"
#include "tests/sample_host.h"

namespace qxhr {
namespace {

// Prints small pictures through a sample host with the VSL3 spool type and checks what arrives:
// the dots, the table block, the pixels, the ink estimate and the paper size. Flat makes the
// pictures of one colour, repeating the first levels for every pixel. Tables fetches the block
// that belongs to a page, and the tests call it after the page has started and before it ends.
// CountDots turns a printed page into numbers to compare. Most expected values are exact, so a
// change to the tables or the halftoning shows up here.
Image Flat(int32_t size, std::array<int, 4> levels, int32_t bytes) {
  return Image(size, size, bytes, [=](int, int, int i) { return levels[static_cast<size_t>(i)]; });
}

// Asks twice: first with null data for the size, then for the bytes. The first result is not
// checked; a size still at 0 gives an empty block.
std::vector<uint8_t> Tables(SampleHost& host) {
  int32_t size = 0;
  QXHR_PrvGetValue(host.instance, kParamScreenTable, nullptr, &size);
  std::vector<uint8_t> block(static_cast<size_t>(size));
  if (size > 0) host.Must(QXHR_PrvGetValue(host.instance, kParamScreenTable, block.data(), &size));
  return block;
}

// Counts the places with a dot of any size, in the order C, M, Y, K.
std::vector<int64_t> CountDots(const PrintedPage& page) {
  std::vector<int64_t> dots;
  for (const char ink : {'C', 'M', 'Y', 'K'}) {
    dots.push_back(0);
    for (int y = 0; y < page.height(); ++y)
      for (int x = 0; x < page.width(); ++x) dots.back() += page.Dot(static_cast<uint8_t>(ink), x, y) != 0;
  }
  return dots;
}

TEST(Vsl3, ThePrinterMakesTheSameDots) {
  using Dots = std::vector<int64_t>;
  // The page has 64 x 64 = 4096 places. For grey 128, cyan covers 820 of them (0.20) and black
  // 1526 (0.37), which leaves 0.80 x 0.63 = 0.50 of the red light, as 128 / 255 does. Two layers
  // must give the same dots as the plain mode.
  const struct {
    SampleMode mode;
    std::array<int, 4> rgb;
    Dots dots;
  } kCases[] = {{{}, {128, 128, 128}, {820, 820, 820, 1526}},
                {{}, {200, 60, 30}, {595, 3036, 3566, 338}},
                {kTwoLayers, {128, 128, 128}, {820, 820, 820, 1526}}};
  for (const auto& c : kCases) {
    SampleHost host({.mode = c.mode, .spool_type = QXHR_SPOOL_VSL3});
    const PrintedPage page = host.Print(Flat(64, c.rgb, 3));
    EXPECT_EQ(CountDots(page), c.dots);
    EXPECT_EQ(page.doubled(), 0);
  }
}

TEST(Vsl3, TheTableBlockIsPutTogether) {
  // In the first case the 19 chunk bodies add up to 274184 bytes, and 8 more for each chunk make
  // 274336. Two layers add one chunk of 8208, so 8216 bytes in all. The last case has no chunk
  // list, and only its size is checked.
  const struct {
    SampleMode mode;
    int32_t pixel_bytes;
    size_t size;
    uint32_t checksum;
    std::vector<size_t> chunks;
  } kCases[] = {{{},
                 3,
                 274336,
                 0xD6494CF0,
                 {262172, 1052, 284, 156, 560, 560, 560, 560, 8, 8208, 8, 8, 8, 8, 8, 8, 8, 8, 0}},
                {kTwoLayers, 3, 282552, 0xA06A1ABE, {262172, 1052, 284, 156, 560, 560, 560, 560, 8, 8208,
                                                     8208,   8,    8,   8,   8,   8,   8,   8,   8, 0}},
                {{}, 4, 8400608, 0, {}}};
  for (const auto& c : kCases) {
    // The block for 4-byte pixels is about eight times as large as this ring, and must still reach
    // the paper whole.
    SampleHost host({.mode = c.mode, .ring_megabytes = 1, .spool_type = QXHR_SPOOL_VSL3});
    host.Must(QXHR_StartJob(host.instance));
    host.Must(host.StartPage(Flat(64, {}, c.pixel_bytes)));
    const std::vector<uint8_t> block = Tables(host);
    ASSERT_EQ(block.size(), c.size);
    host.Must(QXHR_EndPage(host.instance, 1));
    host.Must(QXHR_EndJob(host.instance));
    EXPECT_EQ(host.Paper().raster().table_bytes(), c.size);
    if (c.chunks.empty()) continue;
    EXPECT_EQ(ByteReader(block).U32(20), c.checksum);
    std::vector<size_t> chunks;
    for (const BlockChunk& chunk : ReadChunks(block)) chunks.push_back(chunk.body.size());
    EXPECT_EQ(chunks, c.chunks);
  }
}

// The second colour table is for the ink planes beside a CMYK picture, or for a page of them.
TEST(Vsl3, InkPlanesOf16BitsGetAColourTable) {
  PrintModeFile modes = SampleVsl3PrintModes();
  modes.Define(IntParam(kParamInkPlanes16Bit, 1));
  modes.Define(IntParam(kParamSpotColorMode, 1));
  const std::string path = SampleFolder() + "wide_inks.pmi";
  WriteWholeFile(path, modes.Image());
  // The image structures hold the addresses of these three, so they must outlive every StartPage
  // call below.
  int32_t cmyk = QXHR_CH_CMYK, cyan = kSampleCyan, all = QXHR_INKS_ALL;
  const IMAGE_INFO picture{600, 600, 64, 64, QXHR_DATA_CMYK, 1, &cmyk, 4};
  const IMAGE_INFO layer{600, 600, 64, 64, QXHR_DATA_INKS, 1, &cyan, 1};
  const IMAGE_INFO inks{600, 600, 64, 64, QXHR_DATA_INKS, 1, &all, 4};
  // Just the first two chunk tags are compared. A CMYK picture brings 0x1030 and ink planes bring
  // 0x103A, in that order when a page has both; with only one of them, 0x30001 comes second.
  const struct {
    std::vector<IMAGE_INFO> images;
    std::vector<uint32_t> tables;
  } kCases[] = {
      {{picture}, {0x1030, 0x30001}}, {{picture, layer}, {0x1030, 0x103A}}, {{inks}, {0x103A, 0x30001}}};
  for (auto c : kCases) {
    SampleHost host({.spool_type = QXHR_SPOOL_VSL3, .settings = {{"PM5", path}}});
    host.Must(QXHR_StartJob(host.instance));
    BASE_INFO base{};
    base.paper_size_id = 1;
    CONV_INFO conversion{0, 1, &all, kSampleFromCmyk, 0, nullptr};
    host.Must(QXHR_StartPage(host.instance, &base, static_cast<int32_t>(c.images.size()), c.images.data(), 1,
                             &conversion));
    const std::vector<BlockChunk> chunks = ReadChunks(Tables(host));
    for (size_t i = 0; i < 2; ++i) EXPECT_EQ(chunks[i].tag, c.tables[i]) << c.images.size();
  }
}

// What the printer gets is limited already; black is made of the other inks.
TEST(Vsl3, InkPagesKeepToTheInkLimit) {
  constexpr int32_t kPeak = 729;
  // At 255 the three colours are held to 0xD5, or 213, while at 128 they pass unchanged as 0x80.
  // Black comes out at about 0.3 of each colour, although its own plane is empty.
  const struct {
    int level;
    std::vector<uint8_t> pixel;  // C, M, Y, K
    int32_t peak;
  } kCases[] = {{255, {0xD5, 0xD5, 0xD5, 0x40}, 2496}, {128, {0x80, 0x80, 0x80, 0x26}, 1500}};
  for (const auto& c : kCases) {
    SampleHost host({.mode = kInkLayers, .threads = 3, .spool_type = QXHR_SPOOL_VSL3});
    Image planes = Flat(64, {0, c.level, c.level, c.level}, 4);  // K, C, M, Y
    planes.data_type = QXHR_DATA_INKS;
    const PrintedPage page = host.Print(planes);
    for (const auto& [y, line] : page.raster().lines())
      for (size_t i = 0; i < line.pixels.size(); ++i)
        ASSERT_EQ(line.pixels[i], c.pixel[i % 4]) << y << " " << i;
    EXPECT_EQ(host.Get(kPeak), std::vector{c.peak});
  }
}

// Prints one picture with both spool types and lets the ink amounts differ by 1 percent: 500 for
// the page of commands allows 495 to 505 for VSL3.
TEST(Vsl3, AnInkEstimateCostsLikeAPageOfCommands) {
  const Image picture(300, 200, 3, [](int x, int y, int i) { return (x + i * 40) * (y + 50) / 300; });
  for (const SampleMode& mode : {SampleMode{}, SampleMode{SampleMode::kScreening, 2}, kTwoLayers}) {
    std::vector<int32_t> amounts[2];
    for (const int32_t type : {QXHR_SPOOL_COMMANDS, QXHR_SPOOL_VSL3}) {
      SampleHost host({.mode = mode, .threads = 2, .spool_type = type});
      host.Set(SampleHost::kEstimateInk, 1);
      host.Print(picture);
      // The comparison is the index: 0 for commands, 1 for VSL3.
      amounts[type == QXHR_SPOOL_VSL3] = host.Get(SampleHost::kInkAmounts);
    }
    ASSERT_EQ(amounts[0].size(), 4u);
    for (size_t i = 0; i < 4; ++i) {
      // Two amounts of 0 would pass the next check, so this one makes sure that ink was counted at
      // all.
      EXPECT_GT(amounts[0][i], 0);
      EXPECT_NEAR(amounts[1][i], amounts[0][i], 0.01 * amounts[0][i]) << "mode " << mode.number();
    }
  }
}

// The printer scales the pixels itself.
TEST(Vsl3, AnyResolutionIsPrinted) {
  // Each resolution runs with and without a stacked layer. The raster line must carry the
  // picture's own dpi in both cases, but dots appear on the page only with a layer.
  for (const int32_t layers : {0, 1})
    for (const int32_t dpi : {300, 400, 1200}) {
      SampleHost host({.spool_type = QXHR_SPOOL_VSL3});
      host.Set(SampleHost::kEstimateInk, 1);  // counts dots
      int32_t count = layers;
      host.Must(QXHR_PrvSetValue(host.instance, kParamStackedLayerCount, &count, 1));
      Image image = Flat(64, {128, 128, 128}, 3);
      image.dpi = dpi;
      const PrintedPage page = host.Print(image);
      EXPECT_EQ(page.raster().lines().at(0).resolution, dpi);
      EXPECT_EQ(page.width() > 0, layers == 1) << "without layers there are no tables";
    }
}

TEST(Vsl3, ThePrinterLearnsItsPaper) {
  SampleHost host({.spool_type = QXHR_SPOOL_VSL3});
  host.Print(Flat(64, {}, 3));
  // Built from both ends of the buffer, so zero bytes among the commands do not cut the text short
  // before the search.
  const std::string commands(host.commands.begin(), host.commands.end());
  const size_t at = commands.find("\x1b(S");
  ASSERT_NE(at, std::string::npos);
  // The sizes start 5 bytes after the match: 3 bytes of the command itself and 2 more. The two
  // 32-bit numbers then lie at 5 to 8 and 9 to 12.
  const ByteReader size(std::span(host.commands).subspan(at + 5));
  EXPECT_EQ(size.I32(0), 4818);
  EXPECT_EQ(size.I32(4), 6873);
}

}  // namespace
}  // namespace qxhr
