// What decides whether and how the data path waits for its socket.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/client/records/conversation_block.h"
#include "platform/channel/thread_work_area.h"

namespace kx {

// This end has closed the shared socket; failing calls are no failures any more.
inline bool socketIsClosed(const CONV* conversation) {
  return sharedWord(conversation->SocketClosed).load(std::memory_order_acquire) != 0;
}

// The TLS toolkit does its own waiting and wants to be told that a call would block.
inline bool usesIoEvents(const Work* work, const CONV* conversation) {
  return conversation->SecureHandle != nullptr && (work->Configuration.TlsFlags & tlsUseIoEvents) != 0 &&
         (sharedWord(conversation->SSLCF).load(std::memory_order_acquire) & convInHandshake) == 0;
}

// receiveTimedOut. Recorded as a failure unless the socket is a shared one that is merely quiet.
std::int32_t reportReceiveTimeout(CONV* conversation, std::int32_t number, std::string_view call);

}  // namespace kx
