/*
 * Decides when a closing topic's stream has ended and which SPM may tell of it with FIN.
 * lookForSubmitters must first have found the topic lock free after `accepting` went false. Once
 * nothing is pending and the accepted messages have left too, takeFin can settle the matter, and
 * owesItsEnd stops asking. They share sender.end, which the send lock guards.
 */
#include "lib/twb/src/transmitter/stream_end.h"

#include <algorithm>

#include "lib/twb/src/transmitter/tcp_destinations.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

bool isAtEnd(const vyrTxTopic& topic) {
  return topic.sender.end.submittersAreOut && topic.pending.size == 0 && allHasLeft(topic);
}

bool isFirstForSomebody(vyrTxTopic& topic) {
  return topic.sender.spmSequence == 1 ||
         std::ranges::any_of(topic.destinations.list, [&topic](const DestinationPtr& destination) {
           return awaitsFirstPacket(topic, *destination);
         });
}

}  // namespace

bool allHasLeft(const vyrTxTopic& topic) {
  // Where batches are held, messages in the open packet count as gone: with nextMessage 10, first
  // unsent 7 and 3 open, 7 + 3 >= 10 holds. Otherwise the same numbers give false.
  const int held = topic.holdsBatches() ? topic.packer.openMessages.load() : 0;
  const std::uint64_t accepted = topic.packer.nextMessage;
  return topic.sender.firstUnsentMessage + static_cast<std::uint64_t>(held) >= accepted;
}

void lookForSubmitters(vyrTxTopic& topic) {
  if (awaitsSubmitters(topic))
    topic.sender.end.submittersAreOut = std::unique_lock(topic.packer.lock, std::try_to_lock).owns_lock();
}

bool awaitsSubmitters(const vyrTxTopic& topic) {
  return !topic.accepting && !topic.sender.end.submittersAreOut;
}

bool owesItsEnd(const vyrTxTopic& topic) {
  return !topic.sender.end.told && isAtEnd(topic);
}

// Without late join, receivers refuse a stream that begins with its end. And a unicast receiver that has not
// taken the stream yet may still be owed the history.
bool takeFin(vyrTxTopic& topic) {
  if (!isAtEnd(topic)) return false;
  const bool isFirst = isFirstForSomebody(topic);
  // `told` stays false here, so the SPM marked as due gets its own chance to carry FIN.
  if (isFirst) topic.heartbeat.spmDue = true;
  topic.sender.end.told = !isFirst;
  return !isFirst && !(topic.inHandshake() && topic.history.size > 0);
}

bool mayHearOfEnd(vyrTxTopic& topic, const Destination& destination) {
  return !awaitsFirstPacket(topic, destination);
}

}  // namespace kx::twb::tx
