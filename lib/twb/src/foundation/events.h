// Events for the application, and the thread that delivers them.
#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

#include "lib/twb/include/vyr_common.h"
#include "lib/twb/src/foundation/buffer_pool.h"
#include "lib/twb/src/foundation/linked_queue.h"

namespace kx::twb {

// ---- Parameters ----

// Where the parameters of an event are copied to.
class EventArea {
 public:
  // Each gives the copy; null for null, and once the area is full.
  void* keepBytes(const void* bytes, std::size_t size, std::size_t paddedSize = 0);
  char* keepText(std::string_view text);
  char* keepText(const char* text) { return text != nullptr ? keepText(std::string_view(text)) : nullptr; }
  template <typename Record>
  Record* keep(const Record* record) {
    return static_cast<Record*>(keepBytes(record, sizeof(Record)));
  }

  bool overflowed() const { return overflowed_; }

 private:
  alignas(8) std::array<char, 8192> bytes_;
  std::size_t used_ = 0;
  bool overflowed_ = false;
};

// Points to a parameter, which must live until the event is announced.
struct EventParameter {
  // Moves into the area all that the copy of a structure points to.
  using KeepPointees = void (*)(void* copy, EventArea& area);

  EventParameter(const char* text) : data(text), size(0), isText(true) {}
  EventParameter(const std::string& text) : EventParameter(text.c_str()) {}
  // A number, or a structure. One with pointers needs the function.
  template <typename Value>
  requires(std::is_trivially_copyable_v<Value> && !std::is_pointer_v<Value> &&
           !std::is_convertible_v<const Value&, std::string_view> && !std::is_same_v<Value, EventParameter>)
      EventParameter(const Value& value, KeepPointees keep = nullptr)
      : data(&value), size(sizeof value), keepPointees(keep) {}

  const void* data;
  std::size_t size;
  bool isText = false;
  KeepPointees keepPointees = nullptr;
};

// The first is the description:  {"Unrecoverable message loss.", count}
using EventParameters = std::initializer_list<EventParameter>;

inline constexpr int textParameter = -1;
inline constexpr int structureParameter = -2;  // as large as its raiser says

// What the callback may read of a parameter: bytes, one of the two above, or 0.
int event_param_size(int type, std::size_t index);

// ---- The announcer ----

struct EventListener {
  vyrEventHandler callback = nullptr;
  void* user = nullptr;

  bool operator==(const EventListener&) const = default;
};

struct QueuedEvent {
  QueueLink<QueuedEvent> link;
  EventListener listener;
  vyrEvent event;
  std::array<void*, VYR_MAX_EVENT_PARAMS> parameters;
  EventArea area;
};

struct VyrEventAnnouncer {
  // Idle buffers that are kept, and events that may wait.
  VyrEventAnnouncer(std::int32_t poolCapacity, std::int32_t queueCapacity);
  ~VyrEventAnnouncer();  // events that still wait are not delivered

  // Set before the thread starts. Runs on that thread after the callback of each queued event.
  std::function<void(const vyrEvent& event, const EventListener& listener)> afterDelivery;

  const std::unique_ptr<VyrBufferPool> pool;
  const std::size_t queueLimit;

  std::mutex lock;  // guards what follows
  std::condition_variable arrived, delivered;
  LinkedQueue<QueuedEvent, &QueuedEvent::link> queue;
  EventListener deliveringTo;
  bool running = false;
  bool stopRequested = false;
};

// Queues a copy of the event with these parameters, and gives true. Without a running announcer or without
// room it delivers at once and gives false, as it does without a callback.
bool announce_event(VyrEventAnnouncer& announcer, const vyrEvent& event, EventParameters parameters,
                    EventListener listener);
// The same for an event of the instance.
bool put_app_event(VyrEventAnnouncer& announcer, EventListener listener, int type,
                   EventParameters parameters);
// Calls the listener, if any, on this thread.
void deliverEventNow(const vyrEvent& event, EventParameters parameters, EventListener listener);

// True while an event for this listener waits or is being delivered.
bool ea_events_pending(VyrEventAnnouncer& announcer, EventListener listener);
// Waits until that is no longer so. False when the time runs out first.
bool ea_wait_for_events(VyrEventAnnouncer& announcer, EventListener listener, std::int64_t milliseconds);
std::size_t ea_queued_events(VyrEventAnnouncer& announcer);

// Call it once the thread is created: from then on events are queued, also before the thread gets to run.
void ea_set_running(VyrEventAnnouncer& announcer);
// The thread's body. It returns after ea_request_stop, when the callback under way has returned.
void EventAnnouncer(VyrEventAnnouncer& announcer);
void ea_request_stop(VyrEventAnnouncer& announcer);

}  // namespace kx::twb
