// What members send each other, byte by byte; how a member gets into step, and what follows when it fails.
#include "lib/twb/src/cluster/tier/synchronisation.h"

#include <cstring>
#include <future>

#include "lib/twb/src/cluster/tier/checkpoint.h"
#include "lib/twb/src/cluster/tier/leadership.h"
#include "lib/twb/src/cluster/tier/member_messages.h"
#include "lib/twb/src/coordination/client_operations.h"
#include "lib/twb/src/transmitter/topic.h"
#include "tests/twb/tier/tier_host.h"

namespace tiers {
namespace {

using kx::twb::copyText;

// The type byte is followed by a four-byte length that counts the whole message, here 0x2c = 44: a
// head of 7 bytes, five entries of 5 and two of 6. The 0007 counts the entries. An entry is a
// two-byte number, a two-byte length and a value of that length.
const Bytes plainQuery = fromHex(
    "06 0000002c 0007  0001 0001 01  0002 0001 00  0003 0001 00  0004 0001 00  0005 0001 00"
    "0007 0002 0000  0008 0002 0001");
const Bytes syncMember = fromHex("08 00000005");
// The closing 0002 is the failure reason, the same value that the failure callback reports as
// "failure 2".
const Bytes receiverMissing = fromHex("32 00000007 0002");

// The member is bert, at index 1. sync_leader stays anna while to_leader becomes carl, so the
// tests can tell which of the two a message is addressed to. The long retry delay keeps the timer
// from starting another attempt while a test still looks at the outcome of this one.
void asNewcomer(PaxtTier& tier) {
  asFollower(tier);
  tier.ownStatus() = MemberStatus::outOfSync;
  tier.role = Role::unset;
  tier.to_leader = "carl";
  tier.sync.retryDelayMilli = 600000;
}

// One call doesn't run the attempt to its end, so a test can look at the status and the messages
// between two calls, or play the leader's part by filling in the map.
void step(TierHost& host) {
  host.with([&](TierHold& hold) { paxt_sync_member(host.tier, hold); });
}

// Enters with the section held, as the hold shows. The callbacks below lock that section
// themselves, so the call has to let go of it while it tells the application.
void failAttempt(TierHost& host, SyncFailure reason, AfterFailure after = {}) {
  host.with([&](TierHold& hold) { paxt_unsync_member(host.tier, hold, reason, after); });
}

// The application's three callbacks. Each shows that the section is free.
class Told {
 public:
  // The change runs inside the host's constructor and stores this object's address in the tier. A
  // Told is therefore declared before its host, so that it outlives it, and lines() needs a host
  // that has been built, because tier_ is null until then.
  TierChange listen() {
    return [this](PaxtTier& tier) {
      tier_ = &tier;
      tier.callbacks = {
          [](SyncFailure reason, void* told) { note(told, "failure", {static_cast<std::uint32_t>(reason)}); },
          this,
          [](const RoleChange* change, void* told) {
            // "role of anna 2 3 2 2 1" reads: leader anna, new role 2, old role 3, two active
            // members, two synchronised ones, recovery timed out. A change without a leader is
            // written as "none".
            note(told,
                 std::string("role of ") + (change->to_leader ? change->to_leader->member_name : "none"),
                 {static_cast<std::uint32_t>(change->newRole), static_cast<std::uint32_t>(change->oldRole),
                  change->activeMembers, change->synchronisedMembers, change->recoveryTimedOut});
          },
          [](const TierStatus* status, void* told) {
            note(told, "status", {static_cast<std::uint32_t>(status->role), status->members});
          },
          this};
    };
  }
  std::vector<std::string> lines() {
    const std::lock_guard hold(tier_->section);
    return lines_;
  }

 private:
  // The lock taken is the tier's section and not a mutex of this object: a callback made with the
  // section still held would hang here. The same lock guards lines_, which lines() copies.
  static void note(void* told, std::string line, std::initializer_list<std::uint32_t> numbers) {
    Told& self = *static_cast<Told*>(told);
    for (const std::uint32_t number : numbers) line.append(" ").append(std::to_string(number));
    const std::lock_guard hold(self.tier_->section);
    self.lines_.push_back(line);
  }

  PaxtTier* tier_ = nullptr;
  std::vector<std::string> lines_;
};
using Lines = std::vector<std::string>;

// ---- Messages ----

TEST(TierMessages, PauseResumeAndCloseGoToAllMembers) {
  // Three events and two closings give four messages: the first source is not announced, its
  // timeout sends 04, the source after it sends 05, and each closing sends 12. The length 0x0f =
  // 15 covers the 5 bytes of type and length, a two-byte topic id and an eight-byte message id.
  TierHost host(asLeader);
  TierInbox inbox(host, nullptr, {.topicId = 7}), withoutState(host, nullptr, {"other", 3, 0x0102});
  inbox.topic.lastId = inbox.topic.lastProcessedId = withoutState.topic.lastId = 0x0102030405060708;
  // A topic in this state is still announced as closed, under its id 0x0102, but with 0 for the
  // last message although lastId is set.
  withoutState.topic.state = TopicState::none;
  inbox.raise(VYR_NEW_SOURCE, 1);
  inbox.raise(VYR_HEARTBEAT_TIMEOUT, 1);
  inbox.raise(VYR_NEW_SOURCE, 1);
  EXPECT_EQ(inbox.close(), 0);
  EXPECT_EQ(withoutState.close(), 0);
  EXPECT_EQ(host.link.take(), (LinkCalls{{SendToAll, fromHex("04 0000000f 0007 0102030405060708")},
                                         {SendToAll, fromHex("05 0000000f 0007 0102030405060708")},
                                         {SendToAll, fromHex("12 0000000f 0007 0102030405060708")},
                                         {SendToAll, fromHex("12 0000000f 0102 0000000000000000")}}));
}

TEST(TierMessages, TheQueryTellsTheMembersConfiguration) {
  const kx::twb::cm::twbCMClientHandle node;
  // Each setting departs from the plain query, so that an entry written from the wrong field would
  // show. Entry 1 falls to 00 for totalOrder, entries 2 and 3 rise to 01 for the two flags, and
  // entries 4 and 5 become 02 for the filter mode and the manager node.
  TierHost host(asNewcomer, [&](PaxtTier& tier) {
    tier.totalOrder = false;
    tier.ordersOnlyWithLeaderState = tier.signalsLeaderEvent = true;
    tier.msg_filter_mode = VYR_TIER_MSG_FILTER_ENABLE;
    tier.arbitrator.agent = ArbitratorAgent{.managerNode = &node};
    tier.queryValue = 0xBEEF;
    tier.control.fastChannel = FastControlChannel{.streamId = {1, 2, 3, 4, 5, 6, 7, 8},
                                                  .values = {0x11, 0x12},
                                                  .port = 4051,
                                                  .endpointValues = {0x21, 0x22},
                                                  .addresses = {{{4, {10, 77, 0, 1}}, {16, {0xfd, 0x77}}}}};
  });
  step(host);
  // Entry 6 exists only with a fast channel, hence eight entries and not seven. Its 0x32 = 50
  // bytes are the stream id (8), two values (8), the port 4051 = 0x0fd3 (2), two more values (8)
  // and two addresses, each behind its own two-byte length (6 and 18). With its 4 bytes of head it
  // lifts the total from 44 to 98 = 0x62.
  const Bytes query = fromHex(
      "06 00000062 0008  0001 0001 00  0002 0001 01  0003 0001 01  0004 0001 02  0005 0001 02"
      "0006 0032 0102030405060708 00000011 00000012 0fd3 00000021 00000022"
      "          0004 0a4d0001  0010 fd770000000000000000000000000000"
      "0007 0002 beef  0008 0002 0001");
  EXPECT_EQ(host.link.take(), (LinkCalls{{SendToMember, query, "anna"}}));
  // Asking for synchronisation also leaves the channel marked, so the mark has to be looked at
  // after the step and not before.
  EXPECT_TRUE(host.tier.control.fastChannel->needsReset);
}

TEST(TierMessages, AnErrorFailsTheMemberThatIsBeingServedAndNothingLeavesOverALinkThatIsDown) {
  // memberServed is an index into members: 1 is bert, the member that the error is sent to, and
  // that is why its status changes as well.
  TierHost host(asLeader, [](PaxtTier& tier) { tier.sync.memberServed = 1; });
  const auto send = [&] {
    host.with(
        [&](TierHold& hold) { paxt_send_error_msg(host.tier, hold, SyncFailure::messagesMissing, "bert"); });
  };
  send();
  EXPECT_EQ(host.tier.members[1].status, MemberStatus::attemptFailed);
  CapturedLog log;
  // take() covers both sends and still finds one message: with the link terminated the second
  // attempt never reaches the link's operations and shows up only in the log, with reason 7 and
  // code -99.
  host.tier.link.state = LinkState::terminated;
  send();
  EXPECT_EQ(host.link.take(), (LinkCalls{{SendToMember, fromHex("32 00000007 0007"), "bert"}}));
  EXPECT_EQ(log.count("(hac_error=7) to tier member bert. The error code is -99."), 1);
}

// A control topic, and a plain receiver of it.
struct ControlTopic {
  Network network{2};
  Receiver receiver{&network[1], Multicast};
  Inbox inbox{receiver};
  Transmitter transmitter{&network[0], Multicast};
  Outlet outlet;

  explicit ControlTopic(const Change<vyrTxTopicParameters>& change = nullptr) : outlet(transmitter, change) {}
};

// Copies the bytes as they stand, so the number has the same bytes in memory on any byte order.
// "ABCDEFGH" thus appears in the expected message as 4142434445464748. At least eight bytes are
// needed.
std::uint64_t streamId(const Bytes& bytes) {
  std::uint64_t id;
  std::memcpy(&id, bytes.data(), sizeof id);
  return id;
}

TEST(TierMessages, TheControlStateNamesTheActiveStreamsThatCarryOrder) {
  ControlTopic control;
  TierHost host(asFollower, [&](PaxtTier& tier) {
    // The first handle is made by hand from 99, a topic that this test never creates, next to a
    // working one in slot 9. The states must arrive over the working one all the same.
    tier.control.sendsState = true;
    tier.control.transmitters[0] = vyrTxTopicHandle{99, control.transmitter.instance};
    tier.control.transmitters[9] = control.outlet.handle;
  });
  TierInbox plain(host, nullptr),
      ordered(host, nullptr, {.name = "other", .index = 9, .streamsCarryOrder = true});
  CapturedLog log;
  // This source doesn't carry order, so it is missing from the states that follow. The ordered
  // source gives a state with one stream, 19 = 0x13 bytes long, and its timeout gives one with
  // none, 11 = 0x0b bytes.
  plain.raise(VYR_NEW_SOURCE, 1);
  ordered.raise(VYR_NEW_SOURCE, streamId("ABCDEFGH"));
  ordered.raise(VYR_HEARTBEAT_TIMEOUT, streamId("ABCDEFGH"));
  ASSERT_TRUE(control.inbox.waitFor(2));
  EXPECT_EQ(control.inbox.data(), (std::vector{fromHex("64 00000013 0001 4142434445464748 00000000"),
                                               fromHex("64 0000000b 0000 00000000")}));
  EXPECT_EQ(logged(log, 13737), 2);

  // More than the buffer first holds.
  host.tier.control.mbuTopicPort = 4052;
  // 100 streams of 8 bytes, 7 bytes of head and 4 of port make 811 = 0x32b. A state goes out after
  // each new source, so the whole list is in the last of them; with the two from before that makes
  // 102 messages to wait for. The stream that timed out must not reappear at the front.
  Bytes many = fromHex("64 0000032b 0064");
  for (int stream = 1; stream <= 100; ++stream) {
    ordered.raise(VYR_NEW_SOURCE, streamId(u64(stream)));
    many += u64(stream);
  }
  ASSERT_TRUE(control.inbox.waitFor(102));
  EXPECT_EQ(control.inbox.data().back(), many + fromHex("00000fd4"));
}

TEST(TierMessages, ACheckpointTakesTheFastControlChannelWhenThereIsOne) {
  ControlTopic control;
  TierHost host(asLeader, [&](PaxtTier& tier) {
    tier.transmitterInstance = control.transmitter.instance;
    tier.settings.PAXTCheckpointIntervalMilli = 10000;
    tier.messageRate = 1000;
  });
  TierOutlet outlet(host, nullptr, [](vyrTxTopicParameters& p) { copyText(p.topic_name, "ab"); });
  // A reference, so the later expectation reads the value that the checkpoint has changed by then.
  const auto& period = kx::twb::tx::findInstance(control.transmitter.instance)->messageCountPeriod;
  EXPECT_EQ(period, 1000000u);

  // The words 0x0201 and 0x0403, as they stand in memory, add up to 0x0604.
  ASSERT_EQ(paxtTierCheckpointTest(&outlet.topic, nullptr, "\1\2\3\4", 4, 0x0A0B), 0);
  // The checksum is the complement of that sum: 0xffff - 0x0604 = 0xf9fb. The name is sent with
  // its closing zero, hence length 3 for "ab". The last field, 0x2710 = 10000, is the message
  // count period that the transmitter takes over as well.
  const Bytes checkpoint = fromHex("14 00000018 0003 616200 0000000000000a0b f9fb 00002710");
  EXPECT_EQ(host.link.take(), (LinkCalls{{SendCheckpoint, checkpoint}}));
  EXPECT_EQ(period, 10000u);

  // The same checkpoint is sent again from what the topic has kept. It has to come out byte for
  // byte the same on the channel, and the link must see nothing of it.
  host.tier.control.fastChannel = FastControlChannel{.topic = control.outlet.handle};
  paxt_send_cp_topic_t_msg(0, outlet.topic);
  ASSERT_TRUE(control.inbox.waitFor(1));
  EXPECT_EQ(control.inbox.data()[0], checkpoint);
  EXPECT_EQ(host.link.take(), LinkCalls{});
}

TEST(FastControlChannel, SubmitsAgainWhatIsTooLargeToGoWithoutWaiting) {
  ControlTopic control;
  TierHost host(asLeader, [&](PaxtTier& tier) {
    tier.control.fastChannel = FastControlChannel{.topic = control.outlet.handle};
  });
  // A topic's share of the pending queue, which the transmitter sets anew only when topics come or go.
  kx::twb::tx::findInstance(control.transmitter.instance)->memory.MaxPendingStreamPackets = 4;
  // Twenty packets' worth of data against a limit of four pending ones: the message can't be
  // queued in one go, so it arrives whole only if the submission is taken up again.
  const std::vector<std::uint8_t> large(20 * PacketSize, 'x');
  const auto send = [&](int* error) {
    return host.with([&](TierHold& hold) { return sendOnFastChannel(host.tier, hold, large, false, error); });
  };
  EXPECT_EQ(send(nullptr), 0);
  ASSERT_TRUE(control.inbox.waitFor(1));
  EXPECT_EQ(control.inbox.data()[0], Bytes(large.size(), 'x'));

  // A closed topic is an error that trying again can't cure, so the call has to end with -1 and
  // the code. The first send shows that the error pointer may be null.
  control.outlet.close();
  int error = 0;
  EXPECT_EQ(send(&error), -1);
  EXPECT_EQ(error, VYR_ERR_TOPIC_INVALID);
}

TEST(FastControlChannel, WaitsForTheOtherSynchronisedMembers) {
  ControlTopic control([](vyrTxTopicParameters& p) { p.feedback_mode = VYR_FEEDBACK_WAIT1_ACK; });
  TierHost host(asLeader, [&](PaxtTier& tier) {
    // -1 asks for the members to be counted. Of the four, anna is the member itself and the one in
    // stateSent is not far enough, which leaves bert and the one that is acknowledging: 2.
    tier.control.fastChannel = FastControlChannel{.topic = control.outlet.handle};
    tier.members.push_back({.status = MemberStatus::acknowledging});
    tier.members.push_back({.status = MemberStatus::stateSent});
  });
  const auto set = [&](std::int32_t count) {
    host.with([&](TierHold& hold) { paxt_fcc_set_nackers(host.tier, hold, count); });
    return host.tier.control.fastChannel->ackers;
  };
  // The hold ends with this line while the reference stays, so it may be read only as long as the
  // topic exists. It is not used after the outlet is closed below.
  const auto& waitsForNobody = kx::twb::tx::holdTopic(control.outlet.handle).topic->acks.ackersOff;
  EXPECT_EQ(set(-1), 2);
  EXPECT_FALSE(waitsForNobody);
  host.with([&](TierHold& hold) { paxt_stop_hac(host.tier, hold); });
  EXPECT_TRUE(waitsForNobody);

  control.outlet.close();
  CapturedLog log;
  // The given count of 3 can't be applied to a closed topic, so the channel is left with no ackers
  // and the failure is logged.
  EXPECT_EQ(set(3), 0);
  EXPECT_EQ(logged(log, 11353), 1);
}

// ---- Synchronisation ----

TEST(Synchronisation, GoesThroughItsFourSteps) {
  Told told;
  TierHost host(asNewcomer, told.listen());
  PaxtTier& tier = host.tier;
  TierInbox first(host, nullptr, {.topicId = 1}), second(host, nullptr, {"second", 3}),
      third(host, nullptr, {"third", 4});
  // Left over from an earlier time in step. The first step must clear it together with the topic
  // ids, or old numbers would be mixed with those of the leader's new map.
  tier.leaderState->lastOrderedId[1] = 9;

  step(host);
  EXPECT_EQ(host.link.take(), (LinkCalls{{SendToMember, plainQuery, "anna"}}));
  EXPECT_EQ(host.status(), MemberStatus::mapRequested);
  EXPECT_FALSE(tier.topicIds[1].inUse());
  EXPECT_EQ(std::pair(first.topic.topicId.load(), first.state()), std::pair(noTopicId, TopicState::none));
  EXPECT_EQ(tier.leaderState->lastOrderedId[1], 0u);

  // The leader's map, with a topic that the application has yet to create.
  tier.topicIds[9] = {9, 2};
  tier.topicIds[4] = {4, 3};
  tier.topicIds[5] = {5, 5000};
  step(host);
  EXPECT_EQ(host.status(), MemberStatus::mapReceived);
  EXPECT_EQ(host.link.take(), LinkCalls{});
  // Topic 5 now has a receiver, the third inbox, so the attempt can go on. As that topic is
  // leftOut, it gets no entry in the state.
  tier.topicIds[5].receiverIndex = 4;
  first.topic.firstId = 0x0102030405060708;
  second.topic.firstId = 77;
  third.topic.state = TopicState::leftOut;

  // Two entries of 10 bytes and 7 bytes of head make 27 = 0x1b. They are in the order of the topic
  // ids, not of the receivers: id 4 with 77 = 0x4d comes first, then id 9.
  const Bytes state = fromHex("0a 0000001b 0002  0004 000000000000004d  0009 0102030405060708");
  for (const auto& [call, before, after] :
       {std::tuple{LinkCall{SendToMember, syncMember, "anna"}, MemberStatus::mapReceived,
                   MemberStatus::syncRequested},
        {LinkCall{SendToMember, state, "carl"}, MemberStatus::syncRequested, MemberStatus::stateSent}}) {
    // The status may move only once the message is out. A refused send leaves it where it was, and
    // the next step sends the same message again, which is why the call is recorded twice. The
    // request goes to anna, the state to carl.
    host.link.fail(SendToMember, 1);
    step(host);
    EXPECT_EQ(host.status(), before);
    host.link.fail(SendToMember, 0);
    step(host);
    EXPECT_EQ(host.status(), after);
    EXPECT_EQ(host.link.take(), (LinkCalls{call, call}));
  }
  CapturedLog log;
  step(host);
  EXPECT_EQ(logged(log, 13698), 1);

  // The leaders accept.
  tier.to_leader = "anna";
  tier.synchronisedMembers = 1;
  tier.sync.recoveryTimedOut = true;
  tier.ownStatus() = MemberStatus::synchronised;
  EXPECT_EQ(host.statistics().role, 3u);
  // The second call sets the role that the member already has and must not tell the application
  // again. The callback is expected to report two synchronised members, while the tier's own count
  // remains 1, as the report below shows.
  for (int twice = 0; twice < 2; ++twice)
    host.with([&](TierHold& hold) { paxt_set_member_role(tier, hold, Role::synchronised); });
  EXPECT_EQ(told.lines(), Lines{"role of anna 2 3 2 2 1"});
  const vyrTierStatistics report = host.statistics();
  // One attempt is counted although two sends were refused on the way: a repeated step belongs to
  // the same attempt.
  EXPECT_EQ((std::vector{report.role, report.is_synchronized, report.sync_attempts, report.num_topics_r,
                         report.is_to_leader, report.num_active_members, report.num_sync_members}),
            (std::vector<std::uint32_t>{2, 1, 1, 3, 0, 2, 1}));
  EXPECT_STREQ(report.sync_leader, "anna");
  EXPECT_STREQ(report.paxtInstanceName, "tier0");
}

TEST(Synchronisation, AMissingReceiverEndsTheStepWithTheAttemptFailed) {
  for (const MemberStatus status : {MemberStatus::mapReceived, MemberStatus::syncRequested}) {
    TierHost host(asNewcomer);
    host.tier.ownStatus() = status;
    // Two topics lack a receiver, but a single error goes out, because the step ends at the first
    // one it finds.
    host.tier.topicIds[3] = {3, 8};
    host.tier.topicIds[4] = {4, 9};
    step(host);
    EXPECT_EQ(host.status(), MemberStatus::attemptFailed);
    EXPECT_EQ(host.link.take(), (LinkCalls{{SendToMember, receiverMissing, "anna"}}));
  }
}

TEST(Synchronisation, IsRepeatedByTheTimerUpToTheLimitAndThenEndsForGood) {
  Told told;
  TierHost host(asNewcomer, told.listen());
  host.tier.sync.attemptLimit = 3;
  host.tier.sync.retryDelayMilli = 30;
  step(host);
  LinkCalls expected;
  for (int attempt = 1; attempt <= 3; ++attempt) {
    ASSERT_TRUE(eventually([&] { return host.status() == MemberStatus::mapRequested; }));
    EXPECT_EQ(host.statistics().sync_attempts, static_cast<std::uint32_t>(attempt));
    // Each attempt begins by clearing the map, so the topic without a receiver has to be put there
    // anew to make this attempt fail too. The next query then comes from the timer, 30 ms later,
    // without a call from here.
    host.with([&] { host.tier.topicIds[3] = {3, 8}; });
    step(host);
    expected.insert(expected.end(),
                    {{SendToMember, plainQuery, "anna"}, {SendToMember, receiverMissing, "anna"}});
  }
  expected.push_back({Terminate});
  EXPECT_EQ(host.link.take(), expected);
  // The third failure reaches the limit. It is told like the others and is then followed by the
  // change to role 4 and the status; the link is terminated once, after the last error message.
  EXPECT_EQ(told.lines(),
            (Lines{"failure 2", "failure 2", "failure 2", "role of none 4 3 0 0 0", "status 4 2"}));
  EXPECT_EQ(host.status(), MemberStatus::none);
  EXPECT_EQ(host.tier.link.state, LinkState::terminated);
  EXPECT_EQ(host.statistics().role, 4u);

  // Some further cycles of the timer give a leftover repeat the time to show itself; no task may
  // remain.
  const std::uint32_t cycles = host.tier.timer.cycles;
  ASSERT_TRUE(eventually([&] { return host.tier.timer.cycles > cycles + 2; }));
  EXPECT_EQ(host.tier.timer.activeTasks, 0);
}

TEST(Synchronisation, AFatalReasonEndsTheFirstAttemptAndEmptiesTheIntraTierTopics) {
  TierHost host(asNewcomer, [](PaxtTier& tier) {
    tier.intraTierPool = kx::twb::bpool_create({.bufferSize = sizeof(vyrPacket), .capacity = 4});
  });
  TierInbox intraTier(host, nullptr, {.index = 1});
  step(host);
  host.link.take();
  // One packet comes from malloc and one from the pool, told apart by the flag. Each has to go
  // back where it came from, so the pool ends with one idle buffer, not two.
  for (const std::uint32_t flags : {0u, std::uint32_t{VYR_PACKET_POOLED}}) {
    auto* packet =
        new (flags != 0 ? bpool_get(*host.tier.intraTierPool) : malloc(sizeof(vyrPacket))) vyrPacket{};
    packet->flags = flags;
    ASSERT_TRUE(intraTier.topic.pending->packets.push(packet));
  }
  intraTier.topic.lastId = 2;

  // The leader is not told, so Terminate is the one call on the link. A fatal reason skips the
  // repeats that another reason would be given.
  failAttempt(host, SyncFailure::fatal, {.tellLeader = false});
  EXPECT_EQ(host.link.take(), LinkCalls{{Terminate}});
  EXPECT_EQ(host.tier.role, Role::failed);
  EXPECT_EQ(bpool_counts(*host.tier.intraTierPool).idle, 1);
  EXPECT_EQ(intraTier.statistics().pending_messages + intraTier.statistics().last_msg_id, 0u);
}

TEST(Synchronisation, WakesTheSubmittersWhileItWaitsForTheOrderProcessor) {
  const Network network(1);
  Transmitter transmitter(&network[0], Multicast);
  TierHost host(asNewcomer);
  TierOutlet outlet(host, &transmitter);
  auto& pending = kx::twb::tx::holdTopic(outlet.topic.handle).topic->pending;
  OrderProcessor& processor = host.tier.orderProcessor;
  processor.busy = true;

  auto attempt = std::async(std::launch::async, [&] { step(host); });
  // EXPECT and not ASSERT: leaving the test here would destroy the future, whose destructor waits
  // for the step, and the step would go on waiting for a processor that stays busy.
  EXPECT_TRUE(eventually([&] {
    const std::lock_guard hold(pending.lock);
    return pending.woken;
  }));
  {
    const std::lock_guard hold(processor.lock);
    // Nobody is notified, so the waiting step has to notice the change by looking again.
    processor.busy = false;
  }
  attempt.get();
  EXPECT_EQ(host.status(), MemberStatus::mapRequested);
}

// ---- Falling out of step ----

// Holds the leadership, and gives it up with this result.
struct Agent {
  int result = 0;
  int calls = 0;
  PaxtTier* tier = nullptr;

  // Puts the arbitrator in the one condition from which a release can begin: running and holding.
  // The tier keeps this object's address, so an Agent is declared before the host.
  void attach(PaxtTier& given) {
    tier = &given;
    tier->arbitrator.agent = ArbitratorAgent{giveUp, this};
    tier->arbitrator.run = ArbitratorRun::running;
    tier->arbitrator.state = ArbitratorState::holding;
  }
  static int giveUp(void* agent) {
    Agent& self = *static_cast<Agent*>(agent);
    // Taking both locks shows that neither the section nor the arbitrator's own is held during the
    // call; otherwise it would hang.
    const std::scoped_lock bothAreFree(self.tier->section, self.tier->arbitrator.section);
    ++self.calls;
    return self.result;
  }
};

TEST(OutOfStep, ALeaderGivesTheLeadershipUpAndTerminates) {
  const struct {
    std::int32_t synchronised;
    bool mayReturn;
    Lines told;
  } cases[] = {
      {2, false, {"role of anna 3 2 2 2 0"}},
      {1, true, {"role of anna 3 2 2 1 0"}},
      {1, false, {"role of none 4 2 0 0 0", "status 4 2"}},
  };
  for (const auto& one : cases) {
    Told told;
    Agent agent;
    TierHost host(asLeader, told.listen());
    PaxtTier& tier = host.tier;
    agent.attach(tier);
    tier.synchronisedMembers = one.synchronised;
    tier.sync.lastLeaderMayReturn = one.mayReturn;
    tier.signalsLeaderEvent = true;

    failAttempt(host, SyncFailure::messagesMissing);
    EXPECT_EQ(told.lines(), one.told);
    EXPECT_EQ(std::pair(agent.calls, tier.arbitrator.state), std::pair(1, ArbitratorState::released));
    EXPECT_EQ(host.link.take(), LinkCalls{{Terminate}});
    EXPECT_EQ(tier.sync.restartWanted, one.told.size() == 1);
    EXPECT_TRUE(tier.leaderEvent.pending && tier.wakeUp.pending);
    EXPECT_EQ(std::pair(tier.toLeaderStatus, tier.to_leader),
              std::pair(LeaderStatus::follower, std::string()));

    // The link is terminated once more, but the agent is not asked again, since the leadership is
    // no longer held.
    failAttempt(host, SyncFailure::messagesMissing);
    EXPECT_EQ(host.link.take(), LinkCalls{{Terminate}});
    EXPECT_EQ(agent.calls, 1);
  }
}

TEST(OutOfStep, AFollowerThatMissesOrderedMessagesOnAPausedTopicLeavesWithoutTerminating) {
  for (const std::uint64_t ordered : {5, 6}) {
    TierHost host(asFollower);
    TierInbox inbox(host, nullptr, {.topicId = 7});
    inbox.topic.lastId = 5;
    // The inbox has received up to 5. If 5 is also the last ordered message, nothing is missing
    // and the pause is harmless; with 6 ordered, one message can no longer come from the paused
    // topic, and the member leaves.
    host.tier.leaderState->lastOrderedId[7] = ordered;
    inbox.raise(VYR_NEW_SOURCE, 1);
    inbox.raise(VYR_HEARTBEAT_TIMEOUT, 1);
    EXPECT_EQ(host.link.take(), ordered > 5 ? LinkCalls{{LeaveSynchronisation}} : LinkCalls{});
    EXPECT_EQ(host.status(), ordered > 5 ? MemberStatus::outOfSync : MemberStatus::synchronised);
  }
}

TEST(Leadership, AReleaseThatFailsOrCannotBeginIsNoSuccess) {
  const kx::twb::cm::twbCMClientHandle noNode;
  const struct {
    Change<Arbitrator> change;
    int result, message;
    ArbitratorState after;
  } cases[] = {
      {[](Arbitrator&) {}, -1, 11005, ArbitratorState::failed},
      {[&](Arbitrator& a) { a.agent = ArbitratorAgent{.managerNode = &noNode}; }, -1, 11005,
       ArbitratorState::failed},
      {[](Arbitrator& a) { a.run = ArbitratorRun::stopping; }, -1, 11442, ArbitratorState::holding},
      {[](Arbitrator& a) { a.state = ArbitratorState::requesting; }, -1, 11443, ArbitratorState::requesting},
  };
  for (const auto& [change, result, message, after] : cases) {
    Agent agent{.result = 17};
    TierHost host(asLeader);
    agent.attach(host.tier);
    change(host.tier.arbitrator);
    CapturedLog log;
    EXPECT_EQ(paxt_giveup_leadership(host.tier), result);
    EXPECT_EQ(logged(log, message), 1) << message;
    EXPECT_EQ(host.tier.arbitrator.state, after);
  }
}

}  // namespace
}  // namespace tiers
