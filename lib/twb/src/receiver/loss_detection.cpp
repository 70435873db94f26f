/*
 * Follows each missing packet of a stream from its discovery until it arrives or is given up, in a
 * window of NAK elements beside the packet window. A pass of process_naks retires what was
 * overtaken, makes elements for new holes up to the lead, steps them, sends the due numbers in
 * lists and finally acknowledges if that is due. Its working state travels in Pass. The stream
 * lock is given up during a send, so the stream may be removed before the pass goes on. What other
 * receivers and NCFs say is marked in the window's slots, and an element takes over the marks made
 * before it existed.
 */
#include "lib/twb/src/receiver/loss_detection.h"

#include "lib/twb/src/receiver/acknowledgement.h"
#include "lib/twb/src/receiver/delivery.h"
#include "lib/twb/src/receiver/delivery_pass.h"
#include "lib/twb/src/receiver/events.h"
#include "lib/twb/src/receiver/feedback.h"
#include "lib/twb/src/receiver/messages.h"
#include "lib/twb/src/receiver/nak_element.h"
#include "lib/twb/src/receiver/nak_generator.h"

namespace kx::twb::rx {
namespace {

constexpr std::int32_t elementsUnderPoolPressure = 255;
constexpr std::int32_t elementsOfItsOwn = 64;   // which a stream may have, whatever the others need
constexpr std::uint32_t retriesPerTcpNak = 16;  // TCP loses nothing: the first answer is only late

// The stream lock is held, except while a packet is sent. The stream may be removed meanwhile.
struct Pass {
  VyrRxInstance& instance;
  vyrRxStream& stream;
  StreamHold hold;
  NakContext context;

  std::array<SequenceNumber, mostListedNaks> list{};
  std::size_t listed = 0;
  bool spoken = false;  // a NAK went out
  bool failed = false;  // or could not: the rest waits for the next pass
  std::int32_t stepsLeft = context.settings.MaxNacksPerCycle;
  // Stays `never` when no element was stepped and kept.
  std::uint64_t nextTimer = never;

  std::int32_t delayed = 0;  // elements that have now waited too long
  std::uint64_t delay = 0;
};

// Leaves the slot as it is: the caller must clear it or move the window past it, or the slot would
// still point to an element that is back in the pool.
void release(VyrRxInstance& instance, vyrRxStream& stream, vyrNakElement* element) {
  bpool_put(*instance.nakElementPool, element);
  stream.repair.elements.add(-1);
  instance.counters.nakElements.add(-1);
}

// ---- The NAK window ----

// What has no element any more has arrived or is given up: delivery and acknowledgement may pass it.
void passSettled(Pass& pass) {
  vyrRxStream& stream = pass.stream;
  VyrSqnWindow<NakSlot>& window = *stream.repair.window;
  // An empty slot behind lastExamined is settled, but one after it has not been looked at yet and
  // must not be passed. With the window at 10, examined up to 20 and an element at 15, the window
  // moves to 15; without that element it moves to 21.
  window.advance(window.emptyBefore(stream.repair.lastExamined + 1));
  if (stream.ack.level == AckLevel::onReceipt && stream.beginning.found)
    raiseAckPosition(stream, window.first());
  if (lostAtHead(stream).any()) schedule_stream_delivery(pass.instance, stream);
}

// False when no more elements can be had for now.
bool addElement(Pass& pass, SequenceNumber sequence) {
  VyrRxInstance& instance = pass.instance;
  Repair& repair = pass.stream.repair;
  // The shared limit binds a stream only once it has 64 elements of its own, so heavy loss on one
  // stream cannot keep another from asking for its first repairs.
  if (instance.counters.nakElements >= instance.advanced.nackQsize && repair.elements >= elementsOfItsOwn)
    return false;
  // A number outside the window has no slot, and then no buffer is taken from the pool either.
  NakSlot* slot = repair.window->slot(sequence);
  void* memory = slot != nullptr ? bpool_get(*instance.nakElementPool) : nullptr;
  if (memory == nullptr) {
    if (instance.logsInDetail()) vyr_log(instance.logger, message::noNakElement);
    return false;
  }
  slot->element = new (memory) vyrNakElement(makeNakElement(sequence, slot->seen, pass.stream, pass.context));
  repair.lastNaked = laterOf(repair.lastNaked, sequence);
  repair.elements.add();
  instance.counters.nakElements.add();
  pass.stream.counters.naksCreated.add();
  return true;
}

void findHoles(Pass& pass) {
  vyrRxStream& stream = pass.stream;
  Repair& repair = stream.repair;
  const PoolCounts pool = bpool_counts(*pass.instance.packetPool);
  // With a limit of 1000 the pool is short from 751 buffers in use. The product is taken in 64
  // bits so that a large limit cannot overflow.
  const bool poolIsShort = pool.inUse > std::int64_t{pool.limit} * 3 / 4;

  // lastExamined moves only after a number is dealt with, so an early return leaves that number
  // for the next pass. Examined up to 20, with a lead of 24 and no element to be had for 23, it
  // stops at 22.
  for (SequenceNumber next = repair.lastExamined + 1; !next.after(stream.lead);
       repair.lastExamined = next++) {
    if (stream.window.place(next) != WindowPlace::inside || repair.window->place(next) != WindowPlace::inside)
      return;
    if (poolIsShort && repair.elements > elementsUnderPoolPressure) return;
    // askFrom sets lastExamined back, so a number may be examined again while it still has its
    // element; a second one would overwrite the first in the slot.
    const bool isHole = stream.window.get(next) == nullptr && !repair.window->get(next);
    if (isHole && !addElement(pass, next)) return;
  }
}

// ---- NAKs ----

void sendList(Pass& pass) {
  if (pass.listed == 0 || pass.failed) return;
  // The count is reset before the send, while the span keeps the old length; the numbers
  // themselves stay in the pass until the send returns.
  const std::span list = std::span(pass.list).first(std::exchange(pass.listed, 0));
  const SendResult result = send_naks(pass.instance, pass.stream, pass.hold, list);
  if (result == SendResult::failed) vyr_log(pass.instance.logger, message::nakNotSent, pass.stream.idText);
  // A pending send and a removed stream count as failed too, which ends the sweeps and holds back
  // the acknowledgement.
  pass.failed = result != SendResult::sent || pass.stream.removed;
  pass.spoken = true;
}

void listForNak(Pass& pass, SequenceNumber sequence, std::uint32_t retries) {
  if (retries > 0) pass.stream.counters.retries.add();
  // Over TCP a NAK goes out at retries 0, 16, 32 and so on; the retries between are counted but
  // not sent.
  if (pass.stream.route.port->isTcp() && retries % retriesPerTcpNak != 0) return;
  pass.list[pass.listed++] = sequence;
  // The list has room for mostListedNaks numbers, so MaxSqnPerNack must not exceed that.
  if (std::cmp_greater_equal(pass.listed, pass.context.settings.MaxSqnPerNack.get())) sendList(pass);
}

// Setting the time to `never` makes each element report its delay once. The pass counts all late
// elements but keeps the age of the first one it meets.
void noteDelay(Pass& pass, vyrNakElement& element) {
  if (pass.context.now <= element.delayEventTime) return;
  element.delayEventTime = never;
  if (pass.delayed++ == 0) pass.delay = pass.context.now - element.created;
}

void step(Pass& pass, vyrNakElement& element) {
  pass.context.now = pass.instance.clock;  // a send may have waited for tokens
  const NakStep verdict = check_nak_element(element, pass.stream, pass.context);
  if (verdict == NakStep::retire) {
    *pass.stream.repair.window->slot(element.sequence) = {};
    // The element is gone after this, so its timer and retries must not be read any more.
    return release(pass.instance, pass.stream, &element);
  }
  pass.nextTimer = std::min(pass.nextTimer, element.timer);
  noteDelay(pass, element);
  if (verdict == NakStep::sendNak) listForNak(pass, element.sequence, element.retries());
}

// In a memory crisis only what the free buffers can hold is asked for, and always the window's first packet.
SequenceNumber lastToStep(const Pass& pass) {
  const SequenceNumber last = pass.stream.repair.lastNaked;
  if (pass.instance.alerts.memoryCrisisEnd == 0) return last;
  const PoolCounts pool = bpool_counts(*pass.instance.packetPool);
  // With the window's first at 100, a limit of 50 and 47 buffers in use, stepping ends at 103.
  // With none free it ends at 100.
  return earlierOf(last, pass.stream.window.first() + std::max(pool.limit - pool.inUse, 0));
}

// Steps either the elements that were retried or those that were not. True when it met one of the others.
bool sweep(Pass& pass, bool retried) {
  const VyrSqnWindow<NakSlot>& window = *pass.stream.repair.window;
  const SequenceNumber last = earlierOf(lastToStep(pass), window.last());
  // Counts down the elements still to be met, so that the walk ends at the last one instead of
  // crossing the rest of an empty window.
  std::int32_t unseen = pass.stream.repair.elements;
  bool metOthers = false;
  for (SequenceNumber next = window.first();
       unseen > 0 && !next.after(last) && pass.stepsLeft > 0 && !pass.failed; ++next) {
    vyrNakElement* element = window.get(next).element;
    if (element == nullptr) continue;
    --unseen;
    if ((element->retries() > 0) != retried) {
      metOthers = true;
      continue;
    }
    // Both sweeps draw on the same budget, and an element costs a step even if no NAK comes of it.
    --pass.stepsLeft;
    step(pass, *element);
  }
  return metOthers;
}

void resumeIfDue(Pass& pass) {
  Repair& repair = pass.stream.repair;
  if (repair.suspendedUntil == 0 || pass.context.now <= repair.suspendedUntil) return;
  repair.suspendedUntil = 0;
  vyr_log(pass.instance.logger, message::naksResumed, pass.stream.idText);
  put_rx_stream_event(pass.instance, pass.stream, VYR_STREAM_RESUME_NACK,
                      {"Stream is resuming nack mode.", pass.instance.id});
}

void tellDelay(const Pass& pass) {
  if (pass.delayed == 0) return;
  vyr_log(pass.instance.logger, message::repairDelayed, pass.delay, pass.stream.idText);
  const std::array<std::int32_t, 3> words{pass.delayed, eventCount(pass.delay), 0};
  put_rx_stream_event(pass.instance, pass.stream, VYR_REPAIR_DELAY, {"RDATA delay", words});
}

void askForRepairs(Pass& pass) {
  resumeIfDue(pass);
  findHoles(pass);
  // A packet that was never asked for goes before those that were.
  if (sweep(pass, false)) sweep(pass, true);
  if (pass.stream.removed) return;
  // Elements retired in the sweeps have left empty slots, which the window can pass now. After
  // that the remaining list goes out, which had not reached a full NAK.
  passSettled(pass);
  sendList(pass);
  tellDelay(pass);
  adaptTimeouts(pass.stream, pass.context);
}

void acknowledgeIfDue(Pass& pass) {
  vyrRxStream& stream = pass.stream;
  if (!stream.acknowledges() && stream.mbu == MbuState::none) return;
  if (pass.failed || stream.removed || !ack_due(stream, pass.spoken, pass.context.now)) return;
  // Cleared first: a request that comes during the send is a new one.
  stream.ack.requested = false;
  // With an empty list send_naks carries only the acknowledgement. A pending result puts the
  // request back, so that a later pass tries again.
  const SendResult result = send_naks(pass.instance, stream, pass.hold, {});
  if (result == SendResult::failed) vyr_log(pass.instance.logger, message::ackNotSent, stream.idText);
  if (result == SendResult::pending) stream.ack.requested = true;
}

// ---- What others say ----

void noteOverheard(VyrRxInstance& instance, vyrRxStream& stream, SequenceNumber sequence, std::uint8_t what) {
  // Numbers outside the NAK window are ignored. Inside it the mark goes to the element if there is
  // one, and otherwise waits in the slot until addElement hands it over; marks are bits, so a NAK
  // and an NCF can both be noted.
  NakSlot* slot = stream.repair.window->slot(sequence);
  if (slot == nullptr) return;
  (*slot ? slot->element->seen : slot->seen) |= what;
  if (*slot) slot->element->seenTime = instance.clock;
  if (instance.logsInDetail())
    vyr_log(instance.logger, *slot ? message::overheardForElement : message::overheardAhead, stream.idText,
            sequence, what);
}

bool isSoundFeedback(const VyrRxInstance& instance, const ReceivedPacket& packet) {
  if (packet.fault != PacketFault::none) {
    vyr_log(instance.logger, message::badOverheardOption, packet.faultDetail, packet.lastOptionLength);
    return false;
  }
  // A packet without the list option is sound, but a list without numbers is not.
  if (!packet.options.nakList || packet.options.nakList->size() > 0) return true;
  if (traceIsOn())
    vyr_log(instance.logger, message::emptyOverheardList, optionHeadLength,
            dump_buffer("get_sqn_from_nak", packet.bytes.data(), packet.bytes.size(), logTextSize));
  return false;
}

}  // namespace

std::uint64_t process_naks(VyrRxInstance& instance, vyrRxStream& stream) {
  Pass pass{instance,
            stream,
            StreamHold(stream.lock),
            {instance.advanced, instance.clock, instance.logger, instance.logsInDetail()}};
  if (stream.removed) return never;
  stream.repair.lastPass = pass.context.now;
  continueTcpSend(stream.route);
  if (stream.repair.window) {
    // Retiring first keeps overtaken elements from using up the steps of this pass.
    retireNakElements(instance, stream);
    passSettled(pass);
    // Without a responseMark no holes are looked for and no NAKs are sent, yet the window still
    // moves on and acknowledgements still go out.
    if (stream.repair.responseMark) askForRepairs(pass);
  }
  acknowledgeIfDue(pass);
  return pass.nextTimer;
}

void retireNakElements(VyrRxInstance& instance, vyrRxStream& stream) {
  Repair& repair = stream.repair;
  // With the NAK window at 100, the packet window at 105 and the trail at 110, the window advances
  // by 10. lastExamined becomes at least 109, so that the search for holes goes on at 110.
  const SequenceNumber wanted = laterOf(stream.window.first(), stream.trail);
  if (!repair.window || !wanted.after(repair.window->first())) return;
  repair.window->advance(wanted - repair.window->first(), [&](const NakSlot& slot) {
    countOvertaken(*slot.element, stream, instance.clock);
    release(instance, stream, slot.element);
  });
  repair.lastExamined = laterOf(repair.lastExamined, wanted - 1);
  repair.lastNaked = laterOf(repair.lastNaked, wanted - 1);
}

// The stream must have a NAK window. If that begins at 50 and `first` is 40, it moves back by 10
// and lastExamined becomes 39, so the next pass examines 40 again; if `first` is not before the
// window's start, only lastExamined changes.
void askFrom(VyrRxInstance& instance, vyrRxStream& stream, SequenceNumber first) {
  Repair& repair = stream.repair;
  repair.window->retreat(std::max(repair.window->first() - first, 0),
                         [&](const NakSlot& slot) { release(instance, stream, slot.element); });
  repair.lastExamined = first - 1;
  requestNakCycle(instance);
}

void releaseNakElements(VyrRxInstance& instance, vyrRxStream& stream) {
  if (stream.repair.window)
    stream.repair.window->clear([&](const NakSlot& slot) { release(instance, stream, slot.element); });
}

bool handle_nak_ncf_packet(VyrRxInstance& instance, vyrRxStream& stream, const ReceivedPacket& packet) {
  if (!isSoundFeedback(instance, packet)) return false;
  if (!stream.isReliable() || !stream.repair.window) return true;
  // The numbers in an ACK's list are marked as another receiver's NAKs.
  const std::uint8_t what = packet.header.type == PacketType::ncf ? seenNcf : seenNak;
  // The number of an ACK is no request.
  if (packet.header.type != PacketType::ack) noteOverheard(instance, stream, packet.sequence, what);
  if (const auto& list = packet.options.nakList)
    for (std::size_t index = 0; index < list->size(); ++index)
      noteOverheard(instance, stream, (*list)[index], what);
  return true;
}

}  // namespace kx::twb::rx
