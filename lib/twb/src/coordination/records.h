// A client instance, its nodes and its requests.
//
// All of it belongs to the instance lock. Unless a header of this folder says otherwise, its functions are
// called with that lock held.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <bitset>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "lib/twb/src/coordination/client_operations.h"
#include "lib/twb/src/coordination/name_lookup.h"
#include "lib/twb/src/coordination/protocol.h"
#include "lib/twb/src/coordination/topic_records.h"
#include "lib/twb/src/foundation/buffer_pool.h"
#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/foundation/ring.h"
#include "lib/twb/src/foundation/task_timer.h"
#include "lib/twb/src/network/sockets.h"
#include "lib/twb/src/packets/packet_format.h"

namespace kx::twb::cm {

inline constexpr std::int32_t mostInstances = 30;
inline constexpr std::int32_t mostNodes = 30;    // in the process
inline constexpr std::int32_t slotCount = 4352;  // a node's maps, and its notifications
inline constexpr std::int32_t queueLimit = 8192;
inline constexpr std::size_t requestBufferSize = 4096;
inline constexpr std::int32_t withoutTimeLimit = 0x7FFFFFFF;

// Only tests change them.
struct Periods {
  std::atomic<std::int32_t> connectTimeoutMilli{5000};  // also of a map's removal and of a map update
  std::atomic<std::int32_t> idleMonitoringMilli{6000};  // before the first run, and while there is no work
  std::atomic<std::int32_t> lastRemovalsMilli{1000};    // for which a stop waits until they are answered
  std::atomic<std::int32_t> nameRepetitionMilli{5000};  // after a look-up that has failed for the moment
};
inline constinit Periods periods;

inline std::uint64_t clientMilliseconds() {
  return static_cast<std::uint64_t>(vyr_time_now() * 1000);
}

enum class State : std::int32_t { disconnected = 0, connecting = 1, connected = 2, stopping = 3 };

// ---- Requests ----

enum class Ending { answered, errorStatus, timedOut, discarded, notHandedOver };

// Lives in the frame of a caller of sendAndWait. The answer's handler fills the last two fields.
struct Waiter {
  std::optional<Ending> ending;
  std::vector<vyrStorePosition> positions;
  twbCMStoreLocation location;
};

// Any message on its way out. It stands at the start of a pool buffer, and its bytes follow it.
struct twbCMRequest {
  std::int32_t node = -1;      // -1: of the instance as a whole
  std::int32_t topic_id = -1;  // a map or a notification slot
  std::uint32_t map_generation = 0;
  MessageType msg_type = {};
  std::uint16_t num_sends = 0;
  std::uint16_t server_index = 0;
  bool queued = false;     // for the MessageTransmitter
  bool completed = false;  // it has ended: if it is still queued, the MessageTransmitter frees it unsent
  SequenceNumber msg_sqn = {};
  std::uint32_t wire_length = 0;
  std::uint64_t resend_time = 0;
  std::uint64_t timeout = 0;
  Waiter* waiter = nullptr;
  const void* restored = nullptr;  // the topic, destination or subscription that a restore is about
  std::unique_ptr<std::uint8_t[]> large = {};  // the bytes of a message that does not fit the buffer
};

// ---- Nodes ----

enum class MapStatus : std::int32_t { free = 0, requested = 1, resolved = 2, restoring = 3, removing = 4 };

inline constexpr std::int32_t noTransport = -1;  // of a receiver topic

struct MapRecord {
  MapStatus status = MapStatus::free;
  std::uint32_t generation = 0;
  void* user_pointer = nullptr;
  std::int32_t user_value = 0;
  std::int32_t topic_type = 0;
  std::int32_t transport = 0;
  std::int32_t num_dests = 0;
  std::uint8_t append_active_receivers = 0;
  std::unique_ptr<twbCMTmapEntry> entry;  // what is kept of the request
};

// A copy that points to nothing of the caller's: the two pointers of `port` are null.
struct ReceiverPort {
  vyrPort port;
  std::optional<std::string> backupInterface;
  std::optional<vyrShmInfo> shm_info;
};

struct twbCMClientInstance;

struct twbCMNode {
  explicit twbCMNode(twbCMClientInstance& instance) : client(instance) {}

  // Set at creation.
  twbCMClientInstance& client;
  std::int32_t index = 0;
  std::uint32_t generation = 0;
  twbCMNodeParameters params;  // without its ports
  std::vector<ReceiverPort> ports;
  std::string host_name;
  twbCMListener listener;
  Logger logger = nullptr;
  std::int32_t request_timeout_milli = 0;

  State state = State::disconnected;
  State conn_status =
      State::disconnected;     // what its owner was told: it stays connected through a short outage
  std::int32_t calls = 0;      // that use it without the lock: see NodeInUse
  bool being_stopped = false;  // a thread is inside twbCMClientStop

  std::array<MapRecord, slotCount> maps;
  std::int32_t numTmapRecs = 0;
  std::uint32_t last_map_generation = 0;
  SequenceNumber update_sqn;  // of the last map update that it has seen or asked for

  std::bitset<slotCount> pending_notifications;
  TopicRecords topics;

  // After the loss of a manager.
  bool restore_maps = false;
  bool restore_topics = false;

  UploadMark config_mark;
  std::uint8_t leadership = 0;

  Hex id() const { return Hex{params.node_id}; }
};

// ---- Instances ----

// Runs under the API mutex of the node's side and the instance lock. VYR_BUSY keeps it at the head of the
// list.
using DeferredWork = std::function<int(twbCMNode&)>;

struct DeferredCall {
  std::int32_t node;
  std::uint32_t node_generation;
  std::int32_t map;  // -1: none
  std::uint32_t map_generation;
  DeferredWork work;
};

// It joins the deferred list when the look-up has ended.
struct CallWithName {
  AwaitedName name;
  DeferredCall call;
};

struct Server {
  twbCMServerAddress configured;
  SocketAddress address = {};
};

struct PortRange {
  std::int32_t low = 0, high = 0;
  bool operator==(const PortRange&) const = default;
};

struct TrafficCounts {
  std::uint64_t packetsReceived = 0, packetsDropped = 0, packetsSent = 0;
  std::uint64_t messagesReceived = 0, messagesDropped = 0, messagesSent = 0, messagesResent = 0;
  std::uint64_t processorLoops = 0, transmitterLoops = 0;
};

struct twbCMClientInstance {
  ~twbCMClientInstance();  // ends the threads, and waits for them

  // Set at creation.
  std::int32_t index = 0;
  std::int32_t service = 0;
  std::int32_t heartbeat_timeout_milli = 0;
  std::int32_t heartbeat_interval_milli = 0;
  PortRange local_ports;
  std::vector<Server> servers;
  std::uint64_t client_id = 0;
  std::unique_ptr<VyrBufferPool> pool;
  VyrSocket receive_socket, send_socket;

  std::mutex lock;
  std::condition_variable wake;         // for the MessageTransmitter
  std::condition_variable_any changed;  // a request has ended, a node has changed its state or is unused

  State state = State::disconnected;
  std::array<std::unique_ptr<twbCMNode>, mostNodes> nodes;  // by the node's index in the process
  std::int32_t request_timeout_milli = 0;                   // the longest of its nodes
  std::int32_t check_period_milli = 50;

  // The manager.
  std::size_t current_server = 0;
  std::int32_t connect_failures = 0;
  std::uint64_t server_id = 0;
  std::int32_t server_version = clientVersion;
  std::int32_t notification_level = 0;
  std::int32_t monitoring_interval_milli = 0;
  std::int32_t monitoring_level = 0;
  std::uint64_t last_received_milli = 0;
  std::uint64_t last_heartbeat_milli = 0;

  // Messages on their way out.
  SequenceNumber msg_sqn, packet_sqn;
  Ring<twbCMRequest*> tx_queue{queueLimit};
  std::deque<twbCMRequest*> requests;                     // that await an answer, oldest first
  std::array<std::uint8_t, longestMessage> message_area;  // where each is built
  bool positions_pending = false;                         // one has changed since its last update
  bool positions_wanted = false;                          // the MessageTransmitter is to look at them

  std::deque<DeferredCall> deferred;
  std::vector<CallWithName> awaiting_names;
  SharedNameLookups names = std::make_shared<NameLookups>();
  TrafficCounts counts;

  VyrTaskTimer timer;
  VyrThread transmitter_thread, processor_thread, timer_thread;

  Hex id() const { return Hex{client_id}; }
  Hex serverId() const { return Hex{server_id}; }
  const twbCMServerAddress& server() const { return servers[current_server].configured; }
};

inline bool isStopping(const twbCMNode& node) {
  return node.state == State::stopping || node.client.state == State::stopping;
}

// Null for -1 and for an empty slot.
inline twbCMNode* nodeAt(twbCMClientInstance& client, std::int32_t index) {
  return index >= 0 ? client.nodes[static_cast<std::size_t>(index)].get() : nullptr;
}

// The instance's node with that identifier, or null. One that is stopping is found too.
inline twbCMNode* twbcm_cli_find_node(twbCMClientInstance& client, std::uint64_t nodeId) {
  for (const auto& node : client.nodes)
    if (node && node->params.node_id == nodeId) return node.get();
  return nullptr;
}

// The visit may release the lock.
template <typename Visit>
void forEachNode(twbCMClientInstance& client, Visit&& visit) {
  for (const auto& node : client.nodes)
    if (node) visit(*node);
}

// A line about the instance goes to the logger of each of its nodes.
template <typename... Arguments>
void logToNodes(twbCMClientInstance& client, const LogMessage& message, const Arguments&... arguments) {
  if (traceIsOn()) forEachNode(client, [&](twbCMNode& node) { vyr_log(node.logger, message, arguments...); });
}

// Or, given a node, to that one's alone. The call gets the node.
template <typename Log>
void logToConcerned(twbCMClientInstance& client, twbCMNode* node, Log&& log) {
  if (traceIsOn()) node != nullptr ? log(*node) : forEachNode(client, log);
}

inline std::ptrdiff_t nodeCount(const twbCMClientInstance& client) {
  return std::ranges::count_if(client.nodes, [](const auto& node) { return node != nullptr; });
}

inline void clearMap(twbCMNode& node, std::int32_t slot) {
  node.maps[static_cast<std::size_t>(slot)] = {};
  --node.numTmapRecs;
}

}  // namespace kx::twb::cm
