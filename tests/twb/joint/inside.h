// What the joint runs need of a transmitter and no public operation does.
#pragma once

#include <cstdint>

#include "lib/twb/include/vyr.h"

namespace joint {

void setFirstSequence(std::int32_t instance, std::uint32_t sequence);
void setReliability(vyrTxTopicHandle topic, int reliability);
int addMbuDestination(vyrTxTopicHandle topic, const vyrTxDestination& destination, int* error);

// What a reader of the segment looks like that is frozen in the middle of a copy. It has the first lock.
class SegmentReaderLock {
 public:
  SegmentReaderLock();
  ~SegmentReaderLock();

 private:
  void* locks_;
};

}  // namespace joint
