// One channel instance: its conversation, its definition and what both ends agreed.
#pragma once

#include <kxclient/kxi.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

#include "lib/wire/protocol.h"
#include "platform/common/synchronisation.h"

namespace kx {

struct ChannelDefinition;
struct ChannelExitArea;
struct ClusterCacheRecord;
struct CompressionState;
struct CONV;
struct ProxyQueue;
struct RKXC;
struct RSTE;

// Bits of RSES::Flags.
constexpr std::uint32_t sessionLaterVersions = 0x1;  // the partner takes structure versions above 1
constexpr std::uint32_t sessionOwnsDefinition = 0x20;
constexpr std::uint32_t sessionStarted = 0x200;
constexpr std::uint32_t sessionPasswordProtection = 0x2000;  // no TLS cipher hides the password
constexpr std::uint32_t sessionDisconnected = 0x4000;
constexpr std::uint32_t sessionEndedByExit = 0x800000;

constexpr std::uint8_t sessionKindNone = 0;  // the partner closed the channel, or the session is ending
constexpr std::uint8_t sessionKindClient = 5;

constexpr std::uint16_t protectionUnsettled = 0xFFFF;
constexpr std::uint16_t protectionNone = 0;
constexpr std::uint16_t protectionStandard = 1;

// Compression that one direction uses.
struct CompressionSlot {
  std::uint8_t HeaderCode = 0;
  std::uint8_t MessageCode = 0;
};

// Monitoring and statistics settings of a channel or of the queue manager; -1 when there are none.
struct MonitoringSettings {
  std::int32_t Monitoring = -1;
  std::int32_t Statistics = -1;
};

struct RSES {
  char EyeCatcher[4]{'R', 'S', 'E', 'S'};
  std::uint32_t Flags = 0;
  RSTE* StatusEntry = nullptr;
  ChannelDefinition* Definition = nullptr;
  CONV* Conversation = nullptr;
  std::uint8_t Kind = sessionKindNone;
  std::uint8_t CapabilityFlags1 = 0;
  std::uint8_t CapabilityFlags2 = 0;
  std::uint8_t CapabilityFlags3 = 0;
  std::uint32_t ReceivedLast = 0;   // 1 after a segment came in, 0 after one went out
  std::uint32_t TransferState = 0;  // handed to every send and receive, which set it to 1 when they fail
  std::uint32_t MaxSize = 0;        // largest segment that the session sends
  std::uint32_t ConversionRequired = 0;
  std::uint16_t LocalCcsid = 0;
  std::uint16_t PartnerCcsid = 0;
  std::uint8_t ProtocolLevel = proposedProtocolLevel;  // shared where it is that of a shared socket
  std::uint32_t AwaitedReplies = 0;                    // the partner answers the user identifier
  char OwnQMgrId[48]{};
  char PartnerQMgrName[48]{};
  char QMgrId[48]{};
  std::uint32_t PartnerProcessId = 0;
  std::uint32_t PartnerThreadId = 0;
  std::uint32_t PartnerTraceId = 0;
  char PartnerProductId[12]{};
  std::uint32_t TraceId = 0;
  char PartnerChannelName[20]{};
  const KXSCO* TlsOptions = nullptr;
  std::int32_t SSLResetCount = 0;  // bytes after which the secret key is renewed, 0 = never
  std::uint32_t DirectKeyReset = 1;
  std::uint32_t ResetPending = 0;          // shared; cleared when the partner has renewed the key
  CompressionSlot Compression[2];          // change under CompressionLock
  std::uint8_t AgreedMessageCode = 0;      // which the partner keeps to when an exit switches compression off
  MutexHandle CompressionLock = nullptr;   // guards the state of the compressor
  CompressionState* Compressor = nullptr;  // from the first compressed segment on
  char* PartnerIssuerName = nullptr;       // who signed the partner's certificate
  std::uint32_t PartnerIssuerNameLength = 0;
  char CertificateLabel[64]{};      // that the TLS handshake was made with, padded with blanks
  std::uint32_t ConvPerSocket = 0;  // conversations that the socket may carry, 0 = not shared
  RSES* PrimarySession = nullptr;   // what the socket agreed, once it is shared
  RKXC* Connection = nullptr;
  // With the session mutex of the connection.
  std::int32_t Visitors = 0;  // multicast verbs and turns; the last one ends a session that is given up
  bool IsGivenUp = false;
  std::uint32_t ReportedMarks = 0;  // of a failure while its connection was still being re-established
  std::int32_t ReportedCause = 0;
  std::uint32_t CapabilityFlags = 0;  // of the connect reply
  std::uint16_t PasswordProtection = protectionUnsettled;
  unsigned char ClientRandom[12]{};
  unsigned char PartnerRandom[12]{};
  ChannelExitArea* Exits = nullptr;  // made when the definition names exits
  std::uint32_t ExitSpace = 0;       // room that the send exits need in every segment
  char* PropertyBuffer = nullptr;
  std::size_t PropertyBufferSize = 0;
  char* PutDataBuffer = nullptr;
  std::size_t PutDataBufferSize = 0;
  std::atomic<std::int32_t> TxnPausedCount{0};
  MonitoringSettings QMgrMonitoring;           // nothing that the queue manager sends a client sets them
  MonitoringSettings ClusterSenderMonitoring;  // for a cluster sender that was defined automatically
  bool DefinedAutomatically = false;
  // Whoever starts a cluster channel sets these two; a client's connect does not.
  char AutoDefinitionExit[KX_EXIT_NAME_LENGTH]{};
  const ClusterCacheRecord* ClusterCache = nullptr;
  bool StatisticsOn = false;
  std::uint8_t MonitoringSampleRate = 0;   // every how many segments and exit calls time is taken, 0 = never
  std::atomic<std::uint8_t> ExitCalls{0};  // since time was taken

  // Messages that are sent ahead.
  std::atomic<bool> AskedForMessages{false};
  std::atomic<std::uint32_t> GlobalMsgIndex{0};  // of the last whole one
  std::mutex QueueIndexMutex;
  std::map<std::int32_t, std::shared_ptr<ProxyQueue>> QueueIndex;  // by the queue manager's handle
};

// With one kind of queue manager, gets and puts are in syncpoint unless they say otherwise.
inline bool isSyncpointDefault(const RSES& session) {
  return std::string_view(session.PartnerProductId, sizeof session.PartnerProductId).starts_with("KXJW");
}

}  // namespace kx
