#include "lib/client/conversation/secure_dispatch.h"

#include <algorithm>
#include <cstring>

#include "lib/client/conversation/conversation_binding.h"
#include "lib/client/conversation/conversation_functions.h"
#include "lib/client/conversation/conversation_totals.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

constexpr std::size_t longestCertificateLabel = 64;

constexpr std::int32_t tlsErrorEvent = 2371;
constexpr std::int32_t tlsWarningEvent = 2552;

// What kind of trouble the code is; 0 for one that raises no event.
std::int32_t eventQualifier(std::int32_t code) {
  switch (static_cast<std::uint32_t>(code)) {
    case 2102:
    case 0x20809632:
    case 0x20009620:
    case 0x20009633:
    case 0x20009638:
    case 0x20009645:
    case 0x20009654:
    case 0x20009656:
    case 0x20009658:
    case 0x20009659:
    case 0x20009660:
    case 0x20009661:
    case 0x20009662:
    case 0x20009663:
    case 0x20009665:
    case 0x20009666:
    case 0x20009668:
    case 0x20009669:
    case 0x20009670:
    case 0x20009671:
    case 0x20009716: return 13;
    case 0x20009631:
    case 0x20009635:
    case 0x20009639:
    case 0x20009641:
    case 0x20009674:
    case 0x20009719: return 14;
    case 0x20009637:
    case 0x20009642: return 15;
    case 0x20009636:
    case 0x20009640:
    case 0x20009643: return 16;
    case 0x10009717: return 19;
    default: return 0;
  }
}

// An empty slot means that the conversation is a plain one.
template <typename... Parameters, typename... Arguments>
std::int32_t run(std::int32_t (*operation)(Work*, CONV*, Parameters...), Work* work, CONV* conversation,
                 Arguments... arguments) {
  FunctionTrace trace(componentCommunications, conversationSslDispatch);
  return operation == nullptr ? 0 : trace.result(operation(work, conversation, arguments...));
}

}  // namespace

constinit ChannelEventHook channelEventHook = nullptr;

std::int32_t cccSslBind(Work* work, CONV* conversation) {
  FunctionTrace trace(componentCommunications, conversationSslBind);
  std::lock_guard hold(ConversationCountMutex);
  const auto result = clbBindSecure(work, conversation);
  // Inbound ones, too: else the next disconnect of any connection would end the environment under them.
  if (conversation->SecureType != secureTls || conversation->SecureCounted != 0) return trace.result(result);
  conversation->SecureCounted = 1;
  ++conversationTotals.SslConversationCount;
  xtr_parms("SSL Conversation count = %d", conversationTotals.SslConversationCount);
  return trace.result(result);
}

std::int32_t cccSslEnableWeakCipherSpecs(Work* work, CONV* conversation, std::int32_t mode,
                                         std::int32_t* environmentExists) {
  return run(conversation->Secure.EnableWeakCipherSpecs, work, conversation, mode, environmentExists);
}

std::int32_t cccSslLoadToolkit(Work* work, CONV* conversation) {
  return run(conversation->Secure.LoadToolkit, work, conversation);
}

std::int32_t cccSslOpenEnvironment(Work* work, CONV* conversation) {
  return run(conversation->Secure.OpenEnvironment, work, conversation);
}

std::int32_t cccSslSetKeyRepository(Work* work, CONV* conversation, const char* repository) {
  return run(conversation->Secure.SetKeyRepository, work, conversation, repository);
}

std::int32_t cccSslSetCrlDistributionPoints(Work* work, CONV* conversation, bool check) {
  return run(conversation->Secure.SetCrlDistributionPoints, work, conversation, check);
}

std::int32_t cccSslSetLdapServers(Work* work, CONV* conversation, std::int32_t record, const char* host,
                                  std::int32_t port, const char* user, const char* password) {
  return run(conversation->Secure.SetLdapServers, work, conversation, record, host, port, user, password);
}

std::int32_t cccSslSetOcspChecking(Work* work, CONV* conversation, bool check) {
  return run(conversation->Secure.SetOcspChecking, work, conversation, check);
}

std::int32_t cccSslSetOcspUrl(Work* work, CONV* conversation, std::int32_t record, const char* url) {
  return run(conversation->Secure.SetOcspUrl, work, conversation, record, url);
}

std::int32_t cccSslSetValidationPolicy(Work* work, CONV* conversation, std::int32_t policy) {
  return run(conversation->Secure.SetValidationPolicy, work, conversation, policy);
}

std::int32_t cccSslSetCryptoHardware(Work* work, CONV* conversation, const char* setting) {
  return run(conversation->Secure.SetCryptoHardware, work, conversation, setting);
}

std::int32_t cccSslSetFipsRequired(Work* work, CONV* conversation) {
  return run(conversation->Secure.SetFipsRequired, work, conversation);
}

std::int32_t cccSslSetSuiteB(Work* work, CONV* conversation, std::int32_t policies) {
  return run(conversation->Secure.SetSuiteB, work, conversation, policies);
}

std::int32_t cccSslInitEnvironment(Work* work, CONV* conversation) {
  return run(conversation->Secure.InitEnvironment, work, conversation);
}

std::int32_t cccSslSecureConversation(Work* work, CONV* conversation, ChannelDefinition** definition) {
  return run(conversation->Secure.SecureConversation, work, conversation, definition);
}

std::int32_t cccSslResetSecretKey(Work* work, CONV* conversation) {
  return run(conversation->Secure.ResetSecretKey, work, conversation);
}

void cccSaveCertificateLabel(CONV* conversation, const char* label) {
  auto& saved = conversation->CertificateLabel;
  const auto length = label == nullptr ? 0 : strnlen(label, longestCertificateLabel);
  if (length > 0) std::memcpy(saved, label, length);
  saved[length] = '\0';
  if (label == nullptr)
    xtr_parms("No CertificateLabel");
  else
    xtr_parms("Saved CertificateLabel '%s'", saved);
}

void cccRaiseSslEvent(Work* work, const ChannelDefinition* definition, std::int32_t code) {
  const auto qualifier = eventQualifier(code);
  if (qualifier == 0 || channelEventHook == nullptr) return;
  channelEventHook(work, definition, isWarning(code) ? tlsWarningEvent : tlsErrorEvent, qualifier);
}

}  // namespace kx
