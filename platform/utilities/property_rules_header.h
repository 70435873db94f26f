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

// A header with all properties of a block, in a buffer of the common services' memory that may be replaced by
// a larger one. Length 0 when there are no properties.
void zrfConvertAllPropertiesToKXRFH2(const void* properties, std::uint32_t propertiesLength,
                                     std::uint32_t* capacity, void** buffer, std::int32_t* headerLength,
                                     std::int32_t* compCode, std::int32_t* reason);

// Puts that header in front of the data. Changes nothing, with a code, when the buffer is too small.
ResultCode zrfInsertKXRFH2(KXMD* descriptor, std::int32_t capacity, void* buffer, std::int32_t* dataLength,
                           std::int32_t headerLength, const void* header);

}  // namespace kx
