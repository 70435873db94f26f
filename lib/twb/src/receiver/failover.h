// The rules of failover topics. A primary and its backups give the same messages the same numbers, but pack
// them as they like. The topic delivers each number once, from the stream that brings it first.
#pragma once

#include <span>

#include "lib/twb/src/receiver/arrival.h"
#include "lib/twb/src/receiver/join_point.h"

namespace kx::twb::rx {

// ---- Where does a stream begin? ----
//
// The join point is only a guess: a backup has followed another stream, and histories are packed unevenly. So
// the stream looks at its first packet before it delivers it. When the topic expects an earlier message, and
// the transmitter may still have it, the stream goes back and looks again, until it is in time or at the
// transmitter's trail. What it gets twice is dropped as a duplicate. Until then it acknowledges nothing by
// receipt. A gap that remains may lie in what other streams have received, so that is delivered first.

// None where a stream of a failover topic begins like any other.
std::optional<JoinPoint> joinFailover(const ReceivedPacket& packet, int feedbackMode,
                                      const JoinWishes& wishes);

// For a new stream. `trail` is its transmitter's.
void leaveBeginningOpen(vyrRxStream& stream, SequenceNumber trail);

// With the topic's operation lock, and no other. False while the stream waits for its first packet.
bool findBeginning(VyrRxInstance& instance, vyrRxStream& stream);

// For the NAKGenerator, with the list of all streams and no lock. True while a stream waits for the others to
// deliver what they hold of the gap before it.
bool letsOthersGoFirst(VyrRxInstance& instance, vyrRxStream& stream, std::span<const StreamRef> streams);

// These two need the stream lock. Only a primary sends data, whether or not its SPM has said so yet.
void takeFirstFailoverData(const Arrival& arrival, vyrRxStream& stream);
void becomePrimaryBySpm(VyrRxInstance& instance, vyrRxStream& stream);

// ---- What may it acknowledge? Under the stream lock ----

// A packet whose messages came by another stream is acknowledged once the topic has delivered them. Until
// then the stream keeps such points, at most 256.
void note_failover_ack_point(VyrRxInstance& instance, vyrRxStream& stream, AckPoint point);
void release_failover_ack_points(VyrRxInstance& instance, vyrRxStream& stream);

// What an SPM says of its stream's message numbers.
void takeAckPoints(VyrRxInstance& instance, vyrRxStream& stream, const ReceivedPacket& spm);
// After each SPM of a backup.
void followAsBackup(VyrRxInstance& instance, vyrRxStream& stream);

// ---- When may it go? ----

// Under the stream lock. True once its transmitter may have died: a successor may have what is missing, so
// nothing is given up by retries until awaitsOthers decides.
bool leavesHolesOpen(const RxAdvanced& settings, const vyrRxStream& stream, std::uint64_t now);

// Also for the NAKGenerator. True for a stream that has timed out and still holds messages, while another
// stream of its topic may bring some, too: then it hands out only what the topic has reached, or what nobody
// will bring. Alone, it delivers its rest, and the gaps are told.
bool awaitsOthers(VyrRxInstance& instance, vyrRxStream& stream, std::span<const StreamRef> streams);

// ---- What does it deliver? With the topic's operation lock, and no other ----

// No stream brought the messages between the last that was delivered and `first`.
void passFailoverGap(VyrRxInstance& instance, vyrRxStream& stream, std::uint64_t first);

// How many of a packet's leading messages another stream has delivered.
std::size_t duplicatesAmong(const vyrRxTopic& topic, std::uint64_t first, std::size_t count);
void noteDuplicatePacket(VyrRxInstance& instance, vyrRxStream& stream, AckPoint point);
void logFirstAfterFailover(const VyrRxInstance& instance, vyrRxStream& stream);

}  // namespace kx::twb::rx
