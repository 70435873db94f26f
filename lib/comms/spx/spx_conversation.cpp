// The start and the end of a conversation over SPX. A socket that was made stays in the block, whatever
// fails, until the block is freed.
#include <sys/ioctl.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "lib/client/records/channel_substate.h"
#include "lib/comms/arriving_segment.h"
#include "lib/comms/peer_name.h"
#include "lib/comms/spx/spx_address.h"
#include "lib/comms/spx/spx_sockets.h"
#include "lib/comms/spx/spx_transport.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// When sockets or buffers have run out, two reports are made, and the second one gives the result.
// The error is read once, before another call can replace it.
std::int32_t makeSocket(CONV* conversation) {
  conversation->Socket = newSpxSocket();
  if (conversation->Socket != noSocket) return 0;
  const auto error = winsock.WSAGetLastError();
  if (error == socketTooManyOpen || error == socketNoBuffers)
    reportCall(conversation, noFreeSockets, {spxName, {}, error});
  return reportCall(conversation, communicationsFailed, {spxName, " (socket)", error});
}

// The transfers rely on recv and send to wait. On a nonblocking socket a call that has to wait
// would come back with an error and be reported as a failure.
std::int32_t makeBlocking(CONV* conversation) {
  std::uint32_t nonBlocking = 0;
  if (winsock.ioctlsocket(conversation->Socket, FIONBIO, &nonBlocking) == 0) return 0;
  return reportSocketCall(conversation, " (ioctlsocket)");
}

void applySettings(CONV* conversation, const SpxSettings& settings) {
  // A MaxTranSize above largestShortCount is cut down to it.
  conversation->MaxSize = static_cast<std::uint32_t>(std::min(settings.MaxTranSize, largestShortCount));
  // Without KeepAlive the socket keeps its default. Where the option is refused, that is only
  // traced and the conversation goes on.
  if (settings.KeepAlive <= 0) return;
  constexpr int on = 1;
  const bool active = winsock.setsockopt(conversation->Socket, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on) == 0;
  xtr_parms("SPX KEEPALIVE %s", active ? "active" : "not supported");
}

// Errors other than these four give the general code.
ResultCode failureOfConnect(std::int32_t error) {
  if (error == socketNetworkDown || error == socketNetworkUnreachable) return hostUnreachable;
  if (error == socketTimedOut || error == socketConnectionRefused) return hostNotAvailable;
  return communicationsFailed;
}

std::int32_t connectTo(Work* work, CONV* conversation, const IpxAddress& partner) {
  const ChannelSubstate substate(work, substateConnect);
  const auto* address = reinterpret_cast<const sockaddr*>(&partner);
  if (repeatInterrupted([&] { return winsock.connect(conversation->Socket, address, sizeof partner); }) == 0)
    return 0;
  const auto error = winsock.WSAGetLastError();
  // PeerName is filled up with blanks, so the insert is cut at the first dot, bracket or blank:
  // 10.1B(5E86) is reported as 10.
  const std::string_view name = conversation->PeerName;
  return reportCall(conversation, failureOfConnect(error),
                    {spxName, " (connect)", error, name.substr(0, name.find_first_of(".( "))});
}

// The name is stored first, because connectTo takes it from the conversation for its report. The
// address is parsed before a socket is made, so a wrong one fails without using a socket. Linger
// and the other settings follow once the connect has succeeded.
std::int32_t initiate(Work* work, const TransportConfig* config, CONV* conversation) {
  if (const auto result = startSpx(conversation); result != 0) return result;
  const auto name = fieldText(config->ConnectionName);
  setPeerName(conversation, name);
  const auto partner = parseSpxAddress(name, static_cast<std::uint16_t>(config->Spx.Socket));
  if (!partner) return cciReportError2(&conversation->Memory, addressNotValid, {.text = {name, spxName}});

  if (const auto result = makeSocket(conversation); result != 0) return result;
  if (const auto result = makeBlocking(conversation); result != 0) return result;
  if (const auto result = connectTo(work, conversation, *partner); result != 0) return result;
  lingerAtClose(conversation->Socket);
  applySettings(conversation, config->Spx);
  return 0;
}

// An accepted conversation has no name from its configuration, so the partner's address is asked
// of the socket and shown as text.
std::int32_t namePartner(CONV* conversation) {
  constexpr std::string_view call = " (getpeername)";
  sockaddr answer{};
  int length = sizeof answer;
  if (winsock.getpeername(conversation->Socket, &answer, &length) != 0)
    return reportSocketCall(conversation, call);
  // The answer is read as an IPX address below, so any other family has to be turned away first.
  // Its number takes the place of the error in the report.
  if (answer.sa_family != familyIpx)
    return reportCall(conversation, communicationsFailed, {spxName, call, answer.sa_family});
  const auto text = spxAddressText(ipxAddressIn(&answer));
  setPeerName(conversation, text);
  // Ends the name right behind the text, in place of the blanks from setPeerName. With 8 digits
  // for the network, a dot and 12 digits for the node that is position 21, which must lie within
  // partnerNameLength.
  conversation->PeerName[text.size()] = '\0';
  return 0;
}

// The name of the operation goes into the report, so each caller passes its own.
std::int32_t notSupported(CONV* conversation, std::string_view operation) {
  FunctionTrace trace(componentCommunications, spxNotSupported);
  return trace.result(
      cciReportError2(&conversation->Memory, operationNotSupported, {.text = {spxName, operation}}));
}

}  // namespace

std::int32_t cciSpxInitiateConversation(Work* work, TransportConfig* config, CONV* conversation,
                                        std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, spxInitiateConversation);
  return trace.result(flagFailure(initiate(work, config, conversation), transferState));
}

std::int32_t cciSpxAcceptConversation(Work*, TransportConfig* config, CONV* conversation) {
  FunctionTrace trace(componentCommunications, spxAcceptConversation);
  if (const auto result = startSpx(conversation); result != 0) return trace.result(result);
  // The socket moves from the record to the conversation. The record is left with noSocket, so
  // cciSpxDropAccepted cannot close it as well. If startSpx has failed above, the socket still
  // belongs to the record.
  conversation->Socket = std::exchange(config->AcceptedHandle, noSocket);
  if (const auto result = makeBlocking(conversation); result != 0) return trace.result(result);
  applySettings(conversation, config->Spx);
  return trace.result(namePartner(conversation));
}

// Closes an accepted socket that no conversation has taken over. A second call finds noSocket and
// does nothing.
void cciSpxDropAccepted(TransportConfig* config) {
  const int socket = std::exchange(config->AcceptedHandle, noSocket);
  if (socket != noSocket) winsock.closesocket(socket);
}

std::int32_t cciSpxFreeConversation(Work*, CONV* conversation, std::uint32_t options) {
  FunctionTrace trace(componentCommunications, spxFreeConversation);
  // An abnormal end is refused before anything is closed, and without a report.
  if ((options & freeAbnormally) != 0) return trace.result(operationNotSupported);
  // Without freeClosesSocket the socket stays open and in the block. The exchange keeps a repeated
  // free from closing the same number twice, when it might already belong to another socket.
  if ((options & freeClosesSocket) != 0 && conversation->Socket != noSocket)
    winsock.closesocket(std::exchange(conversation->Socket, noSocket));
  return 0;
}

std::int32_t cciSpxSetBuffers(Work*, CONV* conversation, SocketBufferKind) {
  return notSupported(conversation, "cciSpxSetBuffers");
}

std::int32_t cciSpxGetNameandAddress(Work*, CONV* conversation, char[partnerNameLength + 1]) {
  return notSupported(conversation, "cciSpxGetNameandAddress");
}

std::int32_t cciSpxGetUniversalAddress(Work*, CONV* conversation, char[partnerNameLength]) {
  return notSupported(conversation, "cciSpxGetUniversalAddress");
}

}  // namespace kx
