// Turns the connections of a handler into one source of packets.
#include <sys/eventfd.h>

#include <thread>

#include "lib/twb/src/network/tcp/handler_state.h"

namespace kx::twb {
namespace {

using ReadyHold = std::unique_lock<std::mutex>;

// However busy the connections are, the others and the listeners are looked at after so many reads.
constexpr int readsBetweenPolls = 64;
// Also the time in which an invalid connection or a request that had to wait is noticed.
constexpr int longestPollMilli = 20;

// ---- Under the lock of the ready queue ----

void enqueue(VyrTcpHandler& handler, const TcpConnection& connection) {
  connection->queued = isStillRead(*connection) && handler.ready.push(connection);
}

// A poll under way does not watch a connection that was being read when it began.
void tellOthers(VyrTcpHandler& handler) {
  if (handler.polling && !std::exchange(handler.pollMustEnd, true)) wakePoller(handler);
  handler.readyChanged.notify_one();
}

// ---- Polling ----

void chooseWhatToWatch(VyrTcpHandler& handler) {
  const bool accepting = std::chrono::steady_clock::now() >= handler.acceptAgainAt;
  auto& watched = handler.watched;
  watched.assign(1, {handler.wakeUp.get(), POLLIN, 0});
  for (const Descriptor& listener : handler.listeners)
    watched.push_back({accepting ? listener.get() : -1, POLLIN, 0});
  for (const auto& attempt : handler.attempts)
    watched.push_back({attempt.connection->descriptor.get(), POLLOUT, 0});

  handler.watchedConnections.clear();
  const std::lock_guard hold(handler.readyLock);
  for (const auto& [number, connection] : handler.established) {
    if (connection->queued) continue;
    watched.push_back({connection->descriptor.get(), POLLIN, 0});
    handler.watchedConnections.push_back(connection);
  }
}

void serveWhatAnswered(VyrSocket& socket) {
  VyrTcpHandler& handler = *socket.tcp;
  auto next = handler.watched.cbegin();
  const auto nextAnswered = [&] { return next++->revents != 0; };

  if (eventfd_t count; nextAnswered()) eventfd_read(handler.wakeUp.get(), &count);
  for (const Descriptor& listener : handler.listeners)
    if (nextAnswered()) acceptConnections(handler, listener, socket.port);
  for (auto& attempt : handler.attempts) attempt.answered = nextAnswered();
  cip_handle_pending(handler);

  const std::lock_guard hold(handler.readyLock);
  for (const TcpConnection& connection : handler.watchedConnections) {
    if (!nextAnswered()) continue;
    connection->emptyReads = 0;
    enqueue(handler, connection);
  }
  handler.watchedConnections.clear();
}

void cip_poll(VyrSocket& socket, bool mayWait) {
  VyrTcpHandler& handler = *socket.tcp;
  closeBrokenConnections(handler);
  handleRequests(handler);
  chooseWhatToWatch(handler);
  ++socket.waits;
  if (poll(handler.watched.data(), handler.watched.size(), mayWait ? longestPollMilli : 0) < 0)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  serveWhatAnswered(socket);
}

// Makes the calling thread the one that polls, with the lock given up, until the end of the scope.
class PollingTurn {
 public:
  PollingTurn(VyrTcpHandler& handler, ReadyHold& hold) : handler_(handler), hold_(hold) {
    handler_.polling = true;
    handler_.pollMustEnd = false;
    handler_.readsSincePoll = 0;
    hold_.unlock();
  }
  ~PollingTurn() {
    hold_.lock();
    handler_.polling = false;
    if (handler_.ready.size() > 1) handler_.readyChanged.notify_all();
  }
  PollingTurn(const PollingTurn&) = delete;
  PollingTurn& operator=(const PollingTurn&) = delete;

 private:
  VyrTcpHandler& handler_;
  ReadyHold& hold_;
};

// ---- Reading ----

// Null after one poll or wait that has brought none.
TcpConnection takeReadyConnection(VyrSocket& socket) {
  VyrTcpHandler& handler = *socket.tcp;
  ReadyHold hold(handler.readyLock);
  const bool idle = handler.ready.empty();
  if (!handler.polling && (idle || handler.readsSincePoll > readsBetweenPolls)) {
    const PollingTurn turn(handler, hold);
    cip_poll(socket, idle);
  } else if (idle) {
    handler.readyChanged.wait_for(hold, longestWaitSlice);
  }
  if (handler.ready.empty()) return nullptr;
  ++handler.readsSincePoll;
  return handler.ready.pop();
}

// A connection stays in the queue while it has packets, and for the socket's spin count of empty reads.
void giveBack(VyrSocket& socket, const TcpConnection& connection, int result) {
  VyrTcpHandler& handler = *socket.tcp;
  if (result < 0) tcp_invalidate(*connection, tcpLetGo);
  if (result > 0) connection->hasSpoken.store(true, std::memory_order_relaxed);

  const std::lock_guard hold(handler.readyLock);
  if (result > 0) {
    ++socket.packetsReceived;
    if (std::exchange(connection->emptyReads, 0) > 0) ++socket.waits;
  }
  connection->queued = false;
  if (result > 0 || (result == 0 && ++connection->emptyReads < socket.poll.spinCount))
    enqueue(handler, connection);
  tellOthers(handler);
}

}  // namespace

int tcp_fetch_packet(VyrSocket& socket, SocketAddress& source, void* buffer, std::size_t size,
                     std::uint64_t* number) {
  while (!socket.closing && !mustStop(socket.tcp->settings.stop)) {
    const TcpConnection connection = takeReadyConnection(socket);
    if (connection == nullptr) continue;
    const int length = extractPacket(socket, *connection, buffer, size);
    giveBack(socket, connection, length);
    if (length > 0) {
      source = connection->peer;
      if (number != nullptr) *number = connection->number;
      return length;
    }
    if (socket.poll.spinCount > 1 && socket.poll.yields) std::this_thread::yield();
  }
  return 0;
}

}  // namespace kx::twb
