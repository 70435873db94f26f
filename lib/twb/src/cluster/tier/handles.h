// How operations find a tier and its topics, and what all of them share.
#pragma once

#include <source_location>
#include <string_view>

#include "lib/twb/src/cluster/tier/messages.h"
#include "lib/twb/src/cluster/tier/records.h"
#include "lib/twb/src/foundation/api_mutex.h"
#include "lib/twb/src/foundation/operation.h"

namespace kx::twb::tier {

// The library only reads it. A tier stays until no operation and no callback of its topics can run.
extern std::array<std::atomic<PaxtTier*>, mostTiers> tierInstances;

// ---- Finding ----

enum class WhenStopping { refuse, accept };

// Null with error 150 or 151.
PaxtTier* paxt_check_instance(std::uint32_t tierIndex, WhenStopping stopping, int* error);

// False with error 152 unless the record stands in the tier's table.
bool checkTopicHandle(const PaxtTier& tier, const TierHold&, const PaxtReceiver& topic, int* error);
bool checkTopicHandle(const PaxtTier& tier, const TierHold&, const PaxtTransmitter& topic, int* error);

// Null when no entry in use has that name.
const TopicIdEntry* findTopicId(const PaxtTier& tier, const TierHold&, std::string_view topicName);
// Null when no member has that name.
Member* findMember(PaxtTier& tier, std::string_view name);

// ---- Locks ----

// The process-wide tier mutex. The second hold is false when the time ran out.
[[nodiscard]] ApiHold paxt_mutex_lock();
[[nodiscard]] ApiHold paxt_mutex_timed_lock(double seconds);

// Gives a lock up while it lives: for a callback or a sleep.
class Released {
 public:
  explicit Released(std::unique_lock<std::mutex>& hold) : hold_(hold) { hold_.unlock(); }
  ~Released() { hold_.lock(); }
  Released(const Released&) = delete;
  Released& operator=(const Released&) = delete;

 private:
  std::unique_lock<std::mutex>& hold_;
};

// ---- Time and log ----

// Of the monotonic clock, and never 0.
std::uint64_t nowMilli();

struct MessageAtLine {
  MessageAtLine(const LogMessage& given, std::source_location place = std::source_location::current())
      : message(given), line(place.line()) {}

  const LogMessage& message;
  std::uint_least32_t line;
};

// For the messages whose first argument is the caller's line, and whose last is the tier's index.
template <typename... Arguments>
void logStep(const PaxtTier& tier, MessageAtLine step, const Arguments&... arguments) {
  vyr_log(tier.logger, step.message, step.line, arguments..., tier.index);
}

// The event that a tier raises on one of its topics, and its text.
vyrEvent tierEvent(int type, std::string_view topicName);
inline constexpr std::size_t eventTextSize = 384;

}  // namespace kx::twb::tier
