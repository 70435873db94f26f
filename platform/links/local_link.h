// Stream sockets between the programs that share a data directory, found by network and name.
#pragma once

#include <sys/socket.h>

#include <string>
#include <string_view>
#include <utility>

namespace kx {

// Closes its descriptor.
class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor();

  int get() const { return number_; }
  explicit operator bool() const { return number_ >= 0; }

 private:
  int number_ = -1;
};

struct LinkAddress {
  std::string_view network;
  std::string_view name;
};

// Empty when there is no data directory.
std::string linksFolder();

// A socket for the calls below, or -1.
int newLinkSocket();

// These give 0 or the system's error.

// Binds the socket to the name, which stays taken as long as *claim is open. EADDRINUSE when a living
// listener has it.
int bindLink(int socket, const LinkAddress& address, Descriptor* claim);
// ECONNREFUSED when nobody listens.
int connectLink(int socket, const LinkAddress& address);

struct LinkListener {
  Descriptor Claim;
  Descriptor Socket;
};
int listenOnLink(const LinkAddress& address, LinkListener* listener);

}  // namespace kx
