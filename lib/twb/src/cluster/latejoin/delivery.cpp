#include "lib/twb/src/cluster/latejoin/delivery.h"

#include "lib/twb/src/cluster/latejoin/durable_subscription.h"
#include "lib/twb/src/cluster/latejoin/messages.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/message_filter.h"

namespace kx::twb::rx {
namespace {

using namespace late_join_messages;

// ---- Packets ----

// Gives the number of messages that the topic wants.
std::int32_t stream_refilter(twbLateJoin& context, vyrPacket& stored, bool compact) {
  const std::int32_t selected = markWantedMessages(context.instance, context.topic, stored);
  if (compact) removeMessages(stored, [](const vyrMessage& message) { return message.selected == 0; });
  return selected;
}

void logDelivery(const twbLateJoin& context, const twbMsljStream& stream, const vyrPacket& packet) {
  vyr_log(context.logger, packetDelivered, stream.topicName, stream.idText, packet.first_sqn,
          packet.msg_count, firstMessageOf(packet), lastMessageOf(packet));
}

// ---- Events ----

vyrEvent eventOf(const twbMsljStream& stream) {
  return eventAbout(stream.id, stream.info.port, stream.sourceAddress, stream.topicName);
}

vyrEvent eventOfTopic(const twbLateJoin& context) {
  return eventAbout(0, 0, "", context.topicName);
}

// Nothing is missing before a packet that is the next, whatever became of the retrieval. It may be before
// another of a stream that comes back, or for which the retrieval did not wait.
std::int32_t resultFor(const twbLateJoin& context, const Progress& progress, const vyrPacket* firstLive) {
  if (firstLive != nullptr && isNext(context, progress, *firstLive)) return VYR_SUCCESS;
  if (progress.comesBack) return VYR_ERR_MESSAGE_STORE;
  const bool wasGivenUp = firstLive != nullptr && context.retrievalDone && progress.hasBeginning();
  return wasGivenUp && context.result == 0 ? VYR_ERR_MESSAGE_STORE : context.result;
}

// An unordered topic holds packets in any order.
std::uint64_t lowestMessage(const vyrPacket& firstLive, const HeldQueue& held) {
  std::uint64_t lowest = firstMessageOf(firstLive);
  for (const twbMsljEntry& entry : held)
    if (!entry.event) lowest = std::min(lowest, firstMessageOf(*entry.packet()));
  return lowest;
}

// What neither the store nor live reception has. A store that has failed may still have what is missing
// before the first live message: then the result tells.
void tellWhatIsMissing(twbLateJoin& context, const vyrEvent& about, Progress& progress,
                       std::uint64_t firstLive, std::int32_t result) {
  const std::uint64_t beforeLive = result == VYR_SUCCESS ? progress.missingBefore(firstLive) : 0;
  if (const std::uint64_t messages = std::exchange(progress.missing, 0) + beforeLive; messages > 0)
    raiseEvent(context, about, VYR_MESSAGE_LOSS, {"Unrecoverable message loss.", eventCount(messages)});
}

// Before the packet behind the hole: a durable subscription's position moves past it, and then nobody could
// tell. The store does not say who has numbered the messages, but such a subscription needs the transmitter's
// own numbers.
void tellHoleInStore(twbLateJoin& context, twbMsljStream& stream) {
  if (context.durable == nullptr || !(context.failover || context.topic.numbersByStream())) return;
  const vyrEvent about = context.failover ? eventOfTopic(context) : eventOf(stream);
  tellWhatIsMissing(context, about, context.progressOf(stream), 0, VYR_SUCCESS);
}

void logEvent(const twbLateJoin& context, const vyrEvent& event, const void* description) {
  vyr_log(context.logger, eventDelivered, event.topic_name, Hex(event.stream_id), event.type,
          static_cast<const char*>(description));
}

}  // namespace

// ---- Packets ----

// A stop that comes during the delivery must not keep its position back, or the packet would come again.
void deliverLiveData(twbLateJoin& context, twbMsljStream& stream, vyrPacket& live, TakenPacket taken) {
  announce_stream(context, stream, firstMessageOf(live));
  if (context.isStopped()) {
    live.flags |= VYR_PACKET_NO_ACK;  // the application has not seen it
    return;
  }
  logDelivery(context, stream, live);
  Progress& progress = context.progressOf(stream);
  progress.lastMessage = lastMessageOf(live);
  progress.hasDelivered = true;
  context.application.handOver(taken ? *taken.release() : live);
  recordPosition(context, stream.id, progress.lastMessage);
}

void deliver_stored_packet(twbLateJoin& context) {
  twbMsljStream& stream = *context.assembly.stream;
  vyrPacket& stored = context.assembly.copy.packet;
  if (context.isStopped() || stored.msg_count == 0) return;
  noteStored(context, stream, stored);
  tellHoleInStore(context, stream);
  if (context.isStopped()) return;
  Progress& progress = context.progressOf(stream);
  if (stream_refilter(context, stored, context.application.on_message == nullptr) > 0) {
    if (context.hadCaughtUp()) stream.needsStore = true;
    logDelivery(context, stream, stored);
    progress.hasDelivered = true;
    context.application.handOver(stored);
  }
  if (progress.hasDelivered)
    recordPosition(context, stream.id, progress.lastMessage, context.assembly.storeTime);
  else if (context.durable != nullptr)  // nothing of the stream waits in a queue
    dsCallback(*context.durable, stream.id, progress.lastMessage, context.assembly.storeTime);
}

void recordPosition(twbLateJoin& context, std::uint64_t stream, std::uint64_t message, std::int64_t time) {
  if (context.durable != nullptr) dsDelivered(*context.durable, stream, message, time);
}

// ---- Events ----

void deliverEvent(twbLateJoin& context, const vyrEvent& event) {
  if (context.isStopped() || context.events.callback == nullptr) return;
  context.events.callback(&event, context.events.user);
  logEvent(context, event, event.nparams > 0 ? event.event_params[0] : "");
}

void raiseEvent(twbLateJoin& context, vyrEvent event, int type, EventParameters parameters) {
  if (context.isStopped() || context.events.callback == nullptr) return;
  event.type = type;
  deliverEventNow(event, parameters, context.events);
  logEvent(context, event, parameters.begin()->data);
}

void announce_stream(twbLateJoin& context, twbMsljStream& stream, std::uint64_t firstMessage) {
  if (std::exchange(stream.announced, true)) return;
  vyr_log(context.logger, streamAnnounced, stream.idText, stream.sourceAddress, stream.info.port,
          context.topicName, firstMessage);
  raiseEvent(context, eventOf(stream), VYR_NEW_SOURCE, {"New stream recognized.", stream.info});
  raiseEvent(context, eventOf(stream), VYR_FIRST_MESSAGE,
             {"First message was received for stream.", firstMessage});
  if (stream.state == StreamState::fresh) stream.state = StreamState::retrieving;
}

void raiseLiveEvent(twbLateJoin& context, twbMsljStream& stream, const vyrPacket* firstLive) {
  vyr_log(context.logger, raisingForStream, stream.idText, context.topicName, context.retrievalDone);
  const std::int32_t result = resultFor(context, stream.progress, firstLive);
  if (firstLive != nullptr && hasTransmittersNumbers(context, *firstLive))
    tellWhatIsMissing(context, eventOf(stream), stream.progress, lowestMessage(*firstLive, stream.held),
                      result);
  const std::uint64_t message = firstLive != nullptr ? firstMessageOf(*firstLive) : 0;
  const std::uint32_t packet = firstLive != nullptr ? firstLive->first_sqn : 0;
  raiseEvent(context, eventOf(stream), VYR_MSLJ_GOING_LIVE,
             {"MSLJ stream is going to live.", message, packet, result});
}

void raiseLiveEventHA(twbLateJoin& context, const vyrPacket* firstLive) {
  Progress& progress = context.failoverQueue.progress;
  const std::uint64_t message = firstLive != nullptr ? firstMessageOf(*firstLive) : progress.lastMessage + 1;
  vyr_log(context.logger, raisingForTopic, message, context.retrievalDone);
  const std::int32_t result = resultFor(context, progress, firstLive);
  const vyrEvent event = eventOfTopic(context);
  tellWhatIsMissing(context, event, progress, message, result);
  raiseEvent(context, event, VYR_MSLJ_GOING_LIVE,
             {"MSLJ HA topic is going live.", message, std::uint32_t{0}, result});
}

}  // namespace kx::twb::rx
