// The library's own transmitter and receiver as the joint runs use them. A call that fails throws.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "lib/twb/include/vyr.h"
#include "tests/twb/harness/host.h"
#include "tests/twb/harness/payload.h"

namespace joint {

using namespace harness;
using namespace std::chrono_literals;

// Under a sanitizer long runs are ten times shorter.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
inline constexpr int Scale = 1;
#else
inline constexpr int Scale = 10;
#endif

inline constexpr std::uint16_t Port = 5000;
inline constexpr int PacketSize = 1400;
inline constexpr std::size_t AloneInAPacket = 1000;  // fits once, and not twice
inline constexpr char TopicName[] = "prices";

// How packets get from a transmitter to its receivers.
struct Road {
  const char* name;
  int protocol = VYR_PGM_UDP;
  int transport = VYR_TRANSPORT_MULTICAST;
  bool ipv6 = false;
  bool singleReader = false;  // of shared memory

  std::string group() const { return ipv6 ? "ff15::123" : "239.1.2.3"; }
};
inline constexpr Road Multicast{"Multicast"};
inline constexpr Road Multicast6{.name = "MulticastIpv6", .ipv6 = true};
inline constexpr Road Unicast{"Unicast", VYR_PGM_UDP, VYR_TRANSPORT_UDP_UNICAST};
inline constexpr Road Unicast6{"UnicastIpv6", VYR_PGM_UDP, VYR_TRANSPORT_UDP_UNICAST, true};
inline constexpr Road RawIp{"RawIp", VYR_PGM_IP};
inline constexpr Road RawIp6{"RawIpv6", VYR_PGM_IP, VYR_TRANSPORT_MULTICAST, true};
inline constexpr Road Mbu{"Mbu", VYR_PGM_UDP, VYR_TRANSPORT_MBU};
inline constexpr Road Tcp{"Tcp", VYR_TCP, VYR_TRANSPORT_UDP_UNICAST};
inline constexpr Road SharedMemory{"SharedMemory", VYR_PGM_UDP, VYR_TRANSPORT_SHM};
inline constexpr Road SharedMemoryUnicast{"SharedMemoryUnicast", VYR_PGM_UDP, VYR_TRANSPORT_SHM, false, true};
const Road& roadNamed(std::string_view name);

template <typename Structure>
Structure initialised(int type) {
  Structure structure;
  if (vyrInitStructure(type, &structure, VYR_API_VERSION, nullptr) != 0)
    throw std::logic_error("vyrInitStructure");
  return structure;
}

// Calls an operation with an error word behind its arguments.
template <typename Operation, typename... Arguments>
void call(const char* name, Operation operation, Arguments... arguments) {
  int error = 0;
  if (operation(arguments..., &error) != 0)
    throw std::runtime_error(name + (" failed with " + std::to_string(error)));
}
#define CALL(operation, ...) joint::call(#operation, operation, __VA_ARGS__)

// Holds up the callbacks that come to it, until it is opened.
class Gate {
 public:
  void close();
  void open();
  void pass();
  int waiting() const;

 private:
  mutable std::mutex mutex_;
  std::condition_variable opened_;
  bool isClosed_ = false;
  int waiting_ = 0;
};

class Events {
 public:
  static void note(const vyrEvent* event, void* events);

  int count(int type) const;
  bool waitFor(int type, int times = 1) const;
  int packetsLost() const;  // as the two events of loss told
  bool hasAnnounced(const Bytes& stream) const;

  Gate gate;

 private:
  mutable std::mutex mutex_;
  std::map<int, int> counts_;
  int packetsLost_ = 0;
  std::set<Bytes> announced_;
};

using Keys = std::vector<const char*>;
template <typename Structure>
using Change = std::function<void(Structure&)>;

// Without a host, an end is where its thread is.

class Transmitter {
 public:
  Transmitter(const Host* host, const Road& road, const Keys& keys = {},
              const Change<vyrTConfig>& change = nullptr);
  ~Transmitter();

  void stop(std::int32_t drainMilli = 0);
  void startTopicsAt(std::uint32_t sequence);

  const Host* const host;
  const Road road;
  std::int32_t instance = -1;
  Events events;

 private:
  bool isRunning_ = true;
};

// A reliable topic with late join. The roads that are not multicast lead to host 1.
class Outlet {
 public:
  explicit Outlet(Transmitter& transmitter, const Change<vyrTxTopicParameters>& change = nullptr);

  void addDestination(const Host& host, const Change<vyrTxDestination>& change = nullptr);
  // Gives the number of the last packet.
  std::uint32_t submit(const Bytes& data, const Change<vyrTxMessage>& change = nullptr);
  void submit(const std::vector<Bytes>& messages);
  void close(std::int32_t lingerMilli = 0);
  vyrTxTopicStatistics statistics() const;

  vyrTxTopicHandle handle{};
  Events& events;  // those of the transmitter, since a topic lingers after its close

 private:
  Transmitter& transmitter_;
};

// For a receiver that may miss thousands of packets at once. Asked for every 30 ms, they would swamp a busy
// machine.
inline const Keys SeldomAsksAgain{"NACKTIMEOUTNCF=500", "NACKTIMEOUTDATA=1000"};

// It asks for repairs again soon and often, and has joined the road's group.
class Receiver {
 public:
  Receiver(const Host* host, const Road& road, const Keys& keys = {},
           const Change<vyrRConfig>& change = nullptr);
  ~Receiver();

  void stop();
  vyrRxStatistics statistics() const;

  std::int32_t instance = -1;
  Events events;

 private:
  bool isRunning_ = true;
};

struct Delivery {
  Bytes data;
  std::uint64_t number;
  std::vector<Property> properties;
  bool wasAnnounced;  // its stream, when it came
};

enum class Callback { onMessage, onPacket, onData };

// An ordered topic that keeps what it is given.
class Inbox {
 public:
  explicit Inbox(Receiver& receiver, const Change<vyrRxTopicParameters>& change = nullptr,
                 Callback callback = Callback::onMessage);
  ~Inbox();

  std::size_t count() const;
  bool waitFor(std::size_t messages) const;
  // Until each of that many packets is either delivered or told as lost.
  bool waitUntilAccountedFor(std::size_t packets) const;

  std::vector<Delivery> deliveries() const;
  std::vector<Bytes> data() const;
  vyrRxTopicStatistics statistics() const;

  vyrRxTopicHandle handle{};
  Events events;
  Gate gate;

 private:
  static void onMessage(const vyrMessage* message, void* inbox);
  static void onPacket(vyrPacket* packet, void* inbox);
  static void onData(void* inbox);

  mutable std::mutex mutex_;
  std::vector<Delivery> deliveries_;
  std::mutex creation_;  // held until `handle` is written
};

}  // namespace joint
