#include "lib/comms/tls/cipher_specs.h"

#include <algorithm>

#include "platform/common/text.h"

namespace kx {
namespace {

// Short names for the table.
constexpr auto ssl30 = protocolSsl30, tls10 = protocolTls10, tls12 = protocolTls12;
constexpr auto weak = CIPHERSPEC_WEAK, fips = CIPHERSPEC_FIPS;
constexpr auto suiteB128 = CIPHERSPEC_SUITEB_128, suiteB192 = CIPHERSPEC_SUITEB_192;
constexpr auto later = CIPHERSPEC_LATER, exported = CIPHERSPEC_EXPORT, unlisted = CIPHERSPEC_UNLISTED;
constexpr auto aesGcm = cipherAes | cipherGcm, aesSha2 = cipherAes | cipherSha2;

}  // namespace

constinit std::array<CipherSpec, 44> CipherSpecTable{{
    {"TLS_RSA_WITH_AES_128_CBC_SHA", "TLS_RSA_WITH_AES_128_CBC_SHA", "2F", tls10, fips, cipherAes},
    {"AES_SHA_US", "TLS_RSA_WITH_AES_128_CBC_SHA", "2F", tls10, fips | unlisted, cipherAes},
    {"TLS_RSA_WITH_AES_256_CBC_SHA", "TLS_RSA_WITH_AES_256_CBC_SHA", "35", tls10, fips, cipherAes},
    {"RC4_SHA_US", "TLS_RSA_WITH_RC4_128_SHA", "05", ssl30, weak, cipherRc4},
    {"TLS_RSA_WITH_RC4_128_SHA", "TLS_RSA_WITH_RC4_128_SHA", "05", tls10, weak | unlisted, cipherRc4},
    {"RC4_MD5_US", "TLS_RSA_WITH_RC4_128_MD5", "04", ssl30, weak, cipherRc4},
    {"TLS_RSA_WITH_RC4_128_MD5", "TLS_RSA_WITH_RC4_128_MD5", "04", tls10, weak | unlisted, cipherRc4},
    {"TRIPLE_DES_SHA_US", "TLS_RSA_WITH_3DES_EDE_CBC_SHA", "0A", ssl30, weak, cipherTripleDes},
    {"TLS_RSA_WITH_3DES_EDE_CBC_SHA", "TLS_RSA_WITH_3DES_EDE_CBC_SHA", "0A", tls10, weak | fips,
     cipherTripleDes},
    {"DES_SHA_EXPORT1024", "TLS_RSA_EXPORT1024_WITH_DES_CBC_SHA", "", ssl30, weak | exported, cipherDes},
    {"RC4_56_SHA_EXPORT1024", "TLS_RSA_EXPORT1024_WITH_RC4_56_SHA", "", ssl30, weak | exported, cipherRc4},
    {"RC4_MD5_EXPORT", "TLS_RSA_EXPORT_WITH_RC4_40_MD5", "03", ssl30, weak | exported, cipherRc4},
    {"TLS_RSA_EXPORT_WITH_RC4_40_MD5", "TLS_RSA_EXPORT_WITH_RC4_40_MD5", "03", tls10,
     weak | exported | unlisted, cipherRc4},
    {"RC2_MD5_EXPORT", "TLS_RSA_EXPORT_WITH_RC2_CBC_40_MD5", "06", ssl30, weak | exported, cipherRc2},
    {"TLS_RSA_EXPORT_WITH_RC2_40_MD5", "TLS_RSA_EXPORT_WITH_RC2_CBC_40_MD5", "06", tls10,
     weak | exported | unlisted, cipherRc2},
    {"DES_SHA_EXPORT", "TLS_RSA_WITH_DES_CBC_SHA", "09", ssl30, weak | exported, cipherDes},
    {"TLS_RSA_WITH_DES_CBC_SHA", "TLS_RSA_WITH_DES_CBC_SHA", "09", tls10, weak, cipherDes},
    {"NULL_SHA", "TLS_RSA_WITH_NULL_SHA", "02", ssl30, weak, cipherNone},
    {"TLS_RSA_WITH_NULL_SHA", "TLS_RSA_WITH_NULL_SHA", "02", tls10, weak | unlisted, cipherNone},
    {"NULL_MD5", "TLS_RSA_WITH_NULL_MD5", "01", ssl30, weak, cipherNone},
    {"TLS_RSA_WITH_NULL_MD5", "TLS_RSA_WITH_NULL_MD5", "01", tls10, weak | unlisted, cipherNone},
    {"FIPS_WITH_DES_CBC_SHA", "SSL_RSA_FIPS_WITH_DES_CBC_SHA", "", ssl30, weak, cipherDes},
    {"FIPS_WITH_3DES_EDE_CBC_SHA", "SSL_RSA_FIPS_WITH_3DES_EDE_CBC_SHA", "", ssl30, weak, cipherTripleDes},
    {"TLS_RSA_WITH_AES_128_CBC_SHA256", "TLS_RSA_WITH_AES_128_CBC_SHA256", "3C", tls12, fips, aesSha2},
    {"TLS_RSA_WITH_AES_256_CBC_SHA256", "TLS_RSA_WITH_AES_256_CBC_SHA256", "3D", tls12, fips, aesSha2},
    {"TLS_RSA_WITH_NULL_SHA256", "TLS_RSA_WITH_NULL_SHA256", "3B", tls12, weak, cipherNone},
    {"TLS_RSA_WITH_AES_128_GCM_SHA256", "TLS_RSA_WITH_AES_128_GCM_SHA256", "9C", tls12, fips | later, aesGcm},
    {"TLS_RSA_WITH_AES_256_GCM_SHA384", "TLS_RSA_WITH_AES_256_GCM_SHA384", "9D", tls12, fips | later, aesGcm},
    {"ECDHE_ECDSA_RC4_128_SHA256", "TLS_ECDHE_ECDSA_WITH_RC4_128_SHA", "", tls12, weak | later, cipherRc4},
    {"ECDHE_ECDSA_3DES_EDE_CBC_SHA256", "TLS_ECDHE_ECDSA_WITH_3DES_EDE_CBC_SHA", "", tls12,
     weak | fips | later, cipherTripleDes},
    {"ECDHE_RSA_RC4_128_SHA256", "TLS_ECDHE_RSA_WITH_RC4_128_SHA", "", tls12, weak | later, cipherRc4},
    {"ECDHE_RSA_3DES_EDE_CBC_SHA256", "TLS_ECDHE_RSA_WITH_3DES_EDE_CBC_SHA", "", tls12, weak | fips | later,
     cipherTripleDes},
    {"ECDHE_ECDSA_AES_128_CBC_SHA256", "TLS_ECDHE_ECDSA_WITH_AES_128_CBC_SHA256", "", tls12, fips | later,
     aesSha2},
    {"ECDHE_ECDSA_AES_256_CBC_SHA384", "TLS_ECDHE_ECDSA_WITH_AES_256_CBC_SHA384", "", tls12, fips | later,
     aesSha2},
    {"ECDHE_RSA_AES_128_CBC_SHA256", "TLS_ECDHE_RSA_WITH_AES_128_CBC_SHA256", "", tls12, fips | later,
     aesSha2},
    {"ECDHE_RSA_AES_256_CBC_SHA384", "TLS_ECDHE_RSA_WITH_AES_256_CBC_SHA384", "", tls12, fips | later,
     aesSha2},
    {"ECDHE_ECDSA_AES_128_GCM_SHA256", "TLS_ECDHE_ECDSA_WITH_AES_128_GCM_SHA256", "", tls12,
     fips | suiteB128 | later, aesGcm},
    {"ECDHE_ECDSA_AES_256_GCM_SHA384", "TLS_ECDHE_ECDSA_WITH_AES_256_GCM_SHA384", "", tls12,
     fips | suiteB192 | later, aesGcm},
    {"ECDHE_RSA_AES_128_GCM_SHA256", "TLS_ECDHE_RSA_WITH_AES_128_GCM_SHA256", "", tls12, fips | later,
     aesGcm},
    {"ECDHE_RSA_AES_256_GCM_SHA384", "TLS_ECDHE_RSA_WITH_AES_256_GCM_SHA384", "", tls12, fips | later,
     aesGcm},
    {"ECDHE_RSA_NULL_SHA256", "TLS_ECDHE_RSA_WITH_NULL_SHA", "", tls12, weak | later, cipherNone},
    {"ECDHE_ECDSA_NULL_SHA256", "TLS_ECDHE_ECDSA_WITH_NULL_SHA", "", tls12, weak | later, cipherNone},
    {"TLS_RSA_WITH_NULL_NULL", "TLS_RSA_WITH_NULL_NULL", "", tls12, weak, cipherNone},
    {"TLS_RSA_WITH_RC4_128_SHA256", "TLS_RSA_WITH_RC4_128_SHA", "05", tls12, weak | later, cipherRc4},
}};

CipherSpec* findCipherSpec(std::string_view field) {
  const auto name = fieldText(field.data(), std::min(field.size(), cipherSpecLength - 1));
  const auto found = std::ranges::find(CipherSpecTable, name, &CipherSpec::Name);
  return found == CipherSpecTable.end() ? nullptr : &*found;
}

const char* protocolName(std::uint32_t protocol) {
  const auto* found = std::ranges::find(SslProtocolTable, protocol, &SslProtocol::Bit);
  return found == std::end(SslProtocolTable) ? "UNKNOWN" : found->Name;
}

std::string cciSslCipherSpecName(std::string_view suite, std::uint32_t protocol) {
  suite = fieldText(suite.data(), std::min(suite.size(), suiteLength));
  for (const auto& row : CipherSpecTable)
    if (row.Protocol == protocol && row.Suite == suite) return std::string(row.Name);
  return std::string(suite) + " (" + protocolName(protocol) + ")";
}

}  // namespace kx
