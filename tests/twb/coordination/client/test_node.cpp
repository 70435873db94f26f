/*
 * Builds a client node with working defaults, runs it through the public client calls and records
 * its callbacks as short texts that a test can wait for and compare. The constructor fills the
 * parameters and the listener, which a test may still change until start() hands them over.
 * Callbacks then arrive through called(), which first runs the test's own hook and then adds the
 * text to a list under a lock. Further helpers reach inside the node to send notifications or to
 * see whether anything is outstanding, and the fixture restores the shared periods after each
 * test.
 */
#include "tests/twb/coordination/client/test_node.h"

#include "lib/twb/src/foundation/text.h"

namespace client_test {

TestNode::TestNode(const std::vector<harness::Endpoint>& managers, NodeType type)
    : addresses(managers.size()), service(type == NodeType::tier ? tierService : topicService) {
  for (std::size_t i = 0; i < managers.size(); ++i) {
    twbCMClientInitStructure(VYR_STRUCT_CM_SERVER_ADDRESS, &addresses[i], VYR_API_VERSION, nullptr);
    copyText(addresses[i].ip_address, managers[i].address);
    addresses[i].port_number = managers[i].port;
  }
  twbCMClientInitStructure(VYR_STRUCT_CM_PARAMETERS, &parameters, VYR_API_VERSION, nullptr);
  // A pointer into the vector, so it must not grow or be replaced after this without setting the
  // pointer again.
  parameters.twbcm_addrs = addresses.data();
  parameters.twbcm_addrs_length = static_cast<std::int32_t>(addresses.size());
  parameters.request_timeout_milli = 60000;

  // Shared by all nodes of the process, so that no two have the same id; the first one gets
  // 0xA001.
  static std::atomic<std::uint64_t> lastId = 0xA000;
  node.node_id = ++lastId;
  node.node_type = type;
  node.tier_id = tierId;
  node.instance_handle = 9;  // of no instance

  // The listener carries the address of this object, so a node must not be moved once it is
  // started. on_dest_added is given no user pointer and therefore records nothing.
  listener = {
      .user = this,
      .on_connected =
          [](void* user, const twbCMServerAddress*, std::int32_t version) {
            return called(user, "connected " + std::to_string(version));
          },
      .on_disconnected = [](void* user) { return called(user, "disconnected"); },
      .on_reconnected = [](void* user, const twbCMServerAddress*) { return called(user, "reconnected"); },
      .on_map_resolved = [](const twbCMTmapEntry*, std::int32_t reason,
                            void* user) { return called(user, "map " + std::to_string(reason)); },
      .on_dest_added = [](const twbCMTmapDest*, std::int32_t, std::int32_t) { return 0; },
      .on_leadership = [](std::int32_t status,
                          void* user) { return called(user, "leadership " + std::to_string(status)); },
      .on_leadership_lost = [](void* user) { return called(user, "leadership lost"); }};
}

// Stops a node that is still running, so a test may simply let it go out of scope; a stop that
// fails also fails the test.
TestNode::~TestNode() {
  if (handle.node >= 0) {
    EXPECT_EQ(stop(), VYR_SUCCESS);
  }
}

int TestNode::start() {
  const twbCMClientConfig config{service, &parameters, &node, &listener, nullptr};
  int error = -1;
  const int result = twbCMClientInit(&handle, &config, &error);
  // Result and error have to agree: 0 with a success and something else with a failure. This holds
  // for the starts that tests expect to fail, too.
  EXPECT_EQ(result == VYR_SUCCESS, error == 0);
  return error;
}

void TestNode::connect() {
  // Throws instead of returning an error, so a test does not go on with a node that never
  // connected. The one call awaited is "connected".
  if (start() != 0 || !awaitCalls(1)) throw std::runtime_error("the node has not connected");
}

// Returns only whether the request was accepted; the outcome comes later as a "map" call. A caller
// that does not need the handle may leave it out.
int TestNode::resolve(const twbCMTmapEntry& entry, twbCMMapHandle* map) {
  twbCMMapHandle unused;
  int error = -1;
  twbCMClientResolveMap(&handle, map != nullptr ? map : &unused, &entry, this, 0, &error);
  return error;
}

// Gives false if no slot is free or the message cannot be sent. The slot is found and used in the
// same visit to the node.
bool TestNode::notify(MessageType type, const twbCMNotifyRecord& record) {
  return inside([&](twbCMNode& own) {
    const std::int32_t slot = freeNotificationSlot(own);
    return slot >= 0 && twbcm_cli_send_message(
                            own.client, {.type = type, .node = &own, .topic_id = slot, .record = &record});
  });
}

// A buffer still in use counts as outstanding, even if the request that took it is gone from the
// list.
bool TestNode::hasNothingOutstanding() {
  return inside([](twbCMNode& own) {
    return own.client.requests.empty() && own.numTmapRecs == 0 && own.pending_notifications.none() &&
           bpool_counts(*own.client.pool).inUse == 0;
  });
}

Calls TestNode::calls() {
  const std::lock_guard hold(lock_);
  return calls_;
}

int TestNode::called(void* user, const std::string& call) {
  TestNode& self = *static_cast<TestNode*>(user);
  // Runs before the lock is taken, so a hook may block while the test still reads calls().
  const int result = self.during ? self.during(call) : 0;
  const std::lock_guard hold(self.lock_);
  // A callback answered with VYR_BUSY is left out of the list, so waiting for a number of calls
  // does not count it.
  if (result != VYR_BUSY) self.calls_.push_back(call);
  return result;
}

twbCMTmapEntry receiverTopic(const std::string& name) {
  twbCMTmapEntry entry;
  entry.topic_name = name;
  entry.topic_type = tmapReceiverTopic;
  entry.protocol = VYR_PGM_UDP;
  entry.marker = TWBCM_TMAP_BASIC;
  return entry;
}

twbCMTmapEntry transmitterTopic(const std::string& name, std::int32_t transport) {
  twbCMTmapEntry entry = receiverTopic(name);
  entry.topic_type = tmapTransmitterTopic;
  entry.params.transport = transport;
  return entry;
}

ClientTest::ClientTest() {
  // The API mutexes come to exist with their first use, which is else the creation of an instance.
  (void)vyr_rx_api_lock();
  (void)vyr_tx_api_lock();
}

// The periods are shared by all tests of the process, so the two that tests change are set back to
// the values of a fresh Periods.
ClientTest::~ClientTest() {
  periods.connectTimeoutMilli = Periods{}.connectTimeoutMilli.load();
  periods.lastRemovalsMilli = Periods{}.lastRemovalsMilli.load();
}

manager::Settings ClientTest::withPrices(int version) {
  return {.version = version,
          .table = {{"prices", {.group = "239.1.2.3", .port = 6000, .store = {"file", "source", "topic"}}}}};
}

}  // namespace client_test
