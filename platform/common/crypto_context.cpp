#include "platform/common/crypto_context.h"

#include <openssl/crypto.h>
#include <openssl/provider.h>

namespace kx {

namespace {

// Kept where the leak check finds it; never unloaded, since other threads may still use it at process end.
OSSL_PROVIDER* defaultProvider = nullptr;

OSSL_LIB_CTX* makeContext() {
  // libcrypto's own exit handler would clear its state under threads that still run.
  if (OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr) != 1) return nullptr;
  OSSL_LIB_CTX* context = OSSL_LIB_CTX_new();
  if (context == nullptr) return nullptr;
  defaultProvider = OSSL_PROVIDER_load(context, "default");
  if (defaultProvider != nullptr) return context;
  OSSL_LIB_CTX_free(context);
  return nullptr;
}

}  // namespace

OSSL_LIB_CTX* cryptoContext() noexcept {
  static OSSL_LIB_CTX* const context = makeContext();
  return context;
}

}  // namespace kx
