// SPX below a conversation: a stream socket of the IPX family, which moves 533 bytes at a time.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

std::int32_t cciSpxInitialize(Work* work, TransportConfig* config, CONV* conversation);
std::int32_t cciSpxInitProcess();
std::int32_t cciSpxTermProcess();

std::int32_t cciSpxInitiateConversation(Work* work, TransportConfig* config, CONV* conversation,
                                        std::uint32_t* transferState);
std::int32_t cciSpxAcceptConversation(Work* work, TransportConfig* config, CONV* conversation);
void cciSpxDropAccepted(TransportConfig* config);
std::int32_t cciSpxFreeConversation(Work* work, CONV* conversation, std::uint32_t options);

std::int32_t cciSpxSend(Work* work, CONV* conversation, std::uint32_t length, const char* segment,
                        std::uint32_t* transferState);
std::int32_t cciSpxReceive(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                           std::uint32_t* transferState);

// These three are not supported.
std::int32_t cciSpxSetBuffers(Work* work, CONV* conversation, SocketBufferKind kind);
std::int32_t cciSpxGetNameandAddress(Work* work, CONV* conversation, char text[partnerNameLength + 1]);
std::int32_t cciSpxGetUniversalAddress(Work* work, CONV* conversation, char text[partnerNameLength]);

// Waits for a caller of the socket number, and leaves the connection in the record. Nothing interrupts it.
std::int32_t cciSpxListen(Work* work, CONV* conversation, TransportConfig* config);
std::int32_t cciSpxStartResponder(Work* work, CONV* conversation, TransportConfig* config);
std::int32_t cciSpxStartListener(Work* work, CONV* conversation, TransportConfig* config);

}  // namespace kx
