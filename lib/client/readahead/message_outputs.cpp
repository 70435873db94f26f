/*
 * Turns a message of a proxy queue into what the application gets to see: the output fields of its
 * get options, and its properties, which go to a message handle or into a header in front of the
 * data. placeOfMulticastProperties chooses the place; giveToHandle and withPropertiesInFront then
 * serve the two places. The header goes into a new copy, so the queued message keeps its data and
 * descriptor.
 */
#include "lib/client/readahead/message_outputs.h"

#include <cstring>
#include <new>

#include "lib/client/properties/message_properties.h"
#include "platform/utilities/property_rules_header.h"

namespace kx {
namespace {

std::string_view propertiesOf(const ProxyMessage& message) {
  // A message without properties has an empty block. This test also keeps subspan within its
  // bounds.
  if (message.MsgProps.size() < propertyPartHeaderLength + propertyBlockHeaderLength) return {};
  const std::span block = message.MsgProps.subspan(propertyPartHeaderLength);
  return propertyEntries(block.data(), static_cast<std::uint32_t>(block.size()));
}

}  // namespace

void describeInOptions(const ProxyMessage& message, std::int32_t returnedLength, KXGMO* gmo) {
  const auto letter = [&](std::uint16_t bit, char value, char otherwise = ' ') {
    return (message.Status & bit) != 0 ? value : otherwise;
  };
  std::memcpy(gmo->ResolvedQName, message.ResolvedQName, sizeof gmo->ResolvedQName);
  // The last-in-group bit wins: with both bits, 0x30, the field is KXGS_LAST_IN_GROUP, with 0x10
  // alone KXGS_IN_GROUP, with neither a blank. The segment bits below work alike.
  gmo->GroupStatus = letter(messageLastInGroup, KXGS_LAST_IN_GROUP, letter(messageInGroup, KXGS_IN_GROUP));
  gmo->SegmentStatus =
      letter(messageIsLastSegment, KXSS_LAST_SEGMENT, letter(messageIsSegment, KXSS_SEGMENT));
  gmo->Segmentation = letter(messageAllowsSegmentation, KXSEG_ALLOWED);
  gmo->Reserved1 = ' ';
  std::memcpy(gmo->MsgToken, message.MsgToken, sizeof gmo->MsgToken);
  gmo->ReturnedLength = returnedLength;
}

PropertiesGo placeOfMulticastProperties(const KXGMO& gmo, const ProxyMessage& message) {
  if ((gmo.Options & KXGMO_NO_PROPERTIES) != 0) return PropertiesGo::nowhere;
  if ((gmo.Options & KXGMO_PROPERTIES_IN_HANDLE) != 0) return PropertiesGo::toHandle;
  // A handle alone is enough to choose the handle, unless the options force the header.
  if ((gmo.Options & KXGMO_PROPERTIES_FORCE_RFH2) == 0 && messageHandleOf(gmo) != KXHMSG_NONE)
    return PropertiesGo::toHandle;
  return propertiesOf(message).empty() ? PropertiesGo::nowhere : PropertiesGo::beforeData;
}

void giveToHandle(RKXC* connection, const ProxyMessage& message, KXHMSG handle, std::int32_t* compCode,
                  std::int32_t* reason) {
  if (handle == KXHMSG_NONE) return;
  // The handle is reset even without properties, or those of an earlier message would remain in
  // it.
  if (message.MsgProps.empty())
    rmpResetGetHandle(connection, handle, &message.MsgDescriptor, nullptr, compCode, reason);
  else
    rmpSetReceivedProps(connection, message.MsgProps, handle, &message.MsgDescriptor, nullptr, compCode,
                        reason);
}

MessageWithHeader withPropertiesInFront(const ProxyMessage& message) {
  const std::string_view entries = propertiesOf(message);
  const std::size_t headerLength = rulesHeaderLength(entries);
  const auto dataLength = static_cast<std::size_t>(message.MsgLength);
  MessageWithHeader made{std::unique_ptr<char[]>(new (std::nothrow) char[headerLength + dataLength]),
                         static_cast<std::int32_t>(headerLength + dataLength), message.MsgDescriptor};
  // Length and Descriptor are filled in even when storage is short, so only Data tells of the
  // failure.
  if (made.Data == nullptr) return made;
  writeRulesHeader(made.Data.get(), entries, &made.Descriptor);
  std::memcpy(made.Data.get() + headerLength, message.Data, dataLength);
  return made;
}

}  // namespace kx
