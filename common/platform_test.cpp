/*
 * Checks the thread crew, the path helpers and the folder check with real threads and on a real
 * file system. The crew test keeps one crew through all its runs, so threads that went to sleep
 * after one run have to serve the next. The folder test builds on its own steps: the folder made
 * first is then linked to and at last opened to everybody.
 */
#include "common/platform.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>

#include "tests/support/temp_folder.h"

namespace qxhr {
namespace {

TEST(Workers, RunAllAndAnswerTheFirstFailureInIndexOrder) {
  Workers workers;
  std::atomic<int> runs{0};
  EXPECT_EQ(workers.Run(16, [&](int) { return ++runs, 0u; }), 0u);
  EXPECT_EQ(runs, 16);
  EXPECT_EQ(workers.Run(0, [&](int) { return 1u; }), 0u);
  // Index 0 succeeds, while 1, 2 and 3 fail by an exception, a thrown number and a plain 7. The
  // exception of index 1 has to win, whichever thread ends first.
  EXPECT_EQ(workers.Run(4,
                        [](int i) -> Result {
                          if (i == 1) throw std::bad_alloc();
                          if (i == 2) throw 5;
                          return i == 3 ? 7 : 0;
                        }),
            Result{QXHR_ERR_MEMORY});
  for (int round = 0; round < 2000; ++round) {  // one after the other, with more and fewer threads
    runs = 0;
    const int count = 1 + round % 5;
    ASSERT_EQ(workers.Run(count, [&](int) { return ++runs, 0u; }), 0u);
    ASSERT_EQ(runs, count);
  }
}

TEST(Paths, BothSeparatorsWork) {
  EXPECT_EQ(NativePath("a\\b/c"), "a/b/c");
  EXPECT_EQ(FolderOf("\\drv"), "/");
  EXPECT_EQ(FolderOf("x.ini"), "./");
  struct Case {
    const char *folder, *path, *resolved;
  };
  for (const Case& c : {Case{"/d/", ".\\x.pmi", "/d/x.pmi"}, Case{"/d", "./x.pmi", "/d/x.pmi"},
                        Case{"/d/", "..\\x.pmi", "/d/../x.pmi"}, Case{"/d/", "/y/x", "/y/x"},
                        Case{"", "./x", "./x"}, Case{"/d/", "x", "x"}})
    EXPECT_EQ(ResolvePath(c.folder, c.path), c.resolved) << c.path;
}

TEST(Folders, OnlyOnesThatNobodyElseCanWriteAreTrusted) {
  const TempFolder folder;
  const std::string root = folder.path() + "trusted";
  ASSERT_EQ(mkdir(root.c_str(), 0700), 0);
  EXPECT_TRUE(IsTrustedFolder(root));
  EXPECT_TRUE(IsTrustedFolder(root + "/"));
  const std::string link = root + "/link";
  ASSERT_EQ(symlink(root.c_str(), link.c_str()), 0);
  EXPECT_FALSE(IsTrustedFolder(link));
  EXPECT_FALSE(IsTrustedFolder(link + "/"));
  // The owner stays the same; write permission for others is enough to lose the trust.
  ASSERT_EQ(chmod(root.c_str(), 0777), 0);
  EXPECT_FALSE(IsTrustedFolder(root));
  EXPECT_FALSE(IsTrustedFolder(root + "/none"));
}

}  // namespace
}  // namespace qxhr
