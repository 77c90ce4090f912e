// Every member of every kernel table against the rules told plainly, over many random calls.
#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "halftone/kernels/reference_cases.h"
#include "halftone/kernels/reference_halftoning.h"
#include "halftone/kernels/reference_separation.h"

namespace qxhr::reference {
namespace {

// Where two plane buffers differ first; empty when they are equal.
std::string Difference(const InkPlaneBuffer& got, const InkPlaneBuffer& want) {
  // The spans go first: a kernel that notes the wrong span fails even if its samples are right.
  if (got.span_first != want.span_first || got.span_end != want.span_end) {
    return "span " + std::to_string(got.span_first) + " to " + std::to_string(got.span_end);
  }
  // Compares the whole storage, including the samples behind each span and the spare ones at the
  // end, so a write outside the span shows as well.
  if (got.storage == want.storage) return "";
  // The search has no bound of its own: both buffers come from one setup and are known to differ
  // by now, so it stops at a sample inside them.
  int32_t i = 0;
  const auto sample = [&](const InkPlaneBuffer& planes) {
    return InputReader::Sample(planes.plane_data, i, planes.ink_element);
  };
  while (sample(got) == sample(want)) ++i;
  // With 48 samples a row, sample 250 is in row 5, column 10: plane 2, row 1.
  const int32_t row = i / want.row_length;  // intent rows count as another plane
  return "plane " + std::to_string(row / 2) + " row " + std::to_string(row % 2) + " column " +
         std::to_string(i % want.row_length) + ": " + std::to_string(sample(got)) + " for " +
         std::to_string(sample(want));
}

// Two equal buffers: one for the kernel, one for the reference.
struct Buffers {
  Buffers(Random& random, const PlaneBufferSetup& setup, bool shared_row) {
    // Drawn once, outside the loop, because both buffers have to mix inks in the same way.
    const int32_t average = random.Below(2);
    for (InkPlaneBuffer* planes : {&got, &want}) {
      EXPECT_TRUE(OZR_CreatePlaneBuffer(setup, planes));
      // Both start with the same pattern instead of zeros. A sample that only one side writes then
      // stands out, even when the value written is 0.
      std::fill(planes->storage.begin(), planes->storage.end(), uint16_t{0xA5A5});
      planes->shared_row = shared_row;
      planes->ratio_interpolate = average;
    }
    // Now and then a row has no input. The flag is cleared in both buffers, so kernel and
    // reference have to treat the row alike.
    if (random.OneIn(8)) {
      const int32_t plane = random.Below(setup.plane_count), row = random.Below(2);
      got.row_valid[plane][row] = want.row_valid[plane][row] = 0;
    }
  }

  InkPlaneBuffer got, want;
};

// A span of input pixels that fills up to some 40 output columns, now and then over a thousand; ends are even
// at half width. Buffers are as wide as a job would make them, or too narrow for the span.
struct Span {
  Span(Random& random, int32_t factor) : expansion(factor) {
    const int32_t columns = random.OneIn(12) ? 1400 : 40;
    const int32_t unit = factor == kHalfExpansion ? 2 : 1;
    // Counts input pixels: 40 output columns take 5 pixels at expansion 8 but 80 at half width.
    const int32_t pixels = factor == kHalfExpansion ? columns * 2 : columns / factor;
    first = random.Below(pixels / 4 + 1) / unit * unit;
    // The length can come out as 0, so empty spans are tested too.
    end = first + random.Below(pixels) / unit * unit;
    const int64_t last = factor == kHalfExpansion ? end / 2 : int64_t{end} * factor;
    // One time in ten the width is 1 to 8 samples less than the span needs. Rows are rounded up,
    // so not all of these are too short: with 8-bit samples and a span that ends at 41, width 39
    // gives a row of 40, which is too short, but width 40 gives 48.
    width = std::max<int64_t>(1, random.OneIn(10) ? last - 1 - random.Below(8) : last + random.Below(9));
  }

  int32_t expansion, first, end;
  int64_t width;
};

// Looks up a kernel pair for each family and ink count, runs it on random calls and compares the
// planes with those of the plain Separation. Ink counts that a family lacks are tested only for
// being refused by the lookup.
TEST(KernelsAgainstPlainRules, SeparationOfEveryTable) {
  struct Family {
    const char* name;
    SeparationKernelTable table;
    int sample_size;
    int channels;
    int fewest_inks;  // 1 or 4; then all from 4 to the most
    int most_inks;
    unsigned rules;
  };
  const Family families[] = {
      {"Rgb8", SepTableRgb8, 1, 3, 1, 16, kHalfWidth},
      {"Rgb8Direct", SepTableRgb8Direct, 1, 3, 1, 16, kDirectInks},
      {"Rgb8Thresh", SepTableRgb8Thresh, 1, 3, 4, 12, kHalfWidth | kLightInks},
      {"Rgb8ThreshDirect", SepTableRgb8ThreshDirect, 1, 3, 4, 12, kDirectInks | kLightInks},
      {"Rgb8BlackGen", SepTableRgb8BlackGen, 1, 3, 1, 12, kBlackGeneration},
      {"Cmyk8", SepTableCmyk8, 1, 4, 4, 16, kHalfWidth},
      {"Cmyk8Direct", SepTableCmyk8Direct, 1, 4, 4, 16, kDirectInks},
      {"Cmyk8Blank", SepTableCmyk8Blank, 1, 4, 4, 12, kBlankPixels},
      {"Cmyk8BlankDirect", SepTableCmyk8BlankDirect, 1, 4, 4, 12, kDirectInks | kBlankPixels},
      {"Cmyk8Thresh", SepTableCmyk8Thresh, 1, 4, 4, 12, kHalfWidth | kLightInks},
      {"Cmyk8ThreshDirect", SepTableCmyk8ThreshDirect, 1, 4, 4, 12, kDirectInks | kLightInks},
      {"Cmyk8ThreshBlank", SepTableCmyk8ThreshBlank, 1, 4, 4, 12, kLightInks | kBlankPixels},
      {"Cmyk8ThreshBlankDirect", SepTableCmyk8ThreshBlankDirect, 1, 4, 4, 12,
       kDirectInks | kLightInks | kBlankPixels},
      {"Rgb16", SepTableRgb16, 2, 3, 1, 16, kHalfWidth},
      {"Rgb16Direct", SepTableRgb16Direct, 2, 3, 1, 16, kDirectInks},
      {"Cmyk16", SepTableCmyk16, 2, 4, 4, 16, kHalfWidth},
      {"Cmyk16Direct", SepTableCmyk16Direct, 2, 4, 4, 16, kDirectInks},
  };
  for (const Family& family : families) {
    // Goes one past the largest count of any family, so 17 is refused everywhere. Counts 2 and 3
    // exist in none.
    for (int inks = 1; inks <= 17; ++inks) {
      SCOPED_TRACE(std::string(family.name) + " with " + std::to_string(inks) + " inks");
      const bool exists = inks == family.fewest_inks || (inks >= 4 && inks <= family.most_inks);
      // The seed comes from the ink count and the family's limit, not from the tests before it, so
      // one failing combination can be run again by itself with the same numbers.
      Random random(100 * inks + family.most_inks);
      // Also built for counts that don't exist, hence the cap at kMostInks.
      const ColourTables tables(random, family.channels, family.sample_size, std::min(inks, kMostInks));
      // A missing kernel needs one round only, which ends right after the lookup.
      for (int round = 0; round < (exists ? 60 : 1); ++round) {
        const Span span(random, random.Of({1, 1, 1, 2, 2, 3, 4, 5, 8, kHalfExpansion, kHalfExpansion}));
        const bool one_line = random.OneIn(3);
        SeparationKernelPair pair;
        ASSERT_EQ(FindKernelPair(&pair, inks, span.expansion, family.table), exists ? 0 : 1);
        if (!exists) continue;

        const bool has_intent = !random.OneIn(4);
        const int element_size = 1 + random.Below(2);
        // Without an intent plane the size is 0. Families with 8-bit samples take object types of
        // one byte; 16-bit ones take them as wide as the input elements, so 1 or 2 bytes.
        const int intent_size = !has_intent ? 0 : family.sample_size == 1 ? 1 : element_size;
        // At least one pixel, because an empty span may end at 0.
        Image image(random, {family.channels, std::max(1, span.end), element_size, intent_size, one_line});
        Buffers planes(random,
                       {.plane_count = inks,
                        .width = span.width,
                        .ink_element = family.sample_size,
                        .has_intent = has_intent,
                        .blank_plane = random.Below(inks + 1) - 1,
                        .image_normalize = random.Below(2)},
                       one_line);

        SeparationCall call;
        // Lives as long as the call, which keeps only its address.
        const BlackGenParams black = MakeBlackGeneration(random, inks);
        call.luts = &tables.set;
        // Tables that the family's rules don't name stay null.
        call.direct_inks = (family.rules & kDirectInks) ? tables.direct_inks : nullptr;
        call.black_generation = (family.rules & kBlackGeneration) ? &black : nullptr;
        call.seed = random.Word();
        call.input = image.input;
        call.input.channel_lines = image.pointers().data();
        call.input.h_expansion = span.expansion;
        call.input.first = span.first;
        call.input.end = span.end;
        // Adding 1 << 29 pixels moves the output by 8 * 2^29 = 2^32 columns. In 32 bits that wraps
        // to 0 and the span would seem to lie inside the row; counted in 64 bits it lies outside.
        if (span.expansion == 8 && random.OneIn(4)) {  // far outside, but not when counted in 32 bits
          call.input.first += 1 << 29;
          call.input.end += 1 << 29;
        }
        call.planes = &planes.got;
        (one_line ? pair.same_lines : pair.different_lines)(call);
        // Only the planes change between the two runs, so the reference gets the same tables, seed
        // and pixels as the kernel.
        call.planes = &planes.want;
        Separation(family.channels, family.rules, inks, call).Run();
        ASSERT_EQ(Difference(planes.got, planes.want), "")
            << "round " << round << ", expansion " << span.expansion << ", pixels " << span.first << " to "
            << span.end << ", row length " << planes.got.row_length << ", element size " << element_size
            << (one_line ? ", one line" : "") << (has_intent ? ", intents" : "");
      }
    }
  }
}

// Grey lines turn three channels into one plane; device inks go to one plane each. Both are drawn
// with input and output sample sizes chosen apart, so every pairing of 8 and 16 bits can come up.
TEST(KernelsAgainstPlainRules, GreyAndDeviceInkLines) {
  Random random(2);
  for (int round = 0; round < 2000; ++round) {
    const bool grey = random.OneIn(2), one_line = random.OneIn(3), has_intent = random.OneIn(2);
    const Span span(random, random.Of({1, 1, 2, 3, 4, 8}));
    const int channels = grey ? 3 : random.Of({1, 4, 7, 16});
    const int sample_size = 1 + random.Below(2), element_size = 1 + random.Below(2);
    // Grey images carry no object types, though the buffer may still have intent rows.
    Image image(random, {channels, std::max(1, span.end), element_size,
                         has_intent && !grey ? element_size : 0, one_line});
    PlaneBufferSetup setup = {.plane_count = grey ? 1 : channels,
                              .width = span.width,
                              .ink_element = sample_size,
                              .has_intent = has_intent,
                              .image_normalize = random.Below(2)};
    // For grey the index can lie past the only plane; OZR_CreatePlaneBuffer copies just
    // plane_count entries, so that has no effect.
    setup.plane_off[random.Below(channels)] = random.Below(2);
    Buffers planes(random, setup, one_line);

    LinePairInput input = image.input;
    input.channel_lines = image.pointers().data();
    input.h_expansion = span.expansion;
    input.first = span.first;
    input.end = span.end;
    if (!has_intent) input.intent_lines = {};
    if (grey) {
      const GreyKernels& kernels = sample_size == 1 ? GreyKernels8 : GreyKernels16;
      // The same-line kernel is used only for one line at an even expansion: 2, 4 or 8 here. One
      // line at expansion 1 or 3 goes through the general kernel.
      const bool simple = one_line && span.expansion % 2 == 0;
      (simple ? kernels.same_line_kernel : kernels.general_kernel)(planes.got, input);
      ConvertToGrey(planes.want, input);
    } else {
      if (random.OneIn(2)) {  // an ink without input
        const int channel = random.Below(channels);
        // Null pointers and cleared flags go together, for both lines and both buffers. A flag
        // left at 1 would announce input that isn't there.
        for (int row = 0; row < 2; ++row) {
          image.pointers()[row * channels + channel] = nullptr;
          planes.got.row_valid[channel][row] = planes.want.row_valid[channel][row] = 0;
        }
      }
      // The random field is drawn once and the call is used twice, so kernel and reference get the
      // same value.
      DeviceInkCall call = {channels, one_line, random.Below(2), &planes.got, input};
      DeviceInkKernel(call);
      call.planes = &planes.want;
      CopyDeviceInks(call);
    }
    ASSERT_EQ(Difference(planes.got, planes.want), "")
        << (grey ? "grey" : "device inks") << ", round " << round << ", expansion " << span.expansion
        << ", pixels " << span.first << " to " << span.end << ", row length " << planes.got.row_length
        << ", sizes " << element_size << " to " << sample_size;
  }
}

// Lines of a screened plane, through the kernel and through the plane's fast form.
template <class Sample>
void CompareScreening(const ScreenKernelRow& kernel, bool skip_blank) {
  // The low four bits hold the bits per pixel. One bit has a single dot and needs one column of
  // levels; otherwise there are three.
  const int bits = kernel.bit_per_color & 0xF, columns = bits == 1 ? 1 : 3;
  const bool wide = sizeof(Sample) == 2;
  SCOPED_TRACE(testing::Message() << bits << " bits, " << 8 * sizeof(Sample) << "-bit samples, skip "
                                  << skip_blank);
  // The same seed for each kernel row, so all of them start from the same sequence of random
  // numbers.
  Random random(3);
  // 16-bit levels have 65536 inputs instead of 256, so they get fewer jobs.
  for (int job = 0; job < (wide ? 6 : 60); ++job) {
    const RandomTile tile(random);
    const int32_t inputs = wide ? 65536 : 256;
    const bool usual = random.OneIn(2);
    const std::vector<int32_t> levels[2] = {MakeLevels(random, inputs, columns, 0, usual),
                                            MakeLevels(random, inputs, columns, 0, usual)};
    ScreenCall call;
    call.level_tables = {levels[0].data(), levels[1].data()};
    call.tile = &tile.tile;
    call.tile_offset = tile.offset;
    ScreenPlane plane;
    // Set up once a job, while the kernel gets its tables with each call. Both must print the same
    // dots.
    plane.Set(&kernel, sizeof(Sample), call.level_tables, call.tile, call.tile_offset);
    // All are multiples of 8, so a line fills whole bytes: 40 pixels at 2 bits take 10.
    const int32_t length = random.Of({8, 40, 160, 1200});
    for (int line = 0; line < 12; ++line) {
      const std::vector<Sample> row = MakeInkRow<Sample>(random, length);
      const std::vector<Sample> intents = MakeIntentRow<Sample>(random, length);
      // The three outputs start from one pattern, so bits changed outside the chosen pixels show
      // in the comparison.
      std::vector<uint8_t> got(length / 8 * bits, 0x5A), fast = got, want = got;
      call.row = row.data();
      call.intent_row = random.OneIn(2) ? intents.data() : nullptr;
      call.first = random.Below(length);
      // From 0 up to all the pixels left, so a span may be empty or reach the end of the row.
      call.count = random.Below(length - call.first + 1);
      call.line = random.Below(1000);
      call.out = got.data();
      (wide ? kernel.kernel16 : kernel.kernel8)(call);
      plane.Halftone(fast.data(), call.row, call.intent_row, call.first, call.count, call.line);
      call.out = want.data();
      Screen<Sample>(call, bits, skip_blank);
      ASSERT_EQ(got, want) << "job " << job << ", pixels " << call.first << " + " << call.count;
      ASSERT_EQ(fast, want) << "fast form, job " << job << ", pixels " << call.first << " + " << call.count;
    }
  }
}

TEST(KernelsAgainstPlainRules, ScreeningOfEveryTable) {
  // The two tables differ in how they treat blank pixels; the flag tells the reference which rule
  // to follow. A row with bit_per_color -1 ends each table.
  for (const ScreenKernelRow* table : {ScreenTable, ScreenTableNoSkip}) {
    for (const ScreenKernelRow* kernel = table; kernel->bit_per_color != -1; ++kernel) {
      CompareScreening<uint8_t>(*kernel, table == ScreenTable);
      CompareScreening<uint16_t>(*kernel, table == ScreenTable);
    }
  }
}

// An error-diffused plane of a random job with its own copy of the errors.
struct EdPlane {
  // `usual`: levels and thresholds as in a job.
  EdPlane(Random& random, const Diffusion& diffusion, int32_t length, bool usual)
      : kind(diffusion),
        tile(random),
        levels{MakeLevels(random, 256, kind.bits == 1 ? 1 : 3, kind.dot - 1, usual),
               MakeLevels(random, 256, kind.bits == 1 ? 1 : 3, kind.dot - 1, usual)} {
    // Three tables of 256 in one run: multiples of 64 from -16320 to 16320.
    for (int i = 0; i < 3 * 256; ++i) thresholds.push_back(64 * (random.Below(511) - 255));
    if (usual) thresholds[0] = kFullDot;  // blank stays blank
    // The starting errors are either close to zero or large, with both signs, and fill the margins
    // too.
    const int32_t highest = random.Of({16, 20000});
    for (int32_t i = 0; i < length + 2 * kEdMargin; ++i)
      errors.push_back(random.Below(2 * highest + 1) - highest);
    tables.kernel = FindEdKernel(kind.bits, kind.ht_type, kind.dot - 1, kind.aspect_code);
    // These pointers lead into this object, so it must stay where it is as long as the tables are
    // in use.
    tables.level_tables = {levels[0].data(), levels[1].data()};
    tables.tile = &tile.tile;
    tables.tile_offset = tile.offset;
    // Taken after the last push_back, which could have moved the thresholds.
    tables.threshold_tables = thresholds.data();
  }

  // A call for the plain reference: the errors lie side by side with step 1, and error_row points
  // at pixel 0, past the left margin. Diffuse changes them in place, so calls must come in line
  // order.
  EdCall Call(uint8_t* out, const uint8_t* row, const uint8_t* intents, int32_t first, int32_t count,
              int32_t line) {
    return {out,
            row,
            intents,
            errors.data() + kEdMargin,
            1,
            tables.level_tables,
            tables.tile,
            tile.offset,
            thresholds.data(),
            first,
            count,
            line};
  }

  // Members are set up in this order: levels needs `kind` first, and the order also fixes which
  // random numbers go to which member.
  const Diffusion kind;
  const RandomTile tile;
  const std::vector<int32_t> levels[2];
  std::vector<int32_t> thresholds;
  std::vector<int32_t> errors;  // pixel 0 at kEdMargin
  EdPlaneTables tables;
};

std::string Name(const Diffusion& kind) {
  return std::to_string(kind.bits) + " bits, dot " + std::to_string(kind.dot) + ", type " +
         std::to_string(kind.ht_type) + ", aspect " + std::to_string(kind.aspect_code);
}

std::vector<Diffusion> EveryDiffusion() {
  std::vector<Diffusion> kinds;
  for (int ht_type : {5, 6}) {
    for (int aspect_code = 1; aspect_code <= 4; ++aspect_code) {
      // One bit has only dot 1. With three dots at two bits that makes 2 * 4 * (1 + 3) = 32 kinds.
      kinds.push_back({1, 1, ht_type, aspect_code});
      for (int dot = 1; dot <= 3; ++dot) kinds.push_back({2, dot, ht_type, aspect_code});
    }
  }
  return kinds;
}

// Runs the reference and the kernel on two copies of the same errors, line after line. The errors
// are not reset between lines, so each line starts from what the line before left behind.
TEST(KernelsAgainstPlainRules, ErrorDiffusionOfEveryTable) {
  Random random(4);
  for (const Diffusion& kind : EveryDiffusion()) {
    for (int job = 0; job < 20; ++job) {
      SCOPED_TRACE(testing::Message() << Name(kind) << ", job " << job);
      const int32_t length = random.Of({8, 40, 160, 400}), step = random.Of({1, 4});
      EdPlane plane(random, kind, length, random.OneIn(2));
      ASSERT_NE(plane.tables.kernel, nullptr);
      // The kernel's copy puts cell i at i * step, so kernels are also tested on errors that are
      // four apart.
      std::vector<int32_t> errors(plane.errors.size() * step);
      for (size_t i = 0; i < plane.errors.size(); ++i) errors[i * step] = plane.errors[i];
      for (int line = 0; line < 6; ++line) {
        const std::vector<uint8_t> row = MakeInkRow<uint8_t>(random, length);
        const std::vector<uint8_t> intents = MakeIntentRow<uint8_t>(random, length);
        std::vector<uint8_t> got(length / 8 * kind.bits, 0x5A), want = got;
        const int32_t first = random.Below(length), count = random.Below(length - first + 1);
        SCOPED_TRACE(testing::Message() << "line " << line << ", pixels " << first << " + " << count);

        const uint8_t* intent_row = random.OneIn(2) ? intents.data() : nullptr;
        // The reference runs first on the plane's own errors; the same call is then turned to the
        // kernel's output and errors.
        EdCall call = plane.Call(want.data(), row.data(), intent_row, first, count, line);
        Diffuse(kind, call);
        call.out = got.data();
        // The margin is counted in cells, so it has to be multiplied by the step as well.
        call.error_row = errors.data() + kEdMargin * step;
        call.error_step = step;
        plane.tables.kernel->kernel(call);
        ASSERT_EQ(got, want);
        // Includes the margins on both sides, where errors from the first and last pixels can
        // land.
        for (size_t i = 0; i < plane.errors.size(); ++i) {
          ASSERT_EQ(errors[i * step], plane.errors[i]) << "cell " << static_cast<int>(i) - kEdMargin;
        }
      }
    }
  }
}

// Gives all planes to one EdPlaneSet and compares it with the planes diffused one by one. Output
// and errors are checked after each call, and the errors carry over to the next.
TEST(KernelsAgainstPlainRules, ErrorDiffusionOfAllPlanesTogether) {
  Random random(5);
  const std::vector<Diffusion> kinds = EveryDiffusion();
  for (int job = 0; job < 150; ++job) {
    const int32_t length = random.Of({8, 40, 320, 1200}), plane_count = random.Of({1, 3, 4, 9});
    const Diffusion kind = kinds[random.Below(static_cast<int32_t>(kinds.size()))];
    SCOPED_TRACE(testing::Message() << Name(kind) << ", job " << job << ", " << plane_count << " planes of "
                                    << length);
    // Almost blank jobs have rows of zeros with a rare inked one, and more calls, so that errors
    // can run through many blank lines.
    const bool usual = !random.OneIn(3), almost_blank = random.OneIn(8);
    // Held by pointer because `tables` points into each EdPlane, which must not move when the
    // vector grows.
    std::vector<std::unique_ptr<EdPlane>> planes;
    EdPlaneSet set(plane_count, length);
    for (int32_t p = 0; p < plane_count; ++p) {
      Diffusion own = kind;
      // The planes of a set share bits, type and aspect, but at two bits each may have its own
      // dot.
      if (kind.bits == 2) own.dot = 1 + random.Below(3);
      planes.push_back(std::make_unique<EdPlane>(random, own, length, usual));
      set.SetPlane(p, planes[p]->tables);
      for (int32_t x = -kEdMargin; x < length + kEdMargin; ++x) {
        // In the set, neighbouring pixels of one plane are kEdGroup cells apart; the plane's own
        // copy has them side by side.
        set.Errors(p)[x * kEdGroup] = planes[p]->errors[x + kEdMargin];
      }
    }
    // Kept outside the loop so that a span can last over several calls.
    EdLines lines;
    for (int call = 0; call < (almost_blank ? 60 : 6); ++call) {
      // The first call has to draw a span; later ones mostly keep it.
      if (call == 0 || random.OneIn(almost_blank ? 40 : 3)) {
        lines.first = random.Below(length);
        lines.count = random.Below(length - lines.first + 1);
      }
      lines.lines = 1 + random.Below(2);
      lines.line = random.Below(1000);
      SCOPED_TRACE(testing::Message() << "call " << call << ", " << lines.lines << " lines, pixels "
                                      << lines.first << " + " << lines.count);
      const std::vector<uint8_t> intents[2] = {MakeIntentRow<uint8_t>(random, length),
                                               MakeIntentRow<uint8_t>(random, length)};
      // Cleared each time, or the pointers of the last call would be left, whose rows are gone.
      lines.intent_rows = {};
      if (random.OneIn(2)) lines.intent_rows = {intents[0].data(), intents[1].data()};

      std::vector<std::vector<uint8_t>> rows, got, want;
      // Starts out empty, so a line that is skipped below has no row and no output.
      std::vector<EdPlaneRows> pointers(plane_count);
      for (int32_t i = 0; i < 2 * plane_count; ++i) {
        rows.push_back(MakeInkRow<uint8_t>(random, length));
        if (almost_blank && !random.OneIn(200)) std::fill(rows[i].begin(), rows[i].end(), uint8_t{0});
        got.emplace_back(length / 8 * kind.bits, uint8_t{0x5A});
        want.push_back(got.back());
        const int32_t p = i / 2, line = i % 2;
        // The skipped line's expected output keeps its pattern and its errors stay as they were,
        // so the set must leave both alone.
        if (line >= lines.lines || random.OneIn(20)) continue;  // now and then a line lacks an ink
        // Taken while `rows` still grows. That is fine, as moving the inner vectors leaves their
        // samples in place.
        pointers[p].row[line] = rows[i].data();
        pointers[p].out[line] = got[i].data();
        Diffuse(planes[p]->kind, planes[p]->Call(want[i].data(), rows[i].data(), lines.intent_rows[line],
                                                 lines.first, lines.count, lines.line + line));
      }
      set.Halftone(lines, pointers);
      for (int32_t p = 0; p < plane_count; ++p) {
        ASSERT_EQ(got[2 * p], want[2 * p]) << "plane " << p << " line 0";
        // Checked for single-line calls too: the second output must then still hold its pattern.
        ASSERT_EQ(got[2 * p + 1], want[2 * p + 1]) << "plane " << p << " line 1";
        for (int32_t x = -kEdMargin; x < length + kEdMargin; ++x) {
          ASSERT_EQ(set.Errors(p)[x * kEdGroup], planes[p]->errors[x + kEdMargin])
              << "plane " << p << " cell " << x;
        }
      }
    }
  }
}

}  // namespace
}  // namespace qxhr::reference
