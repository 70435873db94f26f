// Segments from the socket. One read may bring several of them or a part of one; what follows the segment
// that is handed out stays in the receive buffer for the next call.
#include <algorithm>
#include <cstring>
#include <string>

#include "lib/client/records/transport_config.h"
#include "lib/comms/segment_framing.h"
#include "lib/comms/tcp/socket_waits.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "lib/comms/tls/tls_layer.h"
#include "lib/comms/transfer_records.h"
#include "platform/common/failure_records.h"

namespace kx {
namespace {

// ---- A partner that expects TLS ----

// Where a channel in plain meets it, it answers with a TLS record or ends the connection.
bool awaitsFirstAnswerInPlain(const CONV* conversation) {
  // After the first answer a failure says nothing about TLS any more, so the advice is tied to an
  // outbound channel in plain that has received nothing.
  return conversation->Outbound != 0 && conversation->SecureType == securePlain &&
         !hasOption(conversation, convHasReceived);
}

// For the last insert of a message about the end of the connection.
std::string withTlsAdvice(const CONV* conversation, std::string_view insert) {
  constexpr const char* advice = ". The partner may expect TLS, but the channel names no CipherSpec";
  return std::string(insert) + (awaitsFirstAnswerInPlain(conversation) ? advice : "");
}

// Worded as a fact, where withTlsAdvice only says "may": here the bytes that came in have been
// recognised as a TLS answer.
std::int32_t reportTlsAnswer(Work* work, CONV* conversation) {
  const auto channel = std::string(channelOrUnknown(conversation)) +
                       ". The partner expects TLS, but the channel names no CipherSpec";
  return cciReportError2(&conversation->Memory, badDataReceived,
                         {.text = {TcpPartnerText(work, conversation), tcpName, channel}});
}

// ---- Reading bytes ----

// A blocking socket whose reads end by themselves after a slice of the time-out.
bool readsInSlices(const CONV* conversation) {
  // Both fields must be set. A blocking socket whose reads do not expire is guarded by a select
  // before each recv instead, see readBytes.
  return conversation->Tcp.Blocking != 0 && conversation->Tcp.ReadsExpire != 0;
}

// RcvTimeoutSet marks a slice that the socket does not know yet. It is cleared only once
// setsockopt has succeeded, so the option is set once per change and a failed attempt is made
// again at the next receive. A slice of 5 seconds is passed as 5000 milliseconds.
std::int32_t applyReceiveTimeout(Work* work, CONV* conversation) {
  if (conversation->RcvTimeoutSet == 0 || !readsInSlices(conversation)) return 0;
  const auto seconds = conversation->RcvWaitSlice;
  const SocketTimeout timeout{.milliseconds = static_cast<std::uint32_t>(seconds) * 1000, .reserved = 0};
  if (winsock.setsockopt(conversation->Socket, SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout) == 0) {
    conversation->RcvTimeoutSet = 0;
    traceWithEcho(work, anyConsoleOption, "TCP/IP SO_RCVTIMEO %d active", seconds);
    return 0;
  }
  const auto error = lastSocketError();
  traceWithEcho(work, anyConsoleOption, "TCP/IP SO_RCVTIMEO %d failed errno=%d", seconds, error);
  return reportFailedCall(conversation, receiveFailed, error, " (setsockopt(SO_RCVTIMEO))",
                          TcpPartnerText(work, conversation));
}

// Whole seconds are compared. With slices of 10 seconds and a limit of 30, the third silent slice
// makes 30000 / 1000 = 30 and ends the wait. A limit of 0 never ends it, but an unanswered
// heartbeat does after longestAnswerTime, whatever the limit.
bool hasTimedOut(const CONV* conversation, const PartnerSilence& silence) {
  const auto waited = silence.Milliseconds / 1000;
  const auto limit = conversation->RcvTimeoutLimit;
  if (hasOption(conversation, convHeartbeatSent) && waited >= longestAnswerTime) return true;
  return limit != 0 && waited >= limit;
}

// 0 when the read may be tried again.
std::int32_t afterFailedRead(Work* work, CONV* conversation, PartnerSilence* silence) {
  // Fetched before anything else is called, since a later socket call could replace it.
  auto error = lastSocketError();
  // A read that ends by SO_RCVTIMEO reports the same error as a socket that does not block.
  // Without this step an expired slice would go to the select below and its time would not be
  // counted as silence.
  if (error == socketWouldBlock && readsInSlices(conversation)) error = socketTimedOut;
  switch (error) {
    case socketInterrupted: return 0;
    case socketWouldBlock:
      // The TLS toolkit gets wouldBlock and waits by itself. For the others cciTcpSelect waits
      // here, and its 0 sends readBytes back to recv.
      return usesIoEvents(work, conversation) ? wouldBlock : cciTcpSelect(work, conversation);
    case socketTimedOut:
      if (hasOption(conversation, convForceClose))
        return reportFailedCall(conversation, communicationsFailed, error, " recv() [FORCE CLOSE]");
      // The slice that just passed is added, or the count falls back to 0 if the partner took
      // earlier output meanwhile. This has to come before hasTimedOut, which judges the sum.
      countSilence(conversation, SocketWait::readable, std::int64_t{conversation->RcvWaitSlice} * 1000,
                   silence);
      return hasTimedOut(conversation, *silence) ? reportReceiveTimeout(conversation, error, "recv()") : 0;
    default:
      // Closing the socket at this end makes a pending recv fail. That is passed on as
      // connectionClosed without a report.
      if (socketIsClosed(conversation)) return connectionClosed;
      return reportFailedCall(conversation, receiveFailed, error, withTlsAdvice(conversation, " recv()"),
                              TcpPartnerText(work, conversation));
  }
}

// Both ways out concern the same end of the connection, but only one that the partner brought
// about is reported.
std::int32_t reportClosedByPartner(Work* work, CONV* conversation) {
  if (socketIsClosed(conversation)) return connectionClosed;
  return cciReportError2(&conversation->Memory, connectionClosed,
                         {.text = {TcpPartnerText(work, conversation), tcpName,
                                   withTlsAdvice(conversation, channelOrUnknown(conversation))}});
}

// Reads what the socket has, or waits until it has something. *count: room in, bytes out.
std::int32_t readBytes(Work* work, CONV* conversation, char* place, std::uint32_t* count) {
  // Begins at zero for each call, and a call ends with the first bytes, so silence is counted only
  // between two arrivals.
  PartnerSilence silence;
  const bool blocks = conversation->Tcp.Blocking != 0 && conversation->Tcp.ReadsExpire == 0;
  // A recv on such a socket could wait without limit, so cciTcpSelect goes first and applies the
  // time-out. Sockets with expiring reads, and those that do not block, go straight to recv and
  // are dealt with in afterFailedRead.
  const bool waitsFirst = blocks && !usesIoEvents(work, conversation);
  if (blocks && !waitsFirst) traceWithEcho(work, anyConsoleOption, "Non-blocking I/O using HTVit I/O events");
  for (;;) {
    // Looked at again in every round, because the socket may be closed while this call waits.
    if (socketIsClosed(conversation)) return connectionClosed;
    if (waitsFirst)
      if (const auto result = cciTcpSelect(work, conversation); result != 0) return result;
    if (hasOption(conversation, convForceClose))
      return reportFailedCall(conversation, communicationsFailed, lastSocketError(),
                              " select() [FORCE CLOSE]");

    traceWithEcho(work, anyConsoleOption, "Issuing recv %u @ %p", *count, static_cast<void*>(place));
    const int received = winsock.recv(conversation->Socket, place, static_cast<int>(*count), 0);
    if (received > 0) {
      *count = static_cast<std::uint32_t>(received);
      return 0;
    }
    // A recv of 0 bytes is the orderly end of the stream, not an error, so there is no error
    // number to look at.
    if (received == 0) return reportClosedByPartner(work, conversation);
    if (const auto result = afterFailedRead(work, conversation, &silence); result != 0) return result;
  }
}

// ---- Cutting segments ----

std::int32_t reportInconsistentBuffer(const CONV* conversation) {
  xcsFFSTSFn({"receive", __LINE__}, componentCommunications, tcpReceive, 1, stateNotAllowed,
             {.number = {static_cast<std::int32_t>(conversation->RecvOffset),
                         static_cast<std::int32_t>(conversation->RecvBytesHeld)},
              .text = {}});
  return stateNotAllowed;
}

// Afterwards whatever was not handed out yet stands at the start of the buffer.
std::int32_t prepareBuffer(CONV* conversation) {
  const auto offset = conversation->RecvOffset;
  const auto held = conversation->RecvBytesHeld;
  // The check must precede the subtractions below: the counts are unsigned, and an offset beyond
  // the held bytes would wrap to a huge length for memmove.
  if (offset > held || held > conversation->RecvBufferSize) return reportInconsistentBuffer(conversation);
  if (offset < held) {
    // The ranges overlap when more is left than was handed out, hence memmove. With 700 bytes held
    // and an offset of 500, the last 200 move to the front, over the segment returned by the
    // previous call; its pointer must not be used after this.
    if (offset != 0) std::memmove(conversation->RecvBuffer, conversation->RecvBuffer + offset, held - offset);
  } else {
    // Everything held was handed out, so nothing has to be kept and the buffer can be obtained
    // anew in the present MaxSize. While bytes are left over, the buffer keeps its old size.
    const auto result = ccxAllocMem(&conversation->Memory, MemoryKind::receive, conversation->MaxSize,
                                    &conversation->RecvBuffer);
    if (result != 0) return result;
    conversation->RecvBufferSize = conversation->MaxSize;
  }
  conversation->RecvBytesHeld = held - offset;
  conversation->RecvOffset = 0;
  return 0;
}

// With the peek check, foreign bytes behind the segment are noticed before it is handed out.
bool isFollowedByGarbage(const CONV* conversation, std::uint32_t length) {
  // Four bytes are needed to judge what follows. If fewer have arrived the segment is handed out,
  // and the rest is judged when the next call frames it.
  return (conversation->Tcp.OptionFlags & tcpPeekCheck) != 0 &&
         conversation->RecvBytesHeld >= length + sizeof(std::uint32_t) &&
         !startsSegment(conversation->RecvBuffer + length);
}

// Takes a handshake that opens an inbound conversation. badDataReceived when this is none.
std::int32_t acceptHandshake(Work* work, CONV* conversation) {
  if (!startsTlsHandshake(conversation->RecvBuffer)) return badDataReceived;
  const auto result = cciSslAcceptHandshake(work, conversation);
  // The handshake has used up all held bytes. Marking them as handed out keeps the next
  // prepareBuffer from offering them as a segment.
  if (result == 0) conversation->RecvOffset = conversation->RecvBytesHeld;
  return result;
}

// A TLS answer is looked for first, as it names the likely cause; all other bytes get the general
// report with the contents of the buffer.
std::int32_t reportBadData(Work* work, CONV* conversation) {
  if (awaitsFirstAnswerInPlain(conversation) && startsTlsAnswer(conversation->RecvBuffer))
    return reportTlsAnswer(work, conversation);
  return cciTcpReportBadData(work, conversation, conversation->RecvBuffer, conversation->RecvBytesHeld, true);
}

// The segment is not copied: the caller gets a pointer into RecvBuffer. If nothing follows,
// RecvSpan covers the whole buffer, otherwise only the segment, so that it stops short of the
// bytes kept for the next call. With 700 held and a length of 500, RecvSpan and RecvOffset both
// become 500.
std::int32_t handOut(Work* work, CONV* conversation, std::uint32_t length, std::uint32_t* outLength,
                     char** segment) {
  if (isFollowedByGarbage(conversation, length)) return reportBadData(work, conversation);
  const bool last = conversation->RecvBytesHeld == length;
  conversation->RecvSpan = last ? conversation->RecvBufferSize : length;
  conversation->RecvOffset = length;
  *outLength = length;
  *segment = conversation->RecvBuffer;
  traceWithEcho(work, anyConsoleOption, "Returning %.4s Length(%u,%u)", *segment, length,
                conversation->RecvSpan);
  return 0;
}

std::int32_t receiveSegment(Work* work, CONV* conversation, std::uint32_t* length, char** segment) {
  if (const auto result = prepareBuffer(conversation); result != 0) return result;
  // A buffer kept for its leftover bytes may be older than the present MaxSize, so the smaller of
  // the two is the limit.
  const auto room = std::min(conversation->RecvBufferSize, conversation->MaxSize);
  const bool mayOpenTls = conversation->Outbound == 0 && !hasOption(conversation, convHasReceived);
  for (;;) {
    const auto held = conversation->RecvBytesHeld;
    // Framing comes before reading. A complete segment left by an earlier read is thus returned
    // without touching the socket, where a recv might wait for bytes that the partner has no
    // reason to send.
    const auto frame = frameSegment(conversation->RecvBuffer, held, room);
    if (frame.state == Framing::complete) return handOut(work, conversation, frame.length, length, segment);
    // On the first receive of an inbound conversation, bytes that are no segment may be the start
    // of a TLS handshake. With fewer than tlsHandshakePrefix of them this cannot be told yet, so
    // the loop reads on.
    if (frame.state == Framing::bad && (!mayOpenTls || held >= tlsHandshakePrefix)) {
      const auto result = mayOpenTls ? acceptHandshake(work, conversation) : badDataReceived;
      return result == badDataReceived ? reportBadData(work, conversation) : result;
    }

    auto count = room - held;
    const auto result = readBytes(work, conversation, conversation->RecvBuffer + held, &count);
    if (result != 0) return result;
    // Gets the new total and the old one: 100 bytes held and 50 read give 150 and 100, which marks
    // off what this read added.
    recordTransfer(work, conversation, segmentReceived, conversation->RecvBuffer, held + count, held);
    conversation->RecvBytesHeld = held + count;
  }
}

}  // namespace

// A conversation with convPrimary keeps its held bytes after a failure; for any other they are
// marked as handed out, so the next call starts with an empty buffer.
std::int32_t cciTcpReceive(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                           std::uint32_t*) {
  FunctionTrace trace(componentCommunications, tcpReceive);
  socketError = 0;
  auto result = applyReceiveTimeout(work, conversation);
  if (result == 0) result = receiveSegment(work, conversation, length, segment);
  // Nothing that is held after a failure will be asked for. The receive thread looks after its own buffer.
  if (result != 0 && !hasOption(conversation, convPrimary))
    conversation->RecvOffset = conversation->RecvBytesHeld;
  socketError = 0;
  return trace.result(result);
}

// Reads straight into the caller's buffer, past RecvBuffer and without framing. *length holds the
// room on entry and the bytes read on return. One successful recv ends the call, so fewer bytes
// than asked for are a normal result.
std::int32_t cciTcpReceiveBytes(Work* work, CONV* conversation, std::uint32_t* length, char* buffer) {
  FunctionTrace trace(componentCommunications, tcpReceiveBytes);
  socketError = 0;
  auto result = applyReceiveTimeout(work, conversation);
  if (result == 0) result = readBytes(work, conversation, buffer, length);
  // Never the bytes: under a CipherSpec without encryption they would show a password.
  if (result == 0) traceWithEcho(work, anyConsoleOption, "Received %u bytes", *length);
  socketError = 0;
  return trace.result(result);
}

}  // namespace kx
