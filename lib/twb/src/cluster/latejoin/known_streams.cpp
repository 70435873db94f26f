/*
 * Keeps one record for each stream of a late join, found by its id, and answers questions about
 * those records. A record can be made early, from a start position or an announcement that gives
 * only the id; createStreamInfo fills in the texts and settings once a message brings them. Both
 * ways go through add_stream, so progress that was set early is kept. The records live in
 * context.streams, while context.streamsById holds bare pointers to them, so a record must neither
 * move nor go while its id is listed.
 */
#include "lib/twb/src/cluster/latejoin/known_streams.h"

#include "lib/twb/src/cluster/latejoin/messages.h"
#include "lib/twb/src/receiver/streams.h"

namespace kx::twb::rx {
namespace {

// A transmitter that was killed before this run neither speaks nor is closed by the store. But one of which
// the store has brought something may live where the network does not reach us.
bool isGivenUp(const twbLateJoin& context, const twbMsljStream& stream) {
  // The time is looked at last, and so only for a stream that has given no sign and has not
  // spoken.
  return !context.failover && !stream.hasGivenSign && !stream.hasSpoken() &&
         Deadline::clock::now() >= context.endOfPatience.value();
}

}  // namespace

twbMsljStream* mslj_find_stream(twbLateJoin& context, std::uint64_t id) {
  const auto found = context.streamsById.find(id);
  return found != context.streamsById.end() ? found->second : nullptr;
}

twbMsljStream& add_stream(twbLateJoin& context, std::uint64_t id) {
  if (twbMsljStream* known = mslj_find_stream(context, id)) return *known;
  twbMsljStream& stream = context.streams.emplace_back();
  stream.id = id;
  try {
    context.streamsById.emplace(id, &stream);
  } catch (const std::bad_alloc&) {
    context.streams.pop_back();  // or it would hold for ever, where nothing finds it
    throw;
  }
  return stream;
}

void expectStreams(twbLateJoin& context) {
  for (const vyrStorePosition& position : context.positions) {
    // A negative sequence counts as 0. A plain cast would turn -1 into the largest number there
    // is.
    const auto message = static_cast<std::uint64_t>(std::max<std::int64_t>(position.sequence, 0));
    if (context.failover && position.start_position == VYR_STORE_POSITION_TOPIC)
      context.failoverQueue.progress.beginBehind(message);
    if (position.start_position == VYR_STORE_POSITION_STREAM)
      add_stream(context, streamIdOf(position.stream_id)).progress.beginBehind(message);
  }
}

twbMsljStream& createStreamInfo(twbLateJoin& context, const vyrStreamInfo& info) {
  const std::uint64_t id = streamIdOf(info.stream_id);
  std::string idText = streamIdText(id);
  std::string sourceAddress = info.source_address != nullptr ? info.source_address : "";
  std::string topicName = info.topic_name != nullptr ? info.topic_name : "";
  // The texts are copied before the record is touched, so running out of memory over them leaves a
  // known record as it was.
  twbMsljStream& stream = add_stream(context, id);
  stream.idText = std::move(idText);
  stream.sourceAddress = std::move(sourceAddress);
  stream.topicName = std::move(topicName);
  stream.info = info;
  stream.info.user = context.queued ? context.topic.parameters.user : context.application.user;
  // The copied info still points at the caller's texts, which may not outlive this call, so it is
  // turned to the record's own.
  stream.info.source_address = stream.sourceAddress.c_str();
  stream.info.topic_name = stream.topicName.c_str();
  vyr_log(context.logger, late_join_messages::streamCreated, stream.idText, stream.topicName,
          stream.sourceAddress, info.port, info.brisk_lane_mode, info.msg_properties_enabled);
  return stream;
}

void reopenAfterFailover(const twbLateJoin& context, twbMsljStream& stream) {
  if (context.failover && stream.state == StreamState::closed) stream.state = StreamState::retrieving;
}

bool acceptStream(const vyrRxTopic& topic, const vyrStreamInfo& info) {
  // Without anyBrisklane the mode must match exactly. Of the message properties only zero or
  // non-zero counts.
  return (topic.anyBrisklane || info.brisk_lane_mode == bkl_mode_from_flags(topic.brisklaneFlags)) &&
         (topic.anyProperties || (info.msg_properties_enabled != 0) == topic.properties);
}

bool awaitsStreams(const twbLateJoin& context) {
  if (context.failover && context.failoverQueue.progress.start) return true;
  return std::ranges::any_of(context.streams, [&](const twbMsljStream& stream) {
    return stream.isAwaited() && !isGivenUp(context, stream);
  });
}

std::size_t countStreams(const twbLateJoin& context, StreamState state) {
  return static_cast<std::size_t>(std::ranges::count(context.streams, state, &twbMsljStream::state));
}

}  // namespace kx::twb::rx
