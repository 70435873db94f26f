// One segment out, one segment in.
#include <cstring>
#include <ctime>

#include "lib/client/conversation/conversation.h"
#include "lib/client/conversation/conversation_functions.h"
#include "lib/client/conversation/key_reset.h"
#include "lib/client/conversation/segment_trace.h"
#include "lib/client/records/channel_substate.h"
#include "lib/client/records/conversation_locks.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/sharing/member_operations.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/common/failure_records.h"

namespace kx {
namespace {

bool isConversation(const CONV* conversation) {
  return std::memcmp(conversation->EyeCatcher, conversationEyeCatcher, sizeof conversationEyeCatcher) == 0;
}

void noteTime(const std::int64_t& time) {
  sharedWord(time).store(std::time(nullptr), std::memory_order_relaxed);
}

// The failure is the thread's: what looks like a conversation may be anybody's memory.
std::int32_t reportInvalidHandle(Work* work, int function) {
  const MessageInserts inserts{.text = {"Invalid Handle"}};
  xcsFFSTSFn({"segment_transfer", __LINE__}, componentCommunications, function, 1, internalError, inserts);
  return rrxError2(&work->Error, internalError, inserts);
}

// ---- Sending ----

struct Outgoing {
  char* start;
  std::uint32_t length;
};

void putBigEndian(char* place, std::uint32_t value) {
  value = __builtin_bswap32(value);
  std::memcpy(place, &value, sizeof value);
}

// The header of a member begins 8 bytes in front of the one that the caller built.
Outgoing writeMemberHeader(const CONV* conversation, const Outgoing& segment, std::uint32_t requestId) {
  constexpr std::uint32_t longer = tshmLength - tshLength;
  const Outgoing sent{segment.start - longer, segment.length + longer};
  std::memcpy(sent.start, "TSHM", 4);
  putBigEndian(sent.start + tshSegmentLength, sent.length);
  putBigEndian(sent.start + 8, conversation->ConversationId);
  putBigEndian(sent.start + 12, requestId);
  return sent;
}

Outgoing writeHeader(CONV* conversation, const Outgoing& segment, std::uint32_t requestId) {
  if (hasOption(conversation, convTshmHeaders)) return writeMemberHeader(conversation, segment, requestId);
  if (hasOption(conversation, convTshmAfterNext)) {
    clearOption(conversation, convTshmAfterNext);
    setOption(conversation, convTshmHeaders);
  }
  if (hasOption(conversation, convPrimary)) std::memcpy(segment.start, "TSHC", 4);
  putBigEndian(segment.start + tshSegmentLength, segment.length);
  return segment;
}

// The next sender's header would land in the middle of a segment that broke off. What fails on the primary
// conversation fails for all.
void giveUpSharedSocket(CONV* conversation) {
  if (conversation->pPrimaryConv == nullptr) return;
  const bool ofSocket = hasOption(conversation, convPrimary);  // where another thread may be sending
  if (!ofSocket && conversation->SecureHandle == nullptr && conversation->BytesSent == 0) return;
  setOption(conversation->pPrimaryConv, convBroken);
  cciTcpShutDown(conversation->pPrimaryConv);
}

std::int32_t transmit(Work* work, CONV* conversation, const Outgoing& segment, std::uint32_t* transferState) {
  noteTime(conversation->LastSendTime);
  auto send = conversation->Transport.Send;
  if (conversation->SecureHandle != nullptr) {
    send = conversation->Secure.SecureSend;
    if (const auto result = countTowardsKeyReset(work, conversation, segment.length); result != 0)
      return result;
  }
  const auto result = send(work, conversation, segment.length, segment.start, transferState);
  if (result != 0) giveUpSharedSocket(conversation);
  if (segmentLinesAreOn(work))
    rmsTraceSegment(componentCommunications, conversationSend, work, true, segment.start, segment.length);
  return result;
}

std::int32_t transmitInTurn(Work* work, CONV* conversation, const Outgoing& segment,
                            std::uint32_t* transferState) {
  const RSES* session = sendingSession(work, conversation);
  SenderTurn turn(work, conversation, session != nullptr && session->SSLResetCount != 0);
  if (turn.result() != 0) {
    if (hasOption(conversation, convPrimary)) giveUpSharedSocket(conversation);
    return turn.result();
  }
  const auto result = transmit(work, conversation, segment, transferState);
  const auto ended = turn.end();
  return result != 0 ? result : ended;
}

std::int32_t reportTooLong(CONV* conversation, std::uint32_t length) {
  const MessageInserts inserts{.number = {static_cast<std::int32_t>(length)}, .text = {"Length"}};
  xcsFFSTSFn({"segment_transfer", __LINE__}, componentCommunications, conversationSend, 3, internalError,
             inserts);
  return cciReportError2(&conversation->Memory, internalError, inserts);
}

std::int32_t sendSegment(Work* work, CONV* conversation, const Outgoing& segment, std::uint32_t requestId,
                         std::uint32_t* transferState) {
  if (segment.length > conversation->MaxSize) return reportTooLong(conversation, segment.length);
  if (conversation->pPrimaryConv == nullptr)
    return transmit(work, conversation, writeHeader(conversation, segment, requestId), transferState);

  if (segment.start[tshByteOrder] == 0) {
    xcsFFSTFn({"segment_transfer", __LINE__}, componentCommunications, conversationSend, 2, internalError, {},
              {{"Transmission Segment Header", segment.start, tshLength},
               {"Conversation", conversation, sizeof *conversation}});
    return internalError;
  }
  return transmitInTurn(work, conversation, writeHeader(conversation, segment, requestId), transferState);
}

// ---- Receiving ----

std::int32_t timeoutDue(const CONV* conversation) {
  if (!hasOption(conversation, convPrimary)) return conversation->RcvTimeout;
  return hasOption(conversation, convHeartbeatSent) ? heartbeatAnswerTime(conversation)
                                                    : conversation->HeartbeatInterval;
}

std::int32_t receiveSegment(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                            std::uint32_t* transferState) {
  if (const auto timeout = timeoutDue(conversation); timeout != conversation->RcvTimeout)
    cccSetReceiveTimeout(conversation, timeout);

  std::int32_t result = 0;
  do {
    // Without a segment the partner has just opened TLS: the first one comes through there.
    const auto receive = conversation->SecureHandle == nullptr ? conversation->Transport.Receive
                                                               : conversation->Secure.SecureReceive;
    result = receive(work, conversation, length, segment, transferState);
  } while (result == 0 && *segment == nullptr);

  if (result == 0 && segmentLinesAreOn(work) && !hasOption(conversation, convPrimary))
    rmsTraceSegment(componentCommunications, conversationReceive, work, false, *segment, *length);
  return result;
}

// A quiet socket is none, nor one that this end has closed.
bool isFailure(const CONV* conversation, std::int32_t result) {
  if (!hasOption(conversation, convPrimary)) return true;
  if (result == receiveTimedOut) return hasOption(conversation, convHeartbeatSent);
  return result != connectionClosed || sharedWord(conversation->SocketClosed).load() == 0;
}

}  // namespace

std::int32_t cccSend(Work* work, CONV* conversation, std::uint32_t length, char* segment,
                     std::uint32_t requestId, std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, conversationSend);
  const ChannelSubstate substate(work, substateSend);
  if (!isConversation(conversation)) return trace.result(reportInvalidHandle(work, conversationSend));
  if (hasOption(conversation, convBroken)) return trace.result(conversationBroken);

  const auto result = sendSegment(work, conversation, {segment, length}, requestId, transferState);
  waitWhileKilled(work);
  if (result != 0) setOption(conversation, convBroken);
  return trace.result(result);
}

std::int32_t cccReceive(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                        std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, conversationReceive);
  const ChannelSubstate substate(work, substateReceive);
  *length = 0;
  *segment = nullptr;
  if (!isConversation(conversation)) return trace.result(reportInvalidHandle(work, conversationReceive));
  if (hasOption(conversation, convBroken)) return trace.result(conversationBroken);

  const auto result = hasOption(conversation, convShared)
                          ? ccxReceiveForMember(work, conversation, length, segment)
                          : receiveSegment(work, conversation, length, segment, transferState);
  if (result == 0) {
    waitWhileKilled(work);
    if (!hasOption(conversation, convHasReceived)) setOption(conversation, convHasReceived);
    noteTime(conversation->LastReceiveTime);
  } else if (isFailure(conversation, result)) {
    setOption(conversation, convBroken);
  }
  return trace.result(result);
}

}  // namespace kx
