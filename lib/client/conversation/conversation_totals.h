// What the conversations of the process have in common.
#pragma once

#include <kxclient/kxi.h>

#include <cstdint>
#include <mutex>

#include "lib/client/records/conversation_block.h"

namespace kx {

using TransportEndRoutine = std::int32_t (*)(Work*);
using SecureEndRoutine = std::int32_t (*)(Work*, std::int32_t* unloaded);

struct ConversationTotals {
  std::int32_t ConversationCount = 0;
  std::int32_t SslConversationCount = 0;
  // What the process's TLS environment was set up with. Blocks of the common services' memory: the options,
  // the array of their records, and the user name of each record.
  KXSCO* SavedSslOptions = nullptr;
  TransportEndRoutine TransportEndHook = nullptr;
  SecureEndRoutine SecureEndHook = nullptr;
  BlockingReceiveSettings BlockingReceive;  // of the last conversation over TCP/IP, for all of them
};

// The mutex guards the totals and the set of live conversations. Under it wait for nothing but the TLS
// layer's own mutex.
extern constinit std::mutex ConversationCountMutex;
extern constinit ConversationTotals conversationTotals;

// With the mutex held.
void cccFreeSavedSslOptions();

// The conversations that cccFreeMem may touch. Those that share a socket enter and leave one by one, but
// count as one. False without storage.
bool enterConversation(const CONV* conversation);
void leaveConversation(const CONV* conversation);

// Ends TLS, then the transport.
std::int32_t closeTransport(Work* work, CONV* conversation, std::uint32_t options);
// The process's last conversation ends its transports. Without a conversation under TLS, the TLS environment
// ends, too.
std::int32_t countOut(Work* work, const CONV* conversation);

}  // namespace kx
