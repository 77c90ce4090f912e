// What the instance drives: one job, its pages and their bands.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "common/result.h"
#include "qxhr/qxhr.h"

namespace qxhr {

class ApiTrace;
class CPRTInfoSet;
class HSCtrl;
class Workers;

// One band, as the host gave it: bitmap i belongs to image i of the page and has HSCtrl::HostPlaneCount
// planes.
struct Band {
  std::span<const AREA_INFO> areas;
  std::span<const BANDBMP_INFO2> bitmaps;
};

class JobController {
 public:
  virtual ~JobController() = default;

  // Binds the halftone module and opens the output; `spool_func` and `user` are the host's.
  virtual Result Initialize(void* spool_func, void* user) = 0;
  virtual Result Terminate() = 0;  // does every step, answers the first failure

  virtual Result StartJob() = 0;
  virtual Result EndJob() = 0;
  virtual Result StartPage(HSCtrl& page) = 0;
  virtual Result SendCommand1() = 0;  // contract, though no page calls it
  // A band that its checks refuse changes nothing. Any other failure ends the page: further bands get the
  // same answer.
  virtual Result BandOut(const Band& band) = 0;
  // `terminate` 0: an early end. After a failure, a second call does what is left to do and can be done.
  virtual Result EndPage(int32_t terminate) = 0;

  virtual Result StartRepeat() = 0;
  virtual Result DoRepeat() = 0;
  virtual Result EndRepeat() = 0;

  // One colour sample through the halftone module's conversion; one byte per output ink.
  virtual Result GetIDFData1(uint8_t* output, const uint8_t* input) = 0;
  // The module's double-gamma values; `count` entries in each of the last two lists, in the order of the
  // printer's inks.
  virtual Result GetIDFData2(int32_t* dg_lut0, int32_t* dg_lut255, int32_t* dg_sml0, int32_t* dg_sml255,
                             int32_t count) = 0;
};

// The controller for a spool type. All that it is given belongs to the instance and outlives it.
std::unique_ptr<JobController> CreateJobCtrl(int32_t spool_type, CPRTInfoSet& store, ApiTrace& trace,
                                             Workers& workers, HSCtrl& page);

}  // namespace qxhr
