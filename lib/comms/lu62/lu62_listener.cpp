/*
 * Waits for an inbound LU 6.2 conversation, finds out who is calling and passes the conversation
 * on through the configuration record; it also starts the responder and the listener program. A
 * listen checks the TP name, prepares CPI-C once per process, specifies the name, accepts and then
 * names the caller, in that order. The identifier lives in the listener's block only during these
 * steps. It then moves to AcceptedConversationId, from which cciLu62AcceptConversation takes it or
 * cciLu62DropAccepted ends it.
 */
#include <mutex>
#include <string>
#include <utility>

#include "lib/comms/lu62/cpic_calls.h"
#include "lib/comms/lu62/lu62_transport.h"
#include "lib/remote/inbound_conversation.h"
#include "lib/remote/listener/listener_claim.h"
#include "lib/remote/listener/listener_program.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"

namespace kx {
namespace {

constinit std::mutex listenerLock;
constinit bool ListenerCpicStarted = false;  // with listenerLock

std::int32_t prepareOnce(Work* work, CONV* conversation, TransportConfig* config) {
  const std::lock_guard hold(listenerLock);
  if (ListenerCpicStarted) return 0;
  if (const auto result = cclCreateListenerEvent(work, config); result != 0) return result;
  if (const auto result = startCpic(conversation, cpicListenerFailed); result != 0) return result;
  // Set only when both steps have succeeded. If startCpic fails, the next listen goes through the
  // creation of the event as well.
  ListenerCpicStarted = true;
  return 0;
}

std::int32_t reportListenerCall(CONV* conversation, const CpicOutcome& outcome) {
  // The name of the failed call goes into the text in parentheses, so a call named cmaccp shows up
  // as " (cmaccp)".
  return reportCall(conversation, cpicListenerFailed,
                    {cpicName, std::string(" (") + outcome.call + ")", outcome.code});
}

// Into the block. The identifier counts only after a success.
std::int32_t acceptNext(CONV* conversation) {
  CpicId id{};
  auto outcome = callCpic(cpicEntries.cmaccp, id.data());
  // A state check only means that no caller came in time, so the accept is repeated without a
  // limit until some other code arrives.
  while (outcome.code == CM_PROGRAM_STATE_CHECK) {
    xtr_parms("Retrying as no receive within timeout");
    outcome = callCpic(cpicEntries.cmaccp, id.data());
  }
  if (outcome.code == CM_OPERATION_INCOMPLETE) {
    // cmwait writes the final code of the accept over outcome.code, so the test below serves an
    // accept that ended at once and one that was waited for. A failure of the wait itself is
    // reported separately.
    if (const auto waited = callCpic(cpicEntries.cmwait, id.data(), &outcome.code); waited.failed())
      return reportListenerCall(conversation, waited);
    xtr_parms("cmaccp rc: %d", outcome.code);
  }
  if (outcome.failed()) return reportListenerCall(conversation, outcome);
  conversation->CpicConversationId = id;
  return 0;
}

std::int32_t nameCaller(CONV* conversation) {
  const auto outcome = extractPartnerName(conversation);
  xtr_parms("PeerName:%.21s", conversation->PeerName);
  if (!outcome.failed()) return 0;
  xtr_parms("cpic_return_code:%d", outcome.code);
  // No responder will take over a caller without a name, so the accepted conversation ends here.
  // The outcome was stored before, so the report still shows the code of the failed query.
  deallocate(&conversation->CpicConversationId, CM_DEALLOCATE_ABEND);
  return cciReportError2(&conversation->Memory, partnerNameUnknown,
                         {.number = {outcome.code}, .text = {{}, cpicName, "PeerName"}});
}

std::int32_t listenForCaller(Work* work, CONV* conversation, TransportConfig* config) {
  Lu62Settings& settings = config->Lu62;
  // A missing or unfit TP name is found before CPI-C is started or any state changes.
  if (const auto result = checkTpName(conversation, settings); result != 0) return result;
  xtr_parms("TpName:%.64s", settings.TpName);
  if (const auto result = prepareOnce(work, conversation, config); result != 0) return result;
  conversation->MaxSize = static_cast<std::uint32_t>(settings.MaxTranSize);
  if (const auto outcome = specifyTpName(conversation, settings); outcome.failed())
    return reportListenerCall(conversation, outcome);
  if (const auto result = acceptNext(conversation); result != 0) return result;
  if (const auto result = nameCaller(conversation); result != 0) return result;
  // The listener's block forgets it, else its free would end a responder's conversation.
  settings.AcceptedConversationId = std::exchange(conversation->CpicConversationId, noCpicConversation);
  return 0;
}

}  // namespace

std::int32_t cciLu62Listen(Work* work, CONV* conversation, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, lu62Listen);
  return trace.result(listenForCaller(work, conversation, config));
}

std::int32_t cciLu62StartResponder(Work* work, CONV* conversation, TransportConfig* config) {
  FunctionTrace trace(componentCommunications, lu62StartResponder);
  // The environment is read once, by the first responder of the process; later changes of the
  // variable have no effect.
  static const auto ResponderDelay = [] {
    std::int32_t seconds = 0;
    xcsGetEnvironmentInteger("KXSCHLDELAY", &seconds);
    return seconds;
  }();
  delayResponder(ResponderDelay);
  return trace.result(startResponder(work, conversation, config, cpicName));
}

std::int32_t cciLu62StartListener(Work* work, CONV* conversation, TransportConfig* config) {
  auto options = commonListenerOptions(*config, "LU62");
  // Without a TP name the option is left out altogether. With one, the whole field goes along at
  // its full size, not just the text in it.
  if (config->Lu62.TpName[0] != textUnset) {
    char name[sizeof config->Lu62.TpName];
    setField(name, fieldText(config->Lu62.TpName));
    addOption(&options, "-n", {name, sizeof name});
  }
  return startListenerProgram(work, conversation, options, cpicName);
}

}  // namespace kx
