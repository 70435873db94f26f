/*
 * Runs the thread that reads a shared socket, from its start to its last step. The starter copies
 * its settings into a heap block, and the new thread builds its own work area from that. It then
 * processes segments until one fails or no conversation is counted any more. The teardown wakes
 * those who wait for the socket, drops what was not handed out and removes the members. Last of
 * all the primary conversation is handed over: either the socket is closed through the last
 * member, or an event tells awaitReceiveThread that the end has come.
 */
#include "lib/client/sharing/receive_thread.h"

#include <cstring>
#include <memory>
#include <new>
#include <utility>

#include "lib/client/records/conversation_locks.h"
#include "lib/client/records/conversation_results.h"
#include "lib/client/sharing/conversation_end.h"
#include "lib/client/sharing/members.h"
#include "lib/client/sharing/received_segments.h"
#include "lib/client/sharing/segment_routing.h"
#include "lib/client/sharing/sharing_functions.h"
#include "lib/comms/tcp/tcp_transport.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

// Lies on the heap because it has to outlive startReceiveThread. The new thread frees it, or the
// starter does when no thread came about.
struct ReceiveThreadStart {
  CONV* Primary;
  std::uint32_t Flags;
  std::int32_t Hconn;
  SubPool Pool;
  char Identity[48];
  ConfigurationBlock Configuration;
  std::uint32_t TraceOptions;
  std::uint32_t ConsoleTraceOptions;
};

// What the starting thread does at the moment is not what the new one does.
constexpr std::uint32_t flagsOfTheMoment =
    workConnectIndication | workInTransportCall | workReceiveExitHeld | workReconnecting;

// Returns null when there is no work area. The caller then skips the loop but still goes through
// the teardown.
Work* makeWork(const ReceiveThreadStart& start) {
  Work* work = nullptr;
  if (cccAllocWork({start.Identity, sizeof start.Identity}, &work) != rcOk) return nullptr;
  work->Flags = start.Flags;
  work->Hconn = start.Hconn;
  work->Pool = start.Pool;
  work->Configuration = start.Configuration;
  work->TraceOptions = start.TraceOptions;
  work->ConsoleTraceOptions = start.ConsoleTraceOptions;
  return work;
}

// A failure breaks the socket for everybody, also where the socket itself is sound.
void ccxReceiveLoop(Work* work, CONV* primary) {
  std::int32_t result = 0;
  do {
    // The count is looked at only behind a processed segment, so a thread that waits in a read
    // does not notice that it has dropped to 0 until that read returns.
    result = ccxProcessSegment(work, primary);
  } while (!isFailure(result) && sharedWord(primary->NumCurrentConvs).load() != 0);
  // With SocketClosed set, this end closed the socket itself, and the failed read is no break.
  if (isFailure(result) && sharedWord(primary->SocketClosed).load() == 0) setOption(primary, convBroken);
}

// Nobody reads the socket from now on, so nobody may wait for it.
void ccxEndReceiveThread(Work* work, CONV* primary) {
  FunctionTrace trace(componentCommunications, sharingEndReceiveThread);
  if (hasOption(primary, convBroken)) cciTcpShutDown(primary);  // wakes a sender, too
  if (xcsQueryThreadMutexSem(primary->SendMutex)) xcsReleaseThreadMutexSem(primary->SendMutex);
  xcsPostThreadEvent(primary->ReadyEvent);  // for a sender that waits for a new key
  // These uses were counted when the segments arrived. They are given back before the thread's own
  // use, while the buffer is still there to be looked through.
  dropUnreadSegments(primary);
  ccxPoolFree(std::exchange(primary->Memory.ReceiveBuffer, nullptr));

  const MutexHold hold(primary->MemberListMutex);
  // Set before the walk and under the same mutex, so that whoever checks it there adds no member
  // behind the walk.
  setOption(primary, convNoMoreConvs);
  for (CONV* member = primary->NextMember; member != nullptr;) {
    CONV* next = member->NextMember;  // a member may go when it hears of the end
    ccxRemoveConversation(work, member);
    member = next;
  }
}

// Runs the loop as soon as the common services know the thread.
void receive(Work* work, CONV* primary) {
  SubPool pool = work->Pool;
  const auto ready = xcsInitialize(initialiseAdoptPool, 0, 0, nullptr, &pool);
  if (ready != rcOk) {
    // Stays pending until ccxReceiveThread reports it at its end.
    rrxError2(&work->Error, ready);
    setOption(primary, convBroken);
    return;
  }
  ccxReceiveLoop(work, primary);
  xcsTerminate(pool, 4);
}

void ccxReceiveThread(void* argument) {
  FunctionTrace trace(componentCommunications, sharingReceiveThread);
  std::unique_ptr<ReceiveThreadStart> start(static_cast<ReceiveThreadStart*>(argument));
  CONV* primary = start->Primary;
  Work* work = makeWork(*start);
  start.reset();

  if (work != nullptr)
    receive(work, primary);
  else
    setOption(primary, convBroken);
  ccxEndReceiveThread(work, primary);
  if (work != nullptr) {
    // May still point to the session of a member that the teardown has just removed.
    work->pSess = nullptr;
    if (isFailure(work->Error.Code)) {
      cciTcpNameLostPartner(primary, &work->Error);
      rrxReportError(&work->Error);
    }
  }
  // Afterwards the primary conversation belongs to whoever waits for the thread.
  if (CONV* last = primary->LastMember; last != nullptr)
    closeSharedSocket(work, last);
  else
    xcsPostThreadEvent(primary->ReceiveThreadEnded);
  // Only the work area may be touched here, since primary may be gone already.
  cccFreeWork(&work);
}

}  // namespace

std::int32_t startReceiveThread(Work* work, CONV* primary) {
  auto* start = new (std::nothrow) ReceiveThreadStart{.Primary = primary,
                                                      .Flags = work->Flags & ~flagsOfTheMoment,
                                                      .Hconn = work->Hconn,
                                                      .Pool = work->Pool,
                                                      .Identity = {},
                                                      .Configuration = work->Configuration,
                                                      .TraceOptions = work->TraceOptions,
                                                      .ConsoleTraceOptions = work->ConsoleTraceOptions};
  if (start == nullptr) return rrxError2(&work->Error, channelNoStorage);
  std::memcpy(start->Identity, work->Identity, sizeof start->Identity);

  constexpr int threadKind = 0;
  const auto created =
      xcsCreateKXThread(threadKind, &primary->ReceiveThread, work->StartOption, ccxReceiveThread, start);
  // From here on the block belongs to the new thread, which may have freed it by now.
  if (created == rcOk) return 0;
  delete start;
  return rrxError2(&work->Error, threadNotStarted, {.number = {created}, .text = {"receive"}});
}

// The shutdown makes a read that still waits fail, which ends the loop. The second wait has no
// limit, so the receive thread must not call this for itself.
void awaitReceiveThread(const CONV* primary, std::int32_t milliseconds) {
  if (xcsWaitThreadEvent(primary->ReceiveThreadEnded, milliseconds) != rcOk) cciTcpShutDown(primary);
  xcsWaitThread(primary->ReceiveThread);
}

}  // namespace kx
