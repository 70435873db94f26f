// Tables of handles: connections by their handle, and the objects of each connection.
//
// A look-up may hold an entry. An entry that is removed while held leaves the table at once, but its record
// lives until the last hold is released. Functions answer 0, or a code when the entry is not there, its key
// is taken, or memory ran out.
#pragma once

#include <cstdint>

#include "platform/common/result_codes.h"

namespace kx {

struct LookupTable;

constexpr std::uint32_t lookupPartnerWaits = 0x2;  // bit of LookupEntry::Flags, set by the client

struct LookupEntry {
  std::int32_t Key;       // connection handle, or the queue manager's object handle
  std::int32_t Assigned;  // the handle of the application: an object table chooses it, else it is the key
  std::uint32_t Flags;
  void* Record;
};

enum class LookupPut { enter, enterAndHold, objectHandle, multicastObjectHandle };
enum class LookupBy { keyAndHold, assignedHandle };  // a connection for a verb; any entry, without a hold

// Stops the walk when it returns true. It may remove any entry, look up, move, and issue verbs.
using LookupVisitor = bool (*)(LookupTable* table, LookupEntry* entry, void* argument);

// Entries come in the order of their handles, so objects in the order in which they were opened.
enum class LookupWalk {
  locked,    // the visitor must not wait for the network
  unlocked,  // the table's lock is released around each visit, and the entry pinned
};

ResultCode zutLookupCreateEx(LookupTable** table);
ResultCode zutLookupPut(LookupTable* table, LookupPut mode, std::int32_t key, void* record,
                        LookupEntry** entry);
// `holders` counts the caller's own hold, too. Outputs may be null.
ResultCode zutLookupGet(LookupTable* table, LookupBy mode, std::int32_t handle, void** record,
                        std::int32_t* holders, LookupEntry** entry);
// `last` tells the caller to free the record: the entry was removed and this was its last hold.
ResultCode zutLookupRelease(LookupTable* table, LookupEntry* entry, bool* last);
ResultCode zutLookupRemove(LookupTable* table, LookupEntry* entry);
ResultCode zutLookupMove(LookupTable* table, LookupEntry* entry, std::int32_t newKey);
ResultCode zutLookupIterate(LookupTable* table, LookupWalk walk, LookupVisitor visit, void* argument);
void zutLookupFree(LookupTable* table);

// Keeps other threads' walks and look-ups out, for a change to what the records of the table share with them.
class LookupTableHold {
 public:
  explicit LookupTableHold(LookupTable* table);
  ~LookupTableHold();
  LookupTableHold(const LookupTableHold&) = delete;
  LookupTableHold& operator=(const LookupTableHold&) = delete;

 private:
  LookupTable* table_;
};

}  // namespace kx
