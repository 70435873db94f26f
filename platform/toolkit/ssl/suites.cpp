/*
 * Turns the caller's names into what one OpenSSL connection can run. findRunningSuites asks a
 * context which suites exist; offersOf picks the named ones from that list and sorts them into
 * offers, each with one protocol version and one security level; applyOffer puts an offer on a
 * connection. applyAlgorithms sets curves and signature algorithms separately. A Suite B level in
 * the settings narrows the suites and replaces the signature algorithms.
 */
#include "platform/toolkit/ssl/suites.h"

#include <algorithm>
#include <functional>

namespace htv {
namespace {

// OpenSSL's level 2 asks for at least 112 bits of security.
constexpr int usualLevel = 2;
constexpr int anyLevel = 0;  // TLS 1.0 and suites without encryption need it

constexpr std::string_view suiteB128 = "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256";
constexpr std::string_view suiteB192 = "TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384";

constexpr char usualSignatures[] =
    "ECDSA+SHA256:ECDSA+SHA384:ECDSA+SHA512:RSA+SHA256:RSA+SHA384:RSA+SHA512:"
    "RSA-PSS+SHA256:RSA-PSS+SHA384:RSA-PSS+SHA512";

// Separated by commas; blanks round them do not count.
std::vector<std::string_view> namesIn(std::string_view list) {
  std::vector<std::string_view> names;
  while (!list.empty()) {
    // Without a separator the whole rest is one name. In "A, B" the comma ends "A", and the blank
    // after it gives an empty piece, which is dropped.
    const auto end = std::min(list.find_first_of(", "), list.size());
    if (end > 0) names.push_back(list.substr(0, end));
    list.remove_prefix(std::min(end + 1, list.size()));
  }
  return names;
}

Suites suitesNamed(const std::vector<std::string_view>& names, const Suites& running) {
  Suites suites;
  for (const auto name : names) {
    const auto found = std::ranges::find_if(
        running, [&](const SSL_CIPHER* suite) { return name == SSL_CIPHER_standard_name(suite); });
    if (found != running.end()) suites.push_back(*found);
  }
  return suites;
}

std::vector<std::string_view> tls12Names(const Settings& settings) {
  auto names = namesIn(settings.tls12Suites);
  const auto level = settings.chainRules.suiteB;
  if (level == SuiteB::off) return names;
  if (names.empty()) names = {suiteB128, suiteB192};
  // At 128 bits both suites stay, at 192 bits only the AES-256 one, in the caller's order. A list
  // with neither ends up empty, so there is no TLS 1.2 offer.
  std::erase_if(
      names, [&](auto name) { return name != suiteB192 && (name != suiteB128 || level != SuiteB::bits128); });
  return names;
}

bool encrypts(const SSL_CIPHER* suite) {
  return SSL_CIPHER_get_cipher_nid(suite) != NID_undef;
}

bool needsTls12(const SSL_CIPHER* suite) {
  return std::string_view(SSL_CIPHER_get_version(suite)) == "TLSv1.2";
}

// Takes the suites by value, because offersOf splits one list into two offers.
void addOffer(std::vector<Offer>* offers, int version, int level, Suites suites, auto isUnfit) {
  std::erase_if(suites, isUnfit);
  if (!suites.empty()) offers->push_back({version, level, std::move(suites)});
}

// OpenSSL fails these calls only for want of memory: their arguments are the toolkit's own.
void must(long result) {
  if (result != 1) throw std::bad_alloc();
}

}  // namespace

Suites findRunningSuites(SSL_CTX* context) {
  must(SSL_CTX_set_cipher_list(context, "kRSA+AES:kECDHE+AES:kRSA+eNULL:kECDHE+eNULL:!aNULL"));
  const auto* list = SSL_CTX_get_ciphers(context);
  Suites suites;
  // TLS 1.3 suites stay in the list whatever the string above says. They are tied to no key
  // exchange, which is how they are told apart.
  for (int i = 0; i < sk_SSL_CIPHER_num(list); ++i)
    if (const auto* suite = sk_SSL_CIPHER_value(list, i); SSL_CIPHER_get_kx_nid(suite) != NID_kx_any)
      suites.push_back(suite);
  return suites;
}

std::vector<Offer> offersOf(const Settings& settings, const Suites& running) {
  std::vector<Offer> offers;
  if (settings.tls12) {
    const auto suites = suitesNamed(tls12Names(settings), running);
    // With TLS_RSA_WITH_AES_128_CBC_SHA256 and TLS_RSA_WITH_NULL_SHA256 named, the first is
    // offered at level 2 and the second at level 0, so no encrypted TLS 1.2 suite runs at the low
    // level.
    addOffer(&offers, TLS1_2_VERSION, usualLevel, suites, std::not_fn(encrypts));
    addOffer(&offers, TLS1_2_VERSION, anyLevel, suites, encrypts);
  }
  if (settings.tls10 && settings.chainRules.suiteB == SuiteB::off)
    addOffer(&offers, TLS1_VERSION, anyLevel, suitesNamed(namesIn(settings.tls10Suites), running),
             needsTls12);
  return offers;
}

void applyOffer(SSL* connection, const Offer& offer) {
  std::string list;
  for (const auto* suite : offer.suites) list.append(SSL_CIPHER_get_name(suite)).append(":");
  SSL_set_security_level(connection, offer.securityLevel);
  // Equal bounds pin the connection to the one version its suites were chosen for.
  must(SSL_set_min_proto_version(connection, offer.version));
  must(SSL_set_max_proto_version(connection, offer.version));
  must(SSL_set_cipher_list(connection, list.c_str()));
}

void applyAlgorithms(SSL* connection, const Settings& settings) {
  const char* curves = "X25519:P-256:P-384:P-521";
  // The settings' list reaches OpenSSL as it stands, so it must have the form that signatureList
  // makes.
  const char* signatures =
      settings.signatureAlgorithms.empty() ? usualSignatures : settings.signatureAlgorithms.c_str();
  if (settings.chainRules.suiteB == SuiteB::bits128) {
    curves = "P-256:P-384";
    signatures = "ECDSA+SHA256:ECDSA+SHA384";
  } else if (settings.chainRules.suiteB == SuiteB::bits192) {
    curves = "P-384";
    signatures = "ECDSA+SHA384";
  }
  must(SSL_set1_groups_list(connection, curves));
  must(SSL_set1_sigalgs_list(connection, signatures));
  must(SSL_set1_client_sigalgs_list(connection, signatures));
}

std::optional<std::string> signatureList(std::string_view names) {
  if (names.empty()) return "";
  std::string list;
  for (const auto name : namesIn(names)) {
    std::string entry;
    for (const std::string key : {"RSA", "ECDSA", "DSA"})
      for (const std::string digest : {"SHA1", "SHA224", "SHA256", "SHA384", "SHA512"})
        if (name == "HTV_TLS_SIGALG_" + key + "_WITH_" + digest) entry = key + "+" + digest;
    if (entry.empty()) return {};
    // The colons stop a match inside a longer name: DSA+SHA256 is also the tail of ECDSA+SHA256.
    const bool repeated = (":" + list).find(":" + entry) != std::string::npos;
    if (!entry.ends_with("SHA1") && !repeated) list += (list.empty() ? "" : ":") + entry;
  }
  return list.empty() ? std::nullopt : std::optional(list);
}

}  // namespace htv
