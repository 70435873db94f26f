/*
 * Builds and sends the messages with which a member pauses, resumes or closes a topic, queries the
 * leader, reports a failure or spreads its control state. A message takes shape in three steps:
 * beginMessage writes the type and an empty length, the body follows, and finishMessage fills the
 * length in. The bytes then go over the coordinator link, the fast channel or the control topics.
 * Tier state changes around the sending, and the order matters: the query forgets the leader's
 * state beforehand, while a close marks the topic only after the link took the message.
 */
#include "lib/twb/src/cluster/tier/member_messages.h"

#include <algorithm>

#include "lib/twb/src/cluster/tier/handles.h"

namespace kx::twb::tier {
namespace {

// The one-byte type stands at 0, so the four length bytes fill 1 to 4 and the body begins at 5,
// which is messageHeaderLength.
constexpr std::size_t lengthOffset = 1;
// 5 bytes of header, 2 of topic id and 8 of message id: 15, which sendTopicMessage fills exactly.
constexpr std::size_t topicMessageLength = messageHeaderLength + 10;
constexpr std::size_t errorMessageLength = messageHeaderLength + 2;
// Without a fast channel the query takes 44 bytes: 5 of header, 2 of count, five items of 5 and
// two of 6. The channel's item must fit in the other 84.
constexpr std::size_t roomForQuery = 128;
// One stream id and the 4-byte port. Asking for both before each stream keeps room for the port
// behind the last one.
constexpr std::size_t streamAndPortLength = 12;

std::int32_t lengthOf(Bytes message) {
  return static_cast<std::int32_t>(message.size());
}

// ---- Pause, resume and close ----

struct TopicMessage {
  MessageType type;
  const LogMessage &sending, &sent, &notSent;
};

constexpr TopicMessage pauseMessage{TIER_MSG_PAUSE_TOPIC_R, says::sendingPause, says::pauseSent,
                                    says::pauseNotSent};
constexpr TopicMessage resumeMessage{TIER_MSG_RESUME_TOPIC_R, says::sendingResume, says::resumeSent,
                                     says::resumeNotSent};
constexpr TopicMessage closeMessage{TIER_MSG_CLOSE_TOPIC_R, says::sendingClose, says::closeSent,
                                    says::closeNotSent};

// lastId is a parameter of its own because a close may have to send 0 instead of the topic's
// lastId. A missing connection is logged like a failed sending, with linkNotConnected as the code.
bool sendTopicMessage(PaxtTier& tier, const TierHold&, const TopicMessage& kind, const PaxtReceiver& topic,
                      std::uint64_t lastId) {
  const std::uint16_t topicId = topic.topicId;
  std::array<std::uint8_t, topicMessageLength> buffer;
  PacketWriter out = beginMessage(buffer, kind.type);
  out.u16(topicId);
  out.u64(lastId);
  const Bytes message = finishMessage(out);

  logStep(tier, kind.sending, topicId, topic.name, lastId);
  const CoordinatorLink& link = tier.link;
  const int code = link.connected()
                       ? link.operations->sendToAll(link.handle, message.data(), lengthOf(message))
                       : linkNotConnected;
  if (code == 0)
    logStep(tier, kind.sent, topicId, topic.name, lastId);
  else
    vyr_log(tier.logger, kind.notSent, topicId, topic.name, lastId, code);
  return code == 0;
}

// ---- The topic-id map query ----

enum class QueryTag : std::uint16_t {
  // These numbers travel in the message, so a changed or reused one would be misread by members
  // that still know the old meaning.
  totalOrder = 1,
  ordersOnlyWithLeaderState = 2,
  leaderEvent = 3,
  filterMode = 4,
  arbitrator = 5,
  fastChannel = 6,
  queryValue = 7,
  version = 8,
};
enum ArbitratorKind : std::uint8_t { noArbitrator = 0, byCallback = 1, byManager = 2 };
constexpr std::uint16_t queryVersion = 1;

// A count, and that many items of a tag, a length and a value.
class ItemWriter {
 public:
  explicit ItemWriter(PacketWriter& out) : out_(out), countAt_(out.position()) { out_.u16(0); }

  // Tag and length take 2 bytes each. The length is written as 0, then overwritten once the value
  // is there: a u8 item gives a length of 1 and 5 bytes in all.
  template <typename WriteValue>
  void item(QueryTag tag, WriteValue writeValue) {
    out_.u16(static_cast<std::uint16_t>(tag));
    PacketWriter length = out_.at(out_.position());
    out_.u16(0);
    const std::size_t start = out_.position();
    writeValue();
    length.u16(static_cast<std::uint16_t>(out_.position() - start));
    // Rewritten after each item, so the count is right at any moment and no closing call is
    // needed.
    out_.at(countAt_).u16(++count_);
  }
  void u8(QueryTag tag, std::uint8_t value) {
    item(tag, [&] { out_.u8(value); });
  }
  void u16(QueryTag tag, std::uint16_t value) {
    item(tag, [&] { out_.u16(value); });
  }

 private:
  // The caller's own writer, not a copy: writeChannel moves the same position from which item()
  // then works out the length.
  PacketWriter& out_;
  std::size_t countAt_;
  std::uint16_t count_ = 0;
};

void writeChannel(PacketWriter& out, const FastControlChannel& channel) {
  out.bytes(channel.streamId);
  for (const std::uint32_t value : channel.values) out.u32(value);
  out.u16(channel.port);
  for (const std::uint32_t value : channel.endpointValues) out.u32(value);
  for (const ChannelAddress& address : channel.addresses) {
    // Cut to the size of the storage, so that a larger length cannot read past the address.
    const std::uint16_t length = std::min<std::uint16_t>(address.length, sizeof address.bytes);
    out.u16(length);
    out.bytes(address.bytes.data(), length);
  }
}

void writeQuery(PacketWriter& out, const PaxtTier& tier) {
  const std::optional<ArbitratorAgent>& agent = tier.arbitrator.agent;
  ItemWriter items(out);
  items.u8(QueryTag::totalOrder, tier.totalOrder);
  items.u8(QueryTag::ordersOnlyWithLeaderState, tier.ordersOnlyWithLeaderState);
  items.u8(QueryTag::leaderEvent, tier.signalsLeaderEvent);
  items.u8(QueryTag::filterMode, static_cast<std::uint8_t>(tier.msg_filter_mode));
  items.u8(QueryTag::arbitrator, !agent ? noArbitrator : agent->managerNode ? byManager : byCallback);
  // Left out altogether when there is no channel; the count is then 7 instead of 8.
  if (const auto& channel = tier.control.fastChannel)
    items.item(QueryTag::fastChannel, [&] { writeChannel(out, *channel); });
  items.u16(QueryTag::queryValue, tier.queryValue);
  items.u16(QueryTag::version, queryVersion);
}

void forgetLeadersState(PaxtTier& tier) {
  tier.topicIds.fill({});
  for (const std::shared_ptr<PaxtReceiver>& topic : tier.receivers) {
    if (!topic) continue;
    topic->state = TopicState::none;
    topic->topicId = noTopicId;
  }
  // Agrees with the loop above, which leaves no topic in an active state.
  tier.activeReceivers = 0;
  if (LeaderState* state = tier.leaderState.get()) {
    while (!state->records.empty()) state->records.pop();
    state->lastOrderedId.fill(0);
  }
  if (tier.control.fastChannel) tier.control.fastChannel->needsReset = true;
}

// ---- The control state ----

bool makeRoomForStream(PaxtTier& tier, std::size_t used) {
  std::vector<std::uint8_t>& buffer = tier.control.stateBuffer;
  // Needs used to be no more than the size, as the subtraction is unsigned. With 100 bytes and 95
  // used, 5 are left, so the buffer doubles to 200.
  if (buffer.size() - used >= streamAndPortLength) return true;
  try {
    buffer.resize(2 * buffer.size());
    return true;
  } catch (const std::bad_alloc&) {
    // A failed resize leaves the vector as it was, so the streams already written stay good and
    // the size logged is the one asked for.
    logAllocationFailure(tier.logger, "paxt_send_ctrl_state_msg", 2 * buffer.size());
    return false;
  }
}

// Gives how many it wrote. The buffer may move, and the writer with it.
std::uint16_t writeOrderedStreams(PaxtTier& tier, PacketWriter& out) {
  std::uint16_t count = 0;
  for (const std::shared_ptr<PaxtReceiver>& topic : tier.receivers) {
    if (!topic || !topic->has_ordering_info) continue;
    for (const TierStream& stream : topic->streams) {
      if (!stream.active) continue;
      // Ends this topic's streams only. The message still goes out, with the count of those
      // written.
      if (!makeRoomForStream(tier, out.position())) break;
      // Growing may have moved the bytes, so the writer is made anew at the same position, for the
      // caller too.
      out = PacketWriter(tier.control.stateBuffer, out.position());
      out.bytes(&stream.id, sizeof stream.id);
      ++count;
    }
  }
  return count;
}

}  // namespace

PacketWriter beginMessage(WritableBytes buffer, MessageType type) {
  PacketWriter out(buffer);
  out.u8(type);
  out.u32(0);
  return out;
}

Bytes finishMessage(const PacketWriter& out) {
  out.at(lengthOffset).u32(static_cast<std::uint32_t>(out.position()));
  return out.written();
}

int sendToMember(PaxtTier& tier, const TierHold&, const std::string& member, Bytes message) {
  const CoordinatorLink& link = tier.link;
  if (!link.connected()) return linkNotConnected;
  return link.operations->sendToMember(link.handle, member.c_str(), message.data(), lengthOf(message));
}

int sendCheckpointToAll(PaxtTier& tier, const TierHold&, Bytes message) {
  const CoordinatorLink& link = tier.link;
  if (!link.connected()) return linkNotConnected;
  return link.operations->sendCheckpoint(link.handle, message.data(), lengthOf(message), 0);
}

// Tries first without waiting, while the section is held, and falls back on a submit that may
// wait, without it.
int sendOnFastChannel(PaxtTier& tier, TierHold& hold, Bytes message, bool mayBlock, int* error) {
  if (!tier.control.fastChannel) return fail(error, VYR_ERR_TOPIC_INVALID);
  // Copied, because the tier's channel may change while the section is given up below.
  const vyrTxTopicHandle topic = tier.control.fastChannel->topic;
  const void* fragment = message.data();
  const std::int32_t length = lengthOf(message);
  vyrTxMessage descriptor{};
  descriptor.header = {VYR_API_VERSION, VYR_STRUCT_MARKER};
  descriptor.fragment_count = 1;
  descriptor.fragments = &fragment;
  descriptor.fragment_lengths = &length;
  descriptor.non_blocking = 1;

  int code = 0;
  if (vyrTxSubmitMessage(&topic, &descriptor, &code) == VYR_SUCCESS) return VYR_SUCCESS;
  // A message that is too large takes the second way even when mayBlock is false, so the section
  // can be given up in that case too.
  if (code == VYR_ERR_MESSAGE_TOO_LARGE || (code == VYR_ERR_WOULD_BLOCK && mayBlock)) {
    const Released released(hold);
    if (vyrTxSubmitMsg(&topic, fragment, length, &code) == VYR_SUCCESS) return VYR_SUCCESS;
  }
  return fail(error, code);
}

void paxt_send_pause_topic_r_msg(PaxtTier& tier, const TierHold& hold, PaxtReceiver& topic) {
  std::ranges::fill(topic.memberValues, 0);
  // Set before the sending and kept even if it fails; the result of sendTopicMessage is not used.
  topic.pauseOrCloseId = topic.lastId;
  sendTopicMessage(tier, hold, pauseMessage, topic, topic.lastId);
}

void paxt_send_resume_topic_r_msg(PaxtTier& tier, const TierHold& hold, const PaxtReceiver& topic) {
  sendTopicMessage(tier, hold, resumeMessage, topic, topic.lastId);
}

bool paxt_send_close_topic_r_msg(PaxtTier& tier, const TierHold& hold, PaxtReceiver& topic) {
  // A topic without a state has no last id that the others could use, so 0 is sent.
  const std::uint64_t lastId = topic.state == TopicState::none ? 0 : topic.lastId;
  if (!sendTopicMessage(tier, hold, closeMessage, topic, lastId)) return false;
  // Must come before the state becomes closed, since countsAsActive speaks of the state the topic
  // had.
  if (topic.countsAsActive()) --tier.activeReceivers;
  topic.pauseOrCloseId = lastId;
  topic.state = TopicState::closed;
  return true;
}

void paxt_send_query_tid_map_msg(PaxtTier& tier, const TierHold& hold) {
  // Not undone when the sending fails: the member then stands without topic ids until an answer
  // comes.
  forgetLeadersState(tier);
  std::array<std::uint8_t, roomForQuery> buffer;
  PacketWriter out = beginMessage(buffer, TIER_MSG_QRY_TID_MAP);
  writeQuery(out, tier);
  logStep(tier, says::sendingQuery, tier.ownName());
  if (const int code = sendToMember(tier, hold, tier.sync_leader, finishMessage(out)))
    vyr_log(tier.logger, says::queryNotSent, tier.sync_leader, code);
}

void paxt_send_error_msg(PaxtTier& tier, const TierHold& hold, SyncFailure reason,
                         const std::string& member) {
  Member* named = findMember(tier, member);
  // Only the member being served at present is marked, and before the sending, so the mark holds
  // even if the message is lost. An unknown name gives null, which equals no member's address.
  if (tier.sync.memberServed && named == &tier.members[*tier.sync.memberServed])
    named->status = MemberStatus::attemptFailed;

  std::array<std::uint8_t, errorMessageLength> buffer;
  PacketWriter out = beginMessage(buffer, TIER_MSG_ERROR);
  out.u16(static_cast<std::uint16_t>(reason));
  logStep(tier, says::sendingError, reason, member);
  if (const int code = sendToMember(tier, hold, member, finishMessage(out)))
    vyr_log(tier.logger, says::errorNotSent, reason, member, code);
}

void paxt_send_ctrl_state_msg(PaxtTier& tier, const TierHold&) {
  ControlTopics& control = tier.control;
  const std::uint32_t port = control.mbuTopicPort.value_or(0);
  PacketWriter out = beginMessage(control.stateBuffer, TIER_MSG_CTRL_STATE);
  // Holds the place of the stream count, filled in below. Without streams the message has 11
  // bytes: 5 of header, 2 of count and 4 of port.
  out.u16(0);
  const std::uint16_t streams = writeOrderedStreams(tier, out);
  out.at(messageHeaderLength).u16(streams);
  out.u32(port);
  const Bytes message = finishMessage(out);

  // One failing topic is logged and does not keep the message from the others.
  for (const std::optional<vyrTxTopicHandle>& topic : control.transmitters) {
    int code = 0;
    if (topic && vyrTxSubmitMsg(&*topic, message.data(), lengthOf(message), &code) != VYR_SUCCESS)
      vyr_log(tier.logger, says::controlStateNotSent, topic->slot, streams, port, code);
  }
}

}  // namespace kx::twb::tier
