// Opening, using and ending a conversation, over whichever transport it runs.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// Reads the transport's settings into the parameters and makes a block for them. Failures go into `error`.
std::int32_t cccAllocConversation(Work* work, TransportConfig* config, CONV** conversation, RERR* error);
std::int32_t cccInitiateConversation(Work* work, TransportConfig* config, CONV* conversation,
                                     std::uint32_t* transferState);
std::int32_t cccAcceptConversation(Work* work, TransportConfig* config, CONV* conversation);
// Freeing a conversation that is gone already does nothing and returns 0.
std::int32_t cccFreeMem(Work* work, CONV* conversation, std::uint32_t options);
void cccSetChannelName(CONV* conversation, const ChannelDefinition* definition);
void cccSetChannelMonitoring(Work* work, const ChannelDefinition* definition);

// The segment starts with a "TSH " header and has 8 writable bytes in front of it.
std::int32_t cccSend(Work* work, CONV* conversation, std::uint32_t length, char* segment,
                     std::uint32_t requestId, std::uint32_t* transferState);
// The segment lies in the conversation's memory; ccxFreeMem gives it back.
std::int32_t cccReceive(Work* work, CONV* conversation, std::uint32_t* length, char** segment,
                        std::uint32_t* transferState);
void cccSetReceiveTimeout(CONV* conversation, std::int32_t heartbeatInterval);
// The partner is not waited for without limit any more; when the conversation is about to end, only where no
// heartbeats show that the partner is there.
void cccLimitWaits(CONV* conversation);
void cccLimitWaitsForEnd(CONV* conversation);
void cccUnlimitWaits(CONV* conversation, std::int32_t heartbeatInterval);

}  // namespace kx
