/*
 * Asks the halftone module for the page's blocks, with an instance for each conversion and layer,
 * and joins them into one block for the store. A block is a chain of chunks: a tag, a length and
 * that many bytes. The conversion's block is the frame; a second colour table goes in behind its
 * first chunk, and the layers' screens replace its own. Blocks are viewed where the module put
 * them and copied only when joined, so the instances are kept alive beyond that.
 */
#include "core/pipeline/table_block.h"

#include <algorithm>
#include <array>

#include "common/byte_reader.h"
#include "common/byte_writer.h"
#include "common/crc32.h"
#include "core/output/failure.h"
#include "core/page/page_description.h"
#include "core/params/param_store.h"
#include "qxhr/table_block.h"

namespace qxhr {
namespace {

constexpr uint32_t kScreensEnd = 0x40100;                  // behind their tags
constexpr uint8_t kSecondTable = kTableSecondCmyk & 0xFF;  // in place of a tag's first byte

struct Chunk {
  uint32_t tag;
  std::span<const uint8_t> bytes;  // with tag and length
};

std::vector<Chunk> Split(std::span<const uint8_t> block) {
  constexpr uint64_t kHead = 8;
  std::vector<Chunk> chunks;
  // A chunk of length 0 still has 8 bytes, so each round moves on. The sum has 64 bits, so that a
  // length close to 2^32 can't wrap to a small number.
  for (ByteReader rest(block); rest.size() > 0; rest = rest.From(chunks.back().bytes.size()))
    chunks.push_back({rest.U32(0), rest.Bytes(0, kHead + rest.U32(4))});
  return chunks;
}

bool IsScreen(const Chunk& chunk) { return chunk.tag >= kTableScreen && chunk.tag < kScreensEnd; }
bool IsColourTable(const Chunk& chunk) { return chunk.tag == kTableRgb || chunk.tag == kTableCmyk; }

// The only one of a layer.
const Chunk& ScreenOf(const std::vector<Chunk>& chunks) {
  const auto first = std::ranges::find_if(chunks, IsScreen);
  if (first == chunks.end()) throw BadResource("a table block has no screen");
  if (std::count_if(first, chunks.end(), IsScreen) > 1) throw BadResource("a layer has several screens");
  return *first;
}

// Where the block's checksum stands; 0: it has none.
size_t ChecksumPlace(const Chunk& first) {
  constexpr size_t kPlace = 20, kInShortGreyTable = 16;
  // Places count from the chunk's start, tag and length included. A grey table whose first number
  // is 1 has its checksum 4 bytes earlier.
  if (first.tag == kTableGrey) return ByteReader(first.bytes).U32(8) == 1 ? kInShortGreyTable : kPlace;
  return IsColourTable(first) ? kPlace : 0;
}

}  // namespace

std::vector<uint8_t> JoinTables(const ModuleTables& tables) {
  const std::vector<Chunk> chunks = Split(tables.conversion);
  if (std::ranges::none_of(chunks, IsScreen)) throw BadResource("a table block has no screen");
  // With nothing to put in, the block goes out byte for byte, and several screens may stay.
  if (tables.second.empty() && tables.layers.empty() && !tables.only_second)
    return {tables.conversion.begin(), tables.conversion.end()};
  std::vector<uint8_t> joined;
  // The view that is answered holds until the next append, which may move the bytes.
  const auto append = [&](const Chunk& chunk) {  // answers what was written
    const size_t at = joined.size();
    joined.insert(joined.end(), chunk.bytes.begin(), chunk.bytes.end());
    return std::span(joined).subspan(at);
  };
  const auto append_second = [&] {
    if (tables.second.empty()) return;
    // Only the first chunk is taken over, so the second block's screens never count. The tag's
    // lowest byte stands first; changing it makes the tag the second table's.
    const std::vector<Chunk> second = Split(tables.second);
    if (!IsColourTable(second[0])) throw BadResource("a table block has no colours");
    append(second[0])[0] = kSecondTable;
  };
  const auto append_screens = [&](const Chunk& own) {
    if (tables.layers.empty()) {
      append(own);
      return;
    }
    // Called for its check alone: with several screens in the block, the whole set of layers would
    // be put in once for each.
    ScreenOf(chunks);
    // The split chunks are a temporary that lasts to the end of the statement; by then append has
    // copied the screen. Whatever tag a layer's block gave its screen, layer 1 gets kTableScreen +
    // 1.
    for (size_t layer = 0; layer < tables.layers.size(); ++layer)
      PutNumber(append(ScreenOf(Split(tables.layers[layer]))).first(4),
                kTableScreen + static_cast<int64_t>(layer));
  };

  for (const Chunk& chunk : chunks) {
    if (IsScreen(chunk)) {
      append_screens(chunk);
      continue;
    }
    constexpr size_t kCount = 12;
    const std::span<uint8_t> written = append(chunk);
    if (chunk.tag == kTableScreenCount && !tables.layers.empty() && written.size() > kCount)
      written[kCount] = static_cast<uint8_t>(tables.layers.size());
    if (&chunk == &chunks[0]) append_second();
  }
  if (tables.only_second) joined[0] = kSecondTable;
  // The first chunk also opens `joined`, so its place holds there. The checksum is taken with its
  // own four bytes at 0 and covers the whole block, so it must come after every other change.
  if (const size_t place = ChecksumPlace(chunks[0])) {
    const std::span<uint8_t> checksum = std::span(joined).subspan(place, 4);
    PutNumber(checksum, 0);
    PutNumber(checksum, Crc32(joined));
  }
  return joined;
}

Result TableBlock::Publish(const HTIF_INIT_PARAM& page_init, const HSCtrl& page, CPRTInfoSet& store) {
  // No page prints by another one's tables.
  if (store.table()->RestoreDefault(kParamScreenTable)) return 0;
  const int32_t layers = store.IntOr(kParamStackedLayerCount, 0);
  if (layers <= 0) return 0;

  // With ink planes of 16 bits, pages get colours for them beside the page's own.
  const auto images = std::span(page_init.p_image_info, static_cast<size_t>(page_init.ht_image_info_num));
  const auto is = [](int32_t type) {
    return [type](const IMAGE_INFO& image) { return image.data_type == type; };
  };
  const bool wide_inks = store.IntOr(kParamInkPlanes16Bit, 0) != 0;
  const bool has_cmyk = std::ranges::any_of(images, is(QXHR_DATA_CMYK));
  // CMYK with at least one more image gets a second table beside the first; a page with neither
  // CMYK nor RGB has the second one alone. RGB without CMYK, or a single CMYK image, gets none.
  const bool has_second = wide_inks && has_cmyk && images.size() > 1;
  const bool only_second = wide_inks && !has_cmyk && std::ranges::none_of(images, is(QXHR_DATA_RGB));

  HTIF_INIT_PARAM init = page_init;
  init.ht_mode = kHtModeConversionInks;
  init.stacked_mode = init.slut_engine_enable = 1;
  init.halftone_engine_enable = 0;
  init.layer_level = init.layer_level_min = layers;

  HTIF_INIT_PARAM second = init;
  // The descriptions below point into these local lists, which must therefore outlive the calls of
  // Read.
  CodeList cmyk = CodeList::Of(kCmykChannels);
  IMAGE_INFO second_image = images[static_cast<size_t>(init.p_conv_info[init.ht_conv_index].image_index)];
  IMAGE_INFO layer_image = second_image;
  second_image.data_type = QXHR_DATA_CMYK;
  second_image.data_ch_num = second_image.bytes_for_next_pixel = cmyk.count;
  second_image.p_data_ch_code = cmyk.codes.data();
  second.alt_output_type = 1;
  second.cmm_subtype_proper = store.IntOr(kParamSecondCmmSubtype, init.cmm_subtype_proper);
  // With 3 layers, the conversion is read at level 3, a second table beside it at 4, and the
  // layers at 0, 1 and 2.
  if (!only_second) ++second.layer_level;

  CodeList inks = page.ht_in_inks;
  layer_image.data_type = QXHR_DATA_INKS;
  layer_image.data_ch_num = inks.count;
  layer_image.p_data_ch_code = inks.codes.data();
  layer_image.bytes_for_next_pixel = 1;

  ModuleTables tables;
  tables.only_second = only_second;
  if (Result r = Read(kConversion, only_second ? second : init, only_second ? &second_image : nullptr,
                      tables.conversion))
    return r;
  if (has_second)
    if (Result r = Read(kSecondConversion, second, &second_image, tables.second)) return r;
  // A single layer leaves the list empty, and JoinTables then keeps the conversion's own screens.
  if (layers > 1) tables.layers.resize(static_cast<size_t>(layers));
  for (size_t layer = 0; layer < tables.layers.size(); ++layer) {
    HTIF_INIT_PARAM layer_init = init;
    layer_init.layer_level = static_cast<int32_t>(layer);
    layer_init.cmm_subtype_proper += static_cast<int32_t>(layer);
    if (Result r = Read(kFirstLayer + layer, layer_init, &layer_image, tables.layers[layer])) return r;
  }
  try {
    return store.SetBytes(kParamScreenTable, JoinTables(tables));
  } catch (const BadResource&) {
    return QXHR_ERR_PARAM;
  }
}

// `image`: the conversion's, where it isn't the page's own.
Result TableBlock::Read(size_t instance, HTIF_INIT_PARAM init, IMAGE_INFO* image,
                        std::span<const uint8_t>& block) {
  std::vector<IMAGE_INFO> images(init.p_image_info, init.p_image_info + init.ht_image_info_num);
  if (image) images[static_cast<size_t>(init.p_conv_info[init.ht_conv_index].image_index)] = *image;
  init.p_image_info = images.data();
  // A slot keeps its handle from page to page, and Initialize gets it again. Slots in between may
  // stay null, such as the second conversion's when only layers are read.
  if (instances_.size() <= instance) instances_.resize(instance + 1);
  if (Result r = module_->Initialize(&instances_[instance], &init)) return r;

  uint32_t size = 0;
  void* tables = nullptr;
  if (Result r = module_->GetSlut(instances_[instance], &size, &tables))
    return MainCode(r) ? r : r | QXHR_ERR_INTERNAL | kFromHalftone;  // the engine's own code
  block = {static_cast<const uint8_t*>(tables), size};
  return block.empty() ? QXHR_ERR_PARAM : 0;
}

// Goes on after a failure, so that each instance is ended. The emptied list leaves a later call,
// such as the destructor's, nothing to do.
Result TableBlock::EndInstances() {
  FirstFailure failure;
  for (void*& instance : instances_)
    if (instance) failure.Add(module_->Terminate(instance));
  instances_.clear();
  return failure.result();
}

}  // namespace qxhr
