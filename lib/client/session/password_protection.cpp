/*
 * Protects the password inside a connection-authentication segment, or restores it, in place.
 * rppProtectPassword finds the password behind the user ID, works out its padding to a multiple of
 * eight bytes and hands it to transform, which runs three passes over it. The key is a 24-byte
 * table combined with the random bytes of both ends, so this works only after the two ends have
 * exchanged them. The segment's length changes only when all passes have succeeded.
 */
#include "lib/client/session/password_protection.h"

#include <kxclient/kxi.h>

#include <array>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "lib/client/records/session_functions.h"
#include "lib/client/records/session_record.h"
#include "lib/client/records/session_results.h"
#include "lib/client/session/authentication_segment.h"
#include "lib/wire/segment_header.h"
#include "platform/channel/console_trace.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/failure_records.h"
#include "platform/common/field_protection.h"
#include "platform/common/key_file.h"

namespace kx {
namespace {

constexpr std::uint32_t consolePasswords = consoleReadAhead;  // one switch shows both
// Each pass takes its own eight bytes of key, so three passes need the 24 bytes of a Table.
constexpr std::uint32_t blockSize = 8;
constexpr int passes = 3;
using Table = std::array<std::uint8_t, passes * blockSize>;

// Queue managers have the same table, unless both ends are given another one.
constexpr Table builtInTable = {0x6B, 0x1F, 0xD3, 0x88, 0x2A, 0xE5, 0x47, 0x9C, 0x31, 0xB6, 0x0E, 0x75,
                                0xC2, 0x59, 0xFA, 0x14, 0x8D, 0x63, 0xA0, 0x3F, 0xD7, 0x4C, 0x92, 0xEB};

// A table that is named but cannot be used gives none at all: the partner could not read the password.
std::optional<Table> readTableSetting() {
  // secure_getenv gives null in a program that runs with raised privileges, such as a setuid one,
  // so the built-in table is used there even if the variable is set.
  const char* path = secure_getenv("ZVT_PASSWORD_KEY_FILE");
  if (path == nullptr) return builtInTable;
  Table table;
  return readKeyFile(path, table) ? std::optional(table) : std::nullopt;
}

// The probe tells which check failed: 1 the segment type, 2 the lengths, 3 the algorithm. The code
// is returned so that callers can pass it straight on.
std::int32_t recordMisuse(int probe, std::uint32_t value) {
  xcsFFSTSFn({"password_protection", __LINE__}, componentChannelStatus, passwordProtect, probe, internalError,
             {.number = {static_cast<std::int32_t>(value)}, .text = {}});
  return internalError;
}

std::int32_t transform(const RSES& session, PasswordDirection direction, char* password,
                       std::uint32_t length) {
  // Read at the first use and kept for the process. A file that could not be read then stays
  // unusable, even if it is repaired later.
  static const std::optional<Table> table = readTableSetting();
  if (!table) return rcKeyUnusable;
  constexpr std::size_t half = sizeof session.ClientRandom;
  Table key = *table;
  // The client's bytes go into the first half of the key and the partner's into the second, at
  // both ends alike. The two halves together must fit into the table's 24 bytes.
  for (std::size_t i = 0; i < half; ++i) {
    key[i] ^= session.ClientRandom[i];
    key[half + i] ^= session.PartnerRandom[i];
  }
  std::int32_t result = 0;
  // Protecting uses the key blocks in the order 0, 1, 2; restoring uses 2, 1, 0, to undo the last
  // pass first. The flag depends on the position of the pass and not on the block. A failing pass
  // ends the loop.
  for (int pass = 0; pass < passes && result == 0; ++pass) {
    const int flag = pass == 0 ? 0 : 1;
    result = direction == PasswordDirection::protect
                 ? xcsSaveDataEx(password, length, &key[pass * blockSize], flag)
                 : xcsRestoreDataEx(password, length, &key[(passes - 1 - pass) * blockSize], flag);
  }
  // Reached after a failed pass as well, so the key does not stay on the stack.
  explicit_bzero(key.data(), key.size());
  return result;
}

}  // namespace

std::int32_t rppProtectPassword(const Work* work, const RSES* session, PasswordDirection direction,
                                char* segment, std::uint32_t* length) {
  FunctionTrace trace(componentChannelStatus, passwordProtect);
  const auto type = readSegmentHeader(segment, *length).Type;
  if (type != segmentConnectionAuthentication) return trace.result(recordMisuse(1, type));
  SegmentReader reader(segment, *length);
  reader.seek(tshLength);
  AuthenticationData head{};
  reader.raw(&head, sizeof head);
  // Other kinds of authentication carry no password to work on. That is a success, and the segment
  // and its length stay as they are.
  if (head.AuthenticationType != KXAUTH_USER_ID_AND_PASSWORD) {
    xtr_parms("Unnecessary: %u", static_cast<unsigned>(head.AuthenticationType));
    return 0;
  }

  const std::uint32_t algorithm = session->PasswordProtection;
  const auto passwordLength = static_cast<std::uint32_t>(head.PasswordLength);
  // Unsigned negation gives the distance to the next multiple of eight: 13 bytes get 3 more and
  // become 16, while 16 get none. PasswordLength in the segment keeps the unpadded value, from
  // which the restoring end computes the same padding.
  const auto padding = algorithm == protectionStandard ? -passwordLength % blockSize : 0;
  const auto paddedLength = passwordLength + padding;
  traceWithEcho(work, consolePasswords, "IN %u, A %u, IL %u (PL %u)", 1U, algorithm, paddedLength, padding);
  if (algorithm == protectionNone) return 0;
  if (algorithm != protectionStandard) return trace.result(recordMisuse(3, algorithm));

  const bool protects = direction == PasswordDirection::protect;
  reader.skip(static_cast<std::uint32_t>(head.UserIdLength));
  const auto offset = static_cast<std::uint32_t>(reader.position());
  // When restoring, the padding has to be in the segment already. When protecting, it is yet to be
  // added, so only the password itself must be there, and the next check compares the grown length
  // with MaxSize.
  reader.skip(protects ? passwordLength : paddedLength);
  if (!reader.complete() || (protects && *length + padding > session->MaxSize))
    return trace.result(recordMisuse(2, *length));

  char* password = segment + offset;
  // The padding goes directly behind the password and lengthens the segment, so the password has
  // to be the last thing in it.
  if (protects) std::memset(password + passwordLength, 0, padding);
  const auto result = transform(*session, direction, password, paddedLength);
  if (result == 0) *length = protects ? *length + padding : *length - padding;
  return trace.result(result);
}

}  // namespace kx
