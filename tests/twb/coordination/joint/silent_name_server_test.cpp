// Receivers that announce a name, and a name server that answers late or never.
#include <sys/mount.h>

#include "lib/twb/src/coordination/records.h"
#include "tests/twb/coordination/joint/managed_ends.h"

namespace coordinated {
namespace {

// In place of the machine's own file while it lives. The program has its mounts to itself.
class ReplacedFile {
 public:
  // Writes the content to a temporary file and binds that over the path, so the real file is
  // hidden and never written to. Only the pointer to the path is kept, so the text must outlive
  // this object, as a literal does.
  ReplacedFile(const char* path, const std::string& content) : path_(path) {
    checked(mount(directory_.write("file", content).c_str(), path, nullptr, MS_BIND, nullptr), path);
  }
  // A copy would undo the same mount a second time.
  ReplacedFile(const ReplacedFile&) = delete;
  // The detaching form succeeds even while somebody has the file open. The temporary directory is
  // a member and goes only after this body, when nothing is mounted from it any more.
  ~ReplacedFile() { umount2(path_, MNT_DETACH); }

 private:
  const char* path_;
  TemporaryDirectory directory_;
};

// The only name server of this program, on the "lo" of a host. It is silent until it is told to answer.
class NameServer {
 public:
  // The thread is the last member, so it starts when the files, the socket and the addresses are
  // in place, and it is stopped and joined before they go. It looks for a stop request every 10 ms
  // at the latest while no query comes. A query is counted even in silence, but it is then dropped
  // and not answered later, so the asker has to ask again.
  NameServer(const Host& host, std::map<std::string, std::string> addresses)
      : socket_(host, Carrier::udp, {"127.0.0.1", 53}),
        addresses_(std::move(addresses)),
        thread_([this](const std::stop_token& stop) {
          while (!stop.stop_requested())
            if (const std::optional<Datagram> query = socket_.receive(10ms))
              if (++queries; answers) socket_.send(query->from, answerTo(query->bytes));
        }) {}

  std::atomic<bool> answers = false;
  std::atomic<int> queries = 0;

 private:
  // Takes the query apart: two bytes of identifier, ten more of header, then the question. A name
  // is a row of labels, each with its length in front, up to a length of zero: 5 host1 9 receivers
  // 4 test 0 becomes host1.receivers.test. What lies behind the type and class is cut off, so that
  // the question can be repeated exactly in the answer.
  Bytes answerTo(const Bytes& query) const {
    constexpr int AddressRecord = 1, Internet = 1, NoSuchName = 3;
    Reader in(query);
    const Bytes id = in.bytes(2);
    in.take(10);
    const std::string_view question = in.rest();
    std::string name;
    while (const int length = in.u8()) name += (name.empty() ? "" : ".") + in.bytes(length);
    const int type = in.u16();
    in.take(2);
    const Bytes asked(question.substr(0, question.size() - in.rest().size()));

    const auto known = addresses_.find(name);
    const bool has = known != addresses_.end() && type == AddressRecord;
    // 0x8180 marks a response without error, and an unknown name makes it 0x8183. A known name
    // asked for with another type, such as an IPv6 address, gets no error and no records, since an
    // error would say that the name does not exist at all.
    Bytes answer =
        id + u16(0x8180 + (known == addresses_.end() ? NoSuchName : 0)) + u16(1) + u16(has) + u32(0) + asked;
    // 0xC00C points back to offset 12, where the name stands in the repeated question. The
    // lifetime of 0 keeps the answer from being cached.
    if (has)
      answer +=
          u16(0xC00C) + u16(AddressRecord) + u16(Internet) + u32(0) + u16(4) + addressBytes(known->second);
    return answer;
  }

  // With one attempt of 3 seconds, a look-up fails about 3 seconds after it began if the server is
  // silent. The tests measure their delays against this.
  ReplacedFile servers_{"/etc/resolv.conf", "nameserver 127.0.0.1\noptions timeout:3 attempts:1\n"};
  ReplacedFile sources_{"/etc/nsswitch.conf", "hosts: files dns\n"};
  DatagramSocket socket_;
  const std::map<std::string, std::string> addresses_;
  std::jthread thread_;
};

std::string nameOf(const Host& host) {
  return "host" + std::to_string(host.index()) + ".receivers.test";
}

class SilentNameServer : public testing::Test {
 protected:
  static constexpr int Receivers = 4;

  // Hosts 1 to Receivers get a name. The others have none.
  static std::map<std::string, std::string> namesOf(const Network& network) {
    std::map<std::string, std::string> names;
    for (int i = 1; i <= Receivers; ++i) names[nameOf(network[i])] = network[i].ipv4();
    return names;
  }

  // Host 0 has the transmitter and the name server, hosts 1 to 4 the receivers and host 5 the
  // manager.
  Network network{Receivers + 2};
  Manager manager{network[Receivers + 1],
                  {.table = {{"orders", {}}, {"fills", {}}, {TopicName, {MappedGroup, MappedPort}}}}};
  NameServer names{network[0], namesOf(network)};
};

TEST_F(SilentNameServer, DelaysOnlyTheReceiversWithNames) {
  constexpr int Count = 100;
  kx::twb::cm::periods.nameRepetitionMilli = 500;
  const auto visit = network[0].enter();
  ManagedTransmitter transmitter(&network[0],
                                 {.managers = {manager.endpoint()}, .requestTimeoutMilli = 1000});
  std::atomic<int> heartbeats = 0;
  // Heartbeats of other clients add zero. The client number is read once, when the handler is set
  // up.
  manager.before(Heartbeat, [&, client = manager.node(TransmitterNode).client](const Received& heartbeat) {
    heartbeats += heartbeat.client == client;
  });
  Outlet outlet(transmitter, mappedOutlet("orders", VYR_TRANSPORT_MBU));
  std::deque<Subscriber> subscribers;
  for (int i = 1; i <= Receivers; ++i)
    subscribers.emplace_back(network[i], manager, "orders", nameOf(network[i]));
  // From here on the silent server is known to have been asked, so the checks below run with
  // look-ups open.
  ASSERT_TRUE(eventually([&] { return names.queries > 0; }));

  // Goes on for as long as one look-up takes to fail. A transmitter that waited for the name
  // server would miss the 2 seconds allowed for each next heartbeat.
  for (const Clock::time_point end = Clock::now() + 3s; Clock::now() < end;) {
    const int before = heartbeats;
    EXPECT_TRUE(eventually([&] { return heartbeats > before; }, 2s)) << "they come every 50 ms";
  }
  // The last has those receivers too.
  for (const auto& change : {mappedOutlet(TopicName), mappedOutlet("orders", VYR_TRANSPORT_MBU)}) {
    // The time since the start must stay below the 3 seconds of a look-up, or the creation would
    // have waited for one.
    const Clock::time_point start = Clock::now();
    EXPECT_EQ(errorOfOutlet(transmitter, change), 0);
    EXPECT_LT(-until(start), 3s);
  }
  // No name has been resolved yet, so there is nobody to send to.
  EXPECT_EQ(outlet.statistics().num_destinations, 0);

  names.answers = true;
  // Submitting waits for all four destinations, because each subscriber has to get every message
  // from the first one on.
  ASSERT_TRUE(transmitter.events.waitFor(VYR_MBU_DEST_ACTIVE, Receivers));
  outlet.submit(mixed(Count));
  for (Subscriber& subscriber : subscribers) EXPECT_EQ(subscriber.verdict(Count), "all");
}

// Its creation waits for the name, as long as for the map.
TEST_F(SilentNameServer, FailsTheCreationOfATopicThatNeedsTheNameAtOnce) {
  constexpr int Count = 100;
  const auto visit = network[0].enter();
  ManagedTransmitter transmitter(&network[0],
                                 {.managers = {manager.endpoint()}, .requestTimeoutMilli = 1000});
  Subscriber subscriber(network[1], manager, "fills", nameOf(network[1]));
  // A plain unicast topic needs its address when it is created, unlike the MBU topics of the test
  // above, which start without destinations. A silent server therefore fails it.
  const auto change = mappedOutlet("fills", VYR_TRANSPORT_UDP_UNICAST);
  EXPECT_EQ(errorOfOutlet(transmitter, change), VYR_ERR_BAD_ADDRESS);

  names.answers = true;
  // The last look-up may still await the answer that it never had.
  ASSERT_TRUE(eventually([&] { return errorOfOutlet(transmitter, change) == 0; }));
  Outlet outlet(transmitter, change);
  outlet.submit(mixed(Count));
  EXPECT_EQ(subscriber.verdict(Count), "all");

  // The events add up over the loop, so the second transport has to bring a second one.
  int active = 0;
  for (const int transport : {VYR_TRANSPORT_MBU, VYR_TRANSPORT_MBU_LB}) {
    const Outlet other(transmitter, mappedOutlet("fills", transport));
    EXPECT_TRUE(transmitter.events.waitFor(VYR_MBU_DEST_ACTIVE, ++active)) << transport;
  }
}

}  // namespace
}  // namespace coordinated
