#include "core/pipeline/line_shares.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

namespace qxhr {
namespace {

struct Share {
  int32_t thread, top, bottom;
  bool operator==(const Share&) const = default;
};

TEST(LineShares, GivesEveryThreadWholeGroups) {
  const struct {
    const char* name;
    LinesToShare band;
    std::vector<Share> shares;
  } kCases[] = {
      {"no scaling", {100, 100, 2, 4, 0, 0}, {{0, 0, 26}, {1, 26, 52}, {2, 52, 78}, {3, 78, 100}}},
      {"200 %", {100, 200, 2, 4, 0, 0}, {{0, 0, 25}, {1, 25, 50}, {2, 50, 75}, {3, 75, 100}}},
      {"200 %, pairs of lines",
       {100, 200, 2, 4, 0, 0, 2},
       {{0, 0, 26}, {1, 26, 52}, {2, 52, 78}, {3, 78, 100}}},
      {"150 %", {100, 150, 2, 4, 0, 0}, {{0, 0, 28}, {1, 28, 56}, {2, 56, 84}, {3, 84, 100}}},
      {"odd end", {65, 100, 2, 4, 0, 0}, {{0, 0, 18}, {1, 18, 36}, {2, 36, 54}, {3, 54, 65}}},
      {"a kept line", {64, 100, 2, 4, 3, 1}, {{3, 0, 15}, {0, 15, 31}, {1, 31, 47}, {2, 47, 64}}},
      {"fewer shares than threads", {6, 100, 2, 4, 1, 0}, {{1, 0, 2}, {2, 2, 4}, {3, 4, 6}}},
      {"one thread, not the first", {10, 100, 2, 1, 3, 1}, {{3, 0, 10}}},
      {"no unit within the band", {64, 166, 2, 4, 2, 1}, {{2, 0, 64}}},
      {"no first share fits", {64, 200, 2, 4, 2, 1}, {{2, 0, 64}}},
      {"one line", {1, 100, 2, 4, 0, 0}, {{0, 0, 1}}},
  };
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.name);
    std::vector<Share> shares;
    for (const LineShare& share : LineShares(c.band))
      shares.push_back({share.thread, share.top, share.bottom});
    EXPECT_EQ(shares, c.shares);
  }
}

// Two shares that write the same row, or leave one out, print a stripe.
TEST(LineShares, RowsJoinWithoutGapOrOverlap) {
  for (const int32_t percent : {50, 100, 150, 200, 300, 75}) {
    for (int32_t lines = 1; lines < 200; ++lines) {
      for (int32_t threads = 1; threads <= kMaxThreads; ++threads) {
        for (const auto& [kept, smallest] :
             {std::pair(0, 1), std::pair(1, 1), std::pair(0, 2), std::pair(1, 2)}) {
          int64_t rows = 0;
          for (const LineShare& share :
               LineShares({lines, percent, 2, threads, threads - 1, kept, smallest})) {
            ASSERT_EQ(share.first_row, rows) << percent << " " << lines << " " << threads << " " << kept;
            rows = int64_t{share.bottom} * percent / 100 + kept;
            ASSERT_TRUE(rows % 2 == 0 || share.bottom == lines);
          }
        }
      }
    }
  }
}

}  // namespace
}  // namespace qxhr
