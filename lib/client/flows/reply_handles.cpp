#include "lib/client/flows/reply_handles.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "lib/client/flows/descriptor_copies.h"
#include "lib/client/flows/verb_flows.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/records/object_handles.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::int32_t noHandle = -1;

// The entry whose object is being opened again after a reconnection.
LookupEntry* entryToReopen(const RKXC* connection) {
  return (connection->Flags & connReconnecting) != 0 ? connection->pReopenEntry : nullptr;
}

// The handle functions start with a clean outcome of their own: a warning of the reply must survive them.
void moveHandle(VerbCall& call, LookupEntry* entry, RMOH* object, std::int32_t serverHandle) {
  object->ServerHandle = serverHandle;
  if (isMulticast(*object)) object->Multicast.LiveHandle = serverHandle;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  rccMoveObjectHandle(call.connection, entry, object, &compCode, &reason);
  if (compCode == KXCC_FAILED) call.refuse(reason);
}

RMOH* newObject(ObjectKind kind, std::int32_t serverHandle, std::int32_t options) {
  RMOH* object = newObjectHandle();
  if (object == nullptr) return nullptr;
  object->Kind = kind;
  object->ServerHandle = serverHandle;
  object->OpenOptions = static_cast<std::uint32_t>(options);
  return object;
}

RMOH* newOpenedObject(const OpenedObject& opened) {
  RMOH* object = newObject(ObjectKind::opened, opened.ServerHandle, opened.Options);
  if (object == nullptr) return nullptr;
  std::memcpy(object->ObjectName, opened.Name, sizeof object->ObjectName);
  std::memcpy(object->ObjectQMgrName, opened.QMgrName, sizeof object->ObjectQMgrName);
  object->ObjectDescriptor = rcafCopyOD(*opened.Descriptor);
  if (object->ObjectDescriptor != nullptr) return object;
  freeObjectHandle(object);
  return nullptr;
}

RMOH* newSubscription(const SubscribedObjects& subscribed) {
  RMOH* object = newObject(ObjectKind::subscription, subscribed.ServerSubscription, 0);
  if (object == nullptr) return nullptr;
  object->DestinationHandle = subscribed.Destination;
  object->SubscriptionDescriptor = rcafCopySD(*subscribed.Descriptor);
  if (object->SubscriptionDescriptor == nullptr) {
    freeObjectHandle(object);
    return nullptr;
  }
  object->SubscriptionDescriptor->Options = subscribed.Options;
  return object;
}

std::int32_t optionsOfManagedQueue(std::int32_t subscribeOptions) {
  if ((subscribeOptions & KXSO_READ_AHEAD) != 0) return managedQueueOptions | KXOO_READ_AHEAD;
  if ((subscribeOptions & KXSO_NO_READ_AHEAD) != 0) return managedQueueOptions | KXOO_NO_READ_AHEAD;
  return managedQueueOptions;
}

bool hasManagedQueue(const SubscribedObjects& subscribed) {
  return subscribed.ServerQueue != subscribed.SentQueue && subscribed.ServerQueue != 0 &&
         subscribed.ServerQueue != noHandle;
}

// The queue manager has opened something that the application will not hear of.
void closeAtQueueManager(VerbCall& call, std::int32_t serverHandle) {
  VerbRequest close{.Type = requestClose};
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  VerbCall closing{call.work, call.connection, call.session, close, &compCode, &reason};
  closing.serverHandle = serverHandle;
  closeFlow(closing);
  if (reason == KXRC_CONNECTION_BROKEN) call.breakOff(closing.failure);
}

// In the table the object gets the handle that the application sees. There is no object without storage.
bool enter(VerbCall& call, RMOH* object) {
  if (object == nullptr) {
    call.refuse(KXRC_STORAGE_SHORTAGE, rrxError2(&call.work->Error, channelNoStorage));
    return false;
  }
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  rccAddObjectHandle(call.connection, object, &compCode, &reason);
  if (compCode == KXCC_FAILED) call.refuse(reason);
  return compCode != KXCC_FAILED;
}

RMOH* enterOpened(VerbCall& call, const OpenedObject& opened) {
  RMOH* object = newOpenedObject(opened);
  if (enter(call, object)) return object;
  if (object != nullptr) freeObjectHandle(object);
  closeAtQueueManager(call, opened.ServerHandle);
  return nullptr;
}

// The subscription and its managed queue, where there is one, both or none.
bool enterSubscription(VerbCall& call, RMOH* subscription, RMOH* queue) {
  if (!enter(call, subscription)) return false;
  if (queue == nullptr || enter(call, queue)) return true;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  rccDeleteObjectHandle(call.connection, subscription, &compCode, &reason);
  return false;
}

// The records that are there keep the application's handles.
RMOH* moveSubscription(VerbCall& call, LookupEntry* entry, const SubscribedObjects& subscribed) {
  RMOH* subscription = static_cast<RMOH*>(entry->Record);
  moveHandle(call, entry, subscription, subscribed.ServerSubscription);
  RMOH* queue = subscription->ManagedQueue;
  if (isMulticast(*subscription) && hasManagedQueue(subscribed))
    closeAtQueueManager(call, subscribed.ServerQueue);
  if (queue == nullptr || isMulticast(*subscription)) return subscription;

  LookupEntry* queueEntry = nullptr;
  if (zutLookupGet(call.connection->ObjectHandles, LookupBy::assignedHandle, queue->ClientHandle, nullptr,
                   nullptr, &queueEntry) == rcOk)
    moveHandle(call, queueEntry, queue, subscribed.ServerQueue);
  return subscription;
}

}  // namespace

const RMOH* reopenedObject(const VerbCall& call) {
  const LookupEntry* entry = entryToReopen(call.connection);
  return entry != nullptr ? static_cast<const RMOH*>(entry->Record) : nullptr;
}

OfferedQueue::OfferedQueue(VerbCall& call, bool wanted, std::int32_t openOptions) : work_(call.work) {
  const RSES& session = *call.session;
  if (!wanted || session.ProtocolLevel < levelOfReadAhead || session.ConvPerSocket == 0) return;
  if (reopenedObject(call) != nullptr) return;  // the object keeps its queue
  rpqCreateProxyQueue(call.work, call.connection, static_cast<std::uint32_t>(openOptions), &queue_,
                      call.compCode, call.reason);
  isOwned_ = queue_ != nullptr;
}

OfferedQueue::~OfferedQueue() {
  if (isOwned_) rpqDeleteProxyQueue(work_, queue_);
}

void OfferedQueue::giveTo(RMOH* object) {
  if (queue_ == nullptr) return;
  rpqSetReadAhead(work_, queue_, object);
  isOwned_ = false;
}

RMOH* rcafOpenReplyToHandle(VerbCall& call, const OpenedObject& opened, OfferedQueue& offered) {
  RMOH* object = nullptr;
  if (LookupEntry* entry = entryToReopen(call.connection)) {
    object = static_cast<RMOH*>(entry->Record);
    moveHandle(call, entry, object, opened.ServerHandle);
  } else {
    object = enterOpened(call, opened);
    if (object == nullptr) return nullptr;
  }
  // A publisher keeps the defaults of its first open: its puts go on beside a reconnection.
  if (call.session->ProtocolLevel >= levelOfOpenParameters && !isMulticast(*object)) {
    object->DefPersistence = opened.DefPersistence;
    object->DefPutResponseType = opened.DefPutResponseType;
    object->DefReadAhead = opened.DefReadAhead;
    object->RecsPresent = object->ObjectDescriptor->RecsPresent;
  }
  if (opensForInput(opened.Options)) offered.giveTo(object);
  xtr_parms(
      "HObj: <%d>\n DefPersistence: <%d>\n DefPutResponseType: <%d>\n DefReadAhead: <%d> hProxy: <%p> "
      "RecsPresent: <%d>",
      object->ServerHandle, object->DefPersistence, object->DefPutResponseType, object->DefReadAhead,
      static_cast<void*>(object->Proxy), object->RecsPresent);
  return object;
}

RMOH* rcafSubReplyToHandles(VerbCall& call, const SubscribedObjects& subscribed, OfferedQueue& offered) {
  if (LookupEntry* entry = entryToReopen(call.connection)) return moveSubscription(call, entry, subscribed);

  RMOH* subscription = newSubscription(subscribed);
  RMOH* queue = nullptr;
  if (subscription != nullptr && hasManagedQueue(subscribed)) {
    queue = newObject(ObjectKind::subscription, subscribed.ServerQueue,
                      optionsOfManagedQueue(subscribed.Options));
    if (queue == nullptr) freeObjectHandle(std::exchange(subscription, nullptr));
  }
  if (!enterSubscription(call, subscription, queue)) {
    if (subscription != nullptr) freeObjectHandle(subscription);
    if (queue != nullptr) freeObjectHandle(queue);
    closeAtQueueManager(call, subscribed.ServerSubscription);
    if (hasManagedQueue(subscribed)) closeAtQueueManager(call, subscribed.ServerQueue);
    return nullptr;
  }

  if (queue == nullptr) {
    if ((subscribed.Options & KXSO_MANAGED) == 0) rccCountSubscription(call.connection, subscription);
    return subscription;
  }
  subscription->ManagedQueue = queue;
  queue->Subscription = subscription;
  queue->DefReadAhead = subscribed.DefReadAhead;
  offered.giveTo(queue);
  return subscription;
}

void withdrawObject(VerbCall& call, RMOH* object) {
  const std::int32_t serverHandle = object->ServerHandle;
  rpqDeleteProxyQueue(call.work, rccExchangeProxyQueue(call.connection, object, nullptr));
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  rccDeleteObjectHandle(call.connection, object, &compCode, &reason);
  if (compCode != KXCC_FAILED) freeObjectHandle(object);
  if (*call.reason != KXRC_CONNECTION_BROKEN) closeAtQueueManager(call, serverHandle);
}

}  // namespace kx
