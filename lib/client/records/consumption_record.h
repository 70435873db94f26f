// What a connection keeps for its callbacks: consumers, event handler and dispatcher.
#pragma once

#include <kxclient/kxi.h>

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <vector>

namespace kx {

struct MulticastEvent;
struct ProxyQueue;
struct RKXC;
struct rpqDISPATCHER;
struct Work;

// Bits of ConsumptionState::Marks. The first three are requests to the dispatcher, which clears them when it
// has carried them out.
constexpr std::uint32_t consumeStartPending = 0x1;
constexpr std::uint32_t consumeStopPending = 0x2;
constexpr std::uint32_t consumeSuspendPending = 0x4;
constexpr std::uint32_t consumeRequests = consumeStartPending | consumeStopPending | consumeSuspendPending;
constexpr std::uint32_t consumeSweepPending = 0x8;            // start, stop or deregister calls may be due
constexpr std::uint32_t consumeDeregistrationPending = 0x10;  // a callback has asked for one
constexpr std::uint32_t consumeOwnThread = 0x20;
constexpr std::uint32_t consumeAwaitsCheck = 0x40;  // no-message calls are being made
constexpr std::uint32_t consumeCheckOutstanding = 0x80;
constexpr std::uint32_t consumeStateDue = 0x100;        // the state that was sent last counted that check
constexpr std::uint32_t consumePendingFlowDue = 0x400;  // the queue manager is to hear when all are idle
constexpr std::uint32_t consumeHandlerListens = 0x800;  // registered, and not suspended
constexpr std::uint32_t consumeHandlerHearsMulticast = 0x1000;  // registered for multicast events
constexpr std::uint32_t consumeMulticastEventsDue = 0x2000;
constexpr std::uint32_t consumeVerbHasRun = 0x4000;  // since the check that comes before no-message calls

// Keeps a library loaded: for its registration, and for each call into it.
using CallbackLibrary = std::shared_ptr<void>;

struct EventHandler {
  KXCallback Function = nullptr;  // none is registered
  std::int32_t Options = 0;
  void* CallbackArea = nullptr;
  CallbackLibrary CallbackModule;
  bool Suspended = false;
};

// In the order of their registration. A change makes a new chain, so that walks go on over the one they have.
using ConsumerChain = std::shared_ptr<const std::vector<std::shared_ptr<ProxyQueue>>>;

constexpr std::int64_t noIndex = -1;

struct ConsumptionState {
  // Any thread, at any time.
  std::atomic<bool> HasCallbacks{false};  // from the first registration or start on
  std::atomic<std::uint32_t> Marks{0};
  std::atomic<std::uint32_t> EventsRaised{0};
  std::atomic<std::uint32_t> EventsDelivered{0};  // to the event handler
  std::atomic<std::int32_t> CallsInHand{0};       // callbacks that run, or are about to
  std::atomic<std::int32_t> UnseenMessages{0};    // that have come under syncpoint and wait in a queue
  std::atomic<std::int64_t> IdleIndex{noIndex};  // the index named when the consumers were last reported idle
  std::atomic<std::int32_t> StartWaiters{0};     // threads that wait for the start mutex
  std::atomic<Work*> LastDispatcher{nullptr};    // the work area of the last turn; only compared
  std::atomic<void*> ConnectionArea{nullptr};
  std::atomic<std::int32_t> HandleOfGet{
      KXHOBJ_NONE};  // the queue manager's, while a proxy queue serves a get
  // Messages that the consumers have had, and requests for one of them alone.
  std::atomic<std::uint64_t> Shares{0};

  // With the start mutex.
  EventHandler Handler;
  std::uint64_t SharesBeforeRound = 0;  // of such requests

  // Replaced with the start mutex and ChainMutex, inside which nothing is locked.
  std::mutex ChainMutex;
  ConsumerChain Consumers;

  // With MulticastEventsMutex, inside which nothing is locked. The oldest first.
  std::mutex MulticastEventsMutex;
  std::list<std::shared_ptr<MulticastEvent>> MulticastEvents;

  // Changed with the asynchronous-consume mutex.
  rpqDISPATCHER* Dispatcher = nullptr;
  RKXC* NextAttached = nullptr;
  std::int64_t TurnDeadline = 0;           // of the nearest no-message call; 0 = none
  std::atomic<bool> TurnDue{false};        // only while attached
  std::atomic<std::int32_t> VerbsAway{0};  // that have given the connection up until their request is done
};

}  // namespace kx
