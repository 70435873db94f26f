#include "tests/queuemanager/channel_exits.h"

namespace standin {

namespace {

Bytes through(const std::function<void(Bytes&)>& exit, std::span<const std::uint8_t> segment) {
  Bytes changed(segment.begin(), segment.end());
  exit(changed);
  std::uint32_t length = bigEndian(static_cast<std::uint32_t>(changed.size()));
  std::memcpy(changed.data() + offsetof(SegmentHeader, length), &length, sizeof length);
  return changed;
}

}  // namespace

std::span<const std::uint8_t> throughReceiveExit(Conversation& conversation,
                                                 std::span<const std::uint8_t> segment, Bytes& changed) {
  conversation.runsExits = conversation.runsExits || isVerb(headerOf(segment).type);
  const auto& exit = conversation.core.options.exits.receive;
  if (!exit || !conversation.runsExits) return segment;
  changed = through(exit, segment);
  return changed;
}

Bytes throughSendExit(const Conversation& conversation, Bytes segments) {
  const auto& exit = conversation.core.options.exits.send;
  if (!exit || !conversation.runsExits) return segments;
  Bytes out;
  for (std::span<const std::uint8_t> left = segments; !left.empty();) {
    std::size_t length = bigEndian(headerOf(left).length);
    Bytes segment = through(exit, left.first(length));
    out.insert(out.end(), segment.begin(), segment.end());
    left = left.subspan(length);
  }
  return out;
}

}  // namespace standin
