// The TLS operations of a conversation. Each does nothing and returns 0 on a plain one.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// Fills the operations by the conversation's SecureType.
std::int32_t cccSslBind(Work* work, CONV* conversation);

// The settings of the process's TLS environment, in the order in which they are applied.
std::int32_t cccSslEnableWeakCipherSpecs(Work* work, CONV* conversation, std::int32_t mode,
                                         std::int32_t* environmentExists);
std::int32_t cccSslLoadToolkit(Work* work, CONV* conversation);
std::int32_t cccSslOpenEnvironment(Work* work, CONV* conversation);
std::int32_t cccSslSetKeyRepository(Work* work, CONV* conversation, const char* repository);
std::int32_t cccSslSetCrlDistributionPoints(Work* work, CONV* conversation, bool check);
std::int32_t cccSslSetLdapServers(Work* work, CONV* conversation, std::int32_t record, const char* host,
                                  std::int32_t port, const char* user, const char* password);
std::int32_t cccSslSetOcspChecking(Work* work, CONV* conversation, bool check);
std::int32_t cccSslSetOcspUrl(Work* work, CONV* conversation, std::int32_t record, const char* url);
std::int32_t cccSslSetValidationPolicy(Work* work, CONV* conversation, std::int32_t policy);
std::int32_t cccSslSetCryptoHardware(Work* work, CONV* conversation, const char* setting);
std::int32_t cccSslSetFipsRequired(Work* work, CONV* conversation);
std::int32_t cccSslSetSuiteB(Work* work, CONV* conversation, std::int32_t policies);
std::int32_t cccSslInitEnvironment(Work* work, CONV* conversation);

// Does the handshake on an open connection.
std::int32_t cccSslSecureConversation(Work* work, CONV* conversation, ChannelDefinition** definition);
std::int32_t cccSslResetSecretKey(Work* work, CONV* conversation);

// Without a label the conversation forgets the one it has.
void cccSaveCertificateLabel(CONV* conversation, const char* label);

// Tells of a TLS result that is worth a channel event. Nobody listens in a client, where the hook is empty.
using ChannelEventHook = void (*)(Work*, const ChannelDefinition*, std::int32_t event,
                                  std::int32_t qualifier);
extern constinit ChannelEventHook channelEventHook;
void cccRaiseSslEvent(Work* work, const ChannelDefinition* definition, std::int32_t code);

}  // namespace kx
