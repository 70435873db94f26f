// What a client without a security exit says at the start of a session.
#include <cstring>

#include "lib/client/exits/channel_exits.h"
#include "lib/client/flows/segment_header.h"
#include "lib/client/session/channel_status.h"
#include "lib/client/session/session_functions.h"
#include "lib/client/session/session_record.h"
#include "lib/client/session/session_results.h"
#include "lib/client/session/session_segments.h"
#include "platform/channel/channel_environment.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"

namespace kx {
namespace {

constexpr std::uint32_t longUserIdsSince = 5;  // protocol level
constexpr std::size_t securityIdLength = 40;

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

std::int32_t send(Work* work, SegmentType type, const void* data, std::uint32_t dataLength) {
  const auto length = static_cast<std::uint32_t>(tshLength) + dataLength;
  char* segment = nullptr;
  if (const auto result = newSessionSegment(work, length, &segment); result != 0) return result;
  SegmentWriter writer(segment, length);
  writeSegmentHeader(writer, type, flowAnswerExpected, work->pSess->LocalCcsid);
  writer.raw(data, dataLength);
  auto result = checkConversion(work, segment, length);
  if (result == 0) result = sendSessionSegment(work, segment, length);
  freeSessionSegment(work, segment);
  return result;
}

std::int32_t sendUserIdentifier(Work* work) {
  const auto user = currentUser();
  const bool withLongUserId = work->pSess->ProtocolLevel >= longUserIdsSince;
  return send(work, segmentUserId, &user,
              withLongUserId ? sizeof user : offsetof(UserIdentification, LongUserIdentifier));
}

std::int32_t sendEmptyMessage(Work* work) {
  constexpr std::uint32_t messageLength = 0;
  return send(work, segmentSecurity, &messageLength, sizeof messageLength);
}

std::int32_t readMessageLength(Work* work, const char* segment, std::uint32_t length,
                               std::uint32_t* messageLength) {
  SegmentReader reader(segment, length);
  reader.seek(tshLength);
  *messageLength = reader.u32();
  if (reader.complete() && *messageLength <= reader.left()) return 0;
  return rrxError2(&work->Error, stateNotAllowed,
                   {.number = {wrongSegmentType, segmentSecurity}, .text = {channelNameOf(work->pSess)}});
}

// 0 for a message that wants an answer.
std::int32_t readReply(Work* work, const char* segment, std::uint32_t length) {
  if (const auto result = checkRefusal(work, segment, length); result != 0) return result;
  std::uint32_t messageLength = 0;
  switch (readSegmentHeader(segment, length).Type) {
    case segmentStatus: return securityExchangeComplete;
    case segmentSecurity: return readMessageLength(work, segment, length, &messageLength);
    default: return reportUnexpectedSegment(work, segment, length, exitsUserIdFlow, 1);
  }
}

std::int32_t receiveReply(Work* work) {
  char* segment = nullptr;
  std::uint32_t length = 0;
  if (const auto result = receiveSessionSegment(work, &segment, &length); result != 0) return result;
  const auto result = readReply(work, segment, length);
  freeSessionSegment(work, segment);
  return result;
}

}  // namespace

std::int32_t rexSecurityExchange(Work* work, const char* segment, std::uint32_t length) {
  FunctionTrace trace(componentClient, exitsSecurityExchange);
  std::uint32_t messageLength = 0;
  auto result = readMessageLength(work, segment, length, &messageLength);
  if (result != 0) return trace.result(result);
  if (messageLength != 0) return trace.result(sendEmptyMessage(work));
  result = send(work, segmentStatus, nullptr, 0);
  return trace.result(result != 0 ? result : securityExchangeComplete);
}

std::int32_t rexSecurityUserIdFlow(Work* work) {
  FunctionTrace trace(componentClient, exitsUserIdFlow);
  auto result = sendUserIdentifier(work);
  if (work->pSess->AwaitedReplies == 0) return trace.result(result);
  while (result == 0) {
    result = receiveReply(work);
    if (result == 0) result = sendEmptyMessage(work);
  }
  return trace.result(result);
}

}  // namespace kx
