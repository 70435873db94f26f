// What the client tells the queue manager about its consumers, and the road that these flows share with the
// requests for messages. No mutex of a queue is held meanwhile.
//
// Each function gives 0 or the code of its failure. A failure breaks the connection and starts its
// reconnection, or else raises its event; the session stays. Nothing is sent, with 0, while the connection is
// broken, or is being re-established by another thread.
#pragma once

#include <cstdint>
#include <string_view>

#include "lib/wire/protocol.h"

namespace kx {

struct ProxyQueue;
struct RKXC;
struct Work;

enum class ControlFlow : std::int32_t {
  connectionState = 3,
  consumerState = 5,
  pending = 8,  // a transactional consumer waits, and none has a message in hand
  check = 9,    // when the reply is there, so is every message that was sent before
  reconnected = 17,
};

constexpr std::int32_t wholeConnection = -1;  // in place of an object handle

std::int32_t rpqSendControlFlow(Work* work, RKXC* connection, std::int32_t serverHandle, ControlFlow type,
                                std::uint32_t value, bool awaitsReply);
std::int32_t rpqSendConnectionState(Work* work, RKXC* connection, bool awaitsReply);
std::int32_t rpqSendConsumerState(Work* work, RKXC* connection, ProxyQueue* queue);
// Lets the queue manager send the next message under syncpoint, if the consumers are idle and there is a unit
// of work for it. Else it stays due.
std::int32_t rpqSendPendingFlow(Work* work, RKXC* connection);
// Afterwards nothing is on its way under syncpoint. Like the commit that follows, it goes out even on a
// session that is about to be given up.
void rpqWithdrawLeave(Work* work, RKXC* connection);

// Whether a transactional consumer waits and no consumer has a message in hand, so that the next message
// would begin a unit of work of its own. Read the session's last index before asking.
bool rpqTxnConsumerIdle(RKXC* connection);
// Sees to a unit of work for that message: the transaction manager may begin a branch. False when there is
// none yet; then the flow stays due until one begins.
bool obtainUnitOfWork(RKXC* connection);
void noteConsumersReportedIdle(RKXC* connection, std::uint32_t index);

// ---- The road ----

bool canSendFlows(const Work* work, const RKXC* connection);
// The body follows a plain header. With flowAnswerExpected among the flags the reply is waited for.
std::int32_t sendFlow(Work* work, RKXC* connection, SegmentType type, std::uint8_t flags,
                      std::string_view body);
// The same, but a failure is only pending in the work area, and nothing follows for the connection.
std::int32_t transmitFlow(Work* work, RKXC* connection, SegmentType type, std::uint8_t flags,
                          std::string_view body);

}  // namespace kx
