#pragma once

#include "tests/queuemanager/conversation.h"

// The segments of a message that is sent ahead, and of a notification.
namespace standin {

struct MessageAhead {
  std::shared_ptr<const Message> message;
  std::uint64_t number = NoMessage;
  std::int32_t backouts = 0;
  std::size_t length = 0;  // of the data that go
  std::int32_t reason = 0;
  std::int32_t index = 0;
  std::int32_t globalIndex = 0;
  std::uint16_t selectionIndex = 0;
  std::int32_t descriptorVersion = 1;
  std::string queueName = {};  // empty: as before
  bool withProperties = false;
  bool isLast = false;  // of its request
};

Bytes messageSegments(const Conversation& conversation, std::int32_t handle, const MessageAhead& ahead,
                      const Fault& fault);
Bytes notificationSegment(const Conversation& conversation, std::int32_t handle, Notification notification);

}  // namespace standin
