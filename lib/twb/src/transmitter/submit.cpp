// The two submit operations. They take no API mutex.
#include "lib/twb/src/transmitter/submit.h"

#include <thread>

#include "lib/twb/src/cluster/balancer/load_balancer.h"
#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

constexpr int traceSubmitMessage = 518;
constexpr int traceSubmitToStream = 519;
constexpr int traceSubmitMsg = 524;
constexpr double patienceWithoutWaiting = 0.05;  // seconds

// Whoever may not wait does not wait behind a submitter that does: for room, for tokens or for its pacer.
bool takeTopicLock(vyrTxTopic& topic, std::unique_lock<std::mutex>& hold, bool mayWait) {
  if (mayWait) hold.lock();
  if (hold || hold.try_lock()) return true;
  // Tries again for up to 50 ms, yielding in between, because a holder that is merely packing is
  // soon done. It gives up early once submitterWaits shows that somebody is waiting with the lock
  // held.
  for (const double end = vyr_time_now() + patienceWithoutWaiting; !hold.try_lock();
       std::this_thread::yield())
    if (topic.pending.submitterWaits || vyr_time_now() > end) return false;
  return true;
}

// Writes the content's head and data straight into a message that the balancer has allocated, then
// hands it over. The caller holds the topic lock.
int submitToBalancer(vyrTxTopic& topic, const PackRequest& request, vyrTxMessage* message) {
  const MessageContent& content = request.content;
  VyrLBMessage* const room =
      vyrLBAllocMessage(*topic.balanced, static_cast<std::size_t>(content.size()), request.mayWait);
  // For a caller that may not wait, missing room is a passing state and gives VYR_ERR_WOULD_BLOCK.
  // For one that was ready to wait, it is a memory error.
  if (room == nullptr) {
    vyr_log(topic.logger(), says::balancerWithoutMemory, topic.streamIdText, content.size());
    return request.mayWait ? VYR_ERR_MEMORY : VYR_ERR_WOULD_BLOCK;
  }
  PacketWriter out(contentOf(*room));
  writeContentHead(out, content);
  MessageData(content.data).copyTo(out, content.data.size());
  // The balancer reports through a pointer; the callers here expect 0 or the code itself.
  int error = 0;
  return vyrLBSubmitMessage(*topic.balanced, *room, message, request.mayWait, &error) == VYR_SUCCESS ? 0
                                                                                                     : error;
}

int submitUnderLock(vyrTxTopic& topic, const PackRequest& request, vyrTxMessage* message) {
  std::unique_lock hold(topic.packer.lock, std::defer_lock);
  if (!takeTopicLock(topic, hold, request.mayWait)) return VYR_ERR_WOULD_BLOCK;
  // Asked again under the lock, since the topic may have begun to close after checkTopic looked.
  // lookForSubmitters relies on it: whoever gets the lock after that adds nothing.
  if (!topic.accepting) return VYR_ERR_TOPIC_INVALID;
  // Written ahead of the steps that can still fail, so the caller may find it changed even though
  // the message was refused.
  if (message != nullptr && message->msg_sqn != nullptr) *message->msg_sqn = topic.packer.nextMessage;
  if (topic.balanced != nullptr) return submitToBalancer(topic, request, message);

  // Whoever may not wait is turned away here, before addMessage begins. For the others the check
  // is skipped.
  if (const int error = request.mayWait ? 0 : checkRoomWithoutWaiting(topic, request)) return error;
  SequenceNumber last;
  if (const int error = addMessage(topic, request, last)) return error;
  if (message != nullptr) message->packet_sqn = last.value;
  return 0;
}

// ---- Checks. Each gives 0 or an error code ----

template <typename... Arguments>
int refuse(const HeldTopic& held, int error, const LogMessage& message, const Arguments&... arguments) {
  vyr_log(held.instance->logger(), message, arguments...);
  return error;
}

int checkTopic(const HeldTopic& held, const vyrTxTopicHandle& handle, const char* operation) {
  // Has to come first, because `refuse` logs through the instance.
  if (held.instance == nullptr) return refusalOf(handle.instance);
  if (held.topic != nullptr && held.topic->accepting) return 0;
  return refuse(held, VYR_ERR_TOPIC_INVALID, says::topicUnknown, operation, handle.slot);
}

int checkData(const HeldTopic& held, const void* data, std::int32_t length) {
  if (data == nullptr) return refuse(held, VYR_ERR_BAD_PARAMETER, says::dataIsNull);
  return length < 1 ? refuse(held, VYR_ERR_BAD_PARAMETER, says::lengthNotValid, length) : 0;
}

int checkFragments(const HeldTopic& held, const vyrTxMessage& message, std::int64_t& total) {
  if (message.fragments == nullptr || message.fragment_lengths == nullptr)
    return refuse(held, VYR_ERR_BAD_PARAMETER, says::fragmentIsNull, 0);
  for (std::int32_t i = 0; i < message.fragment_count; ++i) {
    const std::int32_t length = message.fragment_lengths[i];
    if (message.fragments[i] == nullptr) return refuse(held, VYR_ERR_BAD_PARAMETER, says::fragmentIsNull, i);
    if (length < 1) return refuse(held, VYR_ERR_BAD_PARAMETER, says::fragmentLengthNotValid, length, i);
    // The sum needs 64 bits: two fragments of 2000000000 bytes each have valid lengths but make
    // 4000000000, more than an int32 holds. The caller starts it at 0.
    total += length;
  }
  return 0;
}

MessageData inOnePlace(const void* data, std::int32_t length) {
  return MessageData({static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(length)});
}

int vyrTxSubmitMessage_body(const vyrTxTopicHandle* handle, vyrTxMessage* message, int* error) {
  if (handle == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  // vyrTxSetStructureParameters sets this marker. Without it the other fields may hold anything,
  // so they are not read.
  if (message == nullptr || message->header.marker != VYR_STRUCT_MARKER)
    return fail(error, VYR_ERR_STRUCTURE_INIT);
  const HeldTopic held = holdTopic(*handle);
  if (const int code = checkTopic(held, *handle, "vyrTxSubmitMessage")) return fail(error, code);

  // A positive count selects the fragments, and the checks then leave `data` and `data_length`
  // aside. Zero or less means one block.
  if (message->fragment_count > 0) {
    std::int64_t total = 0;
    if (const int code = checkFragments(held, *message, total)) return fail(error, code);
    return submit_to_stream(*held.topic, MessageData(*message, total), {}, message, error);
  }
  if (const int code = checkData(held, message->data, message->data_length)) return fail(error, code);
  return submit_to_stream(*held.topic, inOnePlace(message->data, message->data_length), {}, message, error);
}

int vyrTxSubmitMsg_body(const vyrTxTopicHandle* handle, const void* data, std::int32_t length, int* error) {
  if (handle == nullptr) return fail(error, VYR_ERR_BAD_PARAMETER);
  const HeldTopic held = holdTopic(*handle);
  if (const int code = checkTopic(held, *handle, "vyrTxSubmitMsg")) return fail(error, code);
  if (const int code = checkData(held, data, length)) return fail(error, code);
  // This call hands on no vyrTxMessage, and a topic with any brisk lane mode other than disabled
  // does not take data that way.
  if (held.topic->given().brisk_lane_mode != VYR_BKL_MODE_DISABLED)
    return fail(error, refuse(held, VYR_ERR_TOPIC_INVALID, says::plainSubmitOnBrisklane));
  return submit_to_stream(*held.topic, inOnePlace(data, length), {}, nullptr, error);
}

}  // namespace

// Measures the content, turns the message's options into a request and submits it under the topic
// lock. Events are only noted in `events`; the topic lock is free again on return, so
// submit_to_stream raises them outside it.
int submitNotingEvents(vyrTxTopic& topic, MessageData data, Bytes order, vyrTxMessage* message,
                       DueEvents& events) {
  MessageContent content{message, data, order};
  if (const int code = measureContent(topic, content)) return code;

  PackRequest request{content, events};
  // vyrTxSubmitMsg comes here with null, and the request then keeps its own defaults.
  if (message != nullptr) {
    request.fastAck = message->fast_ack != 0;
    request.mayWait = message->non_blocking == 0;
    request.pacingRate = message->pacing_rate;
  }
  // The lock is free again after this call, so the open messages counted next may be those of
  // other submitters. The result is not asked either: a refused submit can still schedule a pass.
  const int code = submitUnderLock(topic, request, message);
  // A backup is in no hurry: its batch waits for the periodic kick.
  if (topic.packer.openMessages > 0 && !topic.holdsBatches() && !topic.isBackup()) scheduleForData(topic);
  return code;
}

int submit_to_stream(vyrTxTopic& topic, MessageData data, Bytes order, vyrTxMessage* message, int* error) {
  OperationTrace trace(traceSubmitToStream);
  DueEvents events;
  const int code = submitNotingEvents(topic, data, order, message, events);
  // Done whatever the code is, since events noted before a failure would otherwise be lost.
  raiseEvents(topic, events);
  return trace.result(code == 0 ? VYR_SUCCESS : fail(error, code));
}

}  // namespace kx::twb::tx

using namespace kx::twb;

int vyrTxSubmitMessage(const vyrTxTopicHandle* topic, vyrTxMessage* message, int* error) {
  // A message that passes the checks opens a second trace, traceSubmitToStream, inside this one.
  return runOperation(__func__, error, [&] {
    OperationTrace trace(tx::traceSubmitMessage, "vyrTxSubmitMessage");
    return trace.result(tx::vyrTxSubmitMessage_body(topic, message, error));
  });
}

// Takes the same path with a bare block of data. As there is no vyrTxMessage, the caller learns
// neither the message's number nor its packet's.
int vyrTxSubmitMsg(const vyrTxTopicHandle* topic, const void* data, int32_t length, int* error) {
  return runOperation(__func__, error, [&] {
    OperationTrace trace(tx::traceSubmitMsg, "vyrTxSubmitMsg");
    return trace.result(tx::vyrTxSubmitMsg_body(topic, data, length, error));
  });
}
