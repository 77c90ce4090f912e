/*
 * Puts a call interface that answers integer codes in front of job objects that throw. NM_StartJob
 * checks the host's records, gathers them in an NmJobSetup and builds one of two kinds of job from
 * it, which the caller then owns and passes to the other calls. Those forward to the job's virtual
 * methods through Code(), where exceptions become result codes. Null pointers are answered before
 * a job is touched, while the order of calls is left for the job itself to check.
 */
#include "nozzlemap/engine.h"

#include "common/byte_reader.h"
#include "nozzlemap/core_job.h"
#include "nozzlemap/simple_job.h"

namespace qxhr {
namespace {

// NmError has to be caught ahead of the general handler, or its code would be lost in 10801. A
// std::length_error that no NmAllocating has translated ends up as 10801, not as 10301.
template <class Work>
int Code(Work&& work) noexcept {
  try {
    work();
    return 0;
  } catch (const NmError& e) {
    return e.code();
  } catch (const std::bad_alloc&) {
    return 10301;
  } catch (...) {
    return 10801;
  }
}

// What a kind of job doesn't have is ignored.
int32_t JobFlags(int32_t instruction) {
  // The simple transform bit decides first and drops the core job's bits: 0x29 becomes 0x08. For
  // the core job records win over starting at once, so 0x21 becomes 0x20.
  if (instruction & kNmSimpleTransform) return instruction & (kNmSimpleTransform | kNmWithResource);
  return instruction & (instruction & kNmRecords ? kNmRecords : kNmStartAtOnce);
}

void CheckSimple(const NM_IDENTIFIER& identifier, const NM_PRINTDATA_INFO& data, const NM_OPTION& option) {
  NmCheck(option.p_shift != nullptr, 90101);
  NmCheck(data.h_size >= 1 && data.length > 0 && data.ink_num >= 1 && data.ink_num <= 32 &&
              option.correction == 0,
          90102);
  // ink_num has been limited to 32 by now, which bounds how far p_shift is read.
  for (int i = 0; i < data.ink_num; ++i) NmCheck(option.p_shift[i] == 0, 90102);
  // Without the head's resource the simple transform takes paper source 0 alone, with it 0 to 4.
  const int32_t sources = option.instruction & kNmWithResource ? 4 : 0;
  NmCheck(identifier.paper_source >= 0 && identifier.paper_source <= sources, 90102);
}

void CheckCore(const NM_IDENTIFIER& identifier, const NM_PRINTDATA_INFO& data, const NM_OPTION& option,
               const NmEnvironment& environment) {
  NmCheck(environment.raster_out && environment.resource, 10109);
  NmCheck(option.p_shift != nullptr, 10110);
  NmCheck(identifier.paper_source >= 0 && identifier.paper_source <= 4 && data.length > 0 &&
              data.ink_num >= 1 && data.ink_num <= 32 && option.correction >= -128 &&
              option.correction <= 127 && data.h_size > 0,
          10111);
  for (int i = 0; i < data.ink_num; ++i) NmCheck(option.p_shift[i] >= -16 && option.p_shift[i] <= 16, 10112);
}

}  // namespace

int NM_StartJob(std::unique_ptr<NmJob>& job, const NM_IDENTIFIER* identifier, const NM_PRINTDATA_INFO* data,
                const NM_OPTION* option, NM_VALUE* value, const NmEnvironment& environment) {
  return Code([&] {
    NmCheck(identifier && data && option && value, 10101);
    // Version 1.7 becomes 0x10007. Two 16-bit halves fill 32 bits exactly, so the sum can't
    // overflow.
    const uint32_t version = identifier->major_version * 0x10000u + identifier->minor_version;
    NmCheck(version >= kNmVersion10 && version <= kNmVersion17, 10130);
    const bool simple = option->instruction & kNmSimpleTransform;
    if (simple)
      CheckSimple(*identifier, *data, *option);
    else
      CheckCore(*identifier, *data, *option, environment);

    // The shifts are copied into the setup, but exparams remains a view of the host's array,
    // through which the status of a setting can get back to the host.
    NmJobSetup setup{version >= kNmVersion14 ? identifier->unit_expanded_no : identifier->unit_no,
                     identifier->paper_source,
                     version,
                     data->h_size,
                     data->length,
                     data->ink_num,
                     option->correction,
                     {option->p_shift, option->p_shift + data->ink_num},
                     JobFlags(option->instruction),
                     {},
                     environment};
    if (version >= kNmVersion16 && option->exparams_num > 0) {
      NmCheck(simple || option->exparams, 10113);
      setup.exparams = {option->exparams, size_t(option->exparams_num)};
    }

    int32_t top = 0, bottom = 0;
    if (simple) {
      job = NmAllocating(90301, [&] { return std::make_unique<NmSimpleTransformJob>(std::move(setup)); });
    } else {
      auto core = std::make_unique<NmCoreJob>(std::move(setup));
      top = core->offarea_top();
      bottom = core->offarea_bottom();
      // `job` is assigned after construction has succeeded; when a constructor throws, it keeps
      // what it held.
      job = std::move(core);
    }
    value->offarea_top = int16_t(top);
    value->offarea_bottom = int16_t(bottom);
    if (version < kNmVersion16) return;
    value->offarea_top32 = top;
    value->offarea_bottom32 = bottom;
  });
}

int NM_StartPage(NmJob* job, const uint8_t* ink_codes) {
  return job ? Code([&] { job->StartPage(ink_codes); }) : 10102;
}

int NM_EndPage(NmJob* job) {
  return job ? Code([&] { job->EndPage(); }) : 10103;
}

int NM_DrawData(NmJob* job, const NM_RASTERDATA* band) {
  // A missing band shares the code of a missing job.
  return job && band ? Code([&] { job->DrawData(*band); }) : 10104;
}

int NM_GetValue(NmJob* job, int32_t kind, void* record) {
  return job && record ? Code([&] { job->GetValue(kind, record); }) : 10105;
}

int NM_SetValue(NmJob* job, int32_t kind, const void* record) {
  return job && record ? Code([&] { job->SetValue(kind, record); }) : 10106;
}

}  // namespace qxhr
