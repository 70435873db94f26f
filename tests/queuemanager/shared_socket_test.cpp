/*
 * Drives several conversations over one socket and compares what the queue manager sends with the
 * expected bytes. Replies are told apart by the conversation and request in bytes 8 to 15, and the
 * segment type, at 9 in a plain segment, is found at 17. Faults are set before the request they
 * are meant for. An empty receive shows that nothing more comes once the conversations have ended.
 */
#include "tests/queuemanager/shared_socket.h"

#include <gtest/gtest.h>

#include <set>

#include "tests/queuemanager/raw_sharing.h"

using namespace raw;
using standin::Action;
using standin::Step;

namespace {

constexpr std::int32_t Wait = 0x1;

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
  // This reply names request 0 of conversation 1, so it has overtaken the get still waiting under
  // request 5.
  EXPECT_EQ(raw::text(client.exchange(addressed(1, 0, raw::plainRequest(0x8A))), 0, 16),
            "TSHM" + bigEndian(52) + bigEndian(1) + bigEndian(0));
  client.send(addressed(3, 0, raw::putRequest(output, "hello")));
  // The put also releases the waiting get. The two replies may come in either order, hence a set.
  std::set<std::string> replies;
  for (int i = 0; i < 2; ++i) replies.insert(std::string(raw::text(client.receive(), 8, 8)));
  EXPECT_EQ(replies, (std::set{bigEndian(1) + bigEndian(5), bigEndian(3) + bigEndian(0)}));

  // The first end asks for an answer and gets one; the second does not, so the next receive is
  // empty.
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

    // The client's heartbeat goes unanswered, and the start of conversation 3 makes the queue
    // manager send one of its own first. Only when the client has answered that does the reply to
    // the start arrive.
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
  // Action 4 is answered with 5, but 6 with nothing, or the last receive would not be empty.
  // Conversation 3 was refused and need not be ended.
  expectBytes(client.exchange(action(4, 0)), action(5, 0));
  client.send(action(6, 0));
  for (std::uint32_t conversation : {5, 7, 1}) client.send(action(2, conversation));
  EXPECT_TRUE(client.receive().empty());
}

TEST(SocketSharing, SendsUnaskedSegmentsAndStalls) {
  SharingManager running;
  Sharing client(running.queueManager);
  running.queueManager.sendUnasked(standin::socketAction({Action::noMoreConversations, 0, 1}));
  Bytes expected = action(9, 0, 0, 1);
  // socketAction was called without a ccsid and writes 0 there.
  expected[24] = expected[25] = 0;
  expectBytes(client.receive(), expected);
  running.queueManager.sendUnasked(standin::strayReply({9, 3}));
  EXPECT_EQ(raw::text(client.receive(), 8, 8), bigEndian(9) + bigEndian(3));

  running.queueManager.stall();
  client.send(heartbeat(1));
  // While stalled, the queue manager leaves the earlier heartbeat unanswered but still sends
  // unasked segments. The answer follows after resume.
  running.queueManager.sendUnasked(standin::strayReply({}));
  EXPECT_EQ(raw::text(client.receive(), 0, 4), "TSHM");
  running.queueManager.resume();
  expectBytes(client.receive(), heartbeat(0));
}
