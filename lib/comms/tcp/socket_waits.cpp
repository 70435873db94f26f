/*
 * Waits for a socket to become readable or writable, and judges when a partner has been silent for
 * too long. awaitSocket does the waiting for both directions and lets countSilence decide after
 * each step whether the time counts. cciTcpSelect builds on it for readers and turns the outcome
 * into a result code, with reportReceiveTimeout keeping an idle shared socket out of the error
 * reports. Separate from these, cciTcpAwaitHeartbeatsWay follows the progress of output still
 * queued, and cciTcpControl answers questions about the connection.
 */
#include "lib/comms/tcp/socket_waits.h"

#include <sys/ioctl.h>

#include <string>
#include <utility>

#include "lib/comms/tcp/host_names.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_start.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "platform/sockets/send_progress.h"

namespace kx {
namespace {

// For a shared socket the time-out goes through reportReceiveTimeout, which may pass it on
// silently. For any other it is reported as dataWaitTimedOut.
std::int32_t afterReadableTimeout(Work* work, CONV* conversation) {
  const auto seconds = conversation->RcvTimeoutLimit;
  const auto call = "select() [TIMEOUT] " + std::to_string(seconds) + " seconds";
  if (hasOption(conversation, convPrimary))
    return reportReceiveTimeout(conversation, conversation->Socket, call);
  traceWithEcho(work, anyConsoleOption, "Aborting connection %d to %.32s after %d seconds",
                conversation->Socket, conversation->PeerName, seconds);
  return cciReportError2(&conversation->Memory, dataWaitTimedOut,
                         {.text = {conversation->PeerName, tcpName, call}});
}

// The reader of a shared socket, whose partner may take for long what others send and yet be gone.
bool sendsHeartbeats(const CONV* conversation, SocketWait mode) {
  return mode == SocketWait::readable && hasOption(conversation, convPrimary);
}

// Bytes that wait to be read. What the socket answers is passed on unchanged when it fails.
std::int32_t askForData(Work* work, CONV* conversation, std::uint32_t* waiting) {
  *waiting = conversation->RecvBytesHeld > conversation->RecvOffset ? 1 : 0;
  // Bytes already in the receive buffer are unknown to the socket and must be checked first. The
  // answer is then 1 for "some", not a count; only FIONREAD gives a number of bytes.
  if (*waiting != 0) return 0;
  if (const int result = winsock.ioctlsocket(conversation->Socket, FIONREAD, waiting); result != 0)
    return result;
  if (*waiting != 0) return 0;

  constexpr timeval noWait{};
  // A zero time makes this a mere look. The socket is also readable when the partner has ended the
  // connection, which FIONREAD shows as 0 bytes; the answer 1 lets the next read find that out.
  const int ready = xcsWaitFd(&conversation->Socket, 1, SocketWait::readable, &noWait, nullptr, nullptr);
  if (ready <= 0) return ready;
  traceWithEcho(work, anyConsoleOption, "Data arrived on socket between ioctl and xcsWaitSocket");
  *waiting = 1;
  return 0;
}

}  // namespace

void countSilence(const CONV* conversation, SocketWait mode, std::int64_t milliseconds,
                  PartnerSilence* silence) {
  // The new position is stored and the old one compared. If Taken reads 5000, 9000 and 9000 after
  // three steps of 7500 ms, the silence is 7500 (no earlier position to compare), 0 (progress) and
  // 7500 again.
  const auto before = std::exchange(silence->Taken, sendProgressOf(conversation->Socket).Taken);
  const bool takes = !sendsHeartbeats(conversation, mode) && before != 0 && silence->Taken > before;
  silence->Milliseconds = takes ? 0 : silence->Milliseconds + milliseconds;
}

int awaitSocket(CONV* conversation, SocketWait mode, std::int32_t seconds) {
  const auto limit = std::int64_t{seconds} * 1000;
  // The limit is cut in four so that progress is noticed in between. For 30 seconds a step is 7500
  // ms, that is 7 s and 500000 us, and four steps without progress reach the limit. A reader that
  // sends heartbeats gains nothing from looking earlier and waits in one piece.
  const auto step = sendsHeartbeats(conversation, mode) ? limit : limit / 4;
  const timeval wait{.tv_sec = step / 1000, .tv_usec = step % 1000 * 1000};
  for (PartnerSilence silence;;) {
    const int ready = xcsWaitFd(&conversation->Socket, 1, mode, seconds > 0 ? &wait : nullptr,
                                cciTcpBlockingHook, conversation);
    if (ready != 0) return ready;
    countSilence(conversation, mode, step, &silence);
    if (silence.Milliseconds >= limit) return 0;
  }
}

std::int32_t reportReceiveTimeout(CONV* conversation, std::int32_t number, std::string_view call) {
  // Without an outstanding heartbeat, silence on a shared socket is normal, so the code is
  // returned without a report. Once a heartbeat has been sent, the same silence is a failure.
  const bool quiet = hasOption(conversation, convPrimary) && !hasOption(conversation, convHeartbeatSent);
  if (quiet) return receiveTimedOut;
  return cciReportError2(
      &conversation->Memory, receiveTimedOut,
      {.number = {number, number}, .text = {channelOrUnknown(conversation), conversation->PeerName, call}});
}

std::int32_t cciTcpSelect(Work* work, CONV* conversation) {
  FunctionTrace trace(componentCommunications, tcpSelect);
  for (;;) {
    const int ready = awaitSocket(conversation, SocketWait::readable, conversation->RcvTimeoutLimit);
    if (ready > 0) return 0;
    if (ready == 0) return trace.result(afterReadableTimeout(work, conversation));

    const auto error = lastSocketError();
    // Tested before the interruption below, so that a forced close ends the wait instead of
    // starting it again.
    if (hasOption(conversation, convForceClose))
      return trace.result(
          reportFailedCall(conversation, communicationsFailed, error, " select() [FORCE CLOSE]"));
    // awaitSocket starts counting from zero again, so an interruption renews the whole limit.
    if (error == socketInterrupted) continue;
    if (socketIsClosed(conversation)) return trace.result(connectionClosed);
    return trace.result(reportFailedCall(conversation, communicationsFailed, error, " select()"));
  }
}

std::int32_t cciTcpAwaitHeartbeatsWay(CONV* primary) {
  // That the partner's system takes the heartbeat itself says nothing about the partner.
  constexpr std::uint64_t longestHeartbeat = 128;  // in a TLS record
  const SendProgress start = sendProgressOf(primary->Socket);
  const timeval limit{.tv_sec = heartbeatAnswerTime(primary), .tv_usec = 0};
  // Waits until the output queued at the start has been taken, except for the last 128 bytes,
  // where the heartbeat may lie. With 10000 taken and 4128 waiting, the loop ends once 14000 are
  // taken. It does not run at all if 128 bytes or fewer are waiting.
  for (auto taken = start.Taken; taken + longestHeartbeat < start.Taken + start.Waiting;) {
    // Data to read, or a failing wait, ends this with 0; the read that follows will meet either.
    if (xcsWaitFd(&primary->Socket, 1, SocketWait::readable, &limit, cciTcpBlockingHook, primary) != 0) break;
    const auto before = std::exchange(taken, sendProgressOf(primary->Socket).Taken);
    // Each round must bring some progress, however small; one without any counts as a time-out.
    if (taken <= before) return reportReceiveTimeout(primary, socketTimedOut, "select()");
  }
  return 0;
}

// *answer is written for dataWaiting only; the other questions leave their results elsewhere.
std::int32_t cciTcpControl(Work* work, CONV* conversation, TransportQuestion question,
                           std::uint32_t* answer) {
  FunctionTrace trace(componentCommunications, tcpControl);
  switch (question) {
    case TransportQuestion::dataWaiting: return trace.result(askForData(work, conversation, answer));
    case TransportQuestion::socketAddresses:
      return trace.result(cciTcpGetSocketAddresses(work, conversation));
    case TransportQuestion::hostNames: return trace.result(cciResolveHostNames(work, conversation));
  }
  const auto call = "cciTcpControl(" + std::to_string(static_cast<int>(question)) + ")";
  return trace.result(
      cciReportError2(&conversation->Memory, operationNotSupported, {.text = {tcpName, call}}));
}

}  // namespace kx
