/*
 * Decides what a topic sends and in which order, with the send lock held. A FireOut pass handles
 * changes of reliability and destinations, then sends confirmations, a rebuilt SPM, repairs and
 * new data, trims the history, sends an SPM if one is due, and tells when it wants to run again. A
 * direct submit takes a short way through the same helpers for one packet, and declines when
 * queued data or a destination change has to go first. A Pass carries the sockets, events and
 * outcome flags from step to step.
 */
#include "lib/twb/src/transmitter/send_pass.h"

#include <algorithm>
#include <thread>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/packet_building.h"
#include "lib/twb/src/transmitter/send_packet.h"
#include "lib/twb/src/transmitter/tcp_destinations.h"
#include "lib/twb/src/transmitter/topic.h"
#include "lib/twb/src/transmitter/trimming.h"

namespace kx::twb::tx {
namespace {

constexpr int traceFireoutSendPackets = 523;
constexpr std::int64_t mostNcfsInPass = 50;
constexpr std::uint32_t packetsBetweenCheckpoints = 50;

// Lives for one call under the send lock. Only data and repair packets set failed; a confirmation
// or SPM that could not be sent leaves just its events.
struct Pass {
  vyrTxTopic& topic;
  SocketSet& dataSockets;
  SocketSet& repairSockets;
  DueEvents& events;
  bool failed = false;
  bool batchWaits = false;
  bool repairsWait = false;  // for somebody who reads slowly

  // Nothing at all can leave.
  bool stuck() const { return failed || topic.closed || topic.destinations.congested(); }
};

// For new data only. Repairs go by Pass::stuck, so a suspended topic still answers those who lack
// something.
bool dataMayLeave(const vyrTxTopic& topic) {
  return !topic.closed && !topic.suspended() && !topic.destinations.anyIsAwaited();
}

bool batchWantsClosing(const vyrTxTopic& topic) {
  return topic.packer.openMessages > 0 && !topic.holdsBatches();
}

// Both flags are cleared before building, so a request raised from here on leads to another SPM
// instead of being lost.
void sendSpm(Pass& pass) {
  vyrTxTopic& topic = pass.topic;
  topic.heartbeat.spmRebuild = false;
  topic.heartbeat.spmDue = false;
  ++topic.sender.spmSequence;
  const PacketLayout layout = BuildSpmPacket(topic, takeFin(topic));
  send_single_packet(topic, topic.instance.onRawIp() ? pass.repairSockets : pass.dataSockets,
                     {PacketType::spm, topic.sender.spm, layout}, pass.events);
}

// True when the next SPM has no room for more.
bool set_topic_option(vyrTxTopic& topic) {
  // Notes the history's lead together with the next message number. A full list takes no further
  // entry, and the answer stays true for as long as it is full.
  Sender& sender = topic.sender;
  if (sender.checkpoints.size() < mostCheckpoints)
    sender.checkpoints.push_back({topic.history.lead, sender.nextMessage});
  return sender.checkpoints.size() == mostCheckpoints;
}

void switchReliability(vyrTxTopic& topic) {
  const std::int32_t requested = topic.requestedReliability;
  if (requested == topic.reliability) return;
  // The checkpoint is taken while the old mode still holds, and the SPM flag set below makes the
  // change known.
  if (topic.reliability == VYR_RELIABLE_FAILOVER_BU_RPLY) set_topic_option(topic);
  topic.reliability = requested;
  topic.heartbeat.spmRebuild = true;
}

// Under a rate limit a round of all topics takes about a second, so that none is silent for as long as a
// time-out. With one packet a turn, repairs would shut out new data.
std::int64_t packetsInTurn(const VyrTxInstance& instance) {
  const std::int64_t most = instance.settings.PacketsPerRound;
  if (instance.bucket == nullptr) return most;
  // The rate is in bytes per millisecond. With 1000, packets of 1000 bytes and 100 topics, 1000
  // packets a second give each topic 10; with 600 topics the quotient 1 is raised to 2.
  // PacketsPerRound caps both, and the inner max avoids a division by zero without topics.
  const std::int64_t inSecond = token_bucket_rate(*instance.bucket) * 1000 / instance.config.PacketSizeBytes;
  return std::min(std::max<std::int64_t>(inSecond / std::max(instance.topics.count.load(), 1), 2), most);
}

void sendConfirmations(Pass& pass, std::int64_t most) {
  History& history = pass.topic.history;
  for (; most > 0 && history.confirmationsQueued > 0 && !pass.stuck(); --most) {
    // Held in a local until the call returns, because the Outgoing only points at its bytes and
    // askers. An NCF that fails is not queued again.
    const PacketPtr ncf = takeConfirmation(history);
    send_single_packet(pass.topic, pass.repairSockets,
                       {PacketType::ncf, ncf->bytes(), ncf->layout, nullptr, &ncf->askers}, pass.events);
  }
}

// With 90 percent, a budget of 20 gives 18, and a budget of 1 gives 0 by division but is raised to
// 1. Zero percent really means none; then repairs leave only ahead of a trim.
std::int64_t repairShare(const AdvancedSettings& settings, std::int64_t budget) {
  const std::int64_t percent = settings.RdataSendPercent;
  return percent == 0 ? 0 : std::max<std::int64_t>(percent * budget / 100, 1);
}

// Gives how many were sent.
std::int64_t sendRepairs(Pass& pass, std::int64_t most) {
  vyrTxTopic& topic = pass.topic;
  std::int64_t sent = 0;
  for (; most > 0 && topic.history.repairsQueued > 0 && !pass.stuck(); --most) {
    Askers askers;
    Packet& packet = *takeRepair(topic.history, askers);
    // A repair put back still uses up one of the tries, so the loop ends even if all of the queue
    // has to wait.
    if (repairMustWait(topic, askers)) {
      putRepairBack(topic.history, packet, askers);
      // Stays true only when nothing at all was sent. nextPass then does not ask for an immediate
      // pass, which would spin on the same slow readers.
      pass.repairsWait = sent == 0;
      continue;
    }
    // Counted before the outcome is known, so a failed repair uses budget too. It is not put back
    // either.
    ++sent;
    pass.repairsWait = false;
    pass.failed = !send_single_packet(topic, pass.repairSockets,
                                      {PacketType::rdata, packet.bytes(), packet.layout, &packet, &askers},
                                      pass.events);
    if (pass.failed) {
      vyr_log(topic.logger(), says::rdataNotSent);
    } else {
      ++topic.counters.repairPackets;
      topic.counters.repairBytes += packet.length;
    }
  }
  return sent;
}

// The history has room for it.
void sendNewPacket(Pass& pass, PacketPtr owned) {
  vyrTxTopic& topic = pass.topic;
  Packet& packet = *owned;
  // The packet enters the window before it is sent, and a failed sending does not take it out
  // again.
  enterWindow(topic, owned, vyr_tx_clock_ms(topic.instance));
  // Behind a piece this is the message after it: else receivers would acknowledge a message that they lack.
  topic.sender.nextMessage = std::max(packet.nextMessage, packet.firstMessage + 1);
  pass.failed = !send_single_packet(topic, pass.dataSockets,
                                    {PacketType::odata, packet.bytes(), packet.layout, &packet}, pass.events);
  if (!pass.failed) {
    ++topic.counters.packets;
    topic.counters.bytes += packet.length;
  }
  // Moves on after a failure as well, since the packet is not sent a second time as new data.
  topic.sender.firstUnsentMessage.store(packet.nextMessage, std::memory_order_release);
  if (pass.failed) return vyr_log(topic.logger(), says::odataNotSent, packet.sequence, topic.name);

  // Sequence numbers 50, 100, 150 and so on get a checkpoint. An SPM goes out for it at once only
  // when the list is full; otherwise the checkpoint waits for the next SPM.
  const bool checkpointDue = topic.reliability == VYR_RELIABLE_FAILOVER_BU_RPLY &&
                             packet.sequence.value % packetsBetweenCheckpoints == 0;
  if (checkpointDue && set_topic_option(topic)) sendSpm(pass);
}

void sendPending(Pass& pass, std::int64_t most) {
  vyrTxTopic& topic = pass.topic;
  // The budget can be negative here: ahead of a trim all queued repairs may go, so 35 repairs
  // against a budget of 20 leave -15.
  if (most <= 0 || pass.failed || !dataMayLeave(topic)) return;
  // An open batch is looked at only once the queue is empty, as older packets go first. batchWaits
  // records that its time has not come.
  if (topic.pending.size == 0 && batchWantsClosing(topic))
    pass.batchWaits = !close_batch_if_due(topic, vyr_time_now());

  // What was submitted after a destination was added must reach it.
  for (; most > 0 && topic.pending.size > 0 && !topic.destinations.changesWaiting; --most) {
    if (pass.failed || !dataMayLeave(topic)) return;
    // Room is made before the packet is taken, so on suspension it is still at the head of the
    // queue.
    if (!makeHistoryRoom(topic)) return suspendSending(topic, pass.events);
    if (PacketPtr packet = takePending(topic.pending, topic.instance.memory.MaxPendingStreamPackets))
      sendNewPacket(pass, std::move(packet));
  }
}

void trim(Pass& pass, bool due) {
  vyrTxTopic& topic = pass.topic;
  VyrTxInstance& instance = topic.instance;
  if (due) adapt_history_size(instance);
  if (!isBehindTrimGeneration(topic)) return;
  // Set before trimming, so that a generation begun meanwhile finds this topic behind again.
  topic.history.trimGeneration = instance.memory.trimGeneration.load();
  trim_history_for_topic(topic, instance.memory.trimCount, vyr_tx_clock_ms(instance), pass.events);
}

// The order of the tests is the rule. A failure comes before any queue, or a broken socket would
// be tried again without pause. mayRepair is false at zero percent, where queued repairs would
// otherwise ask for one empty pass after another.
NextPass nextPass(const Pass& pass, bool mayRepair) {
  const vyrTxTopic& topic = pass.topic;
  if (topic.closed) return NextPass::whenScheduled;
  if (pass.failed) return NextPass::afterFailure;
  const bool repairsLeft = topic.history.confirmationsQueued > 0 ||
                           (mayRepair && topic.history.repairsQueued > 0 && !pass.repairsWait);
  if (repairsLeft && !pass.stuck()) return NextPass::atOnce;
  if (topic.pending.size > 0 && dataMayLeave(topic)) return NextPass::atOnce;
  if (topic.destinations.blockedCount > 0) return NextPass::afterTcpRetry;
  if (topic.suspended()) return NextPass::whenScheduled;
  if (awaitsSubmitters(topic)) return NextPass::afterSubmitters;
  if (!batchWantsClosing(topic)) return NextPass::whenScheduled;
  return pass.batchWaits ? NextPass::afterBatchTime : NextPass::atOnce;
}

// A mutex does not promise turns, so a busy submitter could take it again and again. The flag
// makes place_in_history yield before it locks, and is lowered once the lock is held.
std::unique_lock<std::mutex> lockAheadOfSubmitters(Sender& sender) {
  sender.fireOutWaits = true;
  std::unique_lock hold(sender.lock);
  sender.fireOutWaits = false;
  return hold;
}

}  // namespace

NextPass fireout_send_packets(vyrTxTopic& topic, FireOutThread& thread, DueEvents& events) {
  const OperationTrace trace(traceFireoutSendPackets);
  const AdvancedSettings& settings = topic.instance.settings;
  const auto hold = lockAheadOfSubmitters(topic.sender);
  Pass pass{topic, thread.dataSockets, thread.repairSockets, events};
  const std::uint64_t now = vyr_tx_clock_ms(topic.instance);

  lookForSubmitters(topic);
  switchReliability(topic);
  if (topic.destinations.changesWaiting) {
    update_dest_list(topic, now, events);
    topic.heartbeat.spmDue = true;
    // The application hears of a new destination before that can answer, and so raise an event of its own.
    if (!events.empty()) return NextPass::atOnce;
  }
  // Tried before anything new is sent, because each later step asks whether the destinations are
  // congested.
  if (topic.destinations.tcpCount > 0) cip_send_pending(topic);

  const std::int64_t budget = packetsInTurn(topic.instance), share = repairShare(settings, budget);
  // A budget of 200 allows 50 confirmations, a budget of 20 allows 20. They are not taken off the
  // budget for repairs and data.
  sendConfirmations(pass, std::min(budget, mostNcfsInPass));
  if (topic.heartbeat.spmRebuild && !pass.stuck()) sendSpm(pass);
  // What was asked for leaves before a trim can take it.
  const bool trimDue = trimIsDue(topic, now);
  // When a trim is coming, the share gives way to the whole repair queue. A topic behind the
  // generation counts only if trimCount is not negative.
  const bool trims = trimDue || (isBehindTrimGeneration(topic) && topic.instance.memory.trimCount >= 0);
  const std::int64_t repaired = sendRepairs(pass, trims ? topic.history.repairsQueued.load() : share);
  sendPending(pass, budget - repaired);
  trim(pass, trimDue);
  if (owesItsEnd(topic)) topic.heartbeat.spmDue = true;
  // Unlike stuck(), this does not ask for pass.failed: the SPM is still tried after a data packet
  // could not be sent.
  if ((topic.heartbeat.spmDue || topic.heartbeat.spmRebuild) && !topic.closed &&
      !topic.destinations.congested())
    sendSpm(pass);
  return nextPass(pass, share > 0);
}

DirectSend place_in_history(vyrTxTopic& topic, PacketPtr& packet, DueEvents& events) {
  VyrTxInstance& instance = topic.instance;
  while (topic.sender.fireOutWaits) std::this_thread::yield();
  const std::lock_guard hold(topic.sender.lock);
  Pass pass{topic, instance.directSockets, instance.directSockets, events};
  // Sending now would overtake packets already queued, or miss a destination that was just added.
  if (topic.pending.size > 0 || topic.destinations.changesWaiting) return DirectSend::notNow;
  if (topic.heartbeat.spmRebuild && !pass.stuck()) sendSpm(pass);
  // The last point at which the packet can be handed back. Beyond it the packet is moved away, and
  // even DirectSend::failed leaves the caller nothing to queue.
  if (!dataMayLeave(topic) || !makeHistoryRoom(topic)) return DirectSend::notNow;

  sendNewPacket(pass, std::move(packet));
  // Due SPMs, blocked TCP connections and trimming are not dealt with here, so a FireOut pass is
  // scheduled for them.
  if (topic.heartbeat.spmDue || topic.destinations.blockedCount > 0 ||
      trimIsDue(topic, vyr_tx_clock_ms(instance)))
    schedule_tx_topic_fireout(topic);
  return pass.failed ? DirectSend::failed : DirectSend::sent;
}

}  // namespace kx::twb::tx
