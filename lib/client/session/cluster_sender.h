#pragma once

#include <cstdint>

namespace kx {

struct Work;

// Has the queue manager define a cluster-sender channel with the partner's name like the channel that stood
// for it, and delete that one. 0, or the code that is in the error log.
std::int32_t rmsDefineClusterSender(Work* work, const char partnerChannelName[20], const char* channelName);

}  // namespace kx
