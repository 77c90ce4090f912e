// A job of one ink set with hand-made tables, for tests of what a job start builds from them: its records
// stand where the readers of the resources would put them. Each test changes what it is about.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "halftone/engine/colour_setup.h"
#include "halftone/engine/ink_sets.h"
#include "halftone/engine/resource_maker.h"

namespace qxhr {

struct HandMadeJob {
  EngineJob job;
  HalftoneContext context;
  int32_t kind = 3, grid_size = 64;  // of the converter: RGB

  // What the records show: 3 nodes per axis, every ink of a node = its first input; dots whose amounts grow
  // evenly; a screen of 4 x 4.
  ResourceBytes nodes, curve, screen, phases;
  std::vector<ResourceBytes> amounts;  // by ink index; their lengths stay
  std::vector<ThresholdScreen> tiles;  // the slots take turns
  ResourceBytes direct, grey_rows, levels, corrections;

  explicit HandMadeJob(int32_t output_type, int32_t bits = 1) {
    job.image.input_type = kInputRgb;
    job.halftone.output_type = output_type;
    job.halftone.bit_per_color = bits;
    job.ink_set = *OZR_LookupInkSet(output_type, bits, 0);
    const auto inks = static_cast<int32_t>(job.ink_set.plane_list.size());
    for (int node = 0; node < 27; ++node) nodes.insert(nodes.end(), inks, std::array{0, 128, 255}[node / 9]);
    curve = {255, 100, 0};
    ColorLutRecord& lut = context.lut;
    lut.format = 1;
    lut.gamma = 180;
    lut.colour_gamma = lut.mono_gamma = context.selection.double_gamma = {100, 100};
    lut.grid = {3, inks, 3, job.ink_set.plane_list, {0, 128, 255}, {}};
    lut.curve = {1, 1, 3, {}, {0, 128, 255}, {}};

    for (size_t i = 0; i < job.ink_set.ink_list.size(); ++i) AddDots(i);
    for (int i = 0; i < 16; ++i) screen.insert(screen.end(), {0, static_cast<uint8_t>(i % 4 * 4)});
    tiles.resize(1);
    tiles[0].width = tiles[0].height = 4;
    for (int slot = 0; slot < 32; ++slot) phases.insert(phases.end(), {0, 1, 0, 0, 1, 0});
  }

  // Turns it into a job of monochrome photos, whose rows have less of every further ink.
  void MakeGrey() {
    kind = 17, grid_size = 256;
    job.halftone.intent_type = 7;
    const std::vector<int32_t>& codes = job.ink_set.plane_list;
    ByteWriter rows;
    for (uint32_t level = 0; level < 256; ++level)
      for (uint32_t ink = 1; ink <= codes.size(); ++ink) rows.U16(level * 256 / ink);
    grey_rows = rows.Take();
    MonoToneTable table;
    table.stride = static_cast<int32_t>(codes.size());
    table.rows = 256;
    table.gamma = 220;
    table.value_max = 65280;
    table.ink_codes = codes;
    context.lut.mono_tone = table;
  }

  // The grey axis gets inks of its own.
  void AddDirectTable() {
    const auto inks = static_cast<int32_t>(job.ink_set.plane_list.size());
    ByteWriter rows;
    for (const uint32_t level : {0, 99, 255})
      for (int32_t ink = 0; ink < inks; ++ink) rows.U16(level / 2 + static_cast<uint32_t>(ink));
    direct = rows.Take();
    context.lut.direct = {1, inks, 3, 180, 255, job.ink_set.plane_list, {0, 99, 255}, {}};
  }

  // A line for every ink and dot size, and the places (one or two bytes) of two values that were measured of
  // it; every third size lacks one.
  void AddCorrections(int32_t place_size = 1) {
    const std::vector<int32_t>& codes = job.ink_set.ink_list;
    constexpr uint32_t kSizes = 6;
    uint32_t rows = 0;
    for (const int32_t sizes : job.ink_set.level_max) rows += static_cast<uint32_t>(sizes);
    ByteWriter places;
    places.Text("HL<c").Zeros(4).U16(place_size == 1 ? 2 : 3).Zeros(6).U32(28).U32(28).U32(29).U8(0);
    places.U8(1).U8(static_cast<uint32_t>(job.halftone.output_type));
    places.U8(static_cast<uint32_t>(job.halftone.bit_per_color)).U8(255).U8(255).U32(38).U8(rows).U8(2);
    for (uint32_t row = 0; row < rows; ++row)
      for (const uint32_t place : {row, row % 3 == 0 ? 0xFFFF : 40 + row})
        place_size == 1 ? places.U8(place) : places.U16(place);
    levels = places.Take();

    ByteWriter lines;
    lines.U32(0x275581A9).U32(0x4A35AA40).U16(1).Zeros(8).U8(static_cast<uint32_t>(codes.size()));
    lines.U8(kSizes).U8(1).Zeros(11);
    auto next = static_cast<uint32_t>(32 + codes.size() * (2 + 2 * kSizes));
    for (const int32_t code : codes) {
      lines.U16(static_cast<uint32_t>(code));
      for (uint32_t size = 0; size < kSizes; ++size, next += 8) lines.U16(next);
    }
    for (uint32_t i = 0; i < codes.size() * kSizes; ++i) lines.U16(i).U16(100 + i).U16(255).U16(200 - i);
    corrections = lines.Take();
  }

  OzrResourceSet Build() {
    context.lut.grid->data = ByteReader(nodes);
    context.lut.curve->data = ByteReader(curve);
    context.lut.container = ByteReader(nodes);
    if (context.lut.direct) context.lut.direct->data = ByteReader(direct);
    if (context.lut.mono_tone) context.lut.mono_tone->data = ByteReader(grey_rows);
    if (!levels.empty()) context.levels.emplace(ByteReader(levels));
    if (!corrections.empty()) context.corrections.table.emplace(ByteReader(corrections));
    for (size_t slot = 0; slot < 32; ++slot) {
      ThresholdScreen tile = tiles[slot % tiles.size()];
      tile.data = ByteReader(screen);
      context.screens.screens[slot] = std::make_shared<const ThresholdScreen>(tile);
    }
    context.screens.phases = PhaseTable(ByteReader(phases), 32);
    return BuildResourceSet(job, context, kind, grid_size);
  }

 private:
  void AddDots(size_t ink_index) {
    const auto sizes = static_cast<uint32_t>(job.ink_set.level_max[ink_index]);
    DotModelInk ink;
    ink.ink_code = job.ink_set.ink_list[ink_index];
    ink.level_count = 256;
    ink.full_amount = 4080;
    ink.amount_stride = 2;
    ink.double_gamma = {100, 100};
    ByteWriter writer;
    for (uint32_t size = 1; size <= sizes; ++size) {
      ink.size_weight.push_back(static_cast<int32_t>(size));
      for (uint32_t level = 0; level < 256; ++level) writer.U16(level * 16 / sizes);
    }
    amounts.push_back(writer.Take());
    ink.amounts = ByteReader(amounts.back());
    context.dot_models.inks.push_back(ink);
  }
};

}  // namespace qxhr
