/*
 * Passes a received packet's messages to the application and takes the packet back. handOver fills
 * in the topic's own packet; a callback topic is called at once, while a queued topic gets a copy
 * in a PacketRecord, which put_msgs_to_app queues, takeFromQueue hands out, and return_rx_packet
 * acknowledges where due and frees. The receive buffer stays with its BufferHold for a callback
 * and belongs to the record otherwise. The queue's lock guards the record list and the number of
 * takers, and is not held while on_data runs or records are released.
 */
#include "lib/twb/src/receiver/hand_over.h"

#include <algorithm>

#include "lib/twb/src/receiver/acknowledgement.h"
#include "lib/twb/src/receiver/latency.h"
#include "lib/twb/src/receiver/message_store.h"
#include "lib/twb/src/receiver/messages.h"

namespace kx::twb::rx {
namespace {

constexpr int triesForRecord = 8;
constexpr int putsBetweenTrims = 100;

using RecordQueue = LinkedQueue<PacketRecord, &PacketRecord::link>;

bool mustGiveUp(const VyrRxInstance& instance, const vyrRxTopic& topic) {
  return instance.stop.requested() || topic.closing;
}

void describe(vyrPacket& packet, vyrRxStream& stream, const BufferHold& buffer) {
  packet.expiry_time = 0;
  packet.receive_packet = buffer.get();
  packet.stream = &stream;
  packet.stream_info = &stream.info;
  packet.instance_handle = stream.topic->handleWord();
  // return_rx_packet has only this flag to tell whether the buffer goes back to the packet pool or
  // to std::free.
  packet.flags = buffer.get_deleter().pool != nullptr ? VYR_PACKET_POOLED : 0;
  packet.receive_time = buffer->receiveTime;
  packet.submit_time = buffer->submitTime;
}

void callBack(vyrRxTopic& topic, void* user) {
  vyrPacket& packet = topic.lent;
  if (topic.parameters.on_packet != nullptr) return topic.parameters.on_packet(&packet, user);
  for (const vyrMessage& one : std::span(packet.messages, packet.msg_count))
    topic.parameters.on_message(&one, user);
}

void queuePacket(VyrRxInstance& instance, vyrRxStream& stream, BufferHold buffer) {
  vyrRxTopic& topic = *stream.topic;
  PacketRecord* record = makePacketRecord(instance, topic, topic.lent);
  if (record == nullptr) return;
  // Keeps the stream until the record is returned, and lets acknowledge reach it; without this
  // hold no stream position is acknowledged.
  record->streamHold = stream.shared_from_this();
  noteProcessingTime(instance, topic, *buffer.release());  // which is the record's from here on
  if (topic.hook != nullptr)
    topic.hook(record, topic.hookUser);
  else
    put_msgs_to_app(instance, *record, stream.info.user);
}

// A packet of which the application sees nothing must not acknowledge earlier ones that it still holds.
bool mayAcknowledgeUnseen(const vyrRxStream& stream, SequenceNumber first) {
  // An on_message topic is given no packet that it could hold. Otherwise the packet must start no
  // later than the acknowledged position: at position 10, one that starts at 10 may acknowledge,
  // and one that starts at 11 may not.
  return stream.topic->parameters.on_message != nullptr || !first.after(stream.ack.position);
}

void acknowledge(VyrRxInstance& instance, PacketRecord& record) {
  if (record.streamHold) acknowledgeThrough(instance, *record.streamHold, {record.last_sqn});
  if ((record.flags & VYR_PACKET_DURABLE_ACK) != 0) updateDurablePosition(*record.topicHold, record);
}

void releaseAll(VyrRxInstance& instance, RecordQueue& records, std::uint32_t flags = 0) {
  while (PacketRecord* record = records.pop()) {
    record->flags |= flags;
    return_rx_packet(&instance, *record);
  }
}

// With the queue's lock.
bool isBeyondLimits(const vyrRxTopic& topic, std::uint64_t now) {
  const RecordQueue& packets = topic.queue.packets;
  const std::int32_t most = topic.parameters.max_pending_packets;
  if (packets.empty()) return false;
  // A limit of 3 is passed by the fourth packet. For the time, a look at the front is enough,
  // since records are queued in the order of their expiry: with 50 ms, one queued at clock 1000
  // goes at 1050.
  return (most > 0 && packets.size() > static_cast<std::size_t>(most)) ||
         (topic.parameters.max_queueing_time_milli > 0 && packets.front()->expiry_time <= now);
}

void trimNowAndThen(VyrRxInstance& instance, vyrRxTopic& topic) {
  std::unique_lock hold(topic.queue.lock);
  if (++topic.queue.putSinceTrim < putsBetweenTrims) return;
  topic.queue.putSinceTrim = 0;
  hold.unlock();
  trim_topic_queue(instance, topic);
}

}  // namespace

void handOver(VyrRxInstance& instance, vyrRxStream& stream, BufferHold buffer, SequenceNumber first,
              SequenceNumber last) {
  vyrRxTopic& topic = *stream.topic;
  vyrPacket& packet = topic.lent;
  if (!topic.isQueued()) sampleProcessing(instance, topic, buffer->receiveTime, buffer->processingTime);
  if (packet.msg_count == 0) {
    noteUnwantedPacket(stream);
    if (mayAcknowledgeUnseen(stream, first)) acknowledgeThrough(instance, stream, last);
    return;
  }
  describe(packet, stream, buffer);
  packet.first_sqn = first.value;
  packet.last_sqn = last.value;
  stream.counters.messagesDelivered.add(packet.msg_count);
  topic.messagesDelivered.add(packet.msg_count);

  if (topic.isQueued()) return queuePacket(instance, stream, std::move(buffer));
  callBack(topic, stream.info.user);
  // A late join that holds a copy acknowledges it later.
  if ((packet.flags & VYR_PACKET_NO_ACK) == 0) acknowledgeThrough(instance, stream, last);
}

PacketRecord* makePacketRecord(VyrRxInstance& instance, vyrRxTopic& topic, const vyrPacket& packet) {
  void* memory = bpool_get(*instance.recordPool, whateverTheLimit);
  // Stop and close are looked at before each further round, so a pool that stays empty does not
  // keep the thread here.
  while (memory == nullptr && !mustGiveUp(instance, topic))
    memory = bpool_get(*instance.recordPool, triesForRecord);
  if (memory == nullptr) return nullptr;

  // Field by field: most of the message records are not in use, and are not touched.
  auto* record = new (memory) PacketRecord;
  record->topicHold = topic.shared_from_this();
  record->expiry_time = packet.expiry_time;
  record->receive_packet = packet.receive_packet;
  record->stream = packet.stream;
  record->stream_info = packet.stream_info;
  record->instance_handle = packet.instance_handle;
  record->flags = packet.flags;
  record->first_sqn = packet.first_sqn;
  record->last_sqn = packet.last_sqn;
  record->msg_count = packet.msg_count;
  // The copied messages still point into the receive buffer, so the buffer must live as long as
  // the record.
  std::copy_n(packet.messages, packet.msg_count, record->messages);
  record->receive_time = packet.receive_time;
  record->submit_time = packet.submit_time;
  return record;
}

bool put_msgs_to_app(VyrRxInstance& instance, PacketRecord& record, void* user) {
  vyrRxTopic& topic = *record.topicHold;
  TopicQueue& queue = topic.queue;
  sampleQueueLength(topic, queue.length);
  if (topic.limitsQueue()) trimNowAndThen(instance, topic);

  std::unique_lock hold(queue.lock);
  while (!queue.packets.push(record)) {  // the record still waits there from its last use
    instance.counters.queueWasFull.add();
    if (mustGiveUp(instance, topic)) return false;
    if (instance.mayWarnOfSlowness()) vyr_log(instance.logger, message::queueTooSlow, topic.name);
    // The wait gives up the lock so that a taker can get at the record. It lasts one slice at
    // most, so that mustGiveUp is asked again even if nobody notifies.
    queue.taken.wait_for(hold, longestWaitSlice);
  }
  // Set after the push but under the same hold, so that no taker or trim sees the old value.
  if (topic.limitsQueue())
    record.expiry_time = instance.clock + std::max(topic.parameters.max_queueing_time_milli, 0);
  const bool wasEmpty = queue.length.add() == 0;
  if (queue.takers > 0) queue.filled.notify_one();
  hold.unlock();

  if (wasEmpty) instance.counters.queueWasEmpty.add();
  // Three puts with no take between them call on_data once, at the first, or three times with
  // notify_per_packet.
  if (wasEmpty || topic.parameters.notify_per_packet != 0) topic.parameters.on_data(user);
  return true;
}

void return_rx_packet(VyrRxInstance* instance, PacketRecord& record) {
  // Comes first, as it needs the stream and the topic that the record holds; the destructor below
  // lets go of them.
  if (instance != nullptr && (record.flags & VYR_PACKET_NO_ACK) == 0) acknowledge(*instance, record);
  void* buffer = record.receive_packet;
  const bool pooled = (record.flags & VYR_PACKET_POOLED) != 0;
  record.~PacketRecord();

  // The pool is named by a member pointer, so that nothing is read through a null instance; the
  // memory is then freed as an orphan.
  const auto giveBack = [instance](std::unique_ptr<VyrBufferPool> VyrRxInstance::*pool, void* memory) {
    if (instance != nullptr)
      bpool_put(*(instance->*pool), memory);
    else
      bpool_free_orphan(memory);
  };
  giveBack(&VyrRxInstance::recordPool, &record);
  if (pooled)
    giveBack(&VyrRxInstance::packetPool, buffer);
  else
    std::free(buffer);
}

PacketRecord* takeFromQueue(vyrRxTopic& topic, std::int32_t waitMilli) {
  TopicQueue& queue = topic.queue;
  std::unique_lock hold(queue.lock);
  ++queue.takers;
  const auto answered = [&] { return topic.closing || !queue.packets.empty(); };
  if (waitMilli > 0) queue.filled.wait_until(hold, deadlineIn(waitMilli), answered);
  --queue.takers;

  // Closing wins over packets that are still queued: those are left for emptyQueue.
  PacketRecord* record = topic.closing ? nullptr : queue.packets.pop();
  if (record != nullptr) queue.length.add(-1);
  // Wakes two kinds of waiters, even when no record was taken: a put whose record was still
  // queued, and sendTakersAway, which waits for takers to reach 0.
  queue.taken.notify_all();
  return record;
}

void trim_topic_queue(VyrRxInstance& instance, vyrRxTopic& topic) {
  RecordQueue trimmed;
  {
    const std::lock_guard hold(topic.queue.lock);
    while (isBeyondLimits(topic, instance.clock)) trimmed.push(*topic.queue.packets.pop());
    topic.queue.length = static_cast<std::int32_t>(topic.queue.packets.size());
  }
  topic.queue.trimmed.add(trimmed.size(), false);
  // Outside the queue's lock, and with no flag added, so a trimmed packet is acknowledged just
  // like a returned one.
  releaseAll(instance, trimmed);
}

void sendTakersAway(vyrRxTopic& topic) {
  // topic.closing must be set before this: takers woken with an empty queue would otherwise wait
  // on until their time runs out.
  std::unique_lock hold(topic.queue.lock);
  topic.queue.filled.notify_all();
  topic.queue.taken.wait(hold, [&] { return topic.queue.takers == 0; });
}

void emptyQueue(VyrRxInstance& instance, vyrRxTopic& topic) {
  RecordQueue left;
  {
    const std::lock_guard hold(topic.queue.lock);
    topic.queue.packets.moveTo(left);
    topic.queue.length = 0;
  }
  // The flag makes return_rx_packet pass over acknowledge, and with it the update of the durable
  // position.
  releaseAll(instance, left, VYR_PACKET_NO_ACK);
}

}  // namespace kx::twb::rx
