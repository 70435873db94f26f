// Put and get over multicast against the multicast library alone, with the same settings and the same bytes
// in the datagrams. Publisher and subscriber are threads on two hosts of a kernel bridge.
#include <unistd.h>

#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <thread>

#include "bench/application.h"
#include "bench/counted_calls.h"
#include "bench/timing.h"
#include "lib/client/multicast/publication.h"
#include "tests/temporary_directory.h"
#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/network.h"
#include "vyr.h"

using namespace harness;
using namespace std::chrono_literals;
using bench::check;

namespace {

// Each side has its own group and port, so that neither receives the other's datagrams.
constexpr char VerbsGroup[] = "239.1.2.3", LibraryGroup[] = "239.1.2.4";
constexpr std::int32_t VerbsPort = 5000, LibraryPort = 5001;
// The transmitter's pool is soon full, so that few rounds pay for its growth.
constexpr std::int32_t HistoryKBytes = 8000, MemoryKBytes = 40000;
constexpr char Topic[] = "prices";
// The sender pauses when this many messages have not arrived yet, which keeps a fast publisher
// from running away from its subscriber.
constexpr std::uint64_t LargestLead = 1000;
constexpr int Rounds = 9;
constexpr auto RoundTime = 400ms;
constexpr int Pings = 200;

// What publisher and subscriber share. A message begins with the time at which it was sent, or with zeros.
struct Progress {
  // Only the publishing thread touches this, so it needs no atomic. The alignment of the next
  // member keeps it on another cache line than the counter that the receiving thread writes.
  std::uint64_t sent = 0;
  alignas(64) std::atomic<std::uint64_t> received = 0;
  std::atomic<double> latency = 0;  // seconds, of the last message that told its time

  static Clock::time_point timeIn(const void* message) {
    Clock::time_point time;
    // Copied rather than cast, because a message buffer need not be aligned for a time.
    std::memcpy(&time, message, sizeof time);
    return time;
  }

  void arrived(Clock::time_point sentAt) {
    // The latency is stored before the count rises. A publisher that sees the new count therefore
    // also sees the latency of that message and not of the one before.
    if (sentAt != Clock::time_point()) latency = std::chrono::duration<double>(Clock::now() - sentAt).count();
    received.fetch_add(1, std::memory_order_release);
  }

  // A lead of 1 waits until everything has arrived: with 10 sent and 9 received it goes on
  // waiting. The first test spares the clock in the usual case; after that it looks every 20
  // microseconds and gives up after 20 seconds.
  void awaitLeadBelow(std::uint64_t lead) const {
    if (sent - received < lead) return;
    for (const auto deadline = Clock::now() + 20s; sent - received >= lead; usleep(20))
      if (Clock::now() > deadline) throw std::runtime_error("messages were lost");
  }
};

// ---- Through the verbs ----

std::string publisherSettings(const std::string& batch) {
  return "Multicast:\n  Batch=" + batch + "\n  MaxMemoryAllowed=" + std::to_string(MemoryKBytes) + "\n";
}

KXCHARV topicString() {
  return {const_cast<char*>(Topic), 0, 0, KX_NUL_TERMINATED, KXCCSID_UTF8};
}

class Verbs {
 public:
  Verbs(const BridgedNetwork& network, const std::string& address, const TemporaryDirectory& directory)
      : subscriber_([&] { network[1].run([&] { getAll(address); }); }), application_(address, 1) {
    // The batch setting comes from the settings file and not from the call, so open() rewrites the
    // file before each KXOPEN and the two handles end up with different settings.
    batched_ = open(directory, "Yes");
    single_ = open(directory, "No");
  }
  ~Verbs() {
    // The one-byte message makes getAll return. Without it the join would never end, as the get
    // waits without limit. It is not counted in sent, nor in received.
    send("!", true);
    subscriber_.join();
  }

  void send(std::string_view message, bool isSingle) {
    // Starts afresh for every put, because the put writes into the descriptor. What it leaves
    // there is what Library later takes its properties from.
    descriptor = KXMD_DEFAULT;
    descriptor.CodedCharSetId = KXCCSID_UTF8;
    KXPMO options = KXPMO_DEFAULT;
    options.Options = KXPMO_NO_SYNCPOINT;
    std::int32_t compCode, reason;
    KXPUT(application_.hconn, isSingle ? single_ : batched_, &descriptor, &options,
          static_cast<std::int32_t>(message.size()), message.data(), &compCode, &reason);
    check(compCode, reason);
  }

  Progress progress;
  KXMD descriptor = KXMD_DEFAULT;  // as the last put left it

 private:
  KXHOBJ open(const TemporaryDirectory& directory, const std::string& batch) {
    // Also ensures that getAll has finished with the address, to which the thread holds only a
    // reference, before the constructor can return.
    isSubscribed_.wait(false);  // it has read its own settings by then
    directory.write("kxclient.ini", publisherSettings(batch));
    KXOD topic = KXOD_DEFAULT;
    topic.Version = 4;
    topic.ObjectType = KXOT_TOPIC;
    topic.ObjectString = topicString();
    KXHOBJ object;
    KXOPEN(application_.hconn, &topic, KXOO_OUTPUT, &object, &application_.compCode, &application_.reason);
    check(application_.compCode, application_.reason);
    return object;
  }

  // Until a message of one byte comes.
  void getAll(const std::string& address) {
    bench::Application own(address, 1);
    KXSD subscribe = KXSD_DEFAULT;
    subscribe.Options = KXSO_CREATE | KXSO_MANAGED;
    subscribe.ObjectString = topicString();
    // With a managed subscription no queue is passed in; KXSUB sets the handle from which the loop
    // then gets.
    KXHOBJ queue = KXHOBJ_NONE, subscription;
    KXSUB(own.hconn, &subscribe, &queue, &subscription, &own.compCode, &own.reason);
    check(own.compCode, own.reason);
    isSubscribed_ = true;
    isSubscribed_.notify_all();

    // The buffer has room for the largest message measured, 1,000 bytes, so that none is
    // truncated.
    for (char buffer[2000];;) {
      // Descriptor and options are set anew for each get, so that nothing the last one returned
      // can influence which message comes next.
      KXMD got = KXMD_DEFAULT;
      KXGMO options = KXGMO_DEFAULT;
      options.Options = KXGMO_WAIT | KXGMO_NO_SYNCPOINT | KXGMO_NO_PROPERTIES;
      options.WaitInterval = KX_UNLIMITED;
      std::int32_t length;
      KXGET(own.hconn, queue, &got, &options, sizeof buffer, buffer, &length, &own.compCode, &own.reason);
      check(own.compCode, own.reason);
      if (length == 1) return;
      progress.arrived(Progress::timeIn(buffer));
    }
  }

  // Declared before subscriber_, since members are initialised in this order and the thread may
  // set the flag at once.
  std::atomic<bool> isSubscribed_ = false;
  std::thread subscriber_;
  bench::Application application_;
  KXHOBJ batched_, single_;
};

// ---- The library alone ----

void require(int result) {
  if (result != VYR_SUCCESS) throw std::runtime_error("the multicast library refused a call");
}

// The library wants each structure prepared for its type and API version before fields are set, so
// every structure below starts here and then changes only what differs.
template <typename Structure>
Structure initialised(int type) {
  Structure structure;
  require(vyrInitStructure(type, &structure, VYR_API_VERSION, nullptr));
  return structure;
}

class Library {
 public:
  // Its messages carry the properties that a put with this descriptor has.
  Library(const BridgedNetwork& network, const KXMD& descriptor) : put_{descriptor, 0, {}} {
    std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
    kx::cumBuildPutProperties(kx::MCPROP::all, &put_, &properties_, &compCode, &reason);
    check(compCode, reason);
    // Points into properties_, which must not change from here on, as a reallocation would leave
    // the message with a dangling pointer.
    message_.properties = properties_.data();
    message_.property_count = static_cast<std::int32_t>(properties_.size());
    // The receiver joins the group on the other host before the transmitter exists, so that it can
    // miss no early datagram.
    network[1].run([this] { startReceiver(); });
    startTransmitter();
  }
  ~Library() {
    vyrRxStop(&receiver_, nullptr);
    vyrTxStop(&transmitter_, 0, nullptr);
  }

  void send(std::string_view message, bool isSingle) {
    message_.data = message.data();
    message_.data_length = static_cast<std::int32_t>(message.size());
    // The counterpart of the unbatched handle in Verbs: a single message is not to wait for others
    // to fill a packet.
    message_.fast_ack = isSingle;
    require(vyrTxSubmitMessage(&topic_, &message_, nullptr));
  }

  Progress progress;

 private:
  void startTransmitter() {
    // A default request of the client supplies the settings, so a change of its defaults reaches
    // both sides. Memory and history are the exceptions: main and Verbs set them explicitly for
    // the verbs, and the same constants are used here.
    const kx::cumTxRequest usual;
    auto config = initialised<vyrTConfig>(VYR_STRUCT_TX_CONFIG);
    config.Protocol = usual.Network.Protocol;
    config.IPVersion = usual.Network.IPVersion;
    config.MulticastLoop = usual.Network.MulticastLoop;
    config.LimitTransRate = usual.LimitTransRate;
    config.PacketSizeBytes = usual.PacketSizeBytes;
    config.MaxMemoryAllowedKBytes = MemoryKBytes;
    config.MinimalHistoryKBytes = HistoryKBytes;
    require(vyrTxInit(&transmitter_, &config, nullptr, nullptr, nullptr));

    auto parameters = initialised<vyrTxTopicParameters>(VYR_STRUCT_TX_TOPIC_PARAMETERS);
    std::strcpy(parameters.topic_name, Topic);
    std::strcpy(parameters.dest_address, LibraryGroup);
    parameters.dest_data_port = LibraryPort;
    parameters.feedback_mode = usual.feedback_mode;
    parameters.reliability = usual.reliability;
    parameters.heartbeat_interval_milli = usual.heartbeat_interval_milli;
    parameters.heartbeat_timeout_milli = usual.heartbeat_timeout_milli;
    parameters.enable_msg_properties = 1;
    require(vyrTxCreateTopic(&transmitter_, &parameters, &topic_, nullptr));
  }

  void startReceiver() {
    const kx::cumRxRequest usual;
    auto config = initialised<vyrRConfig>(VYR_STRUCT_RX_CONFIG);
    config.Protocol = usual.Network.Protocol;
    config.IPVersion = usual.Network.IPVersion;
    config.DataPort = LibraryPort;
    config.SocketBufferSizeKBytes = usual.SocketBufferSizeKBytes;
    config.MaxMemoryAllowedKBytes = usual.MaxMemoryAllowedKBytes;
    require(vyrRxInit(&receiver_, &config, nullptr, nullptr, nullptr));
    require(vyrRxJoinGroup(&receiver_, LibraryGroup, nullptr));

    auto parameters = initialised<vyrRxTopicParameters>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
    std::strcpy(parameters.topic_name, Topic);
    parameters.reliability_level = usual.reliability_level;
    parameters.enable_msg_properties = 1;
    // The library takes a plain function pointer, so the lambda captures nothing and finds its
    // object through user.
    parameters.on_message = [](const vyrMessage* message, void* user) {
      static_cast<Library*>(user)->take(Progress::timeIn(message->data));
    };
    parameters.user = this;
    vyrRxTopicHandle topic;
    require(vyrRxCreateTopic(&receiver_, &parameters, &topic, nullptr));
  }

  // A message that tells its time is handed to a thread that waits, as a get does.
  void take(Clock::time_point sentAt) {
    // Messages of zeros are counted right in the library's callback, so the throughput of the
    // library includes no change of threads.
    if (sentAt == Clock::time_point()) return progress.arrived(sentAt);
    std::unique_lock lock(mutex_);
    // One place is enough, because ping waits for the arrival of its message before the next is
    // sent.
    handed_ = sentAt;
    // Released before the notification, so that the woken thread does not run straight into a held
    // mutex.
    lock.unlock();
    woken_.notify_one();
  }

  void awaitHanded(const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    const std::stop_callback onStop(stop, [this] {
      // Under the mutex the notification cannot fall between the waiter's test of its condition
      // and its going to sleep, where it would be lost.
      const std::lock_guard hold(mutex_);
      woken_.notify_one();
    });
    // Each step empties handed_ before the next wait; otherwise the same message would be counted
    // again.
    for (;; progress.arrived(*std::exchange(handed_, std::nullopt))) {
      woken_.wait(lock, [&] { return handed_ || stop.stop_requested(); });
      // Unlocks explicitly because onStop is destroyed before lock, and its destructor waits for a
      // running callback, which itself may be waiting for this mutex.
      if (!handed_) return lock.unlock();
    }
  }

  kx::cumPutContext put_;
  std::vector<vyrMessageProperty> properties_;
  vyrTxMessage message_ = initialised<vyrTxMessage>(VYR_STRUCT_TX_MESSAGE);
  std::int32_t transmitter_ = 0, receiver_ = 0;
  vyrTxTopicHandle topic_{};
  std::mutex mutex_;
  std::condition_variable woken_;
  std::optional<Clock::time_point> handed_;
  // Must remain the last member: the thread then starts when everything it uses exists, and on
  // destruction it is stopped and joined before the mutex and the condition go.
  std::jthread waiter_{[this](const std::stop_token& stop) { awaitHanded(stop); }};
};

// ---- Measures ----

double messagesASecond(auto& side, std::size_t size) {
  const std::string message(size, '\0');
  Progress& progress = side.progress;
  const std::uint64_t before = progress.sent;
  const auto start = Clock::now();
  // The clock is read only when sent is a multiple of 64, so that its cost hardly weighs on small
  // messages. A round therefore runs slightly past RoundTime and ends on such a multiple.
  while (progress.sent % 64 != 0 || Clock::now() - start < RoundTime) {
    progress.awaitLeadBelow(LargestLead);
    side.send(message, false);
    ++progress.sent;
  }
  // Waits for the last arrival before the time is taken, so the rate is that of messages delivered
  // and not merely submitted.
  progress.awaitLeadBelow(1);
  return static_cast<double>(progress.sent - before) /
         std::chrono::duration<double>(Clock::now() - start).count();
}

double ping(auto& side) {
  char message[64]{};
  const auto now = Clock::now();
  std::memcpy(message, &now, sizeof now);
  side.send({message, sizeof message}, true);
  ++side.progress.sent;
  usleep(300);  // so that every thread sleeps again
  // Returns only when this message has arrived, so latency is its own and not that of an earlier
  // one.
  side.progress.awaitLeadBelow(1);
  return side.progress.latency;
}

double microsecondsOfAMessage(auto& side) {
  std::vector<double> latencies(Pings);
  for (double& latency : latencies) latency = ping(side) * 1e6;
  return bench::median(latencies);
}

// The counter belongs to the calling thread, so allocations by the subscriber or by the library's
// own threads are left out.
int allocationsOfPings(auto& side) {
  const int before = bench::calls.allocations;
  for (int i = 0; i < Pings; ++i) ping(side);
  return bench::calls.allocations - before;
}

// The two sides take turns, so that both meet the same machine. Gives the ratio.
double compare(const char* title, const char* unit, Verbs& verbs, Library& library, const auto& measure) {
  std::vector<double> ofVerbs, ofLibrary, ratios;
  for (int round = 0; round < Rounds; ++round) {
    ofVerbs.push_back(measure(verbs));
    ofLibrary.push_back(measure(library));
    // The ratio is formed within each round and the median taken afterwards, so a disturbance that
    // spans a round largely cancels out. For rates a higher ratio is better, for latencies a lower
    // one.
    ratios.push_back(ofVerbs.back() / ofLibrary.back());
  }
  std::printf("%-22s verbs %9.0f, library %9.0f %-12s", title, bench::median(ofVerbs),
              bench::median(ofLibrary), unit);
  return bench::median(ratios);
}

bool measureAll(Verbs& verbs, Library& library) {
  const double large = compare("1,000 bytes", "a second", verbs, library,
                               [](auto& side) { return messagesASecond(side, 1000); });
  std::printf("  %4.0f %%  (must 60 %%, goal 85 %%)\n", large * 100);
  const double small =
      compare("64 bytes", "a second", verbs, library, [](auto& side) { return messagesASecond(side, 64); });
  std::printf("  %4.0f %%  (goal 30 %%)\n", small * 100);
  const double single = compare("one at a time", "microseconds", verbs, library,
                                [](auto& side) { return microsecondsOfAMessage(side); });
  std::printf("  %4.2f x  (must 1.5, goal 1.2)\n", single);
  const int allocations = allocationsOfPings(verbs);
  std::printf("allocations in %d puts: %d, of a submit alone: %d  (must 0)\n", Pings, allocations,
              allocationsOfPings(library));
  // The result for 64 bytes has only a goal and does not decide. Ratios of 0.72 and 1.3 without
  // allocations pass; a single allocation in all the pings fails.
  return large >= 0.6 && single <= 1.5 && allocations == 0;
}

}  // namespace

int main(int argc, char** argv) {
  // A refusal ends with a failure code, so that a run without measurements cannot be taken for a
  // passed one.
  if (const std::optional<std::string> refusal = isolate(argc, argv)) {
    std::printf("Nothing was measured: %s.\n", refusal->c_str());
    return EXIT_FAILURE;
  }
  const TemporaryDirectory directory;
  // The subscriber reads this version of the file. Verbs overwrites it with the publisher's
  // settings once the subscription exists.
  directory.write("kxclient.ini", "MessageBuffer:\n  MaximumSize=10000\n");
  setenv("KXCLNTCF", directory.file("kxclient.ini").c_str(), 1);

  const BridgedNetwork network(2);
  // This thread stays on the first host until main ends, so queue manager and publisher run there
  // and only the receiving sides run on the second.
  const auto visit = network[0].enter();
  standin::QueueManager queueManager({.host = network[0].ipv4()});
  queueManager.defineQueue("Q");
  queueManager.defineMulticast(Topic,
                               {.group = VerbsGroup, .port = VerbsPort, .historyKilobytes = HistoryKBytes});

  Verbs verbs(network, queueManager.address(), directory);
  // Has to come before Library is built, because only a put fills in the descriptor whose
  // properties the library's messages copy.
  ping(verbs);
  Library library(network, verbs.descriptor);
  ping(library);
  return measureAll(verbs, library) ? EXIT_SUCCESS : EXIT_FAILURE;
}
