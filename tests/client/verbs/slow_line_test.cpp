// A long put over a line that takes seconds for it, on a channel whose heartbeats come every two seconds.
#include <atomic>
#include <chrono>
#include <latch>
#include <thread>
#include <vector>

#include "tests/client/verbs/application.h"
#include "tests/comms/tcp/loopback_partner.h"

namespace {

// Stands between one client and the queue manager, and is slow to read what the client sends.
class SlowRelay {
 public:
  SlowRelay(std::uint16_t port, std::size_t bytesASecond) : bytesASecond_(bytesASecond) {
    thread_ = std::thread([this, port] { serve(port); });
  }
  ~SlowRelay() { thread_.join(); }

  std::string address() const { return listener_.address(); }
  std::atomic<std::size_t> passed{0};  // of the client's bytes

 private:
  void serve(std::uint16_t port) {
    const int client = listener_.accept();
    constexpr int room = 65536;  // what waits here, the client cannot see
    setsockopt(client, SOL_SOCKET, SO_RCVBUF, &room, sizeof room);
    const int server = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    const sockaddr_in address = loopbackAddress(port);
    EXPECT_EQ(0, connect(server, reinterpret_cast<const sockaddr*>(&address), sizeof address));
    const LoopbackPartner toClient(client), toServer(server);
    std::thread back([&] { pass(server, toClient, [](std::size_t) {}); });
    pass(client, toServer, [this](std::size_t length) {
      passed += length;
      std::this_thread::sleep_for(std::chrono::microseconds(length * 1000000 / bytesASecond_));
    });
    back.join();
  }

  static void pass(int from, const LoopbackPartner& to, const std::function<void(std::size_t)>& afterEach) {
    char bytes[32768];
    for (ssize_t length; (length = recv(from, bytes, sizeof bytes, 0)) > 0;) {
      if (!to.send({bytes, static_cast<std::size_t>(length)})) break;
      afterEach(static_cast<std::size_t>(length));
    }
    to.breakOff();
  }

  const std::size_t bytesASecond_;
  LoopbackListener listener_;
  std::thread thread_;
};

constexpr std::size_t megabyte = 1 << 20;

class SlowLine : public testing::Test {
 protected:
  SlowLine() {
    setenv("KXCLNTCF", dataDirectory().file("client.ini").c_str(), 1);
    queueManager.defineQueue("Q");
  }
  ~SlowLine() override { EXPECT_EQ(queueManager.problems(), ""); }

  Application connectedOver(const SlowRelay& relay, std::int32_t sharing = 10) const {
    Application application(queueManager);
    application.definition.SharingConversations = sharing;
    application.definition.Version = KXCD_LAST_VERSION;
    application.definition.HeartbeatInterval = 2;
    std::ranges::fill(application.definition.ConnectionName, '\0');
    relay.address().copy(application.definition.ConnectionName, sizeof application.definition.ConnectionName);
    EXPECT_EQ(application.connect(KXCNO_HANDLE_SHARE_BLOCK), done);
    return application;
  }

  standin::QueueManager queueManager;
};

TEST_F(SlowLine, LetsHeartbeatsAndOtherConversationsInBetweenTheSegmentsOfALongPut) {
  dataDirectory().write("client.ini", "TCP:\nClntSndBuffSize=65536\n");
  const SlowRelay relay(queueManager.port(), megabyte);
  Application bulk = connectedOver(relay), brief = connectedOver(relay);
  std::atomic<bool> isOver = false;
  std::thread putting([&] {
    EXPECT_EQ(bulk.put1("Q", std::string(7 * megabyte, 'x')), done);
    isOver = true;
  });

  // Answers make heartbeats needless, so first there are none for four seconds.
  while (relay.passed < 4 * megabyte && !isOver) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  for (int i = 0; i < 4; ++i) {
    const std::size_t before = relay.passed;
    EXPECT_EQ(brief.put1("Q", "x"), done);
    EXPECT_LT(relay.passed - before, 2 * megabyte) << "the buffers on the way hold far less";
  }
  putting.join();
  EXPECT_GT(queueManager.requests(standin::Step::heartbeat), 0);
  EXPECT_EQ(brief.disconnect(), done);
  EXPECT_EQ(bulk.disconnect(), done);
}

// The put has long been written when the first megabyte is through. Then a heartbeat lies behind the rest, or
// the time for the reply runs out: the ways to wait for it have each their own.
TEST_F(SlowLine, KeepsItsPartnerWhileMegabytesAreOnTheirWay) {
  const struct {
    std::int32_t sharing;
    const char* settings;
  } cases[] = {{10, ""}, {0, ""}, {0, "TCP:\nBlocking=Yes\n"}, {0, "TCP:\nBlocking=Yes\nRcvTimeOut=No\n"}};
  std::vector<std::thread> applications;
  for (const auto& [sharing, settings] : cases) {
    dataDirectory().write("client.ini", settings);  // which each thread reads once
    std::latch connected(1);
    applications.emplace_back([this, sharing, &connected] {
      const SlowRelay relay(queueManager.port(), megabyte / 2);
      Application application = connectedOver(relay, sharing);
      connected.count_down();
      EXPECT_EQ(application.put1("Q", std::string(4 * megabyte, 'x')), done);
      EXPECT_EQ(application.disconnect(), done);
    });
    connected.wait();
  }
  for (auto& application : applications) application.join();
}

}  // namespace
