// The MessageTransmitter: packs queued messages into packets and sends them to the current manager.
#include "lib/twb/src/coordination/client_messages.h"
#include "lib/twb/src/coordination/client_threads.h"
#include "lib/twb/src/coordination/requests.h"
#include "lib/twb/src/coordination/sending.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::cm {
namespace {

struct Packet {
  std::array<std::uint8_t, packetBufferSize - 1> bytes;
  std::size_t length = 0;
  std::uint16_t messages = 0;
  std::uint16_t resends = 0;
};

void queuePositions(twbCMClientInstance& client) {
  client.positions_wanted = false;
  if (!client.positions_pending) return;
  bool left = false;
  // `|=` still calls the function for the remaining nodes when one has positions left, which `||`
  // would not. The pending flag then stays set for a later pass.
  forEachNode(client, [&](twbCMNode& node) { left |= twbcm_cli_queue_positions(node, true); });
  client.positions_pending = left;
}

// The count goes up first: sends 1 to 5 wait 100 ms for the next, and the sixth and later ones 1
// s. A connect waits 1 s from the start. The count stops at its maximum, as a wrap to 0 would make
// the request look unsent.
void scheduleResend(twbCMRequest& request) {
  constexpr int quickSends = 5;
  constexpr std::uint64_t quickMilli = 100, slowMilli = 1000;
  if (request.num_sends < UINT16_MAX) ++request.num_sends;
  const bool slow = request.msg_type == TWBCM_MSG_CONNECT || request.num_sends > quickSends;
  request.resend_time = clientMilliseconds() + (slow ? slowMilli : quickMilli);
}

void takeMessages(twbCMClientInstance& client, Packet& packet) {
  // Leaves room for the header, which writeHeader fills in once the count and length are known.
  PacketWriter out(packet.bytes, packetHeaderLength);
  packet.messages = packet.resends = 0;
  // A manager that does not speak 2400 gets one message per packet. A message that does not fit
  // stays at the front for the next packet.
  while (!client.tx_queue.empty() && (packet.messages == 0 || speaks2400(client.server_version)) &&
         out.position() + client.tx_queue.front()->wire_length <= packet.bytes.size()) {
    twbCMRequest& message = *client.tx_queue.pop();
    // A request completed while it was queued is taken out without being sent.
    if (!message.completed) {
      out.bytes(wireOf(message));
      ++packet.messages;
    }
    if (!leaveQueue(client, message)) continue;
    message.server_index = static_cast<std::uint16_t>(client.current_server);
    // Must come before scheduleResend, which raises num_sends even for a first send.
    if (message.num_sends > 0) ++packet.resends;
    scheduleResend(message);
  }
  packet.length = out.position();
}

void writeHeader(const twbCMClientInstance& client, Packet& packet) {
  PacketWriter out(packet.bytes);
  out.u32(packetSignature);
  out.u32(static_cast<std::uint32_t>(client.server_version));
  out.u16(static_cast<std::uint16_t>(client.service));
  out.u64(client.client_id);
  out.u64(client.server_id);
  out.u32(client.packet_sqn.value);
  out.u16(packet.messages);
  out.u32(static_cast<std::uint32_t>(packet.length - packetHeaderLength));
}

// Sends without the instance lock, so a slow socket does not hold up the other threads. The server
// is chosen beforehand, so the log names the one that was tried.
void sendPacket(twbCMClientInstance& client, const Packet& packet, std::unique_lock<std::mutex>& hold) {
  const Server& server = client.servers[client.current_server];
  NetworkError error;
  bool sent = false;
  hold.unlock();
  runPass("MessageTransmitter", [&] {
    sent = vyrSendPacket(client.send_socket, server.address, packet.bytes.data(), packet.length, error) >= 0;
  });
  hold.lock();

  if (sent) {
    ++client.counts.packetsSent;
    client.counts.messagesSent += packet.messages;
    client.counts.messagesResent += packet.resends;
  } else {
    logToNodes(client, client_messages::packetNotSent, client.id(), client.packet_sqn, packet.messages,
               packet.length, client.serverId(), server.configured.ip_address, server.configured.port_number,
               error.code, error.text);
  }
  // The number moves on after a failure too. The messages are not queued again here; their
  // resend_time has already been set.
  ++client.packet_sqn;
}

}  // namespace

void twbcm_cli_message_transmitter(twbCMClientInstance& client) {
  Packet packet;
  std::unique_lock hold(client.lock);
  for (;;) {
    ++client.counts.transmitterLoops;
    client.wake.wait(hold, [&] {
      return !client.tx_queue.empty() || client.positions_wanted || client.state == State::stopping;
    });
    // Messages queued before the stop still go out, since the thread ends only with an empty
    // queue.
    if (client.state == State::stopping && client.tx_queue.empty()) return;

    queuePositions(client);
    takeMessages(client, packet);
    // The queue may have held completed messages alone, or there were no positions to send. No
    // packet without messages is sent.
    if (packet.messages == 0) continue;
    writeHeader(client, packet);
    sendPacket(client, packet, hold);
  }
}

}  // namespace kx::twb::cm
