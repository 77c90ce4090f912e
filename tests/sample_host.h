// A host for the whole-system tests: prints small images on the sample printer, through the shipped
// libraries.
//
//   SampleHost host({.mode = {SampleMode::kScreening, 1, 1}, .threads = 8});
//   const PrintedPage page = host.Print(image);
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <span>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "common/instance_file_maker.h"
#include "examples/sample_printer/sample_printer.h"
#include "qxhr/qxhr.h"

namespace qxhr {

struct Image {
  int32_t width = 0, height = 0, pixel_bytes = 3;
  std::vector<uint8_t> bytes;
  int32_t data_type = QXHR_DATA_RGB;
  int32_t dpi = kSampleResolution;

  // `byte_at` answers a byte of a pixel for (x, y, index). Four bytes a pixel: CMYK.
  Image(int32_t w, int32_t h, int32_t b, const std::function<int(int, int, int)>& byte_at)
      : width(w), height(h), pixel_bytes(b), data_type(b == 4 ? QXHR_DATA_CMYK : QXHR_DATA_RGB) {
    bytes.reserve(static_cast<size_t>(w) * static_cast<size_t>(h * b));
    for (int32_t y = 0; y < h; ++y)
      for (int32_t x = 0; x < w; ++x)
        for (int32_t i = 0; i < b; ++i) bytes.push_back(static_cast<uint8_t>(byte_at(x, y, i)));
  }
  uint8_t* Line(int32_t y) {
    return bytes.data() + static_cast<size_t>(y) * static_cast<size_t>(width * pixel_bytes);
  }
};

// The sample printer's files in a folder of this process, written once. With its '/'.
const std::string& SampleFolder();

struct HostSetup {
  SampleMode mode{};
  int32_t threads = 1;
  int32_t ring_megabytes = 0;
  int32_t spool_type = QXHR_SPOOL_COMMANDS;
  bool keep = true;                                             // what the engine hands over
  std::vector<std::pair<std::string, std::string>> settings{};  // more lines for the settings file
};

class SampleHost {
 public:
  enum Param : int32_t {  // public numbers
    kPrintMode = 102,
    kPaperSource = 307,
    kBannerMode = 309,
    kEstimateInk = 519,
    kInkAmounts = 521,
    kInks = 528,
    kInkOrder = 531,
    kInkValues = 619
  };
  using Rows = std::map<int32_t, std::vector<std::vector<uint8_t>>>;  // halftoned lines by ink code

  explicit SampleHost(const HostSetup& setup = {});
  ~SampleHost() { QXHR_DeleteInstance(instance); }
  SampleHost(const SampleHost&) = delete;

  void Select(const SampleMode& mode);
  void Set(int32_t param, int32_t value) { Must(QXHR_SetValue(instance, param, &value, 1)); }
  std::vector<int32_t> Get(int32_t param);

  uint32_t StartPage(const Image& image);
  uint32_t Band(Image& image, int32_t top, int32_t bottom);

  // A job of one page, in bands of so many lines, over and over. What the printer makes of it.
  PrintedPage Print(Image image, const std::vector<int32_t>& bands = {64});
  void PrintPage(Image& image, const std::vector<int32_t>& bands = {64});  // within a job
  PrintedPage Paper(std::span<const uint8_t> commands_of_page) const;
  PrintedPage Paper() const { return Paper(commands); }

  void Must(uint32_t result) {
    if (result) throw std::runtime_error("result " + std::to_string(result >> 24) + ": " + ErrorText());
  }
  std::string ErrorText();

  QxhrInstance* instance = nullptr;
  uint32_t created = 0;
  std::vector<uint8_t> commands;     // since the last job's start
  Rows rows;                         // of spool type 3, since then
  std::atomic<bool> refuse = false;  // everything from now on; the ring buffer asks from its thread
  std::function<void()> meanwhile;   // what else the host does whenever it is given something

 private:
  struct Unset {};
  explicit SampleHost(Unset) {}

  static int32_t TakeCommands(void* host, const uint8_t* data, uint32_t length);
  static int32_t TakeStaged(void* host, const uint8_t* data, uint32_t length, int32_t stage);
  static int32_t TakeRows(void* host, uint8_t** planes, int32_t ink_num, const int32_t*, const QxhrRect* rect,
                          int32_t, int32_t line_bytes, int32_t);

  SampleMode mode_;
  bool keep_ = true;
};

}  // namespace qxhr
