#include "lib/client/channels/table_download.h"

#include <atomic>
#include <cstdio>
#include <ctime>
#include <memory>
#include <mutex>
#include <new>

#include "lib/client/channels/table_file.h"
#include "lib/client/channels/table_segments.h"
#include "platform/common/failure_records.h"
#include "platform/common/host_services.h"
#include "platform/common/message_catalogue.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

constexpr int functionFetchTable = 1126;

constexpr ResultCode libraryUnusable = resultCode(0x20009190);
constexpr ResultCode fetchFailed = resultCode(0x20009795);
constexpr ResultCode fetchSlow = resultCode(0x10009796);

// The dates of changes have whole seconds, and the server's clock may differ a little.
constexpr std::int64_t longestUnseen = 10;

constexpr long silenceLimit = 60;  // seconds, for the connection, for an answer and between two bytes

// ---- libcurl's interface, as far as it is used here ----

constexpr long globalInitAll = 3;

enum Option : int {
  optionUrl = 10002,
  optionWriteData = 10001,
  optionUserAgent = 10018,
  optionWriteFunction = 20011,
  optionHeaderFunction = 20079,
  optionLowSpeedLimit = 19,
  optionLowSpeedTime = 20,
  optionHeader = 42,
  optionNoBody = 44,
  optionFailOnError = 45,
  optionFileTime = 69,
  optionConnectTimeout = 78,
  optionNoSignal = 99,
  optionServerResponseTimeout = 112,
  optionProtocols = 181,
};
constexpr long protocolsAllowed = 1 /* http */ | 4 /* ftp */ | 1024 /* file */;

enum Information : int { informationResponseCode = 0x200002, informationFileTime = 0x20000E };

using WriteFunction = std::size_t (*)(char* data, std::size_t size, std::size_t count, void* context);

struct CurlLibrary {
  int (*globalInit)(long flags);
  void* (*easyInit)();
  int (*easySetopt)(void* handle, int option, ...);
  const char* (*easyStrerror)(int code);
  int (*easyPerform)(void* handle);
  int (*easyGetinfo)(void* handle, int information, ...);
  void (*easyCleanup)(void* handle);
};

constinit CurlLibrary curl{};
constinit std::atomic<bool> curlLoaded{false};

bool resolveFunctions(LibraryHandle library) {
  const auto resolve = [&](const char* name, auto* function) {
    void* address = nullptr;
    if (xcsQueryProcAddr(library, name, &address) != rcOk) return false;
    *function = reinterpret_cast<std::remove_pointer_t<decltype(function)>>(address);
    return true;
  };
  return resolve("curl_global_init", &curl.globalInit) && resolve("curl_easy_init", &curl.easyInit) &&
         resolve("curl_easy_setopt", &curl.easySetopt) && resolve("curl_easy_strerror", &curl.easyStrerror) &&
         resolve("curl_easy_perform", &curl.easyPerform) && resolve("curl_easy_getinfo", &curl.easyGetinfo) &&
         resolve("curl_easy_cleanup", &curl.easyCleanup);
}

// The library stays loaded; a failed attempt is repeated at the next table.
bool loadCurl() {
  static constinit std::mutex mutex;
  const std::lock_guard lock(mutex);
  if (curlLoaded) return true;
  LibraryHandle library;
  if (xcsLoadFunction("libcurl.so.4", xcsIC_NULL_SUBPOOL, nullptr, &library, 0) != rcOk) return false;
  if (!resolveFunctions(library) || curl.globalInit(globalInitAll) != 0) {
    xcsUnloadFunction(library);
    return false;
  }
  curlLoaded = true;
  return true;
}

// ---- One transfer ----

struct Transfer {
  void operator()(void* handle) const { curl.easyCleanup(handle); }
};
using TransferHandle = std::unique_ptr<void, Transfer>;

TransferHandle startTransfer(const std::string& url) {
  TransferHandle transfer(curl.easyInit());
  if (transfer == nullptr) return transfer;
  curl.easySetopt(transfer.get(), optionUrl, url.c_str());
  curl.easySetopt(transfer.get(), optionFileTime, 1L);
  curl.easySetopt(transfer.get(), optionProtocols, protocolsAllowed);
  curl.easySetopt(transfer.get(), optionNoSignal, 1L);
  curl.easySetopt(transfer.get(), optionConnectTimeout, silenceLimit);
  curl.easySetopt(transfer.get(), optionServerResponseTimeout, silenceLimit);
  curl.easySetopt(transfer.get(), optionLowSpeedLimit, 1L);
  curl.easySetopt(transfer.get(), optionLowSpeedTime, silenceLimit);
  if (url.starts_with("http:")) curl.easySetopt(transfer.get(), optionFailOnError, 1L);
  return transfer;
}

long informationOf(const TransferHandle& transfer, Information information) {
  long value = 0;
  curl.easyGetinfo(transfer.get(), information, &value);
  return value;
}

// Fewer bytes taken than given end the transfer.
std::size_t rfiCurlWrite(char* data, std::size_t size, std::size_t count, void* context) {
  auto* const content = static_cast<std::string*>(context);
  const std::size_t length = size * count;
  if (length > largestTable - content->size()) return 0;
  try {
    content->append(data, length);
  } catch (const std::bad_alloc&) {
    return 0;
  }
  return length;
}

std::size_t rfiCurlHeader(char*, std::size_t size, std::size_t count, void*) {
  return size * count;
}

void reportSlowFetch(const std::string& url, std::int64_t started, std::int32_t warnInterval) {
  const std::int64_t seconds = (xcsQueryTime() - started) / 1000;
  if (warnInterval <= 0 || seconds <= warnInterval) return;
  writeErrorLog(fetchSlow, {.number = {static_cast<std::int32_t>(seconds)}, .text = {withoutUser(url)}},
                {__FILE__, __LINE__});
}

void reportFailedFetch(const std::string& url, const TransferHandle& transfer, int code) {
  const auto response = static_cast<std::int32_t>(informationOf(transfer, informationResponseCode));
  const std::string shownUrl = withoutUser(url);
  writeErrorLog(fetchFailed, {.number = {code, response}, .text = {shownUrl, curl.easyStrerror(code)}},
                {__FILE__, __LINE__});
}

}  // namespace

std::int32_t fetchTable(const std::string& url, std::int32_t warnInterval, bool quiet, rfiFILE* file) {
  FunctionTrace trace(componentClient, functionFetchTable);
  if (!loadCurl()) return trace.result(libraryUnusable);
  const TransferHandle transfer = startTransfer(url);
  if (transfer == nullptr) return trace.result(libraryUnusable);
  if (url.starts_with("http:")) curl.easySetopt(transfer.get(), optionUserAgent, "libcurl-agent/1.0");
  curl.easySetopt(transfer.get(), optionWriteFunction, WriteFunction{rfiCurlWrite});
  curl.easySetopt(transfer.get(), optionWriteData, &file->content);

  const std::int64_t started = xcsQueryTime();
  const std::int64_t startTime = std::time(nullptr);
  const int code = curl.easyPerform(transfer.get());
  reportSlowFetch(url, started, warnInterval);
  if (code != 0) {
    if (!quiet) reportFailedFetch(url, transfer, code);
    return trace.result(fetchFailed);
  }
  if (file->content.size() <= tableMagic.size() || !file->content.starts_with(tableMagic)) {
    xcsFFSTSFn({__FILE__, __LINE__}, componentClient, functionFetchTable, 0, tableNotATable,
               {.number = {static_cast<std::int32_t>(file->content.size())}, .text = {withoutUser(url)}});
    return trace.result(tableNotATable);
  }
  file->fetched = true;
  file->remoteTime = informationOf(transfer, informationFileTime);
  file->mayChangeUnseen = file->remoteTime > startTime - longestUnseen;
  xcsQueryMTimeFn(&file->fetchTime);
  findRecords(file);
  return rcOk;
}

std::int64_t rfiGetUrlFileTime(const std::string& url) {
  if (!curlLoaded) return 0;
  const TransferHandle transfer = startTransfer(url);
  if (transfer == nullptr) return 0;
  curl.easySetopt(transfer.get(), optionNoBody, 1L);
  curl.easySetopt(transfer.get(), optionHeaderFunction, WriteFunction{rfiCurlHeader});
  curl.easySetopt(transfer.get(), optionWriteFunction,
                  WriteFunction{rfiCurlHeader});  // some protocols put headers there
  curl.easySetopt(transfer.get(), optionHeader, 0L);
  return curl.easyPerform(transfer.get()) == 0 ? informationOf(transfer, informationFileTime) : 0;
}

}  // namespace kx
