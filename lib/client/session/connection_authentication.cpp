#include "lib/client/session/connection_authentication.h"

#include <algorithm>
#include <cstring>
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

struct Credentials {
  bool given = false;
  std::int32_t type = KXAUTH_NONE;
  std::string_view userId;
  std::string_view password;
  // The partner is told how long the texts may be, which hides whose are sent.
  std::size_t announcedUserIdLength = 0;
  std::size_t announcedPasswordLength = 0;
};

void use(const KXCSP& parameters, Credentials* credentials) {
  credentials->given = true;
  credentials->type = parameters.AuthenticationType;
  credentials->userId =
      textOf(parameters, parameters.UserIdPtr, parameters.UserIdOffset, parameters.UserIdLength);
  credentials->password =
      textOf(parameters, parameters.PasswordPtr, parameters.PasswordOffset, parameters.PasswordLength);
  credentials->announcedUserIdLength =
      std::max(credentials->announcedUserIdLength, credentials->userId.size());
  credentials->announcedPasswordLength =
      std::max(credentials->announcedPasswordLength, credentials->password.size());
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
  if (parameters != nullptr) use(*parameters, credentials);
  if (!rexHasSecurityExit(work->pSess)) return 0;
  if (const auto result = rexCallSecParmsExit(work, &parameters); result != 0) return result;
  if (parameters != nullptr) use(*parameters, credentials);
  return 0;
}

// ---- The flow ----

std::int32_t reportUnusable(Work* work, std::size_t value) {
  return rrxError2(&work->Error, stateNotAllowed,
                   {.number = {wrongPasswordProtection, static_cast<std::int32_t>(value)},
                    .text = {channelNameOf(work->pSess)}});
}

std::uint32_t writeCredentials(const RSES& session, const Credentials& credentials, char* segment) {
  const AuthenticationData head{
      .EyeCatcher = {'C', 'A', 'U', 'T'},
      .AuthenticationType = credentials.type,
      .AnnouncedUserIdLength = static_cast<std::int32_t>(credentials.announcedUserIdLength),
      .AnnouncedPasswordLength = static_cast<std::int32_t>(credentials.announcedPasswordLength),
      .UserIdLength = static_cast<std::int32_t>(credentials.userId.size()),
      .PasswordLength = static_cast<std::int32_t>(credentials.password.size()),
  };
  SegmentWriter writer(segment, segmentSize);
  writeSegmentHeader(writer, segmentConnectionAuthentication, flowSingle, session.LocalCcsid);
  writer.raw(&head, sizeof head);
  writer.raw(credentials.userId.data(), credentials.userId.size());
  writer.raw(credentials.password.data(), credentials.password.size());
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
  if (work->pSess->PasswordProtection == protectionUnsettled) return reportProtectionFailure(work);
  const auto textLength = credentials.userId.size() + credentials.password.size();
  if (textLength > roomForTexts) return reportUnusable(work, textLength);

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
