#include "platform/sockets/socket_table.h"

#include <gtest/gtest.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <cerrno>
#include <string>
#include <vector>

#include "platform/common/socket_errors.h"
#include "platform/sockets/platform_libraries.h"

namespace {

using kx::winsock;

int anyFunction() {
  return 0;
}

// What a library that was built in under this name offers.
void offer(const char* library, const std::vector<const char*>& names) {
  static std::vector<std::vector<kx::LibraryFunction>> kept;
  auto& functions = kept.emplace_back();
  for (const char* name : names) functions.push_back({name, reinterpret_cast<void*>(anyFunction)});
  kx::registerBuiltInLibrary(library, functions);
}

const std::vector<const char*> allFunctions{
    "socket",        "WSAStartup",  "closesocket",   "connect",         "listen",      "bind",
    "send",          "recv",        "accept",        "setsockopt",      "ioctlsocket", "inet_ntoa",
    "inet_addr",     "gethostname", "gethostbyaddr", "gethostbyname",   "getpeername", "getsockname",
    "getservbyname", "htons",       "ntohs",         "WSAGetLastError", "select",      "__WSAFDIsSet"};

std::vector<const char*> allExcept(const std::string& left) {
  auto names = allFunctions;
  std::erase_if(names, [&](const char* name) { return left == name; });
  return names;
}

TEST(SocketTable, IsFilledOnceAndTheFirstMissingFunctionIsNamed) {
  kx::MissingSocketFunction missing;
  EXPECT_FALSE(kx::loadSocketFunctions("no-such-sockets", &missing));
  EXPECT_STREQ("no-such-sockets", missing.name);
  EXPECT_EQ(ENOENT, missing.systemError);

  // What one library lacks may come from the next.
  offer("first", {"socket", "listen", "select"});
  EXPECT_FALSE(kx::loadSocketFunctions("first", &missing));
  EXPECT_STREQ("closesocket", missing.name);
  EXPECT_EQ(ENOSYS, missing.systemError);
  const auto firstSocket = winsock.socket;

  offer("second", allExcept("WSAStartup"));
  EXPECT_TRUE(kx::loadSocketFunctions("second", &missing)) << missing.name;
  EXPECT_EQ(nullptr, winsock.WSAStartup);
  EXPECT_EQ(firstSocket, winsock.socket);

  EXPECT_TRUE(kx::loadSocketFunctions("no-such-sockets", &missing));
}

class SystemSockets : public testing::Test {
 protected:
  void SetUp() override {
    kx::MissingSocketFunction missing;
    ASSERT_TRUE(kx::loadSocketFunctions("wsock32", &missing)) << missing.name;
  }

  // Two connected ends over loopback.
  void connectPair() {
    const int listener = winsock.socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    int length = sizeof address;
    ASSERT_EQ(0, winsock.bind(listener, reinterpret_cast<sockaddr*>(&address), length));
    ASSERT_EQ(0, winsock.listen(listener, 1));
    ASSERT_EQ(0, winsock.getsockname(listener, reinterpret_cast<sockaddr*>(&address), &length));
    near = winsock.socket(AF_INET, SOCK_STREAM, 0);
    ASSERT_EQ(0, winsock.connect(near, reinterpret_cast<sockaddr*>(&address), length));
    far = winsock.accept(listener, nullptr, nullptr);
    ASSERT_GE(far, 0);
    winsock.closesocket(listener);
  }
  void TearDown() override {
    if (near >= 0) winsock.closesocket(near);
    if (far >= 0) winsock.closesocket(far);
  }

  int near = -1;
  int far = -1;
};

TEST_F(SystemSockets, OptionsTakeTheirOwnForms) {
  connectPair();
  const kx::SocketTimeout timeout{.milliseconds = 1500, .reserved = 0};
  const kx::SocketLinger lingering{.on = 1, .seconds = 10};
  ASSERT_EQ(0, winsock.setsockopt(near, SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof timeout));
  ASSERT_EQ(0, winsock.setsockopt(near, SOL_SOCKET, SO_LINGER, &lingering, sizeof lingering));
  timeval limit{};
  linger linger{};
  socklen_t length = sizeof limit;
  getsockopt(near, SOL_SOCKET, SO_RCVTIMEO, &limit, &length);
  length = sizeof linger;
  getsockopt(near, SOL_SOCKET, SO_LINGER, &linger, &length);
  EXPECT_EQ(1, limit.tv_sec);
  EXPECT_NEAR(500000, limit.tv_usec, 10000);
  EXPECT_EQ(1, linger.l_onoff);
  EXPECT_EQ(10, linger.l_linger);
}

TEST_F(SystemSockets, ErrorsAreNumberedAsTheTransportsExpect) {
  connectPair();
  std::uint32_t nonBlocking = 1;
  ASSERT_EQ(0, winsock.ioctlsocket(near, FIONBIO, &nonBlocking));
  char byte = 0;
  EXPECT_EQ(-1, winsock.recv(near, &byte, 1, 0));
  EXPECT_EQ(kx::socketWouldBlock, winsock.WSAGetLastError());

  // The second send finds the partner gone; no signal ends the process.
  winsock.closesocket(std::exchange(far, -1));
  int sent = 0;
  for (int i = 0; i < 1000 && sent >= 0; ++i) sent = winsock.send(near, "x", 1, 0);
  EXPECT_EQ(-1, sent);
  EXPECT_EQ(kx::socketConnectionReset, winsock.WSAGetLastError());

  EXPECT_EQ(0, winsock.closesocket(near));
  EXPECT_EQ(-1, winsock.closesocket(std::exchange(near, -1)));
  EXPECT_EQ(kx::socketNotASocket, winsock.WSAGetLastError());
}

}  // namespace
