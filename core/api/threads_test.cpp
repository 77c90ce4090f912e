// Two hosts at once, each with an instance of its own: nothing is shared (the thread sanitizer looks).
#include <thread>

#include "core/api/instance_fixture.h"

namespace qxhr {
namespace {

void PrintOnePage(Result* result) {
  TestInstance instance;
  HostPage page;
  int32_t mode = 2;
  *result = QXHR_SetValue(instance, 102, &mode, 1);
  *result |= QXHR_StartJob(instance);
  *result |= page.Start(instance);
  *result |= QXHR_EndPage(instance, 1);
  *result |= QXHR_EndJob(instance);
}

TEST(Threads, InstancesAreIndependent) {
  Result results[2] = {1, 1};
  std::thread other(PrintOnePage, &results[0]);
  PrintOnePage(&results[1]);
  other.join();
  EXPECT_EQ(results[0] | results[1], 0u);
}

}  // namespace
}  // namespace qxhr
