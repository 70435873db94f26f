#include "lib/client/exits/security_exit.h"

#include <algorithm>

#include "lib/client/exits/channel_exits.h"
#include "lib/client/exits/exit_answers.h"
#include "lib/client/exits/exit_entries.h"
#include "lib/client/records/session_record.h"
#include "lib/wire/protocol.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

std::int32_t longestMessage(const RSES& session) {
  return static_cast<std::int32_t>(session.MaxSize - tshLength);
}

void callSecurityExit(ExitRun& run, SecurityExit* security, ExitData* data) {
  McaIdentity identity;
  rexSaveMcaIdentity(run.definition, &identity);
  callExit(run, security->Exit, data);
  rexReconcileMcaIdentity(identity, &run.definition);
  security->Called = true;
}

std::int32_t takeAnswer(const ExitRun& run, SecurityExit* security, const ExitData& returned,
                        SecurityTalk* talk) {
  const rexEXIT& exit = security->Exit;
  const std::int32_t response = run.parameters.ExitResponse;
  talk->speaks = response == KXXA_SEND || response == KXXA_SEND_AND_EXPECT_ANSWER;
  security->ReplyRequested = response == KXXA_SEND_AND_EXPECT_ANSWER;
  if (response == KXXA_CONTINUE) return 0;
  if (response == KXXA_END_CHANNEL || response == KXXA_CLOSE) return reportClosedByExit(run, exit);
  if (!talk->speaks) return reportBadAnswer(run, exit);

  if (const auto result = rexCheckDataLength(run, exit, returned); result != 0) return result;
  if (const auto result = rexCheckExitBuffer(run, exit); result != 0) return result;
  const char* data = usesExitBuffer(run) ? static_cast<const char*>(exit.ExitBuffer) : returned.buffer;
  talk->answer = {data, static_cast<std::size_t>(returned.length)};
  return 0;
}

}  // namespace

void hear(SecurityTalk* talk, std::string_view message, std::uint32_t room) {
  talk->buffer.resize(std::max<std::size_t>(message.size(), room));
  std::ranges::copy(message, talk->buffer.begin());
  talk->heard = static_cast<std::uint32_t>(message.size());
}

std::int32_t askSecurityExit(Work* work, std::int32_t reason, SecurityTalk* talk) {
  RSES* session = work->pSess;
  SecurityExit* security = securityExitOf(session);
  ExitRun run(work, securityKind, reason);
  run.parameters.MaxSegmentLength = longestMessage(*session);
  run.parameters.TlsIssuerNamePtr = session->PartnerIssuerName;
  run.parameters.TlsIssuerNameLength = static_cast<std::int32_t>(session->PartnerIssuerNameLength);

  ExitData data{talk->buffer.data(), static_cast<std::int32_t>(talk->buffer.size()),
                static_cast<std::int32_t>(talk->heard)};
  callSecurityExit(run, security, &data);
  endRun(run);
  if (const auto result = rexCheckResponseFlags(run, security->Exit); result != 0) return result;
  std::ranges::copy(run.parameters.PartnerName, session->PartnerQMgrName);
  return takeAnswer(run, security, data, talk);
}

std::int32_t rexCallSecParmsExit(Work* work, const KXCSP** parameters, std::optional<MutexHold>* turn) {
  FunctionTrace trace(componentClient, exitsSecurityParameters);
  RSES* session = work->pSess;
  const RSES* owner = session->PrimarySession != nullptr ? session->PrimarySession : session;
  SecurityExit& security = owner->Exits->Security;
  turn->emplace(owner->Exits->SecurityExitMutex);
  ExitRun run(work, securityKind, KXXR_SECURITY_PARAMETERS);
  run.parameters.MaxSegmentLength = longestMessage(*session);
  run.parameters.SecurityParmsPtr = const_cast<KXCSP*>(*parameters);
  ExitData none;
  callSecurityExit(run, &security, &none);
  endRun(run);

  switch (run.parameters.ExitResponse) {
    case KXXA_CONTINUE:
      if (run.parameters.SecurityParmsPtr != nullptr) *parameters = run.parameters.SecurityParmsPtr;
      return 0;
    case KXXA_END_CHANNEL:
    case KXXA_CLOSE:
      session->Flags |= sessionEndedByExit;
      return trace.result(reportClosedByExit(run, security.Exit));
    default: return trace.result(reportBadAnswer(run, security.Exit));
  }
}

}  // namespace kx
