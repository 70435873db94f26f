#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "tests/queuemanager/queues.h"

// What the queue manager keeps to send messages ahead.
namespace standin {

// Of one handle, from its first request for messages or the registration of a consumer on.
struct Stream {
  std::shared_ptr<Queue> queue;

  // The last request.
  bool isAsked = false;  // and not ended yet
  bool isOfConsumer = false;
  bool allowsOne = false;  // whatever is on its way
  bool wantsProperties = false;
  std::int32_t requestedBytes = 0;
  std::int32_t maxMessageLength = -1;
  std::int32_t options = 0;

  Selection selection;
  std::uint16_t selectionIndex = 0;
  std::int32_t descriptorVersion = 1;

  std::int64_t onItsWay = 0;  // bytes
  std::int32_t lastIndex = 0;
  bool hasPermit = false;

  bool hasConsumer = false;
  bool isSuspended = false;

  // What the client has heard.
  bool knowsName = false;
  bool knowsOfPause = false;
  bool knowsOfInhibition = false;
  bool wasInhibited = false;
  bool knowsOfQuiescing = false;
  int knownFailures = 0;
  std::optional<Notification> due;
};

// Of one conversation.
struct Consumption {
  bool isRunning = false;  // started and not suspended
  bool hasPermit = false;
  std::int32_t lastIndex = 0;
  std::int32_t lastServed = 0;      // the handles take turns
  std::set<std::int32_t> quiesced;  // closed here, while the client still drains them
};

}  // namespace standin
