// The TLS operations of a conversation. Each does nothing and returns 0 on a plain one.
#pragma once

#include <cstdint>

#include "lib/client/conversation/conversation_block.h"

namespace kx {

// Modes of cccSslEnableWeakCipherSpecs.
constexpr std::int32_t tlsSetUpBegins = 1;
constexpr std::int32_t tlsSetUpFailed = 2;
constexpr std::int32_t tlsSetUpDone = 4;

std::int32_t cccSslBind(Work* work, CONV* conversation);
std::int32_t cccSslEnableWeakCipherSpecs(Work* work, CONV* conversation, std::int32_t mode,
                                         std::int32_t* environmentExists);
std::int32_t cccSslSecureConversation(Work* work, CONV* conversation, ChannelDefinition** definition);
std::int32_t cccSslResetSecretKey(Work* work, CONV* conversation);
void cccSaveCertificateLabel(CONV* conversation, const char* label);
void cccRaiseSslEvent(Work* work, const ChannelDefinition* definition, std::int32_t code);

// Applies the TLS settings of the connect to the process's TLS environment.
std::int32_t rssSetupSsl(Work* work, CONV* conversation, std::int32_t option, std::int32_t environmentExists);

}  // namespace kx
