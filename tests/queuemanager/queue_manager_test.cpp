/*
 * Plays clients against an in-memory queue manager over loopback and checks its replies, its
 * queues and its counters. Each test makes a Running with the queue Q, whose destructor also
 * expects that no protocol problem was noted. The first test does the handshake by hand; the
 * others leave it to raw::Session. The numbers are offsets in a segment: 36 holds the reason, 40
 * the handle, 480 and 484 the length and the data of a get reply.
 */
#include "tests/queuemanager/queue_manager.h"

#include <gtest/gtest.h>

#include "tests/queuemanager/raw_session.h"

using raw::Bytes;
using raw::expectBytes;
using raw::Running;
using standin::Counters;
using standin::Field;
using standin::Step;

namespace {

constexpr std::int32_t InputAndOutput = 0x1 | 0x10;
constexpr std::int32_t Wait = 0x1;
constexpr std::int32_t Syncpoint = 0x2;

// What the queue manager makes up itself is taken over from the reply.
void copy(Bytes& expected, const Bytes& reply, std::size_t offset, std::size_t length) {
  raw::set(expected, offset, raw::text(reply, offset, length));
}

}  // namespace

TEST(QueueManager, AnswersEachStepOfARoundTripByteByByte) {
  Running running;
  raw::Client client(running.queueManager.port());

  Bytes request = raw::initialData();
  Bytes reply = client.exchange(request);
  Bytes expected = request;
  expected[10] = 0;
  raw::set(expected, 76, "STANDIN                                         ");
  copy(expected, reply, 164, 8);
  raw::set(expected, 176, "KXQM09000002");
  raw::set(expected, 188, "STANDIN_2024-01-01_00.00.00                     ");
  copy(expected, reply, 256, 12);
  expectBytes(reply, expected);
  // These bytes were copied into the expectation above, so only this line shows that the queue
  // manager made its own instead of echoing the client's.
  EXPECT_NE(raw::text(reply, 256, 12), raw::text(request, 256, 12));

  client.send(raw::userIdentifier());

  request = raw::connectRequest();
  reply = client.exchange(request);
  expected = raw::segment(0x91, 0x30, 304);
  // segment() writes a call length at 28 for a verb with flag 0x10, but replies carry 0 there. The
  // zeros left at 36 make the comparison demand reason 0 as well.
  raw::set(expected, 28, 0);
  raw::set(expected, 44, raw::text(request, 44, 260));
  raw::set(expected, 172, 0);
  copy(expected, reply, 176, 24);
  expectBytes(reply, expected);

  request = raw::openRequest("Q", InputAndOutput);
  reply = client.exchange(request);
  expected = request;
  expected[9] = 0x93;
  raw::set(expected, 28, 0);
  copy(expected, reply, 40, 4);
  raw::set(expected, 44 + 240, "Q                                               ");
  raw::set(expected, 44 + 288, "STANDIN                                         ");
  raw::set(expected, 44 + 396, 1);
  raw::set(expected, 448 + 16, 1);
  expectBytes(reply, expected);
  std::int32_t handle = raw::handle(reply);

  request = raw::putRequest(handle, "hello");
  reply = client.exchange(request);
  // The reply returns the descriptor and the options but not the data: 44 + 364 + 128 = 536. The
  // lines below are what the put fills in; the priority goes from -1 to 0, the persistence from 2
  // to the queue's default of 0.
  expected = raw::segment(0x96, 0x30, 536);
  raw::set(expected, 28, 0);
  raw::set(expected, 44, raw::text(request, 44, 492));
  raw::set(expected, 72, 850);                                   // CCSID
  raw::set(expected, 84, 0);                                     // priority
  raw::set(expected, 88, 0);                                     // persistence
  copy(expected, reply, 92, 24);                                 // message identifier
  raw::set(expected, 44 + 196, "TESTER      ");                  // user identifier
  raw::set(expected, 44 + 208, std::string(31, '\0') + '\x0B');  // accounting token
  raw::set(expected, 44 + 240, std::string(32, ' '));            // identity data
  raw::set(expected, 44 + 272, 11);                              // application type
  raw::set(expected, 44 + 276, "raw client                  ");  // application name
  copy(expected, reply, 44 + 304, 16);                           // date and time
  raw::set(expected, 44 + 320, "    ");                          // origin data
  raw::set(expected, 408 + 20, 1);
  raw::set(expected, 408 + 32, "Q                                               ");
  raw::set(expected, 408 + 80, "STANDIN                                         ");
  expectBytes(reply, expected);
  // Kept so that the get must return the same message identifier, date and time, which were only
  // copied from the put reply and not checked there.
  Bytes descriptor(reply.begin() + 44, reply.begin() + 408);

  request = raw::getRequest(handle);
  reply = client.exchange(request);
  // 489 = 44 + 364 + 72 + 4 + 5: header, descriptor, get options, data length and "hello".
  expected = raw::segment(0x95, 0x30, 489);
  raw::set(expected, 28, 0);
  raw::set(expected, 44, raw::text(descriptor, 0, 364));
  raw::set(expected, 408, raw::text(request, 408, 72));
  raw::set(expected, 408 + 24, "Q                                               ");
  raw::set(expected, 480, 5);
  raw::set(expected, 484, "hello");
  expectBytes(reply, expected);

  for (auto [step, last] : {std::pair{raw::closeRequest(handle), 0x94}, {raw::plainRequest(0x82), 0x92}}) {
    expected = raw::segment(static_cast<std::uint8_t>(last), 0x30, 44);
    raw::set(expected, 28, 0);
    expectBytes(client.exchange(step), expected);
  }
  client.send(raw::segment(5, 0x08, 28));
  EXPECT_TRUE(client.receive().empty());
  // The counters get up to a minute to settle. With lost at 0 the connection has ended by its
  // disconnect and not by the close of the socket.
  EXPECT_TRUE(running.queueManager.waitUntil([](const Counters& now) {
    return now.sockets == 0 && now.connections == 0 && now.handles == 0 && now.connects == 1 && now.lost == 0;
  }));
}

TEST(QueueManager, WakesAWaitingGetAndSendsHeartbeatsMeanwhile) {
  Running running;
  // A heartbeat interval of 1 instead of 300 brings a heartbeat while the get is still waiting.
  raw::Session getter(running.queueManager.port(), 1);
  raw::Session putter(running.queueManager.port());
  std::int32_t input = getter.open("Q", InputAndOutput);
  std::int32_t output = putter.open("Q", InputAndOutput);

  getter.send(raw::getRequest(input, Wait));
  Bytes heartbeat = getter.receive();
  expectBytes(heartbeat, raw::segment(9, 0x01, 28));
  getter.send(raw::segment(9, 0, 28));

  // Under syncpoint the message has an owner, so the put wakes nobody and a search passes over it.
  // The get stays counted as waiting until 0x8A commits, which clears the owner and wakes it.
  putter.exchange(raw::putRequest(output, "in doubt", Syncpoint));
  EXPECT_EQ(running.queueManager.counters().waitingGets, 1);
  putter.exchange(raw::plainRequest(0x8A));
  EXPECT_EQ(raw::data(getter.receive()), "in doubt");
}

TEST(QueueManager, BacksOutWhatALostConnectionLeaves) {
  Running running;
  running.queueManager.put("Q", {.data = "first"});
  {
    // The end of the inner block closes this socket without a disconnect, which counts as a lost
    // connection.
    raw::Session client(running.queueManager.port());
    std::int32_t queue = client.open("Q", InputAndOutput);
    client.exchange(raw::putRequest(queue, "second", Syncpoint));
    EXPECT_EQ(raw::data(client.exchange(raw::getRequest(queue, Syncpoint))), "first");
    // Both messages now belong to the unit of work, and findMessage passes over owned ones, even
    // for the connection that owns them.
    EXPECT_EQ(raw::reason(client.exchange(raw::getRequest(queue))), 2033);
  }
  EXPECT_TRUE(
      running.queueManager.waitUntil([](const Counters& now) { return now.lost == 1 && now.sockets == 0; }));
  // Backing out erases "second", which was put, and releases "first", which was got.
  std::vector<standin::Message> messages = running.queueManager.messages("Q");
  ASSERT_EQ(messages.size(), 1u);
  EXPECT_EQ(messages[0].data, "first");
}

TEST(QueueManager, BrowsesAndTruncates) {
  constexpr std::int32_t Browse = 0x8;
  constexpr std::int32_t First = 0x10;
  constexpr std::int32_t Next = 0x20;
  constexpr std::int32_t AcceptTruncated = 0x40;
  constexpr std::int32_t UnderCursor = 0x100;
  Running running;
  running.queueManager.put("Q", {.data = "one"});
  running.queueManager.put("Q", {.data = "three"});
  raw::Session client(running.queueManager.port());
  std::int32_t queue = client.open("Q", InputAndOutput | Browse);

  // The rows share one handle and depend on their order. Before any browse there is no message
  // under the cursor: 2034. Next with room for 4 bytes fails with 2080 and leaves the cursor, so
  // the following Next returns "three" whole. UnderCursor then removes "three", and
  // AcceptTruncated with room for 2 removes "one" although it returns just "on", so the last
  // browse finds nothing.
  struct {
    std::int32_t options, room, reason;
    const char* data;
  } gets[] = {{UnderCursor, 9, 2034, ""},
              {First, 9, 0, "one"},
              {Next, 4, 2080, "thre"},
              {Next, 9, 0, "three"},
              {Next, 9, 2033, ""},
              {UnderCursor, 9, 0, "three"},
              {AcceptTruncated, 2, 2079, "on"},
              {First, 9, 2033, ""}};
  for (const auto& get : gets) {
    Bytes reply = client.exchange(raw::getRequest(queue, get.options, get.room));
    EXPECT_EQ(raw::reason(reply), get.reason) << get.options;
    // For a reply that ends before 484 the subtraction would wrap around, so its size is compared
    // first.
    EXPECT_EQ(reply.size() > 484 ? raw::text(reply, 484, reply.size() - 484) : "", get.data);
  }
}

// Every fault hits the first get; the message tells whether it was processed, and the next get that it was
// the only one that was hit.
TEST(QueueManager, MisbehavesOnCommand) {
  struct Case {
    const char* name;
    standin::Fault fault;
    std::function<void(raw::Client&)> expect;
    // Counts what a get could still take: 1 when the fault kept the get from being processed, 0
    // when the message was taken although the client may not have received it.
    std::size_t messagesLeft;
  };
  auto closes = [](raw::Client& client) { EXPECT_TRUE(client.receive().empty()); };
  // In "broken off" the reply stops after 100 bytes, fewer than its header announces, so receive()
  // returns empty just as for a close. In "short" the header has to announce the 45 bytes itself,
  // or receive() would come back empty, too.
  const Case cases[] = {
      {"result",
       {.result = {{2, 2161}}},
       [](auto& client) { EXPECT_EQ(raw::reason(client.receive()), 2161); },
       1},
      {"status",
       {.status = {{7, false}}},
       [](auto& client) {
         Bytes expected = raw::segment(5, 0x02, 36);
         raw::set(expected, 28, 8);
         raw::set(expected, 32, 7);
         expectBytes(client.receive(), expected);
       },
       0},
      {"heartbeat",
       {.heartbeats = 1},
       [](auto& client) {
         EXPECT_EQ(client.receive().at(9), 9);
         client.send(raw::segment(9, 0, 28));
         EXPECT_EQ(raw::data(client.receive()), "hello");
       },
       0},
      {"late",
       {.delay = std::chrono::milliseconds(1)},
       [](auto& client) { EXPECT_EQ(raw::data(client.receive()), "hello"); },
       0},
      {"wrong number",
       {.numbers = {{Field::dataLength, -5}}},
       [](auto& client) { EXPECT_EQ(raw::number(client.receive(), 480), -5); },
       0},
      {"changed byte",
       {.edit = [](Bytes& reply) { reply[8] = 1; }},
       [](auto& client) { EXPECT_EQ(client.receive().at(8), 1); },
       0},
      {"short", {.shortenTo = 45}, [](auto& client) { EXPECT_EQ(client.receive().size(), 45u); }, 0},
      {"closed before", {.close = standin::Close::beforeProcessing}, closes, 1},
      {"closed after", {.close = standin::Close::afterProcessing}, closes, 0},
      {"broken off", {.breakOffAfter = 100}, closes, 0},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    Running running;
    running.queueManager.put("Q", {.data = "hello"});
    running.queueManager.failNext(Step::get, test.fault);
    raw::Session client(running.queueManager.port());
    client.send(raw::getRequest(client.open("Q", InputAndOutput)));
    test.expect(client);
    EXPECT_EQ(running.queueManager.messages("Q").size(), test.messagesLeft);
  }
}

TEST(QueueManager, CutsARequestAndItsReplyWhereASegmentEnds) {
  Running running;
  std::string text(5000, 'x');
  text += "end";
  raw::Session client(running.queueManager.port());
  std::int32_t queue = client.open("Q", InputAndOutput);
  Bytes whole = raw::putRequest(queue, text);
  // The cut falls into the message data, which starts at 540. Of the 5543 bytes the second segment
  // takes the remaining 4542 behind a header of 28, so it is 4570 long.
  Bytes first(whole.begin(), whole.begin() + 1001);
  Bytes second = raw::segment(0x86, 0x20, 28 + whole.size() - first.size());
  std::copy(whole.begin() + 1001, whole.end(), second.begin() + 28);
  raw::set(first, 4, static_cast<std::int32_t>(htonl(1001)));
  // 0x10 marks the first segment and 0x20 the last; a request in one piece has both, 0x30.
  first[10] = 0x10;
  client.send(first);
  EXPECT_EQ(raw::reason(client.exchange(second)), 0);

  running.queueManager.failNext(Step::get, {.segmentSize = 2000});
  Bytes part = client.exchange(raw::getRequest(queue, 0, 10000));
  std::string back(raw::text(part, 484, part.size() - 484));
  std::vector<std::pair<std::size_t, int>> segments = {{part.size(), part[10]}};
  while (!(part[10] & 0x20)) {
    part = client.receive();
    back += raw::text(part, 28, part.size() - 28);
    segments.push_back({part.size(), part[10]});
  }
  EXPECT_EQ(back, text);
  // In one piece the reply would have 5487 bytes. The first segment holds 2000 - 484 = 1516 bytes
  // of data, the second 2000 - 28 = 1972, and the last the other 1515 behind its header.
  EXPECT_EQ(segments, (std::vector<std::pair<std::size_t, int>>{{2000, 0x10}, {2000, 0}, {1543, 0x20}}));
}

TEST(QueueManager, StartsAgainOnItsPortWithWhatIsPersistent) {
  Running running;
  standin::Message persistent{.data = "kept"};
  persistent.descriptor.persistence = 1;
  running.queueManager.put("Q", persistent);
  running.queueManager.put("Q", {.data = "lost"});
  raw::Session client(running.queueManager.port());
  std::uint16_t port = running.queueManager.port();
  running.queueManager.stop();
  EXPECT_TRUE(client.receive().empty());
  // Needs the braces: raw::Client(port) as a statement would declare a variable named port.
  EXPECT_THROW(raw::Client{port}, std::runtime_error);

  running.queueManager.start();
  raw::Session again(port);
  // Q opens without being defined again, so its definition outlives the stop, as does the message
  // with persistence 1.
  std::int32_t queue = again.open("Q", InputAndOutput);
  EXPECT_EQ(raw::data(again.exchange(raw::getRequest(queue))), "kept");
  EXPECT_EQ(raw::reason(again.exchange(raw::getRequest(queue))), 2033);
}
