// vyrLBAddDestination. The API mutex keeps other adders and the topic's end out, so the topic lock is not
// held while an inner topic is made: that looks up names, and calls the monitor plug-in.
#include <arpa/inet.h>

#include "lib/twb/src/cluster/balancer/destinations.h"
#include "lib/twb/src/cluster/balancer/events.h"
#include "lib/twb/src/cluster/balancer/messages.h"
#include "lib/twb/src/transmitter/topic_creation.h"

namespace kx::twb::tx {
namespace {

constexpr std::size_t spareWindowEntries = 10;
// An inner topic whose ack interval is still the usual 500 gets 1 instead; any other value, say
// 200, is kept.
constexpr std::int32_t usualAckInterval = 500, balancedAckInterval = 1;
constexpr std::int32_t defaultProbeTimeout = 1000;

// Each step that can fail gives 0 or an error code.

template <typename... Arguments>
int refuse(const VyrLBTopic& topic, int error, const LogMessage& message, const Arguments&... arguments) {
  vyr_log(topic.logger(), message, arguments...);
  return error;
}

// ---- Finding ----

VyrLBPartitionState* vyrlb_find_partition(VyrLBTopic& topic, std::int32_t id) {
  for (VyrLBPartitionState& partition : topic.partitions)
    if (partition.given.partition_id == id) return &partition;
  return nullptr;
}

bool isMulticast(std::string_view text) {
  const std::string address(text);
  std::array<std::uint8_t, ipv6Length> bytes;
  const std::size_t length = inet_pton(AF_INET, address.c_str(), bytes.data()) == 1    ? ipv4Length
                             : inet_pton(AF_INET6, address.c_str(), bytes.data()) == 1 ? ipv6Length
                                                                                       : 0;
  return length > 0 && is_multicast_addr(VyrAddr::of(bytes.data(), length));
}

// Holds copies of the pointers, taken under the topic lock, so that the search can go on without
// it: a destination removed meanwhile loses its stream and target, but the copies still hold them.
struct Member {
  BalancedDestinationPtr record;
  StreamPtr stream;
  DestinationPtr target;
};

// Newcomers count as members, so an address added twice before the first one has its slot is still
// recognised. Closing and closed destinations do not, so their address can be added anew as a
// separate destination.
std::vector<Member> membersOf(VyrLBPartitionState& partition) {
  std::vector<Member> members;
  const std::lock_guard hold(partition.topic.lock);
  for (const auto* list : {&partition.slots, &partition.newcomers})
    for (const BalancedDestinationPtr& record : *list)
      if (record != nullptr && record->state != DestinationState::closing &&
          record->state != DestinationState::closed)
        members.push_back({record, record->stream, record->target});
  return members;
}

// `resolved` is null for shared memory, which is compared by its name and not attached to.
bool vyrlb_dest_in_topic(const Destination& held, const vyrTxDestination& given,
                         const Destination* resolved) {
  if (resolved != nullptr) return sameDestination(held, *resolved);
  return held.region != nullptr && given.shm_info != nullptr &&
         textOf(held.given.shmInfo.name) == textOf(given.shm_info->name);
}

// False when the search fails.
bool vyrlb_find_dest(VyrLBPartitionState& partition, const vyrTxDestination& given,
                     BalancedDestinationPtr& found) {
  const std::vector<Member> members = membersOf(partition);
  DestinationPtr resolved;
  // Resolving borrows the stream of an existing member; without members there is nothing to match,
  // and the step is skipped.
  if (!members.empty() && given.use_shared_memory == 0) {
    resolved =
        build_dest_T(*members.front().stream, given, partition.topic.stream.given().mbu_ipver, nullptr);
    if (resolved == nullptr) return false;
  }
  for (const Member& member : members)
    if (vyrlb_dest_in_topic(*member.target, given, resolved.get())) found = member.record;
  return true;
}

// With mbu_destination_policy 1, a repeated add only raises the reference count: no second inner
// topic is made and destinationCount stays. With any other policy the repeat is logged and
// refused.
int addAgain(VyrLBDestination& known) {
  VyrLBTopic& topic = known.partition.topic;
  const std::lock_guard hold(topic.lock);
  if (topic.stream.given().mbu_destination_policy == 1) {
    ++known.references;
    return 0;
  }
  const ShownDestination shown(known);
  return refuse(topic, VYR_ERR_BAD_PARAMETER, says::balancer::destinationKnown, shown.address, shown.port,
                shown.partitionId, shown.index, topic.stream.streamIdText);
}

// ---- Counting ----

// A destination is counted before it is added: when the application hears of it, what it submits is no longer
// passed over. While the count is too high, the topic sends nothing.
class CountedDestination {
 public:
  explicit CountedDestination(VyrLBPartitionState& partition) : partition_(partition) {
    ++partition.destinationCount;
  }
  // Whichever step failed, a count without `added` is taken back here. The balancer thread is
  // woken in both cases: on success it has a change to apply, on failure the count that held up
  // sending is right again.
  ~CountedDestination() {
    if (!added) --partition_.destinationCount;
    vyrLBWakeThread(partition_.topic.balancer);
  }
  CountedDestination(const CountedDestination&) = delete;
  CountedDestination& operator=(const CountedDestination&) = delete;

  bool added = false;

 private:
  VyrLBPartitionState& partition_;
};

// ---- The inner topic ----

// The load is told by the acknowledgements, and a failure by the probes.
void makeWatchful(vyrTxTopicParameters& parameters, vyrTxDestination& destination) {
  parameters.feedback_mode = VYR_FEEDBACK_WAIT1_ACK;
  parameters.reliability = VYR_RELIABLE;
  if (parameters.ack_interval_milli == usualAckInterval) parameters.ack_interval_milli = balancedAckInterval;
  parameters.num_ackers = 1;
  parameters.num_mandatory_ackers = 0;
  parameters.tx_message_number = VYR_TX_SQN_NONE;
  destination.enable_standby = 1;
  // A timeout of 0 would let the others wait for a hanging destination without limit, so anything
  // below 1 becomes 1,000 ms.
  if (destination.probe_timeout_milli < 1) destination.probe_timeout_milli = defaultProbeTimeout;
}

// `record` is null for a broadcast partition.
int vyrlb_create_dest_topic(VyrLBPartitionState& partition, vyrTxDestination destination,
                            const BalancedDestinationPtr& record, StreamPtr& created) {
  // The inner topic inherits the outer topic's parameters, and the lines below replace what must
  // differ. `destination` is a copy of the caller's, because makeWatchful changes it.
  vyrTxTopic& outer = partition.topic.stream;
  vyrTxTopicParameters parameters = outer.given();
  char displayName[sizeof parameters.topic_name];
  // With outer name "orders", partition 3 and a count of 2 that includes this destination, the
  // name is "orders#3.1". The number comes from a count, so it can repeat after a destination has
  // closed; do not use it as a key.
  copyText(displayName, formatted("%s#%d.%d", outer.displayName.c_str(), partition.given.partition_id,
                                  partition.destinationCount - 1));  // but for this one
  copyText(parameters.topic_name, textOf(partition.given.topic_name));
  parameters.display_name = displayName;
  parameters.transport = VYR_TRANSPORT_MBU;
  parameters.is_late_join = 0;
  parameters.tmap_level = TWBCM_TMAP_DISABLED;
  parameters.destination_info = &destination;
  parameters.lb_params = nullptr;
  parameters.on_event = record != nullptr ? vyrlb_on_event_lb : vyrlb_on_event_bc;
  // The callback gets a raw pointer. A retired topic's entry therefore keeps the record until no
  // event for this listener is pending.
  parameters.event_user = record != nullptr ? static_cast<void*>(record.get()) : &partition;
  if (record != nullptr) makeWatchful(parameters, destination);

  // This is the code reported when the marker test fails, since vyrT_Create_Topic is then not
  // called and sets none.
  int error = VYR_ERR_STRUCTURE_INIT;
  vyrTxTopicHandle handle;
  const BalancerLink link{outer.shared_from_this(), record};
  if (destination.header.marker != VYR_STRUCT_MARKER ||
      vyrT_Create_Topic(outer.instance.number, &parameters, handle, &link, &error) != VYR_SUCCESS)
    return refuse(partition.topic, error, says::balancer::innerTopicNotCreated,
                  textOf(destination.dest_address), destination.dest_data_port, destination.lb_partition_id,
                  error);
  created = findTopic(outer.instance, handle.slot);
  return 0;
}

// FireOut may or may not have taken it into the list yet.
DestinationPtr onlyDestinationOf(vyrTxTopic& stream) {
  // The inner topic was made with exactly one destination, which is either still queued in
  // `changes` or already in `list`. Looking at both under one lock keeps it from moving in
  // between.
  Destinations& destinations = stream.destinations;
  const std::lock_guard hold(destinations.lock);
  return destinations.list.empty() ? destinations.changes.front().destination : destinations.list.front();
}

// ---- The two kinds of partition ----

int addNewcomer(VyrLBPartitionState& partition, const vyrTxDestination& given) {
  // The record comes first, because the inner topic needs it as its event user; only when that
  // topic exists is the record put where the balancer can see it. An early return drops the
  // record, and `counted` corrects the count.
  VyrLBTopic& topic = partition.topic;
  const BalancedDestinationPtr record(new VyrLBDestination{partition});
  record->window =
      Ring<WindowEntry>(static_cast<std::size_t>(partition.given.window_size) + spareWindowEntries);
  // Equal values mean that nothing is outstanding: were firstSequence 1, both would start at 0.
  record->lastPacket = record->lastAcknowledged = topic.stream.instance.topics.firstSequence - 1;
  CountedDestination counted(partition);
  StreamPtr stream;
  if (const int error = vyrlb_create_dest_topic(partition, given, record, stream)) return error;
  const DestinationPtr target = onlyDestinationOf(*stream);

  // Stream and target are set in the same hold as the push, so membersOf cannot meet a newcomer
  // without them. `counted` is declared earlier and so destroyed later: the balancer is woken
  // after this lock is released.
  const std::lock_guard hold(topic.lock);
  partition.newcomers.push_back(record);
  record->stream = stream;
  record->target = target;
  topic.withDestinations |= partition.bit();
  topic.changed = true;
  counted.added = true;
  return 0;
}

int addToBalanced(VyrLBPartitionState& partition, const vyrTxDestination& given) {
  const VyrLBTopic& topic = partition.topic;
  const std::string_view address = textOf(given.dest_address);
  // A message in this kind of partition goes to one destination, which a group address would
  // defeat.
  if (isMulticast(address))
    return refuse(topic, VYR_ERR_BAD_PARAMETER, says::balancer::multicastRefused, "dest_address", address,
                  given.lb_partition_id);
  BalancedDestinationPtr known;
  if (!vyrlb_find_dest(partition, given, known))
    return refuse(topic, VYR_ERR_MEMORY, says::balancer::searchFailed, address, given.dest_data_port,
                  given.lb_partition_id, topic.stream.streamIdText);
  return known != nullptr ? addAgain(*known) : addNewcomer(partition, given);
}

int addToBroadcast(VyrLBPartitionState& partition, const vyrTxDestination& given) {
  CountedDestination counted(partition);
  int error = 0;
  // The first destination creates the partition's single inner topic; later ones are added to that
  // same topic. Only storing the new pointer needs the topic lock, since the API mutex keeps out a
  // second adder.
  if (partition.broadcast != nullptr) {
    update_mbu_dest(*partition.broadcast, given, &error, "vyrTxAddDestination", ChangeKind::add);
  } else if (StreamPtr created; (error = vyrlb_create_dest_topic(partition, given, nullptr, created)) == 0) {
    const std::lock_guard hold(partition.topic.lock);
    partition.broadcast = created;
    partition.hasBroadcast = true;
  }
  counted.added = error == 0;
  return error;
}

int add(VyrLBTopic& topic, const vyrTxDestination& given) {
  // Id 0 passes, as it names the one partition of a topic that was given none. A negative id and a
  // closing topic are refused without a log entry, an unknown id with one.
  if (given.lb_partition_id < 0) return VYR_ERR_BAD_PARAMETER;
  if (topic.closing) return VYR_ERR_TOPIC_CLOSED;
  VyrLBPartitionState* partition = vyrlb_find_partition(topic, given.lb_partition_id);
  if (partition == nullptr)
    return refuse(topic, VYR_ERR_BAD_PARAMETER, says::balancer::partitionUnknown, "lb_partition_id",
                  given.lb_partition_id);
  return partition->isBalanced() ? addToBalanced(*partition, given) : addToBroadcast(*partition, given);
}

}  // namespace

// Needs the API mutex held by the caller. The code is stored on success too, as 0.
int vyrLBAddDestination(VyrLBTopic& topic, const vyrTxDestination& destination, int* error) {
  const int code = add(topic, destination);
  setError(error, code);
  return code == 0 ? VYR_SUCCESS : VYR_FAILURE;
}

}  // namespace kx::twb::tx
