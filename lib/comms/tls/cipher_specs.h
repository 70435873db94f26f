// Every CipherSpec that a channel may name, and the protocols that they run under.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

namespace kx {

// Protocol bits.
constexpr std::uint32_t protocolSsl30 = 0x1;
constexpr std::uint32_t protocolTls10 = 0x2;
constexpr std::uint32_t protocolTls12 = 0x8;

// Bits of CipherSpec::Flags.
constexpr std::uint32_t CIPHERSPEC_UNLISTED = 0x1;  // never offered to inbound conversations
constexpr std::uint32_t CIPHERSPEC_EXPORT = 0x2;
constexpr std::uint32_t CIPHERSPEC_LATER = 0x4;  // came with TLS 1.2
constexpr std::uint32_t CIPHERSPEC_FIPS = 0x10000;
constexpr std::uint32_t CIPHERSPEC_SUITEB_128 = 0x20000;
constexpr std::uint32_t CIPHERSPEC_SUITEB_192 = 0x40000;
constexpr std::uint32_t CIPHERSPEC_WEAK = 0x80000;  // until the configuration allows it

// Bits of CipherSpec::Cipher.
constexpr std::uint32_t cipherNone = 0x00;
constexpr std::uint32_t cipherRc2 = 0x01;
constexpr std::uint32_t cipherRc4 = 0x02;
constexpr std::uint32_t cipherDes = 0x04;
constexpr std::uint32_t cipherTripleDes = 0x08;
constexpr std::uint32_t cipherAes = 0x10;
constexpr std::uint32_t cipherGcm = 0x20;
constexpr std::uint32_t cipherSha2 = 0x40;

constexpr std::size_t cipherSpecLength = 32;  // of a name with its blanks
constexpr std::size_t suiteLength = 40;

// Names stand without the blanks that fill their fields.
struct CipherSpec {
  std::string_view Name;
  std::string_view Suite;  // as the toolkit calls it
  std::string_view Hex;    // low byte of the suite's number; not all have one
  std::uint32_t Protocol;
  std::atomic<std::uint32_t> Flags;  // only CIPHERSPEC_WEAK ever changes, and only from set to clear
  std::uint32_t Cipher;
};

extern constinit std::array<CipherSpec, 44> CipherSpecTable;

// The row that a channel's field names, padded with blanks or NULs or not at all; null when there is none.
// Case counts, and the field's 32nd character does not.
CipherSpec* findCipherSpec(std::string_view field);

struct SslProtocol {
  std::int32_t ToolkitValue;  // what the toolkit says that a connection uses
  std::uint32_t Bit;
  const char* Name;
};

inline constexpr SslProtocol SslProtocolTable[] = {
    {515, protocolSsl30, "SSL 3.0"}, {520, protocolTls10, "TLS 1.0"}, {596, protocolTls12, "TLS 1.2"}};

// "UNKNOWN" for a bit that is no protocol's.
const char* protocolName(std::uint32_t protocol);

// For messages: the first CipherSpec with this suite and protocol, else "suite (protocol)".
std::string cciSslCipherSpecName(std::string_view suite, std::uint32_t protocol);

}  // namespace kx
