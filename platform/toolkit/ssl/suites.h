// Versions, suites and signature algorithms: from the caller's names to OpenSSL's.
#pragma once

#include <openssl/ssl.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/toolkit/ssl/settings.h"

namespace htv {

using Suites = std::vector<const SSL_CIPHER*>;

// All that run here: AES or no encryption, with an RSA or ECDHE key exchange.
Suites findRunningSuites(SSL_CTX* context);

// OpenSSL has one list of suites and one security level for all versions, so a socket runs on one of these.
struct Offer {
  int version;
  int securityLevel;
  Suites suites;
};

// What the settings allow, the best first. Names that cannot run are skipped.
std::vector<Offer> offersOf(const Settings& settings, const Suites& running);
void applyOffer(SSL* connection, const Offer& offer);

// Curves and signature algorithms.
void applyAlgorithms(SSL* connection, const Settings& settings);
// In OpenSSL's words, without SHA-1. Nothing when a name is unknown or none is left.
std::optional<std::string> signatureList(std::string_view names);

}  // namespace htv
