// What syncpoint means for the verbs of a connection.
#pragma once

#include <kxclient/kxi.h>

#include "lib/client/verbs/verb_frame.h"

namespace kx {

// Whether gets and puts without a syncpoint option are in syncpoint: so it is with one kind of queue manager.
bool isSyncpointDefault(const Work* work);
bool isInSyncpoint(const VerbFrame& verb, const KXPMO& options);

// Before a put in syncpoint. False, with 2003, once the unit of work is lost.
bool joinUnitOfWork(VerbFrame& verb);
// Settles the transaction model at the first call of a unit of work. False with 2072.
bool settleTransactionModel(VerbFrame& verb);

// For a put whose connection broke and is back: it is never sent again, and this is its outcome. `object` is
// none for a put one.
void decideInterruptedPut(VerbFrame& verb, bool inSyncpoint, const KXMD& descriptor, const KXHOBJ* object);

}  // namespace kx
