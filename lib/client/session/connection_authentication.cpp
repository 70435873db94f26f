#include "lib/client/session/connection_authentication.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string_view>

#include "lib/client/exits/channel_exits.h"
#include "lib/client/records/channel_status.h"
#include "lib/client/records/conversation_block.h"
#include "lib/client/records/session_functions.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "lib/client/segments/session_segments.h"
#include "lib/client/session/authentication_segment.h"
#include "lib/client/session/initial_data.h"
#include "lib/client/session/password_protection.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/thread_work_area.h"

namespace kx {
namespace {

constexpr std::uint32_t segmentSize = 4000;
constexpr std::size_t roomForTexts = segmentSize - authenticationHeadLength - longestPasswordPadding - 3;

// ---- Who connects ----

// A text of the security parameters: where the pointer leads, else at the offset from their start.
std::string_view textOf(const KXCSP& parameters, const char* pointer, std::int32_t offset,
                        std::int32_t length) {
  if (pointer == nullptr && offset != 0) pointer = reinterpret_cast<const char*>(&parameters) + offset;
  return pointer == nullptr || length <= 0 ? std::string_view{}
                                           : std::string_view(pointer, static_cast<std::size_t>(length));
}

std::string_view userIdOf(const KXCSP& parameters) {
  return textOf(parameters, parameters.UserIdPtr, parameters.UserIdOffset, parameters.UserIdLength);
}

std::string_view passwordOf(const KXCSP& parameters) {
  return textOf(parameters, parameters.PasswordPtr, parameters.PasswordOffset, parameters.PasswordLength);
}

// With copies of both texts, which an exit may change as soon as another connect has its turn.
struct Credentials {
  ~Credentials() { explicit_bzero(texts, sizeof texts); }

  bool given = false;
  std::int32_t type = KXAUTH_NONE;
  std::size_t userIdLength = 0;
  std::size_t passwordLength = 0;
  char texts[roomForTexts];  // the password directly behind the user
  // The partner is told how long the texts may be, which hides whose are sent.
  std::size_t announcedUserIdLength = 0;
  std::size_t announcedPasswordLength = 0;
};

void announce(const KXCSP& parameters, Credentials* credentials) {
  credentials->announcedUserIdLength =
      std::max(credentials->announcedUserIdLength, userIdOf(parameters).size());
  credentials->announcedPasswordLength =
      std::max(credentials->announcedPasswordLength, passwordOf(parameters).size());
}

std::int32_t reportUnusable(Work* work, std::size_t value) {
  return rrxError2(&work->Error, stateNotAllowed,
                   {.number = {wrongPasswordProtection, static_cast<std::int32_t>(value)},
                    .text = {channelNameOf(work->pSess)}});
}

std::int32_t take(Work* work, const KXCSP& parameters, Credentials* credentials) {
  if (work->pSess->PasswordProtection == protectionUnsettled) return reportProtectionFailure(work);
  const auto userId = userIdOf(parameters), password = passwordOf(parameters);
  const auto textLength = userId.size() + password.size();
  if (textLength > roomForTexts) return reportUnusable(work, textLength);
  announce(parameters, credentials);
  credentials->given = true;
  credentials->type = parameters.AuthenticationType;
  credentials->userIdLength = userId.size();
  credentials->passwordLength = password.size();
  std::ranges::copy(password, std::ranges::copy(userId, credentials->texts).out);
  return 0;
}

// The connect options are the connect's own copy, in which an offset alone has become a pointer.
std::int32_t findParameters(const KXCNO* options, const KXCSP** parameters) {
  if (options->Version < 5) return 0;
  if (options->SecurityParmsPtr != nullptr && options->SecurityParmsOffset != 0)
    return KXRC_CHANNEL_DEFINITION_GIVEN_TWICE;
  *parameters = options->SecurityParmsPtr;
  return 0;
}

std::int32_t findCredentials(Work* work, const KXCNO* options, Credentials* credentials) {
  const KXCSP* parameters = nullptr;
  if (const auto result = findParameters(options, &parameters); result != 0) return result;
  if (parameters != nullptr) announce(*parameters, credentials);
  std::optional<MutexHold> exitTurn;
  if (rexHasSecurityExit(work->pSess))
    if (const auto result = rexCallSecParmsExit(work, &parameters, &exitTurn); result != 0) return result;
  return parameters != nullptr ? take(work, *parameters, credentials) : 0;
}

// ---- The flow ----

std::uint32_t writeCredentials(const RSES& session, const Credentials& credentials, char* segment) {
  const AuthenticationData head{
      .EyeCatcher = {'C', 'A', 'U', 'T'},
      .AuthenticationType = credentials.type,
      .AnnouncedUserIdLength = static_cast<std::int32_t>(credentials.announcedUserIdLength),
      .AnnouncedPasswordLength = static_cast<std::int32_t>(credentials.announcedPasswordLength),
      .UserIdLength = static_cast<std::int32_t>(credentials.userIdLength),
      .PasswordLength = static_cast<std::int32_t>(credentials.passwordLength),
  };
  SegmentWriter writer(segment, segmentSize);
  writeSegmentHeader(writer, segmentConnectionAuthentication, flowSingle, session.LocalCcsid);
  writer.raw(&head, sizeof head);
  writer.raw(credentials.texts, credentials.userIdLength + credentials.passwordLength);
  return static_cast<std::uint32_t>(writer.position());
}

std::int32_t sendCredentials(Work* work, const Credentials& credentials, char* segment) {
  const RSES* session = work->pSess;
  auto length = writeCredentials(*session, credentials, segment);
  if (const auto result = checkConversion(work, segment, length); result != 0) return result;
  if (session->PasswordProtection != protectionNone &&
      rppProtectPassword(work, session, PasswordDirection::protect, segment, &length) != 0)
    return reportUnusable(work, 0);
  if (hasOption(session->Conversation, convShared))
    while (length % 4 != 0) segment[length++] = 0;
  return sendSessionSegment(work, segment, length);
}

std::int32_t awaitAcceptance(Work* work) {
  char* segment = nullptr;
  std::uint32_t length = 0;
  if (const auto result = receiveSessionSegment(work, &segment, &length); result != 0) return result;
  auto result = checkRefusal(work, segment, length);
  if (result == 0 && readSegmentHeader(segment, length).Type != segmentStatus)
    result = reportUnexpectedSegment(work, segment, length, sessionAuthenticate, 1);
  freeSessionSegment(work, segment);
  return result;
}

std::int32_t authenticate(Work* work, const Credentials& credentials) {
  char* segment = nullptr;
  if (const auto result = newSessionSegment(work, segmentSize, &segment); result != 0) return result;
  const auto result = sendCredentials(work, credentials, segment);
  explicit_bzero(segment, segmentSize);
  freeSessionSegment(work, segment);
  return result != 0 ? result : awaitAcceptance(work);
}

}  // namespace

std::int32_t rcafConnAuthFlow(Work* work, const KXCNO* options) {
  FunctionTrace trace(componentClient, sessionAuthenticate);
  Credentials credentials;
  if (const auto result = findCredentials(work, options, &credentials); result != 0)
    return trace.result(result);
  return credentials.given ? trace.result(authenticate(work, credentials)) : 0;
}

}  // namespace kx
