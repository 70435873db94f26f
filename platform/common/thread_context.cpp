/*
 * Gives each thread that enters a control block, keeps the blocks in one list under registryLock,
 * and cleans up when a thread ends. The first xcsInitialize or xcsCreateKXThread prepares the
 * process, which creates the pthread key whose destructor, endThread, does that clean-up. A block
 * enters the list through enterThread and leaves it through removeThread, which also wakes those
 * in xcsWaitThread. A forked child and an ending process skip the clean-up. Memory helpers and a
 * test for readable or writable memory stand at the end and use none of this state.
 */
#include "platform/common/thread_context.h"

#include <errno.h>
#include <pthread.h>
#include <signal.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>

#include "platform/common/trace.h"
#include "platform/common/writable_memory.h"

namespace kx {

constinit ProcessContext xihProcess{.installationName = "kxclient",
                                    .installationPath = KX_PROGRAMS_DIRECTORY};
// Null until adoptThread sets it, and null again once endThread is done, so a null here means that
// the thread has no block.
constinit thread_local ThreadControlBlock* xihThread = nullptr;

namespace {

// Background threads outlive the destructors of static objects, so nothing here may have one.
constinit std::mutex registryLock;
// Broadcast by removeThread. xcsWaitThread waits on it with the native handle of registryLock.
pthread_cond_t threadLeft = PTHREAD_COND_INITIALIZER;
static_assert(std::is_trivially_destructible_v<std::mutex>);

// Guarded by registryLock.
struct Registry {
  bool prepared = false;
  pthread_key_t key = 0;  // its destructor is what ends a thread
  std::uint32_t lastNumber = 0;
  // Falls before the block leaves the list, so an ending thread may be found there although it is
  // no longer counted.
  int running = 0;  // threads whose clean-up is not done
  ThreadControlBlock* threads = nullptr;
} constinit registry;

constinit std::atomic<void (*)(bool)> threadEndRoutine{nullptr};
constinit std::atomic<bool> processEnding{false};
// Set only on the thread that called xcsMarkProcessEnding, whereas processEnding is seen by all
// threads.
constinit thread_local bool endsTheProcess = false;

// ---- The list of threads ----

ThreadControlBlock* findThread(std::uint32_t number) {
  // The caller must hold registryLock, and may use the result only as long as it does.
  auto* thread = registry.threads;
  while (thread != nullptr && thread->threadNumber != number) thread = thread->next;
  return thread;
}

// Lists and counts the thread before it is adopted or even started. Whoever then fails to start it
// must undo both, with endsAsLastThread and removeThread.
ThreadControlBlock* enterThread() {
  auto* thread = new (std::nothrow) ThreadControlBlock;
  if (thread == nullptr) return nullptr;
  thread->traceActive = xihProcess.traceActive.load(std::memory_order_relaxed);
  const std::lock_guard hold(registryLock);
  // Raised before use, so the first thread gets number 1.
  thread->threadNumber = ++registry.lastNumber;
  thread->next = registry.threads;
  registry.threads = thread;
  ++registry.running;
  return thread;
}

void removeThread(ThreadControlBlock* thread) {
  {
    const std::lock_guard hold(registryLock);
    // Walks the links rather than the blocks, so the head of the list needs no case of its own.
    // The block must be in the list, since the loop has no other end.
    auto** link = &registry.threads;
    while (*link != thread) link = &(*link)->next;
    *link = thread->next;
    pthread_cond_broadcast(&threadLeft);
  }
  // Out of the list, the block can no longer be reached by findThread or tryVisitThreads, so it
  // can be deleted without the lock.
  delete thread;
}

// ---- Thread end ----

void runDestructors(ThreadControlBlock& thread) {
  // The last one registered runs first. Each entry is copied and removed before its call, so a
  // routine may itself register or unregister others; what it adds runs in this loop too.
  while (!thread.destructors.empty()) {
    const auto last = thread.destructors.back();
    thread.destructors.pop_back();
    last.routine(last.context, last.argument);
  }
}

bool endsAsLastThread() {
  const std::lock_guard hold(registryLock);
  // Counting and testing under one lock makes sure that of several threads ending at once just one
  // sees 0.
  return --registry.running == 0;
}

// Runs on the ending thread, after the destructors of its thread_local objects.
void endThread(void* value) {
  if (processEnding || inForkedProcess()) return;
  auto* thread = static_cast<ThreadControlBlock*>(value);
  // The destructors run while xihThread is still set, so they can use the functions that need a
  // block. The pointer is cleared before the block is deleted, and removeThread comes last because
  // it releases those in xcsWaitThread, who may rely on the clean-up being done.
  runDestructors(*thread);
  const bool lastThread = endsAsLastThread();
  if (auto* routine = threadEndRoutine.load()) routine(lastThread);
  if (thread->releaseCodePageConverters != nullptr)
    thread->releaseCodePageConverters(thread->codePageConverters);
  xihThread = nullptr;
  removeThread(thread);
}

// Makes the block that of the calling thread. False when the system will not call endThread for it.
bool adoptThread(ThreadControlBlock* thread) {
  // Set even when the next step fails; createControlBlock then takes it back, and runThread calls
  // endThread itself.
  xihThread = thread;
  return pthread_setspecific(registry.key, thread) == 0;
}

// ---- First use in the process ----

void noticeFork() {
  // Runs in the child after a fork. Only currentProcessId is renewed, so there it differs from
  // processId.
  xihProcess.currentProcessId = static_cast<std::uint32_t>(getpid());
  // A thread that the child does not have may hold the trace's lock.
  if (inForkedProcess()) xihProcess.traceActive = false;
}

ResultCode prepareProcess() {
  // Held throughout, so that a second thread finds the work done and not half done. What is called
  // here must not take registryLock again.
  const std::lock_guard hold(registryLock);
  if (registry.prepared) return rcOk;
  if (pthread_key_create(&registry.key, endThread) != 0) return rcNoStorage;
  if (pthread_atfork(nullptr, nullptr, noticeFork) != 0) {
    // Because prepared stays false, the next call tries again and creates a new key; this one
    // would be lost.
    pthread_key_delete(registry.key);
    return rcNoStorage;
  }
  const auto processId = static_cast<std::uint32_t>(getpid());
  xihProcess.currentProcessId = processId;
  xihProcess.processId = processId;
  readTraceSwitches();
  registry.prepared = true;
  return rcOk;
}

ResultCode createControlBlock() {
  if (const auto code = prepareProcess(); code != rcOk) return code;
  auto* thread = enterThread();
  if (thread == nullptr) return rcNoStorage;
  if (adoptThread(thread)) return rcOk;
  xihThread = nullptr;
  endsAsLastThread();
  removeThread(thread);
  return rcNoStorage;
}

}  // namespace

// ---- Start and end ----

ResultCode xcsInitialize(std::uint32_t option, std::uint32_t, int, const char*, SubPool* pool) {
  if (inForkedProcess()) return rcSystemFailure;
  // Only the first call on a thread creates the block. Later ones just raise setUp, and a call for
  // the block alone does not even do that.
  if (xihThread == nullptr) {
    if (const auto code = createControlBlock(); code != rcOk) return code;
  }
  if (option == initialiseBlockOnly) return rcOk;
  ++xihThread->setUp;
  if (option != initialiseAdoptPool && pool != nullptr)
    *pool = SubPool{{threadSubPoolKind, xihThread->threadNumber, 0}};
  return rcOk;
}

ResultCode xcsTerminate(SubPool, std::uint32_t) {
  if (xihThread == nullptr || xihThread->setUp == 0) return rcBadHandle;
  // Only the count falls. The block and its registered destructors stay until the thread ends.
  // After two counted calls of xcsInitialize, a third xcsTerminate gets rcBadHandle.
  --xihThread->setUp;
  return rcOk;
}

ResultCode xcsRegisterDestructor(int kind, int when, ThreadDestructor routine, void* context,
                                 void* argument) {
  if (xihThread == nullptr || routine == nullptr) return rcBadHandle;
  try {
    xihThread->destructors.push_back({kind, when, routine, context, argument});
  } catch (const std::bad_alloc&) {
    return rcNoStorage;
  }
  return rcOk;
}

ResultCode xcsUnregisterDestructor(int kind, int when, ThreadDestructor routine, void* context,
                                   void* argument, bool runNow) {
  if (xihThread == nullptr) return rcBadHandle;
  auto& destructors = xihThread->destructors;
  const RegisteredDestructor wanted{kind, when, routine, context, argument};
  const auto found = std::find(destructors.begin(), destructors.end(), wanted);
  if (found == destructors.end()) return rcNoSuchValue;
  // Removed before it runs, so that it cannot run a second time at the end of the thread. Of
  // several equal entries only the oldest goes.
  destructors.erase(found);
  if (runNow) routine(context, argument);
  return rcOk;
}

void registerThreadEndRoutine(void (*routine)(bool lastThread)) noexcept {
  threadEndRoutine = routine;
}

void xcsMarkProcessEnding() noexcept {
  // From here on, this thread's mutex requests and event waits fail where they would have to wait,
  // and endThread does nothing on any thread.
  endsTheProcess = true;
  processEnding = true;
}

bool isProcessEnding() noexcept {
  return processEnding;
}

bool isEndingTheProcess() noexcept {
  return endsTheProcess;
}

ResultCode xcsCheckVersion9002(const char* version) {
  return version != nullptr && std::strcmp(version, "9.0.0.2") == 0 ? rcOk : rcNoSuchValue;
}

// ---- Threads ----

namespace {

// Allocated by xcsCreateKXThread. Once the thread has started it belongs to runThread; if the
// start fails, its creator deletes it.
struct ThreadStart {
  ThreadControlBlock* thread;
  void (*entry)(void*);
  void* argument;
};

void* runThread(void* value) {
  const auto start = *static_cast<ThreadStart*>(value);
  delete static_cast<ThreadStart*>(value);
  const bool endsByKey = adoptThread(start.thread);
  start.entry(start.argument);
  // Without the key the system would not call endThread, and the block would stay in the list with
  // xcsWaitThread waiting for it.
  if (!endsByKey) endThread(start.thread);
  return nullptr;
}

// The application's signal handlers are to run on its own threads. Faults go to the thread that causes them;
// blocked, they would end the process without the application's handler.
sigset_t signalsNotForOurThreads() {
  sigset_t signals;
  sigfillset(&signals);
  for (const int fault : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS}) sigdelset(&signals, fault);
  return signals;
}

int startDetached(ThreadStart* start) {
  pthread_attr_t attributes;
  if (const int error = pthread_attr_init(&attributes); error != 0) return error;
  pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);

  const sigset_t blocked = signalsNotForOurThreads();
  sigset_t callers;
  // A new thread inherits the mask of its creator, so the caller's mask is changed for the moment
  // of creation and then put back, also when the creation fails.
  pthread_sigmask(SIG_SETMASK, &blocked, &callers);
  pthread_t thread;
  const int error = pthread_create(&thread, &attributes, runThread, start);
  pthread_sigmask(SIG_SETMASK, &callers, nullptr);

  pthread_attr_destroy(&attributes);
  return error;
}

}  // namespace

ResultCode xcsCreateKXThread(int kind, std::uint32_t* thread, int, void (*entry)(void*), void* argument) {
  if (inForkedProcess()) return rcSystemFailure;
  if (const auto code = prepareProcess(); code != rcOk) return code;
  auto* control = enterThread();
  if (control == nullptr) return rcNoStorage;
  // The new thread may end, and its control block with it, before pthread_create returns.
  const auto number = control->threadNumber;
  *thread = number;

  auto* start = new (std::nothrow) ThreadStart{control, entry, argument};
  const int error = start != nullptr ? startDetached(start) : ENOMEM;
  if (error != 0) {
    delete start;
    // Undoes enterThread. The number already handed out then belongs to no thread, and
    // xcsWaitThread answers rcThreadEnded for it.
    endsAsLastThread();
    removeThread(control);
    xtr_parms("Thread of kind %d not started, error %d", kind, error);
    return error == ENOMEM ? rcNoStorage : rcSystemFailure;
  }
  xtr_parms("Thread %u of kind %d started", number, kind);
  return rcOk;
}

ResultCode xcsWaitThread(std::uint32_t thread) {
  if (xihThread != nullptr && xihThread->threadNumber == thread) return rcOwnThread;
  // Once the process is ending, threads no longer leave the list, so a wait might not end.
  if (isEndingTheProcess() || inForkedProcess()) return rcThreadEnded;
  const std::lock_guard hold(registryLock);
  // A number that was never given out gets the same answer as a thread that has ended; rcOk means
  // that this call saw the thread go.
  if (findThread(thread) == nullptr) return rcThreadEnded;
  while (findThread(thread) != nullptr) pthread_cond_wait(&threadLeft, registryLock.native_handle());
  return rcOk;
}

bool tryVisitThreads(void (*visit)(void* context, const ThreadControlBlock& thread), void* context) noexcept {
  // Does not wait for the lock: when it is taken, nothing is visited. The visitor runs with the
  // lock held, so it must not start threads or wait for them.
  const std::unique_lock hold(registryLock, std::try_to_lock);
  if (!hold) return false;
  for (auto* thread = registry.threads; thread != nullptr; thread = thread->next) visit(context, *thread);
  return true;
}

// ---- Memory ----

namespace {

// Debug builds fill new blocks, so that code which relies on zeros shows.
void* fresh(void* block, [[maybe_unused]] std::size_t size) {
#ifndef NDEBUG
  if (block != nullptr) std::memset(block, 0xA5, size);
#endif
  return block;
}

}  // namespace

// At least one byte is asked for, because malloc may answer a size of 0 with null, which would
// look like a failure here.
ResultCode xcsGetMemFn(int, int, int, std::size_t size, int, void** block) {
  *block = fresh(std::malloc(std::max<std::size_t>(size, 1)), size);
  return *block != nullptr ? rcOk : rcNoStorage;
}

ResultCode xcsReallocMemFn(int, int, int, std::size_t size, int, void** block) {
  void* moved = std::realloc(*block, std::max<std::size_t>(size, 1));
  // The old block is still valid then, and the caller's pointer still leads to it.
  if (moved == nullptr) return rcNoStorage;
  *block = moved;
  return rcOk;
}

ResultCode xcsFreeMemFn(int, int, int, void* block) {
  std::free(block);
  return rcOk;
}

namespace {

ResultCode checkPages(const void* area, std::size_t length, bool isWritten) {
  const auto start = reinterpret_cast<std::uintptr_t>(area);
  // Rejects an area that would run past the end of the address space. A length of 0 passes without
  // a look at any page.
  if (area == nullptr || start + length < start) return rcNoSuchValue;
  const auto pageSize = static_cast<std::uintptr_t>(sysconf(_SC_PAGESIZE));

  // The system copies one byte of each page, and back if asked, and reports a bad page in place of a fault.
  constexpr std::size_t pagesAtOnce = 64;
  char bytes[pagesAtOnce];
  iovec pages[pagesAtOnce];
  for (auto next = start; next < start + length;) {
    std::size_t count = 0;
    for (; count < pagesAtOnce && next < start + length; ++count) {
      pages[count] = {reinterpret_cast<void*>(next), 1};
      // Goes to the start of the next page. With pages of 4096 bytes, 0x20 bytes at 0x1FF0 are
      // tested at 0x1FF0 and 0x2000; the next step, 0x3000, lies behind the end.
      next = (next / pageSize + 1) * pageSize;
    }
    const iovec local{bytes, count};
    auto copied = process_vm_readv(getpid(), &local, 1, pages, count, 0);
    if (isWritten && copied == static_cast<ssize_t>(count))
      copied = process_vm_writev(getpid(), &local, 1, pages, count, 0);
    if (copied < 0 && errno != EFAULT) return rcOk;  // the call is not allowed here: take the caller's word
    // A bad page behind good ones gives a smaller count rather than an error, so the count must be
    // complete.
    if (copied != static_cast<ssize_t>(count)) return rcNoSuchValue;
  }
  return rcOk;
}

}  // namespace

ResultCode xcsCheckPointer(const void* area, std::size_t length, Access) {
  return checkPages(area, length, false);
}

ResultCode xcsCheckPointerForWrite(void* area, std::size_t length) {
  return checkPages(area, length, true);
}

void xcsBlankPad(char* text, std::size_t width) {
  // The first NUL and all behind it become blanks: "QM1" in a width of 8 gets five. Text that
  // fills the width stays as it is, and no NUL is added.
  const auto length = strnlen(text, width);
  std::memset(text + length, ' ', width - length);
}

}  // namespace kx
