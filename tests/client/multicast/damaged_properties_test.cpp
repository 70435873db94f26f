// Property blocks from a sender that cannot be trusted.
#include "tests/client/multicast/site.h"
#include "tests/twb/harness/samples.h"
#include "tests/twb/harness/scripted_sender.h"

namespace site {
namespace {

using namespace harness;
using Kind = Property::Kind;

// Descriptor fields, the retain option, a numbered property, and named ones of every kind.
Bytes soundBlock() {
  const auto numbered = [](int identifier, Kind kind, const Bytes& value) {
    return Property{kind, "", value, 2, static_cast<std::uint16_t>(identifier)};
  };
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
    sender.sourcePort = ++streams_;
    sender.format = Format::withProperties;
    sender.info.properties = true;
    sender.send(sender.spm());
    sender.send(inPieces ? sender.pieces(content, 90) : std::vector{sender.batch({content})});
  }

 private:
  std::uint16_t streams_ = 0;
};

TEST_F(DamagedProperties, CostASubscriberNoLaterMessage) {
  Application subscriber(*this, 2);
  ASSERT_EQ(subscriber("subscribe all sport"), "done");
  ASSERT_EQ(subscriber("subscribe some sport \"selector=colour LIKE 'r%' AND price > 1\""), "done");
  for (const bool inPieces : {false, true}) {
    send(soundBlock() + "sound", inPieces);
    for (const char* name : {"all", "some"}) ASSERT_EQ(subscriber(line("get", name, "colour")), "sound red");
  }

  Garbage garbage(16);
  for (int round = 0; round < 20; ++round) {
    for (int count = 0; count < 30; ++count) send(garbage.mutated(soundBlock()) + "damaged", count % 2 == 0);
    const std::string good = "good" + std::to_string(round);
    send(soundBlock() + good, round % 2 == 0);
    for (const char* name : {"all", "some"}) ASSERT_EQ(subscriber(line("skip-to", name, good)), "done");
  }
}

}  // namespace
}  // namespace site
