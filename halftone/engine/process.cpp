// What a job start builds around the kernels, and the work behind the band calls.
#include "halftone/engine/process.h"

#include <algorithm>

#include "halftone/engine/colour_setup.h"
#include "halftone/engine/error.h"
#include "halftone/engine/grid.h"
#include "halftone/engine/planes.h"
#include "halftone/engine/white_print.h"

namespace qxhr {

namespace {

// A job that cannot be built is refused by an exception at its start; once it runs, the band
// functions return these codes instead. Halftoning and conversion have ranges of their own, so a
// code tells both the call and the step that failed.
enum BandError : int32_t {
  kSampleFailed = 93007,
  kGammaDiffersFromTable = 92508,
  kGammaDiffersFromDots = 92509,
  kHalftoneArguments = 1520052,
  kHalftoneSeparation = 1520053,
  kHalftoneLines = 1520054,
  kConvertArguments = 1520062,
  kConvertDeviceInks = 1520063,
  kConvertSeparation = 1520064,
};

// Half expansion rounds up, so that an odd last pixel still gets a dot: 65 pixels give 33. The
// 64-bit type leaves room for the product with h_expansion.
int64_t OutputWidth(const EngineJob& job) {
  const int64_t width = job.image.h_size_max;
  return job.halftone.h_expansion == kHalfExpansion ? (width + 1) / 2 : width * job.halftone.h_expansion;
}

ColorConverter CreateConverter(const EngineJob& job) {
  uint32_t error = 0;
  // A failure that comes without a code of its own is reported as kProcessFailed.
  auto converter =
      OZR_CreateColorConverter(job.image, job.halftone, job.params, job.setting, job.ink_set, &error);
  if (!converter) Refuse(error != 0 ? static_cast<int32_t>(error) : kProcessFailed);
  return std::move(*converter);
}

// The converter comes first because it decides how many bytes a sample of the planes takes.
InkPlaneBuffer CreatePlanes(const EngineJob& job, const ColorConverter& converter) {
  const std::vector<int32_t>& codes = job.ink_set.plane_list;
  const WhitePrint& white_print = WhitePrintOf(job.params.w_print_output);
  const bool separates = job.image.input_type == kInputRgb || job.image.input_type == kInputCmyk;
  // A white print that needs the colour table is refused for inputs other than RGB and CMYK,
  // before the planes are created.
  if (white_print.needs_colour_table && !separates) Refuse(kProcessFailed);

  PlaneBufferSetup setup;
  setup.plane_count = static_cast<int32_t>(job.ink_set.ink_list.size());
  setup.width = OutputWidth(job);
  setup.ink_element = OZR_GetConverterSampleSize(&converter);
  setup.has_intent = job.image.intent_offset > 0;
  setup.blank_plane = job.ink_set.PlaneIndex(kBlankInk);
  setup.image_normalize = job.image.image_normalize;
  // The flags follow the order of plane_list. BuildUserColors asks the same question of each ink,
  // so a plane that is off here gets nothing from the host's inks either.
  for (size_t i = 0; i < codes.size(); ++i) setup.plane_off[i] = !white_print.TakesAsGiven(codes[i]);

  InkPlaneBuffer planes;
  if (!OZR_CreatePlaneBuffer(setup, &planes)) Refuse(kProcessFailed);
  const int32_t ratio = job.params.ratio_interpolate;
  // The value 1 turns interpolation on, 0 leaves the choice to the sample size and picks it for
  // two-byte samples, and with other values it stays off.
  planes.ratio_interpolate = ratio == 1 || (ratio == 0 && setup.ink_element == 2);
  return planes;
}

}  // namespace

// Members are initialised in the order of their declaration, and later ones read earlier ones: the
// planes ask the converter for its sample size, and the halftone planes take the converter's kind
// and the planes' ink_element. Reordering the declarations would hand over unbuilt objects.
struct OzrProcess {
  explicit OzrProcess(const EngineJob& of)
      : job(of),
        converter(CreateConverter(of)),
        planes(CreatePlanes(of, converter)),
        halftone(of, converter.kind, planes.ink_element) {}

  const EngineJob& job;
  ColorConverter converter;
  InkPlaneBuffer planes;
  HalftonePlanes halftone;
  SeedRecord seed{};
  std::vector<uint32_t> direct_inks;  // empty when the host gave none
  // Null until OZR_CreateResourceSet links the set; OZR_DoGetDoubleGamma and OZR_DoConvertSample
  // need it linked. The set is a pool object of its own, so the process does not destroy it.
  const OzrResourceSet* tables = nullptr;
};

namespace {

// The inks that the host fixed for up to 256 values of its own: {inks, bytes a sample, 16-bit entry count},
// then the entries, a sample per plane.
std::vector<uint32_t> BuildUserColors(const EngineJob& job, int32_t ink_element, bool in_use) {
  const ByteReader block{std::span(job.user_spec_color)};
  const std::vector<int32_t>& codes = job.ink_set.plane_list;
  // The bytes {4, 1, 131, 0} read as four inks, one byte a sample and 131 entries, with the first
  // entry at byte 4.
  const size_t inks = block.U8(0), entries = block.U16(2);
  const int32_t sample_size = std::max<int32_t>(block.U8(1), 1);
  // The form is checked before in_use is looked at, so a malformed block refuses the job even when
  // its inks would not be used. The match with the planes' sample size matters for a block in use
  // alone.
  if (inks != codes.size() || sample_size > 2 || entries < 1 || entries > 256) Refuse(kHalftoneProcessFailed);
  if (!in_use) return {};
  if (sample_size != ink_element) Refuse(kHalftoneProcessFailed);

  const WhitePrint& white_print = WhitePrintOf(job.params.w_print_output);
  const size_t words =
      sample_size == 1 ? Width<uint8_t>::WordsPerNode(inks) : Width<uint16_t>::WordsPerNode(inks);
  // There is room for 256 entries however few the host gave; the ones it left out stay zero.
  std::vector<uint32_t> table(256 * words);
  std::array<int32_t, kMaxPlanes> values{};
  for (size_t entry = 0; entry < entries; ++entry) {
    for (size_t i = 0; i < inks; ++i) {
      const size_t at = entry * inks + i;
      // Samples lie entry by entry. With four inks of two bytes, ink 1 of entry 2 is sample 2 * 4
      // + 1 = 9 and starts at byte 4 + 18 = 22.
      values[i] = !white_print.TakesAsGiven(codes[i]) ? 0
                  : sample_size == 1                  ? block.U8(4 + at)
                                                      : block.U16(4 + 2 * at);
    }
    uint32_t* out = &table[entry * words];
    sample_size == 1 ? Width<uint8_t>::Pack(out, values.data(), inks)
                     : Width<uint16_t>::Pack(out, values.data(), inks);
  }
  return table;
}

// The light-ink thresholds as levels of the colour table's inks.
void SetThresholdLevels(const EngineJob& job, OzrResourceSet& set) {
  // Three orders meet here: the job's thresholds count along halftone_order, the dot levels go by
  // InkIndex and the colour table by PlaneIndex. An ink missing from either of the last two
  // refuses the job.
  const InkSetDefinition& ink_set = job.ink_set;
  for (size_t k = 0; k < ink_set.halftone_order.size(); ++k) {
    const int32_t code = ink_set.halftone_order[k];
    const int32_t ink = ink_set.InkIndex(code), plane = ink_set.PlaneIndex(code);
    if (ink < 0 || plane < 0) Refuse(kHalftoneProcessFailed);
    const int32_t threshold = job.params.threshold[k];  // 0: the ink has none
    set.lut.threshold_levels[plane] =
        threshold == 0 ? 0 : MapLevelThroughTables(set.levels.inks[ink], threshold);
  }
}

// Where one black and one white pixel fall on the same dot, only black prints, with its second dot size.
void TwoBitPostPass(const OzrProcess& process, uint8_t* const* output, const ConvertCall& call) {
  // The pass rereads the input pixels and overwrites dots that are already made, so it has to run
  // after the lines are halftoned. The channel test below compares single bytes of three channels,
  // hence the limit to RGB.
  const ColorConverter& converter = process.converter;
  if (converter.post_mode != 3 || converter.kind != ConverterKind::kRgb || process.planes.ink_element != 1)
    return;
  const std::vector<int32_t>& order = process.job.ink_set.halftone_order;
  // The ordinary black is preferred; the second one stands in when the ink set lacks it. With
  // neither in halftone_order the dots stay as they are.
  const int32_t code = process.job.ink_set.InkIndex(kBlackInk) >= 0 ? kBlackInk : kSecondBlackInk;
  const auto black = std::find(order.begin(), order.end(), code);
  if (black == order.end()) return;

  for (int32_t line = 0; line < call.v_size; ++line, output += order.size()) {
    const uint8_t* const* channels = call.input_buffer + 3 * line;
    const auto is = [&](int32_t pixel, uint8_t value) {
      const size_t at = static_cast<size_t>(pixel) * static_cast<size_t>(converter.pixel_offset);
      return channels[0][at] == value && channels[1][at] == value && channels[2][at] == value;
    };
    for (int32_t pixel = call.h_offset; pixel < call.h_offset + call.h_size; pixel += 2) {
      if (!(is(pixel, 0) && is(pixel + 1, 255)) && !(is(pixel, 255) && is(pixel + 1, 0))) continue;
      // Two pixels share a dot and four dots share a byte, the first in the top bits. Pixel 10
      // belongs to dot 5, which is in byte 1 at shift 6 - 1 * 2 = 4.
      const int32_t dot = pixel / 2, shift = 6 - dot % 4 * 2;
      for (size_t k = 0; k < order.size(); ++k) {
        if (!output[k]) continue;
        uint8_t& codes = output[k][dot / 4];
        // Both bits are cleared before the new code goes in, so the other inks end at 0 and black
        // at 2, whatever the halftoning left there.
        codes = static_cast<uint8_t>((codes & ~(3 << shift)) | (order[k] == code ? 2 << shift : 0));
      }
    }
  }
}

// Zero passes for all three values; negative ones would lead in front of the buffers.
bool BadArguments(const ConvertCall& call) {
  return call.h_size < 0 || call.h_offset < 0 || call.v_position < 0;
}

}  // namespace

// If a constructor throws, the pool block has no destroy function yet and goes back as plain
// memory with the pool.
OzrProcess* OZR_CreateProcess(const EngineJob& job, OzrPool* pool) { return PoolMake<OzrProcess>(pool, job); }

// The process must exist already, because its converter decides which kind of colour table and
// which grid size the set is built for.
OzrResourceSet* OZR_CreateResourceSet(const EngineJob& job, const HalftoneContext& context,
                                      OzrProcess& process, OzrPool* pool) {
  auto* set = PoolMake<OzrResourceSet>(
      pool, BuildResourceSet(job, context, OZR_GetConverterLutKind(&process.converter),
                             OZR_GetConverterGridSize(&process.converter)));
  process.tables = set;
  return set;
}

void OZR_CreateHalftoneProcess(const EngineJob& job, OzrProcess& process, OzrResourceSet& set) {
  ColorConverter& converter = process.converter;
  const bool separates = converter.kind == ConverterKind::kRgb || converter.kind == ConverterKind::kCmyk;
  // The input samples may not be wider than the ink samples that the job asks for.
  if (job.image.element_size > job.setting.InkElement) Refuse(kHalftoneProcessFailed);
  // Halved width works for RGB and CMYK input alone, and not together with host inks, a black
  // generation mode other than -1 or a blank setting.
  if (job.halftone.h_expansion == kHalfExpansion &&
      (!job.user_spec_color.empty() || job.params.black_gen.gen_mode != -1 || job.params.blank != 0 ||
       !separates))
    Refuse(kHalftoneProcessFailed);
  // This comes before the converter is set up, which receives a pointer into the finished table. A
  // block is passed on for checking even if the image has no intents.
  if (!job.user_spec_color.empty())
    process.direct_inks =
        BuildUserColors(job, process.planes.ink_element, separates && job.image.intent_offset != 0);

  // The thresholds are written into set.lut before the converter is given that table. Jobs without
  // a colour table hand over null.
  if (set.colors) SetThresholdLevels(job, set);
  SepLutSet luts{};
  luts[0] = set.colors ? &set.lut : nullptr;
  if (OZR_SetupColorConverter(&converter, luts,
                              process.direct_inks.empty() ? nullptr : process.direct_inks.data()))
    Refuse(kHalftoneProcessFailed);
  process.halftone.Bind(job, set, process.planes.row_length);
}

void OZR_DoStartPage(OzrProcess& process) { process.halftone.StartPage(); }

// The three stages depend on their order: the converter fills the ink planes, HalftoneLines turns
// them into dots in the host's rows, and the post pass corrects some of those dots. A stage that
// fails ends the call, so later ones never run on half-made data.
int32_t OZR_DoHalftone(OzrProcess& process, uint8_t* const* output, int32_t* generate_flag,
                       const ConvertCall& lines) {
  if (BadArguments(lines)) return kHalftoneArguments;
  if (OZR_ConvertLines(&process.converter, &process.planes, &process.seed, lines)) return kHalftoneSeparation;
  if (!process.halftone.HalftoneLines(process.planes, output, lines.v_size, lines.v_position))
    return kHalftoneLines;
  // The flag is -1 for any lines that succeed, and the host may pass null for it.
  if (generate_flag) *generate_flag = -1;
  TwoBitPostPass(process, output, lines);
  return 0;
}

int32_t OZR_DoConvertColor(OzrProcess& process, uint8_t* const* output, int32_t* start, int32_t* size,
                           const ConvertCall& lines) {
  if (BadArguments(lines)) return kConvertArguments;
  // Lookup kind 0 means device inks, which have no amounts to compute.
  if (OZR_GetConverterLutKind(&process.converter) == 0) return kConvertDeviceInks;
  const InkPlaneBuffer& planes = process.planes;
  if (OZR_ConvertLines(&process.converter, &process.planes, &process.seed, lines)) return kConvertSeparation;
  // Samples keep their column: a span from 8 to 72 is written from sample 8 on, and what lies
  // before it in the host's row is left alone. The start and size handed back count samples, not
  // bytes.
  const auto first = static_cast<size_t>(planes.span_first);
  const auto count = static_cast<size_t>(planes.span_end - planes.span_first);
  // Grey input fills one plane, but the output pointers still advance by plane_count a line, so
  // the host's array has the same shape for each input.
  const int32_t used = process.converter.kind == ConverterKind::kGrey ? 1 : planes.plane_count;
  for (int32_t line = 0; line < lines.v_size; ++line, output += planes.plane_count)
    for (int32_t plane = 0; plane < used; ++plane) {
      if (!output[plane]) continue;
      if (const uint8_t* row8 = GetPlaneRow8(&planes, plane, line))
        std::copy_n(row8 + first, count, output[plane] + first);
      else if (const uint16_t* row16 = GetPlaneRow16(&planes, plane, line))
        std::memcpy(output[plane] + 2 * first, row16 + first, 2 * count);
    }
  *start = planes.span_first;
  *size = planes.span_end - planes.span_first;
  return 0;
}

// The values are filled in even when the result is a code for a mismatch, so the host can see
// which pair differs.
int32_t OZR_DoGetDoubleGamma(const OzrProcess& process, DoubleGammaValues& values) {
  const OzrResourceSet& set = *process.tables;
  DoubleGamma table;  // -1, -1 for device inks: they have no colour table
  if (set.colors) table = set.colors->double_gamma;
  if (set.grey) table = {100, 100};

  values = {};
  values.lut_0 = table.at_0;
  values.lut_255 = table.at_255;
  bool agree = true;
  for (const int32_t code : process.job.ink_set.halftone_order) {
    const DotLevelRecord& ink = set.levels.inks[process.job.ink_set.InkIndex(code)];
    values.sml_0.push_back(ink.sml.at_0);
    values.sml_255.push_back(ink.sml.at_255);
    values.dec_0.push_back(ink.dec.at_0);
    values.dec_255.push_back(ink.dec.at_255);
    // The sml pair alone decides about agreement; the dec pair is merely reported.
    agree &= ink.sml == set.job_gamma;
  }
  // A table pair still at its default means that there was no table to compare, which leaves the
  // dots against the job's gamma.
  if (table == DoubleGamma{}) return agree ? 0 : kGammaDiffersFromDots;
  return agree && table == set.job_gamma ? 0 : kGammaDiffersFromTable;
}

// Whole bytes are formed before the multiplication: 33 dots of 2 bits take 5 * 2 = 10 bytes,
// although 9 would hold them.
int32_t OZR_DotRowBytes(const OzrProcess& process) {
  return static_cast<int32_t>((OutputWidth(process.job) + 7) / 8) *
         DotBits(process.job.halftone.bit_per_color);
}

int32_t OZR_AmountRowBytes(const OzrProcess& process) {
  return process.planes.row_length * process.planes.ink_element;
}

// This goes straight to the colour table and leaves the planes and the seed untouched, so it can
// be called between bands.
int32_t OZR_DoConvertSample(const OzrProcess& process, const uint8_t* sample, uint8_t* inks) {
  const InkSetDefinition& ink_set = process.job.ink_set;
  if (!process.tables->colors || process.tables->colors->nodes.empty() ||
      process.job.image.element_size != 1 || process.planes.ink_element != 1)
    return kSampleFailed;
  const SharedSepLut& table = *process.tables->colors;
  const size_t channels = process.converter.kind == ConverterKind::kCmyk ? 4 : 3;
  std::array<uint8_t, kMaxPlanes> by_plane{};
  ConvertSample8({sample, channels}, table.lut.node_table, table.positions,
                 {table.lut.gradation, table.lut.inverse_gradation},
                 std::span(by_plane).first(ink_set.plane_list.size()));
  // The table yields amounts in plane order, while the host gets them in halftone order; an ink
  // without a plane gives 0.
  for (const int32_t code : ink_set.halftone_order) {
    const int32_t plane = ink_set.PlaneIndex(code);
    *inks++ = plane >= 0 ? by_plane[static_cast<size_t>(plane)] : 0;
  }
  return 0;
}

}  // namespace qxhr
