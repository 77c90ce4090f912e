// An opened ICC profile: its bytes, header and directory, and what the engine asks of it. Opening checks that
// it is a profile the engine can use at all; tags are checked when they are read.
#pragma once

#include <array>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <vector>

#include "common/byte_reader.h"
#include "halftone/icc/colour_spaces.h"
#include "halftone/icc/tags.h"

namespace qxhr::icc {

enum class DeviceClass : uint32_t {
  kInput = Signature("scnr"),
  kDisplay = Signature("mntr"),
  kPrinter = Signature("prtr"),
  kLink = Signature("link"),
  kSpace = Signature("spac"),
  kAbstract = Signature("abst"),
  kNamedColours = Signature("nmcl"),  // is never opened
};

struct ProfileHeader {
  uint32_t size, preferred_cmm;
  uint16_t version;  // 0x0210 is 2.1.0
  DeviceClass device_class;
  uint32_t data_space, pcs;
  std::array<uint16_t, 6> date;  // year to second
  uint32_t signature, platform, flags, manufacturer, model;
  uint64_t attributes;
  uint32_t intent;
  std::array<int32_t, 3> illuminant;  // 16.16
  uint32_t creator;
  std::array<uint8_t, 16> id;
};

// Which kind of tags leads from device to connection space, or back.
enum class TagFamily { kNone, kLut, kMatrix, kGrey };

struct TagEntry {
  uint32_t signature, offset, size;
};

}  // namespace qxhr::icc

// Owns its bytes.
struct CMM_PROFILE {
  explicit CMM_PROFILE(std::vector<uint8_t> bytes);  // throws the code of CMM_OpenProfile

  const qxhr::icc::ProfileHeader& header() const { return header_; }
  int version() const { return header_.version >> 8 & 0xF; }  // the major one
  qxhr::icc::DeviceClass device_class() const { return header_.device_class; }
  qxhr::icc::Space data_space() const { return qxhr::icc::SpaceOfSignature(header_.data_space); }
  qxhr::icc::Space pcs() const { return qxhr::icc::SpaceOfSignature(header_.pcs); }

  const std::vector<qxhr::icc::TagEntry>& tags() const { return tags_; }
  bool Has(uint32_t signature) const;
  // The first tag of that name; nothing when it is missing, damaged or of a type that isn't listed.
  std::optional<qxhr::icc::Tag> Find(uint32_t signature, std::initializer_list<uint32_t> types) const;
  // The same, or BadResource.
  qxhr::icc::Tag Read(uint32_t signature, std::initializer_list<uint32_t> types) const;

 private:
  std::vector<uint8_t> bytes_;
  qxhr::icc::ProfileHeader header_;
  std::vector<qxhr::icc::TagEntry> tags_;
};

namespace qxhr::icc {

// The types that "A2B0" and its kind may have.
constexpr std::initializer_list<uint32_t> kLutTypes = {Signature("mft1"), Signature("mft2"),
                                                       Signature("mAB "), Signature("mBA ")};
// "A2B0", "A2B1", "A2B2" for an intent, or "B2A0" and so on; absolute uses the relative one's.
uint32_t LutSignature(int32_t intent, bool to_pcs);

}  // namespace qxhr::icc
