// Containers: the tagged files in which print modes, halftone and nozzle-mapping resources are kept.
//
//   TdffFile file;
//   TdffValue value;
//   if (uint32_t error = file.OpenFile(path)) return ...;           // TdffError codes, 0 is success
//   if (uint32_t error = file.root().GetValue({0x40000015, id}, value)) return ...;
//   use(value.data);                                                // or value.Ints(), value.Text()
//
// Editing and saving are contract, although pages only read: nothing goes for want of a caller.
//
// Writing: TdffImage({TdffTextOf(0x40000001, "JAR"), TdffChunkOf(0x40000015, {TdffBytesOf(id, bytes)})}).
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "common/tdff_node.h"
#include "common/tdff_value.h"

namespace qxhr {

// The byte-order word of a container: this value says big-endian, every other one little-endian.
constexpr uint16_t kTdffBigEndian = 0x1111;
constexpr uint16_t kTdffLittleEndian = 0;
constexpr uint16_t kTdffFirstVersion = 0x0100;  // 1.0; nobody checks it

enum class TdffMode { kRead, kEdit };

// A complete container with these items in its root chunk. Throws TdffException for items that no container
// can hold (see TdffType).
std::vector<uint8_t> TdffImage(const std::vector<TdffValue>& items, uint16_t byte_order = kTdffLittleEndian);

// One container, read from a file or from memory. It keeps its own copy, so the file may change or vanish.
// Every call that opens closes what was open before.
class TdffFile {
 public:
  TdffFile() = default;
  TdffFile(const TdffFile&) = delete;
  TdffFile& operator=(const TdffFile&) = delete;

  // kRead reads items on demand; kEdit loads the whole tree, so that it can be changed and saved.
  uint32_t OpenFile(const std::string& path, TdffMode mode = TdffMode::kRead);
  uint32_t OpenMemory(std::vector<uint8_t> image, TdffMode mode = TdffMode::kRead);
  // An empty container in mode kEdit.
  void Create();
  void Reset();

  // Only in mode kEdit, else TDFF_ERR_NOTSUPPORT.
  uint32_t SaveFile(const std::string& path, uint16_t byte_order = kTdffLittleEndian);
  uint32_t SaveMemory(std::vector<uint8_t>& image, uint16_t byte_order = kTdffLittleEndian);

  // Answers TDFF_ERR_NOTSUPPORT to everything while nothing is open.
  const TdffNode& root() const { return *root_; }
  TdffNode& root() { return *root_; }

 private:
  std::unique_ptr<TdffNode> root_ = std::make_unique<TdffNode>();
  const TdffChunkNode* tree_ = nullptr;   // the root in mode kEdit
  uint16_t version_ = kTdffFirstVersion;  // written back as it was read
};

}  // namespace qxhr
