// SPX sockets over local links. The rest of the socket functions work on such a socket as on any other.
#pragma once

#include <cstdint>
#include <cstring>

namespace kx {

// To Linux this number means something else: it never reaches the kernel.
constexpr int familyIpx = 6;
constexpr int protocolSpx = 1256;

// Each number has its most significant byte first.
struct IpxAddress {
  std::uint16_t Family = familyIpx;
  std::uint8_t Network[4]{};
  std::uint8_t Node[6]{};
  std::uint8_t Socket[2]{};
};
static_assert(sizeof(IpxAddress) == 14);

inline IpxAddress ipxAddressIn(const void* socketAddress) {
  IpxAddress address;
  std::memcpy(&address, socketAddress, sizeof address);
  return address;
}

// Every partner is on this machine.
constexpr IpxAddress thisIpxMachine{.Network = {0, 0, 0, 1}, .Node = {0, 0, 0, 0, 0, 1}};

// Both give 0 or a socket error.
std::int32_t connectSpx(int socket, const IpxAddress& partner);
std::int32_t bindSpx(int socket, const IpxAddress& own);

// Before any socket closes: frees the socket number that it was bound to, if it has one.
void releaseSpxNumber(int socket);

}  // namespace kx
