// The record of a receive port.
#pragma once

#include <array>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>

#include "lib/twb/src/foundation/pacing.h"
#include "lib/twb/src/network/sockets.h"
#include "lib/twb/src/packets/received_packet.h"
#include "lib/twb/src/receiver/packet_buffer.h"
#include "lib/twb/src/receiver/settings.h"

namespace kx::twb::rx {

// By the low four bits of the packet type.
using PacketCounts = std::array<Relaxed<std::uint64_t>, 16>;

// Whether a port's packets reach their streams. While callbacks hold up the threads that should take them
// there, a stream's silence is ours, and no sign that its transmitter has gone.
class Attendance {
 public:
  void beginReceive(std::uint64_t now) {
    note(now, waiting_ == 0);
    listening_ = true;
  }
  void endReceive(bool received, std::uint64_t now) {
    note(now, waiting_ == 0);
    listening_ = false;
    if (received) waiting_.add();
  }
  void packetPassed(std::uint64_t now) {
    note(now, true);
    waiting_.add(-1);
  }

  // No stream of the port times out before this.
  std::uint64_t caughtUpAt(std::uint64_t now) const {
    return isHeldUp(now) ? now + graceMilli : caughtUp_.get();
  }

 private:
  static constexpr std::uint64_t graceMilli = 100;

  bool isHeldUp(std::uint64_t now) const {
    return (!listening_ || waiting_ > 0) && now > progress_ + graceMilli;
  }
  void note(std::uint64_t now, bool progress) {
    if (isHeldUp(now)) caughtUp_ = now + graceMilli;
    if (progress) progress_ = now;
  }

  Relaxed<bool> listening_;
  Relaxed<std::int32_t> waiting_;  // received, and not yet at their streams
  Relaxed<std::uint64_t> progress_, caughtUp_;
};

// A stream that answers through it, or a thread that works on one of its packets, keeps the record.
struct RxPort {
  VyrSocket socket;  // setting socket.closing has the port removed

  // Constant once the port is in use.
  PortEntry entry;
  std::string description;
  const RxInterface* interface = nullptr;  // of a segment: the one by which its NAKs leave
  bool unicast = false;

  // These belong to the lock of the ready ports.
  PacketQueue backlog;
  bool busy = false;  // a thread receives, or the port is removed
  bool ready = false;

  // These belong to the thread that receives.
  std::uint32_t nextTicket = 0;
  VyrRateTicker sampling;
  std::int32_t samplingRate = 0;

  std::mutex orderLock;  // guards the next two
  std::uint32_t processedTickets = 0;
  int waitingForTurn = 0;
  std::condition_variable turnPassed;

  std::mutex closeLock;  // keeps the socket open while a connection of it is looked up

  Attendance attendance;
  PacketCounts packets;
  Relaxed<std::uint64_t> rejectedPackets;

  bool isTcp() const { return socket.carrier == Carrier::tcp; }
  bool isSharedMemory() const { return socket.carrier == Carrier::sharedMemory; }
  bool isRawIp() const { return socket.carrier == Carrier::rawIp; }
  bool isDedicated() const { return entry.port.port_thread_policy >= VYR_PORT_THREAD_DEDICATED; }

  Framing framingOf(const vyrRxPacket& buffer) const {
    if (!isRawIp()) return Framing::plain;
    return buffer.source.family() == AF_INET6 ? Framing::rawIpv6 : Framing::rawIpv4;
  }
};

using PortRef = std::shared_ptr<RxPort>;

}  // namespace kx::twb::rx
