/*
 * Brings the TLS toolkit into the process, checks its version and lets it go again, with the whole
 * state kept in HTVFn. cciHtvLoad first tries a copy that the process already holds, and otherwise
 * loads four libraries from the configured location. Either way the entry points are resolved into
 * HTVFn.Entries before the version check, which calls through them. Only then is toolkitUsable
 * set, and a failure on the way is undone by cciHtvUnload. Nothing here takes a lock, so loads and
 * unloads must not overlap.
 */
#include "lib/comms/tls/toolkit_loader.h"

#include <cstdio>
#include <cstring>
#include <string_view>
#include <tuple>
#include <utility>

#include "lib/comms/tls/tls_reports.h"
#include "platform/common/failure_records.h"
#include "platform/common/text.h"

namespace kx {

// Zeroed before other start-up code runs, so the eye-catcher is not yet "HTVF" and the toolkit
// counts as not in use.
constinit LoadedToolkit HTVFn{};

namespace {

// Loaded in this order and released in reverse. The position is also the index in hHTVitModule,
// which has four slots, so another library needs a larger array, and a new order needs another
// entryLibrary.
constexpr const char* libraries[] = {"lib/htv8sys.so", "lib/htv8cms.so", "lib/htv8ssl.so", "lib/htv8veks.so"};
constexpr int entryLibrary = 2;
constexpr char toolkitName[] = "HTVit";
constexpr char leastVersion[] = "8.0.50.59";

constexpr int dumpIndex = 1;
constexpr ResultCode loaderFailure = resultCode(0x40406109);  // of its failure records
constexpr DumpArea wholeRecord{"HTVFn", &HTVFn, sizeof HTVFn};

// The four characters have no terminator, so the comparison is bounded by the field's size.
bool isInUse() {
  return std::string_view(HTVFn.Eye, sizeof HTVFn.Eye) == "HTVF";
}

// A time of zero means that the event has not happened, and its line is left out.
void dumpTime(DumpContext& context, const char* label, std::int64_t time) {
  char text[formattedTimeSize];
  if (time != 0) xcsPrintf(context, "  %-18s%s\n", label, xcsFormatMTime(time, text, sizeof text));
}

// Eye and HTVitVersion are printed with a precision, since neither need end in a NUL. The module
// slots are all shown, also those that a load has not reached.
ResultCode cciHtvDumpFunctions(DumpContext& context) {
  xcsPrintf(context, "HTVFn {\n");
  xcsPrintf(context, "  Eye               '%4.4s'\n", HTVFn.Eye);
  xcsPrintf(context, "  Flags             0x%X\n", HTVFn.Flags);
  xcsPrintf(context, "  TotalLoadCalls    %d\n", HTVFn.TotalLoadCalls);
  xcsPrintf(context, "  HTVitLocation     %s\n", HTVFn.HTVitLocation);
  xcsPrintf(context, "  LoadedCount       %d\n", HTVFn.LoadedCount);
  for (int i = 0; const auto& module : HTVFn.hHTVitModule)
    xcsPrintf(context, "  hHTVitModule[%d]   %p\n", i++, module.library);
  dumpTime(context, "LoadTime", HTVFn.LoadTime);
  dumpTime(context, "UnloadTime", HTVFn.UnloadTime);
  xcsPrintf(context, "  HTVitVersion      %-16.16s\n", HTVFn.HTVitVersion);
  xcsDumpCB(context, "  Raw HTVFn structure", &HTVFn, sizeof HTVFn);
  xcsPrintf(context, "}\n\n");
  return rcOk;
}

std::int32_t reportNotLoaded(Work* work, ResultCode code, const char* name) {
  return rrxError2(&work->Error, softwareNotLoaded, {.number = {code}, .text = {name, toolkitName}});
}

// ---- Entry points ----

// A toolkit that was merely found in the process may lack some, and is then not used.
std::int32_t cciHtvResolveFunctions(Work* work, LibraryHandle library, bool report) {
  // Fills a local table and publishes it at the end. Without `report` a failure leaves no pending
  // error, because the caller still has another way to get a toolkit.
  FunctionTrace trace(componentCommunications, htvResolveFunctions);
  std::int32_t result = 0;
  const auto resolve = [&]<typename Entry>(Entry& entry, const char* name) {
    // After the first failure the remaining names are skipped, so the error names the first entry
    // point that was not found.
    if (result != 0) return;
    void* address = nullptr;
    const auto code = xcsQueryProcAddrEx(library, name, &address, !report);
    entry = reinterpret_cast<Entry>(address);
    if (code != rcOk) result = report ? reportNotLoaded(work, code, name) : softwareNotLoaded;
  };
  ToolkitEntries entries{};
  resolve(entries.htv_start_trace_ext, "htv_start_trace_ext");
  resolve(entries.htv_stop_trace, "htv_stop_trace");
  resolve(entries.htv_environment_open, "htv_environment_open");
  resolve(entries.htv_environment_close, "htv_environment_close");
  resolve(entries.htv_environment_init, "htv_environment_init");
  resolve(entries.htv_secure_soc_open, "htv_secure_soc_open");
  resolve(entries.htv_secure_soc_init, "htv_secure_soc_init");
  resolve(entries.htv_secure_soc_close, "htv_secure_soc_close");
  resolve(entries.htv_secure_soc_read, "htv_secure_soc_read");
  resolve(entries.htv_secure_soc_write, "htv_secure_soc_write");
  resolve(entries.htv_secure_soc_misc, "htv_secure_soc_misc");
  resolve(entries.htv_attribute_set_buffer, "htv_attribute_set_buffer");
  resolve(entries.htv_attribute_get_buffer, "htv_attribute_get_buffer");
  resolve(entries.htv_attribute_set_numeric_value, "htv_attribute_set_numeric_value");
  resolve(entries.htv_attribute_get_numeric_value, "htv_attribute_get_numeric_value");
  resolve(entries.htv_attribute_set_enum, "htv_attribute_set_enum");
  resolve(entries.htv_attribute_get_enum, "htv_attribute_get_enum");
  resolve(entries.htv_attribute_get_cert_info, "htv_attribute_get_cert_info");
  resolve(entries.htv_attribute_set_callback, "htv_attribute_set_callback");
  resolve(entries.htv_get_cert_by_label, "htv_get_cert_by_label");
  resolve(entries.htv_environment_misc, "htv_environment_misc");
  resolve(entries.htv_secure_soc_peek, "htv_secure_soc_peek");
  resolve(entries.htv_strerror, "htv_strerror");
  // All or nothing: if the tenth name fails, the nine found before it are dropped too, and Entries
  // holds only null pointers.
  HTVFn.Entries = result == 0 ? entries : ToolkitEntries{};
  return trace.result(result);
}

// ---- The version ----

bool checksVersion() {
  // Evaluated once for the process, so a later change of the variable has no effect. Only 0
  // switches the check off; 2 or -1 leaves it on.
  static const bool checks = [] {
    std::int32_t setting = 1;
    xcsGetEnvironmentInteger("ZVT_HTVIT_CHECK_VERSION", &setting);
    return setting != 0;
  }();
  return checks;
}

// Turns a toolkit status into a yes or no for askForVersion, and leaves the details in the trace
// and the pending error.
bool succeeded(Work* work, std::int32_t status, const char* call) {
  if (status == htv::ok) return true;
  traceWithEcho(work, consoleTls, "%s returned error %d", call, status);
  rrxError2(&work->Error, toolkitCallFailed, {.number = {status}, .text = {channelOfSession(work), call}});
  return false;
}

// Opens an environment just to read the version, and closes it again. It calls the entry points
// directly, because toolkitUsable is not set yet and the traced open in traced_calls.cpp would
// refuse.
bool askForVersion(Work* work) {
  const auto& toolkit = HTVFn.Entries;
  htv::Handle environment = nullptr;
  // Each step sets its bit before its call, so that the bits show where a trap happened. A trap in
  // the query leaves 0x2 + 0x4 = 0x6, or 0x16 with a reused toolkit.
  HTVFn.Flags |= toolkitCheckOpens;
  traceWithEcho(work, consoleTls, "Opening an environment handle...");
  if (!succeeded(work, toolkit.htv_environment_open(&environment), "htv_environment_open")) return false;

  const char* text = nullptr;
  std::int32_t length = 0;
  traceWithEcho(work, consoleTls, "Querying the HTVit version (%p,%d) (input: %p,%p)", address(text), length,
                address(&text), address(&length));
  HTVFn.Flags |= toolkitCheckAsks;
  // A failure is remembered rather than returned at once, since the environment still has to be
  // closed.
  const bool told =
      succeeded(work, toolkit.htv_attribute_get_buffer(environment, htv::HTV_VERSION, &text, &length),
                "htv_attribute_get_buffer");
  if (told) {
    traceWithEcho(work, consoleTls, "htv_attribute_get_buffer returned OK (%p,%d): '%s'", address(text),
                  length, text != nullptr ? text : "<NULL>");
    // Copied into HTVFn while the environment is open, so the toolkit's text is not needed after
    // the close.
    noteToolkitVersion(text != nullptr ? text : "");
  }

  HTVFn.Flags |= toolkitCheckCloses;
  traceWithEcho(work, consoleTls, "Closing environment handle...");
  // The close stands before `told` so that && cannot skip it.
  return succeeded(work, toolkit.htv_environment_close(&environment), "htv_environment_close") && told;
}

// The same release, and not an older build of it.
bool isAcceptable(const char* version) {
  unsigned given[4], least[4];
  const auto read = [](const char* text, unsigned* numbers) {
    return std::sscanf(text, "%u.%u.%u.%u", numbers, numbers + 1, numbers + 2, numbers + 3) == 4;
  };
  return read(version, given) && read(leastVersion, least) && given[0] == least[0] && given[1] == least[1] &&
         std::tie(given[2], given[3]) >= std::tie(least[2], least[3]);
}

std::int32_t judgeVersion(Work* work) {
  char version[sizeof HTVFn.HTVitVersion + 1] = "????";
  if (askForVersion(work)) {
    std::memcpy(version, HTVFn.HTVitVersion, sizeof HTVFn.HTVitVersion);
    if (isAcceptable(version)) {
      traceWithEcho(work, consoleTls, "HTVit version check '%s' >= '%s' OK", version, leastVersion);
      return 0;
    }
    traceWithEcho(work, consoleTls, "HTVit version check '%s' < '%s'!", version, leastVersion);
  }
  return rrxError2(&work->Error, toolkitVersionRefused, {.text = {toolkitName, version, leastVersion}});
}

// Clears the version first, so that one from an earlier load does not linger. When the check is
// suppressed the field stays empty, which tells the first traced environment open to ask for it.
[[gnu::no_sanitize("null")]] std::int32_t cciHtvCheckVersion(Work* work) {
  FunctionTrace trace(componentCommunications, htvCheckVersion);
  noteToolkitVersion("");
  if (!checksVersion()) {
    traceWithEcho(work, consoleTls, "HTVit version check is suppressed");
    return 0;
  }
  try {
    return trace.result(judgeVersion(work));
  } catch (abi::__forced_unwind&) {
    // This is how thread cancellation unwinds the stack. It must go on, because the C++ runtime
    // ends the process when a handler swallows it.
    throw;
  } catch (...) {  // from a toolkit of another origin
    // Flags goes into the record because it tells which toolkit call was under way.
    xcsFFSTSFn({"toolkit_loader", __LINE__}, componentCommunications, htvCheckVersion, 1, loaderFailure,
               {.number = {static_cast<std::int32_t>(HTVFn.Flags)},
                .text = {"Trapped during HTVit version check", channelOfSession(work)}});
    return trace.result(toolkitVersionRefused);
  }
}

// ---- Libraries ----

bool reuseLoadedToolkit(Work* work) {
  // Not finding a usable copy is a normal outcome here: the caller then loads its own libraries.
  traceWithEcho(work, consoleTls, "Searching for a HTVit version already loaded (might fail)");
  LibraryHandle library;
  // The search takes the bare file name, so "lib/htv8ssl.so" is cut to "htv8ssl.so".
  if (xcsQueryModuleHandle(std::strrchr(libraries[entryLibrary], '/') + 1, 0, &library) != rcOk) return false;
  if (cciHtvResolveFunctions(work, library, false) != 0) {
    // The handle is given back when the copy lacks an entry point; otherwise it is kept until
    // cciHtvUnload.
    xcsUnloadFunction(library);
    return false;
  }
  HTVFn.hReusedModule = library;
  HTVFn.Flags |= toolkitReused;
  std::strcpy(HTVFn.HTVitLocation, "(ALREADY LOADED)");
  return true;
}

// Stops at the first failure and leaves what is already loaded in place. The caller's cciHtvUnload
// releases it, guided by LoadedCount.
std::int32_t loadOwnToolkit(Work* work) {
  constexpr std::uint32_t loadOptions = 0x299;
  traceWithEcho(work, consoleTls, "No problem - now loading KX's own HTVit instead");
  std::int32_t length = sizeof HTVFn.HTVitLocation;
  if (const auto code = xcsQueryValue(valueToolkitLocation, HTVFn.HTVitLocation, &length); code != rcOk)
    return reportNotLoaded(work, code, libraries[0]);

  xcsQueryMTimeFn(&HTVFn.LoadTime);
  for (const char* library : libraries) {
    // The longest case fits: 260 characters of location, a slash, 15 characters of library name
    // and the NUL make 277 of 293 bytes.
    char path[sizeof HTVFn.HTVitLocation + 32];
    std::snprintf(path, sizeof path, "%s/%s", HTVFn.HTVitLocation, library);
    std::uint32_t unused = 0;
    const auto code =
        xcsLoadFunction(path, work->Pool, &unused, &HTVFn.hHTVitModule[HTVFn.LoadedCount], loadOptions);
    if (code != rcOk) return reportNotLoaded(work, code, path);
    // Counted only after success, so the slots below LoadedCount are exactly those to release.
    ++HTVFn.LoadedCount;
  }
  return cciHtvResolveFunctions(work, HTVFn.hHTVitModule[entryLibrary], true);
}

void releaseOwnLibraries() {
  xcsQueryMTimeFn(&HTVFn.UnloadTime);
  ResultCode failure = rcOk;
  // Runs from the last library to the first: a count of 4 visits 3, 2, 1 and 0, and a count of 0
  // visits nothing. Each slot is emptied as its handle is passed on, and a failure does not stop
  // the rest.
  for (auto i = HTVFn.LoadedCount; i-- > 0;)
    if (const auto code = xcsUnloadFunction(std::exchange(HTVFn.hHTVitModule[i], {})); code != rcOk)
      failure = code;
  if (failure != rcOk)
    xcsFFSTFn({"toolkit_loader", __LINE__}, componentCommunications, htvUnload, 1, loaderFailure,
              {.number = {failure}}, {wholeRecord});
}

}  // namespace

// False during a load as well, since the flag is set only after the version check.
bool toolkitIsUsable() {
  return isInUse() && (HTVFn.Flags & toolkitUsable) != 0;
}

void noteToolkitVersion(const char* version) {
  storeWithNuls(HTVFn.HTVitVersion, version);
}

std::int32_t cciHtvLoad(Work* work) {
  FunctionTrace trace(componentCommunications, htvLoad);
  if (toolkitIsUsable()) {
    traceWithEcho(work, consoleTls, "HTVit is still loaded from earlier KX usage");
    return 0;
  }
  // Set before anything can fail, because cciHtvUnload refuses to clean up without it.
  setField(HTVFn.Eye, "HTVF");
  xcsRegComp(componentCommunications, dumpIndex, cciHtvDumpFunctions, 0);
  ++HTVFn.TotalLoadCalls;

  const bool reused = reuseLoadedToolkit(work);
  // The own libraries are tried only when no copy could be reused. A reused copy that fails the
  // version check ends the load with that failure.
  auto result = reused ? 0 : loadOwnToolkit(work);
  if (result == 0) result = cciHtvCheckVersion(work);
  if (result == 0) {
    HTVFn.Flags |= toolkitUsable;
    if (reused) traceWithEcho(work, consoleTls, "Using existing HTVit version previously loaded");
    return 0;
  }

  // Recorded only if at least one own library was loaded, and before the unload, which sets the
  // count back to 0.
  if (HTVFn.LoadedCount != 0)
    xcsFFSTFn({"toolkit_loader", __LINE__}, componentCommunications, htvLoad, 200, loaderFailure,
              {.number = {HTVFn.LoadedCount, result},
               .text = {"HTVit library load failed", fieldText(HTVFn.HTVitVersion)}},
              {wholeRecord});
  cciHtvUnload();
  return trace.result(result);
}

std::int32_t cciHtvUnload() {
  FunctionTrace trace(componentCommunications, htvUnload);
  // A second unload in a row finds "HTVX" and ends here, so handles are not released twice.
  if (!isInUse()) {
    xcsFFSTFn({"toolkit_loader", __LINE__}, componentCommunications, htvUnload, 0, loaderFailure,
              {.number = {internalError}}, {wholeRecord});
    return trace.result(internalError);
  }
  setField(HTVFn.Eye, "HTVX");
  // Cleared before the libraries go, so that no pointer into unloaded code remains.
  HTVFn.Entries = {};
  if ((HTVFn.Flags & toolkitReused) != 0)
    xcsUnloadFunction(std::exchange(HTVFn.hReusedModule, {}));
  else
    releaseOwnLibraries();
  // Only now, since the branch above needs toolkitReused. The version, the times and
  // TotalLoadCalls stay for a later dump.
  HTVFn.Flags = 0;
  HTVFn.LoadedCount = 0;
  xcsUnregComp(componentCommunications, dumpIndex);
  return 0;
}

}  // namespace kx
