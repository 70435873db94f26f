/*
 * Waits for NetBIOS callers, and starts the programs that answer them or listen for them. The wait
 * checks the local name, has the adapter made ready, then repeats the listen command until a
 * caller is there. The session number and the caller's name are left in the TransportConfig, from
 * which the three entry points also take their settings.
 */
#include <cstdlib>

#include "lib/comms/netbios/netbios_commands.h"
#include "lib/comms/netbios/netbios_transport.h"
#include "lib/comms/peer_name.h"
#include "lib/remote/inbound_conversation.h"
#include "lib/remote/listener/listener_claim.h"
#include "lib/remote/listener/listener_program.h"
#include "platform/channel/channel_environment.h"
#include "platform/common/text.h"
#include "platform/utilities/listener_parameters.h"

namespace kx {
namespace {

constexpr unsigned listenRetryPause = 60;  // seconds
constexpr std::string_view listenersSpelling = "NetBios";

// A failed step returns its result and the later ones are left out. The reset comes before the
// name, because a NetBIOS reset clears the adapter's name table.
std::int32_t prepareToListen(Work* work, CONV* conversation, TransportConfig* config) {
  const NetbiosSettings& settings = config->Netbios;
  if (const auto result = cclCreateListenerEvent(work, config); result != 0) return result;
  zupSetListenerParms(transportNetbios, {.adapter = settings.AdapterNum,
                                         .names = settings.NumNames,
                                         .sessions = settings.NumSess,
                                         .commands = settings.NumCmds});
  if (const auto code = cciNetbiosReset(settings); code != netbiosOk)
    return reportCall(conversation, communicationsFailed, {listenersSpelling, " (Reset)", code});
  return addLocalName(conversation, settings, listenersSpelling);
}

}  // namespace

std::int32_t cciNetbiosListen(Work* work, CONV* conversation, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, netbiosListen);
  // No caller is known yet, so the local name stands where the partner's will be.
  setPeerName(conversation, fieldText(config->Netbios.LocalName));
  auto result = checkLocalName(conversation, config->Netbios);
  if (result == 0) result = prepareAdapterOnce([&] { return prepareToListen(work, conversation, config); });
  if (result != 0) return trace.result(result);

  // Success is the only way out of the loop: a failed listen is not reported, but tried again
  // after the pause.
  NCB ncb;
  while (cciNetbiosListenNcb(&ncb, config->Netbios) != netbiosOk) sleepSeconds(listenRetryPause);
  config->AcceptedHandle = ncb.SessionNumber;
  // CallName is a field of fixed width that need not have a terminator, so its size goes along.
  setField(config->ConnectionName, {ncb.CallName, sizeof ncb.CallName});
  return 0;
}

std::int32_t cciNetbiosStartResponder(Work* work, CONV* conversation, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, netbiosStartResponder);
  char delay[20];
  // atoi gives 0 for a text that does not begin with a number.
  if (cccGetEnv("KXSCHLDELAY", delay, sizeof delay) != nullptr) delayResponder(std::atoi(delay));
  return trace.result(startResponder(work, conversation, config, netbiosName));
}

std::int32_t cciNetbiosStartListener(Work* work, CONV* conversation, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, netbiosStartListener);
  auto options = commonListenerOptions(*config, "NETBIOS");
  // Without a local name the program is started without -l.
  if (config->Netbios.LocalName[0] != textUnset) {
    char name[20];
    setField(name, fieldText(config->Netbios.LocalName));
    addOption(&options, "-l", {name, sizeof name});
  }
  return trace.result(startListenerProgram(work, conversation, options, netbiosName));
}

}  // namespace kx
