// Renewing the secret key of a TLS conversation after so many bytes.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// The session whose attributes hold for a send: the thread's, or the shared socket's where it has none.
const RSES* sendingSession(const Work* work, const CONV* conversation);

// Counts the bytes of a segment that is about to go out, and has the key renewed first when that is due.
std::int32_t countTowardsKeyReset(Work* work, CONV* conversation, std::uint32_t length);

// Asks the partner to renew the key of a shared socket, and waits a while until the receive thread has done
// so. The caller holds both mutexes of a sender's turn, before and after.
std::int32_t cccRequestKeyReset(Work* work, CONV* primary);

}  // namespace kx
