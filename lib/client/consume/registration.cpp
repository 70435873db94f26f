// Consumers and event handlers: register, suspend, resume, deregister.
#include "lib/client/consume/registration.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "lib/client/connection/start_mutex.h"
#include "lib/client/consume/callback_function.h"
#include "lib/client/consume/connection_news.h"
#include "lib/client/consume/consume.h"
#include "lib/client/consume/dispatcher.h"
#include "lib/client/consume/invocation.h"
#include "lib/client/consume/multicast_events.h"
#include "lib/client/readahead/control_flows.h"
#include "lib/client/readahead/get_checks.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/dispatch_slot.h"
#include "lib/client/records/object_handles.h"
#include "lib/client/records/session_record.h"
#include "platform/common/trace.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

// One verb on its way through its steps. They share the completion code, by which a failed step
// holds back the later ones.
struct Registration {
  Work* work;
  RKXC* connection;
  std::int32_t operation;
  KXCBD cbd;  // a copy, like the others: the application may pass what a callback was given
  std::int32_t* compCode;
  std::int32_t* reason;

  // With KXOP_REGISTER | KXOP_SUSPEND, a failed registration means that nothing is suspended. A
  // warning holds back nothing.
  bool asks(std::int32_t step) const { return (operation & step) != 0 && *compCode != KXCC_FAILED; }
  void answer(std::int32_t code, std::int32_t why) const {
    *compCode = code;
    *reason = why;
  }
  // KXRC_NONE leaves the answer as it is, so the result of a step can be passed on unchecked.
  void failWith(std::int32_t why) const {
    if (why != KXRC_NONE) answer(KXCC_FAILED, why);
  }
};

// ---- The chain ----

template <typename Change>
void changeChain(RKXC* connection, const Change& change) {
  using Queues = std::remove_const_t<ConsumerChain::element_type>;
  // The chain is copied, changed and replaced, never altered in place. Whoever walks an earlier
  // chain can finish, and its shared pointers keep the queues alive meanwhile. An absent chain
  // counts as an empty one.
  ConsumerChain& chain = connection->Consumption.Consumers;
  const std::lock_guard hold(connection->Consumption.ChainMutex);
  auto changed = chain != nullptr ? std::make_shared<Queues>(*chain) : std::make_shared<Queues>();
  change(*changed);
  chain = std::move(changed);
}

// ---- Consumers ----

// With the queue's mutex.
std::int32_t takeOptions(const Registration& verb, ProxyQueue* queue, const KXMD* md, const KXGMO* gmo) {
  // An unknown version is refused before anything is copied. Where the application passes no
  // descriptor or no options, the defaults take their place.
  if (md != nullptr && nativeLength<KXMD>(md->Version) == 0) return KXRC_MESSAGE_DESCRIPTOR_VERSION_INVALID;
  if (gmo != nullptr && nativeLength<KXGMO>(gmo->Version) == 0) return KXRC_GET_OPTIONS_VERSION_INVALID;
  KXMD descriptor = KXMD_DEFAULT;
  descriptor.Version = KXMD_LAST_VERSION;
  KXGMO options = KXGMO_DEFAULT;
  options.Version = KXGMO_LAST_VERSION;
  if (md != nullptr) descriptor = wholeCopy(*md, descriptor);
  if (gmo != nullptr) options = wholeCopy(*gmo, options);

  // Both checks precede the assignments to ConsumerMd and ConsumerGmo, so a refusal leaves the
  // consumer's stored descriptor and options untouched.
  if (const auto why = CheckGetMsgOptions(verb.work, queue, Reader::consumer, descriptor, options))
    return why;
  if (const auto why = CheckSelectionCriteria(verb.work, queue, descriptor, options, verb.cbd.MaxMsgLength))
    return why;
  queue->ConsumerMd = descriptor;
  queue->ConsumerGmo = options;
  queue->AsyncSelectionIndex = queue->SelectionIndex;
  queue->NoMsgTime = 0;
  // Messages asked for under the former options do not answer the new ones, so a new request is
  // marked as needed.
  queue->Status = (queue->Status & ~queueGetOptionsSet) | queueRequestNeeded;
  return KXRC_NONE;
}

// Tells whether the queue manager knows of no consumer so far.
std::int32_t installConsumer(const Registration& verb, ProxyQueue* queue, const KXMD* md, const KXGMO* gmo,
                             bool* isFirst, bool* isNews) {
  // The mutex is given up while the function is resolved, so that step works on local copies. The
  // start mutex, which the verb holds throughout, keeps other registrations out in between.
  ShortLock lock(queue->Mutex);
  KXCallback function = queue->ConsumerCbd.CallbackFunction;
  CallbackLibrary library = queue->CallbackModule;
  // Declared before the second lock, this is destroyed after it, so the old library is let go only
  // once the mutex is free.
  const CallbackLibrary replaced = library;  // not to be unloaded under the mutex
  *isFirst = function == nullptr;
  lock.unlock();
  if (const auto why = resolveCallback(verb.work, verb.cbd, &function, &library)) return why;
  // The queue joins the chain before its options are checked. If they are refused,
  // registerConsumer takes it off again through rpqDropConsumer.
  if (*isFirst) changeChain(verb.connection, [&](auto& consumers) { consumers.push_back(queue->Self); });

  const ShortLock changing(queue->Mutex);
  if (const auto why = takeOptions(verb, queue, md, gmo)) return why;
  // Only a first registration sets the callback area, the options and the place in the order. A
  // later one replaces the function, its library, the longest message length and the get options,
  // and keeps the rest.
  if (*isFirst) {
    queue->ConsumerCbd = verb.cbd;
    queue->LastShare = verb.connection->Consumption.Shares;  // behind those that wait already
    queue->CallbackContext = newCallbackContext(verb.cbd.CallbackArea);
  }
  queue->ConsumerCbd.CallbackFunction = function;
  queue->ConsumerCbd.MaxMsgLength = verb.cbd.MaxMsgLength;
  queue->CallbackModule = library;
  *isNews = *isFirst || hasStatus(*queue, queueDeregistrationPending);
  // Registering again calls off a deregistration that was put off. That has to come after isNews
  // was derived from the same status.
  queue->Status &= ~(queueDeregistrationPending | queueOffChain);
  return KXRC_NONE;
}

// A failure also ends the registration that was to be replaced, since the consumer is then dropped
// as a whole.
void registerConsumer(const Registration& verb, ProxyQueue* queue, const KXMD* md, const KXGMO* gmo) {
  bool isFirst = false, isNews = false;
  verb.failWith(installConsumer(verb, queue, md, gmo, &isFirst, &isNews));
  if (*verb.compCode == KXCC_FAILED) return rpqDropConsumer(verb.work, verb.connection, queue);

  if (isFirst && (verb.cbd.Options & KXCBDO_REGISTER_CALL) != 0)
    rpqCallConsumer(verb.work, verb.connection, queue, {.CallType = KXCBCT_REGISTER});
  if (isNews) rpqSendConsumerState(verb.work, verb.connection, queue);
  // Before consumption has started there is nothing to dispatch.
  if ((verb.connection->Flags & connConsumeStarted) == 0) return;
  verb.connection->Consumption.Marks |= consumeSweepPending;
  rpqScheduleDispatch(verb.work, verb.connection, queue, true, verb.compCode, verb.reason);
}

// Suspending or resuming without a consumer is an error, whereas deregistering without one only
// gives a warning.
void setSuspended(const Registration& verb, ProxyQueue* queue, bool suspends) {
  ShortLock lock(queue->Mutex);
  if (!hasConsumer(*queue)) return verb.failWith(KXRC_NO_CALLBACK_REGISTERED);
  // Compared before the status is set. Suspending a consumer twice sends its state only once.
  const bool changes = hasStatus(*queue, queueSuspended) != suspends;
  setStatus(queue, queueSuspended, suspends);
  // A consumer that wants a stop call is not marked here, as that call may still be to come.
  // Resuming clears the mark in either case.
  setStatus(queue, queueOffChain, suspends && (queue->ConsumerCbd.Options & KXCBDO_STOP_CALL) == 0);
  lock.unlock();

  verb.connection->Consumption.Marks |= consumeSweepPending | consumePendingFlowDue;
  // If the state cannot be sent, only a suspension fails for it. The local status stays changed,
  // and a resumption still goes on to schedule the dispatch.
  if (changes && rpqSendConsumerState(verb.work, verb.connection, queue) != 0 && suspends)
    verb.failWith(KXRC_CONNECTION_BROKEN);
  if (!suspends) rpqScheduleDispatch(verb.work, verb.connection, queue, true, verb.compCode, verb.reason);
}

void deregisterConsumer(const Registration& verb, ProxyQueue* queue) {
  ShortLock lock(queue->Mutex);
  if (!hasConsumer(*queue)) return verb.answer(KXCC_WARNING, KXRC_NO_CALLBACK_REGISTERED);
  // rpqDropConsumer locks the same mutex.
  lock.unlock();
  rpqDropConsumer(verb.work, verb.connection, queue);
}

// Registration comes first, so that a combined KXOP_REGISTER | KXOP_SUSPEND finds the consumer
// that it suspends. A handle without a proxy queue is refused.
void changeConsumer(const Registration& verb, KXHOBJ hobj, const KXMD* md, const KXGMO* gmo) {
  const RMOH* object = rccFindObjectHandle(verb.work, verb.connection, &hobj, verb.compCode, verb.reason);
  if (object == nullptr) return;
  if (object->Proxy == nullptr) return verb.failWith(KXRC_OBJECT_HANDLE_INVALID);
  const auto queue = object->Proxy->Self;  // the register call may close the object
  if (verb.asks(KXOP_REGISTER)) registerConsumer(verb, queue.get(), md, gmo);
  if (verb.asks(KXOP_RESUME)) setSuspended(verb, queue.get(), false);
  if (verb.asks(KXOP_SUSPEND)) setSuspended(verb, queue.get(), true);
  if (verb.asks(KXOP_DEREGISTER)) deregisterConsumer(verb, queue.get());
}

// The deregister call is the last one, whatever it does itself.
void dropNow(Work* work, RKXC* connection, ProxyQueue* queue) {
  // The chain may own the last reference to the queue. This one keeps it until the deregister call
  // has returned, and is declared first so that it also outlives the lock.
  std::shared_ptr<ProxyQueue> lastUse;
  changeChain(connection, [&](auto& consumers) {
    const auto place = std::ranges::find(consumers, queue, &std::shared_ptr<ProxyQueue>::get);
    if (place == consumers.end()) return;
    lastUse = *place;
    consumers.erase(place);
  });

  ShortLock lock(queue->Mutex);
  // Put together before the registration is cleared below, since the call needs the function,
  // library and context of the consumer that goes.
  Callback last = callbackOf(connection, queue, {.CallType = KXCBCT_DEREGISTER});
  last.Context.Flags = contextFlagsOf(*queue);
  const bool isCalled =
      last.Function != nullptr && (queue->ConsumerCbd.Options & KXCBDO_DEREGISTER_CALL) != 0;
  // Cleared before the call is made: a consumer that deregisters again from within its deregister
  // call is no longer registered, and the call is not repeated.
  queue->ConsumerCbd.CallbackFunction = nullptr;
  queue->CallbackModule.reset();
  // While the queue is streaming, the handle stays in use for what is still to come.
  if (queue->GetMsgHandle == queue->ConsumerMsgHandle && !hasStatus(*queue, queueStreaming))
    queue->GetMsgHandle = KXHMSG_NONE;
  releaseConsumerHandle(queue);
  queue->EventsRaised = 0;
  queue->Status &= ~(queueDeregistrationPending | queueSuspended | queueOffChain | queueStartDelivered |
                     queueStopDelivered | queueCheckDue);
  queue->Status |= queueRequestNeeded;  // that of the consumer rests from now on
  lock.unlock();

  // The function may issue any verb, so the consumer's new state goes out before the call. Both
  // steps are left out if no function was registered.
  if (last.Function != nullptr) rpqSendConsumerState(work, connection, queue);
  if (isCalled) rpqInvokeCallback(work, connection, &last);
}

// ---- The event handler ----

void noteWhetherHandlerListens(RKXC* connection) {
  // Carries the handler's state over into Marks, which the multicast code reads in place of the
  // handler. It has to run after every change of the function, the options or the suspension. The
  // multicast mark ignores a suspension, so events still collect for a suspended handler.
  ConsumptionState& consumption = connection->Consumption;
  if (consumption.Handler.Function != nullptr && !consumption.Handler.Suspended)
    consumption.Marks |= consumeHandlerListens;
  else
    consumption.Marks &= ~consumeHandlerListens;
  if ((consumption.Handler.Options & KXCBDO_MULTICAST_EVENT_CALL) != 0)
    consumption.Marks |= consumeHandlerHearsMulticast;
  else
    consumption.Marks &= ~consumeHandlerHearsMulticast;
}

void dropHandler(Work* work, RKXC* connection) {
  EventHandler& handler = connection->Consumption.Handler;
  // Once, also when that call deregisters again.
  if ((std::exchange(handler.Options, KXCBDO_NONE) & KXCBDO_DEREGISTER_CALL) != 0)
    rpqCallEventHandler(work, connection, {.CallType = KXCBCT_DEREGISTER});
  // The function stays registered during the deregister call and is cleared only now, along with
  // whatever that call changed in the handler.
  handler = {};
  noteWhetherHandlerListens(connection);
  // Events that also wait for a consumer remain in the list for it.
  dropMulticastEventsForHandler(connection);
}

// A later registration replaces only the function and its library; callback area and options stay
// those of the first. If the function cannot be resolved, the former handler is dropped too.
void registerHandler(const Registration& verb) {
  EventHandler& handler = verb.connection->Consumption.Handler;
  const bool isFirst = handler.Function == nullptr;
  verb.failWith(resolveCallback(verb.work, verb.cbd, &handler.Function, &handler.CallbackModule));
  if (*verb.compCode == KXCC_FAILED) return dropHandler(verb.work, verb.connection);
  if (!isFirst) return;

  handler.CallbackArea = verb.cbd.CallbackArea;
  handler.Options = verb.cbd.Options;
  // A handler that does not ask for multicast events gets the ordinary ones unasked:
  // KXCBDO_REGISTER_CALL alone becomes KXCBDO_REGISTER_CALL | KXCBDO_EVENT_CALL. One that asks for
  // multicast events has to name KXCBDO_EVENT_CALL itself.
  if ((handler.Options & KXCBDO_MULTICAST_EVENT_CALL) == 0) handler.Options |= KXCBDO_EVENT_CALL;
  if ((handler.Options & KXCBDO_REGISTER_CALL) != 0)
    rpqCallEventHandler(verb.work, verb.connection, {.CallType = KXCBCT_REGISTER});
}

void changeHandler(const Registration& verb) {
  EventHandler& handler = verb.connection->Consumption.Handler;
  if (verb.asks(KXOP_REGISTER)) registerHandler(verb);
  if (verb.asks(KXOP_RESUME)) handler.Suspended = false;
  if (verb.operation == KXOP_SUSPEND) handler.Suspended = true;
  if (verb.asks(KXOP_DEREGISTER) && handler.Function == nullptr)
    verb.answer(KXCC_WARNING, KXRC_NO_CALLBACK_REGISTERED);
  if (verb.asks(KXOP_DEREGISTER)) dropHandler(verb.work, verb.connection);
  // Before the test that follows, so that a handler just resumed is called for the events that
  // waited for it.
  noteWhetherHandlerListens(verb.connection);
  if (isHandlerCallDue(*verb.connection)) rpqWakeDispatcher(verb.work, verb.connection);
}

// ---- Checks ----

bool isOperation(std::int32_t operation) {
  // Whole combinations are compared, not single bits: KXOP_SUSPEND | KXOP_RESUME is refused
  // although each is valid alone. KXOP_DEREGISTER | KXOP_SUSPEND need not be listed, as rpqKXCB
  // has already reduced it to KXOP_DEREGISTER.
  constexpr std::int32_t operations[] = {KXOP_REGISTER,
                                         KXOP_DEREGISTER,
                                         KXOP_SUSPEND,
                                         KXOP_RESUME,
                                         KXOP_REGISTER | KXOP_SUSPEND,
                                         KXOP_REGISTER | KXOP_RESUME};
  return std::ranges::find(operations, operation) != std::end(operations);
}

// The type is checked before the options, because it decides which are allowed: KXCBDO_START_CALL
// passes for a consumer and is refused for an event handler. A MaxMsgLength of -1 passes, -2 does
// not.
std::int32_t rpqCheckCBD(const KXCBD& cbd) {
  constexpr std::int32_t common =
      KXCBDO_REGISTER_CALL | KXCBDO_DEREGISTER_CALL | KXCBDO_FAIL_IF_QUIESCING | KXCBDO_MULTICAST_EVENT_CALL;
  if (std::memcmp(cbd.StrucId, KXCBD_STRUC_ID, sizeof cbd.StrucId) != 0 || cbd.Version != 1)
    return KXRC_CALLBACK_DESCRIPTOR_INVALID;
  const bool consumes = cbd.CallbackType == KXCBT_MESSAGE_CONSUMER;
  if (!consumes && cbd.CallbackType != KXCBT_EVENT_HANDLER) return KXRC_CALLBACK_TYPE_INVALID;
  const std::int32_t own = consumes ? KXCBDO_START_CALL | KXCBDO_STOP_CALL : KXCBDO_EVENT_CALL;
  if ((cbd.Options & ~(common | own)) != 0) return KXRC_CALLBACK_OPTIONS_INVALID;
  return cbd.MaxMsgLength < -1 ? KXRC_MAX_MSG_LENGTH_INVALID : KXRC_NONE;
}

// The first check that fails gives the reason. Without a descriptor the checks end early, and the
// verb goes on with KXCBD_DEFAULT. A quiescing connection refuses only those who asked for that
// with KXCBDO_FAIL_IF_QUIESCING.
std::int32_t checkArguments(const Work* work, const RKXC* connection, std::int32_t operation,
                            const KXCBD* cbd) {
  if (const auto why = checkSessionForCallbacks(work)) return why;
  if (!isOperation(operation)) return KXRC_OPERATION_INVALID;
  if (cbd == nullptr) return KXRC_NONE;
  if (const auto why = rpqCheckCBD(*cbd)) return why;
  const bool quiesces =
      (cbd->Options & KXCBDO_FAIL_IF_QUIESCING) != 0 && (connection->Flags & connQuiescing) != 0;
  return quiesces ? KXRC_CONNECTION_QUIESCING : KXRC_NONE;
}

}  // namespace

// No session is no error here. With one, callbacks need both a sufficient protocol level and a
// shared conversation.
std::int32_t checkSessionForCallbacks(const Work* work) {
  const RSES* session = work->pSess;
  if (session == nullptr) return KXRC_NONE;
  if (session->ProtocolLevel < levelOfCallbacks) return KXRC_NOT_SUPPORTED;
  return hasOption(session->Conversation, convShared) ? KXRC_NONE : KXRC_NOT_ALLOWED_HERE;
}

// Arguments are checked before the start mutex is taken, so a call that is refused never waits for
// a turn to end.
void rpqKXCB(Work* work, RKXC* connection, std::int32_t operation, KXCBD* cbd, const std::int32_t*,
             std::int32_t hobj, KXMD* md, KXGMO* gmo, std::int32_t* compCode, std::int32_t* reason) {
  const FunctionTrace trace(componentClient, consumeRegister);
  if (operation == (KXOP_DEREGISTER | KXOP_SUSPEND)) operation = KXOP_DEREGISTER;
  Registration verb{work, connection, operation, KXCBD_DEFAULT, compCode, reason};
  // Needed before the first step, since asks and failWith build on the completion code.
  verb.answer(KXCC_OK, KXRC_NONE);
  if (const auto why = checkArguments(work, connection, operation, cbd)) return verb.failWith(why);
  if (cbd != nullptr) verb.cbd = *cbd;

  const StartMutexHold betweenTurns(work, connection);
  if (!betweenTurns.isHeld()) return verb.failWith(betweenTurns.reason());
  // Set even if the registration fails later, as it may have left something that rpqEndConsumption
  // must clear up.
  if (verb.asks(KXOP_REGISTER)) connection->Consumption.HasCallbacks = true;
  // Handle 0 means the event handler, whatever type the descriptor names.
  if (hobj == 0 || verb.cbd.CallbackType == KXCBT_EVENT_HANDLER)
    changeHandler(verb);
  else
    changeConsumer(verb, hobj, md, gmo);
}

// Inside a callback of this connection the consumer is only marked, because its registration may
// still be in use further up the stack. Its state is sent at once all the same. Outside a callback
// it goes immediately.
void rpqDropConsumer(Work* work, RKXC* connection, ProxyQueue* queue) {
  connection->Consumption.Marks |= consumeSweepPending;
  ShortLock lock(queue->Mutex);
  const bool isDeferred = hasConsumer(*queue) && isInCallbackOf(work, connection);
  if (isDeferred) queue->Status |= queueDeregistrationPending;
  // dropNow takes this mutex itself, and the chain's mutex before it.
  lock.unlock();
  if (!isDeferred) return dropNow(work, connection, queue);
  connection->Consumption.Marks |= consumeDeregistrationPending;
  rpqSendConsumerState(work, connection, queue);
}

// Ends all consumption on a connection, and does nothing if no registration was ever tried. The
// start mutex keeps turns out; if it cannot be had, everything stays as it is.
void rpqEndConsumption(Work* work, RKXC* connection) {
  ConsumptionState& consumption = connection->Consumption;
  if (!consumption.HasCallbacks) return;
  const StartMutexHold betweenTurns(work, connection);
  if (!betweenTurns.isHeld()) return;
  connection->Flags &= ~(connConsumeStarted | connConsumeSuspended | connStartedWithWait);
  // Cleared before the last calls, so that the deregister functions run without a session.
  work->pSess = nullptr;
  // dropNow takes each queue off the connection's chain, so the loop walks a chain of its own.
  const ConsumerChain consumers = consumersOf(connection);
  for (const auto& queue : *consumers) dropNow(work, connection, queue.get());
  dropHandler(work, connection);
  acknowledgeRequests(connection, consumeRequests);
  // After the drops, since these still change the marks.
  consumption.Marks = 0;
  rpqDetachDispatcher(connection);
  consumption.ConnectionArea = nullptr;
  consumption.HasCallbacks = false;
}

}  // namespace kx
