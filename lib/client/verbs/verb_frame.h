// What every verb does around its own work.
//
// A verb reads as its steps, and the frame undoes on every way out what they took:
//
//   VerbFrame verb{putVerb, compCode, reason};
//   if (!enterVerb(verb)) return;
//   lockConnection(verb, hconn);
//   noteStart(verb, hobj, length);            // and the entry trace
//   carryOut(verb, [&] { ... });              // checks, exits before, the exchange
//   hookAfter(verb, ...);                     // verb_exits.h
//   exitsAfter(verb, ...);
//   noteEnd(verb);                            // and the exit trace
//
// A refusal inside carryOut is a plain return: the steps behind it run all the same.
#pragma once

#include <kxclient/kxi.h>

#include <array>
#include <cstdint>
#include <optional>

#include "lib/client/connection/connection_lock.h"
#include "lib/client/connection/exit_context.h"
#include "lib/client/flows/exchange_engine.h"
#include "lib/client/records/connection_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/cancellation.h"
#include "platform/common/failure_records.h"
#include "platform/common/trace.h"

namespace kx {

struct VerbKind {
  int function;                 // its number in the trace
  std::uint32_t history = 0;    // code of its start in the call history
  bool byPolicy = false;        // message protection needs a policy, which an open brings
  bool endsThreadWork = false;  // leaves a thread without connections as it was before its first verb
};

// One call of a verb. Its end releases the connection and lets the thread go.
struct VerbFrame {
  const VerbKind& kind;
  std::int32_t* compCode;
  std::int32_t* reason;

  ThreadControlBlock* thread = nullptr;
  Work* work = nullptr;
  RKXC* connection = nullptr;  // held, also when the lock came with a failure
  LookupEntry* token = nullptr;
  ExitContext outer{};              // of the verb whose exit issues this one, and which goes on afterwards
  bool exitsRan = false;            // before the verb, so they run after it, too
  std::int32_t exchangeResult = 0;  // internal code of the last exchange; 0 after a wait for the connection
  std::optional<FunctionTrace> trace{};
  CancellationOff cancellationOff{};

  ~VerbFrame();

  bool failed() const { return *compCode == KXCC_FAILED; }
  void fail(std::int32_t why) { answer(KXCC_FAILED, why); }
  void succeed() { answer(KXCC_OK, KXRC_NONE); }
  void answer(std::int32_t code, std::int32_t why) {
    *compCode = code;
    *reason = why;
  }
};

// Finds or makes the thread's work area. False: the verb has failed and returns at once.
bool enterVerb(VerbFrame& verb);

// A verb that goes on without a connection has failed. Request type and object as rccLockConnection wants
// them.
void lockConnection(VerbFrame& verb, KXHCONN hconn, std::uint32_t requirement = lockEstablished,
                    std::uint8_t requestType = 0, KXHOBJ object = 0);
void beginWithoutConnection(VerbFrame& verb);

// For verbs that an application may issue where it is already inside a call on the connection: in a callback
// or an exit. Begins before the lock.
class NestedVerbScope {
 public:
  explicit NestedVerbScope(const VerbFrame& verb) : work_(verb.work) { ++work_->ExitNesting; }
  ~NestedVerbScope() { --work_->ExitNesting; }
  NestedVerbScope(const NestedVerbScope&) = delete;
  NestedVerbScope& operator=(const NestedVerbScope&) = delete;

 private:
  Work* work_;
};

// Runs the step. Exceptions end in it, as a failure of the verb.
template <typename Step>
void catchExceptions(VerbFrame& verb, const Step& step) {
  catchExceptions(verb.compCode, verb.reason, step);
}

// Runs the verb's own work, unless it has failed already.
template <typename Step>
void carryOut(VerbFrame& verb, const Step& step) {
  if (!verb.failed()) catchExceptions(verb, step);
}

// Whether the verb may look into the descriptor. A mistake of the application does not hide why the lock
// failed.
template <typename Descriptor>
bool checkDescriptor(VerbFrame& verb,
                     std::int32_t (*check)(const Descriptor*, std::int32_t* compCode, std::int32_t* reason),
                     const Descriptor* descriptor) {
  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  if (check(descriptor, &compCode, &reason) == 0) return true;
  if (!verb.failed()) verb.answer(compCode, reason);
  return false;
}

// False, with 2059, for a connection that is not to be used.
bool isAvailable(VerbFrame& verb);

void exchange(VerbFrame& verb, VerbRequest& request, bool* servedLocally = nullptr);

// Whether the verb failed since there is no connection any more.
bool isDisconnected(const VerbFrame& verb);

// After an exchange: whether the connection broke in it and is being re-established.
bool isReconnecting(const VerbFrame& verb);

// Waits for that, and tells whether the connection is back. Nobody knows whether the queue manager
// carried the request out. Most verbs repeat it:
//
//   do exchange(verb, request);
//   while (isReconnected(verb));
bool isReconnected(VerbFrame& verb);

// Not every queue manager knows the verbs that came with subscriptions: 2298 for one that does not. The
// exchange asks again after a reconnection, which may have led to another queue manager.
bool isNewEnough(VerbFrame& verb);
void exchangeNewerVerb(VerbFrame& verb, VerbRequest& request);

// After a step that may have given the connection up on the way: false when another thread has it now, and
// the verb has none.
bool isStillHeld(VerbFrame& verb);

// Entries of the connection's call history, of up to longestHistoryEntry words.
template <typename... Words>
void noteStart(const VerbFrame& verb, Words... words) {
  if (verb.connection == nullptr) return;
  appendCallHistory(verb.connection->History, {historyStart(verb.kind.history, verb.thread->threadNumber),
                                               static_cast<std::uint32_t>(words)...});
}
template <typename... Words>
void noteEnd(const VerbFrame& verb, Words... words) {
  if (verb.connection == nullptr) return;
  appendCallHistory(verb.connection->History, {historyEnd(verb.kind.history, *verb.compCode, *verb.reason),
                                               static_cast<std::uint32_t>(words)...});
}
// The last bytes of a message's identifier, which tell it from its neighbours.
std::array<std::uint32_t, 2> endOfMsgId(const KXMD* descriptor);
// The name of the object that an open or a put one is about.
void noteObjectName(const VerbFrame& verb, const KXOD& descriptor);

// Ends the thread's environment when it has no connection left and no other verb is in progress on it. Its
// next verb sets it up again.
void rreqReleaseWork(Work* work);

}  // namespace kx
