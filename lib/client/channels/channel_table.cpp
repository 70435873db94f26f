/*
 * Opens, reads and writes the place where a client's channel definitions come from: a table file
 * or URL, a directory service, or the server connection parameters. Opening leaves File set,
 * DirectoryHandle set, or neither for the server connection, and later calls choose their path by
 * that. A record that is read goes through convertRecord, which notes its key; the next read of a
 * file goes on after this key, and a write to a file replaces a record only when the keys match.
 * What rcdOpenChannelTable gives must end in rcdCloseChannelTable.
 */
#include "lib/client/channels/channel_table.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lib/client/channels/server_connection.h"
#include "lib/client/channels/stored_definition.h"
#include "lib/client/config/setting_values.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"
#include "platform/directory/directory_channel_definitions.h"

namespace kx {

namespace {

constexpr int functionOpenChannelTable = 1130;
constexpr int functionReadFirstDefinition = 1131;
constexpr int functionReadNextDefinition = 1132;
constexpr int functionReadDefinitionByName = 1133;
constexpr int functionWriteDefinition = 1134;

constexpr ResultCode notATable = resultCode(0x20009555);

// ---- Where the table is ----

struct TableRequest {
  TableUse use;
  // Null means a queue manager's own file, "!" and "*" the table that the settings lead to, and
  // anything else is opened as it stands. "!" gives way to a server connection if there is one.
  const char* source;
  const TableOwner& owner;

  // A table that is a URL can only be read, and is never a queue manager's own file.
  bool takesUrl() const { return use == TableUse::read && source != nullptr; }
};

std::string usableDirectory(std::string directory, const TableRequest& request, const char* origin) {
  // An empty answer stands for not set, so directoryOfTable goes on to its next choice when a URL
  // is dropped.
  if (request.takesUrl() || !isUrl(directory)) return directory;
  xtr_parms("%s '%s' is ignored (NOCURL)", origin, withoutUser(directory).c_str());
  return {};
}

// The configuration counts once the work area has read it; the variables count always.
std::string configured(const Work* work, const char* ConfigurationBlock::*field) {
  const char* const text = work->Configuration.*field;
  return work->Configuration.Read != 0 && text != nullptr ? text : "";
}

ResultCode dataDirectoryOf(const TableRequest& request, std::string* directory) {
  // Without ofInstallation the result is the queue manager's directory plus /@ipcc. With it, a
  // name gives the data directory plus /qmgrs/, the folder and /@ipcc, and no name gives the data
  // directory alone.
  const bool ofInstallation = request.source != nullptr && !request.owner.IsOwnQueueManager;
  char path[260];
  std::int32_t length = sizeof path;
  const int value = ofInstallation ? valueDataDirectory : valueQueueManagerDirectory;
  if (const ResultCode result = xcsQueryValue(value, path, &length); result != rcOk) return result;
  *directory = path;
  const char* name = request.owner.QMgrName;
  // The name may fill its field without a zero at the end, hence strnlen.
  if (ofInstallation && name != nullptr) {
    // Names of queue managers may hold slashes and dots. They must not lead to another directory.
    std::string folder(fieldText(name, strnlen(name, KX_OBJECT_NAME_LENGTH)));
    // A/B becomes the folder A_B, so the name adds one level and not two.
    std::ranges::replace(folder, '/', '_');
    directory->append("/qmgrs/").append(folder == ".." ? "__" : folder);
  }
  if (!ofInstallation || name != nullptr) directory->append("/@ipcc");
  xtr_parms("Using path to channel table file of %s", directory->c_str());
  return rcOk;
}

ResultCode directoryOfTable(const Work* work, const TableRequest& request, std::string* directory) {
  *directory = usableDirectory(configured(work, &ConfigurationBlock::ChannelDefinitionDirectory), request,
                               "ChannelDefinitionDirectory");
  if (directory->empty()) {
    *directory = usableDirectory(environmentPath("KXCHLLIB").value_or(""), request, "KXCHLLIB");
  }
  // Without a source the two settings do not count, even where one was found above:
  // dataDirectoryOf then replaces it.
  if (directory->empty() || request.source == nullptr) return dataDirectoryOf(request, directory);
  xtr_parms("Using ChannelDefinitionDirectory / KXCHLLIB value of %s", withoutUser(*directory).c_str());
  return rcOk;
}

std::string nameOfTable(const Work* work, const TableRequest& request) {
  if (request.source == nullptr) {
    constexpr const char* ownFile = "ZVTRFCDA.DAT";
    xtr_parms("Using default channel file of %s", ownFile);
    return ownFile;
  }
  // The configuration comes before the variable, as for the directory. The two are settled apart,
  // so a configured directory may go with a name from KXCHLTAB.
  std::string name = configured(work, &ConfigurationBlock::ChannelDefinitionFile);
  if (name.empty()) name = environmentPath("KXCHLTAB").value_or("");
  if (!name.empty()) {
    xtr_parms("Using ChannelDefinitionFile / KXCHLTAB value of %s", withoutUser(name).c_str());
    return name;
  }
  constexpr const char* defaultName = "ZVTCLCHL.TAB";
  xtr_parms("Using default channel file name of %s", defaultName);
  return defaultName;
}

ResultCode locateTable(const Work* work, const TableRequest& request, std::string* path) {
  const std::string url = environmentPath("KXCCDTURL").value_or("");
  // The URL stands for directory and file name together, so neither is looked up. A request to
  // write passes it by and goes on to the directory.
  if (!url.empty() && request.use == TableUse::read && work->Configuration.Read != 0) {
    xtr_parms("Using KXCCDTURL specified channel table of %s", withoutUser(url).c_str());
    *path = url;
    return rcOk;
  }
  // The name is appended even if the directory failed, so path means something only when the
  // result is rcOk.
  const ResultCode result = directoryOfTable(work, request, path);
  *path += "/" + nameOfTable(work, request);
  return result;
}

// ---- Opening ----

ResultCode reportTable(Work* work, ResultCode message, std::int32_t code, const ChannelTable& table) {
  return rrxError2(&work->Error, message, {.number = {code}, .text = {withoutUser(table.Origin.Name)}});
}

// Clients without a table file may find their definitions in a directory service.
bool openDirectory(Work* work, const TableRequest& request, ChannelTable* table) {
  const DirectoryChannelDefinitions& directory = directoryChannelDefinitions();
  if (directory.available() != 0) return false;
  const std::int32_t mode = request.use == TableUse::read ? 1 : 2;
  if (directory.open(mode, request.owner.QMgrName, request.source, &table->DirectoryHandle, work) != 0) {
    directory.terminate();
    return false;
  }
  table->Origin.Name = "Active Directory";
  return true;
}

ResultCode openSource(Work* work, const TableRequest& request, ChannelTable* table) {
  const std::string_view wanted = request.source != nullptr ? request.source : "*";
  // Success without opening anything: File and DirectoryHandle stay null, and the reads in
  // sequence take that as the sign to use the server connection.
  if (wanted == "!" && isServerConnectionGiven(work)) {
    xtr_parms("ServerConnectionParms / KXSERVER value found");
    xtr_parms("Skipping opening chltab");
    return rcOk;
  }
  if (wanted != "!" && wanted != "*") {
    xtr_parms("Opening explicit ChannelFile of %s", withoutUser(wanted).c_str());
    table->Origin.Name = wanted;
  } else if (const auto result = locateTable(work, request, &table->Origin.Name); result != rcOk) {
    return rrxError2(&work->Error, result);
  }

  const bool isOwnFile = request.source == nullptr;
  const std::int32_t code =
      rfiOpenFile(table->Origin.Name, request.use, work->Configuration.CCDTUrlWarnInterval, &table->File,
                  {.ignored = isOwnFile, .quiet = isOwnFile});
  switch (code) {
    case 0:
      // isChanged compares the state or the time in a TableOrigin with the present one, so both
      // are noted as they were at the opening.
      table->Origin.FetchedByUrl = table->File->fetched;
      table->Origin.State = table->File->state;
      table->Origin.UrlTime = table->File->remoteTime;
      table->Origin.MayChangeUnseen = table->File->mayChangeUnseen;
      return rcOk;
    case tableNotATable: return reportTable(work, notATable, code, *table);
    // Only a missing file leads to the directory. Other failures are reported, so that definitions
    // from elsewhere do not hide them.
    case tableMissing:
      return openDirectory(work, request, table) ? rcOk : reportTable(work, noTableAnywhere, code, *table);
    default: return reportTable(work, tableFailed, code, *table);
  }
}

// ---- Reading and writing ----

void traceDefinitionRead(std::string_view record, const ChannelDefinition& definition) {
  if (!traceIsOn()) return;
  xtr_parms("OutLength=%d", static_cast<int>(record.size()));
  traceChannelDefinition("rrxCHANNEL", definition.Cd);
  const std::string& peerName = definition.TlsPeerName;
  if (peerName.empty()) return;
  const std::string title = "SSLPEER (len=" + std::to_string(peerName.size()) + ")";
  xtr_FNC_data(componentClient, functionReadNextDefinition, title, peerName.data(), peerName.size());
}

// Takes over the outcome of a read by the table's layer.
ResultCode convertRecord(Work* work, ChannelTable* table, std::string_view record,
                         std::unique_ptr<ChannelDefinition>* definition) {
  // Noted before the conversion, so that a record which cannot be converted is stepped over by the
  // next read of a file. Otherwise that read would start from the older key and meet the same
  // record again.
  table->RecordRead = true;
  table->LastName = tableKey(record);
  const ResultCode result = rcdConvertChannelRecord(work, record, definition);
  if (result == rcOk) traceDefinitionRead(record, **definition);
  return result;
}

ResultCode readAfter(Work* work, ChannelTable* table, const TableKey& key,
                     std::unique_ptr<ChannelDefinition>* definition) {
  std::string_view record;
  const std::int32_t code = rfiReadRecord(table->File.get(), key, RecordChoice::afterKey, &record);
  // The end of the table is an ordinary outcome and leaves no entry in the error block, unlike the
  // failures below.
  if (code == tableNoRecord) return noFurtherDefinition;
  if (code != 0) return reportTable(work, tableFailed, code, *table);
  return convertRecord(work, table, record, definition);
}

// A directory gives a record into a buffer.
class DirectoryRecord {
 public:
  std::uint16_t* length() { return &length_; }
  void* buffer() { return buffer_.data(); }
  std::string_view record() const { return {buffer_.data(), length_}; }

 private:
  // The length starts as the room in the buffer and afterwards holds the size of the record. The
  // interface takes it in 16 bits, so largestRecord must not exceed 65535.
  std::vector<char> buffer_ = std::vector<char>(largestRecord);
  std::uint16_t length_ = largestRecord;
};

}  // namespace

std::int32_t rcdOpenChannelTable(Work* work, TableUse use, const char* source, ChannelTable** table,
                                 const TableOwner& owner) {
  FunctionTrace trace(componentClient, functionOpenChannelTable);
  // Until release the unique_ptr owns the table, so a failed opening frees it and gives the caller
  // null.
  auto opened = std::make_unique<ChannelTable>();
  const ResultCode result = openSource(work, {use, source, owner}, opened.get());
  *table = result == rcOk ? opened.release() : nullptr;
  return trace.result(result);
}

void rcdCloseChannelTable(Work* work, ChannelTable* table) {
  if (table->DirectoryHandle != nullptr) directoryChannelDefinitions().close(table->DirectoryHandle, work);
  delete table;
}

std::int32_t rcdReadFirstChannelDef(Work* work, ChannelTable* table, const char* afterName,
                                    std::unique_ptr<ChannelDefinition>* definition) {
  FunctionTrace trace(componentClient, functionReadFirstDefinition);
  // Cleared first, so that a read that fails leaves no older record for rcdWriteChannelDef to
  // replace.
  table->RecordRead = false;
  if (table->File != nullptr) {
    const TableKey start = afterName == nullptr ? TableKey{} : tableKey(afterName);
    return trace.result(readAfter(work, table, start, definition));
  }
  if (table->DirectoryHandle == nullptr) {
    // The entries of a server connection are counted: this read takes 0, the following ones 1, 2
    // and so on. afterName has no effect here.
    table->ConnNameIndex = 0;
    return trace.result(rcdParseServerConnParms(work, 0, definition));
  }
  DirectoryRecord found;
  const std::int32_t code = directoryChannelDefinitions().readFirst(table->DirectoryHandle, afterName,
                                                                    found.length(), found.buffer(), work);
  return trace.result(code != 0 ? code : convertRecord(work, table, found.record(), definition));
}

std::int32_t rcdReadNextChannelDef(Work* work, ChannelTable* table,
                                   std::unique_ptr<ChannelDefinition>* definition) {
  FunctionTrace trace(componentClient, functionReadNextDefinition);
  table->RecordRead = false;
  // The file is continued by key, not by position. A read by name sets LastName too, so the next
  // read then goes on after that name.
  if (table->File != nullptr) return trace.result(readAfter(work, table, table->LastName, definition));
  if (table->DirectoryHandle == nullptr) {
    return trace.result(rcdParseServerConnParms(work, ++table->ConnNameIndex, definition));
  }
  DirectoryRecord found;
  const std::int32_t code =
      directoryChannelDefinitions().readNext(table->DirectoryHandle, found.length(), found.buffer(), work);
  return trace.result(code != 0 ? code : convertRecord(work, table, found.record(), definition));
}

std::int32_t rcdReadChannelDefByName(Work* work, ChannelTable* table, const char name[20],
                                     std::unique_ptr<ChannelDefinition>* definition) {
  FunctionTrace trace(componentClient, functionReadDefinitionByName);
  table->RecordRead = false;
  const std::string_view wanted(name, tableKeySize);
  // Stays as it is when there is neither a directory nor a file: a server connection is not
  // searched by name here, and the call reports tableFailed.
  std::int32_t code = tableFailed;
  std::string_view record;
  DirectoryRecord found;
  if (table->DirectoryHandle != nullptr) {
    code = directoryChannelDefinitions().readByName(table->DirectoryHandle, name, found.length(),
                                                    found.buffer(), work);
    record = found.record();
  } else if (table->File != nullptr) {
    code = rfiReadRecord(table->File.get(), tableKey(wanted), RecordChoice::withKey, &record);
  }
  if (code == 0) return trace.result(convertRecord(work, table, record, definition));
  if (code != tableNoRecord) return trace.result(reportTable(work, tableFailed, code, *table));
  return trace.result(rrxError2(&work->Error, noSuchDefinition,
                                {.number = {code}, .text = {wanted, withoutUser(table->Origin.Name)}}));
}

std::int32_t rcdWriteChannelDef(Work* work, ChannelTable* table, const ChannelDefinition& definition) {
  FunctionTrace trace(componentClient, functionWriteDefinition);
  traceChannelDefinition("Write Channel data ", definition.Cd);
  std::string record;
  // Encoding comes first, so a definition that cannot be encoded never reaches the table.
  if (const auto result = encodeChannelRecord(work, definition, &record); result != rcOk) {
    return trace.result(result);
  }
  std::int32_t code = tableFailed;
  if (table->DirectoryHandle != nullptr) {
    code = directoryChannelDefinitions().write(table->DirectoryHandle, record.data(), work);
  } else if (table->File != nullptr) {
    // After reading A, writing A updates that record, while writing B inserts one. Without a
    // successful read since the last write, A is inserted too, and a record that already exists
    // then ends in definitionExists.
    const bool replace = table->RecordRead && table->LastName == tableKey(record);
    code = replace ? rfiUpdateRecord(table->File.get(), record) : rfiInsertRecord(table->File.get(), record);
  }
  if (code == tableRecordExists) return trace.result(definitionExists);
  if (code != 0) return trace.result(reportTable(work, tableFailed, code, *table));
  // One successful write uses up the leave to replace: a second write of the same name to a file
  // counts as an insertion until the record is read again. After a failed write it remains.
  table->RecordRead = false;
  return rcOk;
}

}  // namespace kx
