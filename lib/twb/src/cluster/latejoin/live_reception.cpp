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
  return stream;
}

// A stream that is first heard after the retrieval has no past to wait for, unless the retrieval gave it up
// or the store had closed it.
void beginLive(twbLateJoin& context, twbMsljStream& stream, const vyrPacket& first) {
  announce_stream(context, stream, firstMessageOf(first));
  if (!context.failover) raiseLiveEvent(context, stream, &first);
  stream.state = StreamState::live;
}

void logPacket(const twbLateJoin& context, const vyrPacket& packet) {
  vyr_log(context.logger, livePacket, Hex(streamIdOf(packet.stream_info->stream_id)), context.topicName,
          packet.first_sqn, firstMessageOf(packet), context.retrievalDone, context.liveAllowed);
}

// ---- Events ----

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
      if (context.retrievalDone && stream.isHolding()) beginLive(context, stream, *packet);
      if (stream.state == StreamState::live)
        return deliverLiveData(context, stream, *packet, std::move(taken));
      if (stream.isHolding()) return holdPacket(context, stream, *packet, std::move(taken));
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
  // The raiser may be in the middle of a step that nothing can undo.
  if (event->type == VYR_NEW_SOURCE)
    runPass("mslj_on_event", [&] { add_stream(context, event->stream_id).hasGivenSign = true; });
  if (!context.liveAllowed) return;
  if (event->stream_id == 0 || context.retrievalDone) return deliverEvent(context, *event);
  runPass("mslj_on_event", [&] { takeEventWhileRetrieving(context, *event, description); });
}

}  // namespace kx::twb::rx
