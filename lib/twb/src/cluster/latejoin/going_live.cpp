#include "lib/twb/src/cluster/latejoin/going_live.h"

#include "lib/twb/src/cluster/latejoin/delivery.h"
#include "lib/twb/src/cluster/latejoin/held_entries.h"
#include "lib/twb/src/cluster/latejoin/messages.h"

namespace kx::twb::rx {
namespace {

using namespace late_join_messages;

// The first held packet of which the store has not delivered everything; null when there is none.
vyrPacket* firstHeld(twbLateJoin& context, HeldQueue& queue) {
  while (!queue.empty() && !dropWhatWasStored(context, *queue.front().stream, *queue.front().packet()))
    releaseFirstPacket(context, queue);
  return queue.empty() ? nullptr : queue.front().packet();
}

void deliverHeld(twbLateJoin& context, HeldQueue& queue) {
  for (; !queue.empty(); entry_release(context, queue)) {
    twbMsljEntry& entry = queue.front();
    if (entry.event)
      deliverEvent(context, entry.event->event);
    else if (vyrPacket& packet = *entry.packet(); dropWhatWasStored(context, *entry.stream, packet))
      deliverLiveData(context, *entry.stream, packet, std::move(entry.taken));
  }
}

// ---- An ordinary topic: each stream by its packet numbers ----

void goLive(twbLateJoin& context, twbMsljStream& stream) {
  vyr_log(context.logger, streamGoesLive, stream.idText, context.topicName, context.retrievalDone,
          context.result);
  const vyrPacket* first = firstHeld(context, stream.held);
  if (first != nullptr) announce_stream(context, stream, firstMessageOf(*first));
  raiseLiveEvent(context, stream, first);
  deliverHeld(context, stream.held);
  if (stream.hasDelivered && !context.isStopped()) recordPosition(context, stream.id, stream.lastMessage);
  stream.state = StreamState::live;
}

StreamState checkStreamState(twbLateJoin& context) {
  twbMsljStream& stream = *context.assembly.stream;
  const vyrPacket& stored = context.assembly.copy.packet;
  vyr_log(context.logger, checkingStream, stream.idText, context.topicName, context.retrievalDone,
          stream.state);
  if (stream.state != StreamState::retrieving) return stream.state;

  const vyrPacket* live = nullptr;
  while ((live = firstHeld(context, stream.held)) != nullptr &&
         SequenceNumber{live->first_sqn}.before({stored.first_sqn}))
    releaseFirstPacket(context, stream.held);
  if (live == nullptr || live->first_sqn != stored.first_sqn) return StreamState::retrieving;

  vyr_log(context.logger, streamMeetsLive, stream.idText, stream.sourceAddress, stream.info.port,
          context.topicName, live->first_sqn, firstMessageOf(*live), stream.lastPacket, stream.lastMessage,
          stored.first_sqn, firstMessageOf(stored));
  goLive(context, stream);
  return StreamState::live;
}

// ---- A failover topic: all streams at once, by message numbers ----

void markTopicLive(twbLateJoin& context) {
  for (twbMsljStream& stream : context.streams)
    if (stream.isHolding()) stream.state = StreamState::live;
  context.retrievalDone = true;
}

// Where both have a message, the live one is delivered.
void deliverStoredUpTo(twbLateJoin& context, vyrPacket& live) {
  vyrPacket& stored = context.assembly.copy.packet;
  const std::uint64_t firstStored = firstMessageOf(stored);
  removeMessages(live, [firstStored](const vyrMessage& message) { return message.msg_sqn < firstStored; });
  const std::uint64_t firstLive = firstMessageOf(live);
  removeMessages(stored, [firstLive](const vyrMessage& message) { return message.msg_sqn >= firstLive; });
  deliver_stored_packet(context);
}

// `live` heads the failover queue.
void goLiveHA(twbLateJoin& context, vyrPacket& live) {
  FailoverQueue& failover = context.failoverQueue;
  const twbMsljStream* current = context.assembly.stream;
  if (current != nullptr) deliverStoredUpTo(context, live);
  vyr_log(context.logger, topicGoesLive, current != nullptr ? current->idText.c_str() : "",
          failover.held.front().stream->idText, context.topicName, context.retrievalDone);
  raiseLiveEventHA(context, firstMessageOf(live));
  deliverHeld(context, failover.held);
  if (failover.hasDelivered && !context.isStopped()) recordPosition(context, 0, failover.lastMessage);
  markTopicLive(context);
}

StreamState checkStreamStateHA(twbLateJoin& context) {
  const vyrPacket& stored = context.assembly.copy.packet;
  const std::uint64_t first = firstMessageOf(stored), last = lastMessageOf(stored);
  vyr_log(context.logger, checkingTopic, context.assembly.stream->idText, context.topicName, first, last,
          context.retrievalDone);

  HeldQueue& queue = context.failoverQueue.held;
  vyrPacket* live = nullptr;
  while ((live = firstHeld(context, queue)) != nullptr && lastMessageOf(*live) < first)
    releaseFirstPacket(context, queue);
  if (live == nullptr || firstMessageOf(*live) > last) return StreamState::retrieving;

  vyr_log(context.logger, topicMeetsLive, context.topicName, firstMessageOf(*live), lastMessageOf(*live),
          first, last);
  goLiveHA(context, *live);
  return StreamState::live;
}

}  // namespace

void complete_stored_packet(twbLateJoin& context) {
  Assembly& assembly = context.assembly;
  if (assembly.stream != nullptr && assembly.copy.packet.msg_count > 0) {
    finishCopy(assembly.copy);
    const StreamState state = context.failover ? checkStreamStateHA(context) : checkStreamState(context);
    if (state == StreamState::retrieving) deliver_stored_packet(context);
  }
  assembly.stream = nullptr;
}

void finishRetrieval(twbLateJoin& context) {
  context.assembly.stream = nullptr;
  context.liveAllowed = true;
  if (context.failover) {
    if (vyrPacket* live = firstHeld(context, context.failoverQueue.held)) goLiveHA(context, *live);
    markTopicLive(context);
    return raiseLiveEventHA(context, context.failoverQueue.lastMessage + 1);
  }
  for (twbMsljStream& stream : context.streams)
    if (stream.isHolding()) goLive(context, stream);
  context.retrievalDone = true;
}

}  // namespace kx::twb::rx
