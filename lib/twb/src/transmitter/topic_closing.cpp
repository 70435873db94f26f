/*
 * Takes a topic out of service in stages, so that accepted data and repairs can still go out.
 * close_tx_topic ends the intake, sets closeDeadline and tells the coordination client.
 * remove_closed_topics, run again and again, compares that deadline with the clock: once it is
 * reached markClosed ends the sending, and about half a second later tryToRemove takes the topic
 * out of the table. A lock that is busy then only puts the removal off until a later run.
 */
#include "lib/twb/src/transmitter/topic_closing.h"

#include <algorithm>

#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/tcp_destinations.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

// Milliseconds. A caller that asks for 0 still gets a linger of 250, while 1000 stays 1000.
constexpr std::int32_t shortestLinger = 250;
constexpr std::int64_t closedTopicKeepsSlot = 500;

void tellOfClosing(twbCMClient& client, vyrTxTopic& topic) {
  topic.destinations.managerKnowsTopic = false;
  // The client is called without the lock, on a copy of the list whose pointers keep the
  // destinations alive.
  std::unique_lock hold(topic.destinations.lock);
  const std::vector<DestinationPtr> destinations = topic.destinations.list;
  hold.unlock();
  for (const DestinationPtr& destination : destinations)
    twbCMNotifyTxDestRemoved(client, topic, *destination);
  twbCMNotifyCloseVyrTxTopic(client, topic);
}

// The record, with its packets and destinations, goes with its last holder.
void free_tx_topic(vyrTxTopic& topic) {
  VyrTxInstance& instance = topic.instance;
  TopicTable& table = instance.topics;
  if (topic.balanced != nullptr) vyrLBCloseTopic(*topic.balanced);
  if (topic.historyLimitsAreLowerBounds) instance.memory.reservedHistory -= topic.limits.historySize;
  {
    // Port and slot go under one lock, so that a lookup that holds it never finds one without the
    // other. The log line below still reads the topic, so the caller must hold a reference to it.
    const std::lock_guard hold(table.lock);
    table.slotOfPort.erase(topic.sourcePort);
    table.slots[static_cast<std::size_t>(topic.slot)] = nullptr;
  }
  --table.count;
  sharePendingQueue(instance);
  vyr_log(instance.logger(), says::topicReleased, topic.name, topic.streamIdText, instance.number);
}

// What cannot be done now is tried at the next run.
void tryToRemove(vyrTxTopic& topic) {
  const ApiHold api = vyr_tx_api_lock_timed(0);
  if (!api || !topic.instance.running()) return;
  if (topic.balanced != nullptr) vyrLBOnTopicRemoved(*topic.balanced);
  const std::unique_lock hold(topic.packer.lock, std::try_to_lock);
  if (!hold) return vyr_log(topic.logger(), says::topicLockBusy, topic.slot, topic.instance.number);
  dropPending(topic.pending);
  vyr_log(topic.logger(), says::topicRemoved, topic.name, topic.streamIdText, topic.instance.number);
  free_tx_topic(topic);
}

}  // namespace

void close_tx_topic(vyrTxTopic& topic, std::int32_t lingerMilli) {
  VyrTxInstance& instance = topic.instance;
  stopAccepting(topic);
  topic.closeDeadline =
      calibratedMilliseconds() + static_cast<std::uint64_t>(std::max(lingerMilli, shortestLinger));
  // The stream id gets the caller's linger without the 250 ms minimum; a negative one counts as 0.
  if (VyrUidTable* table = instance.topics.streamIds.get())
    vyr_uid_free(*table, topic.sourcePort, std::max(lingerMilli, 0), true, vyr_wallclock());
  if (twbCMClient* client = instance.coordination) tellOfClosing(*client, topic);
  if (int error = 0; topic.map != nullptr && withdrawTopicMap(*topic.map, &error) != VYR_SUCCESS)
    vyr_log(topic.logger(), says::mapNotRemoved, topic.name, topic.streamIdText, error);
}

void stopAccepting(vyrTxTopic& topic) {
  // This also ends the topic's events, as put_tx_stream_event raises none for a topic that is not
  // accepting.
  topic.accepting = false;
  topic.heartbeat.spmRebuild = true;
  if (topic.isServed()) schedule_tx_topic_fireout(topic);
}

void markClosed(vyrTxTopic& topic) {
  {
    InstanceCounters& counters = topic.instance.counters;
    const std::lock_guard hold(counters.lock);
    // remove_closed_topics calls this at each run, so the exchange makes sure that the totals are
    // added once.
    if (topic.closed.exchange(true)) return;
    counters.ofClosedTopics = counters.ofClosedTopics + topic.counters.totals();
  }
  notifySubmitter(topic.pending);
  if (topic.balanced != nullptr) vyrlb_topic_wakeup(*topic.balanced);
  const std::lock_guard hold(topic.destinations.lock);
  for (const DestinationPtr& destination : topic.destinations.list) closeDestination(*destination);
}

void remove_closed_topics(VyrTxInstance& instance, std::uint64_t now) {
  forEachTopic(instance, [now](vyrTxTopic& topic) {
    const std::uint64_t deadline = topic.closeDeadline;
    if (deadline > now) return;
    // Asked before markClosed sets the flag, so that later runs do not tell the balancer again.
    if (!topic.closed && topic.balancedDestination != nullptr)
      vyrLBOnDestinationClosed(*topic.balancedDestination);
    markClosed(topic);
    if (hasPassed(deadline, closedTopicKeepsSlot, now)) tryToRemove(topic);
  });
}

void sharePendingQueue(VyrTxInstance& instance) {
  PacketMemory& memory = instance.memory;
  // 1000 packets and 3 topics give 333 each. An empty table counts as one topic, and the share
  // never falls below 1.
  memory.MaxPendingStreamPackets =
      std::max(memory.MaxPendingPackets / std::max(instance.topics.count.load(), 1), 1);
}

}  // namespace kx::twb::tx
