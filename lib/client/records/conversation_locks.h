// Mutexes and events of shared sockets. Failures go into the work area's error block, with the failing call.
#pragma once

#include <cstdint>

#include "lib/client/records/conversation_block.h"

namespace kx {

std::int32_t takeMutex(Work* work, MutexHandle mutex);
std::int32_t releaseMutex(Work* work, MutexHandle mutex);
std::int32_t resetEvent(Work* work, EventHandle event);
// 0 also when the time has passed: the caller looks at the state that the event tells about.
std::int32_t waitForEvent(Work* work, EventHandle event, std::int32_t milliseconds);

// True on the thread that reads the primary conversation's socket.
bool isReceiveThread(const CONV* primary);

// Takes the SendMutex or the KeyResetMutex of the sender's socket: in the order of arrival, the socket's own
// segments first. receiveTimedOut when another sender is stuck for as long as the sender may wait.
std::int32_t takeSendersMutex(Work* work, const CONV* sender, MutexHandle mutex);

// The right to send on a shared socket, so that segments never mix.
class SenderTurn {
 public:
  // `resetsKeys` tells that the socket's secret keys are renewed. A reset that the receive thread carries out
  // then holds every other sender back, while its own part of the reset goes out.
  SenderTurn(Work* work, const CONV* sender, bool resetsKeys);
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
