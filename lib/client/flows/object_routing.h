#pragma once

#include "lib/client/flows/verb_call.h"

namespace kx {

// Finds the object that the verb names, and with it the queue manager's handle. False when the verb has
// ended: there is no such object, or the multicast layer has served it.
bool routeByObject(VerbCall& call, bool* servedLocally);

}  // namespace kx
