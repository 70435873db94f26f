// The receiver's operations: refusals, queues, closing and stopping, and what the floors above call.
#include <future>
#include <thread>

#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/receiver/groups.h"
#include "lib/twb/src/receiver/instance_table.h"
#include "lib/twb/src/receiver/message_store.h"
#include "lib/twb/src/receiver/port_entries.h"
#include "lib/twb/src/receiver/topic_mapping.h"
#include "tests/twb/harness/process.h"
#include "tests/twb/receiver/receiving.h"

namespace receiving {
namespace {

namespace rx = kx::twb::rx;
using Operations = Receiving;
using Topic = vyrRxTopicParameters;

// Switches a topic from callbacks to its queue. Creation refuses a topic with both callbacks and
// one with neither, so on_message has to go when on_data comes. The on_data callback does nothing,
// and packets stay in the queue until take() fetches them.
void queued(Topic& topic) {
  topic.on_message = nullptr;
  topic.on_data = [](void*) {};
}

// The call must report success even when nothing arrives: an empty queue at the end of the wait
// gives a null packet, not an error. The caller owns the packet and hands it back with
// vyrRxReturnPacket.
vyrPacket* take(const Inbox& inbox, std::int32_t waitMilli = 60000) {
  vyrPacket* packet = nullptr;
  EXPECT_EQ(rx_topic_take_packet(&inbox.handle, &packet, waitMilli, nullptr), 0);
  return packet;
}

// The length comes from the message, so the data need not end in a zero byte.
std::string textOf(const vyrMessage& message) {
  return {static_cast<const char*>(message.data), message.length};
}

// A message callback that stays until it is let go.
struct Blocker {
  // Atomic because the delivering thread and the test thread both use them while the callback is
  // running.
  std::atomic<bool> entered{false}, released{false};
  // Gets the message once the callback has been let go, so a test can check that the held message
  // was still delivered.
  Inbox behind;

  // Makes the change that subscribe() applies to the topic's parameters. The topic keeps a plain
  // pointer to this object, so the Blocker must live until the last callback has returned.
  auto install() {
    return [this](Topic& topic) {
      topic.user = this;
      topic.on_message = [](const vyrMessage* message, void* user) {
        auto& self = *static_cast<Blocker*>(user);
        self.entered = true;
        // The result is ignored, so the message is passed on even if the wait gives up.
        eventually([&] { return self.released.load(); });
        Inbox::onMessage(message, &self.behind);
      };
    };
  }
  bool isEntered() const {
    return eventually([&] { return entered.load(); });
  }
};

// ---- Refusals ----

TEST_F(Operations, CreationThatFailsLeavesNothingBehind) {
  // Static, so that the last case can name it without a capture. A lambda with a capture would not
  // convert to the function pointer in the table.
  static twbCMParameters manager{};
  const vyrRConfig good = config;
  const struct {
    int error;
    void (*change)(vyrRConfig&);
    const char* setting = "";
  } cases[] = {
      {VYR_ERR_STRUCTURE_INIT, [](vyrRConfig& c) { c.header.marker = 0; }},
      {VYR_ERR_CONFIG_ENTRY, [](vyrRConfig& c) { c.UdpPortsLength = 3; }},
      {VYR_ERR_CONFIG_ENTRY, [](vyrRConfig& c) { c.networkInterfacesLength = 2; }},
      {VYR_ERR_CONFIG_ENTRY, [](vyrRConfig& c) { c.MaxMemoryAllowedKBytes = 1000; }},
      {VYR_ERR_LOCAL_INTERFACE, [](vyrRConfig& c) { kx::twb::copyText(c.MulticastInterface, "10.9.9.9"); }},
      {VYR_ERR_LIBRARY_LOAD, [](vyrRConfig&) {}, "EXTERNALMONITORLIBRARY=missing"},
      {VYR_ERR_COORDINATION_CLIENT, [](vyrRConfig& c) { c.twbcm_params = &manager; }},
  };
  start();  // what the process opens once is open now
  ASSERT_EQ(vyrRxStop(&instance, nullptr), 0);
  // The count to compare with is taken after a full start and stop, so descriptors that stay open
  // for the whole process are already in it.
  const int descriptors = openDescriptors();
  for (const auto& one : cases) {
    // Each case begins from the untouched configuration; otherwise the change of an earlier case
    // would still be there and could decide the error.
    config = good;
    // All attempts share one name, so a name left registered by one failure could get in the way
    // of the next.
    config.instanceName = "the same name";
    one.change(config);
    EXPECT_EQ(tryToStart({one.setting}), one.error) << "case " << &one - cases;
    EXPECT_EQ(openDescriptors(), descriptors);
  }
}

TEST_F(Operations, ProcessHasTenInstancesAndUsesAFreedSlotAgain) {
  // tryToStart() puts the new number into the fixture's instance, and the loop collects these
  // until a start is refused. The eleventh attempt is therefore the one that ends it.
  std::vector<std::int32_t> all;
  while (tryToStart() == 0) all.push_back(instance);
  ASSERT_EQ(all.size(), 10u);
  EXPECT_EQ(tryToStart(), VYR_ERR_INTERNAL_LIMIT);

  // A copy is stopped, because all[2] is still needed below to compare with the number of the new
  // instance.
  std::int32_t third = all[2];
  int error = 0;
  EXPECT_EQ(vyrRxStop(&third, &error), 0);
  EXPECT_EQ(vyrRxStop(&third, &error), -1);
  EXPECT_EQ(error, VYR_ERR_INSTANCE_INVALID);
  EXPECT_EQ(tryToStart(), 0);
  // The new instance has the number of the one that was stopped, so the loop below stops it
  // through all[2]. The fixture's own handle is emptied because that instance will be gone.
  EXPECT_EQ(std::exchange(instance, -1), all[2]);
  for (std::int32_t& one : all) EXPECT_EQ(vyrRxStop(&one, nullptr), 0);
}

TEST_F(Operations, TopicThatCannotBeServedIsRefused) {
  // Static for the captureless lambda that points to it. The expression breaks off after the
  // equals sign.
  static vyrMsgSelector selector{{}, "a =", nullptr, nullptr, nullptr, 0};
  // Room for two topics makes slots visible: "taken" gets 0 and "t" gets 1, "third" finds no room,
  // and after the first is closed "third" gets 0.
  start({"MAXTOPICSPERINSTANCE=2"});
  Inbox& first = subscribe("taken");
  // Each entry spoils one thing in parameters that are otherwise accepted. The second fills the
  // whole name array, so no terminating zero is left in it.
  void (*const cases[])(Topic&) = {
      [](Topic& t) { kx::twb::copyText(t.topic_name, "taken"); },
      [](Topic& t) { std::fill(std::begin(t.topic_name), std::end(t.topic_name), 'n'); },
      [](Topic& t) { t.reliability_level = 1; },
      [](Topic& t) { t.reliability_level = VYR_UNRELIABLE, t.stream_join_backtrack = 1; },
      [](Topic& t) { t.on_message = nullptr; },
      [](Topic& t) { t.on_data = [](void*) {}; },
      [](Topic& t) { t.brisk_lane_mode = 4; },
      [](Topic& t) { t.filter_by_stream_mode = 3; },
      [](Topic& t) { t.msg_sqn_policy = 2; },
      [](Topic& t) { t.enable_msg_properties = 1, t.msg_selector = &selector; },
      [](Topic& t) { t.durable = 1; },
      [](Topic& t) { t.mslj_pos_size = 1; },
      [](Topic& t) { t.tmap_level = TWBCM_TMAP_BASIC; },
  };
  for (const auto& change : cases)
    EXPECT_EQ(tryToSubscribe("t", change), VYR_ERR_BAD_PARAMETER) << "case " << &change - cases;

  // An older caller's structure ends before that field.
  EXPECT_EQ(subscribe("t", [](Topic& t) { t.durable = 1, t.header.api_version = 2400; }).handle.topic, 1);
  // The thirteen refused attempts have used up no slot, or "t" would not have received number 1.
  // With "taken" and "t" open, the limit of two is reached.
  EXPECT_EQ(tryToSubscribe("third", nullptr), VYR_ERR_INTERNAL_LIMIT);
  close(first);
  EXPECT_EQ(subscribe("third").handle.topic, 0);
}

TEST_F(Operations, JoinsAreCountedOnlyWhenThatIsAskedFor) {
  for (const bool counted : {false, true}) {
    start({counted ? "USEJOINREFCOUNT=1" : ""});
    const auto errorOf = [&](auto operation, const char* group) {
      // Starts at -1, so a 0 in the checks below must have been written by the operation itself.
      int error = -1;
      operation(&instance, group, &error);
      return error;
    };
    EXPECT_EQ(errorOf(vyrRxJoinGroup, "no address"), VYR_ERR_BAD_ADDRESS);
    // A valid address that is not a multicast group is accepted without an error, unlike text that
    // is no address at all.
    EXPECT_EQ(errorOf(vyrRxJoinGroup, "10.0.0.1"), 0);
    // The start has already joined this group, so this is the second join. With counting, two
    // leaves are needed and both succeed; without it there is a single membership, and the second
    // leave finds nothing.
    EXPECT_EQ(errorOf(vyrRxJoinGroup, Group.address.c_str()), 0);
    EXPECT_EQ(errorOf(vyrRxLeaveGroup, Group.address.c_str()), 0);
    EXPECT_EQ(errorOf(vyrRxLeaveGroup, Group.address.c_str()), counted ? 0 : VYR_ERR_GROUP_NOT_JOINED);
    EXPECT_EQ(vyrRxStop(&instance, nullptr), 0);
  }
}

TEST_F(Operations, GroupIsJoinedAgainAlsoBesideAnInterfaceWithoutItsFamily) {
  // The interface called second is given just an IPv6 address. The nodad option skips duplicate
  // address detection, so the address is usable at once.
  outputOf({"ip", "-batch", "-"},
           "link add second index 900 type veth peer name unused index 901\n"
           "link set second up\nlink set unused up\naddress add fd79::1/64 dev second nodad\n");
  config.IPVersion = VYR_IPver_ANY;
  kx::twb::copyText(config.MulticastInterface, "ALL");
  start();
  Inbox& inbox = subscribe("t");
  ScriptedSender from = sender("t");
  int error = -1;
  // The start has joined the group, so it can be left straight away. The message sent after the
  // new join shows that reception really came back and that the calls did not merely report
  // success.
  EXPECT_EQ(vyrRxLeaveGroup(&instance, Group.address.c_str(), &error), 0) << error;
  EXPECT_EQ(vyrRxJoinGroup(&instance, Group.address.c_str(), &error), 0) << error;
  from.send(from.batch({"heard"}));
  EXPECT_EQ(inbox.messages(1), Texts{"heard"});
}

TEST_F(Operations, GroupThatNoPortCanCarryIsNotJoined) {
  start();
  int error = 0;
  // The second round must fail in the same way as the first. If the failed join had been recorded,
  // the repeat could pass as already joined, and the leave below would find a group to leave.
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(vyrRxJoinGroup(&instance, "ff15::1", &error), -1);
    EXPECT_EQ(error, VYR_ERR_SOCKET);
  }
  EXPECT_EQ(vyrRxLeaveGroup(&instance, "ff15::1", &error), -1);
  EXPECT_EQ(error, VYR_ERR_GROUP_NOT_JOINED);
}

// Topic mapping joins for one interface, the application for all.
TEST_F(Operations, GroupThatIsJoinedInTwoWaysStaysUntilBothAreLeft) {
  start();
  Inbox& inbox = subscribe("t");
  ScriptedSender from = sender("t");
  const auto change = [&](std::int32_t interfaceId, rx::Membership membership) {
    // The internal function is called directly, so the lock is taken here. It is held until the
    // lambda has its result.
    const kx::twb::ApiHold api = kx::twb::vyr_rx_api_lock();
    return rx::vyrRDoJoinLeaveGroup(*rx::findInstance(instance), Group.address.c_str(), interfaceId,
                                    membership);
  };
  from.send(from.batch({"before"}));
  ASSERT_EQ(inbox.messages(1).size(), 1u);
  // Interface 1 is joined and left again while the join made at the start is still in force. If
  // the leave dropped the group altogether, "after" would not arrive.
  ASSERT_EQ(change(1, rx::Membership::join), 0);
  ASSERT_EQ(change(1, rx::Membership::leave), 0);
  from.send(from.batch({"after"}));
  EXPECT_EQ(inbox.messages(2), (Texts{"before", "after"}));
  // The join for all interfaces is still on record and can be left by itself.
  EXPECT_EQ(change(0, rx::Membership::leave), 0);
}

// ---- Messages and queues ----

TEST_F(Operations, FilteredMessagesUseUpNumbersAndPropertiesAreCountedBeyondTheArray) {
  start();
  Inbox& inbox = subscribe("t", [](Topic& topic) {
    queued(topic);
    topic.brisk_lane_mode = VYR_BKL_MODE_LABEL;
    topic.enable_msg_properties = 1;
    topic.msg_sqn_policy = VYR_MSG_SQN_BY_STREAM;
  });
  ASSERT_EQ(rx_topic_add_label(&inbox.handle, 0x01020304, nullptr), 0);
  ScriptedSender from = sender("t");
  from.info.mode |= mode::Label;
  from.info.properties = true;
  from.format = Format::withProperties;
  // Numbering begins at 70: "a" is 70, the message with the other label is 71 and the last is 72.
  // The filtered one is not delivered but keeps its number, so the second message in the packet
  // must show 72.
  from.messageInfo = {1, 70};
  // Of the four entries one has an unknown type, which leaves three to report. The id 0xFF9C read
  // as a signed 16-bit number is 65436 - 65536 = -100.
  const Bytes block = propertyBlock({{Property::Kind::int64, "n", u64(-2), 3, 0xFF9C},
                                     {Property::Kind{5}, "unknown", "?"},
                                     {Property::Kind::bytes, "", "text"},
                                     {Property::Kind::int32, "last", u32(1)}});
  from.send(from.batch({labelTag(0x01020304) + block + "a", labelTag(0x04030201) + block + "b",
                        labelTag(0x01020304) + block}));

  vyrPacket* packet = take(inbox);
  ASSERT_EQ(packet->msg_count, 2);
  EXPECT_EQ(textOf(packet->messages[0]), "a");
  EXPECT_EQ(packet->messages[1].msg_sqn, 72u);
  EXPECT_EQ(packet->messages[1].label, 0x01020304u);
  vyrMessageProperty properties[3]{};
  std::int32_t count = 0;
  ASSERT_EQ(vyrRxGetMessageProperties(&packet->messages[1], &count, properties, 3, nullptr), 0);
  EXPECT_EQ(count, 3);
  EXPECT_EQ((std::vector<std::int64_t>{properties[0].value.int64, properties[0].type_code, properties[0].id}),
            (std::vector<std::int64_t>{-2, 3, -100}));
  EXPECT_EQ(Bytes(static_cast<const char*>(properties[1].value.bytes), properties[1].value_length), "text");
  EXPECT_EQ(properties[2].value.int32, 1);  // the entry of unknown type has taken no record
  // With room for two records the call still succeeds and reports 3, so a caller can tell that its
  // array was too small.
  ASSERT_EQ(vyrRxGetMessageProperties(&packet->messages[1], &count, properties, 2, nullptr), 0);
  EXPECT_EQ(count, 3);
  vyrRxReturnPacket(packet, nullptr);
}

TEST_F(Operations, PacketOutlivesItsTopicAndInstance) {
  start();
  Inbox& inbox = subscribe("t", queued);
  // A wait of zero on an empty queue returns at once with no packet and no error.
  EXPECT_EQ(take(inbox, 0), nullptr);
  ScriptedSender from = sender("t");
  from.send({from.batch({"whole"}), from.batch({"also whole"})});
  from.send(from.pieces("in pieces", 4));
  // Braced initializers are evaluated from left to right, so the three packets are stored in the
  // order in which they were taken from the queue.
  vyrPacket* packets[] = {take(inbox), take(inbox), take(inbox)};
  EXPECT_EQ(statistics().packets_in_app, 3);

  const rx::TopicRef topic = rx::findTopic(*rx::findInstance(instance), inbox.handle.topic);
  // This take waits up to 600000 ms, ten minutes, on an empty queue, so the close below has to be
  // what ends it.
  auto taker = std::async(std::launch::async, [&] {
    vyrPacket* none = nullptr;
    int error = 0;
    rx_topic_take_packet(&inbox.handle, &none, 600000, &error);
    return error;
  });
  // The close must find the taker already waiting. Without this check it could come first, and the
  // test would not show that a waiting thread is woken.
  EXPECT_TRUE(eventually([&] {
    const std::lock_guard hold(topic->queue.lock);
    return topic->queue.takers == 1;
  }));
  close(inbox);
  EXPECT_EQ(taker.get(), VYR_ERR_TOPIC_CLOSED);
  // The first packet goes back after its topic is closed but while the instance still runs. The
  // other two are kept beyond the stop and into the next instance.
  EXPECT_EQ(vyrRxReturnPacket(packets[0], nullptr), 0);

  ASSERT_EQ(vyrRxStop(&instance, nullptr), 0);
  start();
  // Text and stream details must still be readable although the topic, the stream and the instance
  // they came from are gone.
  EXPECT_EQ(textOf(packets[1]->messages[0]), "also whole");
  EXPECT_EQ(textOf(packets[2]->messages[0]), "in pieces");
  EXPECT_STREQ(packets[2]->messages[0].stream_info->topic_name, "t");
  for (vyrPacket* packet : {packets[1], packets[2]}) EXPECT_EQ(vyrRxReturnPacket(packet, nullptr), 0);
  EXPECT_TRUE(eventually([&] { return statistics().buffers_in_use == 1; }));
}

TEST_F(Operations, QueueIsTrimmedToItsLimitAndThatIsTold) {
  start();
  Inbox& inbox = subscribe("t", [](Topic& topic) { queued(topic), topic.max_pending_packets = 2; });
  ScriptedSender from = sender("t");
  for (const char* text : {"1", "2", "3", "4", "5"}) from.send(from.batch({text}));
  // The trimming may be reported in several events, so their counts are added up. Five packets
  // with a limit of two make 5 - 2 = 3 dropped, and the oldest go first, which leaves "4" and "5".
  EXPECT_TRUE(eventually([&] {
    int trimmed = 0;
    for (const Event& event : inbox.events(VYR_RECEIVE_QUEUE_TRIMMED)) trimmed += event.word();
    return trimmed == 3;
  }));
  vyrPacket* oldest = take(inbox);
  EXPECT_EQ(textOf(oldest->messages[0]), "4");
  vyrRxReturnPacket(oldest, nullptr);
}

TEST_F(Operations, StatisticsStartAnewButTotalsStayAndLatencyIsSampled) {
  start({"LATENCYMONSAMPLERATE=1000"});
  Inbox& inbox = subscribe("t");
  VyrLatencyReport transit{}, processing{};
  // Reports that are not wanted are left null. The first request fails because monitoring has not
  // been set up for the topic yet.
  vyrRxLatencyInfo reports{nullptr, &processing, nullptr, &transit};
  EXPECT_EQ(vyrRxGetLatencyInfo(&inbox.handle, &reports, nullptr), -1);
  auto monitoring = defaults<vyrLatencyMonParams>(VYR_STRUCT_LATENCY_MON_PARAMS);
  monitoring.monitor_level = 3;
  // The clock stands still at 100, which makes the latency exact: the later of the two times in
  // the packet is 98, and 100 - 98 gives the mean of 2 below.
  monitoring.get_time = [](void*) { return 100.0; };
  ASSERT_EQ(vyrRxSetLatencyMonitoringParams(&inbox.handle, &monitoring, nullptr), 0);

  ScriptedSender from = sender("t");
  Packet timed = from.batch({"abc", "de"});
  timed.optionsByte = OptionsPresent | OptionsCarryTimes;
  timed.set(timestampOption({97, 98}));
  from.send(timed);
  ASSERT_EQ(inbox.messages(2).size(), 2u);
  ASSERT_EQ(vyrRxGetLatencyInfo(&inbox.handle, &reports, nullptr), 0);
  EXPECT_EQ(processing.samples, 1u);
  EXPECT_EQ(transit.mean, 2);

  // Counts message text alone: "abc" and "de" are 3 + 2 = 5 bytes.
  EXPECT_EQ(statistics().bytes_received, 5u);
  ASSERT_EQ(vyrRxResetStatistics(&instance, nullptr), 0);
  const vyrRxStatistics after = statistics();
  EXPECT_EQ(after.msgs_received + after.bytes_received + after.packets_received + after.packets_processed,
            0u);
  EXPECT_EQ(after.total_msgs_received, 2u);
}

// ---- Callbacks that take their time ----

TEST_F(Operations, CloseAndStopGiveUpOnACallbackAndCanBeRepeated) {
  start({"BASEWAITMILI=1"});
  Blocker blocker;
  Inbox& inbox = subscribe("t", blocker.install());
  ScriptedSender from = sender("t");
  from.send(from.batch({"held"}));
  // The callback must be running before the close and the stop, or both could succeed at once.
  ASSERT_TRUE(blocker.isEntered());

  int error = 0;
  EXPECT_EQ(vyrRxCloseTopic(&inbox.handle, &error), VYR_BUSY);
  EXPECT_EQ(vyrRxStop(&instance, &error), -1);
  EXPECT_EQ(error, VYR_ERR_THREADS_ACTIVE);
  blocker.released = true;
  // The stop that gave up has left the instance in a state where the same call can be made again.
  // It is repeated because the callback needs a moment to return after its release.
  EXPECT_TRUE(eventually([&] { return vyrRxStop(&instance, &error) == 0; }));
  EXPECT_EQ(blocker.behind.messages(), Texts{"held"});
}

TEST_F(Operations, AStreamOfATopicThatIsBeingClosedComesToAnotherThatWantsIt) {
  start({"BASEWAITMILI=1"});
  Blocker blocker;
  Inbox& closing = subscribe("t", blocker.install());
  // The empty name matches no sender here by itself; the topic gets streams by accepting the
  // offers made to it.
  Inbox& other = subscribe("", [](vyrRxTopicParameters& parameters) {
    parameters.accept_stream = [](vyrStreamOffer*, void*) { return 1; };
  });
  ScriptedSender from = sender("t");
  from.send(from.batch({"held"}));
  ASSERT_TRUE(blocker.isEntered());
  EXPECT_EQ(vyrRxCloseTopic(&closing.handle, nullptr), VYR_BUSY);
  blocker.released = true;
  // Once the callback returns, the closing topic lets its stream go. Waiting for the count to
  // reach zero ensures that "next" meets no stream that still belongs to the old topic.
  ASSERT_TRUE(eventually([&] { return statistics().num_streams == 0; }));
  close(closing);

  from.send(from.batch({"next"}));
  EXPECT_EQ(other.messages(1), Texts{"next"});
}

TEST_F(Operations, AStreamWhoseTopicIsClosedAsItBeginsComesToAnotherThatWantsIt) {
  start();
  Inbox& other =
      subscribe("", [](Topic& topic) { topic.accept_stream = [](vyrStreamOffer*, void*) { return 1; }; });
  // The newest topic is asked first. It accepts when its close is under way.
  struct Closing {
    // Atomic because the callback reads it on another thread. It is filled in after subscribe()
    // returns and before anything is sent, so the callback does not find it null.
    std::atomic<rx::vyrRxTopic*> topic{nullptr};
    std::atomic<bool> asked{false};
  } state;
  Inbox& closing = subscribe("", [&](Topic& topic) {
    topic.accept_user = &state;
    topic.accept_stream = [](vyrStreamOffer*, void* user) {
      auto& self = *static_cast<Closing*>(user);
      self.asked = true;
      // Accepts as soon as the close has marked the topic, which puts the acceptance right into
      // the middle of the close. If the mark does not appear in time, the stream is declined.
      return eventually([&] { return self.topic.load()->closing.load(); }) ? 1 : 0;
    };
  });
  state.topic = rx::findTopic(*rx::findRunningInstance(instance), closing.handle.topic).get();
  ScriptedSender from = sender("t");
  from.send(from.batch({"the only one"}));
  // The close waits until the offer is being considered; an earlier close would leave nobody to
  // accept.
  ASSERT_TRUE(eventually([&] { return state.asked.load(); }));
  close(closing);
  // The sender sends a single packet, so it has to be handed on to the other topic and not lost
  // with the closing one.
  EXPECT_EQ(other.messages(1), Texts{"the only one"});
}

TEST_F(Operations, CallbackThatCallsOperationsDuringTheStopDoesNotMakeItFail) {
  start();
  struct Caller {
    // A copy of its own, because the stop in the test changes the fixture's variable while the
    // callback is still using the number.
    std::int32_t instance;
    std::atomic<bool> entered{false};
    int statisticsError = 0, stopError = 0;
  } caller{instance};
  subscribe("t", [&](Topic& topic) {
    topic.user = &caller;
    topic.on_message = [](const vyrMessage*, void* user) {
      auto& self = *static_cast<Caller*>(user);
      self.entered = true;
      vyrRxStatistics report{};
      // Asks until it is refused, which shows the callback that the stop has begun. The stop it
      // then tries itself cannot succeed, since its own thread is still busy in this callback.
      eventually([&] { return vyrRxGetStatistics(&self.instance, &report, 0, &self.statisticsError) != 0; });
      vyrRxStop(&self.instance, &self.stopError);
    };
  });
  ScriptedSender from = sender("t");
  from.send(from.batch({"message"}));
  ASSERT_TRUE(eventually([&] { return caller.entered.load(); }));

  // An EXPECT, so that after a failure the test still goes on to the wait below.
  EXPECT_EQ(vyrRxStop(&instance, nullptr), 0);
  // Whatever came of that, the callback must have ended before the test does.
  ASSERT_TRUE(eventually([&] { return instance < 0 || vyrRxStop(&instance, nullptr) == 0; }));
  // The two errors are plain integers. They can be read here because the stop has succeeded and
  // the callback has ended.
  EXPECT_EQ(caller.statisticsError, VYR_ERR_INSTANCE_INVALID);
  EXPECT_EQ(caller.stopError, VYR_ERR_THREADS_ACTIVE);
}

TEST_F(Operations, NoStreamTimesOutWhileACallbackKeepsItsPortUnread) {
  listenForUnicast();
  ports[0].port_thread_policy = VYR_PORT_THREAD_DEDICATED;
  start();
  Blocker blocker;
  subscribe("slow", blocker.install());
  Inbox &bystander = subscribe("bystander"), &clock = subscribe("clock");
  ScriptedSender slow = sender("slow", ownAddress()), steady = sender("bystander", ownAddress()),
                 silent = sender("clock");
  // This timeout is shorter than that of the silent stream. When the silent one is reported after
  // 2500 ms, the steady one has gone unread for longer than its 2000 ms, so it would have timed
  // out too if the unread port were ignored.
  steady.info.heartbeatTimeoutMilli = 2000;
  silent.info.heartbeatTimeoutMilli = 2500;
  // A stream's first message may be delivered by another thread.
  blocker.released = true;
  slow.send(slow.batch({"first"}));
  ASSERT_EQ(blocker.behind.messages(1).size(), 1u);
  steady.send(steady.batch({"before"}));
  ASSERT_EQ(bystander.messages(1).size(), 1u);
  // Reset after the first message has come through to the inbox behind, when the callback can no
  // longer set entered for it. Both must be false before "held" is sent.
  blocker.entered = blocker.released = false;
  slow.send(slow.batch({"held"}));
  ASSERT_TRUE(blocker.isEntered());

  silent.send(silent.batch({"on the other port"}));
  // The steady sender goes on sending about every 50 ms, but its packets wait in the port that the
  // held callback keeps from being read.
  EXPECT_TRUE(eventually([&] {
    steady.send(steady.spm());
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    return !clock.events(VYR_HEARTBEAT_TIMEOUT).empty();
  }));
  EXPECT_TRUE(bystander.events(VYR_HEARTBEAT_TIMEOUT).empty());
  // Released before the stop, which would otherwise meet a callback that is still running.
  blocker.released = true;
  EXPECT_EQ(vyrRxStop(&instance, nullptr), 0);
}

TEST_F(Operations, OneThreadAloneReceivesAndDelivers) {
  start({"NUMEXTHREADS=-4"});
  ASSERT_EQ(statistics().num_pp_threads, 1);
  Inbox& inbox = subscribe("t");
  ScriptedSender from = sender("t");
  // A single packet, with nothing after it. The thread that received it must also deliver it
  // before it waits for the network again.
  from.send(from.batch({"no further packet wakes it"}));
  EXPECT_EQ(inbox.messages(1).size(), 1u);
}

// ---- From inside ----

TEST_F(Operations, ThreadsThatWakeForADeliveryWhichAnotherHasTakenWaitOn) {
  start({"NUMEXTHREADS=4"});
  Inbox& inbox = subscribe("t");
  auto& ready = rx::findInstance(instance)->ready;
  // Announces a delivery and withdraws it at once, so woken threads can find nothing to do. They
  // must go back to waiting and not end. Many rounds are needed, since a thread may or may not see
  // the flag in any one of them.
  for (int times = 0; times < 50000; ++times) {
    {
      const std::lock_guard hold(ready.lock);
      ready.deliveryPending = true;
    }
    ready.changed.notify_all();
    ready.deliveryPending = false;
  }
  ScriptedSender from = sender("t");
  from.send(from.batch({"they are still there"}));
  EXPECT_EQ(inbox.messages(1).size(), 1u);
}

TEST_F(Operations, SuspendedInstanceKeepsItsPacketsUntilItGoesOn) {
  config.suspend_on_startup = 1;
  start();
  Inbox& inbox = subscribe("t");
  ScriptedSender from = sender("t");
  for (const char* text : {"1", "2", "3", "4"}) from.send(from.batch({text}));
  // The packets are read and counted while suspended, but no stream exists yet, so they are being
  // kept unprocessed.
  ASSERT_TRUE(eventually([&] { return statistics().packets_received == 4; }));
  EXPECT_EQ(statistics().num_streams, 0);
  rx::findInstance(instance)->suspended = false;
  EXPECT_EQ(inbox.messages(4), (Texts{"1", "2", "3", "4"}));
}

TEST_F(Operations, MapAddsItsPortAndGroupAndAClosedPortIsRemoved) {
  const Endpoint mapped{"239.4.5.6", 6000};
  // Occupies port 6002 at this address, so that the third map entry cannot open it.
  const DatagramSocket program(network[1], Carrier::udp, {network[1].ipv4(), 6002});
  for (const int policy : {VYR_PORT_THREAD_SHARED, VYR_PORT_THREAD_DEDICATED}) {
    start();
    Inbox& inbox = subscribe("t");
    const rx::InstanceRef inside = rx::findInstance(instance);
    const rx::TopicRef topic = rx::findTopic(*inside, inbox.handle.topic);
    rx::PortEntry port = rx::copyPortEntry(rx::defaultPort());
    port.port.port_thread_policy = policy;
    rx::PortEntry taken = port;
    taken.port.type = VYR_PORT_TYPE_UNICAST;
    // Of the three entries the first can be opened with the settings copied from the default port.
    // The second brings no such settings, and the third runs into the socket above.
    topic->mapEntries = {{mapped.address, mapped.port, mapped.port, port},
                         {"239.7.7.7", 6001, 6001, {}},
                         {network[1].ipv4(), 6002, 6002, taken}};
    kx::twb::ApiHold api = kx::twb::vyr_rx_api_lock();
    ASSERT_EQ(rx::applyTopicMap(*inside, *topic), 0);
    // Released by hand, because the hold would otherwise last until the end of the round, across
    // the calls that follow, including the stop.
    api.unlock();
    rx::RxTopicInfo info;
    ASSERT_EQ(rx::get_rx_topic_info(info, instance * 4096), 0);
    EXPECT_EQ(info.entries.size(), 1u);  // the others name a port that is not open, and one that is taken
    // The port from the map is opened but not added to the configured ports, which stay at one.
    EXPECT_EQ(inside->config.ports.size(), 1u);

    ScriptedSender from = sender("t", mapped);
    from.send(from.batch({"mapped"}));
    EXPECT_EQ(inbox.messages(1), Texts{"mapped"});
    const int descriptors = openDescriptors();
    // The events of both rounds add up in one inbox, so the wait compares with the count before
    // the removal and not with zero.
    const std::size_t removed = instanceEvents.events(VYR_PORT_REMOVED).size();
    // The port added by the map is the last in the list. Marking its socket makes the receiver
    // remove it, which must give back exactly one descriptor.
    inside->ports.back()->socket.closing = true;
    EXPECT_TRUE(eventually([&] { return instanceEvents.events(VYR_PORT_REMOVED).size() > removed; }));
    EXPECT_EQ(openDescriptors(), descriptors - 1);

    ScriptedSender other = sender("t");
    other.send(other.batch({"on the default port"}));
    EXPECT_EQ(inbox.messages(2).size(), 2u);
    ASSERT_EQ(vyrRxStop(&instance, nullptr), 0);
  }
  // One port added in each of the two rounds; the refused entries have reported nothing.
  EXPECT_EQ(instanceEvents.events(VYR_PORT_ADDED).size(), 2u);
}

TEST_F(Operations, PacketFromAMessageStoreIsCopiedIntoTheQueue) {
  start();
  Inbox& inbox = subscribe("t", queued);
  {
    const Bytes content = propertyBlock({{Property::Kind::int32, "n", u32(7)}}) + "stored", name = "t";
    const vyrStreamInfo info{{}, 0, nullptr, "source", name.c_str(), VYR_BKL_MODE_DISABLED, 1, 0, 0};
    const auto stored = std::make_unique<vyrPacket>();
    // "stored" has 6 characters, so what remains of the content is the length of the property
    // block. The message data begins right behind it.
    const auto header = static_cast<std::uint32_t>(content.size() - 6);
    stored->flags = VYR_PACKET_FROM_STORE | VYR_PACKET_NO_STREAM;
    stored->stream_info = &info;
    stored->messages[stored->msg_count++] = {9, content.data() + header, 6, 0, &info, 1, header, 0, 0};
    // The block ends after this call and destroys the content, the name, the stream details and
    // the packet. Whatever the queue still refers to must therefore have been copied.
    rx::copy_out_packet(stored.get(), rx::findTopic(*rx::findInstance(instance), inbox.handle.topic).get());
  }
  // No wait is needed, since the copy was put into the queue by this same thread.
  vyrPacket* packet = take(inbox, 0);
  ASSERT_NE(packet, nullptr);
  vyrMessageProperty property{};
  std::int32_t count = 0;
  EXPECT_EQ(vyrRxGetMessageProperties(&packet->messages[0], &count, &property, 1, nullptr), 0);
  EXPECT_EQ(property.value.int32, 7);
  EXPECT_EQ(textOf(packet->messages[0]), "stored");
  EXPECT_STREQ(packet->stream_info->topic_name, "t");
  vyrRxReturnPacket(packet, nullptr);
}

}  // namespace
}  // namespace receiving
