#include "lib/client/records/flow_structure_lengths.h"

#include <kxclient/kxi.h>

#include "lib/client/records/session_record.h"
#include "lib/wire/structure_wire_forms.h"

namespace kx {
namespace {

constexpr std::size_t odLengthWithoutResolvedNames = 240;

// Partners that take later versions take all of these. The next one must ask for the protocol level that
// brings it, also where the library itself sends the last version.
static_assert(KXMD_LAST_VERSION == 2 && KXGMO_LAST_VERSION == 4 && KXPMO_LAST_VERSION == 3 &&
              KXOD_LAST_VERSION == 4);

bool takesVersion(const RSES& session, std::int32_t version) {
  return version <= 1 || (session.Flags & sessionLaterVersions) != 0;
}

// Structures of a big-endian caller may come with their version as it was.
std::int32_t inOwnOrder(std::int32_t version) {
  const bool reversed = (version & 0x00FFFFFF) == 0;
  return reversed ? version >> 24 : version;
}

std::size_t lengthOrReason(std::size_t length, std::int32_t refusal, std::int32_t* compCode,
                           std::int32_t* reason) {
  if (length == 0) {
    *compCode = KXCC_FAILED;
    *reason = refusal;
  }
  return length;
}

}  // namespace

std::size_t GetGMOLength(const RSES& session, std::int32_t version, std::int32_t* compCode,
                         std::int32_t* reason) {
  version = inOwnOrder(version);
  return lengthOrReason(takesVersion(session, version) ? wireLength<KXGMO>(version) : 0,
                        KXRC_GET_OPTIONS_INVALID, compCode, reason);
}

std::size_t GetMDLength(const RSES& session, std::int32_t version, std::int32_t* compCode,
                        std::int32_t* reason) {
  version = inOwnOrder(version);
  return lengthOrReason(takesVersion(session, version) ? wireLength<KXMD>(version) : 0,
                        KXRC_MESSAGE_DESCRIPTOR_INVALID, compCode, reason);
}

std::size_t GetODLength(const RSES& session, std::int32_t version, std::int32_t* compCode,
                        std::int32_t* reason) {
  std::size_t length = takesVersion(session, version) ? wireLength<KXOD>(version) : 0;
  if (version == 3 && length > 0 && session.ProtocolLevel < levelOfResolvedNames)
    length = odLengthWithoutResolvedNames;
  return lengthOrReason(length, KXRC_OBJECT_DESCRIPTOR_INVALID, compCode, reason);
}

// A reversed version needs a session that takes later versions, whatever it is.
std::size_t GetPMOLength(const RSES& session, std::int32_t version, std::int32_t* compCode,
                         std::int32_t* reason) {
  return lengthOrReason(takesVersion(session, version) ? wireLength<KXPMO>(inOwnOrder(version)) : 0,
                        KXRC_PUT_OPTIONS_INVALID, compCode, reason);
}

std::size_t GetSDLength(std::int32_t version, std::int32_t* compCode, std::int32_t* reason) {
  return lengthOrReason(wireLength<KXSD>(version), KXRC_SUBSCRIPTION_DESCRIPTOR_INVALID, compCode, reason);
}

std::size_t GetSTSLength(std::int32_t version, std::int32_t* compCode, std::int32_t* reason) {
  return lengthOrReason(wireLength<KXSTS>(version), KXRC_STATUS_STRUCTURE_INVALID, compCode, reason);
}

}  // namespace kx
