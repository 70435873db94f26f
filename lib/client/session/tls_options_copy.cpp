/*
 * Keeps a deep copy of the application's TLS options in conversationTotals, so that nothing in it
 * points into the caller's memory. The options structure is copied first, then its authentication
 * records, then each record's user name, every level in an allocation of its own. The saved copy
 * is replaced under ConversationCountMutex.
 */
#include <cstring>

#include "lib/client/conversation/conversation_totals.h"
#include "lib/client/records/session_functions.h"
#include "lib/client/session/session_attributes.h"
#include "platform/channel/thread_work_area.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

// Zeroed; null when there is no storage.
void* allocate(std::size_t size) {
  void* block = nullptr;
  if (xcsGetMemFn(0, componentClient, sessionCopySslOptions, size, 0, &block) != rcOk) return nullptr;
  return std::memset(block, 0, size);
}

// A pointer or, without one, an offset from the start of the structure.
const void* partOf(const void* structure, const void* pointer, std::int32_t offset) {
  // The pointer wins over the offset; with neither the result is null. A null pointer and offset
  // 200 give the address 200 bytes into the structure.
  if (pointer != nullptr || offset == 0) return pointer;
  return static_cast<const char*>(structure) + offset;
}

// The copied record still carries the caller's pointer and offset, so both are cleared before
// anything can fail. The name is stored without a terminating NUL; its length stays in
// LdapUserNameLength.
bool copyUserName(const KXAIR& record, KXAIR* copy) {
  copy->LdapUserNamePtr = nullptr;
  copy->LdapUserNameOffset = 0;
  const void* name = partOf(&record, record.LdapUserNamePtr, record.LdapUserNameOffset);
  if (name == nullptr || record.LdapUserNameLength == 0) return true;
  const auto length = static_cast<std::size_t>(record.LdapUserNameLength);
  void* ownName = allocate(length);
  if (ownName == nullptr) return false;
  std::memcpy(ownName, name, length);
  copy->LdapUserNamePtr = static_cast<char*>(ownName);
  return true;
}

// Records are as long as their version says; their copies all have the same length.
bool copyRecords(const KXSCO& options, KXSCO* copy) {
  const auto* record =
      static_cast<const char*>(partOf(&options, options.AuthInfoRecPtr, options.AuthInfoRecOffset));
  // The caller's offset would be meaningless from the start of the copy, so the copy uses the
  // pointer alone.
  copy->AuthInfoRecPtr = nullptr;
  copy->AuthInfoRecOffset = 0;
  if (record == nullptr) return true;
  const auto count = static_cast<std::size_t>(options.AuthInfoRecCount);
  copy->AuthInfoRecPtr = static_cast<KXAIR*>(allocate(count * sizeof(KXAIR)));
  if (copy->AuthInfoRecPtr == nullptr) return false;
  for (std::size_t i = 0; i < count; ++i) {
    const auto& given = *reinterpret_cast<const KXAIR*>(record);
    copy->AuthInfoRecPtr[i] = wholeCopy(given, KXAIR{});
    if (!copyUserName(given, &copy->AuthInfoRecPtr[i])) return false;
    // The step comes from the caller's record, so records of different versions may follow each
    // other; the copy is indexed by sizeof(KXAIR) instead.
    record += nativeLength<KXAIR>(given.Version);
  }
  return true;
}

}  // namespace

// Null options only drop the saved copy. After a failure none is kept either, not even a partial
// one.
std::int32_t rmsCopySslOptions(Work* work, const KXSCO* options) {
  FunctionTrace trace(componentClient, sessionCopySslOptions);
  const std::lock_guard lock(ConversationCountMutex);
  cccFreeSavedSslOptions();
  if (options == nullptr) return 0;

  auto* copy = static_cast<KXSCO*>(allocate(sizeof(KXSCO)));
  // Saved before it is filled, so that a failure further down can be cleaned up by
  // cccFreeSavedSslOptions. The mutex is held until the copy is complete.
  conversationTotals.SavedSslOptions = copy;
  if (copy != nullptr) {
    *copy = wholeCopy(*options, KXSCO{});
    if (copyRecords(*options, copy)) return 0;
    cccFreeSavedSslOptions();
  }
  return trace.result(rrxError2(&work->Error, channelNoStorage));
}

}  // namespace kx
