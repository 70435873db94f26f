#include "lib/client/exits/exit_call.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "lib/client/channels/channel_definition.h"
#include "lib/client/compression/segment_compression.h"
#include "lib/client/exits/channel_exits.h"
#include "lib/client/exits/exit_times.h"
#include "lib/client/records/channel_substate.h"
#include "platform/channel/communications_trace_buffer.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::int32_t identityOfChannel = 2;
constexpr std::uint8_t capabilityForExits = 0x01;  // the bit of RSES::CapabilityFlags1 that exits are told

bool hasOwnDefinition(const RSES& session) {
  return session.Exits != nullptr && session.Exits->OwnDefinition != nullptr;
}

// Also for the last calls, which come when the session has left its socket.
bool sharesSocket(const RSES& session) {
  return session.PrimarySession != nullptr || hasOwnDefinition(session);
}

ChannelDefinition* definitionOf(const RSES& session) {
  return hasOwnDefinition(session) ? session.Exits->OwnDefinition.get() : session.Definition;
}

std::unique_lock<std::mutex> lockDefinition(const RSES& session) {
  return session.Exits != nullptr ? std::unique_lock(session.Exits->DefinitionMutex)
                                  : std::unique_lock<std::mutex>();
}

void fillPartner(const RSES& session, KXCXP* parameters) {
  constexpr auto productLength = sizeof parameters->PartnerProduct;
  std::copy_n(session.PartnerProductId, productLength, parameters->PartnerProduct);
  std::copy_n(session.PartnerProductId + productLength, sizeof parameters->PartnerVersion,
              parameters->PartnerVersion);

  const bool initialises = parameters->ExitReason == KXXR_INITIALISE;
  const KXCD& cd = definitionOf(session)->Cd;
  if (cd.ChannelType == KXCHT_SERVER_CONNECTION && !initialises) {
    std::ranges::fill(parameters->PartnerName, '\0');
    std::ranges::copy(cd.RemoteUserIdentifier, parameters->PartnerName);
  } else if (session.PartnerQMgrName[0] == '\0' && initialises) {
    std::ranges::fill(parameters->PartnerName, ' ');
  } else {
    std::ranges::copy(session.PartnerQMgrName, parameters->PartnerName);
  }
}

void prepare(ExitRun& run, const rexEXIT& exit) {
  KXCXP& parameters = run.parameters;
  std::ranges::copy(exit.UserData, parameters.ExitData);
  std::ranges::copy(exit.UserArea, parameters.ExitUserArea);
  parameters.ExitResponse = KXXA_CONTINUE;
  parameters.ExitResponseFlags = 0;
  parameters.ExitSpace = exit.ExitSpace;
  if (run.kind.Name == nullptr) return;
  for (KXCD* cd : {&run.definition.Cd, &run.unchanged.Cd}) {
    std::ranges::copy(exit.Name, cd->*run.kind.Name);
    std::ranges::copy(exit.UserData, cd->*run.kind.UserData);
  }
}

// What security exits say to each other is secret.
void traceData(const ExitRun& run, const ExitData& data) {
  const auto length = std::min(data.length, data.room);  // whatever the exit says
  if (data.buffer == nullptr || length <= 0) return;
  char title[40];
  std::snprintf(title, sizeof title, "Data buffer (len=%u)", static_cast<unsigned>(data.length));
  if (run.kind.Id == KXXT_SECURITY) return xtr_FNC_text(componentClient, exitsCall, title);
  const std::int32_t limit = tracedDataLength();
  if (limit == 0) {
    xtr_FNC_text(componentClient, exitsCall, title);
    return xtr_FNC_text(componentClient, exitsCall, "< Data suppressed >");
  }
  const auto harmless = tracedLength(segmentSent, data.buffer, static_cast<std::uint32_t>(length));
  const auto shown = limit < 0 ? harmless : std::min(harmless, static_cast<std::uint32_t>(limit));
  xtr_FNC_data(componentClient, exitsCall, title, data.buffer, shown);
}

void traceCall(const ExitRun& run, const rexEXIT& exit, const ExitData& data, bool before) {
  if (!traceIsOn()) return;
  const bool defines = run.reason == KXXR_AUTO_DEFINITION;
  const char* title = before ? "Exit pre-call (input parameters)" : "Exit post-call (output parameters)";
  if (defines) title = before ? "CHAD rriExit pre-call" : "CHAD rriExit post-call";
  xtr_FNC_data(componentClient, exitsCall, title, &exit, sizeof exit);
  xtr_FNC_data(componentClient, exitsCall, defines ? "ExitParm block" : "KXCXP block", &run.parameters,
               sizeof run.parameters);
  traceChannelDefinition("rrxCHANNEL", run.definition.Cd);
  traceData(run, data);
}

// Connects are refused while an exit runs, except for the one that defines a channel. An exit may leave
// another session current.
class InsideExit {
 public:
  InsideExit(Work* work, std::int32_t reason)
      : work_(work), session_(work->pSess), exitCallFlags_(work->ExitCallFlags) {
    if (reason != KXXR_AUTO_DEFINITION) work_->ExitCallFlags |= workInChannelExit;
  }
  ~InsideExit() {
    work_->ExitCallFlags = exitCallFlags_;
    work_->pSess = session_;
  }
  InsideExit(const InsideExit&) = delete;
  InsideExit& operator=(const InsideExit&) = delete;

 private:
  Work* work_;
  RSES* session_;
  std::uint32_t exitCallFlags_;
};

void enter(ExitRun& run, rexEXIT& exit, ExitData* data) {
  const ChannelSubstate substate(run.work, run.kind.Substate);
  const ExitTimeSample time(run.work->pSess);
  const InsideExit inside(run.work, run.reason);
  KXCD* definition = &run.definition.Cd;
  if (run.kind.Id == KXXT_AUTO_DEFINITION) {
    reinterpret_cast<KXAutoDefinitionExit>(exit.EntryPoint)(&run.parameters, definition);
    return;
  }
  std::int32_t room = data->room;
  reinterpret_cast<KXChannelExit>(exit.EntryPoint)(&run.parameters, definition, &data->length, &room,
                                                   data->buffer, &exit.ExitBufferLength, &exit.ExitBuffer);
}

}  // namespace

ExitRun::ExitRun(Work* thread, const ExitKind& exits, std::int32_t why)
    : work(thread), kind(exits), reason(why) {
  const RSES& session = *work->pSess;
  const auto hold = lockDefinition(session);
  parameters.Version = KXCXP_LAST_VERSION;
  parameters.ExitId = kind.Id;
  parameters.ExitReason = reason;
  fillPartner(session, &parameters);
  parameters.ProtocolLevel = session.ProtocolLevel;
  parameters.CapabilityFlags = (session.CapabilityFlags1 & capabilityForExits) != 0 ? 1 : 0;
  parameters.Hconn = work->Hconn;
  parameters.SharingConversations = sharesSocket(session) ? 1 : 0;
  parameters.IdentitySource = identityOfChannel;
  parameters.EntryPointsPtr = reqKXInterface;
  showDefinition(definitionOf(session), session.Exits, &definition);
  std::memcpy(static_cast<void*>(&unchanged), &definition, sizeof unchanged);
}

void endRun(const ExitRun& run) {
  const RSES& session = *run.work->pSess;
  // Exits that change nothing do not undo what others have changed meanwhile.
  if (std::memcmp(&run.definition, &run.unchanged, sizeof run.unchanged) == 0) return;
  const auto hold = lockDefinition(session);
  keepChanges(run.definition, definitionOf(session));
}

void rexRenewCompressionChoices(const Work* work, RSES* session) {
  const auto hold = lockDefinition(*session);
  rcmTakeChoices(work, session, definitionOf(*session)->Cd);
}

void callExit(ExitRun& run, rexEXIT& exit, ExitData* data) {
  prepare(run, exit);
  traceCall(run, exit, *data, true);
  enter(run, exit, data);
  traceCall(run, exit, *data, false);
  std::ranges::copy(run.parameters.ExitUserArea, exit.UserArea);
}

}  // namespace kx
