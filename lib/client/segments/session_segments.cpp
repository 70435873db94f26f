#include "lib/client/segments/session_segments.h"

#include "lib/client/conversation/conversation.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "lib/client/records/transport_config.h"
#include "lib/client/segments/remote_status.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/common/failure_records.h"

namespace kx {
namespace {

std::int32_t reportRefusal(Work* work, const char* segment, std::uint32_t length) {
  std::int32_t status = noStatusData;
  if (const auto result = rfpReportRemoteStatus(work, segment, length, &status); result != 0) return result;
  const RSES* session = work->pSess;
  return rrxError2(&work->Error, startNotAccepted,
                   {.number = {readSegmentHeader(segment, length).Type, status},
                    .text = {channelNameOf(session), session->Conversation->PeerName}});
}

// That a conversation is broken tells a reader nothing. A lost socket is logged by the thread that finds it
// so; a conversation that ends alone, and for no cause of its own, was ended by the partner.
void explainBreak(Work* work, const CONV* conversation) {
  const CONV* primary = conversation->pPrimaryConv;
  if (pendingError(&conversation->Memory).Code != 0) {
    rriCommsError(work, &conversation->Memory, 0);
  } else if (primary != nullptr && !hasOption(primary, convBroken) && !hasOption(conversation, convEndSent)) {
    rrxError2(&work->Error, connectionClosed, {.text = {primary->PeerName, {}, channelNameOf(work->pSess)}});
  } else {
    rrxError2(&work->Error, conversationBroken);
    work->Error.Flags |= errorReported;
  }
}

}  // namespace

std::int32_t checkCoding(Work* work, const char* segment, std::uint32_t length) {
  const auto header = readSegmentHeader(segment, length);
  const auto expected = work->pSess->LocalCcsid;
  const bool asExpected = header.ByteOrder == byteOrderLittleEndian && header.Ccsid == expected;
  if (asExpected && (work->Configuration.Flags & configInputValidation) == 0) return 0;
  return rscReportBadCCSID(work, segment, length, expected);
}

std::int32_t newSessionSegment(Work* work, std::uint32_t size, char** segment) {
  return recordCommsError(
      work, ccxAllocMem(&work->pSess->Conversation->Memory, MemoryKind::segment, size, segment));
}

void freeSessionSegment(const Work* work, const char* segment) {
  ccxFreeMem(&work->pSess->Conversation->Memory, segment);
}

std::int32_t sendSessionSegment(Work* work, char* segment, std::uint32_t length) {
  RSES* session = work->pSess;
  if (const auto result = cccSend(work, session->Conversation, length, segment, 0, &session->TransferState);
      result != 0)
    return recordCommsError(work, result);
  session->ReceivedLast = 0;
  countSegment(session->StatusEntry->Sent, length);
  return 0;
}

std::int32_t receiveSessionSegment(Work* work, char** segment, std::uint32_t* length) {
  RSES* session = work->pSess;
  if (const auto result = cccReceive(work, session->Conversation, length, segment, &session->TransferState);
      result != 0)
    return recordCommsError(work, result);
  session->ReceivedLast = 1;
  countSegment(session->StatusEntry->Received, *length);
  const auto result = checkCoding(work, *segment, *length);
  if (result == 0) return 0;
  freeSessionSegment(work, *segment);
  *segment = nullptr;
  return result;
}

std::int32_t checkRefusal(Work* work, const char* segment, std::uint32_t length) {
  const auto header = readSegmentHeader(segment, length);
  const bool closes = (header.Flags1 & flowClose) != 0;
  if (closes) work->pSess->Kind = sessionKindNone;
  const bool reportsError = header.Type == segmentStatus && (header.Flags1 & flowError) != 0;
  return closes || reportsError ? reportRefusal(work, segment, length) : 0;
}

std::int32_t checkConversion(Work* work, const char* segment, std::uint32_t length) {
  const RSES* session = work->pSess;
  return session->ConversionRequired == 0 ? 0
                                          : rscReportBadCCSID(work, segment, length, session->PartnerCcsid);
}

std::int32_t reportUnexpectedSegment(Work* work, const char* segment, std::uint32_t length, int function,
                                     int probe) {
  const RSES* session = work->pSess;
  const bool marked = (session->Conversation->Tcp.Flags & tcpLookupOnError) != 0;
  const MessageInserts inserts{.number = {wrongSegmentType, readSegmentHeader(segment, length).Type},
                               .text = {channelNameOf(session)}};
  const auto code = rrxError2(&work->Error, marked ? flowTypeNotAllowed : stateNotAllowed, inserts);
  xcsFFSTFn({"session_segments", __LINE__}, componentClient, function, probe, code, inserts,
            {{"Data Received", segment, tracedLength(segmentReceived, segment, length)}});
  return code;
}

std::int32_t recordCommsError(Work* work, std::int32_t result) {
  const CONV* conversation = work->pSess->Conversation;
  if (result == conversationBroken && conversation != nullptr)
    explainBreak(work, conversation);
  else if (result != 0)
    rriCommsError(work, conversation == nullptr ? nullptr : &conversation->Memory, result);
  return result;
}

}  // namespace kx
