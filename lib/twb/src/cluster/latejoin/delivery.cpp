#include "lib/twb/src/cluster/latejoin/delivery.h"

#include "lib/twb/src/cluster/latejoin/messages.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/message_filter.h"

namespace kx::twb::rx {
namespace {

using namespace late_join_messages;

// No live packet comes that late, and packet numbers wrap.
constexpr std::int32_t packetsUntilStoreIsForgotten = 1000000;

// ---- Doubles ----

bool isNewPacket(twbMsljStream& stream, const vyrPacket& live) {
  if (!stream.lastStoredPacket) return true;
  const std::int32_t distance = SequenceNumber{live.first_sqn} - *stream.lastStoredPacket;
  if (distance > packetsUntilStoreIsForgotten) stream.lastStoredPacket.reset();
  return distance > 0;
}

void removeUpTo(vyrPacket& packet, std::uint64_t last) {
  removeMessages(packet, [last](const vyrMessage& message) { return message.msg_sqn <= last; });
}

// A transmitter may repair what lies before the start position. Only its own numbers can tell.
bool keepWhatFollowsTheStart(const vyrRxTopic& topic, const twbMsljStream& stream, vyrPacket& live) {
  if (firstMessageOf(live) <= stream.startsAfter && topic.numbersByStream() &&
      live.stream_info->has_msg_numbers != 0)
    removeUpTo(live, stream.startsAfter);
  return live.msg_count > 0;
}

bool keepNewMessages(FailoverQueue& failover, vyrPacket& live) {
  if (!failover.lastStoredMessage) return true;
  const std::uint64_t last = *failover.lastStoredMessage;
  if (firstMessageOf(live) <= last)
    removeUpTo(live, last);
  else if (++failover.packetsBeyondStored > packetsUntilStoreIsForgotten)
    failover.lastStoredMessage.reset();
  return live.msg_count > 0;
}

void noteStored(twbLateJoin& context, twbMsljStream& stream, const vyrPacket& stored) {
  stream.lastStoredPacket = SequenceNumber{stored.first_sqn};
  if (!context.failover) return;
  FailoverQueue& failover = context.failoverQueue;
  failover.lastStoredMessage = std::max(failover.lastStoredMessage.value_or(0), lastMessageOf(stored));
  failover.packetsBeyondStored = 0;
}

// ---- Packets ----

// Gives the number of messages that the topic wants.
std::int32_t stream_refilter(twbLateJoin& context, vyrPacket& stored, bool compact) {
  const std::int32_t selected = markWantedMessages(context.instance, context.topic, stored);
  if (compact) removeMessages(stored, [](const vyrMessage& message) { return message.selected == 0; });
  return selected;
}

// Before the delivery, after which a taken packet is another's.
void noteDelivery(twbLateJoin& context, twbMsljStream& stream, const vyrPacket& packet, bool anySelected) {
  stream.lastPacket = {packet.first_sqn};
  if (packet.msg_count == 0) return;
  stream.lastMessage = lastMessageOf(packet);
  stream.hasDelivered |= anySelected;
  if (context.failover) {
    context.failoverQueue.lastMessage = stream.lastMessage;
    context.failoverQueue.hasDelivered |= anySelected;
  }
  vyr_log(context.logger, packetDelivered, stream.topicName, stream.idText, packet.first_sqn,
          packet.msg_count, firstMessageOf(packet), stream.lastMessage);
}

// ---- Events ----

vyrEvent eventOf(const twbMsljStream& stream) {
  return eventAbout(stream.id, stream.info.port, stream.sourceAddress, stream.topicName);
}

void logEvent(const twbLateJoin& context, const vyrEvent& event, const void* description) {
  vyr_log(context.logger, eventDelivered, event.topic_name, Hex(event.stream_id), event.type,
          static_cast<const char*>(description));
}

}  // namespace

// ---- Packets ----

bool dropWhatWasStored(twbLateJoin& context, twbMsljStream& stream, vyrPacket& live) {
  if (context.failover) return keepNewMessages(context.failoverQueue, live);
  return isNewPacket(stream, live) && keepWhatFollowsTheStart(context.topic, stream, live);
}

// A stop that comes during the delivery must not keep its position back, or the packet would come again.
void deliverLiveData(twbLateJoin& context, twbMsljStream& stream, vyrPacket& live, TakenPacket taken) {
  announce_stream(context, stream, firstMessageOf(live));
  if (context.isStopped()) {
    live.flags |= VYR_PACKET_NO_ACK;  // the application has not seen it
    return;
  }
  noteDelivery(context, stream, live, true);
  context.application.handOver(taken ? *taken.release() : live);
  recordPosition(context, stream.id, stream.lastMessage);
}

void deliver_stored_packet(twbLateJoin& context) {
  twbMsljStream& stream = *context.assembly.stream;
  vyrPacket& stored = context.assembly.copy.packet;
  if (context.isStopped() || stored.msg_count == 0) return;
  noteStored(context, stream, stored);
  const bool anySelected = stream_refilter(context, stored, context.application.on_message == nullptr) > 0;
  noteDelivery(context, stream, stored, anySelected);
  if (anySelected) context.application.handOver(stored);
  if (stream.hasDelivered) recordPosition(context, stream.id, stream.lastMessage, context.assembly.storeTime);
}

// With on_data it is the return of a packet that moves the position.
void recordPosition(twbLateJoin& context, std::uint64_t stream, std::uint64_t message, std::int64_t time) {
  if (context.durableHook && !context.queued) context.durableHook(stream, message, time);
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

void raiseLiveEvent(twbLateJoin& context, const twbMsljStream& stream, const vyrPacket* firstLive) {
  vyr_log(context.logger, raisingForStream, stream.idText, context.topicName, context.retrievalDone);
  const std::uint64_t message = firstLive != nullptr ? firstMessageOf(*firstLive) : 0;
  const std::uint32_t packet = firstLive != nullptr ? firstLive->first_sqn : 0;
  raiseEvent(context, eventOf(stream), VYR_MSLJ_GOING_LIVE,
             {"MSLJ stream is going to live.", message, packet, context.result});
}

void raiseLiveEventHA(twbLateJoin& context, std::uint64_t firstLiveMessage) {
  vyr_log(context.logger, raisingForTopic, firstLiveMessage, context.retrievalDone);
  raiseEvent(context, eventAbout(0, 0, "", context.topicName), VYR_MSLJ_GOING_LIVE,
             {"MSLJ HA topic is going live.", firstLiveMessage, std::uint32_t{0}, context.result});
}

}  // namespace kx::twb::rx
