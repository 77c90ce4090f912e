#include "core/output/spool_ring.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <vector>

namespace qxhr {
namespace {

constexpr int32_t kMegabyte = 1 << 20;

std::vector<uint8_t> Block(size_t length, uint8_t seed) {
  std::vector<uint8_t> block(length);
  for (size_t i = 0; i < length; ++i) block[i] = static_cast<uint8_t>(seed + i * 7);
  return block;
}

// A ring of one megabyte, and a host that can be held up and can refuse.
struct RingAndHost {
  RingAndHost() {
    int32_t megabytes = 1;
    EXPECT_EQ(ring.Start(&megabytes,
                         [this](std::span<const uint8_t> block, int32_t stage) {
                           while (blocked) std::this_thread::sleep_for(std::chrono::milliseconds(1));
                           if (++calls == refused_call) return false;
                           bytes.insert(bytes.end(), block.begin(), block.end());
                           stages.push_back(stage);
                           return true;
                         }),
              0u);
  }
  std::vector<uint8_t> bytes;  // read them only after the ring ran empty
  std::vector<int32_t> stages;
  int calls = 0;
  std::atomic<int> refused_call = 0;
  std::atomic<bool> blocked = false;
  SpoolRing ring;
};

TEST(SpoolRing, DeliversEveryByteInOrder) {
  // The third row puts a record's length across the ring's end, the fourth ends a record exactly there. The
  // last one has a block that no ring of this size can hold.
  for (const std::vector<size_t>& lengths : {std::vector<size_t>{3, 1, 70000},
                                             {900000, 900000, 5},
                                             {kMegabyte - 6, 100, 100},
                                             {kMegabyte - 4, 9},
                                             {5, 3 * kMegabyte, 9}}) {
    RingAndHost host;
    std::vector<uint8_t> sent;
    for (size_t i = 0; i < lengths.size(); ++i) {
      const auto block = Block(lengths[i], static_cast<uint8_t>(i));
      EXPECT_TRUE(host.ring.WriteMarker());
      EXPECT_TRUE(host.ring.Write(block));
      sent.insert(sent.end(), block.begin(), block.end());
    }
    EXPECT_EQ(host.ring.Stop(), 0u);
    EXPECT_EQ(host.bytes, sent);
  }
}

TEST(SpoolRing, ARefusalIsToldOnceAndDropsWhatStandsBehind) {
  RingAndHost host;
  host.blocked = true;
  host.refused_call = 3;
  for (uint8_t i = 0; i < 5; ++i) EXPECT_TRUE(host.ring.Write(Block(1, i)));
  host.blocked = false;
  EXPECT_FALSE(host.ring.WaitDrained());
  EXPECT_TRUE(host.ring.WriteMarker());
  EXPECT_TRUE(host.ring.Write(Block(1, 9)));
  EXPECT_EQ(host.ring.Stop(), 0u);
  EXPECT_EQ(host.bytes, (std::vector<uint8_t>{0, 1, 9}));
}

TEST(SpoolRing, DiscardsOnlyWhatIsQueuedBehindAMarker) {
  for (const bool marked : {true, false}) {
    RingAndHost host;
    host.blocked = true;
    host.ring.Write(Block(1, 1));
    if (marked) host.ring.WriteMarker();
    host.ring.Write(Block(1, 2));
    std::thread release([&host] {
      std::this_thread::sleep_for(std::chrono::milliseconds(50));  // until the request below is made
      host.blocked = false;
    });
    EXPECT_TRUE(host.ring.DiscardAfterMarker());
    release.join();
    // A request that met no marker must not hit the next page.
    host.ring.WriteMarker();
    host.ring.Write(Block(1, 3));
    EXPECT_EQ(host.ring.Stop(), 0u);
    EXPECT_EQ(host.bytes, marked ? (std::vector<uint8_t>{1, 3}) : (std::vector<uint8_t>{1, 2, 3}));
  }
}

TEST(SpoolRing, EveryBlockKeepsTheStageOfItsTime) {
  RingAndHost host;
  for (const int32_t stage : {100, 220, 220, 221, 100}) {
    EXPECT_TRUE(host.ring.SetStage(stage));
    EXPECT_TRUE(host.ring.Write(Block(4, 0)));
  }
  host.ring.Stop();
  EXPECT_EQ(host.stages, (std::vector<int32_t>{100, 220, 220, 221, 100}));
}

TEST(SpoolRing, TakesTheMemoryThatThereIs) {
  SpoolRing ring;
  int32_t megabytes = 2100;
  EXPECT_EQ(ring.Start(&megabytes, [](auto, auto) { return true; }), 0u);
  EXPECT_LE(megabytes, 2000);
  EXPECT_EQ(megabytes % 50, 0);
}

}  // namespace
}  // namespace qxhr
