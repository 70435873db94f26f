/*
 * Turns an environment's settings into the foundation that its sockets share: the repository
 * first, then the token if a driver is named, then the OpenSSL context and the suites that run in
 * it. The environment receives it only at the very end, so a failed attempt leaves none behind and
 * may be repeated.
 */
#include "platform/toolkit/ssl/environment.h"

#include "platform/toolkit/ssl/handshake.h"

namespace htv {
namespace {

// Whatever openssl.cnf may have said is replaced, here and for each socket in suites.cpp.
SSL_CTX* makeContext() {
  SSL_CTX* context = made(SSL_CTX_new(TLS_method()));
  SSL_CTX_clear_options(context, SSL_CTX_get_options(context));
  // A key reset is a renegotiation, which TLS 1.3 no longer has.
  SSL_CTX_set_options(context, SSL_OP_NO_COMPRESSION | SSL_OP_NO_TICKET | SSL_OP_NO_TLSv1_3 |
                                   SSL_OP_NO_SESSION_RESUMPTION_ON_RENEGOTIATION);
  SSL_CTX_set_mode(context, SSL_MODE_AUTO_RETRY | SSL_MODE_NO_AUTO_CHAIN);
  SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
  setHandshakeCallbacks(context);
  return context;
}

}  // namespace

Status initialiseEnvironment(Environment* environment) {
  if (environment->foundation != nullptr) return wrongState;
  Settings& settings = environment->settings;
  auto foundation = std::make_shared<Foundation>();
  auto status = readKeyRepository(settings.repository, settings.stashFile, &foundation->repository);
  if (status == ok && !settings.token.driver.empty())
    status = openToken(settings.token, &foundation->repository, &foundation->token);
  settings.token.password = std::string_view("");
  if (status != ok) return status;

  foundation->context.reset(makeContext());
  foundation->runningSuites = findRunningSuites(foundation->context.get());
  environment->foundation = std::move(foundation);
  return ok;
}

}  // namespace htv
