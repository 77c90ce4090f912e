// The engine's resources by number, from the halftone resource file and, for the larger resource sets, from a
// file of their own that replaces some of them. Belongs to one module object.
#pragma once

#include <array>
#include <cstdint>
#include <list>
#include <string>
#include <vector>

#include "common/file_io.h"
#include "common/tdff.h"
#include "halftone/engine/engine.h"

namespace qxhr {

class CResourceEdit;

class ResourceManager {
 public:
  // Resource sets above this number have a file of their own in `folder`.
  static constexpr int32_t kLastCommonSet = 100'000'000;

  // Throws QxhrException without the set's own file. The common one is opened when the engine first asks.
  ResourceManager(int32_t resource_set, const std::string& common_file, const std::string& folder);

  // Both files as they were before anything was read.
  std::array<FileIdentity, 2> files() const { return {common_.identity, own_.identity}; }

  // The engine's services; they point at this object.
  OZR_CPR_HOST_FUNC Services();

  // Colour tables then go through `edit`, which is borrowed; null: no more.
  void EditWith(CResourceEdit* edit) { edit_ = edit; }

  // Null when no file has the resource, or its edit failed. The bytes stay until they are released.
  const uint8_t* Get(int32_t id, uint32_t* size);
  void Release(const uint8_t* data);

  void CloseFiles();  // gives their memory back; they are opened again when they are needed

 private:
  struct File {
    std::string path;
    FileIdentity identity;
    TdffFile container;
    bool is_open = false;

    void Locate(std::string at);
    uint32_t Open();  // TdffError codes
    uint32_t Read(int32_t id, TdffValue& value);
  };
  File common_;
  File own_;  // without a path: none
  CResourceEdit* edit_ = nullptr;
  std::list<std::vector<uint8_t>> lent_;
};

}  // namespace qxhr
