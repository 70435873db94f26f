// The channel exits of the thread's current session: functions of an application's own libraries that see,
// change or refuse the traffic of a channel. Failures are pending in the work area's error block.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <optional>

#include "platform/common/synchronisation.h"

namespace kx {

struct ChannelDefinition;
struct RSES;
struct Work;

constexpr std::int32_t securityExchangeComplete = 0x10809905;
constexpr std::int32_t closedByExit = 0x20009536;
constexpr std::int32_t exitNotLoaded = 0x20009535;
constexpr std::int32_t definitionExitNotLoaded = 0x20009402;

constexpr std::int32_t terminateAllExits = 0;
constexpr std::int32_t terminateDataExits = 1;  // all but the security exit, which a socket may share

// A session whose definition names no exits has no exit area, and nothing below is called for it on the road
// of a verb.
std::int32_t rexBuildExitLists(ChannelDefinition* definition, Work* work);
std::int32_t rexInitChannelExits(ChannelDefinition* definition, Work* work, bool withSecurity);
std::int32_t rexTermChannelExits(Work* work, std::int32_t which);
// Every segment must have room for what the send exits reserve. Where it has not, they are disabled.
std::int32_t checkExitSpace(Work* work);
// Disables the send exits, and with them every further send.
void rexResetExitEntries(Work* work);
// Sessions that share a socket also share the security exit.
void rexShareSecurityExit(RSES* primary, RSES* session);
// But each has a definition of its own for its exits, from the moment that all is agreed.
std::int32_t rexKeepOwnDefinition(Work* work);
// Before each verb of a session with exits, which may have chosen another compression.
void rexRenewCompressionChoices(const Work* work, RSES* session);
void freeExitArea(RSES* session);

// Acts on a received SECURITY segment. 0 when another segment is expected.
std::int32_t rexSecurityExchange(Work* work, const char* segment, std::uint32_t length);
// For anything else that comes: 0x20009552 while the security exit still waits for an answer.
std::int32_t checkExitAnswered(Work* work);
// Tells the partner who the application's user is, unless the security exit has spoken already.
// securityExchangeComplete is a success, too.
std::int32_t rexSecurityUserIdFlow(Work* work);

bool rexHasSecurityExit(const RSES* session);
// Lets the security exit put its own parameters in place of the application's. They are good as long as the
// exit's turn lasts, which the caller ends once it has copied them.
std::int32_t rexCallSecParmsExit(Work* work, const KXCSP** parameters, std::optional<MutexHold>* turn);

// Runs the send exits over a segment that is ready to go, in a buffer of the conversation. They may lead to
// another buffer, which then takes its place.
std::int32_t rexCallSendExit(Work* work, std::uint32_t bufferLength, std::uint32_t* dataLength,
                             char** segment);
// Runs the receive exits over a segment that came in. Afterwards *received is to be given back in its place,
// and *data leads to what the exits left: there, or in a buffer of their own, which is valid until
// rexUnlockExits.
std::int32_t rexCallReceiveExit(Work* work, char** received, std::uint32_t* dataLength, char** data);
// Due while the work area has workReceiveExitHeld, once the data was used.
void rexUnlockExits(Work* work);

}  // namespace kx
