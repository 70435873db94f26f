/*
 * Looks after the TCP connections of a topic's destinations and sends packets over them.
 * tcpEstConn asks the handler for a connection, and vyrtx_tcp_notify hears of the outcome and
 * either stores the connection or asks again. When a send fails, invalidate_tx_tcp_conn drops the
 * connection, and the handler's report of the break leads to the next request. The destination
 * lock guards the connection pointer between both sides. Bytes left over from a send are marked by
 * hasUnsent, counted in blockedCount and finished by cip_send_pending.
 */
#include "lib/twb/src/transmitter/tcp_destinations.h"

#include <cerrno>
#include <source_location>
#include <utility>

#include "lib/twb/src/network/tcp/handler.h"
#include "lib/twb/src/transmitter/fireout.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

// vyrtx_tcp_notify asks for no new connection when it sees tcpClosedHere. That is why
// invalidate_tx_tcp_conn, which wants one, does not pass these bits.
constexpr std::uint32_t closedOnPurpose = tcpSendFailed | tcpClosedHere;

// How a request names its destination: it keeps neither that nor the topic alive.
struct Requester {
  std::weak_ptr<vyrTxTopic> topic;
  std::weak_ptr<Destination> destination;
};

TcpConnection connectionOf(vyrTxTopic& topic, const Destination& destination) {
  // The pointer is copied under the lock, so the caller works on one connection even if the
  // destination gets or loses its own meanwhile.
  const std::lock_guard hold(topic.destinations.lock);
  return destination.connection;
}

void takeConnection(vyrTxTopic& topic, Destination& destination, const TcpConnection& connection) {
  const std::lock_guard hold(topic.destinations.lock);
  // The destination may have been closed while the request was under way. Stored now, the
  // connection would miss the clean-up in closeDestination.
  if (destination.closed) {
    tcp_invalidate(*connection, closedOnPurpose);
  } else if (destination.connection != nullptr) {
    vyr_log(topic.logger(), says::tcpConnectionIgnored, destination.connection->text, connection->text);
  } else {
    destination.connection = connection;
    destination.reconnecting = false;
    // A receiver may close a connection on which nothing comes, and a closing topic may be gone before its
    // next heartbeat.
    topic.heartbeat.spmDue = true;
  }
}

void vyrtx_tcp_notify(const Requester& requester, const TcpNotification& news) {
  const std::shared_ptr<vyrTxTopic> topic = requester.topic.lock();
  const DestinationPtr destination = requester.destination.lock();
  VyrTcpConn& connection = *news.connection;
  const bool established = news.event == TcpEvent::establishSuccess;
  // Either may be gone by the time the news comes, and then nobody is left to use the connection
  // or to ask for another.
  if (topic == nullptr || destination == nullptr) {
    tcp_invalidate(connection, closedOnPurpose);
    return;
  }
  // The first failure is still information, because `reconnecting` is set only further down.
  // Repeated ones go to the trace level until a connection is taken.
  const LogMessage message =
      says::tcpNotification.at(established || !destination->reconnecting ? Level::information : Level::trace);
  if (traceIsOn())
    vyr_log(topic->logger(), message, describeConnection(connection, connection.text, connection.port),
            tcp_event_name(news.event), news.reason);

  if (established) {
    takeConnection(*topic, *destination, news.connection);
  } else if ((connection.invalid & tcpClosedHere) == 0 && !destination->closed) {
    // Set before tcpEstConn, which passes it on as `retry`. A break alone does not set it.
    if (news.event != TcpEvent::broke) destination->reconnecting = true;
    tcpEstConn(*topic, *destination, true);
  }
  // The pass lets go of a broken connection, which the new request waits for.
  if (established || news.event == TcpEvent::broke) schedule_tx_topic_fireout(*topic);
}

// The handler then closes the connection and reports it broken, which asks for the next.
void invalidate_tx_tcp_conn(vyrTxTopic& topic, Destination& destination, VyrTcpConn& connection, int error,
                            std::source_location place = std::source_location::current()) {
  vyr_log(topic.logger(), says::tcpInvalidated, connection.text, error, connection.invalid.load(),
          place.line());
  // The unsent bytes are lost with the connection, so they must not go on holding the topic back.
  remove_tcp_conn(topic.destinations, destination);
  const std::lock_guard hold(topic.destinations.lock);
  destination.connection = nullptr;
  tcp_invalidate(connection);
}

void goOnSending(vyrTxTopic& topic, Destination& destination, VyrTcpConn& connection) {
  // An outcome that is neither sent nor failed leaves hasUnsent set, and the next cip_send_pending
  // tries again.
  const TcpSendResult result = vyr_send(connection);
  if (result.outcome == TcpSendResult::sent) return remove_tcp_conn(topic.destinations, destination);
  if (result.outcome == TcpSendResult::failed)
    return invalidate_tx_tcp_conn(topic, destination, connection, result.error);
  // A peer that neither reads nor answers probes is given up. It finds the next connection when it goes on.
  if (!result.progressed && destination.missedProbe)
    invalidate_tx_tcp_conn(topic, destination, connection, result.error);
}

}  // namespace

void tcpEstConn(vyrTxTopic& topic, Destination& destination, bool again) {
  if (topic.closed) return vyr_log(topic.logger(), says::topicUnknown, "tcpEstConn", topic.slot);
  const Requester requester{topic.weak_from_this(), destination.weak_from_this()};
  tcp_request_connection(
      topic.instance.tcpSocket,
      {.host = destination.addressText,
       .port = destination.address.dataPort,
       .interface = topic.instance.interfaces[destination.interface].info,
       .pause = again,
       .retry = destination.reconnecting,
       .notify = [requester](const TcpNotification& news) { vyrtx_tcp_notify(requester, news); },
       .wanted =
           [requester] {
             const DestinationPtr held = requester.destination.lock();
             return held != nullptr && !held->closed;
           },
       .holdsConnection =
           [requester] {
             const std::shared_ptr<vyrTxTopic> heldTopic = requester.topic.lock();
             const DestinationPtr held = requester.destination.lock();
             return heldTopic != nullptr && held != nullptr && connectionOf(*heldTopic, *held) != nullptr;
           }});
}

void closeDestination(Destination& destination) {
  // Stays set, so that takeConnection ends a connection that arrives late and vyrtx_tcp_notify
  // asks for no other.
  destination.closed = true;
  if (destination.region != nullptr) SHM_close(*destination.region);
  if (const TcpConnection connection = std::exchange(destination.connection, nullptr))
    tcp_invalidate(*connection, closedOnPurpose);
}

bool awaitsFirstPacket(vyrTxTopic& topic, const Destination& destination) {
  if (!destination.tcp) return false;
  const TcpConnection connection = connectionOf(topic, destination);
  // Numbers are compared so that a new connection counts as ungreeted without any reset: with 4
  // greeted, connection 5 gives true until sendOverTcp has stored 5.
  return connection != nullptr && connection->invalid == 0 &&
         connection->number != destination.greetedConnection;
}

int sendOverTcp(vyrTxTopic& topic, Destination& destination, Bytes packet) {
  const TcpConnection connection = connectionOf(topic, destination);
  // A skipped destination is no error, so 0 does not tell the caller that the packet went out.
  if (connection == nullptr) return 0;
  if (connection->invalid != 0) {
    invalidate_tx_tcp_conn(topic, destination, *connection, 0);
    return 0;
  }
  // Part of an earlier packet is still to go, and a new one in between would garble the byte
  // stream.
  if (destination.hasUnsent) return 0;
  const TcpSendResult result = tcp_send_packet(*connection, packet.data(), packet.size());
  if (result.outcome == TcpSendResult::failed) {
    invalidate_tx_tcp_conn(topic, destination, *connection, result.error);
    return result.error;
  }
  // Also set when only a part went out, since goOnSending sends the rest over the same connection.
  destination.greetedConnection = connection->number;
  if (result.outcome != TcpSendResult::sent) {
    // It was false until here, so a blocked destination is counted once, however many packets it
    // then misses.
    destination.hasUnsent = true;
    ++topic.destinations.blockedCount;
  }
  return 0;
}

void cip_send_pending(vyrTxTopic& topic) {
  for (const DestinationPtr& destination : topic.destinations.list) {
    if (!destination->tcp) continue;
    const TcpConnection connection = connectionOf(topic, *destination);
    // With no connection nothing can finish the unsent bytes, so the destination must not stay
    // counted as blocked.
    if (connection == nullptr)
      remove_tcp_conn(topic.destinations, *destination);
    else if (connection->invalid != 0)
      invalidate_tx_tcp_conn(topic, *destination, *connection, 0);
    else if (destination->hasUnsent)
      goOnSending(topic, *destination, *connection);
  }
}

void remove_tcp_conn(Destinations& destinations, Destination& destination) {
  // The exchange lets this be called at any time: the count goes down only if the flag was set,
  // and so stays equal to the number of destinations with unsent bytes.
  if (std::exchange(destination.hasUnsent, false)) --destinations.blockedCount;
}

}  // namespace kx::twb::tx
