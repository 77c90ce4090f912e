/*
 * Runs the engine as an application would: the constructor writes a settings file and creates an
 * instance, and Print sends an image through job, page and band calls. The engine hands its output
 * to a static callback, which gets the host as its user pointer and appends to commands or rows.
 * Paper then turns the collected commands into a page, using the mode that Select stored. Must
 * turns result codes into exceptions, while StartPage and Band return theirs for tests to check.
 */
#include "tests/sample_host.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>

#include "tests/support/temp_folder.h"

namespace qxhr {
namespace {

struct SamplePrinterFolder : TempFolder {
  SamplePrinterFolder() { WriteSamplePrinter(path(), QXHR_LIB_DIR); }
};

}  // namespace

const std::string& SampleFolder() {
  static const SamplePrinterFolder folder;
  return folder.path();
}

// Constructed from here on: the instance is deleted when a later step throws.
SampleHost::SampleHost(const HostSetup& setup) : SampleHost(Unset()) {
  keep_ = setup.keep;
  auto settings = setup.settings;
  settings.insert(settings.end(), {{"HT_ThreadNum", std::to_string(setup.threads)},
                                   {"NM_SpoolBufferSize", std::to_string(setup.ring_megabytes)}});
  static std::atomic<int> hosts = 0;
  const std::string path = SampleFolder() + "host" + std::to_string(++hosts) + ".ini";
  WriteWholeFile(path, SampleSettings(QXHR_LIB_DIR, settings));
  // The callback travels as a void pointer, so the compiler can't check that its parameter list
  // fits the spool type.
  const bool takes_bands =
      setup.spool_type == QXHR_SPOOL_INK_AMOUNTS || setup.spool_type == QXHR_SPOOL_HALFTONE;
  void* take = takes_bands                             ? reinterpret_cast<void*>(TakeRows)
               : setup.spool_type == QXHR_SPOOL_STAGED ? reinterpret_cast<void*>(TakeStaged)
                                                       : reinterpret_cast<void*>(TakeCommands);
  // A failure is left in created instead of thrown; Select, which throws on errors, runs only
  // after success.
  created = QXHR_CreateInstance2(&instance, path.c_str(), setup.spool_type, take, this);
  if (created == 0) Select(setup.mode);
}

void SampleHost::Select(const SampleMode& mode) {
  mode_ = mode;
  Set(kPrintMode, mode.number());
}

std::vector<int32_t> SampleHost::Get(int32_t param) {
  int32_t count = 0;
  // Without a buffer this asks for the count alone. If it stays 0, the answer is an empty list and
  // no exception.
  QXHR_GetValue(instance, param, nullptr, &count);
  std::vector<int32_t> values(static_cast<size_t>(count));
  if (count > 0) Must(QXHR_GetValue(instance, param, values.data(), &count));
  return values;
}

uint32_t SampleHost::StartPage(const Image& image) {
  const int32_t kind = std::abs(image.data_type);
  int32_t channel = kind == QXHR_DATA_RGB    ? QXHR_CH_RGB
                    : kind == QXHR_DATA_CMYK ? QXHR_CH_CMYK
                                             : QXHR_INKS_ALL;
  int32_t inks = QXHR_INKS_ALL;
  BASE_INFO base{};
  base.paper_size_id = 1;
  IMAGE_INFO info{image.dpi,       image.dpi, image.width, image.height,
                  image.data_type, 1,         &channel,    image.pixel_bytes};
  CONV_INFO conversion{0, 1, &inks, kind == QXHR_DATA_CMYK ? kSampleFromCmyk : kSampleFromRgb, 0, nullptr};
  return QXHR_StartPage(instance, &base, 1, &info, 1, &conversion);
}

uint32_t SampleHost::Band(Image& image, int32_t top, int32_t bottom) {
  AREA_INFO area{{0, top, image.width, bottom}, {-1, -1, -1, -1}};
  BANDBMP_INFO bitmap{image.Line(top), image.width * image.pixel_bytes, 0};
  return QXHR_BandOut(instance, 1, &area, 1, &bitmap);
}

void SampleHost::PrintPage(Image& image, const std::vector<int32_t>& bands) {
  Must(StartPage(image));
  // Heights repeat and the last band is cut: 100 lines with {64} go as 0 to 64 and 64 to 100. The
  // list needs at least one height, and positive ones, or the modulo divides by zero or top never
  // advances.
  for (int32_t top = 0, i = 0; top < image.height; ++i) {
    const int32_t bottom = std::min(top + bands[static_cast<size_t>(i) % bands.size()], image.height);
    Must(Band(image, top, bottom));
    top = bottom;
  }
  Must(QXHR_EndPage(instance, 1));
}

PrintedPage SampleHost::Print(Image image, const std::vector<int32_t>& bands) {
  commands.clear();
  rows.clear();
  Must(QXHR_StartJob(instance));
  PrintPage(image, bands);
  Must(QXHR_EndJob(instance));
  return Paper();
}

PrintedPage SampleHost::Paper(std::span<const uint8_t> page_commands) const {
  PrintedPage page(SamplePrintHead(mode_));
  page.Print(page_commands);
  return page;
}

std::string SampleHost::ErrorText() {
  char* text = nullptr;
  QXHR_GetErrDetails(instance, nullptr, nullptr, &text);
  return text ? text : "";
}

int32_t SampleHost::TakeCommands(void* user, const uint8_t* data, uint32_t length) {
  auto& host = *static_cast<SampleHost*>(user);
  // Runs first, so it can set refuse for this very call. Without keep_ the data is dropped but
  // still accepted with 1.
  if (host.meanwhile) host.meanwhile();
  if (host.refuse || !host.keep_) return !host.refuse;
  host.commands.insert(host.commands.end(), data, data + length);
  return 1;
}

int32_t SampleHost::TakeStaged(void* user, const uint8_t* data, uint32_t length, int32_t) {
  return TakeCommands(user, data, length);
}

int32_t SampleHost::TakeRows(void* user, uint8_t** planes, int32_t ink_num, const int32_t* inks,
                             const QxhrRect* rect, int32_t, int32_t line_bytes, int32_t) {
  auto& host = *static_cast<SampleHost*>(user);
  if (host.meanwhile) host.meanwhile();
  if (host.refuse || !host.keep_) return !host.refuse;
  for (int32_t i = 0; i < ink_num; ++i) {
    // The index in lines is the page line: with 10 lines held and a rect from 16 to 18, six empty
    // lines come before the new 16 and 17.
    auto& lines = host.rows[inks[i]];
    lines.resize(static_cast<size_t>(rect->top));  // lines that were left out
    for (int32_t line = 0; line < rect->bottom - rect->top; ++line)
      lines.emplace_back(planes[i] + line * line_bytes, planes[i] + (line + 1) * line_bytes);
  }
  return 1;
}

}  // namespace qxhr
