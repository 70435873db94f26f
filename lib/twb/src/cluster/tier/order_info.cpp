/*
 * Writes and reads the order block that stands in front of a message's data. For writing, a
 * total-order leader puts the records of its ring that the topic has not carried yet behind a
 * fixed head, and the topic's buffer grows when they need more room. For reading, the
 * acknowledgement in the head first trims the receiver's ring, then the entries are appended, and
 * the message is moved past its block. Writing runs under the tier's section, reading under the
 * lock of the receiver's ring.
 */
#include "lib/twb/src/cluster/tier/order_info.h"

#include <algorithm>

#include "lib/twb/src/cluster/tier/handles.h"
#include "lib/twb/src/packets/packet_reader.h"
#include "lib/twb/src/packets/packet_writer.h"

namespace kx::twb::tier {
namespace {

// Three u32 make 12; u16, u64 and u32 make 14, without padding. Both change with the fields
// written and read below.
constexpr std::size_t blockHeadLength = 12, entryLength = 14;

struct BlockHead {
  SequenceNumber oi_msg_sqn, oi_last_ack;
  std::uint32_t order_info_len = 0;
};

// ---- Writing ----

// Places in the leader's ring, counted from its oldest record.
struct Stretch {
  std::size_t begin = 0, end = 0;
};

// What the topic has not carried yet. Where the leader has let go of that place, it begins at the oldest.
Stretch unwritten(const Ring<LeaderRecord>& records, const std::optional<OrderIterator>& iterator) {
  Stretch stretch;
  // The iterator holds a running number, not a place, so it stays right when old records leave the
  // ring. With the oldest record at 100 and next at 103, begin is 3.
  if (iterator && iterator->next.after(records.firstNumber()))
    stretch.begin = static_cast<std::size_t>(iterator->next - records.firstNumber());
  stretch.end = stretch.begin;
  while (stretch.end < records.size() && records[stretch.end].topicId != noTopicId) ++stretch.end;
  return stretch;
}

bool continues(const LeaderRecord& record, const LeaderRecord& earlier) {
  return record.topicId == earlier.topicId && record.sequence == earlier.sequence &&
         record.firstId == earlier.lastId + 1 && !earlier.explicitCount;
}

// Gives the length that the entries need, whether they fit or not.
std::size_t writeEntries(WritableBytes buffer, const Ring<LeaderRecord>& records, Stretch stretch) {
  PacketWriter out(buffer, blockHeadLength);
  std::size_t length = 0;
  for (std::size_t place = stretch.begin; place < stretch.end; length += entryLength) {
    out.u16(records[place].topicId);
    out.u64(records[place].firstId);
    std::uint32_t count = 0;
    // Records 10 to 14 and 15 to 19 of one topic and sequence give 5, then 5 + 19 - 15 + 1 = 10,
    // in a single entry.
    do {
      const LeaderRecord& record = records[place++];
      count = record.explicitCount.value_or(count + record.lastId - record.firstId + 1);
    } while (place < stretch.end && continues(records[place], records[place - 1]));
    out.u32(count);
  }
  return length;
}

// Doubles up to the limit: 600000 bytes under a limit of 1048576 become 1048576. A size of 0 would
// stay 0, so the buffer must not be empty; paxtTierWriteOrderInfo turns such a topic away first.
bool enlarge(const PaxtTier& tier, std::vector<std::uint8_t>& buffer) {
  const std::size_t size = std::min(2 * buffer.size(), tier.orderingMemory);
  try {
    buffer.resize(size);
    return true;
  } catch (const std::bad_alloc&) {
    logAllocationFailure(tier.logger, "paxtTierWriteOrderInfo", size);
    return false;
  }
}

// Gives their length. When they do not fit that is 0, and they are still to be carried.
std::size_t writeLeadersEntries(PaxtTier& tier, PaxtTransmitter& topic, const BlockHead& head) {
  Ring<LeaderRecord>& records = tier.leaderState->records;
  std::vector<std::uint8_t>& buffer = topic.orderingBuffer;
  const Stretch stretch = unwritten(records, topic.iterator);
  if (stretch.begin == stretch.end) return 0;

  std::size_t length;
  // After the buffer has grown, writing starts again from the first entry. Three entries need 12 +
  // 42 = 54 bytes.
  while (blockHeadLength + (length = writeEntries(buffer, records, stretch)) > buffer.size()) {
    if (buffer.size() >= tier.orderingMemory) {
      vyr_log(tier.logger, says::orderingBufferTooSmall, buffer.size(), stretch.end - stretch.begin,
              tier.orderingMemory, head.oi_msg_sqn, head.oi_last_ack);
      return 0;
    }
    if (!enlarge(tier, buffer)) return 0;
  }
  // Reached only when all entries fit. The returns of 0 above leave the iterator alone, so the
  // next call begins at the same record.
  LeaderRecord& last = records[stretch.end - 1];
  last.sent = true;
  topic.iterator = {last.sequence, records.firstNumber() + static_cast<std::int64_t>(stretch.end)};
  return length;
}

// ---- Reading. With the lock of the topic's ring ----

void takeAcknowledgement(const PaxtTier& tier, PaxtReceiver& topic, const BlockHead& head) {
  OrderInfoRing& ring = topic.orderInfo;
  const auto warn = [&](const LogMessage& warning) {
    vyr_log(tier.logger, warning, topic.topicId.load(), topic.name, tier.index, head.oi_msg_sqn,
            head.oi_last_ack, ring.lastAck, ring.entries.size());
  };
  if (!head.oi_last_ack.before(head.oi_msg_sqn)) warn(says::blockNumberNotValid);
  if (head.oi_last_ack.before(ring.lastAck)) warn(says::blockAckNotValid);
  // An equal or older acknowledgement trims nothing, so lastAck moves only forward here.
  if (!head.oi_last_ack.after(ring.lastAck)) return;
  ring.entries.trim(head.oi_last_ack);
  ring.lastAck = head.oi_last_ack;
}

void addEntry(const PaxtTier& tier, PaxtReceiver& topic, const OrderEntry& entry) {
  Ring<OrderEntry>& entries = topic.orderInfo.entries;
  if (entries.push(entry)) return;
  if (entries.empty())
    return vyr_log(tier.logger, says::ringHasNoRoom, topic.name, tier.index, entries.size());

  const OrderEntry oldest = entries.pop();
  vyr_log(tier.logger, says::oldestEntryDropped, topic.name, oldest.topicId, tier.index, oldest.firstId,
          oldest.sequence);
  if (!entries.push(entry))
    vyr_log(tier.logger, says::entryNotAdded, topic.name, tier.index, entry.topicId, entry.firstId,
            entry.sequence, entries.size());
}

}  // namespace

int paxtTierWriteOrderInfo(PaxtTransmitter* topic, const void** block, std::int32_t* length, int* error) {
  if (topic == nullptr || block == nullptr || length == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  PaxtTier* tier = paxt_check_instance(topic->tierIndex, WhenStopping::accept, error);
  if (tier == nullptr) return VYR_FAILURE;
  const TierHold hold(tier->section);
  if (topic->orderingBuffer.empty()) return fail(error, VYR_ERR_BAD_PARAMETER);

  const OrderNumbers& numbers = tier->order;
  // The tier's own number is not advanced here, so calling again before it moves gives the same
  // oi_msg_sqn.
  BlockHead head{numbers.message + 1,
                 tier->leaderStateFlag ? numbers.lastAckWithLeaderState : numbers.lastAck};
  if (tier->isToLeader() && tier->leaderState)
    head.order_info_len = static_cast<std::uint32_t>(writeLeadersEntries(*tier, *topic, head));
  // The head goes in last because its length is known only after the entries are written. The
  // buffer's address is also taken after them, as growing may have moved it.
  PacketWriter out(topic->orderingBuffer);
  out.u32(head.oi_msg_sqn.value);
  out.u32(head.oi_last_ack.value);
  out.u32(head.order_info_len);
  *block = topic->orderingBuffer.data();
  *length = static_cast<std::int32_t>(blockHeadLength + head.order_info_len);
  return VYR_SUCCESS;
}

bool paxt_process_msg_order_info(PaxtReceiver& topic, vyrMessage& message) {
  const PaxtTier* tier = paxt_check_instance(topic.tierIndex, WhenStopping::accept, nullptr);
  if (tier == nullptr) return false;
  PacketReader in({static_cast<const std::uint8_t*>(message.data), message.length});
  // Braces evaluate their items from left to right, which keeps the reads in wire order; the
  // arguments of an ordinary call would not. The entries below rely on the same rule.
  const BlockHead head{{in.u32()}, {in.u32()}, in.u32()};
  PacketReader entries(in.bytes(head.order_info_len));

  const std::lock_guard hold(topic.orderInfo.lock);
  // Nothing has been changed yet when a block is refused. An entry length of 28 is two entries; 30
  // is damaged.
  if (!in.ok() || head.order_info_len % entryLength != 0) {
    vyr_log(tier->logger, says::blockDamaged, topic.name, tier->index, message.msg_sqn, message.length,
            head.order_info_len, head.oi_msg_sqn, head.oi_last_ack, topic.orderInfo.lastAck);
    return false;
  }
  // Comes before the entries, so that what it trims can make room for them.
  takeAcknowledgement(*tier, topic, head);
  while (entries.remaining() > 0)
    addEntry(*tier, topic, {head.oi_msg_sqn, entries.u16(), entries.u64(), entries.u32()});

  // Counts the head too: 40 for two entries. A second call for the same message would take its
  // data for a block.
  message.order_info_length = static_cast<std::uint32_t>(in.position());
  message.length -= message.order_info_length;
  message.data = in.rest().data();
  return true;
}

// Messages ahead of a refused one are already moved past their blocks, and their entries stay in
// the ring.
bool readOrderInfo(PaxtReceiver& topic, vyrPacket& packet) {
  return !topic.has_ordering_info ||
         std::ranges::all_of(std::span(packet.messages, packet.msg_count), [&](vyrMessage& message) {
           return paxt_process_msg_order_info(topic, message);
         });
}

int paxtRxProcessOrderInfo(PaxtReceiver& topic, vyrPacket& packet) {
  if (!readOrderInfo(topic, packet)) return VYR_FAILURE;
  if (topic.has_filter) {
    // Filtering comes after reading, since a message that is dropped may still carry order. The
    // rest keep their sequence: selected values 1, 0, 1, 1, 0 leave three messages.
    const auto dropped =
        std::ranges::remove(std::span(packet.messages, packet.msg_count), 0, &vyrMessage::selected);
    packet.msg_count -= static_cast<std::int32_t>(dropped.size());
  }
  return VYR_SUCCESS;
}

void forgetOrderInfo(PaxtReceiver& topic) {
  OrderInfoRing& ring = topic.orderInfo;
  const std::lock_guard hold(ring.lock);
  while (!ring.entries.empty()) ring.entries.pop();
  ring.lastAck = {};
}

}  // namespace kx::twb::tier
