// The names in a certificate, as the texts that peer-name filters are matched against.
#pragma once

#include <string>
#include <string_view>

#include "platform/common/result_codes.h"

namespace kx {

constexpr ResultCode certificateNotReadable = resultCode(0x20009656);

// Attributes stand in a fixed order, those of one kind against the certificate's. Each text has at most 1022
// characters: what does not fit is left out.
struct CertificateNames {
  std::string SSLCERTI;  // the issuer: "CN=Test Root,O=Test Lab,C=GB"
  std::string SSLPEER;  // serial number, subject and alternative names: "SERIALNUMBER=00:8F,CN=Client 7,C=GB"
};

// certificateNotReadable leaves the names alone.
ResultCode rriGetCertDNs(std::string_view der, CertificateNames* names);

}  // namespace kx
