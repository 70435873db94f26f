// One segment is one NetBIOS message.
#include "lib/comms/arriving_segment.h"
#include "lib/comms/netbios/netbios_commands.h"
#include "lib/comms/netbios/netbios_transport.h"
#include "lib/comms/transfer_records.h"
#include "platform/channel/channel_environment.h"

namespace kx {
namespace {

// Probes of the failure record.
enum BadMessage : int { badStart = 0, badEyeCatcher = 1, lengthsDiffer = 2 };

std::int32_t reportFailedReceive(CONV* conversation, std::uint8_t code) {
  return reportCall(conversation, expectedFailure(code, false, receiveFailed),
                    {netbiosName, " (Receive)", code, conversation->PeerName});
}

std::int32_t reportBad(const ArrivingSegment& segment, BadMessage probe) {
  return segment.reportBad(netbiosName, netbiosReceive, probe, segmentStartLength);
}

// Up to the end of the message, which has to fit.
std::int32_t receiveRest(CONV* conversation, std::uint32_t length, ArrivingSegment* segment) {
  // The length counts from the start of the segment, so the bytes that are held already are taken
  // off. The count goes in as the room and comes back as the bytes that arrived. A message that
  // goes on behind the room ends with netbiosIncomplete, which is a failure here.
  if (const auto result = segment->reserve(length); result != 0) return result;
  auto count = length - segment->held();
  if (const auto code = cciNetbiosReceiveNcb(conversation, segment->end(), &count); code != netbiosOk)
    return reportFailedReceive(conversation, code);
  segment->add(count);
  return 0;
}

// The start tells how large a buffer the rest needs.
std::int32_t receiveInTwoSteps(CONV* conversation, ArrivingSegment* segment) {
  if (const auto result = segment->reserve(segmentStartLength); result != 0) return result;
  auto count = segmentStartLength;
  const auto code = cciNetbiosReceiveNcb(conversation, segment->end(), &count);
  // At this point netbiosIncomplete is no failure: it says that the buffer is full and the message
  // has more, which the next receive gets.
  if (code != netbiosOk && code != netbiosIncomplete) return reportFailedReceive(conversation, code);
  segment->add(count);

  const auto frame = segment->frame();
  // The good case is a full start with more to come. A message that ends within the first
  // segmentStartLength bytes is refused, whatever its header says.
  if (code != netbiosIncomplete || count != segmentStartLength || frame.state == Framing::bad)
    return reportBad(*segment, badStart);
  if (const auto result = receiveRest(conversation, frame.length, segment); result != 0) return result;
  // The message can end before the length that its header states. With 500 stated and 480 arrived
  // the frame is still incomplete, and lengthsDiffer is reported.
  return segment->frame().state == Framing::complete ? 0 : reportBad(*segment, lengthsDiffer);
}

// Takes the message with a single receive. The length is not known beforehand, so room for MaxSize
// bytes is reserved each time.
std::int32_t receiveAtOnce(CONV* conversation, ArrivingSegment* segment) {
  if (const auto result = receiveRest(conversation, conversation->MaxSize, segment); result != 0)
    return result;
  const auto frame = segment->frame();
  // A frame is complete too when more bytes are held than it states, so the lengths are compared
  // as well. With 400 stated and 450 held the message is refused, since it may hold just one
  // segment.
  if (frame.state == Framing::complete && frame.length == segment->held()) return 0;
  // Tells the two probes apart: where the stated length matches the bytes held, the fault is put
  // down to the eye-catcher.
  const bool lengthIsRight = segment->statedLength() == segment->held();
  return reportBad(*segment, lengthIsRight ? badEyeCatcher : lengthsDiffer);
}

}  // namespace

std::int32_t cciNetbiosSend(Work* work, CONV* conversation, std::uint32_t length, const char* segment,
                            std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, netbiosSend);
  const auto code = cciNetbiosSendNcb(conversation, segment, length);
  if (code == netbiosOk) {
    // Recorded only after the send has succeeded; a failed one leaves no transfer record, just the
    // report below.
    recordTransfer(work, conversation, segmentSent, segment, length);
    return 0;
  }
  const auto result = reportCall(conversation, expectedFailure(code, true, sendFailed),
                                 {netbiosName, " (Send)", code, conversation->PeerName});
  return trace.result(flagFailure(result, transferState));
}

std::int32_t cciNetbiosReceive(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                               std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, netbiosReceive);
  *segment = nullptr;
  ArrivingSegment arriving(work, conversation);
  const auto result = cccIsEnvSet("KXNBBIGBUFF") ? receiveAtOnce(conversation, &arriving)
                                                 : receiveInTwoSteps(conversation, &arriving);
  // After a failure the caller has the null pointer from above, and the length is left as it was.
  if (result == 0) arriving.handOut(length, segment);
  return trace.result(flagFailure(result, transferState));
}

}  // namespace kx
