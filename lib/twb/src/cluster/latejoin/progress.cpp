#include "lib/twb/src/cluster/latejoin/progress.h"

#include "lib/twb/src/cluster/latejoin/context.h"

namespace kx::twb::rx {
namespace {

// No packet comes that late, and packet numbers wrap.
constexpr std::int32_t packetsUntilStoreIsForgotten = 1000000;

void removeUpTo(vyrPacket& packet, std::uint64_t last) {
  if (firstMessageOf(packet) <= last)
    removeMessages(packet, [last](const vyrMessage& message) { return message.msg_sqn <= last; });
}

}  // namespace

bool hasTransmittersNumbers(const twbLateJoin& context, const vyrPacket& live) {
  return context.failover || (context.topic.numbersByStream() && live.stream_info->has_msg_numbers != 0);
}

// New is what lies behind
// - on an ordinary topic: the last stored packet, or in that packet the last stored message;
// - on a failover topic: the last stored message of all streams;
// - on both: the message that a start position names.
// The packet number comes first, since a store that was started again may count the messages anew. Live
// deliveries do not count: an unordered topic has them in any order.
bool keepWhatIsNew(twbLateJoin& context, twbMsljStream& stream, vyrPacket& packet) {
  Progress& progress = context.progressOf(stream);
  const bool isStored = &packet == &context.assembly.copy.packet;
  const bool comparable = isStored || hasTransmittersNumbers(context, packet);
  if (progress.stored) {
    const std::int32_t distance =
        context.failover ? 0 : SequenceNumber{packet.first_sqn} - progress.stored->packet;
    if (distance < 0 || (distance == 0 && !comparable)) return false;
    if (distance == 0) removeUpTo(packet, progress.stored->message);
    if (distance > packetsUntilStoreIsForgotten) progress.stored.reset();
  }
  if (progress.start && comparable) removeUpTo(packet, *progress.start);
  return packet.msg_count > 0;
}

bool isNext(const twbLateJoin& context, const Progress& progress, const vyrPacket& packet) {
  return hasTransmittersNumbers(context, packet) && firstMessageOf(packet) <= progress.lastMessage + 1;
}

void noteStored(twbLateJoin& context, twbMsljStream& stream, const vyrPacket& stored) {
  Progress& progress = context.progressOf(stream);
  progress.missing += progress.missingBefore(firstMessageOf(stored));
  progress.lastMessage = lastMessageOf(stored);
  progress.stored = {{stored.first_sqn}, progress.lastMessage};
}

}  // namespace kx::twb::rx
