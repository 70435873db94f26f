// Changes of a channel table. Each step of a change is on the disk before the next one, in an order that
// leaves a table with all its records wherever the writer is interrupted: a segment is filled before it
// counts, and it counts before its neighbours lead to it.

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string>
#include <vector>

#include "lib/client/channels/table_file.h"
#include "lib/client/channels/table_segments.h"
#include "platform/common/failure_records.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

constexpr int functionInsertRecord = 1122;
constexpr int functionUpdateRecord = 1123;
constexpr int functionDeleteRecord = 1124;
constexpr int functionMendTable = 1125;

// ---- Writing, to the file and to the copy in memory ----

std::int32_t reportFailure(std::int32_t error, const char* action) {
  xcsFFSTFn({__FILE__, __LINE__}, componentClient, functionInsertRecord, 0, error, {.text = {action}});
  return error;
}

std::int32_t writeAt(rfiFILE* file, std::size_t place, std::string_view bytes) {
  for (std::size_t done = 0; done < bytes.size();) {
    const ssize_t length =
        pwrite(file->descriptor, bytes.data() + done, bytes.size() - done, static_cast<off_t>(place + done));
    if (length < 0 && errno != EINTR) return reportFailure(errno, "write");
    if (length > 0) done += static_cast<std::size_t>(length);
  }
  file->content.resize(std::max(file->content.size(), place + bytes.size()));
  file->content.replace(place, bytes.size(), bytes);
  return 0;
}

std::int32_t writeWord(rfiFILE* file, std::size_t place, std::uint32_t word) {
  return writeAt(file, place, {reinterpret_cast<const char*>(&word), sizeof word});
}

std::int32_t rfiTruncate(rfiFILE* file, std::uint32_t size) {
  if (ftruncate(file->descriptor, size) != 0) return reportFailure(errno, "file truncation failed");
  file->content.resize(size);
  return 0;
}

std::int32_t freeSegment(rfiFILE* file, std::uint32_t segment) {
  return writeWord(file, segment + offsetof(rfiSegmentHeader, reclength), 0);
}

// Makes the neighbours of a place in the order lead to this segment; 0 takes the place out of the order.
std::int32_t linkNeighbours(rfiFILE* file, const rfiSegmentHeader& links, std::uint32_t toNext,
                            std::uint32_t toPrev) {
  if (links.prev != 0) {
    const auto code = writeWord(file, links.prev + offsetof(rfiSegmentHeader, next), toNext);
    if (code != 0) return code;
  }
  return links.next == 0 ? 0 : writeWord(file, links.next + offsetof(rfiSegmentHeader, prev), toPrev);
}

// ---- Room for a record ----

// The first free segment that is long enough, else the end marker.
std::uint32_t rfiFindFreeSpace(const rfiFILE& file, std::size_t recordLength, rfiSegmentHeader* header) {
  for (std::uint32_t place = firstSegment;; place += header->seglength) {
    readSegment(file, place, header);
    const bool fits = header->reclength == 0 && header->seglength >= recordLength + sizeof *header;
    if (header->seglength == 0 || fits) return place;
  }
}

std::string_view bytesOf(const rfiSegmentHeader& header, std::size_t begin, std::size_t end) {
  return {reinterpret_cast<const char*>(&header) + begin, end - begin};
}

// Writes the record into a segment of its own, which nothing leads to yet.
std::int32_t writeSegment(rfiFILE* file, std::string_view record, std::uint32_t prev, std::uint32_t next,
                          std::uint32_t* segment) {
  rfiSegmentHeader header;
  *segment = rfiFindFreeSpace(*file, record.size(), &header);
  const bool append = header.seglength == 0;
  if (append) header.seglength = static_cast<std::uint32_t>(sizeof header + record.size());
  header.reclength = static_cast<std::uint32_t>(record.size());
  header.locked = 0;
  header.prev = prev;
  header.next = next;
  if (append && *segment + header.seglength > largestTable) return EFBIG;

  // The first two words make it a segment in use, so they come last.
  constexpr std::size_t firstWords = offsetof(rfiSegmentHeader, locked);
  std::string rest(bytesOf(header, firstWords, sizeof header));
  rest += record;
  if (append) rest += endMarker;
  const auto code = writeAt(file, *segment + firstWords, rest);
  return code != 0 ? code : writeAt(file, *segment, bytesOf(header, 0, firstWords));
}

// ---- The changes ----

std::int32_t checkChange(const rfiFILE& file, const TableKey& key) {
  if (file.fetched) return tableFailed;
  if (file.current == 0) return tableNoCurrentRecord;
  if (file.use != TableUse::update) return tableNotForUpdate;
  return key == keyAt(file, file.current) ? 0 : tableOtherKey;
}

// After a failure the file may hold a part of the change.
std::int32_t endChange(rfiFILE* file, std::int32_t code) {
  file->current = 0;
  if (code == 0) return 0;
  auto mended = loadTable(file);
  if (mended == 0) mended = mendTable(file);
  if (mended != 0) file->endCode = mended;
  return code;
}

// Never in place: a kill can end a write at the border of a page.
std::int32_t replaceRecord(rfiFILE* file, std::string_view record) {
  rfiSegmentHeader header;
  const std::uint32_t segment = file->current;
  readSegment(*file, segment, &header);
  std::uint32_t replacement;
  auto code = writeSegment(file, record, header.prev, header.next, &replacement);
  if (code == 0) code = linkNeighbours(file, header, replacement, replacement);
  if (code == 0) code = freeSegment(file, segment);
  if (code == 0) std::ranges::find(file->records, segment, &TableRecord::segment)->segment = replacement;
  return code;
}

// Cuts the file behind the last segment in use.
std::int32_t cutOffFrom(rfiFILE* file, std::uint32_t segment) {
  std::uint32_t end = firstSegment;
  rfiSegmentHeader header;
  for (std::uint32_t place = firstSegment; place < segment; place += header.seglength) {
    readSegment(*file, place, &header);
    if (header.reclength != 0) end = place + header.seglength;
  }
  const auto code = writeAt(file, end, endMarker);
  return code != 0 ? code : rfiTruncate(file, end + static_cast<std::uint32_t>(endMarker.size()));
}

std::int32_t removeRecord(rfiFILE* file) {
  rfiSegmentHeader header;
  const std::uint32_t segment = file->current;
  readSegment(*file, segment, &header);
  auto code = linkNeighbours(file, header, header.next, header.prev);
  if (code != 0) return code;
  rfiSegmentHeader following;
  readSegment(*file, segment + header.seglength, &following);
  code = following.seglength == 0 ? cutOffFrom(file, segment) : freeSegment(file, segment);
  if (code == 0) std::erase_if(file->records, [&](auto& record) { return record.segment == segment; });
  return code;
}

// ---- Mending ----

std::int32_t writeLinks(rfiFILE* file) {
  const auto& records = file->records;
  for (std::size_t i = 0; i < records.size(); ++i) {
    const std::uint32_t links[] = {i == 0 ? 0 : records[i - 1].segment,
                                   i + 1 == records.size() ? 0 : records[i + 1].segment};
    const std::string_view bytes(reinterpret_cast<const char*>(links), sizeof links);
    const std::size_t place = records[i].segment + offsetof(rfiSegmentHeader, prev);
    if (std::string_view(file->content).substr(place, bytes.size()) == bytes) continue;
    if (const auto code = writeAt(file, place, bytes); code != 0) return code;
  }
  return 0;
}

// The links tell which of two segments with one key is the record, so the others are freed last.
std::int32_t freeSecondSegments(rfiFILE* file) {
  for (const std::uint32_t segment : file->faults.secondSegments)
    if (const auto code = freeSegment(file, segment); code != 0) return code;
  return 0;
}

}  // namespace

std::int32_t mendTable(rfiFILE* file) {
  FunctionTrace trace(componentClient, functionMendTable);
  if (file->faults.isDamaged) return trace.result(tableChainBroken);
  if (file->endCode != tableNoRecord) return trace.result(file->endCode);
  std::int32_t code = file->state.size == 0 ? writeAt(file, 0, emptyTable) : 0;
  if (code == 0 && file->faults.missingEnd != 0) code = writeAt(file, file->faults.missingEnd, endMarker);
  if (code == 0) code = writeLinks(file);
  if (code == 0) code = freeSecondSegments(file);
  if (code == 0) file->faults = {};
  return trace.result(code);
}

std::int32_t rfiInsertRecord(rfiFILE* file, std::string_view record) {
  FunctionTrace trace(componentClient, functionInsertRecord);
  if (file->fetched) return trace.result(tableFailed);
  if (file->use != TableUse::update) return trace.result(tableNotForUpdate);
  if (record.size() < tableKeySize) return trace.result(tableRecordTooShort);
  const TableKey key = tableKey(record);
  const auto place = std::ranges::lower_bound(file->records, key, {}, &TableRecord::key);
  if (place != file->records.end() && place->key == key) return trace.result(tableRecordExists);

  rfiSegmentHeader links{};
  if (place != file->records.begin()) links.prev = std::prev(place)->segment;
  if (place != file->records.end()) links.next = place->segment;
  std::uint32_t segment;
  auto code = writeSegment(file, record, links.prev, links.next, &segment);
  if (code == 0) code = linkNeighbours(file, links, segment, segment);
  if (code != 0) return trace.result(endChange(file, code));
  file->records.insert(place, {key, segment});
  return rcOk;
}

std::int32_t rfiUpdateRecord(rfiFILE* file, std::string_view record) {
  FunctionTrace trace(componentClient, functionUpdateRecord);
  if (const auto code = checkChange(*file, tableKey(record)); code != 0) return trace.result(code);
  if (record.size() < tableKeySize) return trace.result(tableRecordTooShort);
  return trace.result(endChange(file, replaceRecord(file, record)));
}

std::int32_t rfiDeleteRecord(rfiFILE* file, const TableKey& key) {
  FunctionTrace trace(componentClient, functionDeleteRecord);
  if (const auto code = checkChange(*file, key); code != 0) return trace.result(code);
  return trace.result(endChange(file, removeRecord(file)));
}

}  // namespace kx
