// No memory at any point of a job: the call says so, and the next job prints like a first one.
#include <gtest/gtest.h>

#include "tests/sample_host.h"
#include "tests/support/failing_allocation.h"

namespace qxhr {
namespace {

struct Job {
  const char* log_level;
  SampleMode mode{SampleMode::kScreening, 1, 1};
  int32_t spool_type = QXHR_SPOOL_COMMANDS;
};
class Memory : public testing::TestWithParam<Job> {};
INSTANTIATE_TEST_SUITE_P(Jobs, Memory,
                         testing::Values(Job{"0"}, Job{"4"},  // the halftone module's calls
                                         Job{"0", kTwoLayers, QXHR_SPOOL_VSL3}));

TEST_P(Memory, AFailedAllocationShowsInNoLaterJob) {
  Image picture(60, 40, 3, [](int x, int y, int i) { return x * (i + 1) * 4 + y; });
  SampleHost host({.mode = GetParam().mode,
                   .spool_type = GetParam().spool_type,
                   .settings = {{"OR", SampleFolder()}, {"LogLevel", GetParam().log_level}}});
  host.Set(SampleHost::kEstimateInk, 1);
  host.Print(picture);
  const std::vector<uint8_t> commands = host.commands;
  const std::vector<int32_t> amounts = host.Get(SampleHost::kInkAmounts);

  constexpr int kTried = 12;  // a call's last allocations
  for (int failing = 0; failing < 5; ++failing) {
    // The round with nth -1 lets all allocations through and counts them. Later rounds run out of
    // memory one allocation earlier each time: with 5 counted, nth 0 lets 4 through and fails the
    // fifth, nth 1 lets 3 through and fails the fourth.
    int count = kNoneFails;  // of the call's allocations
    for (int nth = -1; nth < kTried; ++nth) {
      SCOPED_TRACE(testing::Message() << "call " << failing << ", " << nth << " before the last allocation");
      uint32_t result = 0;
      const auto call = [&](int number, auto&& function) {
        // The first error ends the job's normal course: the calls after it are skipped.
        if (result) return;
        if (number == failing) allocations_left = nth < 0 ? kNoneFails : count - 1 - nth;
        result = function();
        if (number == failing && nth < 0) count = kNoneFails - allocations_left;
        // Lifted right after the call, so that the clean-up and the next job aren't short of
        // memory.
        allocations_left = kNoneFails;
      };
      call(0, [&] { return QXHR_StartJob(host.instance); });
      call(1, [&] { return host.StartPage(picture); });
      call(2, [&] { return host.Band(picture, 0, picture.height); });
      call(3, [&] { return QXHR_EndPage(host.instance, 1); });
      call(4, [&] { return QXHR_EndJob(host.instance); });
      // Breaks off the page and then ends the job, in up to three tries each. The results aren't
      // asserted, since after a failed StartJob there was no page to end.
      for (int i = 0; i < 3 && QXHR_EndPage(host.instance, 0); ++i) continue;
      for (int i = 0; i < 3 && QXHR_EndJob(host.instance); ++i) continue;
      // At count - 1 even the call's first allocation has failed, so there is nothing further to
      // try. A call that allocates nothing stops after its counting round.
      if (nth >= count - 1) break;

      host.Print(picture);
      ASSERT_TRUE(host.commands == commands);
      ASSERT_EQ(host.Get(SampleHost::kInkAmounts), amounts);
    }
  }
}

}  // namespace
}  // namespace qxhr
