// What the host asks and says about parameters and print modes.
#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "common/file_io.h"
#include "core/api/instance.h"
#include "core/pipeline/page_images.h"
#include "core/pipeline/sample_reducer.h"

using namespace qxhr;

namespace {

constexpr int32_t kDoubleGammaInks = 315;  // public identifier: one element an ink

// Records of the halftone module; it follows pointers and sizes in them.
bool BelongsToModule(int32_t id) {
  return id == kParamEditRecord || id == kParamInkLimitRecord || id == kParamInkLimitFactors ||
         id == kParamInkLayerTable;
}

}  // namespace

// The host knows public identifiers, the store works with internal ones, so the id is converted
// first. The last argument of the store's GetValue tells it that the request is a public one;
// PrvGetValue passes false.
Result QxhrInstance::GetValue(int32_t public_id, void* values, int32_t* count) {
  return Run(Operation::kRead, nullptr, [&]() -> Result {
    if (!count) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "pNum = QX_NULL\n");
    int32_t id;
    if (Result r = store_.ConvertParamID(public_id, &id))
      return Fail(r, "ParamID convert error -> ConvertParamID()\n");
    return store_.GetValue(id, values, count, true);
  });
}

// A count of 0 gets past the range check here and is left to the store to judge, whereas
// PrvSetValue refuses it. The job controller must exist before the id is even converted.
Result QxhrInstance::SetValue(int32_t public_id, const void* values, int32_t count) {
  return Run(Operation::kSetValue, nullptr, [&]() -> Result {
    if (count < 0) return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("SetValue num(%d) < 0\n", count));
    if (Result r = NeedJobCtrl()) return r;
    int32_t id;
    if (Result r = store_.ConvertParamID(public_id, &id)) return r;
    const Result r = HostWrite(id, values, count, true);
    uint8_t* geometric = nullptr;
    // This runs after the write whether or not it succeeded, and r is returned unchanged. On a
    // VSL3 spool the geometric flag must read 0 after the host has written the print mode index.
    // GetValueAddress answers 0 when it finds the value, hence the negation.
    if (spool_type_ == QXHR_SPOOL_VSL3 && id == kParamPrintModeIndex &&
        !table_.GetValueAddress(kParamGeometricAllowed, &geometric, false) && geometric)
      *geometric = 0;
    return r;
  });
}

Result QxhrInstance::PrvGetValue(int32_t id, void* values, int32_t* count) {
  return Run(Operation::kRead, nullptr, [&] { return store_.GetValue(id, values, count, false); });
}

// Takes an internal id, so nothing is converted. Null values and counts below 1 end here with a
// message and never reach HostWrite.
Result QxhrInstance::PrvSetValue(int32_t id, const void* values, int32_t count) {
  return Run(Operation::kSetValue, nullptr, [&]() -> Result {
    if (!values) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "the_value = NULL\n");
    if (count <= 0) return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("num(%d) < 0\n", count));
    return HostWrite(id, values, count, false);
  });
}

// Common end of SetValue and PrvSetValue, called inside their Run. A rebuild happens within the
// store's SetValue, and what follows puts the instance's own parameters back on top of it.
Result QxhrInstance::HostWrite(int32_t id, const void* values, int32_t count, bool is_public) {
  // Refuses only writes that carry data. With null values or no count the request goes on, and the
  // store gives its own answer.
  if (BelongsToModule(id) && values && count > 0) return QXHR_ERR_PARAM_OUTRANGE;
  if (Result r = store_.SetValue(id, values, count, is_public)) return Fail(r, store_.message());
  // IsOn reads the value in the width the parameter has: 0x10000 written to a 16-bit parameter
  // counts as 0 and does not count as a rebuild.
  const bool rebuilt = id == kParamReinitialise && store_.IsOn(id, values);
  if (rebuilt) WriteOwnParams();
  const bool has_job = !order_.Allows(Operation::kStartJob);
  // Values from before the rebuild are dropped only when no job is open and no host call is found
  // on the store. Otherwise they stay, since an address taken earlier may still be in use.
  if (rebuilt && !has_job && !HostCall::Find(store_)) table_.ReleaseOldValues();
  return 0;
}

Result QxhrInstance::EnumPmIndex(int32_t* modes, int32_t* count) {
  return Run(Operation::kRead, nullptr, [&]() -> Result {
    if (!count) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "p_data_num = NULL\n");
    return store_.EnumPmIndex(modes, count);
  });
}

Result QxhrInstance::EnumPmInfoID(int32_t* ids, int32_t* count) {
  return Run(Operation::kRead, nullptr, [&]() -> Result {
    if (!count) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "p_data_num = QX_NULL\n");
    if (*count < 0) return QXHR_ERR_PARAM_OUTRANGE;
    std::vector<int32_t> known;
    if (uint32_t error = pmi_.main().GetPmInfoIdList(known)) return TdffErrorToResult(error);
    // The caller's room is kept before *count is overwritten, so a host that passes null or too
    // little room still learns the size it needs.
    const int32_t room = *count;
    *count = static_cast<int32_t>(known.size());
    if (*count == 0) return 0;
    if (!ids || room < *count) return TdffErrorToResult(TDFF_ERR_INSUFFICENT_BUFFER);
    // Identifiers are translated in the local list, and ids is filled only after the last one
    // succeeded. One without a public number makes the whole call fail with a count of 0.
    for (int32_t& id : known) {
      const ParamEntry* entry = table_.GetItem(id);
      if (!entry || entry->public_id < 0) return *count = 0, QXHR_ERR_INTERNAL;
      id = entry->public_id;
    }
    std::copy(known.begin(), known.end(), ids);
    return 0;
  });
}

Result QxhrInstance::GetPmInfoValue(int32_t mode, int32_t public_id, int32_t* values, int32_t* count) {
  return Run(Operation::kRead, nullptr, [&]() -> Result {
    if (!count) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "p_data_num = QX_NULL\n");
    // From here on an early return leaves the count at 0. It gets a value again only when the
    // print mode has answered.
    const int32_t room = std::exchange(*count, 0);
    int32_t id;
    if (Result r = store_.ConvertParamID(public_id, &id))
      return Fail(r, "QXHR_GetPmInfoValue : specified wrong ParameterID.\n");
    if (room < 0) return QXHR_ERR_PARAM_OUTRANGE;

    TdffValue value;
    if (Result r = pmi_.GetPmInfoValue(mode, id, value)) {
      // Only the low 16 bits hold the TDFF code; the bits above may say where the error arose, so
      // the whole result cannot be compared.
      if ((r & 0xFFFF) == TDFF_ERR_NOTSUPPORT)
        Fail(r, "QXHR_GetPmInfoValue : specified wrong PrintModeIndex or ParameterID.\n");
      return r;
    }
    // Reduced before the count is taken, so the host is told the number of codes in use and not
    // the length of the stored list.
    if (CPRTInfoSet::IsCodeList(id) && value.type != kTdffText)
      value = TdffIntsOf(id, UsedCodes(value.Ints().value_or(std::vector<int32_t>())));
    *count = static_cast<int32_t>(value.count());
    if (*count == 0) return 0;
    if (!values || room < *count)
      return CPRTInfoSet::IsCodeList(id) ? Result{QXHR_ERR_BUFFER_SHORT}
                                         : TdffErrorToResult(TDFF_ERR_INSUFFICENT_BUFFER);
    std::memcpy(values, value.data.data(), value.data.size());
    // Agrees with SetValue, which clears the same parameter for this spool type, so the host gets
    // one answer whichever way it asks.
    if (spool_type_ == QXHR_SPOOL_VSL3 && id == kParamGeometricAllowed) values[0] = 0;
    return 0;
  });
}

Result QxhrInstance::PrvPrepareReqResource() const {
  return store_.Int(kParamPrintModeIndex) ? 0 : QXHR_ERR_PARAM;
}

// The samples are pixels of the first conversion's image, their channels side by side also on a page of
// planes.
Result QxhrInstance::PrvGetIDFData1(void** output, const QXHR_IDF_INPUT& input) {
  const auto number = static_cast<size_t>(page_.conversions[0].image_index);
  const IMAGE_INFO& image = page_.images[number];
  // Must come before the size calculations, as halftoned pixels have no size in bytes.
  if (image.data_type == QXHR_DATA_HALFTONED) return 0;
  const auto channels = page_.image_codes[number].list();
  const auto colours = static_cast<int32_t>(
      std::ranges::count_if(channels, [](int32_t code) { return code != QXHR_CH_OBJECT_TYPES; }));
  const int32_t bytes = page_.HostSampleBytes(image);
  // The largest of three lengths. Pixels of 4 bytes with three colours and object types give
  // max(4, 3, 1) = 4; a page of planes with 1 byte a pixel and three colours gives max(1, 3, 1) =
  // 3. The 1 keeps the division below from dividing by zero.
  const int32_t step = std::max({page_.HostPixelBytes(image), colours * bytes, 1});
  // Less than one pixel, a negative size included, is no error: nothing is converted and the
  // pointers are not looked at.
  if (input.size < step) return 0;
  if (!input.data || !*output) return QXHR_ERR_INTERNAL;
  if (Result r = NeedJobCtrl()) return r;

  auto* to = static_cast<uint8_t*>(*output);
  const auto* from = static_cast<const uint8_t*>(input.data);
  // A rest shorter than a pixel is ignored: 10 bytes at a step of 4 convert two pixels. If a pixel
  // fails, the inks of those before it stay in the output.
  for (int32_t left = input.size / step; left > 0; --left, from += step) {
    std::array<uint8_t, kMaxCodes> pixel{};  // the module takes 8 bits a channel
    for (int32_t i = 0; i < colours; ++i)
      pixel[static_cast<size_t>(i)] = bytes == 1 ? from[i] : ReduceSample(from + 2 * i, kNearestLevel);
    if (Result r = PageCtrl().GetIDFData1(to, pixel.data())) return r;
    to += page_.conversions[0].out_ink_num;
  }
  return 0;
}

Result QxhrInstance::PrvGetIDFData2(int32_t* dg_lut0, int32_t* dg_lut255, int32_t* dg_sml0,
                                    int32_t* dg_sml255, int32_t* count) {
  *count = 0;
  int32_t id;
  // With null values the store only fills in the count. If the identifier is not known the count
  // stays 0, and the result of the query itself is not looked at.
  if (store_.ConvertParamID(kDoubleGammaInks, &id) == 0) store_.GetValue(id, nullptr, count, true);
  *count = std::max(*count, 0);
  if (Result r = NeedJobCtrl()) return r;
  return PageCtrl().GetIDFData2(dg_lut0, dg_lut255, dg_sml0, dg_sml255, *count);
}
