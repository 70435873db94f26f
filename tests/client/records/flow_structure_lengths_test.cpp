/*
 * Runs a table of cases through the functions that give a structure's length for its version. A
 * row sets the flag and the protocol level of a new session, calls its function through a common
 * pointer type and compares length, reason and completion code. A refused version gives length 0
 * together with KXCC_FAILED.
 */
#include "lib/client/records/flow_structure_lengths.h"

#include <gtest/gtest.h>
#include <kxclient/kxi.h>

#include "lib/client/records/session_record.h"

namespace kx {
namespace {

using LengthOf = std::size_t (*)(const RSES&, std::int32_t, std::int32_t*, std::int32_t*);

struct LengthCase {
  LengthOf length;
  std::int32_t version;
  bool laterVersions;
  int protocolLevel;
  std::size_t expected;
  std::int32_t refusal = KXRC_NONE;
};

// Moves a small version to the top byte, as if read in the other byte order: 1 becomes 0x01000000.
constexpr std::int32_t reversed(std::int32_t version) {
  return version << 24;
}

TEST(FlowStructureLengths, FollowVersionAndSession) {
  // These two functions take no session, so a lambda drops it to fit LengthOf.
  const LengthOf sd = [](const RSES&, std::int32_t version, std::int32_t* compCode, std::int32_t* reason) {
    return GetSDLength(version, compCode, reason);
  };
  const LengthOf sts = [](const RSES&, std::int32_t version, std::int32_t* compCode, std::int32_t* reason) {
    return GetSTSLength(version, compCode, reason);
  };
  // Neighbouring rows differ in what decides: version 3 of the OD has 240 bytes at level 5 and 336
  // at level 6, and the reversed PMO version 1 is refused until later versions are allowed.
  const LengthCase cases[] = {
      {GetGMOLength, 1, false, 2, 72},
      {GetGMOLength, reversed(1), false, 2, 72},
      {GetGMOLength, 3, false, 2, 0, 2186},
      {GetGMOLength, reversed(3), false, 2, 0, 2186},
      {GetGMOLength, reversed(4), true, 13, 112},
      {GetGMOLength, 5, true, 13, 0, 2186},
      {GetMDLength, reversed(1), false, 2, 324},
      {GetMDLength, 2, false, 2, 0, 2026},
      {GetMDLength, 2, true, 3, 364},
      {GetMDLength, 0, true, 13, 0, 2026},
      {GetODLength, 2, false, 2, 0, 2044},
      {GetODLength, 3, true, 5, 240},
      {GetODLength, 3, true, 6, 336},
      {GetODLength, 4, true, 13, 400},
      {GetODLength, reversed(1), true, 13, 0, 2044},
      {GetPMOLength, 1, false, 2, 128},
      {GetPMOLength, reversed(1), false, 2, 0, 2173},
      {GetPMOLength, reversed(1), true, 13, 128},
      {GetPMOLength, 3, true, 13, 176},
      {GetPMOLength, -1, true, 13, 0, 2173},
      {sd, 1, false, 2, 312},
      {sd, 2, true, 13, 0, 2424},
      {sts, 2, false, 2, 272},
      {sts, 3, true, 13, 0, 2426},
  };
  for (const LengthCase& c : cases) {
    // The distance from the start of the table gives the row number in a failure message.
    SCOPED_TRACE(&c - cases);
    RSES session;
    session.Flags = c.laterVersions ? sessionLaterVersions : 0;
    session.ProtocolLevel = static_cast<std::uint8_t>(c.protocolLevel);
    // Set afresh for each row, so a refusal cannot carry over into the next.
    std::int32_t compCode = KXCC_OK, reason = KXRC_NONE;
    EXPECT_EQ(c.length(session, c.version, &compCode, &reason), c.expected);
    EXPECT_EQ(reason, c.refusal);
    EXPECT_EQ(compCode, c.refusal == KXRC_NONE ? KXCC_OK : KXCC_FAILED);
  }
}

}  // namespace
}  // namespace kx
