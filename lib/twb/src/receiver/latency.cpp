/*
 * Measures how long packets wait and travel, and keeps the results in one histogram per measured
 * stretch. Sampled packets are stamped on receipt and again when they begin to wait, and the
 * sample functions turn the stamps into differences; a receive time of 0 marks a packet that was
 * not sampled. The instance counts the topics that need times, so that the receive path can skip
 * the clock while there are none.
 */
#include "lib/twb/src/receiver/latency.h"

#include <cmath>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/receiver/messages.h"

namespace kx::twb::rx {
namespace {

constexpr int queueLevel = 1, processLevel = 2, fullLevel = 3;
constexpr double calibrationSeconds = 0.1;

using Histogram = std::unique_ptr<VyrLatencyHistogram>;

// The histogram is looked up only under the lock, since setLatencyMonitoring may replace it
// meanwhile; a plain pointer taken earlier could already be freed.
void addSample(TopicLatency& latency, Histogram TopicLatency::*histogram, double value) {
  const std::lock_guard hold(latency.lock);
  lat_add_sample((latency.*histogram).get(), value);
}

// Without a configured rate: so many samples that reading the clock takes a hundredth of the time.
void calibrateSampleRate(VyrRxInstance& instance) {
  std::int32_t rate = instance.advanced.MonSampleRate;
  if (rate < 1) {
    std::int32_t readings = 0;
    for (const double end = vyr_time_now() + calibrationSeconds; vyr_time_now() < end; ++readings)
      instance.time.now();
    // If 50000 readings fit into the 0.1 seconds, the rate becomes 5000. The lower bound of 1
    // matters because setLatencyMonitoring takes a rate of 0 as not yet set.
    rate = std::max(readings / 10, 1);
  }
  instance.sampleRate = rate;
  vyr_log(instance.logger, message::sampleRateSet, rate);
}

void setLevel(VyrRxInstance& instance, TopicLatency& latency, int level) {
  // Counts only crossings of processLevel: a change from 1 to 3 adds 1, from 3 to 2 adds 0, from 2
  // to 0 subtracts 1. Ending the monitoring twice therefore does not upset the count.
  instance.timedTopics.add((level >= processLevel) - (latency.level.exchange(level) >= processLevel));
}

}  // namespace

void noteReceiveTime(VyrRxInstance& instance, RxPort& port, vyrRxPacket& buffer) {
  if (instance.timedTopics == 0) return;
  // Each port keeps the rate it last used, so a changed instance rate restarts the port's ticker
  // at its next packet.
  if (const std::int32_t rate = instance.sampleRate; std::exchange(port.samplingRate, rate) != rate)
    rate_ticker_init(port.sampling, rate, instance.counters.packets.rate);
  if (rate_ticker_due(port.sampling, carriesTimes({buffer.area(), buffer.length}, port.framingOf(buffer))))
    buffer.receiveTime = instance.time.now();
}

void noteProcessingTime(const VyrRxInstance& instance, const vyrRxTopic& topic, vyrRxPacket& buffer) {
  if (topic.latency.level >= fullLevel && buffer.receiveTime != 0)
    buffer.processingTime = instance.time.now();
}

void sampleTransit(vyrRxTopic& topic, vyrRxPacket& buffer, PacketTimes times) {
  if (topic.latency.level < fullLevel) return;
  buffer.submitTime = times.submitted;
  const double transit = buffer.receiveTime - times.sent;
  // A sent time that is no finite number is dropped here. A negative difference, as from two
  // clocks that disagree, is still sampled.
  if (buffer.receiveTime != 0 && std::isfinite(transit))
    addSample(topic.latency, &TopicLatency::sentToReceive, transit);
}

void sampleQueueLength(vyrRxTopic& topic, std::uint64_t length) {
  if (topic.latency.level >= queueLevel)
    addSample(topic.latency, &TopicLatency::packetQueue, static_cast<double>(length));
}

void sampleProcessing(const VyrRxInstance& instance, vyrRxTopic& topic, double receiveTime,
                      double processingTime) {
  if (topic.latency.level < processLevel || receiveTime == 0) return;
  const double now = instance.time.now();
  addSample(topic.latency, &TopicLatency::receiveToProcess, now - receiveTime);
  if (processingTime != 0) addSample(topic.latency, &TopicLatency::appQueueToProcess, now - processingTime);
}

int setLatencyMonitoring(VyrRxInstance& instance, vyrRxTopic& topic, const vyrLatencyMonParams& parameters) {
  const int level = parameters.monitor_level;
  if (level < 0 || level > fullLevel) return VYR_ERR_BAD_PARAMETER;
  if (parameters.get_time != nullptr && instance.time.function() == twb_dwt_get_time) {
    vyr_log(instance.logger, message::groupClockKept);
    return VYR_ERR_BAD_PARAMETER;
  }

  bool allocated = true;
  // All histograms are made before the topic is touched: if one allocation fails, the others are
  // freed on return and the earlier monitoring goes on unchanged. An empty pointer for a level
  // that was not asked for is no failure.
  const auto make = [&](int fromLevel, std::int32_t buckets, double width) {
    if (level < fromLevel) return Histogram();
    Histogram histogram =
        lat_create(buckets, width, static_cast<std::uint32_t>(topic.packetsDelivered.total()));
    allocated &= histogram != nullptr;
    return histogram;
  };
  const std::int32_t size = parameters.latency_histogram_size;
  const double unit = parameters.latency_histogram_unit;
  Histogram fresh[] = {make(queueLevel, parameters.queue_histogram_size, 1), make(processLevel, size, unit),
                       make(fullLevel, size, unit), make(fullLevel, size, unit)};
  if (!allocated) {
    logAllocationFailure(instance.logger, "vyrRxSetLatencyMonitoringParams");
    return VYR_ERR_MEMORY;
  }

  // The clock belongs to the whole instance, so a topic's get_time is taken only while the default
  // one is in use.
  const bool newClock = parameters.get_time != nullptr && instance.time.isDefault();
  if (newClock) instance.time.set(parameters.get_time, parameters.get_time_user);
  // A new clock needs a new calibration because its readings may cost more or less; otherwise
  // calibration waits for the first topic that needs times.
  if (instance.sampleRate == 0 ? level >= processLevel : newClock) calibrateSampleRate(instance);

  TopicLatency& latency = topic.latency;
  const std::lock_guard hold(latency.lock);
  latency.parameters = parameters;
  latency.packetQueue = std::move(fresh[0]);
  latency.receiveToProcess = std::move(fresh[1]);
  latency.appQueueToProcess = std::move(fresh[2]);
  latency.sentToReceive = std::move(fresh[3]);
  // The samplers test the level without the lock, so it rises only after the histograms are in
  // place.
  setLevel(instance, latency, level);
  return VYR_SUCCESS;
}

// The histograms stay allocated; the level of 0 alone stops the samplers and makes
// vyr_RxGetLatencyInfo refuse.
void endLatencyMonitoring(VyrRxInstance& instance, vyrRxTopic& topic) {
  setLevel(instance, topic.latency, 0);
}

void followSampleRate(VyrRxInstance& instance) {
  const std::int32_t rate = instance.advanced.MonSampleRate;
  if (rate > 0 && rate != instance.sampleRate)
    vyr_log(instance.logger, message::sampleRateChanged, instance.sampleRate.exchange(rate), rate);
}

bool vyr_RxGetLatencyInfo(const VyrRxInstance& instance, vyrRxTopic& topic, const vyrRxLatencyInfo& reports) {
  TopicLatency& latency = topic.latency;
  if (latency.level == 0) {
    vyr_log(instance.logger, message::latencyNotMonitored, topic.name, "");
    return false;
  }
  const auto packets = static_cast<std::uint32_t>(topic.packetsDelivered.total());
  const std::lock_guard hold(latency.lock);
  lat_report(latency.packetQueue.get(), reports.hist_packetQ, packets);
  lat_report(latency.receiveToProcess.get(), reports.hist_receive2process, packets);
  lat_report(latency.appQueueToProcess.get(), reports.hist_appQ2process, packets);
  lat_report(latency.sentToReceive.get(), reports.hist_sent2receive, packets);
  return true;
}

}  // namespace kx::twb::rx
