// A coordination manager for tests. It runs on a thread of its own, and every function may be called from any
// thread. README.md tells how it behaves.
#pragma once

#include <atomic>
#include <deque>
#include <mutex>
#include <set>
#include <thread>

#include "tests/twb/harness/samples.h"
#include "tests/twb/harness/sockets.h"
#include "tests/twb/manager/protocol.h"

namespace manager {

using harness::Duration;
using harness::Endpoint;
using harness::Host;
using harness::Patience;

// The three texts, in the order in which they travel.
struct StoreLocation {
  std::string connection{}, source{}, topic{};
};

// What the table says of a topic name.
struct Mapping {
  std::string group{};  // none: a topic that goes to its receivers' unicast ports
  int port = 0;
  int repairPort = 0;  // 0: as `port`
  int partition = 0;   // of a load-balanced topic's destinations
  StoreLocation store{};
  // Parameters in place of those of the request; the text "topic_name" renames the topic.
  Record forTransmitters{}, forReceivers{};
  std::optional<Balancing> balancing{};
  std::vector<Destination> destinations{};  // further ones, such as shared memory
};

struct Settings {
  int version = NewestVersion;  // 100, 2400, 2500 or 2603
  std::uint16_t port = 7500;    // 0: any
  int notificationLevel = 3;
  int monitoringLevel = 0;
  int monitoringIntervalMilli = 0;
  std::map<std::string, Mapping> table{};
};

struct Topic {
  std::string name{};
  int handle = 0, instance = 0;
  std::map<std::int64_t, Record> destinations{};  // by their identifiers
};

struct Registration {
  std::string topic{};
  int qualifier = 0;
};

struct Node {
  std::uint64_t id = 0, client = 0;
  Identity identity{};
  std::optional<int> instance{};                   // from 80 or 82
  std::map<std::uint32_t, Map> maps{};             // by slot
  std::map<std::string, Topic> topics{};           // by object name
  std::map<std::string, Registration> durables{};  // by object name
  std::uint32_t updateNumber = 0;
  bool leads = false;
};

// Of the identifiers those that the qualifier selects; the others are empty.
struct PositionKey {
  std::string application{}, client{}, object{};

  auto operator<=>(const PositionKey&) const = default;
};

// What befalls the messages of one type. `drop` and `refuse` on a type that clients send keep it from having
// its effect; all else is for the types that the manager sends.
struct Fault {
  enum Action { drop, refuse, delay, twice, cut, mutate, fromElsewhere } action;
  int times = -1;                // how many of them; all, when negative
  int status = 0;                // refuse
  Duration duration{};           // delay
  std::size_t missingBytes = 1;  // cut: the lengths before the message are true
  const Host* host = nullptr;    // fromElsewhere
};

class Manager {
 public:
  explicit Manager(const Host& host, Settings settings = {}, bool ipv6 = false);
  // On an address in the network of the calling thread.
  Manager(const std::string& address, Settings settings);
  // It leaves without a word. With a violation that nobody has taken it ends the program, and so the test.
  ~Manager();

  const Endpoint& endpoint() const { return endpoint_; }
  std::uint64_t id() const { return id_; }

  // ---- What it knows ----

  std::vector<std::uint64_t> clients() const;
  std::vector<Node> nodes() const;
  // Waits for a node of that type. Throws when none comes.
  Node node(NodeType type) const;
  // Nodes, maps, topics, destinations and registrations, a line each and sorted: for comparing two managers.
  std::vector<std::string> description() const;
  std::map<PositionKey, std::vector<Position>> positions() const;
  std::vector<Position> positions(const std::string& object) const;

  // Messages of its clients that were not dropped, without their repetitions. It keeps the last few thousand
  // of each type.
  std::vector<Received> received(int type) const;
  std::optional<Received> latest(int type) const;
  std::size_t count(int type) const;
  bool waitFor(int type, std::size_t times = 1, Duration limit = Patience) const;
  // Waits for one that comes after this call.
  std::optional<Received> next(int type, Duration limit = Patience) const;
  // Also the dropped and the repeated ones.
  std::size_t arrivals(int type) const;
  // Also those that a fault befell.
  std::size_t sent(int type) const;
  // What it could not account for since the last call.
  std::vector<std::string> takeViolations();

  // ---- What a test makes it do ----

  void setMapping(const std::string& topic, Mapping mapping);
  void setPositions(const PositionKey& key, std::vector<Position> positions);
  void forgetNode(std::uint64_t node);

  // A numbered 19 for each transmitter's map of that name. Gives how many there were.
  int push(const std::string& topic, const Destination& destination);
  // Each gives the number of its message. A request goes to its node's client; for a node that is not known,
  // to any. With no client there is nothing to send.
  std::uint32_t send(const Request& request);
  std::uint32_t send(std::uint64_t client, int type, const Bytes& body);
  void tellLeadership(std::uint64_t node, std::uint64_t tier, bool leads);
  void probeLeadership(std::uint64_t node);
  // The client's answer to the request of that number; "result" is among its fields.
  std::optional<Received> answer(std::uint32_t request, Duration limit = Patience) const;
  // Sends the request, once, and gives the result.
  std::optional<int> ask(const Request& request, Duration limit = Patience);

  void setFault(int type, const Fault& fault);
  void clearFaults();
  // How often each datagram goes out, by its number from 1.
  void setCopies(std::function<int(std::uint64_t datagram)> copies);
  // While it is silent it reads nothing, and its clients' time-outs run on.
  void setSilent(bool silent) { isSilent_ = silent; }
  // The hook runs on the manager's thread before each such message has its effect and its answer. It may call
  // those functions of the manager that do not wait.
  void before(int type, std::function<void(const Received&)> hook);

 private:
  struct Client {
    Endpoint endpoint{};
    int service = 0;
    Duration timeout{};
    harness::Clock::time_point lastHeard{};
    std::set<std::uint32_t> seen{};  // the numbers of its latest messages
  };
  struct Update {
    std::uint32_t slot;
    Destination destination;
  };
  struct Outcome {
    int status = Success;
    Bytes body{};
  };
  struct Delayed {
    Endpoint to;
    Bytes datagram;
  };
  // Decoded when a test asks: a manager that fell behind its uploads would be sent them again and again.
  struct Kept {
    std::uint64_t client;
    Bytes message;
  };
  struct Log {
    std::size_t arrivals = 0, count = 0, sent = 0;
    std::deque<Kept> latest{};
  };

  Manager(harness::DatagramSocket socket, const std::string& address, Settings settings);

  // manager.cpp: the thread, clients, faults and commands
  void run();
  void readPacket(const harness::Datagram& datagram);
  void readMessage(const Packet& packet, const Bytes& bytes, const std::string& sender);
  bool connect(const Packet& packet, const Received& message, const std::string& sender);
  void serve(const Received& message, bool isNew);
  void forgetClient(std::uint64_t client);
  void note(const Received& message, const Bytes& bytes);
  Received decode(const Kept& kept) const;
  std::optional<Fault> takeFault(int type, std::initializer_list<Fault::Action> actions);
  void respond(const Client& client, const Received& request, const Outcome& outcome);
  std::uint32_t transmit(std::uint64_t id, const Client& client, int type, const Bytes& body);
  void sendDatagram(harness::DatagramSocket& socket, const Endpoint& to, const Bytes& datagram);
  Bytes nodeEntries(std::uint64_t client) const;
  const Log& log(int type) const;

  // bookkeeping.cpp: what the messages of a node do. `apply` runs once, `outcomeOf` for each repetition too.
  void apply(Node& node, const Received& message);
  Outcome outcomeOf(const Node& node, const Received& request) const;
  std::optional<Map> resolve(const Received& request) const;
  Outcome mapOutcome(const Node& node, const Received& request) const;
  Outcome updateOutcome(const Node& node, std::uint32_t number) const;
  void addReceivers(Map& map) const;
  void introduceReceivers();
  void pushTo(Node& node, std::uint32_t slot, const Destination& destination);
  void removeMap(Node& node, std::uint32_t slot);

  harness::DatagramSocket socket_;
  const Endpoint endpoint_;
  const std::uint64_t id_;
  std::atomic<bool> isSilent_ = false, isEnding_ = false;

  mutable std::recursive_mutex mutex_;  // for all below; hooks call back in
  Settings settings_;
  std::map<std::uint64_t, Client> clients_;
  std::map<std::uint64_t, Node> nodes_;
  std::map<std::uint64_t, std::map<std::uint32_t, Update>> updates_;  // by node and number
  std::map<PositionKey, std::vector<Position>> positions_;
  std::map<int, Log> logs_;
  std::map<std::uint32_t, Kept> answers_;  // by the number of their request
  std::vector<std::string> violations_;
  std::map<int, Fault> faults_;
  std::map<int, std::function<void(const Received&)>> hooks_;
  std::function<int(std::uint64_t)> copies_;
  std::multimap<harness::Clock::time_point, Delayed> delayed_;
  harness::Garbage garbage_{1};
  std::uint32_t lastPacket_ = 0, lastMessage_ = 0;

  std::thread thread_;
};

}  // namespace manager
