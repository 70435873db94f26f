// The context of one thread that runs client code. Every internal routine receives it first.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "platform/channel/channel_error_block.h"
#include "platform/channel/configuration_block.h"
#include "platform/common/thread_context.h"

namespace kx {

struct RSES;
struct RKXC;
struct DispatchSlot;
struct CommsTraceBuffer;
struct PublicationMemory;

// Bits of Work::Flags.
constexpr std::uint32_t workConsoleTrace = 0x8;        // selected trace lines go to standard output, too
constexpr std::uint32_t workConnectIndication = 0x20;  // the connect in progress was made by an application
constexpr std::uint32_t workCompressionSlot = 0x800;  // selects the direction whose compression choices apply
constexpr std::uint32_t workInTransportCall = 0x8000;      // or waiting to be killed: it may be ended here
constexpr std::uint32_t workKeepsAlternatePool = 0x10000;  // which outlasts the thread
constexpr std::uint32_t workListenerOption = 0x20000;  // a listener's own mark, which its responders get, too
constexpr std::uint32_t workReadsClientConfig = 0x40000;  // though it is no thread of the client
constexpr std::uint32_t workClientThread = 0x80000;  // set up by the client; its conversations are counted
constexpr std::uint32_t workTlsExisted = 0x100000;   // the TLS environment stood before this connect
constexpr std::uint32_t workReceiveExitHeld = 0x8000000;  // the thread uses data in a receive exit's buffer
constexpr std::uint32_t workReconnecting = 0x80000000;    // the thread re-establishes its current connection

// Bits of Work::ConsoleTraceOptions: which lines are echoed while workConsoleTrace is set.
constexpr std::uint32_t consoleReadAhead = 0x1;
constexpr std::uint32_t consoleTls = 0x1;
constexpr std::uint32_t consoleConfiguration = 0x2;
constexpr std::uint32_t consolePrimaryConversation = 0x80;
constexpr std::uint32_t consoleConversations = 0x400;
constexpr std::uint32_t consoleSegments = 0x800;
constexpr std::uint32_t consoleMulticast = 0x8000;

constexpr std::uint32_t workInChannelExit = 0x1;  // bit of Work::ExitCallFlags

// What the thread's last TLS failure was about. Texts that fill their field have no terminator.
struct TlsFailure {
  std::int32_t ToolkitCode = 0;
  char ToolkitCall[80]{};
  char PartnerName[256]{};
};

// From which a thread makes the message identifiers of its multicast puts.
struct MessageIdState {
  unsigned char Template[24]{};  // its first byte is 0 until it is made
  std::uint32_t Counter = 0;
};

struct Work {
  std::uint32_t Flags = 0;
  RERR Error;
  ThreadControlBlock* Thread =
      nullptr;                        // none in a work area made before the thread used the common services
  std::int32_t Hconn = -1;            // connection that is being re-established
  RSES* pSess = nullptr;              // session of the connection that the thread works on
  RKXC* CurrentConnection = nullptr;  // the record that a verb of this thread holds
  DispatchSlot* Dispatch = nullptr;   // set while the thread runs a callback of a message consumer
  SubPool Pool{};
  char Identity[48]{};  // queue-manager name that the work area serves
  ConfigurationBlock Configuration;
  CommsTraceBuffer* CommsTrace = nullptr;
  std::uint32_t TraceOptions = 0;
  std::uint32_t ConsoleTraceOptions = 0;
  std::uint16_t ExitNesting = 0;  // exits and hooks that run on the thread
  std::uint32_t ExitCallFlags = 0;
  std::int32_t StartOption = -1;  // for threads and programs that a listener starts
  TlsFailure LastTlsFailure;
  std::uint32_t KillPending = 0;  // set by an owner outside of the library, from any thread
  MessageIdState MulticastMsgId;
  std::shared_ptr<PublicationMemory> Publication;  // what its multicast puts use again
};

inline bool isInChannelExit(const Work* work) {
  return (work->ExitCallFlags & workInChannelExit) != 0;
}

inline std::uint32_t threadNumberOf(const Work* work) {
  return work->Thread == nullptr ? 0 : work->Thread->threadNumber;
}

inline std::int32_t startOptionOfListeners(const Work* work) {
  constexpr std::int32_t standardOption = 3;
  return work->StartOption == -1 ? standardOption : work->StartOption;
}

// Only a work area of the client, or one that answers for it, has the client's settings.
inline bool readsClientConfig(const Work* work) {
  return (work->Flags & (workClientThread | workReadsClientConfig)) != 0;
}

// Keeps a thread that its owner is about to end from going on with a conversation.
void waitWhileKilled(Work* work);

// Makes a work area with nothing pending and an unset configuration, and enters it in the thread's control
// block if there is one already. channelNoStorage when there is none.
ResultCode cccAllocWork(std::string_view identity, Work** work);
// Clears the pointer; null is harmless. Also works once the thread has left the common services.
void cccFreeWork(Work** work);

}  // namespace kx
