// Command texts as they may be shown. It needs no parser, since wrong commands and comments hold passwords,
// too.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace kx {

// For a text that comes in pieces. A value that is not closed is masked to the end.
class SecretMasking {
 public:
  SecretMasking() = default;
  ~SecretMasking();
  SecretMasking(const SecretMasking&) = delete;
  SecretMasking& operator=(const SecretMasking&) = default;

  std::string shown(std::string_view piece);
  bool isInSecret() const { return !values_.empty(); }
  bool foundSecret() const { return foundSecret_; }

 private:
  enum class Place : std::uint8_t { beforeOperator, inOperator, beforeValue, inValue, inQuotes };

  // What looks like a keyword may stand in quotes, and the other way round. So every one is followed, and a
  // character is shown only if none of them takes it for a secret.
  struct Value {
    Place place;
    std::uint8_t depth = 1;  // of parentheses; 0 behind the value

    bool hides(std::string_view rest);
    bool operator==(const Value&) const = default;
  };

  void lookForKeyword(char next);

  std::array<char, 16> recent_{};  // in capitals, without separators
  std::vector<Value> values_;
  bool foundSecret_ = false;
};

inline std::string withoutSecrets(std::string_view text) {
  return SecretMasking().shown(text);
}

bool holdsSecret(std::string_view text);

}  // namespace kx
