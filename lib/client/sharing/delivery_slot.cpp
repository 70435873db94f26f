#include "lib/client/sharing/delivery_slot.h"

#include "lib/client/conversation/conversation_locks.h"
#include "lib/client/conversation/conversation_results.h"
#include "lib/client/sharing/members.h"
#include "lib/client/sharing/shared_connections.h"
#include "lib/client/sharing/sharing_functions.h"
#include "lib/comms/tcp/socket_waits.h"

namespace kx {
namespace {

// Both sides wait in the same way: the mark tells the other one to post the event, and is set and looked at
// only with the slot mutex held.
struct SlotWait {
  std::uint32_t mark;
  EventHandle CONV::*event;
  std::int32_t slice;      // milliseconds; then the state is looked at again
  bool isLimited = false;  // to one slice
};
// A sender may find the socket broken while the receive thread waits here and does not read it.
constexpr SlotWait forFreeSlot{convWaitingForSlot, &CONV::SlotFreeEvent, 1000};
constexpr SlotWait forData{convWaitingForData, &CONV::ReadyEvent, 60000};

// Waits until the slot is filled, or empty, or the member or its socket broken. Begins and ends with the slot
// mutex held.
std::int32_t awaitSlot(Work* work, CONV* member, const SlotWait& wait, bool filled) {
  for (int waits = 0; hasOption(member, convSlotFilled) != filled && ccxCheckBroken(member) == 0; ++waits) {
    if (wait.isLimited && waits > 0) return reportReceiveTimeout(work, member, 0, "recv()");
    setOption(member, wait.mark);
    xcsResetThreadEvent(member->*wait.event);
    if (const auto result = releaseMutex(work, member->SlotMutex); result != 0) return result;
    const auto waited = waitForEvent(work, member->*wait.event, wait.slice);
    if (const auto result = takeMutex(work, member->SlotMutex); result != 0) return result;
    clearOption(member, wait.mark);
    if (waited != 0) return waited;
  }
  return 0;
}

void wakeOther(CONV* member, const SlotWait& wait) {
  if (hasOption(member, wait.mark)) xcsPostThreadEvent(member->*wait.event);
}

std::int32_t fillSlot(Work* work, CONV* member, const ReceivedSegment& segment) {
  if (const auto result = awaitSlot(work, member, forFreeSlot, false); result != 0) return result;
  if (hasOption(member, convBroken)) {
    dropSegment(segment);
    return 0;
  }
  if (const auto broken = ccxCheckBroken(member); broken != 0) return broken;
  if (const auto result = ccxHoldSegment(&member->Memory, segment.data, segment.buffer); result != rcOk)
    return result;
  member->SlotSegment = segment.data;
  member->SlotLength = segment.length;
  setOption(member, convSlotFilled);
  wakeOther(member, forData);
  return 0;
}

}  // namespace

std::int32_t ccxDeliverToSlot(Work* work, CONV* member, const ReceivedSegment& segment) {
  const MutexHold hold(member->SlotMutex);
  const auto result = fillSlot(work, member, segment);
  if (result != 0) dropSegment(segment);
  return result;
}

std::int32_t ccxReceiveForMember(Work* work, CONV* member, std::uint32_t* length, char** segment) {
  FunctionTrace trace(componentCommunications, sharingReceiveForMember);
  const MutexHold hold(member->SlotMutex);
  const MemberUse use(member);
  const auto limit = member->LongestWait * 1000;
  const auto wait = limit == 0 ? forData : SlotWait{forData.mark, forData.event, limit, true};
  if (const auto result = awaitSlot(work, member, wait, true); result != 0) return trace.result(result);
  // What has arrived is taken even when the connection has broken meanwhile.
  if (!hasOption(member, convSlotFilled)) return trace.result(conversationBroken);
  *length = member->SlotLength;
  *segment = member->SlotSegment;
  clearOption(member, convSlotFilled);
  wakeOther(member, forFreeSlot);
  return 0;
}

}  // namespace kx
