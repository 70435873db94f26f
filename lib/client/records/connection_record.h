// One connection handle of the application.
//
// A verb holds the connection from its lock to its release (connection_lock.h). Who holds it may use every
// field; the notes beside the fields say what others may use, and how.
#pragma once

#include <kxclient/kxi.h>
#include <kxclient/kxi_exits.h>
#include <kxclient/kxi_xa.h>

#include <atomic>
#include <cstdint>
#include <cstring>

#include "lib/client/records/call_history.h"
#include "lib/client/records/consumption_record.h"
#include "lib/client/records/reconnection_record.h"
#include "platform/common/host_services.h"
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
constexpr std::uint32_t connInRegistration = 0x4000;
constexpr std::uint32_t connThreadEnded = 0x8000;
constexpr std::uint32_t connStartedWithWait = 0x40000;
constexpr std::uint32_t connReconnecting = 0x2000000;
constexpr std::uint32_t connUnitOfWorkActive = 0x4000000;
constexpr std::uint32_t connUnitOfWorkLost = 0x8000000;
constexpr std::uint32_t connReconnected = 0x10000000;
constexpr std::uint32_t connEndFailedSession = 0x20000000;
constexpr std::uint32_t connClientConversion = 0x80000000;

// Bits of RKXC::ReconnectStatus.
constexpr std::uint32_t reconnectPossible = 0x1;
constexpr std::uint32_t reconnectRequested = 0x2;
constexpr std::uint32_t reconnectGivenUp = 0x4;  // from before the event handler hears of it

// Bits of RKXC::TransactionFlags.
constexpr std::uint32_t transactionXaOpenDone = 0x2;
constexpr std::uint32_t transactionLocalModel = 0x10;
constexpr std::uint32_t transactionModelSettled = 0x20;
constexpr std::uint32_t transactionXaModel = 0x100;
constexpr std::uint32_t transactionBranchMustFail = 0x200;  // it has got a message that nobody has seen

constexpr std::uint32_t apiExitsLoaded = 0x4;  // bit of RKXC::ApiExitFlags

// Puts without a wait for the reply take message identifiers that the queue manager reserved.
struct ReservedTags {
  unsigned char Tag[24]{};
  std::int32_t Left = 0;
  std::int32_t IncrementOffset = 0;
};

// Registers the connection with its transaction manager, which fills in the transaction. 0 when it did.
using RegistrationRelay = std::int32_t (*)(std::int32_t rmid, XID32* transaction, std::int32_t flags,
                                           void* axReg, void* axUnreg);

struct ReconnectOutcome {
  std::int32_t CompCode = 0;
  std::int32_t Reason = 0;
};

struct RKXC {
  char EyeCatcher[4]{'R', 'K', 'X', 'C'};

  // Never change while the record is in the table of connections, so any thread may read them.
  std::int32_t Hconn = -1;
  std::uint32_t TraceId = 0;
  LookupEntry* TableEntry = nullptr;
  char QMgrName[48]{};  // as the connect asked for it
  char ApplicationName[28]{};
  std::int32_t ApplicationType = 11;
  char UserIdentifier[12]{};
  char SecurityIdentifier[40]{};
  char LongUserIdentifier[64]{};

  // Any thread, at any time.
  std::atomic<std::uint32_t> Flags{0};
  std::atomic<std::uint32_t> ReconnectStatus{0};
  std::atomic<std::uint32_t> ConnectOptions{0};
  std::atomic<std::int32_t> ConvClassNumber{0};
  // Why the last reconnection began, or failed; 0 once it succeeded.
  std::atomic<std::int32_t> ReconnectCause{0};

  // The hold. Owner is the work area of the thread that has it.
  std::atomic<Work*> Owner{nullptr};
  std::atomic<std::int32_t> UseCount{0};  // the owner's verb, and each exit and verb inside it
  std::int32_t TableHolds = 0;            // holds of the owner on TableEntry
  bool StartMutexTaken = false;           // by the owner, for as long as it holds the connection

  MutexHandle ShareMutex = nullptr;    // serialises the users of a handle that blocks; from before to after
                                       // the hold
  MutexHandle StartMutex = nullptr;    // held while consumption is started or stopped, and by the thread that
                                       // runs a callback
  MutexHandle SessionMutex = nullptr;  // guards the sessions below
  MutexHandle ConnectionMutex = nullptr;  // guards what follows it, and the change from and to connConnecting
  std::int32_t SharingConnects = 0;       // others that use the record without holding it; it stays meanwhile
  unsigned char ConnectionIds[2][24]{};   // current and first one; written by rccSetConnectionId

  EventHandle SharingConnectsDone = nullptr;  // posted when SharingConnects becomes 0
  EventHandle ConnectEvent = nullptr;         // posted when a connect that others wait for ends
  EventHandle DispatchEvent = nullptr;        // posted when the dispatcher has carried out a request

  // With SessionMutex, once the connection is reconnectable: the reconnection changes them, too.
  RSES* pSess = nullptr;
  RSES* pFailedSess = nullptr;  // while the connection is being re-established
  ReconnectOutcome Reconnect;
  Activity Verb;  // only its own thread changes it, and may read it without the mutex
  Activity Turn;

  ReconnectionRecord Reconnection;
  std::int32_t ReconnectDelay = 0;  // milliseconds until the next attempt, which the event handler may change

  RKXC* Next = nullptr;  // in the chain of the thread that the connection is bound to; only that thread
  char AcceptedQMgrName[48]{};
  char QMgrId[48]{};
  char ConnectName[48]{};
  SavedConnectOptions* SavedOptions = nullptr;
  LookupTable* ObjectHandles = nullptr;
  HandleContext MessageHandles;
  ReservedTags Tags;
  std::int32_t TransactionMonitorNotified = 0;

  std::uint32_t TransactionFlags = 0;
  std::int32_t Rmid = -1;             // none
  RegistrationRelay Relay = nullptr;  // none: the transaction manager starts every transaction itself
  LibraryHandle AxLibrary;            // of the transaction manager, with the next two in it
  void* AxReg = nullptr;
  void* AxUnreg = nullptr;

  LookupEntry* pReopenEntry = nullptr;
  RMOH* FailedReopen = nullptr;
  std::int32_t FailedReopenRequest = 0;
  ReconnectOutcome FailedReopenOutcome;

  ApiExitBlock ApiExits;
  std::uint32_t ApiExitFlags = 0;
  KXAXP ExitParameters{};
  KXAXC ExitContext{};
  std::int32_t InSplExit = 0;
  std::int32_t bInterceptor = 0;
  std::int32_t ProtectionPolicy = 0;  // 1 once an opened object needs message protection

  CallHistory History;

  ConsumptionState Consumption;
};

inline bool isConnectionRecord(const RKXC* connection) {
  return connection != nullptr && std::memcmp(connection->EyeCatcher, "RKXC", 4) == 0;
}
// Even handles are bound to the thread that connected, odd ones may be used by every thread.
constexpr bool isThreadBound(std::int32_t hconn) {
  return (hconn & 1) == 0;
}
inline bool isDelivering(const RKXC& connection) {
  return (connection.Flags & (connConsumeStarted | connConsumeSuspended)) == connConsumeStarted;
}
// Whether API exits run for a verb of the connection now. `exits` is its KXAXV_ bit.
inline bool areExitsDue(const RKXC& connection, std::int32_t exits) {
  const ApiExitBlock& block = connection.ApiExits;
  return block.Count >= 1 && block.Gate < 1 && (block.Registered & exits) != 0 &&
         (connection.Flags & connReconnecting) == 0;
}

}  // namespace kx
