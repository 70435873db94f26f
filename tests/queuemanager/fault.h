#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <vector>

// What a test can make the queue manager do wrong.
namespace standin {

using Bytes = std::vector<std::uint8_t>;

// What a client asks for, by the type of the segment that asks, and for the actions on a shared socket by
// 0x40 and the action. The end of a session can only be looked at; a heartbeat can also stay without reply.
// Control flows go by 0x60 and their type. Messages sent ahead and notifications are the queue manager's own.
enum class Step : std::uint8_t {
  initialData = 0x01,
  sessionEnd = 0x05,
  userIdentifier = 0x08,
  heartbeat = 0x09,
  authentication = 0x0A,
  messageAhead = 0x0D,
  requestMessages = 0x0E,
  notification = 0x0F,
  statistics = 0x10,
  startConversation = 0x41,
  endConversation = 0x42,
  requestKeyReset = 0x44,
  keyResetDone = 0x46,
  connectionState = 0x63,
  consumerState = 0x65,
  pendingFlow = 0x68,
  checkFlow = 0x69,
  reconnected = 0x71,
  connect = 0x81,
  disconnect = 0x82,
  open = 0x83,
  close = 0x84,
  get = 0x85,
  put = 0x86,
  putOne = 0x87,
  set = 0x88,
  inquire = 0x89,
  commit = 0x8A,
  backOut = 0x8B,
  serviceProvider = 0x8C,
  status = 0x8D,
  subscribe = 0x8E,
  subscriptionRequest = 0x8F,
  xaStart = 0xA1,
  xaEnd = 0xA2,
  xaOpen = 0xA3,
  xaClose = 0xA4,
  xaPrepare = 0xA5,
  xaCommit = 0xA6,
  xaRollback = 0xA7,
  xaForget = 0xA8,
  xaRecover = 0xA9,
  xaComplete = 0xAA,
};

// Of a transaction call, the completion code is its return value.
struct Result {
  std::int32_t completionCode = 0;
  std::int32_t reason = 0;
};

// A STATUS segment. With a code it reports an error; ends says that the queue manager closes the channel.
struct Status {
  std::int32_t code = 0;
  bool ends = false;
};

enum NotificationCode : std::int32_t {
  GetsInhibited = 1,
  GetsAllowed = 2,
  Quiescing = 7,
  DiscardingEnds = 12,
  StreamFailed = 14,
  PausedByTransaction = 16,
};

struct Notification {
  std::int32_t code = 0;
  std::int32_t reason = 0;
};

enum class Close { never, beforeProcessing, afterProcessing };

// Numbers of a reply that steer how the client reads it.
enum class Field {
  level,                   // initial data
  conversations,           // initial data: conversations per socket
  selectorCount,           // inquire; a larger count than asked for comes with the data it promises
  integerCount,            // inquire, as above
  characterLength,         // inquire, as above
  dataLength,              // get, message sent ahead
  propertiesLength,        // get, put, message sent ahead
  resolvedTextOffset,      // open, put one, subscribe: resolved object string
  resolvedTextLength,      // as above
  returnedTextOffset,      // open, when the queue manager offers returned names
  returnedTextLength,      // as above
  multicastLength,         // open, subscribe: makes a multicast part of this length
  userBlockLength,         // service provider: comes with the data it promises
  outputBlockLength,       // service provider, as above
  tagCount,                // service provider: message identifiers that the client may use
  tagIncrementOffset,      // service provider
  branchCount,             // recover: transaction identifiers; a larger count comes with the data it promises
  globalIdentifierLength,  // recover: in every identifier, whose data stay as they are
};

// Everything that is not set stays as it should be, and several things may go wrong at once:
//
//   queueManager.failNext(Step::put, {.close = Close::afterProcessing});
//   queueManager.failNext(Step::get, {.heartbeats = 2, .segmentSize = 512});
struct Fault {
  int skip = 0;   // so many requests of the step pass unharmed first
  int times = 1;  // then so many are hit; 0: all

  // Takes the place of the reply. A request that fails with completion code 2 is not processed.
  std::optional<Result> result = {};
  std::optional<Status> status = {};
  std::optional<Bytes> securityMessage = {};

  // The reply comes late, or with something before it.
  std::chrono::milliseconds delay = {};
  int heartbeats = 0;
  bool keyReset = false;  // the client is asked to renew its secret key, and the reply waits for that
  bool noReply = false;   // it never comes, and the socket stays open

  // The start of a conversation is answered under this request instead of 0.
  std::uint32_t request = 0;

  // The reply comes in segments of at most this size, which is 512 or more.
  std::size_t segmentSize = 0;

  // The reply is malformed: wrong numbers; any change of the bytes that go out; a single segment cut to this
  // length, which its header then gives.
  std::map<Field, std::int32_t> numbers = {};
  std::function<void(Bytes&)> edit = {};
  std::optional<std::size_t> shortenTo = {};

  // The socket closes: before or after the request is processed, always without a reply; or when so many
  // bytes of the reply are out.
  Close close = Close::never;
  std::optional<std::size_t> breakOffAfter = {};

  // Of a message that is sent ahead: a notification for its handle and then a pause behind its first segment,
  // and a notification right behind its last one. What the conversation sends later keeps its order.
  std::optional<Notification> between = {};
  std::chrono::milliseconds pause = {};
  std::optional<Notification> behind = {};
};

// Whether the request fails without being processed.
inline bool isRefused(const Fault& fault) {
  return fault.result && fault.result->completionCode == 2;
}

// Whether a wrong length comes with the data it promises: when there is less, and the length is not absurd.
inline bool isPromised(std::int32_t length, std::size_t there) {
  return length > static_cast<std::int32_t>(there) && length < 100'000;
}

inline std::int32_t numberOr(const Fault& fault, Field field, std::int32_t right) {
  auto wrong = fault.numbers.find(field);
  return wrong == fault.numbers.end() ? right : wrong->second;
}

}  // namespace standin
