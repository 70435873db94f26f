// The door through which the transmitter reaches the load balancer. Results of type int are 0 or -1.
#pragma once

#include <memory>
#include <span>

#include "lib/twb/include/vyr_transmitter.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::tx {

struct VyrTxInstance;
struct vyrTxTopic;
struct VyrLoadBalancer;
struct VyrLBTopic;
struct VyrLBDestination;
struct VyrLBMessage;

int vyrLBInitStructure(int type, void* structure, int version, int* error);
// Logs what it refuses, and prints lb_params into the record.
bool vyrLBCheckTopicParams(const vyrTxTopicParameters& parameters, Logger logger, const VyrLogRecord& record);

// ---- The module ----

VyrLoadBalancer* vyrLBInit(VyrTxInstance& instance, int* error);
// 0, or VYR_BUSY when its thread has not ended in time.
int vyrLBStop(VyrLoadBalancer& balancer, std::int32_t timeoutMilli);
// After its own thread and those of the instance have ended.
void vyrLBDestroy(VyrLoadBalancer& balancer);
void vyrLBWakeThread(VyrLoadBalancer& balancer);

// ---- Topics, under the transmitter API mutex ----

// The parameters have passed their check. Sets the stream's `balanced`.
int vyrLBCreateTopic(VyrLoadBalancer& balancer, const vyrTxTopicParameters& parameters, vyrTxTopic& stream,
                     int* error);
int vyrLBAddDestination(VyrLBTopic& topic, const vyrTxDestination& destination, int* error);
// A submitter that waits gives up.
void vyrLBOnTopicRemoved(VyrLBTopic& topic);
// What was not sent is dropped. The thread does the rest.
void vyrLBCloseTopic(VyrLBTopic& topic);
// The topic accepts nothing more, and all that it did has gone to the topics of its destinations. Needs no
// API mutex.
bool vyrLBHasPassedAllOn(VyrLBTopic& topic);
// Makes those who wait look whether they must give up. Needs no API mutex.
void vyrlb_topic_wakeup(VyrLBTopic& topic);

// ---- Messages, under the lock of the transmitter's topic ----

// Null when there is no room. The caller fills the content in and submits the message.
VyrLBMessage* vyrLBAllocMessage(VyrLBTopic& topic, std::size_t length, bool mayWait);
std::span<std::uint8_t> contentOf(VyrLBMessage& message);
// Takes the message over, also when it fails. `given` may be null.
int vyrLBSubmitMessage(VyrLBTopic& topic, VyrLBMessage& message, vyrTxMessage* given, bool mayWait,
                       int* error);

// ---- From the topics of the destinations, with none of their locks held ----

void vyrLBProcessAck(VyrLBDestination& destination, SequenceNumber last);
void vyrLBOnDestinationClosed(VyrLBDestination& destination);

// ---- All inner topics at once. Changes are made under the transmitter API mutex ----

enum class PartitionOperation {
  send = 1,
  changeParameters,
  addStatistics,
  resetStatistics,
  setLatencyMonitoring,
  mergeLatency,
};

// Each operation reads its own.
struct PartitionArguments {
  const vyrTxTopicParameters* changes = nullptr;
  vyrTxTopicStatistics* statistics = nullptr;
  const vyrLatencyMonParams* monitoring = nullptr;
  vyrTxLatencyInfo* latency = nullptr;
  VyrLatencyReport* scratch = nullptr;  // has as many buckets as the largest report of `latency`
};

// Goes on after a failure.
int vyrlb_partitions_apply(VyrLBTopic& topic, PartitionOperation operation,
                           const PartitionArguments& arguments, int* error);
void vyrLBGetTopicStatistics(VyrLBTopic& topic, vyrTxTopicStatistics& report);
int vyrLBGetLatencyReport(VyrLBTopic& topic, vyrTxLatencyInfo& info, int* error);

// ---- The snapshot report ----

void vyrLBPrintCounters(VyrLoadBalancer& balancer, const VyrLogRecord& record);
void vyrLBOnSnapshot(VyrLBTopic& topic, const VyrLogRecord& record);

}  // namespace kx::twb::tx
