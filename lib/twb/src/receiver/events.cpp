/*
 * Brings events to their listeners, either through the announcer's queue or at once on the calling
 * thread. Topic and stream events go to the application's listener and then to the monitor's, and
 * are counted while being raised so that silenceTopic can wait for them. A new stream's messages
 * are held back until the application has seen its announcement: announceStream releases them if
 * nothing was queued, else ea_after_delivery does.
 */
#include "lib/twb/src/receiver/events.h"

#include "lib/twb/src/receiver/delivery.h"
#include "lib/twb/src/receiver/nak_generator.h"
#include "lib/twb/src/receiver/streams.h"

namespace kx::twb::rx {
namespace {

// The topic's listeners, which its close waits for while this lives.
class Raising {
 public:
  explicit Raising(TopicEvents& events) : events_(events) {
    const std::lock_guard hold(events_.lock);
    // Counted even when silenced; the listeners then stay empty.
    ++events_.beingRaised;
    if (events_.silenced) return;
    application = events_.application;
    monitor = events_.monitor;
  }
  ~Raising() {
    const std::lock_guard hold(events_.lock);
    // Notified under the lock, so silenceTopic cannot go on before the notification is done.
    if (--events_.beingRaised == 0) events_.raised.notify_all();
  }

  // Copies, so that the callbacks run without the lock and may raise events themselves.
  EventListener application, monitor;

 private:
  TopicEvents& events_;
};

bool raise(VyrRxInstance& instance, const vyrEvent& event, EventParameters parameters, EventListener listener,
           Urgency urgency) {
  if (urgency == Urgency::queued) return announce_event(*instance.announcer, event, parameters, listener);
  deliverEventNow(event, parameters, listener);
  return false;
}

// The queued copy still points at the caller's texts, so they are kept in the event's own area.
void keepStreamTexts(void* copy, EventArea& area) {
  auto& info = *static_cast<vyrStreamInfo*>(copy);
  info.source_address = area.keepText(info.source_address);
  info.topic_name = area.keepText(info.topic_name);
}

void keepPortDetails(void* copy, EventArea& area) {
  auto& port = *static_cast<vyrPort*>(copy);
  port.shm_info = area.keep(port.shm_info);
  port.backupInterface = area.keepText(port.backupInterface);
}

void letMessagesFollow(VyrRxInstance& instance, vyrRxStream& stream) {
  markAnnounced(instance, stream);
  requestHeartbeatCheck(instance);
}

}  // namespace

void put_rx_instance_event(VyrRxInstance& instance, int type, EventParameters parameters) {
  std::unique_lock hold(instance.listenerLock);
  const EventListener monitor = instance.monitorListener;
  // Let go first, because a full queue runs the callback on this thread.
  hold.unlock();
  const vyrRConfig& basic = instance.config.basic;
  put_app_event(*instance.announcer, {basic.on_event, basic.event_user}, type, parameters);
  put_app_event(*instance.announcer, monitor, type, parameters);
}

void putPortEvent(VyrRxInstance& instance, int type, const char* text, const PortEntry& entry) {
  put_rx_instance_event(instance, type, {text, EventParameter(entry.view(), keepPortDetails)});
}

bool putTopicEvent(VyrRxInstance& instance, vyrRxTopic& topic, vyrEvent event, int type,
                   EventParameters parameters, Urgency urgency) {
  event.type = type;
  const Raising listeners(topic.events);
  const bool queued = raise(instance, event, parameters, listeners.application, urgency);
  raise(instance, event, parameters, listeners.monitor, urgency);
  // Only the application's result counts, since a stream's messages wait for that callback alone.
  return queued;
}

bool put_rx_stream_event(VyrRxInstance& instance, const vyrRxStream& stream, int type,
                         EventParameters parameters, Urgency urgency) {
  const vyrEvent event =
      eventAbout(stream.id, stream.address.sourcePort, stream.sourceText, stream.topicName);
  return putTopicEvent(instance, *stream.topic, event, type, parameters, urgency);
}

vyrEvent eventAbout(std::uint64_t streamId, int port, std::string_view source, std::string_view topicName) {
  vyrEvent event{};
  event.stream_id = streamId;
  event.port = port;
  copyText(event.source_addr, source);
  copyText(event.topic_name, topicName);
  return event;
}

void announceStream(VyrRxInstance& instance, vyrRxStream& stream) {
  const bool queued =
      put_rx_stream_event(instance, stream, VYR_NEW_SOURCE,
                          {"New stream recognized.", EventParameter(stream.info, keepStreamTexts)});
  if (!queued) letMessagesFollow(instance, stream);
}

void ea_after_delivery(VyrRxInstance& instance, const vyrEvent& event, EventListener listener) {
  if (event.type != VYR_NEW_SOURCE) return;
  // The event carries just the id, and the stream may have gone while it was queued.
  const StreamRef stream = find_stream(instance, event.stream_id);
  if (!stream) return;
  const vyrRxTopicParameters& parameters = stream->topic->parameters;
  // The monitor gets the same event, and its return must not release the messages early.
  if (listener == EventListener{parameters.on_event, parameters.event_user})
    letMessagesFollow(instance, *stream);
}

bool silenceTopic(VyrRxInstance& instance, vyrRxTopic& topic, std::int64_t milliseconds) {
  TopicEvents& events = topic.events;
  std::unique_lock hold(events.lock);
  // Stays set when the time runs out, so a repeated call only goes on waiting.
  events.silenced = true;
  // This wait comes before those for the queue, because an event still being raised may yet be
  // added there.
  if (!events.raised.wait_until(hold, deadlineIn(milliseconds), [&] { return events.beingRaised == 0; }))
    return false;
  const EventListener application = events.application, monitor = events.monitor;
  hold.unlock();
  // Each of the three waits gets the full time, so 100 milliseconds may become about 300. The lock
  // is free by now, as a callback that raises a topic event needs it.
  return ea_wait_for_events(*instance.announcer, application, milliseconds) &&
         ea_wait_for_events(*instance.announcer, monitor, milliseconds);
}

}  // namespace kx::twb::rx
