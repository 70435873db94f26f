// The process record, the control block of each thread, and the memory and threads they account for.
//
// Everything here answers with codes and throws nothing.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/common/result_codes.h"

namespace kx {

struct Work;  // a thread's work area
struct RKXC;  // a connection record

// ---- Small values that travel through all floors ----

// Names the pool that a block or a thread belongs to. Pools are tags: they have no heap of their own.
struct SubPool {
  std::uint32_t word[3];
  bool operator==(const SubPool&) const = default;
};

// A handle whose first word has its low three bits clear means "none".
inline constexpr SubPool xcsIC_NULL_SUBPOOL{{0, 0, 0}};
inline constexpr SubPool xcsIC_MINI_SUBPOOL{{1, 0, 0}};
inline constexpr SubPool xcsIC_SYSTEM_SUBPOOL{{2, 0, 0}};
inline constexpr std::uint32_t threadSubPoolKind =
    4;  // first word of a thread's own pool; the second is its number

// What a message text or a failure record has room for.
struct MessageInserts {
  char eyeCatcher[4]{'X', 'M', 'S', 'A'};
  std::int32_t number[2]{};
  std::string_view text[3]{};
};

// The place in the source that reports something.
struct SourcePlace {
  const char* identifier = "";
  int line = 0;
};

// ---- The process ----

// The CCSID of the process with the class it belongs to; 0 = none.
struct ProcessCodePage {
  std::int32_t ccsid = 0;
  std::int16_t encoding = 0;
  std::int16_t type = 0;
};

inline constexpr std::uint32_t processSingleInstallation = 0x1000;  // bit of ProcessContext::flags

// One record for the process, usable at any time from load to exit.
struct ProcessContext {
  std::atomic<std::uint32_t> processId{0};         // the process that initialised the services; 0 = none yet
  std::atomic<std::uint32_t> currentProcessId{0};  // renewed in the child of a fork

  // This installation. The identifier is also the top byte of every connection handle.
  std::int32_t installationId = 0;
  char installationName[16]{};
  char installationPath[260]{};
  std::uint32_t flags = 0;

  std::atomic<bool> traceActive{false};
  std::atomic<bool> traceDetail{false};
  std::atomic<std::int32_t> traceDataLength{-2};  // message data in traces: 0 none, -1 all, n the first n
                                                  // bytes, below -1 the first and the last 64 bytes

  std::atomic<ProcessCodePage> codePage{};  // one word, so that its three fields always belong together

  // The ClientExitPath stanza, read once under the stanza-cache mutex.
  char exitDefaultPath[261]{};
  bool exitPathGiven = false;
  bool clientExitPathRead = false;
};

[[gnu::visibility("hidden")]] extern ProcessContext xihProcess;

// True in a process that was forked from the one that initialised the services. Nothing works there: locks
// may be held by threads that do not exist, and the sockets belong to the parent.
inline bool inForkedProcess() noexcept {
  const auto initialisedIn = xihProcess.processId.load(std::memory_order_relaxed);
  return initialisedIn != 0 && initialisedIn != xihProcess.currentProcessId.load(std::memory_order_relaxed);
}

// ---- The thread ----

// The functions a thread is in and the ones it was in lately, for failure records. Only the thread itself
// writes; others may read at any time and see words that do not quite fit together.
class FunctionRecord {
 public:
  static constexpr std::uint32_t stackRoom = 128;
  static constexpr std::uint32_t historyRoom = 64;

  void enter(std::uint32_t identifier) noexcept {
    const auto depth = depth_.load(std::memory_order_relaxed);
    if (depth < stackRoom) stack_[depth].store(identifier, std::memory_order_relaxed);
    depth_.store(depth + 1, std::memory_order_relaxed);
    note(identifier);
  }
  void leave() noexcept {
    depth_.store(depth_.load(std::memory_order_relaxed) - 1, std::memory_order_relaxed);
  }
  // Adds a word of the caller's own to the history.
  void note(std::uint32_t word) noexcept {
    const auto noted = noted_.load(std::memory_order_relaxed);
    history_[noted % historyRoom].store(word, std::memory_order_relaxed);
    noted_.store(noted + 1, std::memory_order_relaxed);
  }

  std::uint32_t depth() const noexcept { return depth_.load(std::memory_order_relaxed); }
  std::uint32_t noted() const noexcept { return noted_.load(std::memory_order_relaxed); }
  std::uint32_t stackAt(std::uint32_t level) const noexcept {
    return stack_[level % stackRoom].load(std::memory_order_relaxed);
  }
  std::uint32_t historyAt(std::uint32_t position) const noexcept {
    return history_[position % historyRoom].load(std::memory_order_relaxed);
  }

 private:
  std::atomic<std::uint32_t> depth_{0};
  std::atomic<std::uint32_t> noted_{0};
  std::array<std::atomic<std::uint32_t>, stackRoom> stack_{};
  std::array<std::atomic<std::uint32_t>, historyRoom> history_{};
};

using ThreadDestructor = void (*)(void* context, void* argument);

struct RegisteredDestructor {
  int kind;
  int when;
  ThreadDestructor routine;
  void* context;
  void* argument;
  bool operator==(const RegisteredDestructor&) const = default;
};

// Belongs to one thread, from its first use of the services until the thread ends. Only that thread touches
// it, except for the number and the function record.
struct ThreadControlBlock {
  std::uint32_t threadNumber = 0;  // from 1, never used again in the process
  std::uint32_t setUp = 0;         // xcsInitialize calls not yet undone

  Work* workArea = nullptr;
  RKXC* connectionChain = nullptr;    // connections bound to this thread
  std::int32_t verbDepth = 0;         // verbs under way; never below 0
  std::int32_t connectionHeld = 0;    // set by the connection lock, cleared as the last step of a verb
  std::int32_t connectionNumber = 0;  // goes with connectionHeld

  char queueManagerName[48]{};  // of the command run on this thread
  bool sendsSecret = false;     // no trace shows the data of the message that it puts

  bool traceActive = false;
  std::uint32_t traceIdentifier = 0;
  FunctionRecord functions;
  SourcePlace sourcePlace;  // last values given to the exported xcsSaveFileContextSccsId

  // Converters that the thread keeps open; released with the block.
  void* codePageConverters = nullptr;
  void (*releaseCodePageConverters)(void* converters) = nullptr;

  std::vector<RegisteredDestructor> destructors;
  ThreadControlBlock* next = nullptr;  // in the list of all threads
};

// A plain pointer, since objects with destructors are gone before a thread's clean-up runs. The TLS model
// keeps an access down to two loads.
[[gnu::visibility("hidden"),
  gnu::tls_model("initial-exec")]] extern constinit thread_local ThreadControlBlock* xihThread;

// The calling thread's control block, or null when the thread never used the services.
inline ThreadControlBlock* xihQueryThreadEntry2() noexcept {
  return xihThread;
}

// ---- Start and end ----

// Options of xcsInitialize.
inline constexpr std::uint32_t initialiseBlockOnly =
    0;  // the control block and no more: setUp stays as it is
inline constexpr std::uint32_t initialiseThread = 0x30;     // fills the pool
inline constexpr std::uint32_t initialiseAdoptPool = 0x40;  // a new thread goes on with the given pool

// Afterwards the thread has a control block. Counted for each thread. rcNoStorage, or rcSystemFailure in a
// forked process.
ResultCode xcsInitialize(std::uint32_t option, std::uint32_t flags, int reserved, const char* prefix,
                         SubPool* pool);
// Undoes one xcsInitialize. The control block stays until the thread ends.
ResultCode xcsTerminate(SubPool pool, std::uint32_t option);

// The routine runs once when the calling thread ends, newest first, with the control block still valid. It
// may register and unregister others.
ResultCode xcsRegisterDestructor(int kind, int when, ThreadDestructor routine, void* context, void* argument);
// Takes the routine off the list; with runNow it runs here instead. rcNoSuchValue when it is not on the list.
ResultCode xcsUnregisterDestructor(int kind, int when, ThreadDestructor routine, void* context,
                                   void* argument, bool runNow);

// Runs after the destructors of every thread that has a control block; told whether it was the last such
// thread.
void registerThreadEndRoutine(void (*routine)(bool lastThread)) noexcept;

// The process ends: from now on no destructors and no failure records, and the calling thread waits for
// nothing.
void xcsMarkProcessEnding() noexcept;
bool isProcessEnding() noexcept;
bool isEndingTheProcess() noexcept;  // true only for the thread that called xcsMarkProcessEnding

ResultCode xcsCheckVersion9002(const char* version);
// The effective user is asked for whenever a value needs it, so there is nothing to renew.
inline void xcsUpdateThreadUserDetails() {}

// ---- Threads ----

// Runs entry(argument) on a new thread, with all signals blocked. *thread, the number in its control block,
// is set before the entry runs. The entry lets no exception out. The kind is for the trace only.
ResultCode xcsCreateKXThread(int kind, std::uint32_t* thread, int startOption, void (*entry)(void*),
                             void* argument);
// Waits without limit until the thread has ended. rcThreadEnded when it is unknown or already gone, which is
// as good; rcOwnThread for the caller itself.
ResultCode xcsWaitThread(std::uint32_t thread);

// Calls visit with the control block of every thread. Gives up and returns false when the list is in use.
bool tryVisitThreads(void (*visit)(void* context, const ThreadControlBlock& thread), void* context) noexcept;

// ---- Memory ----

// A block is aligned for anything and not zeroed. Pool, component and function are tags without effect.
ResultCode xcsGetMemFn(int pool, int component, int function, std::size_t size, int flags, void** block);
// On failure the old block stays valid.
ResultCode xcsReallocMemFn(int pool, int component, int function, std::size_t size, int flags, void** block);
ResultCode xcsFreeMemFn(int pool, int component, int flags, void* block);

enum class Access { read };
// 0 when the calling process may read the area. Never faults.
ResultCode xcsCheckPointer(const void* area, std::size_t length, Access access);

// Blanks from the first NUL on.
void xcsBlankPad(char* text, std::size_t width);

}  // namespace kx
