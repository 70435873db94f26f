/*
 * Connects and binds SPX sockets over local links by turning the two-byte socket number into a
 * link name. bindSpx keeps the claim on that name in a map by descriptor, and releaseSpxNumber
 * drops it, which has to happen before the descriptor closes.
 */
#include "platform/links/spx_face.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <mutex>
#include <new>

#include "platform/common/socket_errors.h"
#include "platform/links/local_link.h"

namespace kx {
namespace {

constexpr std::string_view network = "spx";

constinit std::mutex claimsLock;

// By bound socket. Kept until the process ends, when threads may still close sockets.
std::map<int, Descriptor>& claims() {
  static auto& bySocket = *new std::map<int, Descriptor>;
  return bySocket;
}

std::string nameOf(const IpxAddress& address) {
  // Four hexadecimal digits and the final zero: the bytes 0x12 and 0xAB give "12AB".
  char name[5];
  std::snprintf(name, sizeof name, "%02X%02X", address.Socket[0], address.Socket[1]);
  return name;
}

bool isOnThisNetwork(const IpxAddress& address) {
  // A network of all zeros, as in a default IpxAddress, counts as this one.
  return std::ranges::equal(address.Network, thisIpxMachine.Network) ||
         std::ranges::equal(address.Network, IpxAddress().Network);
}

template <typename Step>
std::int32_t socketErrorOf(const Step& step) {
  try {
    const int error = step();
    return error == 0 ? 0 : socketErrorFromSystem(error);
  } catch (const std::bad_alloc&) {
    return socketNoBuffers;
  }
}

}  // namespace

std::int32_t connectSpx(int socket, const IpxAddress& partner) {
  if (!isOnThisNetwork(partner)) return socketNetworkUnreachable;
  if (!std::ranges::equal(partner.Node, thisIpxMachine.Node)) return socketTimedOut;
  return socketErrorOf([&] { return connectLink(socket, {network, nameOf(partner)}); });
}

std::int32_t bindSpx(int socket, const IpxAddress& own) {
  return socketErrorOf([&] {
    Descriptor claim;
    if (const int error = bindLink(socket, {network, nameOf(own)}, &claim); error != 0) return error;
    const std::lock_guard hold(claimsLock);
    // The claim must outlive this call, or the name would be free again while the socket is still
    // bound.
    claims()[socket] = std::move(claim);
    return 0;
  });
}

void releaseSpxNumber(int socket) {
  const std::lock_guard hold(claimsLock);
  claims().erase(socket);
}

}  // namespace kx
