#include "lib/comms/lu62/cpic_calls.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <span>
#include <string>

#include "lib/comms/lu62/lu62_transport.h"
#include "lib/comms/peer_name.h"
#include "platform/common/text.h"
#include "platform/sockets/platform_libraries.h"

namespace kx {

constinit CpicEntryTable cpicEntries;

namespace {

constexpr std::uint16_t cpicVersion = 0x0001;

struct LoadRow {
  template <typename Function>
  LoadRow(CpicEntry<Function>& entry) : name(entry.name), slot(reinterpret_cast<void**>(&entry.address)) {}

  const char* name;
  void** slot;
  std::int16_t systemError = 0;  // met when it was looked for
};

constinit std::mutex tableLock;

// In the order in which they are loaded and checked.
std::span<LoadRow> loadRows() {
  auto& table = cpicEntries;
  static LoadRow rows[] = {table.WinCPICStartup, table.cminit, table.cmallc, table.cmepln, table.cmsltp,
                           table.cmaccp,         table.cmwait, table.cmsdt,  table.cmdeal, table.cmrcv,
                           table.cmsend,         table.cmflus, table.cmstpn, table.cmspln, table.cmsmn,
                           table.xcscsp,         table.xcscst, table.xcscsu};
  return rows;
}

const LoadRow* firstMissing() {
  const auto rows = loadRows();
  const auto found = std::ranges::find_if(rows, [](const LoadRow& row) { return *row.slot == nullptr; });
  return found == rows.end() ? nullptr : &*found;
}

std::int32_t reportNotLoaded(CONV* conversation, int systemError, std::string_view name) {
  return cciReportError2(&conversation->Memory, softwareNotLoaded,
                         {.number = {systemError}, .text = {name, cpicName}});
}

std::int32_t fillFrom(CONV* conversation, const std::string& name) {
  PlatformLibrary library;
  if (const int error = platformLoadLibrary(name.c_str(), &library); error != 0)
    return reportNotLoaded(conversation, error, name);
  for (auto& row : loadRows())
    if (*row.slot == nullptr)
      row.systemError = static_cast<std::int16_t>(platformFindFunction(library, row.name, row.slot));
  return 0;
}

std::string inParentheses(const char* call) {
  return std::string(" (") + call + ")";
}

}  // namespace

std::int32_t cciLu62Initialize(Work*, TransportConfig* config, CONV* conversation) {
  FunctionTrace trace(componentCommunications, lu62Initialize);
  const std::lock_guard hold(tableLock);
  if (firstMissing() == nullptr) return 0;
  for (const auto name : {fieldText(config->Lu62.Library1), fieldText(config->Lu62.Library2)}) {
    if (name.starts_with(textUnset)) continue;
    if (const auto result = fillFrom(conversation, std::string(name)); result != 0)
      return trace.result(result);
  }
  const auto* missing = firstMissing();
  return missing == nullptr
             ? 0
             : trace.result(reportNotLoaded(conversation, missing->systemError, missing->name));
}

std::int32_t startCpic(CONV* conversation, ResultCode failure) {
  char startUpData[512];  // filled by the library, read by nobody
  const int result = cpicEntries.WinCPICStartup.address(cpicVersion, startUpData);
  if (result == 0) return 0;
  xtr_parms("WinCPICStartup rc: %d", result);
  return reportCall(conversation, failure, {cpicName, " (WinCPICStartup)", result});
}

ResultCode cciLu62MapRc(std::int32_t returnCode, bool sending) {
  switch (returnCode) {
    case CM_ALLOCATE_FAILURE_NO_RETRY:
    case CM_CONVERSATION_TYPE_MISMATCH:
    case CM_TPN_NOT_RECOGNIZED:
    case CM_TP_NOT_AVAILABLE_NO_RETRY: return hostUnreachable;
    case CM_ALLOCATE_FAILURE_RETRY:
    case CM_TP_NOT_AVAILABLE_RETRY: return hostNotAvailable;
    case CM_SECURITY_NOT_VALID: return securityRefused;
    case CM_PARAMETER_ERROR:
    case CM_PROGRAM_PARAMETER_CHECK: return internalError;
    case CM_PROGRAM_ERROR_NO_TRUNC:
    case CM_PROGRAM_ERROR_PURGING:
    case CM_PROGRAM_ERROR_TRUNC:
    case CM_PROGRAM_STATE_CHECK: return sending ? sendFailed : receiveFailed;
    default: return communicationsFailed;
  }
}

std::int32_t reportCpicCall(CONV* conversation, ResultCode failure, const CpicOutcome& outcome,
                            std::string_view partner) {
  const auto call = inParentheses(outcome.call);
  if (outcome.code != CM_PRODUCT_SPECIFIC_ERROR)
    return reportCall(conversation, failure, {cpicName, call, outcome.code, partner});
  return cciReportError2(&conversation->Memory, cpicSystemError,
                         {.number = {outcome.code, outcome.systemError}, .text = {call, cpicName, "errno"}});
}

std::int32_t reportCpicSetting(CONV* conversation, const CpicOutcome& outcome) {
  if (outcome.code == CM_PRODUCT_SPECIFIC_ERROR)
    return reportCpicCall(conversation, cpicSystemError, outcome);
  return cciReportError2(
      &conversation->Memory, communicationsFailed,
      {.number = {outcome.code, outcome.code}, .text = {inParentheses(outcome.call), cpicName}});
}

std::int32_t checkTpName(CONV* conversation, const Lu62Settings& settings) {
  if (settings.TpName[0] != ' ' && settings.TpName[0] != textUnset) return 0;
  return cciReportError2(&conversation->Memory, tpNameMissing, {.text = {"TpName"}});
}

CpicOutcome specifyTpName(CONV* conversation, const Lu62Settings& settings) {
  const auto length = static_cast<std::int32_t>(strnlen(settings.TpName, sizeof settings.TpName));
  *std::copy_n(settings.TpName, length, conversation->TpName) = '\0';
  return callCpic(cpicEntries.cmsltp, conversation->TpName, &length);
}

CpicOutcome extractPartnerName(CONV* conversation) {
  setPeerName(conversation, {});
  std::int32_t length = 0;
  return callCpic(cpicEntries.cmepln, conversation->CpicConversationId.data(), conversation->PeerName,
                  &length);
}

void deallocate(CpicId* id, std::int32_t deallocateType) {
  if (*id == noCpicConversation) return;
  callCpic(cpicEntries.cmsdt, id->data(), &deallocateType);
  callCpic(cpicEntries.cmdeal, id->data());
  *id = noCpicConversation;
}

}  // namespace kx
