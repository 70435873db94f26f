// Which certificate of the key repository this end presents.
#pragma once

#include <cstdint>
#include <span>

#include "lib/comms/tls/tls_operations.h"

namespace kx {

// An inbound channel whose clients get a certificate of its own when they ask for it by its server name.
struct CertificateMapping {
  std::int32_t Length;  // of the bytes in use
  char Bytes[144];      // the server name and the label, each ended by a NUL
  char ChannelName[21];
  char Exists;   // 'Y' or 'N', once the label has been looked up
  char Pending;  // only a mapping with 'N' is used
  std::uint8_t LabelOffset;
};

// The mappings follow the record in the same block.
struct cciSslCertificateMap {
  std::uint32_t Reserved;
  std::uint32_t MappingCount;

  std::span<CertificateMapping> mappings() {
    return {reinterpret_cast<CertificateMapping*>(this + 1), MappingCount};
  }
};

enum class LabelLevel { environment, socket };

// Sets the conversation's label, which on a token gets the token's name in front. An inbound socket needs the
// certificate; an outbound one presents none without it.
std::int32_t cciSslSetCertificateLabel(Work* work, CONV* conversation, SocketEnd end, LabelLevel level);

}  // namespace kx
