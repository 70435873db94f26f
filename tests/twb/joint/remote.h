// Transmitters and receivers in processes of their own: for shared memory, and to be paused or killed.
#pragma once

#include "tests/twb/harness/process.h"
#include "tests/twb/joint/series.h"

namespace joint {

// Each is ready when its constructor returns.

class RemoteReceiver : public Process {
 public:
  // A small socket buffer soon overflows while the process is paused.
  RemoteReceiver(const Host& host, const Road& road, int socketBufferKBytes = 4096);

  struct Account {
    std::size_t delivered = 0, lost = 0;
    bool wholeAndInOrder = false;
    std::size_t digest = 0;
  };
  // Once that many are delivered or told as lost.
  Account account(std::size_t messages);
  testing::AssertionResult gets(const Series& sent);
};

// Its topic is multicast, and its receivers give it up after two seconds of silence.
class RemoteTransmitter : public Process {
 public:
  explicit RemoteTransmitter(const Host& host, int reliability = VYR_RELIABLE);

  // The messages of `remoteMessage` from `first` to before `end`; returns when they are submitted.
  void submit(int first, int end);
};

// Alone in its packet; from number 100 on, some are small and some in pieces.
Bytes remoteMessage(int number);

}  // namespace joint
