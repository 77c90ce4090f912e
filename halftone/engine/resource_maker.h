// Writes the halftone engine's resources: one writer per format, and a complete small set for a printer. The
// tests of engine and module and the sample printer use it (library qxhr_ht_maker); the shipped libraries do
// not contain it.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "common/byte_writer.h"
#include "halftone/engine/engine.h"

namespace qxhr {

using ResourceBytes = std::vector<uint8_t>;
using ResourceMap =
    std::map<int32_t, ResourceBytes>;  // by resource id, as the halftone resource file holds them

// ---- The whole set

// Ink values (0 to 255) of one node. A table's own maker writes them in the order of its ink codes, those of
// a whole set at the places of their codes: black at 0, cyan, magenta and yellow at 1 to 3.
using NodeInks = std::function<void(const uint8_t* inputs, uint8_t* inks)>;

// A row of the named-id text stands for every combination of these; the engine asks for one by the values of
// OZR_CPR_HALFTONE.
struct HalftoneSetSpec {
  // The engine's ink set: 1 has four inks; 0 is black alone, which prints greys and leaves colours white.
  int32_t output_type = 1;
  std::vector<std::array<int32_t, 2>> resolutions = {{600, 600}};
  std::vector<int32_t> halftone_types = {3, 5, 6};  // screening, two error diffusions
  std::vector<int32_t> bits = {1, 2};
  int32_t media_count = 1;       // media types 0, 1, ..
  int32_t sub_types = 1;         // each with a screen of its own: kScreen, the next id, ..
  int32_t rgb_intent = 1;        // colour reproduction whose table takes RGB
  int32_t cmyk_intent = 2;       // and the one whose table takes CMYK
  int32_t nodes = 17;            // per axis of both colour tables, 2 to 32
  NodeInks rgb_inks = nullptr;   // null: grey component replacement by the square of the common part
  NodeInks cmyk_inks = nullptr;  // null: the inks are the inputs, others stay unused

  // The other forms of the same resources; what is printed stays the same.
  bool as_lists = false;  // with these node positions of the working grids
  std::vector<int32_t> rgb_positions = {};
  std::vector<int32_t> cmyk_positions = {};
  bool packed_screen = false;
  bool compressed_tables = false;
};

enum HalftoneSetId : int16_t {
  kNamedIds = 0,
  kRgbTable = 101,
  kCmykTable = 102,
  kOneDotSize = 201,  // for one bit
  kThreeDotSizes = 202,
  kScreen = 301,
  kPhases = 401,
  kLists = 1000  // added to the id of the resource that a list names
};
ResourceMap MakeHalftoneSet(const HalftoneSetSpec& spec = {});

// The halftone resource file that the settings file names.
ResourceBytes MakeHalftoneFile(const ResourceMap& resources);

// ---- One writer per format

struct NamedIdText {
  std::vector<std::string> columns;
  std::vector<std::vector<std::string>> rows;
  std::vector<std::string> halftone_names;  // position = ht_type
  std::vector<std::string> media_names;     // position = media_type
  std::vector<std::string> document_types;  // position = intent_type, for colour output
  std::vector<std::string> mono_document_types = {"none"};
};
ResourceBytes MakeNamedIdText(const NamedIdText& text);

struct ColorTableSpec {
  int32_t inputs = 3;
  int32_t nodes = 17;  // per axis, at i x 255 / (nodes - 1)
  std::vector<uint8_t> ink_codes = {1, 2, 3, 0};
  NodeInks inks;
  int16_t gamma = 180;  // hundredths, like the next two
  int16_t double_gamma_0 = 100;
  int16_t double_gamma_255 = 100;
};
ResourceBytes MakeColorTable(const ColorTableSpec& table);

// The same amounts for every ink: amounts[size][level], weights per size.
struct DotModelSpec {
  std::vector<uint8_t> ink_codes = {1, 2, 3, 0};
  std::vector<int16_t> weights;  // relative ink of one dot
  std::vector<std::array<uint16_t, 256>> amounts;
  uint16_t double_gamma = 100;  // hundredths, at both ends
};
ResourceBytes MakeDotModels(const DotModelSpec& models);
ResourceBytes MakeDotModels(const std::vector<DotModelSpec>& groups);  // inks with other sizes side by side
DotModelSpec OneDotSize();                                             // 16 x level
DotModelSpec
ThreeDotSizes();  // small dots give way to middle ones from level 85 on, these to large ones from 170

struct ScreenSpec {
  uint16_t width = 16;
  uint16_t height = 16;
  std::vector<uint16_t> thresholds;  // in rows, 0 to 4079
  bool packed = false;               // 12 bits an entry
};
ResourceBytes MakeScreen(const ScreenSpec& screen);
ScreenSpec DispersedScreen();  // 16 x 16, every threshold once

// By slot: multiplier, divisor and addend of x, then of y.
ResourceBytes MakePhases(const std::vector<std::array<uint8_t, 6>>& slots);

// The list forms: each names the single resource of class 0.
ResourceBytes MakeColorLutList(int16_t table_id, const std::vector<int32_t>& node_positions);
ResourceBytes MakeDotModelList(int16_t set_id);
ResourceBytes MakeDitherList(int16_t screen_id);
ResourceBytes MakePhaseList(int16_t phase_id);

// ---- A host with these resources, for tests without the module

// `resources` is borrowed.
OZR_CPR_HOST_FUNC HostWith(const ResourceMap& resources);

}  // namespace qxhr
