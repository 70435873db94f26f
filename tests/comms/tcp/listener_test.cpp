/*
 * The code checks how the transport listens: which address it takes, what it leaves behind on
 * failure, that one address has one listener, and how a separate listener program is started. The
 * fixture's listen() opens the socket and accepts the partner that connects meanwhile; the
 * accepted socket arrives in the configuration record, and the test must close it or drop it. The
 * listening socket stays in the same record for the next call until endListening() closes it.
 */
#include "lib/comms/tcp/listener_starts.h"

#include <signal.h>
#include <spawn.h>

#include "lib/comms/tcp/tcp_transport.h"
#include "tests/comms/tcp/listening_conversation.h"
#include "tests/programs_directory.h"

namespace {

using Listener = ListeningConversation;

TEST_F(Listener, TakesConnectionsOneByOne) {
  listenOn("127.0.0.1");
  ASSERT_EQ(0, listen()) << errorText();
  const int socket = config.ListenSocket;
  // Takes over the accepted socket and closes it at the end of the test.
  const LoopbackPartner first(config.AcceptedHandle);
  EXPECT_TRUE(partner.send("1"));
  EXPECT_EQ("1", first.receive(1));

  // The listening socket is open already, so the next partner is connected by hand before listen()
  // waits for one.
  const auto next = connectTo(socket);
  ASSERT_EQ(0, listen());
  EXPECT_EQ(socket, config.ListenSocket);
  const LoopbackPartner second(config.AcceptedHandle);
  EXPECT_TRUE(next.send("2"));
  EXPECT_EQ("2", second.receive(1));
}

TEST_F(Listener, UsesTheFirstAddressThatItCan) {
  constexpr auto v4 = kx::listenOnV4;
  constexpr auto v6 = kx::listenOnV6;
  const struct {
    const char* addresses;
    std::int32_t familyBefore;
    std::int32_t family;
  } cases[] = {
      {"127.0.0.1", v4, v4},
      {" 127.0.0.1(5000,5001), ::1", v6, v4},
      {"::1,127.0.0.1", v4, v6},
      {"2001:db8::1, 127.0.0.1", v4, v4},  // an address of nobody
      {"unknown,::1%1", v4, v6},
      {"", v4, v4},
      {"", v6, v6},
      {"2001:db8::1,", v4, v4},
  };
  for (const auto& [addresses, familyBefore, family] : cases) {
    SCOPED_TRACE(addresses);
    listenOn(addresses);
    config.ListenFamily = familyBefore;
    ASSERT_EQ(0, listen()) << errorText();
    // Addresses that were passed over must not leave an error behind a successful call.
    EXPECT_EQ(0, kx::pendingError(&conversation->Memory).Code);
    EXPECT_EQ(family, config.ListenFamily);
    kx::cciTcpDropAccepted(&config);
    // An empty answer means that the accepted end was closed.
    EXPECT_EQ("", partner.receive(1));
    endListening();
  }
}

TEST_F(Listener, LeavesNothingBehindWhenItCannotListen) {
  // The fixture's own listener holds this port, so binding to it fails.
  const auto port = listener.port();
  const auto before = openDescriptors();
  const auto fails = [&](std::int32_t code, const std::string& error) {
    EXPECT_EQ(code, listen());
    EXPECT_EQ(error, errorText());
    EXPECT_EQ(kx::noSocket, config.ListenSocket);
    EXPECT_EQ(before, openDescriptors());
  };
  listenOn("unknown");
  fails(kx::localPortsInUse, "20009248 0 0 [TCP/IP][unknown][getaddrinfo]");

  listenOn("127.0.0.1");
  config.Tcp.Port = port;
  setenv("ZVT_RETRY_BIND", "3,0", 1);
  fails(kx::listenerAddressNotUsable,
        "20009218 " + std::to_string(port) + " 10048 [bind][TCP/IP][127.0.0.1:]");

  // The failures are forgotten once the address can be used.
  config.Tcp.Port = 0;
  ASSERT_EQ(0, listen());
  kx::cciTcpDropAccepted(&config);
  endListening();
  // The partner's end is a descriptor of this process too and would spoil the count.
  partner.end();
  EXPECT_EQ(before, openDescriptors());
}

TEST_F(Listener, IsTheOnlyOneForItsAddress) {
  listenOn("127.0.0.1");
  // Copied before either record holds an event, so each gets its own for the same address.
  auto other = config;
  ASSERT_EQ(0, kx::cclCreateListenerEvent(&work, &other));
  EXPECT_EQ(kx::listenerRunsAlready, listen());
  EXPECT_EQ(183, work.Error.Numbers[0]);
  EXPECT_EQ(kx::noSocket, config.ListenSocket);
  EXPECT_EQ(-1, config.ListenerEvent);

  // Once the claim is released the roles change: listen() obtains it and the copy is refused.
  kx::closeListenerEvent(&other);
  EXPECT_EQ(0, listen());
  EXPECT_EQ(kx::listenerRunsAlready, kx::cclCreateListenerEvent(&work, &other));
  kx::cciTcpDropAccepted(&config);
}

TEST_F(Listener, ProgramGetsWhatTheRecordSays) {
  const auto options = [this] {
    auto text = tcpListenerOptions(config);
    // Every argument ends in a zero byte, which is made visible for the comparison.
    std::replace(text.begin(), text.end(), '\0', '|');
    return text;
  };
  config.QMgrName[0] = '\0';
  config.Tcp.Port = -1;
  EXPECT_EQ("-t|TCP|", options());
  listenOn(std::string(48, ' '));
  EXPECT_EQ("-t|TCP|-i|" + std::string(48, ' ') + "|", options());
  // Five bytes are the four characters and their terminator.
  std::memcpy(config.QMgrName, "QM 1", 5);
  config.Tcp.Port = 1500;
  listenOn("::1");
  EXPECT_EQ("-m|QM 1|-t|TCP|-p|1500|-i|::1|", options());
}

TEST_F(Listener, ProgramIsStartedAndNotWaitedFor) {
  const TemporaryDirectory programs;
  programsDirectory = programs.path();
  const auto start = [this] { return conversation->Transport.StartListener(&work, conversation, &config); };
  // The directory is still empty, so there is no program to start.
  EXPECT_EQ(kx::listenerNotStarted, start());
  EXPECT_EQ("20009217 0 0 [][TCP/IP][]", errorText());

  // The script renames its file when it is complete, so the test never reads half a line. Then it
  // stays alive until something is written to the pipe.
  const auto program = programs.write(
      "runkxlsr", "#!/bin/sh\ncd ${0%/*}\necho $$ \"$*\" >part\nmv part started\nread line <end\n");
  std::filesystem::permissions(program, std::filesystem::perms::owner_all);
  // The pipe must exist before the start, as the script opens it for reading.
  ASSERT_EQ(0, mkfifo(programs.file("end").c_str(), 0600));
  config.Tcp.Port = 1500;
  ASSERT_EQ(0, start());
  while (!std::filesystem::exists(programs.file("started"))) kx::sleepMilliseconds(1);
  pid_t process = 0;
  std::string arguments;
  // Reading the number stops at the blank, which therefore begins the arguments.
  std::getline(std::ifstream(programs.file("started")) >> process, arguments);
  EXPECT_EQ(" -m * -t TCP -p 1500", arguments);
  // Signal 0 is not delivered; it only tells whether the process exists.
  EXPECT_EQ(0, kill(process, 0));

  std::ofstream(programs.file("end")) << '\n';
  while (kill(process, 0) == 0) kx::sleepMilliseconds(1);
  // An ended child that nobody has waited for would still be found by kill, so this error shows
  // that it has been collected.
  EXPECT_EQ(ESRCH, errno) << "it leaves no zombie";
}

}  // namespace
