/*
 * Builds a test machine out of a network namespace and a veth pair whose near end lies inside it
 * and whose far end stays in the network of the calling thread. A thread is in one network at a
 * time, so work on the host goes through a Visit, which switches the thread over and back. The
 * constructor makes the namespace, feeds one batch of commands to `ip` inside it, and returns once
 * both ends are running.
 */
#include "tests/twb/harness/host.h"

#include <fcntl.h>
#include <linux/ethtool.h>
#include <linux/sockios.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>

#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/process.h"

namespace harness {
namespace {

// Ends of a cable that have the same index, each in its namespace, take up to a second to find each other.
int newInterfaceIndexes() {
  // Each call reserves two numbers, one for either end: the first host gets 100 and port 101, the
  // next 102 and 103.
  static std::atomic<int> next{100};
  return next.fetch_add(2);
}

std::string numbered(const char* pattern, int index) {
  char text[32];
  std::snprintf(text, sizeof text, pattern, index + 1);
  return text;
}

std::string ipv4Of(int index) {
  return numbered("10.77.0.%d", index);
}

std::string ipv6Of(int index) {
  return numbered("fd77::%x", index);
}

std::string linkLocalOf(int index) {
  return numbered("fe80::%x", index);
}

std::string hardwareTextOf(int index) {
  return numbered("02:00:00:00:00:%02x", index);
}

Descriptor currentNetwork() {
  return Descriptor(checked(open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC), "opening a namespace"));
}

// Unshare moves the calling thread itself, so its old network is opened first and entered again at
// the end. The returned descriptor keeps the new namespace alive while no thread is in it.
Descriptor newNetwork() {
  if (!isIsolated()) throw std::logic_error("hosts are made only after harness::isolate");
  const Descriptor origin = currentNetwork();
  checked(unshare(CLONE_NEWNET), "unshare");
  Descriptor made = currentNetwork();
  checked(setns(origin.get(), CLONE_NEWNET), "setns");
  return made;
}

// The socket belongs to the network in which the thread makes it, and that decides which interface
// of this name is meant. The name is cut to 15 characters, which leaves room for the final zero.
ifreq control(const std::string& interface, unsigned long command, ifreq request = {}) {
  const Descriptor any(checked(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0), "socket"));
  interface.copy(request.ifr_name, IFNAMSIZ - 1);
  checked(ioctl(any.get(), command, &request), interface.c_str());
  return request;
}

void switchChecksumOffloadOff() {
  ethtool_value off{ETHTOOL_STXCSUM, 0};
  ifreq request{};
  request.ifr_data = reinterpret_cast<char*>(&off);
  control(HostInterface, SIOCETHTOOL, request);
}

void waitUntilRunning(const std::string& interface) {
  // IFF_UP is only the wish; IFF_RUNNING also needs a carrier, which a veth end has once its peer
  // is up.
  const auto running = [&] { return (control(interface, SIOCGIFFLAGS).ifr_flags & IFF_RUNNING) != 0; };
  if (!eventually(running)) throw std::runtime_error(interface + " does not come up");
}

}  // namespace

void bringUp(const std::string& interface) {
  // The flags are read first, because setting them replaces the whole set.
  ifreq request = control(interface, SIOCGIFFLAGS);
  request.ifr_flags |= IFF_UP;
  control(interface, SIOCSIFFLAGS, request);
}

Host::Visit::Visit(const Host& host) : origin_(currentNetwork()) {
  checked(setns(host.network_.get(), CLONE_NEWNET), "setns");
}

Host::Visit::~Visit() {
  // A destructor cannot report failure, and a thread left on the wrong host would silently make
  // its later sockets there.
  if (setns(origin_.get(), CLONE_NEWNET) != 0) std::abort();
}

Host::Host(int index, int count, int mtu, Offload offload)
    : index_(index),
      interfaceIndex_(newInterfaceIndexes()),
      ipv4_(ipv4Of(index)),
      ipv6_(ipv6Of(index)),
      linkLocal_(linkLocalOf(index)),
      network_(newNetwork()) {
  // Opened before the visit, while the thread is still in the network that gets the far end.
  const Descriptor outside = currentNetwork();
  run([&] {
    bringUp("lo");
    outputOf({"ip", "-batch", "-"}, commands(count, mtu, outside.get()));
    if (offload == Offload::off) switchChecksumOffloadOff();
  });
  // The far end only passes frames on. With IPv6 it would speak for itself.
  writeSetting("/proc/sys/net/ipv6/conf/" + portName() + "/disable_ipv6", "1");
  bringUp(portName());
  waitUntilRunning(portName());
  run([] { waitUntilRunning(HostInterface); });
}

// The text for `ip -batch`, one command a line. The far end is handed over as a path through this
// process's /proc entry, since `outside` is closed on exec and `ip` does not inherit it.
std::string Host::commands(int count, int mtu, int outside) const {
  using std::to_string;
  const std::string device = std::string(" dev ") + HostInterface;
  const std::string size = " mtu " + to_string(mtu);
  std::string text = std::string("link add ") + HostInterface + " index " + to_string(interfaceIndex_) +
                     size + " address " + hardwareTextOf(index_) + " type veth peer name " + portName() +
                     " index " + to_string(portIndex()) + size + " netns /proc/" + to_string(getpid()) +
                     "/fd/" + to_string(outside) + "\n";
  // The kernel makes no link-local address of its own, so the one added below is the only one.
  // With nodad the addresses are usable at once.
  text += "link set" + device + " addrgenmode none\n";
  text += "link set" + device + " up\n";
  text += "address add " + ipv4_ + "/24 broadcast +" + device + "\n";
  text += "address add " + ipv6_ + "/64 nodad" + device + "\n";
  text += "address add " + linkLocal_ + "/64 nodad" + device + "\n";
  text += "route add 224.0.0.0/4" + device + "\n";
  // The hosts know each other, so that no first packet waits for an address to be resolved.
  for (int other = 0; other < count; ++other) {
    if (other == index_) continue;
    // For host 0 of 3 this adds six entries, three addresses each for hosts 1 and 2.
    for (const std::string& known : {ipv4Of(other), ipv6Of(other), linkLocalOf(other)}) {
      text += "neighbour add " + known + " lladdr " + hardwareTextOf(other) + device + "\n";
    }
  }
  return text;
}

std::string Host::hardwareAddress() const {
  return {2, 0, 0, 0, 0, static_cast<char>(index_ + 1)};
}

}  // namespace harness
