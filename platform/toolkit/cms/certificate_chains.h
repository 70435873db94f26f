// Whether a partner's certificate leads to a trust anchor of the repository.
#pragma once

#include <string>

#include "platform/toolkit/cms/key_repository.h"

#pragma GCC visibility push(default)
namespace htv {

// 112 bits, whatever the suite: no RSA key below 2048 bits, no SHA-1.
constexpr int authenticationLevel = 2;

enum class SuiteB { off, bits128, bits192 };

struct ChainRules {
  bool rfc5280 = false;
  bool strictBasicConstraints = false;
  SuiteB suiteB = SuiteB::off;
};

struct Refusal {
  int error = X509_V_OK;
  std::string text;  // the subject of the certificate that failed, and why
};

Refusal refusalOf(const X509* certificate, int error);
// certificateRefused, or belowSuiteB.
Status statusOf(const Refusal& refusal);

enum class Role { server, client };

// The chain from the certificate to its anchor, or null and the refusal.
Certificates validateChain(const KeyRepository& repository, const ChainRules& rules, Role partner,
                           X509* certificate, STACK_OF(X509) * sentAlong, Refusal* refusal);

}  // namespace htv
#pragma GCC visibility pop
