// Telling the manager what a transmitter or receiver has created, closed or measured. A notification holds
// one of the node's slots until it is acknowledged.
#pragma once

#include "lib/twb/src/coordination/sending.h"

namespace kx::twb::cm {

// Who notifies.
struct twbCMNotifyContext {
  twbCMClientHandle handle;
  std::int32_t instance_handle = 0;
  std::string instance_name;
  Logger logger = nullptr;
};

// What has changed, and is to be uploaded again.
enum class ChangedConfiguration { ofInstance, ofTopic, ofTopicLatency };

// ---- Without any lock of the client. Each gives 0 or -1 ----

// 0 when the message is queued. What the manager's levels do not ask for is dropped silently.
int twbCMNotifyMessage(const twbCMNotifyContext& context, twbCMNotifyRecord record, MessageType type,
                       const char* operation);

int twbCMNotifyConfigStatChanged(const twbCMNotifyContext& context, ChangedConfiguration changed,
                                 const twbCMNotifyRecord& topic);

}  // namespace kx::twb::cm
