// What the library narrow_registration exports under the name narrowRegistration.
#pragma once

#include <cstdint>

struct NarrowRegistration {
  struct Xid {
    std::int32_t format, globalLength, branchLength;
    char data[128];
  };

  Xid xid;
  int answer;
  int unregistered;
};
