/*
 * Measures and writes what stands before the data of a message, and copies the data itself.
 * measureContent has to run first: it checks the caller's tag and properties and stores their
 * lengths in MessageContent. writeContentHead then trusts those checks and uses the lengths to
 * decide which parts to write. MessageData::copyTo hands out the data afterwards, in pieces of any
 * length, and remembers where it stopped.
 */
#include "lib/twb/src/transmitter/message_content.h"

#include <algorithm>

#include "lib/twb/src/transmitter/messages.h"
#include "lib/twb/src/transmitter/topic.h"

namespace kx::twb::tx {
namespace {

// The bitmap's length travels in one byte, and with that byte the longest tag is 255 bytes.
constexpr std::int32_t longestBitmap = 254;
// The length shares a 16-bit field with a flag in encode_order_option, so it must leave the flag's
// bits free.
constexpr std::int32_t longestFlowName = 2000;

// As the log shows them.
enum NameFault {
  // Faults are negative because nameTagLength returns them in place of a length, and a valid
  // length is positive.
  nameWithoutBytes = -1,
  nameBeyondData = -2,
  nameAbsent = -3,
  nameNotInitialised = -4,
  nameTooShort = -5,
  nameTooLong = -6
};

// Negative, so that msg_props_size can return one in place of a length; 0 from faultOf means no
// fault. measureContent turns each of them into VYR_ERR_BAD_PROPERTY.
enum PropertyFault {
  propertyNotInitialised = -1,
  valueAbsent = -2,
  typeUnknown = -3,
  valueEmpty = -4,
  nameNeeded = -5,
  nameBytesAbsent = -6,
  idUnknown = -7,
  // Comes from msg_props_size and concerns the whole list; the others concern one property.
  tooManyProperties = -8,
};

// ---- Tag ----

// The tag's length, or a fault.
int nameTagLength(const vyrBKLName* name, std::int64_t dataLength) {
  if (name == nullptr) return nameAbsent;
  // The marker shows that the caller initialised the structure, so it is checked before any other
  // field is read.
  if (name->header.marker != VYR_STRUCT_MARKER) return nameNotInitialised;
  if (name->length < 1) return nameTooShort;
  if (name->length > longestFlowName) return nameTooLong;
  // A name inside the data costs 4 bytes, for its length and its position. It may end exactly
  // where the data ends: offset 90 and length 10 fit into 100 bytes, while offset 91 gives
  // nameBeyondData.
  if (name->offset >= 0) return name->offset + name->length > dataLength ? nameBeyondData : 4;
  // A name with a negative offset travels in the tag after its 2-byte length, so a name of 5 bytes
  // needs 7.
  return name->name == nullptr ? nameWithoutBytes : 2 + name->length;
}

// The message may be null, which is an error in each mode that needs a tag. After an error the tag
// length can't be used; in name mode it holds the fault.
int measureTag(const vyrTxTopic& topic, MessageContent& content) {
  const vyrTxMessage* message = content.message;
  content.tagMode = topic.given().brisk_lane_mode;
  switch (content.tagMode) {
    case VYR_BKL_MODE_LABEL:
      // sizeof does not evaluate its operand, so this holds for a null message too. The size must
      // match the 32 bits that encode_order_option writes.
      content.tagLength = sizeof *message->label;
      if (message != nullptr && message->label != nullptr) return 0;
      vyr_log(topic.logger(), says::labelMissing, topic.streamIdText);
      return VYR_ERR_BAD_PARAMETER;
    case VYR_BKL_MODE_BITMAP:
      if (message != nullptr && message->bitmap != nullptr && message->bitmap_length >= 1 &&
          message->bitmap_length <= longestBitmap) {
        content.tagLength = 1 + message->bitmap_length;
        return 0;
      }
      vyr_log(topic.logger(), says::bitmapMissing, topic.streamIdText);
      return VYR_ERR_BAD_PARAMETER;
    case VYR_BKL_MODE_NAME:
      content.tagLength = nameTagLength(message != nullptr ? message->name : nullptr, content.data.size());
      if (content.tagLength > 0) return 0;
      vyr_log(topic.logger(), says::nameNotValid, topic.streamIdText, content.tagLength);
      return content.tagLength == nameNotInitialised ? VYR_ERR_STRUCTURE_INIT : VYR_ERR_BAD_PARAMETER;
    // In other modes the tag length stays 0, and writeContentHead leaves the tag out.
    default: return 0;
  }
}

// Checks nothing itself. It runs only for a positive tag length, which means that measureTag has
// found the message and the label, bitmap or name in order.
void encode_order_option(PacketWriter& out, const MessageContent& content) {
  const vyrTxMessage& message = *content.message;
  if (content.tagMode == VYR_BKL_MODE_LABEL) {
    out.u32(*message.label);
  } else if (content.tagMode == VYR_BKL_MODE_BITMAP) {
    out.u8(static_cast<std::uint8_t>(message.bitmap_length));
    out.bytes(message.bitmap, static_cast<std::size_t>(message.bitmap_length));
  } else if (const vyrBKLName& name = *message.name; name.offset >= 0) {
    out.u16(static_cast<std::uint16_t>(name.length | nameInMessage));
    // The caller counts the offset from the start of the data, but the order information goes
    // before the data. Offset 10 with 8 bytes of order information is written as 18.
    out.u16(static_cast<std::uint16_t>(name.offset + std::ssize(content.order)));
  } else {
    out.u16(static_cast<std::uint16_t>(name.length | nameFollows));
    out.bytes(name.name, static_cast<std::size_t>(name.length));
  }
}

// ---- Properties ----

std::span<const vyrMessageProperty> listOf(const vyrMessageProperty* properties, std::int32_t count) {
  // A null pointer or a count below 1 gives an empty list, so callers need no check of their own.
  return {properties, properties != nullptr && count > 0 ? static_cast<std::size_t>(count) : 0};
}

// A negative name length counts as no name.
std::size_t nameLength(const vyrMessageProperty& property) {
  return static_cast<std::size_t>(std::max<int>(property.name_length, 0));
}

// Call it only after faultOf has passed the property: a negative value_length would turn into a
// huge size here.
std::size_t valueLength(const vyrMessageProperty& property) {
  return property.type == VYR_PROPERTY_BYTES   ? static_cast<std::size_t>(property.value_length)
         : property.type == VYR_PROPERTY_INT32 ? 4
                                               : 8;
}

// Must equal what writeProperty writes. Its fields besides name and value take 4+1+1+2+2+4 = 14
// bytes, which propertyFixedLength has to cover.
std::size_t entryLength(const vyrMessageProperty& property) {
  return propertyFixedLength + nameLength(property) + valueLength(property);
}

// Two ranges with both ends included: -100 and -149 belong, -99 and -150 do not.
bool isPredefined(int id) {
  return (id >= -149 && id <= -100) || (id >= -1499 && id <= -1000);
}

// The order matters: the marker is checked before the fields, and the type before the value that
// depends on it.
int faultOf(const vyrMessageProperty& property) {
  if (property.header.marker != VYR_STRUCT_MARKER) return propertyNotInitialised;
  if (property.type < VYR_PROPERTY_INT32 || property.type > VYR_PROPERTY_BYTES) return typeUnknown;
  if (property.type == VYR_PROPERTY_BYTES && property.value.bytes == nullptr) return valueAbsent;
  if (property.type == VYR_PROPERTY_BYTES && property.value_length < 1) return valueEmpty;
  // Identifier 0 means that the name alone identifies the property. With another identifier the
  // name is optional.
  if (property.id == 0 && (property.name_length < 1 || property.name == nullptr)) return nameNeeded;
  if (property.name_length > 0 && property.name == nullptr) return nameBytesAbsent;
  // Positive identifiers pass freely; negative ones must be predefined.
  return property.id < 0 && !isPredefined(property.id) ? idUnknown : 0;
}

void writeProperty(PacketWriter& out, const vyrMessageProperty& property) {
  out.u32(static_cast<std::uint32_t>(entryLength(property)));
  out.u8(static_cast<std::uint8_t>(property.type));
  out.u8(static_cast<std::uint8_t>(property.type_code));
  // A negative identifier travels as its 16-bit two's complement: -100 becomes 65436.
  out.u16(static_cast<std::uint16_t>(property.id));
  out.u16(static_cast<std::uint16_t>(nameLength(property)));
  out.bytes(property.name, nameLength(property));
  out.u32(static_cast<std::uint32_t>(valueLength(property)));
  switch (property.type) {
    case VYR_PROPERTY_INT32: return out.u32(static_cast<std::uint32_t>(property.value.int32));
    case VYR_PROPERTY_INT64: return out.u64(static_cast<std::uint64_t>(property.value.int64));
    case VYR_PROPERTY_DOUBLE: return out.f64(property.value.float64);
    // Only VYR_PROPERTY_BYTES gets here, since faultOf refuses unknown types.
    default: return out.bytes(property.value.bytes, valueLength(property));
  }
}

void encode_msg_props(PacketWriter& out, const MessageContent& content) {
  const vyrTxMessage* message = content.message;
  const auto properties =
      message != nullptr ? listOf(message->properties, message->property_count) : listOf(nullptr, 0);
  out.u32(static_cast<std::uint32_t>(content.propertiesLength));
  // Fits 16 bits because msg_props_size refuses a longer list.
  out.u16(static_cast<std::uint16_t>(properties.size()));
  out.u16(0);
  for (const vyrMessageProperty& property : properties) writeProperty(out, property);
}

}  // namespace

// The length must not exceed size(), because nothing here stops the walk at the last fragment.
// With fragments of 100 and 50 bytes, copying 120 takes the first and 20 bytes of the second; the
// next call goes on with the remaining 30.
void MessageData::copyTo(PacketWriter& out, std::int64_t length) {
  size_ -= length;
  for (auto left = static_cast<std::size_t>(length); left > 0;) {
    // Fetches the next fragment only when more bytes are needed, so the pointers are not read
    // beyond the last one. An empty fragment is passed over by another round.
    if (current_.empty())
      current_ = {static_cast<const std::uint8_t*>(*fragments_++), static_cast<std::size_t>(*lengths_++)};
    const std::size_t part = std::min(left, current_.size());
    out.bytes(current_.first(part));
    current_ = current_.subspan(part);
    left -= part;
  }
}

std::int64_t msg_props_size(const vyrMessageProperty* properties, std::int32_t count) {
  const auto list = listOf(properties, count);
  if (list.size() > UINT16_MAX) return tooManyProperties;
  std::size_t length = propertyBlockHeadLength;
  for (const vyrMessageProperty& property : list) {
    // The first fault ends the check, and no length is returned for the properties before it.
    if (const int fault = faultOf(property)) return fault;
    length += entryLength(property);
  }
  return static_cast<std::int64_t>(length);
}

int measureContent(const vyrTxTopic& topic, MessageContent& content) {
  // What the load balancer submits has its tag and properties already.
  if (topic.parent == nullptr) {
    if (const int error = measureTag(topic, content)) return error;
    if (topic.given().enable_msg_properties != 0) {
      const vyrTxMessage* message = content.message;
      // A message without properties, or no message at all, still gets a block with count 0 when
      // the topic has properties enabled.
      content.propertiesLength = message != nullptr
                                     ? msg_props_size(message->properties, message->property_count)
                                     : msg_props_size(nullptr, 0);
      if (content.propertiesLength < 0) return VYR_ERR_BAD_PROPERTY;
    }
  }
  // The limit holds for head and data together, also for messages from the load balancer.
  return content.size() > INT32_MAX ? VYR_ERR_BAD_PARAMETER : 0;
}

// The sequence of tag, properties and order information is the wire order. The data must follow
// directly, since the position in a name tag counts on that.
void writeContentHead(PacketWriter& out, const MessageContent& content) {
  if (content.tagLength > 0) encode_order_option(out, content);
  if (content.propertiesLength > 0) encode_msg_props(out, content);
  out.bytes(content.order);
}

}  // namespace kx::twb::tx
