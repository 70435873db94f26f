#include "lib/twb/src/transmitter/spm_thread.h"

#include <algorithm>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/handshake.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

constexpr const char* spmThreadName = "SpmThread";
constexpr std::int64_t shortestSleep = 5;
constexpr std::int64_t longestSleep = 5000;
constexpr std::int64_t probabilityNewsInterval = 250;

// Gives the longest time that may pass until the next look.
std::int64_t lookAtTopics(VyrTxInstance& instance) {
  std::int64_t sleep = std::min<std::int64_t>(instance.settings.InterHeartbeatMinMilli, longestSleep);
  forEachTopic(instance, [&](vyrTxTopic& topic) {
    if (!topic.isServed()) return;
    DueEvents events;
    const SpmNeed need = spmStep(topic, vyr_tx_clock_ms(instance), events);
    sleep = std::min(sleep, need.lookAgainWithin);
    raiseEvents(topic, events);  // ahead of those that the answers to the SPM raise
    if (need.now) topic.heartbeat.spmDue = true;
    if (topic.heartbeat.spmDue) schedule_tx_topic_fireout(topic);
  });
  return sleep;
}

}  // namespace

SpmNeed spmStep(vyrTxTopic& topic, std::uint64_t now, DueEvents& events) {
  Heartbeat& heartbeat = topic.heartbeat;
  SpmNeed need;
  if (topic.isMbu()) probeDestinations(topic, now, need, events);
  checkHandshakeTimeout(topic, now, events);
  if (topic.instance.onRawIp())
    ambientStep(heartbeat, topic.instance.settings.InterHeartbeatAmbientMilli, now, need);

  HeartbeatSituation situation{.backup = topic.isBackup(), .tcpBlocked = topic.destinations.blockedCount > 0};
  if (topic.acknowledged()) {
    checkAckAlert(topic, now, events);
    need.now |= decideAckRequest(topic, now);
    need.now |= topic.acks.probabilityChanged && hasPassed(heartbeat.lastSpm, probabilityNewsInterval, now);
    if (topic.given().ack_timeout_milli > 0) need.lookAgainIn(topic.given().ack_timeout_milli);
    situation.unacknowledgedData = topic.acks.next.load().atOrBefore(topic.history.lead);
  }
  heartbeatStep(heartbeat, situation, now, need);
  return need;
}

void runSpmThread(VyrTxInstance& instance) {
  const Logger logger = instance.logger();
  vyr_log(logger, says::threadRunning, spmThreadName, currentThreadId(), currentSystemThreadId());
  vyr_log(logger, says::spmParameters, instance.settings.InterHeartbeatMinMilli.load(),
          instance.settings.InterHeartbeatAmbientMilli.load());
  while (!instance.stop.requested()) {
    ++instance.spmLoops;
    std::int64_t sleep = shortestSleep;
    runPass(spmThreadName, [&] { sleep = std::max(lookAtTopics(instance), shortestSleep); });
    poll_wait(instance.spmWait, 1, std::chrono::milliseconds(sleep));
  }
  vyr_log(logger, says::threadStopped, spmThreadName, currentThreadId());
}

}  // namespace kx::twb::tx
