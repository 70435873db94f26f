/*
 * Lets a listener claim a name made from its transport and address, so that a second listener for
 * the same address is refused. cclCreateListenerEvent builds the name and keeps the claim as a
 * descriptor in the transport record, where closeListenerEvent finds it again.
 */
#include "lib/remote/listener/listener_claim.h"

#include <unistd.h>

#include <cstdio>
#include <string>
#include <utility>

#include "lib/client/records/conversation_results.h"
#include "lib/remote/listener/remote_functions.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"

namespace kx {
namespace {

std::string hexadecimal(std::int32_t socketNumber) {
  // Room for four digits and the terminator. The cast cuts the number to 16 bits, so -1 gives
  // FFFF.
  char text[5];
  std::snprintf(text, sizeof text, "%hX", static_cast<unsigned short>(socketNumber));
  return text;
}

// What the name says of the address; empty for a transport that nobody knows.
std::string addressPart(const TransportConfig& config) {
  switch (config.TransportType) {
    case transportLu62: return "lu62." + std::string(fieldText(config.Lu62.TpName));
    case transportTcp:
      // Family 2, port 1414 and an empty local address give "tcp.2.1414.", so listeners on
      // different local addresses do not collide.
      return "tcp." + std::to_string(config.ListenFamily) + "." + std::to_string(config.Tcp.Port) + "." +
             std::string(fieldText(config.LocalAddress));
    case transportNetbios: return "netbios." + std::string(fieldText(config.Netbios.LocalName));
    case transportSpx: return "spx." + hexadecimal(config.Spx.Socket);
  }
  return {};
}

}  // namespace

std::int32_t cclCreateListenerEvent(Work* work, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, remoteCreateListenerEvent);
  const auto address = addressPart(*config);
  // Every known transport puts at least its prefix in the name, so empty can only mean an unknown
  // one.
  if (address.empty()) {
    xcsFFSTSFn({"listener_claim", __LINE__}, componentCommunications, remoteCreateListenerEvent, 1,
               internalError, {.number = {config->TransportType}, .text = {}});
    return trace.result(internalError);
  }

  // Comes first, so that the record's own earlier claim does not stand in the way of the new one.
  closeListenerEvent(config);
  const int error = claimListenerName(("Global\\kxm.lsr." + address).c_str(), &config->ListenerEvent);
  xtr_parms("hEvent: %d, dwLastError: %d", config->ListenerEvent, error);
  if (error == 0) return 0;
  if (error == listenerNameTaken)
    return trace.result(rrxError2(&work->Error, listenerRunsAlready, {.number = {error}, .text = {}}));
  return trace.result(
      rrxError2(&work->Error, communicationsFailed, {.number = {error, error}, .text = {"CreateEvent"}}));
}

void closeListenerEvent(TransportConfig* config) {
  // Leaves -1 behind, so a second call closes nothing. Descriptor 0 counts as a claim.
  const int event = std::exchange(config->ListenerEvent, -1);
  if (event >= 0) close(event);
}

}  // namespace kx
