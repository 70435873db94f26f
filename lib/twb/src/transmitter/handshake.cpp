/*
 * Moves a unicast topic's handshake along when its receiver answers, and notices when the answer
 * takes too long. Both functions change the topic themselves but only add events to the caller's
 * list, so raising them is left to the caller.
 */
#include "lib/twb/src/transmitter/handshake.h"

#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {

void process_unicast_info(vyrTxTopic& topic, std::int32_t status, DueEvents& events) {
  if (status != handshakeAccepted && status != handshakeRejected)
    return vyr_log(topic.logger(), says::handshakeStatusNotValid, status, topic.streamIdText);

  // Two changes are possible: from in progress to established, and from established to rejected. A
  // repeated acceptance, or an answer after the rejection took effect, changes no state and adds
  // no event.
  const Handshake before = topic.handshake;
  int event = 0;
  if (before == Handshake::inProgress && status == handshakeAccepted) {
    topic.handshake = Handshake::established;
    topic.packer.rebuildHead = true;
    event = VYR_HANDSHAKE_ESTABLISH_SUCCESS;
  } else if (before == Handshake::inProgress) {
    vyr_log(topic.logger(), says::rejectionIgnored, topic.streamIdText);
  } else if (before == Handshake::established && status == handshakeRejected) {
    topic.handshake = Handshake::rejected;
    event = VYR_STREAM_REJECTED_AT_DESTINATION;
  }
  // It leaves with the next pass. To send it at once would answer every rejection with a packet to reject.
  topic.heartbeat.spmRebuild = true;
  if (event == 0) return;
  vyr_log(topic.logger(), says::handshakeAnswered, status, topic.streamIdText, before);
  events.push_back({event, "Received UNICAST CONTROL OPTION", {status, static_cast<std::int32_t>(before)}});
}

void checkHandshakeTimeout(vyrTxTopic& topic, std::uint64_t now, DueEvents& events) {
  const std::int32_t timeout = topic.given().handshake_timeout_milli;
  // The comparison is strict: for a topic created at 1000 with a time-out of 500, the event comes
  // at 1501 at the earliest. Zero or less turns the time-out off.
  if (!topic.inHandshake() || topic.handshakeTimedOut || timeout <= 0 ||
      !hasPassed(topic.createdAt, timeout, now))
    return;
  topic.handshakeTimedOut = true;
  vyr_log(topic.logger(), says::handshakeTimeout, topic.streamIdText, topic.name, topic.createdAt, timeout,
          now);
  events.push_back({VYR_HANDSHAKE_TIMEOUT, "Handshake Timeout."});
}

}  // namespace kx::twb::tx
