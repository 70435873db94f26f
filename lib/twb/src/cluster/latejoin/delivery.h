// The late join's calls of the application. All of this needs the context lock, and a stopped context calls
// nobody.
#pragma once

#include "lib/twb/src/cluster/latejoin/context.h"

namespace kx::twb::rx {

// ---- Packets. Each is followed by its position ----

// `taken` is `live` or empty. Announces the stream first, if nothing has yet.
void deliverLiveData(twbLateJoin& context, twbMsljStream& stream, vyrPacket& live, TakenPacket taken);

// What the topic's filters let through of the assembled packet.
void deliver_stored_packet(twbLateJoin& context);

void recordPosition(twbLateJoin& context, std::uint64_t stream, std::uint64_t message, std::int64_t time = 0);

// ---- Events ----

void deliverEvent(twbLateJoin& context, const vyrEvent& event);
void raiseEvent(twbLateJoin& context, vyrEvent event, int type, EventParameters parameters);

// VYR_NEW_SOURCE and VYR_FIRST_MESSAGE, once for a stream.
void announce_stream(twbLateJoin& context, twbMsljStream& stream, std::uint64_t firstMessage);

// VYR_MSLJ_GOING_LIVE, and before it VYR_MESSAGE_LOSS for what neither the store nor live reception has. The
// packet may be null.
void raiseLiveEvent(twbLateJoin& context, twbMsljStream& stream, const vyrPacket* firstLive);
void raiseLiveEventHA(twbLateJoin& context, const vyrPacket* firstLive);

}  // namespace kx::twb::rx
