/*
 * Brings one built packet to the destinations of a topic that it concerns. send_single_packet
 * charges the token bucket, stamps the fields of data packets, and then filters, addresses, seals
 * and transmits destination by destination in list order. The packet's bytes are rewritten in
 * place along the way, so sealing has to follow the last change to them. A failed destination
 * becomes a log line and an event, and the loop goes on to the next one.
 */
#include "lib/twb/src/transmitter/send_packet.h"

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/packet_building.h"
#include "lib/twb/src/transmitter/tcp_destinations.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

constexpr int traceSendSinglePacket = 522;

// An NCF counts as a repair: like RDATA it goes to the repair address, and as a rule only to those
// who asked.
bool isRepair(PacketType type) {
  return type == PacketType::rdata || type == PacketType::ncf;
}

// Under a dynamic limit only new data waits: repairs are what the limit makes room for.
void payForPacket(VyrTxInstance& instance, const Outgoing& packet) {
  // No bucket means no limit. SPMs take the second branch under a limit that is not static, just
  // as RDATA and NCF do.
  if (instance.bucket == nullptr) return;
  if (packet.type == PacketType::odata || instance.config.LimitTransRate == VYR_RATE_STATIC)
    token_bucket_take(*instance.bucket, std::ssize(packet.bytes));
  else
    token_bucket_charge(*instance.bucket, std::ssize(packet.bytes));
}

// Needed again for a repair: its bytes come from the history, so the type has to become RDATA and
// the trail has to be the present one.
void stampData(vyrTxTopic& topic, const Outgoing& packet) {
  PacketWriter(packet.bytes, packetTypeOffset).u8(static_cast<std::uint8_t>(packet.type));
  PacketWriter(packet.bytes, dataTrailOffset).u32(topic.history.trail.load().value);
  if (packet.type == PacketType::odata) noteLeavingPacket(topic, *packet.data);
}

// On raw IP every packet gets the checksum. Elsewhere control packets and whatever goes over TCP
// get the length, and other data gets neither.
Seal sealOf(const VyrTxInstance& instance, const Outgoing& packet) {
  if (instance.onRawIp()) return Seal::checksum;
  return packet.data == nullptr || instance.usesTcp() ? Seal::length : Seal::none;
}

// The asker test comes last, because askers is null for SPM and ODATA and may only be followed for
// a repair.
bool isFor(vyrTxTopic& topic, const Outgoing& packet, const Destination& destination) {
  if (destination.closed || (packet.data != nullptr && !destination.takesData())) return false;
  if (packet.layout.endsStream && !mayHearOfEnd(topic, destination)) return false;  // the next SPM is for it
  return !isRepair(packet.type) || repairsGoToAll(topic) || packet.askers->has(destination.serial);
}

bool transmit(vyrTxTopic& topic, SocketSet& sockets, const Outgoing& packet, Destination& destination,
              NetworkError& error) {
  if (destination.tcp) {
    const int code = sendOverTcp(topic, destination, packet.bytes);
    return code == 0 || error.set(code, errno_name(code));
  }
  const SocketAddress& address = isRepair(packet.type) ? destination.forRepairs : destination.forData;
  // A datagram that left only in part counts as a failure too.
  return vyrSendPacket(sockets[destination.interface], address, packet.bytes.data(), packet.bytes.size(),
                       error) == std::ssize(packet.bytes);
}

void reportFailure(vyrTxTopic& topic, Destination& destination, std::size_t length, const NetworkError& error,
                   DueEvents& events) {
  if (topic.isMbu()) {
    vyr_log(topic.logger(), says::notSentToDestination, length, destination.addressText,
            destination.address.dataPort, topic.streamIdText, error.text);
    events.push_back(destinationEvent(VYR_MBU_DEST_SEND_FAILURE, "Failed to send packet to MBU destination.",
                                      destination));
  } else {
    vyr_log(topic.logger(), says::notSent, length, topic.streamIdText, error.text);
    events.push_back({VYR_SEND_PACKET_FAILURE, "Failed to send packet."});
  }
  // Only a destination with a shared memory region can get past this line, and only an unusable
  // region closes it; other failures leave the destination open.
  if (destination.region == nullptr || !SHM_is_unusable(*destination.region)) return;
  vyr_log(topic.logger(), says::shmUnusable, SHM_name(*destination.region));
  events.push_back(destinationEvent(VYR_TX_SHM_UNUSABLE, "Shared memory region is unusable.", destination));
  const std::lock_guard hold(topic.destinations.lock);
  closeDestination(destination);
}

}  // namespace

bool send_single_packet(vyrTxTopic& topic, SocketSet& sockets, const Outgoing& packet, DueEvents& events) {
  const OperationTrace trace(traceSendSinglePacket);
  VyrTxInstance& instance = topic.instance;
  // Only a warning: the packet is still sent.
  if (std::ssize(packet.bytes) > instance.config.PacketSizeBytes)
    vyr_log(topic.logger(), says::largeControlPacket, packet.bytes.size(), instance.config.PacketSizeBytes,
            packet.type, topic.streamIdText);
  payForPacket(instance, packet);
  if (packet.data != nullptr) stampData(topic, packet);
  // A backup pays and stamps like a primary but transmits nothing. The true makes sendNewPacket
  // count the packet as sent.
  if (packet.type == PacketType::odata && topic.isBackup()) return true;

  bool sent = true;
  for (const DestinationPtr& destination : topic.destinations.list) {
    if (!isFor(topic, packet, *destination)) continue;
    if (topic.destinationComesLater)
      addressPacket(packet.bytes, packet.layout, *destination,
                    packet.type == PacketType::spm && destination->probing);
    // Inside the loop, since addressPacket may just have changed the bytes for this destination.
    sealPacket(packet.bytes, sealOf(instance, packet));
    if (NetworkError error; !transmit(topic, sockets, packet, *destination, error)) {
      reportFailure(topic, *destination, packet.bytes.size(), error, events);
      sent = false;
    }
  }
  // Noted after failures as well, and even when isFor turned every destination down.
  notePacketSent(topic.heartbeat, packet.type == PacketType::spm, vyr_tx_clock_ms(instance));
  return sent || topic.isMbu();
}

}  // namespace kx::twb::tx
