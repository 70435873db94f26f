// Transmitter and receiver, in two processes on a kernel bridge, against bare datagrams over the same bridge.
// An argument picks the rows whose name contains it.
#include <arpa/inet.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <fstream>
#include <thread>

#include "lib/twb/include/vyr.h"
#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/process.h"

using namespace harness;
using namespace std::chrono_literals;

namespace {

constexpr char Group[] = "239.1.2.3";
constexpr std::uint16_t Port = 5000;
constexpr std::size_t Megabyte = 1 << 20;
constexpr std::size_t LargestLead = 64 * Megabyte;  // of the sender over what was delivered
constexpr int Runs = 5;

// ---- What the three processes share ----

struct Run {
  bool isBare = false;
  std::size_t size = 64;
  Duration pause{};  // between messages, which then tell their latency
  std::uint64_t messages = UINT64_MAX;
  bool asksAgainSoon = false;
  bool isDirect = false;
  bool isBlocked = false;  // the callback; the sender does not wait for it
};

struct Board {
  Run run;
  alignas(64) std::atomic<std::uint64_t> delivered;
  alignas(64) std::atomic<std::uint64_t> allocations;  // on all threads of the receiver
  std::atomic<bool> hasLost;
  std::atomic<float> latencies[4096];  // microseconds, by the message's number
};

Board& board() {
  static Board* const shared = [] {
    const Descriptor file(checked(shm_open("/board", O_RDWR | O_CREAT, 0600), "shm_open"));
    checked(ftruncate(file.get(), sizeof(Board)), "ftruncate");
    return static_cast<Board*>(
        mmap(nullptr, sizeof(Board), PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0));
  }();
  return *shared;
}

std::atomic<std::atomic<std::uint64_t>*> allocationCounter;

struct Head {
  std::uint64_t number;
  Clock::time_point sent;
};

void require(int result, const char* operation) {
  if (result != VYR_SUCCESS) throw std::runtime_error(std::string(operation) + " failed");
}

template <typename Structure>
Structure initialised(int type) {
  Structure structure;
  require(vyrInitStructure(type, &structure, VYR_API_VERSION, nullptr), "vyrInitStructure");
  return structure;
}

// ---- The sending process ----

template <typename Send>
void sendAll(Send send) {
  const Run run = board().run;
  const bool waits = !run.isBare && !run.isBlocked;
  const std::uint64_t lead = LargestLead / run.size;
  std::string message(run.size, 'm');
  auto due = Clock::now();
  for (std::uint64_t number = 0, allowed = lead; number < run.messages; ++number) {
    while (waits && number >= allowed && number >= (allowed = board().delivered + lead)) usleep(100);
    Head head{number, {}};
    if (run.pause > 0us) {
      std::this_thread::sleep_until(due += run.pause);
      head.sent = Clock::now();
    }
    std::memcpy(message.data(), &head, sizeof head);
    send(message);
  }
}

void sendBare() {
  const Descriptor socket(checked(::socket(AF_INET, SOCK_DGRAM, 0), "socket"));
  const sockaddr_in to{AF_INET, htons(Port), {inet_addr(Group)}, {}};
  const int off = 0;
  setsockopt(socket.get(), IPPROTO_IP, IP_MULTICAST_LOOP, &off, sizeof off);
  sendAll([&](const std::string& message) {
    sendto(socket.get(), message.data(), message.size(), 0, reinterpret_cast<const sockaddr*>(&to),
           sizeof to);
  });
}

void sendByLibrary() {
  auto config = initialised<vyrTConfig>(VYR_STRUCT_TX_CONFIG);
  config.DataPort = Port;
  config.direct_send_sockets = board().run.isDirect;
  std::int32_t transmitter;
  require(vyrTxInit(&transmitter, &config, nullptr, nullptr, nullptr), "vyrTxInit");

  auto parameters = initialised<vyrTxTopicParameters>(VYR_STRUCT_TX_TOPIC_PARAMETERS);
  std::strcpy(parameters.topic_name, "bench");
  std::strcpy(parameters.dest_address, Group);
  parameters.is_late_join = 1;
  parameters.use_direct_send = board().run.isDirect;
  vyrTxTopicHandle topic;
  require(vyrTxCreateTopic(&transmitter, &parameters, &topic, nullptr), "vyrTxCreateTopic");
  sendAll([&](const std::string& message) {
    require(vyrTxSubmitMsg(&topic, message.data(), static_cast<std::int32_t>(message.size()), nullptr),
            "submit");
  });
  for (vyrTxTopicStatistics told{};
       vyrTxGetTopicStatistics(&topic, &told, nullptr) == 0 && told.pending_packets > 0;) {
    usleep(1000);
  }
}

const Role senderRole("sender", [](const Arguments&) {
  board().run.isBare ? sendBare() : sendByLibrary();
  say("sent");
  hear();
  return 0;
});

// ---- The receiving process ----

void noteArrival(Board& shared, const void* data) {
  Head head;
  std::memcpy(&head, data, sizeof head);
  const std::uint64_t count = shared.delivered.load(std::memory_order_relaxed);
  if (head.number != count && !shared.run.isBare) shared.hasLost = true;
  if (shared.run.pause > 0us && count < std::size(shared.latencies)) {
    shared.latencies[count] = std::chrono::duration<float, std::micro>(Clock::now() - head.sent).count();
  }
  shared.delivered.store(count + 1, std::memory_order_release);
}

void receiveBare() {
  const Descriptor socket(checked(::socket(AF_INET, SOCK_DGRAM, 0), "socket"));
  const int size = 4 * Megabyte;
  const sockaddr_in local{AF_INET, htons(Port), {INADDR_ANY}, {}};
  const ip_mreq membership{{inet_addr(Group)}, {INADDR_ANY}};
  checked(setsockopt(socket.get(), SOL_SOCKET, SO_RCVBUF, &size, sizeof size), "SO_RCVBUF");
  checked(bind(socket.get(), reinterpret_cast<const sockaddr*>(&local), sizeof local), "bind");
  checked(setsockopt(socket.get(), IPPROTO_IP, IP_ADD_MEMBERSHIP, &membership, sizeof membership), "join");
  say("ready");
  for (char datagram[9000]; recv(socket.get(), datagram, sizeof datagram, 0) > 0;)
    noteArrival(board(), datagram);
}

void receiveByLibrary() {
  const Run run = board().run;
  const char* const askAgainSoon[] = {"NACKTIMEOUTNCF=20", "NACKTIMEOUTDATA=30"};
  auto port = initialised<vyrPort>(VYR_STRUCT_PORT);
  port.port_number = Port;
  port.port_thread_policy = VYR_PORT_THREAD_DEDICATED;
  auto config = initialised<vyrRConfig>(VYR_STRUCT_RX_CONFIG);
  config.DataPort = run.isDirect ? 0 : Port;
  config.UdpPorts = run.isDirect ? &port : nullptr;
  config.UdpPortsLength = run.isDirect;
  config.AncillaryParams = askAgainSoon;
  config.Nparams = run.asksAgainSoon ? std::size(askAgainSoon) : 0;
  std::int32_t receiver;
  require(vyrRxInit(&receiver, &config, nullptr, nullptr, nullptr), "vyrRxInit");
  require(vyrRxJoinGroup(&receiver, Group, nullptr), "vyrRxJoinGroup");

  auto parameters = initialised<vyrRxTopicParameters>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
  std::strcpy(parameters.topic_name, "bench");
  parameters.user = &board();
  parameters.on_message = [](const vyrMessage* message, void* user) {
    Board& shared = *static_cast<Board*>(user);
    noteArrival(shared, message->data);
    while (shared.run.isBlocked) pause();
  };
  parameters.on_event = [](const vyrEvent* event, void*) {
    if (event->type == VYR_PACKET_LOSS || event->type == VYR_PACKET_LOSS_NACK_EXPIRE) board().hasLost = true;
  };
  vyrRxTopicHandle topic;
  require(vyrRxCreateTopic(&receiver, &parameters, &topic, nullptr), "vyrRxCreateTopic");
  allocationCounter = &board().allocations;
  say("ready");
  hear();
}

const Role receiverRole("receiver", [](const Arguments&) {
  board().run.isBare ? receiveBare() : receiveByLibrary();
  return 0;
});

const Role sleeperRole("sleeper", [](const Arguments&) {
  say("ready");
  while (usleep(1000) == 0) continue;
  return 0;
});

// ---- The measuring process ----

// Both processes of a run, from its first message on. They are killed at its end.
struct Ends {
  Ends(const BridgedNetwork& network, const Run& run) {
    new (&board()) Board{run, {}, {}, {}, {}};
    receiver.emplace(network[1], receiverRole());
    if (receiver->readLine() != "ready") throw std::runtime_error("the receiver did not start");
    sender.emplace(network[0], senderRole());
    if (!eventually([] { return board().delivered > 0; })) throw std::runtime_error("nothing arrives");
  }
  std::optional<Process> receiver, sender;
};

double secondsSince(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

double medianOf(std::vector<double> values) {
  std::ranges::sort(values);
  return values.at(values.size() / 2);
}

// Messages a second. A run with a loss does not count.
double rateOf(const BridgedNetwork& network, const Run& run) {
  for (int attempt = 0; attempt < 3; ++attempt) {
    const Ends ends(network, run);
    std::this_thread::sleep_for(run.isBare ? 50ms : 250ms);  // pools and history grow
    const auto start = Clock::now();
    const std::uint64_t before = board().delivered;
    std::this_thread::sleep_for(run.isBare ? 250ms : 500ms);
    const double rate = static_cast<double>(board().delivered - before) / secondsSince(start);
    if (!board().hasLost) return rate;
    std::puts("  (a run lost messages and does not count)");
  }
  return 0;
}

double latencyOf(const BridgedNetwork& network, const Run& run) {
  constexpr std::size_t warmUp = 100, measured = 400;
  const Ends ends(network, run);
  std::this_thread::sleep_for((warmUp + measured) * run.pause);
  eventually([] { return board().delivered >= warmUp + measured; });
  return medianOf({board().latencies + warmUp, board().latencies + warmUp + measured});
}

// In percent of a core.
double cpuShareOf(const Process& process) {
  clockid_t clock;
  clock_getcpuclockid(process.id(), &clock);
  const auto used = [&] {
    timespec time{};
    clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
  };
  std::this_thread::sleep_for(50ms);
  const auto start = Clock::now();
  const double before = used();
  std::this_thread::sleep_for(300ms);
  return 100 * (used() - before) / secondsSince(start);
}

double peakKilobytesOf(const Process& process) {
  std::ifstream status("/proc/" + std::to_string(process.id()) + "/status");
  for (std::string word; status >> word && word != "VmHWM:";) continue;
  double kilobytes = 0;
  status >> kilobytes;
  return kilobytes;
}

class Bench {
 public:
  explicit Bench(std::string_view wanted) : wanted_(wanted) {}

  bool runAll() {
    const Run small{}, large{.size = Megabyte};
    rate("64-byte messages a second", small, small.size, 25);
    rate("MB a second in messages of 1 MB", large, 8000, 0.5);
    network_.loseTowards(1, 10);
    rate("the same under 1 % loss", {.size = Megabyte, .asksAgainSoon = true}, 8000, 0.4);
    network_.loseTowards(1, 0);
    latency("latency in microseconds", {.pause = 500us}, 4);
    latency("latency with direct send, own thread", {.pause = 500us, .isDirect = true}, 1.6);
    quietCpu("% of a core with a quiet stream", 3);
    allocations("allocations for a whole message", small, 0);
    allocations("allocations for a message in pieces", large, 2);
    memory("memory with a quiet stream", {.messages = 1}, 0.1);
    memory("memory while the callback is blocked", {.size = Megabyte, .messages = 1024, .isBlocked = true},
           1.25);
    return allMet_;
  }

 private:
  enum class Bound { least, most };

  bool isWanted(std::string_view row) const { return row.find(wanted_) != row.npos; }

  void report(const char* row, double library, const char* yardstick, double other, double ratio, Bound bound,
              double must) {
    const bool met = bound == Bound::least ? ratio >= must : ratio <= must;
    std::printf("%-38s %12.1f  %-8s %10.1f  ratio %7.3f (must: at %s %g)%s\n", row, library, yardstick, other,
                ratio, bound == Bound::least ? "least" : "most", must, met ? "" : "  MISSED");
    std::fflush(stdout);
    allMet_ &= met;
  }

  template <typename Bare, typename Library>
  void inTurns(const char* row, Bare measureBare, Library measureLibrary, Bound bound, double must) {
    if (!isWanted(row)) return;
    std::vector<double> bare, library;
    for (int run = 0; run < Runs; ++run) {
      bare.push_back(measureBare());
      library.push_back(measureLibrary());
    }
    report(row, medianOf(library), "bare", medianOf(bare), medianOf(library) / medianOf(bare), bound, must);
  }

  // Both are counted in messages of the library's size.
  void rate(const char* row, const Run& run, std::size_t datagramSize, double must) {
    const double share = static_cast<double>(datagramSize) / static_cast<double>(run.size);
    inTurns(
        row, [&] { return share * rateOf(network_, {.isBare = true, .size = datagramSize}); },
        [&] { return rateOf(network_, run); }, Bound::least, must);
  }

  void latency(const char* row, const Run& run, double must) {
    inTurns(
        row, [&] { return latencyOf(network_, {.isBare = true, .pause = run.pause}); },
        [&] { return latencyOf(network_, run); }, Bound::most, must);
  }

  void quietCpu(const char* row, double must) {
    const auto sleeping = [] {
      Process sleeper(sleeperRole());
      sleeper.readLine();
      return cpuShareOf(sleeper);
    };
    inTurns(
        row, sleeping, [&] { return cpuShareOf(*Ends(network_, {.messages = 1}).receiver); }, Bound::most,
        must);
  }

  // The pools grow whenever the receiver falls further behind than ever before. The best of several stretches
  // is one in which they did not.
  void allocations(const char* row, const Run& run, double must) {
    if (!isWanted(row)) return;
    const Ends ends(network_, run);
    double bestCalls = 1, bestMessages = 0;
    for (int stretch = 0; stretch < 10; ++stretch) {
      const std::uint64_t messagesBefore = board().delivered, callsBefore = board().allocations;
      std::this_thread::sleep_for(100ms);
      const auto calls = static_cast<double>(board().allocations - callsBefore);
      const auto messages = static_cast<double>(board().delivered - messagesBefore);
      if (messages < 10 || calls * bestMessages >= bestCalls * messages) continue;
      bestCalls = calls;
      bestMessages = messages;
    }
    report(row, bestCalls, "messages", bestMessages, bestCalls / bestMessages, Bound::most, must);
  }

  // Resident kilobytes beyond those of the bare receiver, against the default limit.
  void memory(const char* row, const Run& run, double must) {
    if (!isWanted(row)) return;
    const double bare = peakKilobytesOf(*Ends(network_, {.isBare = true, .messages = 1}).receiver);
    Ends ends(network_, run);
    if (ends.sender->readLine() != "sent") throw std::runtime_error("the sender did not finish");
    std::this_thread::sleep_for(200ms);
    const double used = peakKilobytesOf(*ends.receiver) - bare;
    const double limit = initialised<vyrRConfig>(VYR_STRUCT_RX_CONFIG).MaxMemoryAllowedKBytes;
    report(row, used, "limit", limit, used / limit, Bound::most, must);
  }

  std::string_view wanted_;
  const BridgedNetwork network_{2};
  bool allMet_ = true;
};

}  // namespace

// The heap's entry points, counted. The sanitizers have their own in that place.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
extern "C" {
void* __libc_malloc(std::size_t);
void* __libc_calloc(std::size_t, std::size_t);
void* __libc_realloc(void*, std::size_t);
void* __libc_memalign(std::size_t, std::size_t);

static void* counted(void* block) {
  if (auto* counter = allocationCounter.load(std::memory_order_relaxed)) ++*counter;
  return block;
}

#pragma GCC visibility push(default)
void* malloc(std::size_t size) noexcept {
  return counted(__libc_malloc(size));
}
void* calloc(std::size_t count, std::size_t size) noexcept {
  return counted(__libc_calloc(count, size));
}
void* realloc(void* block, std::size_t size) noexcept {
  return counted(__libc_realloc(block, size));
}
void* aligned_alloc(std::size_t alignment, std::size_t size) noexcept {
  return counted(__libc_memalign(alignment, size));
}
#pragma GCC visibility pop
}
#endif

int main(int argc, char** argv) {
  if (const std::optional<std::string> refusal = isolate(argc, argv)) {
    std::printf("Nothing was measured: %s.\n", refusal->c_str());
    return EXIT_FAILURE;
  }
  return Bench(argc > 1 ? argv[1] : "").runAll() ? EXIT_SUCCESS : EXIT_FAILURE;
}
