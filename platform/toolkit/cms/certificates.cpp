/*
 * Turns OpenSSL's certificates and names into the texts and the encoded form that the toolkit
 * works with, and handles references to certificates. Names come in two forms: nameText orders the
 * known attributes by the table and quotes their values for the matching of filters, while
 * ldapNameText serves traces, messages and LDAP queries. CertificateInfo computes its strings once
 * and hands out pointers into them.
 */
#include "platform/toolkit/cms/certificates.h"

#include <openssl/bn.h>

namespace htv {
namespace {

// In the order in which a name's text has them.
constexpr struct {
  // nameText leaves out an attribute whose type has no row here.
  int identifier;
  std::string_view name;
} nameAttributes[] = {{NID_pkcs9_emailAddress, "E="},
                      {NID_userId, "UID="},
                      {NID_commonName, "CN="},
                      {NID_title, "T="},
                      {NID_organizationalUnitName, "OU="},
                      {NID_domainComponent, "DC="},
                      {NID_organizationName, "O="},
                      {NID_streetAddress, "STREET="},
                      {NID_localityName, "L="},
                      {NID_stateOrProvinceName, "ST="},
                      {NID_postalCode, "PC="},
                      {NID_countryName, "C="},
                      {NID_dnQualifier, "DNQ="}};

// No value can pass for a shorter one or for several attributes, nor wide characters for their octets.
// `textValue` in the client's certificate_names.cpp must quote alike.
std::string valueText(const ASN1_STRING* value) {
  // Such a value becomes one blank for each octet: "Acme", a null octet and "X" give six blanks.
  const std::string_view octets(reinterpret_cast<const char*>(ASN1_STRING_get0_data(value)),
                                static_cast<std::size_t>(ASN1_STRING_length(value)));
  if (ASN1_STRING_type(value) == V_ASN1_BMPSTRING || octets.find('\0') != std::string_view::npos)
    return std::string(octets.size(), ' ');
  if (octets.find_first_of(",;\"\\") == std::string_view::npos) return std::string(octets);
  // The value Acme, Inc becomes "Acme, Inc", and a quote or backslash within it gets a backslash
  // in front.
  std::string quoted = "\"";
  for (const char octet : octets) {
    if (octet == '"' || octet == '\\') quoted += '\\';
    quoted += octet;
  }
  return quoted += '"';
}

// Given a null pointer, i2d_X509 allocates the buffer itself. It leaves the pointer null when it
// fails, so `made` throws before the length is used.
std::string encodingOf(const X509* certificate) {
  unsigned char* der = nullptr;
  const int length = i2d_X509(certificate, &der);
  const OwnedText owner(reinterpret_cast<char*>(made(der)));
  return {owner.get(), static_cast<std::size_t>(length)};
}

// Borrows the string's buffer, so the string must outlive the element and stay unchanged.
CertificateElement elementOf(CertificatePart part, const std::string& data) {
  return {part, data.c_str(), static_cast<std::int32_t>(data.size())};
}

}  // namespace

void freeCertificates(STACK_OF(X509) * list) {
  sk_X509_pop_free(list, X509_free);
}

Certificate shareCertificate(X509* certificate) {
  if (certificate != nullptr) X509_up_ref(certificate);
  return Certificate(certificate);
}

// A certificate that the list already has is added again.
void addCertificate(STACK_OF(X509) * list, X509* certificate) {
  if (X509_add_cert(list, certificate, X509_ADD_FLAG_UP_REF) != 1) throw std::bad_alloc();
}

std::string nameText(const X509_NAME* name) {
  std::string text;
  for (const auto& attribute : nameAttributes) {
    // Backwards, so units encoded as OU=a, OU=b come out as OU=b,OU=a.
    for (int i = X509_NAME_entry_count(name) - 1; i >= 0; --i) {
      const X509_NAME_ENTRY* entry = X509_NAME_get_entry(name, i);
      if (OBJ_obj2nid(X509_NAME_ENTRY_get_object(entry)) != attribute.identifier) continue;
      if (!text.empty()) text += ',';
      text.append(attribute.name).append(valueText(X509_NAME_ENTRY_get_data(entry)));
    }
  }
  return text;
}

std::string ldapNameText(const X509_NAME* name) {
  const OwnedBio text(made(BIO_new(BIO_s_mem())));
  X509_NAME_print_ex(text.get(), name, 0, XN_FLAG_RFC2253);
  return contentOf(text.get());
}

std::string describe(const X509* certificate) {
  // In hexadecimal: the serial number 255 reads FF.
  const Owned<BIGNUM, BN_free> serial(made(ASN1_INTEGER_to_BN(X509_get0_serialNumber(certificate), nullptr)));
  const OwnedText digits(made(BN_bn2hex(serial.get())));
  return ldapNameText(X509_get_subject_name(certificate)) + " (serial number " + digits.get() + ")";
}

// The strings are declared before elements_ and so are complete when it takes their addresses.
CertificateInfo::CertificateInfo(const X509* certificate)
    : der_(encodingOf(certificate)),
      subject_(nameText(X509_get_subject_name(certificate))),
      issuer_(nameText(X509_get_issuer_name(certificate))),
      elements_{elementOf(CERT_BODY_DER, der_), elementOf(CERT_SUBJECT_DN, subject_),
                elementOf(CERT_ISSUER_DN, issuer_)} {}

void CertificateInfo::handOut(const CertificateElement** elements, std::int32_t* count) const {
  *elements = elements_.data();
  *count = static_cast<std::int32_t>(elements_.size());
}

}  // namespace htv
