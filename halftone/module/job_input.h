// The core's initialisation record, checked: the conversion that the module serves, its image, and the
// parameters of the job. It borrows everything and lives for one call.
#pragma once

#include <cstdint>
#include <span>

#include "common/param_reader.h"
#include "qxhr/htif.h"

namespace qxhr {

constexpr int32_t kMaxInks = 20;  // of every list of codes

class JobInput {
 public:
  // Throws QxhrException for a record that contradicts itself.
  explicit JobInput(const HTIF_INIT_PARAM& init);
  JobInput(const JobInput&) = delete;
  JobInput& operator=(const JobInput&) = delete;

  const HTIF_INIT_PARAM& record() const { return record_; }
  const IMAGE_INFO& image() const { return *image_; }
  const CONV_INFO& conversion() const { return *conversion_; }
  std::span<const int32_t> channels() const { return Codes(image_->p_data_ch_code, image_->data_ch_num); }
  std::span<const int32_t> inks() const {
    return Codes(conversion_->p_out_ink_code, conversion_->out_ink_num);
  }
  bool has_intent() const;      // the page has a plane of object types for this conversion
  bool has_colours() const;     // RGB or CMYK, to be made into inks
  bool has_ink_layers() const;  // this object limits the inks of a pixel, or makes some of the others

  // The conversion's own values come before the job's.
  const ParamReader& params() const { return params_; }

 private:
  static std::span<const int32_t> Codes(const int32_t* codes, int32_t count) {
    return {codes, static_cast<size_t>(count)};
  }
  static int32_t GetValue(void* self, int32_t id, void** value, int32_t* element_size, int32_t* type);

  const HTIF_INIT_PARAM& record_;
  const IMAGE_INFO* image_ = nullptr;
  const CONV_INFO* conversion_ = nullptr;
  ParamReader params_{this, GetValue};
};

}  // namespace qxhr
