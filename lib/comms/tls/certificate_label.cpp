#include "lib/comms/tls/certificate_label.h"

#include <string>

#include "lib/comms/tcp/connected_socket.h"
#include "lib/comms/tls/environment_state.h"
#include "lib/comms/tls/tls_reports.h"

namespace kx {
namespace {

// Once, though the conversation that sets the environment up comes here twice.
std::int32_t addTokenName(Work* work, CONV* conversation) {
  std::string_view token;
  const auto result =
      environmentAttributes(work, conversation)
          .getText(htv::HTV_PKCS11_TOKEN_LABEL, &token, "htv_attribute_get_buffer - HTV_PKCS11_TOKEN_LABEL");
  if (result != 0 || token.empty()) return result;
  const auto prefix = std::string(token) + ":";
  if (!std::string_view(conversation->CertificateLabel).starts_with(prefix))
    storeText(conversation->CertificateLabel, prefix + conversation->CertificateLabel);
  return 0;
}

// ---- Inbound ----

// The conversation goes on with the other certificates, and keeps the last failure.
void checkMapping(Work* work, CONV* conversation, CertificateMapping* mapping) {
  const char* label = mapping->Bytes + mapping->LabelOffset;
  mapping->Exists = lookUpLabel(work, label) == htv::ok ? 'Y' : 'N';
  if (mapping->Exists == 'Y') return;
  RERR earlier = pendingError(&conversation->Memory);
  rrxReportError(&earlier);
  cciReportError2(&conversation->Memory, labelNotFound, {.text = {mapping->ChannelName, label}});
}

std::int32_t applyCertificateMap(const Attributes& socket) {
  Work* work = socket.work;
  cciSslCertificateMap* map = socket.conversation->CertificateMap;
  if (map == nullptr) {
    traceWithEcho(work, consoleTls, "No certificate map set");
    return 0;
  }
  traceWithEcho(work, consoleTls, "MappingCount %u", map->MappingCount);
  for (auto& mapping : map->mappings()) {
    const auto length = static_cast<std::size_t>(mapping.Length);
    traceWithEcho(work, consoleTls, "Map inbound channel '%.20s' to CertificateLabel '%s'",
                  mapping.ChannelName, mapping.Bytes + mapping.LabelOffset);
    traceWithEcho(work, consoleTls, "Full mapping length %d", mapping.Length);
    xtr_FNC_data(componentCommunications, tlsSetCertificateLabel, {}, mapping.Bytes, length);
    if (mapping.Pending != 'N') continue;
    checkMapping(work, socket.conversation, &mapping);
    if (mapping.Exists != 'Y') continue;
    if (const auto result = socket.setBuffer(htv::HTV_SSL_EXTN_SERVERNAME_LIST, mapping.Bytes, length,
                                             "htv_attribute_set_buffer - HTV_SSL_EXTN_SERVERNAME_LIST");
        result != 0)
      return result;
  }
  return 0;
}

// ---- A socket ----

std::int32_t withoutCertificate(const Attributes& socket, SocketEnd end) {
  CONV* conversation = socket.conversation;
  traceWithEcho(socket.work, consoleTls, "SSL/TLS %s CertificateLabel '%s' does not exist", "socket",
                conversation->CertificateLabel);
  if (end == SocketEnd::inbound) {
    cciReportError2(&conversation->Memory, noCertificatePresented,
                    {.number = {htv::noSuchLabel}, .text = {"????", "htv_get_cert_by_label", "????"}});
    return certificateMissing;
  }
  if (!cciSslEnvState.AllowDefaultCert) {
    traceWithEcho(socket.work, consoleTls, "We will proceed anyway");
    return 0;
  }
  traceWithEcho(socket.work, consoleTls, "Using default key repository certificate.");
  return socket.setText(htv::HTV_KEYRING_LABEL, nullptr,
                        "htv_attribute_set_buffer - HTV_KEYRING_LABEL to NULL");
}

std::int32_t checkLabel(const Attributes& socket, SocketEnd end) {
  const auto status = lookUpLabel(socket.work, socket.conversation->CertificateLabel);
  if (status == htv::noSuchLabel) return withoutCertificate(socket, end);
  return cciSslReportError(socket.work, socket.conversation, status, "htv_get_cert_by_label");
}

std::int32_t setLabel(Work* work, CONV* conversation, SocketEnd end, LabelLevel level) {
  if (isRefusedForWantOfEnvironment(work)) return noTlsEnvironment;
  if (const auto result = addTokenName(work, conversation); result != 0) return result;
  const bool ofSocket = level == LabelLevel::socket, inbound = end == SocketEnd::inbound;
  const auto target =
      ofSocket ? socketAttributes(work, conversation) : environmentAttributes(work, conversation);
  traceWithEcho(work, consoleTls,
                inbound ? "SSL/TLS Server %s fallback CertificateLabel '%s'"
                        : "SSL/TLS outbound %s CertificateLabel '%s'",
                ofSocket ? "socket" : "environment", conversation->CertificateLabel);
  auto result = target.setText(htv::HTV_KEYRING_LABEL, conversation->CertificateLabel,
                               "htv_attribute_set_buffer - HTV_KEYRING_LABEL");
  if (result == 0 && ofSocket) result = checkLabel(target, end);
  if (result != 0) return result;

  if (inbound && ofSocket) return applyCertificateMap(target);
  traceWithEcho(work, consoleTls,
                inbound ? "Non-ZYL i: deferring inbound SNI configuration until socket init"
                        : "Outbound channel does not need an inbound SNI list");
  return 0;
}

}  // namespace

std::int32_t cciSslSetCertificateLabel(Work* work, CONV* conversation, SocketEnd end, LabelLevel level) {
  FunctionTrace trace(componentCommunications, tlsSetCertificateLabel);
  const MutexHold hold(environmentMutex());
  return trace.result(setLabel(work, conversation, end, level));
}

}  // namespace kx
