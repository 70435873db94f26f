/*
 * Reads segments from a shared socket and keeps count of who still uses the receive buffer. On a
 * plain connection one read may bring several segments: ccxCheckLengths adds a use for each whole
 * one, and later calls hand them out without reading again. On a secure connection each read
 * yields one segment with one use. While a segment that was handed out still lies in the buffer,
 * the reader goes on in a new buffer, and the old one goes with its last use. A read that times
 * out leads to a heartbeat and one more try.
 */
#include "lib/client/sharing/received_segments.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>

#include "lib/client/conversation/conversation.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/sharing/heartbeats.h"
#include "lib/client/sharing/sharing_functions.h"
#include "lib/comms/segment_framing.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "lib/wire/protocol.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/common/failure_records.h"

namespace kx {
namespace {

// Leaves the use count alone, because ccxCheckLengths has already counted a use for this segment.
bool takeNext(CONV* primary, ReceivedSegment* segment) {
  if (!lookAtNextSegment(primary, segment)) return false;
  moveBehind(primary, *segment);
  return true;
}

// ---- The receive buffer ----

bool isFree(const PoolBuffer* buffer) {
  // The one use is the reader's own, so no segment that was handed out lies here any more. The
  // acquire load keeps the overwriting that follows from moving ahead of this check.
  return buffer->UseCount.load(std::memory_order_acquire) == 1;
}

// Goes on in another buffer, which begins with the unread bytes of the old one.
std::int32_t changeBuffer(CONV* primary, std::uint32_t size, const char* unread, std::uint32_t length) {
  // The size must be at least the length. When the allocation fails, nothing has changed yet and
  // the old buffer stays in place.
  PoolBuffer* next = nullptr;
  if (const auto result = ccxPoolAlloc(size, &next); result != rcOk) return result;
  // Copied before the reader's use of the old buffer is given back, as that may be the last one
  // and the unread bytes lie there.
  std::memcpy(next->Data, unread, length);
  ccxPoolFree(std::exchange(primary->Memory.ReceiveBuffer, next));
  primary->RecvBuffer = next->Data;
  primary->RecvBufferSize = size;
  return 0;
}

// A header that has come shows whose segment is incomplete.
void traceUnread(const PoolBuffer* buffer, const char* unread, std::uint32_t length) {
  if (length >= tshByteOrder) {
    xtr_parms("Available(%u) pHdr<%p> UseCount(%u)", length, static_cast<const void*>(buffer),
              buffer->UseCount.load());
    xtr_data_detail(componentCommunications, sharingReadSegment, "Available", unread,
                    std::min<std::size_t>(length, tshmLength));
  }
  if (length > 0 && isFree(buffer))
    xtr_parms("Copying %u available bytes from %p to receive buffer at %p", length,
              static_cast<const void*>(unread), static_cast<const void*>(buffer->Data));
}

// Brings the start of an incomplete segment to the front, so that the next read can complete it.
// With RecvOffset 3000 and RecvBytesHeld 3100, the last 100 bytes move to the front, and the two
// become 0 and 100.
std::int32_t makeRoom(CONV* primary) {
  const char* unread = primary->RecvBuffer + primary->RecvOffset;
  const auto length = primary->RecvBytesHeld - primary->RecvOffset;
  if (traceIsOn()) traceUnread(primary->Memory.ReceiveBuffer, unread, length);
  // The old and the new place may overlap, hence memmove. A buffer in use must not be written at
  // all, since others still read their segments there.
  if (isFree(primary->Memory.ReceiveBuffer))
    std::memmove(primary->RecvBuffer, unread, length);
  else if (const auto result = changeBuffer(primary, primary->MaxSize, unread, length); result != 0)
    return result;
  primary->RecvBytesHeld = length;
  primary->RecvOffset = 0;
  return 0;
}

// The TLS layer keeps what it has decrypted beyond the last segment in the same buffer.
std::int32_t makeSecureRoom(CONV* primary) {
  constexpr std::uint32_t leastSize = 16292;
  const PoolBuffer* buffer = primary->Memory.ReceiveBuffer;
  // Without other uses the bytes may stay where they are, and the counters stay valid.
  if (isFree(buffer)) return 0;
  const auto length = primary->SSLRecvHeld - primary->SSLRecvUsed;
  const auto result = changeBuffer(primary, std::max(primary->MaxSize, leastSize),
                                   buffer->Data + primary->SSLRecvUsed, length);
  if (result != 0) return result;
  // Only set once the copy has worked. With 900 bytes held and 600 used, 300 are carried over, and
  // the counters become 300 and 0.
  primary->SSLRecvHeld = length;
  primary->SSLRecvUsed = 0;
  return 0;
}

// ---- Reading ----

std::int32_t receiveOnce(Work* work, CONV* primary, ReceivedSegment* segment) {
  std::uint32_t transferState = 0;
  return cccReceive(work, primary, &segment->length, &segment->data, &transferState);
}

std::int32_t receive(Work* work, CONV* primary, ReceivedSegment* segment) {
  const auto result = receiveOnce(work, primary, segment);
  const bool resetsKey = (sharedWord(primary->SSLCF).load() & convInHandshake) != 0;
  // While a new key is being agreed on, no heartbeat is sent and the timeout goes back to the
  // caller.
  if (result != receiveTimedOut || resetsKey) return result;

  if (const auto sent = ccxSendHeartbeat(work, primary, Heartbeat::request); sent != 0) return sent;
  if (const auto stuck = cciTcpAwaitHeartbeatsWay(primary); stuck != 0) return stuck;
  // The last try: another timeout is returned as the result.
  const auto answered = receiveOnce(work, primary, segment);
  if (answered != 0) return answered;
  // Whatever the partner has sent counts as its answer, not just a heartbeat.
  clearOption(primary, convHeartbeatSent);
  sharedWord(primary->SSLCF).fetch_or(convHeartbeatSeen | convHeartbeatAnswered);
  return 0;
}

// Reads on until one segment is whole, which may take several rounds. What the read itself puts
// into the segment does not matter, as takeNext fills it anew from the buffer.
std::int32_t readPlain(Work* work, CONV* primary, ReceivedSegment* segment) {
  while (!takeNext(primary, segment)) {
    if (const auto result = makeRoom(primary); result != 0) return result;
    auto result = receive(work, primary, segment);
    // Offset 0 is right because makeRoom has moved the rest to the front. No segment is counted
    // twice, since the whole ones have been taken before another read begins.
    if (result == 0) result = ccxCheckLengths(work, primary, 0);
    // Without a use for each of them, no segments may be taken.
    primary->RecvOffset = result == 0 ? 0 : primary->RecvBytesHeld;
    // The offset now stands behind all the data, so dropUnreadSegments will not give back uses
    // that were never added.
    if (result != 0) return result;
  }
  return 0;
}

std::int32_t readSecure(Work* work, CONV* primary, ReceivedSegment* segment) {
  // Has to come first, as the read may write over a segment that is still in use.
  if (const auto result = makeSecureRoom(primary); result != 0) return result;
  if (const auto result = receive(work, primary, segment); result != 0) return result;
  if (frameSegment(segment->data, segment->length, primary->MaxSize).state != Framing::complete)
    return reportBadSegment(work, primary, 0, "Bad Length at offset 0", segment->data, segment->length);
  segment->buffer = primary->Memory.ReceiveBuffer;
  // Added after the check, so a bad segment leaves no use behind.
  segment->buffer->UseCount.fetch_add(1, std::memory_order_relaxed);
  return 0;
}

bool isOwnClose(const CONV* primary, std::int32_t result) {
  return result == connectionClosed && sharedWord(primary->SocketClosed).load() != 0;
}

}  // namespace

// Leaves the segment as it was unless a whole one is there. Adds no use and moves nothing, so the
// same segment is found again until moveBehind is called.
bool lookAtNextSegment(const CONV* primary, ReceivedSegment* segment) {
  char* unread = primary->RecvBuffer + primary->RecvOffset;
  const auto frame = frameSegment(unread, primary->RecvBytesHeld - primary->RecvOffset, primary->MaxSize);
  if (frame.state != Framing::complete) return false;
  *segment = {unread, frame.length, primary->Memory.ReceiveBuffer};
  return true;
}

// Needs the length the segment had in the buffer, so it has to be called before takeAddress
// shortens it.
void moveBehind(CONV* primary, const ReceivedSegment& segment) {
  primary->RecvOffset += segment.length;
}

std::int32_t ccxReadSegment(Work* work, CONV* primary, ReceivedSegment* segment) {
  FunctionTrace trace(componentCommunications, sharingReadSegment);
  const auto result = primary->SecureHandle == nullptr ? readPlain(work, primary, segment)
                                                       : readSecure(work, primary, segment);
  if (result != 0 && !isOwnClose(primary, result)) rriCommsError(work, &primary->Memory, result);
  return trace.result(result);
}

// An incomplete rest ends the loop. It has no use of its own to give back.
void dropUnreadSegments(CONV* primary) {
  ReceivedSegment segment;
  while (takeNext(primary, &segment)) dropSegment(segment);
}

// Counts first and adds all the uses in one step, so bad data further on leaves the count as it
// was. With 1000 bytes held from offset 0 and two segments of 400, the last 200 bytes are
// incomplete, and a use count of 1 becomes 3.
std::int32_t ccxCheckLengths(Work* work, CONV* conversation, std::uint32_t offset) {
  std::uint32_t segments = 0;
  for (;;) {
    const auto frame = frameSegment(conversation->RecvBuffer + offset, conversation->RecvBytesHeld - offset,
                                    conversation->MaxSize);
    if (frame.state == Framing::bad)
      return reportBadSegment(work, conversation, 0, "Bad Length at offset " + std::to_string(offset),
                              conversation->RecvBuffer, conversation->RecvBytesHeld);
    if (frame.state == Framing::incomplete) break;
    ++segments;
    offset += frame.length;
  }
  PoolBuffer* buffer = conversation->Memory.ReceiveBuffer;
  const auto uses = buffer->UseCount.fetch_add(segments, std::memory_order_relaxed);
  if (traceIsOn()) xtr_parms("pHdr<%p> Increased UseCount(%u)", static_cast<void*>(buffer), uses + segments);
  return 0;
}

// The failure goes to the conversation's own memory. ccxReadSegment brings it into the work area
// later.
std::int32_t reportBadSegment(Work* work, CONV* conversation, int probe, std::string_view title,
                              const char* data, std::uint32_t length) {
  const TcpPartnerText partner(work, conversation);
  const MessageInserts inserts{.text = {partner, tcpName, channelOrUnknown(conversation)}};
  xcsFFSTFn({"received_segments", __LINE__}, componentCommunications, sharingReadSegment, probe,
            badDataReceived, inserts, {{title, data, tracedLength(segmentReceived, data, length)}});
  return cciReportError2(&conversation->Memory, badDataReceived, inserts);
}

}  // namespace kx
