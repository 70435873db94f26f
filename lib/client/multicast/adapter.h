// What both sides of the adapter to the multicast library share.
#pragma once

#include <cstdint>
#include <mutex>

#include "platform/common/result_codes.h"
#include "vyr_common.h"

namespace kx {

struct RKXC;
struct RMOH;
struct Work;

constexpr ResultCode rcAdapterFailed = resultCode(0x20809700);

// Without the terminator.
constexpr std::size_t longestTopicString = 249;
constexpr std::size_t longestGroupAddress = 63;

// Function numbers in traces and failure records, within componentClient.
enum MulticastFunction : int {
  multicastOpenOutput = 878,
  multicastSubscribe = 879,
  multicastOnSubMessage = 880,
  multicastPut = 881,
  multicastClose = 882,
  multicastOnHandleEvent = 909,
  multicastInquire = 911,
  multicastAddTxStats = 915,
  multicastAddRxStats = 916,
  multicastSendStatsFlow = 917,
  multicastStatsDue = 918,
  multicastStatsWait = 919,
  multicastStatsThread = 920,
  multicastStartStatsThread = 921,
  multicastRegisterStats = 922,
  multicastDeregisterStats = 923,
};

// ---- The library's start ----

// Held while the library is started, and by the transmit side for its records.
inline constinit std::mutex libraryStartMutex;

// Once in the life of the process. To be called without libraryStartMutex.
std::int32_t cumStartLibrary(std::int32_t* compCode, std::int32_t* reason);

// ---- Failures ----

std::int32_t cumMapError(int libraryError);

// Completion code 2 with this reason, unless there has been a failure already. Gives rcAdapterFailed.
std::int32_t cumFail(std::int32_t why, std::int32_t* compCode, std::int32_t* reason);
// The same for the error word of a library call that failed, which is also traced.
std::int32_t cumLibraryFailed(int libraryError, std::int32_t* compCode, std::int32_t* reason);

// ---- Events ----

// Empty for a type that has no name.
const char* cumEventName(std::int32_t type);

// What a handle's event function is told. Everything that it points to is valid during the call only.
struct cumEventInfo {
  RMOH* Handle;
  void* const* Parameters;
  std::int32_t ParameterCount;
  std::int32_t Type;
  std::int32_t SourcePort;
  const char* SourceAddress;
  const char* TopicName;
};
using cumRxEventInfo = cumEventInfo;
using cumTxEventInfo = cumEventInfo;

// Runs on a thread of the library, under the topic's mutex.
using cumEventFunction = std::int32_t (*)(Work* work, RKXC* connection, const cumEventInfo& event);

inline cumEventInfo cumDescribeEvent(const vyrEvent& event, RMOH* handle) {
  return {handle,     event.event_params, event.nparams,   event.type,
          event.port, event.source_addr,  event.topic_name};
}

// The work area of a thread on which the library calls back. None in a forked process, or without storage.
Work* cumCallbackWork();
// The same, with the event traced.
Work* cumBeginEvent(const vyrEvent& event);

// ---- Statistics ----

constexpr std::uint32_t statisticsNewGeneration = 0x1;

// A topic is read from the library once in a generation. With the statistics mutex.
inline constinit std::uint32_t statisticsGeneration = 0;

}  // namespace kx
