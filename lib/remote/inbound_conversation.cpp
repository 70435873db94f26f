/*
 * Hands an accepted connection to a new thread and answers the partner there. startResponder
 * copies the transport record and the listener's trace settings into a ResponderStart, which
 * rmsInboundThread takes over. That thread makes a work area of its own, enters the subpools it
 * was given, accepts the conversation and calls the registered step. The connection has one owner
 * at a time: the caller's record gives it up once the thread exists, and on failure it is dropped
 * here.
 */
#include "lib/remote/inbound_conversation.h"

#include <atomic>
#include <cstring>
#include <memory>
#include <new>
#include <string>

#include "lib/client/config/configuration.h"
#include "lib/client/conversation/conversation.h"
#include "lib/client/conversation/conversation_binding.h"
#include "lib/client/records/conversation_results.h"
#include "lib/remote/listener/remote_functions.h"

namespace kx {
namespace {

// Keeps the rule for every step, that it ends its conversation, though it answers nothing.
std::int32_t rscRespond(Work* work, const char*, CONV* conversation) {
  cccFreeMem(work, conversation, sessionEndFreeOptions);
  return internalError;
}

// Set at compile time, so a step registered during the start of the program is not overwritten by
// a later initialisation. Atomic because responder threads load it while another thread may
// register.
constinit std::atomic<ResponderStep> responderStep{rscRespond};

// What a responder thread begins with. The thread frees it.
struct ResponderStart {
  TransportConfig Config;
  std::uint32_t Flags;  // the rest is of the listener thread's work area
  std::uint32_t TraceOptions;
  std::uint32_t ConsoleTraceOptions;

  // The record is a copy with the password in it. explicit_bzero is used because a plain memset
  // before the memory is freed may be optimised away.
  ~ResponderStart() { explicit_bzero(Config.Lu62.Password, sizeof Config.Lu62.Password); }
};

// ---- One inbound conversation ----

std::int32_t acceptInbound(Work* work, TransportConfig* config, CONV** conversation) {
  // A client has settings of its own, and none of a queue manager.
  constexpr char anyQueueManager[] = "*";
  std::memcpy(config->QMgrName, anyQueueManager, sizeof anyQueueManager);
  if (const auto result = cprReadClientConfig(work, anyQueueManager, &work->Configuration, &work->Error);
      result != 0)
    return result;
  if (const auto result = cccAllocConversation(work, config, conversation, &work->Error); result != 0)
    return result;

  const auto result = cccAcceptConversation(work, config, *conversation);
  if (result == 0) return 0;
  // The error lies in the conversation's own memory, so it has to be copied out before that is
  // freed.
  work->Error = pendingError(&(*conversation)->Memory);
  cccFreeMem(work, *conversation, sessionEndFreeOptions);
  return result;
}

std::int32_t cccRunResponder(Work* work, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, remoteRunResponder);
  CONV* conversation = nullptr;
  if (const auto result = acceptInbound(work, config, &conversation); result != 0) {
    rrxReportError(&work->Error);
    return trace.result(result);
  }
  // The step ends the conversation, so the pointer must not be used behind this call.
  const auto result = responderStep.load()(work, work->Identity, conversation);
  work->Error.Code = 0;
  return trace.result(result);
}

// ---- Its thread ----

// False when the listener gave none, too.
bool enterPool(SubPool pool) {
  // The pool is a copy, so xcsInitialize gets the address of that copy and not of the record. Low
  // three bits of zero mean that there is no pool to enter.
  constexpr std::uint32_t kindBits = 7;
  return (pool.word[0] & kindBits) != 0 && xcsInitialize(initialiseAdoptPool, 0, 0, nullptr, &pool) == rcOk;
}

void respondInPools(Work* work, TransportConfig* config, std::uint32_t listenersFlags) {
  constexpr std::uint32_t endOfUse = 4;
  // The pools are left in the reverse order of entering, and only those that were really entered.
  // The alternate one stays when the work area's flag says so at the end.
  const bool inAlternate = enterPool(config->AlternatePool);
  if (inAlternate) work->Flags |= listenersFlags & workKeepsAlternatePool;
  const bool inOwn = enterPool(config->Pool);
  if (inOwn) work->Pool = config->Pool;
  cccRunResponder(work, config);
  if (inOwn) xcsTerminate(config->Pool, endOfUse);
  if (inAlternate && (work->Flags & workKeepsAlternatePool) == 0)
    xcsTerminate(config->AlternatePool, endOfUse);
}

void rmsInboundThread(void* argument) {
  FunctionTrace trace(componentCommunications, remoteInboundThread);
  // Owns the start from here on, so it is wiped and freed on every way out, also when no work area
  // can be had.
  const std::unique_ptr<ResponderStart> start(static_cast<ResponderStart*>(argument));
  Work* work = nullptr;
  if (cccAllocWork({start->Config.QMgrName, sizeof start->Config.QMgrName}, &work) == rcOk) {
    work->Flags |= workReadsClientConfig | (start->Flags & (workConsoleTrace | workListenerOption));
    work->TraceOptions = start->TraceOptions;
    work->ConsoleTraceOptions = start->ConsoleTraceOptions;
    respondInPools(work, &start->Config, start->Flags);
    cccFreeWork(&work);
  }
  // Must come while start still holds the record, and runs even if the conversation was never
  // tried.
  clbDropAccepted(&start->Config);
}

// Each transport has its own way to tell it.
std::int32_t reportThreadNotStarted(CONV* conversation, ResultCode created, std::string_view transport) {
  switch (conversation->TransportType) {
    case transportNetbios: return cciReportError2(&conversation->Memory, created);
    case transportSpx: return cciReportError2(&conversation->Memory, created, {.text = {{}, transport}});
    case transportTcp:
    case transportLu62: break;
  }
  // Here the creation code becomes an insert of threadNotStarted, next to a text such as "TCP
  // Responder" for the transport "TCP". The two cases above report the code itself.
  return cciReportError2(&conversation->Memory, threadNotStarted,
                         {.number = {created}, .text = {std::string(transport) + " Responder"}});
}

}  // namespace

void registerResponderStep(ResponderStep step) {
  responderStep = step;
}

std::int32_t startResponder(Work* work, CONV* conversation, TransportConfig* config,
                            std::string_view transport) {
  FunctionTrace trace(componentCommunications, remoteStartResponder);
  auto* start = new (std::nothrow) ResponderStart{.Config = *config,
                                                  .Flags = work->Flags,
                                                  .TraceOptions = work->TraceOptions,
                                                  .ConsoleTraceOptions = work->ConsoleTraceOptions};
  if (start == nullptr) {
    clbDropAccepted(config);
    return trace.result(cciReportError2(&conversation->Memory, channelNoStorage, {.text = {{}, transport}}));
  }

  constexpr int threadKind = 16;
  std::uint32_t thread;
  const auto created =
      xcsCreateKXThread(threadKind, &thread, startOptionOfListeners(work), rmsInboundThread, start);
  // From here on start belongs to the thread, which may have freed it already. Clearing both
  // handles in the caller's record keeps the caller from closing a connection that the thread now
  // uses.
  if (created == rcOk) {
    config->AcceptedHandle = noSocket;
    config->Lu62.AcceptedConversationId = noCpicConversation;
    return 0;
  }
  // No thread took the start over, so it is still this function's to free.
  delete start;
  clbDropAccepted(config);
  return trace.result(reportThreadNotStarted(conversation, created, transport));
}

}  // namespace kx
