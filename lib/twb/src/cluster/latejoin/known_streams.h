// The streams that a late join knows. All of this needs the context lock.
#pragma once

#include "lib/twb/src/cluster/latejoin/context.h"

namespace kx::twb::rx {

inline std::uint64_t streamIdOf(const std::uint8_t (&bytes)[8]) {
  return std::bit_cast<std::uint64_t>(bytes);
}

// How long a stream may give no sign on the network, once the store has caught up. Only tests change it.
inline constinit std::atomic<std::int32_t> patienceMilli{60000};

// Makes the records of the streams and of the topic that the start positions name.
void expectStreams(twbLateJoin& context);

// Null for an unknown one.
twbMsljStream* mslj_find_stream(twbLateJoin& context, std::uint64_t id);

// Gives the known one, if there is one.
twbMsljStream& add_stream(twbLateJoin& context, std::uint64_t id);

// For a stream's first message. Copies the texts, which may be null.
twbMsljStream& createStreamInfo(twbLateJoin& context, const vyrStreamInfo& info);

// Whether the retrieval must go on, at a keep-alive. A failover topic that begins at a position of its own
// waits for its first live message, which may come from a stream that nobody knows yet.
bool awaitsStreams(const twbLateJoin& context);

// For a stream that has brought new messages. On a failover topic the store also closes one that has only
// become a backup, and that may be the primary again.
void reopenAfterFailover(const twbLateJoin& context, twbMsljStream& stream);

// Whether the receiver would take such a stream for the topic.
bool acceptStream(const vyrRxTopic& topic, const vyrStreamInfo& info);

std::size_t countStreams(const twbLateJoin& context, StreamState state);

}  // namespace kx::twb::rx
