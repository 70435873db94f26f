// What gets and callbacks both tell the application about a message.
#pragma once

#include <cstdint>
#include <memory>

#include "lib/client/readahead/proxy_queue.h"

namespace kx {

// The output fields of get options of whole length.
void describeInOptions(const ProxyMessage& message, std::int32_t returnedLength, KXGMO* gmo);

enum class PropertiesGo { nowhere, toHandle, beforeData };

// For a multicast message. A queue manager has done with the properties what the options ask.
PropertiesGo placeOfMulticastProperties(const KXGMO& gmo, const ProxyMessage& message);
// Replaces what the handle holds. Only raises the outcome; with a failure the handle is none.
void giveToHandle(RKXC* connection, const ProxyMessage& message, KXHMSG handle, std::int32_t* compCode,
                  std::int32_t* reason);

// A copy of a message with its properties in a header in front of the data.
struct MessageWithHeader {
  std::unique_ptr<char[]> Data;  // none without storage
  std::int32_t Length = 0;
  KXMD Descriptor;
};

MessageWithHeader withPropertiesInFront(const ProxyMessage& message);

}  // namespace kx
