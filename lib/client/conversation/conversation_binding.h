// Conversation blocks, and their operation tables by transport and by secure type.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"
#include "lib/client/records/conversation_results.h"

namespace kx {

// Makes a block with its transport's operations. None comes back with a failure, which is pending in the work
// area's error block, or in `error` when there was no storage.
std::int32_t clbBindTransport(Work* work, TransportConfig* config, CONV** conversation,
                              TransportKind transportType, RERR* error);
void clbFreeBlock(CONV* conversation);
// Closes an accepted connection that no conversation has taken over.
void clbDropAccepted(TransportConfig* config);

// These run with the ConversationCountMutex held. The first fills the TLS operations by SecureType.
std::int32_t clbBindSecure(Work* work, CONV* conversation);
std::int32_t clbEndTransports(Work* work);
std::int32_t clbEndSecure(Work* work, std::int32_t* unloaded);

// Stands in for operations that the client does not have.
template <typename... Arguments>
std::int32_t clbUnsupported(Arguments...) {
  return operationNotSupported;
}

}  // namespace kx
