// Function numbers of shared sockets in traces and failure records, within componentCommunications.
#pragma once

#include "platform/common/trace.h"

namespace kx {

enum SharingFunction : int {
  sharingStart = 551,
  sharingJoin,
  sharingEndConversation,
  sharingEndConversationWait,
  sharingFreeMember,
  sharingExchange,
  sharingReceiveThread,
  sharingEndReceiveThread,
  sharingReadSegment,
  sharingProcessSegment,
  sharingReceiveForMember,
  sharingSocketAction,
  sharingSendHeartbeat,
  sharingReceiveHeartbeat,
  sharingFindConversation,
  sharingUnlinkConversation,
};

}  // namespace kx
