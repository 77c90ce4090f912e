#include "halftone/icc/lab_samples.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace qxhr::icc {
namespace {

TEST(LabSamples, MeetXyzAtWhiteAndAtTheEnds) {
  constexpr Triple kWhite = {31594, 32768, 27030};
  EXPECT_EQ(XyzFromLabWords({65280, 32768, 32768}, 2), kWhite);
  EXPECT_EQ(XyzFromLabWords({65535, 32768, 32768}, 4), kWhite);
  EXPECT_EQ(XyzFromLabBytes({255, 128, 128}), kWhite);
  EXPECT_EQ(XyzFromLabWords({0, 32768, 32768}, 4), (Triple{0, 0, 0}));
  // X and Z of strong colours end at 2.0, from bytes at the end of their 16 bits.
  EXPECT_EQ(XyzFromLabWords({65535, 65535, 0}, 4)[2], 54061);
  EXPECT_EQ(XyzFromLabBytes({255, 255, 0})[2], 65535);

  const Triple white = LabWordsFromXyz({31595, 32768, 27031}, 2);
  EXPECT_EQ(white[0], 65280);
  EXPECT_NEAR(white[1], 32768, 3);
  EXPECT_NEAR(white[2], 32768, 3);
  // Green has an a* far below -128, blue a b*; what is above 127 ends where L* does.
  EXPECT_EQ(LabWordsFromXyz({0, 32768, 0}, 2), (Triple{65280, 0, 65280}));
  EXPECT_EQ(LabWordsFromXyz({65535, 0, 65535}, 4), (Triple{0, 65535, 0}));
}

}  // namespace
}  // namespace qxhr::icc
