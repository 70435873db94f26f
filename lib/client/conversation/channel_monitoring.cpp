/*
 * Settles how closely a channel is monitored and stores the result in the session and, where there
 * is one, in its status entry. Monitoring and statistics are settled separately, each from the
 * channel's own value or from the queue manager's in its place. The higher of the two then picks
 * the sample rate. The work area must have a session.
 */
#include <algorithm>

#include "lib/client/conversation/conversation.h"
#include "lib/client/conversation/conversation_functions.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/session_record.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

constexpr std::int32_t monitoringLow = 17;
constexpr std::int32_t monitoringMedium = 33;
constexpr std::int32_t monitoringHigh = 65;
constexpr std::int32_t asQueueManager = -3;
constexpr std::int32_t noSetting = -1;
constexpr std::int32_t clusterSenderChannel = 9;

bool isLevel(std::int32_t value) {
  return value == monitoringLow || value == monitoringMedium || value == monitoringHigh;
}

std::uint8_t sampleRate(std::int32_t level) {
  switch (level) {
    case monitoringLow: return 64;
    case monitoringMedium: return 8;
    case monitoringHigh: return 1;
    default: return 0;
  }
}

// What the channel asks for, or the queue manager in its place; `off` when that is no level.
std::int32_t settingInForce(const char* name, std::int32_t own, std::int32_t queueManager, std::int32_t off) {
  // A level of the channel's own wins. Only -3 passes the choice on, and the queue manager's value
  // is then returned without a check that it is a level.
  if (isLevel(own)) return own;
  if (own != asQueueManager) return off;
  xtr_parms("%s modified by qmgr(%d)", name, queueManager);
  return queueManager;
}

}  // namespace

void cccSetChannelMonitoring(Work* work, const ChannelDefinition* definition) {
  FunctionTrace trace(componentCommunications, conversationSetMonitoring);
  RSES* session = work->pSess;
  const auto& queueManager = session->QMgrMonitoring;
  const bool automatic = session->DefinedAutomatically && definition->Cd.ChannelType == clusterSenderChannel;
  const auto own =
      automatic ? session->ClusterSenderMonitoring
                : MonitoringSettings{definition->Cd.ChannelMonitoring, definition->Cd.ChannelStatistics};
  const char* kind = automatic ? "Autodefined cluster sender" : "Normal channel";

  std::int32_t monitoring = 0;
  // A queue manager at -1 overrules the channel: even an own value of 65 then leaves 0.
  if (queueManager.Monitoring != noSetting) {
    xtr_parms("%s MONCHL(%d)", kind, own.Monitoring);
    monitoring = settingInForce("MONCHL", own.Monitoring, queueManager.Monitoring, 0);
  }
  std::int32_t statistics = 0;
  if (queueManager.Statistics != noSetting) {
    xtr_parms("%s STATCHL(%d)", kind, own.Statistics);
    statistics = settingInForce("STATCHL", own.Statistics, queueManager.Statistics, noSetting);
    // Checked here because the value may be the queue manager's. When that is -1, the flag keeps
    // what it had.
    session->StatisticsOn = isLevel(statistics);
  }

  // Own monitoring 17, own statistics -3 and queue manager statistics 65 give max(17, 65) = 65,
  // hence a rate of 1.
  const auto level = std::max(monitoring, statistics);
  session->MonitoringSampleRate = sampleRate(level);
  if (session->StatusEntry != nullptr)
    session->StatusEntry->MonitoringLevel = static_cast<std::uint32_t>(level);
  xtr_parms("Channel Monitoring (%d) ChlMonSampleRate (%d)", level, session->MonitoringSampleRate);
}

}  // namespace kx
