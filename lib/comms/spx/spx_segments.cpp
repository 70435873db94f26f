// Segments in a stream of bytes.
#include <sys/ioctl.h>

#include <algorithm>

#include "lib/comms/arriving_segment.h"
#include "lib/comms/spx/spx_sockets.h"
#include "lib/comms/spx/spx_transport.h"
#include "lib/comms/transfer_records.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// Upper limit for one recv or send; longer data takes several calls.
constexpr std::uint32_t mostBytesOfACall = 533;
constexpr unsigned pauseAfterBadStart = 2;  // seconds

// With 1200 bytes to go, the calls ask for 533, 533 and 134 bytes.
int nextPiece(std::uint32_t remaining) {
  return static_cast<int>(std::min(remaining, mostBytesOfACall));
}

// Reads just so many bytes. 0, connectionClosed, or a socket error.
std::int32_t cciSpxReceiveBytes(int socket, char* buffer, std::uint32_t count, std::uint32_t* received) {
  // The count received is kept up to date in each round, so after a failure the caller still knows
  // how much of the buffer is filled.
  for (*received = 0; *received < count;) {
    const int piece = nextPiece(count - *received);
    const int got = repeatInterrupted([&] { return winsock.recv(socket, buffer + *received, piece, 0); });
    if (got == 0) return connectionClosed;
    // The error is asked for only after a failed call, as it means nothing otherwise. For
    // socketMessageTooLong the whole piece counts as received, and the loop goes on.
    const auto error = got < 0 ? winsock.WSAGetLastError() : 0;
    // A packet that is longer than the room has filled it.
    if (got < 0 && error != socketMessageTooLong)
      return error == socketConnectionReset ? connectionClosed : error;
    *received += static_cast<std::uint32_t>(got < 0 ? piece : got);
  }
  return 0;
}

// The length is the total that the segment should have afterwards, not the number of further
// bytes. With that many held already, nothing is read.
std::int32_t receiveUpTo(CONV* conversation, std::uint32_t length, ArrivingSegment* segment) {
  if (const auto result = segment->reserve(length); result != 0) return result;
  std::uint32_t received = 0;
  const auto failure =
      cciSpxReceiveBytes(conversation->Socket, segment->end(), length - segment->held(), &received);
  // Added before the failure is looked at, so the segment also holds what came before the
  // connection broke.
  segment->add(received);
  if (failure == 0) return 0;
  // A closed connection has its own message, which names the channel; other errors are reported
  // with their number.
  if (failure != connectionClosed)
    return reportCall(conversation, receiveFailed, {spxName, " (recv)", failure, conversation->PeerName});
  return cciReportError2(
      &conversation->Memory, connectionClosed,
      {.text = {fieldText(conversation->PeerName), spxName, channelOrUnknown(conversation)}});
}

// Where much follows, the failure record shows that too.
std::int32_t reportBadStart(CONV* conversation, ArrivingSegment* segment) {
  // The pause gives further bytes time to arrive before they are counted.
  sleepSeconds(pauseAfterBadStart);
  std::uint32_t waiting = 0;
  // Reads what is waiting, but not beyond MaxSize in all. The result is not needed, because the
  // bad start is reported either way.
  if (winsock.ioctlsocket(conversation->Socket, FIONREAD, &waiting) == 0 && waiting > smallSegmentRoom)
    receiveUpTo(conversation, segment->held() + std::min(waiting, conversation->MaxSize - segment->held()),
                segment);
  return segment->reportBad(spxName, spxReceive, 0);
}

// Reads the start, takes the length from its header, then reads on to just that length. Bytes of
// the next segment stay in the socket.
std::int32_t receiveSegment(CONV* conversation, ArrivingSegment* segment) {
  if (const auto result = receiveUpTo(conversation, segmentStartLength, segment); result != 0) return result;
  const auto frame = segment->frame();
  if (frame.state == Framing::bad) return reportBadStart(conversation, segment);
  if (const auto result = receiveUpTo(conversation, frame.length, segment); result != 0) return result;
  // Checked again, because frameSegment looks at the type only once the whole segment is held.
  return segment->frame().state == Framing::complete ? 0 : segment->reportBad(spxName, spxReceive, 0);
}

}  // namespace

std::int32_t cciSpxSend(Work* work, CONV* conversation, std::uint32_t length, const char* segment,
                        std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, spxSend);
  std::int32_t result = 0;
  std::uint32_t sent = 0;
  // A send may take fewer bytes than offered, so the loop goes on from what was really sent. A
  // count of 0 ends it as a failure too, or it could run forever.
  while (sent < length && result == 0) {
    const int count = repeatInterrupted(
        [&] { return winsock.send(conversation->Socket, segment + sent, nextPiece(length - sent), 0); });
    if (count > 0)
      sent += static_cast<std::uint32_t>(count);
    else
      result = reportCall(conversation, sendFailed,
                          {spxName, " (send)", winsock.WSAGetLastError(), conversation->PeerName});
  }
  // Recorded after a failure as well, with just the bytes that went out.
  if (sent > 0) recordTransfer(work, conversation, segmentSent, segment, sent);
  return trace.result(flagFailure(result, transferState));
}

std::int32_t cciSpxReceive(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                           std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, spxReceive);
  *segment = nullptr;
  ArrivingSegment arriving(work, conversation);
  const auto result = receiveSegment(conversation, &arriving);
  // The caller gets the buffer only for a whole segment; otherwise the pointer stays null.
  if (result == 0) arriving.handOut(length, segment);
  return trace.result(flagFailure(result, transferState));
}

}  // namespace kx
