// Certificates for tests and benchmarks, made when they run.
#pragma once

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

namespace pki {

using Key = std::shared_ptr<EVP_PKEY>;
using Pairs = std::vector<std::pair<std::string, std::string>>;

inline Key ecKey(const char* curve = "P-256") {
  return {EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", curve), EVP_PKEY_free};
}
// The size has to be passed as std::size_t: the OpenSSL function takes variable arguments and
// reads that type for RSA, so a plain int would be undefined.
inline Key newRsaKey(std::size_t bits) {
  return {EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", bits), EVP_PKEY_free};
}
// Always the same: a new one takes long.
inline Key rsaKey() {
  // Made at the first call and then shared, so certificates issued with it have the same public
  // key.
  static const Key key = newRsaKey(2048);
  return key;
}

// Collects what the given function writes to a BIO in memory. The data belongs to the BIO and is
// copied by length before that is freed, since DER may contain zero octets.
inline std::string written(auto write) {
  const std::unique_ptr<BIO, int (*)(BIO*)> memory(BIO_new(BIO_s_mem()), BIO_free);
  write(memory.get());
  char* data = nullptr;
  const auto length = BIO_get_mem_data(memory.get(), &data);
  return {data, static_cast<std::size_t>(length)};
}

struct Certificate {
  std::shared_ptr<X509> x509;
  Key key;

  std::string pem() const {
    return written([&](BIO* out) { PEM_write_bio_X509(out, x509.get()); });
  }
  std::string der() const {
    return written([&](BIO* out) { i2d_X509_bio(out, x509.get()); });
  }
  std::string keyPem() const {
    // No cipher and no password are given, so the key is written unencrypted.
    return written(
        [&](BIO* out) { PEM_write_bio_PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr); });
  }
  long serial() const { return ASN1_INTEGER_get(X509_get0_serialNumber(x509.get())); }
};

constexpr long day = 24 * 60 * 60;

// What issue() puts in a certificate. Left as it is, it describes a version 3 certificate for
// CN=server, valid from yesterday to tomorrow, with a new P-256 key for each request.
struct Request {
  Pairs subject = {{"O", "Lab"}, {"CN", "server"}};
  Pairs extensions = {};  // as openssl.cnf writes them
  Key key = ecKey();
  const EVP_MD* digest = EVP_sha256();
  long from = -day, until = day;  // seconds from now
  bool version1 = false;
};

// Adds one extension from its text. The context names both certificates because values such as
// "hash" and "keyid,issuer" are computed from them, so their keys and names must be set already.
// OpenSSL adds a copy, hence the free at the end; a text it cannot read throws.
inline void addExtension(X509* certificate, X509* issuer, const std::string& name, const std::string& value) {
  X509V3_CTX context{};
  X509V3_set_ctx(&context, issuer, certificate, nullptr, nullptr, 0);
  X509_EXTENSION* extension = X509V3_EXT_nconf(nullptr, &context, name.c_str(), value.c_str());
  if (extension == nullptr) throw std::runtime_error("no extension " + name + "=" + value);
  X509_add_ext(certificate, extension, -1);
  X509_EXTENSION_free(extension);
}

// Without an issuer it signs itself.
inline Certificate issue(const Request& request, const Certificate* issuer) {
  // Counts across all issuers in the process, so no two certificates share a serial number; the
  // first gets 0x1001.
  static long lastSerial = 0x1000;
  Certificate made{{X509_new(), X509_free}, request.key};
  X509* certificate = made.x509.get();
  // From here on a self-signed certificate is its own issuer, so the steps below depend on their
  // order: the subject is set before it is copied as issuer name, the public key before it is
  // hashed, and the subject's key identifier before the authority's refers to it.
  if (issuer == nullptr) issuer = &made;
  X509_set_version(certificate, request.version1 ? X509_VERSION_1 : X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate), ++lastSerial);
  X509_gmtime_adj(X509_getm_notBefore(certificate), request.from);
  X509_gmtime_adj(X509_getm_notAfter(certificate), request.until);
  // Each attribute is appended as a part of its own, in the order of the request: O=Lab, then
  // CN=server.
  for (const auto& [attribute, value] : request.subject)
    X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate), attribute.c_str(), V_ASN1_UTF8STRING,
                               reinterpret_cast<const unsigned char*>(value.data()),
                               static_cast<int>(value.size()), -1, 0);
  X509_set_issuer_name(certificate, X509_get_subject_name(issuer->x509.get()));
  X509_set_pubkey(certificate, request.key.get());
  // Extensions exist only since version 3, so a version 1 certificate goes without the
  // identifiers.
  if (!request.version1) {
    addExtension(certificate, issuer->x509.get(), "subjectKeyIdentifier", "hash");
    addExtension(certificate, issuer->x509.get(), "authorityKeyIdentifier", "keyid,issuer");
  }
  for (const auto& [name, value] : request.extensions)
    addExtension(certificate, issuer->x509.get(), name, value);
  // Comes last because the signature covers the fields above; whoever changes the certificate
  // later must sign it again.
  if (X509_sign(certificate, issuer->key.get(), request.digest) == 0) throw std::runtime_error("cannot sign");
  return made;
}

// A request for a certificate that may sign others and revocation lists; further extensions are
// placed in front of those two.
inline Request authority(const std::string& name, Pairs more = {}) {
  more.insert(more.end(),
              {{"basicConstraints", "critical,CA:TRUE"}, {"keyUsage", "critical,keyCertSign,cRLSign"}});
  return {.subject = {{"O", "Lab"}, {"CN", name}}, .extensions = std::move(more)};
}

inline Request named(const std::string& name, Key key = ecKey()) {
  return {.subject = {{"O", "Lab"}, {"CN", name}}, .key = std::move(key)};
}

enum class ListKind { complete, delta };

// In DER.
inline std::string revocationList(const Certificate& issuer, const std::vector<Certificate>& revoked,
                                  long until = day, ListKind kind = ListKind::complete) {
  // A time relative to now. The setters below copy it, so it may be freed at the end of the
  // statement that uses it.
  const auto time = [](long seconds) {
    return std::shared_ptr<ASN1_TIME>(X509_gmtime_adj(nullptr, seconds), ASN1_TIME_free);
  };
  const std::shared_ptr<X509_CRL> list(X509_CRL_new(), X509_CRL_free);
  X509_CRL_set_version(list.get(), X509_CRL_VERSION_2);
  X509_CRL_set_issuer_name(list.get(), X509_get_subject_name(issuer.x509.get()));
  // Two days back, so that a list with until = -day is out of date and yet ends after it began.
  X509_CRL_set1_lastUpdate(list.get(), time(-2 * day).get());
  X509_CRL_set1_nextUpdate(list.get(), time(until).get());
  for (const auto& certificate : revoked) {
    X509_REVOKED* entry = X509_REVOKED_new();
    X509_REVOKED_set_serialNumber(entry, X509_get_serialNumber(certificate.x509.get()));
    X509_REVOKED_set_revocationDate(entry, time(-2 * day).get());
    // The list takes over the entry, so it is not freed here.
    X509_CRL_add0_revoked(list.get(), entry);
  }
  // A delta list names the list it builds on. That indicator is critical (1), so a reader that
  // does not know it may not take the list for a complete one; the number is not (0).
  if (kind == ListKind::delta) {
    const std::shared_ptr<ASN1_INTEGER> base(s2i_ASN1_INTEGER(nullptr, "1"), ASN1_INTEGER_free);
    X509_CRL_add1_ext_i2d(list.get(), NID_crl_number, base.get(), 0, X509V3_ADD_DEFAULT);
    X509_CRL_add1_ext_i2d(list.get(), NID_delta_crl, base.get(), 1, X509V3_ADD_DEFAULT);
  }
  // Signed after entries and extensions are in place, since both are covered.
  X509_CRL_sign(list.get(), issuer.key.get(), EVP_sha256());
  return written([&](BIO* out) { i2d_X509_CRL_bio(out, list.get()); });
}

}  // namespace pki
