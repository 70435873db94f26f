#include "platform/common/host_services.h"

#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <netdb.h>
#include <openssl/rand.h>
#include <pwd.h>
#include <spawn.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/common/crypto_context.h"
#include "platform/common/text.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

// Runs a body that needs strings or lists, and turns a lack of memory into a code.
template <typename Body>
ResultCode withMemory(Body body) {
  try {
    return body();
  } catch (const std::bad_alloc&) {
    return rcNoStorage;
  }
}

}  // namespace

// ---- Environment ----

const char* xcsGetEnv(const char* name) {
  return std::getenv(name);
}

bool xcsIsEnvironment(const char* name) {
  return std::getenv(name) != nullptr;
}

ResultCode xcsGetEnvironmentString(const char* name, char* buffer, std::size_t size) {
  const char* value = std::getenv(name);
  if (value == nullptr) return rcNoSuchValue;
  const auto length = std::strlen(value);
  if (length >= size) return rcOutputTooSmall;
  std::memcpy(buffer, value, length + 1);
  return rcOk;
}

ResultCode xcsGetEnvironmentInteger(const char* name, std::int32_t* value) {
  const char* text = std::getenv(name);
  if (text == nullptr) return rcNoSuchValue;
  const char* end = text + std::strlen(text);
  std::int32_t number;
  const auto [next, error] = std::from_chars(text, end, number);
  if (error != std::errc() || next != end) return rcNoSuchValue;
  *value = number;
  return rcOk;
}

// ---- Libraries by name ----

namespace {

// The loader's own text is the only thing that tells a file that is missing everywhere it looks from one that
// is there and cannot be used.
bool saysMissing(const char* loaderError, const std::string& file) {
  return std::strncmp(loaderError, file.c_str(), file.size()) == 0 &&
         std::strstr(loaderError, std::strerror(ENOENT)) != nullptr;
}

ResultCode openLibrary(const std::string& file, LibraryHandle* handle) {
  handle->library = dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL);
  if (handle->library != nullptr) return rcOk;
  const char* error = dlerror();
  xtr_parms("%s", error);
  return saysMissing(error, file) ? rcLibraryNotFound : rcSystemFailure;
}

ResultCode openWithOrWithoutSuffix(const std::string& file, LibraryHandle* handle) {
  const auto code = openLibrary(file, handle);
  return code == rcLibraryNotFound ? openLibrary(file + ".so", handle) : code;
}

}  // namespace

ResultCode xcsLoadFunction(const char* library, SubPool, std::uint32_t*, LibraryHandle* handle,
                           std::uint32_t) {
  *handle = {};
  if (*library == '\0') return rcLibraryNotFound;
  return withMemory([&] {
    const std::string name = library;
    if (name.find('/') == std::string::npos && xihProcess.exitDefaultPath[0] != '\0') {
      const auto code = openWithOrWithoutSuffix(std::string(xihProcess.exitDefaultPath) + "/" + name, handle);
      if (code != rcLibraryNotFound) return code;
    }
    return openWithOrWithoutSuffix(name, handle);
  });
}

ResultCode xcsGetLibraryName(SubPool, char* name, std::size_t size) {
  if (size > 0) *name = '\0';
  return rcNoSuchValue;
}

ResultCode xcsQueryModuleHandle(const char* fileName, int, LibraryHandle* handle) {
  handle->library = dlopen(fileName, RTLD_NOW | RTLD_LOCAL | RTLD_NOLOAD);
  return handle->library != nullptr ? rcOk : rcLibraryNotFound;
}

ResultCode xcsQueryProcAddr(LibraryHandle handle, const char* name, void** address, bool failureExpected) {
  if (handle.library == nullptr) return rcBadHandle;
  *address = dlsym(handle.library, name);
  if (*address != nullptr) return rcOk;
  if (!failureExpected) xtr_parms("No entry point '%s'", name);
  return rcNoSuchValue;
}

ResultCode xcsUnloadFunction(LibraryHandle handle) {
  if (handle.library == nullptr) return rcBadHandle;
  return dlclose(handle.library) == 0 ? rcOk : rcSystemFailure;
}

// ---- Clocks ----

namespace {

std::int64_t microsecondsOf(clockid_t clock) {
  timespec time;
  clock_gettime(clock, &time);
  return time.tv_sec * std::int64_t{1000000} + time.tv_nsec / 1000;
}

}  // namespace

void xcsQueryMTimeFn(std::int64_t* microseconds, int) {
  // The boot clock also runs while the machine sleeps, and nobody sets it.
  static const std::int64_t bootTime = microsecondsOf(CLOCK_REALTIME) - microsecondsOf(CLOCK_BOOTTIME);
  *microseconds = bootTime + microsecondsOf(CLOCK_BOOTTIME);
}

std::int64_t xcsQueryTime() {
  return microsecondsOf(CLOCK_BOOTTIME) / 1000;
}

char* xcsFormatMTime(std::int64_t microseconds, char* buffer, std::size_t size) {
  const auto seconds = static_cast<time_t>(microseconds / 1000000);
  tm local{};
  localtime_r(&seconds, &local);
  const std::size_t length = strftime(buffer, size, "%Y-%m-%d %H:%M:%S", &local);
  std::snprintf(buffer + length, size - length, ".%04d", static_cast<int>(microseconds % 1000000 / 100));
  return buffer;
}

DateAndTime xcsFormatMTimeToDateTime(std::int64_t microseconds) {
  char text[formattedTimeSize]{};
  xcsFormatMTime(microseconds, text, sizeof text);
  constexpr std::size_t dateLength = 10;
  DateAndTime fields;
  setField(fields.date, {text, dateLength});
  setField(fields.time, {text + dateLength + 1, sizeof fields.time});
  std::ranges::replace(fields.time, ':', '.');
  return fields;
}

// Every put asks, so the calendar is consulted once in a second.
void xcsQueryPutDateTime(char date[8], char time[8]) {
  static constinit thread_local time_t knownSecond = -1;
  static constinit thread_local char known[sizeof "YYYYMMDDhhmmss"]{};
  const std::int64_t now = microsecondsOf(CLOCK_REALTIME);
  if (const time_t second = now / 1000000; second != knownSecond) {
    tm utc{};
    gmtime_r(&second, &utc);
    strftime(known, sizeof known, "%Y%m%d%H%M%S", &utc);
    knownSecond = second;
  }
  const auto hundredths = now % 1000000 / 10000;
  std::memcpy(date, known, 8);
  std::memcpy(time, known + 8, 6);
  time[6] = static_cast<char>('0' + hundredths / 10);
  time[7] = static_cast<char>('0' + hundredths % 10);
}

// ---- Random bytes ----

ResultCode xcsGetRandomBytes(void* buffer, std::size_t length) {
  auto* context = cryptoContext();
  if (context == nullptr) return rcSystemFailure;
  constexpr unsigned defaultStrength = 0;
  const int done = RAND_bytes_ex(context, static_cast<unsigned char*>(buffer), length, defaultStrength);
  return done == 1 ? rcOk : rcSystemFailure;
}

// ---- Directories and identities ----

namespace {

std::string withoutLastSeparator(std::string path) {
  while (path.size() > 1 && path.back() == '/') path.pop_back();
  return path;
}

std::string dataDirectory() {
  const char* setting = secure_getenv("ZVT_DATA_DIRECTORY");
  return withoutLastSeparator(setting != nullptr && *setting != '\0' ? setting : KX_DATA_DIRECTORY);
}

bool isWritable(const std::string& directory) {
  return faccessat(AT_FDCWD, directory.c_str(), W_OK | X_OK, AT_EACCESS) == 0;
}

std::string temporaryDirectory() {
  const char* setting = secure_getenv("TMPDIR");
  return withoutLastSeparator(setting != nullptr && *setting != '\0' ? setting : "/tmp");
}

// With all that leads to it.
bool makeDirectories(const std::string& path, mode_t mode) {
  for (auto end = path.find('/', 1); end != std::string::npos; end = path.find('/', end + 1))
    mkdir(path.substr(0, end).c_str(), mode);
  mkdir(path.c_str(), mode);
  return isWritable(path);
}

// Another user's log may stand in a folder that all can write.
bool takesRecords(const std::string& directory) {
  const auto log = directory + "/" + errorLogName;
  return isWritable(directory) &&
         (faccessat(AT_FDCWD, log.c_str(), W_OK, AT_EACCESS) == 0 || errno == ENOENT);
}

// The first one that can be written or made.
std::string diagnosticDirectory() {
  const auto common = dataDirectory() + "/errors";
  mkdir(common.c_str(), 0755);
  if (takesRecords(common)) return common;
  for (const auto& [variable, below] :
       {std::pair("XDG_STATE_HOME", ""), std::pair("HOME", "/.local/state")}) {
    const char* base = secure_getenv(variable);
    if (base == nullptr || *base != '/') continue;
    const auto own = withoutLastSeparator(base) + below + "/kxclient/errors";
    if (makeDirectories(own, 0700) && takesRecords(own)) return own;
  }
  return temporaryDirectory();
}

ResultCode giveText(std::string_view text, char* buffer, std::int32_t* length) {
  if (*length < 0 || text.size() >= static_cast<std::size_t>(*length)) return rcOutputTooSmall;
  std::memcpy(buffer, text.data(), text.size());
  buffer[text.size()] = '\0';
  *length = static_cast<std::int32_t>(text.size());
  return rcOk;
}

// The loader's own name for a file may be relative to a working directory that has changed since. The
// system's is absolute, but below a changed root it is another one once the process has mounts of its own.
ResultCode giveToolkitLocation(char* buffer, std::int32_t* length) {
  const auto own = reinterpret_cast<std::uintptr_t>(&giveToolkitLocation);
  Dl_info library;
  char file[PATH_MAX];
  if (dladdr(reinterpret_cast<void*>(own), &library) != 0 && *library.dli_fname == '/' &&
      realpath(library.dli_fname, file) != nullptr)
    return giveText(std::string(file, std::strrchr(file, '/')) + "/kxclient/htvit", buffer, length);

  const std::unique_ptr<FILE, int (*)(FILE*)> mappings(std::fopen("/proc/self/maps", "re"), std::fclose);
  char line[PATH_MAX + 128];
  while (mappings != nullptr && std::fgets(line, sizeof line, mappings.get()) != nullptr) {
    std::uintptr_t start, end;
    const char* path = std::strchr(line, '/');
    if (path == nullptr || std::sscanf(line, "%lx-%lx", &start, &end) != 2 || own < start || own >= end)
      continue;
    const char* name = std::strrchr(path, '/');
    return giveText(std::string(path, name) + "/kxclient/htvit", buffer, length);
  }
  return rcNoSuchValue;
}

// The toolkit makes no directories.
ResultCode giveToolkitTraceDirectory(char* buffer, std::int32_t* length) {
  const auto directory = diagnosticDirectory();
  mkdir(directory.c_str(), 0755);
  return giveText(directory, buffer, length);
}

// The file name of the executable, in a field of the given length.
ResultCode giveApplicationName(char* buffer, std::int32_t length) {
  char path[4096];
  const auto size = readlink("/proc/self/exe", path, sizeof path);
  if (size < 0) return rcNoSuchValue;
  const std::string_view whole(path, static_cast<std::size_t>(size));
  const auto name = whole.substr(whole.rfind('/') + 1);
  std::memset(buffer, ' ', static_cast<std::size_t>(length));
  name.copy(buffer, static_cast<std::size_t>(length));
  return rcOk;
}

// As much of the value as there is room for, without a terminator.
ResultCode giveBytes(std::string_view bytes, void* buffer, std::int32_t* length) {
  const auto given = bytes.copy(static_cast<char*>(buffer), static_cast<std::size_t>(*length));
  *length = static_cast<std::int32_t>(given);
  return rcOk;
}

// A hash of the host's name and, where the system has one, its identifier.
ResultCode giveMachineValue(char* buffer, std::int32_t* length) {
  char name[HOST_NAME_MAX + 1]{}, identifier[64]{};
  if (*length < 0) return rcOutputTooSmall;
  if (gethostname(name, sizeof name - 1) != 0) return rcSystemFailure;
  const std::unique_ptr<FILE, int (*)(FILE*)> file(std::fopen("/etc/machine-id", "re"), std::fclose);
  if (file == nullptr || std::fgets(identifier, sizeof identifier, file.get()) == nullptr) *identifier = '\0';
  const std::uint64_t hash = std::hash<std::string>()(std::string(name) + ' ' + identifier);
  return giveBytes({reinterpret_cast<const char*>(&hash), sizeof hash}, buffer, length);
}

std::string effectiveUserName() {
  std::vector<char> buffer(16384);
  passwd entry;
  passwd* found = nullptr;
  while (getpwuid_r(geteuid(), &entry, buffer.data(), buffer.size(), &found) == ERANGE)
    buffer.resize(buffer.size() * 2);
  return found != nullptr ? found->pw_name : "";
}

}  // namespace

ResultCode xcsQueryValue(int id, char* buffer, std::int32_t* length) {
  return withMemory([&] {
    switch (id) {
      case valueProgramsDirectory: return giveText(KX_PROGRAMS_DIRECTORY, buffer, length);
      case valueMachine: return giveMachineValue(buffer, length);
      case valueDataDirectory: return giveText(dataDirectory(), buffer, length);
      case valueDiagnosticDirectory: return giveText(diagnosticDirectory(), buffer, length);
      case valueToolkitTraceDirectory: return giveToolkitTraceDirectory(buffer, length);
      case valueToolkitLocation: return giveToolkitLocation(buffer, length);
      case valueApplicationName: return giveApplicationName(buffer, *length);
      default: return rcNoSuchValue;
    }
  });
}

ResultCode xcsQueryValueForSubpool(SubPool, int id, void* buffer, std::int32_t* length) {
  if (*length < 0) return rcOutputTooSmall;
  return withMemory([&] {
    switch (id) {
      case valueUserIdentifier: {
        const auto name = effectiveUserName();
        return name.empty() ? rcNoSuchValue : giveBytes(name, buffer, length);
      }
      case valueProcessIdentifier: {
        const auto process = static_cast<std::int32_t>(getpid());
        return giveBytes({reinterpret_cast<const char*>(&process), sizeof process}, buffer, length);
      }
      case valueAccountingIdentifier: return giveBytes(std::to_string(geteuid()), buffer, length);
      case valueSecurityIdentifier: return giveBytes(std::string(40, '\0'), buffer, length);
      default: return rcNoSuchValue;
    }
  });
}

void xcsGetUserShortName(const char longName[longUserNameLength], char shortName[shortUserNameLength]) {
  const auto length = strnlen(longName, shortUserNameLength);
  std::memset(shortName, ' ', shortUserNameLength);
  std::memcpy(shortName, longName, length);
}

ResultCode xcsGetHostInfo(char* name, std::size_t size) {
  return gethostname(name, size) == 0 ? rcOk : rcSystemFailure;
}

ResultCode xcsResolveIPAddress(const char* address, char** names, std::uint32_t* count) {
  *names = nullptr;
  *count = 0;
  addrinfo numeric{};
  numeric.ai_flags = AI_NUMERICHOST;
  numeric.ai_socktype = SOCK_STREAM;
  addrinfo* parsed = nullptr;
  if (getaddrinfo(address, nullptr, &numeric, &parsed) != 0) return rcNoSuchValue;

  char name[NI_MAXHOST];
  const int error =
      getnameinfo(parsed->ai_addr, parsed->ai_addrlen, name, sizeof name, nullptr, 0, NI_NAMEREQD);
  freeaddrinfo(parsed);
  if (error != 0) return error == EAI_NONAME ? rcAddressWithoutName : rcSystemFailure;

  void* block = nullptr;
  const auto size = std::strlen(name) + 1;
  if (const auto code = xcsGetMemFn(0, componentClient, 0, size, 0, &block); code != rcOk) return code;
  std::memcpy(block, name, size);
  *names = static_cast<char*>(block);
  *count = 1;
  return rcOk;
}

// ---- Files and programs ----

int xcsCreateFile(const char* path, bool update, int* descriptor, bool* created, FileAccess access) {
  *created = false;
  // Non-blocking, so that a named pipe in the place of the file does not hold up the caller.
  const int flags = O_CLOEXEC | O_NONBLOCK | (update ? O_RDWR | O_DSYNC : O_RDONLY);
  *descriptor = open(path, flags);
  if (*descriptor < 0 && errno == ENOENT && update) {
    *descriptor = open(path, flags | O_CREAT | O_EXCL, access == FileAccess::ownerOnly ? 0600 : 0644);
    *created = *descriptor >= 0;
    if (*descriptor < 0 && errno == EEXIST) *descriptor = open(path, flags);  // another process was faster
  }
  return *descriptor >= 0 ? 0 : errno;
}

int openPrivateFile(const char* path) {
  // In a directory that others can write, the file may be a trap.
  const int descriptor =
      open(path, O_WRONLY | O_APPEND | O_CREAT | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC, 0600);
  struct stat status;
  if (descriptor >= 0 && fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) &&
      status.st_uid == geteuid() && fchmod(descriptor, 0600) == 0)
    return descriptor;
  if (descriptor >= 0) close(descriptor);
  return -1;
}

std::string diagnosticFilePath(const char* name) {
  const auto directory = diagnosticDirectory();
  if (directory != temporaryDirectory()) return directory + "/" + name;
  return directory + "/kxclient." + std::to_string(geteuid()) + "." + name;  // all users share it
}

int openDiagnosticFile(const char* name) {
  try {
    return openPrivateFile(diagnosticFilePath(name).c_str());
  } catch (const std::bad_alloc&) {
    return -1;
  }
}

int claimListenerName(const char* name, int* descriptor) {
  constexpr std::string_view systemWide = "Global\\";
  *descriptor = -1;
  std::string_view file = name;
  if (file.starts_with(systemWide)) file.remove_prefix(systemWide.size());
  try {
    std::string path(file);
    std::replace(path.begin(), path.end(), '/', '_');
    path.insert(0, dataDirectory() + "/");
    // Never written and never deleted. Reading is enough for a lock, so listeners of all users exclude each
    // other.
    *descriptor = open(path.c_str(), O_RDONLY | O_CREAT | O_CLOEXEC, 0644);
  } catch (const std::bad_alloc&) {
    return ENOMEM;
  }
  if (*descriptor < 0) return errno;
  if (flock(*descriptor, LOCK_EX | LOCK_NB) == 0) return 0;
  const int error = errno;
  close(*descriptor);
  *descriptor = -1;
  return error == EWOULDBLOCK ? listenerNameTaken : error;
}

namespace {

constexpr int kindReaper = 0;

// Waits for a started program to end, so that no zombie stays. The application's SIGCHLD is left alone.
void reapProgram(void* process) {
  const auto id = static_cast<pid_t>(reinterpret_cast<std::intptr_t>(process));
  while (waitpid(id, nullptr, 0) < 0 && errno == EINTR) {
  }
}

// The name that a program has here.
std::string programFile(std::string_view path) {
  constexpr std::string_view ending = ".EXE";
  if (!path.ends_with(ending)) return std::string(path);
  path.remove_suffix(ending.size());
  std::string file(path);
  if (const auto separator = file.rfind('\\'); separator != std::string::npos) file[separator] = '/';
  return file;
}

std::vector<char*> argumentVector(std::string& file, const char* arguments) {
  std::vector<char*> vector{file.data()};
  for (const char* next = arguments; *next != '\0'; next += std::strlen(next) + 1)
    if (next != arguments) vector.push_back(const_cast<char*>(next));
  vector.push_back(nullptr);
  return vector;
}

// Threads of this library block signals; the program is to start without that.
int spawnWithOpenSignals(const char* path, char* const* arguments, pid_t* process) {
  posix_spawnattr_t attributes;
  if (const int error = posix_spawnattr_init(&attributes); error != 0) return error;
  sigset_t none;
  sigemptyset(&none);
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK);
  const int error = posix_spawn(process, path, nullptr, &attributes, arguments, environ);
  posix_spawnattr_destroy(&attributes);
  return error;
}

}  // namespace

ResultCode xcsExecProgramHandle(const char* path, int, const char* arguments, ProcessHandle* process) {
  return withMemory([&] {
    auto file = programFile(path);
    const auto vector = argumentVector(file, arguments);
    if (const int error = spawnWithOpenSignals(file.c_str(), vector.data(), process); error != 0) {
      xtr_parms("'%s' not started, error %d", file.c_str(), error);
      return rcSystemFailure;
    }
    std::uint32_t reaper;
    xcsCreateKXThread(kindReaper, &reaper, 0, reapProgram, reinterpret_cast<void*>(std::intptr_t{*process}));
    return rcOk;
  });
}

}  // namespace kx
