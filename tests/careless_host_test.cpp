// A host that calls whatever comes to its mind: pages left half done, bands that overlap or leave gaps, data
// refused, settings changed in between. Once it has ended what it began, nothing of that may show.
#include <gtest/gtest.h>

#include <random>

#include "tests/sample_host.h"

namespace qxhr {
namespace {

Image Picture(int32_t width, int32_t height, int32_t pixel_bytes) {
  return Image(width, height, pixel_bytes, [](int x, int y, int i) { return x * (i + 1) * 2 + y * 3; });
}

// Makes random calls, then cleans up like a host that has come to its senses. The seed decides the
// sequence, so a failing one can be run again.
class CarelessHost : public SampleHost {
 public:
  CarelessHost(const HostSetup& setup, uint32_t seed) : SampleHost(setup), random_(seed) {}

  // The results are ignored on purpose, since many of these calls come out of order. Data is
  // refused in about one call out of twelve, drawn anew each time, and bands are the most frequent
  // choice.
  void CallAnything() {
    refuse = Below(12) == 0;
    switch (Below(12)) {
      case 0:
      case 1:
        QXHR_StartJob(instance);
        break;
      case 2:
      case 3:
        // The picture is replaced only if its page was accepted, so that later bands come from the
        // page that is really open.
        if (Image next = Picture(1 + Below(150), 1 + Below(150), 3 + Below(2)); StartPage(next) == 0)
          page_ = next;
        break;
      case 4:
        QXHR_EndPage(instance, Below(2));
        break;
      case 5:
        QXHR_EndJob(instance);
        break;
      case 6: {
        constexpr decltype(&QXHR_DoRepeat) kCalls[] = {QXHR_StartRepeatMode, QXHR_DoRepeat,
                                                       QXHR_EndRepeatMode};
        kCalls[Below(3)](instance);
        break;
      }
      case 7:
        Try(kBannerMode, Below(3));
        Try(kPrintMode, SampleModes()[static_cast<size_t>(Below(12))].number());
        break;
      default:
        const int32_t top = Below(page_.height);
        // The band has at least one line and ends within the picture: with height 10 and top 7,
        // the end lies between 8 and 10.
        Band(page_, top, top + 1 + Below(page_.height - top));
    }
  }

  // Ends the page first, then the repeat mode and the job around it. A call order error means that
  // there was nothing to end. The modes that CallAnything may have changed are put back last.
  void EndEverything(const SampleMode& mode) {
    refuse = false;
    // Data that was refused behind the host's back may let the first try fail.
    for (const auto& end :
         {+[](QxhrInstance* i) { return QXHR_EndPage(i, 0); }, &QXHR_EndRepeatMode, &QXHR_EndJob}) {
      uint32_t result = end(instance);
      for (int i = 0; i < 3 && result != 0 && result != QXHR_ERR_CALL_ORDER; ++i) result = end(instance);
      EXPECT_TRUE(result == 0 || result == QXHR_ERR_CALL_ORDER) << ErrorText();
    }
    Set(kBannerMode, 0);
    Select(mode);
  }

 private:
  // The end must be at least 1. The page begins as a single pixel for that reason: a band may be
  // drawn before any page has started.
  int32_t Below(int32_t end) { return static_cast<int32_t>(random_() % static_cast<uint32_t>(end)); }
  void Try(int32_t param, int32_t value) { QXHR_SetValue(instance, param, &value, 1); }

  std::mt19937 random_;
  Image page_ = Picture(1, 1, 3);
};

TEST(CarelessHost, PrintsTheNextPageLikeAFirstOne) {
  const Image picture = Picture(130, 90, 3);
  for (const HostSetup& setup :
       {HostSetup{.mode = {SampleMode::kDiffusion, 1, 1}, .threads = 3},
        HostSetup{.mode = {SampleMode::kScreening, 2, 0}, .threads = 2, .ring_megabytes = 1},
        HostSetup{.threads = 2, .ring_megabytes = 1, .spool_type = QXHR_SPOOL_VSL3}}) {
    SampleHost fresh(setup);
    fresh.Print(picture);
    for (uint32_t seed = 1; seed <= 5; ++seed) {
      SCOPED_TRACE(testing::Message()
                   << "mode " << setup.mode.number() << ", type " << setup.spool_type << ", seed " << seed);
      CarelessHost host(setup, seed);
      for (int call = 0; call < 40; ++call) host.CallAnything();
      host.EndEverything(setup.mode);
      host.Print(picture);
      // Compares the whole streams, yet keeps them out of the failure message, which ASSERT_EQ
      // would fill with both.
      ASSERT_TRUE(host.commands == fresh.commands);
    }
  }
}

}  // namespace
}  // namespace qxhr
