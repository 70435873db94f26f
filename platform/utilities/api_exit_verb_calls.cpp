/*
 * Runs what the loaded exits registered around one verb, in chain order before it and in reverse
 * after it, so that the exits nest. Before a verb, a failure or a suppressed call ends the round;
 * after one, the remaining exits still get their turn.
 */
#include "platform/utilities/api_exit_verb_calls.h"

#include "platform/utilities/api_exit_chain.h"

namespace kx {

std::int32_t runApiExits(ApiExitBlock* exits, std::int32_t phase, std::int32_t verb,
                         const CallVerbFunction& call, std::int32_t* compCode, std::int32_t* reason,
                         std::int32_t* suppress) {
  if (!exits->Chain) return 0;  // a disconnect unloaded the exits before its end
  const bool before = phase == KXAXPH_BEFORE;
  std::vector<LoadedApiExit>& loaded = exits->Chain->Exits;
  for (std::size_t turn = 0; turn < loaded.size(); ++turn) {
    // With three exits, turns 0, 1 and 2 reach exits 2, 1 and 0 after a verb.
    LoadedApiExit& exit = loaded[before ? turn : loaded.size() - 1 - turn];
    const KXEntryPoint function = exit.function(phase, verb);
    if (!function || exit.CalledNoMore) continue;

    const auto invoke = [&](KXAXP* parameters, KXAXC* context) { call(function, parameters, context); };
    const std::int32_t response = callApiExit({exits, &exit, phase}, verb, invoke, compCode, reason);
    // After a verb suppress is null, so the lines below must not be reached then.
    if (!before) continue;
    if (response == KXAXR_FAILED) return *reason;
    if (response == KXAXR_SUPPRESS_CALL) {
      *suppress = 1;
      return 0;
    }
  }
  return 0;
}

}  // namespace kx
