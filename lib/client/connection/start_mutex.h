// The start mutex of a connection, for all but its dispatcher: who has it is between two turns.
#pragma once

#include "lib/client/records/connection_record.h"

namespace kx {

// The dispatcher lets a thread that waits here go before its next turn.
ResultCode rccTakeStartMutex(RKXC* connection);
void rccReleaseStartMutex(RKXC* connection);

// A callback's thread has the mutex already, and the reconnect thread stands in for its holder.
class StartMutexHold {
 public:
  StartMutexHold(const Work* work, RKXC* connection);
  ~StartMutexHold();
  StartMutexHold(const StartMutexHold&) = delete;
  StartMutexHold& operator=(const StartMutexHold&) = delete;

  bool isHeld() const { return result_ == rcOk; }

 private:
  RKXC* taken_ = nullptr;
  ResultCode result_ = rcOk;
};

// For a thread that takes one of its own connections down outside a verb: the hold once the callbacks have
// let go, with the start mutex for as long as it lasts. False while another verb holds the connection.
bool takeHoldBetweenTurns(Work* work, RKXC* connection);

}  // namespace kx
