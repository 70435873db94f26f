// The sockets on which a receiver waits for transmitters.
#include <thread>

#include "lib/twb/src/network/socket_calls.h"
#include "lib/twb/src/network/tcp/handler_state.h"
#include "lib/twb/src/network/tcp/messages.h"

namespace kx::twb {
namespace {

namespace messages = tcp_messages;

// Passed to listen() as the limit on connections that wait to be accepted; the kernel may cut it
// down to its own maximum.
constexpr int backlog = 64;
// The texts of ipv4BindRetried and ipv6BindRetried promise a retry "in 1 second", so a change here
// has to be made there too.
constexpr std::int64_t bindRetryPauseMilli = 1000;

// All members have one type, so the compiler cannot notice two swapped initializers: both tables
// below must keep exactly this order.
struct FamilyMessages {
  const LogMessage &socketFailed, &reuseFailed, &bindRetried, &portInUse, &bindFailed, &listenFailed,
      &listening;
};

constexpr FamilyMessages ipv4Messages{messages::ipv4SocketFailed, messages::ipv4ReuseFailed,
                                      messages::ipv4BindRetried,  messages::ipv4PortInUse,
                                      messages::ipv4BindFailed,   messages::ipv4ListenFailed,
                                      messages::ipv4Listening};
constexpr FamilyMessages ipv6Messages{messages::ipv6SocketFailed, messages::ipv6ReuseFailed,
                                      messages::ipv6BindRetried,  messages::ipv6PortInUse,
                                      messages::ipv6BindFailed,   messages::ipv6ListenFailed,
                                      messages::ipv6Listening};

const FamilyMessages& messagesFor(const SocketAddress& address) {
  return address.family() == AF_INET6 ? ipv6Messages : ipv4Messages;
}

// False when the owner stops meanwhile.
bool pauseBeforeRetry(const StopCheck& stop) {
  // The second is slept in slices, so that a stop is noticed after about one slice. A stop during
  // the last slice still gives true; bindListener then asks mustStop again if the next bind fails.
  for (const Deadline end = deadlineIn(bindRetryPauseMilli); std::chrono::steady_clock::now() < end;) {
    if (mustStop(stop)) return false;
    std::this_thread::sleep_for(longestWaitSlice);
  }
  return true;
}

// A port that is in use is tried again until retryUntil.
bool bindListener(const TcpSettings& settings, const Descriptor& listener, const SocketAddress& address,
                  Deadline retryUntil) {
  const FamilyMessages& texts = messagesFor(address);
  const std::string host = vyr_ntop(address.address());
  while (!bindTo(listener, address)) {
    // Saved at once, because the clock, the stop check and the logger may all change errno before
    // it is used.
    const int code = errno;
    if (code == EADDRINUSE && std::chrono::steady_clock::now() < retryUntil && !mustStop(settings.stop)) {
      vyr_log(settings.logger, texts.bindRetried, code, address.port(), settings.bindRetryMilli, host);
      if (pauseBeforeRetry(settings.stop)) continue;
    }
    // Only the last port of the range reports its final failure. For 5000 to 5002, failures on
    // 5000 and 5001 lead on to the next port without an error in the log.
    if (address.port() == settings.highPort)
      vyr_log(settings.logger, code == EADDRINUSE ? texts.portInUse : texts.bindFailed, code, address.port(),
              host);
    return false;
  }
  return true;
}

// Creates, binds and starts one listener, which joins handler.listeners only once it listens. The
// lambda reads errno itself, so it must be called directly after the call that failed.
// bindListener does its own logging, hence the plain return after it.
bool addListener(VyrTcpHandler& handler, const SocketAddress& address, Deadline retryUntil) {
  const FamilyMessages& texts = messagesFor(address);
  const auto failed = [&](const LogMessage& message) {
    vyr_log(handler.settings.logger, message, errno);
    return false;
  };

  Descriptor listener(socket(address.family(), SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, IPPROTO_TCP));
  if (!listener) return failed(texts.socketFailed);
  // It lets no second listener in, and without it a restarted receiver could not bind for a minute.
  if (!setOption(listener, SOL_SOCKET, SO_REUSEADDR, 1)) return failed(texts.reuseFailed);
  // Without this an IPv6 socket on the any-address would claim the IPv4 port as well and clash
  // with the IPv4 listener on the same port.
  if (address.family() == AF_INET6 && !setOption(listener, IPPROTO_IPV6, IPV6_V6ONLY, 1))
    return failed(messages::ipv6OnlyFailed);
  if (!bindListener(handler.settings, listener, address, retryUntil)) return false;
  // Done before listen(), because accepted sockets take over the listener's buffer sizes and TCP
  // settles its window scale during the handshake.
  cip_set_buffer_sizes(handler, listener);
  if (listen(listener.get(), backlog) != 0) return failed(texts.listenFailed);

  handler.listeners.push_back(std::move(listener));
  vyr_log(handler.settings.logger, texts.listening, address.port());
  return true;
}

bool listenOnIpv4(VyrTcpHandler& handler, std::uint16_t port, Deadline retryUntil) {
  const VyrIfInfo& interface = handler.settings.interface;
  // The any-address serves unless the interface was chosen by address; in that case a missing IPv4
  // address is an error and no socket is made.
  const VyrAddr address = interface.chosenBy == ChosenBy::address ? interface.ipv4 : anyAddress(AF_INET);
  if (!address) vyr_log(handler.settings.logger, messages::noIpv4Address);
  return address && addListener(handler, {address, port}, retryUntil);
}

std::vector<VyrAddr> ipv6AddressesToListenOn(const VyrIfInfo& interface) {
  if (interface.chosenBy != ChosenBy::address) return {anyAddress(AF_INET6)};
  if (const VyrAddr named = string_to_addr(AF_INET6, interface.addressText)) return {named};
  // Reached when the interface was chosen by a text that is not an IPv6 address. Any of the three
  // may be empty; listenOnIpv6 skips those.
  return {interface.linkLocal, interface.siteLocal, interface.global};
}

// True when at least one address is listened on.
bool listenOnIpv6(VyrTcpHandler& handler, std::uint16_t port, Deadline retryUntil) {
  const VyrIfInfo& interface = handler.settings.interface;
  bool listening = false;
  // The loop goes on after a success and after a failure, so one port can end up with several IPv6
  // listeners.
  for (const VyrAddr& address : ipv6AddressesToListenOn(interface))
    if (address && addListener(handler, {address, port, interface.scopeOf(address)}, retryUntil))
      listening = true;
  return listening;
}

// In a range a port that is in use is passed over at once, unless its IPv4 half is ours already.
bool listenOnPort(VyrTcpHandler& handler, std::uint16_t port, Deadline retryUntil) {
  const int version = handler.settings.ipVersion;
  // Deadline{} is the clock's epoch, which has long passed, so bindListener makes one attempt and
  // does not pause.
  const Deadline unlessRange =
      handler.settings.lowPort == handler.settings.highPort ? retryUntil : Deadline{};

  const bool ipv4 = version != VYR_IPver_IPv6 && listenOnIpv4(handler, port, unlessRange);
  // With BOTH, a failed IPv4 half settles the matter and IPv6 is not tried. With ANY it is tried
  // either way, and one success of the two is enough.
  if (version == VYR_IPver_IPv4 || (version == VYR_IPver_BOTH && !ipv4)) return ipv4;
  const bool ipv6 = listenOnIpv6(handler, port, ipv4 ? retryUntil : unlessRange);
  return ipv6 || (version == VYR_IPver_ANY && ipv4);
}

}  // namespace

// A size of 0 or less leaves the system's default. A failure is logged and the socket is used all
// the same.
void cip_set_buffer_sizes(const VyrTcpHandler& handler, const Descriptor& descriptor) {
  const TcpSettings& settings = handler.settings;
  if (settings.receiveBufferSize > 0 && !setBufferSize(descriptor, SO_RCVBUF, settings.receiveBufferSize))
    vyr_log(settings.logger, messages::receiveBufferFailed, settings.receiveBufferSize);
  if (settings.sendBufferSize > 0 && !setBufferSize(descriptor, SO_SNDBUF, settings.sendBufferSize))
    vyr_log(settings.logger, messages::sendBufferFailed, settings.sendBufferSize);
}

// Takes the first port of the range on which listenOnPort succeeds and stores it in socket.port. A
// range that starts at 0 is refused, so the system is not left to pick a port.
bool cip_create_accept_conns(VyrSocket& socket) {
  VyrTcpHandler& handler = *socket.tcp;
  const TcpSettings& settings = handler.settings;
  if (settings.lowPort < 1 || settings.lowPort > settings.highPort || settings.highPort > UINT16_MAX) {
    vyr_log(settings.logger, messages::badPortRange, settings.lowPort, settings.highPort);
    return false;
  }
  // Computed once, so that all ports and both families share one retry period instead of each
  // starting its own.
  const Deadline retryUntil = deadlineIn(settings.bindRetryMilli);
  // An int, because a 16-bit counter would wrap from 65535 to 0 and the loop would not end when
  // highPort is 65535.
  for (int port = settings.lowPort; port <= settings.highPort; ++port) {
    if (listenOnPort(handler, static_cast<std::uint16_t>(port), retryUntil)) {
      socket.port = static_cast<std::uint16_t>(port);
      return true;
    }
    // Drops what a failed port left behind, such as the IPv4 listener when BOTH is asked for and
    // IPv6 could not bind.
    handler.listeners.clear();
  }
  return false;
}

}  // namespace kx::twb
