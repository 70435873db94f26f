// What the files of the TCP handler share.
#pragma once

#include <poll.h>

#include <condition_variable>
#include <cstdint>
#include <list>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "lib/twb/src/foundation/ring.h"
#include "lib/twb/src/network/tcp/handler.h"

namespace kx::twb {

// One thread at a time polls. It alone listens, connects, notifies and closes; the others only read.
struct VyrTcpHandler {
  ~VyrTcpHandler();  // shuts down what is still established

  struct WaitingRequest {
    TcpRequest request;
    Deadline notBefore;
  };
  struct Attempt {
    TcpRequest request;
    TcpConnection connection;
    std::uint64_t deadline;  // on the owner's clock
    bool answered = false;   // the last poll found the connect finished, either way
  };

  TcpSettings settings;
  Descriptor wakeUp;  // an eventfd that ends the poll; written under either lock, closed under both

  // The polling thread's.
  std::vector<Descriptor> listeners;
  Deadline acceptAgainAt{};
  std::list<Attempt> attempts;
  std::string reason;           // why the last request failed
  std::vector<pollfd> watched;  // the wake-up, the listeners, the attempts, then these:
  std::vector<TcpConnection> watchedConnections;

  std::mutex
      lock;  // guards the next three. The polling thread, which alone changes the map, reads it without
  std::map<std::uint64_t, TcpConnection> established;
  std::list<WaitingRequest> requests;
  bool closed = false;

  std::mutex readyLock;  // guards what follows; taken after the lock above
  std::condition_variable readyChanged;
  Ring<TcpConnection> ready{SIZE_MAX};  // connections that may have a packet, served in turn
  bool polling = false;
  bool pollMustEnd = false;  // the wake-up has been written for this poll
  int readsSincePoll = 0;
};

void wakePoller(VyrTcpHandler& handler);

// ---- Listening ----

bool cip_create_accept_conns(VyrSocket& socket);
void cip_set_buffer_sizes(const VyrTcpHandler& handler, const Descriptor& descriptor);

// ---- Coming and going, on the polling thread ----

// Starts to connect for the requests that are due.
void handleRequests(VyrTcpHandler& handler);
// Establishes or fails the attempts that were answered, and those whose time is up.
void cip_handle_pending(VyrTcpHandler& handler);
void acceptConnections(VyrTcpHandler& handler, const Descriptor& listener, std::uint16_t port);
// Reports the connections that have become invalid, and closes them once no thread reads them.
void closeBrokenConnections(VyrTcpHandler& handler);

// ---- Reading ----

// A receiver whose answer has failed still reads what has arrived: a transmitter that has gone repairs
// nothing. The next poll shuts the receive direction down, so that reading comes to an end.
inline bool isStillRead(const VyrTcpConn& connection) {
  const std::uint32_t invalid = connection.invalid;
  return invalid == 0 || (!connection.outgoing && (invalid & (tcpLetGo | tcpClosedHere)) == 0);
}

// The length of the next packet, 0 when it is not all there, -1 when the connection must be given up.
int extractPacket(VyrSocket& socket, VyrTcpConn& connection, void* buffer, std::size_t size);

}  // namespace kx::twb
