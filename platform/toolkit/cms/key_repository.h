// The key repository: PKCS#12 files one after the other, and the file with their password.
#pragma once

#include <list>
#include <optional>
#include <string>

#include "platform/toolkit/cms/certificates.h"

#pragma GCC visibility push(default)
namespace htv {

// A certificate that this end can present.
struct Identity {
  std::string label;
  Certificate certificate;
  PrivateKey key;
  Certificates issuers;  // sent along; without the root
  std::unique_ptr<CertificateInfo> info;
  bool onToken;
};

// Does not change once its environment is initialised, so all sockets read it at once.
struct KeyRepository {
  Owned<X509_STORE, X509_STORE_free> anchors;  // its self-signed certificates: nothing else is trusted
  Certificates intermediates;
  std::list<Identity> identities;
};

// repositoryNotOpened, repositoryDamaged or passwordUnusable when it fails.
Status readKeyRepository(const std::string& file, const std::string& stashFile, KeyRepository* repository);

void addIdentity(KeyRepository* repository, std::string label, Certificate certificate, PrivateKey key,
                 bool onToken);
// The first one with this label, or without a label the first one of all. Null when there is none.
const Identity* findIdentity(const KeyRepository& repository, const std::optional<std::string>& label);

}  // namespace htv
#pragma GCC visibility pop
