// Blocks of the conversations on a shared socket: how they are made and freed.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// What every conversation on the socket of `first` begins with. Nobody changes it afterwards, so that members
// can be made of it while the socket is in use. None when there is no storage.
CONV* makeMemberPattern(const CONV* first);
CONV* copyConversation(const CONV* pattern);

// What was made before a failure goes with the conversation.
std::int32_t createMemberLocks(Work* work, CONV* member);
std::int32_t createPrimaryLocks(Work* work, CONV* primary);
void freeLocks(CONV* conversation);

// A conversation on the socket of `primary` that is not among its members yet.
std::int32_t ccxCloneConversation(Work* work, CONV* primary, CONV** member);

}  // namespace kx
