#include <gtest/gtest.h>

#include "tests/queuemanager/raw_session.h"

using raw::Bytes;
using standin::Counters;
using standin::Field;
using standin::Step;

namespace {

constexpr std::int32_t Input = 0x1;
constexpr std::int32_t Output = 0x10;
constexpr std::int32_t InquireAndSet = 0x20 | 0x40;

// Inquire (0x89) or set (0x88) with the three counts and what they announce.
Bytes attributesRequest(std::uint8_t type, std::int32_t handle, std::vector<std::int32_t> selectors,
                        std::vector<std::int32_t> integers, std::string_view characters,
                        std::int32_t integerRoom, std::int32_t characterRoom) {
  Bytes bytes = raw::segment(type, 0x30, 56 + 4 * (selectors.size() + integers.size()) + characters.size());
  raw::set(bytes, 40, handle);
  raw::set(bytes, 44, static_cast<std::int32_t>(selectors.size()));
  raw::set(bytes, 48, integerRoom);
  raw::set(bytes, 52, characterRoom);
  std::size_t at = 56;
  for (auto* numbers : {&selectors, &integers}) {
    for (std::int32_t number : *numbers) {
      raw::set(bytes, at, number);
      at += 4;
    }
  }
  raw::set(bytes, at, characters);
  return bytes;
}

Bytes subscribeRequest(std::string_view topic) {
  Bytes bytes = raw::segment(0x8E, 0x30, 52 + 312 + (topic.size() + 3) / 4 * 4);
  raw::set(bytes, 52, "SD  ");
  raw::set(bytes, 56, 1);
  raw::set(bytes, 60, 0x2 | 0x20);  // create, managed
  raw::set(bytes, 52 + 116 + 4, 312);
  raw::set(bytes, 52 + 116 + 12, static_cast<std::int32_t>(topic.size()));
  raw::set(bytes, 52 + 292 + 8, 1024);
  raw::set(bytes, 364, topic);
  return bytes;
}

Bytes tagRequest() {
  Bytes bytes = raw::segment(0x8C, 0x30, 88);
  raw::set(bytes, 44, 6);
  raw::set(bytes, 48, 1);
  raw::set(bytes, 52, 48);
  raw::set(bytes, 56, "SPRU");
  raw::set(bytes, 60, 1);
  raw::set(bytes, 64, 12);
  raw::set(bytes, 68, "SPRI");
  raw::set(bytes, 72, 1);
  raw::set(bytes, 76, 20);
  raw::set(bytes, 80, 24);
  raw::set(bytes, 84, 255);
  return bytes;
}

Bytes transactionRequest(std::uint8_t type, std::int32_t flags = 0) {
  Bytes bytes = raw::segment(type, 0x30, 56);
  raw::set(bytes, 36, flags);
  raw::set(bytes, 44, 7);
  bytes[48] = 3;
  bytes[49] = 2;
  raw::set(bytes, 50, "gtrbq");
  return bytes;
}

}  // namespace

TEST(Verbs, InquireAndSetAttributes) {
  raw::Running running;
  running.queueManager.defineQueue("A",
                                   {.attributes = {.integers = {{8, 1}, {9, 2}}, .texts = {{2013, "abcd"}}}});
  running.queueManager.put("A", {.data = "x"});
  raw::Session client(running.queueManager.port());
  std::int32_t queue = client.open("A", InquireAndSet);
  EXPECT_EQ(raw::reason(client.exchange(attributesRequest(0x88, queue, {2013, 9}, {5}, "EFGH", 1, 4))), 0);

  Bytes inquire = attributesRequest(0x89, queue, {3, 2013, 9}, {}, "", 2, 4);
  Bytes reply = client.exchange(inquire);
  Bytes expected = raw::segment(0x99, 0x30, 80);
  raw::set(expected, 28, 0);
  raw::set(expected, 44, raw::text(inquire, 44, 24));
  raw::set(expected, 68, 1);
  raw::set(expected, 72, 5);
  raw::set(expected, 76, "EFGH");
  raw::expectBytes(reply, expected);

  running.queueManager.failNext(Step::inquire, {.numbers = {{Field::integerCount, 1000}}});
  reply = client.exchange(inquire);
  EXPECT_EQ(raw::number(reply, 48), 1000);
  EXPECT_EQ(raw::text(reply, reply.size() - 4, 4), "EFGH");
  EXPECT_EQ(reply.size(), 80u + 4 * 998);
}

TEST(Verbs, PublishToSubscriptions) {
  raw::Running running;
  running.queueManager.defineTopic("PRICES", "prices");
  raw::Session client(running.queueManager.port());
  Bytes reply = client.exchange(subscribeRequest("prices/tea"));
  ASSERT_EQ(raw::reason(reply), 0);
  std::size_t resolved = 52 + static_cast<std::size_t>(raw::number(reply, 52 + 292 + 4));
  EXPECT_EQ(raw::text(reply, resolved, 10), "prices/tea");
  std::int32_t managedQueue = raw::handle(reply);
  std::int32_t subscription = raw::number(reply, 44);

  Bytes open = raw::openRequest("PRICES", Output);
  raw::set(open, 52, 8);
  Bytes tail(open.begin() + 444, open.end());
  open.resize(444 + 4);
  raw::set(open, 44 + 336 + 4, 400);
  raw::set(open, 44 + 336 + 12, 3);
  raw::set(open, 444, std::string_view("tea\0", 4));
  open.insert(open.end(), tail.begin(), tail.end());
  raw::set(open, 4, static_cast<std::int32_t>(htonl(static_cast<std::uint32_t>(open.size()))));
  std::int32_t topic = raw::handle(client.exchange(open));
  EXPECT_EQ(raw::reason(client.exchange(raw::putRequest(topic, "1.20"))), 0);
  EXPECT_EQ(raw::data(client.exchange(raw::getRequest(managedQueue))), "1.20");

  client.exchange(raw::closeRequest(subscription));
  EXPECT_EQ(raw::reason(client.exchange(raw::putRequest(topic, "1.30"))), 0);
  EXPECT_EQ(raw::reason(client.exchange(raw::getRequest(managedQueue))), 2033);
}

TEST(Verbs, PutWithoutReplyAndTellLater) {
  constexpr std::int32_t Asynchronous = 0x10000;
  raw::Running running;
  raw::Session client(running.queueManager.port());
  Bytes tags = client.exchange(tagRequest());
  EXPECT_EQ(raw::text(tags, 68, 4), "SPRO");
  EXPECT_EQ(raw::number(tags, 80), 255);
  EXPECT_EQ(raw::number(tags, 84), 24);
  EXPECT_EQ(tags.size(), 116u);

  std::int32_t queue = client.open("Q", Output);
  running.queueManager.failNext(Step::put, {.skip = 1, .result = {{2, 2053}}});
  for (const char* text : {"one", "two", "three"}) client.send(raw::putRequest(queue, text, Asynchronous));
  Bytes status = raw::segment(0x8D, 0x30, 48 + 224);
  raw::set(status, 48, "STAT");
  raw::set(status, 52, 1);
  Bytes reply = client.exchange(status);
  EXPECT_EQ(raw::number(reply, 48 + 8), 2);
  EXPECT_EQ(raw::number(reply, 48 + 12), 2053);
  EXPECT_EQ(raw::number(reply, 48 + 16), 2);
  EXPECT_EQ(raw::number(reply, 48 + 24), 1);
  EXPECT_EQ(raw::text(reply, 48 + 32, 2), "Q ");
  EXPECT_EQ(running.queueManager.messages("Q").size(), 2u);
}

TEST(Verbs, MakeDynamicQueuesThatGoWithTheirHandle) {
  raw::Running running;
  running.queueManager.defineQueue("MODEL", {.model = true});
  raw::Session client(running.queueManager.port());
  Bytes open = raw::openRequest("MODEL", Input | Output);
  raw::set(open, 44 + 108, "REPLY.*");
  Bytes reply = client.exchange(open);
  std::string name(raw::text(reply, 56, 48));
  EXPECT_EQ(name.substr(0, 6), "REPLY.");
  EXPECT_NE(name[6], '*');
  client.exchange(raw::putRequest(raw::handle(reply), "answer"));
  name.resize(name.find(' '));
  EXPECT_EQ(running.queueManager.messages(name).size(), 1u);
  client.exchange(raw::closeRequest(raw::handle(reply)));
  EXPECT_EQ(raw::reason(client.exchange(raw::openRequest(name, Input))), 2085);
}

TEST(Verbs, KeepPreparedBranchesForAnotherConnection) {
  constexpr std::int32_t Syncpoint = 0x2, Success = 0x04000000, StartScan = 0x01000000;
  const Bytes xaOpen = raw::segment(0xA3, 0x30, 46);
  raw::Running running;
  {
    raw::Session client(running.queueManager.port());
    EXPECT_EQ(raw::number(client.exchange(transactionRequest(0xA1)), 32), -6) << "before xa_open";
    client.exchange(xaOpen);
    EXPECT_EQ(raw::number(client.exchange(transactionRequest(0xA1)), 32), 0);
    client.exchange(raw::putRequest(client.open("Q", Output), "kept", Syncpoint));
    EXPECT_EQ(raw::number(client.exchange(transactionRequest(0xA2, Success)), 32), 0);
    EXPECT_EQ(raw::number(client.exchange(transactionRequest(0xA5)), 32), 0);
  }
  EXPECT_TRUE(running.queueManager.waitUntil([](const Counters& now) { return now.sockets == 0; }));
  raw::Session client(running.queueManager.port());
  client.exchange(xaOpen);
  Bytes recover = raw::segment(0xA9, 0x30, 48);
  raw::set(recover, 36, StartScan);
  raw::set(recover, 44, 10);
  Bytes reply = client.exchange(recover);
  EXPECT_EQ(raw::number(reply, 44), 1);
  EXPECT_EQ(raw::text(reply, 48, 12), raw::text(transactionRequest(0xA6), 44, 12));
  EXPECT_EQ(running.queueManager.messages("Q").size(), 0u);
  EXPECT_EQ(raw::number(client.exchange(transactionRequest(0xA6)), 32), 0);
  EXPECT_EQ(running.queueManager.messages("Q").size(), 1u);
}

// What is not laid out as it must be is reported, and ends the connection.
TEST(Verbs, ReportWhatAClientDoesWrong) {
  struct {
    const char* problem;
    std::function<void(Bytes&)> spoil;
  } cases[] = {
      {"too many", [](Bytes& put) { raw::set(put, 536, 4); }},
      {"early", [](Bytes& put) { raw::set(put, 536, 6); }},
      {"byte order", [](Bytes& put) { put[8] = 1; }},
      {"call length", [](Bytes& put) { raw::set(put, 28, 0); }},
      {"version", [](Bytes& put) { raw::set(put, 412, 9); }},
      {"CCSID", [](Bytes& put) { put[24] = 0; }},
      {"marked", [](Bytes& put) { put[10] = 0x20; }},
      {"type 200", [](Bytes& put) { put[9] = 200; }},
      {"TSHX", [](Bytes& put) { put[3] = 'X'; }},
  };
  for (const auto& test : cases) {
    standin::QueueManager queueManager;
    queueManager.defineQueue("Q");
    raw::Session client(queueManager.port());
    Bytes put = raw::putRequest(client.open("Q", Output), "hello");
    test.spoil(put);
    EXPECT_TRUE(client.exchange(put).empty());
    EXPECT_NE(queueManager.problems().find(test.problem), std::string::npos) << queueManager.problems();
    EXPECT_TRUE(queueManager.messages("Q").empty());
  }
}
