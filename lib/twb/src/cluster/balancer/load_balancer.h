// The door through which the transmitter reaches the load balancer.
#pragma once

#include <span>

#include "lib/twb/src/foundation/operation.h"

struct vyrTxTopicParameters;
struct vyrTxDestination;
struct vyrTxMessage;
struct vyrTxTopicStatistics;
struct vyrTxLatencyInfo;

namespace kx::twb::tx {

struct VyrTxInstance;
struct vyrTxTopic;
struct VyrLoadBalancer;
struct VyrLBTopic;
struct VyrLBDestination;

inline int vyrLBInitStructure(int /*type*/, void* /*structure*/, int /*version*/, int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}

enum class PartitionOperation { resetStatistics = 4, setLatencyMonitoring = 5 };

inline bool vyrLBCheckTopicParams(const vyrTxTopicParameters&, Logger, const VyrLogRecord&) {
  return false;
}

inline VyrLoadBalancer* vyrLBInit(VyrTxInstance&, int* error) {
  setError(error, VYR_ERR_BAD_PARAMETER);
  return nullptr;
}
// 0, -1, or VYR_BUSY while its thread runs.
inline int vyrLBStop(VyrLoadBalancer&) {
  return VYR_FAILURE;
}
inline void vyrLBDestroy(VyrLoadBalancer&) {}
inline void vyrLBWakeThread(VyrLoadBalancer&) {}
inline void vyrLBPrintCounters(VyrLoadBalancer&, const VyrLogRecord&) {}

inline VyrLBTopic* vyrLBCreateTopic(VyrLoadBalancer&, const vyrTxTopicParameters&, vyrTxTopic&, int* error) {
  setError(error, VYR_ERR_BAD_PARAMETER);
  return nullptr;
}
inline int vyrLBAddDestination(VyrLBTopic&, const vyrTxDestination&, int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}
inline int vyrlb_partitions_apply(VyrLBTopic&, PartitionOperation, int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}
inline void vyrlb_topic_wakeup(VyrLBTopic&) {}
inline void vyrLBOnTopicRemoved(VyrLBTopic&) {}
inline void vyrLBCloseTopic(VyrLBTopic&) {}

// Room for a message's content; empty when there is none.
inline std::span<std::uint8_t> vyrLBAllocMessage(VyrLBTopic&, std::size_t /*size*/, bool /*wait*/) {
  return {};
}
inline int vyrLBSubmitMessage(VyrLBTopic&, std::span<std::uint8_t> /*content*/, vyrTxMessage*, int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}

inline void vyrLBProcessAck(VyrLBDestination&, SequenceNumber /*last*/, bool /*instanceUsesTcp*/) {}
inline void vyrLBOnDestinationClosed(VyrLBDestination&) {}

inline void vyrLBGetTopicStatistics(VyrLBTopic&, vyrTxTopicStatistics&) {}
inline int vyrLBGetLatencyInfo(VyrLBTopic&, vyrTxLatencyInfo&, int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}
inline void vyrLBOnSnapshot(VyrLBTopic&, const VyrLogRecord&) {}

}  // namespace kx::twb::tx
