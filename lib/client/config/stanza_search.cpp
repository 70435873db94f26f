#include "lib/client/config/stanza_search.h"

#include <kxclient/kxi.h>
#include <sys/auxv.h>

#include <cerrno>
#include <cstring>
#include <mutex>
#include <optional>
#include <set>
#include <string_view>

#include "lib/client/config/setting_values.h"
#include "platform/channel/thread_work_area.h"
#include "platform/common/host_services.h"
#include "platform/common/message_catalogue.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

constexpr std::uint32_t browseOption = 0x201;
constexpr std::size_t pathSize = 260;
constexpr const char* fileNameOfClients = "kxclient.ini";

constexpr ResultCode noFileOfQueueManager = resultCode(0x20009243);
constexpr ResultCode noFileOfDefaultQueueManager = resultCode(0x20009244);

// The variable may also name the file as a URL of this machine.
std::optional<std::string> fileOfVariable() {
  auto path = environmentPath("KXCLNTCF");
  if (!path || !path->starts_with("file:")) return path;
  path->erase(0, std::strlen("file:"));
  if (path->starts_with("///")) return path->substr(2);
  if (path->starts_with("//localhost/")) return path->substr(std::strlen("//localhost"));
  return path;
}

// The file can name exits. Whoever starts a program that runs with the rights of another user chooses its
// directory, and must not choose its code.
std::optional<std::string> fileInWorkingDirectory() {
  if (getauxval(AT_SECURE) != 0) return std::nullopt;
  return fileNameOfClients;
}

std::optional<std::string> fileInDataDirectory() {
  char directory[pathSize];
  std::int32_t length = sizeof directory;
  if (xcsQueryValue(valueDataDirectory, directory, &length) != rcOk) return std::nullopt;
  return std::string(directory) + "/" + fileNameOfClients;
}

std::optional<std::string> fileInHomeDirectory() {
  const auto home = environmentPath("HOME");
  if (!home) return std::nullopt;
  return *home + "/" + fileNameOfClients;
}

// Settings that are silently missing are hard to find, so the error log tells, once for each file.
void reportUnreadable(const std::string& path, int systemError) {
  static std::mutex mutex;
  static auto* const reported = new std::set<std::string>;
  const std::lock_guard lock(mutex);
  if (!reported->insert(path).second) return;
  writeErrorLog(rcFileUnreadable, {.text = {path, std::strerror(systemError)}}, {__FILE__, __LINE__});
}

ResultCode browseClientFile(std::string* fileName, const char* stanzaName, StanzaHandler handler,
                            void* context) {
  int rule = 0;
  for (const auto place :
       {fileOfVariable, fileInWorkingDirectory, fileInDataDirectory, fileInHomeDirectory}) {
    ++rule;
    const auto path = place();
    if (!path) continue;
    xtr_parms("Rule%dPath=\"%s\"", rule, path->c_str());
    *fileName = *path;
    const ResultCode result = xcsBrowseIniCallback(path->c_str(), browseOption, stanzaName, handler, context);
    const bool isNamedByUser = place == fileOfVariable;
    if (result == rcFileUnreadable || (result == rcNoSuchFile && isNamedByUser)) {
      reportUnreadable(*path, errno);
    } else if (result != rcNoSuchFile) {
      return result;
    }
  }
  return rcNoSuchFile;
}

ResultCode browseQueueManagerFile(const char* qmName, RERR* error, std::string* fileName,
                                  const char* stanzaName, StanzaHandler handler, void* context) {
  std::string_view name(qmName, strnlen(qmName, KX_OBJECT_NAME_LENGTH));
  name = name.substr(0, name.find(' '));
  xtr_parms("%s\"%.*s\"", name.empty() ? "QMName (default)=" : "QMName=", static_cast<int>(name.size()),
            name.data());
  char path[pathSize];
  std::uint32_t option = 0;
  if (xcsGetIniFilename(std::string(name).c_str(), path, &option) != rcOk) {
    return rrxError2(error, name.empty() ? noFileOfDefaultQueueManager : noFileOfQueueManager,
                     {.text = {name}});
  }
  *fileName = path;
  return xcsBrowseIniCallback(path, option, stanzaName, handler, context);
}

}  // namespace

ResultCode cprBrowseStanza(Work* work, const char* qmName, RERR* error, std::string* fileName,
                           const char* stanzaName, StanzaHandler handler, void* context) {
  if (!readsClientConfig(work)) {
    return browseQueueManagerFile(qmName, error, fileName, stanzaName, handler, context);
  }
  return browseClientFile(fileName, stanzaName, handler, context);
}

}  // namespace kx
