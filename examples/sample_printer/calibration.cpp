// A paper's profile and a calibration for it, as a host hands them in.
#include <algorithm>
#include <string_view>

#include "common/byte_writer.h"
#include "examples/sample_printer/sample_printer.h"
#include "halftone/icc/device_link_maker.h"

namespace qxhr {
namespace {

constexpr std::string_view kPaper("Sample paper\0", 13);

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
  ByteWriter file;
  file.Text("QECC").U32(kLinkOffset - 8);
  file.Zeros(284 - file.size()).U32(kLinkOffset + link.size());
  file.Zeros(292 - file.size()).Bytes(std::span(paper).first(kIccHeader)).Text(kPaper);
  return file.Zeros(kLinkOffset - file.size()).Bytes(link).Take();
}

}  // namespace qxhr
