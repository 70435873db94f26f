/*
 * Joins several hosts, either by a Wire in this program or by a bridge of the kernel. Each host is
 * told the full count, so that it can list the others as neighbours. The ports, and the bridge
 * that takes them in, lie in the network of the constructing thread.
 */
#include "tests/twb/harness/network.h"

#include "tests/twb/harness/process.h"

namespace harness {
namespace {

std::vector<Host> makeHosts(int count, int mtu, Offload offload) {
  std::vector<Host> hosts;
  for (int index = 0; index < count; ++index) hosts.emplace_back(index, count, mtu, offload);
  return hosts;
}

}  // namespace

// The wire is built from finished hosts, so hosts_ must stay declared before wire_.
Network::Network(int hosts) : hosts_(makeHosts(hosts, LargestMtu, Offload::off)), wire_(hosts_) {}

BridgedNetwork::BridgedNetwork(int hosts, int mtu)
    : hosts_(makeHosts(hosts, mtu, Offload::on)),
      bridge_("bridge" + std::to_string(hosts_.at(0).portIndex())) {
  // The bridge takes an index that no host's cable will ever ask for.
  const std::string index = std::to_string(1000000 + hosts_[0].portIndex());
  // Without snooping the bridge floods multicast to all ports, whether or not a host has joined
  // the group.
  std::string commands = "link add " + bridge_ + " index " + index + " type bridge mcast_snooping 0\n";
  commands += "link set " + bridge_ + " addrgenmode none\n";
  for (const Host& host : hosts_) commands += "link set " + host.portName() + " master " + bridge_ + "\n";
  outputOf({"ip", "-batch", "-"}, commands + "link set " + bridge_ + " up");
}

BridgedNetwork::~BridgedNetwork() {
  Process({"ip", "link", "delete", bridge_}).wait();
}

// Each call flushes the earlier rules, so rates do not add up and 0 ends the loss. The random
// number runs from 0 to 999: for 10, the values 0 to 9 are dropped.
void BridgedNetwork::loseTowards(int host, int perThousand) const {
  std::string rules = "flush ruleset";
  if (perThousand > 0) {
    rules += "; add table inet loss";
    rules += "; add chain inet loss arriving { type filter hook prerouting priority -300; }";
    rules += "; add rule inet loss arriving meta l4proto udp numgen random mod 1000 <= " +
             std::to_string(perThousand - 1) + " drop";
  }
  hosts_.at(host).run([&] { outputOf({"nft", rules}); });
}

}  // namespace harness
