// The channel exits of the thread's current session.
#pragma once

#include <kxclient/kxi.h>
#include <kxclient/kxi_exits.h>

#include <cstdint>

namespace kx {

struct ChannelDefinition;
struct Work;

constexpr std::int32_t securityExchangeComplete = 0x10809905;
constexpr std::int32_t closedByExit = 0x20009536;

constexpr std::int32_t terminateAllExits = 0;
constexpr std::int32_t terminateDataExits = 1;
constexpr std::int32_t terminateSecurityExit = 2;

std::int32_t rexBuildExitLists(const ChannelDefinition* definition, Work* work);
std::int32_t rexInitChannelExits(ChannelDefinition* definition, Work* work, bool withSecurity);
std::int32_t rexTermChannelExits(Work* work, std::int32_t which);
void rexResetExitEntries(Work* work);

// Acts on a received SECURITY segment. 0 when another one is expected.
std::int32_t rexSecurityExchange(Work* work, std::uint32_t length, char** segment);
// Tells the partner who the application's user is. What it leaves in `segment` the caller frees.
std::int32_t rexSecurityUserIdFlow(Work* work, char** segment);
std::int32_t rexCallSecParmsExit(Work* work, KXCXP* parameters, KXCSP* securityParameters);

// Run the exits over a segment. They may lead to another buffer.
std::int32_t rexCallSendExit(Work* work, std::uint32_t bufferLength, std::uint32_t* dataLength,
                             char** segment);
std::int32_t rexCallReceiveExit(Work* work, std::uint32_t bufferLength, std::uint32_t* dataLength,
                                char** segment);
// Releases the serialisation locks that the thread holds, once the exits' data was used.
void rexUnlockExits(Work* work);

}  // namespace kx
