/*
 * Turns the core's page starts and bands into engine calls. A page start is gathered into
 * JobParams, which decides whether the open page goes on, the running job gets another page, or a
 * new job replaces it. The page's geometry is written back into the core's parameters, and bands
 * are then passed on as arrays of line pointers. Initialize has to come first, because drawing and
 * flushing work on the job it leaves behind. page_top_ and next_line_ tie the host's line numbers
 * to those of the engine's page, and failures end in Report, which keeps their text.
 */
#include "nozzlemap/context.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>

#include "common/file_io.h"
#include "common/logger.h"
#include "common/print_heads.h"
#include "common/table_codec.h"
#include "common/tdff.h"

namespace qxhr {
namespace {

constexpr int32_t kItems = 0x40000016;  // container chunk that holds the items by id
constexpr Result kFromEngine = Result{QXHR_ERR_INTERNAL} | Result{kFromOutput};
constexpr int32_t kDefaultBaseUnit = 14400, kDefaultBaseResolution = 2880;
constexpr double kBorder = 5.0, kInch = 25.4;  // mm; from the paper's edge that the printer counts on

// Cuts towards zero once the range is known to fit. The negated comparison also refuses NaN, which
// compares false with everything; casting such a value would be undefined.
int32_t Whole(double value) {
  if (!(std::abs(value) < INT32_MAX)) throw QxhrException(QXHR_ERR_INTERNAL, "page too large");
  return static_cast<int32_t>(value);
}

// The print-mode file gives the page no such parameter, or no value that serves.
QxhrException BadParam(int32_t id) {
  return {QXHR_ERR_INTERNAL, MessageText("print-mode file: no usable value of parameter %d", id)};
}

// Texts of the engine's small codes; the ranges are 1 to 100, 101 to 200 and so on.
const char* EngineText(int code) {
  constexpr const char* kTexts[] = {"Core Module Error",
                                    "Resource Module Error",
                                    "Logic Engine Module Error",
                                    "VSL Command Module Error",
                                    "Raster data Buffering Module Error",
                                    "Decompress Module Error",
                                    "Simple Trandform Module Error",
                                    "Simple Trandform Resource Module Error",
                                    "API Error"};
  // Code 100 gives 99 / 100 = 0 and code 101 gives 1. Code 0 would land in the first range as
  // well, since -1 / 100 is cut to 0, so the lower bound is tested apart. Five-digit codes such as
  // 10111 lie beyond the table and get the fallback text.
  const size_t range = (code - 1) / 100;
  return code >= 1 && range < std::size(kTexts) ? kTexts[range] : "Unknown Error";
}

}  // namespace

std::vector<uint8_t> CNmResourceHolder::Read(int32_t id) const {
  TdffFile file;
  TdffValue value;
  // A file that can't be opened and an item that isn't in it look the same to the caller.
  if (file.OpenFile(path_) || file.root().GetValue({kItems, id}, value)) return {};
  return std::move(value.data);
}

Result CNmifContext::Initialize(NMIF_INIT_PARAM& init) {
  log_ = init.log;
  api_log_.Open(log_);
  api_log_.EnterInitialize(init);
  error_text_.clear();
  // One byte stays reserved for the closing zero. A null buffer, or a size of 1 or less, gives 0,
  // and then the buffer isn't touched at all.
  const size_t room = init.errText && init.errTextSize > 0 ? size_t(init.errTextSize) - 1 : 0;
  if (room) init.errText[0] = 0;  // when memory runs out, no earlier failure's text is left
  Result result = 0;
  try {
    result = StartPage(init);
  } catch (const QxhrException& e) {
    result = Report(e.code(), e.what());
  }
  if (room) init.errText[error_text_.copy(init.errText, room)] = 0;
  if (result == 0) api_log_.Leave(0);
  return result;
}

// The order matters: GoesOn and the conversion of the paper's rest compare the new page with
// params_, which must therefore still describe the old job until both are done.
Result CNmifContext::StartPage(NMIF_INIT_PARAM& init) {
  core_ = ParamReader(init.m_getValueParam, init.m_getValueFunc);
  engine_kind_ = core_.IntOr(kParamNozzleMapEngine, engine_kind_);

  const JobParams params = CollectJobParams(init);
  raster_out_ = init.rasterOut;
  raster_out_param_ = init.rasterOutParam;
  const bool continuous = core_.IntOr(kParamBannerMode, 0) != 0;
  if (continuous && GoesOn(params, init)) {
    // The job keeps its h_size, which GoesOn found wide enough; the row length follows the new
    // page because DrawBand cuts lines to it.
    params_.row_bytes = params.row_bytes;
    init.bandHeight = band_height_;
    return WriteGeometry(init, params.length);
  }
  // Other pages begin below the open one, on the same paper: a job takes over where the last one leaves off.
  std::optional<int64_t> paper_rest;
  page_top_ = 0;
  if (job_ && (job_->state() == kNmPageOpen || job_->state() == kNmPageFailed)) {
    if (const Result r = CallEndPage()) return r;
    if (continuous && !params.core_moves_paper) {
      // The rest is counted in lines of the old job, so it has to be read before that job is
      // replaced. A rest of 301 lines at 600 becomes 151 at 300, rounded up.
      paper_rest = Whole(std::ceil(double(job_->PaperRest()) * params.resolution_y / params_.resolution_y));
      page_top_ = next_line_;
    }
  }
  // Until a band is drawn, the next page on this paper would begin where this one does.
  next_line_ = page_top_;
  // Equal parameters aren't enough: a core job whose page failed ends up in kNmJobFailed and takes
  // no further page, so it is replaced too.
  if (!job_ || params != params_ || job_->state() != kNmJobOpen) {
    if (job_) CallEndJob();
    const bool new_resource =
        params.resource_id != params_.resource_id || params.resource_path != params_.resource_path;
    params_ = params;
    // Comes after the old job's end, because the engine fetches its items through holder_. A
    // change of other parameters keeps the holder and spares reading the file again.
    if (new_resource) holder_.reset();
    // params_ already names the new file if loading fails, so the next page start may see no
    // change; the empty holder is what makes it try again.
    if (!holder_)
      if (const Result r = LoadResource()) return r;
    if (const Result r = StartJob()) return r;
  }
  job_->BeginBelow(paper_rest);
  if (params_.core_moves_paper) {
    const NmWriterFlags no_moves{1, 0};
    if (const Result r = CallSetValue(kNmWriterFlags, &no_moves)) return r;
  }
  if (const Result r = WriteGeometry(init, params.length)) return r;
  return StartAfterJob(init);
}

// The open page takes any number of lines that are no wider than it was made for.
bool CNmifContext::GoesOn(const JobParams& next, const NMIF_INIT_PARAM& init) const {
  if (!job_ || job_->state() != kNmPageOpen) return false;
  // The two lengths that may differ are taken from the open page, and the rest must match. Taking
  // the larger h_size lets narrower pages pass: 500 against a job of 600 gives 600 and is equal,
  // while 700 stays 700 and isn't. The ink codes must match too, as the engine's page was started
  // with them.
  JobParams open = next;
  open.length = params_.length;
  open.row_bytes = params_.row_bytes;
  open.h_size = std::max(next.h_size, params_.h_size);
  return open == params_ && std::equal(init.ht_inkCode, init.ht_inkCode + init.inkNum, ink_codes_);
}

int32_t CNmifContext::Required(int32_t id) const {
  const auto value = core_.Int(id);
  // The resolutions read this way serve as divisors, so zero and negative values count as missing.
  if (!value || *value <= 0) throw BadParam(id);
  return *value;
}

// Changes nothing in the context, so a throw from here leaves the running job as it was.
CNmifContext::JobParams CNmifContext::CollectJobParams(const NMIF_INIT_PARAM& init) const {
  if (!init.p_image_info || init.ht_image_info_num < 1 || !init.p_base_info || !init.ht_inkCode ||
      !init.rasterOut)
    throw QxhrException(QXHR_ERR_INTERNAL, "no page description");
  const IMAGE_INFO& image = init.p_image_info[0];
  if (image.image_res_x <= 0 || image.image_res_y <= 0)
    throw QxhrException(QXHR_ERR_INTERNAL, "image without resolution");

  JobParams params;
  params.core_job = engine_kind_ == 1;
  params.resolution_x = Required(kParamPrintResX);
  params.resolution_y = Required(kParamPrintResY);
  const int32_t page_x = Required(kParamPageResX), page_y = Required(kParamPageResY);
  // Can't go through Required, since a margin of 0 is valid; just a missing one is refused.
  const auto top = core_.Int(kParamTopMargin);
  if (!top) throw BadParam(kParamTopMargin);

  const double scale = double(params.resolution_x) / image.image_res_x;
  params.bits = Required(kParamHalftoneBitsPerColor);
  // Rounds up twice, to whole dots and then to whole bytes: 1000.5 dots of 2 bits become 1001
  // dots, 2002 bits and 251 bytes. The product is taken in 64 bits, and Whole checks what comes
  // out.
  const auto bytes = [&](double dots) {
    return Whole(double((int64_t{Whole(std::ceil(dots))} * params.bits + 7) / 8));
  };
  params.h_size = params.row_bytes = bytes(image.image_size_x * scale);
  if (core_.IntOr(kParamBannerMode, 0) != 0)  // wider pages may follow
    params.h_size =
        std::max(params.h_size, bytes(double(init.p_base_info->paper_size_x) * params.resolution_x / page_x));
  // The simple transform's length includes the top margin, converted to image lines: 100 units at
  // 600 are 50 lines at 300. The core job counts the image alone.
  const int64_t lines =
      params.core_job ? image.image_size_y : int64_t{*top} * image.image_res_y / page_y + image.image_size_y;
  params.length = Whole(double(NmDivideUp(lines * params.resolution_y, image.image_res_y)));
  params.left_offset =
      Whole(std::ceil(double(int64_t{init.leftMargin} * image.image_res_x / page_x) * scale));
  // One plane for each ink of each group, so 4 inks in 2 groups make 8. Multiplying as double lets
  // Whole catch a product that an int32_t couldn't hold.
  params.ink_num = Whole(double(init.inkNum) * init.p_base_info->out_group_info_num);
  params.repeat_mode = init.m_repeatModeFlg;
  params.head_no = init.headNo;
  params.core_moves_paper = HeadCount(core_) >= 2;

  params.resource_path = core_.Text(kParamNozzleMapResource);
  if (params.resource_path.empty()) params.resource_path = core_.Text(kParamHalftoneResource);
  // Each kind of job reads just the settings it uses. The others keep their defaults, so a change
  // in them doesn't make the parameters differ and cost a new job.
  if (params.core_job) {
    params.unit = core_.IntOr(kParamPrintUnit, 0);
    params.paper_source = PaperSource(core_);
    params.resource_id = core_.IntOr(kParamNozzleMapResourceId, kNmHeadItem);
    if (params.resource_id == 0) params.resource_id = kNmHeadItem;
  } else {
    params.form = uint8_t(core_.IntOr(kParamNozzleMapForm, 0));
    params.head_offsets = core_.Ints(kParamHeadOffsets);
  }
  return params;
}

// Opens the resource file of params_ and, for the core job, unpacks its item. An item that is missing is the
// engine's to report.
Result CNmifContext::LoadResource() {
  if (params_.resource_path.empty())
    throw QxhrException(QXHR_ERR_PARAM, "settings file: no nozzle-mapping resource");
  auto holder = std::make_unique<CNmResourceHolder>(params_.resource_path);
  if (params_.core_job) {
    std::vector<uint8_t> item = holder->Read(params_.resource_id);
    if (!item.empty())
      if (const Result r = Unpack(item)) return r;
    holder->KeepHeadItem(std::move(item));
  }
  // Reached only when the item was read and unpacked; after a failure holder_ stays empty.
  holder_ = std::move(holder);
  return 0;
}

// Leaves a plain item as it is, and a damaged one to the engine.
Result CNmifContext::Unpack(std::vector<uint8_t>& item) {
  uint64_t size = 0;
  const int packed = UnpackedNozzleSize(item, &size);
  api_log_.EnterResourceSize(item, size);
  api_log_.Leave(packed);
  if (packed != 0) return 0;
  std::vector<uint8_t> plain;
  api_log_.EnterUnpack(item, &plain, size);
  const int code = UnpackNozzleResource(item, &plain);
  api_log_.Leave(code);
  // Also replaces the item when unpacking fails, which does no harm because LoadResource then
  // returns without keeping it.
  item = std::move(plain);
  return ReportEngineError(code);
}

Result CNmifContext::StartJob() {
  constexpr int kMostInks = 32;
  static constexpr int8_t kNoShifts[kMostInks] = {};
  // The upper bound is the size of kNoShifts, which the engine gets without a length. It also
  // keeps the count within int16_t and within ink_codes_.
  if (params_.ink_num < 1 || params_.ink_num > kMostInks) return ReportEngineError(10111);

  // Looks up the output function at the time of the call instead of copying it, since a job can
  // outlive the page start that set it. The context's own address is the parameter, so the context
  // must not move while the job lives.
  environment_.raster_out = [](void* context, const uint8_t* data, int32_t length, uint8_t flag) {
    const auto& self = *static_cast<const CNmifContext*>(context);
    return self.raster_out_(self.raster_out_param_, data, length, flag);
  };
  environment_.raster_out_param = this;
  environment_.resource = [this](int32_t key) { return holder_->Get(key); };

  const NM_IDENTIFIER identifier{0, params_.paper_source, 1, 7, params_.unit};
  const NM_PRINTDATA_INFO data{params_.h_size, params_.length, int16_t(params_.ink_num)};
  const NM_OPTION option{0, kNoShifts, params_.core_job ? 0 : kNmSimpleTransform, 0, nullptr};
  NM_VALUE value{};
  if (const Result r = CallStartJob(identifier, data, option, value)) return r;
  if (params_.core_job) return 0;
  // Set once for the job; both the form and the head numbers are part of JobParams, so a change in
  // them starts a new job.
  if (const Result r = CallSetValue(kNmRasterForm, &params_.form)) return r;
  return SetHeadNumbers();
}

Result CNmifContext::SetHeadNumbers() {
  const std::vector<int32_t>& offsets = params_.head_offsets;
  std::vector<uint8_t> heads(params_.ink_num, uint8_t(params_.head_no));
  if (offsets.empty()) return CallSetValue(kNmHeadNumber, heads.data());
  // Inks without an offset keep the plain head number, and surplus offsets are ignored: head 2
  // with offsets 0 and 1 for four inks gives 2, 3, 2, 2. The bytes wrap, so an offset of -1 turns
  // 2 into 1.
  for (size_t i = 0; i < std::min(heads.size(), offsets.size()); ++i) heads[i] += uint8_t(offsets[i]);
  const NmHeadNumbers record{int16_t(heads.size()), heads.data()};
  return CallSetValue(kNmHeadNumbers, &record);
}

// The core's store shows a scalar as its value and a flag that says it was set.
void CNmifContext::Write(int32_t id, int64_t value, bool with_flag) const {
  const ParamReader::Raw raw = core_.Get(id);
  // A parameter that the store doesn't show is skipped without an error, so a write can't create
  // one.
  if (!raw.data || raw.type <= 0) return;
  const int32_t words[2] = {int32_t(value), 1};
  std::memcpy(const_cast<uint8_t*>(raw.data), words, with_flag ? sizeof(words) : sizeof(words[0]));
}

// Finds the resolution that all others divide and writes how many of its units their dots have.
int64_t CNmifContext::SetResolutionBase(int64_t a, int64_t b, int64_t c) {
  int64_t base = std::max(a, b);
  if (!params_.core_job) {
    int32_t source = kParamBaseResolution;
    base = core_.IntOr(source, 0);
    if (base <= 0) base = core_.IntOr(source = kParamDotBaseUnit, 0);
    if (base <= 0) base = kDefaultBaseResolution;
    // A base that isn't a multiple of both is replaced by their least common multiple: 2880
    // doesn't fit 600, so 600 and 1200 give 1200. Dividing before multiplying keeps the product
    // small.
    if (base % a || base % b) {
      base = Whole(double(a / std::gcd(a, b) * b));
      // Goes back to where the base was read from. If that was kParamDotBaseUnit, or the default
      // was used, WriteGeometry later takes its dot ratios from this parameter.
      Write(source, base, source == kParamBaseResolution);
    }
  }
  Write(kParamCommandUnitPage, base / c);
  Write(kParamCommandUnitX, base / a);
  Write(kParamCommandUnitY, base / b);
  Write(kParamBaseResolution, base);
  return base;
}

// `length` is the page's own; the job may have been started for another one.
Result CNmifContext::WriteGeometry(const NMIF_INIT_PARAM& init, int64_t length) {
  // A missing bottom margin is taken to equal the top one. The core job's figures are in head
  // lines and need a started job to ask; the simple transform's stay in page units.
  const int64_t top = core_.IntOr(kParamTopMargin, 0), bottom = core_.IntOr(kParamBottomMargin, int32_t(top));
  const int64_t width = init.p_base_info->paper_size_x, height = init.p_base_info->paper_size_y;
  const int64_t page_x = Required(kParamPageResX), page_y = Required(kParamPageResY);
  int64_t command_x = params_.resolution_x, command_y = params_.resolution_y;
  if (params_.core_job) {
    NmGeometry head{};
    if (const Result r = CallGetValue(kNmGeometry, &head)) return r;
    const int64_t x = head.resolution_x, y = head.resolution_y;
    command_x = head.command_resolution_x;
    command_y = head.command_resolution_y;
    SetResolutionBase(y, x, y);
    const int64_t head_top = y * top / page_y, head_bottom = y * bottom / page_y;
    const int64_t head_height = NmDivideUp(height * y, page_y);
    // The printable height, but no less than the page's lines: 6600 head lines with margins of 100
    // each leave 6400, and a page of 7000 lines raises that to 7000.
    Write(kParamCommandPageLength, std::max(head_height - head_bottom - head_top, length));
    Write(kParamCommandTop, int64_t(double(y) * kBorder / kInch) - head.offarea_top32);
    // The engine's net length belongs to the length the job was started with. A job for 6000 lines
    // that goes on with a page of 6500 gets 500 added.
    const int64_t net_length = length - params_.length + head.net_length;
    Write(kParamCommandBottom, head.offarea_bottom32 + net_length + head_bottom);
    Write(kParamCommandPaperWidth, NmDivideUp(width * y, page_x));  // in the height's units
    Write(kParamCommandPaperHeight, head_height);
  } else {
    SetResolutionBase(command_y, command_x, page_x);
    Write(kParamCommandPageLength, height - bottom - top);
    Write(kParamCommandTop, top);
    Write(kParamCommandBottom, height - bottom);
    Write(kParamCommandPaperWidth, width);
    Write(kParamCommandPaperHeight, height);
  }
  const int32_t unit = core_.IntOr(kParamDotBaseUnit, kDefaultBaseUnit);
  // The engine may report a resolution of 0, and then the ratio keeps its old value. With the
  // default unit, 600 gives 24 and 1200 gives 12.
  if (command_x) Write(kParamDotRatioX, unit / command_x, false);
  if (command_y) Write(kParamDotRatioY, unit / command_y, false);
  Write(kParamCommandByte, core_.IntOr(kParamNozzleMapByte, 0));
  Write(kParamUnidirectional, core_.IntOr(kParamPrintBidirectional, 1) == 0);
  Write(kParamCommandZero, 0);
  return 0;
}

Result CNmifContext::StartAfterJob(NMIF_INIT_PARAM& init) {
  // Clears codes of an earlier page with more inks, since the engine gets the whole array.
  std::fill(std::begin(ink_codes_), std::end(ink_codes_), 0);
  if (params_.core_job) {
    std::copy_n(init.ht_inkCode, std::clamp(init.inkNum, 0, params_.ink_num), ink_codes_);
    return CallStartPage();
  }
  if (const Result r = CallSetValue(kNmBitLength, &params_.bits)) return r;
  if (const Result r = CallGetValue(kNmBandLines, &band_height_)) return r;
  init.bandHeight = band_height_;
  NmLayersInkCode layers{init.p_base_info->out_group_info_num, init.inkNum, init.ht_inkCode, params_.ink_num,
                         ink_codes_};
  if (const Result r = CallGetValue(kNmLayersInkCode, &layers)) return r;
  return CallStartPage();
}

Result CNmifContext::DoNozzleMap(const NMIF_DO_PARAM* band) {
  // Ending a page takes both the flag and the absence of data; a band that has data is drawn even
  // when the flag is set.
  api_log_.EnterDoNozzleMap(band);
  const Result result = !band                                ? Result{QXHR_ERR_PARAM}
                        : band->bPageEnd == 1 && !band->data ? CallEndPage()
                                                             : DrawBand(*band);
  api_log_.Leave(result);
  return result;
}

Result CNmifContext::DrawBand(const NMIF_DO_PARAM& band) {
  if (band.htLineNum <= 0) return 0;
  // The engine refuses a band without lines, and so one whose inks aren't the job's.
  const bool readable = band.data && band.inkNum == params_.ink_num;
  const int32_t line_bytes = readable ? std::max(band.size / band.inkNum, 0) : 0;
  lines_.clear();
  for (int32_t i = 0; readable && i < band.htLineNum; ++i)
    lines_.push_back(band.data + size_t(i) * line_bytes);
  const Result result = CallDrawData({readable ? lines_.data() : nullptr, band.inkOffset, band.htLineNum,
                                      band.startLine - page_top_, std::min(line_bytes, params_.row_bytes)});
  // A refused band doesn't move the place where a following page on the same paper would begin.
  if (result == 0) next_line_ = band.startLine + band.htLineNum;
  return result;
}

Result CNmifContext::MoveDown(int32_t line_count, int32_t position) {
  api_log_.Enter("NMIF_MoveDown");
  // The engine's code goes to the log by way of Report, while the caller gets the general error.
  const Result result = CallDrawData({nullptr, 0, line_count, position, 0}) ? Result{QXHR_ERR_INTERNAL} : 0;
  api_log_.Leave(result);
  return result;
}

// Closes the page and opens another of the same job with the same ink codes. No paper rest is
// passed on and both line counters return to 0, so the host counts its bands from 0 again.
Result CNmifContext::Flush() {
  if (const Result r = CallEndPage()) return r;
  job_->BeginBelow({});
  page_top_ = next_line_ = 0;
  return CallStartPage();
}

// A page that has already failed isn't ended here, and having no job counts as success.
Result CNmifContext::EndOpenPage() { return job_ && job_->state() == kNmPageOpen ? CallEndPage() : 0; }

void CNmifContext::Terminate() {
  api_log_.Enter("NMIF_Terminate");
  if (job_) CallEndJob();
  api_log_.Leave(0);
}

Result CNmifContext::CallStartJob(const NM_IDENTIFIER& identifier, const NM_PRINTDATA_INFO& data,
                                  const NM_OPTION& option, NM_VALUE& value) {
  api_log_.EnterStartJob(identifier, data, option);
  const int code = NM_StartJob(job_, &identifier, &data, &option, &value, environment_);
  api_log_.StartedJob(value);
  api_log_.Leave(code);
  return ReportEngineError(code);
}

void CNmifContext::CallEndJob() {
  api_log_.Enter("NM_EndJob");
  job_.reset();
  api_log_.LeaveEndJob();
}

Result CNmifContext::CallStartPage() {
  api_log_.EnterStartPage(ink_codes_);
  const int code = NM_StartPage(job_.get(), ink_codes_);
  api_log_.Leave(code);
  return ReportEngineError(code);
}

Result CNmifContext::CallEndPage() {
  api_log_.Enter("NM_EndPage");
  const int code = NM_EndPage(job_.get());
  api_log_.Leave(code);
  return ReportEngineError(code);
}

Result CNmifContext::CallDrawData(const NM_RASTERDATA& band) {
  api_log_.EnterDrawData(band);
  const int code = NM_DrawData(job_.get(), &band);
  api_log_.Leave(code);
  return ReportEngineError(code);
}

Result CNmifContext::CallGetValue(int32_t kind, void* record) {
  const int code = NM_GetValue(job_.get(), kind, record);
  api_log_.EnterGetValue(kind, record);  // after the call, so that it shows the answer
  api_log_.Leave(code);
  return ReportEngineError(code);
}

Result CNmifContext::CallSetValue(int32_t kind, const void* record) {
  api_log_.EnterSetValue(kind, record);
  const int code = NM_SetValue(job_.get(), kind, record);
  api_log_.Leave(code);
  return ReportEngineError(code);
}

Result CNmifContext::ReportEngineError(int code) {
  if (code == 0) return 0;
  // The result carries the number and the text shows it, too: 105 reads "Resource Module
  // Error(105)".
  return Report(kFromEngine | Result(code), MessageText("%s(%d)", EngineText(code), code));
}

Result CNmifContext::Report(Result code, const std::string& reason) {
  error_text_ = "NM : " + reason + "\n";
  SetErrorText(log_, error_text_.c_str());
  return code;
}

}  // namespace qxhr
