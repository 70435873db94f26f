/*
 * Starts a client session in four stages: prepare the record, open the conversation, negotiate,
 * and begin use. start runs them in this order and stops at the first failure; what exists by then
 * hangs from work->pSess, where rmsEndSession can find and free it. The negotiation is a loop in
 * which negotiate sends and receives while takeAnswer judges each segment and says through
 * NextFlow what follows. The caller's definition pointer goes down to the TLS handshake, which may
 * replace it, so later stages use session->Definition.
 */
#include "lib/client/session/session_start.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

#include "lib/client/conversation/conversation.h"
#include "lib/client/conversation/secure_dispatch.h"
#include "lib/client/exits/auto_definition_exit.h"
#include "lib/client/exits/channel_exits.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/records/session_functions.h"
#include "lib/client/records/session_results.h"
#include "lib/client/records/transport_config.h"
#include "lib/client/segments/remote_status.h"
#include "lib/client/segments/session_segments.h"
#include "lib/client/session/initial_data.h"
#include "lib/client/session/session_attributes.h"
#include "lib/client/session/tls_settings.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// Holds from makeConversation until beginUse puts the channel's own interval in its place.
constexpr std::int32_t negotiationTimeout = 120;  // as a heartbeat interval, in seconds
constexpr std::int32_t smallestKeyResetCount = 32768;
constexpr std::uint32_t longerSharedHeader = tshmLength - tshLength;
constexpr int mostExchanges = 10;

// ---- Before the conversation ----

void resetSession(RSES* session, ChannelDefinition* definition) {
  session->Definition = definition;
  session->Flags |= sessionStarted;
  session->Kind = sessionKindClient;
  // Stays 0 until the conversation is open, so that a start which fails earlier makes
  // rmsEndSession send no final status.
  session->ReceivedLast = 0;
  session->ProtocolLevel = proposedProtocolLevel;
  xcsSetTraceIdent(session->TraceId, 1);
}

// A session that is started again keeps its entry and only has the counters restarted; a new one
// gets an entry here, which later steps use without a check.
std::int32_t prepareStatusEntry(Work* work) {
  RSES* session = work->pSess;
  if (session->StatusEntry == nullptr)
    return rscAllocStatusEntry(session->Definition, &session->StatusEntry, work);
  restartCounters(session->StatusEntry);
  return 0;
}

// A cipher hides the password, too, if it is one.
bool hidesPasswords(const KXCD& definition) {
  // A cipher such as TLS_RSA_WITH_NULL_SHA256 authenticates without encrypting. Its name contains
  // NULL, so the password still needs protection of its own.
  return namesCipherSpec(definition) &&
         fieldText(definition.SSLCipherSpec).find("NULL") == std::string_view::npos;
}

// Sets or clears the flag explicitly in both cases, as the record may have been used before.
// proposePasswordProtection reads that flag and ClientRandom, so this has to be done before the
// negotiation.
std::int32_t preparePasswordProtection(Work* work) {
  RSES* session = work->pSess;
  const KXCD& definition = session->Definition->Cd;
  if (hidesPasswords(definition)) {
    session->PasswordProtection = protectionNone;
    session->Flags &= ~sessionPasswordProtection;
    xtr_parms("ProtAlg not required for SSL/TLS CipherSpec '%.32s'", definition.SSLCipherSpec);
    return 0;
  }
  session->PasswordProtection = protectionUnsettled;
  session->Flags |= sessionPasswordProtection;
  xtr_parms("ProtAlg might be required (subject to FAP level)");
  // Fresh bytes for each start. Without them there is no key for the password, so a failure ends
  // the start.
  if (xcsGetRandomBytes(session->ClientRandom, sizeof session->ClientRandom) == rcOk) return 0;
  return rrxError2(&work->Error, passwordProtectionNotAgreed,
                   {.text = {channelNameOf(session), configurationFileName(work)}});
}

// Zero is left as it is. Other values under the minimum are raised to it: 1000 becomes 32768,
// while 40000 stays.
void raiseKeyResetCount(RSES* session) {
  if (session->SSLResetCount == 0 || session->SSLResetCount >= smallestKeyResetCount) return;
  session->SSLResetCount = smallestKeyResetCount;
  xtr_parms("SSLResetCount overridden to %d", session->SSLResetCount);
}

// Runs for a cluster sender that names such an exit, and before the steps that read the cipher and
// the exits from the definition, so that they see it as the exit left it.
std::int32_t letExitDefineChannel(Work* work) {
  const RSES* session = work->pSess;
  const auto name = fieldText(session->AutoDefinitionExit);
  if (session->Definition->Cd.ChannelType != KXCHT_CLUSTER_SENDER || name.empty()) return 0;
  rexEXIT exit;
  auto result = rexInitAutoDefExit(work, name, &exit);
  if (result == exitNotLoaded)
    return rrxError2(&work->Error, definitionExitNotLoaded, {.text = {channelNameOf(session), name}});
  // An exit that was not loaded has returned above. In the other cases it is terminated below,
  // even if its initialization or the call failed.
  if (result == 0) result = rexCallAutoDefExit(work, &exit);
  rexTermAutoDefExit(work, &exit);
  return result;
}

// The order counts: the record is reset first, the status entry comes before anything that uses
// it, and the exit lists are built before the exits are initialized from them.
std::int32_t prepare(Work* work, ChannelDefinition* definition) {
  resetSession(work->pSess, definition);
  if (const auto result = prepareStatusEntry(work); result != 0) return result;
  if (const auto result = letExitDefineChannel(work); result != 0) return result;
  if (const auto result = preparePasswordProtection(work); result != 0) return result;
  raiseKeyResetCount(work->pSess);
  if (const auto result = rexBuildExitLists(definition, work); result != 0) return result;
  return rexInitChannelExits(definition, work, true);
}

// ---- The conversation ----

template <std::size_t size>
void copyField(char (&to)[size], const char (&from)[size]) {
  // The template accepts only fields of equal size. It copies the whole field, which therefore
  // needs no terminator.
  std::memcpy(to, from, size);
}

TransportConfig transportOf(const Work* work, const KXCD& definition) {
  TransportConfig config;
  config.TransportType = static_cast<TransportKind>(definition.TransportType);
  // A client needs no configuration file, also when it re-establishes a connection.
  if (work->Hconn == KXHCONN_NONE || (work->Flags & workClientThread) != 0)
    std::memcpy(config.QMgrName, "*", 1);
  else
    copyField(config.QMgrName, work->Identity);
  copyField(config.ConnectionName, definition.ConnectionName);
  copyField(config.LocalAddress, definition.LocalAddress);
  // The remaining fields are for LU 6.2 alone. The password is among them, which is why
  // openConversation wipes the configuration after use.
  if (config.TransportType != transportLu62) return config;
  copyField(config.Lu62.ModeName, definition.ModeName);
  copyField(config.Lu62.TpName, definition.TpName);
  copyField(config.Lu62.UserIdentifier, definition.UserIdentifier);
  copyField(config.Lu62.Password, definition.Password);
  return config;
}

// There is no TLS over the other transports, and a channel that asks for it is never served in plain.
std::int32_t checkTransport(Work* work, const KXCD& definition) {
  // Channels without a cipher may use any transport; one with a cipher needs TCP. makeConversation
  // asks this before it allocates anything.
  if (!namesCipherSpec(definition) || definition.TransportType == transportTcp) return 0;
  return rrxError2(&work->Error, cipherSpecNotUsable,
                   {.text = {fieldText(definition.ChannelName), fieldText(definition.SSLCipherSpec)}});
}

void rmsSetConversationType(CONV* conversation, const ChannelDefinition& definition) {
  FunctionTrace trace(componentClient, sessionSetConversationType);
  const bool secure = namesCipherSpec(definition.Cd);
  // makeConversation decides by this value whether the TLS environment is needed.
  conversation->SecureType = secure ? secureTls : securePlain;
  xtr_parms("Conversation Type: %s", secure ? "SSL" : "PLAINTEXT");
}

// The TLS environment belongs to the process. Whoever finds it missing sets it up; others wait meanwhile.
std::int32_t setUpTls(Work* work, CONV* conversation) {
  std::int32_t exists = 0;
  // This call opens the set-up and reports through exists whether the environment is already
  // there.
  if (const auto result = cccSslEnableWeakCipherSpecs(work, conversation, tlsSetUpBegins, &exists);
      result != 0)
    return result;
  if (exists != 0) {
    // Tells later code of this start that the environment was found and not made; rmsStartSession
    // clears the flag beforehand.
    work->Flags |= workTlsExisted;
  } else if (const auto result = rmsCopySslOptions(work, work->pSess->TlsOptions); result != 0) {
    // Reports that the set-up has been given up. Without this, other threads would go on waiting
    // for an environment that nobody is making.
    cccSslEnableWeakCipherSpecs(work, conversation, tlsSetUpFailed, &exists);
    return result;
  }
  return rssSetupSsl(work, conversation, exists);
}

std::int32_t makeConversation(Work* work, TransportConfig* config) {
  RSES* session = work->pSess;
  // A reference to the session's own member, so the new conversation belongs to the session at
  // once and rmsEndSession frees it even if a later step here fails.
  CONV*& conversation = session->Conversation;
  if (const auto result = checkTransport(work, session->Definition->Cd); result != 0) return result;
  if (const auto result = cccAllocConversation(work, config, &conversation, &work->Error); result != 0)
    return result;
  if (conversation->TransportType != transportLu62)
    session->StatusEntry->Attributes |= statusAttributeNotLu62;
  rmsSetConversationType(conversation, *session->Definition);
  if (const auto result = cccSslBind(work, conversation); result != 0) return result;
  cccSetReceiveTimeout(conversation, negotiationTimeout);
  cccSetChannelName(conversation, session->Definition);
  return conversation->SecureType == securePlain ? 0 : setUpTls(work, conversation);
}

// The transport knows better than the definition where the conversation goes.
void takeAddresses(RSES* session) {
  const CONV* conversation = session->Conversation;
  KXCD& definition = session->Definition->Cd;
  RSTE* status = session->StatusEntry;
  // The status entry is filled from the definition, so the definition has to be updated first. The
  // short name gets as much of the start of the peer name as fits.
  std::memcpy(definition.ConnectionName, conversation->PeerName, sizeof definition.ConnectionName);
  std::memcpy(definition.ShortConnectionName, conversation->PeerName, sizeof definition.ShortConnectionName);
  std::memcpy(definition.LocalAddress, conversation->LocalAddress, sizeof definition.LocalAddress);
  copyField(status->ConnectionName, definition.ConnectionName);
  copyField(status->LocalAddress, definition.LocalAddress);
}

std::int32_t openConversation(Work* work, ChannelDefinition** definition) {
  RSES* session = work->pSess;
  auto config = transportOf(work, (*definition)->Cd);
  auto result = makeConversation(work, &config);
  if (result == 0)
    result = cccInitiateConversation(work, &config, session->Conversation, &session->TransferState);
  // Wiped as soon as the conversation has been initiated or has failed, before any of the returns
  // below.
  explicit_bzero(config.Lu62.Password, sizeof config.Lu62.Password);
  if (result == 0) result = cccSslSecureConversation(work, session->Conversation, definition);
  if (result != 0) return recordCommsError(work, result);

  // cccSslSecureConversation gets the address of the caller's pointer and may have put another
  // definition there. The session must follow before takeAddresses writes to it.
  session->Definition = *definition;
  // From here on partnerListens can be true, so a start that fails later tells the partner why.
  session->ReceivedLast = 1;
  // Keeps room for the longer header that segments have on a shared socket. Taking the maximum
  // first stops the unsigned subtraction from wrapping: a size below the difference gives 0 and
  // not a huge number.
  session->MaxSize = std::max(session->Conversation->MaxSize, longerSharedHeader) - longerSharedHeader;
  xtr_parms("pSess->MaxSize: %u", session->MaxSize);
  session->StatusEntry->TlsProtocol = session->Conversation->TlsProtocol;
  rssSavePeerField(work);
  takeAddresses(session);
  return 0;
}

// ---- The negotiation ----

std::int32_t takeSecurityMessage(Work* work, const char* segment, std::uint32_t length, NextFlow* next) {
  // A result of 0 means that the exits go on talking, so another segment is awaited.
  // securityExchangeComplete is no error but the end of the negotiation: no initial data will
  // follow, and the session settles without them. Any other result ends the start.
  const auto result = rexSecurityExchange(work, segment, length);
  *next = NextFlow::answer;
  if (result != securityExchangeComplete) return result;
  *next = NextFlow::none;
  settleWithoutAnswer(work);
  return 0;
}

std::int32_t takeAnswer(Work* work, const char* segment, std::uint32_t length, NextFlow* next) {
  RSES* session = work->pSess;
  const auto header = readSegmentHeader(segment, length);
  // Both bits are masked, so this holds for a close without an error. It is returned as a success
  // with the kind set to none, and start then skips beginUse. A close with an error goes on to
  // checkRefusal.
  if ((header.Flags1 & (flowClose | flowError)) == flowClose) {
    session->Kind = sessionKindNone;
    *next = NextFlow::none;
    return 0;
  }
  if (const auto result = checkRefusal(work, segment, length); result != 0) return result;
  // Anything but a security segment means that the partner's exit has stopped talking, so it is
  // checked first whether ours still waits for a reply.
  if (header.Type != segmentSecurity)
    if (const auto result = checkExitAnswered(work); result != 0) return result;

  switch (header.Type) {
    // Sets next itself; if it asks for initialData, negotiate sends another proposal.
    case segmentInitial: return applyInitialData(work, segment, length, next);
    case segmentSecurity: return takeSecurityMessage(work, segment, length, next);
    case segmentStatus:
      *next = NextFlow::none;
      // A status that passed checkRefusal ends the negotiation, and the session goes on with what
      // can be settled without an answer.
      settleWithoutAnswer(work);
      return 0;
    default: return reportUnexpectedSegment(work, segment, length, sessionStart, 1);
  }
}

std::int32_t negotiate(Work* work) {
  prepareProposal(work);
  // Makes the first round send the proposal. Later rounds send only if takeAnswer has asked for
  // it; with NextFlow::answer they just receive.
  auto next = NextFlow::initialData;
  std::uint8_t lastType = 0;
  for (int exchanges = 0; exchanges < mostExchanges;) {
    if (next == NextFlow::initialData)
      if (const auto result = sendInitialData(work); result != 0) return result;
    char* segment = nullptr;
    std::uint32_t length = 0;
    if (const auto result = receiveSessionSegment(work, &segment, &length); result != 0) return result;

    // Kept outside the loop, because the error after it names the type when the segment itself is
    // long freed.
    lastType = readSegmentHeader(segment, length).Type;
    const auto result = takeAnswer(work, segment, length, &next);
    // Freed before the result is looked at, so every way out of the loop has released the segment.
    freeSessionSegment(work, segment);
    if (result != 0 || next == NextFlow::none) return result;
    // Security segments do not count, since exits may need as many as they like. Ten other answers
    // without an end make the start fail.
    if (lastType != segmentSecurity) ++exchanges;
  }
  const RSES* session = work->pSess;
  return rrxError2(&work->Error, startNotAccepted,
                   {.number = {lastType}, .text = {channelNameOf(session), session->Conversation->PeerName}});
}

void traceRandomBytes(const RSES& session) {
  // Without password protection the random bytes play no part, and the record may hold old ones.
  if ((session.Flags & sessionPasswordProtection) == 0) return;
  xtr_FNC_data(componentClient, sessionStart, "ClientR", session.ClientRandom, sizeof session.ClientRandom);
  xtr_FNC_data(componentClient, sessionStart, "ServerR", session.PartnerRandom, sizeof session.PartnerRandom);
}

std::int32_t beginUse(Work* work) {
  RSES* session = work->pSess;
  CONV* conversation = session->Conversation;
  traceRandomBytes(*session);
  // start has checked this before the negotiation; here it is checked again with the values that
  // hold after it.
  if (const auto result = checkExitSpace(work); result != 0) return result;
  if (conversation->TransportType == transportTcp)
    conversation->Transport.SetBuffers(work, conversation, SocketBufferKind::client);
  cccSetReceiveTimeout(conversation, session->Definition->Cd.HeartbeatInterval);
  session->ReceivedLast = 1;
  // Only a code that counts as a failure stops the start here, while the next call stops it with
  // any code but 0.
  if (const auto result = rexSecurityUserIdFlow(work); isFailure(result)) return result;
  if (const auto result = rexKeepOwnDefinition(work); result != 0) return result;
  setChannelState(session->StatusEntry, channelStarted);
  cccSetChannelMonitoring(work, session->Definition);
  xtr_parms("Sess=%p PrimarySess=%p Conv=%p", static_cast<void*>(session),
            static_cast<void*>(session->PrimarySession), static_cast<void*>(conversation));
  return 0;
}

std::int32_t start(Work* work, ChannelDefinition** definition) {
  if (const auto result = prepare(work, *definition); result != 0) return result;
  if (const auto result = openConversation(work, definition); result != 0) return result;
  if (const auto result = checkExitSpace(work); result != 0) return result;
  if (const auto result = negotiate(work); result != 0) return result;
  // The partner closed without an error: the start succeeds, but there is no session to put into
  // use, and the caller can tell this only from the kind.
  return work->pSess->Kind == sessionKindNone ? 0 : beginUse(work);
}

}  // namespace

std::int32_t rmsStartSession(Work* work, ChannelDefinition** definition) {
  FunctionTrace trace(componentClient, sessionStart);
  // The work area outlives a single start, so an earlier start's finding about the TLS environment
  // must not remain.
  work->Flags &= ~workTlsExisted;
  const auto result = start(work, definition);
  RSES* session = work->pSess;
  if (result == 0) {
    // Taken out and set to 0 in one step, so that an error which did not stop the handshake is
    // raised as an event only once. A conversation exists here, as start cannot succeed without
    // one.
    cccRaiseSslEvent(work, *definition, std::exchange(session->Conversation->PendingSSLError, 0));
    return 0;
  }
  cccRaiseSslEvent(work, *definition, result);
  // There is no entry if the start failed while allocating it. An existing one is only marked as
  // ended; rmsEndSession gives it back.
  if (session->StatusEntry != nullptr) setChannelState(session->StatusEntry, channelEnded);
  return trace.result(result);
}

}  // namespace kx
