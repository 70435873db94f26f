// Which publications a subscription gets, and what becomes of those that nobody takes.
#include <kxclient/kxi.h>

#include <algorithm>

#include "tests/client/multicast/site.h"

namespace site {
namespace {

// ---- Wildcards ----

struct Filter {
  // Names the subscription in the commands to the application, so it must be unique within
  // filters.
  const char* name;
  const char* topic;
};
// All three match sport/tennis/final, the first two match sport/golf/final, and only the first
// matches sport/news. The tests below rely on these differences.
constexpr Filter filters[] = {{"all", "sport/#"}, {"finals", "sport/+/final"}, {"one", "sport/tennis/final"}};

std::string subscribeTo(const Filter& filter) {
  return line("subscribe", filter.name, filter.topic);
}

using Wildcards = Site;

// The library gives the stream to the subscription that is there when it begins.
TEST_F(Wildcards, EachSubscriptionGetsEveryMatchingMessageOnce) {
  Application publisher(*this, 1);
  // Each filter takes its turn at being there first, with a fresh subscriber each time. The
  // publisher stays, and closes its topics at the end of a round so that the next one opens them
  // anew.
  for (const Filter& early : filters) {
    SCOPED_TRACE(early.topic);
    Application subscriber(*this, 2);
    ASSERT_EQ(subscriber(subscribeTo(early)), "done");
    ASSERT_EQ(publisher("open tennis sport/tennis/final"), "done");
    ASSERT_EQ(publisher("put tennis first"), "done");
    // Having the message proves that the stream has begun with the early subscription alone,
    // before the others join.
    ASSERT_EQ(subscriber(line("get", early.name)), "first");
    for (const Filter& late : filters)
      ASSERT_EQ(&late == &early ? "done" : subscriber(subscribeTo(late)), "done");

    ASSERT_EQ(publisher("publish tennis 0 50"), "done");
    // The later subscriptions start at 0 because the message "first" went out before they existed.
    for (const Filter& filter : filters)
      EXPECT_EQ(subscriber(line("receive", filter.name, "0 50 topic=sport/tennis/final")), "done");

    ASSERT_EQ(publisher("open golf sport/golf/final"), "done");
    ASSERT_EQ(publisher("put golf hole"), "done");
    EXPECT_EQ(subscriber("get all KXTopicString"), "hole sport/golf/final");
    EXPECT_EQ(subscriber("get finals KXTopicString"), "hole sport/golf/final");
    ASSERT_EQ(publisher("open news sport/news"), "done");
    ASSERT_EQ(publisher("put news rain"), "done");
    EXPECT_EQ(subscriber("get all KXTopicString"), "rain sport/news");
    // Everything expected has been taken by now, so a message found here would be a duplicate or
    // one that does not match, such as sport/news for "finals".
    for (const Filter& filter : filters) EXPECT_EQ(subscriber(line("get", filter.name, "wait=0")), "2, 2033");
    for (const char* topic : {"tennis", "golf", "news"}) EXPECT_EQ(publisher(line("close", topic)), "done");
  }
}

// The subscription that received the stream first leaves first, and the next one follows while the
// publisher is still busy. The last must get all 1,000 messages nonetheless.
TEST_F(Wildcards, ClosingOneWhileMessagesFlowCostsTheOthersNone) {
  Application publisher(*this, 1);
  ASSERT_EQ(publisher("open p sport/tennis/final"), "done");
  for (const Filter& owner : filters) {
    SCOPED_TRACE(owner.topic);
    Application subscriber(*this, 2);
    // Taken before the first subscribe, so that the comparison at the end of the round finds any
    // socket left open.
    const int sockets = subscriber.sockets();
    ASSERT_EQ(subscriber(subscribeTo(owner)), "done");
    ASSERT_EQ(publisher("put p first"), "done");
    ASSERT_EQ(subscriber(line("get", owner.name)), "first");
    std::vector<Filter> others;
    // Compares addresses, which works because owner and other both refer to elements of filters.
    // The two that remain keep their order: for "finals" they are "all" and "one".
    std::ranges::copy_if(filters, std::back_inserter(others), [&](auto& other) { return &other != &owner; });
    for (const Filter& other : others) ASSERT_EQ(subscriber(subscribeTo(other)), "done");

    // Only begun, since the subscriptions have to be closed while this is running. Its answer is
    // collected after the last message has arrived.
    publisher.begin("publish p 0 1000 pause=200");
    EXPECT_EQ(subscriber(line("receive", owner.name, "0 100")), "done");
    EXPECT_EQ(subscriber(line("unsubscribe", owner.name)), "done");
    // Message 0 is expected although the owner is gone: what was received before its close has to
    // remain in this queue.
    EXPECT_EQ(subscriber(line("receive", others[0].name, "0 300")), "done");
    EXPECT_EQ(subscriber(line("unsubscribe", others[0].name)), "done");
    EXPECT_EQ(subscriber(line("receive", others[1].name, "0 1000")), "done");
    EXPECT_EQ(publisher.answer(), "done");

    // The topic that has kept the stream for the others serves a subscription again.
    ASSERT_EQ(subscriber(line("subscribe again", owner.topic)), "done");
    ASSERT_EQ(publisher("put p last"), "done");
    EXPECT_EQ(subscriber("get again"), "last");
    EXPECT_EQ(subscriber(line("get", others[1].name)), "last");
    EXPECT_EQ(subscriber("unsubscribe again"), "done");
    EXPECT_EQ(subscriber(line("unsubscribe", others[1].name)), "done");
    EXPECT_EQ(subscriber.sockets(), sockets);
  }
}

// ---- One topic ----

class Subscriptions : public Site {
 protected:
  Application publisher{*this, 1}, subscriber{*this, 2};
};

TEST_F(Subscriptions, EachHasItsOwnPropertyControl) {
  constexpr std::int32_t compat = -2, all = -1;
  // Counts for the next open or subscribe, so it is called right before each one whose value
  // matters.
  const auto control = [this](std::int32_t value) {
    define([value](auto& definition) { definition.propertyControl = value; });
  };
  // Both orders are tried, so that each value is once that of the earlier subscription, and each
  // meets a publisher with either value.
  for (const auto& [first, second] : {std::pair(all, compat), {compat, all}}) {
    SCOPED_TRACE(first);
    control(first);
    ASSERT_EQ(subscriber("subscribe first sport/#"), "done");
    control(second);
    ASSERT_EQ(subscriber("subscribe second sport/tennis/#"), "done");
    // Both topics match both subscriptions. Each has a publisher of its own setting, and the
    // numbers start at 0 again with every open.
    for (const auto& [published, topic] :
         {std::pair(all, "sport/tennis/all"), {compat, "sport/tennis/compat"}}) {
      control(published);
      ASSERT_EQ(publisher(line("open p", topic)), "done");
      EXPECT_EQ(publisher("publish p 0 10"), "done");
      for (const char* name : {"first", "second"})
        EXPECT_EQ(subscriber(line("receive", name, "0 10")), "done") << name << " " << topic;
      EXPECT_EQ(publisher("close p"), "done");
    }
    for (const char* name : {"first", "second"}) EXPECT_EQ(subscriber(line("unsubscribe", name)), "done");
  }
}

TEST_F(Subscriptions, EachHasItsOwnSelector) {
  // The 10 digits of the name and 38 zeros make 48, the 24 bytes of a message identifier.
  const std::string identifier = "ID:6d61746368" + std::string(38, '0');  // "match"
  ASSERT_EQ(subscriber("subscribe red sport/tennis \"selector=colour = 'red'\""), "done");
  ASSERT_EQ(subscriber("subscribe match sport/tennis \"selector=JMSMessageID = '" + identifier + "'\""),
            "done");
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  // Two of the six match each selector: "red" and "both" the first, "match" and "both" the second.
  // "plain" has neither a colour nor a chosen identifier and reaches nobody.
  for (const char* message :
       {"plain", "blue property=colour value=blue", "red property=colour value=red", "match msgid=match",
        "other msgid=other", "both msgid=match property=colour value=red"})
    ASSERT_EQ(publisher(line("put p", message)), "done");

  for (const char* name : {"red", "match"}) {
    // Each subscription is named after the first message that it should get.
    EXPECT_EQ(subscriber(line("get", name)), name);
    EXPECT_EQ(subscriber(line("get", name)), "both");
    EXPECT_EQ(subscriber(line("get", name, "wait=0")), "2, 2033");
  }
}

TEST_F(Subscriptions, TheNamesThatTheSubscriberSetsAreNotTakenFromThePublisher) {
  ASSERT_EQ(subscriber("subscribe with sport/tennis userdata=mine"), "done");
  ASSERT_EQ(subscriber("subscribe without sport/tennis"), "done");
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  // The publisher puts a property of the same name into the message with the value "old". Each
  // subscriber must see the topic and its own user data instead, and the one without user data
  // gets 2471, not the publisher's value.
  for (const char* name : {"property=KXTopicString", "property=KXSubUserData"}) {
    ASSERT_EQ(publisher(line("put p again", name, "value=old")), "done");
    EXPECT_EQ(subscriber("get with KXTopicString KXSubUserData"), "again sport/tennis mine");
    EXPECT_EQ(subscriber("get without KXTopicString KXSubUserData"), "again sport/tennis <2471>");
  }
  ASSERT_EQ(publisher("put p again property=KXPubOptions value=old"), "done");
  EXPECT_EQ(subscriber("get with KXPubOptions"), "again <2471>");
}

TEST_F(Subscriptions, AGetThatSaysNothingOfPropertiesFindsThemBeforeTheData) {
  ASSERT_EQ(subscriber("subscribe s sport/tennis"), "done");
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  ASSERT_EQ(publisher("put p text"), "done");
  const std::string message = subscriber("get-plain s");
  // The data alone would start with "text". Here the header comes first, with the topic in it, and
  // the data ends the message.
  EXPECT_TRUE(message.starts_with(KXFMT_RF_HEADER_2)) << message;
  EXPECT_NE(message.find("sport/tennis"), message.npos);
  EXPECT_TRUE(message.ends_with("text"));
}

TEST_F(Subscriptions, ALateSubscriberGetsTheHistory) {
  // Must be set before the open, since a definition does not reach handles that are open already.
  define([](auto& definition) { definition.lateJoin = 1; });
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  ASSERT_EQ(publisher("publish p 0 1000"), "done");
  ASSERT_EQ(subscriber("subscribe s sport/tennis"), "done");
  EXPECT_EQ(subscriber("receive s 0 1000"), "done");
  // The history must come once: nothing may be left after the 1,000 messages.
  EXPECT_EQ(subscriber("get s wait=0"), "2, 2033");
}

TEST_F(Subscriptions, ASlowSubscriberKeepsTheNewest) {
  // The limit of 100 kilobytes is 102,400 bytes, and each message counts as 364 + 100 = 464. That
  // makes room for 220, as 221 would need 102,544, so 780 are discarded.
  constexpr int published = 1000, kept = 100 * 1024 / (364 + 100);
  // The same keys as in statistics_test.cpp, where 0x34 is called Got.
  constexpr int accepted = 0x32, discarded = 0x33, delivered = 0x34;
  define([](auto& definition) { definition.statisticsInterval = 1; });
  Application slow(*this, 2, {.maximumSize = 100});
  ASSERT_EQ(slow("subscribe s sport/tennis"), "done");
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  ASSERT_EQ(publisher(line("publish p 0", published, "size=100")), "done");

  standin::StatisticsRun last;
  // Leaves the run that satisfied it in last, so the checks that follow read other items of the
  // same report. The test for contains is needed while last is still empty.
  const auto reports = [&](int item, std::uint64_t value) {
    return harness::eventually([&] {
      for (const auto& run : queueManager->statistics())
        if (!run.isPublisher) last = run;
      return last.items.contains(item) && last.items.at(item) == value;
    });
  };
  // Nothing is taken from the queue before all messages have been accepted; otherwise there would
  // be room for more than 220 of them in all.
  ASSERT_TRUE(reports(accepted, published));
  EXPECT_EQ(slow("inquire s 3"), line("done", kept));
  EXPECT_EQ(last.items.at(discarded), published - kept);
  // Starts at number 780, which shows that the oldest were dropped and the newest kept, in order.
  EXPECT_EQ(slow(line("receive s", published - kept, kept, "size=100")), "done");
  EXPECT_TRUE(reports(delivered, kept));

  // Without its queue it takes nothing any more.
  ASSERT_EQ(slow("close s"), "done");
  ASSERT_EQ(publisher("publish p 0 10"), "done");
  EXPECT_TRUE(reports(accepted, 0));
  EXPECT_EQ(last.items.at(discarded) + last.items.at(delivered), 0U);
  EXPECT_EQ(slow("unsubscribe s"), "done");
}

TEST_F(Subscriptions, MessagesThatAGetDoesNotWantDoNotProlongItsWait) {
  ASSERT_EQ(subscriber("subscribe s sport/tennis"), "done");
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  subscriber.begin("await s wanted 1000");
  // Puts a message that does not match over and over until the get gives up. If each one started
  // the wait of 1,000 milliseconds again, the get would not come to an end here.
  EXPECT_TRUE(
      harness::eventually([&] { return publisher("put p other") != "done" || subscriber.hasAnswer(); }));
  EXPECT_EQ(subscriber.answer(), "2, 2033");

  subscriber.begin("await s wanted 60000");
  ASSERT_EQ(publisher("put p other"), "done");
  ASSERT_EQ(publisher("put p this msgid=wanted"), "done");
  EXPECT_EQ(subscriber.answer(), "done");
  // The wanted message was taken from behind others, and those it passed over remain in the queue.
  EXPECT_EQ(subscriber("get s"), "other");
}

TEST_F(Subscriptions, OnlyTheDepthCanBeInquired) {
  ASSERT_EQ(subscriber("subscribe s sport/tennis"), "done");
  // Selector 3 is asked for twice and gets two values. With room for one, the answer becomes a
  // warning with the single value that fits.
  EXPECT_EQ(subscriber("inquire s 3 3"), "done 0 0");
  EXPECT_EQ(subscriber("inquire s 3 3 room=1"), "1, 2022 0");
  EXPECT_EQ(subscriber("inquire s 4"), "2, 2067");
  EXPECT_EQ(subscriber("put s text"), "2, 2039");
  // All of these answers, the refusals too, came from the client.
  EXPECT_EQ(queueManager->requests(standin::Step::inquire), 0);
}

TEST_F(Subscriptions, AQueueThatTheQueueManagerHasMadeIsGivenBack) {
  define([](auto& definition) { definition.makesManagedQueue = true; });
  ASSERT_EQ(subscriber("subscribe s sport/tennis"), "done");
  // Only the subscription is left at the queue manager; the handle of the queue that came with it
  // has been given back.
  EXPECT_EQ(queueManager->counters().handles, 1);
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  ASSERT_EQ(publisher("put p text"), "done");
  EXPECT_EQ(subscriber("get s"), "text");
  EXPECT_EQ(subscriber("unsubscribe s"), "done");
  EXPECT_EQ(subscriber("close s"), "done");
  // This one is the publisher's. Neither the unsubscribe nor the close of s has left anything
  // behind.
  EXPECT_EQ(queueManager->counters().handles, 1);
}

// ---- Closes ----

TEST_F(Subscriptions, ACloseThatTheQueueManagerRefusesCanBeRepeated) {
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  ASSERT_EQ(subscriber("subscribe s sport/tennis"), "done");
  // Covers the next two closes, that of p and that of the subscription, so the repeated ones get
  // through.
  queueManager->failNext(standin::Step::close, {.times = 2, .result = {{KXCC_FAILED, 2035}}});
  EXPECT_EQ(publisher("close p"), "2, 2035");
  EXPECT_EQ(subscriber("unsubscribe s"), "2, 2035");
  // The refused close has already ended the handle for puts, though it can still be closed.
  EXPECT_EQ(publisher("put p text"), "2, 2019");
  EXPECT_EQ(publisher("close p"), "done");
  EXPECT_EQ(subscriber("close s"), "done");
  EXPECT_EQ(subscriber("unsubscribe s"), "done");
  EXPECT_EQ(queueManager->counters().handles, 0);
}

TEST_F(Subscriptions, ThreadsComeAndGoWhilePublicationsFlow) {
  define([](auto& definition) { definition.statisticsInterval = 1; });
  network.wire().stopRecording();
  // Counted before any handle exists, as the baseline for what must be gone at the end.
  const int sockets = subscriber.sockets(), threads = subscriber.threads();
  const int publishersSockets = publisher.sockets(), publishersThreads = publisher.threads();
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  subscriber.begin("come-and-go sport/tennis sport/# sport/+ threads=8 rounds=12");
  // Keeps publishing batches of 50 until the subscriber has finished its rounds, so that
  // subscriptions open and close in the middle of the stream. A failed publish ends the loop too,
  // and then the assertion fails.
  ASSERT_TRUE(harness::eventually(
      [&] { return publisher("publish p 0 50 pause=200") != "done" || subscriber.hasAnswer(); }));
  EXPECT_EQ(subscriber.answer(), "done");
  EXPECT_EQ(publisher("close p"), "done");

  // The thread of the statistics stays for a while.
  EXPECT_TRUE(harness::eventually([&] { return subscriber.sockets() == sockets; }));
  EXPECT_TRUE(harness::eventually([&] { return subscriber.threads() == threads + 1; }));
  // Needs no waiting, unlike the threads: the close of p has been answered, and the sockets must
  // be gone by then.
  EXPECT_EQ(publisher.sockets(), publishersSockets);
  EXPECT_TRUE(harness::eventually([&] { return publisher.threads() == publishersThreads + 1; }));
}

}  // namespace
}  // namespace site
