/*
 * Counts the bytes that go out under TLS and has the secret key renewed once a session's
 * SSLResetCount is exceeded. countTowardsKeyReset decides this before a send. A conversation with
 * its own socket renews the key directly, while a shared socket sends a request through
 * cccRequestKeyReset and waits on ReadyEvent. Since the receive thread does its part under
 * KeyResetMutex, the waiting sender gives that mutex up for the time.
 */
#include "lib/client/conversation/key_reset.h"

#include "lib/client/conversation/conversation_functions.h"
#include "lib/client/conversation/secure_dispatch.h"
#include "lib/client/conversation/segment_trace.h"
#include "lib/client/records/conversation_locks.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/session_record.h"
#include "lib/wire/segment_writer.h"

namespace kx {
namespace {

// The sum of the fields in buildResetRequest: 28 bytes up to the second zeros(2), then 8 + 4 + 8.
constexpr std::uint32_t resetRequestLength = 48;
constexpr std::uint32_t keyResetAction = 4;
constexpr std::int32_t keyResetWait = 10000;  // milliseconds

void buildResetRequest(char* segment, std::uint16_t ccsid) {
  SegmentWriter writer(segment, resetRequestLength);
  writer.text("TSHC", 4);
  // Big-endian regardless of the byte order that the next field announces.
  writer.u32BigEndian(resetRequestLength);
  writer.u8(byteOrderLittleEndian);
  writer.u8(segmentSocketAction);
  writer.zeros(2 + 8);  // flags, unit of work
  writer.s32(nativeEncoding);
  writer.u16(ccsid);
  writer.zeros(2);
  writer.zeros(8);  // conversation and request
  writer.u32(keyResetAction);
  writer.zeros(8);
}

std::int32_t sendResetRequest(Work* work, CONV* primary, const RSES* session) {
  char* segment = nullptr;
  if (const auto result = ccxAllocMem(&primary->Memory, MemoryKind::segment, resetRequestLength, &segment);
      result != 0) {
    rriCommsError(work, &primary->Memory, result);
    return result;
  }
  buildResetRequest(segment, session->LocalCcsid);
  if (segmentLinesAreOn(work))
    rmsTraceSegment(componentCommunications, conversationRequestKeyReset, work, true, segment,
                    resetRequestLength);
  std::uint32_t transferState = 0;
  // Calls SecureSend directly, so these 48 bytes are not added to the key's count here. The
  // segment is given back whether or not the send succeeds.
  const auto result = primary->Secure.SecureSend(work, primary, resetRequestLength, segment, &transferState);
  ccxFreeMem(&primary->Memory, segment);
  return result;
}

// The receive thread needs the mutex to send its part of the reset.
std::int32_t awaitKeyReset(Work* work, CONV* primary) {
  if (const auto result = releaseMutex(work, primary->KeyResetMutex); result != 0) return result;
  auto result = waitForEvent(work, primary->ReadyEvent, keyResetWait);
  // A set event alone does not prove a reset, since the end of the receive thread sets it too.
  if (result == 0 && hasOption(primary, convBroken)) result = conversationBroken;
  // Taken again even after a failed wait, because the caller expects to hold it; the wait's
  // failure outranks one from here.
  const auto taken = takeMutex(work, primary->KeyResetMutex);
  return result != 0 ? result : taken;
}

}  // namespace

const RSES* sendingSession(const Work* work, const CONV* conversation) {
  if (work->pSess != nullptr) return work->pSess;
  return conversation->pPrimaryConv == nullptr ? nullptr : conversation->pPrimaryConv->pSess;
}

std::int32_t countTowardsKeyReset(Work* work, CONV* conversation, std::uint32_t length) {
  const RSES* session = sendingSession(work, conversation);
  // Members of a shared socket use one key, so their bytes add up in the primary.
  CONV* target = hasOption(conversation, convShared) ? conversation->pPrimaryConv : conversation;
  const auto flags = sharedWord(target->SSLCF).load();
  if (session == nullptr || session->SSLResetCount <= 0 || (flags & convInHandshake) != 0) return 0;

  const auto bytes = countKeyUse(target, length);
  xtr_parms("BytesSinceSSLReset: %u, Options 0x%x, SSLCF 0x%x", bytes,
            sharedWord(conversation->Options).load(), flags);
  const bool afterHeartbeat =
      hasOption(conversation, convShared) && (flags & (convHeartbeatSeen | convHeartbeatAnswered)) != 0;
  // The new segment is already included: with a limit of 32768, a total of 32768 is still allowed,
  // and 32769 is not. After heartbeat flags on a shared socket the total does not matter. The cast
  // is sound because counts of 0 or less returned above.
  if (bytes <= static_cast<std::uint32_t>(session->SSLResetCount) && !afterHeartbeat) return 0;

  // The receive thread must not ask, as it would wait for an event that it has to set itself.
  if (hasOption(target, convPrimary)) return isReceiveThread(target) ? 0 : cccRequestKeyReset(work, target);
  return session->DirectKeyReset == 1 ? cccSslResetSecretKey(work, target) : 0;
}

std::int32_t cccRequestKeyReset(Work* work, CONV* primary) {
  FunctionTrace trace(componentCommunications, conversationRequestKeyReset);
  // Before the request, since the answer may come before the wait, and so may the end of the receive thread.
  if (const auto result = resetEvent(work, primary->ReadyEvent); result != 0) return trace.result(result);
  // Tested after resetEvent, which may have wiped out the signal of a receive thread that had just
  // ended; without this test the wait would run its full 10 seconds.
  if (hasOption(primary, convBroken)) return trace.result(conversationBroken);
  if (const auto result = sendResetRequest(work, primary, sendingSession(work, primary)); result != 0)
    return trace.result(result);
  // Set while KeyResetMutex is still held, so it is in place before the receive thread can take
  // that mutex. It is cleared below after a failed wait, too.
  sharedWord(primary->SSLCF).fetch_or(convKeyResetPending);
  const auto result = awaitKeyReset(work, primary);
  sharedWord(primary->SSLCF).fetch_and(~convKeyResetPending);
  return trace.result(result);
}

}  // namespace kx
