// The table block's bytes, little-endian: a chunk is a tag, the length of its body, and the body. Colour
// values stand by ink plane, all other chunks in output order.
#include <algorithm>
#include <bit>
#include <numeric>

#include "common/byte_writer.h"
#include "common/crc32.h"
#include "halftone/engine/error.h"
#include "halftone/engine/slut.h"
#include "qxhr/table_block.h"

namespace qxhr {

namespace {

enum SlutWriterError : int32_t { kInkWithoutSlot = 1150002, kNumberTooLarge = 1150003 };

// Printers know the inks by these numbers; 0: no printer has the ink.
constexpr int8_t kSlots[] = {4,  1, 2,  3, 5, 6, 0, 7, 17, 11, 0,  8,  4,
                             12, 9, 10, 0, 0, 0, 0, 0, 13, 0,  14, 15, 16};
constexpr uint32_t kDeviceInk = 0x1000;  // added to the tags of device inks, which go by their codes

// Appends one block from front to back. A field whose value is known only later goes out as zeros
// and gets its number by Patch. An object serves for one Run, which moves the result out of it.
class SlutWriter {
 public:
  SlutWriter(const EngineJob& job, const OzrResourceSet& set, const SlutTables& tables)
      : setting_(job.setting),
        device_(job.ink_set.set_kind == InkSetDefinition::kDeviceSet),
        output_type_(job.halftone.output_type & 255),
        planes_(job.ink_set.plane_list.size()),
        set_(set),
        tables_(tables) {}

  // The end chunk has an empty body. The checksum comes after it, since it covers the whole block
  // with its own field still at zero; a byte written or patched later would make it wrong.
  Slut Run() {
    if (set_.colors) WriteColours(*set_.colors);
    if (set_.grey) WriteGrey(*set_.grey);
    for (size_t i = 0; i < tables_.inks.size(); ++i)
      slut_.summary.SmlSizePerColor[i] = WriteDots(tables_.inks[i]);
    WriteScreens(tables_.screens);
    Chunk(kTableEnd, [] {});
    if (checksum_at_ != 0) Patch(checksum_at_, Crc32(out_.bytes()));
    slut_.block = out_.Take();
    slut_.summary.SlutTotalSize = static_cast<uint32_t>(slut_.block.size());
    return std::move(slut_);
  }

 private:
  // ---- Numbers and chunks

  // What has no room in its field would come out as another number.
  SlutWriter& Put(int64_t value, int size) {
    // Takes the signed and the unsigned range of the field together: one byte holds -128 to 255,
    // so 256 is refused (256 >> 8 is 1) and -1 comes out as 0xFF.
    if (value < -(int64_t{1} << (8 * size - 1)) || value >> 8 * size > 0) Refuse(kNumberTooLarge);
    out_.Number(value, static_cast<size_t>(size));
    return *this;
  }
  SlutWriter& U8(int64_t value) { return Put(value, 1); }
  SlutWriter& U16(int64_t value) { return Put(value, 2); }
  SlutWriter& U32(int64_t value) { return Put(value, 4); }
  SlutWriter& Zeros(size_t count) { return out_.Zeros(count), *this; }
  template <class Values>
  void PutAll(const Values& values, int size) {
    for (const auto value : values) Put(value, size);
  }
  // Copies the values as they lie in memory, hence the assertion on the byte order. No range check
  // is needed, as 16 bits always fit.
  void Words(const std::vector<uint16_t>& values) {
    static_assert(std::endian::native == std::endian::little);
    out_.Bytes({reinterpret_cast<const uint8_t*>(values.data()), 2 * values.size()});
  }
  void Patch(size_t at, uint32_t value) { out_.Replace(at, value, 4); }

  // Answers the length of what `body` writes.
  template <class Body>
  int32_t Chunk(uint32_t tag, const Body& body) {
    // The length goes out as 0 and is patched once the body is there. With an empty block and a
    // body of 10 bytes, the tag stands at 0, the length at 4 and the body at 8; the size ends at
    // 18, and 10 goes to place 4. Chunks must not be nested: an inner one would move body_, and
    // the outer length would land in the wrong place.
    U32(tag).U32(0);
    body_ = out_.size();
    body();
    const size_t length = BodyLength();
    if (length > INT32_MAX) Refuse(kNumberTooLarge);
    Patch(body_ - 4, static_cast<uint32_t>(length));
    return static_cast<int32_t>(length);
  }
  size_t BodyLength() const { return out_.size() - body_; }
  // The unsigned negation wraps, so the remainder is what is lacking to a multiple of four: 2 for
  // a body of 10 bytes, 0 for one of 8. Call it inside the body function, for the padding counts
  // in the chunk's length.
  void Pad() { Zeros(-BodyLength() % 4); }

  // Keeps a place in the whole block, not in the body. A tag and a length always stand before it,
  // so it can't be 0, and 0 is free to mean that there is no checksum.
  SlutWriter& Checksum() {
    checksum_at_ = out_.size();
    return U32(0);
  }
  // Number of colour classes, place of the first one's table in the body, and the table's class.
  void OneClass() { U32(1).U32(24).U32(0); }

  // Device inks are numbered by their code as it is, others by their slot: code 4 has slot 5, so
  // it gives base + 5, or base + 80 with a step of 16. Codes 0 and 12 both lead to slot 4. A code
  // outside the table is refused like one without a slot.
  uint32_t InkTag(uint32_t base, int32_t code, uint32_t step = 1) const {
    if (device_) return base + kDeviceInk + step * static_cast<uint32_t>(code);
    const int slot = code >= 0 && code < static_cast<int32_t>(std::size(kSlots)) ? kSlots[code] : 0;
    if (slot == 0) Refuse(kInkWithoutSlot);
    return base + step * static_cast<uint32_t>(slot);
  }

  // ---- Colour tables

  void WriteColours(const SharedSepLut& table) {
    // Type 0 writes the nodes of the resource's own grid; other types write nodes unpacked for the
    // working grid, whose axis is table.positions. Header, values and summary must all follow the
    // same choice.
    const bool own_grid = setting_.SlutTableType == 0;
    const int32_t element = setting_.InkElement;
    const std::vector<uint16_t> working =
        own_grid ? std::vector<uint16_t>() : UnpackNodes(table, planes_, element);
    const std::vector<uint16_t>& values = own_grid ? table.grid.values : working;
    const auto nodes = own_grid ? table.grid.nodes : static_cast<int32_t>(table.positions.size());
    constexpr size_t kUsualRest = 1 << 17;
    out_.Reserve(values.size() * static_cast<size_t>(element) + kUsualRest);

    const int32_t length = Chunk(table.grid.dimensions == 3 ? kTableRgb : kTableCmyk, [&] {
      U32(1).U8(static_cast<int64_t>(planes_)).U8(element).U8(output_type_).U8(own_grid ? 0 : 1);
      U8(255).U8(255).U16(nodes).Checksum();
      OneClass();
      // Two-byte values are copied in one go. One-byte values pass through Put, which refuses a
      // value above 255 instead of cutting it.
      element == 2 ? Words(values) : PutAll(values, 1);
      Pad();
    });
    Summarize(length, table.grid.dimensions, own_grid ? 0 : 1, nodes, planes_, element);

    // Places on a grid take twice the bytes of an input.
    const auto places = [&](const auto& of_inputs) {
      U32(1).U8(2 * element).U16(static_cast<int64_t>(of_inputs.size())).Zeros(9).OneClass();
      PutAll(of_inputs, 2 * element);
    };
    slut_.summary.PreTableSize = Chunk(kTablePlaces, [&] { places(table.lut.axis_map); });
    slut_.summary.GridTableSize =
        Chunk(kTableGridPlaces, [&] { places(PlacesOnResourceGrid(table, setting_)); });
    slut_.summary.GridInformationSize = Chunk(kTableGridInformation, [&] {
      U32(2).U8(element).U16(static_cast<int64_t>(table.positions.size())).Zeros(9).OneClass();
      PutAll(table.positions, element);
    });
  }

  // Form 2 writes the longer header with a class directory, other forms a short one. In the plain
  // case the table is a straight ramp for a single ink with one byte per level; otherwise each ink
  // has two-byte amounts.
  void WriteGrey(const GreyLut& grey) {
    std::array<uint8_t, kLevels> levels;
    std::iota(levels.begin(), levels.end(), uint8_t{0});
    const bool directory = setting_.SlutGreyForm == 2;
    const bool plain = directory && setting_.SmlDirectCalib == 1;  // the dot amounts hold the grey table
    const size_t inks = plain ? 1 : grey.inks;
    const int32_t element = plain ? 1 : 2;

    const int32_t length = Chunk(kTableGrey, [&] {
      if (directory) {
        U32(2).U8(static_cast<int64_t>(inks)).U8(element).U8(output_type_).U8(0);
        U8(255).U8(255).U16(kLevels).Checksum().OneClass();
      } else {
        U32(1).U8(static_cast<int64_t>(inks)).U8(output_type_).U16(kLevels).Checksum().U32(0);
      }
      if (plain)
        PutAll(levels, 1);
      else
        for (const int32_t amount : grey.rows) U16(std::clamp<int32_t>(amount, 0, kFullAmount));
      Pad();
    });
    Summarize(length, 1, 2, kLevels, inks, element);
    // Written for both forms: the nodes of the grey table are the levels themselves.
    slut_.summary.GridInformationSize = Chunk(kTableGridInformation, [&] {
      U32(2).U8(1).U16(kLevels).Zeros(9).OneClass();
      PutAll(levels, 1);
    });
  }

  // LutSizePerColor is the length that the chunk would have with a single ink, so the padded table
  // is taken out and a padded table of one ink put in. With 3 inputs, 9 nodes each, 4 inks and 1
  // byte there are 729 nodes and 2916 table bytes; behind a header of 28 bytes the length is 2944,
  // and one ink gives 2944 - 2916 + 732 = 760.
  void Summarize(int32_t length, int32_t dimension, int32_t kind, int32_t grid, size_t inks,
                 int32_t element) {
    const auto node_bytes = static_cast<int32_t>(inks) * element;
    int32_t nodes = 1;
    for (int32_t i = 0; i < dimension; ++i) nodes *= grid;
    const auto padded = [](int32_t bytes) { return (bytes + 3) / 4 * 4; };

    OZR_CPR_SLUT_GENERAL_VALUE& summary = slut_.summary;
    summary.Dimension = static_cast<uint8_t>(dimension);
    summary.LutKind = static_cast<uint8_t>(kind);
    summary.LutGrid = static_cast<uint16_t>(grid);
    summary.LutGridOffset = static_cast<uint16_t>(node_bytes);
    summary.LutElementSize = element;
    summary.LutSize = length;
    summary.LutSizePerColor = length - padded(nodes * node_bytes) + padded(nodes * element);
  }

  // ---- Inks

  int32_t WriteDots(const SlutInk& ink) {
    return Chunk(InkTag(kTableDots, ink.code), [&] {
      const size_t sizes = ink.dots.weights.size();
      const bool short_form = setting_.SmlFormat == 2;
      const bool by_rows = short_form || setting_.SmlOrderType == 1;
      U32(setting_.SmlFormat).U8(static_cast<int64_t>(sizes)).U8(2).U8(0);
      if (short_form) {
        U8(0);
      } else {
        U8(setting_.SmlOrderType).U8(setting_.SmlDirectCalib).U8(tables_.cumulative);
        U16(ink.dec.at_0).U16(ink.dec.at_255).U16(ink.duty).Zeros(8);
      }
      U16(kFullCoverage).U16(kLevels);
      // A place in the whole block, where Patch needs it; the numbers stored there count from the
      // start of the body.
      size_t next_place = out_.size();
      Zeros(4 * 4);  // where the next blocks begin in the body; 0: the block is missing
      // Each call uses up one of the four places, also for a missing block, so the calls below
      // must keep their number and order. It has to run before the block's first byte is written.
      const auto begin_block = [&](bool present) {
        if (present) Patch(next_place, static_cast<uint32_t>(BodyLength()));
        next_place += 4;
        return present;
      };

      for (const int32_t weight : ink.dots.weights) U16(10 * weight);
      begin_block(true);
      // The amounts lie level by level with the sizes side by side. They go out like that, or
      // turned into one run of kLevels per size: with 3 sizes, the entry kLevels + 5 is level 5 of
      // size 1, read from 5 * 3 + 1 = 16.
      for (size_t i = 0; i < ink.dots.amounts.size(); ++i)
        U16(ink.dots.amounts[by_rows ? i : i % kLevels * sizes + i / kLevels]);

      // What a printer needs that bends the amounts itself.
      const bool raw = short_form || setting_.SmlDirectCalib == 0;
      if (begin_block(raw && !ink.corrections.empty())) WritePlaces(ink.corrections);
      if (begin_block(raw && !ink.corrections.empty())) {
        U8(1).U8(0);
        for (const SizeCorrection& size : ink.corrections) PutAll(size.segment, 2);
      }
      // A curve that takes each level to level * 256 bends nothing and is left out.
      bool straight = true;
      for (int32_t level = 0; level < kLevels; ++level) straight &= ink.level_positions[level] == level * 256;
      if (begin_block(raw && !straight)) {
        U8(0).U8(1).U8(16).U8(0);
        PutAll(ink.level_positions, 2);
      }
      Pad();
    });
  }

  // All rows get the length of the longest, filled up with -1: rows of 3 and 5 places both take 5.
  void WritePlaces(const std::vector<SizeCorrection>& corrections) {
    size_t most = 0;
    for (const SizeCorrection& size : corrections) most = std::max(most, size.places.size());
    U8(static_cast<int64_t>(most)).U8(tables_.place_size);
    for (const SizeCorrection& size : corrections) {
      PutAll(size.places, tables_.place_size);
      for (size_t i = size.places.size(); i < most; ++i) Put(-1, tables_.place_size);
    }
    // Keeps the next block at an even place: 3 rows of 5 one-byte places are 15 bytes and need one
    // more.
    if (corrections.size() * most * static_cast<size_t>(tables_.place_size) % 2 != 0) U8(0);
  }

  void WriteScreens(const PrinterScreens& screens) {
    Chunk(kTableScreenCount, [&] { U32(1).U8(static_cast<int64_t>(screens.tables.size())).Zeros(3); });
    for (const PrinterScreen& screen : screens.tables) {
      // Screens are numbered from 0 by the sizes noted so far, so each size must be pushed before
      // the next screen starts.
      const auto number = static_cast<uint32_t>(slut_.summary.DitherSize.size());
      slut_.summary.DitherSize.push_back(Chunk(kTableScreen + number, [&] {
        U32(1).U16(screen.width).U16(screen.height).U8(setting_.DitherOrderType);
        // A screen without any shift falls under form 1, with a shift of 0.
        if (screen.x_shift == 0)
          U8(1).U16(screen.y_shift);
        else if (screen.y_shift == 0)
          U8(2).U16(screen.x_shift);
        else
          U8(0).U16(0);
        U32(0);
        Words(screen.entries);
        Pad();
      }));
    }
    // The index stands by position in the halftone order, so tables_.inks must have that order
    // too. The summary has one size for all inks, which works because each of these bodies takes 8
    // bytes, as do the offsets below.
    for (size_t i = 0; i < tables_.inks.size(); ++i)
      slut_.summary.DitherIndexSizePerColor = Chunk(InkTag(kTableScreenIndex, tables_.inks[i].code, 16), [&] {
        U32(1).U8(static_cast<int64_t>(screens.index[i])).Zeros(3);
      });
    for (size_t i = 0; i < tables_.inks.size(); ++i)
      slut_.summary.DitherOffsetSizePerColor = Chunk(InkTag(kTableScreenOffset, tables_.inks[i].code), [&] {
        U32(1).U16(screens.offsets[i].x).U16(screens.offsets[i].y);
      });
  }

  // References only: job, resources and tables must outlive the writer.
  const OZR_CPR_JOB_SETTING& setting_;
  bool device_;
  // The low byte, since its field in the headers has one byte.
  int32_t output_type_;
  size_t planes_;
  const OzrResourceSet& set_;
  const SlutTables& tables_;
  Slut slut_;
  ByteWriter out_;          // its block
  size_t body_ = 0;         // of the current chunk
  size_t checksum_at_ = 0;  // 0: a block without colour table has none
};

}  // namespace

Slut OZR_SerializeSlut(const EngineJob& job, const OzrResourceSet& set, const SlutTables& tables) {
  return SlutWriter(job, set, tables).Run();
}

}  // namespace qxhr
