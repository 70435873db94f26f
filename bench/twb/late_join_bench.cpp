// Late-join and durable topics, and the replay from a store, against a plain receiver topic. Transmitter,
// receiver and manager are on a kernel bridge, and the rounds of the four take turns.
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstring>
#include <thread>

#include "bench/timing.h"
#include "lib/twb/include/vyr.h"
#include "lib/twb/include/vyr_coordination.h"
#include "platform/common/thread_context.h"
#include "tests/temporary_directory.h"
#include "tests/twb/harness/isolation.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/manager/manager.h"
#include "tests/twb/store/store_file.h"

using namespace harness;

namespace {

constexpr char Group[] = "239.1.2.3";
constexpr std::uint16_t Port = 5000;
constexpr std::size_t MessageSize = 1000;
// A round is a whole number of packets: 70,000 messages are 10,000 packets of seven. storedRound
// relies on this, as messages of an unfinished packet would end up in its closing record.
constexpr std::uint64_t LargestLead = 1000, MessagesOfARound = 70000;
constexpr std::uint64_t MessagesOfAPacket = 7;  // as the transmitter packs them
constexpr int Rounds = 15;

void require(bool holds, const char* what) {
  if (!holds) throw std::runtime_error(std::string(what) + " failed");
}

template <typename Structure>
Structure initialised(int type) {
  Structure structure;
  require(vyrInitStructure(type, &structure, VYR_API_VERSION, nullptr) == 0, "vyrInitStructure");
  return structure;
}

// ---- The receiving side ----

enum class Kind { plain, lateJoin, durable };

// Receives one topic and checks that its numbers run from 1 without a gap. The library keeps the
// object's address for its callbacks, so an inbox has to stay where it was built.
struct Inbox {
  Inbox(std::int32_t receiver, const char* name, Kind kind) {
    vyrStorePosition beginning{};
    auto parameters = initialised<vyrRxTopicParameters>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
    std::strcpy(parameters.topic_name, name);
    parameters.msg_sqn_policy = VYR_MSG_SQN_BY_STREAM;
    parameters.user = parameters.event_user = this;
    parameters.on_message = [](const vyrMessage* message, void* user) {
      Inbox& self = *static_cast<Inbox*>(user);
      // The first message must have number 1, since last starts at 0. The relaxed load is enough
      // because this callback is the one place that writes last.
      if (message->msg_sqn != self.last.load(std::memory_order_relaxed) + 1) self.hasGap = true;
      // Stored after hasGap and with release order, so that a thread which sees the new number
      // also sees a gap found up to it.
      self.last.store(message->msg_sqn, std::memory_order_release);
    };
    parameters.on_event = [](const vyrEvent* event, void* user) {
      if (event->type == VYR_MSLJ_GOING_LIVE) static_cast<Inbox*>(user)->isLive = true;
    };
    parameters.ms_latejoin_position = &beginning;
    // The comparison gives the number of positions: 0 for a plain topic, which thereby ignores the
    // pointer above, and 1 for the other two kinds.
    parameters.mslj_pos_size = kind != Kind::plain;
    parameters.durable = kind == Kind::durable ? VYR_DURABLE | VYR_DURABLE_MAY_START_ANEW : 0;
    // Short enough for a durable topic to record positions during the rounds, which run checks at
    // its end.
    parameters.position_update_interval_milli = 100;
    require(vyrRxCreateTopic(&receiver, &parameters, &handle, nullptr) == 0, "vyrRxCreateTopic");
  }
  // Closing is tried again for as long as the library reports that it is busy; another result ends
  // the loop. The callbacks use the members, so the topic has to go before them.
  ~Inbox() {
    while (vyrRxCloseTopic(&handle, nullptr) == VYR_BUSY) continue;
  }

  // Polls until the given number or a later one has arrived. Running out of time and a gap fail
  // alike, so a round with lost messages gives no figure.
  void await(std::uint64_t number) const {
    const auto deadline = Clock::now() + Patience;
    while (last < number && Clock::now() < deadline) usleep(50);
    require(last >= number && !hasGap, "the delivery");
  }

  vyrRxTopicHandle handle{};
  // Begins a 64-byte line of its own, as the callback writes it for each message while the sending
  // thread polls it.
  alignas(64) std::atomic<std::uint64_t> last = 0;
  std::atomic<bool> hasGap = false, isLive = false;
};

std::int32_t startReceiver(const Endpoint& manager) {
  auto address = initialised<twbCMServerAddress>(VYR_STRUCT_CM_SERVER_ADDRESS);
  std::strcpy(address.ip_address, manager.address.c_str());
  address.port_number = manager.port;
  auto coordination = initialised<twbCMParameters>(VYR_STRUCT_CM_PARAMETERS);
  coordination.twbcm_addrs = &address;
  coordination.twbcm_addrs_length = 1;

  // Static because the callback has no captures and can be called after this function has
  // returned. It is not set back, so a second receiver in this process would not wait for its own
  // connection.
  static std::atomic<bool> isConnected;
  const char* const askAgainSoon[] = {"NACKTIMEOUTNCF=20", "NACKTIMEOUTDATA=30"};
  auto config = initialised<vyrRConfig>(VYR_STRUCT_RX_CONFIG);
  config.DataPort = Port;
  config.AncillaryParams = askAgainSoon;
  config.Nparams = std::size(askAgainSoon);
  config.twbcm_params = &coordination;
  config.on_event = [](const vyrEvent* event, void*) {
    if (event->type == VYR_TWBCM_CONNECTED) isConnected = true;
  };
  std::int32_t receiver;
  require(vyrRxInit(&receiver, &config, nullptr, nullptr, nullptr) == 0, "vyrRxInit");
  require(vyrRxJoinGroup(&receiver, Group, nullptr) == 0, "vyrRxJoinGroup");
  // The topics created later depend on the manager, so the receiver is not handed out before the
  // connection stands.
  require(eventually([] { return isConnected.load(); }), "the connection to the manager");
  return receiver;
}

// ---- Live topics ----

std::int32_t startTransmitter() {
  auto config = initialised<vyrTConfig>(VYR_STRUCT_TX_CONFIG);
  config.DataPort = Port;
  std::int32_t transmitter;
  require(vyrTxInit(&transmitter, &config, nullptr, nullptr, nullptr) == 0, "vyrTxInit");
  return transmitter;
}

// A transmitter's topic together with its inbox in the same process, so that a round can be timed
// from the first submission to the last delivery on one clock.
class LiveTopic {
 public:
  // The store has nothing of it, so its retrieval ends with the first keep-alive.
  LiveTopic(const BridgedNetwork& network, std::int32_t transmitter, std::int32_t receiver, const char* name,
            Kind kind)
      : threads_(runningThreads()), inbox_(receiver, name, kind) {
    // The retrieval has its own thread, so its end shows as the thread count falling back to what
    // it was before the inbox. Nothing is sent until then.
    require(eventually([&] { return runningThreads() <= threads_; }), "the end of the retrieval");
    auto parameters = initialised<vyrTxTopicParameters>(VYR_STRUCT_TX_TOPIC_PARAMETERS);
    std::strcpy(parameters.topic_name, name);
    std::strcpy(parameters.dest_address, Group);
    parameters.is_late_join = parameters.tx_message_number = 1;
    parameters.heartbeat_interval_milli = 100;
    // The sending topic is created from the transmitter's end of the bridge. The visit lasts to
    // the end of the constructor, so the first round is sent from there too.
    const auto visit = network[0].enter();
    require(vyrTxCreateTopic(&transmitter, &parameters, &outlet_, nullptr) == 0, "vyrTxCreateTopic");
    secondsOfARound();  // the transmitter's history grows
    // Checked after a whole round has been delivered. It holds both ways: a late-join or durable
    // topic must have reported going live, and a plain one must not have.
    require(inbox_.isLive == (kind != Kind::plain), "going live");
  }

  double secondsOfARound() {
    const std::string message(MessageSize, 'm');
    return bench::secondsOf(
        [&] {
          for (const std::uint64_t end = sent_ + MessagesOfARound; sent_ < end; ++sent_) {
            // Keeps the sender at most 1,000 messages ahead. With 1,000 sent and none delivered it
            // waits for number 1, and the next submission then makes the lead 1,000 again. Without
            // this a slow receiver could fall behind what can still be repaired.
            if (sent_ >= inbox_.last + LargestLead) inbox_.await(sent_ - LargestLead + 1);
            require(vyrTxSubmitMsg(&outlet_, message.data(), MessageSize, nullptr) == 0, "vyrTxSubmitMsg");
          }
          // The round ends with its last delivery, not with its last submission.
          inbox_.await(sent_);
        },
        1);
  }

 private:
  // Has to be declared before inbox_: members are initialised in this order, and the count must be
  // taken before the inbox's topic can start a thread.
  const int threads_;
  Inbox inbox_;
  vyrTxTopicHandle outlet_{};
  // Runs on from round to round, as the message numbers do, so that it can be compared with the
  // inbox's last.
  std::uint64_t sent_ = 0;
};

// ---- The replay ----

std::string storedRound() {
  store::Record record{{"stream 1", "replay", "10.77.0.1", 7001}, store::nanosecondsSince1970()};
  std::string file;
  for (std::uint64_t number = 1; number <= MessagesOfARound; ++number) {
    record.messages.push_back({number, 0, 0, std::string(MessageSize, 'm')});
    // A record is written when its seventh message is in: numbers 1 to 7 make the first, 8 to 14
    // the second.
    if (number % MessagesOfAPacket != 0) continue;
    ++record.packet;
    file += store::encode(record);
    record.messages.clear();
  }
  // The messages were cleared after the last full packet, so this record is an empty one that
  // repeats the last packet number.
  return file + store::encode(record);  // the stream's end
}

// The creation of the topic and the store's reading of its file count too.
double secondsOfAReplay(std::int32_t receiver) {
  // Declared outside the timed function, so that closing the topic is not part of the time.
  std::optional<Inbox> inbox;
  return bench::secondsOf([&] { inbox.emplace(receiver, "replay", Kind::lateJoin).await(MessagesOfARound); },
                          1);
}

// ---- The run ----

struct Row {
  const char* name;
  std::function<double()> secondsOfARound;
  int must, goal;  // percent of the plain topic's rate
  std::vector<double> ratios{};
};

// Each round times the plain topic and then each row, and divides the plain seconds by the row's.
// With 2 seconds for plain and 2.5 for a row the ratio is 0.8, or 80 percent of the plain rate.
bool measure(LiveTopic& plain, std::vector<Row> rows) {
  std::vector<double> plainSeconds;
  for (int round = 0; round < Rounds; ++round) {
    plainSeconds.push_back(plain.secondsOfARound());
    for (Row& row : rows) row.ratios.push_back(plainSeconds.back() / row.secondsOfARound());
  }
  std::printf("%-34s %8.0f messages a second\n", "plain topic, 1,000 bytes",
              MessagesOfARound / bench::median(plainSeconds));
  bool allMet = true;
  for (const Row& row : rows) {
    const double percent = 100 * bench::median(row.ratios);
    std::printf("%-34s %8.0f %% of it   must >= %3d %%, goal %3d %%%s\n", row.name, percent, row.must,
                row.goal, percent < row.must ? "   MISSED" : "");
    // A missed row lowers the result without keeping later rows from being printed.
    allMet &= percent >= row.must;
  }
  return allMet;
}

bool run() {
  const std::string programs = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  std::snprintf(kx::xihProcess.exitDefaultPath, sizeof kx::xihProcess.exitDefaultPath, "%s",
                programs.c_str());
  // Comes before the manager so that it is destroyed after it, and the store's files exist for as
  // long as the manager does.
  const TemporaryDirectory directory;
  const manager::Mapping empty{.store = {directory.write("empty", "")}};
  const manager::Mapping full{.store = {directory.write("full", storedRound())}};
  const BridgedNetwork network(3);
  manager::Manager manager(network[2], {.table = {{"late", empty}, {"durable", empty}, {"replay", full}}});

  std::int32_t transmitter = network[0].run(startTransmitter);
  std::int32_t receiver = network[1].run([&] { return startReceiver(manager.endpoint()); });
  bool allMet = false;
  {
    // These live in a block of their own because their inboxes have to be closed before the
    // receiver is stopped below.
    LiveTopic plain(network, transmitter, receiver, "plain", Kind::plain);
    LiveTopic late(network, transmitter, receiver, "late", Kind::lateJoin);
    LiveTopic durable(network, transmitter, receiver, "durable", Kind::durable);
    allMet = measure(plain,
                     {{"late-join topic that has gone live", [&] { return late.secondsOfARound(); }, 80, 95},
                      {"durable topic", [&] { return durable.secondsOfARound(); }, 70, 90},
                      {"replay", [&] { return secondsOfAReplay(receiver); }, 100, 300}});
  }
  // Shows that the durable topic did record its position, without which its row would have
  // measured something cheaper.
  require(manager.count(manager::PositionUpdate) > 0, "the recording of positions");
  vyrRxStop(&receiver, nullptr);
  vyrTxStop(&transmitter, 0, nullptr);
  return allMet;
}

}  // namespace

int main(int argc, char** argv) {
  if (const std::optional<std::string> refusal = isolate(argc, argv)) {
    std::printf("Nothing was measured: %s.\n", refusal->c_str());
    return EXIT_FAILURE;
  }
  return run() ? EXIT_SUCCESS : EXIT_FAILURE;
}
