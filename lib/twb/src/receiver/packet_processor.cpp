#include "lib/twb/src/receiver/packet_processor.h"

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/receiver/data_packets.h"
#include "lib/twb/src/receiver/delivery.h"
#include "lib/twb/src/receiver/loss_detection.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/packet_fetch.h"
#include "lib/twb/src/receiver/source_path_messages.h"
#include "lib/twb/src/receiver/stream_acceptance.h"
#include "lib/twb/src/receiver/streams.h"

namespace kx::twb::rx {
namespace {

constexpr std::chrono::milliseconds suspendedPause{1};

// False for a packet that cannot even be trusted to name its stream.
bool namesAStream(const Arrival& arrival) {
  const ReceivedPacket& packet = arrival.packet;
  if (packet.fault == PacketFault::tooShort) {
    arrival.diagnostics.hit(Mishap::badType);
  } else if (packet.fault == PacketFault::checksum) {
    arrival.diagnostics.hit(Mishap::badChecksum);
    vyr_log(arrival.instance.logger, message::badChecksum, Hex(packet.header.checksum), packet.bytes.size(),
            packet.header.type, packet.header.sourcePort, packet.header.destinationPort);
  } else {
    return true;
  }
  return false;
}

// An MBU stream has other destinations than the group that was left.
bool cameByAnotherDestination(const Arrival& arrival, const vyrRxStream& stream) {
  if (stream.mbu == MbuState::none) return false;
  if (arrival.port->isSharedMemory() || arrival.port->unicast) return true;
  const std::optional<StreamTerms>& terms = arrival.packet.options.terms;
  return terms && !terms->unicast &&
         VyrAddr::of(terms->destination.data(), terms->destination.size()) != stream.address.group;
}

bool takesPackets(const Arrival& arrival, vyrRxStream& stream) {
  if (stream.groupLeft && !stream.killed && cameByAnotherDestination(arrival, stream)) {
    stream.groupLeft = false;
    refresh_stream_response_mark(arrival.instance, stream);
  }
  return !stream.killed && !stream.groupLeft;
}

void followRoute(const Arrival& arrival, Route& route) {
  const bool byAnotherConnection = arrival.port->isTcp() && arrival.buffer->connection != route.connection;
  if (!byAnotherConnection && !route.port->socket.closing) return;
  route.port = arrival.port;
  route.connection = arrival.buffer->connection;
}

// With the stream lock.
void dispatch(Arrival& arrival, vyrRxStream& stream) {
  if (!takesPackets(arrival, stream)) return;
  const ReceivedPacket& packet = arrival.packet;
  if (!packet.isFromReceiver()) stream.lastActivity = arrival.instance.clock;
  followRoute(arrival, stream.route);

  if (packet.isSpm()) return handle_spm_packet(arrival, stream);
  if (packet.isData()) return process_data_packet(arrival, stream);
  if (!stream.hasData()) return;
  if (packet.fault == PacketFault::type)
    vyr_log(arrival.instance.logger, message::unknownPacketType, packet.header.type);
  else if (!handle_nak_ncf_packet(arrival.instance, stream, packet))
    arrival.diagnostics.hit(Mishap::badOption);
}

// The packet's stream, locked, or null. A stream that was removed since it was found has made way for a new
// one.
StreamRef lockStreamOf(Arrival& arrival, StreamHold& hold) {
  for (;;) {
    StreamRef stream = find_stream(arrival.instance, arrival.packet.streamId);
    const bool known = stream != nullptr;
    if (!known) stream = check_new_stream(arrival);
    if (!stream) return nullptr;

    hold = StreamHold(stream->lock);
    if (!stream->removed) {
      // Only now, or the packet in hand would be asked for.
      if (!known) refresh_stream_response_mark(arrival.instance, *stream);
      return stream;
    }
    hold = {};
  }
}

// Gives the stream if it is to be delivered.
StreamRef processPacket(const Processor& processor, Fetched fetched) {
  VyrRxInstance& instance = processor.instance;
  RxPort& port = *fetched.port;
  const ReceivedPacket packet =
      decodePacket({fetched.buffer->area(), fetched.buffer->length}, port.framingOf(*fetched.buffer));
  PortTurn turn(port, fetched.buffer->ticket);
  port.attendance.packetPassed(instance.clock);
  Arrival arrival{instance, processor.diagnostics, fetched.port, std::move(fetched.buffer), packet};
  if (!namesAStream(arrival)) return nullptr;
  port.packets[static_cast<std::size_t>(packet.header.type)].add();
  while (instance.suspended)
    if (!instance.stop.sleep(suspendedPause)) return nullptr;

  StreamRef stream;
  StreamHold hold;
  stream = lockStreamOf(arrival, hold);
  turn.pass();
  if (stream) dispatch(arrival, *stream);
  return arrival.deliveryDue ? stream : nullptr;
}

}  // namespace

void PacketProcessor(VyrRxInstance& instance, PortRef ownPort) {
  Processor processor{instance, Diagnostics(instance.diagnostics),
                      [&] { return interruptsReceive(instance); }, std::move(ownPort)};
  const bool dedicated = processor.ownPort != nullptr;
  if (dedicated)
    vyr_log(instance.logger, message::dedicatedMode, currentThreadId(), 0, 1, processor.ownPort->description);

  while (!instance.stop.requested() && (!dedicated || processor.ownPort)) {
    runPass("PacketProcessor", [&] {
      Fetched fetched = dedicated ? pp_get_packet_dedicated(processor) : pp_get_packet_shared(processor);
      if (!fetched.buffer) return;
      if (const StreamRef stream = processPacket(processor, std::move(fetched)))
        deliver_ordered(instance, stream.get());
    });
  }
}

}  // namespace kx::twb::rx
