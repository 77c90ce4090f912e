/*
 * Writes small profiles in memory and compares the lightness of both black points with expected
 * values. Lut and OwnPoints build the tags byte by byte, and a table of cases pairs them with
 * rendering intents, so that the tag, the table nodes, the estimate and the fallback to 0 have
 * their turn.
 */
#include "halftone/icc/black_point.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "halftone/icc/device_link_maker.h"

namespace qxhr::icc {
namespace {

constexpr uint16_t kWhite = 0xFFFF, kTenth = 0x1999, kFifth = 0x3333;

// "mft2" between Lab and inks: each output is the input of its number, but the first one begins at `black`,
// and the last node has `last` there. Inputs up to `clip` count as 0.
std::vector<uint8_t> Lut(int inputs, int outputs, uint16_t black, uint16_t last = kWhite, uint16_t clip = 0) {
  BigEndianBytes lut;
  lut.Text("mft2").U32(0).U8(inputs).U8(outputs).U8(2).U8(0);
  for (int i = 0; i < 9; ++i) lut.Fixed(i % 4 == 0);
  lut.U16(256).U16(2);
  for (int i = 0; i < 256 * inputs; ++i) {
    // Only the first input is clipped. With 0x3333, entry 51 is 51 * 257 = 13107 and still gives
    // 0, while entry 255 reaches 0xFFFF. The product with 0xFFFF outgrows 32 bits, hence the LL.
    const int unused = i < 256 ? clip : 0;
    lut.U16(std::max(0, i % 256 * 257 - unused) * 0xFFFFLL / (0xFFFF - unused));
  }
  const int nodes = 1 << inputs;
  for (int node = 0; node < nodes; ++node) {
    // The first input is the highest bit of the node number, so it is 0 in the lower half of the
    // nodes. `last` is tested first and wins over the other two values.
    lut.U16(node == nodes - 1 ? last : node < nodes / 2 ? black : kWhite);
    for (int k = 1; k < outputs; ++k) lut.U16(k < inputs && (node >> (inputs - 1 - k) & 1) ? kWhite : 0);
  }
  for (int k = 0; k < outputs; ++k) lut.U16(0).U16(kWhite);
  return lut;
}

std::vector<uint8_t> OwnPoints() {  // Y is 0.01, 0.02, ...
  BigEndianBytes tag;
  tag.Text("ebbp").U32(0);
  for (int i = 1; i <= 8; ++i) tag.Fixed(0).Fixed(i / 100.0).Fixed(0);
  return tag;
}

TEST(BlackPoint, ComesFromTheProfile) {
  using Tags = decltype(ProfileContent::tags);
  const uint32_t a2b0 = Signature("A2B0"), a2b1 = Signature("A2B1"), b2a0 = Signature("B2A0");
  const std::vector<uint8_t> dark = Lut(3, 3, kTenth), cmyk = Lut(4, 3, 0, kTenth);
  // The tag stands beside a table whose black is 0.1, so these cases also show that the tag wins.
  const Tags own = {{Signature("ebbp"), OwnPoints()}, {a2b0, dark}};
  // `to_lab` gets no darker than L* 20, and `from_lab` sends L* up to 20 to 0. A round trip thus
  // returns 20 for those and leaves lighter ones alone.
  const std::vector<uint8_t> to_lab = Lut(3, 3, kFifth), from_lab = Lut(3, 3, 0, kWhite, kFifth);
  const Tags printer = {{a2b0, to_lab}, {b2a0, from_lab}, {a2b1, to_lab}, {Signature("B2A1"), from_lab}};
  struct Case {
    const char* name;
    ProfileContent profile;
    int32_t intent;
    double source, destination;  // L* / 100
  };
  for (const Case& c : {
           Case{"own points", {"mntr", "RGB ", "Lab ", 4, own}, 0, 0.0899, 0.2673},
           Case{"own relative points", {"mntr", "RGB ", "Lab ", 4, own}, 1, 0.1549, 0.2934},
           Case{"own saturated points", {"mntr", "RGB ", "Lab ", 4, own}, 2, 0.2367, 0.3398},
           Case{"own absolute points", {"mntr", "RGB ", "Lab ", 4, own}, 3, 0.2003, 0.3177},
           Case{"absolute", {"mntr", "RGB ", "Lab ", 4, {{a2b1, dark}}}, 3, 0, 0},
           Case{"first node", {"mntr", "RGB ", "Lab ", 4, {{a2b1, dark}}}, 1, 0.1, 0.1},
           Case{"too light a node", {"mntr", "RGB ", "Lab ", 4, {{a2b0, Lut(3, 3, 0xF000)}}}, 0, 0.5, 0.5},
           Case{"no table for the intent", {"mntr", "RGB ", "Lab ", 4, {{a2b0, dark}}}, 1, 0, 0},
           Case{"table of other channels", {"mntr", "RGB ", "Lab ", 4, {{a2b0, cmyk}}}, 0, 0, 0},
           Case{"last node", {"scnr", "CMYK", "Lab ", 4, {{a2b0, cmyk}, {b2a0, Lut(3, 4, 0)}}}, 0, 0.1, 0},
           Case{"shadows that clip", {"prtr", "RGB ", "Lab ", 4, printer}, 0, 0.2, 0.2},
           Case{"all but shadows unchanged", {"prtr", "RGB ", "Lab ", 4, printer}, 1, 0.2, 0.2},
       }) {
    SCOPED_TRACE(c.name);
    const CMM_PROFILE profile(MakeProfile(c.profile));
    EXPECT_NEAR(SourceBlackPoint(profile, c.intent).l / 65536.0, c.source, 0.01);
    EXPECT_NEAR(DestinationBlackPoint(profile, c.intent).l / 65536.0, c.destination, 0.01);
  }
}

}  // namespace
}  // namespace qxhr::icc
