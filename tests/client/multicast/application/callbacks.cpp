// A consumer and an event handler, which keep what they are called with until the test asks for it.
#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>

#include "application.h"

namespace application {
namespace {

struct Event {
  std::string listener;
  std::int32_t type;
  std::string description;
};

// The state that the callbacks and the commands share; its members are read and written under the
// mutex. The callback appends to the two queues, and "consumed" and "event" take entries out.
struct Heard {
  std::mutex mutex;
  std::condition_variable changed;
  std::deque<std::string> messages;
  std::deque<Event> events;
  std::int32_t closesAt = -1;  // the event in which the consumer closes
  Handles consumed;
  Line plan;  // of the command "at"
};
Heard& heard = *new Heard;  // callbacks may run while the process ends

// Checks the form of a multicast event before describing it. The buffer is then an array of
// pointers, the last of them null: with 8-byte pointers, a DataLength of 48 means 6 entries and
// block[5] must be null. Other calls return early, before the buffer is touched.
std::string describe(const KXCBC& context, void* buffer) {
  if (context.CallType != KXCBCT_MULTICAST_EVENT) return "connection";
  void* const* block = static_cast<void* const*>(buffer);
  const std::size_t entries = context.DataLength / sizeof(void*);
  const auto number = [&](int entry) { return *static_cast<const std::int32_t*>(block[entry]); };
  if (context.CompCode != KXCC_WARNING || context.State != KXCS_NONE || block[entries - 1] != nullptr ||
      number(KXMCEV_ENTRY_SOURCE_PORT) <= 0)
    return "a wrong call";

  std::string description = "handle " + std::to_string(context.ObjectHandle) + " from " +
                            static_cast<const char*>(block[KXMCEV_ENTRY_SOURCE_ADDRESS]) + ": " +
                            static_cast<const char*>(block[KXMCEV_ENTRY_TEXT]);
  if (context.Reason == KXMCEV_PACKET_LOSS || context.Reason == KXMCEV_PACKET_LOSS_NACK_EXPIRE)
    description += " " + std::to_string(number(KXMCEV_ENTRY_LOST_COUNT));
  return description;
}

// Serves both listeners, told apart by CallbackArea. The mutex is held throughout, also while
// planned commands run, and it is not recursive: a command given to "at" must not lock it itself,
// as "at", "consume", "consumed" and "event" do.
void callback(KXHCONN hconn, KXMD*, KXGMO*, void* buffer, KXCBC* context) {
  const std::string listener = static_cast<const char*>(context->CallbackArea);
  const std::lock_guard hold(heard.mutex);
  if (context->CallType == KXCBCT_MESSAGE_REMOVED) {
    heard.messages.emplace_back(static_cast<const char*>(buffer), context->DataLength);
  } else {
    std::string description = describe(*context, buffer);
    if (listener == "consumer" && context->Reason == heard.closesAt) {
      // Closes the copy of the handles kept in heard, so the entry in the map is not changed. If
      // both succeed the description is "closed: done done".
      description = "closed: " + std::string(close(hconn, &heard.consumed.subscription));
      description += " " + std::string(close(hconn, &heard.consumed.object));
    }
    if (listener == "handler" && !heard.plan.words.empty() && context->Reason == heard.plan.number(0)) {
      description = "did:";
      // Word 0 is the event number, so the commands start at 1. One successful command gives "did:
      // done".
      for (std::size_t index = 1; index < heard.plan.words.size(); ++index)
        description += " " + carryOut(heard.plan[index]);
    }
    // Stored only after the closing or the planned commands, so whoever finds the event knows that
    // they are over.
    heard.events.push_back({listener, context->Reason, description});
  }
  // Waiters for messages and for events share one condition variable, so all are woken and each
  // checks its own condition.
  heard.changed.notify_all();
}

// The listener's address is passed on as it is, so the text must live as long as the callback is
// registered; both callers pass literals.
Outcome registerCallback(std::int32_t type, const char* listener, std::int32_t options, KXHOBJ queue) {
  KXCBD cbd = KXCBD_DEFAULT;
  cbd.CallbackType = type;
  cbd.CallbackFunction = callback;
  cbd.CallbackArea = const_cast<char*>(listener);
  cbd.Options = options;
  KXMD md = KXMD_DEFAULT;
  KXGMO gmo = KXGMO_DEFAULT;
  gmo.Options = KXGMO_NO_SYNCPOINT | KXGMO_NO_PROPERTIES;
  Outcome outcome;
  KXCB(connection, KXOP_REGISTER, &cbd, queue, &md, &gmo, &outcome.compCode, &outcome.reason);
  return outcome;
}

Outcome control(std::int32_t operation) {
  KXCTLO options = KXCTLO_DEFAULT;
  Outcome outcome;
  KXCTL(connection, operation, &options, &outcome.compCode, &outcome.reason);
  return outcome;
}

// The caller must already hold the mutex. It is released while waiting and held again on return;
// false means that Patience ran out with the condition still unmet.
template <typename Condition>
bool await(std::unique_lock<std::mutex>& hold, const Condition& isMet) {
  return heard.changed.wait_for(hold, std::chrono::milliseconds(Patience), isMet);
}

// listen: registers the handler, for the events of the connection and those of multicast
const Command listenCommand("listen", [](const Line&) -> std::string {
  return registerCallback(KXCBT_EVENT_HANDLER, "handler", KXCBDO_EVENT_CALL | KXCBDO_MULTICAST_EVENT_CALL, 0);
});

// at EVENT "COMMAND"...: the handler carries them out, and their answers describe that event
const Command atCommand("at", [](const Line& line) -> std::string {
  const std::lock_guard hold(heard.mutex);
  heard.plan = line;
  return "done";
});

// consume NAME [closeat=EVENT]: registers the consumer and starts
const Command consumeCommand("consume", [](const Line& line) -> std::string {
  {
    // Set before the registration, so that the first callback already finds them, and in a block
    // of its own, so that the mutex is free when callbacks begin.
    const std::lock_guard hold(heard.mutex);
    heard.consumed = handles.at(line[0]);
    heard.closesAt = line.setting("closeat", -1);
  }
  const Outcome outcome = registerCallback(KXCBT_MESSAGE_CONSUMER, "consumer", KXCBDO_MULTICAST_EVENT_CALL,
                                           handles.at(line[0]).object);
  return outcome.isDone() ? control(KXOP_START) : outcome;
});

const Command stopCommand("stop", [](const Line&) -> std::string { return control(KXOP_STOP); });

// consumed FIRST COUNT [size=N]: the consumer's next messages must be these numbered ones
const Command consumedCommand("consumed", [](const Line& line) -> std::string {
  // "consumed 5 3" checks messages 5, 6 and 7. The mutex is taken anew for each, and each may wait
  // for the full Patience. A message with other data stays at the front of the queue.
  for (long number = line.number(0); number < line.number(0) + line.number(1); ++number) {
    const std::string expected = numberedMessage(number, line.setting("size"));
    std::unique_lock hold(heard.mutex);
    if (!await(hold, [] { return !heard.messages.empty(); })) return "no message " + std::to_string(number);
    if (heard.messages.front() != expected) return "other data in message " + std::to_string(number);
    heard.messages.pop_front();
  }
  return "done";
});

// event LISTENER TYPE...: the first event of one of those types that "handler" or "consumer" has heard
const Command eventCommand("event", [](const Line& line) -> std::string {
  const auto find = [&] {
    return std::ranges::find_if(heard.events, [&](const Event& event) {
      return event.listener == line[0] && std::ranges::count(line.words, std::to_string(event.type)) > 0;
    });
  };
  std::unique_lock hold(heard.mutex);
  if (!await(hold, [&] { return find() != heard.events.end(); })) return "no such event";
  // Copied before erase destroys the event. The mutex is held since the wait ended, so both
  // searches find the same entry.
  const std::string description = find()->description;
  heard.events.erase(find());
  return description;
});

}  // namespace
}  // namespace application
