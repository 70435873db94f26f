// The subscribe, from the queue manager's reply on.
#include <algorithm>
#include <utility>

#include "base/src/selection/selection.h"
#include "lib/client/consume/multicast_events.h"
#include "lib/client/multicast/configuration.h"
#include "lib/client/multicast/delivery.h"
#include "lib/client/multicast/handle_events.h"
#include "lib/client/multicast/multicast.h"
#include "lib/client/multicast/receivers.h"
#include "lib/client/multicast/statistics.h"
#include "lib/client/readahead/proxy_queue.h"
#include "lib/client/readahead/read_ahead.h"
#include "lib/client/records/object_handles.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"
#include "platform/common/reason_names.h"
#include "platform/common/trace.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

// Each step gives 0, or an internal code with the outcome set.
struct Subscribe {
  Work* work;
  RKXC* connection;
  RMOH* subscription;
  std::int32_t* compCode;
  std::int32_t* reason;
  // Made by the first step. If a later one fails, undo deletes it.
  ProxyQueue* queue = nullptr;
};

// ---- The selector ----

void answerFailedCompile(const Subscribe& subscribe, ResultCode code) {
  // The bits of 0xF000 tell the class of a code. 0x20006035 is of class 0x6000, so it is looked up
  // in the lists below, while a code of class 0 or 0x7000 gives its lower 16 bits as the reason.
  constexpr ResultCode classBits = 0xF000, classOfSelections = 0x7000, reasonBits = 0xFFFF;
  constexpr ResultCode shortages[] = {resultCode(0x20006035), rcNoStorage, resultCode(0x20806016)};
  constexpr ResultCode ends[] = {rcThreadEnded, resultCode(0x40406110)};
  constexpr ResultCode unexpected = resultCode(0x20006118);
  const auto isOneOf = [code](const auto& codes) { return std::ranges::count(codes, code) > 0; };

  *subscribe.compCode = KXCC_FAILED;
  if ((code & classBits) == 0 || (code & classBits) == classOfSelections) {
    *subscribe.reason = code & reasonBits;
  } else if (isOneOf(shortages)) {
    *subscribe.reason = KXRC_RESOURCE_UNAVAILABLE;
    xcsFFSTSFn({"subscribe", __LINE__}, componentClient, multicastSubscribe, 10, code);
  } else if (isOneOf(ends)) {
    *subscribe.reason = code;
  } else {
    *subscribe.reason = KXRC_UNEXPECTED_ERROR;
    xcsFFSTSFn({"subscribe", __LINE__}, componentClient, multicastSubscribe, 20, unexpected,
               {.number = {code}});
  }
  xtr_parms("Returning an error to the AI Layer: CompCode %x Reason %x (rc %d) %s", *subscribe.compCode,
            *subscribe.reason, code, xtrFormatRC(*subscribe.reason));
}

// As the application gave it. The reply may have written another length or character set into its descriptor.
ResultCode compileSelector(const Subscribe& subscribe) {
  const KXSD& given = *subscribe.subscription->SubscriptionDescriptor;
  // A copy, since its length and pointer are replaced below and the application's descriptor must
  // stay as it is.
  KXCHARV text = given.SelectionString;
  if (text.StringLength < stringEndsWithNul) return KSI_RC_NO_SELECTION;
  text.StringLength = static_cast<std::int32_t>(stringText(&given, text).size());
  // An empty selector is no error; the queue is left without one.
  if (text.StringLength == 0) return rcOk;

  // Looked up from the given descriptor and not from the copy. The parser then gets a plain
  // address and the length found above.
  text.StringPtr = stringAddress(&given, text);
  ResultCode code = rcOk;
  subscribe.queue->Selector = ksiParseSelector(text, false, Precedence::standardFirst, &code);
  // This one code does not stop the subscribe, and the queue keeps what the parser returned.
  return code == KSI_RC_MATCH_OPTION ? rcOk : code;
}

// ---- The queue and its handle ----

std::int32_t makeQueue(Subscribe& subscribe) {
  if (const auto code = rpqCreateProxyQueue(subscribe.work, subscribe.connection, KXOO_INPUT_SHARED,
                                            &subscribe.queue, subscribe.compCode, subscribe.reason))
    return code;
  subscribe.queue->Multicast = true;
  const ResultCode code = compileSelector(subscribe);
  // The queue exists by now and is left to undo, as after any later failure.
  if (code != rcOk) answerFailedCompile(subscribe, code);
  return code;
}

std::int32_t makeQueueHandle(const Subscribe& subscribe) {
  RMOH* local = newObjectHandle();
  if (local == nullptr) {
    cumFail(KXRC_STORAGE_SHORTAGE, subscribe.compCode, subscribe.reason);
    return rrxError2(&subscribe.work->Error, channelNoStorage);
  }
  local->Kind = ObjectKind::multicastLocalQueue;
  local->Multicast.Definition = subscribe.subscription->Multicast.Definition;
  rccAddObjectHandle(subscribe.connection, local, subscribe.compCode, subscribe.reason);
  if (*subscribe.compCode == KXCC_FAILED) {
    // Nothing is linked to the record yet, so it is freed here. Undo then finds no ManagedQueue
    // and leaves handles alone.
    freeObjectHandle(local);
    return rcAdapterFailed;
  }
  // From here on undo takes the handle apart. The two records point at each other, so both links
  // have to be cut there.
  local->Subscription = subscribe.subscription;
  subscribe.subscription->ManagedQueue = local;
  rpqSetReadAhead(subscribe.work, subscribe.queue, local);
  return 0;
}

// ---- The subscriber ----

void noteUser(MulticastState* state) {
  char name[longUserNameLength]{};
  std::int32_t length = sizeof name;
  xcsQueryValueForSubpool(xcsIC_MINI_SUBPOOL, valueUserIdentifier, name, &length);
  xcsGetUserShortName(name, state->UserIdentifier);
}

// The record is complete before the first publication can come.
std::int32_t startReceiving(const Subscribe& subscribe, std::string_view topic) {
  RMOH* subscription = subscribe.subscription;
  MulticastState& state = subscription->Multicast;
  cumRxRequest request;
  if (const auto code = rmcReadRxConfig(subscribe.work, &request, subscribe.compCode, subscribe.reason))
    return code;
  request.OnEvent = rmcOnHandleEvent;
  request.OnMessage = rmcOnSubMessage;
  // The receiver gets the subscription as its handle, not the local queue's handle that the
  // application is given.
  request.Handle = subscription;
  request.Connection = subscribe.connection;
  request.Topic = topic;
  request.GroupAddress = state.Definition.GroupAddress;
  request.DataPort = state.Definition.DataPort;
  request.PropertyControl = state.Definition.PropertyControl;

  subscription->Kind = ObjectKind::multicastSubscription;
  state.Queue = subscribe.queue;
  noteUser(&state);
  // Has to stay the last step that can fail, since undo closes no receiver.
  return cumCreateReceiver(&state.Subscriber, request, subscribe.compCode, subscribe.reason);
}

void undo(const Subscribe& subscribe) {
  RMOH* subscription = subscribe.subscription;
  subscription->Kind = ObjectKind::subscription;
  subscription->Multicast.Queue = nullptr;
  if (RMOH* local = std::exchange(subscription->ManagedQueue, nullptr)) {
    // While the handle still has its number, by which the events are found.
    dropMulticastEventsOf(subscribe.connection, local->ClientHandle);
    local->Subscription = nullptr;
    // Taken off the handle before that is deleted, as the queue is deleted on its own at the end.
    rccExchangeProxyQueue(subscribe.connection, local, nullptr);
    // An outcome of its own, so that the caller still gets the reason of the step that failed.
    std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
    rccDeleteObjectHandle(subscribe.connection, local, &compCode, &reason);
    // After a failed delete the connection may still refer to the record, so it is not freed.
    if (compCode != KXCC_FAILED) freeObjectHandle(local);
  }
  rpqDeleteProxyQueue(subscribe.work, subscribe.queue);
}

}  // namespace

// Goes through the steps until one fails: the queue, the handle for it, then the receiver, each
// building on what the one before has left in the record. The application gets the client handle
// of the local queue, and only when all three have succeeded.
std::int32_t rmcSubscribe(Work* work, RKXC* connection, std::int32_t* objectHandle, RMOH* subscription,
                          std::string_view topic, std::int32_t* compCode, std::int32_t* reason) {
  FunctionTrace trace(componentClient, multicastSubscribe);
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  if (objectHandle == nullptr) return trace.result(cumFail(KXRC_OBJECT_HANDLE_INVALID, compCode, reason));

  Subscribe subscribe{work, connection, subscription, compCode, reason};
  std::int32_t code = makeQueue(subscribe);
  if (code == 0) code = makeQueueHandle(subscribe);
  if (code == 0) code = startReceiving(subscribe, topic);
  if (code != 0) {
    undo(subscribe);
    return trace.result(code);
  }
  *objectHandle = subscription->ManagedQueue->ClientHandle;
  // Only now are the kind and the subscriber in place that a report needs. The result is not
  // looked at: a subscription that cannot be reported is still a good one.
  rmcRegisterStats(connection, subscription);
  return 0;
}

}  // namespace kx
