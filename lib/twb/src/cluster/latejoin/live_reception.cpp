#include "lib/twb/src/cluster/latejoin/live_reception.h"

#include "lib/twb/src/cluster/latejoin/delivery.h"
#include "lib/twb/src/cluster/latejoin/held_entries.h"
#include "lib/twb/src/cluster/latejoin/known_streams.h"
#include "lib/twb/src/cluster/latejoin/messages.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::rx {
namespace {

using namespace late_join_messages;

// ---- Packets ----

twbMsljStream& streamOf(twbLateJoin& context, const vyrPacket& packet) {
  twbMsljStream* known = mslj_find_stream(context, streamIdOf(packet.stream_info->stream_id));
  twbMsljStream& stream =
      known != nullptr && known->hasSpoken() ? *known : createStreamInfo(context, *packet.stream_info);
  stream.hasGivenSign = true;
  if (stream.source.get() != packet.stream)
    stream.source = static_cast<vyrRxStream*>(packet.stream)->shared_from_this();
  return stream;
}

// Then the store may have what lies before a message that a filter has dropped.
bool hasLost(const vyrRxStream& source) {
  return source.counters.unrecoverable.lost.total() + source.counters.expired.lost.total() > 0;
}

// Its source counts what the filters drop, too. So the gap is before the source's first message, or there is
// none before this packet.
void passUnwanted(twbMsljStream& stream, const vyrPacket& first) {
  const std::uint64_t received = stream.source->counters.messagesReceived.total();
  Progress& progress = stream.progress;
  if (!hasLost(*stream.source) && stream.source->nextMessage - received <= progress.lastMessage + 1)
    progress.lastMessage = std::max(progress.lastMessage, firstMessageOf(first) - 1);
}

// A stream that is first heard after the retrieval has no past to wait for, unless the retrieval gave it up,
// the store had closed it or it comes back.
void beginLive(twbLateJoin& context, twbMsljStream& stream, const vyrPacket& first) {
  if (stream.progress.comesBack) passUnwanted(stream, first);
  announce_stream(context, stream, firstMessageOf(first));
  if (!context.failover) raiseLiveEvent(context, stream, &first);
  stream.state = StreamState::live;
  stream.progress.comesBack = false;
}

void logPacket(const twbLateJoin& context, const vyrPacket& packet) {
  vyr_log(context.logger, livePacket, Hex(streamIdOf(packet.stream_info->stream_id)), context.topicName,
          packet.first_sqn, firstMessageOf(packet), context.retrievalDone, context.liveAllowed);
}

// ---- Events ----

// After a time-out. What the filters have dropped behind the last wanted message is done, too. Nothing is
// delivered of a source that is removed, so nobody writes its numbers any more.
void noteEndOfSource(twbMsljStream& stream) {
  if (!stream.source || !stream.source->removed) return;
  const auto source = std::exchange(stream.source, nullptr);
  if (stream.state == StreamState::live && !hasLost(*source))
    stream.progress.lastMessage = std::max(stream.progress.lastMessage, source->nextMessage - 1);
}

// A stream of a durable subscription that comes back after a time-out may have sent what only the store has,
// and may repeat what it sent before. On a failover topic the receiver tells that by the message numbers, and
// without order nobody can.
void beginAnew(const twbLateJoin& context, Progress& progress) {
  if (context.durable == nullptr || context.failover || !context.topic.isOrdered()) return;
  progress.beginBehind(progress.lastMessage);
  progress.comesBack = true;
}

// The receiver announces a stream when it first hears it, be it only a heartbeat, and after each time-out.
void noteAnnouncement(twbLateJoin& context, std::uint64_t id) {
  twbMsljStream& stream = add_stream(context, id);
  const bool isBack = std::exchange(stream.hasGivenSign, true);
  const bool storeMayBringIt = !context.retrievalDone && stream.state != StreamState::live;
  if (isBack && !storeMayBringIt) beginAnew(context, stream.progress);
}

void takeEventWhileRetrieving(twbLateJoin& context, const vyrEvent& event, const char* description) {
  twbMsljStream* stream = mslj_find_stream(context, event.stream_id);
  if (stream == nullptr || !stream->hasSpoken())
    return vyr_log(context.logger, eventOfUnknownStream, Hex(event.stream_id), context.topicName, description,
                   event.type, context.retrievalDone);
  if (stream->state == StreamState::live) return deliverEvent(context, event);
  if (event.type != VYR_NEW_SOURCE && event.type != VYR_FIRST_MESSAGE) holdEvent(context, *stream, event);
}

}  // namespace

// When memory runs out the receiver counts the packet as lost, and its event releases what is held.
void mslj_on_packet(vyrPacket* packet, void* user) {
  twbLateJoin& context = *static_cast<twbLateJoin*>(user);
  TakenPacket taken(context.queued ? packet : nullptr);
  if (packet->msg_count == 0) return;
  const ContextHold hold(context.lock);
  logPacket(context, *packet);
  if (context.liveAllowed) {
    twbMsljStream& stream = streamOf(context, *packet);
    if (keepWhatIsNew(context, stream, *packet)) {
      reopenAfterFailover(context, stream);
      if ((context.retrievalDone && stream.isHolding()) || stream.progress.comesBack)
        beginLive(context, stream, *packet);
      if (stream.state == StreamState::live)
        return deliverLiveData(context, stream, *packet, std::move(taken));
      if (stream.isHolding()) return holdPacket(context, stream, *packet, std::move(taken));
    } else {
      stream.needsStore = false;  // the network has brought it too
    }
  }
  acknowledgeAndReturn(std::move(taken));
}

void mslj_on_event(const vyrEvent* event, void* user) {
  twbLateJoin& context = *static_cast<twbLateJoin*>(user);
  const char* description = event->nparams > 0 ? static_cast<const char*>(event->event_params[0]) : "";
  const ContextHold hold(context.lock);
  vyr_log(context.logger, liveEvent, Hex(event->stream_id), context.topicName, description, event->type,
          context.retrievalDone, context.liveAllowed);
  if (twbMsljStream* stream = mslj_find_stream(context, event->stream_id)) noteEndOfSource(*stream);
  // The raiser may be in the middle of a step that nothing can undo.
  if (event->type == VYR_NEW_SOURCE)
    runPass("mslj_on_event", [&] { noteAnnouncement(context, event->stream_id); });
  if (!context.liveAllowed) return;
  if (event->stream_id == 0 || context.retrievalDone) return deliverEvent(context, *event);
  runPass("mslj_on_event", [&] { takeEventWhileRetrieving(context, *event, description); });
}

}  // namespace kx::twb::rx
