// What the host sends is what the paper shows: every dot of black-and-white pages, whatever the way it takes.
#include <gtest/gtest.h>

#include <chrono>
#include <random>
#include <thread>

#include "qxhr/params.h"
#include "tests/sample_host.h"

namespace qxhr {
namespace {

const SampleMode kOnePass{SampleMode::kScreening, 1, 0}, kInterleaved{SampleMode::kScreening, 1, 1};

// Black strokes of all lengths on white, with blank lines between them.
Image TextImage(int32_t width, int32_t height) {
  // The seed is fixed, so two calls with the same size give the same image, and a failure can be
  // repeated.
  std::mt19937 random(7);
  std::vector<bool> black(static_cast<size_t>(width) * static_cast<size_t>(height));
  // About one line in three stays blank. In the others strokes of up to 29 dots follow each other
  // with gaps of 1 to 60. The inner loop moves x itself to the stroke's end, so strokes don't
  // overlap, and the last one is cut at the width.
  for (int32_t y = 0; y < height; ++y)
    if (random() % 3)
      for (size_t x = random() % 40; x < static_cast<size_t>(width); x += 1 + random() % 60)
        for (size_t end = std::min<size_t>(x + random() % 30, static_cast<size_t>(width)); x < end; ++x)
          black[static_cast<size_t>(y) * static_cast<size_t>(width) + x] = true;
  return Image(width, height, 3, [&](int x, int y, int) {
    return black[static_cast<size_t>(y) * static_cast<size_t>(width) + static_cast<size_t>(x)] ? 0 : 255;
  });
}

// Black dots where the image is black, `scale` dots for a pixel; nothing else anywhere.
void ExpectText(Image image, const PrintedPage& page, int32_t scale = 1) {
  // Pure black must come from the black ink alone, although the image is sent as RGB.
  EXPECT_EQ(page.inks(), std::vector<uint8_t>{'K'});
  EXPECT_EQ(page.doubled(), 0);
  EXPECT_EQ(page.lost(), 0);
  // Blank edges needn't be part of the page, so it may be smaller than the image but not larger.
  // The loop below still goes over the full image.
  EXPECT_LE(page.width(), image.width * scale);
  EXPECT_LE(page.height(), image.height * scale);
  // Each dot is held against the pixel it came from: at scale 2 the dots 4 and 5 both look at
  // pixel 2, whose first byte is at 6. One channel is enough for black and white.
  for (int32_t y = 0; y < image.height * scale; ++y)
    for (int32_t x = 0; x < image.width * scale; ++x)
      ASSERT_EQ(page.Dot('K', x, y) != 0, image.Line(y / scale)[x / scale * 3] == 0) << x << ", " << y;
}

// The sizes are odd on purpose of the check: 301 dots end within a byte, and 203 lines don't
// divide evenly into most of the band heights below.
TEST(Pages, TextComesBackDotForDot) {
  const Image text = TextImage(301, 203);
  struct Case {
    SampleMode mode;
    int32_t threads;
    // Heights of the bands. The list may be shorter than the page: 17, 50, 1 and 2 make only 70 of
    // the 203 lines, and the page still has to come out whole.
    std::vector<int32_t> bands;
    int32_t spool_type = QXHR_SPOOL_COMMANDS;
  };
  for (const Case& c : {Case{kOnePass, 1, {203}}, Case{kOnePass, 1, {1}}, Case{kOnePass, 8, {64}},
                        Case{kOnePass, 3, {17, 50, 1, 2}}, Case{kInterleaved, 1, {203}},
                        Case{kInterleaved, 8, {33, 20}}, Case{{SampleMode::kScreening, 2, 1}, 2, {100}},
                        Case{kTwoLayers, 8, {33, 20}}, Case{kOnePass, 2, {19}, QXHR_SPOOL_DIRECT_6},
                        Case{{SampleMode::kScreening, 2, 1}, 1, {64}, QXHR_SPOOL_DIRECT_6},
                        Case{kInterleaved, 2, {19}, QXHR_SPOOL_DIRECT_7},
                        Case{{SampleMode::kScreening, 2, 0}, 1, {64}, QXHR_SPOOL_DIRECT_7}}) {
    SCOPED_TRACE(testing::Message() << "mode " << c.mode.number() << ", threads " << c.threads
                                    << ", bands of " << c.bands[0] << ", type " << c.spool_type);
    SampleHost host({.mode = c.mode, .threads = c.threads, .spool_type = c.spool_type});
    ExpectText(text, host.Print(text, c.bands));
  }
}

TEST(Pages, ImagesOfOtherResolutionsKeepTheirSize) {
  Image text = TextImage(150, 101);
  text.dpi = 300;
  SampleHost host({.mode = kInterleaved, .threads = 4});
  // At 300 dpi a pixel becomes 2 by 2 dots of the 600 dpi page, so text can still be checked dot
  // for dot.
  ExpectText(text, host.Print(text, {19}), 2);
  for (const int32_t dpi : {400, 1200}) {
    // Here a pixel isn't a whole number of dots, so the image is all black and only the size of
    // the page is left to check.
    Image black(150, 101, 3, [](int, int, int) { return 0; });
    black.dpi = dpi;
    const PrintedPage page = host.Print(black, {19});
    // The width is rounded down and the height up. At 400 dpi 150 by 101 pixels become 225 by 152
    // dots (151.5 before rounding), at 1200 dpi 75 by 51 (50.5).
    const int32_t width = 150 * 600 / dpi, height = (101 * 600 + dpi - 1) / dpi;
    ExpectText(Image(width, height, 3, [](int, int, int) { return 0; }), page);
  }
}

TEST(Pages, LeftOutBandsStayWhite) {
  for (const SampleMode& mode : {kOnePass, kInterleaved, kTwoLayers}) {
    SampleHost host({.mode = mode, .threads = 2});
    Image text = TextImage(200, 300);
    host.Must(QXHR_StartJob(host.instance));
    host.Must(host.StartPage(text));
    // The bands leave out the top, two stretches in between and the bottom. One gap is only 5
    // lines high, and the lines from 261 on are missing when the page ends.
    for (const auto& [top, bottom] : {std::pair(31, 60), std::pair(171, 200), std::pair(205, 261)})
      host.Must(host.Band(text, top, bottom));
    // With the page ended, the lines that weren't sent are painted white in the image, which turns
    // it into what the paper should show.
    host.Must(QXHR_EndPage(host.instance, 1));
    for (const auto& [top, bottom] :
         {std::pair(0, 31), std::pair(60, 171), std::pair(200, 205), std::pair(261, 300)})
      std::fill(text.Line(top), text.Line(bottom), 255);
    ExpectText(text, host.Paper());
  }
}

TEST(Pages, BannersGoOnWhereTheLastPageEnded) {
  for (const SampleMode& mode : {kOnePass, kInterleaved, kTwoLayers}) {
    SampleHost host({.mode = mode, .threads = 3});
    host.Set(SampleHost::kBannerMode, 1);
    host.Set(SampleHost::kPaperSource, 3);  // a roll
    Image text = TextImage(90, 101);
    host.Must(QXHR_StartJob(host.instance));
    for (const int32_t lines : {33, 40, 101}) host.PrintPage(text, {lines});
    // A narrower page in the middle shows that the next one goes on at the left edge and below it:
    // its 37 lines end at 340, and the last page ends at 441.
    Image shorter(80, 37, 3, [&](int x, int y, int) { return text.Line(y)[x * 3]; });
    host.PrintPage(shorter);
    host.PrintPage(text);
    host.Set(SampleHost::kBannerMode, 0);  // for later jobs; this one's paper still has to come out
    host.Must(QXHR_EndJob(host.instance));
    // The paper comes out with a form feed, followed by a printer reset, as the very last bytes of
    // the job.
    EXPECT_TRUE(std::ranges::equal(std::span(host.commands).last(3), std::string("\f\x1b@")));
    const auto line = [](int y) { return y < 303 ? y % 101 : y < 340 ? y - 303 : y - 340; };
    ExpectText(Image(90, 441, 3,
                     [&](int x, int y, int) {
                       // The shorter page is only 80 dots wide, so the paper beside it stays
                       // white.
                       const bool is_blank = x >= 80 && y >= 303 && y < 340;
                       return is_blank ? 255 : text.Line(line(y))[x * 3];
                     }),
               host.Paper());
  }
}

// An interleaving mode prints a sheet to its end: what should go on there is refused at its start.
TEST(Pages, BannersThatInterleaveNeedARoll) {
  // No paper source is set here, unlike in the other banner tests, so the first page is printed
  // but can't be followed by another.
  SampleHost host({.mode = kInterleaved, .settings = {{"OR", "./log"}}});
  host.Set(SampleHost::kBannerMode, 1);
  Image text = TextImage(90, 101);
  host.Must(QXHR_StartJob(host.instance));
  host.PrintPage(text);
  // Tried twice, since a refusal must not clear the way for the next attempt.
  for (int page = 0; page < 2; ++page) {
    EXPECT_NE(host.StartPage(text), 0u);
    EXPECT_NE(host.ErrorText().find("on a roll (paper source 3)"), std::string::npos) << host.ErrorText();
  }
  host.Must(QXHR_EndJob(host.instance));
  // Only the first page is on the paper, and it is complete in spite of the two refusals.
  ExpectText(text, host.Paper());
}

// What the host did to another page, or what became of it.
TEST(Pages, OnARollShowNoTroubleOfOthers) {
  // With no threads the page start fails over its parameters. The count is set to 2 afterwards, so
  // that the pages that follow can print.
  const auto start_without_threads = [](SampleHost& host, const Image& image) {
    int32_t threads = 0, all = 2;
    host.Must(QXHR_PrvSetValue(host.instance, kParamThreadCount, &threads, 1));
    EXPECT_EQ(host.StartPage(image), uint32_t{QXHR_ERR_PARAM});
    host.Must(QXHR_PrvSetValue(host.instance, kParamThreadCount, &all, 1));
  };
  // Each entry is something that happens between the real pages of a job and must leave no mark on
  // them. The entry "none" has to stay first, because its output is what the others are compared
  // with.
  const struct {
    const char* name;
    std::function<void(SampleHost&, Image)> happen;
    int32_t no_trouble_for = QXHR_SPOOL_DEFAULT;  // a spool type
  } kTroubles[] = {
      {"none", [](SampleHost&, const Image&) {}},
      {"broken off",
       [](SampleHost& host, const Image& image) {
         // The page is started and broken off before it got any band.
         host.Must(host.StartPage(image));
         host.Must(QXHR_EndPage(host.instance, 0));
       }},
      {"refused", start_without_threads},
      {"of a paper mode that there isn't",
       [](SampleHost& host, const Image& image) {
         host.Set(SampleHost::kBannerMode, 777);
         EXPECT_NE(host.StartPage(image), 0u);
         host.Set(SampleHost::kBannerMode, 1);
       }},
      {"too long for a print head",
       [](SampleHost& host, Image image) {
         // The start may refuse such a height or accept it. If it accepts, the page has to be
         // broken off, or the next one couldn't start.
         image.height = 2'000'000'000;
         if (host.StartPage(image) == 0) host.Must(QXHR_EndPage(host.instance, 0));
       },
       QXHR_SPOOL_VSL3},
      {"a refused sheet",
       [&](SampleHost& host, const Image& image) {
         // Banner mode is off only during the refused start, so the roll's pages around it must
         // still join.
         host.Set(SampleHost::kBannerMode, 0);
         start_without_threads(host, image);
         host.Set(SampleHost::kBannerMode, 1);
       }},
      {"only counted",
       [](SampleHost& host, Image image) {
         // With the estimate at 2 the page runs through all its calls and yet must add nothing to
         // the output.
         host.Set(SampleHost::kEstimateInk, 2);
         host.PrintPage(image);
         host.Set(SampleHost::kEstimateInk, 0);
       },
       QXHR_SPOOL_HALFTONE},  // such a host gets the page's rows all the same
  };
  for (const HostSetup& setup :
       {HostSetup{.mode = kOnePass}, HostSetup{.mode = kInterleaved}, HostSetup{.mode = kTwoLayers},
        HostSetup{.spool_type = QXHR_SPOOL_HALFTONE}, HostSetup{.spool_type = QXHR_SPOOL_VSL3}}) {
    // Commands and rows are both kept, since the halftone spool type delivers rows. The pair is
    // filled anew for each setup.
    std::pair<std::vector<uint8_t>, SampleHost::Rows> untroubled;
    for (const auto& trouble : kTroubles) {
      if (setup.spool_type == trouble.no_trouble_for) continue;
      SCOPED_TRACE(testing::Message() << "mode " << setup.mode.number() << ", type " << setup.spool_type
                                      << ": " << trouble.name);
      SampleHost host(setup);
      host.Set(SampleHost::kBannerMode, 1);
      host.Set(SampleHost::kPaperSource, 3);  // a roll
      // The other image differs in width, height and resolution, so anything that stays behind
      // from it would change the text's pages.
      Image text = TextImage(90, 201), other = TextImage(70, 50);
      other.dpi = 300;
      host.Must(QXHR_StartJob(host.instance));
      for (int page = 0; page < 2; ++page) {
        // The trouble comes before each of the two pages and once more behind the last, just
        // before the job ends.
        trouble.happen(host, other);
        host.PrintPage(text);
      }
      trouble.happen(host, other);
      host.Must(QXHR_EndJob(host.instance));
      // Compares addresses: this is true for the first entry alone, which then is checked against
      // itself.
      if (&trouble == kTroubles) untroubled = {host.commands, host.rows};
      EXPECT_TRUE(std::pair(host.commands, host.rows) == untroubled);
    }
  }
}

// The last lines of a page on a roll leave the head with the next one, which may be broken off while the host
// is still busy with them.
TEST(Pages, BrokenOffLeaveTheOneBeforeWhole) {
  for (const SampleMode& mode : {kOnePass, kInterleaved, kTwoLayers}) {
    SCOPED_TRACE(mode.number());
    // The small ring buffer can hold output that the host hasn't taken yet, which is what the
    // break-off below must not throw away.
    SampleHost host({.mode = mode, .ring_megabytes = 1});
    host.Set(SampleHost::kBannerMode, 1);
    host.Set(SampleHost::kPaperSource, 3);
    Image text = TextImage(90, 201), white(90, 300, 3, [](int, int, int) { return 255; });
    host.Must(QXHR_StartJob(host.instance));
    host.PrintPage(text);
    host.Must(host.StartPage(white));
    // Slows the host down only after the white page has started, so that the text's last lines may
    // still be waiting when that page is broken off.
    host.meanwhile = [] { std::this_thread::sleep_for(std::chrono::microseconds(500)); };
    for (int32_t top = 0; top < 300; top += 10) host.Must(host.Band(white, top, top + 10));
    host.Must(QXHR_EndPage(host.instance, 0));
    host.Must(QXHR_EndJob(host.instance));
    // The second page is white, so the paper must show the text and not a dot more.
    ExpectText(text, host.Paper());
  }
}

// The interleaving module works in units of its own.
TEST(Pages, CountInTheUnitsOfTheirOwnMode) {
  PrintModeFile modes = SamplePrintModes();
  modes.Define(IntParam(kParamBaseResolution, 14400));
  // The file says 0, so the values read back below can only have been worked out for the page.
  modes.Define(IntParam(kParamCommandUnitPage, 0));
  WriteWholeFile(SampleFolder() + "units.pmi", modes.Image());
  SampleHost host({.mode = kOnePass, .settings = {{"PM", "./units.pmi"}}});
  // Going back to the first mode shows that the unit of the interleaving mode doesn't stick.
  for (const SampleMode& mode : {kOnePass, kInterleaved, kOnePass}) {
    host.Select(mode);
    host.Print(TextImage(30, 20));
    int32_t units = 0, count = 1;
    host.Must(QXHR_PrvGetValue(host.instance, kParamCommandUnitPage, &units, &count));
    // In the plain mode the unit is the base resolution divided by the printing resolution, 14400
    // / 600 = 24; the interleaving mode counts in ones.
    EXPECT_EQ(units, mode == kOnePass ? 14400 / kSampleResolution : 1);
  }
}

// A print mode whose nozzles the resource doesn't know: what is still held of the page before comes out.
TEST(Pages, APageThatCantStartLeavesTheLastOneWhole) {
  PrintModeFile modes = SamplePrintModes();
  const SampleMode broken{SampleMode::kScreening, 2, 1};
  // Changes the nozzle map number in this one mode only, so the page before can still print in its
  // own.
  for (PrintModeFile::Mode& mode : modes.modes)
    if (mode.number == broken.number())
      for (TdffValue& value : mode.values)
        if (value.tag == kParamNozzleMapResourceId) value = TdffIntsOf(value.tag, {9});
  WriteWholeFile(SampleFolder() + "broken.pmi", modes.Image());

  SampleHost host({.mode = kInterleaved, .settings = {{"PM", "./broken.pmi"}}});
  host.Set(SampleHost::kBannerMode, 1);
  host.Set(SampleHost::kPaperSource, 3);  // a roll
  Image text = TextImage(90, 300);
  host.Must(QXHR_StartJob(host.instance));
  host.PrintPage(text);
  host.Select(broken);
  // The failed start must not take the first page's held lines with it; EndJob then has to bring
  // them out without an error.
  EXPECT_NE(host.StartPage(text), 0u);
  host.Must(QXHR_EndJob(host.instance));
  // The paper holds a page of the interleaving mode, so the host returns to that mode before the
  // paper is read.
  host.Select(kInterleaved);
  ExpectText(text, host.Paper());
}

// State that one page leaves behind shows on the next: it must print like the first of a fresh instance.
TEST(Pages, EveryPagePrintsLikeAFirstOne) {
  const Image picture(230, 170, 3, [](int x, int y, int i) { return (x + i * 40) * (y + 50) / 200; });
  const SampleMode mode{SampleMode::kDiffusion, 2, 1};
  // The measure is a separate instance that has printed nothing else.
  SampleHost fresh({.mode = mode, .threads = 3});
  fresh.Print(picture);

  SampleHost host({.mode = mode, .threads = 3});
  // Prints a whole job and compares its bytes with the fresh instance's. The argument only names
  // what came before, for the message.
  const auto expect_first = [&](const char* after) {
    host.Print(picture);
    EXPECT_TRUE(host.commands == fresh.commands) << "after " << after;
  };
  expect_first("nothing");
  expect_first("another job");
  // Every sample mode runs once on the same instance, with an image of another size, before the
  // first mode is tried again.
  for (const SampleMode& other : SampleModes()) {
    host.Select(other);
    host.Print(TextImage(100, 77));
  }
  host.Select(mode);
  expect_first("all other print modes");

  Image cmyk(99, 33, 4, [](int x, int y, int i) { return x * y * i; });
  host.Print(cmyk);
  expect_first("a CMYK page");

  host.Must(QXHR_StartJob(host.instance));
  // 599 dpi is refused, but the job goes on: the CMYK page starts in it, gets 15 of its 33 lines
  // and is broken off.
  Image wrong = picture;
  wrong.dpi = 599;
  EXPECT_EQ(host.StartPage(wrong), uint32_t{QXHR_ERR_PARAM_OUTRANGE});
  host.Must(host.StartPage(cmyk));
  host.Must(host.Band(cmyk, 0, 15));
  host.Must(QXHR_EndPage(host.instance, 0));
  host.Must(QXHR_EndJob(host.instance));
  expect_first("a refused page and one that ended early");
}

}  // namespace
}  // namespace qxhr
