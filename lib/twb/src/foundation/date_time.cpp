/*
 * Turns a count of nanoseconds into calendar fields in a given zone, and the fields into text. The
 * zone has to be in the record before the time is set, because the instant is shifted by it and
 * then split as if it were UTC. The text is put together from seven ready pieces, of which the
 * precision picks a run, with the zone behind them.
 */
#include "lib/twb/src/foundation/date_time.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>

#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/foundation/text.h"

namespace kx::twb {
namespace {

constexpr std::int64_t nanosecondsInASecond = 1'000'000'000;

// Positions in the list of pieces, counted from 1 as the precision counts them.
constexpr int hourField = 4;
constexpr int fractionField = 7;

std::string fraction(const VyrDateTime& time, int hundreds) {
  if (hundreds < 0 || hundreds > 4) return {};
  const std::size_t digits = hundreds == 0 ? 3 : hundreds % 2 == 1 ? 6 : 9;
  // All nine digits are written and then cut, not rounded: 123,999,999 ns with three digits is
  // ".123".
  return formatted(".%09d", time.nanoseconds).substr(0, 1 + digits);
}

std::string zoneText(const VyrDateTime& time, ZoneStyle style) {
  const bool onlyIfKnown = style == ZoneStyle::withColonIfKnown || style == ZoneStyle::digitsIfKnown;
  if (style == ZoneStyle::none || (onlyIfKnown && !time.hasZone)) return {};
  const bool colon = style == ZoneStyle::withColonIfKnown || style == ZoneStyle::withColon;
  // Only the styles with a colon shorten a zero offset; those without write "+0000".
  if (colon && time.zoneMinutes == 0) return "Z";
  // The sign is written apart, so that -90 gives "-01:30" and -30 keeps its minus in "-00:30".
  const int minutes = std::abs(time.zoneMinutes);
  return formatted("%c%02d%s%02d", time.zoneMinutes < 0 ? '-' : '+', minutes / 60, colon ? ":" : "",
                   minutes % 60);
}

}  // namespace

VyrDateTime datetime_now_local() {
  const auto milliseconds = static_cast<std::int64_t>(vyr_time_ms_epoch());
  const std::time_t seconds = milliseconds / 1000;
  std::tm local{};
  // Serves only to find the offset in force at this instant. The fields themselves come from
  // datetime_set_time.
  localtime_r(&seconds, &local);
  VyrDateTime time{.zoneMinutes = static_cast<int>(local.tm_gmtoff / 60), .hasZone = true};
  datetime_set_time(time, milliseconds * 1'000'000);
  return time;
}

void datetime_set_time(VyrDateTime& time, std::int64_t nanosecondsSince1970) {
  auto [seconds, nanoseconds] = std::div(nanosecondsSince1970, nanosecondsInASecond);
  // The division rounds towards zero. For -1 ns it gives 0 and -1, which become second -1 and
  // 999,999,999 ns, the end of 1969 in UTC.
  if (nanoseconds < 0) {
    nanoseconds += nanosecondsInASecond;
    --seconds;
  }
  // With a zone of 60 minutes, instant 0 becomes 01:00. The weekday follows the shifted date too.
  const std::time_t inZone = seconds + time.zoneMinutes * 60L;
  std::tm fields{};
  gmtime_r(&inZone, &fields);
  time.year = fields.tm_year + 1900;
  time.month = fields.tm_mon + 1;
  time.day = fields.tm_mday;
  time.hour = fields.tm_hour;
  time.minute = fields.tm_min;
  time.second = fields.tm_sec;
  time.nanoseconds = static_cast<std::int32_t>(nanoseconds);
  time.dayOfWeek = fields.tm_wday;
}

std::string datetime_format(const VyrDateTime& time, int precision, ZoneStyle zone, bool useT) {
  // 107 means level 7 with six digits of fraction, and 0 means level 7 with three.
  const int level = precision % 100 > 0 ? precision % 100 : fractionField;
  const bool timeAlone = level > fractionField;
  const char* beforeTime = useT ? "T" : timeAlone ? "" : " ";
  // Each piece brings its own separator in front, so a run can stop after any of them.
  const std::string fields[] = {
      formatted("%04d", time.year),    formatted("-%02d", time.month),
      formatted("-%02d", time.day),    formatted("%s%02d", beforeTime, time.hour),
      formatted(":%02d", time.minute), formatted(":%02d", time.second),
      fraction(time, precision / 100),
  };

  // Levels 8 to 11 end at pieces 4 to 7: level 9 gives hour and minute.
  const int last = timeAlone ? std::min(level - 4, fractionField) : level;
  std::string text;
  for (int field = timeAlone ? hourField : 1; field <= last; ++field) text += fields[field - 1];
  return text + zoneText(time, zone);
}

}  // namespace kx::twb
