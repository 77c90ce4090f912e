// Building and ending an instance, and its job.
#include "core/api/instance.h"

#include <algorithm>
#include <cstring>

#include "common/file_io.h"
#include "common/logger.h"
#include "common/platform.h"

using namespace qxhr;

namespace {

// Carries an instance from a settings file to a running job controller, through jobs and repeats,
// and back to its end. Initialize reads the file into paths and numbers, opens the logs, loads the
// print modes, fills the parameter store, settles the spool type and then has the job controller
// made; later steps use what earlier ones left in the members, so the order matters. The job and
// repeat calls go through Run, which commits a new order state once the work has succeeded.
// DeleteInstance takes the parts down in turn: geometric page, job controller, then worker
// threads.
constexpr char kCoreVersion[] = "1.0.0";
constexpr int64_t kCoreVersionNumber = 300;
constexpr size_t kLongestSettingsPath = 259;

// Settings of the unnamed section that go straight into parameters.
constexpr struct {
  const char* key;
  int32_t id;
} kNumbers[] = {{"HT_ThreadNum", kParamThreadCount},
                {"NM_SpoolBufferSize", kParamSpoolBufferSize},
                {"LogLevel", kParamLogLevel}},
  kPaths[] = {{"CR", kParamCommandResource}, {"PM", kParamPrintModeFile},   {"HR", kParamHalftoneResource},
              {"HT", kParamHalftoneModule},  {"NM", kParamNozzleMapModule}, {"MR", kParamNozzleMapResource},
              {"UC", kParamPathUc},          {"YS", kParamPathYs},          {"YR", kParamPathYr},
              {"SL", kParamPathSl},          {"SR", kParamPathSr},          {"TM", kParamPathTm},
              {"TR", kParamPathTr},          {"JM", kParamPathJm},          {"OR", kParamLogRoot},
              {"IB", kParamImageDumpRoot},   {"AM", kParamInkModule},       {"AR", kParamInkResource}};

struct Settings {
  std::string folder;
  std::vector<PathSetting> paths;
  std::vector<IntSetting> values;
};

// `spool_type` is the caller's; -1 leaves it to the file.
Settings ReadSettings(const IniFile& file, const std::string& path, int32_t spool_type) {
  Settings settings{FolderOf(path), {}, {}};
  // -1 stands for a missing key, so a negative number in the file counts as missing too:
  // LogLevel=-3 adds nothing, while LogLevel=0 is passed on.
  for (const auto& number : kNumbers)
    if (const int32_t value = file.Int(number.key, -1); value >= 0)
      settings.values.emplace_back(number.id, value);
  if (spool_type == QXHR_SPOOL_DEFAULT) spool_type = std::max(file.Int("DefSpoolType", -1), -1);
  if (spool_type != QXHR_SPOOL_DEFAULT) settings.values.emplace_back(kParamSpoolType, spool_type);

  settings.paths.emplace_back(kParamSettingsFolder, settings.folder);
  for (const auto& key : kPaths) {  // "PM5" serves spool type 5 alone, before "PM"
    // The numbered key uses the type as known so far, from the caller or DefSpoolType. A type that
    // SelectSpoolType picks later doesn't come back here.
    std::string value = file.Path(key.key + std::to_string(spool_type), settings.folder);
    if (value.empty()) value = file.Path(key.key, settings.folder);
    if (!value.empty()) settings.paths.emplace_back(key.id, value);
  }
  return settings;
}

const std::string* FindPath(const std::vector<PathSetting>& paths, int32_t id) {
  for (const PathSetting& path : paths)
    if (path.first == id) return &path.second;
  return nullptr;
}

}  // namespace

Result QxhrInstance::Fail(Result code, const std::string& text) {
  if (!HostCall::Find(store_)) trace_.SetErrorText(text);
  return code;
}

// Refuses operations that drive the job while a host call is running, since one is already under
// way. On the spooler's thread reading alone is left; otherwise order_ decides.
bool QxhrInstance::Allows(Operation operation) const {
  const HostCall* const call = HostCall::Find(store_);
  if (call && DrivesJob(operation)) return false;
  // On the spooler's thread the job goes on meanwhile.
  if (call && call->thread() == HostCall::kSpoolers) return operation == Operation::kRead;
  return order_.Allows(operation);
}

Result QxhrInstance::Initialize(const char* settings_path, int32_t spool_type, void* spool_func, void* user) {
  IniFile file;
  const bool readable = settings_path && file.Load(settings_path);
  if (const std::string timing_file = file.Text("Time"); !timing_file.empty()) {
    timing_.Enable(timing_file);
    page_.timing_log = &timing_;
  }
  timing_.Mark("QXHR_CreateInstance \t In");
  spool_type_ = spool_type;
  trace_.ClearErrorText();

  // Stays empty when the file can't be read. The logs still open then, at their default roots,
  // before the failures below are reported.
  Settings settings;
  if (readable) settings = ReadSettings(file, settings_path, spool_type);
  OpenLogs(settings.paths);
  if (!settings_path) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "ini file path is QX_NULL");
  if (!readable)
    return Fail(Result{QXHR_ERR_FILE_OPEN} | kFromSettings,
                MessageText("inifile not open ->%s\n", settings_path));
  if (std::strlen(settings_path) > kLongestSettingsPath)
    return Fail(QXHR_ERR_BUFFER_SHORT, "inifile path GetLength fail\n");
  if (Result r = LoadPrintModes(settings.paths)) return r;

  store_.Connect(&table_, &pmi_);
  if (Result r = store_.Initialize(&settings.paths, settings.values)) return Fail(r, store_.message());
  // From here on spool_type_ is a settled type and no longer the caller's -1; the resource path,
  // the page and the job controller below depend on that.
  if (Result r = SelectSpoolType(spool_func)) return r;
  ReadCommandResourcePath(file, settings.folder);

  page_.store = &store_;
  page_.spool_type = spool_type_;
  job_ = make_job_ctrl_(spool_type_, store_, trace_, workers_, page_);
  if (!job_) return Fail(QXHR_ERR_MEMORY, "new fail (Job Controler)\n");
  // Comes before job_->Initialize, so that the controller starts with the final spool type and
  // buffer size in the store.
  WriteOwnParams();
  if (const int32_t level = store_.IntOr(kParamLogLevel, 0))
    ReadLogSettings(trace_.logger(), static_cast<uint32_t>(level));

  if (Result r = job_->Initialize(spool_func, user)) return r;
  // Reached only when every step has succeeded; a creation that fails leaves the order state as it
  // was.
  order_.Commit(Operation::kCreate);
  timing_.Mark("QXHR_CreateInstance \t Out");
  return 0;
}

// The settings file's folders serve where the default ones can't be used.
void QxhrInstance::OpenLogs(const std::vector<PathSetting>& paths) {
  const std::string* log_root = FindPath(paths, kParamLogRoot);
  const std::string* dump_root = FindPath(paths, kParamImageDumpRoot);
  if (!trace_.Open(kDefaultLogRoot) && log_root) trace_.Open(*log_root);
  if (!CreateDumpFolders(trace_.logger(), kDefaultDumpRoot) && dump_root)
    CreateDumpFolders(trace_.logger(), dump_root->c_str());
}

Result QxhrInstance::LoadPrintModes(const std::vector<PathSetting>& paths) {
  const std::string* path = FindPath(paths, kParamPrintModeFile);
  if (!path) return Fail(QXHR_ERR_FILE_OPEN, "PMI path is not in the INI file\n");
  if (Result r = pmi_.Load(path, nullptr)) return Fail(r, "PMI path or PMI file analysis error\n");
  return 0;
}

// Settles the type in steps: the caller's, then the store's parameter, then the first page-output
// type in `allowed`, else QXHR_SPOOL_COMMANDS. The list's order decides, not the number:
// {QXHR_SPOOL_DIRECT_7, QXHR_SPOOL_VSL3} gives QXHR_SPOOL_DIRECT_7. Whatever its source, the type
// has to be in `allowed`, and spool_type_ changes only once the checks have passed.
Result QxhrInstance::SelectSpoolType(const void* spool_func) {
  std::vector<int32_t> allowed = store_.Ints(kParamAllowedSpoolTypes);
  if (allowed.empty())
    allowed = {QXHR_SPOOL_COMMANDS, QXHR_SPOOL_STAGED, QXHR_SPOOL_INK_AMOUNTS, QXHR_SPOOL_HALFTONE};

  int32_t type = spool_type_;
  if (type == QXHR_SPOOL_DEFAULT) type = store_.IntOr(kParamSpoolType, QXHR_SPOOL_DEFAULT);
  if (type == QXHR_SPOOL_DEFAULT) {
    const auto is_direct = [](int32_t t) { return t >= QXHR_SPOOL_VSL3 && t <= QXHR_SPOOL_DIRECT_7; };
    const auto direct = std::find_if(allowed.begin(), allowed.end(), is_direct);
    type = direct == allowed.end() ? QXHR_SPOOL_COMMANDS : *direct;
  }
  if (!Contains(allowed, type))
    return Fail(QXHR_ERR_PARAM_OUTRANGE, MessageText("spool_func_type(%d) is not support\n", type));
  if (!spool_func) return Fail(QXHR_ERR_PARAM_NOT_SUPPORT, "spool func is QX_NULL");
  spool_type_ = type;
  return 0;
}

// Page outputs have command resources of their own.
void QxhrInstance::ReadCommandResourcePath(const IniFile& settings, const std::string& folder) {
  // Indexed by the distance from QXHR_SPOOL_VSL3, so the keys must keep the order of the types:
  // that type itself reads C3. A path found here replaces the one from CR; with none, that one
  // stays.
  constexpr const char* kKeys[] = {"C3", "CD", "CU"};
  if (spool_type_ < QXHR_SPOOL_VSL3 || spool_type_ > QXHR_SPOOL_DIRECT_7) return;
  const std::string path = settings.Path(kKeys[spool_type_ - QXHR_SPOOL_VSL3], folder);
  if (!path.empty()) store_.SetText(kParamCommandResource, path);
}

// Parameters that the instance itself knows; the print-mode file need not define all of them.
void QxhrInstance::WriteOwnParams() {
  store_.SetNumber(kParamSpoolType, spool_type_);
  store_.SetNumber(kParamCoreVersionNumber, kCoreVersionNumber);
  store_.SetText(kParamCoreVersion, kCoreVersion);
  if (spool_type_ == QXHR_SPOOL_DIRECT_6) store_.SetNumber(kParamSpoolBufferSize, 0);  // no callback thread
  int32_t modes = 0;
  store_.EnumPmIndex(nullptr, &modes);  // counts them anew: the spool type decides which there are
}

Result QxhrInstance::NeedJobCtrl() {
  return job_ ? 0 : Fail(QXHR_ERR_INTERNAL, "JobCtrl is QX_NULL (Job Controler)\n");
}

Result QxhrInstance::DeleteInstance() {
  // From within the host's own function, the controller that is still at work would be destroyed
  // under it. The bare code leaves the interrupted operation's text alone.
  if (HostCall::Find(store_)) return QXHR_ERR_CALL_ORDER;
  timing_.Mark("QXHR_DeleteInstance \t In");
  trace_.ClearErrorText();
  if (Result r = NeedJobCtrl()) return r;
  geometric_.reset();
  const Result r = job_->Terminate();
  // The controller goes before the threads, as it was handed workers_. A failure of Terminate
  // doesn't stop this; its code is returned at the end, and a second call finds no controller.
  job_.reset();
  workers_.EndThreads();  // a failure keeps the instance
  timing_.Mark("QXHR_DeleteInstance \t Out");
  timing_.Write();
  return r;
}

Result QxhrInstance::StartJob() {
  return Run(Operation::kStartJob, "QXHR_StartJob", [&]() -> Result {
    if (Result r = NeedJobCtrl()) return r;
    if (Result r = store_.SetNumber(kParamFirstLayerDone, 0)) return r;
    return job_->StartJob();  // the last step that can fail: the printer is told once that a job starts
  });
}

Result QxhrInstance::EndJob() {
  return Run(Operation::kEndJob, "QXHR_EndJob", [&]() -> Result {
    if (Result r = NeedJobCtrl()) return r;
    if (Result r = job_->EndJob()) return r;
    // Reached only when the controller has ended the job; after a failure the old values stay and
    // the order state is unchanged.
    table_.ReleaseOldValues();
    return 0;
  });
}

Result QxhrInstance::StartRepeatMode() {
  return Run(Operation::kStartRepeat, "QXHR_StartRepeatMode", [&]() -> Result {
    const auto supported = store_.Int(kParamRepeatSupported);
    // No text is set here, where the parameter is missing altogether; a value of 0 gets its own
    // message below.
    if (!supported) return QXHR_ERR_CALL_ORDER;
    if (*supported == 0)
      return Fail(QXHR_ERR_CALL_ORDER, "Repeatitive Print Mode is not supported in this model.\n");
    if (Result r = NeedJobCtrl()) return r;
    if (Result r = job_->StartRepeat()) return r;
    // Set once the controller has entered repeat mode; EndRepeatMode and StartJob put it back to
    // 0.
    return store_.SetNumber(kParamFirstLayerDone, 1);
  });
}

Result QxhrInstance::DoRepeat() {
  return Run(Operation::kDoRepeat, "QXHR_DoRepeat", [&]() -> Result {
    if (Result r = NeedJobCtrl()) return r;
    // Parameters may have been written since the last repeat, so the dependent ones are worked out
    // again before the controller goes on.
    if (Result r = store_.ApplyDependentParams()) return Fail(r, "Internal parameter setting error\n");
    return job_->DoRepeat();
  });
}

Result QxhrInstance::EndRepeatMode() {
  return Run(Operation::kEndRepeat, "QXHR_EndRepeatMode", [&]() -> Result {
    if (Result r = NeedJobCtrl()) return r;
    if (Result r = job_->EndRepeat()) return r;
    return store_.SetNumber(kParamFirstLayerDone, 0);
  });
}
