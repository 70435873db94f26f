// The operations of a conversation's TLS table, and what they call of each other. Each returns 0 or a failure
// code, whose details are in the conversation's pending error.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// ---- Setting the environment up, in this order ----

// The gate: with tlsSetUpBegins the caller either learns that the environment exists or is the one who sets
// it up, while others wait. It then has to end that with tlsSetUpDone or tlsSetUpFailed.
std::int32_t cciSslEnableWeakCipherSpecs(Work* work, CONV* conversation, std::int32_t mode,
                                         std::int32_t* environmentExists);
std::int32_t cciSslLoadToolkit(Work* work, CONV* conversation);
std::int32_t cciSslOpenEnvironment(Work* work, CONV* conversation);
// Texts are fields, padded with blanks or NULs: 256 characters; the LDAP user 1024, the password 32.
std::int32_t cciSslSetKeyRepository(Work* work, CONV* conversation, const char* repository);
std::int32_t cciSslSetCrlDistributionPoints(Work* work, CONV* conversation, bool check);
std::int32_t cciSslSetLdapServers(Work* work, CONV* conversation, std::int32_t record, const char* host,
                                  std::int32_t port, const char* user, const char* password);
std::int32_t cciSslSetOcspChecking(Work* work, CONV* conversation, bool check);
std::int32_t cciSslSetOcspUrl(Work* work, CONV* conversation, std::int32_t record, const char* url);
std::int32_t cciSslSetValidationPolicy(Work* work, CONV* conversation, std::int32_t policy);
std::int32_t cciSslSetCryptoHardware(Work* work, CONV* conversation, const char* setting);
std::int32_t cciSslSetFipsRequired(Work* work, CONV* conversation);
std::int32_t cciSslSetSuiteB(Work* work, CONV* conversation, std::int32_t levels);
std::int32_t cciSslInitEnvironment(Work* work, CONV* conversation);
std::int32_t cciSslNullOperation(Work* work, CONV* conversation);

// With SSLEnvMutex held. A failure is the work area's pending error.
std::int32_t closeEnvironment(Work* work, void* environment);

// ---- A secure socket ----

enum class SocketEnd { outbound, inbound };

// Runs the handshake. After a failure the conversation has no secure socket.
std::int32_t cciSslOpenSecureSocket(Work* work, CONV* conversation, SocketEnd end);
// The same outbound, and the check of the partner.
std::int32_t cciSslSecureConversation(Work* work, CONV* conversation, ChannelDefinition** definition);
// For an inbound conversation, once its channel is known: CipherSpec, label and partner are the channel's.
std::int32_t cciSslCheckConversation(Work* work, CONV* conversation, ChannelDefinition** definition);
// Afterwards the definition's peer name is the partner's own, in place of the filter.
std::int32_t cciSslCheckPeerName(Work* work, CONV* conversation, ChannelDefinition* definition,
                                 SocketEnd end);
std::int32_t cciSslCloseSecureSocket(Work* work, CONV* conversation);

std::int32_t cciSslSecureSend(Work* work, CONV* conversation, std::uint32_t length, const char* segment,
                              std::uint32_t* transferState);
// One whole segment, at the start of the receive buffer. It is valid until the next call.
std::int32_t cciSslSecureReceive(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                                 std::uint32_t* transferState);
// On the thread that reads the socket.
std::int32_t cciSslResetSecretKey(Work* work, CONV* conversation);

}  // namespace kx
