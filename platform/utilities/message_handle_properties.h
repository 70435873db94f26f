// What the verbs for message properties do with a handle. Names are in UTF-8 here; the checks of the verbs'
// parameters convert them.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <string_view>

#include "platform/utilities/message_handle_context.h"

namespace kx {

constexpr std::string_view anyPropertyName = "%";

void zstSetMessageProperty(HandleContext* connection, KXHMSG handle, const KXSMPO* options,
                           std::string_view name, const KXPD* descriptor, std::int32_t type,
                           std::int32_t valueLength, std::int32_t valueCcsid, const void* value,
                           std::int32_t* compCode, std::int32_t* reason);

// A value longer than the buffer is not copied: 2, 2080 with its length. A value that cannot be converted as
// the options ask comes as it is, with 1, 2119.
void zstInquireMessageProperty(HandleContext* connection, KXHMSG handle, KXIMPO* options,
                               std::string_view name, KXPD* descriptor, std::int32_t* type,
                               std::int32_t bufferLength, std::int32_t requestedCcsid, void* value,
                               std::int32_t* dataLength, std::int32_t* compCode, std::int32_t* reason);

void zstDeleteMessageProperty(HandleContext* connection, KXHMSG handle, std::string_view name,
                              std::int32_t* compCode, std::int32_t* reason);

// The handle gets the descriptor and the properties in front of the data, in place of those it had.
void zstKXRFH2ToProperties(HandleContext* connection, KXHMSG handle, const KXBMHO* options, KXMD* descriptor,
                           std::int32_t length, void* buffer, std::int32_t* dataLength,
                           std::int32_t* compCode, std::int32_t* reason);

// A header with the properties of that name, to stand in front of data that the descriptor describes.
void zstPropertiesToKXRFH2(HandleContext* connection, KXHMSG handle, std::string_view name, KXMD* descriptor,
                           std::int32_t bufferLength, void* buffer, std::int32_t* dataLength,
                           std::int32_t* compCode, std::int32_t* reason);

}  // namespace kx
