/*
 * Runs the store's side of a late join on its own thread. retrieveThread waits for its release and
 * then makes one call to the store, which hands over messages and events through two callbacks
 * until one of them answers TWB_END_RETRIEVAL or the store gives up. Messages gather in
 * context.assembly, and complete_stored_packet finishes that packet before another begins or an
 * event is acted on. A failure in a callback is kept in context.ownFailure, which ends the
 * retrieval too. The context lock guards the stream states and progress; appending to a packet
 * already begun does without it.
 */
#include "lib/twb/src/cluster/latejoin/retrieval.h"

#include <cstring>

#include "lib/twb/src/cluster/latejoin/delivery.h"
#include "lib/twb/src/cluster/latejoin/durable_subscription.h"
#include "lib/twb/src/cluster/latejoin/going_live.h"
#include "lib/twb/src/cluster/latejoin/held_entries.h"
#include "lib/twb/src/cluster/latejoin/known_streams.h"
#include "lib/twb/src/cluster/latejoin/messages.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/message_store.h"

namespace kx::twb::rx {
namespace {

using namespace late_join_messages;

bool hasEnded(const twbLateJoin& context) {
  return context.retrievalDone || context.ownFailure != 0 || context.isStopped();
}

// A message that cannot be taken ends the retrieval as a failure: to leave it out would lose it in silence.
template <typename Step>
int answerStore(twbLateJoin& context, const char* callback, Step step) {
  if (!runPass(callback, step)) context.ownFailure = VYR_ERR_MEMORY;
  // Asked after the step, since the step itself may have failed or finished the retrieval, and the
  // store should learn that from this very answer.
  return hasEnded(context) ? TWB_END_RETRIEVAL : TWB_CONTINUE;
}

const char* orEmpty(const char* text) {
  return text != nullptr ? text : "";
}

// ---- Stored messages ----

twbMsljStream& streamOf(twbLateJoin& context, const twbStoredMessage& message) {
  twbMsljStream* known = mslj_find_stream(context, streamIdOf(message.stream_id));
  // A stream that is known but has not spoken falls through, so that createStreamInfo gets its
  // details from this message.
  if (known != nullptr && known->hasSpoken()) return *known;
  vyrStreamInfo info{};
  std::memcpy(info.stream_id, message.stream_id, sizeof info.stream_id);
  info.port = message.port;
  info.source_address = message.source_address;
  info.topic_name = message.topic_name;
  info.brisk_lane_mode = message.brisk_lane_mode;
  info.msg_properties_enabled = message.msg_properties_enabled;
  // Created before acceptStream is asked, so that a refusal has a state to be kept in.
  twbMsljStream& stream = createStreamInfo(context, info);
  if (acceptStream(context.topic, info)) return stream;
  stream.state = StreamState::rejected;
  vyr_log(context.logger, streamRejected, stream.idText, stream.sourceAddress, info.port, context.topicName);
  return stream;
}

// A packet of more messages than a record holds goes in pieces. A store that was started again may have a
// packet twice in a row.
bool continuesAssembly(const Assembly& assembly, const twbStoredMessage& message) {
  const vyrPacket& packet = assembly.copy.packet;
  // The test for a stream comes first because lastMessageOf needs a packet with a message, and
  // beginAssembly sets the stream only once there is one. The last test finds a repeated packet:
  // after messages 5, 6 and 7 of packet 40, another 5 of packet 40 is not above 7 and goes to
  // beginAssembly instead.
  return assembly.stream != nullptr && assembly.stream->id == streamIdOf(message.stream_id) &&
         packet.first_sqn == message.packet_sqn && packet.msg_count < VYR_MAX_PACKET_MESSAGES &&
         message.msg_sqn > lastMessageOf(packet);
}

// Must come before append_stored_message, which casts the signed lengths to unsigned: a length of
// -1 would become 4294967295. Null data is accepted only when there is neither header nor data to
// copy.
bool isSound(const twbStoredMessage& message) {
  return message.length >= 0 && message.header_length >= 0 &&
         (message.data != nullptr || (message.length == 0 && message.header_length == 0));
}

// The record only borrows the store's pointer. appendMessage copies the bytes at once, and expects
// the header to lie directly before the data.
void append_stored_message(Assembly& assembly, const twbStoredMessage& message) {
  vyrMessage record{};
  record.msg_sqn = message.msg_sqn;
  record.data = message.data;
  record.length = static_cast<std::uint32_t>(message.length);
  record.label = message.label;
  record.header_length = static_cast<std::uint32_t>(message.header_length);
  appendMessage(assembly.copy, record);
}

// Completes the packet before it, and begins the next one if the message is wanted.
void beginAssembly(twbLateJoin& context, const twbStoredMessage& message) {
  Assembly& assembly = context.assembly;
  // The store may replay a busy live stream for hours, until a quiet one speaks. That must not slow it down.
  if (assembly.stream == nullptr && assembly.unwanted == streamIdOf(message.stream_id)) return;
  // Done before the lock is taken, so that a wait for room does not keep others from the context.
  if (context.queued) awaitRoomForStoredPacket(context.instance, context.topic);
  const ContextHold hold(context.lock);
  // beginCopy below empties the same assembly, so messages still in it would be lost if they were
  // not completed first.
  complete_stored_packet(context);
  twbMsljStream& stream = streamOf(context, message);
  if (stream.state == StreamState::live || stream.state == StreamState::rejected)
    assembly.unwanted = stream.id;
  if (context.retrievalDone || assembly.unwanted == stream.id) return;
  beginCopy(assembly.copy, context.topic, stream.info, {message.packet_sqn});
  append_stored_message(assembly, message);
  // The stream is not set on this way out, so the packet's next message is looked at afresh. If 7
  // was the last one delivered, 6 and 7 of that packet are dropped and 8 begins the assembly.
  if (!keepWhatIsNew(context, stream, assembly.copy.packet)) return;
  if (context.hadCaughtUp()) stream.isStillStored = true;
  announce_stream(context, stream, message.msg_sqn);
  reopenAfterFailover(context, stream);
  if (context.durable != nullptr && !context.progressOf(stream).stored)
    positionTimeOf(*context.durable).noteStored(stream.id, message.store_time);
  // Comes after all steps that may fail, because a set stream is what lets continuesAssembly
  // append further messages.
  assembly.stream = &stream;
  assembly.storeTime = message.store_time;
}

// Of the messages that are wanted, only the first of a packet takes the context lock.
int on_mslj_message(const twbStoredMessage* message, void* user) {
  twbLateJoin& context = *static_cast<twbLateJoin*>(user);
  const Hex streamId(streamIdOf(message->stream_id));
  if (hasEnded(context)) {
    vyr_log(context.logger, messageAfterTheEnd, context.topicName, context.retrievalDone, context.isStopped(),
            streamId, message->msg_sqn);
    return TWB_END_RETRIEVAL;
  }
  vyr_log(context.logger, storedMessage, streamId, context.topicName, message->msg_sqn, context.retrievalDone,
          context.liveAllowed);
  // Noted for unwanted messages too, so that the times of positions move on while the store
  // replays streams that are already live.
  if (context.durable != nullptr) positionTimeOf(*context.durable).noteReplay(message->store_time);
  return answerStore(context, "on_mslj_message", [&] {
    if (!isSound(*message))
      context.ownFailure = VYR_ERR_MESSAGE_STORE;
    else if (continuesAssembly(context.assembly, *message))
      append_stored_message(context.assembly, *message);
    else
      beginAssembly(context, *message);
  });
}

// ---- The store's events ----

void takeKeepAlive(twbLateJoin& context) {
  context.liveAllowed = true;
  complete_stored_packet(context);
  // Only the first keepalive sets the deadline. If later ones set it again, it would move away
  // with each of them.
  if (!context.endOfPatience) context.endOfPatience = deadlineIn(patienceMilli);
  goLiveWithoutWaiting(context);
  // goLiveWithoutWaiting may have finished the retrieval already, and it must not be finished
  // twice.
  if (!context.retrievalDone && !awaitsStreams(context)) finishRetrieval(context);
  vyr_log(context.logger, keepAlive, context.topicName, context.streams.size(),
          countStreams(context, StreamState::live), countStreams(context, StreamState::closed),
          countStreams(context, StreamState::rejected), context.retrievalDone, context.isStopped(), 0);
}

void raiseStoreEvent(twbLateJoin& context, const twbStoreEvent& stored, int type) {
  const std::uint64_t id = streamIdOf(stored.stream_id);
  const vyrEvent event =
      eventAbout(id, stored.value, orEmpty(stored.source_address), orEmpty(stored.topic_name));
  const char* text = orEmpty(stored.description);
  // The type decides which further values go along with the text. A type without a case is still
  // raised, but with the text alone.
  switch (type) {
    case VYR_STREAM_SUSPEND_NACK: return raiseEvent(context, event, type, {text, id, stored.further_value});
    case VYR_STREAM_RESUME_NACK:
    case VYR_STREAM_EXPELLED: return raiseEvent(context, event, type, {text, id});
    case VYR_RELIABILITY_CHANGED: return raiseEvent(context, event, type, {text, stored.second_value});
    case TWB_EVENT_OF_STORE: return raiseEvent(context, event, type, {text, stored.further_param});
    default: return raiseEvent(context, event, type, {text});
  }
}

// A change of reliability to VYR_RELIABLE_FAILOVER_PRIM leaves the stream open and is merely
// passed on; a change to any other value closes it, as VYR_CLOSED_TRANS does.
bool endsStream(const twbStoreEvent& stored, int type) {
  return type == VYR_CLOSED_TRANS ||
         (type == VYR_RELIABILITY_CHANGED && stored.second_value != VYR_RELIABLE_FAILOVER_PRIM);
}

void takeStoreEvent(twbLateJoin& context, const twbStoreEvent& stored) {
  const int type = stored.kind & TWB_EVENT_TYPE_BITS;
  const std::uint64_t id = streamIdOf(stored.stream_id);
  const bool needsStream = type != TWB_EVENT_OF_STORE;
  if (id == 0 && needsStream) return;
  complete_stored_packet(context);

  twbMsljStream* stream = mslj_find_stream(context, id);
  // From here on the stream can be null only for TWB_EVENT_OF_STORE. That type does not end a
  // stream, so it leaves through raiseStoreEvent before the state is written.
  if (needsStream && (stream == nullptr || stream->state == StreamState::live)) return;
  if (stream != nullptr && stream->state == StreamState::rejected) return;
  if (needsStream && !stream->hasSpoken()) {
    // Only a start position or a heartbeat names it. What else the store tells may be older than that.
    if (type == VYR_CLOSED_TRANS) stream->state = StreamState::closed;
    return;
  }
  if (type == VYR_NEW_SOURCE || type == VYR_FIRST_MESSAGE) return;  // the late join raises its own
  if (!endsStream(stored, type)) return raiseStoreEvent(context, stored, type);
  stream->state = StreamState::closed;
  if (holdsPacketsOf(context, *stream)) return;  // the live event follows them
  raiseStoreEvent(context, stored, type);
}

int mslj_on_store_event(twbConnection*, const twbStoreEvent* event, void* user) {
  twbLateJoin& context = *static_cast<twbLateJoin*>(user);
  if (hasEnded(context)) {
    vyr_log(context.logger, eventAfterTheEnd, context.topicName, context.retrievalDone, context.isStopped(),
            event->kind);
    return TWB_END_RETRIEVAL;
  }
  return answerStore(context, "mslj_on_store_event", [&] {
    // Held for the whole event, since both branches complete the assembled packet and may change
    // stream states.
    const ContextHold hold(context.lock);
    event->kind == TWB_KEEPALIVE ? takeKeepAlive(context) : takeStoreEvent(context, *event);
  });
}

// ---- The retrieval ----

int askStore(twbLateJoin& context) {
  const StoreAccess& store = *context.store;
  const StoreLocation& location = store.location;
  // The two names go together: if the location sets either, both are taken from it. The topic's
  // own name serves only when it sets neither.
  const bool named = !location.source.empty() || !location.topic.empty();
  return store.calls->getStoredMessagesPos(store.connection, named ? location.source.c_str() : nullptr,
                                           named ? location.topic.c_str() : context.topicName.c_str(),
                                           "keepalive", on_mslj_message, mslj_on_store_event, &context,
                                           context.positions.data(),
                                           static_cast<std::int32_t>(context.positions.size()));
}

// The store has returned while streams still waited for it. That is a failure whatever it says.
void endEarly(twbLateJoin& context, int returned) {
  // Read before anything else is done, while the store's last error is still that of the
  // retrieval.
  const StoreError error = lastStoreError(*context.store);
  vyr_log(context.logger, retrievalFailed, context.store->location.connection, error.name, error.code,
          error.text);
  const int failure = context.ownFailure != 0 ? context.ownFailure : returned;

  const ContextHold hold(context.lock);
  // The callbacks' own failure counts first, then the store's return value. If both are 0 the
  // result is VYR_ERR_MESSAGE_STORE, so an early end does not pass for a success.
  context.result = failure != 0 ? failure : VYR_ERR_MESSAGE_STORE;
  // Only when the store returned 0 is the last packet taken as whole. After a failure it may lack
  // messages, and it is not delivered.
  if (failure == 0) runPass("retrieveThread", [&] { complete_stored_packet(context); });
  if (!context.retrievalDone) finishRetrieval(context);
}

// No stream holds any more.
void releaseMemory(twbLateJoin& context) {
  // Assigning a new vector gives the buffer back, which clear() would not do.
  context.assembly.copy.bytes = std::vector<std::uint8_t>();
  const ContextHold hold(context.lock);
  // After a stop the retrieval may not be done, and held packets may still use the pool.
  if (context.retrievalDone) context.pool = {};
}

}  // namespace

void retrieveThread(twbLateJoin& context) {
  vyr_log(context.logger, threadStarted, context.topicName);
  // Whoever stops the topic must set mayProceed as well, since isStopped is read only after this
  // wait.
  context.mayProceed.wait(false);
  const int returned = context.isStopped() ? 0 : askStore(context);
  if (!context.retrievalDone && !context.isStopped()) endEarly(context, returned);
  // From here the replay no longer limits the times of positions. After a failure before the live
  // data was reached the limit stays, because the store may still have older messages to bring.
  if (context.durable != nullptr && context.retrievalDone && (context.result == 0 || context.hadCaughtUp()))
    positionTimeOf(*context.durable).noteEndOfReplay();
  releaseMemory(context);
  // Comes after endEarly, which still asks the store for its last error.
  freeStoreConnection(*context.store);
  vyr_log(context.logger, threadStopped, context.topicName);
}

}  // namespace kx::twb::rx
