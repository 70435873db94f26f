/*
 * Keeps candidate lists for the whole process, so that a connect for the same queue manager and
 * table need not read the table again. A lookup first decides whether the kept list is out of
 * date; if so, it moves to the retired lists and is freed by a lookup that finds its use count at
 * 0. Lookup and keeping run under the caller's mutex, while releasing takes it itself.
 */
#include "lib/client/channels/channel_lists.h"

#include <sys/stat.h>

#include <algorithm>

#include "lib/client/channels/table_download.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/common/trace.h"

namespace kx {

constinit std::mutex channelTableMutex;

namespace {

constexpr int functionCheckCache = 1150;

using ChannelLists = std::vector<std::unique_ptr<rcafCHANNELLIST>>;

// Never destroyed: connects may go on while the process ends.
ChannelLists& activeLists() {
  static auto* const lists = new ChannelLists;
  return *lists;
}

// Lists that are out of date, until the last connect is through with them.
ChannelLists& retiredLists() {
  static auto* const lists = new ChannelLists;
  return *lists;
}

enum class CachePolicy { byChange, never, always };

CachePolicy environmentPolicy() {
  if (xcsIsEnvironment("ZVT_CCDT_CACHE_NEVER")) return CachePolicy::never;
  if (xcsIsEnvironment("ZVT_CCDT_CACHE_ALWAYS")) return CachePolicy::always;
  return CachePolicy::byChange;
}

CachePolicy policyOf(const Work* work) {
  // Read once, at the first call: later changes of the environment have no effect. It outranks the
  // configuration, and in both never outranks always.
  static const CachePolicy ofProcess = environmentPolicy();
  if (ofProcess != CachePolicy::byChange) return ofProcess;
  if (work->Configuration.CacheCCDTNever != 0) return CachePolicy::never;
  return work->Configuration.CacheCCDTAlways != 0 ? CachePolicy::always : CachePolicy::byChange;
}

// A table whose state cannot be told counts as changed: reading it tells what is wrong.
bool isChanged(const TableOrigin& origin) {
  if (origin.Name.empty()) return false;
  if (!origin.FetchedByUrl) {
    const FileState state = fileStateOf(origin.Name);
    return state == FileState{} || state != origin.State;
  }
  const std::int64_t time = rfiGetUrlFileTime(origin.Name);
  // For a URL only a known and different time counts as a change; with -1 the kept list stays in
  // use.
  return time != -1 && time != origin.UrlTime;
}

void rcafCheckChannelTableChanged(const Work* work, rcafCHANNELLIST* list) {
  switch (policyOf(work)) {
    case CachePolicy::never: list->Stale = true; break;
    case CachePolicy::always: list->Stale = false; break;
    // A list once stale stays so under this policy, and the short circuit then saves the query of
    // the file or URL.
    case CachePolicy::byChange: list->Stale = list->Stale || isChanged(list->Origin); break;
  }
}

void rcafPurgeChannelTableCache() {
  std::erase_if(retiredLists(), [](auto& list) { return list->UseCount == 0; });
}

}  // namespace

rcafCHANNELLIST* rcafCheckChannelTableCache(Work* work, std::string_view qmName,
                                            std::string_view requestedTable) {
  FunctionTrace trace(componentClient, functionCheckCache);
  rcafCHANNELLIST* result = nullptr;
  auto& lists = activeLists();
  const auto found = std::ranges::find_if(lists, [&](const auto& list) {
    return list->QMgrName == qmName && list->RequestedTable == requestedTable;
  });
  if (found != lists.end()) {
    rcafCheckChannelTableChanged(work, found->get());
    if ((*found)->Stale) {
      // Moved out before the erase, which would otherwise destroy a list that connects still use.
      retiredLists().push_back(std::move(*found));
      lists.erase(found);
    } else {
      result = found->get();
      ++result->UseCount;
    }
  }
  rcafPurgeChannelTableCache();
  return result;
}

rcafCHANNELLIST* rcafKeepChannelList(std::unique_ptr<rcafCHANNELLIST> list) {
  // The vector may move its pointers as it grows, but not the lists, so the address stays valid.
  return activeLists().emplace_back(std::move(list)).get();
}

void rcafReleaseChannelList(rcafCHANNELLIST* list) {
  const std::lock_guard lock(channelTableMutex);
  // A retired list is not freed here but by a later lookup. std::mutex is not recursive, so the
  // caller must not hold it.
  --list->UseCount;
}

}  // namespace kx
