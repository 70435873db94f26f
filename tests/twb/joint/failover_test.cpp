// A primary and its backup, which packs and drops as it likes.
#include <atomic>

#include "tests/twb/joint/inside.h"
#include "tests/twb/joint/series.h"

namespace joint {
namespace {

struct Backup {
  const char* name;
  int reliability, feedback;
};
void PrintTo(const Backup& backup, std::ostream* stream) {
  *stream << backup.name;
}

class FailoverTo : public testing::TestWithParam<Backup> {};
INSTANTIATE_TEST_SUITE_P(Joint, FailoverTo,
                         testing::Values(Backup{"Plain", VYR_RELIABLE_FAILOVER_BU, VYR_FEEDBACK_NAK},
                                         Backup{"Replaying", VYR_RELIABLE_FAILOVER_BU_RPLY,
                                                VYR_FEEDBACK_WAIT1_ACK}),
                         NameOfCase());

// The change holds its arguments by value, so it can be applied long after this returns, or from
// within another change as Pair does for the primary.
Change<vyrTxTopicParameters> as(int reliability, int feedback) {
  return [=](vyrTxTopicParameters& topic) {
    topic.reliability = reliability;
    topic.feedback_mode = feedback;
    topic.ack_interval_milli = 20;
    if (feedback != VYR_FEEDBACK_NAK) topic.history_size_packets = 1;  // besides what is not acknowledged
  };
}

// One stream may well have lost packets whose messages came by the other.
void expectAll(const Series& sent, const Inbox& inbox) {
  // The outcome of the wait is not looked at, since the comparison after it fails on whatever is
  // missing then.
  inbox.waitFor(sent.size());
  EXPECT_TRUE(same(inbox.data(), sent));
  EXPECT_EQ(inbox.events.count(VYR_MESSAGE_LOSS), 0);
}

// A topic on host 2 hears a primary on host 0 and its backup on host 1.
struct Pair {
  explicit Pair(const Backup& kind, const Keys& keys = {}, int primaryTimeout = 120000)
      : receiver(&network[2], Multicast, keys),
        primary(doomed,
                [=](vyrTxTopicParameters& topic) {
                  as(VYR_RELIABLE_FAILOVER_PRIM, VYR_FEEDBACK_NAK)(topic);
                  topic.heartbeat_timeout_milli = primaryTimeout;
                }),
        backup(heir, as(kind.reliability, kind.feedback)) {}

  void submit(const Series& messages) {
    primary.submit(messages);
    backup.submit(messages);
  }
  void silencePrimary() {
    // The primary goes on running; its packets are lost on the way. This rule takes the place of
    // the test's former one, so other losses end here.
    network.wire().setRule([](const Crossing& crossing) { return crossing.from == 0 ? Drop : Pass; });
  }
  void takeOver() const { setReliability(backup.handle, VYR_RELIABLE_FAILOVER_PRIM); }

  // Construction follows this order: the hosts exist before whatever runs on them, the inbox
  // listens before a transmitter starts, and the outlets come last because they are made from
  // doomed and heir. Destruction runs the other way.
  Network network{3};
  Receiver receiver;
  const Inbox inbox{receiver, [](auto& topic) { topic.reliability_level = VYR_RELIABLE_FAILOVER; }};
  Transmitter doomed{&network[0], Multicast}, heir{&network[1], Multicast};
  Outlet primary, backup;
};

TEST_P(FailoverTo, LosesNotEvenTheMessageInWhichThePrimaryDied) {
  Pair pair(GetParam());
  Wire& wire = pair.network.wire();
  const Rule rough = roughWire(1);
  wire.setRule(rough);
  Series sent = ofOneSize(200, 300);
  std::uint32_t last = 0;
  for (const Bytes& message : sent) {
    last = pair.primary.submit(message);
    pair.backup.submit(message);
  }
  ASSERT_TRUE(pair.inbox.waitFor(sent.size()));

  // In about 150 pieces.
  sent.push_back(numberedMessage(200, 200000));
  wire.setRule([=, dead = false](const Crossing& crossing) mutable {
    // Once true, dead stays true. If last were 100, ODATA 171 would be the first to set it, so the
    // primary falls silent for good about half way through the 150 pieces, while host 1 keeps its
    // rough wire.
    dead |= crossing.from == 0 && crossing.type == Type::odata && crossing.sequence > last + 70;
    return dead && crossing.from == 0 ? Drop : rough(crossing);
  });
  pair.submit({sent.back()});
  if (GetParam().feedback == VYR_FEEDBACK_WAIT1_ACK) {
    const std::size_t acks = wire.count(Type::ack);
    ASSERT_TRUE(eventually([&] { return wire.count(Type::ack) > acks + 10; }));
  }

  pair.takeOver();
  // Numbers 201 to 300, which follow the 200 small messages 0 to 199 and the big one, 200.
  for (const Bytes& message : ofOneSize(100, 300, 201)) {
    pair.backup.submit(message);
    sent.push_back(message);
  }
  expectAll(sent, pair.inbox);
}

TEST_P(FailoverTo, BringsWhatThePrimaryHasNotSentThoughNothingNewIsSubmitted) {
  Pair pair(GetParam());
  Series sent = ofOneSize(100);
  pair.submit(sent);
  ASSERT_TRUE(pair.inbox.waitFor(sent.size()));

  pair.silencePrimary();
  for (const Bytes& message : ofOneSize(350, AloneInAPacket, sent.size())) {
    pair.backup.submit(message);
    sent.push_back(message);
  }
  // With one message to a packet, the lead reaches 450 when the backup has put everything through
  // its window. After that no submit can push the messages out, so the take-over itself must.
  ASSERT_TRUE(eventually([&] { return pair.backup.statistics().txw_lead == std::ssize(sent); }));
  pair.takeOver();
  expectAll(sent, pair.inbox);
}

// By then the receiver would long have given up what a live primary does not repair.
TEST_P(FailoverTo, FillsTheHoleThatThePrimaryLeftHoweverLateItTakesOver) {
  constexpr int retries = 20;  // which take longer than a fifth of the time-out
  Pair pair(GetParam(), {"NACKRETRIESNCF=20"}, 1000);
  Wire& wire = pair.network.wire();
  // Packet 11 holds message 10, as numbers start at 0 and sequences at 1. Messages 0 to 9 get
  // through and the rest wait behind the hole.
  wire.setRule(dropAll(Type::rdata, dropOnce(Type::odata, {11})));
  const Series sent = ofOneSize(20);
  pair.submit(sent);
  ASSERT_TRUE(pair.inbox.waitFor(10));
  ASSERT_TRUE(wire.waitFor(Type::odata, 20));

  pair.silencePrimary();
  const std::size_t naks = wire.count(Type::nak);
  // Ends after more than 40 further NAKs or at a delivery that comes too early, which the next
  // line then reports.
  eventually([&] { return wire.count(Type::nak) > naks + 2 * retries || pair.inbox.count() > 10; });
  EXPECT_EQ(pair.inbox.count(), 10);
  pair.takeOver();
  expectAll(sent, pair.inbox);
}

class ChangingRoles : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(Joint, ChangingRoles, testing::Values(1, 7, 11));

// Each time, the primary falls silent among its messages, and comes back as the backup.
TEST_P(ChangingRoles, LoseNothing) {
  constexpr int rounds = 6;
  Garbage random(GetParam());
  Network network(3);
  std::atomic<int> silent = -1;
  network.wire().setRule([&, rough = roughWire(GetParam())](const Crossing& crossing) {
    return crossing.from == silent ? Drop : rough(crossing);
  });
  Receiver receiver(&network[2], Multicast);
  const Inbox inbox(receiver, [](auto& topic) { topic.reliability_level = VYR_RELIABLE_FAILOVER; });
  Transmitter one(&network[0], Multicast), two(&network[1], Multicast);
  Outlet ofOne(one, as(VYR_RELIABLE_FAILOVER_PRIM, VYR_FEEDBACK_NAK));
  Outlet ofTwo(two, as(VYR_RELIABLE_FAILOVER_BU, VYR_FEEDBACK_NAK));
  Outlet* const outlets[] = {&ofOne, &ofTwo};

  Series sent;
  const auto submit = [&](std::size_t size) {
    sent.push_back(numberedMessage(sent.size(), size));
    for (Outlet* outlet : outlets) outlet->submit(sent.back());
  };
  submit(8);
  ASSERT_TRUE(inbox.waitFor(1));
  for (int round = 0; round < rounds; ++round) {
    const int primary = round % 2;
    // From 20 to 219 messages, and the primary is cut off just before the one at place last is
    // submitted. With a count of 50 that is anywhere from the first to the fiftieth.
    const std::uint64_t count = 20 + random.below(200), last = random.below(count);
    for (std::uint64_t number = 0; number < count; ++number) {
      if (number == last) silent = primary;
      submit(random.below(30) == 0 ? 20000 : 8 + random.below(600));
    }
    Outlet& heir = *outlets[1 - primary];
    // Nothing is left to be sent then, or submitted until all has come.
    const bool isQuiet = random.below(2) == 0;
    ASSERT_TRUE(!isQuiet || eventually([&] { return heir.statistics().messages_sent == sent.size(); }));
    // The heir is promoted and the old primary demoted while that one is still silent; lifting the
    // silence earlier would let the receiver hear two primaries.
    setReliability(heir.handle, VYR_RELIABLE_FAILOVER_PRIM);
    setReliability(outlets[primary]->handle, VYR_RELIABLE_FAILOVER_BU);
    silent = -1;
    // A round that is not quiet goes on with messages still under way; expectAll settles their
    // account at the end.
    ASSERT_TRUE(!isQuiet || inbox.waitFor(sent.size())) << "in round " << round;
  }
  expectAll(sent, inbox);
}

}  // namespace
}  // namespace joint
