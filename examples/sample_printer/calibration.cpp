// A paper's profile and a calibration for it, as a host hands them in.
#include <algorithm>
#include <array>
#include <string_view>

#include "examples/sample_printer/sample_printer.h"
#include "halftone/icc/device_link_maker.h"

namespace qxhr {
namespace {

constexpr std::string_view kPaper("Sample paper\0", 13);

void Put(std::vector<uint8_t>& file, size_t at, std::span<const uint8_t> bytes) {
  std::ranges::copy(bytes, file.begin() + static_cast<ptrdiff_t>(at));
}
void Put(std::vector<uint8_t>& file, size_t at, uint32_t value) {
  for (size_t i = 0; i < 4; ++i) file[at + i] = static_cast<uint8_t>(value >> 8 * i);
}

}  // namespace

std::vector<uint8_t> SamplePaperProfile() {
  icc::BigEndianBytes name;
  name.Text("desc").U32(0).U32(kPaper.size()).Append({kPaper.begin(), kPaper.end()});
  return icc::MakeProfile({.device_class = "prtr", .pcs = "Lab ", .tags = {{icc::Signature("desc"), name}}});
}

// A heading that names the paper, and a device link that takes blue away: up to half of it from pure and dark
// colours, less from pale ones, none from white.
std::vector<uint8_t> SampleCalibration() {
  constexpr size_t kLinkOffset = 768, kIccHeader = 128;
  constexpr uint32_t kFull = 0xFFFF;
  const std::vector<uint8_t> link = icc::MakeDeviceLink(
      {.grid = 8, .node = [](icc::DeviceLink::Colour colour) {
         const uint32_t blue = colour[2], least = std::min({colour[0], colour[1], colour[2]});
         colour[2] = static_cast<uint16_t>(blue - blue * (kFull - least) / kFull / 2);
         return colour;
       }});
  const std::vector<uint8_t> paper = SamplePaperProfile();
  std::vector<uint8_t> file(kLinkOffset + link.size());
  Put(file, 0, std::array<uint8_t, 4>{'Q', 'E', 'C', 'C'});
  Put(file, 4, kLinkOffset - 8);
  Put(file, 284, static_cast<uint32_t>(file.size()));
  Put(file, 292, std::span(paper).first(kIccHeader));
  Put(file, 420, std::span(reinterpret_cast<const uint8_t*>(kPaper.data()), kPaper.size()));
  Put(file, kLinkOffset, link);
  return file;
}

}  // namespace qxhr
