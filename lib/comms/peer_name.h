#pragma once

#include <algorithm>
#include <string_view>

#include "lib/client/records/conversation_block.h"

namespace kx {

// The partner as the conversation shows it: filled up with blanks, then a terminator.
inline void setPeerName(CONV* conversation, std::string_view name) {
  char* const end = conversation->PeerName + partnerNameLength;
  std::fill(conversation->PeerName + name.copy(conversation->PeerName, partnerNameLength), end, ' ');
  *end = '\0';
}

}  // namespace kx
