// A machine of a test's network: a network namespace with "lo" and one Ethernet interface.
#pragma once

#include <string>
#include <utility>

#include "tests/twb/harness/system.h"

namespace harness {

inline constexpr char HostInterface[] = "eth0";
inline constexpr int LargestMtu = 65535;  // one packet is one frame

// Whether TCP and UDP checksums are left to the interface. Frames that a program copies need them filled in.
enum class Offload { off, on };

class Host {
 public:
  // While it lives the calling thread is on the host. The sockets, threads and programs that the thread
  // makes meanwhile stay there.
  class [[nodiscard]] Visit {
   public:
    explicit Visit(const Host& host);
    ~Visit();

   private:
    Descriptor origin_;
  };

  // Host `index` of `count`. The far end of its cable lies in the network of the calling thread.
  Host(int index, int count, int mtu, Offload offload);

  Visit enter() const { return Visit(*this); }

  template <typename Function>
  decltype(auto) run(Function&& function) const {
    const Visit visit(*this);
    return std::forward<Function>(function)();
  }

  int index() const { return index_; }
  const std::string& ipv4() const { return ipv4_; }            // 10.77.0.1 for host 0
  const std::string& ipv6() const { return ipv6_; }            // fd77::1
  const std::string& linkLocal() const { return linkLocal_; }  // fe80::1
  const std::string& address(bool ofIpv6) const { return ofIpv6 ? ipv6_ : ipv4_; }
  std::string hardwareAddress() const;  // its six bytes

  // The two ends of the cable: the interface on the host, and the port at the far end.
  int interfaceIndex() const { return interfaceIndex_; }
  int portIndex() const { return interfaceIndex_ + 1; }
  std::string portName() const { return "port" + std::to_string(portIndex()); }

 private:
  std::string commands(int count, int mtu, int outside) const;

  int index_;
  int interfaceIndex_;
  std::string ipv4_, ipv6_, linkLocal_;
  Descriptor network_;
};

// For an interface in the network of the calling thread.
void bringUp(const std::string& interface);

}  // namespace harness
