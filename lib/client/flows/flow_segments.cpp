/*
 * Sends and receives single segments for a verb's exchange. On the way out the send exits run over
 * the buffer, the conversation sends it and the session's counter is raised. On the way in the
 * segment is counted, passed through the receive exits, decompressed if need be, and then checked
 * for length and byte order. The answers to a heartbeat and to a key reset use the same send path
 * with a segment that is nothing but a header. What was received stays owned by the
 * IncomingSegment until giveBackSegment.
 */
#include "lib/client/flows/flow_segments.h"

#include "lib/client/conversation/conversation.h"
#include "lib/client/conversation/secure_dispatch.h"
#include "lib/client/exits/channel_exits.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/session_record.h"
#include "lib/client/segments/session_segments.h"
#include "lib/client/sharing/opened_segment.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr int probeHeader = 4;

// A segment that is only a header.
ResultCode sendShortSegment(const VerbCall& call, SegmentType type, std::uint8_t flags) {
  // The exits get the whole buffer size as their limit, so ExitSpace leaves them room to grow a
  // segment whose own length is just tshLength.
  SegmentBuffer segment(call, tshLength + call.session->ExitSpace);
  if (segment.data == nullptr) return rrxError2(&call.work->Error, channelNoStorage);
  SegmentWriter header(segment.data, tshLength);
  writeSegmentHeader(header, type, flags, call.session->LocalCcsid);
  return sendSegment(call, segment, tshLength);
}

}  // namespace

SegmentBuffer::SegmentBuffer(const VerbCall& call, std::uint32_t room)
    : size(room), memory_(&call.session->Conversation->Memory) {
  // Callers test data for null to notice that storage ran out.
  if (ccxAllocMem(memory_, MemoryKind::segment, size, &data) != rcOk) data = nullptr;
}

SegmentBuffer::~SegmentBuffer() {
  ccxFreeMem(memory_, data);
}

ResultCode runSendExits(const VerbCall& call, SegmentBuffer& segment, std::uint32_t* length) {
  const RSES& session = *call.session;
  // Exits may change the length and put another buffer into segment.data, so go on with both as
  // they are after this call.
  return session.Exits != nullptr ? rexCallSendExit(call.work, segment.size, length, &segment.data) : rcOk;
}

ResultCode sendSegment(const VerbCall& call, SegmentBuffer& segment, std::uint32_t length) {
  RSES& session = *call.session;
  if (const auto code = runSendExits(call, segment, &length); code != rcOk) return code;
  const auto code = cccSend(call.work, session.Conversation, length, segment.data, 0, &session.TransferState);
  if (code != rcOk) return recordCommsError(call.work, code);
  // Reached after a successful send, and counts the length that the exits left.
  countSegment(session.StatusEntry->Sent, length);
  return rcOk;
}

ResultCode receiveSegment(const VerbCall& call, IncomingSegment* segment) {
  RSES& session = *call.session;
  // From here the buffer belongs to the segment, so the caller has to give it back even when
  // openSegment fails.
  const auto code = cccReceive(call.work, session.Conversation, &segment->length, &segment->received,
                               &session.TransferState);
  if (code != rcOk) return recordCommsError(call.work, code);
  xtrEstablishTraceStatus();
  return openSegment(call, segment);
}

ResultCode openSegment(const VerbCall& call, IncomingSegment* segment) {
  RSES& session = *call.session;
  // Counted at the length that came over the line, before exits and decompression change it.
  countSegment(session.StatusEntry->Received, segment->length);
  segment->data = segment->received;
  // The mark means that exits and decompression have been over this segment already. A second run
  // would spoil the data, so both are skipped, while the count and the header checks still apply.
  const bool isOpen = takeOpenedMark(session, segment->received);
  if (session.Exits != nullptr && !isOpen) {
    const auto code = rexCallReceiveExit(call.work, &segment->received, &segment->length, &segment->data);
    if (code != rcOk) return code;
  }
  // Read after the exits, which may have moved the data, and before decompression, because Flags2
  // tells whether that is needed.
  segment->header = readSegmentHeader(segment->data, segment->length);
  if ((segment->header.Flags2 & flowCompressed) != 0 && !isOpen) {
    const auto code = decompressSegment(call.work, &segment->data, &segment->length);
    if (code != rcOk) return code;
  }
  // Checked this late because exits and decompression can both change the length.
  if (segment->length < tshLength) return reportProtocolError(call, *segment, probeHeader);
  // Another byte order is reported, not converted here.
  if (segment->header.ByteOrder != byteOrderLittleEndian)
    return rscReportBadCCSID(call.work, segment->data, segment->length, session.LocalCcsid);
  return rcOk;
}

void giveBackSegment(const VerbCall& call, IncomingSegment* segment) {
  // An exit's own buffer stays valid as long as the exits are locked.
  if ((call.work->Flags & workReceiveExitHeld) != 0) rexUnlockExits(call.work);
  // Frees what was received, not data, which may point into a buffer of an exit or of the
  // decompression.
  ccxFreeMem(&call.session->Conversation->Memory, segment->received);
  *segment = {};
}

ResultCode answerHeartbeat(const VerbCall& call) {
  CONV* conversation = call.session->Conversation;
  // The flag is kept on the primary conversation where there is one, otherwise on the conversation
  // itself.
  const CONV* socket = conversation->pPrimaryConv != nullptr ? conversation->pPrimaryConv : conversation;
  // An atomic OR keeps the bits that other threads set in the same word.
  sharedWord(socket->SSLCF).fetch_or(convHeartbeatSeen);
  call.session->ReceivedLast = 1;
  return sendShortSegment(call, segmentHeartbeat, 0);
}

ResultCode resetSecretKey(const VerbCall& call) {
  call.session->ReceivedLast = 1;
  const auto reset = cccSslResetSecretKey(call.work, call.session->Conversation);
  recordCommsError(call.work, reset);
  // The partner gets an answer even when the reset failed, then with the error and close flags.
  // The code of the failed reset takes precedence over that of the send.
  const auto sent =
      sendShortSegment(call, segmentStatus, reset == rcOk ? flowKeyResetDone : flowError | flowClose);
  return reset != rcOk ? reset : sent;
}

ResultCode reportProtocolError(const VerbCall& call, const IncomingSegment& segment, int probe) {
  // The data is traced before the report is made; probe marks the check that failed.
  xtr_FNC_data(componentClient, engineFunction, "Data Received", segment.data,
               tracedLength(segmentReceived, segment.data, segment.length));
  return reportUnexpectedSegment(call.work, segment.data, segment.length, engineFunction, probe);
}

}  // namespace kx
