#pragma once

#include <deque>
#include <map>

#include "tests/queuemanager/compression.h"
#include "tests/queuemanager/heartbeats.h"
#include "tests/queuemanager/shared_socket.h"

// The road between a conversation and its socket: puts requests together, and sends replies with everything
// that a test wants wrong with them.
namespace standin {

struct PartialRequest {
  std::uint8_t type = 0;
  Bytes bytes = {};
  std::vector<std::size_t> cuts = {};
};

struct LateReply {
  Bytes bytes;
  Clock::time_point due;
  std::optional<std::size_t> breakOffAfter;
};

struct Dialogue {
  Heartbeats& heartbeats;
  std::uint32_t identifier;
  Conversation conversation;
  std::optional<SegmentCoder> coder = {};  // once the initial data are agreed

  // By request. Only a conversation on a shared socket has several at a time.
  std::map<std::uint32_t, PartialRequest> partialRequests = {};
  std::map<std::uint32_t, LateReply> lateReplies = {};
  Bytes replyAfterKeyReset = {};
  std::uint32_t waitingRequest = 0;  // that of the waiting get

  std::deque<LateReply> heldBack = {};  // a message sent ahead that comes late, and all behind it
};

void takeSegment(Dialogue& dialogue, std::uint32_t request, std::span<const std::uint8_t> segment);

void deliver(Dialogue& dialogue, std::uint32_t request, Bytes reply, const Fault& fault);

// When there is something to do though the client sends nothing, and doing it.
std::optional<Clock::time_point> nextTime(const Dialogue& dialogue);
void goOn(Dialogue& dialogue);

}  // namespace standin
