#include "lib/client/exits/exit_times.h"

#include <algorithm>
#include <limits>
#include <mutex>

#include "lib/client/records/channel_status_entry.h"
#include "lib/client/records/session_record.h"
#include "platform/common/host_services.h"

namespace kx {
namespace {

// Sessions on one socket share the status entry.
constinit std::mutex exitTimesMutex;

std::int64_t now() {
  std::int64_t time = 0;
  xcsQueryMTimeFn(&time);
  return time;
}

bool isDue(RSES* session) {
  const auto rate = session->MonitoringSampleRate;
  if (rate == 0 || session->ExitCalls.fetch_add(1) + 1 < rate) return false;
  session->ExitCalls = 0;
  return true;
}

// An average in which every new value has this share.
std::int32_t average(std::int32_t before, std::int64_t value, std::int64_t share) {
  if (before != 0) value = ((share - 1) * before + value) / share;
  return static_cast<std::int32_t>(std::min<std::int64_t>(value, std::numeric_limits<std::int32_t>::max()));
}

void record(const RSES& session, std::int64_t elapsed) {
  constexpr std::int64_t shortTermShare = 8;
  constexpr std::int64_t longTermShare = 64;
  const std::lock_guard lock(exitTimesMutex);
  ExitTimes& times = session.StatusEntry->Exits;
  times.ShortTerm = average(times.ShortTerm, elapsed, shortTermShare);
  times.LongTerm = average(times.LongTerm, elapsed, longTermShare);
  if (!session.StatisticsOn) return;
  times.Minimum = times.Count == 0 ? elapsed : std::min(times.Minimum, elapsed);
  times.Maximum = std::max(times.Maximum, elapsed);
  times.Sum += static_cast<double>(elapsed);
  ++times.Count;
}

}  // namespace

ExitTimeSample::ExitTimeSample(RSES* session) : session_(isDue(session) ? session : nullptr) {
  if (session_ != nullptr) start_ = now();
}

ExitTimeSample::~ExitTimeSample() {
  if (session_ != nullptr) record(*session_, std::max<std::int64_t>(now() - start_, 0));
}

}  // namespace kx
