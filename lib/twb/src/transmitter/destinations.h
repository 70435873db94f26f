// Where a topic's packets go: to one destination, or on an MBU topic to a list that changes while it runs.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "lib/twb/src/network/shared_memory/segment.h"
#include "lib/twb/src/network/tcp/connection.h"
#include "lib/twb/src/packets/feedback.h"
#include "lib/twb/src/transmitter/heartbeat.h"
#include "lib/twb/src/transmitter/owned_parameters.h"
#include "lib/twb/src/transmitter/packet.h"
#include "lib/twb/src/transmitter/topic_events.h"

namespace kx::twb::tx {

// The two ends as packets name them.
struct StreamAddress {
  VyrAddr source, group;
  std::uint16_t dataPort = 0, repairPort = 0;
};

struct Destination : std::enable_shared_from_this<Destination> {
  // Constant once it is built.
  OwnedDestination given;  // with the ports in effect
  DestinationSerial serial = 0;
  std::uint16_t id = 0;  // of an MBU destination, as it travels
  std::size_t interface = 0;
  StreamAddress address;
  SocketAddress forData, forRepairs;
  std::string addressText;
  std::shared_ptr<VyrShmRegion> region;
  bool multicast = false;
  bool tcp = false;

  // Under the destination lock; the atomic words are also read without it.
  std::atomic<bool> closed{false};
  std::atomic<bool> active{true};  // else in standby
  std::atomic<bool> probing{false};
  std::atomic<bool> missedProbe{false};  // and has not answered since
  std::uint64_t lastHeard = 0, lastProbe = 0;
  std::int32_t references = 1;
  bool shared = false;  // another one has the same group on another interface
  TcpConnection connection;

  std::atomic<bool> reconnecting{false};  // the last attempt has failed

  // Under the send lock.
  bool hasUnsent = false;
  std::uint64_t greetedConnection = 0;  // the last on which a packet went out

  bool isActive() const { return active && !closed; }
  // A TCP peer that hangs would only fill up again, and its kernel takes bytes all the while.
  bool takesData() const { return isActive() && !(tcp && missedProbe); }
  // It reads slowly, but answers. For the holder of the send lock.
  bool isAwaited() const { return hasUnsent && takesData(); }
};

using DestinationPtr = std::shared_ptr<Destination>;

enum class ChangeKind { add, addWithoutReference, remove };

struct DestinationChange {
  DestinationPtr destination;
  ChangeKind kind;
};

struct Destinations {
  std::mutex lock;                   // the destination lock; guards what follows
  std::vector<DestinationPtr> list;  // changes under the send lock too, whose holder may read it
  std::vector<DestinationChange> changes;
  std::vector<DestinationChange> untold;  // to the coordination manager
  DestinationSerial lastSerial = 0;

  std::atomic<bool> changesWaiting{false};
  std::atomic<bool> managerKnowsTopic{false};  // only then is it told of changes
  std::atomic<std::int32_t> count{0};
  std::atomic<std::int32_t> multicastCount{0};
  std::atomic<std::int32_t> tcpCount{0};
  std::atomic<std::int32_t> blockedCount{0};  // of those, with unsent bytes

  // Nobody can be reached.
  bool congested() const { return blockedCount > 0 && blockedCount >= count; }
  // For the holder of the send lock.
  bool anyIsAwaited() const;
};

// Checks and resolves a destination. `ipVersion` 0 lets the address decide. Null, with the reason logged.
DestinationPtr build_dest_T(vyrTxTopic& topic, const vyrTxDestination& given, int ipVersion, int* error);
bool sameDestination(const Destination& a, const Destination& b);
// Under the destination lock.
void linkDestination(Destinations& destinations, const DestinationPtr& destination);

// Gives a running unicast topic the one destination that it was waiting for.
void installDestination(vyrTxTopic& topic, const DestinationPtr& destination);

// ---- MBU topics ----

// Only queues the change. 0 or -1.
int update_mbu_dest(vyrTxTopic& topic, const vyrTxDestination& given, int* error, const char* caller,
                    ChangeKind kind);
// For the holder of the send lock: applies the queued changes.
void update_dest_list(vyrTxTopic& topic, std::uint64_t now, DueEvents& events);

// Repairs and NCFs go to every destination, not only to the one that asked.
bool repairsGoToAll(const vyrTxTopic& topic);
// For the holder of the send lock: of those who have asked, none can take the repair now, and one can soon.
bool repairMustWait(const vyrTxTopic& topic, const Askers& askers);

// For the Repair threads: who has sent this, or null. `protocol` is that by which it came.
DestinationPtr hearDestination(vyrTxTopic& topic, const Feedback& feedback, std::int32_t protocol,
                               std::uint64_t now, DueEvents& events);
// For the SPM thread: probes, and puts silent destinations in standby.
void probeDestinations(vyrTxTopic& topic, std::uint64_t now, SpmNeed& need, DueEvents& events);

}  // namespace kx::twb::tx
