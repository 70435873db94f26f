// What a hostile partner makes of its replies.
#pragma once

#include <cstddef>
#include <limits>
#include <map>
#include <span>

#include "tests/queuemanager/fault.h"

constexpr std::size_t everything = std::numeric_limits<std::size_t>::max();

struct ReplyDamage {
  const char* name;
  // Tells how many bytes at the end of the reply are lost, or that no reply is left.
  std::size_t (*doTo)(standin::Bytes& reply);
  bool lies = false;  // the reply is made with wrong numbers, too
};

std::span<const ReplyDamage> replyDamages();

// Any counts, lengths and offsets. Those that are too long come with as much as they promise.
std::map<standin::Field, std::int32_t> wrongNumbers();
