// Where a segment begins and ends in a stream of bytes.
#pragma once

#include <cstdint>

namespace kx {

enum class Framing {
  incomplete,  // more bytes are needed
  complete,    // a whole segment is there
  bad          // this is no segment, or one that is longer than allowed or shorter than its header
};

struct SegmentFrame {
  Framing state;
  std::uint32_t length;  // of the segment, once 8 bytes are there
};

SegmentFrame frameSegment(const char* data, std::uint32_t held, std::uint32_t largest);

// True for one of the header forms, in ASCII or EBCDIC. Reads 4 bytes.
bool startsSegment(const char* data);

// True for a TLS alert or handshake record. Reads 2 bytes.
bool startsTlsAnswer(const char* data);

// True when the bytes open a TLS handshake. Reads tlsHandshakePrefix bytes.
constexpr std::uint32_t tlsHandshakePrefix = 8;
bool startsTlsHandshake(const char* data);

}  // namespace kx
