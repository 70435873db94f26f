/*
 * Writes records of failures to a diagnostic file of the process, and keeps the dump routines that
 * components register for them. Both kinds of record go through record, which counts the failure
 * under fileLock, decides by the count whether to write it whole, as a heading or not at all, and
 * lets the caller's lambda add the contents through a DumpContext. The verbs' exception handler
 * ends there too, by way of xcsFFSTFn. While fileLock is held, dumpsLock and the list of threads
 * are only tried, so a record may lack those parts.
 */
#include "platform/common/failure_records.h"

#include <kxclient/kxi_reasons.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <exception>
#include <mutex>
#include <new>

#include "platform/common/host_services.h"
#include "platform/common/trace.h"

namespace kx {

namespace {

constexpr off_t maximumFileSize = 16 * 1024 * 1024;
constexpr std::uint32_t fullRecordsOfAFailure = 3;

// ---- Dump routines ----

struct RegisteredDump {
  int component;
  int index;
  DumpRoutine routine;
};

constinit std::mutex dumpsLock;
constinit std::array<RegisteredDump, 16> dumps{};  // guarded by dumpsLock; free where the routine is null

RegisteredDump* findDump(int component, int index) {
  const auto found = std::find_if(dumps.begin(), dumps.end(), [&](const RegisteredDump& dump) {
    return dump.routine != nullptr && dump.component == component && dump.index == index;
  });
  return found != dumps.end() ? found : nullptr;
}

// ---- The file ----

// Held while a record is written. Nothing else is requested under it but locks that are only tried.
constinit std::mutex fileLock;
// Set while this thread writes a record. A failure raised in the middle of it, for example by a
// dump routine, is dropped, because the thread already holds fileLock, which cannot be locked
// twice.
constinit thread_local bool recording = false;

// Guarded by fileLock.
struct RecordFile {
  int descriptor = -1;
  bool opened = false;
} constinit file;

bool hasRoom() {
  if (!file.opened) {
    // Set before the attempt, so that the file is opened at most once; with an invalid descriptor
    // fstat fails and nothing is written.
    file.opened = true;
    char name[32];
    std::snprintf(name, sizeof name, "failures.%d.txt", static_cast<int>(getpid()));
    file.descriptor = openDiagnosticFile(name);
  }
  struct stat status;
  return fstat(file.descriptor, &status) == 0 && status.st_size < maximumFileSize;
}

void writeToFile(void*, std::string_view text) {
  [[maybe_unused]] const auto written = write(file.descriptor, text.data(), text.size());
}

// ---- Repeated failures ----

struct Failure {
  int component;
  int function;
  int probe;
  ResultCode code;
  bool operator==(const Failure&) const = default;
};

// Guarded by fileLock. The oldest gives way when there are more kinds of failures than places.
struct FailureCounts {
  struct Entry {
    Failure failure;
    std::uint32_t count;
  };
  std::array<Entry, 64> entries{};
  std::size_t next = 0;
} constinit failures;

std::uint32_t countFailure(const Failure& failure) {
  for (auto& entry : failures.entries)
    if (entry.count != 0 && entry.failure == failure) return ++entry.count;
  // Reached for a kind without an entry. The 65th kind overwrites the first, which starts at 1
  // again if it returns and so gets full records once more.
  failures.entries[failures.next] = {failure, 1};
  failures.next = (failures.next + 1) % failures.entries.size();
  return 1;
}

// Divides out trailing zeros: 100 becomes 10, then 1, and passes; 30 stops at 3 and does not. A
// count of 1 passes, too.
bool isPowerOfTen(std::uint32_t count) {
  while (count >= 10 && count % 10 == 0) count /= 10;
  return count == 1;
}

// ---- The parts of a record ----

void writeHeading(DumpContext& out, const Failure& failure, std::uint32_t count) {
  std::int64_t now;
  xcsQueryMTimeFn(&now);
  char time[formattedTimeSize];
  const auto* thread = xihQueryThreadEntry2();
  xcsPrintf(out, "==== %s failure in %d.%d, probe %d, code %08X, occurrence %u\n",
            xcsFormatMTime(now, time, sizeof time), failure.component, failure.function, failure.probe,
            static_cast<std::uint32_t>(failure.code), count);
  xcsPrintf(out, "process %d, thread %u\n", static_cast<int>(getpid()),
            thread != nullptr ? thread->threadNumber : 0);
}

void writeFunctions(DumpContext& out, const ThreadControlBlock& thread) {
  const auto& functions = thread.functions;
  xcsPrintf(out, "thread %u is in", thread.threadNumber);
  const auto depth = std::min(functions.depth(), FunctionRecord::stackRoom);
  for (std::uint32_t level = 0; level < depth; ++level) {
    const auto identifier = functions.stackAt(level);
    // The lower ten bits are the second number: 20487 is 20 * 1024 + 7 and prints as 20.7.
    xcsPrintf(out, " %u.%u", identifier >> 10, identifier & 0x3FF);
  }
  xcsPrintf(out, "\nand was in");
  const auto noted = functions.noted();
  // noted is a running number; the last historyRoom entries are printed, oldest first, or all of
  // them from 0 when there are fewer.
  for (auto i = noted - std::min(noted, FunctionRecord::historyRoom); i != noted; ++i)
    xcsPrintf(out, " %08X", functions.historyAt(i));
  xcsPrintf(out, "\n");
}

void writeInserts(DumpContext& out, const MessageInserts& inserts) {
  xcsPrintf(out, "numbers %d (%08X), %d (%08X)\n", inserts.number[0],
            static_cast<std::uint32_t>(inserts.number[0]), inserts.number[1],
            static_cast<std::uint32_t>(inserts.number[1]));
  for (const auto text : inserts.text)
    if (!text.empty()) xcsPrintf(out, "text '%.*s'\n", static_cast<int>(text.size()), text.data());
}

void writeComponents(DumpContext& out) {
  std::unique_lock hold(dumpsLock, std::try_to_lock);
  if (!hold) return;
  // Copied so that the routines run without dumpsLock and may themselves register or unregister.
  const auto registered = dumps;
  hold.unlock();
  for (const auto& dump : registered) {
    if (dump.routine == nullptr) continue;
    xcsPrintf(out, "component %d, %d:\n", dump.component, dump.index);
    dump.routine(out);
  }
}

// Writes a record with the given contents, or only counts a failure that has been recorded often enough.
template <typename Contents>
void record(const Failure& failure, Contents writeContents) {
  // A forked child may have inherited fileLock locked by a thread that it does not have, and would
  // wait forever.
  if (recording || isProcessEnding() || inForkedProcess()) return;
  recording = true;
  {
    const std::lock_guard hold(fileLock);
    const auto count = countFailure(failure);
    const bool full = count <= fullRecordsOfAFailure;
    // Occurrences 1 to 3 are written whole; 10, 100, 1000 and so on get only a heading, and the
    // others just add to the count. hasRoom comes last, so the file is not opened before something
    // is to be written.
    if ((full || isPowerOfTen(count)) && hasRoom()) {
      DumpContext out{0, writeToFile, nullptr};
      writeHeading(out, failure, count);
      if (full) writeContents(out);
    }
  }
  recording = false;
}

}  // namespace

void xcsFFSTFn(SourcePlace place, int component, int function, int probe, ResultCode code,
               const MessageInserts& inserts, std::initializer_list<DumpArea> areas) noexcept {
  xtr_parms("First-failure record: %d.%d probe %d code %08X", component, function, probe,
            static_cast<std::uint32_t>(code));
  record({component, function, probe, code}, [&](DumpContext& out) {
    xcsPrintf(out, "source %s, line %d\n", place.identifier, place.line);
    if (const auto* thread = xihQueryThreadEntry2()) writeFunctions(out, *thread);
    writeInserts(out, inserts);
    for (const auto& area : areas) xcsDumpCB(out, area.title, area.data, area.length);
    writeComponents(out);
  });
}

void xcsImpersonateThreadAndFFST(int component, int function, int probe, int, std::uint32_t thread,
                                 int) noexcept {
  struct Visit {
    DumpContext* out;
    std::uint32_t wanted;
    std::uint32_t caller;
  };
  record({component, function, probe, rcOk}, [&](DumpContext& out) {
    const auto* caller = xihQueryThreadEntry2();
    Visit visit{&out, thread, caller != nullptr ? caller->threadNumber : 0};
    const auto writeWanted = [](void* context, const ThreadControlBlock& other) {
      const auto& [target, wanted, self] = *static_cast<Visit*>(context);
      // Thread 0 asks for all threads but the caller; any other number asks for that one, which
      // may be the caller itself.
      if (wanted == 0 ? other.threadNumber != self : other.threadNumber == wanted)
        writeFunctions(*target, other);
    };
    if (!tryVisitThreads(writeWanted, &visit)) xcsPrintf(out, "the list of threads is in use\n");
  });
}

// ---- Dump routines ----

ResultCode xcsRegComp(int component, int index, DumpRoutine dump, int) {
  const std::lock_guard hold(dumpsLock);
  auto* place = findDump(component, index);
  // An entry for the same pair is replaced; only a new pair takes a free place. With all 16 taken,
  // the result is rcNoStorage.
  if (place == nullptr)
    place =
        std::find_if(dumps.begin(), dumps.end(), [](const auto& entry) { return entry.routine == nullptr; });
  if (place == dumps.end()) return rcNoStorage;
  *place = {component, index, dump};
  return rcOk;
}

ResultCode xcsUnregComp(int component, int index) {
  const std::lock_guard hold(dumpsLock);
  auto* place = findDump(component, index);
  if (place == nullptr) return rcNoSuchValue;
  *place = {};
  return rcOk;
}

void xcsPrintf(DumpContext& context, const char* format, ...) noexcept {
  char text[2048];
  va_list values;
  va_start(values, format);
  const int length = std::vsnprintf(text, sizeof text, format, values);
  va_end(values);
  // vsnprintf returns the length that the whole text would have had: for 3000 the first 2047
  // characters are passed on. A negative result writes nothing.
  if (length > 0) context.write(context.target, {text, std::min<std::size_t>(length, sizeof text - 1)});
}

void xcsDumpCB(DumpContext& context, std::string_view title, const void* data, std::size_t length) noexcept {
  // Comes first, so address and length are on record even when the area cannot be read.
  xcsPrintf(context, "%.*s %p, %zu bytes\n", static_cast<int>(title.size()), title.data(), data, length);
  // The area may be what is wrong.
  if (length == 0 || xcsCheckPointer(data, length, Access::read) != rcOk) return;
  for (std::size_t offset = 0; offset < length; offset += HexLine::bytes) {
    context.write(context.target, HexLine(data, length, offset));
    context.write(context.target, "\n");
  }
}

// ---- Exceptions in verbs ----

namespace {

void recordException(std::int32_t reason, const char* what) noexcept {
  MessageInserts inserts;
  inserts.text[0] = what;
  // The text is not part of what is compared, so all exceptions with one reason share one count.
  // The line is this one, not that of the throw.
  xcsFFSTFn({"failure_records", __LINE__}, componentClient, 0, 0, reason, inserts);
}

}  // namespace

void xehExceptionHandler(std::int32_t* completionCode, std::int32_t* reason) noexcept {
  *completionCode = KXCC_FAILED;
  *reason = KXRC_UNEXPECTED_ERROR;
  try {
    // Only valid inside a catch block: with no exception being handled, this ends the process.
    // bad_alloc has to be caught before std::exception, its base.
    throw;
  } catch (const std::bad_alloc& exception) {
    *reason = KXRC_STORAGE_SHORTAGE;
    recordException(*reason, exception.what());
  } catch (const std::exception& exception) {
    recordException(*reason, exception.what());
  } catch (...) {
    recordException(*reason, "unknown exception");
  }
}

}  // namespace kx
