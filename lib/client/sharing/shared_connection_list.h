// The shared sockets of the process, for connects that look for one with room.
//
// A primary conversation lives as long as somebody uses it: its members together, and every search that looks
// at it. Whoever ends the last use frees it.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

void ccxAddSharedConnection(CONV* primary);
void ccxRemoveSharedConnection(CONV* primary);

// A socket that takes another conversation, whose join mutex is held until the turn ends.
class JoinTurn {
 public:
  // This socket, which the caller knows to stay, or else another one of its class. `primary` is none when
  // there is no room anywhere.
  explicit JoinTurn(CONV* first);
  ~JoinTurn();
  JoinTurn(const JoinTurn&) = delete;
  JoinTurn& operator=(const JoinTurn&) = delete;

  CONV* primary = nullptr;

 private:
  bool enter(CONV* candidate);
};

void endPrimaryUse(CONV* primary);

}  // namespace kx
