#include "lib/client/channels/channel_table_cache.h"

#include <sys/stat.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "lib/client/channels/table_download.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/common/trace.h"

namespace kx {

constinit std::mutex channelTableMutex;

namespace {

constexpr int functionCheckCache = 1150;

struct KeptList {
  std::string qmName;
  std::string source;
  TableOrigin origin;
  CandidateList list;
};

// Never destroyed: connects may go on while the process ends.
std::vector<KeptList>& keptLists() {
  static auto* const lists = new std::vector<KeptList>;
  return *lists;
}

enum class CachePolicy { byChange, never, always };

CachePolicy environmentPolicy() {
  if (xcsIsEnvironment("ZVT_CCDT_CACHE_NEVER")) return CachePolicy::never;
  if (xcsIsEnvironment("ZVT_CCDT_CACHE_ALWAYS")) return CachePolicy::always;
  return CachePolicy::byChange;
}

CachePolicy policyOf(const Work* work) {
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
  return time != -1 && time != origin.UrlTime;
}

bool mayBeUsed(const Work* work, const KeptList& kept) {
  switch (policyOf(work)) {
    case CachePolicy::never: return false;
    case CachePolicy::always: return true;
    default: return !isChanged(kept.origin);
  }
}

}  // namespace

CandidateList rcafCheckChannelTableCache(const Work* work, std::string_view qmName, std::string_view source) {
  FunctionTrace trace(componentClient, functionCheckCache);
  auto& lists = keptLists();
  const auto found = std::ranges::find_if(
      lists, [&](const KeptList& kept) { return kept.qmName == qmName && kept.source == source; });
  if (found == lists.end()) return nullptr;
  if (mayBeUsed(work, *found)) return found->list;
  lists.erase(found);
  return nullptr;
}

void keepCandidateList(std::string_view qmName, std::string_view source, const TableOrigin& origin,
                       CandidateList list) {
  keptLists().push_back({std::string(qmName), std::string(source), origin, std::move(list)});
}

}  // namespace kx
