// The messages of one object handle that have come and are not yet taken, with what the queue manager was
// asked for.
#pragma once

#include <kxclient/kxi.h>

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "lib/client/readahead/short_lock.h"
#include "lib/client/records/consumption_record.h"

namespace kx {

struct ksiSelection;
struct CONV;
struct RKXC;
struct RMOH;
struct Work;

// ---- Elements ----

// Bits of ProxyMessage::Type.
constexpr std::uint32_t elementMessage = 0x1;  // else a notification
constexpr std::uint32_t elementUnderSyncpoint = 0x2;
constexpr std::uint32_t elementInUse = 0x4;  // by a callback
constexpr std::uint32_t elementFreeAfterUse = 0x8;
constexpr std::uint32_t elementBrowsed = 0x10;  // the message is still on the queue manager's queue

// Bits of ProxyMessage::Status, as they travel.
constexpr std::uint16_t messageEndsStream = 0x01;  // no more comes until the client asks
constexpr std::uint16_t messageAllowsSegmentation = 0x02;
constexpr std::uint16_t messageIsSegment = 0x04;
constexpr std::uint16_t messageIsLastSegment = 0x08;
constexpr std::uint16_t messageInGroup = 0x10;
constexpr std::uint16_t messageLastInGroup = 0x20;
constexpr std::uint16_t messageHasProperties = 0x40;

constexpr std::uint32_t propertyPartHeaderLength = 12;  // "MPH ", version, length of the whole block

// One block of memory, with data and properties behind the record. A notification has only its codes.
struct ProxyMessage {
  ProxyMessage* Newer = nullptr;
  ProxyMessage* Older = nullptr;
  std::uint32_t Type = 0;
  std::int32_t CompCode = KXCC_OK;
  std::int32_t ReasonCode = KXRC_NONE;
  std::int64_t AddedTime = 0;  // seconds; 0 where nothing is purged
  std::uint16_t SelectionIndex = 0;
  std::uint16_t WayOfTaking = 0;  // of that selection, since the queue remembers only the latest ones
  std::uint16_t KXMDLen = 0;
  std::uint16_t Status = 0;
  std::uint8_t MsgToken[16]{};
  char ResolvedQName[48]{};
  KXMD MsgDescriptor = KXMD_DEFAULT;
  std::int32_t ActMsgLength = 0;  // on the queue manager
  std::int32_t MsgLength = 0;     // here
  std::span<char> MsgProps;       // the whole block with its header; empty without properties
  char* Data = nullptr;
};

inline bool isMessage(const ProxyMessage& element) {
  return (element.Type & elementMessage) != 0;
}

inline bool isUnderSyncpoint(const ProxyMessage& element) {
  return (element.Type & elementUnderSyncpoint) != 0;
}

// What a message counts for against the water marks.
inline std::int64_t sizeOf(const ProxyMessage& element) {
  return isMessage(element) ? std::int64_t{element.KXMDLen} + element.MsgLength : 0;
}

// An element with room for so many bytes; `Type` and `KXMDLen` are the caller's to set. A failure is pending
// in the work area.
std::int32_t AllocMessage(Work* work, std::int32_t dataLength, std::size_t propertiesLength,
                          ProxyMessage** element);
// Only marks an element that a callback uses. Accepts none.
void FreeMessage(Work* work, ProxyMessage* element);

// ---- The queue ----

// Bits of ProxyQueue::Status.
constexpr std::uint32_t queueRefillDue = 0x1;  // to be sent once the mutex can be given up
constexpr std::uint32_t queueGetWaiting = 0x2;
constexpr std::uint32_t queueWaiterPosted = 0x4;
constexpr std::uint32_t queueGetInhibited = 0x8;
constexpr std::uint32_t queueCheckDue = 0x10;  // the dispatcher is to see whether the consumer must ask
constexpr std::uint32_t queueBrowseMode = 0x20;
constexpr std::uint32_t queueGetCancelled = 0x40;  // that is what ended the stream
constexpr std::uint32_t queueQuiesced = 0x80;
constexpr std::uint32_t queueToldOfQuiescing = 0x100;
constexpr std::uint32_t queueOptionsFixed = 0x200;
constexpr std::uint32_t queueStreaming = 0x400;
constexpr std::uint32_t queueRequestNeeded = 0x800;
constexpr std::uint32_t queueDiscardArrivals = 0x1000;
constexpr std::uint32_t queueErrorPending = 0x2000;  // the stream has ended, with or without a failure
constexpr std::uint32_t queueReadAheadEnabled = 0x4000;
constexpr std::uint32_t queueNoRefill = 0x8000;
constexpr std::uint32_t queueSelectionChanged = 0x10000;
constexpr std::uint32_t queueConsumeMode = 0x20000;
constexpr std::uint32_t queueSuspended = 0x40000;
constexpr std::uint32_t queueDeletePending = 0x80000;
constexpr std::uint32_t queueOffChain = 0x100000;  // suspended, and not to hear of start and stop meanwhile
constexpr std::uint32_t queueDeregistrationPending = 0x200000;
constexpr std::uint32_t queueStartDelivered = 0x400000;
constexpr std::uint32_t queueStopDelivered = 0x800000;
constexpr std::uint32_t queueNoMessageDue = 0x1000000;
constexpr std::uint32_t queueGetOptionsSet = 0x2000000;  // a get has replaced the consumer's options
constexpr std::uint32_t queueGetInProgress = 0x4000000;
constexpr std::uint32_t queueDeliveredDirectly = 0x8000000;  // DirectMessage is arriving, or has arrived
constexpr std::uint32_t queueTransactionalGet = 0x10000000;
constexpr std::uint32_t queueClosing = 0x20000000;
constexpr std::uint32_t queueTransactionPaused = 0x40000000;
constexpr std::uint32_t queueSkipsMessage = 0x80000000;  // the segments of the one in progress are dropped

// Bits of ProxyQueue::QueueStatus, which the queue manager is told.
constexpr std::uint32_t streamPossible = 0x1;
constexpr std::uint32_t streamBacklogged = 0x2;
constexpr std::uint32_t streamPrevented = 0x4;  // by the options of the get

template <std::size_t length>
struct SelectedIdentifier {
  std::uint8_t Value[length]{};
  bool IsSet = false;  // named by the match options, and not null
};

struct ProxyQueue {
  char EyeCatcher[4]{'R', 'P', 'Q', ' '};

  // Set before another thread can find the queue. The handle's record may go before the queue does, so the
  // queue has its own copy of the handle.
  RKXC* pConn = nullptr;
  RMOH* pObjHandle = nullptr;  // only for the verb that holds the connection
  KXHOBJ ClientHandle = KXHOBJ_NONE;
  std::uint32_t OpenOptions = 0;
  bool Multicast = false;  // fed by the multicast adapter; sends no flows
  bool ReadsAhead = false;
  ksiSelection* Selector = nullptr;
  std::int64_t HighwaterMark = 0;  // bytes
  std::int64_t LowwaterMark = 0;
  std::int32_t PurgeTime = 0;  // seconds
  EventHandle Event = nullptr;
  MutexHandle Mutex = nullptr;
  // The use of the object handle, until the deletion. Session index and consumer chain have copies, and the
  // record goes with the last of them.
  std::shared_ptr<ProxyQueue> Self;

  // All that follows is guarded by Mutex.
  std::uint32_t Status = queueRequestNeeded;
  std::uint32_t QueueStatus = 0;
  const CONV* hConv = nullptr;  // on which ServerHandle is valid; only compared
  std::int32_t ServerHandle = KXHOBJ_NONE;

  // The list. What lies before the top has been passed over by searches.
  ProxyMessage* pQueueNewest = nullptr;
  ProxyMessage* pQueueOldest = nullptr;
  ProxyMessage* pQueueTop = nullptr;
  ProxyMessage* pLastBrowsed = nullptr;
  std::int32_t Depth = 0;

  // The message that is arriving.
  ProxyMessage* pProgressMsg = nullptr;
  std::int32_t ProgressMsgOffset = 0;
  std::int32_t ProgressMsgIndex = 0;
  std::size_t PropsReceived = 0;
  std::uint32_t ReceivedSegments = 0;  // tells a waiting get that something is happening
  std::uint32_t LastReceivedIndex = 0;
  char LastResolvedQName[48]{};
  std::int32_t LastCompCode = KXCC_OK;  // of a stream that has failed
  std::int32_t LastReason = KXRC_NONE;

  // A get that does not stream lends its buffer. The message that goes there is described by an element
  // that is on no list.
  char* DirectBuffer = nullptr;
  std::int32_t DirectBufferLength = -1;  // none is lent
  ProxyMessage DirectMessage;
  std::unique_ptr<char[]> pDirectProps;

  // Options and selection of the last get or registration.
  std::uint32_t SelectionIndex = 0;
  // Whether each selection browses, or its syncpoint option, by the end of its index: answers to earlier ones
  // may still come.
  std::array<std::uint16_t, 256> WaysOfTaking{};
  bool AskedSinceCheck = false;  // that comes before no-message calls
  bool GetHasLeave = false;      // a get's request is unanswered, so a message may come under syncpoint
  SelectedIdentifier<24> CurrentMsgId;
  SelectedIdentifier<24> CurrentCorrelId;
  SelectedIdentifier<24> CurrentGroupId;
  SelectedIdentifier<16> CurrentMsgToken;
  std::int32_t MatchOptions = 0;
  std::int32_t Offset = 0;
  std::int32_t MsgSeqNumber = 0;
  std::int32_t GetMsgOptions = 0;
  std::int32_t ImmutableGmoOpts = 0;
  std::int32_t CodedCharSetId = 0;
  std::int32_t Encoding = 0;
  std::int32_t MaxMsgLength = 0;
  std::int32_t KXMDVersion = 1;
  KXHMSG GetMsgHandle = KXHMSG_NONE;

  // Bytes of messages.
  std::int64_t CurrentBytes = 0;    // on the list
  std::int64_t ReceivedBytes = 0;   // since the last request
  std::int64_t ProcessedBytes = 0;  // removed since the last request
  std::int64_t RequestedBytes = 0;
  std::int64_t BackLog = 0;  // passed over

  std::int64_t LastCheckPurge = 0;
  std::int32_t PurgedMsgs = 0;
  std::int32_t DiscardedSinceReport = 0;
  std::uint64_t ReceivedMsgs = 0;  // counted by the multicast adapter
  std::uint64_t DiscardedMsgs = 0;
  std::uint64_t DeliveredMsgs = 0;

  // The consumer. One is registered while the descriptor has a function.
  KXCBD ConsumerCbd{};
  KXGMO ConsumerGmo{};
  KXMD ConsumerMd{};
  KXCBC CallbackContext{};
  CallbackLibrary CallbackModule;
  KXHMSG ConsumerMsgHandle = KXHMSG_NONE;  // kept from deletion while the consumer is registered
  std::uint32_t AsyncSelectionIndex = 0;
  std::int64_t NoMsgTime = 0;  // milliseconds; 0 = no deadline
  std::uint32_t EventsRaised = 0;
  std::uint64_t LastShare = 0;  // its number in ConsumptionState::Shares; changed with the start mutex, too
};

inline bool hasStatus(const ProxyQueue& queue, std::uint32_t bits) {
  return (queue.Status & bits) != 0;
}

inline void setStatus(ProxyQueue* queue, std::uint32_t bits, bool isSet) {
  queue->Status = isSet ? queue->Status | bits : queue->Status & ~bits;
}

// Whether a message may wait at the queue manager for the leave to come under syncpoint. The mark alone may
// be of an earlier reader, and stands until a message comes.
inline bool isHeldBack(const ProxyQueue& queue) {
  constexpr std::uint32_t marks = queueTransactionPaused | queueTransactionalGet;
  return (queue.Status & marks) == marks;
}

inline std::uint16_t& wayOfTaking(ProxyQueue* queue, std::uint32_t selectionIndex) {
  return queue->WaysOfTaking[selectionIndex % queue->WaysOfTaking.size()];
}

inline bool hasConsumer(const ProxyQueue& queue) {
  return queue.ConsumerCbd.CallbackFunction != nullptr;
}

inline bool hasActiveConsumer(const ProxyQueue& queue) {
  return hasConsumer(queue) && !hasStatus(queue, queueSuspended | queueDeregistrationPending);
}

// Milliseconds, or KX_UNLIMITED for a consumer that is not told when no message comes.
inline std::int32_t waitIntervalOf(const ProxyQueue& queue) {
  return (queue.ConsumerGmo.Options & KXGMO_WAIT) != 0 ? queue.ConsumerGmo.WaitInterval : KX_UNLIMITED;
}

// The consumers as they are now. The queues stay for as long as the chain is kept.
ConsumerChain consumersOf(RKXC* connection);

// The first reason stands, unless a failure follows a warning.
inline void mergeOutcome(std::int32_t newCompCode, std::int32_t newReason, std::int32_t* compCode,
                         std::int32_t* reason) {
  if (newReason == KXRC_NONE) return;
  if (*reason != KXRC_NONE && (*compCode != KXCC_WARNING || newCompCode != KXCC_FAILED)) return;
  *compCode = newCompCode;
  *reason = newReason;
}

// Function numbers in traces and failure records, within componentClient.
enum ReadAheadFunction : int {
  proxyCreate = 960,
  proxyDelete = 961,
  proxyDataReceived = 962,
  proxyGet = 963,
  proxyRequestMessages = 964,
  proxyControlFlow = 965,
  proxyClose = 966,
  proxyClearBrowsed = 967,
  proxyDump = 968,
  consumeRegister = 970,
  consumeControl = 971,
  consumeDispatcher = 972,
  consumeInvoke = 973,
  consumeRaiseEvent = 974,
};

}  // namespace kx
