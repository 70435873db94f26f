#include "lib/client/channels/table_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "lib/client/channels/table_download.h"
#include "lib/client/channels/table_segments.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

constexpr int functionOpenFile = 1120;
constexpr int functionReadRecord = 1121;

// ---- The file ----

std::int32_t codeOf(int systemError) {
  if (systemError == 0) return 0;
  xtr_parms("CreateFile Error=%d", systemError);
  const bool missing = systemError == ENOENT || systemError == ENOTDIR || systemError == ENAMETOOLONG;
  return missing ? tableMissing : systemError;
}

// Waits until nobody else's lock is in the way.
std::int32_t lockByte(int descriptor, off_t place, short type) {
  struct flock lock {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = place;
  lock.l_len = 1;
  while (fcntl(descriptor, F_OFD_SETLKW, &lock) != 0) {
    if (errno != EINTR) return errno;
  }
  return 0;
}

// On the way to the table's lock everybody passes the gate, where a waiting writer holds up new readers: they
// would keep it out for as long as their locks overlap.
constexpr off_t tableLock = 0;
constexpr off_t gateLock = 1;

std::int32_t lockFile(int descriptor, TableUse use) {
  const short type = use == TableUse::update ? F_WRLCK : F_RDLCK;
  std::int32_t code = lockByte(descriptor, gateLock, type);
  if (code == 0) code = lockByte(descriptor, tableLock, type);
  lockByte(descriptor, gateLock, F_UNLCK);
  return use == TableUse::update ? code : 0;  // where files have no locks, readers go on without
}

// A child that was forked in the meantime has the descriptor, too, and would keep the lock.
void closeFile(rfiFILE* file) {
  if (file->descriptor < 0) return;
  lockByte(file->descriptor, tableLock, F_UNLCK);
  close(std::exchange(file->descriptor, -1));
}

std::int32_t openLocalFile(const std::string& name, TableUse use, rfiFILE* file) {
  bool created;
  const int error = xcsCreateFile(name.c_str(), use == TableUse::update, &file->descriptor, &created);
  if (error != 0) return codeOf(error);
  if (const auto code = lockFile(file->descriptor, use); code != 0) return code;
  if (const auto code = loadTable(file); code != 0) return code;
  if (use == TableUse::update) return mendTable(file);
  closeFile(file);
  return 0;
}

std::int32_t readContent(int descriptor, std::string* content) {
  std::size_t done = 0;
  while (done < content->size()) {
    const ssize_t length =
        pread(descriptor, content->data() + done, content->size() - done, static_cast<off_t>(done));
    if (length < 0 && errno != EINTR) return errno;
    if (length == 0) return tableCutOff;
    if (length > 0) done += static_cast<std::size_t>(length);
  }
  return 0;
}

FileState stateFrom(const struct stat& status) {
  return {status.st_mtim.tv_sec, status.st_mtim.tv_nsec, status.st_size, status.st_ino};
}

// ---- The order of the records ----

// The key falls or rises along the links, so that no chain of them leads round in a circle.
std::int32_t readUsedSegment(const rfiFILE& file, std::uint32_t place, rfiSegmentHeader* header) {
  const auto code = readSegment(file, place, header);
  return code == 0 && header->reclength == 0 ? tableChainBroken : code;
}

// The record that no other one stands before; 0 in an empty table.
std::int32_t findFirstRecord(const rfiFILE& file, std::uint32_t* first) {
  rfiSegmentHeader header{};
  std::uint32_t place = firstSegment;
  *first = 0;
  for (;; place += header.seglength) {
    if (const auto code = readSegment(file, place, &header); code != 0) return code;
    if (header.seglength == 0) return 0;
    if (header.reclength != 0) break;
  }
  while (header.prev != 0) {
    const std::uint32_t before = header.prev;
    if (const auto code = readUsedSegment(file, before, &header); code != 0) return code;
    if (keyAt(file, before) >= keyAt(file, place)) return tableChainBroken;
    place = before;
  }
  *first = place;
  return 0;
}

}  // namespace

void readOrder(rfiFILE* file) {
  file->records.clear();
  std::uint32_t place;
  std::int32_t code = findFirstRecord(*file, &place);
  while (code == 0 && place != 0) {
    rfiSegmentHeader header;
    code = readUsedSegment(*file, place, &header);
    if (code != 0) break;
    const TableKey key = keyAt(*file, place);
    if (!file->records.empty() && key <= file->records.back().key) code = tableChainBroken;
    if (code == 0) file->records.push_back({key, place});
    place = header.next;
  }
  file->endCode = code == 0 ? tableNoRecord : code;
  if (code == 0) return;
  xcsFFSTSFn({__FILE__, __LINE__}, componentClient, functionOpenFile, 0, code,
             {.number = {static_cast<std::int32_t>(place)}, .text = {}});
}

std::int32_t readSegment(const rfiFILE& file, std::uint32_t place, rfiSegmentHeader* header) {
  const std::int32_t cutOff = file.fetched ? tableFailed : tableCutOff;
  const std::size_t size = file.content.size();
  *header = {};
  if (place < firstSegment) return tableChainBroken;
  if (place > size || size - place < endMarker.size()) return cutOff;
  std::memcpy(header, file.content.data() + place, std::min(size - place, sizeof *header));
  if (header->seglength == 0) return 0;
  if (size - place < sizeof *header) return cutOff;

  const std::size_t needed = sizeof *header + std::size_t{header->reclength};
  const bool sound = header->seglength >= needed && header->seglength <= size - place &&
                     (header->reclength == 0 || header->reclength >= tableKeySize);
  return sound ? 0 : tableChainBroken;
}

TableKey keyAt(const rfiFILE& file, std::uint32_t segment) {
  return tableKey(std::string_view(file.content).substr(segment + sizeof(rfiSegmentHeader), tableKeySize));
}

std::int32_t loadTable(rfiFILE* file) {
  struct stat status;
  file->records.clear();
  if (fstat(file->descriptor, &status) != 0) return errno;
  if (!S_ISREG(status.st_mode)) return EINVAL;
  if (status.st_size > largestTable) return EFBIG;
  file->state = stateFrom(status);
  file->content.resize(static_cast<std::size_t>(status.st_size));
  if (const auto code = readContent(file->descriptor, &file->content); code != 0) return code;

  if (file->content.empty()) file->content = emptyTable;  // its writer was interrupted before the first byte
  if (file->content.size() < tableMagic.size()) return tableCutOff;
  if (!file->content.starts_with(tableMagic)) return tableNotATable;
  readOrder(file);
  return 0;
}

FileState fileStateOf(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 ? stateFrom(status) : FileState{};
}

rfiFILE::~rfiFILE() {
  closeFile(this);
}

TableKey tableKey(std::string_view text) {
  TableKey key;
  key.fill(' ');
  std::ranges::copy(text.substr(0, key.size()), key.begin());
  return key;
}

bool isUrl(std::string_view name) {
  return name.starts_with("file:") || name.starts_with("ftp:") || name.starts_with("http:");
}

std::int32_t rfiOpenFile(const std::string& name, TableUse use, std::int32_t warnInterval,
                         std::unique_ptr<rfiFILE>* file) {
  FunctionTrace trace(componentClient, functionOpenFile);
  xtr_parms("KeySize=%d Filename='%s'", static_cast<int>(tableKeySize), withoutUser(name).c_str());
  auto opened = std::make_unique<rfiFILE>();
  const bool remote = use == TableUse::read && isUrl(name);
  const std::int32_t code =
      remote ? fetchTable(name, warnInterval, opened.get()) : openLocalFile(name, use, opened.get());
  if (code == 0) *file = std::move(opened);
  return trace.result(code);
}

std::int32_t rfiReadRecord(rfiFILE* file, const TableKey& key, RecordChoice choice,
                           std::string_view* record) {
  FunctionTrace trace(componentClient, functionReadRecord);
  const auto isSpecial = [](const TableRecord& candidate) { return candidate.key.front() == '{'; };
  const auto& records = file->records;
  auto found = std::ranges::lower_bound(records, key, {}, &TableRecord::key);
  if (choice == RecordChoice::afterKey) {
    if (found != records.end() && found->key == key) ++found;
    found = std::find_if_not(found, records.end(), isSpecial);
  }
  if (found == records.end()) return trace.result(file->endCode);
  if (choice != RecordChoice::afterKey) {
    const bool wantsSpecial = choice == RecordChoice::specialWithKey;
    if (found->key != key || isSpecial(*found) != wantsSpecial) return trace.result(tableNoRecord);
  }

  rfiSegmentHeader header;
  readSegment(*file, found->segment, &header);
  *record = std::string_view(file->content).substr(found->segment + sizeof header, header.reclength);
  file->current = found->segment;
  return rcOk;
}

std::int64_t rfiGetFileTime(const rfiFILE& file) {
  return file.fetched ? file.fetchTime : file.state.seconds * 1000000;
}

}  // namespace kx
