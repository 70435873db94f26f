// One connection handle of the application.
#pragma once

#include <kxclient/kxi.h>
#include <kxclient/kxi_exits.h>

#include <atomic>
#include <cstdint>

#include "platform/common/synchronisation.h"
#include "platform/utilities/api_exit_block.h"
#include "platform/utilities/lookup_table.h"
#include "platform/utilities/message_handle_context.h"

namespace kx {

struct RMOH;
struct RSES;
struct SavedConnectOptions;
struct Work;

// Bits of RKXC::Flags. Several threads change the word: always with fetch_or and fetch_and.
constexpr std::uint32_t connUnavailable = 0x1;
constexpr std::uint32_t connBroken = 0x2;
constexpr std::uint32_t connEstablished = 0x4;
constexpr std::uint32_t connTransactionOpen = 0x8;
constexpr std::uint32_t connDeleting = 0x20;
constexpr std::uint32_t connConsumeStarted = 0x40;
constexpr std::uint32_t connConsumeSuspended = 0x80;
constexpr std::uint32_t connQuiescing = 0x100;
constexpr std::uint32_t connConnecting = 0x800;
constexpr std::uint32_t connOthersWait = 0x1000;
constexpr std::uint32_t connHeld = 0x2000;
constexpr std::uint32_t connInRegistration = 0x4000;
constexpr std::uint32_t connThreadEnded = 0x8000;
constexpr std::uint32_t connStartedWithWait = 0x40000;
constexpr std::uint32_t connReconnecting = 0x2000000;
constexpr std::uint32_t connUnitOfWorkActive = 0x4000000;
constexpr std::uint32_t connUnitOfWorkLost = 0x8000000;
constexpr std::uint32_t connReconnected = 0x10000000;
constexpr std::uint32_t connEndFailedSession = 0x20000000;
constexpr std::uint32_t connStartMutexHeld = 0x40000000;
constexpr std::uint32_t connClientConversion = 0x80000000;

// Bits of RKXC::ReconnectStatus.
constexpr std::uint32_t reconnectPossible = 0x1;
constexpr std::uint32_t reconnectRequested = 0x2;

// Bits of RKXC::TransactionFlags.
constexpr std::uint32_t transactionDynamicRegistration = 0x2;
constexpr std::uint32_t transactionLocalModel = 0x10;
constexpr std::uint32_t transactionModelSettled = 0x20;
constexpr std::uint32_t transactionXaModel = 0x100;

constexpr std::uint32_t apiExitsLoaded = 0x4;  // bit of RKXC::ApiExitFlags

// Puts without a wait for the reply take message identifiers that the queue manager reserved.
struct ReservedTags {
  unsigned char Tag[24]{};
  std::int32_t Left = 0;
  std::int32_t IncrementOffset = 0;
};

// The last verbs of a connection, written by whoever holds it. An entry is whole, also at the end of the
// ring.
struct CallHistory {
  std::uint32_t Size = 0;  // words, besides the room for the longest entry
  std::uint32_t Position = 0;
  std::uint32_t* Words = nullptr;
};

struct ReconnectOutcome {
  std::int32_t CompCode = 0;
  std::int32_t Reason = 0;
};

struct RKXC {
  char EyeCatcher[4]{'R', 'K', 'X', 'C'};
  RKXC* Next = nullptr;  // in the owning thread's chain of thread-bound connections
  std::int32_t Hconn = -1;
  char AcceptedQMgrName[48]{};
  HandleContext MessageHandles;
  char ApplicationName[28]{};
  std::int32_t ApplicationType = 11;
  char UserIdentifier[12]{};
  char SecurityIdentifier[40]{};
  std::int32_t LongUserIdentifierLength = 0;
  char LongUserIdentifier[64]{};
  LookupEntry* ReleaseToken = nullptr;  // hold of the connect that made a shareable record

  std::atomic<std::uint32_t> Flags{0};
  std::atomic<std::uint32_t> ReconnectStatus{0};
  std::int32_t SharingConnects =
      0;  // guarded by ConnectionMutex; connects that use this connection's conversation

  char QMgrName[48]{};
  char QMgrId[48]{};
  char ConnectName[48]{};
  std::uint32_t TransactionFlags = 0;
  std::int32_t Rmid = 0;
  std::uint32_t ConnectOptions = 0;
  LookupTable* ObjectHandles = nullptr;
  ReservedTags Tags;

  MutexHandle ShareMutex = nullptr;       // held by the thread that uses a handle which blocks others
  MutexHandle StartMutex = nullptr;       // held while a control verb starts or stops consumption
  MutexHandle SessionMutex = nullptr;     // guards pSess and pFailedSess against the reconnection thread
  MutexHandle ConnectionMutex = nullptr;  // guards what connects that share a conversation look at
  EventHandle DispatchEvent = nullptr;
  EventHandle ConnectEvent = nullptr;         // posted when a connect that others wait for ends
  EventHandle SharingConnectsDone = nullptr;  // posted when SharingConnects becomes 0

  std::int32_t ConvClassNumber = 0;
  std::int32_t TransactionMonitorNotified = 0;
  RSES* pSess = nullptr;
  RSES* pFailedSess = nullptr;
  std::atomic<Work*> Owner{nullptr};  // thread that holds the connection for a verb
  std::uint32_t TraceId = 0;
  std::atomic<std::int32_t> UseCount{0};  // holds of the owner: the verb and each exit inside it
  unsigned char ConnectionIds[2][24]{};   // the second one survives reconnections
  ReconnectOutcome Reconnect;
  LookupEntry* pReopenEntry = nullptr;
  RMOH* FailedReopen = nullptr;
  std::int32_t FailedReopenRequest = 0;
  SavedConnectOptions* SavedOptions = nullptr;

  ApiExitBlock ApiExits;
  std::uint32_t ApiExitFlags = 0;
  KXAXP ExitParameters{};
  KXAXC ExitContext{};
  std::int32_t InSplExit = 0;
  std::int32_t bInterceptor = 0;

  CallHistory History;
};

}  // namespace kx
