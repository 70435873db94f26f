// What decides whether and how the data path waits for its socket.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/client/records/conversation_block.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/synchronisation.h"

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

// How long a partner has neither sent anything nor taken what still lay in the socket's send buffer.
struct PartnerSilence {
  std::int64_t Milliseconds = 0;
  std::uint64_t Taken = 0;  // bytes, when last looked
};

// After a wait in which nothing came. The first one only shows where the partner stands. To the reader of a
// shared socket all of it is silence: it sends heartbeats, which show more.
void countSilence(const CONV* conversation, SocketWait mode, std::int64_t milliseconds,
                  PartnerSilence* silence);

// xcsWaitFd, whose limit begins anew while the partner takes what was written before. 0 is no limit.
int awaitSocket(CONV* conversation, SocketWait mode, std::int32_t seconds);

// receiveTimedOut. Recorded as a failure unless the socket is a shared one that is merely quiet.
std::int32_t reportReceiveTimeout(CONV* conversation, std::int32_t number, std::string_view call);

}  // namespace kx
