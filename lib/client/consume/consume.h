// Messages delivered to callbacks, and the events of a connection.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "platform/utilities/lookup_table.h"

namespace kx {

struct ProxyQueue;
struct RKXC;
struct Work;

// ---- The verbs ----

// The extension is for callers inside a queue manager; a client has no use for it.
void rpqKXCB(Work* work, RKXC* connection, std::int32_t operation, KXCBD* cbd, const std::int32_t* extension,
             std::int32_t hobj, KXMD* md, KXGMO* gmo, std::int32_t* compCode, std::int32_t* reason);
// May give the connection up and take it again through the token.
void rpqKXCTL(Work* work, RKXC* connection, LookupEntry** token, std::int32_t operation, KXCTLO* ctlo,
              std::int32_t* compCode, std::int32_t* reason);

// ---- Any thread ----

// Tells the event handler and every consumer, once. Most reasons are no event. No queue's mutex is held.
void rpqRaiseConnEvent(Work* work, RKXC* connection, std::int32_t reason);
// Once the connection is re-established, each may be raised again.
void rpqForgetConnEvents(RKXC* connection);
// Gives the connection a turn on its dispatcher, which it gets now if it has none and needs one. This may be
// called with a queue's mutex held: it only takes note and wakes. 0, or why there is no dispatcher.
std::int32_t rpqWakeDispatcher(Work* work, RKXC* connection);
// The same, with no queue's mutex held. When `forced`, that turn sees whether the consumer of the queue, or
// every consumer, must ask for messages.
void rpqScheduleDispatch(Work* work, RKXC* connection, ProxyQueue* queue, bool forced, std::int32_t* compCode,
                         std::int32_t* reason);
// A verb has given the start mutex back, which the dispatcher may have found taken.
void rpqNoteStartMutexFree(RKXC* connection);
// Whether the dispatcher is still to carry out what verbs have asked of it, or they are not back yet.
bool rpqIsHandoverUnderWay(const RKXC* connection);
// Waits until it is over. False when the wait fails.
bool rpqAwaitHandover(RKXC* connection);

// ---- With the start mutex ----

// Deregisters the consumer; inside a callback of the connection, right after that callback.
void rpqDropConsumer(Work* work, RKXC* connection, ProxyQueue* queue);
// The connection is about to go, or to begin anew: it leaves its dispatcher, and its consumers and its event
// handler are deregistered, without a flow.
void rpqEndConsumption(Work* work, RKXC* connection);

}  // namespace kx
