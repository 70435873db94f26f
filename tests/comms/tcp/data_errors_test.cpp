// What a socket library of the test's own reports to the data path.
#include <thread>
#include <vector>

#include "lib/comms/tcp/tcp_transport.h"
#include "platform/common/socket_errors.h"
#include "platform/common/synchronisation.h"
#include "platform/sockets/bsd_sockets.h"
#include "platform/sockets/send_progress.h"
#include "platform/sockets/socket_table.h"
#include "tests/comms/tcp/tcp_conversation.h"

namespace {

// Errors that the next reads report before one comes through to the system.
std::vector<int> readErrors;
int reads = 0;
bool othersSend = false;  // meanwhile, on the same socket

decltype(kx::WinsockEntryTable::recv) systemRead = nullptr;

int readAsTold(int socket, char* buffer, int length, int flags) {
  ++reads;
  if (readErrors.empty()) return systemRead(socket, buffer, length, flags);
  if (othersSend) {
    EXPECT_EQ(1, ::send(socket, "x", 1, 0));
  }
  while (kx::sendProgressOf(socket).Waiting != 0) std::this_thread::yield();
  kx::socketError = readErrors.back();
  readErrors.pop_back();
  return -1;
}

class DataErrors : public TcpConversation {
 protected:
  void SetUp() override {
    static std::vector<kx::LibraryFunction> functions;
    const auto system = kx::bsdSocketFunctions();
    functions.assign(system.begin(), system.end());
    for (auto& function : functions) {
      if (function.name != std::string_view("recv")) continue;
      systemRead = reinterpret_cast<decltype(systemRead)>(function.address);
      function.address = reinterpret_cast<void*>(readAsTold);
    }
    kx::registerBuiltInLibrary("wsock32", functions);
  }

  // A blocking socket whose reads expire, as the receive time-out asks for.
  void connectBlocking() {
    allocate();
    conversation->Tcp.Blocking = 1;
    conversation->Tcp.ReadsExpire = 1;
    ASSERT_EQ(0, initiate(listener.address())) << errorText();
    partner = LoopbackPartner(listener.accept());
    reads = 0;
  }
};

TEST_F(DataErrors, ExpiredReadsAddUpToTheTimeOut) {
  const std::vector<int> expired(10, kx::socketTimedOut);
  connectBlocking();
  conversation->RcvTimeoutLimit = 65;
  conversation->RcvWaitSlice = 30;
  conversation->RcvTimeout = 65;
  readErrors = expired;
  EXPECT_EQ(kx::receiveTimedOut, receive());
  EXPECT_EQ(3, reads);
  EXPECT_EQ("20009271 10060 10060 [TO.PARTNER][" + listener.address() + "][recv()]", errorText());

  // An unanswered heartbeat shortens the wait, and without a limit nothing else ends it.
  for (const std::int32_t limit : {65, 0}) {
    connectBlocking();
    conversation->RcvTimeoutLimit = limit;
    conversation->RcvWaitSlice = 30;
    kx::setOption(conversation, kx::convHeartbeatSent);
    readErrors = expired;
    EXPECT_EQ(kx::receiveTimedOut, receive());
    EXPECT_EQ(2, reads);
  }
  connectBlocking();
  readErrors = expired;
  partner.send(makeSegment("late"));
  EXPECT_EQ(0, receive());
  EXPECT_EQ(11, reads);
}

// Else none of its heartbeats would be due while others send, nor their answers be missed.
TEST_F(DataErrors, ExpiredReadsOfASharedSocketAddUpWhateverThePartnerTakes) {
  connectBlocking();
  kx::setOption(conversation, kx::convPrimary);
  readErrors.assign(20, kx::socketTimedOut);
  partner.send(makeSegment("late"));
  othersSend = true;
  for (const auto& [interval, expected] : {std::pair{300, 10}, {60, 2}}) {
    conversation->HeartbeatInterval = interval;
    reads = 0;
    EXPECT_EQ(kx::receiveTimedOut, receive());
    EXPECT_EQ(expected, reads);
  }
  othersSend = false;
  kx::clearOption(conversation, kx::convPrimary);
}

TEST_F(DataErrors, AnInterruptedReadIsTriedAgain) {
  connect();
  readErrors = {kx::socketInterrupted, kx::socketWouldBlock, kx::socketInterrupted};
  partner.send(makeSegment("there"));
  EXPECT_EQ(0, receive());
  EXPECT_EQ(makeSegment("there"), received);
}

TEST_F(DataErrors, AReplyCostsTwoReadsAtMost) {
  constexpr int exchanges = 100;
  connect();
  reads = 0;
  const auto request = makeSegment("request");
  std::thread answering([&] {
    for (int i = 0; i < exchanges; ++i) {
      partner.receive(request.size());
      partner.send(makeSegment("first") + makeSegment("second"));
    }
  });
  for (int i = 0; i < exchanges; ++i) {
    EXPECT_EQ(0, send(request));
    EXPECT_EQ(0, receive());
    EXPECT_EQ(0, receive());  // came with the first
  }
  answering.join();
  EXPECT_LE(reads, 2 * exchanges);
}

// For the TLS toolkit, which waits by itself.
TEST_F(DataErrors, UnderTlsEventsTheCallsDoNotWait) {
  connect();
  conversation->SecureHandle = this;
  work.Configuration.TlsFlags = kx::tlsUseIoEvents;
  char buffer[100];
  std::uint32_t length = sizeof buffer;
  readErrors = {kx::socketWouldBlock};
  EXPECT_EQ(kx::wouldBlock, kx::cciTcpReceiveBytes(&work, conversation, &length, buffer));
  partner.send("plain bytes");
  EXPECT_EQ(0, kx::cciTcpReceiveBytes(&work, conversation, &length, buffer));
  EXPECT_EQ("plain bytes", std::string(buffer, length));

  // The socket takes a part, then nothing more.
  const std::string much(64 * 1024 * 1024, 'x');
  const auto count = static_cast<std::uint32_t>(much.size());
  EXPECT_EQ(0, kx::cciTcpSend(&work, conversation, count, much.data(), &transferState));
  EXPECT_GT(conversation->BytesSent, 0U);
  EXPECT_LT(conversation->BytesSent, count);
  EXPECT_EQ(kx::socketWouldBlock, kx::winsock.WSAGetLastError());
  std::int32_t result = 0;
  for (int tries = 0; result == 0 && tries < 100; ++tries)  // the system may have made some room meanwhile
    result = kx::cciTcpSend(&work, conversation, count, much.data(), &transferState);
  EXPECT_EQ(kx::wouldBlock, result);
  conversation->SecureHandle = nullptr;
}

}  // namespace
