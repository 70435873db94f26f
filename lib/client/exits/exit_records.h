// The channel exits of a session, as long as it lives.
#pragma once

#include <kxclient/kxi_exits.h>

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "lib/client/channels/channel_definition.h"
#include "platform/common/host_services.h"
#include "platform/common/synchronisation.h"

namespace kx {

enum class ExitState : std::uint32_t {
  notLoaded,
  loaded,   // has had no call yet, or its last one
  running,  // gets data
  silent,   // gets only its last call
};

// One configured exit.
struct rexEXIT {
  ExitState State = ExitState::notLoaded;
  void* ExitBuffer = nullptr;
  char UserData[KX_EXIT_DATA_LENGTH]{};
  std::uint8_t UserArea[16]{};
  std::int32_t ExitBufferLength = 0;
  LibraryHandle Library;
  KXEntryPoint EntryPoint = nullptr;  // a KXChannelExit, or a KXAutoDefinitionExit
  std::int32_t ExitSpace = 0;         // what a send exit reserves in every segment
  char Name[KX_EXIT_NAME_LENGTH]{};
};

// What an exit sets up in its first call it gives back in its last one: it gets both or neither.
inline bool awaitsLastCall(const rexEXIT& exit) {
  return exit.State == ExitState::running || exit.State == ExitState::silent;
}

// The exits of one kind, which run one after another.
struct ExitList {
  std::vector<rexEXIT> Exits;
  std::uint32_t Running = 0;  // those that get data
  // What the arrays of the public definition lead to.
  std::string Names;
  std::string UserData;
};

struct SecurityExit {
  rexEXIT Exit;
  bool Called = false;
  bool ReplyRequested = false;
};

struct ChannelExitArea {
  // Once others may join the session's socket: what its exits change is not for them, and the common
  // definition goes with the last conversation, which may be while this one still ends its exits.
  std::unique_ptr<ChannelDefinition> OwnDefinition;
  std::mutex DefinitionMutex;  // a send exit and a receive exit may run at once
  ExitList Message;
  ExitList Send;
  ExitList Receive;
  bool SendDisabled = false;  // exits may encrypt: without them nothing may go out
  rexEXIT MessageRetry;
  SecurityExit Security;  // of a shared socket: in the area of its primary session

  // An exit never runs twice at once, though several threads may work with the conversations of a socket.
  MutexHandle SendExitMutex = nullptr;
  MutexHandle ReceiveExitMutex = nullptr;
  MutexHandle SecurityExitMutex = nullptr;
};

}  // namespace kx
