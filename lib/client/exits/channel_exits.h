// The channel exits of the thread's current session.
#pragma once

#include <kxclient/kxi.h>
#include <kxclient/kxi_exits.h>

#include <cstdint>

namespace kx {

struct ChannelDefinition;
struct RSES;
struct Work;

constexpr std::int32_t securityExchangeComplete = 0x10809905;
constexpr std::int32_t closedByExit = 0x20009536;
constexpr std::int32_t exitNotLoaded = 0x20009535;

constexpr std::int32_t terminateAllExits = 0;
constexpr std::int32_t terminateDataExits = 1;
constexpr std::int32_t terminateSecurityExit = 2;

std::int32_t rexBuildExitLists(const ChannelDefinition* definition, Work* work);
std::int32_t rexInitChannelExits(ChannelDefinition* definition, Work* work, bool withSecurity);
std::int32_t rexTermChannelExits(Work* work, std::int32_t which);
void rexResetExitEntries(Work* work);
// Sessions that share a socket also share the security exit.
void rexShareSecurityExit(RSES* primary, const RSES* session);

// Acts on a received SECURITY segment. 0 when another segment is expected.
std::int32_t rexSecurityExchange(Work* work, const char* segment, std::uint32_t length);
// Tells the partner who the application's user is, unless the security exit has spoken already.
// securityExchangeComplete is a success, too.
std::int32_t rexSecurityUserIdFlow(Work* work);

bool rexHasSecurityExit(const RSES* session);
std::int32_t rexCallSecParmsExit(Work* work, KXCXP* parameters, KXCSP* securityParameters);

// Run the exits over a segment. They may lead to another buffer.
std::int32_t rexCallSendExit(Work* work, std::uint32_t bufferLength, std::uint32_t* dataLength,
                             char** segment);
std::int32_t rexCallReceiveExit(Work* work, std::uint32_t bufferLength, std::uint32_t* dataLength,
                                char** segment);
// Releases the serialisation locks that the thread holds, once the exits' data was used.
void rexUnlockExits(Work* work);

}  // namespace kx
