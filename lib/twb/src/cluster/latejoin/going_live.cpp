#include "lib/twb/src/cluster/latejoin/going_live.h"

#include "lib/twb/src/cluster/latejoin/delivery.h"
#include "lib/twb/src/cluster/latejoin/held_entries.h"
#include "lib/twb/src/cluster/latejoin/messages.h"

namespace kx::twb::rx {
namespace {

using namespace late_join_messages;

// The first held packet of which the store has not delivered everything; null when there is none.
vyrPacket* firstHeld(twbLateJoin& context, HeldQueue& queue) {
  while (!queue.empty() && !keepWhatIsNew(context, *queue.front().stream, *queue.front().packet()))
    releaseFirstPacket(context, queue);
  return queue.empty() ? nullptr : queue.front().packet();
}

// The same at a keep-alive, when it need not wait for the store any longer.
vyrPacket* firstThatNeedNotWait(twbLateJoin& context, HeldQueue& queue, const Progress& progress) {
  vyrPacket* live = firstHeld(context, queue);
  if (live == nullptr) return nullptr;
  const bool hasEnded = queue.front().stream->state == StreamState::closed;
  return hasEnded || isNext(context, progress, *live) ? live : nullptr;
}

void deliverHeld(twbLateJoin& context, HeldQueue& queue) {
  for (; !queue.empty(); entry_release(context, queue)) {
    twbMsljEntry& entry = queue.front();
    if (entry.event)
      deliverEvent(context, entry.event->event);
    else if (vyrPacket& packet = *entry.packet(); keepWhatIsNew(context, *entry.stream, packet))
      deliverLiveData(context, *entry.stream, packet, std::move(entry.taken));
  }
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

// ---- An ordinary topic: each stream by its packet numbers ----

void goLive(twbLateJoin& context, twbMsljStream& stream) {
  vyr_log(context.logger, streamGoesLive, stream.idText, context.topicName, context.retrievalDone,
          context.result);
  const vyrPacket* first = firstHeld(context, stream.held);
  if (first != nullptr) announce_stream(context, stream, firstMessageOf(*first));
  raiseLiveEvent(context, stream, first);
  deliverHeld(context, stream.held);
  const Progress& progress = stream.progress;
  if (progress.hasDelivered && !context.isStopped()) recordPosition(context, stream.id, progress.lastMessage);
  stream.state = StreamState::live;
}

StreamState checkStreamState(twbLateJoin& context) {
  twbMsljStream& stream = *context.assembly.stream;
  const vyrPacket& stored = context.assembly.copy.packet;
  vyr_log(context.logger, checkingStream, stream.idText, context.topicName, context.retrievalDone,
          stream.state);

  vyrPacket* live = nullptr;
  while ((live = firstHeld(context, stream.held)) != nullptr && !stream.progress.hasBeginning() &&
         SequenceNumber{live->first_sqn}.before({stored.first_sqn}))
    releaseFirstPacket(context, stream.held);
  // One that lies before the stored packet fills a hole in the store.
  if (live == nullptr || SequenceNumber{live->first_sqn}.after({stored.first_sqn}))
    return StreamState::retrieving;

  const Progress::Mark last = stream.progress.stored.value_or(Progress::Mark{});
  vyr_log(context.logger, streamMeetsLive, stream.idText, stream.sourceAddress, stream.info.port,
          context.topicName, live->first_sqn, firstMessageOf(*live), last.packet, last.message,
          stored.first_sqn, firstMessageOf(stored));
  // The stored one says where the packet begins: the live one lacks what the filters have dropped.
  if (hasTransmittersNumbers(context, *live) && firstMessageOf(stored) < firstMessageOf(*live))
    deliverStoredUpTo(context, *live);
  goLive(context, stream);
  return StreamState::live;
}

// Whether the end of the retrieval leaves a stream that holds nothing with a gap.
bool lacksTheRest(const twbLateJoin& context, const twbMsljStream& stream) {
  return stream.isAwaited() && stream.hasSpoken() &&
         (stream.needsStore || stream.comesFromStoreAlone() || !context.hadCaughtUp());
}

// ---- A failover topic: all streams at once, by message numbers ----

void markTopicLive(twbLateJoin& context) {
  for (twbMsljStream& stream : context.streams)
    if (stream.isHolding()) stream.state = StreamState::live;
  context.retrievalDone = true;
}

// `live` heads the failover queue.
void goLiveHA(twbLateJoin& context, vyrPacket& live) {
  FailoverQueue& failover = context.failoverQueue;
  const twbMsljStream* current = context.assembly.stream;
  vyr_log(context.logger, topicGoesLive, current != nullptr ? current->idText.c_str() : "",
          failover.held.front().stream->idText, context.topicName, context.retrievalDone);
  raiseLiveEventHA(context, &live);
  deliverHeld(context, failover.held);
  const Progress& progress = failover.progress;
  if (progress.hasDelivered && !context.isStopped()) recordPosition(context, 0, progress.lastMessage);
  markTopicLive(context);
}

StreamState checkStreamStateHA(twbLateJoin& context) {
  const vyrPacket& stored = context.assembly.copy.packet;
  const std::uint64_t first = firstMessageOf(stored), last = lastMessageOf(stored);
  vyr_log(context.logger, checkingTopic, context.assembly.stream->idText, context.topicName, first, last,
          context.retrievalDone);

  HeldQueue& queue = context.failoverQueue.held;
  const bool hasBeginning = context.failoverQueue.progress.hasBeginning();
  vyrPacket* live = nullptr;
  while ((live = firstHeld(context, queue)) != nullptr && !hasBeginning && lastMessageOf(*live) < first)
    releaseFirstPacket(context, queue);
  if (live == nullptr || firstMessageOf(*live) > last) return StreamState::retrieving;

  vyr_log(context.logger, topicMeetsLive, context.topicName, firstMessageOf(*live), lastMessageOf(*live),
          first, last);
  // One that begins before the stored packet fills a hole in the store, and has the rest too.
  if (!hasBeginning || firstMessageOf(*live) >= first) deliverStoredUpTo(context, *live);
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

void goLiveWithoutWaiting(twbLateJoin& context) {
  FailoverQueue& failover = context.failoverQueue;
  if (vyrPacket* live = firstThatNeedNotWait(context, failover.held, failover.progress))
    goLiveHA(context, *live);
  for (twbMsljStream& stream : context.streams)
    if (firstThatNeedNotWait(context, stream.held, stream.progress) != nullptr) goLive(context, stream);
}

void finishRetrieval(twbLateJoin& context) {
  if (twbMsljStream* cutOff = std::exchange(context.assembly.stream, nullptr)) cutOff->needsStore = true;
  context.liveAllowed = true;
  if (context.failover) {
    if (vyrPacket* live = firstHeld(context, context.failoverQueue.held)) return goLiveHA(context, *live);
    markTopicLive(context);
    return raiseLiveEventHA(context, nullptr);
  }
  // Any other begins live when it speaks.
  for (twbMsljStream& stream : context.streams)
    if (firstHeld(context, stream.held) != nullptr || lacksTheRest(context, stream)) goLive(context, stream);
  context.retrievalDone = true;
}

}  // namespace kx::twb::rx
