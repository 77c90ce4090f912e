/*
 * Builds small tags byte by byte and checks what ReadTag makes of them. One table of examples,
 * each with its bytes and the numbers and warnings expected of them, serves two tests: the first
 * reads each example whole and compares it flattened, the second reads each shorter beginning of
 * the same bytes. The third test has its own list of malformed tags, which have to end in
 * BadResource.
 */
#include "halftone/icc/tags.h"

#include <gtest/gtest.h>

#include "halftone/icc/device_link_maker.h"

namespace qxhr::icc {
namespace {

using Numbers = std::vector<int64_t>;

// Writes the eight bytes that start a tag: its type and four zero bytes. Offsets inside the
// examples count from the type's first byte, so they include these eight.
BigEndianBytes Of(const char (&type)[5]) { return BigEndianBytes().Text(type).U32(0); }

// Lists no types, so each known one is accepted. The Tag borrows `bytes`, so the caller's vector
// has to outlive it.
Tag Read(const std::vector<uint8_t>& bytes) { return ReadTag(ByteReader(bytes, std::endian::big)); }

// Everything a tag says, depth first: numbers, then how many bytes.
void Flatten(const Tag& tag, Numbers& all) {
  all.insert(all.end(), tag.numbers.begin(), tag.numbers.end());
  // An empty range adds nothing, so a size is expected only where there are bytes. Their values
  // are not compared.
  if (tag.bytes.size()) all.push_back(static_cast<int64_t>(tag.bytes.size()));
  for (const Tag& child : tag.children) Flatten(child, all);
}

// Fill takes the size to reach, not a number of bytes to add. 8 + 4 + 1 + 4 + 4 + 2 + 1 = 24 bytes
// come before it, so it adds 91 - 24 = 67, the last number expected of a description.
BigEndianBytes Description() {  // 'A' without its NUL, no Unicode text, no language
  return Of("desc").U32(1).U8('A').U32(0).U32(0).U16(0).U8(0).Fill(91);
}

struct Example {
  const char* name;
  std::vector<uint8_t> bytes;
  Numbers says;
  std::vector<int32_t> warnings = {};
};

// Offsets are worked out by hand and move with the bytes before them. The shared localised text
// starts at 8 + 4 + 4 + 2 * 12 = 40, and both records point there, so its 4 bytes are counted
// twice. In "elements" the curve at 32 is listed after the table at 48.
std::vector<Example> Examples() {
  // A single entry is a gamma in 8.8 fixed point: 0x0233 / 256 is about 2.2 and gives no warning,
  // 0x0301 / 256 is just above 3 and does.
  const BigEndianBytes gamma = Of("curv").U32(1).U16(0x0233);
  return {
      {"chromaticity", Of("chrm").U16(1).U16(2).U32(3).U32(4), {1, 2, 3, 4}},
      {"colorant order", Of("clro").U32(3).U8(2).U8(0).U8(1), {3, 2, 0, 1}},
      {"colorants", Of("clrt").U32(1).Fill(44).U16(5).U16(6).U16(7), {1, 5, 6, 7, 32}},
      {"rendering names",
       Of("crdi").U32(1).U8('P').U32(0).U32(0).U32(2).U16(0).U32(0),
       {1, 1, 0, 0, 2, 2, 0}},
      {"identity curve", Of("curv").U32(0), {0}},
      {"gamma", gamma, {1, 0x0233}},
      {"steep gamma", Of("curv").U32(1).U16(0x0301), {1, 0x0301}, {kSteepGamma}},
      {"data", Of("data").U32(1).U16(7), {1, 2}},
      {"date", Of("dtim").U16(2024).U16(2).U16(29).U16(1).U16(2).U16(3), {2024, 2, 29, 1, 2, 3}},
      {"device settings",  // one platform of one combination of one setting with two values
       Of("devs").U32(1).Text("msft").U32(34).U32(1).U32(22).U32(1).Text("rsln").U32(1).U32(2).U16(0x0102),
       {1, 0x6D736674, 34, 1, 22, 1, 0x72736C6E, 1, 2, 2}},
      {"measurement", Of("meas").U32(1).U32(2).U32(3).U32(4).U32(5).U32(6).U32(7), {1, 2, 3, 4, 5, 6, 7}},
      {"localised texts that share one",
       Of("mluc").U32(2).U32(12).Text("enUS").U32(4).U32(40).Text("deDE").U32(4).U32(40).U32(0),
       {2, 12, 0x656E, 0x5553, 4, 40, 4, 0x6465, 0x4445, 4, 40, 4}},
      {"named colours, old",  // without a profile's header a colour has three device values
       Of("ncol").U32(0).U32(1).U8('p').U8(0).U8(0).U8('x').U8(0).U8(9).U8(8).U8(7),
       {0, 1, 2, 1, 9, 8, 7, 2}},
      {"named colours",
       Of("ncl2").U32(0).U32(1).U32(1).Fill(116).U16(1).U16(2).U16(3).U16(4),
       {0, 1, 1, 64, 1, 2, 3, 4, 32}},
      {"function", Of("para").U16(1).U16(0).Fixed(2).Fixed(1).Fixed(0.5), {1, 0, 0x20000, 0x10000, 0x8000}},
      {"steep function", Of("para").U16(0).U16(0).Fixed(3), {0, 0, 0x30000}, {kSteepGamma}},
      {"unknown function", Of("para").U16(5).U16(0).Fixed(1).Fixed(1), {5, 0, 0x10000, 0x10000}},
      {"sequence",  // a localised text ends at its last one's end, on a boundary of four bytes
       Of("pseq")
           .U32(1)
           .U32(1)
           .U32(2)
           .U32(0)
           .U32(3)
           .U32(4)
           .Append(Of("mluc").U32(1).U32(12).Text("enUS").U32(2).U32(28).U16('A').U16(0))
           .Append(Description()),
       {1, 1, 2, 3, 4, 1, 12, 0x656E, 0x5553, 2, 28, 2, 1, 0, 0, 0, 0, 1, 67}},
      {"responses",  // one channel, one measurement of one point
       Of("rcs2").U16(1).U16(1).U32(16).Text("StaA").U32(1).U32(7).U32(8).U32(9).U16(10).U16(0).U32(11),
       {1, 1, 0x53746141, 1, 7, 8, 9, 10, 0, 11}},
      {"signed numbers", Of("sf32").Fixed(-1), {-0x10000}},
      {"screening", Of("scrn").U32(1).U32(1).U32(2).U32(3).U32(4), {1, 1, 2, 3, 4}},
      {"signature", Of("sig ").Text("CRT "), {0x43525420}},
      {"text", Of("text").U16(0), {2}},
      {"unsigned numbers", Of("uf32").U32(0xFFFF0000), {0xFFFF0000}},
      {"ink curves", Of("bfd ").U32(1).U16(5).U32(1).U16(6).U8('a').U8(0).U8('b'), {1, 5, 1, 6, 2}},
      {"bytes", Of("ui08").U16(0), {2}},
      {"words", Of("ui16").U16(1).U16(2), {1, 2}},
      {"double words", Of("ui32").U32(1), {1}},
      {"quad words", Of("ui64").U32(1).U32(2), {0x100000002}},
      {"viewing", Of("view").U32(1).U32(2).U32(3).U32(4).U32(5).U32(6).U32(7), {1, 2, 3, 4, 5, 6, 7}},
      {"XYZ", Of("XYZ ").U32(1).U32(2).U32(3), {1, 2, 3}},
      {"description", Description(), {1, 0, 0, 0, 0, 1, 67}, {kTextUnended, kTextWithoutLanguage}},
      {"grey curve", Of("grdi").U16(1).U16(2).U16(1).U16(200), {1, 2, 1, 200}},
      {"black points", Of("ebbp").Fill(104), Numbers(24)},
      {"byte LUT",  // 1 to 1, two nodes
       Of("mft1").U8(1).U8(1).U8(2).U8(0).Fill(48 + 256 + 2 + 256),
       {1, 1, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 256, 256, 256, 2, 256}},
      {"word LUT",
       Of("mft2").U8(1).U8(1).U8(2).U8(0).Fill(48).U16(2).U16(3).Fill(52 + 4 + 4 + 6),
       {1, 1, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2, 3, 4, 4, 6}},
      {"elements",  // curves behind a table: 1 to 1, two nodes of bytes
       Of("mAB ")
           .U8(1)
           .U8(1)
           .U16(0)
           .U32(32)
           .U32(0)
           .U32(0)
           .U32(48)
           .U32(0)
           .Append(gamma)
           .Fill(48)
           .U8(2)
           .Fill(64)
           .U8(1)
           .U8(0)
           .U16(0)
           .U8(10)
           .U8(20),
       {1, 1, 0, 32, 0, 0, 48, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 2, 1, 0x0233}},
  };
}

TEST(Tags, EveryTypeSaysWhatItsBytesHold) {
  for (const Example& c : Examples()) {
    SCOPED_TRACE(c.name);
    const Tag tag = Read(c.bytes);
    Numbers says;
    Flatten(tag, says);
    EXPECT_EQ(says, c.says);
    // Compares the outer tag's own warnings, not those of its children: "sequence" expects none,
    // although it holds a description, which read alone gives two.
    EXPECT_EQ(tag.warnings, c.warnings);
  }
}

// Cut anywhere, a tag either still reads (lists that run to the end become shorter) or is refused.
TEST(Tags, NeverReadPastTheirEnd) {
  for (const Example& c : Examples()) {
    SCOPED_TRACE(c.name);
    for (size_t size = 0; size < c.bytes.size(); ++size) {
      // A copy of just this length, so that a read past the cut leaves the vector, where a memory
      // checker can notice it, instead of finding the example's next bytes.
      const std::vector<uint8_t> cut(c.bytes.begin(), c.bytes.begin() + size);
      try {
        Read(cut);
      } catch (const BadResource&) {
      }
    }
  }
}

TEST(Tags, RefuseWhatOnlyLooksLikeATag) {
  // Filled up to 5000 bytes, so that a small table is not refused for lack of data: 3 inputs, 16
  // outputs and 2 nodes need 52 + 12 + 256 + 64 = 384. A count of 255^15 nodes does not even fit
  // 64 bits.
  const auto lut = [](int inputs, int outputs, int grid, int entries) {
    return Of("mft2").U8(inputs).U8(outputs).U8(grid).U8(0).Fill(48).U16(entries).U16(2).Fill(5000);
  };
  BigEndianBytes sharing = Of("rcs2").U16(100).U16(500);  // 500 measurements at one place
  // The offsets end at 12 + 500 * 4 = 2012, and each points right there. One measurement of 100
  // channels without points takes 4 + 100 * 4 + 100 * 12 = 1604 bytes and would fit in the 1988
  // that follow, so it is the sharing that has to be refused.
  for (int i = 0; i < 500; ++i) sharing.U32(2012);
  struct Case {
    const char* name;
    std::vector<uint8_t> bytes;
  };
  for (const Case& c : {
           Case{"unknown type", Of("nope").U32(0)},
           {"more entries than bytes", Of("curv").U32(0x80000000).U16(0)},
           {"no inputs", lut(0, 3, 2, 2)},
           {"16 outputs", lut(3, 16, 2, 2)},
           {"one node", lut(3, 3, 1, 2)},
           {"one table entry", lut(3, 3, 2, 1)},
           {"255^15 nodes", lut(15, 15, 255, 2)},
           {"a LUT as a curve of a LUT",
            Of("mAB ").U8(1).U8(1).U16(0).U32(32).U32(0).U32(0).U32(0).U32(0).Text("mAB ").Fill(64)},
           {"measurements that share bytes", sharing.Fill(4000)},
           {"settings of no size", Of("devs").U32(0xFFFFFFFF).Fill(64)},
           {"a sequence inside a sequence", Of("pseq").U32(1).Fill(32).Text("pseq").Fill(64)},
       }) {
    SCOPED_TRACE(c.name);
    EXPECT_THROW(Read(c.bytes), BadResource);
  }
}

}  // namespace
}  // namespace qxhr::icc
