// The definition of a session's channel as its exits see it: the public structure with all that its pointers
// lead to.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>

#include "lib/client/channels/channel_definition.h"

namespace kx {

struct ChannelExitArea;

struct SeenDefinition {
  KXCD Cd;
  char LongMCAUserId[longUserIdLength];
  char LongRemoteUserId[longUserIdLength];

  ~SeenDefinition() { wipePasswords(&Cd); }
};

// The exits of the area, where there is one, become the arrays of the structure.
void showDefinition(ChannelDefinition* definition, ChannelExitArea* exits, SeenDefinition* seen);
// Takes over what exits have changed, but for the lists of exits.
void keepChanges(const SeenDefinition& seen, ChannelDefinition* definition);

// The user that a channel runs under stands in two fields, a short and a long one. An exit that changes one
// of them has the other one follow.
struct McaIdentity {
  char MCAUserIdentifier[12];
  std::int32_t LongMCAUserIdLength;
  const char* LongMCAUserIdPtr;
  char LongMCAUserId[longUserIdLength];
  std::uint8_t MCASecurityId[40];
};

void rexSaveMcaIdentity(const SeenDefinition& definition, McaIdentity* saved);
void rexReconcileMcaIdentity(const McaIdentity& saved, SeenDefinition* definition);

}  // namespace kx
