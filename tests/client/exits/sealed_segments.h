// A queue manager's ends of the sample exits, which scramble a segment and put a seal behind it.
#pragma once

#include "tests/queuemanager/fault.h"

inline void scramble(standin::Bytes& segment) {
  for (std::size_t i = 28; i < segment.size(); ++i) segment[i] ^= 0x5A;
}

inline void unseal(standin::Bytes& segment) {
  segment.resize(segment.size() - 4);
  scramble(segment);
}

inline void seal(standin::Bytes& segment) {
  scramble(segment);
  segment.insert(segment.end(), {'s', 'e', 'a', 'l'});
}
