#include "lib/client/channels/revocation_records.h"

#include <string.h>

#include <algorithm>
#include <cstring>
#include <ctime>
#include <string>
#include <string_view>

#include "lib/wire/segment_reader.h"
#include "platform/common/field_protection.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

constexpr int functionGetCrlData = 1140;
constexpr int functionGetOcspData = 1141;
constexpr int functionPutCrlData = 1142;
constexpr int functionPutOcspData = 1143;

constexpr std::string_view crlKey = "{000SSL_CRL_DATA000}";
constexpr std::string_view ocspKey = "{000SSL_OCSP_DATA00}";

// Both records have the shape of a channel definition, so that older readers step over them.
constexpr std::size_t versionPlace = 20;
constexpr std::size_t descriptionPlace = 32;
constexpr std::size_t structureLengthPlace = 1492;
constexpr std::size_t exitListsLengthPlace = 1504;
constexpr std::size_t timePlace = 1560;
constexpr std::size_t packedLengthPlace = 1636;
constexpr std::size_t packedDataPlace = 1640;
constexpr std::int32_t structureLength = 1496;
constexpr std::int32_t crlVersion = 3;
constexpr std::int32_t ocspVersion = 4;

constexpr std::int32_t ocspHeaderVersion = 1;
constexpr std::int32_t ocspHeaderLength = 12;

// ---- Reading ----

struct RevocationRecord {
  std::int32_t version = 0;
  std::int32_t structureLength = 0;
  std::uint32_t time = 0;
  SegmentReader data{nullptr, 0};
};

// Finds the record and its packed data, which stands behind its length; false when it does not fit the
// record.
bool openRecord(std::string_view bytes, std::int32_t usualVersion, RevocationRecord* record) {
  SegmentReader reader(bytes.data(), bytes.size());
  const auto wordAt = [&](std::size_t place) {
    reader.seek(place);
    return reader.s32();
  };
  record->version = wordAt(versionPlace);
  record->structureLength = wordAt(structureLengthPlace);
  const bool usualForm = record->version == usualVersion;
  if (usualForm) record->time = static_cast<std::uint32_t>(wordAt(timePlace));
  // Other writers put the data where a newer channel definition has its peer name.
  const std::int64_t lengthPlace =
      usualForm ? packedLengthPlace : record->structureLength + std::int64_t{138};
  if (lengthPlace < 0) return false;
  const std::int32_t length = std::max(wordAt(static_cast<std::size_t>(lengthPlace)), 0);
  const char* const data = reader.take(static_cast<std::size_t>(length));
  if (!reader.complete()) return false;
  record->data = SegmentReader(data, static_cast<std::size_t>(length));
  return true;
}

void readNotes(const rfiFILE& file, std::string_view bytes, std::uint32_t time, RevocationNotes* notes) {
  if (notes == nullptr) return;
  notes->AlterationTime = time != 0 ? std::int64_t{time} * 1000000 : rfiGetFileTime(file);
  std::ranges::fill(notes->Description, ' ');
  if (bytes.size() > descriptionPlace && bytes[descriptionPlace] != '\0') {
    bytes.substr(descriptionPlace).copy(notes->Description, sizeof notes->Description);
  }
}

// A text behind its length, into a field that was cleared.
bool readText(SegmentReader* data, char* field, std::size_t size, std::size_t* length) {
  const std::int32_t given = data->s32();
  *length = static_cast<std::size_t>(given);
  return data->complete() && given >= 0 && *length <= size && data->raw(field, *length);
}

void traceCrlEntries(std::span<const rfiLdapCrlEntry> entries) {
  xtr_parms("Output *CRLsInList is %d", static_cast<int>(entries.size()));
  if (!traceIsOn()) return;
  for (rfiLdapCrlEntry shown : entries) {
    std::ranges::fill(shown.LdapPassword, '*');
    xtr_FNC_data(componentClient, functionGetCrlData, "Array of LDAP CRL configuration data", &shown,
                 sizeof shown);
  }
}

void traceOcspUrls(std::span<const OcspUrl> urls) {
  xtr_parms("Output *URLsInList is %d", static_cast<int>(urls.size()));
  if (!traceIsOn()) return;
  for (const OcspUrl& url : urls) {
    const std::string shown = withoutUser({url.data(), strnlen(url.data(), url.size())});
    xtr_FNC_data(componentClient, functionGetOcspData, "Array of OCSP configuration data", shown.data(),
                 shown.size());
  }
}

std::int32_t refuseAttribute(const char* name, std::size_t length) {
  xtr_parms("Bad %s AttrLength %d", name, static_cast<int>(length));
  return tableCutOff;
}

template <std::size_t size>
std::int32_t readProtectedText(SegmentReader* data, const char* name, char (&field)[size]) {
  std::size_t length;
  return readText(data, field, size, &length) ? xcsRestoreData(field, length) : refuseAttribute(name, length);
}

std::int32_t readCrlEntry(SegmentReader* data, rfiLdapCrlEntry* entry) {
  *entry = {};
  std::size_t length;
  if (!readText(data, entry->ConnectionName, sizeof entry->ConnectionName, &length))
    return refuseAttribute("CONNAME", length);
  length = data->u32();
  if (length != sizeof entry->AuthInfoType) return refuseAttribute("AUTHTYPE", length);
  entry->AuthInfoType = data->s32();
  const auto code = readProtectedText(data, "LDAPUSER", entry->LdapUserName);
  return code != 0 ? code : readProtectedText(data, "LDAPPWD", entry->LdapPassword);
}

std::int32_t reportListTooSmall(std::size_t bytes, std::size_t records, std::size_t recordSize) {
  xtr_parms("Provided buffer of %d bytes too small to receive %d records of size %d", static_cast<int>(bytes),
            static_cast<int>(records), static_cast<int>(recordSize));
  return tableListTooSmall;
}

bool readOcspEntry(SegmentReader* data, OcspUrl* url) {
  url->fill('\0');
  const std::size_t start = data->position();
  const std::int32_t entryLength = data->s32();
  std::size_t length;
  if (!readText(data, url->data(), url->size(), &length)) {
    if (length > data->left())
      xtr_parms("OCSP record too short for URL (%d < %d)", static_cast<int>(data->left()),
                static_cast<int>(length));
    return false;
  }
  return entryLength >= 8 && static_cast<std::size_t>(entryLength) >= length + 8 &&
         data->seek(start + static_cast<std::size_t>(entryLength));
}

// ---- Writing ----

template <std::size_t size>
std::string_view untilNul(const char (&field)[size]) {
  return {field, strnlen(field, size)};
}

void appendWord(std::string* bytes, std::int32_t word) {
  bytes->append(reinterpret_cast<const char*>(&word), sizeof word);
}

void setWord(std::string* bytes, std::size_t place, std::int32_t word) {
  std::memcpy(bytes->data() + place, &word, sizeof word);
}

// The text is protected with the NULs that fill it up to a multiple of 8.
std::int32_t appendProtectedText(std::string* bytes, std::string_view text) {
  const std::size_t length = (text.size() + 7) / 8 * 8;
  appendWord(bytes, static_cast<std::int32_t>(length));
  const std::size_t place = bytes->size();
  bytes->append(text).resize(place + length);
  const auto code = xcsSaveData(bytes->data() + place, length);
  if (code != 0) explicit_bzero(bytes->data() + place, length);
  return code;
}

std::string newRecord(std::string_view key, std::int32_t version, const char* description) {
  std::string record(packedDataPlace, '\0');
  record.replace(0, key.size(), key);
  setWord(&record, versionPlace, version);
  if (description != nullptr) record.replace(descriptionPlace, 64, description, 64);
  setWord(&record, structureLengthPlace, structureLength);
  setWord(&record, timePlace, static_cast<std::int32_t>(std::time(nullptr)));
  return record;
}

std::int32_t removeRecord(rfiFILE* file, std::string_view key) {
  if (file->fetched) return tableFailed;
  std::string_view found;
  const auto code = rfiReadRecord(file, tableKey(key), RecordChoice::specialWithKey, &found);
  if (code == tableNoRecord) return 0;
  return code != 0 ? code : rfiDeleteRecord(file, tableKey(key));
}

std::int32_t replaceRecord(rfiFILE* file, std::string* record) {
  setWord(record, packedLengthPlace, static_cast<std::int32_t>(record->size() - packedDataPlace));
  std::string_view found;
  const auto code = rfiReadRecord(file, tableKey(*record), RecordChoice::specialWithKey, &found);
  return code == 0 ? rfiUpdateRecord(file, *record) : rfiInsertRecord(file, *record);
}

}  // namespace

std::int32_t rfiGetCRLData(rfiFILE* file, std::span<rfiLdapCrlEntry> entries, std::size_t* count,
                           RevocationNotes* notes) {
  FunctionTrace trace(componentClient, functionGetCrlData);
  *count = 0;
  std::string_view bytes;
  RevocationRecord record;
  const auto code = rfiReadRecord(file, tableKey(crlKey), RecordChoice::specialWithKey, &bytes);
  if (code != 0 && code != tableNoRecord) return trace.result(code);
  if (code == 0 && !openRecord(bytes, crlVersion, &record)) return trace.result(tableCutOff);

  std::size_t found = 0;
  while (record.data.left() > 0) {
    if (found == entries.size())
      return trace.result(reportListTooSmall(entries.size_bytes(), found + 1, sizeof entries[0]));
    const auto entryCode = readCrlEntry(&record.data, &entries[found++]);
    if (entryCode != 0) return trace.result(entryCode);
  }
  readNotes(*file, bytes, record.time, notes);
  traceCrlEntries(entries.first(found));
  *count = found;
  return rcOk;
}

std::int32_t rfiGetOCSPData(rfiFILE* file, std::span<OcspUrl> urls, std::size_t* count,
                            RevocationNotes* notes) {
  FunctionTrace trace(componentClient, functionGetOcspData);
  *count = 0;
  std::string_view bytes;
  const auto code = rfiReadRecord(file, tableKey(ocspKey), RecordChoice::specialWithKey, &bytes);
  if (code != 0 && code != tableNoRecord) return trace.result(code);
  if (code == tableNoRecord) {
    readNotes(*file, {}, 0, notes);
    return rcOk;
  }

  RevocationRecord record;
  if (!openRecord(bytes, ocspVersion, &record) || record.version != ocspVersion ||
      record.structureLength < structureLength) {
    xtr_parms("Invalid OCSP compat channel V%d len %d", record.version, record.structureLength);
    return trace.result(tableCutOff);
  }
  SegmentReader& data = record.data;
  const std::int32_t headerVersion = data.s32();
  const std::int32_t headerLength = data.s32();
  const std::int32_t declared = data.s32();
  const bool sound = data.complete() && headerVersion >= ocspHeaderVersion && headerLength >= 0 &&
                     declared >= 0 && data.seek(static_cast<std::size_t>(headerLength));
  if (!sound) {
    xtr_parms("Bad OCSP header V%d. (len must be <= %d)", headerVersion, static_cast<int>(data.length()));
    return trace.result(tableCutOff);
  }
  if (static_cast<std::size_t>(declared) > urls.size())
    return trace.result(
        reportListTooSmall(urls.size_bytes(), static_cast<std::size_t>(declared), sizeof urls[0]));

  std::size_t found = 0;
  while (data.left() > 0) {
    if (found == static_cast<std::size_t>(declared)) return trace.result(tableCutOff);
    if (!readOcspEntry(&data, &urls[found++])) return trace.result(tableCutOff);
  }
  readNotes(*file, bytes, record.time, notes);
  traceOcspUrls(urls.first(found));
  *count = found;
  return rcOk;
}

std::int32_t rfiPutCRLData(rfiFILE* file, std::span<const rfiLdapCrlEntry> entries, const char* description) {
  FunctionTrace trace(componentClient, functionPutCrlData);
  if (entries.empty()) return trace.result(removeRecord(file, crlKey));
  std::string record = newRecord(crlKey, crlVersion, description);
  // Room for the longest entries, so that no copy of a plain text stays behind when the record grows.
  record.reserve(record.size() + entries.size() * (sizeof(rfiLdapCrlEntry) + 16));
  for (const rfiLdapCrlEntry& entry : entries) {
    const auto name = untilNul(entry.ConnectionName);
    appendWord(&record, static_cast<std::int32_t>(name.size()));
    record += name;
    appendWord(&record, sizeof entry.AuthInfoType);
    appendWord(&record, entry.AuthInfoType);
    auto code = appendProtectedText(&record, untilNul(entry.LdapUserName));
    if (code == 0) code = appendProtectedText(&record, untilNul(entry.LdapPassword));
    if (code != 0) return trace.result(code);
  }
  return trace.result(replaceRecord(file, &record));
}

std::int32_t rfiPutOCSPData(rfiFILE* file, std::span<const OcspUrl> urls, const char* description) {
  FunctionTrace trace(componentClient, functionPutOcspData);
  if (urls.empty()) return trace.result(removeRecord(file, ocspKey));
  std::string record = newRecord(ocspKey, ocspVersion, description);
  appendWord(&record, ocspHeaderVersion);
  appendWord(&record, ocspHeaderLength);
  appendWord(&record, static_cast<std::int32_t>(urls.size()));
  for (const OcspUrl& slot : urls) {
    std::string_view url(slot.data(), slot.size());
    url = url.substr(0, url.find_first_of({" \0", 2}));
    appendWord(&record, static_cast<std::int32_t>(url.size() + 8));
    appendWord(&record, static_cast<std::int32_t>(url.size()));
    record += url;
  }
  // As the length of exit lists this makes the record as long as a channel definition of its version.
  const auto packedLength = static_cast<std::int32_t>(record.size() - packedDataPlace);
  setWord(&record, exitListsLengthPlace, packedLength + 130);
  return trace.result(replaceRecord(file, &record));
}

}  // namespace kx
