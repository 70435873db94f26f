/*
 * Keeps a topic's list of destinations and decides which of them get data, probes and repairs. On
 * MBU topics a change is built and queued by the calling thread, then applied by whoever holds the
 * send lock, so the list stays still while packets go out. Feedback and probe timeouts move
 * destinations between active and standby under the destination lock. Where both locks are needed,
 * the send lock is taken first. What happens to a destination is added to the caller's list of
 * events.
 */
#include "lib/twb/src/transmitter/destinations.h"

#include <algorithm>
#include <utility>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/tcp_destinations.h"
#include "lib/twb/src/transmitter/topic.h"
#include "lib/twb/src/transmitter/topic_check.h"

namespace kx::twb::tx {
namespace {

constexpr int traceUpdateMbuDest = 512;
// Serves destinations without a probe timeout of their own; those with one are probed at a quarter
// of it. In milliseconds, like the timeout.
constexpr std::int64_t standbyProbeInterval = 1000;

// ---- Changes ----

bool sameGroup(const Destination& a, const Destination& b) {
  // Interface and repair port are left out: markSharedGroups looks for the same group on different
  // interfaces, and sameDestination compares the interface itself.
  return a.address.group == b.address.group && a.address.dataPort == b.address.dataPort;
}

// Two destinations with one group and data port on different interfaces cannot be told apart by
// those alone. The flag makes hasSent compare the source address too.
void markSharedGroups(const std::vector<DestinationPtr>& list, Destination& added) {
  for (const DestinationPtr& other : list)
    if (added.multicast && other->interface != added.interface && sameGroup(*other, added))
      other->shared = added.shared = true;
}

void logAddition(vyrTxTopic& topic, const Destination& added) {
  const vyrTxDestination& given = added.given.value;
  vyr_log(topic.logger(), says::destinationAdded, given.dest_address, added.addressText,
          added.address.dataPort, given.dest_repair_port, added.id,
          topic.instance.interfaces[added.interface].text, given.primary_if_id, "none", given.enable_standby,
          given.probe_timeout_milli, given.use_shared_memory, topic.parent != nullptr ? "LB " : "",
          topic.streamIdText);
}

void addDestination(vyrTxTopic& topic, const DestinationPtr& added, std::uint64_t now, DueEvents& events) {
  Destinations& destinations = topic.destinations;
  markSharedGroups(destinations.list, *added);
  linkDestination(destinations, added);
  // Starts the probe timeout at the moment of adding. Left at 0, the destination would seem to
  // have been silent for ages and would time out at the first check.
  added->lastHeard = now;
  if (added->tcp) tcpEstConn(topic, *added);
  logAddition(topic, *added);
  // Queued only if there is a coordination client to tell.
  if (topic.instance.coordination != nullptr) destinations.untold.push_back({added, ChangeKind::add});
  events.push_back(destinationEvent(added->active ? VYR_MBU_DEST_ACTIVE : VYR_MBU_DEST_STANDBY,
                                    "Destination was added to the list for stream.", *added));
}

// Undoes the counting of linkDestination, where the flags add or subtract 1 or 0. `removed` must
// not refer to an element of the list, because the erase would change it while it is still in use.
void removeDestination(vyrTxTopic& topic, const DestinationPtr& removed, DueEvents& events) {
  Destinations& destinations = topic.destinations;
  std::erase(destinations.list, removed);
  --destinations.count;
  destinations.multicastCount -= removed->multicast;
  destinations.tcpCount -= removed->tcp;
  remove_tcp_conn(destinations, *removed);
  closeDestination(*removed);
  vyr_log(topic.logger(), says::destinationRemoved, removed->given.value.dest_address,
          removed->address.dataPort, removed->id, topic.streamIdText);
  if (topic.instance.coordination != nullptr) destinations.untold.push_back({removed, ChangeKind::remove});
  events.push_back(destinationEvent(VYR_DEST_REMOVED, "Destination removed.", *removed));
}

void applyChange(vyrTxTopic& topic, const DestinationChange& change, std::uint64_t now, DueEvents& events) {
  const Destination& asked = *change.destination;
  const std::vector<DestinationPtr>& list = topic.destinations.list;
  // Each change carries a newly built Destination, so the known one is found by where it leads,
  // not by pointer or identifier.
  const auto found =
      std::ranges::find_if(list, [&](const DestinationPtr& d) { return sameDestination(*d, asked); });
  if (found == list.end()) {
    if (change.kind != ChangeKind::remove) return addDestination(topic, change.destination, now, events);
    return vyr_log(topic.logger(), says::destinationUnknown, asked.given.value.dest_address,
                   asked.address.dataPort, asked.id, topic.streamIdText);
  }
  // A copy, not a reference: it keeps the destination alive and unchanged while removeDestination
  // erases it from the list.
  const DestinationPtr known = *found;
  if (change.kind == ChangeKind::addWithoutReference) return;
  const bool adding = change.kind == ChangeKind::add;
  known->references += adding ? 1 : -1;
  // With policy 0 the first removal takes effect whatever the count. Otherwise each addition needs
  // its own removal: added twice, the count is 2, the first removal leaves 1 and keeps it, and the
  // second reaches 0 and removes it.
  if (!adding && (topic.given().mbu_destination_policy == 0 || known->references < 1))
    return removeDestination(topic, known, events);
  vyr_log(topic.logger(), adding ? says::destinationKnown : says::destinationKept,
          known->given.value.dest_address, known->address.dataPort, known->id, known->references,
          topic.streamIdText);
}

// ---- Standby ----

bool hasSent(const vyrTxTopic& topic, const Destination& destination, const Feedback& feedback,
             std::int32_t protocol) {
  // A nonzero word is the identifier that the destination was given, and decides alone.
  if (feedback.source.word != 0) return destination.id == feedback.source.word;
  const auto addressOf = [](const Nla& nla) { return VyrAddr::of(nla.address.data(), nla.address.size()); };
  const StreamAddress& address = destination.address;
  // Without an identifier, the group and data port must match. The protocol is not compared for
  // shared memory, whose readers answer over UDP, and the source counts only where the group is
  // shared between interfaces.
  return address.dataPort == feedback.header.sourcePort && address.group == addressOf(feedback.group) &&
         (destination.region != nullptr ||
          topic.instance.interfaces[destination.interface].protocol == protocol) &&
         (!destination.shared || address.source == addressOf(feedback.source));
}

void revive(vyrTxTopic& topic, Destination& destination, DueEvents& events) {
  // With standby enabled, being inactive is what counts as lost, which includes a new destination
  // that has not answered yet. Without it the destination stays active, and only a missed probe
  // marks it.
  const bool wasLost =
      destination.given.value.enable_standby != 0 ? !destination.active : destination.missedProbe.load();
  if (!wasLost || destination.closed) return;
  destination.probing = false;
  destination.active = true;
  destination.missedProbe = false;
  vyr_log(topic.logger(), says::switchedToActive, topic.streamIdText, destination.addressText,
          destination.id);
  events.push_back(destinationEvent(VYR_MBU_DEST_ACTIVE,
                                    "Alive ack from an MBU destination. Destination is switched to Active.",
                                    destination));
}

void checkProbeTimeout(vyrTxTopic& topic, Destination& destination, std::uint64_t now, DueEvents& events) {
  const std::int32_t timeout = destination.given.value.probe_timeout_milli;
  // missedProbe lets a silence be reported once; revive clears it when the destination answers. A
  // timeout of 0 or less turns the check off.
  if (destination.missedProbe || timeout <= 0 || !hasPassed(destination.lastHeard, timeout, now)) return;
  destination.missedProbe = true;
  vyr_log(topic.logger(), says::probeTimeout, topic.streamIdText, destination.addressText, destination.id);
  events.push_back(
      destinationEvent(VYR_MBU_DEST_PROBE_TIMEOUT, "Probe Timeout for MBU destination.", destination));

  // Without standby the destination stays active, and the missed probe stops data only to a TCP
  // peer, through takesData.
  if (destination.given.value.enable_standby == 0 || !destination.active) return;
  destination.active = false;
  destination.probing = true;
  vyr_log(topic.logger(), says::switchedToStandby, topic.streamIdText, destination.addressText,
          destination.id);
  events.push_back(
      destinationEvent(VYR_MBU_DEST_STANDBY, "Switch to standby for MBU destination.", destination));
}

bool probeIsDue(const Heartbeat& heartbeat, Destination& destination, std::uint64_t now) {
  const std::int32_t timeout = destination.given.value.probe_timeout_milli;
  if (timeout <= 0) return destination.probing && hasPassed(heartbeat.lastSpm, standbyProbeInterval, now);
  // Counts from the last answer or the last probe, whichever is later. With a timeout of 4000 and
  // no answer, probes fall due at about 1000, 2000 and 3000 before the timeout strikes.
  if (hasPassed(std::max(destination.lastHeard, destination.lastProbe), timeout / 4, now)) {
    destination.lastProbe = now;
    destination.probing = true;
    return true;
  }
  // A probe that has not left yet stays.
  if (destination.active && !heartbeat.spmDue) destination.probing = false;
  return false;
}

}  // namespace

bool Destinations::anyIsAwaited() const {
  // The atomic count spares the walk through the list when nobody has unsent bytes.
  return blockedCount > 0 && std::ranges::any_of(list, [](const DestinationPtr& destination) {
           return destination->isAwaited();
         });
}

bool sameDestination(const Destination& a, const Destination& b) {
  if (a.region != nullptr && b.region != nullptr) return SHM_name(*a.region) == SHM_name(*b.region);
  // If only one of the two has a region, the pointers differ and so do the destinations; if
  // neither has, interface, group and data port decide.
  return a.region == b.region && a.interface == b.interface && sameGroup(a, b);
}

// The counts repeat what the list holds so that they can be read without the lock. Serials rise
// from 1 and are not reused after a removal, so a serial kept among askers cannot come to mean a
// later destination.
void linkDestination(Destinations& destinations, const DestinationPtr& destination) {
  destinations.list.push_back(destination);
  ++destinations.count;
  destination->serial = ++destinations.lastSerial;
  destinations.multicastCount += destination->multicast;
  destinations.tcpCount += destination->tcp;
}

void installDestination(vyrTxTopic& topic, const DestinationPtr& destination) {
  {
    // Send lock first, then destination lock, as when update_dest_list runs; the opposite order
    // could deadlock with it. The fireout is scheduled after both are given back.
    const std::lock_guard send(topic.sender.lock);
    const std::lock_guard hold(topic.destinations.lock);
    linkDestination(topic.destinations, destination);
    if (destination->tcp) tcpEstConn(topic, *destination);
    topic.heartbeat.spmRebuild = true;
  }
  schedule_tx_topic_fireout(topic);
}

int update_mbu_dest(vyrTxTopic& topic, const vyrTxDestination& given, int* error, const char* caller,
                    ChangeKind kind) {
  OperationTrace trace(traceUpdateMbuDest, caller);
  if (!topic.isMbu()) {
    vyr_log(topic.logger(), says::notAnMbuTopic, topic.name, topic.given().transport, VYR_TRANSPORT_MBU);
    return trace.result(fail(error, VYR_ERR_BAD_PARAMETER));
  }
  if (given.shm_info != nullptr &&
      !checkShmInfo(*given.shm_info, given.header.api_version, "", topic.logger()))
    return trace.result(fail(error, VYR_ERR_BAD_PARAMETER));
  // Built before the lock is taken: looking up a name can take long, and build_dest_T takes the
  // same non-recursive lock for the identifier.
  DestinationPtr destination = build_dest_T(topic, given, topic.given().mbu_ipver, error);
  if (destination == nullptr) return trace.result(VYR_FAILURE);
  {
    const std::lock_guard hold(topic.destinations.lock);
    topic.destinations.changes.push_back({std::move(destination), kind});
    // Set under the same lock as the queue, so update_dest_list cannot clear the flag and miss
    // this change.
    topic.destinations.changesWaiting = true;
  }
  if (topic.accepting) schedule_tx_topic_fireout(topic);
  // Success means that the change is queued. Whether a removal finds its destination shows only
  // when the queue is applied, in the log and the events.
  setError(error, 0);
  return trace.result(VYR_SUCCESS);
}

void update_dest_list(vyrTxTopic& topic, std::uint64_t now, DueEvents& events) {
  Destinations& destinations = topic.destinations;
  std::vector<DestinationChange> changes;  // those that add nothing are freed after the lock is given back
  const std::lock_guard hold(destinations.lock);
  changes.swap(destinations.changes);
  destinations.changesWaiting = false;
  // In the order queued, so an addition followed by the removal of the same destination works
  // within one batch.
  for (const DestinationChange& change : changes) applyChange(topic, change, now, events);
}

bool repairsGoToAll(const vyrTxTopic& topic) {
  // A topic that is not MBU has a single destination. With repair policy 0 the asker alone gets
  // the repair, unless repair suppression is on and at least one destination is multicast.
  return !topic.isMbu() || topic.given().mbu_repair_policy != 0 ||
         (topic.instance.settings.RepairSuppressionMicro > 0 && topic.destinations.multicastCount > 0);
}

bool repairMustWait(const vyrTxTopic& topic, const Askers& askers) {
  if (!topic.destinations.anyIsAwaited() || repairsGoToAll(topic)) return false;
  bool somebodyWaits = false;
  for (const DestinationPtr& destination : topic.destinations.list) {
    if (!destination->takesData() || !askers.has(destination->serial)) continue;
    // One asker that can take the repair now is enough to send it. If A and B asked and only A has
    // unsent bytes, it goes out; if both have, it waits. Askers in standby are passed over, so
    // they alone do not hold it back.
    if (!destination->hasUnsent) return false;
    somebodyWaits = true;
  }
  return somebodyWaits;
}

DestinationPtr hearDestination(vyrTxTopic& topic, const Feedback& feedback, std::int32_t protocol,
                               std::uint64_t now, DueEvents& events) {
  const std::lock_guard hold(topic.destinations.lock);
  for (const DestinationPtr& destination : topic.destinations.list) {
    if (!hasSent(topic, *destination, feedback, protocol)) continue;
    destination->lastHeard = now;
    revive(topic, *destination, events);
    // The returned pointer keeps the destination alive after the lock is released, even if it is
    // removed meanwhile.
    return destination;
  }
  return nullptr;
}

void probeDestinations(vyrTxTopic& topic, std::uint64_t now, SpmNeed& need, DueEvents& events) {
  const Heartbeat& heartbeat = topic.heartbeat;
  const std::lock_guard hold(topic.destinations.lock);
  for (const DestinationPtr& destination : topic.destinations.list) {
    if (destination->closed) continue;
    checkProbeTimeout(topic, *destination, now, events);
    // `|=` evaluates its right side even when need.now is already set. That matters because
    // probeIsDue also updates lastProbe and probing, which must happen for each open destination.
    need.now |= probeIsDue(heartbeat, *destination, now);
    // It gets no data, so it needs heartbeats while the others do not.
    if (const std::int32_t interval = heartbeat.interval; !destination->takesData() && interval > 0) {
      need.now |= hasPassed(heartbeat.lastSpm, interval, now);
      // Asks for another look after one interval, so that the next heartbeat for this destination
      // is not missed.
      need.lookAgainIn(interval);
    }
  }
}

}  // namespace kx::twb::tx
