/*
 * Passes events to listener callbacks from a thread of their own. The raiser's event and
 * parameters are copied into one pool buffer and queued under the announcer's lock; the thread
 * pops them, calls the listener and gives the buffer back. What cannot be queued is delivered at
 * once in the raiser's thread. Queue and current listener change under the same lock, so others
 * can wait until a listener has nothing outstanding. Events are queued only between ea_set_running
 * and the end of the thread.
 */
#include "lib/twb/src/foundation/events.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <new>

#include "lib/twb/src/foundation/operation.h"

namespace kx::twb {
namespace {

// Sizes that a row leaves out are 0, which means that there is no such parameter.
struct ParameterSizes {
  std::initializer_list<int> types;
  std::array<int, 3> sizes;  // of parameters 1 to 3
};

// Types that are given by number are raised by the cluster services.
constexpr ParameterSizes parameterSizes[] = {
    {{VYR_PACKET_LOSS, VYR_RECEIVE_QUEUE_TRIMMED, VYR_PACKET_LOSS_NACK_EXPIRE, VYR_ACK_RETRIES_EXCEEDED,
      VYR_MESSAGE_LOSS, VYR_MEMORY_ALERT_ON, VYR_MEMORY_ALERT_OFF, VYR_NACK_ALERT_ON, VYR_NACK_ALERT_OFF,
      VYR_RELIABILITY_CHANGED},
     {4}},
    {{VYR_VERSION_CONFLICT, VYR_HANDSHAKE_ESTABLISH_SUCCESS, VYR_HANDSHAKE_ESTABLISH_FAILURE,
      VYR_STREAM_REJECTED_AT_DESTINATION},
     {4, 4}},
    {{VYR_STREAM_RESUME_NACK, VYR_STREAM_EXPELLED, VYR_FIRST_MESSAGE, VYR_TIER_TOPIC_RESTARTED}, {8}},
    {{VYR_STREAM_SUSPEND_NACK}, {8, 4}},
    {{VYR_TIER_CHECKPOINT_FAILED, 130}, {8, 4, 4}},
    {{VYR_REPAIR_DELAY}, {12}},
    {{VYR_TWBCM_CONNECTED, 124}, {textParameter, 4, 4}},
    {{VYR_NEW_SOURCE, VYR_MBU_DEST_SEND_FAILURE, VYR_MBU_DEST_PROBE_TIMEOUT, VYR_MBU_DEST_ACTIVE,
      VYR_MBU_DEST_STANDBY, VYR_DEST_REMOVED, VYR_TX_SHM_UNUSABLE, VYR_RX_SHM_UNUSABLE, VYR_PORT_REMOVED,
      VYR_PORT_ADDED, 120, 121, 122, 123},
     {structureParameter}},
};

// Whoever passes an event on goes by the table, so a parameter without its row gets lost there.
[[maybe_unused]] bool isAsTheTableSays(const EventParameter& parameter, int sizeInTable) {
  if (parameter.isText || sizeInTable == textParameter)
    return parameter.isText && sizeInTable == textParameter;
  // A smaller parameter is allowed, because the copy is padded with zeros to the size in the
  // table.
  return sizeInTable == structureParameter || parameter.size <= static_cast<std::size_t>(sizeInTable);
}

void* keepParameter(EventArea& area, const EventParameter& parameter, int sizeInTable) {
  if (parameter.isText)
    return area.keepText(parameter.data != nullptr ? static_cast<const char*>(parameter.data) : "");
  // A size below 0 is raised to 0 first, as the cast would make it huge.
  void* copy =
      area.keepBytes(parameter.data, parameter.size, static_cast<std::size_t>(std::max(sizeInTable, 0)));
  // Gets the copy, not the raiser's data, along with the area in which the pointees can be kept.
  if (copy != nullptr && parameter.keepPointees != nullptr) parameter.keepPointees(copy, area);
  return copy;
}

// Parameters that do not fit the area stay the raiser's, and the result is false.
bool fill(QueuedEvent& copy, const vyrEvent& event, EventParameters parameters) {
  const std::size_t count = std::min(parameters.size(), copy.parameters.size());
  copy.event = event;
  // The event points into its own record, so a filled record must stay where it is and not be
  // copied.
  copy.event.event_params = copy.parameters.data();
  copy.event.nparams = static_cast<std::int32_t>(count);
  copy.parameters = {};
  for (std::size_t index = 0; index < count; ++index) {
    const EventParameter& parameter = parameters.begin()[index];
    const int size = event_param_size(event.type, index);
    assert(isAsTheTableSays(parameter, size));
    void* kept = keepParameter(copy.area, parameter, size);
    // From the first overflow on, parameters point to the raiser's data. Such a record is good
    // only until the raiser goes on and must not be queued.
    copy.parameters[index] = copy.area.overflowed() ? const_cast<void*>(parameter.data) : kept;
  }
  return !copy.area.overflowed();
}

// On false the record still belongs to the caller. A limit of 0 refuses every event.
bool enqueue(VyrEventAnnouncer& announcer, QueuedEvent& copy) {
  const std::lock_guard hold(announcer.lock);
  if (!announcer.running || announcer.queue.size() >= announcer.queueLimit) return false;
  announcer.queue.push(copy);
  announcer.arrived.notify_one();
  return true;
}

// Null when the announcer is to stop.
QueuedEvent* waitForEvent(VyrEventAnnouncer& announcer) {
  std::unique_lock hold(announcer.lock);
  // The previous callback has returned by now, so whoever waits for its listener is woken.
  announcer.deliveringTo = {};
  announcer.delivered.notify_all();
  announcer.arrived.wait(hold, [&] { return announcer.stopRequested || !announcer.queue.empty(); });
  // A stop goes before waiting events; those still queued are dropped later.
  if (announcer.stopRequested) return nullptr;
  QueuedEvent* next = announcer.queue.pop();
  // Set under the same hold as the pop, so the event is never seen as neither queued nor being
  // delivered.
  announcer.deliveringTo = next->listener;
  return next;
}

void dropQueuedEvents(VyrEventAnnouncer& announcer) {
  while (QueuedEvent* event = announcer.queue.pop()) bpool_put(*announcer.pool, event);
}

bool isPending(const VyrEventAnnouncer& announcer, EventListener listener) {
  // Between deliveries the current listener is empty, and an empty argument would match it.
  if (listener.callback == nullptr) return false;
  for (const QueuedEvent* event = announcer.queue.front(); event != nullptr; event = event->link.next)
    if (event->listener == listener) return true;
  return announcer.deliveringTo == listener;
}

}  // namespace

// ---- Parameters ----

void* EventArea::keepBytes(const void* bytes, std::size_t size, std::size_t paddedSize) {
  if (bytes == nullptr) return nullptr;
  // Rounded up to 8 bytes, which keeps the next piece aligned: 5 bytes take 8, and 12 take 16.
  const std::size_t room = (std::max(size, paddedSize) + 7) / 8 * 8;
  // A piece that would fill the rest exactly counts as overflow too. The flag stays set, so later,
  // smaller pieces are refused as well and one check at the end is enough.
  if (room >= bytes_.size() - used_) overflowed_ = true;
  if (overflowed_) return nullptr;
  char* copy = &bytes_[used_];
  std::memcpy(copy, bytes, size);
  std::memset(copy + size, 0, room - size);
  used_ += room;
  return copy;
}

char* EventArea::keepText(std::string_view text) {
  // An empty view may hold a null pointer, which keepBytes would answer with null. The extra byte
  // is zeroed as padding and closes the text.
  return static_cast<char*>(keepBytes(text.empty() ? "" : text.data(), text.size(), text.size() + 1));
}

int event_param_size(int type, std::size_t index) {
  if (index == 0) return textParameter;
  // For VYR_STREAM_SUSPEND_NACK, parameters 1 to 3 give 8, 4 and 0.
  for (const auto& [types, sizes] : parameterSizes)
    if (std::ranges::find(types, type) != types.end()) return index <= sizes.size() ? sizes[index - 1] : 0;
  return 0;
}

// ---- The announcer ----

VyrEventAnnouncer::VyrEventAnnouncer(std::int32_t poolCapacity, std::int32_t queueCapacity)
    : pool(bpool_create({.bufferSize = sizeof(QueuedEvent), .capacity = std::max(poolCapacity, 0)})),
      queueLimit(static_cast<std::size_t>(std::max(queueCapacity, 0))) {
  // The arguments above are always valid for bpool_create, so null can only mean that memory ran
  // out.
  if (pool == nullptr) throw std::bad_alloc();
}

VyrEventAnnouncer::~VyrEventAnnouncer() {
  // Takes no lock, so the thread must have ended. The buffers have to be back in the pool before
  // it goes, as it frees only idle ones.
  dropQueuedEvents(*this);
}

// True means queued. False means that the listener has already been called in this thread, or that
// there is none.
bool announce_event(VyrEventAnnouncer& announcer, const vyrEvent& event, EventParameters parameters,
                    EventListener listener) {
  if (listener.callback == nullptr) return false;
  if (void* buffer = bpool_get(*announcer.pool)) {
    auto* copy = new (buffer) QueuedEvent;
    copy->listener = listener;
    if (fill(*copy, event, parameters) && enqueue(announcer, *copy)) return true;
    bpool_put(*announcer.pool, buffer);
  }
  // This call can overtake events that are still in the queue.
  deliverEventNow(event, parameters, listener);
  return false;
}

bool put_app_event(VyrEventAnnouncer& announcer, EventListener listener, int type,
                   EventParameters parameters) {
  vyrEvent event{};
  event.type = type;
  return announce_event(announcer, event, parameters, listener);
}

void deliverEventNow(const vyrEvent& event, EventParameters parameters, EventListener listener) {
  if (listener.callback == nullptr) return;
  QueuedEvent copy;
  // The result does not matter here, since the raiser's data outlives the call.
  fill(copy, event, parameters);
  listener.callback(&copy.event, listener.user);
}

bool ea_events_pending(VyrEventAnnouncer& announcer, EventListener listener) {
  const std::lock_guard hold(announcer.lock);
  return isPending(announcer, listener);
}

bool ea_wait_for_events(VyrEventAnnouncer& announcer, EventListener listener, std::int64_t milliseconds) {
  std::unique_lock hold(announcer.lock);
  // Called from the listener's own callback on the announcer's thread, this waits out the full
  // time, because that delivery is not over.
  return announcer.delivered.wait_for(hold, std::chrono::milliseconds(milliseconds),
                                      [&] { return !isPending(announcer, listener); });
}

std::size_t ea_queued_events(VyrEventAnnouncer& announcer) {
  const std::lock_guard hold(announcer.lock);
  return announcer.queue.size();
}

void ea_set_running(VyrEventAnnouncer& announcer) {
  const std::lock_guard hold(announcer.lock);
  // May be called before the thread runs, and events then gather in the queue. A stop that was
  // requested earlier wins.
  if (!announcer.stopRequested) announcer.running = true;
}

void EventAnnouncer(VyrEventAnnouncer& announcer) {
  ea_set_running(announcer);
  while (QueuedEvent* queued = waitForEvent(announcer)) {
    runPass("EventAnnouncer", [&] {
      queued->listener.callback(&queued->event, queued->listener.user);
      if (announcer.afterDelivery) announcer.afterDelivery(queued->event, queued->listener);
    });
    // The parameters lie in this buffer, so it goes back only after both calls. A listener must
    // copy what it wants to keep.
    bpool_put(*announcer.pool, queued);
  }

  const std::lock_guard hold(announcer.lock);
  // Closed under the same hold that empties the queue, so no event can slip in behind. The waiters
  // are woken because dropped events are no longer pending.
  announcer.running = false;
  dropQueuedEvents(announcer);
  announcer.delivered.notify_all();
}

// Does not wait for the thread, which first finishes a callback that is under way. The flag stays
// set, so the announcer cannot be started again.
void ea_request_stop(VyrEventAnnouncer& announcer) {
  const std::lock_guard hold(announcer.lock);
  announcer.stopRequested = true;
  announcer.arrived.notify_one();
}

}  // namespace kx::twb
