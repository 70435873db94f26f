// An instant in calendar fields, and its ISO 8601 text.
#pragma once

#include <cstdint>
#include <string>

namespace kx::twb {

struct VyrDateTime {
  int year = 1970, month = 1, day = 1;
  int hour = 0, minute = 0, second = 0;
  std::int32_t nanoseconds = 0;
  int dayOfWeek = 4;    // 0 is Sunday
  int zoneMinutes = 0;  // east of Greenwich
  bool hasZone = false;
};

// To the millisecond.
VyrDateTime datetime_now_local();
// The record keeps its zone.
void datetime_set_time(VyrDateTime& time, std::int64_t nanosecondsSince1970);

enum class ZoneStyle {
  none = 0,
  withColonIfKnown = 1,  // "Z" or "+01:00"
  withColon = 2,
  digitsIfKnown = 3,  // "+0100"
  digits = 4,
};

// The precision's last two digits say how far the text goes: 1 year ... 6 second, 7 or 0 fraction; 8 to 11
// the time alone, from hour to fraction. Its hundreds give the fraction's digits: 0 three, 1 and 3 six, 2 and
// 4 nine. With useT a "T" stands before the time.
std::string datetime_format(const VyrDateTime& time, int precision, ZoneStyle zone, bool useT);

}  // namespace kx::twb
