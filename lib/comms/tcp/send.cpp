/*
 * Writes a segment to the socket in as many pieces as the socket takes. cciTcpSend hands the work
 * to sendAll, which never blocks in send itself; when the socket is full it waits in
 * cciTcpAwaitWritable and goes on from where it stopped. BytesSent in the conversation is both the
 * loop's position and the result for the TLS toolkit, which does its own waiting and may be left
 * with a part of the segment unsent.
 */
#include "lib/comms/tcp/socket_waits.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_start.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "lib/comms/transfer_records.h"

namespace kx {
namespace {

// BytesSent is bound by reference and starts at 0 with each call, so it is correct at every
// return, also after a failure.
std::int32_t sendAll(Work* work, CONV* conversation, std::uint32_t length, const char* segment) {
  auto& sent = conversation->BytesSent;
  sent = 0;
  while (sent < length) {
    traceWithEcho(work, anyConsoleOption, "Sending %u bytes from %p", length - sent,
                  static_cast<const void*>(segment + sent));
    // A socket that blocks would wait without limit.
    const int count =
        winsock.send(conversation->Socket, segment + sent, static_cast<int>(length - sent), MSG_DONTWAIT);
    traceWithEcho(work, anyConsoleOption, "Sent %d bytes", count);
    if (count > 0) {
      const auto from = sent;
      sent += static_cast<std::uint32_t>(count);
      if (conversation->SecureHandle == nullptr)  // else the TLS layer has recorded the clear data
        recordTransfer(work, conversation, segmentSent, segment, sent, from);
      continue;
    }

    const auto error = lastSocketError();
    // Nothing was taken, so the same bytes are offered again.
    if (error == socketInterrupted) continue;
    if (error != socketWouldBlock)
      return reportFailedCall(conversation, sendFailed, error, "(send)", TcpPartnerText(work, conversation));
    // The TLS toolkit reads from BytesSent how much went out.
    if (usesIoEvents(work, conversation)) {
      // wouldBlock is returned only if nothing went out. If 600 of 1000 bytes have gone, the
      // result is 0 with BytesSent at 600, and the remaining 400 are up to the caller.
      if (sent == 0) return wouldBlock;
      traceWithEcho(work, anyConsoleOption, "Non-blocking I/O using HTVit I/O events sent some data already");
      return 0;
    }
    if (const auto result = cciTcpAwaitWritable(work, conversation); result != 0) return result;
  }
  return 0;
}

}  // namespace

// 0 means that the send may be tried again, not that the socket is writable: an interrupted wait
// gives 0 too. The next wait then has the full limit again.
std::int32_t cciTcpAwaitWritable(Work* work, CONV* conversation) {
  const int ready = awaitSocket(conversation, SocketWait::writable, longestSendWait(conversation));
  traceWithEcho(work, anyConsoleOption, "returned select rc(%d)", ready);
  if (ready > 0) return 0;
  // A wait that runs out leaves no socket error behind, so one is supplied for the report.
  const auto error = ready == 0 ? socketTimedOut : lastSocketError();
  if (hasOption(conversation, convForceClose))
    return reportFailedCall(conversation, communicationsFailed, error, " select() [FORCE CLOSE]");
  if (error == socketInterrupted) return 0;
  return reportFailedCall(conversation, sendFailed, error, "select()", TcpPartnerText(work, conversation));
}

// *transferState is written only on failure; on success the caller's value stays.
std::int32_t cciTcpSend(Work* work, CONV* conversation, std::uint32_t length, const char* segment,
                        std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, tcpSend);
  socketError = 0;
  const auto result = sendAll(work, conversation, length, segment);
  if (result != 0) *transferState = 1;
  return trace.result(result);
}

}  // namespace kx
