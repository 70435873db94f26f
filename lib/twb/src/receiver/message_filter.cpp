/*
 * Decides which messages of a packet a topic wants: first by the brisklane mode, then by the
 * topic's selector over the message's properties. markWantedMessages does this for a stored packet
 * while it holds the topic's filters, and parse_props for a single message; the verdict is left in
 * the record. get_msg_properties decodes the same properties again from a delivered message.
 * Decoded names and byte values point into the message, so they last no longer than its buffer.
 */
#include "lib/twb/src/receiver/message_filter.h"

#include "lib/twb/src/cluster/selector/selector.h"
#include "lib/twb/src/receiver/messages.h"

namespace kx::twb::rx {
namespace {

constexpr std::size_t dumpedBytes = 100, longestDump = 255;

bool passesBrisklane(vyrRxTopic& topic, int mode, const MessageParts& parts, std::uint64_t now) {
  switch (mode) {
    case VYR_BKL_MODE_LABEL: return acceptsLabel(topic.labels, parts.label);
    case VYR_BKL_MODE_BITMAP: return acceptsBitmap(topic.bitmapTests, parts.flow);
    case VYR_BKL_MODE_NAME:
      // In this mode a message without a flow is refused without a lookup.
      return parts.hasFlow &&
             flow_filter_lookup(topic.flowFilter,
                                {reinterpret_cast<const char*>(parts.flow.data()), parts.flow.size()}, now);
    // An unknown mode filters nothing.
    default: return true;
  }
}

// False, and the record stays as it was, for an unknown type.
bool decodeProperty(const PropertyEntry& entry, vyrMessageProperty& record) {
  vyrMessageProperty property{};
  PacketReader value(entry.value);
  switch (entry.type) {
    case VYR_PROPERTY_INT32: property.value.int32 = static_cast<std::int32_t>(value.u32()); break;
    case VYR_PROPERTY_INT64: property.value.int64 = static_cast<std::int64_t>(value.u64()); break;
    case VYR_PROPERTY_DOUBLE: property.value.float64 = value.f64(); break;
    case VYR_PROPERTY_BYTES: property.value.bytes = entry.value.data(); break;
    default: return false;
  }
  property.header = {VYR_API_VERSION, VYR_STRUCT_MARKER};
  property.type = entry.type;
  property.value_length = static_cast<std::int32_t>(entry.value.size());
  // The name is not copied and gets no closing zero, so it must be read with name_length.
  property.name = reinterpret_cast<const char*>(entry.name.data());
  property.name_length = static_cast<std::int16_t>(entry.name.size());
  property.id = entry.id;
  property.type_code = entry.typeCode;
  record = property;
  return true;
}

void report_bad_property_type(Logger logger, int type, Bytes block) {
  if (!traceIsOn()) return;
  vyr_log(logger, message::badPropertyType, type);
  vyr_log(logger, message::badPropertyDump,
          dump_buffer("parse_props", block.data(), std::min(block.size(), dumpedBytes), longestDump));
}

// The reader has seen that the block holds as many entries as it says.
void extendProps(std::vector<vyrMessageProperty>& table, std::size_t count) {
  // The table belongs to the topic and never shrinks, which spares an allocation per message.
  if (table.size() < count) table.resize(count);
}

bool passesSelector(Logger logger, vyrRxTopic& topic, Bytes block) {
  PropertyWalk walk(block);
  extendProps(topic.propertyTable, walk.count());
  std::size_t count = 0;
  // An unknown type leaves its place to the next property: of three entries with the second
  // unknown, the first and third fill places 0 and 1. The selector sees just these two, not what
  // earlier messages left behind them.
  for (PropertyEntry entry; walk.next(entry);) {
    if (decodeProperty(entry, topic.propertyTable[count]))
      ++count;
    else
      report_bad_property_type(logger, entry.type, block);
  }
  return MsgSelEvaluate(*topic.selector, std::span(topic.propertyTable).first(count));
}

void describeBody(const MessageParts& parts, vyrMessage& record) {
  record.data = parts.data.data();
  record.length = static_cast<std::uint32_t>(parts.data.size());
  record.label = parts.label;
  record.header_length = parts.headerLength;
  record.order_info_length = record.ack_sqn = 0;
}

}  // namespace

bool parse_props(const VyrRxInstance& instance, vyrRxTopic& topic, MessageLayout layout,
                 const MessageParts& parts, vyrMessage& record) {
  // The selector runs only for a message that passed the brisklane test. A message whose layout
  // has no properties passes without it, even if the topic has a selector.
  record.selected =
      passesBrisklane(topic, layout.brisklaneMode, parts, instance.clock) &&
      (!layout.properties || !topic.selector || passesSelector(instance.logger, topic, parts.propertyBlock));
  if (record.selected == 0) return false;
  describeBody(parts, record);
  return true;
}

std::int32_t markWantedMessages(const VyrRxInstance& instance, vyrRxTopic& topic, vyrPacket& stored) {
  const MessageLayout layout{stored.stream_info->brisk_lane_mode,
                             stored.stream_info->msg_properties_enabled != 0};
  const auto filters = topic.holdFilters();
  std::int32_t wanted = 0;
  for (vyrMessage& record : std::span(stored.messages, stored.msg_count)) {
    // Takes back the header that describeBody split off, so a packet can be marked again: data at
    // offset 120 with a header of 20 and a length of 80 gives the 100 bytes from offset 100.
    const Bytes content(static_cast<const std::uint8_t*>(record.data) - record.header_length,
                        record.header_length + record.length);
    MessageParts parts;
    if (!readMessage(content, layout, parts)) {
      // A message that cannot be read is emptied and skipped, and the others are still judged.
      record.selected = 0;
      record.length = 0;
    } else if (parse_props(instance, topic, layout, parts, record)) {
      ++wanted;
    } else {
      describeBody(parts, record);
    }
  }
  return wanted;
}

std::int32_t get_msg_properties(const vyrMessage& delivered, std::span<vyrMessageProperty> records) {
  // The order information lies between header and data: with data at offset 130, 10 bytes of it
  // and a header of 20, the header begins at 100.
  const Bytes header(static_cast<const std::uint8_t*>(delivered.data) - delivered.order_info_length -
                         delivered.header_length,
                     delivered.header_length);
  PropertyWalk walk(propertyBlockOf(header, delivered.stream_info->brisk_lane_mode));
  std::size_t filled = 0, unknown = 0;
  for (PropertyEntry entry; filled < records.size() && walk.next(entry);)
    ++(decodeProperty(entry, records[filled]) ? filled : unknown);
  // May exceed the number of records filled: with five entries, the second unknown, and room for
  // three, three are filled and the result is 4. Entries after the last filled record are counted
  // without a look at their type.
  return static_cast<std::int32_t>(walk.count() - unknown);
}

}  // namespace kx::twb::rx
