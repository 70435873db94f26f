// Applications whose channel has send and receive exits, and a queue manager with their other ends.
#include <gtest/gtest.h>

#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "lib/client/channels/channel_table.h"
#include "platform/channel/thread_work_area.h"
#include "tests/client/exits/exit_fixture.h"
#include "tests/client/exits/sealed_segments.h"
#include "tests/client/verbs/application.h"
#include "tests/queuemanager/segments.h"

namespace {

using standin::Bytes;
using standin::Step;

std::optional<Bytes> answerSecurityExit(const Bytes& message) {
  if (std::string(message.begin(), message.end()) != "hello") return {};
  return Bytes{'h', 'i'};
}

std::string fixedFields(const std::vector<kx::ChannelExit>& exits, std::string kx::ChannelExit::*text,
                        std::size_t width) {
  std::string fields;
  for (const auto& exit : exits) (fields += exit.*text).resize(fields.size() / width * width + width, ' ');
  return fields;
}

class ChannelTraffic : public testing::Test {
 protected:
  ChannelTraffic() {
    setenv("ZVT_DATA_DIRECTORY", directory.path().c_str(), 1);
    setenv("HOME", directory.path().c_str(), 1);
    setenv("KXCLNTCF", directory.file("client.ini").c_str(), 1);
    definition.Cd.ChannelType = KXCHT_CLIENT_CONNECTION;
    definition.Cd.TransportType = KXTRANSPORT_TCP;
    setField(definition.Cd.ChannelName, "TO.STANDIN");
    setField(definition.Cd.ConnectionName, queueManager.address());
    queueManager.defineQueue("Q");
  }
  ~ChannelTraffic() override {
    EXPECT_TRUE(queueManager.waitUntil([](const standin::Counters& now) { return now.sockets == 0; }));
    EXPECT_EQ(queueManager.problems(), "");
    EXPECT_FALSE(isExitLibraryLoaded());
  }

  // Send and receive exits that do the same to their direction.
  void useExits(const std::string& userData) {
    definition.Exits.Send = {{sampleExit("sealing"), userData}};
    definition.Exits.Receive = {{sampleExit("unsealing"), userData}};
  }

  Answer connect(Application* application, std::int32_t connectOptions = KXCNO_NONE) {
    const auto& send = definition.Exits.Send;
    const auto& receive = definition.Exits.Receive;
    auto sendNames = fixedFields(send, &kx::ChannelExit::Name, KX_EXIT_NAME_LENGTH);
    auto sendData = fixedFields(send, &kx::ChannelExit::UserData, KX_EXIT_DATA_LENGTH);
    auto receiveNames = fixedFields(receive, &kx::ChannelExit::Name, KX_EXIT_NAME_LENGTH);
    auto receiveData = fixedFields(receive, &kx::ChannelExit::UserData, KX_EXIT_DATA_LENGTH);
    KXCD cd = definition.Cd;
    cd.SendExitsDefined = static_cast<std::int32_t>(send.size());
    cd.SendExitPtr = sendNames.data();
    cd.SendUserDataPtr = sendData.data();
    cd.ReceiveExitsDefined = static_cast<std::int32_t>(receive.size());
    cd.ReceiveExitPtr = receiveNames.data();
    cd.ReceiveUserDataPtr = receiveData.data();
    KXCNO options = KXCNO_DEFAULT;
    options.Version = 2;
    options.Options = connectOptions;
    options.ClientConnPtr = &cd;
    KXCONNX("", &options, &application->hconn, &application->answer.compCode, &application->answer.reason);
    return application->answer;
  }

  static void expectRoundTrips(Application* application) {
    KXHOBJ queue = KXHOBJ_NONE;
    ASSERT_EQ(application->open("Q", KXOO_INPUT_SHARED | KXOO_OUTPUT, &queue), done);
    for (const std::size_t length : {0, 10, 5000, 100000}) {
      SCOPED_TRACE(length);
      std::string sent(length, 'm');
      for (std::size_t i = 0; i < length; ++i) sent[i] = static_cast<char>(i * 7);
      EXPECT_EQ(application->put(queue, sent), done);
      std::string got(length + 1, '.');
      EXPECT_EQ(application->get(queue, &got), done);
      EXPECT_TRUE(got == sent);
    }
    EXPECT_EQ(application->close(&queue), done);
  }

  TemporaryDirectory directory;
  // Its segments leave room for the seal.
  standin::QueueManager queueManager{
      {.maxSegmentSize = 32000,
       .conversationsPerSocket = 10,
       .exits = {.security = answerSecurityExit, .receive = unsealSegment, .send = sealSegment}}};
  kx::ChannelDefinition definition = kx::defaultChannelDefinition();
};

TEST_F(ChannelTraffic, IsAlteredAndRestoredByExits) {
  for (const char* userData : {"", "own"}) {
    for (const int conversations : {1, 10}) {
      SCOPED_TRACE(std::string(userData) + " " + std::to_string(conversations));
      useExits(userData);
      definition.Cd.SharingConversations = conversations;
      Application application(queueManager);
      ASSERT_EQ(connect(&application), done);
      if (conversations == 1) queueManager.failNext(Step::get, {.heartbeats = 2});
      expectRoundTrips(&application);
      EXPECT_EQ(application.disconnect(), done);
    }
  }
}

TEST_F(ChannelTraffic, EndsItsExitsOnEverySocketOfAThread) {
  ExitWatch exits;
  useExits("own");
  Application sharing(queueManager), alone(queueManager);
  ASSERT_EQ(connect(&sharing), done);
  definition.Cd.SharingConversations = 0;
  ASSERT_EQ(connect(&alone, KXCNO_HANDLE_SHARE_BLOCK), done);
  for (Application* application : {&alone, &sharing}) {
    exits.takeCalls();
    EXPECT_EQ(application->disconnect(), done);
    const auto isEnd = [](const std::string& call) { return call.ends_with("/12"); };
    EXPECT_EQ(std::ranges::count_if(exits.takeCalls(), isEnd), 2);
  }
}

TEST_F(ChannelTraffic, RunsTheExitsAlsoAtTheSecondAddress) {
  useExits("own");
  setField(definition.Cd.ConnectionName, "127.0.0.1(1)," + queueManager.address());
  Application application(queueManager);
  ASSERT_EQ(connect(&application), done);
  expectRoundTrips(&application);
  EXPECT_EQ(application.disconnect(), done);
}

// An administrator's files alone tell where the queue manager, its channel and the libraries of the exits
// are.
TEST_F(ChannelTraffic, RunsTheExitsOfAChannelTable) {
  directory.write("client.ini", "CHANNELS:\nChannelDefinitionDirectory=" + directory.path() +
                                    "\nChannelDefinitionFile=table\nClientExitPath:\nExitsDefaultPath64=" +
                                    std::filesystem::absolute(KX_BUILD_DIRECTORY).string() + "\n");
  definition.Exits.Send = {{"sample_channel_exits(sealing)", "own"}};
  definition.Exits.Receive = {{"sample_channel_exits(unsealing)", "own"}};
  setField(definition.Cd.SecurityExit, "sample_channel_exits(talking)");
  setField(definition.Cd.SecurityUserData, "hello");
  kx::Work work;
  kx::ChannelTable* table = nullptr;
  ASSERT_EQ(rcdOpenChannelTable(&work, kx::TableUse::update, directory.file("table").c_str(), &table), 0);
  ASSERT_EQ(rcdWriteChannelDef(&work, table, definition), 0);
  rcdCloseChannelTable(&work, table);

  Application application(queueManager);
  KXCONN("", &application.hconn, &application.answer.compCode, &application.answer.reason);
  ASSERT_EQ(application.answer, done);
  EXPECT_EQ(queueManager.requests(Step::userIdentifier), 0) << "the security exits speak in its place";
  expectRoundTrips(&application);
  EXPECT_EQ(application.disconnect(), done);
}

// Every conversation of the socket has exits of its own, which keep their own buffers.
TEST_F(ChannelTraffic, PassesTheExitsOfManyThreadsOnOneSocket) {
  useExits("own");
  Application first(queueManager);
  ASSERT_EQ(connect(&first, KXCNO_HANDLE_SHARE_BLOCK), done);
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([this] {
      Application application(queueManager);
      ASSERT_EQ(connect(&application, KXCNO_HANDLE_SHARE_BLOCK), done);
      for (int round = 0; round < 50; ++round) EXPECT_EQ(application.put1("Q", "a message"), done);
      EXPECT_EQ(application.disconnect(), done);
    });
  }
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(queueManager.requests(Step::startConversation), 8);
  EXPECT_EQ(queueManager.messages("Q").size(), 400U);
  EXPECT_EQ(first.disconnect(), done);
}

TEST_F(ChannelTraffic, BeginsWhenItsExitsAllowIt) {
  const standin::QueueManager partner;  // without exits of its own
  setField(definition.Cd.ConnectionName, partner.address());
  const struct {
    kx::ChannelExit exit;
    Answer answer;
  } cases[]{
      {scripted("11=-5"), done},  // does without further calls
      {scripted("11=-6"), failed(KXRC_CHANNEL_NOT_AVAILABLE)},
      {scripted("11=-4"), failed(KXRC_CHANNEL_ERROR)},
      {{"missing(exit)", ""}, failed(KXRC_QUEUE_MANAGER_UNAVAILABLE)},
  };
  for (const auto& [exit, answer] : cases) {
    SCOPED_TRACE(exit.Name + exit.UserData);
    definition.Exits.Send = {exit};
    Application application(queueManager);
    EXPECT_EQ(connect(&application), answer);
    if (answer == done) {
      EXPECT_EQ(application.disconnect(), done);
    }
    EXPECT_FALSE(isExitLibraryLoaded());
  }
}

// With what the older protocol has: no conversation shares its socket, and nothing is compressed.
TEST_F(ChannelTraffic, GoesOnWhenAnExitHoldsItToAnOldProtocol) {
  standin::QueueManager partner({.conversationsPerSocket = 10, .compression = KXCOMPRESS_ZLIB_FAST});
  partner.defineQueue("Q");
  setField(definition.Cd.ConnectionName, partner.address());
  definition.Cd.SharingConversations = 10;
  definition.Cd.MsgCompList[0] = KXCOMPRESS_ZLIB_FAST;
  for (const char* level : {"9", "8", "7", "4"}) {
    SCOPED_TRACE(level);
    definition.Exits.Send = {scripted(std::string("0=0,0,0,0,") + level)};
    Application application(partner);
    ASSERT_EQ(connect(&application), done);
    expectRoundTrips(&application);
    EXPECT_EQ(application.disconnect(), done);
  }
  EXPECT_EQ(partner.problems(), "");
}

TEST_F(ChannelTraffic, EndsWhenAnExitFindsItWrong) {
  useExits("");
  Application application(queueManager);
  ASSERT_EQ(connect(&application), done);
  queueManager.failNext(Step::putOne, {.edit = [](Bytes& reply) { reply.back() ^= 1; }});
  EXPECT_EQ(application.put1("Q", "a message"), failed(KXRC_CONNECTION_BROKEN));
  EXPECT_EQ(application.put1("Q", "a message"), failed(KXRC_CONNECTION_BROKEN));
  EXPECT_EQ(queueManager.requests(Step::putOne), 1);
  application.disconnect();
}

}  // namespace
