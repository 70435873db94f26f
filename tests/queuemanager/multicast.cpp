/*
 * Tells a client which multicast group serves a topic, and takes the statistics that come back.
 * multicastDefinitionOf picks the definition, writeMulticastPart puts the one kept in the handle
 * into a reply, and takeStatistics accepts runs for handles that have one. A client that has not
 * announced the capability gets neither definition nor part. Each run is checked item by item
 * against a fixed table before it reaches the journal.
 */
#include "tests/queuemanager/multicast.h"

#include <algorithm>

namespace standin {

namespace {

constexpr std::uint8_t MulticastCapability = 0x02;  // third capability flags of the initial data

struct MulticastPart {
  std::int32_t eyeCatcher = 0;
  std::int32_t version = 1;
  std::int32_t length = sizeof(MulticastPart);
  char statisticsKey[48] = {};
  char unusedTexts[64] = {};
  char group[264] = {};
  std::int32_t unusedAfterGroup = 0;
  std::int32_t port = 0;
  std::int32_t historyKilobytes = 0;
  std::int32_t ccsid = 0;
  std::int32_t encoding = 0;
  std::int32_t lateJoin = 0;
  std::int32_t heartbeatMilliseconds = 0;
  std::int32_t propertyControl = 0;
  std::int32_t unusedAfterControl[2] = {};
  std::int32_t statisticsInterval = 0;
};
// The struct is copied to the wire as it lies in memory, so its layout must not move. Its members
// are 4-byte numbers and texts whose lengths divide by 4, so there is no padding: 388 bytes up to
// unusedAfterGroup, then port at 392.
static_assert(sizeof(MulticastPart) == 432 && offsetof(MulticastPart, port) == 392);

// The headers of a run's items: the length of the value, and the item.
constexpr std::uint32_t PublisherItems[] = {0x40002, 0x40003, 0x40004, 0x40005, 0x80006, 0x80007, 0x80008,
                                            0x40009, 0x4000A, 0x4000B, 0x4000C, 0x4000D, 0x4000E, 0x4000F,
                                            0x40010, 0x40011, 0x40012, 0x40013, 0x40014, 0x40015, 0x40016,
                                            0x40017, 0x80018, 0x40019, 0x8001A, 0x8001B, 0x8001C};
// The order counts too, as takeRun compares item by item. In 0x80021 the upper half gives 8 bytes
// and the lower half item 0x21. The first entries of the two tables differ, which tells the kinds
// of run apart.
constexpr std::uint32_t SubscriptionItems[] = {
    0x40001, 0x40003, 0x40004, 0x40005, 0x4000A, 0x4001D, 0x4001E, 0x4001F, 0x40020, 0x80021,
    0x80022, 0x80023, 0x40024, 0x40025, 0x40026, 0x40027, 0x40028, 0x40029, 0x4002A, 0x4002B,
    0x4002C, 0x8002D, 0x8002E, 0x8002F, 0x80030, 0x80031, 0x80032, 0x80033, 0x80034};

bool readsMulticastParts(const Conversation& conversation) {
  return conversation.agreed.capabilities3 & MulticastCapability;
}

void writeDefinition(ReplyWriter& reply, const MulticastDefinition& definition) {
  MulticastPart part{.port = definition.port,
                     .historyKilobytes = definition.historyKilobytes,
                     .ccsid = definition.ccsid,
                     .encoding = definition.encoding,
                     .lateJoin = definition.lateJoin,
                     .heartbeatMilliseconds = definition.heartbeatMilliseconds,
                     .propertyControl = definition.propertyControl,
                     .statisticsInterval = definition.statisticsInterval};
  setText(part.statisticsKey, definition.statisticsKey);
  setText(part.group, definition.group);
  reply.bytes(&part, sizeof part);
}

// Takes a little-endian number off the front.
std::uint64_t takeNumber(std::span<const std::uint8_t>& items, std::size_t length) {
  expect(items.size() >= length, "a run of statistics ends too soon");
  std::uint64_t number = 0;
  // Fills the low bytes of a zeroed number, which is right on a little-endian host and for lengths
  // up to 8.
  std::memcpy(&number, items.data(), length);
  items = items.subspan(length);
  return number;
}

StatisticsRun takeRun(Conversation& conversation, std::span<const std::uint8_t>& items) {
  // A second view peeks at the first header and its value, the handle, without using them up. The
  // loop then reads them again from items, so the handle is stored as an item as well. An unknown
  // first header counts as a subscription and fails in the loop.
  std::span<const std::uint8_t> ahead = items;
  StatisticsRun run{.isPublisher = takeNumber(ahead, 4) == PublisherItems[0],
                    .handle = static_cast<std::int32_t>(takeNumber(ahead, 4))};
  using Headers = std::span<const std::uint32_t>;
  for (std::uint32_t header : run.isPublisher ? Headers(PublisherItems) : Headers(SubscriptionItems)) {
    expect(takeNumber(items, 4) == header, "a run of statistics has a wrong item");
    run.items[header & 0xFFFF] = takeNumber(items, header >> 16);
  }
  const Handle* handle = findHandle(conversation, run.handle);
  expect(handle && handle->multicast, "statistics come for no open multicast handle");
  expect(run.isPublisher == !handle->subscription, "statistics come for a handle of the other kind");
  run.topic = handle->topic;
  return run;
}

}  // namespace

const MulticastDefinition* multicastDefinitionOf(const Conversation& conversation, const std::string& topic) {
  if (!readsMulticastParts(conversation)) return nullptr;
  const MulticastDefinition* nearest = nullptr;
  for (const auto& [root, definition] : conversation.core.topics.multicastByRoot) {
    // The slash keeps "a/bc" from falling under the root "a/b". The last match wins, so a longer
    // root must come after a shorter one in multicastByRoot: for "a/b/c" the root "a/b" has to
    // follow "a".
    if (topic == root || topic.starts_with(root + "/")) nearest = &definition;
  }
  return nearest;
}

void writeMulticastPart(ReplyWriter& reply, const Conversation& conversation, const Handle& handle,
                        const Fault& fault) {
  if (!readsMulticastParts(conversation)) return;
  // A length from the fault goes before the definition of the handle and gives a part of zeros
  // with that stated length.
  std::int32_t length = numberOr(fault, Field::multicastLength, 0);
  bool present = length != 0;
  if (!present && handle.multicast) return writeDefinition(reply, *handle.multicast);
  reply.number(0);
  reply.number(present ? 1 : 0);  // version; 0: nothing follows
  if (!present) return;
  reply.number(length);
  // The three numbers above make up the first 12 bytes. A length of 100 adds 88 zeros, one below
  // 12 adds none, and one above 4096 adds 4084, whatever was stated.
  Bytes rest(static_cast<std::size_t>(std::clamp(length, 12, 4096) - 12));
  reply.bytes(rest.data(), rest.size());
}

void takeStatistics(Conversation& conversation, std::span<const std::uint8_t> segment) {
  expect(conversation.connected && conversation.socket.isShared(), "statistics come where there are none");
  expect(headerOf(segment).flags == FlagFirst, "a segment of statistics has wrong flags");
  for (auto items = segment.subspan(sizeof(SegmentHeader)); !items.empty();) {
    // Runs follow one another without a count. Each is journalled once it is complete, so those
    // ahead of a wrong one stay recorded.
    conversation.core.journal.statistics(takeRun(conversation, items));
  }
}

}  // namespace standin
