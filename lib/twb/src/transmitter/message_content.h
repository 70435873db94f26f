// A submitted message as it travels: Brisklane tag, property block, order information, data.
#pragma once

#include <cstdint>
#include <span>

#include "lib/twb/include/vyr_transmitter.h"
#include "lib/twb/src/packets/packet_writer.h"

namespace kx::twb::tx {

struct vyrTxTopic;

// Bytes that lie in one place, or in the fragments of a vyrTxMessage. Copying uses them up.
class MessageData {
 public:
  explicit MessageData(Bytes whole) : current_(whole), size_(std::ssize(whole)) {}
  MessageData(const vyrTxMessage& message, std::int64_t size)
      : fragments_(message.fragments), lengths_(message.fragment_lengths), size_(size) {}

  // What is left.
  std::int64_t size() const { return size_; }
  void copyTo(PacketWriter& out, std::int64_t length);

 private:
  Bytes current_;
  const void* const* fragments_ = nullptr;
  const std::int32_t* lengths_ = nullptr;
  std::int64_t size_;
};

struct MessageContent {
  const vyrTxMessage* message;  // may be null
  MessageData data;
  Bytes order{};
  std::int32_t tagMode = VYR_BKL_MODE_DISABLED;
  std::int64_t tagLength = 0;
  std::int64_t propertiesLength = 0;

  std::int64_t headLength() const { return tagLength + propertiesLength + std::ssize(order); }
  std::int64_t size() const { return headLength() + data.size(); }
};

// Checks the tag and the properties that the topic wants, and fills in their lengths. 0 or an error code.
int measureContent(const vyrTxTopic& topic, MessageContent& content);
// All that stands before the data.
void writeContentHead(PacketWriter& out, const MessageContent& content);

// The length of the block, or a negative reason why it is refused.
std::int64_t msg_props_size(const vyrMessageProperty* properties, std::int32_t count);

}  // namespace kx::twb::tx
