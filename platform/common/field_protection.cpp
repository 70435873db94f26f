#include "platform/common/field_protection.h"

#include <openssl/evp.h>

#include <algorithm>
#include <array>
#include <climits>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "platform/common/crypto_context.h"
#include "platform/common/key_file.h"

namespace kx {

namespace {

constexpr std::size_t blockSize = 8;
using Key = std::array<std::uint8_t, blockSize>;

// Fields in existing files can be read with this key only.
constexpr Key builtInKey = {0x01, 0xD9, 0x02, 0x73, 0xBC, 0x80, 0xEF, 0x31};

enum class Direction { restore, save };

// A key file that is named but cannot be used gives no key at all: with the built-in one, fields would be
// written that nobody can read later.
std::optional<Key> readKeySetting() {
  const char* path = secure_getenv("ZVT_SAVE_KEY_FILE");
  if (path == nullptr) return builtInKey;
  Key key;
  return readKeyFile(path, key) ? std::optional(key) : std::nullopt;
}

const EVP_CIPHER* fetchCipher(const char* name) {
  OSSL_LIB_CTX* context = cryptoContext();
  return context == nullptr ? nullptr : EVP_CIPHER_fetch(context, name, nullptr);
}

ResultCode runCipher(const EVP_CIPHER* cipher, Direction direction, const Key& key, void* data,
                     std::size_t length) {
  if (length % blockSize != 0 || length > INT_MAX) return rcBadLength;
  EVP_CIPHER_CTX* context = cipher == nullptr ? nullptr : EVP_CIPHER_CTX_new();
  if (context == nullptr) return rcSystemFailure;

  // The same key three times makes the triple cipher the plain one, which the default provider lacks.
  std::array<std::uint8_t, 3 * blockSize> tripleKey;
  for (std::size_t i = 0; i < tripleKey.size(); ++i) tripleKey[i] = key[i % blockSize];
  constexpr std::array<std::uint8_t, blockSize> initialVector{};

  auto* bytes = static_cast<std::uint8_t*>(data);
  int written = 0;
  const bool done = EVP_CipherInit_ex2(context, cipher, tripleKey.data(), initialVector.data(),
                                       direction == Direction::save ? 1 : 0, nullptr) == 1 &&
                    EVP_CIPHER_CTX_set_padding(context, 0) == 1 &&
                    EVP_CipherUpdate(context, bytes, &written, bytes, static_cast<int>(length)) == 1;
  EVP_CIPHER_CTX_free(context);
  explicit_bzero(tripleKey.data(), tripleKey.size());
  return done ? rcOk : rcSystemFailure;
}

ResultCode withStoredKey(Direction direction, void* data, std::size_t length) {
  static const std::optional<Key> key = readKeySetting();
  static const EVP_CIPHER* const cipher = fetchCipher("DES-EDE3-CBC");
  return key ? runCipher(cipher, direction, *key, data, length) : rcKeyUnusable;
}

ResultCode withGivenKey(Direction direction, void* data, std::size_t length, const std::uint8_t key[8]) {
  static const EVP_CIPHER* const cipher = fetchCipher("DES-EDE3-ECB");
  Key copy;
  std::copy_n(key, blockSize, copy.begin());
  const auto result = runCipher(cipher, direction, copy, data, length);
  explicit_bzero(copy.data(), copy.size());
  return result;
}

}  // namespace

ResultCode xcsSaveData(void* data, std::size_t length) noexcept {
  return withStoredKey(Direction::save, data, length);
}

ResultCode xcsRestoreData(void* data, std::size_t length) noexcept {
  return withStoredKey(Direction::restore, data, length);
}

ResultCode xcsSaveDataEx(void* data, std::size_t length, const std::uint8_t key[8], int) noexcept {
  return withGivenKey(Direction::save, data, length, key);
}

ResultCode xcsRestoreDataEx(void* data, std::size_t length, const std::uint8_t key[8], int) noexcept {
  return withGivenKey(Direction::restore, data, length, key);
}

}  // namespace kx
