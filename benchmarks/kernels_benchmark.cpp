// Speed of separation, halftoning and raster compression on photo-like lines, one thread. Items are output
// pixels for separation and plane pixels for halftoning, so that items_per_second reads directly against the
// goals.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "core/output/line_compressor.h"
#include "halftone/kernels/diffusion.h"
#include "halftone/kernels/separation.h"

namespace qxhr {
namespace {

// Feeds synthetic photo lines to the separation kernels, the two kinds of halftoning and the
// raster compressor. Tables, planes and input are built before each timing loop, so the loops hold
// little more than the kernel calls. Fixed random seeds give the same input on every run, which
// keeps results comparable. Screen and Diffuse both take their tile, levels and rows from Plane.
constexpr int32_t kWidth = 4800;  // 8 inches at 600 dots

// Slow waves with a little grain, as a photo has it.
std::vector<uint8_t> PhotoLine(int32_t pixels, int channels, int line) {
  std::mt19937 random(static_cast<unsigned>(line) + 1);
  std::vector<uint8_t> samples(static_cast<size_t>(pixels) * channels);
  for (size_t i = 0; i < samples.size(); ++i) {
    // Whole division, so that all channels of a pixel share one x; c only changes the wave
    // lengths.
    const double x = static_cast<double>(i / channels);
    const int c = static_cast<int>(i % channels);
    const double value =
        128 + 70 * std::sin(x / (97 + 31 * c)) + 50 * std::sin(x / (701 + 53 * c) + line / 90.0);
    // The waves stay within 128 ± 120 and the grain adds -3 to 3, which gives 5 to 251. The cast
    // to int must come before the subtraction, as the random number is unsigned and would wrap
    // below zero.
    samples[i] = static_cast<uint8_t>(std::clamp(value + static_cast<int>(random() % 7) - 3, 0.0, 255.0));
  }
  return samples;
}

void Separate(benchmark::State& state, SeparationKernelTable table, int channels) {
  const int32_t inks = static_cast<int32_t>(state.range(0));
  const size_t nodes = channels == 3 ? 64 * 64 * 64 : 32 * 32 * 32 * 32;
  // Four inks share a 32-bit word: 4 inks take one word per node, 12 inks take three.
  std::vector<uint32_t> words(nodes * ((inks + 3) / 4));
  std::mt19937 random(1);
  for (size_t i = 0; i < words.size(); ++i) words[i] = static_cast<uint32_t>(i) * 0x01010101 + random() % 4;
  SepLut lut;
  lut.node_table = words.data();
  // Input 255 lands on the last node of an axis, in steps of 1/256 node: 16128 is 63 * 256 for 64
  // nodes, 7936 is 31 * 256 for 32.
  for (int v = 0; v < 256; ++v) lut.axis_map[v] = v * (channels == 3 ? 16128 : 7936) / 255;
  SepLutSet luts{};
  luts[0] = luts[1] = &lut;

  InkPlaneBuffer planes;
  OZR_CreatePlaneBuffer({.plane_count = inks, .width = kWidth}, &planes);
  const std::vector<uint8_t> lines[2] = {PhotoLine(kWidth, channels, 0), PhotoLine(kWidth, channels, 1)};
  std::vector<const uint8_t*> pointers;
  // One pointer per channel, those of the first line before those of the second, each at the
  // channel's first interleaved sample. The reference matters: pointers into a copy of the line
  // would dangle.
  for (const auto& line : lines)
    for (int c = 0; c < channels; ++c) pointers.push_back(line.data() + c);

  static constexpr uint8_t kNoIntent = 0;
  SeparationCall call;
  call.luts = &luts;
  call.planes = &planes;
  call.input.pixel_offset = channels;
  call.input.channel_lines = pointers.data();
  call.input.intent_lines = {&kNoIntent, &kNoIntent};
  call.input.end = kWidth;
  SeparationKernelPair pair;
  FindKernelPair(&pair, inks, 1, table);
  SeedRecord seed;
  uint32_t line = 0;
  for (auto _ : state) {
    call.seed = GetLineSeed(&seed, line++);
    pair.different_lines(call);
    benchmark::ClobberMemory();
  }
  // Each call separates two lines.
  state.SetItemsProcessed(state.iterations() * kWidth * 2);
}
BENCHMARK_CAPTURE(Separate, rgb, SepTableRgb8, 3)->Arg(4)->Arg(12);
BENCHMARK_CAPTURE(Separate, cmyk, SepTableCmyk8, 4)->Arg(4)->Arg(12);

// Everything a halftoned plane needs: a mixed 64 x 64 tile and levels that rise with the input.
struct Plane {
  std::vector<uint16_t> entries;
  DitherTile tile;
  std::vector<int32_t> levels;
  std::vector<uint8_t> rows[2];
  std::vector<uint8_t> out[2];
  std::vector<int32_t> thresholds;

  Plane(int bits, int number) : entries(64 * 68), levels(bits == 1 ? 256 : 768), thresholds(768) {
    std::mt19937 random(7);
    // Entries run from 8192 to 12271. A tile row is 68 entries long though the tile is 64 wide,
    // hence 64 * 68 of them.
    for (uint16_t& entry : entries) entry = static_cast<uint16_t>(8192 + random() % 4080);
    tile = {64, 64, 0, 0, entries.data(), 68};
    for (int v = 0; v < 256; ++v) {
      if (bits == 1) {
        levels[v] = 16 * v;
      } else {
        // Three levels per value, one for each dot size, that rise one after the other over 85
        // inputs each. For v = 100 the first is full at 4080, the second is 48 * 15 = 720 and the
        // third is 0.
        for (int size = 0; size < 3; ++size) levels[3 * v + size] = std::clamp(48 * (v - 85 * size), 0, 4080);
      }
      thresholds[v] = 64 * v;
      thresholds[256 + v] = -8192;
    }
    for (int line = 0; line < 2; ++line) {
      rows[line] = PhotoLine(kWidth + 8, 1, number + line);
      out[line].resize(kWidth);
    }
  }
};

void Screen(benchmark::State& state) {
  const int bits = static_cast<int>(state.range(0));
  Plane plane(bits, 0);
  ScreenPlane screen;
  screen.Set(FindScreenKernel(ScreenTable, bits), 1, {plane.levels.data(), plane.levels.data()}, &plane.tile,
             {});
  int32_t line = 0;
  for (auto _ : state) {
    // The line number wraps at 4096, a multiple of the tile's 64 rows, so the tile goes on without
    // a jump.
    screen.Halftone(plane.out[0].data(), plane.rows[0].data(), nullptr, 0, kWidth, line++ & 0xFFF);
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * kWidth);
}
BENCHMARK(Screen)->Arg(1)->Arg(2);

void Diffuse(benchmark::State& state) {
  const int bits = static_cast<int>(state.range(0));
  const int count = static_cast<int>(state.range(1));
  const int ht_type = static_cast<int>(state.range(2));
  std::vector<Plane> planes;
  for (int i = 0; i < count; ++i) planes.emplace_back(bits, i);
  EdPlaneSet set(count, kWidth + 8);
  std::vector<EdPlaneRows> rows(count);
  for (int i = 0; i < count; ++i) {
    const int32_t* levels = planes[i].levels.data();
    // The tile holds a plain pointer into the entries of its plane. If the growing vector copied a
    // plane, that pointer would still aim at the old one's entries, so it is set again here, after
    // the last emplace_back. The pointers taken below also rely on planes not growing any more.
    planes[i].tile.entries = planes[i].entries.data();
    set.SetPlane(i, {FindEdKernel(bits, ht_type, 0, 1),
                     {levels, levels},
                     &planes[i].tile,
                     {},
                     planes[i].thresholds.data()});
    for (int line = 0; line < 2; ++line) {
      rows[i].row[line] = planes[i].rows[line].data();
      rows[i].out[line] = planes[i].out[line].data();
    }
  }
  EdLines lines;
  lines.count = kWidth;
  lines.lines = 2;
  for (auto _ : state) {
    set.Halftone(lines, rows);
    lines.line = (lines.line + 2) & 0xFFF;
    benchmark::ClobberMemory();
  }
  state.SetItemsProcessed(state.iterations() * kWidth * 2 * count);
}
// The arguments are bits, number of planes and halftone type.
BENCHMARK(Diffuse)->Args({1, 4, 6})->Args({2, 4, 6})->Args({1, 12, 5});

// Eight lines of CMYK, as a VSL3 printer gets them; four times the speed of zlib's level 1 is the goal.
void Compress(benchmark::State& state) {
  std::vector<uint8_t> pixels, code;
  for (int line = 0; line < 8; ++line) {
    const std::vector<uint8_t> photo = PhotoLine(kWidth, 4, line);
    pixels.insert(pixels.end(), photo.begin(), photo.end());
  }
  for (auto _ : state) {
    // Clearing keeps the capacity, so later iterations needn't grow the buffer again.
    code.clear();
    CompressLines({kRasterCmyk, kWidth, 8, size_t{4} * kWidth, pixels.data()}, false, code);
    benchmark::DoNotOptimize(code.data());
  }
  // Counts the bytes that go in, 8 * 19,200 = 153,600 per iteration, not the compressed ones.
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(pixels.size()));
}
BENCHMARK(Compress);

}  // namespace
}  // namespace qxhr
