// Operations from several threads while data flows, and what the statistics say afterwards.
#include <atomic>
#include <deque>
#include <thread>

#include "platform/common/trace.h"
#include "tests/twb/joint/series.h"

namespace joint {
namespace {

// What the callbacks of one short-lived topic reach.
struct Watch {
  std::atomic<bool> isClosed = false;
  std::atomic<int> messages = 0, callsAfterClose = 0;

  void noteCall() {
    std::this_thread::yield();  // so that a close can come in between
    // Adds 1 if the close had already succeeded when this call came here, else 0.
    callsAfterClose += isClosed;
  }
};

// Closes it soon after its first message. False once the instance has stopped.
bool createAndClose(std::int32_t instance, const char* name, Watch& watch,
                    const std::atomic<bool>& isEnding) {
  auto parameters = initialised<vyrRxTopicParameters>(VYR_STRUCT_RX_TOPIC_PARAMETERS);
  std::snprintf(parameters.topic_name, sizeof parameters.topic_name, "%s", name);
  // Events and messages reach the same Watch through these pointers, so it has to outlive the
  // topic.
  parameters.user = parameters.event_user = &watch;
  parameters.on_event = [](const vyrEvent*, void* user) { static_cast<Watch*>(user)->noteCall(); };
  parameters.on_message = [](const vyrMessage* message, void* user) {
    EXPECT_TRUE(numberOf({static_cast<const char*>(message->data), message->length}));
    ++static_cast<Watch*>(user)->messages;
    static_cast<Watch*>(user)->noteCall();
  };
  vyrRxTopicHandle topic;
  if (vyrRxCreateTopic(&instance, &parameters, &topic, nullptr) != 0) return false;
  // Whether a message came is left to the caller, who reads watch.messages; the topic is closed in
  // either case. isEnding cuts the wait short.
  eventually([&] { return watch.messages > 0 || isEnding; });
  // A close that reports VYR_BUSY is tried again at once; another failure leaves isClosed false.
  int result;
  while ((result = vyrRxCloseTopic(&topic, nullptr)) == VYR_BUSY) continue;
  watch.isClosed = result == 0;
  return result == 0;
}

TEST(JointLifeCycle, TopicsGroupsAndTheInstanceComeAndGoWhileDataFlows) {
  const char* const names[] = {"first", "second"};
  Network network(2);
  network.wire().stopRecording();
  network.wire().setRule(randomFaults({10, 5, 5}, 8));
  // Counted before either instance exists and compared after both have stopped, so that whatever
  // they leave open shows as a difference.
  const int descriptors = openDescriptors();
  Transmitter transmitter(&network[0], Multicast);
  Receiver receiver(&network[1], Multicast);
  const std::int32_t instance = receiver.instance;

  // A deque, since adding to its end leaves the earlier elements where they are, and callbacks
  // hold pointers to them. One thread adds to each.
  std::deque<Watch> watches[2];
  std::atomic<int> topicsWithMessages = 0;
  std::atomic<bool> isEnding = false;
  std::vector<std::jthread> threads;
  const auto repeat = [&](std::function<void()> step) {
    threads.emplace_back([&network, step](std::stop_token stop) {
      const auto visit = network[1].enter();
      for (; !stop.stop_requested(); std::this_thread::sleep_for(1ms)) step();
    });
  };
  for (const int place : {0, 1}) {
    Outlet outlet(transmitter, [&](vyrTxTopicParameters& topic) {
      std::snprintf(topic.topic_name, sizeof topic.topic_name, "%s", names[place]);
      topic.is_late_join = 0;
    });
    // The outlet is copied, as the loop's own goes at the end of its turn. Messages 4, 8, 12 and
    // so on have 3000 bytes, the others 200.
    repeat([outlet, number = 0]() mutable {
      ++number;
      outlet.submit(numberedMessage(number, number % 4 == 0 ? 3000 : 200));
    });
    repeat([&, place] {
      Watch& watch = watches[place].emplace_back();
      if (createAndClose(instance, names[place], watch, isEnding)) topicsWithMessages += watch.messages > 0;
    });
  }
  repeat([&] {
    // Also the group of the data, whose streams it then loses for a moment.
    for (const char* group : {"239.9.9.9", "239.1.2.3"}) vyrRxLeaveGroup(&instance, group, nullptr);
    for (const char* group : {"239.9.9.9", "239.1.2.3"}) vyrRxJoinGroup(&instance, group, nullptr);
    std::this_thread::sleep_for(20ms);
  });
  repeat([&] {
    vyrRStreamStats streams[4];
    vyrRxStatistics report{};
    report.streams = streams;
    report.streams_capacity = std::size(streams);
    vyrRxGetStatistics(&instance, &report, 1, nullptr);
    vyrRxResetStatistics(&instance, nullptr);
  });

  EXPECT_TRUE(eventually([&] { return topicsWithMessages >= 40; }, 3 * Patience)) << topicsWithMessages;
  // The order matters. The flag releases a step that waits for a message, the receiver stops while
  // the steps still call into it, and clear() then asks each thread to stop and joins it. Only
  // after that is the transmitter stopped, which the steps submit to, and are the watches read.
  isEnding = true;
  receiver.stop();
  threads.clear();
  transmitter.stop();
  for (const std::deque<Watch>& ofOneName : watches) {
    for (const Watch& watch : ofOneName) EXPECT_EQ(watch.callsAfterClose, 0);
  }
  EXPECT_EQ(openDescriptors(), descriptors);
}

// The snapshot report goes to the trace.
class Trace {
 public:
  Trace() {
    // The sink holds this object's address and may be called from another thread, hence the lock,
    // and its removal in the destructor.
    kx::setTraceSink([this](std::string_view line) {
      const std::lock_guard hold(mutex_);
      text_.append(line).append("\n");
    });
  }
  ~Trace() { kx::setTraceSink(nullptr); }

  bool has(const std::string& piece) {
    const std::lock_guard hold(mutex_);
    return text_.find(piece) != text_.npos;
  }

 private:
  std::mutex mutex_;
  std::string text_;
};

TEST(JointLifeCycle, StatisticsAndSnapshotAgreeWithTheWire) {
  constexpr int sent = 100;
  Network network(2);
  // Three are repaired, and packet 40 never gets through.
  network.wire().setRule([](const Crossing& crossing) {
    const bool isData = crossing.type == Type::odata || crossing.type == Type::rdata;
    if (isData && crossing.sequence == 40) return Drop;
    // Packets 10, 20 and 30 lose their ODATA but may be repaired by RDATA; 40 has already been
    // dropped in both forms.
    return crossing.type == Type::odata && crossing.sequence % 10 == 0 && crossing.sequence < 40 ? Drop
                                                                                                 : Pass;
  });
  Receiver receiver(&network[1], Multicast,
                    {"NACKTIMEOUTNCF=200", "NACKTIMEOUTDATA=200", "NACKRETRIESDATA=4"});
  const Inbox inbox(receiver);
  Transmitter transmitter(&network[0], Multicast);
  Outlet outlet(transmitter);
  outlet.submit(ofOneSize(sent));
  ASSERT_TRUE(inbox.waitUntilAccountedFor(sent));

  Wire& wire = network.wire();
  ASSERT_EQ(wire.overruns(), 0);
  std::size_t requested = 0;
  // One NAK can ask for several packets, so this may exceed the number of NAKs, which is compared
  // separately below.
  for (const Packet& nak : wire.packets(Type::nak)) requested += nak.requested().size();
  // Repairs for packet 40 leave the transmitter but do not reach host 1. The transmitter's count
  // includes them, the receiver's does not.
  const std::size_t repairsHeard = wire.count(Type::rdata) - wire.dropped(Type::rdata, 1);

  const vyrTxTopicStatistics told = outlet.statistics();
  EXPECT_EQ(told.messages_sent, sent);
  EXPECT_EQ(told.txw_lead, sent);
  EXPECT_EQ(told.naks_received, requested);
  EXPECT_EQ(told.repair_packets, wire.count(Type::rdata));

  const vyrRxStatistics heard = receiver.statistics();
  EXPECT_EQ(heard.msgs_received, sent - 1);
  EXPECT_EQ(heard.bytes_received, (sent - 1) * AloneInAPacket);
  EXPECT_EQ(heard.packets_lost, 1);
  EXPECT_EQ(heard.packets_repaired, 3);
  EXPECT_EQ(heard.repair_packets_received, repairsHeard);
  EXPECT_EQ(heard.repair_packets_requested, requested);
  EXPECT_EQ(heard.nak_packets_sent, wire.count(Type::nak));
  EXPECT_EQ(inbox.statistics().messages_delivered, sent - 1);

  // The sink is in place before the snapshots are switched on.
  Trace trace;
  const char* snapshots = "SNAPSHOTCYCLE=100";
  CALL(vyrRxChangeConfigurationParameters, &receiver.instance, 1, &snapshots);
  // Of the 100 ODATA packets 10, 20, 30 and 40 were dropped, which leaves 96.
  const std::string counts =
      "ODATA: " + std::to_string(sent - 4) + " , RDATA: " + std::to_string(repairsHeard) + " ,";
  EXPECT_TRUE(eventually([&] { return trace.has(counts); }));
  EXPECT_TRUE(trace.has(" 1 0 ; NACK: " + std::to_string(wire.count(Type::nak)) + " , ACK: 0"));
}

}  // namespace
}  // namespace joint
