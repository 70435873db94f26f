/*
 * Steers a socket's handshake from inside OpenSSL's callbacks. prepareHandshake sets up the offers
 * and a client's identity; on the accepting side the client's hello then picks the offer and the
 * server name the identity, and either side judges the partner's certificate. Each decision leaves
 * its status in the socket's verdict, which failureOfHandshakeOrRecord prefers to OpenSSL's
 * errors. concludeHandshake stores the outcome and sets established, after which the same
 * callbacks treat a new handshake as a key reset and hold it to what was agreed.
 */
#include "platform/toolkit/ssl/handshake.h"

#include <openssl/err.h>

#include <algorithm>

#include "platform/toolkit/ssl/secure_socket.h"
#include "platform/toolkit/sys/toolkit_trace.h"

namespace htv {
namespace {

SecureSocket* socketOf(const SSL* connection) {
  // The socket must have been attached as app data before the handshake starts, since each
  // callback gets its state this way.
  return static_cast<SecureSocket*>(SSL_get_app_data(connection));
}

// Runs a decision inside a callback of OpenSSL, which no exception may pass through. True when the handshake
// goes on. What failed on the way to a good end must not be taken for a failure of the socket.
bool decide(SecureSocket* socket, auto decision) {
  try {
    socket->verdict = decision();
  } catch (const std::bad_alloc&) {
    socket->verdict = noMemory;
  } catch (const std::exception&) {
    socket->verdict = internalFailure;
  }
  // The queue is emptied after a refusal too, so from here on the verdict alone carries the
  // reason.
  ERR_clear_error();
  return socket->verdict == ok;
}

// ---- This end's certificate ----

Status present(SecureSocket* socket, const Identity& identity) {
  // Without this flag OpenSSL refuses to set a certificate where the connection already has one.
  constexpr int replacing = 1;
  // Points into the repository, which the socket's share of the foundation keeps alive.
  // statusOfError reads it later to tell a token's failures from others.
  socket->identity = &identity;
  trace("Presenting '%s'", identity.label.c_str());
  if (SSL_use_cert_and_key(socket->connection.get(), identity.certificate.get(), identity.key.get(),
                           identity.issuers.get(), replacing) == 1)
    return ok;
  // Only peeks, so the error stays queued for the trace. A mismatch with a key on the token is
  // blamed on the token; whatever else OpenSSL rejects is blamed on the certificate.
  const bool keyDiffers = ERR_GET_REASON(ERR_peek_last_error()) == SSL_R_PRIVATE_KEY_MISMATCH;
  return identity.onToken && keyDiffers ? tokenFailed : ownCertificateUnusable;
}

Status presentByServerName(SecureSocket* socket) {
  const auto& settings = socket->settings;
  const char* name = SSL_get_servername(socket->connection.get(), TLSEXT_NAMETYPE_host_name);
  // A client that names no server is looked up under the empty name, and so gets the default label
  // unless the map has an entry for that.
  socket->result.serverName = name == nullptr ? "" : name;
  const auto entry = settings.labelsByServerName.find(socket->result.serverName);
  const Identity* identity =
      findIdentity(socket->foundation->repository,
                   entry == settings.labelsByServerName.end() ? settings.label : entry->second);
  return identity == nullptr ? noSuchLabel : present(socket, *identity);
}

int onServerName(SSL* connection, int* alert, void*) {
  SecureSocket* socket = socketOf(connection);
  if (!socket->settings.inbound) return SSL_TLSEXT_ERR_NOACK;
  // At a key reset the identity chosen first stays, and the stored server name is not overwritten.
  if (socket->established || decide(socket, [socket] { return presentByServerName(socket); }))
    return SSL_TLSEXT_ERR_OK;
  *alert = SSL_AD_HANDSHAKE_FAILURE;
  return SSL_TLSEXT_ERR_ALERT_FATAL;
}

// ---- The client's hello ----

void freeSuiteList(STACK_OF(SSL_CIPHER) * list) {
  // Frees the list alone: the suites in it are OpenSSL's own static entries.
  sk_SSL_CIPHER_free(list);
}
using SuiteList = Owned<STACK_OF(SSL_CIPHER), freeSuiteList>;

bool holds(const SuiteList& list, std::uint16_t number) {
  for (int i = 0; i < sk_SSL_CIPHER_num(list.get()); ++i)
    if (SSL_CIPHER_get_protocol_id(sk_SSL_CIPHER_value(list.get(), i)) == number) return true;
  return false;
}

bool renegotiatesSecurely(SSL* connection, const SuiteList& signals) {
  const unsigned char* extension = nullptr;
  std::size_t length = 0;
  // A client can announce secure renegotiation by a signalling suite or by the extension, and
  // either will do. The mask cuts OpenSSL's constant 0x030000FF down to 0x00FF, the two-byte
  // number that holds compares.
  return holds(signals, SSL3_CK_SCSV & 0xFFFF) ||
         SSL_client_hello_get0_ext(connection, TLSEXT_TYPE_renegotiate, &extension, &length) == 1;
}

// The best offer that has one of the client's suites. Without one, the handshake fails a step later, when
// the server name is known.
Status chooseOffer(SecureSocket* socket) {
  SSL* connection = socket->connection.get();
  const unsigned char* bytes = nullptr;
  const auto length = SSL_client_hello_get0_ciphers(connection, &bytes);
  STACK_OF(SSL_CIPHER)* suiteList = nullptr, *signalList = nullptr;
  if (SSL_bytes_to_cipher_list(connection, bytes, length, SSL_client_hello_isv2(connection), &suiteList,
                               &signalList) != 1)
    return noHandshake;
  // OpenSSL has allocated both lists for the caller, so they get their owners before the next
  // return.
  const SuiteList suites(suiteList), signals(signalList);
  if (!renegotiatesSecurely(connection, signals)) return noCommonVersion;

  const auto highest = static_cast<int>(SSL_client_hello_get0_legacy_version(connection));
  // A hello with 0x0302 rules out an offer of 0x0303 but leaves one of 0x0301. Of the offers left,
  // the first in this end's order wins, not the client's favourite.
  const auto spoken = [&](const Offer& offer) { return offer.version <= highest; };
  const auto common = [&](const SSL_CIPHER* suite) {
    return holds(suites, SSL_CIPHER_get_protocol_id(suite));
  };
  auto chosen = std::ranges::find_if(socket->offers, [&](const Offer& offer) {
    return spoken(offer) && std::ranges::any_of(offer.suites, common);
  });
  if (chosen == socket->offers.end()) chosen = std::ranges::find_if(socket->offers, spoken);
  if (chosen == socket->offers.end()) return noCommonVersion;
  applyOffer(connection, *chosen);
  return ok;
}

int onClientHello(SSL* connection, int* alert, void*) {
  SecureSocket* socket = socketOf(connection);
  socket->sawClientHello = true;
  // False at the first hello, true at each later one, as established is set in between.
  socket->clientResets = socket->established;
  if (socket->established || decide(socket, [socket] { return chooseOffer(socket); }))
    return SSL_CLIENT_HELLO_SUCCESS;
  *alert = socket->verdict == noCommonVersion ? SSL_AD_PROTOCOL_VERSION : SSL_AD_HANDSHAKE_FAILURE;
  return SSL_CLIENT_HELLO_ERROR;
}

// ---- The partner's certificate ----

Status validatePartner(SecureSocket* socket, X509* certificate, STACK_OF(X509) * sentAlong) {
  const auto& settings = socket->settings;
  Foundation& foundation = *socket->foundation;
  auto& result = socket->result;
  const auto chain =
      validateChain(foundation.repository, settings.chainRules,
                    settings.inbound ? Role::client : Role::server, certificate, sentAlong, &result.refusal);
  if (chain == nullptr) return statusOf(result.refusal);
  // Asked only about a chain that is valid. A certificate that no source answers for does not
  // refuse the partner; it is noted in result.unknown for the caller to judge.
  const X509* revoked = findRevoked(foundation.repository, settings.revocation, &foundation.revocationLists,
                                    chain.get(), &result.unknown);
  if (revoked == nullptr) return ok;
  result.refusal = refusalOf(revoked, X509_V_ERR_CERT_REVOKED);
  return certificateRefused;
}

// At a key reset nothing is validated or fetched again: the caller has accepted this partner, and no other.
Status recognisePartner(const SecureSocket& socket, const X509* certificate) {
  const auto& first = socket.result.partner;
  // A partner that showed no certificate at first is refused if it brings one now.
  return first != nullptr && X509_cmp(first.get(), certificate) == 0 ? ok : certificateChanged;
}

int onCertificate(X509_STORE_CTX* received, void*) {
  SecureSocket* socket =
      socketOf(static_cast<SSL*>(X509_STORE_CTX_get_ex_data(received, SSL_get_ex_data_X509_STORE_CTX_idx())));
  X509* certificate = X509_STORE_CTX_get0_cert(received);
  const bool accepted = decide(socket, [&] {
    return socket->established
               ? recognisePartner(*socket, certificate)
               : validatePartner(socket, certificate, X509_STORE_CTX_get0_untrusted(received));
  });
  if (accepted) return 1;
  const int error = socket->result.refusal.error;  // chooses the alert
  // The error must not stay X509_V_OK on a refusal. A changed certificate at a key reset, for one,
  // sets no refusal, so the general rejection stands in.
  X509_STORE_CTX_set_error(received, error != X509_V_OK ? error : X509_V_ERR_CERT_REJECTED);
  return 0;
}

// ---- Trace and failures ----

void onProgress(const SSL* connection, int where, int value) {
  if (!isTracing()) return;
  if ((where & SSL_CB_ALERT) != 0)
    trace("Alert %s: %s, %s", (where & SSL_CB_READ) != 0 ? "received" : "sent",
          SSL_alert_type_string_long(value), SSL_alert_desc_string_long(value));
  else if ((where & SSL_CB_LOOP) != 0)
    trace("Handshake: %s", SSL_state_string_long(connection));
  else if ((where & SSL_CB_HANDSHAKE_DONE) != 0)
    trace("Handshake complete: %s, %s", SSL_get_version(connection),
          SSL_CIPHER_standard_name(SSL_get_current_cipher(connection)));
}

Status statusOfReason(int reason) {
  switch (reason) {
    case SSL_R_NO_SHARED_CIPHER:
    case SSL_R_NO_SHARED_SIGNATURE_ALGORITHMS:
    case SSL_R_SSLV3_ALERT_HANDSHAKE_FAILURE: return noCommonSuite;
    case SSL_R_UNSUPPORTED_PROTOCOL:
    case SSL_R_WRONG_SSL_VERSION:
    case SSL_R_VERSION_TOO_LOW:
    case SSL_R_TLSV1_ALERT_PROTOCOL_VERSION:
    case SSL_R_UNSAFE_LEGACY_RENEGOTIATION_DISABLED: return noCommonVersion;
    case SSL_R_PEER_DID_NOT_RETURN_A_CERTIFICATE: return certificateChanged;  // asked for only at a reset
    default: return badRecord;
  }
}

Status statusOfError(const SecureSocket& socket, unsigned long error) {
  const int library = ERR_GET_LIB(error);
  // The PKCS#11 library has got its numbers at run time.
  if (library >= ERR_LIB_USER && socket.identity != nullptr && socket.identity->onToken) return tokenFailed;
  return library == ERR_LIB_SSL ? statusOfReason(ERR_GET_REASON(error)) : badRecord;
}

}  // namespace

void setHandshakeCallbacks(SSL_CTX* context) {
  // On the accepting side this asks for a certificate but lets a client without one through;
  // concludeHandshake tightens it for key resets.
  SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
  SSL_CTX_set_cert_verify_callback(context, onCertificate, nullptr);
  SSL_CTX_set_client_hello_cb(context, onClientHello, nullptr);
  SSL_CTX_set_tlsext_servername_callback(context, onServerName);
  SSL_CTX_set_info_callback(context, onProgress);
}

Status prepareHandshake(SecureSocket* socket) {
  const auto& settings = socket->settings;
  SSL* connection = socket->connection.get();
  socket->offers = offersOf(settings, socket->foundation->runningSuites);
  if (socket->offers.empty()) return suiteCannotRun;
  // A client keeps this first offer. An accepting socket has it replaced in chooseOffer once the
  // hello is known.
  applyOffer(connection, socket->offers.front());
  applyAlgorithms(connection, settings);
  if (settings.inbound) {
    // OpenSSL turns down renegotiation by a client unless this is set, and key resets come from
    // the client.
    SSL_set_options(connection, SSL_OP_ALLOW_CLIENT_RENEGOTIATION);
    SSL_set_accept_state(connection);
    return ok;
  }

  SSL_set_options(connection, SSL_OP_NO_RENEGOTIATION);
  SSL_set_connect_state(connection);
  if (!settings.serverName.empty() && SSL_set_tlsext_host_name(connection, settings.serverName.c_str()) != 1)
    return unknownAttribute;
  // A client may go on without an identity and simply presents none, whereas an accepting socket
  // without one fails with noSuchLabel.
  const Identity* identity = findIdentity(socket->foundation->repository, settings.label);
  return identity == nullptr ? ok : present(socket, *identity);
}

void concludeHandshake(SecureSocket* socket) {
  SSL* connection = socket->connection.get();
  const SSL_CIPHER* suite = SSL_get_current_cipher(connection);
  auto& result = socket->result;
  result.suite = SSL_CIPHER_standard_name(suite);
  result.protocol =
      SSL_version(connection) == TLS1_VERSION ? HTV_PROTOCOL_USED_TLSV10 : HTV_PROTOCOL_USED_TLSV12;
  result.partner = shareCertificate(SSL_get0_peer_certificate(connection));
  if (result.partner != nullptr) result.partnerInfo = std::make_unique<CertificateInfo>(result.partner.get());

  // The caller checks suite and partner once, so a key reset may change neither.
  if (socket->settings.inbound) {
    // Narrows the connection to the one version and suite in use, because onClientHello chooses no
    // offer at a reset.
    applyOffer(connection, {SSL_version(connection), SSL_get_security_level(connection), {suite}});
    // A client that has shown a certificate must show it again. If it sends none, OpenSSL's error
    // becomes certificateChanged in statusOfReason.
    if (result.partner != nullptr)
      SSL_set_verify(connection, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
  }
  // Comes last, since the entry points and callbacks take the results above as complete once this
  // is set.
  socket->established = true;
}

Status failureOfHandshakeOrRecord(const SecureSocket& socket) {
  // Also means that nothing better is known yet. The loop empties the queue from the oldest error
  // on, and the first that maps to something else stays: badRecord, noCommonSuite, noCommonVersion
  // gives noCommonSuite.
  Status status = badRecord;
  while (const auto error = ERR_get_error()) {
    const char* reason = ERR_reason_error_string(error);
    trace("OpenSSL error %08lX: %s", error, reason != nullptr ? reason : "");
    if (status == badRecord) status = statusOfError(socket, error);
  }
  // Looked at only after the loop, so that OpenSSL's errors are traced and removed even when the
  // verdict decides.
  if (socket.verdict != ok) return socket.verdict;
  return socket.settings.inbound && !socket.sawClientHello ? noHandshake : status;
}

}  // namespace htv
