// Any bytes as a profile, then a good device link, damaged as the bytes say: every tag is read, and one pixel
// translated through a table and through all stages, then from the profile to itself.
#include <cstddef>
#include <cstdint>
#include <cstring>

#include "halftone/icc/cmm.h"
#include "halftone/icc/colour_spaces.h"
#include "halftone/icc/device_link_maker.h"
#include "halftone/icc/profile.h"

namespace qxhr::icc {
namespace {

// The format code of a space's bytes; 0 where there is none.
int32_t BytesOf(Space space) {
  for (int32_t code = 0; DescribeFormat(code); ++code) {
    if (DescribeFormat(code)->variant == kBytes && FormatFits(code, space)) return code;
  }
  return 0;
}

void TranslatePixel(const CMM_PROFILE_REF& profile, int32_t times, int32_t quality) {
  CMM_PROFILE_REF refs[] = {profile, profile};
  CMM_TRANSFORM_OPTIONS options{};
  options.flags = CMM_OPTION_BLACK_POINT;
  CMM_TRANSFORM* transform = nullptr;
  if (CMM_CreateTransform(refs, times, quality, &options, &transform) != 0) return;
  const uint8_t in[kMaxChannels] = {0, 90, 180, 255};
  uint8_t out[kMaxChannels];
  const Space device = profile.profile->data_space(), pcs = profile.profile->pcs();
  const CMM_BUFFER_FORMAT format{
      1, 1, kMaxChannels, kMaxChannels, BytesOf(device), 15, BytesOf(times == 1 ? pcs : device), 15};
  CMM_PIXEL_TRANSFORM* pixels = nullptr;
  if (CMM_CreatePixelTransform(transform, &format, 0, &pixels) == 0) CMM_TranslateBuffers(pixels, 1, in, out);
  CMM_DeletePixelTransform(pixels);
  CMM_DeleteTransform(transform);
}

void UseProfile(const std::vector<uint8_t>& bytes) {
  const CMM_PROFILE_SOURCE source{CMM_SOURCE_MEMORY, bytes.data(), static_cast<int32_t>(bytes.size())};
  CMM_PROFILE_REF ref{nullptr, CMM_INTENT_RELATIVE};
  if (CMM_OpenProfile(&source, &ref) != 0) return;
  for (const TagEntry& tag : ref.profile->tags()) ref.profile->Find(tag.signature, {});
  for (int32_t quality : {1, 3}) TranslatePixel(ref, 1, quality);
  TranslatePixel(ref, 2, 1);
  CMM_CloseProfile(ref.profile);
}

}  // namespace
}  // namespace qxhr::icc

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  using namespace qxhr::icc;
  UseProfile({data, data + size});

  struct {
    uint16_t offset;
    uint8_t bytes[4];
  } damage;
  std::vector<uint8_t> link = MakeDeviceLink({});
  for (; size >= sizeof(damage); data += sizeof(damage), size -= sizeof(damage)) {
    std::memcpy(&damage, data, sizeof(damage));
    std::memcpy(&link[damage.offset % (link.size() - 4)], damage.bytes, sizeof(damage.bytes));
  }
  UseProfile(link);
  return 0;
}
