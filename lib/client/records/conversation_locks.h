// Mutexes and events of shared sockets. Failures go into the work area's error block, with the failing call.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

// receiveTimedOut when another thread holds it all the time.
std::int32_t takeMutex(Work* work, MutexHandle mutex, std::int32_t milliseconds = waitWithoutLimit);
std::int32_t releaseMutex(Work* work, MutexHandle mutex);
std::int32_t resetEvent(Work* work, EventHandle event);
// 0 also when the time has passed: the caller looks at the state that the event tells about.
std::int32_t waitForEvent(Work* work, EventHandle event, std::int32_t milliseconds);

// True on the thread that reads the primary conversation's socket.
bool isReceiveThread(const CONV* primary);

// The right to send on a shared socket, so that segments never mix.
class SenderTurn {
 public:
  // `resetsKeys` tells that the socket's secret keys are renewed. A reset that the receive thread carries out
  // then holds every other sender back, while its own part of the reset goes out.
  SenderTurn(Work* work, CONV* primary, bool resetsKeys, std::int32_t milliseconds = waitWithoutLimit);
  ~SenderTurn() { end(); }
  SenderTurn(const SenderTurn&) = delete;
  SenderTurn& operator=(const SenderTurn&) = delete;

  std::int32_t result() const { return result_; }
  std::int32_t end();

 private:
  Work* work_;
  MutexHandle held_[2]{};
  std::int32_t result_;
};

}  // namespace kx
