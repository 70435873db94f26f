// What exits may answer. Each check gives 0 or exitFailed; what exactly was wrong is in the error log.
#pragma once

#include "lib/client/exits/exit_call.h"

namespace kx {

constexpr std::int32_t dataTooShort = 0x20009189;

std::int32_t rexCheckResponseFlags(const ExitRun& run, const rexEXIT& exit);
// For data that the exit returned.
std::int32_t rexCheckDataLength(const ExitRun& run, const rexEXIT& exit, const ExitData& data);
std::int32_t rexCheckExitBuffer(const ExitRun& run, const rexEXIT& exit);

// Writes the pending error to the log and puts the general one, which it gives, in its place.
std::int32_t reportExitFailure(const ExitRun& run, const rexEXIT& exit);
// The same with this error.
std::int32_t reportExitFailure(const ExitRun& run, const rexEXIT& exit, std::int32_t error,
                               std::int32_t number1, std::int32_t number2 = 0);
std::int32_t reportBadAnswer(const ExitRun& run, const rexEXIT& exit);
std::int32_t reportClosedByExit(const ExitRun& run, const rexEXIT& exit);

inline bool usesExitBuffer(const ExitRun& run) {
  return (run.parameters.ExitResponseFlags & KXXF_USE_EXIT_BUFFER) != 0;
}

}  // namespace kx
