#include "lib/twb/src/receiver/delivery_pass.h"

#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/failover.h"
#include "lib/twb/src/receiver/packet_parser.h"

namespace kx::twb::rx {
namespace {

constexpr int packetsPerPass = 64;  // so that one busy stream does not starve the others
constexpr std::uint64_t labelSortMilli = 250;

struct Pass {
  VyrRxInstance& instance;
  vyrRxStream& stream;
  bool tellsAtOnce;
  std::uint64_t unrecoverable = 0;
  std::uint64_t expired = 0;

  bool hasLossToTellFirst() const { return tellsAtOnce && unrecoverable + expired != 0; }
};

// Holes before this number will never be filled.
SequenceNumber hopelessBefore(const vyrRxStream& stream) {
  if (stream.topic->isReliable()) return stream.trail;
  const std::int32_t allowance = (stream.window.last() - stream.window.first() + 1) / 2;
  return laterOf(stream.trail, stream.lead.get() - allowance);
}

// False when the head of the window is a packet, or a hole that may yet be filled.
bool passHoles(Pass& pass) {
  const PacketLoss loss = lostAtHead(pass.stream);
  pass.stream.window.advance(loss.unrecoverable + loss.expired);
  // What was sent before a stream's first data packet is not owed.
  if (pass.stream.hasData()) {
    pass.unrecoverable += loss.unrecoverable;
    pass.expired += loss.expired;
  }
  return loss.any();
}

vyrRxPacket* takeInOrder(Pass& pass) {
  VyrSqnWindow<vyrRxPacket*>& window = pass.stream.window;
  if (!pass.stream.beginning.found) return nullptr;  // it became primary during the pass
  if (window.get(window.first()) == nullptr && (!passHoles(pass) || pass.hasLossToTellFirst()))
    return nullptr;
  vyrRxPacket* buffer = window.get(window.first());
  if (buffer != nullptr) window.advance();
  return buffer;
}

BufferHold takeNext(Pass& pass) {
  const StreamHold hold(pass.stream.lock);
  return pass.instance.hold(pass.stream.topic->isOrdered() ? takeInOrder(pass) : pass.stream.unordered.pop());
}

// On an unordered topic the window only keeps count.
void passMarks(Pass& pass) {
  const StreamHold hold(pass.stream.lock);
  VyrSqnWindow<vyrRxPacket*>& window = pass.stream.window;
  do {
    while (window.get(window.first()) != nullptr) window.advance();
  } while (passHoles(pass) && window.get(window.first()) != nullptr);
}

bool mustMakeWay(const Pass& pass) {
  const vyrRxTopic& topic = *pass.stream.topic;
  return topic.waiters > 0 || topic.closing || pass.instance.stop.requested();
}

// True when it ended with packets left, as far as it knows.
bool deliverPackets(Pass& pass) {
  for (int delivered = 0; delivered < packetsPerPass && !mustMakeWay(pass) && !pass.hasLossToTellFirst();
       ++delivered) {
    BufferHold buffer = takeNext(pass);
    if (!buffer) return pass.hasLossToTellFirst();
    if (!deliverPacket(pass.instance, pass.stream, std::move(buffer))) ++pass.unrecoverable;
  }
  return true;
}

void countLoss(const Pass& pass, LossCount& count, std::uint64_t lost, int eventType) {
  if (lost == 0) return;
  count.add(lost, pass.tellsAtOnce);
  if (pass.tellsAtOnce)
    put_rx_stream_event(pass.instance, pass.stream, eventType,
                        {"Unrecoverable packet loss", eventCount(lost)}, Urgency::atOnce);
}

void sortLabelsIfDue(vyrRxTopic& topic, std::uint64_t now) {
  if (!topic.labels.hasUnsorted() || now <= topic.nextLabelSort) return;
  const auto filters = topic.holdFilters();
  sort_label_list(topic.labels);
  topic.nextLabelSort = now + labelSortMilli;
}

}  // namespace

PacketLoss lostAtHead(const vyrRxStream& stream) {
  const SequenceNumber hopeless = hopelessBefore(stream);
  const SequenceNumber givenUp =
      stream.repair.window ? laterOf(hopeless, stream.repair.window->first()) : hopeless;
  const std::uint32_t holes = stream.window.emptyBefore(earlierOf(givenUp, stream.lead.get() + 1));
  const auto unrecoverable = std::min<std::uint32_t>(std::max(hopeless - stream.window.first(), 0), holes);
  return {unrecoverable, holes - unrecoverable};
}

bool hasMoreToDeliver(const vyrRxStream& stream) {
  return !stream.unordered.empty() || stream.window.get(stream.window.first()) != nullptr ||
         lostAtHead(stream).any();
}

bool runDeliveryPass(VyrRxInstance& instance, vyrRxStream& stream) {
  vyrRxTopic& topic = *stream.topic;
  stream.lastDelivery = instance.clock;
  stream.counters.passes.add();
  sortLabelsIfDue(topic, instance.clock);
  if (!stream.beginning.found && !findBeginning(instance, stream)) return false;

  // A failover topic counts messages instead: another stream may have brought them.
  Pass pass{instance, stream, instance.advanced.tellsLossAtOnce() && !topic.isFailover()};
  const bool more = deliverPackets(pass);
  if (!topic.isOrdered()) passMarks(pass);
  countLoss(pass, stream.counters.unrecoverable, pass.unrecoverable, VYR_PACKET_LOSS);
  countLoss(pass, stream.counters.expired, pass.expired, VYR_PACKET_LOSS_NACK_EXPIRE);
  return more;
}

}  // namespace kx::twb::rx
