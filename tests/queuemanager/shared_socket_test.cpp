#include "tests/queuemanager/shared_socket.h"

#include <gtest/gtest.h>

#include <set>

#include "tests/queuemanager/raw_session.h"

using raw::Bytes;
using raw::expectBytes;
using standin::Action;
using standin::Step;

namespace {

constexpr std::int32_t InputAndOutput = 0x1 | 0x10;
constexpr std::int32_t Wait = 0x1;

std::string bigEndian(std::int32_t value) {
  value = static_cast<std::int32_t>(htonl(static_cast<std::uint32_t>(value)));
  return std::string(reinterpret_cast<const char*>(&value), sizeof value);
}

// A segment of a conversation, filled up to a multiple of 4.
Bytes addressed(std::int32_t conversation, std::int32_t request, Bytes segment) {
  segment.resize((segment.size() + 3) / 4 * 4);
  segment.insert(segment.begin(), 8, 0);
  raw::set(segment, 0,
           "TSHM" + bigEndian(static_cast<std::int32_t>(segment.size())) + bigEndian(conversation) +
               bigEndian(request));
  return segment;
}

Bytes action(std::int32_t number, std::int32_t conversation, std::uint8_t flags = 0, std::int32_t first = 0,
             std::int32_t second = 0) {
  Bytes segment = raw::segment(12, flags, 48);
  raw::set(segment, 0, "TSHC");
  raw::set(segment, 28, conversation);
  raw::set(segment, 36, number);
  raw::set(segment, 40, first);
  raw::set(segment, 44, second);
  return segment;
}

Bytes heartbeat(std::uint8_t flags) {
  Bytes segment = raw::segment(9, flags, 28);
  raw::set(segment, 0, "TSHC");
  return segment;
}

// A client with a socket for several conversations, of which the first is connected.
class Sharing : public raw::Client {
 public:
  explicit Sharing(standin::QueueManager& queueManager, std::uint8_t level = 13)
      : Client(queueManager.port()) {
    Bytes proposal = raw::initialData(1);
    raw::set(proposal, 156, 10);
    if (level == 9) {
      proposal[32] = 9;
      proposal.resize(188);
      raw::set(proposal, 4, bigEndian(188));
    }
    Bytes answer = exchange(proposal);
    EXPECT_EQ(raw::text(answer, 0, 4), "TSH ");
    EXPECT_EQ(raw::number(answer, 156), 3);
    if (level == 13) connect(1);
  }

  void join(std::int32_t conversation) {
    Bytes answer = exchange(action(1, conversation, 0, 77, 88));
    Bytes expected = raw::segment(12, 0, 48);
    raw::set(expected, 28, conversation);
    raw::set(expected, 36, 8);
    raw::set(expected, 40, raw::text(answer, 48, 8));
    expectBytes(answer, addressed(conversation, 0, expected));
  }

  void connect(std::int32_t conversation) {
    EXPECT_EQ(raw::number(exchange(addressed(conversation, 0, raw::connectRequest())), 44), 0);
  }

  std::int32_t open(std::int32_t conversation) {
    return raw::number(exchange(addressed(conversation, 0, raw::openRequest("Q", InputAndOutput))), 48);
  }
};

struct SharingManager : raw::Running {
  SharingManager() : Running({.conversationsPerSocket = 3}) {}
};

}  // namespace

TEST(SocketSharing, CarriesConversationsSideBySide) {
  SharingManager running;
  Sharing client(running.queueManager);
  client.join(3);
  client.connect(3);
  std::int32_t input = client.open(1);
  std::int32_t output = client.open(3);

  // The get waits under a request of its own, while its conversation and another one go on.
  client.send(addressed(1, 5, raw::getRequest(input, Wait)));
  EXPECT_EQ(raw::text(client.exchange(addressed(1, 0, raw::plainRequest(0x8A))), 0, 16),
            "TSHM" + bigEndian(52) + bigEndian(1) + bigEndian(0));
  client.send(addressed(3, 0, raw::putRequest(output, "hello")));
  std::set<std::string> replies;
  for (int i = 0; i < 2; ++i) replies.insert(std::string(raw::text(client.receive(), 8, 8)));
  EXPECT_EQ(replies, (std::set{bigEndian(1) + bigEndian(5), bigEndian(3) + bigEndian(0)}));

  expectBytes(client.exchange(action(2, 1, 1)), action(2, 1));
  client.send(action(2, 3));
  EXPECT_TRUE(client.receive().empty());
  EXPECT_TRUE(running.queueManager.waitUntil(
      [](const auto& now) { return now.sockets == 0 && now.connections == 0 && now.handles == 0; }));
}

// At level 9 the flag marks the answer instead of the request.
TEST(SocketSharing, ExchangesHeartbeatsOfTheSocket) {
  for (std::uint8_t level : {9, 13}) {
    SharingManager running;
    Sharing client(running.queueManager, level);
    std::uint8_t request = level == 9 ? 0 : 1;
    expectBytes(client.exchange(heartbeat(request)), heartbeat(!request));

    running.queueManager.failNext(Step::heartbeat, {.noReply = true});
    running.queueManager.failNext(Step::startConversation, {.heartbeats = 1});
    client.send(heartbeat(request));
    expectBytes(client.exchange(action(1, 3)), heartbeat(request));
    client.send(heartbeat(!request));
    EXPECT_EQ(client.receive().at(17), 12);
  }
}

TEST(SocketSharing, RefusesAndForgetsConversations) {
  SharingManager running;
  Sharing client(running.queueManager);
  running.queueManager.failNext(Step::startConversation, {.status = {{7, false}}});
  Bytes refusal = client.exchange(action(1, 3));
  EXPECT_EQ(refusal[17], 5);
  EXPECT_EQ(refusal[18], 2);

  running.queueManager.failNext(Step::startConversation, {.noReply = true});
  client.send(action(1, 5));
  client.join(7);
  expectBytes(client.exchange(action(4, 0)), action(5, 0));
  client.send(action(6, 0));
  client.send(action(2, 7));
  client.send(action(2, 1));
  EXPECT_TRUE(client.receive().empty());
}

TEST(SocketSharing, SendsUnaskedSegmentsAndStalls) {
  SharingManager running;
  Sharing client(running.queueManager);
  running.queueManager.sendUnasked(standin::socketAction({Action::noMoreConversations, 0, 1}));
  Bytes expected = action(9, 0, 0, 1);
  expected[24] = expected[25] = 0;
  expectBytes(client.receive(), expected);
  running.queueManager.sendUnasked(standin::strayReply({9, 3}));
  EXPECT_EQ(raw::text(client.receive(), 8, 8), bigEndian(9) + bigEndian(3));

  running.queueManager.stall();
  client.send(heartbeat(1));
  running.queueManager.sendUnasked(standin::strayReply({}));
  EXPECT_EQ(raw::text(client.receive(), 0, 4), "TSHM");
  running.queueManager.resume();
  expectBytes(client.receive(), heartbeat(0));
}
