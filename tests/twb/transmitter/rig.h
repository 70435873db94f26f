// A transmitter on a host of the harness. What must work in every test throws when it
// does not.
#pragma once

#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "lib/twb/include/vyr.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/samples.h"
#include "tests/twb/harness/scripted_peer.h"

namespace kx::twb::tx {
struct VyrTxInstance;
struct vyrTxTopic;
}  // namespace kx::twb::tx

namespace rig {

using namespace harness;
using namespace std::chrono_literals;

inline constexpr const char* Group = "239.1.2.3";
inline constexpr const char* TopicName = "orders";

template <typename Structure>
Structure initialised(int type, int version = VYR_API_VERSION) {
  Structure structure{};
  vyrInitStructure(type, &structure, version, nullptr);
  return structure;
}

vyrTConfig defaultConfig();
// 9,846 buffers for packets of 300 bytes, of which 3,282 are history and 1,641 pending. So a topic may have
// 1,000 packets unacknowledged.
vyrTConfig smallConfig();
inline constexpr const char* SmallPendingQueue = "MAXPENDINGQUEUEKBYTES=500";

vyrTxTopicParameters topicTo(const Endpoint& destination);
vyrTxDestination destinationAt(const Endpoint& destination);
vyrTxMessage messageOf(const Bytes& data);

class Events {
 public:
  struct Event {
    int type;
    std::string topic;
    int number;  // its first, or the data port of its destination
  };

  static void note(const vyrEvent* event, void* self);

  std::vector<Event> all() const;
  int count(int type) const;
  bool waitFor(int type, int times = 1) const;

 private:
  mutable std::mutex lock_;
  std::vector<Event> events_;
};

class Topic {
 public:
  vyrTxTopicHandle handle{-1, -1};

  // Each gives the error code, or 0.
  int submit(vyrTxMessage& message) const;
  int submit(const Bytes& data) const;
  int close(int lingerMilli = 0) const;

  // Numbered messages, each in a packet of its own.
  void submitPackets(int count, std::size_t size = 20);
  // The same, and waits until they have left.
  void sendPackets(int count, std::size_t size = 20);

  vyrTxTopicStatistics statistics() const;
  // Until the topic leaves its slot.
  kx::twb::tx::vyrTxTopic& inside() const;
  void addDestination(const vyrTxDestination& destination) const;

 private:
  std::uint64_t submitted_ = 0;
};

class Transmitter {
 public:
  Transmitter(const Host& host, vyrTConfig config, const std::vector<const char*>& settings = {});
  Transmitter(const Transmitter&) = delete;
  ~Transmitter() { stop(); }

  // Its events go to `events`, unless the parameters have a callback.
  Topic topic(vyrTxTopicParameters parameters);
  // The error code with which it is refused, or 0.
  int refusalOf(const vyrTxTopicParameters& parameters) const;
  int stop(int drainMilli = 0);
  int change(const char* setting) const;

  vyrTxStatistics statistics() const;
  kx::twb::tx::VyrTxInstance& inside() const;

  std::int32_t number = -1;
  Events events;

 private:
  bool stopped_ = false;
};

// The error code with which an instance is refused. One that is not is stopped again.
int refusalOf(const Host& host, vyrTConfig config, const std::vector<const char*>& settings = {});

// Reads the stream's messages, and asks for the packets that the peer's socket had no room for.
const std::vector<Message>& receive(ScriptedPeer& peer, std::size_t count);

}  // namespace rig
