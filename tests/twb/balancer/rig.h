// A load-balanced topic of a real transmitter, and receivers in processes of their own.
#pragma once

#include "lib/twb/src/cluster/balancer/records.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/joint/series.h"

namespace balancing {

using namespace joint;
namespace tx = kx::twb::tx;

using Numbers = std::vector<std::uint64_t>;

// So that a busy machine causes no failover.
inline constexpr std::int32_t NeverTimesOut = 600000;

// From `first` to `last`, both included.
Numbers range(std::uint64_t first, std::uint64_t last);

// Partition `id` has the name "part<id>".
vyrLBPartition partition(std::int32_t id, std::int32_t window = 50,
                         std::int32_t type = VYR_LB_PART_LOADBALANCED);

// Acknowledges after delivery. What it has delivered is known also when it is paused or killed.
class Worker : public Process {
 public:
  // It serves so many partitions from `firstId` on. Partition 0 is the default one.
  Worker(const Host& host, std::uint16_t port, std::int32_t firstId = 1, std::int32_t partitions = 1);

  // In their order. A message that was changed, or lacks its property, is 0.
  Numbers got(std::int32_t partitionId = 1) const;

  const std::uint16_t port;
};

struct Shape {
  std::vector<vyrLBPartition> partitions{partition(1)};
  std::int32_t history = 0;
  std::int32_t policy = VYR_LB_HISTCLEAN_AUTOMATIC;
  std::int32_t pending = 1024;
  Change<vyrTxTopicParameters> change = nullptr;
};

class Balanced : public Outlet {
 public:
  Balanced(Transmitter& transmitter, const Shape& shape);

  // 0 or the error.
  int tryToAdd(const vyrTxDestination& destination);
  // Returns when it is active.
  void add(const Worker& worker, std::int32_t partitionId = 1, std::int32_t probeTimeout = NeverTimesOut);
  // Once the thread has given it that slot.
  tx::VyrLBDestination& destination(std::size_t slot, std::size_t partitionIndex = 0);
  // As the owner of a single destination would.
  void closeDestination(tx::VyrLBDestination& destination);

  // The next message, which holds its number as data and as property. 0 or the error.
  int trySubmit(const Change<vyrTxMessage>& change = nullptr, std::size_t size = 0);
  void submitUpTo(std::uint64_t last, const Change<vyrTxMessage>& change = nullptr);

  std::uint64_t lastAck() const { return statistics().lb_last_ack_msg; }
  Numbers history() const;
  // Waits until all is acknowledged and the history is empty.
  testing::AssertionResult settles() const;

  const std::shared_ptr<tx::vyrTxTopic> stream;
  tx::VyrLBTopic& record;
  std::atomic<std::uint64_t> submitted{0};
};

// On the receivers' host.
vyrTxDestination destinationAt(std::uint16_t port, std::int32_t partitionId = 1,
                               std::int32_t probeTimeout = NeverTimesOut);

// Calls the inner topic's on_event, as the event thread does.
void raise(tx::VyrLBDestination& destination, int eventType);

// The test's thread and its transmitter are on host 0, the receivers on host 1.
class Rig : public testing::Test {
 protected:
  explicit Rig(const Keys& keys = {}, const Change<vyrTConfig>& change = nullptr)
      : transmitter(nullptr, Mbu, keys, change) {}

  BridgedNetwork network{2};
  const Host& workers = network[1];
  const decltype(network[0].enter()) visit = network[0].enter();
  Transmitter transmitter;
};

}  // namespace balancing
