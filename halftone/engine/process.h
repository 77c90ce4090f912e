// The objects that a job start builds and the band calls run on. OZR_CPR_StartJob calls the three Create
// functions in this order; the band functions stand behind the engine's face (engine.h).
#pragma once

#include <cstdint>

#include "halftone/engine/context.h"
#include "halftone/engine/engine.h"

namespace qxhr {

struct OzrProcess;      // colour converter, ink planes, halftone planes
struct OzrResourceSet;  // the job's finished colour, screen and dot tables

// Reasons that the objects give when a job cannot be built and no narrower one is known.
enum ProcessError : int32_t { kProcessFailed = 60004, kHalftoneProcessFailed = 60006 };

// The objects stand in the instance's pool (PoolMake), which destroys them with the instance. All three
// throw, mostly BadResource, when the job cannot be built. `job` and the pool outlive the objects, the
// context does not.
OzrProcess* OZR_CreateProcess(const EngineJob& job, OzrPool* pool);
OzrResourceSet* OZR_CreateResourceSet(const EngineJob& job, const HalftoneContext& context,
                                      OzrProcess& process, OzrPool* pool);
// Binds the tables to the process of a kModeHalftone job.
void OZR_CreateHalftoneProcess(const EngineJob& job, OzrProcess& process, OzrResourceSet& set);

void OZR_DoStartPage(OzrProcess& process);

// 0 or a code of the band functions.
int32_t OZR_DoHalftone(OzrProcess& process, uint8_t* const* output, int32_t* generate_flag,
                       const ConvertCall& lines);
int32_t OZR_DoConvertColor(OzrProcess& process, uint8_t* const* output, int32_t* start, int32_t* size,
                           const ConvertCall& lines);
int32_t OZR_DoGetDoubleGamma(const OzrProcess& process, DoubleGammaValues& values);
int32_t OZR_DotRowBytes(const OzrProcess& process);     // of one ink
int32_t OZR_AmountRowBytes(const OzrProcess& process);  // of one plane
int32_t OZR_DoConvertSample(const OzrProcess& process, const uint8_t* sample, uint8_t* inks);

}  // namespace qxhr
