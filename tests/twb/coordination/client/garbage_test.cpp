// The test plays a manager that sends random, cut and mutated messages, each in a valid packet and, where it
// is an answer, to a request that is outstanding.
#include <future>

#include "lib/twb/src/coordination/connection.h"
#include "lib/twb/src/coordination/requests.h"
#include "tests/twb/coordination/client/test_node.h"

namespace client_test {
namespace {

using harness::u16, harness::u32, harness::u64, harness::u8;
using manager::shortText;
using Message = harness::Bytes;

constexpr std::size_t requestsOfARound = 8;
constexpr std::size_t messagesOfARound = 40;

struct Question {
  std::uint32_t sequence = 0;
  std::uint32_t slot = 0;
};

std::vector<int> typesThatAClientReceives() {
  std::vector<int> types = {2,  4,  6,  8,  10, 12, 14, 16, 18, 19, 21, 23,  25,  27,  29,  31,  33,  35, 37,
                            39, 55, 57, 59, 61, 63, 65, 77, 79, 81, 83, 151, 153, 154, 155, 237, 239, 241};
  for (int type = 201; type <= 223; type += 2) types.push_back(type);
  for (int type = 224; type <= 260; type += 2)
    if (manager::isRequestOfManager(type)) types.push_back(type);
  return types;
}

bool isAnswer(int type) {
  return type != 2 && type != 6 && type != 10 && type != 19 && type != 154 && type != 155 &&
         !manager::isRequestOfManager(type);
}

class ClientGarbage : public ClientTest {
 protected:
  ClientGarbage() {
    periods.connectTimeoutMilli = withoutTimeLimit;
    for (TestNode* node : nodes) {
      node->service = topicService;
      node->parameters.request_timeout_milli = 0;
      node->parameters.heartbeat_timeout_milli = withoutTimeLimit;
      node->during = [this](const std::string& call) { return mapsEnded += call.starts_with("map"), 0; };
      if (node->start() != 0) throw std::runtime_error("no node");
    }
    receiver.inside([&](twbCMNode& own) {
      clientId = own.client.client_id;
      client = {network[0].ipv4(), own.client.receive_socket.port};
    });
  }

  // ---- The wire ----

  TrafficCounts counts() {
    return receiver.inside([](twbCMNode& own) { return own.client.counts; });
  }

  // Returns when the client has read them.
  void deliver(const std::vector<Message>& messages) {
    for (const Message& message : messages)
      socket.send(client,
                  encode(manager::Packet{.source = 0x5E, .destination = clientId, .messages = {message}}));
    packetsSent += messages.size();
    ASSERT_TRUE(eventually([&] { return counts().packetsReceived == packetsSent; }));
  }

  std::vector<Question> outstanding(TestNode& node, int type) {
    return node.inside([&](twbCMNode& own) {
      std::vector<Question> found;
      for (const twbCMRequest* request : own.client.requests)
        if (request->msg_type == type && (request->node == own.index || request->node < 0))
          found.push_back({request->msg_sqn.value, static_cast<std::uint32_t>(request->topic_id)});
      return found;
    });
  }

  // ---- Valid messages ----

  static manager::Map sampleMap(bool ofTransmitter) {
    const manager::Destination ring{.kind = manager::SharedMemoryKind,
                                    .sharedMemory = manager::SharedMemory{.size = 4096, .name = "ring"}};
    return {.topic = "prices",
            .ofTransmitter = ofTransmitter,
            .parameters =
                {.numbers = {{"transport", 3}, {"marker_2400", 2}, {"marker_2500", 2}, {"marker_2603", 2}},
                 .texts = {{"authentication_message", "secret"}, {"p2pId", "peer"}}},
            .balancing = ofTransmitter ? std::optional(manager::Balancing{.partitions = {{1, "a"}, {2, "b"}}})
                                       : std::nullopt,
            .destinations = {{.address = "10.77.0.3", .port = 6000}, ring}};
  }

  Message bodyOf(int type, std::uint64_t node, std::uint32_t slot) {
    const Message listed = u16(1) + u16(12) + u64(node) + u32(2);
    switch (type) {
      case 2: return listed;
      case 4: return listed + u16(1) + u32(3) + u32(0) + u32(0);
      case 12:
      case 18:
      case 21: return mapBody(type, clientVersion, node, slot, sampleMap(true), 1);
      case 14:
      case 23: return mapBody(type, clientVersion, node, slot, sampleMap(false));
      case 19: {
        manager::Map update = sampleMap(true);
        update.destinations.pop_back();
        return mapBody(type, clientVersion, node, slot, update, 1);
      }
      case 25:
      case 27: return u64(node) + u32(slot) + shortText("file") + shortText("source") + shortText("topic");
      case 57: return u64(node) + u32(slot) + manager::bodyOf(std::vector<manager::Position>(2));
      case 151:
      case 153:
      case 154: return u64(node) + u64(tierId) + u8(garbage.below(2));
    }
    if (!manager::isRequestOfManager(type)) return u64(node) + u32(slot) + shortText("t") + shortText("o");
    return manager::bodyOf(manager::Request{.type = type,
                                            .node = node,
                                            .level = 3,
                                            .topic = "t",
                                            .text = "monitor_level=2,,latency_histogram_unit=0.1"});
  }

  static Message headOf(int type, const Question& question, std::uint64_t status = 0) {
    return u16(type) + u32(1) + u8(0) + (isAnswer(type) ? u32(question.sequence) + u16(status) : "");
  }

  // ---- A round ----

  TestNode& addresseeOf(int type) {
    if (type >= 151 && type <= 155) return tier;
    if (type == 12 || type == 18 || type == 19 || type == 21 || type == 27) return transmitter;
    return type == 14 || type == 23 || garbage.below(2) == 0 ? receiver : transmitter;
  }

  void reconnect() {
    for (const Question& connect : outstanding(receiver, 3)) deliver({headOf(4, connect) + u16(0) + u16(0)});
    for (TestNode* node : nodes)
      for (const Question& connect : outstanding(*node, 7)) deliver({headOf(8, connect) + u64(node->id())});
  }

  void makeConnectsOutstanding(int type) {
    receiver.inside([&](twbCMNode& own) {
      if (type == 4) own.client.state = State::disconnected;
      forEachNode(own.client, [](twbCMNode& node) { node.state = State::disconnected; });
      connectWhatIsDisconnected(own.client);
    });
  }

  // A map that was resolved without a word to its listener. Gives its slot.
  std::int32_t makeMap(TestNode& node, MapStatus status) {
    twbCMMapHandle map;
    EXPECT_EQ(node.resolve(topicOf(node), &map), 0);
    node.inside([&](twbCMNode& own) {
      endRequest(own.client, *own.client.requests.back(), Ending::answered);
      own.maps[static_cast<std::size_t>(map.slot)].status = status;
    });
    return map.slot;
  }

  twbCMTmapEntry topicOf(TestNode& node) {
    return &node == &receiver ? receiverTopic("prices") : transmitterTopic("prices", VYR_TRANSPORT_MBU);
  }

  void ask(TestNode& node, MessageType type) {
    const twbCMTmapEntry entry = topicOf(node);
    const twbCMNotifyRecord record{.topic_name = "t", .object_name = "o", .upload = [](PacketWriter&) {}};
    if (type == TWBCM_MSG_RESOLVE_TX_MAP || type == TWBCM_MSG_RESOLVE_RX_MAP) {
      mapsAsked += node.resolve(entry) == 0;
    } else if (isStoreLocationRequest(type)) {
      waiting.push_back(std::async(std::launch::async, [&node, type] {
        const twbCMTmapEntry topic =
            type == TWBCM_MSG_RX_STORE_LOCATION ? receiverTopic("t") : transmitterTopic("t");
        twbCMStoreLocation location;
        twbCMClientResolveStoreLocation(&node.handle, &location, &topic, nullptr);
      }));
    } else if (type == TWBCM_MSG_DS_GET_POSITION) {
      waiting.push_back(std::async(std::launch::async, [&node, type, record] {
        Waiter waiter;
        node.inside([&](twbCMNode& own) {
          sendAndWait({type, &own, freeNotificationSlot(own), nullptr, &record}, waiter);
        });
      }));
    } else if (takesNotificationSlot(type)) {
      node.notify(type, record);
    } else {
      const MapStatus awaited = mapStatusAwaiting(type);
      const std::int32_t slot = awaited != MapStatus::free ? makeMap(node, awaited) : -1;
      node.inside([&](twbCMNode& own) { twbcm_cli_send_message(own.client, {type, &own, slot, &entry}); });
    }
  }

  std::vector<Question> prepare(TestNode& node, int type) {
    if (type == 4 || type == 8) {
      makeConnectsOutstanding(type);
      return outstanding(node, type - 1);
    }
    const auto updated =
        static_cast<std::uint32_t>(type == 18 || type == 19 ? makeMap(node, MapStatus::resolved) : 0);
    if (!isAnswer(type) || type == 55) return {{0, updated}};

    for (std::size_t i = 0; i < requestsOfARound; ++i) ask(node, static_cast<MessageType>(type - 1));
    EXPECT_TRUE(eventually([&] { return outstanding(node, type - 1).size() == requestsOfARound; })) << type;
    std::vector<Question> questions = outstanding(node, type - 1);
    if (type == 18)
      for (Question& question : questions) question.slot = updated;
    return questions;
  }

  Message spoiled(int type, std::uint64_t node, const Question& question) {
    const Message head = headOf(type, question, garbage.below(50) == 0 ? garbage.below(12) : 0);
    const Message whole = head + bodyOf(type, node, question.slot);
    switch (garbage.below(5)) {
      case 0: return head + garbage.bytes(garbage.below(200));
      case 1: return whole.substr(0, garbage.below(whole.size()));
      case 2: return garbage.mutated(whole, 2);
      default: return garbage.mutated(whole, head.size() + garbage.below(13));
    }
  }

  // What garbage has not ended gets a true answer, which every waiting call must then take.
  void finish(TestNode& node, int type) {
    std::vector<Message> answers;
    if (isAnswer(type) && type != 18)
      for (const Question& question : outstanding(node, type - 1))
        answers.push_back(headOf(type, question) + bodyOf(type, node.id(), question.slot));
    deliver(answers);
    for (const auto& call : waiting)
      ASSERT_EQ(call.wait_for(harness::Patience), std::future_status::ready) << type;
    waiting.clear();
    ASSERT_TRUE(eventually([&] { return mapsEnded == mapsAsked; })) << type;

    // A last message, since the callback of one may still run when it has been counted.
    deliver({headOf(6, {})});
    reconnect();
    for (TestNode* each : nodes) each->inside(forgetMapsAndUpdates);
  }

  static void forgetMapsAndUpdates(twbCMNode& node) {
    twbcm_cli_flush_requests(node, [](const twbCMRequest& request) {
      return request.msg_type == TWBCM_MSG_GET_MAP_UPDATE ||
             request.msg_type == TWBCM_MSG_TIER_LEADERSHIP_REQUEST ||
             request.msg_type == TWBCM_MSG_TIER_LEADERSHIP_RELEASE;
    });
    node.update_sqn = {};
    node.leadership = 0;
    for (std::int32_t slot = 0; slot < slotCount && node.numTmapRecs > 0; ++slot)
      if (node.maps[static_cast<std::size_t>(slot)].status == MapStatus::resolved) clearMap(node, slot);
  }

  harness::DatagramSocket socket{network[1], harness::Carrier::udp, {network[1].ipv4(), 7500}};
  harness::Endpoint client;
  std::uint64_t clientId = 0, packetsSent = 0;
  harness::Garbage garbage{18};
  std::atomic<int> mapsAsked = 0, mapsEnded = 0;
  std::vector<std::future<void>> waiting;  // before the nodes, whose stop ends any wait

  const std::vector<harness::Endpoint> managers{{network[1].ipv4(), 7500}};
  TestNode receiver{managers}, transmitter{managers, NodeType::transmitter}, tier{managers, NodeType::tier};
  const std::array<TestNode*, 3> nodes{&receiver, &transmitter, &tier};
};

TEST_F(ClientGarbage, NoMessageBreaksTheClientOrLeavesACallWaiting) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  constexpr std::size_t messages = 10'000;
#else
  constexpr std::size_t messages = 100'000;
#endif
  const std::vector<int> types = typesThatAClientReceives();
  reconnect();
  for (std::size_t round = 0; round < messages / messagesOfARound; ++round) {
    const int type = types[round % types.size()];
    TestNode& node = addresseeOf(type);
    const std::vector<Question> questions = prepare(node, type);
    ASSERT_FALSE(questions.empty()) << type;
    std::vector<Message> batch;
    for (std::size_t i = 0; i < messagesOfARound; ++i)
      batch.push_back(spoiled(type, node.id(), questions[i % questions.size()]));
    ASSERT_NO_FATAL_FAILURE(deliver(batch));
    ASSERT_NO_FATAL_FAILURE(finish(node, type));
  }

  for (TestNode* node : nodes) EXPECT_TRUE(eventually([&] { return node->hasNothingOutstanding(); }));
  const TrafficCounts total = counts();
  EXPECT_EQ(total.packetsDropped, 0U);
  EXPECT_GT(total.messagesDropped, messages / 5);
  EXPECT_GT(total.messagesReceived - total.messagesDropped, messages / 5);
}

TEST_F(ClientGarbage, APacketIsDroppedWholeForItsHeaderAndFromAMessageThatOverrunsOn) {
  reconnect();
  const Message goodbye = headOf(6, {});
  const manager::Packet good{
      .source = 0x5E, .destination = clientId, .messages = {goodbye, goodbye, goodbye}};
  const auto with = [&](auto change) {
    manager::Packet packet = good;
    change(packet);
    return encode(packet);
  };
  const Message bytes = encode(good);
  const struct {
    Message datagram;
    std::uint64_t packets, messages;  // that are dropped
  } cases[] = {
      {bytes, 0, 0},
      {bytes.substr(0, 35), 1, 0},
      {bytes.substr(0, bytes.size() - 1), 1, 0},
      {"\x0B" + bytes.substr(1), 1, 0},
      {with([](auto& p) { p.messages.clear(); }), 1, 0},
      {with([](auto& p) { p.version = 2604; }), 1, 0},
      {with([](auto& p) { p.service = 20; }), 1, 0},
      {with([](auto& p) { ++p.destination; }), 1, 0},
      {with([](auto& p) { ++p.source; }), 0, 3},
      {Message(bytes).replace(36 + 11, 4, u32(19)), 0, 2},
  };
  for (const auto& [datagram, packets, messages] : cases) {
    SCOPED_TRACE(testing::PrintToString(datagram));
    const TrafficCounts before = counts();
    socket.send(client, datagram);
    ASSERT_TRUE(eventually([&] { return counts().packetsReceived > before.packetsReceived; }));
    EXPECT_EQ(counts().packetsDropped - before.packetsDropped, packets);
    EXPECT_EQ(counts().messagesDropped - before.messagesDropped, messages);
  }
}

}  // namespace
}  // namespace client_test
