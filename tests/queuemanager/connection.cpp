#include "tests/queuemanager/connection.h"

#include <algorithm>
#include <utility>

#include "tests/queuemanager/session_start.h"
#include "tests/queuemanager/verbs.h"

namespace standin {

namespace {

constexpr std::size_t LongestRequest = 128 * 1024 * 1024;

struct LateReply {
  Bytes bytes;
  Clock::time_point due;
  std::optional<std::size_t> breakOffAfter;
};

struct Connection {
  Core& core;
  ClientSocket& socket;
  Conversation conversation;
  bool open = true;
  std::uint8_t lastType = 0;

  // A request that comes in several segments.
  Bytes gathered = {};
  std::vector<std::size_t> cuts = {};
  std::uint8_t gatheredType = 0;

  int heartbeatsOut = 0;  // and not answered yet
  Clock::time_point nextHeartbeat = {};
  std::optional<LateReply> lateReply = {};
};

void send(Connection& connection, std::span<const std::uint8_t> bytes) {
  if (!connection.socket.send(bytes)) connection.open = false;
}

void sendHeartbeat(Connection& connection) {
  ++connection.heartbeatsOut;
  send(connection, singleSegment(SegmentHeartbeat, FlagAnswerWanted, connection.conversation.ccsid));
}

void sendReply(Connection& connection, std::span<const std::uint8_t> reply,
               std::optional<std::size_t> breakOffAfter) {
  if (breakOffAfter) reply = reply.first(std::min(reply.size(), *breakOffAfter));
  send(connection, reply);
  if (breakOffAfter) connection.open = false;
}

Bytes substitute(Connection& connection, Bytes reply, const Fault& fault) {
  std::uint16_t ccsid = connection.conversation.ccsid;
  if (fault.status) return statusSegment(ccsid, *fault.status);
  if (!fault.securityMessage) return reply;
  connection.conversation.answerAfterSecurity = std::move(reply);
  auto length = static_cast<std::uint32_t>(fault.securityMessage->size());
  Bytes data(sizeof length);
  std::memcpy(data.data(), &length, sizeof length);
  data.insert(data.end(), fault.securityMessage->begin(), fault.securityMessage->end());
  return singleSegment(SegmentSecurity, FlagAnswerWanted, ccsid, data.data(), data.size());
}

void setResult(Bytes& reply, Result result) {
  std::memcpy(reply.data() + sizeof(SegmentHeader) + offsetof(ApiHeader, completionCode), &result,
              sizeof result);
}

void shorten(Bytes& segment, std::size_t length) {
  segment.resize(length);
  std::uint32_t stated = bigEndian(static_cast<std::uint32_t>(length));
  if (length >= offsetof(SegmentHeader, byteOrder)) {
    std::memcpy(segment.data() + offsetof(SegmentHeader, length), &stated, sizeof stated);
  }
}

// Sends the reply with everything that a test wants wrong with it.
void deliver(Connection& connection, Bytes reply, const Fault& fault) {
  if (fault.close == Close::afterProcessing) {
    connection.open = false;
    return;
  }
  if (fault.result && reply.size() >= FirstPart) setResult(reply, *fault.result);
  reply = substitute(connection, std::move(reply), fault);
  if (reply.empty()) return;
  if (fault.edit) fault.edit(reply);
  if (fault.shortenTo) shorten(reply, *fault.shortenTo);
  for (int i = 0; i < fault.heartbeats; ++i) sendHeartbeat(connection);
  if (fault.delay.count() > 0) {
    connection.lateReply = LateReply{std::move(reply), Clock::now() + fault.delay, fault.breakOffAfter};
    return;
  }
  sendReply(connection, reply, fault.breakOffAfter);
}

Bytes process(Connection& connection, const Flow& request, const Fault& fault) {
  Conversation& conversation = connection.conversation;
  switch (request.type) {
    case SegmentInitial: return answerInitialData(conversation, request.bytes, fault);
    case SegmentUserIdentifier: takeUserIdentifier(conversation, request.bytes); return {};
    case SegmentAuthentication: return answerAuthentication(conversation, request.bytes);
    default: return answerVerb(conversation, request, fault);
  }
}

std::chrono::seconds heartbeatInterval(const Connection& connection) {
  return std::chrono::seconds(connection.conversation.agreed.heartbeatInterval);
}

void takeRequest(Connection& connection, const Flow& request) {
  Conversation& conversation = connection.conversation;
  expect(connection.heartbeatsOut == 0, "a heartbeat was not answered");
  expect(!conversation.waitingGet && !connection.lateReply,
         "a request comes before the reply to the last one");
  expect(conversation.started || request.type == SegmentInitial, "a request comes before the initial data");
  Fault fault = connection.core.faults.take(request.type);
  if (fault.close == Close::beforeProcessing) {
    connection.open = false;
    return;
  }
  Bytes reply = process(connection, request, fault);
  if (conversation.waitingGet) {
    connection.nextHeartbeat = Clock::now() + heartbeatInterval(connection);
    return;
  }
  deliver(connection, std::move(reply), fault);
}

void takeVerbSegment(Connection& connection, const SegmentHeader& header,
                     std::span<const std::uint8_t> segment) {
  bool first = header.flags & FlagFirst;
  bool last = header.flags & FlagLast;
  expect(first == connection.gathered.empty(), "the segments of a request are not marked as they must be");
  if (first) connection.core.journal.request(header.type, segment);
  if (first && last) return takeRequest(connection, {header.type, segment, {}});

  if (first) {
    connection.gatheredType = header.type;
    connection.cuts.clear();
    expect(segment.size() >= FirstPart, "the first segment of a request is too short");
    std::size_t announced = bigEndian(apiHeaderOf({header.type, segment, {}}).callLength);
    connection.gathered.reserve(std::min(announced, LongestRequest));
  } else {
    expect(header.type == connection.gatheredType, "the segments of a request have different types");
    connection.cuts.push_back(connection.gathered.size());
    segment = segment.subspan(sizeof header);
  }
  connection.gathered.insert(connection.gathered.end(), segment.begin(), segment.end());
  if (!last) return;
  Bytes request = std::move(connection.gathered);
  connection.gathered.clear();
  takeRequest(connection, {header.type, request, std::move(connection.cuts)});
}

void takeHeartbeat(Connection& connection, const SegmentHeader& header) {
  if (header.flags & FlagAnswerWanted) {
    send(connection, singleSegment(SegmentHeartbeat, 0, connection.conversation.ccsid));
    return;
  }
  expect(connection.heartbeatsOut > 0, "a heartbeat is answered that was not sent");
  --connection.heartbeatsOut;
}

// The client ends the session, or its part of a security exchange. At the lowest levels a session ends
// without a disconnect.
void takeStatus(Connection& connection, const SegmentHeader& header) {
  if (header.flags & FlagChannelEnds) {
    if (connection.conversation.agreed.level <= 3) endConversation(connection.conversation, true);
    connection.open = false;
    return;
  }
  expect(!connection.conversation.answerAfterSecurity.empty(),
         "a status comes that does not end the session");
  connection.conversation.answerAfterSecurity.clear();
}

void takeSecurity(Connection& connection) {
  Bytes answer = std::exchange(connection.conversation.answerAfterSecurity, {});
  expect(!answer.empty(), "a security message comes without being asked for");
  send(connection, answer);
}

void checkHeader(const Conversation& conversation, const SegmentHeader& header, std::size_t length) {
  expect(header.byteOrder == 2, "a segment is not in byte order 2");
  expect(header.reserved == 0 && isZero(header.unitOfWork), "the reserved fields of a header are not 0");
  expect(header.compression == 0, "a segment is compressed though that was not agreed");
  expect(header.ccsid == conversation.ccsid, "the CCSID has changed");
  expect(!conversation.started || length <= conversation.agreed.maxSegmentSize,
         "a segment is longer than agreed");
}

void takeSegment(Connection& connection, std::span<const std::uint8_t> segment) {
  SegmentHeader header = headerOf(segment);
  connection.lastType = header.type;
  if (connection.conversation.ccsid == 0) connection.conversation.ccsid = header.ccsid;
  checkHeader(connection.conversation, header, segment.size());
  if (isVerb(header.type)) return takeVerbSegment(connection, header, segment);
  connection.core.journal.request(header.type, segment);
  switch (header.type) {
    case SegmentInitial:
    case SegmentUserIdentifier:
    case SegmentAuthentication: return takeRequest(connection, {header.type, segment, {}});
    case SegmentHeartbeat: return takeHeartbeat(connection, header);
    case SegmentStatus: return takeStatus(connection, header);
    case SegmentSecurity: return takeSecurity(connection);
    default: throw ProtocolError("a segment has the type " + std::to_string(header.type));
  }
}

// When there is something to do though the client sends nothing.
std::optional<Clock::time_point> nextTime(const Connection& connection) {
  if (connection.lateReply) return connection.lateReply->due;
  if (!connection.conversation.waitingGet) return {};
  Clock::time_point until = connection.conversation.waitingGet->until;
  return heartbeatInterval(connection).count() == 0 ? until : std::min(until, connection.nextHeartbeat);
}

void goOn(Connection& connection) {
  if (connection.lateReply && Clock::now() >= connection.lateReply->due) {
    LateReply late = *std::exchange(connection.lateReply, {});
    return sendReply(connection, late.bytes, late.breakOffAfter);
  }
  if (!connection.conversation.waitingGet) return;
  Fault fault = connection.conversation.waitingGet->fault;
  Bytes reply = retryGet(connection.conversation);
  if (!reply.empty()) return deliver(connection, std::move(reply), fault);
  if (heartbeatInterval(connection).count() == 0 || Clock::now() < connection.nextHeartbeat) return;
  sendHeartbeat(connection);
  connection.nextHeartbeat += heartbeatInterval(connection);
}

}  // namespace

void serveClient(Core& core, ClientSocket& socket) {
  Connection connection{core, socket, {core, socket}};
  std::span<const std::uint8_t> segment;
  try {
    while (connection.open) {
      switch (socket.receive(segment, nextTime(connection))) {
        case ClientSocket::Arrival::segment: takeSegment(connection, segment); break;
        case ClientSocket::Arrival::closed: connection.open = false; break;
        default: goOn(connection);
      }
    }
  } catch (const ProtocolError& error) {
    core.journal.problem("segment type " + std::to_string(connection.lastType) + ": " + error.what());
  }
  endConversation(connection.conversation, false);
}

}  // namespace standin
