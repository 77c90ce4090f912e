/*
 * Builds and opens tagged containers: a 28-byte header, then nested chunks of 16-byte entries.
 * OpenFile passes the file's bytes to OpenMemory, which puts a node over the image itself or, for
 * editing, loads them into a tree. Saving starts from that tree, so it needs Create or an
 * edit-mode open first. tree_ only points into what root_ owns, so the two change together.
 */
#include "common/tdff.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>

#include "common/byte_reader.h"
#include "common/file_io.h"

namespace qxhr {
namespace {

constexpr char kMagic[] = {'T', 'D', 'F', 'F'};
constexpr uint32_t kHeaderSize = 28;
constexpr size_t kEntrySize = 16;

std::endian OrderOf(uint16_t byte_order) {
  return byte_order == kTdffBigEndian ? std::endian::big : std::endian::little;
}

// Writes a container front to back: values and chunks that do not fit their entry go to the end, which is
// where they belong.
class Writer {
 public:
  Writer(std::vector<uint8_t>& out, std::endian order) : out_(out), order_(order) {}

  template <class T>
  void Number(size_t at, T number) {
    // Swapping bytes is its own inverse, so FromOrder serves for writing too. Values are stored
    // without padding, so `at` may be unaligned and needs memcpy.
    number = FromOrder(number, order_);
    std::memcpy(out_.data() + at, &number, sizeof(number));
  }

  void Chunk(const std::vector<TdffValue>& items) {
    const size_t start = out_.size();
    // Room for all entries comes first, so that long values land behind them: with two items the
    // first one starts 36 bytes into the chunk.
    out_.resize(start + 4 + items.size() * kEntrySize);
    Number(start, static_cast<uint32_t>(items.size()));
    size_t entry = start + 4;
    for (const TdffValue& item : items) {
      Item(item, start, entry);
      entry += kEntrySize;
    }
  }

 private:
  void Item(const TdffValue& item, size_t chunk, size_t entry) {
    if (item.tag == -1) throw TdffException(TDFF_ERR_PARAM);
    Number(entry, static_cast<uint32_t>(item.tag));
    Number(entry + 4, item.type);
    // Taken before anything is appended. Offsets count from the chunk that holds the entry, not
    // from the start of the image.
    const size_t end = out_.size();
    if (item.type == kTdffChunk) {
      Chunk(item.items);
      Number(entry + 8, static_cast<uint32_t>(out_.size() - end));
      Number(entry + 12, static_cast<uint32_t>(end - chunk));
      return;
    }
    std::vector<uint8_t> bytes = item.data;
    TdffConvert(item.type, bytes, order_);
    Number(entry + 8, item.count());
    // A short value sits in the entry itself, where the offset would be; unused bytes stay zero
    // from the resize.
    if (bytes.size() <= 4) {
      std::ranges::copy(bytes, out_.begin() + static_cast<ptrdiff_t>(entry + 12));
    } else {
      out_.insert(out_.end(), bytes.begin(), bytes.end());
      Number(entry + 12, static_cast<uint32_t>(end - chunk));
    }
  }

  std::vector<uint8_t>& out_;
  std::endian order_;
};

std::vector<uint8_t> Write(const TdffValue& root, uint16_t byte_order, uint16_t version) {
  const uint64_t size = kHeaderSize + root.stored_size();
  // Sizes and offsets are 32-bit fields, so this comes before the casts in Writer, which would cut
  // larger ones.
  if (size > std::numeric_limits<uint32_t>::max()) throw TdffException(TDFF_ERR_PARAM);
  std::vector<uint8_t> image;
  image.reserve(static_cast<size_t>(size));
  image.assign(kMagic, std::end(kMagic));
  image.resize(kHeaderSize);
  // Goes in as native bytes, because OpenMemory must read it before it knows the order.
  std::memcpy(&image[4], &byte_order, sizeof(byte_order));
  Writer writer(image, OrderOf(byte_order));
  writer.Number(6, version);
  writer.Number(8, kHeaderSize);
  writer.Chunk(root.items);
  return image;
}

}  // namespace

// Unlike SaveMemory, lets a TdffException through to the caller.
std::vector<uint8_t> TdffImage(const std::vector<TdffValue>& items, uint16_t byte_order) {
  return Write(TdffChunkOf(0, items), byte_order, kTdffFirstVersion);
}

uint32_t TdffFile::OpenFile(const std::string& path, TdffMode mode) {
  Reset();
  std::vector<uint8_t> image;
  const uint32_t error = TdffCatch([&] {
    const ReadOutcome read = ReadWholeFile(path, image);
    if (read == ReadOutcome::kNotWhole) throw TdffException(TDFF_ERR_FILE_READ);
    if (read != ReadOutcome::kWhole) throw TdffException(TDFF_ERR_FILE_OPEN);
  });
  if (error) return error;
  const uint32_t result = OpenMemory(std::move(image), mode);
  return result == TDFF_ERR_MEMORY_ACCESS ? uint32_t{TDFF_ERR_FILE_READ} : result;
}

uint32_t TdffFile::OpenMemory(std::vector<uint8_t> image, TdffMode mode) {
  Reset();
  return TdffCatch([&] {
    const ByteReader raw(image);
    if (std::memcmp(raw.Bytes(0, sizeof(kMagic)).data(), kMagic, sizeof(kMagic)) != 0)
      throw TdffException(TDFF_ERR_FILE_READ);
    const ByteReader header(image, OrderOf(raw.U16(4)));
    const uint16_t version = header.U16(6);
    const uint32_t body = header.U32(8);
    if (body > image.size()) throw TdffException(TDFF_ERR_UNKNOWN);

    std::unique_ptr<TdffNode> root = std::make_unique<TdffDirectNode>(std::move(image), header.order(), body);
    if (mode == TdffMode::kEdit) {
      auto tree = std::make_unique<TdffChunkNode>();
      if (const uint32_t error = tree->Load(*root)) throw TdffException(static_cast<TdffError>(error));
      // The raw pointer is taken before the move empties `tree`. Members change only once loading
      // has worked, so a failed open leaves the empty state of Reset.
      tree_ = tree.get();
      root = std::move(tree);
    }
    root_ = std::move(root);
    version_ = version;
  });
}

void TdffFile::Create() {
  Reset();
  auto tree = std::make_unique<TdffChunkNode>();
  tree_ = tree.get();
  root_ = std::move(tree);
}

void TdffFile::Reset() {
  tree_ = nullptr;
  root_ = std::make_unique<TdffNode>();
  version_ = kTdffFirstVersion;
}

uint32_t TdffFile::SaveFile(const std::string& path, uint16_t byte_order) {
  std::vector<uint8_t> image;
  // The image is complete before the file is opened, so a tree that can't be written leaves an
  // existing file alone.
  if (const uint32_t error = SaveMemory(image, byte_order)) return error;
  return TdffCatch([&] {
    FileIO file(path, kFileWrite);
    if (!file.Open()) throw TdffException(TDFF_ERR_FILE_OPEN);
    // The flush brings out write errors that buffering would hide until the file closes.
    if (file.Write(image.data(), image.size()) != image.size() || std::fflush(file.stream()) != 0)
      throw TdffException(TDFF_ERR_FILE_WRITE);
  });
}

uint32_t TdffFile::SaveMemory(std::vector<uint8_t>& image, uint16_t byte_order) {
  if (!tree_) return TDFF_ERR_NOTSUPPORT;
  return TdffCatch([&] { image = Write(tree_->root(), byte_order, version_); });
}

}  // namespace qxhr
