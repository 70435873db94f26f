// Property blocks from a sender that cannot be trusted.
#include <ctime>
#include <set>

#include "lib/client/multicast/descriptor_properties.h"
#include "lib/client/multicast/received_properties.h"
#include "tests/client/multicast/site.h"
#include "tests/twb/harness/samples.h"
#include "tests/twb/harness/scripted_sender.h"

namespace site {
namespace {

using namespace harness;
using Kind = Property::Kind;

// Descriptor fields, the retain option, a numbered property, and named ones of every kind.
Bytes soundBlock() {
  // The cast wraps negative identifiers into 16 bits, so -1002 travels as 64534.
  const auto numbered = [](int identifier, Kind kind, const Bytes& value) {
    return Property{kind, "", value, 2, static_cast<std::uint16_t>(identifier)};
  };
  // The bits given for price are those of 1.5 and colour is red, so an undamaged block passes the
  // selector in the test below.
  return propertyBlock({numbered(-1002, Kind::int32, u32(1)),
                        numbered(-1007, Kind::bytes, "KXSTR   "),
                        numbered(-1010, Kind::bytes, Bytes(24, 'm')),
                        numbered(-1013, Kind::bytes, Bytes(48, 'q')),
                        numbered(-1022, Kind::bytes, "orig"),
                        numbered(-1053, Kind::int32, u32(0x200000)),
                        numbered(7, Kind::int64, u64(7)),
                        {Kind::bytes, "colour", "red", 2},
                        {Kind::int32, "small", u32(300), 5},
                        {Kind::real, "price", u64(0x3FF8000000000000), 9}});
}

class DamagedProperties : public Site {
 protected:
  // A malformed packet ends its stream, so every message has a stream of its own.
  void send(const Bytes& content, bool inPieces) {
    ScriptedSender sender(network[1], Carrier::udp, {Group, Port}, "sport");
    // A new source port makes a new stream. The test sends 2 messages and then 20 rounds of 31,
    // which is 622 ports in all, so the 16-bit counter does not come round to a port already used.
    sender.sourcePort = ++streams_;
    sender.format = Format::withProperties;
    sender.info.properties = true;
    sender.send(sender.spm());
    // The announcement has to go first, as the data belong to the stream that it opens. The
    // content then travels either in pieces or whole in a batch.
    sender.send(inPieces ? sender.pieces(content, 90) : std::vector{sender.batch({content})});
  }

 private:
  std::uint16_t streams_ = 0;
};

TEST_F(DamagedProperties, CostASubscriberNoLaterMessage) {
  Application subscriber(*this, 2);
  ASSERT_EQ(subscriber("subscribe all sport"), "done");
  ASSERT_EQ(subscriber("subscribe some sport \"selector=colour LIKE 'r%' AND price > 1\""), "done");
  // Sound messages go first, both ways and to both subscriptions. If a later check fails, the
  // damage is to blame and not the setup.
  for (const bool inPieces : {false, true}) {
    send(soundBlock() + "sound", inPieces);
    for (const char* name : {"all", "some"}) ASSERT_EQ(subscriber(line("get", name, "colour")), "sound red");
  }

  Garbage garbage(16);
  for (int round = 0; round < 20; ++round) {
    // Damaged messages alternate between pieces and batches. Which of them arrive is left open, so
    // the test insists only on the good message that closes each round; skip-to passes over the
    // rest.
    for (int count = 0; count < 30; ++count) send(garbage.mutated(soundBlock()) + "damaged", count % 2 == 0);
    const std::string good = "good" + std::to_string(round);
    send(soundBlock() + good, round % 2 == 0);
    for (const char* name : {"all", "some"}) ASSERT_EQ(subscriber(line("skip-to", name, good)), "done");
  }
}

// Of the processor.
double secondsSince(std::clock_t start) {
  // clock counts processor time, so time spent waiting does not add to it.
  return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

// Gives the processor time that it takes.
double rebuild(const std::vector<Property>& properties, kx::cumTopic& topic, KXMD& descriptor) {
  // The block and one byte of data lie in one buffer, as in a received message: data points at the
  // last byte, and header_length says how many bytes before it are properties. The buffer must
  // outlive the call, because the message only points into it.
  const Bytes content = propertyBlock(properties) + "x";
  vyrStreamInfo stream{};
  stream.msg_properties_enabled = 1;
  stream.topic_name = "sport";
  vyrMessage message{};
  message.data = &content.back();
  message.length = 1;
  message.header_length = static_cast<std::uint32_t>(content.size() - 1);
  message.stream_info = &stream;

  std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
  // Starts after the block is built, so only the work of the library is measured.
  const std::clock_t start = std::clock();
  EXPECT_EQ(kx::cumBuildReceivedProperties(&topic, message, &descriptor, &compCode, &reason), 0);
  return secondsSince(start);
}

TEST(ManyProperties, GiveWhatFewGive) {
  // The second is no field, since it has another type, but a property. So is the third, which has its name.
  std::vector<Property> properties{
      {Kind::int32, "", u32(1), kx::carriedInt32, static_cast<std::uint16_t>(-1002)},
      {Kind::bytes, "", "x", kx::carriedString, static_cast<std::uint16_t>(-1002)},
      {Kind::bytes, "kx.KX_1002", "y", kx::carriedString},
      {Kind::bytes, "colour", "red", kx::carriedString},
      {Kind::int32, "last", u32(0), kx::carriedInt32},
      {Kind::bytes, "colour", "blue", kx::carriedString}};
  kx::cumTopic few, many;
  KXMD ofFew = KXMD_DEFAULT, ofMany = KXMD_DEFAULT;
  rebuild(properties, few, ofFew);
  // Adds 200 more copies of the last property, colour blue. Repeats of a name must replace the
  // value and not add entries, so both lists have to come out the same.
  properties.insert(properties.end(), 200, properties.back());
  rebuild(properties, many, ofMany);
  EXPECT_EQ(ofFew.MsgType, 1);
  EXPECT_EQ(ofMany.MsgType, 1);
  EXPECT_EQ(propertyEntries(many.Properties), propertyEntries(few.Properties));
}

// Numbered names, of which the first comes again at the end.
double rebuild(int count) {
  std::vector<Property> properties;
  for (int i = 0; i <= count; ++i)
    properties.push_back({Kind::int32, "n" + std::to_string(i % count), u32(i), kx::carriedInt32});
  kx::cumTopic topic;
  KXMD descriptor = KXMD_DEFAULT;
  const double seconds = rebuild(properties, topic, descriptor);

  kx::Property first;
  std::size_t position = 0;
  const std::string_view entries = propertyEntries(topic.Properties);
  EXPECT_TRUE(readProperty(kx::findPropertyEntry(entries, "n0"), &position, &first));
  EXPECT_EQ(Bytes(first.Value), Bytes(reinterpret_cast<const char*>(&count), sizeof count));
  // The list also holds the topic string, which was not among the properties given. Starting at -1
  // takes it out of the count, so the result must equal the number of different names.
  int rebuilt = -1;  // but for the topic string
  for (position = 0; readProperty(entries, &position, &first);) ++rebuilt;
  EXPECT_EQ(rebuilt, count);
  return seconds;
}

// The yardstick has the same size, so that a busy machine slows both down.
TEST(ManyProperties, AreNotComparedEachWithAllOthers) {
  // Comparing each name with all others would take some 288 million comparisons for 24000 names,
  // far beyond what a sorted set needs. The factor 30 leaves room for the other work on each
  // property.
  constexpr int count = 24000;
  std::set<std::string> names;
  const std::clock_t start = std::clock();
  for (int i = 0; i < count; ++i) names.insert("n" + std::to_string(i));
  const double sorting = secondsSince(start);
  EXPECT_LT(rebuild(count), 30 * sorting);
}

}  // namespace
}  // namespace site
