#include "lib/client/exits/exit_answers.h"

#include "lib/client/exits/channel_exits.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

constexpr std::int32_t wrongFlags = 0x20009182;
constexpr std::int32_t noExitBuffer = 0x20009184;
constexpr std::int32_t longerThanAgentBuffer = 0x20009196;
constexpr std::int32_t longerThanExitBuffer = 0x20009197;

std::int32_t allowedFlags(std::int32_t reason) {
  switch (reason) {
    case KXXR_DATA: return KXXF_USE_EXIT_BUFFER | KXXF_CONTINUE_CHAIN | KXXF_SUPPRESS_CHAIN;
    case KXXR_SECURITY_MESSAGE:
    case KXXR_INITIATE_SECURITY: return KXXF_USE_EXIT_BUFFER;
    default: return 0;
  }
}

}  // namespace

std::int32_t rexCheckResponseFlags(const ExitRun& run, const rexEXIT& exit) {
  constexpr std::int32_t bothChainFlags = KXXF_CONTINUE_CHAIN | KXXF_SUPPRESS_CHAIN;
  const std::int32_t flags = run.parameters.ExitResponseFlags;
  if ((flags & ~allowedFlags(run.reason)) == 0 && (flags & bothChainFlags) != bothChainFlags) return 0;
  return reportExitFailure(run, exit, wrongFlags, flags);
}

std::int32_t rexCheckDataLength(const ExitRun& run, const rexEXIT& exit, const ExitData& data) {
  if (data.length < 0) return reportExitFailure(run, exit, dataTooShort, data.length);
  const bool own = usesExitBuffer(run);
  const auto room = own ? exit.ExitBufferLength : data.room;
  if (data.length <= room) return 0;
  return reportExitFailure(run, exit, own ? longerThanExitBuffer : longerThanAgentBuffer, data.length, room);
}

std::int32_t rexCheckExitBuffer(const ExitRun& run, const rexEXIT& exit) {
  return !usesExitBuffer(run) || exit.ExitBuffer != nullptr ? 0
                                                            : reportExitFailure(run, exit, noExitBuffer, 0);
}

std::int32_t reportExitFailure(const ExitRun& run, const rexEXIT& exit) {
  rrxReportError(&run.work->Error);
  return rrxError2(
      &run.work->Error, exitFailed,
      {.number = {run.kind.Id, run.reason}, .text = {nameOf(exit), channelNameOf(run.work->pSess)}});
}

std::int32_t reportExitFailure(const ExitRun& run, const rexEXIT& exit, std::int32_t error,
                               std::int32_t number1, std::int32_t number2) {
  rrxError2(&run.work->Error, error, {.number = {number1, number2}, .text = {nameOf(exit)}});
  return reportExitFailure(run, exit);
}

std::int32_t reportBadAnswer(const ExitRun& run, const rexEXIT& exit) {
  return reportExitFailure(run, exit, exitAnswerNotAllowed, run.parameters.ExitResponse);
}

std::int32_t reportClosedByExit(const ExitRun& run, const rexEXIT& exit) {
  return rrxError2(&run.work->Error, closedByExit, {.text = {channelNameOf(run.work->pSess), nameOf(exit)}});
}

}  // namespace kx
