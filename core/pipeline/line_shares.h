// How a band's lines are shared among the worker threads. A module works on groups of lines and keeps an
// incomplete group for its next call, so every share but the last ends with a whole group, and the band's
// first share goes to the thread whose module kept lines of the band before.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

#include "common/platform.h"

namespace qxhr {

struct LineShare {
  int32_t thread;
  int32_t top;  // lines of the band's clip
  int32_t bottom;
  int32_t first_row;  // where its output begins, in rows from the band's first one
};

struct LinesToShare {
  int32_t lines;
  int32_t percent;       // output rows for 100 lines
  int32_t group;         // output rows that the module works on at a time
  int32_t threads;       // 1 to kMaxThreads
  int32_t first_thread;  // the one whose module kept rows; 0 when none did
  int32_t kept_rows;
  int32_t smallest = 1;  // lines; every share but the first and last is a multiple
};

class LineShares {
 public:
  explicit LineShares(const LinesToShare& band);
  size_t size() const { return count_; }
  const LineShare& operator[](size_t i) const { return shares_[i]; }
  const LineShare* begin() const { return shares_.data(); }
  const LineShare* end() const { return shares_.data() + count_; }

 private:
  std::array<LineShare, kMaxThreads> shares_{};
  size_t count_ = 0;
};

}  // namespace qxhr
