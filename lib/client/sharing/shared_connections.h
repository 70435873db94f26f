// Several conversations on one socket.
#pragma once

#include <cstdint>

#include "lib/client/conversation/conversation_block.h"

namespace kx {

// Whether conversations of this transport can share a socket.
bool ccxCheckSharingTransport(const CONV* conversation);

// The first conversation of a socket becomes a member of it, and the socket gets a receive thread.
std::int32_t ccxStartSharing(Work* work, CONV* conversation, std::int32_t heartbeatInterval,
                             ConnectionEventCallback onEvent);
void ccxSetSession(CONV* conversation, RSES* session);
void ccxSetDataCallback(CONV* conversation, DataCallback callback);
void ccxSetTshmMode(CONV* conversation, bool fromNextSegment);
void ccxSetMaxConvs(CONV* conversation, std::uint32_t count);
void ccxSetConvClass(Work* work, CONV* conversation, std::uint32_t convClass);

// A new member on the socket of `shared` or another of its class; none with 0 when no socket has room.
std::int32_t ccxJoinConversation(Work* work, CONV* shared, CONV** conversation,
                                 const ChannelDefinition* definition);

// Takes the next segment that the receive thread delivered to the member, or waits for it.
std::int32_t ccxReceiveForMember(Work* work, CONV* member, std::uint32_t* length, char** segment);

// What cccFreeMem does with a member: the last one ends the receive thread and takes the socket along.
std::int32_t ccxFreeMember(Work* work, CONV* member, std::uint32_t options);

std::int32_t ccxEndConversationWait(Work* work, CONV* conversation);
std::int32_t ccxEndConversation(Work* work, CONV* conversation, bool* last);
void ccxFreeConversation(Work* work, CONV** conversation);

// Sends a request and waits for the answer to just this request.
std::int32_t ccxExchange(Work* work, CONV* conversation, std::uint32_t length, char* segment,
                         std::uint32_t* replyLength, char** reply);

// Connection events of a member, passed on to its connection.
std::int32_t ccxConnectionEvent(Work* work, CONV* member, std::int32_t event, std::int32_t code);

}  // namespace kx
