#include "platform/groupclock/group_clock_service.h"

#include <sys/timex.h>

#include <ctime>

namespace kx {

int OpenDWT(const char*, void** clock) {
  *clock = nullptr;
  return groupClockOk;
}

int CloseDWT(void*) {
  return groupClockOk;
}

int ReadDWTx(GroupClockTime* time, void*) {
  timex onlyAsk{};
  const int state = adjtimex(&onlyAsk);
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  *time = {now.tv_sec, static_cast<std::int32_t>(now.tv_nsec)};
  return state >= 0 && state != TIME_ERROR ? groupClockOk : groupClockUnsynchronised;
}

const char* GetDWTerrstr(int result) {
  if (result == groupClockOk) return "No error";
  return result == groupClockUnsynchronised ? "The system clock is not synchronised" : "Unknown result";
}

}  // namespace kx
