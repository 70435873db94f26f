// A manager, a store and a receiver on a network of their own, and a topic that writes down what it is given.
#pragma once

#include <gtest/gtest.h>

#include <thread>

#include "lib/twb/include/vyr_coordination.h"
#include "lib/twb/src/cluster/latejoin/known_streams.h"
#include "tests/temporary_directory.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/harness/scripted_sender.h"
#include "tests/twb/joint/ends.h"
#include "tests/twb/manager/manager.h"
#include "tests/twb/store/store_file.h"

namespace late_join {

using namespace joint;
using TopicChange = Change<vyrRxTopicParameters>;

inline constexpr char ObjectName[] = "ledger";
inline constexpr int RequestTimeoutMilli = 20000;
inline constexpr int BrokenRetrieval = 4003;  // what the store returns when it is told to fail

// Where this process looks for "libtwbi".
void findStoreLibraryIn(const std::string& directory);

// Connected to the manager when its constructor returns.
class ManagedReceiver : public Receiver {
 public:
  ManagedReceiver(const Host* host, const Endpoint& manager, const Keys& keys = {},
                  int requestTimeoutMilli = RequestTimeoutMilli, int heartbeatTimeoutMilli = 30000);
};

class World {
 public:
  World();

  // From the next topic on. The commands are those of the store's README.
  void commandStore(const std::string& commands);
  // With the command `held()` the store begins only after release().
  std::string held() const { return "hang=" + directory.file("released"); }
  void release() const { directory.write("released", ""); }
  std::string storeFile() const { return directory.file("messages"); }

  const Host& sendingHost() const { return network[0]; }
  const Host& receivingHost() const { return network[1]; }
  const Host& serverHost() const { return network[2]; }

  const TemporaryDirectory directory;
  const BridgedNetwork network{3};
  manager::Manager manager{serverHost()};
};

// Changes for a topic.
void fromTheBeginning(vyrRxTopicParameters& topic);
void durable(vyrRxTopicParameters& topic);
void failover(vyrRxTopicParameters& topic);
template <typename... Changes>
TopicChange all(Changes... changes) {
  return [=](vyrRxTopicParameters& topic) { (changes(topic), ...); };
}

inline vyrMsgSelector selectorOf(const char* text) {
  vyrMsgSelector selector{};
  selector.header = {VYR_API_VERSION, VYR_STRUCT_MARKER};
  selector.selector = text;
  return selector;
}

// 0, or the error with which the creation failed. A topic that was created is closed again.
int errorOfCreation(Receiver& receiver, const TopicChange& change);

// With streams that give no sign of life.
struct ShortPatience {
  ShortPatience() { kx::twb::rx::patienceMilli = 300; }
  ~ShortPatience() { kx::twb::rx::patienceMilli = normal; }
  const int normal = kx::twb::rx::patienceMilli;
};

// Its messages must be those of numberedMessage.
class Joiner {
 public:
  Joiner(Receiver& receiver, const TopicChange& change, Callback callback = Callback::onMessage);
  ~Joiner() { close(); }

  void close();

  // What has come, a word each: "1-9" for a run of messages, with an "s" in front for those of
  // ScriptedStream::store; "new", "first:1", "live:10" or with a result "live:10!230", "closed", "loss",
  // "missing:3", "event14". With a port, only of that stream.
  std::string story(int port = 0) const;
  // Waits until the story is as long as this one, or has left its track.
  testing::AssertionResult tells(const std::string& expected, int port = 0) const;

  std::vector<std::uint64_t> numbers(int port = 0) const;
  bool waitForNumber(std::uint64_t number, int port = 0) const;
  std::vector<int> ports() const;
  // Returns when that many live messages have been handed to the late join.
  void awaitLive(std::uint64_t messages) const;

  vyrRxTopicHandle handle{};
  Events events;
  Gate gate;
  std::atomic<bool> expectsNumbers = true;  // of the transmitter, as msg_sqn
  std::atomic<bool> returnsPackets = true;  // with on_data; else they stay in `kept`
  // Leaves the topic inside an event that tells of a gap, so that nothing more is delivered.
  std::atomic<bool> leavesAtGaps = false;
  std::vector<vyrPacket*> takeKept();

 private:
  struct Note {
    int port;
    std::string word;  // of an event; of a message, "s" or nothing
    std::uint64_t number = 0;
  };

  static void onMessage(const vyrMessage* message, void* joiner);
  static void onPacket(vyrPacket* packet, void* joiner);
  static void onData(void* joiner);
  static void onEvent(const vyrEvent* event, void* joiner);

  mutable std::mutex mutex_;
  std::vector<Note> notes_;
  std::vector<vyrPacket*> kept_;
};

// A stream whose live packets and stored packets the test writes apart. Each holds `count` messages from
// `first`.
class ScriptedStream {
 public:
  explicit ScriptedStream(const World& world, std::uint16_t port = 7001, std::uint8_t role = mode::Reliable);

  // A gap in the packet numbers is a loss beyond repair.
  void live(std::uint32_t packet, std::uint64_t first, int count);
  void store(std::uint32_t packet, std::uint64_t first, int count);
  void storeEnd();
  // Packets of one message, which has the packet's number.
  void liveRun(std::uint32_t first, std::uint32_t last);
  void storeRun(std::uint32_t first, std::uint32_t last);

  void append(const store::Record& record) const;

  ScriptedSender sender;
  store::Stream stored;
  std::chrono::nanoseconds storedAgo{};  // since the store has what it is given
  std::function<Bytes(std::uint64_t number)> headOf = [](std::uint64_t) { return Bytes(); };

 private:
  std::string file_;
};

// The store's own program, listening to the group.
class Store : public Process {
 public:
  explicit Store(const World& world);
  ~Store() { EXPECT_EQ(wait(), 0); }

  bool has(std::uint64_t messages);
};

// A real transmitter with a thread that sends numbered messages, some thousands a second.
class Publisher {
 public:
  struct Options {
    std::size_t size = 100;
    bool withParity = false;  // as the property "odd"
    int reliability = VYR_RELIABLE;
  };
  Publisher(const World& world, Options options);
  explicit Publisher(const World& world) : Publisher(world, {}) {}
  ~Publisher() { pause(); }

  void send(std::uint64_t count);
  void keepSending();
  // Gives the number of the last message.
  std::uint64_t pause();

  Transmitter transmitter;
  Outlet outlet;

 private:
  Options options_;
  std::uint64_t last_ = 0;
  std::jthread thread_;
};

testing::AssertionResult areConsecutive(const std::vector<std::uint64_t>& numbers, std::uint64_t first,
                                        std::uint64_t last, std::uint64_t step = 1);

}  // namespace late_join
