/*
 * Keeps a colour-table container as a header and a list of tagged records, and turns it from and
 * into bytes. The bytes are the header, a count, one entry of signature and offset for each tag,
 * and the bodies, each filled up to whole words. CProfileRecord reads and writes the bodies, but
 * their layout can depend on the version in the header, so the header has to be in place before a
 * record is made.
 */
#include "halftone/colourtable/container.h"

#include <algorithm>

#include "common/file_io.h"

namespace qxhr {
namespace {

constexpr size_t kHeaderSize = 20;
constexpr std::array<uint8_t, kHeaderSize> kNewHeader = {'Q', 'X', 0, 0, 0,   0,   0,   0,   0,   0,
                                                         0,   0,   0, 0, '3', '5', '5', '1', '0', '0'};
constexpr size_t kDirectory = kHeaderSize + 4;
constexpr size_t kEntrySize = 8;

// Rounds up to a multiple of four: 5 becomes 8, and 8 stays 8.
constexpr size_t Padded(size_t size) { return (size + 3) / 4 * 4; }

}  // namespace

void CColorTableProfile::Clear() {
  header_ = kNewHeader;
  tags_.clear();
}

// Four digits without a terminator.
int CColorTableProfile::Version() const {
  // Reading stops at the first byte that is no digit. The header of a new container gives 5100.
  int version = 0;
  for (size_t i = 16; i < kHeaderSize && header_[i] >= '0' && header_[i] <= '9'; ++i) {
    version = version * 10 + (header_[i] - '0');
  }
  return version;
}

bool CColorTableProfile::LoadMemory(std::span<const uint8_t> bytes) {
  if (bytes.size() < 16 || bytes[0] != 'Q' || bytes[1] != 'X' || bytes[15] != '5') return false;
  Clear();
  try {
    const ByteReader reader(bytes);
    const auto header = reader.Bytes(0, kHeaderSize);
    // Comes before the loop, because Version() reads this header for each record.
    std::copy(header.begin(), header.end(), header_.begin());
    const uint32_t count = reader.U32(kHeaderSize);
    if (count > kMaxTags) throw BadResource("too many tags");
    for (const ByteReader entry : reader.Records(kDirectory, count, kEntrySize)) {
      // Offsets count from the start of the container, not from the end of the directory.
      const ByteReader body = reader.From(entry.U32(4));
      tags_.push_back({entry.U32(0), CProfileRecord(body.U32(0), Version())});
      tags_.back().record.Parse(body);
    }
    return true;
  } catch (const BadResource&) {
    Clear();
    return false;
  }
}

bool CColorTableProfile::LoadFile(const std::string& path) {
  std::vector<uint8_t> bytes;
  return ReadWholeFile(path, bytes) == ReadOutcome::kWhole && LoadMemory(bytes);
}

bool CColorTableProfile::SaveFile(const std::string& path) const {
  const std::vector<uint8_t> bytes = Serialize();
  FileIO file(path, kFileWrite);
  return file.Open() && file.Write(bytes.data(), bytes.size()) == bytes.size() && file.Close();
}

size_t CColorTableProfile::ComputeLayout() const {
  size_t size = kDirectory + tags_.size() * kEntrySize;
  for (const Tag& tag : tags_) size += Padded(tag.record.GetSize());
  return size;
}

std::vector<uint8_t> CColorTableProfile::Serialize() const {
  ByteWriter out;
  out.Reserve(ComputeLayout());
  out.Bytes(header_).U32(tags_.size());
  // Must advance just as the loop below writes. With two tags the bodies begin at 24 + 16 = 40; if
  // the first has 10 bytes, the second lies at 52.
  size_t body = kDirectory + tags_.size() * kEntrySize;
  for (const Tag& tag : tags_) {
    out.U32(tag.signature).U32(body);
    body += Padded(tag.record.GetSize());
  }
  for (const Tag& tag : tags_) {
    tag.record.Write(out);
    out.Zeros(Padded(out.size()) - out.size());  // the heading ends on a whole word, too
  }
  return out.Take();
}

// Searches from the back, so of several tags with one name the last is found; -1 when there is
// none.
int CColorTableProfile::FindEntry(uint32_t tag) const {
  int index = static_cast<int>(tags_.size()) - 1;
  while (index >= 0 && tags_[index].signature != tag) --index;
  return index;
}

// Replacing gives an empty record of the new type at the old address, and works in a full
// container too.
CProfileRecord* CColorTableProfile::AddTag(uint32_t tag, uint32_t type) {
  CProfileRecord record(type, Version());
  if (CProfileRecord* old = FindTag(tag)) {
    *old = std::move(record);
    return old;
  }
  if (tags_.size() == kMaxTags) return nullptr;
  tags_.push_back({tag, std::move(record)});
  return &tags_.back().record;
}

CProfileRecord* CColorTableProfile::FindTag(uint32_t tag) {
  const int index = FindEntry(tag);
  return index < 0 ? nullptr : &tags_[index].record;
}

const CProfileRecord* CColorTableProfile::FindTag(uint32_t tag) const {
  const int index = FindEntry(tag);
  return index < 0 ? nullptr : &tags_[index].record;
}

int CColorTableProfile::RemoveTag(uint32_t tag) {
  const int index = FindEntry(tag);
  if (index < 0) return -1;
  tags_.erase(tags_.begin() + index);
  return static_cast<int>(tags_.size());
}

}  // namespace qxhr
