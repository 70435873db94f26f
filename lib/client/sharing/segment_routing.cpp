/*
 * Takes segments off the shared socket one at a time and brings each to the conversation it is
 * meant for. ccxProcessSegment reads one and removes the address from its header, and
 * ccxRouteSegment looks up the member under the member list mutex. The request id then decides: 0
 * goes to the member's delivery slot, an awaited id to its waiter, and others to the callback.
 * Segments without an address belong to conversation 1 or to the socket itself. The buffer use
 * travels with the segment, and whoever ends its way gives it back.
 */
#include "lib/client/sharing/segment_routing.h"

#include <cstring>
#include <optional>

#include "lib/client/conversation/segment_trace.h"
#include "lib/client/exits/channel_exits.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/session_record.h"
#include "lib/client/sharing/delivery_slot.h"
#include "lib/client/sharing/heartbeats.h"
#include "lib/client/sharing/members.h"
#include "lib/client/sharing/opened_segment.h"
#include "lib/client/sharing/reply_waiters.h"
#include "lib/client/sharing/shared_connections.h"
#include "lib/client/sharing/sharing_functions.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/common/failure_records.h"

namespace kx {
namespace {

constexpr std::uint32_t ordinaryRequest = 0;

struct Address {
  std::uint32_t conversation;
  std::uint32_t request;

  bool operator==(const Address&) const = default;
};

// Request 3 is awaited, but 4 is not, and neither is 1, which is odd but below the first id.
bool isAwaited(std::uint32_t requestId) {
  return requestId >= firstRequestId && requestId % 2 == 1;
}

// ---- Traces ----

void ccxTraceConversation(const CONV* conversation, Address address) {
  if (!traceIsOn()) return;
  const RSES* session = conversation == nullptr ? nullptr : conversation->pSess;
  if (session == nullptr)
    return xtr_parms("CNV:%u RQ:%u%s", address.conversation, address.request,
                     conversation == nullptr ? " NULL Conversation" : "");
  // Stays set while this segment is handled. ccxProcessSegment clears it before the next read.
  if (session->TraceId != 0) xcsSetTraceIdent(session->TraceId, 1);
  xtr_parms("CNV:%u RQ:%u TI:%8.8X PID:%u THD:%u PRD:%12.12s", address.conversation, address.request,
            session->PartnerTraceId, session->PartnerProcessId, session->PartnerThreadId,
            session->PartnerProductId);
}

// Called before the address is removed, so the count and the trace show the segment as it came.
void noteReceived(const Work* work, const CONV* primary, const ReceivedSegment& segment) {
  countSegment(primary->pSess->StatusEntry->Received, segment.length);
  if (segmentLinesAreOn(work))
    rmsTraceSegment(componentCommunications, sharingProcessSegment, work, false, segment.data,
                    segment.length);
}

void reportUnknownConversation(const CONV* primary, std::uint32_t id, const ReceivedSegment& segment) {
  xtr_parms("ConversationId not found : %u", id);
  // Lists the ids that are there, for comparison. The walk needs the member list mutex, which
  // ccxRouteSegment holds here.
  for (const CONV* member = primary->NextMember; member != nullptr; member = member->NextMember)
    xtr_parms("Conv=%p ConvId=%u", static_cast<const void*>(member), member->ConversationId);
  xcsFFSTFn({"segment_routing", __LINE__}, componentCommunications, sharingFindConversation, 8,
            stateNotAllowed, {.number = {static_cast<std::int32_t>(id)}},
            {{"Primary Conversation", primary->MemberPattern, sizeof *primary->MemberPattern},
             {"Transmission Segment Header", segment.data,
              tracedLength(segmentReceived, segment.data, segment.length)}});
}

// ---- Segments of a conversation ----

// The member's connection has no use for the socket any more, once an exit has closed its channel. The socket
// ends behind this, so others may only go while the partner is told.
void endAfterExit(Work* work, CONV* primary, std::uint32_t id) {
  // A partner below this level is not told here, and the result alone goes back to the receive
  // loop.
  if (sharedWord(primary->pSess->ProtocolLevel).load() < levelOfAcknowledgedEnds) return;
  std::optional<MemberUse> use;
  CONV* member = nullptr;
  {
    const MutexHold hold(primary->MemberListMutex);
    // Looked up again because the routing has let go of the member, which may have been removed
    // since.
    member = ccxFindConversation(primary, id);
    if (member == nullptr) return;
    // Taken with the mutex still held, so the member cannot go between the search and the use. It
    // then lasts through the wait, which runs without the mutex.
    use.emplace(member);
  }
  setOption(primary, convNoMoreConvs);
  rrxReportError(&work->Error);
  // The session was the primary's until now, but the end is sent for this member.
  work->pSess = member->pSess;
  ccxEndConversationWait(work, member);
  ccxRemoveConversation(work, member);
}

// With the member-list mutex held, so that the member stays. The callback has taken what it needs when it
// returns.
std::int32_t ccxDeliverToCallback(Work* work, CONV* member, std::uint32_t requestId,
                                  const ReceivedSegment& segment) {
  const auto result = member->DataArrived(work, member, requestId, segment.length, segment.data);
  // Only after the callback, which reads the data in the buffer. This use also keeps the buffer
  // for the followers that the callback takes.
  dropSegment(segment);
  return result;
}

bool isWanted(const CONV* primary, const CONV* member, Address address, const ReceivedSegment& segment) {
  if (member == nullptr) {
    reportUnknownConversation(primary, address.conversation, segment);
    return false;
  }
  // The partner may have sent this before it heard of the end, so it is ignored without a failure
  // record.
  if (!hasOption(member, convEndSent)) return true;
  xtr_parms("Ignored TSHM on ConversationId(%u)", address.conversation);
  return false;
}

// As when the verb that waits for the reply had found that out: the others on the socket go on.
std::int32_t giveUpMember(Work* work, CONV* member, const ReceivedSegment& reply) {
  dropSegment(reply);
  // Copied to the member before the work area's error is cleared.
  cciReportError2(&member->Memory, work->Error.Code, errorInserts(work->Error));  // for that verb to log
  // Otherwise the receive thread would report this member's failure as its own when it ends.
  work->Error = {};
  ccxRemoveConversation(work, member);
  return 0;
}

std::int32_t ccxRouteSegment(Work* work, CONV* primary, Address address, ReceivedSegment segment) {
  std::optional<MemberUse> use;
  CONV* member = nullptr;
  {
    const MutexHold hold(primary->MemberListMutex);
    member = ccxFindConversation(primary, address.conversation);
    ccxTraceConversation(member, address);
    if (!isWanted(primary, member, address, segment)) {
      dropSegment(segment);
      return 0;
    }
    // The one way that keeps the member list mutex during delivery. The others take a use of the
    // member and let the mutex go.
    if (address.request != ordinaryRequest && !isAwaited(address.request))
      return ccxDeliverToCallback(work, member, address.request, segment);
    use.emplace(member);
  }
  // May put another segment in place of this one, so the delivery below has to use the changed
  // value. A failure costs only this member, not the socket.
  if (openReplyInOrder(work, member, &segment) != 0) return giveUpMember(work, member, segment);
  return address.request == ordinaryRequest ? ccxDeliverToSlot(work, member, segment)
                                            : ccxWakeWaiter(member, address.request, segment);
}

// The tag may come in ASCII or EBCDIC, so both spellings are compared.
bool beginsWith(const ReceivedSegment& segment, const char* ascii, const char* ebcdic) {
  return std::memcmp(segment.data, ascii, 4) == 0 || std::memcmp(segment.data, ebcdic, 4) == 0;
}

bool hasAddress(const ReceivedSegment& segment) {
  return beginsWith(segment, "TSHM", "\xE3\xE2\xC8\xD4");
}

Address addressOf(const ReceivedSegment& segment) {
  SegmentReader reader(segment.data, segment.length);
  reader.seek(tshByteOrder);
  // The braces fix the order of the two reads: first the conversation, then the request. Both are
  // big-endian whatever byte order the rest of the segment has.
  return {reader.u32BigEndian(), reader.u32BigEndian()};
}

// Takes the address out of the header, which leaves a plain one 8 bytes further on.
Address takeAddress(ReceivedSegment* segment) {
  constexpr std::uint32_t addressLength = tshmLength - tshLength;
  // Read first, because the new tag and length are written over bytes 8 to 15 of the old header. A
  // segment of 128 bytes becomes one of 120 that begins 8 bytes later, and its tag is ASCII even
  // if the old one was not.
  const Address address = addressOf(*segment);
  segment->data += addressLength;
  segment->length -= addressLength;
  SegmentWriter header(segment->data, segment->length);
  header.raw("TSH ", 4);
  header.u32BigEndian(segment->length);
  return address;
}

// ---- Segments of the socket ----

std::int32_t act(Work* work, CONV* primary, const ReceivedSegment& segment) {
  const auto header = readSegmentHeader(segment.data, segment.length);
  if (header.Type == segmentSocketAction) return actOnSocketAction(work, primary, segment);
  // Other types are passed over without a failure.
  if (header.Type != segmentHeartbeat) return 0;
  const auto result = ccxReceiveHeartbeat(work, primary, header.Flags1);
  if (result == 0) sharedWord(primary->SSLCF).fetch_or(convHeartbeatSeen | convHeartbeatAnswered);
  return result;
}

}  // namespace

// Lets a callback take further segments of the same conversation and request at once. It looks
// only at what has already been read and never waits for the socket. It moves the read position
// without a lock, so it belongs on the receive thread, inside the callback.
bool ccxTakeFollower(Work* work, CONV* member, std::uint32_t requestId, std::uint32_t* length,
                     char** segment) {
  CONV* primary = member->pPrimaryConv;
  ReceivedSegment next;
  // Nothing is changed before all of this fits, so another conversation's segment stays in place
  // for the next ccxProcessSegment.
  if (!lookAtNextSegment(primary, &next) || !hasAddress(next) ||
      addressOf(next) != Address{member->ConversationId, requestId})
    return false;
  // Moves by the full length, so it has to come before takeAddress cuts off 8 bytes.
  moveBehind(primary, next);
  noteReceived(work, primary, next);
  takeAddress(&next);
  dropSegment(next);  // the callback's first one still keeps the buffer
  *length = next.length;
  *segment = next.data;
  return true;
}

// Handles exactly one segment that was read, apart from followers that a callback takes. A failure
// it returns ends the receive loop for all members.
std::int32_t ccxProcessSegment(Work* work, CONV* primary) {
  FunctionTrace trace(componentCommunications, sharingProcessSegment);
  // Set anew each time, since endAfterExit may have left a member's session here.
  work->pSess = primary->pSess;
  xcsClearTraceIdent();
  ReceivedSegment segment;
  if (const auto result = ccxReadSegment(work, primary, &segment); result != 0) return trace.result(result);
  noteReceived(work, primary, segment);
  // Whatever arrives ends the silence, also a segment for a conversation that is not found.
  if (hasOption(primary, convSilent)) clearOption(primary, convSilent);
  if (hasAddress(segment)) {
    const auto address = takeAddress(&segment);
    const auto result = ccxRouteSegment(work, primary, address, segment);
    // The address is still known here, though the header no longer has it and the segment itself
    // has been given away.
    if (result == closedByExit) endAfterExit(work, primary, address.conversation);
    return trace.result(result);
  }
  if (beginsWith(segment, "TSH ", "\xE3\xE2\xC8\x40")) {
    constexpr Address firstConversation{1, ordinaryRequest};
    return trace.result(ccxRouteSegment(work, primary, firstConversation, segment));
  }
  ccxTraceConversation(primary, {0, ordinaryRequest});
  const auto result = act(work, primary, segment);
  // act only reads the segment, so its use ends here, whether it succeeded or not.
  dropSegment(segment);
  return trace.result(result);
}

}  // namespace kx
