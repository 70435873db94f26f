// Topics of one transmitter and one receiver on a kernel bridge, measured against each other in turns.
#pragma once

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <span>

#include "lib/twb/include/vyr.h"
#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/network.h"

namespace bench {

using namespace harness;
using namespace std::chrono_literals;

inline constexpr std::uint16_t Port = 5000;
inline constexpr std::size_t MessageSize = 1000;
inline constexpr std::uint64_t LargestLead = 1000;  // messages, of the sender over what was delivered
inline constexpr int Runs = 9;

inline void require(bool condition, const char* what) {
  if (!condition) throw std::runtime_error(std::string(what) + " failed");
}

template <typename Structure>
Structure initialised(int type) {
  Structure structure;
  require(vyrInitStructure(type, &structure, VYR_API_VERSION, nullptr) == 0, "vyrInitStructure");
  return structure;
}

// The calling thread stays on the transmitter's host. The receiver has a unicast port.
struct Ends {
  Ends() {
    auto port = initialised<vyrPort>(VYR_STRUCT_PORT);
    port.type = VYR_PORT_TYPE_UNICAST;
    port.port_number = Port;
    const char* const askAgainSoon[] = {"NACKTIMEOUTNCF=20", "NACKTIMEOUTDATA=30"};
    auto receiving = initialised<vyrRConfig>(VYR_STRUCT_RX_CONFIG);
    receiving.DataPort = 0;
    receiving.UdpPorts = &port;
    receiving.UdpPortsLength = 1;
    receiving.AncillaryParams = askAgainSoon;
    receiving.Nparams = std::size(askAgainSoon);
    network[1].run(
        [&] { require(vyrRxInit(&receiver, &receiving, nullptr, nullptr, nullptr) == 0, "vyrRxInit"); });

    auto sending = initialised<vyrTConfig>(VYR_STRUCT_TX_CONFIG);
    sending.DataPort = Port;
    require(vyrTxInit(&transmitter, &sending, nullptr, nullptr, nullptr) == 0, "vyrTxInit");
  }
  ~Ends() {
    vyrTxStop(&transmitter, 0, nullptr);
    vyrRxStop(&receiver, nullptr);
  }

  const BridgedNetwork network{2};
  const decltype(network[0].enter()) visit = network[0].enter();
  std::int32_t receiver = -1, transmitter = -1;
};

// A topic at both ends. It must outlive them.
class Flow {
 public:
  void open(Ends& ends, const char* name, vyrTxTopicParameters sending, vyrMsgSelector* selector = nullptr) {
    auto receiving = initialised<vyrRxTopicParameters>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
    std::strcpy(receiving.topic_name, name);
    receiving.enable_msg_properties = sending.enable_msg_properties;
    receiving.msg_selector = selector;
    receiving.on_message = count;
    receiving.user = this;
    vyrRxTopicHandle inbox;
    require(vyrRxCreateTopic(&ends.receiver, &receiving, &inbox, nullptr) == 0, "vyrRxCreateTopic");
    std::strcpy(sending.topic_name, name);
    sending.heartbeat_interval_milli = 100;
    require(vyrTxCreateTopic(&ends.transmitter, &sending, &topic, nullptr) == 0, "vyrTxCreateTopic");
  }

  // Messages a second. Throws unless all arrive, and in order.
  double rate(Duration time) {
    std::string data(MessageSize, 'm');
    auto message = initialised<vyrTxMessage>(VYR_STRUCT_TX_MESSAGE);
    message.data = data.data();
    message.data_length = MessageSize;
    message.properties = properties.data();
    message.property_count = static_cast<std::int32_t>(properties.size());
    const std::uint64_t before = delivered_;
    const auto start = Clock::now();
    while (Clock::now() - start < time) {
      const std::uint64_t allowed = delivered_ + LargestLead;
      if (submitted_ == allowed) usleep(50);
      for (; submitted_ < allowed; ++submitted_) {
        std::memcpy(data.data(), &submitted_, sizeof submitted_);
        require(vyrTxSubmitMessage(&topic, &message, nullptr) == 0, "vyrTxSubmitMessage");
      }
    }
    const double rate = static_cast<double>(delivered_ - before) /
                        std::chrono::duration<double>(Clock::now() - start).count();
    require(eventually([&] { return delivered_ == submitted_; }) && inOrder_, "the delivery");
    return rate;
  }

  vyrTxTopicHandle topic{};
  std::span<const vyrMessageProperty> properties;

 private:
  static void count(const vyrMessage* message, void* user) {
    Flow& flow = *static_cast<Flow*>(user);
    const std::uint64_t expected = flow.delivered_.load(std::memory_order_relaxed);
    if (std::memcmp(message->data, &expected, sizeof expected) != 0) flow.inOrder_ = false;
    flow.delivered_.store(expected + 1, std::memory_order_release);
  }

  std::uint64_t submitted_ = 0;
  alignas(64) std::atomic<std::uint64_t> delivered_{0};
  std::atomic<bool> inOrder_{true};
};

// Prints a row. False when the "must" is missed.
inline bool compare(const char* row, Flow& measured, Flow& yardstick, double must, double goal) {
  // Until the histories are full each packet takes memory that was never touched.
  for (Flow* flow : {&yardstick, &measured}) flow->rate(1s);
  std::vector<double> ours, others;
  for (int run = 0; run < Runs; ++run) {
    others.push_back(yardstick.rate(300ms));
    ours.push_back(measured.rate(300ms));
  }
  std::ranges::sort(ours);
  std::ranges::sort(others);
  const double ratio = ours[Runs / 2] / others[Runs / 2];
  std::printf("%-34s %9.0f messages a second, against %9.0f  ratio %5.3f (must: at least %g, goal %g)%s\n",
              row, ours[Runs / 2], others[Runs / 2], ratio, must, goal, ratio >= must ? "" : "  MISSED");
  std::fflush(stdout);
  return ratio >= must;
}

// The body of a `main`.
inline int runIsolated(int argc, char** argv, bool (*measure)()) {
  if (const std::optional<std::string> refusal = isolate(argc, argv)) {
    std::printf("Nothing was measured: %s.\n", refusal->c_str());
    return EXIT_FAILURE;
  }
  return measure() ? EXIT_SUCCESS : EXIT_FAILURE;
}

}  // namespace bench
