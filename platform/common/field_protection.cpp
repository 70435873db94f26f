#include "platform/common/field_protection.h"

#include <fcntl.h>
#include <openssl/evp.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <climits>
#include <cstdlib>
#include <optional>
#include <string_view>

#include "platform/common/crypto_context.h"
#include "platform/common/text.h"

namespace kx {

namespace {

constexpr std::size_t blockSize = 8;
using Key = std::array<std::uint8_t, blockSize>;

// Fields in existing files can be read with this key only.
constexpr Key builtInKey = {0x01, 0xD9, 0x02, 0x73, 0xBC, 0x80, 0xEF, 0x31};

enum class Direction { restore, save };

std::optional<Key> keyFromText(std::string_view text) {
  const std::string_view digits = trimmed(text);
  if (digits.size() != 2 * blockSize) return std::nullopt;
  Key key;
  for (std::size_t i = 0; i < blockSize; ++i) {
    const char* pair = digits.data() + 2 * i;
    if (std::from_chars(pair, pair + 2, key[i], 16).ptr != pair + 2) return std::nullopt;
  }
  return key;
}

std::optional<Key> keyFromFile(const char* path) {
  const int descriptor = open(path, O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (descriptor < 0) return std::nullopt;
  std::array<char, 256> text;
  const ssize_t length = read(descriptor, text.data(), text.size());
  close(descriptor);
  if (length < 0) return std::nullopt;
  return keyFromText({text.data(), static_cast<std::size_t>(length)});
}

// A key file that is named but cannot be used gives no key at all: with the built-in one, fields would be
// written that nobody can read later.
std::optional<Key> readKeySetting() {
  const char* path = secure_getenv("ZVT_SAVE_KEY_FILE");
  return path == nullptr ? builtInKey : keyFromFile(path);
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
  return runCipher(cipher, direction, copy, data, length);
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
