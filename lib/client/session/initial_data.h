// What both ends tell each other before anything else, and agree on.
#pragma once

#include <cstddef>
#include <cstdint>

#include "lib/wire/protocol.h"

namespace kx {

struct RSES;
struct Work;

// As it travels: little-endian, and cut to what the protocol level has.
struct InitialData {
  char EyeCatcher[4];
  std::uint8_t ProtocolLevel;
  std::uint8_t CapabilityFlags1;
  std::uint8_t Indications;  // only in answers, like all error flags
  std::uint8_t ErrorFlags1;
  std::uint8_t Reserved1[2];
  std::uint16_t BatchSize;
  std::uint32_t MaxTransmissionSize;
  std::uint32_t MaxMessageLength;
  std::uint32_t SeqNumberWrap;
  char ChannelName[20];
  std::uint8_t CapabilityFlags2;
  std::uint8_t ErrorFlags2;
  std::uint16_t Ccsid;
  char QMgrName[48];
  std::uint32_t HeartbeatInterval;
  std::uint16_t Extension;
  std::uint8_t ErrorFlags3;
  std::uint8_t Reserved2;
  std::uint8_t HdrCompList[2];
  std::uint8_t MsgCompList[16];
  std::uint8_t Reserved3[2];
  std::int32_t SSLResetCount;
  std::uint32_t ConvPerSocket;
  std::uint8_t CapabilityFlags3;
  std::uint8_t ErrorFlags4;
  std::uint8_t Reserved4[2];
  std::uint32_t ProcessId;
  std::uint32_t ThreadId;
  std::uint32_t TraceId;
  char ProductId[12];
  char QMgrId[48];
  std::uint16_t PasswordProtection[10];
  unsigned char Random[12];
};
static_assert(sizeof(InitialData) == 240 && offsetof(InitialData, QMgrName) == 48 &&
              offsetof(InitialData, SSLResetCount) == 124 && offsetof(InitialData, ProductId) == 148 &&
              offsetof(InitialData, Random) == 228);

constexpr std::size_t initialDataLength(std::uint8_t level) {
  if (level < levelOfFastMessages) return offsetof(InitialData, CapabilityFlags2);
  if (level < levelOfHeartbeats) return offsetof(InitialData, QMgrName);
  if (level < levelOfCompression) return offsetof(InitialData, ErrorFlags3);
  if (level < levelOfSharing) return offsetof(InitialData, ConvPerSocket);
  if (level < levelOfReconnection) return offsetof(InitialData, QMgrId);
  if (level < levelOfPasswordProtection) return offsetof(InitialData, PasswordProtection);
  return sizeof(InitialData);
}

// Sets what the thread's current session is going to propose.
void prepareProposal(Work* work);
std::int32_t sendInitialData(Work* work);

// Gives up what came with later protocol levels than the session's.
void keepToLevel(RSES* session);

// How the negotiation goes on.
enum class NextFlow { none, answer, initialData };

// Takes the partner's answer into the session, its definition and its status entry.
std::int32_t applyInitialData(Work* work, const char* segment, std::uint32_t length, NextFlow* next);

// For a partner that ends the negotiation without accepting anything. It chose no password protection: where
// that will not do, the session gets none and protectionUnsettled, and must not send a password.
void settleWithoutAnswer(Work* work);

// The two ends cannot agree on password protection: 0x20009296.
std::int32_t reportProtectionFailure(Work* work);

}  // namespace kx
