// The file of a channel table: records of any length, each under a key of 20 bytes, linked in the order of
// their keys.
//
// The file is locked while it is open: readers share it, and a writer has it alone, but for readers that have
// waited too long. Every change is on the disk before its call returns.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/common/result_codes.h"

namespace kx {

constexpr std::size_t tableKeySize = 20;
using TableKey = std::array<unsigned char, tableKeySize>;

// Codes of this layer; smaller ones are the system's errors.
constexpr std::int32_t tableNoRecord = 1000;
constexpr std::int32_t tableCutOff = 1001;
constexpr std::int32_t tableRecordExists = 1002;
constexpr std::int32_t tableRecordTooShort = 1004;
constexpr std::int32_t tableNotForUpdate = 1008;
constexpr std::int32_t tableNoCurrentRecord = 1009;
constexpr std::int32_t tableOtherKey = 1010;
constexpr std::int32_t tableNotATable = 1012;
constexpr std::int32_t tableMissing = 1013;
constexpr std::int32_t tableChainBroken = 1017;
constexpr ResultCode tableFailed = resultCode(0x20009516);  // also for a change of a fetched table

enum class TableUse { read, update };

// Tells one state of a file from another.
struct FileState {
  std::int64_t seconds = 0;  // last change
  std::int64_t nanoseconds = 0;
  std::int64_t size = 0;
  std::uint64_t inode = 0;

  bool operator==(const FileState&) const = default;
};

// All 0 when the file cannot be reached.
FileState fileStateOf(const std::string& path);

struct TableRecord {
  TableKey key;
  std::uint32_t segment;  // its place in the file
};

// What a writer finds to put right before its own change.
struct TableFaults {
  bool isDamaged = false;                     // so that nothing may be written
  std::uint32_t missingEnd = 0;               // where the end marker is missing; 0 when it is there
  std::vector<std::uint32_t> secondSegments;  // their keys are those of other records
};

// A stretch of a table's file.
struct TableWindow {
  std::size_t place = 0;
  std::string bytes;
};

struct rfiFILE {
  rfiFILE() = default;
  rfiFILE(const rfiFILE&) = delete;
  rfiFILE& operator=(const rfiFILE&) = delete;
  ~rfiFILE();

  TableUse use = TableUse::read;
  int descriptor = -1;                   // of a local file
  std::string content;                   // of a fetched table, or one that is open for update
  mutable TableWindow window;            // where any other table was read last
  std::vector<TableRecord> records;      // in the order of their keys
  std::int32_t endCode = tableNoRecord;  // why there are no further ones
  TableFaults faults;
  std::uint32_t current = 0;     // segment of the record read last; 0 when there is none
  FileState state;               // of a local file, when it was read
  bool fetched = false;          // by URL
  std::int64_t fetchTime = 0;    // microseconds since 1970-01-01
  std::int64_t remoteTime = -1;  // what the server says of the last change; -1 when it says nothing
  bool mayChangeUnseen = false;  // the last change is so new that a further one may get the same time
};

// The key that a record or a name begins with; a shorter text is filled up with blanks.
TableKey tableKey(std::string_view text);

struct UrlOptions {
  bool ignored = false;  // every name is that of a local file
  bool quiet = false;    // a download that fails is not reported
};

// Opens a table; a URL is fetched, unless for update. A download that takes longer than `warnInterval`
// seconds is reported when that is above 0.
std::int32_t rfiOpenFile(const std::string& name, TableUse use, std::int32_t warnInterval,
                         std::unique_ptr<rfiFILE>* file, UrlOptions urls = {});

// Special records, whose keys begin with "{", are found only when asked for.
enum class RecordChoice { withKey, afterKey, specialWithKey };

// The record becomes the current one. The view holds until the next call.
std::int32_t rfiReadRecord(rfiFILE* file, const TableKey& key, RecordChoice choice, std::string_view* record);

std::int32_t rfiInsertRecord(rfiFILE* file, std::string_view record);
// These two change the current record, which the given key must be that of.
std::int32_t rfiUpdateRecord(rfiFILE* file, std::string_view record);
std::int32_t rfiDeleteRecord(rfiFILE* file, const TableKey& key);

// Microseconds since 1970-01-01 at which the table was changed, or fetched.
std::int64_t rfiGetFileTime(const rfiFILE& file);

bool isUrl(std::string_view name);

}  // namespace kx
