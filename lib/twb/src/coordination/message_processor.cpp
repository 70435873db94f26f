// The MessageProcessor: receives the manager's packets, pairs answers with their requests, and hands each
// message to its handler.
#include "lib/twb/src/coordination/client_messages.h"
#include "lib/twb/src/coordination/client_threads.h"
#include "lib/twb/src/coordination/connection.h"
#include "lib/twb/src/coordination/handlers.h"
#include "lib/twb/src/coordination/listener_calls.h"
#include "lib/twb/src/coordination/requests.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::cm {
namespace {

namespace says = client_messages;

// ---- Messages ----

bool handleNothing(twbCMClientInstance&, ReceivedMessage&) {
  // True counts as handled, so these messages are not added to the dropped ones.
  return true;
}

// Tells parseAnswer and dispatch how to treat a type. A route left at its defaults has no handler,
// which dispatch logs as an unknown type.
struct Route {
  Handler* handler = nullptr;
  bool isAnswer = false;  // it has a response header, and a request
  bool defers = false;    // it may lengthen the deferred list without bound
};

// The predicates at the end catch whole groups of types that have no case of their own. Disconnect
// answers are not marked as answers, so no request is looked up for them and their body stays
// unread.
Route routeOf(MessageType type) {
  switch (type) {
    case TWBCM_MSG_HEARTBEAT_RESP: return {handleHeartbeatResponse};
    case TWBCM_MSG_CONNECT_RESP: return {.handler = handleConnectResponse, .isAnswer = true};
    case TWBCM_MSG_CONNECT_NODE_RESP: return {.handler = handleConnectNodeResponse, .isAnswer = true};
    case TWBCM_MSG_DISCONNECT_RESP:
    case TWBCM_MSG_DISCONNECT_NODE_RESP: return {handleNothing};

    case TWBCM_MSG_RESOLVE_TX_MAP_RESP:
    case TWBCM_MSG_RESOLVE_RX_MAP_RESP:
    case TWBCM_MSG_RESTORE_TX_MAP_RESP:
    case TWBCM_MSG_RESTORE_RX_MAP_RESP: return {.handler = handleMapMessage, .isAnswer = true};
    case TWBCM_MSG_GET_MAP_UPDATE_RESP:
      return {.handler = handleMapMessage, .isAnswer = true, .defers = true};
    case TWBCM_MSG_MAP_UPDATE: return {.handler = handleMapMessage, .defers = true};
    case TWBCM_MSG_REMOVE_MAP_RESP: return {.handler = handleMapRemoved, .isAnswer = true};
    case TWBCM_MSG_RX_STORE_LOCATION_RESP:
    case TWBCM_MSG_TX_STORE_LOCATION_RESP: return {.handler = handleStoreLocation, .isAnswer = true};

    case TWBCM_MSG_TIER_LEADERSHIP_REQUEST_RESP:
    case TWBCM_MSG_TIER_LEADERSHIP_RELEASE_RESP:
      return {.handler = handleLeadershipMessage, .isAnswer = true};
    case TWBCM_MSG_TIER_LEADERSHIP_STATUS: return {handleLeadershipMessage};
    case TWBCM_MSG_TIER_LEADERSHIP_PROBE: return {handleLeadershipProbe};

    default:
      if (isAcknowledgement(type)) return {.handler = handleAcknowledgement, .isAnswer = true};
      if (isManagerRequest(type)) return {.handler = handleManagerRequest, .defers = true};
      return {};
  }
}

// A refused connect counts as unanswered, unless the refusal tells what to try instead.
bool handleErrorStatus(twbCMClientInstance& client, const ReceivedMessage& message, std::int32_t status) {
  // Returning before endRequest leaves the request open, and the message counts as dropped.
  if (message.type == TWBCM_MSG_CONNECT_NODE_RESP) return false;
  if (message.type == TWBCM_MSG_CONNECT_RESP)
    return status == statusVersionTooHigh &&
           connectWithLowerVersion(client, *message.request, message.version);

  // An answer with an error status does not pass through dispatch, so the time is noted here as
  // well.
  client.last_received_milli = clientMilliseconds();
  twbCMNode& node = *message.requester;
  endRequest(client, *message.request, Ending::errorStatus, status);
  // Judged after endRequest, so it sees the state in which that has left the node.
  if (status == statusUnknownNode && node.state == State::connected) registerAgain(node);
  return true;
}

// The time is noted first, so even a message of unknown type, or one refused for want of room,
// shows that the manager is alive.
bool dispatch(twbCMClientInstance& client, const Route& route, ReceivedMessage& message) {
  client.last_received_milli = clientMilliseconds();
  if (route.handler == nullptr) {
    // Position plus remaining gives the length of the whole message, however much of it has been
    // read.
    logToNodes(client, says::unknownTypeReceived, message.type, message.msg_sqn,
               message.body.position() + message.body.remaining(), client.id(), client.serverId());
    return false;
  }
  // Checked before the handler runs, so a refused message has changed nothing yet. If it is an
  // answer, parseAnswer leaves its request open unless the map is gone.
  if (route.defers && client.deferred.size() >= mostDeferredCalls) return false;
  return route.handler(client, message);
}

// The response header is 6 bytes at the start of the body: the request's number in 4 and the
// status in 2. The handler then reads on from there.
bool parseAnswer(twbCMClientInstance& client, const Route& route, ReceivedMessage& message) {
  message.req_sqn = message.body.u32();
  const std::int32_t status = message.body.u16();
  if (!message.body.ok()) return false;

  const Hex source{message.source_id};
  message.request = twbcm_cli_find_request(client, {message.req_sqn});
  if (message.request == nullptr) {
    logToNodes(client, says::noRequestFound, message.type, message.msg_sqn, message.req_sqn, client.id(),
               source);
    // Not counted as dropped. A request that was sent twice may be answered twice, and the first
    // answer has already ended it.
    return true;
  }
  // The number alone is not enough: a handler must not work on a request of another kind. After a
  // mismatch the request stays open for its proper answer.
  if (answerTo(message.request->msg_type) != message.type) {
    logToNodes(client, says::answerDoesNotMatch, message.type, message.msg_sqn, message.req_sqn, client.id(),
               source, message.request->msg_type, message.request->msg_sqn);
    return false;
  }
  // Set before the status is judged, because handleErrorStatus needs the node too.
  message.requester = nodeAt(client, message.request->node);
  // Handlers of answers therefore see successes only.
  if (status != statusSuccess) return handleErrorStatus(client, message, status);

  const bool handled = dispatch(client, route, message);
  // Looked up again by number instead of through message.request, since the request may be gone
  // once the handler has run. An unhandled answer ends it only if its map is lost; otherwise it
  // stays open.
  if (twbCMRequest* request = twbcm_cli_find_request(client, {message.req_sqn})) {
    if (handled)
      endRequest(client, *request, Ending::answered);
    else if (hasLostItsMap(client, *request))
      endRequest(client, *request, Ending::discarded);
  }
  return handled;
}

// False for a message that is dropped.
bool twbcm_cli_parse_message(twbCMClientInstance& client, std::uint64_t sourceId, std::int32_t version,
                             Bytes bytes) {
  constexpr std::size_t fragmentInformationLength = 8;
  PacketReader in(bytes);
  const auto type = static_cast<MessageType>(in.u16());
  const std::uint32_t msg_sqn = in.u32();
  const std::uint8_t fragmented = in.u8();
  // The message header takes 7 bytes (type 2, number 4, flag 1), or 15 with the fragment
  // information, which is passed over unread.
  if (fragmented != 0) in.skip(fragmentInformationLength);
  if (!in.ok()) return false;
  logToNodes(client, says::messageReceived, type, msg_sqn, bytes.size(), fragmented, client.id(),
             Hex{sourceId});

  // Before the client is connected there is no server to compare with, so a connect answer alone
  // gets through. It may also come from another source id later on.
  if (type != TWBCM_MSG_CONNECT_RESP && (client.state != State::connected || sourceId != client.server_id)) {
    logToNodes(client, says::notFromConnectedServer, type, msg_sqn, bytes.size(), fragmented, client.id(),
               Hex{sourceId}, client.serverId());
    return false;
  }
  // The body is a copy of the reader, already past the message header.
  ReceivedMessage message{
      .type = type, .msg_sqn = msg_sqn, .source_id = sourceId, .version = version, .body = in};
  const Route route = routeOf(type);
  return route.isAnswer ? parseAnswer(client, route, message) : dispatch(client, route, message);
}

// ---- Packets ----

struct PacketHeader {
  // The fields stand in the order of the wire, which the reads in twbcm_cli_parse_packet rely on.
  std::uint32_t signature;
  std::uint32_t version;
  std::uint16_t service_id;
  std::uint64_t source_id;
  std::uint64_t destination_id;
  std::uint32_t packet_sqn;
  std::uint16_t num_msgs;
  // Counts the bytes after the header, without the header itself.
  std::uint32_t packet_length;
};

// The values in `before` come ahead of those of the header, so the text of the message must take
// them first.
template <typename... Before>
void logPacket(twbCMClientInstance& client, const LogMessage& message, const PacketHeader& header,
               std::size_t received, const Before&... before) {
  logToNodes(client, message, before..., Hex{header.signature}, header.version, header.service_id,
             Hex{header.destination_id}, Hex{header.source_id}, header.packet_sqn, header.num_msgs,
             header.packet_length, received);
}

bool isAcceptable(twbCMClientInstance& client, const PacketHeader& header, std::size_t received) {
  logPacket(client, says::packetReceived, header, received);
  // The caller has read the whole header, so the unsigned subtraction does not wrap. With a header
  // of 36 bytes, a datagram of 100 allows a packet_length of up to 64. Surplus bytes and lower
  // versions are accepted.
  if (received - packetHeaderLength < header.packet_length || header.num_msgs == 0 ||
      header.signature != packetSignature || header.version > clientVersion ||
      header.service_id != client.service) {
    logPacket(client, says::packetCorrupted, header, received);
    return false;
  }
  if (header.destination_id != client.client_id) {
    logToNodes(client, says::packetForAnother, header.packet_length, header.num_msgs,
               Hex{header.destination_id}, Hex{header.source_id}, client.id());
    return false;
  }
  return true;
}

// Waits for a packet without the instance lock, then holds the lock while the whole packet is
// handled.
void receiveOnce(twbCMClientInstance& client, WritableBytes buffer) {
  SocketAddress source;
  NetworkError error;
  const int length = vyrRecvPacket(client.receive_socket, source, buffer.data(), buffer.size(), {}, error);

  std::unique_lock hold(client.lock);
  ++client.counts.processorLoops;
  if (length < 0) {
    logToNodes(client, says::receiveFailed, length, error.code, error.text);
    // The lock is released before the pause of 10 ms. The pause keeps a failing socket from
    // turning the thread into a busy loop.
    hold.unlock();
    vyr_sleep_micro(10'000);
  }
  // A length of 0 counts as a loop, but not as a packet.
  if (length <= 0) return;

  ++client.counts.packetsReceived;
  // The address is all that tells the manager from anyone else.
  const bool fromManager = source.address() == client.servers[client.current_server].address.address();
  // A packet from another address is dropped unparsed. The buffer is cut to the bytes received, as
  // the rest may still hold an earlier packet.
  if (!fromManager || !twbcm_cli_parse_packet(client, buffer.first(static_cast<std::size_t>(length))))
    ++client.counts.packetsDropped;
}

}  // namespace

// Runs under the instance lock, which receiveOnce holds. True means that the header was accepted,
// even if some of the messages are dropped; false makes the whole packet count as dropped.
bool twbcm_cli_parse_packet(twbCMClientInstance& client, Bytes datagram) {
  PacketReader in(datagram);
  // Braces evaluate the reads from left to right, which the arguments of an ordinary call would
  // not guarantee.
  const PacketHeader header{in.u32(), in.u32(), in.u16(), in.u64(), in.u64(), in.u32(), in.u16(), in.u32()};
  if (!in.ok()) {
    logToNodes(client, says::packetTooShort, datagram.size(), client.id());
    return false;
  }
  if (!isAcceptable(client, header, datagram.size())) return false;

  // All announced messages count as received at once; those that fail are counted as dropped
  // besides.
  client.counts.messagesReceived += header.num_msgs;
  // The state is checked before each message, because handling one may begin the stop. The
  // messages left over are then not counted as dropped.
  for (std::uint16_t done = 0; done < header.num_msgs && client.state != State::stopping; ++done) {
    const std::uint32_t length = in.u32();
    // The length excludes its own 4 bytes. Taking the bytes here moves the reader to the next
    // message, however much the handler reads.
    const Bytes message = in.bytes(length);
    if (!in.ok()) {
      logPacket(client, says::messageOverruns, header, datagram.size(), done + 1, length);
      // After a bad length the start of the next message cannot be found, so the rest is lost. If
      // the third of 5 overruns, `done` is 2 and 3 are dropped.
      client.counts.messagesDropped += header.num_msgs - done;
      break;
    }
    if (!twbcm_cli_parse_message(client, header.source_id, static_cast<std::int32_t>(header.version),
                                 message))
      ++client.counts.messagesDropped;
  }
  return true;
}

// `closing` is looked at between passes, so the thread ends after the receive under way has
// returned. One buffer serves all passes.
void twbcm_cli_message_processor(twbCMClientInstance& client) {
  std::array<std::uint8_t, packetBufferSize> buffer;
  while (!client.receive_socket.closing) runPass("MessageProcessor", [&] { receiveOnce(client, buffer); });
}

}  // namespace kx::twb::cm
