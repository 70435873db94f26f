// The table of an instance's streams, their end, and the list of those that are rejected.
#pragma once

#include <optional>

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

// ---- The table ----

// Takes the table's shared hold for a moment. The stream may be removed before its lock is had.
StreamRef find_stream(VyrRxInstance& instance, std::uint64_t id);

// These two need the table's exclusive hold. The second also needs a stream that was withdrawn from delivery.
void stream_hash_add(VyrRxInstance& instance, const StreamRef& stream);
void remove_stream_from_instance(VyrRxInstance& instance, const vyrRxStream& stream);

// Gives back all that a removed stream holds, and tells a unicast transmitter.
void free_stream(VyrRxInstance& instance, vyrRxStream& stream);

// ---- Under the stream lock ----

// The stream drops its packets from now on, and is soon removed and rejected. A reason is told as an event.
void kill_stream(VyrRxInstance& instance, vyrRxStream& stream, const char* reason);

// Decides anew whether the stream's holes are asked for.
void refresh_stream_response_mark(VyrRxInstance& instance, vyrRxStream& stream);

// Takes a trail that lies ahead. True when it has passed packets that were not delivered yet.
bool raiseTrail(const VyrRxInstance& instance, vyrRxStream& stream, SequenceNumber trail);

// Nothing that the stream lacks will come any more.
void giveRepairsUp(vyrRxStream& stream);

// Throws the unfinished messages away for which `goes` is true.
template <typename Condition>
void discardUnfinished(const VyrRxInstance& instance, vyrRxStream& stream, Condition goes);

// ---- Rejected streams ----

// The sender's address and port, as the list keeps them.
std::uint64_t sourceKeyOf(const SocketAddress& sender);

// Also notes that the id or key was heard again.
bool isRejected(VyrRxInstance& instance, std::uint64_t key);

// With a count of flushes, nothing is rejected when the list was flushed since that count was read.
void reject_stream(VyrRxInstance& instance, std::uint64_t key, std::optional<std::uint32_t> flushes = {});
std::uint32_t rejectionFlushes(VyrRxInstance& instance);

// Gives every rejected stream a new chance.
void flush_rejected_streams(VyrRxInstance& instance, const char* caller);
void expireRejections(VyrRxInstance& instance, std::uint64_t now);
std::int32_t rejectedCount(VyrRxInstance& instance);

std::string streamIdText(std::uint64_t id);

void logDiscarded(const VyrRxInstance& instance, const vyrRxStream& stream, const Reassembly& message);

template <typename Condition>
void discardUnfinished(const VyrRxInstance& instance, vyrRxStream& stream, Condition goes) {
  std::erase_if(stream.fragments, [&](const Reassembly& message) {
    const bool discarded = goes(message);
    if (discarded) logDiscarded(instance, stream, message);
    return discarded;
  });
  stream.unfinishedMessages = stream.fragments.size();
}

}  // namespace kx::twb::rx
