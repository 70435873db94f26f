// What all calls of channel exits have in common.
//
// What an exit hands over lies in its own memory, which its next call may change or free. So it is good only
// under the mutex of the exit's call, and whoever uses it later makes a copy first.
#pragma once

#include <kxclient/kxi_exits.h>

#include <cstdint>
#include <string_view>

#include "lib/client/exits/exit_definition.h"
#include "lib/client/exits/exit_records.h"
#include "platform/common/text.h"

namespace kx {

struct RSES;
struct Work;

// Function numbers of the exits in traces, within componentClient.
enum ExitFunction : int {
  exitsBuildLists = 900,
  exitsSecurityExchange = 901,
  exitsUserIdFlow = 902,
  exitsInitialise = 903,
  exitsTerminate = 904,
  exitsLoad = 905,
  exitsCall = 906,
  exitsSecurityParameters = 907,
  exitsSend = 908,
  exitsReceive = 909,
  exitsAutoDefinition = 910,
};

// Fields of the definition that name the exit that is being called.
struct ExitKind {
  std::int32_t Id;
  std::uint32_t Substate;  // of the channel, during a call
  char (KXCD::*Name)[KX_EXIT_NAME_LENGTH];
  char (KXCD::*UserData)[KX_EXIT_DATA_LENGTH];
};

constexpr ExitKind securityKind{KXXT_SECURITY, 700, &KXCD::SecurityExit, &KXCD::SecurityUserData};
constexpr ExitKind messageKind{KXXT_MESSAGE, 1000, &KXCD::MsgExit, &KXCD::MsgUserData};
constexpr ExitKind sendKind{KXXT_SEND, 900, &KXCD::SendExit, &KXCD::SendUserData};
constexpr ExitKind receiveKind{KXXT_RECEIVE, 800, &KXCD::ReceiveExit, &KXCD::ReceiveUserData};
constexpr ExitKind messageRetryKind{KXXT_MESSAGE_RETRY, 1100, &KXCD::MsgRetryExit, &KXCD::MsgRetryUserData};
constexpr ExitKind autoDefinitionKind{KXXT_AUTO_DEFINITION, 1200, nullptr, nullptr};

inline std::string_view nameOf(const rexEXIT& exit) {
  return fieldText(exit.Name);
}

// Exits that are called one after another share the parameter block and their view of the definition.
struct ExitRun {
  ExitRun(Work* thread, const ExitKind& exits, std::int32_t why);
  ExitRun(const ExitRun&) = delete;
  ExitRun& operator=(const ExitRun&) = delete;

  Work* work;
  const ExitKind& kind;
  const std::int32_t reason;
  KXCXP parameters = KXCXP_DEFAULT;
  SeenDefinition definition;
  SeenDefinition unchanged;  // only to compare it with
};
// Changes of the definition stay; on a shared socket, in the conversation's own copy.
void endRun(const ExitRun& run);

struct ExitData {
  char* buffer = nullptr;
  std::int32_t room = 0;
  std::int32_t length = 0;
};

// Afterwards the block holds the exit's answer, `data` the length that it left, and the entry its buffer.
void callExit(ExitRun& run, rexEXIT& exit, ExitData* data);

}  // namespace kx
