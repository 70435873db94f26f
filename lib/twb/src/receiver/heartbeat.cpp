#include "lib/twb/src/receiver/heartbeat.h"

#include "lib/twb/src/receiver/delivery.h"
#include "lib/twb/src/receiver/delivery_pass.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/failover.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/streams.h"

namespace kx::twb::rx {
namespace {

// ---- Under the stream lock ----

bool isUnwanted(const vyrRxStream& stream) {
  return stream.killed || stream.topic->closing;
}

// When the stream will have been silent for too long.
std::uint64_t timeoutOf(const VyrRxInstance& instance, const vyrRxStream& stream) {
  const std::uint64_t allowed = allowedSilence(instance.advanced, stream);
  if (allowed == never) return never;
  const RxPort& port = *stream.route.port;
  return std::max(stream.lastActivity + allowed + 1,
                  port.socket.closing ? 0 : port.attendance.caughtUpAt(instance.clock));
}

// Nobody will fill the holes now, so what came behind them is delivered. True while something is left.
bool deliverTheRest(VyrRxInstance& instance, vyrRxStream& stream) {
  if (stream.hasData()) giveRepairsUp(stream);
  if (!hasMoreToDeliver(stream)) return false;
  schedule_stream_delivery(instance, stream);
  return true;
}

// True once nothing is left to be delivered.
bool finish(VyrRxInstance& instance, vyrRxStream& stream) {
  return isUnwanted(stream) || (hasTimedOut(instance, stream) && !deliverTheRest(instance, stream));
}

// ---- Removal ----

enum class Removal { later, timedOut, unwanted };

// All is looked at again: a packet may have come since, or the topic's close may have taken the stream.
Removal takeFromTable(VyrRxInstance& instance, vyrRxStream& stream) {
  const RwHold table(instance.streams.lock, RwHold::exclusive);
  const StreamHold hold(stream.lock);
  if (stream.removed || !finish(instance, stream) || !withdraw_stream_from_delivery_queue(instance, stream))
    return Removal::later;
  remove_stream_from_instance(instance, stream);
  if (!isUnwanted(stream)) return Removal::timedOut;
  // Still under the table's hold: a new topic's flush must not come before it. The stream of a topic that is
  // being closed is offered to the others, as when the close takes it.
  if (stream.killed) reject_stream(instance, stream.id);
  return Removal::unwanted;
}

void tellTimeout(VyrRxInstance& instance, const vyrRxStream& stream) {
  if (stream.finReceived)
    vyr_log(instance.logger, message::heartbeatTimeoutAfterClose, stream.idText);
  else
    vyr_log(instance.logger, message::heartbeatTimeout, instance.clock - stream.lastActivity,
            instance.advanced.HeartbeatTimeout.get(), stream.heartbeatTimeout, stream.idText);
  put_rx_stream_event(instance, stream, VYR_HEARTBEAT_TIMEOUT, {"HeartBeatTimeOut - Deleting Stream."});
}

// Gives the time at which the stream wants to be looked at again.
std::uint64_t check(VyrRxInstance& instance, vyrRxStream& stream, std::span<const StreamRef> streams) {
  const std::uint64_t soon = instance.clock + instance.advanced.NackGenerCycle;
  if (stream.topic->isFailover() &&
      (letsOthersGoFirst(instance, stream, streams) || awaitsOthers(instance, stream, streams)))
    return soon;
  StreamHold hold(stream.lock);
  if (stream.removed || !stream.isAnnounced) return never;
  if (!finish(instance, stream)) return hasTimedOut(instance, stream) ? soon : timeoutOf(instance, stream);
  hold.unlock();

  const Removal removal = takeFromTable(instance, stream);
  if (removal == Removal::later) return soon;
  free_stream(instance, stream);
  tellLosses(instance, stream);
  if (removal == Removal::timedOut) tellTimeout(instance, stream);
  return never;
}

// ---- Losses ----

void tellPacketLoss(VyrRxInstance& instance, const vyrRxStream& stream, LossCount& count, int eventType) {
  const std::uint64_t unlogged = count.unlogged.exchange(0), untold = count.untold.exchange(0);
  instance.counters.packetsLost.add(unlogged);
  if (stream.topic->isFailover()) return;
  if (unlogged > 0)
    vyr_log(instance.logger, message::packetsLost, unlogged, stream.idText, stream.trail.get(),
            stream.lead.get(), eventType == VYR_PACKET_LOSS ? 0 : 1);
  if (untold > 0)
    put_rx_stream_event(instance, stream, eventType, {"Unrecoverable packet loss.", eventCount(untold)});
}

void tellMessageLoss(VyrRxInstance& instance, const vyrRxStream& stream) {
  LossCount& count = stream.topic->messageLoss;
  if (const std::uint64_t unlogged = count.unlogged.exchange(0); unlogged > 0)
    vyr_log(instance.logger, message::messagesLost, unlogged, stream.topic->name);
  if (const std::uint64_t untold = count.untold.exchange(0); untold > 0)
    put_rx_stream_event(instance, stream, VYR_MESSAGE_LOSS,
                        {"Unrecoverable message loss.", eventCount(untold)});
}

}  // namespace

std::uint64_t checkHeartbeats(VyrRxInstance& instance, std::span<const StreamRef> streams) {
  // An SPM may shorten a time-out, or give one to a stream that had none.
  constexpr std::uint64_t longestInterval = 250;
  std::uint64_t next = instance.clock + longestInterval;
  for (const StreamRef& stream : streams) next = std::min(next, check(instance, *stream, streams));
  return next;
}

std::uint64_t allowedSilence(const RxAdvanced& settings, const vyrRxStream& stream) {
  if (stream.heartbeatTimeout < 1) return never;
  return static_cast<std::uint64_t>(std::max(stream.heartbeatTimeout, settings.HeartbeatTimeout.get()));
}

bool hasTimedOut(const VyrRxInstance& instance, const vyrRxStream& stream) {
  return instance.clock >= timeoutOf(instance, stream);
}

void tellLosses(VyrRxInstance& instance, vyrRxStream& stream) {
  const std::lock_guard hold(instance.lossReportLock);
  tellPacketLoss(instance, stream, stream.counters.unrecoverable, VYR_PACKET_LOSS);
  tellPacketLoss(instance, stream, stream.counters.expired, VYR_PACKET_LOSS_NACK_EXPIRE);
  tellMessageLoss(instance, stream);
}

}  // namespace kx::twb::rx
