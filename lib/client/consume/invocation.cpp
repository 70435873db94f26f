/*
 * Runs the application's consumers and event handlers, with the steps that surround each call.
 * rpqCallConsumer and rpqCallEventHandler put together a Callback, and rpqInvokeCallback carries
 * it out: it sets the consumer state, opens a CallbackScope, unprotects and converts the message,
 * and calls the function between its exits. Afterwards it stores the areas that the function has
 * changed, reports a suspension and finishes deregistrations. Exits and hooks may replace the
 * pointers they are given, so later steps read them again from the Invocation. No queue mutex is
 * held while user code runs.
 */
#include "lib/client/consume/invocation.h"

#include <cxxabi.h>

#include <algorithm>
#include <cstring>
#include <exception>
#include <memory>
#include <new>
#include <optional>
#include <utility>

#include "lib/client/connection/connection_activity.h"
#include "lib/client/connection/exit_context.h"
#include "lib/client/consume/sweep.h"
#include "lib/client/readahead/consumer_states.h"
#include "lib/client/readahead/control_flows.h"
#include "lib/client/readahead/queue_trace.h"
#include "lib/client/records/connection_record.h"
#include "lib/client/records/dispatch_slot.h"
#include "lib/client/records/session_record.h"
#include "platform/common/code_pages.h"
#include "platform/utilities/api_exit_verb_calls.h"
#include "platform/utilities/message_data_conversion.h"
#include "platform/utilities/message_protection_hooks.h"

namespace kx {
namespace {

// The function's verbs find their connection here, and are no part of a verb that has led to the call.
class CallbackScope {
 public:
  // The slot lives in this object and links to the outer one, so callbacks that nest on a thread
  // form a chain that the destructors undo in reverse.
  CallbackScope(Work* work, RKXC* connection)
      : work_(work),
        slot_{connection, work->Dispatch},
        current_(work->CurrentConnection),
        hasSession_(work->pSess != nullptr),
        isInsideVerb_(connection->Owner == work) {
    // Only when this thread already has the hold, which means that the call comes from within a
    // verb.
    if (isInsideVerb_) ++work_->ExitNesting;
    work_->Dispatch = &slot_;
    if ((work_->Flags & workReconnecting) == 0) work_->CurrentConnection = nullptr;
    ++connection->Consumption.CallsInHand;
  }
  ~CallbackScope() {
    --slot_.Connection->Consumption.CallsInHand;
    if (isInsideVerb_) --work_->ExitNesting;
    work_->Dispatch = slot_.Outer;
    work_->CurrentConnection = current_;
    // The session is looked up anew, because a verb in the callback may have left the old pointer
    // without a session behind it.
    work_->pSess = hasSession_ ? rccCurrentSession(work_, slot_.Connection) : nullptr;
  }
  CallbackScope(const CallbackScope&) = delete;
  CallbackScope& operator=(const CallbackScope&) = delete;

 private:
  Work* work_;
  DispatchSlot slot_;
  RKXC* current_;
  bool hasSession_;
  bool isInsideVerb_;
};

// Exits and hooks count on the hold, which a dispatcher takes only for them. While consumption does not run,
// a verb of the application may have it: mostly the one that has just raised the event.
class HoldForExits {
 public:
  HoldForExits(Work* work, RKXC* connection) : work_(work), connection_(connection) {
    // During a reconnection no hold is taken, isHeld stays false, and the exits are left out.
    if ((work_->Flags & workReconnecting) != 0) return;
    constexpr int patience = 1000;  // milliseconds
    // Makes the first attempt at once, then one each millisecond, up to 1000 sleeps. It gives up
    // early when a verb wants the start mutex: a dispatcher keeps that mutex during its turn, so
    // waiting on would hold up the verb.
    for (int waited = 0; !take() && waited < patience && connection_->Consumption.StartWaiters == 0; ++waited)
      sleepMilliseconds(1);
  }
  ~HoldForExits() {
    // The exit context depends on the hold and must end before another thread can get it.
    context_.reset();
    // A hold that this thread had before is left to the verb that took it.
    if (isOwnHold_) connection_->Owner.store(nullptr, std::memory_order_release);
  }
  HoldForExits(const HoldForExits&) = delete;
  HoldForExits& operator=(const HoldForExits&) = delete;

  bool isHeld() const { return context_.has_value(); }

 private:
  bool take() {
    Work* owner = nullptr;
    // On failure `owner` receives the present holder. If that is this same work area the exits may
    // run under its hold, and isOwnHold_ stays false.
    isOwnHold_ = connection_->Owner.compare_exchange_strong(owner, work_);
    if (isOwnHold_ || owner == work_) context_.emplace(work_, connection_);
    return isHeld();
  }

  Work* work_;
  RKXC* connection_;
  bool isOwnHold_ = false;
  std::optional<ExitContextScope> context_;
};

// The state of one call. The callback is a reference, so replaced pointers are seen by the later
// steps and by the caller's record.
struct Invocation {
  Work* work;
  RKXC* connection;
  Callback& callback;
  KXHCONN hconn = connection->Hconn;
  // Exits get the address of this pointer and may direct it elsewhere, which is why
  // rpqInvokeCallback copies the context back if it has moved.
  KXCBC* context = &callback.Context;
  std::int32_t sessionCcsid = work->pSess != nullptr ? work->pSess->LocalCcsid : processCcsid();
  // Owns the enlarged buffer, to which callback.Buffer then points. It lasts until the Invocation
  // ends, so that pointer must not be used after rpqInvokeCallback.
  std::unique_ptr<char[]> converted{};
  bool hasSuspended = false;
};

// Called once before any user code and again after the protection hook, which may have changed the
// reason. A call without a queue or without a reason keeps its state.
void setConsumerState(Invocation& call) {
  ProxyQueue* queue = call.callback.Queue;
  if (queue == nullptr || call.context->Reason == KXRC_NONE) return;
  if (call.context->CallType == KXCBCT_MULTICAST_EVENT) return;  // its reason is the type of the event
  call.context->State = consumerStateOf(call.context->Reason);
  if (!suspendsConsumer(call.context->State)) return;
  const ShortLock lock(queue->Mutex);
  queue->Status |= queueSuspended;
  // The suspension is only noted here. rpqInvokeCallback sends it on after the function has
  // returned.
  call.hasSuspended = true;
}

// Runs `exits` when the connection has such exits for this call, and tells whether it has.
template <typename Exits>
bool withExits(const Invocation& call, std::int32_t kind, const Exits& exits) {
  // The hold lasts just for `exits` and is given back on return. False also covers a hold that
  // could not be had.
  if ((call.connection->ApiExitFlags & apiExitsLoaded) == 0) return false;
  const HoldForExits hold(call.work, call.connection);
  if (!hold.isHeld() || !areExitsDue(*call.connection, kind)) return false;
  exits(&call.connection->ApiExits);
  return true;
}

// ---- Message protection ----

// What is left of a message that could not be unprotected. False when the function is spared the call.
bool takeRefusal(Invocation& call, const KXGMO* options) {
  KXCBC* context = call.context;
  // The buffer is cleared so that the function does not see what is left of the message, and its
  // length becomes 0.
  if (call.callback.Buffer != nullptr && context->BufferLength > 0)
    std::memset(call.callback.Buffer, 0, static_cast<std::size_t>(context->BufferLength));
  context->DataLength = 0;
  // The function still hears of most failures. Only an event call whose reason is now that no
  // message is available depends on how the consumer waits.
  if (context->Reason != KXRC_NO_MSG_AVAILABLE || context->CallType != KXCBCT_EVENT || options == nullptr)
    return true;
  // With KXGMO_WAIT and an interval of 5000 the wait can run out, so the function is called. With
  // KX_UNLIMITED, or without the wait option, such an event makes no sense to it and is dropped.
  const bool isFinite = (options->Options & KXGMO_WAIT) != 0 && options->WaitInterval != KX_UNLIMITED;
  traceQueue(call.work, "%s",
             isFinite ? "ZEV callback changed reason to KXRC_NO_MSG_AVAILABLE (finite wait)"
                      : "ZEV callback must ignore KXRC_NO_MSG_AVAILABLE (infinite wait)");
  return isFinite;
}

bool unprotect(Invocation& call) {
  RKXC* connection = call.connection;
  Callback& callback = call.callback;
  if (connection->bInterceptor != 1 || connection->ProtectionPolicy != 1) return true;
  // Kept from before the hook, which may replace callback.Gmo; the refusal is judged by the
  // consumer's own options.
  const KXGMO* options = callback.Gmo;
  {
    // A message must not pass unseen, even when the connection is about to be re-established.
    const HoldForExits hold(call.work, connection);
    if (!hold.isHeld() || connection->InSplExit != 0) return true;
    // While this is 1, a nested call on the same connection goes past the hook and does not enter
    // it again.
    connection->InSplExit = 1;
    messageProtectionHooks.skxxCallbackBefore(&connection->ExitParameters, &connection->ExitContext,
                                              &call.hconn, &callback.Md, &callback.Gmo, &callback.Buffer,
                                              &call.context);
    connection->InSplExit = 0;
  }
  setConsumerState(call);
  if (call.context->CompCode == KXCC_FAILED) return takeRefusal(call, options);
  // Unprotecting can change the length of the data. A length of 0 or less leaves the old one as it
  // is.
  if (callback.Gmo != nullptr && callback.Gmo->ReturnedLength > 0)
    call.context->DataLength = callback.Gmo->ReturnedLength;
  return true;
}

// ---- Conversion ----

bool isConvertedByExit(Invocation& call) {
  Callback& callback = call.callback;
  KXCBC* context = call.context;
  std::int32_t isDone = 0;
  withExits(call, KXAXV_GET_DATA_CONVERSION, [&](ApiExitBlock* exits) {
    // The exit gets the address of this pointer; what it writes through it lands in the context.
    std::int32_t* dataLength = &context->DataLength;
    zutCallApiExitsDataConvGet(exits, &call.hconn, &context->ObjectHandle, &callback.Md, &callback.Gmo,
                               &context->BufferLength, &callback.Buffer, &dataLength, &context->CompCode,
                               &context->Reason, &isDone);
  });
  // A failure reported by the exit counts as done, so that no second conversion is tried on that
  // data.
  return isDone != 0 || context->CompCode == KXCC_FAILED;
}

// 0 when the buffer may not grow any more.
std::int32_t largerSize(std::int32_t size, std::int32_t maxMsgLength) {
  // Doubles the size within the limit. 20 becomes 64, 100 with a maximum of 150 becomes 150, and
  // 150 then gives 0, which ends the attempts. A negative maximum allows up to 1 << 30. The
  // doubling is done in 64 bits, where it cannot overflow.
  constexpr std::int64_t smallest = 64, largest = 1 << 30;
  const std::int64_t limit = maxMsgLength < 0 ? largest : std::min<std::int64_t>(maxMsgLength, largest);
  return size >= limit
             ? 0
             : static_cast<std::int32_t>(std::min(std::max(2 * std::int64_t{size}, smallest), limit));
}

void convert(Invocation& call) {
  Callback& callback = call.callback;
  KXCBC* context = call.context;
  const std::int32_t ccsid =
      callback.CodedCharSetId != KXCCSID_PROCESS ? callback.CodedCharSetId : call.sessionCcsid;
  // Only what is in the buffer can be converted. For a message of 500 bytes in a buffer of 200,
  // 200 are converted, and DataLength stays at 500 to tell the full size.
  const std::int32_t received = std::min(context->DataLength, context->BufferLength);
  const bool isCut = received < context->DataLength;
  std::int32_t length = 0, compCode = KXCC_OK, reason = KXRC_NONE;
  for (;;) {
    // Set again in each round, because the conversion overwrites the length and the outcome.
    length = received;
    compCode = KXCC_OK;
    reason = KXRC_NONE;
    vpiConvertData(callback.Encoding, ccsid, false, callback.Md, callback.Buffer, context->BufferLength,
                   &length, &compCode, &reason);
    const std::int32_t size = largerSize(context->BufferLength, callback.MaxMsgLength);
    if ((reason != KXRC_CONVERTED_DATA_TOO_BIG && reason != KXRC_CONVERTED_STRING_TOO_BIG) || size == 0)
      break;

    std::unique_ptr<char[]> larger(new (std::nothrow) char[static_cast<std::size_t>(size)]());
    if (larger == nullptr) {
      // Without storage for a larger buffer the message is still delivered, with this reason and
      // the buffer it already has.
      reason = KXRC_NOT_CONVERTED;
      break;
    }
    // Must come before the move below: from the second enlargement on, callback.Buffer points into
    // the block that the move frees.
    std::memcpy(larger.get(), callback.Buffer, static_cast<std::size_t>(received));
    call.converted = std::move(larger);
    callback.Buffer = call.converted.get();
    context->BufferLength = size;
  }
  mergeOutcome(compCode, reason, &context->CompCode, &context->Reason);
  // Gmo is not null here, since convertIfWanted has tested it.
  callback.Gmo->ReturnedLength = length;
  if (!isCut) context->DataLength = length;
}

void convertIfWanted(Invocation& call) {
  const Callback& callback = call.callback;
  // The exit stands last in the test, so it runs only for a complete message that has not failed.
  if (callback.Gmo == nullptr || callback.Md == nullptr || callback.Buffer == nullptr ||
      call.context->Reason == KXRC_TRUNCATED_NOT_ACCEPTED || call.context->CompCode == KXCC_FAILED ||
      isConvertedByExit(call))
    return;
  // Reads the queue without a test. rpqCallEventHandler sets neither Gmo nor Queue, and the test
  // of Gmo above has already turned such a call away.
  const bool convertsHere = callback.Queue->Multicast || (call.connection->Flags & connClientConversion) != 0;
  if (convertsHere && (callback.Gmo->Options & KXGMO_CONVERT) != 0) convert(call);
}

// ---- The call ----

void callFunctionWithExits(Invocation& call) {
  Callback& callback = call.callback;
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE, isSpared = 0;
  const bool exitsRan = withExits(call, KXAXV_CALLBACK, [&](ApiExitBlock* exits) {
    if (zutCallApiExitsBeforeCallback(exits, &call.hconn, &callback.Md, &callback.Gmo, &callback.Buffer,
                                      &call.context, &compCode, &reason, &isSpared) != 0)
      isSpared = 1;
  });
  // The hold of the exits before the call has been given back by now, so verbs inside the function
  // can take it.
  if (isSpared == 0) callback.Function(call.hconn, callback.Md, callback.Gmo, callback.Buffer, call.context);
  // The exits after the call are paired with those before it, and they run even when the function
  // itself was spared.
  if (!exitsRan) return;
  withExits(call, KXAXV_CALLBACK, [&](ApiExitBlock* exits) {
    zutCallApiExitsAfterCallback(exits, &call.hconn, &callback.Md, &callback.Gmo, &callback.Buffer,
                                 &call.context, &compCode, &reason);
  });
}

// All user code of a call. An exception would leave a message that nobody has finished in the unit of work,
// for the next commit to remove. So it ends the process, and the queue manager backs out. Only the end of the
// thread goes on, which C++ shows as an exception without an object.
[[gnu::no_sanitize("null")]] void callUserCode(Invocation& call) {
  try {
    // False means that the function is not to hear of this event, so conversion and exits are left
    // out too.
    if (!unprotect(call)) return;
    convertIfWanted(call);
    callFunctionWithExits(call);
  } catch (abi::__forced_unwind&) {
    // The runtime ends the process if a forced unwind is caught and not thrown on. On its way out
    // it runs the destructors that give back the scope and the turn.
    throw;
  } catch (...) {
    std::terminate();
  }
}

// Expects the callback's own context to be up to date. A consumer's area goes to its queue under
// that queue's mutex, the handler's to the connection.
void keepCallbackArea(const Invocation& call) {
  void* area = call.callback.Context.CallbackArea;
  if (ProxyQueue* queue = call.callback.Queue) {
    const ShortLock lock(queue->Mutex);
    queue->CallbackContext.CallbackArea = area;
  } else {
    call.connection->Consumption.Handler.CallbackArea = area;
  }
}

// Works on its own copy of the context, so the stored one keeps its values when the function
// changes fields.
KXCBC contextFor(const RKXC* connection, KXCBC context, const CallbackNews& news) {
  context.CallType = news.CallType;
  context.ObjectHandle = news.Hobj;
  context.ConnectionArea = connection->Consumption.ConnectionArea;
  context.CompCode = news.CompCode;
  context.Reason = news.Reason;
  context.DataLength = news.DataLength;
  return context;
}

bool listensTo(const EventHandler& handler, std::int32_t callType) {
  switch (callType) {
    // Registration and deregistration reach the handler even while it is suspended and whatever
    // its options are.
    case KXCBCT_REGISTER:
    case KXCBCT_DEREGISTER: return true;
    case KXCBCT_EVENT: return !handler.Suspended && (handler.Options & KXCBDO_EVENT_CALL) != 0;
    case KXCBCT_MULTICAST_EVENT:
      return !handler.Suspended && (handler.Options & KXCBDO_MULTICAST_EVENT_CALL) != 0;
    default: return false;
  }
}

}  // namespace

// Copies what the call needs from the queue, so the function can run without the queue's mutex.
// rpqCallConsumer holds that mutex meanwhile.
Callback callbackOf(RKXC* connection, ProxyQueue* queue, const CallbackNews& news) {
  return {.Function = queue->ConsumerCbd.CallbackFunction,
          .Library = queue->CallbackModule,
          .Queue = queue,
          .Buffer = news.Buffer,
          .Context = contextFor(connection, queue->CallbackContext, news),
          .MaxMsgLength = queue->ConsumerCbd.MaxMsgLength,
          .Encoding = queue->ConsumerMd.Encoding,
          .CodedCharSetId = queue->ConsumerMd.CodedCharSetId};
}

std::int32_t contextFlagsOf(const ProxyQueue& queue) {
  // An empty queue alone is not enough: the flag is given only once the queue has been quiesced.
  return hasStatus(queue, queueQuiesced) && queue.Depth == 0 ? KXCBC_READ_AHEAD_EMPTY : 0;
}

void rpqInvokeCallback(Work* work, RKXC* connection, Callback* callback) {
  const FunctionTrace trace(componentClient, consumeInvoke);
  // Kept for comparison after the call, so that an area is written back only if it differs from
  // what the function was given.
  const KXCBC given = callback->Context;
  Invocation call{work, connection, *callback};
  setConsumerState(call);
  {
    const CallbackScope scope(work, connection);
    callUserCode(call);
  }
  // Only what the function has changed: a verb inside it may have set an area, too.
  if (call.context != &callback->Context) callback->Context = *call.context;
  if (callback->Context.ConnectionArea != given.ConnectionArea)
    connection->Consumption.ConnectionArea = callback->Context.ConnectionArea;
  if (callback->Context.CallbackArea != given.CallbackArea) keepCallbackArea(call);
  // Sent after the scope has ended, when the work area has its connection and session back.
  if (call.hasSuspended) rpqSendConsumerState(work, connection, callback->Queue);
  finishDeregistrations(work, connection);
}

void rpqCallConsumer(Work* work, RKXC* connection, ProxyQueue* queue, const CallbackNews& news) {
  ShortLock lock(queue->Mutex);
  // The consumer may have been deregistered since the caller chose this queue, so this is tested
  // with the mutex.
  if (!hasConsumer(*queue)) return;
  Callback callback = callbackOf(connection, queue, news);
  callback.Context.Flags = contextFlagsOf(*queue);
  // On a quiesced queue the plain reason is made more exact: with 3 messages left it becomes
  // KXRC_QUIESCED_MESSAGES_LEFT, with none KXRC_QUIESCED_EMPTY.
  if (news.Reason == KXRC_NO_MSG_AVAILABLE && hasStatus(*queue, queueQuiesced))
    callback.Context.Reason = queue->Depth > 0 ? KXRC_QUIESCED_MESSAGES_LEFT : KXRC_QUIESCED_EMPTY;
  // setConsumerState and keepCallbackArea take this mutex themselves, and so may verbs in the
  // function.
  lock.unlock();
  rpqInvokeCallback(work, connection, &callback);
}

void rpqCallEventHandler(Work* work, RKXC* connection, const CallbackNews& news) {
  const EventHandler& handler = connection->Consumption.Handler;
  if (handler.Function == nullptr || !listensTo(handler, news.CallType)) return;
  Callback callback{.Function = handler.Function,
                    .Library = handler.CallbackModule,
                    .Buffer = news.Buffer,
                    .Context = contextFor(connection, newCallbackContext(handler.CallbackArea), news)};
  // For this event the delay goes both ways: the function sees the present value, and what it
  // leaves in the context becomes the connection's.
  const bool asksForDelay = news.Reason == KXRC_RECONNECTING;
  if (asksForDelay) callback.Context.ReconnectDelay = connection->ReconnectDelay;
  rpqInvokeCallback(work, connection, &callback);
  if (asksForDelay) connection->ReconnectDelay = callback.Context.ReconnectDelay;
}

KXCBC newCallbackContext(void* callbackArea) {
  // Starts from zeros, so the fields that are not set below have a defined value.
  KXCBC context{};
  std::memcpy(context.StrucId, KXCBC_STRUC_ID, sizeof context.StrucId);
  context.Version = 1;
  context.ObjectHandle = KXHOBJ_NONE;
  context.CallbackArea = callbackArea;
  return context;
}

}  // namespace kx
