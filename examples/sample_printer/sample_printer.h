// An invented printer: every file that an instance reads, written by the makers of the rooms that read them.
// 600 x 600 dpi, four inks, RGB and CMYK input. The sample host prints on it, and so do the whole-system
// tests.
//
//   const std::string settings = WriteSamplePrinter(folder, library_folder);
//   QXHR_CreateInstance(&handle, settings.c_str(), ...);
#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "common/instance_file_maker.h"
#include "examples/printed_page/printed_page.h"

namespace qxhr {

constexpr int32_t kSampleResolution = 600;  // dots an inch, both ways

// Ink codes as the host knows them.
enum SampleInk : int32_t { kSampleBlack = 200, kSampleCyan, kSampleMagenta, kSampleYellow };

// One row an ink, in the order of the engine's ink set, but black first. All lists of inks are made of them;
// how colours become inks is told in resources.cpp.
struct SampleInkRow {
  int32_t code;
  uint8_t engine_code;     // in the halftone engine's ink sets
  uint8_t letter;          // in the printer commands
  uint8_t tile_x, tile_y;  // where it begins in the screen's tile, so that dots of two inks meet by chance
  bool swallows[3];        // red, green and blue light
};
constexpr SampleInkRow kSampleInks[] = {{kSampleBlack, 0, 'K', 0, 0, {true, true, true}},
                                        {kSampleCyan, 1, 'C', 23, 41, {true, false, false}},
                                        {kSampleMagenta, 2, 'M', 45, 13, {false, true, false}},
                                        {kSampleYellow, 3, 'Y', 7, 27, {false, false, true}}};
constexpr int32_t kSampleInkSet = 1;  // the engine's number for these inks

// The ink whose `field` has this value. Throws when there is none.
template <class Field>
constexpr const SampleInkRow& FindSampleInk(Field SampleInkRow::*field, int32_t value) {
  const auto* const ink = std::ranges::find(kSampleInks, value, field);
  if (ink == std::end(kSampleInks)) throw std::out_of_range("the sample printer lacks an ink of its ink set");
  return *ink;
}
constexpr uint8_t SampleLetter(int32_t code) { return FindSampleInk(&SampleInkRow::code, code).letter; }

// Colour reproductions: each goes with a kind of images.
enum SampleReproduction : int32_t { kSampleFromRgb = 1, kSampleFromCmyk = 2 };

// Droplet-size modes: what the head fires for one bit a dot, and for two.
enum SampleDroplets : int32_t { kSampleOneSize = 1, kSampleThreeSizes = 2 };

// The print modes are all combinations of these. A number tells its digits: 521 is error diffusion (5) with
// two bits a dot and interleaved passes.
struct SampleMode {
  enum Halftone : int32_t { kScreening = 3, kDiffusion = 5, kFineDiffusion = 6 };
  int32_t halftone = kScreening;
  int32_t bits = 1;         // a dot; two bits tell three sizes
  int32_t interleaved = 0;  // 1: neighbouring lines come from different passes of the head; 2: kSoftEdges
  int32_t layers = 0;       // 2: two heads print one half of the ink each
  int32_t ink_layers = 0;   // 1: inks are limited, and black is made of the others; for pages of inks alone
  int32_t number() const {
    return ink_layers * 10000 + layers * 1000 + halftone * 100 + bits * 10 + interleaved;
  }
  bool operator==(const SampleMode&) const = default;
};
constexpr SampleMode SampleModeOf(int32_t number) {
  return {number / 100 % 10, number / 10 % 10, number % 10, number / 1000 % 10, number / 10000};
}
std::vector<SampleMode> SampleModes();  // that print pictures of all kinds with all spool types

// Ink lists may stand in any order: inks go by their codes. This mode has every list in an order of its own,
// so that the printed page tells when somebody counts positions instead.
constexpr SampleMode kMixedInkLists{SampleMode::kFineDiffusion, 2, 1};

constexpr SampleMode kTwoLayers{SampleMode::kScreening, 1, 0, 2};
constexpr SampleMode kInkLayers{SampleMode::kScreening, 1, 0, 0, 1};

// Error diffusion of a page whose edges are softened first; for spool type 6 alone.
constexpr SampleMode kSoftEdges{SampleMode::kDiffusion, 1, 2};

// Where the nozzles are, for putting a page together from the commands.
PrintHead SamplePrintHead(const SampleMode& mode);

// Writes everything into `folder`, which must exist, and answers the settings file's path. Instances made
// with that file log into the folder "log" beside it; so do those made with records.ini and rows.ini, which
// are for hosts of spool types 6 and 7. Throws when a file cannot be written.
std::string WriteSamplePrinter(const std::string& folder, const std::string& library_folder);

// What the settings file says; `more` comes first and so replaces the printer's own lines. Paths are relative
// to the settings file.
std::string SampleSettings(const std::string& library_folder,
                           const std::vector<std::pair<std::string, std::string>>& more = {});

// Its files.
PrintModeFile SamplePrintModes();      // not written yet, for printers that differ in a parameter
PrintModeFile SampleVsl3PrintModes();  // of spool type 5: the printer halftones by itself
std::vector<uint8_t> SampleHalftoneResource();
std::vector<uint8_t> SampleNozzleMapResource();
std::vector<uint8_t> SampleCommandResource(int32_t job_name);  // the parameter that holds it
std::vector<uint8_t> SampleRowsResource();                     // the commands of spool type 7
std::vector<uint8_t> SampleVsl3CommandResource();              // and of spool type 5
std::vector<uint8_t> SampleInkResource();

// What a host has for a paper of its own: the profile, and a calibration for that paper. It takes blue out of
// every colour but white.
std::vector<uint8_t> SamplePaperProfile();
std::vector<uint8_t> SampleCalibration();

}  // namespace qxhr
