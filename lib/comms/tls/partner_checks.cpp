// After the handshake: whether the partner is the one that the channel wants, and who it is.
#include <cstring>
#include <optional>
#include <span>
#include <string>

#include "base/src/peername/certificate_names.h"
#include "base/src/peername/peer_name_matching.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/session_record.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "lib/comms/tls/cipher_spec_choice.h"
#include "lib/comms/tls/tls_operations.h"
#include "lib/comms/tls/tls_reports.h"
#include "lib/comms/tls/traced_calls.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"

namespace kx {
namespace {

// What the checks of one conversation need, passed as one value. It owns nothing, so the three
// objects must outlive it.
struct Check {
  Work* work;
  CONV* conversation;
  ChannelDefinition* definition;

  // Puts the channel name first among the inserts and stores the error in the conversation's
  // memory. The default for place is evaluated where refuse is called, so the report names the
  // check that refused and not this function.
  std::int32_t refuse(ResultCode code, std::string_view second = {}, std::string_view third = {},
                      std::source_location place = std::source_location::current()) const {
    return cciReportError2(&conversation->Memory, code,
                           {.text = {fieldText(definition->Cd.ChannelName), second, third}}, place);
  }
  std::string partner() const { return connectionNameOf(work, conversation); }
};

// ---- The CipherSpec ----

std::int32_t readProtocol(const Check& check, std::uint32_t* protocol) {
  std::int32_t used = 0;
  // A failed read is reported here and leaves *protocol as it was.
  const auto status = cciHtvFuncs.AttributeGetEnum(check.work, check.conversation->SecureHandle,
                                                   htv::HTV_PROTOCOL_USED, &used);
  if (status != htv::ok)
    return cciSslReportError(check.work, check.conversation, status,
                             "htv_attribute_get_enum - HTV_PROTOCOL_USED");
  traceWithEcho(check.work, consoleTls, "Security protocol used: %d", used);
  // A value that the table lacks is no error at this point. It becomes 0, and the caller's
  // comparison with the wanted protocol decides.
  const auto* row = std::ranges::find(SslProtocolTable, used, &SslProtocol::ToolkitValue);
  *protocol = row == std::end(SslProtocolTable) ? 0 : row->Bit;
  return 0;
}

// Compares what the handshake agreed on with what the channel asks for. The suite and the protocol
// both have to match, because one cipher can be used under several protocols.
std::int32_t cciSslCheckCipherSpec(const Check& check) {
  std::string_view suite;
  if (const auto result = socketAttributes(check.work, check.conversation)
                              .getText(htv::HTV_CONNECT_CIPHER_SPEC, &suite,
                                       "htv_attribute_get_buffer - HTV_CONNECT_CIPHER_SPEC");
      result != 0)
    return result;
  const auto name = fieldText(check.definition->Cd.SSLCipherSpec);
  const CipherSpec* wanted = nullptr;
  // A name that cannot be resolved is refused with the resolver's own code, before anything is
  // compared.
  if (const auto result = cciSslResolveCipherSpec(check.work, name, &wanted); result != 0)
    return check.refuse(result, name);
  traceWithEcho(check.work, consoleTls, "%s CD CipherSpec (%s)", protocolName(wanted->Protocol),
                wanted->Suite.data());

  // This is a reference into the conversation, so the protocol stays recorded there even when the
  // check refuses afterwards.
  auto& protocol = check.conversation->TlsProtocol;
  if (const auto result = readProtocol(check, &protocol); result != 0) return result;
  traceWithEcho(check.work, consoleTls, "%s Connection CipherSpec (%s)", protocolName(protocol),
                std::string(suite).c_str());
  // Only the first suiteLength characters of the toolkit's name count. Whatever follows them does
  // not make the suites differ.
  if (suite.substr(0, suiteLength) == wanted->Suite && protocol == wanted->Protocol) return 0;
  // The same cipher, whatever the protocol.
  if (suite == "TLS_RSA_EXPORT1024_WITH_DES_CBC_SHA" && wanted->Suite == "TLS_RSA_WITH_DES_CBC_SHA") return 0;
  // The wanted CipherSpec comes before the one in use, and the message relies on that order.
  return check.refuse(cipherSpecDiffers, cciSslCipherSpecName(wanted->Suite, wanted->Protocol),
                      cciSslCipherSpecName(suite, protocol));
}

// ---- This end's label ----

// The handshake came before the channel was known. Only a server name can have chosen the channel's own.
std::int32_t checkLabel(const Check& check) {
  // The copy gives the label a terminating NUL, which the lookup below needs.
  const std::string label(fieldText(check.definition->Cd.CertificateLabel));
  const RSES* session = check.work->pSess;
  // A session's label takes precedence over the conversation's when there is a session.
  const std::string_view presented =
      session != nullptr ? fieldText(session->CertificateLabel) : check.conversation->CertificateLabel;
  // A label that is empty or starts with a blank makes no demand, so whatever was presented will
  // do.
  if (label.empty() || label[0] == ' ' || label == presented) return 0;
  // The lookup comes before the verdict on a mismatch, so that a label which cannot be found is
  // reported as that and not as the wrong one in use.
  if (lookUpLabel(check.work, label.c_str()) != htv::ok) return check.refuse(labelNotFound, label);
  // takeChannelName sets this flag when the partner's server name led to a channel. A difference
  // from the recorded label is then accepted.
  if ((check.conversation->Options2 & convNamedByServerName) != 0) return 0;
  return check.refuse(otherLabelNeeded, label, check.partner());
}

// ---- The partner's names ----

struct PartnerNames {
  // The partner's names from two sources: our own walk of the certificate, and the toolkit's text.
  // The toolkit's are views of memory that it handed out, and those of own live in this object, so
  // no result of subject or issuer may outlive either.
  bool presented = false;
  std::optional<CertificateNames> own;  // none for a certificate that the walk cannot read
  std::optional<std::string_view> toolkitSubject, toolkitIssuer;

  // Our own reading wins. The toolkit's text steps in when the walk failed or there was no
  // certificate body.
  std::optional<std::string_view> subject() const { return own ? own->SSLPEER : toolkitSubject; }
  std::optional<std::string_view> issuer() const { return own ? own->SSLCERTI : toolkitIssuer; }
};

std::int32_t readNames(const Check& check, PartnerNames* names) {
  const htv::CertificateElement* elements = nullptr;
  std::int32_t count = 0;
  const auto status = cciHtvFuncs.AttributeGetCertInfo(check.work, check.conversation->SecureHandle,
                                                       htv::HTV_PARTNER_CERT_INFO, &elements, &count);
  if (status != htv::ok)
    return cciSslReportError(check.work, check.conversation, status, "htv_attribute_get_cert_info");
  // An empty list is not an error here. The caller decides whether this channel can do without a
  // certificate.
  names->presented = count > 0;
  for (const auto& element : std::span(elements, static_cast<std::size_t>(count))) {
    // An element without data is skipped, so its name stays unset and does not become an empty
    // one.
    if (element.data == nullptr) continue;
    const std::string_view data(element.data, static_cast<std::size_t>(element.length));
    if (element.identifier == htv::CERT_SUBJECT_DN) names->toolkitSubject = data;
    if (element.identifier == htv::CERT_ISSUER_DN) names->toolkitIssuer = data;
    // emplace makes an empty entry for the walk to fill. If the walk fails the entry is removed
    // again, since a half-filled one would hide the toolkit's names from subject and issuer.
    if (element.identifier == htv::CERT_BODY_DER && rriGetCertDNs(data, &names->own.emplace()) != rcOk)
      names->own.reset();
  }
  return 0;
}

// Other than a plain list of NAME=value, joined by commas.
bool cciSslIsComplexDN(std::string_view name) {
  // "CN=a,O=b" has two equals signs and one comma, so 2 == 1 + 1 and it is plain. "CN=a,O=b, c"
  // has two of each, and 2 != 3 makes it complex. An empty name counts as complex too, as 0 != 1.
  return std::ranges::count(name, '=') != std::ranges::count(name, ',') + 1;
}

// For "OU=x,CN=y" the answer is 5. An answer of 0 means either that CN= comes first or that there
// is none, and both make the caller use the whole name.
std::size_t cciSslFindCNOffset(std::string_view name) {
  // Leaving out the last character means that CN= is found only with at least one character behind
  // it. For an empty name the length wraps round to the largest value, which substr takes as "up
  // to the end".
  const auto found = name.substr(0, name.size() - 1).find("CN=");
  return found == std::string_view::npos ? 0 : found;
}

// The toolkit's text, as a filter, has to let ours pass.
bool agree(Work* work, const char* kind, std::optional<std::string_view> toolkit, const std::string& own) {
  // Three cases pass without a comparison: the toolkit gave no text, its text is not a plain list,
  // or our name contains DC=. True therefore means "no contradiction found", not "compared and
  // equal".
  if (!toolkit || cciSslIsComplexDN(*toolkit) || own.find("DC=") != std::string::npos) return true;
  // Whatever stands before the first CN= is left out of the filter, so a difference there goes
  // unnoticed.
  const auto offset = cciSslFindCNOffset(*toolkit);
  if (rsiSslMatchPeerName(work, toolkit->substr(offset), own) == rcOk) return true;
  // Both texts are traced on a mismatch, since the caller reports only that the certificate is not
  // readable.
  xtr_FNC_data(componentCommunications, tlsOpenSecureSocket,
               std::string("pHTVit") + kind + " (CNOffset " + std::to_string(offset) + ")", toolkit->data(),
               toolkit->size());
  xtr_FNC_data(componentCommunications, tlsOpenSecureSocket, std::string("pKX") + kind, own.data(),
               own.size());
  return false;
}

// Compares the two readings of one certificate, where both exist. The issuer goes first, and a
// mismatch there spares the subject's comparison.
bool areConsistent(Work* work, const PartnerNames& names) {
  // Read once, at the first call in the process. A later change of the variable has no effect, and
  // the check is off unless the value is a number other than 0.
  static const bool checks = [] {
    std::int32_t setting = 0;
    xcsGetEnvironmentInteger("ZVT_SSLPEER_CONSISTENCY_CHECK", &setting);
    return setting != 0;
  }();
  return !checks || !names.own ||
         (agree(work, "SSLCERTI", names.toolkitIssuer, names.own->SSLCERTI) &&
          agree(work, "SSLPEER", names.toolkitSubject, names.own->SSLPEER));
}

// Decides by the channel's filter whether the partner is acceptable, and leaves the name in the
// thread's record of its last TLS failure.
std::int32_t matchFilter(const Check& check, const PartnerNames& names) {
  const std::string& filter = check.definition->TlsPeerName;
  auto& shown = check.work->LastTlsFailure.PartnerName;
  xtr_FNC_data(componentCommunications, tlsOpenSecureSocket, "pChan->CD.SSLPeerNamePtr", filter.data(),
               filter.size());
  // The dereference holds because subject falls back on toolkitSubject, so it has a value whenever
  // that one does. A partner without a toolkit subject is shown as one blank.
  const std::string_view name = names.toolkitSubject ? *names.subject() : " ";
  // Stored before the match, so that a refusal finds the name already in the record.
  storeWithNuls(shown, name);

  std::string_view offending;
  // Without a subject the matcher is not asked at all. The filter counts as not met.
  const auto result =
      names.toolkitSubject ? rsiSslMatchPeerName(check.work, filter, name, &offending) : peerNameDiffers;
  if (result == rcOk) return 0;
  if (result == peerNameDiffers) return check.refuse(result, name, check.partner());
  // Here the filter is at fault and not the partner, so the offending part of the filter replaces
  // the partner's name in the record.
  if (result == peerFilterNotValid) storeWithNuls(shown, offending);
  return check.refuse(result, {}, offending);
}

// Stands in for the match when the channel has no filter. A missing name counts as length 0, and a
// name of exactly the longest length still passes.
std::int32_t checkLengths(const Check& check, const PartnerNames& names) {
  const auto longest = std::max(names.subject().value_or("").size(), names.issuer().value_or("").size());
  return longest <= longestDistinguishedName ? 0 : check.refuse(peerNameNotCheckable);
}

// The session frees it at its end.
std::int32_t keepIssuer(RSES* session, std::string_view issuer) {
  // The new block is obtained before the old one is freed, so a failed allocation leaves the
  // session with its former issuer intact. An empty issuer needs no block, and the pointer then
  // becomes null with length 0.
  void* block = nullptr;
  if (!issuer.empty() && xcsGetMemFn(0, componentCommunications, 0, issuer.size(), 0, &block) != rcOk)
    return channelNoStorage;
  xcsFreeMemFn(0, componentCommunications, 0, session->PartnerIssuerName);
  session->PartnerIssuerName = static_cast<char*>(block);
  // The name is stored without a terminating NUL, so readers have to go by the length.
  session->PartnerIssuerNameLength =
      static_cast<std::uint32_t>(issuer.copy(session->PartnerIssuerName, issuer.size()));
  return 0;
}

// Runs only after all checks have passed, so a refused partner does not reach the channel
// definition or the session from here. Without a subject the channel's peer name is not touched,
// and without a session the issuer is not kept.
std::int32_t recordPartner(const Check& check, const PartnerNames& names, SocketEnd end) {
  if (const auto subject = names.subject())
    if (const auto result = cciSetChannelPeerName(check.work, subject->data(), subject->size(),
                                                  check.definition, end == SocketEnd::outbound);
        result != 0)
      return result;
  RSES* session = check.work->pSess;
  return session == nullptr ? 0 : keepIssuer(session, names.issuer().value_or(""));
}

}  // namespace

// Checks in a fixed order: this end's label, whether there is a certificate, whether both readings
// of it agree, then the filter or the lengths. The first refusal ends it, and the partner is
// recorded at the end.
std::int32_t cciSslCheckPeerName(Work* work, CONV* conversation, ChannelDefinition* definition,
                                 SocketEnd end) {
  const Check check{work, conversation, definition};
  const bool inbound = end == SocketEnd::inbound, filters = !definition->TlsPeerName.empty();
  // An outbound end knew its channel before the handshake, so only an inbound one has to compare
  // labels afterwards.
  if (inbound)
    if (const auto result = checkLabel(check); result != 0) return result;

  PartnerNames names;
  if (const auto result = readNames(check, &names); result != 0) return result;
  // The one case that can do without a certificate is an inbound channel with no filter and with
  // SSLClientAuth other than 0. An outbound end insists on one whatever the channel says.
  const bool needsCertificate = !inbound || filters || definition->Cd.SSLClientAuth == 0;
  if (!names.presented && needsCertificate) {
    // Both directions report the same error, but the outbound end returns a different code, so the
    // result of refuse is dropped here.
    check.refuse(noCertificatePresented, "htv_attribute_get_cert_info", check.partner());
    return inbound ? noCertificatePresented : certificateMissing;
  }
  // Has to precede the filter, which would otherwise judge a name that the two readings dispute.
  if (!areConsistent(work, names)) return check.refuse(certificateNotReadable);
  if (const auto result = filters ? matchFilter(check, names) : checkLengths(check, names); result != 0)
    return result;
  return recordPartner(check, names, end);
}

// The checks for an inbound conversation, made once its channel is known. The CipherSpec goes
// first, so a partner with the wrong one is refused before its names are looked at.
std::int32_t cciSslCheckConversation(Work* work, CONV* conversation, ChannelDefinition** definition) {
  const Check check{work, conversation, *definition};
  if (!namesCipherSpec((*definition)->Cd)) return check.refuse(cipherSpecNotUsable);
  if (const auto result = cciSslCheckCipherSpec(check); result != 0) return result;
  return cciSslCheckPeerName(work, conversation, *definition, SocketEnd::inbound);
}

}  // namespace kx
