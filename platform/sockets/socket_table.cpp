#include "platform/sockets/socket_table.h"

#include <iterator>
#include <mutex>

#include "platform/sockets/platform_libraries.h"

namespace kx {

constinit WinsockEntryTable winsock{};

namespace {

struct SocketFunction {
  char name[20];
  void** slot;
  bool optional = false;
  std::int16_t systemError = 0;  // met when it was looked for
};

template <typename Function>
void** slot(Function*& entry) {
  return reinterpret_cast<void**>(&entry);
}

constinit std::mutex tableLock;

// In the order in which they are loaded and checked.
std::span<SocketFunction> socketFunctions() {
  static SocketFunction functions[] = {
      {"socket", slot(winsock.socket)},
      {"WSAStartup", slot(winsock.WSAStartup), true},
      {"closesocket", slot(winsock.closesocket)},
      {"connect", slot(winsock.connect)},
      {"listen", slot(winsock.listen)},
      {"bind", slot(winsock.bind)},
      {"send", slot(winsock.send)},
      {"recv", slot(winsock.recv)},
      {"accept", slot(winsock.accept)},
      {"setsockopt", slot(winsock.setsockopt)},
      {"ioctlsocket", slot(winsock.ioctlsocket)},
      {"inet_ntoa", slot(winsock.inet_ntoa)},
      {"inet_addr", slot(winsock.inet_addr)},
      {"gethostname", slot(winsock.gethostname)},
      {"gethostbyaddr", slot(winsock.gethostbyaddr)},
      {"gethostbyname", slot(winsock.gethostbyname)},
      {"getpeername", slot(winsock.getpeername)},
      {"getsockname", slot(winsock.getsockname)},
      {"getservbyname", slot(winsock.getservbyname)},
      {"htons", slot(winsock.htons)},
      {"ntohs", slot(winsock.ntohs)},
      {"WSAGetLastError", slot(winsock.WSAGetLastError)},
      {"select", slot(winsock.select)},
      {"__WSAFDIsSet", slot(winsock.WSAFDIsSet)},
  };
  return functions;
}

const SocketFunction* firstMissing() {
  for (const auto& function : socketFunctions())
    if (*function.slot == nullptr && !function.optional) return &function;
  return nullptr;
}

}  // namespace

bool loadSocketFunctions(const char* name, MissingSocketFunction* missing) {
  std::lock_guard hold(tableLock);
  if (firstMissing() == nullptr) return true;

  PlatformLibrary library;
  if (const int error = platformLoadLibrary(name, &library); error != 0) {
    *missing = {name, static_cast<std::int16_t>(error)};
    return false;
  }
  for (auto& function : socketFunctions())
    if (*function.slot == nullptr)
      function.systemError =
          static_cast<std::int16_t>(platformFindFunction(library, function.name, function.slot));

  const auto* first = firstMissing();
  if (first == nullptr) return true;
  *missing = {first->name, first->systemError};
  return false;
}

}  // namespace kx
