/*
 * Gives an rmid its XA switch record, made at the first request and found again at later ones.
 * zswGetXASwitch takes the anchor in use, and bindSwitch does the rest under the anchor lock: it
 * gets the installation's entry point table, searches the anchor's list, and otherwise picks one
 * of four switches and links a new record. Its refusals go through refuse, which traces the
 * reason, sets the XA code and gives null.
 */
#include <kxclient/kxi_xa.h>

#include <cstddef>
#include <cstring>
#include <new>

#include "lib/zst/anchor_functions.h"
#include "lib/zst/anchor_lock.h"
#include "lib/zst/entry_anchor.h"

namespace kx {
namespace {

const zswXA_INFO* refuse(int why, const char* text, int* xaCode) {
  xtr_parms("%s", text);
  *xaCode = why;
  return nullptr;
}

const zswXA_INFO* findSwitch(const ZswAnchor* anchor, int rmid) {
  const zswXA_INFO* info = anchor->pXAInfo;
  while (info != nullptr && info->rmid != rmid) info = info->pNext;
  return info;
}

const void* chooseSwitch(const EntryAnchor& switches, bool dynamicRegistration, bool eightByteFields) {
  if (eightByteFields) return dynamicRegistration ? switches.DynamicSwitch : switches.StaticSwitch;
  return dynamicRegistration ? switches.DynamicSwitch32 : switches.StaticSwitch32;
}

const EntryAnchor* findSwitches(const KXIEP* table) {
  const auto* switches = static_cast<const EntryAnchor*>(table->Reserved2);
  // The pointer counts only when the block behind it begins with ZIEP; null and any other content
  // are treated alike.
  return switches != nullptr && std::memcmp(switches->EyeCatcher, "ZIEP", 4) == 0 ? switches : nullptr;
}

zswXA_INFO* makeRecord(int rmid, const EntryAnchor* switches, bool eightByteFields, const void* entryPoints) {
  auto* info = new (std::nothrow) zswXA_INFO;
  if (info == nullptr) return nullptr;
  // Taken from the layout, so it follows when a field is added in front of Reserved2.
  info->HeaderLength = offsetof(zswXA_INFO, Reserved2);
  info->Length = sizeof *info;
  info->rmid = rmid;
  info->InstallationId = xihProcess.installationId;
  info->InstallationType = clientEntryPoints;
  info->Switches = switches;
  info->bXASwitch64 = eightByteFields ? 1 : 0;
  info->pEntryPoints = entryPoints;
  return info;
}

const zswXA_INFO* bindSwitch(ZswAnchor* anchor, int rmid, bool dynamicRegistration, bool eightByteFields,
                             int* xaCode) {
  // Held until the return, so that search and insertion are one step. Otherwise two threads could
  // both miss the rmid and each add a record for it.
  const AnchorHold hold(anchorLock, anchor);
  if (!hold) return refuse(XAER_RMERR, "No lock", xaCode);

  const zswINSTALL* installation = thisInstallation(anchor);
  const KXIEP* table =
      installation != nullptr ? installation->EntryPoints[clientEntryPoints].load() : nullptr;
  if (table == nullptr) return refuse(XAER_PROTO, "Installation details not yet saved", xaCode);

  if (const zswXA_INFO* info = findSwitch(anchor, rmid)) {
    // Only the field size has to agree with the earlier request. The kind of registration is not
    // compared: the entry points chosen first stand.
    if ((info->bXASwitch64 != 0) == eightByteFields) return info;
    return refuse(XAER_PROTO, "Previously opened switch is of the opposite bitage", xaCode);
  }
  const EntryAnchor* switches = findSwitches(table);
  if (switches == nullptr) return refuse(XAER_RMERR, "KXInterface does not contain XA switches", xaCode);
  const void* entryPoints = chooseSwitch(*switches, dynamicRegistration, eightByteFields);
  if (entryPoints == nullptr)
    return refuse(XAER_PROTO, "This switch not implemented in this library", xaCode);
  zswXA_INFO* info = makeRecord(rmid, switches, eightByteFields, entryPoints);
  if (info == nullptr) return refuse(XAER_RMERR, "No storage", xaCode);
  // Linked in at the head once its fields are filled. Nothing here unlinks or frees a record, so
  // the pointer stays good after the lock is given up.
  info->pNext = anchor->pXAInfo;
  anchor->pXAInfo = info;
  return info;
}

}  // namespace

const zswXA_INFO* zswGetXASwitch(int rmid, bool dynamicRegistration, bool eightByteFields, int* xaCode) {
  const FunctionTrace trace(componentEntry, anchorFunctionGetXaSwitch);
  xtr_parms("rmid: %d, Identifier: %d, Type: %u", rmid, xihProcess.installationId, clientEntryPoints);
  ZswAnchor* anchor = anchorInUse;
  if (anchor == nullptr) return nullptr;
  const zswXA_INFO* info = bindSwitch(anchor, rmid, dynamicRegistration, eightByteFields, xaCode);
  xtr_parms("pXAInfo: %p", static_cast<const void*>(info));
  return info;
}

}  // namespace kx
