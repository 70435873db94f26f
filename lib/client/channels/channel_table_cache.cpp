#include "lib/client/channels/channel_table_cache.h"

#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <list>
#include <mutex>
#include <string>
#include <utility>

#include "lib/client/channels/table_download.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

constexpr int functionCheckCache = 1150;

struct CacheEntry {
  const std::string QMgrName;
  const std::string Source;
  std::mutex Mutex{};                      // held while the source is looked at and read; guards the rest
  std::atomic<std::uint32_t> Failures{0};  // may be read without it
  std::int32_t Reason = 0;                 // of the last attempt
  ReadCandidates Kept{};                   // no list when there is none that may be used again
};

// Guards only the list of entries, and is never held over a wait. An entry stays where it is, also when the
// process ends: connects may go on.
constinit std::mutex channelTableMutex;

CacheEntry& entryFor(std::string_view qmName, std::string_view source) {
  static auto* const entries = new std::list<CacheEntry>;
  const std::lock_guard lock(channelTableMutex);
  const auto found = std::ranges::find_if(
      *entries, [&](const CacheEntry& entry) { return entry.QMgrName == qmName && entry.Source == source; });
  return found != entries->end() ? *found : entries->emplace_back(std::string(qmName), std::string(source));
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
  return time == 0 || (time != -1 && time != origin.UrlTime);
}

bool mayBeUsed(const Work* work, const ReadCandidates& kept) {
  if (kept.List == nullptr) return false;
  switch (policyOf(work)) {
    case CachePolicy::never: return false;
    case CachePolicy::always: return true;
    default: return !isChanged(kept.Origin);
  }
}

bool mayBeKept(const Work* work, const ReadCandidates& candidates) {
  return candidates.IsComplete &&
         (!candidates.Origin.MayChangeUnseen || policyOf(work) == CachePolicy::always);
}

std::int32_t readAnew(const Work* work, const CandidateReader& read, CacheEntry* entry, CandidateList* list) {
  entry->Kept = {};
  ReadCandidates candidates;
  entry->Reason = read(&candidates);
  if (entry->Reason != 0) {
    ++entry->Failures;
    return entry->Reason;
  }
  *list = candidates.List;
  if (mayBeKept(work, candidates)) entry->Kept = std::move(candidates);
  return 0;
}

}  // namespace

std::int32_t rcafCheckChannelTableCache(const Work* work, std::string_view qmName, std::string_view source,
                                        const CandidateReader& read, CandidateList* list) {
  FunctionTrace trace(componentClient, functionCheckCache);
  CacheEntry& entry = entryFor(qmName, source);
  const std::uint32_t failures = entry.Failures;
  const std::lock_guard lock(entry.Mutex);
  if (entry.Failures != failures && entry.Reason != 0) return trace.result(entry.Reason);
  if (!mayBeUsed(work, entry.Kept)) return trace.result(readAnew(work, read, &entry, list));
  *list = entry.Kept.List;
  return rcOk;
}

}  // namespace kx
