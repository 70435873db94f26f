#pragma once

#include "tests/queuemanager/conversation.h"

// Messages that are sent ahead: what a client asks for, and what may go out.
namespace standin {

// Each throws a ProtocolError for a segment that is not laid out as it must be.
RequestForMessages readRequestForMessages(std::span<const std::uint8_t> segment);
ControlFlow readControlFlow(std::span<const std::uint8_t> segment);

void takeRequestForMessages(Conversation& conversation, std::span<const std::uint8_t> segment);
// When all that the check allows has gone out.
void endCheck(Conversation& conversation, const RequestForMessages& check);
void takeControlFlow(Conversation& conversation, const ControlFlow& flow);

void cancelStream(Conversation& conversation, std::int32_t handle, std::int32_t reason);

// Segments that nobody waits for, with what a test wants wrong with them.
struct Unasked {
  Bytes segments;
  Fault fault;
  std::int32_t handle;
};
// The next message or notification that may go out. A message has left its queue.
std::optional<Unasked> nextUnasked(Conversation& conversation);

}  // namespace standin
