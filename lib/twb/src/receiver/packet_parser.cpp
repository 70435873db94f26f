// Every kind of topic takes the same steps: read, number, filter, hand over. The kinds differ only in how
// they number (here) and where the result goes (hand_over.cpp).
#include "lib/twb/src/receiver/packet_parser.h"

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/receiver/delivery.h"
#include "lib/twb/src/receiver/failover.h"
#include "lib/twb/src/receiver/hand_over.h"
#include "lib/twb/src/receiver/latency.h"
#include "lib/twb/src/receiver/message_filter.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/streams.h"

namespace kx::twb::rx {
namespace {

// How far the guessed end of an unfinished message must lie behind the trail.
constexpr std::int64_t slackAtNextPiece = 10, slackAtSweep = 64;

constexpr std::size_t labelLength = 4;

// The packet that is being delivered.
struct Parse {
  VyrRxInstance& instance;
  vyrRxStream& stream;
  vyrRxTopic& topic;
  SequenceNumber sequence;
  std::uint64_t first;  // the number of its first message
};

// ---- Numbers ----

std::uint64_t firstNumberOf(vyrRxStream& stream, const vyrRxPacket& buffer) {
  const vyrRxTopic& topic = *stream.topic;
  if (topic.isFailover()) return buffer.firstMessage;
  if (!topic.numbersByStream()) return topic.nextMessage;
  if (buffer.numbered) stream.nextMessage = buffer.firstMessage;
  return stream.nextMessage;
}

// Messages that the filter drops use up their numbers too.
void useUpNumbers(const Parse& parse, std::size_t count) {
  vyrRxTopic& topic = parse.topic;
  parse.stream.nextMessage = parse.first + count;
  topic.nextMessage =
      topic.isFailover() ? std::max(topic.nextMessage.get(), parse.first + count) : topic.nextMessage + count;
}

// ---- Messages ----

// Fills the topic's own packet with the messages that it wants, and gives the bytes of their headers.
std::size_t select(const Parse& parse, std::span<const MessageParts> messages, std::size_t from) {
  vyrPacket& packet = parse.topic.lent;
  std::size_t headerBytes = 0;
  packet.msg_count = 0;
  const auto filters = parse.topic.holdFilters();
  for (std::size_t index = from; index < messages.size(); ++index) {
    vyrMessage& record = packet.messages[packet.msg_count];
    if (!parse_props(parse.instance, parse.topic, parse.stream.layout, messages[index], record)) continue;
    record.msg_sqn = parse.first + index;
    record.stream_info = &parse.stream.info;
    headerBytes += record.header_length;
    ++packet.msg_count;
  }
  return headerBytes;
}

void countReceived(const Parse& parse, std::size_t count, std::size_t bytes) {
  if (parse.stream.layout.brisklaneMode == VYR_BKL_MODE_LABEL) bytes -= count * labelLength;
  parse.stream.counters.messagesReceived.add(count);
  parse.stream.counters.bytesReceived.add(bytes);
  parse.topic.messagesReceived.add(count);
  parse.topic.hasReceived = true;
}

bool deliverBatch(const Parse& parse, const PayloadHead& head, BufferHold buffer) {
  if (head.count > parse.topic.parts.size()) return false;
  const std::span messages = std::span(parse.topic.parts).first(head.count);
  if (!readBatch(head.rest, parse.stream.layout, messages)) return false;

  const std::size_t duplicates =
      parse.topic.isFailover() ? duplicatesAmong(parse.topic, parse.first, head.count) : 0;
  const std::size_t headerBytes = select(parse, messages, duplicates);
  const bool headersCount = parse.stream.layout.brisklaneMode < VYR_BKL_MODE_BITMAP;
  countReceived(parse, head.count,
                head.rest.size() - head.count * batchedLengthWord - (headersCount ? 0 : headerBytes));
  if (duplicates > 0 && duplicates == head.count) {
    noteDuplicatePacket(parse.instance, parse.stream, {parse.sequence, parse.first + head.count});
    return true;
  }
  if (parse.topic.isFailover()) logFirstAfterFailover(parse.instance, parse.stream);
  useUpNumbers(parse, head.count);
  handOver(parse.instance, parse.stream, std::move(buffer), parse.sequence, parse.sequence);
  return true;
}

// ---- Pieces ----

// With the stream lock. The pieces that a message lacks may have come and wait for their delivery, and a hole
// that is not yet counted as lost may still be filled. Without the message, nothing would tell of its loss.
bool isHopeless(const Reassembly& unfinished, const vyrRxStream& stream, std::int64_t slack) {
  const bool packetsWait = stream.counters.stored.total() != stream.counters.delivered.total();
  return !packetsWait && unfinished.isBehind(earlierOf(stream.trail, stream.window.first()), slack);
}

void discardOthers(const Parse& parse, const Piece& piece) {
  vyrRxStream& stream = parse.stream;
  const auto isOther = [&](const Reassembly& unfinished) {
    return unfinished.firstPacket != piece.firstPacket;
  };
  if (parse.topic.isOrdered()) return discardUnfinished(parse.instance, stream, isOther);
  if (std::ranges::none_of(stream.fragments, isOther)) return;

  const StreamHold hold(stream.lock);
  discardUnfinished(parse.instance, stream, [&](const Reassembly& unfinished) {
    return isOther(unfinished) && isHopeless(unfinished, stream, slackAtNextPiece);
  });
}

bool deliverReassembled(const Parse& parse, Reassembly& whole) {
  MessageParts parts;
  if (!readMessage({whole.buffer->area(), whole.total}, parse.stream.layout, parts)) return false;
  select(parse, {&parts, 1}, 0);
  countReceived(parse, 1, whole.total);
  useUpNumbers(parse, 1);
  noteProcessingTime(parse.instance, parse.topic, *whole.buffer);
  handOver(parse.instance, parse.stream, std::move(whole.buffer), whole.firstPacket,
           whole.firstPacket + (whole.pieces - 1));
  return true;
}

bool process_frag_msg(const Parse& parse, const PayloadHead& head, double receiveTime) {
  vyrRxStream& stream = parse.stream;
  if (head.count != 1) vyr_log(parse.instance.logger, message::badMessageCount, head.count);
  const std::optional<Piece> piece = readPiece(head.rest);
  if (head.count != 1 || !piece) return false;

  discardOthers(parse, *piece);
  if (parse.topic.isFailover() && duplicatesAmong(parse.topic, parse.first, 1) > 0) {
    discardUnfinished(parse.instance, stream, [&](const Reassembly& unfinished) {
      return unfinished.firstPacket == piece->firstPacket;
    });
    noteDuplicatePacket(parse.instance, stream, {parse.sequence, parse.first + 1});
    return true;
  }
  PieceResult result = addPiece(stream.fragments, *piece, receiveTime, parse.instance.clock);
  stream.unfinishedMessages = stream.fragments.size();
  if (result.outcome == PieceResult::noMemory)
    logAllocationFailure(parse.instance.logger, "process_frag_msg", piece->total);
  return result.completed ? deliverReassembled(parse, *result.completed)
                          : result.outcome == PieceResult::stored;
}

}  // namespace

bool deliverPacket(VyrRxInstance& instance, vyrRxStream& stream, BufferHold buffer) try {
  vyrRxTopic& topic = *stream.topic;
  if (!topic.isQueued())
    sampleQueueLength(topic, stream.counters.stored.total() - stream.counters.delivered.total());
  stream.counters.delivered.add();
  topic.packetsDelivered.add();

  const std::optional<PayloadHead> head = readPayloadHead(buffer->payload);
  if (!head) return false;
  const Parse parse{instance, stream, topic, buffer->sequence, firstNumberOf(stream, *buffer)};
  if (topic.isFailover()) passFailoverGap(instance, stream, parse.first);
  if (topic.closing) return true;
  return head->isPiece ? process_frag_msg(parse, *head, buffer->receiveTime)
                       : deliverBatch(parse, *head, std::move(buffer));
} catch (const std::bad_alloc&) {
  logAllocationFailure(instance.logger, "extendProps");
  return false;
}

void sweepUnfinishedMessages(VyrRxInstance& instance, vyrRxStream& stream) {
  if (stream.unfinishedMessages == 0) return;
  const OperationHold operation(instance, *stream.topic, 0, TopicOwner::sweep);
  if (!operation) return;
  const StreamHold hold(stream.lock);
  discardUnfinished(instance, stream, [&](const Reassembly& unfinished) {
    return unfinished.expiry < instance.clock && isHopeless(unfinished, stream, slackAtSweep);
  });
}

}  // namespace kx::twb::rx
