// What the machine and its operating system tell and do: environment, libraries by name, clocks, random
// bytes, directories, identities, host names, files and programs.
#pragma once

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <string>

#include "platform/common/thread_context.h"

namespace kx {

// ---- Environment ----

// Names of files and libraries are read with secure_getenv instead, so that they count for nothing in a
// program that runs with the rights of another user.

// The value or null; copy it at once.
const char* xcsGetEnv(const char* name);
// True also for a variable that is set to the empty text.
bool xcsIsEnvironment(const char* name);
// 0 when the variable is set and its value fits.
ResultCode xcsGetEnvironmentString(const char* name, char* buffer, std::size_t size);
// 0 only when the whole text is a number; else *value is untouched.
ResultCode xcsGetEnvironmentInteger(const char* name, std::int32_t* value);

// ---- Libraries by name ----

struct LibraryHandle {
  void* library = nullptr;
};

// A name with a directory means exactly that file; any other is looked for in the exit directory first, then
// where the system looks. ".so" may be left out. rcLibraryNotFound, or another failure for a file that cannot
// be used.
ResultCode xcsLoadFunction(const char* library, SubPool context, std::uint32_t* unused, LibraryHandle* handle,
                           std::uint32_t options);
// Takes a reference to a library that is loaded already, by its file name; rcLibraryNotFound for any other.
ResultCode xcsQueryModuleHandle(const char* fileName, int reserved, LibraryHandle* handle);
// A missing name is traced unless the caller expects it.
ResultCode xcsQueryProcAddr(LibraryHandle handle, const char* name, void** address,
                            bool failureExpected = false);
inline ResultCode xcsQueryProcAddrEx(LibraryHandle handle, const char* name, void** address,
                                     bool failureExpected = false) {
  return xcsQueryProcAddr(handle, name, address, failureExpected);
}
ResultCode xcsUnloadFunction(LibraryHandle handle);

// The library that has ax_reg and ax_unreg for a transaction manager that names none. No installation has
// one: rcNoSuchValue.
ResultCode xcsGetLibraryName(SubPool pool, char* name, std::size_t size);

// ---- Clocks ----

// Microseconds since 1970-01-01 that never jump: the wall clock when first asked, plus the time since then.
void xcsQueryMTimeFn(std::int64_t* microseconds, int reserved = 1);
// Milliseconds; only differences mean something.
std::int64_t xcsQueryTime();

inline constexpr std::size_t formattedTimeSize = 25;
// "YYYY-MM-DD hh:mm:ss.ffff" in local time. Gives the buffer back.
char* xcsFormatMTime(std::int64_t microseconds, char* buffer, std::size_t size);

// In local time, as fields without a NUL.
struct DateAndTime {
  char date[12];  // "YYYY-MM-DD  "
  char time[8];   // "hh.mm.ss"
};
DateAndTime xcsFormatMTimeToDateTime(std::int64_t microseconds);

// Now, in UTC: "YYYYMMDD" and "hhmmsscc", without a NUL.
void xcsQueryPutDateTime(char date[8], char time[8]);

// ---- Random bytes ----

ResultCode xcsGetRandomBytes(void* buffer, std::size_t length);

// ---- Directories and identities ----

enum QueryValue : int {
  valueQueueManagerDirectory = 6,
  valueProgramsDirectory = 11,
  valueMachine = 28,  // 8 bytes that tell this machine from others
  valueDataDirectory = 29,
  valueToolkitTraceDirectory = 31,
  valueDiagnosticDirectory = 32,
  valueApplicationName = 39,  // 28 characters, padded with blanks
  valueToolkitLocation = 41,  // beside the file that holds this code
};

// *length: room in, bytes out. Directories end with a NUL and without a separator. rcNoSuchValue for a value
// that does not exist here.
ResultCode xcsQueryValue(int id, char* buffer, std::int32_t* length);

enum QueryUserValue : int {
  valueUserIdentifier = 1,
  valueProcessIdentifier = 2,
  valueAccountingIdentifier = 5,  // the user's number as text
  valueSecurityIdentifier = 15,   // 40 bytes, all zero: there is none on this system
};

ResultCode xcsQueryValueForSubpool(SubPool pool, int id, void* buffer, std::int32_t* length);

inline constexpr std::size_t longUserNameLength = 64;
inline constexpr std::size_t shortUserNameLength = 12;
void xcsGetUserShortName(const char longName[longUserNameLength], char shortName[shortUserNameLength]);

ResultCode xcsGetHostInfo(char* name, std::size_t size);
// The names of an address, one after another, each closed by a NUL, in one block that the caller frees with
// xcsFreeMemFn. rcAddressWithoutName when it has none.
ResultCode xcsResolveIPAddress(const char* address, char** names, std::uint32_t* count);

// ---- Files and programs ----

// Every descriptor closes on exec.

enum class FileAccess { asUsual, ownerOnly };

// 0 or the system's error. With update the file is read and written, created if missing, and every write is
// on the disk before it returns; *created tells whether this call created it.
int xcsCreateFile(const char* path, bool update, int* descriptor, bool* created,
                  FileAccess access = FileAccess::asUsual);

// Both open a file for appending that only its owner may read, and refuse a link or another user's file. A
// descriptor, or -1.
int openPrivateFile(const char* path);
int openDiagnosticFile(const char* name);

// Error log, trace and failure records lie in "errors" below the data directory; where that can be neither
// written nor made, in "kxclient/errors" of the user's state folder; at the last in the temporary directory.
std::string diagnosticFilePath(const char* name);
inline constexpr const char* errorLogName = "error.log";

inline constexpr int listenerNameTaken = 183;
// Claims the name of a listener for as long as *descriptor stays open: 0, listenerNameTaken when another
// listener has it, else the system's error.
int claimListenerName(const char* name, int* descriptor);

using ProcessHandle = pid_t;
// Starts a program and does not wait for it. The path may also be written "directory\program.EXE". The
// arguments stand one after another, closed by an empty one; the first is the path once more.
ResultCode xcsExecProgramHandle(const char* path, int startOption, const char* arguments,
                                ProcessHandle* process);

}  // namespace kx
