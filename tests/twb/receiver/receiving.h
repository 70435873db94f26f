// A receiver on a host of its own, and topics that keep all that they are told.
#pragma once

#include <gtest/gtest.h>

#include <deque>
#include <mutex>

#include "lib/twb/include/vyr.h"
#include "tests/twb/harness/network.h"
#include "tests/twb/harness/samples.h"
#include "tests/twb/harness/scripted_sender.h"

namespace receiving {

using namespace harness;
using Texts = std::vector<std::string>;
using Numbers = std::vector<std::uint32_t>;

inline const Endpoint Group{"239.1.2.3", 34343};
inline constexpr std::uint16_t UnicastPort = 5000;

template <typename Structure>
Structure defaults(int type) {
  Structure structure;
  EXPECT_EQ(vyrInitStructure(type, &structure, VYR_API_VERSION, nullptr), 0);
  return structure;
}

struct Event {
  int type;
  std::string text;
  Bytes parameters;  // those that are numbers, one behind the other as they lie in memory

  std::int32_t word(std::size_t index = 0) const;
};

// What callbacks bring, for the test's thread.
class Inbox {
 public:
  static void onEvent(const vyrEvent* event, void* inbox);
  static void onMessage(const vyrMessage* message, void* inbox);

  // These wait until there are that many, or the first of that type.
  Texts messages(std::size_t count);
  Event event(int type);
  bool lost(std::int64_t packets);

  Texts messages() const;
  std::vector<std::uint64_t> numbers() const;
  std::vector<Event> events(int type) const;
  std::int64_t lost() const;

  vyrRxTopicHandle handle{};

 private:
  mutable std::mutex lock_;
  Texts messages_;
  std::vector<std::uint64_t> numbers_;
  std::vector<Event> events_;
};

void failover(vyrRxTopicParameters& topic);

// One message in each packet, named after the packet's number. Those that are `lost` are made but not sent.
void sendPackets(ScriptedSender& from, int count, const Numbers& lost = {});

// Sends an SPM that asks for an ACK until one has that number. Gives false when one goes beyond it.
bool acknowledges(ScriptedSender& from, std::uint32_t number);

// Senders live on host 0, the receiver and the test's thread on host 1.
class Receiving : public testing::Test {
 protected:
  using TopicChange = std::function<void(vyrRxTopicParameters&)>;

  Receiving();
  ~Receiving() override;

  // With `config` and `ports` as they are by then. Joins the group. Losses are told at once.
  void start(std::vector<const char*> settings = {});
  // Gives the error code.
  int tryToStart(std::vector<const char*> settings = {});
  void listenForUnicast(int protocol = VYR_PGM_UDP);

  // An ordered topic with on_message, unless the change says otherwise.
  Inbox& subscribe(const std::string& name, const TopicChange& change = nullptr);
  int tryToSubscribe(const std::string& name, const TopicChange& change);
  void close(Inbox& inbox);

  ScriptedSender sender(const std::string& topic, const Endpoint& to = Group, Carrier carrier = Carrier::udp);
  Endpoint ownAddress() const { return {network[1].ipv4(), UnicastPort}; }

  vyrRxStatistics statistics();
  Bytes receiverId();
  // Returns when the receiver has worked off all that was sent to the group before.
  void settle();

  Network network{2};
  Host::Visit visit{network[1]};
  vyrRConfig config = defaults<vyrRConfig>(VYR_STRUCT_RX_CONFIG);
  std::vector<vyrPort> ports;
  std::int32_t instance = -1;
  Inbox instanceEvents;

 private:
  std::deque<Inbox> inboxes_;
  Inbox* marks_ = nullptr;
  std::optional<ScriptedSender> marker_;
};

}  // namespace receiving
