// Owners of what the C libraries allocate, and of passwords.
#pragma once

#include <openssl/bio.h>
#include <openssl/crypto.h>

#include <memory>
#include <string>
#include <string_view>

namespace htv {

template <auto release>
struct Releaser {
  void operator()(auto* object) const { release(object); }
};

template <typename Object, auto release>
using Owned = std::unique_ptr<Object, Releaser<release>>;

inline void freeText(void* text) {
  OPENSSL_free(text);
}

using OwnedBio = Owned<BIO, BIO_free>;
using OwnedText = Owned<char, freeText>;

// What has been written to a memory BIO.
inline std::string contentOf(BIO* memory) {
  char* data = nullptr;
  const auto length = BIO_get_mem_data(memory, &data);
  return length > 0 ? std::string(data, static_cast<std::size_t>(length)) : std::string();
}

// A text that is wiped wherever it has been.
class Secret {
 public:
  Secret() = default;
  Secret(const Secret& other) : text_(other.text_) {}
  Secret& operator=(const Secret& other) { return *this = std::string_view(other.text_); }
  Secret& operator=(std::string_view text) {
    if (text.data() != text_.data()) wipe();
    text_ = text;
    return *this;
  }
  ~Secret() { wipe(); }

  const std::string& text() const { return text_; }

 private:
  void wipe() { OPENSSL_cleanse(text_.data(), text_.size()); }

  std::string text_;
};

}  // namespace htv
