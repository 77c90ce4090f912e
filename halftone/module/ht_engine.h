// One engine instance as the module uses it. Every call is traced and answers the engine's code, 0 for
// success.
#pragma once

#include <cstdint>
#include <vector>

#include "common/result.h"
#include "halftone/module/api_log.h"

namespace qxhr {

// The module's result for an engine's code.
constexpr Result EngineResult(int32_t code) {
  return code == 0 ? 0 : Result{QXHR_ERR_INTERNAL} | kFromHalftone | static_cast<Result>(code);
}
void CheckEngine(int32_t code, const char* failure = nullptr);  // throws it, `failure` being the text

class HtEngine {
 public:
  HtEngine(ApiLog& log, EngineMode mode);  // the log outlives the engine
  ~HtEngine();
  HtEngine(const HtEngine&) = delete;
  HtEngine& operator=(const HtEngine&) = delete;

  int32_t Create(const EngineInputs& inputs, const OZR_CPR_HOST_FUNC& host);
  int32_t SetValue(int32_t kind, const void* value);
  int32_t StartJob();

  std::vector<uint8_t> InkOrder();  // ink codes of the halftoned rows
  int32_t GetDoubleGamma(DoubleGammaValues& values);
  int32_t ConvertSample(const uint8_t* sample, uint8_t* inks);
  int32_t GetSlut(uint32_t* size, void** slut);  // the table block of kModeSlut

  int32_t StartPage();
  // Rows of line 0, then of line 1: for dots by InkOrder, for ink amounts by plane. Null rows are skipped.
  int32_t Halftone(uint8_t* const* rows, const ConvertCall& lines);
  int32_t ConvertColor(uint8_t* const* rows, const ConvertCall& lines);
  int32_t EndPage();

  // Calls that belong to an engine's face though this module makes none of them: all answer.
  std::vector<uint8_t> GetOutputColorOrderRough(int32_t output_type);
  int32_t GetOutputBufferSize(int32_t* sizes);  // one for each ink of InkOrder
  int32_t GetInkBufferSize(int32_t* size);
  int32_t SetBRSFunc(const OzrScreenFunction* function);
  int32_t SetDataShiftFunc(const OzrShiftFunctions* shift);
  int32_t SetABRFunc(const void* function);
  int32_t ResetSwitchingPos(const HTIF_SWITCH_POS* positions);
  // Small, medium and large dots of each ink: 0, as the core counts them.
  int32_t GetDotCount(int32_t* dots, int32_t unit, int32_t inks);
  int32_t GetDotCount64(int64_t* dots, int32_t inks);
  int32_t GetErrorDetail(int32_t*) const { return 0; }

 private:
  struct Nothing {
    void operator()() const {}
  };
  // `arguments` and `results` write what the trace shows before and after the work.
  template <class Work, class Arguments = Nothing, class Results = Nothing>
  int32_t Traced(const char* function, const Work& work, const Arguments& arguments = {},
                 const Results& results = {});
  template <class Count, class Arguments>
  int32_t NoDotCount(const char* function, Count* dots, int32_t inks, const Arguments& arguments);

  ApiLog& log_;
  const EngineMode mode_;
  int32_t ink_element_ = 1;  // bytes of an amount in the table block
  int32_t channels_ = 0;     // of a line; for the trace, like the next two
  int32_t planes_ = 0;
  int32_t inks_ = 0;
  InstancePointer instance_;
};

}  // namespace qxhr
