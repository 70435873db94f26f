// The life of a handler and of its connections: requested, connecting, established, broken, closed.
#include <netinet/tcp.h>
#include <sys/eventfd.h>
#include <sys/resource.h>

#include <cstring>

#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/network/socket_calls.h"
#include "lib/twb/src/network/tcp/handler_state.h"
#include "lib/twb/src/network/tcp/messages.h"

namespace kx::twb {
namespace {

namespace messages = tcp_messages;

// The deadline is this much later on the owner's clock, and only a time beyond it counts: an
// attempt begun at 5000 still waits at 15000 and has timed out at 15001.
constexpr std::uint64_t establishTimeoutMilli = 10000;
// A refusal comes at once, and so may the end of a connection. Without a pause such a peer would keep a
// processor busy.
constexpr std::int64_t retryPauseMilli = 100;
// Connecting includes looking up the host, which can take long, and meanwhile this thread neither
// accepts nor polls.
constexpr std::size_t mostRequestsInAPoll = 16;
// For each listener. Connections left in its backlog keep it readable, so the next poll goes on
// with them.
constexpr int mostAcceptsInAPoll = 64;

// Deadlines of attempts are both made and checked with this, since times of two different clocks
// could not be compared.
std::uint64_t ownersTime(const VyrTcpHandler& handler) {
  return handler.settings.clock ? handler.settings.clock() : calibratedMilliseconds();
}

std::string keyText(const VyrTcpConn& connection) {
  return to_hex_string(connection.key.data(), connection.key.size());
}

// The callback may ask for a new connection, which takes the handler's lock, so the caller must
// not hold that lock. The notification refers to the caller's connection and reason and is good
// only during the call.
void notify(const TcpConnection& connection, TcpEvent event, std::string_view reason = {}) {
  if (connection->notify) connection->notify({event, connection, reason});
}

// ---- Becoming established ----

void setNoDelay(const VyrTcpHandler& handler, const Descriptor& descriptor) {
  // Small packets go out at once instead of waiting for earlier ones to be acknowledged. A failure
  // costs only speed, so the connection is used all the same.
  if (!setOption(descriptor, IPPROTO_TCP, TCP_NODELAY, 1))
    vyr_log(handler.settings.logger, messages::noDelayFailed, errno);
}

// Both ends take the address of the one that connected, so without address translation between
// them they arrive at the same key. The fields are in network order: port 5000 is 0x1388 and gives
// the bytes 13 88 after the four of the address. An IPv6 address does not fit there and is hashed
// to 32 bits.
void setKey(VyrTcpConn& connection) {
  const SocketAddress& end = connection.outgoing ? connection.local : connection.peer;
  const VyrAddr address = end.address();
  const struct {
    std::uint32_t address;
    std::uint16_t port, family;
  } key{address.length == ipv4Length ? end.ipv4.sin_addr.s_addr
                                     : htonl(fnv1a_hash(address.bytes.data(), ipv6Length)),
        htons(end.port()), htons(static_cast<std::uint16_t>(familyNumber(end.family())))};
  // 4 + 2 + 2 bytes without padding; the copy below relies on it.
  static_assert(sizeof key == sizeof connection.key);
  std::memcpy(connection.key.data(), &key, sizeof key);
}

// Null, or the reason of the failure.
const char* readEndpoints(const VyrTcpHandler& handler, VyrTcpConn& connection) {
  if (!readLocalAddress(connection.descriptor, connection.local)) {
    vyr_log(handler.settings.logger, messages::localAddressFailed, errno);
    return "set_local_endpoint failed";
  }
  // The IPv6 form is the longer of the two, so there is room for a peer of either family.
  socklen_t length = sizeof connection.peer.ipv6;
  if (getpeername(connection.descriptor.get(), &connection.peer.any, &length) != 0) {
    vyr_log(handler.settings.logger, messages::peerAddressFailed, errno);
    return "cip_set_remote_endpoint failed";
  }
  // Needs both addresses, and comes before the last check so that the message about a failed
  // attempt can show the key.
  setKey(connection);
  // While nobody listens, the system may pick the very port that is asked for. It would keep the peer out.
  if (connection.local.address() == connection.peer.address() &&
      connection.local.port() == connection.peer.port())
    return "connected to itself";
  return nullptr;
}

// Number and text are complete before the connection enters the map, because from then on other
// threads can find it and read them without a lock.
void cip_conn_ready(VyrTcpHandler& handler, const TcpConnection& connection) {
  constexpr int heartbeatIntervalMilli = 20;  // only ever shown
  static constinit std::atomic<std::uint64_t> lastNumber{0};

  // Shared by all handlers of the process, hence atomic. Numbers only grow, so the map is also in
  // order of age.
  connection->number = ++lastNumber;
  connection->text = describeConnection(*connection, vyr_ntop(connection->peer.address()), connection->port);
  {
    const std::lock_guard hold(handler.lock);
    handler.established.emplace(connection->number, connection);
  }
  // After the map has the connection, so that the callback can already find it by its number, and
  // after the lock is released, since the callback may need it.
  notify(connection, connection->outgoing ? TcpEvent::establishSuccess : TcpEvent::ready);
  vyr_log(handler.settings.logger, messages::established, connection->text, connection->peer.port(),
          int{connection->outgoing}, 0, heartbeatIntervalMilli, connection->local.port(), 0, 0);
}

// ---- Accepting ----

// An accepted connection needs nothing from the receiver.
TcpNotify vyrrx_tcp_notify(Logger logger, std::uint16_t listeningPort) {
  // Captures copies, because the function lives on in the connection. Its messages name the port
  // that was listened on, not the peer's.
  return [=](const TcpNotification& notification) {
    const VyrTcpConn& connection = *notification.connection;
    vyr_log(logger, messages::notified,
            describeConnection(connection, vyr_ntop(connection.peer.address()), listeningPort),
            tcp_event_name(notification.event), notification.reason);
  };
}

// Who connects and says nothing must not use up the descriptors of the process.
void makeRoomAmongSilent(VyrTcpHandler& handler) {
  // Incoming connections that have not yet sent a whole packet may take up to a quarter of the
  // descriptor limit. With a limit of 1024, the oldest is given up once 256 of them are silent,
  // one for each connection that is accepted.
  rlimit descriptors{};
  getrlimit(RLIMIT_NOFILE, &descriptors);
  VyrTcpConn* oldest = nullptr;
  rlim_t silent = 0;
  for (const auto& [number, connection] : handler.established) {
    // An invalid one is on its way out already. If it still counted, several accepts in the same
    // poll would all pick the same connection.
    if (connection->outgoing || connection->hasSpoken || connection->invalid != 0) continue;
    if (silent++ == 0) oldest = connection.get();
  }
  if (oldest == nullptr || silent < descriptors.rlim_cur / 4) return;
  // With tcpSendFailed alone an incoming connection would still be read; this bit lets the next
  // poll close it.
  tcp_invalidate(*oldest, tcpLetGo);
}

void cip_build_new_incoming_conn(VyrTcpHandler& handler, Descriptor accepted, std::uint16_t listeningPort) {
  makeRoomAmongSilent(handler);
  setNoDelay(handler, accepted);
  const auto connection = std::make_shared<VyrTcpConn>();
  connection->descriptor = std::move(accepted);
  connection->notify = vyrrx_tcp_notify(handler.settings.logger, listeningPort);
  // Nobody knows of the connection yet, so nobody is told. Its descriptor closes with it on
  // return.
  if (readEndpoints(handler, *connection) != nullptr) return;
  connection->port = connection->peer.port();
  cip_conn_ready(handler, connection);
}

// ---- Connecting ----

bool isWanted(const TcpRequest& request) {
  return !request.wanted || request.wanted();
}

LogMessage quietAfterFirstTry(const LogMessage& message, const TcpRequest& request) {
  return request.retry ? message.at(Level::trace) : message;
}

// A link-local IPv6 address may exist on every link, so it needs the index of the interface before
// the system can connect to it.
std::optional<SocketAddress> resolve(const VyrTcpHandler& handler, const TcpRequest& request) {
  const VyrIfInfo& interface = request.interface;
  const AddressHints hints{.family = interface.chosenBy == ChosenBy::all ? AF_UNSPEC : interface.onlyFamily(),
                           .type = SOCK_STREAM,
                           .protocol = IPPROTO_TCP};
  NetworkError error;
  auto peer = vyrGetAddrInfo(request.host, std::to_string(request.port), hints, error);
  if (!peer)
    vyr_log(handler.settings.logger, messages::notResolved, request.host, request.port, error.text);
  else if (is_ipv6_linklocal(peer->address()) && interface.linkLocal)
    peer->ipv6.sin6_scope_id = interface.index;
  return peer;
}

// Port 0 leaves the choice to the system. An interface without an address of the peer's family
// gets the wildcard address of that family.
bool bindToInterface(const Descriptor& descriptor, const VyrIfInfo& interface, int family) {
  if (interface.chosenBy == ChosenBy::all) return true;
  const VyrAddr& address = family == AF_INET6 ? interface.bestIpv6() : interface.ipv4;
  return bindTo(descriptor, {address ? address : anyAddress(family), 0, interface.scopeOf(address)});
}

// The number shows in the reason of a failure.
enum class ConnectStep { resolve = 1, topic, socket, bind, connect, done };

// Gives the step that was reached.
ConnectStep startToConnect(const VyrTcpHandler& handler, const TcpRequest& request, Descriptor& descriptor) {
  const auto failed = [&](ConnectStep step, const LogMessage& message) {
    vyr_log(handler.settings.logger, message, errno);
    return step;
  };
  const auto peer = resolve(handler, request);
  if (!peer) return ConnectStep::resolve;
  // Asked again here because the lookup may have taken long enough for the topic to be closed.
  if (!isWanted(request)) return ConnectStep::topic;

  descriptor = Descriptor(socket(peer->family(), SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, IPPROTO_TCP));
  if (!descriptor) return failed(ConnectStep::socket, messages::socketFailed);
  // Before connecting, since the window scale that TCP agrees on in the handshake depends on the
  // receive buffer.
  cip_set_buffer_sizes(handler, descriptor);
  setNoDelay(handler, descriptor);
  if (!bindToInterface(descriptor, request.interface, peer->family()))
    return failed(ConnectStep::bind, messages::localBindFailed);
  // A non-blocking connect normally ends in EINPROGRESS. One that succeeds at once takes the same
  // path, as the next poll finds it writable.
  if (connect(descriptor.get(), &peer->any, peer->length()) != 0 && errno != EINPROGRESS)
    return failed(ConnectStep::connect, messages::connectFailed);
  return ConnectStep::done;
}

// The connection is made before anything can fail, so that even a failure is notified with one
// that is not null.
void cip_handle_conn_req(VyrTcpHandler& handler, const TcpRequest& request) {
  const Logger logger = handler.settings.logger;
  vyr_log(logger, quietAfterFirstTry(messages::handlingRequest, request), handler.settings.owner,
          request.host, request.port);
  const auto connection = std::make_shared<VyrTcpConn>();
  connection->outgoing = true;
  connection->text = request.host;
  connection->port = request.port;
  connection->notify = request.notify;

  const ConnectStep reached = startToConnect(handler, request, connection->descriptor);
  if (reached == ConnectStep::done) {
    // The request is copied because the caller drops its own after this call.
    handler.attempts.push_back({request, connection, ownersTime(handler) + establishTimeoutMilli});
    return;
  }
  // The step, then whether there was a descriptor: "4 1" when binding failed, "1 0" when the host
  // was not resolved.
  handler.reason = formatted("end of cip_handle_conn_req %d %d", static_cast<int>(reached),
                             connection->descriptor ? 1 : 0);
  notify(connection, TcpEvent::establishFailure, handler.reason);
  vyr_log(logger, messages::requestFailed, request.host, request.port);
}

void cip_conn_failed(VyrTcpHandler& handler, const VyrTcpHandler::Attempt& attempt) {
  const TcpRequest& request = attempt.request;
  vyr_log(handler.settings.logger, quietAfterFirstTry(messages::notEstablished, request),
          handler.settings.owner, request.host, request.port, keyText(*attempt.connection), handler.reason);
  notify(attempt.connection, TcpEvent::establishFailure, handler.reason);
}

// A connect that has failed shows as writable too.
void finishAttempt(VyrTcpHandler& handler, const VyrTcpHandler::Attempt& attempt) {
  int code = 0;
  socklen_t length = sizeof code;
  // The poll tells only that the connect is over. This tells how: 0 for success, otherwise the
  // error, in which case there is no peer address to read.
  getsockopt(attempt.connection->descriptor.get(), SOL_SOCKET, SO_ERROR, &code, &length);
  const char* failure = code != 0 ? "efds is set" : readEndpoints(handler, *attempt.connection);
  if (failure == nullptr) return cip_conn_ready(handler, attempt.connection);
  handler.reason = failure;
  cip_conn_failed(handler, attempt);
}

// ---- Closing ----

// The descriptor goes with the last holder, so that no sender ever writes to one that was given out again.
void shutDown(VyrTcpConn& connection) {
  // First of all, so that senders see the connection as invalid and no later poll reports it.
  tcp_invalidate(connection, tcpReported | tcpLetGo);
  shutdown(connection.descriptor.get(), SHUT_RDWR);
  // Frees the buffer, so no thread may be reading the connection any more.
  connection.input = {};
  connection.notify = nullptr;  // it may hold the owner who holds the connection
}

// May be called in many polls for one connection; the bit that was set before makes the report
// happen once. A failed send turns 1 into 3 here, and the next call finds tcpReported and returns.
void cip_notify_broken(const VyrTcpHandler& handler, const TcpConnection& connection) {
  const std::uint32_t before = tcp_invalidate(*connection, tcpReported);
  if ((before & tcpReported) != 0) return;
  // What has already arrived can still be read, and after it comes the end of the stream. The
  // sending direction stays open until shutDown.
  shutdown(connection->descriptor.get(), SHUT_RD);
  if ((before & tcpClosedHere) == 0) notify(connection, TcpEvent::broke);
  vyr_log(handler.settings.logger, messages::noLongerValid, connection->text, 0,
          Hex{connection->invalid.load()});
}

// True also while the connection waits in the ready queue, since a thread may take it from there
// at any moment.
bool isBeingRead(VyrTcpHandler& handler, const VyrTcpConn& connection) {
  const std::lock_guard hold(handler.readyLock);
  return connection.queued;
}

}  // namespace

// ---- On the polling thread ----

void wakePoller(VyrTcpHandler& handler) {
  // The count stays until the poller reads it, so a wake-up written before the poll begins ends
  // that poll at once and is not lost. Callers hold one of the two locks, which keeps the
  // descriptor from being closed under them.
  eventfd_write(handler.wakeUp.get(), 1);
}

// Due requests are moved to a list of this thread's own and handled without the lock, because
// lookups are slow and the callbacks may add requests.
void handleRequests(VyrTcpHandler& handler) {
  std::list<VyrTcpHandler::WaitingRequest> due;
  {
    const std::lock_guard hold(handler.lock);
    if (handler.requests.empty()) return;
    const Deadline now = std::chrono::steady_clock::now();
    for (auto next = handler.requests.begin();
         next != handler.requests.end() && due.size() < mostRequestsInAPoll;)
      if (const auto waiting = next++; waiting->notBefore <= now)
        due.splice(due.end(), handler.requests, waiting);
    // More may be due, so the coming poll must not wait. Of 40 due requests, three polls take 16,
    // 16 and 8.
    if (due.size() == mostRequestsInAPoll) wakePoller(handler);
  }

  while (!due.empty()) {
    const TcpRequest& request = due.front().request;
    // A request that is no longer wanted is not put back. It goes on to fail at the topic step, so
    // that its owner hears of it.
    if (isWanted(request) && request.holdsConnection && request.holdsConnection()) {
      due.front().notBefore = deadlineIn(retryPauseMilli);
      const std::lock_guard hold(handler.lock);
      handler.requests.splice(handler.requests.end(), due, due.begin());
    } else {
      cip_handle_conn_req(handler, request);
      due.pop_front();
    }
  }
}

void cip_handle_pending(VyrTcpHandler& handler) {
  for (auto next = handler.attempts.begin(); next != handler.attempts.end();) {
    const auto here = next++;
    // Goes before the answer: an attempt that is no longer wanted is reported as timed out even if
    // its connect has succeeded.
    const bool timedOut = !isWanted(here->request) || ownersTime(handler) > here->deadline;
    if (!timedOut && !here->answered) continue;

    // Taken out of the list before any callback runs. Unless it becomes established or a callback
    // keeps it, the connection closes at the end of this round.
    const VyrTcpHandler::Attempt attempt = std::move(*here);
    handler.attempts.erase(here);
    if (timedOut) {
      vyr_log(handler.settings.logger, messages::connectTimedOut, attempt.request.host, attempt.request.port);
      notify(attempt.connection, TcpEvent::establishTimeout);
    } else {
      finishAttempt(handler, attempt);
    }
  }
}

void acceptConnections(VyrTcpHandler& handler, const Descriptor& listener, std::uint16_t port) {
  for (int count = 0; count < mostAcceptsInAPoll; ++count) {
    // The flags are given here because an accepted socket does not inherit them from the listener.
    Descriptor accepted(accept4(listener.get(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
    if (!accepted) {
      // Without a free descriptor the listener stays readable.
      if (errno != EAGAIN && errno != ECONNABORTED) handler.acceptAgainAt = deadlineIn(retryPauseMilli);
      // EAGAIN means that the backlog is empty. After other errors except an aborted connection,
      // all listeners rest for 100 ms.
      return;
    }
    cip_build_new_incoming_conn(handler, std::move(accepted), port);
  }
}

void closeBrokenConnections(VyrTcpHandler& handler) {
  for (auto next = handler.established.begin(); next != handler.established.end();) {
    const auto here = next++;
    if (here->second->invalid == 0) continue;
    // Keeps the connection beyond the erase. It is declared before the lock, so if this is the
    // last holder the descriptor closes after the lock is released.
    const TcpConnection connection = here->second;
    cip_notify_broken(handler, connection);
    // Bits of invalid are never cleared, and a connection that is not to be read is not queued
    // again, so once both are false no thread can come back to its buffer. An incoming one with 1
    // | 2 stays until a reader adds tcpLetGo; an outgoing one goes as soon as nobody reads it.
    if (isStillRead(*connection) || isBeingRead(handler, *connection)) continue;
    shutDown(*connection);
    // Only for threads that look up or count connections; this thread needs no lock to walk the
    // map.
    const std::lock_guard hold(handler.lock);
    handler.established.erase(here);
  }
}

// ---- For the owner ----

VyrTcpHandler::~VyrTcpHandler() {
  // Others may still hold these connections and so keep their descriptors open; the peers learn of
  // the end anyway. After vyrCloseSocketTcp the map is empty.
  for (const auto& [number, connection] : established) shutDown(*connection);
}

bool vyrCreateTcpSocket(VyrSocket& socket, TcpSettings settings, NetworkError& error) {
  const auto handler = std::make_shared<VyrTcpHandler>();
  handler->settings = std::move(settings);
  // Non-blocking, so that reading a count of zero cannot hold up the polling thread.
  handler->wakeUp = Descriptor(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));
  if (!handler->wakeUp) {
    vyr_log(handler->settings.logger, messages::socketFailed, errno);
    return error.set(VYR_ERR_GENERAL, {});
  }

  socket.carrier = Carrier::tcp;
  socket.ipVersion = handler->settings.ipVersion;
  // Set before the listeners are made, as that function is given only the socket; taken back if it
  // fails.
  socket.tcp = handler;
  if (!handler->settings.receiver || cip_create_accept_conns(socket)) return true;
  vyr_log(handler->settings.logger, messages::noListener);
  socket.tcp = nullptr;
  return error.set(VYR_ERR_GENERAL, {});
}

bool vyrCloseSocketTcp(VyrSocket& socket) {
  if (socket.tcp == nullptr) return false;
  VyrTcpHandler& handler = *socket.tcp;
  // What the callbacks hold is let go outside the locks.
  decltype(handler.requests) requests;
  decltype(handler.established) established;
  {
    // In this order wherever both are held, or two threads could wait for each other.
    const std::lock_guard hold(handler.lock), readyHold(handler.readyLock);
    if (std::exchange(handler.closed, true)) return false;
    socket.closing = true;
    requests.swap(handler.requests);
    established.swap(handler.established);
    while (!handler.ready.empty()) handler.ready.pop();
    // Later requests find closed set and return before they would write to it.
    handler.wakeUp.close();
  }
  handler.listeners.clear();
  handler.watchedConnections.clear();
  // The list is emptied first and no lock is held, so a callback may ask for a new connection;
  // that request is dropped.
  for (const auto& attempt : std::exchange(handler.attempts, {})) cip_conn_failed(handler, attempt);
  for (const auto& [number, connection] : established) shutDown(*connection);
  return true;
}

void tcp_request_connection(VyrSocket& socket, TcpRequest request) {
  VyrTcpHandler& handler = *socket.tcp;
  const Deadline notBefore = deadlineIn(request.pause ? retryPauseMilli : 0);
  const std::lock_guard hold(handler.lock);
  // Must come before the wake-up, whose descriptor is closed by then.
  if (handler.closed) return;
  handler.requests.push_back({std::move(request), notBefore});
  wakePoller(handler);
}

// The pointer is copied under the lock, so the caller's connection outlives its removal from the
// map. It may already be invalid.
TcpConnection tcp_find_connection(VyrSocket& socket, std::uint64_t number) {
  if (socket.tcp == nullptr) return nullptr;
  const std::lock_guard hold(socket.tcp->lock);
  const auto found = socket.tcp->established.find(number);
  return found != socket.tcp->established.end() ? found->second : nullptr;
}

// Includes connections that are invalid but not yet closed by a poll.
std::size_t tcp_connection_count(VyrSocket& socket) {
  if (socket.tcp == nullptr) return 0;
  const std::lock_guard hold(socket.tcp->lock);
  return socket.tcp->established.size();
}

}  // namespace kx::twb
