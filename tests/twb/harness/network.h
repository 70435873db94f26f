// Hosts and what joins them. Both kinds are made in the network that `isolate` gave the program.
#pragma once

#include <vector>

#include "tests/twb/harness/host.h"
#include "tests/twb/harness/wire.h"

namespace harness {

// For tests: every frame crosses a wire that has rules and keeps a record.
class Network {
 public:
  explicit Network(int hosts);

  const Host& operator[](int index) const { return hosts_.at(index); }
  Wire& wire() { return wire_; }

 private:
  std::vector<Host> hosts_;
  Wire wire_;
};

// For benchmarks and bulk: a bridge of the kernel, which costs no thread and sees nothing.
class BridgedNetwork {
 public:
  explicit BridgedNetwork(int hosts, int mtu = 9000);
  BridgedNetwork(const BridgedNetwork&) = delete;
  ~BridgedNetwork();

  const Host& operator[](int index) const { return hosts_.at(index); }

  // From now on that many of a thousand UDP datagrams that reach the host are dropped, at random.
  void loseTowards(int host, int perThousand) const;

 private:
  std::vector<Host> hosts_;
  std::string bridge_;
};

}  // namespace harness
