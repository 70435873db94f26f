/*
 * Builds the chain from a partner's certificate to an anchor of the repository and turns a failure
 * into a text that names the certificate and the reason. OpenSSL validates with the flags that the
 * rules call for; the stricter test of the issuers follows only on a chain that it has accepted.
 * Each refusal is made by refusalOf, and statusOf later sorts its error number into one of two
 * statuses.
 */
#include "platform/toolkit/cms/certificate_chains.h"

#include <openssl/x509v3.h>

#include "platform/toolkit/sys/toolkit_trace.h"

namespace htv {
namespace {

// The Suite B flag for 128 bits admits P-256 and P-384, the one for 192 bits only P-384.
unsigned long flagsOf(const ChainRules& rules) {
  unsigned long flags = rules.rfc5280 ? X509_V_FLAG_X509_STRICT | X509_V_FLAG_POLICY_CHECK : 0;
  if (rules.suiteB == SuiteB::bits128) flags |= X509_V_FLAG_SUITEB_128_LOS;
  if (rules.suiteB == SuiteB::bits192) flags |= X509_V_FLAG_SUITEB_192_LOS;
  return flags;
}

// The stack is a copy, so the partner's certificates do not get into the repository that all
// sockets share. OpenSSL uses the result to build the chain and trusts none of it.
Certificates possibleIssuers(const KeyRepository& repository, STACK_OF(X509) * sentAlong) {
  Certificates all(made(X509_chain_up_ref(repository.intermediates.get())));
  for (int i = 0; i < sk_X509_num(sentAlong); ++i) addCertificate(all.get(), sk_X509_value(sentAlong, i));
  return all;
}

// OpenSSL takes an anchor of version 1, or one whose key usage allows it, for an authority.
X509* issuerThatIsNoAuthority(STACK_OF(X509) * chain) {
  constexpr std::uint32_t authority = EXFLAG_BCONS | EXFLAG_CA;
  // Starts at 1, as the partner's own certificate need not be an authority.
  for (int i = 1; i < sk_X509_num(chain); ++i) {
    X509* issuer = sk_X509_value(chain, i);
    if ((X509_get_extension_flags(issuer) & authority) != authority) return issuer;
  }
  return nullptr;
}

void traceChain(STACK_OF(X509) * chain) {
  for (int i = 0; isTracing() && i < sk_X509_num(chain); ++i)
    trace("Chain %d: %s", i, describe(sk_X509_value(chain, i)).c_str());
}

}  // namespace

Refusal refusalOf(const X509* certificate, int error) {
  Refusal refusal{error, ldapNameText(X509_get_subject_name(certificate)) + " (" +
                             X509_verify_cert_error_string(error) + ")"};
  trace("Refused: %s", refusal.text.c_str());
  return refusal;
}

Status statusOf(const Refusal& refusal) {
  // Works because OpenSSL numbers its Suite B errors without a gap, 56 to 61.
  const bool ofSuiteB = refusal.error >= X509_V_ERR_SUITE_B_INVALID_VERSION &&
                        refusal.error <= X509_V_ERR_SUITE_B_CANNOT_SIGN_P_384_WITH_P_256;
  return ofSuiteB ? belowSuiteB : certificateRefused;
}

Certificates validateChain(const KeyRepository& repository, const ChainRules& rules, Role partner,
                           X509* certificate, STACK_OF(X509) * sentAlong, Refusal* refusal) {
  // Declared before the context, which only borrows the stack and so has to be destroyed first.
  const auto issuers = possibleIssuers(repository, sentAlong);
  const Owned<X509_STORE_CTX, X509_STORE_CTX_free> check(made(X509_STORE_CTX_new()));
  if (X509_STORE_CTX_init(check.get(), repository.anchors.get(), certificate, issuers.get()) != 1 ||
      X509_STORE_CTX_set_default(check.get(), partner == Role::server ? "ssl_server" : "ssl_client") != 1)
    throw std::bad_alloc();
  X509_STORE_CTX_set_flags(check.get(), flagsOf(rules));

  const bool valid = X509_verify_cert(check.get()) == 1;
  Certificates chain(X509_STORE_CTX_get1_chain(check.get()));
  traceChain(chain.get());
  if (!valid || chain == nullptr) {
    // Either may be lacking after a failure; then the partner's certificate and an unspecified
    // error stand in.
    const X509* failed = X509_STORE_CTX_get_current_cert(check.get());
    const int error = X509_STORE_CTX_get_error(check.get());
    *refusal = refusalOf(failed != nullptr ? failed : certificate,
                         error != X509_V_OK ? error : X509_V_ERR_UNSPECIFIED);
    return nullptr;
  }
  const X509* unfit = rules.strictBasicConstraints ? issuerThatIsNoAuthority(chain.get()) : nullptr;
  if (unfit == nullptr) return chain;
  *refusal = refusalOf(unfit, X509_V_ERR_INVALID_CA);
  return nullptr;
}

}  // namespace htv
