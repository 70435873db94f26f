// The start and the end of a conversation over LU 6.2.
#include <mutex>
#include <utility>

#include "lib/client/records/channel_substate.h"
#include "lib/comms/lu62/cpic_calls.h"
#include "lib/comms/lu62/lu62_transport.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// Held for the whole of startCpic, so a second thread waits until a start in progress has ended
// and then sees its outcome in CpicStarted.
constinit std::mutex startLock;
constinit bool CpicStarted = false;  // with startLock

// Up to the first blank; empty for a field that is not set.
template <std::size_t size>
std::string_view firstWord(const char (&field)[size]) {
  // A field whose first character is textUnset yields an empty view without being read further.
  // Without a blank, find returns npos and substr keeps the whole text: "ABC DEF" gives "ABC",
  // "ABC" stays "ABC", and a field that begins with a blank gives an empty view.
  const auto text = field[0] == textUnset ? std::string_view() : fieldText(field);
  return text.substr(0, text.find(' '));
}

// The block is no conversation any more; its owner still frees it.
std::int32_t giveUp(Work* work, CONV* conversation, std::int32_t failure) {
  // The result of the free is dropped on purpose: the caller gets the failure that led here, not
  // what became of the clean-up.
  conversation->EyeCatcher[0] = '?';
  conversation->Transport.FreeConversation(work, conversation, sessionEndFreeOptions);
  return failure;
}

std::int32_t namePartner(CONV* conversation) {
  if (const auto outcome = extractPartnerName(conversation); outcome.failed())
    return reportCpicCall(conversation, communicationsFailed, outcome);
  xtr_parms("PLU Name = %20.20s", conversation->PeerName);
  return 0;
}

// ---- Outbound ----

std::int32_t startOnce(CONV* conversation) {
  const std::lock_guard hold(startLock);
  const auto result = CpicStarted ? 0 : startCpic(conversation, communicationsFailed);
  // A failed start leaves the flag false, so the next conversation tries again. After a success
  // the result is 0 without a call, and the flag stays true.
  CpicStarted = result == 0;
  return result;
}

// An empty destination leaves it to the calls that follow where the conversation goes.
std::int32_t initialise(CONV* conversation, std::string_view destination) {
  char name[symbolicDestinationLength];
  setField(name, destination);
  // The identifier is collected in a local and reaches the block only after success, so a failed
  // cminit leaves the block's identifier as it was.
  CpicId id{};
  const auto outcome = callCpic(cpicEntries.cminit, id.data(), name);
  // This code has to be picked out before the general test below, which would report it as
  // addressNotValid and lose the system error that tells why CPI-C could not work.
  if (outcome.code == CM_PRODUCT_SPECIFIC_ERROR)
    return cciReportError2(
        &conversation->Memory, cpicNotPrepared,
        {.number = {outcome.code, outcome.systemError}, .text = {destination, cpicName, "errno"}});
  if (outcome.failed()) return reportCpicCall(conversation, addressNotValid, outcome, destination);
  conversation->CpicConversationId = id;
  return 0;
}

// An empty text is not set.
template <typename Function>
CpicOutcome setText(const CpicEntry<Function>& entry, const CONV* conversation, std::string_view text) {
  // No call is made, so whatever cminit put in place for this value stays in force. The outcome
  // still carries the entry's name and counts as a success for the chains in setDestination and
  // setSecurity.
  if (text.empty()) return {entry.name, CM_OK, 0};
  // The text is a view without a terminator, so CPI-C needs the length, and it takes it by address
  // like its other parameters.
  const auto length = static_cast<std::int32_t>(text.size());
  return callCpic(entry, conversation->CpicConversationId.data(), text.data(), &length);
}

std::int32_t setDestination(CONV* conversation, const TransportConfig* config) {
  // Mode name, partner LU name and TP name are set in turn, each only if the one before succeeded,
  // so the outcome that is reported belongs to the first call that failed. Only the first word of
  // each field counts.
  auto outcome = setText(cpicEntries.cmsmn, conversation, firstWord(config->Lu62.ModeName));
  if (!outcome.failed())
    outcome = setText(cpicEntries.cmspln, conversation, firstWord(config->ConnectionName));
  if (!outcome.failed()) outcome = setText(cpicEntries.cmstpn, conversation, firstWord(config->Lu62.TpName));
  return outcome.failed() ? reportCpicSetting(conversation, outcome) : 0;
}

std::int32_t setSecurity(CONV* conversation, const Lu62Settings& settings) {
  const auto user = firstWord(settings.UserIdentifier);
  // The user alone decides the type: without one, the conversation asks for no security and a
  // configured password is ignored.
  const auto type = user.empty() ? XC_SECURITY_NONE : XC_SECURITY_PROGRAM;
  // The type goes first because CPI-C takes a user and a password only for a conversation whose
  // security type is already program.
  auto outcome = callCpic(cpicEntries.xcscst, conversation->CpicConversationId.data(), &type);
  if (!outcome.failed() && !user.empty()) {
    xtr_parms("SNA userid is %.*s", static_cast<int>(user.size()), user.data());
    outcome = setText(cpicEntries.xcscsu, conversation, user);
    if (!outcome.failed()) outcome = setText(cpicEntries.xcscsp, conversation, firstWord(settings.Password));
  }
  return outcome.failed() ? reportCpicCall(conversation, communicationsFailed, outcome) : 0;
}

// Without a TP name, the connection name stands for side information, which may know the user too.
std::int32_t prepare(CONV* conversation, const TransportConfig* config) {
  const bool namesProgram = !firstWord(config->Lu62.TpName).empty();
  // With a TP name, the conversation starts from an empty destination and setDestination supplies
  // the rest. Without one, the connection name is itself the symbolic destination, and
  // setDestination is skipped so that it does not override the side information.
  auto result =
      initialise(conversation, namesProgram ? std::string_view() : fieldText(config->ConnectionName));
  if (result == 0 && namesProgram) result = setDestination(conversation, config);
  // With side information and no configured user, security is left alone: setSecurity would set
  // XC_SECURITY_NONE over what the side information holds.
  if (result == 0 && (namesProgram || !firstWord(config->Lu62.UserIdentifier).empty()))
    result = setSecurity(conversation, config->Lu62);
  return result;
}

std::int32_t allocate(Work* work, CONV* conversation, const TransportConfig* config) {
  // The substate covers the cmallc call, which can take long, and ends with this function.
  const ChannelSubstate substate(work, substateConnect);
  const auto outcome = callCpic(cpicEntries.cmallc, conversation->CpicConversationId.data());
  if (!outcome.failed()) return 0;
  auto failure = cciLu62MapRc(outcome.code, true);
  // The general mapping is adjusted to an allocation. An internalError becomes addressNotValid,
  // and a sendFailed becomes communicationsFailed, since no data has been sent at this point.
  if (failure == internalError) failure = addressNotValid;
  if (failure == sendFailed) failure = communicationsFailed;
  return reportCpicCall(conversation, failure, outcome, fieldText(config->ConnectionName));
}

std::int32_t initiate(Work* work, const TransportConfig* config, CONV* conversation) {
  if (const auto result = startOnce(conversation); result != 0) return result;
  // In CPI-C the side that allocates the conversation has the first turn to send, so the first
  // send need not wait in awaitTurn.
  conversation->SendState = 1;
  if (const auto result = prepare(conversation, config); result != 0) return result;
  if (const auto result = allocate(work, conversation, config); result != 0) return result;
  conversation->MaxSize = static_cast<std::uint32_t>(config->Lu62.MaxTranSize);
  // The conversation is allocated by now, so a failure to learn the partner's name has to end it,
  // which giveUp does.
  const auto result = namePartner(conversation);
  return result == 0 ? 0 : giveUp(work, conversation, result);
}

// ---- Inbound ----

std::int32_t awaitAccept(CONV* conversation) {
  // cmwait yields two codes: its own, and through this variable that of the accept it waited for.
  // Both must be good, and both go into the report, as either may be the cause.
  std::int32_t accepted = CM_OK;
  const auto waited = callCpic(cpicEntries.cmwait, conversation->CpicConversationId.data(), &accepted);
  if (!waited.failed() && accepted == CM_OK) return 0;
  return cciReportError2(&conversation->Memory, communicationsFailed,
                         {.number = {accepted, waited.code}, .text = {" (cmaccp/cmwait)", cpicName}});
}

std::int32_t acceptCaller(CONV* conversation, const Lu62Settings& settings) {
  if (const auto result = checkTpName(conversation, settings); result != 0) return result;
  // The TP name has to be known to CPI-C before cmaccp, which takes only callers of the names
  // specified.
  auto outcome = specifyTpName(conversation, settings);
  if (outcome.failed()) return reportCpicCall(conversation, communicationsFailed, outcome);
  outcome = callCpic(cpicEntries.cmaccp, conversation->CpicConversationId.data());
  // An incomplete operation is no failure: the accept is still outstanding, and awaitAccept
  // completes it. The test therefore comes before the one for failures.
  if (outcome.code == CM_OPERATION_INCOMPLETE) return awaitAccept(conversation);
  return outcome.failed() ? reportCpicCall(conversation, communicationsFailed, outcome) : 0;
}

}  // namespace

std::int32_t cciLu62InitiateConversation(Work* work, TransportConfig* config, CONV* conversation,
                                         std::uint32_t* transferState) {
  FunctionTrace trace(componentCommunications, lu62InitiateConversation);
  work->Flags |= workInTransportCall;
  return trace.result(flagFailure(initiate(work, config, conversation), transferState));
}

std::int32_t cciLu62AcceptConversation(Work* work, TransportConfig* config, CONV* conversation) {
  FunctionTrace trace(componentCommunications, lu62AcceptConversation);
  work->Flags |= workInTransportCall;
  // Ownership moves from the record to the block. The record is left with noCpicConversation, so a
  // later cciLu62DropAccepted does not end a conversation that is in use here.
  conversation->CpicConversationId = std::exchange(config->Lu62.AcceptedConversationId, noCpicConversation);
  if (conversation->CpicConversationId == noCpicConversation) {
    // No conversation exists yet, so this failure returns without giveUp; from acceptCaller on,
    // giveUp cleans up.
    if (const auto result = startCpic(conversation, communicationsFailed); result != 0)
      return trace.result(result);
    if (const auto result = acceptCaller(conversation, config->Lu62); result != 0)
      return trace.result(giveUp(work, conversation, result));
  }
  conversation->MaxSize = static_cast<std::uint32_t>(config->Lu62.MaxTranSize);
  return trace.result(namePartner(conversation));
}

void cciLu62DropAccepted(TransportConfig* config) {
  // This is for a conversation that a listener accepted but no block has taken over. It ends
  // abnormally, as nobody is there to finish it in order.
  deallocate(&config->Lu62.AcceptedConversationId, CM_DEALLOCATE_ABEND);
}

std::int32_t cciLu62FreeConversation(Work*, CONV* conversation, std::uint32_t options) {
  FunctionTrace trace(componentCommunications, lu62FreeConversation);
  // After the partner's normal end, which receiveOnce notes in this flag, CPI-C no longer knows
  // the identifier, so it is forgotten before the deallocation below. The flag is cleared at the
  // same time.
  if (std::exchange(conversation->PartnerDeallocated, 0) != 0)
    conversation->CpicConversationId = noCpicConversation;
  // CPI-C allows a flushing deallocation only to the side that has the turn. With SendState 0 the
  // end is therefore abnormal whatever the options say; with SendState 1 it is so only if
  // freeAbnormally is set.
  const bool inOrder = conversation->SendState != 0 && (options & freeAbnormally) == 0;
  deallocate(&conversation->CpicConversationId, inOrder ? CM_DEALLOCATE_FLUSH : CM_DEALLOCATE_ABEND);
  return 0;
}

std::int32_t cciLu62SetBuffers(Work*, CONV*, SocketBufferKind) {
  return tracedNullFunction<lu62SetBuffers>();
}

std::int32_t cciLu62GetUniversalAddress(Work*, CONV*, char[partnerNameLength]) {
  return tracedNullFunction<lu62GetUniversalAddress>();
}

std::int32_t cciLu62InitProcess() {
  return tracedNullFunction<lu62InitProcess>();
}

std::int32_t cciLu62TermProcess() {
  return tracedNullFunction<lu62TermProcess>();
}

}  // namespace kx
