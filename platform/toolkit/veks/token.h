// Certificates whose keys lie on a PKCS#11 token, and sign there.
#pragma once

#include <memory>
#include <string>

#include "platform/toolkit/cms/key_repository.h"

#pragma GCC visibility push(default)
namespace htv {

struct TokenSettings {
  std::string driver;
  std::string label;
  Secret password;
};

// The driver and the login. It has to outlive the keys that came from it.
struct Token;
void closeToken(Token* token);
using OpenToken = Owned<Token, closeToken>;

// Adds what the token can present to the repository, under the labels "token:label".
Status openToken(const TokenSettings& settings, KeyRepository* repository, OpenToken* token);

}  // namespace htv
#pragma GCC visibility pop
