#include "lib/client/sharing/delivery_slot.h"

#include "lib/client/records/conversation_locks.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/sharing/members.h"
#include "lib/client/sharing/shared_connections.h"
#include "lib/client/sharing/sharing_functions.h"
#include "lib/comms/tcp/socket_waits.h"
#include "platform/common/host_services.h"

namespace kx {
namespace {

// Both sides wait in the same way: the mark tells the other one to post the event, and is set and looked at
// only with the slot mutex held.
struct SlotWait {
  std::uint32_t mark;
  EventHandle CONV::*event;
  std::int32_t slice;         // milliseconds; then the state is looked at again
  bool isForPartner = false;  // who may have LongestWait only
};
// A sender may find the socket broken while the receive thread waits here and does not read it.
constexpr SlotWait forFreeSlot{convWaitingForSlot, &CONV::SlotFreeEvent, 1000};
constexpr SlotWait forData{convWaitingForData, &CONV::ReadyEvent, 60000, true};

// Waits until the slot is filled, or empty, or the member or its socket broken. Begins and ends with the slot
// mutex held.
std::int32_t awaitSlot(Work* work, CONV* member, const SlotWait& wait, bool filled) {
  std::int64_t start = 0;
  while (hasOption(member, convSlotFilled) != filled && ccxCheckBroken(member) == 0) {
    const auto limit = wait.isForPartner ? sharedWord(member->LongestWait).load() * 1000 : 0;
    if (limit != 0) {
      // By the time and not by the first wake, which may belong to an earlier segment.
      const auto now = xcsQueryTime();
      if (start == 0) start = now;
      if (now - start >= limit) return reportReceiveTimeout(member, 0, "recv()");
    }
    setOption(member, wait.mark);
    xcsResetThreadEvent(member->*wait.event);
    if (const auto result = releaseMutex(work, member->SlotMutex); result != 0) return result;
    const auto waited = waitForEvent(work, member->*wait.event, limit != 0 ? limit : wait.slice);
    if (const auto result = takeMutex(work, member->SlotMutex); result != 0) return result;
    clearOption(member, wait.mark);
    if (waited != 0) return waited;
  }
  return 0;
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
  return 0;
}

std::int32_t emptySlot(Work* work, CONV* member, std::uint32_t* length, char** segment) {
  if (const auto result = awaitSlot(work, member, forData, true); result != 0) return result;
  // What has arrived is taken even when the connection has broken meanwhile.
  if (!hasOption(member, convSlotFilled)) return conversationBroken;
  *length = member->SlotLength;
  *segment = member->SlotSegment;
  clearOption(member, convSlotFilled);
  return 0;
}

// Changes the slot with its mutex held. The other side is woken afterwards, since it takes the mutex at once.
template <typename Change>
std::int32_t changeSlot(CONV* member, const SlotWait& waitOfOther, const Change& change) {
  std::int32_t result = 0;
  bool otherWaits = false;
  {
    const MutexHold hold(member->SlotMutex);
    result = change();
    otherWaits = hasOption(member, waitOfOther.mark);
  }
  if (otherWaits) xcsPostThreadEvent(member->*waitOfOther.event);
  return result;
}

}  // namespace

std::int32_t ccxDeliverToSlot(Work* work, CONV* member, const ReceivedSegment& segment) {
  const auto result = changeSlot(member, forData, [&] { return fillSlot(work, member, segment); });
  if (result != 0) dropSegment(segment);
  return result;
}

std::int32_t ccxReceiveForMember(Work* work, CONV* member, std::uint32_t* length, char** segment) {
  FunctionTrace trace(componentCommunications, sharingReceiveForMember);
  const MemberUse use(member);
  return trace.result(
      changeSlot(member, forFreeSlot, [&] { return emptySlot(work, member, length, segment); }));
}

}  // namespace kx
