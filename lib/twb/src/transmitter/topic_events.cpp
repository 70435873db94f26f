/*
 * Turns the events that a topic's steps have noted into events for the application's callback and
 * for the Monitor's listener. put_tx_stream_event drops what need not be told and picks the
 * parameters, and announce adds the topic's identity and hands the event over. Send failures can
 * be delivered at once instead of through the announcer.
 */
#include "lib/twb/src/transmitter/topic_events.h"

#include <cstring>

#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

constexpr std::int32_t sendFailuresAtOnce = 2;  // SyncEventLevel

// An announced event may outlive the destination, so what the copy points to is kept in the
// event's own area.
void keepDestinationPointees(void* copy, EventArea& area) {
  auto& destination = *static_cast<vyrTxDestination*>(copy);
  destination.shm_info = area.keep(destination.shm_info);
  destination.backup_network_interface = area.keepText(destination.backup_network_interface);
}

void announce(vyrTxTopic& topic, int type, EventParameters parameters) {
  VyrTxInstance& instance = topic.instance;
  vyrEvent event{};
  std::memcpy(&event.stream_id, topic.streamId.data(), sizeof event.stream_id);
  event.type = type;
  event.port = topic.sourcePort;
  copyText(event.source_addr,
           topic.address.source.length == ipv4Length ? instance.ipv4Text : instance.ipv6Text);
  copyText(event.topic_name, topic.name);

  const EventListener application{topic.given().on_event, topic.given().event_user};
  const bool sendFailure = type == VYR_SEND_PACKET_FAILURE || type == VYR_MBU_DEST_SEND_FAILURE;
  // Concerns the application alone; the Monitor's listener is served through the announcer at
  // every level.
  if (sendFailure && instance.settings.SyncEventLevel >= sendFailuresAtOnce)
    deliverEventNow(event, parameters, application);
  else
    announce_event(*instance.announcer, event, parameters, application);
  announce_event(*instance.announcer, event, parameters, topic.monitorListener.get());
}

}  // namespace

DueEvent destinationEvent(int type, const char* text, const Destination& destination) {
  return {type, text, {}, destination.shared_from_this(), destination.isActive()};
}

void put_tx_stream_event(vyrTxTopic& topic, const DueEvent& event) {
  // Without an application callback the Monitor's listener gets nothing either.
  if (topic.given().on_event == nullptr || !topic.accepting) return;
  if (event.destination != nullptr) {
    vyrTxDestination described = event.destination->given.value;
    // Shows the state from when the event was noted, which may have changed since.
    described.is_active = event.destinationActive;
    return announce(topic, event.type, {event.text, EventParameter(described, keepDestinationPointees)});
  }
  switch (event.numbers.size()) {
    case 0: return announce(topic, event.type, {event.text});
    case 1: return announce(topic, event.type, {event.text, event.numbers[0]});
    default: return announce(topic, event.type, {event.text, event.numbers[0], event.numbers[1]});
  }
}

}  // namespace kx::twb::tx
