// Subscribes that must fail and leave nothing behind, and publications that no library would send.
#include <kxclient/kxi.h>

#include <bit>

#include "tests/client/multicast/site.h"
#include "tests/twb/harness/samples.h"
#include "tests/twb/harness/scripted_sender.h"

namespace site {
namespace {

using BadSubscriptions = Site;

TEST_F(BadSubscriptions, LeaveNoHandleAtEitherEnd) {
  // A case states only what it changes; the stanza is otherwise empty and the group is the usual
  // one. The first topic has 6 + 244 = 250 characters, one more than the longest that works in the
  // next test.
  const struct {
    std::string arguments;
    int reason;
    std::string stanza = {};
    std::string group = Group;
  } cases[] = {
      {"sport/" + std::string(244, 'x'), 2425},
      {"sport/tennis", 2563, "", "no address"},
      {"sport/tennis", 2563, "", ""},
      {"sport/tennis", 2563, "", std::string(64, '1')},
      {"sport/tennis", 2565, "Interface=nowhere9"},
      {"sport/tennis", 2564, "Protocol=IB"},
      {"sport/tennis", 2564, "RxReliability=TIER"},
      {"sport/tennis \"selector=colour = = 1\"", 2459},
      {"sport/tennis selector=x selectorlength=-5", 29465},
      {"sport/tennis noqueue=1", 2019},
  };
  for (const auto& bad : cases) {
    SCOPED_TRACE(line(bad.arguments, bad.stanza, bad.group));
    // Has to come before the subscribe, which is to meet the changed group.
    define([&](auto& definition) { definition.group = bad.group; });
    Application subscriber(*this, 1, {bad.stanza});
    // Counted once the application is connected, so the sockets of the connection itself are in
    // both counts and only those that a failed subscribe left open would show.
    const int sockets = subscriber.sockets();
    EXPECT_EQ(subscriber("subscribe s " + bad.arguments), line("2,", bad.reason));
    EXPECT_EQ(subscriber("handles s"), "-1 -1");
    EXPECT_EQ(queueManager->counters().handles, 0);
    EXPECT_EQ(subscriber.sockets(), sockets);
    // A failed subscribe must not harm the connection, which still has to end in good order.
    EXPECT_EQ(subscriber("disconnect"), "done");
  }
}

TEST_F(BadSubscriptions, AnEleventhPortLeavesTheOthersAtWork) {
  Application publisher(*this, 1), subscriber(*this, 2);
  const std::string longestTopic = "sport/" + std::string(243, 'x');
  ASSERT_EQ(publisher("open p " + longestTopic), "done");
  // Subscriptions 0 to 9 take ten different ports and succeed; number 10 would need an eleventh
  // and gets 2102. The publisher opened its topic before the port moved, so its message goes to
  // the first port, where subscription 0 listens.
  for (int number = 0; number <= 10; ++number) {
    define([&](auto& definition) { definition.port = Port + number; });
    EXPECT_EQ(subscriber(line("subscribe", number, longestTopic)), number < 10 ? "done" : "2, 2102");
  }
  // That fits ten subscriptions and the topic of the publisher; the failed subscribe adds nothing.
  EXPECT_EQ(queueManager->counters().handles, 11);
  ASSERT_EQ(publisher("put p text"), "done");
  EXPECT_EQ(subscriber("get 0"), "text");
  // Giving up one subscription frees its port, so the next subscribe fits again, with the
  // definition still at Port + 10.
  EXPECT_EQ(subscriber("unsubscribe 9"), "done");
  EXPECT_EQ(subscriber("subscribe 10 sport/tennis"), "done");
}

TEST_F(BadSubscriptions, AGroupNeedsItsFamilyInTheIpVersion) {
  // An IPv6 group. Without a setting neither a subscribe nor an open can use it, while
  // IPVersion=BOTH makes the same two calls work.
  define([](auto& definition) { definition.group = "ff15::1:2:3"; });
  Application narrow(*this, 1);
  EXPECT_EQ(narrow("subscribe s sport/tennis"), "2, 2102");
  EXPECT_EQ(narrow("open p sport/tennis"), "2, 2102");

  const Settings both{"IPVersion=BOTH"};
  Application publisher(*this, 1, both), subscriber(*this, 2, both);
  ASSERT_EQ(subscriber("subscribe s sport/tennis"), "done");
  ASSERT_EQ(publisher("open p sport/tennis"), "done");
  EXPECT_EQ(publisher("publish p 0 100"), "done");
  EXPECT_EQ(subscriber("receive s 0 100"), "done");
}

class ForeignPublications : public Site {
 protected:
  using Property = harness::Property;

  // The sender gets its format before the first packet is built. The source path message, which
  // announces the stream, goes out only after the subscribe, when somebody is there to hear it.
  void SetUp() override {
    sender.format = harness::Format::withProperties;
    sender.info.properties = true;
    ASSERT_EQ(subscriber("subscribe s sport/tennis userdata=mine"), "done");
    sender.send(sender.spm());
  }

  // The name stays empty, and the identifier is carried in 16 bits, where a negative one wraps:
  // -1007 travels as 64529.
  static Property identified(int identifier, Property::Kind kind, harness::Bytes value, int typeCode) {
    return {kind, "", value, static_cast<std::uint8_t>(typeCode), static_cast<std::uint16_t>(identifier)};
  }

  // The integers have more bits than their types hold. Type 5 keeps the low byte of 0x141, which
  // is 0x41 or A, and type 6 keeps 0x4243 of 0x14243, whose bytes read CB with the low one first.
  const std::vector<Property> sample{
      {Property::Kind::bytes, "colour", "red", 2},
      {Property::Kind::int32, "tiny", harness::u32(0x141), 5},
      {Property::Kind::int32, "short", harness::u32(0x14243), 6},
      {Property::Kind::real, "price", harness::u64(std::bit_cast<std::uint64_t>(1.5)), 9},
      identified(-1010, Property::Kind::bytes, std::string(24, 'i'), 1),
      identified(-1022, Property::Kind::bytes, "\xC3\xA9 a ", 2),
      identified(-1007, Property::Kind::bytes, "narrow", 2),
      identified(-1011, Property::Kind::bytes, "unknown", 2),
      identified(7, Property::Kind::bytes, "positive", 2),
      identified(-5, Property::Kind::bytes, "negative", 2),
      identified(-1500, Property::Kind::bytes, "beyond", 2),
  };

  Application subscriber{*this, 2};
  harness::ScriptedSender sender{network[1], harness::Carrier::udp, {Group, Port}, "sport/tennis"};
};

TEST_F(ForeignPublications, PropertiesWithoutANameGetOneFromTheirIdentifier) {
  // The made-up names carry the identifier, with an underscore for the minus: -1007 becomes
  // kx.KX_1007, -5 becomes kx.TWB_5 and 7 becomes kx.TWB7. The one for -1010 is expected to be no
  // property at all, hence <2471>.
  sender.send(sender.batch({propertyBlock(sample) + "text"}));
  EXPECT_EQ(subscriber("get s tiny short kx.KX_1007 kx.KX_1010 kx.KX_1011 kx.TWB7 kx.TWB_5 kx.TWB_1500"),
            "text A CB narrow <2471> unknown positive negative beyond");
}

TEST_F(ForeignPublications, ANameThatIsNoTextDropsTheMessageWhenPropertiesAreVerified) {
  // Set only while the verifier is made. The subscriber of the fixture already exists by then and
  // goes without it, so the two can be compared on the same packets.
  setenv("ZVT_VERIFY_PROPERTIES", "1", 1);
  Application verifier(*this, 2);
  unsetenv("ZVT_VERIFY_PROPERTIES");
  ASSERT_EQ(verifier("subscribe s sport/tennis"), "done");
  const harness::Bytes sound = propertyBlock(sample);
  // The bytes FF and FE cannot occur in UTF-8, so this name is no text in that encoding.
  const harness::Bytes unsound = harness::propertyBlock({{Property::Kind::bytes, "\xFF\xFE", "value", 2}});
  // The verifier subscribed after the announcement in SetUp, so the stream is announced once more.
  sender.send(sender.spm());
  // All three share one batch, to show that only the bad message is dropped and not its
  // neighbours.
  sender.send(sender.batch({sound + "first", unsound + "second", sound + "third"}));
  for (const char* text : {"first", "second", "third"}) EXPECT_EQ(subscriber("get s"), text);
  for (const char* text : {"first", "third"}) EXPECT_EQ(verifier("get s"), text);
}

TEST_F(ForeignPublications, MutatedPropertyBlocksNeverCrashASubscriber) {
  // The selector makes the library read the properties of each message to choose, so damaged
  // blocks meet that code as well as the plain subscription.
  ASSERT_EQ(subscriber("subscribe selected sport/tennis \"selector=colour LIKE 'r%' AND price > 1\""),
            "done");
  const harness::Bytes block = propertyBlock(sample);
  harness::Garbage garbage(16);
  for (int round = 0; round < 60; ++round) {
    for (int message = 0; message < 10; ++message) {
      // Every mutated content is sent twice, whole and in pieces, since the two reach the
      // subscriber in different ways. Over 60 rounds that makes 600 contents.
      const harness::Bytes content = garbage.mutated(block) + "data";
      sender.send(sender.batch({content}));
      sender.send(sender.pieces(content, 16 + garbage.below(100)));
    }
    const std::string good = "good" + std::to_string(round);
    // Uses the sound block, with colour red and price 1.5, so that it passes the selector as well.
    // If either subscription had stopped working, its skip-to would end in a failure.
    sender.send(sender.batch({block + good}));
    ASSERT_EQ(subscriber("skip-to s " + good), "done");
    ASSERT_EQ(subscriber("skip-to selected " + good), "done");
  }
}

}  // namespace
}  // namespace site
