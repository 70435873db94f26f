/*
 * Keeps a table of identifiers that are in use or in quarantine, and mirrors it in a file for the
 * next run. vyr_uid_init loads the old file, turns what was left in use into quarantines and puts
 * a new file in its place, whose descriptor stays open for vyr_uid_write. vyr_uid_add and
 * vyr_uid_free change the records and the `marked` bits together, and vyr_uid_expire drops
 * quarantines that are over. vyr_uid_close writes a last time.
 */
#include "lib/twb/src/transmitter/stream_id_file.h"

#include <fcntl.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>

#include "lib/twb/src/foundation/clocks.h"
#include "lib/twb/src/foundation/text.h"
#include "lib/twb/src/transmitter/messages.h"

namespace kx::twb::tx {
namespace {

constexpr std::uint32_t fileVersion = 0x555555B9;
constexpr std::uint32_t mostRecords = 65535;
constexpr std::size_t longestPath = 1023;
constexpr double quarantineMargin = 30;
constexpr double purgeInterval = 10;
constexpr double commitInterval = 100;

struct FileHead {
  std::uint32_t version = 0;
  std::uint32_t count = 0;
};

const char* textOfError(int error) {
  return strerrordesc_np(error);
}

bool readRecords(VyrUidTable& table, std::FILE& file, const std::string& path, std::string_view directory) {
  FileHead head;
  // Read as two items of 4 bytes, so that a file which ends after its version gives 1 and passes
  // below as an empty table.
  const std::size_t words = std::fread(&head, sizeof head.version, 2, &file);
  if (words == 0 || std::ferror(&file)) {
    const int error = std::ferror(&file) ? errno : 0;
    vyr_log(table.logger, says::streamIdHeadNotRead, path, error,
            error != 0 ? textOfError(error) : "File contains less than 4 bytes");
    return false;
  }
  if (head.version != fileVersion) {
    vyr_log(table.logger, says::streamIdVersion, path, directory);
    return false;
  }
  if (words == 1 || head.count == 0) return true;
  if (head.count > mostRecords) {
    vyr_log(table.logger, says::streamIdCount, head.count, path);
    return false;
  }
  table.records.resize(head.count);
  // Cuts the table to the whole records that were there: a head that says 10 before only 7 records
  // leaves 7, without an error.
  table.records.resize(std::fread(table.records.data(), sizeof(UidRecord), head.count, &file));
  if (!std::ferror(&file)) return true;
  const int error = errno;
  vyr_log(table.logger, says::streamIdNotRead, head.count, path, error, textOfError(error));
  return false;
}

bool load(VyrUidTable& table, const std::string& path, std::string_view directory) {
  int error = 0;
  if (const File file = vyr_fopen_utf8(path.c_str(), "rb", error))
    return readRecords(table, *file, path, directory);
  if (error != ENOENT)
    vyr_log(table.logger, says::streamIdNotOpened, path, "read", error, textOfError(error));
  // No file counts as an empty table, as on a first run. Any other failure to open makes
  // vyr_uid_init fail.
  return error == ENOENT;
}

// The old file stays until the new one is whole.
bool replaceFile(VyrUidTable& table, const std::string& path, double now) {
  const std::string fresh = path + ".new";
  // A leftover of an interrupted run would make O_EXCL fail.
  unlink(fresh.c_str());
  table.file = Descriptor(open(fresh.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
  const bool written = table.file && vyr_uid_write(table, now);
  // The descriptor follows the file through the rename, so later writes reach it under its final
  // name.
  if (written && rename(fresh.c_str(), path.c_str()) == 0) return true;
  const int error = errno;
  vyr_log(table.logger, says::streamIdNotOpened, path, "write", error, textOfError(error));
  unlink(fresh.c_str());
  return false;
}

void removeRecord(VyrUidTable& table, UidRecord& record) {
  // The bit goes first, because the next line overwrites the identifier with that of the last
  // record. Filling the gap this way does not keep the order of the records.
  table.marked.reset(record.identifier);
  record = table.records.back();
  table.records.pop_back();
}

UidResult afterWriting(VyrUidTable& table, bool write, double now, UidResult result) {
  return !write || vyr_uid_write(table, now) ? result : UidResult::failed;
}

}  // namespace

bool vyr_uid_init(VyrUidTable& table, std::string_view directory, int number, std::string_view baseName,
                  double now) {
  if (directory.empty() || baseName.empty()) {
    vyr_log(table.logger, says::streamIdInternalError, "NULL argument to init");
    return false;
  }
  const std::string path = std::string(directory) + '/' + std::string(baseName) + formatted("_%4.4d", number);
  if (path.size() > longestPath) {
    vyr_log(table.logger, says::streamIdPathTooLong, 1018 - baseName.size());
    return false;
  }
  if (!load(table, path, directory)) return false;
  for (UidRecord& record : table.records) {
    table.marked.set(record.identifier);
    // While in use, `time` is a length: 40 at now = 1000 becomes a quarantine that ends at 1040.
    // Released records already hold their end and stay as they are.
    if (record.inUse != 0) record = {now + record.time, 0, record.identifier, 0};
  }
  vyr_uid_expire(table, now);
  return replaceFile(table, path, now);
}

UidResult vyr_uid_add(VyrUidTable& table, std::uint16_t identifier, std::int32_t delayMilli, bool write,
                      double now) {
  if (table.marked.test(identifier)) {
    // The identifier may be marked only because no purge has come by since its quarantine ended,
    // so one is tried before refusing.
    const bool purged = vyr_uid_expire(table, now) > 0;
    if (table.marked.test(identifier)) return afterWriting(table, write && purged, now, UidResult::refused);
  }
  // A delay of 10000 ms is stored as 10 + 30 = 40 seconds.
  table.records.push_back({delayMilli * 0.001 + quarantineMargin, 1, identifier, 0});
  table.marked.set(identifier);
  const UidResult result = afterWriting(table, write, now, UidResult::done);
  // Takes the addition back, so that a failed write does not leave the identifier marked.
  if (result == UidResult::failed) removeRecord(table, table.records.back());
  return result;
}

UidResult vyr_uid_free(VyrUidTable& table, std::uint16_t identifier, std::int32_t delayMilli, bool write,
                       double now) {
  // The purge has to come before the search, since it moves records and would spoil the iterator.
  const bool purged = vyr_uid_expire(table, now) > 0;
  const auto record = std::ranges::find(table.records, identifier, &UidRecord::identifier);
  if (record == table.records.end()) return afterWriting(table, write && purged, now, UidResult::refused);
  // On release the length becomes an end: a stored 40, a delay of 5000 ms and now = 1000 give 40 +
  // 5 + 1000 + 30 = 1075. A record already in quarantine keeps its end, and the answer is still
  // `done`.
  if (delayMilli < 0)
    removeRecord(table, *record);
  else if (record->inUse != 0)
    *record = {record->time + delayMilli * 0.001 + now + quarantineMargin, 0, identifier, 0};
  return afterWriting(table, write, now, UidResult::done);
}

std::size_t vyr_uid_expire(VyrUidTable& table, double now) {
  if (table.nextPurge > now) return 0;
  table.nextPurge = now + purgeInterval;
  const std::size_t before = table.records.size();
  // Runs from the back because removeRecord moves the last record into the gap: that one has been
  // looked at already, so none is skipped.
  for (std::size_t i = before; i-- > 0;)
    if (UidRecord& record = table.records[i]; record.inUse == 0 && record.time < now)
      removeRecord(table, record);
  return before - table.records.size();
}

bool vyr_uid_write(VyrUidTable& table, double now) {
  FileHead head{fileVersion, static_cast<std::uint32_t>(table.records.size())};
  // Written over the old content from offset 0, and the file is not cut when the table shrinks.
  // The count in the head tells readRecords where the valid records end.
  const iovec parts[] = {{&head, sizeof head}, {table.records.data(), head.count * sizeof(UidRecord)}};
  errno = ENOSPC;  // a short write sets none
  if (pwritev(table.file.get(), parts, 2, 0) != static_cast<ssize_t>(parts[0].iov_len + parts[1].iov_len)) {
    const int error = errno;
    vyr_log(table.logger, says::streamIdNotWritten, head.count, error, textOfError(error));
    return false;
  }
  // Between these syncs, written data survives the end of the process but perhaps not that of the
  // machine.
  if (now >= table.nextCommit) {
    table.nextCommit = now + commitInterval;
    fdatasync(table.file.get());
  }
  return true;
}

bool vyr_uid_close(VyrUidTable& table, double now) {
  // The next run goes by the system's time, which may have been set ahead meanwhile.
  const TimeOfDay system = vyr_gettimeofday();
  const double ahead = static_cast<double>(system.seconds) + system.microseconds * 1e-6 - now;
  // Only ends of quarantines are points in time and move along; a record in use holds a length.
  for (UidRecord& record : table.records)
    if (ahead > 1 && record.inUse == 0) record.time += ahead;
  vyr_uid_expire(table, now);
  const bool written = vyr_uid_write(table, now);
  // Closing comes first in the condition, so the descriptor is let go of even after a failed
  // write.
  return table.file.close() && written;
}

}  // namespace kx::twb::tx
