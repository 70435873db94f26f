/*
 * Sums up a region of a submitted message and checks it against the leader's sum.
 * paxtTierCheckpointTest stores the result in the topic's local checkpoint; the leader then sends
 * it to the other members, and a follower compares it with the topic's ofLeader checkpoint. Each
 * step finds the tier anew and takes its section itself, so no step may be called with the section
 * held. The leader's send also carries a new checkpoint interval, which it sets on its own
 * transmitter.
 */
#include "lib/twb/src/cluster/tier/checkpoint.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "lib/twb/src/cluster/tier/handles.h"
#include "lib/twb/src/cluster/tier/member_messages.h"
#include "lib/twb/src/transmitter/instance.h"

namespace kx::twb::tier {
namespace {

// Sizes the send buffer together with the longest topic name, so a new fixed field in the message
// must be added here. Name length, message id, checksum and interval take 2 + 8 + 2 + 4 = 16 of
// these bytes.
constexpr std::size_t lengthWithoutName = 22;

// Null data or a negative length count as no data.
Bytes bytesOf(const void* data, std::int32_t length) {
  if (data == nullptr || length < 0) return {};
  return {static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(length)};
}

// A start beyond the end gives an empty span; subspan alone must not be called with such an
// offset.
Bytes behind(Bytes data, std::size_t start) {
  return data.subspan(std::min(start, data.size()));
}

// The message from `start` on, as much as the buffer holds.
Bytes gather(const vyrTxMessage& message, std::size_t start, CheckpointBuffer& buffer) {
  PacketWriter out(buffer);
  for (std::int32_t index = 0; index < message.fragment_count; ++index) {
    const Bytes fragment = bytesOf(message.fragments[index], message.fragment_lengths[index]);
    const Bytes wanted = behind(fragment, start);
    // Takes off what this fragment used up of the start. With start 5 and fragments of 3 and 4
    // bytes, the first gives nothing and leaves 2, the second gives its last 2 bytes and leaves 0,
    // and later fragments are taken whole.
    start -= fragment.size() - wanted.size();
    // Cut to the room left in the buffer, so a longer message is summed up only by its beginning.
    out.bytes(wanted.data(), std::min(wanted.size(), buffer.size() - out.position()));
  }
  return out.written();
}

// The buffer goes before the message, and the message may be null only when there is a buffer.
// Fragments are first copied together in the topic's checkpointBuffer, so the tier's section must
// be held.
std::uint16_t checksumOf(PaxtTransmitter& topic, const vyrTxMessage* message, const void* buffer,
                         std::int32_t length) {
  const std::size_t start = topic.regionStart;
  const Bytes fromStart = buffer != nullptr ? behind(bytesOf(buffer, length), start)
                          : message->fragment_count > 0
                              ? gather(*message, start, *topic.checkpointBuffer)
                              : behind(bytesOf(message->data, message->data_length), start);
  // A region length of 0 means up to the size of the checkpoint buffer. With start 10, length 16
  // and 30 bytes of data, bytes 10 to 25 are summed.
  const std::size_t most = topic.regionLength != 0 ? topic.regionLength : checkpointBufferSize;
  // A message that ends before the region has the checksum 0, which members with the same data
  // still agree on.
  return fromStart.empty() ? 0 : inet_checksum(fromStart.data(), std::min(fromStart.size(), most));
}

// 0, or the code for the log.
int send(PaxtTier& tier, TierHold& hold, Bytes message) {
  if (!tier.control.fastChannel) return sendCheckpointToAll(tier, hold, message);
  int error = 0;
  return sendOnFastChannel(tier, hold, message, /*mayBlock=*/true, &error) == VYR_SUCCESS ? 0 : error;
}

// Takes copies of the checkpoints, because the section is no longer held and the topic's own may
// change meanwhile.
void raiseFailure(PaxtTier& tier, const PaxtTransmitter& topic, Checkpoint local, Checkpoint ofLeader) {
  char text[eventTextSize];
  std::snprintf(text, sizeof text,
                "The synchronization checkpoint test for tier topic transmitter (%s) failed",
                topic.name.c_str());
  const std::uint32_t ownChecksum = local.checksum, leadersChecksum = ofLeader.checksum;
  announce_event(tier.announcer, tierEvent(VYR_TIER_CHECKPOINT_FAILED, topic.name),
                 {text, local.messageId, ownChecksum, leadersChecksum}, topic.onEvent);
}

}  // namespace

int paxtTierCheckpointTest(PaxtTransmitter* topic, const vyrTxMessage* message, const void* buffer,
                           std::int32_t length, std::uint64_t messageId) {
  if (topic == nullptr || (message == nullptr && buffer == nullptr)) return VYR_FAILURE;
  PaxtTier* tier = paxt_check_instance(topic->tierIndex, WhenStopping::accept, nullptr);
  if (tier == nullptr) return VYR_FAILURE;

  TierHold hold(tier->section);
  // The ids may repeat but not go back. A topic without a checkpoint buffer takes no part in the
  // test.
  if (messageId < topic->local.messageId || !topic->checkpointBuffer) return VYR_FAILURE;
  topic->local = {messageId, checksumOf(*topic, message, buffer, length)};
  ++topic->checkpoints;
  // Read while the section is held. It must be unlocked before either call below, since both lock
  // the same mutex, which is not recursive.
  const bool leads = tier->isToLeader();
  hold.unlock();

  if (leads)
    paxt_send_cp_topic_t_msg(tier->index, *topic);
  else
    paxt_compare_cp_topic_t(tier->index, *topic);
  return VYR_SUCCESS;
}

void paxt_send_cp_topic_t_msg(std::uint32_t tierIndex, const PaxtTransmitter& topic) {
  PaxtTier* tier = paxt_check_instance(tierIndex, WhenStopping::accept, nullptr);
  if (tier == nullptr) return;
  TierHold hold(tier->section);
  // One copy serves both the message and the log, so they agree.
  const Checkpoint local = topic.local;
  const std::uint32_t interval =
      checkpointIntervalInMessages(tier->messageRate, tier->settings.PAXTCheckpointIntervalMilli);

  std::array<std::uint8_t, lengthWithoutName + longestTopicName> buffer;
  PacketWriter out = beginMessage(buffer, TIER_MSG_CP_TOPIC_T);
  // The length includes the terminating zero: the name AB is sent as 3 and three bytes.
  out.u16(static_cast<std::uint16_t>(topic.name.size() + 1));
  out.bytes(topic.name.c_str(), topic.name.size() + 1);
  out.u64(local.messageId);
  out.u16(local.checksum);
  out.u32(interval);
  if (const int code = send(*tier, hold, finishMessage(out)))
    vyr_log(tier->logger, says::checkpointNotSent, topic.name, local.messageId, local.checksum, interval,
            tier->control.fastChannel.has_value(), code);
  else
    logStep(*tier, says::checkpointSent, topic.name, local.messageId, local.checksum, interval);

  // Runs after a failed send too. The transmitter's period is touched only when the interval
  // differs from the last one.
  if (std::exchange(tier->checkpointInterval, interval) == interval) return;
  if (const auto transmitter = tx::findInstance(tier->transmitterInstance))
    transmitter->messageCountPeriod = interval;
}

void paxt_compare_cp_topic_t(std::uint32_t tierIndex, PaxtTransmitter& topic) {
  PaxtTier* tier = paxt_check_instance(tierIndex, WhenStopping::accept, nullptr);
  if (tier == nullptr) return;
  TierHold hold(tier->section);
  const Checkpoint local = topic.local, ofLeader = topic.ofLeader;
  if (local.messageId != ofLeader.messageId) return;
  if (local.checksum == ofLeader.checksum) {
    ++topic.passed;
    return logStep(*tier, says::checkpointPassed, topic.name, local.messageId, local.checksum,
                   ofLeader.checksum, topic.passed, topic.failed);
  }
  vyr_log(tier->logger, says::checkpointFailed, topic.name, local.messageId, local.checksum,
          ofLeader.checksum, tier->sync_leader);
  // Counted before the unlock, as the topic's counters belong to the section.
  ++topic.failed;
  hold.unlock();  // a full event queue runs the callback on this thread
  raiseFailure(*tier, topic, local, ofLeader);
}

// Converts a time into messages at the current rate and rounds to the nearest step, so small
// changes of the rate mostly leave the interval alone. At 1000 messages a second, 333 ms give 333,
// step 50 and (333 + 25) / 50 * 50 = 350.
std::uint32_t checkpointIntervalInMessages(double messagesPerSecond, std::int32_t intervalMilli) {
  constexpr double least = 100, most = 4e9;  // which still fits when it is rounded up
  const double exact = intervalMilli * messagesPerSecond / 1000;
  // The comparison also sends a negative or NaN value to the minimum, before the cast to an
  // unsigned number, which could not take it.
  const auto messages = static_cast<std::uint32_t>(exact >= least ? std::min(exact, most) : least);
  const std::uint32_t step = messages < 500      ? 50
                             : messages < 5000   ? 100
                             : messages < 50000  ? 1000
                             : messages < 500000 ? 10000
                                                 : 100000;
  return (messages + step / 2) / step * step;
}

}  // namespace kx::twb::tier
