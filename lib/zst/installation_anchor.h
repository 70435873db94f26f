// The record through which the copies of the client in one process find each other.
//
// The first copy makes it and leaves it in libkxzsd.so, where the others adopt it. A copy that cannot use
// that library has an anchor to itself. Either lives as long as the process.
#pragma once

#include <kxclient/kxi.h>

#include <atomic>
#include <cstdint>

namespace kx {

struct EntryAnchor;

// Kinds of entry-point tables.
enum EntryPointType : std::uint32_t {
  clientEntryPoints = 0,
  serverEntryPoints = 1,
  otherServerEntryPoints = 2
};
inline constexpr int entryPointTypes = 3;

// The other fields are filled before the first table, and never change.
struct zswINSTALL {
  char Name[16];
  std::uint32_t Reserved;
  std::uint32_t Identifier;
  char Path[260];
  std::atomic<const KXIEP*> EntryPoints[entryPointTypes];
  std::uint64_t LockedInquirers;
};

// Which switch a transaction manager has opened under one of its numbers for resource managers.
struct zswXA_INFO {
  char EyeCatcher[4]{'Z', 'S', 'X', 'A'};
  std::uint32_t Version = 1;
  std::uint32_t HeaderLength = 0;
  std::uint32_t Length = 0;
  std::uint32_t Reserved1 = 0;
  std::int32_t rmid = 0;
  std::int32_t InstallationId = 0;
  std::uint32_t InstallationType = 0;
  const EntryAnchor* Switches = nullptr;
  std::uint32_t bXASwitch64 = 0;
  const void* pEntryPoints = nullptr;  // the switch
  zswXA_INFO* pNext = nullptr;
  char Reserved2[128]{};
};

inline constexpr int installationIds = 128;
inline constexpr std::uint32_t anchorVersion = 2;
inline constexpr std::uint32_t anchorSingleInstallation = 0x1;  // bit of ZswAnchor::Flags

}  // namespace kx

// Copies of other builds use it, too, so its fields never move. Any thread may read what is atomic; all else
// that changes needs the lock. Fields that this library does not name elsewhere belong to the other users.
struct ZswAnchor {
  char EyeCatcher[4]{'Z', 'S', 'W', 'A'};
  std::uint32_t Version = kx::anchorVersion;
  std::uint32_t StrucLength = 0;  // without the spare bytes
  std::uint32_t BufferLength = 0;
  std::uint32_t Flags = 0;
  std::int32_t ThreadKey = 0;
  std::uint32_t SingleInstallationOnly = 0;
  std::atomic<std::int32_t> ClientInstallation{-1};
  std::atomic<std::int32_t> DependentInstallation{-1};  // the one installation that the process depends on
  std::atomic<const KXIEP*> pFirstInstallation{nullptr};
  kx::zswINSTALL Installations[kx::installationIds]{};  // by identifier
  std::atomic<std::int32_t> MaxInstallId{-1};
  std::atomic<kx::zswXA_INFO*> pXAInfo{nullptr};
  std::atomic<std::uint32_t> LockOwnerTid{0};
  std::uint32_t LockDepth = 0;  // how often the owner has taken the lock
  std::atomic<std::uint64_t> LockRequests{0};
  std::uint64_t QMgrLookups = 0;
  std::uint64_t InstallationLookups = 0;
  std::uint64_t LoadAttempts = 0;
  std::uint64_t MissingInstallations = 0;
  std::uint64_t InstallMismatches = 0;
  std::uint64_t NowTryClientRequests = 0;
  std::uint32_t AllowOptimizedConnect = 1;
  std::uint32_t ThreadKeyCreator = 0;
  char Spare[4096]{};
};

namespace kx {

// Enters this copy, once in the process. Nobody depends on its success. Whoever makes the anchor may restrict
// the process to one installation.
void zswEnterLibrary(bool singleInstallation = false);

// Enters the table for this installation, unless it has one of the type, and makes it the one that the
// process depends on. Another one that is so already gives 2, 2103; the table stays entered.
void zswSaveInstallation(EntryPointType type, const KXIEP* entryPoints, std::int32_t* compCode,
                         std::int32_t* reason);

// Binds a resource manager's number to one of this installation's XA switches, for good. None with XAER_RMERR
// or XAER_PROTO, and, without a code, in a process that has no anchor.
const zswXA_INFO* zswGetXASwitch(int rmid, bool dynamicRegistration, bool eightByteFields, int* xaCode);

}  // namespace kx
