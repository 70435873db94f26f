#include "lib/twb/src/transmitter/latency.h"

#include <algorithm>

#include "lib/twb/src/foundation/operation.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

// So many samples a second cost about a hundredth of the time. It takes long, so each clock is measured once.
std::int32_t measureSampleRate(VyrTxInstance& instance) {
  LatencySampler& sampler = instance.sampler;
  const TimeSource& time = instance.time;
  if (std::exchange(sampler.measuredClock, time.function()) == time.function()) return sampler.affordableRate;
  std::int32_t readings = 0;
  for (const double end = vyr_time_now() + 0.1; vyr_time_now() < end; ++readings) time.now();
  return sampler.affordableRate = std::max(readings / 10, 1);
}

void chooseSampleRate(VyrTxInstance& instance) {
  const std::int32_t configured = instance.settings.LatencyMonSampleRate;
  instance.sampler.sampleRate = configured > 0 ? configured : measureSampleRate(instance);
  vyr_log(instance.logger(), says::sampleRateSet, instance.sampler.sampleRate.load());
}

bool makeHistograms(vyrTxTopic& topic, const vyrLatencyMonParams& parameters) {
  const std::uint32_t base = topic.history.lead.load().value;
  bool complete = true;
  const auto histogram = [&](std::int32_t fromLevel, std::int32_t buckets, double width) {
    if (parameters.monitor_level < fromLevel) return std::unique_ptr<VyrLatencyHistogram>();
    auto made = lat_create(buckets, width, base);
    complete = complete && made != nullptr;
    return made;
  };
  auto messages = histogram(monitorQueues, parameters.queue_histogram_size, 1);
  auto packets = histogram(monitorQueues, parameters.queue_histogram_size, 1);
  auto sent = histogram(monitorSending, parameters.latency_histogram_size, parameters.latency_histogram_unit);
  auto packed =
      histogram(monitorPacking, parameters.latency_histogram_size, parameters.latency_histogram_unit);
  if (!complete) return false;

  LatencyMonitor& monitor = topic.latency;
  const std::lock_guard hold(monitor.lock);
  monitor.messagesInPacket.swap(messages);
  monitor.packetsPending.swap(packets);
  monitor.submitToSent.swap(sent);
  monitor.submitToPacked.swap(packed);
  return true;
}

void earnCredit(VyrTxInstance& instance) {
  LatencySampler& sampler = instance.sampler;
  const std::lock_guard hold(sampler.lock);
  if (const std::int32_t rate = sampler.sampleRate; rate != sampler.tickerRate) {
    sampler.tickerRate = rate;
    rate_ticker_init(sampler.ticker, rate, instance.counters.packetRate);
  }
  if (rate_ticker_due(sampler.ticker, false)) ++sampler.credit;
}

}  // namespace

int set_tx_topic_latency_mon(vyrTxTopic& topic, const vyrLatencyMonParams& parameters, int* error) {
  VyrTxInstance& instance = topic.instance;
  LatencyMonitor& monitor = topic.latency;
  if (parameters.get_time != nullptr && instance.groupClock != nullptr) {
    vyr_log(topic.logger(), says::getTimeRefused);
    return fail(error, VYR_ERR_BAD_PARAMETER);
  }
  if (!makeHistograms(topic, parameters)) {
    logAllocationFailure(topic.logger(), "set_tx_topic_latency_mon");
    return fail(error, VYR_ERR_MEMORY);
  }
  const bool newClock = parameters.get_time != nullptr && instance.time.isDefault();
  if (newClock) instance.time.set(parameters.get_time, parameters.get_time_user);
  const bool samples = parameters.monitor_level >= monitorSending;
  if ((samples && monitor.level < monitorSending) || (newClock && instance.sampler.sampleRate > 0))
    chooseSampleRate(instance);

  monitor.level = parameters.monitor_level;
  const bool carryTimes = parameters.monitor_level >= monitorPacking && parameters.deliver_timestamp != 0;
  if (monitor.packetsCarryTimes.exchange(carryTimes) != carryTimes) topic.packer.rebuildHead = true;
  return VYR_SUCCESS;
}

void reportLatency(vyrTxTopic& topic, vyrTxLatencyInfo& info) {
  LatencyMonitor& monitor = topic.latency;
  const std::uint32_t lead = topic.history.lead.load().value;
  const std::lock_guard hold(monitor.lock);
  lat_report(monitor.messagesInPacket.get(), info.hist_msgQ, lead);
  lat_report(monitor.packetsPending.get(), info.hist_packetQ, lead);
  lat_report(monitor.submitToSent.get(), info.hist_submit2sent, lead);
  lat_report(monitor.submitToPacked.get(), info.hist_submit2pack, lead);
}

double takeLatencySample(vyrTxTopic& topic) {
  LatencySampler& sampler = topic.instance.sampler;
  if (topic.latency.level < monitorSending || sampler.credit <= 0) return 0;
  --sampler.credit;
  return topic.instance.time.now();
}

void noteClosedPacket(vyrTxTopic& topic, const Packet& packet, int messages) {
  LatencyMonitor& monitor = topic.latency;
  if (monitor.level < monitorQueues) return;
  const bool timed = monitor.level >= monitorPacking && packet.submitTime != 0;
  const double now = timed ? topic.instance.time.now() : 0;
  const std::lock_guard hold(monitor.lock);
  lat_add_sample(monitor.messagesInPacket.get(), messages);
  lat_add_sample(monitor.packetsPending.get(), topic.pending.size);
  if (timed) lat_add_sample(monitor.submitToPacked.get(), now - packet.submitTime);
}

void noteLeavingPacket(vyrTxTopic& topic, Packet& packet) {
  LatencyMonitor& monitor = topic.latency;
  if (monitor.level < monitorSending) return;
  earnCredit(topic.instance);
  if (packet.submitTime == 0) return;
  const double now = topic.instance.time.now();
  if (packet.layout.timestamp != 0) {
    PacketWriter(packet.bytes(), optionsByteOffset).u8(optionsPresent | optionsCarryTimes);
    PacketWriter times(packet.bytes(), packet.layout.timestamp);
    times.f64(packet.submitTime);
    times.f64(now);
  }
  const std::lock_guard hold(monitor.lock);
  lat_add_sample(monitor.submitToSent.get(), now - packet.submitTime);
}

}  // namespace kx::twb::tx
