#include "lib/comms/tls/socket_callbacks.h"

#include <sys/ioctl.h>

#include <cerrno>
#include <cstring>
#include <ctime>
#include <utility>

#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/session_record.h"
#include "lib/comms/tcp/tcp_reports.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "lib/comms/tls/tls_reports.h"

namespace kx {
namespace {

constinit thread_local const ToolkitCallScope* currentCall = nullptr;

cciSslCallbackData* recordOf(const char* userData) {
  cciSslCallbackData* record = nullptr;
  std::memcpy(&record, userData, sizeof record);
  return record;
}

// Outside the scope of a function's trace, whose last line may change errno.
int answer(int count) {
  if (count < 0) errno = socketError;  // the toolkit cannot see the other
  return count;
}

int failWith(std::int32_t error) {
  socketError = error;
  return -1;
}

int replay(cciSslCallbackData* record, const CONV* conversation, void* buffer, std::uint32_t size) {
  const auto count = std::min(size, record->ReplayLength - record->ReplayOffset);
  std::memcpy(buffer, conversation->RecvBuffer + record->ReplayOffset, count);
  record->ReplayOffset += count;
  return static_cast<int>(count);
}

int receive(const ToolkitCallScope& call, cciSslCallbackData* record, void* buffer, int size) {
  FunctionTrace trace(componentCommunications, tlsReadCallback);
  traceWithEcho(call.Caller, consoleTls, "cciTcpSslReadCallback: input: nBytesToRead=%d", size);
  auto count = static_cast<std::uint32_t>(size);
  if (call.Closing) return trace.result(failWith(socketWouldBlock));
  if (record->ReplayOffset < record->ReplayLength)
    return trace.result(replay(record, call.Conversation, buffer, count));

  const auto result = cciTcpReceiveBytes(call.Caller, call.Conversation, &count, static_cast<char*>(buffer));
  record->LastReceiveResult = result;
  if (result == 0) return trace.result(static_cast<int>(count));
  if (result == wouldBlock) return trace.result(failWith(socketWouldBlock));
  return trace.result(failWith(result == connectionClosed ? socketConnectionReset : socketConnectionAborted));
}

int send(const ToolkitCallScope& call, const char* data, int length) {
  FunctionTrace trace(componentCommunications, tlsWriteCallback);
  CONV* conversation = call.Conversation;
  traceWithEcho(call.Caller, consoleTls, "cciTcpSslWriteCallback: input: nBytesToWrite=%d", length);
  if (call.Closing) {
    const int count = winsock.send(conversation->Socket, data, length, MSG_DONTWAIT);
    return trace.result(count > 0 ? count : failWith(socketConnectionAborted));
  }

  std::uint32_t transferState = 0;
  const auto result =
      cciTcpSend(call.Caller, conversation, static_cast<std::uint32_t>(length), data, &transferState);
  if (result == 0) return trace.result(static_cast<int>(conversation->BytesSent));
  if (result == wouldBlock) return trace.result(failWith(socketWouldBlock));
  // A wait that ran out leaves "would block" behind, on which the toolkit would go on.
  const auto error = lastSocketError();
  return trace.result(failWith(error == socketWouldBlock ? socketTimedOut : error));
}

int cciTcpSslReadCallback(int, void* buffer, int size, const char* userData) {
  return answer(receive(*currentCall, recordOf(userData), buffer, size));
}

int cciTcpSslWriteCallback(int, const void* data, int length, const char*) {
  return answer(send(*currentCall, static_cast<const char*>(data), length));
}

int cciTcpSslIoctlCallback(int, int request, const char*) {
  FunctionTrace trace(componentCommunications, tlsIoctlCallback);
  if (request != htv::HTV_SET_NON_BLOCKING) return 0;
  FunctionTrace call(componentCommunications, tlsSetNonBlocking);
  std::uint32_t on = 1;
  call.result(winsock.ioctlsocket(currentCall->Conversation->Socket, FIONBIO, &on));
  currentCall->Conversation->Tcp.Blocking = 0;
  return 0;
}

}  // namespace

ToolkitCallScope::ToolkitCallScope(Work* work, CONV* conversation, Kind kind)
    : Caller(work),
      Conversation(conversation),
      Closing(kind == Kind::closing),
      outer_(std::exchange(currentCall, this)) {}

ToolkitCallScope::~ToolkitCallScope() {
  currentCall = outer_;
}

constinit const htv::IoCallbacks tcpIoCallbacks{.read = cciTcpSslReadCallback,
                                                .write = cciTcpSslWriteCallback,
                                                .unused1 = nullptr,
                                                .control = cciTcpSslIoctlCallback,
                                                .unused2 = nullptr,
                                                .unused3 = nullptr};

int cciSslSessionResetCallback(htv::Handle) {
  FunctionTrace trace(componentCommunications, tlsSessionResetCallback);
  noteKeyReset(currentCall->Caller, currentCall->Conversation, ResetBy::partner);
  return 0;
}

void noteKeyReset(const Work* work, CONV* conversation, ResetBy by) {
  sharedWord(conversation->BytesSinceSSLReset).store(0, std::memory_order_relaxed);
  sharedWord(conversation->SSLCF).fetch_and(~(convHeartbeatSeen | convHeartbeatAnswered | convInHandshake));
  RSTE* status = work->pSess == nullptr ? nullptr : work->pSess->StatusEntry;
  if (status == nullptr) return;
  auto& segments = by == ResetBy::thisEnd ? status->Sent : status->Received;
  ++segments.Segments;
  ++segments.EverSegments;
  ++status->KeyResets.Count;
  status->KeyResets.LastTime = static_cast<std::uint32_t>(std::time(nullptr));
}

}  // namespace kx
