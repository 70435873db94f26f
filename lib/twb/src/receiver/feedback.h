// All that a receiver says to a transmitter: NAKs, ACKs and the answers to a unicast handshake.
//
// They leave through the instance's NAK sockets, or through the stream's TCP connection.
#pragma once

#include <span>

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

enum class SendResult {
  sent,     // or left out on purpose
  pending,  // the TCP connection is still busy with the last one
  failed,
};

// Asks for the listed packets, in an ACK where the stream acknowledges; without a list it only acknowledges.
// Gives the stream lock up while it sends: look at the stream again afterwards.
SendResult send_naks(VyrRxInstance& instance, vyrRxStream& stream, StreamHold& hold,
                     std::span<SequenceNumber> list);

// Goes on with what the route's connection could not take at once. Never waits.
void continueTcpSend(const Route& route);

// ---- Responses: queued here, sent by the NAKGenerator ----

// The status is handshakeAccepted or handshakeRejected. It goes to the stream's source.
void submitResponsePack(VyrRxInstance& instance, std::uint8_t status, const StreamAddress& stream,
                        const Route& route, SequenceNumber sequence);

// The same for a stream that exists, under its lock. An acceptance also goes to its path, if that is another.
void answerHandshake(VyrRxInstance& instance, const vyrRxStream& stream, std::uint8_t status);

void sendResponse(VyrRxInstance& instance, const Response& response);

}  // namespace kx::twb::rx
