// What all steps of one command run share. The run's thread alone uses it, but for ConnectionBroken.
#pragma once

#include <kxclient/kxi.h>
#include <kxclient/kxi_commands.h>

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "lib/kxsc/pcf/pcf_writer.h"
#include "platform/channel/channel_error_block.h"
#include "platform/common/synchronisation.h"

namespace kx {

constexpr int componentCommands = 19;

constexpr std::size_t commandBufferLength = 61440;

// Bits of CommandServerContext::Flags.
constexpr std::uint32_t contextPrints = 0x1;  // else each output goes to the reply queue
constexpr std::uint32_t contextFormatsResponses = 0x2;
constexpr std::uint32_t contextMessageOption = 0x10;  // passed on to the catalogue

// A queue manager's command server would run commands with this record, too. ReplyQueue, ReplyPutOptions,
// NoErrorResponse, NoHeading, StayConnected, ReplyEvent and contextMessageOption are for that server to set;
// nothing in a client does.
struct CommandServerContext {
  KXHCONN ConnectionHandle = KXHCONN_NONE;
  KXHOBJ ReplyQueue = KXHOBJ_NONE;  // with the next two: where outputs go that are not printed
  KXMD* ReplyDescriptor = nullptr;
  KXPMO* ReplyPutOptions = nullptr;
  KXMD* RequestDescriptor = nullptr;

  std::int32_t Command = 0;
  std::int32_t ResponseSeqNumber = 0;
  std::uint32_t Flags = 0;
  CommandToolParms* Parms = nullptr;
  char QMgrName[48]{};

  WipedBytes CommandMessage;
  PcfWriter Response;
  std::string OutputLine;
  // While there is one, what would be printed is collected here.
  std::optional<std::vector<std::string>> HeldOutput;

  const RERR* Inserts = nullptr;  // of the failure that is being reported
  std::uint32_t MessageOverride = 0;
  std::uint32_t NoErrorResponse = 0;
  std::uint32_t NoHeading = 0;

  std::int32_t CCSID = 0;
  std::uint32_t StayConnected = 0;
  EventHandle ReplyEvent = nullptr;
  std::atomic<std::uint32_t> ConnectionBroken = 0;
};

// A run's return code only rises.
inline void raiseReturnCode(CommandToolParms* parms, std::int32_t code) {
  if (parms != nullptr && parms->ReturnCode < code) parms->ReturnCode = code;
}

}  // namespace kx
