// The time service that the multicast library knows as "libdwt". Here a group's clock is the system's, as
// good as the machine's own synchronisation keeps it.
#pragma once

#include <cstdint>

namespace kx {

inline constexpr char groupClockLibraryName[] = "libdwt";

// Any other result is a failure.
inline constexpr int groupClockOk = 0;
inline constexpr int groupClockUnsynchronised = -1;  // the time is given all the same

// Since 1970.
struct GroupClockTime {
  std::int64_t seconds;
  std::int32_t nanoseconds;
};

// Null is the default cluster. All clusters have the same clock.
int OpenDWT(const char* cluster, void** clock);
int CloseDWT(void* clock);
int ReadDWTx(GroupClockTime* time, void* clock);
const char* GetDWTerrstr(int result);

}  // namespace kx
