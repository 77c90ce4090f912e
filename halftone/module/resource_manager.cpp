/*
 * Serves the engine's requests for numbered resources through callbacks that get the
 * ResourceManager back as their user pointer. A request goes to the set's own file first and to
 * the common file only if the item is not there, then through the edit, if one is set. The result
 * is held in lent_ until the engine releases that pointer, so closing the files in between does
 * not touch it.
 */
#include "halftone/module/resource_manager.h"

#include <cstdlib>
#include <utility>

#include "common/platform.h"
#include "common/result.h"
#include "halftone/module/colour_edit.h"

namespace qxhr {
namespace {

constexpr int32_t kResources = 0x40000015;  // tag of the chunk with an item for every resource

const uint8_t* GetResource(void* manager, uint32_t* size, int32_t id, int32_t) {
  return static_cast<ResourceManager*>(manager)->Get(id, size);
}

void ReleaseResource(void* manager, const uint8_t* data) {
  static_cast<ResourceManager*>(manager)->Release(data);
}

}  // namespace

ResourceManager::ResourceManager(int32_t resource_set, const std::string& common_file,
                                 const std::string& folder) {
  common_.Locate(common_file);
  if (resource_set <= kLastCommonSet) return;
  if (folder.empty()) throw QxhrException(QXHR_ERR_PARAM, "HT: resource initialize error");
  std::string path = NativePath(folder);
  if (path.back() != '/') path += '/';
  own_.Locate(path + "qxmc_rsp" + std::to_string(resource_set) + ".tdf");

  // Opening the own file now makes a missing or unreadable one fail here, not at the first
  // request. The count itself is not used.
  uint32_t count = 0;
  uint32_t error = own_.Open();
  if (!error) error = own_.container.root().GetItemCount({kResources}, count);
  if (error && error != TDFF_ERR_NOTSUPPORT)  // a file that replaces nothing is valid
    throw QxhrException(QXHR_ERR_RESOURCE, "HT: resource initialize error");
}

OZR_CPR_HOST_FUNC ResourceManager::Services() {
  return {.allocate = [](uint32_t count, uint32_t size) { return std::calloc(count, size); },
          .release = [](void* block) { std::free(block); },
          .get_resource = GetResource,
          .release_resource = ReleaseResource,
          .user = this};
}

const uint8_t* ResourceManager::Get(int32_t id, uint32_t* size) {
  TdffValue value;
  uint32_t error = own_.path.empty() ? uint32_t{TDFF_ERR_NOTSUPPORT} : own_.Read(id, value);
  // Any other error of the own file ends in null and does not fall back to the common version.
  if (error == TDFF_ERR_NOTSUPPORT) error = common_.Read(id, value);
  if (error || value.data.empty()) return nullptr;
  if (edit_ && !edit_->Apply(id, value.data)) return nullptr;
  // A list never moves its elements, and moving a vector keeps its block, so the pointer stays
  // good while others are lent and is what Release looks for.
  lent_.push_back(std::move(value.data));
  *size = static_cast<uint32_t>(lent_.back().size());
  return lent_.back().data();
}

void ResourceManager::Release(const uint8_t* data) {
  std::erase_if(lent_, [&](const std::vector<uint8_t>& lent) { return lent.data() == data; });
}

void ResourceManager::CloseFiles() {
  for (File* file : {&common_, &own_}) {
    file->container.Reset();
    file->is_open = false;
  }
}

void ResourceManager::File::Locate(std::string at) {
  path = std::move(at);
  identity = IdentifyFile(path);
}

uint32_t ResourceManager::File::Open() {
  if (is_open) return 0;
  const uint32_t error = container.OpenFile(path);
  is_open = error == 0;
  return error;
}

uint32_t ResourceManager::File::Read(int32_t id, TdffValue& value) {
  const uint32_t error = Open();
  return error ? error : container.root().GetValue({kResources, id}, value);
}

}  // namespace qxhr
