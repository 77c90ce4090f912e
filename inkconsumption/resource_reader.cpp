/*
 * Turns the bytes of a resource file into a ParamDict, or throws. LoadResource fetches the bytes
 * and hands them to ReadResource, which takes the byte order from the file, has ReadEntries decode
 * the entries and verify the digest, and lets CheckVersion compare the module's version. The
 * dictionary is filled only after all of that, in file order, so a later entry replaces an earlier
 * one with the same identifier.
 */
#include "inkconsumption/resource_reader.h"

#include <algorithm>
#include <filesystem>

#include "common/byte_reader.h"
#include "common/file_io.h"
#include "common/platform.h"
#include "inkconsumption/except.h"
#include "inkconsumption/md5.h"
#include "qxhr/vl.h"

namespace velora {
namespace {

using qxhr::ByteReader;

struct Entry {
  uint32_t id;
  ParamDict::Value value;
};

template <class T>
ParamDict::Value ReadList(const ByteReader& bytes) {
  std::vector<T> list(bytes.size() / sizeof(T));
  for (size_t i = 0; i < list.size(); ++i) list[i] = bytes.Get<T>(i * sizeof(T));
  return list;
}

struct EntryType {
  uint32_t element_size;
  ParamDict::Value (*read)(const ByteReader&);
};
// Indexed by the type byte of an entry; 0 and 1 both mean int32.
constexpr EntryType kEntryTypes[] = {{4, ReadList<int32_t>}, {4, ReadList<int32_t>}, {1, ReadList<uint8_t>},
                                     {1, ReadList<char>},    {4, ReadList<float>},   {8, ReadList<double>}};

// The file's blocks lie where the offsets say; only the digest has its place, after the last entry. In the
// header: the file's length at 20, the index's offset at 28. In the index: those of the pairs at 4, of the
// entries at 8. Of an entry: identifier, type, number of elements, two bytes without use, the elements.
std::vector<Entry> ReadEntries(const ByteReader& file) {
  const ByteReader index = file.Slice(file.U32(28), 16);
  // 64 bits, so that adding 8 to a large offset can't wrap.
  const uint64_t pairs = index.U32(4);
  const uint32_t count = file.U32(pairs);
  file.Bytes(pairs + 8, uint64_t{count} * 8);  // the pairs themselves have no use

  std::vector<Entry> entries;
  uint64_t at = index.U32(8);
  for (uint32_t i = 0; i < count; ++i) {
    const ByteReader head = file.Slice(at, 8);
    if (head.U8(4) >= std::size(kEntryTypes)) throw InvalidResource("resource conteins uknown data type.");
    const EntryType& type = kEntryTypes[head.U8(4)];
    const uint32_t size = head.U8(5) * type.element_size;
    entries.push_back({head.U32(0), type.read(file.Slice(at + 8, size))});
    at += 8 + size;
  }

  const uint32_t length = file.U32(20);
  // The digest leaves out its own 16 bytes: a length of 100 hashes 84. A length up to 16 hashes
  // nothing, as the unsigned subtraction would wrap.
  const auto checked = file.Bytes(0, length).first(length > 16 ? length - 16 : 0);
  // Only the walk over the entries tells where the digest lies, so it is checked last.
  if (!std::ranges::equal(Md5(checked), file.Bytes(at, 16))) throw qxhr::BadResource();
  return entries;
}

// A resource without a lowest version, or with an empty one, passes.
void CheckVersion(const std::vector<Entry>& entries) {
  const auto found = std::ranges::find(entries, uint32_t{VLIDS32_VL_LOWEST_VERSION}, &Entry::id);
  if (found == entries.end() || std::visit([](const auto& list) { return list.empty(); }, found->value))
    return;
  const int32_t lowest = std::get<Ints>(found->value)[0];
  if (lowest > kModuleVersion)
    throw InvalidResource("Resource lowest versionn is {0}, but SDK vesion is {1}.", lowest, kModuleVersion);
}

}  // namespace

ParamDict LoadResource(const std::string& path) {
  if (!std::filesystem::is_regular_file(qxhr::NativePath(path)))
    throw InvalidArgument("Not exists resource file({0}).", path);
  std::vector<uint8_t> bytes;
  // Other outcomes go on to ReadResource, whose checks judge the bytes.
  if (qxhr::ReadWholeFile(path, bytes) == qxhr::ReadOutcome::kNotOpened)
    throw InvalidResource("Cannot read resource file({0}).", path);
  return ReadResource(bytes);
}

ParamDict ReadResource(std::span<const uint8_t> file) {
  // 18 is the signature's 16 bytes and the two of the byte order, which are read before a
  // ByteReader exists.
  if (file.size() < 18 || !std::ranges::equal(file.first<16>(), kResourceSignature))
    throw InvalidResource("File signature mismatch.");
  const bool big_endian = file[16] == 'M' && file[17] == 'M';
  const ByteReader reader(file, big_endian ? std::endian::big : std::endian::little);

  std::vector<Entry> entries;
  try {
    entries = ReadEntries(reader);
  } catch (const qxhr::BadResource&) {
    throw InvalidResource("Resource checksum is mismuch.");
  }
  CheckVersion(entries);

  ParamDict dictionary;
  for (Entry& entry : entries) dictionary.Set(entry.id, std::move(entry.value));
  return dictionary;
}

}  // namespace velora
