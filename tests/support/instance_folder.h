// A folder with every file that an instance needs besides its modules, removed at the end of the test. The
// resources are empty: they carry their type and nothing else.
//
//   InstanceFolder folder(SmallestPrintModeFile(), {{"HT", halftone_module}, {"NM", nozzle_map_module}});
//   QXHR_CreateInstance(&handle, folder.settings().c_str(), ...);
#pragma once

#include <filesystem>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

#include "common/instance_file_maker.h"
#include "tests/support/temp_folder.h"

namespace qxhr {

class InstanceFolder : public TempFolder {
 public:
  using Keys = std::vector<std::pair<std::string, std::string>>;

  // `keys` are added to the settings file; they come first, so they also replace the folder's own.
  explicit InstanceFolder(const PrintModeFile& modes = SmallestPrintModeFile(), const Keys& keys = {}) {
    Write("modes.pmi", modes.Image());
    Write("halftone.tdff", TdffImage({TdffTextOf(kPmiType, "JAR")}));
    Write("nozzlemap.tdff", TdffImage({TdffTextOf(kPmiType, "NMR")}));
    Write("commands.bin", std::string("COMRES_100\0\0\0\0", 14));
    Keys all = keys;
    all.insert(all.end(), {{"PM", path() + "modes.pmi"},
                           {"HR", path() + "halftone.tdff"},
                           {"MR", path() + "nozzlemap.tdff"},
                           {"CR", path() + "commands.bin"},
                           {"OR", path() + "log"}});
    std::filesystem::create_directory(path() + "log");
    Write("printer.ini", SettingsText(all));
  }

  std::string settings() const { return path() + "printer.ini"; }

  template <class Contents>
  void Write(const std::string& name, const Contents& contents) const {
    if (!WriteWholeFile(path() + name, contents)) throw std::runtime_error("cannot write " + name);
  }
};

}  // namespace qxhr
