// The store's file: one record for each packet of a stream, and one for its end.
#pragma once

#include <chrono>
#include <optional>
#include <vector>

#include "tests/twb/harness/bytes.h"

namespace store {

using harness::Bytes;

struct StoredMessage {
  std::uint64_t number = 0;
  std::uint32_t label = 0;
  std::uint32_t headLength = 0;  // of the tag and the property block
  Bytes content{};               // these, and the data
};

struct Stream {
  Bytes id{};
  std::string topic{};
  std::string source{};
  std::uint16_t port = 0;
  std::uint8_t tagMode = 0;
  bool hasProperties = false;
};

struct Record {
  Stream stream{};
  std::int64_t time = 0;
  std::uint32_t packet = 0;
  // None at the end of a stream. Then a `packet` other than 0 is no end, but the stream's new reliability.
  std::vector<StoredMessage> messages{};
};

inline std::int64_t nanosecondsSince1970() {
  return std::chrono::nanoseconds(std::chrono::system_clock::now().time_since_epoch()).count();
}

inline Bytes counted(const Bytes& bytes) {
  return harness::u32(bytes.size()) + bytes;
}

inline Bytes encode(const Record& record) {
  using namespace harness;
  const Stream& stream = record.stream;
  Bytes bytes = stream.id + counted(stream.topic) + counted(stream.source) + u16(stream.port) +
                u8(stream.tagMode) + u8(stream.hasProperties) + u64(record.time) + u32(record.packet);
  for (const StoredMessage& message : record.messages)
    bytes += u64(message.number) + u32(message.label) + u32(message.headLength) + counted(message.content);
  return counted(bytes);
}

// Takes the first record off the bytes. Nothing while it is not whole.
inline std::optional<Record> takeRecord(std::string_view& bytes) {
  harness::Reader file(bytes);
  if (bytes.size() < 4) return std::nullopt;
  const std::size_t length = file.u32();
  if (file.rest().size() < length) return std::nullopt;
  harness::Reader in(file.take(length));
  bytes = file.rest();

  Record record{{in.bytes(8), in.bytes(in.u32()), in.bytes(in.u32()), in.u16(), in.u8(), in.u8() != 0},
                static_cast<std::int64_t>(in.u64()),
                in.u32()};
  while (!in.rest().empty()) record.messages.push_back({in.u64(), in.u32(), in.u32(), in.bytes(in.u32())});
  return record;
}

}  // namespace store
