// What an object handle keeps when its topic travels over multicast.
#pragma once

#include <kxclient/kxi.h>

#include <atomic>
#include <cstdint>

namespace kx {

struct cumSubscriber;
struct cumTxPublisher;
struct ProxyQueue;

// Which descriptor fields and properties of a publication travel with it. Other values may come, too.
enum class MCPROP : std::int32_t { compat = -2, all = -1, none = 0, user = 1, reply = 2 };

constexpr std::int32_t ccsidAsPublished = -4;
constexpr std::int32_t encodingAsPublished = -1;

// The multicast definition of a topic, as the reply of an open or a subscribe gave it.
struct MulticastInformation {
  char StatisticsKey[48]{};
  char GroupAddress[264]{};  // ends with a NUL
  std::int32_t DataPort = 0;
  std::int32_t MinimalHistoryKBytes = 0;
  std::int32_t Ccsid = ccsidAsPublished;
  std::int32_t Encoding = encodingAsPublished;
  std::int32_t LateJoin = 0;
  std::int32_t HeartbeatMilli = 0;
  MCPROP PropertyControl = MCPROP::all;
  std::int32_t StatisticsInterval = 0;  // seconds; none below 1
};

struct HandleStatistics {
  std::int64_t LastReport = 0;        // milliseconds
  std::int32_t ShortTermAverage = 0;  // of the health in percent, times 1024
  std::int32_t LongTermAverage = 0;
};

struct MulticastState {
  // Set before another thread can find the handle.
  MulticastInformation Definition;
  char UserIdentifier[12]{};  // that a subscription's messages get

  // The adapter's record, until the close. The statistics use it while the handle is registered with them.
  cumTxPublisher* Publisher = nullptr;
  cumSubscriber* Subscriber = nullptr;
  // How that close ended. The verb may have to be repeated for the queue manager's sake.
  std::int32_t CloseCompCode = KXCC_OK;
  std::int32_t CloseReason = KXRC_NONE;

  // Of a subscription: where its publications go; none once the queue's handle is closed. Changed with the
  // statistics mutex and the topic's mutex together, so either is enough to use it.
  ProxyQueue* Queue = nullptr;

  // The queue manager's handle for as long as the connection's session knows it. Any thread may read it.
  std::atomic<std::int32_t> LiveHandle{KXHOBJ_NONE};

  HandleStatistics Statistics;  // with the statistics mutex
};

}  // namespace kx
