// A host as old 32-bit compilers build it: its stack is aligned to 4 bytes alone. Prints from a stack that
// begins so many times 4 bytes further down as its argument says, and must get the bytes of any other host.
#include <alloca.h>

#include <cstdio>
#include <cstdlib>

#include "tests/sample_host.h"

namespace qxhr {
namespace {

struct OldHost {
  QxhrInstance* instance = nullptr;
  std::vector<uint8_t> commands;
};

// Collects the bytes and also calls back into the engine from within its own output call, so that
// this path too runs on the shifted stack. It returns 1 if the value could be read, else 0.
int32_t TakeCommands(void* user, const uint8_t* data, uint32_t length) {
  auto& host = *static_cast<OldHost*>(user);
  host.commands.insert(host.commands.end(), data, data + length);
  int32_t mode = 0, count = 1;
  return QXHR_GetValue(host.instance, SampleHost::kPrintMode, &mode, &count) == 0;
}

// The alloca moves the stack down before any engine call is made, and the volatile write keeps the
// compiler from dropping it. The 4 extra bytes leave something to write to when further_down is 0.
// Results are joined with |, so a failed call doesn't stop the later ones and still shows in the
// end.
uint32_t Print(OldHost& host, const char* settings, Image& picture, size_t further_down) {
  *static_cast<volatile char*>(alloca(further_down + 4)) = 0;
  uint32_t failed =
      QXHR_CreateInstance(&host.instance, settings, reinterpret_cast<void*>(TakeCommands), &host);
  int32_t mode = SampleMode().number(), channel = QXHR_CH_RGB, inks = QXHR_INKS_ALL;
  failed |= QXHR_SetValue(host.instance, SampleHost::kPrintMode, &mode, 1);
  failed |= QXHR_StartJob(host.instance);
  BASE_INFO base{};
  base.paper_size_id = 1;
  IMAGE_INFO image{picture.dpi,       picture.dpi, picture.width, picture.height,
                   picture.data_type, 1,           &channel,      picture.pixel_bytes};
  CONV_INFO conversion{0, 1, &inks, kSampleFromRgb, 0, nullptr};
  failed |= QXHR_StartPage(host.instance, &base, 1, &image, 1, &conversion);
  AREA_INFO area{{0, 0, picture.width, picture.height}, {-1, -1, -1, -1}};
  // The whole picture goes out as one band; a line of it is 300 * 3 = 900 bytes.
  BANDBMP_INFO bitmap{picture.Line(0), picture.width * picture.pixel_bytes, 0};
  failed |= QXHR_BandOut(host.instance, 1, &area, 1, &bitmap);
  failed |= QXHR_EndPage(host.instance, 1);
  failed |= QXHR_EndJob(host.instance);
  return failed | QXHR_DeleteInstance(host.instance);
}

}  // namespace
}  // namespace qxhr

int main(int, char** arguments) {
  using namespace qxhr;
  const std::string settings = SampleFolder() + "printer.ini";
  Image picture(300, 200, 3, [](int x, int y, int i) { return x * (i + 1) / 3 + y / 4; });
  OldHost host;
  // The argument has to be there. It counts steps of 4 bytes: 3 moves the stack by 12 bytes more
  // than 0 does.
  const uint32_t failed = Print(host, settings.c_str(), picture, std::strtoul(arguments[1], nullptr, 10) * 4);
  SampleHost other;
  other.Print(picture);
  const bool same = host.commands == other.commands;
  std::printf("result %x, %s bytes\n", failed, same ? "the same" : "other");
  // The exit code is 0 only if no call failed and the bytes are equal.
  return failed == 0 && same ? 0 : 1;
}
