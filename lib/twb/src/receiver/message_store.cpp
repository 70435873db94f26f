/*
 * Gives a topic its past from a message store and fits that retrieval in beside live delivery.
 * createRetrieval picks durable or late join from the parameters; the start, proceed, stop and
 * free steps then act on whichever object it made. For a queued topic, what the retrieval delivers
 * goes through copy_out_packet, which copies packets that belong to the store, and on to
 * put_msgs_to_app. The functions that report stream positions share the durable object with a
 * close, so they look at it under the topic's store lock.
 */
#include "lib/twb/src/receiver/message_store.h"

#include <cstring>

#include "lib/twb/src/cluster/latejoin/late_join.h"
#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/receiver/acknowledgement.h"
#include "lib/twb/src/receiver/hand_over.h"
#include "lib/twb/src/receiver/instance_table.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/print_outs.h"
#include "lib/twb/src/receiver/topics.h"

namespace kx::twb::rx {
namespace {

// Counts packets, not messages: with 8191 in the queue awaitRoomForStoredPacket returns at once,
// with 8192 it waits.
constexpr std::int32_t mostQueuedPackets = 8192;
// The low byte of a handle word is the number of the instance: 0x0503 leads vyrAckMsgById to
// instance 3.
constexpr std::uint32_t instanceBits = 0xFF;

// ---- Creation ----

int createDurable(VyrRxInstance& instance, vyrRxTopic& topic, vyrRxTopicParameters& parameters) {
  // createRetrieval sends any non-zero value here, so one with other bits but not VYR_DURABLE is
  // refused and does not fall back to late join.
  if ((parameters.durable & VYR_DURABLE) == 0) {
    vyr_log(instance.logger, message::badDurableValue, topic.name, parameters.durable);
    return VYR_ERR_BAD_PARAMETER;
  }
  if (!instance.coordination) {
    vyr_log(instance.logger, message::durableNeedsClient);
    return VYR_ERR_BAD_PARAMETER;
  }
  // Starts as an error, so that a create call which gives neither object nor code is not taken for
  // success.
  int error = VYR_ERR_BAD_PARAMETER;
  topic.durable = twb_ds_create(instance, topic, parameters, topic.isQueued(), &error);
  if (topic.durable) return VYR_SUCCESS;
  vyr_log(instance.logger, message::durableNotCreated, topic.name, parameters.durable);
  return error;
}

// Reached with durable at 0 and mslj_pos_size above 0, as createRetrieval has dealt with the other
// cases.
int createLateJoin(VyrRxInstance& instance, vyrRxTopic& topic, vyrRxTopicParameters& parameters) {
  int error = VYR_ERR_BAD_PARAMETER;
  topic.lateJoin = twb_mslj_create(instance, topic, parameters, topic.isQueued(), &error);
  if (topic.lateJoin) return VYR_SUCCESS;
  vyr_log(instance.logger, message::lateJoinNotCreated, topic.name);
  return error;
}

// ---- Copies ----

// The stream's information and the messages of a packet, in one block of the heap.
struct CopyHead {
  // Its two text pointers lead into the arrays below, so a head must stay where it was built.
  vyrStreamInfo info;
  char sourceAddress[64];
  char topicName[256];
};

void copyStreamInfo(CopyHead& head, const vyrStreamInfo& info) {
  // Must come before the pointers are set, or it would bring the caller's pointers back.
  head.info = info;
  copyText(head.sourceAddress, info.source_address != nullptr ? info.source_address : "");
  copyText(head.topicName, info.topic_name != nullptr ? info.topic_name : "");
  head.info.source_address = head.sourceAddress;
  head.info.topic_name = head.topicName;
}

// Null when the instance stops or the topic closes before there is memory.
PacketRecord* copyOf(VyrRxInstance& instance, vyrRxTopic& topic, const vyrPacket& packet) {
  std::size_t size = sizeof(CopyHead);
  // Two messages with headers of 20 bytes and bodies of 100 and 50 add 120 + 70 = 190 bytes to the
  // head.
  for (const vyrMessage& one : std::span(packet.messages, packet.msg_count))
    size += one.header_length + one.length;
  BufferHold buffer;
  // A shortage of memory holds the calling thread back here and does not drop the packet.
  while (!(buffer = allocateHeapBuffer(size)))
    if (topic.closing || !instance.stop.sleep(std::chrono::milliseconds(instance.baseWaitMilli())))
      return nullptr;
  PacketRecord* copy = makePacketRecord(instance, topic, packet);
  if (copy == nullptr) return nullptr;

  auto* head = new (buffer->area()) CopyHead;
  copyStreamInfo(*head, *packet.stream_info);
  std::uint8_t* place = buffer->area() + sizeof(CopyHead);
  for (vyrMessage& one : std::span(copy->messages, copy->msg_count)) {
    // A header lies directly before its data, and the copy keeps it so: whoever steps back by
    // header_length still finds it.
    std::memcpy(place, static_cast<const std::uint8_t*>(one.data) - one.header_length,
                one.header_length + one.length);
    one.data = place + one.header_length;
    one.stream_info = &head->info;
    place += one.header_length + one.length;
  }
  // Drops the mark of a stored packet, as the copy has a block of its own. Flags for the copy must
  // be added after this.
  copy->flags &= VYR_PACKET_NO_ACK | VYR_PACKET_NO_STREAM;
  copy->stream_info = &head->info;
  copy->receive_packet = buffer.release();
  copy->instance_handle = topic.handleWord();
  // Without a stream the field points to the topic, so the flag has to be read before the pointer
  // is cast.
  if ((copy->flags & VYR_PACKET_NO_STREAM) != 0)
    copy->stream = &topic;
  else if (packet.stream != nullptr)
    copy->streamHold = static_cast<vyrRxStream*>(packet.stream)->shared_from_this();
  return copy;
}

int locateStore(const VyrRxInstance& instance, const vyrRxTopicParameters* parameters,
                StoreLocation* location, int* error) {
  constexpr const char* operation = "_vyrRxGetStoreLocation";
  const auto lacks = [&](const char* what) {
    vyr_log(instance.logger, message::argumentIsNull, what, operation);
    return fail(error, VYR_ERR_BAD_PARAMETER);
  };
  if (parameters == nullptr) return lacks("topic_params");
  if (location == nullptr) return lacks("store_location");
  if (!checkInitialised(parameters->header, "vyrRxTopicParameters", operation, instance.logger, error))
    return VYR_FAILURE;
  if (!instance.coordination) return lacks("twbcm_params");

  int code = 0;
  if (resolveStoreLocation(*instance.coordination, *parameters, *location, &code) == VYR_SUCCESS)
    return VYR_SUCCESS;
  // The client's own code goes to the log; the caller gets VYR_ERR_TOPIC_MAPPING whatever it was.
  vyr_log(instance.logger, message::storeNotLocated, textOf(parameters->topic_name), code, errorText(code));
  return fail(error, VYR_ERR_TOPIC_MAPPING);
}

}  // namespace

int createRetrieval(VyrRxInstance& instance, vyrRxTopic& topic) {
  // A working copy: if creation fails, the topic's parameters are as the application gave them.
  vyrRxTopicParameters parameters = topic.parameters;
  if (parameters.mslj_pos_size < 0) {
    vyr_log(instance.logger, message::badPositionCount, parameters.mslj_pos_size);
    return VYR_ERR_BAD_PARAMETER;
  }
  if (parameters.durable == 0 && parameters.mslj_pos_size == 0) return VYR_SUCCESS;
  topic.hasRetrieval = true;

  // The retrieval stands between the topic and the application's callback, or between the topic and its
  // queue.
  if (topic.isQueued()) {
    parameters.on_data = nullptr;
    parameters.on_packet = copy_out_packet;
    parameters.user = &topic;
  }
  // Durable wins when mslj_pos_size is given too.
  if (const int code =
          (parameters.durable != 0 ? createDurable : createLateJoin)(instance, topic, parameters))
    return code;
  if (topic.isQueued()) {
    // What the create call left in on_packet and user becomes the topic's hook. The application's
    // own values are then taken back from topic.parameters, which is why that is overwritten last.
    topic.hook = std::exchange(parameters.on_packet, nullptr);
    topic.hookUser = std::exchange(parameters.user, topic.parameters.user);
    parameters.on_data = topic.parameters.on_data;
  }
  topic.parameters = parameters;
  return VYR_SUCCESS;
}

int startRetrieval(VyrRxInstance& instance, vyrRxTopic& topic) {
  if (instance.suspended) return VYR_SUCCESS;
  if (topic.durable ? twb_ds_start(*topic.durable) : !topic.lateJoin || twb_mslj_start(*topic.lateJoin))
    return VYR_SUCCESS;
  vyr_log(instance.logger, topic.durable ? message::durableNotStarted : message::lateJoinNotStarted,
          topic.name);
  return VYR_ERR_BAD_PARAMETER;
}

void letRetrievalProceed(vyrRxTopic& topic) {
  if (topic.durable) twb_ds_proceed(*topic.durable);
  if (topic.lateJoin) twb_mslj_proceed(*topic.lateJoin);
}

bool stopRetrieval(vyrRxTopic& topic, std::int32_t timeoutMilli) {
  // Asking one is enough, as createRetrieval makes at most one of the two.
  if (topic.durable) return twb_ds_stop(*topic.durable, timeoutMilli);
  return !topic.lateJoin || twb_mslj_stop(*topic.lateJoin, timeoutMilli);
}

void freeRetrieval(vyrRxTopic& topic) {
  std::unique_lock hold(topic.storeLock);
  // Taken out under the lock but destroyed after it is released. A thread that reports a position
  // has either finished with the object or finds null.
  const auto durable = std::move(topic.durable);
  const auto lateJoin = std::move(topic.lateJoin);
  hold.unlock();
}

void noteStreamWithData(vyrRxStream& stream) {
  vyrRxTopic& topic = *stream.topic;
  if (topic.parameters.durable == 0) return;
  const std::lock_guard hold(topic.storeLock);
  if (topic.durable) twb_ds_note_stream(*topic.durable, stream.id);
}

// One that has delivered something has its position, or gets it when the application returns the packet.
void noteUnwantedPacket(vyrRxStream& stream) {
  vyrRxTopic& topic = *stream.topic;
  if (topic.parameters.durable == 0 || topic.parameters.reliability_level != VYR_RELIABLE_ORDERED ||
      stream.counters.messagesDelivered.total() > 0)
    return;
  const std::lock_guard hold(topic.storeLock);
  // The position is the last number dropped: with nextMessage at 101 it is 100.
  if (topic.durable) twb_ds_note_unwanted(*topic.durable, stream.id, stream.nextMessage - 1);
}

// Not under the API mutex: a close holds that while it waits for the callback that returns the packet.
void updateDurablePosition(vyrRxTopic& topic, const vyrPacket& packet) {
  if (packet.msg_count == 0) return;
  // The last message stands for the whole packet: numbers 40 to 44 give position 44.
  const std::uint64_t last = packet.messages[packet.msg_count - 1].msg_sqn;
  const std::lock_guard hold(topic.storeLock);
  if (topic.durable)
    twb_ds_update_position(*topic.durable, std::bit_cast<std::uint64_t>(packet.stream_info->stream_id), last);
}

void awaitRoomForStoredPacket(const VyrRxInstance& instance, vyrRxTopic& topic) {
  TopicQueue& queue = topic.queue;
  if (queue.length < mostQueuedPackets) return;
  std::unique_lock hold(queue.lock);
  // Waits in slices, so that a close or stop is noticed even if nobody takes a packet.
  while (queue.length >= mostQueuedPackets && !topic.closing && !instance.stop.requested())
    queue.taken.wait_for(hold, longestWaitSlice);
}

void copy_out_packet(vyrPacket* packet, void* user) {
  if (packet == nullptr || user == nullptr) return;
  vyrRxTopic& topic = *static_cast<vyrRxTopic*>(user);
  const InstanceRef instance = topic.instance.lock();
  const bool fromStore = (packet->flags & VYR_PACKET_FROM_STORE) != 0;
  if (!instance || topic.closing) {
    if (!fromStore) vyrRxReturnPacket(packet, nullptr);
    return;
  }
  // The cast holds for live packets alone; a stored one is not a PacketRecord and has to be
  // copied.
  PacketRecord* record = fromStore ? copyOf(*instance, topic, *packet) : static_cast<PacketRecord*>(packet);
  if (record == nullptr) return;
  if (topic.parameters.durable != 0) record->flags |= VYR_PACKET_DURABLE_ACK;
  put_msgs_to_app(*instance, *record, topic.parameters.user);
}

int vyrAckMsgById(std::uint32_t handleWord, vyrRxStream* stream, std::uint32_t sequence, int* error) {
  const InstanceRef instance = findInstance(static_cast<std::int32_t>(handleWord & instanceBits));
  if (!instance || stream == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  acknowledgeThrough(*instance, *stream, {sequence});
  return VYR_SUCCESS;
}

int _vyrRxGetStoreLocation(const std::int32_t* handle, const vyrRxTopicParameters* parameters,
                           StoreLocation* location, int* error, bool lock) {
  if (handle == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  // A caller that holds the API mutex already passes false and gets an empty hold.
  const ApiHold api = lock ? vyr_rx_api_lock() : ApiHold();
  const InstanceRef instance = findRunningInstance(*handle);
  if (!instance) return fail(error, VYR_ERR_INSTANCE_INVALID);
  setError(error, 0);
  return locateStore(*instance, parameters, location, error);
}

}  // namespace kx::twb::rx
