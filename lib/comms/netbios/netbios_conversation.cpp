// The start and the end of a conversation over NetBIOS.
#include <algorithm>
#include <utility>

#include "lib/client/records/channel_substate.h"
#include "lib/comms/arriving_segment.h"
#include "lib/comms/netbios/netbios_commands.h"
#include "lib/comms/netbios/netbios_transport.h"
#include "lib/comms/peer_name.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// Retries come on top of the first call, so there are at most 6 calls with 15 seconds of pauses
// between them.
constexpr int mostCallRetries = 5;
constexpr unsigned callRetryPause = 3;  // seconds

void takeSession(CONV* conversation, const NetbiosSettings& settings, std::uint8_t session) {
  conversation->SessionNumber = session;
  // The adapter is kept in the block because later sends, receives and the hang-up get no
  // configuration.
  conversation->AdapterNumber = settings.AdapterNum;
  // The length in a control block has 16 bits, so the configured maximum is capped to what such a
  // count can hold.
  conversation->MaxSize = static_cast<std::uint32_t>(std::min(settings.MaxTranSize, largestShortCount));
}

std::int32_t prepareAdapter(CONV* conversation, const NetbiosSettings& settings) {
  const auto code = cciNetbiosReset(settings);
  // The name is added after the reset, which would otherwise remove it again.
  if (code == netbiosOk) return addLocalName(conversation, settings, netbiosName);
  if (cciNetbiosMapRc(code, true) == adapterNotPrepared)
    return cciReportError2(&conversation->Memory, adapterNotPrepared,
                           {.number = {code}, .text = {{}, netbiosName}});
  return reportCall(conversation, communicationsFailed, {netbiosName, " (Reset)", code});
}

std::uint8_t callOnce(Work* work, const TransportConfig* config, NCB* ncb) {
  // The substate lasts for one call only, so the pauses between retries do not count as
  // connecting.
  const ChannelSubstate substate(work, substateConnect);
  return cciNetbiosCall(ncb, config->Netbios, fieldText(config->ConnectionName));
}

std::int32_t callPartner(Work* work, const TransportConfig* config, CONV* conversation) {
  NCB ncb;
  auto code = callOnce(work, config, &ncb);
  // Only netbiosNameNotAdded is worth another attempt; any other code, success included, ends the
  // loop at once.
  for (int retries = 0; code == netbiosNameNotAdded && retries < mostCallRetries; ++retries) {
    sleepSeconds(callRetryPause);
    code = callOnce(work, config, &ncb);
  }
  if (code == netbiosOk) {
    takeSession(conversation, config->Netbios, ncb.SessionNumber);
    return 0;
  }
  if (code == netbiosNameNotAdded) xtr_parms("NetBIOS Call Retries expired");
  const auto mapped = cciNetbiosMapRc(code, true);
  // Only failures that concern the partner keep their own result. Thus 0x05 is reported as
  // hostNotAvailable, but 0x15, which maps to addressNotValid, as communicationsFailed.
  const bool isOfPartner = mapped == hostUnreachable || mapped == hostNotAvailable;
  return reportCall(conversation, isOfPartner ? mapped : communicationsFailed,
                    {netbiosName, " (Call)", code, conversation->PeerName});
}

}  // namespace

std::int32_t cciNetbiosInitiateConversation(Work* work, TransportConfig* config, CONV* conversation,
                                            std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, netbiosInitiateConversation);
  // The name is set before the first step that can fail, as the reports of addLocalName and
  // callPartner quote it.
  setPeerName(conversation, fieldText(config->ConnectionName));
  auto result = checkLocalName(conversation, config->Netbios);
  // The steps run, if at all, before prepareAdapterOnce returns, so capturing by reference is
  // sound. If the adapter is ready already, they are skipped.
  if (result == 0) result = prepareAdapterOnce([&] { return prepareAdapter(conversation, config->Netbios); });
  if (result == 0) result = callPartner(work, config, conversation);
  return trace.result(flagFailure(result, transferState));
}

std::int32_t cciNetbiosAcceptConversation(Work*, TransportConfig* config, CONV* conversation) {
  FunctionTrace trace(componentCommunications, netbiosAcceptConversation);
  takeSession(conversation, config->Netbios,
              static_cast<std::uint8_t>(std::exchange(config->AcceptedHandle, noSocket)));
  setPeerName(conversation, fieldText(config->ConnectionName));
  return 0;
}

void cciNetbiosDropAccepted(TransportConfig* config) {
  // The record forgets the session first, so dropping twice hangs up only once.
  const auto session = std::exchange(config->AcceptedHandle, noSocket);
  if (session != noSocket) cciNetbiosHangUp(config->Netbios.AdapterNum, static_cast<std::uint8_t>(session));
}

std::int32_t cciNetbiosFreeConversation(Work*, CONV* conversation, std::uint32_t) {
  FunctionTrace trace(componentCommunications, netbiosFreeConversation);
  // The block gives up its session number as it hangs up. The options make no difference, and the
  // code of the hang-up is not passed on.
  cciNetbiosHangUp(conversation->AdapterNumber, std::exchange(conversation->SessionNumber, 0));
  return 0;
}

std::int32_t cciNetbiosSetBuffers(Work*, CONV*, SocketBufferKind) {
  return tracedNullFunction<netbiosSetBuffers>();
}

std::int32_t cciNetbiosGetUniversalAddress(Work*, CONV*, char[partnerNameLength]) {
  return tracedNullFunction<netbiosGetUniversalAddress>();
}

}  // namespace kx
