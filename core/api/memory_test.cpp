// No memory at any point of a call: one that answers an error changed nothing, and no log makes it fail.
#include <functional>
#include <utility>

#include "core/api/instance_fixture.h"
#include "tests/support/failing_allocation.h"

namespace qxhr {
namespace {

// Answers how many calls failed.
int PrintWithoutMemory(const InstanceFolder::Keys& settings) {
  TestInstance instance(TestModes(), settings);
  HostPage page;
  uint8_t pixels[4000] = {};
  AREA_INFO area{{0, 0, 100, 10}, {-1, -1, -1, -1}};
  BANDBMP_INFO band{pixels, 400, 0};
  const auto select = [&](int32_t mode) { return QXHR_SetValue(instance, 102, &mode, 1); };
  // Serves as the mark of the print mode in force: a failed call must leave it as it was.
  const auto resolution = [&] { return instance->store().Int(kParamPageResX); };  // the print mode's
  const struct {
    const char* name;
    std::function<uint32_t()> call;
  } kCalls[] = {
      {"StartJob", [&] { return QXHR_StartJob(instance); }},
      {"SetValue", [&] { return select(2); }},
      {"StartPage", [&] { return page.Start(instance); }},
      {"BandOut", [&] { return QXHR_BandOut(instance, 1, &area, 1, &band); }},
      {"EndPage", [&] { return QXHR_EndPage(instance, 1); }},
      {"StartRepeatMode", [&] { return QXHR_StartRepeatMode(instance); }},
      {"EndRepeatMode", [&] { return QXHR_EndRepeatMode(instance); }},
      {"EndJob", [&] { return QXHR_EndJob(instance); }},
  };
  int failures = 0;
  bool tried = true;
  // Each round runs the whole job with the allocation at position nth failing in each call, and
  // the loop ends with the first round in which no call got that far.
  for (int nth = 0; tried; ++nth) {
    tried = false;
    // Back to mode 1, so that SetValue has a change to make in each round.
    EXPECT_EQ(select(1), 0u);
    for (const auto& c : kCalls) {
      SCOPED_TRACE(testing::Message() << c.name << " without allocation " << nth);
      const auto before = resolution();
      allocations_left = nth;
      const uint32_t result = c.call();
      // A counter below 0 means that an allocation was refused. It is reset in the same step,
      // before the checks, which may need memory themselves.
      tried |= std::exchange(allocations_left, kNoneFails) < 0;
      if (result == 0) continue;
      ++failures;
      EXPECT_EQ(resolution(), before);
      // The repeat has memory again and must succeed, which it could not if the failed call had
      // already moved the call order on.
      EXPECT_EQ(c.call(), 0u) << "called again";
    }
    EXPECT_EQ(instance.job().jobs, nth + 1) << "the printer is told once";
  }
  return failures;
}

TEST(Memory, ACallThatFailedChangedNothing) {
  const int failures = PrintWithoutMemory({{"OR", "/none"}});
  EXPECT_GT(failures, 0);
  // A log needs memory too. The same number of failures with and without one shows that running
  // out while logging does not make a call fail.
  for (const InstanceFolder::Keys& log : {InstanceFolder::Keys{{"Time", "/dev/null"}}, {{"LogLevel", "3"}}})
    EXPECT_EQ(PrintWithoutMemory(log), failures) << log[0].first;
}

}  // namespace
}  // namespace qxhr
