// NetBIOS below a conversation: one session, and one message for each segment.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

std::int32_t cciNetbiosInitiateConversation(Work* work, TransportConfig* config, CONV* conversation,
                                            std::uint32_t* transferState);
std::int32_t cciNetbiosAcceptConversation(Work* work, TransportConfig* config, CONV* conversation);
void cciNetbiosDropAccepted(TransportConfig* config);
std::int32_t cciNetbiosFreeConversation(Work* work, CONV* conversation, std::uint32_t options);

std::int32_t cciNetbiosSend(Work* work, CONV* conversation, std::uint32_t length, const char* segment,
                            std::uint32_t* transferState);
std::int32_t cciNetbiosReceive(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                               std::uint32_t* transferState);

// NetBIOS has nothing to do for these two.
std::int32_t cciNetbiosSetBuffers(Work* work, CONV* conversation, SocketBufferKind kind);
std::int32_t cciNetbiosGetUniversalAddress(Work* work, CONV* conversation, char text[partnerNameLength]);

// Waits for a caller of the local name, and leaves the session in the record. Nothing interrupts it.
std::int32_t cciNetbiosListen(Work* work, CONV* conversation, TransportConfig* config);
std::int32_t cciNetbiosStartResponder(Work* work, CONV* conversation, TransportConfig* config);
std::int32_t cciNetbiosStartListener(Work* work, CONV* conversation, TransportConfig* config);

}  // namespace kx
