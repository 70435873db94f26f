#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "lib/client/flows/verb_call.h"
#include "lib/wire/protocol.h"

namespace kx {

// False when the verb has ended: there is no conversation that could carry it.
bool checkSession(VerbCall& call);

// 2 with the reason for a verb that an object was not opened for.
void rcafNotOpenReason(SegmentType verb, std::int32_t* compCode, std::int32_t* reason);

// 2 with a reason for put options that cannot be sent.
void rcafCheckPutOptions(const RKXC* connection, const KXPMO& options, std::int32_t* compCode,
                         std::int32_t* reason);

}  // namespace kx
