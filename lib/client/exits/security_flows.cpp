// What the two ends of a new session say to each other about security: their exits' messages, or only who the
// application's user is.
#include <cstring>

#include "lib/client/exits/channel_exits.h"
#include "lib/client/exits/exit_call.h"
#include "lib/client/exits/exit_entries.h"
#include "lib/client/exits/security_exit.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "lib/client/segments/session_segments.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/channel_environment.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/common/trace.h"

namespace kx {
namespace {

constexpr std::int32_t answerMissing = 0x20009552;
constexpr std::size_t securityIdLength = 40;

// In front of every message.
constexpr std::uint32_t messagePrefix = tshLength + sizeof(std::uint32_t);
constexpr std::uint32_t roomToBegin = 4000 - messagePrefix;

// As it travels.
struct UserIdentification {
  char EyeCatcher[4];
  char UserIdentifier[shortUserNameLength];
  char Password[12];
  char LongUserIdentifier[longUserNameLength];
  char SecurityIdentifier[securityIdLength];
};
static_assert(sizeof(UserIdentification) == 132);

UserIdentification currentUser() {
  UserIdentification user;
  std::memcpy(user.EyeCatcher, "UID ", sizeof user.EyeCatcher);
  std::memset(user.Password, ' ', sizeof user.Password);
  std::memset(user.LongUserIdentifier, 0, sizeof user.LongUserIdentifier);
  std::int32_t length = sizeof user.LongUserIdentifier;
  xcsQueryValueForSubpool(xcsIC_MINI_SUBPOOL, valueUserIdentifier, user.LongUserIdentifier, &length);
  xcsBlankPad(user.LongUserIdentifier, sizeof user.LongUserIdentifier);
  xcsGetUserShortName(user.LongUserIdentifier, user.UserIdentifier);
  cccUpper(user.UserIdentifier, sizeof user.UserIdentifier);
  std::memset(user.SecurityIdentifier, 0, sizeof user.SecurityIdentifier);
  length = sizeof user.SecurityIdentifier;
  xcsQueryValueForSubpool(xcsIC_MINI_SUBPOOL, valueSecurityIdentifier, user.SecurityIdentifier, &length);
  return user;
}

// ---- What this end says ----

std::int32_t send(Work* work, SegmentType type, std::string_view data) {
  const auto length = static_cast<std::uint32_t>(tshLength + data.size());
  char* segment = nullptr;
  if (const auto result = newSessionSegment(work, length, &segment); result != 0) return result;
  SegmentWriter writer(segment, length);
  writeSegmentHeader(writer, type, flowAnswerExpected, work->pSess->LocalCcsid);
  writer.raw(data.data(), data.size());
  auto result = checkConversion(work, segment, length);
  if (result == 0) result = sendSessionSegment(work, segment, length);
  freeSessionSegment(work, segment);
  return result;
}

std::int32_t sendUserIdentifier(Work* work) {
  const auto user = currentUser();
  const bool withLongUserId = work->pSess->ProtocolLevel >= levelOfLongUserIds;
  const auto length = withLongUserId ? sizeof user : offsetof(UserIdentification, LongUserIdentifier);
  return send(work, segmentUserId, {reinterpret_cast<const char*>(&user), length});
}

std::int32_t sendMessage(Work* work, std::string_view message) {
  const auto length = static_cast<std::uint32_t>(message.size());
  std::string data(reinterpret_cast<const char*>(&length), sizeof length);
  data += message;
  return send(work, segmentSecurity, data);
}

// The last word of an exchange. Only an exit gives a code: that all is well.
std::int32_t sendEnd(Work* work, bool withCode) {
  const auto result =
      send(work, segmentStatus, withCode ? std::string_view("\0\0\0\0", 4) : std::string_view());
  return result != 0 ? result : securityExchangeComplete;
}

// ---- What the partner says ----

std::int32_t readMessage(Work* work, const char* segment, std::uint32_t length, std::string_view* message) {
  SegmentReader reader(segment, length);
  reader.seek(tshLength);
  const auto messageLength = reader.u32();
  const char* data = reader.take(messageLength);
  if (reader.complete()) {
    *message = {data, messageLength};
    return 0;
  }
  return rrxError2(&work->Error, stateNotAllowed,
                   {.number = {wrongSegmentType, segmentSecurity}, .text = {channelNameOf(work->pSess)}});
}

// 0 for a message that wants an answer.
std::int32_t readReply(Work* work, const char* segment, std::uint32_t length, std::string_view* message) {
  if (const auto result = checkRefusal(work, segment, length); result != 0) return result;
  const auto type = readSegmentHeader(segment, length).Type;
  if (type == segmentSecurity) return readMessage(work, segment, length, message);
  if (const auto result = checkExitAnswered(work); result != 0) return result;
  if (type == segmentStatus) return securityExchangeComplete;
  return reportUnexpectedSegment(work, segment, length, exitsUserIdFlow, 1);
}

std::int32_t hearReply(Work* work, std::uint32_t room, SecurityTalk* talk) {
  char* segment = nullptr;
  std::uint32_t length = 0;
  if (const auto result = receiveSessionSegment(work, &segment, &length); result != 0) return result;
  std::string_view message;
  const auto result = readReply(work, segment, length, &message);
  if (result == 0) hear(talk, message, room);
  freeSessionSegment(work, segment);
  return result;
}

// ---- The exchange ----

std::int32_t answer(Work* work, std::int32_t reason, SecurityTalk* talk) {
  if (!rexHasSecurityExit(work->pSess)) return sendMessage(work, {});
  if (const auto result = askSecurityExit(work, reason, talk); result != 0) return result;
  return sendMessage(work, talk->speaks ? talk->answer : std::string_view());
}

// The partner leaves the first word to this end.
std::int32_t open(Work* work, std::uint32_t room, SecurityTalk* talk) {
  if (!rexHasSecurityExit(work->pSess)) return sendEnd(work, false);
  if (const auto result = askSecurityExit(work, KXXR_INITIATE_SECURITY, talk); result != 0) return result;
  if (!talk->speaks) return sendEnd(work, true);
  if (const auto result = sendMessage(work, talk->answer); result != 0) return result;
  if (const auto result = hearReply(work, room, talk); result != 0) return result;
  return answer(work, KXXR_SECURITY_MESSAGE, talk);
}

}  // namespace

std::int32_t checkExitAnswered(Work* work) {
  const SecurityExit* security = securityExitOf(work->pSess);
  if (security == nullptr || !security->ReplyRequested) return 0;
  return rrxError2(&work->Error, answerMissing, {.text = {channelNameOf(work->pSess)}});
}

std::int32_t rexSecurityExchange(Work* work, const char* segment, std::uint32_t length) {
  FunctionTrace trace(componentClient, exitsSecurityExchange);
  std::string_view message;
  if (const auto result = readMessage(work, segment, length, &message); result != 0)
    return trace.result(result);
  const RSES* session = work->pSess;
  const auto room = session->Conversation->MaxSize - messagePrefix;
  SecurityTalk talk;
  hear(&talk, message, room);
  const SecurityExit* security = securityExitOf(session);
  const bool opens = message.empty() && (security == nullptr || !security->Called);
  return trace.result(opens ? open(work, room, &talk) : answer(work, KXXR_SECURITY_MESSAGE, &talk));
}

std::int32_t rexSecurityUserIdFlow(Work* work) {
  FunctionTrace trace(componentClient, exitsUserIdFlow);
  const RSES* session = work->pSess;
  const SecurityExit* security = securityExitOf(session);
  if (security != nullptr && security->Called) return 0;

  SecurityTalk talk;
  std::int32_t result = 0;
  if (rexHasSecurityExit(session)) {
    hear(&talk, {}, roomToBegin);
    result = answer(work, KXXR_INITIATE_SECURITY, &talk);
  } else {
    result = sendUserIdentifier(work);
    if (session->AwaitedReplies == 0) return trace.result(result);
  }
  while (result == 0) {
    result = hearReply(work, roomToBegin, &talk);
    if (result == 0) result = answer(work, KXXR_SECURITY_MESSAGE, &talk);
  }
  return trace.result(result);
}

}  // namespace kx
