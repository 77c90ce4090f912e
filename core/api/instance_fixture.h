// For tests that drive a whole instance: an instance on files of its own, driven through the exported
// functions, with a job controller that only notes what it is handed.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/api/instance.h"
#include "tests/support/instance_folder.h"

namespace qxhr {

class NotingJobCtrl : public JobController {
 public:
  inline static thread_local NotingJobCtrl* last = nullptr;  // of the instance that was created last
  static std::unique_ptr<JobController> Make(int32_t, CPRTInfoSet&, ApiTrace&, Workers&, HSCtrl& page) {
    return std::make_unique<NotingJobCtrl>(page);
  }

  explicit NotingJobCtrl(HSCtrl& page) : page_(page) { last = this; }
  ~NotingJobCtrl() override { last = nullptr; }

  Result Initialize(void*, void*) override { return answer; }
  Result Terminate() override { return answer; }
  Result StartJob() override { return ++jobs, answer; }
  Result EndJob() override { return answer; }
  Result StartPage(HSCtrl&) override { return answer; }
  Result SendCommand1() override { return answer; }
  Result BandOut(const Band& band) override {
    areas.assign(band.areas.begin(), band.areas.end());
    planes.clear();
    for (size_t i = 0; i < band.bitmaps.size(); ++i)
      planes.emplace_back(band.bitmaps[i].pp_bits,
                          band.bitmaps[i].pp_bits + page_.HostPlaneCount(page_.images[i]));
    return answer;
  }
  Result EndPage(int32_t) override { return answer; }
  Result StartRepeat() override { return answer; }
  Result DoRepeat() override { return answer; }
  Result EndRepeat() override { return answer; }
  Result GetIDFData1(uint8_t* output, const uint8_t* input) override {
    *output = *input;
    return answer;
  }
  Result GetIDFData2(int32_t*, int32_t*, int32_t*, int32_t*, int32_t) override { return answer; }

  Result answer = 0;
  int jobs = 0;                               // started
  std::vector<AREA_INFO> areas;               // of the last band
  std::vector<std::vector<uint8_t*>> planes;  // one list an image

 private:
  HSCtrl& page_;
};

// Two print modes (1: 360 dpi, 2: 720 dpi in parameter 512), RGB and single inks, four inks and 218.
inline PrintModeFile TestModes() {
  PrintModeFile file = SmallestPrintModeFile();
  for (const int32_t id : {kParamPageResX, kParamPageResY}) {
    file.Define(IntParam(id, 360));
    file.value_ids.push_back(id);
  }
  file.modes = {{.number = 1}, {.number = 2}};
  for (PrintModeFile::Mode& mode : file.modes)
    mode.values = {TdffIntsOf(kParamModeSpoolTypes, {}), TdffIntsOf(kParamModeColorReproductions, {0, 7}),
                   TdffIntsOf(kParamPageResX, {mode.number * 360}), TdffIntsOf(kParamPageResY, {360})};
  return file;
}

class TestInstance {
 public:
  explicit TestInstance(const PrintModeFile& modes = TestModes(), const InstanceFolder::Keys& keys = {},
                        int32_t spool_type = QXHR_SPOOL_DEFAULT)
      : folder_(modes, keys) {
    created_ = instance_.Initialize(folder_.settings().c_str(), spool_type, &instance_, nullptr);
  }

  operator QxhrInstance*() { return &instance_; }
  QxhrInstance* operator->() { return &instance_; }
  Result created() const { return created_; }
  NotingJobCtrl& job() { return *NotingJobCtrl::last; }
  const InstanceFolder& folder() const { return folder_; }

  std::string ErrorText() {
    char* text = nullptr;
    QXHR_GetErrDetails(&instance_, nullptr, nullptr, &text);
    return text;
  }

 private:
  InstanceFolder folder_;
  QxhrInstance instance_{NotingJobCtrl::Make};
  Result created_;
};

// The host's description of an RGB page of 100 x 50 pixels at 360 dpi; the tests change what they are after.
struct HostPage {
  std::vector<int32_t> channels{QXHR_CH_RGB}, inks{QXHR_INKS_ALL};
  BASE_INFO base{0, 1000, 2000, 0, nullptr, 0, nullptr};
  std::vector<IMAGE_INFO> images{{360, 360, 100, 50, QXHR_DATA_RGB, 1, channels.data(), 4}};
  std::vector<CONV_INFO> conversions{{0, 1, inks.data(), 0, 0, nullptr}};

  HostPage() = default;
  HostPage(const HostPage&) = delete;

  uint32_t Start(QxhrInstance* instance) {
    return QXHR_StartPage(instance, &base, static_cast<int32_t>(images.size()), images.data(),
                          static_cast<int32_t>(conversions.size()), conversions.data());
  }
};

}  // namespace qxhr
