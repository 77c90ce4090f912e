// Calibration resource and media profile are checked as soon as the host writes them, so that a wrong file is
// refused by the call that brought it. kParamCalibrationMatches says whether the two were made for each
// other.
#include <algorithm>
#include <cstring>
#include <optional>

#include "common/byte_reader.h"
#include "common/calibration_file.h"
#include "core/params/param_store.h"

namespace qxhr {
namespace {

constexpr size_t kProfileHeaderOffset = 292;  // copy of the ICC header of the profile it was made for
constexpr size_t kProfileNameOffset = 420;
constexpr size_t kProfileNameSize = 256;
constexpr size_t kIccHeaderSize = 128;

using Bytes = std::span<const uint8_t>;

// Null: valid; else the message, which may be empty.
const char* CalibrationFault(Bytes calibration) {
  switch (FormOfCalibration(calibration)) {
    case CalibrationForm::kTooShort:
      return "";
    case CalibrationForm::kUnknown:
      return "CALIB:Calib Resource is illegal data.!\n";
    default:
      return nullptr;
  }
}

// What is read of an ICC profile.
class IccProfileView {
 public:
  explicit IccProfileView(Bytes bytes) : icc_(bytes, std::endian::big) {}

  bool IsPrinterProfile() const { return icc_.size() >= kIccHeaderSize && Field(12) == "prtr"; }
  uint32_t size() const { return icc_.U32(0); }
  std::string color_space() const { return Field(16); }
  std::vector<uint16_t> create_date() const {
    std::vector<uint16_t> date;
    for (size_t i = 0; i < 6; ++i) date.push_back(icc_.U16(24 + 2 * i));
    return date;
  }

  // The last description, with its terminator. Tags that lead out of the profile are skipped.
  std::optional<Bytes> description() const {
    constexpr size_t kTags = kIccHeaderSize + 4, kTagSize = 12, kText = 12;
    std::optional<Bytes> text;
    if (icc_.size() < kTags) return text;
    const uint32_t count =
        std::min<uint32_t>(icc_.U32(kIccHeaderSize), static_cast<uint32_t>((icc_.size() - kTags) / kTagSize));
    for (const ByteReader tag : icc_.Records(kTags, count, kTagSize)) {
      const uint64_t at = tag.U32(4);
      if (tag.U32(0) != 0x64657363 /* desc */ || !icc_.Holds(at, kText)) continue;
      const uint32_t length = icc_.U32(at + 8);
      if (icc_.Holds(at + kText, length)) text = icc_.Bytes(at + kText, length);
    }
    return text;
  }

 private:
  std::string Field(size_t offset) const {
    const Bytes bytes = icc_.Bytes(offset, 4);
    return {bytes.begin(), bytes.end()};
  }
  ByteReader icc_;
};

const char* ProfileFault(Bytes profile, const std::vector<int32_t>& colour_kinds) {
  const IccProfileView view(profile);
  if (!view.IsPrinterProfile()) return "CALIB:Media Profile is illegal data.!\n";
  const auto accepts = [&](int32_t kind) {
    return std::any_of(colour_kinds.begin(), colour_kinds.end(),
                       [&](int32_t k) { return k == kind || k == -kind; });
  };
  const std::string space = view.color_space();
  if ((space == "CMYK" && !accepts(QXHR_DATA_CMYK)) || (space == "RGB " && !accepts(QXHR_DATA_RGB)))
    return "CALIB:Media Profile is illegal data(color spase).!\n";
  return nullptr;
}

// Null: the calibration was made for this profile. Both are valid.
const char* MatchFault(Bytes calibration, Bytes profile) {
  if (FormOfCalibration(calibration) == CalibrationForm::kPackedTable) return nullptr;  // has no heading
  const IccProfileView theirs(calibration.subspan(kProfileHeaderOffset, kIccHeaderSize));
  const IccProfileView ours(profile);
  if (!theirs.IsPrinterProfile() || theirs.color_space() != ours.color_space())
    return "CALIB:Color Space of Profile is different in Calib Resouce and Profile!\n";
  if (theirs.size() != ours.size())
    return "CALIB:File size of Profile is different in Calib Resouce and Profile!\n";
  if (theirs.create_date() != ours.create_date())
    return "CALIB:Create date of Profile is different in Calib Resouce and Profile!\n";

  Bytes name = calibration.subspan(kProfileNameOffset, kProfileNameSize);
  const size_t length = strnlen(reinterpret_cast<const char*>(name.data()), name.size());
  if (length > 0) name = name.first(std::min(length + 1, name.size()));
  static constexpr uint8_t kNoName[kProfileNameSize] = {};
  const Bytes description = ours.description().value_or(Bytes(kNoName));
  if (!std::equal(name.begin(), name.end(), description.begin(), description.end()))
    return "CALIB:File name of Profile is different in Calib Resouce and Profile!\n";
  return nullptr;
}

}  // namespace

// Only the parameter just written can be refused; it keeps its value all the same.
Result CPRTInfoSet::CheckCalibration(int32_t written) {
  StoreNumber(kParamCalibrationMatches, 0);
  const Bytes calibration = Reader().Bytes(kParamCalibration);
  const Bytes profile = Reader().Bytes(kParamMediaProfile);

  const char* fault = calibration.empty() ? nullptr : CalibrationFault(calibration);
  const bool calibration_good = !calibration.empty() && !fault;
  if (fault && written == kParamCalibration) {
    message_ = fault;
    return QXHR_ERR_PARAM_OUTRANGE;
  }
  if (profile.empty()) return 0;
  if ((fault = ProfileFault(profile, Ints(kParamSupportedDataTypes)))) {
    if (written != kParamMediaProfile) return 0;
    message_ = fault;
    return QXHR_ERR_PARAM_OUTRANGE;
  }
  if (!calibration_good) return 0;
  if ((fault = MatchFault(calibration, profile)))
    message_ = fault;
  else
    StoreNumber(kParamCalibrationMatches, 1);
  return 0;
}

}  // namespace qxhr
