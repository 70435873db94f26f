// The connection over which commands go to a queue manager.
#pragma once

#include <cstdint>

#include "lib/kxsc/pcf/command_context.h"

namespace kx {

constexpr std::uint32_t messageNotConnected = 0x20009508;

// Both give the verb's reason. From the connect on, the end of the connection is told as soon as it is known,
// from another thread: the context must last until the disconnect has returned.
std::int32_t uscConnect(CommandServerContext* context);
std::int32_t uscDisconnect(CommandServerContext* context);

void reportFailedConnect(CommandServerContext* context, std::int32_t reason);

// Ends what it has opened, whichever way its scope is left.
class CommandConnection {
 public:
  explicit CommandConnection(CommandServerContext* context) : context_(context) {}
  ~CommandConnection() {
    if (isOpen_) uscDisconnect(context_);
  }
  CommandConnection(const CommandConnection&) = delete;
  CommandConnection& operator=(const CommandConnection&) = delete;

  // A connection that the thread has already is the application's, and is not opened.
  std::int32_t open();
  bool isOpen() const { return isOpen_; }
  void keep() { isOpen_ = false; }

 private:
  CommandServerContext* context_;
  bool isOpen_ = false;
};

}  // namespace kx
