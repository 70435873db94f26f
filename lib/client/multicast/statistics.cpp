#include "lib/client/multicast/statistics.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <list>
#include <new>
#include <string>
#include <utility>
#include <vector>

#include "lib/client/connection/connection_sessions.h"
#include "lib/client/connection/connection_sharing.h"
#include "lib/client/multicast/adapter.h"
#include "lib/client/multicast/statistics_items.h"
#include "lib/client/readahead/control_flows.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/object_handle_record.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::int64_t longestWaitMilli = 99999999;

// The handles of one connection that have the same key are reported together.
struct rmcStatsGroup {
  RKXC* Connection;
  char Key[sizeof MulticastInformation::StatisticsKey]{};
  std::int64_t IntervalMilli = 0;  // of the handle that came last
  std::int64_t LastReport = 0;     // 0 until a pass has seen the group
};

struct Member {
  RMOH* Handle;
  rmcStatsGroup* Group;
  bool IsDue = false;
};

// With statisticsMutex. Never freed, since the thread may outlive main.
struct Reporting {
  std::list<rmcStatsGroup> Groups;
  std::vector<Member> Members;
  bool ThreadRuns = false;
  std::uint64_t Registrations = 0;
  std::uint32_t ReadingFlags = 0;
  const RKXC* Sending = nullptr;  // the connection whose flows are on their way
  std::condition_variable Registered;
  std::condition_variable Sent;
};
Reporting* reporting = nullptr;

using Hold = std::unique_lock<std::mutex>;

// ---- The flows of one connection ----

// Keeps a connection and its session for a thread that does not hold them. There is no session while the
// connection is broken or being re-established, nor on a socket of its own, where only the verb may send.
class SessionUse {
 public:
  SessionUse(Work* work, RKXC* connection)
      : work_(work), connection_(connection), isCounted_(rccBeginSharingConnect(connection)) {
    if (!isCounted_) return;
    const SessionLock lock(connection);
    RSES* session = isUsableByOthers(*connection) ? connection->pSess : nullptr;
    if (session != nullptr && session->Conversation != nullptr && session->ConvPerSocket != 0)
      work->pSess = session;
  }
  ~SessionUse() {
    work_->pSess = nullptr;
    if (isCounted_) rccEndSharingConnect(connection_);
  }
  SessionUse(const SessionUse&) = delete;
  SessionUse& operator=(const SessionUse&) = delete;

 private:
  Work* work_;
  RKXC* connection_;
  bool isCounted_;
};

// A flow that has reached this length takes no further handle.
std::int64_t fullFlowLength(const RSES& session) {
  constexpr std::int64_t reserve = 1000;
  return session.MaxSize - std::max<std::int64_t>(reserve, session.ExitSpace + longestStatisticsRun);
}

void addRun(RMOH* handle, std::int32_t serverHandle, std::int64_t now, std::string* flow) {
  char run[longestStatisticsRun];
  SegmentWriter out(run, sizeof run);
  const Reading reading{serverHandle, now, std::exchange(reporting->ReadingFlags, 0)};
  (handle->Kind == ObjectKind::multicastPublisher ? rmcAddTxStats : rmcAddRxStats)(handle, reading, out);
  flow->append(run, out.position());
}

// The bodies of the flows. Afterwards no member of the connection is due.
std::vector<std::string> buildFlows(const RKXC* connection, const RSES* session, std::int64_t now) {
  std::vector<std::string> flows;
  for (Member& member : reporting->Members) {
    if (member.Group->Connection != connection || !std::exchange(member.IsDue, false)) continue;
    const std::int32_t serverHandle = member.Handle->Multicast.LiveHandle;
    if (session == nullptr || serverHandle == KXHOBJ_NONE) continue;
    if (flows.empty() || std::cmp_greater_equal(tshLength + flows.back().size(), fullFlowLength(*session)))
      flows.emplace_back();
    addRun(member.Handle, serverHandle, now, &flows.back());
  }
  return flows;
}

std::int32_t sendFlows(Work* work, RKXC* connection, const std::vector<std::string>& flows) {
  for (const std::string& flow : flows) {
    // A reconnection that has begun since may have given the handles their new numbers.
    if (!canSendFlows(work, connection)) break;
    if (const auto code = transmitFlow(work, connection, segmentMulticastStatus, flowFirst, flow);
        code != 0) {
      rrxReportError(&work->Error);
      return code;
    }
  }
  return 0;
}

// A slow connection holds up only the closes of its own handles.
class SendScope {
 public:
  SendScope(Hold& hold, const RKXC* connection) : hold_(hold) {
    reporting->Sending = connection;
    hold.unlock();
  }
  ~SendScope() {
    hold_.lock();
    reporting->Sending = nullptr;
    reporting->Sent.notify_all();
  }
  SendScope(const SendScope&) = delete;
  SendScope& operator=(const SendScope&) = delete;

 private:
  Hold& hold_;
};

std::int32_t rmcSendStatsFlow(Work* work, RKXC* connection, std::int64_t now, Hold& hold) {
  FunctionTrace trace(componentClient, multicastSendStatsFlow);
  const SessionUse use(work, connection);
  const std::vector<std::string> flows = buildFlows(connection, work->pSess, now);
  const SendScope sending(hold, connection);
  return trace.result(sendFlows(work, connection, flows));
}

// ---- The thread ----

// Gives the time at which the next group is due.
std::int64_t markDueMembers(std::int64_t now) {
  const auto isDue = [now](const rmcStatsGroup& group) {
    return group.LastReport != 0 && group.LastReport + group.IntervalMilli <= now;
  };
  for (Member& member : reporting->Members) member.IsDue = isDue(*member.Group);
  std::int64_t next = now + longestWaitMilli;
  for (rmcStatsGroup& group : reporting->Groups) {
    if (group.LastReport == 0 || isDue(group)) group.LastReport = now;
    next = std::min(next, group.LastReport + group.IntervalMilli);
  }
  return next;
}

// One pass. Gives the milliseconds until the next.
std::int64_t rmcStatsDue(Work* work, Hold& hold) {
  const FunctionTrace trace(componentClient, multicastStatsDue);
  const std::int64_t now = xcsQueryTime();
  const std::int64_t next = markDueMembers(now);
  reporting->ReadingFlags = statisticsNewGeneration;
  try {
    // Members come and go during every send.
    for (auto& members = reporting->Members;;) {
      const auto due = std::ranges::find_if(members, &Member::IsDue);
      if (due == members.end()) break;
      rmcSendStatsFlow(work, due->Group->Connection, now, hold);
    }
  } catch (const std::bad_alloc&) {
    xtr_parms("No storage for the statistics of this interval");
  }
  return next - xcsQueryTime();
}

void rmcStatsWait(Work* work, Hold& hold) {
  const FunctionTrace trace(componentClient, multicastStatsWait);
  for (;;) {
    xtrEstablishTraceStatus();
    const std::uint64_t seen = reporting->Registrations;
    const std::int64_t untilDue = rmcStatsDue(work, hold);
    const bool isIdle = reporting->Members.empty();
    const std::chrono::milliseconds wait(isIdle ? statisticsIdleMilli.load() : untilDue);
    const bool isWoken =
        reporting->Registered.wait_for(hold, wait, [seen] { return reporting->Registrations != seen; });
    if (isIdle && !isWoken) return;
  }
}

// The mark goes in the hold that decided on the end: a registration wakes this thread, or starts another.
void rmcStatsThread(void*) {
  Work* work = cumCallbackWork();
  const FunctionTrace trace(componentClient, multicastStatsThread);
  Hold hold(statisticsMutex);
  if (work != nullptr) rmcStatsWait(work, hold);
  reporting->ThreadRuns = false;
}

std::int32_t rmcStartStatsThread() {
  FunctionTrace trace(componentClient, multicastStartStatsThread);
  ++reporting->Registrations;
  reporting->Registered.notify_one();
  if (reporting->ThreadRuns) return 0;
  constexpr int statisticsThreadKind = 30;
  std::uint32_t thread = 0;
  const ResultCode code = xcsCreateKXThread(statisticsThreadKind, &thread, 1, rmcStatsThread, nullptr);
  reporting->ThreadRuns = code == rcOk;
  return trace.result(code);
}

// ---- Members ----

rmcStatsGroup& groupFor(RKXC* connection, const MulticastInformation& definition) {
  for (rmcStatsGroup& group : reporting->Groups)
    if (group.Connection == connection && std::ranges::equal(group.Key, definition.StatisticsKey))
      return group;
  rmcStatsGroup& group = reporting->Groups.emplace_front(rmcStatsGroup{connection});
  std::ranges::copy(definition.StatisticsKey, group.Key);
  return group;
}

void addMember(RKXC* connection, RMOH* object) {
  if (reporting == nullptr) reporting = new Reporting;
  reporting->Members.reserve(reporting->Members.size() + 1);  // so that no group stays without one
  rmcStatsGroup& group = groupFor(connection, object->Multicast.Definition);
  group.IntervalMilli = std::int64_t{object->Multicast.Definition.StatisticsInterval} * 1000;
  object->Multicast.Statistics = freshStatistics(xcsQueryTime());
  reporting->Members.push_back({object, &group});
}

}  // namespace

std::int32_t rmcRegisterStats(RKXC* connection, RMOH* object) {
  FunctionTrace trace(componentClient, multicastRegisterStats);
  if (object->Multicast.Definition.StatisticsInterval < 1) return 0;
  const Hold hold(statisticsMutex);
  try {
    addMember(connection, object);
  } catch (const std::bad_alloc&) {
    return trace.result(channelNoStorage);
  }
  return trace.result(rmcStartStatsThread());
}

void rmcDeregisterStats(RMOH* object) {
  const FunctionTrace trace(componentClient, multicastDeregisterStats);
  Hold hold(statisticsMutex);
  if (reporting == nullptr) return;
  auto& members = reporting->Members;
  const auto member = std::ranges::find(members, object, &Member::Handle);
  if (member == members.end()) return;

  const rmcStatsGroup* group = member->Group;
  const RKXC* connection = group->Connection;
  members.erase(member);
  if (std::ranges::find(members, group, &Member::Group) == members.end())
    reporting->Groups.remove_if([group](const rmcStatsGroup& each) { return &each == group; });
  reporting->Sent.wait(hold, [connection] { return reporting->Sending != connection; });
}

}  // namespace kx
