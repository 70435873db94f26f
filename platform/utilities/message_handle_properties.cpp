#include "platform/utilities/message_handle_properties.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "platform/common/code_pages.h"
#include "platform/utilities/message_data_conversion.h"
#include "platform/utilities/message_handles.h"
#include "platform/utilities/property_rules_header.h"
#include "platform/utilities/property_values.h"
#include "platform/utilities/variable_strings.h"

namespace kx {
namespace {

void fail(std::int32_t failure, std::int32_t* compCode, std::int32_t* reason) {
  *compCode = KXCC_FAILED;
  *reason = failure;
}

// Fills in the name in the character set that the application asks for, or in UTF-8 when it has no place
// there. False when the buffer is too small; the length is filled in all the same.
bool returnName(KXIMPO* options, std::string_view name) {
  KXCHARV& returned = options->ReturnedName;
  char* buffer = stringAddress(options, returned);
  const std::size_t room = buffer ? std::max(0, returned.BufferSize) : 0;
  const std::int32_t asked = ccsidOrProcess(returned.CodedCharSetId);
  for (const std::int32_t ccsid : {asked, KXCCSID_UTF8}) {
    std::size_t length = room;
    const ResultCode code =
        convertText(KXCCSID_UTF8, {}, ccsid, {}, name.data(), name.size(), buffer, &length);
    if (code != rcOk && code != rcOutputTooSmall) continue;
    returned.StringLength = static_cast<std::int32_t>(length);
    returned.CodedCharSetId = ccsid;
    return !buffer || code == rcOk;
  }
  return true;
}

// How many bytes of a value belong together, and are turned with its byte order.
std::size_t unitLength(std::int32_t type, std::int32_t ccsid) {
  if (type == KXTYPE_STRING) return isUtf16(ccsid) ? sizeof(char16_t) : 1;
  return static_cast<std::size_t>(std::max(propertyValueLength(type), 1));
}

}  // namespace

void zstSetMessageProperty(HandleContext* connection, KXHMSG handle, const KXSMPO* options,
                           std::string_view name, const KXPD* descriptor, std::int32_t type,
                           std::int32_t valueLength, std::int32_t valueCcsid, const void* value,
                           std::int32_t* compCode, std::int32_t* reason) {
  const MessageHandleHold hold = zstAcquireMessageHandle(handle, connection, compCode, reason);
  if (!hold) return;

  std::string turned;
  Property property{.Name = name, .Type = type};
  property.Value = {static_cast<const char*>(value), static_cast<std::size_t>(valueLength)};
  if (type == KXTYPE_STRING) property.Ccsid = valueCcsid;
  if (const std::size_t unit = unitLength(type, valueCcsid);
      unit > 1 && !isNativeEncoding(options->ValueEncoding)) {
    turned = property.Value;
    for (auto place = turned.begin(); turned.end() - place >= static_cast<std::ptrdiff_t>(unit);
         place += unit)
      std::reverse(place, place + unit);
    property.Value = turned;
  }
  if (descriptor) property.Descriptor = *descriptor;
  if (setProperty(&hold->Properties, property) != rcOk) fail(KXRC_STORAGE_SHORTAGE, compCode, reason);
}

void zstInquireMessageProperty(HandleContext* connection, KXHMSG handle, KXIMPO* options,
                               std::string_view name, KXPD* descriptor, std::int32_t* type,
                               std::int32_t bufferLength, std::int32_t requestedCcsid, void* value,
                               std::int32_t* dataLength, std::int32_t* compCode, std::int32_t* reason) {
  const MessageHandleHold hold = zstAcquireMessageHandle(handle, connection, compCode, reason);
  if (!hold) return;

  const std::string_view entries = propertyEntries(hold->Properties);
  std::size_t position = options->Options & KXIMPO_NEXT ? hold->Properties.NextInquiry : 0;
  Property property;
  do {
    if (!readProperty(entries, &position, &property)) return fail(KXRC_PROPERTY_NOT_FOUND, compCode, reason);
  } while (name != anyPropertyName && name != property.Name);
  if (!returnName(options, property.Name)) return fail(KXRC_PROPERTY_NAME_TOO_BIG, compCode, reason);

  options->ReturnedEncoding = KXENC_NATIVE;
  std::string converted;
  if (options->Options & KXIMPO_CONVERT_VALUE) {
    if (convertPropertyValue(property, *type, requestedCcsid, options->RequestedEncoding, &converted)) {
      property.Type = *type;
      property.Value = converted;
      property.Ccsid = *type == KXTYPE_STRING ? requestedCcsid : 0;
      options->ReturnedEncoding = options->RequestedEncoding;
    } else {
      *compCode = KXCC_WARNING;
      *reason = KXRC_NOT_CONVERTED;
    }
  }
  *type = property.Type;
  *dataLength = static_cast<std::int32_t>(property.Value.size());
  options->ReturnedCCSID = property.Ccsid;
  if (descriptor) *descriptor = property.Descriptor;
  if (*dataLength > bufferLength) return fail(KXRC_TRUNCATED_NOT_ACCEPTED, compCode, reason);
  std::ranges::copy(property.Value, static_cast<char*>(value));
  hold->Properties.NextInquiry = static_cast<std::uint32_t>(position);
}

void zstDeleteMessageProperty(HandleContext* connection, KXHMSG handle, std::string_view name,
                              std::int32_t* compCode, std::int32_t* reason) {
  const MessageHandleHold hold = zstAcquireMessageHandle(handle, connection, compCode, reason);
  if (!hold) return;
  if (!removeProperty(&hold->Properties, name)) fail(KXRC_PROPERTY_NOT_FOUND, compCode, reason);
}

void zstKXRFH2ToProperties(HandleContext* connection, KXHMSG handle, const KXBMHO* options, KXMD* descriptor,
                           std::int32_t length, void* buffer, std::int32_t* dataLength,
                           std::int32_t* compCode, std::int32_t* reason) {
  const MessageHandleHold hold = zstAcquireMessageHandle(handle, connection, compCode, reason);
  if (!hold) return;

  zstResetMessageHandle(hold.get());
  auto* data = static_cast<char*>(buffer);
  DataForm form = DataForm::of(*descriptor);
  std::size_t headers = 0;
  if (readRulesHeaders({data, static_cast<std::size_t>(length)}, &form, &hold->Properties, &headers) !=
      rcOk) {
    zstResetMessageHandle(hold.get());
    return fail(KXRC_STORAGE_SHORTAGE, compCode, reason);
  }
  *dataLength = length;
  if (options->Options & KXBMHO_REMOVE_HEADER) {
    *dataLength -= static_cast<std::int32_t>(headers);
    std::memmove(data, data + headers, *dataLength);
    form.describe(descriptor);
  }
  storeDescriptor(hold.get(), *descriptor);
}

void zstPropertiesToKXRFH2(HandleContext* connection, KXHMSG handle, std::string_view name, KXMD* descriptor,
                           std::int32_t bufferLength, void* buffer, std::int32_t* dataLength,
                           std::int32_t* compCode, std::int32_t* reason) {
  const MessageHandleHold hold = zstAcquireMessageHandle(handle, connection, compCode, reason);
  if (!hold) return;

  std::string_view entries = propertyEntries(hold->Properties);
  if (name != anyPropertyName) entries = findPropertyEntry(entries, name);
  if (entries.empty()) return fail(KXRC_PROPERTY_NOT_FOUND, compCode, reason);
  *dataLength = static_cast<std::int32_t>(rulesHeaderLength(entries));
  if (*dataLength > bufferLength) return fail(KXRC_TRUNCATED_NOT_ACCEPTED, compCode, reason);
  writeRulesHeader(static_cast<char*>(buffer), entries, descriptor);
}

}  // namespace kx
