/*
 * Maps the application's handles to entries, under one recursive lock that guards the map and the
 * counts in the entries. An entry can outlive its place in the map: removal takes it out at once,
 * but its memory goes only when no hold and no walk still counts on it. A put or a look-up can
 * take a hold, which a release gives back. The records themselves are never freed here.
 */
#include "platform/utilities/lookup_table.h"

#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <new>

namespace kx {
namespace {

struct StoredEntry : LookupEntry {
  std::int32_t Holds = 0;
  std::int32_t Pins = 0;  // walks that are at this entry
  bool Entered = true;
};

}  // namespace

// Ordered by the handle that the application has, so that a walk can go on from any handle, whatever became
// of the entry it was at.
struct LookupTable {
  std::recursive_mutex Lock;  // visitors of a locked walk use the table again
  std::map<std::int32_t, std::unique_ptr<StoredEntry>> Entries;
  std::int32_t LastAssigned = 0;
};

namespace {

// The caller must hold the lock. After the largest handle the count goes on at 1, and handles in
// use are skipped: with 3 entered and LastAssigned at 2, the next is 4.
std::int32_t nextHandle(LookupTable& table) {
  do {
    table.LastAssigned =
        table.LastAssigned == std::numeric_limits<std::int32_t>::max() ? 1 : table.LastAssigned + 1;
  } while (table.Entries.contains(table.LastAssigned));
  return table.LastAssigned;
}

void freeUnlessUsed(StoredEntry* entry) {
  if (!entry->Entered && entry->Holds == 0 && entry->Pins == 0) delete entry;
}

}  // namespace

ResultCode zutLookupCreateEx(LookupTable** table) {
  *table = new (std::nothrow) LookupTable;
  return *table ? rcOk : rcNoStorage;
}

ResultCode zutLookupPut(LookupTable* table, LookupPut mode, std::int32_t key, void* record,
                        LookupEntry** entry) {
  try {
    auto stored = std::make_unique<StoredEntry>();
    stored->Key = key;
    stored->Record = record;
    stored->Holds = mode == LookupPut::enterAndHold ? 1 : 0;

    const std::lock_guard lock(table->Lock);
    const bool isObject = mode == LookupPut::objectHandle || mode == LookupPut::multicastObjectHandle;
    const std::int32_t handle = isObject ? nextHandle(*table) : key;
    stored->Assigned = handle;
    // When the handle is taken, the map stays as it was and the new entry is freed on return.
    const auto [place, entered] = table->Entries.try_emplace(handle, std::move(stored));
    if (!entered) return rcBadHandle;
    if (entry) *entry = place->second.get();
    return rcOk;
  } catch (const std::bad_alloc&) {
    return rcNoStorage;
  }
}

ResultCode zutLookupGet(LookupTable* table, LookupBy mode, std::int32_t handle, void** record,
                        std::int32_t* holders, LookupEntry** entry) {
  const std::lock_guard lock(table->Lock);
  const auto place = table->Entries.find(handle);
  if (place == table->Entries.end()) return rcNoSuchValue;

  StoredEntry* found = place->second.get();
  if (mode == LookupBy::keyAndHold) ++found->Holds;
  if (record) *record = found->Record;
  if (holders) *holders = found->Holds;
  if (entry) *entry = found;
  return rcOk;
}

// This may free the entry, so the caller must take the record from it beforehand.
ResultCode zutLookupRelease(LookupTable* table, LookupEntry* entry, bool* last) {
  const std::lock_guard lock(table->Lock);
  auto* stored = static_cast<StoredEntry*>(entry);
  --stored->Holds;
  *last = !stored->Entered && stored->Holds == 0;
  freeUnlessUsed(stored);
  return rcOk;
}

ResultCode zutLookupRemove(LookupTable* table, LookupEntry* entry) {
  const std::lock_guard lock(table->Lock);
  auto* stored = static_cast<StoredEntry*>(entry);
  if (!stored->Entered) return rcNoSuchValue;

  const auto place = table->Entries.find(stored->Assigned);
  // Gives up ownership before the erase, which would otherwise delete an entry that holders or a
  // walk still use.
  place->second.release();
  table->Entries.erase(place);
  stored->Entered = false;
  freeUnlessUsed(stored);
  return rcOk;
}

// Only the key changes. The map is ordered by the assigned handle, so look-ups and walks find the
// entry as before.
ResultCode zutLookupMove(LookupTable* table, LookupEntry* entry, std::int32_t newKey) {
  const std::lock_guard lock(table->Lock);
  entry->Key = newKey;
  return rcOk;
}

ResultCode zutLookupIterate(LookupTable* table, LookupWalk walk, LookupVisitor visit, void* argument) {
  std::unique_lock lock(table->Lock);
  if (table->Entries.empty()) return rcOk;

  // Entries that are added meanwhile are not visited.
  const std::int32_t last = table->Entries.rbegin()->first;
  auto place = table->Entries.begin();
  bool stop = false;
  while (!stop && place != table->Entries.end() && place->first <= last) {
    const std::int32_t handle = place->first;
    StoredEntry* entry = place->second.get();
    // The pin keeps the entry's memory while the visitor runs, even if the entry is removed
    // meanwhile.
    ++entry->Pins;
    if (walk == LookupWalk::unlocked) lock.unlock();
    stop = visit(table, entry, argument);
    if (walk == LookupWalk::unlocked) lock.lock();
    --entry->Pins;
    freeUnlessUsed(entry);
    // The visitor may have removed this entry or others, so the place is searched anew: if 1 and 2
    // went during the visit to 1, the walk goes on at 3.
    place = table->Entries.upper_bound(handle);
  }
  return rcOk;
}

void zutLookupFree(LookupTable* table) {
  delete table;
}

LookupTableHold::LookupTableHold(LookupTable* table) : table_(table) {
  table_->Lock.lock();
}

LookupTableHold::~LookupTableHold() {
  table_->Lock.unlock();
}

}  // namespace kx
