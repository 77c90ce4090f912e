// What the ink-consumption module hears when a call of the host breaks off, or a job has no page.
#include "core/output/ink_module.h"

#include <gtest/gtest.h>

#include <utility>

#include "common/guard.h"
#include "core/output/output_test_bench.h"
#include "tests/support/failing_allocation.h"

namespace qxhr {
namespace {

// The module with its trace on, which takes memory behind every call.
struct InkModuleBench : OutputTestBench {
  InkModuleBench() {
    std::snprintf(trace.logger()->file_prefix, sizeof(QxhrLogger::file_prefix), "%sink",
                  folder().path().c_str());
    trace.logger()->flags = kLogInkModule;
    EXPECT_EQ(module.Create(ink().path(), folder().settings()), 0u);
  }
  Result CountPage() {
    if (Result r = module.SetPageValues(store, page.extent())) return r;
    return module.AddDotCount(std::vector<VL_DOT_COUNT>(inks.size()), 0, 0);
  }

  InkModule module{trace};
};

// The module refuses a page within a page.
TEST(InkModule, EndsAPageThatWasBrokenOffBeforeTheNext) {
  InkModuleBench bench;
  EXPECT_EQ(bench.CountPage(), 0u);  // whatever the stand-in allocates once
  bool failed = true;
  for (int nth = 0; failed; ++nth) {
    allocations_left = nth;
    CatchAll([&] { return bench.CountPage(); });
    failed = std::exchange(allocations_left, kNoneFails) < 0;
    EXPECT_EQ(bench.CountPage(), 0u);
  }
  bool in_page = false;
  for (const std::string& call : bench.ink().Functions()) {
    if (call != "VlStartPage" && call != "VlEndPage") continue;
    ASSERT_EQ(in_page, call == "VlEndPage");
    in_page = !in_page;
  }
}

// Its trace fails behind the deletion.
TEST(InkModule, IsDeletedOnce) {
  int left = kNoneFails;
  for (const bool last_one_fails : {false, true}) {
    InkModuleBench bench;
    bench.ink().Clear();
    allocations_left = last_one_fails ? kNoneFails - left - 1 : kNoneFails;
    EXPECT_EQ(CatchAll([&] { return bench.module.Terminate(); }), 0u);
    left = std::exchange(allocations_left, kNoneFails);
    EXPECT_EQ(bench.module.Terminate(), 0u);
    EXPECT_EQ(bench.ink().Functions(), std::vector<std::string>{"VlDeleteInstance"});
  }
}

TEST(InkModule, AJobWithoutAPageLeavesNoErrorText) {
  InkModuleBench bench;
  bench.ink().Answer("VlEndJob", 1);  // it was told no inks
  EXPECT_EQ(bench.module.StartJob(), 0u);
  EXPECT_EQ(bench.module.EndJob(), 0u);
  EXPECT_STREQ(bench.trace.logger()->last_error, "");
  EXPECT_EQ(bench.CountPage(), 0u);
  EXPECT_EQ(bench.module.EndJob(), Result{QXHR_ERR_INTERNAL} | kFromInkModule);
  EXPECT_STRNE(bench.trace.logger()->last_error, "");
}

}  // namespace
}  // namespace qxhr
