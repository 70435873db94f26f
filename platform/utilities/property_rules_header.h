// Properties in a rules-and-formatting header in front of message data: for queue managers that take them in
// no other way, and for applications that handle them as data.
//
// The header keeps what the descriptor said of the data, so that its removal restores that.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <string_view>

#include "platform/utilities/message_headers.h"
#include "platform/utilities/property_block.h"

namespace kx {

inline std::size_t rulesHeaderLength(std::string_view entries) {
  return sizeof(MessageHeader) + entries.size();
}
// Writes a header with these properties, and has the descriptor name it.
void writeRulesHeader(char* place, std::string_view entries, KXMD* descriptor);

// Adds the properties of all headers that the data begin with. *form is what the descriptor says of the data;
// afterwards it tells what lies behind *length bytes of headers. A header that is not understood stays with
// the data. Fails only when memory runs out.
ResultCode readRulesHeaders(std::string_view data, DataForm* form, PropertyArea* properties,
                            std::size_t* length);

}  // namespace kx
