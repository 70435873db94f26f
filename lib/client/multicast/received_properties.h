// The descriptor and the properties of a publication, made again from what has travelled with it.
#pragma once

#include <kxclient/kxi.h>

#include <string_view>

#include "lib/client/multicast/receiver_records.h"
#include "platform/common/code_pages.h"

namespace kx {

// The subscriber's side sets these two itself.
constexpr std::string_view nameOfTopicString = "KXTopicString";
constexpr std::string_view nameOfSubUserData = "KXSubUserData";

inline Property textProperty(std::string_view name, std::string_view text) {
  return {.Name = name, .Type = KXTYPE_STRING, .Value = text, .Ccsid = ccsidUtf8};
}

// With the topic's mutex. Fills the topic's property area, and changes the fields of the descriptor that have
// travelled. 0, or an internal code: nobody gets that message.
std::int32_t cumBuildReceivedProperties(cumTopic* topic, const vyrMessage& message, KXMD* descriptor,
                                        std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
