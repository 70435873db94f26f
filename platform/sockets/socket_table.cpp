/*
 * Fills the shared winsock table with the functions of a named library. loadSocketFunctions walks
 * the functions that its user needs, under one lock, loads those whose slots are still empty, and
 * reports the first that is required and missing. Slots stay filled between calls, so a second
 * user adds just what the first left open.
 */
#include "platform/sockets/socket_table.h"

#include <algorithm>
#include <iterator>
#include <mutex>
#include <string_view>

#include "platform/sockets/platform_libraries.h"

namespace kx {

constinit WinsockEntryTable winsock{};

namespace {

struct SocketFunction {
  const char* name;
  void** slot;
  bool optional = false;
  std::int16_t systemError = 0;  // met when it was looked for
};

// Lets entries of different function types share one list, by treating each pointer as an untyped
// slot.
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

// The order decides which missing function is reported first. Compared with the full table it
// leaves out gethostname, getsockname, select and __WSAFDIsSet, so an SPX library may lack them.
constexpr std::string_view spxFunctionNames[] = {
    "socket",        "WSAStartup",    "closesocket", "connect",   "listen",
    "bind",          "send",          "recv",        "accept",    "setsockopt",
    "ioctlsocket",   "getpeername",   "inet_ntoa",   "inet_addr", "gethostbyaddr",
    "gethostbyname", "getservbyname", "htons",       "ntohs",     "WSAGetLastError"};

// Goes through the user's functions in its order, until the step answers true, and gives that one.
template <typename Step>
const SocketFunction* findFunction(SocketUser user, const Step& step) {
  const auto all = socketFunctions();
  const auto count = user == SocketUser::spx ? std::size(spxFunctionNames) : all.size();
  for (std::size_t i = 0; i < count; ++i) {
    // The search result is used without a check, so every name in spxFunctionNames must also stand
    // in socketFunctions.
    auto& function = user == SocketUser::spx
                         ? *std::ranges::find(all, spxFunctionNames[i], &SocketFunction::name)
                         : all[i];
    if (step(function)) return &function;
  }
  return nullptr;
}

bool isMissing(const SocketFunction& function) {
  return *function.slot == nullptr && !function.optional;
}

}  // namespace

bool loadSocketFunctions(const char* name, MissingSocketFunction* missing, SocketUser user) {
  std::lock_guard hold(tableLock);
  // If all is loaded already, the name is not even looked at, and a different library changes
  // nothing.
  if (findFunction(user, isMissing) == nullptr) return true;

  // A null name just asks whether the functions are there.
  if (name != nullptr) {
    PlatformLibrary library;
    if (const int error = platformLoadLibrary(name, &library); error != 0) {
      *missing = {name, static_cast<std::int16_t>(error)};
      return false;
    }
    // The step answers false each time, so that the walk covers all functions and does not stop at
    // the first failure. A filled slot is skipped, and each error is kept with its function for
    // the report below.
    findFunction(user, [&library](SocketFunction& function) {
      if (*function.slot == nullptr)
        function.systemError =
            static_cast<std::int16_t>(platformFindFunction(library, function.name, function.slot));
      return false;
    });
  }

  // Functions that were found stay in the table even if this check fails. An optional one that is
  // missing does not count, so WSAStartup may remain null and has to be tested before it is
  // called.
  const auto* first = findFunction(user, isMissing);
  if (first == nullptr) return true;
  *missing = {first->name, first->systemError};
  return false;
}

}  // namespace kx
