#include "tests/queuemanager/session_start.h"

#include <sys/random.h>
#include <unistd.h>

#include <algorithm>
#include <functional>

#include "tests/queuemanager/compression.h"
#include "tests/queuemanager/password_protection.h"

namespace standin {

namespace {

constexpr std::int32_t LogonRefused = 22;
constexpr std::int32_t UserAndPassword = 1;
constexpr std::uint16_t NoAlgorithm = 0xFFFF;

// Error flags of an answer that does not accept the proposal as it stands.
enum Errors1 : std::uint8_t { SegmentTooLong = 0x04, LevelTooHigh = 0x08, MessageTooLong = 0x10 };
enum Errors3 : std::uint8_t { HeaderCompressionRefused = 0x01, MessageCompressionRefused = 0x02 };
enum Errors4 : std::uint8_t { AlgorithmsRefused = 0x10 };

std::size_t recordLength(int level) {
  if (level < 3) return offsetof(InitialData, capabilities2);
  if (level < 4) return offsetof(InitialData, queueManagerName);
  if (level < 8) return offsetof(InitialData, errors3);
  if (level < 9) return offsetof(InitialData, conversationsPerSocket);
  if (level < 10) return offsetof(InitialData, queueManagerId);
  return level < 13 ? offsetof(InitialData, passwordAlgorithms) : sizeof(InitialData);
}

InitialData readProposal(std::span<const std::uint8_t> segment) {
  std::span<const std::uint8_t> record = segment.subspan(sizeof(SegmentHeader));
  InitialData proposal = {};
  std::memcpy(&proposal, record.data(), std::min(record.size(), sizeof proposal));
  expect(std::memcmp(proposal.eyeCatcher, "ID  ", 4) == 0, "the initial data have no \"ID  \"");
  expect(record.size() == recordLength(proposal.level),
         "the initial data have a wrong length for their level");
  expect(proposal.indications == 0 && proposal.errors1 == 0 && proposal.errors2 == 0 &&
             proposal.errors3 == 0 && proposal.errors4 == 0,
         "a client reports errors in its initial data");
  expect(proposal.level < 3 || proposal.ccsid == headerOf(segment).ccsid,
         "the initial data name another CCSID");
  expect(proposal.extension == (proposal.level < 8 ? 0 : 138),
         "the initial data have a wrong extension value");
  return proposal;
}

std::uint16_t chooseAlgorithm(const InitialData& proposal) {
  auto& offered = proposal.passwordAlgorithms;
  for (std::uint16_t algorithm : {BlockProtection, NoProtection}) {
    if (std::find(std::begin(offered), std::end(offered), algorithm) != std::end(offered)) return algorithm;
  }
  return NoAlgorithm;
}

// The first entry of a list counts. When we do not know it, the list shrinks to those that we know.
template <std::size_t N>
bool settleCompression(std::uint8_t (&list)[N], int known) {
  auto isKnown = [known](std::uint8_t code) { return (code & ~known) == 0; };
  if (list[0] == EmptyEntry || isKnown(list[0])) return true;
  std::uint8_t* end = std::remove_if(std::begin(list), std::end(list), std::not_fn(isKnown));
  if (end == list) *end++ = NoCompression;
  std::fill(end, std::end(list), EmptyEntry);
  return false;
}

// Lowers what is too much and says so in the error flags.
bool adjust(InitialData& answer, const Options& options) {
  if (answer.level > options.level) {
    answer.level = static_cast<std::uint8_t>(options.level);
    answer.errors1 |= LevelTooHigh;
  }
  if (answer.maxSegmentSize > options.maxSegmentSize) {
    answer.maxSegmentSize = options.maxSegmentSize;
    answer.errors1 |= SegmentTooLong;
  }
  if (answer.maxMessageLength > options.maxMessageLength) {
    answer.maxMessageLength = options.maxMessageLength;
    answer.errors1 |= MessageTooLong;
  }
  if (answer.level >= 8 && !settleCompression(answer.headerCompression, options.compression)) {
    answer.errors3 |= HeaderCompressionRefused;
  }
  if (answer.level >= 8 && !settleCompression(answer.messageCompression, options.compression)) {
    answer.errors3 |= MessageCompressionRefused;
  }
  if (answer.level >= 13 && chooseAlgorithm(answer) == NoAlgorithm) answer.errors4 |= AlgorithmsRefused;
  return answer.errors1 == 0 && answer.errors3 == 0 && answer.errors4 == 0;
}

void introduce(InitialData& answer, const Core& core) {
  const Options& options = core.options;
  setText(answer.queueManagerName, options.name);
  setText(answer.queueManagerId, core.identifier);
  setText(answer.productId, options.productId);
  answer.processId = static_cast<std::uint32_t>(getpid());
  answer.threadId = static_cast<std::uint32_t>(gettid());
  answer.traceId = 0;
}

void settlePasswordProtection(InitialData& answer) {
  std::uint16_t algorithm = chooseAlgorithm(answer);
  std::fill(std::begin(answer.passwordAlgorithms), std::end(answer.passwordAlgorithms), NoAlgorithm);
  answer.passwordAlgorithms[0] = algorithm;
  if (getrandom(answer.random, sizeof answer.random, 0) != sizeof answer.random)
    throw ProtocolError("no random bytes");
}

std::string textAt(std::span<const std::uint8_t> bytes, std::size_t begin, std::size_t length) {
  auto text = bytes.subspan(begin, length);
  return {text.begin(), text.end()};
}

}  // namespace

Bytes answerInitialData(Conversation& conversation, std::span<const std::uint8_t> segment,
                        const Fault& fault) {
  const Options& options = conversation.core.options;
  InitialData proposal = readProposal(segment);
  InitialData answer = proposal;
  bool accepted = adjust(answer, options);
  std::size_t length = recordLength(answer.level);
  introduce(answer, conversation.core);
  auto conversations = std::min(proposal.conversationsPerSocket, options.conversationsPerSocket);
  answer.conversationsPerSocket = static_cast<std::uint32_t>(
      numberOr(fault, Field::conversations, static_cast<std::int32_t>(conversations)));
  if (accepted) {
    settlePasswordProtection(answer);
    conversation.started = true;
    std::memcpy(conversation.clientRandom, proposal.random, sizeof proposal.random);
  }
  conversation.agreed = answer;
  answer.level = static_cast<std::uint8_t>(numberOr(fault, Field::level, answer.level));
  if (answer.level < 9) conversation.agreed.conversationsPerSocket = 0;
  return singleSegment(SegmentInitial, accepted ? 0 : FlagError, conversation.ccsid, &answer, length);
}

void takeUserIdentifier(Conversation& conversation, std::span<const std::uint8_t> segment) {
  UserIdentification user = {};
  std::size_t length = conversation.agreed.level < 5 ? offsetof(UserIdentification, longUserId) : sizeof user;
  expect(segment.size() == sizeof(SegmentHeader) + length, "a user identifier has a wrong length");
  std::memcpy(&user, segment.data() + sizeof(SegmentHeader), length);
  expect(std::memcmp(user.eyeCatcher, "UID ", 4) == 0, "a user identifier has no \"UID \"");
  conversation.userId = textOf(user.userId);
}

Bytes answerAuthentication(Conversation& conversation, std::span<const std::uint8_t> segment) {
  std::span<const std::uint8_t> record = segment.subspan(sizeof(SegmentHeader));
  Authentication head = {};
  expect(record.size() >= sizeof head, "an authentication is too short");
  std::memcpy(&head, record.data(), sizeof head);
  expect(std::memcmp(head.eyeCatcher, "CAUT", 4) == 0, "an authentication has no \"CAUT\"");
  expect(head.userIdLength >= 0 && head.announcedUserIdLength >= head.userIdLength &&
             head.passwordLength >= 0 && head.announcedPasswordLength >= head.passwordLength,
         "an authentication has wrong lengths");

  auto userLength = static_cast<std::size_t>(head.userIdLength);
  auto passwordLength = static_cast<std::size_t>(head.passwordLength);
  bool isProtected =
      head.type == UserAndPassword && conversation.agreed.passwordAlgorithms[0] == BlockProtection;
  std::size_t sentLength = isProtected ? fullBlocks(passwordLength) : passwordLength;
  std::size_t length = sizeof head + userLength + sentLength;
  if (conversation.socket.isShared()) length += fillAfter(length);
  expect(record.size() == length, "an authentication does not have the length it gives");
  std::string user = textAt(record, sizeof head, userLength);
  std::string password = textAt(record, sizeof head + userLength, sentLength);
  const Options& options = conversation.core.options;
  if (isProtected) {
    password = removeProtection(password, options.passwordTable, conversation.clientRandom,
                                conversation.agreed.random);
  }
  std::string expected = options.password;
  expected.resize(sentLength);
  bool right = user == options.user && passwordLength == options.password.size() && password == expected;
  if (!options.user.empty() && !right) return statusSegment(conversation.ccsid, {LogonRefused, false});

  conversation.authenticated = true;
  conversation.userId = user;
  return statusSegment(conversation.ccsid, {});
}

Bytes securitySegment(std::uint16_t ccsid, const Bytes& message) {
  auto length = static_cast<std::uint32_t>(message.size());
  Bytes data(sizeof length);
  std::memcpy(data.data(), &length, sizeof length);
  data.insert(data.end(), message.begin(), message.end());
  return singleSegment(SegmentSecurity, FlagAnswerWanted, ccsid, data.data(), data.size());
}

Bytes readSecurityMessage(std::span<const std::uint8_t> segment) {
  std::uint32_t length = 0;
  std::size_t start = sizeof(SegmentHeader) + sizeof length;
  expect(segment.size() >= start, "a security message has no length");
  std::memcpy(&length, segment.data() + sizeof(SegmentHeader), sizeof length);
  expect(segment.size() == start + length, "a security message does not have the length it gives");
  return {segment.begin() + static_cast<std::ptrdiff_t>(start), segment.end()};
}

Bytes statusSegment(std::uint16_t ccsid, Status status) {
  std::uint8_t flags = status.ends ? FlagChannelEnds : 0;
  if (status.code == 0) return singleSegment(SegmentStatus, flags, ccsid);
  StatusData data{sizeof data, status.code};
  return singleSegment(SegmentStatus, flags | FlagError, ccsid, &data, sizeof data);
}

}  // namespace standin
