// A conversation with a queue manager: what all transports share, and the two tables through which the rest
// of the system reaches the transport and the TLS layer.
//
// Conversations on a shared socket begin as copies of the one that opened it. So the block holds no atomics
// and owns nothing by constructor; words that several threads change are marked "shared" and reached through
// sharedWord.
#pragma once

#include <atomic>
#include <cstdint>

#include "lib/client/records/transport_config.h"
#include "platform/channel/conversation_buffers.h"
#include "platform/common/synchronisation.h"
#include "platform/common/thread_context.h"

namespace kx {

struct ChannelDefinition;
struct CONV;
struct RSES;
struct Work;
struct ReplyWaiter;
struct cciSslCallbackData;
struct cciSslCertificateMap;

// Bits of CONV::Options.
constexpr std::uint32_t convBroken = 0x4;
constexpr std::uint32_t convBeingFreed = 0x8;
constexpr std::uint32_t convForceClose = 0x80;
constexpr std::uint32_t convShared = 0x100;   // a member of a shared socket
constexpr std::uint32_t convPrimary = 0x200;  // the socket's own conversation
constexpr std::uint32_t convMulti = 0x400;    // on every block of a shared socket
constexpr std::uint32_t convTshmHeaders = 0x800;
constexpr std::uint32_t convTshmAfterNext = 0x1000;
constexpr std::uint32_t convSlotFilled = 0x2000;
constexpr std::uint32_t convWaitingForData = 0x4000;
constexpr std::uint32_t convWaitingForSlot = 0x8000;
constexpr std::uint32_t convHeartbeatSent = 0x10000;
constexpr std::uint32_t convHasReceived = 0x40000;
constexpr std::uint32_t convNoMoreConvs = 0x80000;
constexpr std::uint32_t convEndSent = 0x200000;
constexpr std::uint32_t convReconnecting = 0x400000;
constexpr std::uint32_t convInSslInitCount = 0x00800000;
constexpr std::uint32_t convEnding = 0x1000000;  // by its connection's own thread
constexpr std::uint32_t convEndAcknowledged = 0x2000000;
constexpr std::uint32_t convSilent = 0x4000000;  // a join was not answered, and nothing has come since
constexpr std::uint32_t convClosing = 0x8000000;

// Bits of CONV::Options2.
constexpr std::uint32_t convNamedByServerName = 0x4;  // the channel is the one that the TLS client asked for

// Bits of CONV::SSLCF.
constexpr std::uint32_t convHeartbeatSeen = 0x1;  // a heartbeat was answered in the middle of a verb
constexpr std::uint32_t convHeartbeatAnswered = 0x2;
constexpr std::uint32_t convInHandshake = 0x4;  // the first one, or a key reset
constexpr std::uint32_t convKeyResetPending = 0x8;

// Bits of CONV::FamilyFlags: the kinds of sockets that this host offers.
constexpr std::uint32_t familyV4 = 0x1;
constexpr std::uint32_t familyV6 = 0x2;

constexpr std::uint32_t securePlain = 1;
constexpr std::uint32_t secureTls = 2;

constexpr std::uint32_t largestSecureSegment = 15360;  // so that each fits one TLS record

// Modes of SecureFunctionTable::EnableWeakCipherSpecs.
constexpr std::int32_t tlsSetUpBegins = 1;
constexpr std::int32_t tlsSetUpFailed = 2;
constexpr std::int32_t tlsSetUpDone = 4;

constexpr int noSocket = -1;
constexpr char conversationEyeCatcher[4] = {'C', 'O', 'N', 'V'};

constexpr std::size_t partnerNameLength = 264;

constexpr std::int32_t longestAnswerTime = 60;  // seconds

// Which sizes of the configuration the socket's buffers get.
enum class SocketBufferKind : std::int32_t { standard = 1, receivingEnd = 2, client = 3, server = 4 };

// Questions that the Control operation answers.
enum class TransportQuestion : std::int32_t { dataWaiting = 1, socketAddresses = 2, hostNames = 4 };

// Empty slots are null. Operations return 0 or a failure code and leave its details in the block's error
// block.
struct TransportFunctionTable {
  std::int32_t (*InitiateConversation)(Work*, TransportConfig*, CONV*, std::uint32_t* transferState);
  std::int32_t (*AcceptConversation)(Work*, TransportConfig*, CONV*);
  std::int32_t (*Send)(Work*, CONV*, std::uint32_t length, const char* segment, std::uint32_t* transferState);
  // 0 without a segment means that the conversation has gone over to TLS meanwhile.
  std::int32_t (*Receive)(Work*, CONV*, std::uint32_t* length, char** segment, std::uint32_t* transferState);
  std::int32_t (*FreeConversation)(Work*, CONV*, std::uint32_t options);
  std::int32_t (*CloseSocket)(Work*, CONV*, int socket);  // 0 or the socket error
  std::int32_t (*SetBuffers)(Work*, CONV*, SocketBufferKind);
  // Turns a connection name into the text that messages show.
  std::int32_t (*GetNameandAddress)(Work*, CONV*, char text[partnerNameLength + 1]);
  // Turns a host name into its numeric address, padded with blanks.
  std::int32_t (*GetUniversalAddress)(Work*, CONV*, char text[partnerNameLength]);
  std::int32_t (*Listen)(Work*, CONV*, TransportConfig*);
  std::int32_t (*StartListener)(Work*, CONV*, TransportConfig*);
  std::int32_t (*StartResponder)(Work*, CONV*, TransportConfig*);
  std::int32_t (*Unused)();
  std::int32_t (*InitProcess)();
  std::int32_t (*TermProcess)();
  std::int32_t (*GetLocalHostName)(Work*, CONV*, char text[partnerNameLength]);
  std::int32_t (*Control)(Work*, CONV*, TransportQuestion, std::uint32_t* answer);
};

// All null for a plain conversation.
struct SecureFunctionTable {
  std::int32_t (*EnableWeakCipherSpecs)(Work*, CONV*, std::int32_t mode, std::int32_t* environmentExists);
  std::int32_t (*LoadToolkit)(Work*, CONV*);
  std::int32_t (*OpenEnvironment)(Work*, CONV*);
  std::int32_t (*SetKeyRepository)(Work*, CONV*, const char* repository);
  std::int32_t (*SetCrlDistributionPoints)(Work*, CONV*, bool check);
  std::int32_t (*SetLdapServers)(Work*, CONV*, std::int32_t record, const char* host, std::int32_t port,
                                 const char* user, const char* password);
  std::int32_t (*SetValidationPolicy)(Work*, CONV*, std::int32_t policy);
  std::int32_t (*SetCryptoHardware)(Work*, CONV*, const char* setting);
  std::int32_t (*SetFipsRequired)(Work*, CONV*);
  std::int32_t (*SetSuiteB)(Work*, CONV*, std::int32_t policies);
  std::int32_t (*InitEnvironment)(Work*, CONV*);
  std::int32_t (*SecureConversation)(Work*, CONV*, ChannelDefinition**);
  std::int32_t (*CheckConversation)(Work*, CONV*, ChannelDefinition**);
  std::int32_t (*SecureSend)(Work*, CONV*, std::uint32_t length, const char* segment,
                             std::uint32_t* transferState);
  std::int32_t (*SecureReceive)(Work*, CONV*, std::uint32_t* length, char** segment,
                                std::uint32_t* transferState);
  std::int32_t (*CloseSecureSocket)(Work*, CONV*);
  std::int32_t (*NullOperation)(Work*, CONV*);
  std::int32_t (*ResetSecretKey)(Work*, CONV*);
  std::int32_t (*SetOcspChecking)(Work*, CONV*, bool check);
  std::int32_t (*SetOcspUrl)(Work*, CONV*, std::int32_t record, const char* url);
};

// What happens to the members of a shared socket.
enum class SocketEvent {
  conversationEnded = 1,  // by the partner, or with the socket
  connectionQuiescing = 3,
  queueManagerQuiescing = 4,
  noReconnection = 5,
  reconnectElsewhere = 6
};
using ConnectionEventCallback = std::int32_t (*)(Work*, CONV* member, SocketEvent event);
// Takes a segment that nobody waits for.
using DataCallback = std::int32_t (*)(Work*, CONV* member, std::uint32_t requestId, std::uint32_t length,
                                      char* segment);

struct CONV {
  char EyeCatcher[4];
  TransportKind TransportType;
  std::uint32_t MaxSize;  // largest segment, in bytes, that is sent or received
  char PeerName[partnerNameLength + 1];
  char* pPeerHostNameList;  // each name ends with a NUL
  std::uint32_t PeerHostNameCount;

  // Sharing. The socket's primary conversation keeps the connection's state, each member its own.
  std::uint32_t ConversationId;  // primary: the last one handed out; with JoinMutex
  CONV* pPrimaryConv;            // none for a conversation with a socket of its own
  CONV* NextMember;              // primary: the first member; changed with JoinMutex and MemberListMutex
  ConnectionEventCallback ConnectionEvent;
  DataCallback DataArrived;
  EventHandle ReadyEvent;     // member: its slot was filled; primary: a key reset is done
  EventHandle SlotFreeEvent;  // member: its slot was emptied
  EventHandle EndEvent;       // member: the partner acknowledged its end
  EventHandle UnusedEvent;    // member: the last use ended after somebody had begun to wait for that
  char* SlotSegment;          // with SlotMutex
  std::uint32_t SlotLength;
  MutexHandle MemberListMutex;
  MutexHandle JoinMutex;
  MutexHandle SlotMutex;
  MutexHandle WaiterListMutex;
  std::uint32_t Uses;           // shared; threads that work with the block besides its owner
  std::uint32_t LastRequestId;  // with WaiterListMutex
  ReplyWaiter* Waiters;
  RSES* pSess;
  CONV* NextSharedConnection;
  std::uint32_t SocketNumber;      // counts the shared sockets of the process
  std::uint32_t MaxConvs;          // shared
  std::uint32_t NumCurrentConvs;   // shared
  std::uint32_t ConvClass;         // shared
  std::uint32_t SocketClosed;      // shared
  CONV* MemberPattern;             // what members begin with; never changes
  CONV* LastMember;                // ended by the receive thread itself, which frees it at its own end
  std::int32_t HeartbeatInterval;  // seconds
  std::uint32_t ReceiveThread;
  EventHandle ReceiveThreadEnded;
  MutexHandle SendMutex;
  MutexHandle KeyResetMutex;

  // Receiving.
  ConversationMemory Memory;
  char* RecvBuffer;
  std::uint32_t RecvSpan;
  std::uint32_t RecvBufferSize;
  std::uint32_t RecvBytesHeld;   // from the buffer's start
  std::uint32_t RecvOffset;      // next byte that was not handed out
  std::int64_t LastSendTime;     // shared; seconds since 1970-01-01
  std::int64_t LastReceiveTime;  // shared
  std::int32_t RcvTimeout;       // seconds, 0 = none
  std::int32_t RcvTimeoutLimit;
  std::uint32_t RcvTimeoutSet;  // 1 until the transport has applied a new time-out
  std::int32_t RcvWaitSlice;    // longest single wait, in seconds
  std::int32_t LongestWait;     // shared; see receive_timeout.cpp, which alone sets it

  std::uint32_t Options;  // shared
  std::uint32_t Options2;
  std::uint32_t Outbound;       // 1 when this end opened the conversation
  std::uint32_t SecureCounted;  // the process's count of TLS conversations holds this one
  char ChannelName[20];

  TransportFunctionTable Transport;
  SecureFunctionTable Secure;
  std::int32_t (*pSslBindHook)(Work*, CONV*);
  std::int32_t (*pSslSetupHook)(Work*, CONV*, std::int32_t environmentExists);

  // NetBIOS.
  std::uint8_t SessionNumber;
  std::int32_t AdapterNumber;

  // LU 6.2.
  char TpName[65];
  CpicId CpicConversationId;
  std::uint32_t SendState;  // 1 while this end has the turn
  std::uint32_t PartnerDeallocated;

  // TCP/IP.
  int Socket;  // of SPX, too
  char LocalAddress[49];
  TcpSettings Tcp;
  std::uint32_t FamilyFlags;
  std::uint32_t BytesSent;  // by the send in progress
  char TraceRemoteAddress[64];
  char TraceLocalAddress[50];

  // TLS.
  std::uint32_t SecureType;
  std::uint32_t BytesSinceSSLReset;  // shared
  std::uint32_t SSLCF;               // shared
  void* SecureHandle;  // members have copies of this and the next; only the primary conversation closes
  cciSslCallbackData* CallbackData;
  std::uint32_t SSLRecvHeld;
  std::uint32_t SSLRecvUsed;
  std::uint32_t TlsProtocol;
  std::int32_t PendingSSLError;
  char CertificateLabel[307];
  cciSslCertificateMap* CertificateMap;  // a block of the common services, freed with the conversation
};

// A word of the block that is marked "shared".
template <typename Word>
std::atomic_ref<Word> sharedWord(const Word& word) {
  return std::atomic_ref(const_cast<Word&>(word));
}
inline bool hasOption(const CONV* conversation, std::uint32_t bits) {
  return (sharedWord(conversation->Options).load(std::memory_order_acquire) & bits) != 0;
}
inline void setOption(CONV* conversation, std::uint32_t bits) {
  sharedWord(conversation->Options).fetch_or(bits);
}
inline void clearOption(CONV* conversation, std::uint32_t bits) {
  sharedWord(conversation->Options).fetch_and(~bits);
}

// Options of cccFreeMem. Without freeFinally it only closes the transport and leaves the block.
constexpr std::uint32_t freeAbnormally = 0x1;
constexpr std::uint32_t freeClosesSocket = 0x2;
constexpr std::uint32_t freeFinally = 0x4;
constexpr std::uint32_t sessionEndFreeOptions = freeClosesSocket | freeFinally;

// Adds bytes that have passed under the secret key, and gives the sum. Sender and reader count at once.
inline std::uint32_t countKeyUse(CONV* conversation, std::uint32_t bytes) {
  constexpr std::uint32_t enough = 0x7FFFFFFF;  // one that only receives must not count its way back to 0
  const auto count = sharedWord(conversation->BytesSinceSSLReset);
  return count.load(std::memory_order_relaxed) > enough
             ? enough
             : count.fetch_add(bytes, std::memory_order_relaxed) + bytes;
}

// Seconds that the partner of a shared socket has for answering a heartbeat.
inline std::int32_t heartbeatAnswerTime(const CONV* primary) {
  return primary->HeartbeatInterval < longestAnswerTime ? primary->HeartbeatInterval : longestAnswerTime;
}

// Seconds that the partner has for taking the next byte of what is sent; 0 = as long as the connection
// stands.
inline std::int32_t longestSendWait(const CONV* conversation) {
  const auto wait = sharedWord(conversation->LongestWait).load();
  return wait == 0 && conversation->pPrimaryConv == nullptr ? conversation->RcvTimeoutLimit : wait;
}

}  // namespace kx
