// Sockets, addresses and the choice of an interface.
#include <gtest/gtest.h>
#include <netdb.h>

#include <future>

#include "lib/twb/include/vyr_receiver.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/network/sockets.h"
#include "tests/twb/captured_log.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/harness/sockets.h"

namespace kx::twb {
namespace {

using harness::Host;

constexpr std::uint16_t dataPort = 5000;

VyrAddr addressOf(std::string_view text) {
  return string_to_addr(AF_UNSPEC, text);
}

// The deadline is set when this is called, not when the check is first asked, so each receive
// needs a new one.
StopCheck afterPatience() {
  return [end = harness::Clock::now() + harness::Patience] { return harness::Clock::now() > end; };
}

// The library's socket on a host's interface.
struct End {
  // The visit lasts until the constructor returns, so both the choice of an interface and the
  // socket are made on that host. A failure is left in created and error for the test to judge,
  // but a host without a suitable interface throws at at(0).
  End(const Host& host, RecvSocketSettings settings) {
    const auto visit = host.enter();
    interfaces = vyrGetLocalIf("", true, settings.ipVersion, error);
    settings.interface = &interfaces.at(0);
    created = vyrCreateRecvSocket(socket, settings, error);
  }
  End(const Host& host, SendSocketSettings settings) {
    const auto visit = host.enter();
    interfaces = vyrGetLocalIf("", true, settings.ipVersion, error);
    settings.interface = &interfaces.at(0);
    created = vyrCreateSendSocket(socket, settings, error);
  }

  // Joins on the interfaces chosen at construction, and leave names the same ones.
  bool join(std::string_view group) { return vyrJoinGroup(socket, addressOf(group), interfaces, error); }
  bool leave(std::string_view group) { return vyrLeaveGroup(socket, addressOf(group), interfaces, error); }

  // Expects the whole datagram to be taken. Tests that want a failed send call vyrSendPacket
  // themselves.
  void send(std::string_view to, std::string_view bytes, std::uint16_t port = dataPort) {
    EXPECT_EQ(vyrSendPacket(socket, {addressOf(to), port}, bytes.data(), bytes.size(), error),
              std::ssize(bytes))
        << error.text;
  }
  // Gives "nothing" for a stop as well as for an error, so a missing packet shows up as a failed
  // comparison after harness::Patience instead of a test that hangs. A packet longer than room
  // comes back cut.
  std::string receive(std::size_t room = 2000) {
    std::string bytes(room, '\0');
    const int length = vyrRecvPacket(socket, source, bytes.data(), room, afterPatience(), error);
    return length > 0 ? bytes.substr(0, static_cast<std::size_t>(length)) : "nothing";
  }

  // The constructors let settings.interface point into this, so it has to be filled before the
  // socket is created.
  InterfaceChoice interfaces;
  VyrSocket socket;
  NetworkError error;
  SocketAddress source;
  bool created;
};

RecvSocketSettings onDataPort(int ipVersion, bool multicast, Carrier carrier = Carrier::udp) {
  // Raw IP has no ports, so its range is 0 to 0. For UDP the range holds the one port 5000.
  const int port = carrier == Carrier::udp ? dataPort : 0;
  return {
      .ipVersion = ipVersion, .carrier = carrier, .multicast = multicast, .lowPort = port, .highPort = port};
}

// A real protocol packet and not mere text, because the wire's rule and waitFor recognise packets
// by what they carry.
std::string dataPacket(std::uint32_t sequence) {
  harness::Packet packet;
  packet.sequence = sequence;
  return encode(packet);
}

TEST(Datagrams, CrossTheWireByEveryCarrierFamilyAndKindOfAddress) {
  harness::Network network(2);
  // Sequence 2 is lost on the way, so a receiver that gets 1 and then 3 proves that its packets
  // went over the wire and through this rule.
  network.wire().setRule([](const harness::Crossing& crossing) {
    return crossing.sequence == 2 ? harness::Drop : harness::Pass;
  });
  for (const Carrier carrier : {Carrier::udp, Carrier::rawIp}) {
    for (const char* destination : {"239.1.2.3", "ff15::123", "10.77.0.2", "fd77::2"}) {
      SCOPED_TRACE(testing::Message() << destination << (carrier == Carrier::udp ? " UDP" : " raw"));
      const bool ipv6 = vyr_addr_family(destination) == AF_INET6,
                 multicast = is_multicast_addr(addressOf(destination));
      const int version = ipv6 ? VYR_IPver_IPv6 : VYR_IPver_IPv4;
      End receiver(network[1], onDataPort(version, multicast, carrier));
      End sender(network[0], SendSocketSettings{.ipVersion = version,
                                                .carrier = carrier,
                                                .multicast = multicast,
                                                .hopLimit = 7,
                                                .routerAlert = true});
      ASSERT_TRUE(receiver.created && sender.created && receiver.join(destination))
          << receiver.error.text << sender.error.text;

      // Drops the frames of the previous round, so that waitFor below cannot find one sent by
      // another carrier or family.
      network.wire().forget();
      for (const std::uint32_t sequence : {1, 2, 3}) sender.send(destination, dataPacket(sequence));
      // A raw IPv4 socket hands over the IP header too: 20 bytes and 4 more for the router alert
      // option make 24. Raw IPv6 and UDP sockets give the payload alone.
      const std::size_t ipHeader = carrier == Carrier::rawIp && !ipv6 ? 24 : 0;
      for (const std::uint32_t sequence : {1, 3})
        EXPECT_EQ(receiver.receive().substr(ipHeader), dataPacket(sequence));
      // The source has to be the sender's address in the family of this round.
      EXPECT_EQ(vyrInetNtop(receiver.source).address, network[0].address(ipv6));

      const auto frame = network.wire().waitFor(harness::Type::odata, 1);
      // The option is asked for in each round, but is expected on the wire for IPv4 only.
      EXPECT_EQ(frame->routerAlert, !ipv6);
      // The limit of 7 is meant for multicast. A unicast frame has to leave with some other value.
      EXPECT_EQ(frame->hopLimit == 7, multicast);
    }
  }
}

TEST(Datagrams, ASocketHearsOnlyTheGroupsThatItHasJoined) {
  harness::Network network(2);
  for (const Carrier carrier : {Carrier::udp, Carrier::rawIp}) {
    for (const auto& [first, second] : {std::pair{"239.1.2.3", "239.1.2.4"}, {"ff15::1", "ff15::2"}}) {
      SCOPED_TRACE(testing::Message() << first << (carrier == Carrier::udp ? " UDP" : " raw"));
      const RecvSocketSettings settings = onDataPort(VYR_IPver_BOTH, true, carrier);
      // Both sit on one host and one port. The neighbour's membership brings the second group's
      // packets to the host, so only the socket's own filter can keep them from the choosy one.
      End choosy(network[1], settings), neighbour(network[1], settings);
      End sender(network[0],
                 SendSocketSettings{.ipVersion = VYR_IPver_BOTH, .carrier = carrier, .multicast = true});
      ASSERT_TRUE(choosy.join(first) && neighbour.join(first) && neighbour.join(second));

      // Sent ahead of the packet that choosy may hear, so if it got through it would be the first
      // that choosy reads.
      sender.send(second, "not joined");
      sender.send(first, "joined");
      // Only the end is compared, since raw IPv4 puts its header in front of the text.
      EXPECT_TRUE(neighbour.receive().ends_with("not joined"));
      EXPECT_FALSE(choosy.receive().ends_with("not joined"));

      // The neighbour stays in the first group, so "left" still reaches the host and must be kept
      // out by choosy's having left. It would otherwise arrive before "joined later".
      ASSERT_TRUE(choosy.leave(first) && choosy.join(second));
      sender.send(first, "left");
      sender.send(second, "joined later");
      EXPECT_TRUE(choosy.receive().ends_with("joined later"));

      // A second leave of the same group has nothing to undo and is reported as an error.
      EXPECT_FALSE(choosy.leave(first));
      EXPECT_EQ(choosy.error.text,
                "SockMgm(vyrLeaveGroup):  LeaveGroup failed with error 99 (EADDRNOTAVAIL)");
    }
  }
}

TEST(Datagrams, AJoinBeyondTheSystemsLimitIsReported) {
  harness::Network network(1);
  End end(network[0], onDataPort(VYR_IPver_IPv4, true));
  for (int group = 1; group <= 20; ++group) ASSERT_TRUE(end.join("239.1.1." + std::to_string(group)));
  EXPECT_FALSE(end.join("239.1.1.21"));
  EXPECT_EQ(end.error.text, "SockMgm(vyrJoinGroup):  JoinGroup failed with error 105 (ENOBUFS)");
  // Succeeds although the limit is reached, because an address that is not multicast asks for no
  // membership.
  EXPECT_TRUE(end.join("10.0.0.1")) << "no group, nothing to do";
}

TEST(Datagrams, TheSendersLoopSettingDecidesWhetherItsOwnHostHears) {
  harness::Network network(1);
  End receiver(network[0], onDataPort(VYR_IPver_IPv4, true));
  ASSERT_TRUE(receiver.join("239.1.2.3"));
  // "0" goes out first and with the loop off. Had it been looped back, the receive below would
  // find it before "1".
  for (const int loop : {0, 1})
    End(network[0], SendSocketSettings{.multicast = true, .multicastLoop = loop})
        .send("239.1.2.3", std::to_string(loop));
  EXPECT_EQ(receiver.receive(), "1");
}

TEST(Datagrams, EmptyOnesAreSkippedLongOnesCutAndABusyFamilyStarvesNoOther) {
  harness::Network network(1);
  End receiver(network[0], onDataPort(VYR_IPver_BOTH, false));
  End sender(network[0], SendSocketSettings{.ipVersion = VYR_IPver_BOTH});
  // The empty datagram comes first, and the receive must pass over it and go on to the next. Six
  // bytes of room then cut the second one, of 22 bytes, to "longer".
  sender.send("127.0.0.1", "");
  sender.send("127.0.0.1", "longer than the buffer");
  EXPECT_EQ(receiver.receive(6), "longer");

  // One IPv6 packet waits beside 100 of IPv4. A receive that emptied IPv4 first would put the '6'
  // at place 100, so a place below 40 shows that the families take turns. A receive that times out
  // adds "nothing" to the order, so the loop ends even when a packet is missing.
  sender.send("::1", "6");
  for (int count = 0; count < 100; ++count) sender.send("127.0.0.1", "4");
  std::string order;
  while (order.size() < 101) order += receiver.receive();
  EXPECT_LT(order.find('6'), 40);
}

TEST(Datagrams, ARangeGivesItsFirstPortThatIsFreeInEveryFamily) {
  harness::Network network(1);
  // These two make 6000 useless for IPv4 and 6001 for IPv6. A port has to be free in both
  // families, so neither will do.
  const harness::DatagramSocket ipv4(network[0], harness::Carrier::udp, {"0.0.0.0", 6000}),
      ipv6(network[0], harness::Carrier::udp, {"::", 6001});
  // 6000 and 6001 are each busy in one family and 6002 is excluded, which leaves 6003.
  const RecvSocketSettings range{
      .ipVersion = VYR_IPver_ANY, .lowPort = 6000, .highPort = 6003, .excludedPort = 6002};
  // Lives to the end of the test and so keeps 6003 taken. The second socket therefore finds no
  // port, and the rounds at the end, which exclude none, can get only 6002. Each of those sockets
  // is gone after its own statement, so 6002 is free again for the next.
  const End first(network[0], range);
  EXPECT_EQ(first.socket.port, 6003);

  // Counted before the failure. The count must be the same while the failed End still exists, so
  // the attempt itself has to close what it opened.
  const int descriptors = harness::openDescriptors();
  const End second(network[0], range);
  EXPECT_FALSE(second.created);
  EXPECT_EQ(second.error.text,
            "SockMgm(vyrCreateRecvSocket):  ipv6 bind failed for all ports (6000-6003), last error 98 "
            "(EADDRINUSE)");
  EXPECT_EQ(harness::openDescriptors(), descriptors);

  // Wherever it starts, it goes round.
  for (int round = 0; round < 10; ++round)
    EXPECT_EQ(End(network[0],
                  RecvSocketSettings{
                      .ipVersion = VYR_IPver_ANY, .lowPort = 6000, .highPort = 6003, .randomStart = true})
                  .socket.port,
              6002);
}

TEST(Datagrams, TheIpVersionDecidesWhetherOneFailedFamilyFailsTheSocket) {
  harness::Network network(1);
  const harness::DatagramSocket taken(network[0], harness::Carrier::udp, {"0.0.0.0", dataPort});
  // Only the IPv4 port is taken. IPv6 alone does not notice, ANY is content with the family that
  // works, and IPv4 and BOTH fail.
  for (const int version : {VYR_IPver_IPv4, VYR_IPver_IPv6, VYR_IPver_ANY, VYR_IPver_BOTH}) {
    const End end(network[0], onDataPort(version, false));
    EXPECT_EQ(end.created, version == VYR_IPver_IPv6 || version == VYR_IPver_ANY) << version;
    // Under BOTH the IPv6 half could be bound, but must not stay open when the socket as a whole
    // has failed.
    EXPECT_EQ(end.socket.isOpenFor(AF_INET6), end.created);
    EXPECT_FALSE(end.socket.isOpenFor(AF_INET));
    if (end.created) continue;
    EXPECT_EQ(end.error.text,
              "SockMgm(vyrCreateRecvSocket):  ipv4 bind to port 5000 failed with error 98 (EADDRINUSE)");
  }
}

TEST(Datagrams, BindsToALinkLocalAddressAndKnowsTheBufferInEffect) {
  harness::Network network(1);
  const End end(network[0], RecvSocketSettings{.ipVersion = VYR_IPver_IPv6,
                                               .bindIpv6 = addressOf(network[0].linkLocal()),
                                               .bufferSize = 50000});
  ASSERT_TRUE(end.created) << end.error.text;
  // No port was asked for, so the system picks one, and the socket has to know which.
  EXPECT_NE(end.socket.port, 0);
  // Linux keeps and reports twice the buffer size that is set. The socket has to give the plain
  // 50000.
  EXPECT_EQ(end.socket.ipv6.bufferSize, 50000);
  // The wish of 5000 lies below the minimum of 9000, so the minimum wins.
  EXPECT_EQ(End(network[0], SendSocketSettings{.bufferSize = 5000, .minimumBufferSize = 9000})
                .socket.ipv4.bufferSize,
            9000);
}

TEST(Datagrams, AFailedSendNamesItsDestination) {
  harness::Network network(1);
  End end(network[0], SendSocketSettings{});
  // An IPv4 UDP datagram carries at most 65507 bytes, so the system refuses this one whether or
  // not there is a host at the address.
  const std::string tooLong(70000, 'x');
  EXPECT_EQ(vyrSendPacket(end.socket, {addressOf("10.77.0.9"), 7}, tooLong.data(), tooLong.size(), end.error),
            -1);
  EXPECT_EQ(end.error.text,
            "SockMgm(vyrSendPacket):  sendto (i=0, dst=10.77.0.9|7) failed with error 90 (EMSGSIZE)");
}

// Packets are held back in the sender's socket by leaving the receiver's link address unresolved.
// With a small buffer the sender then has to wait, and once the address is known all packets must
// arrive in order.
TEST(Datagrams, WaitUntilTheSocketHasRoomForThem) {
  harness::Network network(2);
  // 60 packets of 1000 bytes are far more than a send buffer of 8192 can hold, even though Linux
  // doubles it.
  constexpr int Count = 60;
  End to(network[1], onDataPort(VYR_IPver_IPv4, false));
  End from(network[0], SendSocketSettings{.ipVersion = VYR_IPver_IPv4, .bufferSize = 8192});
  // What is for an address without a known neighbour stays in the socket.
  const auto neighbour = [&](const char* change) {
    network[0].run([&] {
      harness::outputOf({"ip", "neighbour", change, network[1].ipv4(), "lladdr", "02:00:00:00:00:02", "dev",
                         harness::HostInterface});
    });
  };
  // The kernel drops waiting packets after a few unanswered ARP requests. With 1000 allowed they
  // outlast the test.
  network[0].run([] {  // and is not given up
    harness::writeSetting("/proc/sys/net/ipv4/neigh/eth0/mcast_solicit", "1000");
  });
  // With ARP off the receiver does not answer the sender's requests, so the address stays unknown
  // until the test enters it by hand.
  network[1].run([] { harness::outputOf({"ip", "link", "set", harness::HostInterface, "arp", "off"}); });
  // Removes whatever entry there is, because with a known address the packets would go straight
  // out and the socket would not fill.
  neighbour("delete");

  std::atomic<int> sent{0};
  auto sending = std::async(std::launch::async, [&] {
    // The count is also the fill character, so the receiver can tell the packets apart and check
    // their order.
    for (; sent < Count; ++sent) from.send(network[1].ipv4(), std::string(1000, static_cast<char>(sent)));
  });
  EXPECT_TRUE(harness::eventually([&] { return sent > 0; }));
  // Time enough to send all 60 if nothing held the sender back. That sent is still below Count
  // afterwards shows that it waits.
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  EXPECT_LT(sent, Count);
  // Enters the address, which releases the waiting packets and lets the blocked send go on.
  neighbour("replace");
  for (int i = 0; i < Count; ++i) EXPECT_EQ(to.receive(), std::string(1000, static_cast<char>(i)));
  sending.get();
}

TEST(Datagrams, AWaitingReceiveEndsWhenItsOwnerStops) {
  harness::Network network(1);
  // Goes through different settings of the poll timer, since the stop has to be noticed however
  // the receive waits.
  for (const std::int32_t pollMicro : {-1, 50, spinWithoutEnd}) {
    for (const bool byClosing : {false, true}) {
      End end(network[0], onDataPort(VYR_IPver_BOTH, false));
      poll_spin_calibrate(end.socket.poll, pollMicro, 1);
      std::atomic<int> asked{0};
      std::atomic<bool> stop{false};
      auto result = std::async(std::launch::async, [&] {
        char byte;
        // The comma counts the question and then answers it with the flag. The count tells the
        // test that the receive is under way.
        return vyrRecvPacket(
            end.socket, end.source, &byte, 1, [&] { return ++asked, stop.load(); }, end.error);
      });
      // Without this the stop could be set before the receive has begun, and no waiting would be
      // tested.
      EXPECT_TRUE(harness::eventually([&] { return asked > 0; }));
      (byClosing ? end.socket.closing : stop) = true;
      // Either way of stopping gives 0, as for no packet, and not an error.
      EXPECT_EQ(result.get(), 0);
    }
  }
}

TEST(Datagrams, OneReceiveServesSeveralSockets) {
  harness::Network network(1);
  // No port is given, so each gets one of its own from the system, and both can live on one host.
  End first(network[0], RecvSocketSettings{}), second(network[0], RecvSocketSettings{});
  const std::array sockets{&first.socket, &second.socket};
  VyrSocket* receivedOn = nullptr;
  const auto receive = [&](const StopCheck& stop) {
    char bytes[10];
    return vyrRecvPacketMS(sockets, first.source, bytes, sizeof bytes, stop, first.error, &receivedOn);
  };
  // With nothing there and a stop that holds from the start, the receive returns 0 instead of
  // waiting.
  EXPECT_EQ(receive([] { return true; }), 0);
  first.send("127.0.0.1", "four", second.socket.port);
  EXPECT_EQ(receive(afterPatience()), 4);
  EXPECT_EQ(receivedOn, &second.socket);
  // The packet left through a socket made for receiving, so its source port is the port that this
  // socket is bound to.
  EXPECT_EQ(first.source.port(), first.socket.port);
}

TEST(Datagrams, AFloodedSocketLeavesTheOthersTheirTurn) {
  harness::Network network(1);
  End flooded(network[0], RecvSocketSettings{}), quiet(network[0], RecvSocketSettings{});
  // The flooded socket has 100 packets and stands first in the list. Serving it until it is empty
  // would take 100 receives, but the loop below allows 50, so the quiet one must get its turn
  // earlier.
  for (int i = 0; i < 100; ++i) quiet.send("127.0.0.1", "flood", flooded.socket.port);
  flooded.send("127.0.0.1", "word", quiet.socket.port);
  const std::array sockets{&flooded.socket, &quiet.socket};
  const VyrSocket* receivedOn = nullptr;
  for (int i = 0; i < 50 && receivedOn != &quiet.socket; ++i) {
    char bytes[10];
    VyrSocket* socket = nullptr;
    vyrRecvPacketMS(sockets, quiet.source, bytes, sizeof bytes, afterPatience(), quiet.error, &socket);
    receivedOn = socket;
  }
  EXPECT_EQ(receivedOn, &quiet.socket);
}

// ---- Interfaces and addresses ----

// "name address" of each interface chosen, or the error text.
std::string choiceOf(const Host& host, std::string_view text, int ipVersion) {
  // An empty choice shows the error text instead, so one table can hold both successes and
  // refusals.
  NetworkError error;
  std::string shown;
  for (const VyrIfInfo& chosen : host.run([&] { return vyrGetLocalIf(text, true, ipVersion, error); }))
    shown += (shown.empty() ? "" : ", ") + chosen.name + " " + chosen.addressText;
  return shown.empty() ? error.text : shown;
}

TEST(Interfaces, EachWayToNameOne) {
  harness::Network network(1);
  const Host& host = network[0];
  // "second" has two addresses, "unassigned" only a link-local one, and "asleep" has an address
  // but is not brought up. Mode none keeps the kernel from giving the first two an IPv6 link-local
  // address, so that asking for "second" by IPv6 has to fail.
  host.run([] {
    harness::outputOf(
        {"ip", "-batch", "-"},
        "link add second index 900 type veth peer name unassigned index 901\n"
        "link add asleep index 902 type veth peer name partner index 903\n"
        "link set second addrgenmode none up\nlink set unassigned addrgenmode none up\n"
        "address add 10.78.0.1/24 dev second\naddress add 10.78.1.1/24 dev second label second:1\n"
        "address add 169.254.1.1/16 dev unassigned\naddress add 10.79.0.1/24 dev asleep\n");
  });
  // Interfaces need a moment to come up. The table is read only when both of these addresses can
  // be chosen.
  for (const char* address : {"10.78.0.1", "169.254.1.1"})
    ASSERT_TRUE(harness::eventually(
        [&] { return choiceOf(host, address, VYR_IPver_ANY).find("failed") == std::string::npos; }));

  const std::string none = " vyrGetLocalIf: failed to obtain local NIC for ";
  // Blanks around a word and its case do not matter. A number is an interface's index, so "900/24"
  // is "second", while "900a" and a number too large for 32 bits name nothing. "unassigned" and
  // "lo" are refused by name, but their addresses, given in full, are accepted. "ALL" with BOTH
  // leaves out "second", which has no IPv6 address.
  const struct {
    const char* text;
    int ipVersion;
    std::string expected;
  } cases[] = {
      {"", VYR_IPver_IPv4, "eth0 10.77.0.1"},
      {" any ", VYR_IPver_IPv6, "eth0 fd77::1"},
      {"/24", VYR_IPver_BOTH, "eth0 10.77.0.1"},
      {"All", VYR_IPver_ANY, "eth0 10.77.0.1, second 10.78.1.1"},
      {"ALL", VYR_IPver_BOTH, "eth0 10.77.0.1"},
      {"second", VYR_IPver_IPv4, "second 10.78.1.1"},
      {"900/24", VYR_IPver_IPv4, "second 10.78.1.1"},
      {"10.78.0.1", VYR_IPver_ANY, "second 10.78.0.1"},
      {"fe80::1%eth0", VYR_IPver_ANY, "eth0 fe80::1%eth0"},
      {"169.254.1.1", VYR_IPver_IPv4, "unassigned 169.254.1.1"},
      {"loopback", VYR_IPver_ANY, "lo 127.0.0.1"},
      {"LOCALHOST", VYR_IPver_IPv6, "lo ::1"},
      {"::1", VYR_IPver_IPv6, "lo ::1"},
      {"lo", VYR_IPver_IPv4, none + "lo"},
      {"unassigned", VYR_IPver_IPv4, none + "unassigned"},
      {"asleep", VYR_IPver_IPv4, none + "asleep"},
      {"second", VYR_IPver_IPv6, none + "second"},
      {"900a", VYR_IPver_IPv4, none + "900a"},
      {"99999999999", VYR_IPver_IPv4, none + "99999999999"},
      {"10.77.0.9", VYR_IPver_IPv4, none + "10.77.0.9"},
      {"10.77.0.1", VYR_IPver_IPv6,
       " Required interface (10.77.0.1) is inconsistent with required IPversion (IPv6)"},
  };
  for (const auto& [text, ipVersion, expected] : cases)
    EXPECT_EQ(choiceOf(host, text, ipVersion), expected) << text;
}

TEST(Interfaces, EveryFaultOfTheConfiguredEntriesIsLogged) {
  // The two markers lead to different rules: an id of -1 passes in an entry marked as the
  // library's own, while an id of 0 in a caller's entry is refused.
  constexpr vyrStructHeader given{VYR_API_VERSION, VYR_STRUCT_MARKER},
      own{VYR_API_VERSION, VYR_STRUCT_MARKER_INTERNAL};
  // An empty message marks an entry that must be accepted. The others each spoil one thing: the
  // header, the name, the id or the protocol. An id of 1 is refused because the first entry
  // already has it.
  const std::pair<vyrNetworkIf, const char*> secondEntries[] = {
      {{given, 2, VYR_TCP, "b", 0}, ""},
      {{own, -1, VYR_PGM_UDP, "b", 0}, ""},
      {{{}, 2, VYR_TCP, "b", 0}, "Vyr.13002 The networkInterfaces[1] structure"},
      {{given, 2, VYR_TCP, nullptr, 0}, "Vyr.11191"},
      {{given, 0, VYR_TCP, "b", 0},
       "Vyr.13050 The requested value 0 for configuration parameter networkInterfaces[1].net_if_id"},
      {{given, 1, VYR_TCP, "b", 0}, "Vyr.11171"},
      {{given, 2, VYR_PGM_IP, "b", 0}, "Vyr.11189"},
      {{given, 2, VYR_TCP_IB, "b", 0},
       "Vyr.13043 VYR configuration parameter is not valid: Protocol=16(VYR_TCP_IB)"},
      {{given, 2, 3, "b", 0}, "Vyr.11066"},
  };
  for (const auto& [second, message] : secondEntries) {
    CapturedLog log;
    // The first entry is valid in each round, so the verdict depends on the second.
    const vyrNetworkIf entries[] = {{given, 1, VYR_PGM_UDP, "a", 0}, second};
    EXPECT_EQ(check_config_net_ifs(entries, 2, VYR_MULTI_PROTOCOL, VYR_IPver_IPv4, nullptr),
              *message == '\0');
    EXPECT_TRUE(log.text().starts_with(message)) << log.text();
  }
  // No entries are fine for a single protocol. Several protocols need them, so there a null list
  // is refused whatever count comes with it.
  EXPECT_TRUE(check_config_net_ifs(nullptr, 0, VYR_PGM_UDP, VYR_IPver_IPv4, nullptr));
  for (const int count : {-1, 0, 1, 65})
    EXPECT_FALSE(check_config_net_ifs(nullptr, count, VYR_MULTI_PROTOCOL, VYR_IPver_IPv4, nullptr));
}

TEST(Addresses, HaveAScope) {
  using enum AddressScope;
  const std::pair<const char*, AddressScope> cases[] = {
      {"0.0.0.0", none},      {"127.1.1.1", host}, {"169.254.0.1", link}, {"172.31.0.1", site},
      {"172.32.0.1", global}, {"::", none},        {"::1", host},         {"fe80::1", link},
      {"fec0::1", site},      {"fd77::1", global}, {"no address", none}};
  for (const auto& [text, scope] : cases) EXPECT_EQ(twbGetAddrScope(addressOf(text)), scope) << text;
}

TEST(Addresses, AWildcardIsResolvedOnlyForListening) {
  NetworkError error;
  // AI_NUMERICHOST keeps the system from asking a name server, so "nowhere" fails at once and
  // without a network.
  const auto resolved = [&](const char* host, const char* service, int flags) {
    const auto address = vyrGetAddrInfo(
        host, service, {.family = AF_INET6, .type = SOCK_DGRAM, .flags = flags | AI_NUMERICHOST}, error);
    return address ? vyrInetNtop(*address).address + "|" + vyrInetNtop(*address).port : error.text;
  };
  EXPECT_EQ(resolved("fd77::2", "5000", 0), "fd77::2|5000");
  // The wildcard is recognised despite the blank, and in capitals below. It becomes "::" only with
  // AI_PASSIVE, since one can listen on all addresses but not send to them.
  EXPECT_EQ(resolved(" any", "7", AI_PASSIVE), "::|7");
  EXPECT_EQ(resolved("ANY", "7", 0), "Destination address must be fully specified (_ANY_)");
  EXPECT_EQ(resolved("", "", AI_PASSIVE), "Both host and serv are NULL");
  EXPECT_TRUE(resolved("nowhere", "", 0).starts_with(" getaddrinfo failed for _nowhere_null_ (error="));
}

}  // namespace
}  // namespace kx::twb
