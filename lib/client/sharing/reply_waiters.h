// Requests whose answers find their way back by a number, beside the ordinary traffic of a member.
#pragma once

#include <cstdint>

#include "lib/client/sharing/received_segments.h"

namespace kx {

// Ordinary segments have request id 0. Ids of requests that somebody waits for are odd and begin with this
// one.
constexpr std::uint32_t firstRequestId = 3;

// One wait for the answer to one request. It stays with its member and serves one request after another.
struct ReplyWaiter {
  ReplyWaiter* Next = nullptr;
  bool InUse = false;
  std::uint32_t RequestId = 0;
  EventHandle Event = nullptr;  // posted when the reply is there, or the member broken
  char* Reply = nullptr;
  std::uint32_t ReplyLength = 0;
};

// A waiter with a request id of its own.
std::int32_t ccxAddWaiter(Work* work, CONV* member, ReplyWaiter** waiter);
// Hands a reply to whoever waits for it. Without a waiter it is dropped.
std::int32_t ccxWakeWaiter(CONV* member, std::uint32_t requestId, const ReceivedSegment& reply);

void wakeWaiters(CONV* member);
void freeWaiters(CONV* member);

}  // namespace kx
