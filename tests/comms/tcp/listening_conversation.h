// A conversation that listens. Its first partner connects as soon as it does, so no test needs a thread for
// that.
#pragma once

#include <dirent.h>

#include "lib/remote/listener/listener_claim.h"
#include "platform/sockets/socket_table.h"
#include "tests/comms/tcp/tcp_conversation.h"
#include "tests/temporary_directory.h"

// Swaps the library's listen entry for the length of one call, so that the partner connects
// between listening and accepting.
class ListeningConversation : public TcpConversation {
 protected:
  ListeningConversation() {
    // The hook is a plain function and finds its test only through this pointer.
    current = this;
    dataDirectory();
    setenv("ZVT_RETRY_BIND", "1", 1);
    allocate();
    config.Tcp.Port = 0;  // any that is free
  }
  // Done here because the conversation and its configuration still exist.
  ~ListeningConversation() override { endListening(); }

  void listenOn(std::string_view addresses) {
    // A shorter address would otherwise keep the end of the one before.
    std::memset(config.LocalAddress, 0, sizeof config.LocalAddress);
    addresses.copy(config.LocalAddress, sizeof config.LocalAddress);
  }
  std::int32_t listen() {
    systemListen = std::exchange(kx::winsock.listen, listenAndConnect);
    const auto result = conversation->Transport.Listen(&work, conversation, &config);
    kx::winsock.listen = systemListen;
    return result;
  }

  // As a program does that has enough of its partners.
  void endListening() {
    // Makes a second call harmless, as from the destructor after a test that ended listening
    // itself.
    if (config.ListenSocket == kx::noSocket) return;
    // With this option Listen gives up and closes its socket instead of waiting for a partner.
    kx::setOption(conversation, kx::convForceClose);
    EXPECT_EQ(kx::communicationsFailed, conversation->Transport.Listen(&work, conversation, &config));
    EXPECT_EQ("20009213 10004 10004 [][TCP/IP][ accept() [FORCE CLOSE]]", errorText());
    kx::clearOption(conversation, kx::convForceClose);
  }

  static LoopbackPartner connectTo(int listeningSocket) {
    // Asks the socket itself, since with port 0 the system chose the number, and the family may be
    // either.
    sockaddr_storage address{};
    socklen_t length = sizeof address;
    getsockname(listeningSocket, reinterpret_cast<sockaddr*>(&address), &length);
    const int socket = ::socket(address.ss_family, SOCK_STREAM | SOCK_CLOEXEC, 0);
    EXPECT_EQ(0, ::connect(socket, reinterpret_cast<const sockaddr*>(&address), length));
    return LoopbackPartner(socket);
  }

  static int openDescriptors() {
    DIR* directory = opendir("/proc/self/fd");
    // The directory's own entries and descriptor are counted as well, so only differences between
    // two calls mean anything.
    int count = 0;
    while (readdir(directory) != nullptr) ++count;
    closedir(directory);
    return count;
  }

 private:
  static int listenAndConnect(int socket, int backlog) {
    const int result = systemListen(socket, backlog);
    // The system completes the connection from the backlog, so this returns before anyone accepts.
    if (result == 0) current->partner = connectTo(socket);
    return result;
  }

  static inline ListeningConversation* current = nullptr;
  static inline int (*systemListen)(int socket, int backlog) = nullptr;
};
