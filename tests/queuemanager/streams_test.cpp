/*
 * Checks over raw segments how messages and notifications are sent ahead to a client. The tests
 * send requests and controls with ask and control, then gather the outcome with arrived. The
 * commit sent by arrived is a marker: whatever is due comes before its reply, so "nothing was
 * sent" can be checked without a timeout. State carries over from step to step within a test.
 */
#include <gtest/gtest.h>

#include "tests/queuemanager/raw_sharing.h"

using namespace raw;

namespace {

constexpr std::int32_t Syncpoint = 0x2, NoSyncpoint = 0x4;
constexpr std::int32_t ConsumerWaits = 0x01, OfGet = 0x08;
constexpr std::int32_t MessageSize = 324 + 4;

struct Request {
  std::int32_t received = 0;
  std::int32_t requested = 1;
  std::int32_t options = NoSyncpoint;
  std::int32_t flags = 0;
  std::int32_t lastReceived = 0;
};

// A client with one handle on a queue that holds "msg1" to "msg4".
class Streams : public testing::Test {
 protected:
  Streams() {
    for (const char* data : {"msg1", "msg2", "msg3", "msg4"}) running.queueManager.put("Q", {data});
  }

  // The exchange yields the old offset and moves on by 4, so the ten words fill bytes 28 to 67 of
  // the 68.
  void ask(const Request& request) {
    Bytes bytes = segment(14, 0, 68);
    std::size_t at = 28;
    for (std::int32_t word : {1, queue, request.received, request.requested, -1, request.options, 0, 0,
                              request.flags, request.lastReceived}) {
      set(bytes, std::exchange(at, at + 4), word);
    }
    client.send(addressed(1, 1, bytes));
  }

  void control(std::int32_t handle, std::int32_t type, std::int32_t value) {
    Bytes bytes = segment(15, 0x10, 44);
    std::size_t at = 28;
    for (std::int32_t word : {1, handle, type, value}) set(bytes, std::exchange(at, at + 4), word);
    client.send(addressed(1, 1, bytes));
  }

  // All that comes before the reply to a commit: data, with "!" where they end the request, and
  // notifications.
  std::string arrived() {
    client.send(addressed(1, 0, plainRequest(0x8A)));
    std::string all;
    for (Bytes next = client.receive(); next.at(17) != 0x9A; next = client.receive()) {
      if (next[17] == 15) {
        all += "(" + std::to_string(number(next, 44)) + ")";
      } else {
        all += std::string(text(next, next.size() - 4, 4)) + (next.at(88) & 0x01 ? "!" : " ");
      }
    }
    return all;
  }

  SharingManager running;
  Sharing client{running.queueManager};
  std::int32_t queue = client.open(1);
};

}  // namespace

TEST_F(Streams, SendWhileLessThanTheRequestedBytesAreOnTheirWay) {
  // With 328 bytes on their way, 328 < 329 still lets msg2 go; 656 then ends the request.
  ask({.requested = MessageSize + 1});
  EXPECT_EQ(arrived(), "msg1 msg2!");
  // 656 - 328 leaves 328 on their way, which is not less than 328.
  ask({.received = MessageSize, .requested = MessageSize});
  EXPECT_EQ(arrived(), "");
  // Nothing is on its way now, and two messages make 656 of 984, so "late" goes out without a new
  // request.
  ask({.received = MessageSize, .requested = 3 * MessageSize});
  EXPECT_EQ(arrived(), "msg3 msg4 ");
  running.queueManager.put("Q", {"late"});
  EXPECT_EQ(text(client.receive(), 8 + 84 + 324, 4), "late");
}

TEST_F(Streams, SendAMessageUnderSyncpointOnlyWithAPermit) {
  ask({.options = Syncpoint, .flags = OfGet});
  EXPECT_EQ(arrived(), "msg1!");

  control(queue, 5, 0x10);
  ask({.received = MessageSize, .options = Syncpoint, .flags = ConsumerWaits, .lastReceived = 0});
  EXPECT_EQ(arrived(), "");  // consumption is not started
  control(-1, 3, 2);
  EXPECT_EQ(arrived(), "(16)");  // the request did not name the last message
  control(-1, 8, 1);
  EXPECT_EQ(arrived(), "msg2!");
}
