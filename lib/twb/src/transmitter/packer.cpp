#include "lib/twb/src/transmitter/packer.h"

#include <algorithm>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/message_content.h"
#include "lib/twb/src/transmitter/packet_building.h"
#include "lib/twb/src/transmitter/send_pass.h"
#include "lib/twb/src/transmitter/topic.h"
#include "lib/twb/src/transmitter/trimming.h"

namespace kx::twb::tx {
namespace {

constexpr int traceSubmitToPending = 520;
constexpr int tracePackMessage = 521;
constexpr std::int64_t unusedBehindPiece = 2;

// ---- Packets ----

std::int64_t pieceCapacityOf(const vyrTxTopic& topic) {
  return pieceCapacity(topic.instance.config.PacketSizeBytes, topic.packer.head.size());
}

bool fitsBehind(const vyrTxTopic& topic, std::size_t used, std::int64_t size) {
  return static_cast<std::int64_t>(used + batchedLengthWord) + size <= topic.instance.config.PacketSizeBytes;
}

bool fitsOpenPacket(const vyrTxTopic& topic, std::int64_t size) {
  const Packer& packer = topic.packer;
  return !packer.rebuildHead && packer.openMessages < mostBatchedMessages &&
         fitsBehind(topic, packer.open->length, size);
}

// The pending queue's limit holds submitters back, so the pool's limit may be passed.
PacketPtr get_packet_buffer(vyrTxTopic& topic) {
  PacketMemory& memory = topic.instance.memory;
  PoolState state = PoolState::normal;
  PacketPtr packet = takePacket(*memory.packets, whateverTheLimit, &state);
  memory.alert.store(state, std::memory_order_relaxed);
  if (state != PoolState::normal) {
    if (!isBehindTrimGeneration(topic)) adapt_history_size(topic.instance);
    schedule_tx_topic_fireout(topic);
  }
  return packet;
}

// Leaves the packet's length behind the payload head.
void fill_packet_header(const vyrTxTopic& topic, Packet& packet) {
  const Packer& packer = topic.packer;
  PacketWriter(packet.room()).bytes(packer.head);
  packet.length = static_cast<std::uint32_t>(packer.head.size() + payloadHeadLength);
  packet.layout = packer.layout;
  packet.firstMessage = packer.nextMessage;
  if (packet.layout.messageInfo == 0) return;
  PacketWriter info(packet.room(), packet.layout.messageInfo);
  info.u64(topic.history.oldestMessage);
  info.u64(packet.firstMessage);
  info.u8(static_cast<std::uint8_t>(topic.reliability));
}

void askForFastAck(Packet& packet) {
  if (packet.layout.fastAck != 0) PacketWriter(packet.room(), packet.layout.fastAck).u8(1);
}

PayloadFormat formatOf(const vyrTxTopicParameters& given) {
  if (given.enable_msg_properties != 0) return PayloadFormat::properties;
  return given.brisk_lane_mode != VYR_BKL_MODE_DISABLED ? PayloadFormat::brisklane : PayloadFormat::plain;
}

// Gives the packet its number. From here on it must be handed on, whatever happens.
void finishPacket(vyrTxTopic& topic, Packet& packet, int messages, FragmentFlag flag) {
  Packer& packer = topic.packer;
  const bool endsMessages = flag == FragmentFlag::batch || flag == FragmentFlag::last;
  packet.sequence = packer.lastSequence.load() + 1;
  packet.nextMessage = packet.firstMessage + static_cast<std::uint64_t>(endsMessages ? messages : 0);
  packer.lastSequence.store(packet.sequence, std::memory_order_release);
  topic.counters.messages += packet.nextMessage - packet.firstMessage;

  PacketWriter header(packet.bytes(), tsduLengthOffset);
  header.u16(static_cast<std::uint16_t>(packet.length - packer.head.size()));
  header.u32(packet.sequence.value);
  if (packet.layout.join != 0) header.at(packet.layout.join).u32(joinNumber(topic)->value);
  PacketWriter payload = header.at(packer.head.size());
  payload.u8(static_cast<std::uint8_t>(formatOf(topic.given())));
  payload.u16(static_cast<std::uint16_t>(messages));
  payload.u8(static_cast<std::uint8_t>(flag));
  noteClosedPacket(topic, packet, messages);
}

// A reliable packet whose direct send fails can be repaired, like one whose queued send fails.
int handOn(vyrTxTopic& topic, PacketPtr packet, DueEvents& events) {
  const DirectSend direct =
      topic.sendsDirectly() ? place_in_history(topic, packet, events) : DirectSend::notNow;
  if (direct == DirectSend::notNow) {
    appendPending(topic.pending, std::move(packet));
    scheduleForData(topic);
  }
  if (topic.closed) return VYR_ERR_INTERRUPTED;  // perhaps while it waited for tokens
  return direct == DirectSend::failed && !topic.reliable ? VYR_ERR_PACKET_SEND : 0;
}

RoomWait waitForRoom(vyrTxTopic& topic, const PackRequest& request) {
  return request.mayWait ? wait_for_pending_room(topic) : RoomWait::room;
}

// ---- Batches ----

PacketPtr finishBatch(vyrTxTopic& topic) {
  const OperationTrace trace(traceSubmitToPending);
  Packer& packer = topic.packer;
  finishPacket(topic, *packer.open, packer.openMessages.exchange(0), FragmentFlag::batch);
  if (const double batchTime = packer.batchTime; batchTime > 0) {
    const double now = vyr_time_now();
    topic.instance.nextFlush = now + topic.instance.settings.minBatchingSeconds();
    packer.nextFlush = now + batchTime;
  }
  return std::move(packer.open);
}

bool leavesAtOnce(const vyrTxTopic& topic, const PackRequest& request) {
  const bool backupWithoutFastAck = topic.isBackup() && topic.given().fast_ack_notification == 0;
  return (request.fastAck || topic.sendsDirectly()) && !backupWithoutFastAck;
}

int addToBatch(vyrTxTopic& topic, const PackRequest& request, SequenceNumber& last) {
  Packer& packer = topic.packer;
  if (packer.open == nullptr) {
    packer.open = get_packet_buffer(topic);
    if (packer.open == nullptr) return VYR_ERR_MEMORY;
    fill_packet_header(topic, *packer.open);
    packer.open->submitTime = takeLatencySample(topic);
  }
  PacketWriter out(packer.open->room(), packer.open->length);
  out.u16(static_cast<std::uint16_t>(request.content.size()));
  writeContentHead(out, request.content);
  MessageData(request.content.data).copyTo(out, request.content.data.size());
  packer.open->length = static_cast<std::uint32_t>(out.position());
  packer.nextMessage.store(packer.nextMessage + 1, std::memory_order_relaxed);
  ++packer.openMessages;
  last = packer.lastSequence.load() + 1;
  if (!leavesAtOnce(topic, request)) return 0;

  askForFastAck(*packer.open);
  if (const int error = handOn(topic, finishBatch(topic), request.events)) return error;
  // The message is in the queue now: only a close can still keep it from leaving.
  return topic.pending.size > 0 && waitForRoom(topic, request) == RoomWait::closed ? VYR_ERR_INTERRUPTED : 0;
}

// ---- Pieces ----

// A message whose head does not fit a piece has that head written out beforehand.
struct Pieces {
  const MessageContent& content;
  MessageData longHead;
  MessageData data = content.data;
  std::int64_t offset = 0;

  void writeNext(PacketWriter& out, std::int64_t length) {
    const std::size_t start = out.position();
    if (offset == 0 && longHead.size() == 0) writeContentHead(out, content);
    longHead.copyTo(out, std::min(length, longHead.size()));
    data.copyTo(out, length - static_cast<std::int64_t>(out.position() - start));
    offset += length;
  }
};

int pack_message(vyrTxTopic& topic, const PackRequest& request, Bytes longHead, SequenceNumber& last) {
  OperationTrace trace(tracePackMessage);
  Packer& packer = topic.packer;
  const std::int64_t total = request.content.size(), capacity = pieceCapacityOf(topic);
  const SequenceNumber first = packer.lastSequence.load() + 1;
  const double submitTime = takeLatencySample(topic);
  VyrPacer pacer;
  if (request.pacingRate > 0) pacer_set_rate(pacer, 1e6 / request.pacingRate);

  for (Pieces pieces{request.content, MessageData(longHead)}; pieces.offset < total;) {
    const std::int64_t offset = pieces.offset, length = std::min(capacity, total - offset);
    if (offset > 0) pacer_spin(pacer, [&topic] { return topic.closed.load(); });
    if (topic.closed || waitForRoom(topic, request) != RoomWait::room) return VYR_ERR_INTERRUPTED;
    PacketPtr piece = get_packet_buffer(topic);
    if (piece == nullptr) return VYR_ERR_QUEUE;

    fill_packet_header(topic, *piece);
    PacketWriter out(piece->room(), piece->length);
    out.u32(first.value);
    out.u32(static_cast<std::uint32_t>(total));
    out.u32(static_cast<std::uint32_t>(offset));
    out.u16(static_cast<std::uint16_t>(length));
    pieces.writeNext(out, length);
    piece->length = static_cast<std::uint32_t>(out.position());
    piece->submitTime = submitTime;

    const FragmentFlag flag = pieces.offset == total ? FragmentFlag::last
                              : offset == 0          ? FragmentFlag::first
                                                     : FragmentFlag::middle;
    if (flag != FragmentFlag::first) piece->layout.timestamp = 0;  // the times travel once
    if (flag == FragmentFlag::last && request.fastAck) askForFastAck(*piece);
    finishPacket(topic, *piece, 1, flag);
    packer.nextMessage = piece->nextMessage;
    if (const int error = handOn(topic, std::move(piece), request.events)) return error;
  }
  last = packer.lastSequence;
  return 0;
}

int large_props_send(vyrTxTopic& topic, const PackRequest& request, SequenceNumber& last) {
  const auto length = static_cast<std::size_t>(request.content.headLength());
  const std::unique_ptr<std::uint8_t[]> head(new (std::nothrow) std::uint8_t[length]);
  if (head == nullptr) {
    logAllocationFailure(topic.logger(), "large_props_send", length);
    return VYR_ERR_MEMORY;
  }
  PacketWriter out({head.get(), length});
  writeContentHead(out, request.content);
  return pack_message(topic, request, out.written(), last);
}

bool batchIsDue(const vyrTxTopic& topic, double now) {
  const VyrTxInstance& instance = topic.instance;
  if (topic.packer.batchTime == 0 || !topic.accepting) return true;
  const double own = topic.packer.nextFlush;
  if (instance.settings.AdaptiveGlobal == 0) return now >= own;
  // The topics take turns, but none waits longer than one round.
  return now >= std::max(own, instance.nextFlush.load()) ||
         now > own + instance.topics.count * instance.settings.minBatchingSeconds();
}

}  // namespace

std::int64_t pieceCapacity(std::int32_t packetSize, std::size_t headLength) {
  return packetSize - static_cast<std::int64_t>(headLength + payloadHeadLength + pieceHeadLength) -
         unusedBehindPiece;
}

int checkRoomWithoutWaiting(vyrTxTopic& topic, const PackRequest& request) {
  const std::int64_t limit = topic.instance.memory.MaxPendingStreamPackets, pending = topic.pending.size;
  const std::int64_t size = request.content.size();
  std::int64_t packets = size / pieceCapacityOf(topic) + 1;
  if (pending + packets <= limit) return 0;
  if (topic.packer.open == nullptr || fitsOpenPacket(topic, size)) --packets;
  if (leavesAtOnce(topic, request)) ++packets;
  if (packets == 0 || pending + packets <= limit) return 0;
  return packets > limit ? VYR_ERR_MESSAGE_TOO_LARGE : VYR_ERR_WOULD_BLOCK;
}

int addMessage(vyrTxTopic& topic, const PackRequest& request, SequenceNumber& last) {
  Packer& packer = topic.packer;
  const std::int64_t size = request.content.size();
  if (packer.open != nullptr && !fitsOpenPacket(topic, size)) {
    if (const int error = handOn(topic, finishBatch(topic), request.events)) return error;
  }
  if (packer.open == nullptr) {
    if (waitForRoom(topic, request) != RoomWait::room) return VYR_ERR_INTERRUPTED;
    if (packer.rebuildHead && packer.rebuildHead.exchange(false)) build_odata_options(topic);
  }
  if (fitsBehind(topic, packer.head.size() + payloadHeadLength, size))
    return addToBatch(topic, request, last);
  if (request.content.headLength() > pieceCapacityOf(topic)) return large_props_send(topic, request, last);
  return pack_message(topic, request, {}, last);
}

void submit_to_pending_queue(vyrTxTopic& topic) {
  if (topic.packer.open != nullptr) appendPending(topic.pending, finishBatch(topic));
}

bool close_batch_if_due(vyrTxTopic& topic, double now) {
  if (!batchIsDue(topic, now)) {
    ++topic.counters.batchesNotDue;
    return false;
  }
  const std::unique_lock hold(topic.packer.lock, std::try_to_lock);
  if (!hold) {
    ++topic.counters.batchesLocked;
    return false;
  }
  submit_to_pending_queue(topic);
  ++topic.counters.batchesClosed;
  return true;
}

}  // namespace kx::twb::tx
