#include "tests/queuemanager/connection.h"

#include <algorithm>
#include <map>

#include "tests/queuemanager/dialogue.h"

namespace standin {

namespace {

struct Connection {
  Core& core;
  ClientSocket& socket;
  Heartbeats heartbeats = {};
  std::map<std::uint32_t, Dialogue> dialogues = {};  // by conversation; a socket that is not shared has one
  std::uint8_t lastType = 0;
};

Dialogue& addDialogue(Connection& connection, std::uint32_t identifier) {
  Dialogue dialogue{connection.heartbeats, identifier, {connection.core, connection.socket}};
  return connection.dialogues.emplace(identifier, std::move(dialogue)).first->second;
}

// All conversations of a socket run on what the first one has agreed to.
const Conversation& anyConversation(const Connection& connection) {
  return connection.dialogues.begin()->second.conversation;
}

void startConversation(Connection& connection, const SocketAction& action) {
  const Conversation& other = anyConversation(connection);
  expect(action.conversation % 2 == 1 && !connection.dialogues.contains(action.conversation),
         "a conversation starts with a wrong identifier");
  expect(connection.dialogues.size() < other.agreed.conversationsPerSocket,
         "there are more conversations on the socket than agreed");
  Fault fault = connection.core.faults.take(static_cast<std::uint8_t>(Step::startConversation));
  if (fault.close == Close::beforeProcessing) return connection.socket.shutDown();

  Dialogue& dialogue = addDialogue(connection, action.conversation);
  Conversation& conversation = dialogue.conversation;
  conversation.agreed = other.agreed;
  std::memcpy(conversation.clientRandom, other.clientRandom, sizeof other.clientRandom);
  conversation.ccsid = other.ccsid;
  conversation.userId = other.userId;
  conversation.started = true;
  deliver(dialogue, fault.request, startedSegment(action.conversation, conversation.ccsid), fault);

  // After another answer than it expects the client gives the conversation up, and does not tell.
  bool refused = fault.edit || fault.request != 0 || (fault.status && fault.status->code != 0);
  if (refused) connection.dialogues.erase(action.conversation);
}

void stopConversation(Connection& connection, const SocketAction& action) {
  auto ended = connection.dialogues.find(action.conversation);
  expect(ended != connection.dialogues.end(), "a conversation ends that does not exist");
  std::uint16_t ccsid = ended->second.conversation.ccsid;
  endConversation(ended->second.conversation, false);
  connection.dialogues.erase(ended);
  Fault fault = connection.core.faults.take(static_cast<std::uint8_t>(Step::endConversation));
  if (fault.noReply) return;
  if (action.answerWanted) {
    connection.socket.send(socketAction({Action::endConversation, action.conversation}, ccsid));
  }
  if (connection.dialogues.empty()) connection.socket.shutDown();
}

void takeAction(Connection& connection, std::span<const std::uint8_t> segment) {
  constexpr int FirstActionStep = 0x40;
  SocketAction action = readSocketAction(segment);
  connection.core.journal.request(
      static_cast<std::uint8_t>(FirstActionStep + static_cast<int>(action.action)), segment);
  switch (action.action) {
    case Action::startConversation: return startConversation(connection, action);
    case Action::endConversation: return stopConversation(connection, action);
    case Action::requestKeyReset:
      connection.socket.send(socketAction({Action::resetKey}, anyConversation(connection).ccsid));
      return;
    case Action::keyResetDone: return;
    default: throw ProtocolError("a client sends a socket action that is not its own");
  }
}

void checkHeader(const Conversation& conversation, const SegmentHeader& header, std::size_t length) {
  expect(header.byteOrder == 2, "a segment is not in byte order 2");
  expect(header.reserved == 0 && isZero(header.unitOfWork), "the reserved fields of a header are not 0");
  expect(header.compression == 0 || isVerb(header.type), "a segment is compressed that must not be");
  expect(header.ccsid == conversation.ccsid, "the CCSID has changed");
  expect(!conversation.started || length <= conversation.agreed.maxSegmentSize,
         "a segment is longer than agreed");
}

void takeNext(Connection& connection, std::span<std::uint8_t> segment) {
  if (connection.dialogues.empty()) return;  // all have ended, and a test keeps the socket open
  std::string_view form(reinterpret_cast<const char*>(segment.data()), PlainForm.size());
  bool isOfSocket = form == ControlForm;
  Address address = form == AddressedForm ? takeAddress(segment) : Address();
  SegmentHeader header = headerOf(segment);
  connection.lastType = header.type;

  auto dialogue = isOfSocket ? connection.dialogues.begin() : connection.dialogues.find(address.conversation);
  expect(dialogue != connection.dialogues.end(), "a segment comes for a conversation that does not exist");
  Conversation& conversation = dialogue->second.conversation;
  if (conversation.ccsid == 0) conversation.ccsid = header.ccsid;
  checkHeader(conversation, header, segment.size());

  bool isHeartbeat = header.type == SegmentHeartbeat && isOfSocket == connection.socket.isShared();
  if (isHeartbeat) {
    connection.core.journal.request(header.type, segment);
    return takeHeartbeat(connection.heartbeats, conversation, header);
  }
  if (!isOfSocket) return takeSegment(dialogue->second, address.request, segment);
  expect(header.type == SegmentSocketAction, "a segment of the socket is neither a heartbeat nor an action");
  takeAction(connection, segment);
}

// When there is something to do though the client sends nothing.
std::optional<Clock::time_point> nextTime(const Connection& connection) {
  std::optional<Clock::time_point> next;
  for (const auto& [identifier, dialogue] : connection.dialogues) {
    std::optional<Clock::time_point> time = nextTime(dialogue);
    if (time) next = std::min(*time, next.value_or(*time));
  }
  return next;
}

}  // namespace

void serveClient(Core& core, ClientSocket& socket) {
  Connection connection{core, socket};
  addDialogue(connection, Address().conversation);
  std::span<std::uint8_t> segment;
  try {
    ClientSocket::Arrival arrival;
    while ((arrival = socket.receive(segment, nextTime(connection))) != ClientSocket::Arrival::closed) {
      core.stalled.wait(true);
      if (arrival == ClientSocket::Arrival::segment) {
        takeNext(connection, segment);
      } else {
        for (auto& [identifier, dialogue] : connection.dialogues) goOn(dialogue);
      }
    }
  } catch (const ProtocolError& error) {
    core.journal.problem("segment type " + std::to_string(connection.lastType) + ": " + error.what());
  }
  for (auto& [identifier, dialogue] : connection.dialogues) endConversation(dialogue.conversation, false);
}

}  // namespace standin
