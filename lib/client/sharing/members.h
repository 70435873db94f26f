// The conversations on a shared socket.
//
// The chain of members changes only with both the join mutex and the member-list mutex, so one of them is
// enough to read it. A member stays as long as it is in the chain and one of these is held, or as long as a
// thread has a use of it.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// False when the socket takes no more conversations. With the join mutex held, like the removal.
bool ccxAddMember(CONV* member);
// True when it was the last one.
bool ccxUnlinkConversation(CONV* member);
// None when no member has the id. The primary conversation is nobody's partner, whatever its own id.
CONV* ccxFindConversation(const CONV* primary, std::uint32_t id);

// conversationBroken when the conversation or its socket can no longer be used.
std::int32_t ccxCheckBroken(const CONV* conversation);

// Keeps a member until the end of the scope. Begun with the member-list mutex held, or by a thread for which
// the member cannot be ended yet.
class MemberUse {
 public:
  explicit MemberUse(CONV* member) : member_(member) { sharedWord(member->Uses).fetch_add(1); }
  ~MemberUse();
  MemberUse(const MemberUse&) = delete;
  MemberUse& operator=(const MemberUse&) = delete;

 private:
  CONV* member_;
};

// Breaks the member off: whoever waits for it wakes up and finds it broken.
void breakMember(CONV* member);
// The same, with the news for the member's connection in between. On the receive thread, which keeps the
// member meanwhile. A thread without a work area tells nobody.
void ccxRemoveConversation(Work* work, CONV* member);
// Waits until no thread uses the member any more. A sender that the partner keeps waiting loses the socket.
void awaitEndOfUses(CONV* member);

// Tells the connection of every member.
void ccxNotifyConversations(Work* work, CONV* primary, SocketEvent event);

}  // namespace kx
