// The door through which transmitter and receiver reach the tier, the load balancer and the message store.
// None of these exists yet, so each function here refuses.
#pragma once

#include <memory>
#include <span>
#include <string>

#include "lib/twb/src/foundation/operation.h"

// ---- For the receiver ----
//
// The three functions that create refuse, so neither a selector nor a retrieval comes to exist. What they
// create is freed by its last holder.

struct vyrMessageProperty;
struct vyrMsgSelector;
struct vyrRxTopicParameters;

namespace kx::twb::rx {

struct VyrRxInstance;
struct vyrRxTopic;
struct SelectorInfoRec;
struct twbDurableSubscription;
struct twbLateJoin;

inline std::shared_ptr<SelectorInfoRec> MsgSelCreate(const vyrMsgSelector&, std::string& reason) {
  reason = "Message selectors are not supported";
  return nullptr;
}
inline bool MsgSelEvaluate(SelectorInfoRec&, std::span<const vyrMessageProperty>) {
  return false;
}

// Both creators take the callbacks of the parameters over, and put their own in their place. The stops give
// false while the retrieval is still at work.
inline std::shared_ptr<twbDurableSubscription> twb_ds_create(VyrRxInstance&, vyrRxTopic&,
                                                             vyrRxTopicParameters&, bool /*queued*/,
                                                             int* error) {
  setError(error, VYR_ERR_BAD_PARAMETER);
  return nullptr;
}
inline bool twb_ds_start(twbDurableSubscription&) {
  return false;
}
inline bool twb_ds_stop(twbDurableSubscription&, std::int32_t /*timeoutMilli*/) {
  return true;
}
inline void twb_ds_update_position(twbDurableSubscription&, std::uint64_t /*stream*/,
                                   std::uint64_t /*message*/) {}

inline std::shared_ptr<twbLateJoin> twb_mslj_create(VyrRxInstance&, vyrRxTopic&, vyrRxTopicParameters&,
                                                    bool /*queued*/, int* error) {
  setError(error, VYR_ERR_BAD_PARAMETER);
  return nullptr;
}
inline bool twb_mslj_start(twbLateJoin&) {
  return false;
}
inline bool twb_mslj_stop(twbLateJoin&, std::int32_t /*timeoutMilli*/) {
  return true;
}

}  // namespace kx::twb::rx

// ---- For both ----

namespace kx::twb {

inline int setTierStructureParameters(int /*type*/, void* /*structure*/, int /*version*/, int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}

inline int setLoadBalancerStructureParameters(int /*type*/, void* /*structure*/, int /*version*/,
                                              int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}

}  // namespace kx::twb

// ---- The load balancer, for the transmitter ----
//
// vyrLBCheckTopicParams refuses every topic, so none of the records below comes to exist.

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
struct VyrLBPartition;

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

inline void vyrLBProcessAck(VyrLBPartition&, SequenceNumber /*last*/, bool /*instanceUsesTcp*/) {}
inline void vyrLBOnDestinationClosed(VyrLBPartition&) {}

inline void vyrLBGetTopicStatistics(VyrLBTopic&, vyrTxTopicStatistics&) {}
inline int vyrLBGetLatencyInfo(VyrLBTopic&, vyrTxLatencyInfo&, int* error) {
  return fail(error, VYR_ERR_BAD_PARAMETER);
}
inline void vyrLBOnSnapshot(VyrLBTopic&, const VyrLogRecord&) {}

}  // namespace kx::twb::tx
