// What the log is told of the configuration of instances and topics.
#pragma once

#include <string>

#include "lib/twb/src/receiver/instance.h"

namespace kx::twb::rx {

inline constexpr const char* buildIdentifier = "CVERSION_ID (PRIVATE_BUILD)";

std::string systemDescription();
std::string errorText(int code);

// A callback, as messages show it.
template <typename Function>
Hex addressOf(Function* function) {
  return Hex(reinterpret_cast<std::uintptr_t>(function));
}

void print_rx_instance(const VyrRxInstance& instance);
void print_rx_instance_failure(const VyrRxInstance& instance) noexcept;

// Before the parameters are checked, and once the topic is made.
void print_rx_topic_params(const vyrRxTopicParameters& parameters, Logger logger);
void printCreatedTopic(const vyrRxTopic& topic, Logger logger);

}  // namespace kx::twb::rx
