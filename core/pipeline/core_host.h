// For this room's tests and benchmark: a host that prints pages through the exported functions, on the
// stand-in modules, and keeps the rows that it gets back.
#pragma once

#include <array>
#include <map>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "core/api/instance.h"
#include "core/page/spool_type.h"
#include "halftone/engine/resource_maker.h"
#include "qxhr/params.h"
#include "tests/support/instance_folder.h"
#include "tests/support/stand_in.h"

namespace qxhr {

struct CoreHostSetup {
  std::vector<std::pair<int32_t, int32_t>> params{};  // beside those of the smallest print-mode file
  InstanceFolder::Keys keys{};
  int32_t spool_type = QXHR_SPOOL_HALFTONE;
  std::string halftone_module = "halftone";  // a stand-in
  bool real_halftone = false;                // the real module instead, with a small set of resources
  QxhrInstance::JobCtrlFactory make_job_ctrl = CreateJobCtrl;
};

class CoreHost {
 public:
  using Rows = std::map<int32_t, std::string>;  // by line: the inks' bytes one after the other

  explicit CoreHost(const CoreHostSetup& job = {})
      : halftone(job.halftone_module), nozzle_map_("nozzlemap"), folder_(Modes(job), Keys(job)) {
    if (job.real_halftone) {
      folder_.Write("halftone.tdff", MakeHalftoneFile(MakeHalftoneSet({.sub_types = 4})));
      conversions[0].color_reproduction = HalftoneSetSpec().rgb_intent;
    }
    instance_ = new QxhrInstance(job.make_job_ctrl);
    created = instance_->Initialize(
        folder_.settings().c_str(), job.spool_type,
        TakesBands(job.spool_type) ? reinterpret_cast<void*>(Take) : reinterpret_cast<void*>(TakeCommands),
        this);
    if (created == 0) QXHR_StartJob(instance_);
  }
  ~CoreHost() { QXHR_DeleteInstance(instance_); }
  CoreHost(const CoreHost&) = delete;

  operator QxhrInstance*() { return instance_; }
  const InstanceFolder& folder() const { return folder_; }

  uint32_t StartPage() {
    groups = {};
    received.clear();
    return QXHR_StartPage(instance_, &base, static_cast<int32_t>(images.size()), images.data(),
                          static_cast<int32_t>(conversions.size()), conversions.data());
  }

  // Lines `top` to `bottom` of the page.
  uint32_t Band(int32_t top, int32_t bottom, QxhrRect clip = {-1, -1, -1, -1}) {
    return Band({0, top, images[0].image_size_x, bottom}, clip);
  }
  uint32_t Band(const QxhrRect& rect, QxhrRect clip = {-1, -1, -1, -1}) {
    const int32_t pixel_bytes = images[0].bytes_for_next_pixel;
    const int32_t pitch = std::max(rect.right - rect.left, 1) * pixel_bytes;
    std::vector<uint8_t> pixels;  // no more than the band has, so that nothing else can be read
    pixels.reserve(1);
    for (int32_t y = rect.top; y < rect.bottom; ++y)
      for (int32_t x = rect.left * pixel_bytes; x < rect.right * pixel_bytes; ++x)
        pixels.push_back(byte_at(x, y));
    AREA_INFO area{rect, clip};
    std::vector<BANDBMP_INFO> bitmaps(images.size(), {pixels.data(), pitch, 0});
    return QXHR_BandOut(instance_, 1, &area, static_cast<int32_t>(bitmaps.size()), bitmaps.data());
  }

  // A whole page in bands of so many lines, over and over. What it printed is in `rows`.
  void PrintPage(const std::vector<int32_t>& lines) {
    Must(StartPage());
    const int32_t height = images[0].image_size_y;
    int32_t top = 0;
    for (size_t band = 0; top < height; ++band) {
      const int32_t bottom = std::min(top + lines[band % lines.size()], height);
      Must(Band(top, bottom));
      top = bottom;
    }
    Must(QXHR_EndPage(instance_, 1));
  }

  // For calls that no test expects to fail.
  void Must(uint32_t result) {
    if (result) throw std::runtime_error("result " + std::to_string(result >> 24) + ": " + ErrorText());
  }

  std::string ErrorText() {
    char* text = nullptr;
    QXHR_GetErrDetails(instance_, nullptr, nullptr, &text);
    return text ? text : "";
  }

  StandIn halftone;
  uint32_t created;
  BASE_INFO base{0, 1000, 2000, 0, nullptr, 0, nullptr};
  std::vector<IMAGE_INFO> images{{720, 720, 30, 129, QXHR_DATA_RGB, 1, &rgb_, 4}};  // all of one size
  std::vector<CONV_INFO> conversions{{0, 1, &all_inks_, 0, 0, nullptr}};

  // Byte x of line y of all images.
  uint8_t (*byte_at)(int32_t x, int32_t y) = [](int32_t x, int32_t y) {
    return static_cast<uint8_t>((x * 7 + y * 13) * (x + 3 * y) / 5);
  };

  std::array<Rows, 3> groups;  // what arrived, by output group
  const Rows& rows = groups[0];
  std::vector<int32_t> received;  // lines of every call
  std::vector<uint8_t> commands;  // of the other spool types
  bool keep_rows = true;
  bool refuse = false;  // everything; a line that came before is refused anyway

 private:
  static PrintModeFile Modes(const CoreHostSetup& job) {
    PrintModeFile file = SmallestPrintModeFile();
    file.Define(TextParam(kParamMakerName, "QXHR"));
    file.Define(BytesParam(kParamJobDotCountValue));
    file.Define(BytesParam(kParamJobRawDotCount));
    file.Define(IntsParam(kParamSupportedDataTypes, {QXHR_DATA_RGB, -QXHR_DATA_RGB, QXHR_DATA_CMYK,
                                                     QXHR_DATA_INKS, QXHR_DATA_HALFTONED}));
    if (job.real_halftone) {
      file.Define(IntsParam(kParamSupportedResolutions, {300, 300}));
      file.Define(IntsParam(kParamInksetRgb, {0, 1, 2}));
      file.Define(IntsParam(kParamInksetCmyk, {4, 5, 6, 7}));
      for (const int32_t id : {kParamSwitchPositions, kParamSpotColorTable}) file.Define(BytesParam(id));
      for (int32_t id = kParamBrightness; id <= kParamBlueStrength; ++id) file.Define(IntParam(id, 0));
      const std::pair<int32_t, int32_t> kValues[] = {
          {kParamPrintResX, 600},    {kParamPrintResY, 600},   {kParamHalftoneResX, 600},
          {kParamHalftoneResY, 600}, {kParamGamma, -1},        {kParamMediaType, 0},
          {kParamHalftoneType, 3},   {kParamOutputType, 1},    {kParamInputTypeRgb, 3},
          {kParamInputTypeRgb4, 3},  {kParamInputTypeCmyk, 4}, {kParamInputTypeInks, 104}};
      for (const auto& [id, value] : kValues) file.Define(IntParam(id, value));
    }
    for (const auto& [id, value] : job.params) file.Define(IntParam(id, value));
    return file;
  }
  InstanceFolder::Keys Keys(const CoreHostSetup& job) const {
    InstanceFolder::Keys keys = job.keys;
    if (job.real_halftone) keys.emplace_back("HT", QXHR_LIB_DIR "/" QXHR_HALFTONE_MODULE);
    keys.insert(keys.end(), {{"HT", halftone.path()}, {"NM", nozzle_map_.path()}});
    return keys;
  }

  static int32_t Take(void* host, uint8_t** planes, int32_t ink_num, const int32_t*, const QxhrRect* rect,
                      int32_t, int32_t line_bytes, int32_t layer) {
    return static_cast<CoreHost*>(host)->Keep(planes, ink_num, *rect, line_bytes, layer);
  }
  static int32_t TakeCommands(void* user, const uint8_t* data, uint32_t length) {
    auto& host = *static_cast<CoreHost*>(user);
    if (!host.refuse) host.commands.insert(host.commands.end(), data, data + length);
    return !host.refuse;
  }
  int32_t Keep(uint8_t** planes, int32_t ink_num, const QxhrRect& rect, int32_t line_bytes, int32_t layer) {
    if (refuse || !keep_rows) return !refuse;
    if (layer == 0) received.push_back(rect.bottom - rect.top);
    for (int32_t line = rect.top; line < rect.bottom; ++line) {
      std::string bytes;
      for (int32_t ink = 0; ink < ink_num; ++ink)
        bytes.append(reinterpret_cast<char*>(planes[ink]) + (line - rect.top) * line_bytes,
                     static_cast<size_t>(line_bytes));
      if (!groups.at(static_cast<size_t>(layer)).emplace(line, std::move(bytes)).second) return 0;
    }
    return 1;
  }

  int32_t rgb_ = QXHR_CH_RGB;
  int32_t all_inks_ = QXHR_INKS_ALL;
  StandIn nozzle_map_;
  InstanceFolder folder_;
  QxhrInstance* instance_ = nullptr;
};

}  // namespace qxhr
