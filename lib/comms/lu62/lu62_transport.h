// LU 6.2 below a conversation, through CPI-C. It is half-duplex: an end sends only while it has the turn.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

std::int32_t cciLu62Initialize(Work* work, TransportConfig* config, CONV* conversation);

std::int32_t cciLu62InitiateConversation(Work* work, TransportConfig* config, CONV* conversation,
                                         std::uint32_t* transferState);
// Takes over the conversation that a listener has accepted, or else waits for one.
std::int32_t cciLu62AcceptConversation(Work* work, TransportConfig* config, CONV* conversation);
void cciLu62DropAccepted(TransportConfig* config);
std::int32_t cciLu62FreeConversation(Work* work, CONV* conversation, std::uint32_t options);

std::int32_t cciLu62Send(Work* work, CONV* conversation, std::uint32_t length, const char* segment,
                         std::uint32_t* transferState);
// The length is that of all that came with the segment.
std::int32_t cciLu62Receive(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                            std::uint32_t* transferState);

// LU 6.2 has nothing to do for these four.
std::int32_t cciLu62SetBuffers(Work* work, CONV* conversation, SocketBufferKind kind);
std::int32_t cciLu62GetUniversalAddress(Work* work, CONV* conversation, char text[partnerNameLength]);
std::int32_t cciLu62InitProcess();
std::int32_t cciLu62TermProcess();

// Waits for a caller of the TP name, and leaves the conversation in the record. Nothing interrupts it.
std::int32_t cciLu62Listen(Work* work, CONV* conversation, TransportConfig* config);
std::int32_t cciLu62StartResponder(Work* work, CONV* conversation, TransportConfig* config);
std::int32_t cciLu62StartListener(Work* work, CONV* conversation, TransportConfig* config);

}  // namespace kx
