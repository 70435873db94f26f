// A connected conversation becomes a secure one, and ceases to be.
#include <new>
#include <utility>

#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/channel_substate.h"
#include "lib/comms/tls/certificate_label.h"
#include "lib/comms/tls/cipher_spec_choice.h"
#include "lib/comms/tls/environment_state.h"
#include "lib/comms/tls/server_names.h"
#include "lib/comms/tls/socket_callbacks.h"
#include "lib/comms/tls/tls_reports.h"
#include "lib/comms/tls/traced_calls.h"
#include "platform/common/failure_records.h"
#include "platform/common/text.h"

namespace kx {
namespace {

using namespace htv;

// Another name for the shared state, not a copy, so the counts below change for the whole process.
constexpr auto& state = cciSslEnvState;

// ---- The toolkit's socket ----

std::int32_t openHandle(Work* work, CONV* conversation) {
  // Reporting happens after the mutex is released. The report call is also made for ok, and must
  // turn it into 0, since the caller takes anything else as failure.
  std::int32_t status = ok;
  {
    // One hold covers the test of the environment, the open and the count. If it were released in
    // between, the environment could go away after the test.
    const MutexHold hold(environmentMutex());
    if (isRefusedForWantOfEnvironment(work))
      return rrxError2(&work->Error, noTlsEnvironment, {.text = {"????"}});
    status = cciHtvFuncs.SecureSocOpen(work, state.htv_env_handle, &conversation->SecureHandle);
    if (status == ok) traceWithEcho(work, consoleTls, "SSL socket handle count: %u", ++state.SSLHandleCount);
  }
  return cciSslReportError(work, conversation, status, "htv_secure_soc_open");
}

// The toolkit's code. The count comes last: once it is lowered, the toolkit may be unloaded.
std::int32_t closeHandle(Work* work, CONV* conversation) {
  const ToolkitCallScope scope(work, conversation, ToolkitCallScope::Kind::closing);
  // A failed close leaves the count as it was, so the handle still counts as open.
  if (const auto status = cciHtvFuncs.SecureSocClose(work, &conversation->SecureHandle); status != ok)
    return status;
  cciSslCheckTrace(work, conversation);
  const MutexHold hold(environmentMutex());
  traceWithEcho(work, consoleTls, "SSL socket handle count: %u", --state.SSLHandleCount);
  return ok;
}

// ---- Before the handshake ----

std::int32_t requestChannel(const Attributes& socket) {
  // Names the wanted channel to the partner, then sets the CipherSpecs. It needs a session with a
  // definition, which is why prepare calls it for outbound ends alone.
  Work* work = socket.work;
  const KXCD& definition = work->pSess->Definition->Cd;
  if ((work->Configuration.TlsFlags & tlsOutboundServerName) == 0) {
    traceWithEcho(work, consoleTls, "Client SNI requests are disabled (AllowOutboundSNI=no)");
  } else {
    const auto name = serverNameOf(fieldText(definition.ChannelName));
    traceWithEcho(work, consoleTls, "Client SNI requested name: '%s'", name.c_str());
    // The length includes the terminating NUL, so a name of 10 characters is passed as 11 bytes.
    if (const auto result = socket.setBuffer(HTV_SSL_EXTN_SERVERNAME_REQUEST, name.c_str(), name.size() + 1,
                                             "htv_attribute_set_buffer - HTV_SSL_EXTN_SERVERNAME_REQUEST");
        result != 0)
      return result;
  }
  // Done whether or not a server name was sent, because the handshake needs the channel's
  // CipherSpecs in both cases.
  return cciSslSetCipherSpecs(work, socket.conversation, fieldText(definition.SSLCipherSpec), socket.handle);
}

// Gives the toolkit our I/O functions and the data they work with. The data belongs to the
// conversation until cciSslCloseSecureSocket deletes it.
std::int32_t setCallbacks(const Attributes& socket, SocketEnd end) {
  CONV* conversation = socket.conversation;
  const bool inbound = end == SocketEnd::inbound;
  delete conversation->CallbackData;  // of an attempt that failed
  // ReplayLength starts at the number of bytes already held for an inbound end, and at 0 for an
  // outbound one. The nothrow form turns a lack of memory into a reported error instead of an
  // exception.
  conversation->CallbackData =
      new (std::nothrow) cciSslCallbackData{.ReplayLength = inbound ? conversation->RecvBytesHeld : 0};
  if (conversation->CallbackData == nullptr) return cciReportError2(&conversation->Memory, channelNoStorage);

  // What is handed over is the pointer itself, with its own size, and not the structure behind it.
  // The structure must therefore stay where it is while the toolkit has the socket.
  auto result =
      socket.setBuffer(HTV_USER_DATA, reinterpret_cast<const char*>(&conversation->CallbackData),
                       sizeof conversation->CallbackData, "htv_attribute_set_buffer - HTV_USER_DATA");
  if (result == 0)
    result =
        socket.setCallback(HTV_IO_CALLBACK, &tcpIoCallbacks, "htv_attribute_set_callback - HTV_IO_CALLBACK");
  const RSES* session = socket.work->pSess;
  // The reset callback is set only for an inbound end whose session has reached the protocol level
  // for key resets. Otherwise the result so far is the answer, be it success or failure.
  if (result != 0 || !inbound || session == nullptr || session->ProtocolLevel < levelOfKeyResets)
    return result;
  return socket.setCallback(HTV_CIPHER_SESSION_RESET,
                            reinterpret_cast<const void*>(cciSslSessionResetCallback),
                            "htv_attribute_set_callback - HTV_CIPHER_SESSION_RESET");
}

// Sets every attribute that the handshake depends on. Each step runs only if the ones before it
// gave 0, so the first failure is what the caller gets.
std::int32_t prepare(const Attributes& socket, SocketEnd end) {
  const bool inbound = end == SocketEnd::inbound;
  CONV* conversation = socket.conversation;
  // Lowers the limit and never raises it. cciSslSecureSend refuses segments longer than the same
  // bound.
  conversation->MaxSize = std::min(conversation->MaxSize, largestSecureSegment);
  traceWithEcho(socket.work, consoleTls, "pConv->MaxSize: %u", conversation->MaxSize);
  if (inbound) traceCipherSpecRequirements(socket.work);

  // An inbound end has no channel yet, so it has nothing to request.
  auto result = inbound ? 0 : requestChannel(socket);
  if (result == 0) result = cciSslSetCertificateLabel(socket.work, conversation, end, LabelLevel::socket);
  // An inbound end asks for the partner's certificate in any case. Whether its absence matters is
  // decided by cciSslCheckPeerName, once the channel is known.
  if (result == 0)
    result = socket.setEnum(HTV_SESSION_TYPE, inbound ? HTV_SERVER_SESSION_WITH_CL_AUTH : HTV_CLIENT_SESSION,
                            "htv_attribute_set_enum - HTV_SESSION_TYPE");
  if (result == 0)
    result = socket.setNumber(HTV_FD, conversation->Socket, "htv_attribute_set_numeric_value - HTV_FD");
  if (result == 0)
    result = socket.setEnum(HTV_USE_SESSION_PROTECTION_IO, HTV_USE_SESSION_PROTECTION_IO_ON,
                            "htv_attrib_set_enum - HTV_USE_SESSION_PROTECTION_IO_ON");
  return result != 0 ? result : setCallbacks(socket, end);
}

// ---- Certificates that nobody has answered for ----

constexpr char readsUnknownSubject[] = "htv_attribute_get_buffer - HTV_UNKNOWNREVOCATIONSTATUS_SUBJECT";

// 0 when none of them names a responder, so that there was nobody to ask.
std::int32_t cciSslCheckUnknownRevocation(const Attributes& socket, std::string_view subjects) {
  // Compares two lists from the toolkit: all subjects of unknown status, and those among them
  // without a responder's address. Equal lists mean that no responder could have been asked. If
  // two certificates are unknown and only one lacks an address, the lists differ and the status is
  // genuine.
  FunctionTrace trace(componentCommunications, tlsCheckUnknownRevocation);
  const Work* work = socket.work;
  std::string_view withoutAddress;
  // When the second list cannot be read, the answer is a code other than 0, so the caller goes on
  // to the policy instead of passing the certificate.
  if (socket.getText(HTV_UNKNOWNREVOCATIONSTATUS_SUBJECT_NOAIA, &withoutAddress,
                     "htv_attribute_get_buffer - HTV_UNKNOWNREVOCATIONSTATUS_SUBJECT_NOAIA") != 0) {
    xcsFFSTSFn({"secure_socket", __LINE__}, componentCommunications, tlsCheckUnknownRevocation, 1,
               unknownStatusNotTold);
    return trace.result(unknownStatusNotTold);
  }
  // An empty list says that each unknown certificate did name a responder, so one of them failed
  // to give an answer.
  if (withoutAddress.empty()) {
    traceWithEcho(work, consoleTls, "Empty NOAIA validation log: genuine unknown revocation status");
    return trace.result(unknownStatusIsGenuine);
  }
  traceWithEcho(work, consoleTls, "Unknown revocation NoAIA log: '%.*s'",
                static_cast<int>(withoutAddress.size()), withoutAddress.data());
  const bool same = withoutAddress == subjects;
  traceWithEcho(work, consoleTls,
                same ? "Revocation logs show no unknown revocation status"
                     : "Revocation logs are different: unknown status must be returned");
  return trace.result(same ? 0 : unknownStatusIsGenuine);
}

std::int32_t applyOcspPolicy(Work* work, CONV* conversation, std::string_view subjects, SocketEnd end) {
  // Any value other than these two is treated as required, so an unexpected setting fails the
  // handshake and does not weaken the check.
  constexpr std::int32_t warn = 1, optional = 2;
  const auto policy = work->Configuration.OCSPAuthentication;
  traceWithEcho(work, consoleTls, "OCSP unknown certficate status for '%.*s'",
                static_cast<int>(subjects.size()), subjects.data());
  // Leaves before the thread's failure record is written, so an ignored status leaves no trace
  // there.
  if (policy == optional) {
    traceWithEcho(work, consoleTls, "OCSPAuthentication is OPTIONAL; ignoring unknown status");
    return 0;
  }
  storeWithNuls(work->LastTlsFailure.ToolkitCall, readsUnknownSubject);
  // An inbound end does not know its channel for certain yet, so the message shows a placeholder.
  const MessageInserts inserts{
      .text = {subjects, readsUnknownSubject, end == SocketEnd::inbound ? "????" : channelOfSession(work)}};
  if (policy != warn) {
    traceWithEcho(work, consoleTls, "OCSPAuthentication is REQUIRED; failing due to unknown status");
    return rrxError2(&work->Error, revocationUnknown, inserts);
  }
  traceWithEcho(work, consoleTls, "OCSPAuthentication is WARN; warning due to unknown status");
  RERR warning;  // not the thread's pending error, with which its session would end
  // The handshake still counts as successful, and the warning's code is kept in the conversation.
  conversation->PendingSSLError = rrxError2(&warning, revocationUnknownWarning, inserts);
  rrxReportError(&warning);
  return 0;
}

// Runs after a good handshake and decides whether certificates of unknown status let it stand.
// With no such subjects there is nothing to judge.
std::int32_t judgeRevocation(const Attributes& socket, SocketEnd end) {
  std::string_view subjects, log;
  if (const auto result = socket.getText(HTV_UNKNOWNREVOCATIONSTATUS_SUBJECT, &subjects, readsUnknownSubject);
      result != 0 || subjects.empty())
    return result;
  if (const auto result =
          socket.getText(HTV_VALIDATION_LOG, &log, "htv_attribute_get_buffer - HTV_VALIDATION_LOG");
      result != 0)
    return result;
  if (!log.empty())
    traceWithEcho(socket.work, consoleTls, "Certificate validation log:\n%.*s", static_cast<int>(log.size()),
                  log.data());

  // The lists are compared only if OCSP addresses are the sole source and there is a log.
  // Otherwise a certificate without an address may still have had a source to ask, so the policy
  // applies at once.
  if (!state.bAIARevocationOnly || log.empty())
    traceWithEcho(socket.work, consoleTls, "Non-AIA revocation is enabled (or no log)");
  else if (cciSslCheckUnknownRevocation(socket, subjects) == 0)
    return 0;
  return applyOcspPolicy(socket.work, socket.conversation, subjects, end);
}

// ---- The handshake ----

void takeChannelName(Work* work, CONV* conversation, BufferAttribute serverName) {
  std::string_view name;
  // A partner need not send a server name, so a failed read is not reported and leaves the
  // conversation as it was.
  if (readToolkitText(work, conversation->SecureHandle, serverName, &name) != ok) return;
  const auto channel = channelOfServerName(work, name);
  if (!channel) return;
  // A name that maps to an empty channel clears the field but still sets the flag below.
  if (channel->empty())
    storeWithNuls(conversation->ChannelName, "");
  else
    setField(conversation->ChannelName, *channel);
  traceWithEcho(work, consoleTls, "ChannelName from SNI '%.20s'", conversation->ChannelName);
  // checkLabel reads this flag later and then accepts a channel label that differs from the
  // recorded one.
  conversation->Options2 |= convNamedByServerName;
}

// The partner may have wanted the certificate that the channel's label does not find.
std::string describeHandshake(Work* work, const CONV* conversation) {
  std::string call = "htv_secure_soc_init";
  // The label is looked up only when no default certificate may take its place. With a default
  // allowed, a missing label would not explain the failure.
  if (!state.AllowDefaultCert && lookUpLabel(work, conversation->CertificateLabel) == noSuchLabel)
    call = std::string("no certificate has the label ") + conversation->CertificateLabel +
           ", so none was presented; " + call;
  return call;
}

// Picks the status and the text that explain the failure best, then reports them.
std::int32_t reportFailedHandshake(Work* work, CONV* conversation, std::int32_t status) {
  std::int32_t error = 0;
  // The validation error is for the trace alone, so failing to read it changes nothing.
  if (cciHtvFuncs.AttributeGetNumericValue(work, conversation->SecureHandle, HTV_LAST_VALIDATION_ERROR,
                                           &error) == ok)
    traceWithEcho(work, consoleTls, "SSL last validation error was %d", error);
  // On a client thread the toolkit sees only a failed read or write, while our I/O has already
  // recorded that the connection was closed. This has to come before the next test, so that the
  // new status counts as the partner's doing.
  if ((work->Flags & workClientThread) != 0 && status == inputOutputFailed &&
      pendingError(&conversation->Memory).Code == connectionClosed) {
    traceWithEcho(work, consoleTls, "Re-mapping socket closed reason code for client KXI");
    status = closedByPartner;
  }
  const bool isByPartner = status == noCommonSuite || status == badRecord || status == closedByPartner;
  return cciSslReportError(work, conversation, status,
                           isByPartner ? describeHandshake(work, conversation) : "htv_secure_soc_init");
}

// Prepares the socket, runs the handshake and settles its result. The caller closes the handle
// when this returns anything but 0.
std::int32_t shakeHands(Work* work, CONV* conversation, SocketEnd end) {
  const auto socket = socketAttributes(work, conversation);
  if (const auto result = prepare(socket, end); result != 0) return result;

  const ToolkitCallScope scope(work, conversation);
  // The flag covers the handshake alone and is cleared before the status is looked at, so a
  // failure does not leave it set. The changes are atomic because other threads may change other
  // bits of the word.
  sharedWord(conversation->SSLCF).fetch_or(convInHandshake);
  const auto status = cciHtvFuncs.SecureSocInit(work, socket.handle);
  sharedWord(conversation->SSLCF).fetch_and(~convInHandshake);
  // After a failure there is no name in use, so the requested one is read. The conversation can
  // then still be tied to a channel when the failure is reported.
  if (end == SocketEnd::inbound)
    takeChannelName(work, conversation,
                    status == ok ? HTV_SSL_EXTN_SERVERNAME_USED : HTV_SSL_EXTN_SERVERNAME_REQUEST);
  return status == ok ? judgeRevocation(socket, end) : reportFailedHandshake(work, conversation, status);
}

void leaveInitCount(const Work* work, CONV* conversation) {
  // The flag goes down together with the count, so a second call for the same conversation does
  // nothing.
  if (!hasOption(conversation, convInSslInitCount)) return;
  clearOption(conversation, convInSslInitCount);
  const std::lock_guard hold(SSLInitCountMutex);
  // The test keeps the unsigned count from wrapping from 0 to 4294967295.
  if (SSLInitCount > 0) --SSLInitCount;
  traceWithEcho(work, consoleTls, "Reduced SSLInitCount(%u)", SSLInitCount);
}

}  // namespace

// Either returns 0 with a working secure socket, or a failure with the handle gone. Callback data
// may remain after a failure, for the next attempt or cciSslCloseSecureSocket to delete.
std::int32_t cciSslOpenSecureSocket(Work* work, CONV* conversation, SocketEnd end) {
  FunctionTrace trace(componentCommunications, tlsOpenSecureSocket);
  cciSslCheckTrace(work, conversation);
  if (const auto result = openHandle(work, conversation); result != 0) return trace.result(result);
  const auto result = shakeHands(work, conversation, end);
  if (result == 0) return 0;
  // The result of this close is dropped, because the caller needs the reason why the handshake
  // failed.
  closeHandle(work, conversation);
  // cciSslCloseSecureSocket tests for null, so clearing the handle keeps it from being closed
  // twice.
  conversation->SecureHandle = nullptr;
  setOption(conversation, convBroken);  // without the handle, whatever else is sent would go in plain
  return trace.result(result);
}

// The outbound path: handshake and partner check in one go, since the channel is known from the
// start. The substate lasts until both are done.
std::int32_t cciSslSecureConversation(Work* work, CONV* conversation, ChannelDefinition** definition) {
  const ChannelSubstate substate(work, substateTlsHandshake);
  auto result = cciSslOpenSecureSocket(work, conversation, SocketEnd::outbound);
  if (result == 0) result = cciSslCheckPeerName(work, conversation, *definition, SocketEnd::outbound);
  if (result != 0) setOption(conversation, convBroken);  // a partner that is refused hears nothing
  return result;
}

// Also works for a conversation whose handshake failed or never took place: the count and the
// callback data are still cleaned up.
std::int32_t cciSslCloseSecureSocket(Work* work, CONV* conversation) {
  FunctionTrace trace(componentCommunications, tlsCloseSecureSocket);
  const auto status = conversation->SecureHandle == nullptr ? ok : closeHandle(work, conversation);
  leaveInitCount(work, conversation);
  // Deleted only after the handle is closed, because the toolkit was given this pointer. The
  // exchange leaves null behind, so closing again deletes nothing.
  delete std::exchange(conversation->CallbackData, nullptr);
  // Reported last, so that a failed close does not skip the clean-up.
  return trace.result(cciSslReportError(work, conversation, status, "htv_secure_soc_close"));
}

}  // namespace kx
