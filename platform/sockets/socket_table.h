// The socket functions that the transports and the TLS layer call. They come from a library that the
// configuration names, "wsock32" unless it names another.
//
// Results and errors follow socket_errors.h: -1 (or 0 bytes sent) is a failure, and WSAGetLastError tells
// the calling thread which one.
#pragma once

#include <netdb.h>
#include <netinet/in.h>
#include <sys/select.h>
#include <sys/socket.h>

#include <cstdint>

namespace kx {

// Values of socket options that the table's setsockopt takes in a form of its own.
constexpr int socketExclusiveAddressUse = -5;  // option number
struct SocketLinger {
  std::uint16_t on;
  std::uint16_t seconds;
};
struct SocketTimeout {
  std::uint32_t milliseconds;
  std::uint32_t reserved;
};

// Filled once in the process, before the first conversation over sockets is bound, and constant from then on.
struct WinsockEntryTable {
  int (*socket)(int family, int type, int protocol);
  int (*WSAStartup)(std::uint16_t version, void* data);  // may be missing
  int (*closesocket)(int socket);
  int (*connect)(int socket, const sockaddr* address, int length);
  int (*listen)(int socket, int backlog);
  int (*bind)(int socket, const sockaddr* address, int length);
  int (*send)(int socket, const char* data, int length, int flags);
  int (*recv)(int socket, char* buffer, int length, int flags);
  int (*accept)(int socket, sockaddr* address, int* length);
  int (*setsockopt)(int socket, int level, int option, const void* value, int length);
  int (*ioctlsocket)(int socket, unsigned long request, std::uint32_t* argument);  // FIONBIO, FIONREAD
  char* (*inet_ntoa)(in_addr address);
  std::uint32_t (*inet_addr)(const char* text);
  int (*gethostname)(char* name, int length);
  hostent* (*gethostbyaddr)(const char* address, int length, int family);
  hostent* (*gethostbyname)(const char* name);
  int (*getpeername)(int socket, sockaddr* address, int* length);
  int (*getsockname)(int socket, sockaddr* address, int* length);
  servent* (*getservbyname)(const char* name, const char* protocol);
  std::uint16_t (*htons)(std::uint16_t value);
  std::uint16_t (*ntohs)(std::uint16_t value);
  int (*WSAGetLastError)();
  int (*select)(int count, fd_set* readable, fd_set* writable, fd_set* failed, const timeval* limit);
  int (*WSAFDIsSet)(int socket, fd_set* set);
};

[[gnu::visibility("hidden")]] extern constinit WinsockEntryTable winsock;

// What is missing: the library itself, or the first function that has to be there.
struct MissingSocketFunction {
  const char* name = nullptr;
  std::int16_t systemError = 0;
};

enum class SocketUser { tcp, spx };  // SPX needs fewer functions

// Fills the user's slots that are still empty, if a library is named. False tells what is missing; the slots
// filled so far stay.
bool loadSocketFunctions(const char* library, MissingSocketFunction* missing,
                         SocketUser user = SocketUser::tcp);

}  // namespace kx
