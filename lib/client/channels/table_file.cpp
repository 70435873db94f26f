#include "lib/client/channels/table_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <ctime>
#include <set>
#include <span>
#include <thread>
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

using Clock = std::chrono::steady_clock;

// Takes the lock, or with F_OFD_GETLK only finds out whether it could. ETIMEDOUT when somebody else's is
// still in the way at the deadline.
std::int32_t lockByte(int descriptor, int command, off_t place, short type, Clock::time_point deadline) {
  for (;; std::this_thread::sleep_for(std::chrono::milliseconds(1))) {
    struct flock lock {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = place;
    lock.l_len = 1;
    const int error = fcntl(descriptor, command, &lock) == 0 ? 0 : errno;
    const bool isFree = error == 0 && (command != F_OFD_GETLK || lock.l_type == F_UNLCK);
    if (isFree) return 0;
    if (error != 0 && error != EAGAIN && error != EACCES && error != EINTR) return error;
    if (Clock::now() >= deadline) return ETIMEDOUT;
  }
}

void unlockByte(int descriptor, off_t place) {
  lockByte(descriptor, F_OFD_SETLK, place, F_UNLCK, {});
}

// A writer that waits for the table holds the gate, and new readers wait there: they would keep it out for as
// long as their locks overlap.
constexpr off_t tableLock = 0;
constexpr off_t gateLock = 1;

// Whoever may read the file can lock it, and may be stopped meanwhile. A reader then goes on without a lock,
// as it does where files have none: every half-done change can be read.
std::int32_t lockFile(int descriptor, TableUse use) {
  const bool isWriter = use == TableUse::update;
  const short type = isWriter ? F_WRLCK : F_RDLCK;
  const auto deadline = Clock::now() + std::chrono::seconds(isWriter ? 30 : 5);
  std::int32_t code = lockByte(descriptor, isWriter ? F_OFD_SETLK : F_OFD_GETLK, gateLock, type, deadline);
  if (code == 0) code = lockByte(descriptor, F_OFD_SETLK, tableLock, type, deadline);
  if (isWriter) unlockByte(descriptor, gateLock);
  return isWriter ? code : 0;
}

// A child that was forked in the meantime has the descriptor, too, and would keep the lock.
void closeFile(rfiFILE* file) {
  if (file->descriptor < 0) return;
  unlockByte(file->descriptor, tableLock);
  close(std::exchange(file->descriptor, -1));
}

std::int32_t openLocalFile(const std::string& name, TableUse use, rfiFILE* file) {
  bool created;
  file->use = use;
  const int error = xcsCreateFile(name.c_str(), use == TableUse::update, &file->descriptor, &created);
  if (error != 0) return codeOf(error);
  if (const auto code = lockFile(file->descriptor, use); code != 0) return code;
  const auto code = loadTable(file);
  return code == 0 && use == TableUse::update ? mendTable(file) : code;
}

FileState stateFrom(const struct stat& status) {
  return {status.st_mtim.tv_sec, status.st_mtim.tv_nsec, status.st_size, status.st_ino};
}

// ---- Its bytes ----

// Fills the text, or cuts it to what the file has.
std::int32_t readAt(int descriptor, std::size_t place, std::string* bytes) {
  std::size_t done = 0;
  while (done < bytes->size()) {
    const ssize_t length =
        pread(descriptor, bytes->data() + done, bytes->size() - done, static_cast<off_t>(place + done));
    if (length < 0 && errno != EINTR) {
      const int error = errno;
      xtr_parms("ReadFile Error=%d", error);
      return error;
    }
    if (length == 0) break;
    if (length > 0) done += static_cast<std::size_t>(length);
  }
  bytes->resize(done);
  return 0;
}

// Reads far ahead while the table is read in the order of its file.
std::int32_t moveWindow(const rfiFILE& file, std::size_t place, std::size_t length) {
  constexpr std::size_t farAhead = 64 * 1024;
  constexpr std::size_t usualRecord = 4096;
  TableWindow& window = file.window;
  const bool goesOn = place >= window.place && place <= window.place + window.bytes.size() + usualRecord;
  window.place = place;
  window.bytes.resize(std::max(length, goesOn ? farAhead : usualRecord));
  return readAt(file.descriptor, place, &window.bytes);
}

// Gives fewer bytes where the table ends.
std::int32_t bytesAt(const rfiFILE& file, std::size_t place, std::size_t length, std::string_view* bytes) {
  const TableWindow& window = file.window;
  if (!file.content.empty()) {
    *bytes = std::string_view(file.content).substr(std::min(place, file.content.size()), length);
    return 0;
  }
  if (place < window.place || place + length > window.place + window.bytes.size()) {
    if (const auto code = moveWindow(file, place, length); code != 0) return code;
  }
  *bytes = std::string_view(window.bytes).substr(place - window.place, length);
  return 0;
}

std::size_t sizeOf(const rfiFILE& file) {
  return file.content.empty() ? static_cast<std::size_t>(file.state.size) : file.content.size();
}

// ---- What the file holds ----

struct TableSegment {
  std::uint32_t place;
  std::uint32_t prev;
  std::uint32_t next;
  TableKey key;
};

TableSegment segmentAt(const rfiFILE& file, std::uint32_t place, const rfiSegmentHeader& header) {
  return {place, header.prev, header.next, keyAt(file, place)};
}

// The way through the file from segment to segment.
struct SegmentWalk {
  std::vector<std::uint32_t> places;  // of all segments that it met
  std::vector<TableSegment> used;
  std::uint32_t end = firstSegment;
  std::int32_t endCode = 0;  // 0 at an end marker, else what is wrong there
};

SegmentWalk walkSegments(const rfiFILE& file) {
  constexpr std::size_t shortRecord = 1000;
  SegmentWalk walk;
  walk.places.reserve(sizeOf(file) / shortRecord);
  walk.used.reserve(sizeOf(file) / shortRecord);
  rfiSegmentHeader header;
  for (;; walk.end += header.seglength) {
    walk.endCode = readSegment(file, walk.end, &header);
    if (walk.endCode != 0 || header.seglength == 0) return walk;
    walk.places.push_back(walk.end);
    if (header.reclength != 0) walk.used.push_back(segmentAt(file, walk.end, header));
  }
}

void sortByKeys(std::vector<TableSegment>* used) {
  if (!std::ranges::is_sorted(*used, {}, &TableSegment::key))
    std::ranges::stable_sort(*used, {}, &TableSegment::key);
}

// With its length damaged to 0, the first segment looks like the end of an empty table, but it has
// neighbours. A record that was deleted as the last one had none.
void addLostFirstSegment(rfiFILE* file, SegmentWalk* walk) {
  rfiSegmentHeader header;
  if (!walk->used.empty() || walk->endCode != 0 || readSegment(*file, walk->end, &header) != 0) return;
  if (header.reclength == 0 || (header.prev == 0 && header.next == 0)) return;
  walk->used.push_back(segmentAt(*file, walk->end, header));
  file->faults.isDamaged = true;
}

// Whether a link leads to a segment that is known. In a sound table the first look is enough.
bool isKnown(const SegmentWalk& walk, std::size_t record, std::uint32_t link) {
  const auto& used = walk.used;
  return link == 0 || (record > 0 && used[record - 1].place == link) ||
         (record + 1 < used.size() && used[record + 1].place == link) ||
         std::ranges::binary_search(walk.places, link);
}

// A length of 0 may be damage only where it has ended the walk.
std::int32_t readLostSegment(const rfiFILE& file, const SegmentWalk& walk, std::uint32_t place,
                             rfiSegmentHeader* header) {
  const auto code = readSegment(file, place, header);
  if (code != 0) return code;
  const bool isUsed = header->reclength != 0 && (header->seglength != 0 || place == walk.end);
  return isUsed ? 0 : tableChainBroken;
}

// Damage can end the walk too early. The links of the records that it met lead to the others, as far as these
// are sound.
void addLostSegments(rfiFILE* file, SegmentWalk* walk) {
  const std::size_t mostRecords = sizeOf(*file) / (sizeof(rfiSegmentHeader) + tableKeySize);
  std::set<std::uint32_t> followed;
  for (std::size_t i = 0; i < walk->used.size() && walk->used.size() < mostRecords; ++i) {
    for (const std::uint32_t link : {walk->used[i].prev, walk->used[i].next}) {
      if (isKnown(*walk, i, link) || !followed.insert(link).second) continue;
      rfiSegmentHeader header;
      const auto code = readLostSegment(*file, *walk, link, &header);
      if (code != 0 && walk->endCode == 0) continue;  // only the link is wrong
      file->faults.isDamaged = true;
      if (code == 0)
        walk->used.push_back(segmentAt(*file, link, header));
      else
        file->endCode = code;
    }
  }
}

// An interrupted change leaves two segments with one key. The record is the one that the record before leads
// to, else the one that the record behind leads to, else the first in the file.
const TableSegment& recordAmong(std::span<const TableSegment> sameKey, const TableSegment* before,
                                const TableSegment* behind) {
  if (sameKey.size() == 1) return sameKey.front();
  const auto ledTo = [&](std::uint32_t link) {
    return std::ranges::find(sameKey, link, &TableSegment::place);
  };
  auto found = before != nullptr ? ledTo(before->next) : sameKey.end();
  if (found == sameKey.end() && behind != nullptr) found = ledTo(behind->prev);
  return found != sameKey.end() ? *found : sameKey.front();
}

void listRecords(std::span<const TableSegment> sorted, rfiFILE* file) {
  file->records.reserve(sorted.size());
  const TableSegment* before = nullptr;
  while (!sorted.empty()) {
    const auto hasOtherKey = [&](const TableSegment& segment) { return segment.key != sorted.front().key; };
    const auto behind = std::ranges::find_if(sorted, hasOtherKey);
    const std::span sameKey(sorted.begin(), behind);
    sorted = sorted.subspan(sameKey.size());
    before = &recordAmong(sameKey, before, sorted.empty() ? nullptr : &sorted.front());
    file->records.push_back({before->key, before->place});
    for (const TableSegment& segment : sameKey)
      if (&segment != before) file->faults.secondSegments.push_back(segment.place);
  }
}

}  // namespace

void findRecords(rfiFILE* file) {
  file->records.clear();
  file->endCode = tableNoRecord;
  file->faults = {};
  SegmentWalk walk = walkSegments(*file);
  if (walk.endCode != 0) file->faults.missingEnd = walk.end;
  if (walk.endCode != 0 && walk.used.empty()) file->endCode = walk.endCode;
  addLostFirstSegment(file, &walk);
  sortByKeys(&walk.used);
  addLostSegments(file, &walk);
  if (file->faults.isDamaged) sortByKeys(&walk.used);
  listRecords(walk.used, file);
  if (file->endCode == tableNoRecord && !file->faults.isDamaged) return;
  const std::int32_t code = file->endCode == tableNoRecord ? tableChainBroken : file->endCode;
  xcsFFSTSFn({__FILE__, __LINE__}, componentClient, functionOpenFile, 0, code,
             {.number = {static_cast<std::int32_t>(walk.end)}, .text = {}});
}

std::int32_t readSegment(const rfiFILE& file, std::uint32_t place, rfiSegmentHeader* header) {
  const std::int32_t cutOff = file.fetched ? tableFailed : tableCutOff;
  const std::size_t size = sizeOf(file);
  *header = {};
  if (place < firstSegment) return tableChainBroken;
  if (place > size) return cutOff;
  std::string_view bytes;
  if (const auto code = bytesAt(file, place, sizeof *header, &bytes); code != 0) return code;
  if (bytes.size() < endMarker.size()) return cutOff;
  std::memcpy(header, bytes.data(), bytes.size());
  if (header->seglength == 0) return 0;
  if (bytes.size() < sizeof *header) return cutOff;

  const std::size_t needed = sizeof *header + std::size_t{header->reclength};
  const bool sound = header->seglength >= needed && header->seglength <= size - place &&
                     (header->reclength == 0 || header->reclength >= tableKeySize);
  return sound ? 0 : tableChainBroken;
}

TableKey keyAt(const rfiFILE& file, std::uint32_t segment) {
  std::string_view key;
  bytesAt(file, segment + sizeof(rfiSegmentHeader), tableKeySize, &key);
  return tableKey(key);
}

std::int32_t loadTable(rfiFILE* file) {
  constexpr std::int64_t longestTick = 2;  // seconds, of the clocks that file systems take their times from
  const std::int64_t startTime = std::time(nullptr);
  struct stat status;
  file->records.clear();
  if (fstat(file->descriptor, &status) != 0) return errno;
  if (!S_ISREG(status.st_mode)) return EINVAL;
  if (status.st_size > largestTable) return EFBIG;
  file->state = stateFrom(status);
  file->mayChangeUnseen = file->state.seconds > startTime - longestTick;
  file->content.clear();
  if (file->use == TableUse::update) {
    constexpr std::size_t roomForAChange = 1 << 17;  // so that a write does not move the whole copy
    file->content.reserve(static_cast<std::size_t>(status.st_size) + roomForAChange);
    file->content.resize(static_cast<std::size_t>(status.st_size));
    if (const auto code = readAt(file->descriptor, 0, &file->content); code != 0) return code;
  }
  if (status.st_size == 0) file->content = emptyTable;  // its writer was interrupted before the first byte

  std::string_view magic;
  if (const auto code = bytesAt(*file, 0, tableMagic.size(), &magic); code != 0) return code;
  if (magic.size() < tableMagic.size()) return tableCutOff;
  if (magic != tableMagic) return tableNotATable;
  findRecords(file);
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
                         std::unique_ptr<rfiFILE>* file, UrlOptions urls) {
  FunctionTrace trace(componentClient, functionOpenFile);
  xtr_parms("KeySize=%d Filename='%s'", static_cast<int>(tableKeySize), withoutUser(name).c_str());
  auto opened = std::make_unique<rfiFILE>();
  const bool remote = use == TableUse::read && !urls.ignored && isUrl(name);
  const std::int32_t code = remote ? fetchTable(name, warnInterval, urls.quiet, opened.get())
                                   : openLocalFile(name, use, opened.get());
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
  const bool isWanted = found != records.end() && (choice == RecordChoice::afterKey || found->key == key);
  if (!isWanted) return trace.result(file->endCode);
  const bool wantsSpecial = choice == RecordChoice::specialWithKey;
  if (isSpecial(*found) != wantsSpecial) return trace.result(tableNoRecord);

  rfiSegmentHeader header;
  std::int32_t code = readSegment(*file, found->segment, &header);
  if (code == 0) code = bytesAt(*file, found->segment + sizeof header, header.reclength, record);
  if (code == 0 && record->size() < header.reclength) code = tableCutOff;
  // Other programs may write without a lock.
  if (code == 0 && tableKey(*record) != found->key) code = tableChainBroken;
  if (code != 0) return trace.result(code);
  xtr_parms("Record(%.20s) reclength(%d)", record->data(), static_cast<int>(record->size()));
  file->current = found->segment;
  return rcOk;
}

std::int64_t rfiGetFileTime(const rfiFILE& file) {
  return file.fetched ? file.fetchTime : file.state.seconds * 1000000;
}

}  // namespace kx
