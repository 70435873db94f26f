#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

// The structures as they travel: little-endian, naturally aligned, pointer slots four bytes wide. They are
// copied into and out of segments whole, or cut to the length that their version gives.
namespace standin {

static_assert(std::endian::native == std::endian::little);

constexpr std::int32_t Encoding = 546;

// Names and texts of fixed width are filled with blanks, and may also end at a zero.
template <std::size_t N>
std::string textOf(const char (&field)[N]) {
  std::string_view text(field, strnlen(field, N));
  return std::string(text.substr(0, text.find_last_not_of(' ') + 1));
}

template <std::size_t N>
void setText(char (&field)[N], std::string_view text) {
  std::memset(field, ' ', N);
  std::memcpy(field, text.data(), std::min(N, text.size()));
}

template <std::size_t N>
bool isZero(const std::uint8_t (&field)[N]) {
  return std::all_of(field, field + N, [](std::uint8_t byte) { return byte == 0; });
}

// How segments begin: on a socket that one conversation has for itself, and where several share one, those of
// a conversation and those of the socket.
constexpr std::string_view PlainForm = "TSH ";
constexpr std::string_view AddressedForm = "TSHM";
constexpr std::string_view ControlForm = "TSHC";

struct SegmentHeader {
  char eyeCatcher[4] = {'T', 'S', 'H', ' '};
  std::uint32_t length = 0;  // big-endian
  std::uint8_t byteOrder = 2;
  std::uint8_t type = 0;
  std::uint8_t flags = 0;
  std::uint8_t compression = 0;
  std::uint8_t unitOfWork[8] = {};
  std::int32_t encoding = Encoding;
  std::uint16_t ccsid = 0;
  std::uint16_t reserved = 0;
};
static_assert(sizeof(SegmentHeader) == 28);

// Takes the place of a header's first 8 bytes in the segments of a conversation on a shared socket. All
// numbers are big-endian.
struct AddressedStart {
  char eyeCatcher[4];
  std::uint32_t length;
  std::uint32_t conversation;
  std::uint32_t request;
};
constexpr std::size_t PlainStart = offsetof(SegmentHeader, byteOrder);
constexpr std::size_t AddressGrowth = sizeof(AddressedStart) - PlainStart;
static_assert(AddressGrowth == 8);

// Follows the header where a segment is about the socket or a conversation on it.
struct SocketActionData {
  std::uint32_t conversation;
  std::uint32_t request;
  std::int32_t action;
  std::uint32_t parameter1;
  std::uint32_t parameter2;
};
static_assert(sizeof(SocketActionData) == 20);

// Follows the header in the first segment of every verb.
struct ApiHeader {
  std::uint32_t callLength = 0;  // big-endian
  std::int32_t completionCode = 0;
  std::int32_t reason = 0;
  std::int32_t handle = 0;
};
static_assert(sizeof(ApiHeader) == 16);

constexpr std::size_t FirstPart = sizeof(SegmentHeader) + sizeof(ApiHeader);

// Text beside a structure: it lies at the offset, counted from the start of the structure.
struct StringDescriptor {
  std::uint32_t pointer = 0;
  std::int32_t offset = 0;
  std::int32_t bufferSize = 0;
  std::int32_t length = 0;
  std::int32_t ccsid = 0;
};
static_assert(sizeof(StringDescriptor) == 20);

struct InitialData {
  char eyeCatcher[4];
  std::uint8_t level;
  std::uint8_t capabilities1;
  std::uint8_t indications;
  std::uint8_t errors1;
  std::uint8_t reserved1[2];
  std::uint16_t batchSize;
  std::uint32_t maxSegmentSize;
  std::uint32_t maxMessageLength;
  std::uint32_t sequenceWrap;
  char channelName[20];
  std::uint8_t capabilities2;
  std::uint8_t errors2;
  std::uint16_t ccsid;
  char queueManagerName[48];
  std::uint32_t heartbeatInterval;
  std::uint16_t extension;
  std::uint8_t errors3;
  std::uint8_t reserved2;
  std::uint8_t headerCompression[2];
  std::uint8_t messageCompression[16];
  std::uint8_t reserved3[2];
  std::int32_t keyResetCount;
  std::uint32_t conversationsPerSocket;
  std::uint8_t capabilities3;
  std::uint8_t errors4;
  std::uint8_t reserved4[2];
  std::uint32_t processId;
  std::uint32_t threadId;
  std::uint32_t traceId;
  char productId[12];
  char queueManagerId[48];
  std::uint16_t passwordAlgorithms[10];
  std::uint8_t random[12];
};
static_assert(sizeof(InitialData) == 240 && offsetof(InitialData, ccsid) == 46 &&
              offsetof(InitialData, keyResetCount) == 124 && offsetof(InitialData, random) == 228);

struct UserIdentification {
  char eyeCatcher[4];
  char userId[12];
  char password[12];
  char longUserId[64];
  std::uint8_t securityId[40];
};
static_assert(sizeof(UserIdentification) == 132);

// The user identifier and the password follow.
struct Authentication {
  char eyeCatcher[4];
  std::int32_t type;
  std::int32_t announcedUserIdLength;
  std::int32_t announcedPasswordLength;
  std::int32_t userIdLength;
  std::int32_t passwordLength;
};
static_assert(sizeof(Authentication) == 24);

// Why a STATUS was sent.
struct StatusData {
  std::int32_t length = 8;
  std::int32_t code = 0;
};

struct ConnectPart {
  char eyeCatcher[4];
  std::int32_t version;
  std::int32_t capabilities;
  std::uint8_t connectionTag[128];  // in the reply the first 24 bytes are the connection identifier
};
static_assert(sizeof(ConnectPart) == 140);

struct ConnectRequest {
  char queueManagerName[48];
  char applicationName[28];
  std::int32_t applicationType;
  std::uint8_t accountingToken[32];
  std::int32_t flags;
  std::int32_t options;
  ConnectPart part;
  std::uint8_t connectionId[24];
  char queueManagerId[48];
};
static_assert(sizeof(ConnectRequest) == 332 && offsetof(ConnectRequest, part) == 120);

struct ObjectDescriptor {
  char eyeCatcher[4];
  std::int32_t version;
  std::int32_t objectType;
  char objectName[48];
  char objectQMgrName[48];
  char dynamicQName[48];
  char alternateUserId[12];
  std::int32_t recsPresent;
  std::int32_t returnedWords[3];
  std::int32_t objectRecOffset;
  std::int32_t responseRecOffset;
  std::uint32_t objectRecPointer;
  std::uint32_t responseRecPointer;
  std::uint8_t alternateSecurityId[40];
  char resolvedQName[48];
  char resolvedQMgrName[48];
  StringDescriptor objectString;
  StringDescriptor selectionString;
  StringDescriptor resolvedObjectString;
  std::int32_t resolvedType;
};
static_assert(sizeof(ObjectDescriptor) == 400 && offsetof(ObjectDescriptor, objectString) == 336);

struct ObjectRecord {
  char objectName[48];
  char objectQMgrName[48];
};

struct ResponseRecord {
  std::int32_t completionCode;
  std::int32_t reason;
};

struct OpenParameters {
  char eyeCatcher[4];
  std::int32_t version;
  std::int32_t length;
  std::int32_t defaultPersistence;
  std::int32_t defaultPutResponse;
  std::int32_t defaultReadAhead;
  std::int32_t reserved;
  char returnedName[48];
  std::int32_t returnedStringOffset;
  std::int32_t returnedStringLength;  // in a request the room for it
};
static_assert(sizeof(OpenParameters) == 84);

struct MessageDescriptor {
  char eyeCatcher[4] = {'M', 'D', ' ', ' '};
  std::int32_t version = 2;
  std::int32_t report = 0;
  std::int32_t messageType = 8;
  std::int32_t expiry = -1;
  std::int32_t feedback = 0;
  std::int32_t encoding = Encoding;
  std::int32_t ccsid = 0;
  char format[8] = {' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '};
  std::int32_t priority = -1;
  std::int32_t persistence = 2;
  std::uint8_t messageId[24] = {};
  std::uint8_t correlationId[24] = {};
  std::int32_t backoutCount = 0;
  char replyToQ[48] = {};
  char replyToQMgr[48] = {};
  char userIdentifier[12] = {};
  std::uint8_t accountingToken[32] = {};
  char identityData[32] = {};
  std::int32_t putApplicationType = 0;
  char putApplicationName[28] = {};
  char putDate[8] = {};
  char putTime[8] = {};
  char originData[4] = {};
  std::uint8_t groupId[24] = {};
  std::int32_t sequenceNumber = 1;
  std::int32_t offset = 0;
  std::int32_t messageFlags = 0;
  std::int32_t originalLength = -1;
};
static_assert(sizeof(MessageDescriptor) == 364 && offsetof(MessageDescriptor, groupId) == 324);

struct PutOptions {
  char eyeCatcher[4];
  std::int32_t version;
  std::int32_t options;
  std::int32_t timeout;
  std::int32_t contextHandle;
  std::int32_t returnedWords[3];
  char resolvedQName[48];
  char resolvedQMgrName[48];
  std::int32_t recsPresent;
  std::int32_t recordFields;
  std::int32_t putRecOffset;
  std::int32_t responseRecOffset;
  std::uint32_t putRecPointer;
  std::uint32_t responseRecPointer;
  std::int64_t originalHandle;  // 1: message properties follow
  std::int64_t newHandle;
  std::int32_t reserved[2];
};
static_assert(sizeof(PutOptions) == 176 && offsetof(PutOptions, originalHandle) == 152);

struct GetOptions {
  char eyeCatcher[4];
  std::int32_t version;
  std::int32_t options;
  std::int32_t waitInterval;
  std::int32_t signals[2];
  char resolvedQName[48];
  std::int32_t matchOptions;
  char groupStatus;
  char segmentStatus;
  char segmentation;
  char reserved1;
  std::uint8_t messageToken[16];
  std::int32_t returnedLength;
  std::int32_t reserved2;
  std::int64_t messageHandle;
};
static_assert(sizeof(GetOptions) == 112 && offsetof(GetOptions, messageHandle) == 104);

struct SubscriptionDescriptor {
  char eyeCatcher[4];
  std::int32_t version;
  std::int32_t options;
  char objectName[48];
  std::uint8_t reserved1[52];
  std::int32_t expiry;
  StringDescriptor objectString;
  StringDescriptor name;
  StringDescriptor userData;
  std::uint8_t correlationId[24];
  std::int32_t priority;
  std::uint8_t accountingToken[32];
  char identityData[32];
  StringDescriptor selectionString;
  std::int32_t reserved2;
  StringDescriptor resolvedObjectString;
};
static_assert(sizeof(SubscriptionDescriptor) == 312 &&
              offsetof(SubscriptionDescriptor, selectionString) == 268);

struct SubscriptionRequestOptions {
  char eyeCatcher[4];
  std::int32_t version;
  std::int32_t options;
  std::int32_t publications;  // returned
};
static_assert(sizeof(SubscriptionRequestOptions) == 16);

struct StatusStructure {
  char eyeCatcher[4];
  std::int32_t version;
  std::int32_t completionCode;
  std::int32_t reason;
  std::int32_t counters[3];
  std::int32_t objectType;
  char objectName[48];
  char objectQMgrName[48];
  char resolvedObjectName[48];
  char resolvedQMgrName[48];
  StringDescriptor objectString;
  StringDescriptor subscriptionName;
  std::int32_t openOptions;
  std::int32_t subscriptionOptions;
};
static_assert(sizeof(StatusStructure) == 272 && offsetof(StatusStructure, objectString) == 224);

// Follows the header where a client asks for messages to be sent ahead.
struct RequestForMessages {
  std::int32_t version;
  std::int32_t handle;
  std::int32_t receivedBytes;
  std::int32_t requestedBytes;
  std::int32_t maxMessageLength;
  std::int32_t options;
  std::int32_t waitInterval;
  std::int32_t queueStatus;
  std::int32_t flags;
  std::int32_t lastReceived;
};
static_assert(sizeof(RequestForMessages) == 40);

// The identifiers follow that the match options name.
struct SelectionOfRequest {
  std::uint16_t index;
  std::uint16_t descriptorVersion;
  std::int32_t ccsid;
  std::int32_t encoding;
  std::int32_t sequenceNumber;
  std::int32_t offset;
  std::int32_t matchOptions;
};
static_assert(sizeof(SelectionOfRequest) == 24);

// In every segment of a message that is sent ahead.
struct MessageAheadPart {
  std::int32_t reserved;
  std::int32_t handle;
  std::int32_t index;
  std::int32_t globalIndex;
  std::int32_t dataLength;  // in this segment
  std::uint16_t segmentIndex;
  std::uint16_t selectionIndex;
};
static_assert(sizeof(MessageAheadPart) == 24);

// In its first segment. Token, flags, queue name and descriptor follow.
struct MessageAheadStart {
  std::int32_t reason;
  std::int32_t length;
  std::int32_t wholeLength;
};

struct MessageToken {
  std::uint64_t number;
  std::uint64_t unused = 0;
};

// A notification has the same layout, with its code and its reason.
struct ControlFlow {
  std::int32_t version;
  std::int32_t handle;
  std::int32_t type;
  std::int32_t value;
};

enum ControlFlowType : std::int32_t {
  FlowConnectionState = 3,
  FlowConsumerState = 5,
  FlowPending = 8,
  FlowCheck = 9,
  FlowReconnected = 17,
};

// Opens the structures of the service-provider verbs and the block of message properties.
struct BlockHeader {
  char eyeCatcher[4];
  std::int32_t version;
  std::int32_t length;
};

struct TagRange {
  BlockHeader header;
  std::int32_t count;
  std::int32_t incrementOffset;  // counted from 1
  std::uint8_t firstTag[24];
  std::int32_t reserved;
};
static_assert(sizeof(TagRange) == 48);

}  // namespace standin
