// A folder with every file that an instance needs besides its modules, removed at the end of the test. The
// resources are empty: they carry their type and nothing else.
//
//   InstanceFolder folder(SmallestPrintModeFile(), {{"HT", halftone_module}, {"NM", nozzle_map_module}});
//   QXHR_CreateInstance(&handle, folder.settings().c_str(), ...);
#pragma once

#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "common/instance_file_maker.h"

namespace qxhr {

class InstanceFolder {
 public:
  using Keys = std::vector<std::pair<std::string, std::string>>;

  // `keys` are added to the settings file; they come first, so they also replace the folder's own.
  explicit InstanceFolder(const PrintModeFile& modes = SmallestPrintModeFile(), const Keys& keys = {}) {
    std::string name = std::filesystem::temp_directory_path() / "instanceXXXXXX";
    if (!mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
    path_ = name + "/";
    Write("modes.pmi", modes.Image());
    Write("halftone.tdff", TdffImage({TdffTextOf(kPmiType, "JAR")}));
    Write("nozzlemap.tdff", TdffImage({TdffTextOf(kPmiType, "NMR")}));
    Write("commands.bin", std::string("COMRES_100\0\0\0\0", 14));
    Keys all = keys;
    all.insert(all.end(), {{"PM", path_ + "modes.pmi"},
                           {"HR", path_ + "halftone.tdff"},
                           {"MR", path_ + "nozzlemap.tdff"},
                           {"CR", path_ + "commands.bin"},
                           {"OR", path_ + "log"}});
    std::filesystem::create_directory(path_ + "log");
    Write("printer.ini", SettingsText(all));
  }
  ~InstanceFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  InstanceFolder(const InstanceFolder&) = delete;
  InstanceFolder& operator=(const InstanceFolder&) = delete;

  const std::string& path() const { return path_; }  // with its '/'
  std::string settings() const { return path_ + "printer.ini"; }

  template <class Contents>
  void Write(const std::string& name, const Contents& contents) const {
    if (!WriteWholeFile(path_ + name, contents)) throw std::runtime_error("cannot write " + name);
  }

 private:
  std::string path_;
};

}  // namespace qxhr
