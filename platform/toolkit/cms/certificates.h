// Certificates, and what the toolkit tells its callers about one.
#pragma once

#include <openssl/x509.h>

#include <array>
#include <string>

#include "platform/toolkit/sys/owned.h"
#include "platform/toolkit/toolkit_interface.h"

#pragma GCC visibility push(default)
namespace htv {

void freeCertificates(STACK_OF(X509) * list);

using Certificate = Owned<X509, X509_free>;
using Certificates = Owned<STACK_OF(X509), freeCertificates>;
using PrivateKey = Owned<EVP_PKEY, EVP_PKEY_free>;

// Gives the object back, or throws std::bad_alloc where OpenSSL could not make it.
template <typename Object>
Object* made(Object* object) {
  if (object == nullptr) throw std::bad_alloc();
  return object;
}

// Both take references of their own.
Certificate shareCertificate(X509* certificate);
void addCertificate(STACK_OF(X509) * list, X509* certificate);

// In the form that peer-name filters are matched against: "CN=Orders,O=Acme,C=GB".
std::string nameText(const X509_NAME* name);
// As LDAP writes it. The text is printable, whatever the name holds.
std::string ldapNameText(const X509_NAME* name);
// Subject and serial number, which tells of a certificate also when its subject is empty.
std::string describe(const X509* certificate);

// The elements point into the record, so it stays where it is.
class CertificateInfo {
 public:
  explicit CertificateInfo(const X509* certificate);
  CertificateInfo(const CertificateInfo&) = delete;
  CertificateInfo& operator=(const CertificateInfo&) = delete;

  void handOut(const CertificateElement** elements, std::int32_t* count) const;

 private:
  std::string der_, subject_, issuer_;
  std::array<CertificateElement, 3> elements_;
};

}  // namespace htv
#pragma GCC visibility pop
