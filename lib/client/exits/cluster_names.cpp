#include "lib/client/exits/cluster_names.h"

#include <algorithm>
#include <new>
#include <string>

#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"
#include "lib/kxi/exported_verbs.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/text.h"
#include "platform/utilities/cluster_cache.h"

namespace kx {
namespace {

std::string namesInCache(const ClusterCacheRecord* channel) {
  std::string names;
  for (const auto* cluster = rfxLink(channel); cluster != nullptr; cluster = rfxLink(cluster))
    if ((cluster->Flags & clusterIsJoined) != 0) names.append(cluster->Name, sizeof cluster->Name);
  return names;
}

// Open on the work area's connection. Its verbs leave the session that is being started current.
class Namelist {
 public:
  Namelist(Work* work, std::string_view name) : work_(work), session_(work->pSess) {
    ++work_->ExitNesting;
    KXOD descriptor = KXOD_DEFAULT;
    descriptor.Version = 4;
    descriptor.ObjectType = KXOT_NAMELIST;
    setField(descriptor.ObjectName, name);
    std::ranges::copy(work_->Identity, descriptor.ObjectQMgrName);
    LPOO options{.Options = KXOO_INQUIRE | KXOO_FAIL_IF_QUIESCING};
    reqKXOPEN(work_->Hconn, &descriptor, &options, &object_, &compCode, &reason);
    isOpen = compCode != KXCC_FAILED;
  }
  ~Namelist() {
    if (isOpen) reqKXCLOSE(work_->Hconn, &object_, KXCO_NONE, &compCode, &reason);
    --work_->ExitNesting;
    work_->pSess = session_;
  }
  Namelist(const Namelist&) = delete;
  Namelist& operator=(const Namelist&) = delete;

  bool read(std::string* names) {
    constexpr std::int32_t countSelector = KXIA_NAME_COUNT, namesSelector = KXCA_NAMES;
    constexpr std::int32_t mostNames = INT32_MAX / KX_OBJECT_NAME_LENGTH;
    std::int32_t count = 0;
    reqKXINQ(work_->Hconn, object_, 1, &countSelector, 1, &count, 0, nullptr, &compCode, &reason);
    if (compCode != KXCC_OK || count <= 0) return compCode == KXCC_OK;
    const std::int32_t length = std::min(count, mostNames) * KX_OBJECT_NAME_LENGTH;
    names->assign(static_cast<std::size_t>(length), ' ');
    reqKXINQ(work_->Hconn, object_, 1, &namesSelector, 0, nullptr, length, names->data(), &compCode, &reason);
    return compCode == KXCC_OK;
  }

  bool isOpen = false;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;  // of the last verb

 private:
  Work* work_;
  RSES* session_;
  KXHOBJ object_ = KXHOBJ_NONE;
};

std::int32_t readNamelist(Work* work, std::string_view name, std::string* names) {
  std::int32_t failure = 0, reason = KXRC_NONE;
  if (Namelist list(work, name); !list.isOpen || !list.read(names)) {
    failure = list.isOpen ? namelistNotRead : namelistNotOpened;
    reason = list.reason;
  }
  if (failure == 0) return 0;
  return rrxError2(&work->Error, failure, {.number = {reason}, .text = {name, fieldText(work->Identity)}});
}

std::int32_t findNames(Work* work, const ChannelDefinition& definition, std::string* names) {
  const std::string& name = definition.ExtensionName;
  if (const ClusterCacheRecord* cache = work->pSess->ClusterCache) {
    *names = namesInCache(cache);
  } else if (name.empty() || name.front() == ' ') {
    names->clear();
  } else if ((definition.ExtensionFlags & extensionNamesCluster) != 0) {
    (*names = name).resize(KX_OBJECT_NAME_LENGTH, ' ');
  } else {
    return readNamelist(work, name, names);
  }
  return 0;
}

}  // namespace

std::int32_t rexBuildNameList(ChannelDefinition* definition, Work* work) {
  if (definition->Cd.ChannelType == KXCHT_CLIENT_CONNECTION || !definition->Clusters.empty()) return 0;
  try {
    std::string names;
    if (const auto result = findNames(work, *definition, &names); result != 0) return result;
    definition->Clusters = std::move(names);
    return 0;
  } catch (const std::bad_alloc&) {
    return rrxError2(&work->Error, channelNoStorage);
  }
}

}  // namespace kx
