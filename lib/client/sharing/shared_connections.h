// Several conversations on one socket.
//
// The one that opened the socket becomes the first member, and later connects join it. The socket itself
// belongs to a primary conversation, whose receive thread alone reads from it.
#pragma once

#include <cstdint>
#include <memory>

#include "lib/client/records/conversation_block.h"
#include "lib/client/sharing/member_operations.h"

namespace kx {

// Whether conversations of this transport can share a socket.
bool ccxCheckSharingTransport(const CONV* conversation);

// ---- The start ----

// Before the start: the session, with the record of what the socket agreed, and who takes the segments that
// nobody waits for.
void ccxSetSession(CONV* conversation, RSES* session);
void ccxSetDataCallback(CONV* conversation, DataCallback callback);

// The first conversation of a socket becomes a member of it, and the socket gets a receive thread. The answer
// that the conversation received last stays readable until it is given back.
std::int32_t ccxStartSharing(Work* work, CONV* conversation, std::int32_t heartbeatInterval,
                             ConnectionEventCallback onEvent);
void ccxSetTshmMode(CONV* conversation, bool fromNextSegment);

// Others may join once the socket has a class and room.
void ccxSetMaxConvs(CONV* conversation, std::uint32_t count);
void ccxSetConvClass(const Work* work, CONV* conversation, std::uint32_t convClass);

// ---- Members ----

// Keeps the primary conversation of a socket for a join, while the socket itself may come to its end.
struct EndSocketUse {
  void operator()(CONV* primary) const;
};
using SocketToJoin = std::unique_ptr<CONV, EndSocketUse>;
SocketToJoin keepSocket(const CONV* member);

// Gives the thread's current session a conversation on the socket of `shared`, or on another one of its
// class; none with 0 when no socket has room. One comes back with a failure when all others on its socket
// have ended meanwhile: it takes the socket along when it ends.
std::int32_t ccxJoinConversation(Work* work, const CONV* shared, const ChannelDefinition* definition);

// Sends a request and waits for the answer to just this request.
std::int32_t ccxExchange(Work* work, CONV* conversation, std::uint32_t length, char* segment,
                         std::uint32_t* replyLength, char** reply);

// ---- The end ----

// Tells the partner of the end, and waits until it has taken note.
std::int32_t ccxEndConversationWait(Work* work, CONV* member);
std::int32_t ccxEndConversationNoWait(Work* work, CONV* member);

// Takes the conversation off its socket; no thread works with it any more. All but the last one are then
// freed with ccxFreeConversation, the last one with cccFreeMem.
std::int32_t ccxEndConversation(Work* work, CONV* member, bool* last);
void ccxFreeConversation(CONV* conversation);

}  // namespace kx
