// The first conversation of a socket becomes a member of it, next to a primary conversation that has the
// socket.
#include <utility>

#include "lib/client/conversation/conversation.h"
#include "lib/client/conversation/conversation_binding.h"
#include "lib/client/records/session_record.h"
#include "lib/client/sharing/conversation_copies.h"
#include "lib/client/sharing/receive_thread.h"
#include "lib/client/sharing/received_segments.h"
#include "lib/client/sharing/shared_connection_list.h"
#include "lib/client/sharing/shared_connections.h"
#include "lib/client/sharing/sharing_functions.h"
#include "platform/channel/console_trace.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

constexpr std::uint32_t memberOptions = convShared | convMulti;

std::int32_t makePrimary(Work* work, const CONV* first, CONV** primary) {
  CONV* pattern = makeMemberPattern(first);
  CONV* made = pattern == nullptr ? nullptr : copyConversation(pattern);
  if (made == nullptr) {
    if (pattern != nullptr) clbFreeBlock(pattern);
    return rrxError2(&work->Error, channelNoStorage);
  }
  made->MemberPattern = pattern;
  made->pPrimaryConv = made;
  made->ConversationId = 1;
  made->Uses = 1;
  setOption(made, convPrimary);
  *primary = made;
  return createPrimaryLocks(work, made);
}

// Whoever reads the socket has its buffer, with what has arrived already.
void moveReceiveBuffer(CONV* to, CONV* from) {
  to->Memory.ReceiveBuffer = std::exchange(from->Memory.ReceiveBuffer, nullptr);
  to->RecvBuffer = std::exchange(from->RecvBuffer, nullptr);
  to->RecvBufferSize = std::exchange(from->RecvBufferSize, 0);
  to->RecvBytesHeld = std::exchange(from->RecvBytesHeld, 0);
  to->RecvOffset = std::exchange(from->RecvOffset, 0);
  to->SSLRecvHeld = std::exchange(from->SSLRecvHeld, 0);
  to->SSLRecvUsed = std::exchange(from->SSLRecvUsed, 0);
}

// The session still reads the answer that allowed the sharing, which stands at the start of the buffer.
std::int32_t keepAnswer(Work* work, CONV* first) {
  PoolBuffer* buffer = first->Memory.ReceiveBuffer;
  if (ccxHoldSegment(&first->Memory, buffer->Data, buffer) != rcOk)
    return rrxError2(&work->Error, channelNoStorage);
  buffer->UseCount.fetch_add(1, std::memory_order_relaxed);
  return 0;
}

void link(CONV* first, CONV* primary) {
  first->pPrimaryConv = primary;
  first->ConversationId = 1;
  setOption(first, memberOptions);
  primary->NextMember = first;
  primary->NumCurrentConvs = 1;
  primary->pSess = first->pSess->PrimarySession;
  primary->pSess->Conversation = primary;
}

void unlink(CONV* first, CONV* primary) {
  first->pPrimaryConv = nullptr;
  clearOption(first, memberOptions);
  primary->pSess->Conversation = nullptr;
}

std::int32_t share(Work* work, CONV* first, CONV* primary) {
  if (const auto result = createMemberLocks(work, first); result != 0) return result;
  if (const auto result = keepAnswer(work, first); result != 0) return result;
  moveReceiveBuffer(primary, first);
  link(first, primary);
  auto result = ccxCheckLengths(work, primary, primary->RecvOffset);
  if (result != 0) rriCommsError(work, &primary->Memory, result);
  ccxAddSharedConnection(primary);
  if (result == 0) {
    result = startReceiveThread(work, primary);
    if (result == 0) return 0;
    dropUnreadSegments(primary);
  }

  ccxRemoveSharedConnection(primary);
  unlink(first, primary);
  moveReceiveBuffer(first, primary);
  return result;
}

}  // namespace

std::int32_t ccxStartSharing(Work* work, CONV* conversation, std::int32_t heartbeatInterval,
                             ConnectionEventCallback onEvent) {
  FunctionTrace trace(componentCommunications, sharingStart);
  conversation->ConnectionEvent = onEvent;
  CONV* primary = nullptr;
  auto result = makePrimary(work, conversation, &primary);
  if (result == 0) {
    traceWithEcho(work, consolePrimaryConversation, "Conv=%p ConvId=1 PrimaryConv=%p",
                  static_cast<void*>(conversation), static_cast<void*>(primary));
    primary->HeartbeatInterval = heartbeatInterval;
    cccLimitWaits(primary);
    cccSetReceiveTimeout(primary, heartbeatInterval);
    result = share(work, conversation, primary);
  }
  if (result == 0) return 0;
  freeLocks(conversation);
  if (primary != nullptr) ccxFreeConversation(primary);
  return trace.result(result);
}

}  // namespace kx
