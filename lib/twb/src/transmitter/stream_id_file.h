// Remembers across restarts which source ports were in use, so that a receiver never takes a new stream for
// an old one that it still knows. Everything here runs under the transmitter API mutex.
#pragma once

#include <bitset>
#include <cstdint>
#include <string_view>
#include <vector>

#include "lib/twb/src/foundation/descriptor.h"
#include "lib/twb/src/foundation/log.h"

namespace kx::twb::tx {

// As it stands in the file, in the host's byte order.
struct UidRecord {
  double time;  // in use: the length of its quarantine; released: the end of it
  std::uint16_t inUse;
  std::uint16_t identifier;
  std::uint32_t reserved;
};
static_assert(sizeof(UidRecord) == 16);

struct VyrUidTable {
  Logger logger = nullptr;
  Descriptor file;
  std::vector<UidRecord> records;
  std::bitset<65536> marked;  // in use or in quarantine
  double nextPurge = 0;
  double nextCommit = 0;
};

enum class UidResult { failed = -1, refused = 0, done = 1 };

// `now` is vyr_wallclock(). Failures are logged.

// What an earlier run has left in use goes into quarantine.
bool vyr_uid_init(VyrUidTable& table, std::string_view directory, int number, std::string_view baseName,
                  double now);
// Refused while the identifier is in use or in quarantine.
UidResult vyr_uid_add(VyrUidTable& table, std::uint16_t identifier, std::int32_t delayMilli, bool write,
                      double now);
// Refused without a record. A negative delay means no quarantine.
UidResult vyr_uid_free(VyrUidTable& table, std::uint16_t identifier, std::int32_t delayMilli, bool write,
                       double now);
// Looks at most every 10 seconds. Gives the number of quarantines that it ended.
std::size_t vyr_uid_expire(VyrUidTable& table, double now);
bool vyr_uid_write(VyrUidTable& table, double now);
bool vyr_uid_close(VyrUidTable& table, double now);

}  // namespace kx::twb::tx
