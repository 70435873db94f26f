// Segments over a half-duplex conversation. A receive passes the turn; a send first waits for it.
#include "lib/comms/arriving_segment.h"
#include "lib/comms/lu62/cpic_calls.h"
#include "lib/comms/lu62/lu62_transport.h"
#include "lib/comms/transfer_records.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

// *count: room in, bytes out. Data may come together with the partner's normal end.
std::int32_t receiveOnce(CONV* conversation, char* buffer, std::uint32_t* count) {
  const auto room = static_cast<std::int32_t>(*count);
  std::int32_t dataReceived = 0;
  std::int32_t length = 0;
  // This value stands if the call reports no status, so the turn is not taken to have come back by
  // mistake.
  std::int32_t status = CM_NO_STATUS_RECEIVED;
  std::int32_t requestToSend = 0;
  // A receive hands the turn to the partner, so it counts as lost before the call. Only
  // CM_SEND_RECEIVED below brings it back.
  conversation->SendState = 0;
  const auto outcome = callCpic(cpicEntries.cmrcv, conversation->CpicConversationId.data(), buffer, &room,
                                &dataReceived, &length, &status, &requestToSend);
  // This has to be tested before failed(): the partner has ended in order, and bytes that came
  // with the end still count. The flag tells cciLu62FreeConversation that there is nothing left to
  // deallocate.
  if (outcome.code == CM_DEALLOCATED_NORMAL) {
    conversation->PartnerDeallocated = 1;
  } else if (outcome.failed()) {
    auto failure = cciLu62MapRc(outcome.code, false);
    // Codes that the general mapping cannot place become a failed receive, and a refusal on
    // security grounds is reported as a plain failure of the communications.
    if (failure == internalError) failure = receiveFailed;
    if (failure == securityRefused) failure = communicationsFailed;
    return reportCpicCall(conversation, failure, outcome, conversation->PeerName);
  }
  if (status == CM_SEND_RECEIVED) conversation->SendState = 1;
  *count = static_cast<std::uint32_t>(length);
  return 0;
}

std::int32_t awaitTurn(CONV* conversation) {
  // With room for 0 bytes the receive can bring a status but no data; the character only gives the
  // call a valid address.
  char none = 0;
  std::uint32_t count = 0;
  return conversation->SendState != 0 ? 0 : receiveOnce(conversation, &none, &count);
}

std::int32_t sendSegment(Work* work, CONV* conversation, std::uint32_t length, const char* segment) {
  if (const auto result = awaitTurn(conversation); result != 0) return result;
  const auto count = static_cast<std::int32_t>(length);
  std::int32_t requestToSend = 0;
  const auto outcome =
      callCpic(cpicEntries.cmsend, conversation->CpicConversationId.data(), segment, &count, &requestToSend);
  if (outcome.failed()) {
    const auto failure = cciLu62MapRc(outcome.code, true);
    return reportCpicCall(conversation, failure == internalError ? sendFailed : failure, outcome,
                          conversation->PeerName);
  }
  // Only a segment that CPI-C has accepted is recorded.
  recordTransfer(work, conversation, segmentSent, segment, length);
  return 0;
}

std::int32_t receiveSegment(CONV* conversation, ArrivingSegment* segment) {
  if (const auto result = segment->reserve(conversation->MaxSize); result != 0) return result;
  SegmentFrame frame{Framing::incomplete, 0};
  while (frame.state == Framing::incomplete) {
    // Until the frame tells its length, the receive asks for up to MaxSize; after that, only for
    // what is missing. If 100 bytes have come and the frame gives 250, the next receive asks for
    // 150.
    auto count = (frame.length != 0 ? frame.length : conversation->MaxSize) - segment->held();
    const auto room = count;
    if (const auto result = receiveOnce(conversation, segment->end(), &count); result != 0) return result;
    // A count beyond the room cannot be added to what the buffer holds. The frame is still
    // incomplete at this point, so the code after the loop reports the segment as bad.
    if (count > room) break;
    segment->add(count);
    frame = segment->frame();
  }
  return frame.state == Framing::complete ? 0 : segment->reportBad(cpicName, lu62Receive, 0);
}

}  // namespace

std::int32_t cciLu62Send(Work* work, CONV* conversation, std::uint32_t length, const char* segment,
                         std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, lu62Send);
  work->Flags |= workInTransportCall;
  return trace.result(flagFailure(sendSegment(work, conversation, length, segment), transferState));
}

std::int32_t cciLu62Receive(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                            std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, lu62Receive);
  work->Flags |= workInTransportCall;
  *segment = nullptr;
  ArrivingSegment arriving(work, conversation);
  const auto result = receiveSegment(conversation, &arriving);
  // The caller gets the buffer only with a complete segment; on failure *segment stays null.
  if (result == 0) arriving.handOut(length, segment);
  return trace.result(flagFailure(result, transferState));
}

}  // namespace kx
