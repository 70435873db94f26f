/*
 * Reads a key repository into trust anchors, intermediates and identities, and finds an identity
 * by its label. readKeyRepository loads the file and its password first, then decodes one PKCS#12
 * part after the other; enterPart sorts the certificates and sets each one that has a key aside
 * with it. Identities are made when all parts are in, since addIdentity builds their issuers from
 * the intermediates known by then. After a failure the repository may be partly filled.
 */
#include "platform/toolkit/cms/key_repository.h"

#include <fcntl.h>
#include <openssl/pkcs12.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <vector>

#include "platform/toolkit/cms/certificate_chains.h"
#include "platform/toolkit/sys/toolkit_trace.h"

namespace htv {
namespace {

// ---- Files ----

class InputFile {
 public:
  // Non-blocking, so that a named pipe in the place of the file holds nobody up.
  explicit InputFile(const std::string& path)
      : descriptor_(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)) {}
  ~InputFile() {
    if (descriptor_ >= 0) close(descriptor_);
  }
  InputFile(const InputFile&) = delete;
  InputFile& operator=(const InputFile&) = delete;

  // A failed open leaves -1, which fstat rejects, so this also tests whether the file could be
  // opened.
  bool isRegular(struct stat* status) const {
    return fstat(descriptor_, status) == 0 && S_ISREG(status->st_mode);
  }

  // As much as there is, up to the size.
  std::size_t read(char* buffer, std::size_t size) const {
    std::size_t length = 0;
    // A signal or a short read does not end the loop. End of file or another error does, and what
    // was read until then counts.
    while (length < size) {
      const auto count = ::read(descriptor_, buffer + length, size - length);
      if (count > 0)
        length += static_cast<std::size_t>(count);
      else if (count == 0 || errno != EINTR)
        break;
    }
    return length;
  }

 private:
  int descriptor_;
};

Status readContent(const std::string& path, std::string* content) {
  constexpr off_t largestRepository = 256 << 20;
  const InputFile file(path);
  struct stat status;
  if (!file.isRegular(&status)) return repositoryNotOpened;
  if (status.st_size > largestRepository) return repositoryDamaged;
  content->resize(static_cast<std::size_t>(status.st_size));
  // The file may have shrunk since its size was taken; this cuts off the unread rest.
  content->resize(file.read(content->data(), content->size()));
  return ok;
}

// Nothing but its rights protects the password.
bool isPrivate(const struct stat& status) {
  // Mode 0640 passes, as the group may read; 0660 and 0644 do not.
  return (status.st_uid == geteuid() || status.st_uid == 0) && (status.st_mode & (S_IRWXO | S_IWGRP)) == 0;
}

// The first line, as the openssl command reads it with "file:".
Status readPassword(const std::string& path, Secret* password) {
  const InputFile file(path);
  struct stat status;
  if (!file.isRegular(&status) || !isPrivate(status)) {
    trace("Stash file %s is missing, or others have rights to it", path.c_str());
    return passwordUnusable;
  }
  char buffer[1023];
  const std::string_view text(buffer, file.read(buffer, sizeof buffer));
  *password = text.substr(0, text.find('\n'));
  OPENSSL_cleanse(buffer, sizeof buffer);
  return ok;
}

// ---- Their content ----

struct KeyPair {
  Certificate certificate;
  PrivateKey key;
};

void enterCertificate(KeyRepository* repository, X509* certificate) {
  constexpr int verifySignature = 1;
  // A certificate that merely names itself as issuer is no anchor; its signature must verify with
  // its own key. Everything else, errors included, goes to the intermediates.
  if (X509_self_signed(certificate, verifySignature) != 1)
    return addCertificate(repository->intermediates.get(), certificate);
  if (X509_STORE_add_cert(repository->anchors.get(), certificate) != 1) throw std::bad_alloc();
  if (isTracing()) trace("Trust anchor %s", describe(certificate).c_str());
}

Status enterPart(KeyRepository* repository, PKCS12* part, const Secret& password,
                 std::vector<KeyPair>* pairs) {
  // Without a MAC anybody could add a trust anchor.
  if (PKCS12_mac_present(part) != 1) return repositoryDamaged;
  EVP_PKEY* key = nullptr;
  X509* certificate = nullptr;
  STACK_OF(X509)* list = nullptr;
  const char* text = password.text().c_str();
  // Parsing fails alike for a wrong password and for damaged content. The MAC tells them apart: if
  // it verifies, the password was right.
  if (PKCS12_parse(part, text, &key, &certificate, &list) != 1)
    return PKCS12_verify_mac(part, text, -1) == 1 ? repositoryDamaged : passwordUnusable;
  KeyPair pair{Certificate(certificate), PrivateKey(key)};
  const Certificates others(list);

  for (int i = 0; i < sk_X509_num(list); ++i) enterCertificate(repository, sk_X509_value(list, i));
  // PKCS12_parse singles out a certificate only when it fits the private key; in a part without a
  // key they are all in the list.
  if (certificate == nullptr) return ok;
  enterCertificate(repository, certificate);
  if (key != nullptr) pairs->push_back(std::move(pair));
  return ok;
}

std::string friendlyName(X509* certificate) {
  // The name comes with a length, not as a terminated string. Without one the label is empty, and
  // the identity can be found only by asking for no label.
  int length = 0;
  const auto* name = reinterpret_cast<const char*>(X509_alias_get0(certificate, &length));
  return name == nullptr ? std::string() : std::string(name, static_cast<std::size_t>(length));
}

// As far as the intermediates go.
Certificates issuersOf(X509* certificate, const KeyRepository& repository) {
  constexpr int withoutRoot = 0;
  Certificates chain(made(
      X509_build_chain(certificate, repository.intermediates.get(), nullptr, withoutRoot, nullptr, nullptr)));
  // X509_build_chain puts the certificate itself first, and it is not one of its own issuers.
  X509_free(sk_X509_shift(chain.get()));
  return chain;
}

}  // namespace

Status readKeyRepository(const std::string& file, const std::string& stashFile, KeyRepository* repository) {
  std::string content;
  Secret password;
  if (const auto status = readContent(file, &content); status != ok) return status;
  if (const auto status = readPassword(stashFile, &password); status != ok) return status;
  repository->anchors.reset(made(X509_STORE_new()));
  X509_VERIFY_PARAM_set_auth_level(X509_STORE_get0_param(repository->anchors.get()), authenticationLevel);
  repository->intermediates.reset(made(sk_X509_new_null()));

  std::vector<KeyPair> pairs;
  const auto* next = reinterpret_cast<const unsigned char*>(content.data());
  const auto* end = next + content.size();
  // d2i_PKCS12 moves `next` behind the part that it read: with parts of 3000 and 2000 octets it
  // stands at 3000, then at 5000, the end. An empty file and stray octets behind the last part
  // both fail to decode.
  do {
    const Owned<PKCS12, PKCS12_free> part(d2i_PKCS12(nullptr, &next, end - next));
    if (part == nullptr) return repositoryDamaged;
    if (const auto status = enterPart(repository, part.get(), password, &pairs); status != ok) return status;
  } while (next < end);

  // Only now, since a later part may hold the issuer of an earlier one.
  for (auto& pair : pairs) {
    // Read before the call, since its arguments move the certificate away in no fixed order.
    auto label = friendlyName(pair.certificate.get());
    addIdentity(repository, std::move(label), std::move(pair.certificate), std::move(pair.key), false);
  }
  return ok;
}

void addIdentity(KeyRepository* repository, std::string label, Certificate certificate, PrivateKey key,
                 bool onToken) {
  if (isTracing()) trace("Label '%s' is %s", label.c_str(), describe(certificate.get()).c_str());
  // The issuers and the info need the certificate before it is moved into the list.
  auto issuers = issuersOf(certificate.get(), *repository);
  auto info = std::make_unique<CertificateInfo>(certificate.get());
  repository->identities.push_back({std::move(label), std::move(certificate), std::move(key),
                                    std::move(issuers), std::move(info), onToken});
}

const Identity* findIdentity(const KeyRepository& repository, const std::optional<std::string>& label) {
  const auto found = std::ranges::find_if(repository.identities, [&](const Identity& identity) {
    // An empty label matches nothing, so it does not pick an identity that has no name.
    return !label || (!label->empty() && identity.label == *label);
  });
  return found == repository.identities.end() ? nullptr : &*found;
}

}  // namespace htv
