// TCP/IP below a conversation: the operations of its transport table, and what the TLS layer uses besides.
// Each returns 0 or a failure code, whose details are in the conversation's pending error.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// ---- Start and end ----

std::int32_t cciTcpInitialize(Work* work, TransportConfig* config, CONV* conversation);
std::int32_t cciTcpInitProcess();
std::int32_t cciTcpTermProcess();
std::int32_t cciTcpTerminate(Work* work);

// ---- Connections ----

std::int32_t cciTcpInitiateConversation(Work* work, TransportConfig* config, CONV* conversation,
                                        std::uint32_t* transferState);
// Takes over the socket that a listener accepted.
std::int32_t cciTcpAcceptConversation(Work* work, TransportConfig* config, CONV* conversation);
void cciTcpDropAccepted(TransportConfig* config);
std::int32_t cciTcpFreeConversation(Work* work, CONV* conversation, std::uint32_t options);
std::int32_t cciTcpCloseSocket(Work* work, CONV* conversation, int socket);
// Ends sending and receiving, also for threads that wait. The socket stays open.
void cciTcpShutDown(const CONV* conversation);
std::int32_t cciTcpSetBuffers(Work* work, CONV* conversation, SocketBufferKind kind);

// ---- Listening ----

// Waits for a partner to connect and leaves the connection in the record. The first call begins to listen.
// Once the conversation is closed by force, the wait and the listening end.
std::int32_t cciTcpListen(Work* work, CONV* conversation, TransportConfig* config);
// Has the accepted connection answered by a thread of its own.
std::int32_t cciTcpStartResponder(Work* work, CONV* conversation, TransportConfig* config);
// Starts the program that listens in the place of this one.
std::int32_t cciTcpStartListener(Work* work, CONV* conversation, TransportConfig* config);

// ---- Segments ----

// Sends all bytes of a segment, which `segment` begins with.
std::int32_t cciTcpSend(Work* work, CONV* conversation, std::uint32_t length, const char* segment,
                        std::uint32_t* transferState);
// One whole segment, in place in the receive buffer. It is valid until the next call.
std::int32_t cciTcpReceive(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                           std::uint32_t* transferState);
// For the TLS layer: whatever the socket has, up to *length bytes.
std::int32_t cciTcpReceiveBytes(Work* work, CONV* conversation, std::uint32_t* length, char* buffer);
// 0 once the socket takes bytes again, which the partner has longestSendWait for.
std::int32_t cciTcpAwaitWritable(Work* work, CONV* conversation);
// Waits until the socket is readable, for at most the receive time-out.
std::int32_t cciTcpSelect(Work* work, CONV* conversation);
// After a heartbeat: waits while it lies behind other bytes in the send buffer, or until something arrives.
// receiveTimedOut when the partner takes none of those bytes in the time that it has for an answer.
std::int32_t cciTcpAwaitHeartbeatsWay(CONV* primary);
std::int32_t cciTcpControl(Work* work, CONV* conversation, TransportQuestion question, std::uint32_t* answer);

// 0x20009207. The data lies in the receive buffer; what else has arrived is read behind it.
std::int32_t cciTcpReportBadData(Work* work, CONV* conversation, const char* data, std::uint32_t length,
                                 bool writeFailureRecord);
// False for what browsers and terminal programs send, which is worth no failure record.
bool cciTcpCheckBadData(int component, int function, const char* data, std::uint32_t length);

// ---- Names and addresses ----

std::int32_t cciTcpGetSocketAddresses(Work* work, CONV* conversation);
std::int32_t cciTcpGetNameandAddress(Work* work, CONV* conversation, char text[partnerNameLength + 1]);
// The errors of a shared socket name the partner by its address. Once the members have heard of the loss,
// this adds its name, unless that takes long: the last member waits for the receive thread.
void cciTcpNameLostPartner(const CONV* primary, RERR* error);
std::int32_t cciTcpGetUniversalAddress(Work* work, CONV* conversation, char text[partnerNameLength]);
std::int32_t cciTcpGetLocalHostName(Work* work, CONV* conversation, char text[partnerNameLength]);

// Makes the name in the partner's certificate the peer name of the channel.
std::int32_t cciSetChannelPeerName(Work* work, const char* name, std::size_t length,
                                   ChannelDefinition* definition, bool showInStatus);

}  // namespace kx
