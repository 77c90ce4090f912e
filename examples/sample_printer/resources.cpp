// The resources of the modules and of the printer's own commands.
#include <algorithm>
#include <array>
#include <cmath>
#include <filesystem>
#include <stdexcept>

#include "common/print_heads.h"
#include "core/output/command_resource_maker.h"
#include "examples/sample_printer/blue_noise.h"
#include "examples/sample_printer/sample_printer.h"
#include "halftone/engine/resource_maker.h"
#include "inkconsumption/resource_maker.h"
#include "nozzlemap/resource_maker.h"
#include "qxhr/params.h"

namespace qxhr {
namespace {

// ---- Halftone resource

// Black takes over what the colours share, little of it in light tones and all of it in full black. The three
// colours fill up what is missing: where dots of independent inks lie over each other by chance, the paper
// reflects the picture's tone. Black has place 0, the colours follow.
void InksOfRgb(const uint8_t* rgb, uint8_t* inks) {
  // Grey 128 as an example: shared is 0.498, black 0.373 and each colour 1 - 0.502 / 0.627 = 0.2,
  // so the inks are 95, 51, 51 and 51.
  const double shared = 1 - std::max({rgb[0], rgb[1], rgb[2]}) / 255.0;
  // The curve runs from 0 to 1 and stays at or below `shared`, since shared * (2 - shared) is at
  // most 1. So 1 - black is at least as large as the lightest channel, and the quotient below
  // exceeds 1 by rounding at most, which the clamp catches.
  const double black = shared * shared * (2 - shared);
  for (int i = 0; i < 3; ++i) {
    // Black reaches 1 when all three channels are 0. The colours are then 0, as there is nothing
    // left to divide by.
    const double colour = black < 1 ? 1 - rgb[i] / 255.0 / (1 - black) : 0;
    inks[i + 1] = static_cast<uint8_t>(std::lround(255 * std::clamp(colour, 0.0, 1.0)));
  }
  inks[0] = static_cast<uint8_t>(std::lround(255 * black));
}

// `turned`: the last places become the first ones, so that dots of less than half the ink lie elsewhere.
ResourceBytes BlueNoiseScreen(bool turned) {
  // 4096 places share 4080 tones, so a few neighbouring ranks get the same threshold. Rank 0
  // becomes 0 and rank 4095 becomes 4095 * 4080 / 4096 = 4079; in the turned screen the two change
  // places. The products stay below 2^24, well within 32 bits.
  constexpr int32_t kSize = 64, kPlaces = kSize * kSize, kTones = 4080;
  // Both screens come from one order, which is worked out at the first call and kept, so the
  // turned thresholds mirror the others place by place.
  static const std::vector<int32_t> order = BlueNoiseOrder(kSize);
  ScreenSpec screen;
  screen.width = screen.height = kSize;
  for (const int32_t rank : order)
    screen.thresholds.push_back(
        static_cast<uint16_t>((turned ? kPlaces - 1 - rank : rank) * kTones / kPlaces));
  return MakeScreen(screen);
}

// ---- Nozzle-mapping resource

constexpr int kBandLines = 64;             // of a raster block when the head prints whole lines
constexpr int kNozzles = 128, kPitch = 5;  // of the interleaving head; lines between two nozzles

constexpr int kCutSheets = 0;  // paper source, like kRollPaper

// The rows of the head lie 40 lines apart.
std::vector<NmInkModel> HeadInks() {
  // The size before each push is the row's index, so K, C, M and Y get 0, 40, 80 and 120.
  std::vector<NmInkModel> inks;
  for (const SampleInkRow& ink : kSampleInks)
    inks.push_back({ink.engine_code, ink.letter, 40 * static_cast<int>(inks.size())});
  return inks;
}

// Describes the head for one or two bits a dot. The nozzle-mapping resource and SamplePrintHead
// both take it from here, so a page is put together with the same geometry that it was taken apart
// with.
NmCoreModel InterleavingHead(int bits) {
  NmCoreModel model = InterleavedModel(HeadInks(), kNozzles, kPitch, bits);
  model.resolution_x = model.resolution_y = model.fire_resolution = kSampleResolution;
  model.base_unit = 2 * kSampleResolution;
  // One bit for each paper source, at the place of its number: cut sheets are bit 0.
  model.paper_sources = 1 << kCutSheets | 1 << kRollPaper;
  model.compression = 3;
  return model;
}

// ---- Printer commands

// ESC ( code, the length of what follows, and that.
CommandGroup Extended(char code, std::vector<CommandItem> items) {
  // The literal has place 0 in the group and the length place 1, so the items stand at places 2 to
  // items.size() + 1. These are the two numbers given to the length; they move when something is
  // put in before the items.
  CommandGroup group = {
      command::Literal(std::string("\x1b(") + code),
      command::Computed(CommandItem::kLength, kFormatInt16, 2, static_cast<uint32_t>(items.size()) + 1)};
  group.insert(group.end(), items.begin(), items.end());
  return group;
}

}  // namespace

// The screens and phases are put into the finished set under their own keys, where they replace an
// entry that is there already. MakeHalftoneFile has to come last, as it turns the map into bytes
// as it stands.
std::vector<uint8_t> SampleHalftoneResource() {
  HalftoneSetSpec spec;
  spec.output_type = kSampleInkSet;
  spec.resolutions = {{kSampleResolution, kSampleResolution}};
  spec.rgb_intent = kSampleFromRgb;
  spec.cmyk_intent = kSampleFromCmyk;
  spec.nodes = 32;
  spec.rgb_inks = InksOfRgb;
  spec.compressed_tables = true;
  spec.sub_types = 2;  // for two heads
  ResourceMap resources = MakeHalftoneSet(spec);
  resources[kScreen] = BlueNoiseScreen(false);
  resources[kScreen + 1] = BlueNoiseScreen(true);
  // Six bytes an ink, in the order of kSampleInks: cyan, whose tile begins at 23, 41, gets 0, 1,
  // 23, 0, 1, 41. The bytes hold no ink code, so the order alone tells whose they are.
  std::vector<std::array<uint8_t, 6>> phases;
  for (const SampleInkRow& ink : kSampleInks) phases.push_back({0, 1, ink.tile_x, 0, 1, ink.tile_y});
  resources[kPhases] = MakePhases(phases);
  return MakeHalftoneFile(resources);
}

// The interleaving head goes in twice, under the number of its bits a dot. The third item is for
// heads that print whole lines.
std::vector<uint8_t> SampleNozzleMapResource() {
  return NozzleContainer({{1, InterleavingHead(1).Item()},
                          {2, InterleavingHead(2).Item()},
                          {kSimpleTransformItem, SimpleTransformItem(kBandLines, 3, HeadInks())}});
}

// Every `interleaved` but 0 takes the interleaving head, so kSoftEdges with its 2 does as well.
// The other modes start from a default PrintHead.
PrintHead SamplePrintHead(const SampleMode& mode) {
  PrintHead head = mode.interleaved ? InterleavingHead(mode.bits).Head() : PrintHead();
  // Whatever list the head brings is replaced by the letters K, C, M and Y, by which the printer
  // commands name the inks.
  head.line_inks.clear();
  for (const SampleInkRow& ink : kSampleInks) head.line_inks.push_back(ink.letter);
  return head;
}

// `job_name` is the number of a parameter, not the name itself: commands.bin is made with
// kParamJobName, records.bin with kParamJobNameUtf16.
std::vector<uint8_t> SampleCommandResource(int32_t job_name) {
  using command::Literal, command::Parameter;
  // The reset stands first in a job and again at its end, so that a job neither inherits settings
  // nor leaves its own behind.
  const CommandGroup reset = {Literal("\x1b@")};
  return WriteCommandResource({
      {kCommandStartJob, {reset, Extended('J', {Parameter(job_name, kFormatBytes)})}},
      {kCommandStartPage, {Extended('C', {Parameter(kParamCommandPageLength, kFormatInt32)})}},
      {kCommandEjectPage, {{Literal("\f")}}},
      {kCommandEndJob, {reset}},
  });
}

// Has commands for pages alone, without a reset or a job name. The four values of the page's first
// command have no labels, so whoever reads them depends on their order and widths.
std::vector<uint8_t> SampleRowsResource() {
  using command::Literal, command::Parameter;
  return WriteCommandResource({
      {kCommandStartPage,
       {Extended('r', {Parameter(kParamRowBytes, kFormatInt32), Parameter(kParamPageHeightDots, kFormatInt32),
                       Parameter(kParamHalftoneBitsPerColor, kFormatInt8),
                       Parameter(kParamPageDataSize, kFormatInt32)})}},
      {kCommandEjectPage, {{Literal("\f")}}},
  });
}

std::vector<uint8_t> SampleVsl3CommandResource() {
  using command::Literal, command::Parameter;
  const CommandGroup reset = {Literal("\x1b@")};
  // The length 10 is given because the text has a zero byte in third place; without it the string
  // would end after ESC t.
  const std::string tables_head("\x1bt\0\x06tabl+:", 10);
  // The tables command is a group of its own, since Extended writes another head and a 16-bit
  // length. The screen table is the one item after the length and has place 2, hence both numbers
  // are 2.
  return WriteCommandResource({
      {kCommandStartJob, {reset, Extended('J', {Parameter(kParamJobName, kFormatBytes)})}},
      {kCommandStartPage,
       {Extended('S', {Parameter(kParamPrintableWidth, kFormatInt32),
                       Parameter(kParamPrintableHeight, kFormatInt32)}),
        {Literal(tables_head), command::Computed(CommandItem::kLength, kFormatInt32, 2, 2, true),
         Parameter(kParamScreenTable, kFormatBytes)}}},
      {kCommandEjectPage, {{Literal("\f")}}},
      {kCommandEndJob, {reset}},
  });
}

std::vector<uint8_t> SampleInkResource() {
  std::vector<int32_t> inks;
  for (const SampleInkRow& ink : kSampleInks) inks.push_back(ink.code);
  velora::InkModel model = velora::SmallestInkModel(0, inks);
  // For each droplet-size mode: picolitres of the pixel values 3, 2 and 1.
  constexpr struct {
    int32_t dsm;
    std::array<double, 3> picolitres;
  } kDots[] = {{kSampleOneSize, {0, 0, 12}}, {kSampleThreeSizes, {12, 8, 4}}};
  velora::Ints modes, codes;
  velora::Doubles amounts;
  for (const auto& dots : kDots) {
    modes.push_back(dots.dsm);
    // The code's low byte is the place in the list, counted from 1, so pixel value 3 goes with 1
    // and pixel value 1 with 3. In the mode of three sizes, code 0x201 has 12 picolitres and 0x203
    // has 4.
    for (int32_t size = 1; size <= 3; ++size) {
      codes.push_back(dots.dsm << 8 | size);
      // The same amount for each ink, in step with `codes`: two modes of three codes and four inks
      // make 24 amounts.
      amounts.insert(amounts.end(), inks.size(), dots.picolitres[static_cast<size_t>(size - 1)]);
    }
  }
  constexpr double kMicrolitre = 0.001;  // of the millilitres that a dot's picolitres add up to
  model.push_back({VLIDS32_TB_DSM_VALUES, modes});
  model.push_back({VLIDS32_TB_DOT_CODES, codes});
  model.push_back({VLIDS32_TB_DOT_AMOUNT, amounts});
  model.push_back({VLIDS32_TB_AMOUNT_DIVISOR, velora::Doubles(inks.size(), kMicrolitre)});
  return velora::InkResource(model);
}

std::string SampleSettings(const std::string& library_folder,
                           const std::vector<std::pair<std::string, std::string>>& more) {
  // A process can load only libraries of its own pointer width, so the names follow the program
  // that this is compiled into.
  constexpr bool k64 = sizeof(void*) == 8;
  std::vector<std::pair<std::string, std::string>> keys = more;
  keys.insert(keys.end(), {{"PM", "./modes.pmi"},
                           {"HR", "./halftone.tdf"},
                           {"MR", "./nozzles.tdf"},
                           {"CR", "./commands.bin"},
                           {"PM5", "./vsl3.pmi"},  // both of spool type 5
                           {"C3", "./vsl3.bin"},
                           {"CD", "./records.bin"},  // of spool type 6
                           {"CU", "./rows.bin"},     // of spool type 7
                           {"AR", "./ink.bin"},
                           {"HT", library_folder + (k64 ? "/QXHR64_HT39.so" : "/QXHR32_HT39.so")},
                           {"NM", library_folder + (k64 ? "/QXHR64_NM39.so" : "/QXHR32_NM39.so")},
                           {"AM", library_folder + (k64 ? "/libqxvl011.so" : "/libqxvl011w32.so")}});
  return SettingsText(keys);
}

// The file names must match the paths in SampleSettings. The first file that cannot be written
// ends the work with an exception, and those before it stay in the folder.
std::string WriteSamplePrinter(const std::string& folder, const std::string& library_folder) {
  const auto write = [&](const char* name, const auto& contents) {
    const std::string path = folder + "/" + name;
    if (!WriteWholeFile(path, contents)) throw std::runtime_error("cannot write " + path);
    return path;
  };
  write("modes.pmi", SamplePrintModes().Image());
  write("halftone.tdf", SampleHalftoneResource());
  write("nozzles.tdf", SampleNozzleMapResource());
  write("commands.bin", SampleCommandResource(kParamJobName));
  write("records.bin", SampleCommandResource(kParamJobNameUtf16));
  write("rows.bin", SampleRowsResource());
  write("vsl3.pmi", SampleVsl3PrintModes().Image());
  write("vsl3.bin", SampleVsl3CommandResource());
  write("ink.bin", SampleInkResource());
  // No settings line names the profile or the calibration, as they belong to a paper of the host's
  // own.
  write("paper.icc", SamplePaperProfile());
  write("warm.cal", SampleCalibration());
  // A folder that is there already is no error, so the printer can be written to the same place
  // again.
  std::filesystem::create_directory(folder + "/log");
  // These three settings files differ from printer.ini in the default spool type alone.
  write("vsl3.ini", SampleSettings(library_folder, {{"DefSpoolType", "5"}, {"OR", "./log"}}));
  write("records.ini", SampleSettings(library_folder, {{"DefSpoolType", "6"}, {"OR", "./log"}}));
  write("rows.ini", SampleSettings(library_folder, {{"DefSpoolType", "7"}, {"OR", "./log"}}));
  return write("printer.ini", SampleSettings(library_folder, {{"OR", "./log"}}));
}

}  // namespace qxhr
