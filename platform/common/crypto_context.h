// The library's own context of libcrypto, apart from whatever the application configures there.
#pragma once

#include <openssl/types.h>

namespace kx {

// Made at first use and kept for the life of the process; null when libcrypto cannot be used.
OSSL_LIB_CTX* cryptoContext() noexcept;

}  // namespace kx
