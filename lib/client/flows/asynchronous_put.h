// Puts that do not wait for their reply: whether one may go that way, and what the reply would have brought.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "lib/client/flows/structure_records.h"
#include "lib/client/flows/verb_call.h"

namespace kx {

// The put options to send. A put that goes without a reply gets its message identifiers here.
std::int32_t rcffCheckAsyncPut(VerbCall& put, const PutMsgRecords& records, bool* asynchronous);

// An identifier that the queue manager will never give to another message.
void rcffReserveTags(VerbCall& put, unsigned char identifier[KX_MSG_ID_LENGTH]);

// Fills in who sent the message, as the queue manager would.
void rcffEmulatePutContext(VerbCall& put, const PutMsgRecords& records);

}  // namespace kx
