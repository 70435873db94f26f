#include "lib/zst/anchor_dump.h"

#include <unistd.h>

#include <algorithm>
#include <cinttypes>
#include <optional>

#include "lib/zst/anchor_lock.h"

namespace kx {
namespace {

const char* trueOrFalse(bool value) {
  return value ? "TRUE" : "FALSE";
}

void dumpState(DumpContext& out, const ZswAnchor& anchor) {
  xcsPrintf(out, "  EyeCatcher:             '%-4.4s'\n", anchor.EyeCatcher);
  xcsPrintf(out, "  Version:                %u\n", anchor.Version);
  xcsPrintf(out, "  StrucLength:            %u\n", anchor.StrucLength);
  xcsPrintf(out, "  BufferLength:           %u\n", anchor.BufferLength);
  xcsPrintf(out, "  Flags:                  0x%08X\n", anchor.Flags);
  xcsPrintf(out, "  ThreadKey:              %d\n", anchor.ThreadKey);
  xcsPrintf(out, "  SingleInstallationOnly: %s\n", trueOrFalse(anchor.SingleInstallationOnly != 0));
  xcsPrintf(out, "  ClientInstallation:     %d\n", anchor.ClientInstallation.load());
  xcsPrintf(out, "  DependentInstallation:  %d\n", anchor.DependentInstallation.load());
  xcsPrintf(out, "  pFirstInstallation:     %p\n",
            static_cast<const void*>(anchor.pFirstInstallation.load()));
  xcsPrintf(out, "  MaxInstallId:           %d\n", anchor.MaxInstallId.load());
  xcsPrintf(out, "  LockOwnerTid:           %u\n", anchor.LockOwnerTid.load());
  xcsPrintf(out, "  pXAInfo:                %p\n", static_cast<const void*>(anchor.pXAInfo.load()));
}

// An entry without tables may just be being filled.
void dumpInstallation(DumpContext& out, int identifier, const zswINSTALL& installation) {
  const KXIEP* client = installation.EntryPoints[clientEntryPoints];
  const KXIEP* server = installation.EntryPoints[serverEntryPoints];
  if (client == nullptr && server == nullptr) return;
  xcsPrintf(out, "  zswINSTALL %d\n  {\n", identifier);
  xcsPrintf(out, "    Name:                 '%-.16s'\n", installation.Name);
  xcsPrintf(out, "    Identifier:           %u\n", installation.Identifier);
  xcsPrintf(out, "    Path:                 '%-.256s'\n", installation.Path);
  xcsPrintf(out, "    Server entrypoints:   %p\n", static_cast<const void*>(server));
  xcsPrintf(out, "    Client entrypoints:   %p\n", static_cast<const void*>(client));
  xcsPrintf(out, "    LockedInquirers:      %" PRIu64 "\n  }\n", installation.LockedInquirers);
}

void dumpSwitch(DumpContext& out, const zswXA_INFO& info) {
  xcsPrintf(out, "  zswXA_INFO %p\n  {\n", static_cast<const void*>(&info));
  xcsPrintf(out, "    rmid:                 %d\n", info.rmid);
  xcsPrintf(out, "    InstallationId:       %d\n", info.InstallationId);
  xcsPrintf(out, "    InstallationType:     %u\n", info.InstallationType);
  xcsPrintf(out, "    Switches:             %p\n", static_cast<const void*>(info.Switches));
  xcsPrintf(out, "    bXASwitch64:          %s\n", trueOrFalse(info.bXASwitch64 != 0));
  xcsPrintf(out, "    pEntryPoints:         %p\n", info.pEntryPoints);
  xcsPrintf(out, "    pNext:                %p\n  }\n", static_cast<const void*>(info.pNext));
}

void dumpCounters(DumpContext& out, const ZswAnchor& anchor) {
  xcsPrintf(out, "  LockRequests:           %" PRIu64 "\n", anchor.LockRequests.load());
  xcsPrintf(out, "  QMgrLookups:            %" PRIu64 "\n", anchor.QMgrLookups);
  xcsPrintf(out, "  InstallationLookups:    %" PRIu64 "\n", anchor.InstallationLookups);
  xcsPrintf(out, "  LoadAttempts:           %" PRIu64 "\n", anchor.LoadAttempts);
  xcsPrintf(out, "  MissingInstallations:   %" PRIu64 "\n", anchor.MissingInstallations);
  xcsPrintf(out, "  InstallMismatches:      %" PRIu64 "\n", anchor.InstallMismatches);
  xcsPrintf(out, "  NowTryClientRequests:   %" PRIu64 "\n", anchor.NowTryClientRequests);
  xcsPrintf(out, "  AllowOptimizedConnect:  %s\n", trueOrFalse(anchor.AllowOptimizedConnect != 0));
  xcsPrintf(out, "  ThreadKeyCreator        %u\n", anchor.ThreadKeyCreator);
}

}  // namespace

ResultCode zswDumpAnchor(DumpContext& context) {
  ZswAnchor* anchor = anchorInUse;
  xcsPrintf(context, "ThisTid: %d\npKXIAnchor (%p)\n", gettid(), static_cast<void*>(anchor));
  if (anchor == nullptr) return rcOk;

  const bool takesNoLock = (context.flags & dumpTakesNoLock) != 0;
  std::optional<AnchorHold> hold;
  if (!takesNoLock) hold.emplace(anchorLock, anchor, false);

  xcsPrintf(context, "{\n");
  dumpState(context, *anchor);
  for (int id = std::min(anchor->MaxInstallId.load(), installationIds - 1); id >= 0; --id)
    dumpInstallation(context, id, anchor->Installations[id]);
  if (takesNoLock || *hold)
    for (const zswXA_INFO* info = anchor->pXAInfo; info != nullptr; info = info->pNext)
      dumpSwitch(context, *info);
  dumpCounters(context, *anchor);
  xcsPrintf(context, "}\n");
  return rcOk;
}

}  // namespace kx
