#include "lib/client/reconnect/reopen_handles.h"

#include <algorithm>
#include <span>
#include <utility>

#include "lib/client/flows/descriptor_copies.h"
#include "lib/client/readahead/requests.h"
#include "lib/client/reconnect/reconnect.h"
#include "lib/client/records/object_handles.h"
#include "lib/client/records/open_options.h"
#include "lib/kxi/exported_verbs.h"
#include "lib/wire/protocol.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

struct Walk {
  Work* work;
  RKXC* connection;
  AttemptOutcome outcome = AttemptOutcome::complete;
};

// ---- A handle that fails ----

// Of a distribution list; the saved descriptor's own.
std::span<KXResponseRecord> responsesOf(const KXOD& descriptor) {
  if (descriptor.Version < 2 || descriptor.RecsPresent <= 0 || descriptor.ObjectRecPtr == nullptr) return {};
  return {descriptor.ResponseRecPtr, static_cast<std::size_t>(descriptor.RecsPresent)};
}

// As much as the status verb reports, and as there is storage for.
RMOH* describe(const RMOH& object) {
  RMOH* copy = newObjectHandle();
  if (copy == nullptr) return nullptr;
  copy->Kind = object.Kind;
  copy->OpenOptions = object.OpenOptions;
  if (object.SubscriptionDescriptor != nullptr)
    copy->SubscriptionDescriptor = rcafCopySD(*object.SubscriptionDescriptor);
  if (object.ObjectDescriptor != nullptr) copy->ObjectDescriptor = rcafCopyOD(*object.ObjectDescriptor);
  if (copy->ObjectDescriptor != nullptr)
    std::ranges::copy(responsesOf(*object.ObjectDescriptor), copy->ObjectDescriptor->ResponseRecPtr);
  return copy;
}

void recordFailure(Walk& walk, const RMOH& object, SegmentType verb, std::int32_t reason, bool mayPass) {
  RKXC* connection = walk.connection;
  forgetFailedReopen(connection);
  connection->FailedReopen = describe(object);
  connection->FailedReopenRequest = verb;
  connection->FailedReopenOutcome = {KXCC_FAILED, reason};
  walk.outcome = mayPass || isWorthReconnecting(reason) ? AttemptOutcome::later : AttemptOutcome::failed;
}

// ---- Objects ----

ReconnectOutcome open(const RKXC& connection, const RMOH& object, KXOD descriptor) {
  LPOO options{.Options = static_cast<std::int32_t>(object.OpenOptions)};
  KXHOBJ hobj = KXHOBJ_NONE;
  ReconnectOutcome outcome;
  reqKXOPEN(connection.Hconn, &descriptor, &options, &hobj, &outcome.CompCode, &outcome.Reason);
  return outcome;
}

// The object that the first open led to.
KXOD resolvedDescriptor(const RMOH& object) {
  KXOD descriptor = *object.ObjectDescriptor;
  if ((object.OpenOptions & KXOO_BIND_ON_OPEN) == 0)
    std::ranges::copy(object.ObjectQMgrName, descriptor.ObjectQMgrName);
  return descriptor;
}

// Makes a dynamic queue again, from its model and under its name.
KXOD modelDescriptor(const RMOH& object) {
  KXOD descriptor = resolvedDescriptor(object);
  std::ranges::copy(descriptor.ObjectName, descriptor.DynamicQName);
  std::ranges::copy(object.ObjectName, descriptor.ObjectName);
  return descriptor;
}

// Somebody else has made the dynamic queue in between.
bool isMadeMeanwhile(std::int32_t reason) {
  return reason == KXRC_OBJECT_ALREADY_EXISTS || reason == KXRC_DYNAMIC_QUEUE_REFUSED;
}

ReconnectOutcome openOrMake(const RKXC& connection, const RMOH& object) {
  constexpr int rounds = 3;
  ReconnectOutcome outcome;
  for (int round = 0; round < rounds; ++round) {
    outcome = open(connection, object, resolvedDescriptor(object));
    if (outcome.Reason != KXRC_OBJECT_NAME_UNKNOWN || object.ObjectDescriptor->ObjectType != KXOT_QUEUE)
      break;
    outcome = open(connection, object, modelDescriptor(object));
    if (!isMadeMeanwhile(outcome.Reason)) break;
  }
  return outcome;
}

void reopenObject(Walk& walk, RMOH& object) {
  object.SubscriptionsBack = 0;
  ReconnectOutcome outcome = openOrMake(*walk.connection, object);
  if (outcome.Reason == KXRC_MULTIPLE_REASONS) {
    const auto responses = responsesOf(*object.ObjectDescriptor);
    const auto first = std::ranges::find(responses, KXCC_FAILED, &KXResponseRecord::CompCode);
    if (first != responses.end()) outcome = {first->CompCode, first->Reason};
  }
  if (outcome.CompCode != KXCC_FAILED) return;
  // The old conversation may still have the queue for itself.
  const bool mayPass = outcome.Reason == KXRC_OBJECT_IN_USE || isMadeMeanwhile(outcome.Reason);
  recordFailure(walk, object, requestOpen, outcome.Reason, mayPass);
}

// ---- Subscriptions ----

ReconnectOutcome subscribe(const RKXC& connection, KXHOBJ queue, KXSD descriptor) {
  KXHOBJ hsub = KXHOBJ_NONE;
  ReconnectOutcome outcome;
  reqKXSUB(connection.Hconn, nullptr, &descriptor, nullptr, &queue, &hsub, &outcome.CompCode,
           &outcome.Reason);
  return outcome;
}

// Tenths of a second.
std::int32_t expiryLeft(const RMOH& subscription) {
  constexpr std::int64_t microsecondsPerTenth = 100000;
  if (subscription.SubExpiry == KX_UNLIMITED) return KX_UNLIMITED;
  std::int64_t now = 0;
  xcsQueryMTimeFn(&now);
  const std::int64_t elapsed = (now - subscription.RegistrationTime) / microsecondsPerTenth;
  return static_cast<std::int32_t>(std::max<std::int64_t>(subscription.SubExpiry - elapsed, 1));
}

// A durable subscription is still there, any other has gone. The application's own queue goes on getting
// publications with the correlation identifier that it knows.
std::int32_t optionsToSubscribeAgain(std::int32_t options) {
  if ((options & KXSO_MANAGED) == 0) options |= KXSO_KEEP_EMPTY_CORREL_ID;
  if ((options & KXSO_DURABLE) != 0) return (options & KXSO_CREATE) != 0 ? options | KXSO_RESUME : options;
  return (options & KXSO_ALTER) != 0 ? options | KXSO_CREATE : options;
}

// Whether the queue manager gave the subscription up when the application closed it. Then only its managed
// queue is left, and somebody else may have its name.
bool isGivenUp(const RMOH& subscription) {
  constexpr std::int32_t mayOutliveClose = KXSO_DURABLE | KXSO_RESUME | KXSO_ALTER;
  return (subscription.Flags & objectLogicallyDeleted) != 0 &&
         ((subscription.CloseOptions & KXCO_DELETE) != 0 ||
          (subscription.SubscriptionDescriptor->Options & mayOutliveClose) == 0);
}

// The managed queue comes back only with a subscription.
void makeAnonymous(KXSD* descriptor) {
  descriptor->Options &= ~(KXSO_DURABLE | KXSO_RESUME | KXSO_ALTER);
  descriptor->Options |= KXSO_CREATE;
  descriptor->SubName = KXCHARV_DEFAULT;
}

// What the application has closed came back for the sake of a subscription.
void closeIfDeleted(const RKXC& connection, const RMOH* object) {
  if (object == nullptr || (object->Flags & objectLogicallyDeleted) == 0) return;
  KXHOBJ hobj = object->ClientHandle;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  reqKXCLOSE(connection.Hconn, &hobj, object->CloseOptions & ~KXCO_QUIESCE, &compCode, &reason);
}

// A queue that the application has closed is open only until its subscriptions are back: a handle that was
// opened later may want it for itself.
void closeDestinationIfDeleted(const RKXC& connection, const RMOH& subscription) {
  RMOH* queue = rccFindDestination(&connection, subscription);
  if (queue != nullptr && ++queue->SubscriptionsBack == queue->Subscriptions)
    closeIfDeleted(connection, queue);
}

void reopenSubscription(Walk& walk, const RMOH& subscription) {
  KXSD descriptor = *subscription.SubscriptionDescriptor;
  descriptor.SubExpiry = expiryLeft(subscription);
  if (isGivenUp(subscription)) makeAnonymous(&descriptor);
  descriptor.Options = optionsToSubscribeAgain(descriptor.Options);
  const ReconnectOutcome outcome = subscribe(*walk.connection, subscription.DestinationHandle, descriptor);
  if (outcome.CompCode == KXCC_FAILED) {
    // The old conversation may still have the subscription, or its name.
    const bool mayPass = outcome.Reason == KXRC_OBJECT_IN_USE || outcome.Reason == KXRC_OBJECT_ALREADY_EXISTS;
    return recordFailure(walk, subscription, requestSubscribe, outcome.Reason, mayPass);
  }
  closeIfDeleted(*walk.connection, &subscription);
  closeIfDeleted(*walk.connection, subscription.ManagedQueue);
  closeDestinationIfDeleted(*walk.connection, subscription);
}

// ---- Multicast ----

// It goes on without the queue manager. But once the topic has another group, or none, publishers and
// subscribers would no longer meet.
void checkMulticast(Walk& walk, const RMOH& object, SegmentType verb, const ReconnectOutcome& outcome) {
  if (outcome.Reason == KXRC_MULTICAST_CONFIGURATION_ERROR)
    recordFailure(walk, object, verb, outcome.Reason, false);
}

// Until a reply gives it a handle again, the queue manager hears nothing more of the object.
void reopenPublisher(Walk& walk, RMOH& publisher) {
  publisher.Multicast.LiveHandle = KXHOBJ_NONE;
  const ReconnectOutcome outcome = open(*walk.connection, publisher, *publisher.ObjectDescriptor);
  checkMulticast(walk, publisher, requestOpen, outcome);
}

void reopenMulticastSubscription(Walk& walk, RMOH& subscription) {
  subscription.Multicast.LiveHandle = KXHOBJ_NONE;
  if ((subscription.Flags & objectLogicallyDeleted) != 0) return;
  // The reply writes into the texts, and deliveries read those of the record meanwhile.
  KXSD* descriptor = rcafCopySD(*subscription.SubscriptionDescriptor);
  if (descriptor == nullptr) return;
  const ReconnectOutcome outcome = subscribe(*walk.connection, KXHOBJ_NONE, *descriptor);
  checkMulticast(walk, subscription, requestSubscribe, outcome);
  xcsFreeMemFn(0, componentClient, 0, descriptor);
}

// ---- The walk ----

void reopen(Walk& walk, RMOH& object) {
  switch (object.Kind) {
    case ObjectKind::opened: return reopenObject(walk, object);
    case ObjectKind::subscription: return reopenSubscription(walk, object);
    case ObjectKind::multicastPublisher: return reopenPublisher(walk, object);
    case ObjectKind::multicastSubscription: return reopenMulticastSubscription(walk, object);
    case ObjectKind::multicastLocalQueue: return;
  }
}

// A managed queue moves with its subscription, which comes before it.
bool rrcReopenHandle(LookupTable*, LookupEntry* entry, void* argument) {
  Walk& walk = *static_cast<Walk*>(argument);
  RMOH& object = *static_cast<RMOH*>(entry->Record);
  if (object.Subscription == nullptr) {
    walk.connection->pReopenEntry = entry;
    reopen(walk, object);
    walk.connection->pReopenEntry = nullptr;
  }
  walk.work->pSess = walk.connection->pSess;
  if (walk.outcome == AttemptOutcome::complete && object.Proxy != nullptr &&
      rpqClearBrowsed(walk.work, walk.connection, object.Proxy) != 0)
    walk.outcome = AttemptOutcome::later;
  return walk.outcome != AttemptOutcome::complete;
}

}  // namespace

AttemptOutcome rrcReopenHandles(Work* work, RKXC* connection) {
  Walk walk{work, connection};
  zutLookupIterate(connection->ObjectHandles, LookupWalk::unlocked, rrcReopenHandle, &walk);
  return walk.outcome;
}

void forgetFailedReopen(RKXC* connection) {
  if (connection->FailedReopen != nullptr) freeObjectHandle(std::exchange(connection->FailedReopen, nullptr));
}

}  // namespace kx
