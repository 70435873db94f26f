/*
 * Takes a transmitter out of its tier and picks the control topic slot that goes with a
 * destination. Both functions find the tier through the topic's index and then work under its
 * section. Choosing a slot changes nothing in the tier: it logs, and the caller acts on the
 * answer.
 */
#include "lib/twb/src/cluster/tier/transmitter_topics.h"

#include <sys/socket.h>

#include "lib/twb/src/cluster/tier/handles.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb::tier {

int paxtTxCloseTierTopic(PaxtTransmitter& topic, bool force, int* error) {
  PaxtTier* tier =
      paxt_check_instance(topic.tierIndex, force ? WhenStopping::accept : WhenStopping::refuse, error);
  if (tier == nullptr) return VYR_FAILURE;
  const TierHold hold(tier->section);
  if (!checkTopicHandle(*tier, hold, topic, error)) return VYR_FAILURE;

  vyr_log(tier->logger, says::transmitterClosed, topic.topicIndex, topic.name, tier->index);
  // The buffer tells whether this topic was counted, so it must be looked at before it is reset.
  if (topic.checkpointBuffer) --tier->checkpointTransmitters;
  topic.checkpointBuffer.reset();
  // Assigning an empty vector gives the memory back, which clear() would not do.
  topic.orderingBuffer = std::vector<std::uint8_t>();
  --tier->transmitterCount;
  // The table's share of the record goes last. It may be the last one, so topic must not be used
  // after this.
  tier->transmitters[topic.topicIndex].reset();
  return VYR_SUCCESS;
}

std::optional<ControlSlot> paxtTierUpdateTxDestination(const PaxtTransmitter* topic,
                                                       const vyrTxDestination* destination, bool add,
                                                       int family, bool unicast) {
  if (topic == nullptr || destination == nullptr || (family != AF_INET && family != AF_INET6)) return {};
  PaxtTier* tier = paxt_check_instance(topic->tierIndex, WhenStopping::accept, nullptr);
  if (tier == nullptr) return {};

  const std::string_view address = textOf(destination->dest_address);
  const char* controlType = family == AF_INET ? "ucast4" : "ucast6";
  const auto log = [&](const LogMessage& message) {
    vyr_log(tier->logger, message, topic->name, topic->topicIndex, address, destination->dest_data_port,
            controlType, unicast ? "unicast" : "multicast");
  };

  const TierHold hold(tier->section);
  const ControlTopics& control = tier->control;
  log(add ? says::destinationAdded : says::destinationRemoved);
  if (!unicast) {
    // A multicast destination gets no slot, with or without a control port; the missing port is
    // only logged.
    if (add && control.multicastPort == 0) log(says::noMulticastControlPort);
    return {};
  }
  if (add && !control.mbuTopicPort) log(says::noMbuControlTopic);
  // The family is one of the two by now, so what is not AF_INET is AF_INET6.
  const ControlSlot slot = family == AF_INET ? unicastIpv4Slot : unicastIpv6Slot;
  if (!control.transmitters[slot]) {
    if (add) log(says::controlSlotEmpty);
    return {};
  }
  logStep(*tier, says::controlTopicChosen, topic->name, topic->topicIndex, address,
          destination->dest_data_port, add ? "added to" : "removed from", controlType);
  return slot;
}

}  // namespace kx::twb::tier
