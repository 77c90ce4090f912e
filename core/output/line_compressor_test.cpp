/*
 * Holds the line coder to exact bytes, first for single lines and then for whole groups with their
 * heads and lengths, and has UnpackRaster undo the code of random pixels. Compress turns a case
 * into hex text, so that a mismatch can be read. Formats and sizes that have to be refused come
 * last.
 */
#include "core/output/line_compressor.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

#include "common/file_io.h"
#include "examples/printed_page/raster_code.h"

namespace qxhr {
namespace {

struct Pixels {
  int32_t format, width;
  std::vector<uint8_t> bytes;
  bool merged = false;
};

std::string Compress(const Pixels& pixels) {
  // The rows of a case have no gaps, so their number follows from the bytes: 32 bytes of RGB at a
  // width of 4 are two rows.
  const size_t stride = ImageView(pixels.format, pixels.width, 1, 0, nullptr).bytes();
  const int32_t rows = static_cast<int32_t>(pixels.bytes.size() / stride);
  std::vector<uint8_t> group;
  EXPECT_EQ(
      CompressLines({pixels.format, pixels.width, rows, stride, pixels.bytes.data()}, pixels.merged, group),
      0u);
  std::string text;
  for (const uint8_t byte : group) text += MessageText("%02X", byte);
  return text;
}

TEST(LineCompressor, CodesLines) {
  // 256 sevens are one literal and 255 repeats: a full part with no rest, which must still be
  // closed. The 9 behind them keeps the run from ending the line.
  std::vector<uint8_t> long_run(257, 7);
  long_run.back() = 9;
  const struct {
    std::vector<uint8_t> line;
    const char* code;
  } kCases[] = {
      {std::vector<uint8_t>(10, 255), "FB01"},
      {{0, 0, 0}, "FD00"},
      {{0, 0, 8, 8, 0, 0, 8, 8}, "E1867DE807"},
      {{5, 5, 9, 9, 9, 1, 2, 3, 3, 3, 3}, "97B610DF8EFCFF00"},
      {long_run, "977FFF5F0A"},
      {{10, 20, 30, 40}, "7F0A141E28"},  // shorter as it is
  };
  for (const auto& c : kCases) {
    const std::string group = Compress({101, static_cast<int32_t>(c.line.size()), c.line});
    // In hex digits: 8 bytes of head and the 4 of the only length, as format 101 has a single
    // plane.
    constexpr size_t kHead = 24;
    EXPECT_EQ(group.substr(kHead), c.code);
  }
}

TEST(LineCompressor, PutsTheLinesOfAllPlanesIntoAGroup) {
  // Six channels give eight lengths; the last two planes are filler and take FD 00, like the zeros
  // of the sixth channel.
  const struct {
    const char* name;
    Pixels pixels;
    const char* group;
  } kCases[] = {
      {"two lines of RGB",
       {kRasterRgb, 4, {255, 0,   0,   0, 255, 0,   0,   0, 0,   0,   255, 0, 0,   0,   255, 0,
                        255, 255, 255, 0, 255, 255, 255, 0, 255, 255, 255, 0, 255, 255, 255, 0}},
       "FF01040000000002"
       "0000000200000002000000020000000200000002000000020000000200000002"
       "433FFD00A11FFD00FB01FB01FB01FD00"},
      {"five pixels of CMYK with a layer",
       {kRasterInks + 6,
        5,
        {10, 20,  30, 40, 0,  0,  10, 20,  30, 40, 0,  0,  10, 20,  30,
         40, 200, 0,  10, 20, 30, 40, 200, 0,  10, 20, 30, 40, 200, 0},
        true},
       "FF03088000000001"
       "00000003000000030000000300000003"
       "00000004000000020000000200000002"
       "37FD0177F40777FE07F7D01FE1DEF103FD00FD00FD00"},
      {"two inks a pixel",
       {kRasterInks + 2, 2, {255, 0, 255, 0}},
       "FF02048000000001"
       "0000000200000002"
       "FB01FD00"},
      {"grey stays as it is", {kRasterGrey, 3, {0, 0, 0}}, "FF2104000000000100000003000000"},
  };
  for (const auto& c : kCases) EXPECT_EQ(Compress(c.pixels), c.group) << c.name;
}

// Pixels with runs, with values that come back, and with noise.
TEST(LineCompressor, APrinterReadsWhatWentIn) {
  std::mt19937 random(1);
  for (int round = 0; round < 3000; ++round) {
    const int32_t formats[] = {kRasterCmyk,     kRasterRgb,      kRasterGrey,     kRasterInks + 1,
                               kRasterInks + 2, kRasterInks + 3, kRasterInks + 4, kRasterInks + 6};
    const int32_t format = formats[random() % std::size(formats)];
    // One round in eight has a single row of up to 1200 pixels, wide enough for runs beyond 255;
    // the others have 2 to 8 rows of up to 40.
    const int32_t width = 1 + static_cast<int32_t>(random() % (round % 8 ? 40 : 1200)), rows = 1 + round % 8;
    const size_t pixel = static_cast<size_t>(ImageView(format, 0, 0, 0, nullptr).pixel_bytes());
    // Three bytes behind each row belong to no pixel and are not compared.
    const size_t stride = pixel * static_cast<size_t>(width) + 3;
    std::vector<uint8_t> bytes(stride * static_cast<size_t>(rows));
    const uint32_t repeats = random() % 12, palette = 2 + random() % 6, steps = 1 + random() % 256;
    // The first pixel stays zero, since a later byte may build on the one a pixel before. Small
    // steps give values closer than 8 to each other, where one that returns is no run.
    for (size_t i = pixel; i < bytes.size(); ++i)
      bytes[i] = random() % 12 < repeats  ? bytes[i - pixel]
                 : random() % 8 < palette ? static_cast<uint8_t>(random() % palette * 37)
                                          : static_cast<uint8_t>(bytes[i - pixel] + random() % steps);
    std::vector<uint8_t> code;
    ASSERT_EQ(CompressLines({format, width, rows, stride, bytes.data()}, false, code), 0u);
    const RasterGroup group = UnpackRaster(ByteReader(code), static_cast<size_t>(width));
    ASSERT_EQ(group.lines.size(), static_cast<size_t>(rows));
    // Unpacked pixels may be wider than those that went in, so a byte's place is found by pixel
    // and by channel.
    for (size_t y = 0; y < group.lines.size(); ++y)
      for (size_t i = 0; i < stride - 3; ++i)
        ASSERT_EQ(group.lines[y][i / pixel * group.pixel_bytes + i % pixel], bytes[y * stride + i])
            << "round " << round << ", format " << format << ", line " << y << ", byte " << i;
  }
}

TEST(LineCompressor, RefusesWhatNoPrinterKnows) {
  // A format between grey and the inks, one above 199, then no width and no rows.
  const uint8_t pixels[8] = {};
  std::vector<uint8_t> group;
  for (const ImageView& view :
       {ImageView{3, 1, 1, 8, pixels}, ImageView{201, 1, 1, 1, pixels},
        ImageView{kRasterRgb, 0, 1, 0, pixels}, ImageView{kRasterRgb, 1, 0, 4, pixels}})
    EXPECT_EQ(CompressLines(view, false, group), static_cast<Result>(QXHR_ERR_PARAM));
  EXPECT_TRUE(group.empty());
}

}  // namespace
}  // namespace qxhr
