/*
 * Checks the rules for signatures, formats and buffers with tables of cases, each run under a
 * trace that names its row. The first two tests ask about spaces and codes directly, while the
 * third goes through CheckBufferFormat and compares the code of the error it throws. Spaces and
 * formats stand as plain numbers, so renumbering the enum or moving a row of the format table
 * fails here.
 */
#include "halftone/icc/colour_spaces.h"

#include <gtest/gtest.h>

#include "halftone/icc/error.h"
#include "halftone/icc/tags.h"

namespace qxhr::icc {
namespace {

TEST(ColourSpaces, SignaturesNameSpacesAndTheirChannels) {
  struct Case {
    char signature[5];
    int32_t space;
    int channels;
  };
  // The CLR rows try digits and letters as well as the first character beyond each end, 1 and G,
  // which give no space and so 0 channels.
  for (const Case& c : {Case{"GRAY", 0, 1},
                        {"RGB ", 1, 3},
                        {"Lab ", 2, 3},
                        {"XYZ ", 3, 3},
                        {"CMYK", 4, 4},
                        {"2CLR", 6, 2},
                        {"3CLR", 7, 3},
                        {"HLS ", 7, 3},
                        {"4CLR", 8, 4},
                        {"9CLR", 13, 9},
                        {"ACLR", 14, 10},
                        {"FCLR", 19, 15},
                        {"1CLR", -1, 0},
                        {"GCLR", -1, 0},
                        {"nmcl", -1, 0}}) {
    SCOPED_TRACE(c.signature);
    EXPECT_EQ(SpaceOfSignature(Signature(c.signature)), c.space);
    EXPECT_EQ(SpaceChannels(SpaceOfSignature(Signature(c.signature))), c.channels);
  }
}

// Codes that a space accepts, as callers know them.
TEST(ColourSpaces, FormatsFitTheirSpacesAlone) {
  struct Case {
    int32_t space;
    std::vector<int32_t> codes;
  };
  // 5 is a gap in the enum and 6 has two colours, so neither takes a code. 19 has fifteen colours,
  // model 23, whose codes start at 34 + 3 * 11 = 67.
  for (const Case& c : {Case{0, {15, 20, 21}},
                        {1, {0, 1, 2, 3, 4, 5, 6, 7, 8, 17, 18, 19, 22, 23, 24, 25, 26, 27}},
                        {2, {12, 13, 14}},
                        {3, {28, 29, 30}},
                        {4, {9, 10, 11}},
                        {5, {}},
                        {6, {}},
                        {8, {9, 10, 11, 34, 35, 36}},
                        {9, {37, 38, 39}},
                        {19, {67, 68, 69}}}) {
    SCOPED_TRACE(c.space);
    std::vector<int32_t> fitting;
    // Goes one past either end of 0 to 69, to try codes that have no description.
    for (int32_t code = -1; code <= 70; ++code) {
      if (FormatFits(code, static_cast<Space>(c.space))) fitting.push_back(code);
    }
    EXPECT_EQ(fitting, c.codes);
  }
}

TEST(ColourSpaces, BuffersMustHoldTheirPixels) {
  struct Case {
    const char* name;
    CMM_BUFFER_FORMAT format;
    bool gamut_check;
    int32_t code;
  };
  // After pixels and rows come two fields that CheckBufferFormat does not read, then format and
  // samples of the input and of the output. 300000 * 300000 is exactly 9e10, the most that passes.
  for (const Case& c : {
           Case{"bytes", {10, 1, 30, 30, 0, 3, 0, 3}, false, 0},
           {"alpha", {10, 1, 40, 30, 2, 4, 0, 3}, false, 0},
           {"alpha without its sample", {10, 1, 30, 30, 2, 3, 0, 3}, false, CMM_ERR_GEOMETRY},
           {"17 samples", {10, 1, 170, 30, 2, 17, 0, 3}, false, CMM_ERR_GEOMETRY},
           {"two samples", {10, 1, 30, 20, 0, 3, 0, 2}, false, CMM_ERR_GEOMETRY},
           {"no buffer has this model", {10, 1, 30, 30, 16, 3, 0, 3}, false, CMM_ERR_FORMAT},
           {"most pixels", {300000, 300000, 1, 1, 0, 3, 0, 3}, false, 0},
           {"one row more", {300000, 300001, 1, 1, 0, 3, 0, 3}, false, CMM_ERR_GEOMETRY},
           {"gamut check", {10, 1, 30, 10, 0, 3, 15, 1}, true, 0},
           {"gamut check in words", {10, 1, 30, 20, 0, 3, 20, 1}, true, CMM_ERR_FORMAT},
       }) {
    SCOPED_TRACE(c.name);
    // Stays 0 if nothing is thrown, as the good cases expect.
    int32_t code = 0;
    try {
      CheckBufferFormat(c.format, kRgb, c.gamut_check ? kGrey : kRgb, c.gamut_check);
    } catch (const CmmError& e) {
      code = e.code();
    }
    EXPECT_EQ(code, c.code);
  }
}

}  // namespace
}  // namespace qxhr::icc
