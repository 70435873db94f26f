// The CPI-C functions of the libraries that the configuration names, and what their failures mean.
#pragma once

#include <cerrno>
#include <cstdint>
#include <string_view>

#include "lib/client/records/transport_config.h"
#include "lib/comms/transport_reports.h"
#include "platform/links/cpic_face.h"

namespace kx {

// Function numbers within componentCommunications.
enum Lu62Function : int {
  lu62Initialize = 941,
  lu62InitiateConversation,
  lu62AcceptConversation,
  lu62FreeConversation,
  lu62Send,
  lu62Receive,
  lu62SetBuffers,
  lu62GetUniversalAddress,
  lu62InitProcess,
  lu62TermProcess,
  lu62Listen,
  lu62StartResponder,
  lu62CpicCall,
};

inline constexpr std::string_view cpicName = "CPI-C";

template <typename Function>
struct CpicEntry {
  const char* name;
  Function* address = nullptr;
};

// Filled before the first conversation over LU 6.2 is bound, and constant from then on.
struct CpicEntryTable {
  CpicEntry<decltype(cpic::WinCPICStartup)> WinCPICStartup{"WinCPICStartup"};
  CpicEntry<decltype(cpic::cminit)> cminit{"cminit"};
  CpicEntry<decltype(cpic::cmallc)> cmallc{"cmallc"};
  CpicEntry<decltype(cpic::cmepln)> cmepln{"cmepln"};
  CpicEntry<decltype(cpic::cmsltp)> cmsltp{"cmsltp"};
  CpicEntry<decltype(cpic::cmaccp)> cmaccp{"cmaccp"};
  CpicEntry<decltype(cpic::cmwait)> cmwait{"cmwait"};
  CpicEntry<decltype(cpic::cmsdt)> cmsdt{"cmsdt"};
  CpicEntry<decltype(cpic::cmdeal)> cmdeal{"cmdeal"};
  CpicEntry<decltype(cpic::cmrcv)> cmrcv{"cmrcv"};
  CpicEntry<decltype(cpic::cmsend)> cmsend{"cmsend"};
  CpicEntry<decltype(cpic::cmflus)> cmflus{"cmflus"};
  CpicEntry<decltype(cpic::cmstpn)> cmstpn{"cmstpn"};
  CpicEntry<decltype(cpic::cmspln)> cmspln{"cmspln"};
  CpicEntry<decltype(cpic::cmsmn)> cmsmn{"cmsmn"};
  CpicEntry<decltype(cpic::xcscsp)> xcscsp{"xcscsp"};
  CpicEntry<decltype(cpic::xcscst)> xcscst{"xcscst"};
  CpicEntry<decltype(cpic::xcscsu)> xcscsu{"xcscsu"};
};
[[gnu::visibility("hidden")]] extern constinit CpicEntryTable cpicEntries;

struct CpicOutcome {
  const char* call;
  std::int32_t code;
  int systemError;  // tells more of CM_PRODUCT_SPECIFIC_ERROR

  bool failed() const { return code != CM_OK; }
};

// Makes the call with the place of its return code behind the arguments, and traces it without them.
template <typename Function, typename... Arguments>
CpicOutcome callCpic(const CpicEntry<Function>& entry, Arguments... arguments) {
  FunctionTrace trace(componentCommunications, lu62CpicCall);
  CpicOutcome outcome{entry.name, CM_OK, 0};
  entry.address(arguments..., &outcome.code);
  outcome.systemError = errno;
  if (traceIsOn()) xtr_parms("%s rc: %d", entry.name, outcome.code);
  trace.result(outcome.code);
  return outcome;
}

// 0, or `failure`, which is reported.
std::int32_t startCpic(CONV* conversation, ResultCode failure);

ResultCode cciLu62MapRc(std::int32_t returnCode, bool sending);

// Reports the call with this failure, or as an error of the operating system where it is one. The call's name
// stands in the last text, or with the second function in the first.
std::int32_t reportCpicCall(CONV* conversation, ResultCode failure, const CpicOutcome& outcome,
                            std::string_view partner = {});
std::int32_t reportCpicSetting(CONV* conversation, const CpicOutcome& outcome);

// ---- Steps that a listener shares with a conversation that accepts by itself ----

// 0, or 0x20009232 when the settings have no TP name.
std::int32_t checkTpName(CONV* conversation, const Lu62Settings& settings);
CpicOutcome specifyTpName(CONV* conversation, const Lu62Settings& settings);
// Into PeerName.
CpicOutcome extractPartnerName(CONV* conversation);

// Ends the conversation, if the identifier names one, and forgets it.
void deallocate(CpicId* id, std::int32_t deallocateType);

}  // namespace kx
