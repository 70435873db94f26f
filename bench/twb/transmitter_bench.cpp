// The transmitter: how closely it keeps its rates, how near it comes to a bare socket, and what it costs when
// idle.
#include <arpa/inet.h>
#include <time.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <stdexcept>
#include <thread>

#include "lib/twb/include/vyr.h"
#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/scripted_peer.h"

namespace {

using namespace harness;
using namespace std::chrono_literals;

constexpr int packetSize = 1400;
constexpr const char* group = "239.1.2.3";
constexpr std::uint16_t port = 5000;

constinit std::atomic<std::int64_t> allocations{0};  // of all threads

void require(int result, const char* what) {
  if (result != VYR_SUCCESS) throw std::runtime_error(what);
}

double secondsSince(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

class Transmitter {
 public:
  explicit Transmitter(int limitKbps = 0, const char* setting = "") {
    vyrTConfig config;
    vyrInitStructure(VYR_STRUCT_TX_CONFIG, &config, VYR_API_VERSION, nullptr);
    config.PacketSizeBytes = packetSize;
    config.LimitTransRate = limitKbps > 0 ? VYR_RATE_STATIC : VYR_RATE_DISABLED;
    config.TransRateLimitKbps = limitKbps;
    config.AncillaryParams = &setting;
    config.Nparams = 1;
    require(vyrTxInit(&number_, &config, nullptr, nullptr, nullptr), "vyrTxInit");
  }
  ~Transmitter() { vyrTxStop(&number_, 0, nullptr); }

  vyrTxTopicHandle topic(const std::function<void(vyrTxTopicParameters&)>& adjust = [](auto&) {}) {
    vyrTxTopicParameters parameters;
    vyrInitStructure(VYR_STRUCT_TX_TOPIC_PARAMETERS, &parameters, VYR_API_VERSION, nullptr);
    std::snprintf(parameters.topic_name, sizeof parameters.topic_name, "bench");
    std::snprintf(parameters.dest_address, sizeof parameters.dest_address, "%s", group);
    parameters.dest_data_port = port;
    adjust(parameters);
    vyrTxTopicHandle handle;
    require(vyrTxCreateTopic(&number_, &parameters, &handle, nullptr), "vyrTxCreateTopic");
    return handle;
  }

 private:
  std::int32_t number_ = 0;
};

vyrTxTopicStatistics statisticsOf(const vyrTxTopicHandle& topic) {
  vyrTxTopicStatistics report{};
  require(vyrTxGetTopicStatistics(&topic, &report, nullptr), "vyrTxGetTopicStatistics");
  return report;
}

void submit(const vyrTxTopicHandle& topic, std::size_t size, std::uint32_t pacingRate = 0) {
  const Bytes data(size, 'm');
  vyrTxMessage message;
  vyrInitStructure(VYR_STRUCT_TX_MESSAGE, &message, VYR_API_VERSION, nullptr);
  message.data = data.data();
  message.data_length = static_cast<std::int32_t>(size);
  message.pacing_rate = pacingRate;
  require(vyrTxSubmitMessage(&topic, &message, nullptr), "vyrTxSubmitMessage");
}

// How much a count grows in a second.
template <typename Count>
double rateOf(const vyrTxTopicHandle& topic, Count vyrTxTopicStatistics::*count, Duration time) {
  const Count before = statisticsOf(topic).*count;
  const auto start = Clock::now();
  std::this_thread::sleep_for(time);
  return static_cast<double>(statisticsOf(topic).*count - before) / secondsSince(start);
}

double shareOfStaticLimit(int kbps) {
  std::jthread submitter;  // ends with the transmitter
  Transmitter transmitter(kbps);
  const vyrTxTopicHandle topic = transmitter.topic();
  submitter = std::jthread([topic, data = Bytes(1300, 'm')] {
    while (vyrTxSubmitMsg(&topic, data.data(), 1300, nullptr) == VYR_SUCCESS) continue;
  });
  std::this_thread::sleep_for(1s);
  return rateOf(topic, &vyrTxTopicStatistics::bytes_sent, 5s) / (kbps * 128.0);
}

double shareOfRepairLimit(const Host& host) {
  ScriptedPeer peer(host, Carrier::udp, {group, port});
  Transmitter transmitter(0, "RDATARATELIMIT=2000");
  const vyrTxTopicHandle topic = transmitter.topic();
  submit(topic, 100000);
  peer.next(Type::odata, 63);
  std::vector<std::uint32_t> wanted;
  while (wanted.size() < 63) wanted.push_back(static_cast<std::uint32_t>(wanted.size()) + 1);
  const std::jthread asking([&, nak = peer.nak(wanted)](const std::stop_token& stop) {
    for (; !stop.stop_requested(); std::this_thread::sleep_for(10ms)) peer.send(nak);
  });
  std::this_thread::sleep_for(200ms);
  return rateOf(topic, &vyrTxTopicStatistics::repair_packets, 2s) / 2000;
}

double shareOfPacingRate() {
  Transmitter transmitter;
  const vyrTxTopicHandle topic = transmitter.topic();
  const std::jthread submitter([&] { submit(topic, 5200 * 1313, 2000); });
  eventually([&] { return statisticsOf(topic).packets_sent > 200; });
  return rateOf(topic, &vyrTxTopicStatistics::packets_sent, 2s) / 2000;
}

double bareBytesPerSecond(const DatagramSocket& socket, double seconds) {
  sockaddr_in to{AF_INET, htons(port), {inet_addr(group)}, {}};
  const Bytes packet(packetSize, 'p');
  double bytes = 0;
  const auto start = Clock::now();
  while (secondsSince(start) < seconds)
    for (int i = 0; i < 100; ++i)
      bytes += static_cast<double>(std::max<ssize_t>(sendto(socket.descriptor(), packet.data(), packet.size(),
                                                            0, reinterpret_cast<sockaddr*>(&to), sizeof to),
                                                     0));
  return bytes / secondsSince(start);
}

// Until all has left.
double submittedBytesPerSecond(const vyrTxTopicHandle& topic, double seconds) {
  const char message[100] = {};
  const std::uint64_t before = statisticsOf(topic).bytes_sent;
  const auto start = Clock::now();
  while (secondsSince(start) < seconds)
    for (int i = 0; i < 1000; ++i)
      require(vyrTxSubmitMsg(&topic, message, sizeof message, nullptr), "vyrTxSubmitMsg");
  while (statisticsOf(topic).pending_packets > 0) std::this_thread::sleep_for(200us);
  return static_cast<double>(statisticsOf(topic).bytes_sent - before) / secondsSince(start);
}

// Spells in turn, so that both see the same machine.
double shareOfBareSocket(const Host& host, std::int64_t& allocated) {
  const DatagramSocket socket(host, Carrier::udp, {"0.0.0.0", 0});
  Transmitter transmitter;
  // Its history is allowed more than the other's will ever have, so that the pool has grown for good.
  const vyrTxTopicHandle growing = transmitter.topic(
      [](auto& p) { p.history_cleaning_policy = VYR_HISTORY_MINIMAL_LIMIT, p.history_time_milli = 3600000; });
  submit(growing, 195 << 20);
  vyrTxCloseTopic(&growing, 0, nullptr);
  eventually([&] { return vyrTxResetTopicStatistics(&growing, nullptr) != VYR_SUCCESS; });
  const vyrTxTopicHandle topic = transmitter.topic();
  submit(topic, 195 << 20);
  submittedBytesPerSecond(topic, 0.2);

  double ratios[7];
  allocated = 0;
  for (double& ratio : ratios) {
    const double bare = bareBytesPerSecond(socket, 0.4);
    const std::int64_t before = allocations;
    ratio = submittedBytesPerSecond(topic, 0.4) / bare;
    allocated += allocations - before;
  }
  std::ranges::sort(ratios);
  return ratios[std::size(ratios) / 2];
}

double shareOfAProcessorWhenIdle() {
  Transmitter transmitter;
  for (int i = 0; i < 100; ++i) transmitter.topic();
  static std::atomic<bool> suspended{false};
  const vyrTxTopicHandle silent = transmitter.topic([](vyrTxTopicParameters& p) {
    p.feedback_mode = VYR_FEEDBACK_WAIT1_ACK;
    p.history_size_packets = 10;
    p.on_event = [](const vyrEvent* event, void*) {
      suspended = suspended || event->type == VYR_TOPIC_SEND_SUSPENDED;
    };
  });
  while (!suspended) {
    submit(silent, 50000);
    std::this_thread::sleep_for(5ms);
    if (statisticsOf(silent).history_packets > 3500) eventually([] { return suspended.load(); }, 1s);
  }
  submit(silent, 5000);
  std::this_thread::sleep_for(1s);
  const clock_t before = clock();
  const auto start = Clock::now();
  std::this_thread::sleep_for(3s);
  return static_cast<double>(clock() - before) / CLOCKS_PER_SEC / secondsSince(start);
}

struct Range {
  double low, high;
};

void show(const std::string& what, double share, Range must, Range goal) {
  const double percent = 100 * share;
  std::printf("%-52s %6.1f %%   must %g to %g, goal %g to %g%s\n", what.c_str(), percent, must.low, must.high,
              goal.low, goal.high, percent >= must.low && percent <= must.high ? "" : "   MISSED");
}

}  // namespace

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
extern "C" void* __libc_malloc(std::size_t size);
extern "C" [[gnu::visibility("default")]] void* malloc(std::size_t size) noexcept {
  ++allocations;
  return __libc_malloc(size);
}
#endif

int main(int argc, char** argv) {
  if (const auto why = isolate(argc, argv)) {
    std::printf("Nothing measured: %s\n", why->c_str());
    return 0;
  }
  const BridgedNetwork network(2);
  const auto visit = network[0].enter();
  for (const int kbps : {1000, 100000, 400000})
    show("static limit of " + std::to_string(kbps) + " kbps", shareOfStaticLimit(kbps), {90, 102}, {98, 101});
  show("RdataRateLimit of 2,000", shareOfRepairLimit(network[1]), {90, 105}, {98, 101});
  show("pacing rate of 2,000", shareOfPacingRate(), {90, 105}, {98, 101});
  std::int64_t allocated = 0;
  const double share = shareOfBareSocket(network[0], allocated);
  std::printf("%-52s %6.1f %%   must at least 50, goal 85%s\n", "messages of 100 bytes / bare sendto",
              100 * share, share >= 0.5 ? "" : "   MISSED");
  if (allocations > 0)
    std::printf("%-52s %6ld     must 0%s\n", "allocations meanwhile", allocated,
                allocated == 0 ? "" : "   MISSED");
  show("processor time of 100 idle topics, 1 suspended", shareOfAProcessorWhenIdle(), {0, 5}, {0, 1});
}
