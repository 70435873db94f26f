// The TCP handler against plain sockets.
#include <gtest/gtest.h>
#include <netinet/tcp.h>
#include <sys/resource.h>

#include <map>
#include <thread>

#include "lib/twb/src/network/tcp/handler.h"
#include "tests/twb/captured_log.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/samples.h"
#include "tests/twb/harness/sockets.h"

namespace kx::twb {
namespace {

using harness::Bytes;
using harness::Connection;
using harness::eventually;
using Packets = std::vector<Bytes>;

constexpr std::uint16_t listeningPort = 7000;
// fetch() reads into a buffer of this size, so 300 bytes is the longest packet that gets through
// and 301 is already too long.
constexpr std::size_t packetSize = 300;

// The two bytes at offset 6 hold the length of the whole packet, header included. So length has to
// be at least 8 and fit in 16 bits, and packet(n, 8) is a header with nothing behind it.
Bytes packet(std::uint64_t number, std::size_t length) {
  return harness::numberedMessage(number, length + 8).substr(8).replace(6, 2, harness::u16(length));
}

// A handler, and threads that fetch from it.
class Endpoint {
 public:
  // With threads at 0 nothing is fetched in the background and the test has to call the handler
  // itself. If the socket can't be created, no thread is started and created tells the test so.
  Endpoint(const harness::Host& host, TcpSettings settings, int threads = 1, const char* interfaceText = "") {
    // Held to the end of the constructor, so that the interface is looked up, the socket made and
    // the threads started while inside the host.
    const auto visit = host.enter();
    NetworkError error;
    settings.interface = interface_ = vyrGetLocalIf(interfaceText, true, settings.ipVersion, error).at(0);
    // A test that brings its own stop takes the place of stop_, so close() can't end a fetch
    // there. The tests that do so start no threads.
    if (!settings.stop) settings.stop = [this] { return stop_.load(); };
    created = vyrCreateTcpSocket(socket, settings, error);
    while (created && threads-- > 0) fetchers_.emplace_back([this] { fetch(); });
  }
  ~Endpoint() { close(); }

  // The order matters: the threads leave fetch() when they see stop_, clearing the vector joins
  // them, and then nobody uses the socket that is closed last. After a test has called this
  // itself, the destructor comes here again with no threads left.
  void close() {
    stop_ = true;
    fetchers_.clear();
    vyrCloseSocketTcp(socket);
  }

  // Asks again after each failure or break, as a transmitter does.
  void connectTo(const std::string& host, bool retry = false) {
    // The host is captured by value because the notification comes after connectTo has returned
    // and is used to ask again.
    const auto notify = [this, host](const TcpNotification& notification) {
      {
        // Let go before connectTo is called again: holdsConnection takes the same lock, which is
        // not recursive, so a request that asked it at once would hang.
        const std::lock_guard hold(lock_);
        ++events_[notification.event];
        connection_ = notification.event == TcpEvent::establishSuccess ? notification.connection : nullptr;
      }
      // Clearing wanted ends the chain of requests. After a failure or a timeout the next request
      // has pause and retry set; after a break it has neither, like the first one.
      if (notification.event != TcpEvent::establishSuccess && wanted)
        connectTo(host, notification.event != TcpEvent::broke);
    };
    tcp_request_connection(socket, {.host = host,
                                    .port = listeningPort,
                                    .interface = interface_,
                                    .pause = retry,
                                    .retry = retry,
                                    .notify = notify,
                                    .wanted = [this] { return wanted.load(); },
                                    .holdsConnection = [this] { return connection() != nullptr; }});
  }

  // Hands out a copy, so a test can go on using a connection after a break has cleared
  // connection_.
  TcpConnection connection() {
    const std::lock_guard hold(lock_);
    return connection_;
  }
  // An event that has not come yet is counted as 0, since the map makes the entry on first use.
  int count(TcpEvent event) {
    const std::lock_guard hold(lock_);
    return events_[event];
  }
  // By connection, once there are so many in all.
  std::map<std::uint64_t, Packets> packets(std::size_t total) {
    EXPECT_TRUE(eventually([&] { return fetched_ >= total; }));
    const std::lock_guard hold(lock_);
    return packets_;
  }
  // Waits for exactly this number, so it serves for connections that come as well as for those
  // that go.
  bool comesToHave(std::size_t connections) {
    return eventually([&] { return tcp_connection_count(socket) == connections; });
  }

  VyrSocket socket;
  bool created;
  std::atomic<bool> wanted{true};

 private:
  void fetch() {
    std::vector<char> buffer(packetSize);
    SocketAddress source;
    std::uint64_t number;
    // A length of 0 ends the loop; the handler gives that once its stop check says so.
    while (const int length = tcp_fetch_packet(socket, source, buffer.data(), buffer.size(), &number)) {
      const std::lock_guard hold(lock_);
      packets_[number].emplace_back(buffer.data(), length);
      // Counted after the packet is stored and under the same lock, so whoever sees the total in
      // packets() also finds all those packets in the map.
      ++fetched_;
    }
  }

  VyrIfInfo interface_;
  std::atomic<bool> stop_{false};
  std::atomic<std::size_t> fetched_{0};
  std::mutex lock_;
  std::map<std::uint64_t, Packets> packets_;
  std::map<TcpEvent, int> events_;
  TcpConnection connection_;
  std::vector<std::jthread> fetchers_;
};

// Without a highPort the range is the one port, which the handler treats differently from a range
// when it is in use.
TcpSettings listening(int ipVersion = VYR_IPver_IPv4, int highPort = listeningPort) {
  return {.receiver = true, .ipVersion = ipVersion, .lowPort = listeningPort, .highPort = highPort};
}

class Tcp : public testing::Test {
 protected:
  Connection connect() { return Connection(network[1], {network[0].ipv4(), listeningPort}); }

  harness::BridgedNetwork network{2};
};

TEST_F(Tcp, PacketsThatAreCutAtEveryPositionComeOutWholeAndInOrder) {
  Endpoint receiver(network[0], listening());
  Connection peer = connect();
  const int on = 1;
  // Without this the kernel could hold back a small piece until earlier bytes are acknowledged,
  // and the cuts would not reach the receiver as they were made.
  setsockopt(peer.descriptor(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);

  Packets sent;
  // The two packets make 308 bytes, so the cut runs from 1 to 307. Below 8 it splits the first
  // header, at 8 it falls between the packets, from 9 to 15 it splits the second header, and after
  // that the second body.
  for (std::size_t cut = 1; cut < 8 + packetSize; ++cut) {
    sent.insert(sent.end(), {packet(cut, 8), packet(cut, packetSize)});
    const Bytes both = sent[sent.size() - 2] + sent.back();
    // The second piece is sent when the handler has read the first and gone back to its poll.
    const std::uint32_t calls = receiver.socket.receiveCalls;
    peer.send(both.substr(0, cut));
    ASSERT_TRUE(eventually([&] { return receiver.socket.receiveCalls >= calls + 2; }));
    peer.send(both.substr(cut));
    // Both packets have to be through before the next round, or its first piece could be read
    // together with the rest of this one.
    ASSERT_TRUE(eventually([&] { return receiver.socket.packetsReceived == sent.size(); }));
  }
  // And many in one piece, which wrap round the read buffer.
  Bytes all;
  // One packet of each length from 8 to 300, which is 293 packets and 45122 bytes in a single
  // send.
  for (std::size_t length = 8; length <= packetSize; ++length)
    all += sent.emplace_back(packet(length, length));
  peer.send(all);
  EXPECT_TRUE(receiver.packets(sent.size()).begin()->second == sent);
}

TEST_F(Tcp, AHundredPeersAreServedAtOnceAndLeaveNoDescriptorBehind) {
  constexpr std::size_t peers = 100, each = 5;
  Endpoint receiver(network[0], listening(), 3);
  // Taken when the receiver stands but has no peers, so it is the number to which the count must
  // return. Both ends of each connection belong to this process and are counted.
  const int descriptors = harness::openDescriptors();

  std::vector<Connection> connections;
  while (connections.size() < peers) {
    connections.push_back(connect());
    // Each peer is waited for before the next connects, so that the connections get their numbers
    // in the order of the vector. The loop over the map below relies on that.
    ASSERT_TRUE(receiver.comesToHave(connections.size()));
  }
  for (std::size_t round = 0; round < each; ++round)
    for (std::size_t peer = 0; peer < peers; ++peer) connections[peer].send(packet(peer, 100));

  std::size_t peer = 0;
  std::uint64_t lastNumber = 0;
  for (const auto& [number, packets] : receiver.packets(peers * each)) {
    // The five packets of a peer are alike, so it doesn't matter in which order the three threads
    // store them.
    EXPECT_TRUE(packets == Packets(each, packet(peer, 100)));
    const Bytes answer = packet(number, 20);
    EXPECT_EQ(
        tcp_send_packet(*tcp_find_connection(receiver.socket, number), answer.data(), answer.size()).outcome,
        TcpSendResult::sent);
    // The answer carries the connection's number, so one that went to the wrong peer would differ.
    // With more connections than peers, at() throws.
    EXPECT_EQ(connections.at(peer++).receivePacket(), answer);
    lastNumber = number;
  }

  connections.clear();
  EXPECT_TRUE(eventually([&] { return harness::openDescriptors() == descriptors; }));
  // A number whose connection has gone finds nothing.
  EXPECT_EQ(tcp_find_connection(receiver.socket, lastNumber), nullptr);
}

TEST_F(Tcp, SilentPeersTakeNoMoreThanAQuarterOfTheDescriptors) {
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  const rlimit few{512, usual.rlim_max};
  // Lowered before the receiver is made. The block below has only EXPECTs, so a failed check does
  // not return from the test before the usual limit is back.
  setrlimit(RLIMIT_NOFILE, &few);
  {
    Endpoint receiver(network[0], listening());
    Connection early = connect();
    early.send(packet(1, 100));
    // The early peer has to have delivered a packet before the crowd comes, for that is what sets
    // it apart from the silent ones.
    receiver.packets(1);

    std::vector<Connection> silent;  // their two ends would use up all
    while (silent.size() < 250) silent.push_back(connect());
    // A quarter of 512 is 128, and the early peer comes on top of that: 129 of the 251 connections
    // remain.
    EXPECT_TRUE(receiver.comesToHave(1 + 512 / 4));
    early.send(packet(2, 100));
    silent.back().send(packet(3, 100));
    // Two connections with three packets between them: the early peer was kept, and so was the
    // newest of the silent ones.
    EXPECT_EQ(receiver.packets(3).size(), 2u);
  }
  setrlimit(RLIMIT_NOFILE, &usual);
}

TEST_F(Tcp, BadBytesEndTheirOwnConnectionOnly) {
  Endpoint receiver(network[0], listening(), 2);
  Connection good = connect();
  ASSERT_TRUE(receiver.comesToHave(1));
  const Bytes whole = packet(1, 100);
  // Half a packet stays pending on the good connection while the bad ones come and go.
  good.send(whole.substr(0, 50));

  // In turn: a length of 0, a length of 7 that is shorter than the header, one byte more than the
  // fetch buffer takes, and a length of 60000 of which just the header is sent. The last must be
  // refused by its header, as no more bytes follow.
  Packets bad{Bytes(8, '\0'), packet(2, 8).replace(6, 2, harness::u16(7)), packet(3, packetSize + 1),
              packet(4, 60000).substr(0, 8)};
  for (std::uint64_t seed = 1; seed <= 20; ++seed) bad.push_back(harness::Garbage(seed).bytes(5000));
  for (const Bytes& bytes : bad) {
    Connection peer = connect();
    peer.send(bytes);
    EXPECT_TRUE(peer.waitUntilEnded());
  }

  // Read here and not taken to be 0, because random bytes may happen to begin with something that
  // passes for a packet.
  const std::size_t before = receiver.socket.packetsReceived;
  good.send(whole.substr(50));
  // The good peer connected first and so has the lowest number, which puts it at the front of the
  // map.
  EXPECT_TRUE(receiver.packets(before + 1).begin()->second == Packets{whole});
  EXPECT_TRUE(receiver.comesToHave(1));
}

TEST_F(Tcp, PacketsThatHaveArrivedAreStillReadAfterAnAnswerHasFailed) {
  // The stop check ends a fetch once the connection has gone.
  VyrSocket* socket = nullptr;
  bool connected = false;
  TcpSettings settings = listening();
  // The count alone would also be 0 before the peer has connected and would end the first fetch.
  // Testing connected first also keeps the pointer from being used before it is set.
  settings.stop = [&] { return connected && tcp_connection_count(*socket) == 0; };
  Endpoint receiver(network[0], settings, 0);
  socket = &receiver.socket;

  Packets sent, fetched;
  Bytes all, buffer(packetSize, '\0');
  while (sent.size() < 40) all += sent.emplace_back(packet(sent.size(), packetSize));
  Connection peer = connect();
  peer.send(all);

  SocketAddress source;
  std::uint64_t number;
  while (const int length = tcp_fetch_packet(*socket, source, buffer.data(), buffer.size(), &number)) {
    fetched.push_back(buffer.substr(0, length));
    // The exchange gives false just once, so the connection is invalidated after the first packet.
    // The 39 that were sent along with it must still come out.
    if (!std::exchange(connected, true)) tcp_invalidate(*tcp_find_connection(*socket, number));
  }
  EXPECT_EQ(fetched.size(), sent.size());
  EXPECT_TRUE(fetched == sent);
  EXPECT_TRUE(peer.waitUntilEnded());
}

TEST_F(Tcp, APeerThatListensLateOrRestartsIsReachedWithoutABusyLoop) {
  for (const std::string& peer : {network[0].ipv4(), network[0].ipv6(), network[0].linkLocal()}) {
    Endpoint transmitter(network[1], {.ipVersion = VYR_IPver_BOTH});
    const auto start = harness::Clock::now();
    transmitter.connectTo(peer);
    ASSERT_TRUE(eventually([&] { return transmitter.count(TcpEvent::establishFailure) >= 3; })) << peer;
    // Three failures have two pauses between them, so apart from the attempts themselves a pause
    // must average at least 100 ms.
    EXPECT_GE(harness::Clock::now() - start, std::chrono::milliseconds(200));

    // The transmitter lives through both receivers, so its counts add up: in the second life it
    // must have connected twice and been broken twice.
    for (int life = 1; life <= 2; ++life) {
      Endpoint receiver(network[0], listening(VYR_IPver_BOTH));
      ASSERT_TRUE(eventually([&] { return transmitter.count(TcpEvent::establishSuccess) == life; })) << peer;
      const TcpConnection connection = transmitter.connection();
      const Bytes sent = packet(1, 40);
      tcp_send_packet(*connection, sent.data(), sent.size());
      EXPECT_TRUE(receiver.packets(1).begin()->second == Packets{sent});

      // Closed by hand, since the break has to be seen while the test still holds the old
      // connection and tries to send on it.
      receiver.close();
      ASSERT_TRUE(eventually([&] { return transmitter.count(TcpEvent::broke) == life; }));
      EXPECT_EQ(tcp_send_packet(*connection, sent.data(), sent.size()).outcome, TcpSendResult::failed);
    }
  }
}

TEST_F(Tcp, WhatAStalledPeerCannotTakeIsKeptAndNothingOvertakesIt) {
  // Small buffers at both ends, so that a few packets of 60000 bytes are enough to fill the
  // connection.
  harness::Listener listener(network[0], {"0.0.0.0", listeningPort}, 4096);
  Endpoint transmitter(network[1], {.sendBufferSize = 4096});
  transmitter.connectTo(network[0].ipv4());
  auto peer = listener.accept();
  ASSERT_TRUE(eventually([&] { return transmitter.connection() != nullptr; }));
  const TcpConnection connection = transmitter.connection();

  Packets sent;
  const auto send = [&](const Bytes& bytes) {
    return tcp_send_packet(*connection, bytes.data(), bytes.size()).outcome;
  };
  // The packet that ends the loop stays in sent: the handler has taken it and keeps what did not
  // fit, so the peer must get it whole.
  while (send(sent.emplace_back(packet(sent.size(), 60000))) == TcpSendResult::sent) {
  }
  ASSERT_TRUE(tcp_has_unsent(*connection));
  // Refused, not queued, and so not among the packets that the peer is to receive.
  EXPECT_EQ(send(packet(0, 8)), TcpSendResult::busy);

  // Sends the kept rest without new bytes. It runs beside the reading below, because room comes
  // only as the peer reads.
  const std::jthread flusher(
      [&] { eventually([&] { return vyr_send(*connection).outcome == TcpSendResult::sent; }); });
  for (const Bytes& expected : sent) EXPECT_TRUE(peer->receivePacket() == expected);

  // One that its owner closes on purpose is not reported.
  tcp_invalidate(*connection, tcpSendFailed | tcpClosedHere);
  EXPECT_TRUE(peer->waitUntilEnded());
  EXPECT_EQ(transmitter.count(TcpEvent::broke), 0);
}

TEST_F(Tcp, AConnectThatGetsNoAnswerEndsWithItsTimeItsTopicOrItsHandler) {
  // With its queue full, a listener answers no further connect.
  harness::Listener listener(network[0], {"0.0.0.0", listeningPort});
  // Calling listen again shrinks the queue to its minimum. Nothing is accepted here, so the filler
  // keeps it full.
  listen(listener.descriptor(), 0);
  const Connection filler = connect();
  ASSERT_TRUE(harness::readableBefore(listener.descriptor(), harness::Clock::now() + harness::Patience));

  // The clock is read for each attempt that begins or goes on.
  std::atomic<std::uint64_t> now{0};
  std::atomic<int> readings{0};
  Endpoint transmitter(network[1], {.clock = [&] { return ++readings, now.load(); }});
  // The first new reading may be the start of an attempt; a second one shows that it is under way.
  // The count is captured when the wait begins.
  const auto attemptGoesOn = [&] {
    return eventually([&, before = readings.load()] { return readings >= before + 2; });
  };

  transmitter.connectTo(network[0].ipv4());
  ASSERT_TRUE(attemptGoesOn());
  // The attempt began with the clock at 0, so 10001 puts it past its time.
  now = 10001;
  ASSERT_TRUE(eventually([&] { return transmitter.count(TcpEvent::establishTimeout) == 1; }));

  ASSERT_TRUE(attemptGoesOn());
  // The clock stands still from here on, so this second timeout comes from the topic that is no
  // longer wanted.
  transmitter.wanted = false;
  ASSERT_TRUE(eventually([&] { return transmitter.count(TcpEvent::establishTimeout) == 2; }));
  // The count goes up before the notification looks at wanted. One more poll is waited for, so
  // that setting wanted again can't make that notification ask a second time.
  ASSERT_TRUE(
      eventually([&, polls = transmitter.socket.waits.load()] { return transmitter.socket.waits > polls; }));

  transmitter.wanted = true;
  transmitter.connectTo(network[0].ipv4());
  ASSERT_TRUE(attemptGoesOn());
  transmitter.close();
  // wanted is still true, so this failure makes one more request of a handler that is closing. A
  // count of 1 shows that it brings no second failure.
  EXPECT_EQ(transmitter.count(TcpEvent::establishFailure), 1);
}

TEST_F(Tcp, ListensOnTheFirstPortOfARangeThatSuitsTheIpVersion) {
  const harness::Listener ipv4(network[0], {"0.0.0.0", listeningPort}),
      ipv6(network[0], {"::", listeningPort + 1});
  // Port 7000 is taken for IPv4 and 7001 for IPv6. IPv4 alone therefore skips one port, IPv6 alone
  // none, either of them is content with 7000, and both together have to go on to 7002.
  const std::pair<int, int> cases[] = {
      {VYR_IPver_IPv4, 1}, {VYR_IPver_IPv6, 0}, {VYR_IPver_ANY, 0}, {VYR_IPver_BOTH, 2}};
  for (const auto& [version, skipped] : cases)
    EXPECT_EQ(Endpoint(network[0], listening(version, listeningPort + 2), 0).socket.port,
              listeningPort + skipped)
        << version;

  // An interface that is named by its address is listened on at its own addresses only.
  const Endpoint named(network[1], listening(VYR_IPver_BOTH), 0, "10.77.0.2");
  EXPECT_TRUE(named.created);
  // These two would throw if the handler had taken the port on the loopback address too, or had
  // left out the IPv6 address of the interface.
  EXPECT_NO_THROW(harness::Listener(network[1], {"127.0.0.1", listeningPort}));
  EXPECT_NO_THROW(Connection(network[0], {network[1].ipv6(), listeningPort}));
}

TEST_F(Tcp, ASinglePortInUseIsWaitedForUntilTheRetryTimeOrTheStop) {
  CapturedLog log;
  std::optional<harness::Listener> other(std::in_place, network[0],
                                         harness::Endpoint{"0.0.0.0", listeningPort});
  TcpSettings settings = listening();
  EXPECT_FALSE(Endpoint(network[0], settings, 0).created);
  EXPECT_EQ(log.count("Vyr.11263"), 1);
  EXPECT_EQ(log.count("Vyr.11304"), 1);

  settings.bindRetryMilli = 600000;
  // The retry time is ten minutes, so the test gets past this point soon only if the stop is asked
  // while waiting.
  settings.stop = [&] { return log.count("Vyr.11262") == 1; };
  EXPECT_FALSE(Endpoint(network[0], settings, 0).created);

  // The second question frees the port and the answer stays false, so the socket must come from a
  // later try. The counter lives in the Endpoint's copy of the settings.
  settings.stop = [&, asked = 0]() mutable {
    if (++asked == 2) other.reset();
    return false;
  };
  EXPECT_TRUE(Endpoint(network[0], settings, 0).created);
}

}  // namespace
}  // namespace kx::twb
