// The halftone planes of a job: every ink of the halftone order with its finished tables, and the step that
// turns the separated rows of a line pair into rows of dots.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "halftone/engine/colour_setup.h"
#include "halftone/engine/ed_planes.h"
#include "halftone/kernels/converter.h"
#include "halftone/kernels/screening.h"

namespace qxhr {

class HalftonePlanes {
 public:
  // Throws BadResource for a method or a dot depth that this engine lacks.
  HalftonePlanes(const EngineJob& job, ConverterKind converter, int32_t sample_size);

  void Bind(const EngineJob& job, const OzrResourceSet& set, int32_t row_length);
  void StartPage();

  // Output row of line i and ink k: output[i x inks + k]; null rows are skipped. False: nothing is bound, or
  // an ink cannot be halftoned.
  bool HalftoneLines(const InkPlaneBuffer& buffer, uint8_t* const* output, int32_t lines, int32_t line);

 private:
  struct SourceRows;
  bool Screen(const SourceRows& source, uint8_t* const* output, int32_t lines, int32_t line) const;
  bool Diffuse(const SourceRows& source, uint8_t* const* output, int32_t lines, int32_t line);

  bool diffuses_;
  bool grey_;         // all inks come from plane 0
  bool round_steps_;  // of 16-bit level tables
  int32_t sample_size_;
  const ScreenKernelRow* screen_;
  bool complete_ = false;
  std::vector<InkPlaneTables> inks_;
  std::vector<ScreenPlane> screens_;  // by ink, of a screened job
  std::optional<EdPlanes> diffusion_;
  std::vector<EdPlaneRows> diffusion_rows_;  // of the current call
};

}  // namespace qxhr
