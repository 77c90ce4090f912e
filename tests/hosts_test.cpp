// Hosts that refuse data, stop in the middle, print for hours or several at once: the right codes, and
// nothing stays behind.
#include <gtest/gtest.h>
#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "inkconsumption/resource_maker.h"
#include "tests/sample_host.h"
#include "tests/support/threads_before.h"

namespace qxhr {
namespace {

const SampleMode kMode{SampleMode::kDiffusion, 1, 1};

// Each channel climbs at its own rate, so that mixed-up channels would show: x = 90, y = 0 gives
// 30, 60 and 90.
Image Picture(int32_t height = 200) {
  return Image(300, height, 3, [](int x, int y, int i) { return x * (i + 1) / 3 + y / 4; });
}

// What a process would leak besides memory and threads.
struct Leftovers {
  size_t files = 0;
  bool modules = false;
  bool operator==(const Leftovers&) const = default;

  // A snapshot to compare with a later one. Listing the folder holds a descriptor itself and
  // counts it, but does so in each snapshot, so the comparison isn't disturbed.
  static Leftovers Now() {
    Leftovers now;
    for ([[maybe_unused]] const auto& file : std::filesystem::directory_iterator("/proc/self/fd"))
      ++now.files;
    std::ifstream maps("/proc/self/maps");
    // Each line of the map names the file behind one piece of memory. The |= keeps a hit once
    // there is one, whatever lines follow.
    for (std::string line; std::getline(maps, line);)
      now.modules |= line.find("_HT39.so") != std::string::npos ||
                     line.find("_NM39.so") != std::string::npos ||
                     line.find("libqxvl011") != std::string::npos;
    return now;
  }
};

TEST(Hosts, RefusedDataEndsThePageAndNothingElse) {
  // Without a ring buffer and with one, because the refusal reaches the caller at different times.
  for (const int32_t ring : {0, 1}) {
    SCOPED_TRACE(ring);
    SampleHost host({.mode = kMode, .threads = 2, .ring_megabytes = ring});
    host.Print(Picture());
    const std::vector<uint8_t> first = host.commands;

    Image picture = Picture();
    host.Must(QXHR_StartJob(host.instance));
    host.Must(host.StartPage(picture));
    host.Must(host.Band(picture, 0, 100));
    // Set only after a band has gone through, so the refusal comes in the middle of a page that
    // has begun well.
    host.refuse = true;
    // If the band already reports the refusal, that code is kept and EndPage isn't called here. If
    // the band returns 0, ending the page has to bring the same code.
    uint32_t result = host.Band(picture, 100, 200);
    if (result == 0) result = QXHR_EndPage(host.instance, 1);  // the ring buffer hears of it later
    EXPECT_EQ(result, uint32_t{QXHR_ERR_OUTPUT});
    // A second try ends the page, though the host still refuses everything.
    EXPECT_TRUE(QXHR_EndPage(host.instance, 0) == 0 || QXHR_EndPage(host.instance, 0) == 0);
    host.refuse = false;
    // The page failed, but its job still ends normally, and the same instance must then print the
    // same bytes as before.
    EXPECT_EQ(QXHR_EndJob(host.instance), 0u);

    host.Print(Picture());
    EXPECT_TRUE(host.commands == first);
  }
}

TEST(Hosts, CanPrintInEveryModeThatTheyAreOffered) {
  for (const int32_t type :
       {QXHR_SPOOL_COMMANDS, QXHR_SPOOL_STAGED, QXHR_SPOOL_INK_AMOUNTS, QXHR_SPOOL_HALFTONE, QXHR_SPOOL_VSL3,
        QXHR_SPOOL_DIRECT_6, QXHR_SPOOL_DIRECT_7}) {
    SampleHost host({.spool_type = type});
    int32_t count = 0;
    // The null array asks for the count alone; the second call fills an array of that size.
    QXHR_EnumPmIndex(host.instance, nullptr, &count);
    std::vector<int32_t> modes(static_cast<size_t>(count));
    host.Must(QXHR_EnumPmIndex(host.instance, modes.data(), &count));
    EXPECT_GT(count, 2) << "type " << type;
    for (const int32_t mode : modes) {
      host.Set(SampleHost::kPrintMode, mode);
      Image picture(30, 20, 4, [](int x, int y, int i) { return x * y / (i + 2); });
      // The picture has four bytes a pixel either way. Modes with ink layers take them as inks,
      // the others as CMYK.
      picture.data_type = SampleModeOf(mode).ink_layers ? QXHR_DATA_INKS : QXHR_DATA_CMYK;
      host.Must(QXHR_StartJob(host.instance));
      // Stops the test at the first mode that fails, since the calls after it need a started page.
      ASSERT_EQ(host.StartPage(picture), 0u) << "type " << type << ", mode " << mode << host.ErrorText();
      ASSERT_EQ(host.Band(picture, 0, 20), 0u) << "type " << type << ", mode " << mode << host.ErrorText();
      host.Must(QXHR_EndPage(host.instance, 1));
      host.Must(QXHR_EndJob(host.instance));
    }
  }
}

TEST(Hosts, CantEndTheJobThatIsCallingThem) {
  for (const int32_t type : {QXHR_SPOOL_COMMANDS, QXHR_SPOOL_HALFTONE}) {
    SampleHost host({.mode = kMode, .threads = 2, .spool_type = type});
    host.Print(Picture());
    // Both kinds of output are kept, so that one comparison serves both spool types.
    const auto first = std::pair(host.commands, host.rows);
    // Runs inside the host's own output function, while a call of the same instance is still at
    // work. Ending the page, the job or the instance from there is refused; reading a value is
    // allowed.
    host.meanwhile = [&host] {
      // The plus turns the lambda into a function pointer. Without it the three entries would have
      // different types and the list wouldn't compile.
      for (const auto& end :
           {+[](QxhrInstance* i) { return QXHR_EndPage(i, 0); }, &QXHR_EndJob, &QXHR_DeleteInstance})
        EXPECT_EQ(end(host.instance), uint32_t{QXHR_ERR_CALL_ORDER});
      EXPECT_EQ(host.Get(SampleHost::kPrintMode), std::vector{kMode.number()});
    };
    host.Print(Picture());
    EXPECT_TRUE(std::pair(host.commands, host.rows) == first);
  }
}

// With a spool buffer the host's function runs beside the host's own calls, and must not spoil their answers.
TEST(Hosts, CallsFromTheSpoolersThreadLeaveTheHostsOwnAlone) {
  SampleHost host({.mode = kMode, .threads = 2, .ring_megabytes = 1, .settings = {{"OR", "./log"}}});
  // Asks for the same unknown number, -1, as the loop below, but with other arguments, so each
  // thread provokes an error code of its own.
  host.meanwhile = [&host] {
    int32_t value = 0;
    for (int i = 0; i < 20; ++i) EXPECT_EQ(host.Get(SampleHost::kPrintMode), std::vector{kMode.number()});
    EXPECT_EQ(QXHR_SetValue(host.instance, SampleHost::kEstimateInk, &value, 1),
              uint32_t{QXHR_ERR_CALL_ORDER});
    EXPECT_EQ(QXHR_GetValue(host.instance, -1, &value, nullptr), uint32_t{QXHR_ERR_PARAM_NOT_SUPPORT});
  };
  // 800 lines in bands of 20 make 40 rounds, which gives the two threads many chances to overlap.
  Image picture = Picture(800);
  host.Must(QXHR_StartJob(host.instance));
  host.Must(host.StartPage(picture));
  for (int32_t top = 0; top < picture.height; top += 20) {
    host.Must(host.Band(picture, top, top + 20));
    int32_t count = 0;
    EXPECT_EQ(QXHR_GetValue(host.instance, -1, nullptr, &count), uint32_t{QXHR_ERR_PARAM_OUTRANGE});
    // Read after the call's code, while the other thread may be failing as well: the text must
    // still be that of this thread's error.
    EXPECT_EQ(host.ErrorText(), "ParamID convert error -> ConvertParamID()\n");
  }
  host.Must(QXHR_EndPage(host.instance, 1));
  host.Must(QXHR_EndJob(host.instance));
}

TEST(Hosts, DeletingInTheMiddleLeavesNothingBehind) {
  SampleHost({.mode = kMode, .threads = 2}).Print(Picture());  // what is loaded or started once stays
  const Leftovers before = Leftovers::Now();
  const ThreadsBefore threads;
  // Also shows that a finished host unloads its modules, so that one still mapped at the end would
  // be noticed.
  EXPECT_FALSE(before.modules);
  for (const int32_t ring : {0, 1}) {
    // How far the host gets before it deletes: 0 just created, 1 job started, 2 page started, 3 77
    // of 200 lines delivered, 4 page ended but the job still open.
    for (const int step : {0, 1, 2, 3, 4}) {
      SampleHost host({.mode = kMode, .threads = 4, .ring_megabytes = ring});
      Image picture = Picture();
      if (step > 0) host.Must(QXHR_StartJob(host.instance));
      if (step > 1) host.Must(host.StartPage(picture));
      if (step > 2) host.Must(host.Band(picture, 0, 77));
      if (step > 3) host.Must(QXHR_EndPage(host.instance, 1));
      // The host is left with null, not with a pointer to an instance that is gone.
      EXPECT_EQ(QXHR_DeleteInstance(std::exchange(host.instance, nullptr)), 0u) << step;
    }
  }
  EXPECT_TRUE(threads.AreAllThatStay());
  EXPECT_EQ(Leftovers::Now(), before);
}

// The instance stays, so that the host can ask for the reason.
TEST(Hosts, ThatRefuseTheLastDataKeepNoThread) {
  static QxhrInstance* kept;  // no destructor: the leak check would come behind it
  SampleHost({.mode = kMode, .threads = 2}).Print(Picture());
  const Leftovers before = Leftovers::Now();
  const ThreadsBefore threads;
  {
    SampleHost host({.mode = {}, .threads = 4, .ring_megabytes = 4});
    Image picture = Picture();
    host.Must(QXHR_StartJob(host.instance));
    host.Must(host.StartPage(picture));
    std::atomic<bool> answers = false;
    // Holds the output function back until the band call has returned, so the refusal can't be
    // reported by that call. The ring buffer must have room for the whole output, or the band
    // would wait for a function that waits for it.
    host.meanwhile = [&] { answers.wait(false); };
    host.refuse = true;
    host.Must(host.Band(picture, 0, 200));
    answers = true;
    answers.notify_one();
    kept = std::exchange(host.instance, nullptr);
    // The only call left to report the refusal. It returns the code and keeps the instance, yet
    // its threads must be gone, as the checks behind the block show.
    EXPECT_EQ(QXHR_DeleteInstance(kept), uint32_t{QXHR_ERR_OUTPUT});
  }
  EXPECT_TRUE(threads.AreAllThatStay());
  EXPECT_EQ(Leftovers::Now(), before);
}

TEST(Hosts, HundredPagesTakeNoMoreMemoryThanTen) {
  SampleHost host({.mode = kMode, .threads = 4});
  Image picture = Picture(60);
  host.Must(QXHR_StartJob(host.instance));
  const auto print_pages = [&](int count) {
    for (int i = 0; i < count; ++i) {
      // The host's own copy of the output would otherwise grow with the pages and be counted too.
      host.commands.clear();
      host.PrintPage(picture);
    }
    // The bytes that malloc has given out and not got back.
    return mallinfo2().uordblks;
  };
  const size_t after_ten = print_pages(10);
  // The first ten pages fill whatever is kept for reuse. After them, 112 bytes lost on each of 90
  // pages would make 10080 and fail.
  EXPECT_LT(print_pages(90), after_ten + 10000);
  host.Must(QXHR_EndJob(host.instance));
}

// A print mode with an ink that the printer's ink model does not know: the page comes out whole all the same.
TEST(Hosts, AFailedInkEstimateKeepsNothingFromPrinting) {
  SampleHost without({.mode = kMode});
  // The same single band of 200 lines as below, without an estimate, as the reference for the
  // whole page.
  without.Print(Picture(), {200});
  WriteWholeFile(SampleFolder() + "three_inks.bin", velora::InkResource(velora::SmallestInkModel(
                                                        0, {kSampleBlack, kSampleCyan, kSampleMagenta})));
  SampleHost host({.mode = kMode, .settings = {{"AR", "./three_inks.bin"}}});
  host.Set(SampleHost::kEstimateInk, 1);
  Image picture = Picture();
  std::vector<uint8_t> first;
  // The second job shows that the failure comes again in the same way and leaves nothing in the
  // output.
  for (int job = 0; job < 2; ++job) {
    host.Must(QXHR_StartJob(host.instance));
    host.Must(host.StartPage(picture));
    host.Must(host.Band(picture, 0, picture.height));
    // The first call reports the failed estimate and leaves the page open; only the second one
    // ends it.
    EXPECT_EQ(QXHR_EndPage(host.instance, 0), uint32_t{QXHR_ERR_INTERNAL});
    host.Must(QXHR_EndPage(host.instance, 0));
    host.Must(QXHR_EndJob(host.instance));
    // Takes the first job's bytes and empties the host's, so that after the loop they hold the
    // second job alone.
    if (job == 0) first = std::exchange(host.commands, {});
  }
  EXPECT_TRUE(host.commands == first);
  EXPECT_TRUE(host.commands == without.commands);
}

// Whether the work of a child that the host forks succeeds, within a minute.
template <class Work>
bool ChildDoes(const Work& work) {
  const pid_t child = fork();
  if (child == 0) {
    // A child that hangs is killed by the signal, and its status is then not 0: a deadlock fails
    // the test and doesn't block it.
    alarm(60);
    // The child must not get back into the test. _exit runs neither destructors nor exit handlers,
    // and noexcept turns an exception into an abort before it can unwind into the code of the
    // parent.
    [&]() noexcept { _exit(work() ? 0 : 1); }();
  }
  int status = -1;
  return waitpid(child, &status, 0) == child && status == 0;
}

TEST(Hosts, CanForkBetweenJobs) {
  SampleHost host({.mode = kMode, .threads = 4, .ring_megabytes = 1});
  // Printing before the fork matters: the child gets a copy of the used instance, but of the
  // threads only the one that called fork.
  host.Print(Picture());
  const std::vector<uint8_t> first = host.commands;
  const auto prints = [&] { return host.Print(Picture()), host.commands == first; };
  const auto leaves = [&] { return QXHR_DeleteInstance(host.instance) == 0; };
  // Neither the thread sanitizer nor qemu lets a child start threads.
#if !defined(__SANITIZE_THREAD__) && !defined(__i386__)
  EXPECT_TRUE(ChildDoes([&] { return prints() && leaves(); }));
#endif
  EXPECT_TRUE(ChildDoes(leaves));
  // The parent's instance must not have suffered from what the children did with their copies.
  EXPECT_TRUE(prints());
}

TEST(Hosts, InstancesSideBySidePrintAsAlone) {
  SampleHost alone({.mode = kMode, .threads = 2});
  alone.Print(Picture());
  std::vector<std::thread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&] {
      for (int job = 0; job < 3; ++job) {
        SampleHost host({.mode = kMode, .threads = 2});
        host.Print(Picture());
        EXPECT_TRUE(host.commands == alone.commands);
      }
    });
  }
  // The threads read `alone` and capture it by reference, so they have to end before it does.
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
}  // namespace qxhr
