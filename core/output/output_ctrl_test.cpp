/*
 * Plays print jobs against a host that records each block it accepts, and compares what arrived
 * with the exact sequence expected. Every printer command is the text c and its number, so an
 * expected list can be followed like a transcript. A test sets the parameters, opens the output,
 * drains the record where earlier blocks don't matter and then calls the job's events in order.
 * Setting bench.refuse makes the host turn down blocks by their beginning, which is how the
 * failure paths are reached. The test of merged groups works on the page description alone and
 * sends nothing.
 */
#include "core/output/output_ctrl.h"

#include <gtest/gtest.h>

#include "core/output/failure.h"
#include "core/output/output_test_bench.h"

namespace qxhr {

using Block = OutputTestBench::Block;

// Googletest finds this by argument-dependent lookup, so it has to stand in the namespace of Block
// and not in the unnamed one below. A failed comparison then shows (220,c7) instead of raw bytes.
void PrintTo(const Block& block, std::ostream* out) {
  *out << "(" << block.stage << "," << block.bytes << ")";
}

namespace {

// Empties the record as Taken does and drops the stages. A space follows every block, the last one
// too, so expected strings end in one, and an empty record gives an empty string.
std::string Text(OutputTestBench& bench) {
  std::string text;
  for (const Block& block : bench.Taken()) text += block.bytes + " ";
  return text;
}

TEST(OutputCtrl, SendsTheCommandsOfAJobInOrder) {
  struct Case {
    const char* name;
    int32_t banner_mode, terminate, dot_count_mode, first_layer_done;
    std::vector<Block> first_page, second_page, job_end;
  };
  // What the first page of a job sends before its end. c3 goes out once a job, so the lists of
  // second pages are written out without it.
  const std::vector<Block> start = {{210, "c3"}, {220, "c4"}, {220, "c14"}, {221, "data"}};
  // The first list is taken by value, so `start` stays as it is for the next row.
  const auto with = [](std::vector<Block> blocks, const std::vector<Block>& more) {
    blocks.insert(blocks.end(), more.begin(), more.end());
    return blocks;
  };
  // On cut paper a page begins with c4 and ends with c7 c8; an early end puts c6 before them. A
  // banner's second page sends no c4, and its c7 c8 wait for the job's end, before c9. The colour
  // base ends a page with c8 alone. c14 goes out with each page, but with kParamFirstLayerDone set
  // only with the first one.
  const Case cases[] = {
      {"cut paper",
       0,
       1,
       0,
       0,
       with(start, {{220, "c7"}, {220, "c8"}}),
       {{220, "c4"}, {220, "c14"}, {221, "data"}, {220, "c7"}, {220, "c8"}},
       {{100, "c9"}}},
      {"early end",
       0,
       0,
       0,
       0,
       with(start, {{220, "c6"}, {220, "c7"}, {220, "c8"}}),
       {{220, "c4"}, {220, "c14"}, {221, "data"}, {220, "c6"}, {220, "c7"}, {220, "c8"}},
       {{100, "c9"}}},
      {"banner", 1, 1, 0, 0, start, {{220, "c14"}, {221, "data"}}, {{220, "c7"}, {220, "c8"}, {100, "c9"}}},
      {"colour base",
       2,
       1,
       0,
       0,
       with(start, {{220, "c8"}}),
       {{220, "c4"}, {220, "c14"}, {221, "data"}, {220, "c8"}},
       {{100, "c9"}}},
      {"first layer was done",
       0,
       1,
       0,
       1,
       with(start, {{220, "c7"}, {220, "c8"}}),
       {{220, "c4"}, {221, "data"}, {220, "c7"}, {220, "c8"}},
       {{100, "c9"}}},
      {"count only", 0, 1, 2, 0, {}, {}, {}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    OutputTestBench bench;
    bench.store.SetNumber(kParamBannerMode, c.banner_mode);
    bench.store.SetNumber(kParamDotCountMode, c.dot_count_mode);
    bench.store.SetNumber(kParamFirstLayerDone, c.first_layer_done);
    OutputCtrl& output = bench.Open();
    EXPECT_EQ(bench.open_result, 0u);
    // c0 goes out while the output is opened, even if the job is only counted afterwards; c10, its
    // counterpart in Terminate, stays away in that case.
    EXPECT_EQ(bench.Taken(), (std::vector<Block>{{100, "c0"}}));
    EXPECT_EQ(output.StartJob(), 0u);
    EXPECT_EQ(output.BeginPrint(), 0u);
    EXPECT_EQ(bench.Taken(),
              c.dot_count_mode == 2 ? std::vector<Block>{} : (std::vector<Block>{{100, "c2"}, {100, "c1"}}));
    for (const std::vector<Block>& expected : {c.first_page, c.second_page}) {
      EXPECT_EQ(bench.StartPage(), 0u);
      EXPECT_EQ(bench.SendBand(0, 8), 0u);
      EXPECT_EQ(output.EndPage(c.terminate), 0u);
      // The record is emptied after each page, so a command that slips into a later call shows up
      // in the wrong list instead of being overlooked.
      EXPECT_EQ(bench.Taken(), expected);
    }
    EXPECT_EQ(output.EndJob(), 0u);
    EXPECT_EQ(bench.Taken(), c.job_end);
    EXPECT_EQ(output.Terminate(), 0u);
    EXPECT_EQ(bench.Taken(),
              c.dot_count_mode == 2 ? std::vector<Block>{} : (std::vector<Block>{{100, "c10"}}));
  }
}

// Repeat mode overrides the banner: both pages get their own c4 and end with c7 c8. No roll is
// open at the job's end, so EndJob sends c9 alone. DoRepeat answers with c12 and EndRepeatMode
// with c13.
TEST(OutputCtrl, RepeatedPagesEndLikeCutPaperInABannerJob) {
  OutputTestBench bench;
  bench.store.SetNumber(kParamBannerMode, 1);
  OutputCtrl& output = bench.Open();
  output.StartJob();
  output.StartRepeatMode();
  // Drops what opening, job start and repeat start have sent, so the list below begins with the
  // first page.
  bench.Taken();
  for (int page = 0; page < 2; ++page) {
    EXPECT_EQ(bench.StartPage(), 0u);
    EXPECT_EQ(bench.SendBand(0, 8), 0u);
    EXPECT_EQ(output.EndPage(1), 0u);
  }
  EXPECT_EQ(output.DoRepeat(), 0u);
  EXPECT_EQ(output.EndRepeatMode(), 0u);
  EXPECT_EQ(output.EndJob(), 0u);
  EXPECT_EQ(bench.Taken(), (std::vector<Block>{{210, "c3"},
                                               {220, "c4"},
                                               {220, "c14"},
                                               {221, "data"},
                                               {220, "c7"},
                                               {220, "c8"},
                                               {220, "c4"},
                                               {220, "c14"},
                                               {221, "data"},
                                               {220, "c7"},
                                               {220, "c8"},
                                               {200, "c12"},
                                               {200, "c13"},
                                               {100, "c9"}}));
}

// The host may switch between printing and counting from page to page. The printer sees a job of the pages
// that print.
TEST(OutputCtrl, OpensAndEndsWhatIsPrinted) {
  constexpr int32_t kPrint = 0, kCount = 2;
  struct Case {
    const char* name;
    int32_t paper_mode;
    std::vector<int32_t> switches;  // at the job's start, for each page, and at the job's end
    const char* sent;
  };
  // A job that starts counting sends its c2 only with the first page that prints. If no page does,
  // c10 is all that comes, since Terminate finds printing switched on. A job opened for a roll
  // ends with c7 c8 even without a page. On the roll, the second printed page adds just c14 and
  // data, although a counted page lies between, and the end is sent although the host counts by
  // then.
  for (const Case& c : {
           Case{"counted first",
                kCutPaper,
                {kCount, kCount, kPrint, kPrint},
                "c2 c3 c4 c14 data c7 c8 c9 c10 "},
           Case{"counted last", kCutPaper, {kPrint, kPrint, kCount}, "c2 c3 c4 c14 data c7 c8 c9 c10 "},
           Case{"counted alone", kBanner, {kCount, kCount, kPrint}, "c10 "},
           Case{"no page on a roll", kBanner, {kPrint, kCount}, "c2 c7 c8 c9 c10 "},
           Case{"a roll",
                kBanner,
                {kCount, kCount, kPrint, kCount, kPrint, kCount},
                "c2 c3 c4 c14 data c14 data c7 c8 c9 c10 "},
       }) {
    SCOPED_TRACE(c.name);
    OutputTestBench bench;
    bench.store.SetNumber(kParamBannerMode, c.paper_mode);
    OutputCtrl& output = bench.Open();
    bench.Taken();
    bench.store.SetNumber(kParamDotCountMode, c.switches.front());
    EXPECT_EQ(output.StartJob(), 0u);
    // The first and last switches belong to the job's start and end, so six values make four pages
    // and two make none. Adding to `page` rather than subtracting from the unsigned size keeps the
    // bound from wrapping.
    for (size_t page = 1; page + 1 < c.switches.size(); ++page) {
      bench.store.SetNumber(kParamDotCountMode, c.switches[page]);
      EXPECT_EQ(bench.StartPage(), 0u);
      EXPECT_EQ(bench.SendBand(0, 8), 0u);
      EXPECT_EQ(output.EndPage(1), 0u);
    }
    bench.store.SetNumber(kParamDotCountMode, c.switches.back());
    EXPECT_EQ(output.EndJob(), 0u);
    EXPECT_EQ(output.Terminate(), 0u);
    EXPECT_EQ(Text(bench), c.sent);
  }
}

// The roll's last data and its end come before the repeated pages.
TEST(OutputCtrl, RepeatsBeginBehindTheRoll) {
  OutputTestBench bench;
  bench.store.SetNumber(kParamBannerMode, kBanner);
  OutputCtrl& output = bench.Open();
  output.StartJob();
  const auto print = [&] {
    EXPECT_EQ(bench.StartPage(), 0u);
    EXPECT_EQ(bench.SendBand(0, 8), 0u);
    EXPECT_EQ(output.EndPage(1), 0u);
  };
  // Leaves the roll open: its c7 c8 are still owed when repeat mode starts.
  print();
  bench.Taken();
  for (const int32_t counted : {2, 0}) {  // nothing is repeated of a page that is only counted
    bench.store.SetNumber(kParamDotCountMode, counted);
    EXPECT_EQ(output.StartRepeatMode(), 0u);
    print();
    EXPECT_EQ(output.DoRepeat(), 0u);
    // Any value but 0 would do; it shows that EndRepeatMode resets the counter, in the counted
    // round too.
    bench.store.SetNumber(kParamLayerCounter, 3);
    EXPECT_EQ(output.EndRepeatMode(), 0u);
    EXPECT_EQ(bench.store.Int(kParamLayerCounter), 0) << "other pages begin with the first layer's screen";
    // The counted round sends nothing and leaves the roll open, so its c7 c8 appear in the second
    // round, ahead of c11. The repeated page stands on a new sheet and has c4 again, but no c3,
    // which the job has already sent.
    EXPECT_EQ(Text(bench), counted ? "" : "c7 c8 c11 c4 c14 data c7 c8 c12 c13 ");
  }
}

// Whatever is refused, the call that lost it says so, the job can be ended, and no thread is left.
TEST(OutputCtrl, TellsTheHostWhatItRefused) {
  for (const int32_t ring_megabytes : {0, 1}) {
    // One block from each step of the job, in sending order; the entry with the escape character
    // is the beginning of halftone data. c0 can't be among them because the refusal is set after
    // Open.
    for (const char* refused : {"c2", "c4", "c14", "\x1bi", "c8", "c9", "c10"}) {
      SCOPED_TRACE(std::string(refused) + (ring_megabytes ? " through the ring" : " directly"));
      OutputTestBench bench;
      bench.store.SetNumber(kParamSpoolBufferSize, ring_megabytes);
      OutputCtrl& output = bench.Open();
      bench.refuse = refused;
      FirstFailure failure;
      int failures = 0;
      const auto note = [&](Result result) {
        failure.Add(result);
        failures += result != 0;
        if (result != 0) bench.refuse.clear();  // else it would be refused when it is sent again
        return result == 0;
      };
      // A page that failed to start is neither filled nor ended, but a refused band doesn't keep
      // EndPage from being called. EndJob and Terminate follow in every case, as a host would
      // clean up.
      if (note(output.StartJob()) && note(bench.StartPage())) {
        note(bench.SendBand(0, 8));
        note(output.EndPage(1));
      }
      note(output.EndJob());
      note(output.Terminate());
      EXPECT_EQ(MainCode(failure.result()), static_cast<Result>(QXHR_ERR_OUTPUT));
      // Of the six calls exactly one may fail. Two would mean that a loss is reported twice, none
      // that it was swallowed, for instance on its way through the ring.
      EXPECT_EQ(failures, 1);
    }
  }
}

TEST(OutputCtrl, ThePageIsTheSameThroughTheRing) {
  const auto print = [](int32_t ring_megabytes) {
    OutputTestBench bench;
    bench.store.SetNumber(kParamSpoolBufferSize, ring_megabytes);
    OutputCtrl& output = bench.Open();
    output.StartJob();
    for (int page = 0; page < 2; ++page) {
      bench.StartPage();
      // Forty bands, each filled with the low byte of its line number: 0, 100, 200, 44 and so on.
      // These values repeat only after 64 bands, so a swapped or doubled band changes the result.
      for (int32_t line = 0; line < 4000; line += 100) bench.SendBand(line, 100, static_cast<uint8_t>(line));
      output.EndPage(1);
    }
    EXPECT_EQ(output.EndJob(), 0u);
    // Returns the record itself, not Taken(), which would reduce the data to one word. It is read
    // before Terminate, so EndJob has to have delivered everything the ring held.
    return bench.taken;
  };
  EXPECT_EQ(print(0), print(1));
}

// Nothing is lost, and nothing sent twice: the printer would eject another sheet.
TEST(OutputCtrl, AFailedEndGoesOnWhereItStopped) {
  struct Case {
    const char* refused;
    int32_t terminate, terminate_again;
    std::vector<Block> sent;
  };
  // The first call fixes how the page ends. In the second row c7 is already out when the repeated
  // call asks for an early end, so no c6 follows. In the third, c6 went out first and the repeated
  // call just adds c7 c8.
  const Case page_ends[] = {{"c8", 1, 1, {{220, "c7"}, {220, "c8"}}},
                            {"c8", 1, 0, {{220, "c7"}, {220, "c8"}}},
                            {"c7", 0, 1, {{220, "c6"}, {220, "c7"}, {220, "c8"}}}};
  for (const int32_t ring_megabytes : {0, 1}) {
    for (const Case& c : page_ends) {
      OutputTestBench bench;
      bench.store.SetNumber(kParamSpoolBufferSize, ring_megabytes);
      OutputCtrl& output = bench.Open();
      output.StartJob();
      bench.StartPage();
      bench.Taken();
      bench.refuse = c.refused;
      // The refusal has to come back from this very call, also with a ring, so EndPage can't
      // return before the host's answers are known.
      EXPECT_EQ(output.EndPage(c.terminate), static_cast<Result>(QXHR_ERR_OUTPUT));
      bench.refuse.clear();
      EXPECT_EQ(output.EndPage(c.terminate_again), 0u);
      EXPECT_EQ(bench.Taken(), c.sent);
    }
    for (const char* refused : {"c7", "c8", "c9"}) {  // a banner ends with its job
      OutputTestBench bench;
      bench.store.SetNumber(kParamSpoolBufferSize, ring_megabytes);
      bench.store.SetNumber(kParamBannerMode, 1);
      OutputCtrl& output = bench.Open();
      output.StartJob();
      bench.StartPage();
      output.EndPage(1);
      bench.Taken();
      bench.refuse = refused;
      EXPECT_EQ(output.EndJob(), static_cast<Result>(QXHR_ERR_OUTPUT));
      bench.refuse.clear();
      EXPECT_EQ(output.EndJob(), 0u);
      // Both calls together give each command once. If c8 is refused, the first call delivers c7
      // and the second starts with c8.
      EXPECT_EQ(bench.Taken(), (std::vector<Block>{{220, "c7"}, {220, "c8"}, {100, "c9"}}));
    }
  }
}

// The host refuses everything until the page is over.
TEST(OutputCtrl, TheEndOfAGivenUpPageComesLater) {
  for (const bool another_page : {true, false}) {
    OutputTestBench bench;
    OutputCtrl& output = bench.Open();
    output.StartJob();
    bench.StartPage();
    bench.Taken();
    // Matches every command, so not even the first step of the page's end gets through.
    bench.refuse = "c";
    EXPECT_EQ(output.EndPage(1), static_cast<Result>(QXHR_ERR_OUTPUT));
    output.GiveUpPage();
    // It fails again, but after GiveUpPage this call still closes the page, and what it owes is
    // left to the next event.
    EXPECT_EQ(output.EndPage(1), static_cast<Result>(QXHR_ERR_OUTPUT));
    bench.refuse.clear();
    EXPECT_EQ(another_page ? bench.StartPage() : output.EndJob(), 0u);
    // The owed c7 c8 come first in either case: before the next page's c4, or before the job's c9.
    EXPECT_EQ(Text(bench), another_page ? "c7 c8 c4 c14 " : "c7 c8 c9 ");
  }
}

TEST(OutputCtrl, RefusesResourcesAndModulesThatAreNotThere) {
  struct Case {
    int32_t parameter;
    const char* path;  // "": the parameter is empty
    Result result;
    const char* text;
  };
  // A path that can't be opened and a file with the wrong content give different codes;
  // /proc/version serves as a file that exists but holds no commands. The texts are compared to
  // the letter, line break included.
  const Case cases[] = {
      {kParamCommandResource, "", 0x06400000, "Command Resource path = QX_NULL\n"},
      {kParamCommandResource, "/nowhere", 0x06400000, "Command resource path wrong [/nowhere]\n"},
      {kParamCommandResource, "/proc/version", 0x07400000, "Command resource file wrong [/proc/version]\n"},
      {kParamNozzleMapModule, "", 0x06200000, "NozzlemapModule path = QX_NULL\n"},
      {kParamNozzleMapModule, "/nowhere", 0x06200000, "Nozzlemap module path wrong [/nowhere]\n"},
      {kParamNozzleMapModule, QXHR_LIB_DIR "/stand_in_nozzlemap_without_NMIF_Flush.so", 0x07200000,
       "Nozzlemap module wrong [" QXHR_LIB_DIR "/stand_in_nozzlemap_without_NMIF_Flush.so]\n"},
      {kParamInkModule, "/nowhere", 0x0A000000, "Ink consumption calculation resoource path is NULL\n"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.text);
    OutputTestBench bench;
    if (*c.path) {
      bench.store.SetText(c.parameter, c.path);
    } else {
      // Empties the parameter, which is not the same as storing a text of length zero.
      bench.store.SetNumbers(c.parameter, {});
    }
    // Clears what the set-up may have left, so the text checked below comes from Open.
    bench.trace.ClearErrorText();
    bench.Open();
    EXPECT_EQ(bench.open_result, c.result);
    EXPECT_STREQ(bench.trace.logger()->last_error, c.text);
  }
}

TEST(OutputCtrl, MergedGroupsKeepWhatEachOfThemPrints) {
  OutputTestBench bench;
  HSCtrl& page = bench.page;
  const auto list = [](const std::vector<int32_t>& inks) {
    CodeList codes;
    for (const int32_t ink : inks) codes.Append(ink);
    return codes;
  };
  page.group_count = 2;
  page.group_codes = {list({201, 202, 203}), list({200}), {}};
  // The flags follow the order of all inks, 200 to 203: the first group prints the last three, the
  // second only 200.
  page.group_ink_flags[0] = {0, 1, 1, 1};
  page.group_ink_flags[1] = {1, 0, 0, 0};
  page.group_conversions = {{{0}, {0, 2}, {}}};
  page.groups[0].use_conv_num = 1;
  page.groups[1].use_conv_num = 2;
  page.conversion_count = 3;
  // Conversion 2 makes 202 and 200, but only the second group uses it, and that group prints 200
  // alone. So 202 has to drop out of it, although the first group prints 202 by conversion 0.
  page.conversion_codes = {page.all_inks, page.all_inks, list({202, 200})};
  page.AimPointers();
  MergeOutputGroups(page);

  // Reads the inks through the pointers in the records rather than the page's lists, so it also
  // checks that the merge left those pointers aimed at the new lists.
  const auto inks = [&](const OUTGROUP& group, int32_t i) {
    const CONV_INFO& conversion = page.conversions[static_cast<size_t>(group.p_use_conv_index[i])];
    return std::vector<int32_t>(conversion.p_out_ink_code,
                                conversion.p_out_ink_code + conversion.out_ink_num);
  };
  EXPECT_EQ(page.base.out_group_info_num, 1);
  EXPECT_EQ(page.groups[0].out_ink_num, 4);
  EXPECT_EQ(page.group_ink_flags[0][0], 1);
  // Stops the test here on a mismatch, because the lines below read the second entry.
  ASSERT_EQ(page.groups[0].use_conv_num, 2) << "no group prints conversion 1";
  EXPECT_EQ(inks(page.groups[0], 0), bench.inks);
  EXPECT_EQ(inks(page.groups[0], 1), std::vector<int32_t>{200});
}

}  // namespace
}  // namespace qxhr
