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
#include <sstream>
#include <thread>

#include "lib/twb/include/vyr.h"
#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/process.h"

using namespace harness;
using namespace std::chrono_literals;

namespace {

constexpr char Group[] = "239.1.2.3";
constexpr char BareGroup[] = "239.1.2.4";
constexpr std::uint16_t Port = 5000, BarePort = 5001;
constexpr std::size_t Megabyte = 1 << 20;
// In bytes, so the number of messages depends on their size: 1,048,576 of 64 bytes, but 64 of one
// megabyte.
constexpr std::size_t LargestLead = 64 * Megabyte;  // of the sender over what was delivered
constexpr int Runs = 5;
constexpr std::size_t Latencies = 400;

// ---- What the three processes share ----

struct Setup {
  // Chooses between the two boards, and in both child processes between plain sockets and the
  // library.
  bool isBare = false;
  bool asksAgainSoon = false;
  bool isDirect = false;
  bool isBlocked = false;  // the callback; the sender does not wait for it

  // Tells Bench::library whether the pair that is running can serve another row.
  bool operator==(const Setup&) const = default;
};

// What the sender is to send next.
struct Burst {
  // Must hold at least a Head, which the sender copies into the front of each message.
  std::size_t size = 64;
  Duration pause{};  // between messages, which then tell their latency
  // The default is in practice without end; such a burst has to be stopped through endsBurst.
  std::uint64_t messages = UINT64_MAX;
};

// Lives in memory that the processes map at addresses of their own, so it must not hold pointers.
// The measuring process fills in the setup before it starts the others.
struct Board {
  Setup setup;
  std::atomic<bool> endsBurst;
  // Written by the receiver and read by the sender to limit its lead. The alignment keeps it off
  // the line of the counter below, which other threads of the receiver may write.
  alignas(64) std::atomic<std::uint64_t> delivered;    // messages
  alignas(64) std::atomic<std::uint64_t> allocations;  // on all threads of the receiver
  std::atomic<bool> hasLost;
  // A ring: message number n of the receiver's count goes to n modulo 400.
  std::atomic<float> latencies[Latencies];  // microseconds, of the last messages
};

// One for the bare pair of processes and one for the library's, which live side by side.
Board& boardOf(bool isBare) {
  // Runs once in each process. The first to open the name creates the object, and later ones map
  // the same memory, since setting the size it already has changes nothing. The mapping stays
  // valid after the descriptor is closed.
  static Board* const both = [] {
    const Descriptor file(checked(shm_open("/boards", O_RDWR | O_CREAT, 0600), "shm_open"));
    checked(ftruncate(file.get(), 2 * sizeof(Board)), "ftruncate");
    return static_cast<Board*>(
        mmap(nullptr, 2 * sizeof(Board), PROT_READ | PROT_WRITE, MAP_SHARED, file.get(), 0));
  }();
  // The library's board is at index 0 and the bare one at index 1.
  return both[isBare];
}

// Null at first, even before main, so that the malloc below can look at it at any time. It is set
// in the library's receiver alone, so the other processes count nothing.
std::atomic<std::atomic<std::uint64_t>*> allocationCounter;

// Stands at the front of each message. A time of zero means that the burst has no pause and its
// latency is not wanted.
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

// Each line of the input asks for a burst, and is answered with the count of all messages so far.
template <typename Send>
void sendBursts(Board& board, Send send) {
  // Bare datagrams may get lost, and a blocked callback stops the count for good; in both cases a
  // sender that waited for deliveries might not go on.
  const bool waits = !board.setup.isBare && !board.setup.isBlocked;
  // Runs on over the bursts, so that it stays comparable with the receiver's count.
  std::uint64_t number = 0;
  while (const std::optional<std::string> line = hear()) {
    std::uint64_t size = 0, pause = 0, left = 0;
    std::istringstream(*line) >> size >> pause >> left;
    std::string message(size, 'm');
    auto due = Clock::now();
    // The limit is kept from one look at the shared counter to the next, and read again only once
    // it is reached, which spares the cache line. With messages of a megabyte and none delivered,
    // allowed is 64, and number 64 waits for the first delivery.
    for (std::uint64_t allowed = 0; left > 0 && !board.endsBurst; ++number, --left) {
      while (waits && number >= allowed && number >= (allowed = board.delivered + LargestLead / size))
        usleep(100);
      Head head{number, {}};
      if (pause > 0) {
        // The due time grows in fixed steps from the start, so a late awakening delays one message
        // and not those after it.
        std::this_thread::sleep_until(due += Duration(pause));
        head.sent = Clock::now();
      }
      std::memcpy(message.data(), &head, sizeof head);
      send(message);
    }
    say(std::to_string(number));
  }
}

void sendBare(Board& board) {
  const Descriptor socket(checked(::socket(AF_INET, SOCK_DGRAM, 0), "socket"));
  const sockaddr_in to{AF_INET, htons(BarePort), {inet_addr(BareGroup)}, {}};
  const int off = 0;
  // Spares the sender's host the copies that it would otherwise loop back to itself. The receiver
  // is across the bridge and gets its own.
  setsockopt(socket.get(), IPPROTO_IP, IP_MULTICAST_LOOP, &off, sizeof off);
  sendBursts(board, [&](const std::string& message) {
    sendto(socket.get(), message.data(), message.size(), 0, reinterpret_cast<const sockaddr*>(&to),
           sizeof to);
  });
}

void sendByLibrary(Board& board) {
  auto config = initialised<vyrTConfig>(VYR_STRUCT_TX_CONFIG);
  config.DataPort = Port;
  config.direct_send_sockets = board.setup.isDirect;
  std::int32_t transmitter;
  require(vyrTxInit(&transmitter, &config, nullptr, nullptr, nullptr), "vyrTxInit");

  auto parameters = initialised<vyrTxTopicParameters>(VYR_STRUCT_TX_TOPIC_PARAMETERS);
  std::strcpy(parameters.topic_name, "bench");
  std::strcpy(parameters.dest_address, Group);
  parameters.is_late_join = 1;
  parameters.use_direct_send = board.setup.isDirect;
  vyrTxTopicHandle topic;
  require(vyrTxCreateTopic(&transmitter, &parameters, &topic, nullptr), "vyrTxCreateTopic");
  sendBursts(board, [&](const std::string& message) {
    require(vyrTxSubmitMsg(&topic, message.data(), static_cast<std::int32_t>(message.size()), nullptr),
            "submit");
  });
}

// Pair passes just the word that picks the board; the rest of the setup is read from there.
const Role senderRole("sender", [](const Arguments& arguments) {
  Board& board = boardOf(arguments.at(0) == "bare");
  board.setup.isBare ? sendBare(board) : sendByLibrary(board);
  return 0;
});

// ---- The receiving process ----

void noteArrival(Board& board, const void* data) {
  // Copied out, since the payload need not be aligned for a Head.
  Head head;
  std::memcpy(&head, data, sizeof head);
  // The count before this message is also the number it should carry. Load and store are separate
  // steps, so two calls for one board must not overlap.
  const std::uint64_t count = board.delivered.load(std::memory_order_relaxed);
  // A gap in the bare stream is expected and not noted. In the library's it makes the run invalid.
  if (head.number != count && !board.setup.isBare) board.hasLost = true;
  if (head.sent != Clock::time_point()) {
    board.latencies[count % Latencies] =
        std::chrono::duration<float, std::micro>(Clock::now() - head.sent).count();
  }
  // Comes last and with release order: whoever sees the new count also sees the latency and the
  // loss noted above.
  board.delivered.store(count + 1, std::memory_order_release);
}

void receiveBare(Board& board) {
  const Descriptor socket(checked(::socket(AF_INET, SOCK_DGRAM, 0), "socket"));
  const int size = 4 * Megabyte;
  const sockaddr_in local{AF_INET, htons(BarePort), {INADDR_ANY}, {}};
  const ip_mreq membership{{inet_addr(BareGroup)}, {INADDR_ANY}};
  checked(setsockopt(socket.get(), SOL_SOCKET, SO_RCVBUF, &size, sizeof size), "SO_RCVBUF");
  checked(bind(socket.get(), reinterpret_cast<const sockaddr*>(&local), sizeof local), "bind");
  checked(setsockopt(socket.get(), IPPROTO_IP, IP_ADD_MEMBERSHIP, &membership, sizeof membership), "join");
  // Said after the group has been joined. The pair's first message is sent once, and would be gone
  // if it came earlier.
  say("ready");
  // The buffer is larger than the largest datagram sent to it, 8,000 bytes. The loop has no end of
  // its own while datagrams can come; the process is killed with its pair.
  for (char datagram[9000]; recv(socket.get(), datagram, sizeof datagram, 0) > 0;)
    noteArrival(board, datagram);
}

void receiveByLibrary(Board& board) {
  const Setup setup = board.setup;
  const char* const askAgainSoon[] = {"NACKTIMEOUTNCF=20", "NACKTIMEOUTDATA=30"};
  auto port = initialised<vyrPort>(VYR_STRUCT_PORT);
  port.port_number = Port;
  port.port_thread_policy = VYR_PORT_THREAD_DEDICATED;
  auto config = initialised<vyrRConfig>(VYR_STRUCT_RX_CONFIG);
  // With direct send the port is described in UdpPorts, with a dedicated thread, and DataPort
  // stays 0. Otherwise the list is null and its length, made from the flag, 0.
  config.DataPort = setup.isDirect ? 0 : Port;
  config.UdpPorts = setup.isDirect ? &port : nullptr;
  config.UdpPortsLength = setup.isDirect;
  config.AncillaryParams = askAgainSoon;
  // A count of 0 leaves the list above unused.
  config.Nparams = setup.asksAgainSoon ? std::size(askAgainSoon) : 0;
  std::int32_t receiver;
  require(vyrRxInit(&receiver, &config, nullptr, nullptr, nullptr), "vyrRxInit");
  require(vyrRxJoinGroup(&receiver, Group, nullptr), "vyrRxJoinGroup");

  auto parameters = initialised<vyrRxTopicParameters>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
  std::strcpy(parameters.topic_name, "bench");
  parameters.user = parameters.event_user = &board;
  parameters.on_message = [](const vyrMessage* message, void* user) {
    Board& shared = *static_cast<Board*>(user);
    // Counted before the callback blocks, so that even a blocked receiver reports its first
    // message, which the constructor of Pair waits for.
    noteArrival(shared, message->data);
    while (shared.setup.isBlocked) pause();
  };
  parameters.on_event = [](const vyrEvent* event, void* user) {
    const bool isLoss = event->type == VYR_PACKET_LOSS || event->type == VYR_PACKET_LOSS_NACK_EXPIRE;
    // Both kinds of loss count, in addition to the gaps that noteArrival finds. Bench drops the
    // run and starts a new pair.
    if (isLoss) static_cast<Board*>(user)->hasLost = true;
  };
  vyrRxTopicHandle topic;
  require(vyrRxCreateTopic(&receiver, &parameters, &topic, nullptr), "vyrRxCreateTopic");
  // Set after the topic exists, so the allocations of starting up are not counted.
  allocationCounter = &board.allocations;
  say("ready");
  // Keeps the receiver and its topic alive. Nobody writes a line to this process, so it waits here
  // until it is killed.
  hear();
}

const Role receiverRole("receiver", [](const Arguments& arguments) {
  Board& board = boardOf(arguments.at(0) == "bare");
  board.setup.isBare ? receiveBare(board) : receiveByLibrary(board);
  return 0;
});

// The yardstick for an idle receiver: a process that wakes about a thousand times a second and
// does nothing else.
const Role sleeperRole("sleeper", [](const Arguments&) {
  say("ready");
  while (usleep(1000) == 0) continue;
  return 0;
});

// ---- The measuring process ----

double secondsSince(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

// Sorts its own copy. An empty list throws; an even count gives the upper middle value.
double medianOf(std::vector<double> values) {
  std::ranges::sort(values);
  return values.at(values.size() / 2);
}

// A sender and its receiver. They are killed when this goes.
class Pair {
 public:
  Pair(const BridgedNetwork& network, const Setup& setup)
      : board(*new (&boardOf(setup.isBare)) Board{setup, {}, {}, {}, {}, {}}),
        receiver(network[1], receiverRole({setup.isBare ? "bare" : "library"})),
        sender_(network[0], senderRole({setup.isBare ? "bare" : "library"})) {
    // The board is cleared first, then the receiver starts, then the sender, in the order in which
    // the members are declared. As a new pair clears the board of its kind, two pairs of one kind
    // must not live at the same time.
    if (receiver.readLine() != "ready") throw std::runtime_error("the receiver did not start");
    // A single message shows that the whole path works before anything is timed.
    send({.messages = 1});
    if (!eventually([&] { return board.delivered > 0; })) throw std::runtime_error("nothing arrives");
  }

  void begin(const Burst& burst) {
    // Cleared before the line is written; a flag left over from the last burst would end this one
    // at once.
    board.endsBurst = false;
    sender_.writeLine(std::to_string(burst.size) + " " + std::to_string(burst.pause.count()) + " " +
                      std::to_string(burst.messages));
  }
  void end() {
    board.endsBurst = true;
    awaitBurst();
  }
  void send(const Burst& burst) {
    begin(burst);
    awaitBurst();
  }

  // Until the transmitter's history is full each packet takes memory that was never touched, which costs more
  // than sending it.
  void fillHistory() { send({.size = Megabyte, .messages = 200}); }

  // Messages a second.
  double rateOf(std::size_t size) {
    // The burst has no end of its own, so it is still running when the measurement starts after
    // 100 ms and when it stops. The time is taken from the clock, because a sleep can last longer
    // than asked.
    begin({.size = size});
    std::this_thread::sleep_for(100ms);
    const auto start = Clock::now();
    const std::uint64_t before = board.delivered;
    std::this_thread::sleep_for(400ms);
    const double rate = static_cast<double>(board.delivered - before) / secondsSince(start);
    // Also waits for what is still on its way, so that the next burst starts with nothing
    // outstanding.
    end();
    return rate;
  }

  double latency() {
    // 500 messages: the last 400 overwrite the whole ring, and the first 100 serve to warm up.
    send({.pause = 500us, .messages = Latencies + 100});
    return medianOf({std::begin(board.latencies), std::end(board.latencies)});
  }

  Board& board;
  Process receiver;

 private:
  void awaitBurst() {
    // The sender answers with its total over all bursts, which is what delivered counts too. A
    // sender that has died gives no line, and value throws.
    const std::uint64_t sent = std::stoull(sender_.readLine().value());
    if (board.setup.isBare || board.setup.isBlocked) return;
    // Ends early on a loss, since the count may then not reach the total.
    eventually([&] { return board.delivered >= sent || board.hasLost; });
  }

  Process sender_;
};

// In percent of a core.
double cpuShareOf(const Process& process) {
  // This clock adds up the processor time of all threads of the process.
  clockid_t clock;
  clock_getcpuclockid(process.id(), &clock);
  const auto used = [&] {
    timespec time{};
    clock_gettime(clock, &time);
    return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) * 1e-9;
  };
  // Lets the work of starting up die down before the first reading.
  std::this_thread::sleep_for(50ms);
  const auto start = Clock::now();
  const double before = used();
  std::this_thread::sleep_for(300ms);
  // 15 ms of processor time in 300 ms are 5 percent. Several busy threads can give more than 100.
  return 100 * (used() - before) / secondsSince(start);
}

double peakKilobytesOf(const Process& process) {
  std::ifstream status("/proc/" + std::to_string(process.id()) + "/status");
  // VmHWM is the peak of resident memory since the process started, so a burst that is over still
  // shows. Without the entry the result is 0.
  for (std::string word; status >> word && word != "VmHWM:";) continue;
  double kilobytes = 0;
  status >> kilobytes;
  return kilobytes;
}

class Bench {
 public:
  explicit Bench(std::string_view wanted) : wanted_(wanted) {}

  // The order matters: neighbours with the same setup share a pair, and the loss is switched on
  // for one row alone.
  bool runAll() {
    rate("64-byte messages a second", {}, 64, 64, 25);
    rate("MB a second in messages of 1 MB", {}, Megabyte, 8000, 0.5);
    latency("latency in microseconds", {}, 4);
    allocations("allocations for a whole message", 64, 0);
    allocations("allocations for a message in pieces", Megabyte, 2);
    latency("latency with direct send, own thread", {.isDirect = true}, 1.6);
    // In thousandths, so 10 is the row's 1 percent. It acts on the way to the receiver's node, for
    // bare and library packets alike.
    network_.loseTowards(1, 10);
    rate("MB a second under 1 % loss", {.asksAgainSoon = true}, Megabyte, 8000, 0.4);
    network_.loseTowards(1, 0);
    // The rows below start pairs of their own, which use the same board as this one.
    library_.reset();
    quietCpu("% of a core with a quiet stream", 3);
    memory("memory with a quiet stream", {}, 0, 0.1);
    memory("memory while the callback is blocked", {.isBlocked = true}, 1024, 1.25);
    return allMet_;
  }

 private:
  enum class Bound { least, most };

  // An empty filter is found in any name, so without an argument all rows run.
  bool isWanted(std::string_view row) const { return row.find(wanted_) != row.npos; }

  void report(const char* row, double library, const char* yardstick, double other, double ratio, Bound bound,
              double must) {
    const bool met = bound == Bound::least ? ratio >= must : ratio <= must;
    std::printf("%-38s %12.1f  %-8s %10.1f  ratio %7.3f (must: at %s %g)%s\n", row, library, yardstick, other,
                ratio, bound == Bound::least ? "least" : "most", must, met ? "" : "  MISSED");
    std::fflush(stdout);
    allMet_ &= met;
  }

  // Rows with the same setup share their pair, until it has lost something.
  Pair& library(const Setup& setup) {
    if (!library_ || library_->board.setup != setup || library_->board.hasLost) {
      // The new pair clears the board, and with it the loss that may have led here.
      library_.reset();
      library_.emplace(network_, setup).fillHistory();
    }
    return *library_;
  }

  template <typename Bare, typename Library>
  void inTurns(const char* row, Bare measureBare, Library measureLibrary, Bound bound, double must) {
    if (!isWanted(row)) return;
    std::vector<double> bare, ours;
    // Goes on until five library runs count. A run with a loss is taken out again but its bare
    // figure stays, so bare may have more values. After ten attempts in all it gives up.
    for (int run = 0; ours.size() < Runs; ++run) {
      if (run == 2 * Runs) throw std::runtime_error("too many runs lost messages");
      bare.push_back(measureBare());
      ours.push_back(measureLibrary());
      if (!library_ || !library_->board.hasLost) continue;
      std::puts("  (a run lost messages and does not count)");
      ours.pop_back();
    }
    report(row, medianOf(ours), "bare", medianOf(bare), medianOf(ours) / medianOf(bare), bound, must);
  }

  // Both are counted in messages of the library's size.
  void rate(const char* row, const Setup& setup, std::size_t size, std::size_t datagramSize, double must) {
    // The part of a message that one datagram carries. With 8,000 of 1,048,576 bytes, 131,072 bare
    // datagrams a second count as 1,000 messages a second.
    const double share = static_cast<double>(datagramSize) / static_cast<double>(size);
    inTurns(
        row, [&] { return share * bare_.rateOf(datagramSize); }, [&] { return library(setup).rateOf(size); },
        Bound::least, must);
  }

  void latency(const char* row, const Setup& setup, double must) {
    inTurns(
        row, [&] { return bare_.latency(); }, [&] { return library(setup).latency(); }, Bound::most, must);
  }

  void quietCpu(const char* row, double must) {
    const auto sleeping = [] {
      Process sleeper(sleeperRole());
      sleeper.readLine();
      return cpuShareOf(sleeper);
    };
    // The pair exists for this one expression and gets nothing after its first message, so the
    // receiver is idle while it is measured.
    inTurns(
        row, sleeping, [&] { return cpuShareOf(Pair(network_, {}).receiver); }, Bound::most, must);
  }

  // The pools grow whenever the receiver falls further behind than ever before. The best of several bursts is
  // one in which they did not.
  void allocations(const char* row, std::size_t size, double must) {
    if (!isWanted(row)) return;
    Pair& pair = library({});
    // Eight megabytes in each burst: 131,072 messages of 64 bytes, or 8 of one megabyte.
    const std::uint64_t messages = 8 * Megabyte / size;
    std::uint64_t fewest = UINT64_MAX;
    for (int run = 0; run < Runs; ++run) {
      const std::uint64_t before = pair.board.allocations;
      pair.send({.size = size, .messages = messages});
      // send returns after the delivery, so the difference covers the whole burst on all threads
      // of the receiver.
      fewest = std::min(fewest, pair.board.allocations - before);
    }
    const auto calls = static_cast<double>(fewest), count = static_cast<double>(messages);
    report(row, calls, "messages", count, calls / count, Bound::most, must);
  }

  // Resident kilobytes beyond those of the bare receiver, against the default limit.
  void memory(const char* row, const Setup& setup, std::uint64_t megabytes, double must) {
    if (!isWanted(row)) return;
    // A fresh pair, because a peak can't fall again: one that had served other rows would bring
    // their peak along.
    Pair pair(network_, setup);
    // With 0 megabytes this sends nothing and returns at once. With a blocked callback it returns
    // when all is sent, and the pause below gives the receiver time to store it.
    pair.send({.size = Megabyte, .messages = megabytes});
    std::this_thread::sleep_for(200ms);
    // Taking off the bare receiver's peak removes what both have in common, such as the C++
    // runtime.
    const double used = peakKilobytesOf(pair.receiver) - peakKilobytesOf(bare_.receiver);
    const double limit = initialised<vyrRConfig>(VYR_STRUCT_RX_CONFIG).MaxMemoryAllowedKBytes;
    report(row, used, "limit", limit, used / limit, Bound::most, must);
  }

  std::string_view wanted_;
  // Declared before the pairs, so that it is there when they start and goes after they have been
  // killed.
  const BridgedNetwork network_{2};
  Pair bare_{network_, {.isBare = true}};
  std::optional<Pair> library_;
  bool allMet_ = true;
};

}  // namespace

// The heap's entry points, counted. The sanitizers have their own in that place.
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
extern "C" {
// The names under which glibc offers its own allocator. The replacements below pass the work on to
// them.
void* __libc_malloc(std::size_t);
void* __libc_calloc(std::size_t, std::size_t);
void* __libc_realloc(void*, std::size_t);
void* __libc_memalign(std::size_t, std::size_t);

// Must not allocate, or it would call itself without end. Releases are not counted.
static void* counted(void* block) {
  if (auto* counter = allocationCounter.load(std::memory_order_relaxed)) ++*counter;
  return block;
}

#pragma GCC visibility push(default)
// Exported, so that calls from shared libraries, operator new among them, come here as well and
// not just those of this program.
void* malloc(std::size_t size) noexcept {
  return counted(__libc_malloc(size));
}
void* calloc(std::size_t count, std::size_t size) noexcept {
  return counted(__libc_calloc(count, size));
}
void* realloc(void* block, std::size_t size) noexcept {
  // Counts as one call even when the block could grow in place.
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
