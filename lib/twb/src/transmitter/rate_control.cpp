#include "lib/twb/src/transmitter/rate_control.h"

#include <algorithm>
#include <utility>

#include "lib/twb/src/coordination/coordination_client.h"
#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/statistics.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

constexpr std::uint64_t naksForLongestBatch = 25;
constexpr std::int64_t toleratedNaks = 4;

std::int32_t saturated(std::uint64_t value) {
  return static_cast<std::int32_t>(std::min<std::uint64_t>(value, INT32_MAX));
}

// Of two threads that do this at once one may lose its pull, which the next makes up for.
void pullBatchTime(Packer& packer, double target, double weight) {
  packer.batchTime = (1 - weight) * packer.batchTime + weight * target;
}

void measureRates(TopicCounters& counters) {
  const std::uint64_t packets = counters.packets.value(), bytes = counters.bytes.value();
  counters.packetRate =
      saturated((packets - std::exchange(counters.packetsMark, packets)) * 1000 / monitorPeriodMilli);
  counters.rateKbps = saturated((bytes - std::exchange(counters.bytesMark, bytes)) * 8 / monitorPeriodMilli);
}

void adaptBatchTime(vyrTxTopic& topic, bool twoSecondStep) {
  const VyrTxInstance& instance = topic.instance;
  const AdvancedSettings& settings = instance.settings;
  TopicCounters& counters = topic.counters;
  const std::uint64_t naks = counters.naks.value(), fresh = naks - counters.naksMark;
  if (fresh > naksForLongestBatch) topic.packer.batchTime = settings.maxBatchingSeconds();
  if (twoSecondStep && fresh == 0) pullBatchTime(topic.packer, settings.minBatchingSeconds(), 0.1);
  if (twoSecondStep || fresh > naksForLongestBatch) counters.naksMark = naks;

  const std::int32_t batchRate = 1000000 / settings.MinBatchingMicro;
  if (settings.AdaptivePacketRate == adaptToTransmitter && instance.counters.packetRate > batchRate &&
      counters.packetRate > batchRate / std::max(instance.topics.count.load(), 1))
    pullBatchTime(topic.packer, settings.maxBatchingSeconds(), 0.2);
}

// Under the lock, so that no change is told after the topic's close.
void tellDestinationChanges(twbCMClient& client, vyrTxTopic& topic) {
  const std::lock_guard hold(topic.destinations.lock);
  if (!topic.destinations.managerKnowsTopic) return;
  for (const auto& [destination, kind] : std::exchange(topic.destinations.untold, {}))
    (kind == ChangeKind::remove ? twbCMNotifyTxDestRemoved : twbCMNotifyTxDestAdded)(client, topic,
                                                                                     *destination);
}

void notify_tx_destination(vyrTxTopic& topic, bool twoSecondStep) {
  if (!twoSecondStep) measureRates(topic.counters);
  if (topic.instance.settings.AdaptivePacketRate != 0) adaptBatchTime(topic, twoSecondStep);
  if (twbCMClient* client = topic.instance.coordination) tellDestinationChanges(*client, topic);
}

void raiseRepairAlert(VyrTxInstance& instance, bool on) {
  put_tx_instance_event(instance, on ? VYR_REPAIR_ALERT_ON : VYR_REPAIR_ALERT_OFF,
                        {on ? "Repair alert ON" : "Repair alert OFF"});
}

}  // namespace

void lengthenBatchTimeForNak(vyrTxTopic& topic, bool hasList) {
  const AdvancedSettings& settings = topic.instance.settings;
  if (settings.AdaptivePacketRate != 0)
    pullBatchTime(topic.packer, settings.maxBatchingSeconds(), hasList ? 0.05 : 0.01);
}

void monitor_all_streams(VyrTxInstance& instance) {
  std::uint64_t packetRate = 0, rateKbps = 0;
  forEachTopic(instance, [&](vyrTxTopic& topic) {
    if (!topic.isServed()) return;
    notify_tx_destination(topic, false);
    packetRate += static_cast<std::uint64_t>(topic.counters.packetRate);
    rateKbps += static_cast<std::uint64_t>(topic.counters.rateKbps);
  });
  InstanceCounters& counters = instance.counters;
  counters.packetRate = saturated(packetRate);
  counters.rateKbps = saturated(rateKbps);
  if (counters.packetRate > counters.maximalPacketRate) counters.maximalPacketRate = saturated(packetRate);
  if (counters.rateKbps > counters.maximalRateKbps) counters.maximalRateKbps = saturated(rateKbps);

  if (!vyr_log_is_enabled(instance.logger(), says::naksReceived)) return;
  const std::uint64_t naks = instanceCounts(instance).total.naks;
  if (const std::uint64_t fresh = naks - std::exchange(counters.naksAtLastLook, naks); fresh > 0)
    vyr_log(instance.logger(), says::naksReceived, fresh, monitorPeriodMilli, naks);
}

void refresh_tx_destinations(VyrTxInstance& instance) {
  if (instance.settings.AdaptivePacketRate == 0) return;
  forEachTopic(instance, [](vyrTxTopic& topic) {
    if (topic.isServed()) notify_tx_destination(topic, true);
  });
}

std::int64_t adaptBucketRate(VyrTokenBucket& bucket, std::int64_t naks) {
  const std::int64_t rate = token_bucket_rate(bucket);
  if (naks > toleratedNaks) return token_bucket_set_rate(bucket, rate * 90 / 100);
  return naks == 0 ? token_bucket_set_rate(bucket, rate * 105 / 100 + 100) : rate;
}

void update_dynamic_rate(VyrTxInstance& instance) {
  const std::uint64_t naks = instanceCounts(instance).total.naks;
  const std::uint64_t fresh = naks - std::exchange(instance.counters.naksAtLastRate, naks);
  const std::int64_t before = token_bucket_rate(*instance.bucket);
  const std::int64_t rate = adaptBucketRate(*instance.bucket, static_cast<std::int64_t>(fresh));
  if (rate == before) return;
  instance.counters.bucketRateKbps = saturated(static_cast<std::uint64_t>(rate) * 8);
  vyr_log(instance.logger(), says::rateUpdated, rate * 8);
}

void check_repair_alert(VyrTxInstance& instance, std::uint64_t repairs, std::uint64_t milliseconds) {
  const std::int32_t high = instance.settings.RepairAlertRateHigh, low = instance.settings.RepairAlertRateLow;
  if (high < 1 || instance.config.on_event == nullptr) return;
  const std::int32_t rate = saturated(repairs / std::max<std::uint64_t>(milliseconds / 1000, 1));
  bool& on = instance.counters.repairAlert;
  if (on ? rate > low : rate <= high) return;
  on = !on;
  vyr_log(instance.logger(), on ? says::repairAlertOn : says::repairAlertOff, rate, on ? high : low);
  raiseRepairAlert(instance, on);
}

}  // namespace kx::twb::tx
