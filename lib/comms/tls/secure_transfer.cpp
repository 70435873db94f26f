// Segments through a secure socket, and the renewal of its key. The toolkit is always asked before the socket
// is waited for: it may hold data that the socket no longer shows.
#include <cstring>

#include "lib/comms/segment_framing.h"
#include "lib/comms/tcp/socket_waits.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_start.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "lib/comms/tls/socket_callbacks.h"
#include "lib/comms/tls/tls_operations.h"
#include "lib/comms/tls/tls_reports.h"
#include "lib/comms/tls/traced_calls.h"
#include "platform/common/failure_records.h"

namespace kx {
namespace {

using namespace htv;

// ---- Sending ----

std::int32_t reportTooLong(CONV* conversation, std::uint32_t length) {
  // The same inserts go to the failure record and to the conversation's error.
  const MessageInserts inserts{.number = {static_cast<std::int32_t>(length)},
                               .text = {"Invalid SSL/TLS TSH length"}};
  xcsFFSTSFn({"secure_transfer", __LINE__}, componentCommunications, tlsSecureSend, 1, internalError,
             inserts);
  return cciReportError2(&conversation->Memory, internalError, inserts);
}

// Lets the toolkit take in what it waits for in the middle of a write. A peek leaves application
// data in place, so a later receive still gets it.
std::int32_t letToolkitRead(Work* work, CONV* conversation) {
  char byte = 0;
  std::int32_t count = 0;
  const auto status = cciHtvFuncs.SecureSocPeek(work, conversation, &byte, 1, &count);
  // Both mean that the toolkit is not finished, which is no failure here. The write loop asks
  // again and finds out what is wanted next.
  if (status == mustRead || status == mustWrite) return 0;
  return cciSslReportError(work, conversation, status, "htv_secure_soc_peek (write)");
}

// The toolkit takes the whole segment at once. Writes of no bytes let it finish.
std::int32_t sendSegment(Work* work, CONV* conversation, const char* segment, std::int32_t length) {
  // A 1000 byte segment goes out with length 1000 on the first pass and 0 on each later one.
  // Passing 1000 again would send the data twice.
  for (;; length = 0) {
    std::int32_t written = 0;
    const auto status = cciHtvFuncs.SecureSocWrite(work, conversation, segment, length, &written);
    // The way out for success and failure alike. The report call turns ok into 0.
    if (status != mustWrite && status != mustRead)
      return cciSslReportError(work, conversation, status, "htv_secure_soc_write");
    // The toolkit may need to read in order to write, so its answer decides which of the two is
    // done. Waiting for the wrong one could last for ever.
    const auto result =
        status == mustWrite ? cciTcpAwaitWritable(work, conversation) : letToolkitRead(work, conversation);
    if (result != 0) return result;
  }
}

// ---- A read that gave nothing ----
// Each answers 0 when the toolkit is to be asked again.

std::int32_t reportForceClose(CONV* conversation) {
  return reportFailedCall(conversation, communicationsFailed, 0, " (select) [FORCE CLOSE]");
}

std::int32_t awaitReadable(Work* work, CONV* conversation) {
  if (const auto result = cciTcpSelect(work, conversation); result != 0) return result;
  // Tested after the wait, as the close may have been asked for while this thread was waiting.
  if (hasOption(conversation, convForceClose)) return reportForceClose(conversation);
  traceWithEcho(work, consoleTls, "Retrying htv_secure_soc_read...");
  return 0;
}

// The answer to a client's key reset is not out yet.
std::int32_t letToolkitWrite(Work* work, CONV* conversation) {
  traceWithEcho(work, consoleTls, "HTVit event I/O: want write");
  // The wait is for writing, but it is part of a receive and so keeps to the receive timeout.
  const int ready = awaitSocket(conversation, SocketWait::writable, conversation->RcvTimeout);
  if (ready <= 0) {
    // 0 means that the time ran out, and a negative value that the call failed. Both are reported
    // as a failed receive, except for an interruption.
    const auto error = ready == 0 ? socketTimedOut : lastSocketError();
    if (error != socketInterrupted)
      return reportFailedCall(conversation, receiveFailed, error, " select()",
                              TcpPartnerText(work, conversation));
    // An interruption alone is no failure, and the toolkit is asked again. With a forced close
    // pending it ends the receive.
    if (!hasOption(conversation, convForceClose)) return 0;
    return reportFailedCall(conversation, communicationsFailed, error, " select() [FORCE CLOSE]",
                            TcpPartnerText(work, conversation));
  }
  traceWithEcho(work, consoleTls, "HTVit event I/O: dummy write");
  std::int32_t written = 0;
  // A write of no bytes makes the toolkit send what it still holds. If it needs yet more room, 0
  // sends the caller back to the read, which will ask for the write again.
  const auto status = cciHtvFuncs.SecureSocWrite(work, conversation, "", 0, &written);
  return status == mustWrite ? 0 : cciSslReportError(work, conversation, status, "htv_secure_soc_write");
}

// A shared socket that is merely quiet has not failed, nor one that this end has closed.
std::int32_t reportFailedRead(Work* work, CONV* conversation, std::int32_t status) {
  const bool closed = socketIsClosed(conversation);
  traceWithEcho(work, consoleTls, "pConv(%p) Options(0x%x) SocketClosed(%s)", address(conversation),
                sharedWord(conversation->Options).load(), trueOrFalse(closed));
  // These cases return a code without reporting an error. Other conversations go straight to the
  // report below.
  if (hasOption(conversation, convPrimary)) {
    // The toolkit knows only that its read failed. The result left by the receive callback tells a
    // timeout from a broken connection.
    if (status == inputOutputFailed && conversation->CallbackData->LastReceiveResult == receiveTimedOut)
      return receiveTimedOut;
    if (closed && (status == noSuchHandle || status == inputOutputFailed || status == closedByPartner))
      return connectionClosed;
  }
  return cciSslReportError(work, conversation, status, "htv_secure_soc_read");
}

// Sorts the outcomes of a read without data into waiting, writing, asking again and failing.
std::int32_t afterEmptyRead(Work* work, CONV* conversation, std::int32_t status) {
  // The socket's error is consulted only when the toolkit blames input or output. In other cases
  // it may have nothing to do with this read.
  const auto error = status == inputOutputFailed ? lastSocketError() : 0;
  if (status == readWouldBlock || status == mustRead || error == socketWouldBlock)
    return awaitReadable(work, conversation);
  if (status == mustWrite) return letToolkitWrite(work, conversation);
  if (error != socketInterrupted) return reportFailedRead(work, conversation, status);
  // A forced close may be what interrupted the read, so it is tested before the retry.
  if (hasOption(conversation, convForceClose)) return reportForceClose(conversation);
  traceWithEcho(work, consoleTls, "Interrupted - retrying htv_secure_soc_read...");
  return 0;
}

// ---- Receiving ----

// Afterwards whatever was not handed out yet stands at the start of the buffer.
std::int32_t prepareBuffer(CONV* conversation) {
  // The buffer never gets smaller than these sizes: a MaxSize of 4096 gives 16284 bytes for a
  // conversation of its own and 16292 for a shared one.
  constexpr std::uint32_t leastOwn = 16284, leastShared = 16292;
  const auto size = std::max(conversation->MaxSize,
                             hasOption(conversation, convShared | convPrimary) ? leastShared : leastOwn);
  // Bytes left from the last receive are moved only after this call, so it has to keep the
  // buffer's contents.
  if (const auto result =
          ccxAllocMem(&conversation->Memory, MemoryKind::receive, size, &conversation->RecvBuffer);
      result != 0)
    return result;
  conversation->RecvBufferSize = size;

  const auto used = conversation->SSLRecvUsed, held = conversation->SSLRecvHeld;
  // The rule is used <= held <= size. If it is broken, the subtraction below would wrap round and
  // the move would leave the buffer.
  if (used > held || held > size) {
    xcsFFSTSFn({"secure_transfer", __LINE__}, componentCommunications, tlsSecureReceive, 1, stateNotAllowed,
               {.number = {static_cast<std::int32_t>(used), static_cast<std::int32_t>(held)}});
    return stateNotAllowed;
  }
  // With 300 used of 500 held, the last 200 bytes move to the front, and held becomes 200. The
  // ranges may overlap, hence memmove. This overwrites the segment handed out last.
  if (used != 0) std::memmove(conversation->RecvBuffer, conversation->RecvBuffer + used, held - used);
  conversation->SSLRecvHeld = held - used;
  conversation->SSLRecvUsed = 0;
  return 0;
}

// Appends what the toolkit has to the bytes already held. A result of 0 does not promise new data,
// so the caller has to look at the buffer again.
std::int32_t readMore(Work* work, CONV* conversation) {
  const auto held = static_cast<std::int32_t>(conversation->SSLRecvHeld);
  std::int32_t received = 0;
  // Both are cleared before the read, so that afterEmptyRead and reportFailedRead do not act on
  // the result of an earlier call.
  socketError = 0;
  conversation->CallbackData->LastReceiveResult = 0;
  const auto status =
      cciHtvFuncs.SecureSocRead(work, conversation, conversation->RecvBuffer, held,
                                static_cast<std::int32_t>(conversation->RecvBufferSize), &received);
  if (status != ok) return afterEmptyRead(work, conversation, status);
  if (traceIsOn()) xtr_parms("Read %d bytes behind %d", received, held);
  conversation->SSLRecvHeld += static_cast<std::uint32_t>(received);
  return 0;
}

// A wrong length behind a good eye-catcher is always worth a failure record.
std::int32_t reportBadData(Work* work, CONV* conversation) {
  const char* data = conversation->RecvBuffer;
  const auto length = conversation->SSLRecvHeld;
  // Without the eye-catcher at the start, cciTcpCheckBadData decides about the failure record.
  return cciTcpReportBadData(
      work, conversation, data, length,
      startsSegment(data) || cciTcpCheckBadData(componentCommunications, tlsSecureReceive, data, length));
}

// Looks for a whole segment in the buffer before it reads, because one read may have brought
// several. For a segment of 500 bytes, reads of 200 and 400 give 600 held: 500 are handed out, and
// 100 wait for the next call.
std::int32_t receiveSegment(Work* work, CONV* conversation, std::uint32_t* length) {
  if (const auto result = prepareBuffer(conversation); result != 0) return result;
  for (;;) {
    const auto frame =
        frameSegment(conversation->RecvBuffer, conversation->SSLRecvHeld, conversation->RecvBufferSize);
    if (frame.state == Framing::bad) return reportBadData(work, conversation);
    if (frame.state == Framing::complete) {
      // Only marks the bytes as handed out. They stay in place for the caller until the next
      // prepareBuffer drops them.
      conversation->SSLRecvUsed = *length = frame.length;
      return 0;
    }
    if (const auto result = readMore(work, conversation); result != 0) return result;
  }
}

}  // namespace

// Sends one segment completely or fails. *transferState is written only when the sending itself
// fails, so the caller has to set it beforehand.
std::int32_t cciSslSecureSend(Work* work, CONV* conversation, std::uint32_t length, const char* segment,
                              std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, tlsSecureSend);
  // Tested first, which also keeps the length within range for the conversion to a signed number
  // below.
  if (length > largestSecureSegment) return trace.result(reportTooLong(conversation, length));
  cciSslCheckTrace(work, conversation);
  const ToolkitCallScope scope(work, conversation);
  const auto result = sendSegment(work, conversation, segment, static_cast<std::int32_t>(length));
  if (result != 0) *transferState = 1;
  return trace.result(result);
}

// Hands out one segment at a time. *segment points into the conversation's own buffer, so the
// caller must not free it and has to be done with it before the next receive.
std::int32_t cciSslSecureReceive(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                                 std::uint32_t*) {
  FunctionTrace trace(componentCommunications, tlsSecureReceive);
  *length = 0;
  *segment = nullptr;
  // Tested before the toolkit is touched, and answered without a report. Length and segment are
  // already cleared by then.
  if (socketIsClosed(conversation)) return trace.result(connectionClosed);
  cciSslCheckTrace(work, conversation);
  const ToolkitCallScope scope(work, conversation);
  const auto result = receiveSegment(work, conversation, length);
  if (result == 0) *segment = conversation->RecvBuffer;
  return trace.result(result);
}

// Renews the key in two requests to the toolkit. It is refused on a shared conversation.
std::int32_t cciSslResetSecretKey(Work* work, CONV* conversation) {
  FunctionTrace trace(componentCommunications, tlsResetSecretKey);
  // It would read the socket beside the receive thread.
  if (hasOption(conversation, convShared))
    return trace.result(
        cciReportError2(&conversation->Memory, stateNotAllowed, {.text = {channelOrUnknown(conversation)}}));

  const ToolkitCallScope scope(work, conversation);
  sharedWord(conversation->SSLCF).fetch_or(convInHandshake);
  auto status = cciHtvFuncs.SecureSocMisc(work, conversation->SecureHandle, HTV_RESET_SESSION);
  // Made only if the first request succeeded, so status holds the first failure of the two.
  if (status == ok) status = cciHtvFuncs.SecureSocMisc(work, conversation->SecureHandle, HTV_RESET_CIPHER);
  if (status != ok) return trace.result(cciSslReportError(work, conversation, status, "htv_secure_soc_misc"));
  // Noted only once both requests have succeeded, so a failed renewal is not counted as one.
  noteKeyReset(work, conversation, ResetBy::thisEnd);
  return 0;
}

}  // namespace kx
