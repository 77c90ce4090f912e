/*
 * Opens an ICC profile held in memory and hands out its tags. The CMM_PROFILE constructor reads
 * the header, then the directory, then checks that the engine can use the profile's class and
 * spaces; the first failure decides the error code. Tag contents are left alone until Find or Read
 * parses them from the stored bytes, so a damaged tag doesn't keep the rest of the profile from
 * opening.
 */
#include "halftone/icc/profile.h"

#include <algorithm>

#include "halftone/icc/error.h"

namespace qxhr::icc {
namespace {

constexpr uint64_t kHeaderSize = 128;

ProfileHeader ReadHeader(const ByteReader& r) {
  // The size is checked first, so that a shorter file is refused before byte 36 is read.
  if (!r.Holds(0, kHeaderSize) || r.U32(36) != Signature("acsp")) throw CmmError(CMM_ERR_PROFILE);
  ProfileHeader h{};
  h.size = r.U32(0);
  h.preferred_cmm = r.U32(4);
  h.version = r.U16(8);
  h.device_class = static_cast<DeviceClass>(r.U32(12));
  h.data_space = r.U32(16);
  h.pcs = r.U32(20);
  for (int i = 0; i < 6; ++i) h.date[i] = r.U16(24 + 2 * i);
  h.signature = r.U32(36);
  h.platform = r.U32(40);
  h.flags = r.U32(44);
  h.manufacturer = r.U32(48);
  h.model = r.U32(52);
  h.attributes = r.Get<uint64_t>(56);
  h.intent = r.U32(64);
  for (int i = 0; i < 3; ++i) h.illuminant[i] = r.I32(68 + 4 * i);
  h.creator = r.U32(80);
  std::ranges::copy(r.Bytes(84, h.id.size()), h.id.begin());
  return h;
}

std::vector<TagEntry> ReadDirectory(const ByteReader& r) {
  // The count itself must lie in the file before it can be used to check the 12-byte entries
  // behind it. Where the entries point is not checked here.
  if (!r.Holds(kHeaderSize, 4) || !r.Holds(kHeaderSize + 4, r.U32(kHeaderSize), 12))
    throw CmmError(CMM_ERR_FILE);
  std::vector<TagEntry> tags;
  for (ByteReader entry : r.Records(kHeaderSize + 4, r.U32(kHeaderSize), 12)) {
    tags.push_back({entry.U32(0), entry.U32(4), entry.U32(8)});
  }
  return tags;
}

// What the engine can transform: spaces of three colours and more count only by their general names.
void CheckUse(const ProfileHeader& header) {
  switch (header.device_class) {
    case DeviceClass::kInput:
    case DeviceClass::kDisplay:
    case DeviceClass::kPrinter:
    case DeviceClass::kLink:
    case DeviceClass::kSpace:
    case DeviceClass::kAbstract:
      break;
    case DeviceClass::kNamedColours:
      // A known class that the engine can't use gets another code than an unknown one.
      throw CmmError(CMM_ERR_CLASS);
    default:
      throw CmmError(CMM_ERR_PROFILE);
  }
  constexpr Space kNineColours = static_cast<Space>(13);
  const auto usable = [](uint32_t signature, Space most_colours) {
    const Space space = SpaceOfSignature(signature);
    if (space == kGrey || space == kRgb || space == kLab || space == kCmyk) return true;
    // Compares the last three letters only, since the first one is the number of colours. "FCLR"
    // passes as a device space of fifteen, while "ACLR", with ten, is too many for a connection
    // space.
    const bool general = (signature & 0xFFFFFF) == (Signature("3CLR") & 0xFFFFFF);
    return general && space >= kThreeColours && space <= most_colours;
  };
  if (!usable(header.data_space, kFifteenColours) ||
      !(header.pcs == Signature("XYZ ") || usable(header.pcs, kNineColours))) {
    throw CmmError(CMM_ERR_CLASS);
  }
}

}  // namespace

uint32_t LutSignature(int32_t intent, bool to_pcs) {
  const uint32_t first = to_pcs ? Signature("A2B0") : Signature("B2A0");
  // The last letter sits in the lowest byte, so adding 1 turns "A2B0" into "A2B1". Any intent but
  // perceptual and saturation gets 1.
  return first + (intent == CMM_INTENT_PERCEPTUAL ? 0 : intent == CMM_INTENT_SATURATION ? 2 : 1);
}

}  // namespace qxhr::icc

using namespace qxhr::icc;

CMM_PROFILE::CMM_PROFILE(std::vector<uint8_t> bytes) : bytes_(std::move(bytes)) {
  const qxhr::ByteReader r(bytes_, std::endian::big);
  header_ = ReadHeader(r);
  tags_ = ReadDirectory(r);
  CheckUse(header_);
}

bool CMM_PROFILE::Has(uint32_t signature) const {
  return std::ranges::find(tags_, signature, &TagEntry::signature) != tags_.end();
}

std::optional<Tag> CMM_PROFILE::Find(uint32_t signature, std::initializer_list<uint32_t> types) const {
  const auto entry = std::ranges::find(tags_, signature, &TagEntry::signature);
  if (entry == tags_.end()) return std::nullopt;
  try {
    const qxhr::ByteReader all(bytes_, std::endian::big);
    // Slice and ReadTag report bad offsets and contents as BadResource, which becomes an empty
    // result; other exceptions pass through.
    return ReadTag(all.Slice(entry->offset, entry->size), types, header_.data_space);
  } catch (const qxhr::BadResource&) {
    return std::nullopt;
  }
}

Tag CMM_PROFILE::Read(uint32_t signature, std::initializer_list<uint32_t> types) const {
  if (auto tag = Find(signature, types)) return std::move(*tag);
  throw qxhr::BadResource("tag missing or unreadable");
}
