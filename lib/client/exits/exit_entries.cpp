#include "lib/client/exits/exit_entries.h"

#include <algorithm>
#include <limits>
#include <new>
#include <utility>

#include "lib/client/exits/channel_exits.h"
#include "lib/client/exits/cluster_names.h"
#include "lib/client/exits/exit_call.h"
#include "lib/client/records/channel_definition_record.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

bool namesExits(const ChannelDefinition& definition) {
  const ChannelExits& exits = definition.Exits;
  return !exits.Message.empty() || !exits.Send.empty() || !exits.Receive.empty() ||
         isExitName(fieldText(definition.Cd.SecurityExit)) ||
         (isReceivingEnd(definition.Cd) && isExitName(fieldText(definition.Cd.MsgRetryExit)));
}

// A name that begins with a blank ends the list: the exits behind it are counted, but never loaded.
ExitList makeList(const std::vector<ChannelExit>& exits) {
  ExitList list;
  list.Exits.resize(exits.size());
  const ChannelExit none;
  bool ended = false;
  for (std::size_t i = 0; i < exits.size(); ++i) {
    ended = ended || !isExitName(exits[i].Name);
    const ChannelExit& named = ended ? none : exits[i];
    rexEXIT& exit = list.Exits[i];
    setField(exit.Name, named.Name);
    setField(exit.UserData, named.UserData);
    list.Names.append(exit.Name, sizeof exit.Name);
    list.UserData.append(exit.UserData, sizeof exit.UserData);
  }
  return list;
}

ChannelExitArea* newExitArea() {
  auto* area = new ChannelExitArea;
  for (auto* mutex : {&area->SendExitMutex, &area->ReceiveExitMutex, &area->SecurityExitMutex})
    xcsCreateThreadMutexSemX(mutex, 0, 0);
  return area;
}

}  // namespace

std::int32_t rexBuildExitLists(ChannelDefinition* definition, Work* work) {
  RSES* session = work->pSess;
  if (const auto result = rexBuildNameList(definition, work); result != 0) return result;
  if (session->Exits != nullptr || !namesExits(*definition)) return 0;
  try {
    session->Exits = newExitArea();
    session->Exits->Message = makeList(definition->Exits.Message);
    session->Exits->Send = makeList(definition->Exits.Send);
    session->Exits->Receive = makeList(definition->Exits.Receive);
  } catch (const std::bad_alloc&) {
    return rrxError2(&work->Error, channelNoStorage);
  }
  return rexKeepOwnDefinition(work);
}

std::int32_t rexKeepOwnDefinition(Work* work) {
  RSES* session = work->pSess;
  if (session->Exits == nullptr || session->PrimarySession == nullptr) return 0;
  try {
    session->Exits->OwnDefinition = std::make_unique<ChannelDefinition>(*session->Definition);
    return 0;
  } catch (const std::bad_alloc&) {
    return rrxError2(&work->Error, channelNoStorage);
  }
}

void freeExitArea(RSES* session) {
  ChannelExitArea* area = std::exchange(session->Exits, nullptr);
  if (area == nullptr) return;
  for (auto* mutex : {&area->SendExitMutex, &area->ReceiveExitMutex, &area->SecurityExitMutex})
    xcsDestroyThreadMutexSem(mutex);
  delete area;
}

SecurityExit* securityExitOf(const RSES* session) {
  const RSES* owner = session->PrimarySession != nullptr ? session->PrimarySession : session;
  return owner->Exits != nullptr ? &owner->Exits->Security : nullptr;
}

bool rexHasSecurityExit(const RSES* session) {
  const SecurityExit* security = securityExitOf(session);
  return security != nullptr && security->Exit.State == ExitState::running;
}

void rexShareSecurityExit(RSES* primary, RSES* session) {
  if (session->Exits == nullptr || !awaitsLastCall(session->Exits->Security.Exit)) return;
  primary->Exits = newExitArea();
  primary->Exits->Security = std::exchange(session->Exits->Security, {});
}

void settleExitSpace(RSES* session) {
  std::int64_t space = 0;
  for (const rexEXIT& exit : session->Exits->Send.Exits)
    if (exit.State == ExitState::running) space += exit.ExitSpace;
  constexpr std::int64_t tooMuch = std::numeric_limits<std::int32_t>::max();
  session->ExitSpace = static_cast<std::uint32_t>(std::min(space, tooMuch));
}

std::int32_t checkExitSpace(Work* work) {
  constexpr std::uint32_t roomBesidesExits = 1024;
  const RSES* session = work->pSess;
  const auto space = session->ExitSpace;
  if (space + roomBesidesExits <= session->MaxSize) return 0;
  rexResetExitEntries(work);
  return rrxError2(&work->Error, exitSpaceTooLarge,
                   {.number = {static_cast<std::int32_t>(space), static_cast<std::int32_t>(session->MaxSize)},
                    .text = {channelNameOf(session)}});
}

void rexResetExitEntries(Work* work) {
  RSES* session = work->pSess;
  if (session->Exits == nullptr) return;
  for (rexEXIT& exit : session->Exits->Send.Exits)
    if (exit.State == ExitState::running) exit.State = ExitState::silent;
  session->Exits->Send.Running = 0;
  session->Exits->SendDisabled = true;
  session->ExitSpace = 0;
}

}  // namespace kx
