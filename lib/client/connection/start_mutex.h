// The start mutex of a connection, for all but its dispatcher: who has it is between two turns.
#pragma once

#include <atomic>
#include <cstdint>

#include "lib/client/records/connection_record.h"

namespace kx {

// Milliseconds for which the thread waits for a connection that others use. They may be waiting for this very
// thread: for what a channel exit holds up, or for the connection whose callback it runs.
std::int32_t rccPatience(const Work* work);
inline std::atomic<std::int32_t> patienceOfCallbacks{60000};

// The dispatcher lets a thread that waits here go before its next turn. rcEventTimedOut when it waits in
// vain.
ResultCode rccTakeStartMutex(RKXC* connection, std::int32_t milliseconds);
void rccReleaseStartMutex(RKXC* connection);

// What a verb answers that did not get a mutex of its connection; 0 when it did.
std::int32_t reasonOfMutex(ResultCode result);

// A callback's thread has the mutex already, and the reconnect thread stands in for its holder.
class StartMutexHold {
 public:
  StartMutexHold(const Work* work, RKXC* connection);
  ~StartMutexHold();
  StartMutexHold(const StartMutexHold&) = delete;
  StartMutexHold& operator=(const StartMutexHold&) = delete;

  bool isHeld() const { return result_ == rcOk; }
  std::int32_t reason() const { return reasonOfMutex(result_); }

 private:
  RKXC* taken_ = nullptr;
  ResultCode result_ = rcOk;
};

// For a thread that takes one of its own connections down outside a verb: the hold once the callbacks have
// let go, with the start mutex for as long as it lasts. False while another verb holds the connection.
bool takeHoldBetweenTurns(Work* work, RKXC* connection);

}  // namespace kx
