/*
 * Runs a packet of a stream that is not in the table through two rounds of checks. The first looks
 * at the packet alone; the second, under newStreamLock, gathers a Candidate and holds it against
 * the instance's groups, ports and topics. A failed check mostly enters the stream id in the
 * rejected list, so that later packets end at the first lookup, but some checks drop just the
 * packet. A stream that passes gets a join point, a stream object and a place in the table, then a
 * handshake answer and an announcement. The steps build on each other: readAddresses and readModes
 * fill what the checks read, and findTopic sets the topic that checkCompatibility and accept
 * dereference.
 */
#include "lib/twb/src/receiver/stream_acceptance.h"

#include <cstring>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/failover.h"
#include "lib/twb/src/receiver/feedback.h"
#include "lib/twb/src/receiver/groups.h"
#include "lib/twb/src/receiver/join_point.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/ports.h"
#include "lib/twb/src/receiver/streams.h"
#include "lib/twb/src/receiver/topics.h"

namespace kx::twb::rx {
namespace {

// The top two bits of the mode byte choose the Brisklane mode and the next one must be clear: 0xE0
// has both, so hasSoundOptions turns it down.
constexpr std::uint8_t modeBrisklaneBits = 0xC0, modeReservedBit = 0x20;
// The heartbeat default stands in when the terms give no timeout. The two ack defaults are used as
// a pair, and only when the stream asks for neither a window nor an interval.
constexpr std::int32_t defaultHeartbeatTimeout = 1000, defaultAckWindow = 1000, defaultAckInterval = 250;

// ---- Packets that can start no stream ----

// Raw IP has no ports: there a sender's key would stand for its whole host.
bool hasSenderKey(const Arrival& arrival) {
  // Shared memory gives no sender address, so a key made there would not tell who sent the packet.
  return !arrival.port->isSharedMemory() && !arrival.port->isRawIp();
}

// A hit renews the entry's time in isRejected, so a stream that keeps sending does not age out of
// the list. When the id is found, the sender's key is not looked up and its time stays as it was.
bool isKnownAsRejected(const Arrival& arrival) {
  return isRejected(arrival.instance, arrival.packet.streamId) ||
         (hasSenderKey(arrival) && isRejected(arrival.instance, sourceKeyOf(arrival.buffer->source)));
}

// Gives false, so that a check can end with it.
bool rejectSender(const Arrival& arrival, Mishap mishap) {
  arrival.diagnostics.hit(mishap);
  // No count of flushes is passed, so the entry is made even if the list was flushed a moment ago.
  // The sender's key below also shuts out other streams from the same address and port.
  reject_stream(arrival.instance, arrival.packet.streamId);
  if (hasSenderKey(arrival)) reject_stream(arrival.instance, sourceKeyOf(arrival.buffer->source));
  return false;
}

// Other sound packets are dropped without a rejection or a count, so the stream can still start
// with a later SPM or data packet.
bool isOfStartingType(const Arrival& arrival) {
  const ReceivedPacket& packet = arrival.packet;
  if (packet.isSpm() || packet.isData()) return true;
  if (packet.fault == PacketFault::type) {
    vyr_log(arrival.instance.logger, message::badPacketType, packet.header.type);
    // A raw socket also sees what other programs of the host say about a stream that we may want.
    if (!arrival.port->isRawIp()) return rejectSender(arrival, Mishap::badType);
  }
  // A bad type gets this far only on a raw port, where it is counted but rejects nobody.
  if (packet.fault != PacketFault::none)
    arrival.diagnostics.hit(packet.fault == PacketFault::type ? Mishap::badType : Mishap::badOption);
  return false;
}

bool isForOurRawPort(const Arrival& arrival) {
  const VyrRxInstance& instance = arrival.instance;
  const int port = arrival.packet.header.destinationPort;
  // A raw IP socket is not bound to a port as a UDP socket is, so packets meant for other data
  // ports arrive too and have to be sorted out by the port in their header.
  if (!instance.isRawIp() || port == instance.config.basic.DataPort) return true;
  vyr_log(instance.logger, message::wrongDestinationPort, port, instance.config.basic.DataPort);
  vyr_log(instance.logger, message::packetDump, arrival.dump("Bad VYR signature"));
  return rejectSender(arrival, Mishap::badSignature);
}

// A wrong length is left for the stream to find, so that its topic hears of it.
bool hasSoundOptions(const Arrival& arrival) {
  const ReceivedPacket& packet = arrival.packet;
  const Logger logger = arrival.instance.logger;
  // A data packet must have options, because the checks to come read the topic name and the terms
  // from them. An SPM without options passes this test.
  if (packet.fault == PacketFault::noLengthOption || (packet.isData() && !packet.hasOptions())) {
    vyr_log(logger, message::firstOptionNotLength, packet.faultDetail, packet.lastOptionLength);
    return rejectSender(arrival, Mishap::badOption);
  }
  // Without terms or a mode byte the mode counts as 0, which has the reserved bit clear. A mode of
  // 0x20 fails below even if the parser found no fault; then just the two general messages are
  // logged, and the dump shows the mode.
  const std::uint8_t mode = packet.options.terms ? packet.options.terms->mode.value_or(0) : 0;
  if ((packet.fault == PacketFault::none || packet.fault == PacketFault::length) &&
      (mode & modeReservedBit) == 0)
    return true;

  if (packet.fault == PacketFault::topicNameLength)
    vyr_log(logger, message::offeredNameTooLong, packet.faultDetail, longestTopicName);
  if (packet.fault == PacketFault::groupLength) vyr_log(logger, message::badGroupLength, packet.faultDetail);
  if (packet.fault == PacketFault::destinationLength)
    vyr_log(logger, message::badDestinationLength, packet.faultDetail);
  const std::string id = streamIdText(packet.streamId);
  vyr_log(logger, message::badFirstOptions, id);
  vyr_log(logger, message::badFirstOptionsDump, id, packet.faultDetail, packet.lastOptionLength, Hex(mode),
          arrival.dump("Bad options"));
  return rejectSender(arrival, Mishap::badOption);
}

// A stream that has ended can still repair what a late join asks for.
bool hasMoreToBring(const Arrival& arrival) {
  const std::optional<SequenceNumber>& join = arrival.packet.options.join;
  // With a lead of 500, a finished stream passes if its join option says 400 or 500, and is turned
  // away if it says 501 or if there is no such option.
  if (!arrival.packet.options.fin || (join && !join->after(arrival.packet.lead))) return true;
  vyr_log(arrival.instance.logger, message::closedAlready, streamIdText(arrival.packet.streamId));
  // Only the id is entered, not the sender's key, so a new stream from the same address and port
  // is still heard.
  reject_stream(arrival.instance, arrival.packet.streamId);
  return false;
}

// ---- What the packet says of its stream ----

// Without either option it is a unicast stream whose handshake is long past.
StreamTerms termsOf(const ReceivedPacket& packet) {
  // Being unicast, such a stream passes the group check, is judged by checkHandshake, and gets an
  // answer when it is rejected.
  StreamTerms unicast;
  unicast.unicast = true;
  return packet.options.terms.value_or(unicast);
}

// All that is known of one stream while it is judged, made anew for each pass of the loop in
// check_new_stream. Members are initialised in the order of their declaration, so arrival has to
// stand before instance and packet, and terms before feedbackMode. It refers to the arrival and
// must not outlive it.
struct Candidate {
  const Arrival& arrival;
  VyrRxInstance& instance = arrival.instance;
  const ReceivedPacket& packet = arrival.packet;
  // Read before the checks begin. If it reads 4 and a flush makes it 5 while the stream is judged,
  // reject_stream makes no entry, so a verdict from before the flush does not undo it.
  std::uint32_t flushes = rejectionFlushes(instance);

  StreamTerms terms = termsOf(packet);
  std::string idText = streamIdText(packet.streamId);
  StreamAddress address{};
  Route route{};
  std::string sourceText{};
  int mode = VYR_UNRELIABLE;
  int feedbackMode = terms.feedbackMode.value_or(VYR_FEEDBACK_NAK);
  MessageLayout layout{};

  // Null until findTopic has succeeded; the user pointer is chosen there, too.
  TopicRef topic{};
  void* user = nullptr;

  std::string_view topicName() const { return packet.options.topicName; }
};

VyrAddr addressOf(Bytes bytes) {
  return VyrAddr::of(bytes.data(), bytes.size());
}

void readAddresses(Candidate& candidate) {
  const Arrival& arrival = candidate.arrival;
  const ReceivedPacket& packet = candidate.packet;
  const VyrAddr sender = arrival.buffer->source.address();  // none on shared memory
  const VyrAddr named = addressOf(packet.options.sourceAddress);

  // The path goes into the route. For an SPM it is the packet's own NLA, even when a source
  // address option is present; a data packet uses that option and then the sender's address.
  VyrAddr path = packet.isSpm() ? addressOf(packet.sourceNla) : named ? named : sender;
  // Nothing named a path, as with a data packet on shared memory that has no source address
  // option. The first four bytes of the GSI then serve as an IPv4 address.
  if (!path) path = addressOf(Bytes(packet.header.gsi).first(ipv4Length));
  candidate.route = {arrival.port, arrival.buffer->connection, path, arrival.scope()};
  // The source is picked in another order than the path: the option first, then the sender, and
  // the path only when both are empty. For an SPM the two can therefore differ.
  candidate.address = {packet.header.gsi, packet.header.sourcePort, packet.header.destinationPort,
                       named    ? named
                       : sender ? sender
                                : path,
                       addressOf(candidate.terms.destination)};
  candidate.sourceText = vyr_ntop(candidate.address.source);
}

// Two bits have four values; three of them name a mode here, and the one that is left means
// disabled.
int brisklaneModeOf(std::uint8_t modeByte) {
  switch (modeByte & modeBrisklaneBits) {
    case modeBrisklaneLabel: return VYR_BKL_MODE_LABEL;
    case modeBrisklaneBitmap: return VYR_BKL_MODE_BITMAP;
    case modeBrisklaneName: return VYR_BKL_MODE_NAME;
    default: return VYR_BKL_MODE_DISABLED;
  }
}

void readModes(Candidate& candidate) {
  const std::optional<MessageNumbers>& numbers = candidate.packet.options.numbers;
  const std::optional<std::uint8_t> modeByte = candidate.terms.mode;
  // The mode byte goes before the reliability in the message numbers, and the mask is applied to
  // whichever was taken. With neither, the mode is 0.
  candidate.mode = modeByte.value_or(numbers ? numbers->reliability : 0) & modeReliabilityBits;
  // Just a data packet is taken as coming from the primary. An SPM with the same code keeps it
  // unchanged.
  if (candidate.mode == modeFailoverData && candidate.packet.isData())
    candidate.mode = VYR_RELIABLE_FAILOVER_PRIM;
  candidate.layout = {brisklaneModeOf(modeByte.value_or(0)), candidate.terms.properties};
}

// The fields that vyrStreamInfo and vyrStreamOffer have in common.
template <typename Description>
void describe(const Candidate& candidate, Description& description) {
  // Filling the offer and the stream's lasting info by the same code keeps what the application is
  // asked about equal to what it sees later.
  const VyrAddr& group = candidate.address.group;
  std::memcpy(description.stream_id, &candidate.packet.streamId, sizeof description.stream_id);
  description.port = candidate.address.sourcePort;
  description.brisk_lane_mode = candidate.layout.brisklaneMode;
  description.msg_properties_enabled = candidate.layout.properties;
  description.options = (candidate.terms.orderInformation ? VYR_STREAM_ORDER_INFO : 0) |
                        (group.length == ipv6Length ? VYR_STREAM_IPV6_GROUP : 0) |
                        (is_multicast_addr(group) ? 0 : VYR_STREAM_NOT_MULTICAST);
  description.has_msg_numbers = candidate.packet.options.numbers.has_value();
}

// ---- Streams that are not for us ----

void answer(const Candidate& candidate, std::uint8_t status, SequenceNumber sequence) {
  // For a stream that is not unicast this does nothing, so callers need not ask first.
  if (candidate.terms.unicast)
    submitResponsePack(candidate.instance, status, candidate.address, candidate.route, sequence);
}

// Gives false, so that a check can end with it.
bool reject(const Candidate& candidate) {
  // Unlike rejectSender, this enters the id alone, and not after a flush. The transmitter is
  // answered in either case.
  reject_stream(candidate.instance, candidate.packet.streamId, candidate.flushes);
  answer(candidate, handshakeRejected, candidate.packet.trail);
  return false;
}

// Dereferences the topic, so it may be called only after findTopic gave true.
void tellTopic(const Candidate& candidate, int type, const char* text) {
  const vyrEvent event = eventAbout(candidate.packet.streamId, candidate.address.sourcePort,
                                    candidate.sourceText, candidate.topicName());
  putTopicEvent(candidate.instance, *candidate.topic, event, type, {text});
}

// Asked twice: by checkGroup, where a missing group ends the matter, and by enterInTable, where a
// group that was left in the meantime is just noted in the stream.
bool lacksItsGroup(const Candidate& candidate) {
  const VyrAddr& group = candidate.address.group;
  return !candidate.terms.unicast && !candidate.arrival.port->isSharedMemory() && is_multicast_addr(group) &&
         !isJoined(candidate.instance, group);
}

bool checkGroup(const Candidate& candidate) {
  if (!lacksItsGroup(candidate)) return true;
  // The same stream may yet come by another of its destinations.
  if (candidate.terms.mbuProbe && candidate.instance.advanced.MbuFilterMcastAddr == 0) return false;
  // The probe dropped above leaves no entry in the list, so its next packet is judged afresh. When
  // MbuFilterMcastAddr is not 0, a probe is rejected here like other streams.
  vyr_log(candidate.instance.logger, message::streamGroupNotJoined, candidate.idText, candidate.sourceText,
          candidate.address.sourcePort, vyr_ntop(candidate.address.group));
  return reject(candidate);
}

bool checkPorts(const Candidate& candidate) {
  // A data port of 0 skips the repair port as well. With a data port of 5000 and a repair port of
  // 0, only 5000 is looked up.
  if (candidate.arrival.port->isSharedMemory() || candidate.terms.dataPort == 0) return true;
  for (const int port : {candidate.terms.dataPort, candidate.terms.repairPort}) {
    if (port == 0 || rx_port_in_use(candidate.instance, port)) continue;
    vyr_log(candidate.instance.logger, message::streamPortNotOpen, candidate.idText, port);
    return reject(candidate);
  }
  return true;
}

bool checkHandshake(const Candidate& candidate) {
  const StreamTerms& terms = candidate.terms;
  const std::vector<std::uint8_t>& ownId = candidate.instance.config.p2pId;
  if (!terms.unicast) return true;
  // A receiver can enter a unicast stream only while its handshake is going on. The default terms
  // of a packet without either option are judged here, too.
  if (terms.handshakeStatus != handshakeInProgress) {
    vyr_log(candidate.instance.logger, message::notInHandshake, candidate.idText, terms.handshakeStatus);
    return reject(candidate);
  }
  // An empty identifier asks for no particular receiver. Otherwise length and content must both
  // match.
  if (terms.p2pId.empty() || std::ranges::equal(terms.p2pId, ownId)) return true;
  // Their addresses, not their bytes: the identifier is what lets a stream in.
  vyr_log(candidate.instance.logger, message::p2pIdDiffers, candidate.idText, terms.p2pId.size(),
          ownId.size(), Hex(terms.p2pId.data()), Hex(ownId.data()));
  return reject(candidate);
}

bool findTopic(Candidate& candidate) {
  vyrStreamOffer offer{};
  // A topic of that very name goes first; the offer is filled and the accept step asked only when
  // there is none.
  candidate.topic = find_topic_by_name(candidate.instance, candidate.topicName());
  if (!candidate.topic) {
    describe(candidate, offer);
    copyText(offer.source_address, candidate.sourceText);
    copyText(offer.topic_name, candidate.topicName());
    // This points into the packet's options and is no copy, so it may be used only as long as the
    // packet lives.
    offer.authentication_message = candidate.packet.options.authentication.data();
    offer.authentication_message_length =
        static_cast<std::int32_t>(candidate.packet.options.authentication.size());
    candidate.topic = find_topic_by_accept(candidate.instance, offer);
  }
  if (!candidate.topic) {
    vyr_log(candidate.instance.logger, message::notRequested, candidate.idText);
    return reject(candidate);
  }
  // After a match by name the offer is still zeroed, so the topic's own pointer is taken. A
  // pointer left in the offer by find_topic_by_accept goes before it.
  candidate.user = offer.user != nullptr ? offer.user : candidate.topic->parameters.user;
  return true;
}

// ---- Streams that do not suit their topic ----

struct Mismatch {
  bool found;
  const LogMessage& text;
  const char* reason;
};

bool checkCompatibility(const Candidate& candidate) {
  const vyrRxTopic& topic = *candidate.topic;
  const int wanted = topic.parameters.brisk_lane_mode;
  const bool otherBrisklane = !topic.anyBrisklane && wanted != candidate.layout.brisklaneMode;
  const bool otherProperties = !topic.anyProperties && topic.properties != candidate.layout.properties;
  // The range test relies on the failover modes having neighbouring values between these two.
  const bool fromFailover =
      candidate.mode >= VYR_RELIABLE_FAILOVER && candidate.mode <= VYR_RELIABLE_FAILOVER_BU_RPLY;
  // A failover topic needs a failover stream: one that is merely reliable is too weak for it,
  // though it is enough for a reliable topic.
  const bool tooWeak =
      (topic.isReliable() && candidate.mode == VYR_UNRELIABLE) || (topic.isFailover() && !fromFailover);
  const bool wantsAcks = !topic.isReliable() && candidate.feedbackMode != VYR_FEEDBACK_NAK;
  const Mismatch mismatches[] = {
      {topic.isFailover() && !candidate.packet.options.numbers, message::lacksMessageNumbers,
       "Stream without VYR_OPT_MSG_INFO was received by VYR_RELIABLE_FAILOVER topic."},
      {otherBrisklane && wanted == VYR_BKL_MODE_DISABLED, message::unwantedBrisklane,
       "Brisklane stream was received by non-Brisklane topic."},
      {otherBrisklane && wanted == VYR_BKL_MODE_LABEL, message::lacksLabels,
       "non-LabelBrisklane stream was received by LabelBrisklane topic."},
      {otherBrisklane && wanted == VYR_BKL_MODE_BITMAP, message::lacksBitmaps,
       "non-BitmapBrisklane stream was received by BitmapBrisklane topic."},
      {otherBrisklane && wanted == VYR_BKL_MODE_NAME, message::lacksNames,
       "non-NameBrisklane stream was received by NameBrisklane topic."},
      {otherProperties && topic.properties, message::lacksProperties,
       "non-PropertiesEnabled stream was received by PropertiesEnabled topic."},
      {otherProperties && !topic.properties, message::unwantedProperties,
       "PropertiesEnabled stream was received by non-PropertiesEnabled topic."},
      {tooWeak, message::notReliableEnough, "Received stream with reliability below the required."},
      {wantsAcks, message::unwantedAcks, "Unreliable stream that requires acks."},
      {!tooWeak && !wantsAcks && candidate.terms.orderInformation, message::unwantedOrderInfo,
       "Order info enabled for stream received by the non-tier topic."},
  };
  const auto log = [&](const LogMessage& text) {
    vyr_log(candidate.instance.logger, text, candidate.idText, candidate.topicName(), candidate.mode,
            topic.parameters.reliability_level);
  };
  // Each mismatch found is logged, but the last one in the table gives the reason for the event. A
  // stream that lacks both message numbers and properties logs two lines and reports the
  // properties, so the order of the entries matters.
  const char* reason = nullptr;
  for (const Mismatch& mismatch : mismatches) {
    if (!mismatch.found) continue;
    log(mismatch.text);
    reason = mismatch.reason;
  }
  if (reason != nullptr) {
    // The id is rejected right after this, so later packets end at the first lookup and do not
    // repeat the event.
    tellTopic(candidate, VYR_RELIABILITY, reason);
    return reject(candidate);
  }
  // More reliability than asked for is no mismatch. For a topic that is not reliable,
  // create_stream then sets the stream's mode to unreliable.
  if ((!topic.isReliable() && candidate.mode != VYR_UNRELIABLE) || (!topic.isFailover() && fromFailover))
    log(message::moreReliableThanAsked);
  return true;
}

// ---- Streams that are taken ----

SequenceNumber join(const Candidate& candidate) {
  const ReceivedPacket& packet = candidate.packet;
  const vyrRxTopic& topic = *candidate.topic;
  // Read once, so that the choice of the join point and the log line speak of the same message
  // number.
  const std::uint64_t nextMessage = topic.nextMessage;
  const JoinPoint point =
      chooseJoinPoint(packet, candidate.feedbackMode, {topic.isFailover(), nextMessage, topic.backtrack()});
  const MessageNumbers numbers = packet.options.numbers.value_or(MessageNumbers{});
  vyr_log(candidate.instance.logger, message::streamDiscovered, candidate.idText, candidate.topicName(),
          packet.header.type, candidate.mode, candidate.feedbackMode, static_cast<int>(point.rule),
          packet.trail, point.sequence, packet.lead, numbers.oldest, nextMessage, numbers.first);
  // A missed late join does not stop the stream: the topic is told, and the stream still begins at
  // the chosen sequence.
  if (point.missed) {
    vyr_log(candidate.instance.logger, message::lateJoinFailed, candidate.idText, packet.trail,
            *point.missed);
    tellTopic(candidate, VYR_LATE_JOIN_FAILURE, "Failed to start late join session.");
  }
  return point.sequence;
}

void setIdentity(const Candidate& candidate, vyrRxStream& stream) {
  stream.id = candidate.packet.streamId;
  stream.idText = candidate.idText;
  stream.sourceText = candidate.sourceText;
  stream.groupText = vyr_ntop(candidate.address.group);
  stream.topicName = candidate.topicName();
  stream.topic = candidate.topic;
  stream.address = candidate.address;
  stream.layout = candidate.layout;
  describe(candidate, stream.info);
  stream.info.user = candidate.user;
  // The info points into the stream's own strings. They have to be set before this and left alone
  // afterwards, or the pointers would dangle.
  stream.info.source_address = stream.sourceText.c_str();
  stream.info.topic_name = stream.topicName.c_str();
}

void setRepair(const Candidate& candidate, Repair& repair, SequenceNumber joinPoint) {
  const VyrRxInstance& instance = candidate.instance;
  // Without a reliable topic there is no repair window, so code that uses it has to ask whether it
  // is there.
  if (candidate.topic->isReliable()) repair.window.emplace(instance.sizes.maxPackets, joinPoint);
  // Both marks stand just before the join point: a join at 100 sets them to 99, so 100 is the
  // first packet still to be examined.
  repair.lastExamined = repair.lastNaked = joinPoint - 1;
  repair.ncfTimeout.milli = instance.advanced.NackTimeoutNCF;
  repair.dataTimeout.milli = instance.advanced.NackTimeoutData;
  // With NAKs switched off for the topic, repair starts out suspended for good.
  if (candidate.topic->nakMode == VYR_RX_FEEDBACK_OFF) repair.suspendedUntil = never;
}

void setAcknowledgement(const Candidate& candidate, Acknowledgement& ack, SequenceNumber joinPoint) {
  const vyrRxTopic& topic = *candidate.topic;
  ack.feedbackMode = candidate.feedbackMode;
  if (candidate.feedbackMode != VYR_FEEDBACK_NAK)
    ack.level = topic.parameters.app_level_ack != 0 ? AckLevel::byApplication : AckLevel::onReceipt;
  ack.fast = candidate.packet.options.fastAck.has_value();
  ack.withheld = topic.ackMode == VYR_RX_FEEDBACK_OFF;
  // With a join point of 100 the ack position is 100, the first packet still wanted, while the
  // newest delivered one counts as 99. accept sends this position in the handshake answer.
  ack.position = ack.lastSent = ack.fastTarget = joinPoint;
  ack.newestDelivered.packet = joinPoint - 1;
  ack.lastTime = candidate.instance.clock;
  ack.window = candidate.terms.ackWindow;
  // A negative interval counts as none. A window of 0 with an interval of -5 therefore gets the
  // defaults 1000 and 250, while a window of 64 without an interval stays 64 and 0.
  ack.intervalMilli = std::max(candidate.terms.ackInterval.value_or(0), 0);
  if (ack.window == 0 && ack.intervalMilli == 0) {
    ack.window = defaultAckWindow;
    ack.intervalMilli = defaultAckInterval;
  }
}

StreamRef create_stream(const Candidate& candidate, SequenceNumber joinPoint) {
  const StreamTerms& terms = candidate.terms;
  // This may throw bad_alloc, which accept catches; the stream is not in the table yet, so nothing
  // has to be undone there.
  const auto stream = std::make_shared<vyrRxStream>(candidate.instance.sizes.maxPackets, joinPoint);
  setIdentity(candidate, *stream);
  stream->unicast = terms.unicast;
  stream->lateJoin = candidate.packet.options.join || candidate.topic->backtrack() > 0;
  stream->receiverRecords = terms.receiverRecords.value_or(false);
  stream->mode = candidate.topic->isReliable() ? candidate.mode : VYR_UNRELIABLE;
  stream->mbu = terms.mbuProbe ? MbuState::oneDestination : MbuState::none;
  stream->mbuDestination = terms.mbuDestination;
  stream->heartbeatTimeout = terms.heartbeatTimeout.value_or(defaultHeartbeatTimeout);
  // Starting from the present keeps the new stream from looking as if it had long been silent.
  stream->lastActivity = candidate.instance.clock;
  // The join point, not the packet's own trail, is the start: what lies before it is not missing
  // to this stream.
  stream->trail = joinPoint;
  stream->lead = candidate.packet.lead;
  stream->announced = candidate.packet.options.numbers.value_or(MessageNumbers{});
  stream->route = candidate.route;
  setRepair(candidate, stream->repair, joinPoint);
  setAcknowledgement(candidate, stream->ack, joinPoint);
  if (candidate.topic->isFailover()) leaveBeginningOpen(*stream, candidate.packet.trail);
  return stream;
}

// False when the topic was closed since it was found. A group may have been left meanwhile, too.
bool enterInTable(const Candidate& candidate, const StreamRef& stream) {
  const RwHold table(candidate.instance.streams.lock, RwHold::exclusive);
  // The closing flag and the group are looked at under the same hold that covers the entry, so a
  // change made under the table's lock cannot fall between the look and the entry.
  if (candidate.topic->closing) return false;
  stream->groupLeft = lacksItsGroup(candidate);
  stream_hash_add(candidate.instance, stream);
  return true;
}

StreamRef accept(const Candidate& candidate) {
  VyrRxInstance& instance = candidate.instance;
  const SequenceNumber joinPoint = join(candidate);
  StreamRef stream;
  try {
    stream = create_stream(candidate, joinPoint);
    // Null is returned here and after a failed allocation; check_new_stream tells the two apart by
    // the topic's closing flag.
    if (!enterInTable(candidate, stream)) return nullptr;
  } catch (const std::bad_alloc&) {
    logAllocationFailure(instance.logger, "create_stream", sizeof(vyrRxStream));
    vyr_log(instance.logger, message::streamNotCreated);
    // The transmitter is refused, but the id does not go into the rejected list, so a later packet
    // can try again.
    answer(candidate, handshakeRejected, joinPoint);
    return nullptr;
  }
  // Sent only once the stream is in the table, so that packets which follow the answer find it
  // there.
  answer(candidate, handshakeAccepted, stream->ack.position);
  vyr_log(instance.logger, message::streamRecognised, stream->idText, stream->topicName,
          candidate.topic->slot, stream->sourceText, joinPoint, candidate.packet.lead, stream->ack.level,
          stream->unicast ? 1 : 0, candidate.terms.mbuProbe ? 1 : 0, candidate.terms.mbuDestination);
  announceStream(instance, *stream);
  return stream;
}

// The shared hold keeps a topic's close from returning while its accept_stream runs.
bool isWanted(Candidate& candidate) {
  const RwHold table(candidate.instance.streams.lock, RwHold::shared);
  // findTopic stands last, so that the accept step is asked only about streams that passed the
  // other three checks.
  return checkGroup(candidate) && checkPorts(candidate) && checkHandshake(candidate) && findTopic(candidate);
}

}  // namespace

StreamRef check_new_stream(const Arrival& arrival) {
  if (isKnownAsRejected(arrival)) {
    arrival.port->rejectedPackets.add();
    return nullptr;
  }
  // These checks need just the packet and the rejected list, so they run before newStreamLock is
  // taken and keep hopeless packets from waiting for it.
  if (!isOfStartingType(arrival) || !isForOurRawPort(arrival) || !hasSoundOptions(arrival) ||
      !hasMoreToBring(arrival))
    return nullptr;

  // The same stream may have come in on another port meanwhile.
  const std::lock_guard deciding(arrival.instance.streams.newStreamLock);
  // The lock is held until the verdict, so one new stream is decided at a time and the same id
  // cannot be created twice.
  if (StreamRef stream = find_stream(arrival.instance, arrival.packet.streamId)) return stream;
  // Another port may also have rejected the stream while this one waited for the lock.
  if (isKnownAsRejected(arrival)) return nullptr;

  for (;;) {
    Candidate candidate{arrival};
    readAddresses(candidate);
    readModes(candidate);
    if (!isWanted(candidate) || !checkCompatibility(candidate)) return nullptr;
    if (StreamRef stream = accept(candidate)) return stream;
    // If the topic is not closing, memory ran out and the packet is dropped. Otherwise the next
    // pass starts with a fresh Candidate, which reads the count of flushes and looks for a topic
    // anew.
    if (!candidate.topic->closing) return nullptr;
    // Another topic may want it, too.
  }
}

}  // namespace kx::twb::rx
