/*
 * Holds the log texts of the TCP transport as constants, each with its number, its level and a
 * pattern. The placeholders are positions: {0} is the first value that the caller passes to
 * vyr_log after the message, whatever its place in the sentence. Changing a pattern therefore
 * means checking the calls that log it, since a swapped pair of values would still compile. Being
 * inline constexpr, each constant is one object with a fixed address, which lets the per-family
 * tables of the listeners refer to them. They are grouped by the phase of a connection, not by
 * number, so a new number has to be compared with all groups.
 */
#pragma once

#include "lib/twb/src/foundation/log.h"

namespace kx::twb::tcp_messages {

// ---- Listening ----

inline constexpr LogMessage badPortRange{
    11255, Level::error, "The TCP connection handler tried to bind to the port ({0} {1}) that is not valid."};
// The value is errno, as in the other listener messages that end in an error code; addListener
// passes it directly after the failing call.
inline constexpr LogMessage ipv4SocketFailed{
    11257, Level::error,
    "The TCP connection handler failed to create an IPv4 socket. The error code is {0}."};
inline constexpr LogMessage ipv4ReuseFailed{11259, Level::error,
                                            "The TCP connection handler failed to set the SO_REUSEADDR "
                                            "option for the IPv4 socket. The error code is {0}."};
// Takes no values. It is logged when the interface was chosen by address but has no IPv4 address;
// the IPv6 side passes over empty addresses silently.
inline constexpr LogMessage noIpv4Address{
    11261, Level::error,
    "The TCP connection handler was unable to find a local IPv4 address to bind a server socket to."};
// Values come as errno, port, milliseconds, host, so the address is {3} and stands before the port
// {1}. {2} is the whole configured retry period, not what is left of it, and is the same in every
// repetition.
inline constexpr LogMessage ipv4BindRetried{
    11262, Level::warning,
    "The TCP connection handler failed (errno={0}) to bind its IPv4 server socket to addr|port {3}|{1}. The "
    "TCP connection handler will retry in 1 second and will stop bind attempt after {2} milliseconds."};
// bindListener picks between this and ipv4BindFailed in a single call, so both must take the same
// values in the same order: errno, port, host. The IPv6 pair is bound by the same rule.
inline constexpr LogMessage ipv4PortInUse{
    11263, Level::error,
    "The TCP connection handler failed (errno={0}) to bind its IPv4 server socket to addr|port {2}|{1}. The "
    "port is in use. Verify that the address and port are not in use by another process."};
inline constexpr LogMessage ipv4BindFailed{
    11264, Level::error,
    "The TCP connection handler failed (errno={0}) to bind its IPv4 server socket to addr|port {2}|{1}."};
inline constexpr LogMessage ipv4ListenFailed{
    11266, Level::error,
    "The TCP connection handler failed to listen for the IPv4 socket. The error code is {0}."};
inline constexpr LogMessage ipv6SocketFailed{
    11267, Level::error,
    "The TCP connection handler failed to create an IPv6 socket. The error code is {0}."};
inline constexpr LogMessage ipv6ReuseFailed{11269, Level::error,
                                            "The TCP connection handler failed to set the SO_REUSEADDR "
                                            "option for the IPv6 socket. The error code is {0}."};
// Has no IPv4 counterpart and so is not in the per-family tables; addListener names it directly.
inline constexpr LogMessage ipv6OnlyFailed{11270, Level::error,
                                           "The TCP connection handler failed to set the IPV6_V6ONLY option "
                                           "for the IPv6 socket. The error code is {0}."};
// Must take its values in the order of ipv4BindRetried, because one call in bindListener serves
// both families.
inline constexpr LogMessage ipv6BindRetried{
    11271, Level::warning,
    "The TCP connection handler failed (errno={0}) to bind its IPv6 server socket to addr|port {3}|{1}. The "
    "TCP connection handler will retry in 1 second and will stop bind attempt after {2} milliseconds."};
inline constexpr LogMessage ipv6PortInUse{
    11272, Level::error,
    "The TCP connection handler failed (errno={0}) to bind its IPv6 server socket to addr|port {2}|{1}. The "
    "port is in use. Verify that the address and port are not in use by another process."};
inline constexpr LogMessage ipv6BindFailed{
    11273, Level::error,
    "The TCP connection handler failed (errno={0}) to bind its IPv6 server socket to addr|port {2}|{1}."};
inline constexpr LogMessage ipv6ListenFailed{
    11274, Level::error,
    "The TCP connection handler failed to listen for the IPv6 socket. The error code is {0}."};
// Not yet a final success: when both families are required and IPv6 then fails, this listener is
// closed again and the next port is tried. With 5000 to 5001 the log can thus name 5000 and then
// 5001.
inline constexpr LogMessage ipv4Listening{11301, Level::information,
                                          "The VYR TCP Receiver is listening on IPv4 port {0}."};
// Carries no address, so it can appear up to three times for one port, once for each of the
// interface's addresses that is listened on.
inline constexpr LogMessage ipv6Listening{11302, Level::information,
                                          "The VYR TCP Receiver is listening on IPv6 port {0}."};
inline constexpr LogMessage noListener{11304, Level::error,
                                       "The VYR receiver failed to create the accept sockets."};

// ---- Connecting ----

inline constexpr LogMessage handlingRequest{
    11275, Level::information, "The TCP instance {0} is handling a connection request to {1}|{2}."};
inline constexpr LogMessage notResolved{
    11276, Level::error, "VYR TCP failed to resolve an IP address {0}|{1}. The error is: {2}."};
// Names no address family, unlike ipv4SocketFailed and ipv6SocketFailed, which belong to the
// listeners.
inline constexpr LogMessage socketFailed{
    11281, Level::error, "The TCP connection handler failed to create a socket. The error code is {0}."};
// The value is the requested size, not an error code. In spite of the level, cip_set_buffer_sizes
// carries on after it, and so does the listener's setup.
inline constexpr LogMessage receiveBufferFailed{
    11282, Level::error, "The TCP connection handler failed to set the receive buffer size to {0}."};
inline constexpr LogMessage sendBufferFailed{
    11283, Level::error, "The TCP connection handler failed to set the send buffer size to {0}."};
inline constexpr LogMessage noDelayFailed{
    11284, Level::warning,
    "The TCP connection handler failed to set the socket TCP_NODELAY mode. The reason code is {0}."};
// Concerns the local end of an outgoing connection; a listener that cannot bind uses the
// per-family messages above.
inline constexpr LogMessage localBindFailed{
    11286, Level::error,
    "The TCP connection handler failed to bind a socket to the local TxInterface. The error code is {0}."};
inline constexpr LogMessage requestFailed{
    11287, Level::detail, "TCP connection handler failed to establish connection to {0}|{1}."};
inline constexpr LogMessage localAddressFailed{
    11292, Level::error,
    "The TCP connection handler call to the getsockname function has failed. The error code is {0}."};
inline constexpr LogMessage peerAddressFailed{
    11293, Level::error,
    "The TCP connection handler call to the getpeername function has failed. The error code is {0}."};
inline constexpr LogMessage connectTimedOut{
    11294, Level::warning,
    "A TCP_CONNECTION_ESTABLISH_TIMEOUT was detected on an outgoing connection to {0}|{1}."};
inline constexpr LogMessage notEstablished{11296, Level::information,
                                           "The TCP instance {0} was unable to establish a connection to "
                                           "{1}|{2}. Additional information: cid={3}, reason={4}."};
// The address and port come first, then the parameters in the order of the text; with eight
// values, a new one is best added at the end so that the others keep their positions.
inline constexpr LogMessage established{
    11297, Level::information,
    "The TCP instance has established a connection to {0}|{1} with the following parameters: init_here={2}, "
    "hb_to={3}, hb_interval={4}, local port={5}, rx_cq_size={6}, tx_cq_size={7}."};
inline constexpr LogMessage notified{
    11300, Level::information,
    "The VYR instance has received an internal TCP notification for connection {0}: {1} ; {2}."};
inline constexpr LogMessage connectFailed{
    11303, Level::detail, "TCP connection handler failed to connect the socket. The error is: {0}."};

// ---- Reading ----

inline constexpr LogMessage oversizedPacketDump{
    11244, Level::moreDetail,
    "The TCP receiver invalidates the connection {0} (bufflen: {1} < {2}). dumpBuff={3}"};
// The first three values are those of packetBeyondBuffer in the same order; the dump is added as
// {3}.
inline constexpr LogMessage packetBeyondBufferDump{
    11245, Level::moreDetail,
    "The TCP receiver invalidates the connection {0} (cInfo->rdInfo.bufflen: {1} < {2}). dumpBuff={3}"};
// The values do not follow the sentence: sender, connection, configured size, actual size. The
// connection {1} is used twice but passed once.
inline constexpr LogMessage oversizedPacket{
    11250, Level::warning,
    "The size of the packet ({3} bytes) received on connection {1} from {0} is larger than the configured "
    "packet size ({2} bytes). The connection {1} will be closed."};
inline constexpr LogMessage packetBeyondBuffer{
    11251, Level::warning,
    "The TCP connection {0} is no longer valid on the receiver side (cInfo->rdInfo.bufflen: {1} < {2})."};
inline constexpr LogMessage receiveFailed{
    11253, Level::warning,
    "The TCP connection {0} is no longer valid on the receiver side (nget<0: rc={1})."};
inline constexpr LogMessage closedByPeer{
    11254, Level::warning,
    "The TCP connection {0} is no longer valid on the receiver side (nget=0 => EOF detected => other side "
    "closed connection) {1} {2})."};
inline constexpr LogMessage noLongerValid{
    11299, Level::information,
    "The TCP receiver connection {0} is no longer valid on the receiver side (c_inv={1} ,is_inv={2})."};

}  // namespace kx::twb::tcp_messages
