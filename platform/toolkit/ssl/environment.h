// An environment: the keys, trust anchors and settings that its sockets have in common.
#pragma once

#include <memory>

#include "platform/toolkit/ssl/settings.h"
#include "platform/toolkit/ssl/suites.h"

namespace htv {

// What every handle points to.
struct HandleRecord {
  enum class Kind : std::uint32_t { environment = 0x45565448, socket = 0x53565448 };  // "HTVE", "HTVS"
  Kind EyeCatcher;
  Settings settings{};
};

// What the initialisation makes. Sockets share it, so it stays until the last of them is closed.
struct Foundation {
  OpenToken token;  // first, so that it ends after its keys
  KeyRepository repository;
  RevocationListCache revocationLists;
  Owned<SSL_CTX, SSL_CTX_free> context;
  Suites runningSuites;
};

struct Environment : HandleRecord {
  std::shared_ptr<Foundation> foundation{};  // none before the initialisation
};

// Reads the repository and logs in to the token.
Status initialiseEnvironment(Environment* environment);

}  // namespace htv
