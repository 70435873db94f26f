// The multicast library's floor against bare system calls: a send, the pacer, and shared memory.
#include <fcntl.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <stdexcept>
#include <thread>
#include <vector>

#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/foundation/log_config.h"
#include "lib/twb/src/foundation/pacing.h"
#include "lib/twb/src/network/sockets.h"
#include "tests/twb/harness/isolation.h"

namespace {

using namespace kx::twb;

constexpr std::size_t packetSize = 1400;
const std::vector<char> packet(packetSize, 'p');

// Takes a copy, since it sorts. The list must not be empty. With an even count it gives the upper
// of the two middle values: of 4,000 ratios, the one at index 2,000.
double median(std::vector<double> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

// Two UDP sockets on loopback.
struct SocketPair {
  SocketPair() {
    NetworkError error;
    // The large buffer is asked for so that a whole spell fits before anything is read: 50 packets
    // of 1,400 bytes are 70,000 bytes of payload.
    if (!vyrCreateRecvSocket(receiver, {.bufferSize = 4 << 20}, error) ||
        !vyrCreateSendSocket(sender, {}, error))
      throw std::runtime_error(error.text);
    // The port is known once the receiving socket exists, so this has to follow its creation.
    destination = {string_to_addr(AF_INET, "127.0.0.1"), receiver.port};
  }

  // Uses the library's own descriptor and destination, so that the two ways of sending differ in
  // the code around the system call and not in the socket.
  void sendBare() {
    sendto(sender.ipv4.descriptor.get(), packet.data(), packetSize, 0, &destination.any,
           destination.length());
  }

  VyrSocket receiver, sender;
  SocketAddress destination;
};

// Short spells in turn, so that both see the same machine. Every packet is really delivered.
double costOfASend() {
  constexpr int spells = 4000, packetsInASpell = 50;
  SocketPair pair;
  NetworkError error;
  // Times one spell of sends. The receiver is emptied after the clock has been read, so reading
  // costs the figure nothing and the next spell finds an empty buffer.
  const auto secondsFor = [&](auto send) {
    const double start = vyr_time_now();
    for (int count = 0; count < packetsInASpell; ++count) send();
    const double seconds = vyr_time_now() - start;
    // One byte is enough to take a whole datagram off a UDP socket, as the rest is discarded.
    // MSG_DONTWAIT makes the call fail when nothing is left, which ends the loop.
    for (char byte; recv(pair.receiver.ipv4.descriptor.get(), &byte, 1, MSG_DONTWAIT) > 0;) {
    }
    return seconds;
  };
  std::vector<double> ratios;
  while (ratios.size() < spells) {
    const double bare = secondsFor([&] { pair.sendBare(); });
    // One ratio for each pair of neighbouring spells. A disturbance that hits one spell spoils one
    // ratio, and the median passes over it.
    ratios.push_back(
        secondsFor([&] { vyrSendPacket(pair.sender, pair.destination, packet.data(), packetSize, error); }) /
        bare);
  }
  return median(ratios);
}

// In percent.
double deviationOfThePacer(double rate) {
  constexpr double seconds = 2;
  VyrPacer pacer;
  // The interval between two operations in microseconds: 1,000 at 1,000 a second, 20 at 50,000 a
  // second.
  pacer_set_rate(pacer, 1e6 / rate);
  const double start = vyr_time_now();
  double operations = 0;
  for (; vyr_time_now() - start < seconds; ++operations) pacer_spin(pacer);
  // The clock is read again because the last spin may end after the two seconds. With 2,040
  // operations in 2 seconds at a rate of 1,000, the quotient is 1.02 and the result 2. Too slow
  // counts the same as too fast.
  return std::fabs(operations / (vyr_time_now() - start) / rate - 1) * 100;
}

// One thread sends as fast as it can; packets a second are counted at the other.
template <typename Send, typename Receive>
double packetsASecond(Send send, Receive receive) {
  constexpr double seconds = 0.5;
  // The sender runs until this function returns, when the jthread asks it to stop and joins it. A
  // receive that blocks therefore keeps getting packets, and the caller's sockets outlive the
  // thread.
  const std::jthread sender([&](std::stop_token stop) {
    while (!stop.stop_requested()) send();
  });
  std::vector<char> buffer(packetSize);
  const double start = vyr_time_now();
  double received = 0;
  // The clock is read once in a hundred receives, to keep its cost out of the rate. A receive that
  // fails or brings another size adds nothing.
  while (vyr_time_now() - start < seconds)
    for (int count = 0; count < 100; ++count) received += receive(buffer.data()) == packetSize;
  return received / (vyr_time_now() - start);
}

double bareRate() {
  SocketPair pair;
  const int descriptor = pair.receiver.ipv4.descriptor.get();
  // Clears the non-blocking flag, so that recv waits for a packet and does not return
  // empty-handed.
  fcntl(descriptor, F_SETFL, 0);
  return packetsASecond([&] { pair.sendBare(); },
                        [&](char* buffer) { return recv(descriptor, buffer, packetSize, 0); });
}

double sharedMemoryRate() {
  const SegmentSettings settings{.name = "bench"};
  VyrSocket receiver, sender;
  // One error for each thread, since sending and receiving go on at the same time.
  NetworkError sendError, receiveError;
  const auto region = SHM_alloc(settings, nullptr, nullptr);
  if (region == nullptr || !vyrCreateRecvSocket(receiver, settings, nullptr, receiveError))
    throw std::runtime_error("no shared memory");
  // The destination is made from the region itself. No send socket is created here, unlike in the
  // UDP pair.
  const SocketAddress destination(*region);
  SocketAddress source;
  return packetsASecond(
      [&] { vyrSendPacket(sender, destination, packet.data(), packetSize, sendError); },
      [&](char* buffer) { return vyrRecvPacket(receiver, source, buffer, packetSize, {}, receiveError); });
}

double speedOfSharedMemory() {
  std::vector<double> ratios;
  // Both rates are taken afresh for each ratio, half a second each, so the five ratios take about
  // five seconds.
  while (ratios.size() < 5) {
    const double bare = bareRate();
    ratios.push_back(sharedMemoryRate() / bare);
  }
  return median(ratios);
}

// The flag atMost turns the comparison round: costs and deviations have an upper bound, throughput
// a lower one. Only must decides about MISSED; the goal is just printed.
void show(const char* what, double figure, bool atMost, double must, double goal) {
  std::printf("%-52s %7.3f   must %s %g, goal %g%s\n", what, figure, atMost ? "<=" : ">=", must, goal,
              (atMost ? figure <= must : figure >= must) ? "" : "   MISSED");
}

}  // namespace

int main(int argc, char** argv) {
  if (const auto why = harness::isolate(argc, argv)) {
    std::printf("Nothing measured: %s\n", why->c_str());
    return 0;
  }
  vyr_log_lib_init();
  show("vyrSendPacket of 1,400 bytes / bare sendto", costOfASend(), true, 1.15, 1.03);
  show("pacer at 1,000 a second, % off", deviationOfThePacer(1000), true, 10, 2);
  show("pacer at 50,000 a second, % off", deviationOfThePacer(50000), true, 10, 2);
  show("packets through shared memory / UDP on loopback", speedOfSharedMemory(), false, 1, 5);
}
