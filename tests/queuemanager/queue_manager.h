#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "tests/queuemanager/fault.h"
#include "tests/queuemanager/password_protection.h"
#include "tests/queuemanager/wire.h"

// A queue manager for tests and the demo. It listens on loopback, keeps its queues in memory and speaks the
// client protocol. Its coder is its own, so that a mistake in the library's shows.
//
//   standin::QueueManager queueManager;
//   queueManager.defineQueue("ORDERS");
//   ... connect to queueManager.address() and work ...
//   EXPECT_EQ(queueManager.problems(), "");
namespace standin {

// By selector. The current depth of a queue (3) needs no entry.
struct Attributes {
  std::map<std::int32_t, std::int32_t> integers = {};
  std::map<std::int32_t, std::string> texts = {};
};

// The other ends of a client's channel exits.
struct ChannelExits {
  // Gets what the client's security exit says and gives the answer; none ends the talk.
  std::function<std::optional<Bytes>(const Bytes& message)> security = {};

  // Get every segment from the first verb on, whole, and may change what follows its header.
  std::function<void(Bytes& segment)> receive = {};
  std::function<void(Bytes& segment)> send = {};
};

class CommandServer;

// Where it listens besides its port: local links in the data directory that ZVT_DATA_DIRECTORY names.
struct LinkOptions {
  std::string netbiosName = {};
  std::uint16_t spxSocket = 0;
  std::string tpName = {};

  // With a user, only LU 6.2 callers with this user and password are accepted.
  std::string luUser = {};
  std::string luPassword = {};

  // Gets the records that go out together, and may change them. False closes the link behind them.
  std::function<bool(Bytes& records)> editRecords = {};
};

struct Options {
  std::uint16_t port = 0;          // 0: the system chooses one
  std::string host = "127.0.0.1";  // another address only in a private network
  std::string name = "STANDIN";
  std::string identifier = "STANDIN_2024-01-01_00.00.00";
  std::string productId = "KXQM09000002";  // "KXJW...": gets and puts are under syncpoint by default

  // What it agrees to in the initial data; the client's proposal where it is lower.
  int level = 13;
  std::uint32_t maxSegmentSize = 0x7FFFFFFF;
  std::uint32_t maxMessageLength = 0x7FFFFFFF;
  std::uint32_t conversationsPerSocket = 10;  // 0: every conversation has a socket for itself
  int compression = 0;  // what it knows: 1, 2 and 4 for messages, 8 for structures, or a sum of them
  std::int32_t capabilities = 0;  // of the connect reply; 1: the queue manager offers returned names at open

  Attributes attributes = {};         // of the queue manager itself
  std::int32_t managedReadAhead = 0;  // the default of the queues that it makes for subscriptions

  // With a user, only connects that authenticate as this user are accepted.
  std::string user = {};
  std::string password = {};
  PasswordTable passwordTable = DefaultPasswordTable;

  ChannelExits exits = {};
  std::shared_ptr<CommandServer> commandServer = {};  // command_server.h
  LinkOptions links = {};
};

struct QueueSettings {
  std::int32_t defaultPersistence = 0;
  std::int32_t defaultPutResponse = 1;  // 2: asynchronous
  std::int32_t defaultReadAhead = 0;
  bool model = false;      // opening it makes a dynamic queue
  bool permanent = false;  // of a model: its queues stay until they are deleted
  Attributes attributes = {};
};

// Where the publications of a topic go, and how.
struct MulticastDefinition {
  std::string group;
  std::int32_t port = 0;
  std::int32_t historyKilobytes = 120000;
  std::int32_t ccsid = -4;
  std::int32_t encoding = -1;
  std::int32_t lateJoin = 0;
  std::int32_t heartbeatMilliseconds = 2000;
  std::int32_t propertyControl = -1;
  std::int32_t statisticsInterval = 0;  // seconds
  std::string statisticsKey = {};       // empty: the root
  bool makesManagedQueue = false;       // which a multicast subscription has no use for
};

// What a client has reported of one multicast handle.
struct StatisticsRun {
  bool isPublisher = false;
  std::int32_t handle = 0;
  std::string topic = {};
  std::map<int, std::uint64_t> items = {};  // by their identifiers
};

struct Message {
  std::string data;
  std::string properties = {};  // the whole "MPH " block
  MessageDescriptor descriptor = {};
};

struct Counters {
  int sockets = 0;  // open now
  int connections = 0;
  int handles = 0;
  int waitingGets = 0;
  int accepted = 0;        // sockets, since the start
  int connects = 0;        // since the start
  int statisticsRuns = 0;  // since the start
  int lost = 0;            // connections that ended without a disconnect
};

class QueueManager {
 public:
  explicit QueueManager(Options options = {});
  ~QueueManager();
  QueueManager(const QueueManager&) = delete;
  QueueManager& operator=(const QueueManager&) = delete;

  // It runs from its construction on. After a stop, which breaks every connection and loses what is not
  // persistent, it can start again on the same port, which it keeps meanwhile.
  void stop();
  void start();
  void start(const std::string& identifier);  // as another queue manager of the same name
  void breakConnections();

  std::uint16_t port() const;
  std::string address() const;  // as a connection name: "127.0.0.1(port)"

  void defineQueue(const std::string& name, QueueSettings settings = {});
  void defineTopic(const std::string& name, const std::string& topicString);
  // For the topic strings that are the root or lie below it, from the next open or subscribe on.
  void defineMulticast(const std::string& root, MulticastDefinition definition);
  void withdrawMulticast(const std::string& root);
  void put(const std::string& queue, Message message);
  std::vector<Message> messages(const std::string& queue) const;  // those that a get could take now
  std::size_t depth(const std::string& queue) const;              // with those that belong to units of work

  void inhibitGets(const std::string& queue, bool inhibited = true);
  // Ends every request for messages of the queue, and tells the clients the reason. The first request of a
  // handle that comes later ends, too, since nobody can tell it from one that is just being read.
  void failStreams(const std::string& queue, std::int32_t reason);
  // Until the next start. It tells those who have asked for messages, and refuses gets that ask for that.
  void quiesce();

  void failNext(Step step, Fault fault);

  // Sends the bytes on every socket that conversations share (shared_socket.h makes some).
  void sendUnasked(const Bytes& segments);

  // From now on it neither reads nor writes, as if its machine had died, until it resumes or stops.
  void stall();
  void resume();

  // What clients sent that the protocol does not allow, a line each.
  std::string problems() const;

  Counters counters() const;
  int requests(Step step) const;                  // received since the start
  Bytes lastRequest(Step step) const;             // its first segment
  std::vector<StatisticsRun> statistics() const;  // all since the start, the oldest first
  // Waits for the counters to get there; false when they do not within a minute.
  bool waitUntil(const std::function<bool(const Counters&)>& reached) const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace standin
