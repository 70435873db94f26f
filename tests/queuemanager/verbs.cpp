/*
 * Answers the verbs of a conversation. answerVerb checks the header, insists on a connect first
 * and passes the request to dispatch, which picks the function by type. A function refuses by
 * throwing VerbRefused, which becomes a short reply with the reason; a ProtocolError passes
 * through to the caller. The connect sets the identity and the flag that later verbs rely on, and
 * disconnecting and ending a unit of work are handled here too.
 */
#include "tests/queuemanager/verbs.h"

#include <algorithm>

namespace standin {

namespace {

// The complement is 0x001D00E0; a connect with one of these bits set is rejected.
constexpr std::int32_t ClientSideOptions = ~static_cast<std::int32_t>(0xFFE2FF1F);  // never sent
constexpr std::int32_t ClientApplication = 11;
constexpr std::int32_t Reconnects = 4;  // flag of a connect

// The structure grew at its end, so a lower level sends a shorter one: below 3 it stops before the
// flags, below 8 before the part, below 10 before the connection identifier.
std::size_t connectLength(int level) {
  if (level < 3) return offsetof(ConnectRequest, flags);
  if (level < 8) return offsetof(ConnectRequest, part);
  return level < 10 ? offsetof(ConnectRequest, connectionId) : sizeof(ConnectRequest);
}

void checkConnect(const ConnectRequest& request, int level) {
  expect(request.applicationType == ClientApplication, "the connect request has a wrong application type");
  expect(request.accountingToken[31] == ClientApplication, "the accounting token does not end with its type");
  expect((request.options & ClientSideOptions) == 0, "the connect request holds client-side options");
  // Below level 8 the part is not sent, so there is nothing in it to check.
  if (level < 8) return;
  // Level 12 and above must send version 2 with capability 1, levels 8 to 11 version 1 with 0.
  bool capable = level >= 12;
  expect(std::memcmp(request.part.eyeCatcher, "FCNO", 4) == 0, "the connect request has no \"FCNO\"");
  expect(request.part.version == (capable ? 2 : 1) && request.part.capabilities == (capable ? 1 : 0),
         "\"FCNO\" has a wrong version or wrong capability flags");
}

Bytes dispatch(Conversation& conversation, const Flow& request, const Fault& fault) {
  // Tested first, because the switch has no cases for these types and would reject them.
  if (isTransactionCall(request.type)) return answerTransaction(conversation, request, fault);
  switch (static_cast<Step>(request.type)) {
    case Step::connect: return connectApplication(conversation, request, fault);
    case Step::disconnect: return disconnectApplication(conversation, request, fault);
    case Step::open: return openObject(conversation, request, fault);
    case Step::close: return closeObject(conversation, request, fault);
    case Step::get: return getMessage(conversation, request, fault);
    case Step::put:
    case Step::putOne: return putMessage(conversation, request, fault);
    case Step::set: return setAttributes(conversation, request, fault);
    case Step::inquire: return inquireAttributes(conversation, request, fault);
    case Step::commit:
    case Step::backOut: return endUnitOfWork(conversation, request, fault);
    case Step::serviceProvider: return serveProvider(conversation, request, fault);
    case Step::status: return reportStatus(conversation, request, fault);
    case Step::subscribe: return subscribe(conversation, request, fault);
    case Step::subscriptionRequest: return requestPublication(conversation, request, fault);
    default: throw ProtocolError("unknown request");
  }
}

// A put looks for itself, since an asynchronous one has no reply.
bool isPut(const Flow& request) {
  return static_cast<Step>(request.type) == Step::put || static_cast<Step>(request.type) == Step::putOne;
}

void checkApiHeader(const Flow& request) {
  // Must come first: apiHeaderOf copies from the bytes without checking their length.
  expect(request.bytes.size() >= FirstPart, "the request is shorter than its headers");
  ApiHeader header = apiHeaderOf(request);
  // A close may use the completion code for an index, and a transaction call the reason for its
  // flags; elsewhere both must be 0.
  bool holdsIndex = static_cast<Step>(request.type) == Step::close;
  expect(
      (header.completionCode == 0 || holdsIndex) && (header.reason == 0 || isTransactionCall(request.type)),
      "the request holds a result");
  expect(bigEndian(header.callLength) >= request.bytes.size(), "the call length is less than the request");
}

}  // namespace

Bytes answerVerb(Conversation& conversation, const Flow& request, const Fault& fault) {
  checkApiHeader(request);
  expect(conversation.connected || request.type == FirstVerb, "a verb comes before the connect");
  try {
    // Thrown inside the try so that a refusal wanted by a test is answered like a real one. The
    // verb is not carried out.
    if (isRefused(fault) && !isPut(request)) throw VerbRefused{fault.result->reason};
    return dispatch(conversation, request, fault);
  } catch (const VerbRefused& refused) {
    return shortReply(conversation, request.type, failure(refused.reason));
  }
}

Bytes connectApplication(Conversation& conversation, const Flow& request, const Fault& fault) {
  int level = conversation.agreed.level;
  FlowReader reader(request);
  // The agreed level fixes the exact length, and expectEnd rejects a longer request.
  std::size_t length = connectLength(level);
  ConnectRequest connect = reader.structure<ConnectRequest>(length);
  reader.expectEnd();
  expect(!conversation.connected, "a connection is connected again");
  checkConnect(connect, level);
  const Options& options = conversation.core.options;
  // Authentication is demanded when a user is configured. A refusal leaves connected false, so
  // other verbs are still rejected.
  if (!options.user.empty() && !conversation.authenticated) throw VerbRefused{ReasonNotAuthorised};

  conversation.identity = connect;
  conversation.connected = true;
  if (connect.flags & Reconnects) {  // so that a handle of the earlier conversation does not fit by chance
    // Uses the count from before this connect: after 1000 connects, 1000 % 997 = 3, so the handles
    // move on by 4.
    conversation.lastHandle += 1 + conversation.core.journal.counters().connects % 997;
  }
  conversation.core.journal.count(&Counters::connects, 1);
  conversation.core.journal.count(&Counters::connections, 1);

  ConnectRequest answer = connect;
  answer.part.capabilities = options.capabilities;
  // Cleared first, so that the bytes after the new identifier are zero and nothing from the client
  // is echoed.
  std::memset(answer.part.connectionTag, 0, sizeof answer.part.connectionTag);
  std::string connectionId = conversation.core.newIdentifier('C');
  std::memcpy(answer.part.connectionTag, connectionId.data(), connectionId.size());
  ReplyWriter reply = replyTo(conversation, request.type, Done, 0, fault);
  // The connection identifier is left out at levels that send it, and a lower level gets the
  // shorter length it used itself.
  reply.bytes(&answer, std::min(length, offsetof(ConnectRequest, connectionId)));
  return reply.finish();
}

// A conversation that is open for XA ends through endApplication, others through endConversation.
Bytes disconnectApplication(Conversation& conversation, const Flow& request, const Fault&) {
  FlowReader(request).expectEnd();
  (conversation.openForXa ? endApplication : endConversation)(conversation, true);
  return shortReply(conversation, request.type, Done);
}

Bytes endUnitOfWork(Conversation& conversation, const Flow& request, const Fault&) {
  constexpr std::int32_t ReasonNotAllowedHere = 2012;
  FlowReader(request).expectEnd();
  // While a branch is active, its outcome belongs to the transaction calls, so an ordinary commit
  // or back out is refused.
  if (conversation.branch) throw VerbRefused{ReasonNotAllowedHere};
  std::lock_guard lock(conversation.core.queues.mutex);
  if (static_cast<Step>(request.type) == Step::commit) {
    conversation.core.queues.commit(conversation.unitOfWork);
  } else {
    conversation.core.queues.backOut(conversation.unitOfWork);
  }
  return shortReply(conversation, request.type, Done);
}

}  // namespace standin
