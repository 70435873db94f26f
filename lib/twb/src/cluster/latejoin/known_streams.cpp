#include "lib/twb/src/cluster/latejoin/known_streams.h"

#include "lib/twb/src/cluster/latejoin/messages.h"
#include "lib/twb/src/receiver/streams.h"

namespace kx::twb::rx {
namespace {

std::uint64_t startOf(const twbLateJoin& context, std::uint64_t id) {
  for (const vyrStorePosition& position : context.positions)
    if (position.start_position == VYR_STORE_POSITION_STREAM && streamIdOf(position.stream_id) == id)
      return static_cast<std::uint64_t>(std::max<std::int64_t>(position.sequence, 0));
  return 0;
}

twbMsljStream& add_stream(twbLateJoin& context, twbMsljStream&& record) {
  twbMsljStream& stream = context.streams.emplace_back(std::move(record));
  stream.info.source_address = stream.sourceAddress.c_str();
  stream.info.topic_name = stream.topicName.c_str();
  try {
    context.streamsById.emplace(stream.id, &stream);
  } catch (const std::bad_alloc&) {
    context.streams.pop_back();  // or it would hold for ever, where nothing finds it
    throw;
  }
  return stream;
}

}  // namespace

twbMsljStream* mslj_find_stream(twbLateJoin& context, std::uint64_t id) {
  const auto found = context.streamsById.find(id);
  return found != context.streamsById.end() ? found->second : nullptr;
}

twbMsljStream& createStreamInfo(twbLateJoin& context, const vyrStreamInfo& info) {
  twbMsljStream record;
  record.info = info;
  record.info.user = context.queued ? context.topic.parameters.user : context.application.user;
  record.sourceAddress = info.source_address != nullptr ? info.source_address : "";
  record.topicName = info.topic_name != nullptr ? info.topic_name : "";
  record.id = streamIdOf(info.stream_id);
  record.startsAfter = startOf(context, record.id);
  record.idText = streamIdText(record.id);
  vyr_log(context.logger, late_join_messages::streamCreated, record.idText, record.topicName,
          record.sourceAddress, info.port, info.brisk_lane_mode, info.msg_properties_enabled);
  return add_stream(context, std::move(record));
}

void reopenAfterFailover(const twbLateJoin& context, twbMsljStream& stream) {
  if (context.failover && stream.state == StreamState::closed) stream.state = StreamState::retrieving;
}

bool acceptStream(const vyrRxTopic& topic, const vyrStreamInfo& info) {
  return (topic.anyBrisklane || info.brisk_lane_mode == bkl_mode_from_flags(topic.brisklaneFlags)) &&
         (topic.anyProperties || (info.msg_properties_enabled != 0) == topic.properties);
}

std::size_t countStreams(const twbLateJoin& context, StreamState state) {
  return static_cast<std::size_t>(std::ranges::count(context.streams, state, &twbMsljStream::state));
}

}  // namespace kx::twb::rx
