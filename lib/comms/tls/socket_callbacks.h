// The toolkit's bytes travel over the conversation's TCP socket, through callbacks that run inside its calls.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"
#include "platform/toolkit/toolkit_interface.h"

namespace kx {

// One for each secure socket, and only the reader's. It holds no conversation and no work area: on a shared
// socket those that opened it may be gone.
struct cciSslCallbackData {
  std::uint32_t ReplayLength = 0;  // inbound: bytes that the receive buffer held before the handshake
  std::uint32_t ReplayOffset = 0;
  std::int32_t LastReceiveResult = 0;
};

// Stands round every toolkit call that may call back, and tells the callbacks on this thread whom they work
// for. While a socket is closed they neither wait nor report.
class ToolkitCallScope {
 public:
  enum class Kind { usual, closing };

  ToolkitCallScope(Work* work, CONV* conversation, Kind kind = Kind::usual);
  ~ToolkitCallScope();
  ToolkitCallScope(const ToolkitCallScope&) = delete;
  ToolkitCallScope& operator=(const ToolkitCallScope&) = delete;

  Work* const Caller;
  CONV* const Conversation;
  const bool Closing;

 private:
  const ToolkitCallScope* outer_;
};

extern const htv::IoCallbacks tcpIoCallbacks;
int cciSslSessionResetCallback(htv::Handle socket);

enum class ResetBy { thisEnd, partner };
// The accounting begins again, and the channel's status shows the reset.
void noteKeyReset(const Work* work, CONV* conversation, ResetBy by);

}  // namespace kx
