// A node with a listener of the test's own, without a transmitter or a receiver behind it.
#pragma once

#include <gtest/gtest.h>

#include "lib/twb/src/coordination/node_access.h"
#include "lib/twb/src/coordination/sending.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/manager/manager.h"

namespace client_test {

using namespace kx::twb;
using namespace kx::twb::cm;
using namespace std::chrono_literals;
using harness::eventually;
using manager::Fault;
using manager::Manager;
using Calls = std::vector<std::string>;

inline constexpr std::uint64_t tierId = 0x7100;

// Its fields may be changed until start().
class TestNode {
 public:
  explicit TestNode(const std::vector<harness::Endpoint>& managers, NodeType type = NodeType::receiver);
  ~TestNode();

  // 0 or the error.
  int start();
  // Starts it and waits for on_connected.
  void connect();
  int stop(std::int32_t limitMilli = withoutTimeLimit) {
    return twbCMClientStop(&handle, limitMilli, nullptr);
  }

  // 0 or the error.
  int resolve(const twbCMTmapEntry& entry, twbCMMapHandle* map = nullptr);
  // With the lowest free slot. False when there is none or it is refused.
  bool notify(MessageType type, const twbCMNotifyRecord& record = {.topic_name = "t", .object_name = "o"});

  // Gives what the function makes of the node's record, under the instance lock.
  template <typename Function>
  auto inside(Function&& function) {
    const NodeAccess access(handle);
    if (!access) throw std::logic_error("the node is not running");
    return function(*access);
  }
  bool hasNothingOutstanding();
  std::uint64_t id() const { return node.node_id; }

  // "connected VERSION", "reconnected", "disconnected", "map REASON", "leadership STATUS", "leadership lost"
  Calls calls();
  bool awaitCalls(std::size_t count) {
    return eventually([&] { return calls().size() >= count; });
  }

  std::vector<twbCMServerAddress> addresses;
  twbCMParameters parameters;
  twbCMNodeParameters node;
  twbCMListener listener;
  std::int32_t service;
  std::function<int(const std::string& call)> during;  // runs in each callback, and gives its result
  twbCMClientHandle handle;

 private:
  static int called(void* user, const std::string& call);

  std::mutex lock_;
  Calls calls_;
};

twbCMTmapEntry receiverTopic(const std::string& name);
twbCMTmapEntry transmitterTopic(const std::string& name, std::int32_t transport = VYR_TRANSPORT_MULTICAST);

// The test runs on host 0. The others are for managers.
class ClientTest : public testing::Test {
 protected:
  ClientTest();
  ~ClientTest() override;

  static manager::Settings withPrices(int version = manager::NewestVersion);

  harness::Network network{3};
  harness::Host::Visit visit{network[0]};
};

}  // namespace client_test
