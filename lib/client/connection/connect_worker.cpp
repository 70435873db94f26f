/*
 * Carries out a connect from the caller's arguments to a connected record, or to a reason why
 * there is none. A single call object passes through a chain of steps: name and options are read,
 * exits may change them, a connection record is found or made, and the candidate channels are
 * tried in order of cost until one works. A step that answers false ends the chain, with the codes
 * already in place. The closing part runs in either case, also after an exception, and hands out
 * the handle, compares the TLS options, and keeps or drops the connection.
 */
#include "lib/client/connection/connect_worker.h"

#include <string.h>

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "lib/client/channels/channel_table.h"
#include "lib/client/connection/address_costs.h"
#include "lib/client/connection/application_definition.h"
#include "lib/client/connection/channel_candidates.h"
#include "lib/client/connection/channel_choice.h"
#include "lib/client/connection/channel_connect.h"
#include "lib/client/connection/connect_options.h"
#include "lib/client/connection/connection_activity.h"
#include "lib/client/connection/connection_functions.h"
#include "lib/client/connection/connection_lock.h"
#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/connection_sharing.h"
#include "lib/client/connection/connections.h"
#include "lib/client/connection/exit_context.h"
#include "lib/client/connection/saved_connect_options.h"
#include "lib/client/connection/transaction_monitor.h"
#include "lib/client/conversation/conversation_totals.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"
#include "platform/utilities/api_exit_verb_calls.h"
#include "platform/utilities/structure_lengths.h"

namespace kx {
namespace {

constexpr std::uint32_t historyConnect = 0x07;
constexpr ResultCode noChannelToQueueManager = resultCode(0x20009521);

// The state that the steps share, living as long as one connect. The pointers lead to the caller's
// variables, so a code set in one step is what later steps and the caller see.
struct ConnectCall {
  Work* work;
  const ConnectRequest& request;
  std::int32_t* hconn;
  LookupEntry** token;
  std::int32_t* compCode;
  std::int32_t* reason;

  // Ends with a zero while the exits may work on it. From settleOptions on it is padded with
  // blanks, the form that the work area and the record take over.
  char qmName[preconnectNameSize]{};
  KXCNO options{};  // the working copy: exits may change it
  std::uint32_t keptOptions = 0;
  PreconnectContext preconnect{};
  RKXC* connection = request.Connection;
  // Becomes false when rccCreateConnection finds a connection that is already connected. The
  // channel steps are then left out, and a failure does not delete the record.
  bool needsConnecting = request.Connection != nullptr;
  // Stays empty when the application gave no definition, or one that merely names a channel. The
  // candidates then come from elsewhere.
  std::unique_ptr<ChannelDefinition> definition{};  // the application's
  std::unique_ptr<TlsOptions> tls{};

  // Each step answers whether the connect goes on.
  bool refuse(std::int32_t why) {
    *compCode = KXCC_FAILED;
    *reason = why;
    return false;
  }
  // Turns the convention "0, or the reason" of the called functions into the answer of a step.
  bool accepted(std::int32_t why) { return why == 0 || refuse(why); }
  bool failed() const { return *compCode == KXCC_FAILED; }
};

// ---- The options and the name ----

// A name is all blank, for the default queue manager, or begins with something else.
bool isNameUsable(ConnectCall& call) {
  // Checked after reading and again after the exits. "   " and the empty name pass, " QM1" is
  // refused.
  const std::string_view name(call.qmName);
  return !name.starts_with(' ') || name.find_first_not_of(' ') == std::string_view::npos ||
         call.refuse(KXRC_QUEUE_MANAGER_NAME_INVALID);
}

bool readName(ConnectCall& call) {
  const char* given = call.request.QMgrName;
  if (given == nullptr) return call.refuse(KXRC_QUEUE_MANAGER_NAME_INVALID);
  // At most preconnectNameSize - 1 characters are taken, so the last byte keeps its zero and the
  // name can be read as a string. A longer name is cut without a refusal.
  std::copy_n(given, strnlen(given, preconnectNameSize - 1), call.qmName);
  if (!isNameUsable(call)) return false;
  // The name ends at its first blank, and all behind it becomes zero: "QM1 X" goes on as "QM1".
  std::fill(std::ranges::find(call.qmName, ' '), std::end(call.qmName), '\0');
  return true;
}

bool copyOptions(ConnectCall& call) {
  // From here on the steps read the copy. The application's own structure still tells whether
  // options were given, and in which version.
  if (zutCopyCno(call.request.Options, &call.options, call.compCode, call.reason) != 0) return false;
  if (call.request.Options == nullptr)
    call.options.Options = KXCNO_ALL_CONVERSATIONS_SHARE | KXCNO_HANDLE_SHARE_NONE;
  return true;
}

// While there is no connection yet. Its exits run in an ExitContextScope.
class ExitNestingScope {
 public:
  explicit ExitNestingScope(Work* work) : work_(work) { ++work_->ExitNesting; }
  ~ExitNestingScope() { --work_->ExitNesting; }
  ExitNestingScope(const ExitNestingScope&) = delete;
  ExitNestingScope& operator=(const ExitNestingScope&) = delete;

 private:
  Work* work_;
};

// They may change name and options, and bring channel definitions of their own.
bool callPreconnectExits(ConnectCall& call) {
  const ExitNestingScope nesting(call.work);
  // An exit can refuse in two ways, by its result or by the completion code, so both are looked
  // at. The name is checked last, because the exits had it in their hands.
  return zutPreconnect(&call.preconnect, reqKXInterface, call.qmName, &call.options, call.compCode,
                       call.reason) == 0 &&
         !call.failed() && isNameUsable(call);
}

bool settleOptions(ConnectCall& call) {
  const KXCNO* given = call.request.Options;
  // The version is lowered before the checks, and both come after the exits, so that what an exit
  // put into the copy is judged like the application's own choice.
  if (!call.accepted(rcafLowerCnoVersion(&call.options, given != nullptr ? given->Version : 0)) ||
      !call.accepted(checkConnectOptions(call.options.Options, &call.keptOptions)))
    return false;
  // An exit may have written over the last byte. The zero has to be back before the name is padded
  // and traced as a string.
  call.qmName[preconnectNameSize - 1] = '\0';
  xcsBlankPad(call.qmName, preconnectNameSize - 1);
  xtr_parms("QMGR is <%.48s>", call.qmName);
  std::memcpy(call.work->Identity, call.qmName, sizeof call.work->Identity);
  return true;
}

// ---- The connection record ----

bool findConnection(ConnectCall& call) {
  if (call.connection != nullptr) {
    // A connection that the caller brought keeps its options, except when a transaction is opened.
    // A record that is found or made here gets them through rccCreateConnection.
    if (call.request.TransactionOpen) call.connection->ConnectOptions = call.keptOptions;
  } else {
    call.connection =
        rccCreateConnection(call.work, call.qmName, call.keptOptions, call.request.TransactionOpen,
                            &call.needsConnecting, call.token, call.compCode, call.reason);
    if (call.connection == nullptr) return false;
    if (call.connection->TransactionMonitorNotified == 0)
      rcafCallBantCallback(call.connection, call.compCode, call.reason);
  }
  appendCallHistory(call.connection->History, {historyStart(historyConnect, call.work->Thread->threadNumber),
                                               static_cast<std::uint32_t>(call.options.Options)});
  return !call.failed();
}

// Notes in record and work area what the connect is about.
bool prepareConnection(ConnectCall& call) {
  // A connection that is already connected keeps the name and options it was connected with.
  if (!call.needsConnecting) return true;
  RKXC* connection = call.connection;
  std::memcpy(connection->ConnectName, call.qmName, sizeof connection->ConnectName);
  if (call.request.Application)
    call.work->Flags |= workConnectIndication;
  else
    call.work->Flags &= ~workConnectIndication;

  const KXCNO* given = call.request.Options;
  if (given == nullptr) rcafFreeSavedConnectOptions(connection);
  // A connect can be given the very options that the record saved, as the same address shows. They
  // are in place then and are not copied onto themselves.
  const bool isSaved = connection->SavedOptions != nullptr && given == &connection->SavedOptions->Options;
  return given == nullptr || isSaved ||
         call.accepted(rcafCopyConnectOptions(call.work, connection, call.options));
}

bool callApiExits(ConnectCall& call) {
  RKXC* connection = call.connection;
  // Opening a transaction is no KXCONN of the application, so its exits are not called for it.
  if (call.request.TransactionOpen || !areExitsDue(*connection, KXAXV_CONN)) return true;
  // The exits get the address of this pointer and may make it point elsewhere. It is null when the
  // application gave no options, so that the exits see the same call.
  KXCNO* options = call.request.Options != nullptr ? &call.options : nullptr;
  std::int32_t suppress = 0;
  const auto callExits = [&] {
    const ExitContextScope context(call.work, connection);
    return zutCallApiExitsBeforeConn(&connection->ApiExits, call.request.QMgrName, &options, call.hconn,
                                     call.compCode, call.reason, &suppress);
  };
  // An exit that suppresses the connect ends it here without a reason of this step: the codes stay
  // as the exit call left them.
  if (callExits() != 0 || suppress != 0) return false;
  // An exit may lead to options of its own.
  return options == nullptr || options == &call.options ||
         zutCopyCno(options, &call.options, call.compCode, call.reason) == 0;
}

// ---- The channel ----

bool copyDefinition(ConnectCall& call) {
  // Once this step has passed, a definition that names a channel or receives its name has an
  // address. connectOverCandidates follows ClientConnPtr for these options without asking again.
  const KXCNO& options = call.options;
  if (options.ClientConnPtr == nullptr) {
    return !namesChannelOnly(options) || call.refuse(KXRC_CHANNEL_DEFINITION_INVALID);
  }
  if (options.ClientConnOffset != 0) return call.refuse(KXRC_CHANNEL_DEFINITION_GIVEN_TWICE);
  return namesChannelOnly(options) ||
         rccvCopyChannelDef(call.work, *options.ClientConnPtr, &call.definition) == 0 ||
         call.refuse(KXRC_CHANNEL_DEFINITION_INVALID);
}

bool copyTlsOptions(ConnectCall& call) {
  const KXCNO& options = call.options;
  if (options.TlsConfigPtr == nullptr) return true;
  if (options.TlsConfigOffset != 0) return call.refuse(KXRC_TLS_OPTIONS_GIVEN_TWICE);
  // The copy belongs to the call, and the session gets no more than a pointer to it. That is why
  // settleConnection takes the pointer away again.
  return call.accepted(rccvCopySCO(*options.TlsConfigPtr, &call.tls));
}

// "*QM1" takes the channels of QM1, whatever queue manager is behind them.
std::string_view nameForCandidates(const ConnectCall& call) {
  const auto name = fieldText(call.qmName);
  return name.starts_with('*') ? name.substr(1) : name;
}

bool findCandidates(ConnectCall& call, CandidateList* list) {
  // The first source that has something wins: the application's definition, then the definitions
  // of the preconnect exits, then the channel table. The sources are not mixed.
  if (call.definition != nullptr) {
    *list = rcafBuildListFromChannelDef(*call.definition);
    return true;
  }
  if (call.preconnect.Count > 0)
    return call.accepted(rcafBuildListFromPreconnect(call.work, call.preconnect, list));
  return call.accepted(findTableCandidates(call.work, nameForCandidates(call), call.options, list));
}

bool tryCandidate(ConnectCall& call, const rcafCHANNELLIST& list, const ChannelDefinition& definition) {
  xtr_parms("SELECT CHANNEL <%.20s>", definition.Cd.ChannelName);
  rccForgetLoss(call.connection);
  const ChannelConnect connect{.Options = &call.options,
                               .Candidates = list,
                               .TlsOptions = call.tls != nullptr ? &call.tls->Options : nullptr,
                               .Application = call.definition.get(),
                               .TransactionOpen = call.request.TransactionOpen};
  // The codes may still hold the failure of the candidate before, and the answer is read from
  // them. So the loop relies on this call to set both anew when it succeeds.
  rcafConnectChannel(call.work, call.connection, definition, connect, call.compCode, call.reason);
  return !call.failed();
}

// The list lacks a channel with the name that the application gave, or is empty.
void refuseWithoutChannel(ConnectCall& call, const rcafCHANNELLIST& list) {
  xtr_parms("No channel found");
  // Both cases end with the same reason. What differs is the message in the error record: no
  // channels for this queue manager, or none with the name asked for.
  if (list.Entries.empty()) {
    const auto qmName = nameForCandidates(call);
    rrxError2(&call.work->Error, noChannelToQueueManager,
              {.text = {list.TableName, qmName.empty() ? "'' (the name is blank)" : qmName}});
  } else {
    const auto& name = call.options.ClientConnPtr->ChannelName;
    rrxError2(&call.work->Error, noSuchDefinition, {.text = {fieldText(name), list.TableName}});
  }
  call.refuse(KXRC_QUEUE_MANAGER_NAME_INVALID);
}

std::string_view addressOf(const rcafCHANNELENTRY* candidate) {
  return fieldText(candidate->Definition.Cd.ConnectionName);
}

// Tries the candidates one after the other and stops at the first that connects. If none does, the
// codes of the last trial are the answer. With no candidates the refusal is already set, and
// sorting and loop have nothing to do.
void connectOverCandidates(ConnectCall& call, const rcafCHANNELLIST& list) {
  const std::int32_t use = call.options.Options;
  const bool isNamed = (use & KXCNO_DEFINITION_SELECTS_CHANNEL) != 0;
  std::vector<rcafCHANNELENTRY*> candidates;
  if (!isNamed)
    candidates = rcafSelectChannels(call.work, list);
  else if (auto* named = rcafFindSpecificChannel(list, call.options.ClientConnPtr->ChannelName))
    candidates = {named};

  if (candidates.empty()) refuseWithoutChannel(call, list);
  AddressCosts unknown;
  AddressCosts& costs = call.request.Costs != nullptr ? *call.request.Costs : unknown;
  const auto costOf = [&](const rcafCHANNELENTRY* one) { return costs.of(addressOf(one)); };
  // Has to be asked before the sort, after which it would be false in any case.
  costs.ChangedOrder = !std::ranges::is_sorted(candidates, {}, costOf);
  // Stable, so that addresses of equal cost keep the order of selection: A, B and C with costs 2,
  // 0 and 2 are tried as B, A, C.
  std::ranges::stable_sort(candidates, {}, costOf);
  // Connections that share sockets by a definition of the application's own stay together: where the first
  // one was refused, the others go only if no other address answers.
  const bool staysTogether =
      call.definition != nullptr && (call.connection->ConnectOptions & KXCNO_ALL_CONVERSATIONS_SHARE) != 0;
  for (rcafCHANNELENTRY* candidate : candidates) {
    costs.beginTrial(addressOf(candidate));
    const bool connected = tryCandidate(call, list, candidate->Definition);
    if (!connected) costs.endTrialInVain(staysTogether);
    // The entry outlives this trial in the list, so a success also clears an earlier failure. A
    // channel that was asked for by name leaves no note.
    if (!isNamed) candidate->FailureTime = connected ? 0 : xcsQueryTime();
    if (!connected) continue;
    // The options are a copy, but the definition they point to is not, so the name arrives there
    // directly.
    if ((use & KXCNO_DEFINITION_FOR_OUTPUT) != 0)
      std::ranges::copy(candidate->Definition.Cd.ChannelName, call.options.ClientConnPtr->ChannelName);
    return;
  }
}

// The order matters: the record is made with the name and options that the preconnect exits left,
// and the API exits need the record. Nothing behind needsConnecting runs for a connection that is
// already connected.
void connect(ConnectCall& call) {
  if (!readName(call) || !copyOptions(call) || !callPreconnectExits(call) || !settleOptions(call) ||
      !findConnection(call) || !prepareConnection(call) || !callApiExits(call) || !call.needsConnecting)
    return;
  CandidateList list;
  if (copyDefinition(call) && copyTlsOptions(call) && findCandidates(call, &list))
    connectOverCandidates(call, *list);
}

// ---- The end ----

// The process has one TLS environment. A connect that finds it set up with other options is told so.
void checkTlsEnvironment(ConnectCall& call) {
  // The flag is cleared when the connect starts, so it speaks of this connect alone. Any other
  // reason, a warning too, takes precedence over this one.
  if (*call.reason != KXRC_NONE || (call.work->Flags & workTlsExisted) == 0) return;
  const std::lock_guard lock(ConversationCountMutex);
  const KXSCO* environment = conversationTotals.SavedSslOptions;
  // If one side has no options, the two agree only when the other has none either. A connect
  // without TLS options therefore gets the warning when the environment was set up with some.
  const bool same = call.tls == nullptr || environment == nullptr
                        ? (call.tls == nullptr) == (environment == nullptr)
                        : rcafSameTlsOptions(call.tls->Options, *environment);
  if (same) return;
  *call.compCode = KXCC_WARNING;
  *call.reason = KXRC_TLS_ALREADY_INITIALISED;
}

void handOutIdentifiers(ConnectCall& call) {
  const bool connected = !call.failed() && call.connection != nullptr;
  *call.hconn = connected ? call.connection->Hconn : KXHCONN_NONE;
  KXCNO* given = call.request.Options;
  // The field exists from version 5 on. Writing it into an older structure would go past the
  // application's memory.
  if (connected && given != nullptr && given->Version >= 5)
    std::ranges::copy(call.options.ConnectionId, given->ConnectionId);
}

// A connection that was there before this connect stays, and so does one that is being re-established.
void dropConnection(ConnectCall& call) {
  // Decides what becomes of the record after a failed connect. One that needed connecting is
  // deleted, while one that was found connected merely loses the hold of this thread.
  if (call.request.Connection != nullptr && (call.connection->Flags & connReconnecting) != 0) return;
  if (call.needsConnecting) rccDeleteConnection(call.work, call.connection);
  // The token is emptied in the same step, so the caller has nothing left that it could release a
  // second time.
  rccReleaseConnection(call.work, call.connection, std::exchange(*call.token, nullptr));
  call.connection = nullptr;
}

// The history entry and the end of connecting come before a possible drop, since the record may be
// gone afterwards.
void settleConnection(ConnectCall& call) {
  RKXC* connection = call.connection;
  if (RSES* session = rccCurrentSession(call.work, connection); session != nullptr && call.needsConnecting)
    session->TlsOptions = nullptr;  // they end with this connect
  appendCallHistory(connection->History, {historyEnd(historyConnect, *call.compCode, *call.reason),
                                          static_cast<std::uint32_t>(*call.hconn)});
  if (!call.request.TransactionOpen) rccEndConnecting(connection, !call.failed());
  if (call.failed()) return dropConnection(call);
  xtr_parms("Name:<%.48s>", call.qmName);
  xtr_parms("pThread:%p xihTid:%u", static_cast<const void*>(call.work->Thread),
            call.work->Thread->threadNumber);
}

void traceData(std::string_view title, const void* data, std::size_t length) {
  xtr_text_api(componentClient, connectWorker, title);
  xtr_data_api(componentClient, connectWorker, data, length);
}

void traceOutcome(const ConnectCall& call) {
  if (!traceIsOn()) return;
  for (const char* line : {"__________", "KXCONN <<", "Name          : Input  Parm"})
    xtr_text_api(componentClient, connectWorker, line);
  traceData("Hconn:", call.hconn, sizeof *call.hconn);
  if (call.request.Options == nullptr)
    xtr_text_api(componentClient, connectWorker, "ConnectOpts: NULL");
  else
    traceData("ConnectOpts:", &call.options, nativeLength<KXCNO>(call.options.Version));
  traceData("Compcode:", call.compCode, sizeof *call.compCode);
  traceData("Reason:", call.reason, sizeof *call.reason);
  xtr_parms("KXI:KXCONN HConn=%08X rc=%08X", *call.hconn, *call.reason);
}

// Also runs when connect stopped early or threw, so each step copes with a missing connection. The
// handle is settled first because the history entry records it, and the TLS check comes before
// settleConnection so that its warning is recorded too.
void conclude(ConnectCall& call) {
  handOutIdentifiers(call);
  // The context was a source of channels, so it ends after the candidates have been tried.
  zutPreconnectTerm(&call.preconnect, reqKXInterface);
  checkTlsEnvironment(call);
  if (call.connection != nullptr) settleConnection(call);
  call.work->Flags &= ~workConnectIndication;
  rrxReportError(&call.work->Error);
  traceOutcome(call);
}

void traceCaller(const ConnectRequest& request) {
  const auto* connection = static_cast<const void*>(request.Connection);
  if (request.TransactionOpen)
    xtr_parms("Called by xa_open");
  else if (request.Options == nullptr)
    xtr_parms("Called by KXCONN pConn(%p)", connection);
  else
    xtr_parms("Called by KXCONNX pConn(%p) Cno(%p)", connection, static_cast<const void*>(request.Options));
}

}  // namespace

RKXC* rcafConnect(Work* work, const ConnectRequest& request, std::int32_t* hconn, LookupEntry** releaseToken,
                  std::int32_t* compCode, std::int32_t* reason) {
  FunctionTrace trace(componentClient, connectWorker);
  traceCaller(request);
  *compCode = KXCC_OK;
  *reason = KXRC_NONE;
  // Set anew during this connect if it applies. A value left from an earlier one would make
  // checkTlsEnvironment compare without cause.
  work->Flags &= ~workTlsExisted;
  ++work->Thread->verbDepth;
  KXHCONN unwanted = KXHCONN_NONE;
  ConnectCall call{work, request, hconn != nullptr ? hconn : &unwanted, releaseToken, compCode, reason};
  // An exception ends the steps but not the connect: the cleanup in conclude stands outside and
  // still runs.
  catchExceptions(compCode, reason, [&] { connect(call); });
  conclude(call);
  work->Thread->verbDepth = std::max(work->Thread->verbDepth - 1, 0);
  trace.result(*reason);
  return call.connection;
}

}  // namespace kx
