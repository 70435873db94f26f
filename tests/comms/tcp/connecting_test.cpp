#include <fcntl.h>

#include <cerrno>
#include <cstdlib>
#include <functional>
#include <vector>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/records/session_record.h"
#include "lib/comms/tcp/address_texts.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "platform/common/socket_errors.h"
#include "platform/common/synchronisation.h"
#include "platform/sockets/bsd_sockets.h"
#include "tests/comms/tcp/tcp_conversation.h"

namespace {

class Connecting : public TcpConversation {
 protected:
  std::string host(std::string_view pattern) const {
    std::string text(pattern);
    text.replace(text.find('#'), 1, std::to_string(listener.port()));
    return text;
  }
  void startFrom(std::string_view localAddress) {
    std::memset(config.LocalAddress, 0, sizeof config.LocalAddress);
    localAddress.copy(config.LocalAddress, sizeof config.LocalAddress);
  }
  int localPort() const {
    sockaddr_in address{};
    socklen_t length = sizeof address;
    getsockname(conversation->Socket, reinterpret_cast<sockaddr*>(&address), &length);
    return ntohs(address.sin_port);
  }
};

TEST_F(Connecting, FindsThePartnerInTheConnectionName) {
  for (const char* name : {"127.0.0.1(#)", "127.0.0.1 (#) and more", "localhost(#)", "127.0.0.1%4(#)"}) {
    allocate();
    EXPECT_EQ(0, initiate(host(name))) << name << errorText();
    EXPECT_EQ(listener.address(), conversation->PeerName);
    EXPECT_EQ(listener.address(), conversation->TraceRemoteAddress);
    EXPECT_EQ("127.0.0.1(" + std::to_string(localPort()) + ")", conversation->LocalAddress);
    EXPECT_EQ(32756U, conversation->MaxSize);
    EXPECT_EQ(1U, conversation->Outbound);
  }
  config.Tcp.Port = listener.port();
  EXPECT_EQ(0, initiate("127.0.0.1"));
}

TEST_F(Connecting, SaysWhyItFailed) {
  const auto fails = [this](kx::ResultCode code, std::string_view name, const std::string& error) {
    allocate();
    transferState = 0;
    EXPECT_EQ(code, initiate(name));
    EXPECT_EQ(error, errorText());
    EXPECT_EQ(1U, transferState);
    EXPECT_EQ(kx::noSocket, conversation->Socket);
  };
  fails(kx::addressNotValid, "127.0.0.1(65536)", "20009203 1 1 ['127.0.0.1(65536)'][TCP/IP][ (xcsAtoi32)]");
  // The fields of definitions are padded.
  fails(kx::addressNotValid, "127.0.0.1(65536)" + std::string(30, ' '),
        "20009203 1 1 ['127.0.0.1(65536)'][TCP/IP][ (xcsAtoi32)]");
  fails(kx::addressNotValid, "host%1(-5)", "20009203 1 1 ['host'][TCP/IP][ (xcsAtoi32)]");

  std::string closedPort;
  { closedPort = std::to_string(LoopbackListener().port()); }
  fails(kx::hostNotAvailable, "127.0.0.1(" + closedPort + ")",
        "20009202 10061 10061 [127.0.0.1 (" + closedPort + ")][TCP/IP][TO.PARTNER]");

  startFrom("no such host.invalid(1)");
  fails(kx::localAddressUnknown, listener.address(), "20009235 0 0 [no][][]");
}

// ---- Local addresses ----

TEST_F(Connecting, TakesTheFirstLocalPortThatIsFree) {
  LoopbackListener taken;
  const int low = taken.port();
  startFrom("127.0.0.1(" + std::to_string(low + 20) + "," + std::to_string(low) + ")");
  allocate();
  EXPECT_EQ(0, initiate(listener.address())) << errorText();
  EXPECT_GT(localPort(), low);
  EXPECT_LE(localPort(), low + 20);

  const auto port = std::to_string(low);
  startFrom("(" + port + ")");
  allocate();
  EXPECT_EQ(kx::localPortsInUse, initiate(listener.address()));
  EXPECT_EQ("20009248 10048 0 [TCP/IP][" + port + "][bind]", errorText());

  // The next element of the list is tried, and its success is all that counts.
  startFrom("(" + port + "), 127.0.0.1");
  allocate();
  EXPECT_EQ(0, initiate(listener.address()));
  EXPECT_EQ(0, kx::pendingError(&conversation->Memory).Code);

  startFrom("");
  setenv("KXTCPSDRPORT", port.c_str(), 1);
  allocate();
  EXPECT_EQ(kx::localPortsInUse, initiate(listener.address()));
}

// The system keeps the two ends apart for a minute after this one has closed first.
TEST_F(Connecting, UsesALocalPortAgainAtOnceButNotTwice) {
  startFrom("(21000,21999)");
  connect();
  const auto port = std::to_string(localPort());
  startFrom("(" + port + ")");
  for (int again = 0; again < 2; ++again) {
    free();
    partner.end();
    connect();
    EXPECT_EQ(port, std::to_string(localPort()));
  }

  kx::CONV* first = std::exchange(conversation, nullptr);
  allocate();
  EXPECT_EQ(kx::localPortsInUse, initiate(listener.address()));
  kx::cccFreeMem(&work, first, kx::sessionEndFreeOptions);
}

TEST(AddressTexts, LocalAddressesAreSplitAndRead) {
  using List = std::vector<std::string_view>;
  EXPECT_EQ(List{""}, kx::splitLocalAddresses(std::string_view("\0junk", 5)));
  EXPECT_EQ((List{"a(1,2)", "b", "(3)"}), kx::splitLocalAddresses("a(1,2),  b,(3)"));

  const auto local = kx::parseLocalEndpoint("fe80::1%4(1010,1000)");
  EXPECT_EQ("fe80::1", local.address);
  EXPECT_EQ(4U, local.scope);
  EXPECT_EQ(1010, local.ports.low);
  EXPECT_EQ(1000, local.ports.high);

  struct {
    kx::PortRange given, used;
  } const ranges[] = {{{0, 0}, {0, 0}},
                      {{1000, 0}, {1000, 1000}},
                      {{0, 1005}, {1005, 1005}},
                      {{1005, 1000}, {1000, 1005}},
                      {{1, 99999999}, {1, 65535}},
                      {{-7, 9}, {9, 9}}};
  for (const auto& [given, used] : ranges) {
    const auto range = kx::normalised(given);
    EXPECT_EQ(used.low, range.low) << given.low << "," << given.high;
    EXPECT_EQ(used.high, range.high) << given.low << "," << given.high;
  }
}

// ---- With a socket library of its own ----

// What the library's connect does in place of the system's; 0 or a socket error.
std::function<int(int socket, const sockaddr* address, int length)> onConnect;

int connectAsTold(int socket, const sockaddr* address, int length) {
  kx::socketError = onConnect(socket, address, length);
  return kx::socketError == 0 ? 0 : -1;
}

class ConnectingWithErrors : public Connecting {
 protected:
  void SetUp() override {
    static std::vector<kx::LibraryFunction> functions;
    const auto system = kx::bsdSocketFunctions();
    functions.assign(system.begin(), system.end());
    for (auto& function : functions)
      if (function.name == std::string_view("connect"))
        function.address = reinterpret_cast<void*>(connectAsTold);
    kx::registerBuiltInLibrary("wsock32", functions);
  }
};

TEST_F(ConnectingWithErrors, EveryErrorHasItsFailure) {
  const std::string name = "127.0.0.1(9)";
  const struct {
    int error;
    const char* text;
  } cases[] = {
      {kx::socketTimedOut, "20009202 10060 10060 [127.0.0.1 (9)][TCP/IP][TO.PARTNER]"},
      {kx::socketHostUnreachable, "20009201 10065 10065 [127.0.0.1][TCP/IP][ (connect)]"},
      {kx::socketAddressNotAvailable, "20009203 10049 10049 ['127.0.0.1'][TCP/IP][ (connect)]"},
      {kx::socketAccessDenied, "20009213 10013 10013 [][TCP/IP][ (connect)]"},
      {kx::socketAddressInUse, "20009248 10048 0 [TCP/IP][0][bind]"},
  };
  for (const auto& [error, text] : cases) {
    onConnect = [error](auto...) { return error; };
    allocate();
    EXPECT_NE(0, initiate(name));
    EXPECT_EQ(text, errorText());
    EXPECT_EQ(kx::noSocket, conversation->Socket);
  }
}

TEST_F(ConnectingWithErrors, AnInterruptedConnectIsAwaited) {
  for (const int error : {kx::socketInterrupted, kx::socketInProgress, kx::socketIsConnected}) {
    int calls = 0;
    onConnect = [&](int socket, const sockaddr* address, int length) {
      ++calls;
      ::connect(socket, address, static_cast<socklen_t>(length));
      return error;
    };
    allocate();
    EXPECT_EQ(0, initiate(listener.address())) << errorText();
    EXPECT_EQ(1, calls);
  }
}

TEST_F(ConnectingWithErrors, APartnerThatDoesNotAnswerIsGivenUp) {
  // A full socket stands in for one whose connect gets no answer: it never becomes writable.
  int ends[2];
  ASSERT_EQ(0, socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, ends));
  const std::string much(1 << 20, 'x');
  while (::send(ends[0], much.data(), much.size(), 0) > 0) continue;
  onConnect = [&](int socket, auto...) {
    dup2(ends[0], socket);
    return kx::socketInProgress;
  };
  setenv("KXTCPTIMEOUT", "1", 1);
  allocate();
  EXPECT_EQ(kx::hostNotAvailable, initiate("127.0.0.1(9)"));
  EXPECT_EQ("20009202 10060 10060 [127.0.0.1 (9)][TCP/IP][TO.PARTNER]", errorText());
  close(ends[0]);
  close(ends[1]);
}

TEST_F(ConnectingWithErrors, AConnectionThatExistsAlreadyLeavesThePortToTheNext) {
  std::vector<int> ports;
  onConnect = [&](int socket, const sockaddr* address, int length) {
    sockaddr_in own{};
    socklen_t size = sizeof own;
    getsockname(socket, reinterpret_cast<sockaddr*>(&own), &size);
    ports.push_back(ntohs(own.sin_port));
    if (ports.size() == 1) return kx::socketAddressInUse;
    return ::connect(socket, address, static_cast<socklen_t>(length));
  };
  const int low = listener.port() - 20;
  startFrom("(" + std::to_string(low) + "," + std::to_string(low + 19) + ")");
  allocate();
  EXPECT_EQ(0, initiate(listener.address())) << errorText();
  ASSERT_EQ(2U, ports.size());
  EXPECT_GT(ports[1], ports[0]);
}

TEST_F(ConnectingWithErrors, AChannelToChooseFromGivesUpSoon) {
  kx::ChannelDefinition definition{};
  definition.Cd.ClientChannelWeight = 1;
  kx::RSES session;
  session.Definition = &definition;
  work.pSess = &session;
  // With a time-out the socket does not block while it connects.
  bool blocks = true;
  onConnect = [&](int socket, const sockaddr* address, int length) {
    blocks = (fcntl(socket, F_GETFL) & O_NONBLOCK) == 0;
    return ::connect(socket, address, static_cast<socklen_t>(length)) == 0 ? 0
                                                                           : kx::socketErrorFromSystem(errno);
  };
  allocate();
  EXPECT_EQ(0, initiate(listener.address())) << errorText();
  EXPECT_FALSE(blocks);
  work.pSess = nullptr;
}

}  // namespace
