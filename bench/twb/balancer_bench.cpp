// A load-balanced topic with one destination, against an MBU topic that is acknowledged in the same way.
#include "bench/twb/topic_pair.h"
#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/transmitter/topic.h"

using namespace bench;
namespace tx = kx::twb::tx;

namespace {

// Serves twice: as the window of the partition in each topic opened here, and as the history of
// the topic called keeping. The row's label spells the figure out as 32,000, so the two have to
// change together.
constexpr std::int32_t Window = 32000;

// Shared by the three topics and not set back between them, so a waiter compares it with an
// earlier reading and not with zero.
std::atomic<int> activations;

// No public operation does this. Returns when the destination is active.
void addDestination(const Flow& flow) {
  auto destination = initialised<vyrTxDestination>(VYR_STRUCT_TX_DESTINATION);
  std::strcpy(destination.dest_address, "10.77.0.2");
  // The partition id has to match the 1 that open gives to the topic's single partition.
  destination.lb_partition_id = destination.enable_standby = 1;
  destination.probe_timeout_milli = 60000;
  // Read before the destination is added. An activation that came between the call and a later
  // reading would be missed, and the wait below would run out.
  const int before = activations;
  {
    // The hold covers the lookup of the topic and the change to it, and the block ends it before
    // the wait.
    const kx::twb::ApiHold hold = kx::twb::vyr_tx_api_lock();
    tx::vyrTxTopic& topic = *tx::holdTopic(flow.topic).topic;
    require((topic.balanced
                 ? tx::vyrLBAddDestination(*topic.balanced, destination, nullptr)
                 : tx::update_mbu_dest(topic, destination, nullptr, "bench", tx::ChangeKind::add)) == 0,
            "adding a destination");
  }
  require(eventually([&] { return activations > before; }), "the probe");
}

void open(Flow& flow, Ends& ends, const char* name, std::int32_t transport, std::int32_t history = 0) {
  auto partition = initialised<vyrLBPartition>(VYR_STRUCT_LB_PARTITION);
  std::strcpy(partition.topic_name, name);
  partition.partition_id = 1;
  partition.window_size = Window;
  auto balancing = initialised<vyrLBParams>(VYR_STRUCT_LB_PARAMS);
  balancing.history_qsize = history;
  // The structures point at one another and live on this stack frame, so they have to stay in
  // place until flow.open has returned.
  balancing.partitions = &partition;
  balancing.partitions_length = 1;

  auto sending = initialised<vyrTxTopicParameters>(VYR_STRUCT_TX_TOPIC_PARAMETERS);
  sending.transport = transport;
  sending.feedback_mode = VYR_FEEDBACK_WAIT1_ACK;
  sending.ack_interval_milli = 1;
  sending.lb_params = &balancing;
  sending.on_event = [](const vyrEvent* event, void*) { activations += event->type == VYR_MBU_DEST_ACTIVE; };
  flow.open(ends, name, sending);
  addDestination(flow);
}

bool measure() {
  Flow plain, forgetful, keeping;
  Ends ends;
  open(plain, ends, "plain", VYR_TRANSPORT_MBU);
  open(forgetful, ends, "forgetful", VYR_TRANSPORT_MBU_LB);
  open(keeping, ends, "keeping", VYR_TRANSPORT_MBU_LB, Window);
  // Kept in a variable so that the second comparison runs, and prints its row, even when the first
  // has missed.
  const bool met = compare("load-balanced, without a history", forgetful, plain, 0.6, 0.85);
  return compare("load-balanced, history of 32,000", keeping, plain, 0.6, 0.85) && met;
}

}  // namespace

int main(int argc, char** argv) {
  return runIsolated(argc, argv, measure);
}
