// What syncpoint means for the verbs of a connection.
#pragma once

#include <kxclient/kxi.h>

#include "lib/client/verbs/verb_frame.h"

namespace kx {

// One kind of queue manager takes gets and puts without a syncpoint option into the unit of work.
bool isSyncpointDefault(const Work* work);
bool isInSyncpoint(const VerbFrame& verb, const KXPMO& options);

// Each answers false when it has refused the verb: with 2003 once the unit of work is lost, until the
// application commits or backs out; with 2072 when the transaction manager does not allow the call.
bool checkUnitOfWork(VerbFrame& verb);
bool settleTransactionModel(VerbFrame& verb);

// The outcome of a put whose connection broke and is back: nobody knows whether the message arrived, and it
// is never sent again. `object` is none for a put one.
void decideInterruptedPut(VerbFrame& verb, bool inSyncpoint, const KXMD& descriptor, const KXHOBJ* object);

// Whether a reconnection has backed the unit of work out, or is about to.
bool isUnitOfWorkLost(const RKXC& connection);
void forgetUnitOfWork(RKXC* connection);
// The queue manager ended the unit of work: the next one settles its transaction model anew.
void endUnitOfWork(RKXC* connection);

// In place of a commit that cannot succeed. Ends with 2, 2003.
void rreqBackoutAfterFailure(VerbFrame& verb);

}  // namespace kx
