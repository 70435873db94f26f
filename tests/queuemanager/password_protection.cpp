#include "tests/queuemanager/password_protection.h"

#include <openssl/evp.h>

#include <memory>
#include <stdexcept>

namespace standin {

namespace {

// The cipher takes three keys; with the same one in each place it is the single-key cipher.
void decipher(std::string& text, const std::uint8_t* key) {
  std::uint8_t keys[3 * ProtectionBlock];
  for (std::size_t i = 0; i < sizeof keys; ++i) keys[i] = key[i % ProtectionBlock];
  std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context(EVP_CIPHER_CTX_new(),
                                                                     EVP_CIPHER_CTX_free);
  auto data = reinterpret_cast<std::uint8_t*>(text.data());
  int length = 0;
  if (!EVP_DecryptInit_ex(context.get(), EVP_des_ede3_ecb(), nullptr, keys, nullptr) ||
      !EVP_CIPHER_CTX_set_padding(context.get(), 0) ||
      !EVP_DecryptUpdate(context.get(), data, &length, data, static_cast<int>(text.size()))) {
    throw std::runtime_error("the block cipher of the password protection is not available");
  }
}

}  // namespace

std::string removeProtection(std::string password, const PasswordTable& table,
                             const std::uint8_t (&clientRandom)[12], const std::uint8_t (&ownRandom)[12]) {
  PasswordTable keys = table;
  for (std::size_t i = 0; i < sizeof clientRandom; ++i) {
    keys[i] ^= clientRandom[i];
    keys[i + sizeof clientRandom] ^= ownRandom[i];
  }
  for (std::size_t pass = 3; pass-- > 0;) decipher(password, keys.data() + pass * ProtectionBlock);
  return password;
}

}  // namespace standin
