// A page whose edges are softened before it is halftoned (spool type 6). Its bands are turned into ink
// amounts and collected; at its end the filtered page goes to the instance's own job controller as if a host
// had sent it. Lives from the page's start to its end.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "common/result.h"
#include "core/page/page_description.h"
#include "core/pipeline/geometric_filter.h"
#include "core/pipeline/job_controller.h"

namespace qxhr {

class ApiTrace;
class CPRTInfoSet;

// For the host's next page. Whether it is filtered also goes to kParamGeometric: the halftone module reads it
// when it starts.
GeometricMode ChooseGeometricMode(int32_t spool_type, std::span<const IMAGE_INFO> images,
                                  size_t conversion_count, CPRTInfoSet& store);

class GeometricCtrl {
 public:
  // `page` is the host's, `filtered_page` what `printer` prints; all outlive this object, and so must the
  // second one outlive the page: the printer goes on reading it.
  GeometricCtrl(CPRTInfoSet& store, ApiTrace& trace, Workers& workers, HSCtrl& page, HSCtrl& filtered_page,
                JobController& printer);

  Result StartPage(const BASE_INFO& base, const CONV_INFO& conversion, bool in_repeat_mode);
  // Takes the page's bands and answers queries about its colours.
  JobController& converter() { return *converter_; }
  Result EndPage(int32_t terminate);

 private:
  Result ReadSettings();
  Result DescribeFilteredPage(const BASE_INFO& base, const CONV_INFO& conversion);
  Result StartConverter(int32_t layer, bool in_repeat_mode);
  Result EndConverter(int32_t terminate);
  Result SendFilteredPage();
  Result SendBand(const QxhrRect& rect, uint8_t* filtered);

  CPRTInfoSet& store_;
  ApiTrace& trace_;
  Workers& workers_;
  HSCtrl& page_;
  HSCtrl& filtered_page_;
  JobController& printer_;
  GeometricSettings settings_;
  GeometricImage collected_;  // in ink amounts
  std::unique_ptr<JobController> converter_;
};

}  // namespace qxhr
