#include "lib/zst/installation_anchor.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>
#include <new>

#include "lib/zst/anchor_dump.h"
#include "lib/zst/anchor_functions.h"
#include "lib/zst/anchor_lock.h"
#include "lib/zst/shared_anchor.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"

namespace kx {
namespace {

pthread_mutex_t localLock = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;

void refuse(std::int32_t why, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = why;
}

// ---- Making an anchor ----

std::unique_ptr<ZswAnchor> makeAnchor(bool singleInstallation) {
  std::unique_ptr<ZswAnchor> anchor(new (std::nothrow) ZswAnchor);
  if (anchor == nullptr) return nullptr;
  anchor->StrucLength = offsetof(ZswAnchor, Spare);
  anchor->BufferLength = sizeof(ZswAnchor);
  if (xcsIsEnvironment("ZVT_ALWAYS_LOOKUP_INSTALLATION")) anchor->AllowOptimizedConnect = 0;
  if (singleInstallation || (xihProcess.flags & processSingleInstallation) != 0 ||
      xcsIsEnvironment("ZVT_SINGLE_INSTALLATION")) {
    anchor->SingleInstallationOnly = 1;
    anchor->Flags = anchorSingleInstallation;
  }
  return anchor;
}

// ---- Entering an installation ----

bool isSaved(const zswINSTALL& installation, EntryPointType type) {
  const KXIEP* saved = installation.EntryPoints[type];
  if (saved == nullptr) return false;
  xtr_parms("Installation details already saved: %p", static_cast<const void*>(saved));
  return true;
}

void describe(zswINSTALL& installation) {
  if (installation.Name[0] != '\0') return;
  std::memcpy(installation.Name, xihProcess.installationName, sizeof installation.Name);
  std::memcpy(installation.Path, xihProcess.installationPath, sizeof installation.Path);
  installation.Identifier = static_cast<std::uint32_t>(xihProcess.installationId);
}

// Servers find each other's tables under either of their types.
void enterTable(zswINSTALL& installation, EntryPointType type, const KXIEP* entryPoints) {
  installation.EntryPoints[type] = entryPoints;
  if (type == clientEntryPoints) return;
  auto& other =
      installation.EntryPoints[type == serverEntryPoints ? otherServerEntryPoints : serverEntryPoints];
  if (other == nullptr) other = entryPoints;
}

// A process depends on one installation. The tables of others are only there to be found.
bool dependOn(ZswAnchor* anchor, std::int32_t identifier) {
  const std::int32_t dependent = anchor->DependentInstallation;
  if (dependent != -1 && dependent != identifier) {
    xtr_parms("Can't load installation %d since %d already loaded dependencies", identifier, dependent);
    xcsFFSTSFn({"installation_anchor", __LINE__}, componentEntry, anchorFunctionSaveInstallation, 10,
               KXRC_OTHER_QUEUE_MANAGER_CONNECTED, {.number = {identifier, dependent}});
    return false;
  }
  anchor->DependentInstallation = identifier;
  return true;
}

// ---- Steps of the entry ----

// The anchor is part of failure records for as long as any thread uses the library.
void registerDump() {
  constexpr int dumpIndex = 3;
  xcsRegComp(componentEntry, dumpIndex, zswDumpAnchor, 0);
  registerThreadEndRoutine([](bool lastThread) {
    if (lastThread) xcsUnregComp(componentEntry, dumpIndex);
  });
}

void zswInitialize(bool singleInstallation, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentEntry, anchorFunctionInitialize);
  xtr_parms("InitFlags: 0x%08X", singleInstallation ? anchorSingleInstallation : 0);
  const AnchorHold hold(&localLock, nullptr);
  if (!hold || anchorInUse != nullptr) return;

  std::unique_ptr<ZswAnchor> own = makeAnchor(singleInstallation);
  if (own == nullptr) {
    xcsFFSTSFn({"installation_anchor", __LINE__}, componentEntry, anchorFunctionInitialize, 21, rcNoStorage);
    return refuse(KXRC_STORAGE_SHORTAGE, compCode, reason);
  }
  SharedAnchor chosen = shareAnchor(own.get());
  if (chosen.anchor == nullptr) chosen = {own.get(), &localLock};
  anchorLock = chosen.lock;
  anchorInUse = chosen.anchor;
  if (chosen.anchor == own.get()) own.release();  // it lives as long as the process
}

}  // namespace

void zswEnterLibrary(bool singleInstallation) {
  if (inForkedProcess()) return;
  if (xihQueryThreadEntry2() == nullptr && xcsInitialize(initialiseBlockOnly, 0, 0, nullptr, nullptr) != rcOk)
    return;
  registerDump();
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  if (anchorInUse == nullptr) zswInitialize(singleInstallation, &compCode, &reason);
  if (compCode != KXCC_FAILED) zswSaveInstallation(clientEntryPoints, reqKXInterface, &compCode, &reason);
}

void zswSaveInstallation(EntryPointType type, const KXIEP* entryPoints, std::int32_t* compCode,
                         std::int32_t* reason) {
  FunctionTrace trace(componentEntry, anchorFunctionSaveInstallation);
  const std::int32_t identifier = xihProcess.installationId;
  xtr_parms("Identifier: %d, Type: %u, pEntryPoints: %p, SetClientInstallation: TRUE", identifier, type,
            static_cast<const void*>(entryPoints));
  ZswAnchor* anchor = anchorInUse;
  zswINSTALL* installation = thisInstallation(anchor);
  if (installation == nullptr) return refuse(KXRC_UNEXPECTED_ERROR, compCode, reason);
  if (isSaved(*installation, type)) return;
  const AnchorHold hold(anchorLock, anchor);
  if (!hold || isSaved(*installation, type)) return;

  describe(*installation);
  enterTable(*installation, type, entryPoints);
  anchor->MaxInstallId = std::max(anchor->MaxInstallId.load(), identifier);
  anchor->ClientInstallation = identifier;
  if (!dependOn(anchor, identifier)) return refuse(KXRC_OTHER_QUEUE_MANAGER_CONNECTED, compCode, reason);
  if (anchor->pFirstInstallation == nullptr) anchor->pFirstInstallation = entryPoints;
}

}  // namespace kx
