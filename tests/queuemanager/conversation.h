#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "tests/queuemanager/client_socket.h"
#include "tests/queuemanager/fault_list.h"
#include "tests/queuemanager/interface_values.h"
#include "tests/queuemanager/journal.h"
#include "tests/queuemanager/queues.h"
#include "tests/queuemanager/segments.h"
#include "tests/queuemanager/stream.h"
#include "tests/queuemanager/topics.h"

namespace standin {

struct Conversation;

// A unit of work that a transaction manager controls. Once prepared it outlives the connection.
struct Branch {
  enum class Association { active, suspended, ended };

  UnitOfWork unitOfWork;
  std::map<const Conversation*, Association> members;  // who has started or joined it
  bool prepared = false;
  bool rollbackOnly = false;
};

// What all conversations work on.
struct Core {
  explicit Core(Options given);

  // 24 bytes that never come again. The kind keeps message identifiers, reserved tags and others apart.
  std::string newIdentifier(char kind);

  // Gets and puts that do not say belong to the unit of work.
  bool syncpointByDefault() const { return options.productId.starts_with("KXJW"); }

  const Options options;
  std::string identifier;  // changes only while the queue manager is stopped
  Attributes attributes;   // of the queue manager; guarded by the mutex of the queues
  Queues queues;
  Topics topics;
  std::map<std::string, std::shared_ptr<Branch>> branches;  // guarded as well
  Journal journal;
  FaultList faults;
  std::atomic<bool> stalled = false;
  std::atomic<bool> quiescing = false;

 private:
  const std::int64_t startTime_;
  std::atomic<std::uint64_t> identifiers_ = 0;
};

// An open object or subscription.
struct Handle {
  std::string name;
  std::int32_t objectType = 0;
  std::int32_t options = 0;
  std::vector<std::shared_ptr<Queue>> queues;  // several for a distribution list; none where an open failed
  std::string topic;
  std::shared_ptr<Subscription> subscription;
  bool madeQueue = false;                    // a dynamic queue
  std::uint64_t cursor = NoMessage;          // number of the message browsed last
  std::optional<MessageDescriptor> context;  // of the message got last, for puts that pass it on
  std::optional<Stream> stream;
  std::optional<MulticastDefinition> multicast;  // what its client was told
};

struct GetRequest {
  std::int32_t handle = 0;
  MessageDescriptor descriptor;
  std::size_t descriptorLength = 0;
  GetOptions options = {};
  std::size_t optionsLength = 0;
  std::int32_t bufferLength = 0;
};

struct WaitingGet {
  GetRequest request;
  Fault fault;
  std::shared_ptr<Queue> queue;
  Clock::time_point until;
};

struct NamedObject {
  std::int32_t type = ObjectQueue;
  std::string name;
  std::string topic;
};

// What became of the asynchronous puts since the last status request.
struct AsynchronousPuts {
  std::int32_t done = 0;
  std::int32_t warned = 0;
  std::int32_t failed = 0;
  Result firstProblem;
  NamedObject object;
};

// One connection of an application.
struct Conversation {
  Core& core;
  ClientSocket& socket;

  InitialData agreed = {};
  std::uint8_t clientRandom[12] = {};
  std::uint16_t ccsid = 0;
  bool started = false;            // the initial data are agreed
  Bytes answerAfterSecurity = {};  // initial data held back until a security exchange is over
  bool runsExits = false;          // for data
  bool authenticated = false;      // as the user that the queue manager wants
  std::string userId = {};

  bool connected = false;
  ConnectRequest identity = {};
  std::map<std::int32_t, Handle> handles = {};
  std::int32_t lastHandle = 1000;
  UnitOfWork unitOfWork = {};
  std::shared_ptr<Branch> branch = {};      // takes its place between the start and the end of a branch
  bool openForXa = false;                   // then it outlasts the application's disconnect
  bool closedForXa = false;                 // then it may end without one
  std::optional<std::string> scanned = {};  // the last branch that an open recovery scan has given
  std::optional<WaitingGet> waitingGet = {};
  AsynchronousPuts asynchronousPuts = {};
  Consumption consumption = {};
};

// How many bytes of a structure travel.
std::size_t messageDescriptorLength(std::int32_t version);
std::size_t getOptionsLength(std::int32_t version);
std::size_t putOptionsLength(std::int32_t version);
std::size_t objectDescriptorLength(std::int32_t version, int level);

Handle* findHandle(Conversation& conversation, std::int32_t handle);

// The handle that a request names, opened with one of these options; otherwise the verb is refused.
Handle& requireHandle(Conversation& conversation, std::int32_t handle, std::int32_t options,
                      std::int32_t reason);
std::int32_t addHandle(Conversation& conversation, Handle handle);

// Gives up what the handle holds. Deleting also removes a permanent dynamic queue or a durable subscription.
void closeHandle(Conversation& conversation, std::int32_t handle, bool deleting);

// Where gets and puts under syncpoint belong now.
UnitOfWork* currentUnitOfWork(Conversation& conversation);

bool isSyncpoint(const Core& core, std::int32_t getOptions, const Message& message);
// What the application had open or under way on its own ends. The transaction manager's branches stay.
void endApplication(Conversation& conversation, bool disconnected);

void stopWaiting(Conversation& conversation);

// The application has disconnected, or its socket is gone and its unit of work is backed out.
void endConversation(Conversation& conversation, bool disconnected);

std::size_t segmentSizeOf(const Conversation& conversation, const Fault& fault);

// Begins the reply to a verb.
ReplyWriter replyTo(const Conversation& conversation, std::uint8_t requestType, Result result,
                    std::int32_t handle, const Fault& fault);

std::string propertiesAsSent(std::string block, const Fault& fault);
void writeProperties(ReplyWriter& reply, const std::string& block, const Fault& fault);

// A reply without parts.
Bytes shortReply(const Conversation& conversation, std::uint8_t requestType, Result result,
                 std::int32_t handle = 0);

}  // namespace standin
