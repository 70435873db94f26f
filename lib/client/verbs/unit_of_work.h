// What syncpoint means for the verbs of a connection.
#pragma once

#include <kxclient/kxi.h>

#include "lib/client/verbs/verb_frame.h"

namespace kx {

// One kind of queue manager takes gets and puts without a syncpoint option into the unit of work.
bool isSyncpointDefault(const Work* work);
bool isInSyncpoint(const VerbFrame& verb, const KXPMO& options);
bool isInSyncpoint(const VerbFrame& verb, const KXGMO& options);

// Each answers false when it has refused the verb: with 2003 once the unit of work is lost, until the
// application commits or backs out; with 2072 when the transaction manager does not allow the call.
bool checkUnitOfWork(VerbFrame& verb);
bool joinUnitOfWork(VerbFrame& verb);  // the same, before a put in syncpoint
bool settleTransactionModel(VerbFrame& verb);

// After the exchange of a put: waits for the connection if that broke in it, and decides what the put
// answers.
void concludePut(VerbFrame& verb, bool inSyncpoint, const KXPMO& options, KXMD* descriptor,
                 const KXHOBJ* object);

// The answer once the connection is back: nobody knows whether the message arrived, and it is never sent
// again. Outside syncpoint the descriptor and the put-message records get the identifiers that the queue
// manager was to choose. `object` is none for a put one, and the descriptor where the application gave none.
void decideInterruptedPut(VerbFrame& verb, bool inSyncpoint, const KXPMO& options, KXMD* descriptor,
                          const KXHOBJ* object);

// After a get that took or browsed a message.
void noteMessageTaken(VerbFrame& verb, const KXGMO& options, const KXMD& descriptor);

// Each ends the unit of work of the connection. A commit, in whichever request, is never sent again after a
// reconnection. Once the unit of work is lost, it backs out and ends with 2, 2003.
void commitUnitOfWork(VerbFrame& verb, VerbRequest& commit);
void backOutUnitOfWork(VerbFrame& verb);

}  // namespace kx
